/*
 * Runs random shaders at each level and stage through the text reader, the checker and the
 * evaluator, over a table of option sets. Two further tests ask whether a seed repeats its text,
 * and whether deliberate damage to a shader shows up as changed behaviour. The last one tests
 * keepsBehaviour as much as the generator, so its shaders have to be such that nearly every
 * instruction matters.
 */
#include "bed/nur/random/shader.h"

#include <gmock/gmock.h>

#include "bed/nur/behaviour.h"
#include "bed/nur/checker.h"
#include "bed/seeds.h"
#include "nur/views.h"
#include "tzc/nur/api.h"

namespace {

const struct {
    const char* name;
    RandomShaderOptions options;
} kRows[] = {
    {"high", {}},
    {"high with phis", {.phis = true}},
    {"middle", {.level = 4}},
    {"low", {.level = 5, .kills = true}},
    {"large", {.instCount = 600, .instsPerBranch = 40, .level = 5}},
    {"vertex", {.level = 4, .stage = NUR_SHADER_VERTEX}},
    {"compute", {.stage = NUR_SHADER_COMPUTE}},
    {"resources", {.textures = true, .images = true, .math = true}},
    {"kernel",
     {.level = 4,
      .stage = NUR_SHADER_COMPUTE,
      .isKernel = true,
      .narrow = true,
      .packed = true,
      .longs = true}},
    {"tiny", {.instCount = 10}},
};

TEST(RandomShader, IsValidAndRuns) {
    for (const auto& [name, options] : kRows) {
        for (uint32_t seed : seeds(15)) {
            SCOPED_TRACE(std::string(name) + ", seed " + std::to_string(seed));
            // The shader takes the way through its text, so that a failure can print exactly what
            // was read.
            const std::string text = randomShaderText(seed, options);
            std::string error;
            const ShaderPtr shader = readShader(text, &error);
            ASSERT_EQ(error, "") << text;
            ASSERT_THAT(checkShader(shader.get()), testing::IsEmpty()) << text;
            EvalInput input;
            input.seed = seed;
            ASSERT_EQ(evaluate(shader.get(), input).error, "") << text;
        }
    }
}

TEST(RandomShader, IsTheSameForTheSameSeed) {
    EXPECT_EQ(randomShaderText(7), randomShaderText(7));
    EXPECT_NE(randomShaderText(7), randomShaderText(8));
}

// The instrument is only as good as what it finds: an instruction that is dropped, a source that
// reads another channel.
TEST(RandomShader, ShowsWhatAPassBreaks) {
    uint32_t lost = 0, found = 0;
    for (uint32_t seed = 0; seed < 120; ++seed) {
        const ShaderPtr shader =
            makeRandomShader(seed, {.level = 4, .branches = false, .loops = false});
        std::vector<NUR_Inst*> insts;
        for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) {
            if (inst->dest && inst->srcCount) insts.push_back(inst);
        }
        // Spreads the damage over the shader: seed 5 with 40 candidates takes number 155 % 40 =
        // 35.
        NUR_Inst* inst = insts[seed * 31 % insts.size()];
        const std::string text = keepsBehaviour(shader.get(), [&] {
            // Odd seeds delete, even ones change a swizzle; an immediate has no channel to mix up,
            // so it is deleted as well.
            if (seed % 2 || inst->src[0]->kind == NUR_OPND_IMMEDIATE) {
                EXPECT_EQ(NUR_Function_DeleteInstruction(shader->mainFunction, inst), TZC_OK);
            } else {
                inst->src[0]->swizzle ^= 0x55;
            }
        });
        (text.empty() ? lost : found) += 1;
    }
    // Of 120 seeds at least 97 must be found, as 96 against 24 is not enough.
    EXPECT_GT(found, 4 * lost) << found << " of " << found + lost;
}

}  // namespace
