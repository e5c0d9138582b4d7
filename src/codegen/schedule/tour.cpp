// Tour scheduling: the graph is rewritten until it is one chain, which is the new order.
//
// First, wherever two paths leave a node (a fork) and meet again (in a join), they are zipped into
// one; see zip.h. Of F -> a -> b -> J and F -> c -> J becomes F -> a -> c -> b -> J, say: any order
// will do in which b stays behind a. That leaves a tree, whose branches are zipped in turn. No step
// loses a dependence: an edge only ever moves to a node that leads to its old end.
#include "codegen/schedule/zip.h"

using namespace tzc;
using namespace tzc::is;

// ---- preparation

// The fewer instructions a KILL needs, the sooner they come.
static void _tzcIS_SpreadKillPriority(TZC_IS_DAG* dag, uint32_t kill) {
    const auto ancestors = _tzcIS_CollectAncestors(dag, kill);
    const uint32_t priority = UINT32_MAX - static_cast<uint32_t>(ancestors.size());
    for (const uint32_t id : ancestors) {
        dag->nodes[id].killPriority = std::max(dag->nodes[id].killPriority, priority);
    }
}

// Many loads from one address would all go first, and their results take too many registers: a chip
// without TZC_HW_WIDE_LOAD keeps a whole register busy for each, however little it loads. An edge's
// bubble is the number of instructions that should stand between a load and its reader. A bubble of
// six is filled by six further loads, so about as many results wait at a time. Six loads or fewer
// need no cap for that.
static void capLoadBubbles(TZC_IS_DAG* dag, uint32_t node) {
    constexpr uint32_t kMaxLoads = 6;
    const auto forEachLoad = [&](auto visit) {
        forEachOut(dag, node, [&](uint32_t edge) {
            if (dag->nodes[dag->edges[edge].to].producer == TZC_IS_MEM) visit(dag->edges[edge].to);
        });
    };
    uint32_t count = 0;
    forEachLoad([&](uint32_t) { ++count; });
    if (count <= kMaxLoads) return;
    forEachLoad([&](uint32_t load) {
        forEachOut(dag, load, [&](uint32_t edge) {
            dag->edges[edge].bubble = std::min(dag->edges[edge].bubble, kMaxLoads);
        });
    });
}

TZC_ERR _tzcIS_PrepareTour(TZC_IS_CONTEXT* ctx) {
    TZC_IS_DAG* dag = &ctx->dag;
    // A node without an instruction, to which all others lead.
    const uint32_t end = dag->nodes.size();
    TZC_TRY(_tzcIS_NewNode(dag, nullptr));
    for (uint32_t node = 0; node < end; ++node) {
        if (!dag->nodes[node].out.count && !_tzcIS_AddEdge(dag, node, end))
            return TZC_ERR_OUT_OF_MEMORY;
        if (!tzcHW_HasFeature(ctx->hw, TZC_HW_WIDE_LOAD)) capLoadBubbles(dag, node);
    }
    TZC_TRY(_tzcIS_FinishDAG(dag));
    for (const uint32_t kill : dag->kills) _tzcIS_SpreadKillPriority(dag, kill);
    return TZC_OK;
}

