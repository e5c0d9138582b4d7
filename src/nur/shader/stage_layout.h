// The fields of NUR_StageLayout::tess.code, by which a shader says how patches are cut up, and what
// the tessellator reads for that. Their values are the NUR_TESS_* of tzc/nur/setters.h; point mode
// has 0 and 1.
#pragma once

#include <cstdint>

namespace tzc {

struct TessField {
    uint32_t shift;
    uint32_t mask;
    uint32_t unset;  // what it holds until the shader says something
};
inline constexpr TessField kTessDomain = {0, 0xf, 3};
inline constexpr TessField kTessSpacing = {4, 0x7, 3};
inline constexpr TessField kTessOrder = {7, 0x7, 2};
inline constexpr TessField kTessPointMode = {10, 0x3, 0};

inline uint32_t tessField(uint32_t code, TessField field) {
    return code >> field.shift & field.mask;
}

// What a value adds to the code.
constexpr uint32_t inTessField(uint32_t value, TessField field) {
    return (value & field.mask) << field.shift;
}

inline constexpr uint16_t kUnsetTessCode =
    inTessField(kTessDomain.unset, kTessDomain) | inTessField(kTessSpacing.unset, kTessSpacing) |
    inTessField(kTessOrder.unset, kTessOrder) | inTessField(kTessPointMode.unset, kTessPointMode);

// The tessellator reads as many levels as a patch has sides, and further ones for its inside: these
// of gl_TessLevelOuter and gl_TessLevelInner, by the domain.
struct TessLevels {
    uint32_t outer;
    uint32_t inner;
};
inline constexpr TessLevels kTessLevels[] = {{3, 1}, {4, 2}, {2, 0}};

// How often a geometry stage may run for each primitive, and how many vertices it may emit each
// time.
inline constexpr uint32_t kMostInvocations = 127, kMostEmittedVertices = 511;

}  // namespace tzc
