// Division of 32-bit integers on chips that have none. It comes last on the way to the low level,
// since the optimiser has a use for a DIV and a MOD until then.
//
// A division by a number that is known is a product with its reciprocal. Any other one starts from
// a reciprocal of floats. docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"
#include "support/reciprocal.h"

namespace tzc {

using namespace notation;

namespace {

constexpr auto dividesInts =
    allOf<unless<chipHas<TZC_HW_INT32_DIV>>, destIs<hasComponent<NUR_TYPE_INT>>>;
constexpr auto dividesUints =
    allOf<unless<chipHas<TZC_HW_INT32_DIV>>, destIs<hasComponent<NUR_TYPE_UINT>>>;

// ---- 16 bits are enough

// For OpenGL a precision is but a word that its shaders share with those of ES.
bool meansPrecisions(PatternContext* context, NUR_Inst*) {
    return context->shader->clientKind != NUR_CLIENT_GL;
}

// Whether the shader has said that 16 bits are enough for the value.
bool fitsShort(const NUR_Operand* operand) {
    if (isImmediate(operand)) return operand->immediate <= UINT16_MAX && !operand->modifier;
    const uint32_t precision = NUR_Operand_GetPrecision(operand);
    return precision == NUR_PRECISION_LOW || precision == NUR_PRECISION_MEDIUM;
}

constexpr auto isShortDivision =
    allOf<dividesUints, meansPrecisions, destIs<fitsShort>, allSourcesAre<fitsShort>>;

// ---- division by a number

// Division by 0, 1 and -1 is left to others.
bool isKnownDivisor(const NUR_Operand* operand) {
    return isImmediate(operand) && !operand->modifier && operand->immediate + 1 > 2;
}
// The least integer is neither, as it has no negative of its own.
bool isNegative(const NUR_Operand* operand) {
    return operand->immediate > 1u << 31;
}
bool isPositive(const NUR_Operand* operand) {
    return operand->immediate < 1u << 31;
}
bool isPowerOfTwo(const NUR_Operand* operand) {
    return std::has_single_bit(operand->immediate);
}
bool needsNoShift(const NUR_Operand* operand) {
    return !reciprocalOf(operand->immediate, 31).shift;
}
// As a signed number the multiplier would be too small by 2^32.
bool hasSignedReciprocal(const NUR_Operand* operand) {
    return reciprocalOf(operand->immediate, 31).multiplier <= INT32_MAX;
}
bool hasShortReciprocal(const NUR_Operand* operand) {
    return !reciprocalOf(operand->immediate, 32).isWide;
}

// What was matched as o3
uint32_t divisorOf(const PatternContext* context) {
    return context->bound[3]->immediate;
}
void setLessOne(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_INT, divisorOf(context) - 1);
}
void setLog2(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_UINT, std::countr_zero(divisorOf(context)));
}
void setNegated(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_INT, 0 - divisorOf(context));
}
template <uint32_t typeId, uint32_t valueBits>
void setMultiplier(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, typeId, reciprocalOf(divisorOf(context), valueBits).multiplier);
}
template <uint32_t valueBits, uint32_t less = 0>
void setShift(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_UINT, reciprocalOf(divisorOf(context), valueBits).shift - less);
}

constexpr auto dividesIntByNumber = allOf<dividesInts, sourceIs<1, isKnownDivisor>>;
constexpr auto dividesUintByNumber = allOf<dividesUints, sourceIs<1, isKnownDivisor>>;

// ---- any other division
//
// The quotient q of a / b, in plain C:
//
//     r = 2^32 / b;                       as a float, and never too great
//     r += (2^32 - b * r) * r >> 32;      one step of Newton's method
//     if (b * r < 2^32 - b) ++r;          one more still fits
//     q = r * a >> 32;                    right or one too small
//     if (a - b * q >= b) ++q;
//
// As unsigned numbers, -b is 2^32 - b. A comparison that holds gives -1, so to subtract it adds
// one.

constexpr auto highpFloat = inTurn<asFloat, makeHighp>;
constexpr auto highpUint = inTurn<asUint, readAsHighp>;
// Added to the bits of a float: times 2 to the power -32, and four units in the last place more. So
// its reciprocal is never too great, even where I2F rounds down and RCP gives one unit too much.
constexpr uint32_t kScaleDown = 0xf0000004;

constexpr Slot floatB = t1, scaledB = t2, floatR = t3, firstR = t4, minusB = t5, error = t6,
               betterR = t7, quotient = t11, rest = t12, fitsOnceMore = t13, result = t14;
