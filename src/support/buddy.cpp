// The buddy memory system. A block of order k spans 2^k bytes, and with its buddy it forms the
// block of order k + 1 that both were split from.
//
// Freed blocks are merged only when an allocation finds none: most are soon wanted again as they
// are.
#include <algorithm>
#include <atomic>

#include "support/memory.h"
#include "support/numeric.h"
#include "support/poison.h"

struct TZC_BMS_BLOCK {
    uint32_t size;  // what the caller asked for
    uint32_t inUse : 1;
    uint32_t offset : 31;  // from the start of the area
    uint16_t order;
    uint16_t topOrder;  // of the area that the block was split from
    uint32_t unused;
};
static_assert(sizeof(TZC_BMS_BLOCK) == 16);

namespace {

constexpr uint32_t kHeader = sizeof(TZC_BMS_BLOCK);
constexpr uint32_t kMinOrder = 6;  // room for the header and the links of a free block
constexpr uint32_t kMaxOrder = TZC_BMS_ORDER_COUNT - 1;
constexpr uint32_t kAreaOrder = 18;
constexpr uint32_t kLargestBlock = 1u << kMaxOrder;
constexpr uint16_t kOversized = 255;

std::atomic<uint32_t> nextSystemId;

uint64_t needFor(uint32_t size) {
    return uint64_t{size} + kHeader;
}

uint32_t orderFor(uint32_t size) {
    return std::max(kMinOrder, static_cast<uint32_t>(std::bit_width(needFor(size) - 1)));
}

// The links of a free block lie in memory that its user will get: at the end of the smallest block,
// so that the sanitizer still guards the beginning.
constexpr uint32_t kLinksOffset = (1u << kMinOrder) - sizeof(TZC_BI_LIST_NODE);

TZC_BI_LIST_NODE* linksOf(TZC_BMS_BLOCK* block) {
    return reinterpret_cast<TZC_BI_LIST_NODE*>(reinterpret_cast<char*>(block) + kLinksOffset);
}
TZC_BMS_BLOCK* blockOf(TZC_BI_LIST_NODE* links) {
    return reinterpret_cast<TZC_BMS_BLOCK*>(reinterpret_cast<char*>(links) - kLinksOffset);
}
TZC_BMS_BLOCK* blockOf(void* memory) {
    return static_cast<TZC_BMS_BLOCK*>(memory) - 1;
}

TZC_BMS_BLOCK* atOffset(TZC_BMS_BLOCK* block, int64_t bytes) {
    return reinterpret_cast<TZC_BMS_BLOCK*>(reinterpret_cast<char*>(block) + bytes);
}

bool isUpperBuddy(const TZC_BMS_BLOCK* block, uint32_t order) {
    return block->offset >> order & 1;
}

// The buddy at this order, when it is one free block of it.
TZC_BMS_BLOCK* freeBuddy(TZC_BMS_BLOCK* block, uint32_t order) {
    if (block->topOrder <= order) return nullptr;
    const int64_t span = int64_t{1} << order;
    TZC_BMS_BLOCK* buddy = atOffset(block, isUpperBuddy(block, order) ? -span : span);
    return !buddy->inUse && buddy->order == order ? buddy : nullptr;
}

void addFree(TZC_BMS* bms, TZC_BMS_BLOCK* block) {
    block->inUse = 0;
    tzc::unpoison(linksOf(block), sizeof(TZC_BI_LIST_NODE));
    tzcBILST_Prepend(&bms->freeBlocks[block->order], linksOf(block));
}

void removeFree(TZC_BMS* bms, TZC_BMS_BLOCK* block) {
    tzcBILST_Remove(&bms->freeBlocks[block->order], linksOf(block));
}

void mergeFreeBlocks(TZC_BMS* bms) {
    for (uint32_t order = kMinOrder; order < kMaxOrder; order++) {
        if (!(bms->dirtyOrders >> order & 1)) continue;
        for (TZC_BI_LIST_NODE* node = bms->freeBlocks[order].head; node;) {
            TZC_BMS_BLOCK* block = blockOf(node);
            TZC_BMS_BLOCK* buddy = freeBuddy(block, order);
            node = node->next;
            if (!buddy) continue;
            if (node == linksOf(buddy)) node = node->next;
            removeFree(bms, block);
            removeFree(bms, buddy);
            TZC_BMS_BLOCK* merged = std::min(block, buddy);
            merged->order++;
            addFree(bms, merged);
            bms->dirtyOrders |= 1u << merged->order;
        }
    }
    bms->dirtyOrders = 0;
}

TZC_BMS_BLOCK* addArea(TZC_BMS* bms, uint32_t order) {
    const uint32_t areaOrder = std::max(order, kAreaOrder);
    auto* area = static_cast<TZC_BMS_BLOCK*>(tzcBMS_AllocFromPool(bms, 1u << areaOrder));
    if (!area) return nullptr;
    tzc::poison(area + 1, (size_t{1} << areaOrder) - kHeader);
    *area = {};
    area->order = area->topOrder = static_cast<uint16_t>(areaOrder);
    bms->freeBytes += 1u << areaOrder;
    return area;
}

// Keeps the highest piece and leaves the lower halves free.
TZC_BMS_BLOCK* split(TZC_BMS* bms, TZC_BMS_BLOCK* block, uint32_t order) {
    while (block->order > order) {
        block->order--;
        const uint32_t span = 1u << block->order;
        TZC_BMS_BLOCK* upper = atOffset(block, span);
        tzc::unpoison(upper, kHeader);
        *upper = *block;
        upper->offset = block->offset + span;
        addFree(bms, block);
        block = upper;
    }
    return block;
}

void* handOut(TZC_BMS_BLOCK* block, uint32_t size) {
    block->size = size;
    tzc::poison(block + 1, (size_t{1} << block->order) - kHeader);
    tzc::unpoison(block + 1, size);
    return block + 1;
}

void countAsUsed(TZC_BMS* bms, uint32_t bytes) {
    bms->bytesInUse += bytes;
    bms->peakBytesInUse = std::max(bms->peakBytesInUse, bms->bytesInUse);
    bms->freeBytes -= bytes;
}

void* allocateOversized(TZC_BMS* bms, uint32_t size) {
    const uint64_t need = needFor(size);
    if (need > UINT32_MAX) return nullptr;
    auto* block =
        static_cast<TZC_BMS_BLOCK*>(tzcBMS_AllocFromPool(bms, static_cast<uint32_t>(need)));
    if (!block) return nullptr;
    *block = {.size = size, .order = kOversized, .topOrder = kOversized};
    bms->oversizedBytes += static_cast<uint32_t>(need);
    bms->oversizedAllocated++;
    return block + 1;
}

// Takes the free blocks that follow until `block` has the order. False when they are not free.
bool growInPlace(TZC_BMS* bms, TZC_BMS_BLOCK* block, uint32_t order) {
    for (uint32_t level = block->order; level < order; level++)
        if (isUpperBuddy(block, level) || !freeBuddy(block, level)) return false;
    const uint32_t oldOrder = block->order;
    for (uint32_t level = oldOrder; level < order; level++)
        removeFree(bms, freeBuddy(block, level));
    block->order = static_cast<uint16_t>(order);
    countAsUsed(bms, (1u << order) - (1u << oldOrder));
    return true;
}

}  // namespace

