#include "support/list.h"

namespace {

void countChanged(TZC_UNI_LIST* list, uint32_t countWord) {
    list->countWord = countWord;
    if (countWord & tzc::kListCircular && list->tail) list->tail->next = list->head;
}

}  // namespace

void tzcUNILST_Append(TZC_UNI_LIST* list, TZC_UNI_LIST_NODE* node) {
    node->next = nullptr;
    if (list->tail)
        list->tail->next = node;
    else
        list->head = node;
    list->tail = node;
    countChanged(list, list->countWord + tzc::kListOneNode);
}

void tzcUNILST_Prepend(TZC_UNI_LIST* list, TZC_UNI_LIST_NODE* node) {
    node->next = list->head;
    list->head = node;
    if (!list->tail) list->tail = node;
    countChanged(list, list->countWord + tzc::kListOneNode);
}

void tzcUNILST_InsertAfter(TZC_UNI_LIST* list, TZC_UNI_LIST_NODE* node,
                           TZC_UNI_LIST_NODE* newNode) {
    tzcULNODE_InsertAfter(node, newNode);
    if (list->tail == node) list->tail = newNode;
    countChanged(list, list->countWord + tzc::kListOneNode);
}

void tzcUNILST_Remove(TZC_UNI_LIST* list, TZC_UNI_LIST_NODE* node) {
    if (tzcUNILST_IsEmpty(list)) return;
    if (list->head == node) {
        list->head = list->tail == node ? nullptr : node->next;
        if (!list->head) list->tail = nullptr;
    } else {
        TZC_UNI_LIST_NODE* previous = list->head;
        while (previous != list->tail && previous->next != node) previous = previous->next;
        if (previous == list->tail) return;
        previous->next = node->next;
        if (list->tail == node) list->tail = previous;
    }
    countChanged(list, list->countWord - tzc::kListOneNode);
}

TZC_UNI_LIST_NODE* tzcUNILST_RemoveHead(TZC_UNI_LIST* list) {
    TZC_UNI_LIST_NODE* head = list->head;
    if (head) tzcUNILST_Remove(list, head);
    return head;
}

TZC_UNI_LIST_NODE* tzcUNILST_RemoveTail(TZC_UNI_LIST* list) {
    TZC_UNI_LIST_NODE* tail = list->tail;
    if (tail) tzcUNILST_Remove(list, tail);
    return tail;
}
