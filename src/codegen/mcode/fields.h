// Where the fields of a machine instruction lie, and the routines that the encoders and decoders of
// the categories share.
#pragma once

#include <array>

#include "codegen/mcode/inst.h"

// The encoding categories. Operations of one category have the same operands in the same places;
// a number in a name is a source slot.
enum McCategory : uint32_t {
    MC_CAT_NONE = 0,
    MC_CAT_PLAIN = 1,
    MC_CAT_ALU = 2,
    MC_CAT_ALU_COND = 3,
    MC_CAT_ALU_01 = 4,
    MC_CAT_ALU_01_COND = 5,
    MC_CAT_ALU_02 = 6,
    MC_CAT_ALU_12 = 7,
    MC_CAT_ALU_0 = 8,
    MC_CAT_ALU_2 = 10,
    MC_CAT_PACK = 11,
    MC_CAT_TEXTURE = 12,
    MC_CAT_TEXTURE_EXT = 13,
    MC_CAT_LOAD = 14,
    MC_CAT_IMG_LOAD = 15,
    MC_CAT_STORE = 16,
    MC_CAT_IMG_STORE = 17,
    MC_CAT_IMG_ATOM = 18,
    MC_CAT_STORE_ATTR = 19,
    MC_CAT_SELECT_MAP = 20,
    // By where the target is: in a field of its own; in slot 2, as in all dual-16 code; in a
    // register. The last kind has a condition too, but the chip gives it no values to compare.
    MC_CAT_BRANCH_PC = 21,
    MC_CAT_BRANCH_IMMEDIATE = 22,
    MC_CAT_BRANCH_REGISTER = 23,
    MC_CAT_CALL_PC = 24,
    MC_CAT_CALL_REGISTER = 25,
    MC_CAT_LOOP = 26,
    MC_CAT_EMIT = 27,
    MC_CAT_CONV = 28,
    MC_CAT_VX_SCATTER = 29,
    MC_CAT_COMPLEX = 31,
    MC_CAT_COUNT = 32,
};

struct McField {
    uint8_t word;
    uint8_t shift;
    uint8_t width;

    constexpr uint32_t limit() const { return (uint32_t{1} << width) - 1; }
};

constexpr uint32_t mcGet(const TZC_MC_INST& inst, McField field) {
    return (inst.word[field.word] >> field.shift) & field.limit();
}
// Higher bits of the value are cut off.
constexpr void mcSet(TZC_MC_INST& inst, McField field, uint32_t value) {
    uint32_t& word = inst.word[field.word];
    word = (word & ~(field.limit() << field.shift)) | ((value & field.limit()) << field.shift);
}

