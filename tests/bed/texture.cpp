/*
 * Computes what texture reads, level queries and image addresses give, without any stored texels
 * unless a texture has a picture, which readPicture() then answers for. A read first gets its
 * offset added to the coordinate; a gather is split into four plain samples that go through
 * readTexture() again. The operands are then summed into one phase, and a sine of it gives the
 * channels. The level comes from the read, its gradients or made-up neighbouring pixels. The last
 * functions lay out image descriptors and find texels by them.
 */
#include "bed/texture.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <string_view>

#include "bed/texel.h"
#include "nur/type/table.h"

using namespace tzc;

namespace {

bool isRectangle(uint32_t samplerTypeId) {
    return std::string_view(builtinType(samplerTypeId).name).find("rect") != std::string_view::npos;
}

// Length of a step in texels of the first level, over the channels given by the mask. A gradient
// of (0.125, 0.25) is 2 texels each way, so 2.83.
float length(const TextureRead::Vector& gradient, uint32_t channels) {
    float sum = 0;
    for (uint32_t i = 0; i < 3; ++i) {
        const float texels = gradient[i] * static_cast<float>(kTextureSize[i]);
        if (channels >> i & 1) sum += texels * texels;
    }
    return std::sqrt(sum);
}

// The steps to the next pixels, as far as the read does not say them.
std::array<TextureRead::Vector, 2> stepsOf(const TextureRead& read) {
    if (read.gradients) return *read.gradients;
    std::array<TextureRead::Vector, 2> steps;
    // Neighbours are made up from the coordinate itself: 1 gives a step of 0.5 in x and -0.25 in
    // y.
    std::ranges::transform(read.coordinate, steps[0].begin(), derivativeX);
    std::ranges::transform(read.coordinate, steps[1].begin(), derivativeY);
    return steps;
}

// Gradients win over a level, and then the bias does not count either. The result is not clamped
// to the levels that exist; wholeLevel() does that.
float levelOf(const Texture& texture, const TextureRead& read) {
    if (read.kind == TextureRead::Kind::Gather) return 0;
    if (read.level && !read.gradients) return *read.level + read.bias;
    const uint32_t channels = textureDirectionChannels(texture.typeId);
    const auto [x, y] = stepsOf(read);
    // The small number keeps log2() from minus infinity where nothing changes between pixels.
    const float level = std::log2(std::max({length(x, channels), length(y, channels), 1e-15f}));
    return read.gradients ? level : level + read.bias;
}

uint32_t wholeLevel(float level) {
    // Clamps to 0 to 3, then adding a half and cutting off rounds: 1.5 gives 2. A NaN has to go
    // first, as clamp() would pass it on.
    return static_cast<uint32_t>(
        std::clamp(std::isnan(level) ? 0 : level, 0.0f, kTextureLevels - 1.0f) + 0.5f);
}

// A sampler finds a whole texel at its middle.
void addOffset(const Texture& texture, TextureRead& read) {
    // Has to be found before the loop, because the level may come from the coordinate that the
    // loop changes.
    const uint32_t level = wholeLevel(levelOf(texture, read));
    for (uint32_t i = 0; i < 3; ++i) {
        // Sizes halve with each level but stay at least 1: z has 4 texels, and at level 3 the
        // shift alone would give 0.
        const auto size = static_cast<float>(std::max(kTextureSize[i] >> level, 1u));
        float& place = read.coordinate[i];
        if (read.kind != TextureRead::Kind::Fetch) {
            const bool countsTexels =
                read.kind == TextureRead::Kind::Multisample || isRectangle(texture.typeId);
            place += read.offset[i] / (countsTexels ? 1 : size);
        } else if (textureDirectionChannels(texture.typeId) >> i & 1) {
            // Texel 3 of 16 becomes 3.5 / 16, the place where a sample would find it. A layer
            // stays a whole number.
            place = (place + read.offset[i] + 0.5f) / size;
        }
    }
}

// The middles of the four texels around the coordinate, in the order of a gather's channels.
std::array<TextureRead::Vector, 4> footprintOf(const Texture& texture,
                                               const TextureRead::Vector& at) {
    using Vector = TextureRead::Vector;
    // A rectangle's coordinates count texels already. Others are scaled by the first level, the
    // one a gather reads.
    const auto size = [&](uint32_t axis) {
        return isRectangle(texture.typeId) ? 1 : static_cast<float>(kTextureSize[axis]);
    };
    // The middle of the upper left texel of the four: 4.8 gives 4.5, and its neighbour is at 5.5.
    const auto cornerOf = [](float texel) { return std::floor(texel - 0.5f) + 0.5f; };
    // Starting from the coordinate keeps the layer, which the loops do not touch.
    std::array<Vector, 4> places = {at, at, at, at};
    constexpr int kRight[] = {0, 1, 1, 0}, kDown[] = {1, 1, 0, 0};
    if (!(builtinType(texture.typeId).flags & NUR_BUILTIN_SAMPLER_CUBE)) {
        for (uint32_t i = 0; i < 4; ++i) {
            places[i][0] = (cornerOf(at[0] * size(0)) + kRight[i]) / size(0);
            places[i][1] = (cornerOf(at[1] * size(1)) + kDown[i]) / size(1);
        }
        return places;
    }
    // For each axis that a face may lie across, those that s and t follow on it.
    constexpr struct { uint32_t s, t; } kAxes[] = {{2, 1}, {0, 2}, {0, 1}};
    // The largest component decides the face; z wins a tie, then y wins over x.
    const uint32_t across = std::abs(at[2]) >= std::max(std::abs(at[0]), std::abs(at[1])) ? 2
                            : std::abs(at[1]) >= std::abs(at[0])                          ? 1
                                                                                          : 0;
    const auto [s, t] = kAxes[across];
    const float side = at[across] < 0 ? -1 : 1;
    // The directions of s and t on a face are those of OpenGL's cube maps: on +x, s runs along -z
    // and t along -y.
    const float sSign = across == 0 ? -side : across == 1 ? 1 : side;
    const float tSign = across == 1 ? side : -1;
    const auto texelOf = [&](float place, float sign) {
        // Brings -1 to 1 on the face to 0 to 16 texels. On +z, an s of 0.5 is at 12, so the corner
        // is 11.5 and goes back to 0.4375 below.
        return cornerOf((sign * place / std::abs(at[across]) + 1) * size(0) / 2);
    };
    for (uint32_t i = 0; i < 4; ++i) {
        // Puts the place on the plane of the face. A texel past the edge stays on that plane and
        // is not moved to the next face.
        places[i][across] = side;
        places[i][s] = sSign * ((texelOf(at[s], sSign) + kRight[i]) * 2 / size(0) - 1);
        places[i][t] = tSign * ((texelOf(at[t], tSign) + kDown[i]) * 2 / size(0) - 1);
    }
    return places;
}

double phaseOf(const Texture& texture, const TextureRead& read) {
    // Each channel has its own weight, so that swapped channels show.
    constexpr double kWeights[] = {0.37, -0.23, 0.17, 0.29};
    // Whole texels come past the sampler.
    const bool fetches =
        read.kind == TextureRead::Kind::Fetch || read.kind == TextureRead::Kind::Multisample;
    const std::string_view name = texture.name;
    uint32_t hash = 0;
    // For whole texels "tex+filter" counts as "tex". Without a plus, find() gives npos and the
    // whole name counts.
    for (const char letter : name.substr(0, fetches ? name.find('+') : name.npos))
        hash = (hash * 31 + static_cast<uint8_t>(letter)) % 997;
    double phase = hash * 0.61 + read.number * 0.7;
    // Sample is 0 and adds nothing, so a fetch equals a sample at the same place and level.
    if (read.kind != TextureRead::Kind::Fetch) phase += static_cast<int>(read.kind) * 1.3;
    const uint32_t direction = textureDirectionChannels(texture.typeId);
    const uint32_t layer = textureCoordinateChannels(texture.typeId) & ~direction;
    for (uint32_t i = 0; i < 4; ++i) {
        const double value = read.coordinate[i];
        // A layer is rounded and not below 0, so 1.4 reads layer 1 and -2 layer 0.
        if (layer >> i & 1) phase += kWeights[i] * std::max(std::floor(value + 0.5), 0.0);
        if (!(direction >> i & 1)) continue;
        phase += kWeights[i] * value;
        if (!read.gradients) continue;
        phase += kWeights[i] * (0.6 * (*read.gradients)[0][i] - 0.35 * (*read.gradients)[1][i]);
    }
    if (read.gradients) return phase;
    // A number that is added to the coordinate would spoil what the pixels say.
    return phase + 0.41 * (!read.level ? 1 + read.bias : levelOf(texture, read));
}

// In the image itself.
uint32_t bytesOfTexel(const std::array<uint32_t, 4>& image) {
    const uint32_t format = texelFormatOf(image);
    if (!format) return kImageTexelBytes;
    // A split texel has half its bytes here: four channels of 32 bits take 8 and not 16.
    return texelFormat(format).bytes() / (image[3] & kSplitTexels ? 2 : 1);
}

}  // namespace

