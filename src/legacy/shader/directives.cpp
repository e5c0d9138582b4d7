// Making, searching and freeing lists of patch directives, by which a driver has a shader do what
// the chip cannot.
#include "legacy/shader/memory.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/views.h"
#include "support/refuse.h"
#include "tzc/legacy/directive.h"

using namespace tzc;

namespace {

using List = ztPATCH_DIRECTIVE**;

// A directive joins the list only when it is whole.
template <class Payload>
ztSTATUS add(List list, ztPATCH_KIND kind, const Payload& payload, bool append = false) {
    // The payload is copied, so callers may pass a local or a temporary. By default the directive
    // becomes the new head, and a list reads newest first. With `append` the walk below moves
    // `list` on to the null link at the end, and the same two assignments then put the directive
    // there.
    if (!list) return ztSTATUS_FAILED;
    Payload* copy;
    TZC_TRY(sl::duplicate(&payload, 1, &copy));
    ztPATCH_DIRECTIVE* directive;
    // The copy hangs on no directive yet, so it must be released here or nobody could reach it.
    if (const ztSTATUS status = sl::allocate(1, &directive); failed(status)) {
        sl::release(copy);
        return status;
    }
    while (append && *list) list = &(*list)->next;
    *directive = {kind, {copy}, *list};
    *list = directive;
    return ztSTATUS_OK;
}

// The queries walk the samplers or outputs of a conversion up to this count, so it is limited
// before a directive is made. A count of 0 passes.
ztSTATUS checkLayers(uint32_t count) {
    if (count <= ztPATCH_MAX_LAYERS) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_FAILED, "a conversion between %u layers, of at most %u", count,
                      uint32_t{ztPATCH_MAX_LAYERS});
}

const ztINPUT_CONVERSION* findInputConversion(const ztPATCH_DIRECTIVE* list,
                                              const ztUNIFORM* sampler, uint32_t arrayIndex) {
    for (const ztPATCH_DIRECTIVE* directive : Chain(list)) {
        const ztINPUT_CONVERSION* conversion = directive->inputConversion;
        // `inputConversion` is read before the kind is known, but it may be followed only once the
        // kind matches, so this comparison must stay in front. The first match wins, which is the
        // newest directive unless it was appended.
        if (directive->kind == ztPATCH_INPUT_CONVERSION && conversion->sampler == sampler &&
            conversion->arrayIndex == arrayIndex)
            return conversion;
    }
    return nullptr;
}

// GL_REPEAT or GL_MIRRORED_REPEAT.
bool wrapsLikeOpenGl(const ztNP2_TEXTURE_ENTRY& entry) {
    // The count comes from the caller and may be larger than the array, so it is cut to what
    // `wrap` holds.
    const size_t count = std::min<size_t>(entry.coordinateCount, std::size(entry.wrap));
    return std::ranges::any_of(std::span(entry.wrap, count),
                               [](uint32_t wrap) { return wrap == 0x2901 || wrap == 0x8370; });
}

ztSTATUS refuseNull(const char* what) {
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "a directive is given no %s", what);
}

}  // namespace

// A `layers` of 0 means the format's own count: 0 with a format of three layers gives 3.
// `swizzled` is set for anything but the identity: {0, 1, 2, 3} leaves it 0 and {2, 1, 0, 3} sets
// it. Only the first of `layerSamplers` is filled here, with the sampler itself; the others start
// as null, which the query reports as unused.
ztSTATUS ztCreateInputConversionDirective(ztUNIFORM* sampler, uint32_t arrayIndex,
                                          const ztFORMAT_INFO* format, const uint32_t swizzle[4],
                                          uint32_t layers, uint32_t param6, uint32_t param7,
                                          uint32_t param8, float value, uint32_t param9,
                                          uint32_t param10, uint32_t param11, uint32_t param12,
                                          uint32_t param13, uint32_t param14, uint32_t param15,
                                          uint32_t param16, uint32_t append, uint32_t flagB,
                                          uint32_t flagA, uint32_t shaderType, List list) {
    // This must come before the initializer below, which reads through `format` and `swizzle`.
    if (!sampler || !format || !swizzle)
        return refuseNull(!sampler ? "sampler" : !format ? "format" : "swizzle");
    // The driver's own parameters are only kept for it, in another order than they are given.
    const ztINPUT_CONVERSION conversion = {
        .layers = layers ? layers : format->layers,
        .textureParams = {{param6, param7, param8},
                          value,
                          {param9, param14, param15, param10, param11, param12, param13, param16}},
        .sampler = sampler,
        .layerSamplers = {sampler},
        .arrayIndex = arrayIndex,
        .formatInfo = *format,
        .swizzled = swizzle[0] != 0 || swizzle[1] != 1 || swizzle[2] != 2 || swizzle[3] != 3,
        .flagA = flagA,
        .flagB = flagB,
        .swizzle = {swizzle[0], swizzle[1], swizzle[2], swizzle[3]},
        .shaderType = shaderType,
    };
    // Checked after the fallback, so that a count taken from the format is held to the same limit.
    TZC_TRY(checkLayers(conversion.layers));
    return add(list, ztPATCH_INPUT_CONVERSION, conversion, append);
}

