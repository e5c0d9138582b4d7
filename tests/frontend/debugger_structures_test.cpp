// Where a debugger finds the variables of random programs in which functions share structures and
// arrays.
#include "bed/seeds.h"
#include "frontend/debugger_views.h"
#include "frontend/random_structures.h"

namespace {

TEST(RandomDebugger, ShowsTheStructuresThatFunctionsShare) {
    // Some ways are taken by few inputs.
    constexpr uint32_t kFragmentRuns = 100;
    ViewsByRoad computes, fragments;
    for (const uint32_t seed : seeds(3)) {
        viewCompute(StructureWriter(seed, false).text(), {.seed = seed}, kRuns, &computes);
        if (HasFatalFailure()) return;
        viewFragment(StructureWriter(seed, true).text(), {.seed = seed}, kFragmentRuns, &fragments,
                     kFewRoads);
        if (HasFatalFailure()) return;
    }
    expectAllFound(computes);
    if (areSeedsUsual()) {
        EXPECT_TRUE(computes.contains("legacy"));
    }
    expectAllFound(fragments);
}

}  // namespace
