// Encoding and decoding of memory, image and texture accesses.
#include "codegen/mcode/fields.h"

using namespace mcField;

// The value of kImageForm in a vision access.
static constexpr uint32_t kZemiImage = 1;
static constexpr uint32_t kAllChannels = kWriteMask.limit();

// In the immediate that a texld_u has in slot 2: what its slot 1 holds.
static constexpr uint32_t kLodModeShift = 12, kLodModeMask = 3;
static constexpr uint32_t kLodIsLevel = 1, kLodIsBias = 2;

static bool isZemiForm(const TZC_MC_DECODED_INST* decoded) {
    return decoded->control.memoryFlags & MC_MEM_ZEMI_MASK;
}

uint32_t _tzcMC_EncodeMemory(const TZC_MC_CODEC* codec, uint32_t category,
                             const TZC_MC_DECODED_INST* decoded, uint32_t isImage,
                             uint32_t isImageAtomic, TZC_MC_INST* inst) {
    const TZC_MC_INST_CONTROL& control = decoded->control;
    const bool visionForm = isZemiForm(decoded);
    mcSetOpcode(mcEncodedOpcode(decoded->opcode), inst);
    mcSetSubOpcode(codec, decoded->opcode, decoded->subOpcode, inst);
    if (decoded->hasDest && !mcEncodeDest(codec, &decoded->dest, visionForm, inst)) return 0;
    // A load has an address and an offset, and no value behind them.
    const McSlotList slots = category == MC_CAT_LOAD ? McSlotList{2, {0, 1}} : kMcAllSlots;
    if (!mcEncodeSources(codec, decoded->sources, decoded->sourceCount, /*visionForm=*/false, slots,
                         inst)) {
        return 0;
    }

    // kImageForm lies over all the other fields here, so it is set behind them. Which of them an
    // access has:
    //
    //     load, store           kSkpHp, kLocal, kDenorm, kPack, the offsets, kTypeBit3
    //     image                 kSkpHp, kLocal, kDenorm
    //     image, vision form    kImageForm in their place
    //     atomic of an image    kSkpHp, kLocal, the offsets, kTypeBit3
    mcSet(*inst, kSkpHp, control.skpHp);
    mcSet(*inst, kLocal, control.memoryFlags);  // MC_MEM_LOCAL, the lowest bit
    if (!isImageAtomic) mcSet(*inst, kDenorm, control.denorm);
    if (!isImage) mcSet(*inst, kPack, control.pack);
    if (isImage && visionForm) mcSet(*inst, kImageForm, kZemiImage);
    if (!isImage || isImageAtomic) {
        mcSet(*inst, kOffsetShift, control.offsetShift);
        mcSet(*inst, kOffsetTimes3, control.offsetTimes3);
    }
    mcEncodeType(category, control.dataType, inst);
    mcEncodeThread(codec, control.thread, inst);
    // An image has the flag for what is written to it: see saturates() in translate.cpp.
    if (isImage || decoded->hasDest) mcSet(*inst, kSaturate, control.saturate);
    if (mcHasFeature(codec, TZC_HW_UNALIGNED_FLAG)) {
        mcSet(*inst, kUnaligned, (control.memoryFlags & MC_MEM_UNALIGNED) != 0);
    }
    if (mcHasFeature(codec, TZC_HW_BIG_ENDIAN_FLAG)) {
        mcSet(*inst, kBigEndian, (control.memoryFlags & MC_MEM_BIG_ENDIAN) != 0);
    }
    mcEncodeEndOfBlock(codec, category, control.endOfBlock, inst);
    return 1;
}

uint32_t _tzcMC_DecodeMemory(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                             uint32_t slotMask, uint32_t isImage, uint32_t isImageAtomic,
                             TZC_MC_DECODED_INST* decoded) {
    TZC_MC_INST_CONTROL& control = decoded->control;
    const bool visionForm = isImage && mcGet(*inst, kImageForm) == kZemiImage;
    mcDecodeDest(codec, inst, visionForm, decoded);
    mcDecodeSources(inst, /*visionForm=*/false, slotMask, decoded);

    control.skpHp = mcGet(*inst, kSkpHp);
    if (mcGet(*inst, kLocal)) control.memoryFlags |= MC_MEM_LOCAL;
    if (visionForm) control.memoryFlags |= MC_MEM_ZEMI;
    if (!isImageAtomic) control.denorm = mcGet(*inst, kDenorm);
    if (!isImage) control.pack = mcGet(*inst, kPack);
    if (!isImage || isImageAtomic) {
        control.offsetShift = mcGet(*inst, kOffsetShift);
        control.offsetTimes3 = mcGet(*inst, kOffsetTimes3);
    }
    mcDecodeType(category, inst, decoded);
    mcDecodeThread(codec, inst, decoded);
    if (isImage || decoded->hasDest) control.saturate = mcGet(*inst, kSaturate);
    if (mcHasFeature(codec, TZC_HW_UNALIGNED_FLAG) && mcGet(*inst, kUnaligned)) {
        control.memoryFlags |= MC_MEM_UNALIGNED;
    }
    if (mcHasFeature(codec, TZC_HW_BIG_ENDIAN_FLAG) && mcGet(*inst, kBigEndian)) {
        control.memoryFlags |= MC_MEM_BIG_ENDIAN;
    }
    mcDecodeEndOfBlock(codec, category, inst, decoded);
    if (decoded->hasDest) decoded->opcode = mcStoreWithDest(decoded->opcode);
    return 1;
}

