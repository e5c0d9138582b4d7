// What follows set A on the way to the low level: operations that the chip does for one channel at
// a time are split (set B), and the scalar instructions get their final form (set C). Integer
// division comes last, since the optimiser has a use for it until then.
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"
#include "tzc/nur/shader.h"

namespace tzc {

using namespace notation;

namespace {

void makeHighpIfResultIs(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (isHighp(context->matched->dest)) makeHighp(context, inst, operand);
}

void invert(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    if (isImmediate(operand)) {
        operand->immediateFloat = 1.0f / operand->immediateFloat;
        return;
    }
    NUR_Const constant = *constantAt(context->shader, operand->constId);
    for (uint32_t i = 0; i < typeInfo(constant.typeId).componentCount; ++i) {
        constant.value.f32[i] = 1.0f / constant.value.f32[i];
    }
    succeeds(context, NUR_Shader_AddConstant(context->shader, constant.typeId, &constant.value,
                                             &operand->constId));
}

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

// ---- division by a number that is known

// The high half of the product with the multiplier, shifted right, is the quotient. A wide
// multiplier has another bit on top.
struct Reciprocal {
    uint32_t multiplier, shift;
    bool isWide;
};

// Gives the right quotient for all values below 2^valueBits. The multiplier is the reciprocal times
// 2^(32 + shift), rounded up; what that adds must not reach the next quotient.
constexpr Reciprocal reciprocalOf(uint32_t divisor, uint32_t valueBits) {
    // The greatest divisors need a shift of 32.
    __extension__ using Wide = unsigned __int128;
    uint32_t shift = 0;
    for (;; ++shift) {
        const Wide scale = Wide{1} << (32 + shift);
        const auto excess = static_cast<uint64_t>((divisor - scale % divisor) % divisor);
        if (excess > uint64_t{1} << (32 + shift - valueBits)) continue;
        const auto multiplier = static_cast<uint64_t>((scale + excess) / divisor);
        return {static_cast<uint32_t>(multiplier), shift, multiplier >> 32 != 0};
    }
}
static_assert(reciprocalOf(3, 32).multiplier == 0xaaaaaaab && reciprocalOf(3, 32).shift == 1);
static_assert(reciprocalOf(7, 32).multiplier == 0x24924925 && reciprocalOf(7, 32).isWide);
static_assert(reciprocalOf(0xfffffffa, 32).multiplier == 7 && reciprocalOf(0xfffffffa, 32).isWide);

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

// Also one channel, when its source has other values beside it: set C may write a second factor of
// the result there, and both must come from one value.
bool isVector(PatternContext*, NUR_Inst* inst) {
    return enabledCount(inst->dest) > 1 || !std::ranges::all_of(sourcesOf(inst), isReplicated);
}

constexpr auto dividesIntByNumber =
    allOf<unless<chipHas<TZC_HW_INT32_DIV>>, destIs<hasComponent<NUR_TYPE_INT>>,
          sourceIs<1, isKnownDivisor>>;
constexpr auto dividesUintByNumber =
    allOf<unless<chipHas<TZC_HW_INT32_DIV>>, destIs<hasComponent<NUR_TYPE_UINT>>,
          sourceIs<1, isKnownDivisor>>;
constexpr auto isShortDivision =
    allOf<meansPrecisions, destIs<fitsShort>, allSourcesAre<fitsShort>>;

constexpr auto highpFloat = inTurn<asFloat, makeHighp>;
constexpr auto highpUint = inTurn<asUint, readAsHighp>;
// Added to the bits of a float: times 2 to the power -32, and four units in the last place more. So
// its reciprocal is never too great, even where I2F rounds down and RCP gives one unit too much.
constexpr uint32_t kScaleDown = 0xf0000004;

// clang-format off
// ---- set B: one instruction for each channel

constexpr TZC_PATTERN kOneSourceByChannel[] = {
    {{match(kAnyOpcode, o1, o2).when(isVector)},
     {emit(kSameOpcode, kSame, o1, o2)},
     TZC_PATTERN_SCALAR},
};

// Without the full linker the legacy generator takes a division apart, for all channels at once.
constexpr TZC_PATTERN kDivByChannel[] = {
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(isVector, hasFullLinker, unless<chipHas<TZC_HW_INT_DIV>>, destIs<isIntOrBool>)},
     {emit(NUR_OP_DIV, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
    {{match(NUR_OP_DIV, o1, o2, o3).when(isVector, hasFullLinker, destIs<isFloat>)},
     {emit(NUR_OP_DIV, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

// Unlike a division, this is also split for the legacy generator.
constexpr TZC_PATTERN kModByChannel[] = {
    {{match(NUR_OP_MOD, o1, o2, o3)
          .when(isVector, unless<chipHas<TZC_HW_INT_DIV>>, destIs<isIntOrBool>)},
     {emit(NUR_OP_MOD, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
    {{match(NUR_OP_MOD, o1, o2, o3).when(isVector, destIs<isFloat>)},
     {emit(NUR_OP_MOD, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

// ---- set C: the final form of the scalar instructions

constexpr TZC_PATTERN kConvert[] = {
    {{match(NUR_OP_CONVERT, o1, o2).when(isPlainCopy)},
     {emit(NUR_OP_MOV, kSame, o1, o2)}},
};

// Rounds toward 0: down above 0, else up.
constexpr TZC_PATTERN kFix[] = {
    {{match(NUR_OP_FIX, o1, o2)},
     {emit(NUR_OP_JMPC, NUR_COND_GT, _, o2, kFloat<0.0f>),
      emit(NUR_OP_CEIL, o1, o2),
      emit(NUR_OP_JMP),
      emit(NUR_OP_LABEL, _(linkJumpsBack<3>)),
      emit(NUR_OP_FLOOR, o1, o2),
      emit(NUR_OP_LABEL, _(linkJumpsBack<3>))},
     TZC_PATTERN_RESUME_AT_NEW},
};

// The chip gives two factors, whose product is the result.
constexpr TZC_PATTERN kTwoFactors[] = {
    {{match(kAnyOpcode, o1, o2).when(chipHas<TZC_HW_DIV_TRIG_PI>)},
     {emit(kSameOpcode, t1, o2).only(NUR_ENABLE_XY),
      emit(NUR_OP_MUL, o1, t1(readX), t1(readY))}},
};

constexpr TZC_PATTERN kDiv[] = {
    {{match(NUR_OP_DIV, o1, o2, o3).when(sourceIs<1, isFloat, isLiteral>)},
     {emit(NUR_OP_MUL, o1, o2, o3(invert))}},
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(chipHas<TZC_HW_DIV_TRIG_PI>, destIs<isFloat>)},
     {emit(NUR_OP_PRE_DIV, t1(makeHighpIfResultIs), o2, o3).only(NUR_ENABLE_XY),
      emit(NUR_OP_MUL, o1, t1(readX), t1(readY))}},
    {{match(NUR_OP_DIV, o1, o2, o3).when(destIs<isFloat>)},
     {emit(NUR_OP_RCP, t1(makeHighpIfResultIs), o3),
      emit(NUR_OP_MUL, o1, o2, t1)}},
    // The division of signed integers that is made of other instructions later needs all 32 bits.
    // Unsigned ones of lower precision are divided as 16-bit numbers.
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(unless<chipHas<TZC_HW_INT32_DIV>>, destIs<hasComponent<NUR_TYPE_INT>>,
                unless<destIs<isHighp>>)},
     {emit(NUR_OP_DIV, o1(makeHighp), o2(makeHighp), o3(makeHighp))}},
};

constexpr TZC_PATTERN kMod[] = {
    // a - b * floor(a / b)
    {{match(NUR_OP_MOD, o1, o2, o3).when(destIs<isFloat>)},
     {emit(NUR_OP_DIV, t1(makeHighp), o2, o3),
      emit(NUR_OP_FLOOR, t1, t1),
      emit(NUR_OP_MAD, o1, o3(negate), t1, o2)},
     TZC_PATTERN_RESUME_AT_NEW},
    // As for a division, signed integers need all 32 bits, and unsigned ones may do with 16.
    {{match(NUR_OP_MOD, o1, o2, o3)
          .when(unless<chipHas<TZC_HW_INT32_DIV>>, destIs<hasComponent<NUR_TYPE_INT>>,
                unless<destIs<isHighp>>)},
     {emit(NUR_OP_MOD, o1(makeHighp), o2(makeHighp), o3(makeHighp))}},
};

// ---- integer division

// A division by a number is a product with its reciprocal, and any other one starts from a
// reciprocal of floats. On chips that divide 32-bit integers none of these fits.
constexpr TZC_PATTERN kIntegerDiv[] = {
    // a / -b = -(a / b)
    {{match(NUR_OP_DIV, o1, o2, o3).when(dividesIntByNumber, sourceIs<1, isNegative>)},
     {emit(NUR_OP_DIV, t1(makeHighp), o2, o3(setNegated)),
      emit(NUR_OP_NEG, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    // The shift rounds down, and the quotient of a negative number up.
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(dividesIntByNumber, sourceIs<1, isPositive, isPowerOfTwo>)},
     {emit(NUR_OP_ADD, t1(makeHighp), o2, _(setLessOne)),
      emit(NUR_OP_CSELECT, NUR_COND_LZ, t2(makeHighp), o2, t1, o2),
      emit(NUR_OP_RSHIFT, o1, t2, _(setLog2))}},
    // Here too the quotient of a negative number is one too small. The row that finds its sign reads
    // it as unsigned, where |a| would be a.
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(dividesIntByNumber, sourceIs<0, isUnmodified>,
                sourceIs<1, isPositive, needsNoShift>)},
     {emit(NUR_OP_RSHIFT, t1(highpUint), o2(asUint), kUint<31>),
      emit(NUR_OP_IMADHI0, o1, o2, _(setMultiplier<NUR_TYPE_INT, 31>), t1(asInt))}},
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
    // SIGN is no help: the chip has it for floats only. The rows from t3 to t12 are those of the
    // last pattern of this table, which explains them. They leave out `++r`: with a dividend of at
    // most 2^31 the quotient is still right or one too small.
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(unless<chipHas<TZC_HW_INT32_DIV>>, destIs<hasComponent<NUR_TYPE_INT>>)},
     {emit(NUR_OP_ABS, t1(makeHighp), o2),
      emit(NUR_OP_ABS, t2(makeHighp), o3),
      emit(NUR_OP_I2F, t3(highpFloat), t2(asUint)),
      emit(NUR_OP_ADD, t4(highpUint), t3(asUint), kUint<kScaleDown>),
      emit(NUR_OP_RCP, t5(highpFloat), t4(asFloat)),
      emit(NUR_OP_F2I, t6(highpUint), t5),
      emit(NUR_OP_SUB, t7(highpUint), kUint<0>, t2(asUint)),
      emit(NUR_OP_MUL, t8(highpUint), t7, t6),
      emit(NUR_OP_IMADHI0, t9(highpUint), t8, t6, t6),
      emit(NUR_OP_MULHI, t10(highpUint), t9, t1(asUint)),
      emit(NUR_OP_MAD, t11(highpUint), t10, t7, t1(asUint)),
      emit(NUR_OP_COMPARE, NUR_COND_GE, t12(highpUint), t11, t2(asUint)),
      emit(NUR_OP_SUB, t13(makeHighp), t10(asInt), t12(asInt)),
      emit(NUR_OP_NEG, t14(makeHighp), t13),
      emit(NUR_OP_XOR_BITWISE, t15(makeHighp), o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_LZ, t13, t15, t14, t13),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, t2, t13, kInt<0>)},
     TZC_PATTERN_SCALAR},
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(unless<chipHas<TZC_HW_INT32_DIV>>, destIs<hasComponent<NUR_TYPE_UINT>>,
                isShortDivision)},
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
    // In plain C, where r begins as t4, a float reciprocal that is at most 2^32 / b:
    //
    //     r += (2^32 - b * r) * r >> 32;      t7: one step of Newton's method
    //     if (b * r < 2^32 - b) ++r;          t10: one more still fits
    //     q = r * a >> 32;                    t11: right or one too small
    //     if (a - b * q >= b) ++q;            t14
    //
    // t5 is -b, which is 2^32 - b too. A comparison that holds gives -1. a / 0 gives a.
    {{match(NUR_OP_DIV, o1, o2, o3)
          .when(unless<chipHas<TZC_HW_INT32_DIV>>, destIs<hasComponent<NUR_TYPE_UINT>>)},
     {emit(NUR_OP_I2F, t1(highpFloat), o3(asUint)),
      emit(NUR_OP_ADD, t2(highpUint), t1(asUint), kUint<kScaleDown>),
      emit(NUR_OP_RCP, t3(highpFloat), t2(asFloat)),
      emit(NUR_OP_F2I, t4(highpUint), t3),
      emit(NUR_OP_SUB, t5(highpUint), kUint<0>, o3(asUint)),
      emit(NUR_OP_MUL, t6(highpUint), t5, t4),
      emit(NUR_OP_IMADHI0, t7(highpUint), t6, t4, t4),
      emit(NUR_OP_MUL, t8(highpUint), t7, o3(asUint)),
      emit(NUR_OP_COMPARE, NUR_COND_LT, t9(highpUint), t8, t5),
      emit(NUR_OP_SUB, t10(highpUint), t7, t9),
      emit(NUR_OP_MULHI, t11(highpUint), t10, o2(asUint)),
      emit(NUR_OP_MAD, t12(highpUint), t11, t5, o2(asUint)),
      emit(NUR_OP_COMPARE, NUR_COND_GE, t13(highpUint), t12, o3(asUint)),
      emit(NUR_OP_SUB, t14(highpUint), t11, t13),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, o3(asUint), t14, o2(asUint))},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kIntegerMod[] = {
    {{match(NUR_OP_MOD, o1, o2, o3)
          .when(unless<chipHas<TZC_HW_INT32_DIV>>, destIs<hasComponent<NUR_TYPE_UINT>>,
                isShortDivision)},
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

PatternList _tzcLOWER_GetM2LPatternsB(PatternContext*, NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_RCP:
        case NUR_OP_RSQ:
        case NUR_OP_SQRT:
        case NUR_OP_PRE_LOG2:
        case NUR_OP_EXP2:
        case NUR_OP_SINPI:
        case NUR_OP_COSPI:
        case NUR_OP_FIX:
            return kOneSourceByChannel;
        case NUR_OP_DIV:
            return kDivByChannel;
        case NUR_OP_MOD:
            return kModByChannel;
        default:
            return {};
    }
}

PatternList _tzcLOWER_GetM2LPatternsC(PatternContext*, NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_CONVERT:
            return kConvert;
        case NUR_OP_FIX:
            return kFix;
        case NUR_OP_PRE_LOG2:
        case NUR_OP_SINPI:
        case NUR_OP_COSPI:
            return kTwoFactors;
        case NUR_OP_DIV:
            return kDiv;
        case NUR_OP_MOD:
            return kMod;
        case NUR_OP_FLOOR:  // those that the patterns themselves have made
        case NUR_OP_CEIL:
            return arithmeticPatterns(inst->opcode);
        default:
            return {};
    }
}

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
#define TZC_NAMES_OF_SCALAR
#include "lower/patterns/established_names.h"
