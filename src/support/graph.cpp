/*
 * Changes the graph's nodes and edges while keeping the lists of roots and tails in step. Every
 * change of an edge goes through linkHalf and unlinkHalf, which move the owner out of a start list
 * with its first edge and back with its last. AddNode reserves the room that these moves need
 * later, so taking edges away cannot run out of memory. Nodes belong to the caller and are only
 * linked in; edges are allocated here, and freed when they or one of their nodes are removed.
 */
#include "support/graph.h"

#include <algorithm>

#include "support/hash_table.h"
#include "support/memory.h"

namespace {

using NodeArray = TZC_SIMPLE_RESIZABLE_ARRAY;

// A node is listed among the roots as long as it has no predecessors, and among the tails as long
// as it has no successors.
void listAsStart(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* node) {
    // A node without any edges goes into both lists.
    if (tzcUNILST_IsEmpty(&node->predecessors)) (void)tzc::append(graph->roots, node);
    if (tzcUNILST_IsEmpty(&node->successors)) (void)tzc::append(graph->tails, node);
}

// Adds half an edge to its owner, which is no root, or no tail, from then on.
void linkHalf(TZC_UNI_LIST* edges, TZC_DG_EDGE* half, NodeArray* startNodes) {
    // Tested before the append, while an empty list still shows that this is the first edge. Later
    // edges skip the search.
    if (tzcUNILST_IsEmpty(edges)) tzcSRARR_RemoveElementByKey(startNodes, &half->owner);
    tzcUNILST_Append(edges, &half->link);
}

void unlinkHalf(TZC_UNI_LIST* edges, TZC_DG_EDGE* half, NodeArray* startNodes) {
    // The half must be out before the test, or the loss of the last edge would go unseen.
    tzcUNILST_Remove(edges, &half->link);
    // Cannot fail: AddNode has made room for every node.
    if (tzcUNILST_IsEmpty(edges)) (void)tzc::append(*startNodes, half->owner);
}

void linkSuccessor(TZC_DIRECTED_GRAPH* graph, TZC_DG_EDGE* half) {
    linkHalf(&half->owner->successors, half, &graph->tails);
}
void unlinkSuccessor(TZC_DIRECTED_GRAPH* graph, TZC_DG_EDGE* half) {
    unlinkHalf(&half->owner->successors, half, &graph->tails);
}
// The owner of this half is the edge's target, so it is the target that leaves the roots.
void linkPredecessor(TZC_DIRECTED_GRAPH* graph, TZC_DG_EDGE* half) {
    linkHalf(&half->owner->predecessors, half, &graph->roots);
}
void unlinkPredecessor(TZC_DIRECTED_GRAPH* graph, TZC_DG_EDGE* half) {
    unlinkHalf(&half->owner->predecessors, half, &graph->roots);
}

void removeEdge(TZC_DIRECTED_GRAPH* graph, TZC_DG_EDGE* successorHalf) {
    unlinkSuccessor(graph, successorHalf);
    unlinkPredecessor(graph, tzc::predecessorHalf(*graph, successorHalf));
    // The allocation begins at the successor half, so this frees both halves; both must be out of
    // their lists by now.
    tzcMM_Free(graph->mm, successorHalf);
}

}  // namespace

TZC_ERR tzcDG_Initialize(TZC_DIRECTED_GRAPH* graph, TZC_MM* mm, uint32_t rootCapacity,
                         uint32_t tailCapacity, uint32_t edgeSize) {
    constexpr uint32_t kPointerSize = sizeof(TZC_DG_NODE*);
    *graph = {.mm = mm};
    // The bound leaves room for rounding up and doubling within 32 bits. With pointers of 8 bytes,
    // a size of 36 becomes 40, and 0 becomes 32, the size of the bare half-edge.
    if (edgeSize > UINT32_MAX / 2 - kPointerSize) return TZC_ERR_INVALID_ARGUMENT;
    // The second half follows the first and needs its alignment.
    graph->edgeSize = (std::max<uint32_t>(edgeSize, sizeof(TZC_DG_EDGE)) + kPointerSize - 1) /
                      kPointerSize * kPointerSize;

    const auto initialize = [mm](NodeArray* array, uint32_t capacity) {
        return tzcSRARR_Initialize(array, mm, capacity, kPointerSize, tzcDG_CompareNodePtr) ==
               TZC_OK;
    };
    if (initialize(&graph->roots, rootCapacity) && initialize(&graph->tails, tailCapacity) &&
        initialize(&graph->nodesById, std::max(rootCapacity, tailCapacity))) {
        return TZC_OK;
    }
    // Arrays that were not reached still have null data from the clearing above, and Finalize
    // skips those.
    tzcDG_Finalize(graph);
    return TZC_ERR_OUT_OF_MEMORY;
}

