// Runs passes of the legacy optimiser in a test.
#pragma once

#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/legacy/checker.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/text.h"
#include "bed/option_word.h"
#include "hep_test.h"
#include "legacy/opt/passes/passes.h"

using LegacyPass = ztSTATUS (*)(ztOPTIMIZER*);

inline constexpr std::pair<const char*, LegacyPass> kLegacyPasses[] = {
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
    {"load time", ztOpt_CollectLoadTimeConstants},
    {"patches", ztOpt_PatchTexld}};

inline std::string bytesOfCode(const ztOPTIMIZER& optimizer) {
    std::string bytes;
    for (const ztOPT_FUNCTION& function : optimizer.functionArray)
        for (const ztOPT_CODE* code : tzc::Chain(function.firstCode))
            if (code->instruction.opcode != ztSL_NOP)
                bytes.append(
                    reinterpret_cast<const char*>(&code->instruction),
                    sizeof code->instruction + sizeof code->function + sizeof code->target);
    return bytes;
}

// A pass must also tell whether it has changed something, for the next ones go by that. Two never
// do, and one may move code back to where it was.
inline void runLegacyPass(ztSHADER* shader, LegacyPass pass) {
    ztOPTIMIZER optimizer;
    ASSERT_EQ(ztOpt_ConstructOptimizer(shader, &optimizer), ztSTATUS_OK);
    ASSERT_EQ(ztOpt_BuildDataFlow(&optimizer), ztSTATUS_OK);  // takes out NOPs that jumps lead to
    // The pass has to build what it asks for.
    ztOpt_DestroyDataFlow(&optimizer);
    std::destroy_at(&optimizer.flow);
    std::construct_at(&optimizer.flow);
    const std::string before = bytesOfCode(optimizer);
    // What the pass tells of its work is a result of the test, which may take the text.
    const OptionWord dumps(ztOPTION_DUMP_OPTIMIZER_VERBOSE, 1);
    hepTestCaptureConsole();
    const ztSTATUS status = pass(&optimizer);
    ASSERT_GE(status, 0);
    if (pass != ztOpt_RemoveDeadCode && pass != ztOpt_UpdatePrecision &&
        pass != ztOpt_MoveLoadUsers) {
        EXPECT_EQ(status == tzc::sl::opt::kChanged, bytesOfCode(optimizer) != before);
    }
    ASSERT_EQ(ztOpt_RemoveNOPs(&optimizer), ztSTATUS_OK);
    ASSERT_EQ(ztOpt_CopyBackShader(&optimizer), ztSTATUS_OK);
    EXPECT_EQ(ztSHADER_CheckValidity(shader), ztSTATUS_OK);
}

// The option words are as before when it ends.
class LegacyOptimizerTest : public testing::Test {
  protected:
    void SetUp() override {
        useChip();
        std::copy_n(options, ztOPTION_WORD_COUNT, saved_);
    }
    void TearDown() override { std::ranges::copy(saved_, options); }

    uint32_t* const options = ztGetOptimizerOption();

  private:
    uint32_t saved_[ztOPTION_WORD_COUNT];
};
