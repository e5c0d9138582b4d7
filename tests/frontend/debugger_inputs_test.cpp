// Where a debugger finds what stages get and give: inputs, outputs, uniforms, blocks and built-in
// variables.
#include "bed/nur/passes.h"
#include "bed/watch.h"
#include "frontend/debugger_drawing.h"
#include "frontend/debugger_places.h"

namespace {

using frontend::Stage;

// Compiles small shaders with location debug info, runs them, and compares the place that the
// debug info names for a variable with what is stored there. Two ways lead to that. Some tests
// install currentWatch.machine themselves and look variables up with placesOf at the pc they are
// stopped at; others hand the sources to view helpers, which collect their results by road, and
// then require that nothing was missed. Tests that compile on their own set the debug level first,
// and those with a hook clear it before the locals it refers to are gone.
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
    // Each row gives the name that the debugger uses, a location within it and the words of its
    // registers, four to a register. The struct is one name with two locations: a is location 0
    // and b is location 1. An element of shifts fills only half a register, so the array takes two
    // of them, padded with zeros. The sampler and the uniform that no statement reads have no row,
    // so nothing is asked of them.
    const Uniform uniforms[] = {{"gain", 0, {5}},
                                {"shifts", 0, {11, 12, 0, 0, 13, 14, 0, 0}},
                                {"pair", 0, {7, 8, 9, 10}},
                                {"pair", 1, {1}}};
    uint32_t stops = 0;
    // The ASSERT macros return from this lambda only, so a failure ends the check of one stop
    // while the shader runs on.
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine&) {
        ++stops;
        for (const auto& [name, location, words] : uniforms) {
            const auto places = placesOf(info, pc, name);
            ASSERT_GT(places.size(), location) << name;
            const TZC_DI_VARIABLE_LOCATION& place = places[location];
            ASSERT_NE(place.regFirst, TZC_DI_NONE) << name;
            ASSERT_TRUE(place.isConstant) << name;
            // Only the lowest channel of the mask is compared, with the first word of each
            // register, so a scalar may sit in any channel. For shifts, the first register is
            // compared with 11 (i = 0) and the second with 13 (i = 4); 12 and 14 are not looked
            // at.
            for (uint32_t reg = place.regFirst, i = 0; reg <= place.regLast; ++reg, i += 4)
                EXPECT_EQ(thread.uniforms[reg][std::countr_zero(place.channelMask)], words[i])
                    << name;
        }
    };
    // The driver takes the members of the struct by their full names, while the debug info knows
    // them as locations of pair. The words come from the table above, so that what is set and what
    // is expected stay the same.
    const EvalInput input = {.values = {{"gain", uniforms[0].words},
                                        {"shifts", uniforms[1].words},
                                        {"pair.a", uniforms[2].words},
                                        {"pair.b", uniforms[3].words}}};
    LegacyDriver(program, input).hardware.runGroup({0, 0, 0});
    // The hook holds references to locals of this test, and currentWatch outlives them.
    currentWatch = {};
    // Without a single stop, none of the expectations in the hook would have run and the test
    // would pass for nothing.
    EXPECT_GT(stops, 0u);
}

TEST(Debugger, FindsTheElementsOfAnArrayOfBlocks) {
    // One door knows a block by its instance, the other by itself.
    EvalInput input = {.memory = {{"Result", numberedWords(4)}}};
    for (const std::string element : {"[0]", "[1]", "[2]"}) {
        // This is taken before the entries of this pass are added. The map starts with Result
        // alone and each pass adds four keys, so the three bases are 100, 500 and 900. Elements of
        // one array thus get different numbers, and a place in the wrong element shows.
        const uint32_t first = 100 * input.memory.size();
        // Twelve words are the std140 size of Scene: four for fog and four for each of the two
        // places. Data has two ivec4, hence eight below.
        input.memory["scenes" + element] = input.memory["Scene" + element] =
            numberedWords(12, first);
        input.memory["datas" + element] = input.memory["Data" + element] = numberedWords(8, first);
    }
    ViewsByRoad all;
    // The shader reaches scenes[i] by an index that is known only when it runs, 0 or 1, and
    // scenes[1], scenes[2] and datas[1] by constant ones.
    viewCompute(R"(layout(std140) uniform Scene { vec4 fog; ivec4 places[2]; } scenes[3];
        buffer Data { ivec4 a, b; } datas[2];
        buffer Result { ivec4 result; };
        void main() {
            int i = datas[0].a.x & 1;
            result = scenes[i].places[1] + scenes[2].places[0] + datas[1].b;
            result += ivec4(scenes[1].fog) * i;
        })",
                input, 3, &all);
    for (const auto& [road, views] : all) EXPECT_EQ(views.missed, 0u) << road;
}

