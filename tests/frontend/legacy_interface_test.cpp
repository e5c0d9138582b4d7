// What legacy shaders from GLSL exchange with the outside: uniforms, blocks, textures and images.
#include "bed/texture.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"

using frontend::Stage;

namespace {

// Draws with the linked program and returns the words of color 0 of the first fragment, each
// marked true in its EvalWord. A McError during the draw becomes a test failure that does not stop
// the test, and the result is then empty, so the comparison that follows fails too.
std::vector<EvalWord> colorOf(const LegacyProgram& program, const EvalInput& input) {
    Draw draw;
    // The vertices keep their default contents. The vertex shaders given to this function read no
    // attributes, only constants and uniforms.
    draw.vertices.resize(2);
    std::vector<EvalWord> color;
    try {
        const Drawn drawn = LegacyDriver(program, input).hardware.draw(draw);
        for (const uint32_t bits : drawn.fragments.at(0).colors.at(0))
            color.push_back({bits, true});
    } catch (const McError& error) {
        ADD_FAILURE() << error.what;
    }
    return color;
}

// With i = 1 the indices run through padded registers: a column of a matrix and an element of a
// float array each take four words. So turns[2][1] is column 5 and starts at word 20, and
// turns[1][0][1] is word 9. In grid, whose words count from 100, [1][2] is element 5 and gives
// 120, while [0][1] gives 104. The copy in light must agree with reading the uniform directly.
TEST(LegacyUniforms, AreIndexedThroughStructsArraysAndMatrices) {
    const EvalInput input = {.values = {{"i", {1}},
                                        {"lights[0].on", {0}},
                                        {"lights[1].on", {1}},
                                        {"lights[1].place", numberedWords(2, 50)},
                                        {"lights[1].turns", numberedWords(24)},
                                        {"grid", numberedWords(24, 100)}}};
    computeOnEachRoad(R"(
        struct Light { vec2 place; bool on; mat2 turns[3]; };
        uniform Light lights[2];
        uniform float grid[2][3];
        uniform int i;
        buffer Data { vec4 a, b; };
        void main() {
            Light light = lights[i];
            a = vec4(lights[i].turns[2][i], light.place.y, light.turns[i][0][i]);
            b = vec4(grid[i][2], grid[0][i], lights[i].on, lights[1 - i].on);
        })",
                      input, [](const EvalValues& memory) {
                          expectFloats(memory.at("Data"), {20, 21, 51, 9, 120, 104, 1, 0});
                      });
}

// Row-major matrices keep a column spread over the rows, four words apart. In lights[1], at word
// 32, the place is followed by the rows of turn at 36 and 40, so turn[0] is {36, 40}. In across,
// at word 8, column 1 is {9, 13, 17}. Scene[0] counts from 100 and Scene[1] from 0, so a value
// also tells which block it came from: 104 is weights[1] of the first.
TEST(LegacyBlocks, AreReadByTheirLayout) {
    computeOnEachRoad(
        R"(
        struct Light { vec2 place; mat2 turn; };
        layout(std140) uniform Scene {
            float weights[2];                   // word 0
            layout(row_major) mat2x3 across;    // 8
            layout(row_major) Light lights[2];  // 20, 32
        } scenes[2];
        uniform int i;
        buffer Data { vec4 a, b, c; };
        void main() {
            Light light = scenes[i].lights[i];
            a = vec4(light.turn[0], light.place.y, scenes[1].weights[i]);
            b = vec4(scenes[1].across[i], scenes[1].across[0][i]);
            c = vec4(scenes[1].across * vec2(1, 0), scenes[0].weights[1]);
        })",
        {.values = {{"i", {1}}},
         .memory = {{"Scene[0]", numberedWords(44, 100)}, {"Scene[1]", numberedWords(44)}}},
        [](const EvalValues& memory) {
            expectFloats(memory.at("Data"), {36, 40, 33, 4, 9, 13, 17, 12, 8, 12, 16, 104});
        });
}

