// How a test ends for whoever comes to it on a certain way.
#pragma once

#include "opt/common/hidden_regs.h"
#include "opt/control_flow/tests.h"

namespace tzc {

// The way is a row of blocks that follow one another; the test ends the last one.
Verdict outcomeOnWay(const NUR_Shader* shader, const HiddenRegs& hidden,
                     std::span<TZC_BASIC_BLOCK* const> way);

}  // namespace tzc
