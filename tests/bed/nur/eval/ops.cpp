/*
 * Computes single operations, conditions and conversions on one component, carried as up to 64
 * bits together with an EvalFormat that says how to read them. evalChannel sends 32-bit floats to
 * evalFloat unless the operation is bitwise, and the rest to evalInteger. That one tries the
 * bitwise operations first, then those where wrapping around makes signedness irrelevant, and last
 * those done in 128 bits. Its results may have bits above the width of the format, so whoever
 * needs a proper component has to fit them. An operation, condition or rounding that is not known
 * gives an empty optional rather than an error.
 */
#include "bed/nur/eval/ops.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "bed/half.h"
#include "bed/texture.h"
#include "nur/type/table.h"
#include "tzc/nur/nur.h"

using namespace tzc;

namespace {

float asFloat(uint32_t bits) {
    return std::bit_cast<float>(bits);
}
uint32_t bitsOf(float value) {
    return std::bit_cast<uint32_t>(value);
}

// Wide enough for any operation on two integers.
__extension__ typedef __int128 Wide;
__extension__ typedef unsigned __int128 WideBits;

// Fits first, so that leftovers above the width do not count, then goes through int64_t for signed
// formats. A byte of 0xff becomes -1 as Int and 255 as Uint.
Wide widen(EvalFormat format, uint64_t bits) {
    bits = format.fit(bits);
    return format.type == EvalType::Int ? Wide{static_cast<int64_t>(bits)} : Wide{bits};
}

// For 8 bits the range is -128 to 127 when signed and 0 to 255 when not. The bound is built in 128
// bits because 1 << 64, needed for the widest unsigned format, has no room in 64.
uint64_t clampTo(EvalFormat format, Wide value) {
    const bool isSigned = format.type == EvalType::Int;
    const Wide end = Wide{1} << (format.width - isSigned);
    return static_cast<uint64_t>(std::clamp<Wide>(value, isSigned ? -end : 0, end - 1));
}

// Zeros of either sign and NaN fail both comparisons and give 0.
float sign(float value) {
    return value > 0 ? 1.0f : value < 0 ? -1.0f : 0.0f;
}

// Infinity times zero is zero.
float multiplyZ(float a, float b) {
    return (std::isinf(a) && b == 0) || (a == 0 && std::isinf(b)) ? 0.0f : a * b;
}

// Works in double and rounds to float at the end, so that the error of the function itself hardly
// shows in the result.
template <class Function>
float inDouble(Function function, float a) {
    return static_cast<float>(function(static_cast<double>(a)));
}

// What the product loses when it is rounded toward zero.
float lowProduct(float a, float b) {
    // Two significands of 24 bits give at most 48, which a double holds exactly. The conversion to
    // float may round away from zero; then one step back gives the truncated product, and the
    // difference has the sign of the product.
    const double exact = double{a} * b;
    float high = static_cast<float>(exact);
    if (std::fabs(high) > std::fabs(exact)) high = std::nextafter(high, 0.0f);
    return static_cast<float>(exact - high);
}

}  // namespace

std::optional<std::array<float, 2>> evalArcTrig(uint32_t mode, float a, float b) {
    // With a as the cosine and b as the sine, 0.5 * b + y is the angle again. For a = 0 and b = 1,
    // y is about 1.0708, and adding 0.5 gives 1.5708, half of pi.
    if (mode == 0) return {{0.5f, static_cast<float>(std::atan2(double{b}, a) - 0.5 * b)}};
    if (mode != 1) return std::nullopt;
    const double sine = std::sqrt(1 - double{a} * b);
    // At a = b = 1 both angle and sine are 0, so the limit of their quotient, 1, is given instead
    // of dividing.
    return {{sine == 0 ? 1.0f : static_cast<float>(std::acos(double{a}) / sine), 0.0f}};
}

