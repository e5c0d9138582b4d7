// Keeps the memory of pools that have ended for those that come next. Fresh pages cost more than
// the work done in them, and the runtime gives pages back to the system as soon as a pool ends. So
// while a store lives, the pools of its thread hand their chunks on to each other, and a long
// shader gets large pages. A compile or a link has one on its stack; of nested ones the outermost
// serves. What an ordinary shader takes waits for the thread's next store.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tzc {

struct ChunkRegion;
struct KeptChunk;

// The first bytes of every chunk.
struct ChunkHead {
    size_t size;          // of the whole chunk
    ChunkRegion* region;  // null for a block of the runtime's own
};

// A number for a new pool; later pools have higher ones.
uint32_t newPoolId();
// Frees the chunks that wait for later stores.
void releaseSpareChunks();
// What the process holds in large pages, of which the runtime does not know.
size_t bytesInRegions();

class ChunkStore {
  public:
    ChunkStore();
    ChunkStore(const ChunkStore&) = delete;
    ~ChunkStore();

    // For whoever knows that megabytes will be taken: large pages from the first chunk on.
    static void expectMuch();
    // At least so many bytes, or null. Both do without a store too.
    static ChunkHead* take(size_t size, uint32_t poolId);
    static void giveBack(ChunkHead* chunk);

  private:
    static constexpr uint32_t kClassCount = 72;  // of sizes, up to a megabyte

    ChunkHead* carve(size_t size);

    KeptChunk* kept_[kClassCount] = {};
    uint32_t firstPoolId_;   // a pool with a lower one may outlive the store
    size_t takenBytes_ = 0;  // from the runtime
    ChunkRegion* region_ = nullptr;
    size_t regionUsed_ = 0;
};

}  // namespace tzc
