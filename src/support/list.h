// Doubly and singly linked lists. A list never allocates: its nodes are parts of the records, or
// data nodes that the caller supplies.
//
// Removing a node leaves the node's own links as they were, so a walk may remove the record it
// stands on. A walk that frees the record must fetch the next one first.
#pragma once

#include <cstddef>
#include <iterator>
#include <type_traits>

#include "tzc/list.h"

struct TZC_BL_ITERATOR {
    TZC_BI_LIST* list;
    TZC_BI_LIST_NODE* current;
};

struct TZC_UL_ITERATOR {
    TZC_UNI_LIST* list;
    TZC_UNI_LIST_NODE* current;
};

namespace tzc {
inline constexpr uint32_t kListCircular = 1;  // bit 0 of the count word
inline constexpr uint32_t kListOneNode = 2;   // what one node adds to the count word
}  // namespace tzc

extern "C" {

// ---- user data slots

inline void* tzcUDATA_Get(void* const* slot) {
    return *slot;
}
inline void** tzcUDATA_Set(void** slot, void* value) {
    *slot = value;
    return slot;
}

// ---- doubly linked nodes

inline void tzcBLNODE_Initialize(TZC_BI_LIST_NODE* node) {
    node->prev = node->next = nullptr;
}
inline void tzcBLNODE_Finalize(TZC_BI_LIST_NODE*) {}
inline TZC_BI_LIST_NODE* tzcBLNODE_GetPrev(const TZC_BI_LIST_NODE* node) {
    return node->prev;
}
inline TZC_BI_LIST_NODE* tzcBLNODE_GetNext(const TZC_BI_LIST_NODE* node) {
    return node->next;
}

inline void tzcBLNODE_InsertAfter(TZC_BI_LIST_NODE* node, TZC_BI_LIST_NODE* newNode) {
    newNode->prev = node;
    newNode->next = node->next;
    if (node->next) node->next->prev = newNode;
    node->next = newNode;
}

inline void tzcBLNODE_InsertBefore(TZC_BI_LIST_NODE* node, TZC_BI_LIST_NODE* newNode) {
    newNode->prev = node->prev;
    newNode->next = node;
    if (node->prev) node->prev->next = newNode;
    node->prev = newNode;
}

inline void tzcBLDNODE_Initialize(TZC_BI_LIST_DATA_NODE* node, void* userData) {
    tzcBLNODE_Initialize(&node->links);
    node->userData = userData;
}
inline void tzcBLDNODE_Finalize(TZC_BI_LIST_DATA_NODE*) {}
inline TZC_BI_LIST_DATA_NODE* tzcBLDNODE_GetPrev(const TZC_BI_LIST_DATA_NODE* node) {
    return reinterpret_cast<TZC_BI_LIST_DATA_NODE*>(node->links.prev);
}
inline TZC_BI_LIST_DATA_NODE* tzcBLDNODE_GetNext(const TZC_BI_LIST_DATA_NODE* node) {
    return reinterpret_cast<TZC_BI_LIST_DATA_NODE*>(node->links.next);
}
inline void* tzcBLDNODE_GetUserData(const TZC_BI_LIST_DATA_NODE* node) {
    return node->userData;
}
inline void tzcBLDNODE_InsertAfter(TZC_BI_LIST_DATA_NODE* node, TZC_BI_LIST_DATA_NODE* newNode) {
    tzcBLNODE_InsertAfter(&node->links, &newNode->links);
}
inline void tzcBLDNODE_InsertBefore(TZC_BI_LIST_DATA_NODE* node, TZC_BI_LIST_DATA_NODE* newNode) {
    tzcBLNODE_InsertBefore(&node->links, &newNode->links);
}

// ---- doubly linked lists

inline TZC_BI_LIST_NODE* tzcBILST_GetHead(const TZC_BI_LIST* list) {
    return list->head;
}
inline TZC_BI_LIST_NODE* tzcBILST_GetTail(const TZC_BI_LIST* list) {
    return list->tail;
}
inline uint32_t tzcBILST_GetNodeCount(const TZC_BI_LIST* list) {
    return list->countWord >> 1;
}
inline bool tzcBILST_IsEmpty(const TZC_BI_LIST* list) {
    return list->countWord < tzc::kListOneNode;
}

inline void tzcBILST_Initialize(TZC_BI_LIST* list, uint32_t circular) {
    *list = {nullptr, nullptr, circular & tzc::kListCircular};
}
// Forgets the nodes and keeps the circular flag.
inline void tzcBILST_Initialize0(TZC_BI_LIST* list) {
    tzcBILST_Initialize(list, list->countWord);
}
inline void tzcBILST_Finalize(TZC_BI_LIST* list) {
    *list = {};
}

inline void tzcBILST_MakeCircular(TZC_BI_LIST* list) {
    if (!list->head) return;
    list->tail->next = list->head;
    list->head->prev = list->tail;
}

inline void tzcBILST_Append(TZC_BI_LIST* list, TZC_BI_LIST_NODE* node) {
    node->prev = list->tail;
    node->next = nullptr;
    if (list->tail)
        list->tail->next = node;
    else
        list->head = node;
    list->tail = node;
    list->countWord += tzc::kListOneNode;
    if (list->countWord & tzc::kListCircular) tzcBILST_MakeCircular(list);
}

inline void tzcBILST_Prepend(TZC_BI_LIST* list, TZC_BI_LIST_NODE* node) {
    node->prev = nullptr;
    node->next = list->head;
    if (list->head)
        list->head->prev = node;
    else
        list->tail = node;
    list->head = node;
    list->countWord += tzc::kListOneNode;
    if (list->countWord & tzc::kListCircular) tzcBILST_MakeCircular(list);
}

inline void tzcBILST_InsertAfter(TZC_BI_LIST* list, TZC_BI_LIST_NODE* node,
                                 TZC_BI_LIST_NODE* newNode) {
    tzcBLNODE_InsertAfter(node, newNode);
    if (list->tail == node) list->tail = newNode;
    list->countWord += tzc::kListOneNode;
    if (list->countWord & tzc::kListCircular) tzcBILST_MakeCircular(list);
}

inline void tzcBILST_InsertBefore(TZC_BI_LIST* list, TZC_BI_LIST_NODE* node,
                                  TZC_BI_LIST_NODE* newNode) {
    tzcBLNODE_InsertBefore(node, newNode);
    if (list->head == node) list->head = newNode;
    list->countWord += tzc::kListOneNode;
    if (list->countWord & tzc::kListCircular) tzcBILST_MakeCircular(list);
}

inline void tzcBILST_Remove(TZC_BI_LIST* list, TZC_BI_LIST_NODE* node) {
    list->countWord -= tzc::kListOneNode;
    if (tzcBILST_IsEmpty(list)) {
        list->head = list->tail = nullptr;
        return;
    }
    if (node->prev) node->prev->next = node->next;
    if (node->next) node->next->prev = node->prev;
    if (list->head == node) list->head = node->next;
    if (list->tail == node) list->tail = node->prev;
}

inline TZC_BI_LIST_NODE* tzcBILST_RemoveHead(TZC_BI_LIST* list) {
    TZC_BI_LIST_NODE* head = list->head;
    if (head) tzcBILST_Remove(list, head);
    return head;
}

inline TZC_BI_LIST_NODE* tzcBILST_RemoveTail(TZC_BI_LIST* list) {
    TZC_BI_LIST_NODE* tail = list->tail;
    if (tail) tzcBILST_Remove(list, tail);
    return tail;
}

inline void tzcBLIterator_Init(TZC_BL_ITERATOR* it, TZC_BI_LIST* list) {
    *it = {list, nullptr};
}
inline TZC_BI_LIST_NODE* tzcBLIterator_First(TZC_BL_ITERATOR* it) {
    return it->current = it->list->head;
}
inline TZC_BI_LIST_NODE* tzcBLIterator_Next(TZC_BL_ITERATOR* it) {
    return it->current = it->current ? it->current->next : nullptr;
}
inline TZC_BI_LIST_NODE* tzcBLIterator_Prev(TZC_BL_ITERATOR* it) {
    return it->current = it->current ? it->current->prev : nullptr;
}
// Does not move the iterator.
inline TZC_BI_LIST_NODE* tzcBLIterator_Last(const TZC_BL_ITERATOR* it) {
    return it->list->tail;
}

// ---- singly linked nodes

inline void tzcULNODE_Initialize(TZC_UNI_LIST_NODE* node) {
    node->next = nullptr;
}
inline void tzcULNODE_Finalize(TZC_UNI_LIST_NODE*) {}
inline TZC_UNI_LIST_NODE* tzcULNODE_GetNext(const TZC_UNI_LIST_NODE* node) {
    return node->next;
}
inline void tzcULNODE_InsertAfter(TZC_UNI_LIST_NODE* node, TZC_UNI_LIST_NODE* newNode) {
    newNode->next = node->next;
    node->next = newNode;
}

inline void tzcULDNODE_Initialize(TZC_UNI_LIST_DATA_NODE* node, void* userData) {
    tzcULNODE_Initialize(&node->links);
    node->userData = userData;
}
inline void tzcULDNODE_Finalize(TZC_UNI_LIST_DATA_NODE*) {}
inline TZC_UNI_LIST_DATA_NODE* tzcULDNODE_GetNext(const TZC_UNI_LIST_DATA_NODE* node) {
    return reinterpret_cast<TZC_UNI_LIST_DATA_NODE*>(node->links.next);
}
// Null gives null, so that one can ask the head of an empty list.
inline void* tzcULDNODE_GetUserData(const TZC_UNI_LIST_DATA_NODE* node) {
    return node ? node->userData : nullptr;
}
inline void tzcULDNODE_InsertAfter(TZC_UNI_LIST_DATA_NODE* node, TZC_UNI_LIST_DATA_NODE* newNode) {
    tzcULNODE_InsertAfter(&node->links, &newNode->links);
}

// ---- singly linked lists

inline TZC_UNI_LIST_NODE* tzcUNILST_GetHead(const TZC_UNI_LIST* list) {
    return list->head;
}
inline TZC_UNI_LIST_NODE* tzcUNILST_GetTail(const TZC_UNI_LIST* list) {
    return list->tail;
}
inline uint32_t tzcUNILST_GetNodeCount(const TZC_UNI_LIST* list) {
    return list->countWord >> 1;
}
inline bool tzcUNILST_IsEmpty(const TZC_UNI_LIST* list) {
    return list->countWord < tzc::kListOneNode;
}

inline void tzcUNILST_Initialize(TZC_UNI_LIST* list, uint32_t circular) {
    *list = {nullptr, nullptr, circular & tzc::kListCircular};
}
inline void tzcUNILST_Initialize0(TZC_UNI_LIST* list) {
    tzcUNILST_Initialize(list, list->countWord);
}
inline void tzcUNILST_Finalize(TZC_UNI_LIST* list) {
    *list = {};
}

void tzcUNILST_Append(TZC_UNI_LIST* list, TZC_UNI_LIST_NODE* node);
void tzcUNILST_Prepend(TZC_UNI_LIST* list, TZC_UNI_LIST_NODE* node);
void tzcUNILST_InsertAfter(TZC_UNI_LIST* list, TZC_UNI_LIST_NODE* node, TZC_UNI_LIST_NODE* newNode);
// Searches the predecessor from the head; a node that is not in the list changes nothing.
void tzcUNILST_Remove(TZC_UNI_LIST* list, TZC_UNI_LIST_NODE* node);
TZC_UNI_LIST_NODE* tzcUNILST_RemoveHead(TZC_UNI_LIST* list);
TZC_UNI_LIST_NODE* tzcUNILST_RemoveTail(TZC_UNI_LIST* list);

inline void tzcULIterator_Init(TZC_UL_ITERATOR* it, TZC_UNI_LIST* list) {
    *it = {list, nullptr};
}
inline TZC_UNI_LIST_NODE* tzcULIterator_First(TZC_UL_ITERATOR* it) {
    return it->current = it->list->head;
}
inline TZC_UNI_LIST_NODE* tzcULIterator_Next(TZC_UL_ITERATOR* it) {
    return it->current = it->current ? it->current->next : nullptr;
}
inline TZC_UNI_LIST_NODE* tzcULIterator_Last(const TZC_UL_ITERATOR* it) {
    return it->list->tail;
}

}  // extern "C"

