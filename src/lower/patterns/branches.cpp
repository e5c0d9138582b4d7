// Comparisons, and branches whose arms only move a value: one instruction does the same without a
// jump. Every label that goes with a branch has no other jump that leads to it.
#include "lower/patterns/common.h"
#include "nur/code/conditions.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

// ---- the shape of a branch

template <uint32_t count>
bool jumpSkips(PatternContext*, NUR_Inst* jump) {
    const NUR_Inst* behind = jump->next;
    for (uint32_t i = 0; i < count && behind; ++i) behind = behind->next;
    return behind && behind == NUR_Inst_GetBranchTargetInst(jump);
}

bool _tzcPat_IsSingleJumpLabel(PatternContext*, NUR_Inst* inst) {
    const NUR_Link* jumps = inst->dest->label->referrers;
    return jumps && !jumps->next;
}

bool isReversible(PatternContext*, NUR_Inst* inst) {
    return isConditionReversible(inst);
}
bool comparesTwoValues(PatternContext*, NUR_Inst* inst) {
    return NUR_ConditionOp_IsTwoOperandCompare(inst->condition);
}

// ---- its operands

bool isOneValue(const NUR_Operand* source) {
    const uint32_t kind = typeInfo(source).kind;
    return (kind == NUR_TYPEKIND_SCALAR || kind == NUR_TYPEKIND_VECTOR) && isDefined(source) &&
           isReplicated(source);
}
bool isNotFloat(const NUR_Operand* operand) {
    return !isFloat(operand);
}
bool isUndefined(const NUR_Operand* operand) {
    return !isDefined(operand);
}
bool isIntOne(const NUR_Operand* operand) {
    return isIntOrBool(operand) && hasBits<1>(operand);
}

// What takes its place has the type of the comparison, by which a modifier would mean something
// else, and writes one register.
bool isPlainMove(PatternContext*, NUR_Inst* move) {
    return typeInfo(move->dest).regCount == 1 && isUnmodified(move->dest) &&
           isUnmodified(move->src[0]);
}

bool _tzcPat_IsSrcFloatOrIntFor(const NUR_Inst* inst, const NUR_Operand* operand, uint32_t index) {
    return isIntOrBool(inst->src[index]) || (isFloat(operand) && isFloat(inst->src[index]));
}
template <uint32_t index>
bool suitsComparedSource(PatternContext* context, NUR_Inst* inst) {
    return _tzcPat_IsSrcFloatOrIntFor(context->matched, inst->dest, index);
}

bool _tzcPat_IsPrevSrc0AtLeastAsWide(PatternContext* context, NUR_Inst* inst) {
    const NUR_Operand* compared = context->matched->src[0];
    return componentBytes(inst->dest) <= componentBytes(compared) &&
           NUR_Operand_GetPrecision(inst->dest) <= NUR_Operand_GetPrecision(compared);
}

bool _tzcPat_IsSamePrecisionInFragment(PatternContext* context, NUR_Inst* inst) {
    return context->shader->kind != NUR_SHADER_FRAGMENT ||
           (NUR_Operand_GetPrecision(inst->dest) == NUR_Operand_GetPrecision(inst->src[0]) &&
            !isUniform(inst->src[0]));
}

bool _tzcPat_NoFragmentPrecisionConflict(PatternContext* context, NUR_Inst* inst) {
    return !_tzcLOWER_IsFloatIntMixInFS(context, inst->dest, inst->src[0]);
}

// The choice is between values that the comparison has not written.
bool choosesOthers(PatternContext* context, NUR_Inst* inst) {
    return !shareRegister(context->matched->dest, inst->src[1]) &&
           !shareRegister(context->matched->dest, inst->src[2]);
}

// ---- conditions

void _tzcPat_CondToCompareWithZero(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    inst->condition = NUR_ConditionOp_ToCompareWithZero(inst->condition);
}
void swapCondition(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    inst->condition = NUR_ConditionOp_SwapOperands(inst->condition);
}

// An int beside a uint makes the comparison a signed one; alone, the uint would not be.
bool comparesAlike(PatternContext*, NUR_Inst* inst) {
    return isSigned(inst->src[0]) == isSigned(inst->src[1]) || inst->condition == NUR_COND_EQ ||
           inst->condition == NUR_COND_NE;
}

