// A program holds the tests of a room, and runs those of one file when it is given its name, such
// as nur/shader. So each file gets a process of its own, and no process-wide state leaks between
// them.
#include <gmock/gmock.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <string>

#include "bed/machine/machine.h"
#include "bed/results.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "project.h"

std::filesystem::path projectRoot() {
    return TZC_PROJECT_ROOT;
}

namespace {

// A filter that excludes the tests of all other files; false when this one has none.
bool excludeOthers(const std::string& name, std::string& filter) {
    const testing::UnitTest& all = *testing::UnitTest::GetInstance();
    bool found = false;
    if (filter.find('-') == std::string::npos) filter += '-';
    for (int i = 0; i < all.total_test_suite_count(); ++i) {
        const testing::TestSuite& suite = *all.GetTestSuite(i);
        for (int j = 0; j < suite.total_test_count(); ++j) {
            const testing::TestInfo& test = *suite.GetTestInfo(j);
            if (std::string_view(test.file()).ends_with("tests/" + name + "_test.cpp")) {
                found = true;
            } else {
                filter += std::string(":") + suite.name() + "." + test.name();
            }
        }
    }
    return found;
}

// Whether the program of that room links the front ends.
bool translates(std::string_view testFile) {
    constexpr const char* kRooms[] = {"builtins/", "conform/", "frontend/", "whole/"};
    return std::ranges::any_of(kRooms,
                               [=](const char* room) { return testFile.starts_with(room); });
}

// Holds what the library makes and prints in each test to the number that tests/results.txt has of
// it. Behind the number stands what the machine code costs that the test runs: instructions, waits
// for loads, and registers. With TZC_NEW_RESULTS the lines go to a file in that folder.
class ResultsKeeper final : public testing::EmptyTestEventListener {
  public:
    explicit ResultsKeeper(const std::string& testFile) : file_(testFile) {
        std::ifstream file(projectRoot() / "tests/results.txt");
        for (Line line; file >> line.test >> line.number && std::getline(file, line.costs);)
            known_[line.test] = line;
    }

  private:
    struct Line {
        std::string test, number, costs;
    };

    void OnTestStart(const testing::TestInfo&) override {
        (void)takeResults();
        mcCosts = {};
        printedBefore_ = hepTestConsoleHash();
    }

    void OnTestEnd(const testing::TestInfo& test) override {
        const uint64_t made = takeResults() + hepTestConsoleHash() - printedBefore_;
        if (test.result()->Failed()) return;
        const std::string name = file_ + ":" + test.test_suite_name() + "." + test.name();
        char number[17];
        std::snprintf(number, sizeof number, "%016llx", static_cast<unsigned long long>(made));
        const std::string costs = mcCosts.instructions
                                      ? " " + std::to_string(mcCosts.instructions) + " " +
                                            std::to_string(mcCosts.waits) + " " +
                                            std::to_string(mcCosts.registers)
                                      : "";
        if (const char* folder = std::getenv("TZC_NEW_RESULTS")) {
            if (!made) return;
            std::string path = file_;
            std::ranges::replace(path, '/', '.');
            std::ofstream(std::filesystem::path(folder) / path, std::ios::app)
                << name << ' ' << number << costs << '\n';
        } else if (known_.contains(name)) {
            const Line& known = known_[name];
            EXPECT_EQ(known.number, number)
                << kOtherResults
                << (costs.empty() ? ""
                                  : " Instructions, waits and registers were" + known.costs +
                                        ", and are" + costs + ".");
        }
    }

    static constexpr char kOtherResults[] =
        "The library makes something else of this test's programs than it did. `./dev changes` "
        "shows it, and if you mean it, `./dev results` writes it down.";

    std::map<std::string, Line> known_;
    std::string file_;
    uint64_t printedBefore_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    std::string filter = GTEST_FLAG_GET(filter);
    // What a test makes can depend on those before it.
    const bool isWholeFile = argc > 1 && filter == "*";
    if (argc > 1 && !excludeOthers(argv[1], filter)) {
        fprintf(stderr, "no tests in tests/%s_test.cpp\n", argv[1]);
        return 1;
    }
    GTEST_FLAG_SET(filter, filter);
    const bool hasOtherTranslators = std::getenv("TZC_OTHER_TRANSLATORS");
    if (isWholeFile && areSeedsUsual() && !(hasOtherTranslators && translates(argv[1])))
        testing::UnitTest::GetInstance()->listeners().Append(new ResultsKeeper(argv[1]));
    const int result = RUN_ALL_TESTS();
    return testing::UnitTest::GetInstance()->test_to_run_count() ? result : 1;
}
