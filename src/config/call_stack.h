// The chip's stack of return addresses. The inliners of both roads cut longer chains of calls
// whatever the options say, and both generators refuse code in which one is left.
#pragma once

#include <cstdint>

namespace tzc {

// Calls under way at once, main's among them.
inline constexpr uint32_t kMaxCallDepth = 3;

}  // namespace tzc
