// Linking a program. Its stages go through the pipeline side by side, one level at a time, so that
// they can be fitted to each other while the optimiser can still profit from it.
#include "codegen/mcode/gen.h"
#include "codegen/passes.h"
#include "config/chip.h"
#include "driver/compile.h"
#include "driver/output_checks.h"
#include "driver/primitive_checks.h"
#include "hwpass/passes.h"
#include "link/feedback_checks.h"
#include "link/hw/link.h"
#include "link/stage_request.h"
#include "link/uniform_checks.h"
#include "lower/high/distances.h"
#include "nur/code/questions.h"
#include "nur/refusal.h"
#include "nur/shader/stage_layout.h"
#include "nur/shader/state.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "profile/passes.h"
#include "profile/program/record.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

class ProgramLinker {
  public:
    explicit ProgramLinker(TZC_PROGRAM_LINK_PARAM* request);
    ~ProgramLinker();

    // Without `wantsProfile` the profile is only a step towards the states, or null.
    TZC_ERR link(Pep* pep, bool wantsProfile, bool wantsStates);

  private:
    bool has(uint32_t flags) const { return request_->compileFlags & flags; }
    // Whether the stages are made for each other. Those that are compiled apart are not, and a
    // compute stage stands alone.
    bool haveNeighbours() const {
        return !has(TZC_COMPILE_SEPARATE_STAGES) && !request_->shaders[TZC_PEP_STAGE_COMPUTE];
    }
    // Without the full linker stages may have neighbours too, but are not fitted to them here.
    bool linksInterfaces() const { return haveNeighbours() && usesFullLinker(hw_); }
    Stages shaders() const { return {shaders_, shaderCount_}; }
    const ztGLSL_CAPS& glslLimits() const {
        return request_->glslCaps ? *request_->glslCaps : *ztGetGLSLCaps();
    }
    uint32_t mostPatchVertices() const { return glslLimits().words[ztGLSL_PATCH_VERTICES]; }

    TZC_ERR checkStages() const;
    void warnOfSharedMemory(uint32_t most) const;
    TZC_ERR prepareStages();
    TZC_ERR connectStages();
    TZC_ERR compileTo(uint32_t level);
    TZC_ERR checkInterfaces();
    TZC_ERR linkInterfaces();
    TZC_ERR layOutSeparately();
    TZC_ERR packSeparately();
    bool wantsProgramPasses() const;
    TZC_ERR runProgramPasses();
    TZC_ERR runSeparatePasses();
    TZC_ERR checkLengths();
    TZC_ERR generateCode(Pep* pep, bool wantsProfile);
    TZC_ERR forget(uint32_t analyses) {
        return tzcPM_DestroyAnalyses(pm_.stages, /*stageInvalidations=*/nullptr, kStageCount,
                                     analyses);
    }

    TZC_PROGRAM_LINK_PARAM* const request_;
    TZC_HW_CONFIG* const hw_;
    char dumpBuffer_[4096];
    TZC_DUMPER dumper_;
    TZC_OPTIONS options_;
    TZC_PROGRAM_PASS_MANAGER pm_ = {};
    TZC_LINK_CONTEXT context_ = {};
    StageRequest* requests_[kStageCount] = {};  // null for an absent stage
    NUR_Shader* shaders_[kStageCount];          // one behind the other, without gaps
    uint32_t shaderCount_ = 0;
};

ProgramLinker::ProgramLinker(TZC_PROGRAM_LINK_PARAM* request)
    : request_(request), hw_(request->systemContext->hwConfig) {
    tzcDumper_Initialize(&dumper_, nullptr, nullptr, dumpBuffer_, sizeof dumpBuffer_);
    tzcOPTN_InitializeOptions(&options_, hw_, request->compileFlags, request->driverOptionFlags);
    for (NUR_Shader* shader : request->shaders) {
        if (shader) shaders_[shaderCount_++] = shader;
    }
}

ProgramLinker::~ProgramLinker() {
    for (StageRequest* stage : requests_) {
        if (stage) (void)tzcPM_FinalizeShaderPassManager(&stage->pm, /*releaseMemory=*/0);
    }
    tzcOPTN_FinalizeOptions(&options_);
    tzcPM_FinalizeProgramPassManager(&pm_);
}

