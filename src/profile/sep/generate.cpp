// The pass that writes a stage's profile: all that a driver must know, so that it never looks at
// the shader again. After a failure the profile is empty.
#include "profile/sep/generate.h"

#include "profile/passes.h"
#include "support/dumper.h"
#include "support/try.h"
#include "tzc/debuginfo.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// By NUR_ClientKind: unknown, Direct3D, the five versions of OpenGL ES, OpenGL, OpenVG, OpenCL,
// Vulkan.
constexpr uint8_t kClients[NUR_CLIENT_KIND_COUNT] = {
    TZC_SEP_CLIENT_UNKNOWN, TZC_SEP_CLIENT_DX,   TZC_SEP_CLIENT_GLES, TZC_SEP_CLIENT_GLES,
    TZC_SEP_CLIENT_GLES,    TZC_SEP_CLIENT_GLES, TZC_SEP_CLIENT_GLES, TZC_SEP_CLIENT_GL,
    TZC_SEP_CLIENT_UNKNOWN, TZC_SEP_CLIENT_CL,   TZC_SEP_CLIENT_VK,
};
// By NUR_ShaderKind: unknown, vertex, fragment, precompiled, compute, tessellation control and
// evaluation, geometry; a library has no stage. A profile names the stages as Direct3D does.
constexpr uint8_t kStages[NUR_SHADER_KIND_COUNT] = {
    TZC_SEP_STAGE_UNKNOWN, TZC_SEP_STAGE_VS, TZC_SEP_STAGE_PS, TZC_SEP_STAGE_UNKNOWN,
    TZC_SEP_STAGE_GPS,     TZC_SEP_STAGE_HS, TZC_SEP_STAGE_DS, TZC_SEP_STAGE_GS,
};

void fillHeader(const NUR_Shader* shader, const ztHW_CAPS& caps, Sep* sep) {
    sep->version = TZC_SEP_VERSION;
    sep->chip = caps.chipModel;
    sep->chipRevision = caps.chipRevision;
    sep->productID = caps.productId;
    sep->customerID = caps.customerId;

    const uint32_t client =
        shader->clientKind < std::size(kClients) ? kClients[shader->clientKind] : 0;
    const uint32_t stage = shader->kind < std::size(kStages) ? kStages[shader->kind] : 0;
    uint32_t major, minor;
    NUR_Shader_DecodeCompilerVersionToShVersion(shader, shader->apiVersion, &major, &minor);
    sep->shVersion = client << 24 | stage << 16 | (major & 0xff) << 8 | (minor & 0xff);
    sep->tempRegCount = shader->hwRegCount;
}

// ---- code

bool isEntry(const NUR_Function* function) {
    return function->flags & NUR_FUNCFLAG_MAIN;
}

void setPcRange(TZC_DI_CONTEXT* debugInfo, const NUR_Function* function, uint32_t first,
                uint32_t last) {
    if (!function) return;
    TZC_DIE* entry = tzcDIGetDIE(debugInfo, static_cast<uint16_t>(function->debugEntry));
    if (!entry || entry->tag != TZC_DI_TAG_SUBPROGRAM) return;
    entry->startPc = static_cast<uint16_t>(first);
    entry->endPc = static_cast<uint16_t>(last);
}

struct CodeCursor {
    uint32_t pc = 0;
    uint32_t line = 0;  // entries of the line table
};

TZC_ERR copyFunction(const NUR_Function* function, TZC_MC_INST* code, CodeCursor& at) {
    TZC_DI_CONTEXT* debugInfo = function->shader->debugInfo;
    for (const NUR_Inst* inst : instsOf(function)) {
        if (!inst->machineCodeCount) continue;
        std::copy_n(inst->machineCode, inst->machineCodeCount, code + at.pc);
        if (debugInfo) {
            TZC_TRY(tzcERR_StatusToErr(tzcDISetLineTableEntry(debugInfo, at.line++,
                                                              inst->sourceLocation, at.pc,
                                                              at.pc + inst->machineCodeCount - 1)));
        }
        at.pc += inst->machineCodeCount;
    }
    return TZC_OK;
}

