// What shaders exchange with the outside: blocks, textures, images, other stages; and bad input.
#include <bit>
#include <numeric>
#include <spirv-tools/libspirv.hpp>

#include "bed/legacy/checker.h"
#include "bed/nur/passes.h"
#include "bed/texture.h"
#include "frontend/glsl_run.h"
#include "hep_test.h"
#include "legacy.h"

using frontend::Error;
using frontend::Stage;
using testing::HasSubstr;

namespace {

// Offsets count words of 4 bytes under std140. Each float of an array takes 4 words, a row-major
// mat2x3 is stored as three rows of two floats that start 4 words apart, and a Light takes 12
// words. So lights[1] begins at 20 + 12 = 32 and the block ends at 44, the number of words
// supplied below.
TEST(Blocks, AreReadByTheirLayout) {
    useChip();
    const frontend::Shader shader = translated(Stage::Vertex, R"(
        struct Light { vec2 place; mat2 turn; };
        layout(binding = 0, std140) uniform Scene {
            float weights[2];                   // word 0
            layout(row_major) mat2x3 across;    // 8
            layout(row_major) Light lights[2];  // 20, 32
        } scenes[2];
        layout(push_constant) uniform Pushed { layout(offset = 16) vec2 shift; };
        in int i;
        out vec4 a, b, c;
        void main() {
            Light light = scenes[i].lights[i];
            a = vec4(light.turn[0], light.place.y, scenes[1].weights[i]);
            b = vec4(scenes[1].across[i], scenes[1].across[0][i]);
            c = vec4(scenes[1].across * vec2(1, 0), shift[i]);
        })");
    // The words count up from 0, so each expected number below is also the place it was read from.
    // Only scenes[1] gets memory, which is enough because i is 1. The two words for Pushed start
    // at the member's offset of 16 bytes, not at byte 0, so shift[1] reads 1.
    const EvalResult ran = runBothWays(
        shader, {.values = {{"i", {1}}},
                 .memory = {{"scenes[1]", numberedWords(44)}, {"Pushed", numberedWords(2)}}});
    ASSERT_EQ(ran.error, "");
    // In lights[1] the rows of turn lie at 36 and 40, so its column 0 is (36, 40). place.y is at
    // 32 + 1, and weights[1] at 4 because of the array's stride.
    expectFloats(ran.outputs.at("a"), {36, 40, 33, 4});
    // Column 1 takes the second float of each row: 8 + 1, 12 + 1 and 16 + 1. across[0][1] is
    // column 0 in the second row, which is word 12.
    expectFloats(ran.outputs.at("b"), {9, 13, 17, 12});
    expectFloats(ran.outputs.at("c"), {8, 12, 16, 1});
    EXPECT_EQ(shader.pushConstants->offset, 16u);
}

// An Item takes 4 words and items starts at word 2, so the 10 words supplied make items.length()
// 2. count starts at 1 and chooses both the item and the component that are written.
TEST(Blocks, AreWrittenAndCounted) {
    const frontend::Shader shader = translated(Stage::Compute, R"(
        layout(local_size_x = 1) in;
        struct Item { ivec2 pair; int rest[2]; };
        layout(binding = 0, std430) buffer Data { int count; uint top; Item items[]; } data;
        void main() {
            data.items[data.count] = Item(ivec2(data.items.length(), -1), int[](7, 8));
            data.items[0].pair[data.count] = atomicAdd(data.count, 5) + 100;
            atomicMax(data.top, 0x80000000u);
            data.items[0].rest[0] = atomicCompSwap(data.items[0].rest[1], 3, 9);
        })");
    const EvalResult ran =
        runBothWays(shader, {.values = {{"gl_WorkGroupID", {0, 0, 0}}},
                             .memory = {{"data", {1, 2, 0, 0, 0, 3, 0, 0, 0, 0}}}});
    ASSERT_EQ(ran.error, "");
    // The index of pair has to be read before atomicAdd raises count from 1 to 6: the old count
    // plus 100 lands in word 3. The maximum is unsigned, so 0x80000000 beats 2, where a signed one
    // would have kept 2. The swap finds the 3 it expects, leaves 9 in word 5 and returns 3 into
    // word 4.
    expectInts(ran.memory.at("data"), {6, INT32_MIN, 0, 101, 3, 9, 2, -1, 7, 8});
}

// Row-major storage splits a column over several rows, so writing a column, or one component of
// it, has to scatter its values. Rows of three floats are 4 words apart, rows of two only 2.
TEST(Blocks, KeepTheRowsOfMatricesTogether) {
    const frontend::Shader shader = translated(Stage::Compute, R"(
        layout(local_size_x = 1) in;
        layout(binding = 0, std430, row_major) buffer Data { mat3x2 a; mat2 b; int i; } data;
        void main() {
            data.a = mat3x2(1, 2, 3, 4, 5, 6);  // rows at 0 and 4
            data.b = mat2(data.a) * 2;          // 8 and 10
            data.b[data.i][1] = data.b[1 - data.i].x;
        })");
    const EvalResult ran = runBothWays(shader, {.memory = {{"data", std::vector<uint32_t>(13)}}});
    ASSERT_EQ(ran.error, "");
    // mat2(data.a) * 2 has the columns (2, 4) and (6, 8), stored as the rows 2, 6 and 4, 8. With i
    // at 0, row 1 of column 0 then takes the 6 from row 0 of column 1, which turns the 4 in word
    // 10 into 6. Words 3 and 7 are padding and keep their 0.
    expectFloats(ran.memory.at("data"), {1, 3, 5, 0, 2, 4, 6, 0, 2, 6, 6, 8});
}

TEST(Blocks, MayHaveAnArrayOfOneBesideOneWithoutALength) {
    const frontend::Shader shader = translated(Stage::Compute, R"(
        layout(local_size_x = 1) in;
        layout(binding = 0, std430) buffer Data { float one[1]; float rest[]; } data;
        void main() { data.rest[gl_WorkGroupID.x] = data.one[0]; })");
    std::string difference;
    // Two things must be empty: what is printed while compiling, and the difference that
    // compilesRight returns. The lambda stores the second outside, since hepTestPrintedBy returns
    // only the printed text.
    EXPECT_EQ(hepTestPrintedBy([&] { difference = compilesRight(shader.nur.get()); }), "");
    EXPECT_EQ(difference, "");
}

// The length of sums comes from a specialization constant: 3 * 2 - 1 = 5. The last element is
// therefore 4 * 7 = 28, where 7 is scenes[1].i, chosen by the 1 in n[1].
TEST(Blocks, OfAnArrayThatLeavesItsLengthOpen) {
    const frontend::Shader shader = translated(Stage::Compute, R"(
        #extension GL_EXT_nonuniform_qualifier : require
        layout(constant_id = 0) const int kCount = 3;
        layout(local_size_x = 1) in;
        layout(binding = 0) uniform Scene { int i; } scenes[];
        layout(binding = 1, std430) buffer Data { int n[2]; };
        void main() {
            int sums[kCount * 2 - 1];
            for (int i = 0; i < sums.length(); ++i) sums[i] = i * scenes[nonuniformEXT(n[1])].i;
            n[0] = sums[sums.length() - 1];
        })");
    // With no length in the text, the binding must still have room for more than one block, or
    // scenes[1] would lie outside it.
    EXPECT_GT(shader.resources.at(0).binding.arraySize, 1u);
    const EvalResult ran = runBothWays(shader, {.memory = {{"scenes[1]", {7}}, {"Data", {0, 1}}}});
    ASSERT_EQ(ran.error, "");
    expectInts(ran.memory.at("Data"), {28, 1});
}

// The two barriers order the steps. Invocation 0 clears total before the first, everyone adds to
// it between them, and it is read after the second. count is added to before the first barrier, so
// it relies on its null initializer: a 0 stored by one invocation could wipe out what others had
// already added.
TEST(Compute, AGroupSharesMemoryAcrossBarriers) {
    const frontend::Shader shader = translated(Stage::Compute, R"(
        #extension GL_EXT_null_initializer : enable
        layout(local_size_x = 4, local_size_y = 2) in;
        layout(binding = 0, std430) buffer Data { int sums[8]; } data;
        struct Cell { bool isSet; ivec3 value; };
        shared Cell cells[8];
        shared int total, count = {};
        void main() {
            uint me = gl_LocalInvocationIndex;
            if (me == 0u) total = 0;
            cells[me] = Cell(me < 4u, ivec3(gl_LocalInvocationID));
            atomicAdd(count, 1);
            barrier();
            atomicAdd(total, int(me));
            barrier();
            Cell other = cells[7u - me];
            data.sums[me] = count * 10000 + total * 100 + other.value.x + (other.isSet ? 10 : 0);
        })");
    const std::vector<EvalResult> ran =
        evaluateGroup(shader.nur.get(), groupInputs(shader.nur.get()));
    ASSERT_EQ(ran[0].error, "");
    // Eight invocations give count 8 and total 0 + 1 + ... + 7 = 28, hence 82800 in each sum. The
    // rest comes from the cell at the opposite end: invocation 0 reads cell 7, with x = 3 and
    // isSet false, for 82803, while invocation 4 reads cell 3, with x = 3 and isSet true, for
    // 82813.
    expectInts(ran[0].memory.at("data"), {82803, 82802, 82801, 82800, 82813, 82812, 82811, 82810});
    EXPECT_EQ(compilesRight(shader.nur.get()), "");
}

// Each case pairs a GLSL expression with the read it should amount to. The expected color comes
// from calling readTexture directly with that read, so a wrong operand or a wrong element of
// planes shows up as a different texel.
TEST(Textures, GetTheOperandsThatTheLanguageSays) {
    using Kind = TextureRead::Kind;
    // The operands are worked out for v = (0.25, 0.5, 0.75, 2). planes[int(v.w)] is planes[2],
    // textureProj divides by w to get (0.125, 0.25), and the layer 0.75 is rounded to 1. Operands
    // that an expression leaves out keep the defaults of TextureRead.
    const struct {
        const char* expression;
        Texture texture;
        TextureRead read;
    } cases[] = {
        {"texture(plane, v.xy, 1.0)",
         {"plane", NUR_TYPE_SAMPLER_2D},
         {.coordinate = {0.25f, 0.5f}, .bias = 1}},
        {"through(planes[1])", {"planes[1]", NUR_TYPE_SAMPLER_2D}, {.coordinate = {0.25f, 0.5f}}},
        {"textureLod(planes[int(v.w)], v.yx, 2.0)",
         {"planes[2]", NUR_TYPE_SAMPLER_2D},
         {.coordinate = {0.5f, 0.25f}, .level = 2}},
        {"textureProj(plane, v)", {"plane", NUR_TYPE_SAMPLER_2D}, {.coordinate = {0.125f, 0.25f}}},
        {"texture(layers, v.xyz)",
         {"layers", NUR_TYPE_SAMPLER_2D_ARRAY},
         {.coordinate = {0.25f, 0.5f, 1}}},
        {"texture(line, v.z)", {"line", NUR_TYPE_SAMPLER_1D}, {.coordinate = {0.75f}}},
        {"textureLodOffset(plane, v.xy, 1.0, ivec2(1, -2))",
         {"plane", NUR_TYPE_SAMPLER_2D},
         {.coordinate = {0.25f, 0.5f}, .level = 1, .offset = {1, -2}}},
        {"textureGrad(plane, v.xy, v.xx, v.yz)",
         {"plane", NUR_TYPE_SAMPLER_2D},
         {.coordinate = {0.25f, 0.5f}, .gradients = {{{{0.25f, 0.25f}, {0.5f, 0.75f}}}}}},
        {"texelFetch(plane, ivec2(v.ww), 1)",
         {"plane", NUR_TYPE_SAMPLER_2D},
         {.kind = Kind::Fetch, .coordinate = {2, 2}, .level = 1}},
        {"textureGather(plane, v.xy, 2)",
         {"plane", NUR_TYPE_SAMPLER_2D},
         {.kind = Kind::Gather, .coordinate = {0.25f, 0.5f}, .level = 0, .number = 2}},
        {"textureGather(shadow, v.xy, v.z)",
         {"shadow", NUR_TYPE_SAMPLER_2D_SHADOW},
         {.kind = Kind::Gather, .coordinate = {0.25f, 0.5f}, .level = 0, .reference = 0.75f}},
    };
    const std::string declarations = R"(
        uniform sampler2D plane, planes[3];
        uniform sampler2DArray layers;
        uniform sampler1D line;
        uniform sampler2DShadow shadow;
        layout(binding = 8) uniform texture2D picture;
        layout(binding = 9) uniform sampler filtering;
        in vec4 v;
        out vec4 color;
        vec4 through(sampler2D which) { return texture(which, v.xy); })";
    // Builds a whole fragment shader around one expression. The trace names the expression here as
    // well, because the calls after the loop have no trace of their own.
    const auto colorOf = [&](const std::string& expression) {
        SCOPED_TRACE(expression);
        const frontend::Shader shader = translated(
            Stage::Fragment, declarations + "void main() { color = " + expression + "; }");
        return runBothWays(shader, {.values = {{"v", evalFloats({0.25f, 0.5f, 0.75f, 2})}}})
            .outputs["color"];
    };
    for (const auto& [expression, texture, read] : cases) {
        SCOPED_TRACE(expression);
        // The texel is reinterpreted as four floats, bit for bit and not by conversion, to match
        // the vec4 that the shader writes.
        const auto texel = std::bit_cast<std::array<float, 4>>(readTexture(texture, read));
        expectFloats(colorOf(expression), {texel.begin(), texel.end()});
    }
    // Each level halves the width and height but leaves the number of layers alone. Level 1 of
    // layers is thus divided by 2 in two components only, and level 2 of planes[1] by 4.
    expectFloats(colorOf("vec4(textureSize(layers, 1), textureSize(planes[1], 2).x)"),
                 {kTextureSize[0] / 2, kTextureSize[1] / 2, kTextureSize[2], kTextureSize[0] / 4});
    // The color is dropped here: this covers a texture and a sampler that are bound separately and
    // joined in the shader, and relies on the checks made inside translated and runBothWays.
    colorOf("texture(sampler2D(picture, filtering), v.xy) + texture(shadow, v.xyz)");
}

