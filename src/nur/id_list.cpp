// Growable lists of ids and of plain values, and the lists that sort inputs and outputs by
// location.
#include <algorithm>
#include <cstring>

#include "support/memory.h"
#include "support/refuse.h"
#include "support/try.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// New space for `capacity` elements that begins with the old contents; null when it cannot be had,
// the old space then stays.
void* regrow(TZC_MM* mm, void* elements, uint64_t capacity, uint32_t elementSize) {
    // The product is formed in 64 bits, so it cannot wrap before the test. A size beyond 32 bits
    // gives null without touching the old space.
    const uint64_t size = capacity * elementSize;
    return size <= UINT32_MAX ? tzcMM_Realloc(mm, elements, static_cast<uint32_t>(size)) : nullptr;
}

// Grows by half, rounded down: 3, 4, 6, 9. Small values need their own case, because 1 * 3 / 2 is
// 1 again and the list would not grow. The result is capped at the 32-bit maximum.
uint32_t nextCapacity(uint32_t capacity) {
    if (capacity <= 1) return 3;
    return static_cast<uint32_t>(std::min<uint64_t>(uint64_t{capacity} * 3 / 2, UINT32_MAX));
}

// Does nothing when the lists exist, so repeated calls keep their contents. The slot is set after
// every list has been initialized, so a failure leaves it null.
TZC_ERR createLocationLists(NUR_Shader* shader, NUR_IdList** slot) {
    if (*slot) return TZC_OK;
    TZC_MM* mm = &shader->pool.mm;
    auto* lists = allocArray<NUR_IdList>(mm, NUR_LOCATION_LIST_COUNT);
    if (!lists) return TZC_ERR_OUT_OF_MEMORY;
    for (uint32_t i = 0; i < NUR_LOCATION_LIST_COUNT; ++i) {
        NUR_IdList* list = &lists[i];
        // Passing the address of an element makes the init function fill it in place and allocate
        // just its id array.
        TZC_TRY(NUR_IdList_Init(mm, 2, &list));
    }
    *slot = lists;
    return TZC_OK;
}

// The lists lie in one allocation, so NUR_IdList_Destroy, which frees the list itself, does not
// fit them. Their id arrays go first, while the block that points to them can still be read.
// Clearing the slot allows a second call and a new creation.
TZC_ERR destroyLocationLists(NUR_Shader* shader, NUR_IdList** slot) {
    if (!*slot) return TZC_OK;
    TZC_MM* mm = &shader->pool.mm;
    for (uint32_t i = 0; i < NUR_LOCATION_LIST_COUNT; ++i) tzcMM_Free(mm, (*slot)[i].ids);
    tzcMM_Free(mm, *slot);
    *slot = nullptr;
    return TZC_OK;
}

TZC_ERR refuseWithoutList() {
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "there is no list to add to, which NUR_IdList_Init or NUR_ValueList_Init "
                      "makes, or no value");
}

TZC_ERR refuseWithoutPlace() {
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "a new list has no pool, such as &shader->pool.mm, or no place for its "
                      "pointer");
}

}  // namespace

// ---- ids

TZC_ERR NUR_IdList_Init(TZC_MM* mm, uint32_t capacity, NUR_IdList** slot) {
    if (!mm || !slot) return refuseWithoutPlace();
    // A list already in the slot is reused as bare storage: its fields are overwritten and its old
    // id array is not freed.
    NUR_IdList* list = *slot ? *slot : alloc<NUR_IdList>(mm);
    if (!list) return TZC_ERR_OUT_OF_MEMORY;
    // A request for 0 gets room for one id.
    capacity = std::max(capacity, 1u);
    auto* ids = allocArray<uint32_t>(mm, capacity);
    if (!ids) {
        // Frees the list just when it was allocated here; storage supplied by the caller stays
        // with the caller.
        if (!*slot) tzcMM_Free(mm, list);
        return TZC_ERR_OUT_OF_MEMORY;
    }
    *list = {.mm = mm, .capacity = capacity, .ids = ids};
    *slot = list;
    return TZC_OK;
}

void NUR_IdList_Destroy(NUR_IdList* list) {
    // The pool pointer is stored in the list, so it is read before the list is freed.
    TZC_MM* mm = list->mm;
    tzcMM_Free(mm, list->ids);
    tzcMM_Free(mm, list);
}

// Does not shrink a list. The fields change after the new space is there, so a failure leaves the
// list usable as it was.
TZC_ERR NUR_IdList_Reserve(NUR_IdList* list, uint32_t capacity) {
    if (capacity <= list->capacity) return TZC_OK;
    void* ids = regrow(list->mm, list->ids, capacity, sizeof(uint32_t));
    if (!ids) return TZC_ERR_OUT_OF_MEMORY;
    list->ids = static_cast<uint32_t*>(ids);
    list->capacity = capacity;
    return TZC_OK;
}

