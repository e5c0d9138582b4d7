// What a front end may get wrong in the lists of outputs that transform feedback captures.
#pragma once

#include "link/io/interface.h"

namespace tzc {

bool isCaptured(const NUR_Shader* shader, uint32_t outputId);
// Refuses what a list cannot mean. Warns of one in a stage of which nothing is captured.
TZC_ERR checkFeedbackLists(Stages stages);

}  // namespace tzc