// No colors are listed here; what counts are the checks inside runBothWays, made for both chips.
// The offsets differ from each other and reach from -8 to 7, so mixing up two of the four texels
// of textureGatherOffsets would read other places.
TEST(Textures, AreGatheredOneByOneWhereTheChipHasNoInstruction) {
    const std::string declarations = R"(
        uniform sampler2D plane, planes[2];
        uniform isampler2DArray layers;
        uniform sampler2DRect rectangle;
        uniform samplerCube cube;
        uniform sampler2DArrayShadow shadow;
        uniform samplerCubeArrayShadow shadows;
        uniform texture2D picture;
        uniform sampler filtering;
        in vec4 v;
        out vec4 color;
        const ivec2 offsets[] = ivec2[](ivec2(1, 0), ivec2(0, 3), ivec2(-8, 7), ivec2(2, -1));)";
    // In the cube case the four directions have different largest components and signs, so they
    // fall on four different faces. The factors 1, 2, 4 and 8 keep the gathers apart in the sum,
    // so swapping two of them would not go unnoticed. The rectangle takes its coordinates in
    // texels, hence the factor 7.
    for (const char* expression : {
             "textureGather(plane, v.xy, 2) + textureGatherOffset(planes[int(v.w) & 1], v.yx, "
             "ivec2(1, -2))",
             "vec4(textureGather(layers, v.xyz, 1))",
             "textureGather(rectangle, v.xy * 7, 3)",
             "textureGatherOffsets(sampler2D(picture, filtering), v.xy, offsets, 1)",
             "textureGather(cube, v.xyz) + 2 * textureGather(cube, -v.yzx, 1) + "
             "4 * textureGather(cube, v.zxy, 2) + 8 * textureGather(cube, -v.xyz, 3)",
             "textureGather(shadow, v.xyz, v.w) + 2 * textureGather(shadows, v, v.x)",
         }) {
        SCOPED_TRACE(expression);
        // The declarations use nothing that belongs to one stage, so the same text serves as a
        // fragment and as a vertex shader.
        for (const Stage stage : {Stage::Fragment, Stage::Vertex}) {
            const frontend::Shader shader =
                translated(stage, declarations + "void main() { color = " + expression + "; }");
            for (const char* chip : {"full", "full-4-71"})
                runBothWays(shader, {.values = {{"v", evalFloats({0.3f, 0.6f, 0.7f, 0.4f})}}},
                            chip);
        }
    }
}

