// What a look-up costs in small and large tables. The plain array shows what the memory alone
// costs: a hash look-up reads a bucket and a node, so it may grow by about twice as much.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "support/block_table.h"
#include "support/memory.h"

namespace {

// The tables below take their memory from here through a pointer to pmp.mm, so a Pool is declared
// before its table and must stay where it is while the table is in use.
struct Pool {
    Pool() { (void)tzcPMP_Intialize(&pmp, nullptr, 1 << 20, 8, TZC_PMP_POOLED); }
    ~Pool() { (void)tzcPMP_Finalize(&pmp); }
    TZC_PMP pmp;
};

// Each number below count occurs once, in an order that the fixed seed repeats from run to run.
std::vector<uint32_t> shuffledNumbers(int64_t count) {
    std::vector<uint32_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0);
    std::shuffle(numbers.begin(), numbers.end(), std::mt19937(1));
    return numbers;
}

// Each look-up depends on the one before, as when a pass follows ids from record to record.
template <class LookUp>
void measure(benchmark::State& state, const std::vector<uint32_t>& keys, LookUp lookUp) {
    // The keys must not be empty, as the first one is read before any check.
    size_t position = 0;
    uint32_t found = 0;
    for (auto _ : state) {
        // Keys and results lie below 2^31, so the added bit is 0 and the key stays as it is. The
        // processor still has to wait for the last result before it knows the next address.
        found = lookUp(keys[position] + (found & 0x80000000));
        if (++position == keys.size()) position = 0;
    }
    benchmark::DoNotOptimize(found);
}

void plainArray(benchmark::State& state) {
    // 4 + 15 * 4 = 64 bytes, the size of a usual cache line, so that two keys do not share one
    // element's line.
    struct Line {
        uint32_t value;
        uint32_t rest[15];
    };
    const auto keys = shuffledNumbers(state.range(0));
    const std::vector<Line> lines(keys.size());
    measure(state, keys, [&](uint32_t key) { return lines[key].value; });
}

void hashTable(benchmark::State& state, int64_t bucketCount) {
    Pool pool;
    TZC_HASH_TABLE* table = tzcHTBL_Create(&pool.pmp.mm, tzcHTBL_HashIdentity, nullptr,
                                           static_cast<int32_t>(bucketCount));
    const tzc::HashTableView<uint32_t, uint32_t> view(table);
    const auto keys = shuffledNumbers(state.range(0));
    // The value is the key itself and so keeps the top bit clear, as measure needs.
    for (uint32_t key : keys) (void)view.set(key, key);
    measure(state, keys, [&](uint32_t key) { return view.get(key); });
}

void hashTableSizedForItsContents(benchmark::State& state) {
    hashTable(state, state.range(0));
}

// The chains grow with the contents: 10000 keys make about 10 for each bucket, 100000 about 98.
void hashTableOf1024Buckets(benchmark::State& state) {
    hashTable(state, 1024);
}

struct Entry {
    uint32_t value;
    uint32_t rest[9];
};

// Hash and comparison both use the value alone, so entries that compare equal also hash alike.
uint32_t hashEntry(const void* key) {
    return static_cast<const Entry*>(key)->value;
}
uint32_t sameEntry(const void* a, const void* b) {
    return static_cast<const Entry*>(a)->value == static_cast<const Entry*>(b)->value;
}

template <class LookUp>
void blockTable(benchmark::State& state, LookUp lookUp) {
    Pool pool;
    const auto keys = shuffledNumbers(state.range(0));
    const tzc::BlockTableView<Entry> view(
        tzcBT_Create(&pool.pmp.mm, TZC_BT_HASH_INDEX | TZC_BT_HASH_ADDED, sizeof(Entry), 32768, 10,
                     nullptr, hashEntry, sameEntry, static_cast<int32_t>(keys.size())));
    // Added in rising order, not shuffled, so that entry i holds i and the same keys serve as ids
    // and as contents.
    for (uint32_t i = 0; i < keys.size(); ++i) view.add({.value = i});
    measure(state, keys, [&](uint32_t key) { return lookUp(view, key); });
}

void blockTableById(benchmark::State& state) {
    blockTable(state, [](auto& view, uint32_t id) { return view[id].value; });
}

void blockTableByContents(benchmark::State& state) {
    blockTable(state, [](auto& view, uint32_t value) { return view.search({.value = value}); });
}

#define SIZES Arg(100)->Arg(10000)->Arg(1000000)
BENCHMARK(plainArray)->SIZES;
BENCHMARK(blockTableById)->SIZES;
BENCHMARK(hashTableSizedForItsContents)->SIZES;
BENCHMARK(blockTableByContents)->SIZES;
BENCHMARK(hashTableOf1024Buckets)->Arg(100)->Arg(10000)->Arg(100000);

}  // namespace
