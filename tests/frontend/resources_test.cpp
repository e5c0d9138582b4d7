// Resources in every way in which Vulkan lets the stages of a program declare them.
#include <functional>

#include "bed/program/linked.h"
#include "bed/refusal.h"
#include "bed/seeds.h"
#include "frontend/glsl_run.h"
#include "frontend/random_textures.h"
#include "hep_test.h"
#include "legacy.h"
#include "spirv/module.h"

using frontend::Source;
using frontend::Stage;

namespace {

// Compiles small GLSL programs, links them for several chips and expects no complaint. Most tests
// hand their text to expectPair(), which wraps declarations and an expression into a vertex and a
// fragment stage, or straight to expectLinked(). That one goes through the chips and has
// expectRight() judge each program twice, with its stages together and then apart and reloaded. A
// few tests link for one chip themselves, and look at the listing or at the tables of the linked
// program instead.
struct Manner {
    uint32_t flags = 0;
    // Null adds no chip: the loop in expectLinked() skips it.
    const char* otherChip = nullptr;  // besides the usual ones
    const char* options = "";
};

void expectRight(std::span<NUR_Shader* const> shaders, const CompileSetup& setup) {
    std::string complaint;
    const std::string said = hepTestPrintedBy([&] { complaint = linksRight(shaders, setup); });
    // What was printed is looked at before the complaint: if isTooMuch() accepts it, the test goes
    // on without judging this program.
    if (isTooMuch(said)) return;
    EXPECT_EQ(complaint, "") << said;
}

void expectLinked(std::vector<Source> sources, const Manner& manner = {}) {
    frontend::legacy::installCompilers();
    // GLSL wants #version before anything else, so the texts of the tests leave it out and get it
    // here. The sources are taken by value because of this change.
    for (Source& source : sources)
        source.text.insert(0,
                           "#version 450\n"
                           "#extension GL_EXT_samplerless_texture_functions : enable\n");
    for (const char* chip : {"reference", "small", "unified", "full", manner.otherChip}) {
        if (!chip) continue;
        SCOPED_TRACE(chip);
        CompileSetup setup = {
            .chip = useChip(chip), .flags = manner.flags, .options = manner.options};
        // Compiled anew for each chip. The program has to outlive the vector below, which holds
        // plain pointers to its shaders.
        const frontend::Program program(frontend::compileGlsl(sources));
        std::vector<NUR_Shader*> shaders;
        for (const frontend::Shader& shader : program.shaders())
            shaders.push_back(shader.nur.get());
        expectRight(shaders, setup);
        SCOPED_TRACE("apart, and from files");
        // The same setup is changed for the second round, so the round with the stages together
        // has to come first. A lone stage has nothing to be separated from, and is only reloaded.
        setup.isReloaded = true;
        if (shaders.size() > 1) setup.flags |= TZC_COMPILE_SEPARATE_STAGES;
        expectRight(shaders, setup);
    }
}

// The vertex stage hands on `at`, and the fragment stage writes `color`.
void expectPair(const std::string& ofVertex, const std::string& position,
                const std::string& ofFragment, const std::string& color,
                const Manner& manner = {}) {
    SCOPED_TRACE(ofVertex + ofFragment);
    // The declarations land at global scope, after the inputs and outputs, so they and the
    // expressions can use `place` in the vertex stage and `at` in the fragment stage. Locations 0
    // are taken by these. All is joined without line breaks, so a directive among the declarations
    // would have to bring its own.
    expectLinked({{Stage::Vertex,
                   "layout(location = 0) in vec4 place;"
                   "layout(location = 0) out vec4 at;" +
                       ofVertex + "void main() { at = place; gl_Position = " + position + "; }"},
                  {Stage::Fragment,
                   "layout(location = 0) in vec4 at;"
                   "layout(location = 0) out vec4 color;" +
                       ofFragment + "void main() { color = " + color + "; }"}},
                 manner);
}

TEST(Resources, EachStageReadsAPartOfThePushConstants) {
    const std::string pushed = "layout(push_constant) uniform ";
    // The parts lie side by side: the matrix takes bytes 0 to 63, tint 64 to 79, and the floats
    // start at 80, four bytes apart. The index is 0 or 1, so it stays within the three.
    expectPair(pushed + "P { mat4 view; } p;", "p.view * place",
               pushed + "Q { layout(offset = 64) vec4 tint; float more[3]; } q;",
               "q.tint * q.more[int(at.x) & 1]");
    // Here the parts overlap. The array of the vertex stage takes bytes 32 to 63, so the vector at
    // 48 in the fragment stage is the same as its a[1].
    expectPair(pushed + "P { layout(offset = 32) vec4 a[2]; } p;", "p.a[int(place.x) & 1]",
               pushed + "P { layout(offset = 48) vec4 a; } p;", "p.a + at");
}

TEST(Resources, EachStageDeclaresABindingInItsOwnWay) {
    // Both stages see the same bytes under other types. rows[3] is the last column of the matrix
    // view. In the buffer, all[1] is a matrix at byte 64 for the vertex stage, while all[2] is a
    // float at byte 12 for the fragment stage, behind first and two others.
    expectPair(
        "layout(set = 0, binding = 0) uniform Camera { mat4 view; } camera;"
        "layout(set = 4, binding = 30) readonly buffer Data { mat4 all[]; } data;",
        "camera.view * place * data.all[1]",
        "layout(set = 0, binding = 0) uniform Camera { vec4 rows[4]; } camera;"
        "layout(set = 4, binding = 30) readonly buffer Data { float first, all[]; } data;",
        "camera.rows[3] + data.all[2] + data.first");
}

TEST(Resources, EachStageReadsAPartOfAnArray) {
    const std::string binding = "layout(set = 1, binding = 3) uniform ";
    // The stages disagree on the length, and the fragment stage reads maps[3], which the vertex
    // stage does not declare. The binding has to be as long as the longer of the two.
    expectPair(binding + "sampler2D maps[2];", "textureLod(maps[1], place.xy, 0.0)",
               binding + "sampler2D maps[4];", "texture(maps[3], at.xy)");
    // A single block in one stage is the first element of the array in the other: c[0].x is the
    // first half of b.a, and c[0].y would be the second.
    expectPair(binding + "B { vec4 a; } b;", "b.a + place", binding + "C { vec2 x, y; } c[3];",
               "c[2].y.xyxy + c[0].x.xyxy");
}

TEST(Resources, ArraysOfArraysHaveOneBinding) {
    // The elements count through with the last index running fastest, so t[1][2] is number 1 * 3 +
    // 2 = 5 of six. k is 0 or 1 and 1 - k the other one, so b[1 - k][k] is b[1][0] or b[0][1]. The
    // indices within the blocks vary too, apart from those of the descriptors.
    expectPair("layout(binding = 1) uniform U { vec4 a[2][2]; } u[2][2];",
               "u[1][gl_InstanceIndex & 1].a[gl_VertexIndex & 1][1] + u[0][1].a[0][1]",
               "layout(binding = 0) uniform sampler2D t[2][3];"
               "layout(binding = 2) buffer B { float f[2][3]; } b[2][2];"
               "layout(binding = 3, r32f) uniform image2D i[2][2];"
               "int k = int(abs(at.x)) & 1;",
               "texture(t[1][k], at.xy) + texture(t[k][2], at.zw) + b[1 - k][k].f[k][2] + "
               "imageLoad(i[k][1 - k], ivec2(1, 1)).x");
}

// Each variable reads the binding in its own way, and sees what the others write.
TEST(Resources, SeveralVariablesShareABinding) {
    // The expected values hold only if a write through one name is seen through the other. In the
    // third text, a[2 * i + 1] becomes 5 by the atomic, and is then the same word as b[i].y. The
    // loop therefore doubles it each time and adds k: 10, 21, 44. With the 5 kept from before the
    // loop, it would end at 23.
    const char* const texts[] = {
        R"(layout(set = 0, binding = 0) readonly buffer A { uint a[]; };
        layout(set = 0, binding = 0) readonly buffer B { uvec4 b[]; };
        layout(set = 0, binding = 1) writeonly buffer C { uint c[]; };
        void main() { c[i] = a[i] + b[i].y; })",
        R"(layout(set = 0, binding = 0) buffer A { uint a[]; };
        layout(set = 0, binding = 0) buffer B { uvec2 b[]; };
        void main() {
            uint before = a[2 * i];
            b[i] = uvec2(a[2 * i + 1], 7);
            a[2 * i + 1] += before + b[i].x;
            b[i].x = a[2 * i + 1];
        })",
        R"(layout(set = 0, binding = 1) buffer A { uint a[]; };
        layout(set = 0, binding = 1) buffer B { uvec2 b[]; };
        void main() {
            uint before = b[i].x;
            atomicAdd(a[2 * i], 5u);
            a[2 * i + 1] = b[i].x - before;
            for (uint k = 0; k < 3; k++) b[i].y += a[2 * i + 1] + k;
        })",
        R"(layout(set = 2, binding = 5) uniform A { vec4 a[4]; };
        layout(set = 2, binding = 5) uniform B { mat4 b; };
        layout(set = 0, binding = 1) buffer C { vec4 c[]; };
        void main() { c[i] = b * a[i]; })",
        R"(layout(set = 0, binding = 0, rgba32f) uniform readonly image2D a;
        layout(set = 0, binding = 0, rgba32f) uniform writeonly image2D b;
        void main() {
            vec4 texel = imageLoad(a, ivec2(i, 0));
            imageStore(b, ivec2(i, 1), texel.wzyx);
            imageStore(b, ivec2(i, 2), imageLoad(a, ivec2(i, 1)));
        })"};
    for (const std::string text : texts) {
        SCOPED_TRACE(text);
        // The macro gives each of the three invocations its own number, and the texts use it so
        // that none writes what another one reads or writes. It needs its line break, as the text
        // follows directly.
        expectLinked({{Stage::Compute,
                       "#define i gl_LocalInvocationID.x\n"
                       "layout(local_size_x = 3) in;" +
                           text}});
    }
}

