// Runs passes one at a time, over one shader or over all stages of a program, and holds what they
// share: options, dumper, memory, and the analyses that are still good.
#pragma once

#include "analysis/liveness.h"
#include "pass/pass.h"
#include "support/memory.h"

// The analyses of one shader. Each rests on those before it.
struct TZC_ANALYSES {
    NUR_Shader* shader;
    TZC_CALL_GRAPH callGraph;  // with the control-flow graphs
    TZC_DU_INFO duInfo;        // with the chains and webs
    TZC_LV_INFO lvInfo;
};

// Where passes and analyses get their memory. Each allocator is made when it is first needed.
struct TZC_PASS_MEMORY {
    TZC_PMP privatePool;
    TZC_PMP sharedPool;  // all others lie on this one
    TZC_BMS passBuddy;
    TZC_AMS passArena;  // on passBuddy
    TZC_BMS analysisBuddy;
};

// What both managers begin with.
struct TZC_PASS_MANAGER {
    TZC_DUMPER* dumper;
    TZC_OPTIONS* options;
    uint32_t level;  // the TZC_PASS_LEVEL that the pipeline has reached
};

struct TZC_SHADER_PASS_MANAGER : TZC_PASS_MANAGER {
    TZC_COMPILE_PARAM* compileParam;
    TZC_ANALYSES analyses;
    TZC_PASS_MEMORY* memory;  // not owned; the stages of a program share one
};

struct TZC_PROGRAM_PASS_MANAGER : TZC_PASS_MANAGER {
    TZC_PASS_MEMORY memory;
    TZC_PASS_MEMORY stageMemory;  // for the managers of the stages
    union {
        TZC_PROGRAM_LINK_PARAM* linkParam;
        TZC_COMPILE_PARAM* kernelParam;  // of a kernel, for which no program pass runs
    };
    TZC_ANALYSES* stages[kStageCount];  // in the managers of the stages; null for an absent one
};

struct TZC_PATTERN;

using TZC_GET_PASS_PROP = void(TZC_PASS_PROPERTY* property, void* passData);
using TZC_NEED_RUN = uint32_t(TZC_PASS_WORKER* worker);
using TZC_PERFORM = TZC_ERR(TZC_PASS_WORKER* worker);
using TZC_PROGRAM_NEED_RUN = uint32_t(TZC_PROGRAM_PASS_WORKER* worker);
using TZC_PROGRAM_PERFORM = TZC_ERR(TZC_PROGRAM_PASS_WORKER* worker);

