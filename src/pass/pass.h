// What a pass is: it declares what it needs, says whether it has work, and does it. The pass
// manager builds the analyses it asks for, keeps them for the passes after it, and throws away
// those that it spoils.
//
//     void TZC_LCSE_GetPassProp(TZC_PASS_PROPERTY* property, void* passData) {
//         property->flags |= TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DEF_USE;
//         property->invalidatedAnalyses |= TZC_PASS_SPOILS_DEF_USE;
//         property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
//         property->levelMask |= TZC_PASS_LEVEL_MIDDLE;
//         property->optionKind = TZC_OPTION_LCSE;
//     }
//     uint32_t TZC_LCSE_NeedRun(TZC_PASS_WORKER*) { return 1; }
//     TZC_ERR TZC_LCSE_Perform(TZC_PASS_WORKER* worker) { ... }
#pragma once

#include "nur/dump/trace.h"
#include "pass/options.h"
#include "support/try.h"
#include "tzc/dumper.h"
#include "tzc/link.h"
#include "tzc/memory.h"

struct TZC_ANALYSES;
struct TZC_CALL_GRAPH;
struct TZC_DU_INFO;
struct TZC_LV_INFO;

// What a pass asks for. An analysis brings along those that it rests on; a pass that asks for none
// but liveness finds only liveness in its worker.
enum TZC_PASS_FLAG : uint32_t {
    TZC_PASS_BUILD_FIRST = 0x1,  // NeedRun reads the analyses too
    TZC_PASS_NEEDS_CALL_GRAPH = 0x2,
    TZC_PASS_NEEDS_CFG = 0x4,
    TZC_PASS_NEEDS_DEF_USE = 0x8,  // definitions and which of them reach where
    TZC_PASS_NEEDS_DU_CHAINS = 0x10,
    TZC_PASS_NEEDS_WEBS = 0x20,
    TZC_PASS_NEEDS_LIVENESS = 0x40,
    TZC_PASS_SSA = 0x80,  // works on code in SSA form
    // The chip needs it: switched off, it only leaves out what it does besides.
    TZC_PASS_ALWAYS_RUNS = 0x100,
};

// What no longer holds after the pass, also when NeedRun said no. What rests on a spoiled analysis
// goes with it. A pass may add bits while it runs; see report().
enum TZC_PASS_INVALIDATION : uint32_t {
    TZC_PASS_SPOILS_CALL_GRAPH = 0x1,  // functions or calls came or went
    TZC_PASS_SPOILS_CFG = 0x2,         // blocks or edges did
    TZC_PASS_SPOILS_DEF_USE = 0x4,     // instructions or operands changed without upkeep
    TZC_PASS_SPOILS_DU_CHAINS = 0x8,
    TZC_PASS_SPOILS_WEBS = 0x10,
    TZC_PASS_SPOILS_LIVENESS = 0x20,
    TZC_PASS_SPOILS_ALL = 0x3f,

    // Each takes back the bit of its own analysis, but not what another bit drags along.
    TZC_PASS_KEEPS_CALL_GRAPH = 0x40,
    TZC_PASS_KEEPS_CFG = 0x80,
    TZC_PASS_KEEPS_DEF_USE = 0x100,
    TZC_PASS_KEEPS_DU_CHAINS = 0x200,
    TZC_PASS_KEEPS_WEBS = 0x400,
    TZC_PASS_KEEPS_LIVENESS = 0x800,

    // Blocks or edges came or went, but whatever is read still comes from the same definitions, and
    // those of deleted instructions were taken out: the chains outlive the graph.
    TZC_PASS_SPOILS_BLOCKS = 0x1000,
};

enum TZC_PASS_MEMORY_KIND : uint32_t {
    TZC_PASS_MEMORY_NONE = 0,
    TZC_PASS_MEMORY_ARENA = 1,    // emptied before the next pass that asks for it
    TZC_PASS_MEMORY_PRIVATE = 2,  // a pool that ends with the pass
    TZC_PASS_MEMORY_SHARED = 3,   // a pool that lives as long as the manager
    TZC_PASS_MEMORY_BUDDY = 4,    // on the shared pool
    TZC_PASS_MEMORY_ARENA2 = 5,   // the same arena
};

