// Images as code finds them in memory on a chip without image instructions: in a format of
// bed/texel.h, or for 0 with four words to a texel. Rows begin where those of four words would.
#pragma once

#include "conform/door.h"

namespace conform {

std::vector<uint32_t> asPacked(const Image& image, uint32_t format);
void takePacked(const std::vector<uint32_t>& words, uint32_t format, Image& image);

}  // namespace conform
