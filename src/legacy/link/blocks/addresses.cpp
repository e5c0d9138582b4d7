// What can be proven of the scalar integers that the addresses of loads are made of. There is a
// search for each half of an address:
//
// - sumIn() asks where a kernel's pointer leads. The pointer may have been made anywhere before the
//   load, and is of use only when all of it is known.
// - evaluateNear() asks what is added to the address of a block. As a rule that is worked out right
//   in front of the load, so it looks no further; a load for which it finds nothing stays a load.
//   Where only a part is known, it also says which instruction adds the rest: that may be an index.
//
//     MUL t5.x, t4.x, 16
//     ADD t6.x, t5.x, 32      of t6 evaluateNear() knows 32, and names the ADD, whose other source
//     LOAD t7, block, t6.x    loads.cpp follows to the index t4 and its step of 16
#include <optional>

#include "legacy/link/blocks/blocks.h"
#include "legacy/opt/passes/arithmetic.h"
#include "legacy/shader/shared_temps.h"

using namespace tzc;
using tree::NearValue;

namespace {

using Kind = NearValue::Kind;

constexpr uint32_t kNearby = 3;            // instructions in front of a reader, for evaluateNear()
constexpr uint32_t kDeepest = 8;           // writers behind one another that are followed
constexpr uint32_t kSeveral = UINT32_MAX;  // in place of a writer: no single one is known

bool isWord(uint32_t format) {
    return format == ztSL_INT || format == ztSL_UINT;
}

// One component from plain words, by an operation that apply() knows.
bool isAddressArithmetic(const ztSL_INSTRUCTION& inst) {
    constexpr uint32_t kOpcodes[] = {ztSL_MOV, ztSL_ADD,    ztSL_MUL,
                                     ztSL_SUB, ztSL_LSHIFT, ztSL_RSHIFT};
    const auto isPlainWord = [](const ztSL_SOURCE& source) {
        return source.kind == ztSL_KIND_NONE ||
               (isWord(source.format) && !source.negate && !source.absolute);
    };
    return std::ranges::count(kOpcodes, inst.opcode) && isWord(inst.target.format) &&
           !inst.saturate && ztSL_EnableComponentCount(inst.target.enable) == 1 &&
           std::ranges::all_of(inst.source, isPlainWord) &&
           std::ranges::all_of(sl::tempsOf(inst), &sl::TempUse::isPlain);
}

uint32_t apply(const ztSL_INSTRUCTION& inst, uint32_t a, uint32_t b) {
    return *sl::opt::integerResult(inst.opcode, sl::isSigned(inst.target.format), a, b);
}

// A number, perhaps with the address of constant memory added to it.
struct Sum {
    bool hasAddress;
    uint32_t bytes;
};

// What the temp holds when instruction `index` reads it; nothing when a part of it is not known.
std::optional<Sum> sumIn(const tree::Writers& writers, uint32_t temp, uint32_t index,
                         uint32_t depth) {
    if (temp == sl::kConstantAddressTemp) return Sum{true, 0};
    const ztSL_INSTRUCTION* writer = writers.soleWriterOf(temp);
    if (!writer || writers.indexOf(writer) >= index || depth == kDeepest ||
        !isAddressArithmetic(*writer))
        return std::nullopt;
    Sum parts[2] = {};
    for (const uint32_t which : {0, 1}) {
        const sl::Source source = sl::sourceOf(*writer, which);
        std::optional<Sum> part;
        if (source.isTemp())
            part = sumIn(writers, source.number(), writers.indexOf(writer), depth + 1);
        else if (source.isConstant() || source.kind == ztSL_KIND_NONE)
            part = Sum{false, source.bits()};
        if (!part) return std::nullopt;
        parts[which] = *part;
    }
    const uint32_t addresses = parts[0].hasAddress + parts[1].hasAddress;
    const bool keepsAddress = writer->opcode == ztSL_MOV || writer->opcode == ztSL_ADD;
    if (addresses > uint32_t{keepsAddress}) return std::nullopt;
    return Sum{addresses != 0, apply(*writer, parts[0].bytes, parts[1].bytes)};
}

// A writer of one component is only known to give what is read when it is the temp's only one.
NearValue evaluateNear(const tree::Writers& writers, uint32_t temp, uint32_t index,
                       uint32_t depth) {
    const auto run = writers.runBefore(index);
    const ztSL_INSTRUCTION* writer =
        ztLINKTREE_FindLastWriter(run.last(std::min<size_t>(run.size(), kNearby)), temp);
    if (!writer || writer != writers.soleWriterOf(temp) || depth == kDeepest ||
        !isAddressArithmetic(*writer))
        return {};
    std::optional<int32_t> values[2];
    for (const uint32_t which : {0, 1}) {
        const sl::Source source = sl::sourceOf(*writer, which);
        if (source.isConstant() || source.kind == ztSL_KIND_NONE)  // which counts as 0
            values[which] = static_cast<int32_t>(source.bits());
        if (!source.isTemp()) continue;
        const NearValue value =
            evaluateNear(writers, source.number(), writers.indexOf(writer), depth + 1);
        if (value.kind == Kind::kConstant) values[which] = value.number;
    }
    if (values[0] && values[1])
        return {Kind::kConstant, static_cast<int32_t>(apply(*writer, *values[0], *values[1]))};
    if (values[0]) return {Kind::kHalfKnown, *values[0], writer, 1};
    if (values[1]) return {Kind::kHalfKnown, *values[1], writer, 0};
    return {};
}

}  // namespace

