// Finds the definitions that are live at the start and end of a block, which may still be read.
// What is live at the start of a stretch of code is what is live at its end, without what the
// stretch overwrites, and with what it reads before that (liveness/steps.h). solve() carries this
// backwards until no set grows any more.
//
// To be fast, it keeps sets for the ends of stretches only, with bits for those definitions alone
// that some stretch reads without having written them. A stretch that only leads on to one with a
// set needs none: its own is one step away.
//
// What is live behind a call is live in the callee, and so in front of all its calls. The main
// function's own values are the exception: they go back to their own call alone. Take this main
// function, `a = 1; b = 2; f(); use(a, b);`, where f() reads b:
//
//     behind the call         a, b
//     at the end of f()       a, b
//     at the start of f()     a, b     of which b goes to the front of every call
//     in front of the call    a, b     a in one step, and b out of f()
#include "analysis/liveness.h"

#include <new>

#include "analysis/liveness/reads.h"
#include "analysis/liveness/steps.h"
#include "support/numeric.h"

using namespace tzc;

struct TZC_LIVE_SETS {
    TZC_LIVE_SETS(const TZC_DU_INFO* du, TZC_MM* mm, TZC_MM* scratch)
        : du_(du),
          scratch_(scratch),
          flow_(mm),
          steps_(mm),
          bitsBefore_(mm),
          defOfBit_(mm),
          mainOwn_(mm),
          placeOf_(mm),
          words_(mm),
          isPending_(mm) {}

    TZC_ERR build(const TZC_CALL_GRAPH* callGraph);

    LiveDefs atEnd(const TZC_BASIC_BLOCK* block) const {
        return {knows(block) ? behind(flow_.backOf(block)) : Set(), defOfBit_.data()};
    }
    LiveDefs atStart(const TZC_BASIC_BLOCK* block) const {
        return {knows(block) ? inFrontOf(flow_.frontOf(block)) : Set(), defOfBit_.data()};
    }
    bool has(const LiveDefs& set, uint32_t def) const {
        if (set.words.empty() || def + 1 >= bitsBefore_.size()) return false;
        const uint32_t bit = bitsBefore_[def];
        return bit != bitsBefore_[def + 1] && set.words[bit / 64] >> bit % 64 & 1;
    }

  private:
    using Set = std::span<uint64_t>;
    // Two words of a set, for the processor's vector unit.
    using Pair [[gnu::vector_size(16), gnu::aligned(8)]] = uint64_t;

    // ---- the sets, once they are built

    bool knows(const TZC_BASIC_BLOCK* block) const { return block->globalId < blockCount_; }
    bool hasSet(uint32_t stretch) const { return placeOf_[stretch] != NUR_NONE; }
    Set setAt(uint32_t place) const {
        return {words_.data() + size_t{place} * wordCount_, wordCount_};
    }
    Set setOf(uint32_t stretch) const { return setAt(placeOf_[stretch]); }
    // Each of the two computes its set in a buffer of its own.
    Set behind(uint32_t stretch) const {
        if (hasSet(stretch)) return setOf(stretch);
        const uint32_t next = flow_.successors(stretch)[0];
        return moveBack(next, setOf(next), setAt(0));
    }
    Set inFrontOf(uint32_t stretch) const { return moveBack(stretch, behind(stretch), setAt(1)); }
    Set moveBack(uint32_t stretch, Set atEnd, Set set) const;

    // ---- the build, in this order

    TZC_ERR giveBits(const LiveSteps& defSteps);
    TZC_ERR findMainOwn();
    TZC_ERR makeSets();
    TZC_ERR solve();
    bool sweep();
    template <class Select>
    void carryBack(uint32_t from, uint32_t to, Select select);
    template <class Select>
    bool addTo(uint32_t stretch, Select select) const;

