// All analyses that a pass can ask for, on shaders of three lengths with one branch in 40
// instructions. What an instruction costs should hardly depend on the length.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <ctime>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "analysis/call_graph.h"
#include "analysis/liveness.h"
#include "analysis/reachability.h"
#include "bed/shader_text.h"
#include "support/memory.h"

namespace {

// Freed pages stay in the process, as in a driver that compiles one shader after the other.
[[maybe_unused]] const int keepPages =
    mallopt(M_TRIM_THRESHOLD, 1 << 30) + mallopt(M_MMAP_THRESHOLD, 1 << 25);

// How registers are used: each written once, as by a front end that makes a temporary for every
// result, or a few of them written all the time.
enum Shape {
    kTemporaries,
    kVariables
};

const std::vector<int64_t> kLengths = {500, 4000, 16000};

std::string shaderOfLength(int instCount, int shape) {
    std::mt19937 random(1);
    const auto below = [&](int end) { return static_cast<int>(random() % end); };
    const int registerCount = shape == kTemporaries ? instCount : 16;
    const auto value = [&](int i) {
        const int newest = shape == kTemporaries ? std::max(i, 1) : registerCount;
        return "r" + std::to_string(newest - 1 - below(std::min(newest, 16)));
    };
    const char* const kChannels[] = {"", ".x", ".xy", ".xyz"};

    std::string text = "VK:fragment\nlevel 2\nvec4 in layout(location=0) u;\n";
    for (int i = 0; i < registerCount; ++i) text += "vec4 global r" + std::to_string(i) + ";\n";
    text += "function @main(void)() {\n";
    int label = 0;
    for (int i = 0; i < instCount; ++i) {
        if (i % 40 == 20) {
            // Most branches lead over the next stretch of code, every fourth back over the last
            // one.
            const int target = label % 4 == 3 ? label - 1 : label + 1;
            text += "LABEL L" + std::to_string(label++) + ":\n";
            text += "JMPC.gt L" + std::to_string(target) + ", " + value(i) + ".x, 0.0\n";
            continue;
        }
        const std::string dest = shape == kTemporaries ? "r" + std::to_string(i) : value(i);
        text += "MAD " + dest + kChannels[below(4)] + ", " + value(i) + ", " +
                (below(8) ? value(i) : "u") + ", 1.0\n";
    }
    return text + "LABEL L" + std::to_string(label) + ":\nRET\n}\n";
}

// One step after the other, each with its own time, in nanoseconds for an instruction.
void analyses(benchmark::State& state) {
    const auto instCount = static_cast<int>(state.range(0));
    const ShaderPtr shader =
        readShader(shaderOfLength(instCount, static_cast<int>(state.range(1))));
    TZC_PMP pool{};
    TZC_BMS memory{};
    tzcPMP_Intialize(&pool, nullptr, 1 << 16, 8, TZC_PMP_POOLED);
    tzcBMS_Initialize(&memory, &pool);
    std::map<std::string, std::clock_t> times;
    for (auto _ : state) {
        TZC_CALL_GRAPH callGraph{};
        TZC_DU_INFO du{};
        TZC_LV_INFO lv{};
        TZC_ERR err = TZC_OK;
        const auto step = [&](const char* name, auto run) {
            const std::clock_t start = std::clock();
            if (!err) err = run();
            times[name] += std::clock() - start;
        };
        step("1 graphs", [&] {
            const TZC_ERR graphErr = tzcNUR_BuildCallGraph(&memory.mm, shader.get(), &callGraph);
            return graphErr ? graphErr : tzcNUR_BuildCFG(&memory.mm, shader.get());
        });
        step("2 definitions", [&] { return tzcNUR_BuildDefUsage(&callGraph, &du, 0, 0); });
        step("3 chains", [&] { return tzcNUR_BuildDefUsageChains(&callGraph, &du, 0); });
        step("4 webs", [&] { return tzcNUR_BuildWebs(&callGraph, &du, 0); });
        step("5 liveness", [&] { return tzcNUR_BuildLiveness(&callGraph, &lv, &du); });
        step("6 release", [&] {
            tzcNUR_DestroyLiveness(&lv);
            tzcNUR_DestroyDefUsage(&du);
            return tzcNUR_DestroyCallGraph(&callGraph);
        });
        if (err) state.SkipWithError("the analyses fail");
    }
    tzcBMS_Finalize(&memory, 1);
    tzcPMP_Finalize(&pool);
    const double total = static_cast<double>(state.iterations()) * instCount;
    double cost = 0;
    for (const auto& [name, time] : times) {
        const double stepCost = static_cast<double>(time) * (1e9 / CLOCKS_PER_SEC) / total;
        state.counters[name] = stepCost;
        cost += stepCost;
    }
    static std::map<int64_t, double> costOfShortest;  // by shape
    if (instCount == kLengths.front()) costOfShortest[state.range(1)] = cost;
    if (const double shortest = costOfShortest[state.range(1)]) {
        state.counters["times the cost of the shortest"] = cost / shortest;
    }
    state.SetItemsProcessed(state.iterations() * instCount);
}
BENCHMARK(analyses)->ArgsProduct({kLengths, {kTemporaries, kVariables}});

}  // namespace
