// Editing the instructions of functions that have a control-flow graph: the blocks' bounds and
// counts, the jump lists of the labels and the owners of the operands stay right.
#include <gmock/gmock.h>

#include <cstring>
#include <set>

#include "analysis/random_flow.h"
#include "bed/nur/checker.h"
#include "bed/seeds.h"
#include "nur/code/opcode_table.h"
#include "nur/code/open_swizzle.h"
#include "tzc/nur/api.h"

using testing::IsEmpty;
using Block = TZC_BASIC_BLOCK;

namespace {

// Whether every block's instructions are the run that its bounds and its count say.
testing::AssertionResult blocksMatch(const NUR_Function* function) {
    std::set<const Block*> seen;
    size_t inBlocks = 0;
    const Block* current = nullptr;
    uint32_t count = 0;
    for (const NUR_Inst* inst : tzc::instsOf(function)) {
        if (!inst->inBlock) return testing::AssertionFailure() << inst->id << " is in no block";
        if (inst->block != current) {
            current = inst->block;
            count = 0;
            if (!seen.insert(current).second || current->first != inst) {
                return testing::AssertionFailure() << "block " << current->node.id << " begins at "
                                                   << inst->id << " for the list";
            }
        }
        ++count;
        ++inBlocks;
        if (current->last == inst && current->instCount != count) {
            return testing::AssertionFailure() << "block " << current->node.id << " counts "
                                               << current->instCount << ", not " << count;
        }
        if (current->last != inst && (!inst->next || inst->next->block != current)) {
            return testing::AssertionFailure()
                   << "block " << current->node.id << " ends at " << inst->id << " for the list";
        }
    }
    for (const Block* block : tzc::blocksOf(tzc::cfgOf(function))) {
        const bool isEmpty = !block->first && !block->last && !block->instCount;
        if (isEmpty == (seen.count(block) != 0)) {
            return testing::AssertionFailure()
                   << "block " << block->node.id << " is " << (isEmpty ? "" : "not ") << "empty";
        }
    }
    return testing::AssertionSuccess();
}

class RandomEditor {
  public:
    RandomEditor(NUR_Function* function, uint32_t seed) : function_(function), random_(seed) {}

    // Returns what it did.
    std::string edit() {
        NUR_Inst* inst = pick();
        NUR_Inst* other = pick();
        const std::string names = " " + std::to_string(inst->id) + " " + std::to_string(other->id);
        NUR_Inst* added = nullptr;
        switch (random_() % 11) {
            case 0:
                EXPECT_EQ(NUR_Function_AddInstruction(function_, opcode(), kType, &added), TZC_OK);
                fill(added);
                return "append";
            case 1:
                EXPECT_EQ(NUR_Function_PrependInstruction(function_, opcode(), kType, &added),
                          TZC_OK);
                fill(added);
                return "prepend";
            case 2:
                EXPECT_EQ(
                    NUR_Function_AddInstructionBefore(function_, opcode(), kType, inst, 1, &added),
                    TZC_OK);
                fill(added);
                return "add before" + names;
            case 3:
                EXPECT_EQ(
                    NUR_Function_AddInstructionAfter(function_, opcode(), kType, inst, 1, &added),
                    TZC_OK);
                fill(added);
                return "add after" + names;
            case 4:
                EXPECT_EQ(
                    NUR_Function_AddCopiedInstructionBefore(function_, other, inst, 1, &added),
                    TZC_OK);
                return "copy before" + names;
            case 5:
                EXPECT_EQ(NUR_Function_AddCopiedInstructionAfter(function_, other, inst, 1, &added),
                          TZC_OK);
                return "copy after" + names;
            case 6:
                return takeOut(inst, "move", names, [&](uint32_t* emptied) {
                    return NUR_Function_MoveInstructionBeforeCheckBB(function_, other, inst,
                                                                     emptied);
                });
            case 7:
                if (isNeeded(inst)) return "nothing";
                return takeOut(inst, "delete", names, [&](uint32_t* emptied) {
                    return NUR_Function_DeleteInstructionCheckBB(function_, inst, emptied);
                });
            case 8:
                if (isNeeded(inst)) return "nothing";
                return takeOut(inst, "remove and delete", names, [&](uint32_t* emptied) {
                    EXPECT_EQ(NUR_Function_RemoveInstructionCheckBB(function_, inst, emptied),
                              TZC_OK);
                    return NUR_Function_DeleteInstruction(function_, inst);
                });
            case 9:
                if (isNeeded(inst)) return "nothing";
                EXPECT_EQ(NUR_Function_ChangeInstToNop(function_, inst), TZC_OK);
                return "to nop" + names;
            default:
                if (!tzc::jumpTarget(inst)) return "nothing";
                EXPECT_EQ(NUR_Inst_ChangeJmpTarget(inst, other), TZC_OK);
                return "retarget" + names;
        }
    }

  private:
    static constexpr uint32_t kType = NUR_TYPE_FLOAT_X4;

    NUR_Inst* pick() {
        if (!tzc::firstInst(function_)) {
            NUR_Inst* inst;
            EXPECT_EQ(NUR_Function_AddInstruction(function_, NUR_OP_NOP, kType, &inst), TZC_OK);
        }
        uint32_t steps = random_() % tzcBILST_GetNodeCount(&function_->insts);
        NUR_Inst* inst = tzc::firstInst(function_);
        while (steps--) inst = inst->next;
        return inst;
    }

    uint32_t opcode() {
        const uint32_t opcodes[] = {NUR_OP_NOP, NUR_OP_MOV, NUR_OP_MAD, NUR_OP_TEXLD,
                                    NUR_OP_INTRINSIC};
        return opcodes[random_() % std::size(opcodes)];
    }