    const TZC_DU_INFO* du_;
    TZC_MM* scratch_;
    ShaderFlow flow_;
    LiveSteps steps_;              // in bits of the sets
    Vector<uint32_t> bitsBefore_;  // by definition: how many before it have a bit in the sets
    Vector<uint32_t> defOfBit_;
    Vector<uint64_t> mainOwn_;  // written and read by the main function alone
    Vector<uint32_t> placeOf_;  // by stretch: the number of its set in words_, or NUR_NONE
    Vector<uint64_t> words_;    // two sets to compute in, and those of the stretches
    uint32_t wordCount_ = 0;
    uint32_t blockCount_ = 0;

    // for solve()
    Vector<uint8_t> isPending_;  // by stretch: its set has grown, and is yet to be carried back
    uint32_t next_ = 0;          // the sweep goes on below this stretch
    bool needsSweep_ = false;    // something is pending that this sweep does not come to
};

// Gives a bit to each definition that some stretch reads without having written it, and writes the
// steps down in bits.
TZC_ERR TZC_LIVE_SETS::giveBits(const LiveSteps& defSteps) {
    Vector<uint32_t> isRead(scratch_);  // a bit for each definition
    TZC_TRY(isRead.resize(defCount(du_) / 32 + 1));
    for (const NumberGroup& read : defSteps.reads) isRead[read.first / 32] |= read.mask;
    forEachOutputTaken(du_, OUTPUT_USAGE_INST,
                       [&](uint32_t def) { isRead[def / 32] |= 1u << def % 32; });
    TZC_TRY(bitsBefore_.reserve(uint64_t{defCount(du_)} + 1));
    TZC_TRY(defOfBit_.reserve(defCount(du_)));
    for (uint32_t def = 0; def <= defCount(du_); ++def) {
        bitsBefore_.pushReserved(defOfBit_.size());
        if (isRead[def / 32] >> def % 32 & 1) defOfBit_.pushReserved(def);
    }
    wordCount_ = alignUp(defOfBit_.size() / 64 + 2, 2u);  // a read is two words wide

    TZC_TRY(steps_.starts.reserve(defSteps.starts.size()));
    for (const LiveSteps::Start& start : defSteps.starts) steps_.starts.pushReserved(start);
    TZC_TRY(steps_.reads.reserve(defSteps.reads.size()));
    for (const NumberGroup& defs : defSteps.reads) {
        // Where all definitions of the word have a bit, these lie as the definitions do.
        NumberGroup bits = {bitsBefore_[defs.first], defs.mask};
        if (~isRead[defs.first / 32]) {
            bits.mask = 0;
            defs.forEach([&](uint32_t def) { bits.mask |= 1u << (bitsBefore_[def] - bits.first); });
        }
        steps_.reads.pushReserved(bits);
    }
    TZC_TRY(steps_.kills.reserve(defSteps.kills.size()));
    for (const NumberRange& defs : defSteps.kills)
        steps_.kills.pushReserved({bitsBefore_[defs.first], bitsBefore_[defs.end]});
    return TZC_OK;
}

// There are none to be told apart if the main function calls nobody. If somebody calls it, what one
// run of it has written may be read by another, and so is live in the functions between.
TZC_ERR TZC_LIVE_SETS::findMainOwn() {
    TZC_TRY(mainOwn_.resize(wordCount_));
    const TZC_CALL_GRAPH_NODE* main = flow_.function(ShaderFlow::kStart);
    if (!main || !main->node.successors.head || main->node.predecessors.head) return TZC_OK;
    for (uint32_t bit = 0; bit < defOfBit_.size(); ++bit) {
        const NUR_Inst* inst = defAt(du_, defOfBit_[bit])->inst;
        if (isPseudoInst(inst) || functionOf(inst) == main->function)
            mainOwn_[bit / 64] |= uint64_t{1} << bit % 64;
    }
    for (uint32_t stretch = 0; stretch < flow_.size(); ++stretch) {
        if (flow_.function(stretch) == main) continue;
        for (const NumberGroup& read : steps_.readsOf(stretch)) {
            read.forEach(
                [this](uint32_t bit) { mainOwn_[bit / 64] &= ~(uint64_t{1} << bit % 64); });
        }
    }
    return TZC_OK;
}