namespace mcField {
inline constexpr McField kOpcodeLow{0, 0, 6};
inline constexpr McField kOpcodeHigh{2, 16, 1};
inline constexpr McField kCondition{0, 6, 5};
inline constexpr McField kBigEndian{0, 6, 1};
inline constexpr McField kUnaligned{0, 7, 1};
inline constexpr McField kEndOfBlock{0, 8, 1};
inline constexpr McField kEndOfBlockCond{1, 6, 1};  // beside a condition
inline constexpr McField kSaturate{0, 11, 1};
inline constexpr McField kInfX0To0{0, 27, 1};

inline constexpr McField kDestValid{0, 12, 1};
inline constexpr McField kDestRelative{0, 13, 3};
inline constexpr McField kDestRegLow{0, 16, 7};
inline constexpr McField kDestRegBit7{3, 13, 1};
inline constexpr McField kDestRegBit8{3, 24, 1};
inline constexpr McField kDestHighPrecision{3, 31, 1};
inline constexpr McField kWriteMask{0, 23, 4};
inline constexpr McField kRangeFirst{0, 23, 4};
inline constexpr McField kRangeLast{0, 27, 4};

// In dual-16 code, where a register number has seven bits only; see kMcLastDual16Register.
inline constexpr McField kThreadLow{3, 13, 1};
inline constexpr McField kThreadHigh{3, 24, 1};

inline constexpr McField kTypeBit0{1, 21, 1};
inline constexpr McField kTypeBits12{2, 30, 2};
inline constexpr McField kTypeBit3{1, 9, 1};
inline constexpr McField kRounding{1, 0, 2};
inline constexpr McField kPack{1, 2, 1};
inline constexpr McField kDenorm{1, 10, 1};
inline constexpr McField kSkpHp{1, 7, 1};
inline constexpr McField kLocal{1, 8, 1};

inline constexpr McField kOffsetShift{1, 3, 3};
inline constexpr McField kOffsetTimes3{1, 6, 1};
inline constexpr McField kImageForm{1, 2, 9};  // 1 marks the vision form of an image access

// ZEMI is the opcode of all vision instructions. Its sub-opcode lies in three pieces, by its bits.
inline constexpr McField kZemiSub02{0, 13, 3};
inline constexpr McField kZemiSub3{0, 31, 1};
inline constexpr McField kZemiSub45{1, 0, 2};
inline constexpr McField kZemiState{1, 2, 9};
inline constexpr McField kSourceBin{1, 22, 4};

// Each of these belongs to the operations named. Others have something else in its bits.
inline constexpr McField kExtendedOpcode{3, 4, 8};       // EXTENDED
inline constexpr McField kComplexOpcode{1, 3, 4};        // CMPLX
inline constexpr McField kStage{1, 3, 2};                // LOAD_ATTR, STORE_ATTR
inline constexpr McField kLinear{1, 6, 1};               // the same
inline constexpr McField kPackSelect{1, 3, 8};           // MC_CAT_PACK
inline constexpr McField kSelectMapRange{1, 3, 4};       // MC_CAT_SELECT_MAP
inline constexpr McField kSelectMapComponent{1, 10, 1};  // the same
inline constexpr McField kBranchWord1{3, 4, 1};          // MC_CAT_BRANCH_PC; unknown, never set
inline constexpr McField kEmitRestart{1, 3, 1};          // MC_CAT_EMIT
inline constexpr McField kEmitGoesOn{1, 4, 1};           // the same; with 0 it ends the stage
inline constexpr McField kConvWord1{1, 2, 1};            // MC_CAT_CONV; unknown, never set
inline constexpr McField kConvDestPacked{1, 7, 1};       // the same
inline constexpr McField kConvSourcePacked{1, 8, 1};     // the same

inline constexpr McField kSampler{0, 27, 5};
inline constexpr McField kSamplerRelative{1, 0, 3};
inline constexpr McField kSamplerSwizzle{1, 3, 8};

inline constexpr McField kTargetPc{3, 7, 20};  // of branch, call and loop; not with source 2
}  // namespace mcField

inline constexpr uint32_t kMcLastRegister = 511, kMcLastDual16Register = 127;

struct McSlotFields {
    McField valid, reg, swizzle, negate, absolute, relative, type;
};

inline constexpr McSlotFields kMcSlots[3] = {
    {{1, 11, 1}, {1, 12, 9}, {1, 22, 8}, {1, 30, 1}, {1, 31, 1}, {2, 0, 3}, {2, 3, 3}},
    {{2, 6, 1}, {2, 7, 9}, {2, 17, 8}, {2, 25, 1}, {2, 26, 1}, {2, 27, 3}, {3, 0, 3}},
    {{3, 3, 1}, {3, 4, 9}, {3, 14, 8}, {3, 22, 1}, {3, 23, 1}, {3, 25, 3}, {3, 28, 3}},
};
inline constexpr uint32_t kMcSlotCount = 3;

// The slots that take an instruction's sources, in their order.
struct McSlotList {
    uint32_t count;
    uint8_t slots[kMcSlotCount];
};
inline constexpr McSlotList kMcAllSlots{3, {0, 1, 2}};

inline bool mcHasFeature(const TZC_MC_CODEC* codec, uint32_t feature) {
    return codec->hwConfig && ztHW_HasFeature(codec->hwConfig, feature);
}

