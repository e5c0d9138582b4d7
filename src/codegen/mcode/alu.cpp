// Encoding and decoding of arithmetic, moves and comparisons.
#include "codegen/mcode/fields.h"

using namespace mcField;

uint32_t _tzcMC_EncodeCommon(const TZC_MC_CODEC* codec, uint32_t category,
                             const TZC_MC_DECODED_INST* decoded, const McSlotList* slotList,
                             TZC_MC_INST* inst) {
    const TZC_MC_INST_CONTROL& control = decoded->control;
    const bool isZemi = decoded->opcode == MC_OP_ZEMI;
    mcSetOpcode(decoded->opcode, inst);
    mcSetSubOpcode(codec, decoded->opcode, decoded->subOpcode, inst);
    if (decoded->hasDest && !mcEncodeDest(codec, &decoded->dest, isZemi, inst)) return 0;
    if (!mcEncodeSources(codec, decoded->sources, decoded->sourceCount, isZemi, *slotList, inst)) {
        return 0;
    }
    mcEncodeType(category, control.dataType, inst);
    mcEncodeThread(codec, control.thread, inst);
    mcSet(*inst, kSaturate, control.saturate);
    if (isZemi) {
        mcSet(*inst, kZemiState, control.zemiState);
        mcSet(*inst, kSourceBin, control.sourceBin);
    } else {
        mcSet(*inst, kRounding, control.rounding);
        mcSet(*inst, kPack, control.pack);
    }
    mcEncodeEndOfBlock(codec, category, control.endOfBlock, inst);
    return 1;
}

uint32_t _tzcMC_DecodeCommon(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                             uint32_t slotMask, TZC_MC_DECODED_INST* decoded) {
    TZC_MC_INST_CONTROL& control = decoded->control;
    const bool isZemi = decoded->opcode == MC_OP_ZEMI;
    mcDecodeDest(codec, inst, isZemi, decoded);
    mcDecodeSources(inst, isZemi, slotMask, decoded);
    for (uint32_t i = 0; i < decoded->sourceCount; ++i) {
        if (decoded->sources[i].type == MC_SRC_FOUR_UNIFORMS) control.readsFourUniforms = 1;
    }
    mcDecodeType(category, inst, decoded);
    mcDecodeThread(codec, inst, decoded);
    control.saturate = mcGet(*inst, kSaturate);
    if (isZemi) {
        control.zemiState = mcGet(*inst, kZemiState);
        control.sourceBin = mcGet(*inst, kSourceBin);
    } else {
        control.rounding = mcGet(*inst, kRounding);
        control.pack = mcGet(*inst, kPack);
    }
    mcDecodeEndOfBlock(codec, category, inst, decoded);
    return 1;
}

// The source slots that the operations of a category use.
static uint32_t slotMask(uint32_t category, uint32_t subOpcode) {
    switch (category) {
        case MC_CAT_ALU_01:
        case MC_CAT_ALU_01_COND:
            return 0b011;
        case MC_CAT_ALU_02:
            return 0b101;
        case MC_CAT_ALU_12:
            return 0b110;
        case MC_CAT_ALU_0:
            return 0b001;
        case MC_CAT_ALU_2:
            return 0b100;
        case MC_CAT_COMPLEX:
            return subOpcode == MC_COMPLEX_MUL ? 0b011 : 0b111;
        default:
            return 0b111;
    }
}

// Compared operands come first, a moved value is always in the last slot.
static uint32_t conditionalSlotMask(const TZC_MC_DECODED_INST* decoded) {
    const uint32_t compared = _tzcMC_CondOperandCount(decoded->control.condition);
    if (decoded->opcode == MC_OP_SELECT) return compared ? 0b111 : 0b110;
    return compared == 0 ? 0b100 : compared == 1 ? 0b101 : 0b111;
}

static McSlotList slotsOfMask(uint32_t mask) {
    McSlotList list = {};
    for (uint8_t slot = 0; slot < kMcSlotCount; ++slot) {
        if (mask >> slot & 1) list.slots[list.count++] = slot;
    }
    return list;
}

static bool hasCondition(uint32_t category) {
    return category == MC_CAT_ALU_COND || category == MC_CAT_ALU_01_COND;
}

// A vision instruction has its state where others have this bit.
static bool hasDenorm(uint32_t category, uint32_t opcode) {
    return mcIsAny(category, MC_CAT_ALU, MC_CAT_ALU_COND, MC_CAT_COMPLEX) && opcode != MC_OP_ZEMI;
}

