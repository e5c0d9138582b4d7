/*
 * Keeps a rooted tree whose nodes hang in up to three places at once: the tree's list of all
 * nodes, the parent's list of children and, while childless, the array of leaves. linkChild and
 * unlinkChild change the shape below a parent and keep the leaf array right for that parent;
 * adding and removing do the same for the nodes of the subtree itself. Adding reserves leaf room
 * before it links anything, so moving and removing have no failure to report. Walks follow child,
 * sibling and parent links instead of recursing, so a deep tree costs no stack.
 */
#include "support/tree.h"

#include "support/memory.h"
#include "support/try.h"

namespace {

// The link's userData points back to the node that holds it, as tzcTREE_InitializeNode set it up.
// A null link, the end of a list, gives null.
TZC_TREE_NODE* nodeOfSibling(const TZC_UNI_LIST_NODE* link) {
    const auto* sibling = reinterpret_cast<const TZC_UNI_LIST_DATA_NODE*>(link);
    return sibling ? static_cast<TZC_TREE_NODE*>(sibling->userData) : nullptr;
}

TZC_TREE_NODE* firstChild(const TZC_TREE_NODE* node) {
    return nodeOfSibling(node->children.head);
}

TZC_TREE_NODE* nextSibling(const TZC_TREE_NODE* node) {
    return nodeOfSibling(node->siblingLink.links.next);
}

// The next node of the subtree, each before its children; null at the end.
TZC_TREE_NODE* nextInPreOrder(const TZC_TREE_NODE* subRoot, const TZC_TREE_NODE* node) {
    if (TZC_TREE_NODE* child = firstChild(node)) return child;
    // Climbing stops at subRoot before its sibling is asked for, or the walk would run on into the
    // neighbouring subtrees. With A and B below R and C below A, the node after C is B in a walk
    // from R, but null in one from A.
    for (; node != subRoot; node = node->parent) {
        if (TZC_TREE_NODE* sibling = nextSibling(node)) return sibling;
    }
    return nullptr;
}

template <class Visit>
void forSubTree(TZC_TREE_NODE* subRoot, Visit visit) {
    // The next node is looked up after the visit, so a visitor may change ids, depths and the
    // other lists, but not the child, sibling and parent links. A null subRoot visits nothing.
    for (TZC_TREE_NODE* node = subRoot; node; node = nextInPreOrder(subRoot, node)) visit(node);
}

bool isLeaf(const TZC_TREE_NODE* node) {
    return tzcUNILST_IsEmpty(&node->children);
}

void linkChild(TZC_TREE* tree, TZC_TREE_NODE* parent, TZC_TREE_NODE* node) {
    // Must come before the append: afterwards the parent has a child and would stay among the
    // leaves.
    if (isLeaf(parent)) tzcSRARR_RemoveElementByKey(&tree->leaves, &parent);
    tzcUNILST_Append(&parent->children, &node->siblingLink.links);
    node->parent = parent;
}

void unlinkChild(TZC_TREE* tree, TZC_TREE_NODE* node) {
    TZC_TREE_NODE* parent = node->parent;
    if (!parent) return;
    tzcUNILST_Remove(&parent->children, &node->siblingLink.links);
    // Cannot fail: AddSubTree has made room for every node.
    if (isLeaf(parent)) (void)tzc::append(tree->leaves, parent);
    node->parent = nullptr;
}

}  // namespace

TZC_ERR tzcTREE_Initialize(TZC_TREE* tree, TZC_MM* mm, uint32_t leafCapacity) {
    *tree = {.mm = mm};
    return tzcSRARR_Initialize(&tree->leaves, mm, leafCapacity, sizeof(TZC_TREE_NODE*),
                               tzcTREE_CompareNodePtr);
}

TZC_TREE* tzcTREE_Create(TZC_MM* mm, uint32_t leafCapacity) {
    auto* tree = tzc::alloc<TZC_TREE>(mm);
    if (!tree || tzcTREE_Initialize(tree, mm, leafCapacity) == TZC_OK) return tree;
    tzcMM_Free(mm, tree);
    return nullptr;
}

