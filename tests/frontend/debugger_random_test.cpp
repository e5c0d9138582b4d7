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
        float share;  // of live values that it finds
        DebuggerViews views;
    } cases[] = {{"", 0, 0.9997f}, {kUnoptimised, 0, 0.9999f}, {"", TZC_DRIVER_INLINE, 0.9999f}};
    // So that most indices come to all elements.
    constexpr uint32_t kRuns = 12;
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    DebuggerViews legacyViews;
    for (const uint32_t seed : seeds(6)) {
        std::string text;
        for (const std::string& piece : GlslWriter(seed).pieces()) text += piece;
        const frontend::Shader shader = translated(frontend::Stage::Compute, text);
        const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}, .seed = seed};
        for (auto& [options, driverOptions, share, views] : cases) {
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
    for (const auto& [options, driverOptions, share, views] : cases) {
        EXPECT_GT(views.share(), share) << options << driverOptions;
    }
    EXPECT_GT(legacyViews.share(), 0.9999f);
}

TEST(RandomDebugger, ShowsTheValuesOfFragmentShaders) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    DebuggerViews views;
    std::vector<uint32_t> all = seeds(4);
    // There, an argument that nobody reads any more would keep what the call before has given it.
    if (areSeedsUsual()) all.push_back(108);
    for (const uint32_t seed : all) {
        const std::string text = FragmentWriter(seed).text();
        const frontend::Shader shader = translated(frontend::Stage::Fragment, text);
        for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}})
            ASSERT_EQ(debuggerErrs(shader.nur.get(),
                                   {.chip = useChip("full"),
                                    .input = {.seed = seed},
                                    .runs = 4,
                                    .driverOptions = driverOptions},
                                   &views),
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
        const LinkedProgram linked(shaders, {.chip = useChip("full"), .input = {.seed = seed}});
        ASSERT_EQ(linked.complaint, "") << "seed " << seed;
        ASSERT_EQ(debuggerErrs(linked, Hardware::kFragment, &views), "")
            << "linked, seed " << seed << last;
    }
    if (!areSeedsUsual()) return;
    EXPECT_GT(views.share(), 0.99f);
}

struct Frame {
    frontend::Stage stage;
    const char *layouts, *given, *passed;  // behind the names of its input and its output
    const char* main;
};
constexpr Frame kFrames[] = {
    {frontend::Stage::Vertex, "", "", "", "gl_Position = vec4(1);"},
    {frontend::Stage::TessControl, "layout(vertices = 3) out;", "[gl_InvocationID]",
     "[gl_InvocationID]", "gl_TessLevelOuter[0] = 1.0;"},
    {frontend::Stage::TessEvaluation, "layout(triangles) in;", "[1]", "",
     "gl_Position = vec4(gl_TessCoord, 1);"},
    {frontend::Stage::Geometry,
     "layout(triangles) in; layout(triangle_strip, max_vertices = 3) out;", "[1]", "",
     "EmitVertex(); PASSED = GIVEN; work();\n PASSED ^= NOISE;\n EmitVertex();"},
    {frontend::Stage::Fragment, "", "", "", ""}};

