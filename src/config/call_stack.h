// The chip's stack of return addresses. The inliners of both roads cut longer chains of calls
// whatever the options say, and both generators refuse code in which one is left.
#pragma once

#include <cstdint>

namespace tzc {

// Calls under way at once: main calls a function, which calls one that calls a third.
inline constexpr uint32_t kMaxCallDepth = 3;

// A call takes a step there, one back, and a move for each value. A function with so many
// instructions for each of these is not inlined even where there is room: the copy would be long,
// and save next to nothing.
inline constexpr int64_t kInstsWorthACallStep = 24;

// Where a chain is longer, code is copied, and copies of copies multiply. No program is as long as
// this, and to compile it would take minutes, so it is refused.
inline constexpr int64_t kMostInstsWithCopies = 1 << 17;

}  // namespace tzc