// The block has 10 words: count, top, and two items of four, so length() is 2 and count = 1
// chooses the second item. The index in pair[data.count] must be read before atomicAdd makes count
// 6; then pair[1] gets 1 + 100. atomicMax has to compare without sign, or 0x80000000 would lose
// against 2. The swap finds 3, returns it to rest[0] and leaves 9.
TEST(LegacyBlocks, AreWrittenAndCounted) {
    computeOnEachRoad(R"(
        struct Item { ivec2 pair; int rest[2]; };
        layout(std430) buffer Data { int count; uint top; Item items[]; } data;
        void main() {
            data.items[data.count] = Item(ivec2(data.items.length(), -1), int[](7, 8));
            data.items[0].pair[data.count] = atomicAdd(data.count, 5) + 100;
            atomicMax(data.top, 0x80000000u);
            data.items[0].rest[0] = atomicCompSwap(data.items[0].rest[1], 3, 9);
        })",
                      {.memory = {{"Data", {1, 2, 0, 0, 0, 3, 0, 0, 0, 0}}}},
                      [](const EvalValues& memory) {
                          expectInts(memory.at("Data"), {6, INT32_MIN, 0, 101, 3, 9, 2, -1, 7, 8});
                      });
}

// Invocation 0 clears total before the first barrier, and the sums are added only after it; the
// second barrier lets each invocation see all additions. So count is 8 and total is 0 + 1 + ... +
// 7 = 28, which makes 82800. Invocation 0 reads cell 7, whose x is 3 and whose flag is false:
// 82803. Invocation 4 reads cell 3, with the flag set: 82813. Nothing in main clears count, which
// relies on its empty initializer.
TEST(LegacyCompute, AGroupSharesMemoryAcrossBarriers) {
    computeOnEachRoad(
        R"(
        #extension GL_EXT_null_initializer : enable
        layout(local_size_x = 4, local_size_y = 2) in;
        buffer Data { int sums[8]; };
        struct Cell { bool isSet; ivec3 value; };
        shared Cell cells[8];
        shared int total, count = {};
        void put(uint me) { cells[me] = Cell(me < 4u, ivec3(gl_LocalInvocationID)); }
        void main() {
            uint me = gl_LocalInvocationIndex;
            if (me == 0u) total = 0;
            put(me);
            atomicAdd(count, 1);
            barrier();
            atomicAdd(total, int(me));
            barrier();
            Cell other = cells[7u - me];
            sums[me] = count * 10000 + total * 100 + other.value.x + (other.isSet ? 10 : 0);
        })",
        {}, [](const EvalValues& memory) {
            expectInts(memory.at("Data"), {82803, 82802, 82801, 82800, 82813, 82812, 82811, 82810});
        });
}

// An atomic operation returns what the texel held before it, so before is 40, and the load
// afterwards finds 42.
TEST(LegacyImages, AreReadWrittenAndChangedAtomically) {
    computeOnEachRoad(R"(
        layout(r32i) uniform iimage2D counts;
        buffer Data { int before; int after; };
        void main() {
            imageStore(counts, ivec2(1, 2), ivec4(40));
            before = imageAtomicAdd(counts, ivec2(1, 2), 2);
            after = imageLoad(counts, ivec2(1, 2)).x;
        })",
                      {}, [](const EvalValues& memory) {
                          expectInts(memory.at("Data"), {40, 42});
                      });
}

