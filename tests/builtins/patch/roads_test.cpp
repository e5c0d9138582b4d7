// Patched shaders of every make go down all roads of a link. The stubs and library functions that a
// patch adds are no code that a front end writes, and the optimisers must get them right too.
#include "bed/seeds.h"
#include "legacy/link/random_programs.h"
#include "patching.h"
#include "support/try.h"

using namespace patching;
using namespace tzc;

namespace {

ztSTATUS emulate(ztSHADER* shader, List list) {
    const bool hasLibrary = ztHW_HasFeature(ztGetHWCaps(), TZC_HW_TORVE0);
    for (ztUNIFORM* uniform : uniformsOf(shader)) {
        if (!sl::isSampler(uniform)) continue;
        if (hasLibrary)
            TZC_TRY(convertInput(uniform, 0, {uniform->index % 2 ? "R8" : nullptr}, {0, 5, 0, 3},
                                 list));
        TZC_TRY(ztCreateYFlippedTextureDirective(uniform, list));
    }
    const float factors[] = {0.5f, 0.25f};
    TZC_TRY(ztCreateColorFactoringDirective(shader->outputs[0]->location, 2, factors, false, list));
    return ztCreateYFlippedShaderDirective(list);
}

TEST(Roads, RandomShadersWithDirectives) {
    uint32_t refused = 0;
    for (const Road& road : kRoads) {
        useLibraries(road.chip);
        for (const uint32_t seed : seeds(2)) {
            const std::vector<std::string> texts = randomPair(seed + 2 * road.level, road, 50);
            const auto build = [&](LegacyProgram& program) {
                program.add(parseLegacy(texts[0]));
                program.add(patched(texts[1], emulate));
            };
            const std::string verdict = legacyLinksRight(build, {.chip = "", .level = road.level});
            // A program may be too large for a chip.
            const bool isRefused =
                verdict.starts_with("status -1016 ") || verdict.starts_with("status -16 ");
            if (isRefused && ++refused <= 2) continue;
            EXPECT_EQ(verdict, "") << road.name() << ", seed " << seed;
        }
    }
}

// The driver learns the places of what these add.
TEST(Roads, APipelineTakesDirectivesBehindTheLinksOfItsStages) {
    for (const Road& road : kRoads) {
        if (road.chip == "basic") continue;
        useLibraries(road.chip);
        const uint32_t flags = useLevel(road.level);
        for (const uint32_t seed : seeds(4)) {
            std::vector<std::string> texts = randomPair(seed, road, 20);
            // Directives leave out what is chosen at run time, which a link may find to be
            // constant.
            texts[1] = replaced(texts[1], R"(layers\[i[^\]]*\])", "layers[1]");
            const LegacyProgram sources(texts);
            LegacyProgram program(texts);
            if (program.linkAsPipeline(flags) != ztSTATUS_OK) continue;  // too large for the chip
            ASSERT_EQ(ztFreeProgramState(&program.state), ztSTATUS_OK);
            program.state = {};
            for (const LegacyProgram* patched : {&sources, &std::as_const(program)})
                ASSERT_EQ(applyTo(patched->shaders[ztHINTS_STAGE_FRAGMENT].get(), emulate),
                          ztSTATUS_OK);
            const ztSTATUS status = ztLinkProgramPipeline(
                ztGRAPHICS_STAGE_COUNT, program.pointers().data(), &program.state);
            if (status == ztSTATUS_TOO_MANY_INSTRUCTIONS) continue;
            ASSERT_EQ(status, ztSTATUS_OK) << road.name() << ", seed " << seed;
            EXPECT_EQ(difference(sources, program), "") << road.name() << ", seed " << seed;
        }
    }
}

// With the functions of the real library. The evaluator has to be given them.
TEST(Roads, CentroidsAndLastColors) {
    const std::string text = R"(fragment flags(0x200)
        attribute float4 v flags(0x44000)
        attribute float4 gl_LastFragData
        output float4 color = t1 location(0)
        ADD t1, v, gl_LastFragData)";
    useLibraries("full", {{TZC_HW_LAST_FRAG_DATA, true}});
    ztGetGLSLCaps()->extensions = "GL_OES_shader_multisample_interpolation";
    bool isSource = true;
    const auto build = [&](LegacyProgram& program) {
        program.add(parseLegacy(kVertexShader));
        program.add(parseLegacy(text));
        ztSHADER* slots[ztSTAGE_SLOT_COUNT] = {program.shaders[ztHINTS_STAGE_FRAGMENT].get()};
        if (std::exchange(isSource, false)) {
            ASSERT_EQ(ztSHADER_LinkBuiltinLibs(slots), ztSTATUS_OK);
        }
    };
    const EvalInput input = {.values = {{"place", wordsOf({1.5f, 2.5f, 0, 1})},
                                        {"gl_SampleID", {0}},
                                        {"gl_SampleMaskIn", {1}},
                                        {"#EnableMultiSampleBuffer", {1}}}};
    EXPECT_EQ(legacyLinksRight(build, {.chip = "", .input = input}), "");
}

}  // namespace
