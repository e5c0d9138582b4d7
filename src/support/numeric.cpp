/*
 * Computes checksums, converts floats as bit patterns and reads numbers from text, with one
 * constant table as the only data kept. Narrowing to a half and the test for a lossless narrowing
 * both branch on the single's exponent, so a change to one affects the other. Text is parsed
 * through the digit lookup, which decides what a base allows.
 */
#include "support/numeric.h"

#include <array>

using namespace tzc;

namespace {

// Entry i is the byte i after eight shifts, low bit first: 0x80 reaches 1 after seven and becomes
// 0xEDB88320 with the eighth.
constexpr auto kCrcTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t byte = 0; byte < table.size(); byte++) {
        uint32_t crc = byte;
        for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320u : 0);
        table[byte] = crc;
    }
    return table;
}();

// Exponent fields of the singles that become halves other than 0: from 2^-15, the only one whose
// halves are denormal, to 2^15.
constexpr uint32_t kHalfDenormal = 127 - 15;
constexpr uint32_t kHalfLargest = 127 + 15;

uint32_t exponentOf(uint32_t single) {
    return single >> 23 & 0xFF;
}

}  // namespace

uint32_t tzcCRC32(const void* bytes, uint32_t length) {
    const auto* byte = static_cast<const uint8_t*>(bytes);
    // Starting with all ones makes leading zero bytes count. Empty input gives 0.
    uint32_t crc = 0xFFFFFFFF;
    for (uint32_t i = 0; i < length; i++) crc = kCrcTable[(crc ^ byte[i]) & 0xFF] ^ crc >> 8;
    return ~crc;
}

uint32_t tzcFloat16ToFloat32(uint32_t half) {
    const uint32_t sign = (half & kHalfSign) << 16;
    const uint32_t size = half & kHalfSize;
    if (size >= kHalfExponent) return sign | kFloatExponent | size << kMantissaShift;
    if (size >= kLeastNormalHalf) return sign | ((size << kMantissaShift) + kBiasDifference);
    if (!size) return sign;
    // A denormal: its highest mantissa bit becomes the implicit one.
    const uint32_t shift = static_cast<uint32_t>(std::countl_zero(size)) - 21;
    // The half 1 has 31 leading zeros, so shift is 10 and the exponent field 112 - 9 = 103, which
    // is 2^-24.
    const uint32_t exponent = kBiasDifference - ((shift - 1) << 23);
    return sign | exponent | (size << shift & kHalfMantissa) << kMantissaShift;
}

uint32_t tzcFloat32ToFloat16(uint32_t single) {
    const uint32_t sign = single >> 16 & kHalfSign;
    const uint32_t exponent = exponentOf(single);
    const uint32_t mantissa = single & kFloatMantissa;
    if (exponent == 0xFF) {
        // A NaN whose set bits all lie in the 13 dropped ones gets mantissa 1, or it would turn
        // into infinity.
        const uint32_t kept = mantissa >> kMantissaShift;
        return sign | kHalfExponent | (mantissa && !kept ? 1 : kept);
    }
    if (exponent < kHalfDenormal) return sign;
    // A carry out of the rounded mantissa goes into the exponent, as it should.
    if (exponent == kHalfDenormal)
        return sign | ((mantissa | 0x800000) + 0x1FFF + (mantissa >> 14 & 1)) >> 14;
    // Adding the lowest kept bit sends ties to even. 65520 has the mantissa 0x7FF000, which rounds
    // up to 0x800000; the carry gives 0x7C00, infinity.
    const uint32_t rounded = mantissa + 0xFFF + (mantissa >> kMantissaShift & 1);
    const uint32_t half = ((single & kFloatExponent) - kBiasDifference + rounded) >> kMantissaShift;
    return sign | (half < kHalfExponent ? half : kHalfExponent);
}

uint32_t tzcFloat32FitsFloat16(uint32_t single) {
    const uint32_t exponent = exponentOf(single);
    if (exponent == 0xFF) return 1;
    if (single & 0x1FFF) return 0;
    if ((single & ~0x80000000) == 0) return 1;
    // A denormal half drops 14 bits, one more than a normal one.
    if (exponent == kHalfDenormal) return (single & 0x3FFF) == 0;
    return exponent > kHalfDenormal && exponent <= kHalfLargest;
}

uint32_t tzcFloat20ToFloat32(uint32_t narrow) {
    return (narrow & 0xFFFFF) << 12;
}

uint32_t tzcFloat32ToFloat20(uint32_t single) {
    return single >> 12;
}

int32_t tzcDigitValue(char character, uint32_t base) {
    if (base != 8 && base != 10 && base != 16) return -1;
    int32_t value = -1;
    if (character >= '0' && character <= '9')
        value = character - '0';
    else if (character >= 'a' && character <= 'f')
        value = character - 'a' + 10;
    else if (character >= 'A' && character <= 'F')
        value = character - 'A' + 10;
    // This comparison rejects 8 in octal and letters in decimal; -1 passes through unchanged.
    return value < static_cast<int32_t>(base) ? value : -1;
}

uint32_t tzcStrToUint32(const char* text, uint32_t length) {
    uint32_t base = 10;
    uint32_t first = 0;
    // Only a small x counts: 0X10 is read as octal and gives 0 at the X.
    if (length >= 2 && text[0] == '0' && text[1] == 'x') {
        base = 16;
        first = 2;
    } else if (length && text[0] == '0') {
        base = 8;
        first = 1;
    }
    uint32_t value = 0;
    for (uint32_t i = first; i < length; i++) {
        const int32_t digit = tzcDigitValue(text[i], base);
        if (digit < 0) return 0;
        value = value * base + static_cast<uint32_t>(digit);
    }
    return value;
}
