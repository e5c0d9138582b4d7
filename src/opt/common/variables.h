// Registers for the variables that the optimiser makes.
#pragma once

#include "nur/views.h"

namespace tzc {

// The number of registers that a variable or a field takes; 0 when it lies in none.
uint32_t regCountOfVariable(const NUR_Symbol* variable);

// Gives the variable `count` new registers, without their symbols.
void allocateRegs(NUR_Symbol* variable, uint32_t count);
// Adds the symbol of the variable's register number `offset`.
TZC_ERR addRegSymbol(NUR_Symbol* variable, uint32_t offset, uint32_t typeId, NUR_Symbol** outReg);

}  // namespace tzc
