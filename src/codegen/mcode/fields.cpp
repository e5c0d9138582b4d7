// The fields that machine instructions of all categories share. Vision instructions, whose opcode
// is ZEMI, have a form of their own.
#include "codegen/mcode/fields.h"

#include "codegen/mcode/immediates.h"
#include "support/numeric.h"

using namespace mcField;

// An immediate has 20 bits. They fill the fields of its slot from the lowest one on, and its kind
// stands above them:
//
//     field        relative    absolute  negate    swizzle      reg
//                  2 1    0       0         0      7 ... 0    8 ... 0
//     immediate    kind  19      18        17     16 ... 9    8 ... 0
static constexpr uint32_t kInSwizzle = 9, kInNegate = 17, kInAbsolute = 18, kInRelative = 19;

// The opcode has seven bits, six in the first word and the highest in the third. Opcode 69 is
// stored as 5 and 1, and 5 | 1 << 6 gives 69 again.
uint32_t mcGetOpcode(const TZC_MC_INST* inst) {
    return mcGet(*inst, kOpcodeLow) | mcGet(*inst, kOpcodeHigh) << kOpcodeLow.width;
}

// Bits above the seventh are cut off without an error, so a variant has to be turned into its
// encoded opcode by mcEncodedOpcode before it comes here.
void mcSetOpcode(uint32_t opcode, TZC_MC_INST* inst) {
    mcSet(*inst, kOpcodeLow, opcode);
    mcSet(*inst, kOpcodeHigh, opcode >> kOpcodeLow.width);
}

uint32_t mcGetSubOpcode(uint32_t opcode, const TZC_MC_INST* inst) {
    if (opcode == MC_OP_EXTENDED) return mcGet(*inst, kExtendedOpcode);
    if (opcode == MC_OP_ZEMI) {
        // The pieces hold bits 0 to 2, bit 3 and bits 4 to 5. Sub-opcode 43 is stored as 3, 1 and
        // 2, and 3 | 1 << 3 | 2 << 4 is 43.
        return mcGet(*inst, kZemiSub02) | mcGet(*inst, kZemiSub3) << 3 |
               mcGet(*inst, kZemiSub45) << 4;
    }
    return MC_NO_SUB_OPCODE;
}

void mcSetSubOpcode(const TZC_MC_CODEC* codec, uint32_t opcode, uint32_t subOpcode,
                    TZC_MC_INST* inst) {
    if (opcode == MC_OP_EXTENDED) {
        // The extended opcode is an immediate in the last slot.
        TZC_MC_SRC src = {};
        src.value = subOpcode;
        src.immediateKind = MC_IMM_UNSIGNED;
        src.type = MC_SRC_IMMEDIATE;
        // This also marks slot 2 as taken, so _tzcMC_GetFreeSrcSlots no longer offers it. The
        // result can be ignored: an immediate outside the vision form always fits.
        _tzcMC_EncodeSrcToSlot(codec, &src, /*visionForm=*/0, 2, inst);
    } else if (opcode == MC_OP_ZEMI) {
        // These bits are the destination's relative field in other instructions, and those of
        // kZemiSub45 are the rounding field. Writing either field afterwards would change the
        // sub-opcode.
        mcSet(*inst, kZemiSub02, subOpcode);
        mcSet(*inst, kZemiSub3, subOpcode >> 3);
        mcSet(*inst, kZemiSub45, subOpcode >> 4);
    }
}

uint32_t mcEncodeRange(const TZC_MC_DEST* dest, TZC_MC_INST* inst) {
    // The sum has 64 bits so that a huge first component cannot wrap around and pass the check.
    // The end may be 16 at most: first 12 with count 4 is stored as 12 and 15, while count 5 is
    // refused before anything is written.
    const uint64_t end = uint64_t{dest->rangeFirst} + dest->rangeCount;
    if (dest->rangeCount == 0 || end > kRangeLast.limit() + 1) return 0;
    mcSet(*inst, kRangeFirst, dest->rangeFirst);
    mcSet(*inst, kRangeLast, static_cast<uint32_t>(end) - 1);
    return 1;
}

