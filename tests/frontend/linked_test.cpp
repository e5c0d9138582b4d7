// Whole programs in GLSL are linked through both doors, and the chip draws with them what the
// evaluator draws.
#include <glslang/SPIRV/spirv.hpp>
#include <set>

#include "bed/program/linked.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"
#include "hep_test.h"

using frontend::Source;
using frontend::Stage;

namespace {

// As applications ship them.
frontend::Spirv withoutNames(const frontend::Spirv& module) {
    // The words before the first instruction are copied as they are. The walk below starts behind
    // them.
    constexpr size_t kHeaderWords = 5;
    frontend::Spirv left(module.begin(), module.begin() + kHeaderWords);
    // `length` has no value until the body has read the instruction's first word. The step at the
    // end of the pass then uses it to reach the next instruction.
    for (size_t at = kHeaderWords, length; at < module.size(); at += length) {
        // The first word of an instruction holds its opcode in the low half and its length in
        // words, itself included, in the high half. 0x00040005 is an OpName (5) that takes 4
        // words.
        const uint32_t opcode = module[at] & spv::OpCodeMask;
        length = module[at] >> spv::WordCountShift;
        // Only debug names go. No other instruction refers to them, and locations and components
        // are decorations, so they stay and are all that stages can still be matched by.
        if (opcode != spv::OpName && opcode != spv::OpMemberName)
            left.insert(left.end(), &module[at], &module[at] + length);
    }
    // What is left is a whole module again, as only complete instructions were skipped and the ids
    // keep their numbers.
    return left;
}

// Each stage comes from a module of its own, which knows nothing of the others.
void expectLinkedAsVulkan(std::vector<Source> sources, const TZC_HW_CONFIG& chip = useChip("full"),
                          bool hasNames = true) {
    // The sources come by value because the version line is put into them here. They must not
    // bring one of their own, since it would no longer be the first line.
    std::vector<frontend::Spirv> modules;
    for (Source& source : sources) {
        source.text.insert(0, "#version 450\n");
        // A span of one source gives one module, so the front end never sees two stages at once
        // and cannot match them by name.
        const frontend::Spirv module = frontend::compileGlsl({&source, 1}).at(0);
        modules.push_back(hasNames ? module : withoutNames(module));
    }
    // The program keeps the shaders. The vector below only borrows their pointers, so the program
    // has to live until the last link is done.
    const frontend::Program program(modules);
    std::vector<NUR_Shader*> shaders;
    for (const frontend::Shader& shader : program.shaders()) shaders.push_back(shader.nur.get());
    // The first pass links the stages together and takes the result as it is. The second compiles
    // them separately and also reloads the result, since `isReloaded` follows from the flags.
    for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_SEPARATE_STAGES}}) {
        hepTestCaptureConsole();  // narrower inputs are warned of
        const std::string verdict =
            linksRight(shaders, {.chip = chip, .flags = flags, .isReloaded = flags != 0});
        // Ends the capture that this pass began and drops the text, so each pass starts with a
        // capture of its own.
        hepTestTakeConsole();
        EXPECT_EQ(verdict, "") << flags << sources.front().text << sources.back().text;
    }
}

// Unlike `expectLinkedAsVulkan`, this hands all stages to the front end in one call, so varyings
// without locations can be matched by name. The program is linked as a whole, then with separate
// stages, and then down those legacy roads that belong to the chip.
void expectLinked(std::vector<Source> sources, const char* chip, const EvalInput& input = {}) {
    SCOPED_TRACE(chip);
    CompileSetup setup = {.chip = useChip(chip), .input = input};
    for (Source& source : sources) {
        // A text that already has its version line is left alone, since a second one would not
        // compile. `addGlsl` makes the same check later and so adds nothing more.
        if (!source.text.starts_with("#version")) source.text.insert(0, "#version 450\n");
    }
    const frontend::Program program(frontend::compileGlsl(sources));
    std::vector<NUR_Shader*> shaders;
    for (const frontend::Shader& shader : program.shaders()) shaders.push_back(shader.nur.get());
    EXPECT_EQ(linksRight(shaders, setup), "");
    // Only the flags change. Chip and input stay as they were for the first link, so a difference
    // between the two comes from the separate compile.
    setup.flags = TZC_COMPILE_SEPARATE_STAGES;
    EXPECT_EQ(linksRight(shaders, setup), "") << "apart";

    // Programs of two stages try each level listed for the chip, all others only the full linker.
    // A pair on "full" thus runs at two levels, on "small" and "unified" at one each, and on
    // "reference" at none, because the table has no row for it.
    const bool isPair = sources.size() == 2;
    for (const auto& [roadsChip, level] : kChipsAndLevels) {
        // One side has to be a `std::string`, or the comparison would be between two addresses and
        // not between the characters.
        if (roadsChip != std::string(chip) || (!isPair && level != ztNURCG_FULL_LINKER)) continue;
        // The stages are compiled anew for each level. `addGlsl` takes its sources by value, so
        // the same list can serve again.
        EXPECT_EQ(legacyLinksRight([&](LegacyProgram& stages) { addGlsl(stages, sources); },
                                   {.chip = chip, .level = level, .input = input}),
                  "")
            << level;
    }
}

// Both elements of `tints` are written whatever the input is. With `choice.x` = 3, `which` is 1,
// so the first store goes to element 1 and the second to element 0. The masks keep the indices
// within two tints and four columns. `unread` is written here and not used by any stage that
// follows.
const Source kVertex = {Stage::Vertex, R"(
    uniform mat4 view;
    in vec4 place;
    in ivec2 choice;
    out Data { vec3 tints[2]; flat int which; mat2 turn; float unread; } data;
    void main() {
        gl_Position = view * place;
        data.which = choice.x & 1;
        data.tints[data.which] = place.xyz;
        data.tints[1 - data.which] = view[choice.y & 3].wzy;
        data.turn = mat2(place.wzyx);
        data.unread = place.x;
    })"};

// The block repeats the vertex stage's members one for one, `unread` included, although `main`
// does not touch that one. `view` is declared in both stages and is the same uniform.
const Source kFragment = {Stage::Fragment, R"(
    uniform mat4 view;
    in Data { vec3 tints[2]; flat int which; mat2 turn; float unread; } data;
    out vec4 color;
    void main() { color = vec4(data.tints[data.which], data.turn[data.which].y) + view[1]; })"};

TEST(Linked, ArraysAndMatricesPassBetweenTwoStages) {
    // These are the only two-stage programs here that also run on "reference" with arrays indexed
    // by a varying, a case that the legacy roads do not cover for that chip.
    for (const char* chip : {"reference", "small", "unified", "full"})
        expectLinked({kVertex, kFragment}, chip);
}

