// Vectors that take more than one register, and their halves.
#pragma once

#include "lower/patterns/common.h"

namespace tzc {

// The two registers of up to four 64-bit components are parts, not halves: see long.h.
bool _tzcPat_IsWideOperand(const NUR_Operand* operand);
// Whether the operand has the same value for all components.
bool _tzcPat_IsScalarOrXRead(const NUR_Operand* operand);

bool isTooWide(const NUR_Inst* inst);
// Puts a copy for the lower half in front of the instruction, which keeps the upper half.
TZC_ERR _tzcLOWER_SplitWideInst(PatternContext* context, NUR_Inst* inst);

// A scalar stays as it is. A packed vector of one register keeps half of its channels.
void _tzcPat_SetLowHalfOperand(PatternContext*, NUR_Inst*, NUR_Operand*);
void _tzcPat_SetHighHalfOperand(PatternContext*, NUR_Inst*, NUR_Operand*);

inline bool isSameInBothHalves(const NUR_Operand* operand) {
    return (isPacked(operand) && !_tzcPat_IsWideOperand(operand)) ||
           _tzcPat_IsScalarOrXRead(operand);
}

// clang-format off
inline constexpr auto _tzcPat_IsDestPackedWide = destIs<isPacked, _tzcPat_IsWideOperand>;
inline constexpr auto _tzcPat_IsSrc0SplitHalfTrivial = sourceIs<0, isSameInBothHalves>;
inline constexpr auto _tzcPat_IsDestSplitHalfTrivial = destIs<isSameInBothHalves>;

inline constexpr auto _tzcPat_SetLowHalfDest = onDest<_tzcPat_SetLowHalfOperand>;
inline constexpr auto _tzcPat_SetHighHalfSource = _tzcPat_SetHighHalfOperand;
inline constexpr auto _tzcPat_SetHighHalfDestType = onDest<_tzcPat_SetHighHalfOperand>;
inline constexpr auto _tzcPat_SetHighHalfDest = _tzcPat_SetHighHalfDestType;
// clang-format on

}  // namespace tzc
