// What lowering asks of an operand, and small changes to one.
#pragma once

#include <bit>

#include "nur/code/questions.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/operand.h"

namespace tzc {

// ---- types

inline uint32_t componentOf(const NUR_Operand* operand) {
    return typeInfo(operand).componentTypeId;
}
inline uint32_t componentBytes(const NUR_Operand* operand) {
    return builtinType(componentOf(operand)).byteSize;
}
// How CONV and I2I name a component type.
uint32_t _tzcLOWER_GetConvTypeCode(uint32_t componentTypeId);
// The type without its array levels.
uint32_t elementType(const NUR_Shader* shader, uint32_t typeId);

template <uint32_t flags>
bool hasTypeFlag(const NUR_Operand* operand) {
    return typeInfo(operand).flags & flags;
}
template <uint32_t... componentTypeIds>
bool hasComponent(const NUR_Operand* operand) {
    return ((componentOf(operand) == componentTypeIds) || ...);
}
template <uint32_t... typeIds>
bool hasType(const NUR_Operand* operand) {
    return ((operand->typeId == typeIds) || ...);
}

inline constexpr auto isSigned = hasTypeFlag<NUR_BUILTIN_SIGNED>;
inline constexpr auto isUnsigned = hasTypeFlag<NUR_BUILTIN_UNSIGNED>;
inline constexpr auto isBool = hasTypeFlag<NUR_BUILTIN_BOOL>;
inline constexpr auto isIntOrBool = hasTypeFlag<NUR_BUILTIN_INTEGER_OR_BOOL>;
inline constexpr auto isPacked = hasTypeFlag<NUR_BUILTIN_PACKED>;
inline constexpr auto isInt8 = hasComponent<NUR_TYPE_CHAR, NUR_TYPE_UCHAR>;
inline constexpr auto isInt16 = hasComponent<NUR_TYPE_SHORT, NUR_TYPE_USHORT>;
inline constexpr auto isInt32 = hasComponent<NUR_TYPE_INT, NUR_TYPE_UINT>;
inline constexpr auto isInt64 = hasComponent<NUR_TYPE_INT64, NUR_TYPE_UINT64>;

// ---- values

inline bool isDefined(const NUR_Operand* operand) {
    return operand && operand->kind != NUR_OPND_UNDEF && operand->kind != NUR_OPND_NONE;
}
inline bool isImmediate(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_IMMEDIATE;
}
// Whether the operand has neither modifier nor rounding. It may still be shifted, as an offset is.
inline bool isUnmodified(const NUR_Operand* operand) {
    return !operand->modifier && !operand->rounding;
}
inline void clearModifiers(NUR_Operand* operand) {
    operand->modifier = 0;
    operand->modifierOrder = NUR_MODORDER_NONE;
    operand->rounding = NUR_ROUND_NONE;
}

// ---- channels

inline uint32_t enabledCount(const NUR_Operand* dest) {
    return channelCount(dest->swizzle);
}
// The channels that the swizzle names, whether or not the instruction needs them.
inline uint32_t channelsSelected(const NUR_Operand* source) {
    return NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, source->swizzle);
}
// Whether a source has the same value in all channels.
inline bool isReplicated(const NUR_Operand* source) {
    return isImmediate(source) || std::has_single_bit(channelsSelected(source));
}

// ---- registers

// Whether any register of one is a register of the other, whatever the channels. An index in a
// register is not asked for: LDARR and STARR have taken those over before (array_access.cpp).
bool shareRegister(const NUR_Operand* a, const NUR_Operand* b);

// Gives the newest register, made without a type, its type and the further registers that this
// takes.
TZC_ERR finishTemporary(NUR_Shader* shader, NUR_Symbol* temporary, uint32_t typeId);

// Makes the operand name the symbol itself. Its type and channels stay.
void pointAt(NUR_Operand* operand, NUR_Symbol* symbol);

// Makes an operand of registers or of a uniform name the register `offset` further on.
TZC_ERR advanceRegister(NUR_Shader* shader, NUR_Operand* operand, uint32_t offset);

// Makes the operand a uniform that holds these words.
TZC_ERR setConstantUniform(NUR_Shader* shader, NUR_Operand* operand, uint32_t typeId,
                           std::span<const uint32_t> words);

}  // namespace tzc
