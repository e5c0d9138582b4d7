// Conversions between floats and halves. Where the chip has none, the bits of one are made from
// those of the other. docs/lowering.md explains the words of the tables.
#include "lower/patterns/conversions.h"
#include "support/numeric.h"
#include "tzc/nur/shader.h"

namespace tzc {

using namespace notation;

namespace {

constexpr auto isFloat32 = hasComponent<NUR_TYPE_FLOAT>;
constexpr auto isLeftToLegacy =
    anyOf<unless<hasFullLinker>, destIs<isPacked>, sourceIs<0, isPacked>>;
constexpr auto isHalfToFloat =
    allOf<destIs<isFloat32>, sourceIs<0, isHalf>, unless<isLeftToLegacy>>;
constexpr auto isFloatToHalf =
    allOf<destIs<isHalf>, sourceIs<0, isFloat32>, unless<isLeftToLegacy>>;

// ---- modifiers

bool hasModifier(PatternContext*, NUR_Inst* inst) {
    return inst->dest->modifier || inst->src[0]->modifier;
}
void takeSaturation(PatternContext* context, NUR_Inst*, NUR_Operand* dest) {
    dest->modifier = context->matched->dest->modifier;
}
void takeSourceModifiers(PatternContext* context, NUR_Inst*, NUR_Operand* source) {
    source->modifier = context->matched->src[0]->modifier;
    source->modifierOrder = context->matched->src[0]->modifierOrder;
}

// ---- the bits of halves and floats

// Reads a half as its bits. A constant one has been kept as a float so far.
void asHalfBits(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const auto bitsOf = [](float value) -> uint32_t { return NUR_ConvFloat32ToFloat16(value); };
    if (isImmediate(operand)) operand->immediate = bitsOf(operand->immediateFloat);
    _tzcLOWER_SetComponentType(operand, NUR_TYPE_UINT);
    if (operand->kind != NUR_OPND_CONST) return;
    NUR_Const bits = *constantAt(context->shader, operand->constId);
    for (uint32_t& word : bits.value.u32) word = bitsOf(std::bit_cast<float>(word));
    check(context,
          NUR_Shader_AddConstant(context->shader, operand->typeId, &bits.value, &operand->constId));
}

// As floats: what is a normal half, and what is too large for one.
constexpr uint32_t kLeastForHalf = 0x38800000, kTooLargeForHalf = 0x47800000;
constexpr uint32_t kGreatestOfHalf = 0x477fe000;
constexpr uint32_t kBitsOfOneHalf = FloatBits(0.5f).bits;

constexpr Slot size = t1, result = t2, denormal = t3, test = t4, special = t5;
constexpr Slot sign = t1;  // once the size is not needed any more

// clang-format off
constexpr TZC_PATTERN kFloatAndHalf[] = {
    // A chip rounds to halves only to the nearest and toward 0. Where the latter has led the other
    // way, the next half is wanted, whose bits are one more: the mask of the comparison is -1.
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isFloatToHalf, destIs<isRounded<NUR_ROUND_RTP>>, unless<destIs<isSaturating>>)},
     {emit(NUR_OP_CONVERT, t1(setRounding<NUR_ROUND_RTZ>), o2),
      emit(NUR_OP_CONVERT, t2(typeAsFloats), t1),
      emit(NUR_OP_COMPARE, NUR_COND_LT, t2(asBool), t2, o2),
      emit(NUR_OP_SUB, o1(inTurn<asUint, dropModifiers>), t1(asUint), t2(asUint))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isFloatToHalf, destIs<isRounded<NUR_ROUND_RTN>>, unless<destIs<isSaturating>>)},
     {emit(NUR_OP_CONVERT, t1(setRounding<NUR_ROUND_RTZ>), o2),
      emit(NUR_OP_CONVERT, t2(typeAsFloats), t1),
      emit(NUR_OP_COMPARE, NUR_COND_GT, t2(asBool), t2, o2),
      emit(NUR_OP_SUB, o1(inTurn<asUint, dropModifiers>), t1(asUint), t2(asUint))},
     TZC_PATTERN_RESUME_AT_NEW},
    // Here the chip does the rest.
    {{match(NUR_OP_CONVERT, o1, o2).when(chipHas<TZC_HW_EXTENDED_INSTS>)},
     {}, TZC_PATTERN_KEEP},

    // ---- by the bits; first the modifiers go to the side of the float

    {{match(NUR_OP_CONVERT, o1, o2).when(isHalfToFloat, hasModifier)},
     {emit(NUR_OP_CONVERT, t1(typeAsFloats), o2(dropModifiers)),
      emit(NUR_OP_MOV, o1, t1(takeSourceModifiers))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToHalf, hasModifier)},
     {emit(NUR_OP_MOV, t1(inTurn<typeAsFloats, takeSaturation>), o2),
      emit(NUR_OP_CONVERT, o1(clearSaturation), t1)},
     TZC_PATTERN_RESUME_AT_NEW},

    // half to float
    //
    //     size = o2 without its sign
    //     result = size < kLeastNormalHalf ? size * 2^-24 : size << 13, with the float's bias
    //     if (size >= kHalfExponent) result gets the exponent of infinity and NaN
    {{match(NUR_OP_CONVERT, o1, o2).when(isHalfToFloat)},
     {emit(NUR_OP_AND_BITWISE, size(asUint), o2(asHalfBits), kUint<kHalfSize>),
      emit(NUR_OP_LSHIFT, result(asUint), size, kUint<kMantissaShift>),
      emit(NUR_OP_ADD, result(asUint), result, kUint<kBiasDifference>),
      emit(NUR_OP_I2F, denormal(typeAsFloats), size),
      emit(NUR_OP_MUL, denormal(typeAsFloats), denormal, kFloat<0x1p-24f>),
      emit(NUR_OP_COMPARE, NUR_COND_LT, test(asBool), size, kUint<kLeastNormalHalf>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, result(asUint), test, denormal(asUint), result),
      emit(NUR_OP_OR_BITWISE, special(asUint), result, kUint<kFloatExponent>),
      emit(NUR_OP_COMPARE, NUR_COND_GE, test(asBool), size, kUint<kHalfExponent>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, result(asUint), test, special, result),
      emit(NUR_OP_AND_BITWISE, sign(asUint), o2(asHalfBits), kUint<kHalfSign>),
      emit(NUR_OP_LSHIFT, sign(asUint), sign, kUint<16>),
      emit(NUR_OP_OR_BITWISE, o1(asUint), result, sign)}},

    // float to half, rounded toward 0: what a half does not hold is cut off, and then the row below
    // has nothing to round
    //
    //     size = o2 without its sign
    //     result = size < kLeastForHalf ? whole multiples of 2^-24 : size without its last 13 bits
    //     if (size >= kTooLargeForHalf) result = kGreatestOfHalf
    //     if (size is infinity or NaN) result = size
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToHalf, destIs<isRounded<NUR_ROUND_RTZ>>)},
     {emit(NUR_OP_MUL, denormal(typeAsFloats), o2, kFloat<0x1p24f>),
      emit(NUR_OP_F2I, denormal(asInt), denormal(asFloat)),
      emit(NUR_OP_I2F, denormal(typeAsFloats), denormal(asInt)),
      emit(NUR_OP_MUL, denormal(typeAsFloats), denormal, kFloat<0x1p-24f>),
      emit(NUR_OP_AND_BITWISE, size(asUint), o2(asUint), kUint<~kFloatSign>),
      emit(NUR_OP_AND_BITWISE, result(asUint), size, kUint<~0u << kMantissaShift>),
      emit(NUR_OP_COMPARE, NUR_COND_LT, test(asBool), size, kUint<kLeastForHalf>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, result(asUint), test, denormal(asUint), result),
      emit(NUR_OP_COMPARE, NUR_COND_GE, test(asBool), size, kUint<kTooLargeForHalf>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, result(asUint), test, kUint<kGreatestOfHalf>, result),
      emit(NUR_OP_COMPARE, NUR_COND_GE, test(asBool), size, kUint<kFloatExponent>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, result(asUint), test, size, result),
      emit(NUR_OP_AND_BITWISE, sign(asUint), o2(asUint), kUint<kFloatSign>),
      emit(NUR_OP_OR_BITWISE, result(asUint), result, sign),
      emit(NUR_OP_CONVERT, o1(dropModifiers), result(asFloat))},
     TZC_PATTERN_RESUME_AT_NEW},

    // float to half, to the nearest, and from two to the even one
    //
    //     result = (size + 0xfff + the last bit that stays) >> 13, with the half's bias
    //
    // What is added carries into that bit when the rest is above one half, or just that behind an
    // odd bit. A denormal half is rounded by a sum with 0.5, beside which the last bit of a float
    // is worth that of the least half. What is too large becomes infinity, and NaN stays one.
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToHalf)},
     {emit(NUR_OP_AND_BITWISE, size(asUint), o2(asUint), kUint<~kFloatSign>),
      emit(NUR_OP_RSHIFT, result(asUint), size, kUint<kMantissaShift>),
      emit(NUR_OP_AND_BITWISE, result(asUint), result, kUint<1>),
      emit(NUR_OP_ADD, result(asUint), result, kUint<0xfff - kBiasDifference>),
      emit(NUR_OP_ADD, result(asUint), result, size),
      emit(NUR_OP_RSHIFT, result(asUint), result, kUint<kMantissaShift>),
      emit(NUR_OP_ADD, denormal(typeAsFloats), size(asFloat), kFloat<0.5f>),
      emit(NUR_OP_SUB, denormal(asUint), denormal(asUint), kUint<kBitsOfOneHalf>),
      emit(NUR_OP_COMPARE, NUR_COND_LT, test(asBool), size, kUint<kLeastForHalf>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, result(asUint), test, denormal, result),
      emit(NUR_OP_COMPARE, NUR_COND_GE, test(asBool), size, kUint<kTooLargeForHalf>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, result(asUint), test, kUint<kHalfExponent>, result),
      emit(NUR_OP_COMPARE, NUR_COND_GT, test(asBool), size, kUint<kFloatExponent>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, result(asUint), test, kUint<kHalfNan>, result),
      emit(NUR_OP_AND_BITWISE, sign(asUint), o2(asUint), kUint<kFloatSign>),
      emit(NUR_OP_RSHIFT, sign(asUint), sign, kUint<16>),
      emit(NUR_OP_OR_BITWISE, o1(inTurn<asUint, dropModifiers>), result, sign)}},
};
// clang-format on

}  // namespace

PatternList floatConversions() {
    return kFloatAndHalf;
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_HALF_CONVERSIONS
#include "lower/patterns/established_names.h"