void mcDecodeRange(const TZC_MC_INST* inst, TZC_MC_DEST* dest) {
    dest->rangeFirst = mcGet(*inst, kRangeFirst);
    dest->rangeCount = mcGet(*inst, kRangeLast) - dest->rangeFirst + 1;
}

uint32_t mcEncodeDest(const TZC_MC_CODEC* codec, const TZC_MC_DEST* dest, bool visionForm,
                      TZC_MC_INST* inst) {
    // The check must come before the writes, because mcSet would cut a larger number down to that
    // of another register.
    if (dest->reg > (codec->dual16 ? kMcLastDual16Register : kMcLastRegister)) return 0;
    mcSet(*inst, kDestValid, 1);
    mcSet(*inst, kDestHighPrecision, dest->highPrecision);
    mcSet(*inst, kDestRegLow, dest->reg);
    // Register 300 is stored as 44 in the low field, 0 in bit 7 and 1 in bit 8. In dual-16 code
    // the places of bits 7 and 8 hold the thread instead, so they must be left alone.
    if (!codec->dual16) {
        mcSet(*inst, kDestRegBit7, dest->reg >> 7);
        mcSet(*inst, kDestRegBit8, dest->reg >> 8);
    }
    // The range takes the bits of the write mask, so an instruction has one or the other. When the
    // range is refused, the register fields above are already written.
    if (visionForm) return mcEncodeRange(dest, inst);
    mcSet(*inst, kDestRelative, dest->relative);
    mcSet(*inst, kWriteMask, dest->writeMask);
    return 1;
}

void mcDecodeDest(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst, bool visionForm,
                  TZC_MC_DECODED_INST* decoded) {
    // Without a destination the record stays as it is, hasDest included, so the caller has to
    // clear it beforehand.
    if (!mcGet(*inst, kDestValid)) return;
    TZC_MC_DEST& dest = decoded->dest;
    decoded->hasDest = 1;
    dest.highPrecision = mcGet(*inst, kDestHighPrecision);
    dest.reg = mcGet(*inst, kDestRegLow);
    if (!codec->dual16) {
        dest.reg |= mcGet(*inst, kDestRegBit7) << 7 | mcGet(*inst, kDestRegBit8) << 8;
    }
    if (visionForm) {
        mcDecodeRange(inst, &dest);
    } else {
        dest.relative = mcGet(*inst, kDestRelative);
        dest.writeMask = mcGet(*inst, kWriteMask);
    }
}

// Gives the 20 bits that are stored. A float is converted to a shorter format, while an integer
// that is too wide loses its upper bits without an error.
static uint32_t packImmediate(const TZC_MC_SRC& src) {
    switch (src.immediateKind) {
        case MC_IMM_FLOAT:
            return tzcFloat32ToFloat20(src.value);
        case MC_IMM_PACKED16:
            return src.value & kMcPacked16Mask;
        default:
            return src.value & kMcImmediateMask;
    }
}

// A template, so that the places of the fields are known when the library is compiled.
template <uint32_t slot>
static uint32_t encodeSource(const TZC_MC_SRC* src, bool visionForm, TZC_MC_INST* inst) {
    constexpr McSlotFields fields = kMcSlots[slot];
    // In a vision instruction the lower swizzle bits of slot 0 are those of kSourceBin, so a
    // swizzle written there would overwrite the source bin.
    const bool noSwizzle = visionForm && slot == 0;
    mcSet(*inst, fields.valid, 1);
    mcSet(*inst, fields.type, src->type);

    if (src->type == MC_SRC_IMMEDIATE) {
        // It also fills the fields that a register has no use for in a vision instruction.
        const uint32_t value = packImmediate(*src);
        const uint32_t swizzlePart = value >> kInSwizzle & fields.swizzle.limit();
        // Here bits 9 to 16 of the value have no place and must be 0: 511 fits and 512 does not. A
        // small negative number such as -1, with all its 20 bits set, is refused as well.
        if (noSwizzle && swizzlePart) return 0;
        // The value 0x12345 puts 0x145 into the register field and 0x91 into the swizzle; its bits
        // 17 to 19 are 0. mcSet cuts off the bits that belong to the other fields.
        mcSet(*inst, fields.reg, value);
        if (!noSwizzle) mcSet(*inst, fields.swizzle, swizzlePart);
        mcSet(*inst, fields.negate, value >> kInNegate);
        mcSet(*inst, fields.absolute, value >> kInAbsolute);
        // The lowest bit is bit 19 of the value and the two above it are the kind. A packed value
        // of more than 20 bits would spill into the kind.
        mcSet(*inst, fields.relative, value >> kInRelative | src->immediateKind << 1);
        return 1;
    }

    if (src->reg > fields.reg.limit()) return 0;
    mcSet(*inst, fields.reg, src->reg);
    mcSet(*inst, fields.relative, src->relative);
    if (!noSwizzle) mcSet(*inst, fields.swizzle, src->swizzle);
    if (!visionForm) {
        mcSet(*inst, fields.negate, src->negate);
        mcSet(*inst, fields.absolute, src->absolute);
    }
    return 1;
}

