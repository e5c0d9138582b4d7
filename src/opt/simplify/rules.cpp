// The rules of the simplifier, such as a + 0 = a: what must hold, and what becomes of the
// instruction.
#include "opt/simplify/rules.h"

#include <algorithm>
#include <array>

#include "nur/constant/fold.h"
#include "tzc/nur/constant.h"

namespace tzc {
namespace {

constexpr uint32_t kFloatOne = std::bit_cast<uint32_t>(1.0f);
constexpr uint32_t kFloatMinusOne = std::bit_cast<uint32_t>(-1.0f);

// ---- checks

// One word says all of such a value: it is neither packed nor 64 bits wide.
bool isPlainImmediate(const NUR_Operand* source) {
    return source->kind == NUR_OPND_IMMEDIATE && !isModifiedOrShifted(source) &&
           wordTypeOf(source->typeId);
}

bool isConstantOf(const NUR_Inst* inst, const NUR_Operand* source, uint32_t value) {
    if (!NUR_Operand_IsConstOrInitUniform(source) || !wordTypeOf(source->typeId) ||
        !wordTypeOf(inst->dest->typeId)) {
        return false;
    }
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        if (NUR_Operand_GetConstChannelValue(source, functionOf(inst)->shader, channel, nullptr) !=
            value)
            return false;
    }
    return true;
}

bool isOneOf(uint32_t typeId, std::initializer_list<uint32_t> scalars) {
    return std::ranges::find(scalars, wordTypeOf(typeId)) != scalars.end();
}

bool isConditionAlways(const NUR_Inst* inst, uint32_t outcome) {
    uint32_t outcomes[NUR_CHANNEL_COUNT];
    NUR_Inst_EvaluateCondition(inst, outcomes);
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        if (outcomes[channel] != outcome) return false;
    }
    return !(typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_PACKED);
}

bool _TZC_SIMP_Func_IsIdentityMove(const NUR_Inst* inst, const NUR_Operand* source) {
    const NUR_Operand* dest = inst->dest;
    return source->kind == NUR_OPND_SYMBOL && NUR_Operand_IsSameSymbolAndIndexing(source, dest) &&
           !isModifiedOrShifted(source) && !isModifiedOrShifted(dest) && !inst->isKept &&
           NUR_Swizzle_KeepEnabledChannels(dest->swizzle, source->swizzle) == NUR_SWIZZLE_XYZW;
}
bool _TZC_SIMP_Func_DestTypeIsSrc0Type(const NUR_Inst* inst, const NUR_Operand* source) {
    return inst->dest->typeId == source->typeId;
}

bool _TZC_SIMP_Func_ImmIsZero(const NUR_Inst*, const NUR_Operand* source) {
    return source->kind == NUR_OPND_IMMEDIATE && source->immediate == 0;
}
bool _TZC_SIMP_Func_ImmIsOne(const NUR_Inst*, const NUR_Operand* source) {
    return isPlainImmediate(source) &&
           source->immediate == (isFloatType(source->typeId) ? kFloatOne : 1);
}
bool _TZC_SIMP_Func_ImmIsMinusOne(const NUR_Inst* inst, const NUR_Operand* source) {
    if (!isPlainImmediate(source)) return false;
    if (isFloatType(source->typeId)) return source->immediate == kFloatMinusOne;
    return typeFlagsOf(source->typeId) & typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_SIGNED &&
           source->immediate == UINT32_MAX;
}
bool _TZC_SIMP_Func_ImmIsPowerOfTwo(const NUR_Inst*, const NUR_Operand* source) {
    return isPlainImmediate(source) && isIntegerType(source->typeId) &&
           source->immediate <= INT32_MAX && std::has_single_bit(source->immediate);
}

// Only for unsigned numbers does a shift or a mask give what a division does. A negative one would
// be rounded down, and not toward zero.
bool isUnsigned(const NUR_Inst* inst, const NUR_Operand* source) {
    return typeFlagsOf(source->typeId) & typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_UNSIGNED &&
           wordTypeOf(source->typeId);
}
// A mask leaves a narrow value as it is only when the result is as narrow.
bool _TZC_SIMP_Func_Is8BitType(const NUR_Inst* inst, const NUR_Operand* source) {
    return isOneOf(source->typeId, {NUR_TYPE_CHAR, NUR_TYPE_UCHAR}) &&
           scalarTypeOf(source->typeId) == scalarTypeOf(inst->dest->typeId);
}
bool _TZC_SIMP_Func_Is8Or16BitType(const NUR_Inst* inst, const NUR_Operand* source) {
    return isOneOf(source->typeId,
                   {NUR_TYPE_CHAR, NUR_TYPE_UCHAR, NUR_TYPE_SHORT, NUR_TYPE_USHORT}) &&
           scalarTypeOf(source->typeId) == scalarTypeOf(inst->dest->typeId);
}

