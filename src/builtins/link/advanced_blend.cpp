// Advanced blend equations that the chip lacks. The shader reads the render target as a texture and
// blends at the end of main; the driver says in a uniform whether, and by which equation. The
// library functions that do it are those of builtins/text/patch/advanced_blend.glsl.
#include "builtins/link/function.h"
#include "builtins/link/stages.h"
#include "builtins/patch/name.h"
#include "builtins/patch/stub.h"
#include "config/chip.h"

using namespace tzc;

namespace {

// Indexed by the number of the ztBLEND_* bit.
constexpr const char* kEquations[] = {
    "multiply",  "overlay",        "darken",    "lighten",        "colordodge",
    "colorburn", "hardlight",      "softlight", "difference",     "exclusion",
    "hsl_hue",   "hsl_saturation", "hsl_color", "hsl_luminosity", "screen",
};

bool blendsSomeItself() {
    return chipHas(TZC_HW_ADVANCED_BLEND);
}

ztSTATUS blendOutput(ztSHADER* shader, ztSHADER* library, const ztOUTPUT* color) {
    const uint32_t modes = color->layoutQualifier & ztBLEND_ALL;
    patch::Name name;
    TZC_TRY(name.add("_blend_equation_advanced_%s",
                     std::has_single_bit(modes) ? kEquations[std::countr_zero(modes)] : "all"));
    // The library function reads gl_FragCoord, which the shader may not have declared.
    ztATTRIBUTE* position;
    TZC_TRY(patch::getPosition(shader, &position));
    ztFUNCTION* function;
    TZC_TRY(_ztSHADER_FindOrLinkLibFunction(shader, library, name.text(), &function));

    ztUNIFORM *sampler, *mode, *width = nullptr, *height = nullptr;
    TZC_TRY(patch::getUniform(shader, "#sh_blend_sampler", {ztTYPE_SAMPLER_2D}, &sampler));
    TZC_TRY(patch::getUniform(shader, "#sh_blend_enable_mode", {ztTYPE_INT_X2, ztPRECISION_MEDIUM},
                              &mode));
    // On chips that blend some themselves the function reads the target by texelFetch. On all
    // others it divides the position by the size of the target.
    if (!blendsSomeItself()) {
        TZC_TRY(patch::getUniform(shader, "#sh_rtWidth", {ztTYPE_FLOAT}, &width));
        TZC_TRY(_ztSHADER_GetRtHeightUniform(shader, &height));
    }
    return patch::callAtMainEnd(shader, function, "_blendEquation%d", [&](patch::Stub& stub) {
        _ztPATCH_MoveToArgument(stub, patch::valueOf(color));
        _ztPATCH_ArgFromSamplerIndex(stub, sampler);
        for (const ztUNIFORM* uniform : {width, height, mode})
            if (uniform) _ztPATCH_MoveToArgument(stub, patch::valueOf(uniform));
        stub.call();
        _ztPATCH_ResultToTarget(stub, patch::targetOf(color));
    });
}

}  // namespace

uint32_t zteLAYOUT_QUALIFIER_HasHWNotSupportingBlendMode(uint32_t layout) {
    constexpr uint32_t kNeverByChip = ztBLEND_COLORDODGE | ztBLEND_COLORBURN | ztBLEND_SOFTLIGHT |
                                      ztBLEND_HSL_HUE | ztBLEND_HSL_SATURATION | ztBLEND_HSL_COLOR |
                                      ztBLEND_HSL_LUMINOSITY;
    return layout & (blendsSomeItself() ? kNeverByChip : uint32_t{ztBLEND_ALL});
}

ztSTATUS patch::blendOutputs(ztSHADER* shader, ztSHADER* library) {
    for (const ztOUTPUT* output : outputsOf(shader))
        if (isColor(output) &&
            zteLAYOUT_QUALIFIER_HasHWNotSupportingBlendMode(output->layoutQualifier))
            TZC_TRY(blendOutput(shader, library, output));
    return ztSTATUS_OK;
}
