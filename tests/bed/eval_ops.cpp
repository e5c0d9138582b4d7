/*
 * Computes one channel of a single operation, condition or conversion on raw 32-bit words, with an
 * EvalType saying how the bits are read. evalChannel tries the operations that only see bits
 * first, then goes to the float table, or for integers to the table that ignores the sign and last
 * to the one that depends on it. evalCondition and evalConvert choose by type in a similar way,
 * and share the bit casts and the clamping helpers. Nothing is kept between calls. An opcode,
 * condition or rounding that no table knows comes back as an empty optional, which is passed up
 * unchanged.
 */
#include "bed/eval_ops.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "nur/type_table.h"
#include "tzc/nur.h"

using namespace tzc;

namespace {

// Reinterprets the bits and converts nothing: 0x3f800000 becomes 1.0f. Numeric conversion is the
// work of evalConvert.
float asFloat(uint32_t bits) {
    return std::bit_cast<float>(bits);
}
uint32_t bitsOf(float value) {
    return std::bit_cast<uint32_t>(value);
}
int32_t asInt(uint32_t bits) {
    return static_cast<int32_t>(bits);
}

// The value of an integer in more bits than any operation on two of them needs.
int64_t widen(EvalType type, uint32_t bits) {
    // Int extends the sign, Uint fills with zeros: 0xffffffff becomes -1 or 4294967295. Comparing
    // and adding in 64 bits then needs no separate code for each sign.
    return type == EvalType::Int ? int64_t{asInt(bits)} : int64_t{bits};
}

// Limits a wide result to what 32 bits of the type can hold, then returns its bit pattern. For
// Uint, -1 becomes 0 and 4294967296 becomes 0xffffffff; for Int, 2147483648 becomes 0x7fffffff.
uint32_t clampTo(EvalType type, int64_t value) {
    const bool isSigned = type == EvalType::Int;
    const int64_t low = isSigned ? std::numeric_limits<int32_t>::min() : 0;
    const int64_t high =
        isSigned ? std::numeric_limits<int32_t>::max() : std::numeric_limits<uint32_t>::max();
    return static_cast<uint32_t>(std::clamp(value, low, high));
}

// The product of two words as the wider type holds it; it fits for both signs.
uint32_t saturatingProduct(EvalType type, uint32_t a, uint32_t b) {
    if (type == EvalType::Int) return clampTo(type, widen(type, a) * widen(type, b));
    // The largest unsigned product is just below 2^64, too big for int64_t, so this branch
    // multiplies and limits in uint64_t and doesn't go through clampTo.
    return static_cast<uint32_t>(std::min<uint64_t>(uint64_t{a} * b, UINT32_MAX));
}

// Both comparisons fail for NaN and for either zero, so these give positive zero.
float sign(float value) {
    return value > 0 ? 1.0f : value < 0 ? -1.0f : 0.0f;
}

// Infinity times zero is zero.
float multiplyZ(float a, float b) {
    // The test for zero comes before the multiplication, so zero times NaN is zero as well.
    return a == 0 || b == 0 ? 0.0f : a * b;
}

// Computes in double and rounds to float once at the end. The lambdas passed in take a double,
// which selects the double overload of the library function.
template <class Function>
float inDouble(Function function, float a) {
    return static_cast<float>(function(static_cast<double>(a)));
}

// The float meaning of an opcode. Many opcodes also have an integer meaning in intChannel or
// signedChannel, so the caller has to pick the table by type.
std::optional<float> floatChannel(uint32_t opcode, float a, float b, float c) {
    switch (opcode) {
        case NUR_OP_ADD:
            return a + b;
        case NUR_OP_SUB:
            return a - b;
        case NUR_OP_MUL:
            return a * b;
        case NUR_OP_MUL_Z:
        case NUR_OP_NORM_MUL:
            return multiplyZ(a, b);
        case NUR_OP_MAD:
            return a * b + c;
        case NUR_OP_FMA:
            // Rounds once, after the sum, so low bits of the product can still reach the result.
            return std::fma(a, b, c);
        case NUR_OP_DIV:
            return a / b;
        case NUR_OP_MOD:
            // Floor gives the result the sign of the divisor, where the truncation in REM gives it
            // that of the dividend: for -5 and 3 this is -5 + 6 = 1, and REM gives -5 + 3 = -2.
            return a - b * std::floor(a / b);
        case NUR_OP_REM:
            return a - b * std::trunc(a / b);
        case NUR_OP_MAX:
            // The comparison fails if either side is NaN, and then a is the result: a NaN in b is
            // dropped, one in a is kept. MIN does the same.
            return a < b ? b : a;
        case NUR_OP_MIN:
            return a > b ? b : a;
        case NUR_OP_STEP:
            return a <= b ? 1.0f : 0.0f;
        case NUR_OP_POW:
            // The sign of the base is dropped, so -2 to the power 3 gives 8, and a negative base
            // with a fractional exponent gives no NaN.
            return std::pow(std::fabs(a), b);
        case NUR_OP_ABS:
            return std::fabs(a);
        case NUR_OP_NEG:
            return -a;
        case NUR_OP_SAT:
            // NaN fails the comparison and becomes 0.
            return a > 0 ? std::min(a, 1.0f) : 0.0f;
        case NUR_OP_SIGN:
            return sign(a);
        case NUR_OP_FLOOR:
            return std::floor(a);
        case NUR_OP_CEIL:
            return std::ceil(a);
        case NUR_OP_FRAC:
            return a - std::floor(a);
        case NUR_OP_FIX:
        case NUR_OP_TRUNC:
            return std::trunc(a);
        case NUR_OP_ROUNDEVEN:
            // Follows the current rounding mode, which by default takes halves to the even
            // neighbour: 2.5 becomes 2. ROUNDAWAY below makes it 3.
            return std::nearbyint(a);
        case NUR_OP_ROUNDAWAY:
            return std::round(a);
        case NUR_OP_RCP:
            return 1.0f / a;
        case NUR_OP_RSQ:
            return 1.0f / std::sqrt(a);
        case NUR_OP_SQRT:
            return std::sqrt(a);
        case NUR_OP_EXP2:
            return std::exp2(a);
        case NUR_OP_LOG2:
            return std::log2(a);
        case NUR_OP_SIN:
            return inDouble([](double x) { return std::sin(x); }, a);
        case NUR_OP_COS:
            return inDouble([](double x) { return std::cos(x); }, a);
        case NUR_OP_TAN:
            return inDouble([](double x) { return std::tan(x); }, a);
        case NUR_OP_ASIN:
            return inDouble([](double x) { return std::asin(x); }, a);
        case NUR_OP_ACOS:
            return inDouble([](double x) { return std::acos(x); }, a);
        case NUR_OP_ATAN:
            return inDouble([](double x) { return std::atan(x); }, a);
        default:
            return std::nullopt;
    }
}

// Operations on integers that differ between signed and unsigned ones.
std::optional<uint32_t> signedChannel(uint32_t opcode, EvalType type, uint32_t a, uint32_t b,
                                      uint32_t c) {
    // Both operands are widened up front, so the cases below can add, subtract and compare without
    // overflow, and a Uint is not taken for a negative number.
    const int64_t x = widen(type, a);
    const int64_t y = widen(type, b);
    switch (opcode) {
        case NUR_OP_ADDSAT:
            return clampTo(type, x + y);
        case NUR_OP_SUBSAT:
            return clampTo(type, x - y);
        case NUR_OP_MULSAT:
            return saturatingProduct(type, a, b);
        case NUR_OP_MADSAT:
            // The product is limited before c is added, and the sum is limited again. For Uint,
            // 0x10000 * 0x10000 + 1 goes to 0xffffffff first and stays there.
            return clampTo(type, widen(type, saturatingProduct(type, a, b)) + widen(type, c));
        case NUR_OP_MULHI:
            // The unsigned product may need all 64 bits, so it is formed from the words and not
            // from x and y. For Int, -1 * 1 is -1 in 64 bits, and its high word is 0xffffffff.
            return type == EvalType::Int ? static_cast<uint32_t>(x * y >> 32)
                                         : static_cast<uint32_t>(uint64_t{a} * b >> 32);
        // The remainder has the sign of the dividend.
        case NUR_OP_DIV:
            // In 64 bits the smallest Int divided by -1 is 2147483648, which fits; the cast wraps
            // it to 0x80000000.
            return static_cast<uint32_t>(x / y);
        case NUR_OP_MOD:
        case NUR_OP_REM:
        case NUR_OP_IMOD:
            return static_cast<uint32_t>(x % y);
        case NUR_OP_MAX:
            return x < y ? b : a;
        case NUR_OP_MIN:
            return x > y ? b : a;
        case NUR_OP_ABS:
            // Negating the unsigned word wraps where a signed negation would overflow, so
            // 0x80000000 stays as it is. A Uint is not below zero and comes back unchanged.
            return x < 0 ? 0 - a : a;
        case NUR_OP_SIGN:
            return static_cast<uint32_t>((x > 0) - (x < 0));
        case NUR_OP_RSHIFT:
            // Shifting the widened value copies the sign for Int and brings in zeros for Uint.
            // Only the low five bits of the count matter, so 33 shifts by 1.
            return static_cast<uint32_t>(x >> (b & 31));
        case NUR_OP_BITEXTRACT: {
            // Moves the field to the top of the word, then shifts it down again, so that widen can
            // extend its sign for Int. With a = 0xabcd1234, offset b = 8 and count c = 8, top is
            // 24, the shift left by 16 gives 0x12340000, and the shift right by 24 gives 0x12. A
            // count of 0 is answered early because top would be 32, too far for a 32-bit shift.
            const uint32_t count = std::min(c, 32u);
            if (count == 0 || b > 31) return 0;
            const uint32_t top = 32 - count;
            const uint32_t shifted = b > top ? a : a << (top - b);
            if (b > top) return std::nullopt;  // beyond the word: nobody says what that gives
            return static_cast<uint32_t>(widen(type, shifted) >> top);
        }
        case NUR_OP_BITFIND_MSB:
            // Finds the highest bit that differs from the sign: 0x10 has a width of 5 and gives 4.
            // Zero, and -1 as Int, have a width of 0, and the subtraction wraps to 0xffffffff.
            return static_cast<uint32_t>(std::bit_width(x < 0 ? ~a : a)) - 1;
        default:
            return std::nullopt;
    }
}

uint32_t reverseBits(uint32_t bits) {
    uint32_t reversed = 0;
    // Bit i goes to position 31 - i, so 0x1 becomes 0x80000000.
    for (uint32_t i = 0; i < 32; ++i) reversed |= (bits >> i & 1) << (31 - i);
    return reversed;
}

// Operations that only see bits, also those of floats.
std::optional<uint32_t> bitChannel(uint32_t opcode, uint32_t a, uint32_t b) {
    switch (opcode) {
        case NUR_OP_MOV:
        case NUR_OP_MOVA:
        case NUR_OP_BITCAST:
            return a;
        case NUR_OP_AND_BITWISE:
            return a & b;
        case NUR_OP_OR_BITWISE:
            return a | b;
        case NUR_OP_XOR_BITWISE:
            return a ^ b;
        case NUR_OP_NOT_BITWISE:
            return ~a;
        case NUR_OP_LSHIFT:
            // The mask keeps the count below 32, since C++ leaves larger shifts of a 32-bit word
            // undefined.
            return a << (b & 31);
        case NUR_OP_LOGICAL_RSHIFT:
            return a >> (b & 31);
        case NUR_OP_ROTATE:
            return std::rotl(a, static_cast<int>(b & 31));
        case NUR_OP_LOGICAL_NOT:
            return a == 0;
        case NUR_OP_BITREV:
            return reverseBits(a);
        case NUR_OP_BYTEREV:
            return __builtin_bswap32(a);
        case NUR_OP_POPCOUNT:
            return std::popcount(a);
        case NUR_OP_LEADZERO:
            return std::countl_zero(a);
        case NUR_OP_CTZ:
            return std::countr_zero(a);
        case NUR_OP_BITFIND_LSB:
            // Zero has no lowest bit and gives 0xffffffff, unlike CTZ, which gives 32.
            return a ? std::countr_zero(a) : UINT32_MAX;
        default:
            return std::nullopt;
    }
}

// Arithmetic whose low 32 bits are the same for signed and unsigned words. It is done on uint32_t
// because there overflow wraps, while for int32_t it would be undefined.
std::optional<uint32_t> intChannel(uint32_t opcode, uint32_t a, uint32_t b, uint32_t c) {
    switch (opcode) {
        case NUR_OP_ADD:
            return a + b;
        case NUR_OP_SUB:
            return a - b;
        case NUR_OP_MUL:
            return a * b;
        case NUR_OP_MAD:
        case NUR_OP_IMADLO0:
            return a * b + c;
        case NUR_OP_NEG:
            return 0 - a;
        case NUR_OP_UCARRY:
            // The wrapped sum is smaller than a just when a carry was lost: 0xffffffff + 1 gives
            // 0, so the result is 1.
            return a + b < a;
        default:
            return std::nullopt;
    }
}

// Used with float, int32_t and uint32_t. The conditions that test against zero ignore b. For a NaN
// only NE and, on a, NZ hold.
template <class Value>
std::optional<bool> compare(uint32_t condition, Value a, Value b) {
    const Value zero = 0;
    switch (condition) {
        case NUR_COND_GT:
            return a > b;
        case NUR_COND_LT:
            return a < b;
        case NUR_COND_GE:
            return a >= b;
        case NUR_COND_LE:
            return a <= b;
        case NUR_COND_EQ:
            return a == b;
        case NUR_COND_NE:
            return a != b;
        case NUR_COND_NOT:
            return a == zero;
        case NUR_COND_NZ:
            return a != zero;
        case NUR_COND_GEZ:
            return a >= zero;
        case NUR_COND_GZ:
            return a > zero;
        case NUR_COND_LEZ:
            return a <= zero;
        case NUR_COND_LZ:
            return a < zero;
        default:
            return std::nullopt;
    }
}

std::optional<uint32_t> orderedForm(uint32_t condition) {
    switch (condition) {
        case NUR_COND_EQ_UQ:
            return NUR_COND_EQ;
        case NUR_COND_NE_UQ:
            return NUR_COND_NE;
        case NUR_COND_LT_UQ:
            return NUR_COND_LT;
        case NUR_COND_GT_UQ:
            return NUR_COND_GT;
        case NUR_COND_LE_UQ:
            return NUR_COND_LE;
        case NUR_COND_GE_UQ:
            return NUR_COND_GE;
        default:
            return std::nullopt;
    }
}

std::optional<bool> floatCondition(uint32_t condition, float a, float b) {
    if (const auto ordered = orderedForm(condition)) {
        // The unordered conditions also hold when either side is NaN. The dereference can't fail,
        // because orderedForm returns just conditions that compare knows.
        return std::isnan(a) || std::isnan(b) || *compare(*ordered, a, b);
    }
    switch (condition) {
        case NUR_COND_FIN:
            return std::isfinite(a);
        case NUR_COND_INFIN:
            return std::isinf(a);
        case NUR_COND_NAN:
            return std::isnan(a);
        case NUR_COND_NORMAL:
            return std::isnormal(a);
        default:
            return compare(condition, a, b);
    }
}

}  // namespace

