// Where a debugger finds the variables of random programs in which functions share structures and
// arrays, which take long to follow.
#include "bed/seeds.h"
#include "frontend/debugger_views.h"
#include "frontend/random_structures.h"

namespace {

TEST(RandomDebugger, ShowsTheStructuresThatFunctionsShare) {
    ViewsByRoad all;
    DebuggerViews fragments;
    for (const uint32_t seed : seeds(1)) {
        viewCompute(seed, StructureWriter(seed, false).text(), &all);
        if (HasFatalFailure()) return;
        viewFragment(seed, StructureWriter(seed, true).text(), &fragments);
        if (HasFatalFailure()) return;
    }
    if (!areSeedsUsual()) return;
    expectAllFound(all);
    // Some arguments of inlined functions are still missed.
    EXPECT_GT(fragments.found, 0u);
    EXPECT_LT(fragments.missed * 200, fragments.found) << fragments.missed;
}

}  // namespace
