#include "codegen/schedule/forks.h"

using namespace tzc;
using namespace tzc::is;

TZC_ERR TZC_IS_FORKS::makeRoom() {
    TZC_TRY(marks_.resize(dag_->nodes.size()));
    TZC_TRY(forks_.reserve(dag_->nodes.size()));
    return work_.reserve(dag_->nodes.size());
}

// Goes up from the join, and stops at nodes that are marked already. Such walks are much of the
// scheduler's work, so they go through the arrays themselves.
void TZC_IS_FORKS::markAbove(uint32_t join, uint32_t limit) {
    const TZC_IS_DAG_NODE* nodes = dag_->nodes.data();
    const TZC_IS_DAG_EDGE* edges = dag_->edges.data();
    Mark* marks = marks_.data();
    uint32_t* work = work_.data();
    const uint32_t walk = walk_;
    forkCount_ = 0;
    marks[join] = {.walk = walk, .down = NUR_NONE, .unseenFor = NUR_NONE};
    uint32_t* end = work;
    uint32_t i = nodes[join].in.first;
    for (;;) {
        for (; i != NUR_NONE; i = edges[i].nextIn) {
            const uint32_t node = edges[i].from;
            Mark& mark = marks[node];
            if (mark.walk != walk) {
                mark = {.walk = walk, .unseenFor = NUR_NONE};
                *end++ = node;
            }
            mark.down = i;
            // The second way makes it a fork. A third makes no further one of it.
            if (++mark.ways == 2 && nodes[node].out.count <= limit) {
                ++forkCount_;
                newFork_ = node;
            }
        }
        if (end == work) break;
        i = nodes[*--end].in.first;
    }
}

#ifndef NDEBUG
// Each join asks anew, so this is only for graphs in which that is quick.
bool TZC_IS_FORKS::areWaysRight() const {
    if (marks_.size() > 500) return true;
    for (uint32_t node = 0; node < marks_.size(); ++node) {
        uint32_t ways = 0;
        forEachOut(dag_, node, [&](uint32_t edge) { ways += isMarked(dag_->edges[edge].to); });
        if (isMarked(node) && marks_[node].ways != ways) return false;
    }
    return true;
}
#endif

void TZC_IS_FORKS::updateMarks(uint32_t join, uint32_t limit) {
    const uint32_t last = std::exchange(lastJoin_, join);
    bool areMarksGood = false;
    if (last != NUR_NONE) {
        markAbove(join, limit);
        // The last join had no ways, as its own walk began there. If it still has none, it does not
        // lead to this join, and neither may other nodes that were marked for it.
        areMarksGood = marks_[last].ways != 0;
    }
    if (!areMarksGood) {
        ++walk_;
        markAbove(join, limit);
    }
    assert(areWaysRight());
}

std::span<const uint32_t> TZC_IS_FORKS::_tzcIS_CollectForks(uint32_t join, uint32_t limit) {
    const TZC_IS_DAG_NODE* nodes = dag_->nodes.data();
    const TZC_IS_DAG_EDGE* edges = dag_->edges.data();
    Mark* marks = marks_.data();
    uint32_t* work = work_.data();
    forks_.clear();
    updateMarks(join, limit);
    // The caller will merge the fork's detours, so that one way is left.
    const auto take = [&](uint32_t fork) {
        marks[fork].ways = 1;
        forks_.pushReserved(fork);
    };
    if (forkCount_ == 1 && limit == UINT32_MAX) {  // none is left out, and none to be sorted
        take(newFork_);
        return forks_;
    }
    // Up from the join once more. A node's turn comes when the search has come up by all its ways:
    // so all forks below it are in the list. The search is over with the last fork. But if some are
    // left out, those above them are counted all the same, and it goes on to the end.
    work[0] = join;
    for (uint32_t* end = work + 1; forkCount_ && end != work;) {
        const uint32_t node = *--end;
        if (marks[node].ways > 1) {
            take(node);
            --forkCount_;
        }
        for (uint32_t i = nodes[node].in.first; i != NUR_NONE; i = edges[i].nextIn) {
            const uint32_t from = edges[i].from;
            Mark& mark = marks[from];
            if (mark.unseenFor != join) {
                mark.unseenFor = join;
                mark.unseen = mark.ways;
            }
            if (!--mark.unseen && nodes[from].out.count <= limit) *end++ = from;
        }
    }
    return forks_;
}
