// Every function here serves both trees: post-dominators are the dominators of the graph with its
// edges turned round.
#include "analysis/dominators.h"

#include "analysis/cfg.h"
#include "nur/views.h"
#include "support/dominator_search.h"
#include "support/memory.h"
#include "support/try.h"

using namespace tzc;

namespace {

TZC_DOM_TREE& treeOf(TZC_CFG* cfg, bool isPost) {
    return isPost ? cfg->postDomTree : cfg->domTree;
}
TZC_DOM_TREE_NODE*& treeNodeOf(TZC_BASIC_BLOCK* block, bool isPost) {
    return isPost ? block->postDomNode : block->domNode;
}
TZC_BIT_VECTOR& dominatorsOf(TZC_BASIC_BLOCK* block, bool isPost) {
    return isPost ? block->postDominators : block->dominators;
}
TZC_BIT_VECTOR& frontierOf(TZC_BASIC_BLOCK* block, bool isPost) {
    return isPost ? block->postDomFrontier : block->domFrontier;
}
auto blocksBefore(const TZC_BASIC_BLOCK* block, bool isPost) {
    return isPost ? successorsOf<TZC_BASIC_BLOCK>(block) : predecessorsOf<TZC_BASIC_BLOCK>(block);
}

// The blocks that the root leads to, numbered from 1: each behind all that lead to it but for
// loops, and so behind its dominators.
struct Numbering {
    Numbering(const TZC_BASIC_BLOCK* root, TZC_MM* mm)
        : root(root), blocks(mm), numbers(mm), links(mm) {}
    uint32_t above(uint32_t number) const { return links[number].above; }

