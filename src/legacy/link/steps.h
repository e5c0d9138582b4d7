// Rewrites of one packed shader for the legacy generator.
#pragma once

#include "tzc/legacy/shader.h"

extern "C" {

// One MOD for each component.
ztSTATUS ztLINKTREE_ScalarizeMod(ztSHADER* shader);
// DIV and MOD of 32-bit integers through the reciprocal of a float, on chips that need it.
ztSTATUS _ztLinkConvert32BitModulus(ztSHADER* shader, bool dumps);

// An array of temps that only ever holds constants becomes a uniform. NUR has a pass of its own.
ztSTATUS _ztLinkConstantTables(ztSHADER* shader);

}  // extern "C"

namespace tzc::tree {

// Floats that become halves and are rounded up or down: the generator cannot.
ztSTATUS roundHalvesUpAndDown(ztSHADER* shader);
// Vectors that do not begin at x are normalised as if they did.
ztSTATUS normalizeFromX(ztSHADER* shader);

}  // namespace tzc::tree