// A stretch has no set if all that is live behind it is what its one successor needs, and that
// comes later and has a set. So it is not at the end of the shader, where outputs are taken, nor on
// either side of a CALL, since the main function's own values take another way there.
TZC_ERR TZC_LIVE_SETS::makeSets() {
    TZC_TRY(placeOf_.resize(flow_.size(), NUR_NONE));
    uint32_t count = 2;  // those to compute in
    for (uint32_t stretch = flow_.size(); stretch--;) {
        const auto next = flow_.successors(stretch);
        const bool leadsOn = next.size() == 1 && hasSet(next[0]) && !flow_.callee(next[0]) &&
                             stretch != flow_.end() &&
                             (stretch + 1 == flow_.size() || !flow_.callee(stretch + 1));
        if (!leadsOn) placeOf_[stretch] = count++;
    }
    return words_.resize(uint64_t{count} * wordCount_);
}

// The set at the start of a stretch, computed in `set` if it differs.
TZC_LIVE_SETS::Set TZC_LIVE_SETS::moveBack(uint32_t stretch, Set atEnd, Set set) const {
    const auto kills = steps_.killsOf(stretch);
    const auto reads = steps_.readsOf(stretch);
    if (kills.empty() && reads.empty()) return atEnd;
    std::ranges::copy(atEnd, set.begin());
    for (const auto [first, end] : kills) {
        const uint64_t below = (uint64_t{1} << first % 64) - 1;
        const uint64_t above = ~uint64_t{0} << end % 64;
        if (first / 64 == end / 64) {
            set[first / 64] &= below | above;
            continue;
        }
        set[first / 64] &= below;
        std::fill(&set[first / 64 + 1], &set[end / 64], 0);
        set[end / 64] &= above;
    }
    for (const auto [first, mask] : reads) {
        set[first / 64] |= uint64_t{mask} << first % 64;
        // In two steps, since no word can be shifted by all of its 64 bits.
        set[first / 64 + 1] |= uint64_t{mask} >> 1 >> (63 - first % 64);
    }
    return set;
}

TZC_ERR TZC_LIVE_SETS::solve() {
    TZC_TRY(isPending_.resize(flow_.size(), 1));
    if (flow_.end() != NUR_NONE) {
        forEachOutputTaken(du_, OUTPUT_USAGE_INST, [this](uint32_t def) {
            setOf(flow_.end())[bitsBefore_[def] / 64] |= uint64_t{1} << bitsBefore_[def] % 64;
        });
    }
    while (sweep()) {
    }
    return TZC_OK;
}

// Goes backwards over the pending stretches, and carries what is live at the start of each to the
// ends of those before it. True when something is pending still.
bool TZC_LIVE_SETS::sweep() {
    const TZC_CALL_GRAPH_NODE* main = flow_.function(ShaderFlow::kStart);
    const Pair* own = reinterpret_cast<const Pair*>(mainOwn_.data());
    needsSweep_ = false;
    for (next_ = flow_.size(); next_--;) {
        const uint32_t stretch = next_;
        if (!std::exchange(isPending_[stretch], 0)) continue;
        const Pair* live = reinterpret_cast<const Pair*>(inFrontOf(stretch).data());
        const bool isInMain = flow_.function(stretch) == main;
        // All that is live behind a call goes into the callee. From its start, which leads back to
        // every call of it, only the others go on: main's own values have come to the front of
        // their call in one step.
        if (isInMain && flow_.callee(stretch))
            carryBack(stretch, flow_.caller(stretch), [=](size_t i) { return live[i] & own[i]; });
        for (const uint32_t before : flow_.predecessors(stretch)) {
            if (!isInMain && flow_.function(before) == main) {
                carryBack(stretch, before, [=](size_t i) { return live[i] & ~own[i]; });
            } else {
                carryBack(stretch, before, [=](size_t i) { return live[i]; });
            }
        }
    }
    return needsSweep_;
}

