// Puts the code of functions in place of their calls. Temps are static and a CALL moves nothing, so
// a copy of the body does what the call did. Arguments keep their temps; with an option each copy
// but the last gets its own for the rest. What is inlined, and when:
//
//     ztOpt_InlineFunctions        by option         what pays, as isWorthIt() has it
//     ztOpt_InlineDeepCallStacks   by option         from deep chains of calls, within the budget
//     ztOpt_FitCallStack           always, at last   from chains that the chip's call stack cannot
//                                                    hold, whatever it costs
#include "config/call_stack.h"
#include "config/option_parser.h"
#include "config/patch_ids.h"
#include "legacy/opt/passes/passes.h"
#include "legacy/shader/code/calls.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// The driver chooses a level, from 0, which inlines only what must be, to 4.
constexpr uint32_t kUnlimitedLevel = 4;
constexpr int64_t kUnlimitedBudget = INT32_MAX;
constexpr uint32_t kInstructionsPerLevel = 1024;
constexpr int64_t kMostCodes = 1 << 20;  // that a machine jump can reach
// How many calls deep the code below a function may go. The hardware holds three return addresses,
// and one is for the way back from the function itself. Where the budget allows, another is kept
// free for the functions of libraries.
constexpr uint32_t kMostCallsBelow = kMaxCallDepth - 1;
constexpr uint32_t kWantedCallsBelow = 1;
constexpr char kDeepStackTitle[] =
    "Inline functions whose call stack depth is larget than the max value.";
// A function that has grown by so many temps, and is copied often, keeps its temps once there are
// many.
constexpr uint32_t kManyTemps = 10000;
constexpr uint32_t kTempsOfGrownFunction = 400;

// How many instructions the copies may add: on a chip with an instruction cache by the option's
// level, whatever the link asks for, else up to what the chip holds. Those that are there count a
// fifth more.
int64_t ztOpt_GetInlineBudget(const ztOPTIMIZER* optimizer) {
    const ztHW_CAPS& caps = optimizer->hwCaps;
    int64_t limit =
        optimizer->shader->type == ztSHADER_TYPE_VERTEX ? caps.vsInstLimit : caps.psInstLimit;
    const bool hasInstCache = ztHW_HasFeature(&caps, TZC_HW_SEPARATE_START_END_STATES);
    if (hasInstCache && !isListed(kNoInlineBudgetApps, optimizer->patchId)) {
        if (isListed(kCompareFunctionApps, optimizer->patchId)) return kUnlimitedBudget;
        limit = int64_t{ztGetOptimizerOption()[ztOPTION_INLINE_LEVEL]} * kInstructionsPerLevel;
    }
    return std::max<int64_t>(0, limit - optimizer->codes.size() * 1.2);
}

// What an option says of the function of this name: inline it, do not, or 0 for nothing.
uint32_t listedKind(std::string_view name) {
    for (const ztOPTION_NAME_ENTRY* entry :
         Chain(optionPointer<ztOPTION_NAME_ENTRY>(ztGetOptimizerOption(), ztOPTION_INLINE_CONTROL)))
        if (name == entry->text) return entry->kind;
    return 0;
}

bool writesOrSamplesImages(const ztOPT_FUNCTION* function) {
    for (const ztOPT_CODE* code : Chain(function->firstCode)) {
        const uint32_t opcode = code->instruction.opcode;
        if (opcode == ztSL_IMAGE_WR || opcode == ztSL_IMAGE_WR_3D || opcode == ztSL_IMAGE_SAMPLER)
            return true;
    }
    return false;
}

bool callsOthers(const ztOPT_FUNCTION* function) {
    for (const ztOPT_CODE* code : Chain(function->firstCode))
        if (code->callee) return true;
    return false;
}

