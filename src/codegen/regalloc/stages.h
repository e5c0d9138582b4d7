// The stages whose inputs and outputs lie in attribute memory. They find a vertex there through
// maps, which the chip puts into registers: one register for eight vertices.
#pragma once

#include "nur/code/questions.h"
#include "tzc/nur/nur.h"

namespace tzc::ra {

inline constexpr uint32_t kVerticesPerMap = 8;

inline uint32_t inputVertexCountOf(const NUR_Shader* shader) {
    if (shader->kind != NUR_SHADER_GEOMETRY) return shader->layout.tess.inputVertexCount;
    return verticesPerPrimitive(shader->layout.geometry.inputPrimitive);
}

inline uint32_t lastMapOf(uint32_t vertexCount) {
    return vertexCount ? (vertexCount - 1) / kVerticesPerMap : 0;
}

// Of a tessellation stage, whose input maps begin in register 1.
inline uint32_t firstOutputMapReg(const NUR_Shader* shader) {
    return lastMapOf(shader->layout.tess.inputVertexCount) + 2;
}

}  // namespace tzc::ra
