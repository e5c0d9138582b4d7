// Jumps that ask for the result of a comparison compare for themselves, and one that asks for a
// *junction*, `a && b` or `a || b`, becomes two jumps that ask for a and for b:
//
//     SET.lt       t, a, b
//     JMPC.eq      far, t, 0        JMPC.ge  far, a, b
//
//     AND_BITWISE  t, a, b          JMPC.eq  far, a, 0
//     JMPC.eq      far, t, 0        JMPC.eq  far, b, 0
#pragma once

#include "pass/pass.h"

namespace tzc {

// `chains` are kept up; null when there are none. *outSplit becomes 1 when there are more jumps
// than before.
TZC_ERR letJumpsDecide(TZC_PASS_WORKER* worker, TZC_DU_INFO* chains, uint32_t* outSplit);

}  // namespace tzc
