// Debug information through a whole compile: the passes keep the lines, and the ranges in which the
// variables have their places are those of the machine code.
#include <gmock/gmock.h>

#include <optional>
#include <set>

#include "bed/legacy/text.h"
#include "bed/option_word.h"
#include "bed/program/debugger.h"
#include "bed/program/stage.h"
#include "hep_test.h"
#include "legacy/convert/converted.h"
#include "nur/views.h"
#include "profile/debuginfo/sample.h"
#include "tzc/legacy/optimizer.h"

namespace {

// Instruction i is on line i + 1.
constexpr char kShader[] = R"(fragment
    attribute float4 color
    uniform float4 scale
    output float4 result = t1
    MUL t2, color, scale
    JMP.L over, color.x, 0.0
    POW t2.xy, color, scale
  over:
    MOV t3, color.wzyx
    CALL wave
    ADD t1, t4, t2
    function wave(in t3, out t4) {
        SIN t5, t3
        DIV t6, t5, scale
        MUL t4, t6, t5
        RET
    })";

// The parameter says whether the shader's temporaries are packed before conversion; lines and
// ranges are expected to come out the same either way.
class DebugInfoOfACompile : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(TempsArePacked, DebugInfoOfACompile, testing::Bool());

TEST_P(DebugInfoOfACompile, HasTheLinesAndThePcsOfTheMachineCode) {
    const TZC_HW_CONFIG chip = useChip();
    const LegacyShaderPtr shader = parseLegacy(kShader);
    for (uint32_t i = 0; i < shader->codeCount; ++i) shader->code[i].srcLoc = (i + 1) << 16;
    const DebugContext info = makeDebugContext();
    setDebugLevel(ztDEBUG_UNOPTIMIZED);
    // The ranges are numbers of temporaries: product is t2, which MUL writes in main, and sine is
    // t5, which SIN writes in wave.
    addVariable(info, info->cuDie, "product", {{2, 2}});
    addVariable(info, info->cuDie, "sine", {{5, 5}});
    shader->debugInfo = info.get();
    if (GetParam()) (void)ztSHADER_PackRegister(shader.get());
    const Converted converted(shader.get());
    // info is declared after shader and so is freed before it; clearing the pointer keeps the
    // shader from holding a context that is gone.
    shader->debugInfo = nullptr;
    converted.nur->flags |=
        NUR_SHADERFLAG_POST_PASS;  // two instructions more, between the functions
    const uint16_t main = tzcDINewDIE(info.get(), TZC_DI_TAG_SUBPROGRAM, info->cuDie),
                   wave = tzcDINewDIE(info.get(), TZC_DI_TAG_SUBPROGRAM, info->cuDie);
    tzcDIGetDIE(info.get(), main)->line = 1;
    // The shader has one function besides main, so whatever is not the main function gets the
    // entry of wave.
    for (NUR_Function* function : tzc::functionsOf(converted.nur))
        function->debugEntry = function == converted.nur->mainFunction ? main : wave;
    hepTestCaptureConsole();
    // Optional, because the stage is built while the dump option is set but is needed after the
    // option's block has ended.
    std::optional<CompiledStage> compiled;
    {
        const OptionWord asked(ztOPTION_DUMP_CODEGEN_VERBOSE, 1);
        compiled.emplace(converted.nur, CompileSetup{.chip = chip});
    }
    const std::string said = hepTestTakeConsole();
    for (const char* part : {"DIE TREE", "subProgram", "sine"})
        EXPECT_THAT(said, testing::HasSubstr(part));
    const CompiledStage& stage = *compiled;
    ASSERT_EQ(stage.complaint, "");
    EXPECT_EQ(stage.difference(converted.nur), "");

    EXPECT_EQ(tzcDIGetDIE(info.get(), main)->startPc, 0u);
    EXPECT_EQ(tzcDIGetDIE(info.get(), main)->endPc, stage.sep.endPC);
    EXPECT_EQ(tzcDIGetDIE(info.get(), wave)->endPc, stage.sep.instCount - 1);
    std::map<std::string, std::set<uint32_t>> linesWith;
    std::set<uint32_t> lines;
    for (uint32_t pc = 0; pc < stage.sep.instCount; ++pc) {
        uint32_t line;
        ASSERT_TRUE(tzcDIGetSrcLineByPC(info.get(), pc, &line));
        lines.insert(line);
        const TZC_DIE& function = *tzcDIGetDIE(info.get(), wave);
        EXPECT_EQ(function.startPc <= pc && pc <= function.endPc, line >= 7) << pc;
        for (const char* name : {"product", "sine"}) {
            const auto places = placesOf(info.get(), pc, name);
            ASSERT_FALSE(places.empty());
            // A variable without a place at this pc is still found, but the register of its first
            // place is then TZC_DI_NONE.
            if (places[0].regFirst != TZC_DI_NONE) linesWith[name].insert(line);
        }
    }
    EXPECT_THAT(lines, testing::ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9, 10));
    // The ADD after the call still reads t2, so the place of product has to hold through wave as
    // well.
    EXPECT_EQ(linesWith["product"], lines);
    EXPECT_THAT(linesWith["sine"], testing::ElementsAre(6, 7, 8, 9, 10));
}

TEST(DebugInfoOfUniforms, HasTheirComponentsAndLeavesOutSamplers) {
    const TZC_HW_CONFIG chip = useChip();
    const LegacyShaderPtr shader = parseLegacy(
        "fragment\nattribute float2 at\nuniform float gain\nuniform float bias\n"
        "uniform sampler2D picture\nuniform float2 shift\noutput float4 color = t1\n"
        "TEXLD t2, picture, at\nMUL t2, t2, gain\nADD t2, t2, bias\nADD t1, t2, shift.xyxy");
    const DebugContext info = makeDebugContext();
    const std::pair<const char*, uint32_t> cases[] = {
        {"gain", 0x1}, {"bias", 0x2}, {"picture", 0}, {"shift", 0xC}};
    const Converted converted(shader.get());
    for (uint16_t i = 0; i < std::size(cases); ++i) {
        const uint16_t entry = addVariable(info, info->cuDie, cases[i].first, {{i, i}});
        TZC_DI_SW_LOCATION* location =
            tzcDIGetSWLoc(info.get(), tzcDIGetDIE(info.get(), entry)->firstSWLoc);
        // Marks the numbers as those of uniforms, counted in the order of their declaration: gain
        // is 0 and shift is 3, the attribute not counted.
        location->isUniform = 1;
        location->channelMask = i == 3 ? 0x3 : 0x1;
    }
    converted.nur->debugInfo = info.get();
    const CompiledStage stage(converted.nur, {.chip = chip});
    ASSERT_EQ(stage.complaint, "");
    // The masks are those after the compile and do not overlap: gain keeps the first component,
    // bias moves to the second, and the 0x3 of shift moves up by two to 0xC. The sampler is still
    // found, but its place is no constant.
    for (const auto& [name, channels] : cases) {
        const auto places = placesOf(info.get(), 0, name);
        ASSERT_EQ(places.size(), 1u) << name;
        EXPECT_EQ(places[0].isConstant, channels != 0) << name;
        EXPECT_EQ(places[0].channelMask, channels) << name;
    }
}

}  // namespace
