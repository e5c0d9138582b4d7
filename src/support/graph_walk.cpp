// The walks through a directed graph that come to all nodes at once; graph_iterators.cpp has those
// that go from one to the next.
//
// Where A leads to B and C, B to D, D to F, and C to E, the nodes are met in these orders:
//     depth first     A B D F C E
//     children first  A B C D F E
//     breadth first   A B C D E F
#include <algorithm>

#include "support/graph_steps.h"

using namespace tzc;

namespace {

// What a walk does at its nodes; a visitor hides the functions that it needs. They are the
// callbacks of tzcDG_TraverseWithCallbacks. Where A leads to B and C, they are called like this:
//
//     depth first         children first      breadth first
//     skip A              skip A              skip A
//     skipChild B         skip B, skip C      skipChild B
//     skip B              skipChild B         backFrom B
//     leave B             leave B             the same for C
//     backFrom B          backFrom B          leave A
//     the same for C      the same for C      skip B, leave B
//     leave A             leave A             skip C, leave C
//
// If B is skipped, what stands of it below `skip B` falls away, but for the backFrom of a
// depth-first walk.
struct Visitor {
    // On meeting a node; breadth first, only when its turn in the queue comes. True: go no further.
    bool skip(TZC_DG_NODE*) { return false; }
    void leave(TZC_DG_NODE*) {}                     // behind all that lies below the node
    bool skipChild(TZC_DG_NODE*) { return false; }  // before the walk goes on to a neighbour
    void backFrom(TZC_DG_NODE*) {}  // in the node above, when a neighbour is done or queued
    // Depth first only: instead of going where the walk has been.
    void meetMarked(TZC_DG_EDGE*) {}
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
    mark(start, /*cameBy=*/nullptr);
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
    mark(start, /*cameBy=*/nullptr);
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
    mark(start, /*cameBy=*/nullptr);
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
    for (TZC_DG_NODE* start : arrayOf<TZC_DG_NODE*>(*startNodes)) {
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
    for (TZC_DG_NODE* node : nodesOf(*graph)) {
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
    for (TZC_DG_NODE* start : arrayOf<TZC_DG_NODE*>(*startNodes)) {
        if (!caller.call(rootFilter, start)) walk(start, searchMode, fromTails, caller);
    }
}