// clang-format off
constexpr auto _tzcPat_IsJumpSkipsOne = jumpSkips<1>;
constexpr auto _tzcPat_IsJumpSkipsTwo = jumpSkips<2>;
constexpr auto _tzcPat_IsJumpSkipsThree = jumpSkips<3>;
constexpr auto _tzcPat_AllSrcsKind1 = allSourcesAre<isUndefined>;
constexpr auto _tzcPat_AllSrcsFloat = allSourcesAre<isFloat>;
constexpr auto _tzcPat_NoSrcFloat = allSourcesAre<isNotFloat>;
constexpr auto _tzcPat_AllSrcsInteger = allSourcesAre<isIntOrBool>;
constexpr auto _tzcPat_AllSrcsScalarOrOneChannelSwizzle = allSourcesAre<isOneValue>;
constexpr auto _tzcPat_IsPrevSrc0FloatOrInt = suitsComparedSource<0>;
constexpr auto _tzcPat_IsPrevSrc1FloatOrInt = suitsComparedSource<1>;

constexpr auto _tzcPat_IsSrc0ImmF0 = sourceIs<0, isFloatValue<0.0f>>;
constexpr auto _tzcPat_IsSrc0ImmI1 = sourceIs<0, isIntOne>;
constexpr auto _tzcPat_IsSrc1ImmI1 = sourceIs<1, isIntOne>;
constexpr auto _tzcPat_IsSrc1ImmF1 = sourceIs<1, isFloatValue<1.0f>>;
constexpr auto _tzcPat_IsSrc1ImmZeroB = _tzcPat_IsSrc1ImmZero;
constexpr auto _tzcPat_IsSrc2ImmF0 = sourceIs<2, isFloatValue<0.0f>>;

constexpr auto kIsScalarJump = allOf<chipHas<TZC_HW_TORVE0>, _tzcPat_AllSrcsScalarOrOneChannelSwizzle>;
constexpr auto _tzcPat_IsOneChannelJumpSkipsTwo = allOf<kIsScalarJump, _tzcPat_IsJumpSkipsTwo>;
// It skips the move and its own label.
constexpr auto _tzcPat_IsOneChannelRevJumpSkipsTwo = allOf<kIsScalarJump, _tzcPat_IsJumpSkipsOne, isReversible>;
constexpr auto _tzcPat_IsIntCompareJumpSkipsOne = allOf<_tzcPat_AllSrcsScalarOrOneChannelSwizzle, _tzcPat_NoSrcFloat, _tzcPat_IsJumpSkipsOne, isReversible>;
constexpr auto _tzcPat_IsFloatCompareJumpSkipsOne = allOf<_tzcPat_AllSrcsFloat, _tzcPat_IsJumpSkipsOne, isReversible>;

constexpr auto kJumpsToKill = allOf<_tzcPat_AllSrcsFloat, _tzcPat_AllSrcsScalarOrOneChannelSwizzle, _tzcPat_IsJumpSkipsOne>;

constexpr auto _tzcPat_SetTypeBoolSameChannels = setComponent<NUR_TYPE_BOOL>;
constexpr auto _tzcPat_SetTypeIntSameChannels = setComponent<NUR_TYPE_INT>;
constexpr auto _tzcPat_CondSwapToCompareWithZero = inTurn<swapCondition, _tzcPat_CondToCompareWithZero>;

