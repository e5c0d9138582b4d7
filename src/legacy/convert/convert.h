// The bridge between legacy shaders and NUR, for the linker and the libraries.
#pragma once

#include "tzc/caps.h"
#include "tzc/hints.h"
#include "tzc/legacy/convert.h"
#include "tzc/nur/nur.h"

extern "C" {

// Converts into a shader that is constructed and empty. After a failure it can only be destroyed.
ztSTATUS tzcDoConvertZtShader2NurShader(ztSHADER* shader, const ztHW_CAPS* caps, NUR_Shader* nur);

// After linking: gives the legacy shader the interface of the NUR shader that was made from it.
// Without the full linker the legacy generator comes next, and the shader gets the code as well; an
// instruction that ztSL has no form for is an invalid argument.
ztSTATUS tzcConvertNurShader2ZtShader(ztSHADER* shader, NUR_Shader* nur, uint32_t linkFlags);

}  // extern "C"

namespace tzc::convert {

// Whether the z of each IMAGE_WR_3D in the kernel is the number of a slice, and not its address.
// The legacy generator always takes it for the address.
bool writesSlicesByNumber(const ztSHADER* kernel);

// Tells the colours of the legacy shader which targets the new linker has given them.
void numberColors(ztSHADER* fragment, NUR_Shader* nur, const ztHINTS& hints);

}  // namespace tzc::convert
