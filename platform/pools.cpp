/* Pools of nodes and arrays: blocks of many nodes, and a free list for each node size. */
#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <bit>
#include <cstddef>
#include <new>

#include "hep.h"

namespace {

// Node sizes are multiples of this and both headers are aligned to it, so what follows a header
// suits any ordinary type.
constexpr size_t kAlignment = alignof(std::max_align_t);

// Lies in the first bytes of a node while it is free, so the free list needs no memory of its own.
struct Link {
    Link* next;
};

/* Stands before the nodes of a block. */
struct alignas(kAlignment) Block {
    Block* next;
};

struct FixedPool {
    void* os;
    size_t usedSize; /* of a node; the rest, as all of a free node, is poisoned */
    size_t nodeSize;
    size_t nodesPerBlock;
    Block* blocks;
    Link* freeNodes;
};

/* Arrays come in sizes that double, each with a pool of its own. */
constexpr uint32_t kArrayClasses = 33;

// A class stays null until an array of its size is first asked for. Class n holds up to 2^n
// elements, and a 32-bit count needs classes 0 to 32.
struct ArrayPool {
    void* os;
    size_t elementSize;
    size_t elementsPerBlock;
    FixedPool* classes[kArrayClasses];
};

/* Tells a freed array which free list it belongs to. */
struct alignas(kAlignment) ArrayHead {
    uint32_t sizeClass;
};

}  // namespace

// The braces set the first member and zero the others, so os must stay first in both pools. The
// empty lists and missing classes rely on these zeros.
template <class Pool>
static Pool* makePool(void* os) {
    void* memory = nullptr;
    return ztoOS_Allocate(os, sizeof(Pool), &memory) < 0 ? nullptr : new (memory) Pool{os};
}

// Adds the nodes from the last to the first, so that the first ends up at the head and they are
// handed out by rising address.
static ztSTATUS addBlock(FixedPool& pool) {
    size_t size;
    void* memory = nullptr;
    if (__builtin_mul_overflow(pool.nodeSize, pool.nodesPerBlock, &size) ||
        ztoOS_Allocate(pool.os, sizeof(Block) + size, &memory) < 0)
        return ztSTATUS_OUT_OF_MEMORY;
    pool.blocks = new (memory) Block{pool.blocks};
    std::byte* nodes = static_cast<std::byte*>(memory) + sizeof(Block);
    for (size_t i = pool.nodesPerBlock; i-- > 0;)
        pool.freeNodes = new (nodes + i * pool.nodeSize) Link{pool.freeNodes};
    // Only now, since the loop above still writes a Link into each node.
    ASAN_POISON_MEMORY_REGION(nodes, size);
    return ztSTATUS_OK;
}

static FixedPool* makeFixedPool(void* os, size_t nodesPerBlock, size_t nodeSize) {
    FixedPool* pool = makePool<FixedPool>(os);
    if (!pool) return nullptr;
    // A free node must have room for a Link, however small the caller's nodes are. With an
    // alignment of 16, 24 used bytes make a node of 32, and 32 make one of 48.
    pool->usedSize = std::max(nodeSize, sizeof(Link));
    /* At least a byte more than is used, so that a write behind the node meets poison. */
    pool->nodeSize = (pool->usedSize / kAlignment + 1) * kAlignment;
    // An array class whose capacity exceeds a block's elements asks for 0 nodes. With none,
    // addBlock() would succeed and still leave the free list empty.
    pool->nodesPerBlock = std::max<size_t>(nodesPerBlock, 1);
    return pool;
}

// Nodes still in use go with their blocks. Null is accepted because an array pool passes classes
// that were never made.
static void freeFixedPool(FixedPool* pool) {
    if (!pool) return;
    for (Block* block = pool->blocks; block;) {
        Block* next = block->next;
        (void)ztoOS_Free(pool->os, block);
        block = next;
    }
    (void)ztoOS_Free(pool->os, pool);
}

// Allocates only the pool itself; the first block comes with the first node.
ztSTATUS ztfMEM_InitFSMemPool(void** pool, void* os, uint32_t nodesPerBlock, uint32_t nodeSize) {
    *pool = makeFixedPool(os, nodesPerBlock, nodeSize);
    return *pool ? ztSTATUS_OK : ztSTATUS_OUT_OF_MEMORY;
}

ztSTATUS ztfMEM_FreeFSMemPool(void** pool) {
    freeFixedPool(static_cast<FixedPool*>(*pool));
    *pool = nullptr;
    return ztSTATUS_OK;
}

