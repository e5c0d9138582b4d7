// The steps of a link on one stage: each must leave what the shader computes.
#include "legacy/tree/tree.h"

#include <gtest/gtest.h>

#include "bed/chip.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/random.h"
#include "bed/seeds.h"
#include "hep_test.h"

namespace {

using Step = std::function<ztSTATUS(ztSHADER*)>;

Step onTree(std::vector<ztSTATUS (*)(ztLINKTREE*)> steps) {
    return [steps](ztSHADER* shader) {
        ztLINKTREE* tree = nullptr;
        TZC_TRY(ztLINKTREE_Construct(&tree));
        ztSTATUS status = ztLINKTREE_Build(tree, shader, 0);
        if (!status) ztLINKTREE_MarkAllLive(tree);
        for (const auto step : steps)
            if (!status) status = step(tree);
        ztLINKTREE_Destroy(tree);
        return status;
    };
}

const Step kDeadCode = onTree({ztLINKTREE_RemoveDeadCode});
const Step kMoves = onTree({ztLINKTREE_Optimize});
const Step kVectors = onTree({ztLINKTREE_AllocateConstVectors});
const Step kSamplers = onTree({ztLINKTREE_AssignSamplers});
const Step kAll =
    onTree({ztLINKTREE_AnalysePosition, ztLINKTREE_RemoveDeadCode, ztLINKTREE_AssignSamplers,
            ztLINKTREE_Optimize, ztLINKTREE_AllocateConstVectors, ztLINKTREE_RemoveDeadCode});

std::string difference(ztSHADER* shader, const Step& step) {
    return keepsBehaviour(shader, [&] { EXPECT_EQ(step(shader), ztSTATUS_OK); });
}

TEST(LinkTree, StepsKeepWhatRandomShadersCompute) {
    useChip();
    const Step steps[] = {kDeadCode,
                          kMoves,
                          kVectors,
                          kSamplers,
                          kAll,
                          ztLINKTREE_ThreadJumps,
                          ztLINKTREE_MergeJumpTails};
    for (uint32_t seed : seeds(40)) {
        for (const Step& step : steps) {
            const LegacyShaderPtr shader = makeRandomLegacy(seed, {.type = 1 + seed % 4});
            ASSERT_EQ(difference(shader.get(), step), "") << seed << " step " << &step - steps;
        }
    }
}

TEST(LinkTree, WrittenCasesShrinkAsFarAsIsRight) {
    useChip();
    const struct {
        Step step;
        std::string code;
        long left;
    } cases[] = {
        {kDeadCode, "MUL t2, a, a\n TEXLOD s, t2.x\n TEXLD t3, s, a\n MOV t1, a", 1},
        {kDeadCode, "MUL t2, a, a\n TEXLOD s, t2.x\n TEXLD t1, s, a", 3},
        {kMoves, "ADD t2, a, b\n MOV t1, t2.wzyx", 1},
        {kMoves, "ADD t2.xy, a, b\n MUL t2.zw, a, b\n MOV t1, t2", 2},
        {kMoves, "MOV t2, a.yxwz\n ADD t3, t2.zzxy, b\n MUL t1, t3, -t2", 2},
        {kMoves, "ADD t2, a, b\n ADD t4, t2, b\n MOV t3, t2\n MUL t2, t4, b\n ADD t1, t3, t2", 5},
        {kVectors, "MOV t2.x, 1.0\n MOV t2.yz, 2.0\n MOV t2.w, 3.0\n MUL t1, a, t2.wzyx", 1},
        {kVectors, "MOV t2.x, 1.0\n MOV t2.y, 2.0\n TEXLD t1, s, t2.xy", 2},
        {kSamplers, "GET_SAMPLER_IDX i2.x, s\n TEXLD t1, sampler(0+temp(2).x), a", 1},
        {ztLINKTREE_ThreadJumps, "MOV t1, a\n JMP.L 4, a.x, b.x\n JMP 3\n MOV t1, b\n RET", 4},
        {ztLINKTREE_MergeJumpTails,
         "JMP.L 4, a.x, b.x\n MOV t2, a\n MUL t1, t2, b\n JMP 7\n"
         "MOV t2, b\n MUL t1, t2, b\n JMP 7\n RET",
         7},
        {ztLINKTREE_ConvertIntBranch,
         "MOV t1, a\n MOV i2.x, 3\n MOV i2.y, -2\n JMP.L 5, i2.xxyy, 1\n MOV t1, b\n RET", 8},
    };
    for (const auto& [step, code, left] : cases) {
        const LegacyShaderPtr shader = parseLegacy(
            "fragment\n attribute float4 a\n attribute float4 b\n uniform sampler2D s\n"
            "output float4 o = t1\n" +
            code);
        EXPECT_EQ(difference(shader.get(), step), "");
        EXPECT_EQ(std::ranges::count_if(tzc::codeOf(shader.get()),
                                        [](const auto& inst) { return inst.opcode != ztSL_NOP; }),
                  left)
            << dumpCode(shader.get());
    }
}

TEST(LinkTree, EveryElementOfAnOutputArrayLivesAndIsDumped) {
    useChip();
    const LegacyShaderPtr shader = parseLegacy(
        "vertex\n attribute float4 a\n output float4 o[2] = t1\n MOV t1, a\n MUL t2, a, a");
    EXPECT_EQ(difference(shader.get(), kDeadCode), "");
    hepTestCaptureConsole();
    EXPECT_EQ(onTree({[](ztLINKTREE* tree) {
                  ztLINKTREE_Dump("Title", tree, false);
                  return ztSTATUS_OK;
              }})(shader.get()),
              ztSTATUS_OK);
    EXPECT_NE(hepTestTakeConsole().find("    Users: instruction(1), instruction(0)\n"),
              std::string::npos);
}

}  // namespace
