// Tour scheduling: the graph is rewritten until it is one chain, which is the new order.
//
//  1. Wherever two paths leave a node (a fork) and meet again (in a join), they are detours of each
//     other, and are zipped into one: see zip.h. Of F -> a -> b -> J and F -> c -> J becomes
//     F -> a -> c -> b -> J, say: any order will do in which b stays behind a. The joins are taken
//     from the top down.
//  2. That leaves a tree, in which branches meet but never part. They are zipped in turn.
//
// No step loses a dependence: an edge only ever moves to a node that leads to its old end.
#include "codegen/schedule/forks.h"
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

struct Tour {
    TZC_IS_CONTEXT* ctx;
    TZC_IS_DAG* dag = &ctx->dag;
    TZC_IS_FORKS forks{dag};
    // The paths to be zipped.
    TZC_IS_CHAIN a{ctx->mm};
    TZC_IS_CHAIN b{ctx->mm};
    // To find where two detours meet: by node, the last search that came by.
    Vector<uint32_t> passedBy{ctx->mm};
    uint32_t search = 0;
};

// ---- detours

// Fills both chains: from two edges of a fork down to where the ways meet. They are followed in
// step, since that is mostly near.
void findDetour(Tour& tour, uint32_t first, uint32_t second) {
    const TZC_IS_DAG_EDGE* edges = tour.dag->edges.data();
    uint32_t* passedBy = tour.passedBy.data();
    const uint32_t search = ++tour.search;
    TZC_IS_CHAIN* chain = &tour.a;
    TZC_IS_CHAIN* other = &tour.b;
    chain->edges.clear();
    other->edges.clear();
    uint32_t meeting;
    for (;;) {
        chain->edges.pushReserved(first);
        meeting = edges[first].to;
        if (std::exchange(passedBy[meeting], search) == search) break;
        first = tour.forks.wayDown(meeting);
        if (second == NUR_NONE) continue;  // the other waits at the join
        std::swap(first, second);
        std::swap(chain, other);
    }
    // One of them may have gone on behind the meeting. And the lowest edge comes first in a chain.
    for (TZC_IS_CHAIN* found : {chain, other}) {
        while (edges[found->edges.back()].to != meeting) found->edges.pop();
        std::ranges::reverse(found->edges);
    }
}

// Merges the detours from a fork to the join in hand, two at a time, until one way is left.
void mergeDetours(Tour& tour, uint32_t fork, const TZC_IS_SET* traced) {
    const TZC_IS_DAG* dag = tour.dag;
    uint32_t kept = NUR_NONE;
    for (uint32_t edge = dag->nodes[fork].out.first, next; edge != NUR_NONE; edge = next) {
        next = dag->edges[edge].nextOut;  // the merge may remove this edge
        if (!tour.forks.isMarked(dag->edges[edge].to)) continue;
        if (kept == NUR_NONE) {
            kept = edge;
            continue;
        }
        findDetour(tour, kept, edge);
        kept = _tzcIS_MergeDetour(tour.ctx, &tour.a, &tour.b, traced);
    }
    tour.forks.keepWay(fork, kept);
}

// Merges the detours above a node, but for those of forks that the limit leaves out.
void _tzcIS_TourScheduleNode(Tour& tour, uint32_t node, uint32_t limit, TZC_IS_NODE_FLAG mark) {
    TZC_IS_DAG* dag = tour.dag;
    dag->nodes[node].flags |= mark;
    if (dag->nodes[node].in.count < 2) return;
    const std::span<const uint32_t> forks = tour.forks._tzcIS_CollectForks(node, limit);
    TZC_IS_SET* traced = traces(tour.ctx, TZC_IS_TRACE_MERGES) ? _tzcIS_BorrowEdgeBV(dag) : nullptr;
    if (traced) {
        TZC_IS_SET* nodes = _tzcIS_BorrowNodeBV(dag);
        _tzcIS_MarkAncestors(dag, node, nodes, traced);
        _tzcIS_ReturnNodeBV(nodes);
    }
    for (const uint32_t fork : forks) mergeDetours(tour, fork, traced);
    if (traced) _tzcIS_ReturnNodeBV(traced);
}

// A value with many users is a fork with many successors. These are left for a second round, in
// which all else has been zipped.
void mergeAllDetours(Tour& tour) {
    constexpr uint32_t kFewSuccessors = 4;
    const Vector<TZC_IS_DAG_NODE>& nodes = tour.dag->nodes;
    // Dependences lead from a lower id to a higher one, so what is above a node comes before it.
    for (uint32_t node = 0; node < nodes.size(); ++node) {
        _tzcIS_TourScheduleNode(tour, node, kFewSuccessors, TZC_IS_FEW_DETOURS_TRIED);
    }
    const bool areSomeLeft = std::ranges::any_of(
        nodes, [](const TZC_IS_DAG_NODE& node) { return node.out.count > kFewSuccessors; });
    if (!areSomeLeft) return;
    tour.forks.forgetMarks();
    for (uint32_t node = 0; node < nodes.size(); ++node) {
        _tzcIS_TourScheduleNode(tour, node, UINT32_MAX, TZC_IS_ALL_DETOURS_TRIED);
    }
}

// ---- branches

// Fills the chain from the edge up to a root.
void findBranch(const TZC_IS_DAG* dag, uint32_t edge, TZC_IS_CHAIN* chain) {
    chain->edges.clear();
    for (; edge != NUR_NONE; edge = dag->nodes[dag->edges[edge].from].in.first) {
        chain->edges.pushReserved(edge);
    }
}

// Zips the branches of the tree. The list of ancestors has the nearest first, so this begins with
// the farthest: when it comes to a node, all branches that enter it have become chains.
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
            _tzcIS_DumpPath(tour.ctx, nodes[i], NUR_NONE, /*isSuccessor=*/false, /*edges=*/nullptr);
        }
    }
}

}  // namespace

TZC_ERR _tzcIS_TourScheduleBB(TZC_IS_CONTEXT* ctx) {
    TZC_IS_DAG* dag = &ctx->dag;
    const uint32_t count = dag->nodes.size();
    const uint32_t end = count - 1;
    Tour tour = {ctx};
    TZC_TRY(tour.forks.makeRoom());
    TZC_TRY(tour.passedBy.resize(count));
    TZC_TRY(ctx->order.resize(end));
    for (TZC_IS_CHAIN* chain : {&tour.a, &tour.b}) {
        TZC_TRY(chain->edges.reserve(count));
        TZC_TRY(chain->bubblesFrom.resize(count));
    }
    mergeAllDetours(tour);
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
