// The walks through a directed graph. None of them recurses or allocates a stack: the way back is
// kept in the nodes, so the depth of a graph has no limit.
//
// Where A leads to B and C, B to D, D to F, and C to E, the nodes are met in these orders:
//     depth first     A B D F C E
//     children first  A B C D F E
//     breadth first   A B C D E F
#include <algorithm>

#include "support/graph.h"
#include "support/memory.h"

namespace {

TZC_DG_EDGE* edgeAfter(const TZC_DG_EDGE* edge) {
    return reinterpret_cast<TZC_DG_EDGE*>(edge->link.next);
}

TZC_DG_EDGE* firstEdge(const TZC_DG_NODE* node, uint32_t fromTails) {
    const TZC_UNI_LIST& edges = fromTails ? node->predecessors : node->successors;
    return reinterpret_cast<TZC_DG_EDGE*>(edges.head);
}

void mark(TZC_DG_NODE* node, TZC_DG_EDGE* cameBy) {
    node->visitMark = 1;
    node->cameBy = cameBy;
}

// What a walk does at its nodes; a visitor hides the functions that it needs. They are the
// callbacks of tzcDG_TraverseWithCallbacks.
struct Visitor {
    bool skip(TZC_DG_NODE*) { return false; }       // on meeting a node; true: go no further there
    void leave(TZC_DG_NODE*) {}                     // behind all that lies below the node
    bool skipChild(TZC_DG_NODE*) { return false; }  // before the walk goes on to a neighbour
    void backFrom(TZC_DG_NODE*) {}    // in the node above, when a neighbour is done or queued
    void meetMarked(TZC_DG_EDGE*) {}  // instead of going where the walk has been
};

// Leaves the node for the one it was reached from, behind the half-edge that led to it. False at
// the start of the walk.
template <class V>
bool stepBack(TZC_DG_NODE*& node, TZC_DG_EDGE*& edge, V& visitor) {
    const TZC_DG_EDGE* cameBy = node->cameBy;
    visitor.leave(node);
    if (!cameBy) return false;
    visitor.backFrom(node);
    node = cameBy->owner;
    edge = edgeAfter(cameBy);
    return true;
}

template <class V>
void walkDepthFirst(TZC_DG_NODE* start, uint32_t fromTails, V& visitor) {
    if (visitor.skip(start)) return;
    mark(start, nullptr);
    TZC_DG_NODE* node = start;
    TZC_DG_EDGE* edge = firstEdge(node, fromTails);
    for (;;) {
        for (; edge; edge = edgeAfter(edge)) {
            TZC_DG_NODE* next = edge->neighbour;
            if (next->visitMark) {
                visitor.meetMarked(edge);
            } else if (!visitor.skipChild(next)) {
                if (!visitor.skip(next)) {
                    mark(next, edge);
                    node = next;
                    break;
                }
                visitor.backFrom(next);
            }
        }
        if (edge) {
            edge = firstEdge(node, fromTails);
            continue;
        }
        if (!stepBack(node, edge, visitor)) return;
    }
}

// Marks the node's unmarked neighbours as reached from it and returns its first half-edge.
template <class V>
TZC_DG_EDGE* listChildren(TZC_DG_NODE* node, uint32_t fromTails, V& visitor) {
    TZC_DG_EDGE* first = firstEdge(node, fromTails);
    for (TZC_DG_EDGE* edge = first; edge; edge = edgeAfter(edge)) {
        TZC_DG_NODE* child = edge->neighbour;
        if (!child->visitMark && !visitor.skip(child)) mark(child, edge);
    }
    return first;
}

template <class V>
void walkChildrenFirst(TZC_DG_NODE* start, uint32_t fromTails, V& visitor) {
    if (visitor.skip(start)) return;
    mark(start, nullptr);
    TZC_DG_NODE* node = start;
    TZC_DG_EDGE* edge = listChildren(node, fromTails, visitor);
    for (;;) {
        // Neighbours that another node has listed are left to that one.
        while (edge && (edge->neighbour->cameBy != edge || visitor.skipChild(edge->neighbour))) {
            edge = edgeAfter(edge);
        }
        if (edge) {
            node = edge->neighbour;
            edge = listChildren(node, fromTails, visitor);
            continue;
        }
        if (!stepBack(node, edge, visitor)) return;
    }
}

template <class V>
void walkBreadthFirst(TZC_DG_NODE* start, uint32_t fromTails, V& visitor) {
    mark(start, nullptr);
    start->nextQueued = nullptr;
    TZC_DG_NODE* lastQueued = start;
    for (TZC_DG_NODE* node = start; node; node = node->nextQueued) {
        if (visitor.skip(node)) continue;
        for (TZC_DG_EDGE* edge = firstEdge(node, fromTails); edge; edge = edgeAfter(edge)) {
            TZC_DG_NODE* next = edge->neighbour;
            if (next->visitMark || visitor.skipChild(next)) continue;
            mark(next, edge);
            next->nextQueued = nullptr;
            lastQueued = lastQueued->nextQueued = next;
            visitor.backFrom(next);
        }
        visitor.leave(node);
    }
}

template <class V>
void walk(TZC_DG_NODE* start, uint32_t searchMode, uint32_t fromTails, V& visitor) {
    switch (searchMode) {
        case TZC_DG_CHILDREN_FIRST:
            return walkChildrenFirst(start, fromTails, visitor);
        case TZC_DG_BREADTH_FIRST:
            return walkBreadthFirst(start, fromTails, visitor);
        default:
            return walkDepthFirst(start, fromTails, visitor);
    }
}

template <class V>
uint32_t collect(TZC_DIRECTED_GRAPH* graph, uint32_t searchMode, uint32_t fromTails,
                 uint32_t reversed, TZC_DG_NODE** out) {
    V collector{{}, out};
    const auto* startNodes = tzcDG_ClearVisitMarks(graph, fromTails);
    for (TZC_DG_NODE* start : tzc::arrayOf<TZC_DG_NODE*>(*startNodes)) {
        walk(start, searchMode, fromTails, collector);
    }
    if (reversed) std::reverse(out, collector.end);
    return static_cast<uint32_t>(collector.end - out);
}

struct PreOrderCollector : Visitor {
    TZC_DG_NODE** end;
    bool skip(TZC_DG_NODE* node) {
        *end++ = node;
        return false;
    }
};

struct PostOrderCollector : Visitor {
    TZC_DG_NODE** end;
    void leave(TZC_DG_NODE* node) { *end++ = node; }
};

}  // namespace