// The text for each number, one behind the other.
std::string repeat(int count, const std::function<std::string(const std::string&)>& text) {
    // The numbers are passed as text, so a caller can put a digit in front: "1" + i gives 10 to 18
    // for nine of them. A count of 0 gives an empty text.
    std::string all;
    for (int i = 0; i < count; ++i) all += text(std::to_string(i));
    return all;
}

TEST(Resources, TexturesAndSamplersMeetInEveryWay) {
    // i and j are known only when the shader runs, and the masks keep them within the arrays. `j &
    // 1` reaches s[0] and s[1] but not s[2], so that one is read only where a case names it.
    const std::string several =
        "layout(binding = 0) uniform texture2D t[4];"
        "layout(binding = 1) uniform sampler s[3];"
        "layout(binding = 2) uniform Which { int i, j; };";
    // t and s share binding 0, as the two halves of one combined descriptor. Reading t with s uses
    // it as a whole, while t with other takes the sampler from another binding.
    const std::string halves =
        "layout(binding = 0) uniform texture2D t;"
        "layout(binding = 0) uniform sampler s;"
        "layout(binding = 1) uniform sampler other;";
    // The cases go from halves of one descriptor to comparing and plain reads of one texture, then
    // to arrays where the texture, the sampler or both are chosen at run time. Some add a fixed
    // element that the varying index may or may not reach, and others read texels, sizes or
    // levels, for which no sampler is given.
    const struct {
        std::string declarations, color;
    } cases[] = {
        {halves, "texture(sampler2D(t, s), at.xy)"},
        {halves, "texture(sampler2D(t, s), at.xy) + texture(sampler2D(t, other), at.xy)"},
        {halves + "layout(binding = 0) uniform sampler2D whole;",
         "texture(whole, at.xy) + texture(sampler2D(t, other), at.xy) + texelFetch(t, ivec2(1), "
         "0)"},
        {"layout(binding = 0) uniform sampler2D whole;"
         "layout(binding = 0) uniform sampler2DShadow compared;",
         "texture(whole, at.xy) * texture(compared, at.xyz)"},
        {"layout(binding = 0) uniform texture2D t;"
         "layout(binding = 1) uniform samplerShadow compare;"
         "layout(binding = 2) uniform sampler s;",
         "texture(sampler2D(t, s), at.xy) * texture(sampler2DShadow(t, compare), at.xyz)"},
        {several,
         "texture(sampler2D(t[i & 3], s[1]), at.xy) + texture(sampler2D(t[2], s[1]), at.yx)"},
        {several, "texture(sampler2D(t[1], s[j & 1]), at.xy)"},
        {several,
         "texture(sampler2D(t[i & 3], s[j & 1]), at.xy) + texture(sampler2D(t[3], s[2]), at.yx)"},
        {several,
         "texture(sampler2D(t[i & 3], s[j & 1]), at.xy) + texture(sampler2D(t[2], s[j & 1]), "
         "at.yx)"},
        {several,
         "texture(sampler2D(t[i & 3], s[2]), at.xy) + texture(sampler2D(t[1], s[0]), at.yx) + "
         "texture(sampler2D(t[i & 3], s[j & 1]), at.yy)"},
        {several, "vec4(texelFetch(t[i & 3], ivec2(1), 0).xy, textureSize(t[1], 0))"},
        {several, "texture(sampler2D(t[i & 3], s[1]), at.xy) + texelFetch(t[2], ivec2(1), 1)"},
        {"layout(binding = 0) uniform sampler1DArray lines;"
         "layout(binding = 1) uniform isampler3D solid;",
         "texelFetchOffset(lines, ivec2(2, 1), 1, -1) + texelFetch(solid, ivec3(at), 0)"},
        {several, "vec4(textureQueryLevels(t[i & 3]) + textureQueryLevels(t[2]))"},
        {"layout(binding = 0) uniform texture2DMS t;"
         "layout(binding = 1) uniform textureBuffer b;",
         "texelFetch(t, ivec2(1), 2) * textureSamples(t) + texelFetch(b, 2)"},
        {"layout(binding = 0, input_attachment_index = 0) uniform subpassInput a;"
         "layout(binding = 1, input_attachment_index = 1) uniform subpassInputMS b;",
         "subpassLoad(a) + subpassLoad(b, 2)"},
    };
    // The last chip neither fetches texels nor reads images, and gives a texture alone no place.
    for (const auto& [declarations, color] : cases)
        expectPair("", "place", declarations, color, {.otherChip = "small-45-52+94"});
}

