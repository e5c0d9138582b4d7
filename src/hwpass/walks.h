// The small questions that the hardware passes ask on their walks over a shader.
#pragma once

#include "nur/code/dual16.h"
#include "nur/code/opcode_classes.h"
#include "nur/code/questions.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/function.h"

namespace tzc {

// ---- operands; all of these take null

inline NUR_Operand* sourceAt(const NUR_Inst* inst, uint32_t index) {
    return index < inst->srcCount ? inst->src[index] : nullptr;
}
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

// ---- instructions

// Whether a basic block begins here, told from the code, without a control-flow graph.
inline bool startsBlock(const NUR_Inst* inst) {
    return !inst->prev || inst->opcode == NUR_OP_LABEL ||
           opcodeInfo(inst->prev->opcode).flags & NUR_OPF_CONTROL;
}

// ---- types

// What is left of a type without its arrays; the unknown type when that is no built-in one.
inline const NUR_BuiltinTypeInfo& innermostType(const NUR_Shader* shader, uint32_t typeId) {
    while (!isBuiltinType(typeId)) {
        const NUR_Type* type = typeAt(shader, typeId);
        typeId = type && type->kind == NUR_TYPEKIND_ARRAY ? type->baseTypeId
                                                          : uint32_t{NUR_TYPE_UNKNOWN};
    }
    return builtinType(typeId);
}

}  // namespace tzc
