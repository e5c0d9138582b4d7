// What a debugger is told of a shader from its source: the lines of its machine code, and where its
// variables are meanwhile.
#include <fstream>
#include <map>
#include <set>

#include "bed/chip_with.h"
#include "bed/legacy/kernel.h"
#include "bed/nur/passes.h"
#include "bed/option_word.h"
#include "bed/program/debugger.h"
#include "bed/program/resources.h"
#include "bed/watch.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"
#include "frontend/random_glsl.h"
#include "opencl.h"
#include "project.h"

namespace {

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

// The four words of a register, or of the memory that stands for it.
std::vector<uint32_t> wordsAt(const TZC_DI_VARIABLE_LOCATION& place, const McMachine& thread,
                              const McMachine& group) {
    if (place.isRegister) {
        const McChannels& reg = thread.temps.at(place.regFirst);
        return {reg.begin(), reg.end()};
    }
    const uint32_t start = thread.temps.at(place.regFirst)[0] + place.offsetStart;
    const auto& [first, words] = *std::prev(group.memory.upper_bound(start));
    const auto at = words.begin() + (start - first) / 4;
    return {at, at + 4};
}

bool isFound(const std::vector<TZC_DI_VARIABLE_LOCATION>& places) {
    return std::ranges::any_of(places,
                               [](const auto& place) { return place.regFirst != TZC_DI_NONE; });
}

// Each live value, and never another one.
void expectAllFound(const frontend::Shader& shader, const CompileSetup& setup) {
    DebuggerViews views;
    EXPECT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "");
    EXPECT_GT(views.found, 0u);
    EXPECT_EQ(views.missed, 0u);
}

bool isEverFound(const TZC_DI_CONTEXT& info, const char* name) {
    for (uint32_t pc = 0; pc < info.lineCount; ++pc)
        if (isFound(placesOf(&info, pc, name))) return true;
    return false;
}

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
    EXPECT_THAT(linesWith["a"], testing::IsSupersetOf({13, 14, 15, 16}));
    EXPECT_THAT(linesWith["b"], ElementsAre(13, 14, 15, 16));
    EXPECT_THAT(linesWith["h"], testing::Contains(6));
    EXPECT_THAT(linesWith["sums"], testing::IsSupersetOf({13, 14, 15}));
}

TEST(Debugger, FindsTheCodeThatThereIsWithoutIt) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Fragment, kText);
    const CompileSetup setup = {.chip = useChip("full")};
    const CompiledStage told(shader.nur.get(), setup);
    shader.nur->debugInfo = nullptr;
    const CompiledStage untold(shader.nur.get(), setup);
    EXPECT_EQ(disassemble(told.sep, setup.chip.caps), disassemble(untold.sep, setup.chip.caps));
}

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
    EXPECT_TRUE(isEverFound(*ztSHADER_GetDebugInfo(program.pointers()[0]), "unread"));
}

TEST(Debugger, FindsTheUniformsOfALegacyShader) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Compute, R"(buffer Data { ivec4 data; };
        uniform struct { ivec4 a; int b; } pair;
        uniform isampler2D picture;
        uniform int unused;
        uniform int gain;
        uniform ivec2 shifts[2];
        void main() {
            data = data * gain + shifts[data.x & 1].xyxy + texelFetch(picture, data.xy, pair.b) + pair.a;
        })"}});
    ASSERT_EQ(program.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(program.pointers()[0]);
    struct Uniform {
        const char* name;
        uint32_t location;
        std::vector<uint32_t> words;  // of each register
    };
    const Uniform uniforms[] = {{"gain", 0, {5}},
                                {"shifts", 0, {11, 12, 0, 0, 13, 14, 0, 0}},
                                {"pair", 0, {7, 8, 9, 10}},
                                {"pair", 1, {1}}};
    uint32_t stops = 0;
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine&) {
        ++stops;
        for (const auto& [name, location, words] : uniforms) {
            const auto places = placesOf(info, pc, name);
            ASSERT_GT(places.size(), location) << name;
            const TZC_DI_VARIABLE_LOCATION& place = places[location];
            ASSERT_NE(place.regFirst, TZC_DI_NONE) << name;
            ASSERT_TRUE(place.isConstant) << name;
            for (uint32_t reg = place.regFirst, i = 0; reg <= place.regLast; ++reg, i += 4)
                EXPECT_EQ(thread.uniforms[reg][std::countr_zero(place.channelMask)], words[i])
                    << name;
        }
    };
    const EvalInput input = {.values = {{"gain", uniforms[0].words},
                                        {"shifts", uniforms[1].words},
                                        {"pair.a", uniforms[2].words},
                                        {"pair.b", uniforms[3].words}}};
    LegacyDriver(program, input).hardware.runGroup({0, 0, 0});
    currentWatch = {};
    EXPECT_GT(stops, 0u);
}

TEST(Debugger, FindsTheInputsAndOutputsOfALegacyShader) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const PassOptionText options(kUnoptimised);
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Vertex, R"(in vec4 place;
        flat out vec4 tint;
        flat out vec2 pairs[2];
        void main() {
            tint = place + 1.0;
            pairs[0] = place.xy;
            pairs[1] = place.zw;
            gl_Position = tint.wzyx;
            gl_Position.x += 1.0;
        })"},
                      {frontend::Stage::Fragment, R"(flat in vec4 tint;
        flat in vec2 pairs[2];
        out vec4 color;
        void main() {
            color = tint;
            color.xy += pairs[int(tint.x) - 2];
            color *= 2.0;
        })"}});
    ASSERT_EQ(program.link(flags), ztSTATUS_OK);
    struct Variable {
        uint32_t stage;
        const char* name;
        std::vector<uint32_t> words;
    };
    std::vector<Variable> missing = {{Hardware::kVertex, "place", evalFloats({1, 2, 3, 4})},
                                     {Hardware::kVertex, "tint", evalFloats({2, 3, 4, 5})},
                                     {Hardware::kVertex, "gl_Position", evalFloats({5, 4, 3, 2})},
                                     {Hardware::kFragment, "tint", evalFloats({2, 3, 4, 5})},
                                     {Hardware::kFragment, "color", evalFloats({2, 3, 4, 5})},
                                     {Hardware::kFragment, "color", evalFloats({3, 5, 4, 5})}};
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
        std::erase_if(missing, [&](const Variable& variable) {
            if (variable.stage != currentWatch.stage) return false;
            const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(program.pointers()[variable.stage]);
            const auto places = placesOf(info, pc, variable.name);
            return isFound(places) && wordsAt(places[0], thread, group) == variable.words;
        });
    };
    const EvalInput input = {.values = {{"place", evalFloats({1, 2, 3, 4})}}};
    LegacyDriver driver(program, input);
    Draw draw;
    draw.vertices.resize(2);
    for (auto& vertex : draw.vertices) driver.placeAttributes(vertex, input);
    driver.hardware.draw(draw);
    currentWatch = {};
    for (const Variable& variable : missing) ADD_FAILURE() << variable.name << variable.stage;
}

TEST(Debugger, KnowsTheLinesAndVariablesOfAKernel) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(
                                                R"(kernel void sums(global float* data, int n) {
            float sum = 0;
            for (int i = 0; i < n; ++i)
                sum += data[i];
            for (int i = 10; i < n + 10; ++i)
                data[i - 10] = sum * i;
        })"))
                      .get(),
                  "sums");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(kernel.shader());
    ASSERT_TRUE(info);

    std::map<uint32_t, std::set<float>> sums;  // by line
    std::map<uint32_t, std::set<uint32_t>> counters;
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
        const auto find = [&](const char* name) -> std::optional<uint32_t> {
            TZC_DI_VARIABLE_LOCATION place = {.regFirst = TZC_DI_NONE};
            uint32_t count = 0;
            (void)tzcDIGetVaribleLocByNameAndPC(info, pc, name, &place, &count);
            if (place.regFirst == TZC_DI_NONE) return std::nullopt;
            return wordsAt(place, thread, group).at(std::countr_zero(place.channelMask));
        };
        uint32_t line = 0;
        (void)tzcDIGetSrcLineByPC(info, pc, &line);
        if (const auto sum = find("sum")) sums[line].insert(std::bit_cast<float>(*sum));
        if (const auto counter = find("i")) counters[line].insert(*counter);
    };
    std::vector<KernelArgument> arguments = {std::vector{1.0f, 10.0f, 100.0f}, std::vector{3}};
    kernel.run(arguments);
    currentWatch = {};
    // The first values are constants, and have no register of their own.
    EXPECT_THAT(sums[3], testing::IsSupersetOf({1, 11, 111}));
    EXPECT_THAT(sums[3], testing::IsSubsetOf({0, 1, 11, 111}));
    EXPECT_THAT(counters[3], testing::IsSupersetOf({1, 2, 3}));
    EXPECT_THAT(counters[3], testing::IsSubsetOf({0, 1, 2, 3}));
    EXPECT_THAT(counters[5], testing::IsSupersetOf({11, 12, 13}));
    EXPECT_THAT(counters[5], testing::IsSubsetOf({10, 11, 12, 13}));
}

// All that there is of that line is a jump past the other block.
TEST(Debugger, FindsVariablesWhereABlockOfAKernelEnds) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(
                                                R"(kernel void run(global int* data, int n) {
            int a = data[0] * n;
            if (a > 5) {
                data[1] = a;
            }
            else {
                data[2] = n;
            }
            data[3] = a;
        })"))
                      .get(),
                  "run");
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
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(
                                                R"(kernel void run(global long* data, long n) {
            long a = data[0] - n;
            if (data[1] == 7)
                n = a - data[1];
            data[2] = n;
        })"))
                      .get(),
                  "run");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(kernel.shader());
    std::set<uint32_t> values;
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
        const auto places = placesOf(info, pc, "a");
        if (isFound(places))
            values.insert(wordsAt(places[0], thread, group)
                              .at(std::countr_zero(uint32_t{places[0].channelMask})));
    };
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
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(
                                                R"(kernel void run(global int* data, float x) {
            int a = convert_int_rte(x);
            int b = convert_int_rtn(x);
            data[0] = a * data[1];
            data[2] = a;
        })"))
                      .get(),
                  "run");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(kernel.shader());
    std::map<std::string, std::set<uint32_t>> values;
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
        for (const char* name : {"a", "b"})
            if (const auto places = placesOf(info, pc, name); isFound(places))
                values[name].insert(wordsAt(places[0], thread, group)
                                        .at(std::countr_zero(uint32_t{places[0].channelMask})));
    };
    std::vector<KernelArgument> arguments = {std::vector<int32_t>{0, 5, 0}, std::vector{2.75f}};
    kernel.run(arguments);
    currentWatch = {};
    EXPECT_THAT(values["a"], testing::ElementsAre(3));
    EXPECT_THAT(values["b"], testing::IsSubsetOf({2}));
}

// As the front end of a driver whose libraries have lines of their own, far from those of shaders.
ztSTATUS compileWithLines(uint32_t type, uint32_t length, const char* text, ztSHADER** shader,
                          char** log) {
    constexpr uint32_t kFirstLine = 1000;
    *shader = frontend::legacy::compileLibrary(type, {text, length}).release();
    *log = nullptr;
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
    const ztGLSL_COMPILER compiler = ztGetGLSLCompiler();
    ztSetGLSLCompiler(compileWithLines);

    const TZC_HW_CONFIG chip = useChip("full");
    forgetLibraries();
    const frontend::Shader shader = translated(frontend::Stage::Compute, text);
    const CompiledStage stage(shader.nur.get(), {.chip = chip});
    EXPECT_EQ(stage.complaint, "");
    EXPECT_THAT(linesOf(shader.debugInfo.get()), testing::IsSubsetOf(lines));

    uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Compute, text}});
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
    EXPECT_THAT(linesOf(ztSHADER_GetDebugInfo(kernel.shader())),
                testing::IsSubsetOf({0, 1, 2, 3, 4, 5}));
    forgetLibraries();
}

std::string textAt(const std::string& path) {
    std::ifstream file(projectRoot() / path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Each stage by itself, linked, and through the other door.
TEST(Debugger, FindsAllLiveValuesOfTheExamples) {
    using frontend::Source, frontend::Stage;
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::vector<Source> programs[] = {{{Stage::Vertex, textAt("examples/lit.vert")},
                                             {Stage::Fragment, textAt("examples/lit.frag")}},
                                            {{Stage::Vertex, R"(#version 450
            layout(location = 0) in vec3 place;
            layout(location = 0) out vec3 normal;
            void main() { gl_Position = vec4(normal = place, 1); })"},
                                             {Stage::Fragment, textAt("examples/tint.frag")}},
                                            // What would share a slot.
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
            })"}}};
    // Three lights of eight words each. A legacy shader names the blocks by their types.
    std::vector<uint32_t> scene(65);
    for (uint32_t i = 0; i < 64; ++i)
        scene[i] = evalFloats({static_cast<float>(i % 8 == 3 ? 30 : i * 7 % 13) / 4})[0];
    scene[64] = 3;
    const std::vector<uint32_t> surface(scene.begin() + 1, scene.begin() + 9);
    const EvalInput input = {
        .memory = {{"scene", scene}, {"Scene", scene}, {"surface", surface}, {"Surface", surface}}};
    constexpr uint32_t kRuns = 4;
    for (const std::vector<Source>& sources : programs) {
        const frontend::Program program(frontend::compileGlsl(sources));
        StageShaders stages = {};
        std::vector<NUR_Shader*> shaders;
        for (const frontend::Shader& shader : program.shaders()) {
            const bool isVertex = shaders.empty();
            shaders.push_back(shader.nur.get());
            stages[isVertex ? Hardware::kVertex : Hardware::kFragment] = shaders.back();
        }
        const auto expectAll = [](const std::string& error, const DebuggerViews& views) {
            EXPECT_EQ(error, "");
            EXPECT_GT(views.found, 0u);
            EXPECT_EQ(views.missed, 0u);
        };
        CompileSetup setup = {.chip = useChip("full"), .input = input, .runs = kRuns};
        for (NUR_Shader* shader : shaders)
            for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}}) {
                DebuggerViews views;
                setup.driverOptions = driverOptions;
                expectAll(debuggerErrs(shader, setup, &views), views);
            }
        setup.driverOptions = 0;
        const LinkedProgram linked(shaders, setup);
        ASSERT_EQ(linked.complaint, "");
        const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
        LegacyProgram legacy;
        addGlsl(legacy, sources);
        ASSERT_EQ(legacy.link(flags), ztSTATUS_OK);
        for (const uint32_t stage : {+Hardware::kVertex, +Hardware::kFragment}) {
            DebuggerViews linkedViews, legacyViews;
            expectAll(debuggerErrs(linked, stage, &linkedViews), linkedViews);
            expectAll(debuggerErrs(stages, legacy, stage, input, kRuns, &legacyViews), legacyViews);
        }
    }
}

// What the benchmark compiles is longer, and its loops are unrolled.
TEST(Debugger, ShowsTheValuesOfLongerShaders) {
    using frontend::Source, frontend::Stage;
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    DebuggerViews all, whole;
    for (const std::string name :
         {"foliage.frag", "fractal.frag", "hemisphere.frag", "noise.frag", "ray_marching.frag",
          "shadow.frag", "skinning.vert", "sprites.vert", "surface.vert", "textured.frag",
          "tone_mapping.frag", "waves.vert"}) {
        const Source source = {name.ends_with("vert") ? Stage::Vertex : Stage::Fragment,
                               textAt("bench/shaders/" + name)};
        const frontend::Shader shader =
            frontend::translate(frontend::compileGlsl({&source, 1}).at(0));
        for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}})
            EXPECT_EQ(
                debuggerErrs(shader.nur.get(),
                             {.chip = useChip("full"), .runs = 4, .driverOptions = driverOptions},
                             name.starts_with("ray") || name.starts_with("skin") ? &whole : &all),
                "")
                << name;
    }
    EXPECT_GT(whole.found, 7000u);
    EXPECT_EQ(whole.missed, 0u);
    EXPECT_EQ(all.missed, 0u);
}

// From each line on, the variables that it and later ones read.
TEST(Debugger, FindsTheVariablesOfTheKernelExample) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    Kernel kernel(
        frontend::translateOpenCl(frontend::compileOpenCl(textAt("examples/reduce.cl"))).get(),
        "reduce");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(kernel.shader());
    constexpr uint32_t kItems = 4;
    const std::map<uint32_t, std::vector<const char*>> live = {{4, {"numbers", "sums", "own"}},
                                                               {6, {"sums", "part", "own", "step"}},
                                                               {7, {"sums", "part", "own", "step"}},
                                                               {9, {"sums", "part", "own"}}};
    std::map<uint32_t, uint32_t> stops;  // by line
    std::map<std::string, std::set<uint32_t>> values;
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
        uint32_t line = 0;
        if (!tzcDIGetSrcLineByPC(info, pc, &line)) return;
        ++stops[line];
        if (!live.contains(line)) return;
        for (const char* name : live.at(line)) {
            const auto places = placesOf(info, pc, name);
            ASSERT_TRUE(isFound(places)) << name << " at " << pc << " in line " << line;
            const uint32_t channel = std::countr_zero(uint32_t{places[0].channelMask});
            values[name].insert(places[0].isConstant
                                    ? thread.uniforms.at(places[0].regFirst)[channel]
                                    : wordsAt(places[0], thread, group).at(channel));
        }
    };
    std::vector<KernelArgument> arguments = {std::vector{1.0f, 10.0f, 100.0f, 1000.0f},
                                             std::vector{0.0f}, std::vector<float>(kItems)};
    kernel.run(arguments, {{kItems, 1, 1}, {kItems, 1, 1}});
    currentWatch = {};
    EXPECT_EQ(arguments[1].as<float>(), std::vector{1111.0f});
    for (const auto& [line, names] : live) EXPECT_GT(stops[line], 0u) << line;
    EXPECT_EQ(stops.begin()->first, 2u);
    EXPECT_EQ(stops.rbegin()->first, 9u);
    EXPECT_THAT(values["own"], testing::ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(values["step"], testing::ElementsAre(1, 2));
    for (const char* pointer : {"numbers", "sums", "part"})
        EXPECT_THAT(values[pointer], testing::SizeIs(1)) << pointer;
}

// There, an argument is copied several times in front of one call.
TEST(Debugger, FindsArgumentsWhoseCopiesAreGone) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    std::string text;
    for (const std::string& piece : GlslWriter(400050).pieces()) text += piece;
    const frontend::Shader shader = translated(frontend::Stage::Compute, text);
    DebuggerViews views;
    EXPECT_EQ(debuggerErrs(shader.nur.get(), {.chip = useChip("full"), .runs = 4}, &views), "")
        << text;
    EXPECT_EQ(views.missed, 0u);
}

