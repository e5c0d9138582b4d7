// In a dual-16 shader an instruction works on 16 bits for each of two threads. One that needs all
// 32 is marked, and later written twice, once for each thread.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// Whether the instruction needs all 32 bits.
bool needsSingleThread(NUR_Inst* inst);
// Whether the instruction finds out which of two floats is the greater, or whether they are equal.
bool comparesFloats(const NUR_Inst* inst);
// Whether it compares floats, or gives 0 for equal ones. Both must then have lost the same bits.
bool findsEqualFloats(const NUR_Inst* inst);
// Whether all that the instruction reads of this uniform are known numbers, which a half holds as
// they are.
bool holdsHalves(const NUR_Inst* inst, const NUR_Operand* uniform);
// What a source must hold in place of a known word, so that it equals a temporary that has only 16
// bits of the same number.
uint32_t wordInDual16(const NUR_Inst* inst, uint32_t index, uint32_t componentTypeId,
                      uint32_t word);
// A jump cannot run once for each thread. It gets to test the 16-bit result of a comparison that
// can.
TZC_ERR compareBeforeJump(NUR_Inst* jump);
// Marks an instruction that needs all 32 bits; a conditional jump gets compareBeforeJump().
// *outChanged is set when it did either. Immediates that fit 16 bits get medium precision.
TZC_ERR fitToDual16(NUR_Inst* inst, bool* outChanged);
// A comparison that runs for one thread after the other cannot itself give a value of another type.
TZC_ERR selectAfterComparison(NUR_Inst* inst, bool* outChanged);

}  // namespace tzc
