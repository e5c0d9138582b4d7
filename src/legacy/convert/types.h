// How the types, names and flags of the legacy side are said in NUR.
#pragma once

#include <span>

#include "tzc/legacy/shader.h"
#include "tzc/nur/nur.h"

namespace tzc::convert {

struct FlagPair {
    uint32_t legacy;  // any of them
    uint32_t nur;
};
uint32_t translateFlags(uint32_t flags, std::span<const FlagPair> pairs);

// TZC_ERR_NO_TYPE for a number that is no type id.
TZC_ERR translateType(uint32_t legacyType, uint32_t* outTypeId);
// A count that no type has gives the type that fills a register.
uint32_t _tzcConv_GetTypeFromFormat(uint32_t format, uint32_t components, bool packed,
                                    bool halfAsFloat);
// That of each register, for a type that takes several.
uint32_t _tzcConv_GetRegisterType(uint32_t typeId);
ztSTATUS _tzcConv_GetBuiltinNameId(int32_t id, uint32_t* outNameId);
ztSTATUS _tzcConvBack_GetBuiltinId(uint32_t nameId, int32_t* outId);
// The storage class of a variable with this built-in id; NUR_STORAGE_NONE when it is a variable
// like any other.
uint32_t builtinStorage(int32_t id, uint32_t shaderType);
const char* _tzcConv_GetLastNameComponent(const char* name);
uint32_t _tzcConv_ConvertTypeQualifier(uint32_t bits);
uint32_t _tzcConv_ConvertBlockLayout(uint32_t bits);

// Both sides have the same numbers. Any other counts as medium.
inline uint32_t translatePrecision(uint32_t precision) {
    return precision <= ztPRECISION_ANY ? precision : uint32_t{NUR_PRECISION_MEDIUM};
}

}  // namespace tzc::convert
