// The functions of a shader and their calls in numbers, by which both inliners choose what to copy
// in place of calls where chains of these are deeper than the chip's stack.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "config/call_stack.h"

namespace tzc {

// Functions that call each other twice at every step double the code as often. Here it ends:
// products of two such numbers are still right.
inline constexpr int64_t kManyInsts = 1 << 30;

// More than this is copied only if no other choice makes less of it.
inline constexpr int64_t kMuchCopied = 1 << 12;

struct CalledFunction {
    uint32_t firstCall;  // see callsOf()
    int64_t ownSize;     // instructions that a copy adds, without those of other functions
    bool mustStay;
    bool mustGo;
    bool isUnwanted;  // goes only where no other can
    bool isTaken;     // copies take the place of all calls
    bool wasTaken;    // in an earlier choice, which is compared

    // What follows from all that is taken.
    int64_t size;    // with what is copied into it
    int64_t calls;   // also those in copies of its callers
    double rounds;   // how often they run: a loop is taken to go round eight times
    uint32_t depth;  // calls that lead here, on the longest way
    uint32_t below;  // calls that lead on from here, on the longest way

    int64_t growth() const { return (calls - 1) * size; }
};

struct FunctionCall {
    uint32_t caller;
    double rounds;  // for each time that the caller runs
};

// Callers stand before callees, but for those that close a cycle, whose calls are left out. Calls
// are sorted by callee, in the same order.
template <class Function, class Call>
class CallChains {
  public:
    CallChains(std::span<Function> functions, std::span<const Call> calls)
        : functions_(functions), calls_(calls) {}

    // Those that lead to the function.
    std::span<const Call> callsOf(const Function& callee) const {
        const Function* next = &callee + 1;
        const uint32_t end = next == functions_.data() + functions_.size()
                                 ? static_cast<uint32_t>(calls_.size())
                                 : next->firstCall;
        return calls_.subspan(callee.firstCall, end - callee.firstCall);
    }

    // One walk down finds what leads to each function, and one up what it leads to. When main calls
    // f twice, f calls g once, and f is taken:
    //
    //             ownSize   size   calls   rounds   depth   below
    //     main    10        20     0       1        0       1
    //     f       5         5      2       2        0       1
    //     g       3         3      2       2        1       0
    void update() const {
        for (Function& function : functions_) {
            function.size = function.ownSize;
            function.calls = function.depth = function.below = 0;
            function.rounds = 0;
            for (const Call& call : callsOf(function)) {
                const Function& caller = functions_[call.caller];
                function.calls += caller.isTaken ? std::max<int64_t>(caller.calls, 1) : 1;
                function.calls = std::min(function.calls, kManyInsts);
                function.rounds += caller.rounds * call.rounds;
                function.depth = std::max(function.depth, caller.depth + !function.isTaken);
            }
            if (!function.calls) function.rounds = 1;
        }
        for (size_t left = functions_.size(); left--;) {
            const Function& callee = functions_[left];
            for (const Call& call : callsOf(callee)) {
                Function& caller = functions_[call.caller];
                if (callee.isTaken) caller.size = std::min(caller.size + callee.size, kManyInsts);
                caller.below = std::max(caller.below, callee.below + !callee.isTaken);
            }
        }
    }

    // With all copies.
    int64_t length() const {
        int64_t length = 0;
        for (const Function& function : functions_) length += function.isTaken ? 0 : function.size;
        return length;
    }

    // Takes functions until the stack holds all chains, so that the code grows little. Returns
    // whether it stays short enough to be compiled.
    bool fitStack() const {
        const int64_t much = length() + kMuchCopied;
        takeLeast();
        if (length() <= much) return true;
        // Copies of copies multiply, and then it may pay to choose otherwise.
        releaseNeedless();
        const int64_t present = length();
        for (Function& function : functions_) function.wasTaken = function.isTaken;
        cutIntoParts();
        releaseNeedless();
        if (hasDeepChain() || length() > present) {
            for (Function& function : functions_) function.isTaken = function.wasTaken;
            update();
        }
        return length() <= kMostInstsWithCopies;
    }

  private:
    // Whether a chain of calls through the function is too deep.
    static bool isTooDeep(const Function& function) {
        return function.calls && function.depth + function.below > kMaxCallDepth;
    }
    bool hasDeepChain() const { return std::ranges::any_of(functions_, isTooDeep); }

    // Always the one whose copies add the least.
    void takeLeast() const {
        const auto isBetter = [](const Function& a, const Function& b) {
            return a.isUnwanted != b.isUnwanted ? b.isUnwanted : a.growth() < b.growth();
        };
        for (Function* least = nullptr;; least = nullptr) {
            for (Function& function : functions_) {
                if (function.isTaken || function.mustStay || !isTooDeep(function)) continue;
                if (!least || isBetter(function, *least)) least = &function;
            }
            if (!least) return;
            least->isTaken = true;
            update();
        }
    }

    // Of ten functions that call the next one twice, the last would be there a thousand times. Such
    // a chain is best cut into parts of like length, so the functions go that are short with what
    // was copied into them.
    void cutIntoParts() const {
        for (int64_t mostCopied = 1; mostCopied <= kMostInstsWithCopies; mostCopied *= 2) {
            for (Function& function : functions_) function.size = function.ownSize;
            for (size_t left = functions_.size(); left--;) {
                Function& function = functions_[left];
                const auto calls = callsOf(function);
                const int64_t copies = static_cast<int64_t>(calls.size()) - 1;
                function.isTaken = function.mustGo || (!function.mustStay && !calls.empty() &&
                                                       copies * function.size <= mostCopied);
                for (const Call& call : calls) {
                    int64_t& callerSize = functions_[call.caller].size;
                    if (function.isTaken)
                        callerSize = std::min(callerSize + function.size, kManyInsts);
                }
            }
            update();
            if (!hasDeepChain()) return;
        }
    }

    // Some functions were taken before others that made it needless.
    void releaseNeedless() const {
        for (Function& function : functions_) {
            if (!function.isTaken || function.mustGo) continue;
            function.isTaken = false;
            update();
            if (hasDeepChain()) function.isTaken = true;
        }
        update();
    }

    std::span<Function> functions_;
    std::span<const Call> calls_;
};

}  // namespace tzc
