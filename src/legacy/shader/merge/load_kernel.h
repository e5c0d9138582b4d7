// The part of loading a kernel that a shader file does not keep.
#pragma once

#include "tzc/legacy/shader.h"

namespace tzc::sl {

// Makes it the shader's kernel, with its local memory and work-group size, and marks the kernels
// that it calls.
ztSTATUS selectKernel(ztSHADER* shader, ztKERNEL_FUNCTION* kernel);

// Adds to the links of a uniform that name a position.
void shiftLinks(ztUNIFORM* uniform, int32_t shift);

}  // namespace tzc::sl
