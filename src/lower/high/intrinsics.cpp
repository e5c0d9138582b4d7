// The built-in functions that are a few instructions. All others are linked from the library, and
// so are calls that fit no row. A call is an INTRINSIC with the function as o2 and the list of
// arguments as o3, of which a0, a1 and a2 are the first. docs/lowering.md explains the words of the
// tables.
#include "lower/high/callbacks.h"
#include "lower/high/patterns.h"

namespace tzc {
namespace {

using namespace notation;

// ---- callbacks

// The types of rectangle textures carry the flag of arrays, but have no layers.
bool isRectangle(const NUR_Operand* sampler) {
    return sampler->typeId >= NUR_TYPE_SAMPLER_2D_RECT &&
           sampler->typeId <= NUR_TYPE_SAMPLER_2D_RECT_SHADOW;
}
constexpr auto isCube = hasTypeFlag<NUR_BUILTIN_SAMPLER_CUBE | NUR_BUILTIN_IMAGE_CUBE>;
constexpr auto isLayered = hasTypeFlag<NUR_BUILTIN_SAMPLER_ARRAY>;

// Cubes are left to a function of the library.
bool chipQueriesLod(PatternContext* context, NUR_Inst* call) {
    return tzcHW_HasFeature(requestOf(context).systemContext->hwConfig, TZC_HW_LODQ) &&
           !argumentIs<0, isCube>(context, call);
}

// The destination takes its type and channels.
void takeCoordinate(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    takeArgument<1>(context, inst, operand);
    copyShape(operand, inst->dest);
}

void takeModifiers(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (argumentOf(context->matched, 2)) return takeArgument<2>(context, inst, operand);
    const NUR_Operand none = {.kind = NUR_OPND_UNDEF};
    NUR_Operand_Copy(operand, &none);
}

bool enablesW(const NUR_Operand* dest) {
    return dest->swizzle & NUR_ENABLE_W;
}

// MAX and MIN compare by the sign of their first source: both are to have that of the value.
void signLikeValue(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = NUR_TypeId_ConvertIntegerType(context->shader, operand->typeId,
                                                    !isSigned(argumentOf(context->matched, 0)));
}

// A product adds up the components from x on, wherever the call writes its result.
void gatherFromX(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t written = context->matched->dest->swizzle, count = channelCount(written);
    if (typeInfo(operand).componentCount == 1 || written == leadingChannels(count)) return;
    operand->swizzle = NUR_Swizzle_Compose(operand->swizzle, NUR_Enable_2_Swizzle(written));
    operand->typeId = vectorType(componentOf(operand), count);
}

void readWhole(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = operand->symbol->typeId;
    operand->swizzle = NUR_Swizzle_GenSwizzleByComponentCount(typeInfo(operand).componentCount);
}

// The layer follows the coordinates within it: three of a cube, else two.
void onLayer(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t channel =
        isCube(argumentOf(context->matched, 0)) ? NUR_CHANNEL_W : NUR_CHANNEL_Z;
    operand->swizzle = operand->isDest ? 1u << channel : channel * NUR_SWIZZLE_YYYY;
    operand->typeId = NUR_TYPE_FLOAT;
}

// clang-format off
// ---- patterns

constexpr MatchRow kCall = match(NUR_OP_INTRINSIC, o1, o2, o3);
constexpr Slot a0 = o3(takeArgument<0>), a1 = o3(takeArgument<1>), a2 = o3(takeArgument<2>);
constexpr Slot kZero = kFloat<0.0f>, kHalf = kFloat<0.5f>,
               kOne = kFloat<1.0f>, kTwo = kFloat<2.0f>,
               kThree = kFloat<3.0f>, kLog2E = _(setBits<NUR_TYPE_FLOAT, 0x3fb8aa3b>),
               kLn2 = _(setBits<NUR_TYPE_FLOAT, 0x3f317218>), kTiny = kFloat<0x1p-126f>;

#define UNARY(opcode) {{{kCall}, {emit(opcode, o1, a0)}}}
#define BINARY(opcode) {{{kCall}, {emit(opcode, o1, a0, a1)}}}
constexpr TZC_PATTERN kAbs[] = UNARY(NUR_OP_ABS);
constexpr TZC_PATTERN kSign[] = UNARY(NUR_OP_SIGN);
constexpr TZC_PATTERN kFloor[] = UNARY(NUR_OP_FLOOR);
constexpr TZC_PATTERN kCeil[] = UNARY(NUR_OP_CEIL);
constexpr TZC_PATTERN kFract[] = UNARY(NUR_OP_FRAC);
constexpr TZC_PATTERN kExp2[] = UNARY(NUR_OP_EXP2);
constexpr TZC_PATTERN kLog2[] = UNARY(NUR_OP_LOG2);
constexpr TZC_PATTERN kSqrt[] = UNARY(NUR_OP_SQRT);
constexpr TZC_PATTERN kInverseSqrt[] = UNARY(NUR_OP_RSQ);
constexpr TZC_PATTERN kFindLsb[] = UNARY(NUR_OP_BITFIND_LSB);
constexpr TZC_PATTERN kFindMsb[] = UNARY(NUR_OP_BITFIND_MSB);
constexpr TZC_PATTERN kSin[] = UNARY(NUR_OP_SIN);
constexpr TZC_PATTERN kCos[] = UNARY(NUR_OP_COS);
constexpr TZC_PATTERN kTan[] = UNARY(NUR_OP_TAN);
constexpr TZC_PATTERN kAtan[] = UNARY(NUR_OP_ATAN);
constexpr TZC_PATTERN kNormalize[] = UNARY(NUR_OP_NORM);
constexpr TZC_PATTERN kMin[] = BINARY(NUR_OP_MIN);
constexpr TZC_PATTERN kMax[] = BINARY(NUR_OP_MAX);
constexpr TZC_PATTERN kPow[] = BINARY(NUR_OP_POW);
constexpr TZC_PATTERN kStep[] = BINARY(NUR_OP_STEP);
#undef UNARY
#undef BINARY

// OpenCL has it of vectors of four too, and then w is 0.
constexpr TZC_PATTERN kCross[] = {
    {{kCall.when(destIs<hasType<NUR_TYPE_FLOAT_X4>, enablesW>)},
     {emit(NUR_OP_CROSS, t1(setType<NUR_TYPE_FLOAT_X3>),
           o3(inTurn<takeArgument<0>, setType<NUR_TYPE_FLOAT_X3>>),
           o3(inTurn<takeArgument<1>, setType<NUR_TYPE_FLOAT_X3>>)),
      emit(NUR_OP_MOV, o1, t1),
      emit(NUR_OP_MOV, o1(writeFloatTo<NUR_ENABLE_W>), kZero)}},
    {{kCall}, {emit(NUR_OP_CROSS, o1, a0, a1)}}};
constexpr TZC_PATTERN kClamp[] = {{{kCall},
    {emit(NUR_OP_MAX, t1(signLikeValue), a0, a1),
     emit(NUR_OP_MIN, o1, t1, a2)}}};
// A boolean chooses a1 where it is true.
constexpr TZC_PATTERN kMix[] = {
    {{kCall.when(argumentIs<2, isBool>)},
     {emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, a2, a1, a0)}},
    {{kCall},
     {emit(NUR_OP_SUB, t1, a1, a0),
      emit(NUR_OP_MUL, t2, t1, a2),
      emit(NUR_OP_ADD, o1, a0, t2)}}};
// Away from 0, so the sign is taken off first and put back. The sum is cut, or the greatest float
// below 0.5 would become 1.
constexpr TZC_PATTERN kRound[] = {{{kCall},
    {emit(NUR_OP_SIGN, t1, a0),
     emit(NUR_OP_ABS, t2, a0),
     emit(NUR_OP_ADD, t2(setRounding<NUR_ROUND_RTZ>), t2, kHalf),
     emit(NUR_OP_FLOOR, t2, t2),
     emit(NUR_OP_MUL, o1, t1, t2)}}};
constexpr TZC_PATTERN kTrunc[] = {{{kCall},
    {emit(NUR_OP_SIGN, t1, a0),
     emit(NUR_OP_ABS, t2, a0),
     emit(NUR_OP_FLOOR, t2, t2),
     emit(NUR_OP_MUL, o1, t1, t2)}}};
constexpr TZC_PATTERN kExp[] = {{{kCall},
    {emit(NUR_OP_MUL, t1, a0, kLog2E),
     emit(NUR_OP_EXP2, o1, t1)}}};
constexpr TZC_PATTERN kLog[] = {{{kCall},
    {emit(NUR_OP_LOG2, t1, a0),
     emit(NUR_OP_MUL, o1, t1, kLn2)}}};
// t * t * (3 - 2 * t), where t is how far a2 lies from a0 to a1, between 0 and 1
constexpr TZC_PATTERN kSmoothstep[] = {{{kCall},
    {emit(NUR_OP_SUB, t1, a2, a0),
     emit(NUR_OP_SUB, t2, a1, a0),
     emit(NUR_OP_DIV, t3, t1, t2),
     emit(NUR_OP_SAT, t4, t3),
     emit(NUR_OP_MUL, t5, t4, t4),
     emit(NUR_OP_MUL, t6, t4, kTwo),  // which the difference takes in
     emit(NUR_OP_SUB, t7, kThree, t6),
     emit(NUR_OP_MUL, o1, t5, t7)}}};
constexpr uint32_t kPiOver180 = 0x3c8efa35, k180OverPi = 0x42652ee0;
constexpr TZC_PATTERN kRadians[] = {{{kCall}, {emit(NUR_OP_MUL, o1, a0, _(setBits<NUR_TYPE_FLOAT, kPiOver180>))}}};
constexpr TZC_PATTERN kDegrees[] = {{{kCall}, {emit(NUR_OP_MUL, o1, a0, _(setBits<NUR_TYPE_FLOAT, k180OverPi>))}}};

// (e^x -+ e^-x) / 2
#define HYPERBOLIC(opcode) {{{kCall},      \
    {emit(NUR_OP_MUL, t1, a0, kLog2E),     \
     emit(NUR_OP_EXP2, t2, t1),            \
     emit(NUR_OP_SUB, t3, kZero, a0),      \
     emit(NUR_OP_MUL, t4, t3, kLog2E),     \
     emit(NUR_OP_EXP2, t5, t4),            \
     emit(opcode, t6, t2, t5),             \
     emit(NUR_OP_DIV, o1, t6, kTwo)}}}
