// Most of this is for what rules.cpp collects. A driver may also ask for what stays in the shader,
// such as the logarithm of an integer. Modifiers are not applied: no collected instruction has any.
#include "legacy/opt/ltc/compute.h"

#include <cmath>

#include "legacy/opt/passes/arithmetic.h"
#include "legacy/opt/passes/passes.h"
#include "nur/constant/fold.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

using Record = ztOPT_LTC_VALUE;

float floatOf(uint32_t bits) {
    return std::bit_cast<float>(bits);
}
uint32_t bitsOf(float value) {
    return std::bit_cast<uint32_t>(value);
}
bool isFloatWord(uint32_t format) {
    return format == ztSL_FLOAT || format == ztSL_DOUBLE;
}

// The chip's arithmetic gives no denormal numbers. To choose a number or to change its sign is no
// arithmetic.
bool isArithmetic(uint32_t opcode) {
    return opcode != ztSL_ABS && opcode != ztSL_NEG && opcode != ztSL_MAX && opcode != ztSL_MIN;
}
uint32_t flushed(float value) {
    return bitsOf(std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(0.0f, value) : value);
}

// An operation that is not known here gives its first source. So does DIV, which no collected code
// has: driver_code.cpp makes a reciprocal and a product of it.
uint32_t floatComponent(uint32_t opcode, uint32_t sourceFormat, uint32_t a, uint32_t b) {
    if (opcode == ztSL_I2F)
        return bitsOf(sourceFormat == ztSL_INT ? float(static_cast<int32_t>(a)) : float(a));
    if (opcode == ztSL_CONV) return bitsOf(std::trunc(floatOf(a)));
    // With 0 for its bound it begins a saturation, which makes 0 of what is no number.
    if (opcode == ztSL_MAX && !floatOf(b) && std::isnan(floatOf(a))) return b;
    const auto result = floatResult(opcode, floatOf(a), floatOf(b));
    if (!result || opcode == ztSL_DIV) return a;
    return isArithmetic(opcode) ? flushed(*result) : bitsOf(*result);
}

// Operations on integers that stay in the shader (rules.cpp), but that a driver may ask for.
std::optional<uint32_t> uncollectedInteger(uint32_t opcode, bool isSigned, uint32_t a) {
    const double x = isSigned ? double(static_cast<int32_t>(a)) : double(a);
    switch (opcode) {
        case ztSL_LOG:
            return roundToInteger(std::log2(x), isSigned);
        case ztSL_RCP:
            return a ? roundToInteger(1 / x, isSigned) : INT32_MAX;
        case ztSL_RSQ:
            return roundToInteger(1 / std::sqrt(x), isSigned);
        case ztSL_SAT:
            return x > 0;
        case ztSL_FRAC:
            return 0;
        case ztSL_DIV:
            return a;
        default:
            return std::nullopt;
    }
}

uint32_t integerComponent(uint32_t opcode, bool isSigned, uint32_t a, uint32_t b) {
    if (const auto result = uncollectedInteger(opcode, isSigned, a)) return *result;
    if (opcode == ztSL_F2I) return truncateToInteger(floatOf(a), !isSigned);
    if (opcode == ztSL_SIGN && !isSigned) return a;
    if (opcode == ztSL_SIGN) return (static_cast<int32_t>(a) > 0) - (static_cast<int32_t>(a) < 0);
    return integerResult(opcode, isSigned, a, b).value_or(a);
}

// Integers wrap, so they are computed without a sign. Only drivers ask for a NORM of integers.
template <class Number>
void computeVector(const ztSL_INSTRUCTION& inst, const Record& first, const Record& second,
                   Record& result) {
    const auto a = [&](uint32_t i) { return std::bit_cast<Number>(first.value[i].bits); };
    const auto b = [&](uint32_t i) { return std::bit_cast<Number>(second.value[i].bits); };
    const bool isNorm = inst.opcode == ztSL_NORM;
    Number sum = 0;
    for (uint32_t i = 0; i < 4; ++i)
        if (positionsRead(inst) >> i & 1) sum += a(i) * (isNorm ? a(i) : b(i));
    for (uint32_t i = 0; i < 4; ++i) {
        Number value = sum;
        if (inst.opcode == ztSL_CROSS)
            value = i == 3 ? 0 : a((i + 1) % 3) * b((i + 2) % 3) - a((i + 2) % 3) * b((i + 1) % 3);
        if (isNorm && sum) {
            if constexpr (std::is_same_v<Number, float>)
                value = a(i) / std::sqrt(sum);
            else
                value = static_cast<int32_t>(a(i)) / static_cast<int32_t>(std::sqrt(sum));
        }
        if constexpr (std::is_same_v<Number, float>)
            result.value[i].bits = flushed(value);
        else
            result.value[i].bits = value;
    }
}

