// Uniforms whose values are known, such as those that the compiler makes of constant arrays.
#pragma once

#include "tzc/legacy/shader.h"

namespace tzc::sl {

// The values of the elements follow each other, with a word for each component.
ztSTATUS addTable(ztSHADER* shader, uint32_t type, uint32_t length, const uint32_t* values,
                  ztUNIFORM** uniform);
// What a register of such a uniform holds: a word for each component of its type.
ztSTATUS readConstant(const ztSHADER* shader, const ztUNIFORM* uniform, uint32_t reg,
                      uint32_t* words);

}  // namespace tzc::sl