TZC_DIRECTED_GRAPH* tzcDG_Create(TZC_MM* mm, uint32_t rootCapacity, uint32_t tailCapacity,
                                 uint32_t edgeSize) {
    auto* graph = tzc::alloc<TZC_DIRECTED_GRAPH>(mm);
    // A failed allocation leaves here too, with null. Only a failed Initialize, which has cleaned
    // up after itself, goes on to the free.
    if (!graph || tzcDG_Initialize(graph, mm, rootCapacity, tailCapacity, edgeSize) == TZC_OK) {
        return graph;
    }
    tzcMM_Free(mm, graph);
    return nullptr;
}

void tzcDG_Finalize(TZC_DIRECTED_GRAPH* graph) {
    for (NodeArray* array : {&graph->roots, &graph->tails, &graph->nodesById}) {
        if (array->data) tzcSRARR_Finalize(array);
    }
    tzcBILST_Finalize(&graph->nodes);
}

void tzcDG_Destroy(TZC_DIRECTED_GRAPH* graph) {
    if (!graph) return;
    tzcDG_Finalize(graph);
    // Finalize touches the arrays and the node list only, so `mm` can still be read.
    tzcMM_Free(graph->mm, graph);
}

void tzcDG_InitializeNode(TZC_DG_NODE* node) {
    *node = {.id = kNoGraphNode};
}

// The edge lists are not reset; RemoveNode empties them when it is called first.
void tzcDG_FinalizeNode(TZC_DG_NODE* node) {
    node->id = kNoGraphNode;
    node->visitMark = 0;
}

void tzcDG_InitializeNodeWithUserData(TZC_DG_DATA_NODE* node, void* userData) {
    tzcDG_InitializeNode(&node->node);
    node->userData = userData;
}

// Leaves the id alone: AddEdge gives both halves the same one afterwards.
void tzcDG_InitializeEdge(TZC_DG_EDGE* edge, TZC_DG_NODE* owner, TZC_DG_NODE* neighbour) {
    tzcULNODE_Initialize(&edge->link);
    edge->owner = owner;
    edge->neighbour = neighbour;
}

void tzcDG_InitializeEdgeWithUserData(TZC_DG_DATA_EDGE* edge, TZC_DG_NODE* owner,
                                      TZC_DG_NODE* neighbour, void* userData) {
    tzcDG_InitializeEdge(&edge->edge, owner, neighbour);
    edge->userData = userData;
}

TZC_ERR tzcDG_AddNode(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* node) {
    const uint32_t nodeCount = tzcDG_GetNodeCount(graph) + 1;
    // All room is made before anything changes, so a failure leaves the node outside. Roots and
    // tails may each come to hold every node, but nodesById grows with the ids: with 3 nodes left
    // of 5 added, the first two need room for 4, the last for 6.
    if (tzc::reserve(graph->roots, nodeCount) != TZC_OK ||
        tzc::reserve(graph->tails, nodeCount) != TZC_OK ||
        tzc::reserve(graph->nodesById, graph->nextNodeId + 1) != TZC_OK) {
        return TZC_ERR_OUT_OF_MEMORY;
    }
    tzcBILST_Append(&graph->nodes, &node->link);
    // The id is also the node's index in nodesById, so the append must follow for every id taken.
    node->id = graph->nextNodeId++;
    (void)tzc::append(graph->nodesById, node);
    listAsStart(graph, node);
    return TZC_OK;
}

tzc::ManyEdges::ManyEdges(TZC_DIRECTED_GRAPH* graph) : graph_(graph) {
    tzcSRARR_Clear(&graph->roots);
    tzcSRARR_Clear(&graph->tails);
}

tzc::ManyEdges::~ManyEdges() {
    // Start nodes are listed in the order in which the nodes were added, not in which they became
    // roots or tails.
    for (TZC_DG_NODE* node : nodesOf<TZC_DG_NODE>(*graph_)) listAsStart(graph_, node);
}

void tzcDG_RemoveNode(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* node) {
    // Turns away nodes of no graph, of another graph, and those already removed, whose slot is
    // null.
    if (tzcDG_GetNodeById(graph, node->id) != node) return;
    // An edge from the node to itself loses both halves here, so the second loop does not meet it.
    for (TZC_DG_EDGE* half : tzc::successorEdgesOf(node)) removeEdge(graph, half);
    // These edges are met by their other half, while removeEdge takes the successor half.
    for (TZC_DG_EDGE* half : tzc::predecessorEdgesOf(node)) {
        removeEdge(graph, tzc::successorHalf(*graph, half));
    }
    // Without edges the node now stands in both lists, so it can be taken out only after the
    // loops.
    tzcSRARR_RemoveElementByKey(&graph->roots, &node);
    tzcSRARR_RemoveElementByKey(&graph->tails, &node);
    tzcBILST_Remove(&graph->nodes, &node->link);
    // The slot stays, as null, so that the ids of the other nodes keep their meaning.
    tzc::arrayOf<TZC_DG_NODE*>(graph->nodesById)[node->id] = nullptr;
    if (tzcBILST_IsEmpty(&graph->nodes)) {
        // Counter and array start again together, or ids would no longer match the indices. Edge
        // ids count on.
        graph->nextNodeId = 0;
        tzcSRARR_Clear(&graph->nodesById);
    }
}

