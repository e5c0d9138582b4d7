// Dominators and post-dominators of one control-flow graph: sets in the blocks, trees in the graph,
// and the frontiers that follow from the trees.
//
// A tree shows the graph as it was when the tree was built: destroy it before asking again. A block
// that cannot reach the exit has no post-dominators, no node in that tree and an empty frontier.
#pragma once

#include "nur/flow.h"
#include "support/bit_vector.h"
#include "support/vector.h"

struct TZC_DOM_TREE_NODE {
    TZC_TREE_NODE node;
    TZC_BASIC_BLOCK* block;
};

extern "C" {

// Does nothing when the tree is there.
TZC_ERR tzcDOM_BuildDomTree(TZC_CFG* cfg);
TZC_ERR tzcDOM_DestroyDomTree(TZC_CFG* cfg);
TZC_ERR tzcDOM_BuildPostDomTree(TZC_CFG* cfg);
TZC_ERR tzcDOM_DestroyPostDomTree(TZC_CFG* cfg);

// Need the tree; without it nothing happens.
TZC_ERR tzcDOM_BuildDomFrontier(TZC_CFG* cfg);
TZC_ERR tzcDOM_DestroyDomFrontier(TZC_CFG* cfg);
TZC_ERR tzcDOM_BuildPostDomFrontier(TZC_CFG* cfg);
TZC_ERR tzcDOM_DestroyPostDomFrontier(TZC_CFG* cfg);

// A null parent makes the root. Returns null when memory is out.
TZC_DOM_TREE_NODE* tzcDOM_NewTreeNode(TZC_DOM_TREE* tree, TZC_DOM_TREE_NODE* parent,
                                      TZC_BASIC_BLOCK* block, uint32_t isPost);

// The same for every function of the shader.
TZC_ERR tzcNUR_BuildDomTree(NUR_Shader* shader);
TZC_ERR tzcNUR_BuildPostDomTree(NUR_Shader* shader);
TZC_ERR tzcNUR_BuildDomFrontier(NUR_Shader* shader);
TZC_ERR tzcNUR_BuildPostDomFrontier(NUR_Shader* shader);
TZC_ERR tzcNUR_DestroyDomTree(NUR_Shader* shader);
TZC_ERR tzcNUR_DestroyPostDomTree(NUR_Shader* shader);
TZC_ERR tzcNUR_DestroyDomFrontier(NUR_Shader* shader);
TZC_ERR tzcNUR_DestroyPostDomFrontier(NUR_Shader* shader);

}  // extern "C"

namespace tzc {

// The block above this one in its tree; null for the root and for blocks outside the tree.
inline TZC_BASIC_BLOCK* blockAbove(const TZC_DOM_TREE_NODE* node) {
    return node && node->node.parent
               ? reinterpret_cast<TZC_DOM_TREE_NODE*>(node->node.parent)->block
               : nullptr;
}
inline TZC_BASIC_BLOCK* immediateDominator(const TZC_BASIC_BLOCK* block) {
    return blockAbove(block->domNode);
}
inline TZC_BASIC_BLOCK* immediatePostDominator(const TZC_BASIC_BLOCK* block) {
    return blockAbove(block->postDomNode);
}

// Needs no tree, whose sets grow with the square of the blocks. The exit gets itself; the entries
// of blocks that do not lead to it stay as they are.
TZC_ERR findImmediatePostDominators(TZC_CFG* cfg, TZC_BASIC_BLOCK** byGlobalId);

// Whether one block dominates another, without a tree: blocks are numbered in preorder of the
// dominator tree, so those that a block dominates follow it in a row. A block that was added since
// find() dominates none, and none dominates it.
class Dominance {
  public:
    explicit Dominance(TZC_MM* mm) : ranges_(mm) {}
    TZC_ERR find(TZC_CFG* cfg);

    bool holds(const TZC_BASIC_BLOCK* above, const TZC_BASIC_BLOCK* below) const {
        if (std::max(above->node.id, below->node.id) >= ranges_.size()) return false;
        const Range& outer = ranges_[above->node.id];
        return ranges_[below->node.id].first - outer.first < outer.count;
    }

  private:
    // A block's preorder number, and the size of its subtree.
    struct Range {
        uint32_t first;
        uint32_t count;
        uint32_t nextFree;  // for find(): the number that the next block right below it gets
    };
    Vector<Range> ranges_;  // by node id
};

}  // namespace tzc
