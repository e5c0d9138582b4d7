// Finds the definitions that reach each read without a set for each block, so that the cost grows
// with the answers and not with the square of the shader.
//
// The value of a register channel changes only where it is written and where ways with different
// writes meet, which is in the dominance frontiers of those places. Everywhere else it is that of
// the nearest such place among the dominators.
//
// A function finds what all its callers had. Behind a call stands what the callee has written, and
// where it may write nothing, what stood before this very call.
#pragma once

#include "analysis/def_use/def_set.h"
#include "analysis/def_use/def_use.h"
#include "analysis/def_use/found_code.h"
#include "analysis/shader_flow.h"
#include "support/map.h"

namespace tzc {

class ReachFinder {
  public:
    ReachFinder(const TZC_DU_INFO* du, const FoundCode& code, const ShaderFlow& flow, TZC_MM* mm);
    TZC_ERR build();

    // The finder moves through all stretches in the order of their numbers, and there past each
    // instruction.
    void enter(uint32_t stretch) { stretch_ = stretch; }
    void pass(const NUR_Inst* inst);
    // Appends the definitions that reach this place, channel by channel, of each the highest index
    // first.
    TZC_ERR find(uint32_t reg, uint32_t channels, Vector<uint32_t>& defs) {
        return findEach(reg, channels, defs, [&](uint32_t channel) {
            return collect(channel, channels_[channel].passedWrite, stretch_, defs);
        });
    }
    // The same for the end of a stretch, once all are passed.
    TZC_ERR findBehind(uint32_t stretch, uint32_t reg, uint32_t channels, Vector<uint32_t>& defs) {
        return findEach(reg, channels, defs, [&](uint32_t channel) {
            uint32_t write = channels_[channel].lastWrite;
            while (write != kNone && writes_[write].stretch > stretch)
                write = writes_[write].previous;
            return collect(channel, write, stretch, defs);
        });
    }

  private:
    static constexpr uint32_t kNone = NUR_NONE;

    struct Write {
        const NUR_Inst* inst;
        uint32_t def;  // kNone: an EMIT has taken the value
        uint32_t channel;
        uint32_t stretch : 31;
        uint32_t kills : 1;
        uint32_t previous;  // of the channel
    };
    struct Channel {
        uint32_t lastWrite = kNone;
        uint32_t passedWrite = kNone;
    };
    struct Run {
        uint32_t first;
        uint32_t count;

        bool has(uint32_t number) const { return number - first < count; }
    };
    // Where a channel's value changes. Those of a channel lie in the order of the dominator tree.
    struct Place {
        uint32_t stretch;
        uint32_t lastWrite;
        uint32_t above;         // the nearest place that dominates this one
        uint32_t firstBefore;   // of a meeting, once a search has come to it
        Run answer;             // what reaches its start, once a search has begun there
        uint32_t searchedBy;    // the number of the last search that came here
        uint8_t searchedSteps;  // of that search: a bit for each kind of Step
        bool isMeeting;
        bool isEntry;   // of the function
        bool isReturn;  // from a callee that may write
    };
    struct Step {
        uint32_t place;
        bool isAtEnd;
        bool isInCallee;  // come from a return, and so no way to all callers
    };
    // What a call of a function does to a channel.
    struct Summary {
        Run written;    // in answers_: those of its own and its callees' writes that reach its end
        bool isPassed;  // some way through it writes nothing
    };
    struct Node {
        uint32_t dominator;
        Run below;       // the numbers in the tree of the stretch and of those that it dominates
        uint32_t place;  // while a channel's are made
    };

