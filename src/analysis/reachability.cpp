#include "analysis/reachability.h"

#include <algorithm>
#include <bit>

#include "analysis/call_graph.h"
#include "analysis/cfg.h"
#include "support/memory.h"

using namespace tzc;

namespace {

constexpr TZC_DFA_CALLBACKS kCallbacks = {
    _tzcBBREACH_GenKill, _tzcBBREACH_InitBlock,    _tzcBBREACH_Transfer,
    _tzcBBREACH_Combine, _tzcBBREACH_CallTransfer, _tzcBBREACH_FuncCombine,
};

TZC_ERR initSets(const TZC_CALL_GRAPH* callGraph) {
    for (TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) {
        TZC_CFG* cfg = &node->cfg;
        for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
            TZC_ERR err = _tzcBB_InitializeReachSets(&block->globalReach, &cfg->pool.mm,
                                                     callGraph->nextBlockId);
            if (!err) {
                err = _tzcBB_InitializeReachSets(&block->localReach, &cfg->pool.mm,
                                                 tzcDG_GetNextNodeId(&cfg->graph));
            }
            if (err) return err;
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

// What a pair of blocks needs of the first one. There are as many pairs as the square of the
// shader's length, so this is kept close together.
struct Row {
    uint32_t* global;  // words of the reachable sets
    uint32_t* local;
    const TZC_CFG* cfg;
    uint32_t nodeId;
};

void setBit(uint32_t* words, uint32_t bit) {
    words[bit / 32] |= tzcBV_BitMask(bit);
}

TZC_ERR fillSets(TZC_BV_DFA* dfa) {
    const TZC_CALL_GRAPH* callGraph = dfa->dfa.callGraph;
    auto* rows = allocArray<Row>(dfa->dfa.scratchMM, std::max(dfa->dfa.flowSize, 1u));
    if (!rows) return TZC_ERR_OUT_OF_MEMORY;
    forEachBlock(callGraph, [rows](const TZC_BASIC_BLOCK* block) {
        rows[block->globalId] = {block->globalReach.reachable.words,
                                 block->localReach.reachable.words, block->cfg, block->node.id};
    });
    forEachBlock(callGraph, [rows, dfa](TZC_BASIC_BLOCK* to) {
        const TZC_BIT_VECTOR& reaching = to->globalReach.reaching;
        tzcBV_Copy(&to->globalReach.reaching, &flowOf(dfa, to)->in);
        for (uint32_t word = 0; word * 32 < reaching.bitCount; ++word) {
            for (uint32_t bits = reaching.words[word]; bits; bits &= bits - 1) {
                const Row& from = rows[word * 32 + 31 - std::countr_zero(bits)];
                setBit(from.global, to->globalId);
                if (from.cfg != to->cfg) continue;
                setBit(from.local, to->node.id);
                setBit(to->localReach.reaching.words, from.nodeId);
            }
        }
    });
    forEachBlock(callGraph, [](TZC_BASIC_BLOCK* block) {
        for (TZC_BB_REACH_SETS* sets : {&block->globalReach, &block->localReach}) {
            tzcBV_Copy(&sets->reachableCopy, &sets->reachable);
            tzcBV_Copy(&sets->reachingCopy, &sets->reaching);
        }
    });
    tzcMM_Free(dfa->dfa.scratchMM, rows);
    return TZC_OK;
}

}  // namespace

// ---- the graphs of a shader

TZC_ERR tzcNUR_BuildCFG(TZC_MM* analysisMM, NUR_Shader* shader) {
    TZC_ERR err = TZC_OK;
    for (NUR_Function* function : functionsOf(shader)) {
        if ((err = tzcCFG_Build(analysisMM, function))) break;
    }
    if (!err) err = tzcNUR_BuildBBReachRelation(shader);
    if (err) tzcNUR_DestroyCFG(shader);
    return err;
}

TZC_ERR tzcNUR_DestroyCFG(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        if (TZC_ERR err = tzcCFG_Destroy(function)) return err;
    }
    // Sets over all blocks of the shader must not grow from one build to the next.
    TZC_CALL_GRAPH* callGraph = callGraphOf(shader);
    if (callGraph && !callGraph->blockTable.entryCount) callGraph->nextBlockId = 0;
    return TZC_OK;
}

TZC_ERR tzcNUR_ResetBBDfsOrders(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        if (TZC_ERR err = tzcCFG_ResetBBDfsOrders(function)) return err;
    }
    return TZC_OK;
}

// ---- the relation

TZC_ERR tzcNUR_BuildBBReachRelation(NUR_Shader* shader) {
    if (tzcBILST_IsEmpty(&shader->functions)) return TZC_OK;
    TZC_CALL_GRAPH* callGraph = callGraphOf(shader);
    if (!callGraph) return TZC_ERR_NO_CALL_GRAPH_NODE;
    _tzcNUR_FinalizeBBReachRelation(shader);

    TZC_BV_DFA dfa{};
    TZC_ERR err = tzcBVDFA_Initialize(&dfa, callGraph, TZC_DFA_BLOCK_REACH, callGraph->nextBlockId,
                                      callGraph->analysisMM, &kCallbacks);
    if (err) return err;
    err = tzcBVDFA_SolveForward(callGraph, &dfa, 1);
    if (!err) err = initSets(callGraph);
    if (!err) err = fillSets(&dfa);
    tzcBVDFA_Finalize(&dfa);
    return err;
}

TZC_ERR _tzcNUR_FinalizeBBReachRelation(NUR_Shader* shader) {
    const TZC_CALL_GRAPH* callGraph = callGraphOf(shader);
    if (!callGraph) return TZC_OK;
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
        if (TZC_ERR err = tzcBV_Initialize(set, mm, static_cast<int32_t>(bits))) return err;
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
    return !tzcBV_TestAndSetBit(&flow->gen, static_cast<int32_t>(flow->block->globalId));
}

uint32_t _tzcBBREACH_InitBlock(TZC_BV_DFA*, TZC_BB_FLOW*) {
    return 0;
}

uint32_t _tzcBBREACH_Transfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return transferForward(dfa, flow);
}

uint32_t _tzcBBREACH_Combine(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return combineForward(dfa, flow);
}

uint32_t _tzcBBREACH_CallTransfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return tzcBV_OrAssign(&flow->out, &flowOf(dfa, calleeNode(flow->block))->out);
}

// The calling block comes before the callee as well.
uint32_t _tzcBBREACH_FuncCombine(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow) {
    uint32_t changed = 0;
    forEachCallOf(flow->node, [&](const NUR_Inst* call) {
        if (!call->inBlock) return;
        const TZC_BB_FLOW* caller = flowOf(dfa, call->block);
        changed |= tzcBV_OrAssign(&flow->in, &caller->in);
        changed |= tzcBV_OrAssign(&flow->in, &caller->gen);
    });
    return changed;
}
