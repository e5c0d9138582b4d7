// Lets a pass change instructions without losing the data flow (which read gets which written
// value), as long as it adds no jump or label. To correct what an edit has changed is far cheaper
// than to build the data flow again for the next pass:
//
//     code->instruction.source[0] = ...;         the pass edits an instruction,
//     TZC_TRY(rereadOperands(optimizer, code));  says so at once,
//     ...
//     return endUpkeep(optimizer);               and says when it is done.
//
// What is exact afterwards are the values of each read, and the users of each value. The summaries
// of temps and functions are those of before the edits: they may name a read that is gone.
//
// An edit that cannot be followed is no error: it destroys the data flow, as any other change of
// the code does, and the next pass that needs it builds it again. The pass itself may go on: what
// it asks and corrects is still there, and only marked as stale.
#pragma once

#include "legacy/opt/optimizer.h"

namespace tzc::sl::opt {

// This is for a pass that asks no more than the upkeep gives.
inline ztSTATUS needReads(ztOPTIMIZER* optimizer) {
    return optimizer->hasFlow ? ztSTATUS_OK : ztOpt_BuildDataFlow(optimizer);
}

// After the sources of `code` have changed. Without `held` each must be a temp that the instruction
// has read before, perhaps as another source. Otherwise `held` tells which value lies there when
// the instruction runs: that of component c of a cell is `held[4 * cell + c]`.
ztSTATUS rereadOperands(ztOPTIMIZER* optimizer, ztOPT_CODE* code, const uint32_t* held = nullptr);
// The value is no longer written. Nobody may read it any more.
inline void dropValue(Value& value) {
    value.code = nullptr;
    value.isGone = true;
}
// After two instructions have exchanged their destinations.
void swapValues(ztOPTIMIZER* optimizer, ztOPT_CODE* one, ztOPT_CODE* other);
// Call it behind the last edit of a pass. It removes the instructions that have become NOPs, whose
// values nobody may read any more.
ztSTATUS endUpkeep(ztOPTIMIZER* optimizer);

}  // namespace tzc::sl::opt
