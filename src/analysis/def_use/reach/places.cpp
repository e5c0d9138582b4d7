// Finds the places where the value of a register channel changes: its writes, and where ways with
// different values meet. They are told by stretches: a block is one, or two with a CALL between
// them (analysis/shader_flow.h).
#include "analysis/def_use/reach/places.h"

#include "analysis/call_graph.h"

namespace tzc {

// The functions that write the channel, and their callers.
TZC_ERR ValuePlaces::findWriters(uint32_t channel) {
    writers_.clear();
    for (uint32_t write = writes_.lastOf(channel); write != kNone;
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

// A value changes where it is written, where it comes from a caller or callee, and in the iterated
// dominance frontier of all these places.
TZC_ERR ValuePlaces::findAll(uint32_t channel, const TZC_CALL_GRAPH_NODE* function) {
    if (placeOfStretch_.empty()) TZC_TRY(placeOfStretch_.resize(flow_.size(), kNone));
    const uint32_t first = all_.size();
    // A place keeps the lastWrite that it begins with. So the writes are added before all else, and
    // from the last one back.
    const auto add = [&](uint32_t stretch, uint32_t write, bool Place::*reason = nullptr) {
        uint32_t& place = placeOfStretch_[stretch];
        if (place == kNone) {
            place = unsorted_.size();
            TZC_TRY(unsorted_.push(
                {.stretch = stretch, .lastWrite = write, .firstBefore = kNone, .answer = {kNone}}));
        }
        if (reason) unsorted_[place].*reason = true;
        return TZC_OK;
    };
    for (uint32_t write = writes_.lastOf(channel); write != kNone;
         write = writes_[write].previous) {
        if (flow_.function(writes_[write].stretch) == function)
            TZC_TRY(add(writes_[write].stretch, write));
    }
    TZC_TRY(add(flow_.frontOf(entryBlock(&function->cfg)), kNone, &Place::isEntry));
    TZC_TRY(findWriters(channel));
    TZC_ERR err = TZC_OK;
    for (const auto& writer : writers_) {
        forEachCallOf(writer.key, [&](const NUR_Inst* call) {
            if (err || !call->inBlock || call->block->cfg->owner != function) return;
            // A block that has got a jump behind its CALL no longer counts as one that calls.
            const uint32_t back = flow_.backOf(call->block);
            if (flow_.callee(back)) err = add(back, kNone, &Place::isReturn);
        });
    }
    TZC_TRY(err);
    for (uint32_t place = 0; place < unsorted_.size(); ++place) {
        for (const uint32_t meeting : tree_.frontier(unsorted_[place].stretch))
            TZC_TRY(add(meeting, kNone, &Place::isMeeting));
    }
    TZC_TRY(sortNew());
    return byFunction_.set(keyOf(channel, function), {first, all_.size() - first});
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

TZC_ERR ValuePlaces::findNearest(uint32_t channel, uint32_t stretch, uint32_t* outPlace) {
    *outPlace = kNone;
    const TZC_CALL_GRAPH_NODE* function = flow_.function(stretch);
    if (!function) return TZC_OK;  // the root of the flow
    const Run* places = byFunction_.find(keyOf(channel, function));
    if (!places) {
        TZC_TRY(findAll(channel, function));
        places = byFunction_.find(keyOf(channel, function));
    }
    const uint32_t number = tree_.numberOf(stretch);
    // The last place that begins no later, by a bisection without branches to mispredict.
    uint32_t place = places->first;
    for (uint32_t count = places->count; count > 1; count -= count / 2)
        place += below_[place + count / 2].first <= number ? count / 2 : 0;
    *outPlace = nearestAbove(place, number);
    return TZC_OK;
}

TZC_ERR ValuePlaces::findBefore(uint32_t channel, uint32_t place,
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
            TZC_TRY(findNearest(channel, before, &placesBefore_.back()));
        }
    }
    *outPlaces = {&placesBefore_[all_[place].firstBefore], ways.size()};
    return TZC_OK;
}

}  // namespace tzc
