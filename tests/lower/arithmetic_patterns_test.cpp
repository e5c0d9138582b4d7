// Arithmetic, functions and division, judged by meaning.
#include "lower/examples.h"

using namespace tzc;

namespace {

// The judge gathers matches over the whole test, and the last line expects that no row of the
// family was left out. An example taken out here can therefore fail the test although the others
// are still right.
TEST(Patterns, Arithmetic) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    EXPECT_RIGHT(judge, each("FLOOR CEIL SIGN FRAC", {"$ d, a"}));
    EXPECT_RIGHT(judge, inKernel({{"FRAC d, a"}}));
    // The mask sets how many components are summed: the word x gives DOT d.y, a.x, b.x and the
    // word xyzw gives DOT d.y, a.xyzw, b.xyzw.
    EXPECT_RIGHT(judge, each("x xy xyz xyzw", {"DOT d.y, a.$, b.$"}));
    // Several entries are near misses that must not be taken for the simpler form. When b.x is
    // written twice, a.z = 2 and a.w = 3 give 9 + 9 = 18, not 4 + 9 = 13. With 0.5 as the lower
    // bound, a = 0.2 ends as 0.5, where a clamp to 0 and 1 would give 0.2. One 0.5 within a vector
    // has the same effect on a single channel, so each component of a constant counts.
    EXPECT_RIGHT(judge, {
                            {"SIGN j, i"},
                            {"MULLO k, i, j"},
                            {"SUB d, 0.0, a; SUB j, 0, i"},
                            {"CROSS d.xyz, a.xyz, b.xyz"},
                            {"GETEXP i, a; GETMANT j, a", "", Values::Positive},
                            {"MUL b.x, a.z, a.z; MUL c.y, a.w, a.w; ADD d.z, b.x, c.y"},
                            {"MUL b.x, a.z, a.z; MUL b.y, a.w, a.w; ADD d.z, b.y, b.x"},
                            {"MUL b.x, a.z, a.z; MUL b.x, a.w, a.w; ADD d.z, b.x, b.x"},
                            {"MUL b.x, a.y, a.y; MAD d.w, a.zzzx, a.zzzx, b.x"},
                            {"MUL j.x, i.y, i.y; MAD k.x, i.x, i.x, j.x"},
                            {"MAX b, a, 0.0; MIN d, b, 1.0"},
                            {"MAX b.xy, a.zw, 0.0; MIN d.yz, b.yx, 1.0"},
                            {"MAX b, 0.0, a; MIN d, b, 1.0"},
                            {"MAX a, a, 0.0; MIN d, a, 1.0"},
                            {"MAX b, a, 0.5; MIN d, b, 1.0"},
                            {"MAX b, a, 0.0; MIN d, b, 1.0.neg"},
                            {"MAX b, a, 0.0; MIN d, b, vec4(1.0, 1.0, 1.0, 1.0).neg"},
                            {"MAX j, i, ivec4(0, 0, 0, 0); MIN k, j, ivec4(1, 1, 1, 1)"},
                            {"MAX b, a, vec4(0.0, 0.0, 0.0, 0.0); "
                             "MIN d, b, vec4(1.0, 1.0, 1.0, 1.0)"},
                            {"MAX b, a, vec4(0.0, 0.0, 0.5, 0.0); "
                             "MIN d, b, vec4(1.0, 1.0, 1.0, 1.0)"},
                            {"MUL b.x, us[0].x, us[0].x; MAD d.x, us[1].x, us[1].x, b.x",
                             "vec4[2] uniform us"},
                        });
    // The argument narrows the question to one family, because the same table also serves the
    // functions, divisions and conversions that other tests cover.
    EXPECT_EQ(judge.patternsNeverMatched(arithmeticPatterns), "");
}

