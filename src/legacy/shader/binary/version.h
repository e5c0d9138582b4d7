// Shader and program binaries have one version, and one complaint about another.
#pragma once

#include <cstdint>

namespace tzc::sl {

void printVersionMismatch(uint32_t version);

}  // namespace tzc::sl
