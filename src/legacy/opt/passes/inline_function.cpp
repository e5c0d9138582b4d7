// Temps are static and a CALL moves nothing, so a copy of the body does what the call did.
// Arguments keep their temps. With an option, each copy but the last gets its own for the rest:
//
//     CALL f                   MOV  t9, t2
//     CALL f                   ADD  t3, t9, a
//     f: MOV  t5, t2           MOV  t5, t2
//        ADD  t3, t5, a        ADD  t3, t5, a
#include "legacy/opt/passes/inline_function.h"

#include "config/patch_ids.h"
#include "legacy/shader/refusal.h"
#include "support/refuse.h"

namespace tzc::sl::opt {

namespace {

// A function that has grown by so many temps, and is copied often, keeps its temps once there are
// many.
constexpr uint32_t kManyTemps = 10000;
constexpr uint32_t kTempsOfGrownFunction = 400;

bool callsOthers(const ztOPT_FUNCTION* function) {
    for (const ztOPT_CODE* code : Chain(function->firstCode))
        if (code->callee) return true;
    return false;
}

}  // namespace

// Puts a copy of the function behind each of its calls, and the function itself behind the last
// one. Each list of code ends in a RET, and only main has others. So there is always an instruction
// behind a call, and of a copy only the last one is a RET, which must go.
ztSTATUS FunctionInliner::ztOpt_InlineFunction(ztOPT_FUNCTION* function) {
    if (growthOf(function) > room())
        return TZC_REFUSE(
            ztSTATUS_TOO_MANY_INSTRUCTIONS,
            "the %s shader becomes too long where '%s' is called: it is inlined there",
            stageName(optimizer_->shader), function->function->name);
    growth_ += growthOf(function);
    hasInlined_ = true;
    uint32_t callsLeft = countCalls(function);
    const bool sharesTemps = keepsItsTemps(function);
    for (ztOPT_CODE* call = function->calls; call; call = call->nextCall) {
        if (!call->callee) continue;
        ztOPT_CODE* const end = call->next;
        const uint32_t srcLoc = call->instruction.srcLoc;
        ztOpt_DeleteCode(call);
        if (--callsLeft) {
            TZC_TRY(ztOpt_CopyCodeListAfter(optimizer_, function, call));
            if (!sharesTemps && !wouldTakeTooMany(function->function, callsLeft))
                TZC_TRY(rename(call, end, /*nameSuffix=*/callsLeft));
        } else {
            ztOpt_MoveCodeListAfter(function, call);
        }
        // Library code has no lines; a debugger stays at the call.
        for (ztOPT_CODE* code = call->next; code != end; code = code->next)
            if (!code->instruction.srcLoc) code->instruction.srcLoc = srcLoc;
        ztOPT_CODE* const lastReturn = end->prev;
        ztOpt_DeleteCode(lastReturn);
        const ztKERNEL_FUNCTION* kernel = asKernel(function->function);
        if (kernel && kernel == optimizer_->shader->currentKernelFunction &&
            call->function == optimizer_->main)
            handOverToMain(function);
    }
    ztOpt_DeleteFunction(function);
    return ztSTATUS_OK;
}

// The loaded kernel has become main, which goes on under its name.
void FunctionInliner::handOverToMain(const ztOPT_FUNCTION* kernel) const {
    ztOPT_FUNCTION* main = optimizer_->main;
    main->function = kernel->function;
    main->tempStart = kernel->tempStart;
    main->tempEnd = kernel->tempEnd;
    main->tempCount = kernel->tempCount;
}

// The variable of an array is still needed for its range.
void FunctionInliner::ztOpt_DeleteFunction(ztOPT_FUNCTION* function) {
    for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function->function)) {
        ztVARIABLE* variable = variablesOf(optimizer_->shader).at(argument.variableIndex);
        if (!variable) continue;
        variable->flags |= ztVARIABLE_FLAG_INLINED_ARGUMENT;
        if (tempRangeOf(variable).size() == 1 && variable->parent == -1 &&
            !temps_[argument.temp].isInArray)
            variable->flags |= ztVARIABLE_FLAG_UNUSED;
    }
    function->firstCode = function->lastCode = nullptr;
}

// ------------------------------------------------------------ temps of a copy

// Whether all copies of the function work on the same temps. A debugger, which goes by the
// lines of the function, finds its variables in no others.
bool FunctionInliner::keepsItsTemps(const ztOPT_FUNCTION* function) const {
    if (optimizer_->shader->debugInfo) return true;
    if (!(ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_OWN_TEMPS_FOR_COPIES)) return true;
    const bool isCompareFunction =
        optimizer_->compareFunctionWorkaround && nameOf(function->function).starts_with("compare_");
    return isCompareFunction &&
           !(isListed(kCompareFunctionInlineApps, optimizer_->patchId) && callsOthers(function));
}

