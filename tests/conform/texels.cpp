#include "conform/texels.h"

#include <algorithm>
#include <cmath>

#include "bed/half.h"

namespace conform {
namespace {

size_t wordOf(const Image& image, size_t channel, uint32_t bits) {
    const size_t row = 4 * image.size.width;
    return channel / row * row + channel % row * bits / 32;
}

uint32_t shiftOf(size_t channel, uint32_t bits) {
    return channel * bits % 32;
}

uint32_t packed(uint32_t word, uint32_t bits) {
    const float value = std::bit_cast<float>(word);
    if (bits == 16) return floatToHalf(value);
    return bits == 8 ? std::lround(std::clamp(value, 0.0f, 1.0f) * 255) : word;
}

uint32_t unpacked(uint32_t word, uint32_t bits) {
    if (bits == 16) return std::bit_cast<uint32_t>(halfToFloat(word & 0xffff));
    return bits == 8 ? std::bit_cast<uint32_t>((word & 0xff) / 255.0f) : word;
}

}  // namespace

std::vector<uint32_t> asPacked(const Image& image, uint32_t bits) {
    std::vector<uint32_t> words(image.words.size());
    for (size_t i = 0; i < words.size(); ++i)
        words[wordOf(image, i, bits)] |= packed(image.words[i], bits) << shiftOf(i, bits);
    return words;
}

void takePacked(const std::vector<uint32_t>& words, uint32_t bits, Image& image) {
    for (size_t i = 0; i < image.words.size(); ++i)
        image.words[i] = unpacked(words[wordOf(image, i, bits)] >> shiftOf(i, bits), bits);
}

}  // namespace conform
