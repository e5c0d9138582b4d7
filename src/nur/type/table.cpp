// Builds the table of built-in types from its rows, and gives the names their string ids.
#include "nur/type/table.h"

#include <string_view>

#include "nur/shader/known_strings.h"
#include "nur/symbol/builtin_names.h"
#include "support/try.h"

using namespace tzc;

static_assert(sizeof(NUR_BuiltinTypeInfo) == 80);

namespace {

// The flags as the rows call them.
enum : uint32_t {
    Data = NUR_BUILTIN_HAS_DATA,
    Packed = NUR_BUILTIN_PACKED,
    Float = NUR_BUILTIN_FLOAT,
    Signed = NUR_BUILTIN_SIGNED,
    Unsigned = NUR_BUILTIN_UNSIGNED,
    Bool = NUR_BUILTIN_BOOL,
    Image1D = NUR_BUILTIN_IMAGE_1D,
    Image2D = NUR_BUILTIN_IMAGE_2D,
    Image3D = NUR_BUILTIN_IMAGE_3D,
    ImageCube = NUR_BUILTIN_IMAGE_CUBE,
    ImageArray = NUR_BUILTIN_IMAGE_ARRAY,
    ImageBuffer = NUR_BUILTIN_IMAGE_BUFFER,
    Subpass = NUR_BUILTIN_SUBPASS_INPUT,
    ImageFloat = NUR_BUILTIN_IMAGE_FLOAT,
    ImageSigned = NUR_BUILTIN_IMAGE_SIGNED,
    ImageUnsigned = NUR_BUILTIN_IMAGE_UNSIGNED,
    ImageDepth = NUR_BUILTIN_IMAGE_DEPTH,
    Sampler1D = NUR_BUILTIN_SAMPLER_1D,
    Sampler2D = NUR_BUILTIN_SAMPLER_2D,
    Sampler3D = NUR_BUILTIN_SAMPLER_3D,
    SamplerCube = NUR_BUILTIN_SAMPLER_CUBE,
    SamplerArray = NUR_BUILTIN_SAMPLER_ARRAY,
    SamplerShadow = NUR_BUILTIN_SAMPLER_SHADOW,
    SamplerMs = NUR_BUILTIN_SAMPLER_MS,
    SamplerBuffer = NUR_BUILTIN_SAMPLER_BUFFER,
};

struct TypeNames {
    const char* name;
    const char* altName;
};

constexpr TypeNames kNames[] = {
#define TYPE(id, name, altName, ...) {name, altName},
#include "nur/type/builtin_types.inc"
};

struct NameIds {
    uint32_t name[NUR_TYPE_BUILTIN_COUNT];
    uint32_t altName[NUR_TYPE_BUILTIN_COUNT];
};

// ---- the names. They lie in a shader's string table right behind those of the built-in variables,
// which end at NUR_NAME_UPPER_BOUND. A string id is the place of the string's first byte there, so
// those of the names are the same in every shader. The next four steps find them.

// 1. Which names there are, row by row: add(type, name, isOther). A type that OpenCL calls
// otherwise has another name. "__unknown" is left out, as it is in the table already.
template <class Add>
constexpr void forEachNewName(Add add) {
    for (uint32_t i = NUR_TYPE_VOID; i < NUR_TYPE_BUILTIN_COUNT; ++i) {
        add(i, kNames[i].name, false);
        if (kNames[i].altName) add(i, kNames[i].altName, true);
    }
}

// 2. How much room they take.
struct Extent {
    uint32_t bytes = 0;
    uint32_t names = 0;
};
constexpr Extent kExtent = [] {
    Extent extent;
    forEachNewName([&](uint32_t, const char* name, bool) {
        extent.bytes += static_cast<uint32_t>(std::string_view(name).size()) + 1;
        ++extent.names;
    });
    return extent;
}();

// 3. The strings as they lie in the table.
constexpr auto kStrings = [] {
    KnownStrings<kExtent.bytes, kExtent.names> strings;
    forEachNewName([&](uint32_t, const char* name, bool) { strings.add(name); });
    return strings;
}();

// 4. Their ids.
constexpr NameIds kNameIds = [] {
    NameIds ids = {};
    uint32_t next = 0;
    forEachNewName([&](uint32_t type, const char*, bool isOther) {
        const uint32_t id = NUR_NAME_UPPER_BOUND + kStrings.entries[next++].position;
        ids.altName[type] = id;  // the only name, unless the other one follows
        if (!isOther) ids.name[type] = id;
    });
    return ids;
}();

}  // namespace

constexpr NUR_BuiltinTypeInfo NUR_BuiltInTypeTable[] = {
#define TYPE(id, glName, clName, components, channelCount, inReg, regs, regType, componentType, \
             size, align, typeKind, typeFlags)                                                  \
    {                                                                                           \
        .name = glName,                                                                         \
        .altName = clName,                                                                      \
        .typeId = NUR_TYPE_##id,                                                                \
        .componentCount = components,                                                           \
        .channels = channelCount,                                                               \
        .componentsPerReg = inReg,                                                              \
        .regCount = regs,                                                                       \
        .rowTypeId = NUR_TYPE_##regType,                                                        \
        .componentTypeId = NUR_TYPE_##componentType,                                            \
        .byteSize = size,                                                                       \
        .flags = typeFlags,                                                                     \
        .alignment = align,                                                                     \
        .kind = NUR_TYPEKIND_##typeKind,                                                        \
        .nameId = kNameIds.name[NUR_TYPE_##id],                                                 \
        .altNameId = kNameIds.altName[NUR_TYPE_##id],                                           \
    },
#include "nur/type/builtin_types.inc"
    {},  // has no name, and so ends a walk over the rows
};

const NUR_BuiltinTypeInfo* NUR_Shader_GetBuiltInTypes(uint32_t typeId) {
    return &NUR_BuiltInTypeTable[typeId];
}

// ---- what a shader's tables begin with

namespace {

struct KnownTypes {
    NUR_Type types[NUR_TYPE_BUILTIN_COUNT];
    KnownEntry entries[NUR_TYPE_BUILTIN_COUNT];
};

constexpr KnownTypes kTypes = [] {
    KnownTypes known = {};
    for (uint32_t id = 0; id < NUR_TYPE_BUILTIN_COUNT; ++id) {
        known.types[id] = makeBuiltinType(NUR_BuiltInTypeTable[id]);
        known.entries[id] = {id, hashOfType(known.types[id])};
    }
    return known;
}();

}  // namespace

TZC_ERR tzc::addBuiltinTypes(TZC_BLOCK_TABLE& strings, TZC_BLOCK_TABLE& types) {
    TZC_TRY(kStrings.addTo(strings));
    return addKnownEntries(types, kTypes.types, NUR_TYPE_BUILTIN_COUNT, kTypes.entries);
}
