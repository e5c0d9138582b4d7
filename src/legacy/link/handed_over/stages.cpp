// What the stages of a program lack together, where each by itself is sound.
#include <functional>

#include "legacy/link/handed_over/checks.h"
#include "legacy/link/interfaces.h"

namespace tzc::tree {

// A program without a position may be meant so, or the output may be misspelt.
void warnWithoutPosition(const Stages& stages) {
    const ztSHADER* last = nullptr;
    for (const Slot slot : {kVertex, kTessEvaluation, kGeometry})
        if (stages[slot]) last = stages[slot];
    const auto isPosition = [](const ztOUTPUT* output) {
        return sl::isBuiltin(output, ztBUILTIN_POSITION);
    };
    // Transform feedback may be all that it is for.
    if (!last || !stages[kFragment] || last->feedbackVaryingCount ||
        outputsOf(last).find(isPosition))
        return;
    TZC_WARN(ztSTATUS_OUTPUT_NOT_FOUND, "the %s stage has no output gl_Position",
             sl::stageName(last));
}

// The states of some stages then follow the rules of Direct3D, and those of others do not.
void warnOfOtherClient(const Stages& stages) {
    const auto isOfD3d = [](const ztSHADER* shader) {
        return shader->clientApiVersion == ztCLIENT_D3D;
    };
    const ztSHADER* one = present(stages).find(isOfD3d);
    const ztSHADER* other = present(stages).find(std::not_fn(isOfD3d));
    if (one && other)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the %s shader is for ztCLIENT_D3D, and the %s shader for another client",
                 sl::stageName(one), sl::stageName(other));
}

namespace {

// Of an output or input, a bit for each. Nothing is told of one that has more.
using Registers = uint32_t;
constexpr uint32_t kMostRegisters = 32;

// The components that a stage writes to each of its temps. Empty where that may be any.
ztSTATUS findWritten(const ztSHADER* shader, sl::Scratch<uint8_t>* written) {
    TZC_TRY(written->grow(shader->tempRegCount));
    for (const Inst& inst : codeOf(shader)) {
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (!use.isWritten()) continue;
            const uint32_t first = use.temp + use.offset;
            const sl::TempRange temps = use.isIndexed ? sl::indexingRangeAt(shader, first)
                                                      : sl::TempRange{first, first + use.count};
            if (!temps.size()) {
                written->clear();
                return ztSTATUS_OK;
            }
            for (uint32_t temp = temps.first; temp < std::min(temps.end, written->size()); ++temp)
                (*written)[temp] |= use.components;
        }
    }
    return ztSTATUS_OK;
}

// An array has a record for each element, and a matrix a register for each column.
struct Output {
    const ztOUTPUT* record;
    Registers all = 0, unwritten = 0;

    Output(const ztSHADER* shader, const ztOUTPUT* first, std::span<const uint8_t> written)
        : record(first) {
        const uint32_t rows = std::max<uint32_t>(sl::typeInfoOf(first).rows, 1);
        const uint32_t count = sl::registerCountOf(first);
        for (uint32_t reg = 0; reg < count && count <= kMostRegisters; ++reg) {
            const ztOUTPUT* element = outputsOf(shader).at(int64_t{first->index} + reg / rows);
            if (!element || element->tempIndex == ztNO_TEMP) continue;
            const uint32_t temp = sl::firstTempOf(shader, element) + reg % rows;
            const bool isWritten = temp < written.size() && written[temp] & componentsOf(first);
            all |= 1u << reg;
            unwritten |= isWritten ? 0 : 1u << reg;
        }
    }
};

// The one that the input reads: by its name, or else by its location. Behind "gl_in." stands that
// of a built-in output.
const ztOUTPUT* outputFor(const ztSHADER* producer, const ztSHADER* consumer,
                          const ztATTRIBUTE* input) {
    constexpr std::string_view kOfVertex = "gl_in.";
    std::string_view name = sl::nameOf(input);
    if (name.starts_with(kOfVertex)) {
        name.remove_prefix(kOfVertex.size());
        const int32_t id = sl::builtinId(name);
        return outputsOf(producer).find(
            [id](const ztOUTPUT* output) { return id && sl::isBuiltin(output, id); });
    }
    const ztOUTPUT* namesake = outputsOf(producer).find([&](const ztOUTPUT* output) {
        return ztLINKTREE_IsSameVarying(producer, output, consumer, input);
    });
    if (namesake || input->location == -1 || sl::isBuiltin(input)) return namesake;
    return outputsOf(producer).find([&](const ztOUTPUT* output) {
        return output->location == input->location && !sl::isBuiltin(output);
    });
}

