/*
 * Edits built flow graphs by retargeting, adding and removing jumps and by inserting or copying
 * blocks, then checks that code and edges still agree. The fixture builds a graph from shader
 * text, finds its blocks by number, and compares the edge list along with a run of the flow
 * checker. RandomEdits applies chains of such edits to random shaders, checking after each one. At
 * the end the graph is built anew from the edited code.
 */
#include <gmock/gmock.h>

#include "analysis/random_flow.h"
#include "bed/nur/flow_checker.h"
#include "bed/seeds.h"

using testing::IsEmpty;
using Block = TZC_BASIC_BLOCK;

namespace {

// Block 0 is the entry, 1 the end, and the code starts at 2. Here 2 is the JMPC alone, 3 is NOP
// and JMP B, 4 is LABEL A and NOP, 5 is LABEL B, NOP and RET. In edge lists t marks the taken
// conditional jump, f the way on to the next block, and no letter an edge without condition.
const char* const kIfElse = "JMPC.gt A, i, 0\n NOP\n JMP B\n LABEL A:\n NOP\n LABEL B:\n NOP\n RET";

class CfgEdit : public testing::Test {
  protected:
    void load(const std::string& code, const std::string& more = "") {
        graphs_ = std::make_unique<FlowGraphs>(mainOf(code) + more);
        ASSERT_EQ(graphs_->build(), TZC_OK);
    }
    Block* at(uint32_t id) const {
        return reinterpret_cast<Block*>(tzcDG_GetNodeById(&graphs_->cfg()->graph, id));
    }
    void expectEdges(const char* edges) const {
        EXPECT_EQ(graphs_->edges(), edges);
        EXPECT_THAT(checkFlow(graphs_->shader.get()), IsEmpty());
    }

