// What the tables of the vision extension share.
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

template <uint32_t x, uint32_t y, uint32_t z, uint32_t w>
inline constexpr auto setWords = setUniform<NUR_TYPE_UINT_X4, x, y, z, w>;
// For VX_BITEXTRACT: where the fields begin, and their widths.
inline constexpr auto setLowByteFields = setWords<0x60402000, 0, 0x08080808, 0>;

PatternList visionFilterPatterns();

}  // namespace tzc
