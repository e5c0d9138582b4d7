// Fix-ups that set a type, a condition, a modifier or a constant. Most are a row of smaller ones,
// which `all` runs in order.
#pragma once

#include "legacy/codegen/patterns/predicates/shapes.h"

namespace tzc::cg {

template <Fixup... kSteps>
ztSTATUS all(Row& row) {
    ztSTATUS status = ztSTATUS_OK;
    (void)(((status = kSteps(row)) == ztSTATUS_OK) && ...);
    return status;
}
template <bool ztCODEGEN::*kFlag, Fixup kStep>
ztSTATUS with(Row& row) {
    return row.codegen->*kFlag ? kStep(row) : ztSTATUS_OK;
}

template <const McField& kField, uint32_t kValue>
ztSTATUS set(Row& row) {
    mcSet(row.inst, kField, kValue);
    return ztSTATUS_OK;
}
template <uint32_t kCondition>
inline constexpr Fixup condition = set<mcField::kCondition, kCondition>;
template <uint32_t kMask>
inline constexpr Fixup mask = set<mcField::kWriteMask, kMask>;
template <uint32_t kRounding>
inline constexpr Fixup rounding = set<mcField::kRounding, kRounding>;

inline ztSTATUS setType(Row& row, uint32_t format) {
    _ztCG_SetInstType(row.inst, _ztCG_TypeOfFormat(format));
    return ztSTATUS_OK;
}
template <uint32_t kFormat>
ztSTATUS type(Row& row) {
    return setType(row, kFormat);
}
template <uint32_t kSlot>
ztSTATUS absolute(Row& row) {
    _ztCG_SetSourceAbs(row.inst, kSlot);
    return ztSTATUS_OK;
}
template <uint32_t kSlot>
ztSTATUS negated(Row& row) {  // once more, if it is already
    _ztCG_SetSourceNeg(row.inst, kSlot);
    return ztSTATUS_OK;
}
// The slot reads through this swizzle what it read before.
template <uint32_t kSlot, uint32_t kX, uint32_t kY = kX, uint32_t kZ = kY, uint32_t kW = kZ>
ztSTATUS swizzled(Row& row) {
    reswizzle(row.inst, kSlot, swizzleOf(kX, kY, kZ, kW));
    return ztSTATUS_OK;
}

template <uint32_t kSlot, uint32_t kBits>
ztSTATUS constant(Row& row) {
    return placeConstant(row.codegen, row.inst, kSlot, kBits);
}
// Gives slots 1 and 2 a constant each, from one register.
template <uint32_t kFirst, uint32_t kSecond>
ztSTATUS constants(Row& row) {
    ztCG_CONSTANT pair;
    TZC_TRY(_ztCG_AllocConstUint2(row.codegen, &pair, kFirst, kSecond));
    for (const uint32_t position : {X, Y}) {
        _ztCG_SetConstSource(row.inst, 1 + position, pair);
        replicate(row.inst, 1 + position, position);
    }
    return ztSTATUS_OK;
}
// Places the value as an immediate where it can be one.
inline ztSTATUS placeValue(Row& row, uint32_t slot, ztCG_VALUE value) {
    if (!_ztCG_CanUseImmediate(row.codegen, row.last()) || !_ztCG_FitsImmediate(value))
        return placeConstant(row.codegen, row.inst, slot, value.bits);
    _ztCG_SetImmediateSource(row.inst, slot, value);
    return ztSTATUS_OK;
}
template <uint32_t kSubOpcode>
ztSTATUS extended(Row& row) {
    _ztCG_SetImmediateSource(row.inst, 2, {ztSL_UINT, kSubOpcode});
    return ztSTATUS_OK;
}

constexpr uint32_t bitsOf(float value) {
    return std::bit_cast<uint32_t>(value);
}
inline constexpr uint32_t kOne = bitsOf(1);

// ---- Types

inline ztSTATUS _ztCG_SetTypeFromTarget(Row& row) {
    return setType(row, row.format());
}

// What an image gives depends on its format.
inline ztSTATUS _ztCG_SetTypeFromSource(Row& row) {
    if (!mcIsAny(row.last().opcode, ztSL_IMAGE_RD, ztSL_IMAGE_RD_3D))
        return setType(row, row.sourceFormat());
    const sl::Source source = sl::sourceOf(row.last(), 0);
    const ztUNIFORM* image = source.isUniform()
                                 ? sl::uniformByNumber(row.codegen->tree->shader, source.number())
                                 : nullptr;
    const uint32_t format = image ? image->imageTexelFormat : uint32_t{ztIMAGE_DEFAULT};
    if (format == ztIMAGE_DEFAULT) return _ztCG_SetTypeFromTarget(row);
    const bool isUnsigned = format >= ztIMAGE_RGBA32UI && format <= ztIMAGE_R32UI;
    return setType(row, format <= ztIMAGE_RGBA8_SNORM ? ztSL_FLOAT
                        : isUnsigned                  ? ztSL_UINT
                                                      : ztSL_INT);
}

// The type in which a narrow integer lies in its word.
inline ztSTATUS _ztCG_SetTypeFromWord(Row& row, uint32_t format) {
    return setType(row, mcIsAny(format, ztSL_INT8, ztSL_INT16)     ? uint32_t{ztSL_INT}
                        : mcIsAny(format, ztSL_UINT8, ztSL_UINT16) ? uint32_t{ztSL_UINT}
                                                                   : format);
}

// Maximum and minimum compare in the format of their result.
inline ztSTATUS typeOfComparison(Row& row) {
    const bool isOfResult = mcIsAny(row.last().opcode, ztSL_MAX, ztSL_MIN);
    return isOfResult ? _ztCG_SetTypeFromTarget(row) : _ztCG_SetTypeFromSource(row);
}
// Takes the type of what slot 0 reads: a source, or what the pattern's first instruction has
// computed.
inline ztSTATUS typeOfTested(Row& row) {
    return setType(row, row.operands[0].kind ? row.operands[0].format : row.first().target.format);
}

// ---- Rounding and modifiers

// The highest bit of the mode lies over the pack bit.
inline ztSTATUS roundAsAsked(Row& row) {
    mcSet(row.inst, mcField::kRounding, row.first().rounding);
    mcSet(row.inst, mcField::kPack, row.first().rounding >> mcField::kRounding.width);
    return ztSTATUS_OK;
}
inline ztSTATUS roundFraction(Row& row) {
    const bool isListedApp = isListed(kLegacyTanApps, row.codegen->tree->patchId);
    return isListedApp ? ztSTATUS_OK : rounding<MC_ROUND_ZERO>(row);
}

inline ztSTATUS _ztCG_SetMaskFromZtsl(Row& row) {
    mcSet(row.inst, mcField::kWriteMask, row.first().target.enable);
    return ztSTATUS_OK;
}

inline ztSTATUS _ztCG_SetNegZero(Row& row) {
    TZC_TRY(placeValue(row, 0, {row.format(), 0}));
    return _ztCG_SetTypeFromTarget(row);
}

// Older chips give no infinity for 0, so they get the smallest normal float.
inline ztSTATUS _ztCG_SetLogGuard(Row& row) {
    constexpr uint32_t kSmallestNormal = 0x00800000;
    const bool takesZero = row.codegen->hasExtendedInsts || row.codegen->isKernel;
    mcSet(row.inst, mcField::kCondition, MC_COND_GZ);
    return placeConstant(row.codegen, row.inst, 2, takesZero ? 0 : kSmallestNormal);
}

inline ztSTATUS _ztCG_SetModReciprocal(Row& row) {
    uint32_t divisor;
    if (!findDivisor(row.codegen->tree, row.first(), &divisor)) return ztSTATUS_FAILED;
    return placeValue(row, 1, {ztSL_FLOAT, bitsOf(1 / std::bit_cast<float>(divisor))});
}

// Where a fix-up has several names, they do the same, and only stand in different patterns.

// clang-format off
inline constexpr Fixup
    _ztCG_SetTypeFromTargetPlain = _ztCG_SetTypeFromTarget,
    _ztCG_SetTypeByFormat        = _ztCG_SetTypeFromTarget,
    _ztCG_SetTypeU32             = type<ztSL_UINT>,
    _ztCG_SetTypeU32b            = type<ztSL_UINT>,