// Whether the link chooses the input's value from this output and another one, by the face.
bool isOneSide(const ztSHADER* fragment, const ztATTRIBUTE* input, const ztOUTPUT* output) {
    const bool isSecondary = sl::nameOf(input) == "#VaryingSecondaryColor";
    if (!isSecondary && sl::nameOf(input) != "#VaryingColor") return false;
    const int32_t id = sl::builtinIdOf(output);
    return id == (isSecondary ? ztBUILTIN_FRONT_SECONDARY_COLOR : ztBUILTIN_FRONT_COLOR) ||
           (fragment->flags & ztSHADER_FLAG_TWO_SIDED &&
            id == (isSecondary ? ztBUILTIN_BACK_SECONDARY_COLOR : ztBUILTIN_BACK_COLOR));
}

// An index may lead to any register, and in a block an offset to another member. So these tell
// nothing as long as some registers are written.
bool reads(const ztSHADER* shader, const ztATTRIBUTE* input, const Output& output) {
    const auto isMeant = [&](const Source& source) {
        if (source.kind != ztSL_KIND_ATTRIBUTE || source.number() != input->index) return false;
        const bool isKnown = !source.isIndexed() && input->ioBlockIndex == -1;
        return isKnown && source.offset() < kMostRegisters
                   ? (output.unwritten >> source.offset() & 1) != 0
                   : output.unwritten == output.all;
    };
    return std::ranges::any_of(codeOf(shader), [&](const Inst& inst) {
        return isMeant(sl::sourceOf(inst, 0)) || isMeant(sl::sourceOf(inst, 1));
    });
}

bool isNeeded(const ztSHADER* producer, const ztSHADER* consumer, const Output& output) {
    // The rasterizer takes these two.
    if ((sl::isBuiltin(output.record, ztBUILTIN_POSITION) ||
         sl::isBuiltin(output.record, ztBUILTIN_LAYER)) &&
        consumer->type == ztSHADER_TYPE_FRAGMENT)
        return output.unwritten == output.all;
    return attributesOf(consumer).find([&](const ztATTRIBUTE* input) {
        return (outputFor(producer, consumer, input) == output.record ||
                isOneSide(consumer, input, output.record)) &&
               reads(consumer, input, output);
    });
}

// The conversion refuses two of one name, and only the second may be written.
bool isOneOfTwo(const ztSHADER* producer, const ztOUTPUT* record) {
    return linkLevel() != ztNURCG_LEGACY && outputsOf(producer).find([&](const ztOUTPUT* other) {
        return other != record && !other->arrayIndex && sl::haveOneName(other, record);
    });
}

// Of one output. It may be meant so, or forgotten.
ztSTATUS warnOfUnwritten(const ztSHADER* producer, const ztSHADER* consumer) {
    sl::Scratch<uint8_t> written;
    TZC_TRY(findWritten(producer, &written));
    if (!written.size()) return ztSTATUS_OK;
    for (const ztOUTPUT* record : outputsOf(producer)) {
        if (record->arrayIndex) continue;
        const Output output(producer, record, {written.begin(), written.size()});
        if (!output.unwritten || !isNeeded(producer, consumer, output) ||
            isOneOfTwo(producer, record))
            continue;
        TZC_WARN(ztSTATUS_OUTPUT_NOT_FOUND,
                 "the %s stage never writes %sits output '%s', which the next one needs",
                 sl::stageName(producer), output.unwritten == output.all ? "" : "a part of ",
                 sl::shownName(record));
        return ztSTATUS_OK;
    }
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS warnOfUnwritten(const Stages& stages) {
    const ztSHADER* producer = nullptr;
    for (const Slot slot : kPipelineOrder) {
        const ztSHADER* consumer = stages[slot];
        if (!consumer) continue;
        if (producer) TZC_TRY(warnOfUnwritten(producer, consumer));
        producer = consumer;
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::tree
