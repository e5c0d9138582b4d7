// Predicates on the chip, the stage and the fields of one instruction. Most are made of others:
// `every` and `any` ask them in order.
#pragma once

#include "config/patch_ids.h"
#include "legacy/codegen/engine/narrow.h"
#include "legacy/codegen/resources/resources.h"

namespace tzc::cg {

template <Predicate... kParts>
bool every(const Site& at) {
    return (kParts(at) && ...);
}
template <Predicate... kParts>
bool any(const Site& at) {
    return (kParts(at) || ...);
}
template <Predicate kPart>
bool no(const Site& at) {
    return !kPart(at);
}
template <bool ztCODEGEN::*kFlag>
bool flag(const Site& at) {
    return at.codegen->*kFlag;
}
template <uint32_t kFeature>
bool feature(const Site& at) {
    return tree::hasFeature(at.tree(), kFeature);
}
template <uint32_t kWord>
bool option(const Site&) {
    return ztGetOptimizerOption()[kWord];
}
template <uint32_t... kFormats>
bool formatIs(const Site& at) {
    return mcIsAny(at.format(), kFormats...);
}
template <uint32_t... kFormats>
bool sourceFormatIs(const Site& at) {
    return mcIsAny(at.source(0).format, kFormats...);
}
template <uint32_t... kEnables>
bool enableIs(const Site& at) {
    return mcIsAny(at.enable(), kEnables...);
}
inline bool saturates(const Site& at) {
    return at.inst->saturate;
}
template <uint32_t kWhich>
bool negates(const Site& at) {
    return at.source(kWhich).negate;
}

// ---- The chip, the stage and the application

// No feature stands for the normalisation, POPCOUNT or the reversals alone: they came with the
// chips that have these.

// clang-format off
inline constexpr Predicate
    _ztCG_HasFloorCeilSign  = flag<&ztCODEGEN::hasFloorCeilSign>,
    _ztCG_HasSqrtSinCos     = flag<&ztCODEGEN::hasSqrtSinCos>,
    _ztCG_HasDivTrigPi      = flag<&ztCODEGEN::hasDivTrigPi>,
    _ztCG_HasDivAndFloor    = every<_ztCG_HasDivTrigPi, _ztCG_HasFloorCeilSign>,
    _ztCG_HasTexLodBias     = flag<&ztCODEGEN::hasTexLodBias>,
    _ztCG_HasLodqFlush      = flag<&ztCODEGEN::hasLodqFlush>,
    _ztCG_HasExtendedInsts  = flag<&ztCODEGEN::hasExtendedInsts>,
    _ztCG_HasNormInsts      = flag<&ztCODEGEN::supportsDual16>,
    _ztCG_HasPopCount       = any<feature<TZC_HW_UNIFORM_BLOCKS>, feature<TZC_HW_FULL_LINKER>>,
    _ztCG_HasBitReverse     = feature<TZC_HW_FULL_LINKER>,
    _ztCG_SupportsES30      = flag<&ztCODEGEN::supportsES30>,
    supportsCL              = flag<&ztCODEGEN::supportsCL>,
    hasIsaExtensions        = flag<&ztCODEGEN::hasIsaExtensions>,
    isKernel                = flag<&ztCODEGEN::isKernel>,
    isDual16                = flag<&ztCODEGEN::isDual16>,
    _ztCG_IsNotKernel       = no<isKernel>,
    _ztCG_IsKernelDivTrigPi = every<isKernel, _ztCG_HasDivTrigPi>;
// clang-format on

// Means any stage without neighbouring pixels, from which a texture's level could be found.
inline bool _ztCG_IsVertexShader(const Site& at) {
    return at.tree()->shader->type != ztSHADER_TYPE_FRAGMENT;
}
inline constexpr Predicate _ztCG_IsVertexTexLod = every<_ztCG_HasTexLodBias, _ztCG_IsVertexShader>;

// A listed application, whose DP3 is rounded toward zero.
inline bool _ztCG_IsPatchApp8(const Site& at) {
    return isListed(kTruncatedDp3Apps, at.tree()->patchId);
}
inline bool _ztCG_IsListedTanApp(const Site& at) {
    return isListed(kLegacyTanApps, at.tree()->patchId);
}
// Whether a maximum or minimum is one instruction. For listed applications, older chips add a 0 to
// that of floats.
inline bool _ztCG_IsPlainMinMax(const Site& at) {
    return at.codegen->hasExtendedInsts || !_ztCG_IsListedTanApp(at);
}
// Whether an option asks for a NOP behind each such instruction.
inline bool _ztCG_IsNopAfterOption(const Site& at) {
    const uint32_t opcode = at.inst->opcode;
    return ztGetOptimizerOption()[opcode == ztSL_DP3   ? ztOPTION_INSERT_NOP_DP3
                                  : opcode == ztSL_DP4 ? ztOPTION_INSERT_NOP_DP4
                                                       : ztOPTION_INSERT_NOP_MUL] &&
           sl::isFloat(at.format());
}

// ---- Formats and enables

inline bool _ztCG_IsNonFloatTarget(const Site& at) {
    return !sl::isFloat(at.format());
}
inline bool _ztCG_IsFloatSource0(const Site& at) {
    return at.source(0).format == ztSL_FLOAT;
}

// clang-format off
inline constexpr Predicate
    _ztCG_IsFloatTarget       = formatIs<ztSL_FLOAT, ztSL_FLOAT16>,
    _ztCG_IsFloatOrHalfTarget = _ztCG_IsFloatTarget,  // both names are established
    _ztCG_IsIntTarget         = formatIs<ztSL_INT, ztSL_UINT>,
    _ztCG_HasSignFloat        = every<_ztCG_HasFloorCeilSign, _ztCG_IsFloatTarget>,
    _ztCG_IsIntAbs            = every<supportsCL, _ztCG_IsNonFloatTarget>,
    hasUnsignedSource         = sourceFormatIs<ztSL_UINT, ztSL_UINT8, ztSL_UINT16, ztSL_BOOL>,
    _ztCG_IsUnsignedAbs       = every<_ztCG_IsNonFloatTarget, hasUnsignedSource>,
    _ztCG_IsMaskXOrXy         = enableIs<ztSL_ENABLE_X, ztSL_ENABLE_XY>,
    _ztCG_IsMaskXyz           = enableIs<ztSL_ENABLE_XYZ>,
    _ztCG_IsMaskXyzw          = enableIs<ztSL_ENABLE_XYZW>,
    _ztCG_IsNormXOrXy         = every<_ztCG_HasNormInsts, _ztCG_IsMaskXOrXy>,
    _ztCG_IsNormXyz           = every<_ztCG_HasNormInsts, _ztCG_IsMaskXyz>,
    _ztCG_IsNormXyzw          = every<_ztCG_HasNormInsts, _ztCG_IsMaskXyzw>;
// clang-format on

inline bool _ztCG_HasRoundingMod(const Site& at) {
    return at.codegen->hasIsaExtensions && at.inst->rounding;
}
inline bool _ztCG_IsMixedSet(const Site& at) {
    const uint32_t compared = at.source(0).format;
    return (sl::isFloat(compared) || sl::isFloat(at.format())) && compared != at.format();
}

// ---- Constants

inline bool _ztCG_IsFloatConstSource(const Site& at, uint32_t which, float value) {
    const sl::Source source = at.source(which);
    return source.isConstant() && source.format == ztSL_FLOAT &&
           source.bits() == std::bit_cast<uint32_t>(value);
}
inline bool _ztCG_IsIntConstSource(const Site& at, uint32_t which, uint32_t value) {
    const sl::Source source = at.source(which);
    return source.isConstant() && !sl::isFloat(source.format) && source.longBits() == value;
}

inline bool _ztCG_IsConstBitRange(const Site& at) {
    return at.codegen->hasExtendedInsts && at.source(0).isConstant();
}
inline bool _ztCG_IsLn2Scale(const Site& at) {
    return _ztCG_IsFloatConstSource(at, 1, std::bit_cast<float>(0x3F317218));
}

inline bool movesConstant(const Site& at) {
    return at.source(0).isConstant() && !at.inst->saturate && !at.inst->target.indexMode &&
           formatIs<ztSL_FLOAT, ztSL_INT, ztSL_UINT>(at);
}
inline bool _ztCG_IsConstMov(const Site& at) {
    return movesConstant(at) &&
           !(ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_NO_CONST_MOV_PATTERN);
}
// Not for the first row of a pattern: it looks at the instruction before.
inline bool _ztCG_IsMergeableConstMov(const Site& at) {
    const sl::Target target = sl::targetOf(*at.inst), before = sl::targetOf(at.inst[-1]);
    return movesConstant(at) && target.index == before.index &&
           target.indexReg == before.indexReg && target.precision == before.precision &&
           (!at.codegen->isDual16 || target.format == before.format);
}

// The one float that all channels are divided by, if it is known now.
inline bool findDivisor(const ztLINKTREE* tree, const ztSL_INSTRUCTION& inst, uint32_t* bits) {
    const sl::Source divisor = sl::sourceOf(inst, 1);
    if (divisor.format != ztSL_FLOAT) return false;
    *bits = divisor.bits();
    if (divisor.isConstant()) return true;
    const uint32_t components = sl::componentsRead(divisor.swizzle, inst.target.enable);
    if (!divisor.isUniform() || divisor.isIndexed() || divisor.offset() || divisor.hasModifier() ||
        !std::has_single_bit(components))
        return false;
    const ztUNIFORM* uniform = sl::uniformByNumber(tree->shader, divisor.number());
    if (!uniform || !sl::isConstantVector(uniform) || sl::registerCountOf(uniform) > 1)
        return false;
    *bits = uniform->initializer[std::countr_zero(components)];
    return true;
}
inline bool _ztCG_IsModByScalarConst(const Site& at) {
    uint32_t bits;
    return at.codegen->hasFloorCeilSign && findDivisor(at.tree(), *at.inst, &bits);
}

// ---- Memory, images and textures

// The channels that a 64-bit access moves, in whole pairs from the lowest one on: 2 or 4; 0 for any
// other instruction.
inline uint32_t _ztCG_GetLongComponents(const ztSL_TARGET& target) {
    const uint32_t enable = target.enable;
    if (!sl::isLong(target.format) || !enable) return 0;
    return enable >> std::countr_zero(enable) <= ztSL_ENABLE_XY ? 2 : 4;
}
template <uint32_t kCount>
bool longComponentsAre(const Site& at) {
    return _ztCG_GetLongComponents(at.inst->target) == kCount;
}

// A store that must cut its value: a uniform, or a wider temp. Constants have been cut before.
template <uint32_t kByte, uint32_t kShort>
bool storesWiderValue(const Site& at) {
    if (!promotesIntegers(at.codegen) || !formatIs<kByte, kShort>(at)) return false;
    const sl::Source value =
        at.inst->opcode == ztSL_STORE ? sl::targetOf(*at.inst).read() : at.source(1);
    if (!value.isTemp()) return value.isUniform();
    return !mcIsAny(at.tree()->tempArray[value.number()].format, kByte, at.format());
}

// clang-format off
inline constexpr Predicate
    _ztCG_IsKernelLong          = every<isKernel, formatIs<ztSL_INT64, ztSL_UINT64>, _ztCG_SupportsES30>,
    _ztCG_IsKernelStoreLong1    = every<isKernel, longComponentsAre<2>>,
    _ztCG_IsKernelStoreLong2    = every<isKernel, longComponentsAre<4>>,
    _ztCG_IsKernelLongLoadHalf  = every<_ztCG_IsKernelLong, longComponentsAre<2>>,
    _ztCG_IsKernelLongLoadFull  = every<_ztCG_IsKernelLong, longComponentsAre<4>>,
    _ztCG_IsSignedNarrowStore   = storesWiderValue<ztSL_INT8, ztSL_INT16>,
    _ztCG_IsUnsignedNarrowStore = storesWiderValue<ztSL_UINT8, ztSL_UINT16>;
// clang-format on

// An image with slices wants the address of one as its third coordinate.
inline bool _ztCG_IsImage2DAddr(const Site& at) {
    const sl::Source image = at.source(0);
    const ztUNIFORM* uniform =
        image.isUniform() ? sl::uniformByNumber(at.tree()->shader, image.number()) : nullptr;
    const uint32_t type = uniform ? uniform->type : uint32_t{ztTYPE_IMAGE_2D};
    const bool hasSlices = (type >= ztTYPE_IMAGE_3D && type <= ztTYPE_UIMAGE_2D_ARRAY) ||
                           (type >= ztTYPE_IMAGE_CUBE_ARRAY && type <= ztTYPE_UIMAGE_CUBE_ARRAY);
    return at.codegen->hasExtendedInsts && !hasSlices;
}
inline bool _ztCG_IsCubeArrayShadow(const Site& at) {
    const ztUNIFORM* sampler = samplerOf(at.tree()->shader, at.source(0));
    return at.codegen->hasTexLodBias && sampler &&
           sampler->type == ztTYPE_SAMPLER_CUBE_ARRAY_SHADOW;
}
// Whether the coordinate has no use for its w. That of a cube array has, but only chips that take
// the bias beside the coordinate come here with one.
inline bool coordinateLeavesW(const Site& at) {
    const ztUNIFORM* sampler = samplerOf(at.tree()->shader, at.source(0));
    return !at.codegen->hasTexLodBias || (sampler && !isCubeArray(sampler));
}
// Whether the bias can be written into the coordinate's own w: that is a varying's, and nobody
// reads it. Beside a shorter varying lie temps.
inline bool _ztCG_IsScalarBiasSource(const Site& at) {
    constexpr uint32_t kFewReaders = 16;  // each of them may come here, and looks at all
    const sl::Source coordinate = at.source(1);
    const ztLINKTREE* tree = at.tree();
    if (coordinate.kind != ztSL_KIND_ATTRIBUTE || coordinate.hasModifier() ||
        coordinate.isIndexed() || coordinate.offset() || _ztCG_IsVertexShader(at) ||
        at.codegen->isPreallocated || at.codegen->isDual16 || !coordinateLeavesW(at))
        return false;
    const ztATTRIBUTE* varying = attributesOf(tree->shader).at(coordinate.number());
    if (!varying || sl::isBuiltin(varying) || varying->type != ztTYPE_FLOAT_X4 ||
        sl::registerCountOf(varying) > 1)
        return false;
    uint32_t count = 0;
    for (auto* user = tree->attributeArray[coordinate.number()].users; user; user = user->next)
        if (++count > kFewReaders) return false;
    return !_ztCG_IsComponentRead(tree, coordinate.number(), W);
}

// ---- Dual-16 code, where a uniform of high precision is worth running each thread apart

template <uint32_t kTarget, uint32_t kFirst, uint32_t kSecond>
bool dual16PrecisionsAre(const Site& at) {
    return at.codegen->isDual16 && sl::isFloat(at.format()) &&
           at.inst->target.precision == kTarget && at.source(0).precision == kFirst &&
           at.source(1).precision == kSecond;
}
template <uint32_t... kWhich>
bool readsUniform(const Site& at) {
    return (at.source(kWhich).isUniform() || ...);
}

// Each thread has all its bits, in a register of its own.
inline bool readsPosition(const Site& at) {
    const sl::Source source = at.source(0);
    const ztATTRIBUTE* input = source.kind == ztSL_KIND_ATTRIBUTE
                                   ? attributesOf(at.tree()->shader).at(source.number())
                                   : nullptr;
    return at.codegen->isDual16 && input && sl::isBuiltin(input, ztBUILTIN_POSITION);
}

inline constexpr uint32_t kMedium = ztPRECISION_MEDIUM, kHigh = ztPRECISION_HIGH;
// clang-format off
inline constexpr Predicate
    _ztCG_IsDual16HighSubUniform    = every<dual16PrecisionsAre<kHigh, kMedium, kHigh>, readsUniform<1>>,
    _ztCG_IsDual16MediumMixed       = every<dual16PrecisionsAre<kMedium, kHigh, kHigh>, readsUniform<0, 1>>,
    _ztCG_IsDual16HighMixed         = every<dual16PrecisionsAre<kHigh, kHigh, kMedium>, readsUniform<0>>,
    _ztCG_IsDual16MediumHighUniform = every<dual16PrecisionsAre<kMedium, kMedium, kHigh>, readsUniform<1>>,
    isNormOfPositionXy              = every<readsPosition, _ztCG_IsMaskXOrXy>,
    isNormOfPositionXyz             = every<readsPosition, _ztCG_IsMaskXyz>,
    isNormOfPositionXyzw            = every<readsPosition, _ztCG_IsMaskXyzw>;
// clang-format on

}  // namespace tzc::cg