// select(i) gives pair i of what is carried. One without a set passes on what it gets.
template <class Select>
void TZC_LIVE_SETS::carryBack(uint32_t from, uint32_t to, Select select) {
    if (hasSet(to) && !addTo(to, select)) return;
    isPending_[to] = 1;
    if (to < from) return;  // the sweep comes to it
    if (flow_.function(to) == flow_.function(from)) {
        // The end of a loop, which comes to rest before the sweep goes on: its sets are in the
        // cache.
        next_ = std::max(next_, to + 1);
    } else {
        needsSweep_ = true;
    }
}

// True when the set has grown.
template <class Select>
bool TZC_LIVE_SETS::addTo(uint32_t stretch, Select select) const {
    Pair* set = reinterpret_cast<Pair*>(setOf(stretch).data());
    Pair added = {};
#pragma GCC unroll 4
    for (size_t i = 0, count = wordCount_ / 2; i < count; ++i) {
        const Pair old = set[i];
        set[i] = old | select(i);
        added |= set[i] ^ old;
    }
    return added[0] | added[1];
}

TZC_ERR TZC_LIVE_SETS::build(const TZC_CALL_GRAPH* callGraph) {
    blockCount_ = callGraph->nextBlockId;
    TZC_TRY(flow_.build(callGraph, ShaderFlow::Calls::Through));
    LiveSteps defSteps(scratch_);
    TZC_TRY(defSteps.find(du_, flow_, scratch_));
    TZC_TRY(giveBits(defSteps));
    TZC_TRY(findMainOwn());
    TZC_TRY(makeSets());
    return solve();
}

TZC_ERR tzcNUR_BuildLiveness(TZC_CALL_GRAPH* callGraph, TZC_LV_INFO* lv, TZC_DU_INFO* du) {
    TZC_TRY(tzcNUR_DestroyLiveness(lv));
    *lv = {.du = du};
    TZC_TRY(tzcPMP_Intialize(&lv->pool, nullptr, 1 << 12, 8, TZC_PMP_POOLED));
    TZC_MM* mm = &lv->pool.mm;
    tzcDFA_Initialize(&lv->flow.dfa, callGraph, TZC_DFA_LIVENESS, defCount(du), mm,
                      callGraph->analysisMM);
    tzcDFA_SetValid(&lv->flow.dfa, 1);  // from here on there is something to destroy
    // It holds nothing but memory of the pool, and ends with that.
    void* memory = tzcMM_Alloc(mm, sizeof(TZC_LIVE_SETS));
    if (memory) lv->sets = new (memory) TZC_LIVE_SETS(du, mm, callGraph->analysisMM);
    const TZC_ERR err = memory ? lv->sets->build(callGraph) : TZC_ERR_OUT_OF_MEMORY;
    if (err) (void)tzcNUR_DestroyLiveness(lv);
    return err;
}

TZC_ERR tzcNUR_DestroyLiveness(TZC_LV_INFO* lv) {
    if (!tzcDFA_IsValid(&lv->flow.dfa)) return TZC_OK;
    if (hasSets(&lv->flow)) tzcBVDFA_Finalize(&lv->flow);
    (void)tzcPMP_Finalize(&lv->pool);
    *lv = {};
    return TZC_OK;
}

namespace tzc {

LiveDefs liveOut(const TZC_LV_INFO* lv, const TZC_BASIC_BLOCK* block) {
    return lv->sets->atEnd(block);
}
bool isLiveOut(const TZC_LV_INFO* lv, const TZC_BASIC_BLOCK* block, uint32_t defIndex) {
    return lv->sets->has(liveOut(lv, block), defIndex);
}
LiveDefs liveIn(const TZC_LV_INFO* lv, const TZC_BASIC_BLOCK* block) {
    return lv->sets->atStart(block);
}

}  // namespace tzc
