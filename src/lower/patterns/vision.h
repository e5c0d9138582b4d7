// What the tables of the vision extension share.
#pragma once

#include "lower/patterns/packed.h"
#include "nur/code/vision.h"

namespace tzc {

// Sets the bins of a modifier, which keeps how it rounds and saturates. A bin is one packed
// component.
void setBinsOf(NUR_Operand* operand, uint32_t startBin, uint32_t endBin, uint32_t sourceBin);

template <uint32_t startBin, uint32_t endBin, uint32_t sourceBin>
void setBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    setBinsOf(operand, startBin, endBin, sourceBin);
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

}  // namespace tzc