// The stages are fitted to each other between the levels:
//
//     up to HIGH_EXPANDED    then it is checked whether their interfaces fit
//     up to MIDDLE           then these are linked: outputs that nobody reads go, and the others
//                            are packed and get their places
//     up to MACHINE          then the memory between them is laid out, and uniforms and samplers
//                            are shared out, where that is wanted
//
// Stages that are compiled apart, and compute stages, go the same way without a neighbour.
TZC_ERR ProgramLinker::link(Pep* pep, bool wantsProfile, bool wantsStates) {
    TZC_TRY(checkStages());
    constexpr uint32_t kToCode = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN;
    if (pep && (request_->compileFlags & kToCode) != kToCode)
        return refuseWithoutCode(request_->compileFlags);
    TZC_TRY(tzcPM_InitializeProgramPassManager(&pm_, request_, &dumper_, &options_));
    context_ = {&pm_.memory.sharedPool.mm, hw_,
                request_->isValidated ? hw_->caps.renderTargetCount
                                      : glslLimits().words[ztGLSL_DRAW_BUFFERS]};
    TZC_TRY(checkGeometry(request_->shaders[TZC_PEP_STAGE_GEOMETRY],
                          request_->shaders[TZC_PEP_STAGE_FRAGMENT], context_.mm));
    for (const NUR_Shader* shader : shaders()) warnOfLackingStage(shader, hw_);
    warnOfIdleFeedback(shaders(), hw_);
    TZC_TRY(prepareStages());
    TZC_TRY(connectStages());

    TZC_TRY(compileTo(NUR_LEVEL_HIGH_EXPANDED));
    warnOfSharedMemory(glslLimits().words[ztGLSL_SHARED_MEMORY_SIZE]);
    TZC_TRY(haveNeighbours() ? checkInterfaces() : layOutSeparately());
    TZC_TRY(compileTo(NUR_LEVEL_MIDDLE));
    TZC_TRY(haveNeighbours() ? linkInterfaces() : packSeparately());
    TZC_TRY(compileTo(NUR_LEVEL_LOW));
    TZC_TRY(compileTo(NUR_LEVEL_MACHINE));
    if (wantsStates) TZC_TRY(checkLengths());
    if (wantsProgramPasses()) TZC_TRY(runProgramPasses());
    if (has(TZC_COMPILE_SEPARATE_STAGES)) TZC_TRY(runSeparatePasses());
    return generateCode(pep, wantsProfile);
}

// A library has no place.
uint32_t slotOf(const NUR_Shader* shader) {
    if (shader->kind == NUR_SHADER_COMPUTE) return TZC_PEP_STAGE_COMPUTE;
    const uint32_t slot = NUR_ShaderKind_GetStageIndex(shader->kind);
    return slot == TZC_PEP_STAGE_COMPUTE ? kStageCount : slot;
}

// The API behind a client: that of OpenGL ES has several versions.
uint32_t familyOf(uint32_t client) {
    return client > NUR_CLIENT_ES11 && client <= NUR_CLIENT_ES32 ? +NUR_CLIENT_ES11 : client;
}

// Each client has its own rules, and its own libraries.
void warnOfOtherClient(const NUR_Shader* shader, uint32_t client) {
    if (!client || wasLegacy(shader) || familyOf(shader->clientKind) == familyOf(client)) return;
    TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
             "the %s stage has the clientKind %u, and the request the clientApi %u",
             stageName(shader), shader->clientKind, client);
}

