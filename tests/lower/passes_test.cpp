// The lowering passes as a whole: random shaders, what they refuse, and what they report.
#include "bed/nur/random/shader.h"
#include "bed/refusal.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "lower/lowering.h"
#include "opt/judge.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// Looks through all functions and gives the name of the first opcode that the machine level does
// not have, or an empty string if there is none, so a failed comparison with "" prints the
// culprit.
std::string opcodeWithoutMachineForm(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            if (!opcodeInfo(inst->opcode).inMachineLevel) return NUR_OpcodeNames[inst->opcode];
        }
    }
    return "";
}

TEST(Lowering, RandomShadersKeepTheirMeaningDownToMachineForms) {
    const std::vector<std::string> chips = chipNames();
    for (uint32_t seed : seeds(80)) {
        // The seed decides the chip as well as the shader, so the seed and name in a failure
        // message are enough to find the case again.
        const std::string& name = chips[seed % chips.size()];
        const TZC_HW_CONFIG chip = useChip(name);
        // Without this feature the lowering leaves low level opcodes in place, as
        // LeavesTheLowLevelToTheLegacyCodeGenerator shows, and the check for machine forms could
        // not hold.
        if (!tzcHW_HasFeature(&chip, TZC_HW_FULL_LINKER)) continue;
        const ShaderPtr shader = makeRandomShader(seed, {.level = 4, .kills = seed % 4 == 0});
        // Taken before the compiler runs, because the passes change the shader in place.
        const Behaviour before = behaviourOf(shader.get());
        Compiler compiler(shader.get(), chip);
        // The hook holds a reference to before, which is declared ahead of the compiler and so
        // outlives it.
        compiler.alsoCheck = [&](NUR_Shader* after) { return difference(before, after); };
        ASSERT_EQ(lowerToMachine(compiler), "") << seed << " on " << name;
        ASSERT_EQ(opcodeWithoutMachineForm(shader.get()), "") << seed << " on " << name;
    }
}

constexpr char kVectors[] =
    "vec4 in a; vec4 in b; vec4 out d; ivec4 global i; sampler2D uniform tex;";

// So that nobody builds them again for the machine level.
TEST(Lowering, SpellsInstructionsOutWithoutLosingTheChains) {
    // The last case has a loop: the d that MAX reads comes from NORM the first time and from MAX
    // itself after the jump back, so its chains must lead to both.
    constexpr const char* kCases[] = {
        "NORM d.xyz, a.xyz",
        "MAX d, a, b \n MIN d.xy, d.xy, a.zw",
        "NORM d.xyz, a.xyz \n LABEL again: \n MAX d, d, b \n JMPC.lt again, d.x, a.x",
    };
    for (const char* code : kCases) {
        const ShaderPtr shader = shaderWith(kVectors, code);
        // Set by hand, since only two passes are run here and not the whole way down.
        shader->level = NUR_LEVEL_LOW;
        Compiler compiler(shader.get());
        for (const Pass& pass : {TZC_PASS(TZC_DCE), TZC_PASS(TZC_LL2MC)})
            ASSERT_EQ(compiler.run(pass), "") << code;
        EXPECT_TRUE(isDuValid(&compiler.pm.analyses.duInfo)) << code;
        EXPECT_EQ(checkUpkeep(compiler.pm.analyses, true), "") << code;
    }
    // 64-bit numbers have been taken apart before.
    expectOnRandomShaders(
        {.passes = {TZC_PASS(TZC_DCE), TZC_PASS(TZC_LL2MC)}, .isForKernels = false}, 100);
}

