// Branches whose arms only move a value, or end the fragment: one instruction does the same without
// a jump. JMPC goes to the label in its destination where the condition c holds of its two sources.
// So `x = c ? a : b` comes in two shapes:
//
//         JMPC.c  yes                     JMPC.c  yes
//         MOV     x, b                    JMP     no
//         JMP     end                 yes:
//     yes:                                MOV     x, a
//         MOV     x, a                    JMP     end
//     end:                            no:
//                                         MOV     x, b
//                                     end:
//
// Every label that goes with a branch has no other jump that leads to it.
//
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/comparisons.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

// ---- the rows of a branch

// Whether the jump leads past the next `count` instructions, to the one behind them.
template <uint32_t count>
bool jumpSkips(PatternContext*, NUR_Inst* jump) {
    const NUR_Inst* behind = jump->next;
    for (uint32_t i = 0; i < count && behind; ++i) behind = behind->next;
    return behind && behind == NUR_Inst_GetBranchTargetInst(jump);
}
template <uint32_t count>
constexpr MatchRow jumpOver(Slot target) {
    return match(NUR_OP_JMP, target).when(jumpSkips<count>);
}

// Of a label that a jump before it names.
bool isReachedByOneJump(PatternContext*, NUR_Inst* inst) {
    return !inst->dest->label->referrers->next;
}
constexpr MatchRow label(Slot name) {
    return match(NUR_OP_LABEL, name).when(isReachedByOneJump);
}

bool isUndefined(const NUR_Operand* operand) {
    return !isDefined(operand);
}
// One without a condition. A row that names no operands would take any sources behind an undefined
// destination, so they are asked for.
constexpr MatchRow kKill = match(NUR_OP_KILL).when(allSourcesAre<isUndefined>);

// ---- the condition

bool isNotFloat(const NUR_Operand* operand) {
    return !isFloat(operand);
}

// On the oldest chips, which lack this feature, the branches that ask for this stay.
constexpr auto comparesScalars = allOf<chipHas<TZC_HW_TORVE0>, allSourcesAre<isOneValue>>;
constexpr auto jumpsToKill = allOf<allSourcesAre<isFloat>, allSourcesAre<isOneValue>, jumpSkips<1>>;

// A KILL acts where any channel passes. Reversed, that is just where a jump is not taken, which
// asks for all channels. Only JMPC.ne asks for any, and so must compare a single one.
bool invertsToKill(PatternContext* context, NUR_Inst* jump) {
    return isReversible(context, jump) &&
           (jump->condition != NUR_COND_NE || allSourcesAre<isOneValue>(context, jump));
}

// ---- the moves

// A conditional move takes the place of the branch and the move. It has the type of the comparison,
// by which a modifier would mean something else, and writes one register.
bool isPlainMove(PatternContext*, NUR_Inst* move) {
    return typeInfo(move->dest).regCount == 1 && isUnmodified(move->dest) &&
           isUnmodified(move->src[0]);
}

// A mask is as wide as what was compared, and must cover the value that it selects.
bool isNoWiderThanCompared(PatternContext* context, NUR_Inst* inst) {
    const NUR_Operand* compared = context->matched->src[0];
    return componentBytes(inst->dest) <= componentBytes(compared) &&
           NUR_Operand_GetPrecision(inst->dest) <= NUR_Operand_GetPrecision(compared);
}

// In dual-16 mode, which only fragment shaders know, a selection would convert a value of another
// width by the type of what it compares. For the same reason mixesNoFloatWithInt().
bool keepsPrecision(PatternContext* context, NUR_Inst* inst) {
    return context->shader->kind != NUR_SHADER_FRAGMENT ||
           (NUR_Operand_GetPrecision(inst->dest) == NUR_Operand_GetPrecision(inst->src[0]) &&
            !isUniform(inst->src[0]));
}

bool mixesNoFloatWithInt(PatternContext* context, NUR_Inst* inst) {
    return !_tzcLOWER_IsFloatIntMixInFS(context, inst->dest, inst->src[0]);
}

