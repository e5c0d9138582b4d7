// The memory of executable profiles. It comes from the platform, so that a profile outlives the
// shader and the request that made it.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>
#include <utility>

#include "hep.h"

namespace tzc {

// What a profile says for "none" and "not assigned".
inline constexpr uint32_t kUnassigned = UINT32_MAX;

// Zeroed room for `count` records, or null.
template <class T>
T* allocateOwned(size_t count = 1) {
    T* records = hepAllocate<T>(std::max<size_t>(count, 1));
    if (records) std::memset(static_cast<void*>(records), 0, count * sizeof(T));
    return records;
}

template <class T>
void releaseOwned(T*& memory) {
    if (memory) (void)ztoOS_Free(nullptr, memory);
    memory = nullptr;
}
template <class T>
void releaseOwned(T*& array, uint32_t& count) {
    releaseOwned(array);
    count = 0;
}

// Adds zeroed entries to a table and returns the first; null, and no change, without memory.
// Entries may move. The records have no word for a capacity, so it follows from the count: a table
// must have all its entries from here.
template <class T>
T* appendOwned(T*& table, uint32_t& count, uint32_t added = 1) {
    const auto roomFor = [](size_t entries) { return std::bit_ceil(std::max<size_t>(entries, 4)); };
    const size_t needed = size_t{count} + added;
    if (needed > UINT32_MAX) return nullptr;
    if (!table || needed > roomFor(count)) {
        T* larger = hepAllocate<T>(roomFor(needed));
        if (!larger) return nullptr;
        std::copy_n(table, count, larger);
        releaseOwned(table);
        table = larger;
    }
    T* first = table + count;
    std::memset(static_cast<void*>(first), 0, added * sizeof(T));
    count += added;
    return first;
}

inline char* copyOwnedText(const char* text) {
    char* copy = nullptr;
    return ztoOS_StrDup(nullptr, text, &copy) < 0 ? nullptr : copy;
}

// ---- profiles from files. There the records that entries point to are copies of their own, so
// that no walk over the tables could tell what to free: all such a profile has lies on one chain.

struct alignas(std::max_align_t) LoadedBlock {
    LoadedBlock* next;
};

// Zeroed, or null.
inline void* addLoadedBlock(void*& chain, size_t size) {
    auto* block = reinterpret_cast<LoadedBlock*>(allocateOwned<char>(sizeof(LoadedBlock) + size));
    if (!block) return nullptr;
    block->next = static_cast<LoadedBlock*>(chain);
    chain = block;
    return block + 1;
}

inline void releaseLoadedBlocks(void*& chain) {
    while (LoadedBlock* block = static_cast<LoadedBlock*>(chain)) {
        chain = block->next;
        releaseOwned(block);
    }
}

}  // namespace tzc
