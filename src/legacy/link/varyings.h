// What one stage hands to the next.
#pragma once

#include "legacy/link/stages.h"

extern "C" {

// Checks the locations within each stage, and where the new linker follows, also against the stage
// before. Then links the vertex and the fragment stage. For the legacy generator that gives their
// varyings slots; with `packs` the unused ones go, and small ones share slots.
ztSTATUS ztLINKTREE_LinkTrees(const tzc::tree::Trees& trees, bool packs);
// Gives only the slots, in stages that were checked before their code changed.
ztSTATUS ztLINKTREE_LinkVaryings(const tzc::tree::Trees& trees, bool packs);

}  // extern "C"
