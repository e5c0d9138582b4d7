// What a compile promises besides right code: the same code every time and from every thread, and a
// status in place of a crash or a leak when something runs out.
#include <gtest/gtest.h>

#include <thread>

#include "bed/chip_with.h"
#include "bed/nur/random/shader.h"
#include "bed/program/stage.h"
#include "bed/refusal.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "support/dumper.h"
#include "tzc/shader_api.h"

namespace {

struct Outcome {
    ztSTATUS status;
    std::string code;  // its bytes, and those of the literals

    bool operator==(const Outcome&) const = default;
};

// With no checker around it, as a driver does it.
Outcome compile(NUR_Shader* shader, TZC_HW_CONFIG chip, uint64_t allocations = kHepNeverFail) {
    // The chip came by value, so the context points at this call's own copy. Threads that compile
    // at the same time share no configuration.
    TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip};
    TZC_COMPILE_PARAM request = {.clientApi = shader->clientKind,
                                 .systemContext = &context,
                                 .compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
                                 .shader = shader};
    // The profile is initialized before any limit on allocations is set, and it is finalized below
    // whatever status the compile gave. What a broken-off compile left in it is thus released too.
    TZC_SHADER_EXECUTABLE_PROFILE sep;
    EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
    if (allocations != kHepNeverFail) hepTestFailAllocationsAfter(allocations);
    Outcome outcome = {tzcCompileShader(&request, &sep), ""};
    // The limit holds for the compile alone. It is lifted before the code is copied and the
    // profile is finalized, so neither of them can fail for want of memory.
    if (allocations != kHepNeverFail) hepTestFailAllocationsAfter(kHepNeverFail);
    // Only a compile that succeeded has code to read. A failed one keeps an empty string, so two
    // failures with the same status compare equal.
    if (outcome.status == ztSTATUS_OK) {
        outcome.code.assign(reinterpret_cast<const char*>(sep.machineCode),
                            sep.instCount * sizeof(TZC_MC_INST));
        // The literals follow the instructions in the order of the table, so a mere change of that
        // order counts as different code.
        for (const auto& literal : std::span(sep.constMapping.constValMappings,
                                             sep.constMapping.countOfConstValMapping)) {
            outcome.code.append(reinterpret_cast<const char*>(literal.constValue),
                                sizeof literal.constValue);
        }
    }
    EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
    return outcome;
}

// Odd seeds give compute shaders and even ones fragment shaders, so the tests below that pass seed
// 0 work on a fragment shader. Only compute shaders get a work group.
ShaderPtr richShader(uint32_t seed, uint32_t instCount = 150) {
    const bool isCompute = seed % 2;
    return makeRandomShader(seed, {.instCount = instCount,
                                   .phis = true,
                                   .stage = isCompute ? NUR_SHADER_COMPUTE : NUR_SHADER_FRAGMENT,
                                   .textures = true,
                                   .images = true,
                                   .math = true,
                                   .workGroup = isCompute});
}

// The second time the shader and all else lie at other addresses.
TEST(Pipeline, GivesTheSameCodeEveryTimeAndFromEveryThread) {
    const TZC_HW_CONFIG chip = useChip("full");
    // The first shaders stay alive in their vector while the second ones are made. Were they freed
    // at once, a second shader could get the same addresses and the test would show less.
    std::vector<ShaderPtr> firsts, seconds;
    std::vector<Outcome> expected;
    for (const uint32_t seed : seeds(8)) {
        expected.push_back(compile(firsts.emplace_back(richShader(seed)).get(), chip));
        EXPECT_EQ(expected.back().status, ztSTATUS_OK) << "seed " << seed;
        seconds.push_back(richShader(seed));
    }
    // All expected outcomes are there before the first thread starts, and the vectors no longer
    // grow, so the threads may read them without a lock. The threads are declared last and
    // therefore join before the vectors go.
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < seconds.size(); ++i) {
        // The index is captured by value because the loop goes on changing it while the thread
        // runs.
        threads.emplace_back([&, i] {
            EXPECT_TRUE(compile(seconds[i].get(), chip) == expected[i]) << "shader " << i;
        });
    }
}

// A leak shows when the process ends.
TEST(Pipeline, EndsWithAStatusWhicheverAllocationFails) {
    for (const uint32_t seed : seeds(2)) {
        TZC_HW_CONFIG chip = useChip("full");
        ShaderPtr shader = richShader(seed, 40);
        // One untroubled compile tells how many allocations there are to fail. The count also
        // takes in those of setting up and reading out the profile, if there are any, so the last
        // rounds may meet no failure at all.
        const uint64_t before = hepTestAllocationCount();
        const Outcome whole = compile(shader.get(), chip);
        const uint64_t count = hepTestAllocationCount() - before;
        for (uint64_t successes = 0; successes < count; ++successes) {
            // Each round gets a fresh shader from the same seed, so that none starts from what a
            // broken-off compile left behind.
            shader = richShader(seed, 40);
            const Outcome outcome = compile(shader.get(), chip, successes);
            // Success is accepted only with the very code of the untroubled compile. A pass that
            // runs out of memory may not quietly give up and leave other code behind.
            ASSERT_TRUE(outcome.status == ztSTATUS_OUT_OF_MEMORY || outcome == whole)
                << "seed " << seed << ": status " << outcome.status << " after " << successes
                << " of " << count;
        }
    }
}