// A vector may come back from a call with its components in another order, and some of them changed
// only under a condition.
// In the second one, a loop whose rounds lie one after another changes all components but w, which
// an argument still has in common with the vector. In the third one, all calls leave what comes
// from the input in its register; the function in the next one copies an input only to read
// it. Then nobody reads y and w, which are the same as z and x. In the last one, an instruction
// copies the components that an index has not chosen.
TEST(Debugger, FindsTheComponentsOfVectors) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    for (const std::string code : {R"(
        void turn(inout vec4 v) {
            if (v.x > 2.0) v.zx = v.xy * 2.0;
        }
        void main() {
            vec4 a = pos + 1.0;
            turn(a.wzyx);
            color = a * a.x;
            turn(a);
            color += a;
        })",
                                   R"(
        vec4 sum;
        vec4 add(vec4 v) {
            for (int i = 0; i < 3; ++i)
                sum[i] += 0.25;
            return v.wwww * sqrt(v.w);
        }
        void main() {
            sum = pos * 2.0;
            color = add(sum);
            color += sum;
        })",
                                   R"(
        vec4 add(vec4 v) {
            if (v.x < v.y) color += v.zwwz;
            return v.xyzz;
        }
        void main() {
            vec4 a = pos;
            color = a;
            a = add(a.xzzw);
            a = add(a);
        })",
                                   R"(
        vec4 turned(vec4 v) {
            vec4 a = gl_FrontFacing ? v : v.wzyx;
            return a * a;
        }
        void main() {
            vec4 a = turned(pos * 2.0);
            a = turned(a + 1.0);
            color = a * a;
        })",
                                   R"(
        void main() {
            vec4 a = sqrt(pos.xzzx) * 2.0;
            color = vec4(a.x, a.z, 1.0, 2.0);
            color.xy *= a.zx;
        })",
                                   // The second line replaces what nobody has read.
                                   R"(
        void main() {
            vec4 v = pos;
            color = floor(v.zwxw * 3.0) * 0.25 + 0.5;
            color.x = floor(sqrt(abs(v.w))) * 0.25 + 0.75;
            vec4 sum = sqrt(color);
            sum = floor(sum * 3.0) + sum.wzyx;
            color += sum;
        })",
                                   R"(
        vec4 sum;
        vec4 kept(vec4 v) {
            for (int i = 0; i < 3; ++i) sum[i] += 0.25;
            return v;
        }
        void main() {
            vec4 v = pos;
            float x = 0.0;
            sum = pos.wzyx;
            for (int i = 0; i < 3; ++i) {
                sum[i] += 0.25;
                x = v.y;
                v = kept(sum);
            }
            color = vec4(x);
        })",
                                   // The choice is one instruction, whatever its condition.
                                   R"(
        void main() {
            float a = pos.x > 0.5 ? pos.y : pos.z;
            color = vec4(sqrt(a));
            if (gl_FrontFacing) color.x = a;
        })",
                                   // Behind three rounds, v is what it was.
                                   R"(
        void main() {
            vec4 v = floor(pos * 4.0), sum = pos;
            float x = pos.y;
            color = v;
            if (x < 0.5) {
                for (int i = 0; i < 3; ++i) {
                    sum[i] += 0.25;
                    v.xyz = v.zxy;
                }
                x = sqrt(sum.x);
            }
            v.xyz = v.zxy;
            color += sum * x;
        })",
                                   // Nobody reads the line's y, so it is lost within the line.
                                   R"(
        void main() {
            vec4 v = floor(pos * 4.0);
            color = vec4(v.w);
            if (v.x > 1.0) v = sqrt(v);
            v.xyz = v.zxy;
            color.xz += v.xz;
        })",
                                   // The same of its x, which is lost before the line begins.
                                   R"(
        void main() {
            vec4 v = floor(pos * 4.0);
            color = vec4(v.w);
            if (v.x > 1.0) v = sqrt(v);
            v.xyz = v.zxy;
            color.yz += v.yz;
        })",
                                   // The caller gets x only where the function returns.
                                   R"(
        vec4 turn(vec4 v, inout float x) {
            for (int i = 0; i < 3; ++i) {
                v.x += 0.25;
                if ((x < 0.6) != (pos.w < 0.5)) x = 0.75;
            }
            return v * 0.5;
        }
        void main() {
            vec4 v = pos;
            float x = pos.x;
            for (int i = int(pos.y * 4.0) & 3; i >= 0; --i) {
                x = sqrt(abs(v.x));
                v = turn(v, x);
            }
            color = v * x;
        })"}) {
        const frontend::Shader shader = translated(
            frontend::Stage::Fragment,
            "layout(location = 0) in vec4 pos; layout(location = 0) out vec4 color;" + code);
        for (const auto& [options, driverOptions] :
             {std::pair{"", 0u}, {kUnoptimised, 0u}, {"", TZC_DRIVER_INLINE}}) {
            const CompileSetup setup = {
                .chip = useChip("full"), .options = options, .driverOptions = driverOptions};
            SCOPED_TRACE(testing::Message() << options << driverOptions << code);
            expectAllFound(shader, setup);
        }
    }
}

// The source reads the whole structure into a temporary, which has no registers at that time.
TEST(Debugger, FindsTheMembersOfACopiedStructure) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Vertex, R"(
        struct Wave { vec2 direction; float amplitude, frequency; };
        layout(binding = 0) uniform Water { Wave waves[4]; };
        layout(location = 0) in ivec3 place;
        layout(location = 0) out vec3 moved;
        void main() {
            Wave wave = waves[place.x & 3];
            moved = vec3(wave.direction * wave.frequency, wave.amplitude);
            gl_Position = vec4(wave.amplitude * wave.frequency);
        })");
    expectAllFound(shader, {.chip = useChip("full")});
}

// Of a compute shader that has come through the legacy door.
std::string legacyErrs(const std::string& text, EvalInput input, uint32_t runs,
                       DebuggerViews* views = nullptr) {
    const frontend::Shader shader = translated(frontend::Stage::Compute, text);
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Compute, text}});
    EXPECT_EQ(program.link(flags), ztSTATUS_OK);
    return debuggerErrs(shader.nur.get(), program, std::move(input), runs, views);
}

