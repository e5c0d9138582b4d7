// Halves as both evaluators know them: exactly IEEE, whatever the library does when it folds them.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <initializer_list>

inline float halfToFloat(uint32_t half) {
    const uint32_t sign = (half & 0x8000) << 16, mantissa = half & 0x3ff;
    const int exponent = half >> 10 & 0x1f;
    if (exponent == 0x1f) return std::bit_cast<float>(sign | 0x7f800000 | mantissa << 13);
    const float size = exponent ? std::ldexp(static_cast<float>(mantissa | 0x400), exponent - 25)
                                : std::ldexp(static_cast<float>(mantissa), -24);
    return sign ? -size : size;
}

// Rounds to the nearest even one, unless it truncates.
inline uint32_t floatToHalf(float value, bool truncates = false) {
    const uint32_t bits = std::bit_cast<uint32_t>(value), sign = bits >> 16 & 0x8000;
    if (std::isnan(value)) return sign | 0x7c00 | (bits >> 13 & 0x3ff ? bits >> 13 & 0x3ff : 1);
    if (std::fabs(value) >= 65536)
        return sign | (truncates && std::isfinite(value) ? 0x7bff : 0x7c00);
    const int exponent = std::fabs(value) < 0x1p-14f ? -14 : std::ilogb(value);
    const float steps = std::ldexp(std::fabs(value), 10 - exponent);
    const auto rounded = static_cast<uint32_t>(truncates ? steps : std::nearbyint(steps));
    return sign | ((static_cast<uint32_t>(exponent + 14) << 10) + rounded);
}

// One of four, for the same seed always the same.
inline uint32_t chanceFor(uint32_t bits, uint32_t seed) {
    uint32_t mixed = bits ^ seed * 0x9E3779B9;
    for (const uint32_t factor : {0x85EBCA6B, 0xC2B2AE35}) mixed = (mixed ^ mixed >> 15) * factor;
    return mixed >> 30;
}

// What code with some halves may take a value for: either half around it, or the value itself, and
// zero without its sign. What a half holds stays as it is.
inline float perhapsHalf(float value, uint32_t seed) {
    constexpr uint32_t kGreatest = 0x7bff;
    uint32_t inner = floatToHalf(value, true);
    if (!std::isfinite(value) || halfToFloat(inner) == value) return value;
    if ((inner & 0x7fff) > kGreatest) --inner;
    const uint32_t chance = chanceFor(std::bit_cast<uint32_t>(std::fabs(value)), seed);
    if (chance == 2 && !(inner & 0x7fff)) return 0;
    return chance == 3 ? value : halfToFloat(inner + chance % 2);
}

// The same for integers, of which 16 bits are left with or without a sign.
inline uint32_t perhapsShort(uint32_t value, bool isSigned, uint32_t seed) {
    const uint32_t withSign = static_cast<int16_t>(value), withoutSign = value & 0xffff;
    if ((isSigned ? withSign : withoutSign) == value) return value;
    const uint32_t chance = chanceFor(value, seed);
    return chance / 2 ? value : chance ? withSign : withoutSign;
}
