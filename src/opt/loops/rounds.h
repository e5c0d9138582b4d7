// How often a loop runs, and what is won by copies of its rounds. Its bounds must be known.
#pragma once

#include "opt/loops/loop.h"

namespace tzc {

inline constexpr uint32_t kMostAddedInsts = 1024;  // by a loop that is unrolled fully

// The number of rounds, found by running the counter. 0 when there are more than `most`, or it
// cannot be known.
uint32_t countRounds(const TZC_LOOP_INFO* loop, uint32_t most);
// Whether the loop goes on until the counter has a number that its steps leave out.
bool stepsOverBound(const TZC_LOOP_INFO* loop);
// Whether the loop reads memory often enough for the reads of several rounds to overlap.
bool gainsByOverlap(const TZC_LOOP_INFO* loop);
// Whether `rounds` at a time may run without a test between them, as long as so many are left: the
// counter is an integer that moves towards a fixed bound, and as many steps do not overflow.
bool approachesFixedBound(const TZC_LOOP_INFO* loop, uint32_t rounds);
// Whether the copies save enough for the `added` instructions. One round has `length` of them.
bool mayAdd(const TZC_LOOP_INFO* loop, uint32_t length, uint64_t added, uint32_t shaderLength);

// Does nothing, nor does anybody jump there.
bool isIdle(const NUR_Inst* inst);
template <class Predicate>
uint32_t countInsts(const TZC_BASIC_BLOCK* block, Predicate predicate) {
    uint32_t count = 0;
    for (const NUR_Inst* inst : instsOf(block)) count += predicate(inst);
    return count;
}

}  // namespace tzc
