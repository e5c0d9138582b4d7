// What both kinds of copy propagation ask before they let an instruction read another operand.
#pragma once

#include "opt/common/code.h"

namespace tzc {

// Most vision instructions take their sources as they lie.
inline bool takesSwizzle(const NUR_Inst* inst, uint32_t swizzle) {
    return !isVision(inst) || swizzle == NUR_SWIZZLE_XXXX || swizzle == NUR_SWIZZLE_XYYY ||
           swizzle == NUR_SWIZZLE_XYZZ || swizzle == NUR_SWIZZLE_XYZW;
}

// Whether it hands on a float's bits as an integer, or the other way. They are others once its
// result has another precision.
inline bool reinterprets(const NUR_Inst* inst) {
    return (inst->opcode == NUR_OP_MOV || inst->opcode == NUR_OP_BITCAST) &&
           isFloat(inst->dest) != isFloat(inst->src[0]);
}

}  // namespace tzc
