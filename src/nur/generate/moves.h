// What the generators of moves and of assignments share.
#pragma once

#include "nur/emitter.h"
#include "support/try.h"
#include "tzc/nur/function.h"
#include "tzc/nur/generate.h"
#include "tzc/nur/type.h"

namespace tzc {

// A value that one move can carry.
inline bool isPrimitive(const NUR_Type* type) {
    return type->kind == NUR_TYPEKIND_SCALAR || type->kind == NUR_TYPEKIND_VECTOR;
}

inline bool isKnownIndex(uint32_t indexKind) {
    return indexKind == NUR_GENKIND_IMMEDIATE || indexKind == NUR_GENKIND_NONE;
}

// An index as tzc/nur/generate.h has it.
struct PartIndex {
    uint32_t kind = NUR_GENKIND_IMMEDIATE;
    uint32_t value = 0;
    uint32_t sub = 0;  // the column of a matrix
};

// A part of a symbol, such as an element of an array.
struct SymbolPart {
    uint32_t symbolId;
    PartIndex index;
};

// Copies a scalar or vector, in front of `before` or at the end of the function.
TZC_ERR movePart(NUR_Function* function, NUR_Inst* before, uint32_t typeId, const SymbolPart& dest,
                 const SymbolPart& source);

// Calls visit(type, register) for each field of a struct that begins at firstRegister.
template <class Visit>
inline TZC_ERR forEachField(const NUR_Shader* shader, const NUR_Type* type, uint32_t firstRegister,
                            Visit visit) {
    for (uint32_t id : fieldsOf(type)) {
        const NUR_Symbol* field = symbolAt(shader, id);
        const NUR_Type* fieldType = field ? typeAt(shader, field->typeId) : nullptr;
        if (!fieldType) return TZC_ERR_INVALID_DATA;
        TZC_TRY(visit(fieldType, firstRegister));
        const bool isUnion = type->flags & NUR_TYPEFLAG_UNION;
        if (!isUnion) firstRegister += NUR_Type_GetDataRegCount(shader, fieldType, false);
    }
    return TZC_OK;
}

}  // namespace tzc
