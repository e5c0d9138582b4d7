// Fix-ups of conversions: types, bounds, and the masks and shifts that take a word apart.
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"
#include "support/numeric.h"

namespace tzc::cg {

// 0 for what is no integer of at most a word.
inline uint32_t widthOf(uint32_t format) {
    return mcIsAny(format, ztSL_INT8, ztSL_UINT8)            ? 8
           : mcIsAny(format, ztSL_INT16, ztSL_UINT16)        ? 16
           : mcIsAny(format, ztSL_INT, ztSL_UINT, ztSL_BOOL) ? 32
                                                             : 0;
}

// ---- Types

// The type in which the chip computes with the integer: that of a word, where narrow ones are
// promoted (engine/narrow.h).
inline ztSTATUS setIntegerType(Row& row, uint32_t format) {
    if (!promotesIntegers(row.codegen)) return setType(row, format);
    if (!widthOf(format)) return ztSTATUS_FAILED;
    return setType(row, mcIsAny(format, ztSL_INT8, ztSL_INT16)     ? uint32_t{ztSL_INT}
                        : mcIsAny(format, ztSL_UINT8, ztSL_UINT16) ? uint32_t{ztSL_UINT}
                                                                   : format);
}
inline ztSTATUS integerTypeOfTarget(Row& row) {
    return setIntegerType(row, row.format());
}
inline ztSTATUS integerTypeOfSource(Row& row) {
    return setIntegerType(row, row.sourceFormat());
}
// The type of a conversion that is only a MOV. That saturates in its own type, which is float
// unless a fix-up sets it.
inline ztSTATUS typeOfHalf(Row& row) {
    return row.format() == ztSL_FLOAT16 ? typeOfTarget(row) : ztSTATUS_OK;
}

// I2I has the type of its source as its own and finds that of the result in slot 1. CONV has them
// the other way round.
inline ztSTATUS typesOfI2i(Row& row) {
    constexpr uint32_t kTargetTypeShift = 4;
    TZC_TRY(typeOfSource(row));
    return placeConstant(row.codegen, row.inst, 1,
                         _ztCG_TypeOfFormat(row.format()) << kTargetTypeShift);
}
inline ztSTATUS typesOfConv(Row& row) {
    TZC_TRY(typeOfTarget(row));
    // McRounding has no modes for up and down. What still asks for them makes floats of halves,
    // which needs no rounding, or saturates: link/half_rounding.cpp has rewritten the rest.
    if (row.first().rounding <= ztSL_ROUND_RTNE) TZC_TRY(roundedAsAsked(row));
    return placeConstant(row.codegen, row.inst, 1, _ztCG_TypeOfFormat(row.sourceFormat()));
}

// ---- Bounds

// Of a SELECT that chooses the bound in slot 1 where the value lies beyond it: the greatest or the
// least number of the target's format, in the format of the source.
template <bool kIsUpper>
ztSTATUS clampedAt(Row& row) {
    const uint32_t width = widthOf(row.format());
    if (!width) return ztSTATUS_FAILED;
    const bool isSigned = sl::isSigned(row.format());
    const int64_t end = int64_t{1} << (width - isSigned);
    const int64_t bound = kIsUpper ? end - 1 : isSigned ? -end : 0;
    mcSet(row.inst, mcField::kCondition, kIsUpper ? MC_COND_GT : MC_COND_LT);
    const bool isFloat = row.sourceFormat() == ztSL_FLOAT;
    if (!isFloat) TZC_TRY(integerTypeOfSource(row));
    return placeConstant(row.codegen, row.inst, 1, isFloat ? bitsOf(bound) : uint32_t(bound));
}
inline constexpr Fixup clampedAbove = clampedAt<true>;
inline constexpr Fixup clampedBelow = clampedAt<false>;

// ---- Masks and shifts

// Slot 2 has these bits, and the instruction computes in this format.
template <uint32_t kFormat, uint32_t kBits>
inline constexpr Fixup word = all<type<kFormat>, constant<2, kBits>>;

// The mask, or the distance of the shifts, that cuts a value to the format of the result. Their
// rows never have one without a width: long integers are left to the built-in library.
inline ztSTATUS maskOfWidth(Row& row) {
    TZC_TRY(setType(row, ztSL_UINT));
    return placeConstant(row.codegen, row.inst, 2, UINT32_MAX >> (32 - widthOf(row.format())));
}
inline ztSTATUS shiftOfWidth(Row& row) {
    TZC_TRY(setType(row, ztSL_INT));
    return placeConstant(row.codegen, row.inst, 2, 32 - widthOf(row.format()));
}

// ---- Floats and halves by their bits. The patterns of rows/conversions.inc for chips without a
// conversion put the parts of the number together. support/numeric.h has their names. Two rows each
// take care of a special case. Here A is a float without its sign, and B the half made so far:
//
//     emit(MC_OP_CMP, {C, A, K, K}, infiniteHalf),
//     emit(MC_OP_SELECT, {B, C, C, B}, all<condition<MC_COND_NZ>, type<ztSL_UINT>>),
//
//     C = A >= 65536 ? infinity : 0
//     B = C != 0 ? C : B

// Of a CMP with K in slots 1 and 2: gives kBits where slot 0 compares so with the bound, else 0.
template <uint32_t kCondition, uint32_t kBound, uint32_t kBits>
inline constexpr Fixup bitsWhere =
    all<condition<kCondition>, type<ztSL_UINT>, constants<kBound, kBits>>;

// clang-format off
inline constexpr Fixup
    // Slot 0 has a half without its sign,
    isDenormalHalf  = bitsWhere<MC_COND_LT, kLeastNormalHalf, 1>,
    infiniteFloat   = bitsWhere<MC_COND_GE, kHalfExponent, kFloatExponent>,
    // or a float without its sign, and the result is the half that takes its place: of a number
    // that is too large (infiniteHalf, or greatestHalf if it is cut), of infinity, or of none.
    isDenormalFloat = bitsWhere<MC_COND_LT, bitsOf(0x1p-14f), 1>,
    infiniteHalf    = bitsWhere<MC_COND_GE, bitsOf(65536), kHalfExponent>,
    greatestHalf    = bitsWhere<MC_COND_GE, bitsOf(65536), kHalfExponent - 1>,
    infinityStays   = bitsWhere<MC_COND_GE, kFloatExponent, kHalfExponent>,
    halfNan         = bitsWhere<MC_COND_GT, kFloatExponent, kHalfNan>;
// clang-format on

}  // namespace tzc::cg
