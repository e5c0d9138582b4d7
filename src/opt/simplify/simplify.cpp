// Simplification rewrites single instructions: arithmetic on constants becomes a move of the
// result, and the identities of rules.cpp, such as a * 1 = a, are applied until none fits.
// Instructions change in place, so the blocks stay as they are.
#include <algorithm>
#include <atomic>

#include "opt/common/trace.h"
#include "opt/passes.h"
#include "opt/simplify/rules.h"
#include "tzc/nur/constant.h"

using namespace tzc;

namespace {

enum : uint32_t {
    kTraceInputGraph = 0x4,
    kTraceOutputGraph = 0x8,
    kTraceBlockInput = 0x10,
    kTraceBlockOutput = 0x20,
    kTraceChanges = 0x40,
};

// Numbers the functions of all compiles, for the option that leaves some of them out.
std::atomic<uint32_t> functionCounter;

struct TZC_SIMP_CONTEXT {
    NUR_Shader* shader;
    const TZC_SIMP_OPTIONS* options;
    Trace trace;
    bool isChanged;
};

// Makes the instruction a move of its result, which is known: of a number where all channels get
// the same one, else of a constant with each number once, and a swizzle that hands them out.
TZC_ERR fold(TZC_SIMP_CONTEXT& context, NUR_Inst* inst) {
    const uint32_t scalar = scalarTypeOf(inst->dest->typeId);
    if (scalar == NUR_TYPE_BOOL) return TZC_OK;  // nobody computes with truth values
    context.trace.show(kTraceChanges, "before SIMP:\n", inst);
    LaneValues results = {};
    NUR_Inst_EvaluateConstResult(inst, results.data());
    LaneValues distinct = {};
    uint32_t count = 0;
    uint32_t swizzle = NUR_SWIZZLE_XXXX;
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        const auto place = static_cast<uint32_t>(
            std::find(&distinct[0], &distinct[0] + count, results[channel]) - &distinct[0]);
        if (place == count) distinct[count++] = results[channel];
        swizzle = nurSwizzleSetChannel(swizzle, channel, place);
    }

    NUR_Operand* source = inst->src[0];
    if (count == 1) {
        const bool isSigned = typeFlagsOf(scalar) & NUR_BUILTIN_SIGNED;
        setImmediate(source,
                     isFloatType(scalar) ? NUR_TYPE_FLOAT
                     : isSigned          ? NUR_TYPE_INT
                                         : NUR_TYPE_UINT,
                     distinct[0]);
    } else if (context.shader->state->isNewRegAlloc) {
        TZC_TRY(setConstant(context.shader, source, scalar, distinct, (1u << count) - 1));
        source->typeId = inst->dest->typeId;
        source->swizzle = swizzle;
    } else {
        context.trace.show(kTraceChanges,
                           "bail out since new RA is not enabled and converting a constant vector "
                           "to ztsl is too complex.\n",
                           inst);
        return TZC_OK;
    }
    becomeMove(inst, /*keptSource=*/0);
    context.isChanged = true;
    context.trace.show(kTraceChanges, "after SIMP:\n", inst);
    return TZC_OK;
}

// Each rule leaves a cheaper opcode, and a MOV only a NOP, so this comes to an end.
TZC_ERR TZC_SIMP_SimplifyInst(TZC_SIMP_CONTEXT& context, NUR_Inst* inst) {
    // A sum, difference, product or quotient of constants; plain enough if it can simply be moved.
    if (NUR_Inst_IsConstArith(inst)) return isPlainEnough(inst) ? fold(context, inst) : TZC_OK;
    const SimplifyRule* rule = ruleFor(inst);
    if (!rule) return TZC_OK;
    context.trace.show(kTraceChanges, "before SIMP:\n", inst);
    TZC_TRY(rule->transform(inst));
    context.isChanged = true;
    context.trace.show(kTraceChanges, "after SIMP:\n", inst);
    return TZC_SIMP_SimplifyInst(context, inst);
}

