// The arithmetic of constant folding, which load-time constants share.
#include "legacy/opt/passes/arithmetic.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

#include "nur/constant/fold.h"

namespace tzc::sl::opt {

namespace {

// The top bit is the sign of a float as well as of a 32-bit integer, so applyModifiers() uses this
// one mask for both.
constexpr uint32_t kSignBit = 0x80000000;

// Relies on the order of the formats: what lies behind ztSL_UINT16 is no integer here, and neither
// is ztSL_FLOAT.
bool isInteger(uint32_t format) {
    return format != ztSL_FLOAT && format <= ztSL_UINT16;
}

// The table is indexed without a test, so the format must be at most ztSL_UINT16. Callers make
// sure of that first, and a new format in that range needs an entry at its place.
uint32_t nurTypeOf(uint32_t format) {
    static constexpr uint32_t kTypes[] = {NUR_TYPE_FLOAT, NUR_TYPE_INT,   NUR_TYPE_UINT,
                                          NUR_TYPE_UINT,  NUR_TYPE_CHAR,  NUR_TYPE_UCHAR,
                                          NUR_TYPE_SHORT, NUR_TYPE_USHORT};
    return kTypes[format];
}

// An integer in an operation of floats gives its number here. In a register its bits would be read,
// so front ends give constants the format of the operation.
float asFloat(uint32_t bits, uint32_t format) {
    if (format == ztSL_FLOAT) return std::bit_cast<float>(bits);
    // The bits 0xFFFFFFFF give -1 for a signed format, but 4294967296 for an unsigned one, as a
    // float cannot hold 4294967295.
    return isSigned(format) ? static_cast<float>(static_cast<int32_t>(bits))
                            : static_cast<float>(bits);
}

// A NaN fails both comparisons and comes out as 1. -0 becomes +0.
float saturated(float value) {
    return value <= 0 ? 0 : value < 1 ? value : 1;
}

// How many sources it has; 0 for an opcode that is left to the chip. Of all others floatResult() or
// integerResult() must know the result. What floatResult() knows besides is for load-time
// constants, which the driver computes in any case.
uint32_t foldedSourceCount(uint32_t opcode, bool isFloatResult) {
    switch (opcode) {
        case ztSL_MOV:
        case ztSL_ABS:
            return 1;
        case ztSL_I2F:
        case ztSL_SAT:
        case ztSL_RCP:
        case ztSL_RSQ:
        case ztSL_LOG:
        case ztSL_FRAC:
        case ztSL_FLOOR:
        case ztSL_CEIL:
            // With a target that is no float these give 0, since integerResult() has no case for
            // them.
            return isFloatResult ? 1 : 0;
        case ztSL_F2I:
        case ztSL_NOT_BITWISE:
            return isFloatResult ? 0 : 1;
        case ztSL_ADD:
        case ztSL_SUB:
        case ztSL_MUL:
        case ztSL_MAX:
        case ztSL_MIN:
        case ztSL_POW:
        case ztSL_DIV:
            return 2;
        case ztSL_MOD:
        case ztSL_AND_BITWISE:
        case ztSL_OR_BITWISE:
        case ztSL_XOR_BITWISE:
        case ztSL_LSHIFT:
        case ztSL_RSHIFT:
            return isFloatResult ? 0 : 2;
        default:
            return 0;
    }
}

}  // namespace

// The absolute value is taken before the minus, so both together give -|x|: 1.5 is 0x3FC00000 and
// becomes 0xBFC00000, which is -1.5. Formats that are neither float nor integer keep their bits,
// whatever the modifiers.
uint32_t applyModifiers(const Source& source, uint32_t bits) {
    if (isFloat(source.format))
        return (source.absolute ? bits & ~kSignBit : bits) ^ (source.negate ? kSignBit : 0);
    if (!isInteger(source.format)) return bits;
    const uint32_t type = nurTypeOf(source.format);
    bits = cutToWidth(bits, type);
    if (source.absolute && isSigned(source.format) && bits & kSignBit) bits = 0 - bits;
    // Negating can leave the width of a narrow type: 0 - 1 is 0xFFFFFFFF, too wide for 8 unsigned
    // bits. So the result is cut once more.
    return cutToWidth(source.negate ? 0 - bits : bits, type);
}

uint32_t roundToInteger(double value, bool isSigned) {
    if (std::isnan(value)) return 0;
    // The clamping must come before the cast, which is undefined for a double out of range. Going
    // through int64_t lets one path serve both signs: -2.5 becomes -3, so 0xFFFFFFFD if signed and
    // 0 if not.
    const double low = isSigned ? INT32_MIN : 0, high = isSigned ? INT32_MAX : double{UINT32_MAX};
    return static_cast<uint32_t>(static_cast<int64_t>(std::clamp(std::round(value), low, high)));
}

// Gives nothing for an opcode it does not know. Opcodes with one source ignore b.
std::optional<float> floatResult(uint32_t opcode, float a, float b) {
    // As a double it selects the double versions of the functions below, whose result is rounded
    // to float only on return.
    const double wide = a;
    switch (opcode) {
        case ztSL_MOV:
            return a;
        case ztSL_SAT:
            return saturated(a);
        case ztSL_ABS:
            return std::fabs(a);
        case ztSL_NEG:
            // Unlike flipping the sign bit, this gives +0 for an a of +0.
            return 0 - a;
        case ztSL_SIGN:
            return (a > 0) - (a < 0);
        case ztSL_RCP:
            return 1 / a;
        case ztSL_RSQ:
            return 1 / std::sqrt(wide);
        case ztSL_SQRT:
            return std::sqrt(a);
        case ztSL_LOG:  // not log2(), whose last bits differ
            return std::log(wide) / std::numbers::ln2;
        case ztSL_EXP:
            return std::pow(2.0, wide);
        case ztSL_FRAC:
            // Counts up from the next lower integer, also below zero: -0.25 gives -0.25 - (-1) =
            // 0.75.
            return a - std::floor(a);
        case ztSL_FLOOR:
            return std::floor(a);
        case ztSL_CEIL:
            return std::ceil(a);
        case ztSL_SIN:
            return std::sin(wide);
        case ztSL_COS:
            return std::cos(wide);
        case ztSL_TAN:
            return std::tan(wide);
        case ztSL_ASIN:
            return std::asin(wide);
        case ztSL_ACOS:
            return std::acos(wide);
        case ztSL_ATAN:
            return std::atan(wide);
        case ztSL_ADD:
            return a + b;
        case ztSL_SUB:
            return a - b;
        case ztSL_MUL:
            return a * b;
        case ztSL_DIV:
            return a / b;
        // The chip keeps the first when one is no number.
        case ztSL_MAX:
            return a <= b ? b : a;
        case ztSL_MIN:
            return a >= b ? b : a;
        case ztSL_POW:
            return std::pow(wide, double{b});
        case ztSL_STEP:
            return a <= b;
        default:
            return std::nullopt;
    }
}

// Works on 64-bit copies where the sign matters, so that INT32_MIN / -1 or its absolute value does
// not overflow; the return keeps the low 32 bits, 0x80000000. Adding, subtracting and multiplying
// give the same low bits for both signs and use a and b as they are.
std::optional<uint32_t> integerResult(uint32_t opcode, bool isSigned, uint32_t a, uint32_t b) {
    const auto widen = [&](uint32_t bits) {
        return isSigned ? int64_t{static_cast<int32_t>(bits)} : int64_t{bits};
    };
    const int64_t x = widen(a), y = widen(b);
    switch (opcode) {
        case ztSL_MOV:
            return a;
        case ztSL_ABS:
            return std::abs(x);
        case ztSL_NEG:
            return -x;
        case ztSL_NOT_BITWISE:
            return ~a;
        case ztSL_ADD:
            return a + b;
        case ztSL_SUB:
            return a - b;
        case ztSL_MUL:
            return a * b;
        case ztSL_DIV:
            return y ? x / y : 0;
        case ztSL_MOD:
            // The remainder has the sign of x: -7 % 3 is -1. For a divisor of 0 it is x itself,
            // while the quotient above is 0.
            return y ? x % y : x;
        case ztSL_MAX:
            return std::max(x, y);
        case ztSL_MIN:
            return std::min(x, y);
        case ztSL_POW:
            // Computed in floating point, then rounded and clamped: 2 to the -1 is 0.5 and gives
            // 1, and 2 to the 40 gives 2147483647 if signed.
            return roundToInteger(std::pow(x, y), isSigned);
        case ztSL_AND_BITWISE:
            return a & b;
        case ztSL_OR_BITWISE:
            return a | b;
        case ztSL_XOR_BITWISE:
            return a ^ b;
        case ztSL_LSHIFT:
            // C++ leaves a shift by 32 or more bits undefined for 32-bit values, so only the low
            // five bits of b count: 33 shifts by 1.
            return a << b % 32;
        case ztSL_RSHIFT:
            // Shifting the widened x brings in copies of the sign: 0xFFFFFFF8 by 1 gives
            // 0xFFFFFFFC if signed, 0x7FFFFFFC if not.
            return x >> b % 32;
        default:
            return std::nullopt;
    }
}

std::optional<uint32_t> ztOpt_EvaluateConstantCode(const ztSL_INSTRUCTION& inst) {
    const uint32_t format = inst.target.format;
    const bool isFloatResult = format == ztSL_FLOAT;
    const uint32_t count = foldedSourceCount(inst.opcode, isFloatResult);
    if (!count || inst.rounding || format > ztSL_UINT16 || (inst.saturate && !isFloatResult) ||
        (format == ztSL_BOOL && inst.opcode != ztSL_MOV))
        return std::nullopt;
    // With one source, b is source 0 again, so the tests and modifiers below need no special case.
    const Source a = sourceOf(inst, 0), b = sourceOf(inst, count - 1);
    if (!a.isConstant() || !b.isConstant() || a.format > ztSL_UINT16 || b.format > ztSL_UINT16 ||
        (inst.opcode == ztSL_MOV && a.format != format))
        return std::nullopt;
    const uint32_t x = applyModifiers(a, a.bits()), y = applyModifiers(b, b.bits());
    if (isFloatResult) {
        // Returns the bits untouched, so that even a NaN constant is copied, which the test
        // further down would refuse.
        if (inst.opcode == ztSL_MOV && !inst.saturate) return x;
        if (inst.opcode == ztSL_I2F && !isInteger(a.format)) return std::nullopt;
        // The chip takes the power of the absolute value.
        if (inst.opcode == ztSL_POW && asFloat(x, a.format) < 0) return std::nullopt;
        // The result can be dereferenced because foldedSourceCount() let pass only opcodes that
        // floatResult() knows. I2F is the exception and goes in as a MOV, since asFloat() has
        // already converted the number.
        const float result =
            *floatResult(inst.opcode == ztSL_I2F ? uint32_t{ztSL_MOV} : inst.opcode,
                         asFloat(x, a.format), asFloat(y, b.format));
        // 0 / 0 is thus not folded, while 1 / 0 becomes infinity. The test must precede the
        // saturation, which would turn a NaN into 1.
        if (std::isnan(result)) return std::nullopt;
        return std::bit_cast<uint32_t>(inst.saturate ? saturated(result) : result);
    }
    if (inst.opcode == ztSL_F2I) {
        if (a.format != ztSL_FLOAT || format > ztSL_UINT) return std::nullopt;
        return truncateToInteger(std::bit_cast<float>(x), !isSigned(format));
    }
    if (!isInteger(a.format) || !isInteger(b.format)) return std::nullopt;
    // ABS asks what it reads whether it has a sign.
    const uint32_t by = inst.opcode == ztSL_ABS ? +a.format : format, type = nurTypeOf(by);
    // The operands are cut to the type they are calculated in, the result to that of the target:
    // 200 + 100 in 8 unsigned bits gives 44. For an ABS from signed to unsigned the two types
    // differ: 0xFFFFFFFB is read as -5 and gives 5.
    return cutToWidth(
        *integerResult(inst.opcode, isSigned(by), cutToWidth(x, type), cutToWidth(y, type)),
        nurTypeOf(format));
}

std::optional<bool> conditionHolds(uint32_t condition, uint32_t a, uint32_t b, uint32_t format) {
    static constexpr uint32_t kConditions[] = {
        // by ztSL_CONDITION
        NUR_COND_NONE, NUR_COND_NE,  NUR_COND_LE,  NUR_COND_LT,  NUR_COND_EQ, NUR_COND_GT,
        NUR_COND_GE,   NUR_COND_AND, NUR_COND_OR,  NUR_COND_XOR, NUR_COND_NZ, NUR_COND_NOT,
        NUR_COND_GEZ,  NUR_COND_GZ,  NUR_COND_LEZ, NUR_COND_LZ};
    // Comes first, so it holds even for a format that the next line refuses.
    if (condition == ztSL_ALWAYS) return true;
    if (condition >= std::size(kConditions) || format > ztSL_UINT16) return std::nullopt;
    const uint32_t type = nurTypeOf(format);
    const Verdict verdict = evaluateCondition(kConditions[condition], a, type, b, type);
    // An undecided comparison must stay apart from false, or a caller would take the condition as
    // refuted.
    if (verdict == Verdict::kUnknown) return std::nullopt;
    return verdict == Verdict::kTrue;
}

}  // namespace tzc::sl::opt