constexpr TZC_PATTERN kCompare[] = {
    // Two comparisons with a value to write are a conditional move of the legacy language.
    {{match(NUR_OP_COMPARE, NUR_COND_NOT, o1, o2, o3).when(sourceIs<1, isDefined>),
      match(NUR_OP_COMPARE, NUR_COND_NZ, o1, o2, o5)},
     {emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, o2, o5, o3)}},
    {{match(NUR_OP_COMPARE, NUR_COND_SELMSB, o1, o2, o3).when(sourceIs<1, isDefined>),
      match(NUR_OP_COMPARE, NUR_COND_SELMSB, o1, o2, o5)},
     {emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o2, o3, o5)}},
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(_tzcPat_IsUnordered, _tzcPat_NoHwFeature59)},
     {TZC_UNORDERED_COMPARE_ROWS}},
    // COMPARE and CSELECT make a bool of 1 or 0. Its reader can do with the comparison itself.
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(_tzcPat_AllSrcsScalarOrOneChannelSwizzle, _tzcPat_IsDestBool,
                _tzcPat_SparesMatchedSources, unless<_tzcPat_IsUnordered>),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(_tzcPat_IsSrc1ImmI1, _tzcPat_IsSrc2ImmZero),
      match(NUR_OP_JMPC, NUR_COND_NE, o6, o1, o7)
          .when(_tzcPat_IsSrc1ImmZeroB, _tzcPat_ReadsOnlyFirstResult)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5),
      emit(NUR_OP_JMPC, kSame, o6, o2, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(_tzcPat_IsFullNewLinker, _tzcPat_IsDestBool, _tzcPat_SparesMatchedSources,
                _tzcPat_IsSrc1ImmZero, comparesTwoValues, comparesAlike),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(_tzcPat_IsSrc1ImmI1, _tzcPat_IsSrc2ImmZero),
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(_tzcPat_IsPrevSrc0FloatOrInt, _tzcPat_CanRecomputeFirst, choosesOthers)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5),
      emit(NUR_OP_CSELECT, kSame, o6(_tzcPat_CondToCompareWithZero), o2, o7, o8)}},
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(_tzcPat_IsFullNewLinker, _tzcPat_IsDestBool),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(_tzcPat_IsSrc1ImmI1, _tzcPat_IsSrc2ImmZero),
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(sparesFirstResult, _tzcPat_ReadsOnlyFirstResult, choosesOthers)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o6, o1, o7, o8),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)}},
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(_tzcPat_IsDestIntOrBool, _tzcPat_IsNotCLKernel),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(_tzcPat_IsSrc1ImmI1, _tzcPat_IsSrc2ImmZero),
      match(NUR_OP_ALL, o6, o1).when(_tzcPat_ReadsOnlyFirstResult, sparesFirstResult)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o6, o1, o4, o5),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_COMPARE, o1, o2, o3)
          .when(_tzcPat_AllSrcsFloat, _tzcPat_IsDestBool, _tzcPat_SparesMatchedSources),
      match(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5)
          .when(_tzcPat_IsSrc1ImmI1, _tzcPat_IsSrc2ImmZero),
      match(NUR_OP_CSELECT, NUR_COND_NZ, o6, o1, o7, o8)
          .when(_tzcPat_IsDestFloat, _tzcPat_IsSrc1ImmF1, _tzcPat_IsSrc2ImmF0,
                _tzcPat_CanRecomputeFirst)},
     {emit(NUR_OP_COMPARE, kSame, o1, o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, o1, o4, o5),
      emit(NUR_OP_COMPARE, kSame, o6, o2, o3)}},
};

