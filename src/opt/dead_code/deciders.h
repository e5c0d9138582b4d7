// Which jumps decide whether a block runs, and where jumps lead that decide nothing.
//
// A jump decides over the blocks that one of its ways passes before all ways meet. Where the cases
// of a switch fall into each other, several jumps may decide over one block:
//
//                                         decided by
//     0:      JMPC.eq  two, x, 2
//     1:      JMPC.eq  three, x, 3        0
//             JMP      end                1
//     two:    ...                         0
//     three:  ...                         0 and 1
//     end:
//
// So that the lists stay short, only the jump of 1 is noted at `three`. That of 0 is found through
// it: a live jump makes its own block live, here 1, and 0 is noted there.
#pragma once

#include "analysis/cfg.h"
#include "support/vector.h"

namespace tzc {

class Deciders {
  public:
    explicit Deciders(TZC_MM* mm) : blocks_(mm), postDominators_(mm), entries_(mm) {}

    // `blockCount` is that of the shader.
    TZC_ERR open(uint32_t blockCount) {
        TZC_TRY(blocks_.resize(blockCount));
        return postDominators_.resize(blockCount);
    }
    uint32_t blockCount() const { return blocks_.size(); }
    // Finds who decides over the blocks of a function. Then its jumps may be dead. In a function
    // that this has not been called for, or where some block never reaches the end, all are live.
    TZC_ERR find(TZC_CFG* cfg);
    bool mayJumpsBeDead(const TZC_BASIC_BLOCK* block) const {
        return blocks_[block->globalId].isDecided;
    }

    // Whether the jump at the end of the block decides if the block runs again.
    bool isLoopTest(const TZC_BASIC_BLOCK* block) const {
        return blocks_[block->globalId].isLoopTest;
    }
    // Whether the block is part of every round of a loop.
    bool isRepeated(const TZC_BASIC_BLOCK* block) const {
        return blocks_[block->globalId].isRepeated;
    }

    // Calls visit(decided, first) for the blocks that the jump at the end of this one decides over,
    // with the first on the way there.
    template <class Visit>
    TZC_ERR forEachDecided(const TZC_BASIC_BLOCK* block, Visit visit) const {
        for (const TZC_BASIC_BLOCK* first : successorsOf<TZC_BASIC_BLOCK>(block))
            for (const auto* way = first; way != meetingAfter(block); way = meetingAfter(way))
                TZC_TRY(visit(way, first));
        return TZC_OK;
    }

    // Marks a block that has something live. The first time, it calls visit(jump) for those that
    // decide over it.
    template <class Visit>
    TZC_ERR markLive(const TZC_BASIC_BLOCK* block, Visit visit) {
        Block& state = blocks_[block->globalId];
        if (std::exchange(state.isLive, true)) return TZC_OK;
        for (uint32_t i = state.firstEntry; i; i = entries_[i - 1].next)
            TZC_TRY(visit(entries_[i - 1].jump));
        return TZC_OK;
    }

    // Where a dead jump of the block leads once all is marked: the next block that every way from
    // it passes and that has something live, or the exit.
    TZC_BASIC_BLOCK* goalOf(const TZC_BASIC_BLOCK* block);

  private:
    struct Block {
        bool isLive;
        bool isDecided;  // find() knows who decides over it
        bool isLoopTest;
        bool isRepeated;
        TZC_BASIC_BLOCK* goal;  // as goalOf() has found it; null before
        uint32_t firstEntry;    // of those who decide over it, counted from 1; 0 for none
    };
    struct Entry {
        NUR_Inst* jump;
        uint32_t next;  // as firstEntry
    };

    // Where all ways from the block meet: the next block that each of them passes.
    TZC_BASIC_BLOCK* meetingAfter(const TZC_BASIC_BLOCK* block) const {
        return postDominators_[block->globalId];
    }
    TZC_ERR note(const TZC_BASIC_BLOCK* decided, NUR_Inst* jump, const NUR_Inst* implied);
    void noteLoop(const TZC_BASIC_BLOCK* first, const TZC_BASIC_BLOCK* test);
    TZC_ERR addDecider(const TZC_BASIC_BLOCK* block);

    // By global id, which counts the blocks of all functions.
    Vector<Block> blocks_;
    Vector<TZC_BASIC_BLOCK*> postDominators_;
    Vector<Entry> entries_;
};

}  // namespace tzc