std::optional<float> evalFloat(uint32_t opcode, float a, float b, float c) {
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
        case NUR_OP_MULLO:
            return lowProduct(a, b);
        case NUR_OP_MIX:
            return a + (b - a) * c;
        case NUR_OP_DSX:
            return derivativeX(a);
        case NUR_OP_DSY:
            return derivativeY(a);
        case NUR_OP_FWIDTH:
            return std::fabs(derivativeX(a)) + std::fabs(derivativeY(a));
        case NUR_OP_TANPI:
            return inDouble([](double x) { return std::tan(x * std::numbers::pi); }, a);
        case NUR_OP_MAD:
            return a * b + c;
        // Rounds once, after the exact product and sum.
        case NUR_OP_FMA:
            return std::fma(a, b, c);
        case NUR_OP_DIV:
            return a / b;
        case NUR_OP_MOD:
            // The result follows the sign of the divisor, in REM that of the dividend: for -5 and
            // 3 this gives 1 and REM gives -2.
            return a - b * std::floor(a / b);
        case NUR_OP_REM:
            return a - b * std::trunc(a / b);
        case NUR_OP_MAX:
            // A comparison with NaN is false, so a NaN in b is dropped while one in a is the
            // result. MIN does the same.
            return a < b ? b : a;
        case NUR_OP_MIN:
            return a > b ? b : a;
        case NUR_OP_STEP:
            return a <= b ? 1.0f : 0.0f;
        case NUR_OP_POW:
            // The sign of the base is ignored: -2 to the power of 3 gives 8.
            return std::pow(std::fabs(a), b);
        case NUR_OP_ABS:
            return std::fabs(a);
        case NUR_OP_NEG:
            return -a;
        case NUR_OP_SAT:
            // NaN is not greater than 0 and so becomes 0.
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
            // In the default rounding mode ties go to the even neighbour, so 2.5 becomes 2, where
            // ROUNDAWAY makes it 3.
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

namespace {

// Operations on integers that differ between signed and unsigned ones.
std::optional<Wide> signedInteger(uint32_t opcode, EvalFormat format, Wide a, Wide b, Wide c) {
    // Unsigned, since the square of the largest 64-bit value overflows a signed 128-bit integer.
    // Negative operands wrap around to the same bits a signed product has.
    const auto product = [&] { return static_cast<WideBits>(a) * static_cast<WideBits>(b); };
    const auto clampedProduct = [&] {
        // A large unsigned product would turn negative as Wide and be clamped to 0. The largest
        // 64-bit value takes its place and is clamped to the width like others.
        const bool isHuge = format.type == EvalType::Uint && product() >> 64;
        return widen(format, clampTo(format, isHuge ? Wide{UINT64_MAX} : Wide(product())));
    };
    switch (opcode) {
        case NUR_OP_ADDSAT:
            return clampTo(format, a + b);
        case NUR_OP_SUBSAT:
            return clampTo(format, a - b);
        case NUR_OP_MULSAT:
            return clampedProduct();
        // The product is clamped before the addition, not just the sum. With signed bytes, 100 * 2
        // becomes 127, and adding -100 gives 27 instead of 100.
        case NUR_OP_MADSAT:
            return clampTo(format, clampedProduct() + c);
        case NUR_OP_MULHI:
            return product() >> format.width;
        case NUR_OP_IMADHI0:
            return Wide(product() >> format.width) + c;
        // The remainder has the sign of the dividend.
        case NUR_OP_DIV:
            // In 128 bits even the lowest 64-bit integer divided by -1 has a quotient that fits.
            return a / b;
        case NUR_OP_MOD:
        case NUR_OP_REM:
        case NUR_OP_IMOD:
            return a % b;
        case NUR_OP_MAX:
            return std::max(a, b);
        case NUR_OP_MIN:
            return std::min(a, b);
        case NUR_OP_CLAMP0MAX:
            // The upper bound is applied last, so a negative b wins over the 0.
            return std::min(std::max<Wide>(a, 0), b);
        case NUR_OP_ABS:
            return a < 0 ? -a : a;
        case NUR_OP_SIGN:
            return (a > 0) - (a < 0);
        case NUR_OP_BITEXTRACT:
            // An empty field is 0 wherever it starts. It has to return before the fit below, which
            // cannot take a width of 0.
            if (c == 0) return 0;
            // Beyond the word nobody says what that gives.
            if (b < 0 || c < 0 || b + c > format.width) return std::nullopt;
            // The field is read as a number of c bits with the signedness of the format: four bits
            // from offset 4 of 0xf0 are -1 when signed and 15 when not.
            return EvalFormat{format.type, static_cast<uint32_t>(c)}.fit(
                static_cast<uint64_t>(a >> b));
        case NUR_OP_BITFIND_MSB:
            // For a negative number this finds the highest bit that is 0. Both 0 and -1 have no
            // such bit and give -1; 8 gives 3.
            return Wide{std::bit_width(static_cast<uint64_t>(a < 0 ? ~a : a))} - 1;
        default:
            return std::nullopt;
    }
}

// Bits above the width are dropped: a byte of 0x01 becomes 0x80.
uint64_t reverseBits(uint64_t bits, uint32_t width) {
    uint64_t reversed = 0;
    for (uint32_t i = 0; i < width; ++i) reversed |= (bits >> i & 1) << (width - 1 - i);
    return reversed;
}

// Whether there is a result must depend on the opcode alone, because evalIsBitwise asks with zeros
// for operands.
std::optional<uint64_t> bitwise(uint32_t opcode, EvalFormat format, uint64_t a, uint64_t b) {
    const uint32_t width = format.width;
    // Without the copies of the sign, which would otherwise be counted or shifted in as part of
    // the value.
    const uint64_t bits = EvalFormat{EvalType::Uint, width}.fit(a);
    // Narrow types take their count modulo 32, as 32-bit ones do: a byte shifted by 9 really moves
    // 9 places, while a 32-bit value shifted by 33 moves 1.
    const uint32_t count = b & (std::max(width, 32u) - 1);
    switch (opcode) {
        case NUR_OP_MOV:
        case NUR_OP_MOVA:
        case NUR_OP_BITCAST:
        case NUR_OP_LONGLO:
            return a;
        case NUR_OP_LONGHI:
            return a >> 32;
        case NUR_OP_MOV_LONG:
            return (a & UINT32_MAX) | b << 32;
        case NUR_OP_AND_BITWISE:
            return a & b;
        case NUR_OP_OR_BITWISE:
            return a | b;
        case NUR_OP_XOR_BITWISE:
            return a ^ b;
        case NUR_OP_NOT_BITWISE:
            return ~a;
        case NUR_OP_LSHIFT:
            return a << count;
        case NUR_OP_RSHIFT:
            // Signed formats draw in copies of the sign, so a byte of -8 shifted by 1 gives -4.
            // LOGICAL_RSHIFT starts from 0xf8 and gives 0x7c.
            return static_cast<uint64_t>(widen(format, a) >> count);
        case NUR_OP_LOGICAL_RSHIFT:
            return bits >> count;
        case NUR_OP_ROTATE:
            // The count can exceed a narrow width and is reduced once more. A rotation by 0 is
            // kept apart, since it would shift right by the full width, which is undefined for 64
            // bits.
            return count % width ? bits << count % width | bits >> (width - count % width) : bits;
        case NUR_OP_LOGICAL_NOT:
            return a == 0;
        case NUR_OP_BITREV:
            return reverseBits(a, width);
        case NUR_OP_BYTEREV:
            // Swapping all eight bytes puts the wanted ones at the top, and the shift brings them
            // down: 0x1234 with 16 bits becomes 0x3412.
            return __builtin_bswap64(a) >> (64 - width);
        case NUR_OP_POPCOUNT:
            return std::popcount(bits);
        case NUR_OP_LEADZERO:
            return width - std::bit_width(bits);
        case NUR_OP_CTZ:
            return bits ? std::countr_zero(bits) : width;
        case NUR_OP_BITFIND_LSB:
            // Where CTZ gives the width for 0, this gives all ones, which is -1.
            return bits ? std::countr_zero(bits) : UINT64_MAX;
        case NUR_OP_GETEXP:
            // Takes the exponent field of a 32-bit float and removes its bias: 8.0 gives 3, 0.5
            // gives -1.
            return (a >> 23 & 0xff) - 127;
        case NUR_OP_GETMANT:
            // Puts back the leading one that a normal float does not store: 1.5 gives 0xc00000.
            return (a & 0x7fffff) | 0x800000;
        default:
            return std::nullopt;
    }
}

// Serves floats and 128-bit integers alike. The conditions from NOT on compare a with zero and
// ignore b. With a NaN, NE and NZ are the ones that hold.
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

// Every condition returned here has to be one that compare knows, since floatCondition
// dereferences its answer.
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
        // These conditions also hold when either side is NaN, which is settled before the ordinary
        // comparison.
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
            // False for zero and denormals as well as for infinity and NaN.
            return std::isnormal(a);
        default:
            return compare(condition, a, b);
    }
}

}  // namespace