namespace {

// The joins are taken one after the other, from the top down. For each, countWays() goes up to all
// that leads to it, which this calls *marked*. _tzcIS_CollectForks() then lists the forks among
// that, and their detours are merged.
//
// A merge changes little, and so the marks can mostly be used again for the next join:
//  - An edge keeps its start. Its end may move, but only to another node that is marked.
//  - The fork alone loses edges: one of its ways to the join is left.
// So every other node keeps its `ways` and its `down`.
//
//     F -> a -> J -> K      join J: a and b have one way, F has two and is a fork. One is left,
//     F -> b -> J                   such as F -> b -> a -> J, so F has one, down to b.
//     F -> c -> K           join K: J and c have one way, and F has a second again, by c. The marks
//                                   of a and b still hold, so nobody goes up from J.

// What is known of a marked node.
struct Above {
    uint32_t walk;      // the node is marked if this is the current walk; else all is out of date
    uint32_t ways;      // how many of the node's edges end in marked nodes
    uint32_t down;      // one of these edges; the only one once the detours are merged
    uint32_t searcher;  // the join for which forks were last looked for here
    uint32_t unseen;    // the ways by which that search has not come yet
};

struct Tour {
    TZC_IS_CONTEXT* ctx;
    TZC_IS_DAG* dag = &ctx->dag;
    uint32_t walk = 0;
    uint32_t lastJoin = NUR_NONE;  // the walk has marked it and all above it
    // Nodes with several ways to the join in hand, but for those with too many successors.
    uint32_t forkCount = 0;
    uint32_t newFork = NUR_NONE;  // the last one that was found
    Vector<Above> above{ctx->mm};
    Vector<uint32_t> forks{ctx->mm};
    Vector<uint32_t> work{ctx->mm};
    Vector<uint32_t> passed{ctx->mm};  // by node: the last search for a detour that came by
    uint32_t search = 0;
    TZC_IS_CHAIN a{ctx->mm};
    TZC_IS_CHAIN b{ctx->mm};
};

// ---- detours

// Goes up from the join and marks what is not marked yet. With F -> a -> J and F -> b -> J, a and b
// have one way each, and F has two. A node becomes a fork with its second way, and a third makes no
// further fork of it: so that is when forkCount grows. Such walks are much of the work, so they go
// through the arrays themselves.
void countWays(Tour& tour, uint32_t join, uint32_t limit) {
    const TZC_IS_DAG_NODE* nodes = tour.dag->nodes.data();
    const TZC_IS_DAG_EDGE* edges = tour.dag->edges.data();
    Above* all = tour.above.data();
    uint32_t* work = tour.work.data();
    const uint32_t walk = tour.walk;
    all[join] = {.walk = walk, .down = NUR_NONE, .searcher = NUR_NONE};
    uint32_t* end = work;
    uint32_t i = nodes[join].in.first;
    for (;;) {
        for (; i != NUR_NONE; i = edges[i].nextIn) {
            const uint32_t node = edges[i].from;
            Above& above = all[node];
            if (above.walk != walk) {
                above = {.walk = walk, .searcher = NUR_NONE};
                *end++ = node;
            }
            above.down = i;
            if (++above.ways == 2 && nodes[node].out.count <= limit) {
                ++tour.forkCount;
                tour.newFork = node;
            }
        }
        if (end == work) break;
        i = nodes[*--end].in.first;
    }
}

#ifndef NDEBUG
// Each join asks anew, so this is only for graphs in which that is quick.
bool areWaysRight(const Tour& tour) {
    if (tour.above.size() > 500) return true;
    const auto isMarked = [&](uint32_t node) { return tour.above[node].walk == tour.walk; };
    for (uint32_t node = 0; node < tour.above.size(); ++node) {
        uint32_t ways = 0;
        forEachOut(tour.dag, node,
                   [&](uint32_t edge) { ways += isMarked(tour.dag->edges[edge].to); });
        if (isMarked(node) && tour.above[node].ways != ways) return false;
    }
    return true;
}
#endif

// Marks all that leads to the join. Mostly the last join does, and then all that was marked for
// that one does too. So this first goes on from the old marks, and only adds the new ways. If that
// has not come to the last join, some of the marked nodes may lead to that alone, and all is marked
// anew.
void updateWays(Tour& tour, uint32_t join, uint32_t limit) {
    const uint32_t last = std::exchange(tour.lastJoin, join);
    bool areMarksGood = false;
    if (last != NUR_NONE) {
        tour.forkCount = 0;
        countWays(tour, join, limit);
        // The last join had no ways, as its own walk began there. It has some if this one came by.
        areMarksGood = tour.above[last].ways != 0;
    }
    if (!areMarksGood) {
        ++tour.walk;
        tour.forkCount = 0;
        countWays(tour, join, limit);
    }
    assert(areWaysRight(tour));
}

// The forks above the join, each behind all that lie below it. One with more successors than the
// limit is left out, with all that is above it. That fork loses no edge then, so it will be left
// out for the next join as well, and nothing above it is missed.
void _tzcIS_CollectForks(Tour& tour, uint32_t join, uint32_t limit) {
    const TZC_IS_DAG_NODE* nodes = tour.dag->nodes.data();
    const TZC_IS_DAG_EDGE* edges = tour.dag->edges.data();
    Above* all = tour.above.data();
    uint32_t* work = tour.work.data();
    tour.forks.clear();
    updateWays(tour, join, limit);
    if (tour.forkCount == 1 && limit == UINT32_MAX) {  // none is left out, and none to be sorted
        all[tour.newFork].ways = 1;
        tour.forks.pushReserved(tour.newFork);
        return;
    }
    work[0] = join;
    // Nothing above the last fork matters. But the walk does not come to forks above one that is
    // left out, which are counted all the same: then it goes on to the end.
    for (uint32_t* end = work + 1; tour.forkCount && end != work;) {
        const uint32_t node = *--end;
        if (all[node].ways > 1) {
            all[node].ways = 1;
            --tour.forkCount;
            tour.forks.pushReserved(node);
        }
        for (uint32_t i = nodes[node].in.first; i != NUR_NONE; i = edges[i].nextIn) {
            const uint32_t from = edges[i].from;
            Above& above = all[from];
            if (above.searcher != join) {
                above.searcher = join;
                above.unseen = above.ways;
            }
            if (!--above.unseen && nodes[from].out.count <= limit) *end++ = from;
        }
    }
}

// From two edges of a fork down to where the ways meet. They are followed in step, since that is
// mostly near.
void findDetour(Tour& tour, uint32_t first, uint32_t second) {
    const TZC_IS_DAG_EDGE* edges = tour.dag->edges.data();
    const Above* all = tour.above.data();
    uint32_t* passed = tour.passed.data();
    const uint32_t search = ++tour.search;
    TZC_IS_CHAIN* chain = &tour.a;
    TZC_IS_CHAIN* other = &tour.b;
    chain->edges.clear();
    other->edges.clear();
    uint32_t meeting;
    for (;;) {
        chain->edges.pushReserved(first);
        meeting = edges[first].to;
        if (std::exchange(passed[meeting], search) == search) break;
        first = all[meeting].down;
        if (second == NUR_NONE) continue;  // the other waits at the join
        std::swap(first, second);
        std::swap(chain, other);
    }
    for (TZC_IS_CHAIN* found : {chain, other}) {
        while (edges[found->edges.back()].to != meeting) found->edges.pop();
        std::ranges::reverse(found->edges);
    }
}

// Merges the detours above a node: from each fork that is not left out, one way to it remains.
void _tzcIS_TourScheduleNode(Tour& tour, uint32_t node, uint32_t limit, TZC_IS_NODE_FLAG mark) {
    TZC_IS_DAG* dag = tour.dag;
    dag->nodes[node].flags |= mark;
    if (dag->nodes[node].in.count < 2) return;
    _tzcIS_CollectForks(tour, node, limit);
    const auto leadsToNode = [&](uint32_t edge) {
        return tour.above[dag->edges[edge].to].walk == tour.walk;
    };
    TZC_IS_SET* traced = traces(tour.ctx, TZC_IS_TRACE_MERGES) ? _tzcIS_BorrowEdgeBV(dag) : nullptr;
    if (traced) {
        TZC_IS_SET* nodes = _tzcIS_BorrowNodeBV(dag);
        _tzcIS_MarkAncestors(dag, node, nodes, traced);
        _tzcIS_ReturnNodeBV(nodes);
    }
    for (const uint32_t fork : tour.forks) {
        uint32_t kept = NUR_NONE;
        for (uint32_t edge = dag->nodes[fork].out.first; edge != NUR_NONE;) {
            const uint32_t next = dag->edges[edge].nextOut;
            if (leadsToNode(edge) && kept != NUR_NONE) {
                findDetour(tour, kept, edge);
                kept = _tzcIS_MergeDetour(tour.ctx, &tour.a, &tour.b, traced);
            } else if (leadsToNode(edge)) {
                kept = edge;
            }
            edge = next;
        }
        tour.above[fork].down = kept;
    }
    if (traced) _tzcIS_ReturnNodeBV(traced);
}

// ---- branches

void findBranch(const TZC_IS_DAG* dag, uint32_t edge, TZC_IS_CHAIN* chain) {
    chain->edges.clear();
    for (; edge != NUR_NONE; edge = dag->nodes[dag->edges[edge].from].in.first) {
        chain->edges.pushReserved(edge);
    }
}

// The graph is a tree. What is above a node has become chains by the time that it is reached.
void _tzcIS_MergeForks(Tour& tour, uint32_t end) {
    TZC_IS_DAG* dag = tour.dag;
    const auto nodes = _tzcIS_CollectAncestors(dag, end);
    for (size_t i = nodes.size(); i--;) {
        TZC_IS_DAG_NODE& node = dag->nodes[nodes[i]];
        const bool isJoin = node.in.count > 1;
        while (node.in.count > 1) {
            findBranch(dag, node.in.first, &tour.a);
            findBranch(dag, dag->edges[node.in.first].nextIn, &tour.b);
            _tzcIS_MergeBranch(tour.ctx, &tour.a, &tour.b);
        }
        node.flags |= TZC_IS_FORKS_MERGED;
        if (isJoin && traces(tour.ctx, TZC_IS_TRACE_MERGES)) {
            say(tour.ctx->dumper, "after fork merged on node:\n");
            _tzcIS_DumpPath(tour.ctx, nodes[i], NUR_NONE, false, nullptr);
        }
    }
}

}  // namespace