// The node is not cleared: its first bytes still hold the old link. On failure the caller gets
// null.
ztSTATUS ztfMEM_FSMemPoolGetANode(void* pool, void** node) {
    FixedPool& from = *static_cast<FixedPool*>(pool);
    *node = nullptr;
    if (!from.freeNodes && addBlock(from) < 0) return ztSTATUS_OUT_OF_MEMORY;
    *node = from.freeNodes;
    // Must come before the next line, which reads the link inside the node. The bytes behind
    // usedSize stay poisoned.
    ASAN_UNPOISON_MEMORY_REGION(*node, from.usedSize);
    from.freeNodes = from.freeNodes->next;
    return ztSTATUS_OK;
}

// The node must come from this pool and not be null. It is the next one to be handed out.
ztSTATUS ztfMEM_FSMemPoolFreeANode(void* pool, void* node) {
    FixedPool& to = *static_cast<FixedPool*>(pool);
    to.freeNodes = new (node) Link{to.freeNodes};
    ASAN_POISON_MEMORY_REGION(node, to.nodeSize);
    return ztSTATUS_OK;
}

// The nodes must be linked through a pointer at their very start. It is read before the node is
// freed, because freeing overwrites and poisons it.
ztSTATUS ztfMEM_FSMemPoolFreeAList(void* pool, void* firstNode) {
    while (firstNode) {
        void* next = *static_cast<void**>(firstNode);
        (void)ztfMEM_FSMemPoolFreeANode(pool, firstNode);
        firstNode = next;
    }
    return ztSTATUS_OK;
}

ztSTATUS ztfMEM_InitAFSMemPool(void** pool, void* os, uint32_t elementsPerBlock,
                               uint32_t elementSize) {
    ArrayPool* made = makePool<ArrayPool>(os);
    *pool = made;
    if (!made) return ztSTATUS_OUT_OF_MEMORY;
    made->elementSize = elementSize;
    made->elementsPerBlock = elementsPerBlock;
    return ztSTATUS_OK;
}

ztSTATUS ztfMEM_FreeAFSMemPool(void** pool) {
    if (ArrayPool* arrays = static_cast<ArrayPool*>(*pool)) {
        for (FixedPool* sizeClass : arrays->classes) freeFixedPool(sizeClass);
        (void)ztoOS_Free(arrays->os, arrays);
    }
    *pool = nullptr;
    return ztSTATUS_OK;
}

ztSTATUS ztfMEM_AFSMemPoolGetANode(void* pool, uint32_t elementCount, void** array) {
    ArrayPool& from = *static_cast<ArrayPool*>(pool);
    *array = nullptr;
    // Rounds up to a power of two: 5 elements give bit_width(4) = 3 and room for 8, while 4 give
    // bit_width(3) = 2 and room for just 4. Counts 0 and 1 share class 0.
    const uint32_t sizeClass = elementCount > 1 ? std::bit_width(elementCount - 1) : 0;
    const size_t capacity = size_t{1} << sizeClass;

    // A reference to the slot, so a new pool is kept for later calls. If making it fails, the slot
    // stays null and the next call tries again.
    FixedPool*& arrays = from.classes[sizeClass];
    if (!arrays) {
        size_t size;
        if (__builtin_mul_overflow(capacity, from.elementSize, &size) ||
            size > PTRDIFF_MAX - sizeof(ArrayHead))
            return ztSTATUS_OUT_OF_MEMORY;
        // With 100 elements per block, arrays of 8 come 12 to a block.
        arrays = makeFixedPool(from.os, from.elementsPerBlock / capacity, sizeof(ArrayHead) + size);
        if (!arrays) return ztSTATUS_OUT_OF_MEMORY;
    }
    void* memory = nullptr;
    // The node begins with the head, and the caller gets the address behind it. The elements
    // beyond the count are then poisoned, 3 of them for 5 in class 3; this ends when the node is
    // next handed out, as that unpoisons all of its used size.
    const ztSTATUS status = ztfMEM_FSMemPoolGetANode(arrays, &memory);
    if (status < 0) return status;
    *array = new (memory) ArrayHead{sizeClass} + 1;
    ASAN_POISON_MEMORY_REGION(static_cast<std::byte*>(*array) + elementCount * from.elementSize,
                              (capacity - elementCount) * from.elementSize);
    return ztSTATUS_OK;
}

ztSTATUS ztfMEM_AFSMemPoolFreeANode(void* pool, void* array) {
    if (!array) return ztSTATUS_OK;
    // The head lies right before the array. Its class is read before the node is freed, since the
    // Link then takes its place.
    ArrayHead* head = static_cast<ArrayHead*>(array) - 1;
    return ztfMEM_FSMemPoolFreeANode(static_cast<ArrayPool*>(pool)->classes[head->sizeClass], head);
}
