// Constant propagation for other passes.
#pragma once

#include "tzc/compile.h"
#include "tzc/nur/nur.h"

// On one function that has its control-flow graph, which stays as it is. *outChanged, if given,
// becomes 1 when operands have changed: then def-use information no longer holds.
TZC_ERR tzcCPF_RunOnFunction(NUR_Shader* shader, const TZC_HW_CONFIG* hwConfig, TZC_MM* mm,
                             NUR_Function* function, uint32_t* outChanged = nullptr);