TEST(Resources, FunctionsHandThemToEachOther) {
    for (const uint32_t seed : seeds(10)) {
        TextureWriter writer(seed, true);
        const std::string text = writer.object(writer.functions);
        // The program is random, so a failure shows its seed and its whole text.
        SCOPED_TRACE(testing::Message() << "seed " << seed << "\n" << text);
        expectLinked({{Stage::Compute, "layout(local_size_x = 1) in;\n" + text}});
        // Stops at the first seed that fails, so its trace is not buried under those of later
        // ones.
        ASSERT_FALSE(HasFailure());
    }
}

TEST(Resources, AsManyTexturesFitAsTheChipHolds) {
    const auto binding = [](const std::string& number) {
        return "layout(binding = " + number + ") uniform ";
    };
    // Every program below goes through with and without this flag, and is expected to link either
    // way.
    for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_SAMPLER_BUDGET}}) {
        SCOPED_TRACE(flags);
        // Sixteen textures at bindings 0 to 15, all read with one sampler. Its binding 99 is far
        // from theirs.
        expectPair(
            "", "place",
            binding("99") + "sampler s;" +
                repeat(16, [&](auto i) { return binding(i) + "texture2D t" + i + ";"; }),
            "vec4(0)" +
                repeat(16, [](auto i) { return "+ texture(sampler2D(t" + i + ", s), at.xy)"; }),
            {.flags = flags});
        // Nine textures at 0 to 8, each with a sampler of its own at 10 to 18.
        expectPair("", "place",
                   repeat(9,
                          [&](auto i) {
                              return binding(i) + "texture2D t" + i + ";" + binding("1" + i) +
                                     "sampler s" + i + ";";
                          }),
                   "vec4(0)" + repeat(9,
                                      [](auto i) {
                                          return "+ texture(sampler2D(t" + i + ", s" + i +
                                                 "), at.xy)";
                                      }),
                   {.flags = flags});
        // The varying index can reach all sixteen elements, so each has to be there, though only
        // t[7] and t[5] are named. The fetch from t[5] uses no sampler.
        expectPair("", "place", binding("0") + "texture2D t[16];" + binding("1") + "sampler s;",
                   "texture(sampler2D(t[int(at.x) & 15], s), at.xy) + texture(sampler2D(t[7], s), "
                   "at.yx) + texelFetch(t[5], ivec2(1), 0)",
                   {.flags = flags});
        // A descriptor has one place under all its names.
        std::string names, color = "vec4(0)";
        // Five variables for each of nine bindings, four of which are textures. Counted by name
        // that would be 36 textures, counted by descriptor it is nine. The names differ by the
        // number at their end.
        for (int number = 0; number < 9; ++number) {
            const std::string i = std::to_string(number);
            for (const char* name : {"sampler2D whole", "sampler2DShadow compared", "texture2D t",
                                     "texture2D again", "sampler s"})
                names += binding(i) + name + i + ";";
            for (const std::string& read : {"whole" + i + ", at.xy", "compared" + i + ", at.xyz",
                                            "sampler2D(t" + i + ", s" + i + "), at.yx",
                                            "sampler2D(again" + i + ", s" + i + "), at.yy"})
                color += "+ texture(" + read + ")";
        }
        expectPair("", "place", names, color, {.flags = flags});
        // Those that nobody reads take no room.
        expectPair(
            "", "place",
            repeat(3, [&](auto i) { return binding("2" + i) + "sampler2D unread" + i + ";"; }) +
                repeat(16, [&](auto i) { return binding(i) + "sampler2D t" + i + ";"; }),
            "vec4(0)" + repeat(16, [](auto i) { return "+ texture(t" + i + ", at.xy)"; }),
            {.flags = flags});
    }
}

