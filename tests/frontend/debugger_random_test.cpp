// Where a debugger finds the variables of random shaders.
#include "bed/seeds.h"
#include "frontend/debugger_views.h"
#include "frontend/random_fragment.h"
#include "frontend/random_glsl.h"

namespace {

TEST(RandomDebugger, ShowsTheValuesOfTheSource) {
    ViewsByRoad all;
    for (const uint32_t seed : seeds(6)) {
        std::string text;
        for (const std::string& piece : GlslWriter(seed, true).pieces()) text += piece;
        viewCompute(seed, text, &all);
        if (HasFatalFailure()) return;
    }
    if (areSeedsUsual()) expectAllFound(all);
}

TEST(RandomDebugger, ShowsTheValuesOfFragmentShaders) {
    DebuggerViews views, luckyViews;
    for (const uint32_t seed : seeds(4)) {
        viewFragment(seed, FragmentWriter(seed, true).text(), &views);
        if (HasFatalFailure()) return;
    }
    if (!areSeedsUsual()) return;
    EXPECT_GT(views.found, 0u);
    EXPECT_EQ(views.missed, 0u);
    // There, an argument that nobody reads any more would keep what the call before has given it.
    constexpr uint32_t kWithoutChances = 108;
    viewFragment(kWithoutChances, FragmentWriter(kWithoutChances).text(), &luckyViews);
}

}  // namespace
