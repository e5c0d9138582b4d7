// How the values of constants and immediates are printed.
#pragma once

#include "tzc/nur/dump.h"

namespace tzc {
// Scalars, vectors and packed vectors; matrices and opaque types have no text.
inline constexpr uint32_t kValueFormatCount = NUR_TYPE_MAT2;
}  // namespace tzc

// By type id; kValueFormatCount rows.
extern "C" const NUR_ValueFormat* const NUR_ValueFormatTable;

namespace tzc {

inline const NUR_ValueFormat* valueFormat(uint32_t typeId) {
    return typeId < kValueFormatCount ? &NUR_ValueFormatTable[typeId] : nullptr;
}

}  // namespace tzc
