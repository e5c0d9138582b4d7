// Fix-ups of conversions: types, bounds, and the masks and shifts that take a word apart.
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"

namespace tzc::cg {

inline ztSTATUS setIntegerType(Row& row, uint32_t format) {
    if (!promotesIntegers(row.codegen)) return setType(row, format);
    if (format == ztSL_FLOAT || format > ztSL_UINT16) return ztSTATUS_FAILED;
    return _ztCG_SetTypeFromWord(row, format);
}
inline ztSTATUS _ztCG_SetIntTypeFromTarget(Row& row) {
    return setIntegerType(row, row.format());
}
inline ztSTATUS _ztCG_SetIntTypeFromSource(Row& row) {
    return setIntegerType(row, row.sourceFormat());
}
// So that it can saturate.
inline ztSTATUS _ztCG_SetTypeOfHalf(Row& row) {
    return row.format() == ztSL_FLOAT16 ? _ztCG_SetTypeFromTarget(row) : ztSTATUS_OK;
}

inline ztSTATUS _ztCG_SetIntConvert(Row& row) {
    constexpr uint32_t kTargetTypeShift = 4;
    TZC_TRY(_ztCG_SetTypeFromSource(row));
    return placeConstant(row.codegen, row.inst, 1,
                         _ztCG_TypeOfFormat(row.format()) << kTargetTypeShift);
}
inline ztSTATUS _ztCG_SetConvertFormats(Row& row) {
    TZC_TRY(_ztCG_SetTypeFromTarget(row));
    if (row.first().rounding <= ztSL_ROUND_RTNE) TZC_TRY(_ztCG_SetRoundingMode(row));
    return placeConstant(row.codegen, row.inst, 1, _ztCG_TypeOfFormat(row.sourceFormat()));
}

// 0 for what is no integer of at most a word.
inline uint32_t widthOf(uint32_t format) {
    return mcIsAny(format, ztSL_INT8, ztSL_UINT8)            ? 8
           : mcIsAny(format, ztSL_INT16, ztSL_UINT16)        ? 16
           : mcIsAny(format, ztSL_INT, ztSL_UINT, ztSL_BOOL) ? 32
                                                             : 0;
}

// The bound of the target's format, in that of the source.
template <bool kIsUpper>
ztSTATUS clamp(Row& row) {
    const uint32_t width = widthOf(row.format());
    if (!width) return ztSTATUS_FAILED;
    const bool isSigned = sl::isSigned(row.format());
    const int64_t end = int64_t{1} << (width - isSigned);
    const int64_t bound = kIsUpper ? end - 1 : isSigned ? -end : 0;
    mcSet(row.inst, mcField::kCondition, kIsUpper ? MC_COND_GT : MC_COND_LT);
    const bool isFloat = row.sourceFormat() == ztSL_FLOAT;
    if (!isFloat) TZC_TRY(_ztCG_SetIntTypeFromSource(row));
    return placeConstant(row.codegen, row.inst, 1, isFloat ? bitsOf(bound) : uint32_t(bound));
}

// For the format of the result.
inline ztSTATUS _ztCG_SetMaskByTarget(Row& row) {
    TZC_TRY(setType(row, ztSL_UINT));
    return placeConstant(row.codegen, row.inst, 2, UINT32_MAX >> (32 - widthOf(row.format())));
}
inline ztSTATUS _ztCG_SetShiftByTarget(Row& row) {
    TZC_TRY(setType(row, ztSL_INT));
    return placeConstant(row.codegen, row.inst, 2, 32 - widthOf(row.format()));
}

template <uint32_t kFormat, uint32_t kBits>
inline constexpr Fixup word = all<type<kFormat>, constant<2, kBits>>;

inline constexpr uint32_t kFloatSign = 0x80000000, kFloatExponent = 0x7F800000,
                          kFloatMantissa = 0x7FFFFF, kHalfSign = 0x8000, kHalfExponent = 0x7C00,
                          kHalfMantissa = 0x3FF;
// What the exponent of a half lacks to that of a float, and what it lacks when it is all ones.
inline constexpr uint32_t kExponentBias = 0x38000000, kInfinityBias = 0x70000000;

// clang-format off
inline constexpr Fixup
    _ztCG_SetRoundedIntConvert = all<_ztCG_SetIntTypeFromSource, _ztCG_SetRoundingMode>,
    _ztCG_SetClampLow          = clamp<false>,
    _ztCG_SetClampHigh         = clamp<true>,
    _ztCG_SetMaskByteShort     = _ztCG_SetMaskByTarget,
    _ztCG_SetShiftByteShort    = _ztCG_SetShiftByTarget,
    _ztCG_SetMask8Src2         = all<constant<2, 0xFF>, _ztCG_SetTypeFromTarget>,
    _ztCG_SetMask16Src2        = all<constant<2, 0xFFFF>, _ztCG_SetTypeFromTarget>,
    _ztCG_SetShift8Short       = word<ztSL_INT16, 8>,
    _ztCG_SetShift24           = word<ztSL_INT, 24>,
    _ztCG_SetShift31           = word<ztSL_INT, 31>,

