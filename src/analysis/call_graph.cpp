// Who calls whom: a node for each function, an edge from caller to callee.
#include "analysis/call_graph.h"

#include <algorithm>

#include "analysis/cfg.h"
#include "support/block_table.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/function.h"

using namespace tzc;

namespace {

// The comparison function lets tzcSRARR_RemoveElementByKey() find a CALL by its pointer, in the
// lists of callers and of edges alike.
TZC_ERR initCallSites(TZC_SIMPLE_RESIZABLE_ARRAY* callSites, TZC_MM* mm) {
    return tzcSRARR_Initialize(callSites, mm, 2, sizeof(NUR_Inst*), tzcCG_CompareCallSite);
}

// One for each block, which has about five instructions.
int32_t blockTableBuckets(const NUR_Shader* shader) {
    // An end id of 1000 gives 200 buckets. Up to 164 the quotient is at most 32, and the lower
    // limit decides.
    constexpr uint32_t kBlockLength = 5, kFewest = 32;
    return static_cast<int32_t>(std::max(endId(shader->instTable) / kBlockLength, kFewest));
}

// The node may be there already: when a calls b and comes first, addCallSite() has made b's node
// while it entered the calls of a. A second node would leave the edges with the first.
TZC_ERR addFunction(TZC_CALL_GRAPH* callGraph, NUR_Function* function) {
    if (!function->callNode && !tzcCG_NewFuncNode(callGraph, function)) {
        return TZC_ERR_OUT_OF_MEMORY;
    }
    for (NUR_Inst* inst : instsOf(function)) {
        if (inst->opcode != NUR_OP_CALL) continue;
        TZC_TRY(addCallSite(inst));
    }
    return TZC_OK;
}

// Whether functions that the main function does not call stay in the shader: others may still link
// or inline them.
bool keepsAllFunctions(const NUR_Shader* shader) {
    return !shader->mainFunction || !shader->mainFunction->callNode ||
           shader->kind == NUR_SHADER_LIBRARY || shader->isLibrary ||
           shader->flags & NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS;
}

TZC_ERR build(TZC_CALL_GRAPH* callGraph) {
    NUR_Shader* shader = callGraph->shader;
    TZC_MM* mm = &callGraph->pool.mm;
    constexpr uint32_t kRoots = 2, kTails = 4;  // there is room for so many at first
    TZC_TRY(tzcDG_Initialize(&callGraph->graph, mm, kRoots, kTails, sizeof(TZC_CALL_EDGE)));
    TZC_TRY(tzcHTBL_Initialize(&callGraph->blockTable, mm, tzcDG_IdentityHash, nullptr,
                               blockTableBuckets(shader)));
    for (NUR_Function* function : functionsOf(shader)) {
        TZC_TRY(addFunction(callGraph, function));
    }
    if (!tzcDG_GetNodeCount(&callGraph->graph)) return TZC_OK;

    const bool keepsAll = keepsAllFunctions(shader);
    findCallDepths(callGraph, keepsAll);
    if (keepsAll) return TZC_OK;
    // The depth decides, not the number of callers. Where main calls a, and b calls c, neither b
    // nor c is reached from main, and both go, though c has a caller.
    for (auto* node : callNodesOf(callGraph)) {
        if (node->minCallDepth == kNeverReached)
            _tzcCG_DoRemoveFuncNode(callGraph, node, /*removeFunction=*/1);
    }
    return TZC_OK;
}

}  // namespace

// What *callGraph held is overwritten, not released, so an older graph must be destroyed first.
// The shader is set before anything can fail: by it tzcNUR_DestroyCallGraph() knows that there is
// something to take down.
TZC_ERR tzcNUR_BuildCallGraph(TZC_MM* analysisMM, NUR_Shader* shader, TZC_CALL_GRAPH* callGraph) {
    *callGraph = {.shader = shader, .analysisMM = analysisMM};
    constexpr uint32_t kChunkSize = 18560, kAlignment = 8;
    TZC_ERR err =
        tzcPMP_Intialize(&callGraph->pool, nullptr, kChunkSize, kAlignment, TZC_PMP_POOLED);
    if (!err) err = build(callGraph);
    if (err) (void)tzcNUR_DestroyCallGraph(callGraph);
    return err;
}

TZC_ERR tzcNUR_DestroyCallGraph(TZC_CALL_GRAPH* callGraph) {
    if (!tzcCG_IsBuilt(callGraph)) return TZC_OK;
    // The nodes are removed singly, since functions outside the pool point into it. The pool must
    // last until then, as the block table, out of which each block is taken, lies in it too.
    for (auto* node : callNodesOf(callGraph)) {
        _tzcCG_DoRemoveFuncNode(callGraph, node, /*removeFunction=*/0);
    }
    (void)tzcPMP_Finalize(&callGraph->pool);
    *callGraph = {};
    return TZC_OK;
}

