// Indexed operands and the inputs and outputs of other vertices become instructions of their own.
#pragma once

#include "tzc/compile.h"

// `outChanged` may be null.
TZC_ERR tzcLOWER_LowerAttrAndArrayAccess(NUR_Shader* shader, const TZC_HW_CONFIG* hwConfig,
                                         uint32_t* outChanged);
