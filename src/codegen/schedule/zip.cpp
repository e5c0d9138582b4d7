// The zip goes from the bottom up. Each step chooses a side, here a, and puts its lowest node (or
// several) last, which is in front of all that has been zipped:
//
//     F -> a2 -> a1 -> J              F -> a2 -> a1 -> J
//     F -> b2 -> b1 -> J              F -> b2 -> b1 -> a1
//
// The lowest edge of the other side then ends in that node. There the two sides, now a2 and
// b2 -> b1, meet anew. The zip is done when one side is empty. The chains of a detour begin at a
// fork F, which belongs to neither; those of a branch have no F, and each begins at a root of its
// own.
//
// An edge's bubble is the number of instructions that are still wanted between its two ends. Here
// a1 is a load, and J wants two instructions in between, b2 and b1:
//
//     F -> a2 -> a1 -(2)-> J          F -> a2 -> a1 -(0)-> b2 -> b1 -> J
//     F -> b2 -> b1 -----> J          F -----------------> b2
//
// Where both wait, the side that waits for less goes last. Its own bubble stays: a later zip fills
// it, or the chip waits there, which takes as long. The other side's edge now spans the node and
// that wait, so its bubble gets smaller by both, here by 1 + 2:
//
//     F -> a1 -(2)-> J                F -> a1 -(2)-> J
//     F -> b1 -(5)-> J                F -> b1 -(2)-> a1
//
// Each rule is a function, and the first that can decide says which side goes last:
//
//     zipByPriority()         the one of lower priority: the other has a KILL waiting for it
//     zipByPredecessors()     the one whose node more chains enter: they get more room above it
//     zipEqualBubbles()       both have the same bubble: the one whose node is later in the code
//     zipByBubbles()          both have bubbles: the one that waits for less
//                             one has a bubble: the other, which fills it
//     zipDetourSegments(),    neither has a bubble: whole segments without one
//     zipBranchSegments()
//
// The second and the third are for detours alone.
//
// A place counts the nodes and edges of a chain from below, from 0 on; each edge begins at the node
// of the same place. An `end` is the place behind the last one that is meant.
#include "codegen/schedule/zip.h"

using namespace tzc;
using namespace tzc::is;

namespace {

// The nodes of a side that may go last together, from its lowest one on, and why there are no more.
struct Segment {
    enum Stop {
        kTop,       // the side has no more
        kBubble,    // the next edge has one
        kPriority,  // the next node has a higher one than was allowed
        kJoin,      // other chains enter the last node, too
        kCount      // as many nodes as were allowed
    };
    uint32_t end;
    Stop stop;
};

// What is left of a chain. Its lowest edge ends in the top of what has been zipped.
struct Side {
    Side(TZC_IS_DAG* graph, TZC_IS_CHAIN* of, bool hasFork)
        : dag(graph), chain(of), end(of->edges.size() - hasFork) {}

    TZC_IS_DAG_EDGE& edgeAt(uint32_t place) const { return dag->edges[chain->edges[place]]; }
    const TZC_IS_DAG_NODE& nodeAt(uint32_t place) const { return dag->nodes[edgeAt(place).from]; }
    // The sum for all edges from this one up, which must lie above the lowest one: that is the only
    // one whose bubble changes, and the sums are made once. Few zips ask for them.
    uint64_t bubblesFrom(uint32_t place) const {
        if (!std::exchange(isSummed, true)) {
            uint64_t sum = 0;
            for (uint32_t i = chain->edges.size(); i-- > lowest;)
                chain->bubblesFrom[i] = sum += edgeAt(i).bubble;
        }
        return place < chain->edges.size() ? chain->bubblesFrom[place] : 0;
    }

    // of its lowest node
    uint32_t id() const { return edgeAt(lowest).from; }
    uint32_t bubble() const { return edgeAt(lowest).bubble; }
    uint32_t priority() const { return nodeAt(lowest).killPriority; }
    uint32_t predecessorCount() const { return nodeAt(lowest).in.count; }
    uint32_t size() const { return end - lowest; }
    bool isEmpty() const { return lowest == end; }

