// The data-flow analysis of both the source and the machine code: what each place has when an
// instruction runs.
#pragma once

#include "nur/views.h"
#include "support/map.h"
#include "tzc/nur/function.h"

namespace tzc {

// What ValueFlow asks of code, unless it has more to say.
struct PlainFlow {
    // Whether a call is followed into the function with what is there, which takes its time; then
    // `leave` is given that. Else what the function does is found out once, and `leave` says what
    // that means for a call.
    static constexpr bool kEntersCalls = false;

    void list(const NUR_Function*) const {}                          // behind all that it calls
    void begin(auto* /*state*/) const {}                             // what is there from the start
    void open(const NUR_Function*, auto* /*state*/) const {}         // or from any call of it
    void arrive(const NUR_Inst*, auto* /*state*/) const {}           // in front of an instruction
    void depart(const NUR_Inst*, auto* /*state*/) const {}           // behind it, unless it jumps
    void pass(const NUR_Inst* /*call*/, auto*, bool /*isEntry*/) {}  // what arguments do
    static bool changesOnWay(const NUR_Inst*) { return false; }      // that a jump takes
    void turn(const NUR_Inst*, auto* /*state*/) const {}             // there
};

// Where ways meet, a place may have what it has on any of them: each value is a bit.
struct AnyValue : PlainFlow {
    using Word = uint64_t;
    static constexpr Word kUnreached = 0;
    static constexpr Word kBefore = Word{1} << 63;  // what was there when the function began

    // Adds the values of one more way. Returns whether that changes anything.
    static bool join(Vector<Word>& from, Word* into, const void* /*place*/) {
        bool isChanged = false;
        for (const Word word : from) {
            isChanged |= (word & ~*into) != 0;
            *into++ |= word;
        }
        return isChanged;
    }
    // Goes on behind a call, which has left this.
    static void leave(const NUR_Inst* /*call*/, const Word* effect, Vector<Word>& state) {
        for (Word& word : state) {
            const Word inside = *effect++;
            word = (inside & ~kBefore) | (inside & kBefore ? word : 0);
        }
    }
};

// There it has the value that it has on each of them. Values are numbered; 0 is none that is known.
struct SureValue : PlainFlow {
    using Word = uint32_t;
    static constexpr Word kUnreached = UINT32_MAX;
    static constexpr Word kBefore = UINT32_MAX - 1;

    static bool join(Vector<Word>& from, Word* into, const void* /*place*/) {
        bool isChanged = false;
        for (const Word word : from) {
            const Word joined = *into == kUnreached || *into == word ? word : 0;
            isChanged |= joined != *into;
            *into++ = joined;
        }
        return isChanged;
    }
    // A function's values are others at the next call, and yet have the same numbers.
    static void leave(const NUR_Inst* /*call*/, const Word* effect, Vector<Word>& state) {
        for (Word& word : state)
            if (*effect++ != kBefore) word = 0;
    }
    // "Before" is said of one place, and not of those that get a copy.
    static Word copied(Word value) { return value == kBefore ? 0 : value; }
};

// Follows the code of a function and of those that it calls. A state has a word for each place;
// `Code` changes it as an instruction does, with apply(inst, state). Its `Flow` is one of the
// above.
template <class Code>
class ValueFlow {
  public:
    using Word = typename Code::Word;

    ValueFlow(TZC_MM* mm, uint32_t count, Code& code)
        : mm_(mm),
          count_(count),
          code_(code),
          functions_(mm),
          order_(mm),
          states_(mm),
          calls_(mm),
          callStates_(mm) {}

    // Calls visit(inst, state, isBefore) before and after each instruction that is reached. A
    // function begins with what its callers have.
    template <class Visit>
    TZC_ERR follow(const NUR_Function* main, const Visit& visit) {
        if (!count_) return TZC_OK;
        Vector<Word> state(mm_);
        TZC_TRY(state.resize(count_, Code::kBefore));
        TZC_TRY(add(main));
        code_.begin(state.data());
        code_.join(state, states_.data() + functions_.find(main)->entry, main);
        while (!order_.empty()) {
            const NUR_Function* function = order_.pop();
            const Word* entry = states_.data() + functions_.find(function)->entry;
            if (*entry == Code::kUnreached) continue;  // nothing that runs calls it
            std::copy_n(entry, count_, state.begin());
            Labels labels(mm_);
            TZC_TRY(settle(function, state, labels));
            TZC_TRY(walk(function, state, labels, visit, true));
        }
        return TZC_OK;
    }