TEST(Images, AreReadWrittenAndChangedAtomically) {
    const frontend::Shader shader = translated(Stage::Compute, R"(
        layout(local_size_x = 1) in;
        layout(binding = 0, r32i) uniform iimage2D counts;
        layout(binding = 1, std430) buffer Data { int before; int after; } data;
        void main() {
            imageStore(counts, ivec2(1, 2), ivec4(40));
            data.before = imageAtomicAdd(counts, ivec2(1, 2), 2);
            data.after = imageLoad(counts, ivec2(1, 2)).x;
        })");
    const EvalResult ran = runBothWays(shader, {});
    ASSERT_EQ(ran.error, "");
    // The atomic addition returns the value from before it, 40, and the load after it must already
    // see 42.
    expectInts(ran.memory.at("data"), {40, 42});
}

// Image and coordinate would both lie in constant registers.
TEST(Images, OfAnArrayAreReadAtConstantPlaces) {
    // which is known only at run time, and 1 - which selects the other image, so both elements of
    // the array are used. The result is not compared here, so the test rests on the checks within
    // translated and runBothWays.
    runBothWays(translated(Stage::Compute, R"(
        layout(local_size_x = 1) in;
        layout(r32i) uniform iimage2D counts[2];
        buffer Data { int i; ivec3 seen; };
        const ivec2 corners[2] = ivec2[](ivec2(0, 1), ivec2(1, 0));
        void main() {
            int which = i & 1;
            seen.x = imageLoad(counts[which], ivec2(0, 1)).x;
            seen.y = imageAtomicMax(counts[1 - which], ivec2(1, 2), 7);
            seen.z = imageLoad(counts[which], corners[which]).x;
        })"),
                {}, "full");
}

