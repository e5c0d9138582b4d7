// What the evaluator makes of the types and resources beyond plain 32-bit numbers.
#include <gmock/gmock.h>

#include "bed/half.h"
#include "bed/nur/behaviour.h"
#include "bed/nur/text/shader_text.h"

namespace {

using Words = std::vector<uint32_t>;

// The output is unsigned, so the rows below compare raw bits whatever type computed them. The
// globals serve as scratch registers, among them ones of each unusual width.
constexpr char kHead[] = R"(VK:fragment
vec4 in layout(location=0) v;
ivec4 in layout(location=1) n;
uvec4 out layout(location=0) result;
vec4 global t;
vec4 global u;
vec4 global w;
hvec2 global h;
cvec4 global c;
char_P4 global p;
ushort_P4 global q;
lvec2 global l;
ivec8 global e;
struct Data { uvec4[2] words; }
struct Data buffer layout(std430 set=0 binding=0) data;
sampler2D[2] uniform layout(set=0 binding=1) tex;
sampler_2d_shadow uniform layout(set=0 binding=2) shadow;
iimage_2d uniform layout(set=0 binding=3) picture;
)";

EvalResult run(const std::string& code) {
    EvalInput input;
    input.values["v"] = evalFloats({1.5, -2, 0.25, 300});
    // Neither 300 nor 0x80 fits a signed byte, while -2 and 1 do, so one conversion shows both
    // wrapping and plain sign extension.
    input.values["n"] = {300, static_cast<uint32_t>(-2), 1, 0x80};
    input.memory["data"] = {0x04030201, 0x8877fe05, 3, 4, 5, 6, 7, 8};
    const std::string text = kHead + ("function @main(void)() {\n" + code + "\nRET\n}\n");
    return evaluate(readShader(text).get(), input);
}

// Undefined words are dropped, so a row that writes only result.xy expects two words, and a
// channel wrongly left undefined shows as a list that is too short.
Words resultOf(const std::string& code) {
    const EvalResult result = run(code);
    EXPECT_EQ(result.error, "") << code;
    Words words;
    if (!result.error.empty()) return words;
    for (const EvalWord& word : result.outputs.at("result")) {
        if (word.isDefined) words.push_back(word.bits);
    }
    return words;
}

TEST(EvalTypes, ComputeInTheirOwnWidth) {
    // The first row keeps the low byte of 300 (0x12c), which is 44, and reads 0x80 as -128. With
    // saturation both stop at 127. The packed sum adds 1 to the bytes 44, -2, 1 and -128 without a
    // carry between them, giving 0x8102ff2d. The load at byte 2 takes 3, 4, 5 and 0xfe across a
    // word boundary, the last becoming -2.
    const struct {
        const char* code;
        Words result;
    } kRows[] = {
        {"CONVERT c, n \n CONVERT ivec4 result, c", {44, 0xfffffffe, 1, 0xffffff80}},
        {"CONVERT c.sat, n \n ADDSAT c, c, c \n MOV result, c", {127, 0xfffffffc, 2, 127}},
        {"CONVERT ucvec4 result.sat.rtp, v", {2, 0, 1, 255}},
        {"CONVERT h, v.xy \n MUL h, h, half 2.0 \n MOV result.xy, h.neg", {0xc200, 0x4400}},
        {"CONVERT p, n \n ADD p, p, 1 \n MOV result.x, uint p", {0x8102ff2d}},
        {"MOV p, char_P4(1, -2, 3, 4) \n CONVERT q, p \n MOV result.xy, uvec2 q",
         {0xfffe0001, 0x00040003}},
        {"MOV p, char_P4(1, 2, 3, 4) \n SWIZZLE p, p, 0x0123, 0x7 \n MOV result.x, uint p",
         {0x04020304}},
        {"CONVERT l, n.xy \n MUL l, l, l.yyyy \n LONGLO result.xy, l \n LONGHI result.zw, l.xxxy",
         {0xfffffda8, 4, 0xffffffff, 0}},
        {"MOV e, ivec8(1, 2, 3, 4, 5, 6, 7, 8) \n ADD e, e, n.zzzz \n MOV result, ivec4 e[1]",
         {6, 7, 8, 9}},
        {"LOAD c, data, 2u \n MOV result, c", {3, 4, 5, 0xfffffffe}},
        {"LOAD l, data, 8u \n LONGHI result.xy, l", {4, 6}},
        {"MOV c, 9 \n STORE cvec2 c.xy, data, 3u, c \n LOAD result.xy, data, 0u",
         {0x09030201, 0x8877fe09}},
        {"IMG_WRITE ivec4 t, picture, ivec2(1, 3), n \n"
         "IMG_LOAD result.xy, picture, ivec2(2, 1), 0x5f \n IMG_READ result.z, picture, n \n"
         "IMG_HEIGHT result.w, picture",
         {300, 0xfffffffe, 0, 4}},
    };
    for (const auto& row : kRows) EXPECT_EQ(resultOf(row.code), row.result) << row.code;
}

