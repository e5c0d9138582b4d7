// Files of shaders and of programs share a version, and the message about a file of another one.
#pragma once

#include <cstdint>

namespace tzc::sl {

void printVersionMismatch(uint32_t version);

}  // namespace tzc::sl
