// The passes that take a shader from one level to the next.
#pragma once

#include "pass/pass.h"

// TZC_LOWERM2L gets a uint32_t: whether registers will be allocated.
// TZC_LL2MC may get one: nonzero for the last, scalar set of patterns alone.

struct TZC_LOWERM2LDIVMOD_PASS_DATA {
    uint32_t allocatesRegisters;
    uint32_t hasDivided = 0;  // comes back: the steps of a division are in the code now
};

// Makes operations on one register each. A struct becomes a variable for each member. A matrix
// times a vector, m * v, becomes a sum over the columns of m: m[0] * v.x + m[1] * v.y and so on.
// The list of arguments of a call becomes a move to each parameter. An array stays one variable,
// whose elements are read one at a time.
TZC_DECLARE_PASS(TZC_HLEXPAND);
// Lowers to the middle level. Built-in functions become instructions. So do accesses to an element
// of an array whose index is known only at run time (LDARR, STARR), and accesses to the inputs and
// outputs that each vertex of a primitive has, such as gl_in[2].gl_Position (ATTR_LD, ATTR_ST).
TZC_DECLARE_PASS(TZC_HL2ML);
// Lowers to the low level. What only some chips have is written as what all have: a / b becomes a *
// (1 / b). Where the chip computes only one channel at a time, as with 1 / b, a vector operation
// becomes one for each.
TZC_DECLARE_PASS(TZC_LOWERM2L);
// Writes a division of integers as other instructions, on chips without one for it.
TZC_DECLARE_PASS(TZC_LOWERM2LDIVMOD);
// Lowers to the machine level: by sets of patterns, each operation becomes instructions of the chip
// at hand. normalize(v), for example, becomes a dot product, the reciprocal of its root and a
// product.
TZC_DECLARE_PASS(TZC_LL2MC);
