// Singly linked lists: of pointers and of pairs, whose nodes come from two callbacks, and of codes,
// whose nodes come from the pool of an optimiser. Each kind has all operations that one expects of
// it, though the library itself needs no pairs, and only some operations of the others.
#pragma once

#include "tzc/base.h"

struct ztOPTIMIZER;
struct ztOPT_CODE;

// ---------------------------------------------------------------- pointers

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
// Adds at the tail.
ztSTATUS ztLIST_AddNode(ztLIST* list, void* data);
ztSTATUS ztLIST_RemoveNode(ztLIST* list, ztLIST_NODE* node);
// The first for which `compare` is not 0, or null.
ztLIST_NODE* ztLIST_FindNode(const ztLIST* list, const void* key,
                             uint32_t (*compare)(const void* data, const void* key));
ztSTATUS ztLIST_Clear(ztLIST* list, uint32_t freesData);

// These compare for ztLIST_FindNode. The data and the key of the last two are no pointers, but each
// a tempKey.
uint32_t ztOpt_ComparePointer(const void* data, const void* key);
uint32_t ztOpt_CompareTempIndex(const void* data, const void* key);
// The same temp, with at least the components of the key.
uint32_t ztOpt_CompareTempComponents(const void* data, const void* key);
// Takes the code out of a list for load-time constants (LTC); does nothing when it is not there.
ztSTATUS ztOpt_RemoveCodeFromLTCList(ztLIST* list, const ztOPT_CODE* code);

namespace tzc::sl {

extern const ztLIST_CALLBACKS kPlatformListCallbacks;

// Some components of a temp in one word, as the traces show them.
constexpr uint32_t tempKey(uint16_t temp, uint32_t components) {
    return temp | components << 16;
}

}  // namespace tzc::sl

// ---------------------------------------------------------------- pairs

struct ztOPT_KEY_VALUE {
    uint32_t key;
    uint32_t value;
    ztOPT_KEY_VALUE* next;
};

// Adds at the front, where the pair hides an older one with that key.
ztSTATUS ztOpt_AddKeyValue(ztOPT_KEY_VALUE** head, uint32_t key, uint32_t value,
                           const ztLIST_CALLBACKS* callbacks);
// -1 when there is none.
int32_t ztOpt_FindKeyValue(const ztOPT_KEY_VALUE* head, uint32_t key);
ztSTATUS ztOpt_FreeKeyValueList(ztOPT_KEY_VALUE* head, const ztLIST_CALLBACKS* callbacks);

// ---------------------------------------------------------------- codes

// What an entry stands for.
enum ztOPT_SPECIAL : int32_t {
    ztOPT_IS_CODE = 0,
    ztOPT_INPUT = -1,
    ztOPT_OUTPUT = -2,  // or a side effect
    ztOPT_GLOBAL = -3,
    ztOPT_UNDEFINED = -4,
};

struct ztOPTIMIZER_LIST_NODE {
    ztOPTIMIZER_LIST_NODE* next;
    ztOPT_SPECIAL index;
    const ztOPT_CODE* code;
};

// A set: the special entries come first, and then the codes by their ids, each once.
struct ztOPT_LIST {
    ztOPTIMIZER_LIST_NODE* head;
};

inline constexpr ztSTATUS ztOPT_NOT_IN_LIST = static_cast<ztSTATUS>(2);

bool ztOpt_ListHasCode(ztOPT_LIST list, const ztOPT_CODE* code);
ztSTATUS ztOpt_AddCodeToList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, const ztOPT_CODE* code);
ztSTATUS ztOpt_AddIndexToList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, ztOPT_SPECIAL index);
// These two may give ztOPT_NOT_IN_LIST, which is an answer and no failure.
ztSTATUS ztOpt_DeleteCodeFromList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, const ztOPT_CODE* code);
ztSTATUS ztOpt_ReplaceCodeInList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, const ztOPT_CODE* old,
                                 const ztOPT_CODE* code);
void ztOpt_DeleteIndexFromList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, ztOPT_SPECIAL index);
// Both add all of `source`; merging takes its nodes, and leaves it empty.
ztSTATUS ztOpt_CopyList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, ztOPT_LIST source);
void ztOpt_MergeList(ztOPTIMIZER* optimizer, ztOPT_LIST* list, ztOPT_LIST* source);
void ztOpt_FreeList(ztOPTIMIZER* optimizer, ztOPT_LIST* list);
// Frees a list of the definitions that `user` reads, and takes it out of their users.
void ztOpt_DestroyDependencies(ztOPTIMIZER* optimizer, ztOPT_LIST* list, const ztOPT_CODE* user);
