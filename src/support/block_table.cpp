#include "support/block_table.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "support/memory.h"
#include "support/poison.h"
#include "support/try.h"

namespace {

void* startOfEntry(void* entry) {
    return entry;
}

void emptyFreeList(TZC_BLOCK_TABLE* table) {
    if (table->flags & TZC_BT_BY_ADDRESS) {
        table->freeHead.entry = nullptr;
    } else {
        table->freeHead.id = kNoEntry;
    }
}

// Links are copied byte by byte: a link slot has no alignment of its own.
template <class Link>
Link readLink(const TZC_BLOCK_TABLE* table, void* entry) {
    Link link;
    std::memcpy(&link, table->linkSlot(entry), sizeof(link));
    return link;
}

template <class Link>
void writeLink(const TZC_BLOCK_TABLE* table, void* entry, Link link) {
    std::memcpy(table->linkSlot(entry), &link, sizeof(link));
}

void fill(const TZC_BLOCK_TABLE* table, void* entries, const void* source, uint32_t n) {
    const size_t size = size_t{n} * table->entrySize;
    if (source) {
        std::memcpy(entries, source, size);
    } else {
        std::memset(entries, 0, size);
    }
}

// Begins a block when the current one lacks the room. New ones are not cleared: a small shader uses
// a small part of its blocks, and clearing them whole would cost more than building it.
bool makeRoom(TZC_BLOCK_TABLE* table, uint64_t size) {
    if (size == 0 || size > table->blockSize) return false;

    const uint32_t left = table->blockSize - table->usedBytes;
    const bool startsBlock = size > left;
    const uint32_t block = table->currentBlock + startsBlock;
    // Ids stay below kNoEntry.
    if ((uint64_t{block} + 1) * table->entriesPerBlock > kNoEntry) return false;
    if (block >= table->blockCapacity &&
        tzcBT_ReserveBlocks(table, std::max(2 * block, 1u), /*allocate=*/false) != TZC_OK) {
        return false;
    }
    uint8_t*& bytes = table->blocks[block];
    if (!bytes) bytes = static_cast<uint8_t*>(tzcMM_Alloc(table->mm, table->blockSize));
    if (!bytes) return false;
    if (startsBlock) {
        // The rest of a block that a group of entries does not fit into stays free. It is cleared,
        // since full blocks are saved whole and walks meet these places too.
        std::memset(table->blocks[table->currentBlock] + table->usedBytes, 0, left);
        table->currentBlock = block;
        table->usedBytes = 0;
    }
    return true;
}

// Finds the place for n new entries. Until something lies in the current block, it may not have
// been allocated.
uint8_t* placeEntries(TZC_BLOCK_TABLE* table, uint32_t n) {
    const uint64_t size = uint64_t{n} * table->entrySize;
    const bool hasRoom = table->usedBytes && size && size <= table->blockSize - table->usedBytes;
    if (!hasRoom && !makeRoom(table, size)) return nullptr;
    uint8_t* entries = table->blocks[table->currentBlock] + table->usedBytes;
    table->usedBytes += static_cast<uint32_t>(size);
    return entries;
}

// Of the last entries that have got a place.
uint32_t idOfPlaced(const TZC_BLOCK_TABLE* table, const uint8_t* entries) {
    const auto offset = static_cast<uint32_t>(entries - table->blocks[table->currentBlock]);
    return table->currentBlock * table->entriesPerBlock + offset / table->entrySize;
}

// An entry that its index does not know could be stored twice: when this fails, the caller takes
// the entry back.
bool indexAdded(TZC_BLOCK_TABLE* table, uint32_t id, void* entry, bool isUnlikeAll) {
    constexpr uint32_t kIndexed = TZC_BT_HASH_INDEX | TZC_BT_HASH_ADDED;
    if ((table->flags & kIndexed) != kIndexed) return true;
    if (!isUnlikeAll) return tzcBT_AddToHash(table, id, entry) == TZC_OK;
    tzcHTBL_GrowIfCrowded(table->hashIndex);
    return tzc::setNew(*table->hashIndex, entry, tzc::toWord(id)) == TZC_OK;
}

uint32_t addEntries(TZC_BLOCK_TABLE* table, const void* source, uint32_t n, bool isUnlikeAll) {
    uint8_t* entries = placeEntries(table, n);
    if (!entries) return kNoEntry;
    fill(table, entries, source, n);
    const uint32_t id = idOfPlaced(table, entries);
    if (indexAdded(table, id, entries, isUnlikeAll)) return id;
    table->usedBytes = static_cast<uint32_t>(entries - table->blocks[table->currentBlock]);
    return kNoEntry;
}

bool hasFreeEntry(const TZC_BLOCK_TABLE& table) {
    return !(table.flags & TZC_BT_BY_ADDRESS) && table.freeHead.id != kNoEntry;
}
void* takeFreeEntry(TZC_BLOCK_TABLE& table, uint32_t* outId) {
    *outId = table.freeHead.id;
    void* entry = tzc::entryAt(table, *outId);
    table.freeHead.id = readLink<uint32_t>(&table, entry);
    return entry;
}

uint32_t addEntry(TZC_BLOCK_TABLE* table, const void* source, bool isUnlikeAll) {
    if (!hasFreeEntry(*table)) return addEntries(table, source, 1, isUnlikeAll);
    uint32_t id;
    void* entry = takeFreeEntry(*table, &id);
    fill(table, entry, source, 1);
    if (indexAdded(table, id, entry, isUnlikeAll)) return id;
    tzcBT_RemoveEntry(table, id);
    return kNoEntry;
}

}  // namespace

