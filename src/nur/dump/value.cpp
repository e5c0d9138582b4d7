// Prints constants, values of built-in types, enables and swizzles.
#include <bit>
#include <cstring>

#include "nur/dump/text.h"
#include "nur/dump/value_format.h"
#include "nur/type/table.h"
#include "support/numeric.h"

using namespace tzc;

namespace {

// Serves as the printer in the rows of bool types; any word other than zero is true.
const char* boolText(uint32_t value) {
    return value ? "true" : "false";
}

// Makes the row of one type: the component type chooses the format and width, the count says how
// many components to print. Halves have width 32 because outside packed types they are kept as
// floats; componentSize corrects this for packed ones.
constexpr NUR_ValueFormat formatOf(uint32_t typeId, uint32_t componentTypeId, uint32_t count) {
    const auto row = [&](const char* format, int32_t width) {
        return NUR_ValueFormat{typeId, format, count, width, 0, nullptr};
    };
    switch (componentTypeId) {
        case NUR_TYPE_FLOAT:
        case NUR_TYPE_HALF:
            return row("%f", 32);
        case NUR_TYPE_INT:
            return row("%d", 32);
        case NUR_TYPE_UINT:
            return row("%u", 32);
        case NUR_TYPE_SHORT:
            return row("%hd", 16);
        case NUR_TYPE_USHORT:
            return row("%hu", 16);
        case NUR_TYPE_CHAR:
            return row("%hhd", 8);
        case NUR_TYPE_UCHAR:
            return row("%hhu", 8);
        case NUR_TYPE_SNORM16:
        case NUR_TYPE_UNORM16:
            return row("%hx", 16);
        case NUR_TYPE_SNORM8:
        case NUR_TYPE_UNORM8:
            return row("%hhx", 8);
        case NUR_TYPE_INT64:
            return row("%lld", 64);
        case NUR_TYPE_UINT64:
            return row("%llu", 64);
        case NUR_TYPE_BOOL:
            return {typeId, "%s", count, -1, NUR_VALUE_PRINTER, boolText};
        // Other types still get a row, with an empty format, so that the table can be indexed by
        // type id.
        default:
            return row("", 0);
    }
}

// Component type and count of each built-in type, drawn from the shared type list. The rows are
// read by type id, so the list has to stay in the order of the ids.
struct {
    uint32_t componentTypeId;
    uint32_t componentCount;
} constexpr kShapes[] = {
#define TYPE(id, name, altName, components, channels, inReg, regs, regType, componentType, ...) \
    {NUR_TYPE_##componentType, components},
#include "nur/type/builtin_types.inc"
};

struct FormatTable {
    NUR_ValueFormat rows[kValueFormatCount];
};
// Filled while compiling, with the loop counter as type id. A list shorter than kValueFormatCount
// would fail to compile rather than read past its end.
constexpr FormatTable kFormats = [] {
    FormatTable table = {};
    for (uint32_t i = 0; i < kValueFormatCount; ++i) {
        table.rows[i] = formatOf(i, kShapes[i].componentTypeId, kShapes[i].componentCount);
    }
    return table;
}();

// The bytes from one component to the next. Only packed types have narrow ones side by side: any
// other half is kept as a float.
uint32_t componentSize(const NUR_ValueFormat& format, uint32_t typeFlags) {
    if (format.width == 64) return 8;
    if (!(typeFlags & NUR_BUILTIN_PACKED)) return 4;
    const int32_t width = typeFlags & NUR_BUILTIN_FLOAT ? 16 : format.width;
    return width == 8 || width == 16 ? static_cast<uint32_t>(width) / 8 : 4;
}

}  // namespace

const NUR_ValueFormat* const NUR_ValueFormatTable = kFormats.rows;

// Prints the components separated by commas. A null format, which valueFormat gives for ids beyond
// the table, prints nothing and succeeds.
TZC_ERR NUR_Dump_Values(TZC_DUMPER* dumper, const void* values, const NUR_ValueFormat* format,
                        uint32_t typeFlags) {
    if (!format) return TZC_OK;
    const uint32_t size = componentSize(*format, typeFlags);
    // The widest 64-bit vectors have more components than a constant has room for.
    const uint32_t room = sizeof(NUR_Const::value) / size;
    for (uint32_t i = 0; i < format->componentCount && i < room; ++i) {
        if (i) printText(dumper, ", ");
        // The word starts at zero because a narrow component fills only part of it. On a
        // little-endian machine the value then lies in the low bits, and the copy needs no
        // alignment of the source.
        uint64_t bits = 0;
        std::memcpy(&bits, static_cast<const char*>(values) + size_t{i} * size, size);
        const auto word = static_cast<uint32_t>(bits);
        if (format->mode == NUR_VALUE_PRINTER) {
            tzcDumper_PrintStrSafe(dumper, format->format, format->printer(word));
        } else if (size == 8) {
            tzcDumper_PrintStrSafe(dumper, format->format, bits);
        } else if (format->width == 32 && typeFlags & NUR_BUILTIN_FLOAT) {
            const uint32_t value = size == 2 ? tzcFloat16ToFloat32(word) : word;
            tzcDumper_PrintStrSafe(dumper, format->format, double{std::bit_cast<float>(value)});
            tzcDumper_PrintStrSafe(dumper, "[%x]", word);
        } else {
            // The length in the format narrows the word again, so a char of 0xff, held here as
            // 255, prints as -1 with "%hhd".
            tzcDumper_PrintStrSafe(dumper, format->format, word);
        }
    }
    return TZC_OK;
}

// Prints the type's name with the values in parentheses. They stay empty for a type that has no
// format row, since the result of NUR_Dump_Values is not looked at.
TZC_ERR NUR_Const_Dump(TZC_DUMPER* dumper, const NUR_Const* constant) {
    const NUR_Type* type = typeAt(dumper->shader, constant->typeId);
    if (!type) return TZC_ERR_FAILURE;
    tzcDumper_PrintStrSafe(dumper, "%s(", textAt(dumper->shader, type->nameId));
    (void)NUR_Dump_Values(dumper, &constant->value, valueFormat(type->typeId), type->flags);
    printText(dumper, ")");
    return TZC_OK;
}

TZC_ERR NUR_Enable_Dump(TZC_DUMPER* dumper, uint32_t enable) {
    // A full enable says nothing new, so it is left out just as an empty one is.
    if (enable == NUR_ENABLE_NONE || enable == NUR_ENABLE_XYZW) return TZC_OK;
    tzcDumper_PrintStrSafe(dumper, ".%s", NUR_Enable_GetName(enable, /*upperCase=*/false));
    return TZC_OK;
}

// Prints the shortest suffix that still tells the channels: xyyy becomes ".xy", xxxx becomes ".x",
// and the identity prints nothing.
TZC_ERR NUR_Swizzle_Dump(TZC_DUMPER* dumper, uint32_t swizzle) {
    constexpr uint32_t kNoSwizzle = 0x7fffffff;  // only from callers outside the library
    if (swizzle == NUR_SWIZZLE_XYZW || swizzle == kNoSwizzle) return TZC_OK;
    // Channels that repeat the last one shown are left out.
    uint32_t count = NUR_CHANNEL_COUNT;
    // Stops at one channel, so at least one letter follows the dot.
    while (count > 1 &&
           nurSwizzleChannel(swizzle, count - 1) == nurSwizzleChannel(swizzle, count - 2)) {
        --count;
    }
    printText(dumper, ".");
    for (uint32_t i = 0; i < count; ++i) {
        tzcDumper_PrintStrSafe(dumper, "%c", "xyzw"[nurSwizzleChannel(swizzle, i)]);
    }
    return TZC_OK;
}
