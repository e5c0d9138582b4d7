// Links of a vertex and a fragment stage, from the high level to the states. Applications have many
// small programs, so what a link costs whatever its size counts as much as the rest.
#include <benchmark/benchmark.h>

#include <chrono>

#include "driver/pipeline.h"
#include "link/random_program.h"
#include "link/request.h"
#include "link/stage_text.h"
#include "tzc/tzc.h"

namespace {

using Clock = std::chrono::steady_clock;

// Books the time since the last call on a counter.
class Stopwatch final : tzc::PassWatcher {
  public:
    Stopwatch() { tzc::passWatcher = this; }
    ~Stopwatch() { tzc::passWatcher = nullptr; }

    void book(double& microseconds) {
        const Clock::time_point now = Clock::now();
        microseconds += std::chrono::duration<double, std::micro>(now - last_).count();
        last_ = now;
    }

    double building = 0, linker = 0, passes = 0, analyses = 0, states = 0, freeing = 0;

  private:
    void before(const tzc::Pass&, TZC_SHADER_PASS_MANAGER*) override { book(linker); }
    void buildsAnalyses(bool isDone) override { book(isDone ? analyses : passes); }
    void after(const tzc::Pass&, TZC_SHADER_PASS_MANAGER*, TZC_ERR) override { book(passes); }

    Clock::time_point last_ = Clock::now();
};

// The first pair whose stages have so many instructions on average: the generator writes more than
// it is asked for. Of length 0 the least that draws something.
std::vector<std::string> pairOfLength(uint32_t length, uint32_t seed) {
    if (!length) return {vertexText(), fragmentText()};
    for (uint32_t asked = 1;; ++asked) {
        const std::vector<std::string> pair = randomPairText(seed, {.instCount = asked});
        uint32_t count = 0;
        for (const std::string& text : pair)
            count += NUR_Shader_GetTotalInstCount(readShader(text).get());
        if (count >= 2 * length) return pair;
    }
}

// The shaders are built from their text, through the calls that a front end makes.
void linkPair(benchmark::State& state) {
    const TZC_HW_CONFIG chip = useChip("full");
    std::vector<std::vector<std::string>> pairs;
    for (uint32_t seed = 0; seed < 16; ++seed) pairs.push_back(pairOfLength(state.range(0), seed));

    double instCount = 0;
    size_t next = 0;
    Stopwatch watch;
    for (auto _ : state) {
        {
            LinkRequest request(chip, pairs[next++ % pairs.size()]);
            TZC_HW_LINK_REQUEST stages = {&request.context, {}};
            for (const int stage : {TZC_PEP_STAGE_VERTEX, TZC_PEP_STAGE_FRAGMENT}) {
                instCount += NUR_Shader_GetTotalInstCount(request.param.shaders[stage]) / 2.0;
                stages.stages[stage] = &request.pep.stages[stage];
            }
            watch.book(watch.building);
            ztSTATUS status = tzcLinkProgram(&request.param, &request.pep, nullptr);
            watch.book(watch.linker);
            if (!status) status = tzcProgramHwShaderStages(&stages, &request.states, 0);
            watch.book(watch.states);
            if (status) return state.SkipWithError("the link fails");
        }
        watch.book(watch.freeing);
    }
    for (const auto& [name, total] : {std::pair{"instructions a stage", instCount},
                                      {"µs building", watch.building},
                                      {"µs outside passes", watch.linker},
                                      {"µs passes", watch.passes},
                                      {"µs analyses", watch.analyses},
                                      {"µs states", watch.states},
                                      {"µs freeing", watch.freeing}}) {
        state.counters[name] = {total, benchmark::Counter::kAvgIterations};
    }
}
BENCHMARK(linkPair)->Arg(0)->Arg(50)->Arg(200)->ArgName("length")->Unit(benchmark::kMillisecond);

}  // namespace