std::optional<EvalType> evalTypeOf(uint32_t typeId) {
    if (!isBuiltinType(typeId) || builtinType(typeId).flags & NUR_BUILTIN_PACKED) {
        return std::nullopt;
    }
    switch (builtinType(typeId).componentTypeId) {
        case NUR_TYPE_FLOAT:
            return EvalType::Float;
        case NUR_TYPE_INT:
        case NUR_TYPE_SHORT:
        case NUR_TYPE_CHAR:
            return EvalType::Int;
        case NUR_TYPE_UINT:
        case NUR_TYPE_USHORT:
        case NUR_TYPE_UCHAR:
        case NUR_TYPE_BOOL:
            return EvalType::Uint;
        default:
            return std::nullopt;
    }
}

uint32_t evalNarrow(uint32_t typeId, uint32_t bits) {
    // Types that are not built in take the default branch and keep their bits. From 0x1ff80, CHAR
    // gives 0xffffff80 and UCHAR gives 0x80.
    switch (isBuiltinType(typeId) ? builtinType(typeId).componentTypeId : NUR_TYPE_UNKNOWN + 0u) {
        case NUR_TYPE_SHORT:
            return static_cast<uint32_t>(static_cast<int16_t>(bits));
        case NUR_TYPE_CHAR:
            return static_cast<uint32_t>(static_cast<int8_t>(bits));
        case NUR_TYPE_USHORT:
            return static_cast<uint16_t>(bits);
        case NUR_TYPE_UCHAR:
            return static_cast<uint8_t>(bits);
        default:
            return bits;
    }
}

