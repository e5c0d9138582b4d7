// Registers for the variables that the optimiser makes.
#include "opt/common/variables.h"

#include <algorithm>

#include "nur/symbol/reg_symbol.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/type.h"

namespace tzc {

uint32_t regCountOfVariable(const NUR_Symbol* variable) {
    const uint32_t first = firstRegOf(variable);
    if (first == NUR_NONE || variable->flags & NUR_SYMFLAG_NO_VIRREG) return 0;
    // The end is one past the last register: 8 and 12 give 4. Without an end beyond the first, the
    // count comes from the symbol below, and is at least 1.
    if (variable->endVirReg > first) return variable->endVirReg - first;
    return std::max(NUR_Symbol_GetVirRegCount(shaderOf(variable), variable), 1u);
}

void allocateRegs(NUR_Symbol* variable, uint32_t count) {
    variable->firstVirReg = NUR_Shader_AllocVirRegs(shaderOf(variable), count);
    variable->endVirReg = variable->firstVirReg + count;
}

// The variable must have its registers already, as from allocateRegs(): with a first register of
// 20, offset 2 makes the symbol of register 22. On failure *outReg stays as it was.
TZC_ERR addRegSymbol(NUR_Symbol* variable, uint32_t offset, uint32_t typeId, NUR_Symbol** outReg) {
    NUR_Shader* shader = shaderOf(variable);
    const bool isLocal = variable->flags & NUR_SYMFLAG_LOCAL;
    uint32_t id;
    TZC_TRY(NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, variable->firstVirReg + offset,
                                 typeAt(shader, typeId),
                                 isLocal ? NUR_STORAGE_LOCAL : NUR_STORAGE_NONE, &id));
    NUR_Symbol* reg = *outReg = symbolAt(shader, id);
    reg->variableId = variable->id;
    reg->regOffset = offset;
    // The end of the whole variable, not of this one register.
    reg->endVirReg = variable->endVirReg;
    reg->precision = variable->precision;
    if (isLocal) reg->functionId = variable->ownerFunction->symbolId;
    return TZC_OK;
}

}  // namespace tzc
