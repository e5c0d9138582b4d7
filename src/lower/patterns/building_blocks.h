// What callbacks are put together from, so that most of them are one line that says what they do:
//
//     constexpr auto _tzcPat_IsSrc1Float = sourceIs<1, isFloat>;
//     constexpr auto _tzcPat_SetSrc1U13DestUint = inTurn<onSource<1, setUint<13>>, onDest<...>>;
#pragma once

#include <algorithm>

#include "lower/context.h"
#include "lower/operands.h"

namespace tzc {

using PatternContext = TZC_PATTERN_CONTEXT;
using OperandTest = bool (*)(const NUR_Operand*);

// ---- predicates

template <OperandTest... tests>
bool destIs(PatternContext*, NUR_Inst* inst) {
    return inst->dest && (tests(inst->dest) && ...);
}
template <uint32_t index, OperandTest... tests>
bool sourceIs(PatternContext*, NUR_Inst* inst) {
    return index < inst->srcCount && (tests(inst->src[index]) && ...);
}
template <OperandTest test>
bool allSourcesAre(PatternContext*, NUR_Inst* inst) {
    return std::ranges::all_of(sourcesOf(inst), test);
}

template <PatternPredicate... predicates>
bool allOf(PatternContext* context, NUR_Inst* inst) {
    return (predicates(context, inst) && ...);
}
template <PatternPredicate... predicates>
bool anyOf(PatternContext* context, NUR_Inst* inst) {
    return (predicates(context, inst) || ...);
}
template <PatternPredicate predicate>
bool unless(PatternContext* context, NUR_Inst* inst) {
    return !predicate(context, inst);
}

template <uint32_t feature>
bool chipHas(PatternContext* context, NUR_Inst*) {
    return tzcHW_HasFeature(lowering(context).hwConfig, feature);
}
template <bool TZC_LOWER_CONTEXT::*flag>
bool contextHas(PatternContext* context, NUR_Inst*) {
    return lowering(context).*flag;
}

template <uint32_t... enables>
bool hasEnable(const NUR_Operand* dest) {
    return ((dest->swizzle == enables) || ...);
}
template <uint32_t count>
bool enablesChannels(const NUR_Operand* dest) {
    return enabledCount(dest) == count;
}

// A float as the argument of a template.
struct FloatBits {
    uint32_t bits;
    constexpr FloatBits(float value) : bits(std::bit_cast<uint32_t>(value)) {}
};

template <uint32_t bits>
bool hasBits(const NUR_Operand* operand) {
    return isImmediate(operand) && !operand->modifier && operand->immediate == bits;
}
template <FloatBits value>
bool isFloatValue(const NUR_Operand* operand) {
    return isFloat(operand) && hasBits<value.bits>(operand);
}

// ---- actions

template <PatternAction... actions>
void inTurn(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    (actions(context, inst, operand), ...);
}
// On another operand than that of the action's slot.
template <PatternAction... actions>
void onDest(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    (actions(context, inst, inst->dest), ...);
}
template <uint32_t index, PatternAction... actions>
void onSource(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    (actions(context, inst, inst->src[index]), ...);
}

inline void becomeNumber(NUR_Operand* operand, uint32_t typeId, uint32_t bits) {
    NUR_Operand_SetImmediateUint(operand, bits);
    operand->typeId = typeId;
    clearModifiers(operand);
}
template <uint32_t typeId, uint32_t bits>
void setBits(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, typeId, bits);
}
template <int32_t value>
inline constexpr auto setInt = setBits<NUR_TYPE_INT, static_cast<uint32_t>(value)>;
template <uint32_t value>
inline constexpr auto setUint = setBits<NUR_TYPE_UINT, value>;
template <bool value>
inline constexpr auto setBool = setBits<NUR_TYPE_BOOL, value>;
template <FloatBits value>
inline constexpr auto setFloat = setBits<NUR_TYPE_FLOAT, value.bits>;

template <uint32_t typeId, uint32_t... words>
void setUniform(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    constexpr uint32_t kWords[] = {words...};
    succeeds(context, setConstantUniform(context->shader, operand, typeId, kWords));
}

template <uint32_t swizzle>
void setSwizzle(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->swizzle = swizzle;
}
template <uint32_t enable>
inline constexpr auto setEnable = setSwizzle<enable>;
// Reads what the source reads once more through this swizzle.
template <uint32_t swizzle>
void pick(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->swizzle = NUR_Swizzle_Compose(operand->swizzle, swizzle);
}

template <uint32_t typeId>
void setType(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = typeId;
}

inline bool sparesFirstResult(PatternContext* context, NUR_Inst* inst) {
    return !shareRegister(inst->dest, context->matched->dest);
}
inline void _tzcPat_SetRoundRtz(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->rounding = NUR_ROUND_RTZ;
}

}  // namespace tzc
