// Steps of ztSHADER_LoadKernel() that the reader of stored shaders (binary/binary.cpp) takes too.
#pragma once

#include "tzc/legacy/shader.h"

namespace tzc::sl {

// These refuse a kernel that cannot be loaded: its body has no end; the program has no room for its
// arguments.
ztSTATUS checkBody(const ztKERNEL_FUNCTION* kernel);
ztSTATUS checkRoom(const ztSHADER* shader, const ztKERNEL_FUNCTION* kernel);

// Makes it the shader's kernel, with its local memory and work-group size, and marks the kernels
// that it calls. A stored shader only says which kernel was loaded, so its reader does this anew.
ztSTATUS selectKernel(ztSHADER* shader, ztKERNEL_FUNCTION* kernel);

}  // namespace tzc::sl