// Each image is written at the same x and y, so images that shared storage would spoil each
// other's values. The results also depend on the constructors' arguments being evaluated from left
// to right: one goes from 44 to 47, 42, 7 and 8, each call returning the value before its change.
// In three, 9 is swapped for 6, the maximum with 7 returns 6, and the load finds 7.
TEST(LegacyImages, OfSeveralTypesKeepApart) {
    computeOnEachRoad(R"(
        layout(r32i) uniform iimage2D one;
        layout(rgba32f) uniform image2D two[2];
        layout(r32ui) uniform uimage3D three;
        buffer Data { ivec4 a; ivec4 b; vec4 c; };
        void main() {
            ivec2 at = ivec2(1, 2);
            imageStore(one, at, ivec4(44));
            imageStore(two[0], at, vec4(5, 6, 7, 8));
            imageStore(two[1], at, vec4(1, 2, 3, 4));
            imageStore(three, at.xyx, uvec4(9));
            a = ivec4(imageAtomicOr(one, at, 3), imageAtomicXor(one, at, 5),
                      imageAtomicMin(one, at, 7), imageAtomicExchange(one, at, 8));
            b = ivec4(imageAtomicCompSwap(three, at.xyx, 9u, 6u), imageAtomicMax(three, at.xyx, 7u),
                      imageLoad(three, at.xyx).x, imageLoad(one, at).x);
            c = imageLoad(two[1], at) * imageLoad(two[0], at);
        })",
                      {}, [](const EvalValues& memory) {
                          // A copy, because the block holds both kinds of numbers: words 8 to 11
                          // are the floats of c, and the copy is then cut to the eight integers of
                          // a and b.
                          std::vector<EvalWord> data = memory.at("Data");
                          // The product of two[1] and two[0], component by component: 1 * 5, 2 *
                          // 6, 3 * 7, 4 * 8.
                          expectFloats({data.begin() + 8, data.end()}, {5, 12, 21, 32});
                          data.resize(8);
                          expectInts(data, {44, 47, 42, 7, 9, 6, 7, 8});
                      });
}

// A texel is four words, so texel 1 of one begins with 5, and the z and w of texel 1 of many[1]
// are 17 and 18. many[2] has only the two words that the shader reads from it. The array is
// indexed both by a constant and by the uniform i = 1.
TEST(LegacyImages, HaveTheTexelsOfBuffers) {
    computeOnEachRoad(R"(
        uniform isamplerBuffer one, many[3];
        uniform int i;
        buffer Data { ivec4 a, b; };
        void main() {
            a = ivec4(texelFetch(one, 1).xy, texelFetch(many[2], 0).xy);
            b = ivec4(texelFetch(many[i], 1).zw, textureSize(one), textureSize(many[i]));
        })",
                      {.values = {{"i", {1}}},
                       .memory = {{"one", {1, 2, 3, 4, 5, 6, 7, 8}},
                                  {"many[1]", {11, 12, 13, 14, 15, 16, 17, 18}},
                                  {"many[2]", {21, 22}}}},
                      [](const EvalValues& memory) {
                          // The size asked of a buffer texture is the bed's constant, and does not
                          // follow from the number of words given as its memory.
                          const int size = kTextureSize[0];
                          expectInts(memory.at("Data"), {5, 6, 21, 22, 17, 18, size, size});
                      });
}

