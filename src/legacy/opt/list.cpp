// The operations of three kinds of lists: of pointers, of pairs of a key and a value, and of codes.
// The last are sets, in the order of the codes' ids, which only dumps fill and show. The packing of
// varyings uses the first.
#include "legacy/opt/list.h"

#include "legacy/opt/optimizer.h"

using namespace tzc;

namespace {

using Node = ztOPTIMIZER_LIST_NODE;

// Entries are sorted by the code's id. Entries that stand for no code have negative numbers, and
// come first.
int64_t rankOf(const Node& node) {
    return node.code ? int64_t{node.code->id} : int64_t{node.index};
}

// Moves `link` on to where the entry belongs, and tells whether it is there.
bool seek(Node**& link, const Node& entry) {
    while (*link && rankOf(**link) < rankOf(entry)) link = &(*link)->next;
    return *link && rankOf(**link) == rankOf(entry);
}

// Adds the entry where it belongs, unless it is there.
ztSTATUS insert(ztOPTIMIZER* optimizer, Node** link, Node entry) {
    if (seek(link, entry)) return ztSTATUS_OK;
    void* memory;
    TZC_TRY(ztfMEM_FSMemPoolGetANode(optimizer->listPool, &memory));
    entry.next = *link;
    *link = &(*static_cast<Node*>(memory) = entry);
    return ztSTATUS_OK;
}

void ztOpt_FreeListNode(ztOPTIMIZER* optimizer, Node** link) {
    (void)ztfMEM_FSMemPoolFreeANode(optimizer->listPool, std::exchange(*link, (*link)->next));
}

bool erase(ztOPTIMIZER* optimizer, Node** link, const Node& entry) {
    if (!seek(link, entry)) return false;
    ztOpt_FreeListNode(optimizer, link);
    return true;
}

uintptr_t wordOf(const void* key) {
    return reinterpret_cast<uintptr_t>(key);
}

}  // namespace

// ---------------------------------------------------------------- pointers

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

uint32_t ztOpt_ComparePointer(const void* data, const void* key) {
    return data == key;
}

// In these two the pointers are numbers themselves: a temp in the low 16 bits, and above it a mask
// of components.
uint32_t ztOpt_CompareTempIndex(const void* data, const void* key) {
    return static_cast<uint16_t>(wordOf(data)) == static_cast<uint16_t>(wordOf(key));
}

uint32_t ztOpt_CompareTempComponents(const void* data, const void* key) {
    return ztOpt_CompareTempIndex(data, key) && !(wordOf(key) & ~wordOf(data));
}

// Takes the code out of a list of load-time constants, if it is there.
ztSTATUS ztOpt_RemoveCodeFromLTCList(ztLIST* list, const ztOPT_CODE* code) {
    ztLIST_NODE* node = ztLIST_FindNode(list, code, ztOpt_ComparePointer);
    return node ? ztLIST_RemoveNode(list, node) : ztSTATUS_OK;
}

// ---------------------------------------------------------------- pairs

ztSTATUS ztOpt_AddKeyValue(ztOPT_KEY_VALUE** head, uint32_t key, uint32_t value,
                           const ztLIST_CALLBACKS* callbacks) {
    void* block;
    TZC_TRY(callbacks->allocate(sizeof(ztOPT_KEY_VALUE), &block));
    *head = &(*static_cast<ztOPT_KEY_VALUE*>(block) = {key, value, *head});
    return ztSTATUS_OK;
}

int32_t ztOpt_FindKeyValue(const ztOPT_KEY_VALUE* head, uint32_t key) {
    for (const ztOPT_KEY_VALUE* pair : Chain(head))
        if (pair->key == key) return pair->value;
    return -1;
}

ztSTATUS ztOpt_FreeKeyValueList(ztOPT_KEY_VALUE* head, const ztLIST_CALLBACKS* callbacks) {
    while (head) TZC_TRY(callbacks->free(std::exchange(head, head->next)));
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- codes

bool ztOpt_ListHasCode(ztOPT_LIST list, const ztOPT_CODE* code) {
    Node** link = &list.head;
    return seek(link, {.code = code});
}

ztSTATUS ztOpt_AddCodeToList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, const ztOPT_CODE* code) {
    return insert(optimizer, &list->head, {.code = code});
}

ztSTATUS ztOpt_AddIndexToList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, ztOPT_SPECIAL index) {
    return insert(optimizer, &list->head, {.index = index});
}

ztSTATUS ztOpt_DeleteCodeFromList(ztOPTIMIZER* optimizer, ztOPT_LIST* list,
                                  const ztOPT_CODE* code) {
    return erase(optimizer, &list->head, {.code = code}) ? ztSTATUS_OK : ztOPT_NOT_IN_LIST;
}

ztSTATUS ztOpt_ReplaceCodeInList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, const ztOPT_CODE* old,
                                 const ztOPT_CODE* code) {
    if (!ztOpt_ListHasCode(*list, old)) return ztOPT_NOT_IN_LIST;
    if (old == code) return ztSTATUS_OK;
    TZC_TRY(ztOpt_AddCodeToList(optimizer, list, code));
    return ztOpt_DeleteCodeFromList(optimizer, list, old);
}

void ztOpt_DeleteIndexFromList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, ztOPT_SPECIAL index) {
    erase(optimizer, &list->head, {.index = index});
}

// The list keeps what it has.
ztSTATUS ztOpt_CopyList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, ztOPT_LIST source) {
    for (const Node* node : Chain(source.head)) TZC_TRY(insert(optimizer, &list->head, *node));
    return ztSTATUS_OK;
}

void ztOpt_MergeList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, ztOPT_LIST* source) {
    for (Node** link = &list->head; source->head;) {
        if (seek(link, *source->head)) {
            ztOpt_FreeListNode(optimizer, &source->head);
        } else {
            Node* node = std::exchange(source->head, source->head->next);
            node->next = std::exchange(*link, node);
        }
    }
}

void ztOpt_FreeList(ztOPTIMIZER* optimizer, ztOPT_LIST* list) {
    while (list->head) ztOpt_FreeListNode(optimizer, &list->head);
}

// Frees a list of the codes whose results `user` reads, and takes it out of the users of these.
void ztOpt_DestroyDependencies(ztOPTIMIZER* optimizer, ztOPT_LIST* list, const ztOPT_CODE* user) {
    for (const Node* node : Chain(list->head))
        if (node->code)
            (void)ztOpt_DeleteCodeFromList(optimizer, &optimizer->lists[node->code->id].users,
                                           user);
    ztOpt_FreeList(optimizer, list);
}
