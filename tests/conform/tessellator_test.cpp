// The triangles of a patch cover it once, without cracks, and its border has the segments that the
// outer levels ask for.
#include "conform/tessellator.h"

#include <gmock/gmock.h>

#include <cmath>
#include <map>

using namespace conform;

namespace {

// The channels hold the bits of a float, so they are reinterpreted and not converted.
float at(const McChannels& point, size_t axis) {
    return std::bit_cast<float>(point[axis]);
}

struct Patch {
    Domain domain;
    Spacing spacing;
    // Entries that a row leaves out are 0. For triangles the fourth outer and the second inner
    // level are not read.
    std::array<float, 4> outer;
    std::array<float, 2> inner;
    size_t triangles;
    std::vector<int> border;  // segments at u = 0, v = 0, and then w = 0, or u = 1 and v = 1
};

// The sums count triangles from the border inwards. For the quad of 5 by 3, the border gives 2 + 4
// + 7 + 6 = 19, the ring of 3 by 1 inside it gives 8, and the last strip 3 + 3 = 6.
const Patch kPatches[] = {
    {kTriangles, kEqual, {1, 1, 1}, {1}, 1, {1, 1, 1}},
    {kTriangles, kEqual, {1, 1, 1}, {0.5}, 1, {1, 1, 1}},
    {kTriangles, kEqual, {1, 0, 1}, {1}, 0, {0, 0, 0}},
    {kTriangles, kEqual, {1, 2, 1}, {1}, 4, {1, 2, 1}},
    {kTriangles, kEqual, {3, 1, 4.5f}, {5}, 9 + 9 + 9 + 3 + 1, {3, 1, 5}},
    {kTriangles, kFractionalOdd, {1, 2, 1}, {1}, 5 + 3 + 1, {1, 3, 1}},
    {kQuads, kEqual, {1, 1, 1, 1}, {1, 1}, 2, {1, 1, 1, 1}},
    {kQuads, kEqual, {2, 4, 7, 6}, {5, 3}, 19 + 8 + 6, {2, 4, 7, 6}},
    {kQuads, kFractionalEven, {1, 2, 3, 4}, {4, 4}, 12 + 8 + 8, {2, 2, 4, 4}},
};

TEST(Tessellator, CoversThePatchOnce) {
    for (const Patch& patch : kPatches) {
        const auto triangles =
            tessellate(patch.domain, patch.spacing, false, patch.outer, patch.inner);
        EXPECT_EQ(triangles.size(), patch.triangles);
        double area = 0;
        std::map<std::pair<McChannels, McChannels>, int> edges;
        for (const std::vector<McChannels>& corners : triangles) {
            const auto across = [&](size_t corner, size_t axis) {
                return at(corners[corner], axis) - at(corners[0], axis);
            };
            // Twice the signed area in u and v. It is above 0 only if the corners run
            // counterclockwise and do not lie on one line.
            const double twice = across(1, 0) * across(2, 1) - across(2, 0) * across(1, 1);
            EXPECT_GT(twice, 0);
            area += twice / 2;
            for (size_t i = 0; i < 3; ++i) {
                // An edge between two triangles is run once each way and comes to 0, provided that
                // both have exactly the same bits for its ends.
                ++edges[{corners[i], corners[(i + 1) % 3]}];
                --edges[{corners[(i + 1) % 3], corners[i]}];
            }
        }
        // In u and v a triangular patch is half of the unit square.
        const double whole = patch.domain == kQuads ? 1 : 0.5;
        EXPECT_NEAR(area, patch.triangles ? whole : 0, 1e-5);

        std::vector<int> border(patch.border.size());
        for (const auto& [edge, count] : edges) {
            // An edge with one triangle also leaves a -1 under its reversed key, which must not be
            // counted again.
            if (count <= 0) continue;
            for (size_t side = 0; side < border.size(); ++side) {
                const size_t axis = patch.domain == kQuads ? side % 2 : side;
                const float place = side < 2 || patch.domain != kQuads ? 0 : 1;
                // Exact comparison works on the border, since a coordinate that both corners of a
                // side share has only 0 added to it in between.
                border[side] += at(edge.first, axis) == place && at(edge.second, axis) == place;
            }
            EXPECT_EQ(count, 1);
        }
        EXPECT_EQ(border, patch.border);
    }
}

TEST(Tessellator, GivesLinesAndPointsToo) {
    const std::array<float, 4> outer = {2, 1.5f};
    const auto lines = tessellate(kIsolines, kFractionalOdd, false, outer, {});
    // Level 1.5 rounds up to 2 and then to the odd 3, so two lines have three segments each. The
    // fourth of them begins the second line, at 1 / 2.
    EXPECT_EQ(lines.size(), 6u);
    EXPECT_EQ(lines[3], (std::vector{mcFloats(0, 0.5), mcFloats(1.0 / 3, 0.5)}));
    // Each line has four distinct points, as neighbouring segments share one.
    EXPECT_EQ(tessellate(kIsolines, kFractionalOdd, true, outer, {}).size(), 8u);
    const std::array<float, 4> ones = {1, 1, 1, 1};
    EXPECT_EQ(tessellate(kQuads, kEqual, true, ones, ones).size(), 4u);
}

}  // namespace