constexpr TZC_PATTERN kSinh[] = HYPERBOLIC(NUR_OP_SUB);
constexpr TZC_PATTERN kCosh[] = HYPERBOLIC(NUR_OP_ADD);
#undef HYPERBOLIC
// 1 - 2 / (e^2x + 1), which stays finite where sinh and cosh do not. The factor is 2 * log2 e.
constexpr TZC_PATTERN kTanh[] = {{{kCall},
    {emit(NUR_OP_MUL, t1, a0, kFloat<2.88539008f>),
     emit(NUR_OP_EXP2, t2, t1),
     emit(NUR_OP_ADD, t3, t2, kOne),
     emit(NUR_OP_DIV, t4, kTwo, t3),
     emit(NUR_OP_SUB, o1, kOne, t4)}}};
// sign x * ln(|x| + sqrt(x^2 + 1)): with a negative x in place of |x| the sum would lose its
// digits.
constexpr TZC_PATTERN kAsinh[] = {{{kCall},
    {emit(NUR_OP_ABS, t1, a0),
     emit(NUR_OP_MUL, t2, t1, t1),
     emit(NUR_OP_ADD, t3, t2, kOne),
     emit(NUR_OP_SQRT, t4, t3),
     emit(NUR_OP_ADD, t5, t1, t4),
     emit(NUR_OP_LOG2, t6, t5),
     emit(NUR_OP_MUL, t7, t6, kLn2),
     emit(NUR_OP_SIGN, t8, a0),
     emit(NUR_OP_MUL, o1, t7, t8)}}};
