// The dominator tree of a whole shader's control flow, and its dominance frontiers.
#pragma once

#include "analysis/shader_flow.h"

namespace tzc {

class DominatorTree {
  public:
    // Stretches are numbered in preorder, so a stretch and all that it dominates have numbers in a
    // row, its own first.
    struct Subtree {
        uint32_t first;
        uint32_t count;

        bool has(uint32_t number) const { return number - first < count; }
    };

    explicit DominatorTree(TZC_MM* mm) : mm_(mm), nodes_(mm), frontiers_(mm) {}
    TZC_ERR build(const ShaderFlow& flow);

    const Subtree& below(uint32_t stretch) const { return nodes_[stretch].below; }
    uint32_t numberOf(uint32_t stretch) const { return nodes_[stretch].below.first; }
    bool dominates(uint32_t above, uint32_t below) const {
        return nodes_[above].below.has(numberOf(below));
    }
    std::span<const uint32_t> frontier(uint32_t stretch) const { return frontiers_[stretch]; }

  private:
    struct Node {
        uint32_t dominator;  // the immediate one
        Subtree below;
    };

    TZC_ERR findDominators(const ShaderFlow& flow);
    TZC_ERR numberNodes(const ShaderFlow& flow);
    TZC_ERR findFrontiers(const ShaderFlow& flow);

    TZC_MM* mm_;
    Vector<Node> nodes_;
    ShaderFlow::Neighbours frontiers_;
};

}  // namespace tzc
