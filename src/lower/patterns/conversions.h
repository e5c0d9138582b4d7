// CONVERT gives a number in the destination's type. Its patterns are for what the chip does not do
// in one instruction. Each takes one step, such as a clamp, a rounding, or the way into or out of a
// packed value, and emits a simpler CONVERT, which is looked up in turn. There is a list for each
// kind of conversion: see conversionPatterns().
//
// Here is what these lists share.
#pragma once

#include "lower/patterns/packed.h"

namespace tzc {

// ---- what is converted into what

inline constexpr auto isHalf = hasComponent<NUR_TYPE_HALF>;

inline bool isSaturating(const NUR_Operand* dest) {
    return dest->modifier != NUR_DSTMOD_NONE;
}
inline void clearSaturation(PatternContext*, NUR_Inst*, NUR_Operand* dest) {
    dest->modifier = NUR_DSTMOD_NONE;
}
// RTP rounds up, and RTN down.
template <NUR_Rounding rounding>
bool isRounded(const NUR_Operand* dest) {
    return dest->rounding == rounding;
}

inline bool isSmallInt(const NUR_Operand* operand) {
    return isInt8(operand) || isInt16(operand);
}
// Whether the chip keeps 8- and 16-bit integers extended to 32 bits.
inline bool extendsSmallInts(PatternContext* context, NUR_Inst* inst) {
    return lowering(context).hasIntTypeField && !chipHas<TZC_HW_NARROW_INT>(context, inst);
}

// ---- the temporary between two steps

// When either side of the conversion is packed, its components fill the channels from x on; else
// each stays in its channel.
inline void typeAsStep(const PatternContext* context, NUR_Operand* dest, uint32_t componentTypeId) {
    const NUR_Inst* conversion = context->matched;
    const uint32_t count = countComponents(conversion->dest);
    dest->typeId = vectorType(componentTypeId, count);
    if (isPacked(conversion->dest) || isPacked(conversion->src[0])) {
        dest->swizzle = leadingChannels(count);
    }
}
inline void typeAsFloats(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    typeAsStep(context, inst->dest, NUR_TYPE_FLOAT);
}

// The 32-bit type of the same kind.
inline uint32_t wordOf(const NUR_Operand* operand) {
    return isFloat(operand) ? NUR_TYPE_FLOAT : isSigned(operand) ? NUR_TYPE_INT : NUR_TYPE_UINT;
}
inline void typeAsSourceWords(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    typeAsStep(context, inst->dest, wordOf(context->matched->src[0]));
}

// The components of a packed source count from x on. Those of a packed destination do so too.
inline void spreadComponents(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (!isPacked(inst->dest)) spreadOverDest(context, inst, operand);
}

// ---- saturation: a SELECT with a bound takes the bound where the value is greater, or less

// Stands at the destination, and makes the second source the least or the greatest number that the
// conversion can give. As a float, the upper bound of a 32-bit integer is rounded up by one. The
// conversion to such an integer saturates by itself.
template <bool isUpper>
void setBound(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    const NUR_Operand* target = context->matched->dest;
    const int64_t range = int64_t{1} << (8 * componentBytes(target));
    const int64_t lowest = isSigned(target) ? -range / 2 : 0;
    const int64_t bound = isUpper ? lowest + range - 1 : lowest;
    const NUR_Operand* value = inst->src[0];
    becomeNumber(inst->src[1], componentOf(value),
                 isFloat(value) ? std::bit_cast<uint32_t>(static_cast<float>(bound))
                                : static_cast<uint32_t>(bound));
}
inline constexpr auto setUpperBound = setBound<true>;
inline constexpr auto setLowerBound = setBound<false>;

}  // namespace tzc
