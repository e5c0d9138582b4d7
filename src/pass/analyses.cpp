// Which analyses of a shader are built for a pass, and which go when it has spoiled them.
#include "analysis/call_graph.h"
#include "analysis/cfg.h"
#include "analysis/out_of_ssa.h"
#include "analysis/reachability.h"
#include "pass/pass_manager.h"
#include "support/try.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Each analysis rests on those to its left:
//
//     call graph <- CFG <- def-use <- chains <- webs
//                                            <- liveness

// The flags of passes for which an analysis is built: because they ask for it, or for another that
// rests on it.
constexpr uint32_t kNeedsLiveness = TZC_PASS_NEEDS_LIVENESS;
constexpr uint32_t kNeedsWebs = TZC_PASS_NEEDS_WEBS;
constexpr uint32_t kNeedsChains = TZC_PASS_NEEDS_DU_CHAINS | kNeedsWebs | kNeedsLiveness;
constexpr uint32_t kNeedsDefUse = TZC_PASS_NEEDS_DEF_USE | kNeedsChains;
constexpr uint32_t kNeedsCfg = TZC_PASS_NEEDS_CFG | kNeedsDefUse;
constexpr uint32_t kNeedsCallGraph = TZC_PASS_NEEDS_CALL_GRAPH | kNeedsCfg;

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
        TZC_TRY(tzcNUR_BuildDefUsage(callGraph, du, (flags & kNeedsChains) != 0, /*buildWebs=*/0));
    if (flags & kNeedsChains && !du->isUsagesBuilt)
        TZC_TRY(tzcNUR_BuildDefUsageChains(callGraph, du, 0));
    if (flags & kNeedsWebs && !du->isWebsBuilt) TZC_TRY(tzcNUR_BuildWebs(callGraph, du, 0));
    if (flags & kNeedsLiveness && !tzcDFA_IsValid(&analyses->lvInfo.flow.dfa))
        TZC_TRY(tzcNUR_BuildLiveness(callGraph, &analyses->lvInfo, du));
    return TZC_OK;
}

TZC_ERR destroyAnalyses(TZC_ANALYSES* analyses, uint32_t invalidations) {
    // Those that a pass keeps have a bit each, in the same order as those that it spoils.
    static_assert(TZC_PASS_KEEPS_LIVENESS / TZC_PASS_KEEPS_CALL_GRAPH == TZC_PASS_SPOILS_LIVENESS);
    const uint32_t kept = invalidations / TZC_PASS_KEEPS_CALL_GRAPH;
    const uint32_t spoiled = invalidations & ~kept & TZC_PASS_SPOILS_ALL;
    const bool spoilsBlocks = invalidations & TZC_PASS_SPOILS_BLOCKS;  // the chains outlive them

    // Each analysis goes with any that it rests on.
    const bool callGraphGoes = spoiled & TZC_PASS_SPOILS_CALL_GRAPH;
    const bool cfgGoes = callGraphGoes || spoiled & TZC_PASS_SPOILS_CFG;
    const bool defUseGoes = cfgGoes || spoiled & TZC_PASS_SPOILS_DEF_USE;
    const bool chainsGo = defUseGoes || spoiled & TZC_PASS_SPOILS_DU_CHAINS;
    const bool websGo = chainsGo || spoiled & TZC_PASS_SPOILS_WEBS;
    const bool livenessGoes = chainsGo || spoilsBlocks || spoiled & TZC_PASS_SPOILS_LIVENESS;

    TZC_DU_INFO* du = &analyses->duInfo;
    if (livenessGoes) TZC_TRY(tzcNUR_DestroyLiveness(&analyses->lvInfo));
    if (defUseGoes) {
        TZC_TRY(tzcNUR_DestroyDefUsage(du));
    } else if (chainsGo) {
        TZC_TRY(tzcNUR_DestroyDefUsageChains(du));
    } else if (websGo) {
        TZC_TRY(tzcNUR_DestroyWebs(du));
    }
    if (cfgGoes || spoilsBlocks) {
        tzcDU_DropReachingSets(du);
        TZC_TRY(tzcNUR_DestroyCFG(analyses->shader));
    }
    return callGraphGoes ? tzcNUR_DestroyCallGraph(&analyses->callGraph) : TZC_OK;
}

// Functions that only deleted code called leave the shader when the call graph is built anew.
TZC_ERR dropUncalled(TZC_MM* mm, TZC_ANALYSES* analyses) {
    if (tzcDG_GetNodeCount(&analyses->callGraph.graph) <= 1) return TZC_OK;
    TZC_TRY(destroyAnalyses(analyses, TZC_PASS_SPOILS_CALL_GRAPH));
    TZC_TRY(tzcNUR_BuildCallGraph(mm, analyses->shader, &analyses->callGraph));
    return tzcNUR_BuildCFG(mm, analyses->shader);
}

}  // namespace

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
        if (flags & kNeedsCallGraph && !tzcCG_IsBuilt(&analyses->callGraph))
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