TEST(Debugger, FindsWhatLoopsAndCallsLeaveInOtherPlaces) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::string codes[] = {
        // In each copy of the outer loop's body, v[i & 1] is one component, and v.x is read no
        // more.
        R"(void main() {
            ivec2 v = given.xy;
            ivec4 w = given;
            int sum = 0, table[2] = int[](given.z, given.w);
            for (int i = 0; i < 2; ++i) {
                sum -= v.y;
                for (int k = given.w & 3; k >= 0; --k) {
                    if ((w.z + k & 1) == 0) w.y *= 5;
                    v[i & 1] = w.y;
                    w.x ^= table[i & 1];
                    result.z += w.x;
                }
            }
            result.x = sum ^ w.y;
        })",
        // The first value of n that counts is nowhere but in v.y, which both choices are.
        R"(void main() {
            ivec4 v = given.wzyx * 3;
            int n = 0;
            n = (given.w & 1) == 0 ? v.y : v.y;
            int m = given.w * 5;
            result = v + m;
            n = n;
            n = m;
            result.y = n;
        })",
        // The loop's two swaps leave a as it was, whatever is lost of the last one.
        R"(#define SWAP { int old = a; a = b; b = old; }
        void main() {
            int a = given.x * 3, b = given.y * 5;
            for (int i = given.w & 3; i >= 0; --i) {
                SWAP SWAP
                result.w ^= a * b + i;
                if ((given.z & i) == 0) { a += i; result.z += i; }
            }
            result.x = a;
            SWAP
            result.y = b;
        })",
        // Behind the line's own jumps, only b has what a was as the line began.
        R"(void main() {
            int a = given.x * 3, b = given.y * 5;
            for (int i = given.w & 3; i >= 0; --i) {
                b = a; a = 0; if ((given.z & i) == 0) result.z = i * 5; else result.w = i;
                a = b * i;
            }
            result.x = a;
            result.y = b;
        })",
        // A line still needs what v.x was as it began, behind its assignments and a jump.
        R"(void main() {
            ivec4 v = given;
            if ((v.y & 1) == 0) v.xz *= v.wx;
            ivec4 w = v;
            int a = w[v.y & 3]; w[v.y & 3] = v.x; v.x = a; if (v.z != 0) result.x ^= w.x * 3;
            result.z = w.y * 3 ^ w.z * 5 ^ w.w * 7;
        })",
        // Case 0 jumps back to the code of the next one, and yet this is no loop's next round.
        R"(void main() {
            ivec4 v = given, w = given.wzyx ^ 5, a = v, b = w;
            int n = v.x & 3;
            switch (w.y & 3) {
                case 2:
                    b = v;
                    break;
                case 0:
                    b += w.wzyx;
                default:
                    while (n-- > 0) {}
                    if ((v.z & 1) == 0) w *= v.wxyz;
                    v = w;
                    for (int i = 0; i < 2; ++i) {
                        a += given;
                        v *= 3 + i;
                    }
                    b += v;
            }
            result = a + w ^ b;
        })",
        // The jump at the end of the loop has a place of its own on the line of its last statement.
        R"(int table[4];
        void main() {
            int a = given.x;
            ivec4 v = given;
            table = int[](v.z, v.w, 3, -4);
            if (a > 2) {
                int n = 0;
                while (true) {
                    if (++n > (a & 3)) break;
                    table[(table[a & 3] ^ v.z) & 3] = table[result.y & 3] ^ v.w;
                }
            } else {
                table[v.x & 3] = a * 3;
            }
            result = ivec4(a ^ v.y, table[0], table[1], table[2]);
        })",
        // Of an array that an inlined function has anew, an index chooses an element.
        R"(void change(inout int row[4]) {
            for (int i = given.y & 3; i >= 0; i--) {
                row[(given.x ^ i) & 3] = given.z * i;
            }
        }
        void main() {
            int row[4] = int[](given.w, given.x, given.y, given.z);
            change(row);
            result = ivec4(row[0], row[1], row[2], row[3]);
        })",
        // The jump has a place of its own on the line of the next case.
        R"(void main() {
            int n = given.x, total = given.y;
            for (int i = given.w & 15; i >= 0; i--) {
                if (i > 1) {
                    switch (i & 3) {
                    case 1: n = n * 5 ^ given.w;
                        break; default: result.y ^= total;
                    }
                } else {
                    n ^= 5;
                }
            }
            result.x = n ^ total;
        })",
        // a comes back from the call as it was, in the register that it has got for the product.
        R"(buffer More { ivec4 data[4]; };
        uniform Chances { ivec4 chances[2]; };
        struct Pair { int key; ivec2 values[2]; };
        Pair pairs[2];
        int table[4], total;
        int times(int a, inout ivec4 v, out int b) {
            b = a;
            float x = 1;
            for (int i = 3; i >= 0 && a > 5; i--)
                pairs[(1 ^ chances[1].z) & 1].values[a & 1] += (v * b).yw;
            return 1;
        }
        void main() {
            int a = data[0].x, b = data[0].y;
            ivec4 v = data[0];
            total = 0;
            table = int[](data[2].x, data[2].y, 3, -4);
            pairs[1] = Pair(data[0].z, ivec2[](data[3].xy, data[3].zw));
            if (data[1].x > 3 && times(a, v, a) > 0) b++;
            table[table[a & 3] & 3] = a;
            a = 1;
            data[0] = ivec4(a, b, total, pairs[1].key);
            data[2] = ivec4(table[0], table[1], table[2], table[3]);
        })",
        // The call gives its result in a free channel of b's register.
        R"(struct Pair { int key; ivec2 values[2]; };
        Pair pairs[2];
        int mixed(int a, ivec4 v, out int b) {
            b = a;
            return v.y ^ result.z;
        }
        void main() {
            int a = given.x, b = given.y;
            ivec4 v = given;
            a = mixed(1, v, b);
            pairs[1].values[findMSB(a) & 1] += v.zw;
            result = ivec4(a, b, 0, pairs[0].key);
        })",
        // A free channel of the vector's register gets another value, and the variable keeps its
        // own.
        R"(int table[4], total;
        int first(int a, inout ivec4 v, out int b) {
            b = a;
            v.w = int(uint(b) % uint(atomicAdd(result.z, table[2]) | 1));
            return int(v.x <= 0);
        }
        int second(int a, inout ivec4 v, out int b) {
            b = a;
            v.zx = ivec2(findMSB(b), v.y);
            return total;
        }
        void main() {
            ivec4 v = result;
            int a = given.x, b = given.y;
            total = 0;
            table = int[](given.z, given.w, 3, -4);
            for (int i = 1; i >= 0 && a < b; i--) {
                total += first(1, v.wzyx, table[b & 3]);
                total += second(total, v.wzyx, table[1]);
                if (v[v[v.y & 3] & 3] > a) b++;
            }
        })",
        // Either return writes main's a, in each round.
        R"(int total;
        int passed(int a, ivec4 v) {
            total ^= v.x;
            if (v.y > total) return a;
            return a;
        }
        void main() {
            int a = given.x;
            total = given.y;
            int n = 2;
            do {
                a = passed(given.z ^ n, given);
                result.x += a * 3;
            } while (n-- > 0);
            result.z = a;
        })",
        // The source has another name for it behind the call than in the function.
        R"(int total;
        int sum(int a, bool isRead) {
            int n = total * 3;
            total ^= given.w;
            if (isRead) total += n;
            return total;
        }
        void main() {
            total = given.x;
            int x = sum(given.y, false);
            result = ivec4(x, sum(77, given.x == 12), 0, 0);
        })",
        // A part of the first statement is the same in all rounds.
        R"(void main() {
            ivec4 v = given;
            int table[4] = int[](v.x, v.y, v.z, v.w);
            int n = v.y & 3;
            do {
                table[v.x & 3] = v.z * 3 + n;
            } while (n-- > 0);
            result = v + table[v.y & 3];
        })",
        // A copy of one function lies in that of another, in a loop.
        R"(int less(int a, inout ivec4 v) {
            for (int i = a & 3; i > 0; i--) v.zx = v.xy + i;
            return v.x >> 1;
        }
        int twice(int a, inout ivec4 v) {
            int n = a & 1;
            do {
                if (v.y > a) a += less(v.z, v);
                v.w += a;
            } while (n-- > 0);
            return a * 2;
        }
        void main() {
            ivec4 v = given;
            for (int i = v.x & 3; i >= 0; i--) v.y += twice(i, v);
            result = v;
        })",
        // Nothing is left of v = v.
        R"(void main() {
            ivec4 v = given;
            for (int i = v.x & 3; i >= 0; i--) {
                if ((v.y & 1) == 0) v[i] = v.z * 5;
                v = v;
                v.y += i;
            }
            result = v;
        })",
        // Nor of another one, where nothing ever comes by.
        R"(void main() {
            ivec4 v = given;
            for (int n = 0; n < (v.y & 3); n++) {
                switch (1) {
                case 0:
                    v.zx = v.xy;
                    v = v;
                case 1:
                    result.x += v[n & 3];
                }
            }
            result.y = v.x;
        })",
        // The function's first lines are mixed with what gives it v.
        R"(int sum(int a, inout ivec4 v, out int b) {
            b = a;
            for (int i = 0; i < (a & 3); i++) {
                b += v[i] * a;
                v.w ^= b;
            }
            return v.x >> b;
        }
        void main() {
            ivec4 v = given;
            int a = v.x * 3, b = v.y;
            a = sum(a + 1, v, b);
            result = v * b + a;
        })",
        // One way comes by without a value of x.
        R"(void main() {
            int x;
            if (given.x != 77) x = given.y * given.z;
            result.y = given.w * 3;
            result.z = given.w ^ 5;
            if (given.x != 77) result.x = x;
        })",
        // The inner call leaves a, to which only the outer ones assign.
        R"(void add(inout int x, int y) { x += y; }
        int mixed(int a, int n) {
            int sum = n;
            for (int i = 0; i < (n & 3); ++i) {
                add(sum, i * n);
                sum ^= a;
            }
            return sum + a;
        }
        void main() {
            int first = mixed(given.x * 3, given.y);
            result.x = mixed(given.z ^ given.x, first);
        })",
        // The loop assigns the same each time.
        R"(void main() {
            ivec4 v = given;
            if (given.x > 2) {
                int n = 2;
                do {
                    v = findLSB(given);
                } while (n-- > 0);
            }
            result = v;
        })",
        // Either return is a part of one instruction, which writes a.
        R"(int chosen(int a, ivec4 v) {
            if (a < v.x) return v.y;
            return 3;
        }
        void main() {
            ivec4 v = given;
            int a = v.x * 3;
            if (a > 2) a = chosen(a ^ 1, v);
            v = ivec4(a, v.z, a ^ v.y, v.x);
            result = v;
        })",
        // Only one way assigns what nobody reads there.
        R"(void main() {
            int x = given.x * 3;
            if (x > 5) x ^= given.z;
            if (given.y < 2) {
                x = given.z;
            } else {
                result.y = given.w ^ 5;
                result.x = x;
            }
            result.z = given.w;
        })",
        R"(void main() {
            int x = given.x * 3;
            if (x > 5) x ^= given.z;
            if (x < given.y) {
                x = given.z;
                return;
            }
            result.y = given.w ^ 5;
            result.x = x;
        })",
        // One instruction copies what were several variables, beside
        // another copy that is gone.
        R"(ivec4 data[3];
        void work() {
            int a = data[0].x, b = data[0].y;
            data[0] = ivec4(a, b, 0, data[2].x + a);
            data[1] = given * data[0].x;
        }
        void main() {
            data = ivec4[](given, given * 3, given + given.y);
            work();
            result = data[0] + data[1] * 5 + data[2] * 7;
            work();
            result += data[0] + data[1] * 5 + data[2] * 7;
        })",
        // What d has at first is computed in its register.
        R"(void main() {
            int a = given.x, b = given.y, c = given.z, d, e;
            d = a;
            e = 0;
            if (given.w == b) {
                int n = 2;
                do {
                    result.x = b;
                    d = c;
                } while (n-- > 0);
            }
            e = d;
            result.y ^= e;
        })",
        // Of all rounds one is left, which gives c the number itself.
        R"(void main() {
            int b = given.y, c = given.z;
            if ((b & 3) == 1) {
                b = 0;
                for (int n = given.x & 1; n < 2; ++n) c = b;
            }
            result.z += c;
        })",
        // v.y gets a copy of a component beside it, which is read instead.
        R"(void main() {
            int a = result.x, b = result.y, c, d;
            ivec4 v = given;
            d = a;
            if (-1 > a) {
            } else {
                b = d;
            }
            for (int n = 0; n < (given.y & 3); ++n) {
                c = v.y;
                a = v.x;
                v.x = b;
                int last = v.x;
                v.y = last;
            }
            result.x = a;
        })",
        // The loops are gone, and c has the same after one round or more.
        R"(void main() {
            int a = result.x, b = result.y, c = result.z;
            ivec4 v = given;
            if (b == a) {
                int n = 3;
                do {
                    int first = v.x;
                    c = first;
                    int i = 2;
                    do {
                    } while (i-- > 0);
                } while (n-- > 0);
            }
            v.z = c;
            v.yx = v.zw;
            a = v.y;
            result.x = a;
        })",
        // Only a copy of what an index has chosen is left.
        R"(int table[4];
        void main() {
            int a = given.x, b = given.y;
            table = int[](given.z, given.w, 3, -4);
            a = table[a & 3];
            result = ivec4(a, b, b * 3, 7);
        })",
        // The index is 0, and its element lies elsewhere.
        R"(int table[4], total;
        void main() {
            ivec4 v = given;
            total = 0;
            table = int[](result.x, result.y, 3, -4);
            table[total & 3] = v.y + 3;
            given = v * v.y;
            result = ivec4(table[0], table[1], table[2], table[3]);
        })",
        // a = a makes no difference.
        R"(void main() {
            int a = given.x;
            for (int i = 0; i < 3; i++) {
                if (given.w > i) {
                    if (given.z > i) a = given.y;
                    a = a;
                }
                result.y += a;
            }
        })",
        // The function only passes v on, before the code loads it.
        R"(int table[4], total;
        int passed(int a, inout ivec4 v, out int b) {
            b = a;
            total = table[0] * (v.x * given.z);
            if (float(a & 7) >= 2.0) return 3;
            return a;
        }
        void main() {
            int a = given.x, b = given.y, key = given.z;
            ivec4 v = result;
            table = int[](given.w, given.x, 3, -4);
            a = passed(clamp(table[3], -9, 9), v, b);
            if (a <= (-12 & total)) {
                int n = 0;
                while (true) {
                    if (++n > ((((b & -11) + v.y * a) << (v.x & 7)) & 3)) break;
                    for (int i = 0; i < 3; i++)
                        switch (key & 3) {
                        case 0:
                            b = atomicAdd(result.y, key);
                        }
                }
            }
            result = v;
        })",
        // One line gives a two values, as it is loaded where c has been.
        R"(void main() {
            int a = given.x, c = given.z;
            a = c;
            for (int n = given.x & 1; n < 3; ++n) result.y += 3;
            result.x = a;
        })",
        // For a moment, e has in its register what is for a.
        R"(void main() {
            int a = result.x, d = a, e = 0;
            ivec4 v = given;
            for (int i = 0; i < (given.y & 3); ++i) {
                int n = 2;
                do {
                    a = v.x;
                    a = a;
                    e = v.z;
                } while (n-- > 0);
                d = v.z;
            }
            result.x ^= a;
            result.y ^= d + e;
        })",
        // What reads v keeps the order that it has had.
        R"(int moved(int a, inout ivec4 v) {
            for (int i = 0; i < a; i++) v.zx = v.xy * a;
            v = v.xxzy;
            return a;
        }
        void main() {
            int a = given.x;
            ivec4 v = result;
            a += moved(a, v);
            v[a & 3] = min(a, v.x / 13);
            result = v;
        })",
        // The same, where several moves go at once.
        R"(void moved(int a, inout ivec4 v) {
            for (int i = 0; i < a; i++) v.x *= 3;
            v.zx = v.yywy.xy;
        }
        void main() {
            ivec4 v = given;
            moved(3, v);
            moved(result.x, v);
            result.x = 2;
            result = v;
        })",
        // Each round passes v on, and leaves it as it is.
        R"(int passed(int a, inout ivec4 v) {
            result.x = a * v.y;
            return v.y >> 1;
        }
        void main() {
            ivec4 v = given;
            for (int i = 0; i < 3; i++) result.y += passed(i, v);
        })",
        // Whatever the condition, v is given v.
        R"(void passed(int a, inout ivec4 v) { result.y = a; }
        void main() {
            ivec4 v = given;
            float x = 7;
            v = x > 2 ? v : v;
            passed(result.z, v);
            result = v;
        })",
        // An index chooses what changes between the call and the line that reads its result.
        R"(ivec2 values[2];
        int five(int x) { return x * 5; }
        void main() {
            int i = given.x & 1, a = five(given.y);
            values[i] += result.xy;
            result = ivec4(a, values[0], i);
        })",
        // The function's loop is gone, and so is what gives v back.
        R"(void passed(int a, inout ivec4 v) {
            int n = 0;
            while (true)
                if (++n > 3) break;
        }
        void main() {
            int a = given.x;
            ivec4 v = result;
            int table[4] = int[](given.x, given.y, 3, -4);
            switch (table[given.y & 3] & 3) {
            case 0:
                v[a & 3] = a;
                passed(v.y, v);
            }
            result = v;
        })",
        // What the function does is gone, and v is what it was.
        R"(int table[4];
        int total;
        void passed(int a, int b, inout ivec4 v) {
            total += v.y;
            table[b & 3] += a;
        }
        void main() {
            int a = 1, b = result.y;
            ivec4 v = given;
            passed(b, a, v);
            result = ivec4(a, b, 1, 1);
            given = v;
        })",
        // One load gives the vector, and others a and b.
        R"(void main() {
            int a = given.x, b = given.y;
            if (any(greaterThan(given, result))) result.x = 3;
            result.yz = ivec2(a, b);
        })",
        // The index is always 2.
        R"(void main() {
            int table[4] = int[](given.x, given.y, given.z, result.x);
            int sum = given.x * 3;
            table[findMSB(4) & 3] = sum;
            sum *= given.w;
            result = ivec4(table[0], table[1], table[2], table[3]) * sum;
        })",
        // The function gets v after a part of the new one is there.
        R"(int total;
        int changed(int a, inout ivec4 v) {
            v = ivec4(a * 3, ivec4(notEqual(given, ivec4(0, v.xw, a))).zw, 1);
            return total * v.y;
        }
        int twice(int a, inout ivec4 v) {
            int n = 2;
            do {
                for (int i = v.x & 3; i >= 0; i--) {}
                total += changed(total, v.wzyx);
            } while (n-- > 0);
            return a;
        }
        void main() {
            ivec4 v = result;
            total = twice(given.x, v);
            result = v;
        })",
        // What the call gives back comes in front of its last code, and
        // the next round begins with that.
        R"(int table[2], others[4];
        int total;
        int last(int a, out int b) {
            b = a;
            for (int i = a & 3; i >= 0; i--) total ^= i * given.y;
            return others[others[total & 3] & 3];
        }
        void main() {
            table = int[](given.x, given.y);
            others = int[](given.z, given.y, 3, given.x);
            total = 0;
            int n = 2;
            do {
                total += last(total + n, table[given.w & 1]);
            } while (n-- > 0);
            result = ivec4(total, table[0], table[1], 1);
        })",
        // v gets its components one by one, and w is the last.
        R"(void main() {
            ivec4 sum = given * 3;
            ivec4 v = sum;
            v ^= result;
            result = v;
        })",
        // n is counted down before v changes, and a copy has the old one.
        R"(void main() {
            ivec4 v = given;
            int n = 3;
            do {
                result.y ^= v.x;
                v.xy += result.xz;
            } while (n-- > 0);
            result = v;
        })",
        // The argument is computed in main's b, which gets it in the end.
        R"(int passed(int a, out int b) {
            b = a;
            return atomicAdd(result.x, 1) << (given.z & 7);
        }
        void main() {
            int a = given.x, b = given.y, n = 0;
            while (n++ < (b & 3))
                for (int i = 0; i < (a & 3); i++) a = passed(a * 5, b);
        })",
        // v.x gets its new value in front of what reads the old one.
        R"(int total;
        int changed(int a, inout ivec4 v) {
            v = ivec4(a * 3, ivec4(notEqual(given, ivec4(0, v.xw, a))).zw, v[total & 3]);
            return total * v.y;
        }
        void main() {
            ivec4 v = result;
            total = given.x;
            for (int i = v.x & 3; i >= 0; i--) total ^= v.z;
            total += changed(total, v.wzyx);
            result = v + total;
        })",
        // x gets what a has, and loses it on the next line.
        R"(int total;
        int passed(int a) {
            int n = a + 3 & 7;
            if (given.z > 2) {
                if (n == given.x) n = given.w & 15;
                total += n;
            }
            total ^= given.w * 3 + 5;
            return a;
        }
        void main() {
            total = given.z;
            int x = passed(given.x);
            x += passed(given.y);
            result = ivec4(x, total, 1, 2);
        })",
        // The first call's last line comes behind the second one's first.
        R"(ivec4 kind;
        int total;
        void passed(int a, int x) {
            int n = a + 3 & 7;
            for (int i = 0; i < 3; ++i) {
                total += 7;
                if (given.z > 2) {
                    if (n == given.x && x < given.w) {
                        n = given.w & 15;
                        kind.w ^= given.y;
                    }
                    x = total * given.x;
                }
            }
            kind.w ^= given.z + 2;
        }
        void main() {
            int x = given.w;
            total = given.z;
            kind = result;
            passed(given.x, x);
            passed(given.y, x);
            result = kind + x;
        })",
        // What the call gives is copied to v.x only after the next line.
        R"(int sum(int x, int y) { return x * y + 1; }
        void main() {
            ivec4 v = given;
            v.x = sum(v.x, v.y);
            v.w = (v.z / 3) * result.x + v.x;
            result = v * sum(v.z, 3);
        })",
        // b has what the line computes for a, on its way to main's b.
        R"(int passed(int a, inout ivec4 v, out int b) {
            b = a;
            v[v.y & 3] = v.y;
            return atomicAdd(result.x, 1) << (v.z & 7);
        }
        void main() {
            int a = given.x, b = given.y;
            ivec4 v = given;
            while ((a & 3) != 0) {
                a = passed(a * 3, v, b);
                result.y = b;
            }
            result.z = a + b;
        })",
        // The first round adds 0, and one line has two statements.
        R"(uniform Chances { int chance; };
        void main() {
            ivec4 v = given;
            int total = v.z, k = v.y;
            if (v.x > 3) total ^= chance;
            for (int i = 0; i < 3; i++) { total += i;
                v.w ^= k;
                k = v.z;
                if ((total & 1) == 0) k = v.x / v.y;
                result[k & 3] = chance + sign(v.y);
            }
        })",
        // i has a copy in its place before all that should see it.
        R"(uniform Chances { int chance; };
        int total;
        void main() {
            int b = given.y;
            ivec4 v = given;
            total = 0;
            for (int i = 0; i < 3; i++) { total += i;
                if (((total ^ v.z) & 1) == 0) {
                    v.zx = ivec2(chance / 3, v.y);
                    if (total++ > total % (b & 7 | 1)) { result.w = v.x; return; }
                }
            }
            result.x = total;
        })",
        // total is 0 before the only call, and then what a is.
        R"(uniform Chances { ivec4 chance; };
        int total, table[4], sum;
        int add(inout int x, int y) { x += y; return x - y; }
        int first(int a, inout ivec4 v, out int b);
        void work() {
            int a = given.x, b = given.y;
            ivec4 v = given;
            total = 0;
            a = first(chance.x, v, b);
            result.w = b;
        }
        int first(int a, inout ivec4 v, out int b) {
            b = a;
            float y = float(b & 3);
            total ^= b;
            if ((clamp(y * 0.0, -9.0, 9.0) < 1.0) != (chance.y > 2)) {
                if (v.y > chance.z) {
                    v[(b ^ chance.z) & 3] = given.w;
                    if (v.z > 3) return 1;
                }
                table[(add(sum, 2) ^ chance.w) & 3] = chance.z;
            }
            return total;
        }
        void main() {
            sum = given.y * 3;
            work();
        })",
        // The line has its sum before what the call gives an element.
        R"(int table[4], total;
        int first(int a, out int b) {
            b = a;
            if ((total & 1) == 0) return bitCount(a ^ result.x);
            return ~a ^ result.y;
        }
        void main() {
            ivec4 v = given;
            total = v.x;
            table = int[](v.y, v.z, v.w, -4);
            total += first(v.x * 3, table[v.y & 3]);
            if ((total++ ^ result.x) > 2) {
                result.w = total;
                return;
            }
            result = ivec4(table[0], table[1], table[2] ^ table[3], total);
        })",
        // An inlined function changes two variables for each other.
        R"(int swap(inout int a, inout int b) {
            int c = a;
            a = b;
            b = c;
            return a * 3;
        }
        void main() {
            int a = given.x, b = given.y * 5;
            int c = swap(a, b);
            c += a * b;
            result = ivec4(a, b, c, 1);
        })",
        // The element that an index chooses is put beside b.
        R"(void main() {
            int a = given.x, b = given.y, total;
            int table[4] = int[](given.z, given.w, 3, -4);
            total = table[b & 3];
            result = ivec4(a, b, a ^ b, total);
        })",
        // The element gets the x that it may have had, which the call's
        // result has, too.
        R"(struct Pair { int key; ivec2 values; };
        int take(int a, inout Pair pair) {
            pair = Pair(a, given.xw);
            return pair.values.x;
        }
        void main() {
            int a = given.x, b = given.y;
            Pair pairs[2] = Pair[](Pair(b, given.xy), Pair(a, given.zw));
            a += take(a, pairs[b & 1]);
            result.z ^= pairs[1].values.x;
            result.y = a;
        })",
        // One vector computes y and w, which the next round has as z.
        R"(void main() {
            ivec4 v = given;
            int n = given.x;
            for (int i = 0; i < 3; ++i) {
                v = ivec4(1, n * given.y, v.w, 8 ^ given.z);
            }
            result.x = 3;
            result.y = v.z * 7;
            result.z = v.y;
        })",
        // The function's n is the same in each round.
        R"(int sum;
        int added(int a) {
            int n = given.z + 2 & 7;
            if (n > a) sum += n;
            return a * 3;
        }
        void main() {
            int a = given.x;
            sum = given.y;
            for (int i = 0; i < 3; i++) a = added(a) ^ i;
            result.x = sum + a;
        })",
        // Behind the element, the call gives the whole v back.
        R"(int one(inout int b, inout ivec4 v) { return v.xy == v.zw ? 1 : 2; }
        void main() {
            int a = given.x;
            ivec4 v = given + 1;
            int d = one(v[a & 3], v.wzyx);
            result.x = d;
            result.y = one(v.z, v.yxwz);
            result.z = one(a, v);
        })",
        // The line of the call has assigned to total, which is not what the call gives.
        R"(int total;
        int added(int a) {
            int b = a ^ total;
            if (b > 3) b = given.w;
            return b * total;
        }
        void main() {
            total = given.x * 3; result.x = added(given.y);
            total = given.z * 5; result.y = added(given.w);
            result.z = total;
        })",
        // For some inputs the line changes the total, and then goes on.
        R"(int total;
        void main() {
            int a = given.x, b = given.y;
            total = b;
            result.z = (given.z > 3 ? a : (total += total)) & (given.w > a ? a / 3 : 1);
            result.x = b;
        })",
        // All calls read the same noise, and change the caller's v.
        R"(layout(std140) uniform Noise { ivec4 noise; };
        int total;
        int turn(int a, inout ivec4 v) {
            v = (v.wzyx * a) ^ noise;
            return a ^ noise.z;
        }
        int sum(inout ivec4 v) {
            int a = 0;
            for (int i = given.x & 7; i >= 0; i--) {
                total += 3;
                int n = i;
                if ((v.x & 3) == 0) continue;
                do a += turn(a, v);
                while (n-- > 0);
            }
            return a;
        }
        void main() {
            ivec4 v = given;
            total = 0;
            result.x = sum(v);
            result.y = sum(v) + v.x + total;
        })",
        // All but z have the same, as the call gives it to them, and only w is computed.
        R"(ivec4 turned(ivec4 v) {
            v *= given.yzwx;
            return v.wwxw;
        }
        void main() {
            ivec4 v = turned(given) * 3;
            result = v.wwww;
            result.x = given.z * 2;
            result.y += v.w;
        })",
        // There, only one of two ways does.
        R"(ivec4 turned(ivec4 v) {
            v *= given.yzwx;
            if (v.x > 9) return v;
            return v.wwxw;
        }
        void main() {
            ivec4 v = turned(given) * 3;
            result = v.wwww;
            result.x = given.z * 2;
            result.y += v.w;
        })",
        // The first call passes the same for y and w, so one product is enough for it.
        R"(int sum;
        ivec4 turned(ivec4 v) {
            ivec4 row = v.wzyx * 3;
            sum += row.x;
            result.w += sum;
            result.z ^= sum;
            return row;
        }
        void main() {
            sum = given.x;
            ivec4 v = turned(given.xyzy);
            result.x = v.x;
            v = turned(given);
            result.y = v.x ^ v.z;
        })",
        // There, it takes long to compute what is the same for y, z and w.
        R"(ivec4 color;
        int f(ivec4 v) {
            ivec4 row = (v.zwwy * 3 ^ 5) * 7 ^ 9;
            row = (row * 3 ^ 1) * 5 ^ 6;
            color = (row * 9 ^ 2) * 3 ^ 4;
            result.x ^= v.x;
            return v.x + given.w;
        }
        void main() {
            result.y = f(given.xxzx);
            color = color * given.x;
            result.z = color.x ^ color.w;
            result.w = f(given);
            result.z ^= color.y;
        })",
        // The calls are too deep for the chip, so some go late. By then x stays where the last
        // round has left it, and nothing is copied there and back.
        R"(int data;
        int addTo(inout int x, int y) { x += y; return x * y; }
        int work(int y) {
            int b = 0;
            for (int i = 0; i < 3; i++) b ^= addTo(data, y);
            return b;
        }
        int outer(int y) { return work(y) * y; }
        int most(int y) { return outer(y) ^ y; }
        void main() {
            data = given.x;
            result.x = most(given.z);
        })",
        // Nobody but the last line reads a, whose vector must not take the place of the result.
        R"(int table[4];
        int f(int a, out int b) {
            b = a;
            return result.x ^ given.z;
        }
        void work() {
            int a = given.x, b = given.y;
            table[b & 3] = a;
            a = f(table[a & 3], b);
            result = ivec4(a, b, 3, 4);
        }
        void outer() { work(); }
        void most() { outer(); }
        void main() { most(); })",
        // The call leaves its result in a register that no variable has, and the copy of the
        // function in another one.
        R"(int f() { return given.x ^ given.z; }
        void work() {
            int b = given.y, a = f();
            result = ivec4(a, b, 3, b * 5);
        }
        void outer() { work(); }
        void most() { outer(); }
        void main() { most(); })",
        // Each round loses the first assignment, but none before it comes.
        R"(int data;
        int addTo(inout int x, int y) {
            x += y;
            x ^= given.y;
            return x * y;
        }
        int work(int y) {
            int b = 0;
            for (int i = 0; i < 3; i++) b ^= addTo(data, y);
            return b;
        }
        int outer(int y) { return work(y) * y; }
        int most(int y) { return outer(y) ^ y; }
        void main() {
            data = given.x;
            result.x = most(given.z);
        })",
        // One line has two calls, each with an argument of its own for y.
        R"(int mixed(int x, int y) { x += y; return x * y; }
        void work(int a) {
            result[mixed(given.x, a ^ given.y) & 3] = mixed(given.y, a & 3 ^ given.w) ^ result.z;
        }
        void main() {
            work(given.x * 5);
            for (int i = given.y & 3; i >= 0; i--) work(i);
        })",
        // One call on the line gives data its value, and the next one finds that.
        R"(int data, total;
        int addTo(inout int x, int y) { x += y; return x - y; }
        int mixed(int a) {
            total ^= a * 3;
            total += a / 7;
            return total ^ a;
        }
        void main() {
            data = given.x;
            total = 0;
            for (int i = given.y & 3; i >= 0; i--) total += mixed(addTo(data, given.z ^ i));
            result.xy = ivec2(data, total);
        })",
        // The jump out of the first case lies on the line of the next one.
        R"(void main() {
            int total = given.w * 5, kept = given.x * 7;
            for (int i = given.z & 7; i >= 0; i--) {
                switch ((given.z ^ i) & 1) {
                default:
                    if (given.y < 3) total *= 3;
                    break; case 1: total ^= given.y;
                }
            }
            result.x = kept ^ total;
        })",
        // What data has from the round before is no result that the line's calls are yet to give.
        R"(int data;
        int mixed(int x, int y) { x ^= y * 3; return x * 5; }
        void main() {
            int b = 0;
            data = given.x;
            for (int i = given.z & 7; i >= 0; i--) {
                if (given.w < i) b ^= mixed(data ^= i, given.y);
                data ^= mixed(mixed(i, given.y), given.w);
            }
            result.xy = ivec2(data, b);
        })",
        // The first call ends the value that data.z and kept.z share, and nobody reads the new one.
        R"(ivec4 data;
        int addTo(inout int x, int y) {
            for (int i = y & 3; i >= 0; i--) x = x * 5 ^ y;
            return x - y;
        }
        void main() {
            ivec4 kept = given * 3;
            data = kept;
            result.x = addTo(data.x, addTo(data.z, given.y) ^ given.w) ^ given.x;
            result.y = addTo(data.x, given.z);
            result.zw = kept.zx * kept.wy;
        })",
        // The second call finds x where the first one has left it.
        R"(int f(int v, inout int x) {
            for (int i = given.z & 3; i >= 0; i--) {
                x = x * 5 ^ v;
            }
            return v * 3;
        }
        int outer(int v, inout int x) { return f(v ^ given.z, x) ^ given.x; }
        void main() {
            int x = given.x * 3, v = given.y;
            ivec2 row[2] = ivec2[](given.zw, ivec2(x, v));
            v = outer(given.z, x);
            v = outer(v * x ^ row[given.w & 1].x, x);
            result.xy = ivec2(v, x);
        })",
        // The jump at the end of the block stands for the copy of a, too.
        R"(void main() {
            int a = given.x, b = 0;
            ivec4 v = given;
            for (int i = v.w & 7; i >= 0; i--) {
                if ((i & 1) == 0) {
                    v.y += i;
                    a = a;
                    b = abs(v.y);
                } else {
                    v.z += a;
                }
                b = v.y ^ a;
                a = v.x ^ b;
            }
            result = ivec4(a, v.yzw);
        })",
        // The first call gives the element back as it was.
        R"(int next(inout int a) {
            result.x = a ^ 5;
            return a;
        }
        void main() {
            int t[4] = int[](given.x, given.y, given.z, 7);
            int x = next(t[given.w & 3]) + next(t[given.w & 3]);
            result.y = x;
            result.z = t[0] + t[1] * 3 + t[2] * 7 + t[3];
        })",
        // Both ways from the continue begin the next round, in which v is another one.
        R"(void turn(int a, inout ivec4 v, out int b) {
            b = a;
            v = v.yzwx ^ given;
        }
        void work(inout ivec4 v, out int b) {
            int n = 0;
            b = given.x;
            if (given.z > 0) {
                while (++n < 3) {
                    switch (b) {
                        case 1:
                            if ((given.w & 1) == 0) continue;
                            break;
                        default:
                            turn(v.w, v, b);
                    }
                }
            } else {
                b = 1;
            }
        }
        void main() {
            int b;
            ivec4 v = given;
            work(v, b);
            result = v;
        })",
        // Of the first call nothing is left, and it gives v back as it was.
        R"(uniform Chances { ivec4 chances[4]; };
        int rounds, table[4];
        void turn(inout ivec4 v) {}
        void turned(inout ivec4 v) {
            v = v.yzwx ^ chances[rounds & 3];
        }
        int work(int a, inout ivec4 v) {
            ++rounds;
            if ((chances[rounds & 3].y & 1) == 0) {
                int n = 0;
                while (true) {
                    if (++n > 2) break;
                    ++rounds;
                    switch (a & 3) {
                        case 0:
                            turn(v);
                        case 1:
                            if ((chances[rounds & 3].y & 1) == 0) continue;
                            break;
                        default:
                            if ((chances[rounds & 3].y & 1) == 0) return 0;
                            turned(v);
                    }
                }
            } else {
                table[v.x & 3] = 1;
            }
            return v.y;
        }
        void main() {
            int a = given.x;
            rounds = 0;
            ivec4 v = given;
            if (given.y > 0) {
                a = work(a, v);
                turn(v);
            }
            result = v;
        })",
        // The first call on the line gives another item, before the second one runs.
        R"(struct Item { int key; ivec2 at; };
        Item items[2];
        int next(out Item item, int a) {
            item = Item(a, given.xy);
            return a ^ given.z;
        }
        void main() {
            items = Item[](Item(given.x, given.yz), Item(given.w, given.zx));
            int a = next(items[given.x & 1], next(items[given.w & 1], given.y));
            result = ivec4(a ^ items[0].key, items[1].at + items[0].at, items[1].key);
        })",
        // The second call gets the element that the first one has given by the same index.
        R"(struct Item { int key; ivec2 at; };
        Item items[2];
        int total;
        int next(Item item, out ivec2 at) {
            at = item.at;
            for (int i = total & 3; i >= 0; i--) total += i ^ given.w;
            return at.x;
        }
        void main() {
            total = given.w;
            int n = given.x;
            items = Item[](Item(given.x ^ 5, given.yz ^ 7), Item(given.w, given.zx ^ 9));
            next(items[1], items[n & 1].at);
            next(items[n & 1], items[0].at);
            result = ivec4(items[1].at, items[0].key, total);
        })",
        // Both lines read the same item, and what the second one reads is needed for nothing.
        R"(struct Item { int key; ivec2 at; };
        Item items[2];
        void main() {
            items = Item[](Item(given.x, given.yz), Item(given.w, given.zx));
            int n = items[given.x & 1].at.x;
            ivec2 v = items[given.x & 1].at;
            result.x = n;
            int product = v.x * n;
            result.x = n;
            product = given.y;
            result.y = product;
        })",
        // Behind the call, the line also copies the variable to itself.
        R"(struct Box { ivec4 v; int n; };
        Box box;
        int next(int a) {
            return a ^ box.n;
        }
        void main() {
            box = Box(given, given.x ^ given.y);
            box.v.x = next(given.z); box = box;
            box.n = next(given.w);
            result = box.v.yzwx + box.n;
        })",
        // Both choices are the same item, so the other one has it, whatever that is.
        R"(struct Item { int key; ivec2 at; };
        Item item, other;
        void change(int i) {
            if ((given.y >> i & 1) == 0) {
                item.key = result.y;
                other = (given.z >> i & 1) == 0 ? item : item;
            }
        }
        void main() {
            int n = given.x;
            item = other = Item(given.x ^ 5, given.yz);
            for (int i = n & 3; i > 0; i--) {
                n = other.key;
                change(i);
            }
            n = given.y;
            result = ivec4(item.key, item.at, n);
        })",
        // w = w changes nothing, even if its code was gone before that of the swap in main.
        R"(int rounds, n, item, items[2];
        ivec4 v, w;
        int change(int k) {
            rounds++;
            if ((given.x >> rounds & 1) == 0) return item;
            if ((given.y >> rounds & 1) == 0) {
                n++;
                { ivec4 old = v; v = w; w = old; } { ivec4 old = v; v = w; w = old; }
            }
            w = w;
            return items[k & 1];
        }
        void main() {
            int k = given.z, other;
            n = 0;
            rounds = 1;
            v = given.wzyx;
            w = given * 3;
            item = given.x;
            items = int[](given.y, given.z);
            for (int i = given.w & 3; i > 0; i--) other = change(k);
            { ivec4 old = v; v = w; w = old; }
            item = change(k);
            result = w ^ item * 5 ^ n;
        })",
        // Nobody reads at.x any more, and the index that chooses an item for it leads to no key.
        R"(struct Item { int key; ivec2 at; };
        Item items[2];
        int next(int n) {
            for (int i = n & 3; i >= 0; --i) result.x ^= n * i;
            return n * 3;
        }
        void main() {
            items = Item[](Item(given.x, given.yz), Item(given.w, given.zx));
            int n = next(given.x);
            result.z = items[n & 1].key;
            items[given.z & 1] = Item(given.w, given.xy * 5);
            n = next(given.y);
            result.y = items[0].key ^ items[1].at.y ^ n;
        })",
        // An inlined function has a box of its own, where an index to its items leads to no v.
        R"(struct Item { int key; ivec2 at; };
        struct Box { Item items[2]; ivec4 v; };
        Box box, crate;
        int k;
        void change(inout Box box) {
            for (int i = k & 3; i > 0; i--) box.items[k & 1] = crate.items[0];
            crate = box;
            k += given.y;
            crate.v += box.v * k;
        }
        void main() {
            k = given.z;
            box = Box(Item[](Item(given.x, given.zw), Item(given.w, given.yx)), given * 3);
            for (int i = given.w & 3; i > 0; i--) {
                crate = box;
                for (int j = 0; j < 3; ++j) change(box);
                k ^= i;
            }
            result = crate.v;
        })",
        // Of the swaps in each round, only all[1] = all[1] is left, with the place of one of them.
        R"(struct Item { int key; ivec2 at; };
        #define SWAP { Item old = items[0]; items[0] = all[1]; all[1] = old; }
        int rounds = 0, k = 0;
        Item items[2], all[2], chosen[2];
        void choose(Item items[2]) {
            rounds += 3;
            for (int i = 0; i < 3; ++i)
                chosen[0] = (given.x >> rounds & 1) == 0 ? all[k & 1] : items[given.z & 1];
        }
        void main() {
            items = Item[](Item(given.x, given.yz), Item(given.w, given.zx));
            all = Item[](Item(given.z, given.wx), Item(given.y, given.xw));
            chosen = all;
            for (int i = given.y & 3; i > 0; --i) {
                SWAP
                for (int j = 0; j < 3; ++j) SWAP
                if ((given.y >> rounds & 1) == 0) choose(all);
            }
            chosen[given.x & 1].key += given.w;
            result = ivec4(chosen[1].at, 0, k);
        })",
        // An element keeps its value until the store that is in front of the call.
        R"(int items[2], total;
        void add() {
            total += given.w ^ total * 3;
        }
        void change() {
            for (int i = given.x & 3; i >= 0; i--) {
                items[total & 1] = total; add();
            }
        }
        void main() {
            items = int[](given.x, given.y);
            total = given.z;
            change();
            result = ivec4(items[0], items[1], total, 0);
        })",
        // In the first round, a is k, and so is b behind the swap.
        R"(void main() {
            int k = given.x, a = given.z, b = given.w, total = given.y;
            for (int i = 0; i < 3; ++i) {
                k++;
                a = i + k;
                total += given.z * 5;
                int old = a;
                a = b;
                b = old;
                total ^= k;
            }
            b = 5;
            result = ivec4(k, total, a, 0);
        })"};
    const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}};
    for (const std::string& code : codes) {
        const std::string text = "buffer Data { ivec4 given, result; };\n" + code;
        const frontend::Shader shader = translated(frontend::Stage::Compute, text);
        DebuggerViews views;
        for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}}) {
            const CompileSetup setup = {
                .chip = useChip("full"), .input = input, .runs = 6, .driverOptions = driverOptions};
            EXPECT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "") << code;
            EXPECT_EQ(views.missed, 0u) << driverOptions << code;
        }
        EXPECT_EQ(legacyErrs(text, input, 6, &views), "") << code;
        EXPECT_GT(views.found, 0u);
        EXPECT_EQ(views.missed, 0u) << "legacy" << code;
    }
}

