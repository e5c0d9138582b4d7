// Instructions and operands: making them, taking them out again, and what hangs on them.
#include "tzc/nur/function.h"

#include <gmock/gmock.h>

#include <cstring>
#include <vector>

#include "hep_test.h"
#include "nur/code/questions.h"
#include "tzc/nur/create.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/shader.h"

namespace {

class FunctionTest : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_EQ(NUR_Shader_Construct(nullptr, NUR_SHADER_FRAGMENT, &shader_), 0u);
        ASSERT_EQ(NUR_Shader_AddFunction(&shader_, 0, "main", NUR_TYPE_VOID, &main_), 0u);
    }
    void TearDown() override { (void)NUR_Shader_Destroy(&shader_); }

    NUR_Inst* add(uint32_t opcode, uint32_t typeId = NUR_TYPE_FLOAT) {
        NUR_Inst* inst;
        EXPECT_EQ(NUR_Function_AddInstruction(main_, opcode, typeId, &inst), 0u);
        return inst;
    }
    NUR_Operand* newOperand() {
        NUR_Operand* operand;
        EXPECT_EQ(NUR_Function_NewOperand(main_, &operand), 0u);
        return operand;
    }
    NUR_Label* addLabel() {
        uint32_t id;
        EXPECT_EQ(NUR_Function_AddLabel(main_, nullptr, &id), 0u);
        auto* label = static_cast<NUR_Label*>(NUR_GetSymFromId(&main_->labelTable, id));
        NUR_Inst* inst = add(NUR_OP_LABEL);
        NUR_Operand_SetLabel(inst->dest, label);
        label->definition = inst;
        return label;
    }
    NUR_Inst* addJump(NUR_Label* label) {
        NUR_Inst* jump = add(NUR_OP_JMP);
        NUR_Operand_SetLabel(jump->dest, label);
        return jump;
    }

    NUR_Shader shader_{};
    NUR_Function* main_ = nullptr;
};

TEST_F(FunctionTest, RecycledInstructionIsLikeAFreshOne) {
    NUR_Inst* old = add(NUR_OP_MAD);
    NUR_Inst fresh = *old;
    old->control |= ~7u << 8;
    old->flagA = old->flagB = 1;
    old->sourceLocation = 77;
    ASSERT_EQ(NUR_Inst_AllocMCInsts(old, &shader_, 2, 5, 1), 0u);
    EXPECT_EQ(NUR_Function_DeleteInstruction(main_, old), TZC_OK);

    NUR_Inst* recycled = add(NUR_OP_MAD);
    ASSERT_EQ(recycled, old);
    fresh.id = recycled->id;  // never given twice
    fresh.dest = recycled->dest;
    std::memcpy(fresh.src, recycled->src, sizeof fresh.src);
    EXPECT_EQ(std::memcmp(&fresh, recycled, sizeof fresh), 0);
}

// As after a failure halfway, or after it was taken out for another place.
TEST_F(FunctionTest, InstructionInNoListCanBeDeleted) {
    NUR_Inst* kept = add(NUR_OP_NOP);
    NUR_Inst* inst;
    ASSERT_EQ(NUR_Function_NewInstruction(main_, NUR_OP_MOV, NUR_TYPE_FLOAT, &inst), 0u);
    EXPECT_EQ(NUR_Function_DeleteInstruction(main_, inst), TZC_OK);
    inst = add(NUR_OP_MOV);
    EXPECT_EQ(NUR_Function_RemoveInstruction(main_, inst), TZC_OK);
    EXPECT_EQ(NUR_Function_DeleteInstruction(main_, inst), TZC_OK);
    EXPECT_EQ(NUR_Function_DeleteInstruction(main_, add(NUR_OP_LABEL)), TZC_OK);  // of no label
    EXPECT_EQ(tzcBILST_GetNodeCount(&main_->insts), 1u);
    EXPECT_EQ(tzc::firstInst(main_), kept);
    EXPECT_EQ(tzc::lastInst(main_), kept);
}

