// Vectors that take more than one register, and their halves.
#pragma once

#include "lower/patterns/common.h"

namespace tzc {

// Fills several registers. The two registers of up to four 64-bit components are parts, not halves:
// see long.h.
bool isWide(const NUR_Operand* operand);
// Whether the operand has the same value for all components.
bool isSameEverywhere(const NUR_Operand* operand);

// Whether the instruction must be split.
bool isTooWide(const NUR_Inst* inst);
// Puts a copy for the lower half in front of the instruction, which keeps the upper half.
TZC_ERR _tzcLOWER_SplitWideInst(PatternContext* context, NUR_Inst* inst);

// A scalar stays as it is. A packed vector of one register keeps half of its channels.
void toLowHalf(PatternContext*, NUR_Inst*, NUR_Operand*);
void toHighHalf(PatternContext*, NUR_Inst*, NUR_Operand*);

}  // namespace tzc