// A store that starts in the midst of an array reaches nothing behind it, such as the vertex id.
TEST(Linked, ArraysThatNobodyReadsAreIndexed) {
    // Each row pairs a declaration with a store whose place depends on `i`, which is 0 or 1. In
    // the first, two mat2 take four locations and the store starts at 2i + 1, so at 1 or 3. In the
    // second, nine columns are there and it starts at 6 + i, so at 6 or 7.
    const std::string rows[][2] = {
        {"out mat2 unread[2];", "unread[i][1] = vec2(1);"},
        {"out mat3 unread[3];", "unread[2][i] = vec3(1);"},
        {"out vec4 unread[2][2];", "unread[i][1] = vec4(1);"},
        {"struct Pair { vec4 a; mat2 b; }; out Pair unread[2];", "unread[i].b[1] = vec2(1);"},
        {"out Data { vec4 a; vec2 b[2]; } unread[2];", "unread[i].b[1] = vec2(1);"},
    };
    // Declares none of the arrays, so `tint` is the only varying that it takes from the vertex
    // stage.
    const Source fragment = {Stage::Fragment, R"(
        in vec4 tint;
        out vec4 color;
        void main() { color = tint; })"};
    for (const auto& [declaration, store] : rows) {
        SCOPED_TRACE(declaration);
        // The vertex id is read again after the store and goes into both position and tint. If the
        // store had run over it, both results would be wrong.
        const Source vertex = {Stage::Vertex, declaration + R"(
            out vec4 tint;
            void main() {
                int i = gl_VertexIndex & 1;
                )" + store + "gl_Position = tint = vec4(gl_VertexIndex); }"};
        for (const char* chip : {"small", "unified", "full"})
            expectLinked({vertex, fragment}, chip);
    }
}

TEST(Linked, AllFiveStages) {
    // All stages use this one text for the block, so names, types and order of the members agree
    // on both sides of each border. Only the instance name and the array brackets differ.
    const std::string block = " Data { vec3 tints[2]; flat int which; mat2 turn; float unread; } ";
    // The tints are taken from the opposite vertex (invocation 0 reads vertex 2) while `which`
    // stays with its own, so swapped vertices would show. Invocation 0 reads what invocations 1
    // and 2 have written to `gl_out` and `amongThemselves`, which is defined only after the
    // barrier. No later stage reads `amongThemselves`, yet it must be kept for that use.
    const Source control = {Stage::TessControl, "layout(vertices = 3) out; in" + block +
                                                    "given[]; out" + block + R"(passed[];
        patch out vec2 middle;
        out vec2 amongThemselves[];
        void main() {
            amongThemselves[gl_InvocationID] = gl_in[gl_InvocationID].gl_Position.zw;
            passed[gl_InvocationID].tints = given[2 - gl_InvocationID].tints;
            passed[gl_InvocationID].which = given[gl_InvocationID].which;
            passed[gl_InvocationID].turn = transpose(given[0].turn);
            gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
            barrier();
            if (gl_InvocationID == 0) {
                middle = gl_out[1].gl_Position.xy + amongThemselves[2];
                gl_TessLevelOuter = float[](1, 2, 3, 4);
                gl_TessLevelInner = float[](5, 6);
            }
        })"};
    // `given[0].which` is 0 or 1, so it is a valid index among the three vertices. The position
    // adds the corners, weighted by the tessellation coordinate, to a start that comes from the
    // patch output and an outer level, so both kinds of input count.
    const Source evaluation = {Stage::TessEvaluation, "layout(triangles) in; in" + block +
                                                          "given[]; out" + block + R"(passed;
        patch in vec2 middle;
        void main() {
            gl_Position = vec4(middle, 0, gl_TessLevelOuter[1]);
            for (int i = 0; i < 3; i++) gl_Position += gl_TessCoord[i] * gl_in[i].gl_Position;
            passed.which = given[1].which;
            passed.tints = given[given[0].which].tints;
            passed.turn = given[2].turn;
        })"};
    // Both tints are written for each vertex: with i = 2, `i & 1` is 0 and `~i & 1` is 1. Outputs
    // are set again before each `EmitVertex`, since their values are undefined after it. The strip
    // is cut after the second vertex, so the three vertices make one line and one that stands
    // alone.
    const Source geometry = {Stage::Geometry,
                             "layout(triangles) in; layout(line_strip, max_vertices = 3) out; in" +
                                 block + "given[]; out" + block + R"(passed;
        void main() {
            for (int i = 0; i < 3; i++) {
                gl_Position = gl_in[i].gl_Position;
                passed.which = i & 1;
                passed.tints[i & 1] = given[i].tints[given[i].which];
                passed.tints[~i & 1] = vec3(i);
                passed.turn = given[2 - i].turn;
                EmitVertex();
                if (i == 1) EndPrimitive();
            }
        })"};
    // The geometry stage takes its block from the vertex stage here and from the evaluation stage
    // in the last program. This works because both write the same block.
    expectLinked({kVertex, geometry, kFragment}, "full");
    expectLinked({kVertex, control, evaluation, kFragment}, "full");
    expectLinked({kVertex, control, evaluation, geometry, kFragment}, "full");
}

