// Finds the entries of a table by their contents. It holds nothing but their numbers, four bytes
// each, so that it stays in the cache when the table does not.
//
// A slot is searched from the hash on; removed entries leave a mark that searches pass over.
#pragma once

#include <algorithm>
#include <bit>
#include <span>

#include "support/memory.h"

struct TZC_ENTRY_INDEX {
    uint32_t* slots;
    uint32_t slotCount;  // a power of two
    uint32_t usedCount;  // removed entries included
    TZC_MM* mm;
};

namespace tzc {

inline constexpr uint32_t kEmptySlot = 0xffffffff;
inline constexpr uint32_t kRemovedSlot = 0xfffffffe;

inline TZC_ERR initIndex(TZC_ENTRY_INDEX* index, TZC_MM* mm, uint32_t entryCount) {
    const uint64_t slotCount = std::bit_ceil(std::max<uint64_t>(uint64_t{entryCount} * 2, 32));
    *index = {.mm = mm};
    index->slots = allocArray<uint32_t>(mm, slotCount);
    if (!index->slots) return TZC_ERR_OUT_OF_MEMORY;
    std::fill_n(index->slots, slotCount, kEmptySlot);
    index->slotCount = static_cast<uint32_t>(slotCount);
    return TZC_OK;
}

inline void finalizeIndex(TZC_ENTRY_INDEX* index) {
    if (index->slots) tzcMM_Free(index->mm, index->slots);
    *index = {};
}

// The entry for which isMatch(entry) holds, kEmptySlot when there is none.
template <class IsMatch>
uint32_t findInIndex(const TZC_ENTRY_INDEX& index, uint32_t hash, IsMatch isMatch) {
    if (!index.slotCount) return kEmptySlot;
    for (uint32_t slot = hash;; ++slot) {
        const uint32_t entry = index.slots[slot & (index.slotCount - 1)];
        if (entry == kEmptySlot || (entry != kRemovedSlot && isMatch(entry))) return entry;
    }
}

// Takes an entry that is not there yet. hashOf(entry) serves when the index grows.
template <class HashOf>
TZC_ERR addToIndex(TZC_ENTRY_INDEX* index, uint32_t newEntry, HashOf hashOf) {
    const auto put = [index](uint32_t entry, uint32_t hash) {
        while (index->slots[hash & (index->slotCount - 1)] != kEmptySlot) ++hash;
        index->slots[hash & (index->slotCount - 1)] = entry;
        ++index->usedCount;
    };
    if (index->usedCount >= index->slotCount / 2) {
        const TZC_ENTRY_INDEX old = *index;
        if (TZC_ERR err = initIndex(index, old.mm, old.slotCount)) {
            *index = old;
            return err;
        }
        for (const uint32_t entry : std::span(old.slots, old.slotCount)) {
            if (entry < kRemovedSlot) put(entry, hashOf(entry));
        }
        tzcMM_Free(old.mm, old.slots);
    }
    put(newEntry, hashOf(newEntry));
    return TZC_OK;
}

inline void removeFromIndex(TZC_ENTRY_INDEX* index, uint32_t hash, uint32_t removed) {
    while (index->slots[hash & (index->slotCount - 1)] != removed) ++hash;
    index->slots[hash & (index->slotCount - 1)] = kRemovedSlot;
}

}  // namespace tzc
