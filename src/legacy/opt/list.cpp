// The list of pointers.
#include "legacy/opt/list.h"

#include "legacy/shader/memory.h"

const ztLIST_CALLBACKS tzc::sl::kPlatformListCallbacks = {
    [](size_t size, void** block) { return ztoOS_Allocate(nullptr, size, block); },
    [](void* block) { return ztoOS_Free(nullptr, block); },
};

void ztLIST_Initialize(ztLIST* list, const ztLIST_CALLBACKS* callbacks) {
    *list = {.callbacks = callbacks};
}

ztSTATUS ztLIST_AddNode(ztLIST* list, void* data) {
    if (!list) return ztSTATUS_FAILED;
    void* block;
    TZC_TRY(list->callbacks->allocate(sizeof(ztLIST_NODE), &block));
    ztLIST_NODE* node = static_cast<ztLIST_NODE*>(block);
    *node = {nullptr, data};
    (list->tail ? list->tail->next : list->head) = node;
    list->tail = node;
    ++list->count;
    return ztSTATUS_OK;
}

ztSTATUS ztLIST_RemoveNode(ztLIST* list, ztLIST_NODE* node) {
    if (!list || !node) return ztSTATUS_FAILED;
    ztLIST_NODE* before = nullptr;
    for (ztLIST_NODE* at = list->head; at != node; before = at, at = at->next)
        if (!at) return ztSTATUS_FAILED;
    (before ? before->next : list->head) = node->next;
    if (list->tail == node) list->tail = before;
    --list->count;
    return list->callbacks->free(node);
}

ztLIST_NODE* ztLIST_FindNode(const ztLIST* list, const void* key,
                             uint32_t (*compare)(const void* data, const void* key)) {
    ztLIST_NODE* node = list->head;
    while (node && !compare(node->data, key)) node = node->next;
    return node;
}

ztSTATUS ztLIST_Clear(ztLIST* list, uint32_t freesData) {
    while (list->head) {
        if (freesData) TZC_TRY(list->callbacks->free(list->head->data));
        TZC_TRY(ztLIST_RemoveNode(list, list->head));
    }
    return ztSTATUS_OK;
}
