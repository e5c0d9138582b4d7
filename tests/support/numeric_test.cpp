/*
 * Checks bit scans, the checksum, float conversions and number parsing against fixed values, and
 * the half conversions against every one of the 65536 halves as well. Floats travel as their bit
 * patterns, since comparing values would hide the sign of a zero and could not match a NaN. The
 * expected results fix the rounding, so a change to ties, flushing or truncation fails here.
 */
#include "support/numeric.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <string_view>

namespace {

// Narrows to float first, then takes the bits: 1.0 gives 0x3F800000.
uint32_t bitsOf(double value) {
    return std::bit_cast<uint32_t>(static_cast<float>(value));
}

TEST(NumericTest, BitScans) {
    EXPECT_EQ(tzcFindLowestSetBit(0), -1);
    EXPECT_EQ(tzcFindHighestSetBit(0), -1);
    EXPECT_EQ(tzcFindLowestSetBit(0x80000100), 8);
    EXPECT_EQ(tzcFindHighestSetBit(0x80000100), 31);
    EXPECT_EQ(tzcPopCount32(0xF0F00001), 9u);
}

TEST(NumericTest, Crc32) {
    EXPECT_EQ(tzcCRC32("123456789", 9), 0xCBF43926u);
    EXPECT_EQ(tzcCRC32(nullptr, 0), 0u);
}

TEST(NumericTest, SingleToHalf) {
    // Halves near the top are 32 apart. 65519 is nearer to 65504, the largest finite one, while
    // 65520 lies midway to 65536; that tie goes to the even pattern, which is infinity.
    const struct {
        double single;
        uint32_t half;
    } cases[] = {
        {0.0, 0},
        {-0.0, 0x8000},
        {1.0, 0x3C00},
        {-2.0, 0xC000},
        {65504.0, 0x7BFF},
        {65519.0, 0x7BFF},
        {65520.0, 0x7C00},
        {-1e30, 0xFC00},
        {INFINITY, 0x7C00},
        {1.0 + 0x1p-11, 0x3C00},      // a tie goes to even
        {1.0 + 3 * 0x1p-11, 0x3C02},  // also upwards
        {2.0 - 0x1p-12, 0x4000},      // rounds into the exponent
        {0x1p-14, 0x0400},            // the smallest normal half
        {0x1p-14 - 0x1p-37, 0x0400},  // rounds up to it
        {0x1p-15, 0x0200},            // the one denormal exponent that is kept
        {0x1p-15 - 0x1p-39, 0},       // smaller ones are flushed
        {-0x1p-16, 0x8000},
    };
    for (auto [single, half] : cases)
        EXPECT_EQ(tzcFloat32ToFloat16(bitsOf(single)), half) << single;
    // Shifting the mantissa right by 13 would leave 0 here and make it an infinity, so a bit has
    // to be set.
    EXPECT_EQ(tzcFloat32ToFloat16(0x7F800001), 0x7C01u);  // a NaN stays one
    EXPECT_EQ(tzcFloat32ToFloat16(0xFFC00000), 0xFE00u);
}

// Every half, with the value computed from its fields.
TEST(NumericTest, HalfToSingleAndBack) {
    for (uint32_t half = 0; half < 0x10000; half++) {
        const uint32_t exponent = half >> 10 & 31, mantissa = half & 0x3FF;
        const uint32_t single = tzcFloat16ToFloat32(half);
        const float value = std::bit_cast<float>(single);
        if (exponent == 31) {
            ASSERT_EQ(single, (half & 0x8000) << 16 | 0x7F800000 | mantissa << 13);
        } else {
            // A normal half is (1024 + mantissa) * 2^(exponent - 25): exponent 15 with mantissa 0
            // gives 1024 * 2^-10 = 1. A denormal one has no hidden bit and the fixed scale 2^-24.
            const double magnitude =
                exponent ? std::ldexp(1024 + mantissa, static_cast<int>(exponent) - 25)
                         : std::ldexp(mantissa, -24);
            ASSERT_EQ(value, half & 0x8000 ? -magnitude : magnitude);
            // Zero equals minus zero in the comparison above, so the sign is checked on its own.
            ASSERT_EQ(std::signbit(value), half >> 15 != 0);
        }

        // Mantissa 0x200 at scale 2^-24 is 2^-15, the smallest denormal that survives the way
        // back. Below it just the sign remains.
        const bool isFlushed = exponent == 0 && mantissa && mantissa < 0x200;
        ASSERT_EQ(tzcFloat32ToFloat16(single), isFlushed ? half & 0x8000 : half);
        ASSERT_EQ(tzcFloat32FitsFloat16(single), !isFlushed);
        // One more mantissa bit than a half has never fits.
        ASSERT_EQ(tzcFloat32FitsFloat16(single | 0x1000), exponent == 31);
    }
    EXPECT_EQ(tzcFloat32FitsFloat16(bitsOf(65536.0)), 0u);
    EXPECT_EQ(tzcFloat32FitsFloat16(0x7F800001), 1u);
}

TEST(NumericTest, Float20KeepsSignExponentAndElevenMantissaBits) {
    // The 20 bits are the upper ones of the single. The lower 12 are cut off without rounding, so
    // even 0xFFF there changes nothing.
    EXPECT_EQ(tzcFloat32ToFloat20(bitsOf(1.0)), 0x3F800u);
    EXPECT_EQ(tzcFloat32ToFloat20(bitsOf(1.0) + 1), 0x3F800u);
    EXPECT_EQ(tzcFloat32ToFloat20(bitsOf(-1.0) + 0xFFF), 0xBF800u);
    EXPECT_EQ(tzcFloat20ToFloat32(0xBF801), bitsOf(-1.0 - 0x1p-11));
}

TEST(NumericTest, NumbersInText) {
    // Zero is also the answer for text that is no number, so callers cannot tell it from "0". The
    // prefix has to be a lower-case 0x, a leading 0 means octal, and trailing characters spoil the
    // whole text.
    const struct {
        std::string_view text;
        uint32_t value;
    } cases[] = {{"0x1A", 26}, {"0xfF", 255}, {"010", 8}, {"4294967295", 0xFFFFFFFF},
                 {"0X1A", 0},  {"12a", 0},    {"08", 0},  {"0", 0},
                 {"0x", 0},    {"", 0},       {"12 ", 0}};
    for (auto [text, value] : cases)
        EXPECT_EQ(tzcStrToUint32(text.data(), static_cast<uint32_t>(text.size())), value) << text;
    // The length decides where the number ends, not a terminator.
    EXPECT_EQ(tzcStrToUint32("123", 2), 12u);
    EXPECT_EQ(tzcDigitValue('1', 2), -1);
}

}  // namespace
