// Where a debugger finds the variables of random shaders.
#include "bed/seeds.h"
#include "frontend/debugger_views.h"
#include "frontend/random_fragment.h"
#include "frontend/random_glsl.h"

namespace {

std::string computeText(GlslWriter writer) {
    std::string text;
    for (const std::string& piece : writer.pieces()) text += piece;
    return text;
}

TEST(RandomDebugger, ShowsTheValuesOfTheSource) {
    ViewsByRoad all;
    for (const uint32_t seed : seeds(6)) {
        viewCompute(computeText(GlslWriter(seed, true)), {.seed = seed}, kRuns, &all);
        if (HasFatalFailure()) return;
    }
    expectAllFound(all);
    if (!areSeedsUsual()) return;
    EXPECT_TRUE(all.contains("legacy"));
    // There, an argument is copied several times in front of one call.
    constexpr uint32_t kCopiesAgain = 400050;
    all.clear();
    viewCompute(computeText(GlslWriter(kCopiesAgain)), {}, 4, &all);
    expectAllFound(all);
}

TEST(RandomDebugger, ShowsTheValuesOfFragmentShaders) {
    ViewsByRoad all;
    for (const uint32_t seed : seeds(4)) {
        viewFragment(FragmentWriter(seed, true).text(), {.seed = seed}, kRuns, &all, kFewRoads);
        if (HasFatalFailure()) return;
    }
    expectAllFound(all);
    if (!areSeedsUsual()) return;
    // There, nobody reads one of the arguments.
    constexpr uint32_t kLeavesAnArgument = 108;
    all.clear();
    viewFragment(FragmentWriter(kLeavesAnArgument).text(), {.seed = kLeavesAnArgument}, kRuns,
                 &all);
    expectAllFound(all);
}

}  // namespace
