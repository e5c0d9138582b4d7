// What a compile remembers of a shader, besides the record that everybody sees.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

struct DebugValues;

struct InnerState : NUR_CompileState {
    DebugValues* debugValues;  // see codegen/debug_values.h; null without debug information
};

inline DebugValues*& debugValuesOf(NUR_Shader* shader) {
    return static_cast<InnerState*>(shader->state)->debugValues;
}

}  // namespace tzc
