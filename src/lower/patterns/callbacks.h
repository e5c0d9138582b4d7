// The predicates and actions that the tables of all levels share. Those that ask for the chip need
// a TZC_LOWER_CONTEXT; the others serve any run of the engine.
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
TZC_ERR _tzcPat_MoveToNextRegister(NUR_Shader* shader, NUR_Operand* operand);
// Of an argument list, the first argument counts.
void _tzcPat_SetTypeAndEnableFromOperand(const NUR_Operand* from, NUR_Operand* to);
// Makes the label that `operand` names the target of the jump `distance` instructions from `inst`.
void _tzcPat_LinkJumpAt(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand,
                        int32_t distance);

template <uint32_t typeFlags>
bool destBaseHas(PatternContext* context, NUR_Inst* inst) {
    return typeInfo(_tzcLOWER_GetBaseTypeId(context->shader, inst->dest)).flags & typeFlags;
}
template <uint32_t componentTypeId>
void setComponent(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    _tzcLOWER_SetComponentType(context->shader, operand, componentTypeId);
}
template <uint32_t index>
void typeLikeSource(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    if (index < inst->srcCount) _tzcPat_SetTypeAndEnableFromOperand(inst->src[index], operand);
}
// For the destination of a LABEL row: the jumps so many rows up lead here.
template <int32_t... rows>
void linkJumpsBack(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    (_tzcPat_LinkJumpAt(context, inst, operand, -rows), ...);
}

void toNextRegister(PatternContext*, NUR_Inst*, NUR_Operand*);
void typeAsSource0(PatternContext*, NUR_Inst*, NUR_Operand*);
// Takes the absolute value of what the operand gives; on complex opcodes, the conjugate.
void addAbsModifier(PatternContext*, NUR_Inst*, NUR_Operand*);

// ---------------------------------------------------------------- predicates

bool _tzcPat_IsShaderFlag80(PatternContext*, NUR_Inst*);
bool _tzcPat_IsNotCLKernel(PatternContext*, NUR_Inst*);
bool _tzcPat_IsFullNewLinker(PatternContext*, NUR_Inst*);
bool _tzcPat_IsSrc1FloatImmOrConst(PatternContext*, NUR_Inst*);
bool _tzcPat_HasTexldModifier(PatternContext*, NUR_Inst*);
bool _tzcPat_IsDestAndSrc0BaseInt(PatternContext*, NUR_Inst*);
bool _tzcPat_NeedsConversion(PatternContext*, NUR_Inst*);
bool _tzcPat_IsPlainCopy(PatternContext*, NUR_Inst*);
// For a row that is followed by others which read its sources again.
bool _tzcPat_SparesMatchedSources(PatternContext*, NUR_Inst*);

// clang-format off
inline constexpr auto _tzcPat_IsNotFullNewLinker = unless<_tzcPat_IsFullNewLinker>;
inline constexpr auto _tzcPat_HasCtxFeature4 = contextHas<&TZC_LOWER_CONTEXT::hasExtendedInsts>;
inline constexpr auto _tzcPat_NotCtxFeature4 = unless<_tzcPat_HasCtxFeature4>;
inline constexpr auto _tzcPat_NoConversionNeeded = unless<_tzcPat_NeedsConversion>;

inline constexpr auto _tzcPat_IsDestOneComponent = destIs<enablesChannels<1>>;
inline constexpr auto _tzcPat_IsDestTwoComponents = destIs<enablesChannels<2>>;
inline constexpr auto _tzcPat_IsDestThreeComponents = destIs<enablesChannels<3>>;
inline constexpr auto _tzcPat_IsDestEnableXYZW = destIs<enablesChannels<4>>;
inline constexpr auto _tzcPat_IsDestNotOneComponent = unless<_tzcPat_IsDestOneComponent>;

