// A shader may be compiled up to a level, and later on from there. What the driver says of it in
// between may come too late, or wrong.
#pragma once

#include "tzc/compile.h"

namespace tzc {

// Whether the library has brought it to its level, and not the front end.
bool wasCompiledBefore(const NUR_Shader* shader);
// Whether the request fits what earlier compiles have made. Warns of numbers that have changed.
TZC_ERR checkEarlierCompile(NUR_Shader* shader, const TZC_COMPILE_PARAM* request);

}  // namespace tzc
