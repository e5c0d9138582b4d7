// Finds the definitions that are live at the start and end of a block, which may still be read. The
// code is taken in stretches: a block is one, or two with a CALL between them
// (analysis/shader_flow.h). What is live at the start of a stretch is what is live at its end,
// without what the stretch overwrites, and with what it reads before that. solve() carries this
// backwards until no set grows any more.
//
// To be fast, it keeps sets for the ends of stretches only, with bits for those definitions alone
// that some stretch reads without having written them. What a stretch reads and overwrites is a
// short list. One that only leads on to a stretch with a set needs none: its own is one step away.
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
#include "analysis/shader_flow.h"
#include "support/numeric.h"

using namespace tzc;

struct TZC_LIVE_SETS {
    TZC_LIVE_SETS(const TZC_DU_INFO* du, TZC_MM* mm, TZC_MM* scratch)
        : du_(du),
          scratch_(scratch),
          flow_(mm),
          steps_(mm),
          reads_(mm),
          kills_(mm),
          bitsBefore_(mm),
          defOfBit_(mm),
          mainOwn_(mm),
          placeOf_(mm),
          words_(mm) {}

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
    // A range of definitions while the lists are made, and of bits in the sets once those are
    // numbered.
    struct Run {
        uint32_t first;
        uint32_t end;
    };
    // The same for a few in a word: first + i for each bit i of the mask.
    struct Few {
        uint32_t first;
        uint32_t mask;

        template <class Visit>
        void forEach(Visit visit) const {
            for (uint32_t rest = mask; rest; rest &= rest - 1)
                visit(first + std::countr_zero(rest));
        }
    };
    // Two words of a set, for the processor's vector unit.
    using Pair [[gnu::vector_size(16), gnu::aligned(8)]] = uint64_t;
    // Where a stretch's entries begin in the lists.
    struct Step {
        uint32_t firstRead;
        uint32_t firstKill;
    };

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
    TZC_ERR listKill(uint32_t reg, uint32_t channel);
    TZC_ERR listReads(NUR_Inst* inst, std::span<const uint32_t> killedIn);
    TZC_ERR listSteps();
    TZC_ERR numberDefs();
    TZC_ERR findMainOwn();
    TZC_ERR makeSets();
    Set moveBack(uint32_t stretch, Set atEnd, Set set) const;
    template <class Select>
    bool addTo(uint32_t stretch, Select select) const;
    TZC_ERR solve();

    const TZC_DU_INFO* du_;
    TZC_MM* scratch_;
    ShaderFlow flow_;
    Vector<Step> steps_;
    Vector<Few> reads_;  // of what the stretch has not overwritten before
    Vector<Run> kills_;
    Vector<uint32_t> bitsBefore_;  // by definition: how many before it have a bit in the sets
    Vector<uint32_t> defOfBit_;
    Vector<uint64_t> mainOwn_;  // written and read by the main function alone
    Vector<uint32_t> placeOf_;  // by stretch: the number of its set in words_, or NUR_NONE
    Vector<uint64_t> words_;    // two sets to compute in, and those of the stretches
    uint32_t wordCount_ = 0;
    uint32_t blockCount_ = 0;
};

// Lists all definitions of a register channel. Those that the build found lie side by side.
TZC_ERR TZC_LIVE_SETS::listKill(uint32_t reg, uint32_t channel) {
    const TZC_DU_REG& defs = regsOf(du_)[reg];
    for (uint32_t index = defs.newestDef; index != NUR_NONE && index >= du_->builtDefCount;
         index = defAt(du_, index)->nextOfReg) {
        if (defAt(du_, index)->channel == channel) TZC_TRY(kills_.push({index, index + 1}));
    }
    return kills_.push({defs.builtDefs[channel], defs.builtDefs[channel + 1]});
}

