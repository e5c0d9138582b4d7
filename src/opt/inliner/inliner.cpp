// The inliner. It first cuts chains of calls that are deeper than the hardware's call stack, then
// chooses functions from the top down as long as the instructions fit the chip, and copies them
// from the bottom up, so that a copy already holds its own callees.
#include "opt/inliner/inliner.h"

#include "config/call_stack.h"
#include "opt/common/code.h"
#include "support/refuse.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

constexpr uint32_t kForced = NUR_FUNCFLAG_INLINE | NUR_FUNCFLAG_FORCE_INLINE;  // must be inlined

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

// How long the shader may grow. A chip with an instruction cache runs longer code than it holds.
int64_t budgetFor(const TZC_HW_CONFIG* hw, uint32_t shaderKind, uint32_t level) {
    const int64_t limit = instructionLimit(hw, shaderKind);
    if (level == TZC_IL_LEVEL_NONE) return 0;
    const bool hasCache = tzcHW_HasFeature(hw, TZC_HW_SEPARATE_START_END_STATES);
    if (level == TZC_IL_LEVEL_USUAL || !hasCache) return limit;
    return level == TZC_IL_LEVEL_MORE ? 2 * limit : INT32_MAX;
}

// ---- the call graph

using Nodes = Vector<TZC_CALL_GRAPH_NODE*>;

// Lists the functions with callers first, or, from the tails, with callees first.
TZC_ERR orderNodes(TZC_CALL_GRAPH* callGraph, uint32_t start, Nodes& nodes) {
    TZC_TRY(nodes.resize(tzcDG_GetNodeCount(&callGraph->graph)));
    nodes.truncate(tzcDG_PostOrderTraversal(&callGraph->graph, TZC_DG_DEPTH_FIRST, start,
                                            /*reversed=*/1,
                                            reinterpret_cast<TZC_DG_NODE**>(nodes.data())));
    return TZC_OK;
}

// The depth of a function is the length of the longest chain of calls that leads to it.
void TZC_IL_UpdateCallStackDepth(TZC_CALL_GRAPH_NODE* node) {
    node->maxCallDepth = 0;
    for (const auto* caller : predecessorsOf<TZC_CALL_GRAPH_NODE>(node)) {
        node->maxCallDepth = std::max(node->maxCallDepth, caller->maxCallDepth + 1);
    }
}

// Inlines the function into all callers for which isChosen(node) holds.
template <class Predicate>
TZC_ERR inlineInto(TZC_IL_CONTEXT& context, TZC_CALL_GRAPH_NODE* node, Predicate isChosen) {
    // A copy of a function that calls itself would call it still.
    if (tzcDG_GetEdge(&context.callGraph->graph, &node->node, &node->node)) return TZC_OK;
    Nodes callers(context.mm);
    for (auto* caller : predecessorsOf<TZC_CALL_GRAPH_NODE>(node)) {
        if (isChosen(caller)) TZC_TRY(callers.push(caller));
    }
    for (const auto* caller : callers)
        TZC_TRY(TZC_IL_InlineCallee(context, caller->function, node->function));
    TZC_IL_UpdateCallStackDepth(node);
    return TZC_OK;
}

// Removes a function that nobody calls any more. Those of a library may be called later, and so may
// those that were never called in a shader that others will link.
TZC_ERR removeIfUncalled(TZC_IL_CONTEXT& context, TZC_CALL_GRAPH_NODE* node, bool wasCalled) {
    const NUR_Shader* shader = context.shader;
    if (!tzcUNILST_IsEmpty(&node->node.predecessors) || isLibrary(shader) ||
        (!wasCalled && awaitsCallers(shader))) {
        return TZC_OK;
    }
    context.isChanged = true;
    return tzcCG_RemoveFuncNode(context.callGraph, node, /*removeFunction=*/1);
}

// ---- the two steps

// Functions that call each other twice at every step would double the code as often. Sums that up
// before anything is copied.
TZC_ERR checkGrowth(TZC_IL_CONTEXT& context, const Nodes& calleesFirst) {
    constexpr int64_t kMostInsts = 1 << 20;  // that a branch can reach
    Map<const TZC_CALL_GRAPH_NODE*, int64_t> sizes(context.mm);
    for (const TZC_CALL_GRAPH_NODE* node : calleesFirst) {
        const int64_t size = instCountOf(node->function) + sizes.get(node);
        if (size > kMostInsts)
            return TZC_REFUSE(TZC_ERR_OUT_OF_RESOURCES,
                              "'%s' is too long without calls that nest deeper than %u",
                              nameOfFunction(node->function), kMaxCallDepth);
        if (node->maxCallDepth <= kMaxCallDepth) continue;
        TZC_ERR err = TZC_OK;
        forEachCallOf(node, [&](const NUR_Inst* call) {
            const TZC_CALL_GRAPH_NODE* caller = functionOf(call)->callNode;
            if (!err && caller->maxCallDepth == node->maxCallDepth - 1)
                err = sizes.set(caller, sizes.get(caller) + size);
        });
        TZC_TRY(err);
    }
    return TZC_OK;
}