    TZC_IS_DAG* dag;
    TZC_IS_CHAIN* chain;
    uint32_t end;         // of its nodes; with a fork, there is one more edge
    uint32_t lowest = 0;  // the place of its lowest node that is left
    mutable bool isSummed = false;
    // What segmentOf() has found last, and for which priority. It ends in the same place for every
    // node in it that has this priority.
    Segment segment = {0, Segment::kCount};
    uint32_t segmentPriority = 0;
};

// Up from the side's lowest node, along edges without bubbles.
Segment _tzcIS_WalkChainUp(const Side& side, uint32_t maxCount, uint32_t maxPriority,
                           bool stopsAtJoins) {
    for (uint32_t end = side.lowest + 1;; ++end) {
        if (end - side.lowest == maxCount) return {end, Segment::kCount};
        if (stopsAtJoins && side.nodeAt(end - 1).in.count > 1) return {end, Segment::kJoin};
        const bool hasEdge = end < side.chain->edges.size();  // at the top only from a fork
        if (hasEdge && side.edgeAt(end).bubble) return {end, Segment::kBubble};
        if (end == side.end) return {end, Segment::kTop};
        if (side.nodeAt(end).killPriority > maxPriority) return {end, Segment::kPriority};
    }
}

// The segment from the side's lowest node up, as far as no node has a higher priority than that.
Segment segmentOf(Side& side, bool stopsAtJoins) {
    if (side.lowest >= side.segment.end || side.segmentPriority != side.priority()) {
        side.segmentPriority = side.priority();
        side.segment = _tzcIS_WalkChainUp(side, UINT32_MAX, side.priority(), stopsAtJoins);
    }
    return side.segment;
}

// The side's nodes up to `end` go last, and the other's lowest edge then ends in the highest of
// them. Between its ends there are now these nodes, and what the side's own bubble waits for.
void putLast(Side& side, uint32_t end, const Side& other) {
    if (end <= side.lowest) return;
    const uint64_t filled = end - side.lowest + side.bubble();
    uint32_t& bubble = other.edgeAt(other.lowest).bubble;
    bubble = bubble > filled ? static_cast<uint32_t>(bubble - filled) : 0;
    _tzcIS_MoveEdgeEnd(side.dag, other.chain->edges[other.lowest], side.edgeAt(end - 1).from);
    side.lowest = end;
}

void putOneLast(Side& side, const Side& other) {
    putLast(side, side.lowest + 1, other);
}

// The later in the code goes last, node by node, until one of the sides has come to its end.
void _tzcIS_MergeChainsByOrder(Side& a, uint32_t endA, Side& b, uint32_t endB) {
    while (a.lowest < endA && b.lowest < endB) {
        Side& later = a.id() > b.id() ? a : b;
        const Side& other = &later == &a ? b : a;
        const uint32_t limit = &later == &a ? endA : endB;
        uint32_t end = later.lowest + 1;
        while (end < limit && later.edgeAt(end).from > other.id()) ++end;
        putLast(later, end, other);
    }
}

// The rules that detours and branches have in common; false when neither side has a bubble.
bool zipByBubbles(Side& a, Side& b) {
    if (a.bubble() && b.bubble()) {
        a.bubble() < b.bubble() ? putOneLast(a, b) : putOneLast(b, a);
        return true;
    }
    if (!a.bubble() && !b.bubble()) return false;
    const Side& waiting = a.bubble() ? a : b;
    Side& filler = a.bubble() ? b : a;
    const Segment segment = _tzcIS_WalkChainUp(filler, waiting.bubble(), waiting.priority(),
                                               /*stopsAtJoins=*/false);
    putLast(filler, segment.end, waiting);
    return true;
}

bool zipByPriority(Side& a, Side& b) {
    if (a.priority() == b.priority()) return false;
    a.priority() < b.priority() ? putOneLast(a, b) : putOneLast(b, a);
    return true;
}

// ---- detours

// A node that more chains enter goes last, so that they get more room: where the order of the code
// agrees, and the node's bubble is no larger than the other side's.
bool zipByPredecessors(Side& a, Side& b) {
    if (a.predecessorCount() == b.predecessorCount()) return false;
    const bool isLastA = a.predecessorCount() > b.predecessorCount();
    Side& last = isLastA ? a : b;
    const Side& other = isLastA ? b : a;
    if (last.bubble() > other.bubble() || last.id() < other.id()) return false;
    putOneLast(last, other);
    return true;
}

bool zipEqualBubbles(Side& a, Side& b) {
    const uint32_t bubble = a.bubble();
    if (!bubble || bubble != b.bubble()) return false;
    Side& later = a.id() > b.id() ? a : b;
    const Side& other = &later == &a ? b : a;
    putOneLast(later, other);
    // That has filled all of the other's bubble. It gets it back, so that the other load begins as
    // early as it can. With a1 and b1 as the two loads, and a2 above a1:
    //
    //     F -> b1 -> a2 -> a1 -(2)-> J      where else a2 might come in front of b1
    //
    other.edgeAt(other.lowest).bubble = bubble;
    return true;
}

// All of `plain` is without bubbles, and so can fill those that `other` has farther up. As many of
// its nodes as these want are kept for them. Here o3 wants one, so that p3 is kept:
//
//     F -> p3 -> p2 -> p1 -> J              F -> p3 -----> o2 -> p2 -> o1 -> p1 -> J
//     F -> o3 -(1)-> o2 -> o1 -> J          F -> o3 -(1)-> o2
//
// The others, p2 and p1, are zipped with the segment of `other`, o2 and o1, by the order of the
// code. Next o3 waits and p3 fills: F -> o3 -> p3 -> o2 and so on.
void zipWithPlainPath(Side& plain, Side& other, const Segment& segment) {
    if (segment.stop != Segment::kBubble)
        return _tzcIS_MergeChainsByOrder(plain, plain.end, other, segment.end);
    const uint64_t wanted = other.bubblesFrom(segment.end);
    if (wanted < plain.size()) {
        const uint32_t firstKept = plain.end - static_cast<uint32_t>(wanted);
        _tzcIS_MergeChainsByOrder(plain, firstKept, other, segment.end);
    }
    putLast(other, segment.end, plain);
}

// Neither side begins with a bubble. The segment of each goes up to its next one, to a node of
// higher priority, or to one that other chains enter too:
//
//     one comes to the fork                     zipWithPlainPath() saves what can fill bubbles
//     one alone comes to a higher priority      the other goes last
//     else                                      the later in the code, node by node
void zipDetourSegments(Side& a, Side& b) {
    const Segment ofA = segmentOf(a, /*stopsAtJoins=*/true);
    const Segment ofB = segmentOf(b, /*stopsAtJoins=*/true);
    if (ofA.stop == Segment::kTop) return zipWithPlainPath(a, b, ofB);
    if (ofB.stop == Segment::kTop) return zipWithPlainPath(b, a, ofA);
    const bool isUrgentA = ofA.stop == Segment::kPriority;
    const bool isUrgentB = ofB.stop == Segment::kPriority;
    if (isUrgentA == isUrgentB) return _tzcIS_MergeChainsByOrder(a, ofA.end, b, ofB.end);
    isUrgentA ? putLast(b, ofB.end, a) : putLast(a, ofA.end, b);
}

// Of the empty side there is only an edge left from the fork to where the sides meet. The other
// path says the same, but for the edge's bubble. What the path does not fill of that, with its
// nodes and its own bubbles, goes to its top edge. Here it fills 1 + 2 of 5:
//
//     F -> b1 -(2)-> a1                     F -(2)-> b1 -(2)-> a1
//     F -----(5)---> a1
//
uint32_t closeDetour(const Side& empty, const Side& other) {
    if (empty.bubble() > other.size()) {  // else the nodes alone fill it
        const uint64_t filled = other.size() + other.bubble() + other.bubblesFrom(other.lowest + 1);
        if (empty.bubble() > filled)
            other.edgeAt(other.end).bubble += static_cast<uint32_t>(empty.bubble() - filled);
    }
    _tzcIS_RemoveEdge(empty.dag, empty.chain->edges.back());
    return other.chain->edges.back();
}

// ---- branches

// Above the segment of `urgent`, here u1, stands a node U of higher priority; above that of
// `other`, o2 and o1, stands none. Both of these orders put U in front of all the others:
//
//     U o2 o1 u1      when that was all of the other side, and longer: the shorter goes last
//     U u1 o2 o1      else; what is left of the other side is still to be zipped with U u1
void zipWithUrgentBranch(Side& urgent, const Segment& urgentSegment, Side& other,
                         const Segment& segment) {
    const uint32_t urgentCount = urgentSegment.end - urgent.lowest;
    const uint32_t count = segment.end - other.lowest;
    if (segment.stop == Segment::kTop && count > urgentCount)
        putLast(urgent, urgentSegment.end, other);
    putLast(other, segment.end, urgent);
}

// The same for branches:
//
//     one alone comes to a higher priority      see zipWithUrgentBranch()
//     both do                                   the later in the code, node by node
//     both come to their tops                   the shorter goes last, and the zip is done. No
//                                               bubble is left, so either order would do
//     else                                      the one that has more bubbles above goes last; what
//                                               is left of the other can fill them
void zipBranchSegments(Side& a, Side& b) {
    // What is above has been zipped, so no node has several predecessors.
    const Segment ofA = segmentOf(a, /*stopsAtJoins=*/false);
    const Segment ofB = segmentOf(b, /*stopsAtJoins=*/false);
    const bool isUrgentA = ofA.stop == Segment::kPriority;
    const bool isUrgentB = ofB.stop == Segment::kPriority;
    if (isUrgentA && isUrgentB) return _tzcIS_MergeChainsByOrder(a, ofA.end, b, ofB.end);
    if (isUrgentA) return zipWithUrgentBranch(a, ofA, b, ofB);
    if (isUrgentB) return zipWithUrgentBranch(b, ofB, a, ofA);
    const bool isLastB = ofA.stop == Segment::kTop && ofB.stop == Segment::kTop
                             ? a.size() >= b.size()
                             : a.bubblesFrom(ofA.end) < b.bubblesFrom(ofB.end);
    isLastB ? putLast(b, ofB.end, a) : putLast(a, ofA.end, b);
}

// ---- traces

void traceSides(const TZC_IS_CONTEXT* ctx, const char* kind, const char* name, const Side& a,
                const Side& b) {
    const bool isFirst = !a.lowest && !b.lowest;
    if (!traces(ctx, TZC_IS_TRACE_MERGES) || !(isFirst || traces(ctx, TZC_IS_TRACE_MERGE_STEPS)))
        return;
    say(ctx->dumper, "before merge %s:\n", kind);
    for (const Side* side : {&a, &b}) {
        say(ctx->dumper, "%s%d:\n", name, side == &b);
        _tzcIS_DumpNode(ctx, side->edgeAt(side->lowest).to);
        for (uint32_t i = side->lowest; i < side->chain->edges.size(); ++i) {
            _tzcIS_DumpEdge(ctx, side->chain->edges[i]);
            _tzcIS_DumpNode(ctx, side->edgeAt(i).from);
        }
    }
}

void traceResult(const TZC_IS_CONTEXT* ctx, const char* kind, uint32_t topEdge, uint32_t meeting,
                 const TZC_IS_SET* subgraph) {
    if (!traces(ctx, TZC_IS_TRACE_MERGES)) return;
    const TZC_IS_DAG* dag = &ctx->dag;
    say(ctx->dumper, "after merge %s:\nlist:\n", kind);
    _tzcIS_DumpNode(ctx, dag->edges[topEdge].from);
    _tzcIS_DumpEdge(ctx, topEdge);
    _tzcIS_DumpPath(ctx, dag->edges[topEdge].to, meeting, /*isSuccessor=*/true, subgraph);
    uint32_t sum = 0;
    for (uint32_t edge = topEdge; edge != NUR_NONE;) {
        sum += dag->edges[edge].bubble;
        if (dag->edges[edge].to == meeting) break;
        _tzcIS_GetSoleEdgeNode(dag, dag->edges[edge].to, /*isSuccessor=*/true, subgraph, &edge);
    }
    say(ctx->dumper, "bubble_sum: %d\n", sum);
}

}  // namespace

