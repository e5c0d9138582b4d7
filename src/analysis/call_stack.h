// Whether the chains of calls of a shader fit the chip.
#pragma once

#include "analysis/call_graph.h"
#include "config/call_stack.h"

namespace tzc {

inline bool outgrowsCallStack(const TZC_CALL_GRAPH* callGraph) {
    for (const TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph))
        if (node->maxCallDepth > kMaxCallDepth) return true;
    return false;
}

}  // namespace tzc
