// Predicates that choose among the ways of a CONV. Its source has the format that it converts from.
#pragma once

#include "legacy/codegen/patterns/predicates/shapes.h"

namespace tzc::cg {

// The lowering of NUR has clamped and cut already in vertex and fragment stages that went through
// it. In compute stages it may have, too, and doing it twice changes nothing.
inline bool isLeftToPatterns(const Site& at) {
    return ztGetNURCGLevel(tree::hasFeature(at.tree(), TZC_HW_FULL_LINKER)) == ztNURCG_LEGACY ||
           !mcIsAny(at.tree()->shader->type, ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_FRAGMENT);
}
inline bool promotes(const Site& at) {
    return promotesIntegers(at.codegen);
}
inline bool changesFormat(const Site& at) {
    return at.source(0).format != at.format();
}
template <uint32_t kRounding>
bool roundsBy(const Site& at) {
    return at.inst->rounding == kRounding;
}

// The rows of patterns/rows/conversions.inc are tried from the top and the first that fits is
// taken, so a predicate need not rule out what the rows above its own have taken. Nor need it think
// of conversions that no row can do: engine/canonical.cpp refuses them.
// clang-format off
inline constexpr Predicate
    toChar    = formatIs<ztSL_INT8, ztSL_UINT8>,
    toShort   = formatIs<ztSL_INT16, ztSL_UINT16>,
    toInt     = formatIs<ztSL_INT, ztSL_UINT, ztSL_BOOL>,
    toLong    = formatIs<ztSL_INT64, ztSL_UINT64>,
    fromFloat = sourceFormatIs<ztSL_FLOAT, ztSL_FLOAT16>,
    fromLong  = sourceFormatIs<ztSL_INT64, ztSL_UINT64>,
    fromSigned = sourceFormatIs<ztSL_INT, ztSL_INT8, ztSL_INT16>,

    // From floats to integers: rounded, clamped (Sat), or both.
    _ztCG_IsFloatToIntConv    = every<_ztCG_IsNonFloatTarget, _ztCG_IsFloatSource0>,
    roundsUp                  = every<_ztCG_IsFloatToIntConv, roundsBy<ztSL_ROUND_RTP>>,
    roundsDown                = every<_ztCG_IsFloatToIntConv, roundsBy<ztSL_ROUND_RTN>>,
    _ztCG_IsCeilConv          = every<roundsUp, _ztCG_HasFloorCeilSign>,
    _ztCG_IsFloorConv         = every<roundsDown, _ztCG_HasFloorCeilSign>,
    _ztCG_IsNearestConv       = every<_ztCG_IsFloatToIntConv, roundsBy<ztSL_ROUND_RTNE>>,
    _ztCG_IsSatFloatToIntConv = every<_ztCG_IsFloatToIntConv, saturates, isLeftToPatterns>,
    _ztCG_IsSatCeilConv       = every<_ztCG_IsCeilConv, _ztCG_IsSatFloatToIntConv>,
    _ztCG_IsSatFloorConv      = every<_ztCG_IsFloorConv, _ztCG_IsSatFloatToIntConv>,
    clampsAndRoundsUp         = every<roundsUp, _ztCG_IsSatFloatToIntConv>,
    clampsAndRoundsDown       = every<roundsDown, _ztCG_IsSatFloatToIntConv>,
    _ztCG_IsSatNearestConv    = every<_ztCG_IsNearestConv, _ztCG_IsSatFloatToIntConv>,

    // To floats and halves.
    _ztCG_IsIntToFloatConv        = every<_ztCG_IsFloatOrHalfTarget, no<fromFloat>>,
    _ztCG_IsRoundedIntToFloatConv = every<_ztCG_IsIntToFloatConv, _ztCG_HasRoundingMod>,
    _ztCG_IsFloatFormatConv       = every<hasIsaExtensions, _ztCG_HasExtendedInsts, _ztCG_IsFloatOrHalfTarget, fromFloat, changesFormat>,
    // From half to float; the next is the other way.
    _ztCG_IsFloatToHalfConv       = every<_ztCG_SupportsES30, formatIs<ztSL_FLOAT>, sourceFormatIs<ztSL_FLOAT16>>,
    _ztCG_IsHalfConvert           = every<_ztCG_SupportsES30, formatIs<ztSL_FLOAT16>, _ztCG_IsFloatSource0>,
    cutsToHalf                    = every<_ztCG_IsHalfConvert, roundsBy<ztSL_ROUND_RTZ>>,
    _ztCG_IsCopyConv              = no<every<fromFloat, changesFormat>>,

    // Clamps of integers, only at the ends of the target's range that the source's goes beyond.
    clampsIntegers = every<saturates, changesFormat, isLeftToPatterns>,
    _ztCG_IsSatIntClampBoth = every<clampsIntegers,
        any<every<toShort, sourceFormatIs<ztSL_INT>>,
            every<toChar, sourceFormatIs<ztSL_INT16, ztSL_INT>>>>,
    _ztCG_IsSatIntClampHigh = every<clampsIntegers,
        any<every<toChar, hasUnsignedSource>,
            every<toShort, sourceFormatIs<ztSL_UINT16, ztSL_UINT>>,
            every<formatIs<ztSL_INT>, sourceFormatIs<ztSL_UINT>>>>,
    _ztCG_IsSatIntClampLow = every<clampsIntegers,
        formatIs<ztSL_UINT8, ztSL_UINT16, ztSL_UINT>, fromSigned>,

    // To and from 64 bits.
    _ztCG_IsSatSignedToULong   = every<saturates, fromSigned, formatIs<ztSL_UINT64>>,
    _ztCG_IsSignedToLongConv   = every<toLong, fromSigned, no<_ztCG_IsSatSignedToULong>>,
    _ztCG_IsUnsignedToLongConv = every<toLong, hasUnsignedSource>,
    _ztCG_IsLongToNarrowConv   = every<no<saturates>, fromLong, any<toChar, toShort, toInt>>,
    _ztCG_IsLongToLongConv     = every<no<saturates>, fromLong, toLong>,

    // Between the other integers: by one instruction if the chip has it, or else by shifts and
    // masks. Promoted ones are kept extended to 32 bits (see engine/narrow.h). The others are cut
    // to their size, and a signed one is extended when a wider one is made of it.
    _ztCG_IsIntToIntConv = every<hasIsaExtensions, _ztCG_IsNonFloatTarget, no<fromFloat>,
                                 no<toLong>, no<fromLong>, changesFormat>,
    _ztCG_IsPromotedSignedConv   = every<promotes, formatIs<ztSL_INT8, ztSL_INT16>>,
    _ztCG_IsPromotedUnsignedConv = every<promotes, formatIs<ztSL_UINT8, ztSL_UINT16>>,
    keepsNarrowTypes       = every<no<promotes>, isLeftToPatterns>,
    _ztCG_IsToCharMask     = every<keepsNarrowTypes, toChar>,
    _ztCG_IsToShortMask    = every<keepsNarrowTypes, toShort>,
    _ztCG_IsToShortConv    = every<_ztCG_IsToShortMask, sourceFormatIs<ztSL_INT8>>,
    _ztCG_IsCharToIntConv  = every<keepsNarrowTypes, toInt, sourceFormatIs<ztSL_INT8>>,
    _ztCG_IsShortToIntConv = every<keepsNarrowTypes, toInt, sourceFormatIs<ztSL_INT16>>;
// clang-format on

}  // namespace tzc::cg