TEST(Resources, TexturesSayTheirLevels) {
    // Arrays, a volume and a cube are each asked in their own way, and the texture `a` only
    // together with the sampler s. The query gives two numbers, which .xyxy or a second query
    // widens to the four of the color.
    const std::string textures =
        "layout(binding = 0) uniform sampler2D t[2];"
        "layout(binding = 1) uniform texture2DArray a;"
        "layout(binding = 2) uniform sampler s;"
        "layout(binding = 3) uniform sampler3D d;"
        "layout(binding = 4) uniform samplerCube cube;";
    // Small enough for a level between the first and the last.
    for (const char* levels : {
             "vec4(textureQueryLod(t[1], at.xy * 0.1), textureQueryLod(d, at.xyz * 0.2))",
             "textureQueryLod(sampler2DArray(a, s), at.yx * 0.1).xyxy",
             "textureQueryLod(t[int(at.z) & 1], at.xy * 0.1).xyxy",
             // Rounding decides how far below 0 it is.
             "max(textureQueryLod(cube, at.xyz), -10).xyxy",
         }) {
        expectPair("", "place", textures, levels, {.otherChip = "full+89"});  // has the instruction
        // The same text again with other options, and this time on the usual chips alone.
        expectPair("", "place", textures, levels, {.options = "-O:0"});
    }
}

