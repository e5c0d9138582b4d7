// Walks through a directed graph from one node to the next, which go on from the node that they
// have returned last. graph_walk.cpp shows their orders by an example.
#include "support/graph_steps.h"
#include "support/memory.h"

using namespace tzc;

namespace {

// Whether First lists all nodes at once: in these orders the node last returned does not tell which
// one is next. It is established that a post-order then comes reversed, and that breadth-first
// gives the one of children first too. No pass asks for either.
bool hasWholeOrder(const TZC_DG_ITERATOR* it) {
    return it->searchMode == TZC_DG_CHILDREN_FIRST ||
           (it->searchMode == TZC_DG_BREADTH_FIRST && it->postOrder);
}

// Gives null once nextStart has passed the end of the list, and goes on doing so. The start is
// marked without a test, so one that an earlier start had already reached would be returned again.
TZC_DG_NODE* enterNextStart(TZC_DG_ITERATOR* it) {
    const auto startNodes = it->fromTails ? &it->graph->tails : &it->graph->roots;
    void* slot = tzcSRARR_GetElement(startNodes, it->nextStart);
    if (!slot) return nullptr;
    ++it->nextStart;
    TZC_DG_NODE* start = *static_cast<TZC_DG_NODE**>(slot);
    mark(start, /*cameBy=*/nullptr);
    // tzcDG_ClearVisitMarks leaves this link alone; a stale one from an earlier walk would be
    // taken for part of the queue.
    start->nextQueued = nullptr;
    return start;
}

// Enters the first unmarked neighbour from the half-edge on.
TZC_DG_NODE* enterNextChild(TZC_DG_EDGE* edge) {
    while (edge && edge->neighbour->visitMark) edge = edgeAfter(edge);
    if (!edge) return nullptr;
    // Marked on entry, so a node that several half-edges lead to is returned only once.
    mark(edge->neighbour, edge);
    return edge->neighbour;
}

// Tries the neighbours of the node last returned, then climbs by cameBy and goes on behind the
// half-edge it came by. In the example of graph_walk.cpp, the call after F climbs over D and B to
// A, whose next half-edge enters C.
TZC_DG_NODE* nextInPreOrder(TZC_DG_ITERATOR* it) {
    TZC_DG_EDGE* edge = it->node ? firstEdge(it->node, it->fromTails) : nullptr;
    for (TZC_DG_NODE* node = it->node; node;) {
        if (TZC_DG_NODE* child = enterNextChild(edge)) return it->node = child;
        const TZC_DG_EDGE* cameBy = node->cameBy;
        node = cameBy ? cameBy->owner : nullptr;
        edge = cameBy ? edgeAfter(cameBy) : nullptr;
    }
    return it->node = enterNextStart(it);
}

// The node last returned is finished, so the walk goes to the deepest first node below its next
// unmarked sibling, or else to the node above. The example gives F D B E C A: after B, the
// half-edge from A to C is entered and the descent ends at E.
TZC_DG_NODE* nextInPostOrder(TZC_DG_ITERATOR* it) {
    TZC_DG_NODE* node;
    if (it->node && it->node->cameBy) {
        const TZC_DG_EDGE* cameBy = it->node->cameBy;
        node = enterNextChild(edgeAfter(cameBy));
        if (!node) return it->node = cameBy->owner;
    } else {
        // Either the walk begins, or the node last returned was a start and everything below it is
        // done.
        node = enterNextStart(it);
        if (!node) return it->node = nullptr;
    }
    while (TZC_DG_NODE* child = enterNextChild(firstEdge(node, it->fromTails))) node = child;
    return it->node = node;
}

// Here it->node is the node to return next, not the last one. Null means that the queue has run
// dry, and another start is taken.
TZC_DG_NODE* nextInBreadth(TZC_DG_ITERATOR* it) {
    if (!it->node) it->node = it->lastQueued = enterNextStart(it);
    TZC_DG_NODE* node = it->node;
    if (!node) return nullptr;
    TZC_DG_EDGE* edge = firstEdge(node, it->fromTails);
    while (TZC_DG_NODE* child = enterNextChild(edge)) {
        child->nextQueued = nullptr;
        it->lastQueued = it->lastQueued->nextQueued = child;
        edge = edgeAfter(child->cameBy);
    }
    // Read after the loop, because a node at the end of the queue gets its successor only when its
    // first child is linked.
    it->node = node->nextQueued;
    return node;
}

}  // namespace

