// Dual-16 code runs two threads at once: each register has 16 bits a channel for either. What needs
// 32 bits lies in a *pair*, one register for each thread. An instruction names the first register
// of a pair, with the mark .hp, and can only run in one thread at a time. So it goes out twice, and
// the second time it names the second registers. Here r0 and r1 are a pair:
//
//     add  r3, r2, r0.hp          add.t0  r3, r2, r0.hp
//                                 add.t1  r3, r2, r1.hp
//
// Some rows are for one thread already, by the fix-up inThread<…>. Such a row may keep 32 bits in a
// scratch register. That has the mark .hp too, but is no pair: only this thread uses it.
#include "legacy/codegen/engine/send.h"

namespace tzc::cg {
namespace {

using namespace mcField;

// An operand of ztSL is none for a scratch register.
bool readsPair(const Row& row, uint32_t slot) {
    return row.operands[slot].kind && reads(row.inst, slot, MC_SRC_HIGH_TEMP);
}

bool runsInBothAtOnce(const Row& row) {
    return threadOf(row.inst) == MC_THREAD_BOTH && !readsPair(row, 0) && !readsPair(row, 1) &&
           !readsPair(row, 2) && !row.writesPair() &&
           !mcIsAny(opcodeOf(row.inst), MC_OP_LOAD, MC_OP_STORE);
}

ztSTATUS emitInFirst(const Row& row) {
    TZC_MC_INST inst = row.inst;
    setThread(inst, MC_THREAD_0);
    return _ztCG_EmitInstruction(row.codegen, inst);
}

ztSTATUS emitInSecond(const Row& row) {
    const auto nameNext = [](TZC_MC_INST& inst, McField reg) {
        mcSet(inst, reg, mcGet(inst, reg) + 1);
    };
    TZC_MC_INST inst = row.inst;
    setThread(inst, MC_THREAD_1);
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot)
        if (readsPair(row, slot)) nameNext(inst, kMcSlots[slot].reg);
    if (row.writesPair()) nameNext(inst, kDestRegLow);
    return _ztCG_EmitInstruction(row.codegen, inst);
}

}  // namespace

ztSTATUS emitInThreads(const Row& row) {
    if (!row.codegen->isDual16 || runsInBothAtOnce(row))
        return _ztCG_EmitInstruction(row.codegen, row.inst);
    const uint32_t chosen = threadOf(row.inst);
    if (chosen != MC_THREAD_1) TZC_TRY(emitInFirst(row));
    return chosen != MC_THREAD_0 ? emitInSecond(row) : ztSTATUS_OK;
}

}  // namespace tzc::cg
