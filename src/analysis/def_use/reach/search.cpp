#include "analysis/def_use/reach/search.h"

#include "analysis/call_graph.h"

namespace tzc {

TZC_ERR ReachSearch::findAtStart(uint32_t regChannel, uint32_t stretch, DefSet& found) {
    if (writes_.lastOf(regChannel) == kNone) return TZC_OK;
    // Most values are written once, on every way to their readers: that write is the answer. It is
    // in the same function, since none dominates code of another. A function that may call itself
    // is searched all the same: where it does so on every way, the call never returns, and nothing
    // reaches the code behind it.
    const Writes::Write& last = writes_[writes_.lastOf(regChannel)];
    const TZC_DG_NODE& function = flow_.function(stretch)->node;
    const bool mayRecurse = function.predecessors.head && function.successors.head;
    if (last.previous == kNone && !mayRecurse && last.stretch != stretch &&
        tree_.dominates(last.stretch, stretch)) {
        if (last.def != kNone) found.add(last.def);
        return TZC_OK;
    }
    // Straight back, up to a place where the way divides.
    uint32_t at;
    TZC_TRY(places_.findNearest(regChannel, stretch, &at));
    for (; at != kNone; at = places_[at].above) {
        const Place& place = places_[at];
        if (place.stretch != stretch && writes_.collect(place.lastWrite, place.stretch, found))
            return TZC_OK;
        if (place.isMeeting || place.isEntry || place.isReturn) break;
    }
    if (at == kNone) return TZC_OK;
    if (places_[at].answer.first == kNone) TZC_TRY(searchFrom(regChannel, at));
    answers_.addTo(found, places_[at].answer);
    return TZC_OK;
}

// Goes back until the value has been overwritten on each way, and leaves the answer at the place.
// Reads come in the order of the code, so a search soon meets the answer of an earlier one.
TZC_ERR ReachSearch::searchFrom(uint32_t regChannel, uint32_t start) {
    walk_.begin();
    TZC_TRY(goBefore(regChannel, start));
    while (!walk_.isDone()) {
        const uint32_t at = walk_.next();
        const Place& place = places_[at];
        if (writes_.collect(place.lastWrite, place.stretch, defs_)) continue;
        if (place.answer.first != kNone) {
            answers_.addTo(defs_, place.answer);
        } else {
            TZC_TRY(goBefore(regChannel, at));
        }
    }
    return answers_.keep(defs_, &places_[start].answer);
}

// To wherever the value at the start of a place comes from.
TZC_ERR ReachSearch::goBefore(uint32_t regChannel, uint32_t at) {
    const Place& place = places_[at];
    if (place.isReturn) {
        const uint32_t placeBefore = place.above;  // the summary may add places, and move this one
        CalleeSummaries::Summary callee;
        TZC_TRY(callees_.find(regChannel, flow_.callee(place.stretch), &callee));
        answers_.addTo(defs_, callee.written);
        return callee.isPassed ? walk_.goTo(placeBefore) : TZC_OK;
    }
    if (place.isEntry) TZC_TRY(goToCallers(regChannel, flow_.function(place.stretch)));
    // Above the entry of the main function are the values from outside, above any other nothing.
    return walk_.goBefore(regChannel, at);
}

TZC_ERR ReachSearch::goToCallers(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* function) {
    TZC_ERR err = TZC_OK;
    forEachCallOf(function, [&](const NUR_Inst* call) {
        if (!err && call->inBlock) err = walk_.goToEndOf(regChannel, flow_.frontOf(call->block));
    });
    return err;
}

}  // namespace tzc
