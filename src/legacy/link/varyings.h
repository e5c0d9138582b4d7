// What the vertex stage hands to the fragment stage.
#pragma once

#include "legacy/link/stages.h"

extern "C" {

// Checks the vertex and the fragment stage against each other and, for the legacy generator, gives
// the varyings their slots. With `packs` the unused ones go, and small ones share slots.
ztSTATUS ztLINKTREE_LinkTrees(const tzc::tree::Trees& trees, bool packs);
// Gives only the slots, in stages that were checked before their code changed.
ztSTATUS ztLINKTREE_LinkVaryings(const tzc::tree::Trees& trees, bool packs);

}  // extern "C"
