// In which channels an instruction writes its result when it takes the place of a move behind it:
//
//     ADD  t.x, a.y, b.y      MOV  v.xy, t.xy      ADD  v.x, a.y, b.y
//     ADD  t.x, a.y, b.y      MOV  v.z,  t.x       ADD  v.z, a.y, b.y
//
// In the second line, the lane z of the sources must read what the lane x has read.
#pragma once

#include "opt/common/chains.h"

namespace tzc {

// The channels of the move's destination that `def` would write; none when it cannot.
uint32_t channelsInDest(const NUR_Shader* shader, const NUR_Inst* def, const NUR_Inst* move);
// Lets the sources of `def` follow its result to these channels. There must be some.
void moveSources(const Chains& chains, NUR_Inst* def, const NUR_Inst* move);

}  // namespace tzc
