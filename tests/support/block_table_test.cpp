/*
 * Tests a table that hands out numbered entries from blocks of equal size, which stay in place
 * while the table grows. The fixture owns a memory pool, and its create() builds tables there that
 * hash and compare an Entry by value alone. From adding and searching, the tests go on to removal
 * and reuse, groups within a block, failing allocations and refused sizes. Exact ids are expected,
 * so they depend on the order of the calls before them.
 */
#include "support/block_table.h"

#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "support/memory.h"

namespace {

// 819 of these fill a block of 32768 bytes but for its last 8.
struct Entry {
    uint32_t link;
    uint32_t value;
    uint32_t rest[8];
};
static_assert(sizeof(Entry) == 40);

// Hash and comparison read value alone, so a search key needs no other field, and entries that
// compare equal also hash equal, without which the index would miss them.
uint32_t hashValue(const void* key) {
    return static_cast<const Entry*>(key)->value * 7;
}
uint32_t sameValue(const void* a, const void* b) {
    return static_cast<const Entry*>(a)->value == static_cast<const Entry*>(b)->value;
}

struct BlockTableTest : testing::Test {
    BlockTableTest() { (void)tzcPMP_Intialize(&pool, nullptr, 8192, 8, TZC_PMP_POOLED); }
    ~BlockTableTest() override { (void)tzcPMP_Finalize(&pool); }

