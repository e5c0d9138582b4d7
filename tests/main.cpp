// A program holds the tests of a room, and runs those of one file when it is given its name, such
// as nur/shader. So each file gets a process of its own, and no process-wide state leaks between
// them.
#include <gmock/gmock.h>

#include <string>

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

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    std::string filter = GTEST_FLAG_GET(filter);
    if (argc > 1 && !excludeOthers(argv[1], filter)) {
        fprintf(stderr, "no tests in tests/%s_test.cpp\n", argv[1]);
        return 1;
    }
    GTEST_FLAG_SET(filter, filter);
    const int result = RUN_ALL_TESTS();
    return testing::UnitTest::GetInstance()->test_to_run_count() ? result : 1;
}
