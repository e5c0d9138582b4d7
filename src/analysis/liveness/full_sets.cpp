// Liveness as a plain data-flow problem, for those who want to see every set. It does not pair
// returns with calls, and so may find more than the register allocator is told.
//
// The solver goes backwards (data_flow.h). Where main calls f, in a block m1 in front of m2, it has
//
//     at the end of m1      what is live at the start of m2
//     at the end of f       the same of all calls of f             _tzcLV_FuncCombine
//     at the start of f     that, moved back through f
//     at the start of m1    that, moved back to m1's start         _tzcLV_CallTransfer
#include "analysis/cfg.h"
#include "analysis/liveness.h"
#include "analysis/liveness/reads.h"

using namespace tzc;

static const TZC_DU_INFO* duOf(TZC_BV_DFA* dfa) {
    static_assert(offsetof(TZC_LV_INFO, flow) == 0);
    return reinterpret_cast<TZC_LV_INFO*>(dfa)->du;
}

static auto markIn(TZC_BIT_VECTOR* live) {
    return [live](uint32_t def) { tzcBV_SetBit(live, def); };
}

// Moves a set from behind the last instruction to before the first one; `killed`, which may be
// null, collects what they overwrite.
static void moveBack(const TZC_DU_INFO* du, TZC_BIT_VECTOR* live, TZC_BIT_VECTOR* killed,
                     const NUR_Inst* first, NUR_Inst* last) {
    if (!first) return;
    for (NUR_Inst* inst = last; inst != first->prev; inst = inst->prev) {
        const DefRange range = defRangeOf(inst);
        if (range && overwrites(du, inst, range)) {
            forEachRegChannel(range.first, knownRegs(du, range.first, range.count),
                              range.channelMask, [&](uint32_t reg, uint32_t channel) {
                                  killRegChannel(du, live, killed, reg, channel);
                              });
        }
        forEachDefKeptAlive(du, inst, markIn(live));
    }
}

extern "C" uint32_t _tzcLV_GenKill(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    moveBack(duOf(dfa), &flow->gen, &flow->kill, flow->block->first, flow->block->last);
    return 1;
}

extern "C" uint32_t _tzcLV_InitBlock(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    if (flow->block != exitBlock(&mainNode(dfa->dfa.callGraph)->cfg)) return 0;
    forEachOutputTaken(duOf(dfa), OUTPUT_USAGE_INST, markIn(&flow->out));
    return 1;
}

extern "C" uint32_t _tzcLV_Transfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return transferBackward(dfa, flow);
}

extern "C" uint32_t _tzcLV_Combine(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return combineBackward(dfa, flow);
}

// For a block with a CALL, this replaces what _tzcLV_Transfer() has just computed. The block ended
// in its CALL when it was made, but passes may have added instructions on either side. Those in
// front of the CALL are passed here. What those behind it read is live in the callee:
// _tzcLV_FuncCombine() adds that.
extern "C" uint32_t _tzcLV_CallTransfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    const NUR_Inst* call = callOf(flow->block);
    tzcBV_Copy(&flow->in, &flowOf(dfa, calleeNode(call))->in);
    if (call != flow->block->first) {
        moveBack(duOf(dfa), &flow->in, /*killed=*/nullptr, flow->block->first, call->prev);
    }
    return 1;
}

extern "C" uint32_t _tzcLV_FuncCombine(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow) {
    TZC_BIT_VECTOR* out = &dfa->scratchSet;
    tzcBV_ClearAll(out);
    if (flow->node == mainNode(dfa->dfa.callGraph)) tzcBV_Copy(out, &flow->out);
    forEachCallOf(flow->node, [&](const NUR_Inst* call) {
        const TZC_BB_FLOW* caller = call->inBlock ? flowOf(dfa, call->block) : nullptr;
        if (!caller) return;  // the call came after the analysis
        tzcBV_OrAssign(out, &caller->out);
        // Nothing is killed: what other callers need is in the set as well.
        for (NUR_Inst* inst = call->block->last; inst != call; inst = inst->prev) {
            forEachDefKeptAlive(duOf(dfa), inst, markIn(out));
        }
    });
    return replaceSet(&flow->out, out);
}

TZC_ERR tzc::solveLivenessSets(TZC_LV_INFO* lv) {
    constexpr TZC_DFA_CALLBACKS kCallbacks = {_tzcLV_GenKill,      _tzcLV_InitBlock,
                                              _tzcLV_Transfer,     _tzcLV_Combine,
                                              _tzcLV_CallTransfer, _tzcLV_FuncCombine};
    return addSets(&lv->flow, defCount(lv->du), &kCallbacks, tzcBVDFA_SolveBackward);
}
