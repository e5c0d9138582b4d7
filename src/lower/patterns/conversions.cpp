// Conversions between a float and an integer. The chip does these between 32-bit numbers only, and
// rounds to the nearest or toward 0. docs/lowering.md explains the words of the tables.
#include "lower/patterns/conversions.h"

namespace tzc {

using namespace notation;

namespace {

constexpr auto isPackedHalfBesideInt =
    anyOf<allOf<destIs<isPacked, isHalf>, unless<sourceIs<0, isFloat>>>,
          allOf<sourceIs<0, isPacked, isHalf>, unless<destIs<isFloat>>>>;
constexpr auto isHalfBesideInt = anyOf<allOf<destIs<isHalf>, unless<sourceIs<0, isFloat>>>,
                                       allOf<sourceIs<0, isHalf>, unless<destIs<isFloat>>>>;

constexpr auto isFloatToInt =
    allOf<destIs<isIntOrBool>, sourceIs<0, isFloat>, unless<destIs<isInt64>>>;
constexpr auto isSaturatedFloatToInt = allOf<isFloatToInt, destIs<isSaturating>>;

// What the packed destination will hold, rounded and saturated, but one component to a channel.
void typeAsPackedComponents(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    const NUR_Operand* packed = context->matched->dest;
    typeAsStep(context, inst->dest, componentOf(packed));
    inst->dest->rounding = packed->rounding;
    inst->dest->modifier = packed->modifier;
}

void widenSmallInt(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (isSmallInt(operand) && !isPacked(operand) && extendsSmallInts(context, inst)) {
        _tzcLOWER_SetComponentType(operand, wordOf(operand));
    }
}

// clang-format off
constexpr TZC_PATTERN kFloatAndInt[] = {
    // ---- first to a 32-bit float or integer, one component to a channel

    {{match(NUR_OP_CONVERT, o1, o2).when(isPackedHalfBesideInt)},
     {emit(NUR_OP_CONVERT, t1(typeAsFloats), o2),
      emit(NUR_OP_CONVERT, o1, t1(spreadComponents))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(isHalfBesideInt)},
     {emit(NUR_OP_CONVERT, t1(typeAsFloats), o2),
      emit(NUR_OP_CONVERT, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(destIs<isPacked>, isFloatToInt)},
     {emit(NUR_OP_CONVERT, t1(typeAsPackedComponents), o2),
      emit(NUR_OP_CONVERT, o1(dropModifiers), t1(asInt))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_CONVERT, o1, o2).when(sourceIs<0, isPacked, isSmallInt>)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1(spreadComponents))},
     TZC_PATTERN_RESUME_AT_NEW},

    // ---- from a float to an integer: clamp, round up or down, convert

    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isSaturatedFloatToInt, destIs<isRounded<NUR_ROUND_RTP>>)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(setUpperBound), o2(typeDestLikeThis), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(setLowerBound), t1(typeDestLikeThis), _, t1),
      emit(NUR_OP_CEIL, t3, t2(typeDestLikeThis)),
      emit(NUR_OP_CONVERT, o1(inTurn<widenSmallInt, dropModifiers>), t3)}},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isSaturatedFloatToInt, destIs<isRounded<NUR_ROUND_RTN>>)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(setUpperBound), o2(typeDestLikeThis), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(setLowerBound), t1(typeDestLikeThis), _, t1),
      emit(NUR_OP_FLOOR, t3, t2(typeDestLikeThis)),
      emit(NUR_OP_CONVERT, o1(inTurn<widenSmallInt, dropModifiers>), t3)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToInt, destIs<isRounded<NUR_ROUND_RTP>>)},
     {emit(NUR_OP_CEIL, t1, o2(typeDestLikeThis)),
      emit(NUR_OP_CONVERT, o1(inTurn<widenSmallInt, dropModifiers>), t1)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToInt, destIs<isRounded<NUR_ROUND_RTN>>)},
     {emit(NUR_OP_FLOOR, t1, o2(typeDestLikeThis)),
      emit(NUR_OP_CONVERT, o1(inTurn<widenSmallInt, dropModifiers>), t1)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isSaturatedFloatToInt)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1(setUpperBound), o2(typeDestLikeThis), _, o2),
      emit(NUR_OP_SELECT, NUR_COND_LT, t2(setLowerBound), t1(typeDestLikeThis), _, t1),
      emit(NUR_OP_CONVERT, o1(inTurn<widenSmallInt, clearSaturation>), t2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isFloatToInt)},
     {emit(NUR_OP_CONVERT, o1(widenSmallInt), o2)}},

    // ---- from an integer to a float: a small integer is made a word first

    {{match(NUR_OP_CONVERT, o1, o2)
          .when(sourceIs<0, isSmallInt>, destIs<isFloat>, extendsSmallInts)},
     {emit(NUR_OP_CONVERT, t1(typeAsSourceWords), o2),
      emit(NUR_OP_CONVERT, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
};
// clang-format on

}  // namespace

PatternList conversionPatterns(const NUR_Inst* convert) {
    const bool toFloat = isFloat(convert->dest), fromFloat = isFloat(convert->src[0]);
    return toFloat && fromFloat   ? floatConversions()
           : toFloat || fromFloat ? PatternList(kFloatAndInt)
                                  : integerConversions();
}

PatternList floatIntConversions() {
    return kFloatAndInt;
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_CONVERSIONS
#include "lower/patterns/established_names.h"