// Ids have 20 bits: an operand beyond them would be taken for another one.
TEST_F(FunctionTest, OperandsRunOut) {
    NUR_Operand* operand;
    for (uint32_t i = 0; i < 1 << 20; ++i) {
        ASSERT_EQ(NUR_Function_NewOperand(main_, &operand), 0u);
    }
    NUR_Operand* last = operand;
    hepTestCaptureConsole();
    EXPECT_EQ(NUR_Function_NewOperand(main_, &operand), uint32_t{TZC_ERR_OUT_OF_MEMORY});
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("'main' is too long"));
    EXPECT_EQ(operand, nullptr);
    (void)NUR_Function_FreeOperand(main_, last);
    EXPECT_EQ(NUR_Function_NewOperand(main_, &operand), 0u);
    EXPECT_EQ(operand, last);
}

TEST_F(FunctionTest, OperandsOfDroppedSourcesAreReused) {
    NUR_Inst* inst = add(NUR_OP_MAD);
    NUR_Operand* dropped = inst->src[2];
    const uint32_t id = dropped->id;
    NUR_Inst_SetSrcNum(inst, 1);
    EXPECT_EQ(dropped->kind, NUR_OPND_UNUSED);
    EXPECT_EQ(inst->src[1], nullptr);
    (void)NUR_Function_FreeOperand(main_, dropped);  // again: no effect
    NUR_Operand* next = newOperand();
    EXPECT_EQ(next, dropped);
    EXPECT_EQ(next->id, id);
    EXPECT_NE(newOperand(), dropped);

    // putting back what is there releases nothing
    NUR_Inst_SetSource(inst, 0, inst->src[0]);
    NUR_Inst_SetDest(inst, inst->dest);
    EXPECT_EQ(inst->src[0]->kind, NUR_OPND_UNDEF);
    EXPECT_EQ(inst->dest->kind, NUR_OPND_UNDEF);
    NUR_Operand *old = inst->dest, *other = newOperand();
    NUR_Inst_SetDest(inst, other);
    EXPECT_EQ(inst->dest, other);
    EXPECT_EQ(old->kind, NUR_OPND_UNUSED);

    inst = add(NUR_OP_MAD);
    for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(NUR_Inst_GetSourceIndex(inst, inst->src[i]), i);
    EXPECT_EQ(NUR_Inst_GetSourceIndex(inst, nullptr), 3u) << "the first that is free";
    EXPECT_EQ(NUR_Inst_GetSourceIndex(inst, other), uint32_t{NUR_MAX_SOURCES});
}

TEST_F(FunctionTest, LabelsKnowTheirJumps) {
    NUR_Label* label = addLabel();
    NUR_Inst* a = addJump(label);
    NUR_Inst* b = addJump(label);
    NUR_Inst* c = addJump(label);
    ASSERT_EQ(NUR_Function_BuildLabelReferrers(main_), 0u);
    EXPECT_EQ(NUR_Link_Count(label->referrers), 3u);

    EXPECT_EQ(NUR_Function_MoveInstructionBefore(main_, a, c), TZC_OK);
    EXPECT_TRUE(NUR_Link_Contains(label->referrers, c));
    EXPECT_EQ(c->next, a);

    EXPECT_EQ(NUR_Function_ChangeInstToNop(main_, b), TZC_OK);
    EXPECT_FALSE(NUR_Link_Contains(label->referrers, b));
    EXPECT_EQ(b->opcode, NUR_OP_NOP);
    EXPECT_EQ(b->dest, nullptr);
    EXPECT_EQ(NUR_Function_DeleteInstruction(main_, a), TZC_OK);
    EXPECT_EQ(NUR_Link_Count(label->referrers), 1u);

    EXPECT_EQ(NUR_Function_DeleteInstruction(main_, label->definition), TZC_OK);
    EXPECT_EQ(label->referrers, nullptr);
    EXPECT_EQ(label->symbolId, NUR_NONE);
    (void)NUR_Function_DeleteInstruction(main_, c);  // its label is gone
    EXPECT_EQ(tzc::firstInst(main_), b);
}

TEST_F(FunctionTest, ALabelOutlivesItsFormerPlace) {
    NUR_Label* label = addLabel();
    NUR_Inst* former = label->definition;
    NUR_Inst* jump = addJump(label);
    ASSERT_EQ(NUR_Function_BuildLabelReferrers(main_), 0u);
    NUR_Inst* place = add(NUR_OP_LABEL);
    NUR_Operand_SetLabel(place->dest, label);
    label->definition = place;
    EXPECT_EQ(NUR_Function_DeleteInstruction(main_, former), TZC_OK);
    EXPECT_EQ(NUR_Inst_GetBranchTargetInst(jump), place);
    EXPECT_TRUE(NUR_Link_Contains(label->referrers, jump));
}

