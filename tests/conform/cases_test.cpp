// Our own cases, in cases/: what those from outside do not reach.
#include <gmock/gmock.h>

#include <fstream>

#include "bed/nur/passes.h"
#include "conform/door.h"
#include "project.h"

namespace {

TEST(Cases, PassWithAndWithoutTheOptionalPasses) {
    size_t count = 0;
    for (const auto& entry :
         std::filesystem::directory_iterator(projectRoot() / "tests/conform/cases")) {
        std::ifstream file(entry.path());
        const std::string text(std::istreambuf_iterator<char>(file), {});
        for (const auto& [options, more] :
             {std::pair{frontend::kDriverOptions, ""}, {0, ""}, {0, "-SCL:on"}}) {
            const PassOptionText passes(more);
            const conform::Verdict verdict = conform::runCase(text, {.driverOptions = options});
            EXPECT_EQ(verdict.outcome, conform::Outcome::Passed)
                << entry.path() << ": " << verdict.reason << ": " << verdict.details;
        }
        ++count;
    }
    EXPECT_GT(count, 0u);
}

}  // namespace
