// Random shaders do the same after each pass alone, and after the whole optimiser.
#include <random>

#include "bed/legacy/program.h"
#include "bed/legacy/random.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/opt/optimize.h"

using namespace tzc;

namespace {

using LegacyOptimizerRandom = LegacyOptimizerTest;

// The seed alone settles the shader's type and whether it has kills. As 8 is a multiple of 4,
// kills go only to fragment shaders: seed 8 gives a fragment shader with kills, seed 4 one
// without, seed 5 a vertex shader.
LegacyShaderPtr draw(uint32_t seed, uint32_t instCount = 80) {
    constexpr uint32_t kTypes[] = {ztSHADER_TYPE_FRAGMENT, ztSHADER_TYPE_VERTEX,
                                   ztSHADER_TYPE_COMPUTE, ztSHADER_TYPE_CL};
    return makeRandomLegacy(
        seed, {.instCount = instCount, .type = kTypes[seed % 4], .kills = seed % 8 == 0});
}

// The table of who reads each LOAD last, if there is one, fits the code.
bool hasRightMoveMap(const ztSHADER* shader) {
    // A shader without the table passes, as there is nothing to check.
    if (!shader->instructionMoveMap) return true;
    for (uint32_t i = 0; i < shader->codeCount; ++i) {
        const int32_t last = shader->instructionMoveMap[i];
        // -1 marks an instruction with no entry. Any other negative value fails below, because the
        // comparison with i is signed.
        if (last == -1) continue;
        // An entry must belong to a LOAD and point to a later instruction within the code that
        // reads the temp the LOAD writes. The bounds are tested first, so code[last] is never read
        // out of range.
        if (shader->code[i].opcode != ztSL_LOAD || last <= int32_t(i) ||
            last >= int32_t(shader->codeCount) ||
            std::ranges::none_of(sl::tempsOf(shader->code[last]), [&](const sl::TempUse& use) {
                return use.isRead() && use.temp == shader->code[i].target.index;
            }))
            return false;
    }
    return true;
}

TEST_F(LegacyOptimizerRandom, EachPassAlone) {
    // The end of the range is exclusive, so the + 1 takes in ztOPTION_SPLIT_VEC_DP4 itself.
    std::fill(options + ztOPTION_SPLIT_VEC, options + ztOPTION_SPLIT_VEC_DP4 + 1, 1);
    options[ztOPTION_PATCH_TEXLD_REPEATS] = 1;
    options[ztOPTION_FEATURES] |= ztFEATURE_OWN_TEMPS_FOR_COPIES;
    for (const uint32_t seed : seeds(12)) {
        const Behaviour before = behaviourOf(draw(seed).get(), 2);
        for (const auto& [name, pass] : kLegacyPasses) {
            // Each pass gets a shader drawn anew from the same seed, so a difference is down to
            // that pass and not to an earlier one.
            const LegacyShaderPtr shader = draw(seed);
            runLegacyPass(shader.get(), pass);
            ASSERT_EQ(difference(before, shader.get()), "") << name << ", seed " << seed;
        }
    }
}

TEST_F(LegacyOptimizerRandom, TheWhole) {
    constexpr uint32_t kUsual = ztOPTIMIZE_DEFAULT;
    constexpr uint32_t kWords[] = {kUsual, kUsual, kUsual | ztOPTIMIZE_NO_INLINE,
                                   kUsual | ztOPTIMIZE_REDUCED,
                                   kUsual | ztOPTIMIZE_LOAD_USERS | ztOPTIMIZE_SINGLE_PASS};
    options[ztOPTION_PACK_REGISTERS] = 1;
    for (const uint32_t seed : seeds(45)) {
        // The moduli 3, 5, 7 and 11 share no factor, so the level, word, inline level and features
        // combine differently from seed to seed.
        useLevel(seed % 3);
        // Gives 0 to 4, with 0 and 1 twice as often: remainders 5 and 6 wrap round to them.
        options[ztOPTION_INLINE_LEVEL] = seed % 7 % 5;
        options[ztOPTION_FEATURES] = seed % 11 < 6 ? ztFEATURE_OWN_TEMPS_FOR_COPIES : 0;
        const LegacyShaderPtr shader = draw(seed);
        shader->optimizationOption = kWords[seed % 5];
        // A failed ASSERT returns from the lambda only, not from the test.
        const auto optimize = [&] {
            ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), ztSTATUS_OK);
        };
        // The second run meets what no front end writes.
        for (uint32_t run = 0; run < 2; ++run)
            ASSERT_EQ(keepsBehaviour(shader.get(), optimize, 3), "")
                << "seed " << seed << ", run " << run;
        EXPECT_TRUE(hasRightMoveMap(shader.get())) << seed;
    }
}

