#include "analysis/def_use/reach/places.h"

#include "analysis/call_graph.h"

namespace tzc {

// In the example of places.h these find
//
//     addWrites()      A; first, since a stretch that is added again keeps its lastWrite
//     the entry        the empty block in front of A
//     addReturns()     B behind its CALL
//     addMeetings()    C; last, since it starts from all the others
//
// and sortNew() then finds the nearest place above each.
//
// No edge of this flow leads from one function to another, so the meetings lie in this one too.
TZC_ERR ValuePlaces::findAll(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* function) {
    if (placeOfStretch_.empty()) TZC_TRY(placeOfStretch_.resize(flow_.size(), kNone));
    TZC_TRY(addWrites(regChannel, function));
    TZC_TRY(add(flow_.frontOf(entryBlock(&function->cfg)), kNone, &Place::isEntry));
    TZC_TRY(addReturns(regChannel, function));
    TZC_TRY(addMeetings());
    const uint32_t first = all_.size();
    TZC_TRY(sortNew());
    return byFunction_.set(keyOf(regChannel, function), {first, all_.size() - first});
}

TZC_ERR ValuePlaces::add(uint32_t stretch, uint32_t lastWrite, bool Place::*reason) {
    uint32_t& place = placeOfStretch_[stretch];
    if (place == kNone) {
        place = unsorted_.size();
        TZC_TRY(unsorted_.push(
            {.stretch = stretch, .lastWrite = lastWrite, .firstBefore = kNone, .answer = {kNone}}));
    }
    if (reason) unsorted_[place].*reason = true;
    return TZC_OK;
}

TZC_ERR ValuePlaces::addWrites(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* function) {
    for (uint32_t write = writes_.lastOf(regChannel); write != kNone;
         write = writes_[write].previous) {
        const uint32_t stretch = writes_[write].stretch;
        if (flow_.function(stretch) == function) TZC_TRY(add(stretch, write));
    }
    return TZC_OK;
}

// Behind the calls of functions that may write.
TZC_ERR ValuePlaces::addReturns(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* function) {
    TZC_TRY(findWriters(regChannel));
    TZC_ERR err = TZC_OK;
    for (const auto& writer : writers_) {
        forEachCallOf(writer.key, [&](const NUR_Inst* call) {
            if (err || !call->inBlock || call->block->cfg->owner != function) return;
            // A block that has got a jump behind its CALL no longer counts as one that calls.
            const uint32_t back = flow_.backOf(call->block);
            if (flow_.callee(back)) err = add(back, kNone, &Place::isReturn);
        });
    }
    return err;
}

// The functions that write the register channel, and their callers.
TZC_ERR ValuePlaces::findWriters(uint32_t regChannel) {
    writers_.clear();
    for (uint32_t write = writes_.lastOf(regChannel); write != kNone;
         write = writes_[write].previous) {
        const uint32_t stretch = writes_[write].stretch;
        const TZC_CALL_GRAPH_NODE* function = flow_.function(stretch);
        // Only what is called has a caller to give values to. Those from outside are written at
        // kStart, before any function runs.
        const bool isCalled = !tzcUNILST_IsEmpty(&function->node.predecessors);
        if (isCalled && stretch != ShaderFlow::kStart) TZC_TRY(writers_.set(function));
    }
    TZC_ERR err = TZC_OK;
    for (uint32_t i = 0; i < writers_.size(); ++i) {
        forEachCallOf(writers_.begin()[i].key, [&](const NUR_Inst* call) {
            if (!err) err = writers_.set(functionOf(call)->callNode);
        });
    }
    return err;
}

// Ways with different values meet in the dominance frontier of all places: where a way from the
// place meets one that has not come through it. The loop also goes over the places that it adds.
TZC_ERR ValuePlaces::addMeetings() {
    for (uint32_t place = 0; place < unsorted_.size(); ++place) {
        for (const uint32_t meeting : tree_.frontier(unsorted_[place].stretch))
            TZC_TRY(add(meeting, kNone, &Place::isMeeting));
    }
    return TZC_OK;
}

// Moves the new places behind the others, in preorder of the dominator tree.
TZC_ERR ValuePlaces::sortNew() {
    sorted_.clear();
    TZC_TRY(sorted_.reserve(unsorted_.size()));
    for (const Place& place : unsorted_) {
        const uint32_t index = std::exchange(placeOfStretch_[place.stretch], kNone);
        sorted_.pushReserved(uint64_t{tree_.numberOf(place.stretch)} << 32 | index);
    }
    std::ranges::sort(sorted_);
    uint32_t above = kNone;
    for (const uint64_t key : sorted_) {
        Place place = unsorted_[static_cast<uint32_t>(key)];
        const DominatorTree::Subtree below = tree_.below(place.stretch);
        place.above = nearestAbove(above, below.first);
        above = all_.size();
        TZC_TRY(all_.push(place));
        TZC_TRY(below_.push(below));
    }
    unsorted_.clear();
    return TZC_OK;
}

TZC_ERR ValuePlaces::findNearest(uint32_t regChannel, uint32_t stretch, uint32_t* outPlace) {
    *outPlace = kNone;
    const TZC_CALL_GRAPH_NODE* function = flow_.function(stretch);
    if (!function) return TZC_OK;  // the root of the flow
    const Run* places = byFunction_.find(keyOf(regChannel, function));
    if (!places) {
        TZC_TRY(findAll(regChannel, function));
        places = byFunction_.find(keyOf(regChannel, function));
    }
    const uint32_t number = tree_.numberOf(stretch);
    // The last place that begins no later, by a bisection without branches to mispredict.
    uint32_t place = places->first;
    for (uint32_t count = places->count; count > 1; count -= count / 2)
        place += below_[place + count / 2].first <= number ? count / 2 : 0;
    *outPlace = nearestAbove(place, number);
    return TZC_OK;
}

TZC_ERR ValuePlaces::findBefore(uint32_t regChannel, uint32_t place,
                                std::span<const uint32_t>* outPlaces) {
    if (!all_[place].isMeeting) {
        *outPlaces = {&all_[place].above, 1};
        return TZC_OK;
    }
    const auto ways = flow_.predecessors(all_[place].stretch);
    if (all_[place].firstBefore == kNone) {
        all_[place].firstBefore = placesBefore_.size();
        for (const uint32_t before : ways) {
            TZC_TRY(placesBefore_.push(kNone));
            TZC_TRY(findNearest(regChannel, before, &placesBefore_.back()));
        }
    }
    *outPlaces = {&placesBefore_[all_[place].firstBefore], ways.size()};
    return TZC_OK;
}

}  // namespace tzc
