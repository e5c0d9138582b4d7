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

}  // namespace
