// Resources in every way in which Vulkan lets the stages of a program declare them.
#include "bed/program/linked.h"
#include "frontend/glsl_run.h"

using frontend::Source;
using frontend::Stage;

namespace {

void expectLinked(std::vector<Source> sources) {
    for (Source& source : sources) source.text.insert(0, "#version 450\n");
    for (const char* chip : {"reference", "small", "unified", "full"}) {
        SCOPED_TRACE(chip);
        const CompileSetup setup = {.chip = useChip(chip)};
        const frontend::Program program(frontend::compileGlsl(sources));
        std::vector<NUR_Shader*> shaders;
        for (const frontend::Shader& shader : program.shaders())
            shaders.push_back(shader.nur.get());
        EXPECT_EQ(linksRight(shaders, setup), "");
    }
}

// The vertex stage hands on `at`, and the fragment stage writes `color`.
void expectPair(const std::string& ofVertex, const std::string& position,
                const std::string& ofFragment, const std::string& color) {
    SCOPED_TRACE(ofVertex + ofFragment);
    expectLinked({{Stage::Vertex,
                   "layout(location = 0) in vec4 place;"
                   "layout(location = 0) out vec4 at;" +
                       ofVertex + "void main() { at = place; gl_Position = " + position + "; }"},
                  {Stage::Fragment,
                   "layout(location = 0) in vec4 at;"
                   "layout(location = 0) out vec4 color;" +
                       ofFragment + "void main() { color = " + color + "; }"}});
}

TEST(Resources, EachStageReadsAPartOfThePushConstants) {
    const std::string pushed = "layout(push_constant) uniform ";
    expectPair(pushed + "P { mat4 view; } p;", "p.view * place",
               pushed + "Q { layout(offset = 64) vec4 tint; float more[3]; } q;",
               "q.tint * q.more[int(at.x) & 1]");
    expectPair(pushed + "P { layout(offset = 32) vec4 a[2]; } p;", "p.a[int(place.x) & 1]",
               pushed + "P { layout(offset = 48) vec4 a; } p;", "p.a + at");
}

TEST(Resources, EachStageReadsAPartOfAnArray) {
    const std::string binding = "layout(set = 1, binding = 3) uniform ";
    expectPair(binding + "sampler2D maps[2];", "textureLod(maps[1], place.xy, 0.0)",
               binding + "sampler2D maps[4];", "texture(maps[3], at.xy)");
    expectPair(binding + "B { vec4 a; } b;", "b.a + place", binding + "C { vec2 x, y; } c[3];",
               "c[2].y.xyxy + c[0].x.xyxy");
}

// Each variable reads the binding in its own way, and sees what the others write.
TEST(Resources, SeveralVariablesShareABinding) {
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
        expectLinked({{Stage::Compute,
                       "#define i gl_LocalInvocationID.x\n"
                       "layout(local_size_x = 3) in;" +
                           text}});
    }
}

}  // namespace
