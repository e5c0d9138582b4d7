/*
 * Tests directed graphs, their walks and iterators, and a small undirected graph. The fixture
 * stacks a graph on a buddy allocator on a pool, owns the nodes, and keeps in edges a plain list
 * of what the graph should hold. Results are read back as node ids and compared with that list,
 * with orders written out by hand, or with a simple recursive walk. A test that leaves edges in
 * the fixture's graph must leave edges non-empty too, because the destructor checks memory use
 * against it.
 */
#include "support/graph.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <random>
#include <vector>

#include "support/memory.h"
#include "support/undirected_graph.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Ids = std::vector<uint32_t>;

struct GraphTest : testing::Test {
    GraphTest() {
        EXPECT_EQ(tzcPMP_Intialize(&pool, nullptr, 8192, 8, TZC_PMP_POOLED), TZC_OK);
        EXPECT_EQ(tzcBMS_Initialize(&buddy, &pool), TZC_OK);
        // The last argument is the size of an edge, which NodesWithData sets to that of its own
        // edge type. It must leave room for the field that KindEdge adds.
        EXPECT_EQ(tzcDG_Initialize(&graph, &buddy.mm, 2, 2, 40), TZC_OK);
    }
    ~GraphTest() override {
        tzcDG_Finalize(&graph);
        // Finalizing the graph does not give back edges that are still in it, so memory stays in
        // use exactly when the test left some. This has to run after the graph is finalized and
        // before the allocators are.
        EXPECT_EQ(buddy.bytesInUse == 0, edges.empty());
        tzcBMS_Finalize(&buddy, 0);
        (void)tzcPMP_Finalize(&pool);
    }

    // The node is initialized but belongs to no graph yet; tzcDG_AddNode or tzcDG_AddEdge brings
    // it in and gives it its id.
    TZC_DG_NODE* newNode() {
        tzcDG_InitializeNode(&nodes.emplace_back());
        return &nodes.back();
    }
    void addNodes(uint32_t count) {
        while (count--) (void)tzcDG_AddNode(&graph, newNode());
    }
    // Takes positions in nodes, which equal the ids when the nodes were added in the order they
    // were made. The pairs must differ from one another, as the graph keeps one edge for a pair
    // but edges would list it twice.
    void connect(std::vector<std::pair<uint32_t, uint32_t>> pairs) {
        for (auto [from, to] : pairs) {
            tzcDG_AddEdge(&graph, &nodes[from], &nodes[to], nullptr);
            edges.push_back({&nodes[from], &nodes[to]});
        }
    }

    static Ids idsOf(std::span<TZC_DG_NODE* const> list) {
        Ids ids;
        for (const TZC_DG_NODE* node : list) ids.push_back(node->id);
        return ids;
    }
    Ids roots() const { return idsOf(tzc::arrayOf<TZC_DG_NODE*>(graph.roots)); }
    Ids tails() const { return idsOf(tzc::arrayOf<TZC_DG_NODE*>(graph.tails)); }

    using Traversal = decltype(tzcDG_PreOrderTraversal);
    // Makes room for every node, then cuts the list to the count the walk returns, which is
    // smaller when some nodes cannot be reached from the starting ones.
    Ids order(Traversal* traversal, uint32_t mode, uint32_t fromTails, uint32_t reversed) {
        std::vector<TZC_DG_NODE*> out(tzcDG_GetNodeCount(&graph));
        out.resize(traversal(&graph, mode, fromTails, reversed, out.data()));
        return idsOf(out);
    }
    Ids iterate(uint32_t mode, uint32_t postOrder, uint32_t fromTails) {
        Ids ids;
        TZC_DG_ITERATOR* it = tzcDGIterator_Create(&graph, mode, postOrder, fromTails);
        for (auto* node = tzcDGIterator_First(it); node; node = tzcDGIterator_Next(it)) {
            ids.push_back(node->id);
        }
        // A finished iterator stays finished: asking again still gives null. In an empty graph
        // this is the first call after tzcDGIterator_First.
        EXPECT_EQ(tzcDGIterator_Next(it), nullptr);
        tzcDGIterator_Destroy(it);
        return ids;
    }

