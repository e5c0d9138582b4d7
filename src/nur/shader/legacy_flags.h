// What NUR_ShaderFlag has no name for, since only shaders that were legacy ones have it.
#pragma once

#include <cstdint>

namespace tzc {

// Of ztSHADER_FLAG_KEEP_RESULTS: a debugger wants all results, also those that nobody reads.
inline constexpr uint32_t kShaderKeepsResults = 0x1000000;

}  // namespace tzc
