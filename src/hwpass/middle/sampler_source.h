// Finds the sampler or image for which a register stands.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

struct SamplerSource {
    // Names the sampler or image. In OpenCL a sampler may also be a number, whose bits say how it
    // reads. Null when the copies lead to no such thing.
    const NUR_Operand* operand = nullptr;
    // When an instruction has chosen an element of an array: its number, and that instruction.
    const NUR_Operand* index = nullptr;
    NUR_Inst* choice = nullptr;
};

// Follows what a source of `start` reads back through the copies in front of it. It goes by the
// order of the code alone, and takes no notice of jumps: in no shading language does the way
// through the code decide which sampler a variable has.
//
//     LDARR  s, samplers, n
//     MOV    t, s
//     TEXLD  c, t, uv           t leads to `samplers`, of which the LDARR has chosen n
SamplerSource _tzcIMG_TraceSamplerSource(const NUR_Inst* start, const NUR_Operand* source);

}  // namespace tzc
