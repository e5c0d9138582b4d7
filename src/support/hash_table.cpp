/*
 * Maps keys to values through an array of singly linked lists: the hash modulo the bucket count
 * picks the list, and the match function picks the node in it. Lookups and removals share one
 * search, which also feeds the statistics if the table has them; insertions go through one
 * function that keeps entryCount in step. A table must be initialized before a key is looked up,
 * and again after it is finalized, since no buckets are left then. Iterators hold a bucket index
 * and a place in that bucket's list, so the table must not grow during a walk.
 */
#include "support/hash_table.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "support/memory.h"
#include "support/try.h"
#include "tzc/options.h"

namespace {

// With 9 buckets, hash 23 goes to bucket 5. The count must not be 0, as it is in a finalized
// table.
TZC_UNI_LIST* bucketAt(const TZC_HASH_TABLE* table, uint32_t hash) {
    return &table->buckets[hash % static_cast<uint32_t>(table->bucketCount)];
}
TZC_UNI_LIST* bucketOf(const TZC_HASH_TABLE* table, const void* key) {
    return bucketAt(table, table->hash(key));
}

// The span keeps the array that the table has at this moment; tzcHTBL_GrowIfCrowded relies on that
// to reach the old buckets after the table has got new ones.
std::span<TZC_UNI_LIST> bucketsOf(const TZC_HASH_TABLE* table) {
    return {table->buckets, static_cast<size_t>(table->bucketCount)};
}

void freeStatistics(TZC_MM* mm, TZC_HASH_STATISTICS* statistics) {
    if (!statistics) return;
    tzcMM_Free(mm, statistics->histogram);
    tzcMM_Free(mm, statistics);
}

TZC_HASH_STATISTICS* createStatistics(TZC_MM* mm, uint32_t maxIndex) {
    // The record holds the index as a signed 32-bit number, which a larger one would not fit.
    if (maxIndex > INT32_MAX) return nullptr;
    auto* statistics = tzc::alloc<TZC_HASH_STATISTICS>(mm);
    if (!statistics) return nullptr;
    statistics->maxIndex = static_cast<int32_t>(maxIndex);
    // One counter more than maxIndex, which is itself a valid index: 7 gives the counters 0 to 7.
    statistics->histogram = tzc::allocArray<uint32_t>(mm, uint64_t{maxIndex} + 1);
    if (statistics->histogram) return statistics;
    tzcMM_Free(mm, statistics);
    return nullptr;
}

// The last counter also takes the searches with more probes: with a maxIndex of 7, a search of 12
// probes counts in cell 7. A search in an empty bucket is no failed search, though it counts in
// cell 0.
void countSearch(TZC_HASH_STATISTICS* statistics, uint32_t probes, bool found) {
    if (found) {
        ++statistics->successfulSearches;
    } else if (probes > 0) {
        ++statistics->failedSearches;
    }
    const uint32_t searches =
        ++statistics->histogram[std::min(probes, static_cast<uint32_t>(statistics->maxIndex))];
    // Of equally frequent probe counts a failed search wins, a successful one does not.
    const bool mostFrequent = found ? searches > statistics->mostFrequentCount
                                    : probes > 0 && searches >= statistics->mostFrequentCount;
    if (mostFrequent) {
        statistics->mostFrequentCount = searches;
        statistics->mostFrequentProbes = probes;
    }
}

// Only a search whose result is used counts as one; every node compared counts.
TZC_HASH_NODE* search(const TZC_HASH_TABLE* table, const TZC_UNI_LIST* bucket, const void* key,
                      bool resultUsed = true) {
    TZC_HASH_NODE* found = nullptr;
    uint32_t probes = 0;
    for (auto* node : tzc::listOf<TZC_HASH_NODE>(*bucket)) {
        ++probes;
        // The key in the node is passed first and the searched one second, which matters to a
        // match function that treats them differently.
        if (table->match(node->key, key)) {
            found = node;
            break;
        }
    }
    // The statistics hang on a pointer, so even a lookup in a const table updates them.
    if (table->statistics) {
        table->statistics->totalProbes += probes;
        if (resultUsed) countSearch(table->statistics, probes, found);
    }
    return found;
}

// Does not look for an equal key; an older node with one stays in the list, hidden behind this
// one.
void prepend(TZC_HASH_TABLE* table, TZC_UNI_LIST* bucket, TZC_HASH_NODE* node) {
    tzcUNILST_Prepend(bucket, &node->link);
    ++table->entryCount;
}

TZC_ERR prependNew(TZC_HASH_TABLE* table, TZC_UNI_LIST* bucket, const void* key, void* value) {
    auto* node = static_cast<TZC_HASH_NODE*>(tzcMM_Alloc(table->mm, sizeof(TZC_HASH_NODE)));
    if (!node) return TZC_ERR_OUT_OF_MEMORY;
    tzcHTBL_InitializeKeyValueNode(node, key, value);
    prepend(table, bucket, node);
    return TZC_OK;
}

// Takes out the first match only, so an older node with an equal key comes to light again. The
// node is not freed; that is up to the caller.
TZC_HASH_NODE* remove(TZC_HASH_TABLE* table, TZC_UNI_LIST* bucket, const void* key) {
    TZC_HASH_NODE* node = search(table, bucket, key);
    if (!node) return nullptr;
    tzcUNILST_Remove(bucket, &node->link);
    --table->entryCount;
    return node;
}

// Starts at the iterator's current bucket and skips empty ones. The list iterator is left standing
// on the returned node, from where tzcHTBLIterator_Next goes on.
TZC_HASH_NODE* firstFromBucket(TZC_HASH_ITERATOR* iterator) {
    const auto buckets = bucketsOf(iterator->table);
    for (; iterator->bucket < buckets.size(); ++iterator->bucket) {
        tzcULIterator_Init(&iterator->bucketIterator, &buckets[iterator->bucket]);
        if (auto* node = tzcULIterator_First(&iterator->bucketIterator)) {
            ++iterator->returnedCount;
            return reinterpret_cast<TZC_HASH_NODE*>(node);
        }
    }
    return nullptr;
}

TZC_HASH_PAIR pairOf(const TZC_HASH_NODE* node) {
    return node ? TZC_HASH_PAIR{node->key, node->value} : TZC_HASH_PAIR{};
}

}  // namespace