// The chip takes images from constants, whether copies are propagated or not.
TEST(Images, WithSlicesGoThroughTheLibrary) {
    frontend::legacy::installCompilers();
    const TZC_HW_CONFIG chip = useChip("full");
    // The third coordinate is a depth, a layer or a face, depending on the shape. Slice 0 gets 7
    // after slice 1 got 40, so code that lost the slice would overwrite the 40 and give 7 and 9 in
    // place of 40 and 42.
    for (const char* shape : {"3D", "2DArray", "Cube"}) {
        const frontend::Shader shader = translated(
            Stage::Fragment, std::string("layout(r32i) uniform iimage") + shape + R"( counts;
            out ivec2 result;
            void main() {
                imageStore(counts, ivec3(1, 2, 1), ivec4(40));
                imageStore(counts, ivec3(1, 2, 0), ivec4(7));
                result.x = imageAtomicAdd(counts, ivec3(1, 2, 1), 2);
                result.y = imageLoad(counts, ivec3(1, 2, 1)).x;
            })");
        for (const char* options : {"", "-CPP:off", "-DCE:off", "-O:0"}) {
            SCOPED_TRACE(std::string(shape) + options);
            // The stage is compiled afresh for each set of options. Its complaint has to be empty
            // before it is run, and the trace tells which shape and options failed.
            const CompiledStage compiled(shader.nur.get(), {.chip = chip, .options = options});
            ASSERT_EQ(compiled.complaint, "");
            const EvalResult ran = compiled.run({}, {});
            ASSERT_EQ(ran.error, "");
            expectInts(ran.outputs.at("result"), {40, 42});
        }
    }
}

