// Programs as people write them, through the legacy door and down every road that their chip has.
#include <gtest/gtest.h>

#include "legacy.h"
#include "legacy/link/random_programs.h"

using namespace frontend;

namespace {

using Sources = std::vector<Source>;

// Returns an empty text if the program links and behaves as it should, and otherwise a description
// of what went wrong, which the tests print. The sources come by value because their texts are
// changed here.
std::string verdictOn(Sources sources, const LegacySetup& setup) {
    legacy::installCompilers();
    // A source that begins with its own version line is used as it stands. The others get the ES
    // header and a default precision, so a test can mix the two languages from case to case, but
    // has to keep the stages of one program alike.
    for (Source& source : sources)
        if (!source.text.starts_with("#version"))
            source.text.insert(0, "#version 320 es\nprecision highp float;\n");
    // The function that is passed in compiles the sources anew whenever it is called, so no
    // compiled shader is carried over from one program to another.
    return legacyLinksRight(
        [&](LegacyProgram& program) {
            // The compiler's pointer gives up the shader, and the program's pointer takes over its
            // ownership; the two are different types.
            for (legacy::ShaderPtr& shader : legacy::compile(sources))
                program.add(LegacyShaderPtr(shader.release()));
            // The driver says how many vertices a patch has.
            if (const auto& control = program.shaders[Hardware::kControl]) {
                // A patch has three vertices here while kControl puts out four, so its fourth
                // invocation reads input 3 % 3 = 0. Programs without a control stage skip this.
                control->inputPatchVertices = 3;
                control->tcsInputVerticesPatched = true;
            }
        },
        setup);
}

// The attribute unused is never read, and no shader that follows it here declares unread, so a
// link meets both an input and an output without a use. The index gl_VertexID % 3 stays within
// weights.
const Source kVertex = {Stage::Vertex, R"(
    in vec4 place; in vec2 unused; in vec2 at;
    uniform mat4 view; uniform float weights[3];
    out vec2 coord; flat out int which; out vec4 unread;
    void main() {
        gl_Position = view * place;
        coord = at * weights[gl_VertexID % 3];
        which = gl_InstanceID + gl_VertexID;
        unread = place.wzyx;
    })"};
// Writes arrays per vertex, a matrix and a block per vertex, and values per patch. The barrier is
// needed because tint reads corner[1] and corner[3], which other invocations write; without it
// their values would be undefined.
const Source kControl = {Stage::TessControl, R"(
    layout(vertices = 4) out;
    in vec2 coord[]; out vec2 corner[]; patch out vec4 tint;
    out mat2 frame[]; out Edge { vec2 a; vec3 both[2]; } edge[]; patch out mat2 pair;
    uniform float level;
    void main() {
        int from = gl_InvocationID % gl_PatchVerticesIn;
        gl_out[gl_InvocationID].gl_Position = gl_in[from].gl_Position * 0.5;
        corner[gl_InvocationID] = coord[from].yx + float(gl_InvocationID);
        frame[gl_InvocationID][0] = coord[from] * 3.0;
        frame[gl_InvocationID][1] = coord[from] * 5.0;
        edge[gl_InvocationID].a = coord[from] * 7.0;
        for (int i = 0; i < 2; ++i) edge[gl_InvocationID].both[i] = vec3(coord[from], i);
        pair[0] = vec2(level);
        pair[1] = vec2(level * 4.0);
        barrier();
        tint = vec4(corner[1], corner[3]);
        for (int i = 0; i < 4; ++i) gl_TessLevelOuter[i] = level + float(i);
        gl_TessLevelInner[0] = gl_TessLevelInner[1] = level * 2.0;
    })"};
// Its declarations of corner, tint, frame, edge and pair must match those of kControl. Its outputs
// coord and which have the names and types of those in kVertex, so the geometry or fragment shader
// can follow either one. Indices with gl_PrimitiveID & 1 are known only at run time, beside
// constant ones into the same arrays.
const Source kEvaluation = {Stage::TessEvaluation, R"(
    layout(quads) in;
    in vec2 corner[]; patch in vec4 tint;
    in mat2 frame[]; in Edge { vec2 a; vec3 both[2]; } edge[]; patch in mat2 pair;
    out vec2 coord; flat out int which;
    void main() {
        gl_Position = gl_in[0].gl_Position * gl_TessCoord.x + gl_in[3].gl_Position * gl_TessCoord.y +
                      vec4(gl_PatchVerticesIn, gl_TessLevelOuter[2], gl_TessLevelInner[1], 0);
        coord = corner[2] * gl_TessCoord.y + tint.xw + frame[1][1] - frame[gl_PrimitiveID & 1][0] +
                edge[3].a * edge[1].both[1].yz + edge[2].both[gl_PrimitiveID & 1].xy + pair[1];
        which = gl_PrimitiveID;
    })"};
// Each of the two invocations emits three vertices, within the limit of four. The strip ends after
// the second, so vertices 0 and 1 make a line and the third begins a strip that is too short for
// one. The coordinates are taken in reverse order, the integers in their own.
const Source kGeometry = {Stage::Geometry, R"(
    layout(triangles, invocations = 2) in; layout(line_strip, max_vertices = 4) out;
    in vec2 coord[]; flat in int which[];
    out vec2 moved; flat out int count;
    uniform vec4 shift;
    void main() {
        for (int i = 0; i < 3; ++i) {
            gl_Position = gl_in[i].gl_Position + shift * float(gl_InvocationID);
            moved = coord[2 - i];
            count = which[i] + i;
            EmitVertex();
            if (i == 1) EndPrimitive();
        }
    })"};
// The names of its inputs are those that kVertex and kEvaluation write; behind a geometry shader
// they have to be replaced.
const Source kFragment = {Stage::Fragment, R"(
    in vec2 coord; flat in int which;
    uniform sampler2D picture;
    layout(location = 0) out vec4 color; layout(location = 1) out int number;
    void main() { color = texture(picture, coord * 0.125); number = which * 3; })"};

TEST(LegacyRoads, TessellationAndGeometry) {
    // kGeometry puts out moved and count, so the fragment shader must ask for these names in place
    // of coord and which.
    const Source behindGeometry = {
        Stage::Fragment, replaced(replaced(kFragment.text, "coord", "moved"), "which", "count")};
    // The messages below give a program's place in this list, counted from 0: tessellation alone,
    // geometry alone, then both.
    const Sources programs[] = {{kVertex, kControl, kEvaluation, kFragment},
                                {kVertex, kGeometry, behindGeometry},
                                {kVertex, kControl, kEvaluation, kGeometry, behindGeometry}};
    for (const Sources& program : programs) {
        EXPECT_EQ(verdictOn(program, {}), "") << "case " << &program - programs;
        // The same stages again, this time linked separately and joined as a pipeline.
        EXPECT_EQ(verdictOn(program, {.isPipeline = true}), "") << "case " << &program - programs;
    }
    // The program with a geometry shader and no tessellation must be refused at level 1. The text
    // after the status is left open, so only the beginning is compared.
    EXPECT_TRUE(verdictOn(programs[1], {.level = 1}).starts_with("status -1 "));
}

// Programs of a vertex and a fragment shader, each about one way in which the two stages depend on
// each other: samplers, shared uniforms, blocks between them, registers of varyings, or built-in
// inputs.
TEST(LegacyRoads, Pairs) {
    // A vertex shader for the cases that are about the fragment stage. It writes the point size,
    // which goes with the gl_PointCoord that one of them reads.
    const std::string plain =
        "in vec4 place; void main() { gl_Position = place; gl_PointSize = 2.0; }";
    const std::string color = "layout(location = 0) out vec4 color;";
    // Indices that come from uniforms are masked to stay within their arrays. In the case with
    // materials, i = n & 1 is 0 or 1, so all[i + 1] reaches at most all[2], and rest[1 - i] stays
    // within two. The cases with cube arrays, rectangles or samplers of one dimension begin with a
    // desktop version line, as the ES language has no rectangles and no such samplers.
    const Sources programs[] = {
        {kVertex, kFragment},
        // A sampler that is chosen at run time, through a function.
        {{Stage::Vertex, R"(in vec4 place; uniform sampler2D heights; out vec2 at;
            void main() { at = place.xy; gl_Position = place + textureLod(heights, at, 1.0); })"},
         {Stage::Fragment,
          color + R"(in vec2 at; uniform sampler2D first, layers[3]; uniform int pick;
            vec4 twice(sampler2D s) { return texture(s, at) + texture(s, at.yx, 0.5); }
            void main() { color = twice(layers[pick & 1]) - twice(first) + twice(layers[2]); })"}},
        // An index passes textures on its way to a value, and values on its way to a texture.
        {{Stage::Vertex, R"(struct Material { vec4 tint; sampler2D map; float gain; };
            uniform Material all[3]; in vec4 place; out vec2 at;
            void main() { at = place.xy; gl_Position = place * all[2].gain + all[1].tint; })"},
         {Stage::Fragment, color + R"(struct Material { vec4 tint; sampler2D map; float gain; };
            uniform Material all[3]; uniform int n; in vec2 at;
            struct Pair { sampler2D first, rest[2]; }; uniform Pair pairs[2];
            void main() {
                int i = n & 1;
                color = texture(all[i + 1].map, at) * all[i].tint * all[i + 1].gain
                        + texture(pairs[i].rest[1 - i], at.yx) - texture(pairs[i].first, at);
            })"}},
        {{Stage::Vertex, plain}, {Stage::Fragment, color + R"(void main() {
            color = vec4(gl_PointCoord, gl_FrontFacing ? 1.0 : 2.0, 3.0);
            gl_FragDepth = color.x; })"}},
        // A variable has the name of what another stage keeps in a buffer.
        {{Stage::Vertex, R"(in vec4 place; vec4 items;
            void main() { items = place.wzyx; gl_Position = place + items; })"},
         {Stage::Fragment, color + R"(buffer Data { vec4 items; };
            void main() { color = items; })"}},
        // Both stages share a block, a structure and a plain uniform.
        {{Stage::Vertex, R"(struct Light { vec3 to; float power[2]; };
            uniform Light lights[2]; uniform float gain; in vec4 place; out vec3 shades[2];
            void main() {
                gl_Position = place * gain;
                for (int i = 0; i < 2; ++i) shades[i] = lights[i].to * lights[1 - i].power[i];
            })"},
         {Stage::Fragment, color + R"(struct Light { vec3 to; float power[2]; };
            uniform Light lights[2]; uniform float gain; in vec3 shades[2]; uniform highp ivec4 n;
            void main() {
                highp ivec2 q = (n.xy * 37) / (abs(n.zw) + 1);
                color = vec4(shades[q.x & 1] * lights[0].power[1], gain) + vec4(q.xyxy);
            })"}},
        // Only one stage names the instance of the block between them.
        {{Stage::Vertex, R"(in vec4 place; out Shade { vec3 tint; flat int n; vec2 at[2]; } given;
            void main() {
                gl_Position = place;
                given.tint = place.zyx;
                given.n = int(place.w) + 3;
                given.at[0] = place.xy;
                given.at[1] = place.zw;
            })"},
         {Stage::Fragment, color + R"(in Shade { vec3 tint; flat int n; vec2 at[2]; };
            void main() { color = vec4(tint.xy, at[n & 1]); })"}},
        // Two blocks have members of one name, and their instances others in each stage.
        {{Stage::Vertex, R"(in vec4 place;
            out Near { vec4 x; vec2 y[2]; } n; out Far { vec2 y[2]; vec4 x; } f;
            void main() {
                gl_Position = n.x = place;
                f.x = place.wzyx * 2.0;
                n.y = vec2[](place.xy, place.zw);
                f.y = vec2[](place.yz, place.wx);
            })"},
         {Stage::Fragment, color + R"(
            in Far { vec2 y[2]; vec4 x; } one; in Near { vec4 x; vec2 y[2]; } other; uniform int i;
            void main() { color = one.x - other.x * vec4(one.y[i & 1], other.y[1]); })"}},
        // Neither does, and some members are read by nobody.
        {{Stage::Vertex, R"(in vec4 place;
            out Shade { vec4 first; vec3 tint; flat int n; vec2 at[2]; vec4 last; };
            out Other { vec2 unread; float used; } other; out Whole { vec4 none; vec2 nor; };
            void main() {
                gl_Position = first = last = none = place;
                tint = place.zyx;
                n = int(place.w) + 3;
                at = vec2[](place.xy, place.zw);
                other.unread = nor = place.yz;
                other.used = place.y;
            })"},
         {Stage::Fragment, color + R"(
            in Shade { vec4 first; vec3 tint; flat int n; vec2 at[2]; vec4 last; };
            in Other { vec2 unread; float used; } other; in Whole { vec4 none; vec2 nor; };
            void main() { color = vec4(tint.xy, at[n & 1]) * other.used; })"}},
        {{Stage::Vertex, plain}, {Stage::Fragment, color + R"(void main() {
            color = vec4(gl_SamplePosition, float(gl_SampleID), 1.0); })"}},
        {{Stage::Vertex, R"(in vec4 place; uniform vec4 a[3]; precise out vec4 v;
            precise vec4 sum(precise in vec4 x, out precise vec4 product) {
                product = x * a[1];
                return product * a[0] + a[2];
            }
            void main() { gl_Position = sum(place, v); })"},
         {Stage::Fragment, color + R"(in vec4 v;
            layout(binding = 0, offset = 4) uniform atomic_uint counters[3];
            void main() {
                color = v + float(atomicCounterIncrement(counters[1]) & 255u);
            })"}},
        // Each register of an attribute and of a varying, by constant and other indices
        {{Stage::Vertex, R"(in mat3 turn; in mat2x4 pair; in vec4 place; in ivec3 n; in uvec2 u;
            out mat3 m; out mat4x2 narrow; out vec3 list[3]; flat out uvec2 w; flat out ivec3 k[2];
            void main() {
                gl_Position = pair[1] + place * pair[0].x;
                m = turn;
                narrow = mat4x2(pair[0], pair[1]);
                for (int i = 0; i < 3; ++i) list[2 - i] = turn[i] * float(i + 1);
                w = u.yx;
                k = ivec3[](n, n.zxy * 3);
            })"},
         {Stage::Fragment, color + R"(
            in mat3 m; in mat4x2 narrow; in vec3 list[3]; flat in uvec2 w; flat in ivec3 k[2];
            uniform int i;
            void main() {
                color = vec4(m[1], narrow[3].y) + vec4(list[i & 1].zy, narrow[i & 1]) +
                        vec4(m[2].x, list[2]) + vec4(w, k[1].xz) + vec4(k[i & 1], m[i & 1].y);
            })"}},
        // Blocks with locations, each member of which is interpolated in its own way
        {{Stage::Vertex, R"(#version 450
            in vec4 place; noperspective out vec2 a; centroid out vec3 b; sample out float c;
            layout(location = 4) out Block { vec4 x; vec2 y[2]; } blocks[2];
            layout(location = 12) out Rest { vec4 z; layout(location = 14) flat ivec2 w; };
            void main() {
                gl_Position = z = place; a = place.xy; b = place.wzy; c = place.x; w = ivec2(b);
                for (int i = 0; i < 2; ++i) {
                    blocks[i].x = place * float(i + 1);
                    blocks[i].y = vec2[](place.yx, place.zw);
                }
            })"},
         {Stage::Fragment, R"(#version 450
            noperspective in vec2 a; centroid in vec3 b; sample in float c; out vec4 color;
            layout(location = 4) in Block { vec4 x; vec2 y[2]; } blocks[2];
            layout(location = 12) in Rest { vec4 z; layout(location = 14) flat ivec2 w; };
            void main() {
                color = vec4(a, b.x, c) + b.yzxy * blocks[1].x + vec4(blocks[0].y[1], w) - z;
            })"}},
        {{Stage::Vertex,
          "#version 450\nin vec4 place; out vec4 v;"
          "void main() { gl_Position = v = place; }"},
         {Stage::Fragment, R"(#version 450
            in vec4 v; out vec4 color; uniform samplerCubeArray cubes; uniform sampler1DArray lines;
            uniform sampler2DArrayShadow a; uniform samplerCubeShadow b; uniform sampler1DShadow c;
            uniform sampler1DArrayShadow d; uniform sampler2DRectShadow e; uniform sampler2DRect f;
            void main() {
                color = texture(cubes, v) + texture(lines, v.xy) + texture(f, v.xy);
                for (float depth = 0.0; depth < 1.0; depth += 0.125)
                    color += vec4(texture(a, vec4(v.xyz, depth)), texture(b, vec4(v.xyz, depth)),
                                  texture(d, vec3(v.xy, depth)),
                                  texture(c, vec3(v.x, 0, depth)) + texture(e, vec3(v.xy, depth)));
            })"}},
    };
    // Each remaining road runs the whole list, so a failure names both the case, counted from 0,
    // and the road.
    for (const Road& road : kRoads) {
        if (road.chip == "basic") continue;
        for (const Sources& program : programs)
            EXPECT_EQ(verdictOn(program, {.chip = road.chip, .level = road.level}), "")
                << "case " << &program - programs << ", " << road.name();
    }
}

// Compiles two stages on their own and asks only whether their interfaces fit; nothing is linked
// or drawn.
TEST(LegacyRoads, SeparateProgramsAgreeOnTheirBlocks) {
    useChip("full");
    useLevel(ztNURCG_FULL_LINKER);
    // Adds a version line and an empty main to a declaration, and returns the single shader that
    // comes of it. The caller owns it.
    const auto compiled = [](Stage stage, const std::string& text) {
        legacy::installCompilers();
        return std::move(
            legacy::compile(Sources{{stage, "#version 450\n" + text + "void main() {}"}}).at(0));
    };
    // The name of a block's instance may differ, as x and y do in the first case. The name of the
    // block, the types of its members and the length of its array may not, and a block does not
    // match a plain variable even if the types inside agree. The last case is a plain variable of
    // a structure type, which matches under one name.
    const struct {
        const char *out, *in;
        bool isLegal;
    } cases[] = {
        {"out B { vec4 a; vec2 b; } x;", "in B { vec4 a; vec2 b; } y;", true},
        {"out B { vec4 a; } x[2];", "in B { vec4 a; } y[2];", true},
        {"out B { vec4 a; } x[2];", "in B { vec4 a; } x[3];", false},
        {"out B { vec4 a; } x;", "in C { vec4 a; } x;", false},
        {"out B { vec4 a; } x;", "in B { vec3 a; } x;", false},
        {"out B { vec4 a; } x;", "in vec4 a;", false},
        {"struct S { vec4 a; }; out S x;", "struct S { vec4 a; }; in S x;", true},
    };
    for (const auto& [out, in, isLegal] : cases) {
        // These two own the shaders and have to outlive the array below, which holds bare
        // pointers.
        const legacy::ShaderPtr vertex = compiled(Stage::Vertex, out),
                                fragment = compiled(Stage::Fragment, in);
        // The vertex shader comes first, in the order of the stages.
        ztSHADER* stages[] = {vertex.get(), fragment.get()};
        // A status of zero or more counts as agreement, a negative one as refusal.
        EXPECT_EQ(ztValidateProgramPipeline(2, stages) >= 0, isLegal) << out << " | " << in;
    }
}

TEST(LegacyRoads, AStageMayNeedEveryConstantOfTheChip) {
    std::string sum;  // of 256 uniforms, each times a literal of its own
    // For n = 7 the line is all[7] * vec4(7.125, 7.25, 7.375, 7.625). No number occurs twice in
    // the whole sum, so the 256 literal vectors cannot share a constant with each other, and they
    // stand beside 256 uniform vectors.
    for (int i = 0; i < 256; ++i) {
        const std::string n = std::to_string(i);
        sum += "color += all[" + n + "] * vec4(" + n + ".125, " + n + ".25, " + n + ".375, " + n +
               ".625);";
    }
    // The vertex shader has no uniforms or literals, so all the pressure for constants comes from
    // the fragment stage. Each product is added to color, so none of the uniforms can be dropped.
    const Sources program = {{Stage::Vertex, "in vec4 place; void main() { gl_Position = place; }"},
                             {Stage::Fragment,
                              "layout(location = 0) out vec4 color; uniform vec4 all[256];"
                              "void main() { color = vec4(0);" +
                                  sum + "}"}};
    // The verdict must be empty: running out of constants, or a wrong sum, would both show as
    // text.
    EXPECT_EQ(verdictOn(program, {.chip = "unified", .level = 0}), "");
}

TEST(LegacyRoads, UniformsOfAVaryingThatNobodyReadsLeaveTheirRegistersToTheOtherStage) {
    // The array dead is read only to compute unread, which the fragment shader does not declare.
    // Once the link drops that output, the vertex shader needs just the uniform one, and all can
    // have the room. The masks keep both indices within 0 to 127, but as they are not constant,
    // the arrays cannot be reduced to single elements.
    const Sources program = {{Stage::Vertex, R"(#version 450
        in vec4 place; uniform vec4 dead[300], one; out vec4 unread;
        void main() { gl_Position = place + one; unread = dead[int(place.x) & 127]; })"},
                             {Stage::Fragment, R"(#version 450
        uniform vec4 all[300]; uniform int i; layout(location = 0) out vec4 color;
        void main() { color = all[i & 127]; })"}};
    // The dropping has to work at each of these levels, so each gets its own link; the level is
    // the message.
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER})
        EXPECT_EQ(verdictOn(program, {.chip = "unified", .level = level}), "") << level;
}

// The driver has linked each stage alone.
TEST(LegacyRoads, APipelineHasNoNeedOfWhatNobodyReads) {
    // Both texts end in the middle of a shader; each case adds its own declarations and main.
    const std::string vertex = "#version 450\nin vec4 place; ",
                      fragment = "#version 450\nlayout(location = 0) out vec4 color; ";
    const Source plain = {Stage::Vertex, vertex + "void main() { gl_Position = place; }"};
    // The fragment shader declares an input that it does not use and that the vertex shader does
    // not write. The join must not fail over it.
    const Sources unwrittenInput = {
        plain, {Stage::Fragment, fragment + "in vec2 unwritten; void main() { color = vec4(1); }"}};
    // Here gl_Layer is read though the vertex shader never writes it, beside two varyings that do
    // match, of which w is only half used.
    const Sources unwrittenLayer = {
        {Stage::Vertex, vertex + "out vec2 v, w; void main() { gl_Position = place; v = place.xy; "
                                 "w = place.zw; }"},
        {Stage::Fragment,
         fragment + "in vec2 v, w; void main() { color = vec4(v, w.x, gl_Layer + 1); }"}};
    // Only the beginning of each array has registers.
    const std::string read = " = all[3] + one; }";
    // Both stages read element 3 of an array of 400, and a uniform declared behind it. The
    // renaming gives the fragment stage its own array and uniform, so the two stages share none by
    // name. Giving registers to the declared lengths would ask for 800 vectors, where each stage
    // reads within the first four elements.
    const Sources arrays = {
        {Stage::Vertex, vertex + "uniform vec4 all[400], one; void main() { gl_Position" + read},
        {Stage::Fragment, fragment + "uniform vec4 some[400], two; void main() { color" +
                              replaced(replaced(read, "all", "some"), "one", "two")}};
    std::string sum;
    // One read for each element of the array in deadCode, so no element could be left out while
    // this sum counts as used.
    for (int i = 0; i < 330; ++i) sum += "s += all[" + std::to_string(i) + "] * place;";
    // The loop leaves n at 0 + 1 = 1, so the condition n > 3 is never true and the sum is never
    // computed. This shows only when the loop has been worked out; until then the shader seems to
    // need all 330 vectors beside one.
    const Sources deadCode = {{Stage::Vertex, vertex + R"(uniform vec4 all[330], one;
        void main() {
            vec4 s = one;
            int n = 0;
            for (int i = 0; i < 2; ++i) n += i;
            if (n > 3) {)" + sum + "} gl_Position = place + s; }"},
                              {Stage::Fragment, fragment + "void main() { color = vec4(1); }"}};
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        // The fourth program, deadCode, is not in this list and is linked below with the default
        // setup only.
        for (const Sources* program : {&unwrittenInput, &unwrittenLayer, &arrays})
            EXPECT_EQ(verdictOn(*program, {.chip = "unified", .level = level, .isPipeline = true}),
                      "")
                << level << program->back().text;
    }
    // Only the default chip and level are asked to find that the branch is dead.
    EXPECT_EQ(verdictOn(deadCode, {.isPipeline = true}), "");
}

TEST(LegacyRoads, AGroupSharesMemory) {
    // Each of the four invocations leaves its part in shared memory, and after the barrier the
    // first adds them up. Without the barrier it could read parts that are not yet written. The
    // group's y is a factor: group 0 sums values[0] to values[3], and a group with y = 1 would add
    // the other four. The largest index is 3 + 4 = 7, the last element.
    const Source reduction = {Stage::Compute, R"(
        layout(local_size_x = 4) in;
        layout(std430) buffer Data { int values[8]; int sum; };
        shared int parts[4];
        void main() {
            uint self = gl_LocalInvocationID.x;
            parts[self] = values[self] + values[self + 4u] * int(gl_WorkGroupID.y);
            barrier();
            if (self == 0u) sum = parts[0] + parts[1] + parts[2] + parts[3];
        })"};
    // For each road with kernels there are eight runs: with and without the suffix for checked
    // bounds on the chip's name, with and without robust access, and with the program fresh or
    // reloaded.
    for (const Road& road : kRoads) {
        if (!road.hasKernels()) continue;
        for (const std::string& chip : {road.chip, road.chip + kChecksBounds})
            for (const uint32_t flags : {0u, ztLINK_ROBUST_ACCESS})
                for (const bool isReloaded : {false, true})
                    EXPECT_EQ(verdictOn({reduction}, {.chip = chip,
                                                      .level = road.level,
                                                      .withFlags = flags,
                                                      .isReloaded = isReloaded}),
                              "")
                        << "case " << chip << " at level " << road.level
                        << (flags ? ", robust" : "") << (isReloaded ? ", reloaded" : "");
    }
}

// A thread of the chip then does the work of several invocations.
TEST(LegacyRoads, AGroupIsCutInEachLink) {
    // The eight vectors are read before the barrier and used after it, so each of the 1024
    // invocations has to keep them across the barrier. This makes the group expensive in registers
    // when it is cut.
    const Source large = {Stage::Compute, R"(
        layout(local_size_x = 1024) in;
        layout(std430) buffer Data { vec4 a, b, c, d, e, f, g, h; vec4 sums[1024]; };
        void main() {
            vec4 i = a, j = b, k = c, l = d, m = e, n = f, o = g, p = h;
            barrier();
            sums[gl_LocalInvocationID.x] = i * j + k * l + m * n + o * p + i * k + j * l;
        })"};
    // The chip is chosen here, before the limit of the language is changed, because that limit is
    // taken from it.
    const TZC_HW_CONFIG chip = useChip("full");
    // The front end checks the declared size of the group against this number. Raising it to what
    // the chip can do lets the 1024 invocations through compilation, so that cutting the group is
    // left to the link.
    ztGetGLSLCaps()->words[ztGLSL_WORK_GROUP_INVOCATIONS] = chip.caps.maxWorkGroupSize;
    // Linked twice, since the cut must be made again in the second link and must not build on what
    // the first one left behind.
    const LegacySetup setup = {.chip = "", .isLinkedTwice = true, .runs = 1};
    // A verdict can be very long, so a failure prints at most its first 3000 characters; an empty
    // verdict stays empty.
    EXPECT_EQ(verdictOn({large}, setup).substr(0, 3000), "");
}

// A table of constants and an array that have no room in registers. The states have their addresses
// and, for robust access, their bounds.
TEST(LegacyRoads, TheLinkersOwnMemoryIsFoundAfterEachLinkAndLoad) {
    // The table has 500 numbers that run through 0, 3, 6 and so on, modulo 101: entry 33 is 99.0
    // and entry 34 is 1.0. Neighbours differ, so an address that is off by one entry gives another
    // result. The array's element n gets v times n.5, with the same effect.
    std::string numbers, writes;
    for (int i = 0; i < 500; ++i) numbers += (i ? "," : "") + std::to_string(i * 3 % 101) + ".0";
    for (int i = 0; i < 150; ++i)
        writes += "a[" + std::to_string(i) + "] = v * " + std::to_string(i) + ".5;";
    // The remainders keep the run-time indices within 0 to 499 and 0 to 149. Because the index is
    // unknown to the compiler, neither the table nor the array can be replaced by single values.
    const std::string functions = "const float table[500] = float[](" + numbers + R"();
        float entry(float at) { return table[int(abs(at)) % 500]; }
        vec4 element(vec4 v) { vec4 a[150]; )" +
                                  writes + "return a[int(abs(v.x)) % 150]; }\n";
    // The body is left open: each program below adds its last statement and the closing brace.
    const std::string vertex = "in vec4 place; out vec4 v; void main() { v = place;";
    const std::string fragment = "in vec4 v; layout(location = 0) out vec4 color; void main() {";
    const std::string group = R"(layout(local_size_x = 1) in;
        buffer Data { vec4 v; vec4 sum; }; void main() {)";
    // The first has the table in both stages, so each stage must find its own address; the second
    // has the array in the fragment stage only; the third uses both in one compute shader.
    const Sources programs[] = {
        {{Stage::Vertex, functions + vertex + "gl_Position = place * entry(place.x); }"},
         {Stage::Fragment, functions + fragment + "color = v * entry(v.y); }"}},
        {{Stage::Vertex, vertex + "gl_Position = place; }"},
         {Stage::Fragment, functions + fragment + "color = element(v); }"}},
        {{Stage::Compute, functions + group + "sum = element(v) * entry(v.z); }"}},
    };
    // A second link or a load can place the memory elsewhere, so the addresses in the states have
    // to be set again each time, also when one follows the other.
    const LegacySetup ways[] = {{},
                                {.isLinkedTwice = true},
                                {.isReloaded = true},
                                {.isLinkedTwice = true, .isReloaded = true},
                                {.isPipeline = true}};
    for (const Sources& program : programs)
        for (const std::string& chip : {std::string("full"), std::string("full") + kChecksBounds})
            for (const uint32_t flags : {0u, ztLINK_ROBUST_ACCESS})
                for (LegacySetup setup : ways) {
                    // The compute program has a single shader, and there is nothing to join it
                    // with.
                    if (setup.isPipeline && program.size() == 1) continue;
                    // The setup is a copy for each round, so the chip and flags set here do not
                    // remain in the list of ways.
                    setup.chip = chip;
                    setup.withFlags = flags;
                    EXPECT_EQ(verdictOn(program, setup).substr(0, 3000), "")
                        << "case " << &program - programs << " on " << chip
                        << (flags ? ", robust" : "") << (setup.isLinkedTwice ? ", again" : "")
                        << (setup.isReloaded ? ", reloaded" : "")
                        << (setup.isPipeline ? ", a pipeline" : "");
                }
}

TEST(LegacyRoads, ComputeShaders) {
    // Two invocations make a group, and each shader lets only the first one write to the buffer;
    // otherwise both would write the same words at once.
    const std::string head = "#version 450\nlayout(local_size_x = 2) in;\n";
    // The first is about atomic operations, signed, unsigned and on shared memory: in group 0, i
    // is 3 and j is 3 * 77 = 231. Of its signed swaps, a[7] is compared with itself and changes,
    // a[8] with one more than itself and does not. The second is about integer arithmetic and
    // control flow: its do loop adds at least 1 each time, so it ends after 20 rounds at most. The
    // third passes structures through a function, where p is a copy and the buffer's own part
    // stays as it was.
    const std::string texts[] = {
        R"(buffer Data { int a[10]; uint b[10]; int was[10]; uint had[10]; };
            shared int s; shared uint t;
            void main() {
                if (gl_LocalInvocationID.x != 0u) return;
                int i = int(gl_WorkGroupID.y) + 3; uint j = uint(i) * 77u;
                was[0] = atomicAdd(a[0], i); was[1] = atomicAnd(a[1], i); was[2] = atomicOr(a[2], i);
                was[3] = atomicXor(a[3], i); was[4] = atomicMin(a[4], -i); was[5] = atomicMax(a[5], i);
                was[6] = atomicExchange(a[6], i); was[7] = atomicCompSwap(a[7], a[7], i);
                was[8] = atomicCompSwap(a[8], a[8] + 1, i);
                had[0] = atomicAdd(b[0], j); had[1] = atomicAnd(b[1], j); had[2] = atomicOr(b[2], j);
                had[3] = atomicXor(b[3], j); had[4] = atomicMin(b[4], j); had[5] = atomicMax(b[5], j);
                had[6] = atomicExchange(b[6], j); had[7] = atomicCompSwap(b[7], b[7], j);
                s = a[9]; t = b[9];
                atomicAnd(s, -8 + i); atomicOr(t, j); atomicMin(s, i); atomicMax(t, 5u);
                a[9] = s; b[9] = t;
            })",
        R"(buffer Data { ivec4 a; uvec4 b; vec4 c; ivec4 d; uvec4 e; vec4 f; };
            void main() {
                ivec4 i = a * int(gl_WorkGroupID.x + 1u); uvec4 j = b + gl_WorkGroupID.y;
                ivec4 k = (i / 7) ^ (i % 5); uvec4 l = (j / 9u) | (j % 11u);
                vec4 g = floor(c * 3.0) + fract(c.wzyx) * 0.5;
                if (any(lessThan(k, ivec4(0))) && !all(equal(l.xy, l.zw))) k = abs(k) - i.yxwz;
                switch (k.x & 3) {
                case 0: l = ~l; break;
                case 1: g = mix(g, c, greaterThan(c, vec4(0))); // falls through
                default: l >>= 3u; k <<= 2;
                }
                int n = 0;
                do { n += (k.y & 7) + int(l.z >> 29) + 1; } while (n > 0 && n < 20);
                k.z = n; l.w = floatBitsToUint(g.x); k.w = i.w >> (k.y & 31);
                if (gl_LocalInvocationID.x == 0u) { d = k; e = l; f = g; }
            })",
        R"(struct Part { mat2x3 m; float w; int n[3]; };
            buffer Data { Part parts[3]; vec4 rest[]; };
            uniform struct { Part part; bool on; vec2 v[2]; } given;
            Part changed(Part p, inout float sum, out vec2 last) {
                sum += p.w; last = p.m[1].xy; p.n[1] -= p.n[0]; p.m[0] *= 2.0; return p;
            }
            void main() {
                if (gl_LocalInvocationID.x == 1u) return;
                float sum = 0.5; vec2 last;
                Part all[2];
                for (int i = 0; i < 2; ++i) { all[i] = changed(parts[i], sum, last); last *= 2.0; }
                if (given.on) all[1] = given.part;
                parts[2] = all[int(gl_WorkGroupID.x) & 1];
                rest[1] = vec4(last, sum, given.v[1].y) * float(rest.length());
            })",
    };
    for (const Road& road : kRoads) {
        if (!road.hasKernels()) continue;
        for (const std::string& text : texts) {
            const std::string found = verdictOn({{Stage::Compute, head + text}},
                                                {.chip = road.chip, .level = road.level});
            // Below the full linker, a refusal with this status is accepted in place of a result.
            // The full linker has no such excuse, and any other text is a failure on every road.
            const bool isTooLong =
                road.level != ztNURCG_FULL_LINKER && found.starts_with("status -1016");
            EXPECT_TRUE(found.empty() || isTooLong)
                << "case " << &text - texts << ", " << road.name() << found;
        }
    }
}

// Beside all that the chip has room for, in any order, and also what nobody reads.
TEST(LegacyRoads, FeedbackTakesWhatTheApplicationNames) {
    using Floats = std::vector<float>;
    // In the interleaved mode the values follow each other in the order of the names, not of the
    // declarations: pair[1] before pair[0] gives 32, 31. The name gl_NextBuffer takes no space and
    // sends what follows to the next buffer. In the separate mode each name has a buffer of its
    // own. A member is named by its block, Data.y, not by the instance data.
    const struct {
        std::vector<const char*> names;
        uint32_t mode;
        std::vector<Floats> buffers;
    } cases[] = {
        {{"m", "unread", "a"}, ztFEEDBACK_INTERLEAVED, {{4, 5, 6, 7, 9, 1}}},
        {{"rows[1]", "pair[1]", "pair[0]"}, ztFEEDBACK_INTERLEAVED, {{21, 22, 23, 32, 31}}},
        {{"a", "gl_NextBuffer", "rows", "b"},
         ztFEEDBACK_INTERLEAVED,
         {{1}, {11, 12, 13, 21, 22, 23, 2, 3}}},
        {{"b", "Data.y", "a"}, ztFEEDBACK_SEPARATE, {{2, 3}, {8}, {1}}},
    };
    // The vertex shader writes constants to all that the cases capture; only values that no case
    // names depend on place. So the expected numbers hold whatever the attribute contains. The
    // fragment shader reads every output but unread, which must be captured all the same.
    const Sources sources = {{Stage::Vertex, R"(#version 450
        in vec4 place; out float a; out vec2 b; out mat2 m; out vec3 rows[2]; out float unread, pair[2];
        out Data { vec2 x; float y; } data; out vec4 others[11];
        void main() {
            gl_Position = place; a = 1.0; b = vec2(2.0, 3.0); m = mat2(4.0, 5.0, 6.0, 7.0);
            data.x = place.xy; data.y = 8.0; unread = 9.0;
            for (int i = 0; i < 2; i++) rows[i] = vec3(11.0, 12.0, 13.0) + 10.0 * float(i);
            for (int i = 0; i < 2; i++) pair[i] = 31.0 + float(i);
            for (int i = 0; i < 11; i++) others[i] = place * float(i);
        })"},
                             {Stage::Fragment, R"(#version 450
        in float a; in vec2 b; in mat2 m; in vec3 rows[2]; in Data { vec2 x; float y; } data;
        in vec4 others[11]; in float pair[2]; out vec4 color;
        void main() {
            color = vec4(a, b, data.y) + data.x.xyxy + m[1].xyxy + rows[1].xyzx + rows[0].xyzx + pair[0] * pair[1];
            for (int i = 0; i < 11; i++) color += others[i];
        })"}};
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER})
        for (const auto& [names, mode, buffers] : cases) {
            SCOPED_TRACE(level);
            useChip("full");
            const uint32_t flags = useLevel(level);
            LegacyProgram program;
            legacy::installCompilers();
            // A copy for each round, because the next level needs the unchanged texts again.
            Sources fitting = sources;
            // Shortens others and the loops over it to one element below the full linker. The
            // pattern also meets the 11 in 11.0 and makes it 1.0, which does no harm as these
            // levels never compare captured values.
            if (level != ztNURCG_FULL_LINKER)
                for (Source& source : fitting) source.text = replaced(source.text, "\\b11\\b", "1");
            for (legacy::ShaderPtr& shader : legacy::compile(fitting))
                program.add(LegacyShaderPtr(shader.release()));
            // The names belong to the vertex shader and have to be set before the link, which
            // decides what happens to the outputs. Afterwards unread could already be gone.
            ASSERT_EQ(ztSHADER_SetTransformFeedbackVarying(program.shaders[0].get(), names.size(),
                                                           names.data(), mode),
                      ztSTATUS_OK);
            ASSERT_EQ(program.link(flags), ztSTATUS_OK) << names[0];
            // Below the full linker the check is made on the shader's tables; nothing is drawn.
            if (level != ztNURCG_FULL_LINKER) {
                // There the driver writes the buffers, from the temps of the outputs.
                const ztSHADER* vertex = program.shaders[0].get();
                const std::span outputs(vertex->outputs, vertex->outputCount);
                // The link must have kept each named output in the shader's own list and given it
                // a temp, since the value would otherwise be lost before it is written to a
                // buffer.
                for (const ztFEEDBACK_VARYING& varying :
                     std::span(vertex->feedbackVaryings, vertex->feedbackVaryingCount)) {
                    // An entry without an output has nothing to look up.
                    if (!varying.output) continue;
                    // Compares pointers, so the entry must point into this very list and not to an
                    // output that was dropped. It stops the test before the temp of a wrong output
                    // is read.
                    ASSERT_TRUE(std::ranges::count(outputs, varying.output)) << varying.name;
                    EXPECT_NE(varying.output->tempIndex, ztNO_TEMP) << varying.name;
                }
                continue;
            }
            LegacyDriver driver(program, {});
            Draw draw;
            // With one vertex each buffer holds exactly one record, which is what the cases list.
            draw.vertices.resize(1);
            // No values are given for the attribute, as nothing captured depends on it.
            driver.placeAttributes(draw.vertices[0], {});
            const Drawn drawn = driver.hardware.draw(draw);
            // Goes by the expected buffers, so the second one of the case with gl_NextBuffer and
            // all three of the separate case are compared.
            for (size_t i = 0; i < buffers.size(); ++i) {
                Floats captured;
                // The hardware hands back plain words; their bits are taken as floats without a
                // conversion, so the comparison is exact.
                for (const uint32_t word : drawn.feedback[i])
                    captured.push_back(std::bit_cast<float>(word));
                EXPECT_EQ(captured, buffers[i]) << names[0] << ", buffer " << i;
            }
        }
}

}  // namespace
