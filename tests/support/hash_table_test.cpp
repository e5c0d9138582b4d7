/*
 * Runs the hash table through random edits against a simple model, then pins single behaviours
 * with small fixed inputs: string keys, nodes owned by the caller, re-initialization, copying,
 * iteration and search statistics. The fixture supplies two memory managers, a pool and a buddy
 * system built on that pool, and a table is created on one of them through its mm member. Tests
 * reach the table either through the typed view or through the plain C calls, and both act on the
 * same entries. Where a test ends with the buddy system's byte count, it also proves that the
 * table gave back its memory.
 */
#include "support/hash_table.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "support/memory.h"
#include "tzc/options.h"

namespace {

using testing::ElementsAre;

// The buddy system is initialized from the pool, so the pool has to come up first and go down
// last; the destructor keeps that reverse order.
struct HashTableTest : testing::Test {
    HashTableTest() {
        EXPECT_EQ(tzcPMP_Intialize(&pool, nullptr, 8192, 8, TZC_PMP_POOLED), TZC_OK);
        EXPECT_EQ(tzcBMS_Initialize(&buddy, &pool), TZC_OK);
    }
    ~HashTableTest() override {
        tzcBMS_Finalize(&buddy, 0);
        (void)tzcPMP_Finalize(&pool);
    }
    TZC_PMP pool;
    TZC_BMS buddy;
};

// The order is part of the contract: buckets in turn, the newest entry of each first.
struct Model {
    using Entry = std::pair<uint32_t, uint32_t>;
    // Must not be empty, since the bucket index is a remainder by its size. With 7 buckets key 9
    // falls into bucket 2, the same choice an identity hash gives.
    std::vector<std::vector<Entry>> buckets;