// Lists what an instruction of the present stretch reads and the stretch has not written before.
TZC_ERR TZC_LIVE_SETS::listReads(NUR_Inst* inst, std::span<const uint32_t> killedIn) {
    const uint32_t stretch = steps_.size() - 1;
    TZC_ERR err = TZC_OK;
    Run channel = {};  // definitions known to be of the last one's register channel
    bool isKilled = false;
    Few few = {};
    const auto flush = [&] {
        if (!err && few.mask) err = reads_.push(few);
    };
    forEachDefKeptAlive(du_, inst, [&](uint32_t index) {
        if (index < channel.first || index >= channel.end) {
            const TZC_DU_DEF* def = defAt(du_, index);
            const uint32_t* built = regsOf(du_)[def->reg].builtDefs + def->channel;
            channel = index < du_->builtDefCount ? Run{built[0], built[1]} : Run{};
            isKilled = killedIn[def->reg * NUR_CHANNEL_COUNT + def->channel] == stretch;
        }
        if (isKilled) return;
        if (index - few.first >= 32) {
            flush();
            few = {index / 32 * 32, 0};
        }
        few.mask |= 1u << index % 32;
    });
    flush();
    return err;
}

TZC_ERR TZC_LIVE_SETS::listSteps() {
    // By register channel, the last stretch to overwrite it. 0 stands for none: that is the root,
    // which has no code.
    Vector<uint32_t> killedIn(scratch_);
    TZC_TRY(killedIn.resize(uint64_t{regsOf(du_).size()} * NUR_CHANNEL_COUNT));
    TZC_TRY(steps_.reserve(flow_.size() + 1));
    // Reserved at once: a vector that grows in a pool leaves its old memory behind.
    TZC_TRY(reads_.reserve(2 * usageCount(du_)));
    TZC_TRY(kills_.reserve(defCount(du_)));
    TZC_ERR err = TZC_OK;
    for (uint32_t stretch = 0; stretch < flow_.size(); ++stretch) {
        steps_.pushReserved({reads_.size(), kills_.size()});
        const auto kill = [&](uint32_t reg, uint32_t channel) {
            const uint32_t before =
                std::exchange(killedIn[reg * NUR_CHANNEL_COUNT + channel], stretch);
            if (!err && before != stretch) err = listKill(reg, channel);
        };
        for (NUR_Inst* inst : flow_.code(stretch)) {
            TZC_TRY(listReads(inst, killedIn));
            const DefRange range = defRangeOf(inst);
            if (!range || !overwrites(du_, inst, range)) continue;
            forEachRegChannel(range.first, knownRegs(du_, range.first, range.count),
                              range.channelMask, kill);
        }
    }
    steps_.pushReserved({reads_.size(), kills_.size()});
    return err;
}

// Gives a bit to each definition that some stretch reads without having written it, and lets the
// lists speak of bits from then on.
TZC_ERR TZC_LIVE_SETS::numberDefs() {
    Vector<uint32_t> isRead(scratch_);  // a bit for each definition
    TZC_TRY(isRead.resize(defCount(du_) / 32 + 1));
    for (const Few& read : reads_) isRead[read.first / 32] |= read.mask;
    forEachOutputTaken(du_, OUTPUT_USAGE_INST,
                       [&](uint32_t def) { isRead[def / 32] |= 1u << def % 32; });
    TZC_TRY(bitsBefore_.reserve(uint64_t{defCount(du_)} + 1));
    TZC_TRY(defOfBit_.reserve(defCount(du_)));
    for (uint32_t def = 0; def <= defCount(du_); ++def) {
        bitsBefore_.pushReserved(defOfBit_.size());
        if (isRead[def / 32] >> def % 32 & 1) defOfBit_.pushReserved(def);
    }
    for (Few& read : reads_) {
        // Where all definitions of the word have a bit, these lie as the definitions do.
        Few bits = {bitsBefore_[read.first], read.mask};
        if (~isRead[read.first / 32]) {
            bits.mask = 0;
            read.forEach([&](uint32_t def) { bits.mask |= 1u << (bitsBefore_[def] - bits.first); });
        }
        read = bits;
    }
    for (Run& kill : kills_) kill = {bitsBefore_[kill.first], bitsBefore_[kill.end]};
    wordCount_ = alignUp(defOfBit_.size() / 64 + 2, 2u);  // a read is two words wide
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
        for (uint32_t i = steps_[stretch].firstRead; i < steps_[stretch + 1].firstRead; ++i)
            reads_[i].forEach(
                [this](uint32_t bit) { mainOwn_[bit / 64] &= ~(uint64_t{1} << bit % 64); });
    }
    return TZC_OK;
}

