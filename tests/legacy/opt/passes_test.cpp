// Each pass makes its change, and leaves alone what only looks like its case. Every shader is also
// run before and after.
#include <ctime>

#include "hep_test.h"
#include "legacy/opt/optimize.h"

using namespace tzc;
using testing::HasSubstr;

namespace {

using LegacyPasses = LegacyOptimizerTest;

LegacyShaderPtr parse(const std::string& code) {
    return parseLegacy(
        "fragment\nattribute float4 a\nattribute float4 b\nuniform float4 k[4]\n"
        "storageblock data size(256)\noutput float4 o = t1\n" +
        code);
}

struct Case {
    LegacyPass pass;
    const char* before;
    const char* after;  // null: as before
};

const Case kCases[] = {
    {ztOpt_RemoveDeadCode, "MUL t2, a, b\nJMP.L on, t2.x, 0.5\non:\nMOV t1, a", "MOV t1, a"},
    {ztOpt_RemoveDeadCode,
     "MOV t2, a\nCALL f\nMOV t1, t2\nfunction f() {\nJMP.L out, a.x, 0.5\nMOV t2, b\nout:\nRET\n}",
     nullptr},
    {ztOpt_OptimizeMOVInstructions, "MUL t2, a, b\nMOV t3, t2.wzyx\nMOV t1, t3",
     "MUL t1, a.wzyx, b.wzyx"},
    {ztOpt_OptimizeMOVInstructions, "MOV t2, -a\nADD t1, |t2|, t2.yxzw", "ADD t1, |a|, -a.yxzw"},
    {ztOpt_OptimizeMOVInstructions, "NORM t2.xyz, a\nMOV t1.xy, t2.xy", nullptr},
    {ztOpt_PropagateConstants, "ADD t2.x, 1.5, 2.25\nMUL t3, a, 1.0\nADD t1, t3, t2.x",
     "MOV t2.x, 3.75\nMOV t3, a\nADD t1, t3, 3.75"},
    {ztOpt_PropagateConstants,
     "RSHIFT i2.x, -8, 1\nMOD i3.x, -7, 2\nDIV i4.x, -2147483648, -1\nMOV t1, a",
     "MOV i2.x, -4\nMOV i3.x, -1\nMOV i4.x, -2147483648\nMOV t1, a"},
    {ztOpt_PropagateConstants, "MOV i2.x, 2\nMOV t1, k[i2.x]", "MOV i2.x, 2\nMOV t1, k[2]"},
    {ztOpt_PropagateArgumentConstants,
     "MOV t2.x, 1.0\nCALL f\nMOV t1, t3\nfunction f(in t2.x, out t3) {\nADD t3, a, t2.x\nRET\n}",
     "MOV t2.x, 1.0\nCALL f\nMOV t1, t3\nfunction f(out t3) {\nMOV t2.x, 1.0\nADD t3, a, "
     "t2.x\nRET\n}"},
    {ztOpt_OptimizeConstantAssignment, "MOV t2.x, 1.0\nMOV t2.y, 2.0\nMOV t1.xy, t2.xy",
     "MOV t1.x, 1.0\nMOV t1.y, 2.0"},
    {ztOpt_InlineFunctions,
     "MOV t2, a\nCALL f\nMOV t1, t3\nfunction f(in t2, out t3) {\nMUL t3, t2, b\nRET\n}",
     "MOV t2, a\nMUL t3, t2, b\nMOV t1, t3"},
    {ztOpt_InlineFunctions, "CALL kex_intrinsic_x\nMOV t1, a\nfunction kex_intrinsic_x() {\nRET\n}",
     nullptr},
    {ztOpt_OptimizeMADD, "MUL t2, a, b\nSIN t3, a\nADD t1, t2, t3",
     "SIN t3, a\nMUL t2, a, b\nADD t1, t2, t3"},
    {ztOpt_OptimizeMADD, "MOV t3, a\nMUL t2, t3, b\nSIN t3, a\nADD t1, t2, t3", nullptr},
    {ztOpt_MergeVectorInstructions, "MOV t1.x, a.w\nSIN t1.z, b\nMOV t2.x, a.x\nMOV t2.y, a.y",
     "MOV t1.x, a.w\nSIN t1.z, b\nMOV t2.xy, a.xyxx"},
    {ztOpt_MoveDefinitionBeforeUser,
     "MOV t1, a\nSIN t2, b\nJMP.L end, a.x, 0.5\nADD t1, t2, a\nend:",
     "MOV t1, a\nJMP.L end, a.x, 0.5\nSIN t2, b\nADD t1, t2, a\nend:"},
    {ztOpt_MoveLoadUsers, "LOAD i2.x, data, 0\nLOAD i3.x, data, 4\nI2F t1.x, i2.x\nI2F t1.y, i3.x",
     "LOAD i2.x, data, 0\nI2F t1.x, i2.x\nLOAD i3.x, data, 4\nI2F t1.y, i3.x"},
    {ztOpt_RemoveRedundantChecks,
     "MOV t1, a\nJMP.L end, 1u, 4294967295u\nMOV t1, b\nend:", "MOV t1, a"},
    {ztOpt_MergeBranches,
     "MOV t1, a\nJMP.EQ end, a.x, b.x\nJMP.EQ end, a.y, b.y\nMOV t1, b\nend:", nullptr},
    {ztOpt_MergeBranches, "MOV t1, a\nJMP.L end, a.x, b.x\nJMP.L end, a.y, b.z\nMOV t1, b\nend:",
     "MOV t1, a\nJMP.GE on, a.xy, b.xz\nJMP end\non:\nMOV t1, b\nend:"},
    {ztOpt_ZeroUninitializedVariables, "JMP.L on, a.x, 0.5\nMOV t2.x, b\non:\nADD t1, t2.x, t3",
     "MOV t2.x, 0.0\nJMP.L on, a.x, 0.5\nMOV t2.x, b\non:\nADD t1, t2.x, 0.0"},
    {ztOpt_UpdatePrecision, "MUL t2.dp, a.mp, 0.5\nADD t1.dp, t2.dp, k",
     "MUL t2.mp, a.mp, 0.5\nADD t1, t2.mp, k"},
};

TEST_F(LegacyPasses, MakeTheirChanges) {
    for (const auto& [pass, before, after] : kCases) {
        const LegacyShaderPtr shader = parse(before), expected = parse(after ? after : before);
        runLegacyPass(expected.get(), ztOpt_RemoveNOPs);
        EXPECT_EQ(keepsBehaviour(shader.get(), [&] { runLegacyPass(shader.get(), pass); }), "");
        EXPECT_EQ(dumpCode(shader.get()), dumpCode(expected.get())) << before;
    }
}

// What the random shaders do not reach.
TEST_F(LegacyPasses, TheWholeKeepsRareShapesRight) {
    const std::string head =
        "fragment\nattribute float4 a\nattribute float4 b\noutput float4 o = t1\n";
    const std::string shaders[] = {
        // A loop that is entered at its test and left from its body.
        head +
            "MOV t2, a\nMOV t5.x, 0.0\nJMP test\nbody:\nADD t2, t3, b\nADD t6.x, t5.x, 1.0\n"
            "MOV t5.x, t6.x\nJMP.G out, t5.x, 1.5\ntest:\nMOV t3, t2\nJMP.L body, t5.x, 9.0\n"
            "out:\nADD t1, t3, t2",
        // A constant argument of a function that starts with a loop.
        head +
            "MOV t2.x, 3.0\nCALL f\nADD t1, t3.x, a\nfunction f(in t2.x, out t3.x) {\nagain:\n"
            "SUB t3.x, t2.x, 1.0\nMOV t2.x, t3.x\nJMP.G again, t2.x, 0.0\nRET\n}",
        // A global that only indexes a target.
        head +
            "variable float4 v[2] = t4\nMOV t4, a\nMOV t5, a\nMOV i2.x, 1\nCALL f\nADD t1, t4, t5\n"
            "function f() {\nMOV t4[i2.x], b\nRET\n}",
        // Recursion that never happens.
        head +
            "MOV t1, a\nCALL f\nfunction f() {\nJMP.L out, a.x, 1000.0\nCALL f\nout:\nSIN t1, "
            "b\nRET\n}",
        // A load that must not become the address of the atomic.
        head +
            "storageblock data size(64)\nLOAD u2.x, data, 0\nI2F t1, u2.x\nADD u3.x, data, 4u\n"
            "MOV u4.x, u3.x\nATOMADD u5.x, u4.x, u2.x",
        "geometry\nuniform float4 k[2]\noutput float4 o = t1\nCALL twice\nfunction emit() {\n"
        "EMIT_VERTEX\nRET\n}\nfunction twice() {\nMOV t1, k\nCALL emit\nMOV t1, k[1]\nCALL "
        "emit\nRET\n}",
    };
    for (const std::string& text : shaders) {
        for (const uint32_t leftOut : {0u, uint32_t{ztOPTIMIZE_INLINE}}) {
            options[ztOPTION_NURCG_LEVEL] = ztNURCG_LEGACY;
            const LegacyShaderPtr shader = parseLegacy(text);
            shader->optimizationOption = ztOPTIMIZE_DEFAULT & ~ztOPTIMIZE_FOLD_LTC & ~leftOut;
            const auto optimize = [&] { ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), 0); };
            EXPECT_EQ(evaluate(shader.get()).error, "");
            EXPECT_EQ(keepsBehaviour(shader.get(), optimize), "");
        }
    }
}

