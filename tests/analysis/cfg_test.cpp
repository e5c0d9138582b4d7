/*
 * Builds flow graphs from shader text and compares them with edge lists written by hand, or with
 * independent checkers where the shaders are random. Most of the weight lies in checkEverything(),
 * which the shapes, recursion, rebuild and random tests share: it goes from flow and reachability
 * over the neighbours of blocks to dominators, which it builds, destroys and builds again. The
 * other tests look at single promises, such as deleted code, refused input, later blocks, the work
 * list and block removal.
 */
#include <gmock/gmock.h>

#include <deque>
#include <set>
#include <vector>

#include "analysis/dominators.h"
#include "analysis/flow_graphs.h"
#include "analysis/random_flow.h"
#include "bed/nur/flow_checker.h"
#include "bed/seeds.h"

using testing::IsEmpty;

namespace {

// The blocks in the order of the code lead to each other both ways, and each edge is found.
void checkNeighbours(TZC_CFG* cfg) {
    for (TZC_BASIC_BLOCK* block : tzc::blocksOf(cfg)) {
        TZC_BASIC_BLOCK* next = tzcCFG_GetNextBBByInstOrder(block);
        if (next) {
            EXPECT_EQ(tzcCFG_GetPrevBBByInstOrder(next), block);
        }
        std::set<const TZC_BASIC_BLOCK*> successors;
        for (const auto* edge : tzc::successorEdgesOf<TZC_CFG_EDGE>(block)) {
            auto* to = reinterpret_cast<TZC_BASIC_BLOCK*>(edge->edge.neighbour);
            EXPECT_EQ(tzcCFG_GetEdge(cfg, block, to), edge);
            successors.insert(to);
        }
        // Every pair is tried, so an edge that is reported but not listed fails just like one that
        // is listed but not found.
        for (TZC_BASIC_BLOCK* other : tzc::blocksOf(cfg)) {
            EXPECT_EQ(tzcCFG_GetEdge(cfg, block, other) != nullptr, successors.contains(other));
        }
    }
}

// Needs a graph that is already built. The dominator trees and frontiers are still there when it
// returns.
void checkEverything(FlowGraphs& graphs) {
    NUR_Shader* shader = graphs.shader.get();
    EXPECT_THAT(checkFlow(shader), IsEmpty());
    EXPECT_THAT(checkReachability(shader), IsEmpty());
    for (const auto* node : tzc::callNodesOf(&graphs.callGraph)) {
        checkNeighbours(tzc::cfgOf(node->function));
    }
    // Frontiers are derived from the trees, so both trees are built first. The destroying loop
    // below takes the frontiers away before the trees.
    const auto buildDominators = [shader] {
        for (const auto build : {tzcNUR_BuildDomTree, tzcNUR_BuildPostDomTree,
                                 tzcNUR_BuildDomFrontier, tzcNUR_BuildPostDomFrontier}) {
            EXPECT_EQ(build(shader), TZC_OK);
        }
        EXPECT_THAT(checkDominators(shader), IsEmpty());
    };
    buildDominators();
    for (const auto destroy : {tzcNUR_DestroyDomFrontier, tzcNUR_DestroyPostDomFrontier,
                               tzcNUR_DestroyDomTree, tzcNUR_DestroyPostDomTree}) {
        EXPECT_EQ(destroy(shader), TZC_OK);
    }
    // The blocks must not keep pointers to tree nodes that are gone.
    for (const auto* node : tzc::callNodesOf(&graphs.callGraph)) {
        for (const TZC_BASIC_BLOCK* block : tzc::blocksOf(tzc::cfgOf(node->function))) {
            EXPECT_FALSE(block->domNode || block->postDomNode);
        }
    }
    // A second build shows that destroying left nothing behind that gets in the way.
    buildDominators();
}

struct Shape {
    // Becomes part of the test's name, so it has to be unique and made of letters and digits.
    const char* name;
    // The body of main alone; the test adds @f and @forever behind it.
    const char* code;
    const char* edges;
};

class Shapes : public testing::TestWithParam<Shape> {};

TEST_P(Shapes, HaveTheirEdges) {
    FlowGraphs graphs(mainOf(GetParam().code) +
                      "function @f(void)() {\n NOP\n RET\n }\n"
                      "function @forever(void)() {\n LABEL L:\n JMP L\n }\n");
    ASSERT_EQ(graphs.build(), TZC_OK);
    EXPECT_EQ(graphs.edges(), GetParam().edges);
    checkEverything(graphs);
}

// Blocks are numbered in the order of the code before unreached ones are deleted, so
// CodeBehindAJump goes from 2 to 5 and leaves a gap. A call has a block to itself: in CallInALoop,
// 2 is the label, 3 the call and 4 the jump. If both ways of a JMPC lead to the same block, there
// is one edge, marked t. Code without RET runs to block 1. The edge 3-4 in CallThatNeverReturns
// stays, because edges within a function do not depend on what the callee does.
INSTANTIATE_TEST_SUITE_P(
    Cfg, Shapes,
    testing::Values(
        Shape{"Empty", "", "0-1"},  //
        Shape{"Straight", "NOP\n NOP\n RET", "0-2 2-1"}, Shape{"WithoutReturn", "NOP", "0-2 2-1"},
        Shape{"IfElse", "JMPC.gt A, i, 0\n NOP\n JMP B\n LABEL A:\n NOP\n LABEL B:\n RET",
              "0-2 2-3f 2-4t 3-5 4-5 5-1"},
        Shape{"IfWithNothingInside", "JMPC.gt A, i, 0\n LABEL A:\n RET", "0-2 2-3t 3-1"},
        Shape{"While", "LABEL H:\n JMPC.gt X, i, 0\n NOP\n JMP H\n LABEL X:\n RET",
              "0-2 2-3f 2-4t 3-2 4-1"},
        Shape{"DoWhile", "LABEL H:\n NOP\n JMPC.gt H, i, 0\n RET", "0-2 2-3f 2-2t 3-1"},
        Shape{"JumpAtTheVeryEnd", "LABEL H:\n NOP\n JMPC.gt H, i, 0", "0-2 2-1f 2-2t"},
        Shape{"Endless", "LABEL H:\n NOP\n JMP H", "0-2 2-2"},
        Shape{"EndlessOnOneSide", "JMPC.gt A, i, 0\n RET\n LABEL A:\n NOP\n JMP A",
              "0-2 2-3f 2-4t 3-1 4-4"},
        Shape{"SeveralReturns", "JMPC.gt A, i, 0\n RET\n LABEL A:\n NOP\n RET",
              "0-2 2-3f 2-4t 3-1 4-1"},
        Shape{"TwoEntriesToALoop",
              "JMPC.gt B, i, 0\n LABEL A:\n NOP\n LABEL B:\n JMPC.gt A, i, 0\n RET",
              "0-2 2-3f 2-4t 3-4 4-5f 4-3t 5-1"},
        Shape{"CodeBehindAJump", "JMP A\n NOP\n LABEL B:\n NOP\n JMP B\n LABEL A:\n RET",
              "0-2 2-5 5-1"},
        Shape{"Calls", "NOP\n CALL @f\n CALL @f\n NOP\n RET", "0-2 2-3 3-4 4-5 5-1"},
        Shape{"CallInALoop", "LABEL H:\n CALL @f\n JMPC.gt H, i, 0\n RET",
              "0-2 2-3 3-4 4-5f 4-2t 5-1"},
        Shape{"CallThatNeverReturns", "CALL @f\n CALL @forever\n CALL @f\n RET",
              "0-2 2-3 3-4 4-5 5-1"}),
    [](const auto& info) { return info.param.name; });

TEST(Cfg, FollowsRecursion) {
    // @f and @g call each other, so whatever follows calls into the callee has to stop at
    // functions it has already seen.
    FlowGraphs graphs(mainOf("CALL @f\n CALL @g\n RET") +
                      "function @f(void)() {\n JMPC.gt X, i, 0\n CALL @g\n LABEL X:\n RET\n }\n"
                      "function @g(void)() {\n JMPC.gt X, i, 0\n CALL @f\n LABEL X:\n RET\n }\n");
    ASSERT_EQ(graphs.build(), TZC_OK);
    checkEverything(graphs);
}

TEST(Cfg, DeletesCodeThatNothingReaches) {
    FlowGraphs graphs(mainOf("CALL @f\n JMP A\n CALL @f\n LABEL A:\n RET") +
                      "function @f(void)() {\n RET\n }\n");
    ASSERT_EQ(graphs.build(), TZC_OK);
    // The second call is jumped over. Its instruction goes, leaving 4 of 5, and so must its entry
    // among the call sites, or this would be 2.
    EXPECT_EQ(graphs.function("main")->callNode->callSites.count, 1u);
    EXPECT_EQ(tzcBILST_GetNodeCount(&graphs.function("main")->insts), 4u);
}

// Also when the functions behind it are right.
TEST(Cfg, RefusesAJumpToNowhere) {
    FlowGraphs graphs(mainOf("LABEL A:\n CALL @f\n JMP A\n NOP") +
                      "function @f(void)() {\n RET\n }\n");
    NUR_Inst* label = tzc::firstInst(graphs.function("main"));
    // The JMP still names the label, but the label no longer says where it stands, so the jump has
    // no target block.
    label->dest->label->definition = nullptr;
    EXPECT_EQ(graphs.build(), TZC_ERR_INVALID_DATA);
    EXPECT_FALSE(tzcNUR_IsCFGBuilt(graphs.shader.get()));
    // A failed build leaves the code alone: even the NOP behind the JMP, which nothing reaches, is
    // still there.
    EXPECT_EQ(tzcBILST_GetNodeCount(&graphs.function("main")->insts), 4u);
    label->dest->label->definition = label;
}

TEST(Cfg, CanBeBuiltAgain) {
    FlowGraphs graphs(mainOf("LABEL A:\n JMPC.gt A, i, 0\n RET"));
    ASSERT_EQ(graphs.build(), TZC_OK);
    const std::string edges = graphs.edges();
    // Numbering has to start over with a rebuild. A counter that ran on would make sets with one
    // bit per block larger each time.
    const uint32_t blockIds = graphs.callGraph.nextBlockId;
    EXPECT_EQ(tzcNUR_DestroyCFG(graphs.shader.get()), TZC_OK);
    EXPECT_FALSE(tzcNUR_IsCFGBuilt(graphs.shader.get()));
    ASSERT_EQ(tzcNUR_BuildCFG(graphs.mm(), graphs.shader.get()), TZC_OK);
    EXPECT_EQ(graphs.edges(), edges);
    EXPECT_EQ(graphs.callGraph.nextBlockId, blockIds);
    checkEverything(graphs);
}

// Blocks that came later have the last numbers, and the functions' numbers no longer run in step.
TEST(Cfg, RelationHoldsBlocksThatCameLater) {
    FlowGraphs graphs(mainOf("LABEL A:\n NOP\n CALL @f\n JMPC.gt A, i, 0\n RET") +
                      "function @f(void)() {\n LABEL A:\n NOP\n JMPC.gt A, i, 0\n RET\n }\n");
    ASSERT_EQ(graphs.build(), TZC_OK);
    for (const char* name : {"main", "f", "main"}) {
        TZC_CFG* cfg = graphs.cfg(name);
        TZC_BASIC_BLOCK* added;
        // Going from main to f and back to main mixes the numbers: a later block of main comes
        // after one of f, so a function's blocks no longer have numbers in one run.
        ASSERT_EQ(tzcCFG_InsertNewBBAfter(graphs.block("A", name), NUR_OP_NOP, &added), TZC_OK);
        ASSERT_EQ(tzcCFG_AddEdge(cfg, graphs.block("A", name), added, TZC_EDGE_ALWAYS), TZC_OK);
        ASSERT_EQ(tzcCFG_AddEdge(cfg, added, tzc::exitBlock(cfg), TZC_EDGE_ALWAYS), TZC_OK);
    }
    ASSERT_EQ(tzcNUR_BuildBBReachRelation(graphs.shader.get()), TZC_OK);
    EXPECT_THAT(checkReachability(graphs.shader.get()), IsEmpty());
}

TEST(Cfg, OrdersAreForgotten) {
    FlowGraphs graphs(mainOf("JMPC.gt A, i, 0\n CALL @f\n LABEL A:\n RET") +
                      "function @f(void)() {\n RET\n }\n");
    ASSERT_EQ(graphs.build(), TZC_OK);
    for (const char* name : {"main", "f"}) {
        uint32_t number = 0;
        for (TZC_BASIC_BLOCK* block : tzc::blocksOf(graphs.cfg(name))) {
            // Any number other than kNoDfsNumber would do; it makes the reset visible.
            block->preOrder = block->postOrder = number++;
        }
    }
    EXPECT_EQ(tzcNUR_ResetBBDfsOrders(graphs.shader.get()), TZC_OK);
    for (const char* name : {"main", "f"}) {
        for (const TZC_BASIC_BLOCK* block : tzc::blocksOf(graphs.cfg(name))) {
            EXPECT_EQ(std::pair(block->preOrder, block->postOrder),
                      std::pair(tzc::kNoDfsNumber, tzc::kNoDfsNumber));
        }
    }
}

TEST(Cfg, BlocksWaitInAList) {
    FlowGraphs graphs(mainOf("JMPC.gt A, i, 0\n NOP\n LABEL A:\n RET"));
    ASSERT_EQ(graphs.build(), TZC_OK);
    TZC_UNI_LIST list = {};
    // The list links these nodes, so they must stay where they are. A deque does not move its
    // elements when it grows at the end, as a vector would.
    std::deque<TZC_UNI_LIST_DATA_NODE> nodes;
    std::vector<TZC_BASIC_BLOCK*> blocks;
    for (TZC_BASIC_BLOCK* block : tzc::blocksOf(graphs.cfg())) {
        blocks.push_back(block);
        tzcBB_PushWorkList(&list, &nodes.emplace_back(), block);
    }
    ASSERT_GT(blocks.size(), 2u);
    for (TZC_BASIC_BLOCK* block : blocks) {
        EXPECT_TRUE(block->isInWorkList);
        // Blocks come out in the order they went in, and popping clears the mark that pushing has
        // set. An empty list gives null.
        EXPECT_EQ(tzcBB_PopWorkList(&list), block);
        EXPECT_FALSE(block->isInWorkList);
    }
    EXPECT_EQ(tzcBB_PopWorkList(&list), nullptr);
}

TEST(Cfg, ABlockGoesWithItsEdges) {
    for (const uint32_t isCodeDeleted : {0, 1}) {
        FlowGraphs graphs(mainOf("JMPC.gt A, i, 0\n NOP\n CALL @f\n LABEL A:\n RET") +
                          "function @f(void)() {\n RET\n }\n");
        ASSERT_EQ(graphs.build(), TZC_OK);
        EXPECT_EQ(graphs.edges(), "0-2 2-3f 2-5t 3-4 4-5 5-1");
        TZC_BASIC_BLOCK* call = tzcCFG_GetPrevBBByInstOrder(graphs.block("A"));
        // Fetched now, as the block is not to be read once it is removed.
        NUR_Inst* inst = call->first;
        // Block 4 takes 3-4 and 4-5 with it, and the gap is not bridged: 3 is left without a
        // successor. The five instructions stay five, or become four if the code goes too.
        EXPECT_EQ(tzcCFG_RemoveBasicBlock(graphs.cfg(), call, isCodeDeleted), TZC_OK);
        EXPECT_EQ(graphs.edges(), "0-2 2-3f 2-5t 5-1");
        EXPECT_EQ(tzcBILST_GetNodeCount(&graphs.function("main")->insts), 5u - isCodeDeleted);
        if (!isCodeDeleted) {
            // Looked at just when the code was kept; otherwise the instruction is gone.
            EXPECT_FALSE(inst->inBlock);
        }
    }
}

TEST(Cfg, IsRightForRandomJumps) {
    for (uint32_t seed : seeds(300)) {
        const std::string text = randomShader(seed);
        SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + text);
        FlowGraphs graphs(text);
        ASSERT_EQ(graphs.build(), TZC_OK);
        checkEverything(graphs);
        // Failed expectations do not end the test by themselves. Stopping here keeps the report to
        // the first failing seed.
        if (HasFailure()) return;
    }
}

}  // namespace