bool _TZC_SIMP_Func_IsConstZero(const NUR_Inst* inst, const NUR_Operand* source) {
    return isConstantOf(inst, source, 0);
}
bool _TZC_SIMP_Func_IsConstOne(const NUR_Inst* inst, const NUR_Operand* source) {
    return isOneOf(source->typeId, {NUR_TYPE_FLOAT, NUR_TYPE_INT, NUR_TYPE_UINT}) &&
           isConstantOf(inst, source, isFloatType(source->typeId) ? kFloatOne : 1);
}
bool _TZC_SIMP_Func_IsConstAllOnes(const NUR_Inst* inst, const NUR_Operand* source) {
    return isOneOf(source->typeId, {NUR_TYPE_FLOAT, NUR_TYPE_INT, NUR_TYPE_UINT}) &&
           isConstantOf(inst, source, UINT32_MAX);
}
bool _TZC_SIMP_Func_IsConst0xFFFF(const NUR_Inst* inst, const NUR_Operand* source) {
    return isOneOf(source->typeId,
                   {NUR_TYPE_INT, NUR_TYPE_UINT, NUR_TYPE_SHORT, NUR_TYPE_USHORT}) &&
           isConstantOf(inst, source, UINT16_MAX);
}
bool _TZC_SIMP_Func_IsConst0xFF(const NUR_Inst* inst, const NUR_Operand* source) {
    return isIntegerType(source->typeId) && isConstantOf(inst, source, UINT8_MAX);
}

// Whether the DIV gives its quotient as two factors, which the next instruction multiplies.
bool _TZC_SIMP_Func_NextIsMulOfDest(const NUR_Inst* inst, const NUR_Operand*) {
    const NUR_Inst* next = inst->next;
    const auto isFactor = [inst](const NUR_Operand* source) {
        return NUR_Operand_IsSameSymbol(source, inst->dest) && !isModifiedOrShifted(source);
    };
    return next && next->opcode == NUR_OP_MUL && isFactor(next->src[0]) && isFactor(next->src[1]) &&
           next->src[0]->swizzle != next->src[1]->swizzle;
}

bool _TZC_SIMP_Func_CondIsConst(const NUR_Inst* inst, const NUR_Operand*) {
    return NUR_Inst_CanEvaluateCondition(inst);
}
bool _TZC_SIMP_Func_CondAlwaysTrue(const NUR_Inst* inst, const NUR_Operand*) {
    return isConditionAlways(inst, 1);
}
bool _TZC_SIMP_Func_CondAlwaysFalse(const NUR_Inst* inst, const NUR_Operand*) {
    return isConditionAlways(inst, 0);
}

// ---- transforms

// Makes the instruction a move of one source, or a NEG, since a move cannot negate an integer.
TZC_ERR keep(NUR_Inst* inst, uint32_t index) {
    becomeMove(inst, index);
    NUR_Operand* source = inst->src[0];
    if (isIntegerType(source->typeId) && source->modifier == NUR_SRCMOD_NEG) {
        source->modifier = 0;
        inst->opcode = NUR_OP_NEG;
    }
    return TZC_OK;
}

TZC_ERR _TZC_SIMP_Func_KeepSrc0(NUR_Inst* inst) {
    return keep(inst, 0);
}
TZC_ERR _TZC_SIMP_Func_KeepSrc1(NUR_Inst* inst) {
    return keep(inst, 1);
}
TZC_ERR _TZC_SIMP_Func_KeepSrc2(NUR_Inst* inst) {
    return keep(inst, 2);
}
constexpr auto _TZC_SIMP_Func_KeepSrc0Div = _TZC_SIMP_Func_KeepSrc0;

TZC_ERR _TZC_SIMP_Func_KeepNegSrc0(NUR_Inst* inst) {
    TZC_TRY(NUR_Operand_Negate(functionOf(inst)->shader, inst->src[0]));
    return keep(inst, 0);
}

TZC_ERR _TZC_SIMP_Func_RemoveInst(NUR_Inst* inst) {
    return NUR_Function_ChangeInstToNop(functionOf(inst), inst);
}

