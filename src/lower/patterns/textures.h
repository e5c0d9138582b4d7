// What the tables of texture reads share.
//
// In their rows o1 is the result, o2 the texture and o3 the coordinate. o4 and o5 are what the
// modifier has, in this order: bias, level or sample, the two gradients, the channel that a gather
// reads, the reference value of a comparison.
//
// Newer chips take all of these as sources of their own. In place of gradients they take the points
// at which the neighbouring pixels sample. Older chips take a level or a bias as the w of the
// coordinate, and have no gradients. They come to these tables only by the option -NURCG:2: else
// the legacy code generator, which has forms of its own for texture reads, does the work.
#pragma once

#include "lower/patterns/common.h"

namespace tzc {

inline constexpr auto onNewerChip = chipHas<TZC_HW_FULL_LINKER>;

// ---- modifiers

inline constexpr uint32_t kModifierSource = 2;

// Whether the modifier has just this.
template <uint32_t flags>
bool modifiersAre(PatternContext*, NUR_Inst* inst) {
    return _tzcLOWER_GetTexldModifierFlags(inst->src[kModifierSource]) == flags;
}
inline constexpr auto hasLevel = modifiersAre<NUR_TEXLDFLAG_LOD>;
inline constexpr auto hasBias = modifiersAre<NUR_TEXLDFLAG_BIAS>;
inline constexpr auto hasGradients = modifiersAre<NUR_TEXLDFLAG_GRADIENT>;
// The channel that a gather reads, a reference value, or both.
inline constexpr auto hasGather = modifiersAre<NUR_TEXLDFLAG_GATHER>;

// ---- coordinates

inline uint32_t samplerTypeOf(const PatternContext* context) {
    return elementType(context->shader, context->matched->src[0]->typeId);
}

inline void pickLast(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t count = std::max(typeInfo(operand).channels, 1u);
    operand->swizzle = NUR_Swizzle_Broadcast(operand->swizzle, count - 1);
}

// All of a temporary that several rows have written.
inline void readWhole(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = operand->symbol->typeId;
    operand->swizzle = NUR_TypeId_Conv2Swizzle(operand->typeId);
}

inline void typeAsFloats(NUR_Operand* dest, uint32_t count) {
    dest->typeId = vectorType(NUR_TYPE_FLOAT, count);
    dest->swizzle = leadingChannels(count);
}

// For the sum of the coordinate and a gradient: the point at which the neighbouring pixel samples.
inline void typeDestAsCoordinate(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    const NUR_Operand* gradient = context->matched->src[kModifierSource]->texld[NUR_TEXLD_DX];
    typeAsFloats(inst->dest, std::max(NUR_TypeId_GetSamplerDimension(samplerTypeOf(context)),
                                      typeInfo(gradient).channels));
}

}  // namespace tzc
