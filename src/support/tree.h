// The rooted tree under the dominator and post-dominator trees. A node is any record that begins
// with a TZC_TREE_NODE.
#pragma once

#include "support/array.h"
#include "support/list.h"

struct TZC_TREE_NODE {
    TZC_BI_LIST_NODE link;
    uint32_t id;            // kNoTreeNode outside a tree
    uint32_t depth;         // 0 for the root, and for that of a removed subtree
    TZC_UNI_LIST children;  // of the children's sibling links
    TZC_UNI_LIST_DATA_NODE siblingLink;
    TZC_TREE_NODE* parent;
};

inline constexpr uint32_t kNoTreeNode = 0xffffffff;

struct TZC_TREE_DATA_NODE {
    TZC_TREE_NODE node;
    void* userData;
};

struct TZC_TREE {
    TZC_BI_LIST nodes;
    uint32_t nextNodeId;  // 0 again once the tree is empty
    TZC_TREE_NODE* root;
    TZC_SIMPLE_RESIZABLE_ARRAY leaves;  // of TZC_TREE_NODE*
    TZC_MM* mm;
};

using TZC_TREE_CALLBACK = uint32_t(TZC_TREE* tree, TZC_TREE_NODE* node, void* userData);

extern "C" {

TZC_ERR tzcTREE_Initialize(TZC_TREE* tree, TZC_MM* mm, uint32_t leafCapacity);
TZC_TREE* tzcTREE_Create(TZC_MM* mm, uint32_t leafCapacity);
// Nodes are left as they are.
void tzcTREE_Finalize(TZC_TREE* tree);
void tzcTREE_Destroy(TZC_TREE* tree);

void tzcTREE_InitializeNode(TZC_TREE_NODE* node);
void tzcTREE_FinalizeNode(TZC_TREE_NODE* node);
void tzcTREE_InitializeNodeWithUserData(TZC_TREE_DATA_NODE* node, void* userData);
inline void* tzcTREE_GetNodeUserData(const TZC_TREE_DATA_NODE* node) {
    return node->userData;
}

// The node and all below it, which are in no tree, go under the parent, or become the tree when the
// parent is null.
TZC_ERR tzcTREE_AddSubTree(TZC_TREE* tree, TZC_TREE_NODE* parent, TZC_TREE_NODE* node);
// The removed nodes keep their links among each other and depths relative to `node`.
void tzcTREE_RemoveSubTree(TZC_TREE* tree, TZC_TREE_NODE* node);
// Does nothing for the root, or when newParent is below the node.
void tzcTREE_MoveSubTree(TZC_TREE* tree, TZC_TREE_NODE* newParent, TZC_TREE_NODE* node);
// Moves all of the other tree under the parent. After a failure it is where it was.
TZC_ERR tzcTREE_GraftTree(TZC_TREE* tree, TZC_TREE* otherTree, TZC_TREE_NODE* parent);

uint32_t tzcTREE_IsInSubTree(const TZC_TREE_NODE* subRoot, const TZC_TREE_NODE* node);
// The nearest node above both; null when one is the root, lies above the other or is the other.
TZC_TREE_NODE* tzcTREE_FindCommonAncestor(TZC_TREE* tree, TZC_TREE_NODE* a, TZC_TREE_NODE* b);

// `out` has room for all of the tree's nodes. Return their number.
uint32_t tzcTREE_PreOrderTraversal(TZC_TREE* tree, TZC_TREE_NODE** out);
uint32_t tzcTREE_PostOrderTraversal(TZC_TREE* tree, TZC_TREE_NODE** out);

// Every callback may be null. A nonzero result of pre skips what is below the node and its post; of
// childFilter, the child. afterChild comes last for every child that childFilter lets pass. Returns
// what the root's pre (if nonzero) or post returned.
uint32_t tzcTREE_TraverseWithCallbacks(TZC_TREE* tree, TZC_TREE_CALLBACK* pre,
                                       TZC_TREE_CALLBACK* post, TZC_TREE_CALLBACK* childFilter,
                                       TZC_TREE_CALLBACK* afterChild, void* userData);

inline uint32_t tzcTREE_GetNodeCount(const TZC_TREE* tree) {
    return tzcBILST_GetNodeCount(&tree->nodes);
}
inline uint32_t tzcTREE_GetNextNodeId(const TZC_TREE* tree) {
    return tree->nextNodeId;
}
inline uint32_t tzcTREE_GetLeafCount(const TZC_TREE* tree) {
    return tzcSRARR_GetElementCount(&tree->leaves);
}

// For arrays of node pointers; the key is the address of a node pointer.
uint32_t tzcTREE_CompareNodePtr(const void* key, const void* element);

}  // extern "C"

namespace tzc {

// A node's children in order, as the records that begin with them.
template <class Node = TZC_TREE_NODE, class From>
auto childrenOf(const From* node) {
    return dataListOf<Node>(reinterpret_cast<const TZC_TREE_NODE*>(node)->children);
}

}  // namespace tzc
