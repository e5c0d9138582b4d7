// One line in the dump for every symbol that is added while dumps are on.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// `what` begins the line, as "Added".
void traceAddedSymbol(NUR_Shader* shader, const char* what, const NUR_Symbol* symbol);
// `key` is the symbol's name, or the number of a register or constant.
void traceFailedSymbol(NUR_Shader* shader, TZC_ERR err, uint32_t kind, uint32_t key);
void traceFailedCopy(NUR_Shader* shader, TZC_ERR err, uint32_t kind, uint32_t nameId);

}  // namespace tzc
