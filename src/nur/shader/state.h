// What the passes of one compile tell each other, with what only the library itself needs to know.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

class KnownWords;

// A shader's state as it is allocated.
struct ShaderState : NUR_CompileState {
    KnownWords* knownWords;  // null until somebody has to look for them
    bool hasEndlessLoop;     // of which the driver has been warned
    bool wasLegacy;          // so its own link has looked for mistakes
};

inline bool& hasEndlessLoop(NUR_Shader* shader) {
    return static_cast<ShaderState*>(shader->state)->hasEndlessLoop;
}

inline bool wasLegacy(const NUR_Shader* shader) {
    return static_cast<const ShaderState*>(shader->state)->wasLegacy;
}

}  // namespace tzc
