// Fixed-size entries in equal blocks, each named by a 32-bit id. An entry never moves, and its id
// gives its address by one division. tzc/tables.h has the record and its flags.
#pragma once

#include <span>

#include "support/hash_table.h"

static_assert(sizeof(TZC_BLOCK_TABLE) == 72);

inline constexpr uint32_t kNoEntry = 0x3fffffff;

extern "C" {

// A null link-slot function stands for the start of the entry. Hash, match and bucket count matter
// only with TZC_BT_HASH_INDEX. Returns 0, TZC_ERR_INVALID_ARGUMENT for sizes that make no table, or
// TZC_ERR_OUT_OF_MEMORY; after a failure the table is empty and adds nothing.
TZC_ERR tzcBT_Initialize(TZC_BLOCK_TABLE* table, TZC_MM* mm, uint32_t flags, uint32_t entrySize,
                         uint32_t blockSize, uint32_t blockCapacity,
                         TZC_LINK_SLOT_FUNCTION* linkSlot, TZC_HASH_FUNCTION* hash,
                         TZC_MATCH_FUNCTION* match, int32_t bucketCount);
TZC_BLOCK_TABLE* tzcBT_Create(TZC_MM* mm, uint32_t flags, uint32_t entrySize, uint32_t blockSize,
                              uint32_t blockCapacity, TZC_LINK_SLOT_FUNCTION* linkSlot,
                              TZC_HASH_FUNCTION* hash, TZC_MATCH_FUNCTION* match,
                              int32_t bucketCount);

// The blocks stay with the memory manager.
void tzcBT_Finalize(TZC_BLOCK_TABLE* table);
void tzcBT_Destroy(TZC_BLOCK_TABLE* table);
TZC_ERR tzcBT_InitializeFrom(TZC_BLOCK_TABLE* table, const TZC_BLOCK_TABLE* model);

// Makes room for count block pointers and, with allocate, makes the blocks themselves. What lies in
// them is random.
TZC_ERR tzcBT_ReserveBlocks(TZC_BLOCK_TABLE* table, uint32_t count, uint32_t allocate);

// A table that recycles has a chain of removed entries, either by address or by id, and is used in
// that way alone. With TZC_BT_BY_ADDRESS pointers name the entries, as they do instructions, and
// these functions add and remove them; else the next two groups do.
//
// Entries by address: consecutive ones, never across a block border; null when they do not fit a
// block or memory is out. New entries are clear; a recycled one holds what it last held.
void* tzcBT_AllocEntries(TZC_BLOCK_TABLE* table, uint32_t n);
void* tzcBT_AllocEntry(TZC_BLOCK_TABLE* table);
void tzcBT_FreeEntry(TZC_BLOCK_TABLE* table, void* entry);

// Entries by id, copied from the source or cleared; kNoEntry when there is no place. With
// TZC_BT_HASH_ADDED the first of the entries is indexed.
uint32_t tzcBT_AddEntries(TZC_BLOCK_TABLE* table, const void* source, uint32_t n);
uint32_t tzcBT_AddEntry(TZC_BLOCK_TABLE* table, const void* source);
uint32_t tzcBT_NewEntry(TZC_BLOCK_TABLE* table);

// Returns the entry's address, null for an id that names none. An indexed entry must leave the hash
// index first.
void* tzcBT_RemoveEntry(TZC_BLOCK_TABLE* table, uint32_t id);

// The hash index, for tables that have one. A search passes the address of a record with the wanted
// contents. Indexing an entry equal to an indexed one makes the search yield the new id.
TZC_ERR tzcBT_AddToHash(TZC_BLOCK_TABLE* table, uint32_t id, const void* entry);
uint32_t tzcBT_HashSearch(TZC_BLOCK_TABLE* table, const void* key);
uint32_t tzcBT_AddUniqueEntry(TZC_BLOCK_TABLE* table, const void* source);
void tzcBT_RemoveFromHash(TZC_BLOCK_TABLE* table, const void* key);

// Bytes from the first block's start to the next free place, 64 bits wide as many blocks need.
uint64_t tzcBT_GetUsedSize(const TZC_BLOCK_TABLE* table);

}  // extern "C"

