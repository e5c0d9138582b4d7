// Where a debugger finds the variables of random programs in which functions share structures and
// arrays, which take long to follow.
#include "bed/seeds.h"
#include "frontend/debugger_views.h"
#include "frontend/random_structures.h"

namespace {

TEST(RandomDebugger, ShowsTheStructuresThatFunctionsShare) {
    // Some ways are taken by few inputs.
    constexpr uint32_t kFragmentRuns = 100;
    ViewsByRoad all;
    DebuggerViews fragments;
    for (const uint32_t seed : seeds(3)) {
        viewCompute(seed, StructureWriter(seed, false).text(), &all);
        if (HasFatalFailure()) return;
        viewFragment(seed, StructureWriter(seed, true).text(), &fragments, kFragmentRuns);
        if (HasFatalFailure()) return;
    }
    if (!areSeedsUsual()) return;
    expectAllFound(all);
    EXPECT_GT(fragments.found, 0u);
    EXPECT_EQ(fragments.missed, 0u);
}

}  // namespace