// Images and samplers cannot be passed to a function that stays one.
bool mustBeInlined(const ztFUNCTION* function) {
    if (function->flags & (ztFUNCTION_FLAG_IMAGE_ARGUMENT | ztFUNCTION_FLAG_CL_IMAGE_FUNCTION))
        return true;
    const std::string_view name = nameOf(function);
    for (const char* prefix :
         {"_kex_image_store", "_kex_image_load", "_write_image", "_read_image_nearest"})
        if (name.starts_with(prefix)) return true;
    const uint32_t* options = ztGetOptimizerOption();
    if (options[ztOPTION_INLINE_DEPTH_COMPARE] && name.starts_with("_txpcfcvt")) return true;
    // Behind "_txcvt_" stands "swizzle", or the name of a format.
    return options[ztOPTION_INLINE_FORMAT_CONVERSION] && name.starts_with("_txcvt") &&
           (name.starts_with("_txcvt_swizzle") ||
            (name.size() > 7 && name[7] >= 'A' && name[7] <= 'Z'));
}

uint32_t countCalls(const ztOPT_FUNCTION* function) {
    uint32_t count = 0;
    for (const ztOPT_CODE* call = function->calls; call; call = call->nextCall)
        count += !!call->callee;
    return count;
}

// A copy of its body would always run.
bool hasConditionalCall(const ztOPT_FUNCTION* function) {
    for (const ztOPT_CODE* call = function->calls; call; call = call->nextCall)
        if (call->callee && call->instruction.target.condition) return true;
    return false;
}

int64_t sizeOf(const ztOPT_FUNCTION* function) {
    return function->codeCount;
}

// The last call takes the code itself.
int64_t growthOf(const ztOPT_FUNCTION* function) {
    return (int64_t{countCalls(function)} - 1) * sizeOf(function);
}

// Inlining brings only the depths of the direct callers up to date, so others may still say more
// than is true. A depth that the stack could not hold is believed only when the deepest callee,
// asked anew, says the same as before.
uint32_t presentDepthOf(ztOPT_FUNCTION* function) {
    while (ztOpt_ComputeCallDepth(function) > kMostCallsBelow) {
        const uint32_t believed = function->deepestCallee->callDepth;
        if (ztOpt_ComputeCallDepth(function->deepestCallee) == believed) break;
    }
    return function->callDepth;
}

class Inliner {
  public:
    explicit Inliner(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), temps_(optimizer->tempArray) {}

    ztSTATUS prepare() {
        ztOpt_DestroyDataFlow(optimizer_);  // it may have the cells of older temp records
        TZC_TRY(ztOpt_RemoveNOPs(optimizer_));
        TZC_TRY(ztOpt_RebuildTempArray(optimizer_));
        level_ = ztGetOptimizerOption()[ztOPTION_INLINE_LEVEL];
        for (uint32_t level = kUnlimitedLevel; level; --level)
            if (optimizer_->optionWord & ztOPTIMIZE_INLINE_LEVEL_1 << (level - 1)) level_ = level;
        budget_ = level_ == kUnlimitedLevel ? kUnlimitedBudget : ztOpt_GetInlineBudget(optimizer_);
        room_ = kMostCodes - optimizer_->codes.size();
        budget_ = std::min(budget_, room_);
        return ztSTATUS_OK;
    }
    bool hasInlined() const { return hasInlined_; }

    ztSTATUS inlineByRules() {
        // First the stubs: functions that a driver's patch has put in front of others.
        const auto& functions = optimizer_->functionArray;
        if (optimizer_->shader->type != ztSHADER_TYPE_CL)
            for (uint32_t i = functions.size(); i--;)
                if (mayInline(&functions[i]) &&
                    functions[i].function->flags & ztFUNCTION_FLAG_PATCH_STUB)
                    TZC_TRY(ztOpt_InlineFunction(&functions[i]));
        // With the library of OpenCL, functions that write or sample images are inlined, as images
        // cannot be passed to them. By that a caller may have come to do so, and all are looked at
        // again.
        for (bool hasMovedImages = true; std::exchange(hasMovedImages, false);) {
            for (uint32_t i = functions.size(); i--;) {
                if (!mayInline(&functions[i])) continue;
                const bool hasImages = optimizer_->optionWord & ztOPTIMIZE_CL_LIBRARY &&
                                       writesOrSamplesImages(&functions[i]);
                hasMovedImages |= hasImages;
                if (hasImages || isWorthIt(&functions[i]))
                    TZC_TRY(ztOpt_InlineFunction(&functions[i]));
            }
        }
        return ztSTATUS_OK;
    }