// ln(x + sqrt((x + 1) * (x - 1)))
constexpr TZC_PATTERN kAcosh[] = {{{kCall},
    {emit(NUR_OP_ADD, t1, a0, kOne),
     emit(NUR_OP_SUB, t2, a0, kOne),
     emit(NUR_OP_MUL, t3, t1, t2),
     emit(NUR_OP_SQRT, t4, t3),
     emit(NUR_OP_ADD, t5, a0, t4),
     emit(NUR_OP_LOG2, t6, t5),
     emit(NUR_OP_MUL, o1, t6, kLn2)}}};
// (ln(1 + x) - ln(1 - x)) / 2. The least normal float stands in for 0, which has no logarithm.
constexpr TZC_PATTERN kAtanh[] = {{{kCall},
    {emit(NUR_OP_ADD, t1, kOne, a0),
     emit(NUR_OP_SUB, t2, kOne, a0),
     emit(NUR_OP_MAX, t3, t1, kTiny),
     emit(NUR_OP_LOG2, t4, t3),
     emit(NUR_OP_MUL, t5, t4, kLn2),
     emit(NUR_OP_MAX, t6, t2, kTiny),
     emit(NUR_OP_LOG2, t7, t6),
     emit(NUR_OP_MUL, t8, t7, kLn2),
     emit(NUR_OP_SUB, t9, t5, t8),
     emit(NUR_OP_DIV, o1, t9, kTwo)}}};

