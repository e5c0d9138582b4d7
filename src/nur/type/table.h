// The table of built-in types, for code that reads it often.
#pragma once

#include "tzc/nur/types.h"

// Ends with a row without a name.
extern "C" const NUR_BuiltinTypeInfo NUR_BuiltInTypeTable[NUR_TYPE_BUILTIN_COUNT + 1];

namespace tzc {

inline constexpr uint32_t kRegisterBytes = 16;
inline constexpr uint32_t kChannelBytes = 4;

inline bool isBuiltinType(uint32_t typeId) {
    return typeId < NUR_TYPE_BUILTIN_COUNT;
}

inline const NUR_BuiltinTypeInfo& builtinType(uint32_t typeId) {
    return NUR_BuiltInTypeTable[typeId];
}

// The unknown type, which has no flags and no size, stands for all that is not built in.
inline const NUR_BuiltinTypeInfo& typeInfo(uint32_t typeId) {
    return builtinType(isBuiltinType(typeId) ? typeId : uint32_t{NUR_TYPE_UNKNOWN});
}
inline uint32_t typeFlagsOf(uint32_t typeId) {
    return typeInfo(typeId).flags;
}
// A type that is not built in is its own.
inline uint32_t scalarTypeOf(uint32_t typeId) {
    return isBuiltinType(typeId) ? builtinType(typeId).componentTypeId : typeId;
}

// Whether one register holds the whole value, so that its four words say all of it.
inline bool fitsOneRegister(uint32_t typeId) {
    return isBuiltinType(typeId) && builtinType(typeId).regCount == 1;
}

}  // namespace tzc