TZC_ERR ProgramLinker::checkStages() const {
    NUR_Shader* const* slots = request_->shaders;
    if (!shaderCount_) return TZC_REFUSE(TZC_ERR_FAILURE, "the program has no stages");
    for (uint32_t slot = 0; slot < kStageCount; ++slot) {
        if (!slots[slot]) continue;
        if (failed(checkShader(slots[slot]))) return TZC_ERR_INVALID_ARGUMENT;
        if (slotOf(slots[slot]) != slot) {
            return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                              "a %s stage stands in place %u of the program's shaders",
                              stageName(slots[slot]), slot);
        }
        warnOfOtherClient(slots[slot], request_->clientApi);
        TZC_TRY(checkFeedback(slots[slot]));
    }
    if (slots[TZC_PEP_STAGE_COMPUTE] && isOpenClKernel(slots[TZC_PEP_STAGE_COMPUTE])) {
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the compute stage is a kernel: tzcCreateKernel takes those of NUR, and "
                          "ztLinkKernel those of a ztSHADER");
    }
    if (has(TZC_COMPILE_SEPARATE_STAGES)) return TZC_OK;
    if (slots[TZC_PEP_STAGE_COMPUTE]) {
        if (shaderCount_ == 1) return TZC_OK;
        return TZC_REFUSE(TZC_ERR_FAILURE, "a compute stage makes a program of its own");
    }
    // Desktop OpenGL has fixed functions in place of a missing stage.
    if (shaders().back()->clientKind == NUR_CLIENT_GL) return TZC_OK;
    const bool isWhole = slots[TZC_PEP_STAGE_VERTEX] && !slots[TZC_PEP_STAGE_TESS_CONTROL] ==
                                                            !slots[TZC_PEP_STAGE_TESS_EVALUATION];
    if (isWhole) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_FAILURE, slots[TZC_PEP_STAGE_VERTEX]
                                           ? "one of the two tessellation stages is missing"
                                           : "the vertex stage is missing");
}

// Up to a level. Its clip and cull distances have locations, by which its neighbours must find
// them.
bool wasCompiledApart(const NUR_Shader* shader) {
    return shader->clientKind == NUR_CLIENT_VK && shader->level > NUR_LEVEL_HIGH &&
           shader->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM;
}

// The requests lie in the memory of the program's pass manager.
TZC_ERR ProgramLinker::prepareStages() {
    // What joins a stage at a high level may come as its front end has made it, and the pass that
    // expands the stage may be over by then.
    const uint32_t leastLibraryLevel = linksInterfaces() ? NUR_LEVEL_HIGH_LOWERED : NUR_LEVEL_HIGH;
    warnOfUnusedLibraries(request_);
    TZC_ANALYSES* analyses[kStageCount] = {};
    const bool joinsApart = std::ranges::any_of(shaders(), wasCompiledApart);
    for (uint32_t slot = 0; slot < kStageCount; ++slot) {
        NUR_Shader* shader = request_->shaders[slot];
        if (!shader) continue;
        StageRequest* stage = requests_[slot] = alloc<StageRequest>(context_.mm);
        if (!stage) return TZC_ERR_OUT_OF_MEMORY;
        TZC_TRY(shareRequest(request_, slot, leastLibraryLevel, context_.mm, stage));
        TZC_TRY(tzcPM_InitializeShaderPassManager(&stage->pm, &stage->param, &pm_.stageMemory,
                                                  shader->dumper, &options_));
        analyses[slot] = &stage->pm.analyses;
        shader->state->isIoLaidOut = 1;  // by the steps below; a shader alone has a pass for it
        if (has(TZC_COMPILE_SEPARATE_STAGES) || (joinsApart && shader->level == NUR_LEVEL_HIGH))
            shader->flags |= NUR_SHADERFLAG_SEPARATE_PROGRAM;
    }
    tzcPM_SetProgramStageShaders(&pm_, analyses);
    return TZC_OK;
}

// Either tessellation stage may say how patches are cut up. Where both do, the later one counts.
void inheritTessLayout(const NUR_Shader* control, NUR_Shader* evaluation) {
    uint16_t& code = evaluation->layout.tess.code;
    bool areAtOdds = false;
    for (const TessField field : {kTessDomain, kTessSpacing, kTessOrder, kTessPointMode}) {
        const uint32_t own = tessField(code, field),
                       other = tessField(control->layout.tess.code, field);
        if (own == field.unset) {
            code = (code & ~(field.mask << field.shift)) | inTessField(other, field);
        } else if (other != field.unset && other != own) {
            areAtOdds = true;
        }
    }
    if (!areAtOdds || wasLegacy(evaluation)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "nurShaderSetTessellation says one thing of the tessellation control "
             "stage and another of the evaluation stage, which counts");
}

