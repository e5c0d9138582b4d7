/*
 * Rasterises in software. draw() runs the vertex stages at once and keeps triangles, with points
 * and lines widened into pairs of them. The fragment stage runs later: pixel() asks the newest
 * triangle first and stops at a colour, while settle() goes through them in drawing order, writes
 * the colours into the background and drops the triangles. Both go through shade(), which finds
 * the pixel's place in the triangle, blends the corners for a quad of four pixels and runs the
 * fragment stage on it. Row 0 is the bottom one.
 */
#include "conform/screen.h"

#include <algorithm>
#include <ranges>

#include "conform/case.h"
#include "conform/tessellator.h"

namespace conform {
namespace {

double floatOf(uint32_t bits) {
    return std::bit_cast<float>(bits);
}

std::vector<std::vector<McChannels>> primitivesOf(const Drawn& patch) {
    const auto outer = std::bit_cast<Color>(patch.outerLevels),
               inner = std::bit_cast<Color>(patch.innerLevels);
    return tessellate(static_cast<Domain>(patch.tessellator[0]),
                      static_cast<Spacing>(patch.tessellator[1]), patch.tessellator[2] == 0, outer,
                      inner);
}

}  // namespace

void Screen::clear(const Color& color) {
    std::ranges::fill(background_, color);
    triangles_.clear();
}

void Screen::draw(const std::shared_ptr<Hardware>& hardware, Draw draw) {
    constexpr uint32_t kGeometryPrimitive = 0x441;  // 1 for points, 3 for lines
    draw.tessellator = primitivesOf;
    const Drawn drawn = hardware->runVertices(draw);
    const bool hasGeometry = hardware->states.contains(kGeometryPrimitive);
    // Vertices per primitive: a geometry state of 1 gives (1 + 1) / 2 = 1, and 3 gives 2.
    // Otherwise the tessellator's word or the count of vertices decides, capped at 3, so that four
    // vertices make a strip of two triangles.
    const uint32_t size =
        hasGeometry
            ? (hardware->field(kGeometryPrimitive, 0, 3) + 1) / 2
            : std::min<uint32_t>(
                  drawn.tessellator.empty() ? draw.vertices.size() : drawn.tessellator[2] + 1, 3);
    const auto add = [&](const Drawn::Slots& a, const Drawn::Slots& b, const Drawn::Slots& c) {
        triangles_.push_back({hardware, {a, b, c}, draw.primitive, givenFragment});
    };
    const std::vector<Drawn::Slots>& vertices = drawn.vertices;
    for (uint32_t i = 0, first = 0; i < vertices.size(); ++i) {
        // A restart begins a new strip at this vertex: with size 3 and a restart at 4, vertices 4
        // and 5 complete nothing and 6 completes a triangle.
        if (std::ranges::count(drawn.restarts, i)) first = i;
        if (i + 1 < first + size) continue;
        if (size < 3) {
            // With size 1 both ends are the same vertex, which cornersOfLine() takes for a point.
            const auto corners = cornersOfLine(vertices[i + 1 - size], vertices[i]);
            add(corners[0], corners[1], corners[2]);
            add(corners[1], corners[2], corners[3]);
        } else {
            // Odd triangles of a strip swap their first two vertices to keep the winding, so i = 3
            // gives 2, 1, 3. The newest vertex stays last, because blend() hands on the last
            // corner as the provoking one.
            const uint32_t turned = (i - first) % 2;
            add(vertices[i - 2 + turned], vertices[i - 1 - turned], vertices[i]);
        }
    }
}

// A line is as wide as a pixel, and a point as long too.
std::array<Drawn::Slots, 4> Screen::cornersOfLine(Drawn::Slots from, Drawn::Slots to) const {
    const auto length = [&](uint32_t axis) {
        const auto place = [&](const Drawn::Slots& vertex) {
            return floatOf(vertex.at(0)[axis]) / floatOf(vertex[0][3]);
        };
        return (place(to) - place(from)) / 2 * (axis ? height_ : width_);
    };
    const auto moved = [&](Drawn::Slots vertex, uint32_t axis, double pixels) {
        const double distance = 2 * pixels / (axis ? height_ : width_) * floatOf(vertex[0][3]);
        vertex[0][axis] =
            std::bit_cast<uint32_t>(static_cast<float>(floatOf(vertex[0][axis]) + distance));
        return vertex;
    };
    // This is 1, for y, when the line is more flat than steep: it is widened along the axis in
    // which it runs less.
    const uint32_t across = std::abs(length(1)) <= std::abs(length(0));
    if (from == to) {
        from = moved(from, 1 - across, -0.5);
        to = moved(to, 1 - across, 0.5);
    }
    // The two corners at the end come last, so that both triangles have a provoking corner from
    // the end of the line.
    return {moved(from, across, -0.5), moved(from, across, 0.5), moved(to, across, -0.5),
            moved(to, across, 0.5)};
}

// Where the point lies: inside only with three shares of at least 0. Their sum is 1.
Screen::Place Screen::placeOf(const Triangle& triangle, double x, double y) const {
    const auto distance = [&](size_t corner, size_t axis) {
        const McChannels& position = triangle.corners[corner % 3].at(0);
        const double place = (floatOf(position[axis]) / floatOf(position[3]) + 1) / 2;
        return axis ? place * height_ - y : place * width_ - x;
    };
    Place place = {.x = x, .y = y};
    double area = 0;
    // A share starts as twice the signed area between the point and the other two corners; the
    // three add up to that of the whole triangle.
    for (size_t i = 0; i < 3; ++i)
        area += place.shares[i] =
            distance(i + 1, 0) * distance(i + 2, 1) - distance(i + 1, 1) * distance(i + 2, 0);
    // Dividing by the signed sum makes either winding count as inside. Without any area the
    // results are NaN or infinities of both signs, and nothing is covered.
    for (double& share : place.shares) share /= area;
    place.isInside = std::ranges::all_of(place.shares, [](double share) { return share >= 0; });
    place.isFrontFacing = area > 0;
    return place;
}

Hardware::Pixel Screen::blend(const Triangle& triangle, const Place& place) {
    std::array<double, 3> perspective = place.shares;
    double inverseW = 0, depth = 0;
    for (size_t i = 0; i < 3; ++i) {
        const McChannels& position = triangle.corners[i][0];
        // A share over w is linear on the screen; dividing by the sum of the three below gives
        // shares that are right in perspective.
        inverseW += perspective[i] /= floatOf(position[3]);
        depth += perspective[i] * floatOf(position[2]);
    }
    for (double& share : perspective) share /= inverseW;
    const auto blendWith = [&](const std::array<double, 3>& shares) {
        Drawn::Slots blended = triangle.corners[2];
        for (size_t slot = 0; slot < blended.size(); ++slot) {
            for (size_t channel = 0; channel < 4; ++channel) {
                std::array<uint32_t, 3> bits;
                for (size_t i = 0; i < 3; ++i) bits[i] = triangle.corners[i][slot][channel];
                // What is the same in all corners stays so to the bit.
                if (bits[0] == bits[1] && bits[1] == bits[2]) continue;
                double sum = 0;
                for (size_t i = 0; i < 3; ++i) sum += shares[i] * floatOf(bits[i]);
                blended[slot][channel] = std::bit_cast<uint32_t>(static_cast<float>(sum));
            }
        }
        blended[0] = mcFloats(place.x, place.y, (depth + 1) / 2, inverseW);
        return blended;
    };
    // The last corner provokes.
    return {blendWith(perspective), blendWith(place.shares), triangle.corners[2], !place.isInside};
}

// Nothing when the pixel lies outside, or the fragment is discarded.
std::optional<Color> Screen::shade(const Triangle& triangle, int32_t x, int32_t y) const {
    const Place place = placeOf(triangle, x + 0.5, y + 0.5);
    if (!place.isInside) return std::nullopt;
    // The quad starts at even coordinates: pixel (5, 2) lies in the one from (4, 2) and has index
    // 1 there. Neighbours outside the triangle are blended too, and marked as outside.
    std::vector<Hardware::Pixel> quad;
    for (int32_t i = 0; i < 4; ++i)
        quad.push_back(
            blend(triangle, placeOf(triangle, x - x % 2 + i % 2 + 0.5, y - y % 2 + i / 2 + 0.5)));
    const Drawn::Fragment fragment =
        triangle.givenFragment.valid()
            ? triangle.givenFragment.get()
            : triangle.hardware->runFragment({.primitive = triangle.primitive,
                                              .isFrontFacing = place.isFrontFacing,
                                              .samplePosition = {0.5f, 0.5f}},
                                             quad, x % 2 + 2 * (y % 2));
    if (fragment.isKilled || fragment.colors.empty()) return std::nullopt;
    return std::bit_cast<Color>(fragment.colors.begin()->second);
}

Color Screen::pixel(int32_t x, int32_t y) const {
    for (const Triangle& triangle : std::views::reverse(triangles_)) {
        if (const auto color = shade(triangle, x, y)) return *color;
    }
    return background_.at(y * width_ + x);
}

// On the edge between two triangles of a draw, only the first one has the pixel.
void Screen::settle() {
    constexpr double kEdge = 1e-9;
    for (int32_t i = 0; i < width_ * height_; ++i) {
        const int32_t x = i % width_, y = i / width_;
        // Triangles of one draw share their Hardware object, so the pointer tells draws apart, and
        // a later draw still gets the same edge.
        const Hardware* drawnOnEdge = nullptr;
        for (const Triangle& triangle : triangles_) {
            const Place place = placeOf(triangle, x + 0.5, y + 0.5);
            if (!place.isInside) continue;
            const bool isOnEdge = std::ranges::min(place.shares) < kEdge;
            if (isOnEdge && drawnOnEdge == triangle.hardware.get()) continue;
            if (isOnEdge) drawnOnEdge = triangle.hardware.get();
            if (const auto color = shade(triangle, x, y)) background_[i] = *color;
        }
    }
    // Kept triangles would run their fragments, and their writes to memory, again in pixel().
    triangles_.clear();
}

void Screen::setPixels(const std::vector<uint32_t>& words) {
    for (size_t i = 0; i < words.size(); ++i)
        background_.at(i / 4)[i % 4] = std::bit_cast<float>(words[i]);
}

std::vector<uint32_t> Screen::words() const {
    std::vector<uint32_t> words;
    for (const Color& color : background_)
        for (const float channel : color) words.push_back(std::bit_cast<uint32_t>(channel));
    return words;
}

}  // namespace conform