template <class... Opcodes>
constexpr bool mcIsAny(uint32_t opcode, Opcodes... opcodes) {
    return ((opcode == opcodes) || ...);
}
constexpr bool mcIsAtomic(uint32_t opcode) {
    return opcode >= MC_OP_ATOM_ADD && opcode <= MC_OP_ATOM_XOR;
}
constexpr bool mcIsImageAccess(uint32_t opcode) {
    return mcIsAny(opcode, MC_OP_IMG_LOAD, MC_OP_IMG_LOAD_3D, MC_OP_IMG_STORE, MC_OP_IMG_STORE_3D,
                   MC_PSEUDO_IMG_STORE, MC_PSEUDO_IMG_STORE_3D);
}
// The operations whose first word holds memory flags.
constexpr bool mcIsMemoryAccess(uint32_t opcode) {
    return mcIsAtomic(opcode) || mcIsImageAccess(opcode) ||
           mcIsAny(opcode, MC_OP_LOAD, MC_OP_STORE, MC_OP_LOADP, MC_OP_STOREP, MC_OP_IMG_ATOM,
                   MC_PSEUDO_STORE, MC_PSEUDO_STOREP);
}
// The operations that can make infinity times 0 a 0.
constexpr bool mcHasInfX0To0(uint32_t opcode) {
    return (opcode >= MC_OP_MAD && opcode <= MC_OP_DP4) || opcode == MC_OP_MULLO ||
           (opcode >= MC_OP_DP2 && opcode <= MC_OP_NORM_MUL);
}
// The vision products whose last source is a block of four constant registers.
constexpr bool mcIsConstantBlockProduct(uint32_t zemiSubOpcode) {
    return (zemiSubOpcode >= MC_VX_DP16X1 && zemiSubOpcode <= MC_VX_DP2X8) ||
           (zemiSubOpcode >= MC_VX_DP32X1 && zemiSubOpcode <= MC_VX_DP2X16);
}

// The opcode that is encoded for a variant; any other opcode is its own.
uint32_t mcEncodedOpcode(uint32_t opcode);
// The variant of a store that has a destination; any other opcode stays.
uint32_t mcStoreWithDest(uint32_t opcode);
// Whether it writes no register. Its destination only says which channels it stores.
bool mcIsPlainStore(uint32_t opcode, uint32_t subOpcode);

uint32_t mcGetOpcode(const TZC_MC_INST* inst);
void mcSetOpcode(uint32_t opcode, TZC_MC_INST* inst);
// The extended opcode or the sub-opcode of a vision instruction; else MC_NO_SUB_OPCODE.
uint32_t mcGetSubOpcode(uint32_t opcode, const TZC_MC_INST* inst);
void mcSetSubOpcode(const TZC_MC_CODEC* codec, uint32_t opcode, uint32_t subOpcode,
                    TZC_MC_INST* inst);

// The encoders return 0 for an operand that has no place in the instruction. In the vision form,
// which some image accesses have too, the destination is a range of components.
uint32_t mcEncodeDest(const TZC_MC_CODEC* codec, const TZC_MC_DEST* dest, bool visionForm,
                      TZC_MC_INST* inst);
uint32_t mcEncodeRange(const TZC_MC_DEST* dest, TZC_MC_INST* inst);
uint32_t mcEncodeSources(const TZC_MC_CODEC* codec, const TZC_MC_SRC* sources, uint32_t count,
                         bool visionForm, McSlotList slots, TZC_MC_INST* inst);
void mcDecodeDest(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst, bool visionForm,
                  TZC_MC_DECODED_INST* decoded);
void mcDecodeRange(const TZC_MC_INST* inst, TZC_MC_DEST* dest);
// Appends the sources in the slots of the mask.
void mcDecodeSources(const TZC_MC_INST* inst, bool visionForm, uint32_t slotMask,
                     TZC_MC_DECODED_INST* decoded);

void mcEncodeType(uint32_t category, uint32_t dataType, TZC_MC_INST* inst);
void mcDecodeType(uint32_t category, const TZC_MC_INST* inst, TZC_MC_DECODED_INST* decoded);
void mcEncodeThread(const TZC_MC_CODEC* codec, uint32_t thread, TZC_MC_INST* inst);
void mcDecodeThread(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst,
                    TZC_MC_DECODED_INST* decoded);