TZC_ERR tzcBT_Initialize(TZC_BLOCK_TABLE* table, TZC_MM* mm, uint32_t flags, uint32_t entrySize,
                         uint32_t blockSize, uint32_t blockCapacity,
                         TZC_LINK_SLOT_FUNCTION* linkSlot, TZC_HASH_FUNCTION* hash,
                         TZC_MATCH_FUNCTION* match, int32_t bucketCount) {
    *table = {.freeHead = {.id = kNoEntry}, .mm = mm};
    const uint32_t wantedSize = std::max(entrySize, blockSize);
    if (entrySize == 0 || wantedSize > 0x80000000) return TZC_ERR_INVALID_ARGUMENT;

    auto** blocks = tzc::allocArray<uint8_t*>(mm, blockCapacity);
    if (!blocks) return TZC_ERR_OUT_OF_MEMORY;
    TZC_HASH_TABLE* hashIndex = nullptr;
    if (flags & TZC_BT_HASH_INDEX) {
        hashIndex = tzcHTBL_Create(mm, hash, match, bucketCount);
        if (!hashIndex) {
            tzcMM_Free(mm, blocks);
            return bucketCount < 1 ? TZC_ERR_INVALID_ARGUMENT : TZC_ERR_OUT_OF_MEMORY;
        }
    }
    table->flags = flags;
    table->hashIndex = hashIndex;
    table->entrySize = entrySize;
    table->blockSize = std::bit_ceil(wantedSize);
    table->entriesPerBlock = table->blockSize / entrySize;
    table->blockCapacity = blockCapacity;
    table->blocks = blocks;
    table->linkSlot = linkSlot ? linkSlot : startOfEntry;
    emptyFreeList(table);
    return TZC_OK;
}

TZC_BLOCK_TABLE* tzcBT_Create(TZC_MM* mm, uint32_t flags, uint32_t entrySize, uint32_t blockSize,
                              uint32_t blockCapacity, TZC_LINK_SLOT_FUNCTION* linkSlot,
                              TZC_HASH_FUNCTION* hash, TZC_MATCH_FUNCTION* match,
                              int32_t bucketCount) {
    auto* table = tzc::alloc<TZC_BLOCK_TABLE>(mm);
    if (!table) return nullptr;
    if (tzcBT_Initialize(table, mm, flags, entrySize, blockSize, blockCapacity, linkSlot, hash,
                         match, bucketCount) == TZC_OK) {
        return table;
    }
    tzcMM_Free(mm, table);
    return nullptr;
}

void tzcBT_Finalize(TZC_BLOCK_TABLE* table) {
    tzcHTBL_Destroy(table->hashIndex);
    if (table->blocks) tzcMM_Free(table->mm, table->blocks);
    *table = {.freeHead = {.id = kNoEntry}, .mm = table->mm};
}

void tzcBT_Destroy(TZC_BLOCK_TABLE* table) {
    if (!table) return;
    tzcBT_Finalize(table);
    tzcMM_Free(table->mm, table);
}

TZC_ERR tzcBT_InitializeFrom(TZC_BLOCK_TABLE* table, const TZC_BLOCK_TABLE* model) {
    const TZC_HASH_TABLE* index = model->hashIndex;
    TZC_BLOCK_TABLE fresh;
    TZC_TRY(tzcBT_Initialize(&fresh, table->mm, model->flags, model->entrySize, model->blockSize,
                             model->blockCapacity, model->linkSlot, index ? index->hash : nullptr,
                             index ? index->match : nullptr, index ? index->bucketCount : 0));
    tzcBT_Finalize(table);
    *table = fresh;
    return TZC_OK;
}

TZC_ERR tzcBT_ReserveBlocks(TZC_BLOCK_TABLE* table, uint32_t count, uint32_t allocate) {
    if (count > table->blockCapacity) {
        auto** blocks = tzc::allocArray<uint8_t*>(table->mm, count);
        if (!blocks) return TZC_ERR_OUT_OF_MEMORY;
        std::copy_n(table->blocks, table->blockCapacity, blocks);
        tzcMM_Free(table->mm, table->blocks);
        table->blocks = blocks;
        table->blockCapacity = count;
    }
    for (uint32_t block = 0; allocate && block < count; ++block) {
        uint8_t*& bytes = table->blocks[block];
        if (!bytes) bytes = static_cast<uint8_t*>(tzcMM_Alloc(table->mm, table->blockSize));
        if (!bytes) return TZC_ERR_OUT_OF_MEMORY;
    }
    return TZC_OK;
}

