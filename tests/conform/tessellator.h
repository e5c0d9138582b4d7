// Where the chip's tessellator puts the triangles, lines or points of a patch.
#pragma once

#include <span>
#include <vector>

#include "bed/machine/machine.h"

namespace conform {

// As the chip's states number them.
enum Domain {
    kTriangles,
    kQuads,
    kIsolines
};
enum Spacing {
    kEqual,
    kPowersOfTwo,
    kFractionalOdd,
    kFractionalEven
};

// The vertices of each primitive. Segments of fractional length are as long as the others.
std::vector<std::vector<McChannels>> tessellate(Domain domain, Spacing spacing, bool givesPoints,
                                                std::span<const float> outer,
                                                std::span<const float> inner);

}  // namespace conform