// The stretches of the pipeline. The pipeline's order holds every pass to its mask.
enum TZC_PASS_LEVEL : uint32_t {
    TZC_PASS_LEVEL_FIRST = 0x1,  // the code as the front end has made it
    TZC_PASS_LEVEL_HIGH = 0x2,
    TZC_PASS_LEVEL_MIDDLE = 0x4,
    TZC_PASS_LEVEL_LOW = 0x8,
    TZC_PASS_LEVEL_MACHINE = 0x10,
    TZC_PASS_LEVEL_CODEGEN = 0x20,
    TZC_PASS_LEVEL_LAST = 0x40,  // after the code is generated
};

struct TZC_PASS_PROPERTY {
    uint32_t flags;                // TZC_PASS_FLAG
    uint32_t invalidatedAnalyses;  // TZC_PASS_INVALIDATION
    uint32_t memoryKind;           // TZC_PASS_MEMORY_KIND
    uint32_t levelMask;            // TZC_PASS_LEVEL
    uint32_t optionKind;           // TZC_OPTION_KIND; 0: no option, always runs
};

// What a pass over one shader gets to work with.
struct TZC_PASS_WORKER {
    TZC_DUMPER* dumper;
    TZC_PASS_OPTIONS* options;  // of the property's kind, or null
    void* passData;             // from whoever runs the pass, or null
    TZC_MM* mm;                 // of the property's kind, or null
    TZC_COMPILE_PARAM* compileParam;
    TZC_CALL_GRAPH* callGraph;  // null unless it or the CFG was asked for
    TZC_DU_INFO* duInfo;        // null unless it, the chains or the webs were
    TZC_LV_INFO* lvInfo;        // null unless it was
    uint32_t* invalidatedAnalyses;
    struct TZC_SHADER_PASS_MANAGER* manager;
};

inline constexpr uint32_t kStageCount = TZC_PEP_STAGE_COUNT;

// What a pass over all stages of a program gets.
struct TZC_PROGRAM_PASS_WORKER {
    TZC_DUMPER* dumper;
    TZC_PASS_OPTIONS* options;
    void* passData;
    TZC_MM* mm;
    TZC_PROGRAM_LINK_PARAM* linkParam;
    TZC_ANALYSES* stages[kStageCount];          // null without a shader, or when none was asked for
    uint32_t invalidatedAnalyses[kStageCount];  // of each stage, besides the property's
};

// Declares the three functions of a pass.
#define TZC_DECLARE_PASS(pass)                                                       \
    extern "C" void pass##_GetPassProp(TZC_PASS_PROPERTY* property, void* passData); \
    extern "C" uint32_t pass##_NeedRun(TZC_PASS_WORKER* worker);                     \
    extern "C" TZC_ERR pass##_Perform(TZC_PASS_WORKER* worker)
#define TZC_DECLARE_PROGRAM_PASS(pass)                                               \
    extern "C" void pass##_GetPassProp(TZC_PASS_PROPERTY* property, void* passData); \
    extern "C" uint32_t pass##_NeedRun(TZC_PROGRAM_PASS_WORKER* worker);             \
    extern "C" TZC_ERR pass##_Perform(TZC_PROGRAM_PASS_WORKER* worker)

namespace tzc {

inline NUR_Shader* shaderOf(const TZC_PASS_WORKER* worker) {
    return worker->compileParam->shader;
}
inline TZC_HW_CONFIG* hwConfigOf(const TZC_PASS_WORKER* worker) {
    return worker->compileParam->systemContext->hwConfig;
}

// The pass's own record, such as optionsOf<TZC_LCSE_OPTIONS>(worker).
template <class Options, class Worker>
Options* optionsOf(const Worker* worker) {
    return static_cast<Options*>(worker->options);
}

// What the pass changed, or did not change after all: TZC_PASS_SPOILS_* and TZC_PASS_KEEPS_*.
inline void report(TZC_PASS_WORKER* worker, uint32_t invalidations) {
    *worker->invalidatedAnalyses |= invalidations;
}

// For a pass that finds out as it goes which analyses it needs (TZC_PASS_NEEDS_*), or that needs
// them anew: all that its property and its reports so far call spoiled is dropped first, and
// then counts as good until the next report.
TZC_ERR require(TZC_PASS_WORKER* worker, uint32_t needs);

// For a pass that needs no chains, but can keep those up that are there; else null.
TZC_DU_INFO* builtChains(const TZC_PASS_WORKER* worker);

}  // namespace tzc
