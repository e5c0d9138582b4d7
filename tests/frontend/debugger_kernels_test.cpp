// Where a debugger finds the variables of kernels.
#include <set>

#include "bed/legacy/kernel.h"
#include "bed/option_word.h"
#include "bed/watch.h"
#include "frontend/debugger_places.h"
#include "opencl.h"
#include "project.h"

namespace {

// Compiles OpenCL kernels with location debug info and checks, by line of the source, where their
// variables are said to be. Most tests run the kernel with a hook in currentWatch.machine, which
// turns the pc into a place, reads the word there and gathers it in a set; after the run the set
// must hold exactly the values that the source gives the variable. One test runs nothing and walks
// over the instructions instead. Sets drop repeats and order, so it doesn't matter how often or
// when a value was seen.
TEST(Debugger, KnowsTheLinesAndVariablesOfAKernel) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    const std::string text = R"(kernel void sums(global float* data, int n) {
            float sum = 0;
            for (int i = 0; i < n; ++i)
                sum += data[i];
            for (int i = 10; i < n + 10; ++i)
                data[i - 10] = sum * i;
        })";
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(text)).get(), "sums");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(kernel.shader());
    ASSERT_TRUE(info);

    std::map<uint32_t, std::set<float>> sums;  // by line
    std::map<uint32_t, std::set<uint32_t>> counters;
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
        const auto find = [&](const char* name) -> std::optional<uint32_t> {
            // The result of the call is ignored: if it writes nothing, regFirst stays at this
            // value and the variable counts as not found.
            TZC_DI_VARIABLE_LOCATION place = {.regFirst = TZC_DI_NONE};
            uint32_t count = 0;
            (void)tzcDIGetVaribleLocByNameAndPC(info, pc, name, &place, &count);
            if (place.regFirst == TZC_DI_NONE) return std::nullopt;
            return wordsAt(place, thread, group).at(std::countr_zero(place.channelMask));
        };
        // Stops without a line are gathered under 0, which no expectation looks at, since lines
        // count from 1.
        uint32_t line = 0;
        (void)tzcDIGetSrcLineByPC(info, pc, &line);
        // Registers hold plain words, so the bits have to be read as a float again.
        if (const auto sum = find("sum")) sums[line].insert(std::bit_cast<float>(*sum));
        if (const auto counter = find("i")) counters[line].insert(*counter);
    };
    std::vector<KernelArgument> arguments = {std::vector{1.0f, 10.0f, 100.0f}, std::vector{3}};
    kernel.run(arguments);
    currentWatch = {};
    EXPECT_THAT(sums[3], testing::ElementsAre(0, 1, 11, 111));
    EXPECT_THAT(counters[3], testing::ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(counters[5], testing::ElementsAre(10, 11, 12, 13));
}

// All that there is of that line is a jump past the other block.
TEST(Debugger, FindsVariablesWhereABlockOfAKernelEnds) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    const std::string text = R"(kernel void run(global int* data, int n) {
            int a = data[0] * n;
            if (a > 5) {
                data[1] = a;
            }
            else {
                data[2] = n;
            }
            data[3] = a;
        })";
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(text)).get(), "run");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(kernel.shader());
    uint32_t count = 0;
    for (uint32_t pc = 0; pc < info->lineCount; ++pc) {
        uint32_t line = 0;
        if (!tzcDIGetSrcLineByPC(info, pc, &line) || line != 5) continue;
        ++count;
        EXPECT_TRUE(isFound(placesOf(info, pc, "a"))) << pc;
    }
    EXPECT_GT(count, 0u);
}

// Both lines call the same function of the library for their difference.
TEST(Debugger, TellsTheResultsOfCallsApart) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    frontend::legacy::installCompilers();
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    const std::string text = R"(kernel void run(global long* data, long n) {
            long a = data[0] - n;
            if (data[1] == 7)
                n = a - data[1];
            data[2] = n;
        })";
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(text)).get(), "run");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(kernel.shader());
    std::set<uint32_t> values;
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
        const auto places = placesOf(info, pc, "a");
        // Only the lowest word of the 64-bit value is read, which is enough for a number as small
        // as 800.
        if (isFound(places))
            values.insert(wordsAt(places[0], thread, group)
                              .at(std::countr_zero(uint32_t{places[0].channelMask})));
    };
    // The second element is 7 so that the branch is taken and both subtractions run. The first
    // gives 1000 - 200 = 800, which is a; the second gives 800 - 7 = 793, which is n and must not
    // turn up as a.
    std::vector<KernelArgument> arguments = {std::vector<int64_t>{1000, 7, 0},
                                             std::vector<int64_t>{200}};
    kernel.run(arguments);
    currentWatch = {};
    EXPECT_THAT(values, testing::ElementsAre(800));
}

