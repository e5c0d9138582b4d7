/* KD_OPTION is read once, by whoever asks first, and a link request does not hide it. */
#include <gtest/gtest.h>

#include <cstdlib>

#include "tzc/options.h"

TEST(Environment, IsReadOnce) {
    setenv("KD_OPTION", "-INLINELEVEL:5 -DEBUG:2", 1);
    EXPECT_EQ(0u, ztGetOptimizerOptionVariable()[ztOPTION_DEBUG_LEVEL]);
    ztSetOptimizerOption(ztLINK_RESET_INLINE_LEVEL);
    const uint32_t* words = ztGetOptimizerOptionVariable();
    EXPECT_EQ(2u, words[ztOPTION_DEBUG_LEVEL]);
    EXPECT_EQ(5u, words[ztOPTION_INLINE_LEVEL]);

    setenv("KD_OPTION", "-DEBUG:3", 1);
    ztOPTIMIZER_OPTION other{};
    ztGetOptionFromEnv(&other);
    EXPECT_EQ(0u, other.words[ztOPTION_DEBUG_LEVEL]);
    EXPECT_EQ(2u, ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL]);
    ztSetOptimizerOption(ztLINK_RESET_INLINE_LEVEL);
    EXPECT_EQ(2u, words[ztOPTION_INLINE_LEVEL]);
}