TZC_ERR TZC_SIMP_PerformOnBB(TZC_SIMP_CONTEXT& context, const TZC_BASIC_BLOCK* block) {
    context.trace.block(kTraceBlockInput, "Simplification Start for BB", block);
    for (NUR_Inst* inst : instsOf(block)) TZC_TRY(TZC_SIMP_SimplifyInst(context, inst));
    context.trace.block(kTraceBlockOutput, "Simplification End for BB", block);
    return TZC_OK;
}

TZC_ERR TZC_SIMP_PerformOnFunction(TZC_SIMP_CONTEXT& context, const NUR_Function* function) {
    const Trace& trace = context.trace;
    const uint32_t number = functionCounter.fetch_add(1, std::memory_order_relaxed);
    if (optionsLeaveOut(number, context.options->before_func, context.options->after_func)) {
        trace.print(kAnyTrace, "Simplification skips function(%d)\n", number);
        return TZC_OK;
    }
    const char* name = nameOfFunction(function);
    trace.print(kAnyTrace, "%s\nSimplification starts for function %s(%d)\n%s\n", kStars, name,
                number, kStars);
    const bool hasWork = instCountOf(function) > 1;  // a single one is mostly the RET
    if (!trace.has(kAnyTrace)) {
        for (NUR_Inst* inst : instsOf(function))
            if (hasWork) TZC_TRY(TZC_SIMP_SimplifyInst(context, inst));
        return TZC_OK;
    }
    trace.graph(kTraceInputGraph, "Simplification: input cfg of function", function);
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
        if (block->first && hasWork) TZC_TRY(TZC_SIMP_PerformOnBB(context, block));
    }
    trace.print(kTraceOutputGraph, "%s\nSimplification: output cfg of function %s: \n%s\n", kStars,
                name, kStars);
    trace.show(kTraceOutputGraph, cfgOf(function));
    trace.print(kAnyTrace, "%s\nSimplification ends for function %s(%d)\n%s\n", kEquals, name,
                number, kEquals);
    return TZC_OK;
}

TZC_SIMP_CONTEXT TZC_SIMP_Init(const TZC_PASS_WORKER* worker) {
    return {shaderOf(worker), optionsOf<TZC_SIMP_OPTIONS>(worker), Trace(worker)};
}

void TZC_SIMP_Final(const TZC_SIMP_CONTEXT& context, TZC_PASS_WORKER* worker) {
    if (context.isChanged) report(worker, TZC_PASS_SPOILS_DEF_USE);
    context.trace.print(kAnyTrace, "Simplification ends for shader(%d)\n", context.shader->id);
    context.trace.dump(0, "After Simplification.");
}

}  // namespace

void TZC_SIMP_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask = TZC_PASS_LEVEL_MIDDLE | TZC_PASS_LEVEL_LOW | TZC_PASS_LEVEL_MACHINE;
    property->optionKind = TZC_OPTION_SIMP;
}

uint32_t TZC_SIMP_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_SIMP_Perform(TZC_PASS_WORKER* worker) {
    // Only traces go by blocks.
    if (Trace(worker).has(kAnyTrace)) TZC_TRY(require(worker, TZC_PASS_NEEDS_CFG));
    TZC_SIMP_CONTEXT context = TZC_SIMP_Init(worker);
    const uint32_t id = context.shader->id;
    if (optionsLeaveOut(id, context.options->before_shader, context.options->after_shader)) {
        context.trace.print(kAnyTrace, "Simplification skips shader(%d)\n", id);
        return TZC_OK;
    }
    context.trace.print(kAnyTrace, "Simplification starts for shader(%d)\n", id);
    for (const NUR_Function* function : functionsOf(context.shader))
        TZC_TRY(TZC_SIMP_PerformOnFunction(context, function));
    TZC_SIMP_Final(context, worker);
    return TZC_OK;
}
