// Two kinds of input that the chip does not deliver: what the render target holds, and values at
// the centroid. Main first fetches them itself, by library functions, into temps that the code then
// reads in place of the input. The functions are only declared here: the link of the libraries,
// which follows, gives them their code.
#include "builtins/link/arguments.h"
#include "builtins/link/stages.h"
#include "builtins/patch/name.h"
#include "config/chip.h"

using namespace tzc;
using patch::argumentOf;

namespace {

struct Parameter {
    const char* suffix;  // of the function's name, which gives that of the variable
    uint32_t type;
    uint8_t qualifier = ztARGUMENT_IN;
};

// Declares the function as a front end would, unless it has.
ztSTATUS declare(ztSHADER* shader, const char* name, uint32_t kind, uint32_t precision,
                 std::initializer_list<Parameter> parameters, ztFUNCTION** out) {
    if ((*out = sl::functionByName(shader, name)))
        return (*out)->argumentCount < parameters.size() ? ztSTATUS_INVALID_DATA : ztSTATUS_OK;
    TZC_TRY(ztSHADER_AddFunction(shader, name, out));
    ztFUNCTION* function = *out;
    function->kind = kind;
    function->flags |= ztFUNCTION_FLAG_INTRINSIC;
    shader->flags |= ztSHADER_FLAG_NEEDS_BUILTINS;
    for (const auto& [suffix, type, qualifier] : parameters) {
        patch::Name variable;
        TZC_TRY(variable.add("%s%s", name, suffix));
        const uint32_t position = function->argumentCount;
        TZC_TRY(patch::insertArgument(shader, function, position, variable.text(), type, precision,
                                      qualifier));
    }
    return ztSTATUS_OK;
}

// ---- gl_LastFragData
//
// Some chips let a shader use its render targets as images. There main becomes
//
//     pixel = ivec2(gl_FragCoord)
//     last[0] = imageLoad(image[0], pixel)     for each element of gl_LastFragData
//     ...                                      the code, which reads `last`
//     imageStore(image[0], pixel, color0)      for each colour: the next fragment finds it there
//
// The images are numbered in the order of the colours' locations, which must have no gap. On all
// other chips the input stays as it is.

constexpr const char* kLastFragData = "#sh_LastFragData";
constexpr int32_t kMostLocations = 32;

ztSTATUS colorsByLocation(const ztSHADER* shader, sl::Scratch<const ztOUTPUT*>& colors) {
    for (int32_t location = 0; location < kMostLocations; ++location)
        if (const ztOUTPUT* color = patch::findColor(shader, location)) TZC_TRY(colors.push(color));
    return ztSTATUS_OK;
}

struct ImageFunctions {
    ztFUNCTION *load, *store;
};

ztSTATUS declareImageFunctions(ztSHADER* shader, ImageFunctions& functions) {
    constexpr Parameter kImage = {"_input", ztTYPE_UINT_X4}, kPixel = {"_input", ztTYPE_INT_X2};
    TZC_TRY(
        declare(shader, "_kex_image_load_image_2d", ztFUNCTION_KIND_IMAGE_LOAD, ztPRECISION_HIGH,
                {kImage, kPixel, {"_output", ztTYPE_FLOAT_X4, ztARGUMENT_OUT}}, &functions.load));
    return declare(shader, "_kex_image_store_image_2d", ztFUNCTION_KIND_IMAGE_STORE,
                   ztPRECISION_HIGH, {kImage, kPixel, {"_input", ztTYPE_FLOAT_X4}},
                   &functions.store);
}

void passImageAndPixel(sl::Emitter& code, const ztFUNCTION* function, const sl::Source& image,
                       const sl::Source& pixel) {
    code.mov(argumentOf(function, 0, ztSL_UINT), image.as(ztSL_UINT));
    code.mov(argumentOf(function, 1, ztSL_INT), pixel);
}

}  // namespace

