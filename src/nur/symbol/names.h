// Names that the compiler makes up.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// Enters the formatted text in the shader's string table.
TZC_ERR addFormattedString(NUR_Shader* shader, uint32_t* outId, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

}  // namespace tzc