TZC_SIMPLE_RESIZABLE_ARRAY* tzcDG_ClearVisitMarks(TZC_DIRECTED_GRAPH* graph, uint32_t fromTails) {
    for (TZC_DG_NODE* node : tzc::nodesOf(*graph)) {
        node->visitMark = 0;
        node->cameBy = nullptr;
    }
    return fromTails ? &graph->tails : &graph->roots;
}

uint32_t tzcDG_PreOrderTraversal(TZC_DIRECTED_GRAPH* graph, uint32_t searchMode, uint32_t fromTails,
                                 uint32_t reversed, TZC_DG_NODE** out) {
    return collect<PreOrderCollector>(graph, searchMode, fromTails, reversed, out);
}

uint32_t tzcDG_PostOrderTraversal(TZC_DIRECTED_GRAPH* graph, uint32_t searchMode,
                                  uint32_t fromTails, uint32_t reversed, TZC_DG_NODE** out) {
    if (searchMode == TZC_DG_BREADTH_FIRST) {
        return tzcDG_PreOrderTraversal(graph, searchMode, fromTails, !reversed, out);
    }
    return collect<PostOrderCollector>(graph, searchMode, fromTails, reversed, out);
}

void tzcDG_TraverseWithCallbacks(TZC_DIRECTED_GRAPH* graph, uint32_t searchMode, uint32_t fromTails,
                                 TZC_DG_NODE_CALLBACK* rootFilter, TZC_DG_NODE_CALLBACK* preVisit,
                                 TZC_DG_NODE_CALLBACK* postVisit,
                                 TZC_DG_NODE_CALLBACK* beforeSuccessor,
                                 TZC_DG_NODE_CALLBACK* afterSuccessor,
                                 TZC_DG_EDGE_CALLBACK* visitedSuccessor, void* userData) {
    struct Caller {
        TZC_DIRECTED_GRAPH* graph;
        TZC_DG_NODE_CALLBACK* preVisit;
        TZC_DG_NODE_CALLBACK* postVisit;
        TZC_DG_NODE_CALLBACK* beforeSuccessor;
        TZC_DG_NODE_CALLBACK* afterSuccessor;
        TZC_DG_EDGE_CALLBACK* visitedSuccessor;
        void* userData;

        bool call(TZC_DG_NODE_CALLBACK* callback, TZC_DG_NODE* node) {
            return callback && callback(graph, node, userData);
        }
        bool skip(TZC_DG_NODE* node) { return call(preVisit, node); }
        void leave(TZC_DG_NODE* node) { call(postVisit, node); }
        bool skipChild(TZC_DG_NODE* child) { return call(beforeSuccessor, child); }
        void backFrom(TZC_DG_NODE* child) { call(afterSuccessor, child); }
        void meetMarked(TZC_DG_EDGE* edge) {
            if (visitedSuccessor) visitedSuccessor(graph, edge, userData);
        }
    };
    Caller caller{graph,          preVisit,         postVisit, beforeSuccessor,
                  afterSuccessor, visitedSuccessor, userData};
    const auto* startNodes = tzcDG_ClearVisitMarks(graph, fromTails);
    for (TZC_DG_NODE* start : tzc::arrayOf<TZC_DG_NODE*>(*startNodes)) {
        if (!caller.call(rootFilter, start)) walk(start, searchMode, fromTails, caller);
    }
}