// Whether the condition holds for each component that the first source names. Both values then lie
// in the place of that component: for `JMP.L u.y, v.x` in value[1] of `a`, and of `b` too. For a
// jump ztOPT_GetUniformSrcLTC() tells the driver, of either source, to fill in these places.
ztSTATUS compare(const ztSL_INSTRUCTION& inst, const Record& a, const Record& b, Record& result) {
    if (inst.target.condition > ztSL_COND_GE || !isWord(a.format)) return ztSTATUS_INVALID_DATA;
    const uint32_t format = a.format == ztSL_BOOL ? uint32_t{ztSL_INT} : a.format;
    bool holds = true;
    forEachComponent(ztOpt_SwizzleToEnable(inst.source[0]), [&](uint32_t place) {
        holds &= conditionHolds(inst.target.condition, a.value[place].bits, b.value[place].bits,
                                format) == true;
    });
    result.enable = ztSL_ENABLE_X;
    result.format = ztSL_BOOL;
    result.value[0].bits = holds;
    return ztSTATUS_OK;
}

// The first SET of a selection always asks for zero, and the second for the opposite.
void select(const Record (&sources)[3], Record& result) {
    const auto& [test, whereZero, elsewhere] = sources;
    for (uint32_t i = 0; i < 4; ++i) {
        const uint32_t bits = test.value[i].bits;
        const bool isZero = isFloat(test.format) ? floatOf(bits) == 0 : bits == 0;
        result.value[i] = (isZero ? whereZero : elsewhere).value[i];
    }
}

// Integers of 8 and 16 bits have only the operations with two sources.
bool isComputable(const ztSL_INSTRUCTION& inst) {
    const uint32_t format = inst.target.format;
    if (isFloatWord(format)) return true;
    const bool hasTwo = inst.source[1].kind != ztSL_KIND_NONE;
    const bool isSmall = format >= ztSL_INT8 && format <= ztSL_UINT16;
    return format == ztSL_INT || format == ztSL_UINT || (isSmall && hasTwo);
}

ztSTATUS computeComponents(const ztSL_INSTRUCTION& inst, const Record& a, const Record& b,
                           Record& result) {
    if (!isComputable(inst)) return ztSTATUS_INVALID_DATA;
    const uint32_t format = inst.target.format;
    forEachComponent(result.enable, [&](uint32_t i) {
        const uint32_t x = a.value[i].bits, y = b.value[i].bits;
        result.value[i].bits = isFloatWord(format)
                                   ? floatComponent(inst.opcode, a.format, x, y)
                                   : integerComponent(inst.opcode, isSigned(format), x, y);
    });
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS opt::computeExpression(const ztSL_INSTRUCTION& inst, const Record (&sources)[3],
                                Record& result) {
    const Record &a = sources[0], &b = sources[1];
    const uint32_t format = inst.target.format;
    switch (inst.opcode) {
        case ztSL_JMP:
            return compare(inst, a, b, result);
        case ztSL_MOV:
        case ztSL_LOAD:  // the driver has read the memory
            std::ranges::copy(a.value, result.value);
            return ztSTATUS_OK;
        case ztSL_SET:
            select(sources, result);
            return ztSTATUS_OK;
        case ztSL_DP2:
        case ztSL_DP3:
        case ztSL_DP4:
        case ztSL_CROSS:
        case ztSL_NORM:
            if (!isFloatWord(format) && format != ztSL_INT) return ztSTATUS_INVALID_DATA;
            (format == ztSL_INT ? computeVector<uint32_t> : computeVector<float>)(inst, a, b,
                                                                                  result);
            return ztSTATUS_OK;
        default:
            return computeComponents(inst, a, b, result);
    }
}
