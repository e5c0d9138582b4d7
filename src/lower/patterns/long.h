// The 64-bit integers of OpenCL kernels. Up to four of them take two registers: the low words lie
// in the first, the upper words in the same channels of the second. In memory each component has
// its low word first.
#pragma once

#include "lower/patterns/common.h"

namespace tzc {

// From the register of the low words to that of the upper words.
inline constexpr uint32_t kUpperPartOffset = 1;

// Whether this compile takes 64-bit values apart.
bool splitsLongs(PatternContext*, NUR_Inst*);
// Whether it does, and the destination is such a value.
inline constexpr auto writesLong = allOf<destIs<isInt64>, splitsLongs>;

// ---- actions, which serve any run of the engine
//
// Each makes a 64-bit operand its low words or its upper words, typed uint.

void toLowPart(PatternContext*, NUR_Inst*, NUR_Operand*);
void toUpperPart(PatternContext*, NUR_Inst*, NUR_Operand*);
// The same, but the upper words lie `offset` registers on. Those of a narrower value that is known
// at compile time are its sign.
TZC_ERR takeUpperPart(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand,
                      uint32_t offset);

// The destination as well. Without an operand, bothToLowPart takes all sources.
void bothToLowPart(PatternContext*, NUR_Inst*, NUR_Operand*);
inline constexpr auto bothToUpperPart = inTurn<toUpperPart, onDest<toUpperPart>>;

}  // namespace tzc