    TZC_ERR addWrite(const NUR_Inst* inst, uint32_t reg, uint32_t channel, uint32_t def,
                     bool kills);
    TZC_ERR addWritesOf(NUR_Inst* inst, uint32_t& nextDef);
    // Of channels that are alike, one is searched, and the others follow from it.
    template <class Find>
    TZC_ERR findEach(uint32_t reg, uint32_t channels, Vector<uint32_t>& defs, Find find) {
        const uint32_t first = reg * NUR_CHANNEL_COUNT;
        const uint32_t alike = code_.alikeIn(reg);
        if (!alike) {
            for (const uint32_t channel : Channels(channels)) TZC_TRY(find(first + channel));
            return TZC_OK;
        }
        channels &= alike;
        if (!channels) return TZC_OK;
        const uint32_t start = defs.size();
        TZC_TRY(find(first + std::countr_zero(alike)));
        const uint32_t count = defs.size() - start;
        if (!count || channels == (alike & -alike)) return TZC_OK;
        const uint32_t* builtDefs = arrayOf<TZC_DU_REG>(du_->regs)[reg].builtDefs;
        TZC_TRY(defs.reserve(start + uint64_t{count} * std::popcount(channels)));
        const uint32_t base = builtDefs[std::countr_zero(alike)];
        // The found ones stand where the first channel's go, and are moved there last.
        const uint32_t firstChannel = std::countr_zero(channels);
        for (const uint32_t channel : Channels(channels & (channels - 1))) {
            for (uint32_t i = 0; i < count; ++i)
                defs.pushReserved(defs[start + i] + builtDefs[channel] - base);
        }
        for (uint32_t i = 0; i < count; ++i) defs[start + i] += builtDefs[firstChannel] - base;
        return TZC_OK;
    }
    TZC_ERR addOutsideWrites();
    TZC_ERR findDominators();
    TZC_ERR findFrontiers();
    TZC_ERR findWriters(uint32_t channel);
    TZC_ERR sortPlaces();
    TZC_ERR findPlaces(uint32_t channel, const TZC_CALL_GRAPH_NODE* function);

    bool dominates(uint32_t above, uint32_t below) const {
        return nodes_[above].below.has(nodes_[below].below.first);
    }
    // From a place upwards, the first that dominates the stretch with that number in the tree.
    uint32_t nearestAbove(uint32_t place, uint32_t number) const {
        while (place != kNone && !belowPlaces_[place].has(number)) place = places_[place].above;
        return place;
    }
    TZC_ERR searchAt(Step step);
    TZC_ERR findNearest(uint32_t channel, uint32_t stretch, uint32_t* outPlace);
    TZC_ERR searchFrom(uint32_t channel, uint32_t stretch, bool isAtEnd, bool isInCallee);
    TZC_ERR searchBefore(uint32_t channel, Step step);
    TZC_ERR summarize(uint32_t channel, const TZC_CALL_GRAPH_NODE* callee);
    TZC_ERR searchCallee(uint32_t channel, Step step);
    TZC_ERR leaveCallee(const TZC_CALL_GRAPH_NODE* callee);
    bool collectWrites(uint32_t write, uint32_t stretch, DefSet& defs) const;
    void collectAnswer(Run answer, DefSet& defs) const;
    TZC_ERR finishSearch(uint32_t channel, uint32_t othersPending, DefSet& defs, Run* outAnswer);
    TZC_ERR search(uint32_t channel, Step start);
    TZC_ERR collectAtStart(uint32_t channel, uint32_t stretch);
    TZC_ERR collect(uint32_t channel, uint32_t write, uint32_t stretch, Vector<uint32_t>& defs);

    const TZC_DU_INFO* du_;
    const FoundCode& code_;
    const ShaderFlow& flow_;
    TZC_MM* mm_;
    Vector<Write> writes_;  // in the order of the stretches
    Vector<Channel> channels_;
    Vector<Place> places_;
    Vector<Run> belowPlaces_;  // by place, as of its node; apart, to be searched
    Vector<Place> unsorted_;   // while a channel's are made
    Vector<uint64_t> sorted_;
    Vector<uint32_t> placesBefore_;  // the nearest one for each way into a meeting
    Map<uint64_t, Run> placesOf_;    // by channel and function, when first needed
    Set<const TZC_CALL_GRAPH_NODE*> writers_;
    Vector<Node> nodes_;
    ShaderFlow::Neighbours frontiers_;
    Vector<DefSet::Word> answers_;
    DefSet found_;                      // for the read at hand
    DefSet searched_;                   // by the search at hand
    DefSet written_;                    // by the callee that is being summarized for it
    Map<uint64_t, Summary> summaries_;  // by channel and function, when first needed
    Vector<Step> pending_;
    Vector<Step> returns_;  // that this summary has followed
    Set<const TZC_CALL_GRAPH_NODE*> passedThrough_;
    uint32_t stretch_ = 0;
    uint32_t nextWrite_ = 0;
    uint32_t search_ = 0;
    uint32_t searchCount_ = 0;
};

}  // namespace tzc
