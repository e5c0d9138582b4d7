// In a dual-16 shader an instruction works on 16 bits for each of two threads. One that needs all
// 32 is marked, and later written twice, once for each thread.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// Marks an instruction that needs all 32 bits. A conditional jump gets a comparison in front
// instead, which can be written twice. *outChanged is set when it did either. Immediates that fit
// 16 bits get medium precision.
TZC_ERR fitToDual16(NUR_Inst* inst, bool* outChanged);
// A comparison that runs for one thread after the other cannot itself give a value of another type.
TZC_ERR selectAfterComparison(NUR_Inst* inst, bool* outChanged);

}  // namespace tzc
