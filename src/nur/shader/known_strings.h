// Strings that every shader's table begins with, as they lie there. They are put together when the
// library is compiled.
#pragma once

#include "support/block_table.h"

namespace tzc {

template <uint32_t size, uint32_t count>
struct KnownStrings {
    char bytes[size] = {};
    KnownEntry entries[count] = {};
    uint32_t end = 0;
    uint32_t added = 0;

    constexpr void add(const char* text) {
        entries[added++] = {end, hashText(text)};
        do {
            bytes[end++] = *text;
        } while (*text++);
    }

    TZC_ERR addTo(TZC_BLOCK_TABLE& strings) const {
        return addKnownEntries(strings, bytes, size, entries);
    }
};

}  // namespace tzc
