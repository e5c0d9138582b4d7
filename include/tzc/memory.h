/* Memory managers: every record of a shader or a pass comes from one of these through its TZC_MM.
 *
 * The records are the caller's; their fields are private to the managers. */
#ifndef TZC_MEMORY_H
#define TZC_MEMORY_H

#include "tzc/base.h"
#include "tzc/list.h"

TZC_BEGIN_DECLS

enum {
    TZC_MM_POOL = 0,
    TZC_MM_BUDDY = 1,
    TZC_MM_ARENA = 2,
};

/* The handle that allocations go through. It is embedded in its manager. */
typedef struct TZC_MM {
    uint32_t kind;
    void* allocator; /* the TZC_PMP, the TZC_BMS, or an arena, which only the library has */
} TZC_MM;

/* Where a pool takes its memory from. */
typedef struct TZC_PMP_ALLOCATORS {
    void* (*allocate)(size_t size);
    void* (*reallocate)(void* block, size_t size);
    void (*free)(void* block);
} TZC_PMP_ALLOCATORS;

enum {
    TZC_PMP_POOLED = 0x1, /* blocks are carved from chunks and live as long as the pool */
    TZC_PMP_INITIALIZED = 0x2,
};

/* Primary memory pool. */
typedef struct TZC_PMP {
    uint8_t flags;
    TZC_PMP_ALLOCATORS allocators;
    uint32_t id;
    uint32_t chunkSize;
    uint32_t alignment;
    TZC_BI_LIST chunks; /* the tail is the one blocks are carved from */
    TZC_BI_LIST blocks; /* without TZC_PMP_POOLED */
    TZC_MM mm;
} TZC_PMP;

#define TZC_BMS_ORDER_COUNT 25

/* Buddy memory system: power-of-two blocks that can be freed, carved from a pool. */
typedef struct TZC_BMS {
    uint8_t flags; /* bit 0: initialised */
    TZC_PMP* pool;
    uint32_t id;
    TZC_BI_LIST freeBlocks[TZC_BMS_ORDER_COUNT]; /* by order: the block spans 2^order bytes */
    uint32_t dirtyOrders;   /* bit k: a block of order k was freed since the last merge */
    TZC_UNI_LIST bigBlocks; /* blocks larger than the pool's chunks */
    uint32_t bytesInUse;
    uint32_t peakBytesInUse;
    uint32_t freeBytes;
    uint32_t oversizedBytes; /* these three count blocks that are too large for any order */
    uint32_t oversizedAllocated;
    uint32_t oversizedFreed;
    TZC_MM mm;
} TZC_BMS;

/* Memory is not cleared. NULL when there is none left. */
TZC_API void* tzcMM_Alloc(TZC_MM* mm, uint32_t size);
TZC_API void tzcMM_Free(TZC_MM* mm, void* block);

/* `allocators` may be NULL for the standard runtime's. The alignment is a power of two; `flags` is
 * 0 or TZC_PMP_POOLED. */
TZC_API TZC_ERR tzcPMP_Intialize(TZC_PMP* pmp, const TZC_PMP_ALLOCATORS* allocators,
                                 uint32_t chunkSize, uint32_t alignment, uint32_t flags);
/* Releases everything allocated from the pool. */
TZC_API TZC_ERR tzcPMP_Finalize(TZC_PMP* pmp);

/* To be finalised before its pool. */
TZC_API TZC_ERR tzcBMS_Initialize(TZC_BMS* bms, TZC_PMP* pool);
/* The memory stays in the pool; with releaseBigBlocks the blocks larger than the pool's chunks go
 * back to the system at once. */
TZC_API void tzcBMS_Finalize(TZC_BMS* bms, uint32_t releaseBigBlocks);

TZC_END_DECLS

#endif
