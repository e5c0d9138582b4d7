// The deep copy of a shader, and the helpers that its files share.
#pragma once

#include <cstring>

#include "support/memory.h"
#include "tzc/nur/copy.h"

extern "C" {

// Fills the caller's record. After a failure the new shader is only good to be destroyed.
TZC_ERR tzcNUR_CopyShader(NUR_Shader* newShader, const NUR_Shader* sourceShader);

// The keyOf of NUR_Copy_BlockTable, for all tables.
void* tzcNUR_GetEntryById(const TZC_BLOCK_TABLE* table, uint32_t id);
// A copied label has no instructions yet.
TZC_ERR tzcNUR_CopyClearLabelLinks(NUR_CopyContext* context, NUR_Label* label);
// Gives a copied entry items of its own.
TZC_ERR tzcNUR_CopyRegInfoItems(NUR_CopyContext* context, NUR_FeedbackRegInfo* entry);

}  // extern "C"

namespace tzc {

// `elements` are the source's; they become a copy of their own, or null when there are none.
template <class Element>
TZC_ERR copyElements(TZC_MM* mm, Element*& elements, uint64_t count) {
    const Element* source = elements;
    elements = nullptr;
    if (!source || !count) return TZC_OK;
    auto* copy = allocArray<Element>(mm, count);
    if (!copy) return TZC_ERR_OUT_OF_MEMORY;
    elements = copy;
    std::memcpy(copy, source, count * sizeof(Element));
    return TZC_OK;
}

// For a list that was copied byte by byte: it gets elements of its own in place of the source's.
TZC_ERR ownIdList(TZC_MM* mm, NUR_IdList& list);
TZC_ERR ownNewIdList(TZC_MM* mm, NUR_IdList*& list);
TZC_ERR ownValueList(TZC_MM* mm, NUR_ValueList& list);

}  // namespace tzc
