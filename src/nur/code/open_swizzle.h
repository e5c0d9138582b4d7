// Whether anybody has given a source its swizzle. One that a front end has forgotten reads xxxx, as
// one does that is meant so, and only this tells them apart. Nothing but that warning may go by it:
// a copy of an operand has the mark too, but neither a saved shader nor what the library makes.
#pragma once

#include "tzc/nur/code.h"

namespace tzc {

constexpr uint32_t kOpenSwizzle = 0x8000;  // in spareBits

inline bool hasOpenSwizzle(const NUR_Operand* operand) {
    return operand->spareBits & kOpenSwizzle;
}
inline void openSwizzle(NUR_Operand* operand) {
    operand->spareBits |= kOpenSwizzle;
}
inline void closeSwizzle(NUR_Operand* operand) {
    operand->spareBits &= ~kOpenSwizzle;
}

}  // namespace tzc
