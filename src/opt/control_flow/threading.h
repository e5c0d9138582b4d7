// Leads jumps past tests whose outcome is known on the way to them.
#pragma once

#include "opt/common/trace.h"
#include "pass/pass.h"

namespace tzc {

// Reports what it spoils.
TZC_ERR threadJumps(TZC_PASS_WORKER* worker, const Trace& trace, uint32_t traceBits);

}  // namespace tzc
