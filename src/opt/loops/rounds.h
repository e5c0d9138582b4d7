// How often a loop runs, and what is won by copies of its rounds. Its bounds must be known.
#pragma once

#include "opt/loops/loop.h"

namespace tzc {

// All in instructions.
inline constexpr uint32_t kMostAddedInsts = 1024;  // by a loop that is unrolled altogether

// The number of rounds, found by running the counter. 0 when there are more than `most`, or it
// cannot be known.
uint32_t countRounds(const TZC_LOOP_INFO* loop, uint32_t most);
// Whether the loop reads memory often enough for the reads of several rounds to overlap.
bool gainsByOverlap(const TZC_LOOP_INFO* loop);
// Whether the counter is an integer that moves towards a bound that does not change, by steps of
// which so many fit into a word.
bool approachesFixedBound(const TZC_LOOP_INFO* loop, uint32_t rounds);
// Whether what the copies add is little enough for what they save.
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
