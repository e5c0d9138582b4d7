// Fix-ups that set a type, a condition, a modifier or a constant. The rows make longer ones of
// them:
//
//     emit(MC_OP_CMP, {A, 2, K, 2}, all<condition<MC_COND_GT>, constant<1, 0>, type<ztSL_INT>>),
//
// compares operand 2, an integer, with 0. Slots count from 0, so K stands in slot 1.
//
// When its fix-up runs, a row already has its operands and the condition of the first instruction
// that the pattern matched. Its type is mostly float: setType() in engine/rows.cpp has the rest.
#pragma once

#include "legacy/codegen/patterns/predicates/shapes.h"

namespace tzc::cg {

// One step after the other, up to the first failure.
template <Fixup... kSteps>
ztSTATUS all(Row& row) {
    ztSTATUS status = ztSTATUS_OK;
    (void)(((status = kSteps(row)) == ztSTATUS_OK) && ...);
    return status;
}
// Only on chips that have it.
template <auto kFlag, Fixup kStep>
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
inline constexpr Fixup saturated = set<mcField::kSaturate, 1>;

// ---- Types

inline ztSTATUS setType(Row& row, uint32_t format) {
    _ztCG_SetInstType(row.inst, _ztCG_TypeOfFormat(format));
    return ztSTATUS_OK;
}
template <uint32_t kFormat>
ztSTATUS type(Row& row) {
    return setType(row, kFormat);
}
inline ztSTATUS typeOfTarget(Row& row) {
    return setType(row, row.format());
}

// What an image gives depends on its format.
inline ztSTATUS typeOfSource(Row& row) {
    if (!mcIsAny(row.last().opcode, ztSL_IMAGE_RD, ztSL_IMAGE_RD_3D))
        return setType(row, row.sourceFormat());
    const sl::Source source = sl::sourceOf(row.last(), 0);
    const ztUNIFORM* image = source.isUniform()
                                 ? sl::uniformByNumber(row.codegen->tree->shader, source.number())
                                 : nullptr;
    const uint32_t format = image ? image->imageTexelFormat : uint32_t{ztIMAGE_DEFAULT};
    if (format == ztIMAGE_DEFAULT) return typeOfTarget(row);
    const bool isUnsigned = format >= ztIMAGE_RGBA32UI && format <= ztIMAGE_R32UI;
    return setType(row, format <= ztIMAGE_RGBA8_SNORM ? ztSL_FLOAT
                        : isUnsigned                  ? ztSL_UINT
                                                      : ztSL_INT);
}

// Maximum and minimum compare in the format of their result.
inline ztSTATUS typeOfComparison(Row& row) {
    const bool isOfResult = mcIsAny(row.last().opcode, ztSL_MAX, ztSL_MIN);
    return isOfResult ? typeOfTarget(row) : typeOfSource(row);
}
template <uint32_t kCondition>
inline constexpr Fixup comparison = all<condition<kCondition>, typeOfComparison>;

// Of a SELECT that goes by a result of 0 or not 0. It takes the type of what slot 0 reads: a
// source, or what the pattern's first instruction has computed.
inline ztSTATUS whereTrue(Row& row) {
    mcSet(row.inst, mcField::kCondition, MC_COND_NZ);
    return setType(row, row.operands[0].kind ? row.operands[0].format : row.first().target.format);
}

// Memory keeps denormals as they are.
inline constexpr Fixup keepsDenormals =
    with<&ztCODEGEN::hasIsaExtensions, set<mcField::kDenorm, 1>>;
inline constexpr Fixup typeInMemory = all<typeOfTarget, keepsDenormals>;

// ---- Sources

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
// The slot reads through this swizzle what it read before. The last channel that is named counts
// for the others.
template <uint32_t kSlot, uint32_t kX, uint32_t kY = kX, uint32_t kZ = kY, uint32_t kW = kZ>
ztSTATUS swizzled(Row& row) {
    reswizzle(row.inst, kSlot, swizzleOf(kX, kY, kZ, kW));
    return ztSTATUS_OK;
}
// Of an ADD that reads the two products of a DP2 in slots 0 and 2.
inline constexpr Fixup addsXAndY = all<swizzled<0, X>, swizzled<2, Y>>;

constexpr uint32_t bitsOf(float value) {
    return std::bit_cast<uint32_t>(value);
}
inline constexpr uint32_t kOne = bitsOf(1);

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
// Of a SELECT, which gives slot 1 where its condition holds.
template <uint32_t kCondition, uint32_t kBits>
inline constexpr Fixup constantWhere = all<condition<kCondition>, constant<1, kBits>>;
// Places the value as an immediate where it can be one.
inline ztSTATUS placeValue(Row& row, uint32_t slot, ztCG_VALUE value) {
    if (!_ztCG_CanUseImmediate(row.codegen, row.last()) || !_ztCG_FitsImmediate(value))
        return placeConstant(row.codegen, row.inst, slot, value.bits);
    _ztCG_SetImmediateSource(row.inst, slot, value);
    return ztSTATUS_OK;
}
// MC_OP_EXTENDED says in slot 2 which operation it is.
template <uint32_t kSubOpcode>
ztSTATUS extended(Row& row) {
    _ztCG_SetImmediateSource(row.inst, 2, {ztSL_UINT, kSubOpcode});
    return ztSTATUS_OK;
}

// ---- What single patterns need

// The highest bit of the mode lies over the pack bit.
inline ztSTATUS roundAsAsked(Row& row) {
    mcSet(row.inst, mcField::kRounding, row.first().rounding);
    mcSet(row.inst, mcField::kPack, row.first().rounding >> mcField::kRounding.width);
    return ztSTATUS_OK;
}
inline constexpr Fixup roundedAsAsked = with<&ztCODEGEN::hasIsaExtensions, roundAsAsked>;

inline ztSTATUS roundFraction(Row& row) {
    const bool isListedApp = isListed(kLegacyTanApps, row.codegen->tree->patchId);
    return isListedApp ? ztSTATUS_OK : rounding<MC_ROUND_ZERO>(row);
}
inline constexpr Fixup roundedFraction = with<&ztCODEGEN::hasIsaExtensions, roundFraction>;

inline ztSTATUS maskOfTarget(Row& row) {
    mcSet(row.inst, mcField::kWriteMask, row.first().target.enable);
    return ztSTATUS_OK;
}

// 0 - a
inline ztSTATUS subtractedFromZero(Row& row) {
    TZC_TRY(placeValue(row, 0, {row.format(), 0}));
    return typeOfTarget(row);
}

// Chooses what a LOG reads: the source where it is above 0, and else 0. Older chips give no
// infinity for the logarithm of that, so they get the smallest normal float instead.
inline ztSTATUS guardedLogarithm(Row& row) {
    constexpr uint32_t kSmallestNormal = 0x00800000;
    const bool takesZero = row.codegen->hasExtendedInsts || row.codegen->isKernel;
    mcSet(row.inst, mcField::kCondition, MC_COND_GZ);
    return placeConstant(row.codegen, row.inst, 2, takesZero ? 0 : kSmallestNormal);
}

// Slot 1 gets the reciprocal of the divisor, which hasKnownDivisor() has found.
inline ztSTATUS timesReciprocal(Row& row) {
    uint32_t divisor;
    if (!findDivisor(row.codegen->tree, row.first(), &divisor)) return ztSTATUS_FAILED;
    return placeValue(row, 1, {ztSL_FLOAT, bitsOf(1 / std::bit_cast<float>(divisor))});
}

}  // namespace tzc::cg