TEST_F(FunctionTest, JumpsAreListedInTheirOrder) {
    NUR_Label* labels[] = {addLabel(), addLabel()};
    NUR_Inst* jumps[6];
    for (uint32_t i = 0; i < 6; ++i) jumps[i] = addJump(labels[i % 2]);
    NUR_Link* first;
    ASSERT_EQ(NUR_Function_NewLink(main_, &first), 0u);
    first->reference = jumps[5];
    NUR_Link_AddLink(&labels[0]->referrers, first);
    ASSERT_EQ(NUR_Function_BuildLabelReferrers(main_), 0u);
    const auto listOf = [](const NUR_Label* label) {
        std::vector<void*> listed;
        for (const NUR_Link* cell = label->referrers; cell; cell = cell->next) {
            listed.push_back(cell->reference);
        }
        return listed;
    };
    EXPECT_EQ(listOf(labels[0]), (std::vector<void*>{jumps[5], jumps[0], jumps[2], jumps[4]}));
    EXPECT_EQ(listOf(labels[1]), (std::vector<void*>{jumps[1], jumps[3], jumps[5]}));
}

// An intrinsic call whose second argument is the modifiers of a texture load, and a phi.
TEST_F(FunctionTest, FullDuplicateSharesNothing) {
    NUR_Parameters* args;
    ASSERT_EQ(NUR_Function_NewParameters(main_, 2, &args), 0u);
    NUR_Operand* bias = newOperand();
    NUR_Operand_SetImmediateFloat(bias, 0.5f);
    NUR_Operand_SetImmediateInt(args->args[0], 3);
    NUR_Operand_SetTexldBias(args->args[1], bias);
    NUR_Operand* list = newOperand();
    NUR_Operand_SetParameters(list, args);

    NUR_Operand* copy;
    ASSERT_EQ(NUR_Function_DupFullOperand(main_, list, &copy), 0u);
    NUR_Operand* copiedBias = copy->parameters->args[1]->texld[NUR_TEXLD_BIAS];
    ASSERT_NE(copiedBias, bias);
    EXPECT_EQ(copiedBias->immediateFloat, 0.5f);
    EXPECT_NE(copiedBias->id, bias->id);
    copiedBias->immediateFloat = 9;
    copy->parameters->args[0]->immediate = 9;
    EXPECT_EQ(bias->immediateFloat, 0.5f);
    EXPECT_EQ(args->args[0]->immediate, 3u);

    NUR_Inst* phi = add(NUR_OP_PHI);
    ASSERT_EQ(NUR_Function_AddPhiOperandArrayForInst(main_, phi, 2), 0u);
    for (NUR_PhiOperand& entry : tzc::operandsOf(phi->src[0]->phi)) entry.value = newOperand();
    ASSERT_EQ(NUR_Function_DupFullOperand(main_, phi->src[0], &copy), 0u);
    NUR_Operand* value = copy->phi->operands[1].value;
    EXPECT_EQ(NUR_Function_DeleteInstruction(main_, phi), TZC_OK);
    EXPECT_EQ(value->kind, NUR_OPND_UNDEF);
    (void)NUR_Function_FreeOperand(main_, copy);
    EXPECT_EQ(value->kind, NUR_OPND_UNUSED);
}

