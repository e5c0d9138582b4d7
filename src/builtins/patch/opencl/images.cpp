// Reads and writes of a kernel's image become calls of library functions. What a function is for is
// in its name, which is put together here from the tables below:
//
//     _read_image_nearest_unnorm_none_intcoord_f_unorm8_2d_BGRA
//                 the sampler's filter, scale and addressing; the coordinate; the result; the
//                 image's channel type, shape and order
//     _write_image_float4_uchar4_BGRA_2d
//                 the texel, what is stored of it, the image's order and shape
//
// Where the chip has image instructions, these know the format and the sampler:
//
//     _read_image_with_imgld_float4_2d_int3       the texel, the shape, the coordinate
//     _write_image_with_imgst_2d_float4           the shape, the texel
#include "builtins/library/caches.h"
#include "builtins/link/function.h"
#include "builtins/patch/opencl/opencl.h"
#include "builtins/patch/stub.h"
#include "config/chip.h"
#include "config/gates.h"
#include "legacy/convert/convert.h"
#include "legacy/shader/shader.h"
#include "tzc/image.h"

using namespace tzc;
using patch::Name;
using patch::Stub;

namespace {

constexpr ztSTATUS kNoFunction = ztSTATUS_LIBRARY_FUNCTION_MISSING;
constexpr uint32_t kNibble = 0xf;
constexpr uint32_t kLibraryCount = ztCL_PATCH_IMAGES_R + 1;

// clang-format off
// The texel, by its format.
constexpr const char* kVectors[] = {"_float4", "_int4", "_b", "_uint4"};
constexpr const char* kResults[] = {"_f", "_i", "_b", "_ui"};

// Indexed by the nibbles of a sampler.
constexpr const char* kAddressing[] = {"_none", "_clamp", "_border", "_wrap", "_mirror"};
constexpr const char* kFilters[] = {"_nearest", "_linear"};
constexpr const char* kScales[] = {"_unnorm", "_norm"};

// These three by the low bits of OpenCL's numbers.
struct Shape {
    const char* plain;
    const char *toRead, *toWrite;  // with image instructions
};
constexpr Shape kShapes[] = {
    {"_buffer",   "",         ""},
    {"_2d",       "_2d",      "_2d"},
    {"_3d",       "_3d",      "_3d"},
    {"_2DARRAY",  "_2darray", "_3d"},
    {"_1d",       "_1d",      "_1d"},
    {"_1darray",  "_1darray", "_2d"},
    {"_1dbuffer", "_1d",      "_1d"},
};

struct ChannelType {
    const char* name;
    const char* element[4] = {};  // what a write stores, by the format of the texel
};
constexpr ChannelType kChannelTypes[] = {
    {"_snorm8",  {"char4", "char4"}},
    {"_snorm16", {"short4", "short4"}},
    {"_unorm8",  {"uchar4", "char4"}},
    {"_unorm16", {"ushort4", "short4"}},
    {"_unorm565"},
    {"_unorm555"},
    {"_unorm101010"},
    {"_int8",    {"char4", "char4"}},
    {"_int16",   {"short4", "short4"}},
    {"_int32",   {nullptr, "int4"}},
    {"_uint8",   {"uchar4", nullptr, nullptr, "uchar4"}},
    {"_uint16",  {"ushort4", nullptr, nullptr, "ushort4"}},
    {"_uint32",  {nullptr, nullptr, nullptr, "uint4"}},
    {"_half",    {"half4"}},
    {"_float",   {"float4"}},
};

// The function of four channels would reach beyond an image of another order.
constexpr const char* kOrders[] = {"_R", nullptr, nullptr, nullptr, nullptr, "", "_BGRA"};
// clang-format on

// Null for a nibble beyond the table.
template <class Row, size_t Count>
const Row* rowOf(const Row (&table)[Count], uint32_t nibble) {
    return (nibble & kNibble) < Count ? &table[nibble & kNibble] : nullptr;
}
template <size_t Count>
const char* textOf(const char* const (&table)[Count], uint32_t nibble) {
    return rowOf(table, nibble) ? *rowOf(table, nibble) : nullptr;
}

// A part that is null stands for a case that no function has.
ztSTATUS spell(Name& name, std::initializer_list<const char*> parts) {
    for (const char* part : parts) TZC_TRY(part ? name.add("%s", part) : kNoFunction);
    return ztSTATUS_OK;
}

const char* byCoordinate(uint32_t format, const char* ofFloats, const char* ofIntegers) {
    if (format == ztSL_FLOAT) return ofFloats;
    return format == ztSL_INT || format == ztSL_UINT ? ofIntegers : nullptr;
}

bool hasImageInsts() {
    return chipHas(TZC_HW_INST_STATES_V2);
}

// Whether the new linker takes the z of each IMAGE_WR_3D in the kernel for the number of a slice.
// The library function gives the instruction the slice's address instead, which would be misread.
bool takesSlicesByNumber(const ztSHADER* kernel) {
    return convert::writesSlicesByNumber(kernel) && ztSHADER_GoNURPass(kernel) && usesFullLinker();
}

ztSTATUS nameOfWrite(const ztWRITE_IMAGE* write, uint32_t format, Name& name) {
    const Shape* shape = rowOf(kShapes, write->imageType);
    const char* vector = textOf(kVectors, format);
    if (!shape || !vector) return kNoFunction;
    if (hasImageInsts())
        return spell(name, {"_write_image_", "with_imgst", shape->toWrite, vector});

    // No function packs components into one word. The one that is called "null" drops the texel,
    // for an image that does not take texels of this format.
    const ChannelType* type = rowOf(kChannelTypes, write->channelDataType);
    if (!type || std::ranges::none_of(type->element, std::identity())) return kNoFunction;
    const char* element = type->element[format];
    TZC_TRY(element ? spell(name, {"_write_image", vector, "_", element})
                    : spell(name, {"_write_image_", "null"}));
    return spell(name, {textOf(kOrders, write->channelOrder), shape->plain});
}

ztSTATUS loadLibraries(const ztSHADER* shader) {
    for (uint32_t index = 0; index < kLibraryCount; ++index) TZC_TRY(loadClPatch(shader, index));
    return ztSTATUS_OK;
}

// Takes the function from the first library that has it.
ztSTATUS link(ztSHADER* shader, const Name& name, ztFUNCTION** function) {
    ztSTATUS status = ztSHADER_GetFunctionByName(shader, name.text(), function);
    for (ztSHADER* library : std::span(ztCLPatchLibs, kLibraryCount)) {
        if (*function) break;
        status = _ztSHADER_CopyLibFunction(shader, library, name.text(), function);
        if (failed(status) && status != kNoFunction) return status;
    }
    if (!*function) return status;
    (*function)->flags |= ztFUNCTION_FLAG_CL_IMAGE_FUNCTION;
    return ztSTATUS_OK;
}

ztSTATUS moveUniform(Stub& stub, const ztSHADER* shader, uint32_t number) {
    const ztUNIFORM* uniform = sl::uniformByNumber(shader, number);
    if (!uniform) return ztSTATUS_FAILED;
    _ztPATCH_MoveToArgument(stub, sl::read(uniform).as(ztSL_UINT));
    return ztSTATUS_OK;
}

bool names(const ztSL_INSTRUCTION& inst, uint32_t uniform) {
    const sl::Source source = sl::sourceOf(inst, 0);
    return source.isUniform() && source.number() == uniform;
}

// `pair` is the uniform that stands for an image and its sampler together; its parent is the image.
ztSTATUS replaceRead(ztSHADER* shader, uint32_t index, const ztREAD_IMAGE* read,
                     const ztUNIFORM* pair) {
    const ztSL_INSTRUCTION load = shader->code[index];
    const auto nameOfRead =
        hasImageInsts() ? _ztPATCH_ReadImageImgldFuncName : _ztPATCH_ReadImageFuncName;
    Name name;
    TZC_TRY(nameOfRead(read, load.target.format, load.source[1].format, name));
    ztFUNCTION* function = nullptr;
    TZC_TRY(link(shader, name, &function));

    Stub stub(shader, function, "_readImage_%d", index);
    if (hasImageInsts()) {
        TZC_TRY(moveUniform(stub, shader, pair->parent));
        _ztPATCH_MoveToArgument(stub, sl::constant(read->samplerValue));
    } else {
        TZC_TRY(moveUniform(stub, shader, read->image));
        TZC_TRY(moveUniform(stub, shader, read->sampler));
    }
    _ztPATCH_MoveToArgument(stub, sl::sourceOf(load, 1));
    stub.call();
    _ztPATCH_ResultToTarget(stub, sl::targetOf(load));
    TZC_TRY(stub.replace(index));
    // A TEXU meant something only together with the load behind it.
    if (index && shader->code[index - 1].opcode == ztSL_TEXU) shader->code[index - 1] = {};
    return ztSTATUS_OK;
}

ztSTATUS replaceWrite(ztSHADER* shader, uint32_t index, const ztWRITE_IMAGE* write) {
    const ztSL_INSTRUCTION store = shader->code[index];
    Name name;
    TZC_TRY(nameOfWrite(write, store.target.format, name));
    ztFUNCTION* function = nullptr;
    TZC_TRY(link(shader, name, &function));

    Stub stub(shader, function, "_writeImage_%d", index);
    TZC_TRY(moveUniform(stub, shader, hasImageInsts() ? write->image : write->imageData));
    if (!hasImageInsts()) TZC_TRY(moveUniform(stub, shader, write->imageSize));
    _ztPATCH_MoveToArgument(stub, sl::sourceOf(store, 1));
    _ztPATCH_MoveToArgument(stub, sl::targetOf(store).read());
    stub.call();
    return stub.replace(index);
}

}  // namespace

