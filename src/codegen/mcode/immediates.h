// Masks for the 20 bits of an immediate source. McImmediateKind in inst.h says how they are read.
#pragma once

#include "nur/code/data_types.h"

inline constexpr uint32_t kMcImmediateMask = (1u << kMcImmediateBits) - 1;
inline constexpr uint32_t kMcPacked16Mask = 0xFFFF;
inline constexpr uint32_t kMcPacked16Sign = 0x8000;
inline constexpr uint32_t kMcFloatSign = 0x80000000;  // before the single is cut to 20 bits

// The number that the low bits of a signed immediate stand for.
constexpr int32_t mcSignedImmediate(uint32_t value) {
    constexpr uint32_t kUnusedBits = 32 - kMcImmediateBits;
    return static_cast<int32_t>(value << kUnusedBits) >> kUnusedBits;
}
