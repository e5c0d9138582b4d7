// Conditions and arithmetic on constant operands.
#include "nur/constant/fold.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "nur/code/opcode_table.h"
#include "nur/views.h"
#include "support/numeric.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/operand.h"

using namespace tzc;

namespace {

constexpr uint32_t kChannels = NUR_CHANNEL_COUNT;

bool isFloat(uint32_t componentTypeId) {
    return componentTypeId == NUR_TYPE_FLOAT || componentTypeId == NUR_TYPE_HALF;
}

// Goes to half and back, so the result is still the bits of a float, but of a value that a half
// can hold: 0.1 becomes 0.0999755859375.
uint32_t roundToHalf(uint32_t floatBits) {
    return tzcFloat16ToFloat32(tzcFloat32ToFloat16(floatBits));
}

// The bits of a float as a comparison sees them: a constant of half type may not be rounded yet.
uint32_t comparable(uint32_t bits, uint32_t typeId) {
    return typeId == NUR_TYPE_HALF ? roundToHalf(bits) : bits;
}

// Whether NUR_ConditionOp_Evaluate() can tell. Of all else it says 0, whatever the values are.
bool isDecidedByValues(uint32_t condition, bool isFloatCompare, bool isSigned) {
    switch (condition) {
        case NUR_COND_AND:
        case NUR_COND_OR:
        case NUR_COND_XOR:
            return !isFloatCompare;
        case NUR_COND_ANYMSB:
        case NUR_COND_ALLMSB:
            return !isFloatCompare && !isSigned;  // of signed values it knows neither
        case NUR_COND_SELMSB:
            return true;
        default:
            // Relies on the order of the condition codes: the comparisons, with zero or with each
            // other, come up to LZ, while tests such as FIN and NAN come after it.
            return condition <= NUR_COND_LZ;
    }
}

// A register compared with itself. A NaN is no greater, less or equal to itself.
Verdict compareWithItself(uint32_t condition, uint32_t typeA, uint32_t typeB) {
    // These two are false for a NaN as well, so they need no look at the types. The others do: x
    // == x holds for an integer but not for a NaN.
    if (condition == NUR_COND_GT || condition == NUR_COND_LT) return Verdict::kFalse;
    const auto isNeverNan = [](uint32_t typeId) {
        return isBuiltinType(typeId) && builtinType(typeId).flags & NUR_BUILTIN_INTEGER_OR_BOOL;
    };
    if (!isNeverNan(typeA) || !isNeverNan(typeB)) return Verdict::kUnknown;
    // What is left here is GE, LE, EQ and NE, because decide() lets only comparisons of two
    // operands through.
    return condition == NUR_COND_NE ? Verdict::kFalse : Verdict::kTrue;
}

// The outcome of an instruction's condition, and of each channel when it is known.
Verdict decide(const NUR_Inst* inst, bool (&channels)[kChannels]) {
    // When this returns kUnknown, the channels may be unset or filled only in part, so they count
    // only with another verdict.
    const uint32_t condition = inst->condition;
    if (condition == NUR_COND_NONE) {
        std::fill_n(channels, kChannels, true);
        return Verdict::kTrue;
    }
    const bool looksAtBoth = !isOneOperandCondition(condition);
    if (inst->srcCount < (looksAtBoth ? 2 : 1)) return Verdict::kUnknown;

    NUR_Shader* shader = functionOf(inst)->shader;
    const NUR_Operand* a = inst->src[0];
    // The flag serves as an index: 1 for the second source, or 0 if the condition takes one
    // operand. Then b is a itself, and a missing second source is not read.
    const NUR_Operand* b = inst->src[looksAtBoth];
    const bool isConstant =
        NUR_Operand_IsConstOrInitUniform(a) && NUR_Operand_IsConstOrInitUniform(b);
    // Without constants there is still an answer if both sources are the same operand, but only
    // for GT to NE.
    if (!isConstant &&
        (!NUR_ConditionOp_IsTwoOperandCompare(condition) || !NUR_Operand_Identical(a, b, shader))) {
        return Verdict::kUnknown;
    }
    for (uint32_t i = 0; i < kChannels; ++i) {
        const Verdict verdict =
            isConstant ? evaluateCondition(condition,
                                           NUR_Operand_GetConstChannelValue(a, shader, i, nullptr),
                                           wordTypeOf(a->typeId),
                                           NUR_Operand_GetConstChannelValue(b, shader, i, nullptr),
                                           wordTypeOf(b->typeId))
                       : compareWithItself(condition, a->typeId, b->typeId);
        // One undecided channel leaves the whole condition undecided, even if the others would
        // settle it.
        if (verdict == Verdict::kUnknown) return verdict;
        channels[i] = verdict == Verdict::kTrue;
    }
    const auto holds = [](bool channel) { return channel; };
    const bool any = std::any_of(channels, channels + kChannels, holds);
    const bool all = std::all_of(channels, channels + kChannels, holds);
    // Vectors differ if any of their channels do, and are equal only if all are.
    const bool isAnyEnough =
        inst->opcode == NUR_OP_JMP_ANY || (inst->opcode == NUR_OP_JMPC && condition == NUR_COND_NE);
    // With (1,2,3,4) and (1,2,3,5) the channels of NE are false, false, false, true: a JMPC takes
    // the any of them and jumps. With EQ it needs all of them and does not.
    bool isTrue = isAnyEnough ? any : all;
    if (condition == NUR_COND_ANYMSB || condition == NUR_COND_ALLMSB) {
        // these give all channels the same answer
        isTrue = condition == NUR_COND_ANYMSB ? any : all;
        // Done after any and all are taken from the single channels, which this overwrites.
        std::fill_n(channels, kChannels, isTrue);
    }
    return isTrue ? Verdict::kTrue : Verdict::kFalse;
}

// Whether a move of the result can do what the destination asks for. It can still clamp to 0 and 1,
// but no longer round or saturate the operation itself.
bool keepsMeaningInMove(const NUR_Operand* dest) {
    return dest->modifier <= NUR_DSTMOD_SAT1 && dest->rounding == NUR_ROUND_NONE;
}

// Takes and gives the bits of floats. A division by zero follows the float rules and gives an
// infinity or a NaN. An opcode that is not listed gives 0, which cannot be told from a result of
// 0.0.
uint32_t calculateFloat(uint32_t opcode, uint32_t bitsA, uint32_t bitsB) {
    const float a = std::bit_cast<float>(bitsA);
    const float b = std::bit_cast<float>(bitsB);
    switch (opcode) {
        case NUR_OP_ADD:
            return std::bit_cast<uint32_t>(a + b);
        case NUR_OP_SUB:
            return std::bit_cast<uint32_t>(a - b);
        case NUR_OP_MUL:
            return std::bit_cast<uint32_t>(a * b);
        case NUR_OP_DIV:
            return std::bit_cast<uint32_t>(a / b);
        default:
            return 0;
    }
}

// Divides the magnitudes and then sets the sign, as INT32_MIN / -1 overflows in int32_t, which is
// undefined in C++. Here it wraps: 0x80000000 / 1 with equal signs stays 0x80000000. For -7 / 2
// this gives 7 / 2 = 3 and then -3, rounded toward zero. b must not be 0.
uint32_t divideSigned(uint32_t a, uint32_t b) {
    const auto magnitude = [](uint32_t value) { return value >> 31 ? 0 - value : value; };
    const uint32_t quotient = magnitude(a) / magnitude(b);
    return (a ^ b) >> 31 ? 0 - quotient : quotient;
}

// Signed integers are calculated as unsigned ones, which may wrap around.
uint32_t calculateInteger(uint32_t opcode, uint32_t a, uint32_t b, bool isSigned) {
    switch (opcode) {
        case NUR_OP_ADD:
            return a + b;
        case NUR_OP_SUB:
            return a - b;
        case NUR_OP_MUL:
            return a * b;
        case NUR_OP_DIV:
            // Must come before both divisions, as an integer division by zero is undefined in C++.
            if (b == 0) return 0;
            return isSigned ? divideSigned(a, b) : a / b;
        default:
            return 0;
    }
}

}  // namespace

