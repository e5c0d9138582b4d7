// The directed graph under the call graph, the control-flow graphs and the scheduler.
//
// A node is any record that begins with a TZC_DG_NODE. An edge is two half-edges with one id, made
// in one allocation: one in the source's list of successors, one in the target's list of
// predecessors. AddEdge makes no second edge from one node to another.
//
// The graph keeps its roots (nodes without predecessors) and tails (nodes without successors) up to
// date, in the order in which they last became so; walks start from them.
#pragma once

#include "support/array.h"
#include "support/list.h"

struct TZC_DG_EDGE;

struct TZC_DG_NODE {
    TZC_BI_LIST_NODE link;
    uint32_t id;         // kNoGraphNode outside a graph
    uint32_t visitMark;  // nonzero once a walk has reached the node
    TZC_UNI_LIST successors;
    TZC_UNI_LIST predecessors;

    // The current walk's way: the half-edge by which it came here, or the node after this one in
    // its queue.
    TZC_DG_EDGE* cameBy;
    TZC_DG_NODE* nextQueued;
};

inline constexpr uint32_t kNoGraphNode = 0xffffffff;

// One half of an edge; the user's fields follow it.
struct TZC_DG_EDGE {
    TZC_UNI_LIST_NODE link;
    uint32_t id;
    TZC_DG_NODE* owner;      // the node whose list holds this half
    TZC_DG_NODE* neighbour;  // the node at the other end
};
static_assert(sizeof(TZC_DG_EDGE) == 32);

struct TZC_DG_DATA_NODE {
    TZC_DG_NODE node;
    void* userData;
};

struct TZC_DG_DATA_EDGE {
    TZC_DG_EDGE edge;
    void* userData;
};

struct TZC_DIRECTED_GRAPH {
    TZC_BI_LIST nodes;
    uint32_t nextNodeId;  // 0 again once the graph is empty
    uint32_t nextEdgeId;
    uint32_t edgeSize;                     // bytes of one half-edge with the user's fields
    TZC_SIMPLE_RESIZABLE_ARRAY roots;      // of TZC_DG_NODE*
    TZC_SIMPLE_RESIZABLE_ARRAY tails;      // of TZC_DG_NODE*
    TZC_SIMPLE_RESIZABLE_ARRAY nodesById;  // of TZC_DG_NODE*, null once a node has left
    TZC_MM* mm;
};

enum TZC_DG_SEARCH : uint32_t {
    TZC_DG_DEPTH_FIRST = 0,
    TZC_DG_CHILDREN_FIRST = 1,  // all of a node's children, then what lies below each
    TZC_DG_BREADTH_FIRST = 2,
};

// Names for the two flags of a walk.
enum : uint32_t {
    TZC_DG_FROM_ROOTS = 0,  // along the successors
    TZC_DG_FROM_TAILS = 1,  // along the predecessors
};
enum : uint32_t {
    TZC_DG_AS_VISITED = 0,
    TZC_DG_REVERSED = 1,
};

struct TZC_DG_ITERATOR {
    TZC_DIRECTED_GRAPH* graph;
    uint32_t searchMode;
    uint32_t postOrder;
    uint32_t fromTails;
    uint32_t nextStart;  // index into the roots or tails
    TZC_DG_NODE* node;   // the one last returned; breadth-first, the head of the queue
    TZC_DG_NODE* lastQueued;
    TZC_DG_NODE** order;  // the whole order at once, for the modes that need it
    uint32_t orderLength;
    uint32_t position;
};

struct TZC_DG_EDGE_ITERATOR {
    TZC_UL_ITERATOR edges;
};

using TZC_DG_NODE_CALLBACK = uint32_t(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* node, void* userData);
using TZC_DG_EDGE_CALLBACK = uint32_t(TZC_DIRECTED_GRAPH* graph, TZC_DG_EDGE* edge, void* userData);

