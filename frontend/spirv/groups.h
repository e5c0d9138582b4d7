// What invocations tell each other where each is a subgroup of its own: most of it is a copy or a
// constant.
#pragma once

#include "spirv/module.h"

namespace frontend::spirv {

// The operand that is the result as well, if there is one.
std::optional<Id> ownValueIn(const Instruction& in);
// Whether the operation goes over the invocations before this one, which are none.
bool isExclusiveScan(const Instruction& in);
// What it gives then: the value that leaves all others as they are. A float is one of 32 bits.
uint32_t identityOf(const Instruction& in, uint32_t width);
// For a built-in that has the bits of the invocations at, from, behind, up to or before this one.
std::optional<uint32_t> groupMask(uint32_t builtIn);

}  // namespace frontend::spirv
