// Set A on the way to the machine level: operations for which the chip needs several instructions.
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"

namespace tzc {

using namespace notation;

namespace {

// clang-format off
// A condition that also holds when o2 or o3 is not a number, which NAN asks: the destination gets
// its mask where any of the three holds.
constexpr TZC_PATTERN kUnorderedCompare[] = {
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(isUnordered)},
     {emit(NUR_OP_COMPARE, NUR_COND_NAN, t1(asBool), o2),
      emit(NUR_OP_COMPARE, NUR_COND_NAN, t2(asBool), o3),
      emit(NUR_OP_COMPARE, kSame, t3(asBool), o2(dropUnordered), o3),
      emit(NUR_OP_OR_BITWISE, t4(asBool), t1, t2),
      emit(NUR_OP_OR_BITWISE, t5(asBool), t3, t4),
      emit(NUR_OP_COMPARE, NUR_COND_NZ, o1, t5)}},
};

// In dual-16 mode, which only fragment shaders know, a conditional move would give a value another
// width by the type of what it compares. Whether a fragment shader will run in that mode is not
// known yet, so none of them gets one that mixes floats and integers.
bool needsTwoStepsToMove(PatternContext* context, NUR_Inst* inst) {
    return !lowering(context).hasExtendedInsts ||
           _tzcLOWER_IsFloatIntMixInFS(context, inst->dest, inst->src[0]);
}

constexpr TZC_PATTERN kConditionalMove[] = {
    // What the destination keeps is not saturated.
    {{match(NUR_OP_CMOV, o1, o2, o3, o4)
          .when(needsTwoStepsToMove, destIs<isFloat, isSaturated>)},
     {emit(NUR_OP_COMPARE, kSame, t1(asInt), o2, o3),
      emit(NUR_OP_SAT, t2, o4),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1(dropModifiers), t1, t2, o1)}},
    {{match(NUR_OP_CMOV, o1, o2, o3, o4).when(needsTwoStepsToMove)},
     {emit(NUR_OP_COMPARE, kSame, t1(asInt), o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, t1, o4, o1)}},
};

// ---- NORM: a / |a|, where a is what the written channels read
//
//     squares = dot(a, a);  inverse = 1 / sqrt(squares);  result = a * inverse
//
// Chips with dual-16 mode have NORM_DP and NORM_MUL for it, in which infinity times 0 is 0, so that
// a vector of length 0 stays one. In that mode the product must not change the precision as well: a
// MOV behind it does that.

bool changesPrecision(PatternContext*, NUR_Inst* inst) {
    return isHighp(inst->dest) != isHighp(inst->src[0]);
}

// Stands at the destination: writes x alone, and reads the first value alone.
void onXAlone(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    inst->dest->typeId = componentOf(inst->dest);
    inst->dest->swizzle = NUR_ENABLE_X;
    pickX(context, inst, inst->src[0]);
}

// Stands at the source. What the matched instruction reads for its written channels comes from x
// on, and so does the result.
void gatherFromX(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const NUR_Operand* matched = context->matched->dest;
    operand->swizzle =
        NUR_Swizzle_Compose(operand->swizzle, NUR_Enable_2_Swizzle(matched->swizzle));
    inst->dest->swizzle = leadingChannels(enabledCount(matched));
    inst->dest->typeId = vectorType(componentOf(matched), enabledCount(matched));
}

constexpr Slot squares = t1, inverse = t2, unit = t3;
constexpr ReplacementRow kInvertRoot = emit(NUR_OP_RSQ, inverse(onXAlone), squares);

