// Where the chip's tessellator puts the triangles of a patch.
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

// The corners of each triangle. Segments of fractional length are as long as the others.
std::vector<std::vector<McChannels>> tessellate(Domain domain, Spacing spacing,
                                                std::span<const float> outer,
                                                std::span<const float> inner);

}  // namespace conform
