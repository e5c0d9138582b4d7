// Which definitions reach each block, as a data-flow problem over all functions.
#include <algorithm>
#include <bit>

#include "analysis/cfg.h"
#include "analysis/def_use_internal.h"
#include "support/memory.h"

using namespace tzc;

// Computes, for each block, the set of definitions that may still hold when it starts, with one
// bit for each definition index. Single instructions are handled by transferInst, which
// _tzcRD_GenKill runs over a block in order to sum it up as a gen and a kill set. The solver then
// moves sets along the edges, while the call callbacks lead a caller's definitions into the callee
// and the callee's back behind the CALL. The result stays in the reachingDefs member of the
// def-use information, through which the callbacks also find the definitions.
static TZC_DU_INFO* duOf(TZC_BV_DFA* dfa) {
    // The cast back from the member to its owner holds only while the member comes first.
    static_assert(offsetof(TZC_DU_INFO, reachingDefs) == 0);
    return reinterpret_cast<TZC_DU_INFO*>(dfa);
}

// ---- one instruction

namespace tzc {

// Gives the highest set index in [start, end), or -1. For start 3 and end 40 it begins in word 1,
// where the mask shifted by 31 - 7 = 24 keeps indices 32 to 39. If those are clear it goes on to
// word 0, where the mask drops indices 0 to 2. The early return also keeps end - 1 from wrapping
// at 0.
int32_t findLastBit(const TZC_BIT_VECTOR& set, uint32_t start, uint32_t end) {
    if (start == end) return -1;
    // Bit 0 is the highest one of word 0.
    uint32_t word = (end - 1) / 32;
    uint32_t bits = set.words[word] & ~uint32_t{0} << (31 - (end - 1) % 32);
    while (!bits && word > start / 32) bits = set.words[--word];
    if (word == start / 32) bits &= ~uint32_t{0} >> start % 32;
    return bits ? static_cast<int32_t>(word * 32 + 31 - std::countr_zero(bits)) : -1;
}

// An emit kills output definitions first, so that what the same instruction defines survives. A
// range never kills: older definitions of its registers stay beside the new ones. The killed set
// may be null.
void transferInst(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed,
                  NUR_Inst* inst) {
    if (isEmit(inst)) _tzcDU_KillOutputDefs(du, set, killed);
    const DefRange range = defRangeOf(inst);
    if (!range) return;
    const bool kill = !range.isRange && tzcDU_IsKillingDef(du, inst, range.first, 1);
    _tzcDU_TransferInstDefs(du, set, killed, inst, range, kill);
}

// Definitions known at build time lie side by side by channel: with builtDefs of 10 and 13 for
// this channel and the next, indices 10 to 12 go in one step.
void killRegChannel(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed,
                    uint32_t reg, uint32_t channel) {
    const TZC_DU_REG& defs = regsOf(du)[reg];
    const auto start = static_cast<int32_t>(defs.builtDefs[channel]);
    const auto count = static_cast<int32_t>(defs.builtDefs[channel + 1]) - start;
    if (count) {
        tzcBV_ClearInRange(set, start, count);
        if (killed) tzcBV_SetInRange(killed, start, count);
    }
    uint32_t index = defs.newestDef;
    // Definitions added later have indices from builtDefCount up and are found through the
    // register's list. The walk stops at the first older one, as the range above covers those.
    while (index != NUR_NONE && index >= du->builtDefCount) {
        const TZC_DU_DEF* def = defAt(du, index);
        if (def->channel == channel) {
            tzcBV_ClearBit(set, index);
            if (killed) tzcBV_SetBit(killed, index);
        }
        index = def->nextOfReg;
    }
}

}  // namespace tzc

// Instructions write both halves of a channel. Where one should write a half, the earlier value
// counts as still there.
void _tzcDU_TransferInstDefs(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed,
                             const NUR_Inst* inst, const DefRange& range, uint32_t kill) {
    kill &= range.halfMask == kBothHalves;
    // Killing clears the instruction's own bit as well, so that bit must be set afterwards. It may
    // then stand in both sets, and whoever applies them has to take away killed before adding set.
    // A channel with no definition recorded for this instruction kills nothing.
    forEachRegChannel(range.first, range.count, range.channelMask,
                      [&](uint32_t reg, uint32_t channel) {
                          const uint32_t index = findDef(du, inst, reg, channel);
                          if (index == NUR_NONE) return;
                          if (kill) killRegChannel(du, set, killed, reg, channel);
                          tzcBV_SetBit(set, index);
                      });
}

