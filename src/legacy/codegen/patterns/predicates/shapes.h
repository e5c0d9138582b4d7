// Predicates on the chip, the stage and the fields of one instruction.
//
// A predicate is a question about the instruction that its row matches. The rows make longer
// questions of short ones: every<isKernel, hasDivTrigPi> asks both.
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

// ---- The chip, the stage and the application

template <auto kFlag>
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

// No feature stands for the normalisation, POPCOUNT or the reversals alone: they came with the
// chips that have these.

// clang-format off
inline constexpr Predicate
    hasFloorCeilSign = flag<&ztCODEGEN::hasFloorCeilSign>,
    hasSqrtSinCos    = flag<&ztCODEGEN::hasSqrtSinCos>,
    hasDivTrigPi     = flag<&ztCODEGEN::hasDivTrigPi>,
    hasTexLodBias    = flag<&ztCODEGEN::hasTexLodBias>,
    hasLodqFlush     = flag<&ztCODEGEN::hasLodqFlush>,
    hasExtendedInsts = flag<&ztCODEGEN::hasExtendedInsts>,
    hasIsaExtensions = flag<&ztCODEGEN::hasIsaExtensions>,
    hasIntegers      = flag<&ztCODEGEN::hasIntegers>,
    hasTypedIntegers = flag<&ztCODEGEN::hasTypedIntegers>,
    hasNormInsts     = flag<&ztCODEGEN::supportsDual16>,
    hasPopCount      = any<feature<TZC_HW_UNIFORM_BLOCKS>, feature<TZC_HW_FULL_LINKER>>,
    hasReversals     = feature<TZC_HW_FULL_LINKER>,
    isKernel         = flag<&ztCODEGEN::isKernel>,
    isDual16         = flag<&ztCODEGEN::isDual16>;
// clang-format on

inline bool isFragment(const Site& at) {
    return at.tree()->shader->type == ztSHADER_TYPE_FRAGMENT;
}

// A listed application, whose DP3 is rounded toward zero.
inline bool isTruncatedDp3App(const Site& at) {
    return isListed(kTruncatedDp3Apps, at.tree()->patchId);
}
inline bool isLegacyTanApp(const Site& at) {
    return isListed(kLegacyTanApps, at.tree()->patchId);
}
// Whether a maximum or minimum is one instruction. For listed applications, older chips add a 0 to
// that of floats.
inline constexpr Predicate hasPlainMinMax = any<hasExtendedInsts, no<isLegacyTanApp>>;

// Whether an option asks for a NOP behind each such instruction.
inline bool wantsNopBehind(const Site& at) {
    const uint32_t opcode = at.inst->opcode;
    return ztGetOptimizerOption()[opcode == ztSL_DP3   ? ztOPTION_INSERT_NOP_DP3
                                  : opcode == ztSL_DP4 ? ztOPTION_INSERT_NOP_DP4
                                                       : ztOPTION_INSERT_NOP_MUL] &&
           sl::isFloat(at.format());
}

// ---- Formats, modifiers and channels

// Of the target.
template <uint32_t... kFormats>
bool formatIs(const Site& at) {
    return mcIsAny(at.format(), kFormats...);
}
inline constexpr Predicate givesFloat = formatIs<ztSL_FLOAT, ztSL_FLOAT16>;  // or a half
inline bool givesInteger(const Site& at) {
    return !sl::isFloat(at.format());
}

// Of source 0.
template <uint32_t... kFormats>
bool sourceFormatIs(const Site& at) {
    return mcIsAny(at.source(0).format, kFormats...);
}
inline constexpr Predicate readsFloat = sourceFormatIs<ztSL_FLOAT>;  // and no half
inline constexpr Predicate readsUnsigned =
    sourceFormatIs<ztSL_UINT, ztSL_UINT8, ztSL_UINT16, ztSL_BOOL>;

// Compares values of one format and gives one of another, and floats are among them.
inline bool comparesOtherFormat(const Site& at) {
    const uint32_t compared = at.source(0).format;
    return (sl::isFloat(compared) || sl::isFloat(at.format())) && compared != at.format();
}

inline bool saturates(const Site& at) {
    return at.inst->saturate;
}
template <uint32_t kWhich>
bool negates(const Site& at) {
    return at.source(kWhich).negate;
}
// The instruction names a rounding mode, and the chip has them.
inline bool hasRoundingMode(const Site& at) {
    return at.codegen->hasIsaExtensions && at.inst->rounding;
}

template <uint32_t... kEnables>
bool enableIs(const Site& at) {
    return mcIsAny(at.enable(), kEnables...);
}

// ---- Constants

inline bool isFloatConstant(const Site& at, uint32_t which, float value) {
    const sl::Source source = at.source(which);
    return source.isConstant() && source.format == ztSL_FLOAT &&
           source.bits() == std::bit_cast<uint32_t>(value);
}
inline bool isIntegerConstant(const Site& at, uint32_t which, uint32_t value) {
    const sl::Source source = at.source(which);
    return source.isConstant() && !sl::isFloat(source.format) && source.longBits() == value;
}

// One of these sources is a constant.
template <uint32_t... kWhich>
bool readsConstant(const Site& at) {
    return (at.source(kWhich).isConstant() || ...);
}
// 0.0 - b
inline bool subtractsFromZero(const Site& at) {
    return isFloatConstant(at, 0, 0);
}
inline bool multipliesByLn2(const Site& at) {
    return isFloatConstant(at, 1, std::bit_cast<float>(0x3F317218));
}

