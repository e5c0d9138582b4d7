// The handle in front of the managers, and the primary memory pool, in one file because nearly
// every allocation goes from the one straight into the other.
//
// A pool carves its blocks one after the other from the tail chunk, and uses none again. Until it
// ends or is reset, only whole chunks go back: those that one large block has for itself.
//
// The size that the caller asked for stands in the four bytes before each block. A chunk's payload
// starts four bytes before a multiple of the alignment, so that the blocks are the aligned ones.
#include <algorithm>
#include <bit>
#include <cstdlib>
#include <utility>

#include "support/block_size.h"
#include "support/chunk_store.h"
#include "support/memory.h"
#include "support/numeric.h"
#include "support/poison.h"

using tzc::kSizeWord;

// It stands behind a ChunkHead.
struct TZC_PMP_CHUNK {
    TZC_BI_LIST_NODE links;
    uint8_t* free;
    uint8_t* end;

    uint32_t freeBytes() const { return static_cast<uint32_t>(end - free); }
};

namespace {

constexpr uint32_t kLargestGrownChunk = 64 * 1024;

uint64_t spaceFor(const TZC_PMP* pmp, uint32_t size) {
    return tzc::alignUp(uint64_t{size} + kSizeWord, pmp->alignment);
}

uint8_t* payloadOf(const TZC_PMP* pmp, TZC_PMP_CHUNK* chunk) {
    const auto behindHead = reinterpret_cast<uintptr_t>(chunk + 1);
    const uint64_t firstBlock = tzc::alignUp(behindHead + kSizeWord, pmp->alignment);
    return reinterpret_cast<uint8_t*>(chunk + 1) + (firstBlock - kSizeWord - behindHead);
}

// Whether one block took the whole payload, so that the chunk can go back with it.
bool holdsOneBlock(const TZC_PMP* pmp, TZC_PMP_CHUNK* chunk) {
    if (chunk->freeBytes()) return false;
    uint8_t* payload = payloadOf(pmp, chunk);
    return payload + spaceFor(pmp, tzc::sizeOfBlock(payload + kSizeWord)) == chunk->end;
}

// The payload of the next chunk that is not made for one large block. The first chunks double, so
// that a large pool seldom asks its allocator; the size words come on top, as two blocks of half a
// chunk would else not fit.
uint32_t usualPayload(const TZC_PMP* pmp) {
    const uint64_t doubled = uint64_t{pmp->chunkSize}
                             << std::min(tzcBILST_GetNodeCount(&pmp->chunks), 3u);
    const uint64_t size = std::min<uint64_t>(doubled, std::max(pmp->chunkSize, kLargestGrownChunk));
    return static_cast<uint32_t>(std::min<uint64_t>(size + size / 64, UINT32_MAX));
}

void* carve(TZC_PMP_CHUNK* chunk, uint32_t size, uint64_t space) {
    void* block = chunk->free + kSizeWord;
    chunk->free += space;  // first: as far as the compiler knows, the size word could change `free`
    return tzc::handOut(block, size);
}

// Only the runtime's own blocks are exchanged between pools.
bool usesStore(const TZC_PMP* pmp) {
    return pmp->allocators.allocate == malloc;
}

// The caller's allocator may hand the memory out again.
void release(TZC_PMP* pmp, TZC_PMP_CHUNK* chunk) {
    tzc::unpoison(chunk, static_cast<size_t>(chunk->end - reinterpret_cast<uint8_t*>(chunk)));
    tzc::ChunkHead* head = reinterpret_cast<tzc::ChunkHead*>(chunk) - 1;
    usesStore(pmp) ? tzc::ChunkStore::giveBack(head) : pmp->allocators.free(head);
}

// An older chunk with the room, off its place in the list. Only the newest are looked at: a large
// shader has thousands of chunks, nearly all of them full.
TZC_PMP_CHUNK* takeIdleChunk(TZC_PMP* pmp, uint32_t space) {
    int toSearch = 8;
    for (TZC_BI_LIST_NODE* node = pmp->chunks.tail; node && toSearch--; node = node->prev) {
        auto* chunk = reinterpret_cast<TZC_PMP_CHUNK*>(node);
        if (chunk->freeBytes() < space) continue;
        tzcBILST_Remove(&pmp->chunks, node);
        return chunk;
    }
    return nullptr;
}

// ---- pools without chunks: each block is the system allocator's, with a record that finds it.
// Blocks of no bytes get one: the standard runtime answers NULL, or frees, for a size of 0.

void* allocateSeparately(TZC_PMP* pmp, uint32_t size) {
    void* block = pmp->allocators.allocate(std::max(size, 1u));
    if (!block) return nullptr;
    auto* record = static_cast<TZC_BI_LIST_DATA_NODE*>(
        pmp->allocators.allocate(sizeof(TZC_BI_LIST_DATA_NODE)));
    if (!record) {
        pmp->allocators.free(block);
        return nullptr;
    }
    tzcBLDNODE_Initialize(record, block);
    tzcBILST_Append(&pmp->blocks, &record->links);
    return block;
}

TZC_BI_LIST_DATA_NODE* recordOf(const TZC_PMP* pmp, void* block) {
    for (auto* record : tzc::listOf<TZC_BI_LIST_DATA_NODE>(pmp->blocks))
        if (record->userData == block) return record;
    return nullptr;
}

void freeSeparately(TZC_PMP* pmp, TZC_BI_LIST_DATA_NODE* record) {
    tzcBILST_Remove(&pmp->blocks, &record->links);
    pmp->allocators.free(record->userData);
    pmp->allocators.free(record);
}

// Apart from the common path, which then needs no stack frame.
[[gnu::noinline]] void* allocateElsewhere(TZC_PMP* pmp, uint32_t size, uint64_t space) {
    if (!tzcPMP_IsInitialized(pmp)) return nullptr;
    if (!(pmp->flags & TZC_PMP_POOLED)) return allocateSeparately(pmp, size);
    if (space > UINT32_MAX) return nullptr;

    const uint32_t need = static_cast<uint32_t>(space);
    auto* chunk = tzc::tailOf<TZC_PMP_CHUNK>(pmp->chunks);
    if (!chunk || chunk->freeBytes() < need) {
        chunk = takeIdleChunk(pmp, need);
        if (chunk)
            tzcBILST_Append(&pmp->chunks, &chunk->links);
        else
            chunk = tzcPMP_AddChunk(pmp, need);
        if (!chunk) return nullptr;
    }
    return carve(chunk, size, need);
}

}  // namespace

