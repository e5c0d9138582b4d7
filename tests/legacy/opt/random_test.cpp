// Random shaders do the same after each pass alone, and after the whole optimiser.
#include <map>

#include "bed/legacy/random.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/opt/optimize.h"

using namespace tzc;

namespace {

using LegacyOptimizerRandom = LegacyOptimizerTest;

LegacyShaderPtr draw(uint32_t seed, uint32_t instCount = 80) {
    constexpr uint32_t kTypes[] = {ztSHADER_TYPE_FRAGMENT, ztSHADER_TYPE_VERTEX,
                                   ztSHADER_TYPE_COMPUTE, ztSHADER_TYPE_CL};
    return makeRandomLegacy(
        seed, {.instCount = instCount, .type = kTypes[seed % 4], .kills = seed % 8 == 0});
}

TEST_F(LegacyOptimizerRandom, EachPassAlone) {
    const std::map<std::string, LegacyPass> passes = {
        {"dead code", ztOpt_RemoveDeadCode},
        {"moves", ztOpt_OptimizeMOVInstructions},
        {"constants", ztOpt_PropagateConstants},
        {"arguments", ztOpt_PropagateArgumentConstants},
        {"assignment", ztOpt_OptimizeConstantAssignment},
        {"inline", ztOpt_InlineFunctions},
        {"deep stacks", ztOpt_InlineDeepCallStacks},
        {"madd", ztOpt_OptimizeMADD},
        {"vectors", ztOpt_MergeVectorInstructions},
        {"definitions", ztOpt_MoveDefinitionBeforeUser},
        {"loads", ztOpt_MoveLoadUsers},
        {"checks", ztOpt_RemoveRedundantChecks},
        {"branches", ztOpt_MergeBranches},
        {"precision", ztOpt_UpdatePrecision},
        {"zeros", ztOpt_ZeroUninitializedVariables},
        {"patches", ztOpt_PatchTexld}};
    std::fill(options + ztOPTION_SPLIT_VEC, options + ztOPTION_SPLIT_VEC_DP4 + 1, 1);
    options[ztOPTION_PATCH_TEXLD_REPEATS] = 1;
    options[ztOPTION_FEATURES] |= ztFEATURE_INLINER_CASE;
    for (const uint32_t seed : seeds(12)) {
        const Behaviour before = behaviourOf(draw(seed).get(), 2);
        for (const auto& [name, pass] : passes) {
            const LegacyShaderPtr shader = draw(seed);
            runLegacyPass(shader.get(), pass);
            ASSERT_EQ(difference(before, shader.get()), "") << name << ", seed " << seed;
        }
    }
}

TEST_F(LegacyOptimizerRandom, TheWhole) {
    constexpr uint32_t kUsual = ztOPTIMIZE_DEFAULT & ~ztOPTIMIZE_FOLD_LTC;
    constexpr uint32_t kWords[] = {kUsual, kUsual, kUsual | ztOPTIMIZE_NO_INLINE,
                                   kUsual | ztOPTIMIZE_REDUCED,
                                   kUsual | ztOPTIMIZE_LOAD_USERS | sl::opt::kSinglePass};
    options[ztOPTION_PACK_REGISTERS] = 1;
    for (const uint32_t seed : seeds(100)) {
        options[ztOPTION_NURCG_LEVEL] = seed % 3 ? ztNURCG_LEGACY : ztNURCG_FULL_LINKER;
        options[ztOPTION_INLINE_LEVEL] = seed % 7 % 5;
        options[ztOPTION_FEATURES] = seed % 11 < 6 ? ztFEATURE_INLINER_CASE : 0;
        const LegacyShaderPtr shader = draw(seed);
        shader->optimizationOption = kWords[seed % 5];
        const auto optimize = [&] {
            ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), ztSTATUS_OK);
        };
        // The second run meets what no front end writes.
        for (uint32_t run = 0; run < 2; ++run)
            ASSERT_EQ(keepsBehaviour(shader.get(), optimize, 3), "")
                << "seed " << seed << ", run " << run;
    }
}

