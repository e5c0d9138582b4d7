// The small questions that the hardware passes ask on their walks over a shader.
#pragma once

#include "nur/code/dual16.h"
#include "nur/code/named_symbols.h"
#include "nur/code/opcode_classes.h"
#include "nur/code/questions.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/function.h"

namespace tzc {

// ---- operands

inline NUR_Operand* sourceAt(const NUR_Inst* inst, uint32_t index) {
    return index < inst->srcCount ? inst->src[index] : nullptr;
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
