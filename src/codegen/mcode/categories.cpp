// The encoders and decoders of the categories that share no routine, and the tables of them all.
#include "codegen/mcode/fields.h"

using namespace mcField;

using Codec = const TZC_MC_CODEC*;
using Decoded = const TZC_MC_DECODED_INST*;

// What the operations below that always write a destination have in common.
static uint32_t encodeOperands(Codec codec, uint32_t category, Decoded decoded, McSlotList slots,
                               TZC_MC_INST* inst) {
    mcSetOpcode(decoded->opcode, inst);
    mcSetSubOpcode(codec, decoded->opcode, decoded->subOpcode, inst);
    mcEncodeType(category, decoded->control.dataType, inst);
    mcSet(*inst, kSaturate, decoded->control.saturate);
    return mcEncodeDest(codec, &decoded->dest, /*visionForm=*/false, inst) &&
           mcEncodeSources(codec, decoded->sources, decoded->sourceCount, /*visionForm=*/false,
                           slots, inst);
}

static void decodeOperands(Codec codec, uint32_t category, const TZC_MC_INST* inst,
                           uint32_t slotMask, TZC_MC_DECODED_INST* decoded) {
    mcDecodeType(category, inst, decoded);
    decoded->control.saturate = mcGet(*inst, kSaturate);
    mcDecodeDest(codec, inst, /*visionForm=*/false, decoded);
    mcDecodeSources(inst, /*visionForm=*/false, slotMask, decoded);
}

static uint32_t encodePack(Codec codec, uint32_t category, Decoded decoded, TZC_MC_INST* inst) {
    mcSet(*inst, kPackSelect, decoded->control.word1);
    mcEncodeThread(codec, decoded->control.thread, inst);
    mcEncodeEndOfBlock(codec, category, decoded->control.endOfBlock, inst);
    return encodeOperands(codec, category, decoded, kMcAllSlots, inst);
}

static uint32_t decodePack(Codec codec, uint32_t category, const TZC_MC_INST* inst,
                           TZC_MC_DECODED_INST* decoded) {
    decoded->control.word1 = mcGet(*inst, kPackSelect);
    mcDecodeThread(codec, inst, decoded);
    mcDecodeEndOfBlock(codec, category, inst, decoded);
    decodeOperands(codec, category, inst, 0b111, decoded);
    return 1;
}

static uint32_t encodeSelectMap(Codec codec, uint32_t category, Decoded decoded,
                                TZC_MC_INST* inst) {
    mcSet(*inst, kSelectMapRange, decoded->control.word1);
    mcSet(*inst, kSelectMapComponent, decoded->control.word2);
    mcEncodeThread(codec, decoded->control.thread, inst);
    return encodeOperands(codec, category, decoded, kMcAllSlots, inst);
}

static uint32_t decodeSelectMap(Codec codec, uint32_t category, const TZC_MC_INST* inst,
                                TZC_MC_DECODED_INST* decoded) {
    decoded->control.word1 = mcGet(*inst, kSelectMapRange);
    decoded->control.word2 = mcGet(*inst, kSelectMapComponent);
    mcDecodeThread(codec, inst, decoded);
    decodeOperands(codec, category, inst, 0b111, decoded);
    return 1;
}

static uint32_t encodeEmit(Codec codec, uint32_t category, Decoded decoded, TZC_MC_INST* inst) {
    mcSet(*inst, kEmitRestart, decoded->control.restart);
    mcSet(*inst, kEmitGoesOn, decoded->control.word2);
    mcEncodeEndOfBlock(codec, category, decoded->control.endOfBlock, inst);
    return encodeOperands(codec, category, decoded, {2, {0, 1}}, inst);
}

static uint32_t decodeEmit(Codec codec, uint32_t category, const TZC_MC_INST* inst,
                           TZC_MC_DECODED_INST* decoded) {
    decoded->control.restart = mcGet(*inst, kEmitRestart);
    decoded->control.word2 = mcGet(*inst, kEmitGoesOn);
    mcDecodeEndOfBlock(codec, category, inst, decoded);
    decodeOperands(codec, category, inst, 0b011, decoded);
    return 1;
}

