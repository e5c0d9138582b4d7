// What has been drawn. It keeps triangles, not pixels: the fragment stage runs only where somebody
// probes.
#pragma once

#include <future>
#include <memory>

#include "bed/program/hardware.h"

namespace conform {

using Color = std::array<float, 4>;

class Screen {
  public:
    Screen(int32_t width, int32_t height)
        : width_(width), height_(height), background_(width * height) {}

    void clear(const Color& color);
    // One point, line, triangle or strip, or one patch.
    void draw(const std::shared_ptr<Hardware>& hardware, Draw draw);
    // What each fragment of the next draws is, when the chip has no say in it.
    std::shared_future<Drawn::Fragment> givenFragment;
    Color pixel(int32_t x, int32_t y) const;
    // Runs all fragments now, as those that write memory must.
    void settle();
    // As a texture has them.
    void setPixels(const std::vector<uint32_t>& words);
    std::vector<uint32_t> words() const;

  private:
    struct Triangle {
        std::shared_ptr<Hardware> hardware;  // with the uniforms of its draw
        std::array<Drawn::Slots, 3> corners;
        uint32_t primitive;
        std::shared_future<Drawn::Fragment> givenFragment;
    };

    std::array<Drawn::Slots, 4> cornersOfLine(Drawn::Slots from, Drawn::Slots to) const;
    struct Place {
        double x, y;
        std::array<double, 3> shares;  // of the corners
        bool isInside, isFrontFacing;
    };
    Place placeOf(const Triangle& triangle, double x, double y) const;
    static Hardware::Pixel blend(const Triangle& triangle, const Place& place);
    std::optional<Color> shade(const Triangle& triangle, int32_t x, int32_t y) const;

    int32_t width_, height_;
    std::vector<Color> background_;
    std::vector<Triangle> triangles_;
};

}  // namespace conform
