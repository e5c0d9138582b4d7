/*
 * Keeps a graph of fixed capacity: an array finds nodes by id, and a square bit matrix holds the
 * edges. An edge is one bit, in the row of the smaller id and the column of the larger, so
 * connecting, testing and removing must agree on that order. Ids come from a counter that starts
 * over when the last node leaves. The nodes belong to the caller; the graph frees its array and
 * matrix but no node.
 */
#include "support/undirected_graph.h"

#include <algorithm>

#include "support/memory.h"

TZC_ERR tzcBM_Initialize(TZC_BIT_MATRIX* bm, TZC_MM* mm, int32_t columns, int32_t rows) {
    *bm = {.mm = mm};
    if (!mm) return columns < 1 && rows < 1 ? TZC_OK : TZC_ERR_OUT_OF_MEMORY;
    const auto columnCount = static_cast<uint32_t>(std::max(columns, 1));
    const auto rowCount = static_cast<uint32_t>(std::max(rows, 1));
    // Rounds up to whole words: 32 columns take one word, 33 take two.
    const uint32_t wordsPerRow = (columnCount + 31) / 32;
    // Multiplied in 64 bits, since rows times words can pass 32 bits: 2^20 rows of 2^15 words make
    // 2^35.
    bm->words = tzc::allocArray<uint32_t>(mm, uint64_t{rowCount} * wordsPerRow);
    if (!bm->words) return TZC_ERR_OUT_OF_MEMORY;
    bm->columns = columnCount;
    bm->rows = bm->rowCapacity = rowCount;
    bm->wordsPerRow = wordsPerRow;
    return TZC_OK;
}

TZC_BIT_MATRIX* tzcBM_Create(TZC_MM* mm, int32_t columns, int32_t rows) {
    auto* bm = tzc::alloc<TZC_BIT_MATRIX>(mm);
    if (!bm || tzcBM_Initialize(bm, mm, columns, rows) == TZC_OK) return bm;
    tzcMM_Free(mm, bm);
    return nullptr;
}

void tzcBM_Finalize(TZC_BIT_MATRIX* bm) {
    if (bm->words) tzcMM_Free(bm->mm, bm->words);
    *bm = {.mm = bm->mm};
}

void tzcBM_Destroy(TZC_BIT_MATRIX* bm) {
    if (!bm) return;
    tzcBM_Finalize(bm);
    if (bm->mm) tzcMM_Free(bm->mm, bm);
}

TZC_ERR tzcUDG_Initialize(TZC_UNDIRECTED_GRAPH* graph, TZC_MM* mm, uint32_t capacity) {
    *graph = {.mm = mm};
    // The matrix takes its sizes as int32_t, so a larger capacity would turn negative in the cast
    // below.
    if (capacity > INT32_MAX) return TZC_ERR_INVALID_ARGUMENT;
    graph->nodesById = tzc::allocArray<TZC_UDG_NODE*>(mm, capacity);
    if (!graph->nodesById) return TZC_ERR_OUT_OF_MEMORY;
    const auto size = static_cast<int32_t>(capacity);
    const TZC_ERR err = tzcBM_Initialize(&graph->adjacency, mm, size, size);
    if (err == TZC_OK) {
        // Set last, so a graph whose setup failed has capacity 0, takes no nodes and finds none.
        graph->nodeCapacity = capacity;
    } else {
        tzcUDG_Finalize(graph);
    }
    return err;
}

TZC_UNDIRECTED_GRAPH* tzcUDG_Create(TZC_MM* mm, uint32_t capacity) {
    auto* graph = tzc::alloc<TZC_UNDIRECTED_GRAPH>(mm);
    if (!graph || tzcUDG_Initialize(graph, mm, capacity) == TZC_OK) return graph;
    tzcMM_Free(mm, graph);
    return nullptr;
}

void tzcUDG_Finalize(TZC_UNDIRECTED_GRAPH* graph) {
    tzcBM_Finalize(&graph->adjacency);
    if (graph->nodesById) tzcMM_Free(graph->mm, graph->nodesById);
    *graph = {.mm = graph->mm};
}

void tzcUDG_Destroy(TZC_UNDIRECTED_GRAPH* graph) {
    if (!graph) return;
    tzcUDG_Finalize(graph);
    tzcMM_Free(graph->mm, graph);
}

void tzcUDG_InitializeNode(TZC_UDG_NODE* node) {
    *node = {.id = 0xffffffff};
}

void tzcUDG_FinalizeNode(TZC_UDG_NODE* node) {
    node->id = 0xffffffff;
}

void tzcUDG_InitializeNodeWithUserData(TZC_UDG_DATA_NODE* node, void* userData) {
    tzcUDG_InitializeNode(&node->node);
    node->userData = userData;
}

TZC_ERR tzcUDG_AddNode(TZC_UNDIRECTED_GRAPH* graph, TZC_UDG_NODE* node) {
    // Compares ids handed out, not nodes present. With capacity 4, after four additions and one
    // removal, a fifth node is still refused.
    if (graph->nextNodeId >= graph->nodeCapacity) return TZC_ERR_OUT_OF_RESOURCES;
    tzcBILST_Append(&graph->nodes, &node->link);
    node->id = graph->nextNodeId++;
    graph->nodesById[node->id] = node;
    return TZC_OK;
}

void tzcUDG_RemoveNode(TZC_UNDIRECTED_GRAPH* graph, TZC_UDG_NODE* node) {
    const uint32_t id = node->id;
    // Turns away nodes that never joined, whose id 0xffffffff is beyond any capacity, and nodes
    // already removed, which keep their id but no longer own its slot.
    if (tzcUDG_GetNodeById(graph, id) != node) return;
    // The node's own row holds its edges to larger ids; those to smaller ids are in the rows
    // before it. For id 2, edge (2, 5) goes here and (1, 2) in the loop. Bits left behind would
    // join new nodes once ids restart.
    std::fill_n(&tzc::matrixWord(graph->adjacency, id, 0), graph->adjacency.wordsPerRow, 0u);
    for (uint32_t row = 0; row < id; ++row) {
        tzc::matrixWord(graph->adjacency, row, id) &= ~tzcBV_BitMask(id);
    }
    graph->nodesById[id] = nullptr;
    tzcBILST_Remove(&graph->nodes, &node->link);
    if (tzcBILST_IsEmpty(&graph->nodes)) graph->nextNodeId = 0;
}

void tzcUDG_Connect(TZC_UNDIRECTED_GRAPH* graph, const TZC_UDG_NODE* a, const TZC_UDG_NODE* b) {
    // The braces make minmax return copies, not references to temporaries. Ids 5 and 2 give row 2,
    // column 5. Both nodes must have joined the graph, as the ids index the matrix unchecked.
    const auto [row, column] = std::minmax({a->id, b->id});
    tzc::matrixWord(graph->adjacency, row, column) |= tzcBV_BitMask(column);
}

TZC_UDG_NODE* tzcUDG_GetNodeById(const TZC_UNDIRECTED_GRAPH* graph, uint32_t id) {
    return id < graph->nodeCapacity ? graph->nodesById[id] : nullptr;
}
