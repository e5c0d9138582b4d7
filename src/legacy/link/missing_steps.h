// Steps of a link that belong to other rooms, and are not built there.
#pragma once

#include "tzc/legacy/shader.h"

extern "C" {

ztSTATUS ztPreLinkShaders(ztSHADER** slots, uint32_t linkFlags);
// The rest of a link below the level of the full new linker.
ztSTATUS _ztLinkForLegacyGenerator(void);

}  // extern "C"