TEST(Pipeline, SaysWhatTheChipLacks) {
    // Each case takes away one thing, through the capabilities or through an option. The first
    // leaves the chip as it is and allows the allocator two registers.
    const struct {
        const char* what;
        void (*reduce)(ztHW_CAPS&);
        const char* options;
        TZC_ERR err;
    } cases[] = {
        {"registers", [](ztHW_CAPS&) {}, "-RA:regs:2", TZC_ERR_NO_REGISTER},
        {"constant registers", [](ztHW_CAPS& caps) { caps.constRegCount = 1; }, "",
         TZC_ERR_NOT_FOUND},
        {"samplers", [](ztHW_CAPS& caps) { std::ranges::fill(caps.stageSamplerCount, 0); }, "",
         TZC_ERR_OUT_OF_RESOURCES},
    };
    const ShaderPtr shader = richShader(0);
    for (const auto& [what, reduce, options, err] : cases) {
        // The setup is made anew for every case, so what one case takes from the chip doesn't
        // carry over to the next.
        CompileSetup setup = {.options = options};
        reduce(setup.chip.caps);
        const CompiledStage compiled(shader.get(), setup);
        EXPECT_EQ(compiled.status, tzcERR_ErrToStatus(err)) << what;
        EXPECT_FALSE(tzcIsValidSEP(&compiled.sep)) << what;
    }
}

// Without immediates, the code that spills registers reads its numbers from constant registers.
TEST(Pipeline, SaysThatSpillCodeLacksConstantRegisters) {
    const ShaderPtr shader = richShader(0);
    CompileSetup setup = {.chip = chipWith({{TZC_HW_IMMEDIATES, false}}), .options = "-RA:regs:16"};
    ztSTATUS status = ztSTATUS_OK;
    // Each count must either compile or fail with the message about constant registers. Another
    // status or a missing message fails the test for that count.
    for (uint32_t count = 1; count <= 100; ++count) {
        setup.chip.caps.constRegCount = count;
        hepTestCaptureConsole();
        status = CompiledStage(shader.get(), setup).status;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "needs more constant registers"), "")
            << count;
    }
    // The last status is that of 100 constant registers, which must be enough. Without this line
    // the test would also pass if no count ever compiled.
    EXPECT_EQ(status, ztSTATUS_OK);
}

// They lie four to a register, and so do the offsets of what is loaded from memory: other
// constants, and spilled values.
TEST(Pipeline, NumbersLeaveEachOtherRoomInConstantRegisters) {
    constexpr uint32_t kCount = 40;
    std::string numbers, vectors, names, values, sum;
    // These are 160 different numbers: 77, 1314, 2551 and so on. Four to a register they fill 40,
    // and the chip of that case has 44. The text is used twice in a row, so the second half must
    // find the numbers of the first again: 320 separate ones would need 80.
    for (uint32_t i = 0; i < 4 * kCount; ++i)
        numbers += "MUL t, t, " + std::to_string(1237 * i + 77) + "u\n";
    for (uint32_t i = 0; i < 2 * kCount; ++i) {
        const std::string word = std::to_string(i);
        // The digit is appended to the text of the index, so index 12 gives 121, 122, 123 and 124,
        // and no number comes twice. The 80 vectors would fill 80 registers where the case below
        // offers 50.
        vectors += "ADD t, t, uvec4(" + word + "1, " + word + "2, " + word + "3, " + word +
                   "4)\nMUL t, t, t.yzwx\n";
    }
    for (uint32_t i = 0; i < kCount; ++i) {
        const std::string value = "v" + std::to_string(i);
        names += "uvec4 global " + value + ";";
        // All 40 values are written before the first is read in the sum, so they are alive
        // together. With 12 registers most of them have to be spilled.
        values += "MAD t, t, t.yzwx, a\nMOV " + value + ", t\n";
        sum += "MAD t, t, a, " + value + "\n";
        if (i % 8) continue;
        // also of an array that an index leads into
        values += "MOV list[" + std::to_string(i / 8) + "], t\n";
        // The mask keeps the index between 0 and 3 whatever has been computed, and the list has
        // five elements, so no access strays. The writes above reach elements 0 to 4, for the
        // values 0, 8, 16, 24 and 32.
        sum += "AND_BITWISE i, t.x, 3u\nLDARR u, list, i\nADD t, t, u\nSTARR list, i, t\n";
    }
    for (const auto& [constRegCount, code] :
         {std::pair(kCount + 4, numbers + numbers), {kCount + 10, vectors}, {24, values + sum}}) {
        const ShaderPtr shader = readShader(
            "VK:fragment\nuvec4 in flat layout(location=0) a; uvec4 out layout(location=0) result;"
            "uvec4 global t; uvec4 global u; uint global i; uvec4[5] global list;" +
            names + "function @main(void)() {\nMOV t, a\n" + code + "MOV result, t\nRET\n}");
        CompileSetup setup = {.chip = chipWith({{TZC_HW_IMMEDIATES, false}}, "full"),
                              .options = "-RA:regs:12"};
        setup.chip.caps.constRegCount = constRegCount;
        EXPECT_EQ(compilesRight(shader.get(), setup), "") << code;
    }
}

}  // namespace