// The test bed has a derivative for each value, and none of its samples.
TEST(Inputs, AreInterpolatedAtAnotherPlaceThroughBothDoors) {
    // The offsets differ in sign and size between the two calls, and the second takes a single
    // component of another array element, so a mixed-up axis, element or component changes the
    // result.
    const std::string text = R"(
        in vec4 v[2];
        out vec4 color;
        void main() {
            color = vec4(interpolateAtOffset(v[1], vec2(0.25, -0.5)).xyz, interpolateAtOffset(v[0].w, vec2(0.5, 0)));
        })";
    // What interpolation at an offset must give in the bed: the value moved along its two
    // derivatives, each of which the bed works out from the value itself.
    const auto moved = [](float value, float x, float y) {
        return value + x * derivativeX(value) + y * derivativeY(value);
    };
    // The first three are x, y and z of v[1], which is {1, 2, 3, 4}; the last is w of v[0], which
    // is 8.
    const std::vector<float> expected = {moved(1, 0.25, -0.5), moved(2, 0.25, -0.5),
                                         moved(3, 0.25, -0.5), moved(8, 0.5, 0)};
    // For the stage that runs alone, v is given here as eight floats, v[0] first. They must stay
    // equal to what the vertex shader below writes, since both runs are compared with the same
    // expected values.
    const EvalInput input = {
        .values = {{"v", evalFloats({5, 6, 7, 8, 1, 2, 3, 4})}, {"#EnableMultiSampleBuffer", {0}}}};

    const TZC_HW_CONFIG chip = useChip("full");
    LegacyProgram program;
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    addGlsl(program, {{Stage::Vertex, R"(
        out vec4 v[2];
        void main() { gl_Position = v[0] = vec4(5, 6, 7, 8); v[1] = vec4(1, 2, 3, 4); })"},
                      {Stage::Fragment, text}});
    ASSERT_EQ(program.link(flags), ztSTATUS_OK);
    expectFloats(colorOf(program, input), expected);

    // The second door compiles the fragment stage alone for the same chip, with no vertex stage
    // and no link. A complaint must be ruled out before the run.
    const CompiledStage compiled(translated(Stage::Fragment, text).nur.get(), {.chip = chip});
    ASSERT_EQ(compiled.complaint, "");
    expectFloats(compiled.run(input).outputs.at("color"), expected);
}

// The other door is the judge: its own test has what the language says.
TEST(LegacyTextures, GiveWhatTheOtherDoorGives) {
    // Ends with a function that takes a sampler as its parameter; each expression below becomes
    // the body of main behind it.
    const std::string declarations = R"(
        uniform sampler2D plane, planes[3];
        uniform isampler3D space;
        uniform samplerCube cube;
        uniform sampler2DArray layers;
        uniform sampler1D line;
        uniform sampler2DShadow shadow;
        uniform sampler2DArrayShadow shadows;
        flat in vec4 v;
        out vec4 color;
        vec4 through(sampler2D which) { return texture(which, v.xy); })";
    // The flat output hands the uniform on without interpolation, so the fragment computes with
    // exactly the words that the judge gets as its input v.
    const frontend::Source vertex = {Stage::Vertex, R"(
        flat out vec4 v;
        uniform vec4 given;
        void main() { gl_Position = v = given; })"};
    // The w of 2 has several uses below: it chooses planes[2], divides the coordinates of the
    // projections, and makes the texel (2, 2) for texelFetch.
    const std::vector<uint32_t> v = evalFloats({0.25f, 0.5f, 0.75f, 2});
    // Each must have the type vec4, as it is assigned to color. Calls are added up where possible,
    // so one program covers several, and the trace names the expression that failed.
    const char* expressions[] = {
        "texture(plane, v.xy, 1.0) + through(planes[1]) + textureLod(planes[int(v.w)], v.yx, "
        "2.0)",
        "textureProj(plane, v) + texture(layers, v.xyz) + texture(line, v.z)",
        "textureGrad(plane, v.xy, v.xx, v.yz) + texture(cube, v.zyx) + texture(space, v.xyz)",
        "texelFetch(plane, ivec2(v.ww), 1)",
        "vec4(texture(shadow, v.xyz), textureProj(shadow, v), texture(shadows, v.xywz), 0)",
        "textureGather(plane, v.xy, 2) + textureGather(shadow, v.xy, v.z) + "
        "textureGatherOffset(plane, v.xy, ivec2(1))",
        "textureLodOffset(plane, v.xy, 1.0, ivec2(1, -2))",
        "textureOffset(plane, v.xy, ivec2(3, -2)) + textureOffset(layers, v.xyz, ivec2(1), 1.0)",
        "textureGradOffset(plane, v.xy, v.xx, v.yz, ivec2(1, 2))",
        "vec4(textureSize(layers, 1), textureSize(planes[1], 2).x)",
        "vec4(textureQueryLod(plane, v.xy), textureQueryLod(space, v.zyx))",
    };
    for (const auto& [chip, level] : kChipsAndLevels) {
        TZC_HW_CONFIG config = useChip(chip);
        // Set on every chip, so that the gathers and the queries of a level in the list above can
        // be compiled for each of them. This has to follow useChip, which supplies the
        // configuration that is changed.
        for (const uint32_t feature : {TZC_HW_GATHER_INSTS, TZC_HW_LODQ, TZC_HW_LODQ_FLUSH})
            setChipFeature(config, feature, true);
        const uint32_t flags = useLevel(level);
        for (const char* expression : expressions) {
            SCOPED_TRACE(testing::Message() << chip << " at level " << level << ": " << expression);
            const std::string text = declarations + "void main() { color = " + expression + "; }";
            // The judge evaluates the translated fragment shader itself, without a link or the
            // legacy compiler's hardware code.
            const EvalResult other =
                evaluate(translated(Stage::Fragment, text).nur.get(), {.values = {{"v", v}}});
            std::vector<float> expected;
            for (const EvalWord& word : other.outputs.at("color"))
                expected.push_back(word.asFloat());
            LegacyProgram program;
            addGlsl(program, {vertex, {Stage::Fragment, text}});
            ASSERT_EQ(program.link(flags), ztSTATUS_OK) << program.listing();
            expectFloats(colorOf(program, {.values = {{"given", v}}}), expected);
            // The comparison above does not end the test by itself. Stopping here prints the
            // listing of the first program that fails, before the next one is built.
            ASSERT_FALSE(HasFailure()) << program.listing();
        }
    }
}

