// The example of docs/legacy.md is what the library makes of it.
#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "bed/legacy/eval.h"
#include "bed/legacy/text.h"
#include "project.h"

TEST(LegacyDocs, TheExampleHasTheCodeThatIsShown) {
    std::stringstream page;
    page << std::ifstream(projectRoot() / "docs/legacy.md").rdbuf();
    std::vector<std::string> parts(1);
    for (std::string line; std::getline(page, line);) {
        if (line == "```")
            parts.emplace_back();
        else
            parts.back() += line + "\n";
    }
    ASSERT_GE(parts.size(), 4);
    const LegacyShaderPtr shader = parseLegacy(parts[1]);
    EXPECT_EQ(dumpCode(shader.get()), parts[3]);
    EXPECT_EQ(evaluate(shader.get(), {.values = {{"which", {2}}}}).error, "");
}
