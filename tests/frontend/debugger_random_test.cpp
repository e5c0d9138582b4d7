// Where a debugger finds the variables of random shaders.
#include "bed/option_word.h"
#include "bed/program/debugger.h"
#include "bed/seeds.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"
#include "frontend/random_fragment.h"
#include "frontend/random_glsl.h"

namespace {

// Also without optimising, with functions inlined, and through the other door.
TEST(RandomDebugger, ShowsTheValuesOfTheSource) {
    struct {
        const char* options;
        uint64_t driverOptions;
        DebuggerViews views;
    } cases[] = {{"", 0}, {kUnoptimised, 0}, {"", TZC_DRIVER_INLINE}};
    // So that most indices come to all elements.
    constexpr uint32_t kRuns = 12;
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    DebuggerViews legacyViews;
    for (const uint32_t seed : seeds(6)) {
        std::string text;
        for (const std::string& piece : GlslWriter(seed, true).pieces()) text += piece;
        const frontend::Shader shader = translated(frontend::Stage::Compute, text);
        const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}, .seed = seed};
        for (auto& [options, driverOptions, views] : cases) {
            const CompileSetup setup = {.chip = useChip("full"),
                                        .options = options,
                                        .input = input,
                                        .runs = kRuns,
                                        .driverOptions = driverOptions};
            ASSERT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "")
                << "seed " << seed << options << text;
        }

        const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
        LegacyProgram program;
        addGlsl(program, {{frontend::Stage::Compute, text}});
        const ztSTATUS status = program.link(flags);
        if (status == ztSTATUS_TOO_MANY_INSTRUCTIONS) continue;
        ASSERT_EQ(status, ztSTATUS_OK) << "seed " << seed << text;
        ASSERT_EQ(debuggerErrs(shader.nur.get(), program, input, kRuns, &legacyViews), "")
            << "legacy, seed " << seed << text;
    }
    if (!areSeedsUsual()) return;
    for (const auto& [options, driverOptions, views] : cases) {
        EXPECT_GT(views.found, 0u);
        EXPECT_EQ(views.missed, 0u) << options << driverOptions;
    }
    EXPECT_GT(legacyViews.found, 0u);
    EXPECT_EQ(legacyViews.missed, 0u);
}

TEST(RandomDebugger, ShowsTheValuesOfFragmentShaders) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    DebuggerViews views, luckyViews;
    std::vector<uint32_t> all = seeds(4);
    // There, an argument that nobody reads any more would keep what the call before has given it.
    constexpr uint32_t kWithoutChances = 108;
    if (areSeedsUsual()) all.push_back(kWithoutChances);
    for (const uint32_t seed : all) {
        const bool hasChances = seed != kWithoutChances;
        DebuggerViews& seen = hasChances ? views : luckyViews;
        const std::string text = FragmentWriter(seed, hasChances).text();
        const frontend::Shader shader = translated(frontend::Stage::Fragment, text);
        for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}})
            ASSERT_EQ(debuggerErrs(shader.nur.get(),
                                   {.chip = useChip("full"),
                                    .input = {.seed = seed},
                                    .runs = 12,
                                    .driverOptions = driverOptions},
                                   &seen),
                      "")
                << "seed " << seed << text;

        // Behind a vertex shader, whose output is not interpolated, as that would round.
        std::string last = "#version 450\n" + text;
        last.insert(last.rfind("in ", last.find("vec4 place;")), "flat ");
        const frontend::Program program(frontend::compileGlsl(
            std::vector<frontend::Source>{{frontend::Stage::Vertex, R"(#version 450
                in vec4 first;
                in ivec4 second;
                flat out vec4 place;
                flat out ivec4 given;
                void main() {
                    place = first;
                    given = second;
                    gl_Position = vec4(1);
                })"},
                                          {frontend::Stage::Fragment, last}}));
        std::vector<NUR_Shader*> shaders;
        for (const frontend::Shader& each : program.shaders()) shaders.push_back(each.nur.get());
        const LinkedProgram linked(shaders,
                                   {.chip = useChip("full"), .input = {.seed = seed}, .runs = 12});
        ASSERT_EQ(linked.complaint, "") << "seed " << seed;
        ASSERT_EQ(debuggerErrs(linked, Hardware::kFragment, &seen), "")
            << "linked, seed " << seed << last;
    }
    if (!areSeedsUsual()) return;
    EXPECT_GT(views.found, 0u);
    EXPECT_EQ(views.missed, 0u);
}

}  // namespace
