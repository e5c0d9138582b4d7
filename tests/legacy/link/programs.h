// Small programs for the tests of their binaries.
#pragma once

#include "bed/legacy/program.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/samples.h"

inline constexpr uint32_t kProgramTypes[] = {ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_COMPUTE,
                                             ztSHADER_TYPE_CL};

// Small shaders, and four words of states of which the second takes the address of "code".
inline void fillSampleProgram(LegacyProgram& program, uint32_t type) {
    const char* text = type == ztSHADER_TYPE_VERTEX ? "vertex"
                       : type == ztSHADER_TYPE_CL   ? "kernels\n kernel k() {\n RET\n }"
                                                    : "compute";
    program.shaders[0] = parseLegacy(text);
    if (type == ztSHADER_TYPE_VERTEX)
        program.shaders[ztHINTS_STAGE_FRAGMENT] = parseLegacy("fragment");
    ztPROGRAM_STATE& state = program.state;
    state.stateBufferSize = state.stateDeltaSize = 4 * sizeof(uint32_t);
    require(tzc::sl::allocate(4, &state.stateBuffer));
    require(tzc::sl::allocate(4, &state.stateDelta));
    require(tzc::sl::allocate(1, &state.hints));
    state.patchOffsets.stateBufferOffsets[TZC_HW_PATCH_INSTRUCTIONS] = 1;
    state.patchOffsets.stateDeltaOffsets[TZC_HW_PATCH_INSTRUCTIONS] = 2;
    require(ztoSHADER_AllocateVidMem(nullptr, HEP_VIDEO_MEMORY_INSTRUCTIONS, "sample", 4, 256,
                                     &state.hints->instMemNode[0], nullptr, &state.stateBuffer[1],
                                     "code", false));
}