TEST(Debugger, FindsWhatTheCallerHasComputedLikeTheFunction) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::pair<frontend::Stage, std::string> sources[] = {
        // Nobody reads m in the function, whose caller has the same x for later.
        {frontend::Stage::Compute, R"(
        buffer Data { ivec4 given, result; };
        void turn(int a) {
            float x = float(a & 7);
            mat2 m = mat2(x, 1, -2, 3);
            for (int i = 0; i < 3; i++) {
                x = dot(m[a & 1], vec2(1, -1));
                result.y ^= a;
            }
        }
        void main() {
            int a = given.x;
            float x = float(a & 7);
            if ((given.y & 3) != 0) {
                if ((given.z & 3) == 0) return;
                turn(a);
            }
            result.x = int(x);
        })"},
        // Both compute n from an input.
        {frontend::Stage::Vertex, R"(
        in ivec4 given;
        flat out ivec4 passed;
        int sum;
        int added(int a) {
            int n = given.w + 1 & 7;
            float x = sqrt(float(a));
            sum += int(x);
            for (int i = n & 3; i >= 0; --i) x += 1.5;
            return sum ^ 3;
        }
        void main() {
            sum = given.x;
            int n = given.w + 1 & 7;
            int a = added(given.z);
            a = added(a);
            passed = ivec4(a + n, sum, 0, 0);
            gl_Position = vec4(1);
        })"},
        // Each call of turn() gets the x that its caller has got, whatever that is.
        {frontend::Stage::Fragment, R"(
        in vec4 pos;
        out vec4 color;
        float turn(vec4 v, inout float x) {
            if (x < v.y) v.z = floor(v.y * 4.0);
            x = floor(v.x * 4.0);
            color = floor(v * 4.0);
            return x;
        }
        float pass(vec4 v, inout float x) {
            return turn(v, x);
        }
        void main() {
            float x = pos.x;
            pass(pos, x);
            pass(color, x);
            color.x += x;
        })"},
        // Both compute row[0] from v, which the second call gives another value.
        {frontend::Stage::Fragment, R"(
        in vec4 place; flat in ivec4 given;
        layout(location = 0) out vec4 color; layout(location = 1) out ivec4 kind;
        vec4 turned(vec4 v) {
            vec4 row[2] = vec4[](v.wzyx - 0.75, v.yzwx);
            switch (given.w & 1) {
            case 0: kind.x = 1; break;
            default: if (given.x > 3) {
                kind.y ^= 5;
                v = floor(row[given.z & 1]);
            }
            }
            return row[1];
        }
        void main() {
            vec4 v = floor(place * 4.0);
            color = v;
            kind = given;
            vec4 row[2] = vec4[](v.wzyx - 0.75, v.yzwx * 1.25);
            v = floor(turned(color));
            v = floor(turned(row[0]));
            color = v;
        })"}};
    for (const auto& [stage, text] : sources) {
        const frontend::Shader shader = translated(stage, text);
        for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}}) {
            const CompileSetup setup = {.chip = useChip("full"),
                                        .input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}},
                                        .runs = 40,
                                        .driverOptions = driverOptions};
            SCOPED_TRACE(testing::Message() << driverOptions << text);
            expectAllFound(shader, setup);
        }
    }
}

TEST(Debugger, FindsAnInputThatACallPassesOn) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::string texts[] = {
        // The function copies the input, and then begins with a loop of which nothing is left.
        R"(in ivec4 given;
        flat out ivec4 passed;
        int first(int a, inout ivec4 v) { return a; }
        void work() {
            ivec4 v = given;
            int n = 0;
            do {
                for (int i = given.x; i >= 0 && v.x > 1; i--) {}
            } while (n-- > 0);
            int a = first(given.x, v);
            passed = v;
        }
        void main() {
            work();
            gl_Position = vec4(1);
        })",
        // The output has it already when the function passes it on.
        R"(in ivec4 given;
        flat out ivec4 passed;
        uniform ivec4 noise;
        void work() {
            ivec4 v = given;
            passed = v;
        }
        void main() {
            passed = given;
            work();
            passed ^= noise;
            gl_Position = vec4(1);
        })"};
    for (const std::string& text : texts)
        for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}}) {
            const frontend::Shader shader = translated(frontend::Stage::Vertex, text);
            DebuggerViews views;
            const CompileSetup setup = {
                .chip = useChip("full"), .runs = 4, .driverOptions = driverOptions};
            EXPECT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "");
            EXPECT_GT(views.found, 0u);
            EXPECT_EQ(views.missed, 0u) << driverOptions << text;
        }
}

// A line may copy a structure in several steps, and a debugger may look between them.
TEST(Debugger, FindsWhatACopyIsStillToGive) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Compute, R"(
        buffer Data { ivec4 data[4]; };
        struct Pair { int key; ivec2 values[2]; };
        Pair pairs[2];
        void main() {
            int a = data[0].x, b = data[0].y;
            ivec4 v = data[1];
            pairs[0] = pairs[1] = Pair(data[0].z, ivec2[](data[3].xy, data[3].zw));
            int n = 0;
            while (true) {
                if (++n > a) break;
                if (a > v[b & 3]) {
                    v.zx = data[0].xy;
                    v[0] = pairs[1].key;
                    if (any(greaterThan(false == (a < b) ? -v.ywww : v, v))) break;
                }
                pairs[a + atomicAdd(data[1].y, a) & 1] = pairs[0];
            }
        })");
    const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}, .seed = 840053};
    DebuggerViews views;
    const CompileSetup setup = {.chip = useChip("full"), .input = input, .runs = 4};
    EXPECT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "");
    EXPECT_GT(views.found, 0u);
    EXPECT_EQ(views.missed, 0u);
}

TEST(Debugger, FindsTheElementsOfAnArrayOfBlocks) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::string text = R"(
        layout(std140) uniform Scene { vec4 fog; ivec4 places[2]; } scenes[3];
        buffer Data { ivec4 a, b; } datas[2];
        buffer Result { ivec4 result; };
        void main() {
            int i = datas[0].a.x & 1;
            result = scenes[i].places[1] + scenes[2].places[0] + datas[1].b;
            result += ivec4(scenes[1].fog) * i;
        })";
    // One door knows a block by its instance, the other by itself.
    EvalInput input = {.memory = {{"Result", numberedWords(4)}}};
    for (const std::string element : {"[0]", "[1]", "[2]"}) {
        const uint32_t first = 100 * input.memory.size();
        input.memory["scenes" + element] = input.memory["Scene" + element] =
            numberedWords(12, first);
        input.memory["datas" + element] = input.memory["Data" + element] = numberedWords(8, first);
    }
    const frontend::Shader shader = translated(frontend::Stage::Compute, text);
    EXPECT_EQ(debuggerErrs(shader.nur.get(), {.chip = useChip("full"), .input = input}), "");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Compute, text}});
    ASSERT_EQ(program.link(flags), ztSTATUS_OK);
    EXPECT_EQ(debuggerErrs(shader.nur.get(), program, input, 1), "");
}

// The first function reads an element, for which the compiler moves the others to where they are.
// The second program gets two results from one function, of which the first must not be taken for
// the second.
TEST(Debugger, KnowsWhatACallLeavesAlone) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::string block = "buffer Data { ivec4 data[4]; };\n";
    const std::string element = block + R"(int table[4];
        int total;
        void turn(int a, inout ivec4 v) {
            int n = 0;
            while (true) {
                if (++n > (v.w & 3)) break;
                v[v.y & 3] = a;
            }
            total ^= table[a & 3];
        }
        void main() {
            ivec4 v = data[1];
            total = data[0].x;
            table = int[](data[2].x, data[2].y, 3, data[3].z);
            for (int i = v.x & 3; i >= 0; i--) {
                turn(v.z, v);
                if (v.y > 3) turn(i, v);
            }
            data[0] = v + total;
            data[2] = ivec4(table[0], table[1], table[2], table[3]);
        })";
    const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}, .seed = 1};
    DebuggerViews views;
    const frontend::Shader shader = translated(frontend::Stage::Compute, element);
    EXPECT_EQ(debuggerErrs(shader.nur.get(), {.chip = useChip("full"), .input = input, .runs = 4},
                           &views),
              "");
    EXPECT_EQ(legacyErrs(element, input, 4, &views), "");
    EXPECT_GT(views.found, 1000u);
    EXPECT_EQ(views.missed, 0u);

    // What a function computes stays known while another one that it calls makes calls.
    const std::string layers = block + R"(
        int addTo(inout int x, int y) { x += y; return x - y; }
        int twice(int a, inout ivec4 v) {
            int b = a;
            v.x += addTo(b, 3);
            return b * v.y;
        }
        void work() {
            ivec4 v = data[1];
            int table[2] = int[](v.x, v.y * 3);
            int b = twice(v.w, v);
            table[v.y & 1] = b;
            b += twice(v.z, v);
            data[0] = v + b + table[b & 1];
        }
        void main() { work(); })";
    views = {};
    EXPECT_EQ(legacyErrs(layers, input, 4, &views), "");
    EXPECT_GT(views.found, 200u);
    EXPECT_EQ(views.missed, 0u);

    // What a function passes on comes back as it was.
    const std::string passed = block + R"(
        int table[4];
        int total;
        void turn(int a, inout ivec4 v) {
            int n = 0;
            while (true) {
                if (++n > (a & 3)) break;
            }
        }
        int f0(int a, inout ivec4 v, out int b) {
            b = a;
            int n = 0;
            do {
                turn(a, v);
            } while (n-- > 0);
            switch (data[0].z & 3) {
                case 0:
                    n = 0;
                    while (true) {
                        if (++n > (data[2].z & 3)) break;
                        for (int i = 0; i < 3; i++) total += i;
                    }
                    n = 0;
                    while (true) {
                        if (++n > (b & 3)) break;
                        for (int i = data[2].x & 3; i >= 0; i--) table[i] ^= a;
                    }
            }
            return v.x > v.y ? b : v.z;
        }
        void main() {
            int a = data[0].x, b = data[0].y;
            ivec4 v = data[1];
            total = 0;
            int n = 2;
            do {
                a = f0(v.y, v, b);
            } while (n-- > 0);
            data[1] = v;
        })";
    views = {};
    const frontend::Shader passing = translated(frontend::Stage::Compute, passed);
    EXPECT_EQ(debuggerErrs(passing.nur.get(), {.chip = useChip("full"), .input = input, .runs = 4},
                           &views),
              "");
    EXPECT_GT(views.found, 100u);
    EXPECT_EQ(views.missed, 0u);

    // Neither does it get lost in many calls within calls.
    std::string nested = block + R"(ivec4 given;
        int turn0(inout ivec4 v) {
            int n = v.x;
            do {
                v[v.y & 3] += given.x;
                n ^= v.z;
            } while (n-- > 99);
            return n;
        })";
    for (uint32_t i = 1; i <= 5; ++i) {
        const std::string inner = "turn" + std::to_string(i - 1) + "(v);\n";
        nested += "int turn" + std::to_string(i) + R"((inout ivec4 v) {
            int n = v.y;
            do {
                n ^= )" +
                  inner + R"(
                if (n > 99) {
                    n += )" +
                  inner + "n += " + inner + "n += " + inner + R"(
                }
                n += given.y;
            } while (n-- > 99);
            return n;
        })";
    }
    nested += R"(
        void main() {
            ivec4 v = data[1];
            given = data[0] * 5;
            int n = turn5(v);
            data[0] = v + n;
            data[1] = given;
        })";
    views = {};
    const frontend::Shader turning = translated(frontend::Stage::Compute, nested);
    EXPECT_EQ(debuggerErrs(turning.nur.get(), {.chip = useChip("full"), .input = input, .runs = 3},
                           &views),
              "");
    EXPECT_GT(views.found, 1000u);
    EXPECT_EQ(views.missed, 0u);

    const std::string results = block + R"(void main() {
            ivec4 v = data[1];
            int n = 2;
            do {
                v = findLSB(data[0]);
                data[3].x += v.y + n;
            } while (n-- > 0);
            ivec4 w = findLSB(data[2]);
            data[2].z = v.x;
            data[1] = v + w;
        })";
    EXPECT_EQ(legacyErrs(results, input, 4), "");
}

