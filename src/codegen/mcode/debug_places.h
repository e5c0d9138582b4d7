// A debugger finds a variable in its place from the first assignment on, to the end of the code:
// before that the place has whatever was there, and nothing else is put there later. What comes in
// a register is there from the start, though an output may take that over in the end.
#pragma once

#include "codegen/mcode/gen.h"

namespace tzc {

// For the code that the context has just generated, and the places that register allocation has
// told its debug information: with an end if the value is there from the start.
TZC_ERR holdPlaces(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm);

}  // namespace tzc
