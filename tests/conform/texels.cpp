/*
 * Converts images between four words for each texel and the packed bytes of a format, in both
 * directions. One walk over the texels finds the place of each in memory, so that packing and
 * unpacking cannot disagree about it.
 */
#include "conform/texels.h"

#include <algorithm>
#include <cstring>

#include "bed/texel.h"

namespace conform {
namespace {

// Calls visit(its four words in the image, the byte at which it begins in memory).
template <class Words, class Visit>
void forEachTexel(Words& words, const Image& image, uint32_t format, Visit visit) {
    // Only the texels within a row move together. With a width of 4 and 8 bytes to a texel, texel
    // 5 lies at 1 * 4 * 16 + 1 * 8 = 72.
    const size_t bytes = texelFormat(format).bytes(), width = image.size.width;
    for (size_t i = 0; i < words.size() / 4; ++i)
        visit(words.data() + 4 * i, i / width * width * kImageTexelBytes + i % width * bytes);
}

}  // namespace

std::vector<uint32_t> asPacked(const Image& image, uint32_t format) {
    if (!format) return image.words;
    // As large as the unpacked image, so the gap that narrower texels leave at the end of each row
    // stays 0.
    std::vector<uint32_t> packed(image.words.size());
    forEachTexel(image.words, image, format, [&](const uint32_t* words, size_t at) {
        const Texel texel =
            packTexel(texelFormat(format), {words[0], words[1], words[2], words[3]});
        std::memcpy(reinterpret_cast<char*>(packed.data()) + at, texel.data(),
                    texelFormat(format).bytes());
    });
    return packed;
}

void takePacked(const std::vector<uint32_t>& packed, uint32_t format, Image& image) {
    if (!format) {
        image.words = packed;
        return;
    }
    // The image must already have its size and its words, as they decide how many texels are read.
    forEachTexel(image.words, image, format, [&](uint32_t* words, size_t at) {
        Texel texel = {};
        std::memcpy(texel.data(), reinterpret_cast<const char*>(packed.data()) + at,
                    texelFormat(format).bytes());
        std::ranges::copy(unpackTexel(texelFormat(format), texel), words);
    });
}

}  // namespace conform