    _ztCG_ExpMask             = word<ztSL_INT, kFloatExponent>,
    _ztCG_ExpShift23          = word<ztSL_INT, 23>,
    _ztCG_ExpBiasNeg          = word<ztSL_INT, 0u - 127>,
    _ztCG_HalfMantMaskGetMant = word<ztSL_UINT, kFloatMantissa>,
    _ztCG_MantOne             = word<ztSL_UINT, kFloatMantissa + 1>,

    _ztCG_HalfSignMask   = word<ztSL_UINT, kFloatSign>,
    _ztCG_HalfExpMask    = word<ztSL_UINT, kFloatExponent>,
    _ztCG_HalfMantMask   = word<ztSL_UINT, kFloatMantissa>,
    _ztCG_HalfSignBit    = word<ztSL_UINT16, kHalfSign>,
    _ztCG_HalfExp5Mask   = word<ztSL_UINT16, kHalfExponent>,
    _ztCG_HalfMant10Mask = word<ztSL_UINT16, kHalfMantissa>,
    _ztCG_HalfShift13    = word<ztSL_UINT, 13>,
    _ztCG_HalfShift13b   = _ztCG_HalfShift13,
    _ztCG_HalfShift16    = word<ztSL_UINT, 16>,
    _ztCG_HalfShift16b   = _ztCG_HalfShift16,
    _ztCG_SetCondNzU32   = all<condition<MC_COND_NZ>, type<ztSL_UINT>>,
    _ztCG_SetCondZU32    = all<condition<MC_COND_NOT>, type<ztSL_UINT>>,
    _ztCG_HalfZeroTest   = all<condition<MC_COND_EQ>, type<ztSL_UINT>, constants<0, kExponentBias>>,
    _ztCG_HalfInfTest    = all<condition<MC_COND_NE>, type<ztSL_UINT>, constants<kHalfExponent << 13, 1>>,
    _ztCG_HalfExpTest    = all<condition<MC_COND_NE>, type<ztSL_UINT>, constants<kFloatExponent, 1>>,
    _ztCG_HalfExpRebias  = all<_ztCG_SetCondNzU32, constant<2, kInfinityBias>>,
    _ztCG_HalfTooSmall   = all<condition<MC_COND_LT>, absolute<0>, constant<1, bitsOf(0x1p-14f)>>,
    _ztCG_HalfTooLarge   = all<condition<MC_COND_GE>, absolute<0>, constant<1, bitsOf(65536)>>,
    _ztCG_HalfInfinity   = all<_ztCG_SetCondNzU32, constant<1, kHalfExponent>>;
// clang-format on

}  // namespace tzc::cg
