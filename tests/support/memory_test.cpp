/*
 * Checks memory managers that stand on one another: the pool takes chunks from a system allocator,
 * the buddy system takes areas from the pool, and the arena takes its chunks from the buddy
 * system. The fixture puts a recording allocator underneath, so a leak or a release of an unknown
 * block shows up as a failure. Managers are set up from the pool upwards and ended in the opposite
 * order, because an upper one gives memory back to the one below. Many tests compare exact
 * addresses and counters, so they depend on rounding and chunk order. The chunk store tests need
 * no fixture and pass null for the allocator table.
 */
#include "support/memory.h"

#include <gtest/gtest.h>

#include <barrier>
#include <cstdlib>
#include <random>
#include <set>
#include <thread>
#include <vector>

#include "support/chunk_store.h"

namespace {

// A system allocator that knows its live blocks, can run dry and has no gibibytes to give.
struct SystemMemory {
    // Static, because the allocator table holds plain function pointers that carry no object with
    // them.
    static inline std::set<void*> live;
    // Outlives a test, and the one about exhaustion ends with it set, so SetUp has to clear it.
    static inline bool isExhausted;

    static void* allocate(size_t size) {
        // Exactly 1 GiB still passes. Without the limit, malloc on a 64-bit system might grant
        // almost 4 GiB, and the tests that expect null for such sizes would depend on the machine.
        if (isExhausted || size > 1u << 30) return nullptr;
        return *live.insert(std::malloc(size)).first;
    }
    static void* reallocate(void* block, size_t size) {
        if (isExhausted) return nullptr;
        // The old address has to go before the call: realloc may return the same one, and erasing
        // afterwards would drop the new entry. A refused request returns earlier and leaves the
        // block listed, as its owner still has it.
        EXPECT_EQ(live.erase(block), 1u);
        return *live.insert(std::realloc(block, size)).first;
    }
    static void release(void* block) {
        EXPECT_EQ(live.erase(block), 1u);
        std::free(block);
    }
};
constexpr TZC_PMP_ALLOCATORS kSystemMemory = {SystemMemory::allocate, SystemMemory::reallocate,
                                              SystemMemory::release};

// An arena on a buddy system on a pool, as passes have them; and a pool without chunks.
class MemoryTest : public testing::Test {
  protected:
    void SetUp() override {
        SystemMemory::isExhausted = false;
        ASSERT_EQ(tzcPMP_Intialize(&pool, &kSystemMemory, 1024, 8, TZC_PMP_POOLED), TZC_OK);
        ASSERT_EQ(tzcPMP_Intialize(&plainPool, &kSystemMemory, 0, 8, 0), TZC_OK);
        ASSERT_EQ(tzcBMS_Initialize(&buddies, &pool), TZC_OK);
        ASSERT_EQ(tzcAMS_Initialize(&arena, &buddies, 1024, 8), TZC_OK);
    }
    void TearDown() override {
        // Some tests end the arena or the buddy system themselves and still come through here, so
        // finalizing twice must do no harm. The arena goes first because the count of 0 below
        // holds only once its chunks are back.
        tzcAMS_Finalize(&arena);
        EXPECT_EQ(buddies.bytesInUse, 0u);
        tzcBMS_Finalize(&buddies, 0);
        (void)tzcPMP_Finalize(&plainPool);
        (void)tzcPMP_Finalize(&pool);
        EXPECT_TRUE(SystemMemory::live.empty());
    }

    std::vector<TZC_MM*> managers() { return {&arena.mm, &buddies.mm, &pool.mm, &plainPool.mm}; }