static uint32_t encodeConv(Codec codec, uint32_t category, Decoded decoded, TZC_MC_INST* inst) {
    const TZC_MC_INST_CONTROL& control = decoded->control;
    mcSet(*inst, kRounding, control.rounding);
    mcSet(*inst, kConvWord1, control.word1);
    mcSet(*inst, kConvDestPacked, control.destPacked);
    mcSet(*inst, kConvSourcePacked, control.sourcePacked);
    mcEncodeThread(codec, control.thread, inst);
    mcEncodeEndOfBlock(codec, category, control.endOfBlock, inst);
    return encodeOperands(codec, category, decoded, {2, {0, 1}}, inst);
}

static uint32_t decodeConv(Codec codec, uint32_t category, const TZC_MC_INST* inst,
                           TZC_MC_DECODED_INST* decoded) {
    TZC_MC_INST_CONTROL& control = decoded->control;
    control.rounding = mcGet(*inst, kRounding);
    control.word1 = mcGet(*inst, kConvWord1);
    control.destPacked = mcGet(*inst, kConvDestPacked);
    control.sourcePacked = mcGet(*inst, kConvSourcePacked);
    mcDecodeThread(codec, inst, decoded);
    mcDecodeEndOfBlock(codec, category, inst, decoded);
    decodeOperands(codec, category, inst, 0b011, decoded);
    return 1;
}

static uint32_t encodeStoreAttr(Codec codec, uint32_t category, Decoded decoded,
                                TZC_MC_INST* inst) {
    mcSetOpcode(MC_OP_STORE_ATTR, inst);
    mcSet(*inst, kStage, decoded->control.stage);
    mcSet(*inst, kLinear, decoded->control.linear);
    mcEncodeType(category, decoded->control.dataType, inst);
    mcEncodeThread(codec, decoded->control.thread, inst);
    mcEncodeEndOfBlock(codec, category, decoded->control.endOfBlock, inst);
    mcSet(*inst, kWriteMask, decoded->dest.writeMask);
    if (decoded->hasDest && !mcEncodeDest(codec, &decoded->dest, /*visionForm=*/false, inst))
        return 0;
    return mcEncodeSources(codec, decoded->sources, decoded->sourceCount, /*visionForm=*/false,
                           kMcAllSlots, inst);
}

static uint32_t decodeStoreAttr(Codec codec, uint32_t category, const TZC_MC_INST* inst,
                                TZC_MC_DECODED_INST* decoded) {
    mcDecodeDest(codec, inst, /*visionForm=*/false, decoded);
    decoded->dest.writeMask = mcGet(*inst, kWriteMask);
    if (decoded->hasDest) decoded->opcode = mcStoreWithDest(decoded->opcode);
    decoded->control.stage = mcGet(*inst, kStage);
    decoded->control.linear = mcGet(*inst, kLinear);
    mcDecodeSources(inst, /*visionForm=*/false, 0b111, decoded);
    mcDecodeType(category, inst, decoded);
    mcDecodeThread(codec, inst, decoded);
    mcDecodeEndOfBlock(codec, category, inst, decoded);
    return 1;
}

static uint32_t encodeTargetPc(const TZC_MC_SRC& target, TZC_MC_INST* inst) {
    if (target.value > kTargetPc.limit()) return 0;
    mcSet(*inst, kTargetPc, target.value);
    return 1;
}

static void decodeTargetPc(const TZC_MC_INST* inst, TZC_MC_SRC* target) {
    target->type = MC_SRC_IMMEDIATE;
    target->immediateKind = MC_IMM_UNSIGNED;
    target->value = mcGet(*inst, kTargetPc);
}

// The operands that the condition compares come first, then the target.
static uint32_t encodeBranch(Codec codec, uint32_t category, Decoded decoded, TZC_MC_INST* inst) {
    const TZC_MC_INST_CONTROL& control = decoded->control;
    const uint32_t compared =
        category == MC_CAT_BRANCH_REGISTER ? 0 : _tzcMC_CondOperandCount(control.condition);
    if (decoded->sourceCount != compared + 1) return 0;
    const TZC_MC_SRC& target = decoded->sources[compared];

    mcSetOpcode(decoded->opcode, inst);
    mcSet(*inst, kCondition, control.condition);
    mcSet(*inst, kPack, control.pack);
    mcEncodeType(category, control.dataType, inst);
    if (!mcEncodeSources(codec, decoded->sources, compared, /*visionForm=*/false, kMcAllSlots,
                         inst))
        return 0;
    if (category == MC_CAT_BRANCH_PC) {
        mcSet(*inst, kBranchWord1, control.word1);
        return encodeTargetPc(target, inst);
    }
    mcEncodeThread(codec, control.thread, inst);
    return _tzcMC_EncodeSrcToSlot(codec, &target, /*visionForm=*/0, 2, inst);
}

