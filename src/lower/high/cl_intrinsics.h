// The built-in functions of OpenCL kernels that are one instruction each.
#pragma once

#include "tzc/nur/nur.h"

// Puts that instruction in the place of each call; shaders that are no kernels stay as they are.
// What the vision extension of the chip cannot do is reported on the standard error stream and ends
// the conversion.
extern "C" TZC_ERR tzcLOWER_ConvertCLIntrinsicCalls(NUR_Shader* shader);

namespace tzc {

// A vision instruction reads an image that lies in registers as the words of its descriptor.
void typeImageAsWords(const NUR_Shader* shader, NUR_Operand* image);

}  // namespace tzc
