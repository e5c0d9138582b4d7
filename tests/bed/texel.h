// How the formats of images keep a texel in memory, for code that finds it there.
#pragma once

#include <array>
#include <cstdint>

// Where no instruction knows of images, the code finds a texel by its size, and packs and unpacks
// it. Then a descriptor has the number of the format from this bit of its fourth word on, and else
// 0 for four words.
inline constexpr uint32_t kTexelFormatShift = 1;
inline uint32_t texelFormatOf(const std::array<uint32_t, 4>& image) {
    return (image[3] & 0xffff) >> kTexelFormatShift;
}

struct TexelFormat {
    enum class Kind {
        Float,
        Unorm,
        Snorm,
        Int,
        Uint
    };
    Kind kind;
    std::array<uint32_t, 4> bits;  // of the channels, 0 behind the last one
    bool startsWithBlue = false;   // else with red

    uint32_t bytes() const { return (bits[0] + bits[1] + bits[2] + bits[3]) / 8; }
    // Of a channel, in bits from the start of the texel.
    uint32_t startOf(uint32_t channel) const;
};
// By NUR_Symbol.imageFormat, from 1 on.
inline constexpr uint32_t kTexelFormatCount = 44;
const TexelFormat& texelFormat(uint32_t number);

using Texel = std::array<uint32_t, 4>;
// The words of a texel that has these channels. What does not fit is clamped.
Texel packTexel(const TexelFormat& format, const Texel& channels);
// And back. A texel of fewer channels reads as (r, g, 0, 1).
Texel unpackTexel(const TexelFormat& format, const Texel& words);