// Which the other door does not take.
TEST(LegacyTextures, ThatAnIndexChoosesFromStructuresHaveTheirSize) {
    for (const auto& [chip, level] : kChipsAndLevels) {
        SCOPED_TRACE(testing::Message() << chip << " at level " << level);
        useChip(chip);
        const uint32_t flags = useLevel(level);
        LegacyProgram program;
        addGlsl(program, {{Stage::Vertex, R"(
            flat out ivec4 v;
            uniform ivec4 given;
            void main() { gl_Position = vec4(v = given); })"},
                          {Stage::Fragment, R"(
            uniform struct { float gain; sampler2D map; } lights[3];
            flat in ivec4 v;
            out vec4 color;
            void main() { color = vec4(textureSize(lights[v.x].map, 1), textureSize(lights[v.y].map, 0)); })"}});
        ASSERT_EQ(program.link(flags), ztSTATUS_OK) << program.listing();
        const float width = kTextureSize[0], height = kTextureSize[1];
        // The x of given is 2 and asks lights[2] for level 1, which has half the size; the y is 0
        // and asks lights[0] for level 0. The sampler stands behind a float in the structure, so
        // its index must not be taken for that of the structure's registers.
        expectFloats(colorOf(program, {.values = {{"given", {2, 0, 0, 1}}}}),
                     {width / 2, height / 2, width, height});
    }
}

TEST(LegacyTextures, OnlyAChipWithTheInstructionIsAskedForALevel) {
    // Only compiles and never links, so an error that is thrown here comes from taking in the
    // shader.
    const auto build = [] {
        LegacyProgram program;
        addGlsl(program, {{Stage::Fragment, R"(
            uniform sampler2D picture;
            in vec2 at;
            out vec2 levels;
            void main() { levels = textureQueryLod(picture, at); })"}});
    };
    // The order matters: the same shader must be refused before the feature is set on this chip
    // and accepted afterwards.
    TZC_HW_CONFIG chip = useChip("full");
    useLevel(ztNURCG_LEGACY);
    EXPECT_THROW(build(), frontend::Error);
    setChipFeature(chip, TZC_HW_LODQ_FLUSH, true);
    EXPECT_NO_THROW(build());
}

}  // namespace