TZC_ERR tzcBMS_Initialize(TZC_BMS* bms, TZC_PMP* pool) {
    *bms = {};
    tzcMM_Initialize(&bms->mm, bms, TZC_MM_BUDDY);
    if (!pool || !tzcPMP_IsInitialized(pool)) return TZC_ERR_INVALID_ARGUMENT;
    bms->pool = pool;
    bms->id = nextSystemId.fetch_add(1, std::memory_order_relaxed);
    bms->flags = 1;
    return TZC_OK;
}

void tzcBMS_Finalize(TZC_BMS* bms, uint32_t releaseBigBlocks) {
    if (!tzcBMS_IsInitialized(bms)) return;
    for (TZC_BI_LIST& list : bms->freeBlocks) tzcBILST_Initialize0(&list);
    if (releaseBigBlocks)
        for (void* block : tzc::dataListOf<void>(bms->bigBlocks))
            tzcPMP_FreeChunkBlock(bms->pool, block);
    tzcUNILST_Initialize0(&bms->bigBlocks);
    bms->dirtyOrders = 0;
    tzcMM_Finalize(&bms->mm);
    bms->flags = 0;
}

void* tzcBMS_Alloc(TZC_BMS* bms, uint32_t size) {
    if (needFor(size) > kLargestBlock) return allocateOversized(bms, size);
    const uint32_t order = orderFor(size);
    TZC_BMS_BLOCK* block = tzcBMS_GetFreeBlock(bms, order);
    if (!block && bms->dirtyOrders) {
        mergeFreeBlocks(bms);
        block = tzcBMS_GetFreeBlock(bms, order);
    }
    if (!block) block = addArea(bms, order);
    if (!block) return nullptr;

    block = split(bms, block, order);
    block->inUse = 1;
    countAsUsed(bms, 1u << order);
    return handOut(block, size);
}

