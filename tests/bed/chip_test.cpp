/*
 * Checks that choosing a chip, or changing one feature, reaches both the record returned for
 * requests and the global one of the process.
 */
#include "bed/chip.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>

#include "tzc/options.h"

namespace {

TEST(Chip, IsTheProcessesOwnAndTheRequests) {
    std::set<std::string> features;
    for (const std::string& name : chipNames()) {
        const TZC_HW_CONFIG chip = useChip(name);
        EXPECT_EQ(std::memcmp(&chip.caps, ztGetHWCaps(), sizeof(ztHW_CAPS)), 0) << name;
        const auto* words = reinterpret_cast<const char*>(chip.caps.features);
        // The insertion fails for words that are already in the set, so no two names may stand for
        // the same features.
        EXPECT_TRUE(features.emplace(words, sizeof chip.caps.features).second) << name;
        EXPECT_TRUE(ztUseFullNewLinker(tzcHW_HasFeature(&chip, TZC_HW_FULL_LINKER))) << name;
    }
    for (const char* name : {"basic", "es3"}) {
        const TZC_HW_CONFIG chip = useChip(name);
        EXPECT_FALSE(tzcHW_HasFeature(&chip, TZC_HW_FULL_LINKER)) << name;
    }
    EXPECT_GT(ztGetGLSLCaps()->words[ztGLSL_STAGE_SAMPLERS], 0u);
}

TEST(Chip, ChangesOneFeature) {
    TZC_HW_CONFIG chip = useChip();
    // The feature must be off at first, or switching it on would prove nothing.
    EXPECT_FALSE(tzcHW_HasFeature(&chip, TZC_HW_FMA));
    setChipFeature(chip, TZC_HW_FMA, true);
    EXPECT_TRUE(tzcHW_HasFeature(&chip, TZC_HW_FMA));
    EXPECT_TRUE(ztHW_HasFeature(ztGetHWCaps(), TZC_HW_FMA));
}

}  // namespace
