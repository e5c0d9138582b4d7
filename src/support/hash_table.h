// The hash table in the records of a shader: chained buckets with the caller's hash and match
// functions. For a map that lives in one function or pass, support/map.h is simpler.
//
// A new node goes to the head of its bucket and a search starts there, so of two keys that match,
// the one set last is found. An iteration visits the buckets in order, each from its head: the same
// insertions always give the same order. The number of buckets only grows by
// tzcHTBL_GrowIfCrowded(); size a table for its contents.
#pragma once

#include <cstdint>
#include <type_traits>

#include "support/list.h"
#include "tzc/tables.h"

static_assert(sizeof(TZC_HASH_TABLE) == 48);

struct TZC_HASH_NODE {
    TZC_UNI_LIST_NODE link;
    const void* key;
    void* value;
};
static_assert(sizeof(TZC_HASH_NODE) == 24);

struct TZC_HASH_ITERATOR {
    TZC_HASH_TABLE* table;
    TZC_UL_ITERATOR bucketIterator;
    uint32_t bucket;
    uint32_t returnedCount;
};

// What an iteration by pairs returns; a null key is its end.
struct TZC_HASH_PAIR {
    const void* key;
    void* value;
};

extern "C" {

// Fails with TZC_ERR_INVALID_ARGUMENT, the record untouched, for a bucket count below 1. A null
// match function stands for tzcHTBL_KeyEqual.
TZC_ERR tzcHTBL_Initialize(TZC_HASH_TABLE* table, TZC_MM* mm, TZC_HASH_FUNCTION* hash,
                           TZC_MATCH_FUNCTION* match, int32_t bucketCount);
TZC_HASH_TABLE* tzcHTBL_Create(TZC_MM* mm, TZC_HASH_FUNCTION* hash, TZC_MATCH_FUNCTION* match,
                               int32_t bucketCount);

// Makes *table ready for bucketCount buckets and other functions. Entries survive only when the
// table has buckets enough. They stay in their buckets, where another hash function does not find
// them: clear the table before.
TZC_ERR tzcHTBL_ReInitialize(TZC_MM* mm, TZC_HASH_TABLE** table, TZC_HASH_FUNCTION* hash,
                             TZC_MATCH_FUNCTION* match, int32_t bucketCount);
void tzcHTBL_Clear(TZC_HASH_TABLE* table);
void tzcHTBL_Finalize(TZC_HASH_TABLE* table);
void tzcHTBL_Destroy(TZC_HASH_TABLE* table);

// Nodes. RemoveNode and ReplaceNode return the key's former node, which the caller then owns.
uint32_t tzcHTBL_TestAndGetNode(TZC_HASH_TABLE* table, const void* key, TZC_HASH_NODE** node);
TZC_HASH_NODE* tzcHTBL_GetNode(TZC_HASH_TABLE* table, const void* key);
TZC_HASH_NODE* tzcHTBL_RemoveNode(TZC_HASH_TABLE* table, const void* key);
TZC_HASH_NODE* tzcHTBL_ReplaceNode(TZC_HASH_TABLE* table, const void* key, TZC_HASH_NODE* node);

// Values. Setting a present key keeps the key that the node already holds. DirectRemove frees the
// node: whoever walks the table fetches the next node first.
uint32_t tzcHTBL_DirectTestAndGet(TZC_HASH_TABLE* table, const void* key, void** value);
void* tzcHTBL_DirectGet(TZC_HASH_TABLE* table, const void* key);
TZC_ERR tzcHTBL_DirectSet(TZC_HASH_TABLE* table, const void* key, void* value);
void* tzcHTBL_DirectRemove(TZC_HASH_TABLE* table, const void* key);

uint32_t tzcHTBL_CountNodes(const TZC_HASH_TABLE* table);
// More buckets change the order of a walk, so only a table that is far too full gets them.
void tzcHTBL_GrowIfCrowded(TZC_HASH_TABLE* table);
TZC_ERR tzcHTBL_Copy(TZC_HASH_TABLE* destination, TZC_HASH_TABLE* source);

// First does not go back to the first bucket: each walk begins with Init. Last gives the node that
// a walk ends with, wherever this one is.
void tzcHTBLIterator_Init(TZC_HASH_ITERATOR* iterator, TZC_HASH_TABLE* table);
TZC_HASH_NODE* tzcHTBLIterator_First(TZC_HASH_ITERATOR* iterator);
TZC_HASH_NODE* tzcHTBLIterator_Next(TZC_HASH_ITERATOR* iterator);
TZC_HASH_NODE* tzcHTBLIterator_Last(TZC_HASH_ITERATOR* iterator);
TZC_HASH_PAIR tzcHTBLIterator_DirectFirst(TZC_HASH_ITERATOR* iterator);
TZC_HASH_PAIR tzcHTBLIterator_DirectNext(TZC_HASH_ITERATOR* iterator);
const void* tzcHTBLIterator_DirectLast(TZC_HASH_ITERATOR* iterator);  // the key alone

uint32_t tzcHTBL_HashIdentity(const void* key);
uint32_t tzcHTBL_HashPointer(const void* key);
uint32_t tzcHTBL_HashString(const void* key);
uint32_t tzcHTBL_KeyEqual(const void* nodeKey, const void* searchedKey);
uint32_t tzcHTBL_StringKeyEqual(const void* nodeKey, const void* searchedKey);

inline void tzcHTBL_InitializeKeyNode(TZC_HASH_NODE* node, const void* key) {
    *node = {{}, key, nullptr};
}
inline void tzcHTBL_InitializeKeyValueNode(TZC_HASH_NODE* node, const void* key, void* value) {
    *node = {{}, key, value};
}
inline const void* tzcHTBL_GetNodeKey(const TZC_HASH_NODE* node) {
    return node->key;
}
inline void* tzcHTBL_GetNodeValue(const TZC_HASH_NODE* node) {
    return node->value;
}
inline void tzcHTBL_SetNodeValue(TZC_HASH_NODE* node, void* value) {
    node->value = value;
}

}  // extern "C"