uint32_t _tzcIS_MergeDetour(TZC_IS_CONTEXT* ctx, TZC_IS_CHAIN* chainA, TZC_IS_CHAIN* chainB,
                            const TZC_IS_SET* subgraph) {
    Side a(&ctx->dag, chainA, /*hasFork=*/true);
    Side b(&ctx->dag, chainB, /*hasFork=*/true);
    const uint32_t meeting = a.edgeAt(0).to;
    for (;;) {
        traceSides(ctx, "detour", "tour", a, b);
        if (a.isEmpty() || b.isEmpty()) break;
        if (!zipByPriority(a, b) && !zipByPredecessors(a, b) && !zipEqualBubbles(a, b) &&
            !zipByBubbles(a, b)) {
            zipDetourSegments(a, b);
        }
    }
    const uint32_t kept = a.isEmpty() ? closeDetour(a, b) : closeDetour(b, a);
    traceResult(ctx, "detour", kept, meeting, subgraph);
    return kept;
}

void _tzcIS_MergeBranch(TZC_IS_CONTEXT* ctx, TZC_IS_CHAIN* chainA, TZC_IS_CHAIN* chainB) {
    Side a(&ctx->dag, chainA, /*hasFork=*/false);
    Side b(&ctx->dag, chainB, /*hasFork=*/false);
    const uint32_t meeting = a.edgeAt(0).to;
    while (!a.isEmpty() && !b.isEmpty()) {
        traceSides(ctx, "branch", "branch", a, b);
        if (!zipByPriority(a, b) && !zipByBubbles(a, b)) zipBranchSegments(a, b);
    }
    traceResult(ctx, "branch", (a.isEmpty() ? chainB : chainA)->edges.back(), meeting,
                /*subgraph=*/nullptr);
}
