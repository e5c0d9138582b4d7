// Answers what code asks about a texture: its size, its levels, its samples.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// Makes a GET_SAMPLER_LMM, LBS or LS read the uniform in which the driver writes the answer. One
// that asks about a parameter stays as it is.
TZC_ERR answerQuery(NUR_Inst* query);

// The driver gives its answers once for each binding. So where several images share a binding, one
// of them has the uniforms for all: this function returns it. Any other texture has its own.
NUR_Symbol* ownerOfCompanions(NUR_Symbol* texture);

}  // namespace tzc