void tzcBMS_Free(TZC_BMS* bms, void* memory) {
    if (!memory) return;
    TZC_BMS_BLOCK* block = blockOf(memory);
    tzc::poison(memory, block->size);
    if (block->order == kOversized) {  // its memory stays in the pool
        bms->oversizedFreed++;
        return;
    }
    bms->bytesInUse -= 1u << block->order;
    bms->freeBytes += 1u << block->order;
    bms->dirtyOrders |= 1u << block->order;
    addFree(bms, block);
}

void* tzcBMS_Realloc(TZC_BMS* bms, void* memory, uint32_t size) {
    if (!memory) return tzcBMS_Alloc(bms, size);
    TZC_BMS_BLOCK* block = blockOf(memory);
    if (block->size >= size) return memory;

    if (needFor(size) <= kLargestBlock) {
        const uint32_t order = orderFor(size);
        if (order == block->order || growInPlace(bms, block, order)) {
            return handOut(block, size);
        }
    }
    void* moved = tzcBMS_Alloc(bms, size);
    if (!moved) return nullptr;
    std::memcpy(moved, memory, block->size);
    tzcBMS_Free(bms, memory);
    return moved;
}

TZC_BMS_BLOCK* tzcBMS_GetFreeBlock(TZC_BMS* bms, uint32_t order) {
    for (; order <= kMaxOrder; order++)
        if (TZC_BI_LIST_NODE* links = tzcBILST_RemoveHead(&bms->freeBlocks[order]))
            return blockOf(links);
    return nullptr;
}

void* tzcBMS_AllocFromPool(TZC_BMS* bms, uint32_t size) {
    if (!tzcBMS_IsInitialized(bms)) return nullptr;
    void* block = tzcPMP_Alloc(bms->pool, size);
    if (!block || size <= tzcPMP_GetChunkSize(bms->pool)) return block;

    // The block mostly has a chunk of its own, which can go back to the system early.
    auto* record = static_cast<TZC_UNI_LIST_DATA_NODE*>(
        tzcPMP_Alloc(bms->pool, sizeof(TZC_UNI_LIST_DATA_NODE)));
    if (!record) {
        tzcPMP_FreeChunkBlock(bms->pool, block);
        return nullptr;
    }
    tzcULDNODE_Initialize(record, block);
    tzcUNILST_Append(&bms->bigBlocks, &record->links);
    return block;
}