// The legacy linker must not drop an assignment to an element for nobody reading it, and keep
// others that an index may bring there.
TEST(Debugger, ShowsNoElementThatLacksAnAssignment) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::string text = R"(buffer Data { ivec4 given, result; };
        void main() {
            ivec4 a[3];
            a[0] = given;
            a[1] = given.wzyx + 3;
            a[2] = given * 5;
            a[given.x & 1].y = 7;
            int x = a[0].y;
            result = a[0] + a[2] * x;
        })";
    EXPECT_EQ(legacyErrs(text, {.memory = {{"Data", numberedWords(8, 10)}}}, 1), "");
}

TEST(Debugger, ShowsNoValueOfAnotherLineOrCopy) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::string texts[] = {
        // The call's b is there before it changes total.
        R"(int table[4], total;
        int change(int a, out int b) {
            b = a;
            total ^= 1 ^ given.x;
            return given.z;
        }
        void main() {
            int a = given.x, b = given.y, n = given.z & 3;
            total = given.w;
            table = int[](a, b, n, 4);
            do {
                table[b & 3] = total;
                a = change(findMSB(table[total & 3]) ^ given.y, b);
            } while (n-- > 0);
            result = ivec4(a, b, total, table[1]);
        })",
        // The last line lends its instruction, which writes v, a part of the first value.
        R"(void main() {
            ivec4 v = given;
            for (int i = 0; i < (given.y & 3); i++)
                if (given.z > 1) {
                    v = -ivec4(2, 1, -1, 7);
                    v[given.x & 3] = abs(v.y >> 1);
                    v.zx = ivec4(2, 1, -1, 7).xy;
                }
            result = v;
        })",
        // Nobody reads what turn() gives to a, and the sum comes later than the place of that.
        R"(int total;
        void turn(int a, inout ivec4 v) {
            total ^= a;
            for (int i = 0; i < 3; i++) {
                total += i;
                a = total;
                v = max(ivec4(given.x, v.wy, 1), v);
            }
        }
        int count(inout ivec4 v) {
            int n = 0;
            do {
                turn(given.y, v);
                if (any(greaterThan(v, v.wxyz)))
                    if ((total & 1) == 0) return 2;
            } while (n-- > 0);
            return 3;
        }
        void main() {
            ivec4 v = given;
            total = 0;
            result = v * count(v);
        })",
        // The calls are too deep for the chip, so last() is copied to where it is called.
        R"(
        #define TWICE(f, g) int f(int a) { int b = g(a) * 3; if (b > given.x) b += g(b); return b * a; }
        int low(int a) { int b = a * 3; if (b > given.x) b += 2; return b; }
        TWICE(first, low)
        TWICE(second, first)
        TWICE(third, second)
        int last(int a) {
            int h = third(a) * 3;
            if (h > given.x)
                h += third(h);
            return h * a;
        }
        void main() {
            int x = last(given.w);
            result = ivec4(x ^ last(given.z));
        })",
        // Each copy of turn() has registers of its own for v, of which a debugger knows one.
        R"(int turn(inout ivec4 v) {
            int x = atomicAdd(result.x, v.y);
            v.zx = v.xy;
            return x;
        }
        void main() {
            ivec4 v = given;
            turn(v.wzyx);
            turn(v);
        })",
        // Nobody reads what change() assigns, and nothing else is left in front of its label.
        R"(int table[4];
        int change(int a) {
            if (true) table[a & 3] = a;
            return a;
        }
        void main() {
            table = int[](1, 2, 3, 4);
            int a = table[given.x & 3];
            if (a > 2) a += change(given.y);
            result = ivec4(a);
        })",
        // Of the first line of the inner loop, only v.x and v.w are left, and v.y was to have the
        // old v.w.
        R"(int last(ivec4 v) {
            for (int i = 0; i < 3; i++) {
                int n = 1;
                do {
                    v = v.zwzz;
                    v.zx = findLSB(v).xy;
                } while (n-- > 0);
            }
            return v.y;
        }
        void main() {
            result = given * last(given);
        })",
        // glslang has a variable of its own for the argument, which legacy code leaves as it was.
        R"(int next(int a) { return ++a; }
        void main() {
            result.x = next(given.x);
            result.y = 1;
        })",
        // The components never change places, so what is left of the argument has their old order.
        R"(void turn(inout ivec4 v) {
            if (v.y > 3) return;
            result.x = 1;
            v.x = v.z;
        }
        void main() {
            ivec4 v = given;
            v = v.yzwx;
            turn(v);
        })",
        // Nobody reads what last() assigns to its own a, so b gets a copy of that from then on,
        // too.
        R"(int key;
        int table[2];
        int last(int a, out int b) {
            b = a;
            a = key;
            return table[a & 1];
        }
        void main() {
            key = given.x;
            table = int[](given.y, given.z);
            int a = given.w, b = 5;
            a = last(~key & 0, b);
            result = ivec4(a, b, 0, 0);
        })",
        // The break leads to code of which nothing is left.
        R"(void main() {
            ivec4 v = given;
            int n = 0;
            while (true) {
                if (++n > (given.w & 3)) break;
                do {
                    result.x += v.y;
                    if (2.0 != 1.0) break;
                } while (n-- > 0);
                v.zx = v.xy;
            }
            v = v.yyyy;
            result.yzw = v.xyz;
        })",
        // Nobody reads the sum, so its branch goes.
        R"(void main() {
            ivec4 v = given;
            int sum = v.z;
            if (v.x > 2) sum = v.x * 3;
            v.zx = ivec2(2, 1);
            result = v;
        })",
        // The second call gives n no value, and what it had in the first is nowhere.
        R"(int change(int a) {
            if (a < 5) {
                int n = a * 3;
                result.z += n;
                result.w ^= n;
            }
            result.y += given.z;
            return given.w;
        }
        void main() {
            result.x = change(2);
            result.x += change(given.x == 1234 ? 0 : 7);
        })",
        // All rounds give v the same, which the call gives back to it.
        R"(int total;
        void turn(inout ivec4 v) { if ((total & 1) == 0) return; }
        void main() {
            ivec4 v = given;
            total = given.x;
            for (int n = 0; n < (given.w & 3); n++) {
                for (int i = 0; i < 3; i++) {
                    for (int j = 0; j < 3; j++) {
                        total += j;
                        v = -result;
                    }
                    turn(v);
                }
                total ^= v.z;
                v = v.wzyx;
            }
            result = v * total;
        })",
        // What low() assigns stands later in the code, and yet comes before the next line of
        // work().
        R"(int total;
        int low(int a);
        void work(int a) {
            int b = low(a);
            result.x += b;
            total = b * 5 + a;
        }
        int low(int a) { int c = total * a; total = c; result.w ^= c; result.z += c; return c * 3; }
        void main() {
            total = given.x;
            work(given.y);
            result.y = total;
            work(given.z);
            result.y ^= total;
        })",
        // Two calls on a line change components of one element.
        R"(ivec4 data[2];
        int addTo(inout int x, int y) {
            x += y;
            return x - y;
        }
        void main() {
            data = ivec4[](given, given.wzyx);
            int n = 3;
            do {
                ivec4 v = data[1] * n;
                result[v[addTo(data[1].w, n) & 3] & 3] = v.x * addTo(data[1].y, 3);
            } while (n-- > 0);
            result += data[1] + data[given.x & 1];
        })",
        // What the call gives back in other components is put where the next call takes it from.
        R"(int mixed(inout ivec4 v) { return (3 | v.x) * (v.y & v.z); }
        void main() {
            ivec4 v = given;
            v.y = mixed(v.yxwz);
            result.y ^= mixed(v);
        })",
        // Of two sums that are taken apart, each part belongs to its own line.
        R"(int total;
        void main() {
            int a = given.x;
            ivec4 v = result;
            total = 0;
            switch (total & 3) {
            case 0:
                v = v.zxyw + v;
            case 1:
                v = v.zzzx + v.yxzw;
            }
            given.x = a + total;
            result = v;
        })",
        // Both assignments to m[0].x go at once, and only the first is still computed, further
        // down.
        R"(int table[4];
        void main() {
            table = int[](given.x, given.y, 1, -4);
            float x = given.z;
            mat2 m = mat2(x, 1, -1, 3);
            m[table[3] & 1] = vec2(m[0].y, 1);
            table[table[1] & 1] = table[1];
            result = ivec4(0, given.xy, table[0] - table[1] + int(x + m[1].x));
        })",
        // The second call gives v another value than the line has put into its argument.
        R"(int table[4];
        void turn(inout ivec4 v) { v = v.zxwx; }
        int twice(inout ivec4 v) {
            if (true) turn(v);
            table[table[2]] = 0;
            turn(v);
            return v.y;
        }
        void main() {
            ivec4 v = given;
            table = int[](given.x, given.y, 1, -1);
            int a = twice(v);
            result.x += a;
        })",
        // In each round, total gets what s has had before that changes.
        R"(int total;
        void main() {
            total = given.x;
            int a = given.x, b = given.y, d = given.z, s = b;
            if (s <= d) {
                int t = s * 3;
            }
            int n = 1;
            while (++n < 4) {
                a = n;
                total = s;
                s = d;
            }
            result.x = d + a;
        })",
        // Two lines assign to v, of which the second replaces v.x.
        R"(void main() {
            ivec4 v = given;
            float x = 1;
            v.xy = 1 - v.xx;
            x = min(x, 0.1);
            v.xz = min(v.zw, 0);
            result ^= v;
            result.w = int(x);
        })",
        // Behind the call, a no longer has what it had in front of the loop.
        R"(int total;
        int table[4];
        void take(out int a, out int b, int c) {
            a = table[1];
            b = ((c - c) + (a - total));
        }
        void main() {
            total = given.w;
            int a = given.x, b = given.y, d = given.z;
            if (a != d) {
            } else if (d == 2) {
            }
            for (int n = given.x & 1; n < 3; ++n) {
                table[n & 3] = n;
            }
            take(b, a, b);
            a = a;
            if (given.y < table[1]) {
                a = total;
            }
            result.x = b + a;
        })",
        // Back from the call, its line jumps past the other one.
        R"(int total;
        void change(int a) { total = a * given.z; }
        void main() {
            total = given.x;
            int b = given.y;
            if (b > total) {
                change(b);
            } else {
                b |= total * 3;
            }
            result.x = total + b;
        })",
        // In each call, c and d begin with what a has.
        R"(int total;
        int passed(int a) {
            int c = a, d = c;
            for (int n = given.x; n < 1; ++n) c = total;
            return c;
        }
        void main() {
            int d = 1;
            ivec4 v = given;
            total = 0;
            if (v.y > 1 || d >= total) v.w = 0;
            v.xz = v.zw;
            int b = passed(v.y);
            result.x = passed(v.z);
        })",
        // The sign comes late in the code of its line, which has changed v by then.
        R"(int key, seen, total;
        int table[4];
        int change(int a, inout ivec4 v, out int b) {
            b = a;
            seen = total;
            v = mix(ivec4(3, 1, 2, 7) * total, -ivec4(3, 1, -3, 7), lessThan(-v.zxzy, result));
            total ^= -13;
            return b * ((total * v.w) << (v.z & 7));
        }
        void main() {
            int a = given.x;
            ivec4 v = given;
            total = 0;
            seen = key = given.z;
            int n = 2;
            do {
                total += change(a + sign(key), v.wzyx, table[sign(v[total & 3] * total) & 3]);
            } while (n-- > 0);
            given = ivec4(a, 0, total, seen - key);
            result = ivec4(table[0], table[1], table[2], table[3]);
        })",
        // No register is left at all, and yet total has a value.
        R"(int total;
        int kept(int a) { return a; }
        void main() {
            total = 0;
            int a = kept(given.x);
        })",
        // a ^ a is the same in all rounds of the inner loop, and t in those of one outer round.
        R"(void main() {
            int a = given.y, d;
            ivec4 v = given;
            for (int n = 0; n < 2; ++n) {
                int inner = 1;
                do {
                    int t = v.y;
                    d = v.x - (a ^ a);
                } while (inner-- > 0);
                int other = given.z & 3;
                do {
                    v.y = a;
                    a = v.x;
                } while (other-- > 0);
            }
            result.y ^= d;
        })",
        // Neither of f's d is left, nor the condition for the second.
        R"(int f(int a, int b, ivec4 v) {
            int c = a, d, e = b;
            d = c;
            if ((v.y & 2) != 0) {
                d = v.w + v.y * v.w;
            } else {
                v.y = v.z;
            }
            for (int n = 0; n < (given.y & 3); ++n) {
                v.xy = v.xx;
                result.y = v.y;
            }
            return (a * v.z) | min(v.y, e);
        }
        void main() {
            int a = given.x, b = given.y, d, e;
            ivec4 v = given;
            e = v.w ^ (b * b);
            if (a <= v.y) d = 5 * (a & d);
            for (int n = 0; n < (given.y & 3); ++n) {
                b = f(d, e, v);
                v.zw = v.wz;
                if ((a & 1) == 1 || e < v.z) continue;
                v.z = -1;
            }
            result.x ^= v.x + a;
            result.y ^= d + e;
        })",
        // The second d is behind a condition, and the first one copies what is loaded later.
        R"(int total;
        void main() {
            int a = given.x, c, d, e;
            ivec4 v = given;
            total = 0;
            d = a;
            e = 0;
            if (5 == total) v.xz = v.yx;
            if (v.w < a || e < v.z) d = min(d | a, v.w * 7);
            d = v.y;
            for (int n = given.x & 1; n < 2; ++n) d = (v.z & a) - (a ^ v.z);
            c = d;
            result.z += c + total;
        })",
        // Behind the call, v.z comes from what has been a, which f changes in vain.
        R"(int total;
        int f(int a, inout int b, inout ivec4 v) {
            int c = a, d;
            d = c;
            a = v.x;
            return d;
        }
        void main() {
            int d;
            ivec4 v = given;
            total = 0;
            d = f(v.z, d, v);
            for (int n = given.x; n < 0; ++n) v.z = 1;
            if ((total & 1) == 1) d = v.z;
            result.y ^= d;
        })",
        // The call gives v.z back, and its result replaces that.
        R"(int f(int a, inout ivec4 v) {
            if (v.y < v.x) v.w = a;
            return max(a, v.w);
        }
        void main() {
            int a = result.x;
            ivec4 v = given;
            for (int n = given.x & 1; n < 1; ++n) {
                v.w = 1;
                a = v.z;
                v.z = f(v.w, v.yxwz);
            }
            result.x ^= a;
        })",
        // Nobody reads w, which copies what the loop leaves alone.
        R"(void main() {
            ivec4 v = given;
            for (int i = 0; i < 1; ++i) v = 0 + max(v.yxwz, v.wzyx);
            int n = 1;
            do {
                v = v;
            } while (n-- > 0);
            ivec4 w = v.yxwz;
            result ^= v;
        })",
        // The register still had the 0 of an earlier round.
        R"(int total;
        int f(int a, inout int b, inout ivec4 v) {
            int c = a, d, e = b;
            return 0;
        }
        void main() {
            int a = given.x, b = given.y, c = given.z, d, e;
            ivec4 v = given;
            total = e = 0;
            b = f(v.y, a, v);
            d = 0;
            for (int i = 0; i < 3; ++i) {
                c = a;
                d = e * d;
                a = v.y;
                d = v.z;
            }
            if (c != 0 && 1 < v.y) {
            }
            for (int i = 0; i < (given.y & 3); ++i) v.y = f(total, a, v);
            result.x ^= v.x + a;
            result.y ^= d + e;
        })",
        // The inlined function's result is there in front of its code, also in the next round.
        R"(int total, table[4];
        int f(int a, inout ivec4 v, out int b) {
            b = a;
            result[v.w & 3] = v.z;
            return 1;
        }
        void main() {
            int n = 1;
            total = 0;
            ivec4 v = given;
            table = int[](given.x, given.y, 3, -4);
            do {
                total += f(int(clamp(float(given.x & 7) * 0.0, -9.0, 9.0)), v.wzyx, table[3]);
                table[total & 3] = v.y;
            } while (n-- > 0);
            result = ivec4(table[0], table[1], table[2], table[3]);
        })",
        // a = b is lost, as a gets another value at once.
        R"(void main() {
            int a = given.x, b = given.y, c = given.z;
            ivec4 v = given;
            a = b;
            a = c;
            c = a * a * v.w;
            v.x = b;
            result.x ^= v.x + a;
        })",
        // Two arguments are the same, so e copies a, which has lost a = t further up.
        R"(int total;
        int f(int a, int b, ivec4 v) {
            int c = a, d, e = b;
            int t = b;
            a = t;
            if (v.x == 1) {
                total = c;
            }
            int y = v.y;
            e = y;
            v.y = b;
            return e + total;
        }
        void main() {
            int a = given.x, b = given.y, c = given.z, d, e;
            ivec4 v = given;
            int n = 1;
            do {
                if (1 != 1) {
                    v.xz = v.wz;
                } else {
                    v.y = c ^ v.y;
                }
                d = v.y;
                v.w = f(v.x, c, v.yxwz);
                v.y = b;
                b = v.w;
            } while (n-- > 0);
            result.y ^= d;
        })",
        // All that the condition leaves out goes at the same time.
        R"(void main() {
            int pairs[2] = int[](given.z, given.z);
            if (given.x > 2) {
                if (given.w > 1) result.x = given.z;
                pairs[0] = given.y * 3;
                pairs[given.x & 1] = given.y + 1;
            }
            result.z = given.x * 5;
            result.w = given.z;
        })",
        // Nobody reads v.x, while x is computed in the same way as the rest of v.
        R"(void main() {
            vec4 v = floor(vec4(given) * 0.5);
            float x = floor(float(result.x) * 0.5);
            result.yz = ivec2(v.wz);
            result.x = int(x);
        })",
        // The last line loads the result before the instruction that chooses v.
        R"(ivec4 other;
        void main() {
            other = given.wzyx;
            ivec4 v = given;
            v.x += result.x;
            v = (result.y & 1) == 1 ? v.xxyy : other;
            result ^= v;
        })",
        // The first round writes v.z for the last one, and the second would change it in between.
        R"(void main() {
            int a = result.x, b = a;
            ivec4 v = given;
            for (int i = 0; i < 3; i++)
                v.zw = v.wz;
            for (int i = given.x & 1; i < 1; i++) {
                v.z = v.y;
                a = v.w;
            }
            for (int i = given.x & 1; i < 3; i++)
                a = v.z;
            result.x = v.x + a;
            result.y = b;
        })",
        // The code of the default case stands in front of the other one's, which alone leads there.
        R"(ivec4 other;
        int first(int a) { return a * given.y; }
        void change(ivec4 v) { other = mix(v.yxwz, other.zwxy, lessThan(v, other)); }
        void main() {
            other = given.wzyx;
            ivec4 v = given;
            if (v.x > 2) {
                switch (3) {
                case 3:
                    v.x = first(v.y);
                default:
                    change(v);
                }
            }
            other = other;
            result.z ^= v.y + v.w;
        })",
        // Nobody reads the first v.z, a copy of the old v.x, which has its 3 by then.
        R"(void main() {
            ivec4 v = given;
            int total = given.y * 3, n = 0;
            while (true) {
                if (++n > (given.w & 3)) break;
                v = ivec4(3, v.yx, ~v.w);
                bvec4 isLess = lessThan((total & 1) == 0 ? v.wxwx : ivec4(3), v);
                v.zx = mix(ivec4(total), ivec4(2), isLess).xy;
            }
            result = v;
        })",
        // The call's first argument is computed where f's v.x has nothing that anybody reads.
        R"(int f(int a, inout ivec4 v, out int b) {
            b = a;
            v.zx = result.xy;
            return b * v.y;
        }
        void main() {
            int a = given.x, b = given.y, n = 1;
            ivec4 v = given;
            do {
                v.zx = -v.xy;
                if (v.w > 1) {
                    result.w = b;
                    return;
                }
                a = f(findMSB(v.y), v, b);
            } while (n-- > 0);
            a = f(a * 3, v, b);
            given.xy = ivec2(a, b);
            result = v;
        })",
        // v.w gets the old v.y right before that changes.
        R"(int total;
        void main() {
            int a = given.x, b = given.y, c = given.z, d;
            ivec4 v = given;
            total = 0;
            d = a;
            for (int n = given.x; n < 1; ++n) {
                v.xz = v.wz;
                if ((total & 1) != 1) {
                    v.w = v.y;
                    v.y = (d ^ a) + (d + c);
                }
            }
            if (c == b && total < v.y) c = total + v.z;
            result.z += c + total;
        })",
        // Nobody reads v.z, to which each round gives the same.
        R"(int total;
        void main() {
            int a = given.x, b = given.y, e = given.z;
            ivec4 v = given;
            total = 0;
            for (int n = given.x & 1; n < (given.y & 3); ++n) {
                v.z = v.z;
                b = total;
                b = (v.w ^ v.x) + (b ^ 1);
                v.z = 1 + (e + 3);
            }
            result.x ^= v.x + a;
            result.y ^= b;
        })",
        // An index chooses what v copies, in code that comes behind the last line's first load.
        R"(void main() {
            int a = given.x, c = a;
            ivec4 v = given;
            int t[2] = int[](a, 1);
            t[a & 1] = v.y | 2 | c;
            v = ivec4(t[1]);
            t[1] = 100;
            result.y += v.x;
        })",
        // The index varies in the first call, but is a number in the others.
        R"(int put(int i) {
            float x = float(i & 7);
            mat2 m = mat2(x, 1, -2, given.y & 3);
            m[i & 1] = clamp(m * vec2(x, 1), -9.0, 9.0);
            return int(m[1].y);
        }
        void main() {
            int a = put(given.x);
            result.x = a + put(0) + put(1);
        })",
        // The element is read behind v.x = a, which is gone.
        R"(int next(inout int x, int y) {
            x--;
            return y;
        }
        void main() {
            int a = given.x, b = given.y, c;
            int t[2] = int[](a, b);
            ivec4 v = given.xyxy;
            for (int i = 0; i < 1; ++i) v.x = a * b;
            if (v.x > a) {
                for (int i = 0; i < 1; ++i) {
                    c = t[a & 1];
                    v.x = a;
                    b = next(c, 1);
                }
            } else {
                v.z = next(c, 1);
            }
            result.x = c;
        })",
        // Though main computes the initial values on both sides of triple, b is that of triple.
        R"(int total = given.z;
        int triple(int a, out int b) { b = a * 3; total += a; return a + 1; }
        int more = given.w;
        void main() {
            int a = given.x, b = given.y;
            result.z = b;
            int c = triple(a, b);
            result.xy = ivec2(b + c, total + more);
        })",
        // The temporary that m[0] was copied from gets something else in x, which nobody reads.
        R"(mat2 m;
        void main() {
            m = mat2(floor(vec2(given.xy & 31) * 0.25) * 0.5,
                     floor(vec2(given.zw & 31) * 0.25) * 0.5);
            result.z = int(m[0].y);
            result.x = int(m[1].x);
        })",
        // Nobody reads x[1] any more, and an unsigned sum might be an address.
        R"(void main() {
            uint x[2] = uint[](uint(given.x), uint(given.y));
            if (given.y < 0) {
                x[1]++;
                result.y = int(x[0]);
            }
            result.z = given.w;
        })",
        // The first line copies v and then may change each component.
        R"(void main() {
            ivec4 v = given; v[given.x & 3] = result.w;
            v.yzw = result.wyx;
            result.x = v[given.z & 3];
        })",
        // The jump lies on the line of the next case, where total is still what it was.
        R"(int total;
        void main() {
            total = given.x;
            result.y = total;
            switch (given.y & 3) {
            default:
                if (given.w < 1) total *= given.z;
                break; case 1: result.x = given.y;
            }
            result.z = total;
        })",
        // The first line gives a two values, and b the first of them.
        R"(void main() {
            int a = given.x + 5; int b = a; a &= 6;
            if (b < given.y) {
                a |= b;
                result.y = a;
            }
            result.x = given.w;
        })",
        // What the condition has come to without the call has a line of its own before the call.
        R"(int total;
        int next() {
            total += given.z;
            return given.w;
        }
        void main() {
            total = given.x;
            int n = given.y & 3;
            do {
                total ^= given.y;
            } while (n-- > 0 &&
                next() >
                given.x);
            result.x = total;
        })",
        // The structure begins with the array that the index is for.
        R"(struct Pair { ivec2 values[2]; int key; };
        void main() {
            Pair pair = Pair(ivec2[](given.xy, given.zw), given.x);
            result.x = pair.values[given.z & 1].y;
            result.y = pair.key;
        })",
        // The jump behind the loop has the loop's last line, though that has not run.
        R"(void main() {
            int b = given.x;
            switch (given.x & 3) {
            case 0:
                int n = given.y & 3;
                while (n-- > 0 && b != given.w)
                    if (b > 1) result.x = b;
            default:
                result.y = b;
            case 1:
                b = 7;
            }
        })",
        // One line assigns twice to each element, and only the second value counts behind it.
        R"(void main() {
            int v[4] = int[](given.x, given.y, given.z, given.w);
            for (int i = 0; i < 3; i++) { v[i] ^= v[i] >> 3; int t = v[i]; v[i] = v[i + 1]; v[i + 1] = t; }
            result = ivec4(v[0], v[1], v[2], v[3]);
        })",
        // Two results go to items on one line, one of them by an index.
        R"(struct Item { int key; ivec2 at; };
        Item items[2];
        int next(out int a) { a = result.y; return given.x * 3; }
        void main() {
            items[0] = items[1] = Item(given.x, given.yz);
            items[0].key = next(items[given.x & 1].at[given.y & 1]);
            int n = given.w * 5;
            items = Item[](items[n & 1], items[1]);
            result = ivec4(n, items[0].at, items[1].key);
        })",
        // To read an item, the code copies the box, which gets its other w only behind the call.
        R"(struct Item { int key; ivec2 at; };
        struct Box { Item items[2]; ivec4 v; };
        Box box;
        int first(Item b, out ivec4 a) {
            a = ivec4(box.v.xy, b.key, 2);
            return 1;
        }
        void main() {
            Item item = Item(result.x, result.yz);
            box = Box(Item[](item, item), given);
            box.v.w *= result.w;
            result.x = box.items[1].key;
            int n = first(box.items[result.y & 1], box.v);
            result = box.v + n;
        })",
        // The same copy is all that is left of the line where nobody reads what it gives v.z.
        R"(struct Item { int key; ivec2 at; };
        struct Box { Item items[2]; ivec4 v; };
        buffer More { ivec4 data; };
        Box box;
        void main() {
            box = Box(Item[](Item(given.x, given.yz), Item(given.z, given.wx)), data);
            if ((given.x & 3) == 0) box.v -= given;
            box.v = ivec4(box.items[given.w & 1].at ^ given.z, box.items[1].at);
            result = box.v ^ 0;
        })",
        // Behind each call, last is equal to what that got, and not yet to what the next one gets.
        R"(int last[2], count;
        int next(int a[2]) {
            last = a;
            for (int i = a[1] & 3; i >= 0; --i) count += i + 1;
            return a[1] * 3 + count;
        }
        void main() {
            count = given.y;
            last = int[](given.w, given.x);
            result.x = next(int[](next(int[](next(int[](given.x, given.y)), given.z)), given.w));
            result.y = last[1];
            result.z = count;
        })",
        // In the second round, a = a lacks what the line in front of the loop has lost since.
        R"(#define SWAP { int old = a; a = b; b = old; }
        int a, b;
        void main() {
            a = given.x;
            b = given.y;
            int n = given.z;
            SWAP
            for (int i = 0; i < 3; ++i) {
                n *= 3;
                SWAP
                if ((n & 1) == 0) result.x += n;
            }
            result.y = a;
            result.z = n;
        })",
        // Of the last two swaps, only v = v and w = w are left. They lie in front of what is lost.
        R"(#define SWAP { ivec4 old = v; v = w; w = old; }
        ivec4 v, w;
        void turn(int i) {
            while (i-- > 0) SWAP
            SWAP SWAP
        }
        void main() {
            v = given;
            w = result;
            for (int i = given.x & 3; i >= 0; i--) {
                turn(w.z & 3);
                v.y = i;
            }
            result = v ^ w * 3;
        })",
        // Nobody reads v. Without case 1, its jump leads to where the others lead.
        R"(void main() {
            ivec4 v = given, w = result;
            int n = given.x;
            for (int i = 0; i < 4; ++i) {
                switch (n & 3) {
                    case 0:
                        if (given.y > i) n += w.x;
                    case 1:
                        v.y = w.z;
                }
                n = n * 3 + i;
            }
            result = w ^ n;
        })",
        // crate = crate has come to read other, and so to give crate.items[0] its value for box.
        R"(struct Item { int key; ivec2 at; };
        struct Box { Item items[2]; ivec4 v; int n; };
        Item item, other;
        Box box, crate;
        ivec4 turn(int k) {
            other = item;
            box.v.x++;
            return given.zwzx;
        }
        void main() {
            item = Item(given.x, given.yz);
            other = Item(given.y, given.zw);
            box = Box(Item[](item, other), given, given.w);
            crate = box;
            if ((given.x & 1) == 0) {
                if ((given.y & 3) != 0)
                    for (int i = given.z & 3; i > 0; i--) {
                        crate.v += crate.v;
                        box.v = turn(i);
                        box = box;
                    }
                box = crate;
            }
            crate.items[0] = other;
            crate = crate;
            { Item old = item; item = other; other = old; }
            box = Box(crate.items, box.v, 1);
            result = ivec4(item.key, box.items[1].at, 1);
        })",
        // In the first code of its line, b has a's value already, and not that of the argument.
        R"(#define SWAP { int old = a; a = b; b = old; }
        int a, n;
        int turn(int b) {
            SWAP n += (given.y & 3) != 0 ? n : 5;
            SWAP
            if (given.z == n) return 3;
            n += a;
            return n;
        }
        void main() {
            a = given.x;
            n = given.w;
            result.x = turn(given.y);
            result.y = turn(given.z);
            result.z = a;
        })",
        // v = w runs whether the function has returned before or not.
        R"(ivec4 v, w;
        int calls;
        void turn(int i, out ivec4 v) {
            calls += 11;
            if ((w.x >> i & 1) == 0) return;
            v = w.yzwx;
        }
        void main() {
            calls = given.x;
            v = given;
            w = given.wzyx;
            for (int i = 0; i < 9; ++i) turn(i, v);
            result = calls ^ v;
        })",
        // The rounds are gone. From the second one on, b got what the round before had given all.
        R"(void main() {
            int a = given.x * 3, b, all = given.z * 7;
            result.y = all;
            if ((given.w & 1) == 0) {
                int i = 0;
                do {
                    b = (given.z >> i & 1) == 0 ? (given.x >> i & 1) == 0 ? a * 3 : a : a * 5;
                    int old = b;
                    b = all;
                    all = old;
                } while (i++ < (given.y & 3));
                result.z ^= 3;
            }
            result.x = a;
            result.y ^= given.z * 7;
        })",
        // Only the sum reads the element, and row[1] has that before b changes.
        R"(int items[4], row[2];
        void main() {
            items = int[](given.x, given.y, given.z, given.w);
            row[1] = given.y;
            int b = given.z, n = given.x & 7;
            while (n-- > 0) {
                row[1] = items[b & 3]; b = b * 3 + n; row[1]++;
                items[n & 3] ^= row[1];
            }
            result = ivec4(row[1], b, items[1], items[2]);
        })",
        // Before the loop's last round, v had what the function for the bits got.
        R"(void work(inout int v) {
            int sum = 0;
            for (int i = 0; i < 3; i++) {
                sum += v ^ bitfieldInsert(given.x, v, 2, 4);
                v = given.z ^ sum;
            }
            result.x = v * 3;
            result.y = sum;
        }
        void main() {
            int v = given.x;
            work(v);
            work(v);
            result.z = v;
        })",
        // Of the two swaps, b = b is left. It ends what the first one gave to b, whose code is
        // gone.
        R"(#define SWAP { int old = a; a = b; b = old; }
        void main() {
            int a = given.x * 3, b = given.y;
            b += b; SWAP SWAP
            result.x = a;
            result.y = b;
        })"};
    for (const std::string& code : texts) {
        const std::string text = "buffer Data { ivec4 given, result; };\n" + code;
        const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}, .seed = 7};
        EXPECT_EQ(legacyErrs(text, input, 3), "") << text;
        const frontend::Shader shader = translated(frontend::Stage::Compute, text);
        for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}}) {
            const CompileSetup setup = {
                .chip = useChip("full"), .input = input, .runs = 3, .driverOptions = driverOptions};
            EXPECT_EQ(debuggerErrs(shader.nur.get(), setup), "") << driverOptions << text;
        }
    }
}

