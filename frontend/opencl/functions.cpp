// The built-in functions of OpenCL C: those that ztSL has, those that are a few instructions of it,
// and those of the built-in library.
#include <spirv/unified1/OpenCL.std.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "opencl/translator.h"

namespace frontend::opencl {
namespace {

using namespace OpenCLLIB;

// One instruction each.
const std::map<uint32_t, uint32_t> kOpcodes = {
    {Ceil, ztSL_CEIL},         {Floor, ztSL_FLOOR},       {Fabs, ztSL_ABS},
    {FMax_common, ztSL_MAX},   {FMin_common, ztSL_MIN},   {Sqrt, ztSL_SQRT},
    {Rsqrt, ztSL_RSQ},         {Exp2, ztSL_EXP},          {Log2, ztSL_LOG},
    {Powr, ztSL_POW},          {Sin, ztSL_SIN},           {Cos, ztSL_COS},
    {Tan, ztSL_TAN},           {Native_divide, ztSL_DIV}, {Native_recip, ztSL_RCP},
    {SAbs, ztSL_ABS},          {UAbs, ztSL_MOV},          {SAdd_sat, ztSL_ADDSAT},
    {UAdd_sat, ztSL_ADDSAT},   {SSub_sat, ztSL_SUBSAT},   {USub_sat, ztSL_SUBSAT},
    {SMax, ztSL_MAX},          {UMax, ztSL_MAX},          {SMin, ztSL_MIN},
    {UMin, ztSL_MIN},          {SMul_hi, ztSL_MULHI},     {UMul_hi, ztSL_MULHI},
    {SMul24, ztSL_MUL},        {UMul24, ztSL_MUL},        {Clz, ztSL_LEADZERO},
    {Popcount, ztSL_POPCOUNT},
};

// These functions take and return single floats, so standardFunction calls them once for each
// lane.
const std::map<uint32_t, const char*> kInLibrary = {
    {Asin, "_kex_asin_float"},   {Acos, "_kex_acos_float"},     {Atan, "_kex_atan_float"},
    {Atan2, "_kex_atan2_float"}, {Nextafter, "_kex_nextafter"}, {Sinh, "_kex_sinh_float"},
    {Cosh, "_kex_cosh_float"},   {Tanh, "_kex_tanh_float"},     {Asinh, "_kex_asinh_float"},
    {Acosh, "_kex_acosh_float"}, {Atanh, "_kex_atanh_float"},   {Expm1, "_kex_expm1_float"},
    {Log1p, "_kex_log1p_float"}, {Cbrt, "_kex_cbrt_float"},     {Erf, "_kex_erf_float"},
    {Erfc, "_kex_erfc_float"},   {Sinpi, "_kex_sinpi_float"},   {Cospi, "_kex_cospi_float"},
    {Tanpi, "_kex_tanpi_float"},
};
// These give half turns.
const std::map<uint32_t, uint32_t> kWithoutPi = {
    {Asinpi, Asin}, {Acospi, Acos}, {Atanpi, Atan}, {Atan2pi, Atan2}};

// Integers arrive in unsigned formats, and these functions depend on the sign: the larger of
// 0xffffffff and 1 is 1 when both are signed. standardFunction changes the format of their
// arguments accordingly.
constexpr uint32_t kOfSignedIntegers[] = {SAbs,   SAbs_diff, SAdd_sat, SSub_sat, SHadd, SRhadd,
                                          SClamp, SMad_hi,   SMad_sat, SMax,     SMin,  SMul_hi};

// The chip has one precision for a function and its half_ and native_ forms.
uint32_t plainFormOf(uint32_t which) {
    // The order has to be that of the half_ functions in the enumeration, which the native_ ones
    // follow in the same order. Native_exp is 14 + 2 places after Half_cos, and 16 % 14 = 2 leads
    // to Exp.
    constexpr uint32_t kPlain[] = {Cos,   Native_divide, Exp,          Exp2,  Exp10, Log,  Log2,
                                   Log10, Powr,          Native_recip, Rsqrt, Sin,   Sqrt, Tan};
    if (which >= Half_cos && which <= Native_tan)
        return kPlain[(which - Half_cos) % std::size(kPlain)];
    // The three fast_ functions stand in the same order as the plain ones, so the distance between
    // the groups is enough.
    return which >= Fast_distance && which <= Fast_normalize ? which - Fast_distance + Distance
                                                             : which;
}

}  // namespace

Value Translator::standardFunction(const Instruction& in) {
    if (module_.name(in[0]) != "OpenCL.std") notTranslated("the set " + module_.name(in[0]));
    if (const std::optional<Value> result = accessVectors(in)) return *result;
    uint32_t which = plainFormOf(in[1]);
    const bool isInHalfTurns = kWithoutPi.contains(which);
    // The plain function is called and its result multiplied by 1 / pi: for asinpi(1) that is pi /
    // 2 * 1 / pi = 0.5.
    if (isInHalfTurns) which = kWithoutPi.at(which);
    if (which == Prefetch) return {};
    if (which == Printf) notTranslated("printf");
    if (which == Fract || which == Modf) return withoutWhole(in);
    if (which == Sincos || which == Frexp) return withSecondResult(in);

    std::vector<Value> arguments = values(in.from(2));
    for (Value& argument : arguments) {
        if (std::ranges::count(kOfSignedIntegers, which)) argument = argument.signedIf(true);
        // Bitselect works on the bits of a half as they are, which a conversion to float would
        // change.
        if (which != Bitselect) argument = code_.widened(argument);
    }
    Value result;
    if (kInLibrary.contains(which)) {
        for (uint32_t i = 0; i < countOf(in); ++i) {
            std::vector<Value> scalars;
            // An argument with one lane gives that lane for every index.
            for (const Value& argument : arguments) scalars.push_back(argument[i]);
            result += callLibrary(kInLibrary.at(which), ztSL_FLOAT, scalars);
        }
        if (isInHalfTurns)
            result = code_.op(ztSL_MUL, result, floatConstant(std::numbers::inv_pi_v<float>));
    } else {
        // Missing arguments become values without lanes, which count as no operand. The functions
        // below can therefore name three arguments without looking at the size.
        arguments.resize(3);
        result = kOpcodes.contains(which) ? code_.op(kOpcodes.at(which), arguments[0], arguments[1])
                                          : integerFunction(which, arguments);
    }
    // A half was computed as a float and is rounded back here. Integer results get their final
    // format in translate.
    return result.isFloat() ? code_.narrowed(formatOf(in), result) : result;
}

// What is left of the number when its whole part has gone to memory.
Value Translator::withoutWhole(const Instruction& in) {
    // floatFunction binds three arguments, and none fills the two that are not used.
    const Value number = code_.widened(value(in[2])), none = floatConstant(0);
    const bool isFract = in[1] == Fract;
    // Fract rounds down and Modf towards zero: -1.25 gives -2 and a rest of 0.75 for the one, -1
    // and a rest of -0.25 for the other.
    const Value whole =
        isFract ? code_.op(ztSL_FLOOR, number) : floatFunction(Trunc, {number, none, none});
    store(address(in[3]), code_.narrowed(formatOf(in), whole));
    // Equal numbers give 0 without the subtraction, since infinity minus itself would be a NaN.
    const Value rest = code_.select(code_.compare(ztSL_COND_EQ, number, whole), none,
                                    code_.op(ztSL_SUB, number, whole));
    // Next to a whole number from below, the difference is rounded up to 1.
    return code_.narrowed(formatOf(in),
                          isFract ? code_.op(ztSL_MIN, rest, floatConstant(0x1.fffffep-1f)) : rest);
}

// The cosine, or the exponent, goes to memory.
Value Translator::withSecondResult(const Instruction& in) {
    const Value number = code_.widened(value(in[2])), none = floatConstant(0);
    if (in[1] == Sincos) {
        store(address(in[3]), code_.narrowed(formatOf(in), code_.op(ztSL_COS, number)));
        return code_.narrowed(formatOf(in), code_.op(ztSL_SIN, number));
    }
    const Value size = code_.op(ztSL_ABS, number);
    Value hasNone = code_.compare(ztSL_COND_EQ, size, none);
    // Compared as integers, the bits of infinity and of any NaN are at or above 0x7f800000, so one
    // test finds both. A comparison of floats would fail for a NaN.
    hasNone = code_.op(
        ztSL_OR_BITWISE, hasNone,
        code_.compare(ztSL_COND_GE, size.as(ztSL_INT), floatConstant(HUGE_VALF).as(ztSL_INT)));
    // The fraction lies between 0.5 and 1, so the exponent is one more than that of Ilogb: 8 is
    // 0.5 * 2^4, and Ilogb gives 3.
    const Value exponent =
        code_.op(ztSL_ADD, floatFunction(Ilogb, {number, none, none}), constant(1, ztSL_INT));
    store(address(in[3]), code_.select(hasNone, constant(0, ztSL_INT), exponent));
    // The mask keeps the sign and the mantissa, and the next step puts in the exponent of 0.5. For
    // 8, 0x41000000 becomes 0 and then 0x3f000000, which is 0.5.
    Value fraction = code_.op(ztSL_AND_BITWISE, number.as(ztSL_UINT), constant(0x807fffff));
    fraction = code_.op(ztSL_OR_BITWISE, fraction, constant(0x3f000000)).as(ztSL_FLOAT);
    // Zero, infinity and NaN come back unchanged, with the exponent 0 stored above.
    return code_.narrowed(formatOf(in), code_.select(hasNone, number, fraction));
}

// And those that take either kind of number; the rest are of floats.
Value Translator::integerFunction(uint32_t which, const std::vector<Value>& arguments) {
    const Value &a = arguments[0], &b = arguments[1], &c = arguments[2];
    const auto halfDifference = [&] {
        // The shift follows the format of a, so for signed arguments it keeps the sign.
        return code_.op(ztSL_RSHIFT, code_.op(ztSL_XOR_BITWISE, a, b), constant(1));
    };
    Value first, result;
    switch (which) {
        case SAbs_diff:
        case UAbs_diff:
            // The difference is right as an unsigned number even where it exceeds the signed
            // range: for the bytes 100 and -100 it is 200.
            first = code_.op(ztSL_MAX, a, b);
            return code_.op(ztSL_SUB, first, code_.op(ztSL_MIN, a, b));
        case SHadd:
        case UHadd:
            // The bits that both have count in full and those that differ count half, so no sum
            // can overflow. For 7 and 4 this is 4 + (3 >> 1) = 5.
            first = code_.op(ztSL_AND_BITWISE, a, b);
            return code_.op(ztSL_ADD, first, halfDifference());
        case SRhadd:
        case URhadd:
            // Taking half the difference from all bits rounds up instead: for 7 and 4 it is 7 - 1
            // = 6.
            first = code_.op(ztSL_OR_BITWISE, a, b);
            return code_.op(ztSL_SUB, first, halfDifference());
        case SClamp:
        case UClamp:
        case FClamp:  // a NaN becomes the lower bound
            // The lower bound stands first in the maximum because the instruction passes over a
            // NaN in the second place.
            return code_.op(ztSL_MIN, code_.op(ztSL_MAX, b, a), c);
        case SMad_hi:
        case UMad_hi:
            return code_.op(ztSL_ADD, code_.op(ztSL_MULHI, a, b), c);
        case SMad24:
        case UMad24:
        case Mad:
            return code_.op(ztSL_ADD, code_.op(ztSL_MUL, a, b), c);
        case SMad_sat:
        case UMad_sat:
            return multiplyAndAddSaturated(a, b, c);
        case Rotate:
            // The mask takes the count modulo the width: 9 for a byte becomes 9 & 7 = 1.
            return code_.op(ztSL_ROTATE, a, code_.op(ztSL_AND_BITWISE, b, constant(a.width() - 1)));
        case U_Upsample:
        case S_Upsample:
            // The first argument is the high half, while join takes the low one first.
            return code_.join(b, a);
        case Bitselect:
            // Where a bit of c is set, the result has b's bit, elsewhere a's. With a = 1100, b =
            // 1010 and c = 0110, the masked difference is 0110 and the result 1010.
            first = code_.op(ztSL_XOR_BITWISE, a.signedIf(false), b);
            return code_.op(ztSL_XOR_BITWISE, code_.op(ztSL_AND_BITWISE, first, c), a);
        case Select:
            // For vectors the top bit of each lane decides, so the lane is tested for being
            // negative; a scalar counts as true when it is not zero.
            first = code_.compare(c.count() > 1 ? ztSL_COND_L : ztSL_COND_NE, c.signedIf(true),
                                  constant(0));
            return code_.select(first, b, a);
        case Shuffle:
        case Shuffle2: {
            first = a;
            // Both vectors become one list, so with four lanes each, index 5 means lane 1 of the
            // second.
            if (which == Shuffle2) first += b;
            const Value& mask = which == Shuffle2 ? c : b;
            for (uint32_t i = 0; i < mask.count(); ++i) {
                // A known index is reduced here and takes no instruction. One that is computed is
                // masked with the count less one, which equals the remainder because the counts
                // are powers of two.
                const auto known = mask[i].constant();
                result += pick(first, known ? constant(*known % first.count())
                                            : code_.op(ztSL_AND_BITWISE, mask[i],
                                                       constant(first.count() - 1)));
            }
            return result;
        }
        default:
            return floatFunction(which, arguments);
    }
}

// The sum is formed in twice the width, as a low and a high half.
Value Translator::multiplyAndAddSaturated(const Value& a, const Value& b, const Value& c) {
    // For narrow integers 32 bits hold the exact sum: the largest, 65535 * 65535 + 65535, is still
    // below 2^32. The conversion then saturates, so the bytes 200 * 2 + 10 = 410 become 255.
    if (a.width() < 32) {
        const auto wide = [&](const Value& narrow) {
            return code_.convert(integerFormat(32, a.isSigned()), narrow);
        };
        const Value factor = wide(a);
        const Value product = code_.op(ztSL_MUL, factor, wide(b));
        return code_.convert(a.format, code_.op(ztSL_ADD, product, wide(c)), {.saturates = true});
    }
    const Value product = code_.op(ztSL_MUL, a, b);
    Value high = code_.op(ztSL_MULHI, a, b);
    if (!a.isSigned()) {
        // A high half other than 0 means that the product alone is too large. Otherwise the
        // saturating addition takes care of the sum.
        const Value fits = code_.compare(ztSL_COND_EQ, high, constant(0));
        return code_.select(fits, code_.op(ztSL_ADDSAT, product, c),
                            constant(UINT64_MAX, a.format));
    }
    const auto signOf = [&](const Value& number) {
        // In a signed format this gives 0 or -1, which is also the high half of the number widened
        // to twice its size.
        return code_.op(ztSL_RSHIFT, number, constant(a.width() - 1));
    };
    const Value low = code_.op(ztSL_ADD, product, c);
    // The low sum has wrapped exactly when it is below c as an unsigned number. The comparison
    // then gives -1, and subtracting that from the high half adds the carry.
    const Value minusCarry = code_.compare(ztSL_COND_L, low.signedIf(false), c).as(ztSL_INT);
    high = code_.op(ztSL_ADD, high, signOf(c));
    high = code_.op(ztSL_SUB, high, code_.convert(a.format, minusCarry));
    // The sign of the full sum picks the limit: 0 leaves 0x7fffffff for 32 bits, and -1 turns it
    // into 0x80000000.
    const Value limit =
        code_.op(ztSL_XOR_BITWISE, signOf(high), constant(INT64_MAX >> (64 - a.width()), a.format));
    // The sum fits when its high half merely repeats the sign of the low one. 65536 * 65536 has
    // high 1 and low 0, so it becomes the limit.
    return code_.select(code_.compare(ztSL_COND_EQ, high, signOf(low)), low, limit);
}

Value Translator::floatFunction(uint32_t which, const std::vector<Value>& arguments) {
    using namespace std::numbers;
    // All three have to be there, even for functions of one argument, since they are bound by
    // index.
    const Value &a = arguments[0], &b = arguments[1], &c = arguments[2];
    const auto number = [&](double n) { return floatConstant(static_cast<float>(n)); };
    const auto times = [&](const Value& x, double n) { return code_.op(ztSL_MUL, x, number(n)); };
    const auto length = [&](const Value& x) { return code_.op(ztSL_SQRT, dot(x, x)); };
    const auto withSign = [&](const Value& magnitude, const Value& sign) {
        // The sign bit is added with an OR, so the magnitude must have its own clear. The sign of
        // -2 on 1.5 gives 0x80000000 | 0x3fc00000, which is -1.5.
        const Value bit = code_.op(ztSL_AND_BITWISE, sign.signedIf(false),
                                   constant(uint64_t{1} << (sign.width() - 1)));
        return code_.op(ztSL_OR_BITWISE, bit, magnitude).as(a.format);
    };
    const auto whole = [&](const Value& x) {
        // The magnitude is rounded down and the sign put back, so -2.7 becomes -2 and -0.3 becomes
        // -0.
        return withSign(code_.op(ztSL_FLOOR, code_.op(ztSL_ABS, x)), x);
    };
    Value first, second;
    switch (which) {
        case Exp:
        case Exp10:
            // There is just a power of two, so the exponent is scaled: e^a is 2^(a * log2 e), and
            // for 10 the factor ln 10 * log2 e is log2 10.
            return code_.op(ztSL_EXP, times(a, which == Exp ? log2e : ln10 * log2e));
        case Log:
        case Log10:
            return times(code_.op(ztSL_LOG, a), which == Log ? ln2 : ln2 * log10e);
        case Pow:  // an odd power keeps the sign
            first = code_.op(ztSL_POW, a, b);
            // Half of an odd number ends in .5: 3 gives 1.5, while 2 gives 1 and 2.5 gives 1.25.
            second = code_.compare(ztSL_COND_EQ, code_.op(ztSL_FRAC, times(b, 0.5)), number(0.5));
            first = code_.select(second, withSign(first, a), first);
            // Anything to the power of 0 is 1, a NaN too, so this choice comes last.
            return code_.select(code_.compare(ztSL_COND_EQ, b, number(0)), number(1), first);
        case Pown:
            return floatFunction(Pow, {a, code_.convert(ztSL_FLOAT, b.signedIf(true)), c});
        case Rootn:  // an odd one keeps the sign
            first = code_.op(ztSL_RCP, code_.convert(ztSL_FLOAT, b.signedIf(true)));
            // The root is taken of the magnitude: for -8 and 3 it is 2, and the sign makes it -2.
            first = code_.op(ztSL_POW, code_.op(ztSL_ABS, a), first);
            second = code_.op(ztSL_AND_BITWISE, b, constant(1));
            return code_.select(code_.compare(ztSL_COND_NE, second, constant(0)),
                                withSign(first, a), first);
        case Logb:
            first = code_.convert(ztSL_FLOAT, floatFunction(Ilogb, arguments));
            second = code_.op(ztSL_ABS, a);
            // Infinity and NaN fail this comparison and give their magnitude in place of an
            // exponent.
            first =
                code_.select(code_.compare(ztSL_COND_L, second, number(HUGE_VAL)), first, second);
            return code_.select(code_.compare(ztSL_COND_EQ, second, number(0)), number(-HUGE_VAL),
                                first);
        case Nan:
            return code_.op(ztSL_OR_BITWISE, a, constant(0x7fc00000)).as(ztSL_FLOAT);
        case Remainder:
            // The quotient is rounded to the nearest whole number, so for 5 and 3 it is 2 and the
            // remainder -1. Fmod below cuts it to 1 and leaves 2.
            first = floatFunction(Rint, {code_.op(ztSL_DIV, a, b), b, c});
            return code_.op(ztSL_SUB, a, code_.op(ztSL_MUL, b, first));
        case Ldexp:
            return code_.op(ztSL_MUL, a,
                            code_.op(ztSL_EXP, code_.convert(ztSL_FLOAT, b.signedIf(true))));
        case Ilogb: {
            const Value magnitude = code_.op(ztSL_ABS, a);
            // The magnitude has no sign bit, so the shift leaves the exponent field alone. For 8
            // that is 130, and 130 - 127 = 3.
            first = code_.op(ztSL_RSHIFT, magnitude.as(ztSL_UINT), constant(23));
            first = code_.op(ztSL_SUB, first.as(ztSL_INT), constant(127));
            second = code_.compare(ztSL_COND_L, magnitude, number(HUGE_VAL));
            first = code_.select(second, first, constant(INT32_MAX, ztSL_INT));
            second = code_.compare(ztSL_COND_EQ, magnitude, number(0));
            return code_.select(second, constant(uint32_t{1} << 31, ztSL_INT), first);
        }
        case Hypot:
            return code_.op(ztSL_SQRT,
                            code_.op(ztSL_ADD, code_.op(ztSL_MUL, a, a), code_.op(ztSL_MUL, b, b)));
        case Fdim:
            return code_.select(code_.compare(ztSL_COND_LE, a, b), number(0),
                                code_.op(ztSL_SUB, a, b));
        case Maxmag:
        case Minmag: {
            const uint32_t wins = which == Maxmag ? ztSL_COND_G : ztSL_COND_L;
            first = code_.op(ztSL_ABS, a);
            second = code_.op(ztSL_ABS, b);
            // The argument with the winning magnitude is returned with its sign, so Maxmag of -3
            // and 2 is -3. On a tie Fmax or Fmin decides.
            const Value other =
                code_.select(code_.compare(wins, second, first), b,
                             floatFunction(which == Maxmag ? Fmax : Fmin, arguments));
            return code_.select(code_.compare(wins, first, second), a, other);
        }
        case Degrees:
        case Radians:
            return times(a, which == Degrees ? 180 / pi : pi / 180);
        case Copysign:
            return withSign(code_.op(ztSL_ABS, a), b);
        case Sign:  // of a NaN it is 0, which not every chip knows
            first = code_.select(code_.compare(ztSL_COND_EQ, a, a), a, number(0));
            return code_.op(ztSL_SIGN, first);
        case Step:  // with a NaN it is 1
            return code_.select(code_.compare(ztSL_COND_L, b, a), number(0), number(1));
        case Fmax:
        case Fmin:  // the instructions pass over a NaN only in the second place
            // A NaN in the first place is replaced by b, so one is left there just when both are
            // NaNs.
            first = code_.select(code_.compare(ztSL_COND_EQ, a, a), a, b);
            return code_.op(which == Fmax ? ztSL_MAX : ztSL_MIN, first, b);
        case Trunc:
            return whole(a);
        case Round:  // the float before a half, so that the sum is never rounded up to a whole
            // 2.5 still reaches 3, because that sum is rounded up. For 0.49999997 the sum stays
            // below 1 and gives 0, where adding 0.5 would have been rounded to 1.
            return whole(code_.op(ztSL_ADD, a, withSign(number(0x1.fffffep-2), a)));
        case Rint:  // from 2^23 on every float is whole
            // The integer may not hold a large number, but its result is used just below 2^23.
            // Putting the sign back turns -0.3 into -0, and a NaN fails the comparison and comes
            // back itself.
            first = code_.convert(ztSL_INT, a, {.rounding = ztSL_ROUND_RTNE});
            second = code_.compare(ztSL_COND_L, code_.op(ztSL_ABS, a), number(0x1p23));
            return code_.select(second, withSign(code_.convert(ztSL_FLOAT, first), a), a);
        case Fmod:
            return code_.op(ztSL_SUB, a, code_.op(ztSL_MUL, b, whole(code_.op(ztSL_DIV, a, b))));
        case Fma:
            return code_.op(ztSL_ADD, code_.op(ztSL_MUL, a, b), c);
        case Mix:
            return code_.op(ztSL_ADD, code_.op(ztSL_MUL, code_.op(ztSL_SUB, b, a), c), a);
        case Smoothstep:
            first = code_.op(ztSL_SUB, c, a);
            // The position between the edges is held within 0 and 1. Halfway it is 0.5, and 0.25 *
            // (3 - 1) = 0.5.
            first = code_.op(ztSL_SAT, code_.op(ztSL_DIV, first, code_.op(ztSL_SUB, b, a)));
            second = code_.op(ztSL_ADD, times(first, -2), number(3));
            return code_.op(ztSL_MUL, code_.op(ztSL_MUL, first, first), second);
        case Length:
            return length(a);
        case Distance:
            return length(code_.op(ztSL_SUB, a, b));
        case Normalize:
            // A single number has no direction but its sign.
            return code_.op(a.count() == 1 ? ztSL_SIGN : ztSL_NORM, a);
        case Cross:
            // The product is formed from three lanes, and a fourth lane of the result is set to 0.
            first = code_.op(ztSL_CROSS, a.slice(0, 3), b.slice(0, 3));
            return a.count() == 4 ? first += number(0) : first;
        default:
            notTranslated("function " + std::to_string(which) + " of OpenCL.std");
    }
}

}  // namespace frontend::opencl
