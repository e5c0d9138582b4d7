// The example of docs/legacy.md is what the library makes of it, and the chip does what the shaders
// of examples/stages.c say.
#include <gmock/gmock.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include <fstream>
#include <sstream>

#include "bed/legacy/eval.h"
#include "bed/legacy/program.h"
#include "bed/legacy/text.h"
#include "project.h"
#include "tzc/tzc.h"

// Its own includes are all above, so they bring nothing into the namespace.
namespace example {
#define main printStages
#include "../../../examples/stages.c"
#undef main
}  // namespace example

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

TEST(LegacyDocs, TheStagesOfTheExampleRun) {
    const auto draw = [](LegacyProgram& program) {
        for (const auto build :
             {example::buildVertexStage, example::buildControlStage, example::buildEvaluationStage,
              example::buildGeometryStage, example::buildFragmentStage}) {
            ztSHADER* shader = build();
            if (shader->type == ztSHADER_TYPE_TCS) example::setPatchSize(shader);
            example::check(ztSHADER_Pack(shader), "a stage");
            program.add(LegacyShaderPtr(shader));
        }
    };
    const auto compute = [](LegacyProgram& program) {
        ztSHADER* shader = example::buildComputeStage();
        example::check(ztSHADER_Pack(shader), "a stage");
        program.add(LegacyShaderPtr(shader));
    };
    EXPECT_EQ(legacyLinksRight(draw), "");
    EXPECT_EQ(legacyLinksRight(compute), "");
}