// Meaning alone would also be kept by doing nothing.
TEST(Lowering, GivesTheShortForms) {
    // RCP works on one component at a time, hence four for a vec4. RCP d.xy, d.yx needs the MOV
    // because it overwrites its source: from (2, 4) it must give (0.25, 0.5), but writing d.x
    // first would make d.y the reciprocal of 0.25, which is 4. COPY moves 16 bytes at a time, so
    // 80 bytes take five MOVs.
    constexpr const char* kCases[][2] = {
        {"RCP d, a", "RCP RCP RCP RCP"},
        {"RCP d, a.x", "RCP"},
        {"RCP d.xy, d.yx", "RCP RCP MOV"},
        {"SQRT d.x, d.x \n DIV d.x, 1.0, d.x", "RSQ"},
        {"DOT d.x, a.xyz, b.xyz", "DP3"},
        {"NORM d.xyz, a.xyz", "DP3 RSQ MUL"},
        {"JMPC.lt end, a.x, b.x \n MOV d, a \n LABEL end:", "CMOV"},
        {"JMPC.lt end, a.x, b.x \n KILL \n LABEL end:", "KILL"},
        {"JMPC.gt yes, a.x, b.x \n MOV d.x, 0.0 \n JMP end \n LABEL yes: \n MOV d.x, 1.0 \n LABEL "
         "end:",
         "SET"},
        {"TEXLD d, tex, a.xy, [lod, b.x]", "TEXLD_LOD"},
        {"COPY temp(20), temp(30), 80", "MOV MOV MOV MOV MOV"},
        {"MOV d, a \n JMPC.lt end, a.x, b.x \n LABEL end:", "MOV JMPC LABEL"},
    };
    for (const auto& [code, opcodes] : kCases) {
        const ShaderPtr shader = shaderWith(kVectors, code);
        Compiler compiler(shader.get());
        ASSERT_EQ(lowerToMachine(compiler), "");
        EXPECT_EQ(opcodesOf(shader.get()), opcodes) << code;
    }
}

// The process may have another one by now.
TEST(Lowering, GoesByTheChipOfTheRequest) {
    for (const bool hasFma : {false, true}) {
        const ShaderPtr shader = shaderWith(kVectors, "FMA d, a, b, a");
        TZC_HW_CONFIG chip = useChip();
        // The two calls set opposite values, and their order matters: the second leaves in chip
        // what the request asks for, and the opcodes must follow that one.
        setChipFeature(chip, TZC_HW_FMA, !hasFma);
        ztHW_SetFeature(&chip.caps, TZC_HW_FMA, hasFma);
        Compiler compiler(shader.get(), chip);
        ASSERT_EQ(lowerToMachine(compiler), "");
        EXPECT_EQ(opcodesOf(shader.get()), hasFma ? "FMA" : "MUL ADD");
    }
}

TEST(Lowering, LeavesTheLowLevelToTheLegacyCodeGenerator) {
    const ShaderPtr shader =
        shaderWith(kVectors, "DOT d.x, a, b \n TEXLD d, tex, a.xy \n MAX d, a, b \n DIV i, i, i");
    TZC_HW_CONFIG chip = useChip();
    setChipFeature(chip, TZC_HW_FULL_LINKER, false);
    Compiler compiler(shader.get(), chip);
    ASSERT_EQ(lowerToMachine(compiler), "");
    // Nothing is spelled out or split into components, although DOT and MAX would be on a chip
    // with the feature. Only the level moves on.
    EXPECT_EQ(opcodesOf(shader.get()), "DOT TEXLD MAX DIV");
    EXPECT_EQ(shader->level, NUR_LEVEL_LOW_LOWERED);
}

TEST(Lowering, TheSecondRunOnlySplits) {
    const ShaderPtr shader =
        shaderWith(kVectors, "MAX d, a, b \n MUL i.xy, i.zw, 3 \n FWIDTH d, a");
    // The level that a first run would leave behind.
    shader->level = NUR_LEVEL_LOW_LOWERED;
    Compiler compiler(shader.get());
    // This flag limits the pass to splitting: the integer MUL on two components becomes two, while
    // MAX and FWIDTH stay whole.
    uint32_t isScalarOnly = 1;
    ASSERT_EQ(compiler.run(TZC_PASS(TZC_LL2MC), 0, &isScalarOnly), "");
    EXPECT_EQ(opcodesOf(shader.get()), "MAX MUL MUL FWIDTH");
    // FWIDTH is still there, so the flag for the derivative in y is not set yet. The full run
    // below, which gets no flag, replaces it and sets that.
    EXPECT_FALSE(shader->flags2 & NUR_SHADERFLAG2_USES_DSY);
    ASSERT_EQ(compiler.run(TZC_PASS(TZC_LL2MC)), "");
    EXPECT_TRUE(shader->flags2 & NUR_SHADERFLAG2_USES_DSY);
}

