// The table of built-in types, for code that reads it often.
#pragma once

#include <bit>

#include "tzc/nur/symbols.h"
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

// The hash of a type, and the type for a row, as a shader's table has them.
constexpr uint32_t hashOfType(const NUR_Type& type) {
    return (uint32_t{type.kind} << 20 | type.baseTypeId) & 0x7fffffff;
}
constexpr NUR_Type makeBuiltinType(const NUR_BuiltinTypeInfo& row) {
    NUR_Type type = {.baseTypeId = row.typeId, .reserved1 = NUR_NONE};
    type.flags = row.flags | NUR_TYPEFLAG_BUILTIN;
    type.typeId = row.typeId;
    type.kind = row.kind;
    type.alignmentLog2 = row.alignment ? std::countr_zero(row.alignment) : 0;
    type.nameId = row.nameId;
    type.byteSize = row.byteSize;
    return type;
}

// Adds them to a new shader's tables, whose strings are the built-in names so far.
TZC_ERR addBuiltinTypes(TZC_BLOCK_TABLE& strings, TZC_BLOCK_TABLE& types);

// Whether one register holds the whole value, so that its four words say all of it.
inline bool fitsOneRegister(uint32_t typeId) {
    return isBuiltinType(typeId) && builtinType(typeId).regCount == 1;
}

}  // namespace tzc
