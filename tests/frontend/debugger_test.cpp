// What a debugger is told of a shader from its source: the lines of its machine code, and where its
// variables are meanwhile.
#include <set>

#include "bed/legacy/kernel.h"
#include "config/gates.h"
#include "frontend/debugger_drawing.h"
#include "frontend/debugger_places.h"
#include "opencl.h"
#include "project.h"

namespace {

// Compiles shaders and a kernel with locations as their debug level, then asks the debug
// information for the source line of each instruction and for the places of named variables. The
// first two tests put the text below through both roads, by itself and as the fragment stage of a
// linked legacy program, so their line numbers have to change together with it. The test of the
// libraries replaces the GLSL compiler for a while and has to put it back. The last two leave the
// work to viewDrawing and viewAlone, which gather counts by road that expectAllFound judges.
constexpr char kText[] = R"(layout(location = 0) in vec4 pos;
layout(location = 0) out vec4 color;
float halved(float x) {
    float h = x * 0.5;
    return h * h;
}
void main() {
    vec4 a = pos * 2.0;
    float sums[3];
    for (int i = 0; i < 3; ++i)
        sums[i] = a[i] + halved(a.w);
    vec4 b = a.wzyx + sums[1];
    if (b.x > 1.0)
        b *= sums[2];
    color = b;
})";

// Walks through the whole machine code of one fragment shader. Each instruction must have a line,
// and each of the four names must be known there, even where the variable has no value yet;
// isFound then tells whether there is a place to show.
TEST(Debugger, FindsLinesAndVariables) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Fragment, kText);
    const CompiledStage stage(shader.nur.get(), {.chip = useChip("full")});
    ASSERT_EQ(stage.complaint, "");
    EXPECT_EQ(stage.difference(shader.nur.get()), "");

    std::set<uint32_t> lines;
    std::map<std::string, std::set<uint32_t>> linesWith;
    for (uint32_t pc = 0; pc < stage.sep.instCount; ++pc) {
        uint32_t line = 0;
        ASSERT_TRUE(tzcDIGetSrcLineByPC(shader.debugInfo.get(), pc, &line));
        lines.insert(line);
        for (const char* name : {"a", "b", "h", "sums"}) {
            const auto places = placesOf(shader.debugInfo.get(), pc, name);
            ASSERT_FALSE(places.empty());
            if (isFound(places)) linesWith[name].insert(line);
        }
    }
    using testing::ElementsAre;
    EXPECT_THAT(lines, ElementsAre(5, 6, 8, 9, 11, 12, 13, 14, 15, 16));
    EXPECT_THAT(linesWith["a"], testing::IsSupersetOf({9, 11, 12, 13, 14, 15, 16}));
    EXPECT_THAT(linesWith["b"], testing::IsSupersetOf({13, 14, 15, 16}));
    EXPECT_THAT(linesWith["b"], testing::Not(testing::Contains(12)));
    EXPECT_THAT(linesWith["h"], testing::Contains(6));
    EXPECT_THAT(linesWith["sums"], testing::IsSupersetOf({11, 12, 13, 14, 15, 16}));
}

// Links the same text behind a vertex shader and asks less than the test above: an instruction may
// lack a line, the lines only have to include those named, and a variable has to be found at one
// instruction at least.
TEST(Debugger, KnowsTheLinesAndVariablesOfALegacyShader) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::string version = "#version 450\n";
    const std::vector<frontend::Source> sources = {
        {frontend::Stage::Vertex, version + R"(layout(location = 0) in vec4 place;
            layout(location = 0) out vec4 pos;
            void main() { gl_Position = pos = place; })"},
        {frontend::Stage::Fragment, version + kText}};
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, sources);
    ASSERT_EQ(program.link(flags), ztSTATUS_OK);
    // The fragment shader has the last place among the graphics stages.
    const ztSHADER* fragment = program.shaders[ztGRAPHICS_STAGE_COUNT - 1].get();
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(fragment);
    std::set<uint32_t> lines;
    std::set<std::string> found;
    for (uint32_t pc = 0; pc < info->lineCount; ++pc) {
        uint32_t line = 0;
        if (tzcDIGetSrcLineByPC(info, pc, &line)) lines.insert(line);
        for (const char* name : {"a", "b", "sums"}) {
            if (isFound(placesOf(info, pc, name))) found.insert(name);
        }
    }
    EXPECT_THAT(lines, testing::IsSupersetOf({5, 9, 12, 13, 14, 15, 16}));
    EXPECT_THAT(found, testing::ElementsAre("a", "b", "sums"));
}