// Gives the component type of a scalar or vector whose channel values fit the 32-bit words used
// here, else NUR_TYPE_UNKNOWN. The range test relies on the order of the type ids from FLOAT to
// UCHAR. Callers use the result as a truth value as well, so UNKNOWN has to be 0.
uint32_t tzc::wordTypeOf(uint32_t typeId) {
    if (!isBuiltinType(typeId) || builtinType(typeId).flags & NUR_BUILTIN_PACKED) {
        return NUR_TYPE_UNKNOWN;
    }
    const uint32_t component = builtinType(typeId).componentTypeId;
    return component == NUR_TYPE_BOOL ||
                   (component >= NUR_TYPE_FLOAT && component <= NUR_TYPE_UCHAR)
               ? component
               : uint32_t{NUR_TYPE_UNKNOWN};
}

// The types should be those of components, as decide() passes them after wordTypeOf(): the tests
// below compare them with scalar ids, which a vector type would miss.
Verdict tzc::evaluateCondition(uint32_t condition, uint32_t a, uint32_t typeA, uint32_t b,
                               uint32_t typeB) {
    if (condition == NUR_COND_NONE) return Verdict::kTrue;
    if (!wordTypeOf(typeA) || !wordTypeOf(typeB)) return Verdict::kUnknown;
    // The top bit of a narrow unsigned value is not that of its word.
    const bool looksAtTopBit = condition >= NUR_COND_ANYMSB && condition <= NUR_COND_SELMSB;
    // Only the first type matters, since these conditions look at a alone. A uchar of 0x80 lies in
    // its word as 0x00000080, whose bit 31 is clear.
    if (looksAtTopBit && (typeA == NUR_TYPE_UCHAR || typeA == NUR_TYPE_USHORT))
        return Verdict::kUnknown;
    const bool isFloatCompare = isFloat(typeA) || isFloat(typeB);
    if (isFloatCompare) {
        a = comparable(a, typeA);
        b = comparable(b, typeB);
        typeA = typeB = NUR_TYPE_FLOAT;
    } else if (builtinType(typeA).byteSize == builtinType(typeB).byteSize) {
        // A char of -56 equals a uchar of 200 here, since 200 cut to a char is 0xFFFFFFC8 too. For
        // whole words the cut changes nothing, but the first type still decides the signs: an int
        // of -1 is less than a uint of 1.
        b = cutToWidth(b, typeA);  // the chip goes by the first
        typeB = typeA;
    } else {  // the narrower one counts in full, as in C
        const auto isWord = [](uint32_t typeId) { return builtinType(typeId).byteSize == 4; };
        // A uchar of 200 and a short of -1 are both compared as int, so 200 is greater. A uint of
        // 5 and a char of -1 are compared as uint, where -1 is 0xFFFFFFFF and 5 is less.
        typeA = typeB = isWord(typeA) ? typeA : isWord(typeB) ? typeB : uint32_t{NUR_TYPE_INT};
    }
    // Read only now, as the branches above have replaced the types by the common one of the
    // comparison.
    const uint32_t flags = builtinType(typeA).flags | builtinType(typeB).flags;
    // Has to come before the evaluation, whose 0 for a condition it does not know would pass for
    // false.
    if (!isDecidedByValues(condition, isFloatCompare, flags & NUR_BUILTIN_SIGNED)) {
        return Verdict::kUnknown;
    }
    // The value need not be 1 to be true: AND of 6 and 3 gives 2.
    return NUR_ConditionOp_Evaluate(condition, a, typeA, b, typeB) ? Verdict::kTrue
                                                                   : Verdict::kFalse;
}

