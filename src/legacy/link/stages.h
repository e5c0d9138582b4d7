// The stages of one link, and their link trees.
#pragma once

#include "legacy/tree/tree.h"

namespace tzc::tree {

// Indexed by Slot; null for an absent stage.
using Stages = std::array<ztSHADER*, kSlotCount>;

using Trees = std::array<ztLINKTREE*, kSlotCount>;

// In the order of the pipeline, and of TZC_PEP_STAGE.
inline constexpr Slot kPipelineOrder[] = {kVertex,   kTessControl, kTessEvaluation,
                                          kGeometry, kFragment,    kCompute};

}  // namespace tzc::tree