ztSTATUS _ztPATCH_ReadImageImgldFuncName(const ztREAD_IMAGE* read, uint32_t format,
                                         uint32_t coordinateFormat, Name& name) {
    const Shape* shape = rowOf(kShapes, read->imageType);
    if (!shape) return kNoFunction;
    return spell(name, {"_read_image_with_imgld", textOf(kVectors, format), shape->toRead,
                        byCoordinate(coordinateFormat, "_float3", "_int3")});
}

ztSTATUS _ztPATCH_ReadImageFuncName(const ztREAD_IMAGE* read, uint32_t format,
                                    uint32_t coordinateFormat, Name& name) {
    const Shape* shape = rowOf(kShapes, read->imageType);
    const ChannelType* type = rowOf(kChannelTypes, read->channelDataType);
    if (!shape || !type) return kNoFunction;
    const uint32_t sampler = read->samplerValue;
    return spell(
        name,
        {"_read_image", textOf(kFilters, sampler / TZC_SAMPLER_LINEAR),
         textOf(kScales, sampler / TZC_SAMPLER_NORMALIZED_COORDS), textOf(kAddressing, sampler),
         byCoordinate(coordinateFormat, "_floatcoord", "_intcoord"), textOf(kResults, format),
         type->name, shape->plain, textOf(kOrders, read->channelOrder)});
}

