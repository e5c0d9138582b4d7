#include "pass/pass_manager.h"

#include <algorithm>
#include <utility>

#include "analysis/call_graph.h"
#include "analysis/cfg.h"
#include "analysis/out_of_ssa.h"
#include "analysis/reachability.h"
#include "support/try.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

constexpr uint32_t kShaderChunkSize = 1024;
constexpr uint32_t kProgramChunkSize = 512;
constexpr uint32_t kArenaChunkSize = 1024;
constexpr uint32_t kAlignment = 8;

// The flags of passes for which an analysis is built: because they ask for it, or for another that
// rests on it.
constexpr uint32_t kNeedsLiveness = TZC_PASS_NEEDS_LIVENESS;
constexpr uint32_t kNeedsWebs = TZC_PASS_NEEDS_WEBS;
constexpr uint32_t kNeedsChains = TZC_PASS_NEEDS_DU_CHAINS | kNeedsWebs | kNeedsLiveness;
constexpr uint32_t kNeedsDefUse = TZC_PASS_NEEDS_DEF_USE | kNeedsChains;
constexpr uint32_t kNeedsCfg = TZC_PASS_NEEDS_CFG | kNeedsDefUse;
constexpr uint32_t kNeedsAny = TZC_PASS_NEEDS_CALL_GRAPH | kNeedsCfg;

// ---- memory

TZC_ERR initPool(TZC_PMP* pool, uint32_t chunkSize) {
    if (tzcPMP_IsInitialized(pool)) return TZC_OK;
    return tzcPMP_Intialize(pool, nullptr, chunkSize, kAlignment, TZC_PMP_POOLED);
}

TZC_ERR initBuddy(TZC_BMS* buddy, TZC_PMP* pool, uint32_t chunkSize) {
    if (tzcBMS_IsInitialized(buddy)) return TZC_OK;
    TZC_TRY(initPool(pool, chunkSize));
    return tzcBMS_Initialize(buddy, pool);
}

void finalizeSharedMemory(TZC_PASS_MEMORY* memory) {
    tzcAMS_Finalize(&memory->passArena);
    tzcBMS_Finalize(&memory->passBuddy, 0);
    tzcBMS_Finalize(&memory->analysisBuddy, 0);
    (void)tzcPMP_Finalize(&memory->sharedPool);
}

// The manager that the pass works with. What a failed pass left in the private pool goes first.
TZC_ERR takePassMemory(uint32_t kind, TZC_PASS_MEMORY* memory, uint32_t chunkSize, TZC_MM** outMM) {
    TZC_TRY(tzcPM_PreparePassMemory(kind, memory));
    switch (kind) {
        case TZC_PASS_MEMORY_ARENA:
        case TZC_PASS_MEMORY_ARENA2:
            *outMM = &memory->passArena.mm;
            return TZC_OK;
        case TZC_PASS_MEMORY_BUDDY:
            *outMM = &memory->passBuddy.mm;
            return TZC_OK;
        case TZC_PASS_MEMORY_SHARED:
            *outMM = &memory->sharedPool.mm;
            return TZC_OK;
        case TZC_PASS_MEMORY_PRIVATE:
            *outMM = &memory->privatePool.mm;
            tzcPMP_Reset(&memory->privatePool);
            return initPool(&memory->privatePool, chunkSize);
        default:
            return TZC_OK;
    }
}

// ---- analyses

// Brings the shader into the form that the pass works on, and says whether that changed it.
TZC_ERR fixSsaForm(NUR_Shader* shader, bool wantsSsa, bool* outChanged) {
    if (shader->flags & NUR_SHADERFLAG_FRONT_END_SSA) {
        *outChanged = true;
        TZC_TRY(tzcNUR_TransformFromSpirvSSA(shader));
    }
    const bool isSsa = shader->flags & NUR_SHADERFLAG_SSA;
    if (isSsa == wantsSsa) return TZC_OK;
    *outChanged = true;
    return wantsSsa ? tzcNUR_TransformToSSA(shader) : tzcNUR_TransformFromSSA(shader);
}