// Only a float can be clamped to less than its type holds.
TZC_ERR _TZC_SIMP_Func_ConvertToMov(NUR_Inst* inst) {
    NUR_Operand* dest = inst->dest;
    dest->rounding = NUR_ROUND_NONE;
    if (!isFloatType(dest->typeId) || dest->modifier > NUR_DSTMOD_SAT1)
        dest->modifier = NUR_DSTMOD_NONE;
    return keep(inst, 0);
}

TZC_ERR _TZC_SIMP_Func_DivToRshift(NUR_Inst* inst) {
    NUR_Operand_SetImmediateInt(inst->src[1], std::countr_zero(inst->src[1]->immediate));
    inst->opcode = NUR_OP_RSHIFT;
    return TZC_OK;
}
TZC_ERR _TZC_SIMP_Func_ModToAnd(NUR_Inst* inst) {
    NUR_Operand_SetImmediateInt(inst->src[1], static_cast<int32_t>(inst->src[1]->immediate - 1));
    inst->opcode = NUR_OP_AND_BITWISE;
    return TZC_OK;
}

TZC_ERR _TZC_SIMP_Func_MergePreDiv(NUR_Inst* inst) {
    NUR_Inst* product = inst->next;
    becomeMove(product, 0);
    NUR_Operand_CopyWithSwizzle(
        product->src[0], inst->src[0],
        NUR_Swizzle_Broadcast(inst->src[0]->swizzle, firstChannel(inst->dest->swizzle)));
    return _TZC_SIMP_Func_RemoveInst(inst);
}
TZC_ERR _TZC_SIMP_Func_MergePreDivNeg(NUR_Inst* inst) {
    TZC_TRY(NUR_Operand_Negate(functionOf(inst)->shader, inst->src[0]));
    return _TZC_SIMP_Func_MergePreDiv(inst);
}

// ---- the rules, in the order of their opcodes: the checks, each with the source that it looks at,
// and the change. KeepSrc makes the instruction a move of that source. A SWIZZLE with the mask 0
// writes nothing, and PRE_DIV gives two factors, which the next instruction multiplies.

#define DO(name) _TZC_SIMP_Func_##name
// clang-format off
constexpr SimplifyRule kRules[] = {
    {NUR_OP_MOV,         {{DO(IsIdentityMove), 0}},                             DO(RemoveInst)},
    {NUR_OP_CMOV,        {{DO(CondIsConst)}, {DO(CondAlwaysTrue)}},             DO(KeepSrc2)},
    {NUR_OP_CMOV,        {{DO(CondIsConst)}, {DO(CondAlwaysFalse)}},            DO(RemoveInst)},
    {NUR_OP_SWIZZLE,     {{DO(ImmIsZero), 2}},                                  DO(RemoveInst)},
    {NUR_OP_CONVERT,     {{DO(DestTypeIsSrc0Type), 0}},                         DO(ConvertToMov)},
    {NUR_OP_ADD,         {{DO(IsConstZero), 0}},                                DO(KeepSrc1)},
    {NUR_OP_ADD,         {{DO(IsConstZero), 1}},                                DO(KeepSrc0)},
    {NUR_OP_SUB,         {{DO(IsConstZero), 1}},                                DO(KeepSrc0)},
    {NUR_OP_MUL,         {{DO(IsConstOne), 0}},                                 DO(KeepSrc1)},
    {NUR_OP_MUL,         {{DO(IsConstOne), 1}},                                 DO(KeepSrc0)},
    {NUR_OP_MUL,         {{DO(IsConstZero), 0}},                                DO(KeepSrc0)},
    {NUR_OP_MUL,         {{DO(IsConstZero), 1}},                                DO(KeepSrc1)},
    {NUR_OP_DIV,         {{DO(ImmIsPowerOfTwo), 1}, {isUnsigned, 0}},           DO(DivToRshift)},
    {NUR_OP_DIV,         {{DO(ImmIsOne), 1}},                                   DO(KeepSrc0Div)},
    {NUR_OP_DIV,         {{DO(ImmIsMinusOne), 1}},                              DO(KeepNegSrc0)},
    {NUR_OP_PRE_DIV,     {{DO(NextIsMulOfDest)}, {DO(ImmIsOne), 1}},            DO(MergePreDiv)},
    {NUR_OP_PRE_DIV,     {{DO(NextIsMulOfDest)}, {DO(ImmIsMinusOne), 1}},       DO(MergePreDivNeg)},
    {NUR_OP_MOD,         {{DO(ImmIsPowerOfTwo), 1}, {isUnsigned, 0}},           DO(ModToAnd)},
    {NUR_OP_AND_BITWISE, {{DO(IsConstAllOnes), 1}},                             DO(KeepSrc0)},
    {NUR_OP_AND_BITWISE, {{DO(IsConstAllOnes), 0}},                             DO(KeepSrc1)},
    {NUR_OP_AND_BITWISE, {{DO(Is8Or16BitType), 0}, {DO(IsConst0xFFFF), 1}},     DO(KeepSrc0)},
    {NUR_OP_AND_BITWISE, {{DO(Is8Or16BitType), 1}, {DO(IsConst0xFFFF), 0}},     DO(KeepSrc1)},
    {NUR_OP_AND_BITWISE, {{DO(Is8BitType), 0}, {DO(IsConst0xFF), 1}},           DO(KeepSrc0)},
    {NUR_OP_AND_BITWISE, {{DO(Is8BitType), 1}, {DO(IsConst0xFF), 0}},           DO(KeepSrc1)},
    {NUR_OP_LSHIFT,      {{DO(IsConstZero), 1}},                                DO(KeepSrc0)},
    {NUR_OP_RSHIFT,      {{DO(IsConstZero), 1}},                                DO(KeepSrc0)},
    {NUR_OP_MAD,         {{DO(IsConstZero), 0}},                                DO(KeepSrc2)},
    {NUR_OP_MAD,         {{DO(IsConstZero), 1}},                                DO(KeepSrc2)},
    {NUR_OP_MAD,         {{DO(IsConstOne), 0}, {DO(IsConstZero), 2}},           DO(KeepSrc1)},
    {NUR_OP_MAD,         {{DO(IsConstOne), 1}, {DO(IsConstZero), 2}},           DO(KeepSrc0)},
    {NUR_OP_CSELECT,     {{DO(CondIsConst)}, {DO(CondAlwaysTrue)}},             DO(KeepSrc1)},
    {NUR_OP_CSELECT,     {{DO(CondIsConst)}, {DO(CondAlwaysFalse)}},            DO(KeepSrc2)},
    {NUR_OP_SELECT,      {{DO(CondIsConst)}, {DO(CondAlwaysTrue)}},             DO(KeepSrc1)},
    {NUR_OP_SELECT,      {{DO(CondIsConst)}, {DO(CondAlwaysFalse)}},            DO(KeepSrc2)},
};
// clang-format on
#undef DO
static_assert(std::size(kRules) == 34 && std::ranges::is_sorted(kRules, {}, &SimplifyRule::opcode));

