// The places where the value of a register channel changes. In static single assignment form, its
// definitions and phi functions would stand there. A place is a whole stretch of code: a block, or
// the part of one up to a CALL, or behind it (analysis/shader_flow.h). An example for r:
//
//                           a place: the function's entry, an empty block
//     A:  MOV  r, 1         a place: a write
//         JMPC C, p
//     B:  MOV  x, 2         none
//         CALL g
//         MOV  y, 3         a place, as g may write r
//     C:  ADD  x, r, 1      a place: ways with different values meet
//         JMPC E, q
//     D:  ADD  y, r, 2      none: the value is that of C, the nearest place above
//     E:  RET               none
//
// Above means: in the dominator tree. A function's places for one register channel are found when
// somebody first asks for one. In the code, `regChannel` is 4 * register + channel.
#pragma once

#include "analysis/def_use/def_set.h"
#include "analysis/def_use/reach/dominator_tree.h"
#include "analysis/def_use/reach/writes.h"
#include "support/map.h"

namespace tzc {

inline uint64_t keyOf(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* function) {
    return uint64_t{function->node.id} << 32 | regChannel;
}

class ValuePlaces {
  public:
    static constexpr uint32_t kNone = NUR_NONE;

    struct Place {
        uint32_t stretch;
        uint32_t lastWrite;  // of the stretch; kNone when it has none
        uint32_t above;      // the nearest place that dominates this one; kNone at the top

        uint32_t firstBefore;  // in placesBefore_, for a meeting that somebody has asked about
        // What reaches the start of the place, once ReachSearch (search.h) has found it.
        KeptDefs::Answer answer;

        // Where the value at the start of the place comes from; if nothing is set, from the place
        // above.
        bool isMeeting;  // ways with different values meet, as at a phi function
        bool isEntry;    // of the function. No jump leads there, so it is no meeting
        bool isReturn;   // from a callee that may write: flow.callee() of its stretch
    };

    ValuePlaces(const ShaderFlow& flow, const Writes& writes, const DominatorTree& tree, TZC_MM* mm)
        : flow_(flow),
          writes_(writes),
          tree_(tree),
          all_(mm),
          below_(mm),
          placesBefore_(mm),
          byFunction_(mm),
          writers_(mm),
          placeOfStretch_(mm),
          unsorted_(mm),
          sorted_(mm) {}

    Place& operator[](uint32_t place) { return all_[place]; }
    uint32_t size() const { return all_.size(); }

    // The nearest place that dominates the stretch, which may be in the stretch itself.
    TZC_ERR findNearest(uint32_t regChannel, uint32_t stretch, uint32_t* outPlace);
    // The last places on the ways to this one within the function: a single one, but for a meeting.
    // kNone stands for a way without any. They are good until the next question.
    TZC_ERR findBefore(uint32_t regChannel, uint32_t place, std::span<const uint32_t>* outPlaces);

  private:
    // Those of one register channel and function, in all_.
    struct Run {
        uint32_t first;
        uint32_t count;
    };

    TZC_ERR findAll(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* function);
    TZC_ERR addWrites(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* function);
    TZC_ERR addReturns(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* function);
    TZC_ERR findWriters(uint32_t regChannel);
    TZC_ERR addMeetings();
    TZC_ERR add(uint32_t stretch, uint32_t lastWrite, bool Place::*reason = nullptr);
    TZC_ERR sortNew();
    // From a place upwards, the first that dominates the stretch with this number.
    uint32_t nearestAbove(uint32_t place, uint32_t number) const {
        while (place != kNone && !below_[place].has(number)) place = all_[place].above;
        return place;
    }

    const ShaderFlow& flow_;
    const Writes& writes_;
    const DominatorTree& tree_;
    Vector<Place> all_;  // those of one channel and function in a row, by their numbers in the tree
    Vector<DominatorTree::Subtree> below_;  // by place; apart, to be searched
    Vector<uint32_t> placesBefore_;         // the last one on each way into a meeting
    Map<uint64_t, Run> byFunction_;         // by register channel and function

    // while those of one register channel and function are found
    Set<const TZC_CALL_GRAPH_NODE*> writers_;
    Vector<uint32_t> placeOfStretch_;
    Vector<Place> unsorted_;
    Vector<uint64_t> sorted_;
};

}  // namespace tzc
