// Computes what collect.cpp has taken out of a shader, since it depends on uniforms and constants
// alone: for the driver, and at link time where no uniform is needed. A source's record holds what
// its swizzle reads; a result's holds the components in their places. Modifiers are not applied:
// canEvaluate() lets none through.
//
// A driver may also ask for what collect.cpp leaves in the shader, such as the logarithm of an
// integer.
#include <cmath>

#include "legacy/opt/passes/arithmetic.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/temps.h"
#include "legacy/shader/views.h"
#include "nur/constant/fold.h"
#include "tzc/legacy/dump.h"
#include "tzc/legacy/optimizer.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

using Record = ztOPT_LTC_VALUE;

constexpr uint32_t kTraceEvaluation = 2;

float floatOf(uint32_t bits) {
    return std::bit_cast<float>(bits);
}
uint32_t bitsOf(float value) {
    return std::bit_cast<uint32_t>(value);
}
bool isFloatWord(uint32_t format) {
    return format == ztSL_FLOAT || format == ztSL_DOUBLE;
}
uint32_t wordOf(const ztSL_SOURCE& source) {
    uint32_t word;
    std::memcpy(&word, &source, sizeof word);
    return word;
}

ztSTATUS checkExpression(const ztSHADER* shader, uint64_t number) {
    if (number < shader->ltcInstructionCount) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the %s shader has %u load-time expressions, and none has number %llu",
                      stageName(shader), shader->ltcInstructionCount,
                      static_cast<unsigned long long>(number));
}

// Uniforms have their values from the driver, and temps theirs from earlier expressions.
ztSTATUS fetch(const ztSL_INSTRUCTION& inst, uint32_t which, const Record* given,
               const Record* table, Record& record) {
    if (given) return give(&record, *given);
    const Source source = sourceOf(inst, which);
    if (source.isUniform())
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "a load-time expression reads a uniform, and its source %u has no record",
                          which);
    if (source.isTemp() &&
        ztOpt_GetSourceEnable(inst, inst.source[which]) & ~table[source.number()].enable)
        return TZC_REFUSE(
            ztSTATUS_INVALID_DATA,
            "a load-time expression needs the result of number %u, which has none yet",
            source.number());
    record = {ztSL_ENABLE_XYZW, wordOf(source), source.format};
    if (source.isConstant() && source.format > ztSL_UINT) return ztSTATUS_INVALID_DATA;
    for (uint32_t position = 0; position < 4; ++position) {
        if (source.isTemp())
            record.value[position] =
                table[source.number()].value[componentAt(source.swizzle, position)];
        else if (source.isConstant())
            record.value[position].bits =
                source.format == ztSL_BOOL ? source.bits() != 0 : source.bits();
    }
    return ztSTATUS_OK;
}

// The chip's arithmetic gives no denormal numbers; to choose or to change a sign is none.
bool isArithmetic(uint32_t opcode) {
    return opcode != ztSL_ABS && opcode != ztSL_NEG && opcode != ztSL_MAX && opcode != ztSL_MIN;
}
uint32_t flushed(float value) {
    return bitsOf(std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(0.0f, value) : value);
}

// What is not known here gives its first source. So does DIV, which collect.cpp never leaves: it
// makes a reciprocal and a product of each.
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

uint32_t integerComponent(uint32_t opcode, bool isSigned, uint32_t a, uint32_t b) {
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
        case ztSL_SIGN:
            return isSigned ? (x > 0) - (x < 0) : a;
        case ztSL_F2I:
            return truncateToInteger(floatOf(a), !isSigned);
        case ztSL_DIV:
            return a;
        default:
            return integerResult(opcode, isSigned, a, b).value_or(a);
    }
}

// Integers wrap, so they are computed without a sign.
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

// collect.cpp takes only jumps that compare one component. If the first source reads y, the driver
// puts both values into place 1, as the enable from ztOPT_GetUniformSrcLTC() says.
ztSTATUS compare(const ztSL_INSTRUCTION& inst, const Record& a, const Record& b, Record& result) {
    if (inst.target.condition > ztSL_COND_GE || a.format > ztSL_UINT) return ztSTATUS_INVALID_DATA;
    const uint32_t format = a.format == ztSL_BOOL ? uint32_t{ztSL_INT} : a.format;
    bool holds = true;
    for (uint32_t i = 0; i < 4; ++i)
        if (ztOpt_SwizzleReadsEnable(inst.source[0].swizzle, 1 << i))
            holds &= conditionHolds(inst.target.condition, a.value[i].bits, b.value[i].bits,
                                    format) == true;
    result.enable = ztSL_ENABLE_X;
    result.format = ztSL_BOOL;
    result.value[0].bits = holds;
    return ztSTATUS_OK;
}

