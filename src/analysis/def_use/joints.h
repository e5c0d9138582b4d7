// A joint is a move of a register to itself. It changes nothing, and makes no code in the end, but
// those who read the register behind it are linked with one definition in place of all that meet
// there: see opt/joints.cpp.
#pragma once

#include "nur/views.h"
#include "tzc/nur/operand.h"

namespace tzc {

// Other moves may be kept too: isFullDef, which means nothing for a move, tells it from them. Once
// another pass lets it read another register, it is a move like any other.
inline bool isJoint(const NUR_Inst* inst) {
    return inst->isKept && inst->isFullDef && inst->opcode == NUR_OP_MOV &&
           inst->src[0]->kind == NUR_OPND_SYMBOL && inst->src[0]->symbol == inst->dest->symbol;
}

}  // namespace tzc