static bool isImageCategory(uint32_t category) {
    return mcIsAny(category, MC_CAT_IMG_LOAD, MC_CAT_IMG_STORE, MC_CAT_IMG_ATOM);
}

uint32_t mcEncodeMemoryAccess(const TZC_MC_CODEC* codec, uint32_t category,
                              const TZC_MC_DECODED_INST* decoded, TZC_MC_INST* inst) {
    if (!_tzcMC_EncodeMemory(codec, category, decoded, isImageCategory(category),
                             category == MC_CAT_IMG_ATOM, inst)) {
        return 0;
    }
    if (decoded->hasDest) return 1;
    // A store without a destination still says which channels it writes. One to an image writes all
    // of them or, in a vision access, a range, which lies in the same bits.
    if (category == MC_CAT_STORE) mcSet(*inst, kWriteMask, decoded->dest.writeMask);
    if (category == MC_CAT_IMG_STORE) {
        if (isZemiForm(decoded)) return mcEncodeRange(&decoded->dest, inst);
        mcSet(*inst, kWriteMask, kAllChannels);
    }
    return 1;
}

uint32_t mcDecodeMemoryAccess(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                              TZC_MC_DECODED_INST* decoded) {
    _tzcMC_DecodeMemory(codec, category, inst, category == MC_CAT_LOAD ? 0b011 : 0b111,
                        isImageCategory(category), category == MC_CAT_IMG_ATOM, decoded);
    if (decoded->hasDest) return 1;
    if (category == MC_CAT_STORE) decoded->dest.writeMask = mcGet(*inst, kWriteMask);
    if (category == MC_CAT_IMG_STORE && isZemiForm(decoded)) mcDecodeRange(inst, &decoded->dest);
    return 1;
}

// The slots of a texture access's operands beside sampler and coordinate. The codec has a variant
// of the opcode for each set of them, and textureVariant() finds it again. The opcode that they all
// share, such as MC_OP_TEXLD_LOD, stands for the access without such operands.
static McSlotList extraTextureSlots(uint32_t opcode, uint32_t subOpcode) {
    switch (opcode) {
        case MC_OP_EXTENDED:
            return subOpcode == MC_EXT_TEXLD_FETCH_MS_U ? McSlotList{} : McSlotList{1, {1}};
        case MC_PSEUDO_TEXLDL:
        case MC_PSEUDO_TEXLDB:
        case MC_PSEUDO_TEXLD_GATHER:
            return {1, {1}};
        case MC_PSEUDO_TEXLD_PCF:
        case MC_PSEUDO_TEXLD_U:
        case MC_PSEUDO_TEXLD_U_F_B:
            return {1, {2}};
        case MC_PSEUDO_TEXLDL_PCF:
        case MC_PSEUDO_TEXLDB_PCF:
        case MC_PSEUDO_TEXLD_U_L:
        case MC_PSEUDO_TEXLD_U_B:
        case MC_PSEUDO_TEXLD_GATHER_PCF:
        case MC_PSEUDO_TEXLD_U_F_B_BIAS:
        case MC_OP_TEXLDD:
        case MC_OP_TEXLD_U_S_L:
        case MC_OP_TEXLD_U_U_L:
        case MC_OP_TEXLD_U_F_L:
        case MC_OP_TEXLDGPCF:
        case MC_OP_LODQG:
            return {2, {1, 2}};
        default:
            return {};
    }
}

