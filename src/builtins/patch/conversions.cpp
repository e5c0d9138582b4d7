// Textures of formats that the chip cannot sample, swizzle or compare. The driver stores them in
// one that it can. Each load becomes the call of a stub, which calls the first of these functions,
// the second, both in turn, or the last. They are in text/patch/format_conversion.glsl:
//
//     _txcvt_<format>          (sampler, coordinate, mode, value, load code, further layers...)
//     _txcvt_swizzle_<type>    (texel, r, g, b, a)
//     _txpcfcvt<format, shape> (sampler, coordinate, mode, value, flags, compare mode and function)
//
// So "_txcvt_B16G16R16F_2_A8R8G8B8" makes texels of three halves from two layers of bytes. `mode`
// and `value` choose the level; with the suffix "_grad" there are two gradients in their place. The
// suffixes "_fetch" and "_fetchMS" are for loads that count texels.
#include <atomic>

#include "builtins/library/caches.h"
#include "builtins/link/function.h"
#include "builtins/patch/directives.h"
#include "builtins/patch/loads.h"
#include "builtins/patch/name.h"
#include "builtins/patch/stub.h"
#include "config/chip.h"
#include "support/refuse.h"

using namespace tzc;
using patch::Load;
using patch::Name;
using patch::Stub;

namespace {

// The driver's format codes that have names of their own.
enum Format : uint32_t {
    kStencilOfD24S8 = 601,
    kS8D32FInOneLayer = 606,
    kS8D32FInTwoLayers = 607,  // on the oldest chips a float depth alone
    kD24S8 = 608,
};
// The driver's codes of four formats that the chip samples. Only gathers need the function.
constexpr uint32_t kGatherOnlyFormats[] = {1207, 1209, 1515, 1517};

// What the functions are told of a load: the mode, the load code and the flags. Gathers and
// multisample fetches have no level: there the mode is the channel, or the sample.
enum LevelMode : int32_t {
    kImplicitLevel = 0,
    kBias = 1,
    kLod = 2,
    kGatherReference = 3
};
enum LoadCode : int32_t {
    kPlain = 0,
    kProjected = 1,
    kGather = 2,
    kComparedGather = 3
};
enum CompareFlag : int32_t {
    kCompareProjected = 1,
    kCompareCubeArray = 8
};
constexpr uint32_t kSwizzleZero = 4;  // and above it one

// Tells apart the layers of samplers with one name in different stages.
std::atomic<uint32_t> ztMultiLayerTexCounter;

bool gathers(const Load& load) {
    return load.modifier.opcode == ztSL_TEXGATHER;
}

// A plain load of a shadow sampler does too, unless compareInCode() has taken over that sampler's
// comparisons: then its loads give the depth.
bool compares(const Load& load) {
    const ztUNIFORM* sampler = load.sampler.uniform;
    return load.comparesExplicitly() || (std::strstr(sl::typeInfoOf(sampler).name, "Shadow") &&
                                         !(sampler->flags & ztUNIFORM_FLAG_DEPTH_COMPARE_PATCHED));
}

const char* suffixOf(const Load& load) {
    if (load.modifier.opcode == ztSL_TEXGRAD) return "_grad";
    if (load.modifier.opcode == ztSL_TEXFETCH_MS) return "_fetchMS";
    const bool countsTexels =
        load.inst.opcode == ztSL_TEXLD_U || !sl::isFloat(load.coordinate().format);
    return countsTexels && !gathers(load) ? "_fetch" : "";
}

ztSTATUS link(ztSHADER* shader, const Name& name, ztFUNCTION** function) {
    return _ztSHADER_FindOrLinkLibFunction(shader, ztTexFmtConvertLib, name.text(), function);
}

// A load takes integers or floats, and a function one of them.
void passNumber(Stub& stub, uint32_t format, const sl::Source& number) {
    if (sl::isFloat(format) == sl::isFloat(number.format))
        return _ztPATCH_MoveToArgument(stub, number);
    stub.code().emit(sl::isFloat(format) ? ztSL_I2F : ztSL_F2I, stub.nextArgument(format), number);
}

void passSamplerAndCoordinate(Stub& stub, const Load& load) {
    stub.code().setLocation(load.inst.srcLoc);
    _ztPATCH_ArgFromSamplerIndex(stub, load.sampler.uniform, load.sampler.index);
    passNumber(stub, ztSL_FLOAT, load.coordinate());
}

void passModeAndValue(Stub& stub, const sl::Source& mode, const sl::Source& value) {
    passNumber(stub, ztSL_INT, mode.x());
    passNumber(stub, ztSL_FLOAT, value.kind == ztSL_KIND_NONE ? sl::constant(0.0f) : value.x());
}

// The two arguments that say which level is read.
void passLevel(Stub& stub, const Load& load) {
    const sl::Source value = sl::sourceOf(load.modifier, 1);
    switch (load.modifier.opcode) {
        case ztSL_TEXGRAD:
            _ztPATCH_MoveToArgument(stub, sl::sourceOf(load.modifier, 0));
            return _ztPATCH_MoveToArgument(stub, value);
        case ztSL_TEXBIAS:
            return passModeAndValue(stub, sl::constant(kBias), value);
        case ztSL_TEXLOD:
        case ztSL_TEXU_LOD:
            return passModeAndValue(stub, sl::constant(kLod), value);
        default:
            return passModeAndValue(stub, sl::constant(kImplicitLevel), {});
    }
}

ztSTATUS replace(Stub& stub, ztSHADER* shader, const Load& load) {
    const sl::Target target = sl::targetOf(load.inst);
    // The functions do not know whether the load clamps what it gives.
    if (target.saturate && sl::isFloat(target.format))
        stub.code().mov(target, stub.nextResult(target.format));
    else
        _ztPATCH_ResultToTarget(stub, target);
    TZC_TRY(stub.replace(load.index));
    if (load.first != load.index) ztSL_ClearInstruction(&shader->code[load.first]);
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- input conversion

ztSTATUS _ztPATCH_TexConvertFuncName(const ztINPUT_CONVERSION& conversion, const Load& load,
                                     Name& name) {
    const ztFORMAT_INFO& format = conversion.formatInfo;
    if (!format.name) return TZC_REFUSE(ztSTATUS_FAILED, "a format that is converted has no name");
    const bool isUnsigned = !conversion.flagB;  // only a depth with a stencil has that variant
    const char* variant = format.format == kStencilOfD24S8 ? "_1_A8R8G8B8_stencilMode"
                          : format.format == kS8D32FInOneLayer && isUnsigned ? "_u"
                                                                             : "";
    return name.add("_txcvt_%s%s%s", format.name, variant, suffixOf(load));
}

uint32_t componentFormatOf(const ztINPUT_CONVERSION& conversion) {
    const uint32_t type = conversion.formatInfo.componentType;
    return type == ztFORMAT_COMPONENT_INT    ? ztSL_INT
           : type == ztFORMAT_COMPONENT_UINT ? ztSL_UINT
                                             : ztSL_FLOAT;
}

// Adds a sampler for each further layer, unless an earlier patch of this shader has. The payload
// may also have served another shader, which may be gone: then a slot points to freed memory.
ztSTATUS getLayers(ztSHADER* shader, ztINPUT_CONVERSION& conversion, ztUNIFORM* sampler) {
    conversion.layerSamplers[0] = sampler;
    for (uint32_t layer = 1; layer < conversion.layers; ++layer) {
        ztUNIFORM*& slot = conversion.layerSamplers[layer];
        const auto isInSlot = [&](const ztUNIFORM* uniform) {
            return uniform == slot && uniform->flags & ztUNIFORM_FLAG_TEXTURE_LAYER &&
                   uniformsOf(shader).at(uniform->parent) == sampler;
        };
        if (uniformsOf(shader).find(isInSlot)) continue;
        slot = nullptr;
        Name name;
        TZC_TRY(name.add("#sh_multiLayerTex_%s_layer%d_%d", sampler->name, layer + 1,
                         ztMultiLayerTexCounter++));
        TZC_TRY(patch::addUniform(
            shader, name.text(),
            {.type = sampler->type, .precision = sampler->precision, .parent = sampler}, &slot));
        slot->flags |= ztUNIFORM_FLAG_TEXTURE_LAYER;
    }
    return ztSTATUS_OK;
}

// A gather gives one channel of four texels, so the swizzle chooses the channel.
ztSTATUS gatheredChannel(const ztINPUT_CONVERSION& conversion, const Load& load, sl::Source* out) {
    const sl::Source channel = *out = sl::sourceOf(load.modifier, 0);
    if (!channel.isConstant()) return ztSTATUS_OK;
    if (channel.format != ztSL_INT && channel.format != ztSL_FLOAT) return ztSTATUS_FAILED;
    const float number = channel.format == ztSL_INT ? static_cast<float>(channel.bits())
                                                    : std::bit_cast<float>(channel.bits());
    const uint32_t asked = number >= 3 ? 3 : number >= 0 ? static_cast<uint32_t>(number) : 0;
    return sl::give(out, sl::constant(conversion.swizzle[asked], ztSL_INT));
}

sl::Source referenceOf(const Load& gather) {
    const sl::Source given = sl::sourceOf(gather.modifier, 1);
    return given.kind == ztSL_KIND_NONE ? gather.coordinate().w() : given;
}

void callConversion(Stub& stub, const ztINPUT_CONVERSION& conversion, const Load& load) {
    passSamplerAndCoordinate(stub, load);
    LoadCode code = kPlain;
    if (gathers(load) && compares(load)) {
        code = kComparedGather;
        passModeAndValue(stub, sl::constant(0), referenceOf(load));
    } else if (gathers(load)) {
        code = kGather;
        sl::Source channel;
        stub.code().check(gatheredChannel(conversion, load, &channel));
        passModeAndValue(stub, channel, {});
    } else if (load.modifier.opcode == ztSL_TEXFETCH_MS) {
        passModeAndValue(stub, sl::sourceOf(load.modifier, 1), {});
    } else {
        if (load.inst.opcode == ztSL_TEXLDP) code = kProjected;
        passLevel(stub, load);
    }
    _ztPATCH_MoveToArgument(stub, sl::constant(code));
    for (uint32_t layer = 1; layer < conversion.layers; ++layer)
        _ztPATCH_ArgFromSamplerIndex(stub, conversion.layerSamplers[layer]);
    stub.call();
}

// All four channels, into a new temp: the load's own target may hold others that are still needed.
sl::Source repeatLoad(Stub& stub, const Load& load) {
    sl::Emitter& code = stub.code();
    const sl::Target texel =
        code.newTemp(load.inst.target.format, ztSL_ENABLE_XYZW, load.inst.target.precision);
    for (ztSL_INSTRUCTION inst : {load.modifier, load.inst}) {
        sl::setTarget(inst, texel);
        if (inst.opcode != ztSL_NOP) code.add(inst);
    }
    return texel.read();
}

ztSTATUS swizzleGather(ztSHADER* shader, const ztINPUT_CONVERSION& conversion, const Load& load) {
    if (compares(load)) return ztSTATUS_OK;
    sl::Source channel;
    TZC_TRY(gatheredChannel(conversion, load, &channel));
    if (!channel.isConstant() || channel.bits() < kSwizzleZero) {
        sl::setSource(shader->code[load.first], 0, channel);
        return ztSTATUS_OK;
    }
    const sl::Target target = sl::targetOf(load.inst);
    const uint32_t one = sl::isFloat(target.format) ? std::bit_cast<uint32_t>(1.0f) : 1;
    ztSL_ClearInstruction(&shader->code[load.first]);
    shader->code[load.index] = sl::instruction(
        ztSL_MOV, target, sl::constant(channel.bits() == kSwizzleZero ? 0 : one, target.format));
    return ztSTATUS_OK;
}

// The format may need a function, and a swizzle may be wanted with it or alone:
//
//                        with a function                  a swizzle alone
//     gather             calls the function, which        gathers the swizzled channel, or becomes
//                        gathers the swizzled channel     a MOV of 0 or 1
//     compared gather    calls the function               stays: it gives no texels
//     compared load      as without one: the chip         is repeated, and then swizzled
//                        compares                         as if it gave a texel
//     any other load     calls the function, and then     is repeated, and then swizzled
//                        one that swizzles if wanted
ztSTATUS convertLoad(ztSHADER* shader, ztINPUT_CONVERSION& conversion, const Load& load) {
    const bool needsFunction = conversion.flagA;
    const bool converts = needsFunction && (gathers(load) || !compares(load));
    if (!converts && gathers(load)) return swizzleGather(shader, conversion, load);
    const bool swizzles = conversion.swizzled && !gathers(load);
    if (!converts && !swizzles) return ztSTATUS_OK;

    const uint32_t format = componentFormatOf(conversion);
    ztFUNCTION *converter = nullptr, *swizzler = nullptr;
    if (converts) {
        Name name;
        TZC_TRY(_ztPATCH_TexConvertFuncName(conversion, load, name));
        TZC_TRY(link(shader, name, &converter));
        TZC_TRY(getLayers(shader, conversion, load.sampler.uniform));
    }
    if (swizzles) {
        Name name;
        TZC_TRY(name.add("_txcvt_swizzle_%s", format == ztSL_INT    ? "int"
                                              : format == ztSL_UINT ? "uint"
                                                                    : "float"));
        TZC_TRY(link(shader, name, &swizzler));
    }

    Stub stub(shader, converter, "#inputConvert%d", load.index);
    if (converts) callConversion(stub, conversion, load);
    if (swizzles) {
        const sl::Source texel = converts ? stub.nextResult(format) : repeatLoad(stub, load);
        stub.aimAt(swizzler);
        _ztPATCH_MoveToArgument(stub, texel);
        for (const uint32_t channel : conversion.swizzle)
            _ztPATCH_MoveToArgument(stub, sl::constant(channel, ztSL_INT));
        stub.call();
    }
    return replace(stub, shader, load);
}

// ---------------------------------------------------------------- depth comparison

// How the function finds the depth in what the chip's driver has stored. Without a suffix it takes
// the red channel, which is right for every format on a chip with TZC_HW_FULL_LINKER.
const char* depthSuffixOf(uint32_t format) {
    if (chipHas(TZC_HW_FULL_LINKER)) return "";
    if (!chipHas(TZC_HW_UNIFORM_BLOCKS))
        return chipHas(TZC_HW_TORVE0) && format == kS8D32FInTwoLayers ? "_D32F" : "";
    switch (format) {
        case kS8D32FInOneLayer:
            return "_S8D32F_1_G32R32F";
        case kS8D32FInTwoLayers:
            return "_S8D32F_2_A8R8G8B8";
        case kD24S8:
            return "_D24S8";
        default:
            return "";
    }
}

ztSTATUS _ztPATCH_DepthCompareFuncName(ztDEPTH_COMPARISON& comparison, const Load& load,
                                       Name& name) {
    const char* depth = depthSuffixOf(comparison.formatInfo.format);
    if (*depth) comparison.hasDepthSuffix = true;
    if (gathers(load)) return name.add("_txpcfcvt%s_gather", depth);
    const bool isFlat = load.sampler.uniform->type == ztTYPE_SAMPLER_2D_SHADOW;
    return name.add("_txpcfcvt%s%s%s", depth, isFlat ? "_2DCoord" : "_3DCoord", suffixOf(load));
}

ztSTATUS compareInCode(ztSHADER* shader, ztDEPTH_COMPARISON& comparison, const Load& load) {
    Name name;
    ztFUNCTION* function;
    TZC_TRY(_ztPATCH_DepthCompareFuncName(comparison, load, name));
    TZC_TRY(link(shader, name, &function));
    load.sampler.uniform->flags |= ztUNIFORM_FLAG_DEPTH_COMPARE_PATCHED;

    Stub stub(shader, function, "#depthFormatConvert%d", load.index);
    passSamplerAndCoordinate(stub, load);
    const bool isCubeArray = load.sampler.uniform->type == ztTYPE_SAMPLER_CUBE_ARRAY_SHADOW;
    // The coordinate of a cube array has no channel left for the reference, which comes as a bias.
    if (gathers(load))
        passModeAndValue(stub, sl::constant(kGatherReference), referenceOf(load));
    else if (isCubeArray && load.modifier.opcode == ztSL_TEXBIAS)
        passModeAndValue(stub, sl::constant(kImplicitLevel), sl::sourceOf(load.modifier, 1));
    else
        passLevel(stub, load);
    const uint32_t flags = (load.inst.opcode == ztSL_TEXLDPCFPROJ ? kCompareProjected : 0) |
                           (isCubeArray ? kCompareCubeArray : 0);
    for (const uint32_t word : {flags, comparison.compareMode, comparison.compareFunction})
        _ztPATCH_MoveToArgument(stub, sl::constant(word, ztSL_INT));
    stub.call();
    return replace(stub, shader, load);
}

}  // namespace

ztSTATUS _ztPATCH_InputConversion(ztSHADER* shader, ztINPUT_CONVERSION* conversion) {
    if (!conversion->shaderType)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "a ztPATCH_INPUT_CONVERSION is for the stage 0, which is no "
                 "ztSHADER_TYPE");
    if (conversion->shaderType != shader->type || !(conversion->flagA || conversion->swizzled))
        return ztSTATUS_OK;
    if (conversion->layers > ztPATCH_MAX_LAYERS) return ztSTATUS_FAILED;
    TZC_TRY(ztCompileTexFormatConvertLibrary());
    const bool isForGathers = std::ranges::count(kGatherOnlyFormats, conversion->formatInfo.format);
    return patch::forEachLoadOf(conversion->sampler, shader, [&](const Load& load) {
        const bool readsTexels = load.inst.opcode != ztSL_TEXLODQ;  // which asks for the level
        if (load.sampler.index != conversion->arrayIndex || !readsTexels ||
            (isForGathers && !gathers(load)))
            return ztSTATUS_OK;
        return convertLoad(shader, *conversion, load);
    });
}

ztSTATUS _ztPATCH_DepthComparison(ztSHADER* shader, ztDEPTH_COMPARISON* comparison) {
    TZC_TRY(ztCompileTexFormatConvertLibrary());
    return patch::forEachLoadOf(comparison->sampler, shader, [&](const Load& load) {
        if (load.sampler.index != comparison->arrayIndex || !load.comparesExplicitly())
            return ztSTATUS_OK;
        return compareInCode(shader, *comparison, load);
    });
}
