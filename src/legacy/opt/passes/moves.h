// The first two steps of ztOpt_OptimizeMOVInstructions. Each needs the reads of the data flow
// (needReads), and after kChanged endUpkeep().
#pragma once

#include "legacy/opt/optimizer.h"

namespace tzc::sl::opt {

// The instruction that computes a value writes the copy's target itself.
ztSTATUS retargetDefiners(ztOPTIMIZER* optimizer);
// Readers of a copy read its source, and a MOV that changes nothing goes.
ztSTATUS bypassCopies(ztOPTIMIZER* optimizer);

}  // namespace tzc::sl::opt
