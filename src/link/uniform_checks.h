// What the stages of a program must agree on about their uniforms, and the limits that they share.
#pragma once

#include "link/io/interface.h"

namespace tzc {

// A uniform or block that two stages declare must be the same in both, but for Vulkan.
TZC_ERR checkUniforms(const TZC_LINK_CONTEXT& context, Stages stages, const ztGLSL_CAPS& limits,
                      bool checksPrecision);

// Divides the chip's samplers among the stages, a compute stage included.
TZC_ERR budgetSamplers(const TZC_HW_CONFIG* hw, Stages stages);

}  // namespace tzc
