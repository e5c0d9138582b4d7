// What the stages of a program lack together, where each by itself is sound.
#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

// A program without a position may be meant so, or the output may be misspelt.
void warnWithoutPosition(const Stages& stages) {
    const ztSHADER* last = nullptr;
    for (const Slot slot : {kVertex, kTessEvaluation, kGeometry})
        if (stages[slot]) last = stages[slot];
    const auto isPosition = [](const ztOUTPUT* output) {
        return sl::isBuiltin(output, ztBUILTIN_POSITION);
    };
    if (!last || !stages[kFragment] || outputsOf(last).find(isPosition)) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_OUTPUT_NOT_FOUND),
                         "the %s stage has no output gl_Position", sl::stageName(last));
}

namespace {

bool readsInput(const ztSHADER* shader, const ztOUTPUT* output) {
    for (const ztSL_INSTRUCTION& inst : codeOf(shader)) {
        for (const uint32_t i : {0u, 1u}) {
            const sl::Source source = sl::sourceOf(inst, i);
            if (source.kind != ztSL_KIND_ATTRIBUTE) continue;
            const ztATTRIBUTE* input = attributesOf(shader).at(source.number());
            if (input && input->nameLength == output->nameLength &&
                sl::nameOf(input) == sl::nameOf(output))
                return true;
        }
    }
    return false;
}

}  // namespace

// Warns of one output: of those that the fragment stage or the chip needs, the first to whose temp
// no instruction writes. It may be meant so, or forgotten.
ztSTATUS warnOfUnwritten(const Stages& stages) {
    const ztSHADER *vertex = stages[kVertex], *fragment = stages[kFragment];
    if (!vertex || !fragment || hasMiddleStages(stages)) return ztSTATUS_OK;
    sl::Scratch<uint8_t> written;  // components
    TZC_TRY(written.grow(vertex->tempRegCount));
    for (const ztSL_INSTRUCTION& inst : codeOf(vertex)) {
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (!use.isWritten()) continue;
            const uint32_t first = use.temp + use.offset;
            const sl::TempRange temps = use.isIndexed ? sl::indexingRangeAt(vertex, first)
                                                      : sl::TempRange{first, first + use.count};
            if (!temps.size()) return ztSTATUS_OK;  // perhaps to any
            for (uint32_t temp = temps.first; temp < std::min(temps.end, written.size()); ++temp)
                written[temp] |= use.components;
        }
    }
    const ztOUTPUT* unwritten = outputsOf(vertex).find([&](const ztOUTPUT* output) {
        const uint32_t temp = output->tempIndex;
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(output);
        const uint32_t declared =
            type.isPacked ? +ztSL_ENABLE_XYZW : sl::firstComponents(type.components);
        const bool isWritten = temp < written.size() && written[temp] & declared;
        return !isWritten && temp != ztNO_TEMP &&
               (sl::isBuiltin(output, ztBUILTIN_POSITION) || readsInput(fragment, output));
    });
    if (unwritten) {
        tzcERR_ReportWarning(
            __FILE_NAME__, __LINE__, shownStatus(ztSTATUS_OUTPUT_NOT_FOUND),
            "the vertex stage never writes its output '%s', which the next one needs",
            sl::shownName(unwritten));
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::tree
