// Which definitions reach each block, as a data-flow problem over all functions. The chains come
// by a cheaper road, reach_finder.h; these sets are for those who want to see them. They do not
// pair returns with calls, and so may hold more.
//
// Where main calls f, in a block m1 in front of m2, the solver (data_flow.h) has
//
//     at the start of f     what reaches any call of f             _tzcRD_FuncCombine
//     at the end of f       that, moved on through f
//     at the end of m1      the same, moved on to m1's end         _tzcRD_CallTransfer
//     at the start of m2    the same, and what comes by other ways
#include <algorithm>

#include "analysis/cfg.h"
#include "analysis/def_use/internal.h"
#include "support/memory.h"

using namespace tzc;

static TZC_DU_INFO* duOf(TZC_BV_DFA* dfa) {
    static_assert(offsetof(TZC_DU_INFO, reachingDefs) == 0);
    return reinterpret_cast<TZC_DU_INFO*>(dfa);
}

// ---- one instruction
//
// `killed`, which may be null, collects what the instruction takes out of the set.

// Takes the elements from `start` up to, not including, `end` out of the set. The first element of
// a word is its highest bit.
static void killRun(TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed, uint32_t start, uint32_t end) {
    if (start == end) return;
    const uint32_t first = start / 32;
    const uint32_t last = (end - 1) / 32;
    const uint32_t firstMask = ~uint32_t{0} >> start % 32;
    const uint32_t lastMask = ~uint32_t{0} << (31 - (end - 1) % 32);
    const auto write = [=](uint32_t* words, bool isIn) {
        const auto writeMasked = [=](uint32_t word, uint32_t mask) {
            words[word] = isIn ? words[word] | mask : words[word] & ~mask;
        };
        if (first == last) return writeMasked(first, firstMask & lastMask);
        writeMasked(first, firstMask);
        std::fill(words + first + 1, words + last, isIn ? ~uint32_t{0} : 0);
        writeMasked(last, lastMask);
    };
    write(set->words, false);
    if (killed) write(killed->words, true);
}

// The definitions of a channel that the build has found have numbers in a row, and go at once.
// Those that passes have added since got the next free numbers. They come first in the register's
// list, which is followed until it leads to one of the build.
void tzc::killRegChannel(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed,
                         uint32_t reg, uint32_t channel) {
    const TZC_DU_REG& defs = regsOf(du)[reg];
    killRun(set, killed, defs.builtDefs[channel], defs.builtDefs[channel + 1]);
    uint32_t index = defs.newestDef;
    while (index != NUR_NONE && index >= du->builtDefCount) {
        const TZC_DU_DEF* def = defAt(du, index);
        if (def->channel == channel) {
            tzcBV_ClearBit(set, index);
            if (killed) tzcBV_SetBit(killed, index);
        }
        index = def->nextOfReg;
    }
}

// Puts the instruction's definitions into the set. With `kill` all others of the register channels
// leave it.
extern "C" void _tzcDU_TransferInstDefs(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set,
                                        TZC_BIT_VECTOR* killed, const NUR_Inst* inst,
                                        const DefRange& range, uint32_t kill) {
    forEachRegChannel(range.first, range.count, range.channelMask,
                      [&](uint32_t reg, uint32_t channel) {
                          const uint32_t index = findDef(du, inst, reg, channel);
                          if (index == NUR_NONE) return;
                          if (kill) killRegChannel(du, set, killed, reg, channel);
                          tzcBV_SetBit(set, index);
                      });
}

extern "C" void _tzcDU_KillOutputDefs(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set,
                                      TZC_BIT_VECTOR* killed) {
    for (const uint32_t reg : arrayOf<uint32_t>(du->outputRegs)) {
        const auto defs = defsOfReg(du, reg);
        for (auto def = defs.begin(); def != defs.end(); ++def) {
            if (!((*def)->flags & TZC_DEF_OUTPUT)) continue;
            tzcBV_ClearBit(set, def.index());
            if (killed) tzcBV_SetBit(killed, def.index());
        }
    }
}

static void transferInst(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed,
                         NUR_Inst* inst) {
    if (isEmit(inst)) _tzcDU_KillOutputDefs(du, set, killed);  // it leaves them undefined
    const DefRange range = defRangeOf(inst);
    if (range) _tzcDU_TransferInstDefs(du, set, killed, inst, range, overwrites(du, inst, range));
}

// ---- the problem: data_flow.h says when the solver calls each of these

extern "C" uint32_t _tzcRD_GenKill(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    for (NUR_Inst* inst : instsOf(flow->block)) {
        transferInst(duOf(dfa), &flow->gen, &flow->kill, inst);
    }
    return 1;
}

// Values from outside are there when the shader starts.
extern "C" uint32_t _tzcRD_InitBlock(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    if (flow->block != entryBlock(&mainNode(dfa->dfa.callGraph)->cfg)) return 0;
    const TZC_DU_INFO* du = duOf(dfa);
    for (uint32_t index = 0; index < defCount(du); ++index) {
        if (isPseudoInst(defAt(du, index)->inst)) tzcBV_SetBit(&flow->in, index);
    }
    return 1;
}

extern "C" uint32_t _tzcRD_Transfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return transferForward(dfa, flow);
}

extern "C" uint32_t _tzcRD_Combine(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return combineForward(dfa, flow);
}

// The end of the block gets the callee's set. That already holds what the block has written in
// front of the CALL, since _tzcRD_FuncCombine() lets it into the callee. Added here is what stands
// behind the CALL: a block ends in it when it is made, but passes may have put instructions there
// since.
extern "C" uint32_t _tzcRD_CallTransfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    const NUR_Inst* call = callOf(flow->block);
    tzcBV_Copy(&flow->out, &flowOf(dfa, calleeNode(call))->out);
    for (NUR_Inst* inst = call->next; inst != flow->block->last->next; inst = inst->next) {
        transferInst(duOf(dfa), &flow->out, /*killed=*/nullptr, inst);
    }
    return 1;
}

extern "C" uint32_t _tzcRD_FuncCombine(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow) {
    TZC_BIT_VECTOR* in = &dfa->scratchSet;
    tzcBV_ClearAll(in);
    if (flow->node == mainNode(dfa->dfa.callGraph)) tzcBV_Copy(in, &flow->in);
    forEachCallOf(flow->node, [&](const NUR_Inst* call) {
        const TZC_BB_FLOW* caller = call->inBlock ? flowOf(dfa, call->block) : nullptr;
        if (!caller) return;  // the call came after the analysis
        tzcBV_OrAssign(in, &caller->in);
        for (NUR_Inst* inst = call->block->first; inst != call; inst = inst->next) {
            // Nothing is killed: other callers' values are in the set as well.
            if (const DefRange range = defRangeOf(inst)) {
                _tzcDU_TransferInstDefs(duOf(dfa), in, /*killed=*/nullptr, inst, range, /*kill=*/0);
            }
        }
    });
    return replaceSet(&flow->in, in);
}

TZC_ERR _tzcDU_BuildReachingDefs(TZC_DU_INFO* du) {
    constexpr TZC_DFA_CALLBACKS kCallbacks = {_tzcRD_GenKill,      _tzcRD_InitBlock,
                                              _tzcRD_Transfer,     _tzcRD_Combine,
                                              _tzcRD_CallTransfer, _tzcRD_FuncCombine};
    return addSets(&du->reachingDefs, defCount(du), &kCallbacks, tzcBVDFA_SolveForward);
}
