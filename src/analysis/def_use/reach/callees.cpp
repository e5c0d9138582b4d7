// Summarizes functions for those who call them. callees.h shows a walk by an example.
#include "analysis/def_use/reach/callees.h"

#include "analysis/call_graph.h"

namespace tzc {

TZC_ERR CalleeSummaries::find(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* callee,
                              Summary* outSummary) {
    if (const Summary* known = known_.find(keyOf(regChannel, callee))) {
        *outSummary = *known;
        return TZC_OK;
    }
    entered_.clear();
    passed_.clear();
    walk_.begin();
    TZC_TRY(goToEnd(regChannel, callee));
    while (!walk_.isDone()) {
        const uint32_t at = walk_.next();
        const ValuePlaces::Place& place = places_[at];
        if (writes_.collect(place.lastWrite, place.stretch, defs_)) continue;
        if (place.isReturn) {
            TZC_TRY(goBeforeCall(regChannel, {flow_.callee(place.stretch), place.above}));
        } else if (place.isEntry) {
            TZC_TRY(leave(flow_.function(place.stretch)));
        } else {
            TZC_TRY(walk_.goBefore(regChannel, at));
        }
    }
    TZC_TRY(answers_.keep(defs_, &outSummary->written));
    outSummary->isPassed = passed_.contains(callee);
    return known_.set(keyOf(regChannel, callee), *outSummary);
}

TZC_ERR CalleeSummaries::goToEnd(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* callee) {
    const TZC_BASIC_BLOCK* exit = exitBlock(&callee->cfg);
    return exit ? walk_.goToEndOf(regChannel, flow_.backOf(exit)) : TZC_OK;  // it may never return
}

// In front of the call only when there is a way through the callee. One that has no summary is
// walked along with the caller, which also does for functions that call each other.
TZC_ERR CalleeSummaries::goBeforeCall(uint32_t regChannel, Call call) {
    if (const Summary* known = known_.find(keyOf(regChannel, call.callee))) {
        answers_.addTo(defs_, known->written);
        return known->isPassed ? walk_.goTo(call.placeBefore) : TZC_OK;
    }
    if (passed_.contains(call.callee)) return walk_.goTo(call.placeBefore);
    TZC_TRY(entered_.push(call));
    return goToEnd(regChannel, call.callee);
}

// The walk has come to the callee's start. It goes on in front of the calls by which it has
// entered, and of no others: what those had does not come to the end at which it began.
TZC_ERR CalleeSummaries::leave(const TZC_CALL_GRAPH_NODE* callee) {
    for (const Call& call : entered_) {
        if (call.callee == callee) TZC_TRY(walk_.goTo(call.placeBefore));
    }
    return passed_.set(callee);
}

}  // namespace tzc
