// What the chip would do between the shader and the render target: converting the format, masking
// samples and blending. Each is a library function that a stub calls at the end of main.
#include "builtins/library/caches.h"
#include "builtins/link/function.h"
#include "builtins/patch/directives.h"
#include "builtins/patch/name.h"
#include "builtins/patch/stub.h"
#include "legacy/shader/members/records.h"

using namespace tzc;
using patch::Name;
using patch::Stub;
using patch::valueOf;

namespace {

// Passed to the library function when the directive has no sample mask: bits 0 to 3 are set, so
// four samples count as wanted.
constexpr uint32_t kAllSamples = 0xf;

// The library is searched by name: a format called "x" is converted by "_outputcvt_x". A format
// without a name is refused before the null could reach %s.
ztSTATUS _ztPATCH_OutputConvertFuncName(const ztOUTPUT_CONVERSION& conversion, Name& name) {
    const char* format = conversion.formatInfo.name;
    if (!format) return TZC_REFUSE(ztSTATUS_FAILED, "a format that is converted has no name");
    return name.add("_outputcvt_%s", format);
}

// A library without the function means that the format cannot be converted, so that status is
// translated for the caller. All others pass through unchanged.
ztSTATUS _ztSHADER_LinkOutputConvertFunc(ztSHADER* shader, ztSHADER* library,
                                         const ztOUTPUT_CONVERSION& conversion, ztFUNCTION** out) {
    Name name;
    TZC_TRY(_ztPATCH_OutputConvertFuncName(conversion, name));
    const ztSTATUS status = _ztSHADER_FindOrLinkLibFunction(shader, library, name.text(), out);
    return status == ztSTATUS_LIBRARY_FUNCTION_MISSING ? ztSTATUS_FORMAT_NOT_CONVERTED : status;
}

// Adds an output for each further layer, unless an earlier patch of this shader has. The payload
// may also have served another shader, which is gone: then a slot points to freed memory, where
// even a colour of this shader may lie by now. So a layer must have its '#' as well.
ztSTATUS getLayers(ztSHADER* shader, ztOUTPUT_CONVERSION& conversion, ztOUTPUT* color) {
    // The first slot is set anew at each call, so only the further layers can hold a pointer from
    // an earlier shader.
    conversion.layerOutputs[0] = color;
    // With 0 or 1 layers nothing is added; with 3, slots 1 and 2 are filled.
    for (uint32_t layer = 1; layer < conversion.layers; ++layer) {
        ztOUTPUT*& slot = conversion.layerOutputs[layer];
        // The slot's pointer is only compared, never followed, as it may be dangling. The name is
        // read from an output that the shader has now.
        const auto isInSlot = [&](const ztOUTPUT* output) {
            return output == slot && sl::nameOf(output).starts_with('#');
        };
        if (outputsOf(shader).find(isInSlot)) continue;
        // If naming the output fails below, the payload is left with null instead of the old
        // pointer.
        slot = nullptr;
        // Searches upwards for a location that no colour has. With two outputs, at locations 0 and
        // 2, it starts at 2, finds that taken and settles on 3.
        int32_t location = shader->outputCount;
        while (patch::findColor(shader, location)) ++location;
        Name name;
        // The number is the count of outputs, which grows with each one added, so several layers
        // of one colour get different names. The '#' in front is what isInSlot looks for on a
        // later call.
        TZC_TRY(name.add("#%s_layer%d", sl::fullNameOf(shader, color, /*isInput=*/false).data(),
                         shader->outputCount));
        TZC_TRY(ztSHADER_AddOutputWithLocation(
            shader, name.text(), color->type, color->precision, /*isArray=*/false,
            /*arrayLength=*/1, ztSHADER_NewTempRegs(shader, 1, color->type), ztINTERPOLATE_SMOOTH,
            location, /*fieldIndex=*/-1, /*isInvariant=*/false,
            /*unused=*/false, &slot));
    }
    return ztSTATUS_OK;
}

// The function takes the first layer's colour as its one argument and gives a result for each
// layer. The first result replaces the colour itself.
void _ztPATCH_BuildOutputConvertStub(Stub& stub, const ztOUTPUT_CONVERSION& conversion) {
    _ztPATCH_MoveToArgument(stub, valueOf(conversion.layerOutputs[0]));
    stub.call();
    // Slot 0 is written even when the count of layers is 0, so the converted colour is not
    // dropped. Results are taken in the order of the slots.
    for (const ztOUTPUT* layer :
         std::span(conversion.layerOutputs, std::max(conversion.layers, 1u)))
        _ztPATCH_ResultToTarget(stub, patch::targetOf(layer));
}

// The alpha of the first colour that goes to render target 0. Without such a colour, or when it is
// not a vector of four floats, the alpha is 1.0, which is opaque.
sl::Source alphaOf(const ztSHADER* shader) {
    const ztOUTPUT* color = outputsOf(shader).find(
        [](const ztOUTPUT* output) { return patch::isColor(output) && !output->renderTarget; });
    const bool hasAlpha = color && color->type == ztTYPE_FLOAT_X4;
    return hasAlpha ? valueOf(color).w() : sl::constant(1.0f);
}

// A library without the function is no failure: the colour then goes out as it is, and the
// directive gives this positive status.
ztSTATUS _ztSHADER_LinkBlendFunc(ztSHADER* shader, ztSHADER* library, ztFUNCTION** out) {
    const ztSTATUS status = _ztSHADER_FindOrLinkLibFunction(shader, library, "_blend_func", out);
    return status == ztSTATUS_LIBRARY_FUNCTION_MISSING ? ztSTATUS_NAME_NOT_FOUND : status;
}

// Adds the uniforms that the blend function needs and keeps them in the payload, from which
// blendColor builds the arguments. It stops at the first that fails, and those added before
// remain.
ztSTATUS addBlendState(ztSHADER* shader, ztALPHA_BLEND& blend) {
    using patch::addUniform;
    TZC_TRY(addUniform(shader, "#sh_alphaBlendEquation", {ztTYPE_FLOAT_X4}, &blend.equation));
    TZC_TRY(addUniform(shader, "#sh_alphaBlendFunction", {ztTYPE_FLOAT_X4}, &blend.function));
    TZC_TRY(addUniform(shader, "#sh_rt_WidthHeight", {ztTYPE_FLOAT_X2}, &blend.renderTargetSize));
    TZC_TRY(addUniform(shader, "#sh_blendConstColor", {ztTYPE_FLOAT_X4}, &blend.constantColor));
    TZC_TRY(addUniform(shader, "#sh_alphablend_sampler", {ztTYPE_SAMPLER_2D},
                       &blend.renderTargetSampler));
    return addUniform(shader, "#sh_yInvert", {ztTYPE_FLOAT}, &blend.yInvert);
}

}  // namespace

