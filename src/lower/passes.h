// The passes that take a shader from one level to the next.
#pragma once

#include "pass/pass.h"

// TZC_LOWERM2L gets a uint32_t: whether registers will be allocated.
// TZC_LL2MC may get one: nonzero for the last, scalar set of patterns alone.

struct TZC_LOWERM2LDIVMOD_PASS_DATA {
    uint32_t allocatesRegisters;
    uint32_t hasDivided = 0;  // comes back: the steps of a division are in the code now
};

// Makes operations on one register each: a product of two matrices becomes one of vectors for each
// column of the result, and a struct a variable for each member. The list of arguments of a call
// becomes a move to each parameter. An array stays one variable, whose elements are read one at a
// time.
TZC_DECLARE_PASS(TZC_HLEXPAND);
// Lowers to the middle level: built-in functions become instructions. An access by an index that is
// known only at run time becomes one too: LDARR or STARR for an element of an array, ATTR_LD or
// ATTR_ST for what one vertex has.
TZC_DECLARE_PASS(TZC_HL2ML);
// Lowers to the low level. What only some chips have is written as what all have: a / b becomes a *
// (1 / b), and a vector operation one for each channel where the chip does one at a time.
TZC_DECLARE_PASS(TZC_LOWERM2L);
// Writes a division of integers as other instructions, on chips without one for it.
TZC_DECLARE_PASS(TZC_LOWERM2LDIVMOD);
// Lowers to the machine level: by sets of patterns, each instruction becomes what the chip has.
TZC_DECLARE_PASS(TZC_LL2MC);
