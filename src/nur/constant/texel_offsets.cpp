// Texel offsets that are known at compile time. An instruction takes an offset in one word, with
// five bits for each coordinate, x in the lowest ones.
#include "nur/constant/fold.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/operand.h"

using namespace tzc;

namespace {

// The five bits of one coordinate.
uint32_t offsetBits(uint32_t typeId, uint32_t value) {
    const uint32_t flags = builtinType(typeId).flags;
    const bool fits = flags & NUR_BUILTIN_SIGNED     ? value + 16 < 32
                      : flags & NUR_BUILTIN_UNSIGNED ? value < 16
                                                     : false;
    return fits ? value & 31 : NUR_OFFSET_DOES_NOT_FIT;
}

// The offset as the instruction wants it. An immediate has been packed before, if isPacked says so,
// or it is one number for x and y alike.
uint32_t packOffset(NUR_Shader* shader, const NUR_Operand* operand, bool isPacked) {
    if (!NUR_Operand_IsConstOrInitUniform(operand)) return NUR_OFFSET_DOES_NOT_FIT;
    if (operand->kind == NUR_OPND_IMMEDIATE) {
        if (!wordTypeOf(operand->typeId)) return NUR_OFFSET_DOES_NOT_FIT;
        const bool isInteger =
            builtinType(operand->typeId).flags & (NUR_BUILTIN_SIGNED | NUR_BUILTIN_UNSIGNED);
        if (isPacked && isInteger) return operand->immediate;
        const uint32_t bits = offsetBits(operand->typeId, operand->immediate);
        return bits == NUR_OFFSET_DOES_NOT_FIT ? bits : bits | bits << 5;
    }
    NUR_Const value;
    return readValue(shader, operand, &value) ? NUR_Const_Pack5BitOffsets(&value)
                                              : NUR_OFFSET_DOES_NOT_FIT;
}

}  // namespace

uint32_t NUR_Const_Fits5BitOffset(const NUR_Const* constant) {
    return isBuiltinType(constant->typeId) &&
           NUR_Const_Pack5BitOffsets(constant) != NUR_OFFSET_DOES_NOT_FIT;
}

uint32_t NUR_Operand_Fits5BitOffset(NUR_Shader* shader, const NUR_Operand* operand) {
    return packOffset(shader, operand, /*isPacked=*/false) != NUR_OFFSET_DOES_NOT_FIT;
}

uint32_t NUR_Const_Pack5BitOffsets(const NUR_Const* constant) {
    const uint32_t count =
        isBuiltinType(constant->typeId) ? builtinType(constant->typeId).componentCount : 0;
    if (count == 0) return 0;  // nothing to pack
    if (count > 4 || !wordTypeOf(constant->typeId)) return NUR_OFFSET_DOES_NOT_FIT;
    uint32_t packed = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t bits = offsetBits(constant->typeId, constant->value.u32[i]);
        if (bits == NUR_OFFSET_DOES_NOT_FIT) return bits;
        packed |= bits << (5 * i);
    }
    return packed;
}

uint32_t NUR_Operand_Pack5BitOffset(NUR_Shader* shader, void*, NUR_Operand* operand,
                                    uint32_t alreadyPacked) {
    const uint32_t packed = packOffset(shader, operand, alreadyPacked);
    // An offset of 0 needs no packing.
    if (packed == 0 || packed == NUR_OFFSET_DOES_NOT_FIT) return 0;
    NUR_Operand_SetImmediateInt(operand, static_cast<int32_t>(packed));
    operand->flags |= NUR_OPNDFLAG_5BIT_OFFSET;
    return 1;
}