// A link takes out what the next stage does not read, so none is left for another. A stage that was
// compiled by itself has everything.
TZC_ERR checkUnlinked(const NUR_Shader* shader) {
    const bool hasNeighbour = shader->state->previousKind || shader->state->nextKind;
    if (!hasNeighbour || shader->level <= NUR_LEVEL_MIDDLE) return checkHasNoCode(shader);
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "the %s stage was linked before, which changed it: for a second program "
                      "tzcCopyShader must copy it before the first link",
                      stageName(shader));
}

TZC_ERR ProgramLinker::connectStages() {
    NUR_Shader* control = request_->shaders[TZC_PEP_STAGE_TESS_CONTROL];
    NUR_Shader* evaluation = request_->shaders[TZC_PEP_STAGE_TESS_EVALUATION];
    if (control && evaluation) {
        inheritTessLayout(control, evaluation);
        evaluation->layout.tess.inputVertexCount = control->layout.tess.outputVertexCount;
        TZC_TRY(checkTessellation(control, evaluation, mostPatchVertices()));
        // The conversion of legacy shaders has settled it.
        if (!wasLegacy(evaluation)) settlePatchSize(control);
        TZC_TRY(checkPrimitives(evaluation, request_->shaders[TZC_PEP_STAGE_GEOMETRY]));
    } else if (control || evaluation) {
        TZC_TRY(checkLoneStage(control ? control : evaluation, context_.mm));
    }
    // Of stages that are compiled apart, only these two know each other.
    if (!haveNeighbours())
        return control && evaluation ? alignBuiltins(control, evaluation, UINT32_MAX) : TZC_OK;
    for (const NUR_Shader* shader : shaders()) TZC_TRY(checkUnlinked(shader));
    for (uint32_t i = 1; i < shaderCount_; ++i) {
        shaders_[i - 1]->state->nextKind = shaders_[i]->kind;
        shaders_[i]->state->previousKind = shaders_[i - 1]->kind;
        TZC_TRY(alignBuiltins(shaders_[i - 1], shaders_[i], hw_->caps.maxVaryingSlot));
    }
    // A last stage that stores all its outputs has room for its clip and cull distances only when
    // four of them share a slot.
    return storesItsLastOutputs(context_, shaders()) ? locateWrittenDistances(shaders().back())
                                                     : TZC_OK;
}

// ---- the steps

// Brings all stages to the level, if the caller wants it, and makes no code yet. All libraries are
// linked in the step of the last.
TZC_ERR ProgramLinker::compileTo(uint32_t level) {
    const uint32_t levelFlag = 1u << (level / 2 - 1);  // TZC_COMPILE_TO_HIGH for level 2, and so on
    const uint32_t dropped = (TZC_COMPILE_LEVELS & ~levelFlag) | TZC_COMPILE_CODEGEN;
    const uint32_t libraryLevel = libraryLevelOf(request_);
    const bool linksLibraries = libraryLevel == level || libraryLevel == level - 1;
    for (StageRequest* stage : requests_) {
        if (!stage) continue;
        stage->param.compileFlags = request_->compileFlags & ~dropped;
        stage->param.libraryLinks = linksLibraries ? librariesForStep(stage, level) : nullptr;
        TZC_TRY(tzcRunShaderPassPipeline(&stage->pm, /*sep=*/nullptr, /*standalone=*/1));
    }
    return TZC_OK;
}

// Each work group that runs at a time has its own, and all of them take video memory.
void ProgramLinker::warnOfSharedMemory(uint32_t most) const {
    const NUR_Shader* compute = request_->shaders[TZC_PEP_STAGE_COMPUTE];
    if (!compute || !most || compute->localMemorySize <= most) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "a work group of the compute stage shares %u bytes, of at most %u",
             compute->localMemorySize, most);
}

TZC_ERR ProgramLinker::checkInterfaces() {
    if (!linksInterfaces()) return TZC_OK;
    if (request_->isValidated) return listSharedLocations(context_, shaders());
    TZC_TRY(forget(TZC_PASS_SPOILS_DEF_USE));
    TZC_TRY(tzcLNK_LinkStagesIo(context_, shaders(), LinkMode::kCheck));
    TZC_TRY(
        checkUniforms(context_, shaders(), glslLimits(), !has(TZC_COMPILE_ANY_UNIFORM_PRECISION)));
    return checkIoBlocks(context_, shaders());
}

