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
    };
    // Where a channel's value changes. Those of a channel lie in the order of the dominator tree.
    struct Place {
        uint32_t stretch;
        uint32_t lastWrite;
        uint32_t above;        // the nearest place that dominates this one
        uint32_t firstBefore;  // of a meeting, once a search has come to it
        Run answer;            // what reaches its start, once a search has begun there
        bool isMeeting;
        bool isEntry;             // of the function
        bool isReturn;            // from a callee that may write
        uint32_t searched[2][2];  // the number of the last search that came here, by Step
    };
    struct Step {
        uint32_t place;
        bool isAtEnd;
        bool isInCallee;  // come from a return, and so no way to all callers
    };
    struct Node {
        uint32_t dominator;
        uint32_t first;  // the numbers in the tree of the stretch and of those that it dominates
        uint32_t count;
        uint32_t place;  // while a channel's are made
    };

    TZC_ERR addWrite(const NUR_Inst* inst, uint32_t reg, uint32_t channel, uint32_t def,
                     bool kills);
    TZC_ERR addWritesOf(NUR_Inst* inst);
    TZC_ERR addOutsideWrites();
    TZC_ERR findDominators();
    TZC_ERR findFrontiers();
    TZC_ERR findWriters(uint32_t channel);
    TZC_ERR findPlaces(uint32_t channel, const TZC_CALL_GRAPH_NODE* function);

    bool dominates(uint32_t above, uint32_t below) const {
        return nodes_[below].first - nodes_[above].first < nodes_[above].count;
    }
    TZC_ERR searchAt(Step step);
    TZC_ERR findNearest(uint32_t channel, uint32_t stretch, uint32_t* outPlace);
    TZC_ERR searchFrom(uint32_t channel, uint32_t stretch, bool isAtEnd, bool isInCallee);
    TZC_ERR searchBefore(uint32_t channel, Step step);
    TZC_ERR searchCallee(uint32_t channel, Step step);
    TZC_ERR leaveCallee(const TZC_CALL_GRAPH_NODE* callee);
    TZC_ERR collectWrites(uint32_t write, uint32_t stretch, Vector<uint32_t>& defs,
                          bool* outKilled) const;
    TZC_ERR search(uint32_t channel, Step start);
    TZC_ERR collectAtStart(uint32_t channel, uint32_t stretch, Vector<uint32_t>& defs);
    TZC_ERR collect(uint32_t channel, uint32_t write, uint32_t stretch, Vector<uint32_t>& defs);

    const TZC_DU_INFO* du_;
    const ShaderFlow& flow_;
    TZC_MM* mm_;
    Vector<Write> writes_;  // in the order of the stretches
    Vector<Channel> channels_;
    Vector<Place> places_;
    Vector<uint32_t> placesBefore_;  // the nearest one for each way into a meeting
    Map<uint64_t, Run> placesOf_;    // by channel and function, when first needed
    Set<const TZC_CALL_GRAPH_NODE*> writers_;
    Vector<Node> nodes_;
    ShaderFlow::Neighbours frontiers_;
    Vector<uint32_t> answers_;
    Vector<uint32_t> foundBy_;  // by definition: the number of the search
    Vector<Step> pending_;
    Vector<Step> returns_;  // that this search has followed
    Set<const TZC_CALL_GRAPH_NODE*> passedThrough_;
    uint32_t stretch_ = 0;
    uint32_t nextWrite_ = 0;
    uint32_t search_ = 0;
};

}  // namespace tzc
