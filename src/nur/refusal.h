// How a refusal names what a front end has made.
#pragma once

#include "nur/views.h"
#include "support/refuse.h"
#include "tzc/nur/symbol.h"

namespace tzc {

inline const char* stageName(const NUR_Shader* shader) {
    switch (shader->kind) {
        case NUR_SHADER_VERTEX:
            return "vertex";
        case NUR_SHADER_TC:
            return "tessellation control";
        case NUR_SHADER_TE:
            return "tessellation evaluation";
        case NUR_SHADER_GEOMETRY:
            return "geometry";
        case NUR_SHADER_FRAGMENT:
            return "fragment";
        case NUR_SHADER_COMPUTE:
            return "compute";
        default:
            return "library";
    }
}

inline const char* nameOf(const NUR_Symbol* symbol) {
    return NUR_Symbol_GetNameString(shaderOf(symbol), symbol);
}

}  // namespace tzc
