// A chunk comes and goes like this:
//
//     take()           a kept one of its size; else, once the store has given out much, a part of
//                      a large page; else a block of the runtime
//     giveBack()       it is kept by its size
//     ~ChunkStore()    some blocks of the runtime wait for later stores; all else is released
//     ChunkStore()     those that wait are kept again
//
// Without a store, or where it is too large, it is a block of the runtime, and released at once.
#include "support/chunk_store.h"

#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <new>
#include <utility>

#include "support/numeric.h"
#include "support/poison.h"

namespace tzc {

// One large page that chunks are cut from. It ends with the last of its holders: the store, while
// that cuts from it, and each chunk, which may outlive the store.
struct alignas(16) ChunkRegion {
    std::atomic<uint32_t> holders = 1;
};

struct KeptChunk {
    ChunkHead head;
    KeptChunk* next;
};

namespace {

constexpr size_t kPage = 4096;
constexpr size_t kLargePage = 2 << 20;
// Most shaders never take so much, and would only pay for clearing a large page.
constexpr size_t kBytesBeforeRegions = 1 << 20;
constexpr size_t kLargestFilled = 1 << 16;  // most of a larger chunk may stay untouched
constexpr size_t kSpareBytes = 2 << 20;

thread_local ChunkStore* store;
std::atomic<uint32_t> nextPoolId;
std::atomic<size_t> regionCount;

// What ended stores have left to later ones. Each thread has a place of its own while there are so
// many: the runtime gives threads parts of the heap, and to free another's block means waiting.
struct alignas(64) Place {
    std::atomic<KeptChunk*> chunks;
};
Place places[16];
thread_local Place* ownPlace;  // null for a thread that has left nothing

// Sizes go up by quarters: 4, 5, 6, 7, 8, 10, 12, 14, 16, 20 ...
uint32_t classOf(size_t size) {
    const auto order = static_cast<uint32_t>(std::bit_width(size | 4)) - 3;
    return 4 * order + static_cast<uint32_t>(size >> order & 3);
}
size_t sizeOfClass(uint32_t sizeClass) {
    return size_t{4 + sizeClass % 4} << sizeClass / 4;
}

// For the whole pages of a block. A system that does not follow the advice is only slower.
void advise(void* block, size_t size, size_t page, int advice) {
    const auto start = reinterpret_cast<uintptr_t>(block);
    const uintptr_t first = alignUp(start, page);
    const uintptr_t end = (start + size) / page * page;
    if (first < end) madvise(reinterpret_cast<void*>(first), end - first, advice);
}

ChunkHead* allocate(size_t size) {
    void* block = std::malloc(size);
    if (!block) return nullptr;
    advise(block, size, kLargePage, MADV_HUGEPAGE);
    return new (block) ChunkHead{size, nullptr};
}

// Twice the size is mapped, to find an aligned place in it.
ChunkRegion* mapRegion() {
    void* mapped =
        mmap(nullptr, 2 * kLargePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapped == MAP_FAILED) return nullptr;
    const size_t before = -reinterpret_cast<uintptr_t>(mapped) % kLargePage;
    char* page = static_cast<char*>(mapped) + before;
    if (before) munmap(mapped, before);
    munmap(page + kLargePage, kLargePage - before);
    madvise(page, kLargePage, MADV_HUGEPAGE);
    showToLeakChecker(page, kLargePage, /*isShown=*/true);
    ++regionCount;
    return new (page) ChunkRegion;
}

void letGo(ChunkRegion* region) {
    if (!region || --region->holders) return;
    unpoison(region, kLargePage);
    showToLeakChecker(region, kLargePage, /*isShown=*/false);
    munmap(region, kLargePage);
    --regionCount;
}

void release(ChunkHead* chunk) {
    if (!chunk->region) return std::free(chunk);
    poison(chunk + 1, chunk->size - sizeof *chunk);
    letGo(chunk->region);
}

void releaseAll(KeptChunk* chunks) {
    while (chunks) release(&std::exchange(chunks, chunks->next)->head);
}

// A new thread takes what it finds, which mostly is from one that has ended.
KeptChunk* takeSpare() {
    if (ownPlace) return ownPlace->chunks.exchange(nullptr);
    for (Place& place : places)
        if (place.chunks.load(std::memory_order_relaxed))
            if (KeptChunk* chunks = place.chunks.exchange(nullptr)) return chunks;
    return nullptr;
}

// Does nothing, and returns false, where others lie already.
bool leaveAt(Place& place, KeptChunk* chunks) {
    KeptChunk* none = nullptr;
    return place.chunks.compare_exchange_strong(none, chunks);
}

void leaveSpare(KeptChunk* chunks) {
    if (!chunks || (ownPlace && leaveAt(*ownPlace, chunks))) return;
    for (Place& place : places) {
        if (!leaveAt(place, chunks)) continue;
        ownPlace = &place;
        return;
    }
    releaseAll(chunks);
}

}  // namespace

[[gnu::destructor]] void releaseSpareChunks() {
    for (Place& place : places) releaseAll(place.chunks.exchange(nullptr));
}

uint32_t newPoolId() {
    return nextPoolId.fetch_add(1, std::memory_order_relaxed);
}

size_t bytesInRegions() {
    return regionCount * kLargePage;
}

ChunkStore::ChunkStore() : firstPoolId_(nextPoolId.load(std::memory_order_relaxed)) {
    if (store) return;
    store = this;
    for (KeptChunk* kept = takeSpare(); kept;) giveBack(&std::exchange(kept, kept->next)->head);
}

ChunkStore::~ChunkStore() {
    if (store != this) return;
    store = nullptr;
    KeptChunk* left = nullptr;
    size_t leftBytes = 0;
    for (KeptChunk* next : kept_) {
        while (KeptChunk* kept = next) {
            next = kept->next;
            if (kept->head.region || leftBytes + kept->head.size > kSpareBytes) {
                release(&kept->head);
            } else {
                leftBytes += kept->head.size;
                kept->next = std::exchange(left, kept);
            }
        }
    }
    leaveSpare(left);
    letGo(region_);
}

void ChunkStore::expectMuch() {
    if (store) store->takenBytes_ += kBytesBeforeRegions;
}

ChunkHead* ChunkStore::carve(size_t size) {
    if (!region_ || regionUsed_ + size > kLargePage) {
        ChunkRegion* region = mapRegion();
        if (!region) return nullptr;
        letGo(std::exchange(region_, region));
        regionUsed_ = sizeof *region_;
    }
    void* place = reinterpret_cast<char*>(region_) + regionUsed_;
    regionUsed_ += alignUp(size, alignof(ChunkRegion));
    ++region_->holders;
    return new (place) ChunkHead{size, region_};
}

ChunkHead* ChunkStore::take(size_t size, uint32_t poolId) {
    const uint32_t sizeClass = classOf(size - 1) + 1;
    if (!store || sizeClass >= kClassCount) return allocate(size);
    size = sizeOfClass(sizeClass);

    // A pool that is older than the store, such as the shader's own, can outlive it. It gets no
    // part of a region, which would live as long.
    const bool isOlder = static_cast<int32_t>(poolId - store->firstPoolId_) < 0;
    KeptChunk*& kept = store->kept_[sizeClass];
    if (kept && !(isOlder && kept->head.region)) {
        unpoison(kept, size);
        return &std::exchange(kept, kept->next)->head;
    }
    store->takenBytes_ += std::min(size, kLargestFilled);
    const bool isLong = store->takenBytes_ > kBytesBeforeRegions;
    if (isLong && !isOlder) return store->carve(size);
    ChunkHead* chunk = allocate(size);
#ifdef MADV_POPULATE_WRITE
    // All of its pages at once cost less than a fault for each.
    if (chunk && isLong) advise(chunk, size, kPage, MADV_POPULATE_WRITE);
#endif
    return chunk;
}

void ChunkStore::giveBack(ChunkHead* chunk) {
    const uint32_t sizeClass = classOf(chunk->size);
    // What was taken without a store has a size between two classes.
    if (!store || sizeClass >= kClassCount || sizeOfClass(sizeClass) != chunk->size)
        return release(chunk);
    auto* kept = reinterpret_cast<KeptChunk*>(chunk);
    kept->next = std::exchange(store->kept_[sizeClass], kept);
    poison(kept + 1, chunk->size - sizeof *kept);
}

}  // namespace tzc