TZC_ERR buildDefUse(TZC_ANALYSES* analyses, uint32_t flags) {
    TZC_CALL_GRAPH* callGraph = &analyses->callGraph;
    TZC_DU_INFO* du = &analyses->duInfo;
    // Without chains nobody keeps the definitions up to date.
    if (isDuValid(du) && isDuStale(du) && !du->isUsagesBuilt) TZC_TRY(tzcNUR_DestroyDefUsage(du));
    if (!isDuValid(du))
        TZC_TRY(tzcNUR_BuildDefUsage(callGraph, du, (flags & kNeedsChains) != 0, 0));
    if (flags & kNeedsChains && !du->isUsagesBuilt)
        TZC_TRY(tzcNUR_BuildDefUsageChains(callGraph, du, 0));
    if (flags & kNeedsWebs && !du->isWebsBuilt) TZC_TRY(tzcNUR_BuildWebs(callGraph, du, 0));
    if (flags & kNeedsLiveness && !tzcDFA_IsValid(&analyses->lvInfo.flow.dfa))
        TZC_TRY(tzcNUR_BuildLiveness(callGraph, &analyses->lvInfo, du));
    return TZC_OK;
}

// The bits that take an analysis with them: its own, and those of all that it rests on. These are
// the lower ones; only liveness does without the webs.
constexpr uint32_t upTo(uint32_t bit) {
    return 2 * bit - 1;
}

TZC_ERR destroyAnalyses(TZC_ANALYSES* analyses, uint32_t invalidations) {
    if (!invalidations) return TZC_OK;
    // Those that a pass keeps have a bit each, in the same order as those that it spoils.
    static_assert(TZC_PASS_KEEPS_LIVENESS / TZC_PASS_KEEPS_CALL_GRAPH == TZC_PASS_SPOILS_LIVENESS);
    const uint32_t kept = invalidations / TZC_PASS_KEEPS_CALL_GRAPH;
    uint32_t spoiled = invalidations & ~kept & TZC_PASS_SPOILS_ALL;
    if (invalidations & TZC_PASS_SPOILS_BLOCKS && spoiled & upTo(TZC_PASS_SPOILS_DEF_USE)) {
        spoiled |= TZC_PASS_SPOILS_CFG;  // there are no chains to outlive the graph
    } else if (invalidations & TZC_PASS_SPOILS_BLOCKS) {
        TZC_TRY(tzcNUR_DestroyLiveness(&analyses->lvInfo));
        tzcDU_DropReachingSets(&analyses->duInfo);
        TZC_TRY(tzcNUR_DestroyCFG(analyses->shader));
    }
    if (spoiled & (upTo(TZC_PASS_SPOILS_DU_CHAINS) | TZC_PASS_SPOILS_LIVENESS))
        TZC_TRY(tzcNUR_DestroyLiveness(&analyses->lvInfo));
    // Each of these takes the following ones with it.
    if (spoiled & upTo(TZC_PASS_SPOILS_DEF_USE)) {
        TZC_TRY(tzcNUR_DestroyDefUsage(&analyses->duInfo));
    } else if (spoiled & TZC_PASS_SPOILS_DU_CHAINS) {
        TZC_TRY(tzcNUR_DestroyDefUsageChains(&analyses->duInfo));
    } else if (spoiled & TZC_PASS_SPOILS_WEBS) {
        TZC_TRY(tzcNUR_DestroyWebs(&analyses->duInfo));
    }
    if (spoiled & upTo(TZC_PASS_SPOILS_CFG)) TZC_TRY(tzcNUR_DestroyCFG(analyses->shader));
    if (spoiled & TZC_PASS_SPOILS_CALL_GRAPH)
        TZC_TRY(tzcNUR_DestroyCallGraph(&analyses->callGraph));
    return TZC_OK;
}

// Functions that only deleted code called leave the shader when the call graph is built anew.
TZC_ERR dropUncalled(TZC_MM* mm, TZC_ANALYSES* analyses) {
    if (tzcDG_GetNodeCount(&analyses->callGraph.graph) <= 1) return TZC_OK;
    TZC_TRY(destroyAnalyses(analyses, TZC_PASS_SPOILS_CALL_GRAPH));
    TZC_TRY(tzcNUR_BuildCallGraph(mm, analyses->shader, &analyses->callGraph));
    return tzcNUR_BuildCFG(mm, analyses->shader);
}

// ---- running a pass: what differs between one shader and a program, and what does not

TZC_PASS_WORKER newWorker(TZC_SHADER_PASS_MANAGER* pm, TZC_PASS_PROPERTY* property) {
    return {.compileParam = pm->compileParam,
            .invalidatedAnalyses = &property->invalidatedAnalyses,
            .manager = pm};
}
TZC_PROGRAM_PASS_WORKER newWorker(const TZC_PROGRAM_PASS_MANAGER* pm, TZC_PASS_PROPERTY*) {
    return {.linkParam = pm->linkParam};
}

