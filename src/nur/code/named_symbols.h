// What an operand names. The operand may be null.
#pragma once

#include "nur/code/questions.h"
#include "nur/views.h"

namespace tzc {

inline bool isOfKind(const NUR_Operand* operand, uint32_t kind) {
    return operand && operand->kind == kind;
}
// What a symbol operand names; null for all other operands.
inline NUR_Symbol* symbolIn(const NUR_Operand* operand) {
    return isOfKind(operand, NUR_OPND_SYMBOL) || isOfKind(operand, NUR_OPND_VIRREG)
               ? operand->symbol
               : nullptr;
}
// The same where that is a uniform, sampler or image.
inline NUR_Symbol* uniformIn(const NUR_Operand* operand) {
    NUR_Symbol* symbol = symbolIn(operand);
    return symbol && hasUniform(symbol) && symbol->uniform ? symbol : nullptr;
}

inline bool isArrayOfLoad(const NUR_Inst* inst, const NUR_Operand* operand) {
    return inst->opcode == NUR_OP_LDARR && operand == inst->src[0];
}

}  // namespace tzc
