#include "opt/dead_code/deciders.h"

#include "analysis/dominators.h"
#include "nur/code/questions.h"

namespace tzc {

// A jump that decides over its own block, in a loop, replaces none there: the chain of those that
// lead to each other begins with it.
TZC_ERR Deciders::addDecider(const TZC_BASIC_BLOCK* block) {
    const uint32_t own = blocks_[block->globalId].firstEntry;
    const NUR_Inst* decidesOverIt = own ? entries_[own - 1].jump : nullptr;
    for (const TZC_BASIC_BLOCK* way : successorsOf<TZC_BASIC_BLOCK>(block)) {
        for (; way != above(block); way = above(way)) {
            uint32_t& first = blocks_[way->globalId].firstEntry;
            if (first && way != block && entries_[first - 1].jump == decidesOverIt) {
                entries_[first - 1].jump = block->last;
                continue;
            }
            TZC_TRY(entries_.push({block->last, first}));
            first = entries_.size();
        }
    }
    return TZC_OK;
}

TZC_ERR Deciders::find(TZC_CFG* cfg) {
    TZC_TRY(findImmediatePostDominators(cfg, postDominators_.begin()));
    // Above the exit stands the exit itself. A block with nothing above it never gets there.
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        if (!above(block)) return TZC_OK;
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
    TZC_BASIC_BLOCK* goal = above(block);
    while (goal->flowKind != TZC_FLOW_EXIT && !stateOf(goal).isLive)
        goal = stateOf(goal).goal ? stateOf(goal).goal : above(goal);
    // The blocks in between learn it too, for jumps of their own.
    for (; block != goal && !stateOf(block).goal; block = above(block)) stateOf(block).goal = goal;
    return goal;
}

}  // namespace tzc