ztSTATUS ztCreateOutputConversionDirective(int32_t location, const ztFORMAT_INFO* format,
                                           uint32_t layers, uint32_t append, List list) {
    if (!format) return refuseNull("format");
    // The outputs of the layers start as null. Until they are filled in,
    // ztQueryOutputConversionDirective() answers ztSTATUS_UNBOUND_REFERENCE for a directive with
    // at least one layer.
    const ztOUTPUT_CONVERSION conversion = {layers ? layers : format->layers, *format, location};
    TZC_TRY(checkLayers(conversion.layers));
    return add(list, ztPATCH_OUTPUT_CONVERSION, conversion, append);
}

ztSTATUS ztCreateDepthComparisonDirective(const ztFORMAT_INFO* format, ztUNIFORM* sampler,
                                          uint32_t arrayIndex, uint32_t compareMode,
                                          uint32_t compareFunction, List list) {
    // Only the format is required, because it is copied by value. A null sampler is stored as it
    // is.
    if (!format) return refuseNull("format");
    return add(list, ztPATCH_DEPTH_COMPARISON,
               ztDEPTH_COMPARISON{*format, sampler, arrayIndex, compareMode, compareFunction});
}

ztSTATUS ztCreateColorFactoringDirective(int32_t location, int32_t count, const float* factors,
                                         uint32_t append, List list) {
    if (count > 0 && !factors) return refuseNull("factors");
    if (count < 0)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "a colour is multiplied by %d factors", count);
    // Channels without a factor keep 1, which changes nothing: two factors {0.5, 0.25} give {0.5,
    // 0.25, 1, 1}. Of more than four only the first four count.
    ztCOLOR_FACTORING factoring = {location, {1, 1, 1, 1}};
    // With a count of 0 `factors` may be null, and nothing is read from it.
    std::copy_n(factors, std::clamp(count, 0, 4), factoring.factors);
    return add(list, ztPATCH_COLOR_FACTORING, factoring, append);
}

ztSTATUS ztCreateAlphaBlendingDirective(int32_t location, uint32_t append, List list) {
    return add(list, ztPATCH_ALPHA_BLENDING, ztALPHA_BLENDING{location}, append);
}

ztSTATUS ztCreateDepthBiasDirective(List list) {
    return add(list, ztPATCH_DEPTH_BIAS, ztPATCH_UNIFORM{});
}

ztSTATUS ztCreateNP2TextureDirective(int32_t count, const ztNP2_TEXTURE_ENTRY* entries, List list) {
    if (count > 0 && !entries) return refuseNull("entries");
    // A negative count is taken as 0 here and below, so `entries` may be null then. A match only
    // warns; the directive is still made.
    if (std::ranges::any_of(std::span(entries, std::max(count, 0)), wrapsLikeOpenGl))
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "a texture wraps by a number of OpenGL, which ztWRAP_REPEAT and "
                 "ztWRAP_MIRRORED_REPEAT stand for");
    ztNP2_TEXTURE texture = {static_cast<uint32_t>(std::max(count, 0))};
    // The directive gets its own array, so the caller's need not outlive this call.
    TZC_TRY(sl::duplicate(entries, texture.count, &texture.entries));
    const ztSTATUS status = add(list, ztPATCH_NP2_TEXTURE, texture);
    // add() copies the structure but not the array behind it, and on failure releases only that
    // copy. The entries are therefore still to be released here.
    if (failed(status)) sl::release(texture.entries);
    return status;
}

