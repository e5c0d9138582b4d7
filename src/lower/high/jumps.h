// The clean-up of labels and jumps with which the lowering to the middle level begins.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// Removes the blocks that only lead into an UNREACHABLE, and the jumps to them.
TZC_ERR removeUnreachableBlocks(NUR_Function* function);
// Removes jumps to what follows anyway and labels that nothing jumps to, and leads a jump to a jump
// straight to its end. For code in which every block has a label and ends in a jump.
TZC_ERR tidyJumps(NUR_Function* function);

}  // namespace tzc
