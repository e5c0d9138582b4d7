// The patterns that lead from the high to the middle level.
#pragma once

#include "lower/engine/pattern.h"

namespace tzc {

PatternList _tzcLOWER_GetH2MPatterns(TZC_PATTERN_CONTEXT* context, NUR_Inst* inst);
// Those of them for an INTRINSIC; none for a function that the library has to supply.
PatternList intrinsicPatterns(uint32_t kind);
// Whether it calls a function that they replace whatever the chip and the arguments are.
bool isLoweredFunction(const NUR_Inst* inst);

}  // namespace tzc
