// Uniforms that the compiler makes of constant arrays.
#pragma once

#include "tzc/legacy/shader.h"

namespace tzc::sl {

// The values of the elements follow each other, with a word for each component.
ztSTATUS addTable(ztSHADER* shader, uint32_t type, uint32_t length, const uint32_t* values,
                  ztUNIFORM** uniform);

}  // namespace tzc::sl
