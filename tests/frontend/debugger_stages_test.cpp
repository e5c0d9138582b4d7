// Where a debugger finds the variables of random shaders that are linked to each other.
#include "bed/option_word.h"
#include "bed/program/debugger.h"
#include "bed/seeds.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"
#include "frontend/random_glsl.h"

namespace {

struct Frame {
    frontend::Stage stage;
    const char *layouts, *given, *passed;  // behind the names of its input and its output
    const char* main;
    const char* firstRound;  // another one for each thread, which then takes ways of its own
};
constexpr Frame kFrames[] = {
    {frontend::Stage::Vertex, "", "", "", "gl_Position = vec4(1);", "GIVEN.w & 31"},
    {frontend::Stage::TessControl, "layout(vertices = 3) out;", "[gl_InvocationID]",
     "[gl_InvocationID]", "gl_TessLevelOuter[0] = 1.0;", "gl_InvocationID * 11"},
    {frontend::Stage::TessEvaluation, "layout(triangles) in;", "[1]", "",
     "gl_Position = vec4(gl_TessCoord, 1);", "int(gl_TessCoord.x * 8) * 11"},
    {frontend::Stage::Geometry,
     "layout(triangles) in; layout(triangle_strip, max_vertices = 3) out;", "[1]", "",
     "EmitVertex(); PASSED = GIVEN; work();\n PASSED ^= NOISE;\n EmitVertex();", "0"},
    {frontend::Stage::Fragment, "", "", "", "", "0"}};

// A stage that computes as a random compute shader does, from its input and for its output. Threads
// would change a block in an order of their own, so it has a variable in place of that. What it
// passes on differs in each run, even if it computes the same: else the next stage would have the
// same number in several places by luck.
std::string randomStage(uint32_t seed, uint32_t stage, bool hasChances = true) {
    const auto& [kind, layouts, given, passed, main, firstRound] = kFrames[stage];
    const std::string input = "link" + std::to_string(stage);
    const std::string output = "link" + std::to_string(stage + 1);
    std::string text = "#version 450\n#define GIVEN " + input + given + "\n#define PASSED " +
                       output + passed + "\n#define NOISE noise[" + std::to_string(stage) + "]\n" +
                       layouts + "\n" + (stage ? "flat in " : "in ") + "ivec4 " + input +
                       (*given ? "[]" : "") + ";\n" +
                       (kind == frontend::Stage::Fragment ? "out " : "flat out ") + "ivec4 " +
                       output + (*passed ? "[]" : "") + ";\n";
    for (const std::string& piece : GlslWriter(seed, hasChances).pieces()) text += piece;
    const auto replace = [&](const std::string& from, const std::string& to) {
        for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
            text.replace(at, from.size(), to);
    };
    replace("buffer Data { ivec4 data[4]; };", R"(ivec4 data[4];
        int addTo(inout int x, int y) { x += y; return x - y; })");
    replace("atomicAdd", "addTo");
    replace("rounds = 0;", "++rounds;");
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
        )" +
           (hasChances ? std::string("data[3] *= 11; rounds = ") + firstRound + ";" : "") + R"(
        work();
        PASSED ^= NOISE;
        )" +
           main + " }";
}

TEST(StageDebugger, ShowsTheValuesOfRandomStages) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    std::vector<uint32_t> all = seeds(1);
    const uint32_t first = all[0];
    // In the first of these, an index chooses the component that a line assigns to. In the last
    // one, the control stage reads its vertex several times.
    if (areSeedsUsual()) all.insert(all.end(), {100210, 992015, 31009});
    DebuggerViews linkedViews, legacyViews;
    for (const uint32_t seed : all) {
        std::vector<frontend::Source> sources;
        std::string text;
        for (uint32_t stage = 0; stage < std::size(kFrames); ++stage) {
            sources.push_back(
                {kFrames[stage].stage, randomStage(5 * seed + stage, stage, seed == first)});
            text += sources.back().text + "\n";
        }
        SCOPED_TRACE(testing::Message() << "seed " << seed << "\n" << text);
        const uint32_t runs = seed == first ? 24 : 1;
        const frontend::Program program(frontend::compileGlsl(sources));
        StageShaders stages;
        std::ranges::transform(program.shaders(), stages.begin(),
                               [](const frontend::Shader& shader) { return shader.nur.get(); });
        const LinkedProgram linked(stages, {.chip = useChip("full"), .runs = runs});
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
            ASSERT_EQ(debuggerErrs(stages, legacy, stage, {}, runs, &legacyViews), "") << stage;
    }
    for (const DebuggerViews& views : {linkedViews, legacyViews}) {
        EXPECT_EQ(views.missed, 0u) << views.firstMissed;
        if (areSeedsUsual()) {
            EXPECT_GT(views.found, 0u);
        }
    }
}

}  // namespace