TEST(Linked, AFragmentGetsWhatTheGeometryStageSaysOfItsPrimitive) {
    // `LAYER` is not defined in this text. The loop below puts a definition in front of it.
    const Source fragment = {Stage::Fragment, R"(
        out vec4 color;
        void main() { color = vec4(gl_PointCoord, gl_FragCoord.w, gl_PrimitiveID + LAYER); })"};
    // In the second round the geometry stage writes neither value, but the fragment stage still
    // reads `gl_PrimitiveID`.
    for (const bool saysIt : {true, false}) {
        // Each vertex is a point of its own, so it can carry its own values: the primitive ids are
        // those of the input plus 0, 4 and 8, on layers 0, 1 and 2.
        const Source geometry = {
            Stage::Geometry,
            std::string(R"(
            layout(triangles) in;
            layout(points, max_vertices = 3) out;
            void main() {
                for (int i = 0; i < 3; i++) {
                    gl_Position = gl_in[i].gl_Position;)") +
                (saysIt ? "gl_Layer = i; gl_PrimitiveID = gl_PrimitiveIDIn + 4 * i;" : "") +
                "EmitVertex(); EndPrimitive(); } }"};
        // The definition leads the text, and `expectLinked` then puts the version line before it.
        // Without a written layer, `LAYER` is a plain 0, so the text does not name `gl_Layer` at
        // all.
        const std::string layer = saysIt ? "#define LAYER gl_Layer\n" : "#define LAYER 0\n";
        expectLinked({kVertex, geometry, {Stage::Fragment, layer + fragment.text}}, "full");
    }
}

TEST(Linked, AFragmentReadsTheFirstLayerWhereNobodyWritesOne) {
    // The layer is used both as an index and as a summand. Layer 0 gives (1, 2, 3, 4), and layer 1
    // would give (1, 1, 1, 1), so a wrong one cannot pass unseen.
    const Source fragment = {Stage::Fragment, R"(
        #extension GL_ARB_fragment_layer_viewport : enable
        out vec4 color;
        void main() {
            color = vec4[](vec4(1, 2, 3, 4), vec4(0))[gl_Layer] + gl_Layer;
            if (gl_HelperInvocation) color = vec4(9);
        })"};
    for (const char* chip : {"reference", "small", "unified", "full"})
        expectLinked({kVertex, fragment}, chip);
}

TEST(Linked, VaryingsMeetByLocationAndComponent) {
    // Some rows depend on counting. An S with a vec4 and two floats takes three locations, so from
    // location 3 on `s[0]` has 3 to 5 and `s[1]` has 6 to 8, with `s[1].b[1]` at 8. In the row
    // with `Low` and `High`, each side groups other variables into a block, and the last row uses
    // other names and a narrower type, so only location and component can match them.
    const struct {
        const char *outputs, *writes, *inputs, *sum;
    } cases[] = {
        {"out Data { layout(location = 4) vec4 a; layout(location = 1) vec2 b;"
         "layout(location = 1, component = 2) vec2 c; } data",
         "data.a = place; data.b = place.xy; data.c = place.zw",
         "in Data { layout(location = 4) vec4 a; layout(location = 1) vec2 b;"
         "layout(location = 1, component = 2) vec2 c; } data",
         "data.a + vec4(data.c, data.b)"},
        {"struct S { vec4 a; float b[2]; }; layout(location = 3) out S s[2]",
         "s[0].a = place; s[1].b[1] = place.y",
         "struct S { vec4 a; float b[2]; }; layout(location = 3) noperspective centroid in S s[2]",
         "s[0].a + s[1].b[1]"},
        {"struct S { vec4 a, b; }; layout(location = 0) out Data { S s[2]; } data",
         "data.s[0].a = place; data.s[1].b = place.wzyx",
         "struct S { vec4 a, b; }; layout(location = 0) in Data { S s[2]; } data",
         "data.s[0].a - 2 * data.s[1].b"},
        {"out Low { layout(location = 3) vec2 a[3]; } low; layout(location = 3, component = 2) out "
         "float b[2]; layout(location = 3, component = 3) out float c",
         "low.a[2] = low.a[0] = place.yx; b[1] = place.z; c = place.w",
         "layout(location = 3) in vec2 a[3]; in High { layout(location = 3, component = 2) float "
         "b[2]; layout(location = 3, component = 3) float c; }",
         "vec4(a[2], b[1], c)"},
        {"layout(location = 2, component = 2) flat out int a; layout(location = 2) flat out uvec2 "
         "b",
         "a = int(place.x) - 7; b = uvec2(3, 5)",
         "layout(location = 2, component = 2) flat in int a; layout(location = 2) flat in uvec2 b",
         "vec4(a, b, 1)"},
        {"layout(location = 0) out vec4 a; layout(location = 2) out vec4 undefined[2]", "a = place",
         "layout(location = 0) in vec4 a; layout(location = 2) in vec4 undefined[2]",
         "a + (undefined[1].x > 0 ? 0 : -0)"},
        {"layout(location = 0) out Data { vec4 a; vec3 b; }", "a = place; b = place.zyx",
         "layout(location = 0) noperspective in vec4 first; layout(location = 1) flat in vec2 next",
         "first.wzyx + next.xyxy"},
    };
    // The pieces are put between fixed text that adds the semicolons, so a row must not end in
    // one. Where a row reads something that was not written, both arms of its condition are zero,
    // and the undefined value cannot reach the colour.
    for (const auto& [outputs, writes, inputs, sum] : cases) {
        // Without names the linker has only the decorations to go by and has to come to the same
        // program.
        for (const bool haveNames : {true, false}) {
            expectLinkedAsVulkan(
                {{Stage::Vertex, "layout(location = 0) in vec4 place;" + std::string(outputs) +
                                     "; void main() { gl_Position = place;" + writes + "; }"},
                 {Stage::Fragment, std::string(inputs) + "; layout(location = 0) out vec4 color;" +
                                       "void main() { color = " + sum + "; }"}},
                useChip("full"), haveNames);
        }
    }
}

// Also where only members differ that nobody reads.
TEST(Linked, LegacyBlocksAgreeAsAWhole) {
    // The fragment stage reads `a` alone, which agrees in all rows. The last two differ from the
    // vertex stage only in `b`, which is missing in one and an int in the other.
    const std::pair<const char*, ztSTATUS> cases[] = {
        {"Data { vec4 a; float b; }", ztSTATUS_OK},
        {"Data { vec4 a; }", ztSTATUS_INTERFACE_MISMATCH},
        {"Data { vec4 a; int b; }", ztSTATUS_INTERFACE_MISMATCH},
    };
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    for (const auto& [block, status] : cases) {
        // Each row needs a new program, since the one before already holds its shaders and the
        // result of its link.
        LegacyProgram program;
        // The two stages are added by separate calls, so they are compiled apart and the
        // disagreement is left for `link` to find.
        addGlsl(program, {{Stage::Vertex, R"(
            in vec4 place;
            out Data { vec4 a; float b; } data;
            void main() { gl_Position = data.a = place; data.b = place.x; })"}});
        addGlsl(program, {{Stage::Fragment, std::string("in ") + block + R"( data;
            out vec4 color;
            void main() { color = data.a; })"}});
        // Two of the links are expected to fail, so what they print is caught and dropped.
        hepTestCaptureConsole();
        EXPECT_EQ(program.link(flags), status) << block;
        hepTestTakeConsole();
    }
}

// Position and point size come on top, and the point's coordinate takes the last place.
TEST(Linked, AsManyVaryingsAsTheChipHas) {
    // Fifteen vec4 fill locations 0 to 14 without a gap. The later stages that write the same
    // array reuse this text.
    const std::string written = "layout(location = 0) out vec4 v[15];";
    const std::string read = "layout(location = 0) in vec4 v[15];";
    // Each element gets its own offset, so two slots that were mixed up would give other colours.
    const Source vertex = {Stage::Vertex, "layout(location = 0) in vec4 place;" + written + R"(
        void main() {
            gl_Position = place;
            gl_PointSize = 2.0;
            for (int i = 0; i < 15; i++) v[i] = place + i;
        })"};
    // The array is turned around on its way (element 0 comes from 14), so an output cannot pass
    // just because it still lies in its input's slot.
    const Source geometry = {Stage::Geometry, R"(
        layout(points) in;
        layout(points, max_vertices = 1) out;
        layout(location = 0) in vec4 given[][15];)" +
                                                  written + R"(
        void main() {
            gl_Position = gl_in[0].gl_Position;
            gl_PointSize = gl_in[0].gl_PointSize;
            for (int i = 0; i < 15; i++) v[i] = given[0][14 - i];
            EmitVertex();
        })"};
    // The weights run 0, 1, 2, 3 and start over, so elements 0, 4, 8 and 12 are read but add
    // nothing, while the neighbours of each element have other weights than its own.
    const Source fragment = {Stage::Fragment, read + R"(
        layout(location = 0) out vec4 color;
        void main() {
            color = gl_PointCoord.xyxy;
            for (int i = 0; i < 15; i++) color += v[i] * (i % 4);
        })"};
    // The patch outputs start at 15 because the outputs per vertex already have 0 to 14, and the
    // two kinds share one range of locations. Together they take 30. Only invocation 0 writes the
    // patch array, so no two invocations store to the same place.
    const Source control = {Stage::TessControl, R"(
        layout(vertices = 3) out;
        layout(location = 0) in vec4 given[][15];
        layout(location = 0) out vec4 passed[][15];
        layout(location = 15) patch out vec4 shared_[15];
        void main() {
            gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
            for (int i = 0; i < 15; i++) passed[gl_InvocationID][i] = given[gl_InvocationID][14 - i];
            if (gl_InvocationID == 0)
                for (int i = 0; i < 15; i++) shared_[i] = given[1][i] * i;
            gl_TessLevelOuter = float[](1, 2, 3, 4);
            gl_TessLevelInner = float[](5, 6);
        })"};
    // Has to repeat location 15 for the patch array, since each module is compiled by itself.
    // Adding element 14 - i of one array to element i of the other tells the two apart.
    const Source evaluation = {Stage::TessEvaluation, R"(
        layout(triangles) in;
        layout(location = 0) in vec4 given[][15];
        layout(location = 15) patch in vec4 shared_[15];)" +
                                                          written + R"(
        void main() {
            gl_Position = gl_in[1].gl_Position;
            for (int i = 0; i < 15; i++) v[i] = given[2][i] + shared_[14 - i];
        })"};
    expectLinkedAsVulkan({vertex, fragment});
    expectLinkedAsVulkan({vertex, geometry, fragment});
    expectLinkedAsVulkan({vertex, control, evaluation, fragment});
    // The geometry stage stores all of them, read or not.
    expectLinkedAsVulkan({vertex,
                          {Stage::Geometry, R"(
        layout(points) in;
        layout(points, max_vertices = 1) out;)" +
                                                written +
                                                R"(
        layout(location = 15) out vec4 last;
        void main() {
            gl_Position = last = gl_in[0].gl_Position;
            gl_PointSize = 3.0;
            for (int i = 0; i < 15; i++) v[i] = last * i;
            EmitVertex();
        })"},
                          {Stage::Fragment, R"(
        layout(location = 15) in vec4 last;
        layout(location = 0) out vec4 color;
        void main() { color = last; })"}});
}

// What a stage does not read need not keep the rest of its location apart.
TEST(Linked, VaryingsThatShareALocationShareItsSlot) {
    // In the first row component 2 is written and not read. In the second a vec2 is read as a
    // float, and in the third a vec3 as a vec2, so the reader is narrower than the writer but
    // starts at the same component.
    const struct {
        std::vector<std::pair<uint32_t, uint32_t>> written, read;  // components and widths
    } cases[] = {
        {{{0, 1}, {1, 1}, {2, 1}, {3, 1}}, {{0, 1}, {1, 1}, {3, 1}}},
        {{{1, 1}, {2, 2}}, {{1, 1}, {2, 1}}},
        {{{0, 3}, {3, 1}}, {{0, 2}, {3, 1}}},
    };
    // Indexed by width, so the entry for 0 is only a filler.
    constexpr const char *kTypes[] = {"", "float", "vec2", "vec3"},
                         *kSwizzles[] = {"", "x", "xy", "xyz"};
    for (const auto& [written, read] : cases) {
        std::string outputs = "layout(location = 0) in vec4 place;",
                    writes = "gl_Position = place;";
        std::string inputs = "layout(location = 0) out vec4 color;", reads = "color = vec4(0);";
        // The first row makes 15 times 4, so 60 variables, which need 15 slots if those of one
        // location stay together.
        for (uint32_t location = 0; location < 15; ++location) {
            // Location 3, component 2 and width 2 give "layout(location = 3, component = 2) out
            // vec2 v32;". The component is always a single digit, so no two names can be the same.
            const auto declare = [&](const char* side, uint32_t component, uint32_t width) {
                return "layout(location = " + std::to_string(location) +
                       ", component = " + std::to_string(component) + ") " + side + kTypes[width] +
                       " v" + std::to_string(location) + std::to_string(component) + ";";
            };
            const std::string name = "v" + std::to_string(location);
            for (const auto& [component, width] : written) {
                outputs += declare("out ", component, width);
                // Each variable has a factor made of its location and component. `v32` is
                // `place.xy` times 5.
                writes += name + std::to_string(component) + " = place." + kSwizzles[width] +
                          " * " + std::to_string(location + component) + ";";
            }
            for (const auto& [component, width] : read) {
                inputs += declare("in ", component, width);
                // Adds to as many components of the colour as the variable has, so vectors
                // narrower than four need no padding.
                reads += "color." + std::string(kSwizzles[width]) + " += " + name +
                         std::to_string(component) + ";";
            }
        }
        expectLinkedAsVulkan({{Stage::Vertex, outputs + "void main() {" + writes + "}"},
                              {Stage::Fragment, inputs + "void main() {" + reads + "}"}});
    }
}

// An array ties the locations together that it crosses.
TEST(Linked, AnArrayRunsBesideManyVariables) {
    // The floats take component 3 of locations 0 to 5 and the vec3 the components 0 to 2 of the
    // same six. The same text declares vertex inputs, varyings and colour outputs, told apart by
    // the letter before the name.
    const auto declare = [](const std::string& side, const std::string& name) {
        std::string text = "layout(location = 0, component = 3)" + side + "float " + name + "w[6];";
        for (const char* i : {"0", "1", "2", "3", "4", "5"})
            text += "layout(location = " + std::string(i) + ")" + side + "vec3 " + name + i + ";";
        return text;
    };
    // Both the array and the vectors are reversed in the vertex stage: `vw[0]` comes from `aw[5]`
    // and `v0` from `a5`. The loops index the array with a variable, so its six elements have to
    // keep an even distance.
    expectLinkedAsVulkan({{Stage::Vertex, declare(" in ", "a") + declare(" out ", "v") + R"(
                            void main() {
                                gl_Position = vec4(a0, aw[5]);
                                for (int i = 0; i < 6; i++) vw[i] = aw[5 - i];
                                v0 = a5; v1 = a4; v2 = a3; v3 = a2; v4 = a1; v5 = a0;
                            })"},
                          {Stage::Fragment, declare(" in ", "v") + declare(" out ", "c") + R"(
                            void main() {
                                for (int i = 0; i < 6; i++) cw[i] = vw[i] * 2;
                                c0 = v0; c1 = v1; c2 = v2; c3 = v3; c4 = v4; c5 = v5;
                            })"}});
}

// Where the chip has too few slots for one each, eight take two. The fragment stage may read any.
TEST(Linked, DistancesBesideManyVaryings) {
    // Fourteen locations are taken by `v`, and the redeclared block adds the position and 5 + 3 =
    // 8 distances.
    const std::string written = R"(
        layout(location = 0) out vec4 v[14];
        out gl_PerVertex { vec4 gl_Position; float gl_ClipDistance[5], gl_CullDistance[3]; };)";
    // Has the same members and array sizes as the block in `written`, so what one stage writes is
    // what the next one declares. The outer size is left to the input primitive.
    const std::string given = R"(
        layout(location = 0) in vec4 given[][14];
        in gl_PerVertex {
            vec4 gl_Position;
            float gl_ClipDistance[5], gl_CullDistance[3];
        } gl_in[];)";
    // The clip distances rise from x and the cull distances fall from y, so an element taken from
    // the wrong array or place gives another value.
    const Source vertex = {Stage::Vertex, "layout(location = 0) in vec4 place;" + written + R"(
        void main() {
            gl_Position = place;
            for (int i = 0; i < 14; i++) v[i] = place + i;
            for (int i = 0; i < 5; i++) gl_ClipDistance[i] = place.x + i;
            for (int i = 0; i < 3; i++) gl_CullDistance[i] = place.y - i;
        })"};
    // Outputs per vertex may be written only at `gl_InvocationID` itself, so `n` serves just for
    // reading. Clip distances come from the opposite vertex and are rotated: invocation 1 takes
    // elements 1, 2, 3, 4, 0. After the barrier each invocation reads a distance that its
    // neighbour wrote, so these outputs have to be readable within the stage too.
    const Source control = {Stage::TessControl, given + R"(
        layout(vertices = 3) out;
        layout(location = 0) out vec4 passed[][14];
        out gl_PerVertex {
            vec4 gl_Position;
            float gl_ClipDistance[5], gl_CullDistance[3];
        } gl_out[];
        void main() {
            int n = gl_InvocationID;
            passed[gl_InvocationID] = given[n];
            gl_out[gl_InvocationID].gl_Position = gl_in[n].gl_Position;
            for (int i = 0; i < 5; i++)
                gl_out[gl_InvocationID].gl_ClipDistance[i] = gl_in[2 - n].gl_ClipDistance[(i + n) % 5];
            gl_out[gl_InvocationID].gl_CullDistance = gl_in[n].gl_CullDistance;
            barrier();
            passed[gl_InvocationID][3] += gl_out[(n + 1) % 3].gl_ClipDistance[n];
            gl_TessLevelOuter = float[](1, 2, 3, 4);
            gl_TessLevelInner = float[](5, 6);
        })"};
    // Shared by the evaluation and the geometry stage, which have inputs and outputs of the same
    // names. Each clip distance mixes vertices and elements: for i = 4 it is element 0 of vertex
    // 1.
    const std::string passOn = R"(
            gl_Position = gl_in[1].gl_Position;
            v = given[1];
            for (int i = 0; i < 5; i++) gl_ClipDistance[i] = gl_in[i % 3].gl_ClipDistance[4 - i];
            gl_CullDistance = gl_in[2].gl_CullDistance;)";
    const Source evaluation = {Stage::TessEvaluation, "layout(triangles) in;" + given + written +
                                                          "void main() {" + passOn + "}"};
    const Source geometry = {Stage::Geometry,
                             "layout(triangles) in; layout(points, max_vertices = 1) out;" + given +
                                 written + "void main() {" + passOn + "EmitVertex(); }"};
    // The fragment stage reads no distance, then the second of two clip distances, then all clip
    // distances and one cull distance. The last text also picks an element by the pixel's x,
    // masked to 0 to 3 and so within the five.
    const char* reads[] = {
        "void read() {}",
        "in float gl_ClipDistance[2]; void read() { color.z -= gl_ClipDistance[1]; }",
        R"(in float gl_ClipDistance[5], gl_CullDistance[3];
        void read() {
            for (int i = 0; i < 5; i++) color[i % 4] += gl_ClipDistance[i] * (i + 1);
            color += gl_CullDistance[2] - gl_ClipDistance[int(gl_FragCoord.x) & 3];
        })"};
    for (const char* read : reads) {
        // The text with `read` stands after the declaration of `color`, which it uses, and before
        // `main`, which calls it. `color` is set to zero first, since both it and the loop only
        // add to or subtract from it.
        const Source fragment = {Stage::Fragment, std::string(R"(
            layout(location = 0) in vec4 v[14];
            layout(location = 0) out vec4 color;)") + read +
                                                      R"(
            void main() {
                color = vec4(0);
                for (int i = 0; i < 14; i++) color += v[i] * (i % 4);
                read();
            })"};
        expectLinkedAsVulkan({vertex, fragment});
        expectLinkedAsVulkan({vertex, geometry, fragment});
        expectLinkedAsVulkan({vertex, control, evaluation, fragment});
        expectLinkedAsVulkan({vertex, control, evaluation, geometry, fragment});
    }
    // What a control stage writes and nobody reads takes no room, be it a part or all.
    const Source plainFragment = {Stage::Fragment, R"(
        layout(location = 0) in vec4 v[14];
        layout(location = 0) out vec4 color;
        void main() { color = v[13] + v[2]; })"};
    // The first text takes the position and `v` from the control stage but no distances. The
    // second takes nothing at all from it and writes only the two elements that the fragment stage
    // reads.
    for (const char* pass : {"gl_Position = gl_in[1].gl_Position; v = given[1];",
                             "gl_Position = v[13] = v[2] = gl_TessCoord.xyzx;"}) {
        const Source reader = {Stage::TessEvaluation, "layout(triangles) in;" + given + written +
                                                          "void main() {" + pass + "}"};
        expectLinkedAsVulkan({vertex, control, reader, plainFragment});
    }
}

// Between them lies no room that the chip would lack for the built-ins, and a stage need not read
// all that the one before writes.
TEST(Linked, LocationsMayBeFarApart) {
    // Serves as input and as output alike. The stages put the direction before it and, where
    // needed, the instance name after it.
    const std::string block = R"(gl_PerVertex {
            vec4 gl_Position;
            float gl_PointSize, gl_ClipDistance[5], gl_CullDistance[2];
        })";
    // Only locations 2, 14 and 15 are in use. The factors 1, 2 and 3 tell `low` and the two
    // elements of `high` apart, and all values come from the one argument, so each stage can call
    // `write` with what it has read.
    const std::string written =
        "layout(location = 2) out vec4 low; layout(location = 14) out vec4 high[2]; out " + block +
        "; void write(vec4 t) {"
        "gl_Position = low = t; high[1] = t * 2; high[0] = t * 3; gl_PointSize = 2;"
        "for (int i = 0; i < 5; i++) gl_ClipDistance[i] = t.x + i;"
        "for (int i = 0; i < 2; i++) gl_CullDistance[i] = t.y - i; }";
    // Declares location 14 onwards and not `low` at 2, which every writer still stores. From the
    // distances it takes the last element of each array.
    const std::string given = "layout(location = 14) in vec4 given[][2]; in " + block +
                              R"( gl_in[];
        vec4 read(int i) {
            return given[i][1] + gl_in[i].gl_Position + gl_in[i].gl_PointSize +
                   gl_in[i].gl_ClipDistance[4] * gl_in[i].gl_CullDistance[1];
        })";
    const Source vertex = {Stage::Vertex, "layout(location = 0) in vec4 place;" + written +
                                              "void main() { write(place); }"};
    // Writes only what `read` will ask for: element 1 of `passed`, clip distance 4 and cull
    // distance 1. `unread` and `spare` are not declared by the evaluation stage. `last` fills
    // components 1 and 2 of location 30, far behind the other patch outputs.
    const Source control = {Stage::TessControl, given + R"(
        layout(vertices = 3) out;
        layout(location = 1) out vec4 unread[];
        layout(location = 14) out vec4 passed[][2];
        layout(location = 4) patch out vec4 spare;
        layout(location = 12) patch out vec4 middle;
        layout(location = 30, component = 1) patch out vec2 last;
        out )" + block + R"( gl_out[];
        void main() {
            unread[gl_InvocationID] = read(0);
            passed[gl_InvocationID][1] = read(gl_InvocationID);
            gl_out[gl_InvocationID].gl_Position = read(2);
            gl_out[gl_InvocationID].gl_PointSize = 3;
            gl_out[gl_InvocationID].gl_ClipDistance[4] = gl_in[1].gl_ClipDistance[3];
            gl_out[gl_InvocationID].gl_CullDistance[1] = gl_in[1].gl_CullDistance[0];
            middle = spare = gl_in[0].gl_Position;
            last = gl_in[1].gl_Position.zy;
            gl_TessLevelOuter = float[](1, 2, 3, 4);
            gl_TessLevelInner = float[](5, 6);
        })"};
    // Repeats the locations of `middle` and `last`, component included, as they are its only link
    // to the control stage's patch outputs.
    const Source evaluation = {Stage::TessEvaluation,
                               "layout(triangles) in; layout(location = 12) patch in vec4 middle;"
                               "layout(location = 30, component = 1) patch in vec2 last;" +
                                   given + written +
                                   "void main() { write(read(1) + middle * last.xyxy); }"};
    const Source geometry = {Stage::Geometry,
                             "layout(triangles) in; layout(points, max_vertices = 1) out;" + given +
                                 written + "void main() { write(read(2)); EmitVertex(); }"};
    // Reads element 1 of `high` alone, so location 15, while the stage before also writes 2 and
    // 14.
    const Source fragment = {Stage::Fragment, R"(
        layout(location = 14) in vec4 high[2];
        layout(location = 0) out vec4 color;
        void main() { color = high[1]; })"};
    // With no fragment stage behind it, the geometry stage's own outputs are the result that is
    // compared.
    expectLinkedAsVulkan({vertex, geometry});
    expectLinkedAsVulkan({vertex, geometry, fragment});
    expectLinkedAsVulkan({vertex, control, evaluation, fragment});
    expectLinkedAsVulkan({vertex, control, evaluation, geometry, fragment});
}

// It stores all that it writes, though nobody reads it.
TEST(Linked, AGeometryStageThatIsTheLastPacksItsOutputs) {
    std::string outputs, writes;
    // Four floats to a location: `v55` is at location 13, component 3, so the 56 floats fill 14
    // locations exactly.
    for (int i = 0; i < 56; ++i) {
        const std::string name = "v" + std::to_string(i);
        outputs += "layout(location = " + std::to_string(i / 4) +
                   ", component = " + std::to_string(i % 4) + ") out float " + name + ";";
        // Read back from the position that the stage has written before, with a factor of its own
        // for each float. This text therefore has to come after the assignment to `gl_Position`.
        writes += name + " = gl_Position.x * " + std::to_string(i) + ";";
    }
    expectLinkedAsVulkan(
        {{Stage::Vertex,
          "layout(location = 0) in vec4 place; void main() { gl_Position = place; }"},
         {Stage::Geometry, "layout(lines) in; layout(points, max_vertices = 1) out;" + outputs + R"(
            out gl_PerVertex {
                vec4 gl_Position;
                float gl_PointSize, gl_ClipDistance[6], gl_CullDistance[2];
            };
            void main() {
                gl_Position = gl_in[1].gl_Position;
                gl_PointSize = 2;
                for (int i = 0; i < 6; i++) gl_ClipDistance[i] = gl_Position.y * i;
                gl_CullDistance[0] = gl_CullDistance[1] = gl_Position.z;)" +
                               writes + "EmitVertex(); }"}});
}

TEST(Linked, AsManyPlainUniformsAsAStageHas) {
    // Four pairs of two vec4 and 248 more make 256. `choice` is masked, so it reaches no further
    // than pair 3 and `given[127]`, and `given[247]` is read by a fixed index, so the far end of
    // the array has to be there too.
    const Source vertex = {Stage::Vertex, R"(
        struct Pair { vec4 a, b; };
        uniform Pair pairs[4];
        uniform vec4 given[248];
        in vec4 place;
        in int choice;
        out vec4 v;
        void main() {
            gl_Position = place * given[0] + pairs[choice & 3].b;
            v = given[247] + given[choice & 127] * pairs[choice & 3].a;
        })"};
    // Reads the first and the last element, so the whole span of 254 counts.
    const Source fragment = {Stage::Fragment, R"(
        uniform vec4 others[254];
        in vec4 v;
        out vec4 color;
        void main() { color = v * others[0] + others[253]; })"};
    for (const char* chip : {"reference", "small", "full"}) expectLinked({vertex, fragment}, chip);
    // Too many by less than the pairs, which an index keeps together.
    const Source smaller = {Stage::Fragment, R"(
        uniform vec4 others[66];
        in vec4 v;
        out vec4 color;
        void main() { color = v * others[0] + others[65]; })"};
    // 256 and 66 come to 322 vec4 for both stages together.
    expectLinked({vertex, smaller}, "full");
}

// The constant registers of a stage do not hold them.
TEST(Linked, LongTablesAreReadFromMemory) {
    // The first entry is written out so that the loop can put a comma before each of the others.
    // It differs from them in all components, and these carry their index in x.
    std::string table = "const vec4 table[400] = vec4[](vec4(0.5)";
    for (int i = 1; i < 400; ++i) table += ", vec4(" + std::to_string(i) + ", 1, 2, 3)";
    table += ");";
    // The mask keeps the vertex stage's index in 0 to 255, also for negative numbers. The fragment
    // stage counts from the end, so it reaches 144 to 399, and between them the stages can touch
    // the whole table.
    const std::vector<Source> sources = {
        {Stage::Vertex, "layout(location = 0) in vec4 place;" + table + R"(
            layout(location = 0) out vec4 v;
            void main() { gl_Position = v = table[int(place.x * 64) & 255]; })"},
        {Stage::Fragment, "layout(location = 0) in vec4 v;" + table + R"(
            layout(location = 0) out vec4 color;
            void main() { color = table[399 - (int(v.x) & 255)]; })"}};
    expectLinkedAsVulkan(sources);
    // Takes a copy of each source, since the version line goes into its text. Each stage is then
    // compiled alone, without a partner to link with.
    for (Source source : sources) {
        source.text.insert(0, "#version 450\n");
        const frontend::Program program(frontend::compileGlsl({&source, 1}));
        EXPECT_EQ(compilesRight(program.shaders()[0].nur.get(), {.chip = useChip("full")}), "");
    }
}

// Where the chip takes them from registers, each element of an array has to be found there.
TEST(Linked, AGeometryStageEmitsArraysThatItIndexes) {
    // A copy, because the loop changes a feature of it. It is handed over at the end in place of
    // the default chip.
    TZC_HW_CONFIG chip = useChip("full");
    for (const bool isInRegisters : {false, true}) {
        setChipFeature(chip, TZC_HW_NO_GS_OUTPUT_MEM_OFFSETS, isInRegisters);
        // Both elements are stored before each emit, through `i` and `1 - i`. For the first vertex
        // `parts[0]` is zero and `parts[1]` the swizzled position. The fragment stage weights them
        // 1 and -2, so exchanged elements would show.
        expectLinkedAsVulkan(
            {{Stage::Vertex,
              "layout(location = 0) in vec4 place; void main() { gl_Position = place; }"},
             {Stage::Geometry, R"(
                layout(lines) in;
                layout(points, max_vertices = 2) out;
                layout(location = 0) out vec4 parts[2];
                void main() {
                    for (int i = 0; i < 2; i++) {
                        gl_Position = gl_in[i].gl_Position;
                        parts[i] = gl_Position * i;
                        parts[1 - i] = gl_in[0].gl_Position.wzyx;
                        EmitVertex();
                    }
                })"},
             {Stage::Fragment, R"(
                layout(location = 0) in vec4 parts[2];
                layout(location = 0) out vec4 color;
                void main() { color = parts[0] - 2 * parts[1]; })"}},
            chip);
    }
}

TEST(Linked, StagesNeedNotAgreeOnTheirBuiltIns) {
    // The vertex entry is a statement and the others are expressions. An empty control or geometry
    // entry leaves that stage out. `x > 0 ? 0 : -0` reads a built-in that may not have been
    // written, but is zero either way, so the result does not depend on an undefined value.
    const struct {
        const char *vertex, *control, *evaluation, *geometry, *fragment;
    } cases[] = {
        {"gl_ClipDistance[1] = place.x", "", "", "", "vec4(gl_SampleID + gl_SampleMaskIn[0])"},
        {"gl_ClipDistance[1] = gl_ClipDistance[0] = place.x", "", "", "", "gl_ClipDistance[0]"},
        {"gl_CullDistance[0] = place.x", "", "", "",
         "gl_CullDistance[0] + (gl_CullDistance[1] > 0 ? 0 : -0)"},
        {"", "", "", "", "gl_ClipDistance[2] > 0 ? 0 : -0"},
        {"", "", "", "gl_InvocationID + gl_PrimitiveIDIn", "gl_PrimitiveID"},
        {"gl_ClipDistance[1] = gl_ClipDistance[0] = 2", "", "", "gl_in[1].gl_ClipDistance[0]",
         "gl_ClipDistance[0] > 0 ? 0 : -0"},
        {"", "gl_in[0].gl_PointSize > 0 ? 0 : -0", "gl_in[0].gl_PointSize > 0 ? 0 : -0",
         "gl_in[0].gl_PointSize > 0 ? 0 : -0", "gl_PointCoord.x"},
        {"gl_PointSize = gl_SubgroupSize", "gl_SubgroupInvocationID + gl_SubgroupSize",
         "gl_SubgroupInvocationID - gl_SubgroupSize", "gl_SubgroupInvocationID * gl_SubgroupSize",
         "gl_SubgroupInvocationID, gl_SubgroupSize, float[](2, 3)[gl_SubgroupSize], 0"},
        {"gl_Position *= gl_SubgroupSize + gl_SubgroupInvocationID", "", "", "", "1"},
    };
    for (const auto& row : cases) {
        // An empty entry leaves just a lone semicolon, which is a valid statement.
        std::vector<Source> sources = {
            {Stage::Vertex, std::string("layout(location = 0) in vec4 place;"
                                        "void main() { gl_Position = place; ") +
                                row.vertex + "; }"}};
        // Looks at the first character, so it asks whether the text is empty. Control and
        // evaluation stage come only as a pair, and a row that fills one has to fill the other.
        if (*row.control) {
            sources.push_back({Stage::TessControl, std::string(R"(
                layout(vertices = 3) out;
                void main() {
                    gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position + ()") +
                                                       row.control + R"();
                    gl_TessLevelOuter = float[](1, 2, 3, 4);
                    gl_TessLevelInner = float[](5, 6);
                })"});
            sources.push_back({Stage::TessEvaluation,
                               std::string("layout(triangles) in;"
                                           "void main() { gl_Position = gl_in[1].gl_Position + (") +
                                   row.evaluation + "); }"});
        }
        // Comes after the tessellation stages and before the fragment stage, so the list keeps the
        // order of the pipeline. With two invocations `gl_InvocationID` also takes the value 1.
        if (*row.geometry) {
            sources.push_back({Stage::Geometry, std::string(R"(
                layout(triangles, invocations = 2) in;
                layout(points, max_vertices = 1) out;
                void main() { gl_Position = gl_in[2].gl_Position + ()") +
                                                    row.geometry + "); EmitVertex(); }"});
        }
        sources.push_back({Stage::Fragment, std::string("layout(location = 0) out vec4 color;"
                                                        "void main() { color = vec4(") +
                                                row.fragment + "); }"});
        // Goes in front of the whole text. `expectLinkedAsVulkan` then puts the version line
        // before it, which has to come first.
        for (Source& source : sources)
            source.text.insert(0, "#extension GL_KHR_shader_subgroup_basic : require\n");
        expectLinkedAsVulkan(sources);
    }
}

TEST(Linked, TheDriverSaysWhichViewIsDrawn) {
    const std::string extension = "#extension GL_EXT_multiview : require\n";
    // Brings its own version line, as this test calls the compiler directly. View 1 gets the
    // swizzled place, so drawing with the wrong view moves the vertices.
    const Source vertex = {Stage::Vertex, "#version 450\n" + extension + R"(
        layout(location = 0) in vec4 place;
        void main() { gl_Position = vec4[](place, place.wzyx)[gl_ViewIndex & 1]; })"};
    const Source fragment = {Stage::Fragment, "#version 450\n" + extension + R"(
        layout(location = 0) out vec4 color;
        void main() { color = vec4(gl_ViewIndex); })"};
    const CompileSetup setup = {.chip = useChip("full")};
    const frontend::Program program(frontend::compileGlsl(std::vector{vertex, fragment}));
    const LinkedProgram linked(
        std::vector{program.shaders()[0].nur.get(), program.shaders()[1].nur.get()}, setup);
    // Stops the test here if linking failed, since all that follows reads the linked program.
    ASSERT_EQ(linked.complaint, "");
    EXPECT_EQ(linked.difference(), "") << linked.listing();
    // Both stages use the view index, and each has a mapping table of its own. Each table must
    // hold exactly one private constant, which is how the driver learns where to put the view.
    for (const uint32_t stage : {TZC_PEP_STAGE_VERTEX, TZC_PEP_STAGE_FRAGMENT}) {
        const TZC_STATIC_PRIV_MAPPING_TABLE& own = linked.pep.stages[stage].staticPrivMapping;
        ASSERT_EQ(own.countOfPrivConstantMapping, 1u);
        EXPECT_EQ(own.privConstantMappings[0].privConstKind, uint32_t{TZC_PRIV_CONST_VIEW_INDEX});
    }
}

// One of them is what the code is divided by that finds a group's memory, until the library knows
// how many groups run at a time.
TEST(Linked, GroupsThatShareMemoryDivideByAnyNumber) {
    // Invocation 3 of the first group stores (3 + 5000) % 4660 = 343, plus its data, in shared
    // memory. `i ^ 1` swaps neighbours, 0 with 1 and 2 with 3, so each invocation reads what
    // another has written, and the barrier has to come between the two.
    const std::vector<Source> sources = {{Stage::Compute, R"(#version 450
        layout(local_size_x = 4) in;
        layout(std430, binding = 0) buffer Data { uint data[4]; };
        shared uint mine[4];
        void main() {
            uint i = gl_LocalInvocationID.x;
            mine[i] = (gl_GlobalInvocationID.x + 5000u) % 4660u + data[i];
            barrier();
            data[i] = mine[i ^ 1u];
        })"}};
    const char* const chip = "full+81";
    const frontend::Program program(frontend::compileGlsl(sources));
    // A compute stage is linked alone, as a list of one, first as it was built and then after a
    // reload.
    for (const bool isReloaded : {false, true})
        EXPECT_EQ(linksRight(std::vector{program.shaders()[0].nur.get()},
                             {.chip = useChip(chip), .isReloaded = isReloaded}),
                  "");
    EXPECT_EQ(legacyLinksRight([&](LegacyProgram& stages) { addGlsl(stages, sources); },
                               {.chip = chip, .level = ztNURCG_FULL_LINKER}),
              "");
}

TEST(Linked, TransformFeedbackCapturesWhatTheTextSays) {
    // In buffer 1, `a` takes bytes 0 to 11 and the two floats of `b` follow at 12 and 16. In
    // buffer 0, `d` takes bytes 0 to 7 and the position follows at 8, although it is declared
    // first. `c` has no offset, so it is not captured and goes only to the fragment stage.
    const Source vertex = {Stage::Vertex, R"(
        layout(location = 0) in vec4 place;
        layout(location = 0, xfb_buffer = 1, xfb_offset = 0) out vec3 a;
        layout(location = 1, xfb_buffer = 1, xfb_offset = 12) out float b[2];
        layout(location = 3) out vec4 c;
        layout(xfb_buffer = 0, xfb_offset = 8) out gl_PerVertex { vec4 gl_Position; };
        layout(location = 4, xfb_buffer = 0, xfb_offset = 0) out vec2 d;
        void main() {
            gl_Position = place;
            a = place.xyz * 2.0;
            b[0] = place.x;
            b[1] = place.w * 3.0;
            c = place.wzyx;
            d = place.yz + 1.0;
        })"};
    // Reads none of the captured outputs, so the vertex stage has to keep them for the capture
    // alone.
    const Source fragment = {Stage::Fragment, R"(
        layout(location = 3) in vec4 c;
        layout(location = 0) out vec4 color;
        void main() { color = c; })"};
    expectLinkedAsVulkan({vertex, fragment});
    Source open = vertex;
    // The 15 characters are the length of the text that is searched for. `b` moves from byte 12 to
    // 16, which leaves bytes 12 to 15 between `a` and `b` empty, and the front end must refuse
    // that with an error.
    open.text.replace(open.text.find("xfb_offset = 12"), 15, "xfb_offset = 16");
    EXPECT_THROW(expectLinkedAsVulkan({open, fragment}), frontend::Error);
}

// A slot of the chip holds one image, however many a sampler is used with.
TEST(Linked, ImagesThatShareASamplerGetSlotsOfTheirOwn) {
    // Five pairs of a texture and a sampler occur, with an array counted as one: `shared_` goes
    // with `several`, `first` and `second`, and `others` goes with `first` and `second`. The masks
    // keep both variable indices within two elements.
    const Source source = {Stage::Compute, R"(#version 450
        layout(local_size_x = 1) in;
        uniform texture2D first, second, several[2];
        uniform sampler shared_, others[2];
        buffer Data { vec4 at, texels[4]; int i; };
        void main() {
            texels[0] = textureLod(sampler2D(several[i & 1], shared_), at.xy, 0);
            texels[1] = textureLod(sampler2D(first, shared_), at.xy, 0);
            texels[2] = textureLod(sampler2D(second, shared_), at.xy, 0);
            texels[3] = textureLod(sampler2D(first, others[i & 1]), at.xy, 0) +
                        textureLod(sampler2D(second, others[1]), at.zw, 0);
        })"};
    const frontend::Program program(frontend::compileGlsl({&source, 1}));
    // The slots are checked after a reload as well, so the table of pairs has to survive being
    // stored.
    for (const bool isReloaded : {false, true}) {
        const CompileSetup setup = {.chip = useChip("full"), .runs = 4, .isReloaded = isReloaded};
        const LinkedProgram linked(std::vector{program.shaders()[0].nur.get()}, setup);
        ASSERT_EQ(linked.complaint, "");
        EXPECT_EQ(linked.difference(), "") << isReloaded << linked.listing();
        // The driver finds them in the profile.
        std::set<uint32_t> slots;
        for (const auto& pair : std::span(linked.pep.vk.pairs, linked.pep.vk.countOfPairs))
            slots.insert(pair.mapping->hwSamplerSlot);
        // The set drops duplicates, so five entries mean that none of the five pairs shares its
        // slot with another.
        EXPECT_EQ(slots.size(), 5u);
    }
}

}  // namespace