extern "C" {

TZC_ERR tzcDG_Initialize(TZC_DIRECTED_GRAPH* graph, TZC_MM* mm, uint32_t rootCapacity,
                         uint32_t tailCapacity, uint32_t edgeSize);
TZC_DIRECTED_GRAPH* tzcDG_Create(TZC_MM* mm, uint32_t rootCapacity, uint32_t tailCapacity,
                                 uint32_t edgeSize);
// Nodes and edges are left as they are.
void tzcDG_Finalize(TZC_DIRECTED_GRAPH* graph);
void tzcDG_Destroy(TZC_DIRECTED_GRAPH* graph);

void tzcDG_InitializeNode(TZC_DG_NODE* node);
void tzcDG_FinalizeNode(TZC_DG_NODE* node);
void tzcDG_InitializeNodeWithUserData(TZC_DG_DATA_NODE* node, void* userData);
inline void* tzcDG_GetNodeUserData(const TZC_DG_DATA_NODE* node) {
    return node->userData;
}

void tzcDG_InitializeEdge(TZC_DG_EDGE* edge, TZC_DG_NODE* owner, TZC_DG_NODE* neighbour);
void tzcDG_InitializeEdgeWithUserData(TZC_DG_DATA_EDGE* edge, TZC_DG_NODE* owner,
                                      TZC_DG_NODE* neighbour, void* userData);
inline void* tzcDG_GetEdgeUserData(const TZC_DG_DATA_EDGE* edge) {
    return edge->userData;
}

TZC_ERR tzcDG_AddNode(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* node);
// Takes the node's edges with it. The node keeps its id: finalise it before adding it again.
void tzcDG_RemoveNode(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* node);

// The functions on edges return the successor half, null when there is no such edge.
//
// AddEdge adds the nodes that are in no graph yet. *isNew (may be null) tells a new edge from one
// that was there; the user's fields of a new edge are cleared.
TZC_DG_EDGE* tzcDG_AddEdge(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* from, TZC_DG_NODE* to,
                           uint32_t* isNew);
TZC_DG_EDGE* tzcDG_GetEdge(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* from, TZC_DG_NODE* to);
void tzcDG_RemoveEdge(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* from, TZC_DG_NODE* to);
// Move an edge's start or end; the edge keeps its id and its user's fields.
TZC_DG_EDGE* tzcDG_ReplaceEdgeFromNode(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* from,
                                       TZC_DG_NODE* to, TZC_DG_NODE* newFrom);
TZC_DG_EDGE* tzcDG_ReplaceEdgeToNode(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* from, TZC_DG_NODE* to,
                                     TZC_DG_NODE* newTo);

// The two next ids bound every id handed out: arrays by node or by edge have that size.
TZC_DG_NODE* tzcDG_GetNodeById(const TZC_DIRECTED_GRAPH* graph, uint32_t id);
inline uint32_t tzcDG_GetNodeCount(const TZC_DIRECTED_GRAPH* graph) {
    return tzcBILST_GetNodeCount(&graph->nodes);
}
inline uint32_t tzcDG_GetNextNodeId(const TZC_DIRECTED_GRAPH* graph) {
    return graph->nextNodeId;
}
inline uint32_t tzcDG_GetNextEdgeId(const TZC_DIRECTED_GRAPH* graph) {
    return graph->nextEdgeId;
}
inline uint32_t tzcDG_GetRootCount(const TZC_DIRECTED_GRAPH* graph) {
    return tzcSRARR_GetElementCount(&graph->roots);
}
inline uint32_t tzcDG_GetTailCount(const TZC_DIRECTED_GRAPH* graph) {
    return tzcSRARR_GetElementCount(&graph->tails);
}

// ---- walks. One at a time in a graph, which must not change meanwhile.

// Returns the start nodes: the roots or the tails.
TZC_SIMPLE_RESIZABLE_ARRAY* tzcDG_ClearVisitMarks(TZC_DIRECTED_GRAPH* graph, uint32_t fromTails);

// Write the nodes in order to `out`, which has room for all of the graph's, and return how many
// they are: a node that no start node leads to (in an endless loop, say) is not among them.
uint32_t tzcDG_PreOrderTraversal(TZC_DIRECTED_GRAPH* graph, uint32_t searchMode, uint32_t fromTails,
                                 uint32_t reversed, TZC_DG_NODE** out);
uint32_t tzcDG_PostOrderTraversal(TZC_DIRECTED_GRAPH* graph, uint32_t searchMode,
                                  uint32_t fromTails, uint32_t reversed, TZC_DG_NODE** out);

// Every callback may be null. A nonzero result of rootFilter, preVisit or beforeSuccessor skips the
// node. visitedSuccessor is told of half-edges to marked nodes, in a depth-first walk only.
// postVisit may clear its node's mark, so that the walk enters the node by every path.
void tzcDG_TraverseWithCallbacks(TZC_DIRECTED_GRAPH* graph, uint32_t searchMode, uint32_t fromTails,
                                 TZC_DG_NODE_CALLBACK* rootFilter, TZC_DG_NODE_CALLBACK* preVisit,
                                 TZC_DG_NODE_CALLBACK* postVisit,
                                 TZC_DG_NODE_CALLBACK* beforeSuccessor,
                                 TZC_DG_NODE_CALLBACK* afterSuccessor,
                                 TZC_DG_EDGE_CALLBACK* visitedSuccessor, void* userData);

void tzcDGIterator_Init(TZC_DG_ITERATOR* it, TZC_DIRECTED_GRAPH* graph, uint32_t searchMode,
                        uint32_t postOrder, uint32_t fromTails);
TZC_DG_ITERATOR* tzcDGIterator_Create(TZC_DIRECTED_GRAPH* graph, uint32_t searchMode,
                                      uint32_t postOrder, uint32_t fromTails);
TZC_DG_NODE* tzcDGIterator_First(TZC_DG_ITERATOR* it);
TZC_DG_NODE* tzcDGIterator_Next(TZC_DG_ITERATOR* it);
void tzcDGIterator_Final(TZC_DG_ITERATOR* it);  // ends an iteration; First begins another
void tzcDGIterator_Finalize(TZC_DG_ITERATOR* it);
void tzcDGIterator_Destroy(TZC_DG_ITERATOR* it);  // of an iterator from Create

void tzcDGEdgeIterator_Init(TZC_DG_EDGE_ITERATOR* it, TZC_DG_NODE* node, uint32_t predecessors);
TZC_DG_NODE* tzcDGEdgeIterator_First(TZC_DG_EDGE_ITERATOR* it);  // at the edge's other end
TZC_DG_NODE* tzcDGEdgeIterator_Next(TZC_DG_EDGE_ITERATOR* it);
TZC_DG_NODE* tzcDGEdgeIterator_Last(TZC_DG_EDGE_ITERATOR* it);

uint32_t tzcDG_IdentityHash(const void* key);
// For arrays of node pointers; the key is the address of a node pointer.
uint32_t tzcDG_CompareNodePtr(const void* key, const void* element);

}  // extern "C"

