// Our own cases, in cases/: what those from outside do not reach.
#include <gmock/gmock.h>

#include <fstream>

#include "bed/nur/passes.h"
#include "conform/door.h"
#include "legacy.h"
#include "project.h"

namespace {

const std::pair<conform::Setup, const char*> kWays[] = {
    {{}, ""},
    {{.isPlain = true}, ""},
    {{.isApart = true}, ""},
    {{.isMedium = true}, ""},
    {{.isPlain = true}, "-SCL:on"},
    {{.door = conform::linkAsOpenGl}, ""},
    {{.door = conform::linkAsOpenGl, .level = ztNURCG_NUR}, ""},
    {{.door = conform::linkAsOpenGl, .level = ztNURCG_LEGACY}, ""},
    {{.door = conform::linkAsOpenGl, .level = ztNURCG_LEGACY, .isMedium = true}, ""},
    // It branches on floats alone, and has no square root.
    {{.door = conform::linkAsOpenGl, .chip = "older22", .level = ztNURCG_LEGACY, .isMedium = true},
     ""},
    {{.door = conform::linkAsOpenGl, .isPlain = true}, ""},
    // Without immediates, so that indices and numbers both lie in constant registers.
    {{.door = conform::linkAsOpenGl, .chip = "full-22"}, ""},
    {{.door = conform::linkAsOpenGl, .hasObjects = true}, ""},
    {{.door = conform::linkAsOpenGl, .isMedium = true, .hasObjects = true}, ""},
};

TEST(Cases, PassThroughBothDoorsWithAndWithoutTheOptionalPasses) {
    frontend::legacy::installCompilers();
    size_t count = 0;
    for (const auto& entry :
         std::filesystem::directory_iterator(projectRoot() / "tests/conform/cases")) {
        std::ifstream file(entry.path());
        const std::string text(std::istreambuf_iterator<char>(file), {});
        for (const auto& [setup, more] : kWays) {
            const PassOptionText passes(more);
            const conform::Verdict verdict = conform::runCase(text, setup);
            if (verdict.reason == conform::kOnlyNewLinker) continue;
            EXPECT_EQ(verdict.outcome, conform::Outcome::Passed)
                << entry.path() << ": " << verdict.reason << ": " << verdict.details;
        }
        ++count;
    }
    EXPECT_GT(count, 0u);
}

}  // namespace