TEST(Debugger, BeginsALegacyShaderWhereMainBegins) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Vertex, R"(in ivec4 given;
        flat out ivec4 sum;
        void add(int i) {
            sum += given[i & 3];
        }
        void main() {
            sum = given;
            for (int i = 0; i < given.x; ++i) add(sum.x);
            gl_Position = vec4(sum);
        })"},
                      {frontend::Stage::Fragment, R"(flat in ivec4 sum;
        out ivec4 color;
        void main() { color = sum; })"}});
    ASSERT_EQ(program.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(program.pointers()[Hardware::kVertex]);
    uint32_t line = 0;
    ASSERT_TRUE(tzcDIGetSrcLineByPC(info, 0, &line));
    // The body of add stands above main in the source, so an instruction 0 that came from there
    // would have a smaller line than 7.
    EXPECT_EQ(line, 7u);
}

TEST(Debugger, FindsVariablesOfALegacyShaderThatNobodyReads) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Compute, R"(buffer Data { ivec4 data; };
        void main() {
            int read = data.x * 3;
            int unread = read;
            data.y = read;
            data.z = read * read;
        })"}});
    ASSERT_EQ(program.link(flags), ztSTATUS_OK);
    // Nothing reads the variable, so no instruction has to make it. Its value equals that of read,
    // which the writes to data.y and data.z need, so there is a place that a debugger can be sent
    // to.
    EXPECT_TRUE(isEverFound(*ztSHADER_GetDebugInfo(program.pointers()[0]), "unread"));
}

// As the front end of a driver whose libraries have lines of their own, far from those of shaders.
ztSTATUS compileWithLines(uint32_t type, uint32_t length, const char* text, ztSHADER** shader,
                          char** log) {
    // Larger than the lines that the test below allows, so an instruction that keeps the line of a
    // library gives a number outside the expected sets.
    constexpr uint32_t kFirstLine = 1000;
    *shader = frontend::legacy::compileLibrary(type, {text, length}).release();
    *log = nullptr;
    // The line goes into the upper 16 bits: instruction 2 gets 1002 << 16.
    for (uint32_t i = 0; i < (*shader)->lastInstruction; ++i)
        (*shader)->code[i].srcLoc = (kFirstLine + i) << 16;
    return ztSTATUS_OK;
}

std::set<uint32_t> linesOf(const TZC_DI_CONTEXT* info) {
    std::set<uint32_t> lines;
    for (uint32_t pc = 0; pc < info->lineCount; ++pc) {
        uint32_t line = 0;
        if (tzcDIGetSrcLineByPC(info, pc, &line)) lines.insert(line);
    }
    return lines;
}

// The libraries are compiled with debug information, too. What is not inlined has line 0.
TEST(Debugger, KnowsNoLinesOfTheLibraries) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::string text = R"(buffer Data { mat4 data; ivec4 found; };
        void main() {
            mat4 m = data;
            m = inverse(m);
            found = findMSB(found);
            data = m;
        })";
    const std::set<uint32_t> lines = {0, 3, 4, 5, 6, 7, 8};  // the version has the first one
    frontend::legacy::installCompilers();
    // Kept so that it can be put back once the GLSL part is done; otherwise later tests would
    // compile with the lines from 1000, too.
    const ztGLSL_COMPILER compiler = ztGetGLSLCompiler();
    ztSetGLSLCompiler(compileWithLines);

    const TZC_HW_CONFIG chip = useChip("full");
    // Libraries that are still there from an earlier compile would not have the lines from 1000,
    // and the test would pass without showing anything.
    forgetLibraries();
    const frontend::Shader shader = translated(frontend::Stage::Compute, text);
    const CompiledStage stage(shader.nur.get(), {.chip = chip});
    EXPECT_EQ(stage.complaint, "");
    EXPECT_THAT(linesOf(shader.debugInfo.get()), testing::IsSubsetOf(lines));

    uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Compute, text}});
    // Set once more directly before the link, so that it is in place whatever addGlsl has
    // installed. The libraries are forgotten again so that this road has to compile its own.
    ztSetGLSLCompiler(compileWithLines);
    forgetLibraries();
    EXPECT_EQ(program.link(flags), ztSTATUS_OK);
    EXPECT_THAT(linesOf(ztSHADER_GetDebugInfo(program.pointers()[0])), testing::IsSubsetOf(lines));
    ztSetGLSLCompiler(compiler);

    flags = useKernelLevel(ztNURCG_FULL_LINKER);
    forgetLibraries();
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(
                                                R"(kernel void divide(global long* data, long n) {
            long a = data[0];
            a /= n;
            data[0] = a;
        })"))
                      .get(),
                  "divide");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    // No version stands in front of the kernel, so its lines count from its own first one: 1 is
    // the signature, 3 the division, 5 the closing brace.
    EXPECT_THAT(linesOf(ztSHADER_GetDebugInfo(kernel.shader())),
                testing::IsSubsetOf({0, 1, 2, 3, 4, 5}));
    // Leaves no library of this test to those that run after it.
    forgetLibraries();
}