uint32_t textureDirectionChannels(uint32_t samplerTypeId) {
    const uint32_t flags = builtinType(samplerTypeId).flags;
    if (flags & (NUR_BUILTIN_SAMPLER_1D | NUR_BUILTIN_SAMPLER_BUFFER)) return 0x1;
    return flags & (NUR_BUILTIN_SAMPLER_3D | NUR_BUILTIN_SAMPLER_CUBE) ? 0x7 : 0x3;
}

uint32_t textureCoordinateChannels(uint32_t samplerTypeId) {
    const NUR_BuiltinTypeInfo& type = builtinType(samplerTypeId);
    const uint32_t direction = textureDirectionChannels(samplerTypeId);
    if (!(type.flags & NUR_BUILTIN_SAMPLER_ARRAY) || isRectangle(samplerTypeId)) return direction;
    // The layer of a 1D array is in z too, which makes 0x5; y does not count. A cube array has it
    // in w.
    return direction | (direction == 0x7 ? 0x8 : 0x4);
}

std::array<uint32_t, 4> readTexture(const Texture& texture, TextureRead read) {
    if (texture.picture) return readPicture(texture, read);
    addOffset(texture, read);
    if (read.kind == TextureRead::Kind::Gather) {
        const uint32_t component = read.reference ? 0 : read.number & 3;
        const auto places = footprintOf(texture, read.coordinate);
        // Now a plain sample, which also ends the recursion. The offset is already in the
        // coordinate and the number only named the component, so both are cleared or they would
        // count again.
        read.kind = TextureRead::Kind::Sample;
        read.level = 0;
        read.offset = {};
        read.number = 0;
        std::array<uint32_t, 4> texels;
        for (uint32_t i = 0; i < 4; ++i) {
            read.coordinate = places[i];
            texels[i] = readTexture(texture, read)[component];
        }
        return texels;
    }
    const double phase = phaseOf(texture, read);
    std::array<uint32_t, 4> texel;
    for (uint32_t channel = 0; channel < 4; ++channel) {
        // A depth texture has one channel.
        const uint32_t from = read.reference ? 0 : channel;
        // Lies between 0 and 1, and each channel is shifted by 1.1 so that a wrong one shows.
        auto value = static_cast<float>(0.5 + 0.5 * std::sin(phase + 1.1 * from));
        if (read.reference) value = *read.reference <= value;
        // Integers run from 0 to 200. A NaN has no defined conversion and becomes 0.
        texel[channel] = read.givesIntegers
                             ? static_cast<uint32_t>(std::isnan(value) ? 0 : value * 200)
                             : std::bit_cast<uint32_t>(value);
    }
    return texel;
}

