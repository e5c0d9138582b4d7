// The part of loading a kernel that a shader file does not keep.
#pragma once

#include "tzc/legacy/shader.h"

namespace tzc::sl {

// Whether the body of a kernel that is not loaded yet has its end, and whether the program has room
// for the arguments.
ztSTATUS checkBody(const ztKERNEL_FUNCTION* kernel);
ztSTATUS checkRoom(const ztSHADER* shader, const ztKERNEL_FUNCTION* kernel);

// Makes it the shader's kernel, with its local memory and work-group size, and marks the kernels
// that it calls.
ztSTATUS selectKernel(ztSHADER* shader, ztKERNEL_FUNCTION* kernel);

// Adds to the links of a uniform that name a position.
void shiftLinks(ztUNIFORM* uniform, int32_t shift);

}  // namespace tzc::sl
