// Which virtual registers a symbol has, and which variable a register belongs to.
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/function.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Null also when the id names a symbol of another kind, so that `function` is read only from
// function symbols.
const NUR_Function* functionAt(const NUR_Shader* shader, uint32_t symbolId) {
    const NUR_Symbol* symbol = symbolAt(shader, symbolId);
    return symbol && symbol->kind == NUR_SYM_FUNCTION ? symbol->function : nullptr;
}

}  // namespace

NUR_Symbol* tzc::relatedLocalSymbol(const NUR_Symbol* symbol, uint32_t id) {
    const NUR_Function* function = functionAt(shaderOf(symbol), symbol->functionId);
    // The owner is only a fallback: a function that `functionId` names goes first, even for a
    // local symbol.
    if (!function && symbol->flags & NUR_SYMFLAG_LOCAL) function = symbol->ownerFunction;
    return function ? NUR_Function_GetSymFromId(function, id) : nullptr;
}

// Climbs from the field through the structs around it and adds up their register offsets, down to
// the variable or register that holds them all. A field at offset 1, in a field at offset 2 of a
// variable that starts at register 10, lies in register 13.
uint32_t NUR_Symbol_GetFieldVirRegIndex(const NUR_Symbol* field) {
    uint32_t offset = 0;
    const NUR_Symbol* symbol = field;
    while (symbol && symbol->kind == NUR_SYM_FIELD) {
        if (symbol->fieldInfo) offset += symbol->fieldInfo->regOffset;
        symbol = relatedSymbol(symbol, symbol->containerId);
    }
    if (symbol && symbol->kind == NUR_SYM_VIRREG) return symbol->regNumber + offset;
    if (symbol && symbol->kind == NUR_SYM_VARIABLE) return symbol->firstVirReg + offset;
    // Nothing with registers contains it. The offset is added all the same, so that only a field at
    // the start gives NUR_NONE itself.
    return NUR_NONE + offset;
}

// Tells which variable a register belongs to and where in it the register lies. A free register,
// or a symbol of another kind, is reported as its own owner with offsets of 0.
NUR_VirRegOwnerInfo NUR_Symbol_GetVirRegOwnerInfo(const NUR_Shader* shader, NUR_Symbol* symbol) {
    NUR_VirRegOwnerInfo info = {symbol, symbol, 0, 0};
    NUR_Symbol* variable = symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : nullptr;
    if (!variable) return info;
    info.variable = variable;
    info.regOffset = symbol->regNumber - variable->firstVirReg;

    const NUR_Type* type = typeAt(shader, variable->typeId);
    if (!type || type->kind != NUR_TYPEKIND_ARRAY) return info;
    const NUR_Type* element = typeAt(shader, type->baseTypeId);
    const uint32_t regsPerElement = NUR_Type_GetVirRegCount(shader, element, kOwnLength);
    // An element without registers would make the division below one by zero. The offset from the
    // start of the variable is then left as it is.
    if (regsPerElement == 0) return info;
    // In an array that starts at register 10 with 2 registers for each element, register 15 has
    // offset 5: element 2, offset 1 within it.
    info.elementIndex = info.regOffset / regsPerElement;
    info.regOffset %= regsPerElement;
    return info;
}

// Answers for the outermost container, so a small field of a large variable counts as spanning
// several registers too.
uint32_t NUR_Symbol_SpansMultipleRegs(const NUR_Symbol* symbol) {
    while (symbol->kind == NUR_SYM_FIELD) {
        const NUR_Symbol* container = relatedSymbol(symbol, symbol->containerId);
        if (!container) break;
        symbol = container;
    }
    if (symbol->kind == NUR_SYM_VIRREG) {
        if (const NUR_Symbol* variable = variableOf(symbol)) symbol = variable;
    }
    const NUR_Type* type = typeAt(shaderOf(symbol), symbol->typeId);
    if (type && (type->kind == NUR_TYPEKIND_ARRAY || type->kind == NUR_TYPEKIND_MATRIX)) {
        return true;
    }
    // `endVirReg` is one past the last register: a variable from 4 to 5 has one register, from 4
    // to 6 two.
    if (symbol->kind == NUR_SYM_VARIABLE) return symbol->endVirReg > symbol->firstVirReg + 1;
    if (symbol->kind == NUR_SYM_VIRREG) return symbol->endVirReg > symbol->regNumber + 1;
    return false;
}

uint32_t NUR_Symbol_BelongsToVariable(const NUR_Symbol* symbol, const NUR_Symbol* variable) {
    return symbol == variable || (symbol->kind == NUR_SYM_VIRREG && variableOf(symbol) == variable);
}
