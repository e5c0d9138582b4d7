/*
 * Checks the tree by editing it and comparing its answers with what a plain recursion over parents
 * and children finds. The nodes belong to the caller and the tree links them in, while its own
 * storage comes from a memory manager that must outlive it. Random edits cover adding, removing
 * and moving subtrees, with ids, depths and the leaf list kept up to date. Further tests graft one
 * tree into another, attach user data and let callbacks steer a walk.
 */
#include "support/tree.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <random>
#include <vector>

#include "support/memory.h"

namespace {

struct TreeTest : testing::Test {
    TreeTest() {
        EXPECT_EQ(tzcPMP_Intialize(&pool, nullptr, 8192, 8, TZC_PMP_POOLED), TZC_OK);
        EXPECT_EQ(tzcTREE_Initialize(&tree, &pool.mm, 4), TZC_OK);
    }
    ~TreeTest() override {
        // Before the pool, from which the tree has its memory.
        tzcTREE_Finalize(&tree);
        (void)tzcPMP_Finalize(&pool);
    }
    // A null parent makes the node the root. Nodes added this way get their ids in order, which
    // the callback test relies on.
    TZC_TREE_NODE* add(TZC_TREE_NODE* parent) {
        tzcTREE_InitializeNode(&nodes.emplace_back());
        EXPECT_EQ(tzcTREE_AddSubTree(&tree, parent, &nodes.back()), TZC_OK);
        return &nodes.back();
    }
    using Nodes = std::vector<TZC_TREE_NODE*>;
    Nodes order(decltype(tzcTREE_PreOrderTraversal) traversal) {
        // The traversal writes into an array that the caller must size, so the node count has to
        // be right first. Its return value is the number written.
        Nodes out(tzcTREE_GetNodeCount(&tree));
        EXPECT_EQ(traversal(&tree, out.data()), out.size());
        return out;
    }

    TZC_PMP pool;
    TZC_TREE tree;
    // A deque, because the tree keeps pointers to the nodes and a growing vector would move them.
    std::deque<TZC_TREE_NODE> nodes;
};

TEST_F(TreeTest, RandomEditsKeepTheTreeTrue) {
    std::mt19937 random(11);
    std::vector<TZC_TREE_NODE*> detached;
    add(nullptr);
    for (int step = 0; step < 2000; ++step) {
        // Taken before the edit, so that both picks are nodes of the tree. It is never empty, as
        // the edits below leave the root in place.
        const Nodes before = order(tzcTREE_PreOrderTraversal);
        const auto any = [&] { return before[random() % before.size()]; };
        TZC_TREE_NODE *a = any(), *b = any();
        switch (random() % 6) {
            case 0:
                if (a != tree.root) {
                    tzcTREE_RemoveSubTree(&tree, a);
                    // A removed node loses its id and depth but keeps its own children, so it can
                    // be attached again later as a whole subtree.
                    EXPECT_EQ(a->id, kNoTreeNode);
                    EXPECT_EQ(a->depth, 0u);
                    detached.push_back(a);
                }
                break;
            case 1:
                if (!detached.empty()) {
                    EXPECT_EQ(tzcTREE_AddSubTree(&tree, a, detached.back()), TZC_OK);
                    detached.pop_back();
                }
                break;
            case 2:
            case 3: {
                // The root cannot move, and no node can move below itself, as that would cut a
                // loop off from the tree. Such calls must leave the parent as it was.
                const bool moves = a != tree.root && !tzcTREE_IsInSubTree(a, b);
                TZC_TREE_NODE* parent = a->parent;
                tzcTREE_MoveSubTree(&tree, b, a);
                EXPECT_EQ(a->parent, moves ? b : parent);
                break;
            }
            default:
                // Stops new nodes at 60 to keep the checks after each step quick. Detached
                // subtrees may still come back on top of that.
                if (before.size() < 60) add(a);
        }

        Nodes pre, post, leaves;
        // Rebuilds the expected orders from the links alone: a node is noted before its children
        // for one and after them for the other. Parent and depth are checked on the way.
        const std::function<void(TZC_TREE_NODE*, uint32_t)> visit = [&](TZC_TREE_NODE* node,
                                                                        uint32_t depth) {
            ASSERT_EQ(node->depth, depth);
            pre.push_back(node);
            if (tzcUNILST_IsEmpty(&node->children)) leaves.push_back(node);
            for (TZC_TREE_NODE* child : tzc::childrenOf(node)) {
                ASSERT_EQ(child->parent, node);
                visit(child, depth + 1);
            }
            post.push_back(node);
        };
        visit(tree.root, 0);
        ASSERT_EQ(order(tzcTREE_PreOrderTraversal), pre);
        ASSERT_EQ(order(tzcTREE_PostOrderTraversal), post);
        const auto leafArray = tzc::arrayOf<TZC_TREE_NODE*>(tree.leaves);
        // The tree may keep its leaves in any order, so just the members are compared.
        ASSERT_THAT(Nodes(leafArray.begin(), leafArray.end()),
                    testing::UnorderedElementsAreArray(leaves));

        // The deepest node strictly above both, unless one of them is above the other.
        a = pre[random() % pre.size()];
        b = pre[random() % pre.size()];
        TZC_TREE_NODE* expected = nullptr;
        if (!tzcTREE_IsInSubTree(a, b) && !tzcTREE_IsInSubTree(b, a)) {
            for (TZC_TREE_NODE* node : pre) {
                // The nodes that contain both lie on one path from the root, and pre-order lists
                // an ancestor first. The last match is therefore the deepest.
                if (tzcTREE_IsInSubTree(node, a) && tzcTREE_IsInSubTree(node, b)) expected = node;
            }
        }
        ASSERT_EQ(tzcTREE_FindCommonAncestor(&tree, a, b), expected);
    }
    tzcTREE_RemoveSubTree(&tree, tree.root);
    EXPECT_EQ(tree.root, nullptr);
    EXPECT_EQ(tzcTREE_GetNodeCount(&tree), 0u);
    EXPECT_EQ(tzcTREE_GetLeafCount(&tree), 0u);
    // An emptied tree starts numbering at 0 again.
    EXPECT_EQ(tzcTREE_GetNextNodeId(&tree), 0u);
}

TEST_F(TreeTest, ATreeIsGraftedWhole) {
    TZC_TREE_NODE* root = add(nullptr);
    TZC_TREE other;
    EXPECT_EQ(tzcTREE_Initialize(&other, &pool.mm, 4), TZC_OK);
    TZC_TREE_NODE otherRoot, child;
    tzcTREE_InitializeNode(&otherRoot);
    tzcTREE_InitializeNode(&child);
    EXPECT_EQ(tzcTREE_AddSubTree(&other, nullptr, &otherRoot), TZC_OK);
    EXPECT_EQ(tzcTREE_AddSubTree(&other, &otherRoot, &child), TZC_OK);
    // The nodes change trees without being copied, and the other tree is left empty.
    ASSERT_EQ(tzcTREE_GraftTree(&tree, &other, root), TZC_OK);
    EXPECT_EQ(other.root, nullptr);
    EXPECT_THAT(order(tzcTREE_PreOrderTraversal), testing::ElementsAre(root, &otherRoot, &child));
    EXPECT_EQ(child.depth, 2u);
    // The ids are given anew in the receiving tree: the root has 0, the grafted root 1 and its
    // child 2.
    EXPECT_EQ(child.id, 2u);
}

// Nodes that carry data, in a tree that lies in its pool.
TEST_F(TreeTest, NodesWithData) {
    TZC_TREE* made = tzcTREE_Create(&pool.mm, 1);
    ASSERT_TRUE(made);
    const auto stop = [](TZC_TREE*, TZC_TREE_NODE* node, void* data) -> uint32_t {
        // The cast relies on the plain node lying at the start of the node with data.
        const auto* carrier = reinterpret_cast<const TZC_TREE_DATA_NODE*>(node);
        return tzcTREE_GetNodeUserData(carrier) == data ? 5 : 0;
    };
    // On an empty tree no callback runs, and the result is 0.
    EXPECT_EQ(tzcTREE_TraverseWithCallbacks(made, stop, nullptr, nullptr, nullptr, nullptr), 0u);
    EXPECT_EQ(tzcTREE_GraftTree(&tree, made, nullptr), TZC_OK);
    EXPECT_EQ(tree.root, nullptr);

    // These are never read; their addresses serve as the user data.
    int values[3];
    TZC_TREE_DATA_NODE carriers[3];
    for (int i = 0; i < 3; ++i) {
        tzcTREE_InitializeNodeWithUserData(&carriers[i], &values[i]);
        ASSERT_EQ(tzcTREE_AddSubTree(made, i ? &carriers[0].node : nullptr, &carriers[i].node),
                  TZC_OK);
    }
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(
            tzcTREE_TraverseWithCallbacks(made, stop, nullptr, nullptr, nullptr, &values[i]) != 0,
            i == 0)
            << "only what the root returns ends the walk";
    }
    tzcTREE_RemoveSubTree(made, &carriers[1].node);
    tzcTREE_RemoveSubTree(made, &carriers[1].node);  // again: no effect
    EXPECT_EQ(tzcTREE_GetNodeCount(made), 2u);
    tzcTREE_Destroy(made);
    tzcTREE_Destroy(nullptr);
}

