// Inputs that the shader declares and no stage before writes.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// A built-in that is read as 0 from now on, and is no input any more.
void readAsZero(NUR_Shader* shader, uint32_t nameId);

}  // namespace tzc