// Moves the top bit of the format to bit 63 and back, filling with zeros or, for Int, with the
// sign: 0x80 in 8 bits becomes -128. The width must be from 1 to 64, as a shift by 64 is
// undefined.
uint64_t EvalFormat::fit(uint64_t bits) const {
    const uint32_t spare = 64 - width;
    if (type != EvalType::Int) return bits << spare >> spare;
    return static_cast<uint64_t>(static_cast<int64_t>(bits << spare) >> spare);
}

// A format that is no float has its low 32 bits taken as those of a float. evalCondition comes
// here that way when just one side is a float.
float EvalFormat::toFloat(uint64_t bits) const {
    const auto word = static_cast<uint32_t>(bits);
    return isFloat() && width == 16 ? halfToFloat(word) : asFloat(word);
}

// Truncation matters for halves alone; a 32-bit float keeps its bits.
uint64_t EvalFormat::fromFloat(float value, bool truncates) const {
    return width == 16 ? floatToHalf(value, truncates) : bitsOf(value);
}

std::optional<EvalShape> evalShapeOf(uint32_t typeId) {
    if (!isBuiltinType(typeId)) return std::nullopt;
    const NUR_BuiltinTypeInfo& info = builtinType(typeId);
    const bool isPacked = info.flags & NUR_BUILTIN_PACKED;
    const uint32_t component = info.componentTypeId;
    EvalShape shape = {{EvalType::Uint}, 1, std::max(info.regCount, 1u), info.componentCount};
    if (info.kind == NUR_TYPEKIND_MATRIX) shape.groups = 1;
    // From samplers on, kinds have no components to speak of, so their registers count as plain
    // 32-bit words, four to a group.
    if (info.kind >= NUR_TYPEKIND_SAMPLER) {
        shape.count = 4 * shape.groups;
        return shape;
    }
    // This test leans on the order of the type ids: the normalised ones must stay together between
    // these two.
    const bool isNormalised = component >= NUR_TYPE_SNORM16 && component <= NUR_TYPE_UNORM8;
    if (component == NUR_TYPE_UNKNOWN || component == NUR_TYPE_DOUBLE || isNormalised) {
        return std::nullopt;
    }
    if (info.flags & NUR_BUILTIN_FLOAT) shape.format.type = EvalType::Float;
    if (info.flags & NUR_BUILTIN_SIGNED) shape.format.type = EvalType::Int;
    shape.format.width = 8 * builtinType(component).byteSize;
    if (component == NUR_TYPE_BOOL) shape.format.width = isPacked ? 8 : 32;
    if (isPacked) shape.lanes = 32 / shape.format.width;
    // The register count includes both the low and the high words, so four registers make two
    // groups.
    if (shape.format.width == 64) shape.groups /= 2;
    return shape;
}

