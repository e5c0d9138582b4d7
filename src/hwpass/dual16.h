// In a dual-16 shader an instruction works on 16 bits for each of two threads. One that needs all
// 32 is marked, and later written twice, once for each thread.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// Marks an instruction that needs all 32 bits. A conditional jump cannot be written twice, so it
// gets a comparison in front, which is marked in its place:
//
//     JMPC.LT  label, i, j             CMP.LT   t, i, j, -1       marked
//                                      JMPC.NZ  label, t
//
// *outChanged is set when it did either. Immediates that fit 16 bits get medium precision.
TZC_ERR fitToDual16(NUR_Inst* inst, bool* outChanged);
// A comparison of integers gets wrong bits into a float of 16 bits, and one of floats may get them
// into an integer. So it only makes a mask, by which a selection picks the value:
//
//     CMP.LT   r, i, j, 1.0            CMP.LT         t, i, j, -1
//                                      SELECT.SELMSB  r, t, 1.0, 0
TZC_ERR selectAfterComparison(NUR_Inst* inst, bool* outChanged);

}  // namespace tzc