// A stretch has no set if all that is live behind it is what its one successor needs. That does not
// hold at the end of the shader, where outputs are taken, nor on either side of a CALL, since the
// main function's own values take another way there.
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

// select(i) gives pair i of what is added. True when the set has grown.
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

// The set at the start of a stretch, computed in `set` if it differs.
TZC_LIVE_SETS::Set TZC_LIVE_SETS::moveBack(uint32_t stretch, Set atEnd, Set set) const {
    const Step& step = steps_[stretch];
    const Step& next = steps_[stretch + 1];
    if (step.firstKill == next.firstKill && step.firstRead == next.firstRead) return atEnd;
    std::ranges::copy(atEnd, set.begin());
    for (uint32_t i = step.firstKill; i < next.firstKill; ++i) {
        const auto [first, end] = kills_[i];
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
    for (uint32_t i = step.firstRead; i < next.firstRead; ++i) {
        const auto [first, mask] = reads_[i];
        set[first / 64] |= uint64_t{mask} << first % 64;
        // In two steps, since no word can be shifted by all of its 64 bits.
        set[first / 64 + 1] |= uint64_t{mask} >> 1 >> (63 - first % 64);
    }
    return set;
}

// Sweeps backwards over the stretches whose set has grown. A loop comes to rest before the sweep
// goes on, while its sets are in the cache.
TZC_ERR TZC_LIVE_SETS::solve() {
    Vector<uint8_t> isPending(scratch_);
    TZC_TRY(isPending.resize(flow_.size(), 1));
    TZC_TRY(makeSets());
    if (flow_.end() != NUR_NONE) {
        forEachOutputTaken(du_, OUTPUT_USAGE_INST, [this](uint32_t def) {
            setOf(flow_.end())[bitsBefore_[def] / 64] |= uint64_t{1} << bitsBefore_[def] % 64;
        });
    }
    const TZC_CALL_GRAPH_NODE* main = flow_.function(ShaderFlow::kStart);
    const Pair* own = reinterpret_cast<const Pair*>(mainOwn_.data());
    for (bool isChanged = true; std::exchange(isChanged, false);) {
        for (uint32_t next = flow_.size(); next--;) {
            const uint32_t stretch = next;
            if (!std::exchange(isPending[stretch], 0)) continue;
            const auto add = [&](uint32_t before, auto select) {
                // One without a set passes on what it gets.
                if (hasSet(before) && !addTo(before, select)) return;
                isPending[before] = 1;
                if (before < stretch) return;
                // Back to the end of a loop at once, and to other functions in the next sweep.
                const bool isLoop = flow_.function(before) == flow_.function(stretch);
                if (isLoop) next = std::max(next, before + 1);
                isChanged |= !isLoop;
            };
            const Pair* live = reinterpret_cast<const Pair*>(inFrontOf(stretch).data());
            const bool isInMain = flow_.function(stretch) == main;
            // All that is live behind a call goes into the callee. From its start, which leads back
            // to every call of it, only the others go on: main's own values have come to the front
            // of their call, `stretch - 1`, in one step.
            if (isInMain && flow_.callee(stretch))
                add(stretch - 1, [=](size_t i) { return live[i] & own[i]; });
            for (const uint32_t before : flow_.predecessors(stretch)) {
                if (!isInMain && flow_.function(before) == main) {
                    add(before, [=](size_t i) { return live[i] & ~own[i]; });
                } else {
                    add(before, [=](size_t i) { return live[i]; });
                }
            }
        }
    }
    return TZC_OK;
}

TZC_ERR TZC_LIVE_SETS::build(const TZC_CALL_GRAPH* callGraph) {
    blockCount_ = callGraph->nextBlockId;
    TZC_TRY(flow_.build(callGraph, ShaderFlow::Calls::Through));
    TZC_TRY(listSteps());
    TZC_TRY(numberDefs());
    TZC_TRY(findMainOwn());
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
