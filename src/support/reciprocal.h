// Division by a number that is known, as a product.
#pragma once

#include <cstdint>

namespace tzc {

// The high half of the product with the multiplier, shifted right, is the quotient: a / 10 is
// (a * 0xcccccccd >> 32) >> 3. A wide multiplier has another bit on top.
struct Reciprocal {
    uint32_t multiplier, shift;
    bool isWide;
};

// Gives the right quotient for all values below 2^valueBits. The multiplier is the reciprocal times
// 2^(32 + shift), rounded up; what that adds must not reach the next quotient.
constexpr Reciprocal reciprocalOf(uint32_t divisor, uint32_t valueBits) {
    // The greatest divisors need a shift of 32.
    __extension__ using Wide = unsigned __int128;
    uint32_t shift = 0;
    for (;; ++shift) {
        const Wide scale = Wide{1} << (32 + shift);
        const auto excess = static_cast<uint64_t>((divisor - scale % divisor) % divisor);
        if (excess > uint64_t{1} << (32 + shift - valueBits)) continue;
        const auto multiplier = static_cast<uint64_t>((scale + excess) / divisor);
        return {static_cast<uint32_t>(multiplier), shift, multiplier >> 32 != 0};
    }
}
static_assert(reciprocalOf(3, 32).multiplier == 0xaaaaaaab && reciprocalOf(3, 32).shift == 1);
static_assert(reciprocalOf(7, 32).multiplier == 0x24924925 && reciprocalOf(7, 32).isWide);
static_assert(reciprocalOf(0xfffffffa, 32).multiplier == 7 && reciprocalOf(0xfffffffa, 32).isWide);

}  // namespace tzc
