// Random shaders compute the same in every order that the scheduler finds, before registers are
// allocated and after.
#include <gtest/gtest.h>

#include "bed/nur/behaviour.h"
#include "bed/nur/passes.h"
#include "bed/nur/random/shader.h"
#include "bed/seeds.h"
#include "codegen/passes.h"

namespace {

TEST(RandomSchedules, KeepWhatShadersCompute) {
    // The seed picks one of these by its remainder, so a run of consecutive seeds goes through
    // them in turn.
    constexpr const char* kWays[] = {
        "algorithm:1",
        "algorithm:1:re_issue:on",
        "algorithm:1:memld_cycles:90",
        "algorithm:0",
        "algorithm:0:fw_heuristics:0x3fff",
        "algorithm:0:is_forward:off:bw_heuristics:3:bi:9:ai:3",
    };
    uint32_t changed = 0;
    for (const uint32_t seed : seeds(36)) {
        // With 1000 instructions to a branch and only 150 in the shader, every fifth seed should
        // give long blocks with much to reorder.
        const ShaderPtr shader = makeRandomShader(seed, {.instCount = 150,
                                                         .instsPerBranch = seed % 5 ? 30u : 1000u,
                                                         .level = 6,
                                                         .kills = true});
        const Behaviour before = behaviourOf(shader.get());
        Compiler compiler(shader.get(), useChip(), 0,
                          std::string("-IS:lli_only:off:") + kWays[seed % std::size(kWays)]);
        // Every fourth seed sets the register option to 20 instead of leaving it at 0.
        compiler.options.ra.regs = seed % 4 ? 0 : 20;
        ASSERT_EQ(compiler.run(TZC_PASS(TZC_IS), 0), "") << seed;
        ASSERT_EQ(difference(before, shader.get()), "") << seed;
        // Counted before registers are allocated, since the text would differ afterwards anyway.
        changed += dumpShader(shader.get()) != before.text;
        ASSERT_EQ(compiler.run(TZC_PASS(TZC_RA)), "") << seed;
        // The second scheduling, numbered 1, must respect the registers that values now share.
        ASSERT_EQ(compiler.run(TZC_PASS(TZC_IS), 1), "") << seed;
        ASSERT_EQ(difference(before, shader.get()), "") << seed << ", with registers";
    }
    // Without this the test would also pass if the scheduler never moved anything.
    EXPECT_GT(changed, 0u);
}

}  // namespace
