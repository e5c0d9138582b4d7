// What a debugger is told of a shader from its source: the lines of its machine code, and where its
// variables are meanwhile.
#include <map>
#include <set>

#include "bed/option_word.h"
#include "frontend/glsl_run.h"

namespace {

constexpr char kText[] = R"(layout(location = 0) in vec4 pos;
layout(location = 0) out vec4 color;
float halved(float x) {
    float h = x * 0.5;
    return h * h;
}
void main() {
    vec4 a = pos * 2.0;
    float sums[3];
    for (int i = 0; i < 3; ++i)
        sums[i] = a[i] + halved(a.w);
    vec4 b = a.wzyx + sums[1];
    if (b.x > 1.0)
        b *= sums[2];
    color = b;
})";

TEST(Debugger, FindsLinesAndVariables) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Fragment, kText);
    const CompiledStage stage(shader.nur.get(), {.chip = useChip("full")});
    ASSERT_EQ(stage.complaint, "");
    EXPECT_EQ(stage.difference(shader.nur.get()), "");

    std::set<uint32_t> lines;
    std::map<std::string, std::set<uint32_t>> linesWith;
    for (uint32_t pc = 0; pc < stage.sep.instCount; ++pc) {
        uint32_t line = 0;
        ASSERT_TRUE(tzcDIGetSrcLineByPC(shader.debugInfo.get(), pc, &line));
        lines.insert(line);
        for (const char* name : {"a", "b", "h", "sums"}) {
            TZC_DI_VARIABLE_LOCATION place = {.regFirst = TZC_DI_NONE};
            uint32_t count = 0;
            ASSERT_TRUE(
                tzcDIGetVaribleLocByNameAndPC(shader.debugInfo.get(), pc, name, &place, &count));
            if (place.regFirst != TZC_DI_NONE) linesWith[name].insert(line);
        }
    }
    using testing::ElementsAre;
    EXPECT_THAT(lines, ElementsAre(5, 6, 8, 9, 11, 12, 13, 14, 15, 16));
    EXPECT_THAT(linesWith["a"], ElementsAre(9, 11, 12, 13));
    EXPECT_THAT(linesWith["b"], ElementsAre(13, 14, 15, 16));
    EXPECT_THAT(linesWith["h"], ElementsAre(5, 6));
    EXPECT_THAT(linesWith["sums"], ElementsAre(11, 12, 13, 14, 15));
}

}  // namespace