ztSTATUS ztCreateGlobalWorkSizeDirective(ztUNIFORM* globalWidth, ztUNIFORM* groupWidth,
                                         uint32_t flag, List list) {
    return add(list, ztPATCH_GLOBAL_WORK_SIZE, ztGLOBAL_WORK_SIZE{globalWidth, groupWidth, flag});
}

ztSTATUS ztCreateReadImageDirective(uint32_t imageSampler, uint32_t image, uint32_t sampler,
                                    uint32_t samplerValue, uint32_t channelDataType,
                                    uint32_t channelOrder, uint32_t imageType, List list) {
    // All parameters have the same type, so the compiler would not notice two that are swapped.
    // The order is that of ztREAD_IMAGE, where `imageType` stands third though it is given last,
    // and the second member has no parameter and starts as 0.
    return add(list, ztPATCH_READ_IMAGE,
               ztREAD_IMAGE{imageSampler, 0, imageType, image, sampler, samplerValue,
                            channelDataType, channelOrder});
}

ztSTATUS ztCreateWriteImageDirective(uint32_t image, uint32_t imageData, uint32_t imageSize,
                                     uint32_t channelDataType, uint32_t channelOrder,
                                     uint32_t imageType, List list) {
    return add(
        list, ztPATCH_WRITE_IMAGE,
        ztWRITE_IMAGE{image, imageData, imageSize, channelDataType, channelOrder, imageType});
}

ztSTATUS ztCreateYFlippedTextureDirective(ztUNIFORM* sampler, List list) {
    // A null `list` is searched as an empty one, and add() then refuses it. Null samplers are not
    // compared with each other. A second flip is only warned of and joins the list all the same.
    for (const ztPATCH_DIRECTIVE* other : Chain(list ? *list : nullptr))
        if (sampler && other->kind == ztPATCH_Y_FLIPPED_TEXTURE &&
            other->yFlippedTexture->uniform == sampler)
            TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                     "two directives flip the texture '%s', which undoes it", sampler->name);
    return add(list, ztPATCH_Y_FLIPPED_TEXTURE, ztPATCH_UNIFORM{sampler});
}

ztSTATUS ztCreateRemoveAssignmentForAlphaChannel(const uint32_t* removes, uint32_t count,
                                                 List list) {
    if (!removes) return ztSTATUS_INVALID_ARGUMENT;
    ztREMOVE_ALPHA_ASSIGNMENT removal{};
    // Surplus values are dropped, and with too few the rest of `removes` stays 0.
    std::copy_n(removes, std::min<size_t>(count, std::size(removal.removes)), removal.removes);
    return add(list, ztPATCH_REMOVE_ALPHA_ASSIGNMENT, removal);
}

ztSTATUS ztCreateYFlippedShaderDirective(List list) {
    return add(list, ztPATCH_Y_FLIPPED_SHADER, ztPATCH_UNIFORM{});
}

ztSTATUS ztCreateSampleMaskDirective(uint32_t hasAlphaToCoverage, uint32_t hasSampleCoverage,
                                     uint32_t hasSampleMask, List list) {
    // The null pointer in third place has no parameter; the flags go around it.
    return add(list, ztPATCH_SAMPLE_MASK,
               ztSAMPLE_MASK{hasAlphaToCoverage, hasSampleCoverage, nullptr, hasSampleMask});
}

ztSTATUS ztCreateTcsInputMismatch(uint32_t inputVertices, List list) {
    // Refused before anything is allocated, so the list stays as it was.
    if (!inputVertices)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "a patch has at least one vertex");
    return add(list, ztPATCH_TCS_INPUT_MISMATCH, ztTCS_INPUT_MISMATCH{inputVertices});
}

ztSTATUS ztCreateCLLongULongDirective(uint32_t instruction, uint32_t extra, List list) {
    return add(list, ztPATCH_CL_LONG_ULONG, ztCL_LONG_ULONG{instruction, extra});
}

ztSTATUS ztCreateColorKillDirective(List list) {
    // A kind without parameters still gets a payload, one zero word, so that add() and
    // ztDestroyPatchDirective() treat it like the others.
    return add(list, ztPATCH_COLOR_KILL, uint32_t{0});
}

ztSTATUS ztCreateAlphaBlendDirective(int32_t location, List list) {
    return add(list, ztPATCH_ALPHA_BLEND, ztALPHA_BLEND{location});
}