// MULLO does, whatever the instruction asks for, and so does what gives its result as two factors.
static bool roundsTowardZero(const TZC_MC_CODEC* codec, uint32_t opcode) {
    return opcode == MC_OP_MULLO || (mcIsAny(opcode, MC_OP_SIN, MC_OP_COS, MC_OP_LOG, MC_OP_DIV) &&
                                     mcHasFeature(codec, TZC_HW_DIV_TRIG_PI));
}

uint32_t mcEncodeAlu(const TZC_MC_CODEC* codec, uint32_t category,
                     const TZC_MC_DECODED_INST* decoded, TZC_MC_INST* inst) {
    const TZC_MC_INST_CONTROL& control = decoded->control;
    const uint32_t opcode = decoded->opcode;
    const McSlotList slots =
        slotsOfMask(category == MC_CAT_ALU_COND ? conditionalSlotMask(decoded)
                                                : slotMask(category, decoded->subOpcode));
    if (!_tzcMC_EncodeCommon(codec, category, decoded, &slots, inst)) return 0;

    if (hasCondition(category)) mcSet(*inst, kCondition, control.condition);
    if (hasDenorm(category, opcode)) mcSet(*inst, kDenorm, control.denorm);
    if (mcHasInfX0To0(opcode)) mcSet(*inst, kInfX0To0, control.infX0To0);
    if (roundsTowardZero(codec, opcode)) mcSet(*inst, kRounding, MC_ROUND_ZERO);
    if (opcode == MC_OP_CMPLX) mcSet(*inst, kComplexOpcode, decoded->subOpcode);
    if (mcIsAtomic(opcode)) {
        mcSet(*inst, kSkpHp, control.skpHp);
        mcSet(*inst, kLocal, control.memoryFlags);  // MC_MEM_LOCAL, the lowest bit
    }
    if (opcode == MC_OP_LOAD_ATTR) {
        mcSet(*inst, kStage, control.stage);
        mcSet(*inst, kLinear, control.linear);
    }
    return 1;
}

uint32_t mcDecodeAlu(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                     TZC_MC_DECODED_INST* decoded) {
    TZC_MC_INST_CONTROL& control = decoded->control;
    const uint32_t opcode = decoded->opcode;
    if (opcode == MC_OP_CMPLX) decoded->subOpcode = mcGet(*inst, kComplexOpcode);
    // Each slot says whether it is in use, so the condition need not.
    _tzcMC_DecodeCommon(codec, category, inst, slotMask(category, decoded->subOpcode), decoded);

    if (hasCondition(category)) control.condition = mcGet(*inst, kCondition);
    if (hasDenorm(category, opcode)) control.denorm = mcGet(*inst, kDenorm);
    if (mcHasInfX0To0(opcode)) control.infX0To0 = mcGet(*inst, kInfX0To0);
    if (mcIsAtomic(opcode)) {
        control.skpHp = mcGet(*inst, kSkpHp);
        control.memoryFlags = mcGet(*inst, kLocal);
    }
    if (opcode == MC_OP_LOAD_ATTR) {
        control.stage = mcGet(*inst, kStage);
        control.linear = mcGet(*inst, kLinear);
    }
    if (opcode == MC_OP_EXTENDED && category == MC_CAT_ALU_01) {
        // No instruction of this compiler has a condition here, but what it decodes may come from
        // elsewhere. Chips with the end-of-block bit have it in the middle of this field.
        control.condition = mcGet(*inst, kCondition);
        constexpr uint32_t kEndOfBlockBit = 1u << (kEndOfBlock.shift - kCondition.shift);
        if (mcHasFeature(codec, TZC_HW_END_OF_BLOCK_BIT)) control.condition &= ~kEndOfBlockBit;
    }
    return 1;
}

uint32_t mcEncodePlain(const TZC_MC_CODEC* codec, uint32_t category,
                       const TZC_MC_DECODED_INST* decoded, TZC_MC_INST* inst) {
    mcSetOpcode(decoded->opcode, inst);
    mcEncodeEndOfBlock(codec, category, decoded->control.endOfBlock, inst);
    return 1;
}

uint32_t mcDecodePlain(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                       TZC_MC_DECODED_INST* decoded) {
    mcDecodeEndOfBlock(codec, category, inst, decoded);
    return 1;
}