    // A label that jumps lead to has to stay.
    static bool isNeeded(const NUR_Inst* inst) {
        return inst->opcode == NUR_OP_LABEL && inst->dest->label->referrers;
    }

    template <class Step>
    std::string takeOut(const NUR_Inst* inst, const char* what, const std::string& names,
                        Step step) {
        const Block* block = inst->block;
        uint32_t emptied = 0;
        EXPECT_EQ(step(&emptied), TZC_OK);
        EXPECT_EQ(emptied, block->instCount == 0);
        return what + names;
    }

    NUR_Operand* newOperand() {
        NUR_Operand* operand;
        EXPECT_EQ(NUR_Function_NewOperand(function_, &operand), TZC_OK);
        return operand;
    }

    // Checks that nothing is left of what the record and its operands were before, then leaves as
    // much as possible in them.
    void fill(NUR_Inst* inst) {
        NUR_Inst fresh = {};
        fresh.links = inst->links;
        fresh.function = inst->function;
        fresh.sourceLocation = inst->sourceLocation;
        fresh.opcode = inst->opcode;
        fresh.id = inst->id;
        fresh.typeId = kType;
        fresh.inBlock = 1;
        fresh.srcCount = tzc::opcodeInfo(inst->opcode).sourceCount;
        fresh.tie = fresh.machineCodeIndex = UINT32_MAX;
        fresh.dest = inst->dest;
        std::copy_n(inst->src, fresh.srcCount, fresh.src);
        EXPECT_EQ(std::memcmp(inst, &fresh, sizeof fresh), 0);
        if (inst->dest) expectFresh(inst->dest, true);
        for (const NUR_Operand* source : tzc::sourcesOf(inst)) expectFresh(source, false);

        inst->isHoisted = inst->isEndOfBlock = inst->isKept = inst->flagA = 1;
        inst->threadMode = NUR_THREAD_T1;
        for (NUR_Operand* source : tzc::sourcesOf(inst)) NUR_Operand_SetImmediateInt(source, 7);
        if (inst->opcode == NUR_OP_TEXLD) {
            NUR_Operand_SetTexldGradient(inst->src[2], newOperand(), newOperand());
        } else if (inst->opcode == NUR_OP_INTRINSIC) {
            NUR_Parameters* args;
            ASSERT_EQ(NUR_Function_NewParameters(function_, 2, &args), TZC_OK);
            NUR_Operand_SetTexldLod(args->args[1], newOperand());
            NUR_Operand_SetIntrinsic(inst->src[0], 1);
            NUR_Operand_SetParameters(inst->src[1], args);
        }
    }

    static void expectFresh(const NUR_Operand* operand, bool isDest) {
        NUR_Operand fresh = {};
        fresh.kind = NUR_OPND_UNDEF;
        fresh.id = operand->id;
        fresh.isDest = isDest;
        fresh.spareBits = tzc::kOpenSwizzle;
        EXPECT_EQ(std::memcmp(operand, &fresh, sizeof fresh), 0);
    }

    NUR_Function* function_;
    std::mt19937 random_;
};

TEST(FunctionWithFlow, RandomEditsKeepEverythingInPlace) {
    for (uint32_t seed : seeds(300)) {
        const std::string text = randomShader(seed);
        FlowGraphs graphs(text);
        ASSERT_EQ(graphs.build(), TZC_OK);
        NUR_Function* function = graphs.function("main");
        RandomEditor editor(function, seed);
        std::string done;
        for (int i = 0; i < 60; ++i) {
            done += editor.edit() + "\n";
            ASSERT_TRUE(blocksMatch(function)) << "seed " << seed << "\n" << text << done;
        }
        // The edges are as old as the graph, so it goes before the rest is checked.
        ASSERT_EQ(tzcNUR_DestroyCFG(graphs.shader.get()), TZC_OK);
        (void)tzcNUR_DestroyCallGraph(&graphs.callGraph);
        ASSERT_THAT(checkShader(graphs.shader.get()), IsEmpty()) << "seed " << seed << "\n"
                                                                 << text << done;
    }
}

TEST(FunctionWithFlow, WithoutKeepBlockTheBlockStaysAsItIs) {
    FlowGraphs graphs(mainOf("NOP\n RET"));
    ASSERT_EQ(graphs.build(), TZC_OK);
    NUR_Function* function = graphs.function("main");
    NUR_Inst* last = tzc::lastInst(function);
    const Block* block = last->block;
    NUR_Inst* inst;
    ASSERT_EQ(NUR_Function_AddInstructionAfter(function, NUR_OP_NOP, NUR_TYPE_VOID, last, 0, &inst),
              TZC_OK);
    EXPECT_FALSE(inst->inBlock);
    EXPECT_EQ(inst->function, function);
    EXPECT_EQ(block->last, last);
    EXPECT_EQ(block->instCount, 2u);

    // To a place in no block, and back.
    NUR_Inst* first = tzc::firstInst(function);
    uint32_t emptied = 0;
    EXPECT_EQ(NUR_Function_MoveInstructionBeforeCheckBB(function, inst, first, &emptied), TZC_OK);
    EXPECT_FALSE(first->inBlock);
    EXPECT_EQ(block->first, last);
    EXPECT_EQ(emptied, 0u);
    EXPECT_EQ(NUR_Function_MoveInstructionBefore(function, last, first), TZC_OK);
    EXPECT_EQ(block->first, first);
    EXPECT_EQ(block->instCount, 2u);
}

}  // namespace
