// A legacy program as a driver holds it, and its binary.
#pragma once

#include "bed/legacy/text.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/samples.h"
#include "tzc/legacy/link.h"

struct LegacyProgram {
    LegacyProgram() = default;
    LegacyProgram(const LegacyProgram&) = delete;
    ~LegacyProgram() { (void)ztFreeProgramState(&state); }

    // By ztHINTS_STAGE_SLOT; a compute shader or a kernel takes the first place.
    std::array<ztSHADER*, ztGRAPHICS_STAGE_COUNT> pointers() const {
        std::array<ztSHADER*, ztGRAPHICS_STAGE_COUNT> all;
        std::ranges::transform(shaders, all.begin(), &LegacyShaderPtr::get);
        return all;
    }

    // `type` is that of the first stage.
    ztSTATUS save(uint32_t type, void** buffer, uint32_t* size) const {
        auto all = pointers();
        if (type == ztSHADER_TYPE_CL) return ztSaveCLSingleKernel(all[0], &state, buffer, size);
        if (type == ztSHADER_TYPE_COMPUTE)
            return ztSaveComputeProgram(all[0], &state, buffer, size);
        return ztSaveGraphicsProgram(all.data(), &state, buffer, size);
    }
    std::string binary(uint32_t type) const {
        uint32_t size = 0;
        require(save(type, nullptr, &size));
        std::string bytes(size, '?');
        void* buffer = bytes.data();
        require(save(type, &buffer, &size));
        return bytes;
    }

    void makeEmptyShaders(uint32_t type) {
        shaders[0] = newShader(type);
        if (type == ztSHADER_TYPE_VERTEX)
            shaders[ztHINTS_STAGE_FRAGMENT] = newShader(ztSHADER_TYPE_FRAGMENT);
    }
    ztSTATUS load(uint32_t type, std::string_view bytes) {
        if (!shaders[0]) makeEmptyShaders(type);
        auto all = pointers();
        if (type == ztSHADER_TYPE_VERTEX)
            return ztLoadGraphicsProgram(bytes.data(), bytes.size(), all.data(), &state);
        const auto loader = type == ztSHADER_TYPE_CL ? ztLoadCLSingleKernel : ztLoadComputeProgram;
        return loader(bytes.data(), bytes.size(), all[0], &state);
    }

    LegacyShaderPtr shaders[ztGRAPHICS_STAGE_COUNT];
    ztPROGRAM_STATE state = {};
};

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
