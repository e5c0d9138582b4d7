// Functions that the chip cannot run as calls are marked for the inliner.
#pragma once

#include "pass/pass.h"

namespace tzc {

// Marks each function but main with an instruction that `needsIt`, and all that lead there.
TZC_ERR markForInlining(TZC_PASS_WORKER* worker,
                        bool (*needsIt)(const TZC_PASS_WORKER*, NUR_Inst*));

// Whether a function pairs a texture with a sampler, or has a library access one or an image, where
// only its callers know which one.
bool needsOpenResource(NUR_Shader* shader);

}  // namespace tzc
