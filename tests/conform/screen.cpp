#include "conform/screen.h"

#include <algorithm>
#include <ranges>

#include "conform/case.h"

namespace conform {
namespace {

enum Domain {
    kTriangles,
    kQuads
};

double floatOf(uint32_t bits) {
    return std::bit_cast<float>(bits);
}

// The corners of the triangles that the tessellator makes of a patch. A draw on a copy of the
// chip tells the domain and the levels.
std::vector<std::vector<McChannels>> tessellate(Hardware hardware, Draw draw) {
    draw.tessCoords = {mcFloats(1, 0, 0), mcFloats(0, 1, 0), mcFloats(0, 0, 1)};
    const Drawn drawn = hardware.runVertices(draw);
    if (drawn.tessellator.empty()) notTranslated("a patch without a control stage");
    const uint32_t domain = drawn.tessellator[0];
    if (domain > kQuads) notTranslated("isolines");
    const std::span outer(drawn.outerLevels.data(), domain == kQuads ? 4 : 3);
    if (std::ranges::any_of(outer, [](uint32_t level) { return !(floatOf(level) > 0); })) return {};
    if (std::ranges::any_of(outer, [](uint32_t level) { return floatOf(level) > 1; }))
        notTranslated("tessellation levels above 1");
    if (domain == kTriangles) return {draw.tessCoords};
    return {{mcFloats(0, 0), mcFloats(1, 0), mcFloats(0, 1)},
            {mcFloats(0, 1), mcFloats(1, 0), mcFloats(1, 1)}};
}

}  // namespace

void Screen::clear(const Color& color) {
    background_ = color;
    triangles_.clear();
}

void Screen::draw(const std::shared_ptr<Hardware>& hardware, Draw draw, bool isPatch) {
    if (!isPatch) return addStrips(hardware, draw);
    for (std::vector<McChannels>& corners : tessellate(*hardware, draw)) {
        draw.tessCoords = std::move(corners);
        addStrips(hardware, draw);
    }
}

void Screen::addStrips(const std::shared_ptr<Hardware>& hardware, const Draw& draw) {
    const Drawn drawn = hardware->runVertices(draw);
    for (uint32_t i = 0, first = 0; i < drawn.vertices.size(); ++i) {
        if (std::ranges::count(drawn.restarts, i)) first = i;
        if (i < first + 2) continue;
        const uint32_t turned = (i - first) % 2;
        triangles_.push_back(
            {hardware,
             {drawn.vertices[i - 2 + turned], drawn.vertices[i - 1 - turned], drawn.vertices[i]},
             draw.primitive,
             givenFragment});
    }
}

// Nothing when the point lies outside, or the fragment is discarded.
std::optional<Color> Screen::shade(const Triangle& triangle, double x, double y) const {
    const auto valueAt = [&](size_t corner, size_t slot, size_t channel) {
        return floatOf(triangle.corners[corner % 3].at(slot)[channel]);
    };
    const auto distance = [&](size_t corner, size_t axis) {
        const double place = (valueAt(corner, 0, axis) / valueAt(corner, 0, 3) + 1) / 2;
        return axis ? place * height_ - y : place * width_ - x;
    };
    double shares[3], area = 0;
    for (size_t i = 0; i < 3; ++i)
        area += shares[i] =
            distance(i + 1, 0) * distance(i + 2, 1) - distance(i + 1, 1) * distance(i + 2, 0);
    double inverseW = 0, depth = 0;
    for (size_t i = 0; i < 3; ++i) {
        if (!(shares[i] / area >= 0)) return std::nullopt;
        shares[i] /= area * valueAt(i, 0, 3);
        inverseW += shares[i];
        depth += shares[i] * valueAt(i, 0, 2);
    }

    // The last corner provokes. What is the same in all three stays so to the bit.
    const Drawn::Slots& flat = triangle.corners[2];
    Drawn::Slots blended = flat;
    for (size_t slot = 1; slot < flat.size(); ++slot) {
        for (size_t channel = 0; channel < 4; ++channel) {
            double sum = 0;
            for (size_t i = 0; i < 3; ++i) sum += shares[i] / inverseW * valueAt(i, slot, channel);
            const uint32_t bits = flat[slot][channel];
            if (triangle.corners[0][slot][channel] != bits ||
                triangle.corners[1][slot][channel] != bits)
                blended[slot][channel] = std::bit_cast<uint32_t>(static_cast<float>(sum));
        }
    }
    blended[0] = mcFloats(x, y, (depth + 1) / 2, inverseW);

    const Drawn::Fragment fragment =
        triangle.givenFragment.valid()
            ? triangle.givenFragment.get()
            : triangle.hardware->runFragment(
                  {.primitive = triangle.primitive, .isFrontFacing = area > 0}, flat, blended);
    if (fragment.isKilled || fragment.colors.empty()) return std::nullopt;
    return std::bit_cast<Color>(fragment.colors.begin()->second);
}

Color Screen::pixel(int32_t x, int32_t y) const {
    for (const Triangle& triangle : std::views::reverse(triangles_)) {
        if (const auto color = shade(triangle, x + 0.5, y + 0.5)) return *color;
    }
    return background_;
}

}  // namespace conform
