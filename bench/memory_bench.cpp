// A pool against malloc and free on what a compile does most: many small blocks, released together.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <vector>

#include "support/memory.h"

namespace {

constexpr uint32_t kBlockSize = 64;
constexpr uint32_t kChunkSize = 8192;  // as a shader's own pool

// Each round makes and finalizes its own pool, and both are timed. No block is freed singly:
// finalizing the pool releases them together.
void poolBlocks(benchmark::State& state) {
    const auto count = static_cast<size_t>(state.range(0));
    std::vector<void*> blocks(count);
    for (auto _ : state) {
        TZC_PMP pool;
        (void)tzcPMP_Intialize(&pool, nullptr, kChunkSize, 8, TZC_PMP_POOLED);
        for (void*& block : blocks) block = tzcMM_Alloc(&pool.mm, kBlockSize);
        // Makes the array's address count as used, so that the compiler cannot drop the
        // allocations as dead.
        benchmark::DoNotOptimize(blocks.data());
        (void)tzcPMP_Finalize(&pool);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void mallocBlocks(benchmark::State& state) {
    const auto count = static_cast<size_t>(state.range(0));
    std::vector<void*> blocks(count);
    for (auto _ : state) {
        for (void*& block : blocks) block = std::malloc(kBlockSize);
        benchmark::DoNotOptimize(blocks.data());
        for (void* block : blocks) std::free(block);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// Pool and buddy system outlive the rounds, unlike the pool in poolBlocks, so later rounds can
// reuse what earlier ones freed.
void buddyBlocks(benchmark::State& state) {
    const auto count = static_cast<size_t>(state.range(0));
    std::vector<void*> blocks(count);
    TZC_PMP pool;
    TZC_BMS system;
    (void)tzcPMP_Intialize(&pool, nullptr, 1024, 8, TZC_PMP_POOLED);
    (void)tzcBMS_Initialize(&system, &pool);
    for (auto _ : state) {
        for (void*& block : blocks) block = tzcMM_Alloc(&system.mm, kBlockSize);
        benchmark::DoNotOptimize(blocks.data());
        for (void* block : blocks) tzcMM_Free(&system.mm, block);
    }
    // The system was initialized on top of the pool, so it has to go first.
    tzcBMS_Finalize(&system, 0);
    (void)tzcPMP_Finalize(&pool);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// A thousand blocks are 64000 bytes, nearly eight chunks of kChunkSize; twenty thousand are
// 1280000 bytes, over 156 chunks.
BENCHMARK(poolBlocks)->Arg(1000)->Arg(20000);
BENCHMARK(mallocBlocks)->Arg(1000)->Arg(20000);
BENCHMARK(buddyBlocks)->Arg(1000)->Arg(20000);

}  // namespace
