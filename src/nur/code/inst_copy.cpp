// Copies of instructions, and jumps that go elsewhere.
#include "nur/code/labels.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// A copy of `from` with contents of its own takes the place of what the slot holds.
TZC_ERR copySlot(NUR_Function* function, NUR_Operand*& slot, const NUR_Operand* from) {
    constexpr uint32_t kHasContents = 1 << NUR_OPND_PARAMETERS | 1 << NUR_OPND_TEXLD |
                                      1 << NUR_OPND_ARRAY | 1 << NUR_OPND_FIELD | 1 << NUR_OPND_PHI;
    if (slot && slot->kind == NUR_OPND_UNDEF && from && !(kHasContents >> from->kind & 1)) {
        NUR_Operand_Copy(slot, from);
        return TZC_OK;
    }
    NUR_Operand* copy = nullptr;
    if (from) {
        TZC_TRY(NUR_Function_DupFullOperand(function, from, &copy));
    }
    (void)NUR_Function_FreeOperand(function, slot);
    slot = copy;
    return TZC_OK;
}

// The copy stands in the block, or next to it.
void joinBlock(NUR_Inst* inst, TZC_BASIC_BLOCK* block) {
    inst->block = block;
    inst->inBlock = 1;
    ++block->instCount;
    if (inst->next == block->first) block->first = inst;
    if (inst->prev == block->last) block->last = inst;
}

// The label right in front of an instruction, by which jumps reach it; null when there is none.
NUR_Inst* labelBefore(NUR_Inst* inst) {
    NUR_Inst* before = inst->prev;
    const bool isSameBlock = before && before->inBlock == inst->inBlock &&
                             (!inst->inBlock || before->block == inst->block);
    return isSameBlock && before->opcode == NUR_OP_LABEL ? before : nullptr;
}

// Makes the new instruction a copy. What could not be completed does not stay in the function.
TZC_ERR fill(NUR_Function* function, TZC_ERR err, NUR_Inst* copy, const NUR_Inst* from,
             NUR_Inst** outInst) {
    if (!err) err = NUR_Inst_Copy(copy, from, /*keepBlock=*/0);
    if (err && copy) {
        (void)NUR_Function_DeleteInstruction(function, copy);
        copy = nullptr;
    }
    if (outInst) *outInst = copy;
    return err;
}

}  // namespace

// Whoever made `to` gave it the opcode and type of `from`.
TZC_ERR NUR_Inst_Copy(NUR_Inst* to, const NUR_Inst* from, uint32_t keepBlock) {
    if (!to || !from) return TZC_ERR_INVALID_ARGUMENT;
    NUR_Function* function = functionOf(to);
    const bool wasInBlock = to->inBlock;
    NUR_Inst_SetSrcNum(to, from->srcCount);
    to->control = from->control;
    to->inBlock = wasInBlock;  // `control` has it as well
    to->sourceLocation = from->sourceLocation;
    to->flagA = from->flagA;  // the library only keeps these two
    to->flagB = from->flagB;
    if (keepBlock && from->inBlock && !wasInBlock) joinBlock(to, from->block);

    TZC_TRY(copySlot(function, to->dest, from->dest));
    for (uint32_t i = 0; i < from->srcCount; ++i) {
        TZC_TRY(copySlot(function, to->src[i], from->src[i]));
    }

    if (from->opcode == NUR_OP_LABEL && from->dest && from->dest->kind == NUR_OPND_LABEL) {
        uint32_t id;
        to->dest->kind = NUR_OPND_UNDEF;  // never the original's label
        TZC_TRY(NUR_Function_DupLabel(function, from->dest->label, &id));
        NUR_Label* label = labelAt(function, id);
        NUR_Operand_SetLabel(to->dest, label);
        label->definition = to;
    } else if (NUR_Label* label = jumpTarget(to)) {
        // In another function the jump still needs a label of that one, from whoever copies it.
        if (function == functionOf(from)) return addReferrer(function, label, to);
    }
    return TZC_OK;
}

TZC_ERR NUR_Function_AddCopiedInstructionAfter(NUR_Function* function, const NUR_Inst* from,
                                               NUR_Inst* after, uint32_t keepBlockBounds,
                                               NUR_Inst** outInst) {
    if (!from) return TZC_ERR_INVALID_ARGUMENT;
    NUR_Inst* copy;
    const TZC_ERR err = NUR_Function_AddInstructionAfter(function, from->opcode, from->typeId,
                                                         after, keepBlockBounds, &copy);
    return fill(function, err, copy, from, outInst);
}

TZC_ERR NUR_Function_AddCopiedInstructionBefore(NUR_Function* function, const NUR_Inst* from,
                                                NUR_Inst* before, uint32_t keepBlockBounds,
                                                NUR_Inst** outInst) {
    if (!from) return TZC_ERR_INVALID_ARGUMENT;
    NUR_Inst* copy;
    const TZC_ERR err = NUR_Function_AddInstructionBefore(function, from->opcode, from->typeId,
                                                          before, keepBlockBounds, &copy);
    return fill(function, err, copy, from, outInst);
}

TZC_ERR NUR_Inst_ChangeJmpTarget(NUR_Inst* jump, NUR_Inst* target) {
    if (!jump || !target) return TZC_ERR_INVALID_ARGUMENT;
    NUR_Function* function = functionOf(jump);
    NUR_Label* oldLabel = jumpTarget(jump);
    if (target->opcode != NUR_OP_LABEL && labelBefore(target)) target = labelBefore(target);
    if (oldLabel && oldLabel->definition == target) return TZC_OK;

    NUR_Label* label;
    if (target->opcode == NUR_OP_LABEL) {
        label = target->dest->label;
    } else {
        uint32_t id;
        TZC_TRY(NUR_Function_AddLabel(function, nullptr, &id));
        NUR_Inst* inst;
        TZC_TRY(NUR_Function_AddInstructionBefore(function, NUR_OP_LABEL, NUR_TYPE_VOID, target,
                                                  /*keepBlock=*/1, &inst));
        label = labelAt(function, id);
        NUR_Operand_SetLabel(inst->dest, label);
        label->definition = inst;
    }
    TZC_TRY(addReferrer(function, label, jump));
    if (oldLabel) {
        if (NUR_Link* cell = NUR_Link_RemoveLink(&oldLabel->referrers, jump)) {
            (void)NUR_Function_FreeLink(function, cell);
        }
    }
    NUR_Operand_SetLabel(jump->dest, label);
    return TZC_OK;
}
