// The parts of private and local memory that belong to one invocation, or to one work group.
#pragma once

#include "pass/pass.h"

namespace tzc {

// Lets a compute shader find its parts as the chip and the driver at hand provide them.
TZC_ERR fitMemoryParts(TZC_PASS_WORKER* worker);

}  // namespace tzc
