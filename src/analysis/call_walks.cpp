// Walks along the ways on which functions call each other: how deep each one is called, and whether
// one calls itself.
#include <algorithm>

#include "analysis/call_graph.h"

using namespace tzc;

namespace {

TZC_CALL_GRAPH_NODE* callNode(TZC_DG_NODE* node) {
    return reinterpret_cast<TZC_CALL_GRAPH_NODE*>(node);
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

}  // namespace

extern "C" uint32_t _tzcCG_SkipNonMainRoot(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void*) {
    const NUR_Function* function = callNode(node)->function;
    return function != function->shader->mainFunction;
}

// ---- call depths
//
// A function's depths are the numbers of calls on the shortest and on the longest way to it from
// the main function. Where main calls a and b, and a calls b, that of a is 1, and b has 1 to 2.
//
// The walk may enter a function by every way. It turns back where a way is neither shorter nor
// longer than those that came before: what lies behind is then known, and without this the walk
// would take time exponential in the depth of the calls.
//
// With recursion that rule is not enough. A way ends where it would enter a function a second time,
// so a way of a known length may still lead farther than the others, as it has come through other
// functions. Only trying all ways finds the longest one. So there is a second walk, which goes on
// where the first has turned back, up to a limit.

namespace {

struct DepthWalk {
    uint32_t depth = 0;       // calls on the way so far
    uint32_t spareSteps = 0;  // how often it may go on where it would turn back
};
constexpr uint32_t kStepsWithRecursion = 1 << 20;

}  // namespace

// The four callbacks of the walk run for a call in the order in which they stand here.

// Before the walk goes to the callee.
extern "C" uint32_t _tzcCG_PushPath(TZC_DIRECTED_GRAPH*, TZC_DG_NODE*, void* walk) {
    ++static_cast<DepthWalk*>(walk)->depth;
    return 0;
}

// In the callee. The result 1 makes the walk turn back.
extern "C" uint32_t _tzcCG_RecordDepth(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void* depthWalk) {
    TZC_CALL_GRAPH_NODE* function = callNode(node);
    auto* walk = static_cast<DepthWalk*>(depthWalk);
    if (walk->depth >= function->minCallDepth && walk->depth <= function->maxCallDepth) {
        if (!walk->spareSteps) return 1;
        --walk->spareSteps;
    }
    function->minCallDepth = std::min(function->minCallDepth, walk->depth);
    function->maxCallDepth = std::max(function->maxCallDepth, walk->depth);
    return 0;
}

// Behind all that the callee calls. Without its mark, another way may enter it again.
extern "C" uint32_t _tzcCG_LeavePath(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void*) {
    node->visitMark = 0;
    return 0;
}

// Back in the caller.
extern "C" uint32_t _tzcCG_PopPath(TZC_DIRECTED_GRAPH*, TZC_DG_NODE*, void* walk) {
    --static_cast<DepthWalk*>(walk)->depth;
    return 0;
}

static void walkToAll(TZC_CALL_GRAPH* callGraph, bool fromAllRoots, DepthWalk walk) {
    withMainAsRoot(callGraph, [&](TZC_DIRECTED_GRAPH* graph) {
        traverseDepthFirst(graph, TZC_DG_FROM_ROOTS,
                           {.rootFilter = fromAllRoots ? nullptr : _tzcCG_SkipNonMainRoot,
                            .preVisit = _tzcCG_RecordDepth,
                            .postVisit = _tzcCG_LeavePath,
                            .beforeSuccessor = _tzcCG_PushPath,
                            .afterSuccessor = _tzcCG_PopPath},
                           &walk);
    });
}

// Asked behind the first walk, for which every call leads deeper, but for those that close a cycle.
static bool hasRecursion(const TZC_CALL_GRAPH* callGraph) {
    for (const TZC_CALL_GRAPH_NODE* caller : callNodesOf(callGraph)) {
        if (caller->minCallDepth == kNeverReached) continue;
        for (const auto* callee : successorsOf<TZC_CALL_GRAPH_NODE>(caller)) {
            if (callee->maxCallDepth <= caller->maxCallDepth) return true;
        }
    }
    return false;
}

void tzc::findCallDepths(TZC_CALL_GRAPH* callGraph, bool fromAllRoots) {
    walkToAll(callGraph, fromAllRoots, {});
    if (hasRecursion(callGraph))
        walkToAll(callGraph, fromAllRoots, {.spareSteps = kStepsWithRecursion});
}

// ---- recursion

const NUR_Function* tzc::findRecursion(TZC_CALL_GRAPH* callGraph) {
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
        traverseDepthFirst(graph, TZC_DG_FROM_ROOTS,
                           {.rootFilter = _tzcCG_SkipNonMainRoot,
                            .postVisit = leave,
                            .visitedSuccessor = meetMarked},
                           &found);
    });
    return found;
}