TZC_ERR prepare(TZC_SHADER_PASS_MANAGER* pm, TZC_PASS_PROPERTY* property, TZC_PASS_WORKER* worker) {
    return tzcPM_PrepareShaderPassResources(pm, property, worker);
}
TZC_ERR prepare(TZC_PROGRAM_PASS_MANAGER* pm, TZC_PASS_PROPERTY* property,
                TZC_PROGRAM_PASS_WORKER* worker) {
    return tzcPM_PrepareProgramPassResources(pm, property, worker);
}

TZC_ERR dropSpoiled(TZC_SHADER_PASS_MANAGER* pm, const TZC_PASS_PROPERTY& property,
                    const TZC_PASS_WORKER&) {
    TZC_ANALYSES* analyses = &pm->analyses;
    return tzcPM_DestroyAnalyses(&analyses, nullptr, 1, property.invalidatedAnalyses);
}
TZC_ERR dropSpoiled(TZC_PROGRAM_PASS_MANAGER* pm, const TZC_PASS_PROPERTY& property,
                    const TZC_PROGRAM_PASS_WORKER& worker) {
    return tzcPM_DestroyAnalyses(pm->stages, worker.invalidatedAnalyses, kStageCount,
                                 property.invalidatedAnalyses);
}

TZC_PASS_MEMORY* memoryOf(TZC_SHADER_PASS_MANAGER* pm) {
    return pm->memory;
}
TZC_PASS_MEMORY* memoryOf(TZC_PROGRAM_PASS_MANAGER* pm) {
    return &pm->memory;
}

template <class Manager, class Worker>
TZC_ERR run(Manager* pm, TZC_ERR (*perform)(Worker*), TZC_GET_PASS_PROP* getPassProp,
            uint32_t (*needRun)(Worker*), uint32_t instance, void* passData) {
    TZC_PASS_PROPERTY property = {};
    getPassProp(&property, passData);
    Worker worker = newWorker(pm, &property);
    worker.dumper = pm->dumper;
    worker.passData = passData;
    worker.options = tzcOPTN_GetPassOptions(pm->options, property.optionKind, instance);
    const bool isOff = worker.options && !worker.options->on;
    if (isOff && !(property.flags & TZC_PASS_ALWAYS_RUNS)) return TZC_OK;

    const bool buildFirst = property.flags & TZC_PASS_BUILD_FIRST;
    if (buildFirst) TZC_TRY(prepare(pm, &property, &worker));
    if (needRun(&worker)) {
        if (!buildFirst) TZC_TRY(prepare(pm, &property, &worker));
        TZC_TRY(perform(&worker));
    }
    TZC_TRY(dropSpoiled(pm, property, worker));
    if (property.memoryKind == TZC_PASS_MEMORY_PRIVATE) tzcPMP_Reset(&memoryOf(pm)->privatePool);
    return TZC_OK;
}

}  // namespace

// ---- running passes

TZC_ERR tzcPM_RunShaderPass(TZC_SHADER_PASS_MANAGER* pm, TZC_PERFORM* perform,
                            TZC_GET_PASS_PROP* getPassProp, TZC_NEED_RUN* needRun,
                            uint32_t instance, void* passData) {
    return run(pm, perform, getPassProp, needRun, instance, passData);
}

PassWatcher* tzc::passWatcher;

TZC_ERR tzc::runPass(TZC_SHADER_PASS_MANAGER* pm, const Pass& pass, uint32_t instance,
                     void* passData) {
    if (passWatcher) passWatcher->before(pass, pm);
    const TZC_ERR err =
        tzcPM_RunShaderPass(pm, pass.perform, pass.getPassProp, pass.needRun, instance, passData);
    if (passWatcher) passWatcher->after(pass, pm, err);
    return err;
}

TZC_ERR tzcPM_RunProgramPass(TZC_PROGRAM_PASS_MANAGER* pm, TZC_PROGRAM_PERFORM* perform,
                             TZC_GET_PASS_PROP* getPassProp, TZC_PROGRAM_NEED_RUN* needRun,
                             uint32_t instance, void* passData) {
    return run(pm, perform, getPassProp, needRun, instance, passData);
}

static TZC_ERR giveAnalyses(TZC_SHADER_PASS_MANAGER* pm, const TZC_PASS_PROPERTY* property,
                            TZC_PASS_WORKER* worker) {
    TZC_ANALYSES* analyses = &pm->analyses;
    if (passWatcher) passWatcher->buildsAnalyses(false);
    const TZC_ERR err = tzcPM_BuildAnalyses(pm->memory, property, &analyses, 1);
    if (passWatcher) passWatcher->buildsAnalyses(true);
    if (err) return err;
    const uint32_t flags = property->flags;
    if (flags & (TZC_PASS_NEEDS_CALL_GRAPH | TZC_PASS_NEEDS_CFG)) {
        worker->callGraph = &analyses->callGraph;
    }
    if (flags & (TZC_PASS_NEEDS_DEF_USE | TZC_PASS_NEEDS_DU_CHAINS | TZC_PASS_NEEDS_WEBS)) {
        worker->duInfo = &analyses->duInfo;
    }
    if (flags & TZC_PASS_NEEDS_LIVENESS) worker->lvInfo = &analyses->lvInfo;
    return TZC_OK;
}

