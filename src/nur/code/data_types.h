// How the chip's instructions take numbers: the codes by which they, and code on its way to them,
// name the types of components, and the room that they have for a number.
#pragma once

#include <cstdint>

enum McDataType : uint32_t {
    MC_TYPE_F32 = 0,
    MC_TYPE_F16 = 1,
    MC_TYPE_S32 = 2,
    MC_TYPE_S16 = 3,
    MC_TYPE_S8 = 4,
    MC_TYPE_U32 = 5,
    MC_TYPE_U16 = 6,
    MC_TYPE_U8 = 7,
    MC_TYPE_S64 = 10,
    MC_TYPE_SNORM16 = 11,
    MC_TYPE_SNORM8 = 12,
    MC_TYPE_U64 = 13,
    MC_TYPE_UNORM16 = 14,
    MC_TYPE_UNORM8 = 15,
};

// The second source of a CONV is the type that it reads, from bit 0 on. That of an I2I is the type
// that it writes, from this bit on.
inline constexpr uint32_t kI2ITypeShift = 4;

// Of a number in an instruction, its sign included.
inline constexpr uint32_t kMcImmediateBits = 20;