// Keeps the low bits and widens them again by the sign of the type: 200 as a char becomes
// 0xFFFFFFC8, and 0x1C8 as a uchar becomes 0xC8. Types other than these four leave the word as it
// is.
uint32_t tzc::cutToWidth(uint32_t value, uint32_t componentTypeId) {
    switch (componentTypeId) {
        case NUR_TYPE_CHAR:
            return static_cast<uint32_t>(static_cast<int8_t>(value));
        case NUR_TYPE_UCHAR:
            return static_cast<uint8_t>(value);
        case NUR_TYPE_SHORT:
            return static_cast<uint32_t>(static_cast<int16_t>(value));
        case NUR_TYPE_USHORT:
            return static_cast<uint16_t>(value);
        default:
            return value;
    }
}

// Saturates and drops the fraction: 3e9 gives 2147483647 as signed and 3000000000 as unsigned, and
// -1.5 gives -1 or 0.
uint32_t tzc::truncateToInteger(float value, bool isUnsigned) {
    // std::clamp() would let a NaN through, and converting that to an integer is undefined.
    if (std::isnan(value)) return 0;
    // The limits are doubles because a float cannot hold INT32_MAX or UINT32_MAX: both would round
    // up to a value out of range.
    const double low = isUnsigned ? 0.0 : INT32_MIN;
    const double high = isUnsigned ? UINT32_MAX : INT32_MAX;
    const double inRange = std::clamp(double{value}, low, high);
    // int64_t holds both ranges, and from there a negative value wraps to its two's complement
    // bits.
    return static_cast<uint32_t>(static_cast<int64_t>(inRange));
}

