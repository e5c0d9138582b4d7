// A shader's tables and lists from inside: which types and constants are the same, by what they are
// found, and how a function joins a list.
#pragma once

#include "nur/views.h"
#include "support/memory.h"

namespace tzc {

uint32_t hashType(const void* type);
uint32_t matchTypes(const void* entry, const void* key);

uint32_t hashConstant(const void* constant);
uint32_t matchConstants(const void* entry, const void* key);

inline TZC_ERR appendFunction(TZC_BI_LIST& list, NUR_Function* function, TZC_MM* mm) {
    auto* node = alloc<TZC_BI_LIST_DATA_NODE>(mm);
    if (!node) return TZC_ERR_OUT_OF_MEMORY;
    node->userData = function;
    tzcBILST_Append(&list, &node->links);
    return TZC_OK;
}

}  // namespace tzc
