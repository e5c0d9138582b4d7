// Fix-ups of dual-16 code that runs a chain of instructions once for each thread, so that what
// passes between them has 32 bits. The engine moves the second thread to its own inputs.
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"

namespace tzc::cg {

template <uint32_t kThread>
ztSTATUS thread(Row& row) {
    setThread(row.inst, kThread);
    return ztSTATUS_OK;
}
template <uint32_t kSlot>
ztSTATUS readsWide(Row& row) {
    mcSet(row.inst, kMcSlots[kSlot].type, MC_SRC_HIGH_TEMP);
    return ztSTATUS_OK;
}
inline constexpr Fixup writesWide = set<mcField::kDestHighPrecision, 1>;

// The instructions of a normalisation have no form of high precision.
inline ztSTATUS _ztCG_SetNormDot(Row& row) {
    if (!row.codegen->isDual16 || row.first().opcode != ztSL_NORM) return ztSTATUS_OK;
    mcSet(row.inst, mcField::kDestHighPrecision, 0);
    for (const uint32_t slot : {0, 1})
        if (reads(row.inst, slot, MC_SRC_HIGH_TEMP))
            mcSet(row.inst, kMcSlots[slot].type, MC_SRC_TEMP);
    return ztSTATUS_OK;
}

// T0 and T1 are the two threads, as are Single0 and Single1. The rest of a name says what has 32
// bits: with High the result; with Result, Add and Mul what slot 2, 0 or 1 reads; with Acc the
// result and slot 2; with Dot2, which adds the two products of a DP2, these and slot 0. So these
// rows keep the product exact until it is cut:
//
//     emit(MC_OP_MUL, {A, 2, 3, _}, _ztCG_SetDual16HighT0),
//     emit(MC_OP_FRC, {4, _, _, A}, _ztCG_SetDual16ResultT0),

// clang-format off
inline constexpr Fixup
    _ztCG_SetNormMul = all<set<mcField::kInfX0To0, 1>, _ztCG_SetNormDot>,

    _ztCG_SetDual16Single0  = thread<MC_THREAD_0>,
    _ztCG_SetDual16Single1  = thread<MC_THREAD_1>,
    _ztCG_SetDual16HighT0   = all<_ztCG_SetDual16Single0, writesWide>,
    _ztCG_SetDual16HighT1   = all<_ztCG_SetDual16Single1, writesWide>,
    _ztCG_SetDual16ResultT0 = all<_ztCG_SetDual16Single0, readsWide<2>>,
    _ztCG_SetDual16ResultT1 = all<_ztCG_SetDual16Single1, readsWide<2>>,
    _ztCG_SetDual16AccT0    = all<_ztCG_SetDual16HighT0, readsWide<2>>,
    _ztCG_SetDual16AccT1    = all<_ztCG_SetDual16HighT1, readsWide<2>>,
    _ztCG_SetDual16AddT0    = all<_ztCG_SetDual16Single0, readsWide<0>>,
    _ztCG_SetDual16AddT1    = all<_ztCG_SetDual16Single1, readsWide<0>>,
    _ztCG_SetDual16MulT0    = all<_ztCG_SetDual16Single0, readsWide<1>>,
    _ztCG_SetDual16MulT1    = all<_ztCG_SetDual16Single1, readsWide<1>>,
    _ztCG_SetDual16Dot2T0   = all<_ztCG_SetDot2Swizzle, _ztCG_SetDual16AccT0, readsWide<0>>,
    _ztCG_SetDual16Dot2T1   = all<_ztCG_SetDot2Swizzle, _ztCG_SetDual16AccT1, readsWide<0>>;
// clang-format on

}  // namespace tzc::cg
