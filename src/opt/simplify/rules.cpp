// The rules of the simplifier, such as a + 0 = a: what must hold, and what becomes of the
// instruction.
#include "opt/simplify/rules.h"

#include <algorithm>
#include <array>

#include "nur/code/conditions.h"
#include "nur/constant/fold.h"
#include "tzc/nur/constant.h"

namespace tzc {
namespace {

// Values are compared as raw 32-bit words, so a float one is its bit pattern: 1.0f is 0x3F800000
// and -1.0f is 0xBF800000. An integer 1 in a float operand is therefore no match.
constexpr uint32_t kFloatOne = std::bit_cast<uint32_t>(1.0f);
constexpr uint32_t kFloatMinusOne = std::bit_cast<uint32_t>(-1.0f);

// ---- checks

// One word says all of such a value: it is neither packed nor 64 bits wide.
bool isPlainImmediate(const NUR_Operand* source) {
    return source->kind == NUR_OPND_IMMEDIATE && !isModifiedOrShifted(source) &&
           wordTypeOf(source->typeId);
}

// Compares only the channels that the destination writes. With a destination of x and y, the
// constant (0, 0, 5, 5) counts as 0, because nobody receives the two fives. One written channel
// that differs is enough to refuse.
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

// Asks for one outcome in all written channels. The outcomes start uninitialized, so the question
// whether the condition can be evaluated has to come first. If x gives 1 and y gives 0, the answer
// is false for either outcome, and neither an "always" nor a "never" rule fires.
bool isConditionAlways(const NUR_Inst* inst, uint32_t outcome) {
    if (!NUR_Inst_CanEvaluateCondition(inst)) return false;
    uint32_t outcomes[NUR_CHANNEL_COUNT];
    NUR_Inst_EvaluateCondition(inst, outcomes);
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        if (outcomes[channel] != outcome) return false;
    }
    return !(typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_PACKED);
}

// The move may go only if it changes nothing: the same register on both sides, nothing done to the
// value on the way, and each written channel reading itself. Writing xy from xy passes; writing xy
// from yx is a swap and stays. An instruction marked isKept stays in any case.
bool isIdentityMove(const NUR_Inst* inst, const NUR_Operand* source) {
    const NUR_Operand* dest = inst->dest;
    return source->kind == NUR_OPND_SYMBOL && NUR_Operand_IsSameSymbolAndIndexing(source, dest) &&
           !isModifiedOrShifted(source) && !isModifiedOrShifted(dest) && !inst->isKept &&
           NUR_Swizzle_KeepEnabledChannels(dest->swizzle, source->swizzle) == NUR_SWIZZLE_XYZW;
}
// The whole type ids must be equal. A conversion between int and uint does not pass, even though
// both are 32 bits wide.
bool hasTypeOfDest(const NUR_Inst* inst, const NUR_Operand* source) {
    return inst->dest->typeId == source->typeId;
}

// Looks at the bare word and ignores type and modifiers. That suits the mask of a SWIZZLE, which
// is a number and not a value to compute with.
bool isImmediateZero(const NUR_Inst*, const NUR_Operand* source) {
    return source->kind == NUR_OPND_IMMEDIATE && source->immediate == 0;
}
bool isImmediateOne(const NUR_Inst*, const NUR_Operand* source) {
    return isPlainImmediate(source) &&
           source->immediate == (isFloatType(source->typeId) ? kFloatOne : 1);
}
// For integers the word 0xFFFFFFFF is -1 only if it is read as signed. Combining the flags with
// AND demands that of both the source and the result; in an unsigned division the same word is the
// divisor 4294967295.
bool isImmediateMinusOne(const NUR_Inst* inst, const NUR_Operand* source) {
    if (!isPlainImmediate(source)) return false;
    if (isFloatType(source->typeId)) return source->immediate == kFloatMinusOne;
    return typeFlagsOf(source->typeId) & typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_SIGNED &&
           source->immediate == UINT32_MAX;
}
// Zero has no bit set and fails, so divideByShift and takeLowBits never see it. The limit shuts
// out 0x80000000, which is negative as an int. One does pass, as 2 to the power 0.
bool isPowerOfTwo(const NUR_Inst*, const NUR_Operand* source) {
    return isPlainImmediate(source) && isIntegerType(source->typeId) &&
           source->immediate <= INT32_MAX && std::has_single_bit(source->immediate);
}

// Only for unsigned numbers does a shift or a mask give what a division does. A negative one would
// be rounded down, and not toward zero.
bool isUnsigned(const NUR_Inst* inst, const NUR_Operand* source) {
    // For example, -7 / 2 is -3, but -7 >> 1 gives -4; and -7 % 2 is -1, but -7 & 1 gives 1. The
    // flags are combined so that the dividend and the result must both be unsigned.
    return typeFlagsOf(source->typeId) & typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_UNSIGNED &&
           wordTypeOf(source->typeId);
}
// A mask leaves a narrow value as it is only when the result is as narrow.
bool isByte(const NUR_Inst* inst, const NUR_Operand* source) {
    // A char of -1 masked with 0xFF into an int gives 255, while a move would give -1. Equal
    // scalar types on both sides rule that out.
    return isOneOf(source->typeId, {NUR_TYPE_CHAR, NUR_TYPE_UCHAR}) &&
           scalarTypeOf(source->typeId) == scalarTypeOf(inst->dest->typeId);
}
bool isByteOrShort(const NUR_Inst* inst, const NUR_Operand* source) {
    return isOneOf(source->typeId,
                   {NUR_TYPE_CHAR, NUR_TYPE_UCHAR, NUR_TYPE_SHORT, NUR_TYPE_USHORT}) &&
           scalarTypeOf(source->typeId) == scalarTypeOf(inst->dest->typeId);
}

// The word must be 0, so a float -0.0, which is 0x80000000, does not count.
bool isZero(const NUR_Inst* inst, const NUR_Operand* source) {
    return isConstantOf(inst, source, 0);
}
// Whatever the other factor is.
bool makesProductZero(const NUR_Inst* inst, const NUR_Operand* source) {
    // With a factor that may be infinite or NaN the product is not 0, so heedsNaN has a veto here.
    // The rules for MUL and MAD share this check.
    return isZero(inst, source) && !heedsNaN(inst, source);
}
bool isOne(const NUR_Inst* inst, const NUR_Operand* source) {
    return isConstantOf(inst, source, isFloatType(source->typeId) ? kFloatOne : 1) &&
           isOneOf(source->typeId, {NUR_TYPE_FLOAT, NUR_TYPE_INT, NUR_TYPE_UINT});
}
// For a float this is a matter of bits and not of a number: AND with 0xFFFFFFFF returns the other
// word unchanged, whatever it means.
bool hasAllBits(const NUR_Inst* inst, const NUR_Operand* source) {
    return isOneOf(source->typeId, {NUR_TYPE_FLOAT, NUR_TYPE_INT, NUR_TYPE_UINT}) &&
           isConstantOf(inst, source, UINT32_MAX);
}
bool isShortMask(const NUR_Inst* inst, const NUR_Operand* source) {
    return isOneOf(source->typeId,
                   {NUR_TYPE_INT, NUR_TYPE_UINT, NUR_TYPE_SHORT, NUR_TYPE_USHORT}) &&
           isConstantOf(inst, source, UINT16_MAX);
}
// In the rules this is paired with isByte, and not with isByteOrShort as the short mask is: 0x1234
// & 0xFF is 0x34, so a short would lose its upper half.
bool isByteMask(const NUR_Inst* inst, const NUR_Operand* source) {
    return isIntegerType(source->typeId) && isConstantOf(inst, source, UINT8_MAX);
}

// Whether the PRE_DIV gives its quotient as two factors, which the next instruction multiplies.
bool nextMultipliesFactors(const NUR_Inst* inst) {
    // Only the instruction directly behind is considered. Its two sources must read different
    // channels of the PRE_DIV, since equal swizzles would square one factor instead of multiplying
    // both. The rules name this check first, and joinFactors relies on it when it uses inst->next
    // without a test for null.
    const NUR_Inst* next = inst->next;
    const auto isFactor = [inst](const NUR_Operand* source) {
        return NUR_Operand_IsSameSymbol(source, inst->dest) && !isModifiedOrShifted(source);
    };
    return next && next->opcode == NUR_OP_MUL && isFactor(next->src[0]) && isFactor(next->src[1]) &&
           next->src[0]->swizzle != next->src[1]->swizzle;
}

// This is not the opposite of neverHolds: both are false if the condition cannot be evaluated, or
// if the written channels disagree.
bool alwaysHolds(const NUR_Inst* inst) {
    return isConditionAlways(inst, 1);
}
bool neverHolds(const NUR_Inst* inst) {
    return isConditionAlways(inst, 0);
}

// Binds a test to one source at compile time, so that it fits the one-argument function pointers
// of the table. An instruction with too few sources fails the check instead of being read past its
// end.
template <uint32_t index, bool (*test)(const NUR_Inst*, const NUR_Operand*)>
bool sourceIs(const NUR_Inst* inst) {
    return index < inst->srcCount && test(inst, inst->src[index]);
}

// ---- transforms

// Makes the instruction a move of one source, or a NEG, since a move cannot negate an integer.
TZC_ERR keep(NUR_Inst* inst, uint32_t index) {
    // The kept source is in place 0 after becomeMove, whatever its index was. So 0 + -b with
    // integers turns into NEG b with the modifier cleared, since leaving it would negate twice. A
    // float keeps its modifier on the move.
    becomeMove(inst, index);
    NUR_Operand* source = inst->src[0];
    if (isIntegerType(source->typeId) && source->modifier == NUR_SRCMOD_NEG) {
        source->modifier = 0;
        inst->opcode = NUR_OP_NEG;
    }
    return TZC_OK;
}

template <uint32_t index>
TZC_ERR keepSource(NUR_Inst* inst) {
    return keep(inst, index);
}

TZC_ERR keepNegated(NUR_Inst* inst) {
    // The negation must come before keep, which looks at the modifier to choose between MOV and
    // NEG. Thus x / -1 becomes NEG x for an integer and a move of -x for a float.
    TZC_TRY(NUR_Operand_Negate(functionOf(inst)->shader, inst->src[0]));
    return keep(inst, 0);
}

// The instruction stays in its place as a NOP, so a loop over the block can go on. No rule is
// listed for NOP, which ends the rewriting of it. For a CMOV that never holds this is right
// because the destination keeps its old value.
TZC_ERR removeInst(NUR_Inst* inst) {
    return NUR_Function_ChangeInstToNop(functionOf(inst), inst);
}

// Only a float can be clamped to less than its type holds.
TZC_ERR convertToMove(NUR_Inst* inst) {
    // Between equal types there is nothing to round, and an integer always fits its own range, so
    // both settings can be dropped. A clamp of a float up to NUR_DSTMOD_SAT1 does change values
    // and stays.
    NUR_Operand* dest = inst->dest;
    dest->rounding = NUR_ROUND_NONE;
    if (!isFloatType(dest->typeId) || dest->modifier > NUR_DSTMOD_SAT1)
        dest->modifier = NUR_DSTMOD_NONE;
    return keep(inst, 0);
}

// x / 8 becomes x >> 3, as 8 has three zero bits below its single one. This needs the checks
// isPowerOfTwo and isUnsigned to have passed.
TZC_ERR divideByShift(NUR_Inst* inst) {
    NUR_Operand_SetImmediateInt(inst->src[1], std::countr_zero(inst->src[1]->immediate));
    inst->opcode = NUR_OP_RSHIFT;
    return TZC_OK;
}
// x % 8 becomes x & 7: below a power of two, the remainder is just the low bits. For x % 1 the
// mask is 0, and so is the result.
TZC_ERR takeLowBits(NUR_Inst* inst) {
    NUR_Operand_SetImmediateInt(inst->src[1], static_cast<int32_t>(inst->src[1]->immediate - 1));
    inst->opcode = NUR_OP_AND_BITWISE;
    return TZC_OK;
}

// Dividing by one leaves the dividend, so the MUL becomes a move of it and the PRE_DIV goes. The
// broadcast hands all channels the one that the PRE_DIV reads for its first written channel: if it
// writes from x on and reads zwxy, the move reads z everywhere. The copy is taken before
// removeInst, while the source is still there.
TZC_ERR joinFactors(NUR_Inst* inst) {
    NUR_Inst* product = inst->next;
    becomeMove(product, /*keptSource=*/0);
    NUR_Operand_CopyWithSwizzle(
        product->src[0], inst->src[0],
        NUR_Swizzle_Broadcast(inst->src[0]->swizzle, firstChannel(inst->dest->swizzle)));
    return removeInst(inst);
}
// The dividend is negated first, so that the copy made by joinFactors carries the sign.
TZC_ERR joinNegated(NUR_Inst* inst) {
    TZC_TRY(NUR_Operand_Negate(functionOf(inst)->shader, inst->src[0]));
    return joinFactors(inst);
}

// ---- the rules, in the order of their opcodes: what must hold, and the change. A SWIZZLE with the
// mask 0 writes nothing. Outside kernels 0 times anything is taken for 0, even if that may be
// infinite or NaN.

// clang-format off
constexpr SimplifyRule kRules[] = {
    {NUR_OP_MOV,         {sourceIs<0, isIdentityMove>},                             removeInst},
    {NUR_OP_CMOV,        {alwaysHolds},                                             keepSource<2>},
    {NUR_OP_CMOV,        {neverHolds},                                              removeInst},
    {NUR_OP_SWIZZLE,     {sourceIs<2, isImmediateZero>},                            removeInst},
    {NUR_OP_CONVERT,     {sourceIs<0, hasTypeOfDest>},                              convertToMove},
    {NUR_OP_ADD,         {sourceIs<0, isZero>},                                     keepSource<1>},
    {NUR_OP_ADD,         {sourceIs<1, isZero>},                                     keepSource<0>},
    {NUR_OP_SUB,         {sourceIs<1, isZero>},                                     keepSource<0>},
    {NUR_OP_MUL,         {sourceIs<0, isOne>},                                      keepSource<1>},
    {NUR_OP_MUL,         {sourceIs<1, isOne>},                                      keepSource<0>},
    {NUR_OP_MUL,         {sourceIs<0, makesProductZero>},                           keepSource<0>},
    {NUR_OP_MUL,         {sourceIs<1, makesProductZero>},                           keepSource<1>},
    {NUR_OP_DIV,         {sourceIs<1, isPowerOfTwo>, sourceIs<0, isUnsigned>},      divideByShift},
    {NUR_OP_DIV,         {sourceIs<1, isImmediateOne>},                             keepSource<0>},
    {NUR_OP_DIV,         {sourceIs<1, isImmediateMinusOne>},                        keepNegated},
    {NUR_OP_PRE_DIV,     {nextMultipliesFactors, sourceIs<1, isImmediateOne>},      joinFactors},
    {NUR_OP_PRE_DIV,     {nextMultipliesFactors, sourceIs<1, isImmediateMinusOne>}, joinNegated},
    {NUR_OP_MOD,         {sourceIs<1, isPowerOfTwo>, sourceIs<0, isUnsigned>},      takeLowBits},
    {NUR_OP_AND_BITWISE, {sourceIs<1, hasAllBits>},                                 keepSource<0>},
    {NUR_OP_AND_BITWISE, {sourceIs<0, hasAllBits>},                                 keepSource<1>},
    {NUR_OP_AND_BITWISE, {sourceIs<0, isByteOrShort>, sourceIs<1, isShortMask>},    keepSource<0>},
    {NUR_OP_AND_BITWISE, {sourceIs<1, isByteOrShort>, sourceIs<0, isShortMask>},    keepSource<1>},
    {NUR_OP_AND_BITWISE, {sourceIs<0, isByte>, sourceIs<1, isByteMask>},            keepSource<0>},
    {NUR_OP_AND_BITWISE, {sourceIs<1, isByte>, sourceIs<0, isByteMask>},            keepSource<1>},
    {NUR_OP_LSHIFT,      {sourceIs<1, isZero>},                                     keepSource<0>},
    {NUR_OP_RSHIFT,      {sourceIs<1, isZero>},                                     keepSource<0>},
    {NUR_OP_MAD,         {sourceIs<0, makesProductZero>},                           keepSource<2>},
    {NUR_OP_MAD,         {sourceIs<1, makesProductZero>},                           keepSource<2>},
    {NUR_OP_MAD,         {sourceIs<0, isOne>, sourceIs<2, isZero>},                 keepSource<1>},
    {NUR_OP_MAD,         {sourceIs<1, isOne>, sourceIs<2, isZero>},                 keepSource<0>},
    {NUR_OP_CSELECT,     {alwaysHolds},                                             keepSource<1>},
    {NUR_OP_CSELECT,     {neverHolds},                                              keepSource<2>},
    {NUR_OP_SELECT,      {alwaysHolds},                                             keepSource<1>},
    {NUR_OP_SELECT,      {neverHolds},                                              keepSource<2>},
};
// clang-format on
static_assert(std::size(kRules) <= UINT8_MAX &&
              std::ranges::is_sorted(kRules, {}, &SimplifyRule::opcode));

// Where those of each opcode begin.
constexpr auto kFirstRules = [] {
    // Each rule adds one to all later opcodes, so an entry ends up as the number of rules with
    // smaller opcodes, which is the index of its own first rule. MOV has one rule and CMOV two, so
    // CMOV begins at 1 and SWIZZLE at 3. This works only because the table is sorted, and a byte
    // suffices because its size is limited; the assertion above guards both.
    std::array<uint8_t, NUR_OP_MAXOPCODE + 1> firsts = {};
    for (const SimplifyRule& rule : kRules) {
        for (uint32_t later = rule.opcode + 1; later < firsts.size(); ++later) ++firsts[later];
    }
    return firsts;
}();

// A check that was left out is null and counts as passed. The checks run in order and stop at the
// first failure.
bool applies(const SimplifyRule& rule, const NUR_Inst* inst) {
    return std::ranges::all_of(rule.checks,
                               [inst](TZC_SIMP_RULE_STEP holds) { return !holds || holds(inst); });
}

// ---- the established names of these checks and changes, for those who look one up

[[maybe_unused]] constexpr auto _TZC_SIMP_Func_IsIdentityMove = isIdentityMove;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_DestTypeIsSrc0Type = hasTypeOfDest;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_ImmIsZero = isImmediateZero;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_ImmIsOne = isImmediateOne;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_ImmIsMinusOne = isImmediateMinusOne;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_ImmIsPowerOfTwo = isPowerOfTwo;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_Is8BitType = isByte;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_Is8Or16BitType = isByteOrShort;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_IsConstZero = isZero;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_IsConstOne = isOne;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_IsConstAllOnes = hasAllBits;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_IsConst0xFFFF = isShortMask;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_IsConst0xFF = isByteMask;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_NextIsMulOfDest = nextMultipliesFactors;
// This is the bare question whether the condition can be evaluated; it says nothing about the
// outcome, nor about packed results as isConditionAlways does.
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_CondIsConst = NUR_Inst_CanEvaluateCondition;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_CondAlwaysTrue = alwaysHolds;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_CondAlwaysFalse = neverHolds;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_KeepSrc0 = keepSource<0>;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_KeepSrc1 = keepSource<1>;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_KeepSrc2 = keepSource<2>;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_KeepSrc0Div = keepSource<0>;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_KeepNegSrc0 = keepNegated;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_RemoveInst = removeInst;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_ConvertToMov = convertToMove;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_DivToRshift = divideByShift;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_ModToAnd = takeLowBits;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_MergePreDiv = joinFactors;
[[maybe_unused]] constexpr auto _TZC_SIMP_Func_MergePreDivNeg = joinNegated;

}  // namespace

