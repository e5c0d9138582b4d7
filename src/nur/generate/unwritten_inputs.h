// Inputs that the shader declares and no stage before writes.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// A built-in that is read as the number from now on, and is no input any more.
void readAsNumber(NUR_Shader* shader, uint32_t nameId, uint32_t number);
// A built-in that the driver writes into a uniform of this kind.
TZC_ERR readFromDriver(NUR_Shader* shader, uint32_t nameId, uint32_t uniformKind);

}  // namespace tzc
