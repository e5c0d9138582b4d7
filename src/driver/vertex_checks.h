// Whether stages read only vertices that their primitives have.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// Asked when the code is lowered, for only then it is known which vertices it names. A patch may
// have `mostPatchVertices`; 0 when that is not known.
TZC_ERR checkVerticesRead(NUR_Shader* shader, uint32_t mostPatchVertices);

// Warns if an evaluation stage that gets its code without its control stage does not know how large
// a patch is.
void warnOfUnknownPatch(const NUR_Shader* evaluation);

}  // namespace tzc