constexpr TZC_PATTERN kJump[] = {
    // if (c) x = y
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_HasCtxFeature4, _tzcPat_IsOneChannelRevJumpSkipsTwo),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, _tzcPat_NoFragmentPrecisionConflict),
      match(NUR_OP_LABEL, o6).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_CMOV, kSame, o4(_tzcPat_ReverseCondition), o2, o3, o5)}},
    // x = c ? 1 : 0, and the other way round
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_AllSrcsFloat, _tzcPat_AllSrcsScalarOrOneChannelSwizzle,
                _tzcPat_IsJumpSkipsTwo, isReversible),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, _tzcPat_IsSrc0ImmF1),
      match(NUR_OP_JMP, o6).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o7).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o4, o8).when(_tzcPat_IsSrc0ImmZero),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_SET, kSame, o4(_tzcPat_ReverseCondition), o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_AllSrcsFloat, _tzcPat_AllSrcsScalarOrOneChannelSwizzle,
                _tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, _tzcPat_IsSrc0ImmZero),
      match(NUR_OP_JMP, o6).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o7).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o4, o8).when(_tzcPat_IsSrc0ImmF1),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_SET, kSame, o4, o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_IsCLComputeShader, _tzcPat_AllSrcsInteger,
                _tzcPat_AllSrcsScalarOrOneChannelSwizzle, _tzcPat_IsJumpSkipsTwo, isReversible),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, _tzcPat_IsSrc0ImmI1),
      match(NUR_OP_JMP, o6).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o7).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o4, o8).when(_tzcPat_IsSrc0ImmZero),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_CMP, kSame, o4(_tzcPat_ReverseCondition), o2, o3, _(_tzcPat_SetImmInt1))}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_IsCLComputeShader, _tzcPat_AllSrcsInteger,
                _tzcPat_AllSrcsScalarOrOneChannelSwizzle, _tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, _tzcPat_IsSrc0ImmZero),
      match(NUR_OP_JMP, o6).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o7).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o4, o8).when(_tzcPat_IsSrc0ImmI1),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_CMP, kSame, o4, o2, o3, _(_tzcPat_SetImmInt1))}},
    // x = c ? a : b
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_IsOneChannelJumpSkipsTwo, _tzcPat_IsSrc0ImmZero, comparesTwoValues,
                comparesAlike),
      match(NUR_OP_MOV, o4, o5)
          .when(isPlainMove, _tzcPat_IsPrevSrc1FloatOrInt, _tzcPat_IsSamePrecisionInFragment),
      match(NUR_OP_JMP, o6).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o7).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove, _tzcPat_IsSamePrecisionInFragment),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_CSELECT, kSame, o4(_tzcPat_CondSwapToCompareWithZero), o3, o8, o5)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_IsOneChannelJumpSkipsTwo, _tzcPat_IsSrc1ImmZero, comparesTwoValues,
                comparesAlike),
      match(NUR_OP_MOV, o4, o5)
          .when(isPlainMove, _tzcPat_IsPrevSrc0FloatOrInt, _tzcPat_IsSamePrecisionInFragment),
      match(NUR_OP_JMP, o6).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o7).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove, _tzcPat_IsSamePrecisionInFragment),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_CSELECT, kSame, o4(_tzcPat_CondToCompareWithZero), o2, o8, o5)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_IsOneChannelJumpSkipsTwo, _tzcPat_IsFullNewLinker),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, _tzcPat_IsPrevSrc0AtLeastAsWide),
      match(NUR_OP_JMP, o6).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o7).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_COMPARE, kSame, t1(_tzcPat_SetTypeBoolSameChannels), o2, o3).like(o2),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o4, t1, o8, o5)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(_tzcPat_IsOneChannelJumpSkipsTwo),
      match(NUR_OP_MOV, o4, o5).when(isPlainMove, _tzcPat_IsPrevSrc0AtLeastAsWide),
      match(NUR_OP_JMP, o6).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o7).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o4, o8).when(isPlainMove),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_COMPARE, kSame, t1(_tzcPat_SetTypeIntSameChannels), o2, o3).like(o2),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o4, t1, o8, o5)}},
    // if (c) discard
    {{match(NUR_OP_JMPC, o1, o2, o3).when(_tzcPat_IsFloatCompareJumpSkipsOne),
      match(NUR_OP_KILL).when(_tzcPat_AllSrcsKind1),
      match(NUR_OP_LABEL, o4).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_KILL, kSame, _(_tzcPat_ReverseCondition), o2, o3)}},
    // The same with a jump past it. A thread ends there, so whatever it would do next does not count.
    {{match(NUR_OP_JMPC, o1, o2, o3).when(kJumpsToKill),
      match(NUR_OP_JMP, o4).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o5).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_KILL).when(_tzcPat_AllSrcsKind1),
      match(NUR_OP_LABEL, o6).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_KILL, kSame, _, o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(kJumpsToKill),
      match(NUR_OP_JMP, o4).when(_tzcPat_IsJumpSkipsThree),
      match(NUR_OP_LABEL, o5).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_KILL).when(_tzcPat_AllSrcsKind1),
      match(NUR_OP_RET),
      match(NUR_OP_LABEL, o6).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_KILL, kSame, _, o2, o3)}},
    {{match(NUR_OP_JMPC, o1, o2, o3).when(kJumpsToKill),
      match(NUR_OP_JMP, o4).when(_tzcPat_IsJumpSkipsThree),
      match(NUR_OP_LABEL, o5).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_KILL).when(_tzcPat_AllSrcsKind1),
      match(NUR_OP_JMP, o6),
      match(NUR_OP_LABEL, o7).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_KILL, kSame, _, o2, o3)}},
    // x = c ? 1 : 0 with a jump to either arm
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_AllSrcsScalarOrOneChannelSwizzle, _tzcPat_IsJumpSkipsOne),
      match(NUR_OP_JMP, o4).when(_tzcPat_IsJumpSkipsThree),
      match(NUR_OP_LABEL, o5).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, _tzcPat_IsSrc0ImmF1),
      match(NUR_OP_JMP, o8).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o6, o10).when(_tzcPat_IsSrc0ImmF0),
      match(NUR_OP_LABEL, o11).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_CMP, kSame, o6, o2, o3, o7)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_NoSrcFloat, _tzcPat_AllSrcsScalarOrOneChannelSwizzle,
                _tzcPat_IsJumpSkipsOne),
      match(NUR_OP_JMP, o4).when(_tzcPat_IsJumpSkipsThree),
      match(NUR_OP_LABEL, o5).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, _tzcPat_IsSrc0ImmI1),
      match(NUR_OP_JMP, o8).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o6, o10).when(_tzcPat_IsSrc0ImmZero),
      match(NUR_OP_LABEL, o11).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_CMP, kSame, o6, o2, o3, o7)}},
    // x = c ? a : b with a jump to either arm
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(kIsScalarJump, _tzcPat_IsJumpSkipsOne, _tzcPat_IsSrc1ImmZero, comparesTwoValues,
                comparesAlike),
      match(NUR_OP_JMP, o4).when(_tzcPat_IsJumpSkipsThree),
      match(NUR_OP_LABEL, o5).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o6, o7)
          .when(isPlainMove, _tzcPat_IsPrevSrc0FloatOrInt, _tzcPat_IsSamePrecisionInFragment),
      match(NUR_OP_JMP, o8).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o6, o10).when(isPlainMove, _tzcPat_IsSamePrecisionInFragment),
      match(NUR_OP_LABEL, o11).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_CSELECT, kSame, o6(_tzcPat_CondToCompareWithZero), o2, o7, o10)}},
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(kIsScalarJump, _tzcPat_IsJumpSkipsOne, _tzcPat_IsFullNewLinker),
      match(NUR_OP_JMP, o4).when(_tzcPat_IsJumpSkipsThree),
      match(NUR_OP_LABEL, o5).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, _tzcPat_IsPrevSrc0AtLeastAsWide),
      match(NUR_OP_JMP, o8).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o9).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o6, o10).when(isPlainMove),
      match(NUR_OP_LABEL, o11).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_COMPARE, kSame, t1(_tzcPat_SetTypeBoolSameChannels), o2, o3).like(o2),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o6, t1, o7, o10)}},
    // if (c) x = y with a jump past it
    {{match(NUR_OP_JMPC, o1, o2, o3)
          .when(_tzcPat_HasCtxFeature4, kIsScalarJump, _tzcPat_IsJumpSkipsOne, comparesTwoValues),
      match(NUR_OP_JMP, o4).when(_tzcPat_IsJumpSkipsTwo),
      match(NUR_OP_LABEL, o5).when(_tzcPat_IsSingleJumpLabel),
      match(NUR_OP_MOV, o6, o7).when(isPlainMove, _tzcPat_NoFragmentPrecisionConflict),
      match(NUR_OP_LABEL, o8).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_CMOV, kSame, o6, o2, o3, o7)}},
    // A jump over a jump
    {{match(NUR_OP_JMPC, o1, o2, o3).when(_tzcPat_IsIntCompareJumpSkipsOne),
      match(NUR_OP_JMP, o4).when(_tzcPat_AllSrcsKind1),
      match(NUR_OP_LABEL, o5).when(_tzcPat_IsSingleJumpLabel)},
     {emit(NUR_OP_JMPC, kSame, o4(_tzcPat_ReverseCondition), o2, o3)},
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