extern "C" {

// ---- running passes. `instance` chooses between the two option records that some passes have. A
// pass that is off or has no work is no error. After one the analyses stay as they are.

TZC_ERR tzcPM_RunShaderPass(TZC_SHADER_PASS_MANAGER* pm, TZC_PERFORM* perform,
                            TZC_GET_PASS_PROP* getPassProp, TZC_NEED_RUN* needRun,
                            uint32_t instance, void* passData);
TZC_ERR tzcPM_RunProgramPass(TZC_PROGRAM_PASS_MANAGER* pm, TZC_PROGRAM_PERFORM* perform,
                             TZC_GET_PASS_PROP* getPassProp, TZC_PROGRAM_NEED_RUN* needRun,
                             uint32_t instance, void* passData);
inline void tzcPM_SetPassLevel(TZC_PASS_MANAGER* pm, uint32_t levelBit) {
    pm->level = levelBit;
}

// ---- the manager of one shader. The request, the memory and the options outlive it; the shader
// points at the last two only meanwhile.

TZC_ERR tzcPM_InitializeShaderPassManager(TZC_SHADER_PASS_MANAGER* pm,
                                          TZC_COMPILE_PARAM* compileParam, TZC_PASS_MEMORY* memory,
                                          TZC_DUMPER* dumper, TZC_OPTIONS* options);
// With releaseMemory only the private pool is left of the pass memory.
TZC_ERR tzcPM_FinalizeShaderPassManager(TZC_SHADER_PASS_MANAGER* pm, uint32_t releaseMemory);

// ---- the manager of a program

TZC_ERR tzcPM_InitializeProgramPassManager(TZC_PROGRAM_PASS_MANAGER* pm,
                                           TZC_PROGRAM_LINK_PARAM* linkParam, TZC_DUMPER* dumper,
                                           TZC_OPTIONS* options);
TZC_ERR tzcPM_InitializeKernelProgramPassManager(TZC_PROGRAM_PASS_MANAGER* pm,
                                                 TZC_COMPILE_PARAM* compileParam,
                                                 TZC_DUMPER* dumper, TZC_OPTIONS* options);
// What the two above have in common; nobody else calls it.
TZC_ERR tzcPM_InitializeProgramPassManagerBase(TZC_PROGRAM_PASS_MANAGER* pm, TZC_DUMPER* dumper,
                                               TZC_OPTIONS* options);
// The analyses of kStageCount managers, null for an absent stage.
void tzcPM_SetProgramStageShaders(TZC_PROGRAM_PASS_MANAGER* pm, TZC_ANALYSES* const* stages);
// To come after the managers of the stages.
void tzcPM_FinalizeProgramPassManager(TZC_PROGRAM_PASS_MANAGER* pm);
void tzcPM_FinalizeKernelProgramPassManager(TZC_PROGRAM_PASS_MANAGER* pm);

// ---- memory

void tzcPM_InitializePassMemory(TZC_PASS_MEMORY* memory);
void tzcPM_FinalizePassMemory(TZC_PASS_MEMORY* memory);

// ---- the steps of a run

// Gives the worker the analyses and the memory that the pass asks for.
TZC_ERR tzcPM_PrepareShaderPassResources(TZC_SHADER_PASS_MANAGER* pm,
                                         const TZC_PASS_PROPERTY* property,
                                         TZC_PASS_WORKER* worker);
TZC_ERR tzcPM_PrepareProgramPassResources(TZC_PROGRAM_PASS_MANAGER* pm,
                                          const TZC_PASS_PROPERTY* property,
                                          TZC_PROGRAM_PASS_WORKER* worker);
// Brings the shaders into the form that the pass works on, then builds what is missing. Null stages
// are passed over.
TZC_ERR tzcPM_BuildAnalyses(TZC_PASS_MEMORY* memory, const TZC_PASS_PROPERTY* property,
                            TZC_ANALYSES* const* stages, uint32_t count);
// Makes the allocator of the memory kind, all but the private pool.
TZC_ERR tzcPM_PreparePassMemory(uint32_t kind, TZC_PASS_MEMORY* memory);
// `invalidations` (TZC_PASS_INVALIDATION) hold for every stage, stageInvalidations, which may be
// null, each for its own.
TZC_ERR tzcPM_DestroyAnalyses(TZC_ANALYSES* const* stages, const uint32_t* stageInvalidations,
                              uint32_t count, uint32_t invalidations);

}  // extern "C"

namespace tzc {

// The three functions of a pass: runPass(pm, TZC_PASS(TZC_DCE), 1).
struct Pass {
    const char* name;
    TZC_PERFORM* perform;
    TZC_GET_PASS_PROP* getPassProp;
    TZC_NEED_RUN* needRun;
};
#define TZC_PASS(pass) (tzc::Pass{#pass, pass##_Perform, pass##_GetPassProp, pass##_NeedRun})

TZC_ERR runPass(TZC_SHADER_PASS_MANAGER* pm, const Pass& pass, uint32_t instance = 0,
                void* passData = nullptr);

// Sees the passes that runPass runs. Tests check the shader between them, benchmarks take the time
// and count what fires.
class PassWatcher {
  public:
    virtual void before(const Pass&, TZC_SHADER_PASS_MANAGER*) {}
    virtual void buildsAnalyses(bool /*isDone*/) {}
    // A lowering pass has taken this one of a list of patterns.
    virtual void matches(const TZC_PATTERN& /*pattern*/, const TZC_PATTERN* /*list*/,
                         size_t /*length*/) {}
    virtual void after(const Pass&, TZC_SHADER_PASS_MANAGER*, TZC_ERR) {}

  protected:
    ~PassWatcher() = default;
};
// Of the whole process; null in a driver.
extern PassWatcher* passWatcher;

}  // namespace tzc
