// Chooses the functions whose code goes in place of their calls. Three passes do so:
//
//     ztOpt_InlineFunctions        by option         what pays, as priceOf() has it
//     ztOpt_InlineDeepCallStacks   by option         from deep chains of calls, within the budget
//     ztOpt_FitCallStack           always, at last   from chains that the chip's call stack cannot
//                                                    hold, whatever it costs
#include "config/call_stack.h"
#include "config/option_parser.h"
#include "config/patch_ids.h"
#include "legacy/opt/passes/inline_function.h"
#include "legacy/shader/code/calls.h"
#include "opt/inliner/call_chains.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// The driver chooses a level, from 0, which inlines only what must be, to 4.
constexpr uint32_t kUnlimitedLevel = 4;
constexpr int64_t kUnlimitedBudget = INT32_MAX;
constexpr uint32_t kInstructionsPerLevel = 1024;
// How many calls deep the code below a function may go. The hardware holds three return addresses,
// and one is for the way back from the function itself. Where the budget allows, another is kept
// free for the functions of libraries.
constexpr uint32_t kMostCallsBelow = kMaxCallDepth - 1;
constexpr uint32_t kWantedCallsBelow = 1;
constexpr char kDeepStackTitle[] =
    "Inline functions whose call stack depth is larget than the max value.";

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

// A copy of its body would always run.
bool hasConditionalCall(const ztOPT_FUNCTION* function) {
    for (const ztOPT_CODE* call = function->calls; call; call = call->nextCall)
        if (call->callee && call->instruction.target.condition) return true;
    return false;
}

int64_t sizeOf(const ztOPT_FUNCTION* function) {
    return function->codeCount;
}

// How many calls deep the code below the function goes. A depth is worked out from those that the
// callees say of themselves, and inlining brings only its direct callers up to date. In the chain
// f - g - h - i, once i is inlined into h, h says 0, but g may still say 2. So where f seems too
// deep, its deepest callee is asked anew.
uint32_t presentDepthOf(ztOPT_FUNCTION* function) {
    while (ztOpt_ComputeCallDepth(function) > kMostCallsBelow) {
        const uint32_t believed = function->deepestCallee->callDepth;
        if (ztOpt_ComputeCallDepth(function->deepestCallee) == believed) break;
    }
    return function->callDepth;
}

class Inliner {
  public:
    explicit Inliner(ztOPTIMIZER* optimizer) : optimizer_(optimizer), calls_(optimizer) {}

    ztSTATUS prepare() {
        ztOpt_DestroyDataFlow(optimizer_);  // it may have the cells of older temp records
        TZC_TRY(ztOpt_RemoveNOPs(optimizer_));
        TZC_TRY(ztOpt_RebuildTempArray(optimizer_));
        level_ = ztGetOptimizerOption()[ztOPTION_INLINE_LEVEL];
        for (uint32_t level = kUnlimitedLevel; level; --level)
            if (optimizer_->optionWord & ztOPTIMIZE_INLINE_LEVEL_1 << (level - 1)) level_ = level;
        budget_ = level_ == kUnlimitedLevel ? kUnlimitedBudget : ztOpt_GetInlineBudget(optimizer_);
        budget_ = std::min(budget_, calls_.room());
        return ztSTATUS_OK;
    }
    bool hasInlined() const { return calls_.hasInlined(); }

    ztSTATUS inlineByRules() {
        // First the stubs: functions that a driver's patch has put in front of others.
        const auto& functions = optimizer_->functionArray;
        if (optimizer_->shader->type != ztSHADER_TYPE_CL)
            for (uint32_t i = functions.size(); i--;)
                if (mayInline(&functions[i]) &&
                    functions[i].function->flags & ztFUNCTION_FLAG_PATCH_STUB)
                    TZC_TRY(calls_.ztOpt_InlineFunction(&functions[i]));
        // With the library of OpenCL, functions that write or sample images are inlined, as images
        // cannot be passed to them. By that a caller may have come to do so, and all are looked at
        // again.
        for (bool hasMovedImages = true; std::exchange(hasMovedImages, false);) {
            for (uint32_t i = functions.size(); i--;) {
                if (!mayInline(&functions[i])) continue;
                const bool hasImages = optimizer_->optionWord & ztOPTIMIZE_CL_LIBRARY &&
                                       writesOrSamplesImages(&functions[i]);
                hasMovedImages |= hasImages;
                const std::optional<int64_t> price = hasImages ? 0 : priceOf(&functions[i]);
                if (!price) continue;
                charge(*price);
                TZC_TRY(calls_.ztOpt_InlineFunction(&functions[i]));
            }
        }
        return ztSTATUS_OK;
    }