ztSTATUS ztDestroyPatchDirective(List list) {
    if (!list) return ztSTATUS_OK;
    // The body releases the node it stands on, so the walk must have read `next` before. Uniforms
    // that a payload points to are not released.
    for (ztPATCH_DIRECTIVE* directive : Chain(*list)) {
        // The entries can be reached only through the payload, so they must go first. No other
        // kind made here owns a second allocation.
        if (directive->kind == ztPATCH_NP2_TEXTURE) sl::release(directive->np2Texture->entries);
        sl::release(directive->payload);
        sl::release(directive);
    }
    *list = nullptr;
    return ztSTATUS_OK;
}

uint32_t ztIsSameInputDirectiveExist(const ztUNIFORM* sampler, uint32_t arrayIndex,
                                     const ztPATCH_DIRECTIVE* list) {
    return findInputConversion(list, sampler, arrayIndex) != nullptr;
}

// The format is ignored: two comparisons that differ only in it count as the same.
uint32_t ztIsSameDepthComparisonDirectiveExist(const ztFORMAT_INFO*, const ztUNIFORM* sampler,
                                               uint32_t arrayIndex, uint32_t compareMode,
                                               uint32_t compareFunction,
                                               const ztPATCH_DIRECTIVE* list) {
    for (const ztPATCH_DIRECTIVE* directive : Chain(list)) {
        const ztDEPTH_COMPARISON* comparison = directive->depthComparison;
        if (directive->kind == ztPATCH_DEPTH_COMPARISON && comparison->sampler == sampler &&
            comparison->arrayIndex == arrayIndex && comparison->compareMode == compareMode &&
            comparison->compareFunction == compareFunction)
            return 1;
    }
    return 0;
}

ztSTATUS ztQueryFormatConvertionDirectiveSampler(const ztPATCH_DIRECTIVE* list,
                                                 const ztUNIFORM* sampler, uint32_t arrayIndex,
                                                 uint32_t base, uint32_t* samplerNumbers,
                                                 uint32_t* layerCount, uint32_t* swizzled) {
    const ztINPUT_CONVERSION* conversion = findInputConversion(list, sampler, arrayIndex);
    if (!conversion) return ztSTATUS_UNBOUND_REFERENCE;
    // `samplerNumbers` must have room for all layers of the conversion, which is at most
    // ztPATCH_MAX_LAYERS for directives made above.
    for (uint32_t layer = 0; layer < conversion->layers; ++layer) {
        const ztUNIFORM* own = conversion->layerSamplers[layer];
        const bool isUsed = own && !(own->flags & ztUNIFORM_FLAG_INACTIVE) && own->physical != -1;
        // Only the first layer is an element of the caller's sampler array; the others have
        // samplers of their own. With base 16 and array index 3, a first layer at physical 2 gives
        // 21, and a second at physical 7 gives 23.
        const uint32_t element = layer == 0 ? arrayIndex : 0;
        // UINT32_MAX marks a layer whose sampler is missing, inactive or without a physical place,
        // and keeps the numbers of the others at their layer's position.
        samplerNumbers[layer] = isUsed ? base + own->physical + element : UINT32_MAX;
    }
    *layerCount = conversion->layers;
    return sl::give(swizzled, conversion->swizzled);
}

ztSTATUS ztQueryOutputConversionDirective(const ztPATCH_DIRECTIVE* list, int32_t location,
                                          int32_t* outLocations, uint32_t* layerCount) {
    ztSTATUS status = ztSTATUS_UNBOUND_REFERENCE;
    // Of several for the location the last one counts.
    for (const ztPATCH_DIRECTIVE* directive : Chain(list)) {
        // As in findInputConversion(), the pointer may be followed only after the kind has
        // matched.
        const ztOUTPUT_CONVERSION* conversion = directive->outputConversion;
        if (directive->kind != ztPATCH_OUTPUT_CONVERSION || conversion->location != location)
            continue;
        *layerCount = conversion->layers;
        for (uint32_t layer = 0; layer < conversion->layers; ++layer) {
            // By now `layerCount` and the locations of earlier layers may be written, so callers
            // may rely on the outputs only when the result is ztSTATUS_OK. The search also ends
            // here, even if a later directive for the location is complete.
            if (!conversion->layerOutputs[layer]) return ztSTATUS_UNBOUND_REFERENCE;
            outLocations[layer] = conversion->layerOutputs[layer]->location;
        }
        // The walk goes on, so that a later match overwrites the count and locations of this one.
        status = ztSTATUS_OK;
    }
    return status;
}
