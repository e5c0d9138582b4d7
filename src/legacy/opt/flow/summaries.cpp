#include "legacy/opt/flow/accesses.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

class Summarizer {
  public:
    explicit Summarizer(ztOPTIMIZER* optimizer) : optimizer_(optimizer), accesses_(optimizer) {}

    // One round is enough unless the calls have a cycle.
    ztSTATUS run() {
        const auto& functions = optimizer_->calleesFirst;
        for (ztOPT_FUNCTION* function : functions) function->firstUsage = function->usageCount = 0;
        if (functions.size() == 1) return ztSTATUS_OK;  // nobody calls main
        TZC_TRY(usageOf_.grow(optimizer_->tempArray.size()));
        const bool hasCycle = std::ranges::any_of(functions, &ztOPT_FUNCTION::isRecursive);
        for (uint64_t weight = 0, before = 1; weight != before;) {
            before = std::exchange(weight, 0);
            for (ztOPT_FUNCTION* function : functions)
                if (function != optimizer_->main) TZC_TRY(summarize(function, weight));
            if (!hasCycle) break;
        }
        return ztSTATUS_OK;
    }

  private:
    // Lists what the function does to temps that others see: the globals, and the arguments that it
    // writes. Adds to `weight` a number that grows with this summary.
    [[gnu::flatten]] ztSTATUS summarize(ztOPT_FUNCTION* function, uint64_t& weight) {
        auto& usage = optimizer_->globalUsage;
        const uint32_t first = usage.size();
        const auto note = [&](const Access& access) {
            const ztOPT_TEMP& temp = optimizer_->tempArray[access.cell];
            if (!temp.isGlobal && !(temp.argument && access.isWrite)) return ztSTATUS_OK;
            uint32_t& at = usageOf_[access.cell];
            if (at <= first) {  // none, or that of another function
                TZC_TRY(usage.push({access.cell}));
                at = usage.size();
            }
            uint8_t& mask = access.isWrite ? usage[at - 1].written : usage[at - 1].read;
            forEachComponent(access.components & ~mask, [&](uint32_t) { ++weight; });
            mask |= access.components;
            return ztSTATUS_OK;
        };
        // Without the RET at the end, which hands on what the function has written, and reads
        // nothing of its own.
        for (const ztOPT_CODE* code = function->firstCode; code->next; code = code->next) {
            TZC_TRY(accesses_.listImplicit(code));
            TZC_TRY(accesses_.forEach<false>(code, note));
            TZC_TRY(accesses_.forEach<true>(code, note));
        }
        function->firstUsage = first;
        function->usageCount = usage.size() - first;
        return ztSTATUS_OK;
    }

    ztOPTIMIZER* optimizer_;
    Accesses accesses_;
    Scratch<uint32_t> usageOf_;  // by cell: the last one in globalUsage, from 1
};

}  // namespace

ztSTATUS opt::summarizeFunctions(ztOPTIMIZER* optimizer) {
    return Summarizer(optimizer).run();
}