constexpr TZC_PATTERN kNormalize[] = {
    // Of a single number it is the sign.
    {{match(NUR_OP_NORM, o1, o2).when(writesChannels<1>, chipHas<TZC_HW_FLOOR_CEIL_SIGN>)},
     {emit(NUR_OP_SIGN, o1, o2)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesChannels<1>)},
     {emit(NUR_OP_SELECT, NUR_COND_GZ, t1, o2, kFloat<1.0f>, o2),
      emit(NUR_OP_SELECT, NUR_COND_LZ, o1, o2, kFloat<-1.0f>, t1)}},
    {{match(NUR_OP_NORM, o1, o2)
          .when(writesOnly<NUR_ENABLE_XY>, chipHas<TZC_HW_DUAL16>, changesPrecision)},
     {emit(NUR_OP_NORM_DP2, squares(writeX), o2), kInvertRoot,
      emit(NUR_OP_NORM_MUL, unit, o2, inverse),
      emit(NUR_OP_MOV, o1, unit)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XY>, chipHas<TZC_HW_DUAL16>)},
     {emit(NUR_OP_NORM_DP2, squares(writeX), o2), kInvertRoot,
      emit(NUR_OP_NORM_MUL, o1, o2, inverse)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XY>)},
     {emit(NUR_OP_DP2, squares(writeX), o2, o2), kInvertRoot,
      emit(NUR_OP_MUL, o1, o2, inverse)}},
    {{match(NUR_OP_NORM, o1, o2)
          .when(writesOnly<NUR_ENABLE_XYZ>, chipHas<TZC_HW_DUAL16>, changesPrecision)},
     {emit(NUR_OP_NORM_DP3, squares(writeX), o2), kInvertRoot,
      emit(NUR_OP_NORM_MUL, unit, o2, inverse),
      emit(NUR_OP_MOV, o1, unit)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XYZ>, chipHas<TZC_HW_DUAL16>)},
     {emit(NUR_OP_NORM_DP3, squares(writeX), o2), kInvertRoot,
      emit(NUR_OP_NORM_MUL, o1, o2, inverse)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XYZ>)},
     {emit(NUR_OP_DP3, squares(writeX), o2, o2), kInvertRoot,
      emit(NUR_OP_MUL, o1, o2, inverse)}},
    {{match(NUR_OP_NORM, o1, o2)
          .when(writesOnly<NUR_ENABLE_XYZW>, chipHas<TZC_HW_DUAL16>, changesPrecision)},
     {emit(NUR_OP_NORM_DP4, squares(writeX), o2), kInvertRoot,
      emit(NUR_OP_NORM_MUL, unit, o2, inverse),
      emit(NUR_OP_MOV, o1, unit)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XYZW>, chipHas<TZC_HW_DUAL16>)},
     {emit(NUR_OP_NORM_DP4, squares(writeX), o2), kInvertRoot,
      emit(NUR_OP_NORM_MUL, o1, o2, inverse)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XYZW>)},
     {emit(NUR_OP_DP4, squares(writeX), o2, o2), kInvertRoot,
      emit(NUR_OP_MUL, o1, o2, inverse)}},
    // The chip's dot products begin at x, and so must any other result at first.
    {{match(NUR_OP_NORM, o1, o2)},
     {emit(NUR_OP_NORM, t1, o2(gatherFromX)),
      emit(NUR_OP_MOV, o1, t1(spreadOverDest))},
     TZC_PATTERN_RESUME_AT_NEW},
};

// Of two integers, the narrower counts in full, as in C. The chip would compare both in the width of
// one of them, and -1 with 3 as 65535.
void compareInFull(PatternContext* context, NUR_Inst*, NUR_Operand* first) {
    const NUR_Operand* second = context->matched->src[1];
    const auto isNarrow = [](const NUR_Operand* operand) {
        return (isInt8(operand) || isInt16(operand)) && !isPacked(operand);
    };
    if (!isNarrow(first) || !(isNarrow(second) || isInt32(second)) ||
        componentBytes(first) == componentBytes(second))
        return;
    const uint32_t component = isInt32(second) ? componentOf(second) : uint32_t{NUR_TYPE_INT};
    first->typeId = vectorType(component, typeInfo(first).componentCount);
}

// kMax and kMin: SELECT passes a denormal number on. In a kernel the sum with 0 makes it 0.
constexpr TZC_PATTERN kMax[] = {
    {{match(NUR_OP_MAX, o1, o2, o3)
          .whenAny(unless<inKernel>, destIs<isIntOrBool>)},
     {emit(NUR_OP_SELECT, NUR_COND_LT, o1, o2(compareInFull), o3, o2)}},
    {{match(NUR_OP_MAX, o1, o2, o3)},
     {emit(NUR_OP_SELECT, NUR_COND_LT, t1, o2(compareInFull), o3, o2),
      emit(NUR_OP_ADD, o1, t1, kFloat<0.0f>)}},
};

constexpr TZC_PATTERN kMin[] = {
    {{match(NUR_OP_MIN, o1, o2, o3)
          .whenAny(unless<inKernel>, destIs<isIntOrBool>)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, o1, o2(compareInFull), o3, o2)}},
    {{match(NUR_OP_MIN, o1, o2, o3)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1, o2(compareInFull), o3, o2),
      emit(NUR_OP_ADD, o1, t1, kFloat<0.0f>)}},
};

// Some chips compute with 16-bit integers in two channels at a time: IMADLO0 in x and y, IMADLO1 in
// z and w.
constexpr TZC_PATTERN kMad[] = {
    {{match(NUR_OP_MAD, o1, o2, o3, o4)
          .when(destIs<isIntOrBool>, destIs<isInt16>,
                unless<chipHas<TZC_HW_EXTENDED_INSTS>>)},
     {emit(NUR_OP_IMADLO0, o1, o2, o3, o4),
      emit(NUR_OP_IMADLO1, o1, o2, o3, o4)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_MAD, o1, o2, o3, o4).when(destIs<isIntOrBool>)},
     {emit(NUR_OP_IMADLO0, o1, o2, o3, o4)}},
};
// clang-format on

}  // namespace

PatternList _tzcLOWER_GetL2MPatternsA(PatternContext*, NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_COMPARE:
            return kUnorderedCompare;
        case NUR_OP_CMOV:
            return kConditionalMove;
        case NUR_OP_NORM:
            return kNormalize;
        case NUR_OP_MAX:
            return kMax;
        case NUR_OP_MIN:
            return kMin;
        case NUR_OP_MAD:
            return kMad;
        default:
            return imageAccessPatterns(inst->opcode);
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_MACHINE_SEQUENCES
#include "lower/patterns/established_names.h"