// Loads, stores, sizes and atomics. Instructions for images find texels of four words, and code in
// their place what the format says.
TEST(Resources, ImagesOfEveryShapeAndFormat) {
    // The place differs for each invocation, as i is 0 to 2, so they do not write each other's
    // texels. The third number of a cube's place is the face, or face and layer in one for an
    // array of cubes. The size names as many components as imageSize() returns for the shape: two
    // for a cube, three for an array of them.
    const struct {
        const char *shape, *place, *size;
    } shapes[] = {{"1D", "i", "x"},
                  {"2D", "ivec2(i, 1)", "xy"},
                  {"3D", "ivec3(i, 1, 2)", "xyz"},
                  {"Cube", "ivec3(i, 1, 3)", "xy"},
                  {"Buffer", "i", "x"},
                  {"1DArray", "ivec2(i, 2)", "xy"},
                  {"2DArray", "ivec3(i, 2, 3)", "xyz"},
                  {"CubeArray", "ivec3(i, 1, 3)", "xyz"}};
    const std::string formats[] = {
        "r32i",        "r32ui",      "rgba16f",   "rgba8",      "rgba32i",  // of every shape
        "rgba32f",     "rg32f",      "r32f",      "rg16f",      "r16f",     "rgba16",
        "rgb10_a2",    "rg16",       "rg8",       "r16",        "r8",       "rgba16_snorm",
        "rgba8_snorm", "rg16_snorm", "rg8_snorm", "r16_snorm",  "r8_snorm", "rgba16i",
        "rgba8i",      "rg32i",      "rg16i",     "rg8i",       "r16i",     "r8i",
        "rgba32ui",    "rgba16ui",   "rgba8ui",   "rgb10_a2ui", "rg32ui",   "rg16ui",
        "rg8ui",       "r16ui",      "r8ui"};
    // The first five formats go with all eight shapes, so their place at the front of the list
    // matters. Each later one gets a single shape by its index: rgba32f is number 5 and goes with
    // shape 5, 1DArray. A format added in between shifts the shapes of those behind it.
    constexpr size_t kOfEveryShape = 5;
    for (size_t i = 0; i < std::size(formats); ++i) {
        const std::string& format = formats[i];
        // The ending has to be tested for "ui" first, since that also ends with "i". The letter
        // goes before image and vec4 alike, as in uimage2D and uvec4, and is empty for formats
        // read as floats.
        const std::string letter = format.ends_with("ui") ? "u" : format.ends_with("i") ? "i" : "";
        for (size_t j = 0; j < std::size(shapes); ++j) {
            if (i >= kOfEveryShape && i % std::size(shapes) != j) continue;
            const auto& [shape, place, size] = shapes[j];
            SCOPED_TRACE(std::string(shape) + " of " + format);
            // Left open on purpose: whoever uses it puts the name of the function in front, and
            // the remaining arguments and the bracket behind.
            const std::string at = std::string("(images[which], ") + place;
            // Each atomic returns what was there before. With 5 in the texel, and taken from left
            // to right, they return 5, 8 and 9 and leave 4, as the last one finds the 9 that it
            // compares with. Only r32i and r32ui get them: r32f begins alike but has no letter.
            const std::string atomics = "int(imageAtomicAdd" + at + ", 3)) + int(imageAtomicMax" +
                                        at + ", 9)) + int(imageAtomicCompSwap" + at + ", 9, 4))";
            // The sizes come from images[0], the texels from images[1]. The store goes to
            // whichever one `other` picks at run time, so the load after it may or may not meet
            // the new texel and cannot reuse what the first load gave.
            expectLinked({{Stage::Compute,
                           "layout(local_size_x = 3) in;"
                           "layout(set = 1, binding = 3, " +
                               format + ") uniform " + letter + "image" + shape +
                               " images[2];"
                               "layout(set = 0, binding = 0) buffer Data {" +
                               letter +
                               "vec4 texels[3]; ivec4 sizes[3]; int other; };"
                               "void main() {"
                               "    const int which = 1, i = int(gl_LocalInvocationID.x);"
                               "    sizes[i]." +
                               size + " = imageSize(images[0]);" +
                               (format.starts_with("r32") && !letter.empty()
                                    ? "sizes[i].w = " + atomics + ";"
                                    : "") +
                               "    texels[i] = imageLoad" + at +
                               ");"
                               "    imageStore(images[other & 1], " +
                               place + ", texels[i].yxwz);" + "    texels[i] += imageLoad" + at +
                               ").wzyx; }"}},
                         {.otherChip = "full-52"});
        }
    }
}

