// What the passes of one compile tell each other, with what only the library itself needs to know.
#pragma once

#include "tzc/caps.h"
#include "tzc/nur/nur.h"

namespace tzc {

class KnownWords;

// For what a shader was compiled up to its level, or loaded.
struct CompiledFor {
    bool isKnown;
    uint32_t chipModel, chipRevision;
    NUR_StageLayout layout;
    bool leavesSizeUnread;  // that of its work groups or patches, whatever it declares
};

// A shader's state as it is allocated.
struct ShaderState : NUR_CompileState {
    KnownWords* knownWords;  // null until somebody has to look for them
    bool hasEndlessLoop;     // of which the driver has been warned
    bool wasLegacy;          // so its own link has looked for mistakes
    CompiledFor compiledFor;
};

inline CompiledFor& compiledFor(NUR_Shader* shader) {
    return static_cast<ShaderState*>(shader->state)->compiledFor;
}
inline void noteCompile(NUR_Shader* shader, const ztHW_CAPS& caps) {
    compiledFor(shader) = {true, caps.chipModel, caps.chipRevision, shader->layout,
                           compiledFor(shader).leavesSizeUnread};
}
inline const CompiledFor& compiledFor(const NUR_Shader* shader) {
    return static_cast<const ShaderState*>(shader->state)->compiledFor;
}

inline bool& hasEndlessLoop(NUR_Shader* shader) {
    return static_cast<ShaderState*>(shader->state)->hasEndlessLoop;
}

inline bool wasLegacy(const NUR_Shader* shader) {
    return static_cast<const ShaderState*>(shader->state)->wasLegacy;
}

}  // namespace tzc