TZC_ERR tzcHTBL_Initialize(TZC_HASH_TABLE* table, TZC_MM* mm, TZC_HASH_FUNCTION* hash,
                           TZC_MATCH_FUNCTION* match, int32_t bucketCount) {
    if (bucketCount < 1) return TZC_ERR_INVALID_ARGUMENT;
    // No list is set up here, so allocArray has to deliver them empty.
    auto* buckets = tzc::allocArray<TZC_UNI_LIST>(mm, static_cast<uint32_t>(bucketCount));
    if (!buckets) return TZC_ERR_OUT_OF_MEMORY;

    TZC_HASH_STATISTICS* statistics = nullptr;
    const uint32_t* options = ztGetOptimizerOption();
    // Without this option the statistics stay null, which turns off the counting in each search.
    if (options[ztOPTION_DUMP_HASH_TABLES]) {
        statistics = createStatistics(mm, options[ztOPTION_HASH_HISTOGRAM_SIZE]);
        if (!statistics) {
            // The record is written only at the end, so the buckets would be lost if they were not
            // freed here.
            tzcMM_Free(mm, buckets);
            return TZC_ERR_OUT_OF_MEMORY;
        }
    }
    *table = {hash, match ? match : tzcHTBL_KeyEqual, buckets, bucketCount, 0, statistics, mm};
    return TZC_OK;
}

TZC_HASH_TABLE* tzcHTBL_Create(TZC_MM* mm, TZC_HASH_FUNCTION* hash, TZC_MATCH_FUNCTION* match,
                               int32_t bucketCount) {
    // Built on the stack first and then copied. The copy takes over the buckets and statistics, so
    // the local record is finalized only when there is no copy.
    TZC_HASH_TABLE table;
    if (tzcHTBL_Initialize(&table, mm, hash, match, bucketCount) != TZC_OK) return nullptr;
    auto* created = tzc::alloc<TZC_HASH_TABLE>(mm);
    if (created) {
        *created = table;
    } else {
        tzcHTBL_Finalize(&table);
    }
    return created;
}

