// The first step of every legacy link.
#pragma once

#include "tzc/legacy/patch.h"

// Links the built-in functions into the ztSTAGE_SLOT_COUNT stages, emulates transform feedback
// where the chip has none, and leaves each shader packed and regular: but in a kernel program, main
// is one stretch without NOPs that ends the code, with a RET.
extern "C" ztSTATUS ztPreLinkShaders(ztSHADER** slots, uint32_t linkFlags);
