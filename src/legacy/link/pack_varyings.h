// Lets small varyings share the slots between the vertex and the fragment stage.
#pragma once

#include "legacy/tree/tree.h"

// Packs the varyings of linked trees, whose lists it makes anew. The caller has asked the options
// whether to. A failure to allocate its own list changes nothing.
extern "C" ztSTATUS ztLINKTREE_PackVaryingsNow(ztLINKTREE* vertex, ztLINKTREE* fragment);