// Where those of each opcode begin.
constexpr auto kFirstRules = [] {
    std::array<uint8_t, NUR_OP_MAXOPCODE + 1> firsts = {};
    for (const SimplifyRule& rule : kRules) {
        for (uint32_t later = rule.opcode + 1; later < firsts.size(); ++later) ++firsts[later];
    }
    return firsts;
}();

bool applies(const SimplifyRule& rule, const NUR_Inst* inst) {
    return std::ranges::all_of(rule.checks, [inst](const TZC_SIMP_RULE_STEP& check) {
        return !check.holds ||
               (check.source < inst->srcCount && check.holds(inst, inst->src[check.source]));
    });
}

}  // namespace

std::span<const SimplifyRule> TZC_SIMP_GetRules(uint32_t opcode) {
    return {kRules + kFirstRules[opcode], kRules + kFirstRules[opcode + 1]};
}

// What an identity cannot pass on to a move: matrices, a result that is rounded or saturated as an
// integer or cut to a narrow type, and all that is done to an integer source but a negation.
bool isPlainEnough(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_MOV) return true;
    if (!fitsOneRegister(inst->dest->typeId)) return false;
    if (inst->opcode != NUR_OP_CONVERT && inst->dest->modifier > NUR_DSTMOD_SAT1) return false;
    const uint32_t word = wordTypeOf(inst->dest->typeId);
    const bool isNarrow = isIntegerType(word) && cutToWidth(INT32_MAX, word) != INT32_MAX;
    return std::ranges::all_of(sourcesOf(inst), [&](const NUR_Operand* source) {
        if (source->kind == NUR_OPND_UNDEF) return true;
        if (isNarrow && scalarTypeOf(source->typeId) != word &&
            !NUR_Operand_IsConstOrInitUniform(source))
            return false;
        return fitsOneRegister(source->typeId) && !source->leftShift &&
               (isFloatType(source->typeId) || source->modifier <= NUR_SRCMOD_NEG);
    });
}

const SimplifyRule* ruleFor(const NUR_Inst* inst) {
    for (const SimplifyRule& rule : TZC_SIMP_GetRules(inst->opcode)) {
        if (applies(rule, inst)) return isPlainEnough(inst) ? &rule : nullptr;
    }
    return nullptr;
}

}  // namespace tzc
