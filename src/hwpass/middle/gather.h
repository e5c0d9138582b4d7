// Texture gathers, which read one component of four neighbouring texels, on chips without them.
#pragma once

#include "nur/views.h"

namespace tzc {

bool gathers(const NUR_Inst* inst);
// Reads the four texels by themselves, and ends with the instruction gone. It has no offset any
// more.
TZC_ERR gatherOneByOne(NUR_Inst* inst);

}  // namespace tzc