TEST(Debugger, FindsTheVariablesOfTheExamples) {
    using frontend::Source, frontend::Stage;
    const std::vector<Source> programs[] = {
        {{Stage::Vertex, projectText("examples/lit.vert")},
         {Stage::Fragment, projectText("examples/lit.frag")}},
        {{Stage::Vertex, R"(#version 450
            layout(location = 0) in vec3 place;
            layout(location = 0) out vec3 normal;
            void main() {
                gl_Position = vec4(normal = place, 1);
            })"},
         {Stage::Fragment, projectText("examples/tint.frag")}},
        // Its varyings could share a slot.
        {{Stage::Vertex, R"(#version 450
            struct Part { ivec3 place; int mark; };
            in ivec4 given;
            flat out Part part;
            flat out ivec2 pair;
            void main() {
                part.place = given.xyz * 3;
                part.mark = given.w * 5;
                pair = given.zw ^ part.mark;
                gl_Position = vec4(1);
                part.place.x += part.mark;
                part.mark ^= part.place.y;
            })"},
         {Stage::Fragment, R"(#version 450
            struct Part { ivec3 place; int mark; };
            flat in Part part;
            flat in ivec2 pair;
            out ivec4 color;
            void main() {
                color = part.place.xyzx * 3;
                color += part.mark;
                color ^= part.place.y * pair.xyxy;
            })"}},
    };
    // Three lights of eight words each. A legacy shader names the blocks by their types.
    std::vector<uint32_t> scene(65);
    // Words 3, 11, 19 and so on are 30 / 4 = 7.5. The others are quarters from 0 to 3: word 2 has
    // 2 * 7 % 13 = 1, which gives 0.25. Floats hold quarters exactly.
    for (uint32_t i = 0; i < 64; ++i)
        scene[i] = evalFloats({static_cast<float>(i % 8 == 3 ? 30 : i * 7 % 13) / 4})[0];
    // A whole number, while the words before it hold the bits of floats.
    scene[64] = 3;
    // Eight words from the second on, so the 7.5 of word 3 becomes word 2 here.
    const std::vector<uint32_t> surface(scene.begin() + 1, scene.begin() + 9);
    const EvalInput input = {
        .memory = {{"scene", scene}, {"Scene", scene}, {"surface", surface}, {"Surface", surface}}};
    constexpr uint32_t kFewRuns = 4;
    for (const std::vector<Source>& sources : programs) {
        // A new map for each program, so that what one program shows cannot make up for another
        // that shows nothing.
        ViewsByRoad all;
        viewDrawing(sources, input, kFewRuns, &all);
        for (const Source& source : sources)
            viewAlone(source.stage, source.text, input, kFewRuns, &all);
        expectAllFound(all);
    }
}

// Those that the benchmark compiles.
TEST(Debugger, FindsTheVariablesOfLongerShaders) {
    using frontend::Stage;
    // One map for all the shaders, so the counts of a road cover them together and a value missed
    // in one of them fails the test.
    ViewsByRoad all;
    for (const std::string name :
         {"foliage.frag", "fractal.frag", "hemisphere.frag", "noise.frag", "ray_marching.frag",
          "shadow.frag", "skinning.vert", "sprites.vert", "surface.vert", "textured.frag",
          "tone_mapping.frag", "waves.vert"})
        viewAlone(name.ends_with("vert") ? Stage::Vertex : Stage::Fragment,
                  projectText("bench/shaders/" + name), {}, 4, &all);
    expectAllFound(all);
    // expectAllFound is content with a single value. This floor also fails if a debugger begins to
    // find far fewer. The name has to match a road, as the lookup would otherwise make a new entry
    // with nothing found.
    EXPECT_GT(all["optimised"].found, 7000u);
}

}  // namespace
