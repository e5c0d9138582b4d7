// Random shaders compute the same with registers as without, however few there are.
#include <gtest/gtest.h>

#include "bed/nur/behaviour.h"
#include "bed/nur/passes.h"
#include "bed/nur/random/shader.h"
#include "bed/seeds.h"
#include "codegen/passes.h"

namespace {

// Empty when the shader is right. *outErr tells when the registers did not suffice.
std::string allocate(NUR_Shader* shader, uint32_t regs, uint32_t flags, TZC_ERR* outErr) {
    // Taken before the compiler runs, because it works on this same shader and there would be
    // nothing left to compare with afterwards.
    const Behaviour before = behaviourOf(shader);
    Compiler compiler(shader, useChip(), flags);
    compiler.options.ra.regs = regs;
    const std::string complaint = compiler.run(TZC_PASS(TZC_RA));
    *outErr = compiler.err;
    // A count too small for the shader is an allowed outcome here, so it comes before the
    // complaint is looked at; the caller decides from *outErr whether it was acceptable.
    if (compiler.err == TZC_ERR_NO_REGISTER || compiler.err == TZC_ERR_REGISTERS_SHORT) return "";
    // With 0 no limit was asked for, so there is nothing to hold the count against.
    if (regs && shader->hwRegCount > regs) return "more registers than there are";
    return complaint.empty() ? difference(before, shader) : complaint;
}

TEST(RandomAllocation, KeepsWhatShadersComputeFromAmpleRegistersDownToSpilling) {
    uint32_t spilled = 0;
    for (const uint32_t seed : seeds(15)) {
        constexpr uint32_t kStages[] = {NUR_SHADER_FRAGMENT, NUR_SHADER_VERTEX, NUR_SHADER_COMPUTE};
        for (const uint32_t regs : {0, 24, 16, 12, 6}) {
            // Made anew for each count, since the allocation before has changed the last one.
            const ShaderPtr shader =
                makeRandomShader(seed, {.instCount = 120, .level = 6, .stage = kStages[seed % 3]});
            TZC_ERR err;
            ASSERT_EQ(allocate(shader.get(), regs, seed % 2 ? TZC_COMPILE_ROBUST_ACCESS : 0, &err),
                      "")
                << "seed " << seed << ", registers " << regs;
            // Only 12 and 6 registers may fail; 0, 24 and 16 have to suffice.
            EXPECT_TRUE(!err || (regs && regs < 16)) << "seed " << seed << ", registers " << regs;
            spilled += shader->isRegSpilled;
        }
    }
    // Without a single spill the small counts would have tested nothing.
    EXPECT_GT(spilled, 0u);
}

}  // namespace