std::optional<EvalType> evalTypeOf(uint32_t typeId) {
    const auto shape = evalShapeOf(typeId);
    if (!shape || shape->lanes > 1 || shape->format.width > 32) return std::nullopt;
    if (shape->format.isFloat() && shape->format.width != 32) return std::nullopt;
    return shape->format.type;
}

uint32_t evalChannelMask(uint32_t typeId, uint32_t channel) {
    const auto shape = evalShapeOf(typeId);
    if (!shape) return UINT32_MAX;
    // A channel behind the last component has no bits of the value.
    if (channel * shape->lanes >= shape->count) return 0;
    // The last channel may be partly filled. Three packed bytes have a count of 3 and 4 lanes, so
    // channel 0 holds 3 lanes and the mask is 0xffffff.
    const uint32_t lanes = std::min(shape->lanes, shape->count - channel * shape->lanes);
    return UINT32_MAX >> (32 - std::min(32u, lanes * shape->format.width));
}

std::optional<bool> evalCondition(uint32_t condition, EvalFormat formatA, uint64_t a,
                                  EvalFormat formatB, uint64_t b) {
    switch (condition) {
        case NUR_COND_NONE:
            return true;
        // These look at the top bit alone, whatever the type.
        case NUR_COND_ANYMSB:
        case NUR_COND_ALLMSB:
        case NUR_COND_SELMSB:
            return (a >> (formatA.width - 1) & 1) != 0;
        default:
            break;
    }
    // One float is enough for both sides to be read as floats.
    if (formatA.isFloat() || formatB.isFloat()) {
        return floatCondition(condition, formatA.toFloat(a), formatB.toFloat(b));
    }
    // The chip goes by the first of an int and a uint, and of a char and a uchar. What is narrower
    // counts in full, as in C.
    EvalFormat both = formatA;
    // With different widths the wider format counts, and below 32 bits both become int. An
    // unsigned byte of 200 is therefore greater than a short of -1.
    if (formatA.width != formatB.width) {
        both = formatA.width > formatB.width ? formatA : formatB;
        if (both.width < 32) both = {EvalType::Int, 32};
    }
    switch (condition) {
        case NUR_COND_AND:
            return both.fit(a & b) != 0;
        case NUR_COND_OR:
            return both.fit(a | b) != 0;
        case NUR_COND_XOR:
            return both.fit(a ^ b) != 0;
        case NUR_COND_UCARRY:
            // evalInteger always has an answer for UCARRY, so it can be dereferenced.
            return *evalInteger(NUR_OP_UCARRY, formatA, a, b, 0) != 0;
        default:
            return compare(condition, widen(both, a), widen(both, b));
    }
}