namespace tzc::tree {

ztSTATUS Writers::build(const ztSHADER* shader) {
    code_ = codeOf(shader);
    TZC_TRY(runStarts_.grow(code_.size() + 1));
    const auto startRun = [&](uint32_t index) {
        if (index < runStarts_.size()) runStarts_[index] = index;
    };
    // What follows a function starts a run. Its own start is the target of its calls.
    for (const ztFUNCTION* routine : routinesOf(shader)) startRun(sl::codeEndOf(routine));
    for (uint32_t index = 0; index < code_.size(); ++index) {
        if (sl::roleOf(code_[index]) == sl::Role::Jump) {
            startRun(code_[index].target.index);
            startRun(index + 1);
        }
        for (const sl::TempUse& use : sl::tempsOf(code_[index])) {
            if (!use.isWritten()) continue;
            const uint32_t first = use.temp + use.offset, end = first + use.count;
            if (end > writers_.size()) TZC_TRY(writers_.grow(end - writers_.size()));
            for (uint32_t temp = first; temp < end; ++temp)
                writers_[temp] = writers_[temp] || !use.isPlain() ? kSeveral : index + 1;
        }
    }
    // An index may reach any element of an array.
    for (const ztVARIABLE* variable : variablesOf(shader)) {
        if (!sl::hasTemps(variable) || (sl::registerCountOf(variable) == 1 && variable->parent < 0))
            continue;
        for (uint32_t row = 0; row < sl::registerCountOf(variable); ++row)
            if (variable->tempIndex + row < writers_.size())
                writers_[variable->tempIndex + row] = kSeveral;
    }
    for (uint32_t index = 1; index < runStarts_.size(); ++index)
        runStarts_[index] = std::max(runStarts_[index], runStarts_[index - 1]);
    return ztSTATUS_OK;
}

const ztSL_INSTRUCTION* Writers::soleWriterOf(uint32_t temp) const {
    const uint32_t entry = temp < writers_.size() ? writers_[temp] : 0;
    return entry && entry != kSeveral ? &code_[entry - 1] : nullptr;
}

}  // namespace tzc::tree

const ztSL_INSTRUCTION* ztLINKTREE_FindLastWriter(std::span<const ztSL_INSTRUCTION> code,
                                                  uint32_t temp) {
    for (size_t index = code.size(); index--;)
        for (const sl::TempUse& use : sl::tempsOf(code[index]))
            if (use.isWritten() && (use.temp == temp || !use.isPlain())) return &code[index];
    return nullptr;
}

bool ztLINKTREE_EvaluateTemp(const tree::Writers& writers, uint32_t temp, uint32_t index,
                             int32_t* value) {
    const std::optional<Sum> sum = sumIn(writers, temp, index, 0);
    const bool isKnown = sum && sum->hasAddress && static_cast<int32_t>(sum->bytes) >= 0;
    *value = isKnown ? static_cast<int32_t>(sum->bytes) : -1;
    return isKnown;
}

void ztLINKTREE_EvaluateTempNear(const tree::Writers& writers, uint32_t temp, uint32_t index,
                                 NearValue* value) {
    *value = evaluateNear(writers, temp, index, 0);
}
