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
#include "analysis/shader_flow.h"
#include "support/map.h"

namespace tzc {

class ReachFinder {
  public:
    ReachFinder(const TZC_DU_INFO* du, const ShaderFlow& flow, TZC_MM* mm);
    TZC_ERR build();

    // The finder moves through all stretches in the order of their numbers, and there past each
    // instruction.
    void enter(uint32_t stretch) { stretch_ = stretch; }
    void pass(const NUR_Inst* inst);
    // Appends the definitions that reach this place, the highest index first.
    TZC_ERR find(uint32_t reg, uint32_t channel, Vector<uint32_t>& defs);
    // The same for the end of a stretch, once all are passed.
    TZC_ERR findBehind(uint32_t stretch, uint32_t reg, uint32_t channel, Vector<uint32_t>& defs);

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
    TZC_ERR addWritesOf(NUR_Inst* inst);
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
