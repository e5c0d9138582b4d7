/*
 * Cuts a patch into triangles, lines or points by its outer and inner levels. Levels first become
 * whole counts of segments. Triangles and quads are then worked from the border inwards: each new
 * ring is joined to the one around it, and what is left in the middle is closed last. Isolines
 * take a shorter way without rings. Points are gathered from the finished primitives, where a
 * shared vertex counts once only if its channels are equal.
 */
#include "conform/tessellator.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace conform {
namespace {

using Point = std::array<double, 3>;

// Rounds up first and then to the parity asked for: 4.5 gives 5 when equal or odd and 6 when even.
// Powers of two are treated like equal spacing.
int segmentsFor(float level, Spacing spacing) {
    constexpr float kMostSegments = 64;
    const int count = static_cast<int>(std::ceil(std::clamp(level, 1.0f, kMostSegments)));
    if (spacing == kFractionalOdd) return count | 1;
    return spacing == kFractionalEven ? count + count % 2 : count;
}

// A closed line around the middle of the patch, with a side for each of its corners.
struct Ring {
    std::vector<Point> corners;
    // The count at i belongs to the side from corner i to the next. It is 0 where the ring has
    // shrunk to a line or a point.
    std::vector<int> segments;

    // Both ends are included, so n segments give n + 1 points and 0 segments give the first corner
    // alone. The last side leads back to corner 0.
    std::vector<Point> side(size_t index) const {
        const Point &first = corners[index], &last = corners[(index + 1) % corners.size()];
        std::vector<Point> points(segments[index] + 1, first);
        for (int i = 1; i <= segments[index]; ++i)
            for (size_t axis = 0; axis < first.size(); ++axis)
                points[i][axis] += (last[axis] - first[axis]) * i / segments[index];
        return points;
    }
    int least() const { return *std::ranges::min_element(segments); }
};

class Tessellation {
  public:
    // `inner` has the segments of each side but for the outer ring.
    void fill(Ring ring, const std::vector<int>& inner) {
        // Each ring is scaled from these corners and not from the ring before it, so that 2 *
        // depth / level is the whole way to the middle.
        const Ring outermost = ring;
        Point middle = {};
        for (const Point& corner : ring.corners)
            for (size_t i = 0; i < middle.size(); ++i) middle[i] += corner[i] / inner.size();
        // A ring has two segments fewer on each side than the one around it: 5 leaves 3 and then
        // 1, 4 leaves 2 and then 0.
        for (int depth = 1; std::ranges::min(inner) >= 2 * depth; ++depth) {
            Ring next = outermost;
            for (size_t i = 0; i < inner.size(); ++i) {
                next.segments[i] = inner[i] - 2 * depth;
                // The two directions of a quad have levels of their own.
                for (size_t axis = 0; axis < middle.size(); ++axis) {
                    const int level = inner[inner.size() == 4 ? axis % 2 : i];
                    double& place = next.corners[i][axis];
                    // At level 5 the first ring of a quad moves a place from 0 by 0.5 * 2 / 5 to
                    // 0.2, which is one segment.
                    place += (middle[axis] - place) * 2 * depth / level;
                }
            }
            for (size_t i = 0; i < inner.size(); ++i) join(ring.side(i), next.side(i));
            ring = std::move(next);
        }
        // A side without segments means a ring without area, and the last join has already closed
        // the patch.
        if (!ring.least()) return;
        if (inner.size() == 3) return add(ring.corners[0], ring.corners[1], ring.corners[2]);
        // One direction has a single segment by now, so one strip along the other fills the rest:
        // 5 by 3 leaves 3 by 1, or six triangles. The opposite side is reversed because join needs
        // both lines to run the same way.
        const size_t longest = ring.segments[0] < ring.segments[1];
        std::vector<Point> opposite = ring.side(longest + 2);
        std::ranges::reverse(opposite);
        join(ring.side(longest), opposite);
    }

    std::vector<std::vector<McChannels>> triangles;

