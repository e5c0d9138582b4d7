#include "opt/dead_code/deciders.h"

#include "analysis/dominators.h"
#include "nur/code/questions.h"

namespace tzc {

// Puts the jump on the list of a block that it decides over. `implied` is null, or a jump that is
// live whenever the new one is. If it comes first on the list, the new one takes its place. If it
// comes later, it stays, which does no harm.
TZC_ERR Deciders::note(const TZC_BASIC_BLOCK* decided, NUR_Inst* jump, const NUR_Inst* implied) {
    uint32_t& first = blocks_[decided->globalId].firstEntry;
    if (first && entries_[first - 1].jump == implied) {
        entries_[first - 1].jump = jump;
        return TZC_OK;
    }
    TZC_TRY(entries_.push({jump, first}));
    first = entries_.size();
    return TZC_OK;
}

// The way from the jump at the end of `test` leads over `first` back to that block.
void Deciders::noteLoop(const TZC_BASIC_BLOCK* first, const TZC_BASIC_BLOCK* test) {
    blocks_[test->globalId].isLoopTest = blocks_[test->globalId].isRepeated = true;
    for (; first != test; first = meetingAfter(first)) blocks_[first->globalId].isRepeated = true;
}

// Notes the jump at the end of this block at all blocks that it decides over.
TZC_ERR Deciders::addDecider(const TZC_BASIC_BLOCK* block) {
    // A live jump makes its block live, and so what decides over that.
    const uint32_t own = blocks_[block->globalId].firstEntry;
    const NUR_Inst* decidesOverIt = own ? entries_[own - 1].jump : nullptr;
    return forEachDecided(block, [&](const TZC_BASIC_BLOCK* way, const TZC_BASIC_BLOCK* first) {
        // In a loop the way may come back to the block. Here the jump of 1 decides over 1:
        //
        //     0:      JMPC.eq  end, x, 0
        //     1:      ...
        //             JMPC.ne  1, y, 0
        //     end:
        //
        // The list of 1 must keep the jump of 0 then. Other blocks may have that of 1 in its place,
        // since from there one comes to this list.
        if (way == block) noteLoop(first, block);
        return note(way, block->last, way == block ? nullptr : decidesOverIt);
    });
}

TZC_ERR Deciders::find(TZC_CFG* cfg) {
    TZC_TRY(findImmediatePostDominators(cfg, postDominators_.begin()));
    // The exit has itself there. A block that has none never gets to the exit.
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        if (!meetingAfter(block)) return TZC_OK;
    }
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        blocks_[block->globalId].isDecided = true;
        if (block->last && isJump(block->last)) TZC_TRY(addDecider(block));
    }
    return TZC_OK;
}

TZC_BASIC_BLOCK* Deciders::goalOf(const TZC_BASIC_BLOCK* block) {
    const auto stateOf = [this](const TZC_BASIC_BLOCK* of) -> Block& {
        return blocks_[of->globalId];
    };
    TZC_BASIC_BLOCK* goal = meetingAfter(block);
    while (goal->flowKind != TZC_FLOW_EXIT && !stateOf(goal).isLive)
        goal = stateOf(goal).goal ? stateOf(goal).goal : meetingAfter(goal);
    // The blocks in between learn it too, for jumps of their own.
    for (; block != goal && !stateOf(block).goal; block = meetingAfter(block))
        stateOf(block).goal = goal;
    return goal;
}

}  // namespace tzc