TZC_ERR tzcHTBL_ReInitialize(TZC_MM* mm, TZC_HASH_TABLE** table, TZC_HASH_FUNCTION* hash,
                             TZC_MATCH_FUNCTION* match, int32_t bucketCount) {
    TZC_HASH_TABLE* old = *table;
    if (!old) {
        *table = tzcHTBL_Create(mm, hash, match, bucketCount);
        return *table ? TZC_OK : TZC_ERR_OUT_OF_MEMORY;
    }
    // Asking for 10 buckets when there are 16 keeps the 16 and their nodes, and changes the
    // functions alone.
    if (old->bucketCount >= bucketCount) {
        old->hash = hash;
        old->match = match ? match : tzcHTBL_KeyEqual;
        return TZC_OK;
    }
    TZC_HASH_TABLE larger;
    // The new buckets come before the old ones go, so a failure leaves the table as it was. The
    // memory is that of the old table, not the mm passed in.
    TZC_TRY(tzcHTBL_Initialize(&larger, old->mm, hash, match, bucketCount));
    tzcHTBL_Finalize(old);
    *old = larger;
    return TZC_OK;
}

// Keeps the buckets, their number and the functions. In a table of the buddy system the nodes are
// freed here, also those that a caller has added, so they must come from the table's own memory
// manager.
void tzcHTBL_Clear(TZC_HASH_TABLE* table) {
    // Only the buddy system takes single nodes back.
    const bool freeNodes = table->mm && table->mm->kind == TZC_MM_BUDDY;
    for (TZC_UNI_LIST& bucket : bucketsOf(table)) {
        if (freeNodes) {
            while (auto* node = tzcUNILST_RemoveHead(&bucket)) tzcMM_Free(table->mm, node);
        } else {
            tzcUNILST_Initialize0(&bucket);
        }
    }
    if (TZC_HASH_STATISTICS* statistics = table->statistics) {
        // Only the histogram and its size outlast the reset of the record; its counters are
        // therefore cleared separately.
        std::fill_n(statistics->histogram, size_t(statistics->maxIndex) + 1, 0);
        *statistics = {.histogram = statistics->histogram, .maxIndex = statistics->maxIndex};
    }
    table->entryCount = 0;
}

void tzcHTBL_Finalize(TZC_HASH_TABLE* table) {
    // Already finalized: a second call does nothing.
    if (!table->buckets) return;
    // Must come before the frees, as it goes through the buckets and the statistics. The record
    // then keeps mm, which tzcHTBL_Destroy and tzcHTBL_ReInitialize still need.
    tzcHTBL_Clear(table);
    freeStatistics(table->mm, table->statistics);
    tzcMM_Free(table->mm, table->buckets);
    *table = {.match = table->match, .mm = table->mm};
}

void tzcHTBL_Destroy(TZC_HASH_TABLE* table) {
    if (!table) return;
    tzcHTBL_Finalize(table);
    tzcMM_Free(table->mm, table);
}

uint32_t tzcHTBL_TestAndGetNode(TZC_HASH_TABLE* table, const void* key, TZC_HASH_NODE** node) {
    // Without a place for the node, only presence is asked for: the probes are counted, but not
    // the search.
    TZC_HASH_NODE* found = search(table, bucketOf(table, key), key, node != nullptr);
    if (node) *node = found;
    return found != nullptr;
}

TZC_HASH_NODE* tzcHTBL_GetNode(TZC_HASH_TABLE* table, const void* key) {
    return search(table, bucketOf(table, key), key);
}

TZC_HASH_NODE* tzcHTBL_RemoveNode(TZC_HASH_TABLE* table, const void* key) {
    return remove(table, bucketOf(table, key), key);
}

