// The words that the lowering tables are written in. A condition is asked of the instruction that
// its row matches. An action changes the operand in whose slot it stands, unless it says otherwise.
//
//     match(NUR_OP_MAX, o1, o2, o3).when(chipHas<TZC_HW_IMMEDIATES>, sourceIs<1, isZero>)
//     emit(NUR_OP_RSHIFT, t1(writeX), o2(asUint), kUint<31>)
//
//     is...               a test of one operand, for destIs and sourceIs
//     kFloat<> kInt<>...  a slot that holds a number
//     read... write...    the channels that a source reads, that a destination writes
//     as...               the operand has as many components as before, but of this type
//     ...Like...          a type, or a shape, which is a type and its channels, is taken over
//
// "First" is the first instruction of the match. established_names.h lists the names by which these
// words are known outside this source.
#pragma once

#include <algorithm>

#include "lower/context.h"
#include "lower/engine/notation.h"
#include "lower/operands.h"

namespace tzc {

using PatternContext = TZC_PATTERN_CONTEXT;
using OperandTest = bool (*)(const NUR_Operand*);

// ---- conditions

template <OperandTest... tests>
bool destIs(PatternContext*, NUR_Inst* inst) {
    return (tests(inst->dest) && ...);
}
template <uint32_t index, OperandTest... tests>
bool sourceIs(PatternContext*, NUR_Inst* inst) {
    return (tests(inst->src[index]) && ...);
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
template <uint32_t flag>
bool shaderHas(PatternContext* context, NUR_Inst*) {
    return context->shader->flags & flag;
}
// Whether the shader is a kernel of OpenCL.
inline bool inKernel(PatternContext* context, NUR_Inst*) {
    return isOpenClKernel(context->shader);
}
inline bool inFragmentShader(PatternContext* context, NUR_Inst*) {
    return context->shader->kind == NUR_SHADER_FRAGMENT;
}

// Whether the destination enables exactly these channels,
template <uint32_t enable>
bool enablesOnly(const NUR_Operand* dest) {
    return dest->swizzle == enable;
}
template <uint32_t enable>
inline constexpr auto writesOnly = destIs<enablesOnly<enable>>;
// or this many, whichever they are.
template <uint32_t count>
bool enablesChannels(const NUR_Operand* dest) {
    return enabledCount(dest) == count;
}
template <uint32_t count>
inline constexpr auto writesChannels = destIs<enablesChannels<count>>;

// A float as the argument of a template.
struct FloatBits {
    uint32_t bits;
    constexpr FloatBits(float value) : bits(std::bit_cast<uint32_t>(value)) {}
};

inline bool isSaturated(const NUR_Operand* dest) {
    return dest->modifier == NUR_DSTMOD_SAT;
}

template <uint32_t bits>
bool hasBits(const NUR_Operand* operand) {
    return isImmediate(operand) && !operand->modifier && operand->immediate == bits;
}
inline constexpr auto isZero = hasBits<0>;
template <FloatBits value>
bool isFloatValue(const NUR_Operand* operand) {
    return isFloat(operand) && hasBits<value.bits>(operand);
}
template <int32_t value>
bool isIntValue(const NUR_Operand* operand) {
    return isIntOrBool(operand) && hasBits<static_cast<uint32_t>(value)>(operand);
}

// Whether the first instruction's result is not overwritten.
inline bool keepsFirstResult(PatternContext* context, NUR_Inst* inst) {
    return !shareRegister(inst->dest, context->matched->dest);
}

// ---- where an action works

template <PatternAction... actions>
void inTurn(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    (actions(context, inst, operand), ...);
}
// These run their actions on another operand than that of the slot.
template <PatternAction... actions>
void onDest(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    (actions(context, inst, inst->dest), ...);
}
template <uint32_t index, PatternAction... actions>
void onSource(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    (actions(context, inst, inst->src[index]), ...);
}
// Stands at the destination of a row that names only its first source. It sets the second source to
// a number, and runs the other actions on the destination: emit(NUR_OP_ADD, t1(by<setInt<16>>), o2)
// adds 16 to o2.
template <PatternAction number, PatternAction... shape>
void by(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    number(context, inst, inst->src[1]);
    (shape(context, inst, inst->dest), ...);
}

// ---- numbers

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

template <int32_t value>
inline constexpr notation::Slot kInt = notation::_(setInt<value>);
template <uint32_t value>
inline constexpr notation::Slot kUint = notation::_(setUint<value>);
template <bool value>
inline constexpr notation::Slot kBool = notation::_(setBool<value>);
template <FloatBits value>
inline constexpr notation::Slot kFloat = notation::_(setFloat<value>);

template <uint32_t typeId, uint32_t... words>
void setUniform(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    constexpr uint32_t kWords[] = {words...};
    check(context, setConstantUniform(context->shader, operand, typeId, kWords));
}

// ---- channels

template <uint32_t swizzle>
void setSwizzle(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->swizzle = swizzle;
}
inline constexpr auto readX = setSwizzle<NUR_SWIZZLE_XXXX>;
inline constexpr auto readY = setSwizzle<NUR_SWIZZLE_YYYY>;
inline constexpr auto readZ = setSwizzle<NUR_SWIZZLE_ZZZZ>;
inline constexpr auto readW = setSwizzle<NUR_SWIZZLE_WWWW>;
inline constexpr auto readXY = setSwizzle<NUR_SWIZZLE_XYYY>;
inline constexpr auto readXYZ = setSwizzle<NUR_SWIZZLE_XYZZ>;
inline constexpr auto readXYZW = setSwizzle<NUR_SWIZZLE_XYZW>;

// Chooses among the channels that the source reads already: pickX gives all channels its first
// value.
template <uint32_t swizzle>
void pick(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->swizzle = NUR_Swizzle_Compose(operand->swizzle, swizzle);
}
inline constexpr auto pickX = pick<NUR_SWIZZLE_XXXX>;
inline constexpr auto pickY = pick<NUR_SWIZZLE_YYYY>;
inline constexpr auto pickZ = pick<NUR_SWIZZLE_ZZZZ>;
inline constexpr auto pickW = pick<NUR_SWIZZLE_WWWW>;

template <uint32_t enable>
inline constexpr auto setEnable = setSwizzle<enable>;
inline constexpr auto writeX = setEnable<NUR_ENABLE_X>;
inline constexpr auto writeY = setEnable<NUR_ENABLE_Y>;
inline constexpr auto writeZ = setEnable<NUR_ENABLE_Z>;
inline constexpr auto writeW = setEnable<NUR_ENABLE_W>;
inline constexpr auto writeXY = setEnable<NUR_ENABLE_XY>;

// ---- types

// Sets the type and leaves the channels as they are.
template <uint32_t typeId>
void setType(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = typeId;
}
inline constexpr auto readIntX = inTurn<readX, setType<NUR_TYPE_INT>>;
inline constexpr auto readIntZ = inTurn<readZ, setType<NUR_TYPE_INT>>;
inline constexpr auto writeIntX = inTurn<writeX, setType<NUR_TYPE_INT>>;
inline constexpr auto writeIntZ = inTurn<writeZ, setType<NUR_TYPE_INT>>;
inline constexpr auto writeIntXYZ = inTurn<setEnable<NUR_ENABLE_XYZ>, setType<NUR_TYPE_INT_X3>>;

inline void typeLikeDest(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    operand->typeId = inst->dest->typeId;
}
inline void typeLikeSource0(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    operand->typeId = inst->src[0]->typeId;
}

template <NUR_Rounding rounding>
void setRounding(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->rounding = rounding;
}

}  // namespace tzc
