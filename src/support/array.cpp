/*
 * Keeps elements of one size side by side in a single block from a memory manager. Appending and
 * inserting first make sure of room, growing the block by about half when it is full, while
 * setting the count reserves exactly what is asked. Elements are moved as plain bytes, and a
 * pointer to one holds only until the array next grows or shifts its elements. Search and removal
 * by key depend on the match function given at the start.
 */
#include "support/array.h"
#include "support/try.h"

#include <algorithm>

namespace {

TZC_ERR setCapacity(TZC_SIMPLE_RESIZABLE_ARRAY* array, uint64_t capacity) {
    const uint64_t size = capacity * array->elementSize;
    if (capacity > UINT32_MAX || size > UINT32_MAX) return TZC_ERR_OUT_OF_MEMORY;
    void* data = tzcMM_Realloc(array->mm, array->data, static_cast<uint32_t>(size));
    // On failure the fields stay as they were, so the array still describes its old block.
    if (!data) return TZC_ERR_OUT_OF_MEMORY;
    array->data = data;
    array->capacity = static_cast<uint32_t>(capacity);
    return TZC_OK;
}

TZC_ERR growWhenFull(TZC_SIMPLE_RESIZABLE_ARRAY* array) {
    const uint64_t count = array->count;
    if (count < array->capacity) return TZC_OK;
    // The second term matters for small arrays, where half rounds down to nothing: 0 grows to 1, 1
    // to 2, and 10 to 15.
    return setCapacity(array, std::max(count + count / 2, count + 1));
}

char* slot(const TZC_SIMPLE_RESIZABLE_ARRAY* array, uint32_t index) {
    return static_cast<char*>(array->data) + size_t{index} * array->elementSize;
}

}  // namespace

TZC_ERR tzcSRARR_Initialize(TZC_SIMPLE_RESIZABLE_ARRAY* array, TZC_MM* mm, uint32_t capacity,
                            uint32_t elementSize, TZC_MATCH_ELEMENT match) {
    *array = {.elementSize = elementSize, .match = match, .mm = mm};
    return setCapacity(array, capacity);
}

// `mm` is left in place because tzcSRARR_Destroy() still needs it to free the array itself.
void tzcSRARR_Finalize(TZC_SIMPLE_RESIZABLE_ARRAY* array) {
    tzcMM_Free(array->mm, array->data);
    array->data = nullptr;
    array->elementSize = array->capacity = array->count = 0;
}

TZC_SIMPLE_RESIZABLE_ARRAY* tzcSRARR_Create(TZC_MM* mm, uint32_t capacity, uint32_t elementSize,
                                            TZC_MATCH_ELEMENT match) {
    auto* array = tzc::alloc<TZC_SIMPLE_RESIZABLE_ARRAY>(mm);
    // A failed allocation also returns here, as null.
    if (!array || tzcSRARR_Initialize(array, mm, capacity, elementSize, match) == TZC_OK)
        return array;
    tzcMM_Free(mm, array);
    return nullptr;
}

void tzcSRARR_Destroy(TZC_SIMPLE_RESIZABLE_ARRAY* array) {
    if (!array) return;
    tzcSRARR_Finalize(array);
    tzcMM_Free(array->mm, array);
}

// Elements gained this way are not cleared, and a lower count keeps the memory.
TZC_ERR tzcSRARR_SetElementCount(TZC_SIMPLE_RESIZABLE_ARRAY* array, uint32_t count) {
    if (array->capacity < count) TZC_TRY(setCapacity(array, count));
    array->count = count;
    return TZC_OK;
}

// The caller must fill in the new element, whose bytes are not set.
void* tzcSRARR_NewElement(TZC_SIMPLE_RESIZABLE_ARRAY* array, uint32_t* index) {
    if (growWhenFull(array) != TZC_OK) return nullptr;
    if (index) *index = array->count;
    return slot(array, array->count++);
}

TZC_ERR tzcSRARR_AddElement(TZC_SIMPLE_RESIZABLE_ARRAY* array, const void* element) {
    void* last = tzcSRARR_NewElement(array, nullptr);
    if (!last) return TZC_ERR_OUT_OF_MEMORY;
    std::memcpy(last, element, array->elementSize);
    return TZC_OK;
}

TZC_ERR tzcSRARR_InsertElementAt(TZC_SIMPLE_RESIZABLE_ARRAY* array, const void* element,
                                 int32_t index) {
    // An index that is negative or past the last element means the end.
    if (index < 0 || static_cast<uint32_t>(index) >= array->count)
        return tzcSRARR_AddElement(array, element);
    // Growing may move the block, so it comes before any address is taken.
    TZC_TRY(growWhenFull(array));
    const uint32_t at = static_cast<uint32_t>(index);
    std::memmove(slot(array, at + 1), slot(array, at),
                 size_t{array->count - at} * array->elementSize);
    std::memcpy(slot(array, at), element, array->elementSize);
    array->count++;
    return TZC_OK;
}

uint32_t tzcSRARR_FindElementIndex(const TZC_SIMPLE_RESIZABLE_ARRAY* array, const void* key) {
    // Without a match function nothing is ever found.
    if (array->match)
        for (uint32_t i = 0; i < array->count; i++)
            if (array->match(key, slot(array, i))) return i;
    return UINT32_MAX;
}

void tzcSRARR_RemoveElementAt(TZC_SIMPLE_RESIZABLE_ARRAY* array, uint32_t index) {
    if (index >= array->count) return;
    // Lowered first, the count gives the number of elements to shift: removing index 1 of 5 moves
    // 4 - 1 = 3.
    array->count--;
    std::memmove(slot(array, index), slot(array, index + 1),
                 size_t{array->count - index} * array->elementSize);
}

// Removes the first match only, and returns 1 if there was one.
uint32_t tzcSRARR_RemoveElementByKey(TZC_SIMPLE_RESIZABLE_ARRAY* array, const void* key) {
    const uint32_t index = tzcSRARR_FindElementIndex(array, key);
    if (index == UINT32_MAX) return 0;
    tzcSRARR_RemoveElementAt(array, index);
    return 1;
}
