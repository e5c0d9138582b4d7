// The steps of the last clean-up at the machine level. Each reports to the worker what it changes.
#pragma once

#include "pass/pass.h"

namespace tzc {

// For code that gets no registers here: LDARR and STARR become indexed operands, as register
// allocation would make them.
TZC_ERR replaceArrayAccesses(TZC_PASS_WORKER* worker);
// The casts around vision instructions go into these, or become moves.
TZC_ERR mergeVisionCasts(TZC_PASS_WORKER* worker);
// Whether the chip runs the instruction as one on floats. Each has a single type there, which is
// that of what it reads or compares, or that of its result.
bool worksOnFloats(const NUR_Inst* inst);
// The chip saturates only in instructions on floats: in others a move does it.
TZC_ERR separateSaturations(TZC_PASS_WORKER* worker);
// Copies the sources that a vision instruction cannot read where they are.
TZC_ERR fitVisionSources(TZC_PASS_WORKER* worker);

}  // namespace tzc
