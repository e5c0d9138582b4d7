// Functions that the chip cannot run as calls are marked for the inliner.
#pragma once

#include "pass/pass.h"

namespace tzc {

// Marks each function but main with an instruction that `needsIt`, and all that lead there.
TZC_ERR markForInlining(TZC_PASS_WORKER* worker,
                        bool (*needsIt)(const TZC_PASS_WORKER*, NUR_Inst*));

// Whether the inliner must run before images meet their samplers and library functions. It must if
// a function gets a texture or image as an argument, so that only its callers know which one, and
// pairs it with a sampler or has a library access it.
bool needsOpenResource(NUR_Shader* shader);

}  // namespace tzc
