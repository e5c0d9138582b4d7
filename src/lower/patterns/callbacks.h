// Further words that the tables of all levels share. Conditions that ask for the chip need a
// TZC_LOWER_CONTEXT; the others serve any run of the engine.
#pragma once

#include "lower/patterns/building_blocks.h"

namespace tzc {

// ---------------------------------------------------------------- operations for other callbacks

// Of an array or a pointer the type of what it holds; of a built-in type that type.
uint32_t _tzcLOWER_GetBaseTypeId(const NUR_Shader* shader, const NUR_Operand* operand);
// As many components as before; of a packed type, as many as it has channels.
void _tzcLOWER_SetComponentType(const NUR_Shader* shader, NUR_Operand* operand,
                                uint32_t componentTypeId);
// NUR_TexldFlag; 0 when the operand is no modifier.
uint32_t _tzcLOWER_GetTexldModifierFlags(const NUR_Operand* operand);
bool _tzcLOWER_IsFloatIntMixInFS(const PatternContext* context, const NUR_Operand* a,
                                 const NUR_Operand* b);
// Of an argument list, the first argument counts.
void copyShape(const NUR_Operand* from, NUR_Operand* to);
// Makes the label that `operand` names the target of the jump `distance` instructions from `inst`.
void linkJumpAt(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand, int32_t distance);

// Also of an array, or of a pointer to such values.
template <uint32_t typeFlags>
bool destHolds(PatternContext* context, NUR_Inst* inst) {
    return typeInfo(_tzcLOWER_GetBaseTypeId(context->shader, inst->dest)).flags & typeFlags;
}
template <uint32_t componentTypeId>
void setComponent(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    _tzcLOWER_SetComponentType(context->shader, operand, componentTypeId);
}
inline constexpr auto asUint = setComponent<NUR_TYPE_UINT>;
inline constexpr auto asInt = setComponent<NUR_TYPE_INT>;
inline constexpr auto asUshort = setComponent<NUR_TYPE_USHORT>;
inline constexpr auto asShort = setComponent<NUR_TYPE_SHORT>;
inline constexpr auto asFloat = setComponent<NUR_TYPE_FLOAT>;
inline constexpr auto asBool = setComponent<NUR_TYPE_BOOL>;

template <uint32_t index>
void shapeLikeSource(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    if (index < inst->srcCount) copyShape(inst->src[index], operand);
}
// For the destination of a LABEL row: the jumps so many rows up lead here.
template <int32_t... rows>
void linkJumpsBack(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    (linkJumpAt(context, inst, operand, -rows), ...);
}

void toNextRegister(PatternContext*, NUR_Inst*, NUR_Operand*);
// Takes the absolute value of what the operand gives; on complex opcodes, the conjugate.
void addAbsModifier(PatternContext*, NUR_Inst*, NUR_Operand*);

// ---------------------------------------------------------------- conditions

// Programs go the whole way through NUR, and no legacy code generator follows.
bool hasFullLinker(PatternContext*, NUR_Inst*);
bool hasTexldModifier(PatternContext*, NUR_Inst*);
bool isBetweenInts(PatternContext*, NUR_Inst*);
// Of a CONVERT: whether it does more than move the bits.
bool changesWidthOrValue(PatternContext*, NUR_Inst*);
bool isPlainCopy(PatternContext*, NUR_Inst*);
// The instruction does not write what the first one reads, so that a later row can read it again.
bool keepsFirstSources(PatternContext*, NUR_Inst*);

// ---------------------------------------------------------------- setters

// What stands for zero where a logarithm must stay finite.
void setLeastForLog2(PatternContext*, NUR_Inst*, NUR_Operand*);
// Leaves the reference value out of the coordinate.
void leaveOutReference(PatternContext*, NUR_Inst*, NUR_Operand*);
void readWrittenChannels(PatternContext*, NUR_Inst*, NUR_Operand*);
// Also makes the destination's register one of four channels.
void writeAllOfVec4(PatternContext*, NUR_Inst*, NUR_Operand*);
void negate(PatternContext*, NUR_Inst*, NUR_Operand*);
void makeUnsigned(PatternContext*, NUR_Inst*, NUR_Operand*);
// The operand alone, and with it the register that it names.
void readAsHighp(PatternContext*, NUR_Inst*, NUR_Operand*);
void makeHighp(PatternContext*, NUR_Inst*, NUR_Operand*);
void precisionLikeSource0(PatternContext*, NUR_Inst*, NUR_Operand*);
void reverseCondition(PatternContext*, NUR_Inst*, NUR_Operand*);
void clearCondition(PatternContext*, NUR_Inst*, NUR_Operand*);

// clang-format off
// Words of an image's descriptor, which takes two registers. A size is width | height << 16, a format
// channel order | channel type << 16.
inline constexpr auto readAddress = readIntX;
inline constexpr auto readSize = inTurn<readZ, setType<NUR_TYPE_UINT>>;
inline constexpr auto readSliceBytes = inTurn<readIntX, toNextRegister>;
inline constexpr auto readDepth = inTurn<readY, setType<NUR_TYPE_UINT>, toNextRegister>;
inline constexpr auto readFormat = inTurn<readSize, toNextRegister>;
// clang-format on

}  // namespace tzc
