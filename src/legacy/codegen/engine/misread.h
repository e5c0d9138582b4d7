// Sources that a machine instruction would read wrongly, because it reads them by its own type.
// They go through a move, which reads them by theirs (rows.cpp).
#pragma once

#include "legacy/codegen/engine/pattern.h"

namespace tzc::cg {

enum class Misreading : uint8_t {
    None,
    Width,      // it has 32 bits, which would be cut as those of another type
    Sign,       // its modifier would work as in another type
    Exactness,  // it has 32 bits, and meets a value that has lost some of the same bits
};

// Of a slot that reads a register, which holds a value of the given type.
Misreading misreadingOf(const Row& row, uint32_t slot, uint32_t type);

// Whether it is a SELECT or CMP that compares floats and chooses integers, or the other way round.
bool picksAnotherType(const TZC_MC_INST& inst, uint32_t type);

}  // namespace tzc::cg
