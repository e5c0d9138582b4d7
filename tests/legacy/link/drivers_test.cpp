// Links of legacy shaders as far as the new linker: what they refuse, and what they leave behind.
#include <gtest/gtest.h>

#include "bed/chip.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/random.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/link/link.h"

namespace {

constexpr uint32_t kFlags = ztLINK_DEAD_CODE | ztLINK_OPTIMIZE;

struct Shaders {
    explicit Shaders(const std::vector<std::string>& texts) {
        for (const std::string& text : texts)
            all.push_back(owned.emplace_back(parseLegacy(text)).get());
    }
    ztSTATUS link() { return ztLinkProgram(all.size(), all.data(), kFlags, nullptr, nullptr); }

    std::vector<LegacyShaderPtr> owned;
    std::vector<ztSHADER*> all;
};

TEST(LegacyLink, RefusesWhatDoesNotFit) {
    useChip("full");
    const std::string block = "\n storageblock b size(16) { float4 a }";
    const std::pair<std::vector<std::string>, ztSTATUS> cases[] = {
        {std::vector<std::string>(7, "vertex"), ztSTATUS_TOO_MANY_SHADERS},
        {{"vertex", "vertex"}, ztSTATUS_STAGES_NOT_LINKABLE},
        {{"library"}, ztSTATUS_STAGES_NOT_LINKABLE},
        {{"compute", "fragment"}, ztSTATUS_STAGES_NOT_LINKABLE},
        {{"vertex version(3, 0)", "fragment"}, ztSTATUS_LANGUAGE_VERSION_MISMATCH},
        {{"vertex language(GL)", "fragment"}, ztSTATUS_INVALID_DATA},
        {{"vertex", "geometry\n attribute float4 a flags(65536)"}, ztSTATUS_INTERFACE_MISMATCH},
        {{"compute layout(4, 0, 1, 1)"}, ztSTATUS_INVALID_WORK_GROUP_SIZE},
        {{"compute layout(65536, 65536, 1, 1)"}, ztSTATUS_INVALID_WORK_GROUP_SIZE},
        {{"vertex" + block, "fragment" + block}, ztSTATUS_OK},
        {{"vertex" + block, "fragment\n storageblock b size(16) { int4 a }"},
         ztSTATUS_STORAGE_BLOCK_MISMATCH},
    };
    for (const auto& [texts, status] : cases)
        EXPECT_EQ(Shaders(texts).link(), status) << texts.back();
}

TEST(LegacyLink, ValidationWantsEachOutputToMeetItsInput) {
    useChip();
    const std::tuple<std::string, std::string, ztSTATUS> cases[] = {
        {"v location(2)", "w location(2)", ztSTATUS_TRUE},
        {"v location(2)", "v location(3)", ztSTATUS_INTERFACE_MISMATCH},
        {"v location(2)", "v flat location(2)", ztSTATUS_INTERFACE_MISMATCH},
        {"v location(2)", "v", ztSTATUS_INTERFACE_MISMATCH},
        {"v location(2)", "gl_Position", ztSTATUS_INTERFACE_MISMATCH},
    };
    for (const auto& [output, input, status] : cases) {
        Shaders pair(
            {"vertex\n output float4 " + output + " = t1", "fragment\n attribute float4 " + input});
        ztSHADER* stages[] = {nullptr, pair.all[0], nullptr, pair.all[1]};
        EXPECT_EQ(ztValidateProgramPipeline(4, stages), status) << input;
    }
}

TEST(LegacyLink, RandomStagesComputeTheSameAfterwards) {
    useChip("full");
    for (uint32_t seed : seeds(40)) {
        const LegacyShaderPtr owned = makeRandomLegacy(seed, {.type = 1 + seed % 4});
        ztSHADER* shader = owned.get();
        const auto link = [&] {
            EXPECT_EQ(shader->type == ztSHADER_TYPE_CL
                          ? ztLinkKernel(shader, kFlags, nullptr)
                          : ztLinkProgram(1, &shader, kFlags, nullptr, nullptr),
                      ztSTATUS_OK);
        };
        ASSERT_EQ(keepsBehaviour(shader, link), "") << seed;
    }
}

TEST(LegacyLink, NoInstructionReadsItsTargetAfterTheSplit) {
    useChip();
    const LegacyShaderPtr shader = parseLegacy(R"(fragment
        attribute float4 a
        uniform sampler2D s
        output float4 o = t1
        MOV t1, a
        ADD t1, -t1, t1.yxzw
        TEXLOD s, t1.x
        TEXLD t1, s, t1
        CMP.Z t1, t1.x, a
        CMP.NZ t1, t1.x, t1.wzyx)");
    const auto split = [&] { EXPECT_EQ(ztLINKTREE_SplitTargetSourceOverlap(shader.get()), 0); };
    EXPECT_EQ(keepsBehaviour(shader.get(), split), "");
    EXPECT_EQ(ztSHADER_CheckValidity(shader.get()), ztSTATUS_OK);
}

TEST(LegacyLink, ColoursAreChosenAndClampedOnEveryWayOut) {
    useChip();
    const std::string head = "\n output float4 gl_Color = t1\n attribute float4 a\n";
    const LegacyShaderPtr wanted = parseLegacy("fragment" + head + R"(
        attribute float4 gl_FrontColor
        SUB t2, gl_FrontColor, a
        SAT t1, t2
        JMP.L other, a.x, a.y
        RET
      other:
        MUL t2, gl_FrontColor, 9.0
        SAT t1, t2)");
    const LegacyShaderPtr shader = parseLegacy("fragment flags(131072)" + head + R"(
        attribute float4 "#VaryingColor"
        SUB t1, "#VaryingColor", a
        JMP.L other, a.x, a.y
        RET
      other:
        MUL t1, "#VaryingColor", 9.0)");
    ASSERT_EQ(ztLinkShaders(nullptr, shader.get(), kFlags, nullptr), ztSTATUS_OK);
    EXPECT_EQ(difference(behaviourOf(wanted.get(), 8), shader.get()), "");
}

TEST(LegacyLink, TheFacePicksTheColour) {
    useChip();
    const std::string head = "\n output float4 gl_Color = t1\n attribute float gl_FrontFacing\n";
    const LegacyShaderPtr wanted = parseLegacy("fragment" + head + R"(
        attribute float4 gl_FrontColor
        attribute float4 gl_BackColor
        MOV t1, gl_FrontColor
        JMP.NE done, gl_FrontFacing.x, 0.0
        MOV t1, gl_BackColor
      done:)");
    const LegacyShaderPtr shader = parseLegacy("fragment flags(65536)" + head + R"(
        attribute float4 "#VaryingColor"
        MOV t1, "#VaryingColor")");
    ASSERT_EQ(_ztLinkFragmentColorVaryings(shader.get(), nullptr), ztSTATUS_OK);
    for (const uint32_t facing : {0u, std::bit_cast<uint32_t>(1.0f)}) {
        const EvalInput input = {.values = {{"gl_FrontFacing", {facing, 0, 0, 0}}}};
        EXPECT_EQ(difference(evaluate(wanted.get(), input), evaluate(shader.get(), input)), "");
    }
}

TEST(LegacyLink, TruncationWorksWithAndWithoutIntegers) {
    for (const char* chip : {"reference", "basic"}) {
        useChip(chip);
        const LegacyShaderPtr shader = parseLegacy(
            "fragment client(3)\n attribute float4 a\n output float4 o = t1\n CONV t1, a, float");
        shader->code[0].rounding = ztSL_ROUND_RTZ;
        bool changed;
        ASSERT_EQ(ztLINKTREE_ConvertConv(shader.get(), &changed), ztSTATUS_OK);
        EXPECT_TRUE(changed);
        const LegacyShaderPtr wanted =
            parseLegacy("fragment\n output float4 o = t1\n MOV t1.xy, 2.0\n MOV t1.zw, -1.0");
        const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
        const EvalInput input = {.values = {{"a", {bits(2), bits(2.75), bits(-1), bits(-1.75)}}}};
        EXPECT_EQ(difference(evaluate(wanted.get(), input), evaluate(shader.get(), input)), "");
    }
}

TEST(LegacyLink, UniformsBeyondTheLimitAndTheOlderGeneratorAreRefused) {
    useChip();
    const LegacyShaderPtr shader = parseLegacy(R"(vertex
        uniform float4 table[9000]
        output float4 gl_Position = t1
        MOV t1, table[8999])");
    ztPROGRAM_STATE state = {};
    EXPECT_EQ(ztLinkShaders(shader.get(), nullptr, kFlags, &state), ztSTATUS_LIMIT_EXCEEDED);
    EXPECT_LT(ztLinkShaders(shader.get(), nullptr, ztLINK_LEGACY_CODEGEN, &state), 0);
    EXPECT_EQ(state.hints, nullptr);
}

TEST(LegacyLink, EveryAllocationMayFail) {
    useChip("full");
    const std::string text = randomLegacyText(1, {.instCount = 10});
    ztSTATUS status = ztSTATUS_OUT_OF_MEMORY;
    for (uint64_t successes = 0; status == ztSTATUS_OUT_OF_MEMORY; ++successes) {
        Shaders shaders({text});
        hepTestFailAllocationsAfter(successes);
        status = shaders.link();
        hepTestFailAllocationsAfter(kHepNeverFail);
    }
    EXPECT_EQ(status, ztSTATUS_OK);
}

}  // namespace