bool FunctionInliner::wouldTakeTooMany(const ztFUNCTION* function, uint32_t callsLeft) const {
    return function->flags & ztFUNCTION_FLAG_GROWN_BY_INLINING && callsLeft > 2 &&
           temps_.size() > kManyTemps;
}

// The temps that get new numbers together with this one; none when it must stay.
TempRange FunctionInliner::renamedWith(uint32_t number) const {
    const ztOPT_TEMP& temp = temps_[number];
    const ztVARIABLE* variable = temp.variable;
    // A member must lie where its structure has it, and a built-in is known by its name, which
    // a copy would not have.
    if (variable && (variable->parent != -1 || sl::isBuiltin(variable))) return {};
    // Some operand reaches it together with its neighbours, and no variable says which these
    // are.
    if (!variable && temp.isInRun) return {};
    const TempRange range = variable ? tempRangeOf(variable) : TempRange{number, number + 1};
    // An index runs on beyond the variable.
    if (temp.range.size() > range.size()) return {};
    // The new temps may have to serve as index registers, and the copy of the variable needs a
    // position of 16 bits.
    if (temps_.size() + range.size() > kLastIndexRegister ||
        optimizer_->shader->variableCount >= INT16_MAX)
        return {};
    // Code outside the copy goes by the old number: other functions, callers that pass an
    // argument, and whoever reads an output.
    for (uint32_t other = range.first; other < range.end; ++other)
        if (temps_[other].isGlobal || temps_[other].argument || temps_[other].isOutput) return {};
    return range;
}

// Puts a copy of the variable in its place, for the temps from `temp` on. Its name ends in the
// suffix, which differs from copy to copy.
ztSTATUS FunctionInliner::copyVariable(ztVARIABLE*& variable, uint32_t temp, uint32_t nameSuffix) {
    ztSHADER* shader = optimizer_->shader;
    char name[256];
    uint32_t length = 0;
    (void)ztoOS_PrintStrSafe(name, sizeof name, &length, "%s_%d", variable->name, nameSuffix);
    TZC_TRY(ztSHADER_AddVariableEx(shader, name, variable->type, variable->arrayDimCount,
                                   variable->arrayLengths, temp, ztVARIABLE_NORMAL,
                                   variable->precision, /*typeNameIndex=*/0, /*parent=*/-1,
                                   /*prevSibling=*/-1, nullptr));
    ztVARIABLE* copy = shader->variables[shader->variableCount - 1];
    copy->arrayLength = variable->arrayLength;
    copy->flags = variable->flags;
    variable = copy;
    return ztSTATUS_OK;
}

// Gives the temp a number for the copy at hand, and a copy of its variable, if it has one.
ztSTATUS FunctionInliner::chooseNumber(uint32_t temp, uint32_t nameSuffix) {
    renamed_[temp] = {renamedCopies_, temp};
    const TempRange range = renamedWith(temp);
    if (!range.size()) return ztSTATUS_OK;
    const uint32_t first = newTemps(optimizer_, range.size());
    TZC_TRY(temps_.grow(first + range.size() - temps_.size()));
    ztVARIABLE* variable = temps_[temp].variable;
    if (variable) TZC_TRY(copyVariable(variable, first, nameSuffix));
    for (uint32_t i = 0; i < range.size(); ++i) {
        temps_[first + i].variable = variable;
        renamed_[range.first + i] = {renamedCopies_, first + i};
    }
    return ztSTATUS_OK;
}

// Gives the copy between the call and `end` its own temps, and adds these to the caller's.
ztSTATUS FunctionInliner::rename(ztOPT_CODE* call, const ztOPT_CODE* end, uint32_t nameSuffix) {
    const uint32_t countBefore = temps_.size();
    TZC_TRY(renamed_.grow(countBefore - renamed_.size()));
    ++renamedCopies_;
    for (ztOPT_CODE* code = call; code != end; code = code->next) {
        for (const TempUse& use : tempsOf(code->instruction))
            if (renamed_[use.temp].copy != renamedCopies_)
                TZC_TRY(chooseNumber(use.temp, nameSuffix));
        TZC_TRY(renumberTemps(code->instruction,
                              [&](const TempUse& use) { return renamed_[use.temp].number; }));
    }
    ztOPT_FUNCTION* caller = call->function;
    if (!caller->function || temps_.size() == countBefore) return ztSTATUS_OK;
    if (!caller->tempCount) caller->tempStart = countBefore;
    caller->tempEnd = temps_.size() - 1;
    caller->tempCount = temps_.size() - caller->tempStart;
    if (caller->tempCount > caller->function->tempCount + kTempsOfGrownFunction)
        caller->function->flags |= ztFUNCTION_FLAG_GROWN_BY_INLINING;
    return ztSTATUS_OK;
}

}  // namespace tzc::sl::opt