TEST(Debugger, FindsTheInputsAndOutputsOfALegacyShader) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    // The test waits for values that the shaders soon overwrite, such as gl_Position before its x
    // grows. Optimised code need not ever hold them.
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
    // What must be seen at least once, worked out from place = 1, 2, 3, 4. tint is 2, 3, 4, 5, and
    // gl_Position first gets it reversed, before its x becomes 6. In the fragment shader
    // int(tint.x) - 2 is 0, so pairs[0] = 1, 2 is added to the first two components, and color
    // goes from 2, 3, 4, 5 to 3, 5, 4, 5. Its last value, after the doubling, is not waited for.
    std::vector<Variable> missing = {{Hardware::kVertex, "place", evalFloats({1, 2, 3, 4})},
                                     {Hardware::kVertex, "tint", evalFloats({2, 3, 4, 5})},
                                     {Hardware::kVertex, "gl_Position", evalFloats({5, 4, 3, 2})},
                                     {Hardware::kFragment, "tint", evalFloats({2, 3, 4, 5})},
                                     {Hardware::kFragment, "color", evalFloats({2, 3, 4, 5})},
                                     {Hardware::kFragment, "color", evalFloats({3, 5, 4, 5})}};
    currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
        // An entry goes once its place holds all four expected words at one stop. Other stops may
        // show other values, since the variables change, and that is no failure. What is left
        // after the draw was never seen.
        std::erase_if(missing, [&](const Variable& variable) {
            // Both stages have a tint, so an entry is looked up only while its own stage is
            // running.
            if (variable.stage != currentWatch.stage) return false;
            const TZC_DI_CONTEXT* info = ztSHADER_GetDebugInfo(program.pointers()[variable.stage]);
            const auto places = placesOf(info, pc, variable.name);
            // An empty list counts as not found, so places[0] is not touched when there is none.
            return isFound(places) && wordsAt(places[0], thread, group) == variable.words;
        });
    };
    const EvalInput input = {.values = {{"place", evalFloats({1, 2, 3, 4})}}};
    LegacyDriver driver(program, input);
    Draw draw;
    draw.vertices.resize(2);
    // Both vertices get the same attributes, so the expected values hold whichever of them is
    // running.
    for (auto& vertex : draw.vertices) driver.placeAttributes(vertex, input);
    driver.hardware.draw(draw);
    currentWatch = {};
    for (const Variable& variable : missing) ADD_FAILURE() << variable.name << variable.stage;
}

TEST(Debugger, FindsTheInputsAndOutputsOfAVertexShader) {
    // In the first shader the body of the outer loop runs once, as n starts at 0, and first hands
    // v back unchanged, so passed ends up equal to given. In the second, noise changes passed only
    // after work has written the same value again. In the third, the mask limits the index to 0
    // and 1, so rows[2] keeps given.zw.
    const std::vector<std::string> vertices = {
        // The input also goes through a function.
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
        // The output has its value before the function gives it the same.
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
        })",
        // An index chooses an element of an output between two others.
        R"(in ivec4 given;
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
        })",
    };
    expectAllFound(Stage::Vertex, vertices);
}

TEST(Debugger, FindsBuiltInVariables) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    // The second entry is the built-in that is asked for by name at the end of the loop. The views
    // run the whole shader, with the other built-ins that it uses.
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
            })"},
    };
    for (const auto& [stage, name, text] : cases) {
        SCOPED_TRACE(text);
        ViewsByRoad all;
        // The compute shader needs a buffer to write into. With four invocations its highest index
        // is 3 * 2 + 1 = 7, well within the 64 words.
        if (stage == Stage::Compute)
            viewCompute(text, {.memory = {{"Data", numberedWords(64)}}}, 3, &all);
        else
            viewAlone(stage, text, {}, 3, &all);
        for (const auto& [road, views] : all) EXPECT_EQ(views.missed, 0u) << road;
        // A compile apart from the views asks for the name itself: at least one instruction must
        // give it a place. The debug info is read from the shader, and only after the compile,
        // because places belong to instructions.
        const frontend::Shader shader = translated(stage, text);
        const CompiledStage compiled(shader.nur.get(), {.chip = useChip("full")});
        EXPECT_TRUE(isEverFound(*shader.debugInfo, name)) << name;
    }
}

