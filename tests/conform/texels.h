// Images as code finds them in memory on a chip without image instructions: texels of four channels
// that have 8, 16 or 32 bits. Rows begin where those of floats would.
#pragma once

#include "bed/nur/eval/eval.h"
#include "conform/door.h"

namespace conform {

inline constexpr char kOneChannel[] = "an image of one channel that code finds in memory";
std::vector<uint32_t> asPacked(const Image& image, uint32_t channelBits);
void takePacked(const std::vector<uint32_t>& words, uint32_t channelBits, Image& image);

}  // namespace conform
