// What follows set A on the way to the low level: operations that the chip does for one channel at
// a time are split (set B), and the scalar instructions get their final form (set C).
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
    check(context, NUR_Shader_AddConstant(context->shader, constant.typeId, &constant.value,
                                          &operand->constId));
}

// Also one channel, when its source has other values beside it: set C may write a second factor of
// the result there (kTwoFactors), and both must come from one value.
bool isVector(PatternContext*, NUR_Inst* inst) {
    return enabledCount(inst->dest) > 1 || !std::ranges::all_of(sourcesOf(inst), isReplicated);
}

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

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_SCALAR
#include "lower/patterns/established_names.h"