// ---- nodes

TZC_CALL_GRAPH_NODE* tzcCG_NewFuncNode(TZC_CALL_GRAPH* callGraph, NUR_Function* function) {
    TZC_MM* mm = &callGraph->pool.mm;
    auto* node = alloc<TZC_CALL_GRAPH_NODE>(mm);
    if (!node) return nullptr;
    tzcDG_InitializeNode(&node->node);
    node->function = function;
    node->callGraph = callGraph;
    node->minCallDepth = kNeverReached;
    if (initCallSites(&node->callSites, mm) || tzcDG_AddNode(&callGraph->graph, &node->node)) {
        return nullptr;
    }
    // Set last, so that after a failure the function does not point to a node that is not in the
    // graph.
    function->callNode = node;
    return node;
}

TZC_ERR tzcCG_RemoveFuncNode(TZC_CALL_GRAPH* callGraph, TZC_CALL_GRAPH_NODE* node,
                             uint32_t removeFunction) {
    _tzcCG_DoRemoveFuncNode(callGraph, node, removeFunction);
    return TZC_OK;
}

// The node and its lists stay in the graph's pool, so a walk may remove the node that it stands on.
void _tzcCG_DoRemoveFuncNode(TZC_CALL_GRAPH* callGraph, TZC_CALL_GRAPH_NODE* node,
                             uint32_t removeFunction) {
    // The control-flow graph has to go while the node is whole: it is a part of the node, and its
    // blocks reach the block table through it.
    NUR_Function* function = node->function;
    (void)tzcCFG_Destroy(function);
    tzcDG_RemoveNode(&callGraph->graph, &node->node);
    if (removeFunction) (void)NUR_Shader_RemoveFunction(callGraph->shader, function);
    function->callNode = nullptr;
    tzcDG_FinalizeNode(&node->node);
}

uint32_t tzcCG_CompareCallSite(const void* key, const void* element) {
    return *static_cast<NUR_Inst* const*>(key) == *static_cast<NUR_Inst* const*>(element);
}

namespace tzc {

TZC_CALL_GRAPH_NODE* mainNode(const TZC_CALL_GRAPH* callGraph) {
    const NUR_Function* main = callGraph->shader->mainFunction;
    if (main && main->callNode) return main->callNode;
    // A library may have no root at all, as when f and g call each other and nothing else calls
    // them. Then the first node must do.
    const auto roots = arrayOf<TZC_CALL_GRAPH_NODE*>(callGraph->graph.roots);
    return roots.empty() ? headOf<TZC_CALL_GRAPH_NODE>(callGraph->graph.nodes) : roots[0];
}

TZC_ERR addCallSite(NUR_Inst* call) {
    TZC_CALL_GRAPH_NODE* caller = functionOf(call)->callNode;
    TZC_CALL_GRAPH* callGraph = caller->callGraph;
    if (!call->dest || call->dest->kind != NUR_OPND_FUNCTION || !call->dest->function) {
        return TZC_ERR_INVALID_DATA;
    }
    TZC_CALL_GRAPH_NODE* callee = calleeNode(call);
    if (!callee) callee = tzcCG_NewFuncNode(callGraph, NUR_Inst_GetCallee(call));
    if (!callee) return TZC_ERR_OUT_OF_MEMORY;

    uint32_t isNew;
    auto* edge = reinterpret_cast<TZC_CALL_EDGE*>(
        tzcDG_AddEdge(&callGraph->graph, &caller->node, &callee->node, &isNew));
    if (!edge) return TZC_ERR_OUT_OF_MEMORY;
    // A second CALL of the same callee gets the edge of the first, and setting up its list again
    // would lose what is in it. Two calls of f in main make one edge with two call sites.
    if (isNew) {
        TZC_TRY(initCallSites(&edge->callSites, &callGraph->pool.mm));
    }
    TZC_TRY(append(edge->callSites, call));
    return append(caller->callSites, call);
}

// Must run while the instruction is still a CALL with its destination, by which the callee is
// found. The edge stays even when its last CALL is gone, so an edge alone does not prove a call.
void removeCallSite(NUR_Inst* call) {
    TZC_CALL_GRAPH_NODE* caller = functionOf(call)->callNode;
    TZC_CALL_GRAPH_NODE* callee = calleeNode(call);
    if (!callee) return;
    tzcSRARR_RemoveElementByKey(&caller->callSites, &call);
    auto* edge = reinterpret_cast<TZC_CALL_EDGE*>(
        tzcDG_GetEdge(&caller->callGraph->graph, &caller->node, &callee->node));
    if (edge) tzcSRARR_RemoveElementByKey(&edge->callSites, &call);
}

}  // namespace tzc