TZC_ERR _tzcIS_TourScheduleBB(TZC_IS_CONTEXT* ctx) {
    TZC_IS_DAG* dag = &ctx->dag;
    const uint32_t count = dag->nodes.size();
    const uint32_t end = count - 1;
    Tour tour = {ctx};
    TZC_TRY(tour.above.resize(count));
    TZC_TRY(tour.passed.resize(count));
    TZC_TRY(ctx->order.resize(end));
    for (Vector<uint32_t>* list : {&tour.forks, &tour.work, &tour.a.edges, &tour.b.edges}) {
        TZC_TRY(list->reserve(count));
    }
    TZC_TRY(tour.a.bubblesFrom.resize(count));
    TZC_TRY(tour.b.bubblesFrom.resize(count));

    // Dependences lead from a lower id to a higher one, so what is above a node comes before it.
    // The many users of one value are zipped when all else has been.
    constexpr uint32_t kFewSuccessors = 4;
    for (uint32_t node = 0; node < count; ++node) {
        _tzcIS_TourScheduleNode(tour, node, kFewSuccessors, TZC_IS_FEW_DETOURS_TRIED);
    }
    tour.lastJoin = NUR_NONE;
    const bool areSomeLeft = std::ranges::any_of(
        dag->nodes, [](const TZC_IS_DAG_NODE& node) { return node.out.count > kFewSuccessors; });
    for (uint32_t node = 0; areSomeLeft && node < count; ++node) {
        _tzcIS_TourScheduleNode(tour, node, UINT32_MAX, TZC_IS_ALL_DETOURS_TRIED);
    }
    _tzcIS_MergeForks(tour, end);

    findBranch(dag, dag->nodes[end].in.first, &tour.a);
    assert(tour.a.edges.size() == end);
    uint32_t bubbles = 0;
    for (uint32_t i = 0; i < end; ++i) {
        const TZC_IS_DAG_EDGE& edge = dag->edges[tour.a.edges[i]];
        ctx->order[end - 1 - i] = edge.from;
        bubbles += edge.bubble;
    }
    if (traces(ctx, TZC_IS_TRACE_BUBBLES))
        say(ctx->dumper, "BB(%d)'s bubble sum: %d.\n", ctx->block->node.id, bubbles);
    return TZC_OK;
}