TZC_ERR NUR_IdList_Add(NUR_IdList* list, uint32_t id) {
    if (!list) return refuseWithoutList();
    if (list->count == list->capacity) {
        TZC_TRY(NUR_IdList_Reserve(list, nextCapacity(list->capacity)));
    }
    list->ids[list->count++] = id;
    return TZC_OK;
}

// Replaces what the destination held, and keeps its own array when that is large enough. If
// growing fails, the old contents remain.
TZC_ERR NUR_IdList_Copy(NUR_IdList* destination, const NUR_IdList* source) {
    if (destination->capacity < source->count) {
        TZC_TRY(NUR_IdList_Reserve(destination, source->count + 1));
    }
    std::copy_n(source->ids, source->count, destination->ids);
    destination->count = source->count;
    return TZC_OK;
}

void NUR_IdList_DeleteByIndex(NUR_IdList* list, uint32_t index) {
    if (index >= list->count) return;
    // Closes the gap and keeps the order of the rest. The ranges overlap, which std::copy permits
    // because it writes in front of what it reads.
    std::copy(list->ids + index + 1, list->ids + list->count, list->ids + index);
    --list->count;
}

TZC_ERR NUR_IdList_DeleteByValue(NUR_IdList* list, uint32_t id) {
    // Removes the first match, so later duplicates stay. An id that is not in the list is no
    // error.
    const uint32_t index = NUR_IdList_FindIndex(list, id);
    if (index != NUR_NONE) NUR_IdList_DeleteByIndex(list, index);
    return TZC_OK;
}

uint32_t NUR_IdList_FindIndex(const NUR_IdList* list, uint32_t id) {
    for (uint32_t i = 0; i < list->count; ++i) {
        if (list->ids[i] == id) return i;
    }
    return NUR_NONE;
}

// ---- values

TZC_ERR NUR_ValueList_Init(TZC_MM* mm, uint32_t capacity, uint32_t elementSize,
                           NUR_ValueList** slot) {
    if (!mm || !slot) return refuseWithoutPlace();
    NUR_ValueList* list = *slot ? *slot : alloc<NUR_ValueList>(mm);
    if (!list) return TZC_ERR_OUT_OF_MEMORY;
    capacity = std::max(capacity, 1u);
    // `elementSize` is fixed for the life of the list, and each later offset and copy length is
    // derived from it.
    auto* elements = allocArray<uint8_t>(mm, uint64_t{capacity} * elementSize);
    if (!elements) {
        if (!*slot) tzcMM_Free(mm, list);
        return TZC_ERR_OUT_OF_MEMORY;
    }
    *list = {.mm = mm, .capacity = capacity, .elementSize = elementSize, .elements = elements};
    *slot = list;
    return TZC_OK;
}

void NUR_ValueList_Destroy(NUR_ValueList* list) {
    TZC_MM* mm = list->mm;
    tzcMM_Free(mm, list->elements);
    tzcMM_Free(mm, list);
}

TZC_ERR NUR_ValueList_Add(NUR_ValueList* list, const void* element) {
    if (!list || !element) return refuseWithoutList();
    if (list->count == list->capacity) {
        const uint32_t capacity = nextCapacity(list->capacity);
        void* elements = regrow(list->mm, list->elements, capacity, list->elementSize);
        if (!elements) return TZC_ERR_OUT_OF_MEMORY;
        list->elements = elements;
        list->capacity = capacity;
    }
    // SetAt receives the old count, which is the first free slot, and the count is then already
    // one higher. Growing comes first so that this slot exists.
    return NUR_ValueList_SetAt(list, list->count++, element);
}

// Copies `elementSize` bytes from `element`. The index is not checked and must be below the
// capacity; the count does not change.
TZC_ERR NUR_ValueList_SetAt(NUR_ValueList* list, uint32_t index, const void* element) {
    auto* elements = static_cast<uint8_t*>(list->elements);
    std::memcpy(elements + size_t{index} * list->elementSize, element, list->elementSize);
    return TZC_OK;
}

// ---- inputs and outputs by location

TZC_ERR NUR_Shader_CreateAttrLocLists(NUR_Shader* shader) {
    // The address of the pointer is passed, so that the shared helper can test it and set it.
    return createLocationLists(shader, &shader->attrLocLists);
}
TZC_ERR NUR_Shader_CreateInputLocLists(NUR_Shader* shader) {
    return createLocationLists(shader, &shader->inputLocLists);
}
TZC_ERR NUR_Shader_CreateOutputLocLists(NUR_Shader* shader) {
    return createLocationLists(shader, &shader->outputLocLists);
}
TZC_ERR NUR_Shader_DestroyAttrLocLists(NUR_Shader* shader) {
    return destroyLocationLists(shader, &shader->attrLocLists);
}
TZC_ERR NUR_Shader_DestroyInputLocLists(NUR_Shader* shader) {
    return destroyLocationLists(shader, &shader->inputLocLists);
}
TZC_ERR NUR_Shader_DestroyOutputLocLists(NUR_Shader* shader) {
    return destroyLocationLists(shader, &shader->outputLocLists);
}
