// What a debugger sees where variables lie in unusual places.
#include <set>

#include "bed/option_word.h"
#include "bed/program/debugger.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"

namespace {

using frontend::Source, frontend::Stage;

// The constructor fills columns first, so turn[0] is first.xy and turn[1] is first.zw. The stages
// are matched by the name turn, so both must keep it. If first is (1, 2, 3, 4) at every vertex,
// sum is (4, 6) and turned is 4 * (1, 2) + 6 * (3, 4) = (22, 32).
const Source kGivesMatrix = {Stage::Vertex, R"(#version 450
    in vec4 first;
    out mat2 turn;
    void main() {
        turn = mat2(first);
        gl_Position = first;
    })"};

// The number of sources decides how a case is compiled: a single stage goes alone, several are
// linked.
struct Case {
    const char* name;
    std::vector<Source> sources;
    const char* options = "";
};
const Case kCases[] = {
    // It leaves in the register where the position arrives.
    {"a depth beside the position", {{Stage::Fragment, R"(in vec4 place;
        out vec4 color;
        void main() {
            vec4 at = gl_FragCoord * 2.0;
            gl_FragDepth = at.x * 0.125 + place.y;
            color = at * place;
            gl_FragDepth += 1.0;
            color.x += gl_FragDepth;
        })"}}},
    // These leave where the inputs have been.
    {"outputs that are set aside",
     {{Stage::Fragment, R"(in vec4 place;
        flat in ivec4 given;
        layout(location = 0) out vec4 color;
        layout(location = 1) out ivec4 second;
        void main() {
            color = place;
            second = given;
            float r = place.x * gl_FragCoord.y;
            color[given.z & 3] += r;
            second.xy += ivec2(place.zw);
            if (gl_FrontFacing) color *= place.wzyx;
        })"}},
     "-RA:regs:8"},
    {"a matrix from another stage", {kGivesMatrix, {Stage::Fragment, R"(#version 450
        in mat2 turn;
        out vec4 color;
        void main() {
            vec2 sum = turn[1] + turn[0];
            vec2 turned = turn * sum;
            color = vec4(turned, sum);
        })"}}}};

TEST(Debugger, FindsVariablesInUnusualPlaces) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    for (const auto& [name, sources, options] : kCases) {
        SCOPED_TRACE(name);
        // The setup is built anew for each case, since the options differ.
        const CompileSetup setup = {.chip = useChip("full"), .options = options, .runs = 6};
        // Fresh counts for each case keep a find in one from hiding that another shows nothing.
        DebuggerViews views;
        if (sources.size() == 1) {
            const frontend::Shader shader = translated(sources[0].stage, sources[0].text);
            EXPECT_EQ(debuggerErrs(shader.nur.get(), setup, &views), "");
        } else {
            const frontend::Program program(frontend::compileGlsl(sources));
            // These pointers own nothing, so program has to outlive the linking and the look at
            // its result.
            std::vector<NUR_Shader*> shaders;
            for (const frontend::Shader& shader : program.shaders())
                shaders.push_back(shader.nur.get());
            const LinkedProgram linked(shaders, setup);
            // A failed link leaves the whole test here, and the cases after it do not run.
            ASSERT_EQ(linked.complaint, "");
            EXPECT_EQ(debuggerErrs(linked, Hardware::kFragment, &views), "");
        }
        // Without this, a case in which no variable was looked up would pass with zero missed.
        EXPECT_GT(views.found, 0u);
        EXPECT_EQ(views.missed, 0u);
    }
}

// A place has 16 bits for an offset, so long arrays come behind the others.
TEST(Debugger, FindsVariablesBesideLongArrays) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    // The array takes 4095 * 16 = 65520 bytes of the 65536 that 16 bits can count. With x, y and z
    // behind it, another 4 + 16 + 16 = 36 bytes would pass that limit.
    addGlsl(program, {{Stage::Compute, R"(buffer Data { ivec4 data[4]; };
        void main() {
            int x = data[1].z * 3;
            vec4 many[4095];
            many[data[0].x] = vec4(data[1]);
            vec4 y = many[data[0].y] + 1.0;
            vec4 z = y * 2.0;
            data[2] = ivec4(z);
            data[3] = ivec4(y) + x;
        })"}});
    ASSERT_EQ(program.link(flags), ztSTATUS_OK);
    const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(program.pointers()[0]);
    // Equal offsets collapse in the set, so it reaches four entries only if no two variables start
    // at the same one.
    std::set<uint32_t> offsets;
    for (const char* name : {"x", "y", "z", "many"}) {
        // By the last line all four variables have been assigned.
        const auto places = placesOf(info, info->lineCount - 1, name);
        ASSERT_NE(places.at(0).regFirst, TZC_DI_NONE) << name;
        offsets.insert(places[0].offsetStart);
        EXPECT_LT(places[0].offsetStart, places[0].offsetEnd) << name;
    }
    EXPECT_EQ(offsets.size(), 4u);
}

}  // namespace