// ---- typed views

namespace tzc {

// A list as a range of `Record*`. The next link is read only when the loop moves on: the body may
// remove its record from the list, or insert after it, but not free it. Over a circular list the
// loop must end itself.
template <class Record, class Node, bool kHeldByDataNode>
class ListRange {
  public:
    class Iterator {
      public:
        using difference_type = std::ptrdiff_t;
        using value_type = Record*;

        Iterator() = default;
        explicit Iterator(Node* node) : node_(node) {}
        Record* operator*() const {
            if constexpr (kHeldByDataNode)
                return static_cast<Record*>(reinterpret_cast<DataNode*>(node_)->userData);
            else
                return reinterpret_cast<Record*>(node_);
        }
        Iterator& operator++() {
            node_ = node_->next;
            return *this;
        }
        Iterator operator++(int) {
            Iterator old = *this;
            ++*this;
            return old;
        }
        bool operator==(const Iterator&) const = default;

      private:
        using DataNode = std::conditional_t<std::is_same_v<Node, TZC_BI_LIST_NODE>,
                                            TZC_BI_LIST_DATA_NODE, TZC_UNI_LIST_DATA_NODE>;
        Node* node_ = nullptr;
    };

    explicit ListRange(Node* head) : head_(head) {}
    Iterator begin() const { return Iterator(head_); }
    Iterator end() const { return Iterator(); }