// An index chooses the element, but each keeps its other components. A chip without immediates
// reads from constant registers where the variables are in memory.
TEST(Debugger, FindsWhatAnIndexedAssignmentLeavesAlone) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::string texts[] = {R"(
        ivec4 table[4];
        void main() {
            table = ivec4[](given, given.wzyx * 3, given ^ 5, given + given.y);
            table[given.y & 3].w = 0;
            int sum = given.z * 7;
            for (int i = given.x & 3; i >= 0; i--) sum ^= table[i].x;
            result = table[given.z & 3] + sum;
        })",
                                 // Nobody reads the vectors, and no index puts one into a key.
                                 R"(
        struct Pair { int key; ivec2 values[2]; } pairs[2];
        void main() {
            int key = given.z;
            pairs[0] = pairs[1] = Pair(key, ivec2[](ivec2(1), ivec2(2)));
            pairs[key & 1].values[key >> 1 & 1] += 3;
            int n = key * 5;
            result.x = key + n;
            int unread = pairs[1].key + n;
        })",
                                 // With a whole structure, each key gets what it has already.
                                 R"(
        struct Pair { int key; ivec2 values[2]; } pairs[2];
        void main() {
            int key = given.z;
            pairs[0] = pairs[1] = Pair(key, ivec2[](ivec2(1), ivec2(2)));
            pairs[key & 1] = pairs[1];
            int n = key * 5;
            result.x = key + n;
            int unread = pairs[0].key + n;
        })",
                                 // Whatever component the index chooses, the third one stays.
                                 R"(
        void main() {
            ivec4 v = given;
            int key = v.z;
            v[v.x & 3] = key;
            int n = key * 5;
            result.x = n;
            result.y = key + n;
            int unread = v.z;
        })",
                                 // The first key lies in front of all that count++ reaches.
                                 R"(
        struct Pair { int key, count; } pairs[2];
        void main() {
            pairs = Pair[](Pair(given.x, given.y), Pair(given.z, given.w));
            pairs[given.x & 1].count++;
            for (int i = given.y & 3; i > 0; i--) {
                pairs[i & 1].key = given.w;
                pairs = pairs;
            }
            result = ivec4(pairs[0].key, pairs[0].count, pairs[1].key, pairs[1].count);
        })",
                                 // An element that gets itself has what the call has copied.
                                 R"(
        int row[2], other[2];
        int copyRow() {
            other = row;
            return given.w;
        }
        void main() {
            row = int[](given.x, given.y);
            int n = copyRow();
            for (int i = given.x & 3; i > 0; i--) {
                other[n & 1] = other[n & 1];
                n = n * 5 + copyRow();
            }
            n *= 5;
            result = ivec4(row[0], other[given.z & 1], n, 0);
        })",
                                 // Nobody reads the elements that the loop leaves as they are.
                                 R"(
        void main() {
            int row[2] = int[](given.x, given.y), other[2] = row;
            int n = given.z;
            for (int i = given.x & 3; i > 0; i--) {
                other[n & 1] = other[n & 1];
                n = n * 5 + i;
            }
            n *= 5;
            result = ivec4(row[0], row[1], n, 0);
            other = row;
            result.w = other[given.z & 1] + n;
        })",
                                 // No index leads from a key to a count.
                                 R"(
        struct Pair { int key, count; } pairs[2];
        void main() {
            int n = given.w * 3;
            pairs = Pair[](Pair(given.x, n), Pair(given.y, n));
            pairs[given.y & 1].key = given.z;
            int m = given.x * 5;
            result.x = n + m;
            pairs = pairs;
            pairs = Pair[](Pair(m, m), Pair(n, m));
            result.y = n + pairs[given.z & 1].key + pairs[given.w & 1].count;
        })",
                                 // Once i is known, the other elements go straight to the result.
                                 R"(
        void main() {
            int table[4] = int[](given.x, given.y, given.z, result.x);
            int i = 0;
            table[i] = 7;
            given.x = 5;
            result = ivec4(table[0], table[1], table[2], table[3]);
        })",
                                 // Nobody reads x. It has what z of its own element has.
                                 R"(
        void main() {
            ivec4 a = given * 3, row[2] = ivec4[](a.xxxx, a.xxxx);
            if (given.w > 1) row[given.y & 1] = a.zzzz ^ 5;
            int n = given.z * 7;
            a = row[0];
            result = ivec4(row[1].z, row[given.w & 1].z, n, 0);
        })"};
    const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}};
    for (const std::string& text : texts) {
        DebuggerViews legacyViews;
        EXPECT_EQ(
            legacyErrs("buffer Data { ivec4 given, result; };" + text, input, 4, &legacyViews), "");
        EXPECT_EQ(legacyViews.missed, 0u) << text;
        for (const bool hasImmediates : {true, false}) {
            const frontend::Shader shader = translated(
                frontend::Stage::Compute, "buffer Data { ivec4 given, result; };" + text);
            const TZC_HW_CONFIG chip = chipWith({{TZC_HW_IMMEDIATES, hasImmediates}}, "full");
            DebuggerViews views;
            const CompileSetup setup = {.chip = chip, .input = input, .runs = 4};
            EXPECT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "") << hasImmediates;
            EXPECT_EQ(views.missed, 0u) << hasImmediates << text;
        }
    }
}

// Nothing is left of such an assignment, but another variable has the value, too.
TEST(Debugger, FindsASumThatIsTheSameAsASummand) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}};
    for (const std::string assignment : {"sum += a;", "sum ^= a;", "sum = a - sum;"}) {
        const std::string text = R"(
            buffer Data { ivec4 given, result; };
            void main() {
                int a = given.x * 3, sum = 0;
                )" + assignment + R"(
                result.x = a * a;
                result.y = a << 2;
                int unread = sum;
            })";
        const frontend::Shader shader = translated(frontend::Stage::Compute, text);
        const CompileSetup setup = {.chip = useChip("full"), .input = input, .runs = 4};
        DebuggerViews views;
        EXPECT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "") << assignment;
        EXPECT_EQ(legacyErrs(text, input, 4, &views), "") << assignment;
        EXPECT_GT(views.found, 0u) << assignment;
        EXPECT_EQ(views.missed, 0u) << assignment;
    }
}

// Each inlined copy of the function computes x + y behind the place where it has lost x += y.
TEST(Debugger, FindsAnArgumentUntilItsNewValueIsThere) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}};
    DebuggerViews views;
    EXPECT_EQ(legacyErrs(R"(
        buffer Data { ivec4 given, result; };
        ivec4 data;
        int addTo(inout int x, int y) { x += y; return x - y; }
        int last(int b) { return addTo(data.x, b ^ given.x) % 7; }
        int third(int b) {
            for (int i = given.w & 3; i >= 0; i--) b ^= addTo(data.y, b);
            return last(b);
        }
        int second(int b) { return third(b) ^ third(b + 1); }
        void first() { result.x = second(given.w); }
        void main() {
            data = given * 3;
            first();
            result.y = data.y ^ data.x;
        })",
                         input, 6, &views),
              "");
    EXPECT_GT(views.found, 0u);
    EXPECT_EQ(views.missed, 0u);
}

// Nobody reads the second value, whose code is gone.
TEST(Debugger, FindsAValueThatAnotherLineComputesInTheSameWay) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}};
    const std::string text = R"(
        buffer Data { ivec4 given, result; };
        void main() {
            int a = given.x, b = given.y;
            int sum = (a ^ b) * 5, again = (b ^ a) * 5;
            result.x = a * b;
            result.y = sum;
            int unread = again;
        })";
    const frontend::Shader shader = translated(frontend::Stage::Compute, text);
    const CompileSetup setup = {.chip = useChip("full"), .input = input, .runs = 4};
    DebuggerViews views;
    EXPECT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "");
    EXPECT_EQ(legacyErrs(text, input, 4, &views), "");
    EXPECT_GT(views.found, 0u);
    EXPECT_EQ(views.missed, 0u);
}

