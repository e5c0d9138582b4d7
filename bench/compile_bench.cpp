// Whole compiles of random shaders with branches, loops and calls, from the middle and from the
// high level. What an instruction costs should hardly depend on the length. A second benchmark
// tells what each pass costs and gains, and a third what the optimiser does for the code.
#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdio>
#include <map>

#include "bed/nur/passes.h"
#include "bed/nur/random/shader.h"
#include "heap.h"
#include "tzc/driver_options.h"
#include "tzc/tzc.h"

namespace {

using Clock = std::chrono::steady_clock;

// Three benchmarks share compile(), which works on a copy, so one source shader serves many
// rounds. While a Profile lives, it is the global pass watcher and splits the time of each pass
// between the pass and its analyses. wholeCompile takes its times without a Profile and only then
// compiles once more with one, for the memory; passes keeps one throughout and prints a table;
// optimiser compares option texts over many seeds.
const std::vector<int64_t> kLengths = {50, 500, 4000, 16000};
// Two literals that the language joins: the space at the end of the first keeps the options on
// both sides apart.
constexpr char kOptimiserOff[] =
    "-IL:off -SIMP:off -SCPP:off -LOOP:off -CFO0:off -CFO1:off -CPF:off -CPP0:off -CPP1:off "
    "-PAOPT:off -SCL:off -PH:off -LCSE:off -DCE0:off -DCE1:off -VEC:off";

double secondsSince(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

ShaderPtr shaderOfLength(int64_t length, int64_t level, uint32_t seed = 1) {
    return makeRandomShader(
        seed, {.instCount = static_cast<uint32_t>(length), .level = static_cast<uint32_t>(level)});
}

struct Compiled {
    ztSTATUS status;
    double seconds;
    uint32_t instCount;
    uint32_t registers;
};

// A copy of the shader; making that is not counted.
Compiled compile(const NUR_Shader* source) {
    // Made at the first call and shared by later ones, so its cost falls into no measured time.
    static TZC_HW_CONFIG chip = useChip("full");
    TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip};
    TZC_COMPILE_PARAM request = {.clientApi = source->clientApi,
                                 .systemContext = &context,
                                 .compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
                                 .driverOptionFlags = TZC_DRIVER_INLINE};
    TZC_SHADER_EXECUTABLE_PROFILE sep;
    // If the copy fails, its status stays in the result and the compile below is skipped.
    Compiled result = {tzcCopyShader(&request.shader, source)};
    const Clock::time_point start = Clock::now();
    (void)tzcInitializeSEP(&sep);
    if (!result.status) result.status = tzcCompileShader(&request, &sep);
    // Taken before the clean-up, which is therefore not counted.
    result.seconds = secondsSince(start);
    // This and the register count must be read before the two calls below release their owners.
    result.instCount = sep.instCount;
    result.registers = request.shader->hwRegCount;
    (void)tzcFinalizeSEP(&sep);
    (void)tzcDestroyShader(request.shader);
    return result;
}

// The callbacks come as before, then buildsAnalyses with false and true around a build, then
// after. Each charges the time since start_ to one side and restarts the clock. With a build from
// 2 to 5 ms in a pass of 9 ms, the analyses get 3 ms and the pass itself 2 + 4 = 6 ms.
class Profile final : tzc::PassWatcher {
  public:
    Profile() { tzc::passWatcher = this; }
    ~Profile() { tzc::passWatcher = nullptr; }

    struct Row {
        double seconds = 0;
        double analysesSeconds = 0;
        int64_t addedInsts = 0;
    };
    // Runs of a pass under the same name add up in one row. A map does not move its entries, so
    // row_ stays valid when others are added.
    std::map<std::string, Row> passes;
    size_t peakBytes = 0;

  private:
    void before(const tzc::Pass& pass, TZC_SHADER_PASS_MANAGER* pm) override {
        row_ = &passes[pass.name];
        // Subtracted here and added in after(): 500 instructions before and 460 after leave -40.
        row_->addedInsts -= NUR_Shader_GetTotalInstCount(pm->analyses.shader);
        start_ = Clock::now();
    }
    void buildsAnalyses(bool isDone) override {
        (isDone ? row_->analysesSeconds : row_->seconds) += secondsSince(start_);
        if (isDone) peakBytes = std::max(peakBytes, bytesInUse());
        // Restarted after the memory reading, so that the reading is charged to nobody.
        start_ = Clock::now();
    }
    void after(const tzc::Pass&, TZC_SHADER_PASS_MANAGER* pm, TZC_ERR) override {
        row_->seconds += secondsSince(start_);
        row_->addedInsts += NUR_Shader_GetTotalInstCount(pm->analyses.shader);
        peakBytes = std::max(peakBytes, bytesInUse());
    }