void tzcTREE_Finalize(TZC_TREE* tree) {
    // Skips an array that was never made or is already released. The memory manager outlives the
    // reset because tzcTREE_Destroy still needs it.
    if (tree->leaves.data) tzcSRARR_Finalize(&tree->leaves);
    *tree = {.mm = tree->mm};
}

void tzcTREE_Destroy(TZC_TREE* tree) {
    if (!tree) return;
    tzcTREE_Finalize(tree);
    tzcMM_Free(tree->mm, tree);
}

// The sibling link now holds the node's own address, so a node must not be copied elsewhere in
// memory after this.
void tzcTREE_InitializeNode(TZC_TREE_NODE* node) {
    *node = {.id = kNoTreeNode, .depth = kNoTreeNode};
    tzcULDNODE_Initialize(&node->siblingLink, node);
}

void tzcTREE_FinalizeNode(TZC_TREE_NODE* node) {
    tzcTREE_InitializeNode(node);
}

void tzcTREE_InitializeNodeWithUserData(TZC_TREE_DATA_NODE* node, void* userData) {
    tzcTREE_InitializeNode(&node->node);
    node->userData = userData;
}

TZC_ERR tzcTREE_AddSubTree(TZC_TREE* tree, TZC_TREE_NODE* parent, TZC_TREE_NODE* node) {
    // Counts as if every node could be a leaf, the most the array can need. Five nodes in the tree
    // and three new ones reserve eight places, enough for later moves and removals too.
    uint32_t nodeCount = tzcTREE_GetNodeCount(tree);
    forSubTree(node, [&](TZC_TREE_NODE*) { ++nodeCount; });
    TZC_TRY(tzc::reserve(tree->leaves, nodeCount));

    if (parent) {
        linkChild(tree, parent, node);
    } else {
        tree->root = node;
        node->parent = nullptr;
    }
    // Parents are visited before their children, so a parent's depth is already right when a child
    // reads it. Below a parent of depth 2 the node gets 3 and its children 4.
    forSubTree(node, [tree](TZC_TREE_NODE* added) {
        tzcBILST_Append(&tree->nodes, &added->link);
        added->id = tree->nextNodeId++;
        added->depth = added->parent ? added->parent->depth + 1 : 0;
        if (isLeaf(added)) (void)tzc::append(tree->leaves, added);
    });
    return TZC_OK;
}

void tzcTREE_RemoveSubTree(TZC_TREE* tree, TZC_TREE_NODE* node) {
    if (node->id == kNoTreeNode) return;
    unlinkChild(tree, node);
    // Kept apart because the first visit sets the node's own depth to 0. Depths 3, 4 and 5 become
    // 0, 1 and 2.
    const uint32_t depth = node->depth;
    forSubTree(node, [=](TZC_TREE_NODE* removed) {
        if (isLeaf(removed)) tzcSRARR_RemoveElementByKey(&tree->leaves, &removed);
        tzcBILST_Remove(&tree->nodes, &removed->link);
        removed->id = kNoTreeNode;
        removed->depth -= depth;
    });
    if (tzcBILST_IsEmpty(&tree->nodes)) {
        tree->nextNodeId = 0;
        tree->root = nullptr;
    }
}

void tzcTREE_MoveSubTree(TZC_TREE* tree, TZC_TREE_NODE* newParent, TZC_TREE_NODE* node) {
    // The last test also covers newParent being the node itself. Linking a node below itself would
    // cut the subtree off in a ring.
    if (node->id == kNoTreeNode || newParent->id == kNoTreeNode || node == tree->root ||
        node->parent == newParent || tzcTREE_IsInSubTree(node, newParent)) {
        return;
    }
    unlinkChild(tree, node);
    linkChild(tree, newParent, node);
    // Ids and the list of all nodes stay as they were; a move changes just the depths.
    forSubTree(node, [](TZC_TREE_NODE* moved) { moved->depth = moved->parent->depth + 1; });
}

