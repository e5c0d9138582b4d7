// Small pure functions on bits, narrow floats and numbers in text.
#pragma once

#include <bit>
#include <cstdint>

namespace tzc {

// Whether the bits of a float are rather those of a small integer that somebody took for one. It
// would be nearly 0, below what a shader guards its divisions with.
constexpr bool isSmallIntegerInFloat(uint32_t bits) {
    return bits && bits < 0x1000;
}

}  // namespace tzc

extern "C" {

inline uint32_t tzcPopCount32(uint32_t bits) {
    return static_cast<uint32_t>(std::popcount(bits));
}
// Both scans give -1 for 0.
inline int32_t tzcFindLowestSetBit(uint32_t bits) {
    return bits ? std::countr_zero(bits) : -1;
}
inline int32_t tzcFindHighestSetBit(uint32_t bits) {
    return 31 - std::countl_zero(bits);
}

// The CRC-32 of IEEE 802.3.
uint32_t tzcCRC32(const void* bytes, uint32_t length);

// Floats are passed as their bit patterns. A half is an IEEE half; the hardware's 20-bit float has
// the exponent of a single and 11 mantissa bits.
uint32_t tzcFloat16ToFloat32(uint32_t half);
// Rounds to nearest even; magnitudes below 2^-15 become zero.
uint32_t tzcFloat32ToFloat16(uint32_t single);
// 1 when tzcFloat32ToFloat16 loses nothing. Every NaN counts as fitting.
uint32_t tzcFloat32FitsFloat16(uint32_t single);
uint32_t tzcFloat20ToFloat32(uint32_t narrow);
uint32_t tzcFloat32ToFloat20(uint32_t single);  // truncates

// -1 when the character is no digit of the base (8, 10 or 16).
int32_t tzcDigitValue(char character, uint32_t base);
// Decimal, octal after a leading 0, hexadecimal after 0x. 0 when any character is no digit.
uint32_t tzcStrToUint32(const char* text, uint32_t length);

}  // extern "C"

namespace tzc {

// The parts of a float and of a half. With all bits of the exponent it is infinity or, if the
// mantissa is not 0, a NaN.
inline constexpr uint32_t kFloatSign = 0x80000000, kFloatExponent = 0x7f800000,
                          kFloatMantissa = 0x007fffff;
inline constexpr uint32_t kHalfSign = 0x8000, kHalfExponent = 0x7c00, kHalfMantissa = 0x03ff;
// All of a half but its sign, the least that is not denormal, and the usual NaN.
inline constexpr uint32_t kHalfSize = 0x7fff, kLeastNormalHalf = 0x0400, kHalfNan = 0x7e00;
// A half's exponent and mantissa, shifted by this, lie where a float has its own, and its exponent
// lacks the difference between the biases.
inline constexpr uint32_t kMantissaShift = 13, kBiasDifference = (127 - 15) << 23;

// The first multiple of `alignment`, a power of two, at or after `value`.
constexpr uint64_t alignUp(uint64_t value, uint32_t alignment) {
    return (value + alignment - 1) & -uint64_t{alignment};
}

}  // namespace tzc
