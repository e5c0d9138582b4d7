// The one inserter: opens gaps in the code, any number in one pass, and keeps jumps, calls, ranges
// and labels true. Most callers want the emitter, which fills them too.
#pragma once

#include <span>

#include "tzc/legacy/shader.h"

namespace tzc::sl {

// Which jumps and calls to the instruction behind a gap go to the gap instead. Gaps before one
// instruction lie in the order of these values, and if a function starts there, those that calls do
// not enter lie in front of the function. A jump or call goes to the first gap that lets it in, but
// one that jumps back to the start of its own function stays inside:
//
//     before          with a gap of each kind before instruction 2
//     0  CALL 2       0  CALL 4
//     1  JMP 2        1  JMP 3            steps over the function
//                     2  kNobodyEnters
//                     3  kJumpsEnter
//     function        function
//                     4  kCallsEnter
//                     5  kAllEnter
//     2  MOV          6  MOV
//     3  JMP 2        7  JMP 5            a loop, which must stay in its function
enum Entry : uint8_t {
    kNobodyEnters = 0,
    kJumpsEnter = 1,
    kCallsEnter = 2,
    kAllEnter = kJumpsEnter | kCallsEnter,
};

struct Gap {
    uint32_t index;  // of the instruction that it comes before, or the count
    Entry entry;
    uint32_t count;
    // Results
    uint32_t position;  // its first NOP
    // In the first gap before a function or kernel, the old index at which that ended: a jump to
    // its start that stood before this is a loop inside it. Else 0.
    uint32_t routineEnd;
};

// The gaps are sorted by index and then by entry. Packed code stays packed. A failure changes
// nothing.
ztSTATUS openGaps(ztSHADER* shader, std::span<Gap> gaps);

// Where a jump or call at the old index `from` goes now that the gaps are open.
uint32_t movedTarget(std::span<const Gap> gaps, uint32_t opcode, uint32_t from, uint32_t target);

}  // namespace tzc::sl