  private:
    // The labels' states would take too much memory and time in a very large shader.
    static constexpr uint64_t kMaxBytes = 1 << 26;
    // Calls within calls would take too much time. Behind those that come later, nothing is known.
    static constexpr uint64_t kMaxWork = uint64_t{1} << 32;  // instructions, times the state's size

    struct Function {
        uint32_t entry, effect;
    };
    struct Label {
        uint32_t state, passedIn, reachedIn = 0;  // the last rounds that came by, and led there
        bool beginsLoop = false;
    };
    struct Labels {
        explicit Labels(TZC_MM* mm) : known(mm), skipped(mm), states(mm) {}
        Map<const NUR_Label*, Label> known;  // the end of the function is null
        Set<const NUR_Label*> skipped;       // as only a jump from further down leads there
        Vector<Word> states;
        uint32_t round = 0;
        bool isChanged = false;  // where this round has been
    };

    static const NUR_Function* calleeOf(const NUR_Inst* inst) {
        return inst->opcode == NUR_OP_CALL ? NUR_Inst_GetCallee(inst) : nullptr;
    }

    // Lists the function behind all that it calls itself, with what these do.
    TZC_ERR add(const NUR_Function* function) {
        const uint32_t entry = states_.size();
        TZC_TRY(functions_.set(function, {entry, entry + count_}));
        TZC_TRY(states_.resize(entry + 2 * uint64_t{count_}, Code::kUnreached));
        for (const NUR_Inst* inst : instsOf(function)) {
            const NUR_Function* callee = calleeOf(inst);
            if (!callee || functions_.contains(callee)) continue;
            TZC_TRY(add(callee));
            if (Code::kEntersCalls) continue;
            Vector<Word> state(mm_);
            TZC_TRY(state.resize(count_, Code::kBefore));
            code_.open(callee, state.data());
            Labels labels(mm_);
            TZC_TRY(settle(callee, state, labels));
            if (const Label* end = labels.known.find(nullptr))
                std::copy_n(labels.states.data() + end->state, count_,
                            states_.data() + functions_.find(callee)->effect);
        }
        code_.list(function);
        return order_.push(function);
    }

    TZC_ERR reach(Labels& labels, const NUR_Label* label, Vector<Word>& state) {
        if (!labels.known.contains(label)) {
            const uint64_t size = uint64_t{labels.states.size()} + count_;
            if (size * sizeof(Word) > kMaxBytes) return TZC_ERR_OUT_OF_RESOURCES;
            const uint32_t passedIn = labels.skipped.contains(label) ? labels.round : 0;
            TZC_TRY(labels.known.set(label, {labels.states.size(), passedIn}));
            TZC_TRY(labels.states.resize(size, Code::kUnreached));
        }
        Label& known = *labels.known.find(label);
        known.beginsLoop |= known.passedIn == labels.round;
        // Else all ways lead there anew in each round. What they had in the last one may be less
        // sure, or have other numbers.
        if (std::exchange(known.reachedIn, labels.round) != labels.round && !known.beginsLoop)
            std::fill_n(labels.states.data() + known.state, count_, Code::kUnreached);
        const bool isChanged = code_.join(state, labels.states.data() + known.state, label);
        labels.isChanged |= isChanged && known.passedIn == labels.round;
        return TZC_OK;
    }

    TZC_ERR jump(const NUR_Inst* inst, const NUR_Label* target, Vector<Word>& state,
                 Labels& labels) {
        if (!code_.changesOnWay(inst)) return reach(labels, target, state);
        Vector<Word> taken(mm_);
        TZC_TRY(taken.resize(count_));
        std::ranges::copy(state, taken.begin());
        code_.turn(inst, taken.data());
        return reach(labels, target, taken);
    }

