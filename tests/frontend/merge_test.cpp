// Stages whose functions lie in several objects compute what they do in one.
#include "bed/seeds.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"
#include "frontend/random_objects.h"
#include "frontend/random_textures.h"

using frontend::Source;
using frontend::Stage;

namespace {

// glslang can join them too: that is the one piece.
std::string difference(std::vector<Source> objects, const ChipAndLevel& road) {
    // The version line has to come before any other text, including the extension and layout lines
    // that some tests put first. The objects are taken by value, so the caller's sources stay
    // without it and can be used again for the next road.
    for (Source& object : objects) object.text.insert(0, "#version 450\n");
    const EvalInput input = {.seed = 7};
    // Chip and level are chosen before anything is compiled, and the flags that the level yields
    // are kept for the link below.
    useChip(road.chip);
    const uint32_t flags = useLevel(road.level);
    // The same objects go two ways: whole gets the modules that glslang has already joined, while
    // program gets them one by one and leaves the joining to its own linker.
    LegacyProgram whole, program;
    for (const frontend::GlslModule& module : frontend::compileGlslModules(objects))
        whole.add(LegacyShaderPtr(frontend::legacy::translate(module).release()));
    addGlsl(program, objects);
    // A status other than zero is returned as text beginning with "status ", which expectSame
    // matches by its prefix, so the wording here and there must change together.
    if (const ztSTATUS status = program.link(flags))
        return "status " + std::to_string(status) + program.listing();
    // This calls the overload that takes two programs, not the function itself. An empty result
    // means that both did the same.
    return difference(whole, program, {.chip = "", .level = road.level, .input = input});
}

// Runs the objects on each road and wants an empty difference. Handwritten shaders must pass on
// all the roads given, while isRandom lets a generated one miss a road for the few reasons named
// below.
void expectSame(const std::vector<Source>& objects,
                std::span<const ChipAndLevel> roads = kChipsAndLevels, bool isRandom = false) {
    frontend::legacy::installCompilers();
    for (const ChipAndLevel& road : roads) {
        const std::string found = difference(objects, road);
        const bool isTooLong = found.starts_with("status -1016");
        // The legacy generator does not spill.
        const bool lacksRegisters =
            found.starts_with("status -16*") && road.level != ztNURCG_FULL_LINKER;
        // Each road may order the operands of max in its own way, which then keeps a NaN or not.
        const bool hasNan = found.find("nan became") != found.npos;
        // Skips this road only, so the same shader still has to match on the others.
        if (isRandom && (isTooLong || lacksRegisters || hasNan)) continue;
        // A fatal assertion leaves only this function, not the test that called it. Loops over
        // seeds therefore ask HasFailure afterwards.
        ASSERT_EQ(found, "") << road.chip << " at level " << road.level;
    }
}

// The vertex stage that several tests put before their own. Its block is matched by the name Data,
// so the readers may call their instance data or given. An integer that goes to the fragment stage
// must be flat, and which is only ever 0 or 1.
const Source kVertex = {Stage::Vertex, R"(
    in vec4 place;
    out Data { vec4 tint; flat int which; } data;
    out vec2 at;
    void main() {
        gl_Position = place;
        data.tint = place.wzyx;
        data.which = int(place.x) & 1;
        at = place.xy;
    })"};

TEST(Objects, DoAtRandomWhatTheyDoInOnePiece) {
    std::vector<uint32_t> all = seeds(12);
    // A loop reads the vertex id that the linker has counted anew.
    if (areSeedsUsual()) all.insert(all.end(), {30041, 400057});
    for (const uint32_t seed : all) {
        // The second argument is true for seeds divisible by three. Both seeds added above get
        // false, as 30041 leaves 2 and 400057 leaves 1.
        const ObjectWriter writer(seed, seed % 3 == 0);
        std::string text;
        for (const Source& object : writer.objects)
            text += "//// " + std::to_string(int(object.stage)) + "\n" + object.text;
        // The trace prints the seed and the text of each object under its stage number, so a
        // failure can be repeated from the log alone.
        SCOPED_TRACE(testing::Message() << "seed " << seed << "\n" << text);
        expectSame(writer.objects, kChipsAndLevels, true);
        ASSERT_FALSE(HasFailure());
    }
}

TEST(Objects, ShareVaryingsAndOutputs) {
    // Both fragment objects write color, so it must be one variable: main sets it to the tint,
    // paint adds at to y and z, then main adds to x. A copy per object would lose one of these
    // steps. The second output, the depth and the input at occur only in the second object.
    expectSame({kVertex,
                {Stage::Fragment, R"(
        in Data { vec4 tint; flat int which; } data;
        layout(location = 0) out vec4 color;
        void paint(vec4 more);
        void main() {
            color = data.tint;
            paint(vec4(2));
            color.x += float(data.which);
        })"},
                {Stage::Fragment, R"(
        in vec2 at;
        in Data { vec4 tint; flat int which; } given;
        layout(location = 1) out vec4 other;
        layout(location = 0) out vec4 color;
        void paint(vec4 more) {
            other = more * given.tint.x + float(given.which);
            gl_FragDepth = 0.25;
            color.yz += at;
        })"}});
    // Each vertex object has an input of its own and fills one element of tints, so the two
    // declarations must become one array. The position goes through an inout parameter and has to
    // come back changed.
    expectSame({{Stage::Vertex, R"(
        in vec4 place;
        out vec4 tints[2];
        void move(inout vec4 p);
        void main() {
            gl_Position = place;
            move(gl_Position);
            tints[1] = place;
        })"},
                {Stage::Vertex, R"(
        in vec4 side;
        out vec4 tints[2];
        void move(inout vec4 p) {
            p += side + float(gl_VertexIndex);
            tints[0] = p;
        })"},
                {Stage::Fragment, R"(
        in vec4 tints[2];
        out vec4 color;
        void main() { color = tints[0] + tints[1]; })"}});
}

TEST(Objects, ShareUniformsBlocksAndSamplers) {
    // The two forms of shade lie in different objects and differ only in their parameter type, so
    // a call must be resolved by type and not by name alone. The shared uniforms are declared in
    // another order in each object, and Scene has two instance names.
    expectSame({kVertex,
                {Stage::Fragment, R"(
        in vec2 at;
        struct Light { vec4 color; float power; };
        uniform sampler2D first;
        uniform Light lights[2];
        uniform Scene { vec4 fog; mat3 turn; } scene;
        uniform sampler2D maps[2];
        out vec4 color;
        vec4 shade(vec2 p);
        vec4 shade(vec4 p);
        void main() {
            color = texture(first, at) + texture(maps[1], at) * lights[1].power;
            color += shade(at) + shade(color) + scene.fog;
        })"},
                {Stage::Fragment, R"(
        uniform float own;
        uniform Scene { vec4 fog; mat3 turn; } world;
        uniform Far { vec4 horizon; };
        uniform sampler2D maps[2];
        uniform sampler2D last;
        struct Light { vec4 color; float power; };
        uniform Light lights[2];
        vec4 shade(vec2 p) {
            vec4 sum = texture(last, p) * own;
            for (int i = 0; i < 2; i++) sum += texture(maps[i], p) * lights[i].color;
            return sum + horizon;
        })"},
                {Stage::Fragment, R"(
        uniform Scene { vec4 fog; mat3 turn; } scene;
        vec4 shade(vec4 p) { return vec4(scene.turn * p.xyz, sinh(p.w)); })"}});
}

// What a work group leaves in the block Data.
void expectSameData(const std::string& whole, const std::vector<std::string>& objects,
                    const ChipAndLevel& road) {
    // Sixteen floats fill the four vectors of Data. Only the first two are not zero, so a shader
    // that reads data[3].x as an offset gets 0.
    const EvalInput input = {
        .memory = {{"Data", evalFloats({0.25f, 0.5f, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0})}}};
    std::vector<float> expected;
    const auto note = [&](const EvalValues& memory) {
        for (const EvalWord& word : memory.at("Data")) expected.push_back(word.asFloat());
    };
    // The first run fills expected and the second compares with it, so their order matters. As
    // note appends, a single road keeps expected at the words of one run.
    computeOnEachRoad(whole, input, note, {&road, 1});
    computeOnEachRoad(objects, input,
                      [&](const EvalValues& memory) { expectFloats(memory.at("Data"), expected); },
                      {&road, 1});
}

TEST(Objects, PassTexturesAndImagesToEachOther) {
    // The library is compiled anew for each chip.
    for (const ChipAndLevel& road : kChipsAndLevels) {
        for (const uint32_t seed : seeds(6)) {
            TextureWriter writer(seed);
            const std::string whole = writer.object(writer.functions);
            std::mt19937 random(seed);
            // An even seed makes two objects and an odd one three.
            std::vector<std::vector<std::string>> members(2 + seed % 2);
            // Functions keep their order within an object. An object may get none and is still
            // written and linked with the others. The generator starts from the seed, so the same
            // seed gives the same split.
            for (const std::string& function : writer.functions)
                members[random() % members.size()].push_back(function);
            std::vector<std::string> objects;
            for (const auto& functions : members) objects.push_back(writer.object(functions));
            SCOPED_TRACE(testing::Message() << "seed " << seed << testing::PrintToString(objects));
            expectSameData(whole, objects, road);
            ASSERT_FALSE(HasFailure());
        }
    }
}

// The linker gives their functions more than the number of a texture.
TEST(Objects, AskTheElementsOfAnArrayByARunTimeIndex) {
    // Both prototypes stand in the head, so each object can call what another defines, and in the
    // single piece main can come before the functions it calls.
    const std::string head = R"(
        #extension GL_EXT_shader_image_load_formatted : require
        buffer Data { vec4 data[4]; };
        vec4 ask(sampler2D s[3], image2D m[2], int i);
        vec4 pass(image2D m[2], sampler2D s[3], int i);
    )";
    // The offset data[3].x is 0 in the input but known only at run time, so the index cannot be
    // folded. It takes the values 0 and 1, and the results land in data[1] and data[2].
    const std::string main = R"(
        uniform sampler2D maps[3];
        uniform image2D images[2];
        void main() {
            for (int i = 0; i < 2; i++) data[1 + i] = pass(images, maps, i + int(data[3].x));
        })";
    // The arrays come in as images then textures and go on in the opposite order, so mixing up the
    // parameters would show.
    const std::string pass = R"(
        vec4 pass(image2D m[2], sampler2D s[3], int i) { return ask(s, m, i); })";
    // With i at most 1, s[i + 1] reaches the last of three textures and m[i] the last of two
    // images.
    const std::string ask = R"(
        vec4 ask(sampler2D s[3], image2D m[2], int i) {
            return vec4(textureSize(s[i + 1], 0), imageSize(m[i])) + textureGather(s[i], vec2(0.3));
        })";
    for (const ChipAndLevel& road : kChipsAndLevels)
        expectSameData(head + main + pass + ask, {head + main, head + pass, head + ask}, road);
}

TEST(Objects, ShareGlobalVariablesAndTheirFirstValues) {
    // The first value of sum is set in the second object by calling twice from the first, and must
    // be ready before main runs. The three steps add 1 + 4 + 9 times twice pair.a, so 28 times
    // pair.a. The second object declares count without a value, yet it must start at 3 and reach
    // 6. The own in main is a local, apart from the global own that step raises.
    expectSame({{Stage::Compute, R"(
        buffer Data { vec4 data[8]; };
        uniform int which;
        struct Pair { vec4 a; float b[2]; };
        Pair pair;
        vec4 sum;
        float count = 3;
        void step(int i);
        vec4 twice(vec4 v) { return v + v; }
        void main() {
            vec4 own = vec4(1);
            pair.a = data[0];
            pair.b[which & 1] = 5;
            pair.b[~which & 1] = 6;
            for (int i = 0; i < 3; i++) step(i);
            data[1] = sum + own;
            data[2] = pair.a + pair.b[0] * count;
        })"},
                {Stage::Compute, R"(
        buffer Out { int total; int words[]; } result;
        buffer Data { vec4 data[8]; };
        const float table[3] = float[](1, 4, 9);
        vec4 twice(vec4 v);
        float half_(float x) { return x / 2; }
        vec4 own = data[3].x > 2 ? data[4] : vec4(sinh(data[3].y));
        vec4 sum = twice(vec4(half_(data[3].z), half_(7), 1, data[3].w));
        float count;
        struct Pair { vec4 a; float b[2]; };
        Pair pair;
        void step(int i) {
            sum += table[i] * twice(pair.a);
            own += 1;
            pair.b[i & 1] += own.y;
            count++;
            result.total += i;
        })"}});
}

TEST(Objects, ReadAndWriteTheVerticesOfAPrimitive) {
    constexpr ChipAndLevel kRoads[] = {{"full", ztNURCG_FULL_LINKER}};
    // The spaces at both ends keep the block apart from the words in, out and given that are
    // joined to it.
    const std::string data = " Data { vec4 tint; flat int which; } ";
    const std::string geometry =
        "layout(triangles) in; layout(line_strip, max_vertices = 3) out; in" + data +
        "given[]; out" + data + "passed; out vec2 at;";
    const Source fragment = {Stage::Fragment, "in" + data + R"(data;
        in vec2 at;
        out vec4 color;
        void main() { color = data.tint + at.xyxy * data.which; })"};
    // Outputs are undefined after EmitVertex, so main sets which anew for each vertex and emit
    // writes the rest. The first vertex takes the position of corner 2 but the tint of corner 0.
    expectSame({kVertex,
                {Stage::Geometry, geometry + R"(
        void emit(int i);
        void main() { for (int i = 0; i < 3; i++) { passed.which = i; emit(i); } })"},
                {Stage::Geometry, geometry + R"(
        void emit(int i) {
            gl_Position = gl_in[2 - i].gl_Position;
            passed.tint = given[i].tint;
            at = vec2(given[0].which, i);
            EmitVertex();
        })"},
                fragment},
               kRoads);

    const std::string control = "layout(vertices = 3) out; in" + data + "given[]; out" + data +
                                "passed[]; patch out vec2 middle;";
    const std::string evaluation = "layout(triangles) in; in" + data +
                                   "given[]; patch in vec2 middle; out" + data +
                                   "passed; out vec2 at;";
    // The barrier lets finish read gl_out[1] and passed[2], which other invocations write. Only
    // invocation 0 sets the patch outputs. The evaluation stage then reads outer level 1, which is
    // 2, as the starting w of its position.
    expectSame({kVertex,
                {Stage::TessControl, control + R"(
        void finish();
        void main() {
            passed[gl_InvocationID].tint = given[2 - gl_InvocationID].tint;
            passed[gl_InvocationID].which = given[gl_InvocationID].which;
            gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
            barrier();
            if (gl_InvocationID == 0) finish();
        })"},
                {Stage::TessControl, control + R"(
        void finish() {
            middle = gl_out[1].gl_Position.xy + passed[2].tint.zw;
            gl_TessLevelOuter = float[](1, 2, 3, 4);
            gl_TessLevelInner = float[](5, 6);
        })"},
                {Stage::TessEvaluation, evaluation + R"(
        void place();
        void main() { place(); passed.which = given[1].which; at = middle; })"},
                {Stage::TessEvaluation, evaluation + R"(
        void place() {
            gl_Position = vec4(middle, 0, gl_TessLevelOuter[1]);
            for (int i = 0; i < 3; i++) gl_Position += gl_TessCoord[i] * gl_in[i].gl_Position;
            passed.tint = given[2].tint;
        })"},
                fragment},
               kRoads);
}

TEST(Objects, ShareTheMemoryOfTheirGroup) {
    const std::string head = R"(
        layout(local_size_x = 4) in;
        buffer Data { int data[16]; };
    )";
    // With the first form of turned, data[4 + i] becomes 10 * data[i ^ 2] + data[i ^ 1], so for i
    // = 0 it is 10 * data[2] + data[1]. The writes go to elements 4 to 7 and leave the inputs
    // alone.
    const std::string main = R"(
        int turned(int i);
        void main() {
            const int i = int(gl_LocalInvocationID.x);
            mine[i] = data[i];
            barrier();
            data[4 + i] = turned(i) + mine[i ^ 1];
        })";
    // Each invocation writes the element of its partner, so the barrier must come before it reads
    // its own.
    const std::string turned = R"(
        int turned(int i) {
            theirs[i ^ 2] = data[i] * 10;
            barrier();
            return theirs[i];
        })";
    const std::string one = "shared int mine[4];\n", other = "shared int theirs[4];\n";
    // Each pair gives the shared variables declared beside main and those beside turned: separate
    // ones, the same ones, and one side having more than the other.
    const std::pair<std::string, std::string> layouts[] = {
        {one, other}, {one + other, one + other}, {one, one + other}, {one + other, one}};
    for (const auto& [ours, others] : layouts) {
        // Only the last pair lacks theirs in the second object. There turned reads mine instead,
        // which is already filled because main passes its barrier before the call.
        const std::string use = others.find(other) == others.npos ? one : "";
        const std::string text = use.empty() ? turned : std::string(R"(
        int turned(int i) { return mine[i ^ 3]; })");
        expectSame({{Stage::Compute, head + ours + main}, {Stage::Compute, head + others + text}});
    }
    // One of them lies elsewhere in each object.
    const std::string before = "shared struct { int a; ivec2 b[3]; } before[2];\n";
    // Here before stands ahead of mine in the second object only, yet both must mean the same
    // mine. Each invocation writes its own element, such as before[1].b[0] for i = 1, and after
    // the barrier reads the one of its neighbour. For i = 0 that is 3 * mine[2].
    expectSame(
        {{Stage::Compute, head + one + main}, {Stage::Compute, head + before + one + other + R"(
        int turned(int i) {
            before[i & 1].b[i >> 1].y = 3 * mine[i ^ 3];
            theirs[i ^ 2] = data[i] * 10;
            barrier();
            return theirs[i] + before[~i & 1].b[i >> 1].y;
        })"}});
}

TEST(Objects, DeclareTheSizeOfAWorkGroupForEachOther) {
    // The second object holds nothing but the size, 4 by 2, which gives the eight invocations that
    // fill data. In the first group, index 5 is x = 1, y = 1 and stores 2.
    expectSame({{Stage::Compute, R"(
        buffer Data { uint data[8]; };
        void main() { data[gl_LocalInvocationIndex] = gl_GlobalInvocationID.x + 1u; })"},
                {Stage::Compute, "layout(local_size_x = 4, local_size_y = 2) in;"}});
}

}  // namespace