  private:
    void add(const Point& a, const Point& b, const Point& c) {
        std::vector<McChannels>& triangle = triangles.emplace_back();
        for (const Point* point : {&a, &b, &c})
            triangle.push_back(mcFloats((*point)[0], (*point)[1], (*point)[2]));
    }

    // Two lines side by side.
    void join(const std::vector<Point>& right, const std::vector<Point>& left) {
        const size_t rights = right.size() - 1, lefts = left.size() - 1;
        // Steps along the line whose next point comes earlier as a share of its length, compared
        // by products so that 0 segments divide nothing. Each segment of either line gives one
        // triangle. The second line must lie to the left of the first, or the winding turns round.
        for (size_t i = 0, j = 0; i < rights || j < lefts;) {
            if (j == lefts || (i < rights && (i + 1) * lefts <= (j + 1) * rights)) {
                add(right[i], right[i + 1], left[j]);
                ++i;
            } else {
                add(right[i], left[j + 1], left[j]);
                ++j;
            }
        }
    }
};

std::vector<std::vector<McChannels>> trianglesOf(Domain domain, Spacing spacing,
                                                 std::span<const float> outer,
                                                 std::span<const float> inner) {
    // Side 0 of a quad lies on v = 0, which outer[1] divides; side 0 of a triangle has w = 0 and
    // takes outer[2].
    const std::vector<size_t> outerOfSide =
        domain == kQuads ? std::vector<size_t>{1, 2, 3, 0} : std::vector<size_t>{2, 0, 1};
    Ring ring;
    ring.corners = domain == kQuads ? std::vector<Point>{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}
                                    : std::vector<Point>{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    std::vector<int> innerOfSide;
    for (size_t i = 0; i < outerOfSide.size(); ++i) {
        // Put this way, the test drops the patch for NaN as well as for 0 and negative levels.
        if (!(outer[outerOfSide[i]] > 0)) return {};
        ring.segments.push_back(segmentsFor(outer[outerOfSide[i]], spacing));
        innerOfSide.push_back(segmentsFor(inner[domain == kQuads ? i % 2 : 0], spacing));
    }
    // Only a patch without any division has none inside.
    if (std::ranges::max(innerOfSide) > 1 || std::ranges::max(ring.segments) > 1)
        for (int& segments : innerOfSide)
            if (segments == 1) segments = spacing == kFractionalOdd ? 3 : 2;
    Tessellation tessellation;
    tessellation.fill(std::move(ring), innerOfSide);
    return std::move(tessellation.triangles);
}

std::vector<std::vector<McChannels>> linesOf(Spacing spacing, std::span<const float> outer) {
    if (!(outer[0] > 0 && outer[1] > 0)) return {};
    // The lines keep equal distances whatever the spacing, which applies only to the segments
    // along them.
    const int count = segmentsFor(outer[0], kEqual), segments = segmentsFor(outer[1], spacing);
    std::vector<std::vector<McChannels>> lines;
    for (int i = 0; i < count * segments; ++i) {
        const double along = i % segments, place = i / segments / (1.0 * count);
        lines.push_back(
            {mcFloats(along / segments, place), mcFloats((along + 1) / segments, place)});
    }
    return lines;
}

}  // namespace

std::vector<std::vector<McChannels>> tessellate(Domain domain, Spacing spacing, bool givesPoints,
                                                std::span<const float> outer,
                                                std::span<const float> inner) {
    const std::vector<std::vector<McChannels>> primitives =
        domain == kIsolines ? linesOf(spacing, outer) : trianglesOf(domain, spacing, outer, inner);
    if (!givesPoints) return primitives;
    std::set<McChannels> points;
    for (const std::vector<McChannels>& vertices : primitives)
        points.insert(vertices.begin(), vertices.end());
    std::vector<std::vector<McChannels>> each;
    for (const McChannels& point : points) each.push_back({point});
    return each;
}

}  // namespace conform
