// The clean-up of labels and jumps with which the lowering to the middle level begins.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// Removes the blocks that only lead into an UNREACHABLE, and the jumps to them.
TZC_ERR removeUnreachableBlocks(NUR_Function* function);
// For code in which every block has a label and ends in a jump.
TZC_ERR tidyJumps(NUR_Function* function);

}  // namespace tzc