// The function is linked before getLayers runs, so a format that has none is turned down before
// the shader gets further outputs.
ztSTATUS patch::convertOutput(ztSHADER* shader, ztOUTPUT_CONVERSION* conversion) {
    // getLayers and the stub index layerOutputs by layer, so the count is checked before either of
    // them runs.
    if (conversion->layers > ztPATCH_MAX_LAYERS) return ztSTATUS_FAILED;
    // Has to come before ztTexFmtConvertLib is used for linking below.
    TZC_TRY(ztCompileTexFormatConvertLibrary());
    ztOUTPUT* color = findColor(shader, conversion->location);
    if (!color)
        return TZC_REFUSE(ztSTATUS_UNBOUND_REFERENCE,
                          "the fragment shader has no colour at location %d, which is converted",
                          conversion->location);
    ztFUNCTION* function;
    TZC_TRY(_ztSHADER_LinkOutputConvertFunc(shader, ztTexFmtConvertLib, *conversion, &function));
    TZC_TRY(getLayers(shader, *conversion, color));
    return callAtMainEnd(shader, function, "#outputConvert%d",
                         [&](Stub& stub) { _ztPATCH_BuildOutputConvertStub(stub, *conversion); });
}

// The library function takes the same five arguments whichever features are on. What is off is
// replaced by a constant, so one function serves all combinations.
ztSTATUS patch::maskSamples(ztSHADER* shader, ztSAMPLE_MASK* masking) {
    sl::Source coverage = sl::constant(0.0f), mask = sl::constant(kAllSamples);
    // Gets the uniform by name, adding it if needed, and puts it in the payload. Only then is the
    // constant in `value` replaced by a read of it.
    const auto read = [&](const char* name, uint32_t type, ztUNIFORM*& uniform, sl::Source& value) {
        TZC_TRY(ztSHADER_FindAddUniform(shader, name, type, /*arrayLength=*/1, ztPRECISION_HIGH,
                                        &uniform));
        uniform->flags |= ztUNIFORM_FLAG_COMPILER_MADE;
        return sl::give(&value, valueOf(uniform));
    };
    // Without its flag a uniform is not added, the payload's pointer stays as it was, and the
    // constant from above is passed.
    if (masking->hasSampleCoverage)
        TZC_TRY(read("#sampleCoverageValue_Invert", ztTYPE_FLOAT_X2, masking->coverage, coverage));
    if (masking->hasSampleMask) TZC_TRY(read("#sampleMaskValue", ztTYPE_UINT, masking->mask, mask));
    TZC_TRY(ztCompileTexFormatConvertLibrary());
    ztFUNCTION* function;
    TZC_TRY(
        _ztSHADER_FindOrLinkLibFunction(shader, ztTexFmtConvertLib, "_kex_sampleMask", &function));
    ztOUTPUT* depths;
    TZC_TRY(_ztSHADER_GetSubsampleDepthOutput(shader, &depths));
    return callAtMainEnd(shader, function, "_sampleMaskStub_%d", [&](Stub& stub) {
        // The order is that of the function's parameters: alpha, whether there is coverage, the
        // coverage, the mask and the depths. Alpha is 1.0 unless it is to affect the coverage.
        for (const sl::Source& source :
             {masking->hasAlphaToCoverage ? alphaOf(shader) : sl::constant(1.0f),
              sl::constant(masking->hasSampleCoverage != 0, ztSL_INT), coverage, mask,
              valueOf(depths)})
            _ztPATCH_MoveToArgument(stub, source);
        stub.call();
        // The depths are the last argument as well as the result, so they are overwritten only
        // after the call has taken them.
        _ztPATCH_ResultToTarget(stub, targetOf(depths));
    });
}

