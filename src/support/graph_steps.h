// What all walks through a directed graph are made of. None of them recurses or allocates a stack:
// the way back is kept in the nodes, so the depth of a graph has no limit.
#pragma once

#include "support/graph.h"

namespace tzc {

inline TZC_DG_EDGE* edgeAfter(const TZC_DG_EDGE* edge) {
    return reinterpret_cast<TZC_DG_EDGE*>(edge->link.next);
}

inline TZC_DG_EDGE* firstEdge(const TZC_DG_NODE* node, uint32_t fromTails) {
    const TZC_UNI_LIST& edges = fromTails ? node->predecessors : node->successors;
    return reinterpret_cast<TZC_DG_EDGE*>(edges.head);
}

// The walk has come to the node, by the half-edge; by none where it starts.
inline void mark(TZC_DG_NODE* node, TZC_DG_EDGE* cameBy) {
    node->visitMark = 1;
    node->cameBy = cameBy;
}

}  // namespace tzc