bool evalIsBitwise(uint32_t opcode) {
    return bitwise(opcode, {EvalType::Uint}, 0, 0).has_value();
}

std::optional<uint64_t> evalInteger(uint32_t opcode, EvalFormat format, uint64_t a, uint64_t b,
                                    uint64_t c) {
    // Bitwise operations come first and are found whatever the type of the format.
    if (const auto bits = bitwise(opcode, format, a, b)) return bits;
    const EvalFormat plain = {EvalType::Uint, format.width};
    switch (opcode) {
        case NUR_OP_ADD:
            return a + b;
        case NUR_OP_SUB:
            return a - b;
        case NUR_OP_MUL:
        case NUR_OP_MULLO:
            // The low bits of sums and products are the same for signed and unsigned operands, so
            // these wrap around in 64 bits without widening.
            return a * b;
        case NUR_OP_MAD:
        case NUR_OP_IMADLO0:
            return a * b + c;
        case NUR_OP_NEG:
            return 0 - a;
        case NUR_OP_UCARRY:
            // A sum that wrapped around is smaller than its operand: in 8 bits, 250 + 10 leaves 4,
            // which is below 250. Both sides must be cut to the width first.
            return plain.fit(a + b) < plain.fit(a);
        default:
            break;
    }
    const auto value =
        signedInteger(opcode, format, widen(format, a), widen(format, b), widen(format, c));
    return value ? std::optional(static_cast<uint64_t>(*value)) : std::nullopt;
}

std::optional<uint32_t> evalChannel(uint32_t opcode, EvalType type, uint32_t a, uint32_t b,
                                    uint32_t c) {
    // Bitwise operations on floats skip the float path, so a MOV hands on the exact bits.
    if (type == EvalType::Float && !evalIsBitwise(opcode)) {
        const auto value = evalFloat(opcode, asFloat(a), asFloat(b), asFloat(c));
        return value ? std::optional(bitsOf(*value)) : std::nullopt;
    }
    const auto bits = evalInteger(opcode, {type}, a, b, c);
    return bits ? std::optional(static_cast<uint32_t>(*bits)) : std::nullopt;
}

std::optional<uint64_t> evalConvert(uint64_t bits, EvalFormat from, EvalFormat to,
                                    uint32_t rounding, bool saturate) {
    if (to.isFloat()) {
        // The same format needs no conversion, and the bits, those of a NaN included, stay as they
        // are.
        if (from.isFloat() && from.width == to.width) return bits;
        const float value =
            from.isFloat() ? from.toFloat(bits) : static_cast<float>(widen(from, bits));
        // Directed roundings start from the truncated half and correct it below, while the others
        // round in the conversion itself.
        const bool isDirected = rounding != NUR_ROUND_NONE && rounding != NUR_ROUND_RTE;
        const uint64_t half = to.fromFloat(value, isDirected);
        const float reached = to.toFloat(half);
        const bool isShort = rounding == NUR_ROUND_RTP   ? reached < value
                             : rounding == NUR_ROUND_RTN ? reached > value
                                                         : false;
        // Adding 1 to the bits of a half moves it one step away from zero. Rounding 1.0001 up,
        // truncation reaches 0x3c00, which is 1.0 and too small, so the result is 0x3c01. Rounding
        // it down leaves 0x3c00.
        return half + isShort;  // away from 0
    }
    // Between integers the rounding is not looked at. Saturating, 300 becomes 255 in an unsigned
    // byte; otherwise the upper bits are cut off and 44 is left.
    if (!from.isFloat()) return saturate ? clampTo(to, widen(from, bits)) : to.fit(bits);

    double value = from.toFloat(bits);
    // Clamping cannot place a NaN in a range, so it is settled here, before the rounding is looked
    // at.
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
    // Without saturation the value is clamped to at least 32 bits and then cut to the width, so
    // 300.0 becomes 44 in an unsigned byte and 255 with saturation.
    const EvalFormat range = {to.type, saturate ? to.width : std::max(to.width, 32u)};
    // The cast to an integer is undefined for infinities and values too large, hence the limits.
    // They lie beyond the range of 64 bits, so clampTo still picks the right end.
    return to.fit(clampTo(range, static_cast<Wide>(std::clamp(value, -0x1p65, 0x1p65))));
}
