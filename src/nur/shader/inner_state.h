// What a compile remembers of a shader, besides the record that everybody sees.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

struct DebugValues;
class CodeHistory;

struct InnerState : NUR_CompileState {
    // Null without debug information.
    DebugValues* debugValues;  // see codegen/debug_values.h
    CodeHistory* history;
};

inline DebugValues*& debugValuesOf(NUR_Shader* shader) {
    return static_cast<InnerState*>(shader->state)->debugValues;
}
inline CodeHistory*& historyOf(NUR_Shader* shader) {
    return static_cast<InnerState*>(shader->state)->history;
}

}  // namespace tzc