namespace tzc {

// The graph's nodes in the order they were added, as the records that begin with them. The loop may
// remove its node from the graph.
template <class Node = TZC_DG_NODE>
auto nodesOf(const TZC_DIRECTED_GRAPH& graph) {
    return listOf<Node>(graph.nodes);
}

// Half-edges, or the nodes at their other ends. The loop may remove its edge.
template <class Item, bool kNeighbours>
class EdgeRange {
  public:
    class Iterator {
      public:
        explicit Iterator(TZC_UNI_LIST_NODE* edge)
            : edge_(edge), next_(edge ? edge->next : nullptr) {}
        Item* operator*() const {
            if constexpr (kNeighbours) {
                return reinterpret_cast<Item*>(reinterpret_cast<TZC_DG_EDGE*>(edge_)->neighbour);
            } else {
                return reinterpret_cast<Item*>(edge_);
            }
        }
        Iterator& operator++() { return *this = Iterator(next_); }
        bool operator==(const Iterator& other) const { return edge_ == other.edge_; }

      private:
        TZC_UNI_LIST_NODE* edge_;
        TZC_UNI_LIST_NODE* next_;
    };

    explicit EdgeRange(const TZC_UNI_LIST& edges) : head_(edges.head) {}
    Iterator begin() const { return Iterator(head_); }
    Iterator end() const { return Iterator(nullptr); }

  private:
    TZC_UNI_LIST_NODE* head_;
};

// `node` is a TZC_DG_NODE or a record that begins with one:
//     for (auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) ...
template <class Node = TZC_DG_NODE, class From>
auto successorsOf(const From* node) {
    return EdgeRange<Node, true>(reinterpret_cast<const TZC_DG_NODE*>(node)->successors);
}
template <class Node = TZC_DG_NODE, class From>
auto predecessorsOf(const From* node) {
    return EdgeRange<Node, true>(reinterpret_cast<const TZC_DG_NODE*>(node)->predecessors);
}
template <class Edge = TZC_DG_EDGE, class From>
auto successorEdgesOf(const From* node) {
    return EdgeRange<Edge, false>(reinterpret_cast<const TZC_DG_NODE*>(node)->successors);
}
template <class Edge = TZC_DG_EDGE, class From>
auto predecessorEdgesOf(const From* node) {
    return EdgeRange<Edge, false>(reinterpret_cast<const TZC_DG_NODE*>(node)->predecessors);
}

// From one half of an edge to the other.
template <class Edge>
Edge* predecessorHalf(const TZC_DIRECTED_GRAPH& graph, Edge* successorHalf) {
    return reinterpret_cast<Edge*>(reinterpret_cast<uint8_t*>(successorHalf) + graph.edgeSize);
}
template <class Edge>
Edge* successorHalf(const TZC_DIRECTED_GRAPH& graph, Edge* predecessorHalf) {
    return reinterpret_cast<Edge*>(reinterpret_cast<uint8_t*>(predecessorHalf) - graph.edgeSize);
}

// Each edge takes its ends out of the roots and tails, at a cost that grows with their number.
// While this lives, edges can only be added, and the two lists are made once when it ends.
class ManyEdges {
  public:
    explicit ManyEdges(TZC_DIRECTED_GRAPH* graph);
    ManyEdges(const ManyEdges&) = delete;
    ~ManyEdges();

  private:
    TZC_DIRECTED_GRAPH* graph_;
};

// What tzcDG_TraverseWithCallbacks() calls, each by its name.
struct GraphCallbacks {
    TZC_DG_NODE_CALLBACK* rootFilter = nullptr;
    TZC_DG_NODE_CALLBACK* preVisit = nullptr;
    TZC_DG_NODE_CALLBACK* postVisit = nullptr;
    TZC_DG_NODE_CALLBACK* beforeSuccessor = nullptr;
    TZC_DG_NODE_CALLBACK* afterSuccessor = nullptr;
    TZC_DG_EDGE_CALLBACK* visitedSuccessor = nullptr;
};
inline void traverseDepthFirst(TZC_DIRECTED_GRAPH* graph, uint32_t fromTails,
                               const GraphCallbacks& calls, void* userData) {
    tzcDG_TraverseWithCallbacks(graph, TZC_DG_DEPTH_FIRST, fromTails, calls.rootFilter,
                                calls.preVisit, calls.postVisit, calls.beforeSuccessor,
                                calls.afterSuccessor, calls.visitedSuccessor, userData);
}

}  // namespace tzc
