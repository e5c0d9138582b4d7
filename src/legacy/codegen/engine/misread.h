// Sources that a machine instruction would read wrongly, because it reads them by its own type.
// A move that has the type of the value reads them instead (reread.cpp). Here r1 is a float, and so
// the choice that depends on it would negate the integer r3 as a float:
//
//     select.gz  r1, r1, r2, -r3        mov.s32    r4, -r3
//                                       select.gz  r1, r1, r2, r4
//
// misread.cpp has an example of each of the other cases.
#pragma once

#include "legacy/codegen/engine/pattern.h"

namespace tzc::cg {

enum class Misreading : uint8_t {
    None,
    Width,      // it would be cut or widened as a value of another type
    Sign,       // its modifier would work as in another type
    Exactness,  // it has 32 bits, and meets a value that has lost some of the same bits
};

// Of a slot that reads a register, which holds a value of the given type.
Misreading misreadingOf(const Row& row, uint32_t slot, uint32_t type);

// Whether it is a SELECT or CMP whose result has 32 bits in dual-16 code. What it chooses must then
// have 32 bits too.
bool choosesForPair(const Row& row);

}  // namespace tzc::cg