    ztSTATUS flattenDeepStacks() { return flattenTo(kWantedCallsBelow); }
    ztSTATUS fitCallStack() { return flattenTo(kMostCallsBelow); }

  private:
    struct Renamed {
        uint32_t copy;  // for which this holds
        uint32_t number;
    };

    // Callees first, so that the chain below a function that is too deep is short. Copies of copies
    // multiply, so beyond the budget only that is inlined which the stack cannot hold.
    ztSTATUS flattenTo(uint32_t mostCallsBelow) {
        for (ztOPT_FUNCTION* function : optimizer_->calleesFirst) {
            if (function == optimizer_->main || function->isRecursive) continue;
            while (function->firstCode && presentDepthOf(function) > mostCallsBelow) {
                ztOPT_FUNCTION* chosen = leastInChain(function, sizeOf);
                if (!chosen) break;
                if (growthOf(chosen) > budget_) chosen = leastInChain(function, growthOf);
                if (growthOf(chosen) > budget_ && function->callDepth <= kMostCallsBelow) break;
                charge(growthOf(chosen));
                TZC_TRY(inlineAndUpdateDepths(chosen));
            }
        }
        return ztSTATUS_OK;
    }

    // The one that measures least, of the function and its deepest callees; null when none may be
    // inlined.
    ztOPT_FUNCTION* leastInChain(ztOPT_FUNCTION* function,
                                 int64_t (*measure)(const ztOPT_FUNCTION*)) const {
        ztOPT_FUNCTION* least = nullptr;
        for (; function; function = function->deepestCallee)
            if (mayInline(function) && (!least || measure(function) < measure(least)))
                least = function;
        return least;
    }

    ztSTATUS inlineAndUpdateDepths(ztOPT_FUNCTION* function) {
        const ztOPT_CODE* calls = function->calls;
        TZC_TRY(ztOpt_InlineFunction(function));
        for (const ztOPT_FUNCTION* last = optimizer_->main; calls; calls = calls->nextCall) {
            if (calls->function == last || calls->function == optimizer_->main) continue;
            ztOpt_ComputeCallDepth(calls->function);
            last = calls->function;
        }
        return ztSTATUS_OK;
    }

    bool mayInline(const ztOPT_FUNCTION* function) const {
        if (function == optimizer_->main || !function->firstCode || function->isRecursive ||
            hasConditionalCall(function)) {
            return false;
        }
        const uint32_t kind = listedKind(nameOf(function->function));
        return kind == ztOPTION_NAME_FORCE_INLINE ||
               (kind != ztOPTION_NAME_NOT_INLINE &&
                !isVisionFunction(optimizer_->shader, function->function));
    }

    // Takes the cost out of the budget, also when that is not enough. True, as the answer of
    // isWorthIt(), which goes with it.
    bool charge(int64_t cost) {
        budget_ = std::max<int64_t>(0, budget_ - cost);
        return true;
    }