    std::unique_ptr<FlowGraphs> graphs_;
};

TEST_F(CfgEdit, AJumpToTheNextBlockBecomesANop) {
    load(kIfElse);
    expectEdges("0-2 2-3f 2-4t 3-5 4-5 5-1");
    // The second argument is where the jump shall go, the third the block to run into; null leaves
    // that way alone. Block 4 stands right behind 3, so no jump is needed.
    EXPECT_EQ(tzcCFG_ChangeBBSuccessors(at(3), at(4), nullptr), TZC_OK);
    EXPECT_EQ(at(3)->last->opcode, NUR_OP_NOP);
    EXPECT_EQ(at(3)->flowKind, TZC_FLOW_ORDINARY);
    expectEdges("0-2 2-3f 2-4t 3-4 4-5 5-1");
}

TEST_F(CfgEdit, AJumpFindsOrMakesTheLabelOfItsTarget) {
    load(kIfElse);
    EXPECT_EQ(tzcCFG_ChangeBBSuccessors(at(2), at(5), nullptr), TZC_OK);
    expectEdges("0-2 2-3f 2-5t 3-5 4-5 5-1");
    // Still LABEL B, NOP and RET: the label was used again, where a second one would make it 4.
    EXPECT_EQ(at(5)->instCount, 3u);
    EXPECT_EQ(tzcCFG_ChangeBBSuccessors(at(3), at(2), nullptr), TZC_OK);
    // Block 2 began with its JMPC, so a label had to be put in front.
    EXPECT_EQ(at(2)->first->opcode, NUR_OP_LABEL);
    expectEdges("0-2 2-3f 2-5t 3-2 4-5 5-1");
    // The end of the function can be jumped to as well.
    EXPECT_EQ(tzcCFG_ChangeBBSuccessors(at(3), at(1), nullptr), TZC_OK);
    expectEdges("0-2 2-3f 2-5t 3-1 4-5 5-1");
}

TEST_F(CfgEdit, AConditionalJumpKeepsItsOtherWay) {
    // Taken or not, the jump reaches block 3, and both ways share one edge marked t. Moving the
    // target to 4 must split it into 2-3f and 2-4t, and moving it back must join them again.
    load("JMPC.gt A, i, 0\n LABEL A:\n NOP\n LABEL B:\n RET");
    expectEdges("0-2 2-3t 3-4 4-1");
    EXPECT_EQ(tzcCFG_ChangeBBSuccessors(at(2), at(4), nullptr), TZC_OK);
    expectEdges("0-2 2-3f 2-4t 3-4 4-1");
    EXPECT_EQ(tzcCFG_ChangeBBSuccessors(at(2), at(3), nullptr), TZC_OK);
    expectEdges("0-2 2-3t 3-4 4-1");
}

TEST_F(CfgEdit, AConditionalJumpCanBeAdded) {
    load(kIfElse);
    NUR_Inst* jump;
    NUR_Function* function = graphs_->function("main");
    // The new JMPC has no target yet and 4-5 is still unconditional. Setting the target below also
    // turns 4-5 into the f edge.
    ASSERT_EQ(NUR_Function_AddInstructionAfter(function, NUR_OP_JMPC, NUR_TYPE_VOID, at(4)->last, 1,
                                               &jump),
              TZC_OK);
    EXPECT_EQ(tzcCFG_ChangeBBSuccessors(at(4), at(2), nullptr), TZC_OK);
    expectEdges("0-2 2-3f 2-4t 3-5 4-5f 4-2t 5-1");
}

TEST_F(CfgEdit, ABlockWithoutItsJumpRunsIntoTheNext) {
    for (const uint32_t toNop : {0, 1}) {
        load("LABEL A:\n JMPC.gt B, i, 0\n JMP A\n LABEL B:\n RET");
        expectEdges("0-2 2-3f 2-4t 3-2 4-1");
        EXPECT_EQ(tzcCFG_RemoveBBEndJmp(at(3), toNop), TZC_OK);  // has no other instruction
        EXPECT_EQ(tzcCFG_RemoveBBEndJmp(at(2), toNop), TZC_OK);
        EXPECT_EQ(at(2)->flowKind, TZC_FLOW_CONDITIONAL);
        // With NOPs, block 3 still has an instruction and 2 runs into it. Without them 3 is empty,
        // so 2 goes on to 4, the next block with code.
        EXPECT_EQ(graphs_->edges(), toNop ? "0-2 2-3 3-4 4-1" : "0-2 2-4 3-4 4-1");
        EXPECT_THAT(checkFlow(graphs_->shader.get()), IsEmpty());
    }
}

TEST_F(CfgEdit, CopiesStandWhereTheyShould) {
    load("CALL @f\n RET", "function @f(void)() {\n RET\n }\n");
    Block* call = at(2);
    Block* first;
    Block* last;
    // The copies get the next free numbers, 4 and 5. Their edges are made by hand below.
    ASSERT_EQ(tzcCFG_CopyBBAfter(call, at(0), &first), TZC_OK);
    ASSERT_EQ(tzcCFG_CopyBBBefore(call, at(1), &last), TZC_OK);
    EXPECT_EQ(tzcCFG_GetNextBBByInstOrder(at(0)), first);
    EXPECT_EQ(tzcCFG_GetNextBBByInstOrder(first), call);
    EXPECT_EQ(tzcCFG_GetPrevBBByInstOrder(at(1)), last);
    EXPECT_EQ(first->flowKind, TZC_FLOW_CALL);
    // The copied calls count as calls.
    EXPECT_EQ(tzcCFG_ChangeBBSuccessors(at(0), nullptr, first), TZC_OK);
    EXPECT_EQ(tzcCFG_AddEdge(graphs_->cfg(), first, call, TZC_EDGE_ALWAYS), TZC_OK);
    EXPECT_EQ(tzcCFG_AddEdge(graphs_->cfg(), last, at(1), TZC_EDGE_ALWAYS), TZC_OK);
    expectEdges("0-4 2-3 3-1 4-2 5-1");
}

TEST_F(CfgEdit, InstructionsAreCopiedIntoABlock) {
    load(kIfElse);
    // Neither the label nor what stands from the jump on.
    EXPECT_EQ(tzcCFG_CopyBBInstsToEnd(at(3), at(5), 1, 1), TZC_OK);
    // Block 3 had NOP and JMP. NOP and RET come from 5 and go in front of the JMP, as the third
    // argument is 1: 2 + 2 = 4.
    EXPECT_EQ(at(3)->instCount, 4u);
    EXPECT_EQ(at(3)->last->opcode, NUR_OP_JMP);
    EXPECT_EQ(tzcCFG_CopyBBInstsToEnd(at(4), at(3), 0, 1), TZC_OK);
    // LABEL A and NOP, plus the NOP, NOP and RET in front of the JMP of 3: 2 + 3 = 5.
    EXPECT_EQ(at(4)->instCount, 5u);
    EXPECT_EQ(at(4)->last->opcode, NUR_OP_RET);
    EXPECT_EQ(tzcCFG_CopyBBInstsToEnd(at(3), at(5), 0, 1), TZC_OK);
    // With 0 as the third argument the copies go behind the JMP.
    EXPECT_NE(at(3)->last->opcode, NUR_OP_JMP);
}

// ---- random edits, each followed by the check

class RandomEdits {
  public:
    RandomEdits(FlowGraphs& graphs, uint32_t seed) : cfg_(graphs.cfg()), random_(seed) {}

    // Returns what it did.
    std::string edit() {
        Block* block = pick();
        Block* other = pick();
        if (!block) return "nothing";
        const std::string names =
            " " + std::to_string(block->node.id) + " " + std::to_string(other->node.id);
        switch (random_() % 4) {
            case 0:
                insertInFrontOf(block);
                return "insert" + names;
            case 1:
                copyBehind(block, other);
                return "copy" + names;
            case 2:
                EXPECT_EQ(tzcCFG_RemoveBBEndJmp(block, random_() % 2), TZC_OK);
                return "remove jump" + names;
            default:
                if (!tzc::isJump(block->last)) return "nothing";
                EXPECT_EQ(tzcCFG_ChangeBBSuccessors(block, other, nullptr), TZC_OK);
                return "retarget" + names;
        }
    }