    std::vector<Entry>& bucket(uint32_t key) { return buckets[key % buckets.size()]; }
    // The pointer leads into the bucket's vector, so it is good only until the next insertion or
    // removal there. Callers read the expected value before they edit the model.
    Entry* find(uint32_t key) {
        for (Entry& entry : bucket(key)) {
            if (entry.first == key) return &entry;
        }
        return nullptr;
    }
    // A known key is overwritten where it stands and does not move to the front. After setting 1,
    // 8 and 1 again in 7 buckets, bucket 1 still reads 8, 1.
    void set(uint32_t key, uint32_t value) {
        if (Entry* entry = find(key)) {
            entry->second = value;
        } else {
            bucket(key).insert(bucket(key).begin(), {key, value});
        }
    }
    void remove(uint32_t key) {
        std::erase_if(bucket(key), [key](const Entry& entry) { return entry.first == key; });
    }
    // Flattens the buckets into the order in which a walk over the table must deliver its entries.
    std::vector<Entry> entries() const {
        std::vector<Entry> all;
        for (const auto& bucket : buckets) all.insert(all.end(), bucket.begin(), bucket.end());
        return all;
    }
};

TEST_F(HashTableTest, BehavesLikeAModelUnderRandomEdits) {
    for (TZC_MM* mm : {&pool.mm, &buddy.mm}) {
        // A hundred possible keys share 7 buckets, so up to 15 can meet in one and edits strike
        // the start, middle and end of a chain.
        TZC_HASH_TABLE* table = tzcHTBL_Create(mm, tzcHTBL_HashIdentity, nullptr, 7);
        tzc::HashTableView<uint32_t, uint32_t> view(table);
        Model model{std::vector<std::vector<Model::Entry>>(7)};
        // The fixed seed repeats the same edits on each run and for both memory managers, so a
        // failure can be reproduced.
        std::mt19937 random(1);
        for (int step = 0; step < 20000; ++step) {
            const uint32_t key = random() % 100;
            const uint32_t value = random();
            // Of eight outcomes three remove, one looks up and four set. Removals and lookups
            // often meet absent keys, which is wanted.
            switch (random() % 8) {
                case 0:
                case 1:
                case 2: {
                    const Model::Entry* expected = model.find(key);
                    // Removing yields the old value, or 0 for an absent key. The model is changed
                    // only afterwards, because expected points into it.
                    ASSERT_EQ(view.remove(key), expected ? expected->second : 0);
                    model.remove(key);
                    break;
                }
                case 3: {
                    const Model::Entry* expected = model.find(key);
                    // Starts at 0 so that a failed lookup can be compared too: whether or not it
                    // writes the output, 0 must be left.
                    uint32_t found = 0;
                    ASSERT_EQ(view.find(key, &found), expected != nullptr);
                    ASSERT_EQ(found, expected ? expected->second : 0);
                    break;
                }
                default:
                    ASSERT_EQ(view.set(key, value), TZC_OK);
                    model.set(key, value);
            }
            // Step 10000 is also a multiple of 100, so the comparison below sees the cleared table
            // at once, and the remaining steps show that it can be filled again.
            if (step == 10000) {
                tzcHTBL_Clear(table);
                for (auto& bucket : model.buckets) bucket.clear();
            }
            if (step % 100 != 0) continue;
            std::vector<Model::Entry> entries;
            // Comparing whole sequences checks order as well as contents.
            for (auto [entryKey, entryValue] : view) entries.push_back({entryKey, entryValue});
            ASSERT_EQ(entries, model.entries());
            ASSERT_EQ(view.size(), entries.size());
            ASSERT_EQ(tzcHTBL_CountNodes(table), entries.size());
        }
        tzcHTBL_Destroy(table);
    }
    EXPECT_EQ(buddy.bytesInUse, 0u);
}

// The walk has to know its next entry before the body runs, or removing the current one would cut
// it off. Bucket 1 holds 37, 33 and so on down to 1, and loses both its first and its last entry.
TEST_F(HashTableTest, ALoopMayRemoveItsEntry) {
    TZC_HASH_TABLE* table = tzcHTBL_Create(&buddy.mm, tzcHTBL_HashIdentity, nullptr, 4);
    tzc::HashTableView<uint32_t, uint32_t> view(table);
    for (uint32_t key = 0; key < 40; ++key) (void)view.set(key, key);
    for (auto [key, value] : view) {
        if (key % 3 != 0) view.remove(key);
    }
    uint32_t sum = 0;
    for (auto [key, value] : view) sum += value;
    // The keys left are 0, 3 and so on up to 39, that is 3 times 0 to 13, which add up to 273.
    EXPECT_EQ(sum, 3u * (13 * 14 / 2));
    tzcHTBL_Destroy(table);
}

TEST_F(HashTableTest, StringsMatchByContents) {
    // Fixed results pin the hash function itself. The last text has bytes above 0x7f, which are
    // negative where char is signed, so it also pins how they are widened.
    const std::vector<std::pair<const char*, uint32_t>> hashes = {
        {"", 0x4e67c6a7}, {"a", 0x2ef5004d}, {"gl_Position", 0x7862cab9}, {"\xff\x80", 0x24a86784}};
    for (auto [text, hash] : hashes) EXPECT_EQ(tzcHTBL_HashString(text), hash) << text;

    TZC_HASH_TABLE* table =
        tzcHTBL_Create(&pool.mm, tzcHTBL_HashString, tzcHTBL_StringKeyEqual, 16);
    // Equal texts in separate storage: a comparison of addresses would miss the entry.
    const std::string name = "gl_Position", sameName = name;
    int value;
    EXPECT_EQ(tzcHTBL_DirectSet(table, name.c_str(), &value), TZC_OK);
    EXPECT_EQ(tzcHTBL_DirectGet(table, sameName.c_str()), &value);
    EXPECT_EQ(tzcHTBL_DirectGet(table, "gl_position"), nullptr);
}

TEST_F(HashTableTest, NodesOfTheCallerMoveInAndOut) {
    TZC_HASH_TABLE* table = tzcHTBL_Create(&pool.mm, tzcHTBL_HashIdentity, nullptr, 2);
    const void* key = tzc::toWord(5);
    // These nodes live on the stack and are linked into the table directly. Both are out again
    // before the test ends, the first by replacement and the second by removal.
    TZC_HASH_NODE first, second;
    tzcHTBL_InitializeKeyValueNode(&first, key, tzc::toWord(1));
    tzcHTBL_InitializeKeyValueNode(&second, key, tzc::toWord(2));
    EXPECT_EQ(tzcHTBL_ReplaceNode(table, key, &first), nullptr);
    // A node with an equal key takes the place of the old one, which is handed back to the caller,
    // so the entry count stays at 1.
    EXPECT_EQ(tzcHTBL_ReplaceNode(table, key, &second), &first);
    EXPECT_EQ(table->entryCount, 1u);
    EXPECT_EQ(tzcHTBL_GetNode(table, key), &second);
    TZC_HASH_NODE* found = nullptr;
    EXPECT_TRUE(tzcHTBL_TestAndGetNode(table, key, &found));
    EXPECT_EQ(tzcHTBL_GetNodeKey(found), key);
    EXPECT_EQ(tzcHTBL_GetNodeValue(found), tzc::toWord(2));
    tzcHTBL_SetNodeValue(found, tzc::toWord(3));
    EXPECT_EQ(tzcHTBL_DirectGet(table, key), tzc::toWord(3));
    EXPECT_EQ(tzcHTBL_RemoveNode(table, key), &second);
    EXPECT_EQ(tzcHTBL_RemoveNode(table, key), nullptr);
    EXPECT_EQ(table->entryCount, 0u);
    // found still points to the second node here, so the null expected next shows that a failed
    // search overwrites the output.
    EXPECT_FALSE(tzcHTBL_TestAndGetNode(table, key, &found));
    EXPECT_EQ(found, nullptr);
    // The node still carries the value 1 from its first use; setting it up with a key alone must
    // clear that.
    tzcHTBL_InitializeKeyNode(&first, key);
    EXPECT_EQ(tzcHTBL_GetNodeValue(&first), nullptr);
    TZC_HASH_ITERATOR iterator;
    tzcHTBLIterator_Init(&iterator, table);
    EXPECT_EQ(tzcHTBLIterator_Last(&iterator), nullptr);
}

TEST_F(HashTableTest, ReInitializeKeepsEntriesOnlyInATableLargeEnough) {
    TZC_HASH_TABLE* table = nullptr;
    // Zero buckets are refused both on creation and on re-initialization, where a null table
    // pointer asks for a new table.
    EXPECT_EQ(tzcHTBL_Create(&buddy.mm, tzcHTBL_HashIdentity, nullptr, 0), nullptr);
    EXPECT_EQ(tzcHTBL_ReInitialize(&buddy.mm, &table, tzcHTBL_HashIdentity, nullptr, 0),
              uint32_t{TZC_ERR_OUT_OF_MEMORY});
    ASSERT_EQ(tzcHTBL_ReInitialize(&buddy.mm, &table, tzcHTBL_HashIdentity, nullptr, 8), TZC_OK);
    tzc::HashTableView<uint32_t, uint32_t> view(table);
    EXPECT_EQ(view.set(3, 30), TZC_OK);
    ASSERT_EQ(tzcHTBL_ReInitialize(&buddy.mm, &table, tzcHTBL_HashIdentity, nullptr, 8), TZC_OK);
    EXPECT_EQ(view.get(3), 30u);
    // The functions are new all the same.
    ASSERT_EQ(
        tzcHTBL_ReInitialize(&buddy.mm, &table, tzcHTBL_HashString, tzcHTBL_StringKeyEqual, 2),
        TZC_OK);
    EXPECT_EQ(table->hash, &tzcHTBL_HashString);
    EXPECT_EQ(table->match, &tzcHTBL_StringKeyEqual);
    // Nine buckets are more than the eight at hand, so the storage is replaced and the entry for
    // key 3 is lost, unlike after the requests for 8.
    ASSERT_EQ(tzcHTBL_ReInitialize(&buddy.mm, &table, tzcHTBL_HashIdentity, nullptr, 9), TZC_OK);
    EXPECT_EQ(table->bucketCount, 9);
    EXPECT_EQ(view.size(), 0u);
    EXPECT_FALSE(view.contains(3));
    tzcHTBL_Destroy(table);
    EXPECT_EQ(buddy.bytesInUse, 0u);
}

// The source walks as 2, 3, 1: bucket 0 holds 2, and bucket 1 holds 3 before 1. Each key copied
// goes to the front of the single target bucket, which leaves 1, 3, 2.
TEST_F(HashTableTest, CopyTurnsTheOrderInABucketRound) {
    TZC_HASH_TABLE* source = tzcHTBL_Create(&pool.mm, tzcHTBL_HashIdentity, nullptr, 2);
    TZC_HASH_TABLE* copy = tzcHTBL_Create(&pool.mm, tzcHTBL_HashIdentity, nullptr, 1);
    for (uint32_t key : {1, 2, 3}) (void)tzcHTBL_DirectSet(source, tzc::toWord(key), nullptr);
    // An entry of the target's own, to show that copying discards what was there.
    EXPECT_EQ(tzcHTBL_DirectSet(copy, tzc::toWord(9), nullptr), TZC_OK);
    ASSERT_EQ(tzcHTBL_Copy(copy, source), TZC_OK);
    std::vector<uint32_t> keys;
    for (auto [key, value] : tzc::HashTableView<uint32_t, void*>(copy)) keys.push_back(key);
    EXPECT_THAT(keys, ElementsAre(1, 3, 2));

    TZC_HASH_ITERATOR iterator;
    tzcHTBLIterator_Init(&iterator, copy);
    EXPECT_EQ(tzcHTBLIterator_DirectLast(&iterator), tzc::toWord(2));
    EXPECT_EQ(tzcHTBLIterator_DirectFirst(&iterator).key, tzc::toWord(1));
    // Steps over key 3. After key 2 the iterator stays at the end and keeps giving a null key.
    tzcHTBLIterator_DirectNext(&iterator);
    EXPECT_EQ(tzcHTBLIterator_DirectNext(&iterator).key, tzc::toWord(2));
    EXPECT_EQ(tzcHTBLIterator_DirectNext(&iterator).key, nullptr);
    EXPECT_EQ(tzcHTBLIterator_DirectNext(&iterator).key, nullptr);
}

TEST_F(HashTableTest, StatisticsCountSearchesByNodesCompared) {
    uint32_t* options = ztGetOptimizerOption();
    // The options are read when a table is created: this table keeps its statistics after the
    // option is turned off below.
    options[ztOPTION_DUMP_HASH_TABLES] = 1;
    options[ztOPTION_HASH_HISTOGRAM_SIZE] = 4;
    TZC_HASH_TABLE* table = tzcHTBL_Create(&pool.mm, tzcHTBL_HashIdentity, nullptr, 1);
    options[ztOPTION_HASH_HISTOGRAM_SIZE] = 0xffffffff;
    EXPECT_EQ(tzcHTBL_Create(&pool.mm, tzcHTBL_HashIdentity, nullptr, 1), nullptr);
    options[ztOPTION_DUMP_HASH_TABLES] = 0;

    for (uint32_t key = 0; key < 6; ++key)
        (void)tzcHTBL_DirectSet(table, tzc::toWord(key), nullptr);
    const TZC_HASH_STATISTICS* statistics = table->statistics;
    // A histogram size of 4 gives five slots, for 0 to 3 nodes compared and a last one for 4 or
    // more.
    const auto histogram = [=] {
        return std::vector<uint32_t>(statistics->histogram, statistics->histogram + 5);
    };
    // Each insertion first searches the one bucket, comparing 0, 1, 2, 3, 4 and 5 nodes, 15 in
    // all. The search of the empty bucket does not count as failed, hence 5 and not 6.
    EXPECT_THAT(histogram(), ElementsAre(1, 1, 1, 1, 2));  // the searches of the six insertions
    EXPECT_EQ(statistics->failedSearches, 5u);
    EXPECT_EQ(statistics->totalProbes, 15u);

    tzcHTBL_DirectGet(table, tzc::toWord(0));  // the oldest entry: six nodes
    EXPECT_THAT(histogram(), ElementsAre(1, 1, 1, 1, 3));
    EXPECT_EQ(statistics->successfulSearches, 1u);
    // The exact length of the latest search, not the slot number 4. The count of 3 covers the
    // whole last slot, with searches of 4, 5 and 6 nodes.
    EXPECT_EQ(statistics->mostFrequentProbes, 6u);
    EXPECT_EQ(statistics->mostFrequentCount, 3u);
    tzcHTBL_TestAndGetNode(table, tzc::toWord(0), nullptr);  // a mere test counts its probes only
    // 15 from the insertions, 6 from the lookup and 6 from the test.
    EXPECT_EQ(statistics->totalProbes, 27u);
    EXPECT_EQ(statistics->successfulSearches, 1u);

    tzcHTBL_Clear(table);
    EXPECT_THAT(histogram(), ElementsAre(0, 0, 0, 0, 0));
    // Clearing resets the counts but keeps the index of the last slot, which belongs to the
    // histogram's size.
    EXPECT_EQ(statistics->maxIndex, 4);
}

}  // namespace
