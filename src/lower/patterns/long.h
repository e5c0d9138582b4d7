// The 64-bit integers of OpenCL kernels. Up to four of them take two registers: the low words lie
// in the first, the upper words in the same channels of the second. In memory each component has
// its low word first.
#pragma once

#include "lower/patterns/common.h"

namespace tzc {

// From the register of the low words to that of the upper words.
inline constexpr uint32_t kUpperPartOffset = 1;

// Whether 64-bit values are taken apart in this compile,
bool splitsLongs(PatternContext*, NUR_Inst*);
// and the destination is one.
inline constexpr auto writesLong = allOf<destIs<isInt64>, splitsLongs>;

// These three need no more than a TZC_PATTERN_CONTEXT.

// Makes a 64-bit operand its low words, typed uint.
void toLowPart(PatternContext*, NUR_Inst*, NUR_Operand*);
// The destination and the operand, or without one every source, become their low words.
void bothToLowPart(PatternContext*, NUR_Inst*, NUR_Operand*);
// Makes an operand that still has its own type its upper words, typed uint. Those of a narrower
// value that is known at compile time are its sign.
TZC_ERR takeUpperPart(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand,
                      uint32_t offset);

void toUpperPart(PatternContext*, NUR_Inst*, NUR_Operand*);

// The operand and the destination become their upper words.
inline constexpr auto bothToUpperPart = inTurn<toUpperPart, onDest<toUpperPart>>;

}  // namespace tzc
