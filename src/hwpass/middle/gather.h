// Texture gathers, which read one component of four neighbouring texels, on chips without them.
#pragma once

#include "nur/views.h"

namespace tzc {

bool gathers(const NUR_Inst* inst);
// Puts four reads in place of the instruction, which must have lost its offset before.
TZC_ERR gatherOneByOne(NUR_Inst* inst);

}  // namespace tzc
