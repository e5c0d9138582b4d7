/*
 * Checks the resizable array against the behaviour of std::vector, by a long run of random edits
 * and by single edge cases. The fixture stacks a pool, a buddy system on that pool and an array
 * that allocates from the buddy system, and takes them down in reverse. Before the pool goes, it
 * expects no bytes in use, so every test on the fixture also checks for leaks.
 */
#include "support/array.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

using testing::ElementsAre;

struct Element {  // larger than a word, and no power of two
    int key;
    int values[4];
    bool operator==(const Element&) const = default;
};
// All values but the last follow from the key, so an element copied in part or mixed with another
// fails operator==.
Element make(int key) {
    return {key, {key, -key, key * 3, 7}};
}

// The array calls this with the sought key first and the element second; nonzero means a match.
uint32_t hasKey(const void* key, const void* element) {
    return *static_cast<const int*>(key) == static_cast<const Element*>(element)->key;
}

// On a buddy system, where growing frees the old storage.
class ArrayTest : public testing::Test {
  protected:
    void SetUp() override {
        EXPECT_EQ(tzcPMP_Intialize(&pool, nullptr, 1024, 8, TZC_PMP_POOLED), TZC_OK);
        EXPECT_EQ(tzcBMS_Initialize(&buddies, &pool), TZC_OK);
        ASSERT_EQ(tzcSRARR_Initialize(&array, &buddies.mm, 0, sizeof(Element), hasKey), TZC_OK);
    }
    void TearDown() override {
        tzcSRARR_Finalize(&array);
        EXPECT_EQ(buddies.bytesInUse, 0u);
        (void)tzcPMP_Finalize(&pool);
    }
    std::vector<int> keys() {
        std::vector<int> result;
        for (const Element& element : tzc::arrayOf<Element>(array)) result.push_back(element.key);
        return result;
    }

    TZC_PMP pool;
    TZC_BMS buddies;
    TZC_SIMPLE_RESIZABLE_ARRAY array;
};

TEST_F(ArrayTest, FollowsAVectorThroughRandomEdits) {
    std::vector<Element> model;
    // The fixed seed makes a failing step repeatable.
    std::mt19937 random(4);
    for (int step = 0; step < 2000; step++) {
        const Element element = make(step);
        // The model's size itself can come up: there an insertion appends and a removal must do
        // nothing.
        const uint32_t at = random() % (model.size() + 1);
        switch (random() % 6) {
            case 0:
                EXPECT_EQ(tzc::append(array, element), TZC_OK);
                model.push_back(element);
                break;
            case 1: {
                uint32_t index;
                *static_cast<Element*>(tzcSRARR_NewElement(&array, &index)) = element;
                EXPECT_EQ(index, model.size());
                model.push_back(element);
                break;
            }
            // Four of the six cases add and two remove, so the array tends to grow and its storage
            // is replaced along the way.
            case 2:
            case 3:
                EXPECT_EQ(tzcSRARR_InsertElementAt(&array, &element, static_cast<int32_t>(at)),
                          TZC_OK);
                model.insert(model.begin() + at, element);
                break;
            case 4:
                tzcSRARR_RemoveElementAt(&array, at);  // past the end: nothing
                if (at < model.size()) model.erase(model.begin() + at);
                break;
            case 5: {
                // Keys are step numbers and hence unique, so removal by key hits the same element
                // as the model's erase. No element has the key -1, which covers the failed search.
                const int key = at < model.size() ? model[at].key : -1;
                EXPECT_EQ(tzcSRARR_RemoveElementByKey(&array, &key), at < model.size());
                if (at < model.size()) model.erase(model.begin() + at);
                break;
            }
        }
        ASSERT_TRUE(std::ranges::equal(tzc::arrayOf<Element>(array), model)) << step;
    }
}

TEST_F(ArrayTest, EdgesOfIndexAndCount) {
    for (int key : {1, 2}) (void)tzc::append(array, make(key));
    const Element third = make(3), fourth = make(4);
    // An index of -1 and one past the end both append.
    EXPECT_EQ(tzcSRARR_InsertElementAt(&array, &third, -1), TZC_OK);
    EXPECT_EQ(tzcSRARR_InsertElementAt(&array, &fourth, 100), TZC_OK);
    EXPECT_THAT(keys(), ElementsAre(1, 2, 3, 4));
    EXPECT_EQ(tzcSRARR_GetElement(&array, 4), nullptr);

    const int key = 3;
    EXPECT_EQ(tzcSRARR_FindElementIndex(&array, &key), 2u);
    // Without a match function no key can be found, not even one that is present.
    array.match = nullptr;
    EXPECT_EQ(tzcSRARR_FindElementIndex(&array, &key), UINT32_MAX);

    EXPECT_EQ(tzcSRARR_SetElementCount(&array, 100), TZC_OK);
    EXPECT_EQ(array.capacity, 100u);
    // Shrinking only lowers the count; the capacity stays for later growth.
    EXPECT_EQ(tzcSRARR_SetElementCount(&array, 2), TZC_OK);
    EXPECT_EQ(array.capacity, 100u);
    EXPECT_THAT(keys(), ElementsAre(1, 2));
}

TEST_F(ArrayTest, CapacityGrowsByHalf) {
    std::vector<uint32_t> capacities;
    for (int i = 0; i < 28; i++) {
        EXPECT_EQ(tzc::append(array, make(i)), TZC_OK);
        if (capacities.empty() || capacities.back() != array.capacity)
            capacities.push_back(array.capacity);
    }
    // Each step adds half of the capacity, rounded down but at least one: 1 + 1 = 2, 3 + 1 = 4, 9
    // + 4 = 13, 19 + 9 = 28.
    EXPECT_THAT(capacities, ElementsAre(1, 2, 3, 4, 6, 9, 13, 19, 28));
}

TEST_F(ArrayTest, FailedGrowthLeavesTheArray) {
    EXPECT_EQ(tzc::append(array, make(1)), TZC_OK);
    // From here on the pool gets no new memory, so a request larger than what it already holds
    // must fail.
    pool.allocators.allocate = [](size_t) -> void* { return nullptr; };
    EXPECT_EQ(tzcSRARR_SetElementCount(&array, 1u << 20), TZC_ERR_OUT_OF_MEMORY);
    // This count times the 20 bytes of an element does not fit in 32 bits, and must be refused
    // rather than wrap to a small size.
    EXPECT_EQ(tzcSRARR_SetElementCount(&array, UINT32_MAX), TZC_ERR_OUT_OF_MEMORY);
    EXPECT_EQ(tzcSRARR_Create(&buddies.mm, 1u << 20, 4, nullptr), nullptr);
    EXPECT_THAT(keys(), ElementsAre(1));
    EXPECT_EQ(array.capacity, 1u);
}

TEST_F(ArrayTest, CreatedArrayReturnsAllItsMemory) {
    TZC_SIMPLE_RESIZABLE_ARRAY* created = tzcSRARR_Create(&buddies.mm, 2, sizeof(int), nullptr);
    // Fifty elements outgrow the initial two several times, so replaced storage has to be returned
    // as well.
    for (int i = 0; i < 50; i++) (void)tzc::append(*created, i);
    tzcSRARR_Destroy(created);
    tzcSRARR_Destroy(nullptr);  // TearDown looks at the bytes in use
}

}  // namespace
