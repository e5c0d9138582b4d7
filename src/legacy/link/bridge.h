// The road of legacy shaders through the new linker.
#pragma once

#include "legacy/link/stages.h"
#include "tzc/legacy/link.h"

extern "C" {

// Compiles the stages, gives them the places of their interface, and fills the state, which may be
// null. After a failure the state is as it was. The stages of a pipeline keep the samplers that
// each has had alone.
ztSTATUS _ztLinkThroughNUR(const tzc::tree::Stages& stages, bool isKernel, uint32_t flags,
                           ztPROGRAM_STATE* state, bool isPipeline = false);

}  // extern "C"
