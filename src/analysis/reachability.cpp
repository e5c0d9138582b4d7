// Which block of a shader can run after which: found as a data-flow problem, and kept as a bit for
// each pair of blocks.
#include "analysis/reachability.h"

#include <algorithm>

#include "analysis/bit_rows.h"
#include "analysis/call_graph.h"
#include "analysis/cfg.h"
#include "support/memory.h"
#include "support/try.h"

using namespace tzc;

namespace {

// Finds the blocks that can run before each block, and from those the blocks that can run after
// it. Each block puts its own global id into the flow, the solver carries these bits along edges
// and through calls, and the in set it settles on becomes the block's reaching set. Transposing
// that bit matrix gives the reachable sets, and the sets by local id are cut out of the global
// ones. The call graph's hasReachRelation tells whether the result stands: building the
// control-flow graphs clears it, and needReachRelation then builds the relation again.
constexpr TZC_DFA_CALLBACKS kCallbacks = {
    _tzcBBREACH_GenKill, _tzcBBREACH_InitBlock,    _tzcBBREACH_Transfer,
    _tzcBBREACH_Combine, _tzcBBREACH_CallTransfer, _tzcBBREACH_FuncCombine,
};

// Global sets are sized by the shader's next block id, local ones by the next node id of their own
// function's graph. A failure part way leaves earlier blocks with sets, which the next
// _tzcNUR_FinalizeBBReachRelation finalizes.
TZC_ERR initSets(const TZC_CALL_GRAPH* callGraph) {
    for (TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) {
        TZC_CFG* cfg = &node->cfg;
        for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
            TZC_TRY(_tzcBB_InitializeReachSets(&block->globalReach, &cfg->pool.mm,
                                               callGraph->nextBlockId));
            TZC_TRY(_tzcBB_InitializeReachSets(&block->localReach, &cfg->pool.mm,
                                               tzcDG_GetNextNodeId(&cfg->graph)));
        }
    }
    return TZC_OK;
}

template <class Visit>
void forEachBlock(const TZC_CALL_GRAPH* callGraph, Visit visit) {
    for (TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) {
        for (TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) visit(block);
    }
}

// Blocks have a number in their function and one in the shader, both in the order in which they
// were made. So the two numbers differ by the same in whole runs of blocks.
void fillLocalSets(const TZC_CFG* cfg) {
    struct Run {
        uint32_t localId;
        uint32_t globalId;
        uint32_t count;
    };
    const auto copyRun = [&](const Run& run) {
        for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
            const TZC_BB_REACH_SETS& global = block->globalReach;
            TZC_BB_REACH_SETS& local = block->localReach;
            copyBits(&local.reaching, run.localId, global.reaching, run.globalId, run.count);
            copyBits(&local.reachable, run.localId, global.reachable, run.globalId, run.count);
        }
    };
    Run run = {};
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        // A run ends where the distance between the two numbers changes. With local ids 0, 1, 2, 3
        // and global ids 4, 5, 6, 9, the last block has 9 - 4 = 5 against 3 - 0 = 3, so the run
        // {0, 4, 3} is copied and a new one starts at {3, 9}. The first block comes here with a
        // count of 0 and so copies an empty run.
        if (!run.count || block->globalId - run.globalId != block->node.id - run.localId) {
            copyRun(run);
            run = {.localId = block->node.id, .globalId = block->globalId};
        }
        // Counted from the ids and not by adding one, so that a run also spans ids whose block is
        // gone.
        run.count = block->node.id - run.localId + 1;
    }
    // The last run is still open when the loop ends.
    copyRun(run);
}

TZC_ERR fillSets(const TZC_BV_DFA* dfa) {
    const TZC_CALL_GRAPH* callGraph = dfa->dfa.callGraph;
    const uint32_t blockCount = dfa->dfa.flowSize;
    // The words of each block's sets, by global id: of those that reach it, then of those it
    // reaches.
    auto** rows =
        allocArray<uint32_t*>(dfa->dfa.scratchMM, std::max<uint64_t>(uint64_t{blockCount} * 2, 1));
    if (!rows) return TZC_ERR_OUT_OF_MEMORY;
    forEachBlock(callGraph, [&](TZC_BASIC_BLOCK* block) {
        // The in set belongs to the solver, which is finalized right after this function, so the
        // result has to be in the blocks by then.
        tzcBV_Copy(&block->globalReach.reaching, &flowOf(dfa, block)->in);
        rows[block->globalId] = block->globalReach.reaching.words;
        rows[blockCount + block->globalId] = block->globalReach.reachable.words;
    });
    // Bit b in row a of the first half says that b reaches a, which is also to say that a is
    // reachable from b. If block 2 has bit 5 in its reaching set, block 5 gets bit 2 in its
    // reachable set. The local sets are cut from both halves and have to wait for this.
    transpose(rows, rows + blockCount, blockCount);
    tzcMM_Free(dfa->dfa.scratchMM, rows);
    for (TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) fillLocalSets(&node->cfg);
    // No pass reads the copies.
    forEachBlock(callGraph, [](TZC_BASIC_BLOCK* block) {
        for (TZC_BB_REACH_SETS* sets : {&block->globalReach, &block->localReach}) {
            tzcBV_Copy(&sets->reachableCopy, &sets->reachable);
            tzcBV_Copy(&sets->reachingCopy, &sets->reaching);
        }
    });
    return TZC_OK;
}

}  // namespace

// ---- the graphs of a shader

