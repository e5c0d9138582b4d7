// The virtual registers of a symbol, which are symbols themselves.
#pragma once

#include "nur/type/table.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

namespace tzc {

// NUR_NONE when the value lies in no register, or not yet.
inline uint32_t firstRegOf(const NUR_Symbol* symbol) {
    switch (symbol->kind) {
        case NUR_SYM_VIRREG:
            return symbol->regNumber;
        case NUR_SYM_VARIABLE:
            return symbol->flags & NUR_SYMFLAG_NEEDS_EXPANSION ? NUR_NONE : symbol->firstVirReg;
        case NUR_SYM_FIELD:
            return NUR_Symbol_GetFieldVirRegIndex(symbol);
        default:
            return NUR_NONE;
    }
}

// A symbol that another one names. A local id counts in the function that `functionId` names, or
// without one in the local symbol's `ownerFunction`.
NUR_Symbol* relatedLocalSymbol(const NUR_Symbol* symbol, uint32_t id);
inline NUR_Symbol* relatedSymbol(const NUR_Symbol* symbol, uint32_t id) {
    return id & NUR_ID_LOCAL ? relatedLocalSymbol(symbol, id) : symbolAt(shaderOf(symbol), id);
}

// The variable that a register's symbol belongs to, null for a free register.
inline NUR_Symbol* variableOf(const NUR_Symbol* reg) {
    return reg->variableId == NUR_NONE ? nullptr : relatedSymbol(reg, reg->variableId);
}
// What an operand names, and for a register the variable that it belongs to; else null.
inline NUR_Symbol* underlyingSymbol(const NUR_Operand* operand) {
    switch (operand->kind) {
        case NUR_OPND_SYMBOL:
        case NUR_OPND_SAMPLER_INDEXING:
            return operand->symbol->kind == NUR_SYM_VIRREG ? variableOf(operand->symbol)
                                                           : operand->symbol;
        case NUR_OPND_VIRREG:
            return variableOf(operand->symbol);
        default:
            return nullptr;
    }
}

// A texture read that names such a register reads the sampler itself, and the swizzle is that of
// the texel. Of any other register it chooses the channel with the sampler's number.
inline bool standsForSampler(const NUR_Symbol* reg) {
    return typeInfo(reg->typeId).kind == NUR_TYPEKIND_SAMPLER;
}

inline TZC_ERR findRegSymbol(NUR_Shader* shader, uint32_t number, uint32_t* outId) {
    TZC_TRY(NUR_Shader_LookupVirRegSymId(shader, number, outId));
    return *outId == NUR_NONE ? TZC_ERR_SYMBOL_NOT_FOUND : TZC_OK;
}

}  // namespace tzc