// The library is loaded before ztBlendLib is used, and the uniforms exist before the stub reads
// them from the payload.
ztSTATUS patch::blendColor(ztSHADER* shader, ztALPHA_BLEND* blend) {
    TZC_TRY(_ztSHADER_LoadBlendLibrary());
    ztOUTPUT* color = namedColor(shader, blend->location);
    if (!color) return ztSTATUS_OK;  // nothing to blend
    blend->output = color;
    TZC_TRY(addBlendState(shader, *blend));
    ztFUNCTION* function;
    // Returns on the positive status too, so no stub is built without a function to call. The
    // uniforms and blend->output are already set by then.
    if (const ztSTATUS status = _ztSHADER_LinkBlendFunc(shader, ztBlendLib, &function))
        return status;
    ztATTRIBUTE* position;
    TZC_TRY(getPosition(shader, &position, ztPRECISION_MEDIUM));
    return callAtMainEnd(shader, function, "_alphaBlend_%d", [&](Stub& stub) {
        // Without the flag the optimiser decides whether to inline it, as for any function.
        stub.function()->flags &= ~uint32_t{ztFUNCTION_FLAG_PATCH_STUB};
        // The colour is handed over as float and taken back as float below, whatever format its
        // register has. Both conversions have to agree.
        _ztPATCH_MoveToArgument(stub, valueOf(color).as(ztSL_FLOAT));
        // The sampler is the second argument. It is passed by its index and not as a value, so it
        // cannot be part of the loop below.
        _ztPATCH_ArgFromSamplerIndex(stub, blend->renderTargetSampler);
        const sl::Source size = valueOf(blend->renderTargetSize);
        // Arguments three to nine, in the order of the function's parameters. The size of the
        // render target takes two of them, one for each direction.
        for (const sl::Source& source :
             {size.x(), size.y(), valueOf(blend->equation), valueOf(blend->function),
              valueOf(blend->constantColor), valueOf(position), valueOf(blend->yInvert)})
            _ztPATCH_MoveToArgument(stub, source);
        stub.call();
        _ztPATCH_ResultToTarget(stub, targetOf(color).as(ztSL_FLOAT));
    });
}