// Main comes first. When other code follows, its last slot is an empty one, which the encoder puts
// there so that main never runs on into that code. It does not count.
TZC_ERR copyCode(const NUR_Shader* shader, Sep* sep) {
    CodeCursor total;
    for (const NUR_Function* function : functionsOf(shader)) {
        for (const NUR_Inst* inst : instsOf(function)) {
            total.pc += inst->machineCodeCount;
            total.line += inst->machineCodeCount != 0;
        }
    }
    sep->instCount = std::max(total.pc, 1u);
    sep->machineCode = allocateOwned<TZC_MC_INST>(sep->instCount);
    if (!sep->machineCode) return TZC_ERR_OUT_OF_MEMORY;
    if (shader->debugInfo && tzcDIAllocLineTable(shader->debugInfo, total.line) < 0) {
        return TZC_ERR_OUT_OF_MEMORY;
    }

    CodeCursor at;
    for (const NUR_Function* function : functionsOf(shader)) {
        if (isEntry(function)) TZC_TRY(copyFunction(function, sep->machineCode, at));
    }
    sep->endPC = at.pc - std::min(at.pc, at.pc < total.pc ? 2u : 1u);
    setPcRange(shader->debugInfo, shader->mainFunction, 0, sep->endPC);

    for (const NUR_Function* function : functionsOf(shader)) {
        if (isEntry(function)) continue;
        const uint32_t first = at.pc;
        TZC_TRY(copyFunction(function, sep->machineCode, at));
        if (at.pc > first) setPcRange(shader->debugInfo, function, first, at.pc - 1);
    }
    return TZC_OK;
}

// ---- mappings

TZC_ERR mapSide(NUR_Shader* shader, const TZC_HW_CONFIG* hw, IoSide side, const IoLists& lists,
                TZC_IO_MAPPING* mapping) {
    TZC_TRY(tzcSEP_BuildIoMappingTable(shader, side, hw, lists.perVertex, &mapping->perVertex));
    return tzcSEP_BuildIoMappingTable(shader, side, hw, lists.perPatch, &mapping->perPrim);
}

TZC_ERR mapIo(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm, Sep* sep) {
    IoLists inputs(mm), outputs(mm);
    TZC_TRY(tzcLNK_CollectIoLists(shader, IoSide::kInputs, &inputs));
    TZC_TRY(tzcLNK_CollectIoLists(shader, IoSide::kOutputs, &outputs));
    TZC_TRY(indexRemainingIo(shader, inputs, outputs));  // those that the link gave no index
    TZC_TRY(mapSide(shader, hw, IoSide::kInputs, inputs, &sep->inputMapping));
    return mapSide(shader, hw, IoSide::kOutputs, outputs, &sep->outputMapping);
}

// A saved or copied shader brings along the indices of an earlier profile.
void forgetEntries(NUR_Shader* shader) {
    for (const NUR_IdList* list :
         {&shader->uniforms, &shader->uniformBlocks, &shader->storageBlocks}) {
        for (uint32_t id : idsOf(*list)) {
            NUR_Symbol* symbol = symbolAt(shader, id);
            symbol->firstMappingIndex = symbol->constArrayIndex = symbol->firstUavIndex = -1;
            if (symbol->kind == NUR_SYM_SAMPLER && symbol->uniform)
                symbol->uniform->sampler.firstEntry = kUnassigned;
        }
    }
    shader->spillUavIndex = kUnassigned;
}

TZC_ERR generate(NUR_Shader* shader, const TZC_HW_CONFIG* hw, bool isStandalone, TZC_MM* mm,
                 Sep* sep) {
    fillHeader(shader, hw->caps, sep);
    TZC_TRY(copyCode(shader, sep));
    fillHints(shader, hw, &sep->exeHints);  // what the passes have found out about the shader
    TZC_TRY(mapIo(shader, hw, mm, sep));

    forgetEntries(shader);
    // All entries are made before any points to another, since they move while their tables grow.
    for (const MappingStep step : {MappingStep::kCreate, MappingStep::kLink}) {
        TZC_TRY(tzcSEP_BuildConstMappings(shader, sep, step));
        TZC_TRY(tzcSEP_BuildUavMappings(shader, sep, step));
    }
    // The samplers, and all that the driver must supply. In a program of Vulkan, the descriptors
    // are mapped later, and need the symbols.
    const bool keepsSymbols = shader->clientKind == NUR_CLIENT_VK && !isStandalone;
    return mapSamplersAndPrivates(shader, keepsSymbols, sep);
}

}  // namespace

void TZC_SEPGEN_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_ARENA;
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
    property->optionKind = TZC_OPTION_SEP;
}

uint32_t TZC_SEPGEN_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_SEPGEN_Perform(TZC_PASS_WORKER* worker) {
    const auto* data = static_cast<const TZC_SEPGEN_PASS_DATA*>(worker->passData);
    if (!data || !data->sep) return TZC_OK;
    (void)tzcInitializeSEP(data->sep);
    const TZC_ERR err =
        generate(shaderOf(worker), hwConfigOf(worker), data->standalone, worker->mm, data->sep);
    if (err) (void)tzcFinalizeSEP(data->sep);
    return err;
}