// ---- iterators

namespace {

// Whether First lists all nodes at once: in these orders the node last returned does not tell which
// one is next. It is established that a post-order then comes reversed, and that breadth-first
// gives the one of children first too. No pass asks for either.
bool hasWholeOrder(const TZC_DG_ITERATOR* it) {
    return it->searchMode == TZC_DG_CHILDREN_FIRST ||
           (it->searchMode == TZC_DG_BREADTH_FIRST && it->postOrder);
}

TZC_DG_NODE* enterNextStart(TZC_DG_ITERATOR* it) {
    const auto startNodes = it->fromTails ? &it->graph->tails : &it->graph->roots;
    void* slot = tzcSRARR_GetElement(startNodes, it->nextStart);
    if (!slot) return nullptr;
    ++it->nextStart;
    TZC_DG_NODE* start = *static_cast<TZC_DG_NODE**>(slot);
    mark(start, nullptr);
    start->nextQueued = nullptr;
    return start;
}

// Enters the first unmarked neighbour from the half-edge on.
TZC_DG_NODE* enterNextChild(TZC_DG_EDGE* edge) {
    while (edge && edge->neighbour->visitMark) edge = edgeAfter(edge);
    if (!edge) return nullptr;
    mark(edge->neighbour, edge);
    return edge->neighbour;
}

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

TZC_DG_NODE* nextInPostOrder(TZC_DG_ITERATOR* it) {
    TZC_DG_NODE* node;
    if (it->node && it->node->cameBy) {
        const TZC_DG_EDGE* cameBy = it->node->cameBy;
        node = enterNextChild(edgeAfter(cameBy));
        if (!node) return it->node = cameBy->owner;
    } else {
        node = enterNextStart(it);
        if (!node) return it->node = nullptr;
    }
    while (TZC_DG_NODE* child = enterNextChild(firstEdge(node, it->fromTails))) node = child;
    return it->node = node;
}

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
    auto* it = tzc::alloc<TZC_DG_ITERATOR>(graph->mm);
    if (it) tzcDGIterator_Init(it, graph, searchMode, postOrder, fromTails);
    return it;
}

TZC_DG_NODE* tzcDGIterator_First(TZC_DG_ITERATOR* it) {
    tzcDGIterator_Final(it);
    const auto* startNodes = tzcDG_ClearVisitMarks(it->graph, it->fromTails);
    if (startNodes->count == 0) return nullptr;
    if (hasWholeOrder(it)) {
        it->order = tzc::allocArray<TZC_DG_NODE*>(it->graph->mm, tzcDG_GetNodeCount(it->graph));
        if (!it->order) return nullptr;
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
