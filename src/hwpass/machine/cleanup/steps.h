// The steps of the last clean-up at the machine level. Each reports to the worker what it changes.
#pragma once

#include "pass/pass.h"

namespace tzc {

// LDARR and STARR become indexed operands, as they do in register allocation when there is one.
TZC_ERR replaceArrayAccesses(TZC_PASS_WORKER* worker);
// The casts around vision instructions go into these, or become moves.
TZC_ERR mergeVisionCasts(TZC_PASS_WORKER* worker);
// An instruction that the chip takes for one on integers leaves its saturation to a move.
TZC_ERR separateSaturations(TZC_PASS_WORKER* worker);
// Copies the sources that a vision instruction cannot read where they are.
TZC_ERR fitVisionSources(TZC_PASS_WORKER* worker);

}  // namespace tzc