TEST_F(LegacyPasses, PackingClosesGapsButNotInArrays) {
    const LegacyShaderPtr shader = parse(
        "variable struct s[2] { float4 p  float4 q } = t20\nMOV t20, a\nMOV t22, b\nMOV i40.x, "
        "2\nMOV t1, t20[i40.x]");
    EXPECT_EQ(
        keepsBehaviour(shader.get(), [&] { EXPECT_EQ(ztSHADER_PackRegister(shader.get()), 0); }),
        "");
    EXPECT_EQ(shader->tempRegCount, 6 + 2);
    EXPECT_EQ(ztSHADER_PackRegister(nullptr), 19);
}

TEST_F(LegacyPasses, LongRunsOfLoadsBecomeLoops) {
    for (const auto& [count, stride, isRolled] :
         {std::tuple{20, 4, false}, {21, 4, true}, {30, -4, false}}) {
        std::string code = "MOV i100.x, 3\n";
        for (int i = 0; i < count; ++i) {
            const std::string value = "i" + std::to_string(2 + i) + ".x";
            code += "LOAD " + value + ", data, " + std::to_string(128 + stride * i) + "\nSUB i" +
                    std::to_string(101 + i) + ".x, " + value + ", i" + std::to_string(100 + i) +
                    ".x\n";
        }
        const LegacyShaderPtr shader =
            parse(code + "I2F t1, i" + std::to_string(100 + count) + ".x");
        EXPECT_EQ(
            keepsBehaviour(shader.get(), [&] { runLegacyPass(shader.get(), ztOpt_RerollLoops); }),
            "");
        EXPECT_EQ(shader->codeCount < 20, isRolled) << count;
    }
}