TZC_ERR tzcPM_PrepareShaderPassResources(TZC_SHADER_PASS_MANAGER* pm,
                                         const TZC_PASS_PROPERTY* property,
                                         TZC_PASS_WORKER* worker) {
    TZC_TRY(giveAnalyses(pm, property, worker));
    return takePassMemory(property->memoryKind, pm->memory, kShaderChunkSize, &worker->mm);
}

TZC_ERR tzc::require(TZC_PASS_WORKER* worker, uint32_t needs) {
    TZC_SHADER_PASS_MANAGER* pm = worker->manager;
    TZC_TRY(destroyAnalyses(&pm->analyses, std::exchange(*worker->invalidatedAnalyses, 0)));
    const TZC_PASS_PROPERTY property = {.flags = needs};
    return giveAnalyses(pm, &property, worker);
}

TZC_DU_INFO* tzc::builtChains(const TZC_PASS_WORKER* worker) {
    TZC_DU_INFO* du = worker->manager ? &worker->manager->analyses.duInfo : nullptr;
    return du && isDuValid(du) && du->isUsagesBuilt ? du : nullptr;
}

TZC_ERR tzcPM_PrepareProgramPassResources(TZC_PROGRAM_PASS_MANAGER* pm,
                                          const TZC_PASS_PROPERTY* property,
                                          TZC_PROGRAM_PASS_WORKER* worker) {
    TZC_TRY(tzcPM_BuildAnalyses(&pm->stageMemory, property, pm->stages, kStageCount));
    if (property->flags & kNeedsAny) std::copy_n(pm->stages, kStageCount, worker->stages);
    return takePassMemory(property->memoryKind, &pm->memory, kProgramChunkSize, &worker->mm);
}

TZC_ERR tzcPM_BuildAnalyses(TZC_PASS_MEMORY* memory, const TZC_PASS_PROPERTY* property,
                            TZC_ANALYSES* const* stages, uint32_t count) {
    const uint32_t flags = property->flags;
    TZC_MM* mm = &memory->analysisBuddy.mm;
    for (TZC_ANALYSES* analyses : std::span(stages, count)) {
        if (!analyses) continue;
        bool isChanged = false;
        TZC_TRY(fixSsaForm(analyses->shader, flags & TZC_PASS_SSA, &isChanged));
        if (isChanged) {
            TZC_TRY(destroyAnalyses(analyses, TZC_PASS_SPOILS_DEF_USE | TZC_PASS_SPOILS_DU_CHAINS |
                                                  TZC_PASS_SPOILS_WEBS | TZC_PASS_SPOILS_LIVENESS));
        }
        if (flags & kNeedsAny && !tzcCG_IsBuilt(&analyses->callGraph))
            TZC_TRY(tzcNUR_BuildCallGraph(mm, analyses->shader, &analyses->callGraph));
        if (flags & kNeedsCfg && !tzcNUR_IsCFGBuilt(analyses->shader)) {
            const uint32_t instCount = NUR_Shader_GetTotalInstCount(analyses->shader);
            TZC_TRY(tzcNUR_BuildCFG(mm, analyses->shader));
            // Code that nothing leads to has gone, and chains that outlived the last graph know it.
            if (instCount != NUR_Shader_GetTotalInstCount(analyses->shader)) {
                TZC_TRY(tzcNUR_DestroyDefUsage(&analyses->duInfo));
                TZC_TRY(dropUncalled(mm, analyses));
            }
        }
        if (flags & kNeedsDefUse) TZC_TRY(buildDefUse(analyses, flags));
    }
    return TZC_OK;
}

TZC_ERR tzcPM_DestroyAnalyses(TZC_ANALYSES* const* stages, const uint32_t* stageInvalidations,
                              uint32_t count, uint32_t invalidations) {
    for (uint32_t i = 0; i < count; i++) {
        if (!stages[i]) continue;
        const uint32_t own = stageInvalidations ? stageInvalidations[i] : 0;
        TZC_TRY(destroyAnalyses(stages[i], invalidations | own));
    }
    return TZC_OK;
}

// ---- the manager of one shader

