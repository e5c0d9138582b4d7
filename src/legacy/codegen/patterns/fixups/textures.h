// Fix-ups that pick the divisor (Proj) and the reference of a depth comparison (Pcf) out of a
// coordinate, and finish texture loads. A row of rows/textures.inc for each:
//
//     emit(MC_OP_RCP, {A4, _, _, 3}, _ztCG_SetProjBySrc1),       1 / the last channel of operand 3
//     emit(MC_OP_MOV, {A1, _, _, 3}, _ztCG_SetPcfRefBySrc1),     the same channel, from 0 to 1
//     emit(MC_OP_TEXLD, {1, 3, _, A1, 2}, _ztCG_SetShadowCoord)  operand 3 without it
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"

namespace tzc::cg {

// The components that the source has at all, whichever its swizzle reads.
inline uint32_t _ztCG_GetOperandComponents(const ztLINKTREE* tree, const sl::Source& source) {
    const auto componentsOf = [](const auto* record) {
        return sl::firstComponents(record ? sl::typeInfoOf(record).components : 4);
    };
    if (source.isTemp() && !tree->tempArray[source.number()].isInRange)
        return tree->tempArray[source.number()].usage;
    if (source.isUniform()) return componentsOf(sl::uniformByNumber(tree->shader, source.number()));
    if (source.kind == ztSL_KIND_ATTRIBUTE)
        return componentsOf(attributesOf(tree->shader).at(source.number()));
    return ztSL_ENABLE_XYZW;
}

// The last channel of the coordinate. One of three components may be read as xyzz, so that w
// repeats its z, or as xyzw, where w is a component that the source does not have: then it is z.
inline uint32_t lastChannelOf(const Row& row) {
    const sl::Source coordinate = sl::sourceOf(row.last(), 1);
    const uint32_t components = _ztCG_GetOperandComponents(row.codegen->tree, coordinate);
    return components >> sl::componentAt(coordinate.swizzle, W) & 1 ? W : Z;
}
inline bool hasThreeComponents(const Row& row) {
    const uint32_t swizzle = sl::sourceOf(row.last(), 1).swizzle;
    return lastChannelOf(row) == Z || sl::componentAt(swizzle, Z) == sl::componentAt(swizzle, W);
}

// Slot 2 reads that channel.
inline ztSTATUS lastOfCoordinate(Row& row) {
    replicate(row.inst, 2, lastChannelOf(row));
    return ztSTATUS_OK;
}

// Takes the reference out of the coordinate, by repeating the channel before it:
//
//     2D             x  y  reference
//     cube           x  y  z      reference
//     2D array       x  y  layer  reference
//     1D array       x  0  layer  reference,  or  x  layer  reference
//
// The chip finds a layer in z, where that brings it in the last case as well.
// The coordinates of all other samplers stay as they are: of a plain line the chip reads x alone.
// Where a bias or level lies in w, that stays too.
inline ztSTATUS _ztCG_FixShadowSwizzle(Row& row) {
    const ztUNIFORM* sampler = samplerOf(row.codegen->tree->shader, sl::sourceOf(row.last(), 0));
    if (!sampler) return ztSTATUS_OK;
    const bool endsAtY =
        sampler->type == ztTYPE_SAMPLER_2D_SHADOW ||
        (sampler->type == ztTYPE_SAMPLER_1D_ARRAY_SHADOW && hasThreeComponents(row));
    if (!endsAtY && !mcIsAny(sampler->type, ztTYPE_SAMPLER_CUBE_SHADOW,
                             ztTYPE_SAMPLER_1D_ARRAY_SHADOW, ztTYPE_SAMPLER_2D_ARRAY_SHADOW))
        return ztSTATUS_OK;
    const uint32_t last = endsAtY ? Y : Z;
    const bool needsW = mcIsAny(opcodeOf(row.inst), MC_OP_TEXLDB, MC_OP_TEXLDL);
    reswizzle(row.inst, 0, swizzleOf(X, Y, last, needsW ? uint32_t{W} : last));
    return ztSTATUS_OK;
}

// Moves the bias of a load into the w of its coordinate, a varying whose w nobody reads.
inline ztSTATUS intoWOfVarying(Row& row) {
    const uint32_t varying = sl::sourceOf(row.last(), 1).number();
    setDest(row.inst, row.codegen->tree->shader->attributes[varying]->inputIndex, ztSL_ENABLE_W);
    return ztSTATUS_OK;
}
// The load reads the bias in that w. X is 0, so the other positions keep what they read.
inline ztSTATUS _ztCG_SetSrc0SwizzleW(Row& row) {
    setSwizzle(row.inst, 0, swizzleIn(row.inst, 0) | swizzleOf(X, X, X, W));
    return ztSTATUS_OK;
}

// clang-format off
inline constexpr Fixup
    _ztCG_SetLodZero    = all<_ztCG_SetMaskW, constant<2, 0>>,
    _ztCG_SetProjBySrc1 = lastOfCoordinate,
    _ztCG_SetProjByNext = lastOfCoordinate,
    _ztCG_SetProjRcpW   = all<_ztCG_SetMaskW, swizzled<2, W>>,
    _ztCG_SetProjW      = swizzled<1, W>,

    // What is loaded for a comparison comes in x.
    _ztCG_ClearSamplerSwizzle = set<mcField::kSamplerSwizzle, ztSL_SWIZZLE_XXXX>,
    _ztCG_SetShadowCoord      = all<_ztCG_ClearSamplerSwizzle, _ztCG_FixShadowSwizzle>,
    _ztCG_SetShadowLodZero    = all<constant<1, 0>, _ztCG_SetShadowCoord>,

    // The moves of the reference clamp it (SetSat), as depths lie between 0 and 1. A projected
    // coordinate has it in z, where it stays. A load with gradients has no slot left for it, and
    // takes it in w of the coordinate (RefByCompsW and RefW).
    _ztCG_SetPcfRefBySrc1     = all<_ztCG_SetSat, lastOfCoordinate>,
    _ztCG_SetPcfRefByComps    = _ztCG_SetPcfRefBySrc1,
    _ztCG_SetPcfRefByCompsW   = all<_ztCG_SetMaskW, _ztCG_SetPcfRefByComps>,
    _ztCG_SetPcfRefZSat       = all<mask<ztSL_ENABLE_Z>, _ztCG_SetSat, _ztCG_SetSrc2SwizzleZ>,
    _ztCG_SetPcfRefW          = all<_ztCG_SetMaskW, _ztCG_SetSat, _ztCG_SetSrc2SwizzleZ>,

    // Loads by a projected coordinate read the reference in its z. On chips whose loads give the
    // depth itself they leave it out (ProjSwizzle), and a comparison follows.
    _ztCG_SetPcfRefZ          = all<_ztCG_SetSrc2SwizzleZ, _ztCG_ClearSamplerSwizzle>,
    _ztCG_SetPcfProjLod       = all<constant<1, 0>, _ztCG_SetPcfRefZ>,
    _ztCG_SetPcfProjSwizzle   = all<swizzled<0, X, Y>, _ztCG_ClearSamplerSwizzle>,
    _ztCG_SetCondLe           = condition<MC_COND_LE>,
    _ztCG_SetPcfCompare       = all<_ztCG_SetCondLe, swizzled<0, Z>>;
// clang-format on

}  // namespace tzc::cg