TEST(Patterns, Functions) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    EXPECT_RIGHT(judge, each("SIN COS ATAN", {"$ d, a", "", Values::Real}));
    // ASIN and ACOS have no real value outside -1 to 1, so these examples need narrower input than
    // SIN and COS.
    EXPECT_RIGHT(judge, each("TAN ASIN ACOS", {"$ d, a", "", Values::Unit}));
    EXPECT_RIGHT(judge, inKernel({{"LOG2 d, a", "", Values::Positive}}));
    // The pairs of SQRT and reciprocal differ in which register holds the root. For a.x = 4 the
    // root is 2 and the reciprocal 0.5; where d takes the reciprocal, a or b still has to hold 2.
    // In RCP d, b just b.x is a root, so the other channels must be reciprocals of what b held
    // before.
    Examples positive = {
        {"LOG2 d, a"},
        {"POW d, a, b"},
        {"POW d, a, 2.0; POW c.xy, a, 4.0"},
        {"POW d, a, 3.0; POW a, a, 5.0; MOV c, a"},
        {"MUL b, a, 0.05; TANPI d, b"},
        {"SQRT a.xy, a.xy; DIV a.xy, 1.0, a.xy"},
        {"SQRT a.xy, a.xy; DIV d.xy, 1.0, a.xy"},
        {"SQRT b.xy, a.xy; DIV d.xy, 1.0, b.xy"},
        {"SQRT a.xy, a.xy; RCP a.xy, a.xy"},
        {"SQRT a.xy, a.xy; RCP d.xy, a.xy"},
        {"SQRT b.xy, a.xy; RCP d.xy, b.xy"},
        {"SQRT b.x, a.z; RCP d, b"},
        {"SQRT b.x, a.z; RCP d.yz, b.x"},
    };
    // The loop goes by reference, since a copy would leave the examples in the list with their
    // default values.
    for (PatternExample& example : positive) example.values = Values::Positive;
    EXPECT_RIGHT(judge, positive);
    // No application is listed for these; accuracy_test.cpp runs their rows.
    EXPECT_EQ(judge.patternsNeverMatched(functionPatterns), "SIN 1, COS 1, TAN 1");
}

TEST(Patterns, Division) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    EXPECT_RIGHT(judge, each("a 1.0", {"DIV d, $, b", "", Values::Real}));
    // The second DIV overwrites its own divisor. With d.y = 2 and d.w = 8 the result is 1 and 4;
    // reading d.y again after it was written would leave 8 in d.w.
    EXPECT_RIGHT(judge, each("b.z 3.0", {"DIV d.xyz, a, $; DIV d.yw, d, d.y", "", Values::Real}));
    EXPECT_RIGHT(judge, {{"REM d, a, b", "", Values::Real}, {"REM k, i, j"}});
    const std::string types =
        "char_P2 uchar_P3 char_P4 uchar_P8 char_P16 short_P2 ushort_P3 "
        "short_P4 short_P8 ushort_P16";
    // The mark stands in the declarations here, so the word char_P2 declares r, s and t alike as
    // char_P2.
    const std::string three = "$ r; $ s; $ t";
    EXPECT_RIGHT(judge, inKernel(each(types, {"DIV r, s, t", three, Values::Small})));
    EXPECT_RIGHT(judge, inKernel(each("char_P3 char_P8 uchar_P16 short_P8",
                                      {"MOD s, s, t", three, Values::Small})));
    EXPECT_RIGHT(judge, inKernel(each("char_P4 char_P8 char_P16", {"MOD r, s, char 7", three})));
    EXPECT_EQ(judge.patternsNeverMatched(divisionPatterns), "");
}

TEST(Patterns, ChannelByChannel) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsB);
    EXPECT_RIGHT(judge, each("RCP RSQ SQRT EXP2 FIX", {"$ d, a", "", Values::Positive}));
    EXPECT_RIGHT(judge, each("DIV MOD", {"$ d, a, b", "", Values::Real}));
    // The swizzle and the constant have to be split together: u.y is made from v.z and 5, u.z from
    // v.y and 7.
    EXPECT_RIGHT(judge, each("DIV MOD", {"$ k, i, j; $ u.yz, v.xzy, uvec4(3, 5, 7, 9)"}));
    EXPECT_EQ(judge.patternsNeverMatched(), "");
}