void* tzcBT_AllocEntries(TZC_BLOCK_TABLE* table, uint32_t n) {
    void* entries = placeEntries(table, n);
    if (entries) fill(table, entries, /*source=*/nullptr, n);
    return entries;
}

void* tzcBT_AllocEntry(TZC_BLOCK_TABLE* table) {
    if (!(table->flags & TZC_BT_BY_ADDRESS) || !table->freeHead.entry) {
        return tzcBT_AllocEntries(table, 1);
    }
    void* entry = table->freeHead.entry;
    tzc::unpoison(entry, table->entrySize);
    table->freeHead.entry = readLink<void*>(table, entry);
    return entry;
}

void tzcBT_FreeEntry(TZC_BLOCK_TABLE* table, void* entry) {
    if (!(table->flags & TZC_BT_RECYCLE)) return;
    writeLink(table, entry, table->freeHead.entry);
    table->freeHead.entry = entry;
    tzc::poison(entry, table->entrySize);
}

uint32_t tzcBT_AddEntries(TZC_BLOCK_TABLE* table, const void* source, uint32_t n) {
    return addEntries(table, source, n, /*isUnlikeAll=*/false);
}

TZC_ERR tzc::addKnownEntries(TZC_BLOCK_TABLE& table, const void* source, uint32_t n,
                             std::span<const KnownEntry> indexed) {
    auto* nodes = allocArray<TZC_HASH_NODE>(table.mm, indexed.size());
    uint8_t* entries = nodes ? placeEntries(&table, n) : nullptr;
    if (!entries) return TZC_ERR_OUT_OF_MEMORY;
    fill(&table, entries, source, n);
    const uint32_t first = idOfPlaced(&table, entries);
    for (const auto [position, hash] : indexed) {
        nodes->key = entries + size_t{position} * table.entrySize;
        nodes->value = toWord(first + position);
        addNode(*table.hashIndex, hash, nodes++);
    }
    return TZC_OK;
}

uint32_t tzcBT_AddEntry(TZC_BLOCK_TABLE* table, const void* source) {
    return addEntry(table, source, /*isUnlikeAll=*/false);
}

uint32_t tzcBT_NewEntry(TZC_BLOCK_TABLE* table) {
    return addEntry(table, /*source=*/nullptr, /*isUnlikeAll=*/false);
}

void* tzc::placeEntry(TZC_BLOCK_TABLE& table, uint32_t* outId) {
    if (hasFreeEntry(table)) return takeFreeEntry(table, outId);
    uint8_t* entry = placeEntries(&table, 1);
    if (entry) *outId = idOfPlaced(&table, entry);
    return entry;
}

uint32_t tzc::addUnfound(TZC_BLOCK_TABLE& table, const void* source, uint32_t n) {
    return n == 1 ? addEntry(&table, source, /*isUnlikeAll=*/true)
                  : addEntries(&table, source, n, /*isUnlikeAll=*/true);
}

void* tzcBT_RemoveEntry(TZC_BLOCK_TABLE* table, uint32_t id) {
    void* entry = tzc::findEntry(*table, id);
    if (entry && (table->flags & TZC_BT_RECYCLE)) tzc::recycleEntry(*table, entry, id);
    return entry;
}

void tzc::recycleEntry(TZC_BLOCK_TABLE& table, void* entry, uint32_t id) {
    writeLink(&table, entry, std::exchange(table.freeHead.id, id));
}

TZC_ERR tzcBT_AddToHash(TZC_BLOCK_TABLE* table, uint32_t id, const void* entry) {
    tzcHTBL_GrowIfCrowded(table->hashIndex);
    return tzcHTBL_DirectSet(table->hashIndex, entry, tzc::toWord(id));
}

uint32_t tzcBT_HashSearch(TZC_BLOCK_TABLE* table, const void* key) {
    void* id;
    return tzcHTBL_DirectTestAndGet(table->hashIndex, key, &id) ? tzc::fromWord<uint32_t>(id)
                                                                : kNoEntry;
}

uint32_t tzcBT_AddUniqueEntry(TZC_BLOCK_TABLE* table, const void* source) {
    const uint32_t id = tzcBT_HashSearch(table, source);
    return id != kNoEntry ? id : addEntry(table, source, /*isUnlikeAll=*/true);
}

void tzcBT_RemoveFromHash(TZC_BLOCK_TABLE* table, const void* key) {
    tzcHTBL_DirectRemove(table->hashIndex, key);
}

uint64_t tzcBT_GetUsedSize(const TZC_BLOCK_TABLE* table) {
    return uint64_t{table->currentBlock} * table->blockSize + table->usedBytes;
}
