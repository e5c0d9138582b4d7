// What both kinds of copy propagation ask before they let an instruction read another operand.
#pragma once

#include "opt/common/code.h"

namespace tzc {

// Most vision instructions take the first components as they lie, with the last one repeated.
inline bool takesSwizzle(const NUR_Inst* inst, uint32_t swizzle) {
    return !isVision(inst) || swizzle == NUR_SWIZZLE_XXXX || swizzle == NUR_SWIZZLE_XYYY ||
           swizzle == NUR_SWIZZLE_XYZZ || swizzle == NUR_SWIZZLE_XYZW;
}

// Whether the readers of a move find the same bits in its source. They do not where only one of the
// two is packed, and so holds several components in a channel. Nor where only one is a half, which
// has other bits than a float. A kept move is there for its own sake, so nobody may read past it.
inline bool copiesBits(const NUR_Inst* move) {
    const uint32_t to = move->dest->typeId;
    const uint32_t from = move->src[0]->typeId;
    return !((typeFlagsOf(to) ^ typeFlagsOf(from)) & NUR_BUILTIN_PACKED) &&
           (scalarTypeOf(to) == NUR_TYPE_HALF) == (scalarTypeOf(from) == NUR_TYPE_HALF) &&
           !move->isKept;
}

// Whether it hands on a float's bits as an integer, or the other way. A float has other bits in
// another precision. So the precision of its operands must stay.
inline bool reinterprets(const NUR_Inst* inst) {
    return (inst->opcode == NUR_OP_MOV || inst->opcode == NUR_OP_BITCAST) &&
           isFloat(inst->dest) != isFloat(inst->src[0]);
}

}  // namespace tzc