    ztSTATUS flattenDeepStacks() { return flattenTo(kWantedCallsBelow); }
    ztSTATUS fitCallStack() { return flattenTo(kMostCallsBelow); }

  private:
    struct Row : CalledFunction {
        ztOPT_FUNCTION* function;
    };

    // Where much has to be copied for the chains to fit the stack, it is worked out first which
    // functions make the least of it.
    ztSTATUS cutLongChains() {
        Scratch<Row> rows;
        Scratch<FunctionCall> calls;
        Scratch<uint32_t> places;  // by function, in the rows
        const auto placeOf = [&](const ztOPT_FUNCTION* function) -> uint32_t& {
            return places[function - optimizer_->functionArray.begin()];
        };
        TZC_TRY(places.grow(optimizer_->functionArray.size()));
        for (uint32_t left = optimizer_->calleesFirst.size(); left--;) {
            ztOPT_FUNCTION* function = optimizer_->calleesFirst[left];
            Row row = {};
            row.function = function;
            row.firstCall = calls.size();
            row.ownSize = sizeOf(function);
            row.mustStay = !mayInline(function);
            placeOf(function) = rows.size() + 1;
            for (const ztOPT_CODE* call = function->calls; call; call = call->nextCall) {
                // One from a function that comes later closes a cycle.
                const uint32_t caller = call->callee ? placeOf(call->function) : 0;
                if (caller && call->function != function) TZC_TRY(calls.push({caller - 1, 1}));
            }
            TZC_TRY(rows.push(row));
        }
        const CallChains<Row, FunctionCall> chains({rows.begin(), rows.end()},
                                                   {calls.begin(), calls.end()});
        chains.update();
        const int64_t much = chains.length() + kMuchCopied;
        if (!chains.fitStack() || chains.length() <= much) return ztSTATUS_OK;
        for (uint32_t left = rows.size(); left--;) {
            if (!rows[left].isTaken) continue;
            charge(growthOf(rows[left].function));
            TZC_TRY(calls_.ztOpt_InlineFunction(rows[left].function));
        }
        ztOpt_ComputeCallDepths(optimizer_);
        return ztSTATUS_OK;
    }

    // Callees first, so that the chain below a function that is too deep is short. Copies of copies
    // multiply, so beyond the budget only that is inlined which the stack cannot hold.
    ztSTATUS flattenTo(uint32_t mostCallsBelow) {
        TZC_TRY(cutLongChains());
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
        TZC_TRY(calls_.ztOpt_InlineFunction(function));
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

    // Takes it out of the budget, also when that is not enough.
    void charge(int64_t price) { budget_ = std::max<int64_t>(0, budget_ - price); }

    // How much of the budget it takes to inline the function; nothing when it stays. The first of
    // these that holds decides. A higher level takes longer functions for short, and more calls for
    // few.
    //
    //     a kernel, or one that the option lists     free
    //     one that cannot stay a function            its cost, whatever is left of the budget
    //     compareFunctionWorkaround                  free
    //     level 0                                    stays
    //     one call, or as short as a call itself     free
    //     so long that calls hardly count            stays
    //     few calls, and the budget suffices         its cost
    //     short                                      only what it has beyond the moves of its
    //                                                arguments, if the budget suffices for that
    //     else                                       its cost, if two thirds of the budget suffice
    std::optional<int64_t> priceOf(const ztOPT_FUNCTION* record) const {
        constexpr int64_t kFree = 0;
        const ztFUNCTION* function = record->function;
        if (asKernel(function) || listedKind(nameOf(function)) == ztOPTION_NAME_FORCE_INLINE)
            return kFree;
        const int64_t calls = countCalls(record), size = record->codeCount, cost = calls * size;
        const int64_t arguments = function->argumentCount, level = level_;
        if (mustBeInlined(function)) return cost;
        if (optimizer_->compareFunctionWorkaround) return kFree;
        if (!level) return std::nullopt;
        if (calls == 1 || size < function->packedAwayArgumentCount + arguments + level + 2)
            return kFree;
        if (size >= kInstsWorthACallStep * (2 + arguments) && level != kUnlimitedLevel)
            return std::nullopt;
        const int64_t mostCalls = level == 1 ? 1 : level == 2 ? 4 : 0xffff;
        if (calls <= mostCalls && budget_ > cost) return cost;
        const int64_t beyondMoves = calls * 3 * level;
        if (size < arguments + 3 * level && beyondMoves < budget_) return beyondMoves;
        return 2 * budget_ / 3 > cost ? std::optional(cost) : std::nullopt;
    }

    ztOPTIMIZER* optimizer_;
    FunctionInliner calls_;
    uint32_t level_ = 0;
    int64_t budget_ = 0;  // for what need not be inlined, in instructions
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
