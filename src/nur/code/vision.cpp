/*
 * Builds the state word that a machine instruction carries in place of its vision-extension
 * modifier. The modifier is found among the sources by NUR_Inst_GetZemiModifierOperand() and
 * handed to NUR_Inst_GetZemiState() or tzc::visionState(). Both work on a copy of it, whose
 * formats are first taken anew from the types that the sources have. The opcode then decides which
 * fields enter the word and in what order. No state is kept between calls, and the one change to
 * an instruction is the saturation that NUR_Inst_GetZemiState() sets on the destination of a sum.
 */
#include "nur/code/vision.h"

#include "nur/code/opcode_table.h"
#include "nur/type/table.h"

using tzc::VxModifier;

namespace {

// Lays values side by side, the first one in the low bits.
class StateWord {
  public:
    // Cuts the value to bitCount bits, so that a wide one cannot spill into the next field. The
    // order of the calls is the layout: a format of 5 in three bits, then a 1 in one bit, give 5 |
    // 1 << 3 = 13. bitCount must stay below 32.
    StateWord& add(uint32_t value, uint32_t bitCount) {
        word_ |= (value & ((1u << bitCount) - 1)) << used_;
        used_ += bitCount;
        return *this;
    }
    operator uint32_t() const { return word_; }

  private:
    uint32_t word_ = 0;
    uint32_t used_ = 0;
};

// The modifier with the formats that the sources have now.
VxModifier currentModifier(const NUR_Inst* inst, const NUR_Operand& modifierOperand) {
    // A copy: the word in the operand itself keeps its old formats.
    VxModifier modifier = tzc::vxModifier(modifierOperand);
    auto isGiven = [inst](uint32_t i) {
        return inst->srcCount > i && inst->src[i]->kind != NUR_OPND_UNDEF;
    };
    // A source that is absent or undefined leaves the format that the modifier already holds. The
    // kind is read without a test for null, so the first three sources must exist as far as
    // srcCount reaches.
    if (isGiven(0)) modifier.format0 = NUR_Operand_GetVXSourceFormat(inst->src[0]);
    if (isGiven(1)) modifier.format1 = NUR_Operand_GetVXSourceFormat(inst->src[1]);
    if (isGiven(2)) modifier.format2 = NUR_Operand_GetVXSourceFormat(inst->src[2]);
    return modifier;
}

}  // namespace

uint32_t tzc::shortDataType(uint32_t componentTypeId) {
    switch (componentTypeId) {
        case NUR_TYPE_HALF:
            return MC_TYPE_F16;
        case NUR_TYPE_INT:
            return MC_TYPE_S32;
        case NUR_TYPE_SHORT:
            return MC_TYPE_S16;
        case NUR_TYPE_CHAR:
            return MC_TYPE_S8;
        case NUR_TYPE_UINT:
            return MC_TYPE_U32;
        case NUR_TYPE_USHORT:
            return MC_TYPE_U16;
        case NUR_TYPE_UCHAR:
            return MC_TYPE_U8;
        default:
            return MC_TYPE_F32;
    }
}

uint32_t NUR_Operand_GetVXSourceFormat(const NUR_Operand* operand) {
    return tzc::shortDataType(tzc::typeInfo(operand->typeId).componentTypeId);
}

// Gives the first modifier, still owned by the instruction, or null if the opcode lacks the flag
// or no source is one. Null sources are skipped here.
NUR_Operand* NUR_Inst_GetZemiModifierOperand(const NUR_Inst* inst) {
    if (!(tzc::opcodeInfo(inst->opcode).flags & NUR_OPF_VX)) return nullptr;
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        if (inst->src[i] && inst->src[i]->kind == NUR_OPND_VX_MODIFIER) return inst->src[i];
    }
    return nullptr;
}

bool tzc::isSaturatingSum(const NUR_Inst* inst, const NUR_Operand& modifier) {
    return inst->opcode == NUR_OP_VX_IADD && vxModifier(modifier).saturates;
}

// Also changes the destination, as the state word of a sum does not say whether it saturates.
// visionState() only gives the word.
uint32_t NUR_Inst_GetZemiState(NUR_Inst* inst, const NUR_Operand* modifierOperand) {
    if (!modifierOperand) return 0;
    // A saturating sum must have a destination, which is written without a test.
    if (tzc::isSaturatingSum(inst, *modifierOperand)) inst->dest->modifier = NUR_DSTMOD_SAT;
    return tzc::visionState(inst, *modifierOperand);
}