TEST(EvalTypes, HalvesComeBackAsTheyWere) {
    // Bits are compared rather than values, so the patterns that are no number must survive too.
    for (uint32_t half = 0; half < 0x10000; ++half) ASSERT_EQ(floatToHalf(halfToFloat(half)), half);
    // The halves next to 1.0009 are 1 and about 1.00098. The nearest is the upper one, while the
    // second argument makes the conversion cut towards zero.
    EXPECT_EQ(floatToHalf(1.0009f), 0x3c01u);
    EXPECT_EQ(floatToHalf(1.0009f, true), 0x3c00u);
    // 65520 lies midway between the greatest half, 65504, and 65536, and rounds to infinity. Cut
    // towards zero, even -70000 stays at -65504.
    EXPECT_EQ(floatToHalf(65520.0f), 0x7c00u);
    EXPECT_EQ(floatToHalf(-70000.0f, true), 0xfbffu);
}

// Within a group all reads are one; no two groups give the same.
TEST(EvalTextures, AreTheSameInEveryFormAndDifferInEveryOperand) {
    // The forms agree through the values of v and n: n.z is 1 and picks tex[1], v.w is the level
    // 300, and dividing the doubled coordinates by 2 restores v.xy.
    const std::vector<std::vector<const char*>> groups = {
        {"TEXLD t, tex[0], v.xy", "TEXLD_PLAIN t, tex[0], v",
         "MUL u, v, 2.0 \n MOV u.z, 2.0 \n TEXLDPROJ t, tex[0], u.xyz"},
        {"TEXLD t, tex[1], v.xy", "LDARR sampler2D u, tex, n.z \n TEXLD t, sampler2D u, v.xy"},
        {"TEXLD t, tex[0], v.yx"},
        {"TEXLD t, tex[0], v.xy, [lod, 300.0]", "TEXLD_LOD t, tex[0], v, v.w",
         "TEXLDL t, tex[0], v"},
        {"TEXLD t, tex[0], v.xy, [bias, 300.0]", "TEXLDB t, tex[0], v"},
        {"TEXLD t, tex[0], v.xy, [offset, ivec2(1, 2)]",
         "ADD u.xy, v.xy, vec2(0.5, 2.0) \n TEXLD t, tex[0], u.xy"},
        {"ADD u, v, v.zzzz \n ADD w, v, v.xxxx \n TEXLD_G t, tex[0], v, u, w"},
        {"TEXLD_GATHER t, tex[0], v, 1"},
        {"TEXLD_GATHER t, tex[0], v, 2"},
        {"TEXLDPCF t, shadow, v.xyz", "TEXLD_PCF t, shadow, v, v.z",
         "TEXLD u, shadow.x, v \n SET.le t, v.zzzz, u"},
    };
    std::vector<EvalResult> firsts;
    for (const auto& group : groups) {
        const auto texel = [](const char* code) {
            return run(code + std::string("\n MOV result, t"));
        };
        const EvalResult first = texel(group[0]);
        // The first form is run again as well, so a read that does not repeat itself fails.
        for (const char* code : group) EXPECT_EQ(difference(first, texel(code)), "") << code;
        // The list grows only after this loop, so a group is never held against itself.
        for (const EvalResult& other : firsts) EXPECT_NE(difference(first, other), "") << group[0];
        firsts.push_back(first);
    }
}

// Each of the two invocations stores its own input in its own vertex, and after the barrier both
// read vertex 1. The sum is therefore 5 even for invocation 0, whose own input is 3. Index 1 of
// the array b begins at word 4 of the output.
TEST(EvalPatch, SharesItsOutputsBetweenTheInvocations) {
    const ShaderPtr shader = readShader(R"(VK:TC
output_vertices 2
int in gl_InvocationID;
vec4 in per_vertex layout(location=0) a;
vec4[2] out per_vertex layout(location=0) b;
float patch out layout(location=2) sum;
vec4 global t;
function @main(void)() {
    ATTR_LD t, a, gl_InvocationID, 0
    ATTR_ST vec4 b, gl_InvocationID, 1, t
    BARRIER
    ATTR_LD t, vec4 b, 1, 1
    MOV     sum, t.x
})");
    EvalInput input;
    input.values["a@0"] = evalFloats({3});
    input.values["a@1"] = evalFloats({5});
    const EvalResult result = evaluateGroup(shader.get(), groupInputs(shader.get(), input))[0];
    ASSERT_EQ(result.error, "");
    EXPECT_EQ(result.outputs.at("b@0")[4].asFloat(), 3);
    EXPECT_EQ(result.outputs.at("sum")[0].asFloat(), 5);
}

}  // namespace
