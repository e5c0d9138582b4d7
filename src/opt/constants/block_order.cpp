#include "opt/constants/block_order.h"

#include <algorithm>

#include "support/try.h"

namespace tzc {
namespace {

// Blocks are numbered in the order in which their code stood when the graph was built. An edge to a
// lower number is taken for the end of a loop, unless it leaves the function: the exit has a low
// number too.
bool turnsBack(uint32_t from, const TZC_BASIC_BLOCK* next) {
    return next->node.id <= from && next->flowKind != TZC_FLOW_EXIT;
}

}  // namespace

// For the loops of the example, and blocks around them:
//
//     block           0  1  2  3  4  5  6
//     its nest ends   -  -  5  5  5  5  -
//     and starts at   0  1  2  2  2  2  6
TZC_ERR BlockOrder::open(const TZC_CFG* cfg) {
    const uint32_t count = tzcDG_GetNextNodeId(&cfg->graph);
    TZC_TRY(isWaiting_.resize(count));
    TZC_TRY(nestEnds_.resize(count));
    TZC_TRY(nestStarts_.resize(count));
    for (uint32_t id = 0; id < count; ++id) nestStarts_[id] = id;
    // First each loop by itself: its end at its head, and the other way round.
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        for (const auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) {
            if (!turnsBack(block->node.id, next)) continue;
            uint32_t& end = nestEnds_[next->node.id];
            end = std::max(end, block->node.id);
            uint32_t& start = nestStarts_[block->node.id];
            start = std::min(start, next->node.id);
        }
    }
    // Then the farthest of all that reach this far. Behind a nest, that is where the last one
    // ended.
    uint32_t last = 0;
    for (uint32_t& end : nestEnds_) end = last = std::max(last, end);
    uint32_t first = UINT32_MAX;
    for (uint32_t id = count; id-- > 0;) first = nestStarts_[id] = std::min(first, nestStarts_[id]);
    return TZC_OK;
}

TZC_ERR BlockOrder::push(uint32_t id) {
    TZC_TRY(ready_.push(id));
    std::ranges::push_heap(ready_, std::greater());
    return TZC_OK;
}

TZC_ERR BlockOrder::add(const TZC_BASIC_BLOCK* block, uint32_t from) {
    const uint32_t id = block->node.id;
    if (std::exchange(isWaiting_[id], true)) return TZC_OK;
    return turnsBack(from, block) ? heads_.push(id) : push(id);
}

// Heads have waited long enough when no block of their nest is left. The first one speaks for all:
// while it waits, no block behind its nest is looked at, and so no other nest.
TZC_ERR BlockOrder::releaseHeads() {
    if (heads_.empty() || (!ready_.empty() && ready_[0] <= nestEnds_[heads_[0]])) return TZC_OK;
    for (const uint32_t head : heads_) TZC_TRY(push(head));
    heads_.clear();
    return TZC_OK;
}

TZC_ERR BlockOrder::takeNext(uint32_t* outId) {
    *outId = NUR_NONE;
    TZC_TRY(releaseHeads());
    if (ready_.empty()) return TZC_OK;
    std::ranges::pop_heap(ready_, std::greater());
    *outId = ready_.pop();
    isWaiting_[*outId] = false;
    return TZC_OK;
}

}  // namespace tzc