bool evalIsNarrow(uint32_t typeId) {
    // The probe has its top bit clear and all others set, so each narrow type changes it: SHORT to
    // 0xffffffff, USHORT to 0xffff. With 0xffffffff as the probe, the signed narrow types would go
    // unnoticed.
    return evalNarrow(typeId, 0x7fffffff) != 0x7fffffff;
}

std::optional<bool> evalCondition(uint32_t condition, EvalType typeA, uint32_t a, EvalType typeB,
                                  uint32_t b) {
    switch (condition) {
        case NUR_COND_NONE:
            return true;
        // These look at the top bit alone, whatever the type.
        case NUR_COND_ANYMSB:
        case NUR_COND_ALLMSB:
        case NUR_COND_SELMSB:
            return a >> 31 != 0;
        default:
            break;
    }
    const bool comparesOne = condition >= NUR_COND_NOT && condition <= NUR_COND_NORMAL;
    // b plays no part in these conditions, so its type must not decide how a is read; a Float
    // there would turn an integer a into a float.
    if (comparesOne) typeB = typeA;
    if (typeA == EvalType::Float || typeB == EvalType::Float) {
        return floatCondition(condition, asFloat(a), asFloat(b));
    }
    switch (condition) {
        case NUR_COND_AND:
            return (a & b) != 0;
        case NUR_COND_OR:
            return (a | b) != 0;
        case NUR_COND_XOR:
            return (a ^ b) != 0;
        case NUR_COND_UCARRY:
            return a + b < a;
        default:
            break;
    }
    // One signed side makes the comparison signed for both, so 0xffffffff as Int is less than 1 as
    // Uint.
    const bool isSigned = typeA == EvalType::Int || typeB == EvalType::Int;
    return isSigned ? compare(condition, asInt(a), asInt(b)) : compare(condition, a, b);
}

