// A growable array of fixed-size elements in memory of a TZC_MM, for plain C records. Elsewhere the
// Vector of support/vector.h is simpler.
//
// Operations that may grow report TZC_ERR_OUT_OF_MEMORY (or null) and leave the array as it was.
// Growing moves the elements: addresses into the array do not outlive it.
#pragma once

#include <cassert>
#include <span>

#include "support/memory.h"

using TZC_MATCH_ELEMENT = uint32_t (*)(const void* key, const void* element);

struct TZC_SIMPLE_RESIZABLE_ARRAY {
    void* data;
    uint32_t elementSize;
    uint32_t capacity;
    uint32_t count;
    TZC_MATCH_ELEMENT match;  // may be null
    TZC_MM* mm;
};

extern "C" {

TZC_ERR tzcSRARR_Initialize(TZC_SIMPLE_RESIZABLE_ARRAY* array, TZC_MM* mm, uint32_t capacity,
                            uint32_t elementSize, TZC_MATCH_ELEMENT match);
void tzcSRARR_Finalize(TZC_SIMPLE_RESIZABLE_ARRAY* array);
TZC_SIMPLE_RESIZABLE_ARRAY* tzcSRARR_Create(TZC_MM* mm, uint32_t capacity, uint32_t elementSize,
                                            TZC_MATCH_ELEMENT match);
void tzcSRARR_Destroy(TZC_SIMPLE_RESIZABLE_ARRAY* array);

inline void tzcSRARR_Clear(TZC_SIMPLE_RESIZABLE_ARRAY* array) {
    array->count = 0;
}
inline uint32_t tzcSRARR_GetElementCount(const TZC_SIMPLE_RESIZABLE_ARRAY* array) {
    return array->count;
}
// New elements are not cleared.
TZC_ERR tzcSRARR_SetElementCount(TZC_SIMPLE_RESIZABLE_ARRAY* array, uint32_t count);

inline void* tzcSRARR_GetElement(const TZC_SIMPLE_RESIZABLE_ARRAY* array, uint32_t index) {
    if (index >= array->count) return nullptr;
    return static_cast<char*>(array->data) + size_t{index} * array->elementSize;
}
TZC_ERR tzcSRARR_AddElement(TZC_SIMPLE_RESIZABLE_ARRAY* array, const void* element);
// Returns the new, uninitialised last element; `index` may be null.
void* tzcSRARR_NewElement(TZC_SIMPLE_RESIZABLE_ARRAY* array, uint32_t* index);
// An index below zero or past the end appends.
TZC_ERR tzcSRARR_InsertElementAt(TZC_SIMPLE_RESIZABLE_ARRAY* array, const void* element,
                                 int32_t index);
// 0xFFFFFFFF when nothing matches or the array has no match callback.
uint32_t tzcSRARR_FindElementIndex(const TZC_SIMPLE_RESIZABLE_ARRAY* array, const void* key);
void tzcSRARR_RemoveElementAt(TZC_SIMPLE_RESIZABLE_ARRAY* array, uint32_t index);
// Removes the first match; 1 when there was one.
uint32_t tzcSRARR_RemoveElementByKey(TZC_SIMPLE_RESIZABLE_ARRAY* array, const void* key);

}  // extern "C"

namespace tzc {

// The elements by their type: for (NUR_Inst* inst : arrayOf<NUR_Inst*>(callSites)).
template <class Element>
inline std::span<Element> arrayOf(const TZC_SIMPLE_RESIZABLE_ARRAY& array) {
    assert(array.count == 0 || array.elementSize == sizeof(Element));
    return {static_cast<Element*>(array.data), array.count};
}

template <class Element>
inline TZC_ERR append(TZC_SIMPLE_RESIZABLE_ARRAY& array, const Element& element) {
    assert(array.elementSize == sizeof(Element));
    return tzcSRARR_AddElement(&array, &element);
}

// Makes room for `capacity` elements, so that appending up to there cannot fail.
inline TZC_ERR reserve(TZC_SIMPLE_RESIZABLE_ARRAY& array, uint32_t capacity) {
    if (array.capacity >= capacity) return TZC_OK;
    const uint32_t count = array.count;
    const uint32_t doubled = array.capacity > UINT32_MAX / 2 ? UINT32_MAX : 2 * array.capacity;
    const TZC_ERR err = tzcSRARR_SetElementCount(&array, capacity > doubled ? capacity : doubled);
    array.count = count;
    return err;
}

}  // namespace tzc