inline constexpr auto _tzcPat_IsDestBaseIntOrBool = destBaseHas<NUR_BUILTIN_INTEGER_OR_BOOL>;
inline constexpr auto _tzcPat_IsDestBaseFloat = destBaseHas<NUR_BUILTIN_FLOAT>;
inline constexpr auto _tzcPat_IsDestBool = destIs<isBool>;
inline constexpr auto _tzcPat_IsDestFloat = destIs<isFloat>;
inline constexpr auto _tzcPat_IsDestHalf = destIs<hasComponent<NUR_TYPE_HALF>>;
inline constexpr auto _tzcPat_IsDestIntOrBool = destIs<isIntOrBool>;
inline constexpr auto _tzcPat_IsDestInt32 = destIs<isInt32>;
inline constexpr auto _tzcPat_IsDestInt16 = destIs<isInt16>;
inline constexpr auto _tzcPat_IsDestPackedInt = destIs<isIntOrBool, isPacked>;
inline constexpr auto _tzcPat_IsDestNotPackedInt = unless<_tzcPat_IsDestPackedInt>;
inline constexpr auto _tzcPat_IsDestSigned = destIs<hasComponent<NUR_TYPE_INT, NUR_TYPE_SHORT, NUR_TYPE_CHAR>>;
inline constexpr auto _tzcPat_IsDestUnsignedOrBool = destIs<hasComponent<NUR_TYPE_UINT, NUR_TYPE_USHORT, NUR_TYPE_UCHAR, NUR_TYPE_BOOL>>;
inline constexpr auto _tzcPat_IsDestHighp = destIs<isHighp>;
inline constexpr auto _tzcPat_IsDestNotHighp = unless<_tzcPat_IsDestHighp>;
inline constexpr auto _tzcPat_IsSrc0Unsigned = sourceIs<0, isUnsigned>;
// clang-format on

// ---------------------------------------------------------------- actions

