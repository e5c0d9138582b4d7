// What an instruction makes of constants, one channel at a time. Whatever the chip might do in
// another way than the table says is not constant.
#include "opt/constants/state.h"

#include <cmath>

#include "nur/code/conditions.h"
#include "nur/constant/fold.h"
#include "support/numeric.h"
#include "tzc/nur/constant.h"

namespace tzc {
namespace {

using Result = std::optional<uint32_t>;

constexpr uint32_t kSignBit = 0x80000000;

float asFloat(uint32_t bits) {
    return std::bit_cast<float>(bits);
}
uint32_t bitsOf(double value) {
    return std::bit_cast<uint32_t>(static_cast<float>(value));
}
bool isSigned(uint32_t typeId) {
    return typeFlagsOf(typeId) & NUR_BUILTIN_SIGNED;
}
int64_t asInteger(uint32_t bits, uint32_t typeId) {
    return isSigned(typeId) ? int64_t{static_cast<int32_t>(bits)} : int64_t{bits};
}

// The result as this pass holds it: cut to its type, and a half as the float of the same value.
uint32_t narrowed(uint32_t bits, uint32_t typeId) {
    return typeId == NUR_TYPE_HALF ? tzcFloat16ToFloat32(tzcFloat32ToFloat16(bits))
                                   : cutToWidth(bits, typeId);
}

uint32_t negated(uint32_t bits, uint32_t typeId) {
    return isFloatType(typeId) ? bits ^ kSignBit : 0 - bits;
}
uint32_t absolute(uint32_t bits, uint32_t typeId) {
    return bits & kSignBit && (isFloatType(typeId) || isSigned(typeId)) ? negated(bits, typeId)
                                                                        : bits;
}

// The operation at hand: its opcode, the scalar type of its result, and its sources.
struct Operation {
    uint32_t opcode;
    uint32_t typeId;
    TZC_CPF_CONST a;
    TZC_CPF_CONST b;
};

// Moves bits. A half is held as a float of the same value, so its own bits are not at hand when
// another type reads them. What a narrower type would make of the rest is left to the chip.
Result foldMove(const Operation& op) {
    const bool isHalf = op.typeId == NUR_TYPE_HALF;
    if (isHalf != (op.a.typeId == NUR_TYPE_HALF) || cutToWidth(op.a.bits, op.typeId) != op.a.bits)
        return std::nullopt;
    return op.a.bits;
}

Result foldConversion(const Operation& op) {
    if (op.typeId == NUR_TYPE_BOOL || op.a.typeId == NUR_TYPE_BOOL) return std::nullopt;
    if (isFloatType(op.typeId) == isFloatType(op.a.typeId)) return op.a.bits;
    if (isFloatType(op.typeId))
        return bitsOf(static_cast<double>(asInteger(op.a.bits, op.a.typeId)));
    const uint32_t whole = truncateToInteger(asFloat(op.a.bits), !isSigned(op.typeId));
    return cutToWidth(whole, op.typeId) == whole ? Result(whole) : std::nullopt;
}

Result foldBinary(const Operation& op) {
    return NUR_Const_EvaluateBinaryOp(op.opcode, op.a.bits, op.typeId, op.b.bits, op.typeId,
                                      nullptr);
}

// What the chip makes of a division by 0 is its own business.
Result foldQuotient(const Operation& op) {
    return op.b.bits ? foldBinary(op) : std::nullopt;
}

Result foldRemainder(const Operation& op) {
    if (isFloatType(op.typeId)) {
        const float a = asFloat(op.a.bits);
        const float b = asFloat(op.b.bits);
        const float whole = b * (op.opcode == NUR_OP_MOD ? std::floor(a / b) : std::trunc(a / b));
        return bitsOf(a - whole);
    }
    // a - b * (a / b), whatever the chip makes of the division.
    if (!op.b.bits) return op.a.bits;
    return static_cast<uint32_t>(asInteger(op.a.bits, op.typeId) % asInteger(op.b.bits, op.typeId));
}

Result foldHighProduct(const Operation& op) {
    const uint64_t product = static_cast<uint64_t>(asInteger(op.a.bits, op.typeId)) *
                             static_cast<uint64_t>(asInteger(op.b.bits, op.typeId));
    return static_cast<uint32_t>(product >> 8 * builtinType(op.typeId).byteSize);
}

Result foldShift(const Operation& op) {
    const uint32_t count = op.b.bits % 32;
    if (count >= 8 * builtinType(op.typeId).byteSize) return std::nullopt;
    if (op.opcode == NUR_OP_LSHIFT) return op.a.bits << count;
    return static_cast<uint32_t>(asInteger(op.a.bits, op.typeId) >> count);
}

Result foldHighestBit(const Operation& op) {
    const int64_t a = asInteger(op.a.bits, op.a.typeId);
    return static_cast<uint32_t>(std::bit_width(static_cast<uint64_t>(a < 0 ? ~a : a)) - 1);
}

// What the sources and the result must be.
enum class Domain {
    kAny,
    kBits,   // no halves, which are held as floats and not by their own bits
    kAlike,  // all floats or all integers
    kFloats,
    kIntegers,
};

struct Folding {
    uint32_t opcode;
    uint32_t sourceCount;
    Domain domain;
    Result (*fold)(const Operation& op);
};

template <double (*kFunction)(double)>
Result foldFunction(const Operation& op) {
    return bitsOf(kFunction(asFloat(op.a.bits)));
}
double reciprocal(double x) {
    return 1 / x;
}
double reciprocalRoot(double x) {
    return 1 / std::sqrt(x);
}

constexpr Folding kFoldings[] = {
    {NUR_OP_MOV, 1, Domain::kAny, foldMove},
    {NUR_OP_MOVA, 1, Domain::kAlike, foldMove},
    {NUR_OP_CONVERT, 1, Domain::kAny, foldConversion},
    {NUR_OP_I2I, 1, Domain::kIntegers, foldConversion},
    {NUR_OP_I2F, 1, Domain::kAny, foldConversion},
    {NUR_OP_F2I, 1, Domain::kAny, foldConversion},
    {NUR_OP_ABS, 1, Domain::kAlike,
     [](const Operation& op) { return Result(absolute(op.a.bits, op.a.typeId)); }},
    {NUR_OP_NEG, 1, Domain::kAlike,
     [](const Operation& op) { return Result(negated(op.a.bits, op.typeId)); }},
    {NUR_OP_FLOOR, 1, Domain::kFloats, foldFunction<::floor>},
    {NUR_OP_CEIL, 1, Domain::kFloats, foldFunction<::ceil>},
    {NUR_OP_LOG2, 1, Domain::kFloats, foldFunction<::log2>},
    {NUR_OP_RCP, 1, Domain::kFloats, foldFunction<reciprocal>},
    {NUR_OP_RSQ, 1, Domain::kFloats, foldFunction<reciprocalRoot>},
    {NUR_OP_SQRT, 1, Domain::kFloats, foldFunction<::sqrt>},
    {NUR_OP_ADD, 2, Domain::kAlike, foldBinary},
    {NUR_OP_SUB, 2, Domain::kAlike, foldBinary},
    {NUR_OP_MUL, 2, Domain::kAlike, foldBinary},
    {NUR_OP_DIV, 2, Domain::kIntegers, foldQuotient},
    {NUR_OP_MOD, 2, Domain::kAlike, foldRemainder},
    {NUR_OP_REM, 2, Domain::kAlike, foldRemainder},
    {NUR_OP_MULHI, 2, Domain::kIntegers, foldHighProduct},
    {NUR_OP_AND_BITWISE, 2, Domain::kBits, foldBinary},
    {NUR_OP_OR_BITWISE, 2, Domain::kBits, foldBinary},
    {NUR_OP_XOR_BITWISE, 2, Domain::kBits, foldBinary},
    {NUR_OP_NOT_BITWISE, 1, Domain::kBits, [](const Operation& op) { return Result(~op.a.bits); }},
    {NUR_OP_LSHIFT, 2, Domain::kIntegers, foldShift},
    {NUR_OP_RSHIFT, 2, Domain::kIntegers, foldShift},
    {NUR_OP_LOGICAL_NOT, 1, Domain::kIntegers,
     [](const Operation& op) { return Result(op.a.bits == 0); }},
    {NUR_OP_BITFIND_MSB, 1, Domain::kIntegers, foldHighestBit},
    {NUR_OP_BITFIND_LSB, 1, Domain::kIntegers,
     [](const Operation& op) {
         return Result(op.a.bits ? std::countr_zero(op.a.bits) : UINT32_MAX);
     }},
};

constexpr auto kFoldingByOpcode = [] {
    std::array<const Folding*, NUR_OP_BITFIND_LSB + 1> table = {};
    for (const Folding& folding : kFoldings) table[folding.opcode] = &folding;
    return table;
}();

const Folding* foldingOf(uint32_t opcode) {
    return opcode < kFoldingByOpcode.size() ? kFoldingByOpcode[opcode] : nullptr;
}

bool isIn(Domain domain, const Operation& op) {
    const bool areAlike =
        areSameClass(op.typeId, op.a.typeId) && areSameClass(op.typeId, op.b.typeId);
    switch (domain) {
        case Domain::kAny:
            return true;
        case Domain::kBits:
            return op.typeId != NUR_TYPE_HALF && op.a.typeId != NUR_TYPE_HALF &&
                   op.b.typeId != NUR_TYPE_HALF;
        case Domain::kAlike:
            return areAlike;
        case Domain::kFloats:
            return areAlike && isFloatType(op.typeId);
        case Domain::kIntegers:
            return areAlike && !isFloatType(op.typeId);
    }
    return false;
}

// A selection picks a source. COMPARE, SET and CMP give 0 where the condition fails.
Result foldConditional(const NUR_Inst* inst, uint32_t typeId,
                       std::span<const MaybeConstant, 3> sources) {
    const std::optional<bool> holds = foldCondition(inst, sources);
    if (!holds) return std::nullopt;
    if (isSelection(inst->opcode)) {
        const MaybeConstant& chosen = sources[*holds ? 1 : 2];
        return chosen ? foldMove({NUR_OP_MOV, typeId, *chosen}) : std::nullopt;
    }
    if (!*holds) return 0;
    if (inst->opcode == NUR_OP_CMP)
        return sources[2] ? foldMove({NUR_OP_MOV, typeId, *sources[2]}) : std::nullopt;
    if (isFloatType(typeId)) return bitsOf(1);
    return inst->opcode == NUR_OP_SET ? 1 : cutToWidth(UINT32_MAX, typeId);
}

}  // namespace

uint32_t tzcCPF_GetComponentType(uint32_t typeId) {
    return fitsOneRegister(typeId) ? wordTypeOf(typeId) : uint32_t{NUR_TYPE_UNKNOWN};
}

bool isFoldable(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    const bool compares = opcode == NUR_OP_COMPARE || opcode == NUR_OP_SET || opcode == NUR_OP_CMP;
    // ANYMSB and ALLMSB look at all channels together, and here one is known at a time.
    return (foldingOf(opcode) || compares || isSelection(opcode)) &&
           inst->condition != NUR_COND_ANYMSB && inst->condition != NUR_COND_ALLMSB;
}

std::optional<bool> foldCondition(const NUR_Inst* inst, std::span<const MaybeConstant, 3> sources) {
    if (inst->condition == NUR_COND_NONE) return true;
    const MaybeConstant& a = sources[0];
    const MaybeConstant& b = sources[isOneOperandCondition(inst->condition) ? 0 : 1];
    if (!a || !b) return std::nullopt;
    const Verdict verdict =
        evaluateCondition(inst->condition, a->bits, a->typeId, b->bits, b->typeId);
    if (verdict == Verdict::kUnknown) return std::nullopt;
    return verdict == Verdict::kTrue;
}

std::optional<uint32_t> foldChannel(const NUR_Inst* inst,
                                    std::span<const MaybeConstant, 3> sources) {
    const uint32_t typeId = tzcCPF_GetComponentType(inst->dest->typeId);
    if (!typeId || isModifiedOrShifted(inst->dest)) return std::nullopt;
    const Folding* folding = foldingOf(inst->opcode);
    if (!folding) return foldConditional(inst, typeId, sources);

    const MaybeConstant& a = sources[0];
    const MaybeConstant& b = sources[folding->sourceCount - 1];  // a single source stands for both
    if (!a || !b) {
        // Outside kernels 0 times whatever the other one holds is taken for 0, even if that may be
        // infinite.
        const bool isProduct = inst->opcode == NUR_OP_MUL || inst->opcode == NUR_OP_MULHI;
        const MaybeConstant& known = a ? a : b;
        return isProduct && known && !known->bits && !heedsNaN(inst, inst->src[0]) ? Result(0)
                                                                                   : std::nullopt;
    }
    Operation op = {inst->opcode, typeId, *a, *b};
    // An operation with two sources reads them as it writes its result: a uchar of 200, divided as
    // a char, is -56.
    if (folding->sourceCount == 2)
        for (TZC_CPF_CONST* source : {&op.a, &op.b})
            source->bits = cutToWidth(source->bits, typeId);
    const Result result = isIn(folding->domain, op) ? folding->fold(op) : std::nullopt;
    return result ? Result(narrowed(*result, typeId)) : std::nullopt;
}

MaybeConstant applyModifiers(const NUR_Operand* source, TZC_CPF_CONST constant) {
    if (!isModifiedOrShifted(source)) return constant;
    auto& [bits, typeId] = constant;
    if (source->modifier & NUR_SRCMOD_X3 || source->rounding ||
        (source->leftShift && (source->modifier || isFloatType(typeId)))) {
        return std::nullopt;
    }
    const bool isAbsolute = source->modifier & NUR_SRCMOD_ABS;
    if (isAbsolute) bits = absolute(bits, typeId);
    if (source->modifier & NUR_SRCMOD_NEG &&
        !(isAbsolute && source->modifierOrder == NUR_MODORDER_NEG_FIRST))
        bits = negated(bits, typeId);
    bits <<= source->leftShift;
    return cutToWidth(bits, typeId) == bits ? MaybeConstant(constant) : std::nullopt;
}

}  // namespace tzc