// Nobody reads the second one, which only rounds in another way.
TEST(Debugger, TellsRoundedValuesApart) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    const std::string text = R"(kernel void run(global int* data, float x) {
            int a = convert_int_rte(x);
            int b = convert_int_rtn(x);
            data[0] = a * data[1];
            data[2] = a;
        })";
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(text)).get(), "run");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(kernel.shader());
    std::map<std::string, std::set<uint32_t>> values;
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
        for (const char* name : {"a", "b"})
            if (const auto places = placesOf(info, pc, name); isFound(places))
                values[name].insert(wordsAt(places[0], thread, group)
                                        .at(std::countr_zero(uint32_t{places[0].channelMask})));
    };
    // 2.75 tells the two roundings apart: to the nearest gives 3, downwards gives 2. With 2.5 both
    // would give 2, as a tie goes to the even number.
    std::vector<KernelArgument> arguments = {std::vector<int32_t>{0, 5, 0}, std::vector{2.75f}};
    kernel.run(arguments);
    currentWatch = {};
    EXPECT_THAT(values["a"], testing::ElementsAre(3));
    EXPECT_THAT(values["b"], testing::ElementsAre(2));
}

// From each line on, the variables that it and later ones read.
TEST(Debugger, FindsTheVariablesOfTheKernelExample) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    Kernel kernel(
        frontend::translateOpenCl(frontend::compileOpenCl(projectText("examples/reduce.cl"))).get(),
        "reduce");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(kernel.shader());
    constexpr uint32_t kItems = 4;
    // The keys are lines of the example and the names are what must be found at every stop there,
    // so an edit that moves its lines has to be followed here and in the first and last line
    // below.
    const std::map<uint32_t, std::vector<const char*>> live = {{4, {"numbers", "sums", "own"}},
                                                               {6, {"sums", "part", "own", "step"}},
                                                               {7, {"sums", "part", "own", "step"}},
                                                               {9, {"sums", "part", "own"}}};
    std::map<uint32_t, uint32_t> stops;  // by line
    std::map<std::string, std::set<uint32_t>> values;
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
        uint32_t line = 0;
        if (!tzcDIGetSrcLineByPC(info, pc, &line)) return;
        // Counted before lines without an entry are left out, because the first and last line are
        // checked too.
        ++stops[line];
        if (!live.contains(line)) return;
        for (const char* name : live.at(line)) {
            const auto places = placesOf(info, pc, name);
            ASSERT_TRUE(isFound(places)) << name << " at " << pc << " in line " << line;
            const uint32_t channel = std::countr_zero(uint32_t{places[0].channelMask});
            // A variable may lie in a uniform register, which wordsAt does not read.
            values[name].insert(places[0].isConstant
                                    ? thread.uniforms.at(places[0].regFirst)[channel]
                                    : wordsAt(places[0], thread, group).at(channel));
        }
    };
    // The four numbers add up to 1111, the sum expected after the run. The last argument has one
    // float for each item.
    std::vector<KernelArgument> arguments = {std::vector{1.0f, 10.0f, 100.0f, 1000.0f},
                                             std::vector{0.0f}, std::vector<float>(kItems)};
    kernel.run(arguments, {{kItems, 1, 1}, {kItems, 1, 1}});
    currentWatch = {};
    EXPECT_EQ(arguments[1].as<float>(), std::vector{1111.0f});
    for (const auto& [line, names] : live) EXPECT_GT(stops[line], 0u) << line;
    EXPECT_EQ(stops.begin()->first, 2u);
    EXPECT_EQ(stops.rbegin()->first, 9u);
    // One value for each of the four items.
    EXPECT_THAT(values["own"], testing::ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(values["step"], testing::ElementsAre(1, 2));
    // The pointers must be the same at all stops and for all items; a second value would mean that
    // a place held something else.
    for (const char* pointer : {"numbers", "sums", "part"})
        EXPECT_THAT(values[pointer], testing::SizeIs(1)) << pointer;
}

}  // namespace
