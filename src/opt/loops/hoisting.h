// What is common to all that leaves a loop: whole instructions in hoist.cpp, and parts of sums in
// elements.cpp.
#pragma once

#include "opt/loops/loop.h"

namespace tzc {

inline bool isInLoop(const TZC_LOOP_INFO* loop, const NUR_Inst* inst) {
    return inst->inBlock && tzcLOOP_IsBBInLoop(loop, inst->block);
}
// Whether the instruction runs before the reader in every round. If not, the reader may get what an
// earlier visit to the loop has left, though nothing else writes it.
bool precedesInEveryRound(const TZC_LOOP_INFO* loop, const NUR_Inst* inst, const NUR_Inst* reader);

// A large loop takes most registers itself. The option licm says how many instructions make one.
bool isLarge(const TZC_LOOP_INFO* loop);
// Each value that leaves takes a register all through the loop. That is worth it as long as the
// loop has some to spare. They are counted only for a small gain, or when many values have left.
TZC_ERR isWorthRegister(const TZC_LOOP_INFO* loop, bool isSmallGain, bool* outIs);
// Counts a value that has left, in so many channels.
void noteHoisted(const TZC_LOOP_INFO* loop, uint32_t channels);

// Finds the instruction in front of which the code goes that leaves the loop.
TZC_ERR openPreHead(TZC_LOOP_INFO* loop, NUR_Inst** outPlace);

// Whether the instruction is a sum that does nothing but find elements of one buffer, such as
// t = row + i for buffer[t]. moveIntoAddresses() may take a part of it out of the loop.
bool findsElements(const TZC_LOOP_INFO* loop, NUR_Inst* inst);

}  // namespace tzc
