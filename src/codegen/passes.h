// The passes that give machine-level code its registers and its order.
#pragma once

#include "pass/pass.h"

// TZC_RA may get a uint32_t, which it sets when registers ran out and a smaller work group would
// leave it more.

// Uniform allocation for all stages of a program at once, before each generates its code, so that
// the driver writes a uniform once for all of them. TZC_UA then takes over what it has chosen.
TZC_DECLARE_PROGRAM_PASS(TZC_UNIFIEDUNIFORM);
// Uniform allocation: gives uniforms their constant registers, and samplers their slots.
TZC_DECLARE_PASS(TZC_UA);
// Instruction scheduling: moves work between a load and the first use of its result.
TZC_DECLARE_PASS(TZC_IS);
// Register allocation, with spilling where registers run short.
TZC_DECLARE_PASS(TZC_RA);
