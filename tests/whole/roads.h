// A program in GLSL goes down any road of the library, as a driver would send it.
#pragma once

#include <gtest/gtest.h>

#include "bed/legacy/program.h"
#include "hep.h"
#include "legacy.h"

// The levels of a legacy link, and the door of Vulkan.
inline constexpr uint32_t kVulkanRoad = ztNURCG_FULL_LINKER + 1;
inline constexpr uint32_t kAllRoads[] = {kVulkanRoad, ztNURCG_FULL_LINKER, ztNURCG_NUR,
                                         ztNURCG_LEGACY};

// What the front end does is done at once; the function that comes back calls the library, once.
using Link = std::function<ztSTATUS()>;

inline Link prepareForVulkan(const std::vector<frontend::GlslModule>& modules, TZC_HW_CONFIG chip) {
    std::vector<frontend::Spirv> words;
    for (const frontend::GlslModule& module : modules) words.push_back(module.spirv);
    return [program = std::make_shared<frontend::Program>(words), chip]() mutable {
        TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem,
                                      ztoSHADER_FreeVidMem};
        TZC_PROGRAM_LINK_PARAM request = program->linkRequest(&context);
        const auto profile = std::make_unique<TZC_PROGRAM_EXECUTABLE_PROFILE>();
        ztSTATUS status = tzcCreatePrivateData(nullptr, &chip.privateData);
        if (status < 0) return status;
        (void)tzcInitializePEP(profile.get());
        TZC_HW_PIPELINE_SHADERS_STATES states;
        status = tzcInitializeHwPipelineShadersStates(&context, &states);
        if (status >= 0) status = tzcLinkProgram(&request, profile.get(), &states);
        (void)tzcFinalizeHwPipelineShadersStates(&context, &states);
        (void)tzcFinalizePEP(profile.get());
        (void)tzcDestroyPrivateData(nullptr, chip.privateData);
        return status;
    };
}

class Road {
  public:
    // Sets the options of the process.
    explicit Road(uint32_t road) : road_(road), chip_(useChip("full")) {
        frontend::legacy::installCompilers();
        flags_ = useLevel(std::min<uint32_t>(road, ztNURCG_FULL_LINKER));
    }

    Link prepare(const std::vector<frontend::GlslModule>& modules, bool isPatched = false) const {
        return road_ == kVulkanRoad ? prepareForVulkan(modules, chip_)
                                    : asOpenGl(modules, isPatched);
    }

  private:
    Link asOpenGl(const std::vector<frontend::GlslModule>& modules, bool isPatched) const {
        const auto owned = std::make_shared<std::vector<frontend::legacy::ShaderPtr>>();
        for (const frontend::GlslModule& module : modules)
            owned->push_back(frontend::legacy::translate(module));
        return [owned, isPatched, flags = flags_] {
            ztSHADER* shaders[] = {owned->front().get(), owned->back().get()};
            ztPATCH_DIRECTIVE* directives = nullptr;
            ztSTATUS status = ztSTATUS_OK;
            if (isPatched) status = ztCreateAlphaBlendDirective(0, &directives);
            if (directives) status = ztSHADER_DynamicPatch(shaders[1], directives);
            (void)ztDestroyPatchDirective(&directives);
            ztPROGRAM_STATE state = {};
            if (status >= 0) status = ztLinkProgram(2, shaders, flags, nullptr, &state);
            (void)ztFreeProgramState(&state);
            return std::min(status, ztSTATUS_OK);
        };
    }

    uint32_t road_;
    TZC_HW_CONFIG chip_;
    uint32_t flags_;
};

// The fragment stage may use the input `v`, the uniforms `u` and `n`, and the output `o`.
inline std::vector<frontend::GlslModule> pairWith(const std::string& fragment) {
    const frontend::Source sources[] = {
        {frontend::Stage::Vertex,
         "#version 450\nin vec4 a; out vec4 v; void main() { gl_Position = a; v = a * a; }"},
        {frontend::Stage::Fragment,
         "#version 450\nin vec4 v; uniform vec4 u; uniform int n; layout(location = 0) out vec4 "
         "o;\n" +
             fragment}};
    return frontend::compileGlslModules(sources);
}

// It needs the built-in library.
inline constexpr char kOrdinaryShader[] = R"(
    vec4 shade(vec4 x) { return x.w > 0.5 ? reflect(x, u) : roundEven(x); }
    void main() { o = v; for (int i = 0; i < n; ++i) o += shade(o); })";