// Each bit of the word and each option by itself.
TEST_F(LegacyOptimizerRandom, TheWholeWithAnyOptions) {
    // Summed over all seeds, since a single shader may well have none.
    uint32_t loadTimeUniforms = 0;
    for (const uint32_t seed : seeds(50)) {
        std::mt19937 random(seed);
        for (const uint32_t word :
             {ztOPTION_PACK_REGISTERS, ztOPTION_SPLIT_VEC, ztOPTION_SPLIT_VEC_MUL,
              ztOPTION_SPLIT_VEC_MULLO, ztOPTION_SPLIT_VEC_DP3, ztOPTION_SPLIT_VEC_DP4,
              ztOPTION_PATCH_TEXLD_REPEATS})
            options[word] = random() % 2;
        options[ztOPTION_INLINE_LEVEL] = random() % 5;
        options[ztOPTION_FEATURES] =
            random() & (ztFEATURE_OWN_TEMPS_FOR_COPIES | ztFEATURE_ZERO_FRAGMENT_OUTPUTS);
        useLevel(random() % 3);
        ztGetHWCaps()->chipRevision = random() % 2;
        const LegacyShaderPtr shader = draw(seed, 20 + random() % 130);
        constexpr uint32_t kRare = ztOPTIMIZE_REDUCED | ztOPTIMIZE_SINGLE_PASS | 0x1f0000;
        // Common bits are set three times in four, rare ones once in eight, so most runs are not
        // narrowed by the rare ones.
        shader->optimizationOption =
            ((random() | random()) & ~kRare) | (random() & random() & random() & kRare);

        const auto optimize = [&] { ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), 0); };
        ASSERT_EQ(keepsBehaviour(shader.get(), optimize, 2), "") << seed;
        ASSERT_EQ(ztSHADER_CheckValidity(shader.get()), ztSTATUS_OK) << seed;
        loadTimeUniforms += shader->ltcUniformCount;
    }
    EXPECT_GT(loadTimeUniforms, 0);
}

TEST_F(LegacyOptimizerRandom, EachAllocationMayFail) {
    useLevel(ztNURCG_LEGACY);
    options[ztOPTION_PACK_REGISTERS] = 1;
    const Behaviour before = behaviourOf(draw(3, 25).get(), 1);
    // Allows ever more allocations before failure, until the optimiser succeeds. Steps are 1 below
    // 100 and then grow by about one percent: 99, 100, 102.
    for (uint64_t successes = 0;; successes += 1 + successes / 100) {
        const LegacyShaderPtr shader = draw(3, 25);
        shader->optimizationOption = ztOPTIMIZE_DEFAULT;
        hepTestFailAllocationsAfter(successes);
        const ztSTATUS status = ztOptimizeShader(shader.get(), nullptr);
        // Lifted before the comparison, which must not run short of memory itself.
        hepTestFailAllocationsAfter(kHepNeverFail);
        // Checked before the status, so a run that gave up halfway must also leave a shader that
        // behaves as before.
        ASSERT_EQ(difference(before, shader.get()), "") << successes;
        if (status == ztSTATUS_OK) break;
        ASSERT_EQ(status, ztSTATUS_OUT_OF_MEMORY);
    }
}

}  // namespace