// Nor does it change members that it cannot reach, or elements that have the same already. Nothing
// is left of the assignments.
TEST(Debugger, FindsWhatALostIndexedAssignmentLeavesAlone) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    for (const std::string assignment : {
             "pairs[v.w & 1].values[v.y & 1] += v.yw;",
             "pairs[v.w & 1] = pairs[v.y & 1];",
         }) {
        const frontend::Shader shader = translated(frontend::Stage::Vertex, R"(
            in ivec4 given;
            flat out ivec4 passed;
            struct Pair { int key; ivec2 values[2]; };
            Pair pairs[2];
            void main() {
                ivec4 v = given;
                pairs[0] = pairs[1] = Pair(v.z, ivec2[](v.xy, v.yw));
                if (v.x > 2) {
                    )" + assignment + R"(
                    v.x += 3;
                }
                v.y ^= v.x;
                passed = v;
                v.w = pairs[0].key - pairs[1].key;
                gl_Position = vec4(1);
            })");
        DebuggerViews views;
        const CompileSetup setup = {.chip = useChip("full"), .runs = 8};
        EXPECT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "") << assignment;
        EXPECT_GT(views.found, 0u) << assignment;
        EXPECT_EQ(views.missed, 0u) << assignment;
    }
}

// All outputs lie in registers, side by side.
TEST(Debugger, FindsOutputsBesideTheArrayInWhichAnIndexChooses) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Vertex, R"(
        in ivec4 given;
        flat out ivec4 before;
        flat out ivec2 rows[3];
        flat out ivec4 behind;
        void main() {
            before = given * 3;
            behind = given.wzyx ^ 5;
            rows = ivec2[](given.xy, given.yz, given.zw);
            rows[given.x & 1] = given.xx;
            rows[given.y & 1] -= 7;
            gl_Position = vec4(1);
        })");
    DebuggerViews views;
    EXPECT_EQ(debuggerErrs(shader.nur.get(), {.chip = useChip("full"), .runs = 8}, &views), "");
    EXPECT_GT(views.found, 0u);
    EXPECT_EQ(views.missed, 0u);
}

// The vectors that the loop changes are members of the same structures.
TEST(Debugger, FindsAMemberBesideThoseThatAnIndexChooses) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Compute, R"(
        buffer Data { ivec4 data[4]; };
        struct Pair { int key; ivec2 values[2]; };
        Pair pairs[2];
        int copyPair(int a) {
            pairs[a & 1] = pairs[a >> 1 & 1];
            return a;
        }
        void main() {
            int a = data[0].x, b = data[0].y, total = 0;
            ivec4 v = data[1];
            pairs[0] = pairs[1] = Pair(data[0].z, ivec2[](data[3].xy, data[3].zw));
            pairs[total & 1] = pairs[v.w & 1];
            for (int i = 0; i < 3; i++) {
                a = copyPair(a);
                pairs[a & 1].values[b & 1] += v.yw;
            }
            data[0] = ivec4(a, b, total, pairs[0].key - pairs[1].key);
            data[3].xy = pairs[0].values[0] ^ pairs[1].values[1];
        })");
    expectAllFound(shader, {.chip = useChip("full"), .runs = 8});

    // The index chooses an item, and n is none.
    const frontend::Shader beside = translated(frontend::Stage::Fragment, R"(
        flat in ivec4 given;
        layout(location = 0) out ivec4 result;
        struct Item { int key; ivec2 at; };
        struct Box { Item items[2]; int n; } box;
        void main() {
            box = Box(Item[](Item(given.x, given.zw), Item(given.y, given.yz)), given.z);
            switch (given.x & 3) {
                case 0:
                    if (given.w > 2) {
                        switch (given.z & 3) {
                            case 3: box.items[given.y & 1] = Item(given.z, given.xy);
                            default: box = box;
                        }
                    }
                    break;
                default: --box.n;
            }
            result = ivec4(box.n, box.n * 5, box.items[0].key, box.items[1].key);
        })");
    expectAllFound(beside, {.chip = useChip("full"), .input = {.seed = 1}, .runs = 20});
}

// One that discards the fragment returns nothing, and the code goes on all the same.
TEST(Debugger, FindsTheResultsOfFunctionsThatDiscard) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::string texts[] = {R"(
        ivec4 cut(ivec4 a) {
            if (a.x == 3) discard;
            return a * given.y;
        }
        void main() {
            ivec4 v = cut(given * 3);
            ivec4 u = cut(given.wzyx ^ v);
            result = v + u;
            result ^= v * u;
        })",
                                 R"(
        int total;
        int cut(int a) {
            total += a;
            for (int i = given.x & 3; i >= 0; i--) total ^= a * i;
            if (a == 3) discard;
            if (a > 17) return total;
            return a * given.y;
        }
        void main() {
            total = 3;
            int v = cut(cut(given.y * 3));
            int u = cut(given.w ^ v);
            result = given * u;
            result ^= v * u;
            result += total;
        })"};
    for (const std::string& text : texts)
        for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}}) {
            SCOPED_TRACE(testing::Message() << text << driverOptions);
            const frontend::Shader shader =
                translated(frontend::Stage::Fragment,
                           "flat in ivec4 given; layout(location = 0) out ivec4 result;" + text);
            expectAllFound(shader, {.chip = useChip("full"),
                                    .input = {.seed = 1},
                                    .runs = 40,
                                    .driverOptions = driverOptions});
        }
}

TEST(Debugger, FindsBuiltInVariables) {
    using frontend::Stage;
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::tuple<Stage, const char*, const char*> cases[] = {
        {Stage::Vertex, "gl_Position", R"(layout(location = 0) in vec4 pos;
            void main() {
                int twice = gl_VertexIndex * 2;
                gl_Position = pos * float(twice + gl_VertexIndex + gl_InstanceIndex);
                gl_PointSize = 2.0;
            })"},
        {Stage::Vertex, "gl_InstanceIndex", R"(layout(location = 0) in vec4 pos;
            float side(int from) {
                int way = from + gl_InstanceIndex;
                return way < gl_VertexIndex ? float(way) : 0.5;
            }
            void main() {
                gl_Position = pos * side(gl_InstanceIndex);
                gl_Position.x += side(gl_VertexIndex);
            })"},
        {Stage::Fragment, "gl_FragCoord", R"(layout(location = 0) out vec4 color;
            void main() {
                vec4 at = gl_FragCoord * 2.0;
                color = gl_FrontFacing ? at : gl_FragCoord.wzyx;
                gl_FragDepth = at.x * 0.125;
            })"},
        {Stage::Fragment, "gl_FrontFacing", R"(layout(location = 0) out vec4 color;
            void main() {
                color = vec4(gl_FrontFacing);
                if (gl_FrontFacing) color.x *= 3.0;
            })"},
        {Stage::Compute, "gl_LocalInvocationID", R"(layout(local_size_x = 4) in;
            buffer Data { uint data[64]; };
            void main() {
                uint at = gl_LocalInvocationID.x * 2;
                data[at] = gl_LocalInvocationID.x + gl_WorkGroupID.y;
                data[at + 1] = gl_LocalInvocationIndex;
            })"}};
    for (const auto& [stage, name, text] : cases) {
        const frontend::Shader shader = translated(stage, text);
        SCOPED_TRACE(text);
        for (const char* options : {"", kUnoptimised}) {
            DebuggerViews views;
            const CompileSetup setup = {.chip = useChip("full"), .options = options};
            EXPECT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "");
            EXPECT_EQ(views.missed, 0u) << options;
        }
        EXPECT_TRUE(isEverFound(*shader.debugInfo, name)) << name;
        if (stage != Stage::Compute) continue;
        const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
        LegacyProgram program;
        addGlsl(program, {{stage, text}});
        ASSERT_EQ(program.link(flags), ztSTATUS_OK);
        const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}},
                                 .memory = {{"Data", numberedWords(64)}}};
        EXPECT_EQ(debuggerErrs(shader.nur.get(), program, input, 1), "");
    }
}

TEST(Debugger, ShowsTheValuesOfStagesBetweenTheVerticesAndThePixels) {
    using frontend::Source, frontend::Stage;
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const Source sources[] = {{Stage::Vertex, R"(#version 450
        in vec4 place;
        out vec4 tint;
        void main() { gl_Position = place; tint = place * 2.0; })"},
                              {Stage::TessControl, R"(#version 450
        layout(vertices = 3) out;
        in vec4 tint[];
        out vec4 tints[];
        patch out vec4 middle;
        void main() {
            int next = (gl_InvocationID + 1) % 3;
            vec4 mine = tint[gl_InvocationID] + tint[next];
            tints[gl_InvocationID] = mine * 0.5;
            gl_out[gl_InvocationID].gl_Position = gl_in[next].gl_Position + mine;
            if (gl_InvocationID == 0) middle = mine.wzyx;
            gl_TessLevelOuter = float[](1.0, 2.0, 3.0, 4.0);
            gl_TessLevelInner = float[](1.0, 2.0);
        })"},
                              {Stage::TessEvaluation, R"(#version 450
        layout(triangles) in;
        in vec4 tints[];
        patch in vec4 middle;
        out vec4 mixed;
        void main() {
            vec3 weights = gl_TessCoord * gl_TessCoord;
            mixed = tints[0] * weights.x + tints[1] * weights.y;
            mixed += middle * float(gl_PrimitiveID + 1);
            gl_Position = gl_in[2].gl_Position * weights.z + mixed * gl_TessCoord.x;
        })"},
                              {Stage::Geometry, R"(#version 450
        layout(triangles) in;
        layout(triangle_strip, max_vertices = 3) out;
        in vec4 mixed[];
        out vec4 color;
        void main() {
            for (int i = 0; i < 3; i++) {
                vec4 turned = mixed[i].wzyx * float(gl_PrimitiveIDIn + 1);
                color = turned + mixed[0];
                gl_Position = gl_in[i].gl_Position + turned;
                EmitVertex();
            }
        })"},
                              {Stage::Fragment, R"(#version 450
        in vec4 color;
        out vec4 result;
        void main() { result = color * 0.5; result += color; })"}};
    const frontend::Program program(frontend::compileGlsl(sources));
    std::vector<NUR_Shader*> shaders;
    for (const frontend::Shader& shader : program.shaders()) shaders.push_back(shader.nur.get());
    constexpr uint32_t kRuns = 3;
    DebuggerViews views;
    for (const char* options : {"", kUnoptimised}) {
        const LinkedProgram linked(shaders,
                                   {.chip = useChip("full"), .options = options, .runs = kRuns});
        ASSERT_EQ(linked.complaint, "");
        for (uint32_t stage = 0; stage < shaders.size(); ++stage)
            EXPECT_EQ(debuggerErrs(linked, stage, &views), "") << stage << options;
    }
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram legacy;
    addGlsl(legacy, {std::begin(sources), std::end(sources)});
    ASSERT_EQ(legacy.link(flags), ztSTATUS_OK);
    StageShaders stages;
    std::ranges::copy(shaders, stages.begin());
    for (uint32_t stage = 0; stage < shaders.size(); ++stage)
        EXPECT_EQ(debuggerErrs(stages, legacy, stage, {}, kRuns, &views), "") << stage;
    EXPECT_EQ(views.missed, 0u);
    for (const auto& [stage, name] : {std::pair{Stage::TessControl, "gl_InvocationID"},
                                      {Stage::TessEvaluation, "gl_TessCoord"},
                                      {Stage::TessEvaluation, "gl_PrimitiveID"},
                                      {Stage::TessEvaluation, "mixed"},
                                      {Stage::Geometry, "gl_PrimitiveIDIn"},
                                      {Stage::Geometry, "color"}})
        EXPECT_TRUE(isEverFound(*program.shader(stage)->debugInfo, name)) << name;
    // The code begins by loading it.
    const auto places =
        placesOf(program.shader(Stage::TessEvaluation)->debugInfo.get(), 0, "gl_PrimitiveID");
    EXPECT_EQ(places.at(0).regFirst, TZC_DI_NONE);
}

// The first call does not pass v.z, which nobody reads behind it, and an index chooses a component
// in the function: each of the others keeps what the place has.
TEST(Debugger, ShowsNoComponentThatACallDoesNotPass) {
    using frontend::Source, frontend::Stage;
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const Source sources[] = {{Stage::Vertex, R"(#version 450
        in ivec4 given;
        flat out ivec4 first;
        void main() { first = given; gl_Position = vec4(1); })"},
                              {Stage::TessControl, R"(#version 450
        layout(vertices = 3) out;
        flat in ivec4 first[];
        flat out ivec4 second[];
        void change(int i, inout ivec4 v) {
            v[i * v.y & 3] = v.x;
        }
        void main() {
            ivec4 v = first[gl_InvocationID];
            if (v.w > 2) change(2, v);
            v.z = v.x;
            change(v.x, v);
            second[gl_InvocationID] = v;
            gl_TessLevelOuter[0] = 1.0;
        })"},
                              {Stage::TessEvaluation, R"(#version 450
        layout(triangles) in;
        flat in ivec4 second[];
        flat out ivec4 third;
        void main() { third = second[1]; gl_Position = vec4(gl_TessCoord, 1); })"},
                              {Stage::Fragment, R"(#version 450
        flat in ivec4 third;
        out ivec4 result;
        void main() { result = third; })"}};
    const frontend::Program program(frontend::compileGlsl(sources));
    std::vector<NUR_Shader*> shaders;
    for (const frontend::Shader& shader : program.shaders()) shaders.push_back(shader.nur.get());
    const LinkedProgram linked(shaders, {.chip = useChip("full"), .runs = 3});
    ASSERT_EQ(linked.complaint, "");
    EXPECT_EQ(debuggerErrs(linked, 1), "");
}

// Each place that names the input reads it anew, and the code keeps but one of the values.
TEST(Debugger, KnowsThatReadsOfAVertexGiveTheSame) {
    using frontend::Source, frontend::Stage;
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    for (const std::string code :
         {R"(
        void main() {
            ivec4 saved[2] = ivec4[](first[1], first[1].wzyx * 3);
            ivec4 v = first[1];
            int sum = 0;
            for (int i = 0; i < 3; ++i)
                sum += saved[i & 1].x * saved[i & 1].y;
            saved[sum & 1].z = sum;
            second = v * saved[0] + saved[1];
            EmitVertex();
        })",
          // The second sum is v.y, which is no reason to look for that there.
          R"(
        void main() {
            ivec4 saved[2] = ivec4[](first[1], first[1].wzyx * 3);
            ivec4 v = first[1];
            int y = saved[0].y, sum = 0;
            if (v.w > 2) {
                y += v.z;
                sum = v.z;
            } else {
                sum ^= v.y;
            }
            second = v * sum + saved[sum & 1];
            int unread = y;
            EmitVertex();
        })",
          // Only the inlined calls still read it.
          R"(
        ivec4 saved;
        void pass() {
            int a = saved.x, b = saved.y;
            ivec4 v = first[1];
            saved = ivec4(a, b, 1, 2);
            second = v;
        }
        void main() {
            saved = first[1];
            pass();
            second ^= 5;
            EmitVertex();
            pass();
            EmitVertex();
        })"}) {
        const Source sources[] = {{Stage::Vertex, R"(#version 450
        in ivec4 given;
        flat out ivec4 first;
        void main() { first = given; gl_Position = vec4(1); })"},
                                  {Stage::Geometry, R"(#version 450
        layout(triangles) in;
        layout(triangle_strip, max_vertices = 2) out;
        flat in ivec4 first[];
        flat out ivec4 second;)" + code},
                                  {Stage::Fragment, R"(#version 450
        flat in ivec4 second;
        out ivec4 result;
        void main() { result = second; })"}};
        const frontend::Program program(frontend::compileGlsl(sources));
        std::vector<NUR_Shader*> shaders;
        for (const frontend::Shader& shader : program.shaders())
            shaders.push_back(shader.nur.get());
        DebuggerViews views;
        const LinkedProgram linked(
            shaders, {.chip = useChip("full"), .runs = 3, .driverOptions = TZC_DRIVER_INLINE});
        ASSERT_EQ(linked.complaint, "");
        EXPECT_EQ(debuggerErrs(linked, Hardware::kGeometry, &views), "");
        EXPECT_EQ(views.missed, 0u) << views.found << code;
    }
}

// What a function of the language takes several instructions for is nobody's value until the last.
// Behind a call, an argument that it has changed no longer equals what it was copied from. The last
// one's row[1] needs no z, and the register that it was to come from gets another value there.
TEST(Debugger, ShowsNoValueThatIsHalfComputedOrOutdated) {
    constexpr char kFunctions[] = R"(
void main() {
    vec4 a = pos * 0.125 + 1.0;
    a = a * sin(a);
    a = normalize(a + 2.0);
    a = pow(abs(a) + 1.0, a.wzyx);
    a = mod(a, 0.75) + smoothstep(0.0, 4.0, a);
    a.xyz = cross(a.xyz, a.zzx);
    a = mix(a, exp(a * 0.25), 0.5) / (a * a + 1.0);
    a = inversesqrt(a * a + 1.0);
    color = a;
})";
    constexpr char kCall[] = R"(
void twice(inout vec4 v) { v *= 2.0; }
void main() {
    vec4 a = pos + 1.0;
    vec4 b = a;
    twice(a);
    color = a * b;
    color += a;
})";
    constexpr char kFreeChannel[] = R"(
uniform sampler2D image;
vec4 sum;
vec4 last(vec4 v) {
    vec4 c = mod(v.zzzw * 0.5 + 3.25, 8.0);
    vec4 row[2] = vec4[](v.wzyx - 0.75, c.yzwx * 1.25);
    color = mod(max(sum, mod(sqrt(abs(v.z)), 8.0)), 8.0);
    sum = texture(image, row[1].xy);
    return row[1];
}
void main() {
    vec4 v = pos;
    color = v;
    sum = vec4(0);
    v = last(color);
    color += sum;
})";
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    for (const std::string code : {kFunctions, kCall, kFreeChannel}) {
        const frontend::Shader shader = translated(
            frontend::Stage::Fragment,
            "layout(location = 0) in vec4 pos; layout(location = 0) out vec4 color;" + code);
        for (const char* options : {"", kUnoptimised})
            EXPECT_EQ(debuggerErrs(shader.nur.get(), {.chip = useChip("full"), .options = options}),
                      "")
                << options << code;
    }
    // What the loop takes from the vector gets another order, in a temporary that has had all of
    // it.
    const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}, .seed = 1};
    EXPECT_EQ(legacyErrs(R"(buffer Data { ivec4 data[4]; };
void main() {
    ivec4 v = data[1];
    for (int i = 0; i < 3; i++) v.zx = v.xz;
    data[0] = v;
})",
                         input, 4),
              "");
}

// The machine assigns to b and c without a jump, on lines that the source may leave out. Then it
// leaves d alone, too, of whose assignment nothing is left.
TEST(Debugger, ShowsNoAssignmentThatAConditionLeavesOut) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const std::pair<frontend::Stage, std::string> sources[] = {
        {frontend::Stage::Compute, R"(
        buffer Data { ivec4 given, result; };
        void main() {
            int a = given.x, b, c = given.z, d;
            for (int n = 3; n >= 0; --n) {
                a = a * 3 + result.x;
                if ((a & 1) == 0)
                    b = a;
                else
                    b = n;
                if (a < b) {
                    d = a;
                    c = d;
                }
                result.x = b;
                result.y += c;
            }
        })"},
        // No code reads place.y, where kind.y is by then.
        {frontend::Stage::Fragment, R"(
        in vec4 place;
        flat in ivec4 given;
        layout(location = 0) out ivec4 kind;
        void main() {
            float x = place.x * 3.0;
            if (x > 5.0) return;
            int n = given.x;
            if (given.w > 1) n = given.y;
            kind.y ^= n;
        })"},
        // The choice of a factor of 0 is gone, and yet the code behind it runs.
        {frontend::Stage::Fragment, R"(
        in vec4 place;
        flat in ivec4 given;
        layout(location = 0) out vec4 color;
        void main() {
            vec4 v = place * 4.0, turned = v.wzyx;
            mediump int n = given.y & 7;
            if ((gl_FrontFacing ? given.w : n) * 0 == 0) {
                if (place.x < v.w) {
                    if (given.z != 0) {
                        if (n > 0) {
                        }
                        v = turned;
                    }
                    if (given.w > 3) discard;
                }
            }
        })"},
        // What a has as the line begins is still in c, but its call has changed a and b.
        {frontend::Stage::Compute, R"(
        buffer Data { ivec4 data[4]; };
        int a, b;
        ivec4 spilled[200];
        void f(int n) {
            b += n;
            if (data[1].y > 0) return;
            a = data[1].z;
        }
        void main() {
            a = data[0].x;
            b = data[0].y;
            spilled[data[2].x & 127] = data[3];
            { int c = a; a = a; a = c; } f(data[0].z);
            data[2] = ivec4(a, b, 0, 0) + spilled[data[2].y & 127];
        })"}};
    for (const auto& [stage, text] : sources)
        for (const char* options : {"", kUnoptimised})
            EXPECT_EQ(debuggerErrs(translated(stage, text).nur.get(),
                                   {.chip = useChip("full"),
                                    .options = options,
                                    .input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}},
                                    .runs = 12}),
                      "")
                << options << text;
}

