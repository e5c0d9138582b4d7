// The handlers of the patch directives. ztSHADER_DynamicPatch has checked the stage and the
// payload, and hands them code without spare NOPs.
#pragma once

#include "builtins/patch/members.h"
#include "builtins/patch/placing.h"
#include "tzc/legacy/patch.h"

// conversions.cpp
ztSTATUS _ztPATCH_InputConversion(ztSHADER* shader, ztINPUT_CONVERSION* conversion);
ztSTATUS _ztPATCH_DepthComparison(ztSHADER* shader, ztDEPTH_COMPARISON* comparison);
// window.cpp
ztSTATUS _ztPATCH_YFlipShader(ztSHADER* shader, ztPATCH_UNIFORM* height);

namespace tzc::patch {

// colors.cpp
ztSTATUS factorColor(ztSHADER* shader, const ztCOLOR_FACTORING* factoring);
ztSTATUS premultiplyColor(ztSHADER* shader, const ztALPHA_BLENDING* blending);
ztSTATUS killBlack(ztSHADER* shader);
void removeAlphaAssignments(ztSHADER* shader, const ztREMOVE_ALPHA_ASSIGNMENT* removal);
// targets.cpp
ztSTATUS convertOutput(ztSHADER* shader, ztOUTPUT_CONVERSION* conversion);
ztSTATUS maskSamples(ztSHADER* shader, ztSAMPLE_MASK* masking);
ztSTATUS blendColor(ztSHADER* shader, ztALPHA_BLEND* blend);
// window.cpp
ztSTATUS biasDepth(ztSHADER* shader, ztPATCH_UNIFORM* bias);
// coordinates.cpp
ztSTATUS wrapCoordinates(ztSHADER* shader, const ztNP2_TEXTURE* textures);
ztSTATUS flipTexture(ztSHADER* shader, const ztUNIFORM* sampler);
// work_size.cpp
ztSTATUS linearizeWork(ztSHADER* shader, const ztGLOBAL_WORK_SIZE* size);

}  // namespace tzc::patch