    const TZC_BASIC_BLOCK* root;
    uint32_t count = 0;
    Vector<TZC_BASIC_BLOCK*> blocks;  // by number
    Vector<uint32_t> numbers;         // by node id; 0 where the root does not lead
    Vector<DominatorLink> links;      // by number; that of 0 only fills its place
};

// Nonzero makes the traversal pass a start over, so blocks that only other starts lead to keep
// number 0.
uint32_t skipOtherStart(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* start, void* numbering) {
    return start != &static_cast<Numbering*>(numbering)->root->node;
}

// A depth-first search leaves a block behind all that the block leads to.
uint32_t leaveBlock(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void* userData) {
    auto* numbering = static_cast<Numbering*>(userData);
    // Counts before it stores, as number 0 is kept for blocks not reached. The cast needs `node`
    // to be the block's first member.
    numbering->blocks[++numbering->count] = reinterpret_cast<TZC_BASIC_BLOCK*>(node);
    return 0;
}

TZC_ERR numberBlocks(TZC_CFG* cfg, bool isPost, Numbering& numbering) {
    const uint32_t blockCount = tzcDG_GetNodeCount(&cfg->graph);
    TZC_TRY(numbering.blocks.resize(uint64_t{blockCount} + 1));
    // Indexed by node id, so the next free id sets the size and not the count of blocks.
    TZC_TRY(numbering.numbers.resize(tzcDG_GetNextNodeId(&cfg->graph)));
    TZC_TRY(numbering.links.resize(uint64_t{blockCount} + 1));
    traverseDepthFirst(&cfg->graph, isPost ? TZC_DG_FROM_TAILS : TZC_DG_FROM_ROOTS,
                       {.rootFilter = skipOtherStart, .postVisit = leaveBlock}, &numbering);
    // Turns postorder round, which puts the root at 1. For A->B, A->C, B->D, C->D the search may
    // leave D, B, C, A, which gives A=1, C=2, B=3, D=4.
    std::reverse(numbering.blocks.begin() + 1, numbering.blocks.begin() + 1 + numbering.count);
    for (uint32_t i = 1; i <= numbering.count; ++i)
        numbering.numbers[numbering.blocks[i]->node.id] = i;
    return TZC_OK;
}

void findImmediateDominators(Numbering& numbering, bool isPost) {
    if (!numbering.count) return;  // a function that never returns has no exit
    const std::span links(numbering.links.data(), numbering.count + 1);
    links[0] = DominatorLink::root(0);
    links[1] = DominatorLink::root(1);
    findDominators(links, [&](uint32_t i, auto visit) {
        for (const TZC_BASIC_BLOCK* before : blocksBefore(numbering.blocks[i], isPost)) {
            // A predecessor numbered 0 lies on no way from the root, so it must have no say in
            // what dominates block i.
            if (const uint32_t number = numbering.numbers[before->node.id]) visit(number);
        }
    });
}

TZC_ERR addTreeNodes(TZC_CFG* cfg, const Numbering& numbering, bool isPost) {
    TZC_MM* setMM = cfg->owner->callGraph->analysisMM;
    const auto setSize = static_cast<int32_t>(tzcDG_GetNextNodeId(&cfg->graph));
    // Goes up by number: the immediate dominator has a smaller one, so its tree node and its full
    // set are ready when block i needs them.
    for (uint32_t i = 1; i <= numbering.count; ++i) {
        TZC_BASIC_BLOCK* block = numbering.blocks[i];
        TZC_BASIC_BLOCK* above = i > 1 ? numbering.blocks[numbering.above(i)] : nullptr;
        TZC_DOM_TREE_NODE* parent = above ? treeNodeOf(above, isPost) : nullptr;
        TZC_BIT_VECTOR& dominators = dominatorsOf(block, isPost);
        if (!tzcDOM_NewTreeNode(&treeOf(cfg, isPost), parent, block, isPost) ||
            tzcBV_Initialize(&dominators, setMM, setSize)) {
            return TZC_ERR_OUT_OF_MEMORY;
        }
        // The dominators of a block are those of its immediate dominator and itself. With A right
        // above D, the set {A} becomes {A, D}.
        if (above) tzcBV_Copy(&dominators, &dominatorsOf(above, isPost));
        tzcBV_SetBit(&dominators, block->node.id);
    }
    return TZC_OK;
}

// The tree's nodes stay in the graph's pool.
TZC_ERR destroyTree(TZC_CFG* cfg, bool isPost) {
    for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        // The tree node also tells that the block has a dominator set to free. With it cleared, a
        // second call passes the block over.
        if (!treeNodeOf(block, isPost)) continue;
        treeNodeOf(block, isPost) = nullptr;
        tzcBV_Finalize(&dominatorsOf(block, isPost));
    }
    tzcTREE_Finalize(&treeOf(cfg, isPost).tree);
    return TZC_OK;
}

// use(Numbering) gets the immediate dominators.
template <class Use>
TZC_ERR withNumbering(TZC_CFG* cfg, bool isPost, Use use) {
    Numbering numbering(isPost ? exitBlock(cfg) : entryBlock(cfg),
                        cfg->owner->callGraph->analysisMM);
    TZC_TRY(numberBlocks(cfg, isPost, numbering));
    findImmediateDominators(numbering, isPost);
    return use(numbering);
}

TZC_ERR buildTree(TZC_CFG* cfg, bool isPost) {
    TZC_TREE* tree = &treeOf(cfg, isPost).tree;
    const TZC_BASIC_BLOCK* root = isPost ? exitBlock(cfg) : entryBlock(cfg);
    // A tree with nodes counts as built and is kept, even if the graph has changed since. Having
    // no exit is no error either.
    if (!root || tzcTREE_GetNodeCount(tree)) return TZC_OK;
    TZC_TRY(tzcTREE_Initialize(tree, &cfg->pool.mm, 4));
    const TZC_ERR err = withNumbering(cfg, isPost, [&](const Numbering& numbering) {
        return addTreeNodes(cfg, numbering, isPost);
    });
    // A half-built tree left with nodes would pass for a finished one at the next call. The caller
    // gets the error that stopped the build.
    if (err) (void)destroyTree(cfg, isPost);
    return err;
}

TZC_ERR destroyFrontiers(TZC_CFG* cfg, bool isPost) {
    for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) tzcBV_Finalize(&frontierOf(block, isPost));
    return TZC_OK;
}