uint32_t _tzcMC_EncodeSrcToSlot(const TZC_MC_CODEC*, const TZC_MC_SRC* src, uint32_t visionForm,
                                uint32_t slot, TZC_MC_INST* inst) {
    if (src->type > MC_SRC_IMMEDIATE) return 0;
    // The slot is known at run time but the template needs a constant, so each slot has its own
    // call.
    switch (slot) {
        case 0:
            return encodeSource<0>(src, visionForm, inst);
        case 1:
            return encodeSource<1>(src, visionForm, inst);
        case 2:
            return encodeSource<2>(src, visionForm, inst);
        default:
            return 0;
    }
}

uint32_t _tzcMC_DecodeSrcFromSlot(const TZC_MC_DECODED_INST* decoded, const TZC_MC_INST* inst,
                                  uint32_t visionForm, uint32_t slot, TZC_MC_SRC* src) {
    // The slot is checked before it indexes the table. For an empty slot src is not touched, and
    // the 0 returned lets mcDecodeSources add it to the count as it is.
    if (slot >= kMcSlotCount || !mcGet(*inst, kMcSlots[slot].valid)) return 0;
    const McSlotFields& fields = kMcSlots[slot];
    const bool noSwizzle = visionForm && slot == 0;
    *src = {};
    src->type = mcGet(*inst, fields.type);
    const uint32_t reg = mcGet(*inst, fields.reg);
    const uint32_t relative = mcGet(*inst, fields.relative);
    const uint32_t swizzle = noSwizzle ? 0 : mcGet(*inst, fields.swizzle);

    if (src->type == MC_SRC_IMMEDIATE) {
        // Undoes encodeSource: 0x145 | 0x91 << 9 is 0x12345 again. In slot 0 of the vision form
        // the swizzle part is 0, as the encoder demands.
        const uint32_t value =
            reg | swizzle << kInSwizzle | mcGet(*inst, fields.negate) << kInNegate |
            mcGet(*inst, fields.absolute) << kInAbsolute | (relative & 1) << kInRelative;
        src->immediateKind = relative >> 1;
        // A float is widened to 32 bits again, while the other kinds keep their 20 raw bits, a
        // negative number without its sign extended.
        src->value = src->immediateKind == MC_IMM_FLOAT ? tzcFloat20ToFloat32(value) : value;
        return 1;
    }

    src->reg = reg;
    src->relative = relative;
    src->swizzle = swizzle;
    if (!visionForm) {
        src->negate = mcGet(*inst, fields.negate);
        src->absolute = mcGet(*inst, fields.absolute);
    }
    // The sub-opcode is read from the record, so it must be decoded before the sources.
    src->readsConstant = src->type == MC_SRC_UNIFORM ||
                         (visionForm && slot == 2 && mcIsConstantBlockProduct(decoded->subOpcode));
    return 1;
}

// The caller's array needs room for three numbers. With slot 1 taken alone, it receives 0 and 2
// and the result is 2.
uint32_t _tzcMC_GetFreeSrcSlots(const TZC_MC_INST* inst, uint32_t* slots) {
    uint32_t count = 0;
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot) {
        if (!mcGet(*inst, kMcSlots[slot].valid)) slots[count++] = slot;
    }
    return count;
}

