// Who calls whom, and how deep: a node for each function, an edge from caller to callee.
#include "analysis/call_graph.h"

#include <algorithm>

#include "analysis/cfg.h"
#include "support/block_table.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/function.h"

using namespace tzc;

namespace {

constexpr uint32_t kNotReached = 0xffffffff;  // as the smallest call depth

TZC_CALL_GRAPH_NODE* callNode(TZC_DG_NODE* node) {
    return reinterpret_cast<TZC_CALL_GRAPH_NODE*>(node);
}

TZC_ERR initCallSites(TZC_SIMPLE_RESIZABLE_ARRAY* callSites, TZC_MM* mm) {
    return tzcSRARR_Initialize(callSites, mm, 2, sizeof(NUR_Inst*), tzcCG_CompareCallSite);
}

// One for each block, which has about five instructions.
int32_t blockTableBuckets(const NUR_Shader* shader) {
    constexpr uint32_t kBlockLength = 5, kFewest = 32;
    return static_cast<int32_t>(std::max(endId(shader->instTable) / kBlockLength, kFewest));
}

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

struct DepthWalk {
    uint32_t depth = 0;
    uint32_t spareSteps = 0;  // how often it may enter a function again without changing its depths

    bool takeSpareStep() { return spareSteps && spareSteps--; }
};
// In a graph with cycles, only trying all paths finds the longest one. After so many steps, known
// depths end a way again, as in a graph without cycles.
constexpr uint32_t kStepsWithRecursion = 1 << 20;

// Call depths are found as if the graph had no cycles. Every call then leads deeper, but for those
// that close a cycle.
bool hasRecursion(const TZC_CALL_GRAPH* callGraph) {
    for (const TZC_CALL_GRAPH_NODE* caller : callNodesOf(callGraph)) {
        if (caller->minCallDepth == kNotReached) continue;
        for (const auto* callee : successorsOf<TZC_CALL_GRAPH_NODE>(caller)) {
            if (callee->maxCallDepth <= caller->maxCallDepth) return true;
        }
    }
    return false;
}

// The walk must start at the main function. When others call that, it is no root of the graph, and
// is made one for the walk. The list of roots has room for all nodes.
template <class Walk>
void withMainAsRoot(TZC_CALL_GRAPH* callGraph, Walk walk) {
    TZC_DG_NODE* main = &mainNode(callGraph)->node;
    const bool isCalled = !tzcUNILST_IsEmpty(&main->predecessors);
    if (isCalled) (void)append(callGraph->graph.roots, main);
    walk(&callGraph->graph);
    if (isCalled) tzcSRARR_RemoveElementByKey(&callGraph->graph.roots, &main);
}

// Depths are numbers of calls on the way from the main function; a recursive call ends a way.
void findCallDepths(TZC_CALL_GRAPH* callGraph, bool fromAllRoots, DepthWalk depth) {
    withMainAsRoot(callGraph, [&](TZC_DIRECTED_GRAPH* graph) {
        tzcDG_TraverseWithCallbacks(graph, TZC_DG_DEPTH_FIRST, TZC_DG_FROM_ROOTS,
                                    fromAllRoots ? nullptr : _tzcCG_SkipNonMainRoot,
                                    _tzcCG_RecordDepth, _tzcCG_LeavePath, _tzcCG_PushPath,
                                    _tzcCG_PopPath, nullptr, &depth);
    });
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
    findCallDepths(callGraph, keepsAll, {});
    if (hasRecursion(callGraph))
        findCallDepths(callGraph, keepsAll, {.spareSteps = kStepsWithRecursion});
    if (keepsAll) return TZC_OK;
    for (auto* node : callNodesOf(callGraph)) {
        if (node->minCallDepth == kNotReached) _tzcCG_DoRemoveFuncNode(callGraph, node, 1);
    }
    return TZC_OK;
}

}  // namespace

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
    for (auto* node : callNodesOf(callGraph)) {
        _tzcCG_DoRemoveFuncNode(callGraph, node, 0);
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
    node->minCallDepth = kNotReached;
    if (initCallSites(&node->callSites, mm) || tzcDG_AddNode(&callGraph->graph, &node->node)) {
        return nullptr;
    }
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

// ---- the walk along all ways of calling

uint32_t _tzcCG_SkipNonMainRoot(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void*) {
    const NUR_Function* function = callNode(node)->function;
    return function != function->shader->mainFunction;
}

// A way that makes a function neither nearer nor farther than before tells nothing new about what
// lies behind it, unless calls are recursive: then each way shuts out other functions. Without
// this, the walk would take time exponential in the depth of the calls.
uint32_t _tzcCG_RecordDepth(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void* depthWalk) {
    TZC_CALL_GRAPH_NODE* function = callNode(node);
    auto* walk = static_cast<DepthWalk*>(depthWalk);
    const uint32_t calls = walk->depth;
    const bool isKnown = calls >= function->minCallDepth && calls <= function->maxCallDepth;
    if (isKnown && !walk->takeSpareStep()) return 1;  // the walk turns back
    function->minCallDepth = std::min(function->minCallDepth, calls);
    function->maxCallDepth = std::max(function->maxCallDepth, calls);
    return 0;
}

// The mark means that the function is on the way; another way may enter it again.
uint32_t _tzcCG_LeavePath(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void*) {
    node->visitMark = 0;
    return 0;
}

uint32_t _tzcCG_PushPath(TZC_DIRECTED_GRAPH*, TZC_DG_NODE*, void* walk) {
    ++static_cast<DepthWalk*>(walk)->depth;
    return 0;
}

uint32_t _tzcCG_PopPath(TZC_DIRECTED_GRAPH*, TZC_DG_NODE*, void* walk) {
    --static_cast<DepthWalk*>(walk)->depth;
    return 0;
}

namespace tzc {

TZC_CALL_GRAPH_NODE* mainNode(const TZC_CALL_GRAPH* callGraph) {
    const NUR_Function* main = callGraph->shader->mainFunction;
    if (main && main->callNode) return main->callNode;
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
    if (isNew) {
        TZC_TRY(initCallSites(&edge->callSites, &callGraph->pool.mm));
    }
    TZC_TRY(append(edge->callSites, call));
    return append(caller->callSites, call);
}

const NUR_Function* findRecursion(TZC_CALL_GRAPH* callGraph) {
    const NUR_Function* found = nullptr;
    // The walk marks a function when it enters it, and `leave` gives it another mark. A call of one
    // that is entered and not left closes a cycle.
    constexpr uint32_t kLeft = 2;
    const auto leave = [](TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void*) {
        return node->visitMark = kLeft;
    };
    const auto meetMarked = [](TZC_DIRECTED_GRAPH*, TZC_DG_EDGE* edge, void* result) {
        if (edge->neighbour->visitMark != kLeft)
            *static_cast<const NUR_Function**>(result) = callNode(edge->neighbour)->function;
        return 0u;
    };
    withMainAsRoot(callGraph, [&](TZC_DIRECTED_GRAPH* graph) {
        tzcDG_TraverseWithCallbacks(graph, TZC_DG_DEPTH_FIRST, TZC_DG_FROM_ROOTS,
                                    _tzcCG_SkipNonMainRoot, nullptr, leave, nullptr, nullptr,
                                    meetMarked, &found);
    });
    return found;
}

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
