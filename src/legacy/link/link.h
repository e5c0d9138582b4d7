// What the link drivers share: the stages of one link, and the steps that they take.
#pragma once

#include "legacy/tree/tree.h"
#include "tzc/legacy/link.h"

namespace tzc::tree {

// By Slot; null for an absent stage.
using Stages = std::array<ztSHADER*, kSlotCount>;

// In the order of the pipeline, and of TZC_PEP_STAGE.
inline constexpr Slot kPipelineOrder[] = {kVertex,   kTessControl, kTessEvaluation,
                                          kGeometry, kFragment,    kCompute};

}  // namespace tzc::tree

extern "C" {

// Colours of the fixed pipeline, and the w of the position for chips that do not pass it on.
ztSTATUS _ztLinkVertexColorOutputs(ztSHADER* vertex);
ztSTATUS _ztLinkFragmentColorVaryings(ztSHADER* fragment, const ztSHADER* vertex);
ztSTATUS _ztLinkClampColorOutputs(ztSHADER* shader);
ztSTATUS _ztLinkPositionWAndPointCoord(ztSHADER* producer, ztSHADER* fragment);
void _ztLinkRemoveBoundingBox(ztSHADER* shader);

ztSTATUS _ztLinkCheckWorkGroup(const ztSHADER* compute);
ztSTATUS _ztLinkSharedInGlobalMemory(ztSHADER* compute);
ztSTATUS _ztLinkPairImageSamplers(ztSHADER* kernel, uint32_t flags);

ztSTATUS ztLINKTREE_CheckTessellationIo(const ztSHADER* shader);
// What the new linker does not see: the storage blocks as the front end declared them.
ztSTATUS ztLINKTREE_LinkTrees(const ztLINKTREE* vertex, const ztLINKTREE* fragment);

// Compiles the stages, gives them the places of their interface, and fills the state, which may be
// null. After a failure the state is as it was.
ztSTATUS _ztLinkThroughNUR(const tzc::tree::Stages& stages, bool isKernel, uint32_t flags,
                           ztPROGRAM_STATE* state);

}  // extern "C"
