// Rows of bits, worked on by words. The relation of all blocks of a shader takes a bit for each
// pair of them, which makes megabytes for a long one: bit by bit, all this would take too long.
//
// As in every TZC_BIT_VECTOR, the first bit of a word is its highest one.
#pragma once

#include <algorithm>

#include "support/bit_vector.h"

namespace tzc {

// Turns a square of 32 by 32 bits round: bit j of word i changes places with bit i of word j. First
// two quarters of the square change places, then the same happens within each quarter, and so on:
//
//     A B        A C
//     C D   to   B D
inline void transposeSquare(uint32_t (&words)[32]) {
    uint32_t lowHalves = 0x0000ffff;  // the right half of each part of a word
    for (uint32_t width = 16; width; width /= 2, lowHalves ^= lowHalves << width) {
        for (uint32_t i = 0; i < 32; i = (i + width + 1) & ~width) {  // rows of the upper quarters
            const uint32_t changed = (words[i] ^ (words[i + width] >> width)) & lowHalves;
            words[i] ^= changed;
            words[i + width] ^= changed << width;
        }
    }
}

// Makes the columns of `from` the rows of `to`: bit j of row i becomes bit i of row j. Both have
// `count` rows, of which any may be null, and as many bits in each.
inline void transpose(uint32_t* const* from, uint32_t* const* to, uint32_t count) {
    for (uint32_t row = 0; row < count; row += 32) {
        for (uint32_t column = 0; column < count; column += 32) {
            uint32_t words[32] = {};
            for (uint32_t i = 0; i < std::min(count - row, 32u); ++i) {
                if (from[row + i]) words[i] = from[row + i][column / 32];
            }
            transposeSquare(words);
            for (uint32_t i = 0; i < std::min(count - column, 32u); ++i) {
                if (to[column + i]) to[column + i][row / 32] = words[i];
            }
        }
    }
}

// Sets those bits of `to`, from `toStart` on, that `from` has from `fromStart` on.
inline void copyBits(TZC_BIT_VECTOR* to, uint32_t toStart, const TZC_BIT_VECTOR& from,
                     uint32_t fromStart, uint32_t count) {
    while (count) {
        const uint32_t toBit = toStart % 32;
        const uint32_t fromBit = fromStart % 32;
        // As many as lie in one word on either side.
        const uint32_t step = std::min(count, 32 - std::max(toBit, fromBit));
        const uint32_t bits = from.words[fromStart / 32] << fromBit & ~uint32_t{0} << (32 - step);
        to->words[toStart / 32] |= bits >> toBit;
        toStart += step;
        fromStart += step;
        count -= step;
    }
}

}  // namespace tzc