    TZC_PMP pool, plainPool;
    TZC_BMS buddies;
    TZC_AMS arena;
};

char* after(void* block, size_t bytes) {
    return static_cast<char*>(block) + bytes;
}

// Each block holds a pattern of its own, so an overlap or a lost byte shows as a wrong one.
TEST_F(MemoryTest, BlocksKeepTheirContentThroughRandomUse) {
    struct Block {
        uint8_t* data;
        uint32_t size;
        uint8_t pattern;
    };
    // The fixed seed makes a failure repeatable. The generator is not restarted between managers,
    // so each one gets a different sequence of steps.
    std::mt19937 random(1);
    for (TZC_MM* mm : managers()) {
        SCOPED_TRACE(mm->kind);
        std::vector<Block> blocks;
        const auto check = [&](const Block& block, uint32_t size) {
            for (uint32_t i = 0; i < size; i++) ASSERT_EQ(block.data[i], block.pattern);
        };
        for (int step = 0; step < 4000; step++) {
            // Mostly small, at times larger than any chunk.
            const uint32_t size = random() % (random() % 50 ? 300 : 40000);
            // 0 and 1 allocate, 2 frees, 3 reallocates. Half the steps add a block and a quarter
            // remove one, so about 1000 blocks are live after 4000 steps. An empty list forces an
            // allocation, since there is nothing to pick and a remainder by zero is undefined.
            const uint32_t action = blocks.empty() ? 0 : random() % 4;
            const size_t at = blocks.empty() ? 0 : random() % blocks.size();
            if (action <= 1) {
                blocks.push_back({static_cast<uint8_t*>(tzcMM_Alloc(mm, size)), size, 0});
                // Moves the new block to the index drawn above, so the end of the step can check
                // and fill blocks[at] for an allocation and a reallocation alike.
                std::swap(blocks.back(), blocks[at]);
            } else {
                check(blocks[at], blocks[at].size);
                if (action == 2) {
                    tzcMM_Free(mm, blocks[at].data);
                    blocks[at] = blocks.back();
                    blocks.pop_back();
                    continue;
                }
                blocks[at].data = static_cast<uint8_t*>(tzcMM_Realloc(mm, blocks[at].data, size));
                // What both sizes have in common must survive: going from 100 to 300 bytes checks
                // 100, going down to 40 checks 40.
                check(blocks[at], std::min(blocks[at].size, size));
                blocks[at].size = size;
            }
            // Size 0 is drawn too, and must also give an aligned block that is not null.
            ASSERT_NE(blocks[at].data, nullptr);
            ASSERT_EQ(reinterpret_cast<uintptr_t>(blocks[at].data) % 8, 0u);
            blocks[at].pattern = static_cast<uint8_t>(step);
            std::memset(blocks[at].data, blocks[at].pattern, size);
        }
        for (const Block& block : blocks) {
            check(block, block.size);
            tzcMM_Free(mm, block.data);
        }
    }
}

// Rounding up or adding a header in 32 bits would turn these sizes into tiny ones: 0xFFFFFFFF + 7
// wraps to 6. The refused reallocations must leave the block valid, because it is freed
// afterwards.
TEST_F(MemoryTest, SizesNearFourGibibytesFailInsteadOfWrapping) {
    for (TZC_MM* mm : {&pool.mm, &buddies.mm, &arena.mm}) {
        void* block = tzcMM_Alloc(mm, 100);
        for (uint32_t size = UINT32_MAX; size > UINT32_MAX - 40; size--) {
            EXPECT_EQ(tzcMM_Alloc(mm, size), nullptr);
            EXPECT_EQ(tzcMM_Realloc(mm, block, size), nullptr);
        }
        tzcMM_Free(mm, block);
    }
    // Times 8 bytes this is 2^64 + 8, which wraps to 8 in 64 bits, so the count must be checked
    // before it is multiplied.
    EXPECT_EQ(tzc::allocArray<uint64_t>(&pool.mm, (uint64_t{1} << 61) + 1), nullptr);
}

TEST_F(MemoryTest, ExhaustedSystemGivesNullAndChangesNothing) {
    for (TZC_MM* mm : managers()) {
        SCOPED_TRACE(mm->kind);
        auto* block = static_cast<uint8_t*>(tzcMM_Alloc(mm, 100));
        std::memset(block, 7, 100);
        SystemMemory::isExhausted = true;
        // A mebibyte is more than the managers have left in what they hold, so they have to ask
        // the system and pass its refusal on. The same request succeeds once the system gives
        // again, which shows that the failure left them usable.
        EXPECT_EQ(tzcMM_Alloc(mm, 1 << 20), nullptr);
        EXPECT_EQ(tzcMM_Realloc(mm, block, 1 << 20), nullptr);
        SystemMemory::isExhausted = false;
        void* large = tzcMM_Alloc(mm, 1 << 20);
        EXPECT_NE(large, nullptr);
        tzcMM_Free(mm, large);
        for (int i = 0; i < 100; i++) EXPECT_EQ(block[i], 7);
        tzcMM_Free(mm, block);
    }
    // A mebibyte with its header still fits a buddy span, so neither the failed nor the successful
    // requests may count as oversized.
    EXPECT_EQ(buddies.oversizedAllocated, 0u);

    SystemMemory::isExhausted = true;
    TZC_PMP other;
    // A pooled pool asks for memory as soon as it is set up, so the failure shows here already. It
    // must still be fit for an allocation, which gives null, and for finalizing.
    EXPECT_EQ(tzcPMP_Intialize(&other, &kSystemMemory, 64, 8, TZC_PMP_POOLED),
              TZC_ERR_OUT_OF_MEMORY);
    EXPECT_EQ(tzcMM_Alloc(&other.mm, 8), nullptr);
    (void)tzcPMP_Finalize(&other);
}

TEST_F(MemoryTest, WrongArgumentsAreRefused) {
    TZC_PMP other;
    // The alignment of 12 is what is wrong, as it is no power of two; a null table is accepted in
    // other tests. The refusal carries upwards: a buddy system on this pool is refused as well,
    // and then gives null.
    EXPECT_EQ(tzcPMP_Intialize(&other, nullptr, 64, 12, TZC_PMP_POOLED), TZC_ERR_INVALID_ARGUMENT);
    TZC_BMS system;
    EXPECT_EQ(tzcBMS_Initialize(&system, &other), TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(tzcMM_Alloc(&system.mm, 8), nullptr);
    TZC_AMS area;
    EXPECT_EQ(tzcAMS_Initialize(&area, &buddies, 1 << 23, 8), TZC_ERR_INVALID_ARGUMENT);
    // The calls pick the manager by kind, and 9 stands for none of them. Even with a valid pool
    // behind it, such a manager must give null and ignore a free.
    TZC_MM unknown = {9, &pool};
    EXPECT_EQ(tzcMM_Alloc(&unknown, 8), nullptr);
    EXPECT_EQ(tzcMM_Realloc(&unknown, nullptr, 8), nullptr);
    tzcMM_Free(&unknown, nullptr);
}

TEST_F(MemoryTest, PoolPlacesBlocksOneAfterTheOther) {
    // Blocks start at multiples of 8, and even an empty one takes 8 bytes so that it has an
    // address of its own. The 12 bytes after it take 16.
    void* empty = tzcPMP_Alloc(&pool, 0);
    void* first = tzcPMP_Alloc(&pool, 12);
    EXPECT_EQ(first, after(empty, 8));
    EXPECT_EQ(tzcPMP_Alloc(&pool, 13), after(first, 16));

    // A block larger than the chunks gets its own; the one before it is used up afterwards.
    TZC_PMP fresh;
    EXPECT_EQ(tzcPMP_Intialize(&fresh, &kSystemMemory, 1024, 8, TZC_PMP_POOLED), TZC_OK);
    void* small = tzcPMP_Alloc(&fresh, 60);
    void* large = tzcPMP_Alloc(&fresh, 2000);
    // 60 bytes take 64, so this one follows the small block in the first chunk, although the large
    // block's chunk was added later.
    EXPECT_EQ(tzcPMP_Alloc(&fresh, 60), after(small, 64));
    EXPECT_EQ(tzcBILST_GetNodeCount(&fresh.chunks), 2u);

    tzcPMP_FreeChunkBlock(&fresh, large);
    EXPECT_EQ(tzcBILST_GetNodeCount(&fresh.chunks), 1u);
    tzcPMP_Alloc(&fresh, 2000);
    tzcPMP_ReleaseBigChunks(&fresh);
    // Releasing the big chunks must leave the ordinary one and its fill level alone: two blocks of
    // 64 bytes lie there, so the next is at 128.
    EXPECT_EQ(tzcPMP_Alloc(&fresh, 60), after(small, 128));
    (void)tzcPMP_Finalize(&fresh);
    EXPECT_EQ(tzcPMP_Alloc(&fresh, 8), nullptr);
}

TEST_F(MemoryTest, PoolFindsTheRoomThatIsLeftInOlderChunks) {
    TZC_PMP fresh;
    EXPECT_EQ(tzcPMP_Intialize(&fresh, &kSystemMemory, 1024, 8, TZC_PMP_POOLED), TZC_OK);
    void* first = tzcPMP_Alloc(&fresh, 500);
    void* second = tzcPMP_Alloc(&fresh, 1000);
    // A size that is itself a multiple of 8 takes 8 bytes more, so 1000 becomes 1008 and 500
    // becomes 504. The first chunk has no room for 504 + 1008, so both large blocks share the
    // second.
    EXPECT_EQ(tzcPMP_Alloc(&fresh, 1000), after(second, 1008));
    EXPECT_EQ(tzcPMP_Alloc(&fresh, 400), after(first, 504));
    tzcPMP_Alloc(&fresh, 1500);
    EXPECT_EQ(tzcPMP_Alloc(&fresh, 120), after(first, 504 + 408));  // just as much as is left
    // The first chunk is full after the 120 bytes, so the search goes on to the second, where two
    // blocks of 1008 bytes lie.
    EXPECT_EQ(tzcPMP_Alloc(&fresh, 50), after(second, 2 * 1008));
    EXPECT_EQ(tzcBILST_GetNodeCount(&fresh.chunks), 3u);

    tzcPMP_FreeChunkBlock(&fresh, first);  // its chunk holds others too
    EXPECT_EQ(tzcBILST_GetNodeCount(&fresh.chunks), 3u);
    (void)tzcPMP_Finalize(&fresh);
}

// If these blocks also take 8 bytes more than their multiple of 8, 16 blocks of 512 need 16 * 520
// = 8320 bytes. One chunk must hold them all the same, so its real room has to exceed the size
// asked for.
TEST_F(MemoryTest, BlocksOfPartsOfAChunkFillIt) {
    for (uint32_t parts : {1, 2, 4, 16}) {
        TZC_PMP fresh;
        EXPECT_EQ(tzcPMP_Intialize(&fresh, &kSystemMemory, 8192, 8, TZC_PMP_POOLED), TZC_OK);
        for (uint32_t i = 0; i < parts; i++) tzcPMP_Alloc(&fresh, 8192 / parts);
        EXPECT_EQ(tzcBILST_GetNodeCount(&fresh.chunks), 1u) << parts;
        (void)tzcPMP_Finalize(&fresh);
    }
}

TEST_F(MemoryTest, NewestPoolBlockGrowsInPlace) {
    void* block = tzcPMP_Alloc(&pool, 20);
    EXPECT_EQ(tzcPMP_Realloc(&pool, block, 200), block);
    EXPECT_EQ(tzcPMP_Realloc(&pool, block, 10), block);
    EXPECT_EQ(tzcPMP_Realloc(&pool, block, 200), block);
    EXPECT_EQ(tzcPMP_Alloc(&pool, 4), after(block, 208));
    // The block is no longer the newest, so it has to move. Its 200 bytes are what counts, not the
    // 208 up to its neighbour, in which 201 would still fit.
    EXPECT_NE(tzcPMP_Realloc(&pool, block, 201), block);
}

TEST_F(MemoryTest, PoolWorksWithoutAChunkSize) {
    TZC_PMP fresh;
    ASSERT_EQ(tzcPMP_Intialize(&fresh, nullptr, 0, 8, TZC_PMP_POOLED), TZC_OK);
    for (uint32_t size : {0, 5, 36}) std::memset(tzcPMP_Alloc(&fresh, size), 0, size);
    (void)tzcPMP_Finalize(&fresh);
}

TEST_F(MemoryTest, BuddyBlocksArePowersOfTwoWithTheirHeader) {
    // The arena holds a chunk from the buddy system, which would be part of bytesInUse in the
    // checks below.
    tzcAMS_Finalize(&arena);
    const struct {
        // The span is the size plus a 16-byte header, rounded up to a power of two and at least
        // 64: 48 + 16 is just 64, while 49 + 16 = 65 needs 128. The last case fills the largest
        // span there is.
        uint32_t size, span;
    } cases[] = {
        {0, 64}, {48, 64}, {49, 128}, {0x20000 - 16, 0x20000}, {0x1000000 - 16, 0x1000000}};
    for (auto [size, span] : cases) {
        void* block = tzcBMS_Alloc(&buddies, size);
        EXPECT_EQ(buddies.bytesInUse, span);
        tzcBMS_Free(&buddies, block);
    }
    // Larger ones come straight from the pool and stay there.
    void* oversized = tzcBMS_Alloc(&buddies, 0x1000000 - 15);
    EXPECT_EQ(buddies.bytesInUse, 0u);
    EXPECT_EQ(buddies.oversizedBytes, 0x1000001u);
    // The last byte of the block, at its size minus one. Finding it again after the move shows
    // that the whole content was copied.
    static_cast<char*>(oversized)[0x1000000 - 16] = 5;
    void* moved = tzcBMS_Realloc(&buddies, oversized, 0x1800000);
    EXPECT_EQ(static_cast<char*>(moved)[0x1000000 - 16], 5);
    tzcBMS_Free(&buddies, moved);
    EXPECT_EQ(buddies.oversizedAllocated, buddies.oversizedFreed);
}

TEST_F(MemoryTest, FreedBuddiesMergeWhenALargerBlockIsWanted) {
    tzcAMS_Finalize(&arena);
    // With the arena gone, the free bytes are those of one whole area. Blocks of 48 bytes take 64
    // with their header, so area / 64 of them use it up completely.
    const uint32_t area = buddies.freeBytes;
    std::vector<void*> blocks(area / 64);
    for (void*& block : blocks) block = tzcBMS_Alloc(&buddies, 48);
    EXPECT_EQ(buddies.bytesInUse, area);
    std::shuffle(blocks.begin(), blocks.end(), std::mt19937(2));
    for (void* block : blocks) tzcBMS_Free(&buddies, block);

    // Needs the area as a single piece, so the buddies freed in random order must all have joined
    // again, through every size in between.
    void* whole = tzcBMS_Alloc(&buddies, area - 16);
    EXPECT_EQ(buddies.bytesInUse, area);
    EXPECT_EQ(buddies.freeBytes, 0u);  // no second area was taken
    tzcBMS_Free(&buddies, whole);
}

TEST_F(MemoryTest, LowerBuddyGrowsOverItsFreeNeighbours) {
    tzcAMS_Finalize(&arena);
    void* upper = tzcBMS_Alloc(&buddies, 48);  // the highest piece of the area
    void* lower = tzcBMS_Alloc(&buddies, 48);
    ASSERT_EQ(upper, after(lower, 64));
    void* next = tzcBMS_Alloc(&buddies, 100);  // the 128 bytes below both
    ASSERT_EQ(lower, after(next, 128));

    void* moved = tzcBMS_Realloc(&buddies, next, 200);  // the two above are in use
    EXPECT_NE(moved, next);
    void* again = tzcBMS_Alloc(&buddies, 100);
    ASSERT_EQ(again, next);
    tzcBMS_Free(&buddies, upper);
    // The block starts on a 128-byte boundary of the area and the 64 bytes above it are free now,
    // so it doubles without moving. The same happens below, where 128 bytes become 256.
    EXPECT_EQ(tzcBMS_Realloc(&buddies, lower, 100), lower);
    tzcBMS_Free(&buddies, lower);
    EXPECT_EQ(tzcBMS_Realloc(&buddies, again, 200), again);
    EXPECT_EQ(buddies.bytesInUse, 256u + 256u);
    tzcBMS_Free(&buddies, again);
    tzcBMS_Free(&buddies, moved);
}

TEST_F(MemoryTest, BigBlocksCanLeaveBeforeThePoolEnds) {
    tzcAMS_Finalize(&arena);
    tzcBMS_Alloc(&buddies, 0x1000000);
    const size_t before = SystemMemory::live.size();
    // The 1 has the big blocks handed back to the pool at once, and from there to the system. The
    // pool itself must go on working.
    tzcBMS_Finalize(&buddies, 1);
    EXPECT_EQ(SystemMemory::live.size(), before - 2);  // the area and the oversized block
    EXPECT_NE(tzcPMP_Alloc(&pool, 100), nullptr);
}

TEST_F(MemoryTest, ArenaReusesItsChunksInOrderAfterAReset) {
    const uint32_t sizes[] = {1000, 900, 5000, 1500, 20, 3000, 1000};
    std::vector<void*> first, second;
    for (uint32_t size : sizes) first.push_back(tzcAMS_Alloc(&arena, size));
    const uint32_t inUse = buddies.bytesInUse;
    tzcAMS_Reset(&arena);
    for (uint32_t size : sizes) second.push_back(tzcAMS_Alloc(&arena, size));
    // A reset keeps the chunks and starts again at the first, so equal requests get equal
    // addresses and the buddy system is not asked for more.
    EXPECT_EQ(first, second);
    EXPECT_EQ(buddies.bytesInUse, inUse);

    // A block that no chunk left behind can hold goes in front of them.
    tzcAMS_Reset(&arena);
    std::memset(tzcAMS_Alloc(&arena, 100000), 0, 100000);
    // The search passes over chunks that are too small until it reaches the one that held 5000
    // bytes before.
    EXPECT_EQ(tzcAMS_Alloc(&arena, 5000), first[2]);
}

// So much that the chunks are cut from large pages, which must not end with the store.
TEST(ChunkStoreTest, PoolsShareChunksAndMayOutliveIt) {
    constexpr uint32_t kBlock = 10000;
    TZC_PMP older, passing, lasting;
    std::vector<std::pair<uint8_t*, uint8_t>> blocks;
    const auto fill = [&](TZC_PMP* pool) {
        for (uint32_t i = 0; i < 500; ++i) {
            // The mark is the index of the block modulo 256. The passing pool's blocks are not
            // recorded, as that pool ends before the final check.
            const auto mark = static_cast<uint8_t>(blocks.size());
            void* block = std::memset(tzcPMP_Alloc(pool, kBlock), mark, kBlock);
            if (pool != &passing) blocks.emplace_back(static_cast<uint8_t*>(block), mark);
        }
    };
    ASSERT_EQ(tzcPMP_Intialize(&older, nullptr, 1 << 16, 8, TZC_PMP_POOLED), TZC_OK);
    {
        const tzc::ChunkStore store;
        for (TZC_PMP* pool : {&passing, &lasting})
            ASSERT_EQ(tzcPMP_Intialize(pool, nullptr, 1 << 16, 8, TZC_PMP_POOLED), TZC_OK);
        // This pool fills and ends first, which leaves spare chunks in the store for the next two
        // to take up.
        fill(&passing);
        (void)tzcPMP_Finalize(&passing);
        fill(&older);
        fill(&lasting);
    }
    // The store is gone here, yet the pool must keep its chunks and still get new ones.
    fill(&lasting);
    EXPECT_GT(tzc::bytesInRegions(), 0u);
    for (const auto& [block, mark] : blocks)
        ASSERT_EQ(std::count(block, block + kBlock, mark), kBlock);
    for (TZC_PMP* pool : {&older, &lasting}) (void)tzcPMP_Finalize(pool);
    EXPECT_EQ(tzc::bytesInRegions(), 0u);
}

TEST(ChunkStoreTest, EachThreadFindsItsOwnChunksAgain) {
    constexpr int kThreads = 4, kRounds = 3;
    // Starts without spare chunks from earlier tests, which could otherwise be handed out here.
    tzc::releaseSpareChunks();
    std::barrier allHaveOne(kThreads), allHaveLeftIt(kThreads);
    std::set<void*> found[kThreads];
    std::vector<std::jthread> threads;
    for (std::set<void*>& own : found)
        threads.emplace_back([&] {
            for (int round = 0; round < kRounds; ++round) {
                {
                    const tzc::ChunkStore store;
                    TZC_PMP pool;
                    ASSERT_EQ(tzcPMP_Intialize(&pool, nullptr, 1 << 16, 8, TZC_PMP_POOLED), TZC_OK);
                    own.insert(tzcPMP_Alloc(&pool, 100));
                    // Holds all four pools open at once, so no two threads can have the same chunk
                    // in a round. The second barrier waits until every chunk is back, so that in
                    // the next round a thread could be given a wrong one.
                    allHaveOne.arrive_and_wait();
                    (void)tzcPMP_Finalize(&pool);
                }
                allHaveLeftIt.arrive_and_wait();
            }
        });
    // Destroying the threads joins them, which has to happen before their sets are read.
    threads.clear();
    for (const std::set<void*>& own : found) EXPECT_EQ(own.size(), 1u);
}

TEST_F(MemoryTest, TypedHelpersClearWhatTheyAllocate) {
    struct Record {
        void* pointer;
        uint32_t word;
    };
    // Leaves 0xFF in the chunk. After the reset the records lie in the same bytes, so zeros can
    // only come from the helpers clearing them.
    std::memset(tzcAMS_Alloc(&arena, 1000), 0xFF, 1000);
    tzcAMS_Reset(&arena);
    Record* records = tzc::allocArray<Record>(&arena.mm, 20);
    for (int i = 0; i < 20; i++) {
        EXPECT_EQ(records[i].pointer, nullptr);
        EXPECT_EQ(records[i].word, 0u);
    }
    EXPECT_EQ(tzc::alloc<Record>(&arena.mm)->word, 0u);
}

}  // namespace
