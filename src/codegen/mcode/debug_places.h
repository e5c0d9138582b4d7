// A debugger finds a variable in its place from the first assignment on, to the end of the code:
// before that the place has whatever was there, and nothing else is put there later. What comes in
// a register is there from the start, though an output may take that over in the end.
#pragma once

#include "codegen/mcode/gen.h"

namespace tzc {

// Tells the debug information from which pc on each place that register allocation has found holds
// its variable. The context must have just generated the code.
TZC_ERR setPcsOfPlaces(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm);

}  // namespace tzc
