// What an instruction computes, whatever register it goes to.
#pragma once

#include "nur/views.h"

namespace tzc {

// The option that lets the pass look at such instructions; 0 for those that it never does.
uint32_t optionFor(uint32_t opcode);

// Those that compute the same have the same hash, but for a few that are written differently.
uint64_t hashOf(const NUR_Shader* shader, const NUR_Inst* inst);
bool computeTheSame(NUR_Shader* shader, const NUR_Inst* a, const NUR_Inst* b);

}  // namespace tzc
