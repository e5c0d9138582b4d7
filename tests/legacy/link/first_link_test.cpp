// Each test file has a process of its own, whose first link this is.
#include <gmock/gmock.h>

#include "legacy/link/random_programs.h"

namespace {

std::string codeOf(uint32_t seed) {
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program(
        {randomLegacyText(seed, {.instCount = 60, .type = ztSHADER_TYPE_COMPUTE})});
    EXPECT_EQ(program.link(flags), ztSTATUS_OK);
    return replaced(program.listing(), "\\(id:\\d+\\)", "");
}

TEST(FirstLink, GivesTheCodeOfAnyLater) {
    useChip("full");
    const std::string first = codeOf(1);
    EXPECT_EQ(codeOf(1), first);
}

}  // namespace