    Row* row_ = nullptr;
    Clock::time_point start_;
};

void wholeCompile(benchmark::State& state) {
    const ShaderPtr shader = shaderOfLength(state.range(0), state.range(1));
    const uint32_t instCount = NUR_Shader_GetTotalInstCount(shader.get());
    double seconds = 0;
    for (auto _ : state) {
        const Compiled compiled = compile(shader.get());
        if (compiled.status) return state.SkipWithError("the compile fails");
        // The registration asks for manual time, so this excludes the copy and the clean-up.
        state.SetIterationTime(compiled.seconds);
        seconds += compiled.seconds;
    }
    const double cost = seconds * 1e6 / static_cast<double>(state.iterations()) / instCount;
    state.counters["µs an instruction"] = cost;
    // Kept between calls. Length 50 runs before 500, finds 0 for its level and gets no ratio.
    static std::map<int64_t, double> costOf500;  // by level
    if (state.range(0) == 500) costOf500[state.range(1)] = cost;
    if (const double base = costOf500[state.range(1)])
        state.counters["times that of 500"] = cost / base;

    // Between passes, and when a pass has got its analyses.
    tzc::releaseSpareChunks();
    const size_t before = bytesInUse();
    Profile profile;
    compile(shader.get());
    state.counters["bytes an instruction"] =
        static_cast<double>(profile.peakBytes - before) / instCount;
}
BENCHMARK(wholeCompile)
    ->ArgsProduct({kLengths, {4, 1}})
    ->ArgNames({"length", "level"})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void passes(benchmark::State& state) {
    const ShaderPtr shader = shaderOfLength(state.range(0), 1);
    // Short shaders are compiled more often, to have enough to measure: 160 times for length 50,
    // twice for 4000, once for 16000.
    const int rounds = static_cast<int>(std::max<int64_t>(8000 / state.range(0), 1));
    Profile profile;
    for (auto _ : state) {
        for (int i = 0; i < rounds; ++i) compile(shader.get());
    }
    double total = 0;
    double analyses = 0;
    // A multimap, as two passes may cost the same; the dearest comes first.
    std::multimap<double, std::string, std::greater<>> byCost;
    for (const auto& [name, row] : profile.passes) {
        total += row.seconds + row.analysesSeconds;
        analyses += row.analysesSeconds;
        byCost.emplace(row.seconds + row.analysesSeconds, name);
    }
    std::printf("%-20s %6s %9s %13s\n", "pass", "itself", "analyses", "instructions");
    for (const auto& [seconds, name] : byCost) {
        const Profile::Row& row = profile.passes[name];
        // Leaves out passes below half a percent of the total, unless they change the number of
        // instructions.
        if (seconds < total / 200 && !row.addedInsts) continue;
        // Shares need no division by the rounds, but the sum of added instructions does.
        std::printf("%-20s %5.1f%% %8.1f%% %+13ld\n", name.c_str(), 100 * row.seconds / total,
                    100 * row.analysesSeconds / total, row.addedInsts / rounds);
    }
    state.counters["share of the analyses"] = analyses / total;
}
// One iteration only, since the table divides by the rounds of a single one.
BENCHMARK(passes)
    ->ArgsProduct({kLengths})
    ->ArgName("length")
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

// The mean of some shaders of 200 instructions.
void optimiser(benchmark::State& state) {
    constexpr uint32_t kShaders = 40;
    constexpr std::pair<const char*, const char*> kSettings[] = {
        {"off", kOptimiserOff}, {"on, copying no code", "-IL:off -LOOP:opts:2"}, {"on", ""}};
    const auto [label, text] = kSettings[state.range(0)];
    // A named object, so that it lives until the last compile below is done.
    const PassOptionText options(text);
    state.SetLabel(label);
    for (auto _ : state) {
        for (uint32_t seed = 0; seed < kShaders; ++seed) {
            const Compiled compiled = compile(shaderOfLength(200, 1, seed).get());
            if (compiled.status) return state.SkipWithError("the compile fails");
            // Each seed adds a fortieth, which makes the sum a mean. That holds for one iteration,
            // as registered below; a second would double it.
            state.counters["instructions"] += static_cast<double>(compiled.instCount) / kShaders;
            state.counters["registers"] += static_cast<double>(compiled.registers) / kShaders;
            state.counters["ms a compile"] += compiled.seconds * 1e3 / kShaders;
        }
    }
}
BENCHMARK(optimiser)->DenseRange(0, 2)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
