// The one inserter: opens gaps in the code, any number in one pass, and keeps jumps, calls, ranges
// and labels true. Most callers want the emitter, which fills them too.
#pragma once

#include <span>

#include "tzc/legacy/shader.h"

namespace tzc::sl {

// Who of those that go to the instruction behind a gap comes to the gap instead. Gaps before one
// instruction lie in this order. Take a function that starts with a loop, so that both a CALL and
// the loop's JMP go to its first instruction. What is put before that with kCallsEnter runs once in
// each call, and with kAllEnter in each round. The other two put it behind the code before the
// function.
enum Entry : uint8_t {
    kNobodyEnters = 0,  // it ends what comes before
    kJumpsEnter = 1,    // it ends what comes before, on every way there
    kCallsEnter = 2,    // it starts the function, outside a loop that starts it too
    kAllEnter = kJumpsEnter | kCallsEnter,
};

struct Gap {
    uint32_t index;  // of the instruction that it comes before, or the count
    Entry entry;
    uint32_t count;
    uint32_t position;    // result: its first NOP
    uint32_t routineEnd;  // of a routine that starts at the index; openGaps fills it
};

// The gaps are sorted by index and then by entry. Packed code stays packed. A failure changes
// nothing.
ztSTATUS openGaps(ztSHADER* shader, std::span<Gap> gaps);

// Where a jump or call at the old index `from` goes now that the gaps are open.
uint32_t movedTarget(std::span<const Gap> gaps, uint32_t opcode, uint32_t from, uint32_t target);

}  // namespace tzc::sl
