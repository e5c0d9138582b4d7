// Which shaders can run in dual-16 mode, and what it asks of one instruction.
#pragma once

#include "support/dumper.h"
#include "tzc/nur/query.h"

namespace tzc {

// Whether a value of lower precision may have fewer than 32 bits: it may in the shaders that can
// run in dual-16 mode.
inline bool hasPrecisions(const NUR_Shader* shader) {
    return shader->kind == NUR_SHADER_FRAGMENT && shader->clientKind != NUR_CLIENT_GL &&
           shader->clientKind != NUR_CLIENT_VK;
}

// As NUR_Inst_NeedsSingleT, but the instruction stays as it is. The last two may be null.
TZC_ERR findSingleThreadNeeds(NUR_Inst* inst, uint32_t* outNeedsSingleT, uint32_t* outNotSupported,
                              const TZC_PASS_OPTIONS* traceOptions, TZC_DUMPER* dumper);
// Immediates that fit 16 bits get medium precision.
void narrowImmediates(NUR_Inst* inst);

}  // namespace tzc
