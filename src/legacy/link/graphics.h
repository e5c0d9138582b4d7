// What a link adds to the graphics stages for things that the hardware does not do itself.
#pragma once

#include "tzc/legacy/shader.h"

extern "C" {

// Colours of the fixed pipeline, and the w of the position for chips that do not pass it on.
ztSTATUS _ztLinkVertexColorOutputs(ztSHADER* vertex);
ztSTATUS _ztLinkFragmentColorVaryings(ztSHADER* fragment, const ztSHADER* vertex);
ztSTATUS _ztLinkClampColorOutputs(ztSHADER* shader);
ztSTATUS _ztLinkPositionWAndPointCoord(ztSHADER* producer, ztSHADER* fragment);
// What is drawn without a layer goes to the first.
void _ztLinkUnwrittenLayer(const ztSHADER* producer, ztSHADER* fragment);
// gl_BoundingBox only hints at where a patch will lie, and no chip takes the hint.
void _ztLinkRemoveBoundingBox(ztSHADER* shader);

}  // extern "C"
