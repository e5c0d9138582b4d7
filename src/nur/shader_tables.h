// Which entries of a shader's type and constant tables are the same, and by what they are found.
#pragma once

#include <cstdint>

namespace tzc {

uint32_t hashType(const void* type);
uint32_t matchTypes(const void* entry, const void* key);

uint32_t hashConstant(const void* constant);
uint32_t matchConstants(const void* entry, const void* key);

}  // namespace tzc
