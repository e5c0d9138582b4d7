// Comparisons, and branches whose arms only move a value: one instruction does the same without a
// jump. Every label that goes with a branch has no other jump that leads to it.
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"
#include "nur/code/conditions.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

// ---- the shape of a branch

// Whether the jump leads past the next `count` instructions, to the one behind them.
template <uint32_t count>
bool jumpSkips(PatternContext*, NUR_Inst* jump) {
    const NUR_Inst* behind = jump->next;
    for (uint32_t i = 0; i < count && behind; ++i) behind = behind->next;
    return behind && behind == NUR_Inst_GetBranchTargetInst(jump);
}

// Of a label that a jump before it names.
bool isReachedByOneJump(PatternContext*, NUR_Inst* inst) {
    return !inst->dest->label->referrers->next;
}

// In OpenCL an order of floats is not: when one of them is no number, its opposite fails as well.
bool isReversible(PatternContext*, NUR_Inst* inst) {
    return isConditionReversible(inst);
}
// Whether the condition is greater, less, equal or their opposites.
bool comparesTwoValues(PatternContext*, NUR_Inst* inst) {
    return NUR_ConditionOp_IsTwoOperandCompare(inst->condition);
}

// ---- its operands

bool isOneValue(const NUR_Operand* source) {
    const uint32_t kind = typeInfo(source).kind;
    return (kind == NUR_TYPEKIND_SCALAR || kind == NUR_TYPEKIND_VECTOR) && isReplicated(source);
}
bool isNotFloat(const NUR_Operand* operand) {
    return !isFloat(operand);
}
bool isUndefined(const NUR_Operand* operand) {
    return !isDefined(operand);
}
// Of a KILL. Its row names no operands, and behind an undefined destination would take any sources.
constexpr auto isUnconditional = allSourcesAre<isUndefined>;

// A KILL acts where any channel passes. Reversed, that is just where a jump is not taken, which
// asks for all channels. Only JMPC.ne asks for any, and so must compare a single one.
bool invertsToKill(PatternContext* context, NUR_Inst* jump) {
    return isReversible(context, jump) &&
           (jump->condition != NUR_COND_NE || allSourcesAre<isOneValue>(context, jump));
}

// A conditional move takes the place of the branch and the move. It has the type of the comparison,
// by which a modifier would mean something else, and writes one register.
bool isPlainMove(PatternContext*, NUR_Inst* move) {
    return typeInfo(move->dest).regCount == 1 && isUnmodified(move->dest) &&
           isUnmodified(move->src[0]);
}

