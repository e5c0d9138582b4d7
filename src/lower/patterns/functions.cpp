// Roots, logarithms, powers and trigonometry. docs/lowering.md explains the words of the tables.
//
// SINPI and COSPI count their angle in half turns on chips with TZC_HW_DIV_TRIG_PI, and in quarter
// turns on the others that have them.
#include "lower/patterns/common.h"

namespace tzc {

using namespace notation;

namespace {

constexpr float kHalfPi = 1.5707964f, kTwoOverPi = 0.63661975f, kOneOverPi = 0.31830987f,
                kOneOverTwoPi = 0.15915494f;
// 1 / pi less the float above, and the angle from which on this difference matters.
constexpr float kMissingOfOneOverPi = 1.2841276e-08f, kLargeAngle = 361.28317f;

void setLeastForLog2(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const bool knowsInfinity = lowering(context).hasExtendedInsts;
    (knowsInfinity ? setFloat<0.0f> : setFloat<0x1p-126f>)(context, inst, operand);
}

// clang-format off
constexpr TZC_PATTERN kLog2[] = {
    // In a kernel, the logarithm of a negative number is not a number. Elsewhere it is that of 0,
    // or on older chips, which know no infinity, of the smallest normal float.
    {{match(NUR_OP_LOG2, o1, o2).when(inKernel)},
     {emit(NUR_OP_PRE_LOG2, o1, o2)}},
    {{match(NUR_OP_LOG2, o1, o2)},
     {emit(NUR_OP_SELECT, NUR_COND_GZ, t1, o2, o2, _(setLeastForLog2)),
      emit(NUR_OP_PRE_LOG2, o1, t1)}},
};

// 2 to the power of b * log2 |a|, or a few products
constexpr TZC_PATTERN kPow[] = {
    {{match(NUR_OP_POW, o1, o2, o3).when(sourceIs<1, isFloatValue<2.0f>>)},
     {emit(NUR_OP_MUL, o1, o2, o2)}},
    {{match(NUR_OP_POW, o1, o2, o3).when(sourceIs<1, isFloatValue<3.0f>>)},
     {emit(NUR_OP_ABS, t1, o2),
      emit(NUR_OP_MUL, t2, o2, o2),
      emit(NUR_OP_MUL, o1, t2, t1)}},
    {{match(NUR_OP_POW, o1, o2, o3).when(sourceIs<1, isFloatValue<4.0f>>)},
     {emit(NUR_OP_MUL, t1, o2, o2),
      emit(NUR_OP_MUL, o1, t1, t1)}},
    {{match(NUR_OP_POW, o1, o2, o3).when(sourceIs<1, isFloatValue<5.0f>>)},
     {emit(NUR_OP_ABS, t1, o2),
      emit(NUR_OP_MUL, t2, o2, o2),
      emit(NUR_OP_MUL, t3, t2, t2),
      emit(NUR_OP_MUL, o1, t3, t1)}},
    {{match(NUR_OP_POW, o1, o2, o3)},
     {emit(NUR_OP_ABS, t1, o2),
      emit(NUR_OP_PRE_LOG2, t2, t1),
      emit(NUR_OP_MUL, t3, t2, o3),
      emit(NUR_OP_EXP2, o1, t3)}},
};

// The reciprocal of a root is one instruction, RSQ. The root stays unless it is overwritten:
//
//     x = sqrt x;  x = 1 / x     becomes    x = rsq x
//     x = sqrt x;  y = 1 / x                y = rsq x;   x = sqrt x
//     x = sqrt a;  y = 1 / x                x = sqrt a;  y = rsq a
//
// There are two rows for each, as 1 / x may be a DIV or an RCP.
constexpr TZC_PATTERN kSqrt[] = {
    {{match(NUR_OP_SQRT, o1, o1).when(chipHas<TZC_HW_SQRT_SIN_COS>),
      match(NUR_OP_DIV, o1, o3, o1).when(sourceIs<0, isFloatValue<1.0f>>)},
     {emit(NUR_OP_RSQ, o1, o1)}},
    {{match(NUR_OP_SQRT, o1, o1).when(chipHas<TZC_HW_SQRT_SIN_COS>),
      match(NUR_OP_DIV, o2, o3, o1)
          .when(sourceIs<0, isFloatValue<1.0f>>, canRecomputeFirst, keepsFirstResult)},
     {emit(NUR_OP_RSQ, o2, o1),
      emit(NUR_OP_SQRT, o1, o1)}},
    {{match(NUR_OP_SQRT, o1, o2).when(chipHas<TZC_HW_SQRT_SIN_COS>, keepsFirstSources),
      match(NUR_OP_DIV, o3, o4, o1).when(sourceIs<0, isFloatValue<1.0f>>, canRecomputeFirst)},
     {emit(NUR_OP_SQRT, o1, o2),
      emit(NUR_OP_RSQ, o3, o2)}},
    {{match(NUR_OP_SQRT, o1, o1).when(chipHas<TZC_HW_SQRT_SIN_COS>),
      match(NUR_OP_RCP, o1, o1)},
     {emit(NUR_OP_RSQ, o1, o1)}},
    {{match(NUR_OP_SQRT, o1, o1).when(chipHas<TZC_HW_SQRT_SIN_COS>),
      match(NUR_OP_RCP, o2, o1).when(canRecomputeFirst, keepsFirstResult)},
     {emit(NUR_OP_RSQ, o2, o1),
      emit(NUR_OP_SQRT, o1, o1)}},
    {{match(NUR_OP_SQRT, o1, o2).when(chipHas<TZC_HW_SQRT_SIN_COS>, keepsFirstSources),
      match(NUR_OP_RCP, o3, o1).when(canRecomputeFirst)},
     {emit(NUR_OP_SQRT, o1, o2),
      emit(NUR_OP_RSQ, o3, o2)}},
    {{match(NUR_OP_SQRT, o1, o2).when(chipHas<TZC_HW_SQRT_SIN_COS>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_SQRT, o1, o2)},
     {emit(NUR_OP_RSQ, t1, o2),
      emit(NUR_OP_RCP, o1, t1)}},
};

// The angle o2 in half turns, for applications that take the sine of large ones:
//
//     if (|o2| < kLargeAngle) {
//         halfTurns = o2 / pi;
//     } else {
//         turns = o2 / (2 * pi);
//         halfTurns = 2 * sign(turns) * frac(|turns|) + lost;
//     }
//
// A large product has few bits for its fraction. `lost` is what these lack: MULLO gives what the
// product has lost when it was rounded toward 0, and kMissingOfOneOverPi what its factor lacks.
constexpr Slot lost = t1, turns = t2, direction = t3, distance = t4, fraction = t5, rest = t6,
               halfTurns = t7;
#define FIND_HALF_TURNS                                                                           \
    emit(NUR_OP_JMPC, NUR_COND_LT, _, o2(addAbsModifier), kFloat<kLargeAngle>),                   \
    emit(NUR_OP_MULLO, lost(makeHighp), o2, kFloat<kOneOverPi>),                                  \
    emit(NUR_OP_MAD, lost, o2, kFloat<kMissingOfOneOverPi>, lost),                                \
    emit(NUR_OP_MUL, turns(inTurn<makeHighp, setRounding<NUR_ROUND_RTZ>>), o2,                    \
         kFloat<kOneOverTwoPi>),                                                                  \
    emit(NUR_OP_SIGN, direction, turns),                                                          \
    emit(NUR_OP_ABS, distance, turns),                                                            \
    emit(NUR_OP_FRAC, fraction, distance),                                                        \
    emit(NUR_OP_MUL, rest, fraction, direction),                                                  \
    emit(NUR_OP_MAD, halfTurns, rest, kFloat<2.0f>, lost),                                        \
    emit(NUR_OP_JMP),                                                                             \
    emit(NUR_OP_LABEL, _(linkJumpsBack<10>)), /* from the JMPC */                                 \
    emit(NUR_OP_MUL, halfTurns, o2, kFloat<kOneOverPi>),                                          \
    emit(NUR_OP_LABEL, _(linkJumpsBack<3>)) /* from the JMP */

// Without an instruction for it, the angle is brought into one turn around 0, where
// sin t = t * P(t * t).
constexpr TZC_PATTERN kSin[] = {
    {{match(NUR_OP_SIN, o1, o2).when(chipHas<TZC_HW_DIV_TRIG_PI>, needsPreciseAngles)},
     {FIND_HALF_TURNS,
      emit(NUR_OP_SINPI, o1, halfTurns)}},
    {{match(NUR_OP_SIN, o1, o2).when(chipHas<TZC_HW_DIV_TRIG_PI>)},
     {emit(NUR_OP_MUL, t1(precisionLikeSource0), o2, kFloat<kOneOverPi>),
      emit(NUR_OP_SINPI, o1, t1)}},
    {{match(NUR_OP_SIN, o1, o2).when(chipHas<TZC_HW_SQRT_SIN_COS>)},
     {emit(NUR_OP_MUL, t1(precisionLikeSource0), o2, kFloat<kTwoOverPi>),
      emit(NUR_OP_SINPI, o1, t1)}},
    {{match(NUR_OP_SIN, o1, o2)},
     {emit(NUR_OP_MAD, t1, o2, kFloat<kOneOverTwoPi>, kFloat<0.5f>),
      emit(NUR_OP_FRAC, t2, t1),
      emit(NUR_OP_MAD, t3, t2, kFloat<4 * kHalfPi>, kFloat<-2 * kHalfPi>),
      emit(NUR_OP_MUL, t4, t3, t3),
      emit(NUR_OP_MAD, t5, t4, kFloat<2.1478734e-06f>, kFloat<-0.00019265003f>),
      emit(NUR_OP_MAD, t6, t4, t5, kFloat<0.0083089853f>),
      emit(NUR_OP_MAD, t7, t4, t6, kFloat<-0.16662438f>),
      emit(NUR_OP_MAD, t8, t4, t7, kFloat<0.99997938f>),
      emit(NUR_OP_MUL, o1, t8, t3)}},
};

constexpr TZC_PATTERN kCos[] = {
    {{match(NUR_OP_COS, o1, o2).when(chipHas<TZC_HW_DIV_TRIG_PI>, needsPreciseAngles)},
     {FIND_HALF_TURNS,
      emit(NUR_OP_COSPI, o1, halfTurns)}},
    {{match(NUR_OP_COS, o1, o2).when(chipHas<TZC_HW_DIV_TRIG_PI>)},
     {emit(NUR_OP_MUL, t1(precisionLikeSource0), o2, kFloat<kOneOverPi>),
      emit(NUR_OP_COSPI, o1, t1)}},
    {{match(NUR_OP_COS, o1, o2).when(chipHas<TZC_HW_SQRT_SIN_COS>)},
     {emit(NUR_OP_MUL, t1(precisionLikeSource0), o2, kFloat<kTwoOverPi>),
      emit(NUR_OP_COSPI, o1, t1)}},
    {{match(NUR_OP_COS, o1, o2)},
     {emit(NUR_OP_ADD, t1(precisionLikeSource0), o2, kFloat<kHalfPi>),
      emit(NUR_OP_SIN, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
};

constexpr TZC_PATTERN kTan[] = {
    {{match(NUR_OP_TAN, o1, o2).when(chipHas<TZC_HW_DIV_TRIG_PI>, needsPreciseAngles)},
     {FIND_HALF_TURNS,
      emit(NUR_OP_SINPI, t8, halfTurns),
      emit(NUR_OP_COSPI, t9, halfTurns),
      emit(NUR_OP_DIV, o1, t8, t9)}},
    {{match(NUR_OP_TAN, o1, o2).when(chipHas<TZC_HW_DIV_TRIG_PI>)},
     {emit(NUR_OP_MUL, t1(precisionLikeSource0), o2, kFloat<kOneOverPi>),
      emit(NUR_OP_SINPI, t2, t1),
      emit(NUR_OP_COSPI, t3, t1),
      emit(NUR_OP_DIV, o1, t2, t3)}},
    {{match(NUR_OP_TAN, o1, o2).when(chipHas<TZC_HW_SQRT_SIN_COS>)},
     {emit(NUR_OP_MUL, t1(precisionLikeSource0), o2, kFloat<kTwoOverPi>),
      emit(NUR_OP_COSPI, t2, t1),
      emit(NUR_OP_SINPI, t3, t1),
      emit(NUR_OP_RCP, t4, t2),
      emit(NUR_OP_MUL, o1, t3, t4)}},
    {{match(NUR_OP_TAN, o1, o2)},
     {emit(NUR_OP_COS, t1, o2),
      emit(NUR_OP_SIN, t2, o2),
      emit(NUR_OP_RCP, t3, t1),
      emit(NUR_OP_MUL, o1, t2, t3)},
     TZC_PATTERN_RESUME_AT_NEW},
};

// Chips without the feature have no form for it.
constexpr TZC_PATTERN kTanPi[] = {
    {{match(NUR_OP_TANPI, o1, o2).when(chipHas<TZC_HW_DIV_TRIG_PI>)},
     {emit(NUR_OP_SINPI, t1, o2),
      emit(NUR_OP_COSPI, t2, o2),
      emit(NUR_OP_DIV, o1, t1, t2)}},
};

// The series r * P(r * r) is good up to 0.5. Above, asin a = pi / 2 - 2 * asin sqrt((1 - a) / 2).
constexpr TZC_PATTERN kAsin[] = {
    {{match(NUR_OP_ASIN, o1, o2)},
     {emit(NUR_OP_ABS, t1, o2),
      emit(NUR_OP_SET, NUR_COND_GT, t2, t1, kFloat<0.5f>),
      emit(NUR_OP_MAD, t3, t1, kFloat<-0.5f>, kFloat<0.5f>),
      emit(NUR_OP_RSQ, t4, t3),
      emit(NUR_OP_RCP, t5, t4),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t6, t2, t5, t1),
      emit(NUR_OP_MUL, t7, t6, t6),
      emit(NUR_OP_MAD, t8, t7, kFloat<0.030381944f>, kFloat<0.044642858f>),
      emit(NUR_OP_MAD, t8, t7, t8, kFloat<0.075f>),
      emit(NUR_OP_MAD, t8, t7, t8, kFloat<0.16666667f>),
      emit(NUR_OP_MAD, t8, t7, t8, kFloat<1.0f>),
      emit(NUR_OP_MUL, t9, t6, t8),
      emit(NUR_OP_MAD, t10, t9, kFloat<-2.0f>, kFloat<kHalfPi>),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t11, t2, t10, t9),
      emit(NUR_OP_NEG, t12, t11),
      emit(NUR_OP_CSELECT, NUR_COND_LZ, o1, o2, t12, t11)}},
};

constexpr TZC_PATTERN kAcos[] = {
    {{match(NUR_OP_ACOS, o1, o2)},
     {emit(NUR_OP_ASIN, t1, o2),
      emit(NUR_OP_SUB, o1, kFloat<kHalfPi>, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
};

// t1 is true where |x| is greater than 1. There the result is pi / 2 - |atan(1 / x)|, and for a
// negative x the same with a minus, t5. Only a negative x is less than t5, which tells the two
// apart.
constexpr TZC_PATTERN kAtan[] = {
    {{match(NUR_OP_ATAN, o1, o2)},
     {emit(NUR_OP_ABS, t1, o2),
      emit(NUR_OP_SET, NUR_COND_GT, t1, t1, kFloat<1.0f>),
      emit(NUR_OP_RCP, t2, o2),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t2, t1, t2, o2),
      emit(NUR_OP_MUL, t3, t2, t2),
      emit(NUR_OP_MAD, t7, t3, kFloat<0.02306028f>, kFloat<-0.0904506f>),
      emit(NUR_OP_MAD, t7, t3, t7, kFloat<0.18449098f>),
      emit(NUR_OP_MAD, t7, t3, t7, kFloat<-0.33168527f>),
      emit(NUR_OP_MAD, t7, t3, t7, kFloat<1.0f>),
      emit(NUR_OP_MUL, t7, t2, t7),
      emit(NUR_OP_ABS, t4, t7),
      emit(NUR_OP_SUB, t2, kFloat<kHalfPi>, t4),
      emit(NUR_OP_NEG, t5, t2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2, o2, t5, t2),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, t1, t2, t7)}},
};
// clang-format on

}  // namespace

PatternList functionPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_LOG2:
            return kLog2;
        case NUR_OP_POW:
            return kPow;
        case NUR_OP_SQRT:
            return kSqrt;
        case NUR_OP_SIN:
            return kSin;
        case NUR_OP_COS:
            return kCos;
        case NUR_OP_TAN:
            return kTan;
        case NUR_OP_TANPI:
            return kTanPi;
        case NUR_OP_ASIN:
            return kAsin;
        case NUR_OP_ACOS:
            return kAcos;
        case NUR_OP_ATAN:
            return kAtan;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_FUNCTIONS
#include "lower/patterns/established_names.h"