// LENGTH has a pattern of its own in this set, so the search goes back to it.
constexpr TZC_PATTERN kLength[] = {{{kCall}, {emit(NUR_OP_LENGTH, o1, a0)}, TZC_PATTERN_RESUME_BEFORE}};
constexpr TZC_PATTERN kDistance[] = {{{kCall},
    {emit(NUR_OP_SUB, t1(shapeLikeSource<1>), a0, a1),
     emit(NUR_OP_LENGTH, o1, t1)},
    TZC_PATTERN_RESUME_BEFORE | TZC_PATTERN_UNTYPED_TEMPS}};
constexpr Slot allOfA0 = o3(inTurn<takeArgument<0>, gatherFromX>),
               allOfA1 = o3(inTurn<takeArgument<1>, gatherFromX>),
               allOfA2 = o3(inTurn<takeArgument<2>, gatherFromX>);
// a0 where the dot product of a2 and a1 is less than 0, else -a0
constexpr TZC_PATTERN kFaceForward[] = {{{kCall},
    {emit(NUR_OP_DOT, t1, allOfA2, allOfA1),
     emit(NUR_OP_CSELECT, NUR_COND_LT, t1, t1, kZero, kOne),
     emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, t1, o3(inTurn<takeArgument<0>, negate>), a0)}}};
// With t1 the dot product of the normal a1 and the direction a0, and t3 = 1 - a2^2 * (1 - t1^2):
// a2 * a0 - (a2 * t1 + sqrt t3) * a1, or 0 where t3 is less than 0 and the light is thrown back.
constexpr TZC_PATTERN kRefract[] = {{{kCall},
    {emit(NUR_OP_DOT, t1, allOfA1, allOfA0),
     emit(NUR_OP_MAD, t2, t1(negate), t1, kOne),
     emit(NUR_OP_MUL, t3, a2, a2),
     emit(NUR_OP_MAD, t3, t3(negate), t2, kOne),
     emit(NUR_OP_MOV, t2, kZero),
     emit(NUR_OP_JMPC, NUR_COND_LT, _, t3, kZero),
     emit(NUR_OP_SQRT, t2, t3),
     emit(NUR_OP_MAD, t2, a2, t1, t2),
     emit(NUR_OP_MUL, t1, a2, a0),
     emit(NUR_OP_MAD, t2, t2(negate), a1, t1),
     emit(NUR_OP_LABEL, kSame, _(linkJumpsBack<5>)),
     emit(NUR_OP_MOV, o1, t2)}}};

constexpr TZC_PATTERN kSelect[] = {{{kCall},
    {emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, a0, a1, a2)}}};
// Each bit from a1 where a2 has a 1, else from a0. Only the move can saturate the result.
constexpr TZC_PATTERN kBitSelect[] = {{{kCall},
    {emit(NUR_OP_NOT_BITWISE, t1, a2),
     emit(NUR_OP_AND_BITWISE, t2, a0, t1),
     emit(NUR_OP_AND_BITWISE, t3, a1, a2),
     emit(NUR_OP_OR_BITWISE, t4, t2, t3),
     emit(NUR_OP_MOV, o1, t4)}}};
// The product is kept in range before a2 is added, and the sum again. The condition says nothing:
// the machine form of MADSAT has none.
constexpr TZC_PATTERN kMadSat[] = {{{kCall},
    {emit(NUR_OP_MADSAT, NUR_COND_NZ, o1, a0, a1, a2)}}};