    TZC_PMP pool;
    TZC_BMS buddy;
    TZC_DIRECTED_GRAPH graph;
    // A deque, because the graph keeps pointers to the nodes and a vector would move them as it
    // grows.
    std::deque<TZC_DG_NODE> nodes;
    std::vector<std::pair<TZC_DG_NODE*, TZC_DG_NODE*>> edges;  // as the graph should have them
};

TEST_F(GraphTest, AnEdgeBringsItsNodes) {
    TZC_DG_NODE *p = newNode(), *q = newNode();
    // Starts at a value that is neither 0 nor 1, so the check shows that the call writes it even
    // when it returns no edge.
    uint32_t isNew = 7;
    EXPECT_EQ(tzcDG_AddEdge(&graph, p, nullptr, &isNew), nullptr);
    EXPECT_EQ(isNew, 1u);
    EXPECT_EQ(tzcDG_GetEdge(&graph, p, q), nullptr);

    TZC_DG_EDGE* edge = tzcDG_AddEdge(&graph, p, q, &isNew);
    EXPECT_EQ(isNew, 1u);
    // An edge is kept as two halves, one for each end, and both carry the same id.
    EXPECT_EQ(edge->id, tzc::predecessorHalf(graph, edge)->id);
    EXPECT_THAT(roots(), ElementsAre(0));
    EXPECT_THAT(tails(), ElementsAre(1));
    EXPECT_EQ(tzcDG_AddEdge(&graph, p, q, &isNew), edge);
    EXPECT_EQ(isNew, 0u);

    tzcDG_RemoveEdge(&graph, q, p);  // there is none
    // Both nodes are now without edges, so each is root and tail at once. The newcomer goes to the
    // end of each list: 1 joins the roots after 0, and 0 the tails after 1.
    tzcDG_RemoveEdge(&graph, p, q);
    EXPECT_THAT(roots(), ElementsAre(0, 1));
    EXPECT_THAT(tails(), ElementsAre(1, 0));

    tzcDG_RemoveNode(&graph, p);
    // Removing a node that is already gone changes nothing.
    tzcDG_RemoveNode(&graph, p);
    EXPECT_EQ(tzcDG_GetNodeById(&graph, 0), nullptr);
    EXPECT_EQ(tzcDG_GetNodeById(&graph, 1), q);
    EXPECT_EQ(tzcDG_GetNextNodeId(&graph), 2u);
    tzcDG_RemoveNode(&graph, q);
    // Node ids start again once the last node is gone, but edge ids go on: one edge was made, so
    // the next gets 1.
    EXPECT_EQ(tzcDG_GetNextNodeId(&graph), 0u);
    EXPECT_EQ(tzcDG_GetNextEdgeId(&graph), 1u);
}

