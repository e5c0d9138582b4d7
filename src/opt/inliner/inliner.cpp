// The inliner. A plan says which functions go: those that must, those without which chains of calls
// fit the hardware's call stack, and others as long as the instructions fit the chip.
#include "opt/inliner/inliner.h"

#include "opt/common/code.h"
#include "opt/inliner/plan.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// How many instructions the chip holds for the stage.
uint32_t instructionLimit(const TZC_HW_CONFIG* hw, uint32_t shaderKind) {
    const ztHW_CAPS& caps = hw->caps;
    if (tzcHW_HasFeature(hw, TZC_HW_UNIFIED_INST_STATES)) return caps.instLimit;
    switch (shaderKind) {
        case NUR_SHADER_VERTEX:
        case NUR_SHADER_TC:
        case NUR_SHADER_TE:
        case NUR_SHADER_GEOMETRY:
            return caps.vsInstLimit;
        case NUR_SHADER_FRAGMENT:
            return caps.psInstLimit;
        case NUR_SHADER_COMPUTE:
            return tzcHW_HasFeature(hw, TZC_HW_COMPUTE_ON_FRAGMENT_PIPE) ? caps.psInstLimit
                                                                         : caps.vsInstLimit;
        default:
            return 0;
    }
}

// How long the shader may grow. A chip with an instruction cache runs longer code than it holds:
//
//     level        other chips                 with a cache
//     USUAL        what the chip holds         the same
//     MORE         the same                    twice that, but the limit is soft
//     UNLIMITED    the same, but with long     any length, with long
//                  functions                   functions
Plan::Limit limitFor(const TZC_HW_CONFIG* hw, uint32_t shaderKind, uint32_t level) {
    if (level == TZC_IL_LEVEL_NONE) return {0};
    const int64_t limit = instructionLimit(hw, shaderKind);
    const bool hasCache = tzcHW_HasFeature(hw, TZC_HW_SEPARATE_START_END_STATES);
    const bool isUnlimited = level == TZC_IL_LEVEL_UNLIMITED;
    if (level == TZC_IL_LEVEL_USUAL || !hasCache)
        return {.instCount = limit, .takesLong = isUnlimited};
    return {isUnlimited ? INT32_MAX : 2 * limit, /*isSoft=*/true, isUnlimited};
}

// Inlines the function into all callers. When nobody calls it any more it goes, but for those of a
// library, which may be called later, and those that were never called in a shader that others will
// link.
TZC_ERR inlineFunction(TZC_IL_CONTEXT& context, TZC_CALL_GRAPH_NODE* node) {
    TZC_DIRECTED_GRAPH* graph = &context.callGraph->graph;
    context.trace.print(kTraceInliner, "\nPerform Inline for Function:\t[%s]\n",
                        nameOfFunction(node->function));
    // A copy of a function that calls itself would call it still.
    if (tzcDG_GetEdge(graph, &node->node, &node->node)) return TZC_OK;
    Vector<TZC_CALL_GRAPH_NODE*> callers(context.mm);
    for (auto* caller : predecessorsOf<TZC_CALL_GRAPH_NODE>(node)) TZC_TRY(callers.push(caller));
    for (const auto* caller : callers)
        TZC_TRY(TZC_IL_InlineCallee(context, caller->function, node->function));
    if (callers.empty() ? awaitsCallers(context.shader) : isLibrary(context.shader)) return TZC_OK;
    context.isChanged = true;
    return tzcCG_RemoveFuncNode(context.callGraph, node, /*removeFunction=*/1);
}

// What has one call moves up before its own callees do, and the rest is copied with these inside:
// so no code is copied more often than it must be.
TZC_ERR carryOut(TZC_IL_CONTEXT& context, const Plan& plan) {
    // Without far names, no copy has to look through what its callee calls. Among a few functions
    // that is little, and costs less than to find out.
    constexpr uint32_t kFew = 8;
    context.hasFarNames = plan.rows().size() <= kFew;
    if (!context.hasFarNames)
        TZC_TRY(findFarNames(context.mm, context.shader, &context.hasFarNames));
    for (const Plan::Row& row : plan.rows())
        if (row.isTaken && row.calls == 1) TZC_TRY(inlineFunction(context, row.node));
    const auto isCopied = [](const Plan::Row& row) { return row.isTaken && row.calls > 1; };
    if (std::ranges::any_of(plan.rows(), isCopied) && !isLibrary(context.shader))
        TZC_TRY(context.ownRegs.find(context.shader));
    for (uint32_t left = plan.rows().size(); left--;) {
        const Plan::Row& row = plan.rows()[left];
        if (row.isTaken && row.calls != 1) TZC_TRY(inlineFunction(context, row.node));
    }
    return TZC_OK;
}

TZC_ERR deleteUnusedLabels(TZC_PASS_WORKER* worker) {
    for (NUR_Function* function : functionsOf(shaderOf(worker))) {
        for (NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode != NUR_OP_LABEL || inst->dest->label->referrers) continue;
            TZC_TRY(NUR_Function_DeleteInstruction(function, inst));
            report(worker, TZC_PASS_SPOILS_CFG);
        }
    }
    return TZC_OK;
}

}  // namespace

void TZC_IL_GetPassProp(TZC_PASS_PROPERTY* property, void* passData) {
    const auto* data = static_cast<const TZC_IL_PASS_DATA*>(passData);
    property->flags = TZC_PASS_NEEDS_CALL_GRAPH;
    if (data && data->mustRun) property->flags |= TZC_PASS_ALWAYS_RUNS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_MIDDLE | TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_IL;
}

uint32_t TZC_IL_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_IL_Perform(TZC_PASS_WORKER* worker) {
    const auto* options = optionsOf<TZC_IL_OPTIONS>(worker);
    NUR_Shader* shader = shaderOf(worker);
    TZC_IL_CONTEXT context = {.shader = shader,
                              .trace = Trace(worker),
                              .mm = worker->mm,
                              .callGraph = worker->callGraph,
                              .ownRegs = OwnRegs(worker->mm)};
    if (worker->passData) context.data = *static_cast<const TZC_IL_PASS_DATA*>(worker->passData);
    if (!options->on || options->level == TZC_IL_LEVEL_FORCED) context.data.onlyForced = 1;
    context.trace.shader(kTraceInliner, "Shader before Inliner");

    // The pipeline may ask for less, or insist that chains of calls fit the chip's call stack.
    if (tzcDG_GetNodeCount(&context.callGraph->graph) > 1) {
        const bool isOnlyForced = context.data.onlyForced;
        Plan plan(context);
        TZC_TRY(plan.build());
        if (context.data.fitsStack || (!isOnlyForced && options->heuristics & TZC_IL_CALL_DEPTH))
            TZC_TRY(plan.fitCallStack());
        if (!isOnlyForced && options->heuristics & TZC_IL_TOP_DOWN)
            TZC_TRY(plan.fill(limitFor(hwConfigOf(worker), shader->kind, options->level)));
        TZC_TRY(carryOut(context, plan));
    }
    TZC_TRY(deleteUnusedLabels(worker));
    NUR_Shader_RenumberInstIds(shader);
    if (context.isChanged) report(worker, TZC_PASS_SPOILS_CALL_GRAPH);

    // The control-flow graph is out of date, so the dump must not show its blocks.
    const uint32_t omitBlockHeaders = std::exchange(shader->dumper->omitBlockHeaders, 1);
    context.trace.dump(kTraceInliner, "Shader after Inliner");
    shader->dumper->omitBlockHeaders = omitBlockHeaders;
    return TZC_OK;
}
