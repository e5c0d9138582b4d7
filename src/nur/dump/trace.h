// The shader under a title, as passes print it before and after their work.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// A dump that fails is no reason to fail the compile.
void dumpTitled(NUR_Shader* shader, const char* title);
// When the dump options select the shader.
void dumpIfAsked(NUR_Shader* shader, const char* title);
// When the legacy options ask for the steps of code generation.
void dumpIfVerbose(NUR_Shader* shader, const char* title);

}  // namespace tzc
