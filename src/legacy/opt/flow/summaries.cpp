// Lists for each function what it does to temps that others see, so that the data flow need not go
// into it at each CALL. The lists lie one behind the other in `globalUsage`:
//
//     f writes t1            f: t1 written
//     g reads t2, calls f    g: t2 read, t1 written
//
// Callees come first, so their lists are there when a caller needs them.
#include "legacy/opt/flow/accesses.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

class Summarizer {
  public:
    explicit Summarizer(ztOPTIMIZER* optimizer) : optimizer_(optimizer), accesses_(optimizer) {}

    // With a cycle of calls, all lists are made anew until none grows. Else one round is enough.
    ztSTATUS run() {
        const auto& functions = optimizer_->calleesFirst;
        for (ztOPT_FUNCTION* function : functions) function->firstUsage = function->usageCount = 0;
        if (functions.size() == 1) return ztSTATUS_OK;  // nobody calls main
        TZC_TRY(entryOf_.grow(optimizer_->tempArray.size()));
        const bool hasCycle = std::ranges::any_of(functions, &ztOPT_FUNCTION::isRecursive);
        for (uint64_t before = 1; componentCount_ != before;) {
            before = std::exchange(componentCount_, 0);
            for (ztOPT_FUNCTION* function : functions)
                if (function != optimizer_->main) TZC_TRY(summarize(function));
            if (!hasCycle) break;
        }
        return ztSTATUS_OK;
    }

  private:
    // Lists the globals that the function reads or writes, and the arguments that it writes.
    [[gnu::flatten]] ztSTATUS summarize(ztOPT_FUNCTION* function) {
        auto& usage = optimizer_->globalUsage;
        const uint32_t first = usage.size();
        const auto note = [&](const Access& access) {
            const ztOPT_TEMP& temp = optimizer_->tempArray[access.cell];
            if (!temp.isGlobal && !(temp.argument && access.isWrite)) return ztSTATUS_OK;
            uint32_t& entry = entryOf_[access.cell];
            const bool isListed = entry > first;  // lower ones are of the lists before this one
            if (!isListed) {
                TZC_TRY(usage.push({access.cell}));
                entry = usage.size();
            }
            uint8_t& mask = access.isWrite ? usage[entry - 1].written : usage[entry - 1].read;
            const uint32_t added = access.components & ~mask;
            componentCount_ += std::popcount(added);
            mask |= access.components;
            return ztSTATUS_OK;
        };
        // Without the RET at the end, which hands on what the function has written, and reads
        // nothing of its own.
        for (const ztOPT_CODE* code = function->firstCode; code->next; code = code->next) {
            TZC_TRY(accesses_.listImplicit(code));
            TZC_TRY(accesses_.forEachRead(code, note));
            TZC_TRY(accesses_.forEachWrite(code, note));
        }
        function->firstUsage = first;
        function->usageCount = usage.size() - first;
        return ztSTATUS_OK;
    }

    ztOPTIMIZER* optimizer_;
    Accesses accesses_;
    Scratch<uint32_t> entryOf_;    // by cell: its last entry in globalUsage, from 1
    uint64_t componentCount_ = 0;  // in all lists of the present round
};

}  // namespace

ztSTATUS opt::summarizeFunctions(ztOPTIMIZER* optimizer) {
    return Summarizer(optimizer).run();
}