uint32_t _tzcMC_EncodeTexture(const TZC_MC_CODEC* codec, uint32_t category,
                              const TZC_MC_DECODED_INST* decoded, TZC_MC_INST* inst) {
    const TZC_MC_INST_CONTROL& control = decoded->control;
    const TZC_MC_SRC* sources = decoded->sources;
    if (decoded->sourceCount < 2 || sources[0].reg > kSampler.limit()) return 0;
    const uint32_t extraCount = decoded->sourceCount - 2;
    const McSlotList extraSlots = extraTextureSlots(decoded->opcode, decoded->subOpcode);
    // One operand less would be another variant. The extended operations have none, and the LOD
    // query among them may do without its bias.
    if (category == MC_CAT_TEXTURE && extraCount != extraSlots.count) return 0;

    mcSetOpcode(mcEncodedOpcode(decoded->opcode), inst);
    mcSetSubOpcode(codec, decoded->opcode, decoded->subOpcode, inst);
    if (!mcEncodeDest(codec, &decoded->dest, /*visionForm=*/false, inst)) return 0;

    mcSet(*inst, kSampler, sources[0].reg);
    mcSet(*inst, kSamplerSwizzle, sources[0].swizzle);
    mcSet(*inst, kSamplerRelative, sources[0].relative);
    if (!_tzcMC_EncodeSrcToSlot(codec, &sources[1], /*visionForm=*/0, 0, inst) ||
        !mcEncodeSources(codec, &sources[2], extraCount, /*visionForm=*/false, extraSlots, inst)) {
        return 0;
    }
    mcEncodeType(category, control.dataType, inst);
    mcEncodeThread(codec, control.thread, inst);
    mcSet(*inst, kSaturate, control.saturate);
    mcEncodeEndOfBlock(codec, category, control.endOfBlock, inst);
    return 1;
}

// The variant of a texture opcode that has the operands found in slots 1 and 2: the one for which
// extraTextureSlots() gives these slots.
static uint32_t textureVariant(const TZC_MC_CODEC* codec, uint32_t opcode, bool slot1, bool slot2,
                               uint32_t slot2Value) {
    switch (opcode) {
        case MC_OP_TEXLD_LOD:
            if (slot2) return MC_PSEUDO_TEXLDL_PCF;
            return slot1 ? MC_PSEUDO_TEXLDL : opcode;
        case MC_OP_TEXLD:
            if (slot1) return slot2 ? MC_PSEUDO_TEXLDB_PCF : MC_PSEUDO_TEXLDB;
            return slot2 ? MC_PSEUDO_TEXLD_PCF : MC_PSEUDO_TEXLD;
        case MC_OP_TEXLD_GATHER:
            if (slot2) return MC_PSEUDO_TEXLD_GATHER_PCF;
            return slot1 ? MC_PSEUDO_TEXLD_GATHER : opcode;
        case MC_OP_TEXLD_U: {
            if (mcHasFeature(codec, TZC_HW_TEXLD_U)) {
                if (slot1) return MC_PSEUDO_TEXLD_U_F_B_BIAS;
                return slot2 ? MC_PSEUDO_TEXLD_U_F_B : opcode;
            }
            if (!slot1) return slot2 ? MC_PSEUDO_TEXLD_U : opcode;
            const uint32_t lodMode = slot2Value >> kLodModeShift & kLodModeMask;
            if (lodMode == kLodIsLevel) return MC_PSEUDO_TEXLD_U_L;
            return lodMode == kLodIsBias ? MC_PSEUDO_TEXLD_U_B : opcode;
        }
        default:
            return opcode;
    }
}

uint32_t _tzcMC_DecodeTexture(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                              TZC_MC_DECODED_INST* decoded) {
    mcDecodeDest(codec, inst, /*visionForm=*/false, decoded);
    TZC_MC_SRC& sampler = decoded->sources[decoded->sourceCount++];
    sampler.type = MC_SRC_SAMPLER;
    sampler.reg = mcGet(*inst, kSampler);
    sampler.swizzle = mcGet(*inst, kSamplerSwizzle);
    sampler.relative = mcGet(*inst, kSamplerRelative);

    const bool isExtended = category == MC_CAT_TEXTURE_EXT;
    mcDecodeSources(inst, /*visionForm=*/false, isExtended ? 0b011 : 0b111, decoded);
    mcDecodeType(category, inst, decoded);
    mcDecodeThread(codec, inst, decoded);
    decoded->control.saturate = mcGet(*inst, kSaturate);
    mcDecodeEndOfBlock(codec, category, inst, decoded);

    if (!isExtended) {
        const bool slot1 = mcGet(*inst, kMcSlots[1].valid);
        const bool slot2 = mcGet(*inst, kMcSlots[2].valid);
        const uint32_t slot2Value = slot2 ? decoded->sources[decoded->sourceCount - 1].value : 0;
        decoded->opcode = textureVariant(codec, decoded->opcode, slot1, slot2, slot2Value);
    }
    return 1;
}
