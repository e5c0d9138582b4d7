// Registers for the variables that the optimiser makes.
#pragma once

#include "nur/views.h"

namespace tzc {

// Of a variable or a field; 0 when it lies in none.
uint32_t ownRegCount(const NUR_Symbol* variable);

// Gives the variable `count` new registers, without their symbols.
void allocateRegs(NUR_Symbol* variable, uint32_t count);
// The symbol of one of them.
TZC_ERR addRegSymbol(NUR_Symbol* variable, uint32_t offset, uint32_t typeId, NUR_Symbol** outReg);

}  // namespace tzc