// As a driver does, with uniforms that the test chooses.
void setLoadTimeUniforms(ztSHADER* shader, EvalInput& input) {
    std::vector<ztOPT_LTC_VALUE> table(shader->ltcInstructionCount);
    for (uint32_t i = 0; i < table.size(); ++i) {
        const uint32_t isSelect = shader->ltcExpressions[i].opcode == ztSL_SET;
        ztOPT_LTC_VALUE records[3] = {}, *given[3] = {}, result;
        for (uint32_t k = 0; k < 2 + isSelect; ++k) {
            const uint32_t expression = i + k / 2, which = k != 0;
            ztUNIFORM* uniform;
            int32_t row, constant, index;
            ASSERT_EQ(ztOPT_GetUniformSrcLTC(shader, expression, which, table.data(), &uniform,
                                             &row, &constant, &index, &records[k]),
                      0);
            if (!uniform) continue;
            const std::vector<uint32_t>& words = input.values.at(uniform->name);
            const uint32_t swizzle = shader->ltcExpressions[expression].source[which].swizzle;
            for (uint32_t position = 0; position < 4; ++position)
                records[k].value[position].bits =
                    words[(4 * row + sl::componentAt(swizzle, position)) % words.size()];
            given[k] = &records[k];
        }
        ASSERT_EQ(ztOPT_DoConstantFoldingLTC(shader, i, given[0], given[1], given[2], isSelect,
                                             &result, table.data()),
                  0);
        i += isSelect;
        const int32_t number = ztSHADER_GetLtcCodeUniformIndex(shader, i);
        if (number == -1) continue;
        std::vector<uint32_t>& words = input.values[sl::uniformByNumber(shader, number)->name];
        for (uint32_t component = 0; component < 4; ++component)
            if (result.enable >> component & 1) words.push_back(result.value[component].bits);
        words.resize(4);
    }
}

TEST_F(LegacyOptimizerRandom, LoadTimeConstants) {
    uint32_t made = 0;
    for (const uint32_t seed : seeds(40)) {
        const LegacyShaderPtr shader = makeRandomLegacy(seed, {.type = 1 + seed % 2});
        EvalInput input = {.seed = seed};
        uint32_t next = seed;
        for (const ztUNIFORM* uniform : uniformsOf(shader.get())) {
            const uint32_t category = sl::typeInfoOf(uniform).category;
            if (category < ztCATEGORY_FLOAT || category > ztCATEGORY_BOOL ||
                uniform->category == ztUNIFORM_BLOCK_ADDRESS)
                continue;
            for (uint32_t i = 0; i < 4 * sl::registerCountOf(uniform); ++i, next += 5)
                input.values[uniform->name].push_back(
                    category == ztCATEGORY_FLOAT ? std::bit_cast<uint32_t>(next % 13 / 8.0f - 0.5f)
                                                 : next % (category == ztCATEGORY_BOOL ? 2 : 4));
        }
        const EvalResult before = evaluate(shader.get(), input);
        shader->optimizationOption = ztOPTIMIZE_DEFAULT;
        ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), ztSTATUS_OK);
        made += shader->ltcUniformCount;
        setLoadTimeUniforms(shader.get(), input);
        ASSERT_EQ(difference(before, evaluate(shader.get(), input)), "")
            << seed << dumpShader(shader.get());
    }
    EXPECT_GT(made, 0);
}

TEST_F(LegacyOptimizerRandom, EachAllocationMayFail) {
    options[ztOPTION_NURCG_LEVEL] = ztNURCG_LEGACY;
    options[ztOPTION_PACK_REGISTERS] = 1;
    const Behaviour before = behaviourOf(draw(3, 25).get(), 1);
    for (uint64_t successes = 0;; successes += 1 + successes / 100) {
        const LegacyShaderPtr shader = draw(3, 25);
        shader->optimizationOption = ztOPTIMIZE_DEFAULT & ~ztOPTIMIZE_FOLD_LTC;
        hepTestFailAllocationsAfter(successes);
        const ztSTATUS status = ztOptimizeShader(shader.get(), nullptr);
        hepTestFailAllocationsAfter(kHepNeverFail);
        ASSERT_EQ(difference(before, shader.get()), "") << successes;
        if (status == ztSTATUS_OK) break;
        ASSERT_EQ(status, ztSTATUS_OUT_OF_MEMORY);
    }
}

}  // namespace
