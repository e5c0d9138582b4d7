// Conversions between all kinds of numbers, and 64-bit integers, judged by meaning.
#include "lower/examples.h"
#include "lower/lowering.h"

using namespace tzc;

namespace {

// From each of the types to each of the others.
Examples conversions(const std::string& from, const std::string& to, const std::string& suffix,
                     Values values = Values::Any) {
    Examples examples;
    // Two marks are needed, because each() puts one word in place of every $. The outer loop fills
    // in the target and leaves #, which then becomes the $ of the inner loop. From ivec4 to vec4
    // this declares "vec4 t; ivec4 s", and six types against six give 36 examples.
    for (const PatternExample& outer :
         each(to, {"CONVERT t" + suffix + ", s", "$ t; # s", values})) {
        PatternExample inner = outer;
        inner.declarations = replaced(inner.declarations, "#", "$");
        for (const PatternExample& example : each(from, inner)) examples.push_back(example);
    }
    return inKernel(examples);
}

TEST(Patterns, Conversions) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    const std::string integers = "ivec4 uvec4 svec4 usvec4 cvec4 ucvec4";
    // What another type has written to the register
    for (const auto& [written, read] : {std::pair{"ucvec4", "cvec4"},
                                        {"cvec4", "ucvec4"},
                                        {"usvec4", "svec4"},
                                        {"ivec4", "usvec4"}}) {
        // The source is declared with one type and read as another, so the bits have to be taken
        // anew: a byte of 200 read as signed is -56. A value still extended the old way in the
        // register would come out wrong.
        for (const std::string to : {"ivec4", "usvec4", "svec4", "vec4"})
            EXPECT_RIGHT(judge, inKernel({{"CONVERT t, " + std::string(read) + " s",
                                           to + " t; " + written + " s"}}));
    }
    EXPECT_RIGHT(judge, conversions(integers, integers, ""));
    EXPECT_RIGHT(judge, conversions(integers, integers, ".sat"));
    EXPECT_RIGHT(judge, conversions("ivec4 usvec4 cvec4 bvec4", "vec4", ""));
    // Extreme input goes with .sat here, as saturation defines the result outside the range: 300.0
    // becomes 255 in an unsigned byte.
    EXPECT_RIGHT(judge, conversions("vec4", integers, ".sat", Values::Extreme));
    // OpenCL rounds towards zero by default on the way to an integer, so the empty word covers
    // that case. For 2.7 the four entries give 2, 3, 3 and 2.
    for (const std::string rounding : {"", ".rte", ".rtp", ".rtn"}) {
        EXPECT_RIGHT(judge, conversions("vec4", "ivec4 cvec4 char_P4", rounding));
        EXPECT_RIGHT(
            judge, conversions("vec4", "uvec4 svec4 uchar_P4", ".sat" + rounding, Values::Extreme));
    }
    // On the way to a floating type the default is to the nearest, so .rtz is listed instead of
    // .rte. Rounding matters even past the range: 70000.0 becomes infinity to the nearest, but
    // 65504 towards zero.
    for (const std::string rounding : {"", ".rtz", ".rtp", ".rtn"})
        EXPECT_RIGHT(judge, conversions("vec4", "hvec4", rounding, Values::Extreme));
    EXPECT_RIGHT(judge, conversions("hvec4", "vec4 ivec4 ucvec4", ""));
    EXPECT_RIGHT(judge, conversions("ivec4 usvec4 cvec4", "hvec4", ""));
    EXPECT_RIGHT(judge, inKernel({{"CONVERT t.sat, s.neg", "vec4 t; hvec4 s"},
                                  {"CONVERT t.sat, s.neg", "hvec4 t; vec4 s"}}));

