// Puts the code of a function in place of its calls. inline.cpp chooses the functions.
#pragma once

#include "config/call_stack.h"
#include "legacy/opt/passes/passes.h"

namespace tzc::sl::opt {

// A call that is a NOP by now does not count.
inline int64_t countCalls(const ztOPT_FUNCTION* function) {
    int64_t count = 0;
    for (const ztOPT_CODE* call = function->calls; call; call = call->nextCall)
        count += !!call->callee;
    return count;
}
// How many instructions the code would get more. The last call takes the function's own.
inline int64_t growthOf(const ztOPT_FUNCTION* function) {
    return (countCalls(function) - 1) * function->codeCount;
}

class FunctionInliner {
  public:
    explicit FunctionInliner(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), temps_(optimizer->tempArray) {}

    // All of its calls go, and then the function. Fails when the code would grow too long.
    ztSTATUS ztOpt_InlineFunction(ztOPT_FUNCTION* function);
    bool hasInlined() const { return hasInlined_; }
    // By how many instructions the code may still grow until then.
    int64_t room() const {
        return std::max<int64_t>(0, kMostInstsWithCopies - optimizer_->codes.size() - growth_);
    }

  private:
    // What a temp of the function has become in one of the copies.
    struct Renamed {
        uint32_t copy;  // as renamedCopies_ counts them; entries of earlier ones count no more
        uint32_t number;
    };

    void handOverToMain(const ztOPT_FUNCTION* kernel) const;
    void ztOpt_DeleteFunction(ztOPT_FUNCTION* function);
    bool keepsItsTemps(const ztOPT_FUNCTION* function) const;
    bool wouldTakeTooMany(const ztFUNCTION* function, uint32_t callsLeft) const;
    TempRange renamedWith(uint32_t number) const;
    ztSTATUS copyVariable(ztVARIABLE*& variable, uint32_t temp, uint32_t nameSuffix);
    ztSTATUS chooseNumber(uint32_t temp, uint32_t nameSuffix);
    ztSTATUS rename(ztOPT_CODE* call, const ztOPT_CODE* end, uint32_t nameSuffix);

    ztOPTIMIZER* optimizer_;
    Scratch<ztOPT_TEMP>& temps_;
    int64_t growth_ = 0;  // by all copies
    bool hasInlined_ = false;
    // For copies that get temps of their own.
    Scratch<Renamed> renamed_;  // by temp
    uint32_t renamedCopies_ = 0;
};

}  // namespace tzc::sl::opt