// ---- conditions

uint32_t NUR_Inst_CanEvaluateCondition(const NUR_Inst* inst) {
    // Needs no initial values, as the channels are not used here.
    bool channels[kChannels];
    return opcodeInfo(inst->opcode).flags & NUR_OPF_HAS_CONDITION &&
           decide(inst, channels) != Verdict::kUnknown;
}

// Gives 0 both for a false condition and for one that cannot be told, so ask
// NUR_Inst_CanEvaluateCondition() first. That one also checks that the opcode has a condition,
// which this does not. outChannels may be null, else it needs room for kChannels words.
uint32_t NUR_Inst_EvaluateCondition(const NUR_Inst* inst, uint32_t* outChannels) {
    // Cleared because decide() may return before it has set them, and they are copied out
    // regardless.
    bool channels[kChannels] = {};
    const Verdict verdict = decide(inst, channels);
    if (outChannels) std::copy_n(channels, kChannels, outChannels);
    return verdict == Verdict::kTrue;
}

// ---- arithmetic

uint32_t NUR_Inst_IsConstArith(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (opcode != NUR_OP_ADD && opcode != NUR_OP_SUB && opcode != NUR_OP_MUL &&
        opcode != NUR_OP_DIV) {
        return 0;
    }
    // NUR_Inst_EvaluateConstResult() reads the destination without a test, so one without it must
    // be refused here.
    if (!inst->dest || inst->srcCount != 2 || !keepsMeaningInMove(inst->dest)) return 0;
    // Halves are calculated as floats, whose bits are others.
    const auto canCalculate = [](uint32_t componentTypeId) {
        return componentTypeId != NUR_TYPE_UNKNOWN && componentTypeId != NUR_TYPE_HALF;
    };
    uint32_t flags = 0;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        if (!NUR_Operand_IsConstOrInitUniform(source)) return 0;
        const uint32_t typeId = wordTypeOf(source->typeId);
        if (!canCalculate(typeId)) return 0;
        flags |= builtinType(typeId).flags;
    }
    const uint32_t destType = wordTypeOf(inst->dest->typeId);
    if (!canCalculate(destType)) return 0;
    // The value is written as bits, so it must be of the kind that the destination takes. Of
    // integers only a quotient depends on their signs.
    const auto kindOf = [opcode](uint32_t typeFlags) -> uint32_t {
        if (typeFlags & NUR_BUILTIN_FLOAT) return NUR_BUILTIN_FLOAT;
        // A sum, difference or product has the same low bits whatever the signs are. A quotient
        // does not: 0xFFFFFFFE / 2 is 0x7FFFFFFF as unsigned but -1 as signed.
        return opcode == NUR_OP_DIV ? typeFlags & NUR_BUILTIN_SIGNED : 0;
    };
    return kindOf(flags) == kindOf(builtinType(destType).flags);
}

