// A singly linked list of pointers, whose nodes come from a pair of callbacks.
#pragma once

#include "tzc/base.h"

struct ztLIST_CALLBACKS {
    ztSTATUS (*allocate)(size_t size, void** block);
    ztSTATUS (*free)(void* block);
};

struct ztLIST_NODE {
    ztLIST_NODE* next;
    void* data;
};

struct ztLIST {
    ztLIST_NODE* head;
    ztLIST_NODE* tail;
    uint32_t count;
    const ztLIST_CALLBACKS* callbacks;
};

void ztLIST_Initialize(ztLIST* list, const ztLIST_CALLBACKS* callbacks);
// At the tail.
ztSTATUS ztLIST_AddNode(ztLIST* list, void* data);
ztSTATUS ztLIST_RemoveNode(ztLIST* list, ztLIST_NODE* node);
// The first for which `compare` is not 0, or null.
ztLIST_NODE* ztLIST_FindNode(const ztLIST* list, const void* key,
                             uint32_t (*compare)(const void* data, const void* key));
ztSTATUS ztLIST_Clear(ztLIST* list, uint32_t freesData);

namespace tzc::sl {

extern const ztLIST_CALLBACKS kPlatformListCallbacks;

}  // namespace tzc::sl
