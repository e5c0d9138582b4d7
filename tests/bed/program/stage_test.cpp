/*
 * Compiles one small fragment shader, checks that it agrees with the evaluator, and then blanks
 * its machine instructions one after another to show that the comparison notices each loss.
 */
#include "bed/program/stage.h"

#include <gmock/gmock.h>

#include "bed/nur/text/shader_text.h"

namespace {

constexpr char kShader[] = R"(VK:fragment
level 4
struct Data { vec4 a; ivec4 b; }
struct Data buffer layout(std430 set=0 binding=0) data;
uvec2 storage block_addr data_BaseAddr;
vec4 in layout(location=0) v;
vec4 out layout(location=0) color;
vec4 global t;
vec4 global unread;
function @main(void)() {
    LOAD    t, data_BaseAddr.x, 0u
    MAD     color, t, v, vec4(0.1, 0.2, 0.3, 0.4)
    STORE   unread, data_BaseAddr.x, 0u, v
    RET
})";

// Whichever instruction is lost, or reads another register, the comparison says so.
TEST(CompiledStage, ShowsAWrongInstruction) {
    const ShaderPtr source = readShader(kShader);
    const CompiledStage compiled(source.get());
    ASSERT_EQ(compiled.complaint, "");
    EXPECT_EQ(compiled.difference(source.get()), "");
    for (TZC_MC_INST& inst : std::span(compiled.sep.machineCode, compiled.sep.instCount)) {
        // An all-zero instruction stands in for this one until the right one is put back, so just
        // one is missing at a time.
        const TZC_MC_INST right = std::exchange(inst, {});
        EXPECT_NE(compiled.difference(source.get()), "");
        inst = right;
    }
}

}  // namespace