// A block is in the dominance frontier of every block that dominates one of its predecessors, but
// does not strictly dominate the block itself.
TZC_ERR buildFrontiers(TZC_CFG* cfg, bool isPost) {
    if (!tzcTREE_GetNodeCount(&treeOf(cfg, isPost).tree)) return TZC_OK;
    (void)destroyFrontiers(cfg, isPost);
    const auto setSize = static_cast<int32_t>(tzcDG_GetNextNodeId(&cfg->graph));
    for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        TZC_TRY(tzcBV_Initialize(&frontierOf(block, isPost), &cfg->pool.mm, setSize));
    }
    for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        if (!treeNodeOf(block, isPost)) continue;
        // The immediate dominator and all above it strictly dominate the block, so the walks stop
        // there. For the root this is null, and a walk takes in the root too.
        const TZC_BASIC_BLOCK* end = blockAbove(treeNodeOf(block, isPost));
        for (TZC_BASIC_BLOCK* before : blocksBefore(block, isPost)) {
            // With A->B, A->C, B->D, C->D the walks for D mark it in B and in C and stop at A. A
            // loop head H, entered from E and again from L, is marked in L and in H itself.
            while (before && before != end) {
                // A predecessor outside the tree gets no mark, and blockAbove() gives null for it,
                // which ends the walk.
                if (treeNodeOf(before, isPost)) {
                    tzcBV_SetBit(&frontierOf(before, isPost), block->node.id);
                }
                before = blockAbove(treeNodeOf(before, isPost));
            }
        }
    }
    return TZC_OK;
}

TZC_ERR forEachCFG(NUR_Shader* shader, TZC_ERR (*step)(TZC_CFG*)) {
    for (NUR_Function* function : functionsOf(shader)) {
        if (!function->callNode) return TZC_ERR_NO_CALL_GRAPH_NODE;
        TZC_TRY(step(&function->callNode->cfg));
    }
    return TZC_OK;
}

TZC_ERR forEachExistingCFG(NUR_Shader* shader, TZC_ERR (*step)(TZC_CFG*)) {
    for (NUR_Function* function : functionsOf(shader)) {
        // One function's result does not keep the others from being cleaned up; the answer is
        // TZC_OK in any case.
        if (TZC_CFG* cfg = cfgOf(function)) (void)step(cfg);
    }
    return TZC_OK;
}

}  // namespace

TZC_DOM_TREE_NODE* tzcDOM_NewTreeNode(TZC_DOM_TREE* tree, TZC_DOM_TREE_NODE* parent,
                                      TZC_BASIC_BLOCK* block, uint32_t isPost) {
    auto* node = alloc<TZC_DOM_TREE_NODE>(&tree->cfg->pool.mm);
    if (!node) return nullptr;
    tzcTREE_InitializeNode(&node->node);
    node->block = block;
    if (tzcTREE_AddSubTree(&tree->tree, parent ? &parent->node : nullptr, &node->node)) {
        return nullptr;
    }
    // Set only once the tree has taken the node, so after a failure the block still counts as
    // outside.
    treeNodeOf(block, isPost) = node;
    return node;
}

// ---- one graph

TZC_ERR Dominance::find(TZC_CFG* cfg) {
    // Emptied so that old ranges do not survive. A block that is not reached keeps first 0 and
    // count 0: nothing is below a count of 0, and 0 minus another block's first wraps to a huge
    // number, so holds() says no both ways.
    ranges_.clear();
    TZC_TRY(ranges_.resize(tzcDG_GetNextNodeId(&cfg->graph)));
    return withNumbering(cfg, /*isPost=*/false, [this](const Numbering& numbering) {
        const auto rangeOf = [&](uint32_t number) -> Range& {
            return ranges_[numbering.blocks[number]->node.id];
        };
        // From the end, so that a subtree is counted before it counts for the one above.
        for (uint32_t i = numbering.count; i > 1; --i)
            rangeOf(numbering.above(i)).count += ++rangeOf(i).count;
        rangeOf(1) = {1, numbering.count, 2};
        // Upwards, so that a block has its number before those below it ask for theirs. Say 1 is
        // right above 2 and 3, and 2 above 4: the counts are 4, 2, 1, 1. Block 2 gets first 2 and
        // moves the root's nextFree to 4, block 3 gets 4, block 4 gets 3. Block 2 so covers
        // numbers 2 and 3, its own and that of block 4.
        for (uint32_t i = 2; i <= numbering.count; ++i) {
            Range& range = rangeOf(i);
            range.first = rangeOf(numbering.above(i)).nextFree;
            range.nextFree = range.first + 1;
            rangeOf(numbering.above(i)).nextFree += range.count;
        }
        return TZC_OK;
    });
}