TZC_HASH_NODE* tzcHTBL_ReplaceNode(TZC_HASH_TABLE* table, const void* key, TZC_HASH_NODE* node) {
    TZC_UNI_LIST* bucket = bucketOf(table, key);
    // Removed before the new node goes in, or the search would find that one. An absent key gives
    // null, and the node is added all the same.
    TZC_HASH_NODE* old = remove(table, bucket, key);
    prepend(table, bucket, node);
    return old;
}

uint32_t tzcHTBL_DirectTestAndGet(TZC_HASH_TABLE* table, const void* key, void** value) {
    const TZC_HASH_NODE* node = tzcHTBL_GetNode(table, key);
    // An absent key gives null here, as a stored null does; the return value tells them apart.
    if (value) *value = node ? node->value : nullptr;
    return node != nullptr;
}

void* tzcHTBL_DirectGet(TZC_HASH_TABLE* table, const void* key) {
    const TZC_HASH_NODE* node = tzcHTBL_GetNode(table, key);
    return node ? node->value : nullptr;
}

TZC_ERR tzcHTBL_DirectSet(TZC_HASH_TABLE* table, const void* key, void* value) {
    TZC_UNI_LIST* bucket = bucketOf(table, key);
    if (TZC_HASH_NODE* node = search(table, bucket, key)) {
        // Changes the node in place, so it needs no memory and the order of a walk stays the same.
        node->value = value;
        return TZC_OK;
    }
    return prependNew(table, bucket, key, value);
}

// Without statistics no search is made, so a key that is present after all would get a second
// node.
TZC_ERR tzc::setNew(TZC_HASH_TABLE& table, const void* key, void* value) {
    if (table.statistics) return tzcHTBL_DirectSet(&table, key, value);  // they tell of the search
    return prependNew(&table, bucketOf(&table, key), key, value);
}

// The hash must be the one that the table's own function gives for the node's key, or lookups go
// to another bucket.
void tzc::addNode(TZC_HASH_TABLE& table, uint32_t hash, TZC_HASH_NODE* node) {
    prepend(&table, bucketAt(&table, hash), node);
}

// Without memory for more buckets, the table stays as it is.
void tzcHTBL_GrowIfCrowded(TZC_HASH_TABLE* table) {
    constexpr uint32_t kCrowded = 4;
    const auto old = bucketsOf(table);
    // With 8 buckets, 31 entries change nothing and 32 lead to 65 buckets. The second test keeps
    // the new count within a signed 32-bit number.
    if (table->entryCount / kCrowded < old.size() || old.size() > INT32_MAX / 8) return;
    // An odd number, so that all bits of a hash count: the low ones of many are alike.
    const size_t count = 2 * kCrowded * old.size() + 1;
    auto* buckets = tzc::allocArray<TZC_UNI_LIST>(table->mm, count);
    if (!buckets) return;
    // Set before the nodes move, since bucketOf reads both fields.
    table->buckets = buckets;
    table->bucketCount = static_cast<int32_t>(count);
    for (TZC_UNI_LIST& bucket : old) {
        // Appended, they keep their order: the newest of equal keys is found first.
        while (auto* link = tzcUNILST_RemoveHead(&bucket)) {
            // Hashes each key anew, so whatever the keys point to must still be there.
            tzcUNILST_Append(bucketOf(table, reinterpret_cast<TZC_HASH_NODE*>(link)->key), link);
        }
    }
    // Only the old array goes; its nodes now hang in the new buckets.
    tzcMM_Free(table->mm, old.data());
}

void* tzcHTBL_DirectRemove(TZC_HASH_TABLE* table, const void* key) {
    TZC_HASH_NODE* node = tzcHTBL_RemoveNode(table, key);
    if (!node) return nullptr;
    // Read before the node is freed. A null result can also mean that the key was absent.
    void* value = node->value;
    tzcMM_Free(table->mm, node);
    return value;
}

// Counts by walking through all the lists rather than trusting entryCount.
uint32_t tzcHTBL_CountNodes(const TZC_HASH_TABLE* table) {
    uint32_t count = 0;
    if (!table) return 0;
    for (const TZC_UNI_LIST& bucket : bucketsOf(table)) {
        for ([[maybe_unused]] auto* node : tzc::listOf<TZC_HASH_NODE>(bucket)) ++count;
    }
    return count;
}

