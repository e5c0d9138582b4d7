// Tells the driver what is done with each sampler and image: some formats need help with some
// operations.
#pragma once

#include "tzc/compile.h"
#include "tzc/memory.h"

namespace tzc {

TZC_ERR recordResourceOps(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm);

}  // namespace tzc
