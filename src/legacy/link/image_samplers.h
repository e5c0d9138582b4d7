// A kernel may read any image with any sampler, where the chip reads textures that have one.
#pragma once

#include "tzc/legacy/shader.h"

extern "C" {

// Each pair of the two that the kernel uses becomes a sampler uniform, which its reads then name.
// `flags` are those of the link.
ztSTATUS _ztLinkPairImageSamplers(ztSHADER* kernel, uint32_t flags);

}  // extern "C"
