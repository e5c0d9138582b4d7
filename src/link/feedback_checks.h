// What a front end may get wrong in the lists of outputs that transform feedback captures.
#pragma once

#include "link/io/interface.h"

namespace tzc {

// Warns of a list of which nothing is captured, as the stage or the chip is.
void warnOfIdleFeedback(Stages stages, const TZC_HW_CONFIG* hw);

}  // namespace tzc
