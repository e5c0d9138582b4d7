// Fix-ups of dual-16 code, where a register holds 16 bits for each of two threads. Some chains of
// instructions run once for each thread, so that what passes between them keeps 32 bits:
//
//     emit(MC_OP_MUL, {A, 2, 3, _}, inThread<0, writesWide>),
//     emit(MC_OP_FRC, {4, _, _, A}, inThread<0, readsWide<2>>),
//     and both again in thread 1
//
// The engine lets the second thread read its own inputs.
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"

namespace tzc::cg {

template <uint32_t kThread>
ztSTATUS thread(Row& row) {
    setThread(row.inst, MC_THREAD_0 + kThread);
    return ztSTATUS_OK;
}
template <uint32_t kThread, Fixup... kSteps>
inline constexpr Fixup inThread = all<thread<kThread>, kSteps...>;

// The result has 32 bits, or what this slot reads.
inline constexpr Fixup writesWide = set<mcField::kDestHighPrecision, 1>;
template <uint32_t kSlot>
ztSTATUS readsWide(Row& row) {
    mcSet(row.inst, kMcSlots[kSlot].type, MC_SRC_HIGH_TEMP);
    return ztSTATUS_OK;
}

// Of the ADD that sums up the products of a DP2.
template <uint32_t kThread>
inline constexpr Fixup sumInThread =
    inThread<kThread, addsXAndY, writesWide, readsWide<0>, readsWide<2>>;

// The instructions of a normalisation have no form of high precision.
inline ztSTATUS ofMediumPrecision(Row& row) {
    if (!row.codegen->isDual16 || row.first().opcode != ztSL_NORM) return ztSTATUS_OK;
    mcSet(row.inst, mcField::kDestHighPrecision, 0);
    for (const uint32_t slot : {0, 1})
        if (reads(row.inst, slot, MC_SRC_HIGH_TEMP))
            mcSet(row.inst, kMcSlots[slot].type, MC_SRC_TEMP);
    return ztSTATUS_OK;
}
inline constexpr Fixup normMul = all<set<mcField::kInfX0To0, 1>, ofMediumPrecision>;

}  // namespace tzc::cg
