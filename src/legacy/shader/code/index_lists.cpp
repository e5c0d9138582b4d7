// The short lists in which a shader keeps two words for an instruction or a temp.
#include "legacy/shader/memory.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/views.h"
#include "support/destroyed.h"

using namespace tzc;

namespace {

// Searches, grows, edits and frees singly linked lists whose nodes pair an index with two data
// words. Both searches share one walk that stops at the first node for which a predicate holds,
// and differ only in that predicate. Inserting asks the search by index first and puts a new node
// at the head. The last function reads a word back from one such list of the shader.
template <class Predicate>
uint32_t findNode(ztINDEX_LIST* list, ztINDEX_LIST** out, Predicate holds) {
    while (list && !holds(list)) list = list->next;
    // On a miss `out` keeps its old value, so callers must look at the result before they use the
    // node.
    if (list && out) *out = list;
    return list != nullptr;
}

}  // namespace

void tzc::sl::freeList(ztINDEX_LIST*& list) {
    for (ztINDEX_LIST* node : Chain(list)) release(node);
    list = nullptr;
}

uint32_t ztSHADER_FindList(const ztSHADER*, ztINDEX_LIST* list, uint32_t index,
                           ztINDEX_LIST** out) {
    return findNode(list, out, [&](const ztINDEX_LIST* node) { return node->index == index; });
}

uint32_t ztSHADER_FindListByData(const ztSHADER*, ztINDEX_LIST* list, uint32_t data0,
                                 uint32_t data1, ztINDEX_LIST** out) {
    return findNode(list, out, [&](const ztINDEX_LIST* node) {
        return node->data[0] == data0 && node->data[1] == data1;
    });
}

ztSTATUS ztSHADER_InsertList(ztSHADER* shader, ztINDEX_LIST** list, uint32_t index, uint32_t data0,
                             uint32_t data1) {
    TZC_TRY(checkAlive(shader));
    if (!list) return ztSTATUS_INVALID_ARGUMENT;
    // An index that is already listed keeps its data: 5 with {1, 2} and then 5 with {3, 4} leaves
    // {1, 2}, and still succeeds.
    if (ztSHADER_FindList(shader, *list, index, nullptr)) return ztSTATUS_OK;
    ztINDEX_LIST* node;
    TZC_TRY(sl::allocate(1, &node));
    *node = {*list, index, {data0, data1}};
    *list = node;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_UpdateList(ztSHADER* shader, ztINDEX_LIST* list, uint32_t index,
                             uint32_t newIndex) {
    ztINDEX_LIST* node;
    if (ztSHADER_FindList(shader, list, index, &node)) node->index = newIndex;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_DeleteList(ztSHADER*, ztINDEX_LIST** list, uint32_t index) {
    if (!list) return ztSTATUS_INVALID_ARGUMENT;
    while (*list && (*list)->index != index) list = &(*list)->next;
    // `*list` is now the link that leads to the node, the caller's head or some `next`, so the
    // first node needs no case of its own.
    if (ztINDEX_LIST* node = *list) {
        *list = node->next;
        sl::release(node);
    }
    return ztSTATUS_OK;
}

int32_t ztSHADER_GetLtcCodeUniformIndex(const ztSHADER* shader, uint32_t expression) {
    if (failed(checkAlive(shader))) return -1;
    ztINDEX_LIST* node;
    if (!ztSHADER_FindList(shader, shader->ltcCodeUniformIndex, expression, &node)) return -1;
    return static_cast<int32_t>(node->data[0]);
}