TZC_ERR tzcHTBL_Copy(TZC_HASH_TABLE* destination, TZC_HASH_TABLE* source) {
    if (!destination->buckets) return TZC_ERR_INVALID_ARGUMENT;
    // The source must be another table, as this would empty it.
    tzcHTBL_Clear(destination);
    for (const TZC_UNI_LIST& bucket : bucketsOf(source)) {
        for (const auto* node : tzc::listOf<TZC_HASH_NODE>(bucket)) {
            // The destination's own functions and memory are used, and what keys and values point
            // to is shared. Each node goes to the head, so with equal functions and bucket counts
            // a bucket holding X, Y becomes Y, X. After a failure, the entries copied so far
            // remain.
            TZC_TRY(tzcHTBL_DirectSet(destination, node->key, node->value));
        }
    }
    return TZC_OK;
}

void tzcHTBLIterator_Init(TZC_HASH_ITERATOR* iterator, TZC_HASH_TABLE* table) {
    *iterator = {.table = table};
}

TZC_HASH_NODE* tzcHTBLIterator_First(TZC_HASH_ITERATOR* iterator) {
    return firstFromBucket(iterator);
}

TZC_HASH_NODE* tzcHTBLIterator_Next(TZC_HASH_ITERATOR* iterator) {
    if (auto* node = tzcULIterator_Next(&iterator->bucketIterator)) {
        ++iterator->returnedCount;
        return reinterpret_cast<TZC_HASH_NODE*>(node);
    }
    // The test stops the index at the bucket count, however often Next is called after the end.
    if (iterator->bucket < static_cast<uint32_t>(iterator->table->bucketCount)) ++iterator->bucket;
    return firstFromBucket(iterator);
}

// Looks from the last bucket backwards for one that is not empty and takes its tail. The iterator
// itself does not move.
TZC_HASH_NODE* tzcHTBLIterator_Last(TZC_HASH_ITERATOR* iterator) {
    const auto buckets = bucketsOf(iterator->table);
    const auto last =
        std::find_if(buckets.rbegin(), buckets.rend(),
                     [](const TZC_UNI_LIST& bucket) { return !tzcUNILST_IsEmpty(&bucket); });
    return last == buckets.rend() ? nullptr : reinterpret_cast<TZC_HASH_NODE*>(last->tail);
}

TZC_HASH_PAIR tzcHTBLIterator_DirectFirst(TZC_HASH_ITERATOR* iterator) {
    return pairOf(tzcHTBLIterator_First(iterator));
}

TZC_HASH_PAIR tzcHTBLIterator_DirectNext(TZC_HASH_ITERATOR* iterator) {
    return pairOf(tzcHTBLIterator_Next(iterator));
}

const void* tzcHTBLIterator_DirectLast(TZC_HASH_ITERATOR* iterator) {
    return pairOf(tzcHTBLIterator_Last(iterator)).key;
}

// Keeps the low 32 bits. Keys that differ only above them share a bucket, and the match function
// has to tell them apart.
uint32_t tzcHTBL_HashIdentity(const void* key) {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(key));
}

// The two lowest bits are 0 in addresses aligned to 4 bytes and would leave buckets unused: 0x1000
// and 0x1004 give 0x400 and 0x401.
uint32_t tzcHTBL_HashPointer(const void* key) {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(key) >> 2);
}

// Goes with tzcHTBL_StringKeyEqual: the default match compares addresses and would miss the same
// text stored elsewhere.
uint32_t tzcHTBL_HashString(const void* key) {
    return tzc::hashText(static_cast<const char*>(key));
}

uint32_t tzcHTBL_KeyEqual(const void* nodeKey, const void* searchedKey) {
    return nodeKey == searchedKey;
}

// Both keys must be zero-terminated strings and not null.
uint32_t tzcHTBL_StringKeyEqual(const void* nodeKey, const void* searchedKey) {
    return std::strcmp(static_cast<const char*>(nodeKey), static_cast<const char*>(searchedKey)) ==
           0;
}
