// The blocks of a whole program, and those of an OpenCL kernel that is compiled by itself.
#include "hwpass/passes.h"

#include "hwpass/uniform_blocks/blocks.h"

using namespace tzc;

void TZC_DUBO_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
    property->optionKind = TZC_OPTION_DUBO;
}

uint32_t TZC_DUBO_NeedRun(TZC_PROGRAM_PASS_WORKER*) {
    return 1;
}

static TZC_ERR createBlocks(TZC_PROGRAM_PASS_WORKER* worker, NUR_Shader* const* shaders) {
    const TZC_PROGRAM_LINK_PARAM* request = worker->linkParam;
    TZC_GLOBAL_UNIFORM_TABLE table;
    TZC_TRY(tzcUF_InitGlobalUniformTable(&table, shaders, worker->dumper, worker->mm,
                                         request->compileFlags));
    TZC_TRY(tzcUF_BuildGlobalUniformTable(&table));
    bool isChanged = false;
    TZC_TRY(tzcUF_CreateDefaultUBO(&table, request->systemContext->hwConfig,
                                   request->resourceLayout, optionsOf<TZC_DUBO_OPTIONS>(worker),
                                   &isChanged));
    for (uint32_t& invalidations : worker->invalidatedAnalyses) {
        if (isChanged) invalidations |= TZC_PASS_SPOILS_CFG;
    }
    return TZC_OK;
}

TZC_ERR TZC_DUBO_Perform(TZC_PROGRAM_PASS_WORKER* worker) {
    const TZC_PROGRAM_LINK_PARAM* request = worker->linkParam;
    if (!(request->compileFlags & TZC_COMPILE_SEPARATE_STAGES))
        return createBlocks(worker, request->shaders);
    for (uint32_t slot = 0; slot < TZC_PEP_STAGE_COUNT; ++slot) {
        NUR_Shader* alone[TZC_PEP_STAGE_COUNT] = {};
        alone[slot] = request->shaders[slot];
        if (alone[slot]) TZC_TRY(createBlocks(worker, alone));
    }
    return TZC_OK;
}

static TZC_ERR TZC_UF_CreateAUBOForCLShader(TZC_PASS_WORKER* worker) {
    NUR_Shader* shaders[TZC_PEP_STAGE_COUNT] = {};
    shaders[TZC_PEP_STAGE_COMPUTE] = shaderOf(worker);
    TZC_GLOBAL_UNIFORM_TABLE table;
    TZC_TRY(tzcUF_InitGlobalUniformTable(&table, shaders, worker->dumper, worker->mm,
                                         worker->compileParam->compileFlags));
    TZC_TRY(tzcUF_BuildGlobalUniformTable(&table));
    bool isChanged = false;
    TZC_TRY(tzcUF_CreateDefaultUBO(&table, hwConfigOf(worker), nullptr,
                                   optionsOf<TZC_DUBO_OPTIONS>(worker), &isChanged));
    if (isChanged) report(worker, TZC_PASS_SPOILS_CFG);
    dumpIfAsked(shaderOf(worker), "After TZC_UF_CreateAUBOForCLShader");
    return TZC_OK;
}

void TZC_CLAUBO_GetPassProp(TZC_PASS_PROPERTY* property, void* passData) {
    TZC_DUBO_GetPassProp(property, passData);
}

uint32_t TZC_CLAUBO_NeedRun(TZC_PASS_WORKER* worker) {
    const NUR_Shader* shader = shaderOf(worker);
    return shader->kind == NUR_SHADER_COMPUTE && shader->clientKind == NUR_CLIENT_CL &&
           tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_B0_REGISTER);
}

TZC_ERR TZC_CLAUBO_Perform(TZC_PASS_WORKER* worker) {
    return TZC_UF_CreateAUBOForCLShader(worker);
}