// The end is where the next opcode begins, so an opcode without rules yields an empty span. The
// opcode must be less than NUR_OP_MAXOPCODE, as the entry behind it is read too.
std::span<const SimplifyRule> TZC_SIMP_GetRules(uint32_t opcode) {
    return {kRules + kFirstRules[opcode], kRules + kFirstRules[opcode + 1]};
}

// What an identity cannot pass on to a move: matrices, a result that is rounded or saturated as an
// integer or cut to a narrow type, and all that is done to an integer source but a negation.
bool isPlainEnough(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_MOV) return true;
    if (!fitsOneRegister(inst->dest->typeId)) return false;
    // CONVERT is let through because convertToMove itself clears the modifiers that a move cannot
    // have.
    if (inst->opcode != NUR_OP_CONVERT && inst->dest->modifier > NUR_DSTMOD_SAT1) return false;
    const uint32_t word = wordTypeOf(inst->dest->typeId);
    // INT32_MAX comes back unchanged only from a type that holds all its bits, so int and uint are
    // not narrow, while shorts and bytes are.
    const bool isNarrow = isIntegerType(word) && cutToWidth(INT32_MAX, word) != INT32_MAX;
    // All sources must pass and not just the one that will be kept, since the rule is not known
    // here.
    return std::ranges::all_of(sourcesOf(inst), [&](const NUR_Operand* source) {
        if (source->kind == NUR_OPND_UNDEF) return true;
        // Adding 0 to the int 0x12345 with a ushort result gives 0x2345, which a plain move would
        // not cut. Constants are exempt, so an int 0 beside a ushort source does not block the
        // rule.
        if (isNarrow && scalarTypeOf(source->typeId) != word &&
            !NUR_Operand_IsConstOrInitUniform(source))
            return false;
        return fitsOneRegister(source->typeId) && !source->leftShift &&
               (isFloatType(source->typeId) || source->modifier <= NUR_SRCMOD_NEG);
    });
}

const SimplifyRule* ruleFor(const NUR_Inst* inst) {
    for (const SimplifyRule& rule : TZC_SIMP_GetRules(inst->opcode)) {
        // The first rule whose checks hold decides. If the instruction is not plain enough, the
        // search ends, because that answer does not depend on the rule and would be the same for
        // later ones.
        if (applies(rule, inst)) return isPlainEnough(inst) ? &rule : nullptr;
    }
    return nullptr;
}

}  // namespace tzc
