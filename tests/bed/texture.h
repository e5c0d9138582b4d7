// What textures, images and neighbouring pixels hold, for all evaluators.
//
// A texture is a smooth function of its name and of every operand of the read, so that a wrong
// operand shows and a rounding error does not. It is the same function however the read is spelled.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

struct Picture;
struct Texture {
    std::string
        name;  // "tex[2]" for one of an array, "tex+filter" with a sampler that is bound apart
    uint32_t typeId;                                   // of the sampler
    std::shared_ptr<const Picture> picture = nullptr;  // in place of the function
};

// What a driver would say of every texture.
inline constexpr std::array<uint32_t, 4> kTextureSize = {16, 8, 4, 0};
inline constexpr uint32_t kTextureLevels = 4;

// The channels of a coordinate that count: those of the direction, and with them the layer, which
// lies in z at least.
uint32_t textureDirectionChannels(uint32_t samplerTypeId);
uint32_t textureCoordinateChannels(uint32_t samplerTypeId);

struct TextureRead {
    using Vector = std::array<float, 4>;
    enum class Kind {
        Sample,
        Fetch,   // by whole texels
        Gather,  // `number` is the component
        Multisample,
    };
    Kind kind = Kind::Sample;
    Vector coordinate = {};
    std::optional<float> level;  // else the gradients say it, or the neighbouring pixels
    float bias = 0;
    std::optional<std::array<Vector, 2>> gradients;
    Vector offset = {};  // in texels
    uint32_t number = 0;
    std::optional<float> reference;  // each channel says whether it is at most the depth
    bool givesIntegers = false;
};
std::array<uint32_t, 4> readTexture(const Texture& texture, TextureRead read);
// As the instruction answers: the level that is nearest, as an integer, and the one computed.
std::array<uint32_t, 4> queryTextureLevel(const Texture& texture, const TextureRead& read);

// The differences to the next pixel, as if every value changed in proportion to itself.
inline float derivativeX(float value) {
    return 0.5f * value;
}
inline float derivativeY(float value) {
    return -0.25f * value;
}

// An image lies in memory with four words to a texel, and two registers describe it.
struct ImageDescriptor {
    uint32_t address, rowBytes, widthAndHeight, slicesAndFormat;
    uint32_t sliceBytes, depth, orderAndType, unused;
};
inline constexpr uint32_t kImageTexelBytes = 16;
// The format of one whose texels are too wide for the chip: it keeps the first half of each in this
// image, twice, and the second in another one.
inline constexpr uint32_t kSplitTexels = 1;
struct ImageSize {
    uint32_t width = 4, height = 4;
};

// What an application has put into a texture. The nearest texel is read; without a level or
// gradients, that of the first level.
struct Picture {
    struct Level {
        ImageSize size;
        std::vector<uint32_t> words;  // four floats to a texel, row after row and layer after layer
        uint32_t layers = 1;
        bool hasOnlyRed = false;
    };
    std::vector<Level> levels;
    size_t firstLevel = 0;  // the others before it and behind the last are left out
    size_t lastLevel = 0;
    float bias = 0;
    bool usesLevels = true, blendsLevels = false;
    std::optional<std::array<float, 4>> border = {};  // else the edge goes on
    bool (*passes)(float reference, float texel) = [](float reference, float texel) {
        return reference <= texel;
    };
};
std::array<uint32_t, 4> readPicture(const Texture& texture, const TextureRead& read);
std::array<uint32_t, 4> queryPictureLevel(const Texture& texture, const TextureRead& read);

// It has the directions that the type has, and of slices four.
ImageDescriptor describeImage(uint32_t imageTypeId, uint32_t address, ImageSize size = {});
inline uint32_t imageBytes(const ImageDescriptor& image) {
    return image.sliceBytes * image.depth;
}
// `first` is the first register of the descriptor. Nothing outside the image.
std::optional<uint32_t> texelAddress(const std::array<uint32_t, 4>& first, uint32_t x, uint32_t y,
                                     uint32_t sliceAddress);
// Where a coordinate of GLSL leads.
std::optional<uint32_t> texelAddress(const std::array<uint32_t, 4>& first, uint32_t imageTypeId,
                                     const std::array<uint32_t, 4>& at);
// One of the offsets that an image load has in five bits each.
inline uint32_t texelOffset(uint32_t offsets, uint32_t channel) {
    return static_cast<uint32_t>(static_cast<int32_t>(offsets << (27 - 5 * channel)) >> 27);
}
