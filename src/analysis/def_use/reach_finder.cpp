#include "analysis/def_use/reach_finder.h"

#include "analysis/def_use/internal.h"

namespace tzc {

ReachFinder::ReachFinder(const TZC_DU_INFO* du, const FoundCode& code, const ShaderFlow& flow,
                         TZC_MM* mm)
    : du_(du),
      code_(code),
      flow_(flow),
      mm_(mm),
      writes_(mm),
      channels_(mm),
      places_(mm),
      belowPlaces_(mm),
      unsorted_(mm),
      sorted_(mm),
      placesBefore_(mm),
      placesOf_(mm),
      writers_(mm),
      nodes_(mm),
      frontiers_(mm),
      answers_(mm),
      found_(mm),
      searched_(mm),
      written_(mm),
      summaries_(mm),
      pending_(mm),
      returns_(mm),
      passedThrough_(mm) {}

TZC_ERR ReachFinder::build() {
    TZC_TRY(channels_.resize(uint64_t{regsOf(du_).size()} * NUR_CHANNEL_COUNT));
    TZC_TRY(found_.makeRoom(defCount(du_)));
    TZC_TRY(searched_.makeRoom(defCount(du_)));
    TZC_TRY(written_.makeRoom(defCount(du_)));
    TZC_TRY(writes_.reserve(defCount(du_)));
    TZC_TRY(addOutsideWrites());
    nextWrite_ = writes_.size();
    for (stretch_ = ShaderFlow::kStart; stretch_ < flow_.size(); ++stretch_) {
        uint32_t nextDef = code_.starts[stretch_].def;
        for (NUR_Inst* inst : flow_.code(stretch_)) TZC_TRY(addWritesOf(inst, nextDef));
    }
    TZC_TRY(findDominators());
    return findFrontiers();
}

// ---- the writes

TZC_ERR ReachFinder::addWrite(const NUR_Inst* inst, uint32_t reg, uint32_t channel, uint32_t def,
                              bool kills) {
    const uint32_t key = reg * NUR_CHANNEL_COUNT + channel;
    const uint32_t previous = std::exchange(channels_[key].lastWrite, writes_.size());
    return writes_.push({inst, def, key, stretch_, kills, previous});
}

// Of channels that are alike, the first stands for all.
TZC_ERR ReachFinder::addOutsideWrites() {
    stretch_ = ShaderFlow::kStart;
    for (uint32_t index = 0, count = defCount(du_); index < count; ++index) {
        const TZC_DU_DEF* def = defAt(du_, index);
        const uint32_t alike = code_.alikeIn(def->reg);
        if (isPseudoInst(def->inst) && (alike & -alike & 0xf) == (alike ? 1u << def->channel : 0u))
            TZC_TRY(addWrite(def->inst, def->reg, def->channel, index, false));
    }
    return TZC_OK;
}

TZC_ERR ReachFinder::addWritesOf(NUR_Inst* inst, uint32_t& nextDef) {
    if (code_.hasEmit && isEmit(inst)) {
        for (const uint32_t output : arrayOf<uint32_t>(du_->outputRegs)) {
            const uint32_t alike = code_.alikeIn(output);
            for (const uint32_t channel : Channels(alike ? alike & -alike : NUR_ENABLE_XYZW + 0u))
                TZC_TRY(addWrite(inst, output, channel, kNone, true));
        }
    }
    for (; nextDef < code_.defs.size(); ++nextDef) {
        const FoundDef& def = code_.defs[nextDef];
        if (isPseudoInst(def.inst)) continue;
        if (def.inst != inst) break;
        const DefRange range = {.first = def.first,
                                .count = def.count,
                                .channelMask = def.channelMask,
                                .halfMask = def.halfMask,
                                .isRange = def.isRange != 0};
        const bool kills = overwrites(du_, inst, range);
        uint32_t index = def.firstIndex;
        for (uint32_t reg = def.first; reg != def.first + def.count; ++reg) {
            const uint32_t alike = code_.alikeIn(reg);
            const uint32_t first = code_.indexes[index];
            if (alike) {
                TZC_TRY(addWrite(inst, reg, std::countr_zero(alike), first, kills));
                index += std::popcount(def.channelMask + 0u);
                continue;
            }
            for (const uint32_t channel : Channels(def.channelMask)) {
                const uint32_t number = code_.indexes[index++];
                if (number != NUR_NONE) TZC_TRY(addWrite(inst, reg, channel, number, kills));
            }
        }
    }
    return TZC_OK;
}

void ReachFinder::pass(const NUR_Inst* inst) {
    for (; nextWrite_ < writes_.size() && writes_[nextWrite_].inst == inst; ++nextWrite_) {
        channels_[writes_[nextWrite_].channel].passedWrite = nextWrite_;
    }
}

// ---- the graph

// A stretch's dominator is the nearest one that all before it have in common.
TZC_ERR ReachFinder::findDominators() {
    const auto order = flow_.order();
    TZC_TRY(nodes_.resize(order.size(), {.dominator = kNone, .below = {0, 1}, .place = kNone}));
    for (uint32_t i = 0; i < order.size(); ++i) nodes_[order[i]].below.first = i;
    const auto common = [this](uint32_t a, uint32_t b) {
        while (a != b) {
            uint32_t& later = nodes_[a].below.first > nodes_[b].below.first ? a : b;
            later = nodes_[later].dominator;
        }
        return a;
    };
    nodes_[ShaderFlow::kRoot].dominator = ShaderFlow::kRoot;
    for (bool isChanged = true; std::exchange(isChanged, false);) {
        for (const uint32_t stretch : order.subspan(1)) {
            uint32_t dominator = kNone;
            // From the last one, so that the many ways to one label each add a step only.
            const auto before = flow_.predecessors(stretch);
            for (auto other = before.rbegin(); other != before.rend(); ++other) {
                if (nodes_[*other].dominator == kNone) continue;
                dominator = dominator == kNone ? *other : common(dominator, *other);
            }
            isChanged |= std::exchange(nodes_[stretch].dominator, dominator) != dominator;
        }
    }

    for (size_t i = order.size(); --i;)
        nodes_[nodes_[order[i]].dominator].below.count += nodes_[order[i]].below.count;
    Vector<uint32_t> nextFree(mm_);
    TZC_TRY(nextFree.resize(order.size(), 1));
    for (const uint32_t stretch : order.subspan(1)) {
        Node& node = nodes_[stretch];
        node.below.first = nextFree[node.dominator];
        nextFree[node.dominator] += node.below.count;
        nextFree[stretch] = node.below.first + 1;
    }
    return TZC_OK;
}

TZC_ERR ReachFinder::findFrontiers() {
    Vector<ShaderFlow::Edge> edges(mm_);
    Vector<uint32_t> lastMeeting(mm_);
    TZC_TRY(lastMeeting.resize(flow_.size(), kNone));
    for (uint32_t meeting = 0; meeting < flow_.size(); ++meeting) {
        for (uint32_t above : flow_.predecessors(meeting)) {
            while (above != nodes_[meeting].dominator &&
                   std::exchange(lastMeeting[above], meeting) != meeting) {
                TZC_TRY(edges.push({above, meeting}));
                above = nodes_[above].dominator;
            }
        }
    }
    return frontiers_.build(flow_.size(), edges);
}

// ---- one channel

static uint64_t keyOf(uint32_t channel, const TZC_CALL_GRAPH_NODE* function) {
    return uint64_t{function->node.id} << 32 | channel;
}

// The functions that write the channel, and their callers.
TZC_ERR ReachFinder::findWriters(uint32_t channel) {
    writers_.clear();
    for (uint32_t write = channels_[channel].lastWrite; write != kNone;
         write = writes_[write].previous) {
        const uint32_t stretch = writes_[write].stretch;
        const TZC_CALL_GRAPH_NODE* function = flow_.function(stretch);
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

// Moves the new places behind the others.
TZC_ERR ReachFinder::sortPlaces() {
    sorted_.clear();
    TZC_TRY(sorted_.reserve(unsorted_.size()));
    for (const Place& place : unsorted_) {
        Node& node = nodes_[place.stretch];
        sorted_.pushReserved(uint64_t{node.below.first} << 32 | std::exchange(node.place, kNone));
    }
    std::ranges::sort(sorted_);
    uint32_t above = kNone;
    for (const uint64_t key : sorted_) {
        Place place = unsorted_[static_cast<uint32_t>(key)];
        const Run below = nodes_[place.stretch].below;
        place.above = nearestAbove(above, below.first);
        above = places_.size();
        TZC_TRY(places_.push(place));
        TZC_TRY(belowPlaces_.push(below));
    }
    unsorted_.clear();
    return TZC_OK;
}

TZC_ERR ReachFinder::findPlaces(uint32_t channel, const TZC_CALL_GRAPH_NODE* function) {
    const uint32_t first = places_.size();
    const auto add = [&](uint32_t stretch, uint32_t write, bool Place::*reason = nullptr) {
        uint32_t& place = nodes_[stretch].place;
        if (place == kNone) {
            place = unsorted_.size();
            TZC_TRY(unsorted_.push(
                {.stretch = stretch, .lastWrite = write, .firstBefore = kNone, .answer = {kNone}}));
        }
        if (reason) unsorted_[place].*reason = true;
        return TZC_OK;
    };
    for (uint32_t write = channels_[channel].lastWrite; write != kNone;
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
            err = add(flow_.backOf(call->block), kNone, &Place::isReturn);
        });
    }
    TZC_TRY(err);
    for (uint32_t place = 0; place < unsorted_.size(); ++place) {
        for (const uint32_t meeting : frontiers_[unsorted_[place].stretch]) {
            TZC_TRY(add(meeting, kNone, &Place::isMeeting));
        }
    }
    TZC_TRY(sortPlaces());
    return placesOf_.set(keyOf(channel, function), {first, places_.size() - first});
}

// ---- one search

TZC_ERR ReachFinder::searchAt(Step step) {
    if (step.place == kNone) return TZC_OK;
    Place& place = places_[step.place];
    if (std::exchange(place.searchedBy, search_) != search_) place.searchedSteps = 0;
    const uint8_t kind = 1 << (2 * step.isAtEnd + step.isInCallee);
    if (place.searchedSteps & kind) return TZC_OK;
    place.searchedSteps |= kind;
    return pending_.push(step);
}

// It may be the stretch itself.
TZC_ERR ReachFinder::findNearest(uint32_t channel, uint32_t stretch, uint32_t* outPlace) {
    *outPlace = kNone;
    const TZC_CALL_GRAPH_NODE* function = flow_.function(stretch);
    if (!function) return TZC_OK;
    const Run* places = placesOf_.find(keyOf(channel, function));
    if (!places) {
        TZC_TRY(findPlaces(channel, function));
        places = placesOf_.find(keyOf(channel, function));
    }
    const uint32_t number = nodes_[stretch].below.first;
    // The last place that begins no later, by a bisection without branches to mispredict.
    uint32_t place = places->first;
    for (uint32_t count = places->count; count > 1; count -= count / 2)
        place += belowPlaces_[place + count / 2].first <= number ? count / 2 : 0;
    *outPlace = nearestAbove(place, number);
    return TZC_OK;
}

TZC_ERR ReachFinder::searchFrom(uint32_t channel, uint32_t stretch, bool isAtEnd, bool isInCallee) {
    uint32_t place;
    TZC_TRY(findNearest(channel, stretch, &place));
    return searchAt(
        {place, isAtEnd || (place != kNone && places_[place].stretch != stretch), isInCallee});
}

// A search of its own within the one at hand, so that a callee is walked once and not for each
// call.
TZC_ERR ReachFinder::summarize(uint32_t channel, const TZC_CALL_GRAPH_NODE* callee) {
    const uint32_t outer = std::exchange(search_, ++searchCount_), othersPending = pending_.size();
    returns_.clear();
    passedThrough_.clear();
    if (const TZC_BASIC_BLOCK* exit = exitBlock(&callee->cfg))
        TZC_TRY(searchFrom(channel, flow_.backOf(exit), true, true));
    Run written;
    TZC_TRY(finishSearch(channel, othersPending, written_, &written));
    search_ = outer;
    return summaries_.set(keyOf(channel, callee), {written, passedThrough_.contains(callee)});
}

// The search goes on in front of the call only when it has found a way through the callee.
// Summaries do not nest: one that meets a callee without a summary walks it.
TZC_ERR ReachFinder::searchCallee(uint32_t channel, Step step) {
    const Place place = places_[step.place];
    const TZC_CALL_GRAPH_NODE* callee = flow_.callee(place.stretch);
    const Summary* summary = summaries_.find(keyOf(channel, callee));
    if (!summary && !step.isInCallee) {
        TZC_TRY(summarize(channel, callee));
        summary = summaries_.find(keyOf(channel, callee));
    }
    if (summary) {
        collectAnswer(summary->written, step.isInCallee ? written_ : searched_);
        return summary->isPassed ? searchAt({place.above, true, step.isInCallee}) : TZC_OK;
    }
    if (passedThrough_.contains(callee)) return searchAt({place.above, true, step.isInCallee});
    TZC_TRY(returns_.push(step));
    const TZC_BASIC_BLOCK* exit = exitBlock(&callee->cfg);
    return exit ? searchFrom(channel, flow_.backOf(exit), true, true) : TZC_OK;
}

TZC_ERR ReachFinder::leaveCallee(const TZC_CALL_GRAPH_NODE* callee) {
    for (const Step& step : returns_) {
        const Place& place = places_[step.place];
        if (flow_.callee(place.stretch) == callee)
            TZC_TRY(searchAt({place.above, true, step.isInCallee}));
    }
    return passedThrough_.set(callee);
}

// Wherever the value at the start of a place comes from.
TZC_ERR ReachFinder::searchBefore(uint32_t channel, Step step) {
    const Place place = places_[step.place];
    if (place.isReturn && flow_.callee(place.stretch)) return searchCallee(channel, step);
    if (place.isEntry) {
        if (step.isInCallee) return leaveCallee(flow_.function(place.stretch));
        TZC_ERR err = TZC_OK;
        forEachCallOf(flow_.function(place.stretch), [&](const NUR_Inst* call) {
            if (!err && call->inBlock)
                err = searchFrom(channel, flow_.frontOf(call->block), true, false);
        });
        TZC_TRY(err);
    }
    if (!place.isMeeting) return searchAt({place.above, true, step.isInCallee});
    const auto ways = flow_.predecessors(place.stretch);
    if (place.firstBefore == kNone) {
        places_[step.place].firstBefore = placesBefore_.size();
        for (const uint32_t before : ways) {
            TZC_TRY(placesBefore_.push(kNone));
            TZC_TRY(findNearest(channel, before, &placesBefore_.back()));
        }
    }
    for (const uint32_t before :
         std::span(&placesBefore_[places_[step.place].firstBefore], ways.size())) {
        TZC_TRY(searchAt({before, true, step.isInCallee}));
    }
    return TZC_OK;
}

// From a write backwards, as far as the stretch goes. True when nothing earlier is left.
bool ReachFinder::collectWrites(uint32_t write, uint32_t stretch, DefSet& defs) const {
    for (; write != kNone && writes_[write].stretch == stretch; write = writes_[write].previous) {
        if (writes_[write].def != kNone) defs.add(writes_[write].def);
        if (writes_[write].kills) return true;
    }
    return false;
}

void ReachFinder::collectAnswer(Run answer, DefSet& defs) const {
    for (const auto& word : std::span(answers_.data() + answer.first, answer.count)) defs.add(word);
}

TZC_ERR ReachFinder::finishSearch(uint32_t channel, uint32_t othersPending, DefSet& defs,
                                  Run* outAnswer) {
    while (pending_.size() > othersPending) {
        const Step step = pending_.pop();
        const Place& place = places_[step.place];
        if (step.isAtEnd) {
            if (!collectWrites(place.lastWrite, place.stretch, defs))
                TZC_TRY(searchAt({step.place, false, step.isInCallee}));
        } else if (place.answer.first != kNone && !step.isInCallee) {
            collectAnswer(place.answer, defs);
        } else {
            TZC_TRY(searchBefore(channel, step));
        }
    }
    const uint32_t first = answers_.size();
    TZC_TRY(defs.moveTo(answers_));
    *outAnswer = {first, answers_.size() - first};
    return TZC_OK;
}

// Leaves its answer at the place. Reads come in the order of the code, so a search soon meets the
// answer of an earlier one.
TZC_ERR ReachFinder::search(uint32_t channel, Step start) {
    search_ = ++searchCount_;
    TZC_TRY(searchAt(start));
    Run answer;
    TZC_TRY(finishSearch(channel, 0, searched_, &answer));
    places_[start.place].answer = answer;
    return TZC_OK;
}

TZC_ERR ReachFinder::collectAtStart(uint32_t channel, uint32_t stretch) {
    if (channels_[channel].lastWrite == kNone) return TZC_OK;
    // Most values are written once, on every way to their readers.
    const Write& last = writes_[channels_[channel].lastWrite];
    const TZC_DG_NODE& function = flow_.function(stretch)->node;
    const bool mayRecurse = function.predecessors.head && function.successors.head;
    if (last.previous == kNone && !mayRecurse && last.stretch != stretch &&
        dominates(last.stretch, stretch)) {
        if (last.def != kNone) found_.add(last.def);
        return TZC_OK;
    }
    // Straight back, up to a place where the way divides.
    uint32_t at;
    TZC_TRY(findNearest(channel, stretch, &at));
    for (; at != kNone; at = places_[at].above) {
        const Place& place = places_[at];
        if (place.stretch != stretch && collectWrites(place.lastWrite, place.stretch, found_))
            return TZC_OK;
        if (place.isMeeting || place.isEntry || place.isReturn) break;
    }
    if (at == kNone) return TZC_OK;
    if (places_[at].answer.first == kNone) TZC_TRY(search(channel, {at, false, false}));
    collectAnswer(places_[at].answer, found_);
    return TZC_OK;
}

TZC_ERR ReachFinder::collect(uint32_t channel, uint32_t write, uint32_t stretch,
                             Vector<uint32_t>& defs) {
    if (channels_[channel].lastWrite == kNone) return TZC_OK;
    if (write != kNone && writes_[write].stretch == stretch && writes_[write].kills)
        return writes_[write].def == kNone ? TZC_OK : defs.push(writes_[write].def);
    if (!collectWrites(write, stretch, found_)) TZC_TRY(collectAtStart(channel, stretch));
    return found_.moveTo(defs);
}

}  // namespace tzc
