// A shader's load-time expressions depend on uniforms and constants alone. collect.cpp has taken
// them out of the shader. Here they are computed: one after the other for the driver, which has the
// values of the uniforms, and at link time those that need no uniform.
//
// A record holds four numbers. Those of a source stand in the order in which the swizzle reads
// them, and those of a result by component. There is a table of results, one for each expression.
//
// A temp has the number of the first expression that writes it. What later ones write to the temp
// is noted there too, so table[0] holds the whole of t0. Where u.y is 5:
//
//                                source 0      result        table[0]      table[1]
//     0  ADD  t0.x, u.y, 1.0     5  5  5  5    6  -  -  -    6  -  -  -
//     1  MUL  t0.y, t0.x, 2.0    6  6  6  6    -  12 -  -    6  12 -  -    -  12 -  -
//     2  SIN  t2.xy, t0.yx       12 6  6  6    ...
#include "legacy/opt/ltc/compute.h"
#include "legacy/opt/passes/arithmetic.h"
#include "legacy/opt/passes/passes.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/members/tables.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/temps.h"
#include "legacy/shader/views.h"
#include "nur/constant/fold.h"
#include "support/destroyed.h"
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

// The components of a temp that the expression reads, and that no earlier one has computed.
uint32_t missingComponents(const ztSL_INSTRUCTION& inst, uint32_t which, const Record* table) {
    const Source source = sourceOf(inst, which);
    if (!source.isTemp()) return 0;
    return ztOpt_GetSourceEnable(inst, inst.source[which]) & ~table[source.number()].enable;
}

// The uniform that a source reads, or null, and the register in it.
struct UniformPlace {
    ztUNIFORM* uniform = nullptr;
    int32_t reg = 0;
    int32_t index = 0;
};

ztSTATUS locate(const ztSHADER* shader, const Source& source, const Record* table,
                UniformPlace* place) {
    if (source.isIndexed()) {
        if (!table) return ztSTATUS_INVALID_ARGUMENT;
        const Record& index = table[source.indexReg];
        const uint32_t bits = index.value[(source.indexMode - ztSL_INDEXED_X) % 4].bits;
        place->index = index.format == ztSL_FLOAT
                           ? truncateToInteger(floatOf(bits), /*isUnsigned=*/false)
                           : bits;
    }
    place->reg = place->index + source.offset();
    const int32_t position = uniformPosition(shader, source.number());
    place->uniform = uniformsOf(shader).at(position);
    int32_t leaf;
    if (place->uniform && place->uniform->parent != -1 &&
        !failed(ztSHADER_GetUniformIndexingRange(shader, position, place->reg, nullptr, &leaf,
                                                 &place->reg)))
        place->uniform = uniformsOf(shader).at(leaf);
    return ztSTATUS_OK;
}

// Whether the shader itself has its value. No driver knows those that an earlier link has made.
bool isConstant(const ztUNIFORM* uniform) {
    return uniform && uniform->flags & ztUNIFORM_FLAG_INITIALIZED;
}

// The record of a source: `given` by the driver, as it must be for its uniforms, or made here.
ztSTATUS fetch(const ztSHADER* shader, const ztSL_INSTRUCTION& inst, uint32_t which,
               const Record* given, const Record* table, Record& record) {
    if (given) return give(&record, *given);
    const Source source = sourceOf(inst, which);
    uint32_t constant[4] = {};
    if (source.isUniform()) {
        UniformPlace place;
        TZC_TRY(locate(shader, source, table, &place));
        if (!isConstant(place.uniform))
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "a load-time expression reads a uniform, and its source %u has no "
                              "record",
                              which);
        // An arm that never runs may read behind the end.
        if (static_cast<uint32_t>(place.reg) < registerCountOf(place.uniform))
            TZC_TRY(readConstant(shader, place.uniform, place.reg, constant));
    }
    if (missingComponents(inst, which, table))
        return TZC_REFUSE(
            ztSTATUS_INVALID_DATA,
            "a load-time expression needs the result of number %u, which has none yet",
            source.number());
    if (source.isConstant() && !isWord(source.format)) return ztSTATUS_INVALID_DATA;
    record = {ztSL_ENABLE_XYZW, wordOf(source), source.format};
    for (uint32_t position = 0; position < 4; ++position) {
        const uint32_t component = componentAt(source.swizzle, position);
        if (source.isTemp())
            record.value[position] = table[source.number()].value[component];
        else if (source.isUniform())
            record.value[position].bits = constant[component];
        else if (source.isConstant())
            record.value[position].bits =
                source.format == ztSL_BOOL ? source.bits() != 0 : source.bits();
    }
    return ztSTATUS_OK;
}

