// For chips without integers, which hold whole numbers in floats.
#pragma once

#include "tzc/compile.h"

namespace tzc {

TZC_ERR convertIntegersToFloats(NUR_Shader* shader, const TZC_HW_CONFIG* hw);

}  // namespace tzc
