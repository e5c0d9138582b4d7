// The optimiser inside whole links, with options that the usual flags leave off. The chip's results
// are compared with those of the unlinked stages.
#include <random>

#include "bed/seeds.h"
#include "legacy/link/random_programs.h"
#include "legacy/opt/optimize.h"

namespace {

using LegacyOptimizerInLinks = LegacyOptimizerTest;

TEST_F(LegacyOptimizerInLinks, WithAnyOptions) {
    constexpr uint32_t kInlineLevels[] = {0, 0, ztLINK_NO_INLINE, 0x100000, 0x400000, 0x800000};
    uint32_t refused = 0;
    for (const uint32_t seed : seeds(30)) {
        std::mt19937 random(seed);
        const Road& road = kRoads[random() % kRoads.size()];
        for (const uint32_t word :
             {ztOPTION_PACK_REGISTERS, ztOPTION_PACK_VARYING, ztOPTION_INLINER,
              ztOPTION_CREATE_DEFAULT_UBO, ztOPTION_UPLOAD_UBO})
            options[word] = random() % 2;
        options[ztOPTION_FEATURES] ^= random() & ztFEATURE_OWN_TEMPS_FOR_COPIES;
        const uint32_t flags = (random() % 2 ? ztLINK_FOLD_LTC : 0) |
                               (random() % 8 ? 0 : ztLINK_REDUCED_OPTIMIZE) |
                               kInlineLevels[random() % std::size(kInlineLevels)];
        const std::vector<std::string> texts = randomPair(seed, road, 25);
        const auto build = [&](LegacyProgram& program) {
            for (const std::string& text : texts) {
                LegacyShaderPtr shader = parseLegacy(text);
                shader->defaultUBO = 1;
                program.add(std::move(shader));
            }
        };
        const std::string verdict =
            legacyLinksRight(build, {.chip = road.chip, .level = road.level, .withFlags = flags});
        // Code may be too long for a chip, and the older generator spills no register.
        const bool doesNotFit = verdict.starts_with("status -1016 ") ||
                                (verdict.starts_with("status -16 ") && road.level < 2);
        if (doesNotFit && ++refused <= 8) continue;
        ASSERT_EQ(verdict, "") << seed << ", " << road.name() << ", flags " << std::hex << flags;
    }
}

TEST_F(LegacyOptimizerInLinks, HintsOfMatrixProductsFollowTheirTemps) {
    std::string text =
        "vertex\nattribute float4 a\nuniform matrix4x4 model\nuniform matrix4x4 view\n"
        "output float4 gl_Position = t50\n";
    const std::string product =
        "MUL t#0, @[0], ~.x\nMUL t#1, @[1], ~.y\nADD t#2, t#0, t#1\nMUL t#3, @[2], ~.z\n"
        "ADD t#4, t#2, t#3\nMUL t#5, @[3], ~.w\nADD t#6, t#4, t#5\n";
    text += replaced(replaced(replaced(product, "#", "1"), "@", "model"), "~", "a");
    text += replaced(replaced(replaced(product, "#", "2"), "@", "view"), "~", "t16");
    const LegacyShaderPtr shader = parseLegacy(text + "MOV t50, t26");
    ztINDEX_LIST** hints = &shader->codeIndexLists[ztLIST_MATRIX_PRODUCTS];
    for (const auto& [temp, matrix, vector] :
         {std::array{16u, 0u, ztHINT_OPERAND(ztSL_KIND_ATTRIBUTE, 0)},
          {26u, 1u, ztHINT_OPERAND(ztSL_KIND_TEMP, 16)},
          {40u, 1u, ztHINT_OPERAND(ztSL_KIND_TEMP, 16)}})
        ASSERT_EQ(ztSHADER_InsertList(shader.get(), hints, temp,
                                      ztHINT_OPERAND(ztSL_KIND_UNIFORM, matrix), vector),
                  0);
    shader->optimizationOption = ztOPTIMIZE_DEFAULT;
    ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), ztSTATUS_OK);
    const ztINDEX_LIST* last = *hints;
    ASSERT_TRUE(last && last->next && !last->next->next);
    EXPECT_EQ(last->index, shader->outputs[0]->tempIndex);
    EXPECT_EQ(last->data[1], ztHINT_OPERAND(ztSL_KIND_TEMP, last->next->index));
    EXPECT_EQ(last->next->index, shader->code[6].target.index);
}

}  // namespace
