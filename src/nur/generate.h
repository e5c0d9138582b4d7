// What the generators of moves and of access-chain code share.
#pragma once

#include "nur/views.h"
#include "tzc/nur/function.h"
#include "tzc/nur/type.h"

namespace tzc {

// In front of `before`, in its block, or at the end of the function.
inline TZC_ERR addInstAt(NUR_Function* function, NUR_Inst* before, uint32_t opcode, uint32_t typeId,
                         NUR_Inst** outInst) {
    return before
               ? NUR_Function_AddInstructionBefore(function, opcode, typeId, before, true, outInst)
               : NUR_Function_AddInstruction(function, opcode, typeId, outInst);
}

// A value that one move can carry.
inline bool isPrimitive(const NUR_Type* type) {
    return type->kind == NUR_TYPEKIND_SCALAR || type->kind == NUR_TYPEKIND_VECTOR;
}

// The types of a struct's fields, at the registers where they begin.
template <class Visit>
inline TZC_ERR forEachField(const NUR_Shader* shader, const NUR_Type* type, uint32_t index,
                            Visit visit) {
    for (uint32_t id : fieldsOf(type)) {
        const NUR_Symbol* field = symbolAt(shader, id);
        const NUR_Type* fieldType = field ? typeAt(shader, field->typeId) : nullptr;
        if (!fieldType) return TZC_ERR_INVALID_DATA;
        if (TZC_ERR err = visit(fieldType, index)) return err;
        const bool isUnion = type->flags & NUR_TYPEFLAG_UNION;
        if (!isUnion) index += NUR_Type_GetDataRegCount(shader, fieldType, false);
    }
    return TZC_OK;
}

}  // namespace tzc