TZC_ERR tzcPMP_Intialize(TZC_PMP* pmp, const TZC_PMP_ALLOCATORS* allocators, uint32_t chunkSize,
                         uint32_t alignment, uint32_t flags) {
    *pmp = {};
    tzcMM_Initialize(&pmp->mm, pmp, TZC_MM_POOL);
    if (!std::has_single_bit(alignment)) return TZC_ERR_INVALID_ARGUMENT;

    pmp->allocators = allocators ? *allocators : TZC_PMP_ALLOCATORS{malloc, realloc, free};
    pmp->id = tzc::newPoolId();
    pmp->chunkSize = chunkSize;
    pmp->alignment = std::max(alignment, tzc::kMinAlignment);
    if ((flags & TZC_PMP_POOLED) && !tzcPMP_AddChunk(pmp, chunkSize)) return TZC_ERR_OUT_OF_MEMORY;
    pmp->flags = (flags & TZC_PMP_POOLED) | TZC_PMP_INITIALIZED;
    return TZC_OK;
}

TZC_ERR tzcPMP_Finalize(TZC_PMP* pmp) {
    if (!tzcPMP_IsInitialized(pmp)) return TZC_OK;
    for (TZC_BI_LIST_NODE* chunk = pmp->chunks.head; chunk;) {
        TZC_BI_LIST_NODE* next = chunk->next;
        release(pmp, reinterpret_cast<TZC_PMP_CHUNK*>(chunk));
        chunk = next;
    }
    tzcBILST_Initialize0(&pmp->chunks);
    while (auto* record = tzc::headOf<TZC_BI_LIST_DATA_NODE>(pmp->blocks))
        freeSeparately(pmp, record);
    tzcMM_Finalize(&pmp->mm);
    pmp->flags = 0;
    return TZC_OK;
}