// Applies 3000 random edits to the graph and to two plain lists, live and edges, and after each
// one rebuilds from the lists what the graph should say. The fixed seed makes a failing step
// repeatable.
TEST_F(GraphTest, RandomEditsKeepRootsTailsAndEdges) {
    std::mt19937 random(3);
    const auto any = [&random](auto& list) -> auto& {
        return list[random() % list.size()];
    };
    std::vector<TZC_DG_NODE*> live;
    const auto has = [this](TZC_DG_NODE* from, TZC_DG_NODE* to) {
        return std::ranges::count(edges, std::pair{from, to}) != 0;
    };
    for (int step = 0; step < 3000; ++step) {
        const uint32_t action = random() % 16;
        // At least three nodes are kept for the other actions to choose from. With 40 nodes,
        // action 0 falls through to adding an edge.
        if (live.size() < 3 || (action == 0 && live.size() < 40)) {
            TZC_DG_NODE* node = newNode();
            ASSERT_EQ(tzcDG_AddNode(&graph, node), TZC_OK);
            live.push_back(node);
        } else if (action == 1) {
            TZC_DG_NODE* node = any(live);
            tzcDG_RemoveNode(&graph, node);
            std::erase(live, node);
            std::erase_if(edges, [node](auto& e) { return e.first == node || e.second == node; });
        } else if (action < 8 || edges.empty()) {
            // Both may be the same node, so loops occur as well.
            TZC_DG_NODE *from = any(live), *to = any(live);
            uint32_t isNew;
            tzcDG_AddEdge(&graph, from, to, &isNew);
            // edges is still as it was before the call, so a pair it already holds must be
            // reported as not new.
            ASSERT_EQ(isNew, !has(from, to));
            if (isNew) edges.push_back({from, to});
        } else if (action < 12) {
            // A copy, since std::erase moves elements about while it compares with this value, and
            // a reference into edges would change under it.
            const auto edge = any(edges);
            tzcDG_RemoveEdge(&graph, edge.first, edge.second);
            std::erase(edges, edge);
        } else {
            // A reference this time, so that the model's pair can follow the moved edge.
            auto& edge = any(edges);
            TZC_DG_NODE* node = any(live);
            const uint32_t id = tzcDG_GetEdge(&graph, edge.first, edge.second)->id;
            // Skips a move onto a pair that already exists, including the edge's own place when
            // node is its present start. A moved edge must keep its id.
            if (action < 14 && !has(node, edge.second)) {
                ASSERT_EQ(tzcDG_ReplaceEdgeFromNode(&graph, edge.first, edge.second, node)->id, id);
                edge.first = node;
            } else if (action >= 14 && !has(edge.first, node)) {
                ASSERT_EQ(tzcDG_ReplaceEdgeToNode(&graph, edge.first, edge.second, node)->id, id);
                edge.second = node;
            }
        }

        // Everything the graph says, recomputed.
        std::vector<std::pair<TZC_DG_NODE*, TZC_DG_NODE*>> forward, backward;
        Ids expectedRoots, expectedTails;
        for (TZC_DG_NODE* node : tzc::nodesOf(graph)) {
            ASSERT_EQ(tzcDG_GetNodeById(&graph, node->id), node);
            // Successors and predecessors are collected apart, and each collection must equal
            // edges. An edge entered at one end alone would show up in one of them.
            for (TZC_DG_NODE* to : tzc::successorsOf(node)) forward.push_back({node, to});
            for (TZC_DG_NODE* from : tzc::predecessorsOf(node)) backward.push_back({from, node});
            const auto is = [node](auto member) {
                return [=](auto& edge) { return edge.*member == node; };
            };
            using Edge = std::pair<TZC_DG_NODE*, TZC_DG_NODE*>;
            // A root has no edge coming in and a tail none going out, so a node with a loop is
            // neither.
            if (std::ranges::none_of(edges, is(&Edge::second))) expectedRoots.push_back(node->id);
            if (std::ranges::none_of(edges, is(&Edge::first))) expectedTails.push_back(node->id);
        }
        ASSERT_EQ(tzcDG_GetNodeCount(&graph), live.size());
        ASSERT_THAT(forward, testing::UnorderedElementsAreArray(edges));
        ASSERT_THAT(backward, testing::UnorderedElementsAreArray(edges));
        // The order is left open, since edits take nodes out of these lists and append them again.
        ASSERT_THAT(roots(), testing::UnorderedElementsAreArray(expectedRoots));
        ASSERT_THAT(tails(), testing::UnorderedElementsAreArray(expectedTails));
    }
}