// What stands for zero where a logarithm must stay finite.
void _tzcPat_SetImmFloatZeroOrMinNormal(PatternContext*, NUR_Inst*, NUR_Operand*);
// Leaves the reference value out of the coordinate.
void _tzcPat_SetSwizzleForShadowSampler(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_SetSwizzleFromDestEnable(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_SetEnableXYZWVec4Symbol(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_NegateOperand(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_SetTypeUnsigned(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_SetPrecisionHighp(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_SetPrecisionFromSrc0(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_SetSymbolPrecisionHighp(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_ReverseCondition(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_ClearCondition(PatternContext*, NUR_Inst*, NUR_Operand*);

// clang-format off
inline constexpr auto _tzcPat_SetImmUint0 = setUint<0>;
inline constexpr auto _tzcPat_SetImmUint1 = setUint<1>;
inline constexpr auto _tzcPat_SetImmUint16 = setUint<16>;
inline constexpr auto _tzcPat_SetImmUint0xFFFF = setUint<0xffff>;
inline constexpr auto _tzcPat_SetImmInt0 = setInt<0>;
inline constexpr auto _tzcPat_SetImmInt1 = setInt<1>;
inline constexpr auto _tzcPat_SetImmIntMinus1 = setInt<-1>;
inline constexpr auto _tzcPat_SetImmInt0x80000000 = setInt<INT32_MIN>;
inline constexpr auto _tzcPat_SetImmFloat0 = setFloat<0.0f>;
inline constexpr auto _tzcPat_SetImmFloat1 = setFloat<1.0f>;
inline constexpr auto _tzcPat_SetImmFloatMinus1 = setFloat<-1.0f>;
inline constexpr auto _tzcPat_SetImmFloatMinNormal = setFloat<0x1p-126f>;

inline constexpr auto _tzcPat_SetSwizzleX = setSwizzle<NUR_SWIZZLE_XXXX>;
inline constexpr auto _tzcPat_SetSwizzleY = setSwizzle<NUR_SWIZZLE_YYYY>;
inline constexpr auto _tzcPat_SetSwizzleZ = setSwizzle<NUR_SWIZZLE_ZZZZ>;
inline constexpr auto _tzcPat_SetSwizzleW = setSwizzle<NUR_SWIZZLE_WWWW>;
inline constexpr auto _tzcPat_SetSwizzleXYYY = setSwizzle<NUR_SWIZZLE_XYYY>;
inline constexpr auto _tzcPat_SetSwizzleXYZZ = setSwizzle<NUR_SWIZZLE_XYZZ>;
inline constexpr auto _tzcPat_SetSwizzleXYZW = setSwizzle<NUR_SWIZZLE_XYZW>;
inline constexpr auto _tzcPat_ReplicateSwizzle0 = pick<NUR_SWIZZLE_XXXX>;
inline constexpr auto _tzcPat_ReplicateSwizzle1 = pick<NUR_SWIZZLE_YYYY>;
inline constexpr auto _tzcPat_ReplicateSwizzle2 = pick<NUR_SWIZZLE_ZZZZ>;
inline constexpr auto _tzcPat_ReplicateSwizzle3 = pick<NUR_SWIZZLE_WWWW>;

// Words of an image's descriptor, which takes two registers.
inline constexpr auto _tzcPat_SetSwizzleXIntType = inTurn<_tzcPat_SetSwizzleX, setType<NUR_TYPE_INT>>;
inline constexpr auto _tzcPat_SetSwizzleZIntType = inTurn<_tzcPat_SetSwizzleZ, setType<NUR_TYPE_INT>>;
inline constexpr auto _tzcPat_SetSwizzleZUintType = inTurn<_tzcPat_SetSwizzleZ, setType<NUR_TYPE_UINT>>;
inline constexpr auto _tzcPat_SetSwizzleXIntNextReg = inTurn<_tzcPat_SetSwizzleXIntType, toNextRegister>;
inline constexpr auto _tzcPat_SetSwizzleYUintNextReg = inTurn<_tzcPat_SetSwizzleY, setType<NUR_TYPE_UINT>, toNextRegister>;
inline constexpr auto _tzcPat_SetSwizzleZUintNextReg = inTurn<_tzcPat_SetSwizzleZUintType, toNextRegister>;

inline constexpr auto _tzcPat_SetEnableX = setEnable<NUR_ENABLE_X>;
inline constexpr auto _tzcPat_SetEnableY = setEnable<NUR_ENABLE_Y>;
inline constexpr auto _tzcPat_SetEnableZ = setEnable<NUR_ENABLE_Z>;
inline constexpr auto _tzcPat_SetEnableW = setEnable<NUR_ENABLE_W>;
inline constexpr auto _tzcPat_SetEnableXY = setEnable<NUR_ENABLE_XY>;
inline constexpr auto _tzcPat_SetEnableXIntType = inTurn<_tzcPat_SetEnableX, setType<NUR_TYPE_INT>>;
inline constexpr auto _tzcPat_SetEnableZIntType = inTurn<_tzcPat_SetEnableZ, setType<NUR_TYPE_INT>>;
inline constexpr auto _tzcPat_SetEnableYTypeFromSrc0 = inTurn<_tzcPat_SetEnableY, typeAsSource0>;
inline constexpr auto _tzcPat_SetEnableXYZIvec3Type = inTurn<setEnable<NUR_ENABLE_XYZ>, setType<NUR_TYPE_INT_X3>>;

inline constexpr auto _tzcPat_SetTypeUint = setComponent<NUR_TYPE_UINT>;
inline constexpr auto _tzcPat_SetTypeInt = setComponent<NUR_TYPE_INT>;
inline constexpr auto _tzcPat_SetTypeUshort = setComponent<NUR_TYPE_USHORT>;
inline constexpr auto _tzcPat_SetTypeShort = setComponent<NUR_TYPE_SHORT>;
inline constexpr auto _tzcPat_SetTypeFloat = setComponent<NUR_TYPE_FLOAT>;
inline constexpr auto _tzcPat_SetTypeUintHighp = inTurn<_tzcPat_SetTypeUint, _tzcPat_SetPrecisionHighp>;
inline constexpr auto _tzcPat_SetTypeFromSrc0 = typeLikeSource<0>;
inline constexpr auto _tzcPat_SetTypeFromSrc1 = typeLikeSource<1>;

inline constexpr auto _tzcPat_LinkJumpBack2 = linkJumpsBack<2>;
inline constexpr auto _tzcPat_LinkJumpBack3 = linkJumpsBack<3>;
inline constexpr auto _tzcPat_LinkJumpBack10 = linkJumpsBack<10>;
// clang-format on

}  // namespace tzc
