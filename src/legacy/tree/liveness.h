// Finds how long a temp or an attribute must keep its value: in the generator's order (order.h), up
// to the last place where somebody may still read it.
//
// The search goes back from the readers, block by block, until a write ends it. With the blocks of
// the example in order.h:
//
//     A     MOV t1, a
//           MOV t2, b
//     F  f: MOV t2, c
//           RET
//     C     CALL f
//     D     ADD t3, t1, t2
//
// For t1, which f does not write, it skips f:
//     D     reads t1. The edge to D comes from F, and names the call in C
//     C     so the search goes on in front of the call. It notes that f must leave t1 alone
//     A     writes t1: the end
//
// For t2, which f may write, it goes through f:
//     D     reads t2
//     F     writes t2: the end
#pragma once

#include "legacy/tree/order.h"

namespace tzc::tree {

class Liveness {
  public:
    Liveness(ztLINKTREE* tree, const Order& order) : tree_(tree), order_(order) {}

    ztSTATUS prepare() { return marks_.grow(order_.blocks.size()); }

    // Both give kNowhere if no code that runs names it.
    //
    // The generator gives a temp its registers where the code first names it. That is too late if
    // the temp already has a value before that, at the head of a loop or at the start of a
    // function:
    //
    //     L:  MOV  t2, a         must leave t1 alone: it holds the sum of the last round
    //         ADD  t1, t1, t2    the first place that names t1
    //         JMPC L
    //
    // So this lists t1 in the `preservedTemps` of L, by the first temp of its run.
    ztSTATUS findLastPlace(ztLINKTREE_TEMP& temp, uint32_t* lastPlace);
    ztSTATUS findLastPlace(const ztLINKTREE_ATTRIBUTE& attribute, uint32_t* lastPlace);

  private:
    // What an instruction does to the value. All masks here are of components.
    struct Access {
        uint32_t place;
        uint8_t read;
        uint8_t overwritten;  // nothing is left of what was there before
    };

    // What the search has found at a block.
    struct Mark {
        uint32_t search;  // the number of the search that wrote the two masks; to others they are 0
        uint8_t liveAtStart;
        uint8_t overwritten;
        uint32_t skippedBy;  // the last search that has skipped the function that starts here
    };

    Access accessOf(uint32_t index, uint32_t temp) const;
    ztSTATUS search(ztLINKTREE_TEMP* temp, uint32_t earliest, uint32_t* lastPlace);
    void findWriters();
    bool mayWrite(uint32_t call) const;
    Mark& markOf(uint32_t block);
    // These components are live there. If a loop or a function starts with the block, this also
    // lists the temp in its `preservedTemps`.
    ztSTATUS noteAtStart(uint32_t block, uint32_t components);
    ztSTATUS noteAtEnd(uint32_t block, uint32_t components);
    ztSTATUS ztLINKTREE_AddLiveAcrossCall(uint32_t call);
    ztSTATUS ztLINKTREE_AddPreservedTemp(uint32_t index);

    ztLINKTREE* tree_;
    const Order& order_;
    sl::Scratch<Mark> marks_;  // by block
    sl::Scratch<uint32_t> calls_;

    // Of the search in hand.
    uint32_t searchNumber_ = 0;
    ztLINKTREE_TEMP* temp_ = nullptr;  // null for an attribute
    sl::Scratch<Access> accesses_;
    sl::Scratch<uint32_t> work_;  // blocks at whose start more has become live
    uint32_t lastPlace_ = 0;
    // The writes in functions. Those in main do not matter: no call runs them.
    const ztFUNCTION* writer_ = nullptr;
    bool hasSeveralWriters_ = false;
    uint32_t firstWrite_ = kNowhere;
};

}  // namespace tzc::tree