// A stage that computes as a random compute shader does, from its input and for its output. Threads
// would change a block in an order of their own, so it has a variable in place of that. What it
// passes on differs in each run, even if it computes the same: else the next stage would have the
// same number in several places by luck.
std::string randomStage(uint32_t seed, uint32_t stage) {
    const auto& [kind, layouts, given, passed, main] = kFrames[stage];
    const std::string input = "link" + std::to_string(stage);
    const std::string output = "link" + std::to_string(stage + 1);
    std::string text = "#version 450\n#define GIVEN " + input + given + "\n#define PASSED " +
                       output + passed + "\n#define NOISE noise[" + std::to_string(stage) + "]\n" +
                       layouts + "\n" + (stage ? "flat in " : "in ") + "ivec4 " + input +
                       (*given ? "[]" : "") + ";\n" +
                       (kind == frontend::Stage::Fragment ? "out " : "flat out ") + "ivec4 " +
                       output + (*passed ? "[]" : "") + ";\n";
    for (const std::string& piece : GlslWriter(seed).pieces()) text += piece;
    const auto replace = [&](const std::string& from, const std::string& to) {
        for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
            text.replace(at, from.size(), to);
    };
    replace("buffer Data { ivec4 data[4]; };", R"(ivec4 data[4];
        int addTo(inout int x, int y) { x += y; return x - y; })");
    replace("atomicAdd", "addTo");
    replace("void main()", "void work()");
    replace("ivec4 v = data[1]", "ivec4 v = GIVEN");
    replace("data[1] = v", "PASSED = v");
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i)
        replace("(-1" + std::to_string(i) + ")",
                (i % 2 ? "PASSED." : "GIVEN.") + std::string(1, "xyzw"[i]));
    return text + R"(layout(std140) uniform Noise { ivec4 noise[5]; };
    void main() {
        PASSED = GIVEN;
        data = ivec4[](GIVEN, GIVEN.wzyx * 3, GIVEN ^ 5, GIVEN + GIVEN.y);
        work();
        PASSED ^= NOISE;
        )" +
           main + " }";
}

TEST(RandomDebugger, ShowsTheValuesOfRandomStages) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    constexpr uint32_t kRuns = 1;
    std::vector<uint32_t> all = seeds(1);
    // There an instruction moves in front of an assignment to the component that an index chooses.
    if (areSeedsUsual()) all.push_back(100210);
    // An assignment is lost on a way that no jump leads to any more.
    if (areSeedsUsual()) all.push_back(992015);
    // The control stage reads its vertex several times, by a number that is in memory meanwhile.
    constexpr uint32_t kReadsAgain = 31009;
    if (areSeedsUsual()) all.push_back(kReadsAgain);
    DebuggerViews linkedViews, legacyViews;
    for (const uint32_t seed : all) {
        std::vector<frontend::Source> sources;
        std::string text;
        for (uint32_t stage = 0; stage < std::size(kFrames); ++stage) {
            sources.push_back({kFrames[stage].stage, randomStage(5 * seed + stage, stage)});
            text += sources.back().text + "\n";
        }
        SCOPED_TRACE(testing::Message() << "seed " << seed << "\n" << text);
        const frontend::Program program(frontend::compileGlsl(sources));
        StageShaders stages;
        std::ranges::transform(program.shaders(), stages.begin(),
                               [](const frontend::Shader& shader) { return shader.nur.get(); });
        const LinkedProgram linked(stages, {.chip = useChip("full"), .runs = kRuns});
        ASSERT_EQ(linked.complaint, "");
        for (uint32_t stage = 0; stage < stages.size(); ++stage)
            ASSERT_EQ(debuggerErrs(linked, stage, &linkedViews), "") << stage;

        const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
        LegacyProgram legacy;
        addGlsl(legacy, sources);
        const ztSTATUS status = legacy.link(flags);
        if (status == ztSTATUS_TOO_MANY_INSTRUCTIONS) continue;
        ASSERT_EQ(status, ztSTATUS_OK);
        for (uint32_t stage = 0; stage < stages.size(); ++stage)
            ASSERT_EQ(debuggerErrs(stages, legacy, stage, {}, kRuns, &legacyViews), "") << stage;
        if (seed != kReadsAgain) continue;
        DebuggerViews views;
        EXPECT_EQ(debuggerErrs(stages, legacy, Hardware::kControl, {}, kRuns, &views), "");
        EXPECT_GT(views.found, 0u);
        EXPECT_EQ(views.missed, 0u);
    }
    if (!areSeedsUsual()) return;
    // In one run, some variables are the same number by chance.
    EXPECT_GT(linkedViews.share(), 0.998f);
    EXPECT_GT(legacyViews.share(), 0.998f);
}

}  // namespace
