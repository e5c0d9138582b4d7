// An undirected graph whose edges are bits of a matrix, and that matrix: for allocators that colour
// an interference graph. Only tests use them.
#pragma once

#include "support/list.h"
#include "tzc/bitvector.h"
#include "tzc/memory.h"

// Rows of bits, each as in a bit vector.
struct TZC_BIT_MATRIX {
    uint32_t columns;
    uint32_t rows;
    uint32_t wordsPerRow;
    uint32_t rowCapacity;
    uint32_t* words;
    TZC_MM* mm;
};
static_assert(sizeof(TZC_BIT_MATRIX) == 32);

struct TZC_UDG_NODE {
    TZC_BI_LIST_NODE link;
    uint32_t id;  // 0xffffffff before it joins a graph; stays when it leaves
};

struct TZC_UDG_DATA_NODE {
    TZC_UDG_NODE node;
    void* userData;
};

struct TZC_UNDIRECTED_GRAPH {
    TZC_BI_LIST nodes;
    uint32_t nextNodeId;       // 0 again once the graph is empty
    TZC_BIT_MATRIX adjacency;  // bit (a, b) with a <= b joins the nodes with those ids
    uint32_t nodeCapacity;
    TZC_UDG_NODE** nodesById;
    TZC_MM* mm;
};

extern "C" {

// At least one column and one row. Without a memory manager only an empty record can be made.
TZC_ERR tzcBM_Initialize(TZC_BIT_MATRIX* bm, TZC_MM* mm, int32_t columns, int32_t rows);
TZC_BIT_MATRIX* tzcBM_Create(TZC_MM* mm, int32_t columns, int32_t rows);
void tzcBM_Finalize(TZC_BIT_MATRIX* bm);
void tzcBM_Destroy(TZC_BIT_MATRIX* bm);

TZC_ERR tzcUDG_Initialize(TZC_UNDIRECTED_GRAPH* graph, TZC_MM* mm, uint32_t capacity);
TZC_UNDIRECTED_GRAPH* tzcUDG_Create(TZC_MM* mm, uint32_t capacity);
void tzcUDG_Finalize(TZC_UNDIRECTED_GRAPH* graph);
void tzcUDG_Destroy(TZC_UNDIRECTED_GRAPH* graph);

void tzcUDG_InitializeNode(TZC_UDG_NODE* node);
void tzcUDG_FinalizeNode(TZC_UDG_NODE* node);
void tzcUDG_InitializeNodeWithUserData(TZC_UDG_DATA_NODE* node, void* userData);
inline void* tzcUDG_GetNodeUserData(const TZC_UDG_DATA_NODE* node) {
    return node->userData;
}

// Fails with TZC_ERR_OUT_OF_RESOURCES when the ids have reached the capacity.
TZC_ERR tzcUDG_AddNode(TZC_UNDIRECTED_GRAPH* graph, TZC_UDG_NODE* node);
void tzcUDG_RemoveNode(TZC_UNDIRECTED_GRAPH* graph, TZC_UDG_NODE* node);
void tzcUDG_Connect(TZC_UNDIRECTED_GRAPH* graph, const TZC_UDG_NODE* a, const TZC_UDG_NODE* b);
TZC_UDG_NODE* tzcUDG_GetNodeById(const TZC_UNDIRECTED_GRAPH* graph, uint32_t id);
inline uint32_t tzcUDG_GetNodeCount(const TZC_UNDIRECTED_GRAPH* graph) {
    return tzcBILST_GetNodeCount(&graph->nodes);
}
inline uint32_t tzcUDG_GetNextNodeId(const TZC_UNDIRECTED_GRAPH* graph) {
    return graph->nextNodeId;
}

}  // extern "C"

namespace tzc {

// The word of the matrix that holds the bit; its mask is tzcBV_BitMask(column).
inline uint32_t& matrixWord(const TZC_BIT_MATRIX& bm, uint32_t row, uint32_t column) {
    return bm.words[size_t{row} * bm.wordsPerRow + column / 32];
}

inline bool areConnected(const TZC_UNDIRECTED_GRAPH& graph, const TZC_UDG_NODE* a,
                         const TZC_UDG_NODE* b) {
    const uint32_t row = a->id < b->id ? a->id : b->id;
    const uint32_t column = a->id < b->id ? b->id : a->id;
    return matrixWord(graph.adjacency, row, column) & tzcBV_BitMask(column);
}

}  // namespace tzc
