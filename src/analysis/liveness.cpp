/*
 * Finds which definitions may still be read, by a backward data-flow pass with one bit for each
 * definition. tzcNUR_BuildLiveness() sets up the pool and hands the solver the callbacks defined
 * here. Within a block, moveBack() turns instructions into sets with the help of the def-use
 * chains, which must therefore exist first. Between functions, a call block takes its live-in set
 * from the callee, and the callee takes its live-out set from its callers.
 */
#include "analysis/liveness.h"

#include "analysis/cfg.h"
#include "analysis/def_use_internal.h"
#include "support/memory.h"

using namespace tzc;

// The solver passes only the inner TZC_BV_DFA. The cast back holds because `flow` is the first
// member, so `dfa` must lie in a TZC_LV_INFO.
static const TZC_DU_INFO* duOf(TZC_BV_DFA* dfa) {
    static_assert(offsetof(TZC_LV_INFO, flow) == 0);
    return reinterpret_cast<TZC_LV_INFO*>(dfa)->du;
}

extern "C" {
uint32_t _tzcLV_GenKill(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcLV_InitBlock(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcLV_Transfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcLV_Combine(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcLV_CallTransfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcLV_FuncCombine(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow);
void _tzcLV_MarkUsageDefs(const TZC_DU_INFO* du, TZC_BIT_VECTOR* live, NUR_Inst* inst,
                          const NUR_Operand* operand, uint32_t isIndex);
}

// ---- what an instruction reads

// The array operand of the LDARR that alone gives the usage its value; null when there is none.
static const NUR_Operand* loadedArray(const TZC_DU_INFO* du, const TZC_DU_USAGE* usage,
                                      NUR_Inst** outLoad) {
    NUR_Inst* load = nullptr;
    for (const uint32_t index : defIndexesOf(usage)) {
        NUR_Inst* inst = defAt(du, index)->inst;
        // Several definitions may come from one load, but a second instruction means that the
        // value has no single array to be read from again.
        if (load && inst != load) return nullptr;
        load = inst;
    }
    if (!isRealInst(load) || load->opcode != NUR_OP_LDARR) return nullptr;
    *outLoad = load;
    return load->src[0];
}

static void markOutputs(const TZC_DU_INFO* du, TZC_BIT_VECTOR* live, const NUR_Inst* inst) {
    for (const uint32_t reg : arrayOf<uint32_t>(du->outputRegs)) {
        const uint32_t index = findUsage(du, inst, outputOperand(reg), 0);
        if (index == NUR_NONE) continue;
        for (const uint32_t def : defIndexesOf(usageAt(du, index))) tzcBV_SetBit(live, def);
    }
}

// The register allocator may read a loaded element from its array again wherever it is used, so the
// array lives as long as the element. An array can itself be loaded, even, around a loop, from what
// was loaded from it.
void _tzcLV_MarkUsageDefs(const TZC_DU_INFO* du, TZC_BIT_VECTOR* live, NUR_Inst* inst,
                          const NUR_Operand* operand, uint32_t isIndex) {
    uint32_t index = findUsage(du, inst, operand, isIndex);
    uint32_t marked = index;  // an earlier usage on the way
    // Follows array after array, moving the mark after steps 1, 2, 4, 8 and so on, so that a loop
    // of any length meets it. If u0 leads to u1, u1 to u2 and u2 back to u1, the mark is u2 after
    // step 1 and u1 after step 2; step 4 comes to u1 and returns.
    for (uint32_t steps = 0, limit = 1; index != NUR_NONE; ++steps) {
        const TZC_DU_USAGE* usage = usageAt(du, index);
        for (const uint32_t def : defIndexesOf(usage)) tzcBV_SetBit(live, def);
        if (!du->hasArrayLoads) return;
        NUR_Inst* load;
        const NUR_Operand* array = loadedArray(du, usage, &load);
        if (!array) return;
        index = findUsage(du, load, array, 0);
        if (index == marked) return;
        if (steps == limit) {
            marked = index;
            limit *= 2;
        }
    }
}

static void markReads(const TZC_DU_INFO* du, TZC_BIT_VECTOR* live, NUR_Inst* inst) {
    NUR_SrcOperandIterator sources;
    NUR_SrcOperandIterator_Init(inst, &sources);
    while (const NUR_Operand* operand = NUR_SrcOperandIterator_Next(&sources)) {
        if (operand->kind == NUR_OPND_IMMEDIATE || operand->kind == NUR_OPND_CONST) continue;
        _tzcLV_MarkUsageDefs(du, live, inst, operand, 0);
    }
    if (isEmit(inst)) markOutputs(du, live, inst);
}

// ---- the problem

// Moves a set from behind the last instruction to before the first one; `killed`, which may be
// null, collects what they overwrite.
static void moveBack(const TZC_DU_INFO* du, TZC_BIT_VECTOR* live, TZC_BIT_VECTOR* killed,
                     const NUR_Inst* first, NUR_Inst* last) {
    if (!first) return;
    for (NUR_Inst* inst = last; inst != first->prev; inst = inst->prev) {
        // Only a write that surely replaces the whole register ends earlier definitions. One
        // through a range, to one half or not killing may leave the old value readable.
        const DefRange range = defRangeOf(inst);
        if (range && !range.isRange && range.halfMask == kBothHalves &&
            tzcDU_IsKillingDef(du, inst, range.first, 1)) {
            forEachRegChannel(range.first, knownRegs(du, range.first, range.count),
                              range.channelMask, [&](uint32_t reg, uint32_t channel) {
                                  killRegChannel(du, live, killed, reg, channel);
                              });
        }
        // After the kill, as the walk goes backward: an instruction that reads the register it
        // writes needs the earlier definition live before it.
        markReads(du, live, inst);
    }
}

uint32_t _tzcLV_GenKill(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    moveBack(duOf(dfa), &flow->gen, &flow->kill, flow->block->first, flow->block->last);
    return 1;
}

uint32_t _tzcLV_InitBlock(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    // Outputs are read when the main function ends. The ends of other functions get their sets
    // from the callers in _tzcLV_FuncCombine().
    if (flow->block != exitBlock(&mainNode(dfa->dfa.callGraph)->cfg)) return 0;
    markOutputs(duOf(dfa), &flow->out, OUTPUT_USAGE_INST);
    return 1;
}

uint32_t _tzcLV_Transfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return transferBackward(dfa, flow);
}

uint32_t _tzcLV_Combine(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return combineBackward(dfa, flow);
}

// Instructions may have joined the CALL in its block since that was made. What those behind it read
// is live in the callee.

uint32_t _tzcLV_CallTransfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    const NUR_Inst* call = callOf(flow->block);
    const TZC_FUNC_FLOW* callee = flowOf(dfa, calleeNode(call));
    if (!callee) return 0;
    tzcBV_Copy(&flow->in, &callee->in);
    if (call != flow->block->first) {
        moveBack(duOf(dfa), &flow->in, nullptr, flow->block->first, call->prev);
    }
    return 1;
}

uint32_t _tzcLV_FuncCombine(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow) {
    TZC_BIT_VECTOR* out = &dfa->scratchSet;
    tzcBV_ClearAll(out);
    if (flow->node == mainNode(dfa->dfa.callGraph)) tzcBV_Copy(out, &flow->out);
    forEachCallOf(flow->node, [&](const NUR_Inst* call) {
        const TZC_BB_FLOW* caller = call->inBlock ? flowOf(dfa, call->block) : nullptr;
        if (!caller) return;
        tzcBV_OrAssign(out, &caller->out);
        // Adds reads without taking kills away, so the set may hold too much but misses no read
        // behind the call.
        for (NUR_Inst* inst = call->block->last; inst != call; inst = inst->prev) {
            markReads(duOf(dfa), out, inst);
        }
    });
    return replaceSet(&flow->out, out);
}

TZC_ERR tzcNUR_BuildLiveness(TZC_CALL_GRAPH* callGraph, TZC_LV_INFO* lv, TZC_DU_INFO* du) {
    constexpr TZC_DFA_CALLBACKS kCallbacks = {_tzcLV_GenKill,      _tzcLV_InitBlock,
                                              _tzcLV_Transfer,     _tzcLV_Combine,
                                              _tzcLV_CallTransfer, _tzcLV_FuncCombine};
    // Reads the valid flag, so `lv` must be zeroed or hold an earlier result.
    tzcNUR_DestroyLiveness(lv);
    *lv = {.du = du};
    const uint32_t count = defCount(du);
    // Four bytes for each definition, held between 4096 and 16777216: 100 definitions give 400 and
    // so 4096, 10000 give 40000. In 64 bits the product cannot wrap before the clamp.
    const uint64_t chunkSize = std::clamp<uint64_t>(uint64_t{count} * 4, 1 << 12, 1 << 24);
    TZC_ERR err =
        tzcPMP_Intialize(&lv->pool, nullptr, static_cast<uint32_t>(chunkSize), 8, TZC_PMP_POOLED);
    if (err) return err;
    err = tzcBVDFA_Initialize(&lv->flow, callGraph, TZC_DFA_LIVENESS, count, &lv->pool.mm,
                              &kCallbacks);
    if (!err) {
        err = tzcBVDFA_SolveBackward(callGraph, &lv->flow, 1);
        if (err) tzcBVDFA_Finalize(&lv->flow);
    }
    if (err) {
        tzcPMP_Finalize(&lv->pool);
        *lv = {};
        return err;
    }
    // Set last, as tzcNUR_DestroyLiveness() frees only what is marked valid; the failures above
    // clean up for themselves.
    tzcDFA_SetValid(&lv->flow.dfa, 1);
    return TZC_OK;
}

TZC_ERR tzcNUR_DestroyLiveness(TZC_LV_INFO* lv) {
    if (!tzcDFA_IsValid(&lv->flow.dfa)) return TZC_OK;
    // Before the pool, from which the flow got its memory. The def-use info is not freed here.
    tzcBVDFA_Finalize(&lv->flow);
    tzcPMP_Finalize(&lv->pool);
    *lv = {};
    return TZC_OK;
}