// Float wins over half, and half over the integers, which count as signed if either is: a char and
// a uchar give INT, two uchars give UINT. outType may be null. The bitwise operations work on the
// raw words whatever the types are.
uint32_t NUR_Const_EvaluateBinaryOp(uint32_t opcode, uint32_t a, uint32_t typeA, uint32_t b,
                                    uint32_t typeB, uint32_t* outType) {
    const bool isSingle = typeA == NUR_TYPE_FLOAT || typeB == NUR_TYPE_FLOAT;
    const bool isHalf = !isSingle && (typeA == NUR_TYPE_HALF || typeB == NUR_TYPE_HALF);
    const bool isSigned =
        (builtinType(typeA).flags | builtinType(typeB).flags) & NUR_BUILTIN_SIGNED;
    if (outType) {
        *outType = isSingle   ? NUR_TYPE_FLOAT
                   : isHalf   ? NUR_TYPE_HALF
                   : isSigned ? NUR_TYPE_INT
                              : NUR_TYPE_UINT;
    }
    switch (opcode) {
        case NUR_OP_AND_BITWISE:
            return a & b;
        case NUR_OP_OR_BITWISE:
            return a | b;
        case NUR_OP_XOR_BITWISE:
            return a ^ b;
        default:
            if (isSingle) return calculateFloat(opcode, a, b);
            // Halves come in as the bits of floats and leave as such, only rounded to what a half
            // can hold.
            if (isHalf) return roundToHalf(calculateFloat(opcode, a, b));
            return calculateInteger(opcode, a, b, isSigned);
    }
}

// Returns with outValues untouched if there are fewer than two sources or the opcode does not work
// by component. Callers should have the answer of NUR_Inst_IsConstArith() before, since neither
// constant sources nor a usable destination type are checked here.
void NUR_Inst_EvaluateConstResult(const NUR_Inst* inst, uint32_t* outValues) {
    if (inst->srcCount < 2 || !(opcodeInfo(inst->opcode).flags & NUR_OPF_COMPONENTWISE)) return;
    NUR_Shader* shader = functionOf(inst)->shader;
    const uint32_t destType = wordTypeOf(inst->dest->typeId);
    // The chip reads a source as it writes the result: a uchar of 200, divided as a char, is -56.
    const auto asResult = [destType](uint32_t bits, uint32_t typeId) {
        const NUR_BuiltinTypeInfo &from = builtinType(typeId), &to = builtinType(destType);
        const bool areAlike =
            !((from.flags | to.flags) & NUR_BUILTIN_FLOAT) && from.byteSize == to.byteSize;
        // With another size the value stays whole: a uchar of 200 that is divided into an int is
        // still 200.
        return areAlike ? cutToWidth(bits, destType) : bits;
    };
    for (uint32_t i = 0; i < kChannels; ++i) {
        // The swizzle of a destination is its write mask. The entries of channels outside it keep
        // what the caller had there.
        if (!nurEnableHas(inst->dest->swizzle, i)) continue;
        uint32_t typeA;
        uint32_t typeB;
        const uint32_t a = NUR_Operand_GetConstChannelValue(inst->src[0], shader, i, &typeA);
        const uint32_t b = NUR_Operand_GetConstChannelValue(inst->src[1], shader, i, &typeB);
        const uint32_t result = NUR_Const_EvaluateBinaryOp(inst->opcode, asResult(a, typeA), typeA,
                                                           asResult(b, typeB), typeB, nullptr);
        // The calculation is done in 32 bits, so a narrow result has yet to wrap: 100 + 100 into a
        // char is 200, which becomes -56.
        outValues[i] = cutToWidth(result, destType);
    }
}