std::array<uint32_t, 4> queryTextureLevel(const Texture& texture, const TextureRead& read) {
    if (texture.picture) return queryPictureLevel(texture, read);
    const float level = levelOf(texture, read);
    const uint32_t whole = wholeLevel(level);
    if (read.givesIntegers) return {whole, whole, whole, whole};
    // The first word is an integer, the second the bits of a float, and the others are 0.
    return {whole, std::bit_cast<uint32_t>(level)};
}

ImageDescriptor describeImage(uint32_t imageTypeId, uint32_t address, ImageSize size) {
    constexpr uint32_t kFourFloats = 0x10DE << 16 | 0x10B5;  // type and order, as OpenCL counts
    const uint32_t flags = builtinType(imageTypeId).flags;
    const bool isLine = flags & (NUR_BUILTIN_IMAGE_1D | NUR_BUILTIN_IMAGE_BUFFER);
    const bool isArray = flags & NUR_BUILTIN_IMAGE_ARRAY;
    const bool hasSlices = flags & (NUR_BUILTIN_IMAGE_3D | NUR_BUILTIN_IMAGE_CUBE) || isArray;
    const uint32_t height = isLine ? 1 : size.height;
    const uint32_t rowBytes = size.width * kImageTexelBytes;
    // A 4 by 4 image has rows of 64 bytes and slices of 256, so 1024 bytes with four slices.
    const uint32_t depth = hasSlices ? 4 : 1;
    return {address,     rowBytes, size.width | height << 16, depth << 16, height * rowBytes, depth,
            kFourFloats, 0};
}

std::optional<uint32_t> texelAddress(const std::array<uint32_t, 4>& first, uint32_t x, uint32_t y,
                                     uint32_t sliceAddress) {
    // Coordinates are unsigned, so a negative one is very large and fails here too.
    if (x >= (first[2] & 0xffff) || y >= first[2] >> 16) return std::nullopt;
    return sliceAddress + y * first[1] + x * bytesOfTexel(first);
}

std::optional<uint32_t> texelAddress(const std::array<uint32_t, 4>& first, uint32_t imageTypeId,
                                     const std::array<uint32_t, 4>& at) {
    const uint32_t flags = builtinType(imageTypeId).flags;
    const bool isLine = flags & (NUR_BUILTIN_IMAGE_1D | NUR_BUILTIN_IMAGE_BUFFER);
    const bool hasSlices =
        flags & (NUR_BUILTIN_IMAGE_ARRAY | NUR_BUILTIN_IMAGE_3D | NUR_BUILTIN_IMAGE_CUBE);
    // Here the layer of a 1D array is in y, unlike in a texture's coordinate.
    const uint32_t slice = hasSlices ? at[isLine ? 1 : 2] : 0;
    if (slice >= first[3] >> 16) return std::nullopt;
    // The slice size is worked out from rows and height, as the first register does not have it.
    // At (2, 1) in slice 2 of a 4 by 4 image of 16-byte texels, this is 512 + 64 + 32 bytes from
    // the start.
    return texelAddress(first, at[0], isLine ? 0 : at[1],
                        first[0] + slice * first[1] * (first[2] >> 16));
}
