// Callbacks that several families between the middle and the machine level use.
#pragma once

#include "lower/engine/notation.h"
#include "lower/patterns/callbacks.h"
#include "lower/patterns/lists.h"

namespace tzc {

// ---------------------------------------------------------------- predicates

bool _tzcPat_IsListedPatchId(PatternContext*, NUR_Inst*);
bool _tzcPat_IsNotFragmentShader(PatternContext*, NUR_Inst*);
bool _tzcPat_HasHwFeature42ForVG(PatternContext*, NUR_Inst*);
bool _tzcPat_IsNewRAEnabled(PatternContext*, NUR_Inst*);
// Of an instruction that reads the result of the first matched one: whether it would get the same
// if it computed that result again, in its own channels, from the first one's sources.
bool _tzcPat_CanRecomputeFirst(PatternContext*, NUR_Inst*);
// Of the same: whether it reads no channel of that register but those just written.
bool _tzcPat_ReadsOnlyFirstResult(PatternContext*, NUR_Inst*);
// Whether the condition also holds when a compared value is not a number.
bool _tzcPat_IsUnordered(PatternContext*, NUR_Inst*);

// The type of the symbol behind an operand that names an image, or an element of an array of them.
uint32_t imageTypeOf(const NUR_Shader* shader, const NUR_Operand* image);
template <uint32_t typeFlags>
bool imageHas(PatternContext* context, NUR_Inst* inst) {
    return typeInfo(imageTypeOf(context->shader, inst->src[0])).flags & typeFlags;
}

inline bool _tzcPat_Never(PatternContext*, NUR_Inst*) {
    return false;
}

// clang-format off
inline constexpr auto _tzcPat_HasCtxFeature2 = contextHas<&TZC_LOWER_CONTEXT::isFullLinkerChip>;
inline constexpr auto _tzcPat_HasCtxFeature22 = contextHas<&TZC_LOWER_CONTEXT::hasImmediates>;
inline constexpr auto _tzcPat_HasCtxFeature35 = contextHas<&TZC_LOWER_CONTEXT::hasIntTypeField>;
inline constexpr auto _tzcPat_HasHwFeature4 = chipHas<TZC_HW_EXTENDED_INSTS>;
inline constexpr auto _tzcPat_HasHwFeature9 = chipHas<TZC_HW_FLOOR_CEIL_SIGN>;
inline constexpr auto _tzcPat_HasHwFeature10 = chipHas<TZC_HW_SQRT_SIN_COS>;
inline constexpr auto _tzcPat_HasHwFeature11 = chipHas<TZC_HW_DIV_TRIG_PI>;
inline constexpr auto _tzcPat_NoHwFeature59 = unless<chipHas<TZC_HW_KEEP_JMP_OVER_JMP>>;
inline constexpr auto _tzcPat_HasHwFeature42And97 = allOf<chipHas<TZC_HW_B0_REGISTER>, chipHas<TZC_HW_MOVBIX_ANY_MASK>>;
inline constexpr auto _tzcPat_HasHwFeature42Not97 = allOf<chipHas<TZC_HW_B0_REGISTER>, unless<chipHas<TZC_HW_MOVBIX_ANY_MASK>>>;

inline constexpr auto _tzcPat_IsCLComputeShader = unless<_tzcPat_IsNotCLKernel>;
inline constexpr auto _tzcPat_IsSrc0UniformWithNewRA = allOf<sourceIs<0, isUniform>, _tzcPat_IsNewRAEnabled>;
inline constexpr auto _tzcPat_IsSrc1UniformWithNewRA = allOf<sourceIs<1, isUniform>, _tzcPat_IsNewRAEnabled>;
inline constexpr auto _tzcPat_IsDestPacked = destIs<isPacked>;

inline constexpr auto _tzcPat_IsSrc0ImmZero = sourceIs<0, hasBits<0>>;
inline constexpr auto _tzcPat_IsSrc1ImmZeroRaw = sourceIs<1, hasBits<0>>;
inline constexpr auto _tzcPat_IsSrc1ImmZero = _tzcPat_IsSrc1ImmZeroRaw;
inline constexpr auto _tzcPat_IsSrc2ImmZeroRaw = sourceIs<2, hasBits<0>>;
inline constexpr auto _tzcPat_IsSrc2ImmZero = _tzcPat_IsSrc2ImmZeroRaw;
inline constexpr auto _tzcPat_IsSrc0ImmF1 = sourceIs<0, isFloatValue<1.0f>>;
// clang-format on

// ---------------------------------------------------------------- actions

// The destination gets the operand's components, as many as it has channels.
void _tzcPat_SetDestTypeFromOperand(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_SetTypeFromDest(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_ClearModAndRound(PatternContext*, NUR_Inst*, NUR_Operand*);
// Marks a SWIZZLE as leaving nothing of what its destination held.
void markFullWrite(PatternContext*, NUR_Inst*, NUR_Operand*);

// A temporary that takes the whole register.
template <uint32_t typeId>
void setWholeType(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = typeId;
    if (operand->isDest) operand->swizzle = NUR_ENABLE_XYZW;
}

// clang-format off
inline constexpr auto _tzcPat_SetTypeFromDestB = _tzcPat_SetTypeFromDest;
inline constexpr auto _tzcPat_CopySrc0Type = typeAsSource0;
inline constexpr auto _tzcPat_SetDestTypeFromSrc0 = onDest<_tzcPat_SetTypeFromSrc0>;
inline constexpr auto _tzcPat_SetTypeBoolSameChannelsBase = setComponent<NUR_TYPE_BOOL>;
inline constexpr auto _tzcPat_SetSrc1I16DestInt = inTurn<onSource<1, setInt<16>>, onDest<_tzcPat_SetEnableXIntType>>;
// clang-format on

// What an unordered COMPARE o1, o2, o3 is made of: the ordered one, or either value is no number.
void dropUnordered(PatternContext*, NUR_Inst*, NUR_Operand*);
// clang-format off
#define TZC_UNORDERED_COMPARE_ROWS                                                                \
    emit(NUR_OP_COMPARE, NUR_COND_NAN, t1(_tzcPat_SetTypeBoolSameChannelsBase), o2),              \
    emit(NUR_OP_COMPARE, NUR_COND_NAN, t2(_tzcPat_SetTypeBoolSameChannelsBase), o3),              \
    emit(NUR_OP_COMPARE, kSame, t3(_tzcPat_SetTypeBoolSameChannelsBase), o2(dropUnordered), o3),  \
    emit(NUR_OP_OR_BITWISE, t4(_tzcPat_SetTypeBoolSameChannelsBase), t1, t2),                     \
    emit(NUR_OP_OR_BITWISE, t5(_tzcPat_SetTypeBoolSameChannelsBase), t3, t4),                     \
    emit(NUR_OP_COMPARE, NUR_COND_NZ, o1, t5)
// clang-format on

}  // namespace tzc