TZC_ERR tzcTREE_GraftTree(TZC_TREE* tree, TZC_TREE* otherTree, TZC_TREE_NODE* parent) {
    TZC_TREE_NODE* root = otherTree->root;
    if (!root) return TZC_OK;
    // A node has one set of links, so it must leave its tree before it joins another. This empties
    // the other tree, so a return after failure numbers the nodes anew from 0 in pre-order.
    tzcTREE_RemoveSubTree(otherTree, root);
    const TZC_ERR err = tzcTREE_AddSubTree(tree, parent, root);
    // The other tree still has the room.
    if (err != TZC_OK) (void)tzcTREE_AddSubTree(otherTree, /*parent=*/nullptr, root);
    return err;
}

uint32_t tzcTREE_IsInSubTree(const TZC_TREE_NODE* subRoot, const TZC_TREE_NODE* node) {
    while (node && node != subRoot) node = node->parent;
    return node != nullptr;
}

TZC_TREE_NODE* tzcTREE_FindCommonAncestor(TZC_TREE*, TZC_TREE_NODE* a, TZC_TREE_NODE* b) {
    if (tzcTREE_IsInSubTree(a, b) || tzcTREE_IsInSubTree(b, a)) return nullptr;
    while (a != b) {
        // Raises the deeper node, or b on a tie, until both meet. From depths 3 and 1, a climbs to
        // 1, then b to 0, then a to 0.
        TZC_TREE_NODE*& lower = a->depth > b->depth ? a : b;
        lower = lower->parent;
        if (!lower) return nullptr;
    }
    return a;
}

uint32_t tzcTREE_PreOrderTraversal(TZC_TREE* tree, TZC_TREE_NODE** out) {
    TZC_TREE_NODE** end = out;
    forSubTree(tree->root, [&](TZC_TREE_NODE* node) { *end++ = node; });
    return static_cast<uint32_t>(end - out);
}

uint32_t tzcTREE_PostOrderTraversal(TZC_TREE* tree, TZC_TREE_NODE** out) {
    const auto append = [](TZC_TREE*, TZC_TREE_NODE* node, void* end) -> uint32_t {
        *(*static_cast<TZC_TREE_NODE***>(end))++ = node;
        return 0;
    };
    // The callback gets the address of this pointer and advances it, so the distance from out is
    // the number of nodes written.
    TZC_TREE_NODE** end = out;
    tzcTREE_TraverseWithCallbacks(tree, /*pre=*/nullptr, append, /*childFilter=*/nullptr,
                                  /*afterChild=*/nullptr, &end);
    return static_cast<uint32_t>(end - out);
}

uint32_t tzcTREE_TraverseWithCallbacks(TZC_TREE* tree, TZC_TREE_CALLBACK* pre,
                                       TZC_TREE_CALLBACK* post, TZC_TREE_CALLBACK* childFilter,
                                       TZC_TREE_CALLBACK* afterChild, void* userData) {
    const auto call = [=](TZC_TREE_CALLBACK* callback, TZC_TREE_NODE* node) {
        return callback ? callback(tree, node, userData) : 0;
    };
    TZC_TREE_NODE* node = tree->root;
    if (!node) return 0;
    if (const uint32_t result = call(pre, node)) return result;
    TZC_TREE_NODE* child = firstChild(node);
    for (;;) {
        while (child) {
            if (call(childFilter, child)) {
                child = nextSibling(child);
            } else if (call(pre, child)) {
                call(afterChild, child);
                child = nextSibling(child);
            } else {
                node = child;
                child = firstChild(node);
            }
        }
        // Reached when no child of the node is left, so its post runs after those of its children.
        // With A and B below R, the order is pre R, pre A, post A, pre B, post B, post R.
        const uint32_t result = call(post, node);
        if (node == tree->root) return result;
        call(afterChild, node);
        // Links are read after the callbacks, so these must leave them in place. With no sibling
        // left, the next round calls post for the parent.
        child = nextSibling(node);
        node = node->parent;
    }
}

// Returns 1 for equal pointers and 0 otherwise, not an ordering.
uint32_t tzcTREE_CompareNodePtr(const void* key, const void* element) {
    return *static_cast<TZC_TREE_NODE* const*>(key) == *static_cast<TZC_TREE_NODE* const*>(element);
}