// LODQ takes a bias last. It gives the level that is read, as an integer in x, and the computed one
// in y, as a float.
constexpr TZC_PATTERN kQueryLod[] = {{{kCall.when(chipQueriesLod)},
    {emit(NUR_OP_LODQ, o1, a0, a1, kFloat<0.0f>),
     emit(NUR_OP_CONVERT, o1(writeFloatTo<NUR_ENABLE_X>), o1(readIntX))}}};
// GET_SAMPLER_LS gives the levels in x, and the samples in y. Its second source is the element of
// an array of textures: the first.
constexpr TZC_PATTERN kQueryLevels[] = {{{kCall},
    {emit(NUR_OP_GET_SAMPLER_LS, t1(writeAllOfVec4), a0, kFloat<0.0f>),
     emit(NUR_OP_MOV, o1, t1(readX))}}};
constexpr TZC_PATTERN kQuerySamples[] = {{{kCall},
    {emit(NUR_OP_GET_SAMPLER_LS, t1(writeAllOfVec4), a0, kFloat<0.0f>),
     emit(NUR_OP_MOV, o1, t1(readY))}}};

// The layer of an array is the nearest whole number from 0 on; a line is the row y = 0 of a plane.
// So where a1 is the coordinate:
//
//     an array of lines    t1 = (a1.x, 0, max(floor(a1.y + 0.5), 0))
//     any other array      t1 = a1, but with max(floor(layer + 0.5), 0) as its layer
constexpr Slot kModifiers = o3(takeModifiers);
constexpr Slot kLineModifiers = o3(inTurn<takeModifiers, flattenGradients>);
#define LINE_AND_LAYER                                                                             \
    emit(NUR_OP_MOV, t1(writeFloatTo<NUR_ENABLE_X>), o3(inTurn<takeArgument<1>, pickX>)),          \
    emit(NUR_OP_MOV, t1(writeFloatTo<NUR_ENABLE_Y>), kZero),                                       \
    emit(NUR_OP_ADD, t1(writeFloatTo<NUR_ENABLE_Z>), o3(inTurn<takeArgument<1>, pickY>), kHalf),   \
    emit(NUR_OP_FLOOR, t1(writeFloatTo<NUR_ENABLE_Z>), t1(inTurn<readZ, setType<NUR_TYPE_FLOAT>>)),\
    emit(NUR_OP_MAX, t1(writeFloatTo<NUR_ENABLE_Z>), t1(inTurn<readZ, setType<NUR_TYPE_FLOAT>>),   \
         kZero)
#define SAMPLE_OTHER_ARRAYS(opcode)                                    \
    {{kCall.when(argumentIs<0, isRectangle>, argumentIs<1, isFloat>)}, \
     {emit(opcode, o1, a0, a1, kModifiers)}},                          \
    {{kCall.when(argumentIs<0, isLayered>, argumentIs<1, isFloat>)},   \
     {emit(NUR_OP_MOV, t1, o3(takeCoordinate)),                        \
      emit(NUR_OP_ADD, t1(onLayer), t1(onLayer), kHalf),               \
      emit(NUR_OP_FLOOR, t1(onLayer), t1(onLayer)),                    \
      emit(NUR_OP_MAX, t1(onLayer), t1(onLayer), kZero),               \
      emit(opcode, o1, a0, t1(readWhole), kModifiers)},                \
     TZC_PATTERN_UNTYPED_TEMPS}

constexpr TZC_PATTERN kTexld[] = {
    {{kCall.when(argumentIs<0, isLayered, hasTypeFlag<NUR_BUILTIN_SAMPLER_1D>>, argumentIs<1, isFloat>)},
     {LINE_AND_LAYER,
      emit(NUR_OP_TEXLD, o1, a0, t1(readLeading<3>), kLineModifiers)},
     TZC_PATTERN_UNTYPED_TEMPS},
    SAMPLE_OTHER_ARRAYS(NUR_OP_TEXLD),
};
constexpr TZC_PATTERN kTexldPcf[] = {
    {{kCall.when(argumentIs<0, isLayered, hasTypeFlag<NUR_BUILTIN_SAMPLER_1D>>, argumentIs<1, isFloat>)},
     {LINE_AND_LAYER,
      emit(NUR_OP_MOV, t1(writeFloatTo<NUR_ENABLE_W>), o3(inTurn<takeArgument<1>, pickZ>)),
      emit(NUR_OP_TEXLDPCF, o1, a0, t1(readLeading<4>), kLineModifiers)},
     TZC_PATTERN_UNTYPED_TEMPS},
    SAMPLE_OTHER_ARRAYS(NUR_OP_TEXLDPCF),
};
#undef LINE_AND_LAYER
#undef SAMPLE_OTHER_ARRAYS

}  // namespace