    _ztCG_SetSat           = set<mcField::kSaturate, 1>,
    _ztCG_SetSatPlain      = _ztCG_SetSat,
    _ztCG_SetSatAbs        = all<_ztCG_SetSat, absolute<0>>,
    _ztCG_SetAbsBoth       = all<absolute<0>, absolute<2>>,
    _ztCG_SetAbsAddZero    = all<absolute<0>, constant<2, 0>>,
    _ztCG_SetAbsLongZero   = all<constant<0, 0>, type<ztSL_INT>>,
    _ztCG_SetNegSrc0       = negated<0>,
    _ztCG_SetMaskW         = mask<ztSL_ENABLE_W>,
    _ztCG_SetMaskAll       = mask<ztSL_ENABLE_XYZW>,
    _ztCG_SetRoundRtz      = rounding<MC_ROUND_ZERO>,
    _ztCG_SetRoundRtne     = rounding<MC_ROUND_NEAREST_EVEN>,
    _ztCG_SetRoundingMode  = with<&ztCODEGEN::hasIsaExtensions, roundAsAsked>,
    _ztCG_SetRoundingTyped = all<_ztCG_SetRoundingMode, _ztCG_SetTypeFromSource>,
    _ztCG_SetFracRound     = with<&ztCODEGEN::hasIsaExtensions, roundFraction>,
    _ztCG_SetTrigPrecision = with<&ztCODEGEN::hasDivTrigPi, _ztCG_SetRoundRtz>,
    _ztCG_SetPowLog        = all<absolute<2>, _ztCG_SetTrigPrecision>,
    _ztCG_SetRcpFixup      = all<_ztCG_SetRoundRtz, constant<2, kOne>>,