// a[i][j]->field, of which each part is an operand of its own.
TEST_F(FunctionTest, FullDuplicateOfAnAccess) {
    NUR_Operand* parts[] = {newOperand(), newOperand(), newOperand()};
    for (int i = 0; i < 3; ++i) NUR_Operand_SetImmediateInt(parts[i], 10 + i);
    NUR_OperandLink second = {parts[2], nullptr}, first = {parts[1], &second};
    NUR_Operand* element = newOperand();
    NUR_Operand_SetArray(element, parts[0], &first);
    NUR_Operand* field = newOperand();
    NUR_Operand_SetFieldAccess(field, element, 7);

    NUR_Operand* copy;
    ASSERT_EQ(NUR_Function_DupFullOperand(main_, field, &copy), 0u);
    EXPECT_EQ(copy->kind, NUR_OPND_FIELD);
    EXPECT_EQ(copy->fieldId, 7u);
    NUR_Operand* copiedElement = copy->base;
    ASSERT_NE(copiedElement, element);
    const NUR_OperandLink* indices = copiedElement->indexList;
    ASSERT_TRUE(indices && indices->next && !indices->next->next);
    NUR_Operand* copiedParts[] = {copiedElement->base, indices->operand, indices->next->operand};
    for (uint32_t i = 0; i < 3; ++i) {
        EXPECT_NE(copiedParts[i], parts[i]);
        EXPECT_EQ(copiedParts[i]->immediate, 10 + i);
    }
    EXPECT_EQ(element->indexList, &first);

    EXPECT_EQ(NUR_Function_FreeOperandList(main_, copiedElement->indexList), TZC_OK);
    for (uint32_t i = 0; i < 3; ++i) {
        EXPECT_EQ(copiedParts[i]->kind == NUR_OPND_UNUSED, i > 0);
        EXPECT_EQ(parts[i]->kind, NUR_OPND_IMMEDIATE);
    }
}

TEST_F(FunctionTest, IteratorsOpenWhatTheModeSays) {
    NUR_Inst* inst = add(NUR_OP_TEXLD);
    NUR_Inst_SetSrcNum(inst, 4);
    inst->src[3] = newOperand();
    for (uint32_t i : {0, 1, 3}) NUR_Operand_SetImmediateInt(inst->src[i], static_cast<int>(i));
    NUR_Operand* bias = newOperand();
    NUR_Operand* offset = newOperand();
    NUR_Operand_SetTexldBias(inst->src[2], bias);
    NUR_Operand_SetTexldOffset(inst->src[2], offset);

    const auto walk = [inst](uint32_t mode) {
        NUR_OperandIterator it;
        NUR_OperandIterator_Init(inst, &it, mode, 1);
        std::vector<NUR_Operand*> visited;
        for (auto* o = NUR_OperandIterator_First(&it); o; o = NUR_OperandIterator_Next(&it)) {
            visited.push_back(o);
            EXPECT_EQ(it.isDest, o == inst->dest);
        }
        if (mode == NUR_ITERATE_ALL) {
            std::vector<NUR_Operand*> all = {inst->dest};
            for (NUR_Operand* source : tzc::AllSources(inst)) all.push_back(source);
            EXPECT_EQ(all, visited);
        }
        return visited;
    };
    NUR_Operand** src = inst->src;
    using Operands = std::vector<NUR_Operand*>;
    EXPECT_EQ(walk(NUR_ITERATE_ALL), (Operands{inst->dest, src[0], src[1], bias, offset, src[3]}));
    EXPECT_EQ(walk(0), (Operands{inst->dest, src[0], src[1], src[2], src[3]}));
    NUR_Parameters* args;
    ASSERT_EQ(NUR_Function_NewParameters(main_, 2, &args), 0u);
    NUR_Operand_SetParameters(src[3], args);
    EXPECT_EQ(walk(NUR_ITERATE_ALL),
              (Operands{inst->dest, src[0], src[1], bias, offset, args->args[0], args->args[1]}));
    src[1]->kind = NUR_OPND_UNDEF;
    EXPECT_EQ(walk(0), (Operands{inst->dest, src[0], src[2], src[3]}));

    NUR_OperandLink second = {newOperand(), nullptr}, first = {newOperand(), &second};
    NUR_Operand* base = newOperand();
    NUR_Operand_SetArray(src[1], base, &first);
    EXPECT_EQ(walk(NUR_ITERATE_ARRAYS),
              (Operands{inst->dest, src[0], base, first.operand, second.operand, src[2], src[3]}));
    EXPECT_EQ(walk(0), (Operands{inst->dest, src[0], src[1], src[2], src[3]}));
    EXPECT_EQ(walk(NUR_ITERATE_ALL),
              (Operands{inst->dest, src[0], base, first.operand, second.operand, bias, offset,
                        args->args[0], args->args[1]}));
}

}  // namespace
