/* The records of the hash table and the block table, which a shader embeds. Their operations belong
 * to the library. */
#ifndef TZC_TABLES_H
#define TZC_TABLES_H

#include "tzc/base.h"
#include "tzc/list.h"
#include "tzc/memory.h"

/* Keys and values are words: pointers, or numbers in their place. */
typedef uint32_t TZC_HASH_FUNCTION(const void* key);
typedef uint32_t TZC_MATCH_FUNCTION(const void* nodeKey, const void* searchedKey);

/* Kept only when the option record asks for hash-table statistics. */
typedef struct TZC_HASH_STATISTICS {
    uint32_t* histogram; /* searches by number of nodes compared; the last counter takes the rest */
    uint32_t totalProbes;
    uint32_t successfulSearches;
    uint32_t failedSearches; /* in non-empty buckets only */
    uint32_t mostFrequentProbes;
    uint32_t mostFrequentCount;
    int32_t maxIndex; /* of the histogram */
} TZC_HASH_STATISTICS;

typedef struct TZC_HASH_TABLE {
    TZC_HASH_FUNCTION* hash;
    TZC_MATCH_FUNCTION* match;
    TZC_UNI_LIST* buckets;
    int32_t bucketCount;
    uint32_t entryCount;
    TZC_HASH_STATISTICS* statistics; /* NULL unless asked for */
    TZC_MM* mm;
} TZC_HASH_TABLE;

/* Flags of a block table. */
enum {
    TZC_BT_RECYCLE = 0x1,          /* removed entries are handed out again, the last one first */
    TZC_BT_HASH_INDEX = 0x2,       /* the table finds entries by their contents */
    TZC_BT_HASH_ADDED = 0x4,       /* with a hash index: entries are indexed as they are added */
    TZC_BT_FUNCTION_SYMBOLS = 0x8, /* a mark for the table's owner */
    TZC_BT_BY_ADDRESS = 0x10,      /* removed entries are chained by address instead of by id */
};

/* The place inside an entry that holds the link to the next removed entry. */
typedef void* TZC_LINK_SLOT_FUNCTION(void* entry);

typedef struct TZC_BLOCK_TABLE {
    uint32_t flags;
    TZC_HASH_TABLE* hashIndex; /* entry address -> id; NULL without TZC_BT_HASH_INDEX */
    uint32_t entrySize;
    uint32_t blockSize; /* a power of two */
    uint32_t entriesPerBlock;
    uint32_t blockCapacity;
    uint8_t** blocks; /* blockCapacity pointers, NULL where there is no block yet */
    uint32_t currentBlock;
    uint32_t usedBytes; /* of the current block */
    union {
        uint32_t id;
        void* entry;
    } freeHead;
    TZC_LINK_SLOT_FUNCTION* linkSlot;
    TZC_MM* mm;
} TZC_BLOCK_TABLE;

#endif