    _ztCG_SetSrc0One  = constant<0, kOne>,
    _ztCG_SetSrc2One  = constant<2, kOne>,
    _ztCG_SetSrc1Zero = constant<1, 0>,
    _ztCG_SetSrc2Zero = constant<2, 0>,

    _ztCG_SetDot2Swizzle  = all<swizzled<0, X>, swizzled<2, Y>>,
    _ztCG_SetCrossSwizzle = all<swizzled<0, Z, X, Y>, swizzled<1, Y, Z, X>>,
    _ztCG_SetSrc2SwizzleX = swizzled<2, X>,
    _ztCG_SetSrc2SwizzleZ = swizzled<2, Z>,

    _ztCG_SetCondNz       = all<condition<MC_COND_NZ>, typeOfTested>,
    _ztCG_SetCondNzAbs2   = all<_ztCG_SetCondNz, absolute<2>>,
    _ztCG_SetCondLz       = condition<MC_COND_LZ>,
    _ztCG_SetCondGe       = all<condition<MC_COND_GE>, _ztCG_SetTypeFromTarget>,
    _ztCG_SetFloatCondGz  = condition<MC_COND_GZ>,
    _ztCG_SetCondGz       = all<condition<MC_COND_GZ>, _ztCG_SetTypeFromTarget>,
    _ztCG_SetCondCarry    = all<condition<MC_COND_UC>, _ztCG_SetTypeFromTarget>,
    _ztCG_SetCondLt       = all<condition<MC_COND_LT>, typeOfComparison>,
    _ztCG_SetCondGt       = all<condition<MC_COND_GT>, typeOfComparison>,
    _ztCG_SetCondLtAbs1   = all<_ztCG_SetCondLt, absolute<1>>,
    _ztCG_SetCondGtAbs1   = all<_ztCG_SetCondGt, absolute<1>>,
    _ztCG_SetCondEqZero   = all<condition<MC_COND_EQ>, constant<1, 0>>,
    _ztCG_SetCondGtZero   = all<condition<MC_COND_GT>, constant<1, 0>, type<ztSL_INT>>,
    _ztCG_SetSignPos      = all<condition<MC_COND_GZ>, constant<1, kOne>>,
    _ztCG_SetSignNeg      = all<condition<MC_COND_LZ>, constant<1, kOne>>,
    _ztCG_SetSignLongPos  = all<condition<MC_COND_GZ>, constant<1, 1>, type<ztSL_INT>>,
    _ztCG_SetSignLongZero = all<_ztCG_SetCondEqZero, type<ztSL_INT>>,
    _ztCG_SetSignLongNeg  = all<condition<MC_COND_LZ>, constant<1, UINT32_MAX>, type<ztSL_INT>>,

    // The MAD of a MUL and the SUB behind it: `-(a * b) - c` negates a, and `a * b - -c` adds c.
    _ztCG_SetSrc0NegFromNext = negated<0>,
    _ztCG_SetSrc2NegFromNext = negated<2>,

    _ztCG_SetExtFlush   = extended<MC_EXT_FLUSH>,
    _ztCG_SetExtLodq    = extended<MC_EXT_LODQ>,
    _ztCG_SetExtFetchMs = extended<MC_EXT_TEXLD_FETCH_MS>,
    _ztCG_SetExtFindLsb = all<_ztCG_SetTypeFromSource, extended<MC_EXT_BIT_FINDLSB>>,
    _ztCG_SetExtFindMsb = all<_ztCG_SetTypeFromSource, extended<MC_EXT_BIT_FINDMSB>>,
    _ztCG_SetConst8Src2 = all<constant<2, 8>, _ztCG_SetTypeFromSource>,

    // Memory keeps denormals as they are: that is what this bit says, and not how to round.
    _ztCG_SetRoundingBit      = set<mcField::kDenorm, 1>,
    keepsDenormals            = with<&ztCODEGEN::hasIsaExtensions, _ztCG_SetRoundingBit>,
    _ztCG_SetTypeRounding     = all<_ztCG_SetTypeFromTarget, keepsDenormals>,
    _ztCG_SetTypeRoundingNext = _ztCG_SetTypeRounding,
    _ztCG_SetStoreType        = _ztCG_SetTypeRounding,
    _ztCG_SetStoreOffsetZero  = all<constant<1, 0>, _ztCG_SetTypeRounding>,
    _ztCG_SetAtomicOffset     = all<constant<1, 0>, _ztCG_SetTypeFromTarget>,
    _ztCG_SetConst4Src2       = all<constant<2, 4>, type<ztSL_INT>>,
    _ztCG_SetConst16Src2      = all<constant<2, 16>, type<ztSL_INT>>;
// clang-format on

}  // namespace tzc::cg