// What other expressions have written to the slot's other components stays.
void store(const Record& result, Record& slot) {
    slot.enable |= result.enable;
    slot.sourceWord = result.sourceWord;
    slot.format = result.format;
    slot.index = result.index;
    forEachComponent(result.enable, [&](uint32_t i) { slot.value[i] = result.value[i]; });
}

void trace(const char* label, const Record& record) {
    DumpLine line(nullptr);
    line.add("    %s = [ ", label);
    for (uint32_t i = 0; i < 4; ++i)
        line.add("%s%10.6f (0x%08X)", i ? ", " : "", floatOf(record.value[i].bits),
                 record.value[i].bits);
    line.add(" ]\n").write();
}

// Whether all that it reads is known at link time.
bool isKnown(const ztSL_INSTRUCTION& inst, const Record* table) {
    return std::ranges::all_of(std::array{0u, 1u}, [&](uint32_t which) {
        return !sourceOf(inst, which).isUniform() && !missingComponents(inst, which, table);
    });
}

}  // namespace

ztSTATUS ztOPT_GetUniformSrcLTC(ztSHADER* shader, uint32_t expression, uint32_t which,
                                const Record* table, ztUNIFORM** uniform, int32_t* elementOffset,
                                int32_t* constantOffset, int32_t* indexValue, Record* value) {
    TZC_TRY(checkAlive(shader));
    if (which > 1)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "an expression has the sources 0 and 1, and not %u", which);
    if (!uniform || !elementOffset || !constantOffset || !indexValue || !value)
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
    UniformPlace place;
    TZC_TRY(locate(shader, source, table, &place));
    if (isConstant(place.uniform)) return ztSTATUS_OK;
    *uniform = place.uniform;
    *elementOffset = place.reg;
    *constantOffset = source.offset();
    *indexValue = place.index;
    return ztSTATUS_OK;
}

ztSTATUS ztOPT_DoConstantFoldingLTC(ztSHADER* shader, uint32_t expression, const Record* source0,
                                    const Record* source1, const Record* source2, uint32_t isSelect,
                                    Record* result, Record* table) {
    TZC_TRY(checkAlive(shader));
    if (!result || !table) return ztSTATUS_INVALID_ARGUMENT;
    TZC_TRY(checkExpression(shader, uint64_t{expression} + (isSelect != 0)));
    const ztSL_INSTRUCTION& inst = shader->ltcExpressions[expression];
    if (isSelect && inst.opcode != ztSL_SET)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the load-time expression %u is no SET, which alone is a selection",
                          expression);
    if (ztDumpOption(kTraceEvaluation)) dbg_dumpIR(&inst, expression);
    Record sources[3] = {};
    TZC_TRY(fetch(shader, inst, 0, source0, table, sources[0]));
    TZC_TRY(fetch(shader, inst, 1, source1, table, sources[1]));
    if (isSelect) TZC_TRY(fetch(shader, (&inst)[1], 1, source2, table, sources[2]));
    *result = {inst.target.enable, sources[0].sourceWord, inst.target.format,
               static_cast<int32_t>(expression)};
    TZC_TRY(computeExpression(inst, sources, *result));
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
    TZC_TRY(checkAlive(shader));
    if (!shader->ltcUniformCount || shader->ltcValues) return ztSTATUS_OK;
    const std::span code = ltcExpressionsOf(shader);
    Scratch<Record> table;
    TZC_TRY(table.grow(code.size()));
    TZC_TRY(allocate(shader->ltcUniformCount, &shader->ltcValues));
    // Which arm of a branch runs is left to the driver. So nothing is computed from a jump to where
    // the arms join. A jump leads forward, and its target is the number of an expression.
    uint32_t join = 0;
    for (uint32_t first = 0, last; first < code.size(); first = last + 1) {
        const ztSL_INSTRUCTION& inst = code[first];
        const bool isSelect = inst.opcode == ztSL_SET && first + 1 < code.size();
        last = first + isSelect;
        if (inst.opcode == ztSL_JMP) join = std::max(join, inst.target.index);
        if (first < join || !isKnown(inst, table.begin()) || !isKnown(code[last], table.begin())) {
            // What an earlier writer left in the temp's slot no longer holds.
            if (inst.opcode != ztSL_JMP) table[inst.target.index].enable &= ~inst.target.enable;
            continue;
        }
        Record result;
        TZC_TRY(ztOPT_DoConstantFoldingLTC(shader, first, nullptr, nullptr, nullptr, isSelect,
                                           &result, table.begin()));
        for (uint32_t i = first; i <= last; ++i)
            if (const int32_t number = ztSHADER_GetLtcCodeUniformIndex(shader, i); number != -1)
                shader->ltcValues[uniformByNumber(shader, number)->ltcPlace] = result;
    }
    return ztSTATUS_OK;
}
