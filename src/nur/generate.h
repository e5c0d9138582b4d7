// What the generators of moves and of access-chain code share.
#pragma once

#include "nur/views.h"
#include "tzc/nur/function.h"

namespace tzc {

// In front of `before`, in its block, or at the end of the function.
inline TZC_ERR addInstAt(NUR_Function* function, NUR_Inst* before, uint32_t opcode, uint32_t typeId,
                         NUR_Inst** outInst) {
    return before ? NUR_Function_AddInstructionBefore(function, opcode, typeId, before, true,
                                                      outInst)
                  : NUR_Function_AddInstruction(function, opcode, typeId, outInst);
}

// A value that one move can carry.
inline bool isPrimitive(const NUR_Type* type) {
    return type->kind == NUR_TYPEKIND_SCALAR || type->kind == NUR_TYPEKIND_VECTOR;
}

}  // namespace tzc