// Before and after the compiler has taken it to the low level.
template <class Check>
void checkAtEachLevel(const frontend::Shader& shader, Check check) {
    // The compiler works on the shader's own code, which check looks at again after each step. The
    // levels have to rise, since each step goes on from where the last one stopped.
    Compiler compiler(shader.nur.get(), useChip("all-stages"));
    for (const uint32_t level : {1, 2, 4, 6}) {
        SCOPED_TRACE(level);
        // Level 1 stands for the shader as it was translated, so check first runs with nothing
        // compiled. A failed assertion here leaves only this helper, and the test that called it
        // carries on.
        if (level > 1) {
            ASSERT_EQ(compiler.compileTo(level), "");
        }
        check();
    }
}

TEST(Stages, GeometryReadsAndEmitsVertices) {
    const frontend::Shader shader = translated(Stage::Geometry, R"(
        layout(triangles) in;
        layout(line_strip, max_vertices = 3) out;
        layout(location = 0) in Block { mat2 turn; float sizes[2]; } given[];
        layout(location = 0) out vec2 turned;
        void main() {
            for (int i = 0; i < 2; i++) {
                gl_Position = gl_in[i + 1].gl_Position;
                turned = given[2].turn * vec2(given[i].sizes[i], 1);
                EmitVertex();
            }
        })");
    // A name is followed by @ and the number of the input vertex. Each column or array element
    // takes a location of four words, so the columns of turn are (1, 2) and (3, 4), and sizes[1]
    // is found at word 4. Only the values that are compared later are supplied.
    const EvalInput input = {.values = {{"gl_Position@2", evalFloats({1, 2, 3, 4})},
                                        {"given_turn@2", evalFloats({1, 2, 0, 0, 3, 4})},
                                        {"given_sizes@0", evalFloats({5, 0, 0, 0, 6})},
                                        {"given_sizes@1", evalFloats({7, 0, 0, 0, 8})}}};
    checkAtEachLevel(shader, [&] {
        const EvalResult ran = evaluate(shader.nur.get(), input);
        ASSERT_EQ(ran.error, "");
        // The first vertex uses sizes[0] of given[0]: 5 * (1, 2) + (3, 4) = (8, 14). The second
        // uses sizes[1] of given[1]: 8 * (1, 2) + (3, 4) = (11, 20). Its position is that of input
        // vertex 2.
        expectFloats(ran.vertices.at(0).at("turned"), {8, 14});
        expectFloats(ran.vertices.at(1).at("turned"), {11, 20});
        expectFloats(ran.vertices.at(1).at("gl_Position"), {1, 2, 3, 4});
    });
    // turn takes locations 0 and 1, one for each column, so sizes has to start at 2.
    EXPECT_EQ(shader.inputs.at(1).location, 2u);
}