  private:
    Block* pick() {
        std::vector<Block*> blocks;
        for (Block* block : tzc::blocksOf(cfg_)) {
            const bool isCode = block->flowKind != TZC_FLOW_ENTRY && block != exitBlock(cfg_);
            // Removing a lone jump can leave a block empty. Such blocks are left out, so the edits
            // can read first and last without a check.
            if (isCode && block->first) blocks.push_back(block);
        }
        return blocks.empty() ? nullptr : blocks[random_() % blocks.size()];
    }

    // All ways into the block lead through the new one, as in front of a loop.
    void insertInFrontOf(Block* block) {
        Block* added;
        ASSERT_EQ(tzcCFG_InsertNewBBBefore(block, NUR_OP_NOP, &added), TZC_OK);
        for (auto* edge : tzc::predecessorEdgesOf<TZC_CFG_EDGE>(block)) {
            auto* from = reinterpret_cast<Block*>(edge->edge.neighbour);
            // A block is jumped to through a t edge, or through an unconditional edge from a block
            // that ends in a jump; otherwise the code runs into it. This decides which argument
            // gets the new block.
            const bool isJump = edge->kind == TZC_EDGE_TRUE ||
                                (edge->kind == TZC_EDGE_ALWAYS && from->flowKind == TZC_FLOW_JUMP);
            EXPECT_EQ(
                tzcCFG_ChangeBBSuccessors(from, isJump ? added : nullptr, isJump ? nullptr : added),
                TZC_OK);
        }
        // Comes after the loop: with this edge in place earlier, the new block would be a
        // predecessor too and be led to itself.
        EXPECT_EQ(tzcCFG_AddEdge(cfg_, added, block, TZC_EDGE_ALWAYS), TZC_OK);
    }

    void copyBehind(Block* source, Block* position) {
        Block* copy;
        ASSERT_EQ(tzcCFG_CopyBBAfter(source, position, &copy), TZC_OK);
        const uint32_t end = position->last->opcode;
        if (end != NUR_OP_JMP && end != NUR_OP_RET) {
            EXPECT_EQ(tzcCFG_ChangeBBSuccessors(position, nullptr, copy), TZC_OK);
        }
        Block* next = tzcCFG_GetNextBBByInstOrder(copy);
        Block* target = tzcCFG_GetJmpTargetBB(copy);
        // RET leads to the end of the function wherever the copy stands. JMP has no way to the
        // next block, JMPC has one marked f, and other code an unconditional one.
        if (copy->last->opcode == NUR_OP_RET) next = exitBlock(cfg_);
        if (copy->last->opcode != NUR_OP_JMP) {
            EXPECT_EQ(tzcCFG_AddEdge(cfg_, copy, next, target ? TZC_EDGE_FALSE : TZC_EDGE_ALWAYS),
                      TZC_OK);
        }
        // If the target is also the next block, both calls join the same two blocks, so this
        // result is not tested.
        if (target) {
            (void)tzcCFG_AddEdge(
                cfg_, copy, target,
                copy->last->opcode == NUR_OP_JMP ? TZC_EDGE_ALWAYS : TZC_EDGE_TRUE);
        }
    }

    static Block* exitBlock(const TZC_CFG* cfg) { return tzc::exitBlock(cfg); }

    TZC_CFG* cfg_;
    std::mt19937 random_;
};

TEST_F(CfgEdit, RandomEditsLeaveARightGraph) {
    for (uint32_t seed : seeds(300)) {
        const std::string text = randomShader(seed);
        FlowGraphs graphs(text);
        ASSERT_EQ(graphs.build(), TZC_OK);
        if (!tzc::exitBlock(graphs.cfg())) continue;  // edits could need it
        RandomEdits edits(graphs, seed);
        std::string done;
        for (int i = 0; i < 8; ++i) {
            done += edits.edit() + "\n";
            ASSERT_THAT(checkFlow(graphs.shader.get()), IsEmpty()) << "seed " << seed << "\n"
                                                                   << text << done;
        }
        ASSERT_THAT(checkReachability(graphs.shader.get()), IsEmpty()) << text << done;
        // Building again from the instructions alone shows that the edited code is well formed
        // too, not just the graph kept beside it.
        ASSERT_EQ(tzcNUR_DestroyCFG(graphs.shader.get()), TZC_OK);
        ASSERT_EQ(tzcNUR_BuildCFG(graphs.mm(), graphs.shader.get()), TZC_OK);
        ASSERT_THAT(checkFlow(graphs.shader.get()), IsEmpty()) << text << done;
    }
}

}  // namespace
