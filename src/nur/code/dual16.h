// Which shaders can run in dual-16 mode, and what it asks of one instruction.
#pragma once

#include "support/dumper.h"
#include "tzc/nur/query.h"

namespace tzc {

// Only in these, which can run in dual-16 mode, may a value have fewer than 32 bits because of its
// precision.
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
