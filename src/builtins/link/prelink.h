// The first step of every legacy link.
#pragma once

#include "tzc/legacy/patch.h"

// Links the built-in functions into the ztSTAGE_SLOT_COUNT stages, emulates transform feedback
// where the chip has none, and leaves each shader packed. In all but kernel programs, main is then
// also one stretch without NOPs, at the end of the code, and ends with a RET.
extern "C" ztSTATUS ztPreLinkShaders(ztSHADER** slots, uint32_t linkFlags);