// The walks start from the roots, or with fromTails from the tails against the edges. Nodes 5 and
// 6 are neither, so no order contains them. Neighbours come in the order they were connected: from
// 4 back to 3 before 2, which gives 4, 3, 1, 0, 2. Reversed turns the finished list round: the
// post-order from the tails is 0, 1, 3, 2, 4 and comes out as 4, 2, 3, 1, 0.
TEST_F(GraphTest, OrdersOfASmallGraph) {
    //  0 -> 1 -> 3 -> 4,  0 -> 2 -> 4;  5 and 6 go round in a circle that nothing enters.
    addNodes(7);
    connect({{0, 1}, {0, 2}, {1, 3}, {3, 4}, {2, 4}, {5, 6}, {6, 5}});
    struct {
        Traversal* traversal;
        uint32_t mode, fromTails, reversed;
        Ids expected;
    } const cases[] = {
        {tzcDG_PreOrderTraversal, TZC_DG_DEPTH_FIRST, 0, 0, {0, 1, 3, 4, 2}},
        {tzcDG_PreOrderTraversal, TZC_DG_CHILDREN_FIRST, 0, 0, {0, 1, 2, 3, 4}},
        {tzcDG_PreOrderTraversal, TZC_DG_BREADTH_FIRST, 0, 0, {0, 1, 2, 3, 4}},
        {tzcDG_PreOrderTraversal, TZC_DG_DEPTH_FIRST, 1, 0, {4, 3, 1, 0, 2}},
        {tzcDG_PostOrderTraversal, TZC_DG_DEPTH_FIRST, 0, 0, {4, 3, 1, 2, 0}},
        {tzcDG_PostOrderTraversal, TZC_DG_DEPTH_FIRST, 0, 1, {0, 2, 1, 3, 4}},
        {tzcDG_PostOrderTraversal, TZC_DG_DEPTH_FIRST, 1, 1, {4, 2, 3, 1, 0}},
        {tzcDG_PostOrderTraversal, TZC_DG_CHILDREN_FIRST, 0, 0, {4, 3, 1, 2, 0}},
        {tzcDG_PostOrderTraversal, TZC_DG_BREADTH_FIRST, 0, 0, {4, 3, 2, 1, 0}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(order(c.traversal, c.mode, c.fromTails, c.reversed), c.expected)
            << (c.traversal == tzcDG_PreOrderTraversal ? "pre " : "post ") << c.mode << c.fromTails
            << c.reversed;
    }
}

// The walks once more, as plain recursion over the same lists.
struct PlainWalk {
    uint32_t fromTails;
    bool postOrder;
    Ids ids;
    // Indexed by node id, so ids must stay below 1000. It lasts over all starting nodes, so what
    // one start has reached is not listed again from the next.
    std::vector<bool> seen = std::vector<bool>(1000);

    template <class Visit>
    void forNeighbours(const TZC_DG_NODE* node, Visit visit) {
        const auto range = fromTails ? tzc::predecessorsOf(node) : tzc::successorsOf(node);
        for (const TZC_DG_NODE* next : range) visit(next);
    }
    // Marks the node before it goes on, which ends the recursion in circles. The neighbour is
    // checked just before the descent, as the descent into an earlier neighbour may have reached
    // it.
    void depthFirst(const TZC_DG_NODE* node) {
        seen[node->id] = true;
        if (!postOrder) ids.push_back(node->id);
        forNeighbours(node, [this](const TZC_DG_NODE* next) {
            if (!seen[next->id]) depthFirst(next);
        });
        if (postOrder) ids.push_back(node->id);
    }
    // Reaches all unmarked neighbours first and then descends into them one by one. For 0 -> 1, 0
    // -> 2, 1 -> 2 node 2 therefore counts as a child of 0, while depthFirst would get to it
    // through 1. A start needs no check of seen: nothing leads to a root, nor back to a tail.
    void childrenFirst(const TZC_DG_NODE* node, bool isStart = true) {
        if (isStart) reach(node);
        std::vector<const TZC_DG_NODE*> children;
        forNeighbours(node, [&](const TZC_DG_NODE* next) {
            if (!seen[next->id]) {
                reach(next);
                children.push_back(next);
            }
        });
        for (const TZC_DG_NODE* child : children) childrenFirst(child, false);
        if (postOrder) ids.push_back(node->id);
    }
    void reach(const TZC_DG_NODE* node) {
        seen[node->id] = true;
        if (!postOrder) ids.push_back(node->id);
    }
};

TEST_F(GraphTest, RandomGraphsAreWalkedLikeByPlainRecursion) {
    std::mt19937 random(5);
    for (int round = 0; round < 200; ++round) {
        // Sets the fixture's graph aside and puts it back at the end of the round, so that the
        // destructor finalizes the one it knows. The random graphs take their memory from the pool
        // itself, which leaves the buddy allocator's count, and with it the check against edges,
        // untouched.
        TZC_DIRECTED_GRAPH saved = graph;
        EXPECT_EQ(tzcDG_Initialize(&graph, &pool.mm, 2, 2, 0), TZC_OK);
        nodes.clear();
        addNodes(30);
        // The bound is drawn anew on every pass, so at least 10 and at most 59 edges are tried.
        // Loops and repeated pairs are among them.
        for (uint32_t i = 0; i < 10 + random() % 50; ++i) {
            tzcDG_AddEdge(&graph, &nodes[random() % 30], &nodes[random() % 30], nullptr);
        }
        for (uint32_t fromTails : {0, 1}) {
            const auto& starts = fromTails ? graph.tails : graph.roots;
            for (bool postOrder : {false, true}) {
                PlainWalk deep{fromTails, postOrder}, children{fromTails, postOrder};
                for (const TZC_DG_NODE* start : tzc::arrayOf<TZC_DG_NODE*>(starts)) {
                    deep.depthFirst(start);
                    children.childrenFirst(start);
                }
                Traversal* traversal =
                    postOrder ? tzcDG_PostOrderTraversal : tzcDG_PreOrderTraversal;
                ASSERT_EQ(order(traversal, TZC_DG_DEPTH_FIRST, fromTails, 0), deep.ids);
                ASSERT_EQ(order(traversal, TZC_DG_CHILDREN_FIRST, fromTails, 0), children.ids);
                ASSERT_EQ(iterate(TZC_DG_DEPTH_FIRST, postOrder, fromTails), deep.ids);
                // The iterator hands out the children-first post-order backwards, compared with
                // tzcDG_PostOrderTraversal, so the expected list is turned round for it.
                if (postOrder) std::ranges::reverse(children.ids);
                ASSERT_EQ(iterate(TZC_DG_CHILDREN_FIRST, postOrder, fromTails), children.ids);
            }
            // PlainWalk has no breadth-first walk, so here the iterator and the traversal are
            // checked against each other.
            ASSERT_EQ(iterate(TZC_DG_BREADTH_FIRST, 0, fromTails),
                      order(tzcDG_PreOrderTraversal, TZC_DG_BREADTH_FIRST, fromTails, 0));
        }
        graph = saved;
    }
}

// A chain of 300000 nodes, which a walk with one nested call per node would follow 300000 calls
// deep. The reversed post-order from the root lists the chain from its start, so the ids must come
// out ascending.
TEST_F(GraphTest, DepthHasNoLimit) {
    constexpr uint32_t kDepth = 300000;
    addNodes(1);
    for (uint32_t i = 1; i < kDepth; ++i) {
        tzcDG_AddEdge(&graph, &nodes[i - 1], newNode(), nullptr);
    }
    // The chain's edges were added without connect(). One placeholder is enough to tell the
    // destructor that edges are left.
    edges.push_back({});
    const Ids ids = order(tzcDG_PostOrderTraversal, TZC_DG_DEPTH_FIRST, 0, TZC_DG_REVERSED);
    ASSERT_EQ(ids.size(), kDepth);
    EXPECT_TRUE(std::ranges::is_sorted(ids));
}

// The log shows which callback ran for which node: ( before a node, ) after it, < on return from a
// neighbour, ! for an edge to a node already marked. Callbacks are plain function pointers, so the
// lambdas capture nothing and get the log through data.
TEST_F(GraphTest, CallbacksSteerTheWalk) {
    // Two ways from 0 to 3, a circle 3 -> 1, and a second root 4.
    addNodes(5);
    connect({{0, 1}, {0, 2}, {1, 3}, {2, 3}, {3, 1}, {4, 3}});
    struct Log {
        std::string text;
        static void add(void* log, char what, const TZC_DG_NODE* node) {
            // The id is written as one digit, so this works for ids 0 to 9.
            static_cast<Log*>(log)->text += {what, static_cast<char>('0' + node->id), ' '};
        }
    } log;
    using Graph = TZC_DIRECTED_GRAPH*;
    const auto skipRoot4 = [](Graph, TZC_DG_NODE* node, void*) -> uint32_t {
        return node->id == 4;
    };
    const auto pre = [](Graph, TZC_DG_NODE* node, void* data) -> uint32_t {
        Log::add(data, '(', node);
        return 0;
    };
    const auto post = [](Graph, TZC_DG_NODE* node, void* data) -> uint32_t {
        Log::add(data, ')', node);
        return 0;
    };
    const auto after = [](Graph, TZC_DG_NODE* node, void* data) -> uint32_t {
        Log::add(data, '<', node);
        return 0;
    };
    const auto marked = [](Graph, TZC_DG_EDGE* edge, void* data) -> uint32_t {
        Log::add(data, '!', edge->neighbour);
        return 0;
    };
    tzcDG_TraverseWithCallbacks(&graph, TZC_DG_DEPTH_FIRST, 0, skipRoot4, pre, post, nullptr, after,
                                marked, &log);
    // From 3 the edge back to 1 meets a mark, and so does the later one from 2 to 3. The non-zero
    // answer of skipRoot4 keeps 4 out altogether, so its mark stays 0.
    EXPECT_EQ(log.text, "(0 (1 (3 !1 )3 <3 )1 <1 (2 !3 )2 <2 )0 ");
    EXPECT_EQ(nodes[4].visitMark, 0u);

    // A post-visit that clears the mark makes the walk take every path.
    const auto leavePath = [](Graph, TZC_DG_NODE* node, void*) -> uint32_t {
        // Assigns 0 and returns it, so the walk goes on as usual. Nodes on the current path are
        // still marked, which keeps the circle of 1 and 3 from going on for ever: after 0, 1, 3
        // the walk takes 0, 2, 3, 1.
        return node->visitMark = 0;
    };
    log.text.clear();
    tzcDG_TraverseWithCallbacks(&graph, TZC_DG_DEPTH_FIRST, 0, skipRoot4, pre, leavePath, nullptr,
                                nullptr, nullptr, &log);
    EXPECT_EQ(log.text, "(0 (1 (3 (2 (3 (1 ");

    // In the place after the post-visit, a non-zero answer keeps the walk from entering the node.
    // Children-first has already run the pre-visit of 2 by then, so the log has (2 but neither )2
    // nor <2.
    const auto not2 = [](Graph, TZC_DG_NODE* node, void*) -> uint32_t { return node->id == 2; };
    log.text.clear();
    tzcDG_TraverseWithCallbacks(&graph, TZC_DG_CHILDREN_FIRST, 0, skipRoot4, pre, post, not2, after,
                                nullptr, &log);
    EXPECT_EQ(log.text, "(0 (1 (2 (3 )3 <3 )1 <1 )0 ");
    log.text.clear();
    // As the pre-visit itself, not2 also stops the walk at 2, and its post-visit is left out as
    // well.
    tzcDG_TraverseWithCallbacks(&graph, TZC_DG_CHILDREN_FIRST, 0, skipRoot4, not2, post, nullptr,
                                nullptr, nullptr, &log);
    EXPECT_EQ(log.text, ")3 )1 )0 ");
    log.text.clear();
    tzcDG_TraverseWithCallbacks(&graph, TZC_DG_BREADTH_FIRST, 0, skipRoot4, pre, post, not2, after,
                                nullptr, &log);
    // Breadth-first runs the pre-visit when a node's turn comes, not when it is found, so 2 does
    // not appear at all. For the same reason <1 comes before (1, and )0 before anything about the
    // children.
    EXPECT_EQ(log.text, "(0 <1 )0 (1 <3 )1 (3 )3 ");
}

TEST_F(GraphTest, EdgesCarryTheUsersFields) {
    struct KindEdge {
        // Must come first, so that a pointer to the edge is also one to the KindEdge around it.
        TZC_DG_EDGE edge;
        uint32_t kind;
    };
    addNodes(3);
    connect({{0, 1}, {0, 2}});
    for (KindEdge* edge : tzc::successorEdgesOf<KindEdge>(&nodes[0])) {
        EXPECT_EQ(edge->kind, 0u);
        // The halves have separate user fields, so a value meant for both ends has to be written
        // twice. The kinds become 11 and 12.
        edge->kind = tzc::predecessorHalf(graph, edge)->kind = 10 + edge->edge.neighbour->id;
    }
    // Turns 0 -> 2 into a loop at 0. The user field moves along in both halves, and the edge keeps
    // its place after 0 -> 1, as the iterator shows below.
    auto* moved = reinterpret_cast<KindEdge*>(
        tzcDG_ReplaceEdgeToNode(&graph, &nodes[0], &nodes[2], &nodes[0]));
    EXPECT_EQ(moved->kind, 12u);
    for (KindEdge* edge : tzc::predecessorEdgesOf<KindEdge>(&nodes[0])) EXPECT_EQ(edge->kind, 12u);

    TZC_DG_EDGE_ITERATOR it;
    tzcDGEdgeIterator_Init(&it, &nodes[0], 0);
    EXPECT_EQ(tzcDGEdgeIterator_First(&it), &nodes[1]);
    EXPECT_EQ(tzcDGEdgeIterator_Next(&it), &nodes[0]);
    EXPECT_EQ(tzcDGEdgeIterator_Next(&it), nullptr);
    EXPECT_EQ(tzcDGEdgeIterator_Last(&it), &nodes[0]);
}

// Nodes and edges that carry data, in a graph that lies in its memory.
TEST_F(GraphTest, NodesWithData) {
    TZC_DIRECTED_GRAPH* made = tzcDG_Create(&buddy.mm, 1, 1, sizeof(TZC_DG_DATA_EDGE));
    ASSERT_TRUE(made);
    int values[3];
    TZC_DG_DATA_NODE carriers[3];
    // Every carrier points to its own element of values, whose addresses are compared; the numbers
    // in them are not read.
    for (int i = 0; i < 3; ++i) tzcDG_InitializeNodeWithUserData(&carriers[i], &values[i]);
    for (int i = 1; i < 3; ++i) {
        auto* edge = reinterpret_cast<TZC_DG_DATA_EDGE*>(
            tzcDG_AddEdge(made, &carriers[0].node, &carriers[i].node, nullptr));
        edge->userData = &values[i];
    }
    EXPECT_EQ(tzcDG_GetRootCount(made), 1u);
    EXPECT_EQ(tzcDG_GetTailCount(made), 2u);
    for (int i = 0; i < 3; ++i) {
        const TZC_DG_NODE* node = tzcDG_GetNodeById(made, i);
        EXPECT_EQ(tzcDG_GetNodeUserData(reinterpret_cast<const TZC_DG_DATA_NODE*>(node)),
                  &values[i]);
        const TZC_DG_EDGE* edge = tzcDG_GetEdge(made, &carriers[0].node, &carriers[i].node);
        // Carrier 0 has edges to 1 and 2 but no loop, so for i = 0 there must be no edge.
        EXPECT_EQ(edge != nullptr, i > 0);
        if (edge) {
            EXPECT_EQ(tzcDG_GetEdgeUserData(reinterpret_cast<const TZC_DG_DATA_EDGE*>(edge)),
                      &values[i]);
        }
    }
    EXPECT_EQ(tzcDG_GetNodeById(made, 3), nullptr);
    // An edge that is not there cannot be moved.
    TZC_DG_NODE *a = &carriers[1].node, *b = &carriers[2].node;
    EXPECT_EQ(tzcDG_ReplaceEdgeFromNode(made, a, b, &carriers[0].node), nullptr);
    EXPECT_EQ(tzcDG_ReplaceEdgeToNode(made, a, b, &carriers[0].node), nullptr);
    // The edges go before the graph does, because this graph shares the buddy allocator. The
    // fixture's edges is empty here, so its destructor expects all of that memory back.
    for (int i = 1; i < 3; ++i) tzcDG_RemoveEdge(made, &carriers[0].node, &carriers[i].node);
    tzcDG_Destroy(made);
    tzcDG_Destroy(nullptr);

    TZC_DG_DATA_EDGE edge;
    // This works without a graph: a and b are merely recorded as the two ends.
    tzcDG_InitializeEdgeWithUserData(&edge, a, b, values);
    EXPECT_EQ(edge.edge.owner, a);
    EXPECT_EQ(edge.edge.neighbour, b);
    EXPECT_EQ(tzcDG_GetEdgeUserData(&edge), values);
}

TEST_F(GraphTest, AnEmptyGraphHasNoWalks) {
    for (const uint32_t mode : {TZC_DG_DEPTH_FIRST, TZC_DG_CHILDREN_FIRST, TZC_DG_BREADTH_FIRST}) {
        EXPECT_THAT(iterate(mode, 0, 0), IsEmpty());
    }
}

TEST_F(GraphTest, UndirectedGraphJoinsNodesBothWays) {
    TZC_UNDIRECTED_GRAPH* undirected = tzcUDG_Create(&pool.mm, 40);
    std::vector<TZC_UDG_NODE> all(41);
    for (TZC_UDG_NODE& node : all) tzcUDG_InitializeNode(&node);
    for (uint32_t i = 0; i < 40; ++i) ASSERT_EQ(tzcUDG_AddNode(undirected, &all[i]), TZC_OK);
    // The graph was made for 40 nodes, so the 41st is refused.
    EXPECT_NE(tzcUDG_AddNode(undirected, &all[40]), TZC_OK);

    tzcUDG_Connect(undirected, &all[35], &all[2]);
    tzcUDG_Connect(undirected, &all[35], &all[36]);
    // Asked in the other order than the nodes were connected, which must make no difference.
    // Sharing the neighbour 35 does not connect 2 with 36.
    EXPECT_TRUE(tzc::areConnected(*undirected, &all[2], &all[35]));
    EXPECT_TRUE(tzc::areConnected(*undirected, &all[36], &all[35]));
    EXPECT_FALSE(tzc::areConnected(*undirected, &all[2], &all[36]));
    tzcUDG_RemoveNode(undirected, &all[35]);
    // Neither a second removal nor that of a node outside the graph may change the count, which
    // stays at 39.
    tzcUDG_RemoveNode(undirected, &all[35]);
    tzcUDG_RemoveNode(undirected, &all[40]);  // which never joined
    EXPECT_EQ(tzcUDG_GetNodeById(undirected, 35), nullptr);
    EXPECT_EQ(tzcUDG_GetNodeById(undirected, 36), &all[36]);
    EXPECT_FALSE(tzc::areConnected(*undirected, &all[2], &all[35]));
    EXPECT_FALSE(tzc::areConnected(*undirected, &all[36], &all[35]));
    EXPECT_EQ(tzcUDG_GetNodeCount(undirected), 39u);
    // When all are gone, the numbers begin anew.
    EXPECT_EQ(tzcUDG_GetNextNodeId(undirected), 40u);
    for (uint32_t i = 0; i < 40; ++i) {
        // 35 has gone already. Until the last of the others goes, the next number stays at 40.
        if (i != 35) tzcUDG_RemoveNode(undirected, &all[i]);
    }
    EXPECT_EQ(tzcUDG_GetNextNodeId(undirected), 0u);
    EXPECT_EQ(tzcUDG_GetNodeById(undirected, 40), nullptr);
    TZC_UDG_DATA_NODE carrier;
    tzcUDG_InitializeNodeWithUserData(&carrier, &all);
    // Number 0 is given out again, so a graph that once was full takes nodes anew after being
    // emptied.
    ASSERT_EQ(tzcUDG_AddNode(undirected, &carrier.node), TZC_OK);
    EXPECT_EQ(tzcUDG_GetNodeById(undirected, 0), &carrier.node);
    EXPECT_EQ(tzcUDG_GetNodeUserData(&carrier), &all);
    tzcUDG_Destroy(undirected);
}

}  // namespace
