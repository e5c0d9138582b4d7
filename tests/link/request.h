// One call of tzcLinkProgram without checkers, whose request can be changed before it runs.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "bed/chip.h"
#include "bed/nur/text/shader_text.h"
#include "hep.h"
#include "tzc/link.h"

// Construction sets up the profile and the states, add() puts the stages in their places, and
// link() may follow once the caller has changed the chip or the parameters. The request owns its
// shaders until it goes.
class LinkRequest {
  public:
    explicit LinkRequest(const TZC_HW_CONFIG& config) : chip(config) {
        (void)tzcInitializePEP(&pep);
        (void)tzcInitializeHwPipelineShadersStates(&context, &states);
    }
    // Delegates first, so the profile and the states are ready, and would be released, if a later
    // step throws.
    LinkRequest(const TZC_HW_CONFIG& config, const std::vector<std::string>& texts)
        : LinkRequest(config) {
        for (const std::string& text : texts) add(readShader(text));
    }
    // A copy would still point to the chip and the context of the first request.
    LinkRequest(const LinkRequest&) = delete;
    ~LinkRequest() {
        (void)tzcFinalizeHwPipelineShadersStates(&context, &states);
        (void)tzcFinalizePEP(&pep);
    }

    void add(ShaderPtr shader) {
        constexpr uint32_t kKinds[] = {NUR_SHADER_VERTEX,   NUR_SHADER_TC,
                                       NUR_SHADER_TE,       NUR_SHADER_GEOMETRY,
                                       NUR_SHADER_FRAGMENT, NUR_SHADER_COMPUTE};
        // The place in kKinds is the slot, so a fragment shader goes into slot 4. The kind must be
        // in the list, and a second shader of one kind takes the slot of the first.
        param.shaders[std::ranges::find(kKinds, shader->kind) - kKinds] = shader.get();
        param.clientApi = shader->clientKind;
        // Last, since the pointer is empty once moved from.
        shaders_.push_back(std::move(shader));
    }
    ztSTATUS link() { return tzcLinkProgram(&param, &pep, &states); }

    TZC_HW_CONFIG chip;
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    TZC_PROGRAM_LINK_PARAM param = {.systemContext = &context,
                                    .compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
                                    .glslCaps = ztGetGLSLCaps()};
    TZC_PROGRAM_EXECUTABLE_PROFILE pep;
    TZC_HW_PIPELINE_SHADERS_STATES states;

  private:
    std::vector<ShaderPtr> shaders_;
};
