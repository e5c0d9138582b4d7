// Predicates that choose among the ways of a CONV. Its source has the format that it converts from.
//
// The patterns of rows/conversions.inc are tried from the top and the first that fits is taken, so
// a predicate need not rule out what the patterns above its own have taken: integerToInteger comes
// where floats are out of the way. Nor need it think of conversions that no pattern can do, such as
// those between halves and integers: engine/canonical.cpp refuses them.
#pragma once

#include "config/gates.h"
#include "legacy/codegen/patterns/predicates/shapes.h"

namespace tzc::cg {

// The lowering of NUR has clamped and cut already in vertex and fragment stages that went through
// it. In compute stages it may have, too, and doing it twice changes nothing.
inline bool isLeftToPatterns(const Site& at) {
    return ztGetNURCGLevel(tree::hasFeature(at.tree(), TZC_HW_FULL_LINKER)) == ztNURCG_LEGACY ||
           !mcIsAny(at.tree()->shader->type, ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_FRAGMENT);
}
// Narrow integers are kept extended to 32 bits (engine/narrow.h).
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

// clang-format off
inline constexpr Predicate
    toChar          = formatIs<ztSL_INT8, ztSL_UINT8>,
    toShort         = formatIs<ztSL_INT16, ztSL_UINT16>,
    toInt           = formatIs<ztSL_INT, ztSL_UINT, ztSL_BOOL>,
    toLong          = formatIs<ztSL_INT64, ztSL_UINT64>,
    fromFloatOrHalf = sourceFormatIs<ztSL_FLOAT, ztSL_FLOAT16>,
    fromLong        = sourceFormatIs<ztSL_INT64, ztSL_UINT64>,
    fromSigned      = sourceFormatIs<ztSL_INT, ztSL_INT8, ztSL_INT16>,

    // From floats to integers: rounded, clamped, or both.
    floatToInteger = every<givesInteger, readsFloat>,
    roundsUp       = every<floatToInteger, roundsBy<ztSL_ROUND_RTP>>,
    roundsDown     = every<floatToInteger, roundsBy<ztSL_ROUND_RTN>>,
    roundsToEven   = every<floatToInteger, roundsBy<ztSL_ROUND_RTNE>>,
    clampsFloat    = every<floatToInteger, saturates, isLeftToPatterns>,

    // To floats and halves.
    integerToFloat    = every<givesFloat, no<fromFloatOrHalf>>,
    floatToOtherFloat = every<givesFloat, fromFloatOrHalf, changesFormat>,
    halfToFloat       = every<hasIntegers, formatIs<ztSL_FLOAT>, sourceFormatIs<ztSL_FLOAT16>>,
    floatToHalf       = every<hasIntegers, formatIs<ztSL_FLOAT16>, readsFloat>,

    // Clamps of integers, only at the ends of the target's range that the source's goes beyond.
    clampsInteger  = every<saturates, changesFormat, isLeftToPatterns>,
    clampsBothEnds = every<clampsInteger,
        any<every<toShort, sourceFormatIs<ztSL_INT>>,
            every<toChar, sourceFormatIs<ztSL_INT16, ztSL_INT>>>>,
    clampsUpperEnd = every<clampsInteger,
        any<every<toChar, readsUnsigned>,
            every<toShort, sourceFormatIs<ztSL_UINT16, ztSL_UINT>>,
            every<formatIs<ztSL_INT>, sourceFormatIs<ztSL_UINT>>>>,
    clampsLowerEnd = every<clampsInteger, formatIs<ztSL_UINT8, ztSL_UINT16, ztSL_UINT>, fromSigned>,

    // To and from 64 bits.
    clampsToUlong  = every<saturates, fromSigned, formatIs<ztSL_UINT64>>,
    signedToLong   = every<toLong, fromSigned, no<clampsToUlong>>,
    unsignedToLong = every<toLong, readsUnsigned>,
    longToWord     = every<no<saturates>, fromLong, any<toChar, toShort, toInt>>,
    longToLong     = every<no<saturates>, fromLong, toLong>,

    // Between the other integers.
    integerToInteger = every<givesInteger, no<fromFloatOrHalf>, no<toLong>, no<fromLong>,
                             changesFormat>,
    // Narrow ones that are not promoted are cut to their size, and a signed one is extended when a
    // wider one is made of it.
    resizes = every<no<promotes>, isLeftToPatterns>;
// clang-format on

}  // namespace tzc::cg
