// Reads what an application has put into a texture.
#include <algorithm>
#include <bit>
#include <cmath>
#include <string_view>

#include "bed/texture.h"
#include "nur/type/table.h"

namespace {

using Vector = TextureRead::Vector;

// Takes one read from coordinate to four floats: read picks the levels, readLevel turns the
// coordinate into texels, texel fetches the words and compared applies a reference if there is
// one. It refers to the picture and the read, so both must outlive it.
class Reader {
  public:
    Reader(const Texture& texture, const TextureRead& read)
        : picture_(*texture.picture),
          read_(read),
          directions_(textureDirectionChannels(texture.typeId)),
          hasLayers_(textureCoordinateChannels(texture.typeId) != directions_),
          fetches_(read.kind == TextureRead::Kind::Fetch),
          countsTexels_(fetches_ ||
                        std::string_view(tzc::builtinType(texture.typeId).name).find("rect") !=
                            std::string_view::npos) {}

    // Before it is held to the levels that there are.
    float level() const {
        if (read_.kind == TextureRead::Kind::Gather) return 0;
        if (fetches_) return read_.level.value_or(0);
        const float bias = read_.bias + picture_.bias;
        if (read_.level || !read_.gradients) return read_.level.value_or(0) + bias;
        const auto length = [&](const Vector& gradient) {
            const ImageSize size = firstLevel().size;
            return std::hypot(gradient[0] * static_cast<float>(size.width),
                              gradient[1] * static_cast<float>(size.height));
        };
        // The longer gradient counts, in texels of the first level. A gradient of (0.01, 0) on a
        // width of 400 covers 4 texels, which gives level 2 before the bias.
        const float longest =
            std::max(length((*read_.gradients)[0]), length((*read_.gradients)[1]));
        // Two gradients of zero would give minus infinity; the lower bound keeps the level finite.
        return std::log2(std::max(longest, 1e-15f)) + bias;
    }

    float heldLevel() const {
        const auto last = static_cast<float>(
            picture_.usesLevels || fetches_ ? picture_.lastLevel - picture_.firstLevel : 0);
        const float held = std::clamp(level(), 0.0f, last);
        // Without blending the nearest level is taken, and a half goes down: 1.5 gives 1, and 1.6
        // gives 2.
        return picture_.blendsLevels ? held : std::ceil(held - 0.5f);
    }

    Vector read() const {
        // At level 1.25 the result lies a quarter of the way from level 1 to level 2. At a whole
        // level both reads are the same and the share is 0.
        const float level = heldLevel(), share = level - std::floor(level);
        Vector texel = readLevel(std::floor(level));
        const Vector next = readLevel(std::ceil(level));
        for (uint32_t i = 0; i < 4; ++i) texel[i] += (next[i] - texel[i]) * share;
        return texel;
    }

  private:
    const Picture::Level& firstLevel() const { return picture_.levels.at(picture_.firstLevel); }

    Vector readLevel(float number) const {
        const Picture::Level& level =
            picture_.levels.at(picture_.firstLevel + static_cast<size_t>(number));
        // A direction that the texture lacks stays at 0. Otherwise 0.5 on a size of 8 with an
        // offset of 1 gives 5.
        const auto placeOn = [&](uint32_t axis, uint32_t size) {
            if (!(directions_ >> axis & 1)) return 0.0f;
            return read_.coordinate[axis] * static_cast<float>(countsTexels_ ? 1 : size) +
                   read_.offset[axis];
        };
        const float x = placeOn(0, level.size.width), y = placeOn(1, level.size.height);
        if (read_.kind != TextureRead::Kind::Gather) return texel(level, x, y);
        // The four neighbours in the order of the result: around (2, 2) they are the texels (1,
        // 2), (2, 2), (2, 1) and (1, 1).
        constexpr float kRight[] = {-0.5f, 0.5f, 0.5f, -0.5f}, kUp[] = {0.5f, 0.5f, -0.5f, -0.5f};
        Vector gathered;
        for (uint32_t i = 0; i < 4; ++i)
            gathered[i] = texel(level, x + kRight[i], y + kUp[i])[read_.number & 3];
        return gathered;
    }

    Vector texel(const Picture::Level& level, float x, float y) const {
        const auto width = static_cast<float>(level.size.width),
                   height = static_cast<float>(level.size.height);
        const bool isInside = x >= 0 && x < width && y >= 0 && y < height;
        if (!isInside && fetches_) return {};
        if (!isInside && picture_.border) return compared(*picture_.border);
        const auto held = [](float place, float size) {
            return static_cast<size_t>(std::clamp(std::floor(place), 0.0f, size - 1));
        };
        const size_t layer =
            hasLayers_ ? held(read_.coordinate[2] + 0.5f, static_cast<float>(level.layers)) : 0;
        // Layers lie one behind the other, with four words for a texel: layer 1, y 2 and x 3 of a
        // level 8 wide and 4 high begin at ((4 + 2) * 8 + 3) * 4 = 204.
        const size_t first =
            ((layer * level.size.height + held(y, height)) * level.size.width + held(x, width)) * 4;
        Vector texel;
        for (uint32_t i = 0; i < 4; ++i) texel[i] = std::bit_cast<float>(level.words.at(first + i));
        return compared(texel);
    }

    Vector compared(Vector texel) const {
        // The first component is tested and the outcome fills all four, so a gather may pick any
        // of them.
        if (read_.reference) texel.fill(picture_.passes(*read_.reference, texel[0]));
        return texel;
    }

    const Picture& picture_;
    const TextureRead& read_;
    uint32_t directions_;
    bool hasLayers_, fetches_, countsTexels_;
};

}  // namespace

std::array<uint32_t, 4> readPicture(const Texture& texture, const TextureRead& read) {
    std::array<uint32_t, 4> words;
    std::ranges::transform(Reader(texture, read).read(), words.begin(), [&](float value) {
        // By way of a signed integer, as a negative float has no defined conversion to an unsigned
        // one; -1 becomes 0xffffffff.
        return read.givesIntegers ? static_cast<uint32_t>(static_cast<int32_t>(value))
                                  : std::bit_cast<uint32_t>(value);
    });
    return words;
}

std::array<uint32_t, 4> queryPictureLevel(const Texture& texture, const TextureRead& read) {
    const Reader reader(texture, read);
    // The cast drops the fraction, so a blended level of 1.75 is reported as 1.
    const auto held = static_cast<uint32_t>(reader.heldLevel());
    return {held, std::bit_cast<uint32_t>(reader.level())};
}