std::optional<uint32_t> evalChannel(uint32_t opcode, EvalType type, uint32_t a, uint32_t b,
                                    uint32_t c) {
    if (const auto bits = bitChannel(opcode, a, b)) return bits;
    // Floats have to leave here, before intChannel, which would take ADD or MUL for integer
    // arithmetic on their bits.
    if (type == EvalType::Float) {
        const auto value = floatChannel(opcode, asFloat(a), asFloat(b), asFloat(c));
        return value ? std::optional(bitsOf(*value)) : std::nullopt;
    }
    if (const auto bits = intChannel(opcode, a, b, c)) return bits;
    return signedChannel(opcode, type, a, b, c);
}

std::optional<uint32_t> evalConvert(uint32_t bits, EvalType from, EvalType to, uint32_t rounding,
                                    bool saturate) {
    if (from == to) return bits;
    if (to == EvalType::Float) {
        return bitsOf(from == EvalType::Int ? static_cast<float>(asInt(bits))
                                            : static_cast<float>(bits));
    }
    // Between integers the bits stay unless saturation is asked for: -1 to Uint is 0xffffffff
    // without it and 0 with it.
    if (from != EvalType::Float) return saturate ? clampTo(to, widen(from, bits)) : bits;

    // A float fits a double exactly, so rounding happens on the true value. The result is limited
    // whether or not `saturate` is set: 3e9 to Int gives 2147483647, and -1.5 to Uint is cut to -1
    // and then raised to 0. Infinities are first brought into range, because casting them to an
    // integer is undefined.
    double value = asFloat(bits);
    if (std::isnan(value)) return 0;
    switch (rounding) {
        case NUR_ROUND_NONE:
        case NUR_ROUND_RTZ:
            value = std::trunc(value);
            break;
        case NUR_ROUND_RTE:
            value = std::nearbyint(value);
            break;
        case NUR_ROUND_RTP:
            value = std::ceil(value);
            break;
        case NUR_ROUND_RTN:
            value = std::floor(value);
            break;
        default:
            return std::nullopt;
    }
    // Within these every whole number fits into 64 bits.
    return clampTo(to, static_cast<int64_t>(std::clamp(value, -4294967296.0, 4294967296.0)));
}
