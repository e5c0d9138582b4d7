// The records of the call graph and of the control-flow graphs. The analyses build and edit them;
// whoever adds or removes instructions keeps a block's first and last instruction and its count.
#pragma once

#include "support/array.h"
#include "support/graph.h"
#include "support/tree.h"
#include "tzc/bitvector.h"
#include "tzc/nur/nur.h"

struct TZC_BB_FLOW;
struct TZC_BB_STATE_FLOW;
struct TZC_CALL_GRAPH;
struct TZC_CFG;
struct TZC_DOM_TREE_NODE;

// How a block ends.
enum TZC_FLOW_KIND : uint32_t {
    TZC_FLOW_ORDINARY = 0,
    TZC_FLOW_ENTRY = 1,
    TZC_FLOW_EXIT = 2,
    TZC_FLOW_JUMP = 3,
    TZC_FLOW_CONDITIONAL = 4,
    TZC_FLOW_CALL = 5,
    TZC_FLOW_RETURN = 6,
};

enum TZC_CFG_EDGE_KIND : uint32_t {
    TZC_EDGE_ALWAYS = 0,
    TZC_EDGE_FALSE = 1,  // the fall-through of a conditional jump
    TZC_EDGE_TRUE = 2,   // its target
};

enum TZC_BB_FLAG : uint32_t {
    TZC_BBFLAG_READS_MEMORY = 0x1,  // or a texture
    TZC_BBFLAG_HAS_BARRIER = 0x2,
};

// Which blocks can come before or after a block. A block is in its own sets when it is on a cycle.
struct TZC_BB_REACH_SETS {
    TZC_BIT_VECTOR reaching;
    TZC_BIT_VECTOR reachable;
    TZC_BIT_VECTOR reachableCopy;  // of the two as they were built; no pass reads these
    TZC_BIT_VECTOR reachingCopy;
};

struct TZC_BASIC_BLOCK {
    TZC_DG_NODE node;   // its id: 0 entry, 1 exit, then the code blocks
    uint32_t globalId;  // among all blocks of the shader
    TZC_CFG* cfg;
    NUR_Inst* first;  // null in an empty block
    NUR_Inst* last;
    uint32_t instCount;
    uint32_t flowKind;  // TZC_FLOW_KIND
    uint32_t isInWorkList;
    TZC_BB_FLOW* flow;  // of the analysis that came last
    TZC_BB_STATE_FLOW* stateFlow;
    uint32_t preOrder;
    uint32_t postOrder;
    TZC_BIT_VECTOR dominators;  // by node id, itself included
    TZC_BIT_VECTOR postDominators;
    TZC_DOM_TREE_NODE* domNode;
    TZC_DOM_TREE_NODE* postDomNode;
    TZC_BIT_VECTOR domFrontier;
    TZC_BIT_VECTOR postDomFrontier;
    TZC_BB_REACH_SETS localReach;   // by node id
    TZC_BB_REACH_SETS globalReach;  // by global id
    uint32_t flags;                 // TZC_BB_FLAG
};

struct TZC_CFG_EDGE {
    TZC_DG_EDGE edge;
    uint32_t kind;            // TZC_CFG_EDGE_KIND
    uint32_t classification;  // set by loop detection
};
static_assert(sizeof(TZC_CFG_EDGE) == 40);

struct TZC_DOM_TREE {
    TZC_TREE tree;
    TZC_CFG* cfg;
};

struct TZC_CFG {
    TZC_DIRECTED_GRAPH graph;    // of TZC_BASIC_BLOCK
    TZC_CALL_GRAPH_NODE* owner;  // null until the graph is built
    TZC_DOM_TREE domTree;
    TZC_DOM_TREE postDomTree;
    TZC_PMP pool;
    TZC_MM* analysisMM;
};

struct TZC_CALL_GRAPH_NODE {
    TZC_DG_NODE node;
    NUR_Function* function;
    TZC_CALL_GRAPH* callGraph;
    TZC_CFG cfg;
    uint32_t minCallDepth;  // calls between the main function and this one
    uint32_t maxCallDepth;
    TZC_SIMPLE_RESIZABLE_ARRAY callSites;  // of NUR_Inst*, in program order
};

struct TZC_CALL_EDGE {
    TZC_DG_EDGE edge;
    TZC_SIMPLE_RESIZABLE_ARRAY callSites;  // of NUR_Inst*; in the successor half only
};

struct TZC_CALL_GRAPH {
    TZC_DIRECTED_GRAPH graph;  // of TZC_CALL_GRAPH_NODE
    NUR_Shader* shader;        // null until the graph is built
    uint32_t nextBlockId;
    uint32_t hasReachRelation;
    TZC_HASH_TABLE blockTable;  // global block id -> TZC_BASIC_BLOCK
    TZC_PMP pool;
    TZC_MM* analysisMM;
};

namespace tzc {

// The function's control-flow graph, or null while there is none.
inline TZC_CFG* cfgOf(const NUR_Function* function) {
    TZC_CALL_GRAPH_NODE* node = function->callNode;
    return node && node->cfg.owner ? &node->cfg : nullptr;
}

// The blocks in the order they were made: entry, exit, then the code as it stood at the build.
inline auto blocksOf(const TZC_CFG* cfg) {
    return nodesOf<TZC_BASIC_BLOCK>(cfg->graph);
}
// The two outer blocks have the first two ids. Nothing reaches the exit of a function that never
// returns, and then it is null.
inline TZC_BASIC_BLOCK* entryBlock(const TZC_CFG* cfg) {
    return reinterpret_cast<TZC_BASIC_BLOCK*>(tzcDG_GetNodeById(&cfg->graph, 0));
}
inline TZC_BASIC_BLOCK* exitBlock(const TZC_CFG* cfg) {
    return reinterpret_cast<TZC_BASIC_BLOCK*>(tzcDG_GetNodeById(&cfg->graph, 1));
}

inline auto callNodesOf(const TZC_CALL_GRAPH* callGraph) {
    return nodesOf<TZC_CALL_GRAPH_NODE>(callGraph->graph);
}

inline NUR_Function* functionOf(const TZC_BASIC_BLOCK* block) {
    return block->cfg->owner->function;
}

// The function that an instruction is in, whether or not it knows its block.
inline NUR_Function* functionOf(const NUR_Inst* inst) {
    return inst->inBlock ? functionOf(inst->block) : inst->function;
}

}  // namespace tzc
