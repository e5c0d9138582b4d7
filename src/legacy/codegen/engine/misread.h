// Sources that a machine instruction would read wrongly, because it reads them by its own type.
// They go through a move, which reads them by theirs (rows.cpp).
#pragma once

#include "legacy/codegen/engine/pattern.h"

namespace tzc::cg {

enum class Misreading : uint8_t {
    None,
    Width,      // 32 bits are cut as those of another type
    Sign,       // a modifier works as in another type
    Exactness,  // 32 bits keep what those that they meet have lost
};

// Of a slot that reads a register, which holds a value of the given type.
Misreading misreadingOf(const Row& row, uint32_t slot, uint32_t type);

// Whether it is a SELECT or CMP that compares floats and chooses integers, or the other way round.
bool picksAnotherType(const TZC_MC_INST& inst, uint32_t type);

}  // namespace tzc::cg
