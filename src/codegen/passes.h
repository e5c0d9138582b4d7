// The passes that give machine-level code its registers and its order.
#pragma once

#include "pass/pass.h"

// TZC_RA may get a uint32_t, which it sets when registers ran out and a smaller work group would
// leave it more.

TZC_DECLARE_PROGRAM_PASS(TZC_UNIFIEDUNIFORM);
TZC_DECLARE_PASS(TZC_UA);
TZC_DECLARE_PASS(TZC_IS);
TZC_DECLARE_PASS(TZC_RA);
