// Fix-ups of texture loads, and of what they do to a coordinate first. A coordinate may have a
// divisor, by which the others are to be divided, and a reference, with which the depth in the
// texture is compared. Patterns of rows/textures.inc have them like this:
//
//     the last channel is the divisor
//         emit(MC_OP_RCP, {A4, _, _, 3}, lastOfCoordinate),
//         emit(MC_OP_MUL, {A4, 3, A4, _}),
//         emit(MC_OP_TEXLD, {1, A4, _, _, 2}),
//     the last channel is the reference
//         emit(MC_OP_MOV, {A1, _, _, 3}, reference),
//         emit(MC_OP_TEXLD, {1, 3, _, A1, 2}, comparing),
//     w is the divisor, and z the reference, which is divided too
//         emit(MC_OP_RCP, {A4, _, _, 3}, reciprocalOfW),
//         emit(MC_OP_MUL, {A4, 3, A4, _}, timesW),
//         emit(MC_OP_MOV, {A4, _, _, A4}, referenceInZ),
//         emit(MC_OP_TEXLD, {1, A4, _, A4, 2}, comparingWithZ),
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"

namespace tzc::cg {

// The components that the source has at all, whichever its swizzle reads.
inline uint32_t componentsOf(const ztLINKTREE* tree, const sl::Source& source) {
    const auto ofRecord = [](const auto* record) {
        return sl::firstComponents(record ? sl::typeInfoOf(record).components : 4);
    };
    if (source.isTemp() && !tree->tempArray[source.number()].isInRange)
        return tree->tempArray[source.number()].usage;
    if (source.isUniform()) return ofRecord(sl::uniformByNumber(tree->shader, source.number()));
    if (source.kind == ztSL_KIND_ATTRIBUTE)
        return ofRecord(attributesOf(tree->shader).at(source.number()));
    return ztSL_ENABLE_XYZW;
}

// The last channel of the coordinate. One of three components may be read as xyzz, so that w
// repeats its z, or as xyzw, where w is a component that the source does not have: then it is z.
inline uint32_t lastChannelOf(const Row& row) {
    const sl::Source coordinate = sl::sourceOf(row.last(), 1);
    const uint32_t components = componentsOf(row.codegen->tree, coordinate);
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
inline ztSTATUS withoutReference(Row& row) {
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
inline ztSTATUS biasInWOfVarying(Row& row) {
    setSwizzle(row.inst, 0, swizzleIn(row.inst, 0) | swizzleOf(X, X, X, W));
    return ztSTATUS_OK;
}

// clang-format off
inline constexpr Fixup
    // A level of 0, for loads that find it in w.
    levelZeroInW   = all<mask<ztSL_ENABLE_W>, constant<2, 0>>,

    // Depths lie between 0 and 1, and so does the reference. A load with gradients has no slot left
    // for it, and takes it in w of the coordinate.
    reference      = all<saturated, lastOfCoordinate>,
    referenceInW   = all<mask<ztSL_ENABLE_W>, reference>,

    // What a comparing load gives comes in x.
    resultInX      = set<mcField::kSamplerSwizzle, ztSL_SWIZZLE_XXXX>,
    comparing      = all<resultInX, withoutReference>,

    // With the divisor in w and the reference in z.
    reciprocalOfW  = all<mask<ztSL_ENABLE_W>, swizzled<2, W>>,
    timesW         = swizzled<1, W>,
    referenceInZ   = all<mask<ztSL_ENABLE_Z>, saturated, swizzled<2, Z>>,
    referenceZToW  = all<mask<ztSL_ENABLE_W>, saturated, swizzled<2, Z>>,
    comparingWithZ = all<swizzled<2, Z>, resultInX>;
// clang-format on

}  // namespace tzc::cg
