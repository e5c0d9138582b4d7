// Inputs that the shader declares and no stage before writes.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// Puts the number in place of all reads of the built-in, which is no input any more.
void readAsNumber(NUR_Shader* shader, uint32_t nameId, uint32_t number);
// Makes the built-in a uniform of this kind, which the driver writes.
TZC_ERR readFromDriver(NUR_Shader* shader, uint32_t nameId, uint32_t uniformKind);

}  // namespace tzc