ztSTATUS compute(const ztSL_INSTRUCTION& inst, const Record (&sources)[3], Record& result) {
    const auto& [a, b, c] = sources;
    const uint32_t format = inst.target.format;
    switch (inst.opcode) {
        case ztSL_JMP:
            return compare(inst, a, b, result);
        case ztSL_MOV:
        case ztSL_LOAD:
            std::ranges::copy(a.value, result.value);
            return ztSTATUS_OK;
        // With the instruction behind it, a SET is a selection: that one has the value for true.
        // The first always asks for zero, and the second for the opposite.
        case ztSL_SET:
            for (uint32_t i = 0; i < 4; ++i) {
                const uint32_t test = a.value[i].bits;
                result.value[i] =
                    ((isFloat(a.format) ? floatOf(test) != 0 : test != 0) ? c : b).value[i];
            }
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
            break;
    }
    // Integers of 8 and 16 bits have only the operations with two sources.
    const bool hasTwo = inst.source[1].kind != ztSL_KIND_NONE;
    if (!isFloatWord(format) &&
        (format == ztSL_BOOL || format > (hasTwo ? ztSL_UINT16 : ztSL_UINT)))
        return ztSTATUS_INVALID_DATA;
    for (uint32_t i = 0; i < 4; ++i) {
        if (!(result.enable >> i & 1)) continue;
        const uint32_t x = a.value[i].bits, y = b.value[i].bits;
        result.value[i].bits = isFloatWord(format)
                                   ? floatComponent(inst.opcode, a.format, x, y)
                                   : integerComponent(inst.opcode, isSigned(format), x, y);
    }
    return ztSTATUS_OK;
}

void store(const Record& result, Record& slot) {
    slot.enable |= result.enable;
    slot.sourceWord = result.sourceWord;
    slot.format = result.format;
    slot.index = result.index;
    for (uint32_t i = 0; i < 4; ++i)
        if (result.enable >> i & 1) slot.value[i] = result.value[i];
}

void trace(const char* label, const Record& record) {
    DumpLine line(nullptr);
    line.add("    %s = [ ", label);
    for (uint32_t i = 0; i < 4; ++i)
        line.add("%s%10.6f (0x%08X)", i ? ", " : "", floatOf(record.value[i].bits),
                 record.value[i].bits);
    line.add(" ]\n").write();
}

bool needsNoUniform(const ztSL_INSTRUCTION& inst, const Scratch<Record>& table) {
    return std::ranges::all_of(inst.source, [&](const ztSL_SOURCE& source) {
        if (source.kind != ztSL_KIND_TEMP) return source.kind != ztSL_KIND_UNIFORM;
        return !(ztOpt_GetSourceEnable(inst, source) & ~table[source.index].enable);
    });
}

}  // namespace

ztSTATUS ztOPT_GetUniformSrcLTC(ztSHADER* shader, uint32_t expression, uint32_t which,
                                const Record* table, ztUNIFORM** uniform, int32_t* elementOffset,
                                int32_t* constantOffset, int32_t* indexValue, Record* value) {
    if (which > 1)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "an expression has the sources 0 and 1, and not %u", which);
    if (!shader || !uniform || !elementOffset || !constantOffset || !indexValue || !value)
        return ztSTATUS_INVALID_ARGUMENT;
    TZC_TRY(checkExpression(shader, expression));
    const ztSL_INSTRUCTION& inst = shader->ltcExpressions[expression];
    const Source source = sourceOf(inst, which);
    value->enable = inst.opcode == ztSL_JMP ? ztOpt_SwizzleToEnable(inst.source[0])
                    : isDotProduct(inst) || inst.opcode == ztSL_CROSS ? positionsRead(inst)
                                                                      : inst.target.enable;
    value->sourceWord = wordOf(source);
    value->format = source.format;
    *uniform = nullptr;
    *elementOffset = *constantOffset = *indexValue = 0;
    if (!source.isUniform()) return ztSTATUS_OK;
    if (source.isIndexed()) {
        if (!table) return ztSTATUS_INVALID_ARGUMENT;
        const Record& index = table[source.indexReg];
        const uint32_t bits = index.value[(source.indexMode - ztSL_INDEXED_X) % 4].bits;
        *indexValue = index.format == ztSL_FLOAT ? truncateToInteger(floatOf(bits), false) : bits;
    }
    *constantOffset = source.offset();
    *elementOffset = *indexValue + source.offset();
    const int32_t position = uniformPosition(shader, source.number());
    *uniform = uniformsOf(shader).at(position);
    int32_t leaf;
    if (*uniform && (*uniform)->parent != -1 &&
        !failed(ztSHADER_GetUniformIndexingRange(shader, position, *elementOffset, nullptr, &leaf,
                                                 elementOffset)))
        *uniform = uniformsOf(shader).at(leaf);
    return ztSTATUS_OK;
}