TEST(Debugger, FindsTheInputsAndOutputsOfAllStages) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    // The stages are joined by names: tint, tints, middle, mixed and color each leave one stage
    // and enter the next under the same name, so renaming one means changing both sides.
    const std::vector<frontend::Source> sources = {
        {Stage::Vertex, R"(#version 450
        in vec4 place;
        out vec4 tint;
        void main() {
            gl_Position = place;
            tint = place * 2.0;
        })"},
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
        void main() {
            result = color * 0.5;
            result += color;
        })"},
    };
    ViewsByRoad all;
    viewDrawing(sources, {}, 3, &all);
    expectAllFound(all);

    const frontend::Program program(frontend::compileGlsl(sources));
    std::vector<NUR_Shader*> shaders;
    // The linker gets plain pointers, so program has to live on; the debug info asked for below
    // also belongs to its shaders.
    for (const frontend::Shader& shader : program.shaders()) shaders.push_back(shader.nur.get());
    const LinkedProgram linked(shaders, {.chip = useChip("full")});
    // The first pair spells out its type because the bare braces after it take theirs from it.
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
    // In front of the first instruction the value is not in a register yet, so the debugger must
    // be told of no place rather than of one with something else in it. The call to at also
    // requires that the variable is listed there at all.
    EXPECT_EQ(places.at(0).regFirst, TZC_DI_NONE);
}

TEST(Debugger, FindsWhatStagesComputeFromTheirInputs) {
    const frontend::Source vertex = {Stage::Vertex, R"(#version 450
        in ivec4 given;
        flat out ivec4 first;
        void main() { first = given; gl_Position = vec4(1); })"};
    const frontend::Source fragment = {Stage::Fragment, R"(#version 450
        flat in ivec4 second;
        out ivec4 result;
        void main() { result = second; })"};
    // These are the declarations that the geometry shaders below share; each adds its own body.
    // The names fit the vertex shader, which writes first, and the fragment shader, which reads
    // second.
    const std::string geometry = R"(#version 450
        layout(triangles) in;
        layout(triangle_strip, max_vertices = 2) out;
        flat in ivec4 first[];
        flat out ivec4 second;)";
    // In the control shader, change picks the component (i * v.y) & 3, which stays within 0 to 3:
    // with i = 2 and v.y = 3 it is 6 & 3 = 2, so v.z gets v.x. In the second geometry shader y
    // feeds only a variable that nobody reads. The third calls pass before each of its two
    // vertices, but flips bits with 5 only for the first. The last program has no geometry stage,
    // so its fragment shader reads first instead of second.
    const struct {
        Stage stage;  // which the debugger looks at
        std::vector<frontend::Source> sources;
    } programs[] = {
        // An index chooses a component of what the stage has read.
        {Stage::TessControl,
         {vertex,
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
        void main() { result = third; })"}}},
        // It reads the same vertex several times.
        {Stage::Geometry,
         {vertex,
          {Stage::Geometry, geometry + R"(void main() {
            ivec4 saved[2] = ivec4[](first[1], first[1].wzyx * 3);
            ivec4 v = first[1];
            int sum = 0;
            for (int i = 0; i < 3; ++i)
                sum += saved[i & 1].x * saved[i & 1].y;
            saved[sum & 1].z = sum;
            second = v * saved[0] + saved[1];
            EmitVertex();
        })"},
          fragment}},
        {Stage::Geometry,
         {vertex,
          {Stage::Geometry, geometry + R"(void main() {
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
        })"},
          fragment}},
        {Stage::Geometry,
         {vertex,
          {Stage::Geometry, geometry + R"(ivec4 saved;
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
        })"},
          fragment}},
        // It passes an input to a function in two orders.
        {Stage::Vertex,
         {{Stage::Vertex, R"(#version 450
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
        void main() { result = first; })"}}},
    };
    for (const auto& [stage, sources] : programs) {
        ViewsByRoad all;
        // The other stages only feed the chosen one or use what it gives. The map is new for each
        // program, so a miss is reported for the program that caused it.
        viewDrawing(sources, {}, 6, &all, stage);
        expectAllFound(all);
    }
}

}  // namespace