    TZC_BLOCK_TABLE* create(uint32_t flags, uint32_t entrySize, uint32_t blockSize,
                            uint32_t capacity) {
        return tzcBT_Create(&pool.mm, flags, entrySize, blockSize, capacity, nullptr, hashValue,
                            sameValue, 64);
    }
    TZC_PMP pool;
};

TEST_F(BlockTableTest, IdsAndAddressesAgreeAcrossBlocks) {
    TZC_BLOCK_TABLE* table =
        create(TZC_BT_RECYCLE | TZC_BT_HASH_INDEX | TZC_BT_HASH_ADDED, sizeof(Entry), 32000, 1);
    // 32000 is rounded up to a power of two. An entry does not straddle two blocks, so id 819
    // starts block 1.
    EXPECT_EQ(table->blockSize, 32768u);
    EXPECT_EQ(table->entriesPerBlock, 819u);

    tzc::BlockTableView<Entry> entries(table);
    std::vector<Entry*> addresses;
    for (uint32_t i = 0; i < 5 * 819 + 3; ++i) {
        ASSERT_EQ(entries.add({.value = i}), i);
        addresses.push_back(&entries[i]);
    }
    EXPECT_EQ(addresses[819], reinterpret_cast<Entry*>(table->blocks[1]));
    // Full blocks count with their unused tails: 5 * 32768 + 3 * 40 = 163960, against 4098 * 40 =
    // 163920 for the entries alone.
    EXPECT_EQ(tzcBT_GetUsedSize(table), 5 * 32768 + 3 * sizeof(Entry));

    // Growing the table has moved nothing.
    uint32_t count = 0;
    for (Entry& entry : entries) {
        ASSERT_EQ(&entry, addresses[count]);
        // count moves on here, after the address check has used it, so the two checks must keep
        // this order.
        ASSERT_EQ(entry.value, count++);
    }
    EXPECT_EQ(count, addresses.size());
    EXPECT_EQ(entries.find(count - 1), addresses.back());
    EXPECT_EQ(entries.find(count), nullptr);
    EXPECT_EQ(entries.find(kNoEntry), nullptr);

    EXPECT_EQ(entries.search({.value = 820}), 820u);
    EXPECT_EQ(entries.addUnique({.value = 820}), 820u);
    EXPECT_EQ(entries.addUnique({.value = 99999}), count);
    EXPECT_EQ(entries.search({.value = 100000}), kNoEntry);
}

TEST_F(BlockTableTest, RemovedEntriesReturnLastFirst) {
    TZC_BLOCK_TABLE* byId = create(TZC_BT_RECYCLE, sizeof(Entry), 1024, 10);
    tzc::BlockTableView<Entry> entries(byId);
    for (uint32_t i = 0; i < 12; ++i) entries.add({.value = i});
    EXPECT_EQ(tzcBT_RemoveEntry(byId, 5), &entries[5]);
    tzcBT_RemoveEntry(byId, 9);
    // Ids 0 to 11 exist so far. Were 12 kept for reuse all the same, it would come back before 9
    // below.
    EXPECT_EQ(tzcBT_RemoveEntry(byId, 12), nullptr);
    EXPECT_EQ(entries.addCleared(), 9u);
    // The place held 9 before its removal, so 0 shows that it was cleared.
    EXPECT_EQ(entries[9].value, 0u);
    EXPECT_EQ(entries.addCleared(), 5u);
    EXPECT_EQ(entries.addCleared(), 12u);

    TZC_BLOCK_TABLE* byAddress =
        create(TZC_BT_RECYCLE | TZC_BT_BY_ADDRESS, sizeof(Entry), 1024, 10);
    void* first = tzcBT_AllocEntry(byAddress);
    void* second = tzcBT_AllocEntry(byAddress);
    tzcBT_FreeEntry(byAddress, first);
    tzcBT_FreeEntry(byAddress, second);
    EXPECT_EQ(tzcBT_AllocEntry(byAddress), second);
    EXPECT_EQ(tzcBT_AllocEntry(byAddress), first);
    EXPECT_EQ(tzcBT_AllocEntry(byAddress), static_cast<Entry*>(second) + 1);
}

TEST_F(BlockTableTest, AGroupStaysInOneBlock) {
    TZC_BLOCK_TABLE* strings =
        tzcBT_Create(&pool.mm, TZC_BT_HASH_INDEX | TZC_BT_HASH_ADDED, 1, 64, 2, nullptr,
                     tzcHTBL_HashString, tzcHTBL_StringKeyEqual, 8);
    // The terminating zero belongs to the group, so a text of n characters takes n + 1 places of
    // one byte.
    const auto add = [strings](const std::string& text) {
        return tzcBT_AddEntries(strings, text.c_str(), static_cast<uint32_t>(text.size() + 1));
    };
    // Fills places 0 to 59. "four" needs 5, so it takes 64 to 68, and the 59 places after it suit
    // 58 letters and their zero.
    EXPECT_EQ(add(std::string(59, 'a')), 0u);
    EXPECT_EQ(add("four"), 64u);                // four places were left, and stay unused
    EXPECT_EQ(add(std::string(58, 'b')), 69u);  // exactly what is left
    EXPECT_EQ(add(std::string(63, 'b')), 128u);
    EXPECT_EQ(tzcBT_HashSearch(strings, "four"), 64u);
    EXPECT_STREQ(static_cast<char*>(tzc::entryAt(*strings, 64)), "four");

    const TZC_BLOCK_TABLE before = *strings;
    // 64 letters and the zero make 65 bytes, one more than a block has. Neither this nor the empty
    // group may change the table's own fields.
    EXPECT_EQ(add(std::string(64, 'c')), kNoEntry);
    EXPECT_EQ(tzcBT_AddEntries(strings, "", 0), kNoEntry);
    EXPECT_EQ(std::memcmp(&before, strings, sizeof(before)), 0);

    // What no entry has written is clear, so saving whole blocks saves nothing random.
    for (uint32_t i = 60; i < 64; ++i) EXPECT_EQ(strings->blocks[0][i], 0);
    // The first three blocks are used up to place 191, so these 60 come from a new one.
    const char* added = static_cast<char*>(tzcBT_AllocEntries(strings, 60));
    for (uint32_t i = 0; i < 60; ++i) EXPECT_EQ(added[i], 0);
}

TEST_F(BlockTableTest, ReserveAndInitializeFromKeepTheShape) {
    TZC_BLOCK_TABLE* table = create(TZC_BT_RECYCLE | TZC_BT_HASH_INDEX, sizeof(Entry), 64, 0);
    tzc::BlockTableView<Entry> entries(table);
    EXPECT_EQ(entries.add({.value = 1}), 0u);
    EXPECT_EQ(entries.search({.value = 1}), kNoEntry);  // indexed by the caller only
    EXPECT_EQ(tzcBT_AddToHash(table, 0, &entries[0]), TZC_OK);
    EXPECT_EQ(entries.search({.value = 1}), 0u);
    tzcBT_RemoveFromHash(table, &entries[0]);
    EXPECT_EQ(entries.search({.value = 1}), kNoEntry);

    Entry* address = &entries[0];
    ASSERT_EQ(tzcBT_ReserveBlocks(table, 5, true), TZC_OK);
    EXPECT_EQ(&entries[0], address);
    for (uint32_t i = 0; i < 5; ++i) EXPECT_NE(table->blocks[i], nullptr);

    // Made with another shape to show that it is replaced. The sizes are taken over but not the
    // entries, so the first id is 0.
    TZC_BLOCK_TABLE* other = create(0, 4, 4, 1);
    ASSERT_EQ(tzcBT_InitializeFrom(other, table), TZC_OK);
    EXPECT_EQ(other->blockSize, 64u);
    EXPECT_EQ(other->blockCapacity, 5u);
    EXPECT_EQ(tzcBT_NewEntry(other), 0u);
    tzcBT_Finalize(other);
    EXPECT_EQ(tzcBT_NewEntry(other), kNoEntry);
}

TEST_F(BlockTableTest, AnEntryWithoutAPlaceInTheIndexIsTakenBack) {
    TZC_PMP tight;  // every allocation asks the system
    EXPECT_EQ(tzcPMP_Intialize(&tight, nullptr, 0, 8, TZC_PMP_POOLED), TZC_OK);
    const auto allocate = tight.allocators.allocate;
    TZC_BLOCK_TABLE* table =
        tzcBT_Create(&tight.mm, TZC_BT_RECYCLE | TZC_BT_HASH_INDEX | TZC_BT_HASH_ADDED,
                     sizeof(Entry), 1024, 1, nullptr, hashValue, sameValue, 4);
    const tzc::BlockTableView<Entry> entries(table);
    // Gets the block while memory can be had. It has room for 25 entries, so the next add fails
    // for want of an index place, not of a block.
    entries.add({.value = 1});
    const auto expectFailure = [&] {
        tight.allocators.allocate = [](size_t) -> void* { return nullptr; };
        EXPECT_EQ(entries.add({.value = 2}), kNoEntry);
        tight.allocators.allocate = allocate;
    };
    expectFailure();
    // The failed add had to give back id 1 at the end of the table.
    EXPECT_EQ(entries.end().id(), 1u);
    EXPECT_EQ(entries.add({.value = 3}), 1u);

    // Now the place comes from a removed entry instead of the end, and the failed add must make it
    // available again: value 4 gets id 0.
    tzcBT_RemoveFromHash(table, &entries[0]);
    tzcBT_RemoveEntry(table, 0);
    expectFailure();
    EXPECT_EQ(entries.add({.value = 4}), 0u);
    (void)tzcPMP_Finalize(&tight);
}

TEST_F(BlockTableTest, SizesThatMakeNoTableAreRefused) {
    // Not zeroed, so the answer of tzcBT_NewEntry below rests on what the refused tzcBT_Initialize
    // wrote.
    TZC_BLOCK_TABLE table;
    EXPECT_EQ(tzcBT_Initialize(&table, &pool.mm, 0, 0, 64, 1, nullptr, nullptr, nullptr, 0),
              uint32_t{TZC_ERR_INVALID_ARGUMENT});
    EXPECT_EQ(tzcBT_NewEntry(&table), kNoEntry);
    // One more than 2^31, the largest power of two in 32 bits.
    EXPECT_EQ(
        tzcBT_Initialize(&table, &pool.mm, 0, 0x80000001, 64, 1, nullptr, nullptr, nullptr, 0),
        uint32_t{TZC_ERR_INVALID_ARGUMENT});
}

}  // namespace