// A selection has the type of the value that it compares. As an integer it moves any bits, as a
// float only floats of that width.
bool suitsSource(const NUR_Inst* inst, const NUR_Operand* operand, uint32_t index) {
    const NUR_Operand* compared = inst->src[index];
    return isIntOrBool(compared) ||
           (isFloat(operand) && componentBytes(operand) == componentBytes(compared));
}
// Whether the destination suits this source of the first instruction.
template <uint32_t index>
bool suitsComparedSource(PatternContext* context, NUR_Inst* inst) {
    return suitsSource(context->matched, inst->dest, index);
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

// Whether the comparison has left the values alone that this instruction chooses from.
bool choosesOthers(PatternContext* context, NUR_Inst* inst) {
    return !shareRegister(context->matched->dest, inst->src[1]) &&
           !shareRegister(context->matched->dest, inst->src[2]);
}

// ---- conditions

void compareWithZero(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    inst->condition = NUR_ConditionOp_ToCompareWithZero(inst->condition);
}
void swapCondition(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    inst->condition = NUR_ConditionOp_SwapOperands(inst->condition);
}

// Whether a comparison with 0 means the same when the 0 is left out: beside an int, a uint is
// compared as a signed number, and alone as an unsigned one.
bool comparesAlike(PatternContext*, NUR_Inst* inst) {
    return isSigned(inst->src[0]) == isSigned(inst->src[1]);
}

constexpr auto isScalarJump = allOf<chipHas<TZC_HW_TORVE0>, allSourcesAre<isOneValue>>;
constexpr auto jumpsToKill = allOf<allSourcesAre<isFloat>, allSourcesAre<isOneValue>, jumpSkips<1>>;

// clang-format off
constexpr TZC_PATTERN kCompare[] = {
    // Legacy shaders choose between two values by two comparisons, whose second source is written:
    // one writes where the condition does not hold, the other where it does. Both of a pair with
    // SELMSB have that condition, and the order tells them apart: the first writes where it holds.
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
    // COMPARE gives a mask, and the CSELECT behind it makes that a bool of 1 or 0. An instruction
    // that reads the bool can compare by itself, or read the mask. Here, if (bool) jump;
    // a jump has no unordered conditions.
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(allSourcesAre<isOneValue>, destIs<isBool>, keepsFirstSources, unless<isUnordered>),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(sourceIs<1, isIntValue<1>>, sourceIs<2, isZero>),
      match(NUR_OP_JMPC, NUR_COND_NE, o6, o1, o7).when(sourceIs<1, isZero>, readsOnlyFirstResult)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5),
      emit(NUR_OP_JMPC, kSame, o6, o2, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
    // bool ? 1.0 : 0.0, which is what COMPARE writes to a float
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(allSourcesAre<hasComponent<NUR_TYPE_FLOAT>>, destIs<isBool>, keepsFirstSources),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(sourceIs<1, isIntValue<1>>, sourceIs<2, isZero>),
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(destIs<hasComponent<NUR_TYPE_FLOAT>>, sourceIs<1, isFloatValue<1.0f>>, sourceIs<2, isFloatValue<0.0f>>,
                canRecomputeFirst)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5),
      emit(NUR_OP_COMPARE, kSame, o6, o2, o3)}},
    // and bool ? 0.0 : 1.0
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(allSourcesAre<hasComponent<NUR_TYPE_FLOAT>>, destIs<isBool>, keepsFirstSources, isReversible),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(sourceIs<1, isIntValue<1>>, sourceIs<2, isZero>),
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(destIs<hasComponent<NUR_TYPE_FLOAT>>, sourceIs<1, isFloatValue<0.0f>>, sourceIs<2, isFloatValue<1.0f>>,
                canRecomputeFirst)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5),
      emit(NUR_OP_COMPARE, kSame, o6(reverseCondition), o2, o3)}},
    // bool ? a : b after a comparison with 0
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(hasFullLinker, destIs<isBool>, keepsFirstSources, sourceIs<1, isZero>,
                comparesTwoValues, comparesAlike),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(sourceIs<1, isIntValue<1>>, sourceIs<2, isZero>),
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(suitsComparedSource<0>, canRecomputeFirst, choosesOthers)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5),
      emit(NUR_OP_CSELECT, kSame, o6(compareWithZero), o2, o7, o8)}},
    // and after any other: it reads the mask, before that is made a bool.
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(hasFullLinker, destIs<isBool>),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(sourceIs<1, isIntValue<1>>, sourceIs<2, isZero>),
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(keepsFirstResult, readsOnlyFirstResult, choosesOthers)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o6, o1, o7, o8),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)}},
    // Whether all of the bools are true. In a kernel ALL asks for top bits, which a bool of 1
    // lacks.
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(destIs<isIntOrBool>, unless<inKernel>),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(sourceIs<1, isIntValue<1>>, sourceIs<2, isZero>),
      match(NUR_OP_ALL, o6, o1).when(readsOnlyFirstResult, keepsFirstResult)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o6, o1, o4, o5),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)},
     TZC_PATTERN_RESUME_AT_NEW},
};

