// Finds what a call of a function does to a register channel. The walk begins at the function's end
// and goes back through the places, the stretches of code where the value may change (places.h).
// callees.h follows one walk step by step. At each place it does the first of these that applies:
//
//     the place overwrites the value     this way is done
//     a call stands in front of it       goes into the callee, from its end
//     it is the start of a function      goes on in front of the calls by which it came in
//     else                               goes to the places before it in the function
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
        const ValuePlaces::Place place = places_[at];  // a copy: each step may add places
        const bool isOverwritten = writes_.collect(place.lastWrite, place.stretch, defs_);
        if (isOverwritten) continue;
        if (place.isReturn) {
            // Only the call leads here, so the place above is the last one before the call.
            const Call call = {.callee = flow_.callee(place.stretch), .placeBefore = place.above};
            TZC_TRY(goThroughCall(regChannel, call));
        } else if (place.isEntry) {
            TZC_TRY(leaveAtStart(flow_.function(place.stretch)));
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

// The walk goes on in front of the call only when some way through the callee writes nothing. A
// summary says so. A callee without one is walked now, as a part of this walk, and leaveAtStart()
// goes on from there. So functions may also call each other.
TZC_ERR CalleeSummaries::goThroughCall(uint32_t regChannel, Call call) {
    if (const Summary* known = known_.find(keyOf(regChannel, call.callee))) {
        answers_.addTo(defs_, known->written);
        return known->isPassed ? walk_.goTo(call.placeBefore) : TZC_OK;
    }
    if (passed_.contains(call.callee)) return walk_.goTo(call.placeBefore);
    TZC_TRY(entered_.push(call));
    return goToEnd(regChannel, call.callee);
}

// The walk has come to the callee's start, so there is a way that writes nothing. It goes on in
// front of the calls by which it came in. Other calls of the callee do not matter: the value that
// they had never comes to the end at which this walk began.
TZC_ERR CalleeSummaries::leaveAtStart(const TZC_CALL_GRAPH_NODE* callee) {
    for (const Call& call : entered_) {
        if (call.callee == callee) TZC_TRY(walk_.goTo(call.placeBefore));
    }
    return passed_.set(callee);
}

}  // namespace tzc