// As a driver's author finds it: the binding has this decoration besides.
frontend::Spirv decorated(frontend::Spirv module, spv::Decoration decoration) {
    constexpr size_t kHeaderWords = 5;
    // Steps from instruction to instruction: the upper half of the first word says how many words
    // each has. It begins behind the header, which is no instruction.
    for (size_t at = kHeaderWords; at < module.size(); at += module[at] >> 16) {
        // A binding's decoration has four words: the instruction, its target, the decoration and
        // the number. The length is compared first, so the word at + 2 is there when it is read.
        // Every variable with a binding matches, so all of them get the new decoration.
        if (module[at] != (4u << 16 | spv::OpDecorate) || module[at + 2] != spv::DecorationBinding)
            continue;
        const uint32_t added[] = {3u << 16 | spv::OpDecorate, module[at + 1],
                                  static_cast<uint32_t>(decoration)};
        module.insert(module.begin() + static_cast<ptrdiff_t>(at), added, std::end(added));
        // Steps over the added words onto the binding's decoration, which has moved behind them,
        // and the loop then passes that one. Otherwise it would find the same one again and insert
        // without end.
        at += std::size(added);
    }
    return module;
}

// Two bindings may hold one buffer, if the shader says so.
TEST(Resources, AliasedBuffersAreReadAgain) {
    const Source source = {Stage::Compute, R"(#version 450
        layout(local_size_x = 1) in;
        layout(binding = 0) buffer A { uint a[]; };
        layout(binding = 1) buffer B { uint b[]; };
        void main() {
            uint before = a[0];
            b[0] = 7;
            b[1] = before + a[0];
        })"};
    const CompileSetup setup = {.chip = useChip("full")};
    const auto loadCount = [&](const frontend::Spirv& module) {
        const frontend::Program program({&module, 1});
        const LinkedProgram linked(std::vector{program.shaders()[0].nur.get()}, setup);
        EXPECT_EQ(linked.complaint, "");
        const std::string listing = linked.listing();
        int count = 0;
        // find() starts at the last hit, so at has to move on by one before the next round, or it
        // would find that hit forever.
        for (size_t at = 0; (at = listing.find(": load", at)) != listing.npos; ++at) ++count;
        return count;
    };
    const frontend::Spirv module = frontend::compileGlsl({&source, 1}).at(0);
    // Without a decoration the write to b cannot change a, so one load serves both reads.
    EXPECT_EQ(loadCount(module), 1);
    // If both bindings hold one buffer with 5 in front, before is 5 and a[0] is 7 after the write,
    // so b[1] has to become 12. With a single load it would be 10.
    EXPECT_EQ(loadCount(decorated(module, spv::DecorationAliased)), 2);
    EXPECT_EQ(loadCount(decorated(module, spv::DecorationVolatile)), 2);
}