// In the first two, a and c differ only on a way that no input takes. In the third one, a has its
// new value where b is computed, and that happens to be the old one.
TEST(Debugger, IsNotAskedForWhatAPlaceHasByLuck) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    for (const std::string code : {R"(
            int c = a;
            if (given.z == 123456) a = b * b;
            result.x = b;
            result.y = a * 7;
            int last = c;)",
                                   R"(
            int c = a;
            if (given.z == 123456) c = b * b;
            result.x = b;
            result.y = a * 7;
            int last = c;)",
                                   R"(
            a |= 1;
            b = b * 5 + given.w;
            a |= 1;
            b = b * b + 7;
            b ^= b >> 3;
            result.x = b * b;
            result.y = a * 3;)",
                                   // Only a loop that never runs would leave c.x as it was.
                                   R"(
            ivec2 c = ivec2(a, 1);
            for (int i = 0; i <= (given.z & 3); ++i) {
                b ^= i;
                c.x = b;
                result.w ^= b;
            }
            result.x = b * 3;
            result.y = a * 7 + c.y;
            c[given.w & 1] = 5;
            c.x = 3;
            result.z = c.y + c.x;)",
                                   // The rounds lie one after another, and i is as good as c.
                                   R"(
            int c = given.w & 1;
            for (int i = 0; i < 2; ++i) {
                result.x ^= c * b;
                result.y += i * b;
                b += c;
            }
            result.z = a * c;)",
                                   // Only copies of the whole structure read x, which is like a.
                                   R"(
            struct Pair { int x, y; };
            Pair p = Pair((given.x << 1) + given.x, b), q;
            result.x = a ^ b;
            q = p;
            result.y = a * q.y;
            p = q;
            result.z = p.y - a;
            result.w = a;)",
                                   // Nobody needs rows[1].zw, which are the same as rows[1].xy.
                                   R"(
            ivec4 rows[2] = ivec4[](given, given.yxyx * 5);
            rows[a & 1] = given.wzwz * b;
            result = ivec4((rows[1] * 3).xy, rows[0].zw);
            result += rows[1].yxxy;)"}) {
        const frontend::Shader shader = translated(frontend::Stage::Compute, R"(
        buffer Data { ivec4 given, result; };
        void main() {
            int a = given.x * 3, b = given.y * 5;)" + code + "}");
        SCOPED_TRACE(testing::Message() << code);
        expectAllFound(shader, {.chip = useChip("full"), .runs = 8});
    }
}

// The call passes v.xyw in one piece, and leaves out the old v.z that lies in between.
TEST(Debugger, IsNotAskedForWhatALoadSkips) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Compute, R"(
        buffer Data { ivec4 given, result; };
        int table[4];
        void keep(inout ivec4 v) { table[v.x & 3] += v.y * v.w; }
        void main() {
            ivec4 v = given * 3;
            table = int[](1, 2, 3, v.x);
            result = v;
            while (true) {
                keep(v);
                int last = v.z;
                v.z = v.y;
                if (v.x != 123456) break;
            }
            result = ivec4(v.xyw, table[given.x & 3]);
        })");
    expectAllFound(shader, {.chip = useChip("full"), .runs = 8});
}

// What the other cases assign is never read, so that only a jump is left of them.
TEST(Debugger, FindsWhatAJumpPastDroppedCasesHasNotChangedYet) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Fragment, R"(
        in vec4 place;
        flat in ivec4 given;
        out vec4 color;
        out vec2 rest;
        float next(float sum) {
            switch (given.y & 3) {
            case 0: sum += color.y * place.w;
            case 1: color *= place; break;
            default: color.y = place.z * 7.0;
            }
            color = vec4(sum);
            return sum * place.z;
        }
        void main() {
            color = place * 0.5;
            rest = color.zw;
            float sum = next(place.x);
            color = place * 3.0;
            color.x = next(sum);
        })");
    const CompileSetup setup = {
        .chip = useChip("full"), .runs = 20, .driverOptions = TZC_DRIVER_INLINE};
    expectAllFound(shader, setup);
}

// Behind the call, which may have given the color another value, v no longer counts as that.
TEST(Debugger, IsNotAskedForWhatACallMayHaveReplaced) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Fragment, R"(
        in vec4 place;
        flat in ivec4 given;
        out vec4 color;
        float next(vec4 v) {
            if (given.x > 1) color *= place;
            return v.w > place.x ? place.y : place.z;
        }
        void main() {
            vec4 v = place * 0.5;
            color = v;
            float x = next(v) * 3.0;
            color = vec4(x, x, place.xy) * place.wzyx + place;
        })");
    for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}}) {
        const CompileSetup setup = {
            .chip = useChip("full"), .runs = 8, .driverOptions = driverOptions};
        SCOPED_TRACE(testing::Message() << driverOptions);
        expectAllFound(shader, setup);
    }
}

// The function changes its own copy of v, and nobody reads that.
TEST(Debugger, IsNotAskedForWhatAFunctionChangesForNobody) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Fragment, R"(
        flat in ivec4 given;
        layout(location = 0) out ivec4 result;
        int total;
        ivec2 turn(ivec4 a) {
            int n = given.x * total;
            if (n > 2) {
                n += given.y;
                a.xy -= given.wz * n;
            }
            ivec2 unread = a.xy;
            return given.zx * n;
        }
        void main() {
            total = 5;
            ivec4 v = given * 3;
            ivec2 turned = turn(v);
            total += turned.x;
            if (given.w > 9999) turned += turn(given.wzyx);
            result = v + turned.xyxy + total;
        })");
    expectAllFound(shader, {.chip = useChip("full"), .runs = 20});
}

// While the function runs for the first time, the total is 0, and nobody has written the place that
// has it the second time.
TEST(Debugger, IsNotAskedForWhatMemoryHasFromTheStart) {
    using frontend::Source, frontend::Stage;
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const Source sources[] = {{Stage::Vertex, R"(#version 450
        in ivec4 given;
        flat out ivec4 first;
        int total;
        int sum(int a, ivec4 v) {
            for (int i = 0; i < (v.w & 7); i++) a += v[i & 3] / 3;
            return a;
        }
        void main() {
            total = 0;
            total += sum(given.x, given);
            total += sum(total, given.wzyx);
            first = given * total;
            gl_Position = vec4(1);
        })"},
                              {Stage::Fragment, R"(#version 450
        flat in ivec4 first;
        out ivec4 result;
        void main() { result = first; })"}};
    const frontend::Program program(frontend::compileGlsl(sources));
    std::vector<NUR_Shader*> shaders;
    for (const frontend::Shader& shader : program.shaders()) shaders.push_back(shader.nur.get());
    const LinkedProgram linked(shaders, {.chip = useChip("full"), .runs = 6});
    ASSERT_EQ(linked.complaint, "");
    DebuggerViews views;
    EXPECT_EQ(debuggerErrs(linked, Hardware::kVertex, &views), "");
    EXPECT_GT(views.found, 0u);
    EXPECT_EQ(views.missed, 0u);
}

// In the first one the loop goes, and in the others its rounds lie one after another. The last
// one's body begins with an assignment that goes.
TEST(Debugger, ShowsNoValueOfAnEarlierRound) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    for (const std::string code : {R"(
        int first(int a, inout ivec4 v) {
            int c = a, n = given.z;
            do {
                a = v.y;
                v.y = 0;
            } while (n-- > 0);
            return c;
        }
        void main() {
            ivec4 v = given;
            result.x ^= first(v.x, v.yxwz);
        })",
                                   R"(void main() {
            ivec4 v = given;
            int k = 0, sum = 0, a = v.x;
            while (true) {
                if (++k > (given.w & 3)) break;
                sum = sum * 3 ^ v.x;
                int n = given.z & 3;
                ivec4 w = v.yxwz;
                while (true) {
                    a = w.y;
                    w.y = 0;
                    if (n-- <= 0) break;
                }
            }
            result.x = sum ^ v.x;
        })",
                                   R"(void main() {
            ivec4 v = given;
            int c = v.z;
            for (int n = 0; n < 2; ++n) {
                int last = v.y;
                if (c <= 3) v.yx = v.xx;
            }
            result.z += c;
        })",
                                   R"(void main() {
            ivec4 v = given;
            int c = given.z;
            for (int n = 0; n < 2; ++n) {
                int last = v.w;
                v.w = c;
            }
            result.x ^= v.x;
        })",
                                   // Both branches are gone, and one of them changes nothing.
                                   R"(void main() {
            int a = given.x, b = given.y, c = a;
            if (b > a)
                c = b * a;
            else
                c = a;
            result.x = b;
            result.y = a;
        })",
                                   // The loop ends with what its rounds have given.
                                   R"(void main() {
            int b = given.y, c = b, e = b;
            if (given.z > 1) {
                for (int i = 0; i < (given.x & 3); ++i) e--;
                c = e;
            }
            result.y = b;
        })",
                                   // Three copies are lost at one place, and b is loaded later.
                                   R"(void main() {
            int a = given.x, b = given.y, d;
            ivec4 v = given;
            d = a;
            if ((1 & 2) != 1) {
                int last = a;
                d = last;
                d = b;
            }
            result.x ^= v.x + a;
            result.y ^= d;
        })"}) {
        const frontend::Shader shader =
            translated(frontend::Stage::Compute, "buffer Data { ivec4 given, result; };\n" + code);
        EXPECT_EQ(debuggerErrs(shader.nur.get(), {.chip = useChip("full"), .runs = 8}), "") << code;
    }
}

// Calls of an inlined function assign to components of a vector, or to another variable, while what
// these had before is still there.
TEST(Debugger, ShowsNoValueThatACallHasReplaced) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    for (const std::string code : {R"(
        int last(int a, inout int b, inout ivec4 v) {
            int c = a, d = b;
            if (v.x == c && (d & 1) != 0) result.z = v.w;
            return v.z;
        }
        void main() {
            int d = given.x, e = 0;
            ivec4 v = given;
            v.w = last(given.z, e, v);
            v.z = last(v.y, d, v);
            result.z += total;
        })",
                                   R"(
        int least(int a, inout int b, inout ivec4 v) {
            int e = b;
            if (e == b && a <= total) v.y = v.y;
            return max(a, min(total, v.z));
        }
        void main() {
            int b = given.y, c = given.z, d, e = 0;
            ivec4 v = given;
            v.z = least(b, c, v.yxwz);
            d = least(v.w, e, v);
            v.x = c;
            if ((total & 3) == 0) d = least(c, c, v);
            result.x ^= v.x;
            result.y ^= d;
        })",
                                   R"(
        int passed(int a, inout int b, inout ivec4 v) {
            int d = a;
            v.y = b;
            return v.y + b + (b & d);
        }
        void main() {
            int a = given.x, b = given.y, c = given.z, n = c;
            ivec4 v = given;
            do {} while (n-- > 0);
            for (int i = 0; i < 2; ++i) {
                c = passed(total, b, v.yxwz);
                if (v.z < v.z) {
                } else if (total != v.z) a = c;
            }
            result.x ^= a;
        })",
                                   // Each call may change the total, in the same branch.
                                   R"(
        int change(int a) {
            if ((a & 1) == 0) total = a * 5;
            return a * 3;
        }
        int again(int v) {
            v = change(given.y) ^ 7;
            return v;
        }
        void main() {
            total = given.z * 9;
            int n = change(given.x);
            n += again(total);
            result = ivec4(n, total, 0, 0);
        })",
                                   // The second result comes only behind the last lines, and a
                                   // copies what the call copies.
                                   R"(
        int next(int a, inout int b, inout ivec4 v) {
            result.y = v.y != 1 ? 1 : a & 1;
            int c = a + 100;
            return c;
        }
        void main() {
            int a = given.x, b, c = 1;
            ivec4 v = given + 1;
            for (int i = 0; i < 3; ++i) {}
            b = next(a, c, v);
            a = next(a + b, a, v);
            result.x = b;
            result.y = v.z;
            result.z ^= a;
        })",
                                   // Of the branch that the call leaves, not even the jump is left.
                                   R"(
        int first(inout int x, int y) { return x; }
        void main() {
            int a = given.x, b = given.y, c = b, d = a, e = b, f = b;
            ivec4 v = ivec4(a, b, a, b), w = v;
            for (int i = 0; i < (given.x & 3); ++i) {}
            c = d;
            f = c;
            v.z = e * 3;
            if (d > a)
                v.z = d;
            else
                c = first(d, v.w);
            result.x = f;
        })",
                                   // The call's line gives a temporary f, and then its result.
                                   R"(
        int swapped(inout int x, int y) {
            int z = x;
            x = y;
            y = z;
            return y;
        }
        void main() {
            int b = given.y, c = b, f = b;
            c--;
            c = swapped(f, c);
            result.z = b;
        })",
                                   // One line gives b two arguments, of which c gets the first.
                                   R"(
        int next(int a, inout int b) { return a + 1; }
        void main() {
            int a = given.x, b = given.y, c = a;
            int t[2] = int[](a, b);
            if (next(a, c) == next(b, t[b & 1])) result.y = 1;
            result.x ^= t[1];
        })",
                                   // One line gives t its old value as an argument, and a new one.
                                   R"(
        int one(inout int t[2]) { return 1; }
        void main() {
            int a = given.x;
            int t[2] = int[](a, 1);
            t = int[](one(t) & one(t), a);
            int d = one(t);
            result.w += a;
        })",
                                   R"(
        struct Pair { int key; ivec2 values; };
        int least(Pair pair) {
            if (pair.key < pair.values.y) return pair.key;
            return pair.values.y;
        }
        void main() {
            Pair pair = Pair(given.x, given.yz);
            result.x = least(pair);
        })"}) {
        const frontend::Shader shader =
            translated(frontend::Stage::Compute,
                       "buffer Data { ivec4 given, result; };\nint total = 0;" + code);
        for (const uint64_t options : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}})
            EXPECT_EQ(debuggerErrs(shader.nur.get(),
                                   {.chip = useChip("full"), .runs = 8, .driverOptions = options}),
                      "")
                << code;
    }
}

// Each round of the loop gives p the same value, which it does not have before the first one.
TEST(Debugger, ShowsNoValueThatALoopIsStillToGive) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Fragment, R"(
        layout(location = 0) flat in ivec4 given;
        int next(int a, inout int b, inout ivec2 p) {
            p = given.wz;
            if (a < given.x) discard;
            return ++b;
        }
        void main() {
            int a = given.x, b = a;
            ivec2 p = given.xy;
            mat2 m = mat2(a, 1, 1, 0.5);
            vec2 row = m[a & 1];
            for (int i = 0; i < 3; ++i)
                if (next(2, b, p) != 0) break;
            next(p.y, a, p);
        })");
    EXPECT_EQ(
        debuggerErrs(shader.nur.get(),
                     {.chip = useChip("full"), .runs = 8, .driverOptions = TZC_DRIVER_INLINE}),
        "");
}

// What is left of the line behind its first call sees the new rounds, and an input still has what v
// was before.
TEST(Debugger, ShowsNoValueFromBeforeACallBehindIt) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Fragment, R"(
        flat in ivec4 given, more;
        layout(location = 0) out ivec4 result;
        int rounds; ivec4 v; int row[4];
        int next(out int n, inout int x) {
            n = row[0];
            for (int i = 0; i < 3; ++i) {
                ++rounds;
                v = ivec4(given.xy, row[1], rounds);
            }
            return n;
        }
        void main() {
            rounds = 0; v = more;
            row = int[](given.x, given.y, given.z, given.w);
            if (row[rounds + given.x & 3] != 0) { result.x = next(row[2], row[1]); return; }
            int b = next(v.y, row[rounds + given.y & 3]) + next(row[1], row[rounds + given.z & 3]);
            result = ivec4(row[0], row[1], row[2], row[b & 3]);
        })");
    EXPECT_EQ(debuggerErrs(shader.nur.get(), {.chip = useChip("full"), .runs = 20}), "");
}

// The code of a long function moves into main, and works on the array that was its argument.
TEST(Debugger, ShowsNoElementThatAnIndexHasReplacedInAnInlinedFunction) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    std::string text = R"(buffer Data { ivec4 given, result; };
        int flip(int a, inout int b, inout int t[3]) {
            t[a & 1] ^= b;
)";
    for (int i = 0; i < 12; ++i)
        text += "int x" + std::to_string(i) + " = a < b ? t[0] : b;\nif (a > 1) result.y ^= a;\n";
    text += R"(
            return a;
        }
        void main() {
            int a = given.x, b = given.y;
            int t[3] = int[](a, b, 3);
            if (flip(a, t[0], t) == 0) {
                flip(b, a, t);
                flip(a, a, t);
            }
            flip(t[b & 1], b, t);
            flip(flip(a, b, t), b, t);
            if (flip(t[a & 1], b, t) == a) t[b & 1] = a;
        })";
    const frontend::Shader shader = translated(frontend::Stage::Compute, text);
    EXPECT_EQ(
        debuggerErrs(shader.nur.get(),
                     {.chip = useChip("full"), .runs = 8, .driverOptions = TZC_DRIVER_INLINE}),
        "");
}

// Each branch of the loop skips what all of them have lost, and may not double it.
TEST(Debugger, RemembersOnceWhatTheBranchesOfALoopHaveLost) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    std::string text = "buffer Data { ivec4 data; }; void main() { int unread = 0;\n";
    text += "for (int i = 0; i < (data.x & 3); ++i) {\n";
    for (int i = 0; i < 40; ++i) text += "if (data.x > unread) unread += data.y;\n";
    const frontend::Shader shader =
        translated(frontend::Stage::Compute, text + "}\ndata.z = data.y; }");
    EXPECT_EQ(debuggerErrs(shader.nur.get(), {.chip = useChip("full")}), "");
}

// What the compiler puts in front of main has the line of its first statement.
TEST(Debugger, KnowsFunctionsThatShareALine) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    for (const std::string code : {R"(
        int last(out int a) {
            a = given.x + 5; return given.w; } void main() { kind = given; int z = last(kind.w);
            color = vec4(0);
            kind += given + z;
        })",
                                   R"(
        ivec4 v;
        int last(out int a) {
            a = given.x + 5; return given.w + v.x; } void main() {
            v = given;
            v.x ^= 7;
            int z = last(v.y);
            kind = v + z;
        })"}) {
        const frontend::Shader shader =
            translated(frontend::Stage::Fragment,
                       "flat in ivec4 given; layout(location = 0) out vec4 color;"
                       "layout(location = 1) out ivec4 kind;" +
                           code);
        for (const uint64_t options : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}})
            EXPECT_EQ(
                debuggerErrs(shader.nur.get(), {.chip = useChip("full"), .driverOptions = options}),
                "")
                << code;
    }
    const std::string text = R"(buffer Data { ivec4 given, result; };
        int total; int first(int c) { total += c;
            return c * 3; } int next(int v) { int w = v ^ total; total--;
            return first(w) + total; } void main() { total = given.x;
            result.x = next(given.y); })";
    EXPECT_EQ(legacyErrs(text, {.values = {{"gl_WorkGroupID", {0, 0, 0}}}}, 3), "");
}

}  // namespace