void* tzcPMP_Alloc(TZC_PMP* pmp, uint32_t size) {
    const uint64_t space = spaceFor(pmp, size);
    auto* chunk = tzc::tailOf<TZC_PMP_CHUNK>(pmp->chunks);
    if (chunk && reinterpret_cast<uintptr_t>(chunk->free) + space <=
                     reinterpret_cast<uintptr_t>(chunk->end)) [[likely]]
        return carve(chunk, size, space);
    return allocateElsewhere(pmp, size, space);
}

void* tzcPMP_Realloc(TZC_PMP* pmp, void* block, uint32_t size) {
    if (!block) return tzcPMP_Alloc(pmp, size);
    if (!(pmp->flags & TZC_PMP_POOLED)) {
        TZC_BI_LIST_DATA_NODE* record = recordOf(pmp, block);
        void* moved = record ? pmp->allocators.reallocate(block, std::max(size, 1u)) : nullptr;
        if (moved) record->userData = moved;
        return moved;
    }

    const uint32_t oldSize = tzc::sizeOfBlock(block);
    if (oldSize >= size) return block;

    // The newest block grows where it is.
    const uint64_t oldSpace = spaceFor(pmp, oldSize);
    const uint64_t growth = spaceFor(pmp, size) - oldSpace;
    auto* chunk = tzc::tailOf<TZC_PMP_CHUNK>(pmp->chunks);
    uint8_t* start = static_cast<uint8_t*>(block) - kSizeWord;
    if (chunk && start + oldSpace == chunk->free && growth <= chunk->freeBytes()) {
        chunk->free += growth;
        return tzc::handOut(block, size);
    }

    void* moved = tzcPMP_Alloc(pmp, size);
    if (!moved) return nullptr;
    std::memcpy(moved, block, oldSize);
    tzc::poison(block, oldSize);
    return moved;
}

void tzcPMP_Free(TZC_PMP* pmp, void* block) {
    if (pmp->flags & TZC_PMP_POOLED) {
        if (block) tzc::poison(block, tzc::sizeOfBlock(block));
        return;
    }
    if (TZC_BI_LIST_DATA_NODE* record = recordOf(pmp, block)) freeSeparately(pmp, record);
}

TZC_PMP_CHUNK* tzcPMP_AddChunk(TZC_PMP* pmp, uint32_t need) {
    const uint32_t payload = need > pmp->chunkSize ? need : usualPayload(pmp);
    // One alignment of slack places the payload wherever the allocator puts the chunk.
    const size_t size =
        sizeof(tzc::ChunkHead) + sizeof(TZC_PMP_CHUNK) + pmp->alignment + size_t{payload};
    auto* head = usesStore(pmp) ? tzc::ChunkStore::take(size, pmp->id)
                                : static_cast<tzc::ChunkHead*>(pmp->allocators.allocate(size));
    if (!head) return nullptr;
    auto* chunk = reinterpret_cast<TZC_PMP_CHUNK*>(head + 1);
    chunk->free = payloadOf(pmp, chunk);
    chunk->end = chunk->free + payload;
    tzc::poison(chunk->free, payload);
    tzcBILST_Append(&pmp->chunks, &chunk->links);
    return chunk;
}

void tzcPMP_FreeChunk(TZC_PMP* pmp, TZC_PMP_CHUNK* chunk) {
    tzcBILST_Remove(&pmp->chunks, &chunk->links);
    release(pmp, chunk);
}