TEST(Resources, ABufferThatAnImageMayOverlapIsStoredFirst) {
    const Source source = {Stage::Compute, R"(#version 450
        layout(local_size_x = 1) in;
        layout(binding = 0) buffer A { uint a[]; };
        layout(binding = 1, r32ui) uniform uimageBuffer b;
        void main() {
            a[0] = 7;
            a[1] = imageLoad(b, 0).x;
        })"};
    const CompileSetup setup = {.chip = useChip("full")};
    const auto storesFirst = [&](const frontend::Spirv& module) {
        const frontend::Program program({&module, 1});
        const LinkedProgram linked(std::vector{program.shaders()[0].nur.get()}, setup);
        EXPECT_EQ(linked.complaint, "");
        // Compares where each first occurs in the listing. find() gives the largest number for
        // what is not there, so a listing without a store counts as false.
        return linked.listing().find(": store") < linked.listing().find(": img_load");
    };
    const frontend::Spirv module = frontend::compileGlsl({&source, 1}).at(0);
    // Undecorated, the two are taken to be apart, and the image is read before anything is stored.
    EXPECT_FALSE(storesFirst(module));
    // Now the texel may be a[0] itself, so the 7 has to be in memory before the image is read.
    EXPECT_TRUE(storesFirst(decorated(module, spv::DecorationAliased)));
}