TZC_ERR tzcPM_InitializeShaderPassManager(TZC_SHADER_PASS_MANAGER* pm,
                                          TZC_COMPILE_PARAM* compileParam, TZC_PASS_MEMORY* memory,
                                          TZC_DUMPER* dumper, TZC_OPTIONS* options) {
    NUR_Shader* shader = compileParam->shader;
    *pm = {};
    pm->dumper = dumper;
    pm->options = options;
    pm->compileParam = compileParam;
    pm->analyses.shader = shader;
    pm->memory = memory;
    shader->dumpOptions = &options->dump;
    shader->compileParam = compileParam;
    if (compileParam->skipMiddleLevelCleanups) {
        shader->flags |= NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS;
    }
    return initBuddy(&memory->analysisBuddy, &memory->sharedPool, kShaderChunkSize);
}

TZC_ERR tzcPM_FinalizeShaderPassManager(TZC_SHADER_PASS_MANAGER* pm, uint32_t releaseMemory) {
    if (!pm->compileParam) return TZC_OK;
    NUR_Shader* shader = pm->analyses.shader;
    const TZC_ERR err = destroyAnalyses(&pm->analyses, TZC_PASS_SPOILS_ALL);
    shader->dumpOptions = nullptr;
    shader->compileParam = nullptr;
    if (releaseMemory) finalizeSharedMemory(pm->memory);
    return err;
}

// ---- the manager of a program

TZC_ERR tzcPM_InitializeProgramPassManagerBase(TZC_PROGRAM_PASS_MANAGER* pm, TZC_DUMPER* dumper,
                                               TZC_OPTIONS* options) {
    *pm = {};
    pm->dumper = dumper;
    pm->options = options;
    return initBuddy(&pm->memory.analysisBuddy, &pm->memory.sharedPool, kProgramChunkSize);
}

TZC_ERR tzcPM_InitializeProgramPassManager(TZC_PROGRAM_PASS_MANAGER* pm,
                                           TZC_PROGRAM_LINK_PARAM* linkParam, TZC_DUMPER* dumper,
                                           TZC_OPTIONS* options) {
    const TZC_ERR err = tzcPM_InitializeProgramPassManagerBase(pm, dumper, options);
    pm->linkParam = linkParam;
    return err;
}

TZC_ERR tzcPM_InitializeKernelProgramPassManager(TZC_PROGRAM_PASS_MANAGER* pm,
                                                 TZC_COMPILE_PARAM* compileParam,
                                                 TZC_DUMPER* dumper, TZC_OPTIONS* options) {
    const TZC_ERR err = tzcPM_InitializeProgramPassManagerBase(pm, dumper, options);
    pm->kernelParam = compileParam;
    return err;
}

void tzcPM_SetProgramStageShaders(TZC_PROGRAM_PASS_MANAGER* pm, TZC_ANALYSES* const* stages) {
    std::copy_n(stages, kStageCount, pm->stages);
}

void tzcPM_FinalizeProgramPassManager(TZC_PROGRAM_PASS_MANAGER* pm) {
    tzcPM_FinalizePassMemory(&pm->memory);
    tzcPM_FinalizePassMemory(&pm->stageMemory);
}

void tzcPM_FinalizeKernelProgramPassManager(TZC_PROGRAM_PASS_MANAGER* pm) {
    tzcPM_FinalizeProgramPassManager(pm);
}

// ---- memory

TZC_ERR tzcPM_PreparePassMemory(uint32_t kind, TZC_PASS_MEMORY* memory) {
    switch (kind) {
        case TZC_PASS_MEMORY_ARENA:
        case TZC_PASS_MEMORY_ARENA2:
            if (tzcAMS_IsInitialized(&memory->passArena)) {
                tzcAMS_Reset(&memory->passArena);
                return TZC_OK;
            }
            TZC_TRY(initBuddy(&memory->passBuddy, &memory->sharedPool, kShaderChunkSize));
            return tzcAMS_Initialize(&memory->passArena, &memory->passBuddy, kArenaChunkSize,
                                     kAlignment);
        case TZC_PASS_MEMORY_BUDDY:
            return initBuddy(&memory->passBuddy, &memory->sharedPool, kShaderChunkSize);
        case TZC_PASS_MEMORY_SHARED:
            return initPool(&memory->sharedPool, kShaderChunkSize);
        default:
            return TZC_OK;
    }
}

void tzcPM_InitializePassMemory(TZC_PASS_MEMORY* memory) {
    *memory = {};
}

void tzcPM_FinalizePassMemory(TZC_PASS_MEMORY* memory) {
    finalizeSharedMemory(memory);
    (void)tzcPMP_Finalize(&memory->privatePool);
}