    // The first of these that holds decides. A higher level takes longer functions for short, and
    // more calls for few.
    //
    //     a kernel, or one that the option lists     free
    //     one that cannot stay a function            paid, whatever is left of the budget
    //     compareFunctionWorkaround                  free
    //     level 0                                    no
    //     one call, or as short as a call itself     free
    //     so long that calls hardly count            no
    //     few calls, and the budget suffices         paid
    //     short                                      the least that it may cost is paid, if it can
    //     else                                       paid if two thirds of the budget suffice
    bool isWorthIt(const ztOPT_FUNCTION* record) {
        const ztFUNCTION* function = record->function;
        if (asKernel(function) || listedKind(nameOf(function)) == ztOPTION_NAME_FORCE_INLINE)
            return true;
        const int64_t calls = countCalls(record), size = record->codeCount, cost = calls * size;
        const int64_t arguments = function->argumentCount, level = level_;
        if (mustBeInlined(function)) return charge(cost);
        if (optimizer_->compareFunctionWorkaround) return true;
        if (!level) return false;
        if (calls == 1 || size < function->packedAwayArgumentCount + arguments + level + 2)
            return true;
        if (size >= kInstsWorthACallStep * (2 + arguments) && level != kUnlimitedLevel)
            return false;
        const int64_t mostCalls = level == 1 ? 1 : level == 2 ? 4 : 0xffff;
        if (calls <= mostCalls && budget_ > cost) return charge(cost);
        // It pays only for what it may have beyond the moves of its arguments.
        if (size < arguments + 3 * level && calls * 3 * level < budget_)
            return charge(calls * 3 * level);
        return 2 * budget_ / 3 > cost && charge(cost);
    }

