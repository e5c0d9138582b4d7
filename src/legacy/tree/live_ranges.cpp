// How long the legacy code generator must keep each temp and attribute in its registers. In these
// steps:
//
//  1. order.h: the order in which it takes the instructions
//  2. liveness.h: where in that order each attribute is read for the last time
//  3. findRuns(): which temps take registers in a row, and so are kept equally long
//  4. findUsage(): which components of these registers are taken
//  5. findLastUse(): where in the order each run is read for the last time
//  6. known_constants.h: which temps hold a constant
#include "legacy/tree/known_constants.h"
#include "legacy/tree/liveness.h"
#include "tzc/legacy/link.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

// Temps that one operand may reach are in one run, such as those of an indexed array, and so are
// all temps of ranges that overlap.
void findRuns(ztLINKTREE* tree) {
    // First runLength says how far the operands reach that begin at the temp.
    for (ztLINKTREE_TEMP& temp : tempsOf(tree)) temp.runLength = 1;
    for (const ztSL_INSTRUCTION& inst : codeOf(tree->shader)) {
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.role == sl::Role::Named) continue;
            const auto [first, end] = rangeOf(tree, use);
            uint32_t& length = tree->tempArray[first].runLength;
            length = std::max(length, end - first);
        }
    }
    for (uint32_t start = 0, end; start < tree->tempCount; start = end) {
        end = start + 1;
        for (uint32_t number = start; number < end; ++number)
            end = std::max(end, number + tree->tempArray[number].runLength);
        for (ztLINKTREE_TEMP& temp : tempsOf(tree).subspan(start, end - start)) {
            temp.runStart = start;
            temp.runLength = end - start;
        }
    }
}

void findUsage(ztLINKTREE* tree) {
    for (ztLINKTREE_TEMP& temp : tempsOf(tree)) temp.runUsage = ztSL_ENABLE_X;
    // All that is found goes to the first temp of the run.
    const auto add = [&](const ztLINKTREE_TEMP& temp, uint32_t components) {
        tree->tempArray[temp.runStart].runUsage |= components;
    };
    for (const ztLINKTREE_TEMP& temp : tempsOf(tree)) add(temp, temp.usage);
    for (const ztSL_INSTRUCTION& inst : codeOf(tree->shader))
        for (const sl::TempUse& use : sl::tempsOf(inst))
            if (use.isRead()) add(tree->tempArray[rangeOf(tree, use).first], use.components);
    // The hardware takes as many components of an output as its type has.
    for (const ztOUTPUT* output : outputsOf(tree->shader)) {
        const ztLINKTREE_OUTPUT& entry = tree->outputArray[output->index];
        if (entry.tempIndex < 0) continue;
        for (const ztLINKTREE_TEMP& temp : tempsOf(tree).subspan(entry.tempIndex, entry.tempCount))
            add(temp, sl::firstComponents(sl::typeInfoOf(output).components));
    }
    for (ztLINKTREE_TEMP& temp : tempsOf(tree))
        temp.runUsage = tree->tempArray[temp.runStart].runUsage;
}

ztSTATUS findLastUse(const ztLINKTREE* tree, const Order& order, Liveness& liveness,
                     std::span<ztLINKTREE_TEMP> run) {
    int64_t last = -1;
    bool isOutput = false;
    for (ztLINKTREE_TEMP& temp : run) {
        uint32_t place;
        TZC_TRY(liveness.findLastPlace(temp, &place));
        if (place != kNowhere) last = std::max<int64_t>(last, place);
        isOutput |= temp.isOutput;
    }
    const bool isNamed = last >= 0;
    const bool staysToEnd = isOutput || (isNamed && !(tree->buildFlags & ztLINK_LIVE_RANGES));
    const int32_t lastUse = staysToEnd ? ztLAST_USE_END
                            : isNamed  ? static_cast<int32_t>(order.instructionAt(last))
                                       : ztLAST_USE_NONE;
    for (ztLINKTREE_TEMP& temp : run) temp.lastUse = lastUse;
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS ztLINKTREE_ComputeLiveRanges(ztLINKTREE* tree) {
    Order order(tree);
    TZC_TRY(order.build());
    findLoopEnds(tree, order);
    for (ztLINKTREE_CODE& entry : std::span(tree->codeArray, tree->codeCount))
        entry.preservedTemps = nullptr;
    Liveness liveness(tree, order);
    TZC_TRY(liveness.prepare());
    for (ztLINKTREE_ATTRIBUTE& attribute : std::span(tree->attributeArray, tree->attributeCount)) {
        uint32_t place = kNowhere;
        if (tree->buildFlags & ztLINK_LIVE_RANGES)
            TZC_TRY(liveness.findLastPlace(attribute, &place));
        attribute.lastUse =
            place == kNowhere ? ztLAST_USE_END : static_cast<int32_t>(order.instructionAt(place));
    }
    findRuns(tree);
    findUsage(tree);
    for (uint32_t start = 0; start < tree->tempCount; start += tree->tempArray[start].runLength)
        TZC_TRY(findLastUse(tree, order, liveness,
                            tempsOf(tree).subspan(start, tree->tempArray[start].runLength)));
    for (ztLINKTREE_TEMP& temp : tempsOf(tree)) findConstants(tree, temp);
    return ztSTATUS_OK;
}