void tzcDGIterator_Init(TZC_DG_ITERATOR* it, TZC_DIRECTED_GRAPH* graph, uint32_t searchMode,
                        uint32_t postOrder, uint32_t fromTails) {
    *it = {
        .graph = graph, .searchMode = searchMode, .postOrder = postOrder, .fromTails = fromTails};
}

TZC_DG_ITERATOR* tzcDGIterator_Create(TZC_DIRECTED_GRAPH* graph, uint32_t searchMode,
                                      uint32_t postOrder, uint32_t fromTails) {
    auto* it = alloc<TZC_DG_ITERATOR>(graph->mm);
    if (it) tzcDGIterator_Init(it, graph, searchMode, postOrder, fromTails);
    return it;
}

// Can be called again to start over. The marks are kept in the graph's nodes, so another walk
// through the same graph must not run between the calls of this one, unless the order is listed
// here as a whole.
TZC_DG_NODE* tzcDGIterator_First(TZC_DG_ITERATOR* it) {
    tzcDGIterator_Final(it);
    const auto* startNodes = tzcDG_ClearVisitMarks(it->graph, it->fromTails);
    if (startNodes->count == 0) return nullptr;
    if (hasWholeOrder(it)) {
        it->order = allocArray<TZC_DG_NODE*>(it->graph->mm, tzcDG_GetNodeCount(it->graph));
        if (!it->order) return nullptr;
        // Can be less than the node count: nodes that no start leads to are not listed.
        it->orderLength =
            it->postOrder ? tzcDG_PostOrderTraversal(it->graph, TZC_DG_CHILDREN_FIRST,
                                                     it->fromTails, TZC_DG_REVERSED, it->order)
                          : tzcDG_PreOrderTraversal(it->graph, TZC_DG_CHILDREN_FIRST, it->fromTails,
                                                    TZC_DG_AS_VISITED, it->order);
    }
    return tzcDGIterator_Next(it);
}

TZC_DG_NODE* tzcDGIterator_Next(TZC_DG_ITERATOR* it) {
    if (hasWholeOrder(it)) {
        return it->position < it->orderLength ? it->order[it->position++] : nullptr;
    }
    if (it->searchMode == TZC_DG_BREADTH_FIRST) return nextInBreadth(it);
    return it->postOrder ? nextInPostOrder(it) : nextInPreOrder(it);
}

// Back to the state after Init, with graph and settings kept, so the iterator can be used again
// and a second call frees nothing.
void tzcDGIterator_Final(TZC_DG_ITERATOR* it) {
    if (it->order) tzcMM_Free(it->graph->mm, it->order);
    tzcDGIterator_Init(it, it->graph, it->searchMode, it->postOrder, it->fromTails);
}

void tzcDGIterator_Finalize(TZC_DG_ITERATOR* it) {
    tzcDGIterator_Final(it);
}

void tzcDGIterator_Destroy(TZC_DG_ITERATOR* it) {
    if (!it) return;
    tzcDGIterator_Final(it);
    tzcMM_Free(it->graph->mm, it);
}

namespace {

// The cast needs the link to be the first member of the half-edge.
TZC_DG_NODE* neighbourOf(const TZC_UNI_LIST_NODE* edge) {
    return edge ? reinterpret_cast<const TZC_DG_EDGE*>(edge)->neighbour : nullptr;
}

}  // namespace

void tzcDGEdgeIterator_Init(TZC_DG_EDGE_ITERATOR* it, TZC_DG_NODE* node, uint32_t predecessors) {
    tzcULIterator_Init(&it->edges, predecessors ? &node->predecessors : &node->successors);
}

TZC_DG_NODE* tzcDGEdgeIterator_First(TZC_DG_EDGE_ITERATOR* it) {
    return neighbourOf(tzcULIterator_First(&it->edges));
}

TZC_DG_NODE* tzcDGEdgeIterator_Next(TZC_DG_EDGE_ITERATOR* it) {
    return neighbourOf(tzcULIterator_Next(&it->edges));
}

TZC_DG_NODE* tzcDGEdgeIterator_Last(TZC_DG_EDGE_ITERATOR* it) {
    return neighbourOf(tzcULIterator_Last(&it->edges));
}
