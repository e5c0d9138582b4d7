// Small programs for the tests of their binaries.
#pragma once

#include "bed/legacy/program.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/samples.h"
#include "support/destroyed.h"

inline constexpr uint32_t kProgramTypes[] = {ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_COMPUTE,
                                             ztSHADER_TYPE_CL};

inline constexpr uint32_t kSampleStateWords = TZC_HW_PATCH_COUNT + 3;

// The memory whose address a TZC_HW_PATCH places.
inline const HepVideoMemory* memoryOf(const ztPROGRAM_STATE& state, uint32_t patch) {
    void* const* const kinds[] = {state.hints->instMemNode, state.hints->tempSpillNode,
                                  state.hints->immSpillNode, &state.hints->sharedMemNode};
    return static_cast<const HepVideoMemory*>(
        kinds[patch / ztHINTS_MEMORY_SLOT_COUNT][patch % ztHINTS_MEMORY_SLOT_COUNT]);
}

inline LegacyShaderPtr parseAsLinked(const std::string& text) {
    LegacyShaderPtr shader = parseLegacy(text);
    shader->flags |= ztSHADER_FLAG_LINKED;
    return shader;
}

// Small shaders, and states that take the address of each kind of video memory that a program can
// have: of patch n in word n + 1, and in word n + 2 of the delta.
inline void fillSampleProgram(LegacyProgram& program, uint32_t type) {
    const char* text = type == ztSHADER_TYPE_VERTEX ? "vertex"
                       : type == ztSHADER_TYPE_CL   ? "kernels\n kernel k() {\n RET\n }"
                                                    : "compute";
    program.shaders[0] = parseAsLinked(text);
    if (type == ztSHADER_TYPE_VERTEX)
        program.shaders[ztHINTS_STAGE_FRAGMENT] = parseAsLinked("fragment");
    ztPROGRAM_STATE& state = program.state;
    state.stateBufferSize = state.stateDeltaSize = kSampleStateWords * sizeof(uint32_t);
    require(tzc::sl::allocate(kSampleStateWords, &state.stateBuffer));
    require(tzc::sl::allocate(kSampleStateWords, &state.stateDelta));
    require(tzc::sl::allocate(1, &state.hints));
    tzc::forgetDestroyed(state.hints);  // as each link does
    ztHINTS& hints = *state.hints;
    uint32_t patch = 0;
    const auto place = [&](void** node) {
        const std::string content = "memory " + std::to_string(patch);
        const uint32_t at = state.patchOffsets.stateBufferOffsets[patch] = patch + 1;
        state.patchOffsets.stateDeltaOffsets[patch++] = at + 1;
        require(ztoSHADER_AllocateVidMem(nullptr, HEP_VIDEO_MEMORY_DATA, "sample", content.size(),
                                         256, node, nullptr, &state.stateBuffer[at], content.data(),
                                         false));
    };
    for (void*& node : hints.instMemNode) place(&node);
    for (void*& node : hints.tempSpillNode) place(&node);
    for (void*& node : hints.immSpillNode) place(&node);
    place(&hints.sharedMemNode);
}
