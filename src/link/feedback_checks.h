// What a front end may get wrong in the lists of outputs that transform feedback captures.
#pragma once

#include "link/io/interface.h"

namespace tzc {

bool isCaptured(const NUR_Shader* shader, uint32_t outputId);
// Refuses what a list cannot mean. Warns of one of which nothing is captured, as the stage or the
// chip is.
TZC_ERR checkFeedbackLists(Stages stages, const TZC_HW_CONFIG* hw);

}  // namespace tzc