TZC_ERR ProgramLinker::layOutSeparately() {
    TZC_TRY(forget(TZC_PASS_SPOILS_DEF_USE));
    for (NUR_Shader* shader : shaders()) {
        TZC_TRY(tzcLNK_PrepareFirstStageInputs(context_, shader));
        TZC_TRY(tzcLNK_PrepareLastStageOutputs(context_, shader));
        TZC_TRY(tzcLNK_AssignInputIndices(context_, shader, /*byLocation=*/true));
        TZC_TRY(tzcLNK_AssignOutputIndices(context_, shader, /*byLocation=*/true));
        TZC_TRY(assignLoneMemOffsets(context_, shader));
    }
    return TZC_OK;
}

TZC_ERR ProgramLinker::packSeparately() {
    for (NUR_Shader* shader : shaders()) {
        if (!mayShareLocations(shader)) continue;
        TZC_TRY(forget(TZC_PASS_SPOILS_ALL));
        TZC_TRY(packLoneIo(context_, shader));
    }
    return TZC_OK;
}

TZC_ERR ProgramLinker::linkInterfaces() {
    if (!linksInterfaces()) return TZC_OK;
    TZC_TRY(forget(TZC_PASS_SPOILS_ALL));
    TZC_TRY(tzcLNK_LinkStagesIo(context_, shaders(), LinkMode::kMarkLive));
    TZC_TRY(packIo(context_, shaders()));
    return tzcLNK_LinkStagesIo(context_, shaders(), LinkMode::kAssign);
}

// Code that is too long for the states is refused before it costs scheduling and registers.
TZC_ERR ProgramLinker::checkLengths() {
    CodeLength lengths[TZC_HW_STAGE_COUNT] = {};
    const auto measure = [&](auto lengthOf) {
        for (const NUR_Shader* shader : shaders()) {
            const bool isCompute = shader->kind == NUR_SHADER_COMPUTE;
            if (!isCompute || shaderCount_ == 1)
                lengths[isCompute ? 0 : slotOf(shader)] = {stageName(shader), lengthOf(shader),
                                                           isCompute};
        }
    };
    measure(NUR_Shader_GetTotalInstCount);
    if (hasPlaceFor(hw_->caps, lengths)) return TZC_OK;
    // Takes out the code that nothing leads to.
    const TZC_PASS_PROPERTY property = {.flags = TZC_PASS_NEEDS_CFG};
    TZC_TRY(tzcPM_BuildAnalyses(&pm_.stageMemory, &property, pm_.stages, kStageCount));
    measure(leastMachineCode);
    if (hasPlaceFor(hw_->caps, lengths)) return TZC_OK;
    // The message tells how long the code is, not how short it might become.
    measure(NUR_Shader_GetTotalInstCount);
    return refuseLongCode(hw_->caps, lengths);
}

// The memory between stages must be laid out if one reads from it. The rest is for the caller and
// the options to ask for.
bool ProgramLinker::wantsProgramPasses() const {
    if (has(TZC_COMPILE_SEPARATE_STAGES)) return false;
    if (options_.dubo.on) return true;
    return haveNeighbours() &&
           (has(TZC_COMPILE_PROGRAM_PASSES | TZC_COMPILE_SAMPLER_BUDGET) ||
            options_.fullActiveIo.on || std::ranges::any_of(shaders(), hasAttributeMemory));
}

TZC_ERR ProgramLinker::runProgramPasses() {
    TZC_TRY(assignMemOffsets(context_, shaders()));
    TZC_TRY(tzcPM_RunProgramPass(&pm_, TZC_DUBO_Perform, TZC_DUBO_GetPassProp, TZC_DUBO_NeedRun,
                                 /*instance=*/0, nullptr));
    TZC_TRY(tzcPM_RunProgramPass(&pm_, TZC_UNIFIEDUNIFORM_Perform, TZC_UNIFIEDUNIFORM_GetPassProp,
                                 TZC_UNIFIEDUNIFORM_NeedRun, /*instance=*/0, nullptr));
    return has(TZC_COMPILE_SAMPLER_BUDGET) ? budgetSamplers(hw_, shaders()) : TZC_OK;
}

