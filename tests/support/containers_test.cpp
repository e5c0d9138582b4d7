/*
 * Tests Vector and Map on a pool that must start and end without error, the map by running the
 * same random edits on a std::map.
 */
#include <gmock/gmock.h>

#include <map>
#include <random>

#include "support/map.h"

using namespace tzc;
using testing::ElementsAre;

namespace {

struct Containers : testing::Test {
    Containers() { EXPECT_EQ(tzcPMP_Intialize(&pool, nullptr, 256, 8, TZC_PMP_POOLED), TZC_OK); }
    ~Containers() { EXPECT_EQ(tzcPMP_Finalize(&pool), TZC_OK); }
    TZC_PMP pool = {};
};

TEST_F(Containers, VectorKeepsItsOrder) {
    Vector<int> numbers(&pool.mm);
    for (int i = 0; i < 20; ++i) ASSERT_EQ(numbers.push(i), TZC_OK);
    // Leaves 0, 5, 10, 15. Inserting 7 at 1 and erasing index 3, the 10, gives 0, 7, 5, 15, and
    // resize appends -1. The refused resize must leave all that alone.
    numbers.eraseIf([](int n) { return n % 5; });
    ASSERT_EQ(numbers.insert(1, 7), TZC_OK);
    numbers.erase(3);
    ASSERT_EQ(numbers.resize(5, -1), TZC_OK);
    EXPECT_EQ(numbers.resize(uint64_t{1} << 31), TZC_ERR_OUT_OF_MEMORY);
    EXPECT_THAT(std::span<int>(numbers), ElementsAre(0, 7, 5, 15, -1));
}

TEST_F(Containers, MapAgreesWithTheStandardOne) {
    Map<uint64_t, int> map(&pool.mm);
    std::map<uint64_t, int> model;
    std::mt19937 random(1);
    for (int step = 0; step < 20000; ++step) {
        // Odd steps make keys that differ only above bit 39, even steps small ones.
        const uint64_t key = uint64_t{random() % 300} << (step % 2 ? 40 : 3);
        if (step % 5000 == 0) {
            map.clear();
            model.clear();
        } else if (random() % 3) {
            ASSERT_EQ(map.set(key, step), TZC_OK);
            model[key] = step;
        } else {
            ASSERT_EQ(map.erase(key), model.erase(key) == 1);
        }
        ASSERT_EQ(map.size(), model.size());
    }
    // The first loop finds lost or wrong values, the second entries the model lacks.
    for (const auto& [key, value] : model) EXPECT_EQ(map.get(key), value);
    for (const auto& [key, value] : map) EXPECT_EQ(model.at(key), value);
}

}  // namespace
