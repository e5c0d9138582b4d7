// Runs passes of the legacy optimiser in a test.
#pragma once

#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/legacy/checker.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/text.h"
#include "legacy/opt/passes/passes.h"

using LegacyPass = ztSTATUS (*)(ztOPTIMIZER*);

inline void runLegacyPass(ztSHADER* shader, LegacyPass pass) {
    ztOPTIMIZER optimizer;
    ASSERT_EQ(ztOpt_ConstructOptimizer(shader, &optimizer), ztSTATUS_OK);
    ASSERT_GE(pass(&optimizer), 0);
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
