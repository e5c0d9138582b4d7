// The temps that all kernels of an OpenCL program share, and all programs that are merged. They are
// the first ones: ztSHADER::sharedTempCount says how many. The front end numbers them, and the
// entry part of a kernel, behind its body, sets those that hold addresses.
#pragma once

#include <cstdint>

namespace tzc::sl {

// Numbers of temps, no flags. What the others hold, such as 0 and 3, only the front end knows.
enum SharedTemp : uint32_t {
    kPrivateAddressTemp = 1,   // of the memory that each work item has for itself
    kLocalAddressTemp = 2,     // of that of the work group
    kConstantAddressTemp = 4,  // of the program's constants
};

}  // namespace tzc::sl
