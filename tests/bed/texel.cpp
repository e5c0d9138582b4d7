/*
 * Converts texels between four channel words and the packed bits of a format, in both directions.
 * A table gives the kind and the widths for each format number, and startOf() turns the widths
 * into bit positions. Packing clamps and rounds each channel, then masks it into its word;
 * unpacking cuts the field out and widens it again. No state is kept between calls.
 */
#include "bed/texel.h"

#include <algorithm>
#include <cmath>

#include "bed/half.h"

namespace {

using enum TexelFormat::Kind;

// clang-format off
constexpr TexelFormat kFormats[] = {
    {Float, {32, 32, 32, 32}}, {Float, {32, 32}}, {Float, {32}},
    {Int,   {32, 32, 32, 32}}, {Int,   {32, 32}}, {Int,   {32}},
    {Uint,  {32, 32, 32, 32}}, {Uint,  {32, 32}}, {Uint,  {32}},
    {Float, {16, 16, 16, 16}}, {Float, {16, 16}}, {Float, {16}},
    {Int,   {16, 16, 16, 16}}, {Int,   {16, 16}}, {Int,   {16}},
    {Uint,  {16, 16, 16, 16}}, {Uint,  {16, 16}}, {Uint,  {16}},
    {Unorm, {16, 16, 16, 16}}, {Snorm, {16, 16, 16, 16}},
    {Unorm, {16, 16}}, {Snorm, {16, 16}}, {Unorm, {16}}, {Snorm, {16}},
    {Unorm, {8, 8, 8, 8}, true},
    {Unorm, {8, 8, 8, 8}}, {Snorm, {8, 8, 8, 8}},
    {Unorm, {8, 8}}, {Snorm, {8, 8}}, {Unorm, {8}}, {Snorm, {8}},
    {Int,   {8, 8, 8, 8}}, {Int,   {8, 8}}, {Int,   {8}},
    {Uint,  {8, 8, 8, 8}}, {Uint,  {8, 8}}, {Uint,  {8}},
    {Unorm, {5, 6, 5}, true},
    {Unorm, {8, 8, 8, 8}}, {Int,   {8, 8, 8, 8}}, {Uint,  {8, 8, 8, 8}},
    {Unorm, {10, 10, 10, 2}, true}, {Unorm, {10, 10, 10, 2}}, {Uint,  {10, 10, 10, 2}},
};
// clang-format on
static_assert(std::size(kFormats) == kTexelFormatCount);

// A signed kind loses one bit to the sign: 8 bits give 127 for Snorm and 255 for Unorm. A double
// holds even the 32-bit limits exactly.
double largest(TexelFormat::Kind kind, uint32_t bits) {
    return std::ldexp(1.0, static_cast<int>(bits - (kind == Snorm || kind == Int))) - 1;
}

// A negative result keeps its sign bits above the field, so the caller has to mask it.
uint32_t packChannel(TexelFormat::Kind kind, uint32_t bits, uint32_t word) {
    if (kind == Float) return bits == 16 ? floatToHalf(std::bit_cast<float>(word)) : word;
    const double most = largest(kind, bits);
    if (kind == Uint) return static_cast<uint32_t>(std::min<double>(word, most));
    if (kind == Int) {
        const auto value = static_cast<int32_t>(word);
        // 8 bits hold -128 to 127. The way through int32_t is needed, as a negative double has no
        // defined conversion to an unsigned type.
        return static_cast<uint32_t>(
            static_cast<int32_t>(std::clamp<double>(value, -most - 1, most)));
    }
    const float value = std::bit_cast<float>(word);
    // The clamp would let a NaN through to lround().
    const double number = std::isnan(value) ? 0 : value;
    // Halves round away from zero: 0.5 in Unorm of 8 bits is 127.5 and becomes 128.
    return static_cast<uint32_t>(
        std::lround(std::clamp<double>(number, kind == Snorm ? -1 : 0, 1) * most));
}

uint32_t unpackChannel(TexelFormat::Kind kind, uint32_t bits, uint32_t field) {
    if (kind == Float) return bits == 16 ? std::bit_cast<uint32_t>(halfToFloat(field)) : field;
    if (kind == Uint) return field;
    // Moves the top bit of the field to bit 31 and back, which copies the sign down: 0xff of 8
    // bits becomes -1.
    const int32_t value = static_cast<int32_t>(field << (32 - bits)) >> (32 - bits);
    if (kind == Int) return static_cast<uint32_t>(value);
    const double number = kind == Snorm ? value : int64_t{field};
    // Snorm has one value more below zero than above, so -128 / 127 has to be raised to -1.
    return std::bit_cast<uint32_t>(
        static_cast<float>(std::max(number / largest(kind, bits), -1.0)));
}

}  // namespace

uint32_t TexelFormat::startOf(uint32_t channel) const {
    // With 5, 6, 5 bits blue starts at 0, green at 5 and red at 11. Alpha takes the sum below in
    // either order.
    if (startsWithBlue && channel == 0) return bits[2] + bits[1];
    if (startsWithBlue && channel < 3) return channel == 1 ? bits[2] : 0;
    uint32_t start = 0;
    for (uint32_t i = 0; i < channel; ++i) start += bits[i];
    return start;
}

// Numbers start at 1. The 0 that texelFormatOf() gives for four plain words must not get here.
const TexelFormat& texelFormat(uint32_t number) {
    return kFormats[number - 1];
}

Texel packTexel(const TexelFormat& format, const Texel& channels) {
    Texel words = {};
    for (uint32_t i = 0; i < 4 && format.bits[i]; ++i) {
        const uint32_t start = format.startOf(i), mask = UINT32_MAX >> (32 - format.bits[i]);
        // No channel in the table crosses a word, so one word takes all of its bits.
        words[start / 32] |= (packChannel(format.kind, format.bits[i], channels[i]) & mask)
                             << start % 32;
    }
    return words;
}

Texel unpackTexel(const TexelFormat& format, const Texel& words) {
    const bool isInteger = format.kind == Int || format.kind == Uint;
    Texel channels = {0, 0, 0, isInteger ? 1 : std::bit_cast<uint32_t>(1.0f)};
    for (uint32_t i = 0; i < 4 && format.bits[i]; ++i) {
        const uint32_t start = format.startOf(i), mask = UINT32_MAX >> (32 - format.bits[i]);
        channels[i] =
            unpackChannel(format.kind, format.bits[i], words[start / 32] >> start % 32 & mask);
    }
    return channels;
}