TZC_ERR tzcNUR_BuildCFG(TZC_MM* analysisMM, NUR_Shader* shader) {
    TZC_ERR err = TZC_OK;
    for (NUR_Function* function : functionsOf(shader)) {
        if ((err = tzcCFG_Build(analysisMM, function))) break;
    }
    // The relation described the blocks of the graphs before, and the new blocks have no sets yet.
    if (TZC_CALL_GRAPH* callGraph = callGraphOf(shader)) callGraph->hasReachRelation = 0;
    // Graphs that were already built go too, so a failure leaves no half of the shader with
    // graphs. The error returned is still that of the build.
    if (err) (void)tzcNUR_DestroyCFG(shader);
    return err;
}

TZC_ERR tzcNUR_DestroyCFG(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        TZC_TRY(tzcCFG_Destroy(function));
    }
    // Sets over all blocks of the shader must not grow from one build to the next.
    TZC_CALL_GRAPH* callGraph = callGraphOf(shader);
    // Ids start over only when no block is left in the table, or a new block could get the id of a
    // living one.
    if (callGraph && !callGraph->blockTable.entryCount) callGraph->nextBlockId = 0;
    return TZC_OK;
}

TZC_ERR tzcNUR_ResetBBDfsOrders(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        TZC_TRY(tzcCFG_ResetBBDfsOrders(function));
    }
    return TZC_OK;
}

// ---- the relation

TZC_ERR tzcNUR_BuildBBReachRelation(NUR_Shader* shader) {
    // A shader without functions needs no call graph and leaves the flag unset.
    if (tzcBILST_IsEmpty(&shader->functions)) return TZC_OK;
    TZC_CALL_GRAPH* callGraph = callGraphOf(shader);
    if (!callGraph) return TZC_ERR_NO_CALL_GRAPH_NODE;
    (void)_tzcNUR_FinalizeBBReachRelation(shader);

    TZC_BV_DFA dfa{};
    TZC_TRY(tzcBVDFA_Initialize(&dfa, callGraph, TZC_DFA_BLOCK_REACH, callGraph->nextBlockId,
                                callGraph->analysisMM, &kCallbacks));
    TZC_ERR err = tzcBVDFA_SolveForward(callGraph, &dfa, /*interprocedural=*/1);
    // The blocks get their sets only once the problem is solved, and fillSets needs them in place.
    if (!err) err = initSets(callGraph);
    if (!err) err = fillSets(&dfa);
    tzcBVDFA_Finalize(&dfa);
    // Set last, so that a failure in any step leaves the relation marked as not built.
    callGraph->hasReachRelation = !err;
    return err;
}

TZC_ERR tzc::needReachRelation(TZC_CALL_GRAPH* callGraph) {
    return callGraph->hasReachRelation ? TZC_OK : tzcNUR_BuildBBReachRelation(callGraph->shader);
}

TZC_ERR _tzcNUR_FinalizeBBReachRelation(NUR_Shader* shader) {
    TZC_CALL_GRAPH* callGraph = callGraphOf(shader);
    if (!callGraph) return TZC_OK;
    callGraph->hasReachRelation = 0;
    for (TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) {
        for (TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) {
            _tzcBB_FinalizeReachSets(&block->localReach);
            _tzcBB_FinalizeReachSets(&block->globalReach);
        }
    }
    return TZC_OK;
}

TZC_ERR _tzcBB_InitializeReachSets(TZC_BB_REACH_SETS* sets, TZC_MM* mm, uint32_t bits) {
    for (TZC_BIT_VECTOR* set :
         {&sets->reaching, &sets->reachable, &sets->reachableCopy, &sets->reachingCopy}) {
        TZC_TRY(tzcBV_Initialize(set, mm, static_cast<int32_t>(bits)));
    }
    return TZC_OK;
}

void _tzcBB_FinalizeReachSets(TZC_BB_REACH_SETS* sets) {
    for (TZC_BIT_VECTOR* set :
         {&sets->reaching, &sets->reachable, &sets->reachableCopy, &sets->reachingCopy}) {
        tzcBV_Finalize(set);
    }
}

// ---- the relation as a data-flow problem

uint32_t _tzcBBREACH_GenKill(TZC_BV_DFA*, TZC_BB_FLOW* flow) {
    // Nothing is put into kill: a block that has run before stays one that has.
    return !tzcBV_TestAndSetBit(&flow->gen, static_cast<int32_t>(flow->block->globalId));
}

uint32_t _tzcBBREACH_InitBlock(TZC_BV_DFA*, TZC_BB_FLOW*) {
    // No set is seeded, not even that of the main function's entry block, since a block's own id
    // comes in through gen.
    return 0;
}

uint32_t _tzcBBREACH_Transfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return transferForward(dfa, flow);
}

uint32_t _tzcBBREACH_Combine(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return combineForward(dfa, flow);
}

uint32_t _tzcBBREACH_CallTransfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    // Adding is enough here, as sets in this problem only grow. _tzcRD_CallTransfer has to replace
    // instead, because a callee can kill definitions.
    return tzcBV_OrAssign(&flow->out, &flowOf(dfa, calleeNode(flow->block))->out);
}

// The calling block comes before the callee as well.
uint32_t _tzcBBREACH_FuncCombine(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow) {
    uint32_t changed = 0;
    forEachCallOf(flow->node, [&](const NUR_Inst* call) {
        if (!call->inBlock) return;
        const TZC_BB_FLOW* caller = flowOf(dfa, call->block);
        // Both unions must take place, which is why the results are joined with |= and not with a
        // || that could skip the second.
        changed |= tzcBV_OrAssign(&flow->in, &caller->in);
        changed |= tzcBV_OrAssign(&flow->in, &caller->gen);
    });
    return changed;
}
