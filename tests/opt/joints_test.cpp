/*
 * Tests the pass that puts joints into a shader, instructions which gather the many definitions of
 * a register so that later reads see few. Long generated shaders are judged, their joints counted
 * and their longest def-use chain measured, before and after other passes. Two smaller tests check
 * that joints survive passes that rewrite registers, and that dead ones are removed.
 */
#include "analysis/def_use/joints.h"

#include "bed/program/stage.h"
#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_JOINTS);

// The piece, with its number for every #.
std::string repeated(const std::string& piece, uint32_t count) {
    std::string all;
    for (uint32_t i = 0; i < count; ++i) {
        for (const char c : piece) c == '#' ? all += std::to_string(i) : all += c;
    }
    return all;
}

uint32_t jointCount(const NUR_Shader* shader) {
    uint32_t count = 0;
    for (const NUR_Inst* inst : tzc::AllInsts(shader)) count += tzc::isJoint(inst);
    return count;
}

// How many definitions reach one source, at most.
size_t longestChain(NUR_Shader* shader) {
    Compiler compiler(shader);
    EXPECT_EQ(compiler.run(TZC_PASS(TZC_DCE)), "");
    const TZC_DU_INFO* du = &compiler.pm.analyses.duInfo;
    size_t longest = 0;
    for (uint32_t index = 0; index < tzc::usageCount(du); ++index)
        longest = std::max(longest, tzc::defIndexesOf(tzc::usageAt(du, index)).size());
    return longest;
}

// Without joints, chains would grow with the length. Each if may be skipped, so 1 + 2 * 300 = 601
// definitions could reach the last MOV of the first shape. In the third, a store through an
// unknown index replaces no earlier one for certain, so stores pile up; the mask 3 keeps the index
// inside the four elements.
const std::string kShapes[] = {
    // ifs in a row
    "MOV t, a;" +
        repeated("JMPC.lt l#, a.x, #.0; ADD t, t.yzwx, b; ADD t.xy, t.zw, a; LABEL l#:;", 300) +
        "MOV o, t",
    // loops in a row
    "MOV t, a; AND_BITWISE k.x, i.x, 3;" +
        repeated("MOV l.x, 0; LABEL l#:; JMPC.ge e#, l.x, k.x; ADD t, t.yzwx, b; ADD l.x, l.x, 1;"
                 "JMP l#; LABEL e#:;",
                 250) +
        "MOV o, t",
    // an array that is written through an index
    repeated("AND_BITWISE k.x, i.x, 3; STARR arr, k.x, a; LDARR t, arr, 2; ADD a, t, b;", 300) +
        "MOV o, a",
};

TEST(Joints, KeepChainsShortInLongShaders) {
    for (const std::string& code : kShapes) {
        SCOPED_TRACE(code.substr(0, 80));
        const ShaderPtr shader = smallShader(code);
        ASSERT_EQ(judge(shader.get(), {kPass}), "");
        const uint32_t count = jointCount(shader.get());
        EXPECT_GT(count, 0u);
        EXPECT_EQ(judge(shader.get(), {kPass}), "");
        EXPECT_EQ(jointCount(shader.get()), count) << "the second run finds nothing to do";
        EXPECT_LT(longestChain(shader.get()), 150u);
        EXPECT_EQ(judge(shader.get(), {TZC_PASS(TZC_SIMP), TZC_PASS(TZC_CPP), TZC_PASS(TZC_PH),
                                       TZC_PASS(TZC_LCSE), TZC_PASS(TZC_VEC)}),
                  "");
        // The same code again, this time as the source text of a whole shader for the full
        // compile.
        std::string lines = code;
        std::ranges::replace(lines, ';', '\n');
        EXPECT_EQ(compilesRight(std::string("VK:fragment\nlevel 6") + kSmallShaderHead +
                                "\nfunction @main(void)() {\n" + lines + "\n}"),
                  "");
    }
}

// A joint that read another register than it writes would be a move, and tie the two together.
TEST(Joints, ReadNoRegisterThatOthersAreGiven) {
    const std::string codes[] = {
        "MUL t, a, b; MOV t, t; ADD o, t, a; MUL t, a, b; ADD p, t, b",
        "ADD t.x, a.x, b.x; MOV t.x, t.x; MUL o, t.x, a; ADD t.x, a.y, b.x; MUL p, t.x, b",
    };
    for (const std::string& code : codes) {
        SCOPED_TRACE(code);
        const ShaderPtr shader = smallShader(code);
        for (NUR_Inst* inst : tzc::AllInsts(shader.get())) {
            // These two bits turn the written MOV t, t into a joint, as the assertion below
            // confirms. t is computed again later, which tempts the passes to give one side of the
            // joint another register.
            if (inst->opcode == NUR_OP_MOV) inst->isKept = inst->isFullDef = 1;
        }
        ASSERT_EQ(jointCount(shader.get()), 1u);
        EXPECT_EQ(judge(shader.get(), {TZC_PASS(TZC_LCSE), TZC_PASS(TZC_VEC)}), "");
        EXPECT_EQ(jointCount(shader.get()), 1u);
    }
}

TEST(Joints, GoWithWhatNobodyReads) {
    // The added MOV overwrites o, so everything computed in t is dead, and the joints have to go
    // with it.
    const ShaderPtr shader = smallShader(kShapes[0] + "; MOV o, b");
    ASSERT_EQ(judge(shader.get(), {kPass, TZC_PASS(TZC_DCE)}), "");
    EXPECT_EQ(jointCount(shader.get()), 0u);
}

}  // namespace