TEST_F(TreeTest, CallbacksSteerTheWalk) {
    TZC_TREE_NODE* root = add(nullptr);            // 0
    TZC_TREE_NODE *a = add(root), *b = add(root);  // 1, 2
    add(a);                                        // 3
    add(b);                                        // 4
    add(root);                                     // 5
    std::string log;
    const auto add = [](void* log, char what, const TZC_TREE_NODE* node) {
        *static_cast<std::string*>(log) += {what, static_cast<char>('0' + node->id), ' '};
    };
    // Static, so that the callbacks can use it without a capture; with one they would not convert
    // to function pointers.
    static const auto record = +add;
    const uint32_t result = tzcTREE_TraverseWithCallbacks(
        &tree,
        [](TZC_TREE*, TZC_TREE_NODE* node, void* data) -> uint32_t {
            record(data, '(', node);
            return node->id == 1;  // not what is below 1
        },
        [](TZC_TREE*, TZC_TREE_NODE* node, void* data) -> uint32_t {
            record(data, ')', node);
            return 70 + node->id;
        },
        [](TZC_TREE*, TZC_TREE_NODE* node, void*) -> uint32_t { return node->id == 5; },
        [](TZC_TREE*, TZC_TREE_NODE* node, void* data) -> uint32_t {
            record(data, '<', node);
            return 0;
        },
        &log);
    // Node 1 returns 1 on entry, so its child 3 is skipped and so is its leaving callback, but the
    // '<' after a child still comes. Node 5 is refused by the third callback and leaves no trace.
    // The root is nobody's child and gets no '<'.
    EXPECT_EQ(log, "(0 (1 <1 (2 (4 )4 <4 )2 <2 )0 ");
    // This is 70 + 0, from leaving the root. The 74 and 72 from nodes 4 and 2 are dropped and do
    // not stop the walk.
    EXPECT_EQ(result, 70u);
}

}  // namespace
