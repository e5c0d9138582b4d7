// What the link drivers share: the stages of one link, and the steps that they take.
#pragma once

#include "legacy/tree/tree.h"
#include "tzc/legacy/link.h"

namespace tzc::tree {

// By Slot; null for an absent stage.
using Stages = std::array<ztSHADER*, kSlotCount>;

using Trees = std::array<ztLINKTREE*, kSlotCount>;

// Of two uniform or storage blocks: their places in their arrays of blocks, bindings and layouts.
template <class Block>
bool areAlike(Members<Block> ones, const Block* a, Members<Block> others, const Block* b) {
    if ((a->description.prevBlock == -1) != (b->description.prevBlock == -1) ||
        a->bindingPoint != b->bindingPoint || a->storageKind != b->storageKind)
        return false;
    while (a && b) {
        a = ones.at(a->description.nextBlock);
        b = others.at(b->description.nextBlock);
    }
    return !a && !b;
}

// Desktop GLSL of that version or a later one.
inline bool isDesktopSince(const ztSHADER* shader, uint32_t version) {
    return sl::languageOf(shader) == ztLANGUAGE_GL && shader->compilerVersion >= version;
}

// A mask for each output of the stage in front of a fragment stage: the components that this reads,
// or all where something else may read them.
ztSTATUS findReadOutputs(const ztSHADER* producer, const ztSHADER* fragment,
                         sl::Scratch<uint8_t>& masks);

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
// What is drawn without a layer goes to the first.
void _ztLinkUnwrittenLayer(const ztSHADER* producer, ztSHADER* fragment);
void _ztLinkRemoveBoundingBox(ztSHADER* shader);
// For the legacy generator; NUR has a pass of its own.
ztSTATUS _ztLinkConstantTables(ztSHADER* shader);

ztSTATUS _ztLinkCheckWorkGroup(const ztSHADER* compute);
ztSTATUS _ztLinkSharedInGlobalMemory(ztSHADER* compute);
ztSTATUS _ztLinkConstantsToUniforms(ztSHADER* kernel);
ztSTATUS _ztLinkOffsetWorkGroupId(ztSHADER* kernel);
ztSTATUS _ztLinkPairImageSamplers(ztSHADER* kernel, uint32_t flags);

ztSTATUS ztLINKTREE_CheckTessellationIo(const ztSHADER* shader);
// Checks the vertex and the fragment stage against each other and, for the legacy generator, gives
// the varyings their slots. With `packs` the unused ones go, and small ones share slots.
ztSTATUS ztLINKTREE_LinkTrees(const tzc::tree::Trees& trees, bool packs);
// Only the slots, of stages that were checked before their code changed.
ztSTATUS ztLINKTREE_LinkVaryings(const tzc::tree::Trees& trees, bool packs);
ztSTATUS ztLINKTREE_LinkUniforms(const ztSHADER* vertex, const ztSHADER* fragment);
ztSTATUS ztLINKTREE_LinkStorageBlocks(const ztSHADER* vertex, const ztSHADER* fragment);
// Whether the names agree; those of instances need not.
bool ztLINKTREE_IsSameVarying(const ztSHADER* producer, const ztOUTPUT* output,
                              const ztSHADER* consumer, const ztATTRIBUTE* input);
// From desktop GLSL 4.40 on only the input says it.
bool ztLINKTREE_AreInterpolatedAlike(const ztOUTPUT* output, const ztSHADER* consumer,
                                     const ztATTRIBUTE* input);

// Compiles the stages, gives them the places of their interface, and fills the state, which may be
// null. After a failure the state is as it was.
ztSTATUS _ztLinkThroughNUR(const tzc::tree::Stages& stages, bool isKernel, uint32_t flags,
                           ztPROGRAM_STATE* state, bool isPipeline = false);

}  // extern "C"