inline bool movesConstant(const Site& at) {
    return at.source(0).isConstant() && !at.inst->saturate && !at.inst->target.indexMode &&
           formatIs<ztSL_FLOAT, ztSL_INT, ztSL_UINT>(at);
}
// The first of several moves that become one move of a vector.
inline bool startsConstantVector(const Site& at) {
    return movesConstant(at) &&
           !(ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_NO_CONST_MOV_PATTERN);
}
// A later one: it goes to the same temp as the move before.
inline bool continuesConstantVector(const Site& at) {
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
inline bool hasKnownDivisor(const Site& at) {
    uint32_t bits;
    return findDivisor(at.tree(), *at.inst, &bits);
}

// ---- Memory

inline constexpr Predicate isKernelLong =
    every<isKernel, formatIs<ztSL_INT64, ztSL_UINT64>, hasIntegers>;

// The channels that a 64-bit access moves, in whole pairs from the lowest one on: 2 or 4; 0 for any
// other instruction.
inline uint32_t longChannelsOf(const ztSL_TARGET& target) {
    const uint32_t enable = target.enable;
    if (!sl::isLong(target.format) || !enable) return 0;
    return enable >> std::countr_zero(enable) <= ztSL_ENABLE_XY ? 2 : 4;
}
template <uint32_t kCount>
bool movesLongs(const Site& at) {
    return isKernelLong(at) && longChannelsOf(at.inst->target) == kCount;
}

// A store that must cut its value to 8 or 16 bits: that of a uniform, or of a wider temp. Constants
// have been cut before.
template <uint32_t kByte, uint32_t kShort>
bool cutsValue(const Site& at) {
    if (!promotesIntegers(at.codegen) || !formatIs<kByte, kShort>(at)) return false;
    const sl::Source value =
        at.inst->opcode == ztSL_STORE ? sl::targetOf(*at.inst).read() : at.source(1);
    if (!value.isTemp()) return value.isUniform();
    return !mcIsAny(at.tree()->tempArray[value.number()].format, kByte, at.format());
}
inline constexpr Predicate cutsSignedValue = cutsValue<ztSL_INT8, ztSL_INT16>;
inline constexpr Predicate cutsUnsignedValue = cutsValue<ztSL_UINT8, ztSL_UINT16>;

// ---- Images and textures

// An image with slices wants the address of one as its third coordinate.
inline bool imageHasSlices(const Site& at) {
    const sl::Source image = at.source(0);
    const ztUNIFORM* uniform =
        image.isUniform() ? sl::uniformByNumber(at.tree()->shader, image.number()) : nullptr;
    const uint32_t type = uniform ? uniform->type : uint32_t{ztTYPE_IMAGE_2D};
    return (type >= ztTYPE_IMAGE_3D && type <= ztTYPE_UIMAGE_2D_ARRAY) ||
           (type >= ztTYPE_IMAGE_CUBE_ARRAY && type <= ztTYPE_UIMAGE_CUBE_ARRAY);
}
inline bool readsCubeArrayShadow(const Site& at) {
    const ztUNIFORM* sampler = samplerOf(at.tree()->shader, at.source(0));
    return sampler && sampler->type == ztTYPE_SAMPLER_CUBE_ARRAY_SHADOW;
}
// Whether the coordinate has no use for its w. That of a cube array has, but only chips that take
// the bias beside the coordinate come here with one.
inline bool coordinateLeavesW(const Site& at) {
    const ztUNIFORM* sampler = samplerOf(at.tree()->shader, at.source(0));
    return !at.codegen->hasTexLodBias || (sampler && !isCubeArray(sampler));
}
// Whether the bias can be written into the coordinate's own w: that is a varying's, and nobody
// reads it. Beside a shorter varying lie temps.
inline bool varyingLeavesW(const Site& at) {
    constexpr uint32_t kFewReaders = 16;  // each of them may come here, and looks at all
    const sl::Source coordinate = at.source(1);
    const ztLINKTREE* tree = at.tree();
    if (coordinate.kind != ztSL_KIND_ATTRIBUTE || coordinate.hasModifier() ||
        coordinate.isIndexed() || coordinate.offset() || !isFragment(at) ||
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

// ---- Dual-16 code
//
// A value of medium precision has 16 bits for each of the two threads; a uniform of high precision
// has 32, and is worth running each thread apart.

inline constexpr uint32_t kMedium = ztPRECISION_MEDIUM, kHigh = ztPRECISION_HIGH;

// Of floats in dual-16 code: the precisions of the target and of both sources.
template <uint32_t kTarget, uint32_t kFirst, uint32_t kSecond>
bool dual16Mix(const Site& at) {
    return at.codegen->isDual16 && sl::isFloat(at.format()) &&
           at.inst->target.precision == kTarget && at.source(0).precision == kFirst &&
           at.source(1).precision == kSecond;
}
inline bool readsMedium(const Site& at) {
    return at.source(0).precision == kMedium && at.source(1).precision == kMedium;
}
// One of these sources is a uniform.
template <uint32_t... kWhich>
bool readsUniform(const Site& at) {
    return (at.source(kWhich).isUniform() || ...);
}

// Each thread has all bits of its position, in a register of its own.
inline bool readsPosition(const Site& at) {
    const sl::Source source = at.source(0);
    const ztATTRIBUTE* input = source.kind == ztSL_KIND_ATTRIBUTE
                                   ? attributesOf(at.tree()->shader).at(source.number())
                                   : nullptr;
    return at.codegen->isDual16 && input && sl::isBuiltin(input, ztBUILTIN_POSITION);
}

}  // namespace tzc::cg