PatternList intrinsicPatterns(uint32_t kind) {
    switch (kind) {
        case NUR_INTRIN_CLAMP:                return kClamp;
        case NUR_INTRIN_MIN:                  return kMin;
        case NUR_INTRIN_MAX:                  return kMax;
        case NUR_INTRIN_ABS:                  return kAbs;
        case NUR_INTRIN_SIGN:                 return kSign;
        case NUR_INTRIN_FLOOR:                return kFloor;
        case NUR_INTRIN_CEIL:                 return kCeil;
        case NUR_INTRIN_FRACT:                return kFract;
        case NUR_INTRIN_MIX:                  return kMix;
        case NUR_INTRIN_ROUND:                return kRound;
        case NUR_INTRIN_TRUNC:                return kTrunc;
        case NUR_INTRIN_POW:                  return kPow;
        case NUR_INTRIN_EXP:                  return kExp;
        case NUR_INTRIN_EXP2:                 return kExp2;
        case NUR_INTRIN_LOG:                  return kLog;
        case NUR_INTRIN_LOG2:                 return kLog2;
        case NUR_INTRIN_SQRT:                 return kSqrt;
        case NUR_INTRIN_INVERSESQRT:          return kInverseSqrt;
        case NUR_INTRIN_STEP:                 return kStep;
        case NUR_INTRIN_SMOOTHSTEP:           return kSmoothstep;
        case NUR_INTRIN_FINDLSB:              return kFindLsb;
        case NUR_INTRIN_FINDMSB:              return kFindMsb;
        case NUR_INTRIN_RADIANS:              return kRadians;
        case NUR_INTRIN_DEGREES:              return kDegrees;
        case NUR_INTRIN_SIN:                  return kSin;
        case NUR_INTRIN_COS:                  return kCos;
        case NUR_INTRIN_TAN:                  return kTan;
        case NUR_INTRIN_ATAN:                 return kAtan;
        case NUR_INTRIN_SINH:                 return kSinh;
        case NUR_INTRIN_COSH:                 return kCosh;
        case NUR_INTRIN_TANH:                 return kTanh;
        case NUR_INTRIN_ASINH:                return kAsinh;
        case NUR_INTRIN_ACOSH:                return kAcosh;
        case NUR_INTRIN_ATANH:                return kAtanh;
        case NUR_INTRIN_CROSS:                return kCross;
        case NUR_INTRIN_LENGTH:               return kLength;
        case NUR_INTRIN_DISTANCE:             return kDistance;
        case NUR_INTRIN_NORMALIZE:            return kNormalize;
        case NUR_INTRIN_FACEFORWARD:          return kFaceForward;
        case NUR_INTRIN_REFRACT:              return kRefract;
        case NUR_INTRIN_SELECT:               return kSelect;
        case NUR_INTRIN_BITSELECT:            return kBitSelect;
        case NUR_INTRIN_MADSAT:               return kMadSat;
        case NUR_INTRIN_IMAGE_QUERY_LOD:      return kQueryLod;
        case NUR_INTRIN_IMAGE_QUERY_LEVELS:   return kQueryLevels;
        case NUR_INTRIN_IMAGE_QUERY_SAMPLES:  return kQuerySamples;
        case NUR_INTRIN_TEXLD:                return kTexld;
        case NUR_INTRIN_TEXLDPCF:             return kTexldPcf;
        default:                              return {};
    }
}
// clang-format on

bool isLoweredFunction(const NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_INTRINSIC) return false;
    const PatternList patterns = intrinsicPatterns(inst->src[0]->intrinsic);
    return !patterns.empty() && !patterns.back().match.begin()->predicates[0];
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_INTRINSICS
#include "lower/patterns/established_names.h"