static uint32_t decodeBranch(Codec codec, uint32_t category, const TZC_MC_INST* inst,
                             TZC_MC_DECODED_INST* decoded) {
    TZC_MC_INST_CONTROL& control = decoded->control;
    control.condition = mcGet(*inst, kCondition);
    control.pack = mcGet(*inst, kPack);
    mcDecodeType(category, inst, decoded);
    if (category != MC_CAT_BRANCH_REGISTER) {
        const uint32_t compared = _tzcMC_CondOperandCount(control.condition);
        mcDecodeSources(inst, /*visionForm=*/false, (1u << compared) - 1, decoded);
    }
    if (category == MC_CAT_BRANCH_PC) {
        control.word1 = mcGet(*inst, kBranchWord1);
        decodeTargetPc(inst, &decoded->sources[decoded->sourceCount++]);
    } else {
        mcDecodeThread(codec, inst, decoded);
        mcDecodeSources(inst, /*visionForm=*/false, 0b100, decoded);
    }
    return 1;
}

static uint32_t encodeCall(Codec codec, uint32_t category, Decoded decoded, TZC_MC_INST* inst) {
    if (decoded->sourceCount != 1) return 0;
    mcSetOpcode(decoded->opcode, inst);
    if (category == MC_CAT_CALL_PC) return encodeTargetPc(decoded->sources[0], inst);
    mcEncodeType(category, decoded->control.dataType, inst);
    mcEncodeThread(codec, decoded->control.thread, inst);
    return _tzcMC_EncodeSrcToSlot(codec, &decoded->sources[0], /*visionForm=*/0, 2, inst);
}

static uint32_t decodeCall(Codec codec, uint32_t category, const TZC_MC_INST* inst,
                           TZC_MC_DECODED_INST* decoded) {
    if (category == MC_CAT_CALL_PC) {
        decodeTargetPc(inst, &decoded->sources[decoded->sourceCount++]);
        return 1;
    }
    mcDecodeSources(inst, /*visionForm=*/false, 0b100, decoded);
    mcDecodeType(category, inst, decoded);
    mcDecodeThread(codec, inst, decoded);
    return 1;
}

static uint32_t encodeLoop(Codec codec, uint32_t category, Decoded decoded, TZC_MC_INST* inst) {
    if (decoded->sourceCount != 2) return 0;
    mcSetOpcode(decoded->opcode, inst);
    mcEncodeType(category, decoded->control.dataType, inst);
    return _tzcMC_EncodeSrcToSlot(codec, &decoded->sources[0], /*visionForm=*/0, 1, inst) &&
           encodeTargetPc(decoded->sources[1], inst);
}

static uint32_t decodeLoop(Codec, uint32_t category, const TZC_MC_INST* inst,
                           TZC_MC_DECODED_INST* decoded) {
    mcDecodeType(category, inst, decoded);
    _tzcMC_DecodeSrcFromSlot(decoded, inst, /*visionForm=*/0, 1, &decoded->sources[0]);
    decodeTargetPc(inst, &decoded->sources[1]);
    decoded->sourceCount = 2;
    return 1;
}

static uint32_t encodeScatter(Codec codec, uint32_t category, Decoded decoded, TZC_MC_INST* inst) {
    mcSetOpcode(MC_OP_ZEMI, inst);
    mcSetSubOpcode(codec, MC_OP_ZEMI, MC_VX_SCATTER, inst);
    mcSet(*inst, kZemiState, decoded->control.zemiState);
    mcSet(*inst, kSourceBin, decoded->control.sourceBin);
    mcEncodeType(category, decoded->control.dataType, inst);
    mcEncodeThread(codec, decoded->control.thread, inst);
    if (decoded->hasDest && !mcEncodeDest(codec, &decoded->dest, /*visionForm=*/true, inst))
        return 0;
    return mcEncodeRange(&decoded->dest, inst) &&
           mcEncodeSources(codec, decoded->sources, decoded->sourceCount, /*visionForm=*/true,
                           kMcAllSlots, inst);
}

