// Which symbols of one table are the same: the rule that the shader's and every function's symbol
// table finds its entries by.
#pragma once

#include <cstdint>

namespace tzc {

uint32_t hashSymbol(const void* symbol);
uint32_t matchSymbols(const void* entry, const void* key);

}  // namespace tzc