ztSTATUS _ztPATCH_ReadImage(ztSHADER* shader, const ztREAD_IMAGE* read) {
    TZC_TRY(loadLibraries(shader));
    const int32_t position = sl::uniformPosition(shader, read->imageSampler);
    if (position < 0) return ztSTATUS_FAILED;
    for (uint32_t index = 0, count = codeOf(shader).size(); index < count; ++index) {
        const ztSL_INSTRUCTION& inst = shader->code[index];
        if (inst.opcode == ztSL_TEXLD && names(inst, read->imageSampler))
            TZC_TRY(replaceRead(shader, index, read, shader->uniforms[position]));
    }
    sl::freeRecord(shader->uniforms[position]);
    return ztSTATUS_OK;
}

ztSTATUS _ztPATCH_WriteImage(ztSHADER* shader, const ztWRITE_IMAGE* write) {
    TZC_TRY(loadLibraries(shader));
    const bool findsSlices = hasImageInsts() && takesSlicesByNumber(shader);
    for (uint32_t index = 0, count = codeOf(shader).size(); index < count; ++index) {
        const ztSL_INSTRUCTION& inst = shader->code[index];
        const bool writes =
            inst.opcode == ztSL_IMAGE_WR || (inst.opcode == ztSL_IMAGE_WR_3D && !findsSlices);
        if (writes && names(inst, write->image)) TZC_TRY(replaceWrite(shader, index, write));
    }
    return ztSTATUS_OK;
}
