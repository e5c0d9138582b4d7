// The passes that take a shader from one level to the next.
#pragma once

#include "pass/pass.h"

// TZC_LOWERM2L and TZC_LOWERM2LDIVMOD get a uint32_t: whether registers will be allocated.
// TZC_LL2MC may get one: nonzero for the last, scalar set of patterns alone.

TZC_DECLARE_PASS(TZC_HLEXPAND);
TZC_DECLARE_PASS(TZC_HL2ML);
TZC_DECLARE_PASS(TZC_LOWERM2L);
TZC_DECLARE_PASS(TZC_LOWERM2LDIVMOD);
TZC_DECLARE_PASS(TZC_LL2MC);
