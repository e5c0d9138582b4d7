// The arena: blocks are carved one after the other from chunks of a buddy system, and freed all at
// once. As in a pool, the size asked for stands in the four bytes before each block.
#include <algorithm>

#include "support/block_size.h"
#include "support/memory.h"
#include "support/numeric.h"
#include "support/poison.h"

using tzc::kSizeWord;

// Stands at the start of each chunk. `links` must stay the first member, because list nodes are
// cast to chunks and freed as such.
struct TZC_AMS_CHUNK {
    TZC_UNI_LIST_NODE links;
    uint8_t* free;
    uint32_t freeBytes;
    uint32_t size;
    uint64_t unused;
};
static_assert(sizeof(TZC_AMS_CHUNK) == 32);

namespace {

// Limits the usual chunk size to 8 MiB. A chunk made for one big request may be larger.
constexpr uint32_t kLargestChunk = 1u << 23;

void empty(const TZC_AMS* ams, TZC_AMS_CHUNK* chunk) {
    const auto end = reinterpret_cast<uintptr_t>(chunk + 1);
    // Leaves `free` one size word short of an aligned address, so that the block after the word is
    // aligned. In a chunk at a multiple of 16 with alignment 16, the header ends at 32, 12 bytes
    // are skipped, and the first block starts at 48.
    const auto skipped =
        static_cast<uint32_t>(tzc::alignUp(end + kSizeWord, ams->alignment) - kSizeWord - end);
    chunk->free = reinterpret_cast<uint8_t*>(chunk + 1) + skipped;
    chunk->freeBytes = chunk->size - static_cast<uint32_t>(sizeof(TZC_AMS_CHUNK)) - skipped;
    tzc::poison(chunk->free, chunk->freeBytes);
}

// The chunk after the current one, left from before a reset, when it has the room.
TZC_AMS_CHUNK* reuseNextChunk(TZC_AMS* ams, uint32_t need) {
    if (!ams->currentChunk) return nullptr;
    auto* next = reinterpret_cast<TZC_AMS_CHUNK*>(ams->currentChunk->links.next);
    if (!next) return nullptr;
    // Only the direct successor is tried. If it is too small, a new chunk goes in before it and it
    // stays available for later.
    if (next->freeBytes < need) return nullptr;
    return ams->currentChunk = next;
}

}  // namespace

TZC_ERR tzcAMS_Initialize(TZC_AMS* ams, TZC_BMS* bms, uint32_t minPayload, uint32_t alignment) {
    *ams = {};
    tzcMM_Initialize(&ams->mm, ams, TZC_MM_ARENA);
    // Adding the alignment leaves room for the skipped bytes. A payload of 1000 with alignment 8
    // makes 1040, which is rounded up to 2048.
    const uint64_t chunkSize = uint64_t{minPayload} + sizeof(TZC_AMS_CHUNK) + alignment;
    if (!std::has_single_bit(alignment) || chunkSize > kLargestChunk)
        return TZC_ERR_INVALID_ARGUMENT;

    ams->bms = bms;
    ams->alignment = std::max(alignment, tzc::kMinAlignment);
    ams->chunkSize = static_cast<uint32_t>(std::bit_ceil(chunkSize));
    if (!tzcAMS_AddChunk(ams, 0)) return TZC_ERR_OUT_OF_MEMORY;
    ams->flags = 1;
    return TZC_OK;
}

void tzcAMS_Finalize(TZC_AMS* ams) {
    if (!tzcAMS_IsInitialized(ams)) return;
    while (TZC_UNI_LIST_NODE* chunk = tzcUNILST_RemoveHead(&ams->chunks))
        tzcBMS_Free(ams->bms, chunk);
    ams->chunkSize = 0;
    ams->currentChunk = nullptr;
    tzcMM_Finalize(&ams->mm);
    ams->flags = 0;
}

// Keeps the chunks for reuse, but ends the life of every block handed out so far.
void tzcAMS_Reset(TZC_AMS* ams) {
    ams->currentChunk = reinterpret_cast<TZC_AMS_CHUNK*>(ams->chunks.head);
    for (auto* chunk : tzc::listOf<TZC_AMS_CHUNK>(ams->chunks)) empty(ams, chunk);
}

void* tzcAMS_Alloc(TZC_AMS* ams, uint32_t size) {
    // Rounding keeps `free` one size word short of alignment for the next block: with alignment 8,
    // a size of 10 takes 16 bytes.
    const uint64_t space = tzc::alignUp(uint64_t{size} + kSizeWord, ams->alignment);
    if (space > UINT32_MAX) return nullptr;
    const uint32_t need = static_cast<uint32_t>(space);
    TZC_AMS_CHUNK* chunk = ams->currentChunk;
    if (!chunk || chunk->freeBytes < need) {
        if (!tzcAMS_IsInitialized(ams)) return nullptr;
        chunk = reuseNextChunk(ams, need);
        if (!chunk) chunk = tzcAMS_AddChunk(ams, need);
        if (!chunk) return nullptr;
    }
    void* block = tzc::handOut(chunk->free + kSizeWord, size);
    chunk->free += need;
    chunk->freeBytes -= need;
    return block;
}

void* tzcAMS_Realloc(TZC_AMS* ams, void* block, uint32_t size) {
    if (!block) return tzcAMS_Alloc(ams, size);
    const uint32_t oldSize = tzc::sizeOfBlock(block);
    // A block that is large enough stays where it is. A grown one is copied, and its old space is
    // not regained before a reset.
    if (oldSize >= size) return block;
    void* moved = tzcAMS_Alloc(ams, size);
    return moved ? std::memcpy(moved, block, oldSize) : nullptr;
}

TZC_AMS_CHUNK* tzcAMS_AddChunk(TZC_AMS* ams, uint32_t need) {
    const uint64_t size =
        std::max<uint64_t>(ams->chunkSize, uint64_t{need} + sizeof(TZC_AMS_CHUNK) + ams->alignment);
    if (size > UINT32_MAX) return nullptr;
    auto* chunk = static_cast<TZC_AMS_CHUNK*>(tzcBMS_Alloc(ams->bms, static_cast<uint32_t>(size)));
    if (!chunk) return nullptr;
    // empty() computes the free bytes from the size, so this must come first.
    chunk->size = static_cast<uint32_t>(size);
    empty(ams, chunk);
    // Inserting after the current chunk keeps those left from before a reset behind it, where
    // reuseNextChunk() looks.
    if (ams->currentChunk)
        tzcUNILST_InsertAfter(&ams->chunks, &ams->currentChunk->links, &chunk->links);
    else
        tzcUNILST_Append(&ams->chunks, &chunk->links);
    return ams->currentChunk = chunk;
}
