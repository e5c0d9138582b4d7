// COMPARE writes a mask, all bits or none, to each channel. Where code wants a bool, a CSELECT
// makes that of it, and the next instruction mostly uses the bool:
//
//     COMPARE.lt      p, a, b
//     CSELECT.selmsb  p, p, 1, 0
//     CSELECT.nz      d, p, 1.0, 0.0       becomes  COMPARE.lt  d, a, b
//
// The user can compare by itself, or read the mask. The first two stay for other readers.
//
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/comparisons.h"

namespace tzc {

using namespace notation;

namespace {

// ---- the two instructions that make a bool o1 of a comparison of o2 and o3

constexpr MatchRow kIsMadeBool = match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
                                     .when(sourceIs<1, isIntValue<1>>, sourceIs<2, isZero>);
constexpr ReplacementRow kCompare = emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
                         kMakeBool = emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5);

// ---- their users

// Whether the comparison has left the values alone that this instruction chooses from.
bool choosesOthers(PatternContext* context, NUR_Inst* inst) {
    return !shareRegister(context->matched->dest, inst->src[1]) &&
           !shareRegister(context->matched->dest, inst->src[2]);
}

constexpr auto comparesFloats = allSourcesAre<hasComponent<NUR_TYPE_FLOAT>>;
constexpr auto writesFloat = destIs<hasComponent<NUR_TYPE_FLOAT>>;
template <FloatBits ifTrue, FloatBits ifFalse>
constexpr auto choosesBetween =
    allOf<sourceIs<1, isFloatValue<ifTrue>>, sourceIs<2, isFloatValue<ifFalse>>>;

// clang-format off
constexpr TZC_PATTERN kComparison[] = {
    // Legacy shaders choose a value in two halves, each of which writes only where its condition
    // holds:
    //
    //     if (!o2) o1 = o3;  if (o2) o1 = o5        becomes  o1 = o2 ? o5 : o3
    //
    // Both of a pair with SELMSB have that condition, and the order tells them apart: the first
    // writes where it holds.
    {{match(NUR_OP_COMPARE, NUR_COND_NOT, o1, o2, o3).when(sourceIs<1, isDefined>),
      match(NUR_OP_COMPARE, NUR_COND_NZ, o1, o2, o5)},
     {emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, o2, o5, o3)}},
    {{match(NUR_OP_COMPARE, NUR_COND_SELMSB, o1, o2, o3).when(sourceIs<1, isDefined>),
      match(NUR_OP_COMPARE, NUR_COND_SELMSB, o1, o2, o5)},
     {emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o2, o3, o5)}},

    // What is not a number differs from all.
    {{match(NUR_OP_COMPARE, NUR_COND_NE_UQ, o1, o2, o3)},
     {emit(NUR_OP_COMPARE, NUR_COND_NE, o1, o2, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
    // A condition that also holds when o2 or o3 is not a number, which NAN asks: the destination
    // gets its mask where any of the three holds. The feature only tells chips apart here: those
    // that have it get the same rows on the way to the machine level.
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(isUnordered, unless<chipHas<TZC_HW_KEEP_JMP_OVER_JMP>>)},
     {emit(NUR_OP_COMPARE, NUR_COND_NAN, t1(asBool), o2),
      emit(NUR_OP_COMPARE, NUR_COND_NAN, t2(asBool), o3),
      emit(NUR_OP_COMPARE, kSame, t3(asBool), o2(dropUnordered), o3),
      emit(NUR_OP_OR_BITWISE, t4(asBool), t1, t2),
      emit(NUR_OP_OR_BITWISE, t5(asBool), t3, t4),
      emit(NUR_OP_COMPARE, NUR_COND_NZ, o1, t5)}},

    // if (bool) jump; a jump has no unordered conditions
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(allSourcesAre<isOneValue>, destIs<isBool>, keepsFirstSources, unless<isUnordered>),
      kIsMadeBool,
      match(NUR_OP_JMPC, NUR_COND_NE, o6, o1, o7).when(sourceIs<1, isZero>, readsOnlyFirstResult)},
     {kCompare, kMakeBool,
      emit(NUR_OP_JMPC, kSame, o6, o2, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
    // bool ? 1.0 : 0.0, which is what COMPARE writes to a float, and bool ? 0.0 : 1.0
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(comparesFloats, destIs<isBool>, keepsFirstSources),
      kIsMadeBool,
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(writesFloat, choosesBetween<1.0f, 0.0f>, canRecomputeFirst)},
     {kCompare, kMakeBool,
      emit(NUR_OP_COMPARE, kSame, o6, o2, o3)}},
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(comparesFloats, destIs<isBool>, keepsFirstSources, isReversible),
      kIsMadeBool,
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(writesFloat, choosesBetween<0.0f, 1.0f>, canRecomputeFirst)},
     {kCompare, kMakeBool,
      emit(NUR_OP_COMPARE, kSame, o6(reverseCondition), o2, o3)}},
    // bool ? a : b after a comparison with 0
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(hasFullLinker, destIs<isBool>, keepsFirstSources, sourceIs<1, isZero>,
                comparesTwoValues, comparesAlike),
      kIsMadeBool,
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(suitsComparedSource<0>, canRecomputeFirst, choosesOthers)},
     {kCompare, kMakeBool,
      emit(NUR_OP_CSELECT, kSame, o6(compareWithZero), o2, o7, o8)}},
    // and after any other: it reads the mask, before that is made a bool.
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(hasFullLinker, destIs<isBool>),
      kIsMadeBool,
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(keepsFirstResult, readsOnlyFirstResult, choosesOthers)},
     {kCompare,
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o6, o1, o7, o8),
      kMakeBool}},
    // Whether all of the bools are true. In a kernel ALL asks integers for their top bits, which
    // a 1 lacks.
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(destIs<isIntOrBool>, unless<inKernel>),
      kIsMadeBool,
      match(NUR_OP_ALL, o6, o1).when(readsOnlyFirstResult, keepsFirstResult)},
     {kCompare,
      emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o6, o1, o4, o5),
      kMakeBool},
     TZC_PATTERN_RESUME_AT_NEW},
};
// clang-format on

}  // namespace

PatternList comparisonPatterns(uint32_t opcode) {
    return opcode == NUR_OP_COMPARE ? kComparison : PatternList();
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_COMPARISONS
#include "lower/patterns/established_names.h"