// Each control invocation writes its own vertex and then reads both, so the barrier has to stand
// between them. passed becomes (1, 12) and (3, 14), which makes sum 1 + 14 = 15 in either
// invocation.
TEST(Stages, TessellationWritesItsPatchAndReadsIt) {
    const frontend::Shader control = translated(Stage::TessControl, R"(
        layout(vertices = 2) out;
        in vec2 given[];
        out vec2 passed[];
        patch out float sum;
        void main() {
            passed[gl_InvocationID] = given[gl_InvocationID];
            passed[gl_InvocationID].y += 10.0;
            barrier();
            sum = passed[0].x + passed[1].y;
            gl_TessLevelOuter[gl_InvocationID] = 3.0;
        })");
    const EvalInput input = {
        .values = {{"given@0", evalFloats({1, 2})}, {"given@1", evalFloats({3, 4})}}};
    checkAtEachLevel(control, [&] {
        // The result of the first invocation is enough, as it also shows what the other wrote:
        // gl_TessLevelOuter[1] comes from invocation 1. It is at word 4 because each element of
        // the array takes four words.
        const EvalResult ran =
            evaluateGroup(control.nur.get(), groupInputs(control.nur.get(), input)).at(0);
        ASSERT_EQ(ran.error, "");
        expectFloats(ran.outputs.at("sum"), {15});
        EXPECT_EQ(ran.outputs.at("gl_TessLevelOuter").at(4).asFloat(), 3.0f);
    });

    const frontend::Shader evaluation = translated(Stage::TessEvaluation, R"(
        layout(quads, fractional_odd_spacing, cw) in;
        in vec2 given[];
        patch in mat2 turn;
        void main() { gl_Position = vec4(turn * given[1], gl_TessCoord.y, gl_TessLevelInner[1]); })");
    checkAtEachLevel(evaluation, [&] {
        const EvalResult ran = evaluate(
            evaluation.nur.get(), {.values = {{"given@1", evalFloats({3, 4})},
                                              {"turn", evalFloats({0, 1, 0, 0, 2, 0})},
                                              {"gl_TessCoord", evalFloats({0, 0.5f, 0})},
                                              {"gl_TessLevelInner", evalFloats({1, 0, 0, 0, 9})}}});
        ASSERT_EQ(ran.error, "");
        // The columns of turn are (0, 1) and (2, 0), so the product with (3, 4) is (2 * 4, 1 * 3)
        // = (8, 3). The 9 is gl_TessLevelInner[1], again at word 4.
        expectFloats(ran.outputs.at("gl_Position"), {8, 3, 0.5f, 9});
    });
}