// The chip reads other fields of the word for each operation, and in another order.
uint32_t tzc::visionState(const NUR_Inst* inst, const NUR_Operand& modifierOperand) {
    const VxModifier m = currentModifier(inst, modifierOperand);
    StateWord state;
    switch (inst->opcode) {
        case NUR_OP_VX_ABSDIFF:
            return state.add(m.rounding, 2);
        case NUR_OP_VX_IADD:
            // Three formats take up all nine bits, which leaves none for the saturation.
            return state.add(m.format0, 3).add(m.format1, 3).add(m.format2, 3);
        case NUR_OP_VX_IACCSQ:
            return state.add(m.format1, 3).add(m.accumulateMode, 1);
        case NUR_OP_VX_LERP:
            return state.add(m.format0, 3).add(m.format1, 3).add(m.saturates, 1);
        case NUR_OP_VX_FILTER:
            // Of the six bits of the mode only the low four fit here.
            return state.add(m.format0, 3).add(m.mode, 4);
        case NUR_OP_VX_MAGPHASE:  // the two highest bits of the mode change places
            // Bit 5 of the mode goes to bit 3 and bit 4 to bit 4, as add() drops what lies above:
            // a mode of 32 adds 8 to the word, one of 16 adds 16.
            return state.add(m.format0, 3).add(m.mode >> 5, 1).add(m.mode >> 4, 1);
        case NUR_OP_VX_MULSHIFT:  // its word has a single bit for the rounding
            return state.add(m.format0, 3).add(m.format1, 3).add(m.rounding == 2, 1);
        case NUR_OP_VX_DP16X1:
        case NUR_OP_VX_DP8X2:
        case NUR_OP_VX_DP4X4:
        case NUR_OP_VX_DP2X8:
            return state.add(m.format0, 3).add(m.format1, 3).add(m.rounding, 2);
        case NUR_OP_VX_DP16X1_B:
        case NUR_OP_VX_DP8X2_B:
        case NUR_OP_VX_DP4X4_B:
        case NUR_OP_VX_DP2X8_B:
            // Here the format of the third source stands where the group above has that of the
            // second.
            return state.add(m.format0, 3).add(m.format2, 3).add(m.rounding, 2);
        case NUR_OP_VX_DP32X1:
        case NUR_OP_VX_DP16X2:
        case NUR_OP_VX_DP8X4:
        case NUR_OP_VX_DP4X8:
        case NUR_OP_VX_DP2X16:
            // The rounding lies in bits 3 and 4, before the second format, and not in bits 6 and 7
            // as above.
            return state.add(m.format0, 3).add(m.rounding, 2).add(m.format1, 3);
        case NUR_OP_VX_DP32X1_B:
        case NUR_OP_VX_DP16X2_B:
        case NUR_OP_VX_DP8X4_B:
        case NUR_OP_VX_DP4X8_B:
        case NUR_OP_VX_DP2X16_B:
            return state.add(m.format0, 3).add(m.rounding, 2).add(m.format2, 3);
        case NUR_OP_VX_CLAMP:
            return state.add(m.format0, 3).add(m.clampMode, 1);
        case NUR_OP_VX_BILINEAR:
            return state.add(m.format0, 3).add(m.format2, 3).add(m.saturates, 1);
        case NUR_OP_VX_SELECTADD:
        case NUR_OP_VX_INDEXADD:
            return state.add(m.format0, 3).add(m.format1, 3);
        case NUR_OP_VX_ATOMICADD:
            return state.add(m.format2, 3);
        case NUR_OP_VX_GATHER:
        case NUR_OP_VX_GATHER_B:
        case NUR_OP_VX_SCATTER:
        case NUR_OP_VX_SCATTER_B:
            return state.add(m.mode, 3);
        case NUR_OP_VX_ATOMIC_S:
        case NUR_OP_VX_ATOMIC_S_B:
            return state.add(m.mode, 6);
        default:
            // Not a mark of failure by itself: a VX_ABSDIFF with a rounding of 0 has the same
            // word.
            return 0;
    }
}
