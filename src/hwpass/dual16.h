// In a dual-16 shader an instruction works on 16 bits for each of two threads. One that needs all
// 32 is marked, and later written twice, once for each thread.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

bool needsSingleThread(NUR_Inst* inst);
// Whether it says of two numbers which is the greater, or whether they are equal.
bool comparesFloats(const NUR_Inst* inst);
// The same, or it gives 0 for equal numbers. Both must have lost the same bits.
bool findsEqualFloats(const NUR_Inst* inst);
// What a source must hold in place of a known word, so that it equals a temporary that has only 16
// bits of the same number.
uint32_t wordInDual16(const NUR_Inst* inst, uint32_t index, uint32_t componentTypeId,
                      uint32_t word);
// A jump cannot be taken twice. It tests the 16-bit result of a marked comparison instead.
TZC_ERR compareBeforeJump(NUR_Inst* jump);
// Does to one instruction what it needs of the two. *outChanged is set when it needed anything.
TZC_ERR fitToDual16(NUR_Inst* inst, bool* outChanged);
// A comparison that runs for one thread after the other cannot itself give a value of another type.
TZC_ERR selectAfterComparison(NUR_Inst* inst, bool* outChanged);

}  // namespace tzc
