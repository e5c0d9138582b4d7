// Random shaders go through the whole pipeline, and their machine code gives what the source gives.
#include <gtest/gtest.h>

#include <regex>

#include "bed/nur/behaviour.h"
#include "bed/nur/checker.h"
#include "bed/nur/passes.h"
#include "bed/nur/random/shader.h"
#include "bed/nur/random/shrink.h"
#include "bed/option_word.h"
#include "bed/program/stage.h"
#include "bed/seeds.h"
#include "nur/driver_shader.h"
#include "tzc/nur/shader.h"

namespace {

uint32_t stageFor(uint32_t seed) {
    constexpr uint32_t kStages[] = {NUR_SHADER_FRAGMENT, NUR_SHADER_VERTEX, NUR_SHADER_COMPUTE};
    return kStages[seed % 3];
}

// Without the instructions, images would need formats and a library.
bool hasImages(const TZC_HW_CONFIG& chip, uint32_t stage) {
    // Vertex shaders get no images on any chip. For the other two stages the library is asked, and
    // it is told whether the stage is a graphics one.
    return stage != NUR_SHADER_VERTEX &&
           NUR_Shader_HwSupportsImageInst(nullptr, &chip, stage != NUR_SHADER_COMPUTE);
}

// In another rhythm than the stages.
std::string chipFor(uint32_t seed) {
    // Three numbers in a row give the same chip, and callers stretch the seed to set the pace.
    // With twice the seed, seeds 0, 1 and 2 ask for chips 0, 0 and 1. With three times the seed,
    // each seed asks for its own.
    return anyChip(seed / 3);
}

// The setup must already hold the chip, as the name given here serves only for the message. The
// other overload fills it in from the name.
void expectRight(uint32_t seed, const std::string& text, const std::string& chip,
                 CompileSetup setup = {}) {
    setup.input.seed = seed;
    setup.runs = 2;
    // One and the same check judges the shader and guides the shrinking, so a smaller source is
    // kept by the same measure that failed the first one.
    const auto complain = [&](const std::string& source) { return compilesRight(source, setup); };
    if (complain(text).empty()) return;
    // That takes a while, so only for a seed that somebody looks into.
    const std::string shown = std::getenv("TZC_SEED") ? shrinkShader(text, complain) : text;
    // The complaint is worked out again for the source that is shown, since a shrunk shader may
    // fail with other values than the whole one.
    ADD_FAILURE() << "seed " << seed << " on " << chip << " " << setup.options << ": "
                  << complain(shown) << "---- source\n"
                  << shown;
}

void expectRight(uint32_t seed, const RandomShaderOptions& options, const std::string& chip,
                 CompileSetup setup = {}) {
    setup.chip = useChip(chip);
    expectRight(seed, randomShaderText(seed, options), chip, setup);
}

// Stage, chip and kills follow the seed at different paces, so a few seeds bring many
// combinations. Kills come with every fourth seed.
TEST(RandomShaders, FromTheMiddleLevel) {
    for (const uint32_t seed : seeds(18)) {
        expectRight(seed, {.level = 4, .stage = stageFor(seed), .kills = seed % 4 == 0},
                    chipFor(2 * seed));
    }
}

TEST(RandomShaders, FromTheHighLevel) {
    for (const uint32_t seed : seeds(18)) {
        // The 3 added to the number shifts the choice by one chip. Seed 0 asks for chip 1 here and
        // for chip 0 in the test above, so a seed doesn't meet the same chip number in both.
        expectRight(seed,
                    {.phis = seed % 2 == 0,
                     .stage = stageFor(seed),
                     .kills = seed % 4 == 1,
                     .copies = 1 + seed / 4 % 3},
                    chipFor(2 * seed + 3));
    }
}

TEST(RandomShaders, WithRobustAccess) {
    for (const uint32_t seed : seeds(12)) {
        const std::string chip = chipFor(2 * seed + 1);
        // Even seeds start at level 1 and odd ones at level 4. Images and work groups are asked
        // for only at level 1.
        const bool isHigh = seed % 2 == 0;
        // Robustness is set twice, as a flag for the compiler and in the input of the run. Both
        // have to agree, because these shaders stray outside their memory on purpose.
        expectRight(seed,
                    {.level = isHigh ? 1u : 4u,
                     .stage = stageFor(seed),
                     .strays = true,
                     .copies = 1 + seed / 4 % 3,
                     .images = isHigh && hasImages(useChip(chip), stageFor(seed)),
                     .workGroup = isHigh && stageFor(seed) == NUR_SHADER_COMPUTE},
                    chip, {.flags = TZC_COMPILE_ROBUST_ACCESS, .input = {.isRobust = true}});
    }
}

// A driver may save a shader at any level, and go on with what it loads.
TEST(RandomShaders, ComeBackFromFilesAtEveryLevel) {
    for (const uint32_t seed : seeds(12)) {
        SCOPED_TRACE(seed);
        const ShaderPtr shader = makeRandomShader(seed, {.stage = stageFor(seed)});
        // The levels are 2, 4, 6 and 8, and each is kept for three seeds: seeds 0 to 2 stop at 2,
        // seeds 3 to 5 at 4. Each level thus meets all three stages.
        ASSERT_EQ(Compiler(shader.get()).compileTo(2 + 2 * (seed / 3 % 4)), "");
        const DriverShader loaded = loadShader(saveShader(shader.get()));
        ASSERT_TRUE(loaded);
        EXPECT_EQ(checkShader(loaded.get()), std::vector<std::string>());
        // The saved shader is still needed here: what it does is the measure for the loaded one.
        EXPECT_EQ(difference(behaviourOf(shader.get()), loaded.get()), "");
    }
}

// The chip needs these two passes, which therefore go on.
TEST(RandomShaders, WithPassesSwitchedOffThatTheChipNeeds) {
    for (const uint32_t seed : seeds(8)) {
        expectRight(seed, {.stage = stageFor(seed)}, chipFor(2 * seed),
                    {.options = "-FCP:off -LOWERM2L:off"});
    }
}

TEST(RandomShaders, WithEveryWayToScheduleAndFewRegisters) {
    // The way follows the seed modulo 4 and the chip its parity, so the first and third ways run
    // on the reference chip, the second and fourth on the full one.
    constexpr const char* kWays[] = {"-IS:on:algorithm:1", "-IS:on:algorithm:0",
                                     "-IS:on:algorithm:0:is_forward:off", "-IS:off"};
    for (const uint32_t seed : seeds(12)) {
        // The budgets are 16, 20, 24, 28 and 32 registers. Five budgets against four ways repeat a
        // pair only after 20 seeds. Seed 7, for example, switches scheduling off, has 24 registers
        // and is compiled for robust access.
        const std::string budget = " -RA:regs:" + std::to_string(16 + 4 * (seed % 5));
        expectRight(
            seed,
            {.instCount = 120, .instsPerBranch = 20, .stage = stageFor(seed), .textures = true},
            seed % 2 ? "full" : "reference",
            {.flags = seed % 7 ? 0u : TZC_COMPILE_ROBUST_ACCESS + 0u,
             .options = kWays[seed % 4] + budget});
    }
}

TEST(RandomShaders, WithoutOptimising) {
    for (const uint32_t seed : seeds(6)) {
        // None of the passes switched off here may be needed for right results, only for better
        // code. Phis, textures and mathematics are in the source so that the passes left on have
        // to cope with them alone.
        expectRight(seed, {.phis = true, .stage = stageFor(seed), .textures = true, .math = true},
                    chipFor(seed),
                    {.options = "-SCPP:off -LOOP:off -CFO:off -IL:off -SCL:off -PH:off -SIMP:off "
                                "-CPP:off -CPF:off -VEC:off "
                                "-LCSE:off -DCE:off"});
    }
}

TEST(RandomShaders, WithResourcesAndMathematics) {
    for (const uint32_t seed : seeds(12)) {
        const uint32_t stage = stageFor(seed);
        // Three times the seed gives a new chip number with every seed, in step with the stage.
        const std::string chip = chipFor(3 * seed);
        expectRight(seed,
                    {.stage = stage,
                     .copies = 1 + seed / 4 % 3,
                     .textures = true,
                     .images = hasImages(useChip(chip), stage),
                     .math = true,
                     .workGroup = stage == NUR_SHADER_COMPUTE},
                    chip);
    }
}

// Every other shader mixes precisions.
TEST(RandomShaders, InDual16) {
    constexpr uint32_t kAlways = 3;
    // Both option words need names: as temporaries they would end on this very line, before a
    // shader is compiled.
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    uint32_t dualCount = 0;
    for (const uint32_t seed : seeds(8)) {
        // Even seeds have a single precision and always loops. Odd ones mix precisions and have
        // loops only every other time: seed 1 has none, seed 3 has them.
        const bool isMixed = seed % 2, hasLoops = !isMixed || seed / 2 % 2;
        std::string text = randomShaderText(seed, {.instCount = 50,
                                                   .level = 4,
                                                   .loops = hasLoops,
                                                   .calls = false,
                                                   .precisions = isMixed});
        // What stands before the first colon names the client. The text is generated for another
        // one and is turned into an ES 3.0 shader here.
        text.replace(0, text.find(':'), "ES30");
        const std::string chip = chipFor(seed * 3) + "+" + std::to_string(TZC_HW_DUAL16);
        CompileSetup setup = {.chip = useChip(chip)};
        // Where precisions are mixed, the results may differ a little from those of the source,
        // and how much depends on whether there are loops. Shaders of one precision keep the
        // default tolerance.
        if (isMixed) setup.tolerance = mixedTolerance(hasLoops);
        expectRight(seed, text, chip, setup);
        // The shader is compiled once more only to see whether it ended up in dual mode. If none
        // did, the comparisons above would pass without having tested that mode.
        dualCount += CompiledStage(readShader(text).get(), setup).shader->dual16Mode;
    }
    EXPECT_GT(dualCount, 0u);
}

TEST(RandomShaders, OnChipsOfChance) {
    for (const uint32_t seed : seeds(12)) {
        const uint32_t stage = stageFor(seed);
        // The chip is named after the seed, so the seed alone is enough to repeat a failure.
        expectRight(seed,
                    {.stage = stage,
                     .textures = true,
                     .math = true,
                     .workGroup = stage == NUR_SHADER_COMPUTE},
                    "chance" + std::to_string(seed));
    }
}

TEST(RandomShaders, KernelsWithAllWidths) {
    const OptionWord longs(ztOPTION_CL_INT64_IN_NUR, 1);
    constexpr const char* kChips[] = {"opencl", "small", "unified", "full"};
    for (const uint32_t seed : seeds(12)) {
        // Packed and long types come with different remainders, so no kernel has both, and every
        // third has neither. As the chip goes by the seed modulo 4, twelve seeds in a row meet all
        // twelve pairs of kind and chip.
        expectRight(seed,
                    {.level = 4,
                     .stage = NUR_SHADER_COMPUTE,
                     .isKernel = true,
                     .narrow = true,
                     .packed = seed % 3 == 1,
                     .longs = seed % 3 == 2},
                    kChips[seed % 4]);
    }
}

}  // namespace