// GLSL has no such values.
TEST(Stages, AnInvocationGivesItsOwnVertexTheInitialValue) {
    // The module is assembled by hand: an output array with the initial values 1 and 2, to which
    // each invocation adds 9 at its own index. There is no barrier, so if an invocation set up the
    // whole array, it could put a 1 back over the 10 that another had stored.
    frontend::Spirv words;
    ASSERT_TRUE(spvtools::SpirvTools(SPV_ENV_UNIVERSAL_1_3)
                    .Assemble(R"(
        OpCapability Tessellation
        OpMemoryModel Logical GLSL450
        OpEntryPoint TessellationControl %main "main" %id %given
        OpExecutionMode %main OutputVertices 2
        OpName %given "given"
        OpDecorate %id BuiltIn InvocationId
        OpDecorate %given Location 0
        %void = OpTypeVoid
        %function = OpTypeFunction %void
        %int = OpTypeInt 32 1
        %one = OpConstant %int 1
        %two = OpConstant %int 2
        %nine = OpConstant %int 9
        %pair = OpTypeArray %int %two
        %values = OpConstantComposite %pair %one %two
        %toInput = OpTypePointer Input %int
        %toOutput = OpTypePointer Output %int
        %toPair = OpTypePointer Output %pair
        %id = OpVariable %toInput Input
        %given = OpVariable %toPair Output %values
        %main = OpFunction %void None %function
        %start = OpLabel
        %own = OpLoad %int %id
        %place = OpAccessChain %toOutput %given %own
        %value = OpLoad %int %place
        %sum = OpIAdd %int %value %nine
        OpStore %place %sum
        OpReturn
        OpFunctionEnd)",
                              &words));
    const frontend::Shader control = frontend::translate(words);
    const EvalResult ran = evaluateGroup(control.nur.get(), groupInputs(control.nur.get())).at(0);
    ASSERT_EQ(ran.error, "");
    expectInts(ran.outputs.at("given@0"), {10});
    expectInts(ran.outputs.at("given@1"), {11});
}

