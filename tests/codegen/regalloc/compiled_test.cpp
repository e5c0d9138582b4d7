// The machine code of random shaders computes what they say, with any number of registers and in
// every order of the scheduler's.
#include <gtest/gtest.h>

#include "bed/nur/random/shader.h"
#include "bed/program/stage.h"
#include "bed/seeds.h"

namespace {

TEST(CompiledRandomShaders, AreRightFromAmpleRegistersDownToSpilling) {
    constexpr uint32_t kStages[] = {NUR_SHADER_FRAGMENT, NUR_SHADER_VERTEX, NUR_SHADER_COMPUTE};
    constexpr const char* kRegisters[] = {"", "-RA:regs:24", "-RA:regs:16:opts:0x7", "-RA:regs:14"};
    constexpr const char* kOrders[] = {
        "",         " -IS:on:lli_only:off", " -IS:on:lli_only:off:algorithm:0", " -IL:off -CPP:off",
        " -IS:off",
    };
    for (const uint32_t seed : seeds(21)) {
        CompileSetup setup;
        setup.options = std::string(kRegisters[seed % 4]) + kOrders[seed % 5];
        if (seed % 7 == 1) setChipFeature(setup.chip, TZC_HW_B0_REGISTER, true);
        if (seed % 7 == 2) setChipFeature(setup.chip, TZC_HW_WIDE_LOAD, true);
        if (seed % 7 == 3) setup.chip = useChip("full");
        if (seed % 7 == 4) setup.chip = useChip("no-immediates");
        if (seed % 7 == 5) setup.flags = TZC_COMPILE_ROBUST_ACCESS;
        const ShaderPtr shader =
            makeRandomShader(seed, {.instCount = 120, .level = 4, .stage = kStages[seed % 3]});
        ASSERT_EQ(compilesRight(shader.get(), setup), "")
            << "seed " << seed << ": " << setup.options;
    }
}

// The stage's own register, and then the inputs with room for four operands or else the outputs,
// and the address of the spill memory.
TEST(CompiledRandomShaders, NeedNoMoreRegistersThanTheirInputsOrOutputs) {
    constexpr uint32_t kStages[] = {NUR_SHADER_FRAGMENT, NUR_SHADER_VERTEX};
    for (const uint32_t seed : seeds(6)) {
        const ShaderPtr shader =
            makeRandomShader(seed, {.instCount = 120, .level = 4, .stage = kStages[seed % 2]});
        const uint32_t regs = 1 + std::max(shader->attributes.count + 4, shader->outputs.count) + 1;
        const CompileSetup setup = {
            .flags = seed % 5 ? 0 : uint32_t{TZC_COMPILE_ROBUST_ACCESS},
            .options = "-RA:regs:" + std::to_string(regs) + (seed % 3 ? " -IL:off -CPP:off" : "")};
        ASSERT_EQ(compilesRight(shader.get(), setup), "")
            << "seed " << seed << ": " << setup.options;
    }
}

}  // namespace
