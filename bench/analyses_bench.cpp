// All analyses that a pass can ask for, on random shaders of three lengths with a branch in 8 and
// in 40 instructions. What an instruction costs should hardly depend on the length.
#include <benchmark/benchmark.h>

#include <ctime>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "analysis/call_graph.h"
#include "analysis/liveness.h"
#include "analysis/reachability.h"
#include "bed/nur/random/shader.h"
#include "heap.h"
#include "support/chunk_store.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/api.h"

namespace {

// Takes a pool, a call graph, definitions, chains, webs and liveness through one build order,
// since each step fills a structure that later ones read, and then releases them. The shader is
// made once for each pair of arguments, while each iteration starts from empty structures. The
// steps share one error and one table of times, which turn into counters after the loop.
const std::vector<int64_t> kLengths = {500, 4000, 16000};

// One step after the other, each with its own time, in nanoseconds for an instruction.
void analyses(benchmark::State& state) {
    const ShaderPtr shader =
        makeRandomShader(1, {.instCount = static_cast<uint32_t>(state.range(0)),
                             .instsPerBranch = static_cast<uint32_t>(state.range(1)),
                             .level = 5});
    const uint32_t instCount = NUR_Shader_RenumberInstIds(shader.get());
    // Comes before the first reading, so that chunks given back here cannot make the later
    // difference too small.
    tzc::releaseSpareChunks();
    const size_t bytesBefore = bytesInUse();
    size_t bytes = 0;
    // Sums over the iterations. The map sorts by name, so the digit in front of a step's name
    // keeps the counters in the order of the steps.
    std::map<std::string, std::clock_t> times;
    for (auto _ : state) {
        std::optional<tzc::ChunkStore> chunks(std::in_place);  // as every compile has
        TZC_PMP pool{};
        TZC_BMS memory{};
        TZC_CALL_GRAPH callGraph{};
        TZC_DU_INFO du{};
        TZC_LV_INFO lv{};
        TZC_ERR err = TZC_OK;
        // The first error sticks: after it run is no longer called, and the step adds next to
        // nothing to its time.
        const auto step = [&](const char* name, auto run) {
            const std::clock_t start = std::clock();
            if (!err) err = run();
            times[name] += std::clock() - start;
        };
        step("1 graphs", [&] {
            TZC_TRY(tzcPMP_Intialize(&pool, nullptr, 1024, 8, TZC_PMP_POOLED));
            TZC_TRY(tzcBMS_Initialize(&memory, &pool));
            TZC_TRY(tzcNUR_BuildCallGraph(&memory.mm, shader.get(), &callGraph));
            return tzcNUR_BuildCFG(&memory.mm, shader.get());
        });
        step("2 definitions", [&] { return tzcNUR_BuildDefUsage(&callGraph, &du, 0, 0); });
        step("3 chains", [&] { return tzcNUR_BuildDefUsageChains(&callGraph, &du, 0); });
        step("4 webs", [&] { return tzcNUR_BuildWebs(&callGraph, &du, 0); });
        step("5 liveness", [&] { return tzcNUR_BuildLiveness(&callGraph, &lv, &du); });
        // Read while the analyses still exist, so before the release. Each iteration overwrites it
        // and the last one counts.
        bytes = bytesInUse() - bytesBefore;
        step("6 release", [&] {
            (void)tzcNUR_DestroyLiveness(&lv);
            (void)tzcNUR_DestroyDefUsage(&du);
            (void)tzcNUR_DestroyCallGraph(&callGraph);
            (void)tzcPMP_Finalize(&pool);
            chunks.reset();
            return TZC_OK;
        });
        if (err) state.SkipWithError("the analyses fail");
    }
    state.counters["bytes"] = static_cast<double>(bytes) / instCount;
    const double total = static_cast<double>(state.iterations()) * instCount;
    double cost = 0;
    for (const auto& [name, time] : times) {
        // Ticks become nanoseconds: with a million ticks a second, 8000 ticks for 2 iterations of
        // 4000 instructions make 1000 ns for each.
        const double stepCost = static_cast<double>(time) * (1e9 / CLOCKS_PER_SEC) / total;
        state.counters[name] = stepCost;
        cost += stepCost;
    }
    // Static, because each pair of arguments is a new call. Length 500 comes first for its branch
    // density; if a filter leaves it out, the lookup gives 0 and the counter is not set.
    static std::map<int64_t, double> costOfShortest;  // by instructions a branch
    if (state.range(0) == kLengths.front()) costOfShortest[state.range(1)] = cost;
    if (const double shortest = costOfShortest[state.range(1)]) {
        state.counters["times the cost of the shortest"] = cost / shortest;
    }
    state.SetItemsProcessed(state.iterations() * instCount);
}
BENCHMARK(analyses)->ArgsProduct({kLengths, {8, 40}});

}  // namespace