void tzcPMP_FreeChunkBlock(TZC_PMP* pmp, void* block) {
    if (!(pmp->flags & TZC_PMP_POOLED)) return;
    for (TZC_PMP_CHUNK* chunk : tzc::listOf<TZC_PMP_CHUNK>(pmp->chunks)) {
        if (payloadOf(pmp, chunk) + kSizeWord != block || !holdsOneBlock(pmp, chunk)) continue;
        tzcPMP_FreeChunk(pmp, chunk);
        break;
    }
    if (tzcBILST_IsEmpty(&pmp->chunks)) tzcPMP_AddChunk(pmp, pmp->chunkSize);
}

void tzcPMP_ReleaseBigChunks(TZC_PMP* pmp) {
    if (!(pmp->flags & TZC_PMP_POOLED)) return;
    for (auto* chunk = tzc::headOf<TZC_PMP_CHUNK>(pmp->chunks); chunk;) {
        auto* next = reinterpret_cast<TZC_PMP_CHUNK*>(chunk->links.next);
        const auto used = static_cast<size_t>(chunk->free - payloadOf(pmp, chunk));
        if (used >= pmp->chunkSize && holdsOneBlock(pmp, chunk)) tzcPMP_FreeChunk(pmp, chunk);
        chunk = next;
    }
    if (tzcBILST_IsEmpty(&pmp->chunks)) tzcPMP_AddChunk(pmp, pmp->chunkSize);
}

void tzcPMP_Reset(TZC_PMP* pmp) {
    auto* kept = tzc::headOf<TZC_PMP_CHUNK>(pmp->chunks);
    while (tzcBILST_GetNodeCount(&pmp->chunks) > 1)
        tzcPMP_FreeChunk(pmp, tzc::tailOf<TZC_PMP_CHUNK>(pmp->chunks));
    if (!kept) return;
    kept->free = payloadOf(pmp, kept);
    tzc::poison(kept->free, kept->freeBytes());
}

void tzcMM_Initialize(TZC_MM* mm, void* allocator, uint32_t kind) {
    *mm = {kind, allocator};
}

void tzcMM_Finalize(TZC_MM*) {}

void* tzcMM_Alloc(TZC_MM* mm, uint32_t size) {
    if (mm->kind == TZC_MM_POOL) [[likely]]
        return tzcPMP_Alloc(static_cast<TZC_PMP*>(mm->allocator), size);
    switch (mm->kind) {
        case TZC_MM_BUDDY:
            return tzcBMS_Alloc(static_cast<TZC_BMS*>(mm->allocator), size);
        case TZC_MM_ARENA:
            return tzcAMS_Alloc(static_cast<TZC_AMS*>(mm->allocator), size);
        default:
            return nullptr;
    }
}

void* tzcMM_Realloc(TZC_MM* mm, void* block, uint32_t size) {
    switch (mm->kind) {
        case TZC_MM_POOL:
            return tzcPMP_Realloc(static_cast<TZC_PMP*>(mm->allocator), block, size);
        case TZC_MM_BUDDY:
            return tzcBMS_Realloc(static_cast<TZC_BMS*>(mm->allocator), block, size);
        case TZC_MM_ARENA:
            return tzcAMS_Realloc(static_cast<TZC_AMS*>(mm->allocator), block, size);
        default:
            return nullptr;
    }
}

void tzcMM_Free(TZC_MM* mm, void* block) {
    if (mm->kind == TZC_MM_POOL)
        tzcPMP_Free(static_cast<TZC_PMP*>(mm->allocator), block);
    else if (mm->kind == TZC_MM_BUDDY)
        tzcBMS_Free(static_cast<TZC_BMS*>(mm->allocator), block);
    else if (mm->kind == TZC_MM_ARENA && block)
        tzc::poison(block, tzc::sizeOfBlock(block));
}
