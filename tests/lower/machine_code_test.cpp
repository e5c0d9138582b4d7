// What the patterns make must also mean the same to the chip, where an instruction has one type for
// all operands and values lie in whatever channels they were given.
#include "lower/examples.h"

namespace {

TEST(Patterns, ComputeTheSameInMachineCode) {
    // An example is code, then extra declarations, then the kind of values to try. The kind
    // follows the domain of the functions: asin is defined only from -1 to 1, and sqrt only from
    // 0.
    const Examples graphics = {
        {"DIV k, i, j; MOD w, u, v"},
        {"ASIN d, a; TAN e, a; ATAN c, b", "", Values::Unit},
        {"POW d, a, b; MOD c, a, b; SQRT b.xy, a.yx", "", Values::Positive},
        {"CROSS d.xyz, a.yzw, b.xyz; SIGN j, i; CEIL c, a"},
        {"ANY q.y, p.xyz; ALL q.z, p.xy; COMPARE.lt_uq d, a, b"},
        {"JMPC.lt end, i.x, j.y; MOV d, c; LABEL end:; BITINSERT w, u, v, n.z, m.y"},
        {"STARR s[0].yz, n.y, a; LDARR d, s[0], m.z; LDARR e, us[0], n.x",
         "vec4[3] s; vec4[3] uniform us"},
        {"TEXLDPCFPROJ d.x, tex, a, [dpdx, b.yz] [dpdy, c.wx]", "sampler_2d_shadow uniform tex",
         Values::Positive},
    };
    // Types of different widths meet here. A uchar of 200 must be widened before it is added to
    // itself, to give 400 and not 144, and a float of 300 converted to uchar with saturation gives
    // 255.
    const Examples kernels = inKernel({
        {"ANY j.y, s; ALL j.z, s; ANY j.w, t", "char_P3 s; short_P16 t"},
        {"DIV r, s, t", "char_P16 r; char_P16 s; char_P16 t", Values::Small},
        {"CONVERT t.sat, s; CONVERT r, t", "vec8 s; uchar_P8 t; ivec8 r", Values::Extreme},
        {"CONVERT t, s; ADD t, t, t; CONVERT j.xzw, r", "uchar_P8 s; short_P8 t; ushort_P3 r"},
        {"CONVERT t.rte, s; CONVERT r.rte, t", "ivec4 s; ushort_P4 t; char_P4 r"},
        {"CONVERT s, p", "lvec4 s"},
        {"SUBSAT t, s, char_P4 3; SUBSAT r, r, ushort_P4 70", "char_P4 s; char_P4 t; ushort_P4 r"},
        {"CONVERT t.sat, s; CONVERT d.yw, r", "ushort_P4 s; char_P4 t; short_P2 r"},
        {"STORE lvec4 temp(900).yzw, mem_BaseAddr.x, 40, s; LOAD t.xw, mem_BaseAddr.x, 48;"
         "CONVERT s, i",
         "lvec4 s; lvec4 t"},
    });
    // Without the extended instructions two take the place of one.
    const Examples pairs = inKernel(
        each("short ushort", {"MAD r, s, t, r; MADSAT t, s, r, t", "$_P4 r; $_P4 s; $_P4 t"}));
    // No table of patterns is given, since this test asks only about finished machine code.
    PatternJudge judge(nullptr);
    for (const char* chip : {"full", "trigonometry-in-pi"}) {
        EXPECT_EQ(judge.complaintAboutMachineCode(graphics, chip), "");
    }
    for (const char* chip : {"full", "unified"}) {
        EXPECT_EQ(judge.complaintAboutMachineCode(kernels, chip), "");
        // The parentheses make a string first, as two plain character pointers cannot be added.
        // The number after the dash names the feature that the chip is to lack.
        const std::string without = chip + ("-" + std::to_string(TZC_HW_EXTENDED_INSTS));
        EXPECT_EQ(judge.complaintAboutMachineCode(pairs, without), "");
    }
}

TEST(Patterns, NormalizeIntoAnyChannels) {
    PatternJudge judge(nullptr);
    for (const char* chip : {"full", "trigonometry-in-pi"}) {
        // Two results share d, so the write to w must leave y and z alone. A single number
        // normalizes to its sign: -4 gives -1.
        EXPECT_EQ(
            judge.complaintAboutMachineCode(
                {{"NORM d.yz, a.xxyy; NORM d.w, a.z; NORM e.xzw, b", "", Values::Real}}, chip),
            "");
    }
}

}  // namespace
