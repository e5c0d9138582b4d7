// The virtual registers of a symbol, which are symbols themselves.
#pragma once

#include "nur/views.h"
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

// The variable that a register's symbol belongs to, null for a free register.
NUR_Symbol* variableOf(const NUR_Symbol* reg);

inline TZC_ERR findRegSymbol(NUR_Shader* shader, uint32_t number, uint32_t* outId) {
    if (TZC_ERR err = NUR_Shader_LookupVirRegSymId(shader, number, outId)) return err;
    return *outId == NUR_NONE ? TZC_ERR_SYMBOL_NOT_FOUND : TZC_OK;
}

}  // namespace tzc