    // Walks through the function until nothing changes at any label (the fixed point).
    TZC_ERR settle(const NUR_Function* function, Vector<Word>& state, Labels& labels) {
        Vector<Word> entry(mm_);
        TZC_TRY(entry.resize(count_));
        std::ranges::copy(state, entry.begin());
        do {
            const auto skip = [](const NUR_Inst*, const Word*, bool) { return TZC_OK; };
            TZC_TRY(walk(function, state, labels, skip, false));
            std::ranges::copy(entry, state.begin());
        } while (labels.isChanged);
        return TZC_OK;
    }

    template <class Visit>
    TZC_ERR walk(const NUR_Function* function, Vector<Word>& state, Labels& labels,
                 const Visit& visit, bool isLast) {
        ++labels.round;
        labels.isChanged = false;
        bool isReached = true;
        for (const NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_LABEL) {
                if (isReached) TZC_TRY(reach(labels, inst->dest->label, state));
                Label* label = labels.known.find(inst->dest->label);
                isReached = label;
                if (!label) {
                    TZC_TRY(labels.skipped.set(inst->dest->label));
                    continue;
                }
                label->passedIn = labels.round;
                std::copy_n(labels.states.data() + label->state, count_, state.begin());
            }
            if (!isReached) continue;
            work_ += count_;
            code_.arrive(inst, state.data());
            TZC_TRY(visit(inst, state.data(), true));
            TZC_TRY(apply(inst, state, isLast));
            TZC_TRY(visit(inst, state.data(), false));
            if (const NUR_Label* target = jumpTarget(inst))
                TZC_TRY(jump(inst, target, state, labels));
            if (inst->opcode == NUR_OP_RET) TZC_TRY(reach(labels, nullptr, state));
            code_.depart(inst, state.data());
            isReached = inst->opcode != NUR_OP_JMP && inst->opcode != NUR_OP_RET &&
                        inst->opcode != NUR_OP_UNREACHABLE;
        }
        return isReached ? reach(labels, nullptr, state) : TZC_OK;
    }

    TZC_ERR apply(const NUR_Inst* inst, Vector<Word>& state, bool isLast) {
        const NUR_Function* callee = calleeOf(inst);
        if (!callee) {
            code_.apply(inst, state.data());
            return TZC_OK;
        }
        const auto [entry, effect] = *functions_.find(callee);
        if constexpr (Code::kEntersCalls) {
            if (isLast) code_.join(state, states_.data() + entry, callee);
            return enter(inst, callee, state);
        } else {
            code_.pass(inst, state.data(), true);
            if (isLast) code_.join(state, states_.data() + entry, callee);
            code_.leave(inst, states_.data() + effect, state);
            code_.pass(inst, state.data(), false);
            return TZC_OK;
        }
    }

    // The last time is remembered, as the walk comes by again until nothing changes.
    TZC_ERR enter(const NUR_Inst* call, const NUR_Function* callee, Vector<Word>& state) {
        if (!calls_.contains(call)) {
            TZC_TRY(calls_.set(call, callStates_.size()));
            TZC_TRY(
                callStates_.resize(callStates_.size() + 2 * uint64_t{count_}, Code::kUnreached));
        }
        const uint32_t known = calls_.get(call);
        if (!std::equal(state.begin(), state.end(), callStates_.data() + known)) {
            std::ranges::copy(state, callStates_.data() + known);
            Labels labels(mm_);
            if (work_ < kMaxWork) TZC_TRY(settle(callee, state, labels));
            Word* after = callStates_.data() + known + count_;
            if (const Label* end = labels.known.find(nullptr))
                std::copy_n(labels.states.data() + end->state, count_, after);
            else
                std::fill_n(after, count_, Word{});  // unknown, or it never returns
        }
        std::copy_n(callStates_.data() + known + count_, count_, state.begin());
        code_.leave(call, callStates_.data() + known, state);
        return TZC_OK;
    }

    TZC_MM* mm_;
    uint32_t count_;
    Code& code_;
    Map<const NUR_Function*, Function> functions_;
    Vector<const NUR_Function*> order_;
    Vector<Word> states_;  // that functions begin with, and what they leave when they are called
    Map<const NUR_Inst*, uint32_t> calls_;
    Vector<Word> callStates_;  // in front of each call, and behind it
    uint64_t work_ = 0;
};

}  // namespace tzc