TZC_ERR tzc::findImmediatePostDominators(TZC_CFG* cfg, TZC_BASIC_BLOCK** byGlobalId) {
    // The caller's array is indexed by globalId, so it must reach past the largest one among the
    // numbered blocks.
    return withNumbering(cfg, /*isPost=*/true, [&](const Numbering& numbering) {
        for (uint32_t i = 1; i <= numbering.count; ++i)
            byGlobalId[numbering.blocks[i]->globalId] = numbering.blocks[numbering.above(i)];
        return TZC_OK;
    });
}

TZC_ERR tzcDOM_BuildDomTree(TZC_CFG* cfg) {
    return buildTree(cfg, /*isPost=*/false);
}
TZC_ERR tzcDOM_DestroyDomTree(TZC_CFG* cfg) {
    return destroyTree(cfg, /*isPost=*/false);
}
TZC_ERR tzcDOM_BuildPostDomTree(TZC_CFG* cfg) {
    return buildTree(cfg, /*isPost=*/true);
}
TZC_ERR tzcDOM_DestroyPostDomTree(TZC_CFG* cfg) {
    return destroyTree(cfg, /*isPost=*/true);
}
TZC_ERR tzcDOM_BuildDomFrontier(TZC_CFG* cfg) {
    return buildFrontiers(cfg, /*isPost=*/false);
}
// Does not look at the tree, so it may run before or after that is destroyed.
TZC_ERR tzcDOM_DestroyDomFrontier(TZC_CFG* cfg) {
    return destroyFrontiers(cfg, /*isPost=*/false);
}
TZC_ERR tzcDOM_BuildPostDomFrontier(TZC_CFG* cfg) {
    return buildFrontiers(cfg, /*isPost=*/true);
}
TZC_ERR tzcDOM_DestroyPostDomFrontier(TZC_CFG* cfg) {
    return destroyFrontiers(cfg, /*isPost=*/true);
}

// ---- a shader

TZC_ERR tzcNUR_BuildDomTree(NUR_Shader* shader) {
    return forEachCFG(shader, tzcDOM_BuildDomTree);
}
TZC_ERR tzcNUR_BuildPostDomTree(NUR_Shader* shader) {
    return forEachCFG(shader, tzcDOM_BuildPostDomTree);
}
TZC_ERR tzcNUR_BuildDomFrontier(NUR_Shader* shader) {
    return forEachCFG(shader, tzcDOM_BuildDomFrontier);
}
TZC_ERR tzcNUR_BuildPostDomFrontier(NUR_Shader* shader) {
    return forEachCFG(shader, tzcDOM_BuildPostDomFrontier);
}
TZC_ERR tzcNUR_DestroyDomTree(NUR_Shader* shader) {
    return forEachExistingCFG(shader, tzcDOM_DestroyDomTree);
}
TZC_ERR tzcNUR_DestroyPostDomTree(NUR_Shader* shader) {
    return forEachExistingCFG(shader, tzcDOM_DestroyPostDomTree);
}
TZC_ERR tzcNUR_DestroyDomFrontier(NUR_Shader* shader) {
    return forEachExistingCFG(shader, tzcDOM_DestroyDomFrontier);
}
TZC_ERR tzcNUR_DestroyPostDomFrontier(NUR_Shader* shader) {
    return forEachExistingCFG(shader, tzcDOM_DestroyPostDomFrontier);
}