  private:
    Node* head_;
};

// Records that begin with the node's links: for (NUR_Inst* inst : listOf<NUR_Inst>(list)).
template <class Record>
inline auto listOf(const TZC_BI_LIST& list) {
    return ListRange<Record, TZC_BI_LIST_NODE, false>(list.head);
}
template <class Record>
inline auto listOf(const TZC_UNI_LIST& list) {
    return ListRange<Record, TZC_UNI_LIST_NODE, false>(list.head);
}

// Records that data nodes point at.
template <class Record>
inline auto dataListOf(const TZC_BI_LIST& list) {
    return ListRange<Record, TZC_BI_LIST_NODE, true>(list.head);
}
template <class Record>
inline auto dataListOf(const TZC_UNI_LIST& list) {
    return ListRange<Record, TZC_UNI_LIST_NODE, true>(list.head);
}

template <class Record>
inline Record* headOf(const TZC_BI_LIST& list) {
    return reinterpret_cast<Record*>(list.head);
}
template <class Record>
inline Record* tailOf(const TZC_BI_LIST& list) {
    return reinterpret_cast<Record*>(list.tail);
}

// A record that begins with a node's links, as that node.
template <class Record>
inline TZC_BI_LIST_NODE* biNode(Record* record) {
    return reinterpret_cast<TZC_BI_LIST_NODE*>(record);
}
template <class Record>
inline TZC_UNI_LIST_NODE* uniNode(Record* record) {
    return reinterpret_cast<TZC_UNI_LIST_NODE*>(record);
}

}  // namespace tzc
