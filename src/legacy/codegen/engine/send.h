// What happens to a machine instruction once its row has set all of it.
#pragma once

#include "legacy/codegen/engine/pattern.h"

namespace tzc::cg {

// Sends it out, with the moves that it needs before and behind it.
ztSTATUS sendRow(Row& row);

// The steps of that which have a file of their own:
//
// Lets the row read through a move what it would misread (reread.cpp).
ztSTATUS rereadSources(Row& row);
// Emits the instruction as it is; in dual-16 code perhaps once for each thread (threads.cpp).
ztSTATUS emitInThreads(const Row& row);

// Emits a move that brings the operand to a scratch register. The operand is none where the move
// reads a scratch register too.
inline ztSTATUS emitMoveToScratch(ztCODEGEN* codegen, const Match& match, const TZC_MC_INST& move,
                                  const sl::Source& operand) {
    return emitInThreads(
        {.codegen = codegen, .match = &match, .inst = move, .operands = {{}, {}, operand}});
}

}  // namespace tzc::cg