// The code generator would take these, and lose a part of what they say.
TEST(Lowering, RefusesWhatItCannotLower) {
    const std::string declarations =
        "lvec2 global r; lvec2 global s; vec4 global a; short_P16 global h;"
        "uvec2 global selectors; sampler2D uniform tex;";
    // The option outlives this test, so it is put back to 0 below. The loop uses EXPECT and not
    // ASSERT, which would return early and leave the option on for later tests.
    ztGetOptimizerOption()[ztOPTION_CL_INT64_IN_NUR] = 1;
    // Several of these are close to accepted code. A lod alone gives TEXLD_LOD, but here an offset
    // comes with it, and selectors known only at run time work for a source of 8 parts but not for
    // these 16.
    for (const char* code : {"ADD r, r, s", "MOV r, s.neg", "CONVERT a.xy, s", "CONVERT r, a.xy",
                             "CONVERT selectors.sat, s", "SWIZZLE h, h, selectors, 0xffff",
                             "TEXLD a, tex, a.xy, [lod, 1.0] [offset, ivec2(1, 2)]"}) {
        const ShaderPtr shader = shaderWith(declarations, code, "CL:compute");
        Compiler compiler(shader.get(), useChip("opencl"));
        hepTestCaptureConsole();
        EXPECT_NE(lowerToMachine(compiler), "") << code;
        EXPECT_EQ(compiler.err, TZC_ERR_INVALID_DATA) << code;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA,
                                "no instruction for [A-Z]+ in the compute stage with "),
                  "")
            << code;
    }
    // Without the option even a plain 64-bit MOV has to be refused.
    ztGetOptimizerOption()[ztOPTION_CL_INT64_IN_NUR] = 0;
    const ShaderPtr shader = shaderWith(declarations, "MOV r, s", "CL:compute");
    Compiler compiler(shader.get(), useChip("opencl"));
    hepTestCaptureConsole();
    EXPECT_NE(lowerToMachine(compiler), "");
    hepTestTakeConsole();
}

uint32_t allocationsLeft;
void* allocateWhileAllowed(size_t size) {
    // The count is tested before it is lowered, so it stops at 0 instead of wrapping round, and
    // after the first refusal all later requests fail too.
    return allocationsLeft && allocationsLeft-- ? malloc(size) : nullptr;
}

TEST(Lowering, AFailedAllocationEndsThePass) {
    std::string code;
    // Ten rounds of code that grows when lowered, so that the pass has to ask for memory several
    // times.
    for (int i = 0; i < 10; ++i) code += "DIV i, i, i.yzwx \n ATAN d, a \n MOV d, t[i.x] \n";
    uint32_t allowed = 0;
    // Allows 0 allocations, then 1, then 2, until the lowering succeeds, so that each request is
    // once the first to fail. Each round builds a new shader, as a failed one may be half lowered.
    for (TZC_ERR result = TZC_ERR_OUT_OF_MEMORY; result == TZC_ERR_OUT_OF_MEMORY; ++allowed) {
        const ShaderPtr shader = shaderWith(kVectors + std::string("vec4[4] global t;"), code);
        Compiler compiler(shader.get());
        allocationsLeft = allowed;
        // Replaced only after the shader and the compiler exist, so that building them does not
        // use up the allowance.
        shader->pool.allocators.allocate = allocateWhileAllowed;
        (void)lowerToMachine(compiler);
        result = compiler.err;
        if (result == TZC_OK) {
            EXPECT_EQ(opcodeWithoutMachineForm(shader.get()), "");
        }
        ASSERT_TRUE(result == TZC_OK || result == TZC_ERR_OUT_OF_MEMORY) << result;
    }
    // The loop adds one more after the success, so this asks that at least 0, 1 and 2 allocations
    // were too few. Otherwise hardly any failure would have been tried.
    EXPECT_GT(allowed, 3u);
}

}  // namespace
