#include <gmock/gmock.h>

#include "analysis/dominators.h"
#include "analysis/flow_graphs.h"
#include "analysis/random_flow.h"
#include "bed/nur/flow_checker.h"
#include "bed/seeds.h"

using testing::IsEmpty;

namespace {

void checkEverything(FlowGraphs& graphs) {
    NUR_Shader* shader = graphs.shader.get();
    EXPECT_THAT(checkFlow(shader), IsEmpty());
    EXPECT_THAT(checkReachability(shader), IsEmpty());
    for (const auto build : {tzcNUR_BuildDomTree, tzcNUR_BuildPostDomTree, tzcNUR_BuildDomFrontier,
                             tzcNUR_BuildPostDomFrontier}) {
        EXPECT_EQ(build(shader), TZC_OK);
    }
    EXPECT_THAT(checkDominators(shader), IsEmpty());
}

struct Shape {
    const char* name;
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
    EXPECT_EQ(graphs.function("main")->callNode->callSites.count, 1u);
    EXPECT_EQ(tzcBILST_GetNodeCount(&graphs.function("main")->insts), 4u);
}

TEST(Cfg, RefusesAJumpToNowhere) {
    FlowGraphs graphs(mainOf("LABEL A:\n JMP A\n NOP"));
    NUR_Inst* label = tzc::firstInst(graphs.function("main"));
    label->dest->label->definition = nullptr;
    EXPECT_EQ(graphs.build(), TZC_ERR_INVALID_DATA);
    EXPECT_FALSE(tzcNUR_IsCFGBuilt(graphs.shader.get()));
    EXPECT_EQ(tzcBILST_GetNodeCount(&graphs.function("main")->insts), 3u);
    label->dest->label->definition = label;
}

TEST(Cfg, CanBeBuiltAgain) {
    FlowGraphs graphs(mainOf("LABEL A:\n JMPC.gt A, i, 0\n RET"));
    ASSERT_EQ(graphs.build(), TZC_OK);
    const std::string edges = graphs.edges();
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
        ASSERT_EQ(tzcCFG_InsertNewBBAfter(graphs.block("A", name), NUR_OP_NOP, &added), TZC_OK);
        ASSERT_EQ(tzcCFG_AddEdge(cfg, graphs.block("A", name), added, TZC_EDGE_ALWAYS), TZC_OK);
        ASSERT_EQ(tzcCFG_AddEdge(cfg, added, tzc::exitBlock(cfg), TZC_EDGE_ALWAYS), TZC_OK);
    }
    ASSERT_EQ(tzcNUR_BuildBBReachRelation(graphs.shader.get()), TZC_OK);
    EXPECT_THAT(checkReachability(graphs.shader.get()), IsEmpty());
}

TEST(Cfg, IsRightForRandomJumps) {
    for (uint32_t seed : seeds(300)) {
        const std::string text = randomShader(seed);
        SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + text);
        FlowGraphs graphs(text);
        ASSERT_EQ(graphs.build(), TZC_OK);
        checkEverything(graphs);
        if (HasFailure()) return;
    }
}

}  // namespace