static uint32_t decodeScatter(Codec codec, uint32_t category, const TZC_MC_INST* inst,
                              TZC_MC_DECODED_INST* decoded) {
    mcDecodeDest(codec, inst, /*visionForm=*/true, decoded);
    mcDecodeRange(inst, &decoded->dest);
    decoded->subOpcode = decoded->hasDest ? uint32_t{MC_PSEUDO_VX_SCATTER} : MC_VX_SCATTER;
    mcDecodeSources(inst, /*visionForm=*/true, 0b111, decoded);
    decoded->control.zemiState = mcGet(*inst, kZemiState);
    decoded->control.sourceBin = mcGet(*inst, kSourceBin);
    mcDecodeType(category, inst, decoded);
    mcDecodeThread(codec, inst, decoded);
    return 1;
}

namespace {

struct Row {
    McCategory category;
    McEncoder encoder;
    McDecoder decoder;
};

constexpr Row kRows[] = {
    {MC_CAT_PLAIN, mcEncodePlain, mcDecodePlain},
    {MC_CAT_ALU, mcEncodeAlu, mcDecodeAlu},
    {MC_CAT_ALU_COND, mcEncodeAlu, mcDecodeAlu},
    {MC_CAT_ALU_01, mcEncodeAlu, mcDecodeAlu},
    {MC_CAT_ALU_01_COND, mcEncodeAlu, mcDecodeAlu},
    {MC_CAT_ALU_02, mcEncodeAlu, mcDecodeAlu},
    {MC_CAT_ALU_12, mcEncodeAlu, mcDecodeAlu},
    {MC_CAT_ALU_0, mcEncodeAlu, mcDecodeAlu},
    {MC_CAT_ALU_2, mcEncodeAlu, mcDecodeAlu},
    {MC_CAT_PACK, encodePack, decodePack},
    {MC_CAT_TEXTURE, _tzcMC_EncodeTexture, _tzcMC_DecodeTexture},
    {MC_CAT_TEXTURE_EXT, _tzcMC_EncodeTexture, _tzcMC_DecodeTexture},
    {MC_CAT_LOAD, mcEncodeMemoryAccess, mcDecodeMemoryAccess},
    {MC_CAT_IMG_LOAD, mcEncodeMemoryAccess, mcDecodeMemoryAccess},
    {MC_CAT_STORE, mcEncodeMemoryAccess, mcDecodeMemoryAccess},
    {MC_CAT_IMG_STORE, mcEncodeMemoryAccess, mcDecodeMemoryAccess},
    {MC_CAT_IMG_ATOM, mcEncodeMemoryAccess, mcDecodeMemoryAccess},
    {MC_CAT_STORE_ATTR, encodeStoreAttr, decodeStoreAttr},
    {MC_CAT_SELECT_MAP, encodeSelectMap, decodeSelectMap},
    {MC_CAT_BRANCH_PC, encodeBranch, decodeBranch},
    {MC_CAT_BRANCH_IMMEDIATE, encodeBranch, decodeBranch},
    {MC_CAT_BRANCH_REGISTER, encodeBranch, decodeBranch},
    {MC_CAT_CALL_PC, encodeCall, decodeCall},
    {MC_CAT_CALL_REGISTER, encodeCall, decodeCall},
    {MC_CAT_LOOP, encodeLoop, decodeLoop},
    {MC_CAT_EMIT, encodeEmit, decodeEmit},
    {MC_CAT_CONV, encodeConv, decodeConv},
    {MC_CAT_VX_SCATTER, encodeScatter, decodeScatter},
    {MC_CAT_COMPLEX, mcEncodeAlu, mcDecodeAlu},
};

template <class Routine>
constexpr std::array<Routine, MC_CAT_COUNT> byCategory(Routine Row::*routine) {
    std::array<Routine, MC_CAT_COUNT> table = {};
    for (const Row& row : kRows) table[row.category] = row.*routine;
    return table;
}

}  // namespace

constexpr std::array<McEncoder, MC_CAT_COUNT> _tzcMC_Encoders = byCategory(&Row::encoder);
constexpr std::array<McDecoder, MC_CAT_COUNT> _tzcMC_Decoders = byCategory(&Row::decoder);
