// The graph itself: its lists, and the walks and sets that both algorithms use.
#include "codegen/schedule/dag.h"

using namespace tzc;
using namespace tzc::is;

namespace {

using Next = uint32_t TZC_IS_DAG_EDGE::*;

// The edge's own link is cleared first, since an edge that _tzcIS_MoveEdgeEnd brings here still
// points into its old list. The count, not `last`, tells whether the list is empty.
void append(TZC_IS_DAG* dag, TZC_IS_EDGE_LIST& list, Next next, uint32_t edge) {
    dag->edges[edge].*next = NUR_NONE;
    (list.count++ ? dag->edges[list.last].*next : list.first) = edge;
    list.last = edge;
}

// The lists link forward only, so this walks from the front. `link` is the field that names the
// current edge, be it `first` or a link in another edge, so one assignment removes either. The
// edge must be in the list, or the walk runs past its end.
void unlink(TZC_IS_DAG* dag, TZC_IS_EDGE_LIST& list, Next next, uint32_t edge) {
    uint32_t previous = NUR_NONE;
    uint32_t* link = &list.first;
    while (*link != edge) {
        previous = *link;
        link = &(dag->edges[previous].*next);
    }
    *link = dag->edges[edge].*next;
    // When the only edge goes, `previous` is still NUR_NONE, which leaves both ends as in a new
    // list.
    if (list.last == edge) list.last = previous;
    --list.count;
}

TZC_IS_SET* lend(TZC_IS_SET* set) {
    if (set->isLent) return nullptr;
    std::ranges::fill(set->words, 0);
    set->isLent = true;
    return set;
}

}  // namespace

TZC_ERR _tzcIS_NewNode(TZC_IS_DAG* dag, NUR_Inst* inst) {
    // The size before the push is the id that the node is about to get.
    if (inst && inst->opcode == NUR_OP_KILL) TZC_TRY(dag->kills.push(dag->nodes.size()));
    return dag->nodes.push(
        {.inst = inst, .producer = inst ? _tzcIS_GetProducer(inst->opcode) : TZC_IS_NO_PRODUCER});
}

TZC_IS_DAG_EDGE* _tzcIS_AddEdge(TZC_IS_DAG* dag, uint32_t from, uint32_t to) {
    // While a node is the newest, an edge to it is the last one of its source.
    const TZC_IS_EDGE_LIST& out = dag->nodes[from].out;
    // With six nodes and `to` = 5, the loop starts at the last edge, which has no next, and so
    // looks at one edge at most.
    const bool isNewest = to + 1 == dag->nodes.size();
    for (uint32_t i = isNewest ? out.last : out.first; i != NUR_NONE; i = dag->edges[i].nextOut) {
        if (dag->edges[i].to == to) return &dag->edges[i];
    }
    const uint32_t edge = dag->edges.size();
    // Nothing is linked before the push succeeds, so a failure leaves the lists as they were.
    if (dag->edges.push({from, to})) return nullptr;
    append(dag, dag->nodes[from].out, &TZC_IS_DAG_EDGE::nextOut, edge);
    append(dag, dag->nodes[to].in, &TZC_IS_DAG_EDGE::nextIn, edge);
    return &dag->edges[edge];
}

void _tzcIS_RemoveEdge(TZC_IS_DAG* dag, uint32_t edge) {
    unlink(dag, dag->nodes[dag->edges[edge].from].out, &TZC_IS_DAG_EDGE::nextOut, edge);
    unlink(dag, dag->nodes[dag->edges[edge].to].in, &TZC_IS_DAG_EDGE::nextIn, edge);
}

// The old `to` leads to the list that holds the edge, so unlinking comes before the assignment.
// The source's list stays as it is.
void _tzcIS_MoveEdgeEnd(TZC_IS_DAG* dag, uint32_t edge, uint32_t to) {
    unlink(dag, dag->nodes[dag->edges[edge].to].in, &TZC_IS_DAG_EDGE::nextIn, edge);
    dag->edges[edge].to = to;
    append(dag, dag->nodes[to].in, &TZC_IS_DAG_EDGE::nextIn, edge);
}