// clang-format off
constexpr TZC_PATTERN kJump[] = {
    // ---- the jump skips what the condition does not want

    // if (!c) o4 = o5
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(chipHas<TZC_HW_EXTENDED_INSTS>, comparesScalars, jumpSkips<1>, isReversible),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, mixesNoFloatWithInt),
      label(o6)},
     {emit(NUR_OP_CMOV, kSame, o4(reverseCondition), o2, o3, o5)}},
    // o4 = c ? 0 : 1, and the other way round. SET gives the 1 of the type that it writes. Integers
    // that are compared outside kernels take the selections below.
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(allSourcesAre<isFloat>, allSourcesAre<isOneValue>, jumpSkips<2>, isReversible),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, destIs<isFloat>, sourceIs<0, isFloatValue<1.0f>>),
      jumpOver<2>(o6), label(o7),
      match(NUR_OP_MOV, o4, o8).when(sourceIs<0, isZero>),
      label(o9)},
     {emit(NUR_OP_SET, kSame, o4(reverseCondition), o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(allSourcesAre<isFloat>, allSourcesAre<isOneValue>, jumpSkips<2>),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, destIs<isFloat>, sourceIs<0, isZero>),
      jumpOver<2>(o6), label(o7),
      match(NUR_OP_MOV, o4, o8).when(sourceIs<0, isFloatValue<1.0f>>),
      label(o9)},
     {emit(NUR_OP_SET, kSame, o4, o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(inKernel, allSourcesAre<isIntOrBool>, allSourcesAre<isOneValue>, jumpSkips<2>,
                isReversible),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, sourceIs<0, isIntValue<1>>),
      jumpOver<2>(o6), label(o7),
      match(NUR_OP_MOV, o4, o8).when(sourceIs<0, isZero>),
      label(o9)},
     {emit(NUR_OP_CMP, kSame, o4(reverseCondition), o2, o3, kInt<1>)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(inKernel, allSourcesAre<isIntOrBool>, allSourcesAre<isOneValue>, jumpSkips<2>),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, sourceIs<0, isZero>),
      jumpOver<2>(o6), label(o7),
      match(NUR_OP_MOV, o4, o8).when(sourceIs<0, isIntValue<1>>),
      label(o9)},
     {emit(NUR_OP_CMP, kSame, o4, o2, o3, kInt<1>)}},
    // o4 = c ? o8 : o5. In a comparison with 0 the selection compares by itself. Else a mask comes
    // first, which is an int and not a bool where the legacy code generator takes the code.
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(comparesScalars, jumpSkips<2>, sourceIs<0, isZero>, comparesTwoValues,
                comparesAlike),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, suitsComparedSource<1>, keepsPrecision),
      jumpOver<2>(o6), label(o7),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove, keepsPrecision),
      label(o9)},
     {emit(NUR_OP_CSELECT, kSame, o4(inTurn<swapCondition, compareWithZero>), o3, o8, o5)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(comparesScalars, jumpSkips<2>, sourceIs<1, isZero>, comparesTwoValues,
                comparesAlike),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, suitsComparedSource<0>, keepsPrecision),
      jumpOver<2>(o6), label(o7),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove, keepsPrecision),
      label(o9)},
     {emit(NUR_OP_CSELECT, kSame, o4(compareWithZero), o2, o8, o5)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(comparesScalars, jumpSkips<2>, hasFullLinker),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, isNoWiderThanCompared),
      jumpOver<2>(o6), label(o7),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove),
      label(o9)},
     {emit(NUR_OP_COMPARE, kSame, t1(asBool), o2, o3).like(o2),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o4, t1, o8, o5)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(comparesScalars, jumpSkips<2>),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, isNoWiderThanCompared),
      jumpOver<2>(o6), label(o7),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove),
      label(o9)},
     {emit(NUR_OP_COMPARE, kSame, t1(asInt), o2, o3).like(o2),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o4, t1, o8, o5)}},
    // if (!c) discard. A comparison of integers keeps its jump.
    {{match(NUR_OP_JMPC, o1, o2, o3).when(allSourcesAre<isFloat>, jumpSkips<1>, invertsToKill),
      kKill, label(o4)},
     {emit(NUR_OP_KILL, kSame, _(reverseCondition), o2, o3)}},
    // ---- the jump leads to what the condition wants, and a second one past it

    // if (c) discard. A thread ends there, so whatever it would do next does not count.
    {{match(NUR_OP_JMPC, o1, o2, o3).when(jumpsToKill),
      jumpOver<2>(o4), label(o5),
      kKill, label(o6)},
     {emit(NUR_OP_KILL, kSame, _, o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(jumpsToKill),
      jumpOver<3>(o4), label(o5),
      kKill, match(NUR_OP_RET), label(o6)},
     {emit(NUR_OP_KILL, kSame, _, o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(jumpsToKill),
      jumpOver<3>(o4), label(o5),
      kKill, match(NUR_OP_JMP, o6), label(o7)},
     {emit(NUR_OP_KILL, kSame, _, o2, o3)}},
    // o6 = c ? 1 : 0
    {{match(NUR_OP_JMPC, o1, o2, o3).when(allSourcesAre<isOneValue>, jumpSkips<1>),
      jumpOver<3>(o4), label(o5),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, sourceIs<0, isFloatValue<1.0f>>),
      jumpOver<2>(o8), label(o9),
      match(NUR_OP_MOV, o6, o10).when(sourceIs<0, isFloatValue<0.0f>>),
      label(o11)},
     {emit(NUR_OP_CMP, kSame, o6, o2, o3, o7)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(allSourcesAre<isNotFloat>, allSourcesAre<isOneValue>, jumpSkips<1>),
      jumpOver<3>(o4), label(o5),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, sourceIs<0, isIntValue<1>>),
      jumpOver<2>(o8), label(o9),
      match(NUR_OP_MOV, o6, o10).when(sourceIs<0, isZero>),
      label(o11)},
     {emit(NUR_OP_CMP, kSame, o6, o2, o3, o7)}},
    // o6 = c ? o7 : o10
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(comparesScalars, jumpSkips<1>, sourceIs<1, isZero>, comparesTwoValues,
                comparesAlike),
      jumpOver<3>(o4), label(o5),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, suitsComparedSource<0>, keepsPrecision),
      jumpOver<2>(o8), label(o9),
      match(NUR_OP_MOV, o6, o10).when(isPlainMove, keepsPrecision),
      label(o11)},
     {emit(NUR_OP_CSELECT, kSame, o6(compareWithZero), o2, o7, o10)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(comparesScalars, jumpSkips<1>, hasFullLinker),
      jumpOver<3>(o4), label(o5),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, isNoWiderThanCompared),
      jumpOver<2>(o8), label(o9),
      match(NUR_OP_MOV, o6, o10).when(isPlainMove),
      label(o11)},
     {emit(NUR_OP_COMPARE, kSame, t1(asBool), o2, o3).like(o2),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o6, t1, o7, o10)}},
    // if (c) o6 = o7
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(chipHas<TZC_HW_EXTENDED_INSTS>, comparesScalars, jumpSkips<1>, comparesTwoValues),
      jumpOver<2>(o4), label(o5),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, mixesNoFloatWithInt),
      label(o8)},
     {emit(NUR_OP_CMOV, kSame, o6, o2, o3, o7)}},

    // ---- A jump over any other jump becomes one with the reversed condition. Where floats or
    // vectors are compared, that is left to a later pass, TZC_CFO.
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(allSourcesAre<isOneValue>, allSourcesAre<isNotFloat>, jumpSkips<1>, isReversible),
      match(NUR_OP_JMP, o4), label(o5)},
     {emit(NUR_OP_JMPC, kSame, o4(reverseCondition), o2, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
};
// clang-format on

}  // namespace

PatternList branchPatterns(uint32_t opcode) {
    return opcode == NUR_OP_JMPC ? kJump : PatternList();
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_BRANCHES
#include "lower/patterns/established_names.h"