TEST(Programs, StagesAgreeOnWhatTheTextLeavesOpen) {
    // The fragment shader comes first here, yet the program is expected to hold the vertex shader
    // at 0. first and second are declared in opposite orders, so locations handed out by order of
    // declaration alone would cross them; they have to be matched by name.
    const frontend::Source sources[] = {{Stage::Fragment, R"(#version 450
            uniform float gain;
            uniform mat2 turns[2];
            uniform sampler2D picture;
            in vec2 second;
            in vec4 first;
            out vec4 color;
            void main() { color = texture(picture, turns[1] * second) * first * gain; })"},
                                        {Stage::Vertex, R"(#version 450
            uniform mat2 turns[2];
            in vec4 place, tint;
            out vec4 first;
            out vec2 second;
            void main() { first = tint; second = turns[1] * place.xy; gl_Position = place; })"}};
    const frontend::Program program(frontend::compileGlsl(sources));
    const frontend::Shader& vertex = program.shaders().at(0);
    for (const frontend::Varying& input : program.shader(Stage::Fragment)->inputs) {
        EXPECT_EQ(std::ranges::find(vertex.outputs, input.name, &frontend::Varying::name)->location,
                  input.location);
    }
    EXPECT_NE(program.input("place")->location, program.input("tint")->location);
    // Uniforms outside any block are gathered in one block that the stages share. Its binding and
    // its members must be the same in each shader, although only the fragment shader declares
    // gain, or one buffer could not serve both.
    const frontend::Resource* block = program.resource(frontend::kLooseUniforms);
    EXPECT_NE(block->binding.binding, program.resource("picture")->binding.binding);
    for (const frontend::Shader& shader : program.shaders()) {
        const auto own =
            std::ranges::find(shader.resources, block->name, &frontend::Resource::name);
        EXPECT_EQ(own->binding.binding, block->binding.binding);
        EXPECT_EQ(own->members.at(0).name, block->members.at(0).name);
    }
    ASSERT_NE(program.looseUniform("gain"), nullptr);

    // The words stand for the whole block, and write puts the matrix where turns[1] lies in it.
    // With the columns (1, 2) and (3, 4) and the place (1, 10), second is (1 + 30, 2 + 40) = (31,
    // 42).
    std::vector<uint32_t> words(block->byteSize / 4);
    program.looseUniform("turns[1]")->write(evalFloats({1, 2, 3, 4}), words);
    const EvalResult ran = runBothWays(vertex, {.values = {{"place", evalFloats({1, 10, 0, 1})}},
                                                .memory = {{block->name, words}}});
    expectFloats(ran.outputs.at("second"), {31, 42});
}

template <class Action>
std::string errorOf(Error::Kind kind, Action action) {
    // Only frontend::Error is caught; anything else goes on to the test framework. A wrong kind is
    // recorded as a failure, but the message is still returned for the caller to compare. If
    // nothing is thrown, the returned text makes the caller's comparison fail.
    try {
        action();
    } catch (const Error& error) {
        EXPECT_EQ(error.kind, kind) << error.what();
        return error.what();
    }
    return "no error";
}

TEST(Errors, SayWhatIsWrong) {
    EXPECT_THAT(
        errorOf(Error::BadSource, [] { translated(Stage::Vertex, "void main() { x = 1; }"); }),
        HasSubstr("shader:2: 'x'"));
    EXPECT_EQ(errorOf(Error::NotTranslated,
                      [] { translated(Stage::Vertex, "in double d; void main() {}"); }),
              "not translated: numbers of 64 bits");
    EXPECT_THAT(errorOf(Error::NotTranslated,
                        [] {
                            translated(Stage::Compute,
                                       "#extension GL_ARB_shader_clock : require\nvoid "
                                       "main() { clock2x32ARB(); }");
                        }),
                HasSubstr("OpReadClockKHR"));
}

// Whichever word is hit, there is a message or a sound shader.
TEST(Errors, ADamagedFileDoesNoHarm) {
    const frontend::Source source = {Stage::Fragment, R"(#version 450
        uniform sampler2D picture;
        uniform vec2 places[2];
        flat in int i;
        out vec4 color;
        void main() { color = i > 0 ? texture(picture, places[i]) : vec4(places[0].yx, 0, 1); })"};
    const frontend::Spirv whole = frontend::compileGlsl({&source, 1}).at(0);
    // Hands the words over as bytes, the way a file would arrive, so that loadSpirv sees the
    // damage first. count is in words and is turned into bytes here.
    const auto load = [](const frontend::Spirv& words, size_t count) {
        return frontend::translate(
            frontend::loadSpirv({reinterpret_cast<const char*>(words.data()), count * 4}));
    };
    EXPECT_THAT(errorOf(Error::BadSource, [&] { load(whole, whole.size() / 2); }),
                HasSubstr("damaged SPIR-V"));
    for (size_t i = 0; i < whole.size(); ++i) {
        frontend::Spirv words = whole;
        // Flips one bit in each word in turn. The shift is i * 7 % 5, times 4 when i is divisible
        // by 3, so it varies but stays at 16 or below: word 1 loses or gains bit 2, word 3 bit 4,
        // word 12 bit 16. It depends on i alone, so a failure can be repeated from the index in
        // its message.
        words[i] ^= 1u << i * 7 % 5 * (i % 3 ? 1 : 4);
        try {
            // An Error from either translator is an accepted outcome and ends this round, so the
            // legacy one gets the words only if the first did not refuse them. Any other exception
            // fails the test.
            EXPECT_THAT(checkShader(load(words, words.size()).nur.get()), testing::IsEmpty()) << i;
            EXPECT_THAT(checkShader(frontend::legacy::translate({words}).get()), testing::IsEmpty())
                << i;
        } catch (const Error&) {
        }
    }
}

}  // namespace
