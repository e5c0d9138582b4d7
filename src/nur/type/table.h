// The table of built-in types, for code that reads it often.
#pragma once

#include "tzc/nur/types.h"

// Ends with a row without a name.
extern "C" const NUR_BuiltinTypeInfo NUR_BuiltInTypeTable[NUR_TYPE_BUILTIN_COUNT + 1];

namespace tzc {

inline bool isBuiltinType(uint32_t typeId) {
    return typeId < NUR_TYPE_BUILTIN_COUNT;
}

inline const NUR_BuiltinTypeInfo& builtinType(uint32_t typeId) {
    return NUR_BuiltInTypeTable[typeId];
}

// Whether one register holds the whole value, so that its four words say all of it.
inline bool fitsOneRegister(uint32_t typeId) {
    return isBuiltinType(typeId) && builtinType(typeId).regCount == 1;
}

}  // namespace tzc
