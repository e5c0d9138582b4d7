// Removes results that nobody reads: what lowering and front ends leave, and what constants have
// made needless. Dead code elimination finds more, but needs chains, and these cost the more the
// longer the code is.
#pragma once

#include "opt/common/hidden_regs.h"
#include "pass/pass.h"

namespace tzc {

// From the functions for which isCleaned() returns true. `chains` are kept up, if any are given.
TZC_ERR removeUnread(TZC_PASS_WORKER* worker, const HiddenRegs& hidden, TZC_DU_INFO* chains,
                     bool (*isCleaned)(const NUR_Function*));

}  // namespace tzc
