// Moving single instructions up or down in their function. placement.cpp and load_users.cpp do so
// for the legacy code generator, whose patterns then match, and which then needs fewer registers.
// Nothing moves over a write of its operands, or over a read or write of its target.
#pragma once

#include "legacy/opt/passes/passes.h"

namespace tzc::sl::opt {

// A move is decided while the codes are as the data flow saw them, and made afterwards.
struct Move {
    ztOPT_CODE* code;
    ztOPT_CODE* destination;
};

// Moves the codes in order, each in front of its destination. No destination may itself be moved.
ztSTATUS makeMoves(ztOPTIMIZER* optimizer, const Scratch<Move>& moves);
// Whether the code may go up, over all that `history` has seen behind `limit`.
bool canRise(const ztOPTIMIZER* optimizer, const History& history, const ztOPT_CODE* code,
             const ztOPT_CODE* limit);

}  // namespace tzc::sl::opt