namespace tzc {

// One of several new entries, of which the index has none like it yet.
struct KnownEntry {
    uint32_t position;
    uint32_t hash;
};

// Adds entries that were worked out before, and indexes those of the list. None of them may leave
// the index again.
TZC_ERR addKnownEntries(TZC_BLOCK_TABLE& table, const void* source, uint32_t n,
                        std::span<const KnownEntry> indexed);

// tzcBT_AddEntries() for what a search of the index has just not found, so that it needs no other.
uint32_t addUnfound(TZC_BLOCK_TABLE& table, const void* source, uint32_t n);

// For a table that has no index, and recycles its entries. The caller fills a new one; null when
// there is no place.
void* placeEntry(TZC_BLOCK_TABLE& table, uint32_t* outId);
void recycleEntry(TZC_BLOCK_TABLE& table, void* entry, uint32_t id);

// The entry that an id of this table names.
inline void* entryAt(const TZC_BLOCK_TABLE& table, uint32_t id) {
    return table.blocks[id / table.entriesPerBlock] +
           size_t{id % table.entriesPerBlock} * table.entrySize;
}

// One past the highest id handed out.
inline uint32_t endId(const TZC_BLOCK_TABLE& table) {
    return table.currentBlock * table.entriesPerBlock +
           (table.entrySize ? table.usedBytes / table.entrySize : 0);
}

// What tzcBT_Initialize() takes, each by its name.
struct BlockTableShape {
    uint32_t flags = 0;
    uint32_t entrySize = 0;
    uint32_t blockSize = 0;
    uint32_t blockCapacity = 10;  // it grows
    TZC_LINK_SLOT_FUNCTION* linkSlot = nullptr;
    TZC_HASH_FUNCTION* hash = nullptr;
    TZC_MATCH_FUNCTION* match = nullptr;
    int32_t bucketCount = 0;
};
inline TZC_ERR initBlockTable(TZC_BLOCK_TABLE* table, TZC_MM* mm, const BlockTableShape& shape) {
    return tzcBT_Initialize(table, mm, shape.flags, shape.entrySize, shape.blockSize,
                            shape.blockCapacity, shape.linkSlot, shape.hash, shape.match,
                            shape.bucketCount);
}

// For ids that come from outside: null unless the id names an entry.
inline void* findEntry(const TZC_BLOCK_TABLE& table, uint32_t id) {
    if (!table.entriesPerBlock) return nullptr;
    const uint32_t block = id / table.entriesPerBlock;
    const uint32_t offset = id % table.entriesPerBlock * table.entrySize;
    const bool isHandedOut =
        block < table.currentBlock ||
        (block == table.currentBlock && offset + table.entrySize <= table.usedBytes);
    return isHandedOut ? table.blocks[block] + offset : nullptr;
}

// A block table by the type of its entries. Costs nothing to make; copy it freely.
//
//     tzc::BlockTableView<NUR_Symbol> symbols(&shader->symbalTable);
//     symbols[id].flags ...
//     for (NUR_Symbol& symbol : symbols) ...
//
// A loop meets removed entries too: the table does not mark them.
template <class T>
class BlockTableView {
  public:
    class Iterator {
      public:
        Iterator(const TZC_BLOCK_TABLE* table, uint32_t id) : table_(table), id_(id) {}
        T& operator*() const { return *static_cast<T*>(entryAt(*table_, id_)); }
        T* operator->() const { return &**this; }
        Iterator& operator++() {
            ++id_;
            return *this;
        }
        bool operator!=(const Iterator& other) const { return id_ != other.id_; }
        uint32_t id() const { return id_; }

      private:
        const TZC_BLOCK_TABLE* table_;
        uint32_t id_;
    };

    explicit BlockTableView(TZC_BLOCK_TABLE* table) : table_(table) {}

    T& operator[](uint32_t id) const { return *static_cast<T*>(entryAt(*table_, id)); }
    T* find(uint32_t id) const { return static_cast<T*>(findEntry(*table_, id)); }

    uint32_t add(const T& entry) const { return tzcBT_AddEntry(table_, &entry); }
    uint32_t addUnfound(const T& entry) const { return tzc::addUnfound(*table_, &entry, 1); }
    uint32_t addUnique(const T& entry) const { return tzcBT_AddUniqueEntry(table_, &entry); }
    uint32_t addCleared() const { return tzcBT_NewEntry(table_); }
    uint32_t search(const T& contents) const { return tzcBT_HashSearch(table_, &contents); }

    // Ids in a block's unused tail cannot occur; those that a group of entries skipped read as
    // cleared entries.
    Iterator begin() const { return Iterator(table_, 0); }
    Iterator end() const { return Iterator(table_, endId(*table_)); }

  private:
    TZC_BLOCK_TABLE* table_;
};

}  // namespace tzc
