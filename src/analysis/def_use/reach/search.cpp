// Finds the definitions that reach the start of a stretch of code, backwards from the nearest place
// where the value changes. The search goes on from place to place (reach/places.h) until the value
// has been overwritten on each way. Calls are what makes it difficult: search.h tells by an example
// which ways lead on from them.
#include "analysis/def_use/reach/search.h"

#include "analysis/call_graph.h"

namespace tzc {

// ---- steps

// Notes a step that is still to be taken, unless this search has come there before.
TZC_ERR ReachSearch::go(Step step) {
    if (step.place == kNone) return TZC_OK;
    Place& place = places_[step.place];
    if (std::exchange(place.searchedBy, number_) != number_) place.searchedSteps = 0;
    const uint8_t kind = 1 << (2 * step.isAtEnd + step.isInCallee);
    if (place.searchedSteps & kind) return TZC_OK;
    place.searchedSteps |= kind;
    return pending_.push(step);
}

// To the place that the value at the start or end of the stretch comes from. Seen from a stretch
// further down, that is always the end of the place.
TZC_ERR ReachSearch::goTo(uint32_t channel, uint32_t stretch, bool isAtEnd, bool isInCallee) {
    uint32_t place;
    TZC_TRY(places_.findNearest(channel, stretch, &place));
    return go(
        {place, isAtEnd || (place != kNone && places_[place].stretch != stretch), isInCallee});
}

// To wherever the value at the start of a place comes from.
TZC_ERR ReachSearch::goBefore(uint32_t channel, Step step) {
    const Place place = places_[step.place];  // a copy: goTo() may add places, and move this one
    // A block that has got a jump behind its CALL no longer counts as one that calls: it has no
    // callee.
    if (place.isReturn && flow_.callee(place.stretch)) return goBeforeCall(channel, step);
    if (place.isEntry) {  // no jump leads here: a loop begins behind it
        // A summary has come in by certain calls, and goes back to these alone. Any other search
        // has started from a read in this function or further down, whoever called it.
        if (step.isInCallee) return leaveCallee(flow_.function(place.stretch));
        TZC_ERR err = TZC_OK;
        forEachCallOf(flow_.function(place.stretch), [&](const NUR_Inst* call) {
            if (!err && call->inBlock) err = goTo(channel, flow_.frontOf(call->block), true, false);
        });
        TZC_TRY(err);
    }
    // Only above the entry of the main function is there something left: values from outside.
    if (!place.isMeeting) return go({place.above, true, step.isInCallee});
    const auto ways = flow_.predecessors(place.stretch);
    if (place.firstBefore == kNone) {
        places_[step.place].firstBefore = placesBefore_.size();
        for (const uint32_t before : ways) {
            TZC_TRY(placesBefore_.push(kNone));
            TZC_TRY(places_.findNearest(channel, before, &placesBefore_.back()));
        }
    }
    for (const uint32_t before :
         std::span(&placesBefore_[places_[step.place].firstBefore], ways.size())) {
        TZC_TRY(go({before, true, step.isInCallee}));
    }
    return TZC_OK;
}

// ---- calls

// The search goes on in front of the call only when it has found a way through the callee.
//
// Summaries do not nest: one that meets a callee without a summary walks it, as in `f: g(); g();`
// where g is not summarized yet. It enters g from the second call. Once it has come to g's start,
// leaveCallee() goes on in front of that call, and there is the first one: g is known to let the
// value pass, so this call is stepped over.
TZC_ERR ReachSearch::goBeforeCall(uint32_t channel, Step step) {
    const Place place = places_[step.place];  // a copy, as above
    const TZC_CALL_GRAPH_NODE* callee = flow_.callee(place.stretch);
    const Summary* summary = summaries_.find(keyOf(channel, callee));
    if (!summary && !step.isInCallee) {
        TZC_TRY(summarize(channel, callee));
        summary = summaries_.find(keyOf(channel, callee));
    }
    if (summary) {
        addAnswer(summary->written, step.isInCallee ? calleeDefs_ : defs_);
        return summary->isPassed ? go({place.above, true, step.isInCallee}) : TZC_OK;
    }
    if (passedThrough_.contains(callee)) return go({place.above, true, step.isInCallee});
    TZC_TRY(returns_.push(step));
    const TZC_BASIC_BLOCK* exit = exitBlock(&callee->cfg);
    return exit ? goTo(channel, flow_.backOf(exit), true, true) : TZC_OK;
}

// The summary has come to the callee's start without a write on the way: it goes on in front of the
// calls by which it has entered.
TZC_ERR ReachSearch::leaveCallee(const TZC_CALL_GRAPH_NODE* callee) {
    for (const Step& step : returns_) {
        const Place& place = places_[step.place];
        if (flow_.callee(place.stretch) == callee)
            TZC_TRY(go({place.above, true, step.isInCallee}));
    }
    return passedThrough_.set(callee);
}

// A search of its own within the one at hand, so that a callee is walked once and not for each
// call. All its steps are in callees, and so it starts no other. It overwrites the marks of the
// other search, which may then take a step twice, but not without end: each callee has one summary.
TZC_ERR ReachSearch::summarize(uint32_t channel, const TZC_CALL_GRAPH_NODE* callee) {
    const uint32_t outer = std::exchange(number_, ++lastNumber_), othersPending = pending_.size();
    returns_.clear();
    passedThrough_.clear();
    if (const TZC_BASIC_BLOCK* exit = exitBlock(&callee->cfg))
        TZC_TRY(goTo(channel, flow_.backOf(exit), true, true));
    Run written;
    TZC_TRY(follow(channel, othersPending, calleeDefs_, &written));
    number_ = outer;
    return summaries_.set(keyOf(channel, callee), {written, passedThrough_.contains(callee)});
}

// ---- whole searches

TZC_ERR ReachSearch::follow(uint32_t channel, uint32_t othersPending, DefSet& defs,
                            Run* outAnswer) {
    while (pending_.size() > othersPending) {
        const Step step = pending_.pop();
        const Place& place = places_[step.place];
        if (step.isAtEnd) {
            if (!writes_.collect(place.lastWrite, place.stretch, defs))
                TZC_TRY(go({step.place, false, step.isInCallee}));
        } else if (place.answer.first != kNone && !step.isInCallee) {
            // Not for a summary: the answer also has what came from all callers.
            addAnswer(place.answer, defs);
        } else {
            TZC_TRY(goBefore(channel, step));
        }
    }
    const uint32_t first = answers_.size();
    TZC_TRY(defs.moveTo(answers_));
    *outAnswer = {first, answers_.size() - first};
    return TZC_OK;
}

// Leaves its answer at the place. Reads come in the order of the code, so a search soon meets the
// answer of an earlier one.
TZC_ERR ReachSearch::searchFrom(uint32_t channel, uint32_t place) {
    number_ = ++lastNumber_;
    TZC_TRY(go({place, false, false}));
    Run answer;
    TZC_TRY(follow(channel, 0, defs_, &answer));
    places_[place].answer = answer;
    return TZC_OK;
}

TZC_ERR ReachSearch::findAtStart(uint32_t channel, uint32_t stretch, DefSet& found) {
    if (writes_.lastOf(channel) == kNone) return TZC_OK;
    // Most values are written once, on every way to their readers: that write is the answer. It is
    // in the same function, since none dominates code of another. A function that may call itself
    // is searched all the same: where it does so on every way, the call never returns, and nothing
    // reaches the code behind it.
    const Writes::Write& last = writes_[writes_.lastOf(channel)];
    const TZC_DG_NODE& function = flow_.function(stretch)->node;
    const bool mayRecurse = function.predecessors.head && function.successors.head;
    if (last.previous == kNone && !mayRecurse && last.stretch != stretch &&
        tree_.dominates(last.stretch, stretch)) {
        if (last.def != kNone) found.add(last.def);
        return TZC_OK;
    }
    // Straight back, up to a place where the way divides.
    uint32_t at;
    TZC_TRY(places_.findNearest(channel, stretch, &at));
    for (; at != kNone; at = places_[at].above) {
        const Place& place = places_[at];
        if (place.stretch != stretch && writes_.collect(place.lastWrite, place.stretch, found))
            return TZC_OK;
        if (place.isMeeting || place.isEntry || place.isReturn) break;
    }
    if (at == kNone) return TZC_OK;
    if (places_[at].answer.first == kNone) TZC_TRY(searchFrom(channel, at));
    addAnswer(places_[at].answer, found);
    return TZC_OK;
}

}  // namespace tzc
