// Fresh pages cost more than the work done in them, and the runtime gives pages back to the system
// as soon as a pool ends. So while a store lives, the pools of its thread hand their chunks on to
// each other. A compile or a link has one on its stack; of nested ones the outermost serves.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tzc {

class ChunkStore {
  public:
    ChunkStore();
    ChunkStore(const ChunkStore&) = delete;
    ~ChunkStore();

    // Rounds the size up to one that is kept. Null when there is no such chunk.
    void* take(size_t* size);
    // False for one that is too large to keep.
    bool keep(void* chunk, size_t size);

  private:
    struct Kept {
        Kept* next;
    };
    static uint32_t classOf(size_t size);

    Kept* kept_[72] = {};  // by size, up to a megabyte
};

}  // namespace tzc