// Only the rows for unsigned numbers have these,
constexpr Slot product = t8, hasRoom = t9, bestR = t10;
// and only those for signed ones have these.
constexpr Slot absoluteA = t8, absoluteB = t9, negative = t10, signs = t15;

// clang-format off
constexpr TZC_PATTERN kIntegerDiv[] = {
    // ---- unsigned

    {{match(NUR_OP_DIV, o1, o2, o3).when(isShortDivision)},
     {emit(NUR_OP_DIV, o1(asUshort), o2(asUshort), o3(asUshort))}},
    {{match(NUR_OP_DIV, o1, o2, o3).when(dividesUintByNumber, sourceIs<1, isPowerOfTwo>)},
     {emit(NUR_OP_RSHIFT, o1, o2, _(setLog2))}},
    {{match(NUR_OP_DIV, o1, o2, o3).when(dividesUintByNumber, sourceIs<1, hasShortReciprocal>)},
     {emit(NUR_OP_MULHI, t1(highpUint), o2(asUint), _(setMultiplier<NUR_TYPE_UINT, 32>)),
      emit(NUR_OP_RSHIFT, o1, t1, _(setShift<32>))}},
    // The multiplier's top bit adds the dividend once more, whose sum may not fit.
    {{match(NUR_OP_DIV, o1, o2, o3).when(dividesUintByNumber)},
     {emit(NUR_OP_MULHI, t1(highpUint), o2(asUint), _(setMultiplier<NUR_TYPE_UINT, 32>)),
      emit(NUR_OP_SUB, t2(highpUint), o2(asUint), t1),
      emit(NUR_OP_RSHIFT, t3(highpUint), t2, kUint<1>),
      emit(NUR_OP_ADD, t4(highpUint), t3, t1),
      emit(NUR_OP_RSHIFT, o1, t4, _(setShift<32, 1>))}},
    // a / 0 gives a.
    {{match(NUR_OP_DIV, o1, o2, o3).when(dividesUints)},
     {emit(NUR_OP_I2F, floatB(highpFloat), o3(asUint)),
      emit(NUR_OP_ADD, scaledB(highpUint), floatB(asUint), kUint<kScaleDown>),
      emit(NUR_OP_RCP, floatR(highpFloat), scaledB(asFloat)),
      emit(NUR_OP_F2I, firstR(highpUint), floatR),
      emit(NUR_OP_SUB, minusB(highpUint), kUint<0>, o3(asUint)),
      emit(NUR_OP_MUL, error(highpUint), minusB, firstR),
      emit(NUR_OP_IMADHI0, betterR(highpUint), error, firstR, firstR),
      emit(NUR_OP_MUL, product(highpUint), betterR, o3(asUint)),
      emit(NUR_OP_COMPARE, NUR_COND_LT, hasRoom(highpUint), product, minusB),
      emit(NUR_OP_SUB, bestR(highpUint), betterR, hasRoom),
      emit(NUR_OP_MULHI, quotient(highpUint), bestR, o2(asUint)),
      emit(NUR_OP_MAD, rest(highpUint), quotient, minusB, o2(asUint)),
      emit(NUR_OP_COMPARE, NUR_COND_GE, fitsOnceMore(highpUint), rest, o3(asUint)),
      emit(NUR_OP_SUB, result(highpUint), quotient, fitsOnceMore),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, o3(asUint), result, o2(asUint))},
     TZC_PATTERN_SCALAR},

    // ---- signed, as the destination is; the sources' types may be unsigned

    // a / -b = -(a / b)
    {{match(NUR_OP_DIV, o1, o2, o3).when(dividesIntByNumber, sourceIs<1, isNegative>)},
     {emit(NUR_OP_DIV, t1(makeHighp), o2, o3(setNegated)),
      emit(NUR_OP_NEG, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    // The shift rounds down, and the quotient of a negative number up.
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(dividesIntByNumber, sourceIs<1, isPositive, isPowerOfTwo>)},
     {emit(NUR_OP_ADD, t1(makeHighp), o2, _(setLessOne)),
      emit(NUR_OP_CSELECT, NUR_COND_LZ, t2(makeHighp), o2(asInt), t1, o2),
      emit(NUR_OP_RSHIFT, o1, t2, _(setLog2))}},
    // Here too the quotient of a negative number is one too small.
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(dividesIntByNumber, sourceIs<1, isPositive, needsNoShift>)},
     {emit(NUR_OP_CSELECT, NUR_COND_LZ, t1(makeHighp), o2(asInt), kInt<1>, kInt<0>),
      emit(NUR_OP_IMADHI0, o1, o2, _(setMultiplier<NUR_TYPE_INT, 31>), t1)}},
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(dividesIntByNumber, sourceIs<1, isPositive, hasSignedReciprocal>)},
     {emit(NUR_OP_MULHI, t1(makeHighp), o2, _(setMultiplier<NUR_TYPE_INT, 31>)),
      emit(NUR_OP_RSHIFT, t2(makeHighp), t1, _(setShift<31>)),
      emit(NUR_OP_RSHIFT, t3(makeHighp), o2, kUint<31>),
      emit(NUR_OP_SUB, o1, t2, t3)}},
    {{match(NUR_OP_DIV, o1, o2, o3).when(dividesIntByNumber, sourceIs<1, isPositive>)},
     {emit(NUR_OP_IMADHI0, t1(makeHighp), o2, _(setMultiplier<NUR_TYPE_INT, 31>), o2),
      emit(NUR_OP_RSHIFT, t2(makeHighp), t1, _(setShift<31>)),
      emit(NUR_OP_RSHIFT, t3(makeHighp), o2, kUint<31>),
      emit(NUR_OP_SUB, o1, t2, t3)}},
    // The quotient of the absolute values, negated where the signs differ; 0 for a division by 0.
    // SIGN is no help: the chip has it for floats only. `++r` is left out: with a dividend of at
    // most 2^31 the quotient is still right or one too small.
    {{match(NUR_OP_DIV, o1, o2, o3).when(dividesInts)},
     {emit(NUR_OP_ABS, absoluteA(makeHighp), o2(asInt)),
      emit(NUR_OP_ABS, absoluteB(makeHighp), o3(asInt)),
      emit(NUR_OP_I2F, floatB(highpFloat), absoluteB(asUint)),
      emit(NUR_OP_ADD, scaledB(highpUint), floatB(asUint), kUint<kScaleDown>),
      emit(NUR_OP_RCP, floatR(highpFloat), scaledB(asFloat)),
      emit(NUR_OP_F2I, firstR(highpUint), floatR),
      emit(NUR_OP_SUB, minusB(highpUint), kUint<0>, absoluteB(asUint)),
      emit(NUR_OP_MUL, error(highpUint), minusB, firstR),
      emit(NUR_OP_IMADHI0, betterR(highpUint), error, firstR, firstR),
      emit(NUR_OP_MULHI, quotient(highpUint), betterR, absoluteA(asUint)),
      emit(NUR_OP_MAD, rest(highpUint), quotient, minusB, absoluteA(asUint)),
      emit(NUR_OP_COMPARE, NUR_COND_GE, fitsOnceMore(highpUint), rest, absoluteB(asUint)),
      emit(NUR_OP_SUB, result(makeHighp), quotient(asInt), fitsOnceMore(asInt)),
      emit(NUR_OP_NEG, negative(makeHighp), result),
      emit(NUR_OP_XOR_BITWISE, signs(makeHighp), o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_LZ, result, signs, negative, result),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, absoluteB, result, kInt<0>)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kIntegerMod[] = {
    {{match(NUR_OP_MOD, o1, o2, o3).when(isShortDivision)},
     {emit(NUR_OP_IMOD, o1(asUshort), o2(asUshort), o3(asUshort))}},
    {{match(NUR_OP_MOD, o1, o2, o3).when(dividesUintByNumber, sourceIs<1, isPowerOfTwo>)},
     {emit(NUR_OP_AND_BITWISE, o1, o2, _(setLessOne))}},
    // a - b * (a / b), which has the sign of a
    {{match(NUR_OP_MOD, o1, o2, o3).whenAny(dividesIntByNumber, dividesUintByNumber)},
     {emit(NUR_OP_DIV, t1(makeHighp), o2, o3),
      emit(NUR_OP_MAD, o1, t1, _(setNegated), o2)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_MOD, o1, o2, o3).when(unless<chipHas<TZC_HW_INT32_DIV>>, destIs<isInt32>)},
     {emit(NUR_OP_DIV, t1(makeHighp), o2, o3),
      emit(NUR_OP_MUL, t2(makeHighp), o3, t1),
      emit(NUR_OP_SUB, o1, o2, t2)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_MOD, o1, o2, o3)},
     {emit(NUR_OP_IMOD, o1, o2, o3)}},
};
// clang-format on

}  // namespace

PatternList _tzcLOWER_GetM2LDivModPatterns(PatternContext*, NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_DIV:
            return kIntegerDiv;
        case NUR_OP_MOD:
            return kIntegerMod;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_INTEGER_DIVISION
#include "lower/patterns/established_names.h"