TZC_ERR TZC_IL_OptimizeCallStackDepth(TZC_IL_CONTEXT& context) {
    Nodes nodes(context.mm);
    TZC_TRY(orderNodes(context.callGraph, TZC_DG_FROM_TAILS, nodes));
    TZC_TRY(checkGrowth(context, nodes));
    for (TZC_CALL_GRAPH_NODE* node : nodes) {
        if (node->maxCallDepth <= kMaxCallDepth) continue;
        // Where functions call each other in a cycle, inlining may not reduce the depth: then it
        // ends.
        uint32_t depth;
        do {
            depth = node->maxCallDepth;
            context.trace.print(kTraceInliner, "\nOptimize Call Stack Depth for Function:\t[%s] \n",
                                nameOfFunction(node->function));
            // Into the callers through which the longest chains come.
            TZC_TRY(inlineInto(context, node, [depth](const auto* caller) {
                return caller->maxCallDepth == depth - 1;
            }));
        } while (node->maxCallDepth > kMaxCallDepth && node->maxCallDepth < depth);
        TZC_TRY(removeIfUncalled(context, node, /*wasCalled=*/true));
    }
    return TZC_OK;
}

// Chooses the function if it must be inlined, has one call, or leaves some of the budget.
TZC_ERR TZC_IL_SelectCandidate(TZC_IL_CONTEXT& context, const NUR_Function* function,
                               bool isForced) {
    context.trace.print(kTraceInliner, "\nSelect Inline Candidate for Function:\t[%s]\n",
                        nameOfFunction(function));
    const int64_t size = instCountOf(function);
    if (function->callNode == mainNode(context.callGraph)) {  // cannot be inlined, but takes room
        context.budget -= size;
        return TZC_OK;
    }
    int64_t calls = 0;
    forEachCallOf(function->callNode, [&](const NUR_Inst*) { ++calls; });
    // The function itself goes, so one copy costs nothing, and so may the moves of its parameters.
    const int64_t left = context.budget - (size - 1) * (calls - 1) + function->parameters.count;
    if (!isForced && calls != 1 && left <= 0) return TZC_OK;
    context.budget = left;
    return context.candidates.set(function);
}

TZC_ERR TZC_IL_TopDownInline(TZC_IL_CONTEXT& context) {
    Nodes nodes(context.mm);
    TZC_TRY(orderNodes(context.callGraph, TZC_DG_FROM_ROOTS, nodes));
    for (const TZC_CALL_GRAPH_NODE* node : nodes) {
        if (node->function->flags & kForced)
            TZC_TRY(TZC_IL_SelectCandidate(context, node->function, /*isForced=*/true));
    }
    for (const TZC_CALL_GRAPH_NODE* node : nodes) {
        if (context.data.onlyForced || node->function->flags & (kForced | NUR_FUNCFLAG_NOINLINE))
            continue;
        TZC_TRY(TZC_IL_SelectCandidate(context, node->function, /*isForced=*/false));
    }

    TZC_TRY(orderNodes(context.callGraph, TZC_DG_FROM_TAILS, nodes));
    for (TZC_CALL_GRAPH_NODE* node : nodes) {
        if (!context.candidates.contains(node->function)) continue;
        const bool wasCalled = !tzcUNILST_IsEmpty(&node->node.predecessors);
        context.trace.print(kTraceInliner, "\nPerform Inline for Function:\t[%s]\n",
                            nameOfFunction(node->function));
        TZC_TRY(inlineInto(context, node, [](const auto*) { return true; }));
        TZC_TRY(removeIfUncalled(context, node, wasCalled));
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

void TZC_IL_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CALL_GRAPH;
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
    TZC_IL_CONTEXT context = {shader, Trace(worker), worker->mm, worker->callGraph,
                              Set<const NUR_Function*>(worker->mm)};
    if (worker->passData) context.data = *static_cast<const TZC_IL_PASS_DATA*>(worker->passData);
    if (options->level == TZC_IL_LEVEL_FORCED) context.data.onlyForced = 1;
    context.budget = budgetFor(hwConfigOf(worker), shader->kind, options->level);
    context.trace.shader(kTraceInliner, "Shader before Inliner");

    // The pipeline may ask for less, or insist that chains of calls fit the chip's call stack.
    if (tzcDG_GetNodeCount(&context.callGraph->graph)) {
        if (context.data.fitsStack ||
            (!context.data.onlyForced && options->heuristics & TZC_IL_CALL_DEPTH))
            TZC_TRY(TZC_IL_OptimizeCallStackDepth(context));
        if (!(options->heuristics & TZC_IL_TOP_DOWN)) context.data.onlyForced = 1;
        TZC_TRY(TZC_IL_TopDownInline(context));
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