    EXPECT_RIGHT(judge,
                 conversions("char_P4 ushort_P4 ivec4 cvec4 vec4", "uchar_P4 short_P4", ".sat"));
    EXPECT_RIGHT(judge, conversions("char_P4 ushort_P4", "uvec4 svec4 vec4 lvec4", ""));
    EXPECT_RIGHT(judge, conversions("half_P2", "short_P2", ""));
    // Source and target are one register, and the target is twice as wide. Eight bytes grow to
    // sixteen, so results written too early would destroy bytes that are still to be read.
    EXPECT_RIGHT(judge, inKernel({{"CONVERT t, uchar_P8 t", "ushort_P8 t"}}));
    EXPECT_RIGHT(judge, conversions("lvec4", "char_P4", ""));
    // The packed elements go to the enabled channels in order, with gaps between them: two to y
    // and w, three to x, z and w.
    EXPECT_RIGHT(judge,
                 inKernel({{"CONVERT d.yw, s", "char_P2 s"}, {"CONVERT i.xzw, s", "short_P3 s"}}));

    EXPECT_RIGHT(judge, conversions("ivec4 uvec4 cvec4 bvec4 ulvec4", "lvec4 ulvec4", ""));
    EXPECT_RIGHT(judge, conversions("ivec4 svec4 uvec4", "lvec4 ulvec4", ".sat"));
    EXPECT_RIGHT(judge, conversions("lvec4", "uvec4 cvec4", ""));
    for (const PatternList list :
         {floatIntConversions(), integerConversions(), floatConversions()}) {
        // The judge asks for a list by opcode. An empty list for the others keeps the question to
        // this one group of conversions.
        const auto family = [list](uint32_t opcode) {
            return opcode == NUR_OP_CONVERT ? list : PatternList();
        };
        EXPECT_EQ(judge.patternsNeverMatched(family), "");
    }
}

TEST(Patterns, PackedConversionsOfEveryLength) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    for (const std::string count : {"2", "3", "8", "16"}) {
        // The length is filled in first, so that conversions() gets finished type names; 3 gives
        // char_P3, ushort_P3 and ivec3. Length 4 is covered by the test of conversions above.
        const std::string types = replaced("char_P$ ushort_P$ ivec$", "$", count);
        EXPECT_RIGHT(judge, conversions(types, types, ""));
        EXPECT_RIGHT(judge, conversions("vec" + count, "uchar_P" + count, ".sat", Values::Extreme));
        EXPECT_RIGHT(judge, conversions("short_P" + count, "vec" + count, ""));
    }
}

// It moves bytes, and takes no rounding over from the conversion.
TEST(Patterns, ASwizzleHasNoModifiers) {
    const ShaderPtr shader =
        shaderWith("ivec4 global s; uchar_P4 global t;", "CONVERT t.rte, s", "CL:compute");
    ASSERT_EQ(Compiler(shader.get(), useChip("opencl")).run(TZC_PASS(TZC_LOWERM2L)), "");
    // at(0) throws if there is no SWIZZLE, so this line also shows that the conversion became one.
    // The .rte of the CONVERT must not have been copied to it.
    EXPECT_EQ(instsOfMain(shader.get(), NUR_OP_SWIZZLE).at(0)->dest->rounding, NUR_ROUND_NONE);
}

TEST(Patterns, LongIntegers) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    const std::string three = "lvec4 r; lvec4 s; lvec4 t";
    EXPECT_RIGHT(judge, inKernel(each("AND_BITWISE OR_BITWISE XOR_BITWISE", {"$ r, s, t", three})));
    // The constants need both halves: 0x123456789a is 0x12 above 0x3456789a, and the upper half of
    // -5 is all ones. LONGHI of 0x500000007 has to give 5, where the lower half would give 7.
    EXPECT_RIGHT(judge, inKernel({
                            {"NOT_BITWISE r, s", three},
                            {"XOR_BITWISE r, s, int64 0x123456789a; AND_BITWISE t, t, -5", three},
                            {"MOV r.xy, lvec2(0x1122334455, -2); OR_BITWISE s.x, t.y, us",
                             three + "; int64 uniform us"},
                            {"MOV_LONG r, u, v", three},
                            {"LONGLO u, s; LONGHI v, s; LONGHI w.x, int64 0x500000007", three},
                        }));
    EXPECT_EQ(judge.patternsNeverMatched(longPatterns), "");
}

}  // namespace