void _tzcDU_KillOutputDefs(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed) {
    for (const uint32_t reg : arrayOf<uint32_t>(du->outputRegs)) {
        const auto defs = defsOfReg(du, reg);
        for (auto def = defs.begin(); def != defs.end(); ++def) {
            if (!((*def)->flags & TZC_DEF_OUTPUT)) continue;
            tzcBV_ClearBit(set, def.index());
            if (killed) tzcBV_SetBit(killed, def.index());
        }
    }
}

// ---- the problem

uint32_t _tzcRD_GenKill(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    // Order matters: if definition 4 and then 7 write the same channel and both kill, gen ends
    // with 7 alone, and kill holds 4 too.
    for (NUR_Inst* inst : instsOf(flow->block)) {
        transferInst(duOf(dfa), &flow->gen, &flow->kill, inst);
    }
    return 1;
}

// Values from outside are there when the shader starts. An output that the shader writes itself is
// none of them.
uint32_t _tzcRD_InitBlock(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    if (flow->block != entryBlock(&mainNode(dfa->dfa.callGraph)->cfg)) return 0;
    const TZC_DU_INFO* du = duOf(dfa);
    for (uint32_t index = 0; index < defCount(du); ++index) {
        if (isPseudoInst(defAt(du, index)->inst)) tzcBV_SetBit(&flow->in, index);
    }
    return 1;
}

uint32_t _tzcRD_Transfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return transferForward(dfa, flow);
}

uint32_t _tzcRD_Combine(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return combineForward(dfa, flow);
}

// Instructions may have joined the CALL in its block since that was made. What they write reaches
// the callee and what follows, even if one of the two overwrites it.

uint32_t _tzcRD_CallTransfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    const TZC_FUNC_FLOW* callee = flowOf(dfa, calleeNode(flow->block));
    // Without a flow for the callee, the block's out set stays as it was.
    if (!callee) return 0;
    // The callee's result replaces the set, so definitions killed in the callee do not get past
    // the CALL.
    if (flow->block->instCount == 1) return replaceSet(&flow->out, &callee->out);
    tzcBV_Or(&dfa->scratchSet, &callee->out, &flow->gen);
    return replaceSet(&flow->out, &dfa->scratchSet);
}

uint32_t _tzcRD_FuncCombine(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow) {
    // Built afresh in the scratch set, so that a definition which no longer comes from any caller
    // drops out.
    TZC_BIT_VECTOR* in = &dfa->scratchSet;
    tzcBV_ClearAll(in);
    // What main starts with comes from no CALL and would be lost in the replacement.
    if (flow->node == mainNode(dfa->dfa.callGraph)) tzcBV_Copy(in, &flow->in);
    forEachCallOf(flow->node, [&](const NUR_Inst* call) {
        const TZC_BB_FLOW* caller = call->inBlock ? flowOf(dfa, call->block) : nullptr;
        if (!caller) return;
        tzcBV_OrAssign(in, &caller->in);
        if (call->block->instCount > 1) tzcBV_OrAssign(in, &caller->gen);
    });
    return replaceSet(&flow->in, in);
}

// The definitions must be numbered before this, since their count sets the size of the sets.
// Nothing is finalized here, even when solving fails: the problem stays with du.
TZC_ERR _tzcDU_BuildReachingDefs(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du) {
    constexpr TZC_DFA_CALLBACKS kCallbacks = {_tzcRD_GenKill,      _tzcRD_InitBlock,
                                              _tzcRD_Transfer,     _tzcRD_Combine,
                                              _tzcRD_CallTransfer, _tzcRD_FuncCombine};
    const TZC_ERR err = tzcBVDFA_Initialize(&du->reachingDefs, callGraph, TZC_DFA_REACHING_DEFS,
                                            defCount(du), &du->pool.mm, &kCallbacks);
    return err ? err : tzcBVDFA_SolveForward(callGraph, &du->reachingDefs, 1);
}