TZC_DG_EDGE* tzcDG_AddEdge(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* from, TZC_DG_NODE* to,
                           uint32_t* isNew) {
    TZC_DG_EDGE* existing = tzcDG_GetEdge(graph, from, to);
    // Set before anything can fail, so 1 may also come with a null result.
    if (isNew) *isNew = !existing;
    if (existing || !from || !to) return existing;

    auto* pair = tzc::allocArray<uint8_t>(graph->mm, uint64_t{2} * graph->edgeSize);
    if (!pair) return nullptr;
    for (TZC_DG_NODE* node : {from, to}) {
        // When both ends are one node, the second turn finds its id set and does not add it again.
        // If the second node fails, the first stays in the graph.
        if (node->id == kNoGraphNode && tzcDG_AddNode(graph, node) != TZC_OK) {
            tzcMM_Free(graph->mm, pair);
            return nullptr;
        }
    }
    auto* successorHalf = reinterpret_cast<TZC_DG_EDGE*>(pair);
    TZC_DG_EDGE* predecessorHalf = tzc::predecessorHalf(*graph, successorHalf);
    tzcDG_InitializeEdge(successorHalf, from, to);
    tzcDG_InitializeEdge(predecessorHalf, to, from);
    successorHalf->id = predecessorHalf->id = graph->nextEdgeId++;
    linkSuccessor(graph, successorHalf);
    linkPredecessor(graph, predecessorHalf);
    return successorHalf;
}

TZC_DG_EDGE* tzcDG_GetEdge(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* from, TZC_DG_NODE* to) {
    if (!from || !to || from->id == kNoGraphNode || to->id == kNoGraphNode) return nullptr;
    // The search grows with the successors of `from`, and each AddEdge pays for it.
    for (TZC_DG_EDGE* half : tzc::successorEdgesOf(from)) {
        if (half->neighbour == to) return half;
    }
    return nullptr;
}

void tzcDG_RemoveEdge(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* from, TZC_DG_NODE* to) {
    if (TZC_DG_EDGE* edge = tzcDG_GetEdge(graph, from, to)) removeEdge(graph, edge);
}

TZC_DG_EDGE* tzcDG_ReplaceEdgeFromNode(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* from,
                                       TZC_DG_NODE* to, TZC_DG_NODE* newFrom) {
    TZC_DG_EDGE* edge = tzcDG_GetEdge(graph, from, to);
    if (!edge) return nullptr;
    // The owner decides which list and which node are changed, so the half leaves under the old
    // owner and enters under the new one. The other half stays in its place. The caller sees to it
    // that `newFrom` is already in the graph.
    unlinkSuccessor(graph, edge);
    edge->owner = newFrom;
    tzc::predecessorHalf(*graph, edge)->neighbour = newFrom;
    linkSuccessor(graph, edge);
    return edge;
}

TZC_DG_EDGE* tzcDG_ReplaceEdgeToNode(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* from, TZC_DG_NODE* to,
                                     TZC_DG_NODE* newTo) {
    TZC_DG_EDGE* edge = tzcDG_GetEdge(graph, from, to);
    if (!edge) return nullptr;
    TZC_DG_EDGE* predecessorHalf = tzc::predecessorHalf(*graph, edge);
    unlinkPredecessor(graph, predecessorHalf);
    predecessorHalf->owner = newTo;
    // The successor half is not relinked, so the order of the successors of `from` stays the same.
    edge->neighbour = newTo;
    linkPredecessor(graph, predecessorHalf);
    return edge;
}

TZC_DG_NODE* tzcDG_GetNodeById(const TZC_DIRECTED_GRAPH* graph, uint32_t id) {
    const auto nodes = tzc::arrayOf<TZC_DG_NODE*>(graph->nodesById);
    // The bound also catches kNoGraphNode, the id of a node that was never added.
    return id < nodes.size() ? nodes[id] : nullptr;
}

uint32_t tzcDG_IdentityHash(const void* key) {
    return tzcHTBL_HashIdentity(key);
}

uint32_t tzcDG_CompareNodePtr(const void* key, const void* element) {
    // Gives 1 for equal and 0 otherwise, unlike comparisons that order their arguments.
    return *static_cast<TZC_DG_NODE* const*>(key) == *static_cast<TZC_DG_NODE* const*>(element);
}
