// The profiles of programs and kernels as the library sees them.
#pragma once

#include "profile/sep/record.h"
#include "tzc/program_profile.h"

ztSTATUS tzcInitializeKEP(TZC_KERNEL_EXECUTABLE_PROFILE* kep);

// The bit by which a profile says that a texture operation of this NUR_ResOpType uses a resource.
uint32_t tzcPEP_GetResOpBit(uint32_t resOpType);

namespace tzc {

using Pep = TZC_PROGRAM_EXECUTABLE_PROFILE;
using Kep = TZC_KERNEL_EXECUTABLE_PROFILE;

}  // namespace tzc
