// What the tables of the vision extension share. A bin is one packed component. The modifier of an
// instruction, mostly o5, says which bins it writes: setBins<0, 7, ...> is the first eight.
//
// For each bin of the sources a, b and c,
//
//     VX_DP2X8       adds two products: the last source names their bins and factors
//     VX_CLAMP       gives a between b and c; if all are equal, only moves them to the bins named
//     VX_MULSHIFT    gives a * b, shifted right by c
//     VX_LERP        goes from a to b, as far as c says
//     VX_BITEXTRACT  takes bits of a and b to its low end: c has their places, and their widths
//
// The places of VX_BITEXTRACT count from the start of the whole register, not of the bin. With the
// places 0, 32, 64 and 96 and the widths 8, the low bytes of four words become four packed bytes.
#pragma once

#include "lower/patterns/packed.h"
#include "nur/code/vision.h"

namespace tzc {

// Sets the bins of a modifier, which keeps how it rounds and saturates.
void setBinsOf(NUR_Operand* operand, uint32_t startBin, uint32_t endBin, uint32_t sourceBin);

template <uint32_t startBin, uint32_t endBin, uint32_t sourceBin>
void setBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    setBinsOf(operand, startBin, endBin, sourceBin);
}

// Of the bins that are asked for, the last one, counted from the first.
inline uint32_t lastOfAsked(const VxModifier& modifier) {
    return modifier.endBin - modifier.startBin;
}

template <uint32_t x, uint32_t y, uint32_t z, uint32_t w>
inline constexpr auto setWords = setUniform<NUR_TYPE_UINT_X4, x, y, z, w>;

// The last source of VX_DP2X8, which gives eight sums of two terms, of VX_DP4X4, four of four, and
// of VX_DP8X2, two of eight. Always there are sixteen terms, the first sum's first. Each is a bin
// of one of two sources, mostly times its coefficient.
struct DotProduct {
    uint32_t termKinds;      // two bits for each term, kProduct or kBinAlone
    uint32_t termSources;    // two bits for each term: 0 for the first source, 1 for the second
    uint32_t binSelects[2];  // four bits for each term
    uint32_t factorSources = 0xaaaaaaaa;  // all from the coefficients below
    uint32_t factorBins[2] = {};
    uint32_t result;  // the low bits are the shift
    int16_t coefficients[16];
};
inline constexpr uint32_t kProduct = 1, kBinAlone = 3;

// The two bits of each term, from those of one sum: all sums are alike.
template <size_t termCount>
constexpr uint32_t inEachSum(const uint32_t (&ofTerms)[termCount]) {
    uint32_t word = 0;
    for (uint32_t term = 0; term < 16; ++term) word |= ofTerms[term % termCount] << (2 * term);
    return word;
}

// What the chip wants above the shift in `result`: for sums of products, and for eight sums of two
// bins each. Nothing else is known of these bits.
inline constexpr uint32_t kOfProducts = 0x5300, kOfPairs = 0x3300;

void setDotProduct(PatternContext* context, NUR_Operand* operand, const DotProduct& product);

// For VX_BITEXTRACT: a byte for the place of each field, and then one for the width of each.
inline constexpr auto setLowByteFields = setWords<0x60402000, 0, 0x08080808, 0>;

PatternList visionFilterPatterns();
PatternList visionPhasePatterns();

}  // namespace tzc
