// The chip's stack of return addresses. The inliners of both roads cut longer chains of calls
// whatever the options say, and both generators refuse code in which one is left.
#pragma once

#include <cstdint>

namespace tzc {

// Calls under way at once, main's among them.
inline constexpr uint32_t kMaxCallDepth = 3;

// A function stays one, though there is room for copies, when it does so much for each step that a
// call takes: there, back, and a move for each value. Copies would be long and save next to
// nothing.
inline constexpr int64_t kInstsWorthACallStep = 24;

}  // namespace tzc