// A work group may take all local memory of the chip, and more than it has.
TEST(Resources, SharedMemoryFitsWhateverItsSize) {
    // In bytes these are 16384, 32768 and 32772, the last one word more than the one before.
    for (const char* size : {"4096", "8192", "8193"}) {
        // Each invocation writes a word near each end of the array, and after the barrier reads
        // two that invocation 7 - i wrote. sums[i] is therefore 8 - i + (7 - i) * 16: 120 for the
        // first and 1 for the last. Without the barrier it could read words not yet written.
        expectLinked({{Stage::Compute, "const uint kSize = " + std::string(size) + R"(;
            layout(local_size_x = 8) in;
            layout(binding = 0) buffer Result { uint sums[8]; };
            shared uint words[kSize];
            void main() {
                uint i = gl_LocalInvocationIndex;
                words[i] = i + 1;
                words[kSize - 1 - i] = i * 16;
                barrier();
                sums[i] = words[7 - i] + words[kSize - 8 + i];
            })"}});
    }
}

TEST(Resources, EachElementThatMayBeReadHasItsOperation) {
    const Source source = {Stage::Compute, R"(#version 450
        layout(local_size_x = 1) in;
        layout(binding = 0) uniform texture2D t[3];
        layout(binding = 1) uniform sampler s[2];
        layout(binding = 2) buffer Data { vec4 texel; int i; };
        void main() { texel = textureLod(sampler2D(t[i], s[1]), vec2(0), 0); })"};
    const CompileSetup setup = {.chip = useChip("full")};
    const frontend::Program program(frontend::compileGlsl({&source, 1}));
    const LinkedProgram linked(std::vector{program.shaders()[0].nur.get()}, setup);
    // Ends the test here if linking failed, before the tables of the program are read.
    ASSERT_EQ(linked.complaint, "");
    const TZC_PROG_VK_DESCRIPTOR_SET& set = linked.pep.vk.descriptorSets[0];
    const uint32_t* ofTextures = set.sampledTextures[0].resOpMasks;
    // The index i is not known, so any of the three textures may be read, and each has to carry
    // the same mask, which is not 0.
    EXPECT_THAT(std::span(ofTextures, 3),
                testing::Each(testing::AllOf(testing::Ne(0u), ofTextures[0])));
    // The sampler's index is the constant 1, so element 0 is unused and has no operation, while
    // element 1 has the one of the textures.
    EXPECT_EQ(set.samplers[0].resOpMasks[0], 0u);
    EXPECT_EQ(set.samplers[0].resOpMasks[1], ofTextures[0]);
}

}  // namespace
