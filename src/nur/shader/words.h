// What a shader holds besides its tables and functions, in the order of the file. Saving, loading
// and copying a shader all go through this one list.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// The part of the layout that shaders of this kind use.
inline uint32_t layoutSize(uint32_t shaderKind) {
    // Kinds without a case here get 0, so that describeHead() passes no bytes of the layout for
    // them.
    switch (shaderKind) {
        case NUR_SHADER_COMPUTE:
            return sizeof(NUR_StageLayout::compute);
        case NUR_SHADER_TC:
        case NUR_SHADER_TE:
            return sizeof(NUR_StageLayout::tess);
        case NUR_SHADER_GEOMETRY:
            return sizeof(NUR_StageLayout::geometry);
        default:
            return 0;
    }
}
// These sizes are part of the file format, as the layout goes through as raw bytes. A field added
// to one of the structs would move everything behind it, so it has to stop the build here.
static_assert(sizeof(NUR_StageLayout::compute) == 32 && sizeof(NUR_StageLayout::tess) == 20 &&
              sizeof(NUR_StageLayout::geometry) == 16);

// In front of the tables.
template <class Io, class Shader>
void describeHead(Io& io, Shader& shader) {
    // The order of the calls is the format. Moving, adding or dropping one changes where all later
    // values lie, for saving and loading alike.
    io.words(shader.clientKind);
    io.words(shader.id, shader.constUniformCount, shader.legacyWord, shader.registerBase,
             shader.nextVirReg, shader.tempCount);
    // The kind has to come before the layout, whose size is chosen by it further down.
    io.words(shader.level, shader.kind, shader.flags, shader.flags2);
    io.half(shader.clientApi);
    io.half(shader.clientApiHigh);
    io.words(shader.apiVersion);
    io.words(shader.constUboIndex, shader.defaultUboIndex);
    io.words(shader.defaultUboWord, shader.privateMemorySize);
    io.words(shader.localMemorySize);
    // The count goes along with its array in one call, here and for the constant memory.
    io.counted(shader.sourceEntryCount, shader.sourceEntries);
    io.counted(shader.constMemorySize, shader.constMemory);
    io.idList(shader.attributes);
    io.idList(shader.outputs);
    io.idList(shader.outputRegs);
    io.idList(shader.perPatchInputs);
    io.idList(shader.perPatchOutputs);
    io.idList(shader.perPatchOutputRegs);
    io.idList(shader.extraIds);
    io.idList(shader.uniforms);
    io.words(shader.isSamplerOffsetMode, shader.samplerBase);
    io.words(shader.baseSamplerId, shader.baseSamplerReg);
    // The kind is already known here, also when loading: a compute shader has 32 bytes at this
    // place, either tessellation kind 20, a geometry shader 16, and others none.
    io.bytes(&shader.layout, layoutSize(shader.kind));
    io.idList(shader.globals);
    io.idList(shader.sharedVariables);
    io.idList(shader.uniformBlocks);
    io.idList(shader.storageBlocks);
    io.idList(shader.ioBlocks);
    io.idList(shader.extraIds2);
    io.instGroup(shader.instGroup);
    io.words(shader.storageBlockWord);
    io.scrambled(shader.sourceTextSize, shader.sourceText);
    io.words(shader.fragOutUsage);
    // Passed as it lies in memory, so the struct's own size and field order belong to the format.
    io.bytes(&shader.instUsage, sizeof shader.instUsage);
    io.words(shader.hasKill, shader.usesDsx, shader.usesDsy, shader.hasBarrier,
             shader.isEarlyFragTest);
    io.words(shader.lastFragData, shader.isConstSpilled, shader.spillUavIndex,
             shader.concurrentGroups, shader.groupsPerCore);
    io.words(shader.dual16Mode, shader.dual16Threshold);
}

// Behind the functions.
template <class Io, class Shader>
void describeTail(Io& io, Shader& shader) {
    // The same rule of order holds here as for the head.
    io.words(shader.hwRegCount, shader.isRegsAllocated, shader.isUnifiedUniforms,
             shader.isUniformsAllocated, shader.isUnifiedSamplers);
    io.words(shader.isSamplerRemapped);
    io.words(shader.stageInfoReg, shader.stageInfoChannel, shader.isRegSpilled);
    io.words(shader.specialInputReg, shader.specialInputChannel, shader.spillSize);
    io.bytes(&shader.positionUsage, sizeof shader.positionUsage);
    io.bytes(&shader.pointCoordUsage, sizeof shader.pointCoordUsage);
    // Its size is taken from the field, so another type for it would change the format.
    io.bytes(&shader.legacyWord64, sizeof shader.legacyWord64);
    io.words(shader.kernelNameId);
}

}  // namespace tzc