void mcEncodeEndOfBlock(const TZC_MC_CODEC* codec, uint32_t category, uint32_t endOfBlock,
                        TZC_MC_INST* inst);
void mcDecodeEndOfBlock(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                        TZC_MC_DECODED_INST* decoded);

using McEncoder = uint32_t (*)(const TZC_MC_CODEC* codec, uint32_t category,
                               const TZC_MC_DECODED_INST* decoded, TZC_MC_INST* inst);
using McDecoder = uint32_t (*)(const TZC_MC_CODEC* codec, uint32_t category,
                               const TZC_MC_INST* inst, TZC_MC_DECODED_INST* decoded);

// The encoders and decoders of several categories.
uint32_t mcEncodeAlu(const TZC_MC_CODEC* codec, uint32_t category,
                     const TZC_MC_DECODED_INST* decoded, TZC_MC_INST* inst);
uint32_t mcDecodeAlu(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                     TZC_MC_DECODED_INST* decoded);
uint32_t mcEncodeMemoryAccess(const TZC_MC_CODEC* codec, uint32_t category,
                              const TZC_MC_DECODED_INST* decoded, TZC_MC_INST* inst);
uint32_t mcDecodeMemoryAccess(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                              TZC_MC_DECODED_INST* decoded);
uint32_t mcEncodePlain(const TZC_MC_CODEC* codec, uint32_t category,
                       const TZC_MC_DECODED_INST* decoded, TZC_MC_INST* inst);
uint32_t mcDecodePlain(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                       TZC_MC_DECODED_INST* decoded);

extern "C" {

// By category; null where no operation has it.
extern const std::array<McEncoder, MC_CAT_COUNT> _tzcMC_Encoders;
extern const std::array<McDecoder, MC_CAT_COUNT> _tzcMC_Decoders;

// The record is a TZC_MC_DECODED_INST, or a TZC_MC_INST when decoding.
uint32_t _tzcMC_GetCategory(const TZC_MC_CODEC* codec, uint32_t opcode, uint32_t subOpcode,
                            const void* record, uint32_t decoding);

// One source; the vision form has no negate and absolute bits, and no swizzle in slot 0.
uint32_t _tzcMC_EncodeSrcToSlot(const TZC_MC_CODEC* codec, const TZC_MC_SRC* src,
                                uint32_t visionForm, uint32_t slot, TZC_MC_INST* inst);
// 0 when the slot is empty.
uint32_t _tzcMC_DecodeSrcFromSlot(const TZC_MC_DECODED_INST* decoded, const TZC_MC_INST* inst,
                                  uint32_t visionForm, uint32_t slot, TZC_MC_SRC* src);
// Writes the numbers of the empty slots and returns how many they are.
uint32_t _tzcMC_GetFreeSrcSlots(const TZC_MC_INST* inst, uint32_t* slots);

// What most categories have in common: destination, sources, types and modifiers.
uint32_t _tzcMC_EncodeCommon(const TZC_MC_CODEC* codec, uint32_t category,
                             const TZC_MC_DECODED_INST* decoded, const McSlotList* slotList,
                             TZC_MC_INST* inst);
uint32_t _tzcMC_DecodeCommon(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                             uint32_t slotMask, TZC_MC_DECODED_INST* decoded);

uint32_t _tzcMC_EncodeMemory(const TZC_MC_CODEC* codec, uint32_t category,
                             const TZC_MC_DECODED_INST* decoded, uint32_t isImage,
                             uint32_t isImageAtomic, TZC_MC_INST* inst);
uint32_t _tzcMC_DecodeMemory(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                             uint32_t slotMask, uint32_t isImage, uint32_t isImageAtomic,
                             TZC_MC_DECODED_INST* decoded);

uint32_t _tzcMC_EncodeTexture(const TZC_MC_CODEC* codec, uint32_t category,
                              const TZC_MC_DECODED_INST* decoded, TZC_MC_INST* inst);
uint32_t _tzcMC_DecodeTexture(const TZC_MC_CODEC* codec, uint32_t category, const TZC_MC_INST* inst,
                              TZC_MC_DECODED_INST* decoded);

}  // extern "C"
