// Whether the declarations that two stages have in common agree.
#pragma once

#include "legacy/tree/tree.h"

namespace tzc::tree {

// Whether two uniform or storage blocks have the same binding, layout and size, and in an array of
// blocks as many behind them.
template <class Block>
bool areAlike(Members<Block> ones, const Block* a, Members<Block> others, const Block* b) {
    if ((a->description.prevBlock == -1) != (b->description.prevBlock == -1) ||
        a->bindingPoint != b->bindingPoint || a->storageKind != b->storageKind ||
        a->byteSize != b->byteSize)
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

// A sampler or image that the taker declares without a binding has that of the other stage, as GLSL
// wants it. Blocks say 0 where they have none, and must agree.
void takeBindings(const ztSHADER* giver, const ztSHADER* taker);

// A mask for each output of the stage in front of a fragment stage: the components that this reads,
// or all where something else may read them.
ztSTATUS findReadOutputs(const ztSHADER* producer, const ztSHADER* fragment,
                         sl::Scratch<uint8_t>& masks);

}  // namespace tzc::tree

extern "C" {

// Refuses an input or output that must have an element for each vertex, and is declared without.
ztSTATUS ztLINKTREE_CheckTessellationIo(const ztSHADER* shader);
// These two refuse what the stages declare differently. Where they agree, each record gets the
// number of its twin in the other stage: `linkHalf` of a uniform, `linkedIndex` of anything else.
ztSTATUS ztLINKTREE_LinkUniforms(const ztSHADER* vertex, const ztSHADER* fragment);
ztSTATUS ztLINKTREE_LinkStorageBlocks(const ztSHADER* vertex, const ztSHADER* fragment);
// Whether the names agree; those of instances need not.
bool ztLINKTREE_IsSameVarying(const ztSHADER* producer, const ztOUTPUT* output,
                              const ztSHADER* consumer, const ztATTRIBUTE* input);
// From desktop GLSL 4.40 on only the input says it.
bool ztLINKTREE_AreInterpolatedAlike(const ztOUTPUT* output, const ztSHADER* consumer,
                                     const ztATTRIBUTE* input);

}  // extern "C"
