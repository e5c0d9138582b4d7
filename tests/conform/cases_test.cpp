// Our own cases, in cases/: what those from outside do not reach.
#include <gmock/gmock.h>

#include <fstream>

#include "bed/nur/passes.h"
#include "conform/door.h"
#include "legacy.h"
#include "project.h"

namespace {

const std::filesystem::path kCases = projectRoot() / "tests/conform/cases";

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
    // Without bit fields, and addresses of whole slices of an image.
    {{.door = conform::linkAsOpenGl, .chip = "full-4"}, ""},
    {{.door = conform::linkAsOpenGl, .hasObjects = true}, ""},
    {{.door = conform::linkAsOpenGl, .isMedium = true, .hasObjects = true}, ""},
};

void expectPass(const std::filesystem::path& path, const conform::Setup& setup) {
    std::ifstream file(path);
    const std::string text(std::istreambuf_iterator<char>(file), {});
    const conform::Verdict verdict = conform::runCase(text, setup);
    if (verdict.reason == conform::kOnlyNewLinker) return;
    EXPECT_EQ(verdict.outcome, conform::Outcome::Passed)
        << path << ": " << verdict.reason << ": " << verdict.details;
}

TEST(Cases, PassThroughBothDoorsWithAndWithoutTheOptionalPasses) {
    frontend::legacy::installCompilers();
    size_t count = 0;
    for (const auto& entry : std::filesystem::directory_iterator(kCases)) {
        for (const auto& [setup, more] : kWays) {
            const PassOptionText passes(more);
            expectPass(entry.path(), setup);
        }
        ++count;
    }
    EXPECT_GT(count, 0u);
}

TEST(Cases, PassWithHalvesThatTheChipDoesNotConvert) {
    const std::string chip = "full-" + std::to_string(TZC_HW_EXTENDED_INSTS);
    expectPass(kCases / "constants-as-results.shader_test", {.chip = chip, .hasHalves = true});
}

}  // namespace
