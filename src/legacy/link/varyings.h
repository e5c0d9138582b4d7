// What one stage hands to the next.
#pragma once

#include "legacy/link/stages.h"

extern "C" {

// Checks the locations in every stage, for the new linker against the stage before it. Then links
// the vertex and the fragment stage: for the legacy generator the varyings get their slots, and
// with `packs` the unused ones go, and small ones share slots.
ztSTATUS ztLINKTREE_LinkTrees(const tzc::tree::Trees& trees, bool packs);
// Gives only the slots, in stages that were checked before their code changed.
ztSTATUS ztLINKTREE_LinkVaryings(const tzc::tree::Trees& trees, bool packs);

}  // extern "C"
