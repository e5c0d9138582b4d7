// The tables behind types.h.
#include "legacy/convert/types.h"

#include <algorithm>
#include <cstring>

#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"

namespace tzc::convert {
namespace {

// Indexed by legacy type number. The braces allow no narrowing, so a NUR id above 255 would stop
// the build instead of being cut to a byte.
constexpr uint8_t kTypes[] = {
#include "legacy/convert/types.inc"
};
// ztTYPE_UNKNOWN has an entry too, so translateType() accepts it and refuses only what lies
// beyond.
static_assert(std::size(kTypes) == ztTYPE_UNKNOWN + 1);

// One row for each built-in variable. Legacy ids count down from -1, so id -1 is row 0 and id -3
// is row 2. The storage class depends on the stage, and its column is the shader type less one.
struct Builtin {
    uint32_t nameId;
    uint8_t storage[ztSHADER_TYPE_COMPUTE];
};
constexpr Builtin kBuiltins[] = {
#include "legacy/convert/builtins.inc"
};
// The look-ups below check an id against ztBUILTIN_COUNT, not against the table, so a shorter
// table would be read past its end.
static_assert(std::size(kBuiltins) == ztBUILTIN_COUNT);

struct Family {
    uint8_t scalar;
    // The components that fill a register, which serve for a count that no vector has. 0: there are
    // no vectors.
    uint8_t usualCount;
    // The same for packed vectors, whose narrow components share words: 16 chars or 8 shorts take
    // the room of 4 ints.
    uint8_t usualPackedCount;
};

// Indexed by format.
constexpr Family kFamilies[] = {
    {NUR_TYPE_FLOAT, 4, 4},  {NUR_TYPE_INT, 4, 4},    {NUR_TYPE_BOOL, 4, 16},
    {NUR_TYPE_UINT, 4, 4},   {NUR_TYPE_CHAR, 4, 16},  {NUR_TYPE_UCHAR, 4, 16},
    {NUR_TYPE_SHORT, 4, 8},  {NUR_TYPE_USHORT, 4, 8}, {NUR_TYPE_INT64, 2, 2},
    {NUR_TYPE_UINT64, 2, 2}, {NUR_TYPE_SNORM8, 0, 0}, {NUR_TYPE_UNORM8, 0, 0},
    {NUR_TYPE_HALF, 4, 8},
};

uint32_t typeOfOddFormat(uint32_t format) {
    // The unnamed formats up to here are sizes and differences of pointers.
    constexpr uint32_t kLastWordFormat = 23;
    if (format == ztSL_VOID) return NUR_TYPE_VOID;
    if (format == ztSL_SAMPLER_T) return NUR_TYPE_SAMPLER_T;
    if (format == ztSL_EVENT_T) return NUR_TYPE_EVENT_T;
    // Nothing is known to use SNORM16 and UNORM16, which go the way of what is no format.
    return format > ztSL_VOID && format <= kLastWordFormat ? NUR_TYPE_UINT : NUR_TYPE_FLOAT_X4;
}

}  // namespace

uint32_t translateFlags(uint32_t flags, std::span<const FlagPair> pairs) {
    uint32_t translated = 0;
    // Bits that no pair names are dropped.
    for (const FlagPair& pair : pairs)
        if (flags & pair.legacy) translated |= pair.nur;
    return translated;
}

TZC_ERR translateType(uint32_t legacyType, uint32_t* outTypeId) {
    if (legacyType >= std::size(kTypes)) return TZC_ERR_NO_TYPE;
    *outTypeId = kTypes[legacyType];
    return TZC_OK;
}

uint32_t _tzcConv_GetTypeFromFormat(uint32_t format, uint32_t components, bool packed,
                                    bool halfAsFloat) {
    // This must precede the table, since it changes the row. A packed half stays a half even with
    // halfAsFloat.
    if (format == ztSL_DOUBLE || (format == ztSL_FLOAT16 && halfAsFloat && !packed))
        format = ztSL_FLOAT;
    if (format >= std::size(kFamilies)) return typeOfOddFormat(format);
    const Family& family = kFamilies[format];
    if (components == 1 || !family.usualCount) return family.scalar;
    const auto vectorOf = [&](uint32_t count) {
        return packed ? NUR_TypeId_ComposePackedType(family.scalar, count)
                      : NUR_TypeId_ComposeNonOpaqueType(family.scalar, count, 1);
    };
    // If there is no vector of 7 shorts, for example, a packed request ends at 8 components and an
    // unpacked one at 4.
    const uint32_t vector = vectorOf(components);
    if (vector != NUR_TYPE_UNKNOWN) return vector;
    return vectorOf(packed ? family.usualPackedCount : family.usualCount);
}

uint32_t _tzcConv_GetRegisterType(uint32_t typeId) {
    // Only built-in types have register counts to look up. Structures, arrays and the like end
    // here.
    if (!isBuiltinType(typeId)) return NUR_TYPE_UNKNOWN;
    return builtinType(typeId).regCount < 2 ? typeId : builtinType(typeId).rowTypeId;
}

ztSTATUS _tzcConv_GetBuiltinNameId(int32_t id, uint32_t* outNameId) {
    // Valid ids run from -1 down to -ztBUILTIN_COUNT. On failure the output stays unwritten.
    if (id >= 0 || id < -ztBUILTIN_COUNT) return ztSTATUS_UNBOUND_REFERENCE;
    *outNameId = kBuiltins[-id - 1].nameId;
    return ztSTATUS_OK;
}

ztSTATUS _tzcConvBack_GetBuiltinId(uint32_t nameId, int32_t* outId) {
    // Both names share one legacy id, so a vertex index does not come back from it under its own
    // name.
    if (nameId == NUR_NAME_GL_VERTEX_INDEX) nameId = NUR_NAME_GL_VERTEX_ID;
    const Builtin* found = std::ranges::find(kBuiltins, nameId, &Builtin::nameId);
    *outId = found == std::end(kBuiltins) ? 0 : -1 - static_cast<int32_t>(found - kBuiltins);
    // Real ids are negative, which leaves 0 free to mean that the name was not found.
    return *outId ? ztSTATUS_OK : ztSTATUS_UNBOUND_REFERENCE;
}

uint32_t builtinStorage(int32_t id, uint32_t shaderType) {
    // The subtraction is unsigned: shader type 0 wraps to the largest number and fails the same
    // test as one that is too high.
    const bool hasRow = id < 0 && id >= -ztBUILTIN_COUNT && shaderType - 1 < ztSHADER_TYPE_COMPUTE;
    return hasRow ? kBuiltins[-id - 1].storage[shaderType - 1] : 0;
}

const char* _tzcConv_GetLastNameComponent(const char* name) {
    // "s.a.b" gives "b". A name whose only dot comes first is kept whole. The result points into
    // the name given, so it lives no longer than that does.
    const char* dot = std::strrchr(name, '.');
    return dot && dot != name ? dot + 1 : name;
}

uint32_t _tzcConv_ConvertTypeQualifier(uint32_t bits) {
    constexpr FlagPair kPairs[] = {
        {ztQUALIFIER_VOLATILE, NUR_QUALIFIER_VOLATILE},
        {ztQUALIFIER_RESTRICT, NUR_QUALIFIER_RESTRICT},
        {ztQUALIFIER_READ_ONLY, NUR_QUALIFIER_READ_ONLY},
        {ztQUALIFIER_WRITE_ONLY, NUR_QUALIFIER_WRITE_ONLY},
        {ztQUALIFIER_CONST, NUR_QUALIFIER_CONST},
    };
    return translateFlags(bits, kPairs);
}

uint32_t _tzcConv_ConvertBlockLayout(uint32_t bits) {
    constexpr FlagPair kPairs[] = {
        {ztBLOCK_LAYOUT_SHARED, NUR_LAYOUT_SHARED},
        {ztBLOCK_LAYOUT_STD140, NUR_LAYOUT_STD140},
        {ztBLOCK_LAYOUT_PACKED, NUR_LAYOUT_PACKED},
        {ztBLOCK_LAYOUT_STD430, NUR_LAYOUT_STD430},
        {ztBLOCK_LAYOUT_ROW_MAJOR, NUR_LAYOUT_ROW_MAJOR},
    };
    return translateFlags(bits, kPairs);
}

}  // namespace tzc::convert