namespace tzc {

// As tzcHTBL_HashString gives it.
constexpr uint32_t hashText(const char* text) {
    uint32_t hash = 0x4E67C6A7;
    for (; *text; ++text) hash ^= (hash << 5) + (hash >> 2) + static_cast<uint8_t>(*text);
    return hash & 0x7FFFFFFF;
}

// For a key that has this hash, and is not there yet.
void addNode(TZC_HASH_TABLE& table, uint32_t hash, TZC_HASH_NODE* node);
// tzcHTBL_DirectSet() for a key that is not there yet.
TZC_ERR setNew(TZC_HASH_TABLE& table, const void* key, void* value);

// Keys and values are words: a pointer as it is, a number or an enum by its value.
template <class T>
void* toWord(T value) {
    static_assert(sizeof(T) <= sizeof(void*));
    if constexpr (std::is_pointer_v<T>) {
        return const_cast<void*>(static_cast<const void*>(value));
    } else {
        return reinterpret_cast<void*>(static_cast<uintptr_t>(value));
    }
}

template <class T>
T fromWord(const void* word) {
    if constexpr (std::is_pointer_v<T>) {
        return static_cast<T>(const_cast<void*>(word));
    } else {
        return static_cast<T>(reinterpret_cast<uintptr_t>(word));
    }
}

// A hash table read and written by the types that it holds. Costs nothing to make; copy it freely.
//
//     tzc::HashTableView<NUR_Inst*, uint32_t> positions(table);
//     positions.set(inst, 7);
//     for (auto [inst, position] : positions) ...
template <class Key, class Value>
class HashTableView {
  public:
    struct Entry {
        Key key;
        Value value;
    };

    // Knows the node to come, so the entry just read may be removed from the table.
    class Iterator {
      public:
        Iterator() = default;
        explicit Iterator(TZC_HASH_TABLE* table) {
            tzcHTBLIterator_Init(&walk_, table);
            next_ = tzcHTBLIterator_First(&walk_);
            ++*this;
        }
        Entry operator*() const {
            return {fromWord<Key>(node_->key), fromWord<Value>(node_->value)};
        }
        Iterator& operator++() {
            node_ = next_;
            if (next_) next_ = tzcHTBLIterator_Next(&walk_);
            return *this;
        }
        bool operator!=(const Iterator& other) const { return node_ != other.node_; }

      private:
        TZC_HASH_ITERATOR walk_{};
        TZC_HASH_NODE* node_ = nullptr;
        TZC_HASH_NODE* next_ = nullptr;
    };

    explicit HashTableView(TZC_HASH_TABLE* table) : table_(table) {}

    uint32_t size() const { return table_->entryCount; }
    bool contains(Key key) const { return tzcHTBL_DirectTestAndGet(table_, toWord(key), nullptr); }

    // The value of an absent key is null or 0.
    Value get(Key key) const { return fromWord<Value>(tzcHTBL_DirectGet(table_, toWord(key))); }
    bool find(Key key, Value* value) const {
        void* word;
        if (!tzcHTBL_DirectTestAndGet(table_, toWord(key), &word)) return false;
        *value = fromWord<Value>(word);
        return true;
    }
    TZC_ERR set(Key key, Value value) const {
        return tzcHTBL_DirectSet(table_, toWord(key), toWord(value));
    }
    Value remove(Key key) const {
        return fromWord<Value>(tzcHTBL_DirectRemove(table_, toWord(key)));
    }

    Iterator begin() const { return Iterator(table_); }
    Iterator end() const { return Iterator(); }

  private:
    TZC_HASH_TABLE* table_;
};

}  // namespace tzc
