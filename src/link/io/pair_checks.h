// Whether an output and the input that reads it fit together, and what is said when they do not.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

TZC_ERR checkPair(const NUR_Symbol* output, const NUR_Symbol* input);
// True also where only the input says how it is interpolated.
bool areInterpolatedAlike(const NUR_Symbol* output, const NUR_Symbol* input);

// These return the status. `what` is in what the two differ.
TZC_ERR refusePair(TZC_ERR code, const char* what, const NUR_Symbol* output,
                   const NUR_Symbol* input);
TZC_ERR refuseQualifiers(const NUR_Symbol* output, const NUR_Symbol* input);
// Says why the input has found no output.
TZC_ERR refuseUnwritten(const NUR_Symbol* input, const NUR_Shader* producer);

}  // namespace tzc