// Source i goes to the i-th slot of the list, so with the slots 0 and 2 the second source lands in
// slot 2. Fewer sources than slots are accepted, and the slots left over are not cleared.
uint32_t mcEncodeSources(const TZC_MC_CODEC* codec, const TZC_MC_SRC* sources, uint32_t count,
                         bool visionForm, McSlotList slots, TZC_MC_INST* inst) {
    if (count > slots.count) return 0;
    for (uint32_t i = 0; i < count; ++i) {
        if (!_tzcMC_EncodeSrcToSlot(codec, &sources[i], visionForm, slots.slots[i], inst)) return 0;
    }
    return 1;
}

// Empty slots leave no gap: with slots 0 and 2 filled, slot 2 becomes sources[1]. The index is
// therefore not the slot number, and sourceCount must hold a valid start value on entry.
void mcDecodeSources(const TZC_MC_INST* inst, bool visionForm, uint32_t slotMask,
                     TZC_MC_DECODED_INST* decoded) {
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot) {
        if (slotMask >> slot & 1) {
            decoded->sourceCount += _tzcMC_DecodeSrcFromSlot(
                decoded, inst, visionForm, slot, &decoded->sources[decoded->sourceCount]);
        }
    }
}

// Bit 3 of the type lies in word 1 among the bits of kImageForm and kPackSelect, so image accesses
// and packs cannot have it.
static bool hasWideType(uint32_t category) {
    return category == MC_CAT_LOAD || category == MC_CAT_STORE;
}

// Type 10 is stored as 0 in bit 0, 1 in bits 1 and 2, and 1 in bit 3. In a category without bit 3
// it is decoded as 2.
void mcEncodeType(uint32_t category, uint32_t dataType, TZC_MC_INST* inst) {
    mcSet(*inst, kTypeBit0, dataType);
    mcSet(*inst, kTypeBits12, dataType >> 1);
    // Elsewhere the 64-bit and normalised types stand for the integers of the same lower bits.
    if (hasWideType(category)) mcSet(*inst, kTypeBit3, dataType >> 3);
}

void mcDecodeType(uint32_t category, const TZC_MC_INST* inst, TZC_MC_DECODED_INST* decoded) {
    decoded->control.dataType = mcGet(*inst, kTypeBit0) | mcGet(*inst, kTypeBits12) << 1;
    if (hasWideType(category)) decoded->control.dataType |= mcGet(*inst, kTypeBit3) << 3;
}

void mcEncodeThread(const TZC_MC_CODEC* codec, uint32_t thread, TZC_MC_INST* inst) {
    // Outside dual-16 code these bits are bits 7 and 8 of the destination register, which a thread
    // would change.
    if (!codec->dual16) return;
    mcSet(*inst, kThreadLow, thread);
    mcSet(*inst, kThreadHigh, thread >> 1);
}

void mcDecodeThread(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst,
                    TZC_MC_DECODED_INST* decoded) {
    if (!codec->dual16) return;
    decoded->control.thread = mcGet(*inst, kThreadLow) | mcGet(*inst, kThreadHigh) << 1;
}

// The usual bit, bit 8 of the first word, lies within the five bits of the condition, so
// conditional categories keep the flag in word 1. Encoder and decoder must be given the same
// category to find it.
static McField endOfBlockField(uint32_t category) {
    const bool hasCondition = category == MC_CAT_ALU_COND || category == MC_CAT_ALU_01_COND;
    return hasCondition ? kEndOfBlockCond : kEndOfBlock;
}

void mcEncodeEndOfBlock(const TZC_MC_CODEC* codec, uint32_t category, uint32_t endOfBlock,
                        TZC_MC_INST* inst) {
    // On a chip without the feature the flag is dropped without an error and the bit stays as it
    // was.
    if (mcHasFeature(codec, TZC_HW_END_OF_BLOCK_BIT)) {
        mcSet(*inst, endOfBlockField(category), endOfBlock);
    }
}

void mcDecodeEndOfBlock(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                        TZC_MC_DECODED_INST* decoded) {
    if (mcHasFeature(codec, TZC_HW_END_OF_BLOCK_BIT)) {
        decoded->control.endOfBlock = mcGet(*inst, endOfBlockField(category));
    }
}
