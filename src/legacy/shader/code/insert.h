// The one inserter: opens gaps in the code, any number in one pass, and keeps jumps, calls, ranges
// and labels true. Most callers want the emitter, which fills them too.
#pragma once

#include <span>

#include "tzc/legacy/shader.h"

namespace tzc::sl {

// Which jumps and calls to the instruction behind a gap go to the gap instead. Gaps before one
// instruction lie in this order. At the top of a function that starts with a loop:
//
//                     the gap lies           jump from outside   the loop's jump   call
//     kNobodyEnters   before the function    -                   -                 -
//     kJumpsEnter     before the function    enters              -                 -
//     kCallsEnter     in the function        -                   -                 enters
//     kAllEnter       in the function        enters              enters            enters
//
// Where no function starts, all jumps are as those from outside.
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
    uint32_t position;    // its first NOP
    uint32_t routineEnd;  // of a routine that starts at the index, whose own jumps stay in it
};

// The gaps are sorted by index and then by entry. Packed code stays packed. A failure changes
// nothing.
ztSTATUS openGaps(ztSHADER* shader, std::span<Gap> gaps);

// Where a jump or call at the old index `from` goes now that the gaps are open.
uint32_t movedTarget(std::span<const Gap> gaps, uint32_t opcode, uint32_t from, uint32_t target);

}  // namespace tzc::sl