ztSTATUS ztOPT_DoConstantFoldingLTC(ztSHADER* shader, uint32_t expression, const Record* source0,
                                    const Record* source1, const Record* source2, uint32_t isSelect,
                                    Record* result, Record* table) {
    if (!shader || !result || !table) return ztSTATUS_INVALID_ARGUMENT;
    TZC_TRY(checkExpression(shader, uint64_t{expression} + (isSelect != 0)));
    const ztSL_INSTRUCTION& inst = shader->ltcExpressions[expression];
    if (isSelect && inst.opcode != ztSL_SET)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the load-time expression %u is no SET, which alone is a selection",
                          expression);
    if (ztDumpOption(kTraceEvaluation)) dbg_dumpIR(&inst, expression);
    Record sources[3] = {};
    TZC_TRY(fetch(inst, 0, source0, table, sources[0]));
    TZC_TRY(fetch(inst, 1, source1, table, sources[1]));
    if (isSelect) TZC_TRY(fetch((&inst)[1], 1, source2, table, sources[2]));
    *result = {inst.target.enable, sources[0].sourceWord, inst.target.format,
               static_cast<int32_t>(expression)};
    TZC_TRY(compute(inst, sources, *result));
    // Under its own number, and for those that read its temp under that of the temp, which is the
    // number of the first expression that writes it (collect.cpp):
    //
    //                        table[0]   table[1]   table[2]
    //     0  ADD  t0.x, ...  x
    //     1  MUL  t0.y, ...  x and y    y
    //     2  JMP  ...        x and y    y          whether it jumps
    store(*result, table[expression]);
    if (inst.opcode != ztSL_JMP && !inst.target.indexMode) store(*result, table[inst.target.index]);
    if (ztDumpOption(kTraceEvaluation)) {
        trace("source0", sources[0]);
        trace("source1", sources[1]);
        trace("result ", *result);
    }
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_EvaluateLTCValueWithinLinkTime(ztSHADER* shader) {
    if (!shader) return ztSTATUS_INVALID_ARGUMENT;
    if (!shader->ltcUniformCount || shader->ltcValues) return ztSTATUS_OK;
    const std::span code = ltcExpressionsOf(shader);
    Scratch<Record> table;
    TZC_TRY(table.grow(code.size()));
    TZC_TRY(allocate(shader->ltcUniformCount, &shader->ltcValues));
    uint32_t join = 0;  // which arm of a branch runs is left to the driver
    for (uint32_t first = 0, last; first < code.size(); first = last + 1) {
        last = first + (code[first].opcode == ztSL_SET && first + 1 < code.size());
        if (code[first].opcode == ztSL_JMP) join = std::max(join, code[first].target.index);
        if (first < join || !needsNoUniform(code[first], table) ||
            !needsNoUniform(code[last], table)) {
            // What an earlier writer left in the temp's slot no longer holds.
            if (code[first].opcode != ztSL_JMP)
                table[code[first].target.index].enable &= ~code[first].target.enable;
            continue;
        }
        Record result;
        TZC_TRY(ztOPT_DoConstantFoldingLTC(shader, first, nullptr, nullptr, nullptr, last != first,
                                           &result, table.begin()));
        for (uint32_t i = first; i <= last; ++i)
            if (const int32_t number = ztSHADER_GetLtcCodeUniformIndex(shader, i); number != -1)
                shader->ltcValues[uniformByNumber(shader, number)->ltcPlace] = result;
    }
    return ztSTATUS_OK;
}
