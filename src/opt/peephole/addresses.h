// What the steps share that change the addresses of loads and stores.
#pragma once

#include "opt/peephole/peephole.h"

namespace tzc {

inline bool isPlainAccess(Use use) {
    return !use.isOutput() && (isPlainLoad(use.inst->opcode) || isPlainStore(use.inst->opcode));
}

inline bool isWord(const NUR_Operand* operand) {
    const uint32_t scalar = scalarTypeOf(operand->typeId);
    return scalar == NUR_TYPE_INT || scalar == NUR_TYPE_UINT;
}

// Whether the instruction computes nothing but `index << number`, or a product that is the same, so
// that an access could shift the index itself.
bool isShiftOfOffset(const TZC_PH_CONTEXT& context, NUR_Inst* shift);

}  // namespace tzc