ztSTATUS _ztSHADER_EmulateLastFragData(ztSHADER* shader) {
    const ztATTRIBUTE* last = patch::findAttribute(shader, ztBUILTIN_LAST_FRAG_DATA);
    if (!last) return ztSTATUS_OK;
    shader->usesLastFragData = true;
    const auto isCopy = [](const ztVARIABLE* data) { return sl::nameOf(data) == kLastFragData; };
    if (!chipHas(TZC_HW_LAST_FRAG_DATA) || variablesOf(shader).find(isCopy)) return ztSTATUS_OK;

    const bool hadPosition = patch::findAttribute(shader, ztBUILTIN_POSITION);
    ztATTRIBUTE* position;
    TZC_TRY(patch::getPosition(shader, &position));
    if (!hadPosition) position->flags |= ztATTRIBUTE_FLAG_FEEDS_POSITION;
    sl::Scratch<const ztOUTPUT*> colors;
    TZC_TRY(colorsByLocation(shader, colors));
    ztUNIFORM* images;
    const int32_t length = std::max(last->arrayLength, colors.size());
    TZC_TRY(patch::getUniform(shader, "#sh_rtImage", {.type = ztTYPE_IMAGE_2D, .length = length},
                              &images));
    ImageFunctions functions;
    TZC_TRY(declareImageFunctions(shader, functions));
    ztVARIABLE* data;
    TZC_TRY(patch::addVariable(shader, kLastFragData, ztTYPE_FLOAT_X4, last->arrayLength,
                               last->precision, &data));
    data->flags |= ztVARIABLE_FLAG_LOCAL;

    sl::Emitter code(shader);
    const sl::Target pixel = code.newTemp(ztSL_INT, ztSL_ENABLE_XY);
    _ztSHADER_InsertAtMainStart(code, shader);
    code.emit(ztSL_F2I, pixel, sl::read(position).swizzled(ztSL_SWIZZLE_XYYY));
    for (uint32_t element = 0, count = patch::elementsRead(shader, last); element < count;
         ++element) {
        passImageAndPixel(code, functions.load, sl::read(images).atOffset(element), pixel.read());
        code.call(functions.load);
        code.mov(patch::targetLike(data, data->tempIndex + element),
                 argumentOf(functions.load, 2, ztSL_FLOAT).read());
    }
    TZC_TRY(code.finish());
    _ztSHADER_RedirectAttribute(shader, last, data->tempIndex);

    _ztSHADER_InsertAtMainEnd(code, shader);
    for (uint32_t element = 0; element < colors.size(); ++element) {
        passImageAndPixel(code, functions.store, sl::read(images).atOffset(element), pixel.read());
        code.mov(argumentOf(functions.store, 2, ztSL_FLOAT),
                 patch::valueOf(colors[element]).as(ztSL_FLOAT));
        code.call(functions.store);
    }
    TZC_TRY(code.finish());
    return ztSHADER_Pack(shader);
}

// ---- values at the centroid: `in` becomes `interpolateAtCentroid(in)`

namespace {

// The interpolation functions want the attribute as the chip delivers it.
bool feedsInterpolation(const ztSHADER* shader, const ztSL_INSTRUCTION& inst) {
    if (inst.opcode != ztSL_MOV) return false;
    const ztFUNCTION* function =
        _ztSHADER_FindFunctionByArgumentTemp(shader, sl::targetOf(inst).number());
    return function && function->kind >= ztFUNCTION_KIND_INTERPOLATE_AT_CENTROID &&
           function->kind <= ztFUNCTION_KIND_INTERPOLATE_AT_OFFSET &&
           function->arguments[0].temp == sl::targetOf(inst).number();
}

ztSTATUS evaluateAtCentroid(sl::Emitter& code, ztSHADER* shader, ztATTRIBUTE* attribute) {
    static constexpr const char* kFunctions[] = {
        "_kex_interpolateAtCentroid_float", "_kex_interpolateAtCentroid_vec2",
        "_kex_interpolateAtCentroid_vec3", "_kex_interpolateAtCentroid_vec4"};
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(attribute);
    ztFUNCTION* function;
    TZC_TRY(declare(shader, kFunctions[type.components - 1],
                    ztFUNCTION_KIND_INTERPOLATE_AT_CENTROID, ztPRECISION_ANY,
                    {{"", type.rowType}, {"", type.rowType, ztARGUMENT_OUT}}, &function));
    patch::Name name;
    ztVARIABLE* values;
    TZC_TRY(name.add("%s_evaluated_as_centroid", attribute->name));
    TZC_TRY(patch::addVariable(shader, name.text(), attribute->type, attribute->arrayLength,
                               attribute->precision, &values));

    for (uint32_t row = 0; row < sl::registerCountOf(attribute); ++row) {
        code.mov(argumentOf(function, 0, ztSL_FLOAT), patch::valueOf(attribute).atOffset(row));
        code.call(function);
        code.mov(patch::targetLike(attribute, values->tempIndex + row),
                 argumentOf(function, function->argumentCount - 1, ztSL_FLOAT).read());
    }
    // The moves above are not in the code before code.finish(), and go on reading the attribute.
    for (ztSL_INSTRUCTION& inst : codeOf(shader))
        for (const uint32_t which : {0, 1})
            if (patch::reads(sl::sourceOf(inst, which), attribute) &&
                !feedsInterpolation(shader, inst))
                sl::setSource(inst, which,
                              patch::redirected(sl::sourceOf(inst, which), values->tempIndex));
    attribute->flags &= ~uint32_t{ztATTRIBUTE_FLAG_CENTROID};
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS _ztSHADER_PatchCentroid(ztSHADER* shader) {
    constexpr uint32_t kAsked = ztATTRIBUTE_FLAG_CENTROID | ztATTRIBUTE_FLAG_EMULATED_CENTROID;
    sl::Emitter code(shader);
    _ztSHADER_InsertAtMainStart(code, shader);
    for (ztATTRIBUTE* attribute : attributesOf(shader))
        if ((attribute->flags & kAsked) == kAsked &&
            sl::typeInfoOf(attribute).category == ztCATEGORY_FLOAT)
            TZC_TRY(evaluateAtCentroid(code, shader, attribute));
    TZC_TRY(code.finish());
    return ztSHADER_Pack(shader);
}
