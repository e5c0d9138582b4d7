/*
 * Drives a pass through its three functions: ask for its properties, look up its options, build
 * analyses and take memory, perform, then drop what it spoiled. One template does this for shaders
 * and programs alike, and small overloads chosen by manager and worker type supply what differs.
 * Analyses live in the manager of a shader, so a pass finds what earlier ones left valid; a
 * program manager only points at those of its stages. Allocators are stacked, arena on buddy on
 * shared pool, made bottom up on demand and torn down top down. A manager must be initialised
 * before passes run, and stage managers finalised before the program manager that holds their
 * memory.
 */
#include "pass/pass_manager.h"

#include <algorithm>
#include <utility>

#include "support/try.h"

using namespace tzc;

namespace {

constexpr uint32_t kShaderChunkSize = 1024;
constexpr uint32_t kProgramChunkSize = 512;
constexpr uint32_t kArenaChunkSize = 1024;
constexpr uint32_t kAlignment = 8;

// These bits add up to 0x7e. Left out are 0x1, 0x80 and 0x100, which ask for no analysis: a
// program pass that sets only TZC_PASS_SSA finds its worker's stages null.
constexpr uint32_t kNeedsAnalyses = TZC_PASS_NEEDS_CALL_GRAPH | TZC_PASS_NEEDS_CFG |
                                    TZC_PASS_NEEDS_DEF_USE | TZC_PASS_NEEDS_DU_CHAINS |
                                    TZC_PASS_NEEDS_WEBS | TZC_PASS_NEEDS_LIVENESS;

// ---- memory

TZC_ERR initPool(TZC_PMP* pool, uint32_t chunkSize) {
    // A pool that stands keeps the chunk size it was first given; the one passed here is then
    // ignored.
    if (tzcPMP_IsInitialized(pool)) return TZC_OK;
    return tzcPMP_Intialize(pool, nullptr, chunkSize, kAlignment, TZC_PMP_POOLED);
}

// A buddy that stands vouches for its pool, which is not looked at again. This holds because
// finalizeSharedMemory() takes down the buddies before the pool.
TZC_ERR initBuddy(TZC_BMS* buddy, TZC_PMP* pool, uint32_t chunkSize) {
    if (tzcBMS_IsInitialized(buddy)) return TZC_OK;
    TZC_TRY(initPool(pool, chunkSize));
    return tzcBMS_Initialize(buddy, pool);
}

// Top down: the arena lies on passBuddy, and both buddies lie on the shared pool. In another order
// an allocator would hand its blocks back to one that is already gone. The private pool is not
// touched.
void finalizeSharedMemory(TZC_PASS_MEMORY* memory) {
    tzcAMS_Finalize(&memory->passArena);
    tzcBMS_Finalize(&memory->passBuddy, /*releaseBigBlocks=*/0);
    tzcBMS_Finalize(&memory->analysisBuddy, /*releaseBigBlocks=*/0);
    (void)tzcPMP_Finalize(&memory->sharedPool);
}

// The manager that the pass works with; pass.h says how long each kind lives. The private pool is
// made here, for each pass, and all else by tzcPM_PreparePassMemory(). What a failed pass left in
// the private pool goes first.
TZC_ERR takePassMemory(uint32_t kind, TZC_PASS_MEMORY* memory, uint32_t chunkSize, TZC_MM** outMM) {
    // Only the private pool is made with chunkSize. For TZC_PASS_MEMORY_NONE outMM is not written,
    // so the worker keeps the null it got from newWorker().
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

// ---- running a pass: what differs between one shader and a program, and what does not

TZC_PASS_WORKER newWorker(TZC_SHADER_PASS_MANAGER* pm, TZC_PASS_PROPERTY* property) {
    // The worker points at the mask inside the property, so what the pass reports while it runs
    // lands in the same word that dropSpoiled() reads afterwards. Fields not named here start as
    // null.
    return {.compileParam = pm->compileParam,
            .invalidatedAnalyses = &property->invalidatedAnalyses,
            .manager = pm};
}
// A program pass has a mask for each stage in its worker, all zero at first, so the property is
// not needed here.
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

TZC_ERR destroyAnalyses(TZC_SHADER_PASS_MANAGER* pm, uint32_t invalidations) {
    TZC_ANALYSES* analyses = &pm->analyses;
    return tzcPM_DestroyAnalyses(&analyses, /*stageInvalidations=*/nullptr, 1, invalidations);
}

TZC_ERR dropSpoiled(TZC_SHADER_PASS_MANAGER* pm, const TZC_PASS_PROPERTY& property,
                    const TZC_PASS_WORKER&) {
    return destroyAnalyses(pm, property.invalidatedAnalyses);
}
TZC_ERR dropSpoiled(TZC_PROGRAM_PASS_MANAGER* pm, const TZC_PASS_PROPERTY& property,
                    const TZC_PROGRAM_PASS_WORKER& worker) {
    // Each stage loses the union of both masks: with 0x4 in the property and 0x2 for one stage,
    // that stage is treated as 0x6 and the others as 0x4.
    return tzcPM_DestroyAnalyses(pm->stages, worker.invalidatedAnalyses, kStageCount,
                                 property.invalidatedAnalyses);
}

TZC_PASS_MEMORY* memoryOf(TZC_SHADER_PASS_MANAGER* pm) {
    return pm->memory;
}
TZC_PASS_MEMORY* memoryOf(TZC_PROGRAM_PASS_MANAGER* pm) {
    return &pm->memory;
}

// Worker is deduced from the pass's functions and must fit the manager, since it selects the
// overloads above.
template <class Manager, class Worker>
TZC_ERR run(Manager* pm, TZC_ERR (*perform)(Worker*), TZC_GET_PASS_PROP* getPassProp,
            uint32_t (*needRun)(Worker*), uint32_t instance, void* passData) {
    // Zeroed first, because passes add their bits with |= and may leave fields unset.
    TZC_PASS_PROPERTY property = {};
    getPassProp(&property, passData);
    Worker worker = newWorker(pm, &property);
    worker.dumper = pm->dumper;
    worker.passData = passData;
    worker.options = tzcOPTN_GetPassOptions(pm->options, property.optionKind, instance);
    // A pass without an option record cannot be switched off. One that is off and may be skipped
    // returns before anything is built or dropped, so its declared invalidations do not count.
    const bool isOff = worker.options && !worker.options->on;
    if (isOff && !(property.flags & TZC_PASS_ALWAYS_RUNS)) return TZC_OK;

    const bool buildFirst = property.flags & TZC_PASS_BUILD_FIRST;
    // Without TZC_PASS_BUILD_FIRST, needRun sees null analyses and null memory, and nothing is
    // built for a pass that then declines.
    if (buildFirst) TZC_TRY(prepare(pm, &property, &worker));
    if (needRun(&worker)) {
        if (!buildFirst) TZC_TRY(prepare(pm, &property, &worker));
        TZC_TRY(perform(&worker));
    }
    // Reached also when needRun said no, but not after an error: then the analyses and the private
    // pool stay as the pass left them.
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

// The watcher's after() comes for failed and for switched-off passes too. A pass started directly
// through tzcPM_RunShaderPass() gets neither before() nor after(), though building its analyses is
// still announced.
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
    // Checked only now, so that the watcher gets its closing call even when building fails.
    if (err) return err;
    const uint32_t flags = property->flags;
    // Pointers are set only for what was asked for by name. With flags of 0x40 the worker gets
    // lvInfo alone, even if other analyses had to be built beneath it.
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
    // The mask is emptied as it is read, or the end of the run would drop the analyses built here.
    // Say it holds 0x4 and def-use is needed: def-use is dropped and rebuilt, the mask is 0, and
    // the new one survives the pass. Changes made after this call must therefore be reported
    // again. The pass's memory is left alone.
    TZC_TRY(destroyAnalyses(pm, std::exchange(*worker->invalidatedAnalyses, 0)));
    const TZC_PASS_PROPERTY property = {.flags = needs};
    return giveAnalyses(pm, &property, worker);
}

TZC_DU_INFO* tzc::builtChains(const TZC_PASS_WORKER* worker) {
    // Looks in the manager and not at worker->duInfo, which is null when the pass did not ask for
    // chains.
    TZC_DU_INFO* du = worker->manager ? &worker->manager->analyses.duInfo : nullptr;
    return du && isDuValid(du) && du->isUsagesBuilt ? du : nullptr;
}

TZC_ERR tzcPM_PrepareProgramPassResources(TZC_PROGRAM_PASS_MANAGER* pm,
                                          const TZC_PASS_PROPERTY* property,
                                          TZC_PROGRAM_PASS_WORKER* worker) {
    // Analyses go into the stages' memory, while the pass itself works in the program's own memory
    // below.
    TZC_TRY(tzcPM_BuildAnalyses(&pm->stageMemory, property, pm->stages, kStageCount));
    if (property->flags & kNeedsAnalyses) std::copy_n(pm->stages, kStageCount, worker->stages);
    return takePassMemory(property->memoryKind, &pm->memory, kProgramChunkSize, &worker->mm);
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
    // A zeroed manager that was never initialised has nothing to undo.
    if (!pm->compileParam) return TZC_OK;
    NUR_Shader* shader = pm->analyses.shader;
    // The analyses go while their memory still stands. An error is held back so that the shader
    // still loses its borrowed pointers and the memory is still released.
    const TZC_ERR err = destroyAnalyses(pm, TZC_PASS_SPOILS_ALL);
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
    // This fixes the shared pool's chunk size at 512. When tzcPM_PreparePassMemory() later asks
    // for 1024, initPool() finds the pool standing and changes nothing.
    return initBuddy(&pm->memory.analysisBuddy, &pm->memory.sharedPool, kProgramChunkSize);
}

TZC_ERR tzcPM_InitializeProgramPassManager(TZC_PROGRAM_PASS_MANAGER* pm,
                                           TZC_PROGRAM_LINK_PARAM* linkParam, TZC_DUMPER* dumper,
                                           TZC_OPTIONS* options) {
    const TZC_ERR err = tzcPM_InitializeProgramPassManagerBase(pm, dumper, options);
    // Must follow the base call, which zeroes the whole manager.
    pm->linkParam = linkParam;
    return err;
}

TZC_ERR tzcPM_InitializeKernelProgramPassManager(TZC_PROGRAM_PASS_MANAGER* pm,
                                                 TZC_COMPILE_PARAM* compileParam,
                                                 TZC_DUMPER* dumper, TZC_OPTIONS* options) {
    const TZC_ERR err = tzcPM_InitializeProgramPassManagerBase(pm, dumper, options);
    // Shares its storage with linkParam, which newWorker() would read for a program pass.
    pm->kernelParam = compileParam;
    return err;
}

void tzcPM_SetProgramStageShaders(TZC_PROGRAM_PASS_MANAGER* pm, TZC_ANALYSES* const* stages) {
    // Copies pointers only, always kStageCount of them, so the stage managers must stay where they
    // are while program passes run.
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
                // Both arena kinds come here, so whatever an earlier pass kept in the arena is
                // gone, whichever of the two it had asked for.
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
