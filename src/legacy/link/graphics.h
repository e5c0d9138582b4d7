// What a link adds to the graphics stages for things that the hardware does not do itself.
#pragma once

#include "tzc/legacy/shader.h"

extern "C" {

// gl_Color of the fixed pipeline: the vertex stage gives one for each face, of which the fragment
// stage takes its own. `vertex` is null in a link without one.
ztSTATUS _ztLinkVertexColorOutputs(ztSHADER* vertex);
ztSTATUS _ztLinkFragmentColorVaryings(ztSHADER* fragment, const ztSHADER* vertex);
// Keeps them between 0 and 1, if the shader has ztSHADER_FLAG_CLAMP_COLORS.
ztSTATUS _ztLinkClampColorOutputs(ztSHADER* shader);
// Outputs for what older chips do not bring to the fragment stage by themselves.
ztSTATUS _ztLinkPositionWAndPointCoord(ztSHADER* producer, ztSHADER* fragment);
// What is drawn without a layer goes to the first.
void _ztLinkUnwrittenLayer(const ztSHADER* producer, ztSHADER* fragment);
// gl_BoundingBox only hints at where a patch will lie, and no chip takes the hint.
void _ztLinkRemoveBoundingBox(ztSHADER* shader);

}  // extern "C"
