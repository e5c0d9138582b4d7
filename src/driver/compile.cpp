// Compiling one shader by itself.
#include <algorithm>
#include <span>

#include "driver/pipeline.h"
#include "support/dumper.h"
#include "tzc/shader_api.h"

namespace {

// A library that is linked early must be as far as the shader will be when the last one is.
TZC_ERR compileLibraries(const TZC_COMPILE_PARAM* request) {
    if (!request->libraryLinks) return TZC_OK;
    const std::span links(request->libraryLinks->entries, request->libraryLinks->count);
    uint32_t level = request->shader->level;
    for (const TZC_LIB_LINK_ENTRY& link : links) level = std::max(level, link.linkLevel);

    TZC_COMPILE_PARAM forLibrary = *request;
    forLibrary.compileFlags &= ~TZC_COMPILE_LEVELS;
    forLibrary.compileFlags |= tzcGetCompileFlagsFromShaderLevel(level);
    forLibrary.resourceLayout = nullptr;
    forLibrary.libraryLinks = nullptr;
    for (const TZC_LIB_LINK_ENTRY& link : links) {
        if (link.linkLevel >= level || !link.library) continue;
        forLibrary.shader = link.library;
        if (tzcCompileShader(&forLibrary, nullptr)) return TZC_ERR_FAILURE;
    }
    return TZC_OK;
}

}  // namespace

ztSTATUS tzcCompileShader(TZC_COMPILE_PARAM* request, TZC_SHADER_EXECUTABLE_PROFILE* sep) {
    TZC_PASS_MEMORY memory;
    tzcPM_InitializePassMemory(&memory);
    TZC_OPTIONS options;
    tzcOPTN_InitializeOptions(&options, request->systemContext->hwConfig, request->compileFlags,
                              request->driverOptionFlags);
    TZC_SHADER_PASS_MANAGER pm;
    TZC_ERR err =
        tzcPM_InitializeShaderPassManager(&pm, request, &memory, request->shader->dumper, &options);
    if (!err) err = compileLibraries(request);
    if (!err) err = tzcRunShaderPassPipeline(&pm, sep, 0);

    tzcOPTN_FinalizeOptions(&options);
    const TZC_ERR finalized = tzcPM_FinalizeShaderPassManager(&pm, 0);
    tzcPM_FinalizePassMemory(&memory);
    return tzcERR_ErrToStatus(err ? err : finalized);
}