// These have been split already, so a changed example may be none that the set can meet.
TEST(Patterns, ScalarForms) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsC);
    // The last field is the meaning. It repeats the code with its $, and each() fills in both, so
    // the two stay equal for every opcode.
    const auto fixed = [](const std::string& code, const std::string& declarations = "") {
        return PatternExample{code, declarations, Values::Real, code};
    };
    EXPECT_RIGHT(judge, each("FIX SINPI COSPI", fixed("$ d.y, a.z; $ d.z, d.y")));
    EXPECT_RIGHT(judge, each("DIV MOD", fixed("$ d.y, a.z, b.x.neg; $ d.z, a.x, 0.7")));
    EXPECT_RIGHT(judge, each("DIV MOD", fixed("$ r.y, s.z, s.x", "ivec4 mp r; ivec4 mp s")));
    EXPECT_RIGHT(judge, {fixed("DIV d.z, a.x, vec2(3.0, 0.3).y"),
                         fixed("PRE_LOG2 d.x, a.y.abs"),
                         {"CONVERT j, i"}});
    EXPECT_EQ(judge.patternsNeverMatched(), "");
}

TEST(Patterns, IntegerDivision) {
    PatternJudge judge(_tzcLOWER_GetM2LDivModPatterns, NUR_LEVEL_MIDDLE_LOWERED);
    EXPECT_RIGHT(judge, each("DIV MOD", {"$ k, i, j"}));
    EXPECT_RIGHT(judge, each("DIV MOD", {"$ w, u, v"}));
    // Signedness decides the result: the bits 0xFFFFFFFE divided by 2 are -1 when signed and
    // 2147483647 when unsigned. Mixed operands show which of the two is chosen.
    EXPECT_RIGHT(judge, each("DIV MOD", {"$ k, u, v; $ w, i, j; $ l, u, i; $ m, i, v"}));
    EXPECT_RIGHT(judge, each("DIV MOD", {"$ k, i, 7.neg"}));
    EXPECT_RIGHT(judge, each("DIV MOD", {"$ r, s, 7u", "uvec4 mp r; uvec4 mp s", Values::Small}));
    // Powers of two, and reciprocals of each size
    const std::string numbers = "1 2 3 4 5 7 10 641 1073741824 2147483647";
    for (const char* opcode : {"DIV", "MOD"}) {
        const std::string code = opcode;
        EXPECT_RIGHT(judge, each(numbers, {code + " k, i, $; " + code + " l.yz, i, -$"}));
        EXPECT_RIGHT(judge, each(numbers, {code + " k, i.abs, $; " + code + " l.x, i.y.neg, $"}));
        EXPECT_RIGHT(judge, each(numbers, {code + " w, u, $u"}));
        EXPECT_RIGHT(judge, each(numbers, {code + " k, u, $u; " + code + " w, i, $"}));
    }
    // Both divisors are above 2147483648, so an unsigned quotient can be no more than 1, and taken
    // as signed they would be negative.
    EXPECT_RIGHT(judge, each("DIV MOD", {"$ w, u, 4294967295u; $ v, u, 2147483649u"}));
    // The OR sets the upper 28 bits, which leaves w between 4294967280 and 4294967295, close to
    // the divisor on either side. Low bits of 10 or more give the quotient 1, smaller ones 0.
    EXPECT_RIGHT(judge, each("DIV MOD", {"OR_BITWISE w, u, 4294967280u; $ v, w, 4294967290u"}));
    EXPECT_RIGHT(
        judge, each("DIV MOD", {"$ r, s, t", "uvec4 lp r; uvec4 lp s; uvec4 lp t", Values::Small}));
    // 65543 is 65536 + 7 and needs more than 16 bits. Cut down to 16 it would be 7, and 100
    // divided by it would give 14 instead of 0.
    EXPECT_RIGHT(judge,
                 each("DIV MOD", {"$ r, s, 65543u", "uvec4 mp r; uvec4 mp s", Values::Small}));
    // A result of medium precision says nothing of what is divided.
    EXPECT_RIGHT(judge, each("DIV MOD", {"$ r, u, v", "uvec4 mp r"}));
    EXPECT_EQ(judge.patternsNeverMatched(), "");
}

}  // namespace
