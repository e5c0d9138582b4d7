// Keeps the data flow up through edits that leave the blocks as they are, which is far cheaper than
// building it again. Every read then still names its values, and every value its users. What is
// known of temps, cells and functions stays as it was, and so may say more than is true by now.
//
// Where an edit cannot be followed, the data flow is destroyed as after any other change.
#pragma once

#include "legacy/opt/optimizer.h"

namespace tzc::sl::opt {

// For a pass that asks no more than the upkeep gives.
inline ztSTATUS needReads(ztOPTIMIZER* optimizer) {
    return optimizer->hasFlow ? ztSTATUS_OK : ztOpt_BuildDataFlow(optimizer);
}

// After its operands have changed. They read what `held` has for each slot; without it, some of
// what they read before.
ztSTATUS rereadOperands(ztOPTIMIZER* optimizer, ztOPT_CODE* code, const uint32_t* held = nullptr);
// Nobody may read it.
inline void dropValue(Value& value) {
    value.code = nullptr;
    value.isGone = true;
}
// Each now writes what the other did.
void swapValues(ztOPTIMIZER* optimizer, ztOPT_CODE* one, ztOPT_CODE* other);
// Behind all edits of a pass; nobody may read what a deleted code wrote. It removes the NOPs.
ztSTATUS endUpkeep(ztOPTIMIZER* optimizer);

}  // namespace tzc::sl::opt
