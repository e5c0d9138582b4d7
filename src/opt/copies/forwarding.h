// One source that may read what a move has read, and the question whether that is still there.
#pragma once

#include "opt/copies/propagation.h"

namespace tzc {

//     MOV  t, a         move, and a is the original
//     ADD  x, t, 1      inst, and t the use
struct Forwarding {
    NUR_Inst* inst;
    NUR_Operand* use;
    uint32_t index;  // of the use among the sources
    NUR_Inst* move;  // or a COPY
    NUR_Operand* original;

    bool isArrayBase() const { return inst->opcode == NUR_OP_LDARR && use == inst->src[0]; }
    bool isArrayIndex() const {
        return (inst->opcode == NUR_OP_LDARR && use == inst->src[1]) ||
               (inst->opcode == NUR_OP_STARR && use == inst->src[0]);
    }
};

template <class... Things>
bool refuseForward(const TZC_CPP& cpp, const Things&... things) {
    return cpp.trace.refuse(kTraceForward, things...);
}

// Whether the original still holds at the reader what the move has read.
bool isOriginalIntact(TZC_CPP& cpp, const Forwarding& f);

}  // namespace tzc