// JMPC goes to the label in its destination where the condition holds of its two sources.
constexpr TZC_PATTERN kJump[] = {
    // if (c) x = y. The jump skips the move, so the condition is reversed.
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(chipHas<TZC_HW_EXTENDED_INSTS>, isScalarJump, jumpSkips<1>, isReversible),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, mixesNoFloatWithInt),
      match(NUR_OP_LABEL, o6).when(isReachedByOneJump)},
     {emit(NUR_OP_CMOV, kSame, o4(reverseCondition), o2, o3, o5)}},
    // x = c ? 1 : 0, and the other way round. SET gives the 1 of the type that it writes. Integers
    // that are compared outside kernels take the selections below.
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(allSourcesAre<isFloat>, allSourcesAre<isOneValue>, jumpSkips<2>, isReversible),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, destIs<isFloat>, sourceIs<0, isFloatValue<1.0f>>),
      match(NUR_OP_JMP, o6).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o7).when(isReachedByOneJump),
      match(NUR_OP_MOV, o4, o8).when(sourceIs<0, isZero>),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump)},
     {emit(NUR_OP_SET, kSame, o4(reverseCondition), o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(allSourcesAre<isFloat>, allSourcesAre<isOneValue>, jumpSkips<2>),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, destIs<isFloat>, sourceIs<0, isZero>),
      match(NUR_OP_JMP, o6).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o7).when(isReachedByOneJump),
      match(NUR_OP_MOV, o4, o8).when(sourceIs<0, isFloatValue<1.0f>>),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump)},
     {emit(NUR_OP_SET, kSame, o4, o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(inKernel, allSourcesAre<isIntOrBool>, allSourcesAre<isOneValue>, jumpSkips<2>,
                isReversible),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, sourceIs<0, isIntValue<1>>),
      match(NUR_OP_JMP, o6).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o7).when(isReachedByOneJump),
      match(NUR_OP_MOV, o4, o8).when(sourceIs<0, isZero>),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump)},
     {emit(NUR_OP_CMP, kSame, o4(reverseCondition), o2, o3, kInt<1>)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(inKernel, allSourcesAre<isIntOrBool>, allSourcesAre<isOneValue>, jumpSkips<2>),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, sourceIs<0, isZero>),
      match(NUR_OP_JMP, o6).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o7).when(isReachedByOneJump),
      match(NUR_OP_MOV, o4, o8).when(sourceIs<0, isIntValue<1>>),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump)},
     {emit(NUR_OP_CMP, kSame, o4, o2, o3, kInt<1>)}},
    // x = c ? a : b. In a comparison with 0 the selection compares by itself; else a mask comes
    // first, which is an int and not a bool where the legacy code generator takes the code.
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(isScalarJump, jumpSkips<2>, sourceIs<0, isZero>, comparesTwoValues, comparesAlike),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, suitsComparedSource<1>, keepsPrecision),
      match(NUR_OP_JMP, o6).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o7).when(isReachedByOneJump),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove, keepsPrecision),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump)},
     {emit(NUR_OP_CSELECT, kSame, o4(inTurn<swapCondition, compareWithZero>), o3, o8, o5)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(isScalarJump, jumpSkips<2>, sourceIs<1, isZero>, comparesTwoValues, comparesAlike),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, suitsComparedSource<0>, keepsPrecision),
      match(NUR_OP_JMP, o6).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o7).when(isReachedByOneJump),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove, keepsPrecision),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump)},
     {emit(NUR_OP_CSELECT, kSame, o4(compareWithZero), o2, o8, o5)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(isScalarJump, jumpSkips<2>, hasFullLinker),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, isNoWiderThanCompared),
      match(NUR_OP_JMP, o6).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o7).when(isReachedByOneJump),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump)},
     {emit(NUR_OP_COMPARE, kSame, t1(asBool), o2, o3).like(o2),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o4, t1, o8, o5)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(isScalarJump, jumpSkips<2>),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, isNoWiderThanCompared),
      match(NUR_OP_JMP, o6).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o7).when(isReachedByOneJump),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump)},
     {emit(NUR_OP_COMPARE, kSame, t1(asInt), o2, o3).like(o2),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o4, t1, o8, o5)}},
    // if (c) discard. A comparison of integers keeps its jump.
    {{match(NUR_OP_JMPC, o1, o2, o3).when(allSourcesAre<isFloat>, jumpSkips<1>, invertsToKill),
      match(NUR_OP_KILL).when(isUnconditional),
      match(NUR_OP_LABEL, o4).when(isReachedByOneJump)},
     {emit(NUR_OP_KILL, kSame, _(reverseCondition), o2, o3)}},
    // The same with a jump past it. A thread ends there, so whatever it would do next does not
    // count.
    {{match(NUR_OP_JMPC, o1, o2, o3).when(jumpsToKill),
      match(NUR_OP_JMP, o4).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o5).when(isReachedByOneJump),
      match(NUR_OP_KILL).when(isUnconditional),
      match(NUR_OP_LABEL, o6).when(isReachedByOneJump)},
     {emit(NUR_OP_KILL, kSame, _, o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(jumpsToKill),
      match(NUR_OP_JMP, o4).when(jumpSkips<3>),
      match(NUR_OP_LABEL, o5).when(isReachedByOneJump),
      match(NUR_OP_KILL).when(isUnconditional),
      match(NUR_OP_RET),
      match(NUR_OP_LABEL, o6).when(isReachedByOneJump)},
     {emit(NUR_OP_KILL, kSame, _, o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(jumpsToKill),
      match(NUR_OP_JMP, o4).when(jumpSkips<3>),
      match(NUR_OP_LABEL, o5).when(isReachedByOneJump),
      match(NUR_OP_KILL).when(isUnconditional),
      match(NUR_OP_JMP, o6),
      match(NUR_OP_LABEL, o7).when(isReachedByOneJump)},
     {emit(NUR_OP_KILL, kSame, _, o2, o3)}},
    // x = c ? 1 : 0 with a jump to either arm
    {{match(NUR_OP_JMPC, o1, o2, o3).when(allSourcesAre<isOneValue>, jumpSkips<1>),
      match(NUR_OP_JMP, o4).when(jumpSkips<3>),
      match(NUR_OP_LABEL, o5).when(isReachedByOneJump),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, sourceIs<0, isFloatValue<1.0f>>),
      match(NUR_OP_JMP, o8).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump),
      match(NUR_OP_MOV, o6, o10).when(sourceIs<0, isFloatValue<0.0f>>),
      match(NUR_OP_LABEL, o11).when(isReachedByOneJump)},
     {emit(NUR_OP_CMP, kSame, o6, o2, o3, o7)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(allSourcesAre<isNotFloat>, allSourcesAre<isOneValue>, jumpSkips<1>),
      match(NUR_OP_JMP, o4).when(jumpSkips<3>),
      match(NUR_OP_LABEL, o5).when(isReachedByOneJump),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, sourceIs<0, isIntValue<1>>),
      match(NUR_OP_JMP, o8).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump),
      match(NUR_OP_MOV, o6, o10).when(sourceIs<0, isZero>),
      match(NUR_OP_LABEL, o11).when(isReachedByOneJump)},
     {emit(NUR_OP_CMP, kSame, o6, o2, o3, o7)}},
    // x = c ? a : b with a jump to either arm
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(isScalarJump, jumpSkips<1>, sourceIs<1, isZero>, comparesTwoValues, comparesAlike),
      match(NUR_OP_JMP, o4).when(jumpSkips<3>),
      match(NUR_OP_LABEL, o5).when(isReachedByOneJump),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, suitsComparedSource<0>, keepsPrecision),
      match(NUR_OP_JMP, o8).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump),
      match(NUR_OP_MOV, o6, o10).when(isPlainMove, keepsPrecision),
      match(NUR_OP_LABEL, o11).when(isReachedByOneJump)},
     {emit(NUR_OP_CSELECT, kSame, o6(compareWithZero), o2, o7, o10)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(isScalarJump, jumpSkips<1>, hasFullLinker),
      match(NUR_OP_JMP, o4).when(jumpSkips<3>),
      match(NUR_OP_LABEL, o5).when(isReachedByOneJump),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, isNoWiderThanCompared),
      match(NUR_OP_JMP, o8).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o9).when(isReachedByOneJump),
      match(NUR_OP_MOV, o6, o10).when(isPlainMove),
      match(NUR_OP_LABEL, o11).when(isReachedByOneJump)},
     {emit(NUR_OP_COMPARE, kSame, t1(asBool), o2, o3).like(o2),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o6, t1, o7, o10)}},
    // if (c) x = y with a jump past it
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(chipHas<TZC_HW_EXTENDED_INSTS>, isScalarJump, jumpSkips<1>, comparesTwoValues),
      match(NUR_OP_JMP, o4).when(jumpSkips<2>),
      match(NUR_OP_LABEL, o5).when(isReachedByOneJump),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, mixesNoFloatWithInt),
      match(NUR_OP_LABEL, o8).when(isReachedByOneJump)},
     {emit(NUR_OP_CMOV, kSame, o6, o2, o3, o7)}},
    // A jump over a jump becomes one with the reversed condition. Where floats or vectors are
    // compared, that is left to a later pass, TZC_CFO.
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(allSourcesAre<isOneValue>, allSourcesAre<isNotFloat>, jumpSkips<1>, isReversible),
      match(NUR_OP_JMP, o4),
      match(NUR_OP_LABEL, o5).when(isReachedByOneJump)},
     {emit(NUR_OP_JMPC, kSame, o4(reverseCondition), o2, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
};
// clang-format on

}  // namespace

PatternList branchPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_COMPARE:
            return kCompare;
        case NUR_OP_JMPC:
            return kJump;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_BRANCHES
#include "lower/patterns/established_names.h"