bool _tzcIS_IsDirectPred(const TZC_IS_DAG* dag, uint32_t node, uint32_t other) {
    bool isFound = false;
    forEachIn(dag, node, [&](uint32_t edge) { isFound |= dag->edges[edge].from == other; });
    return isFound;
}

uint32_t _tzcIS_GetSoleEdgeNode(const TZC_IS_DAG* dag, uint32_t node, bool isSuccessor,
                                const TZC_IS_SET* edges, uint32_t* outEdge) {
    uint32_t count = 0;
    const auto look = [&](uint32_t edge) {
        if (edges && !edges->has(edge)) return;
        *outEdge = edge;
        ++count;
    };
    isSuccessor ? forEachOut(dag, node, look) : forEachIn(dag, node, look);
    // After several matches `outEdge` holds the last one, so it is reset too.
    if (count != 1) return *outEdge = NUR_NONE;
    return isSuccessor ? dag->edges[*outEdge].to : dag->edges[*outEdge].from;
}

TZC_ERR _tzcIS_FinishDAG(TZC_IS_DAG* dag) {
    // Ids 0 to 63 fit in one word; 64 nodes get two, and an empty graph still gets one.
    for (TZC_IS_SET& set : dag->nodeSets) TZC_TRY(set.words.resize(dag->nodes.size() / 64 + 1));
    TZC_TRY(dag->edgeSet.words.resize(dag->edges.size() / 64 + 1));
    return dag->ancestors.reserve(dag->nodes.size());
}

void _tzcIS_DestroyDAG(TZC_IS_DAG* dag) {
    dag->nodes.clear();
    dag->edges.clear();
    dag->kills.clear();
}

TZC_IS_SET* _tzcIS_BorrowNodeBV(TZC_IS_DAG* dag) {
    TZC_IS_SET* set = lend(&dag->nodeSets[0]);
    return set ? set : lend(&dag->nodeSets[1]);
}

TZC_IS_SET* _tzcIS_BorrowEdgeBV(TZC_IS_DAG* dag) {
    return lend(&dag->edgeSet);
}

void _tzcIS_ReturnNodeBV(TZC_IS_SET* set) {
    set->isLent = false;
}

// `found` is both the result and the queue of a breadth-first walk. With edges 0-1, 0-2, 1-3 and
// 2-3, made in that order, node 3 gives 3, 1, 2, 0. Nodes that are in the set beforehand are
// neither listed nor followed.
std::span<const uint32_t> _tzcIS_MarkAncestors(TZC_IS_DAG* dag, uint32_t node, TZC_IS_SET* nodes,
                                               TZC_IS_SET* edges) {
    Vector<uint32_t>& found = dag->ancestors;
    found.clear();
    found.pushReserved(node);
    nodes->add(node);
    for (uint32_t i = 0; i < found.size(); ++i) {
        forEachIn(dag, found[i], [&](uint32_t edge) {
            // This precedes the test below, so that a second edge to a node already found is
            // marked as well.
            if (edges) edges->add(edge);
            const uint32_t from = dag->edges[edge].from;
            if (nodes->has(from)) return;
            nodes->add(from);
            found.pushReserved(from);
        });
    }
    return found;
}

std::span<const uint32_t> _tzcIS_CollectAncestors(TZC_IS_DAG* dag, uint32_t node) {
    TZC_IS_SET* nodes = _tzcIS_BorrowNodeBV(dag);  // nobody who calls this holds one
    const std::span<const uint32_t> found =
        _tzcIS_MarkAncestors(dag, node, nodes, /*edges=*/nullptr);
    // The list lives in the graph, not in the set, and so outlasts it.
    _tzcIS_ReturnNodeBV(nodes);
    return found;
}