    // Puts a copy of the function behind each of its calls, which go; behind the last one the
    // function itself. Each list of code ends in a RET, and only main has others. So there is
    // always an instruction behind a call, and of a copy only the last one is a RET, which must go.
    ztSTATUS ztOpt_InlineFunction(ztOPT_FUNCTION* function) {
        if ((room_ -= growthOf(function)) < 0) return ztSTATUS_TOO_MANY_INSTRUCTIONS;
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
                    TZC_TRY(rename(call, end, callsLeft));
            } else {
                ztOpt_MoveCodeListAfter(function, call);
            }
            // Library code has no lines; a debugger stays at the call.
            for (ztOPT_CODE* code = call->next; code != end; code = code->next)
                if (!code->instruction.srcLoc) code->instruction.srcLoc = srcLoc;
            ztOpt_DeleteCode(end->prev);
            const ztKERNEL_FUNCTION* kernel = asKernel(function->function);
            if (kernel && kernel == optimizer_->shader->currentKernelFunction &&
                call->function == optimizer_->main)
                handOverToMain(function);
        }
        ztOpt_DeleteFunction(function);
        return ztSTATUS_OK;
    }

    // The loaded kernel has become main, which goes on under its name.
    void handOverToMain(const ztOPT_FUNCTION* kernel) const {
        ztOPT_FUNCTION* main = optimizer_->main;
        main->function = kernel->function;
        main->tempStart = kernel->tempStart;
        main->tempEnd = kernel->tempEnd;
        main->tempCount = kernel->tempCount;
    }

    // The variable of an array is still needed for its range.
    void ztOpt_DeleteFunction(ztOPT_FUNCTION* function) {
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
    bool keepsItsTemps(const ztOPT_FUNCTION* function) const {
        if (optimizer_->shader->debugInfo) return true;
        if (!(ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_OWN_TEMPS_FOR_COPIES))
            return true;
        const bool isCompareFunction = optimizer_->compareFunctionWorkaround &&
                                       nameOf(function->function).starts_with("compare_");
        return isCompareFunction && !(isListed(kCompareFunctionInlineApps, optimizer_->patchId) &&
                                      callsOthers(function));
    }

    bool wouldTakeTooMany(const ztFUNCTION* function, uint32_t callsLeft) const {
        return function->flags & ztFUNCTION_FLAG_GROWN_BY_INLINING && callsLeft > 2 &&
               temps_.size() > kManyTemps;
    }

    // The temps that get new numbers together with this one; none when it must stay.
    TempRange renamedWith(uint32_t number) const {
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
            if (temps_[other].isGlobal || temps_[other].argument || temps_[other].isOutput)
                return {};
        return range;
    }

    // Puts a copy of the variable in its place, for the temps from `temp` on.
    ztSTATUS copyVariable(ztVARIABLE*& variable, uint32_t temp, uint32_t callsLeft) {
        ztSHADER* shader = optimizer_->shader;
        char name[256];
        uint32_t length = 0;
        (void)ztoOS_PrintStrSafe(name, sizeof name, &length, "%s_%d", variable->name, callsLeft);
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
    ztSTATUS chooseNumber(uint32_t temp, uint32_t callsLeft) {
        renamed_[temp] = {copyCount_, temp};
        const TempRange range = renamedWith(temp);
        if (!range.size()) return ztSTATUS_OK;
        const uint32_t first = newTemps(optimizer_, range.size());
        TZC_TRY(temps_.grow(first + range.size() - temps_.size()));
        ztVARIABLE* variable = temps_[temp].variable;
        if (variable) TZC_TRY(copyVariable(variable, first, callsLeft));
        for (uint32_t i = 0; i < range.size(); ++i) {
            temps_[first + i].variable = variable;
            renamed_[range.first + i] = {copyCount_, first + i};
        }
        return ztSTATUS_OK;
    }

    // Gives the copy between the call and `end` its own temps, and adds these to the caller's.
    ztSTATUS rename(ztOPT_CODE* call, const ztOPT_CODE* end, uint32_t callsLeft) {
        const uint32_t countBefore = temps_.size();
        TZC_TRY(renamed_.grow(countBefore - renamed_.size()));
        ++copyCount_;
        for (ztOPT_CODE* code = call; code != end; code = code->next) {
            for (const TempUse& use : tempsOf(code->instruction))
                if (renamed_[use.temp].copy != copyCount_)
                    TZC_TRY(chooseNumber(use.temp, callsLeft));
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

    ztOPTIMIZER* optimizer_;
    Scratch<ztOPT_TEMP>& temps_;
    uint32_t level_ = 0;
    int64_t budget_ = 0;
    int64_t room_ = 0;  // for what must be inlined whatever the budget
    bool hasInlined_ = false;
    Scratch<Renamed> renamed_;
    uint32_t copyCount_ = 0;
};

ztSTATUS runInliner(ztOPTIMIZER* optimizer, ztSTATUS (Inliner::*work)(), const char* title) {
    if (optimizer->calleesFirst.size() == 1) return ztSTATUS_OK;
    Inliner inliner(optimizer);
    TZC_TRY(inliner.prepare());
    TZC_TRY((inliner.*work)());
    if (inliner.hasInlined()) TZC_TRY(ztOpt_RenumberCode(optimizer));
    return finish(optimizer, inliner.hasInlined(), title);
}

}  // namespace

// The next two run only where options ask for inlining.
ztSTATUS ztOpt_InlineFunctions(ztOPTIMIZER* optimizer) {
    return runInliner(optimizer, &Inliner::inlineByRules, "Inline functions in the shader");
}

ztSTATUS ztOpt_InlineDeepCallStacks(ztOPTIMIZER* optimizer) {
    TZC_TRY(ztOpt_RemoveNOPs(optimizer));
    if (ztOpt_ComputeCallDepths(optimizer) <= kWantedCallsBelow) return ztSTATUS_OK;
    return runInliner(optimizer, &Inliner::flattenDeepStacks, kDeepStackTitle);
}

// Ends every run of the optimiser. So few functions as the first test asks for make no chain that
// is too deep.
ztSTATUS ztOpt_FitCallStack(ztOPTIMIZER* optimizer) {
    if (optimizer->calleesFirst.size() <= kMaxCallDepth + 1 ||
        ztOpt_ComputeCallDepths(optimizer) <= kMostCallsBelow)
        return ztSTATUS_OK;
    return runInliner(optimizer, &Inliner::fitCallStack, kDeepStackTitle);
}