TZC_ERR ProgramLinker::runSeparatePasses() {
    TZC_TRY(tzcPM_RunProgramPass(&pm_, TZC_DUBO_Perform, TZC_DUBO_GetPassProp, TZC_DUBO_NeedRun,
                                 /*instance=*/0, nullptr));
    // What goes between these two lies in memory on both sides.
    NUR_Shader* control = request_->shaders[TZC_PEP_STAGE_TESS_CONTROL];
    NUR_Shader* evaluation = request_->shaders[TZC_PEP_STAGE_TESS_EVALUATION];
    return control && evaluation ? assignPatchOffsets(context_, control, evaluation) : TZC_OK;
}

TZC_ERR ProgramLinker::generateCode(Pep* pep, bool wantsProfile) {
    for (uint32_t slot = 0; slot < kStageCount; ++slot) {
        StageRequest* stage = requests_[slot];
        if (!stage) continue;
        stage->param.compileFlags = request_->compileFlags & ~TZC_COMPILE_LEVELS;
        stage->param.libraryLinks = nullptr;
        Sep* sep = pep ? &pep->stages[slot] : nullptr;
        TZC_TRY(tzcRunShaderPassPipeline(&stage->pm, sep, /*standalone=*/!wantsProfile));
    }
    if (!wantsProfile) return TZC_OK;
    TZC_PEPGEN_PASS_DATA data = {
        pep, shaders().back()->clientKind == NUR_CLIENT_VK || request_->clientApi == NUR_CLIENT_VK
                 ? TZC_PEP_CLIENT_VK
                 : TZC_PEP_CLIENT_GL};
    return tzcPM_RunProgramPass(&pm_, TZC_PEPGEN_Perform, TZC_PEPGEN_GetPassProp,
                                TZC_PEPGEN_NeedRun, /*instance=*/0, &data);
}

ztSTATUS programStates(const TZC_PROGRAM_LINK_PARAM* request, Pep* pep,
                       TZC_HW_PIPELINE_SHADERS_STATES* states) {
    TZC_HW_LINK_REQUEST hwRequest = {request->systemContext, {}};
    for (uint32_t slot = 0; slot < TZC_HW_STAGE_COUNT; ++slot) {
        if (request->shaders[slot]) hwRequest.stages[slot] = &pep->stages[slot];
    }
    // A compute stage has no place of its own there, and takes the first.
    if (std::ranges::count(hwRequest.stages, nullptr) == TZC_HW_STAGE_COUNT) {
        hwRequest.stages[0] = &pep->stages[TZC_PEP_STAGE_COMPUTE];
    }
    return tzcProgramHwShaderStages(&hwRequest, states,
                                    request->compileFlags & TZC_COMPILE_SEPARATE_STAGES);
}

}  // namespace

ztSTATUS tzcLinkProgram(TZC_PROGRAM_LINK_PARAM* request, Pep* pep,
                        TZC_HW_PIPELINE_SHADERS_STATES* states) {
    if (pep) (void)tzcInitializePEP(pep);
    emptyStates(states);
    if (const ztSTATUS status = checkRequest(request); failed(status)) return status;
    ChunkStore chunks;
    const bool wantsProfile = pep;
    if (!pep && states) {
        if (!(pep = hepAllocate<Pep>())) return ztSTATUS_OUT_OF_MEMORY;
        (void)tzcInitializePEP(pep);
    }

    ztSTATUS status =
        tzcERR_ErrToStatus(ProgramLinker(request).link(pep, wantsProfile, states != nullptr));
    if (status == ztSTATUS_OK && pep) warnWithoutPosition(request->shaders, *pep);
    if (status == ztSTATUS_OK && states) status = programStates(request, pep, states);

    // A part of a program is of no use, and might be stored.
    if (failed(status) || !wantsProfile) (void)tzcFinalizePEP(pep);
    if (!wantsProfile) releaseOwned(pep);
    return status;
}
