// Further words that the tables of all levels share. But for hasFullLinker, they serve any run of
// the engine.
#pragma once

#include "lower/patterns/building_blocks.h"

namespace tzc {

// ---------------------------------------------------------------- operations for other callbacks

// The operand keeps its number of components, but a packed one gets as many as it has channels.
void _tzcLOWER_SetComponentType(NUR_Operand* operand, uint32_t componentTypeId);
// NUR_TexldFlag; 0 when the operand is no modifier.
uint32_t _tzcLOWER_GetTexldModifierFlags(const NUR_Operand* operand);
// Whether a fragment shader has a float in one and an integer in the other. Only such a shader can
// run in dual-16 mode, where a selection between them would change the value's width.
bool _tzcLOWER_IsFloatIntMixInFS(const PatternContext* context, const NUR_Operand* a,
                                 const NUR_Operand* b);
// Gives `to` the type and channels of `from`, or of its first argument when that is an argument
// list.
void copyShape(const NUR_Operand* from, NUR_Operand* to);
// Makes the label that `operand` names the target of the jump that stands so far before `inst`.
void linkJumpAt(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand, uint32_t rowsBack);

template <uint32_t componentTypeId>
void setComponent(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    _tzcLOWER_SetComponentType(operand, componentTypeId);
}
inline constexpr auto asUint = setComponent<NUR_TYPE_UINT>;
inline constexpr auto asInt = setComponent<NUR_TYPE_INT>;
inline constexpr auto asUshort = setComponent<NUR_TYPE_USHORT>;
inline constexpr auto asShort = setComponent<NUR_TYPE_SHORT>;
inline constexpr auto asFloat = setComponent<NUR_TYPE_FLOAT>;
inline constexpr auto asBool = setComponent<NUR_TYPE_BOOL>;

template <uint32_t index>
void shapeLikeSource(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    copyShape(inst->src[index], operand);
}
// At the destination of a LABEL row: makes this label the target of the jumps that stand so many
// rows before it.
template <uint32_t... rows>
void linkJumpsBack(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    (linkJumpAt(context, inst, operand, rows), ...);
}

// To the register behind its own.
void toNextRegister(PatternContext*, NUR_Inst*, NUR_Operand*);
// Adds the absolute value to the operand's modifiers; on complex opcodes, that is the conjugate.
void addAbsModifier(PatternContext*, NUR_Inst*, NUR_Operand*);

// ---------------------------------------------------------------- conditions

// Programs are linked and compiled as NUR, and no legacy code generator follows. Asks the request
// of the compile, which must be the callback data of the run.
bool hasFullLinker(PatternContext*, NUR_Inst*);
bool hasTexldModifier(PatternContext*, NUR_Inst*);
// Whether source and destination are integers or booleans.
bool isBetweenInts(PatternContext*, NUR_Inst*);
// Whether a CONVERT does more than move the bits.
bool changesWidthOrValue(PatternContext*, NUR_Inst*);
// Whether source and destination have the same component type, and no modifier changes the value.
bool isPlainCopy(PatternContext*, NUR_Inst*);
// Whether the sources of the first instruction are not overwritten, so that a later row can read
// them again.
bool keepsFirstSources(PatternContext*, NUR_Inst*);

// ---------------------------------------------------------------- actions

void readWrittenChannels(PatternContext*, NUR_Inst*, NUR_Operand*);
// Makes the destination all four channels, and its register one of four.
void writeAllOfVec4(PatternContext*, NUR_Inst*, NUR_Operand*);
void negate(PatternContext*, NUR_Inst*, NUR_Operand*);
// An integer of the same size, where asUint gives one of 32 bits.
void makeUnsigned(PatternContext*, NUR_Inst*, NUR_Operand*);
// Reads the operand with high precision; makeHighp also gives this to the register that it names.
void readAsHighp(PatternContext*, NUR_Inst*, NUR_Operand*);
void makeHighp(PatternContext*, NUR_Inst*, NUR_Operand*);
void precisionLikeSource0(PatternContext*, NUR_Inst*, NUR_Operand*);
void reverseCondition(PatternContext*, NUR_Inst*, NUR_Operand*);
// For the same sources in the other order.
void swapCondition(PatternContext*, NUR_Inst*, NUR_Operand*);
void clearCondition(PatternContext*, NUR_Inst*, NUR_Operand*);

// clang-format off
// Words of an image's descriptor, which takes two registers. A size is width | height << 16, and a
// format channel order | channel type << 16.
inline constexpr auto readAddress = readIntX;
inline constexpr auto readSize = inTurn<readZ, setType<NUR_TYPE_UINT>>;
inline constexpr auto readSliceBytes = inTurn<readIntX, toNextRegister>;
inline constexpr auto readDepth = inTurn<readY, setType<NUR_TYPE_UINT>, toNextRegister>;
inline constexpr auto readFormat = inTurn<readSize, toNextRegister>;
// clang-format on

}  // namespace tzc
