// Uniforms that do not fit the constant registers move to blocks of memory that the compiler makes:
// for a whole program (DUBO), a kernel that was a legacy shader (CLAUBO), or any stage or kernel of
// NUR that is compiled by itself (STAGEUBO). The code then loads them from there. The three differ
// only in where they find the shaders, and the resource layout: the driver's list of bindings,
// whose addresses take constant registers too.
//
// Arrays that the chip would index slowly or not at all move in any case, and of the others as many
// as must, in the order of their declaration. Nothing moves on chips that read no blocks, or if any
// stage is one of vector graphics or, on a chip without B0, of ES 1.1.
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

// Lists the uniforms of all stages, moves some until every stage fits, and lets the code load
// these. The worker is that of a program or of one shader.
template <class Worker>
static TZC_ERR createBlocks(Worker* worker, NUR_Shader* const* shaders, uint32_t compileFlags,
                            const TZC_HW_CONFIG* hw, const TZC_PROGRAM_RESOURCE_LAYOUT* layout,
                            bool* outChanged) {
    TZC_GLOBAL_UNIFORM_TABLE table;
    TZC_TRY(
        tzcUF_InitGlobalUniformTable(&table, shaders, worker->dumper, worker->mm, compileFlags));
    TZC_TRY(tzcUF_BuildGlobalUniformTable(&table));
    return tzcUF_CreateDefaultUBO(&table, hw, layout, optionsOf<TZC_DUBO_OPTIONS>(worker),
                                  outChanged);
}

TZC_ERR TZC_DUBO_Perform(TZC_PROGRAM_PASS_WORKER* worker) {
    const TZC_PROGRAM_LINK_PARAM* request = worker->linkParam;
    bool isChanged = false;
    const auto create = [&](NUR_Shader* const* shaders) {
        return createBlocks(worker, shaders, request->compileFlags,
                            request->systemContext->hwConfig, request->resourceLayout, &isChanged);
    };
    // Stages that are linked apart share no block.
    if (request->compileFlags & TZC_COMPILE_SEPARATE_STAGES) {
        for (uint32_t slot = 0; slot < TZC_PEP_STAGE_COUNT; ++slot) {
            NUR_Shader* alone[TZC_PEP_STAGE_COUNT] = {};
            alone[slot] = request->shaders[slot];
            if (alone[slot]) TZC_TRY(create(alone));
        }
    } else {
        TZC_TRY(create(request->shaders));
    }
    for (uint32_t& invalidations : worker->invalidatedAnalyses) {
        if (isChanged) invalidations |= TZC_PASS_SPOILS_CFG;
    }
    return TZC_OK;
}

static TZC_ERR createBlocksOfShader(TZC_PASS_WORKER* worker,
                                    const TZC_PROGRAM_RESOURCE_LAYOUT* layout) {
    NUR_Shader* shader = shaderOf(worker);
    // A program of this one stage.
    const bool isCompute = shader->kind == NUR_SHADER_COMPUTE;
    NUR_Shader* shaders[TZC_PEP_STAGE_COUNT] = {};
    shaders[isCompute ? uint32_t{TZC_PEP_STAGE_COMPUTE}
                      : NUR_ShaderKind_GetStageIndex(shader->kind)] = shader;
    bool isChanged = false;
    TZC_TRY(createBlocks(worker, shaders, worker->compileParam->compileFlags, hwConfigOf(worker),
                         layout, &isChanged));
    if (isChanged) report(worker, TZC_PASS_SPOILS_CFG);
    return TZC_OK;
}

static TZC_ERR TZC_UF_CreateAUBOForCLShader(TZC_PASS_WORKER* worker) {
    TZC_TRY(createBlocksOfShader(worker, /*layout=*/nullptr));
    dumpIfAsked(shaderOf(worker), "After TZC_UF_CreateAUBOForCLShader");
    return TZC_OK;
}

void TZC_CLAUBO_GetPassProp(TZC_PASS_PROPERTY* property, void* passData) {
    TZC_DUBO_GetPassProp(property, passData);
}

// On a chip without B0, which indexes uniforms, those of such a kernel all stay in constant
// registers.
uint32_t TZC_CLAUBO_NeedRun(TZC_PASS_WORKER* worker) {
    const NUR_Shader* shader = shaderOf(worker);
    return shader->kind == NUR_SHADER_COMPUTE && shader->clientKind == NUR_CLIENT_CL &&
           tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_B0_REGISTER);
}

TZC_ERR TZC_CLAUBO_Perform(TZC_PASS_WORKER* worker) {
    return TZC_UF_CreateAUBOForCLShader(worker);
}

void TZC_STAGEUBO_GetPassProp(TZC_PASS_PROPERTY* property, void* passData) {
    TZC_DUBO_GetPassProp(property, passData);
}

uint32_t TZC_STAGEUBO_NeedRun(TZC_PASS_WORKER* worker) {
    return shaderOf(worker)->clientKind != NUR_CLIENT_CL;
}

TZC_ERR TZC_STAGEUBO_Perform(TZC_PASS_WORKER* worker) {
    const TZC_SHADER_RESOURCE_LAYOUT* given = worker->compileParam->resourceLayout;
    if (!given) return createBlocksOfShader(worker, /*layout=*/nullptr);
    auto* bindings = allocArray<TZC_PROGRAM_BINDING>(worker->mm, given->bindingCount + 1);
    if (!bindings) return TZC_ERR_OUT_OF_MEMORY;
    // Only the sum of the bindings' registers counts, so one set for all will do.
    constexpr uint32_t kAllStages = UINT32_MAX;
    for (uint32_t i = 0; i < given->bindingCount; ++i)
        bindings[i] = {given->bindings[i], kAllStages};
    const TZC_PROGRAM_DESCRIPTOR_SET set = {given->bindingCount, bindings};
    const TZC_PROGRAM_RESOURCE_LAYOUT layout = {.setCount = 1, .sets = &set};
    return createBlocksOfShader(worker, &layout);
}
