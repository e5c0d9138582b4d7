// Memory managers, all behind the TZC_MM handle. The pool (PMP) hands out no freed block again, the
// buddy system (BMS) does, and the arena (AMS) is reset as a whole.
//
// Blocks are aligned to 8 bytes at least and not cleared; the typed helpers below clear.
#pragma once

#include <cstring>
#include <type_traits>

#include "support/list.h"
#include "tzc/memory.h"

static_assert(sizeof(TZC_MM) == 16);
static_assert(sizeof(TZC_PMP) == 112 && offsetof(TZC_PMP, mm) == 96);
static_assert(sizeof(TZC_BMS) == 696 && offsetof(TZC_BMS, mm) == 680);

namespace tzc {
inline constexpr uint32_t kMinAlignment = 8;  // whatever a manager is asked for
}

// The headers in front of a pool's and an arena's memory and of a buddy block.
struct TZC_PMP_CHUNK;
struct TZC_AMS_CHUNK;
struct TZC_BMS_BLOCK;

// Arena on a buddy system.
struct TZC_AMS {
    uint8_t flags;  // bit 0: initialised
    TZC_BMS* bms;
    uint32_t alignment;
    uint32_t chunkSize;
    TZC_UNI_LIST chunks;
    TZC_AMS_CHUNK* currentChunk;
    TZC_MM mm;
};

extern "C" {

void tzcMM_Initialize(TZC_MM* mm, void* allocator, uint32_t kind);
void tzcMM_Finalize(TZC_MM* mm);
// A block that shrinks stays as it is, except in a pool without TZC_PMP_POOLED.
void* tzcMM_Realloc(TZC_MM* mm, void* block, uint32_t size);

void* tzcPMP_Alloc(TZC_PMP* pmp, uint32_t size);
void* tzcPMP_Realloc(TZC_PMP* pmp, void* block, uint32_t size);
void tzcPMP_Free(TZC_PMP* pmp, void* block);
inline uint32_t tzcPMP_GetChunkSize(const TZC_PMP* pmp) {
    return pmp->chunkSize;
}
inline bool tzcPMP_IsInitialized(const TZC_PMP* pmp) {
    return pmp->flags & TZC_PMP_INITIALIZED;
}
// Appends a chunk with room for at least `need` bytes.
TZC_PMP_CHUNK* tzcPMP_AddChunk(TZC_PMP* pmp, uint32_t need);
void tzcPMP_FreeChunk(TZC_PMP* pmp, TZC_PMP_CHUNK* chunk);
// Returns the chunk that holds nothing but `block` to the system, if there is one.
void tzcPMP_FreeChunkBlock(TZC_PMP* pmp, void* block);
// Returns every chunk that was made for one large block to the system.
void tzcPMP_ReleaseBigChunks(TZC_PMP* pmp);
// Gives all blocks of a pool with chunks back. It keeps one chunk for the next ones.
void tzcPMP_Reset(TZC_PMP* pmp);

void* tzcBMS_Alloc(TZC_BMS* bms, uint32_t size);
void* tzcBMS_Realloc(TZC_BMS* bms, void* block, uint32_t size);
void tzcBMS_Free(TZC_BMS* bms, void* block);
// Takes the smallest free block of at least this order off its list.
TZC_BMS_BLOCK* tzcBMS_GetFreeBlock(TZC_BMS* bms, uint32_t order);
// For oversized blocks, and for the large areas that the others are split from.
void* tzcBMS_AllocFromPool(TZC_BMS* bms, uint32_t size);
inline bool tzcBMS_IsInitialized(const TZC_BMS* bms) {
    return bms->flags & 1;
}

// minPayload bytes fit into one chunk; together with its header a chunk has at most 8 MiB.
TZC_ERR tzcAMS_Initialize(TZC_AMS* ams, TZC_BMS* bms, uint32_t minPayload, uint32_t alignment);
void tzcAMS_Finalize(TZC_AMS* ams);
// Everything allocated so far becomes free; the chunks are kept for reuse.
void tzcAMS_Reset(TZC_AMS* ams);
void* tzcAMS_Alloc(TZC_AMS* ams, uint32_t size);
void* tzcAMS_Realloc(TZC_AMS* ams, void* block, uint32_t size);
// Makes a chunk with room for at least `need` bytes the current one.
TZC_AMS_CHUNK* tzcAMS_AddChunk(TZC_AMS* ams, uint32_t need);
inline bool tzcAMS_IsInitialized(const TZC_AMS* ams) {
    return ams->flags & 1;
}

}  // extern "C"

namespace tzc {

// A cleared array of plain records, or null.
template <class Record>
inline Record* allocArray(TZC_MM* mm, uint64_t count) {
    static_assert(std::is_trivially_copyable_v<Record> && alignof(Record) <= 8);
    if (count > UINT32_MAX / sizeof(Record)) return nullptr;
    const uint32_t size = static_cast<uint32_t>(count * sizeof(Record));
    void* block = tzcMM_Alloc(mm, size);
    return block ? static_cast<Record*>(std::memset(block, 0, size)) : nullptr;
}

// A cleared plain record, or null.
template <class Record>
inline Record* alloc(TZC_MM* mm) {
    return allocArray<Record>(mm, 1);
}

}  // namespace tzc
