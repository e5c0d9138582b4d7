// Fix-ups of conversions: types, bounds, and the masks and shifts that take a word apart.
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"

namespace tzc::cg {

// 0 for what is no integer of at most a word.
inline uint32_t widthOf(uint32_t format) {
    return mcIsAny(format, ztSL_INT8, ztSL_UINT8)            ? 8
           : mcIsAny(format, ztSL_INT16, ztSL_UINT16)        ? 16
           : mcIsAny(format, ztSL_INT, ztSL_UINT, ztSL_BOOL) ? 32
                                                             : 0;
}

inline ztSTATUS setIntegerType(Row& row, uint32_t format) {
    if (!promotesIntegers(row.codegen)) return setType(row, format);
    if (!widthOf(format)) return ztSTATUS_FAILED;
    return _ztCG_SetTypeFromWord(row, format);
}
inline ztSTATUS _ztCG_SetIntTypeFromTarget(Row& row) {
    return setIntegerType(row, row.format());
}
inline ztSTATUS _ztCG_SetIntTypeFromSource(Row& row) {
    return setIntegerType(row, row.sourceFormat());
}
// The type of a conversion that is only a move. It saturates in the type of the instruction, which
// the rows leave at float.
inline ztSTATUS _ztCG_SetTypeOfHalf(Row& row) {
    return row.format() == ztSL_FLOAT16 ? _ztCG_SetTypeFromTarget(row) : ztSTATUS_OK;
}

// I2I has the type of its source as its own and finds that of the result in slot 1. CONV has them
// the other way round.
inline ztSTATUS _ztCG_SetIntConvert(Row& row) {
    constexpr uint32_t kTargetTypeShift = 4;
    TZC_TRY(_ztCG_SetTypeFromSource(row));
    return placeConstant(row.codegen, row.inst, 1,
                         _ztCG_TypeOfFormat(row.format()) << kTargetTypeShift);
}
inline ztSTATUS _ztCG_SetConvertFormats(Row& row) {
    TZC_TRY(_ztCG_SetTypeFromTarget(row));
    // McRounding has no modes for up and down, so these round as by default.
    if (row.first().rounding <= ztSL_ROUND_RTNE) TZC_TRY(_ztCG_SetRoundingMode(row));
    return placeConstant(row.codegen, row.inst, 1, _ztCG_TypeOfFormat(row.sourceFormat()));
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

// The mask, or the distance of the shifts, that cuts a value to the format of the result. Their
// rows never have one without a width: long integers are left to the built-in library.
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
                          kFloatMantissa = 0x7FFFFF, kHalfSign = 0x8000, kHalfSize = 0x7FFF,
                          kHalfExponent = 0x7C00, kHalfNan = 0x7E00, kLeastNormalHalf = 0x400;
// What the exponent of a half lacks to that of a float.
inline constexpr uint32_t kExponentBias = 0x38000000;

// kBits where slot 0 compares so with the bound, else 0.
template <uint32_t kCondition, uint32_t kBound, uint32_t kBits>
inline constexpr Fixup bitsWhere =
    all<condition<kCondition>, type<ztSL_UINT>, constants<kBound, kBits>>;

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
    _ztCG_HalfShift13    = word<ztSL_UINT, 13>,
    _ztCG_HalfShift13b   = _ztCG_HalfShift13,
    _ztCG_HalfShift16    = word<ztSL_UINT, 16>,
    _ztCG_HalfShift16b   = _ztCG_HalfShift16,
    _ztCG_SetCondNzU32   = all<condition<MC_COND_NZ>, type<ztSL_UINT>>,
    isDenormalHalf       = bitsWhere<MC_COND_LT, kLeastNormalHalf, 1>,
    infiniteFloat        = bitsWhere<MC_COND_GE, kHalfExponent, kFloatExponent>,
    isDenormalFloat      = bitsWhere<MC_COND_LT, bitsOf(0x1p-14f), 1>,
    infiniteHalf         = bitsWhere<MC_COND_GE, bitsOf(65536), kHalfExponent>,
    greatestHalf         = bitsWhere<MC_COND_GE, bitsOf(65536), kHalfExponent - 1>,
    infinityStays        = bitsWhere<MC_COND_GE, kFloatExponent, kHalfExponent>,
    halfNan              = bitsWhere<MC_COND_GT, kFloatExponent, kHalfNan>;
// clang-format on

}  // namespace tzc::cg
