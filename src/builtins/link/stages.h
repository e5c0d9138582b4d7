// The steps of ztSHADER_LinkBuiltinLibs and ztPreLinkShaders that have files of their own.
#pragma once

#include "builtins/patch/members.h"
#include "builtins/patch/placing.h"
#include "tzc/legacy/patch.h"

// fragment_inputs.cpp. Both only declare the library functions that they call, so they come first.
ztSTATUS _ztSHADER_EmulateLastFragData(ztSHADER* shader);
ztSTATUS _ztSHADER_PatchCentroid(ztSHADER* shader);

namespace tzc::patch {

// advanced_blend.cpp: blend equations that the chip lacks, at the end of main.
ztSTATUS blendOutputs(ztSHADER* shader, ztSHADER* library);
// vertices.cpp: makes integers of the vertex and instance ids where the chip gives floats, adds the
// start of the draw, and writes transform feedback by stores. Validated code has all that already,
// but for ids that are still inputs.
ztSTATUS prepareVertexShader(ztSHADER* shader, bool isValidated);
// main_code.cpp: puts the parts of main together, behind all functions.
ztSTATUS gatherMain(ztSHADER* shader);

}  // namespace tzc::patch
