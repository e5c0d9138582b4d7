// The 64-bit integers of OpenCL kernels. Up to four of them take two registers: the low words lie
// in the first, the upper words in the same channels of the second. In memory each component has
// its low word first.
#pragma once

#include "lower/patterns/common.h"

namespace tzc {

// From the register of the low words to that of the upper words.
inline constexpr uint32_t kUpperPartOffset = 1;

inline constexpr auto _tzcPat_IsOperand64Bit = isInt64;

// Whether 64-bit values are taken apart in this compile,
bool splitsLongs(PatternContext*, NUR_Inst*);
// and the destination is one.
inline constexpr auto _tzcPat_IsCLLong = allOf<destIs<_tzcPat_IsOperand64Bit>, splitsLongs>;

// These three need no more than a TZC_PATTERN_CONTEXT.

// Makes a 64-bit operand its low words, typed uint.
void toLowPart(PatternContext*, NUR_Inst*, NUR_Operand*);
// The destination and the operand, or without one every source, become their low words.
void _tzcPat_SetLongOperandTo32BitType(PatternContext*, NUR_Inst*, NUR_Operand*);
// Makes an operand that still has its own type its upper words, typed uint. Those of a narrower
// value that is known at compile time are its sign.
TZC_ERR _tzcPat_SetOperandToLongUpperPart(PatternContext* context, NUR_Inst* inst,
                                          NUR_Operand* operand, uint32_t offset);

void toUpperPart(PatternContext*, NUR_Inst*, NUR_Operand*);

// clang-format off
inline constexpr auto _tzcPat_SetDestTo32BitPart = onDest<toLowPart>;
inline constexpr auto _tzcPat_SetOperandTo32BitType = _tzcPat_SetLongOperandTo32BitType;
inline constexpr auto _tzcPat_SetUpperOperandAndDest = inTurn<toUpperPart, onDest<toUpperPart>>;
// clang-format on

}  // namespace tzc
