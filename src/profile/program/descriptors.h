// The Vulkan tables of a program's profile.
#pragma once

#include "profile/program/record.h"
#include "tzc/compile.h"

namespace tzc {

// `shaders` by stage, null for one that has no profile. The private entries of the stages still
// point at their symbols; those that a descriptor claims get its ordinal instead.
TZC_ERR mapDescriptors(NUR_Shader* const* shaders, const TZC_HW_CONFIG* hw, Pep* pep);

}  // namespace tzc