TEST_F(LegacyPasses, DumpsShowTheDataFlow) {
    const LegacyShaderPtr shader =
        parse("MOV t2, a\nJMP.L on, a.x, 0.5\nMOV t2, b\non:\nADD t1, t2, t3");
    hepTestCaptureConsole();
    runLegacyPass(shader.get(), [](ztOPTIMIZER* optimizer) {
        TZC_TRY(ztOpt_BuildDataFlow(optimizer));
        dbg_dumpOptimizer(optimizer);
        return ztSTATUS_OK;
    });
    EXPECT_THAT(
        hepTestTakeConsole(),
        HasSubstr("     3: Users: output\n        Src 0: 0, 2\n        Src 1: undefined\n"));
}

// By the best of two runs; quadratic work would give 16.
TEST_F(LegacyPasses, TimeGrowsWithTheLength) {
    const auto timePerPiece = [](const std::string& piece, uint32_t count) {
        std::string code = "MOV t2, a\nhead:\n";
        for (uint32_t i = 0; i < count; ++i)
            for (const char letter : piece)
                code += letter == '#' ? std::to_string(10 + i) : std::string(1, letter);
        code +=
            "JMP.L head, t2.x, a.x\nMOV t1, t2\nfunction f(in t3, out t4) {\nSIN t5, t3\nADD t4, "
            "t5, b\nRET\n}";
        double best = 1e9;
        for (uint32_t run = 0; run < 2; ++run) {
            const LegacyShaderPtr shader = parse(code);
            shader->optimizationOption = ztOPTIMIZE_DEFAULT & ~ztOPTIMIZE_FOLD_LTC;
            const std::clock_t start = std::clock();
            EXPECT_EQ(ztOptimizeShader(shader.get(), nullptr), ztSTATUS_OK);
            best = std::min<double>(best, std::clock() - start);
        }
        return best / count;
    };
    for (const char* piece :
         {"JMP.L on#, t2.x, a.y\nMUL t#, t2, b\nADD t2, t#, a\non#:\nSIN t1, t2\n",
          "MOV t3, t2\nCALL f\nMOV t#, t4\nADD t2, t#, a\n",
          "MUL t#, t2, b\nADD t2, t#, a\nJMP.L head, t2.x, a.y\nSIN t1, t2\n"}) {
        const double ratio = timePerPiece(piece, 4000) / timePerPiece(piece, 250);
        EXPECT_LT(ratio, 4) << piece;
    }
}

}  // namespace
