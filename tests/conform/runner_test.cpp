// The runner of cases tells right from wrong, in each way that a result reaches a probe.
#include <gmock/gmock.h>

#include "conform/script.h"
#include "legacy.h"

using namespace conform;

namespace {

// Each passes when it is 0.5 that stands for the @.
const char* const kCases[] = {
    R"([vertex shader]
uniform mat2[2] turns = mat2[2](mat2(0.0, 0.0, 0.0, 0.0), mat2(1.0, 2.0, @, 4.0));
uniform mat2 same = mat2(1.0);
uniform int which;
void main() {
    gl_Position = gl_ModelViewProjectionMatrix * gl_Vertex;
    gl_FrontColor = vec4((same * turns[which][1]).x);
}
[fragment shader]
void main() { gl_FragColor = gl_Color; }
[test]
clear color 0 0 1 0
clear
ortho
uniform int which 1
draw rect 10 10 20 20
uniform int which 0
draw rect 20 20 20 20
probe rect rgba (10, 10, 10, 20) (0.5, 0.5, 0.5, 0.5)
probe rgb 25 25 0 0 0
probe rgb 9 10 0 0 1)",

    R"([require]
SIZE 10 20
[vertex shader]
attribute vec2 place;
varying float across;
void main() { gl_Position = vec4(place, 0, 1); across = place.x; }
[fragment shader]
varying float across;
void main() {
    if (gl_FragCoord.y > 10.0) discard;
    gl_FragColor = vec4(across, gl_FragCoord.xy / 10.0, @);
}
[vertex data]
place/float/2
-1 -1
1 -1
1 1
-1 1
[test]
draw arrays GL_TRIANGLE_FAN 0 4
probe rgba 8 2 0.7 0.85 0.25 0.5
relative probe rect rgba (0, 0.5, 1, 0.5) (0, 0, 0, 0))",

    R"([vertex shader]
attribute vec4 corner;
void main() { gl_Position = corner; gl_FrontColor = gl_Color * @; }
[test]
color 0.5 1 0 1
draw rect -1 -1 2 2
probe all rgb 0.25 0.5 0)",

    R"([vertex shader]
noperspective out float across;
void main() {
    gl_Position = gl_Vertex * (2 + gl_Vertex.x);
    across = gl_Vertex.x * @;
}
[fragment shader]
noperspective in highp float across;
void main() {
    gl_FragColor = vec4(across, dFdx(across) * 125, dFdy(across), 1);
}
[test]
draw rect 0.5 0 0.496 0.996
probe rgba 188 126 0.25 0.5 0 1
draw rect 0.792 -0.5 0.008 0.5
probe rgba 224 124 0.4 0.5 0 1)",

    R"([vertex shader passthrough]
[tessellation control shader]
layout(vertices = 4) out;
patch out float shade;
void main() {
    gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
    gl_TessLevelOuter = float[](1, 1, 1, 1);
    gl_TessLevelInner = float[](1, 1);
    shade = @;
}
[tessellation evaluation shader]
layout(quads) in;
patch in float shade;
out float given;
void main() {
    gl_Position = gl_in[int(gl_TessCoord.x + 2 * gl_TessCoord.y)].gl_Position;
    given = shade;
}
[geometry shader]
layout(triangles) in;
layout(triangle_strip, max_vertices = 3) out;
in float given[];
out float passed;
void main() {
    for (int i = 0; i < 3; i++) { gl_Position = gl_in[i].gl_Position; passed = given[i]; EmitVertex(); }
}
[fragment shader]
#extension GL_ARB_arrays_of_arrays : require
in float passed;
void main() { float shades[1][1] = {{passed}}; gl_FragColor = vec4(shades[0][0]); }
[test]
draw rect patch -1 -1 2 2
probe all rgb 0.5 0.5 0.5)",

    R"([vertex shader]
uniform float shades[] = float[](1.0, @);
void main() {
    gl_Position = gl_Vertex + vec4(gl_InstanceID, 0, 0, 0);
    gl_FrontColor = vec4(shades[gl_InstanceID]);
}
[fragment shader]
void main() { gl_FragColor = gl_Color; }
[test]
draw instanced rect 2 -1 -1 1 2
relative probe rect rgb (0, 0, 0.5, 1) (1, 1, 1)
relative probe rect rgb (0.5, 0, 0.5, 1) (0.5, 0.5, 0.5))",

    R"([compute shader]
layout(local_size_x = 3) in;
writeonly uniform image2D picture;
uniform vec2 shade;
void main() { imageStore(picture, ivec2(gl_GlobalInvocationID), shade.xyxy); }
[test]
uniform int picture 1
uniform vec2 shade 0.25 @
texture rgbw 1 (7, 2) GL_RGBA8
image texture 1 GL_RGBA8
fb tex 2d 1
compute 2 2 1
probe rect rgb (0, 0, 6, 2) (0.25, 0.5, 0.25)
probe rgb 6 0 0 1 0)",
};

// Only the first @ is replaced, in a copy of the text. A text without one makes replace() throw,
// since find() then returns a position beyond the end.
Verdict runWith(const Setup& setup, std::string text, const char* value) {
    return runCase(text.replace(text.find('@'), 1, value), setup);
}

// Runs a text with the right value and with one that is 0.02 off, through both doors and in both
// precisions. The text must hold one @ and pass when 0.5 stands there.
void expectThatItTellsASmallDifference(const char* text) {
    frontend::legacy::installCompilers();
    for (const Door door : {linkAsVulkan, linkAsOpenGl}) {
        for (const bool isMedium : {false, true}) {
            const conform::Setup setup = {.door = door, .isMedium = isMedium};
            const Verdict right = runWith(setup, text, "0.5");
            EXPECT_EQ(right.outcome, Outcome::Passed) << right.reason << right.details << text;
            // The reason is compared and not just the outcome, so a text that fails to compile or
            // link does not count as a difference that was seen. Some texts shrink the difference:
            // 0.5 times 0.52 is 0.26, where 0.25 is wanted.
            EXPECT_EQ(runWith(setup, text, "0.52").reason, "another colour") << text;
        }
    }
}

TEST(Runner, ASmallDifferenceIsWrong) {
    // The value takes another route in each text: the initialiser of a matrix, the alpha of a
    // fragment, a factor of a vertex colour, an input interpolated without perspective, a patch
    // output that passes a geometry shader, an array indexed by instance, and a uniform that a
    // compute shader stores in an image.
    for (const char* text : kCases) expectThatItTellsASmallDifference(text);
}

// As much as the precision needs, and no more.
TEST(Runner, MediumPrecisionWidensWhatAShaderTolerates) {
    // The shader does the comparison itself, with a tolerance of 0.00001. Halves near 1.1 are
    // about 0.001 apart, so the product of two rounded numbers can miss 1.43 by more than that,
    // and the runner has to widen the tolerance for the case to pass.
    const std::string head = R"([fragment shader]
uniform vec2 given;
uniform float expected;
uniform float tolerance;
void main() {
    gl_FragColor = vec4(abs(given.x * given.y - expected) <= tolerance);
}
[test]
uniform float tolerance 0.00001
)";
    // The first product is right but for rounding. The second is 0.07 off, which no rounding of
    // halves explains. The third needs 1000000, and the largest half is 65504, so the precision is
    // to blame and not the translation.
    const std::pair<const char*, Outcome> cases[] = {
        {"uniform vec2 given 1.1 1.3\nuniform float expected 1.43", Outcome::Passed},
        {"uniform vec2 given 1.1 1.3\nuniform float expected 1.5", Outcome::Wrong},
        {"uniform vec2 given 1000 1000\nuniform float expected 1000000", Outcome::TooFine},
    };
    for (const auto& [uniforms, outcome] : cases) {
        const Verdict verdict = runCase(
            head + uniforms + "\ndraw rect -1 -1 2 2\nprobe all rgba 1 1 1 1", {.isMedium = true});
        EXPECT_EQ(verdict.outcome, outcome) << uniforms << verdict.reason << verdict.details;
    }
}

TEST(Runner, MediumIntegersHaveSixteenBits) {
    // The head ends inside the [test] section, so that each case can add its own commands. A later
    // value of a uniform replaces an earlier one, which lets a case bring its own expected number
    // in place of 7.
    const std::string head = R"([fragment shader]
uniform int given;
uniform int expected;
void main() { gl_FragColor = vec4(EXPRESSION == expected); }
[test]
uniform int expected 7
)";
    // 7000 fits in sixteen bits and 8000 / 1000 is plainly 8, not 7. The 7 of 0x70000000 lies in
    // the upper half, which sixteen bits lose, so that case is too fine. 26 << 13 is 212992,
    // beyond sixteen bits, yet the OpenGL door is to get it exactly: one more is wrong and not
    // excused.
    const std::tuple<const char*, const char*, Outcome, Door> cases[] = {
        {"given / 1000", "7000", Outcome::Passed, linkAsVulkan},
        {"given / 1000", "8000", Outcome::Wrong, linkAsVulkan},
        {"given >> 28", "0x70000000", Outcome::TooFine, linkAsVulkan},
        {"given << 13", "26\nuniform int expected 212992", Outcome::Passed, linkAsOpenGl},
        {"given << 13", "26\nuniform int expected 212993", Outcome::Wrong, linkAsOpenGl},
    };
    for (const auto& [expression, given, outcome, door] : cases) {
        std::string text = head;
        text.replace(text.find("EXPRESSION"), 10, expression);
        const Verdict verdict = runCase(
            text + "uniform int given " + given + "\ndraw rect -1 -1 2 2\nprobe all rgba 1 1 1 1",
            {.door = door, .isMedium = true});
        EXPECT_EQ(verdict.outcome, outcome) << expression << verdict.reason << verdict.details;
    }
}

// As if the compiler took for medium what the text wants to be high.
TEST(Runner, HighPrecisionHasNoExcuse) {
    // Halves from 2048 on are 2 apart, so 2048 + 0.25 stays 2048 and the difference comes out as
    // 0. Floats hold 2048.25 and give the 0.25 that the probe wants.
    const auto caseWith = [](const std::string& precision) {
        return Case("[fragment shader]\nuniform " + precision + R"( float given;
void main() {
    )" + precision + R"( float sum = given + 0.25;
    gl_FragColor = vec4(sum - given);
}
[test]
uniform float given 2048
draw rect -1 -1 2 2
probe all rgba 0.25 0.25 0.25 0.25)");
    };
    const Case medium = caseWith("mediump"), high = caseWith("highp");
    // One program, linked from the mediump text, is judged against both cases. Its colours are the
    // same each time, so only the precision that the text asks for can turn too fine into wrong.
    const auto program = linkAsVulkan(medium, {.isMedium = true});
    EXPECT_EQ(judgeMedium(medium, *program).outcome, Outcome::TooFine);
    EXPECT_EQ(judgeMedium(high, *program).outcome, Outcome::Wrong);
}

// Both doors must come to the same outcome. This is the one place here that sets isStrict, and the
// tests about undefined results and the order of invocations go through it.
void expectOnBothDoors(const std::string& text, Outcome outcome) {
    frontend::legacy::installCompilers();
    for (const Door door : {linkAsVulkan, linkAsOpenGl}) {
        const Verdict verdict = runCase(text, {.door = door, .isStrict = true});
        EXPECT_EQ(verdict.outcome, outcome)
            << (door == linkAsOpenGl) << verdict.reason << verdict.details << text;
    }
}

TEST(Runner, ColorsThatNoRuleDefinesAreNotWrong) {
    // Since which and none are 0, open is never set, and list[0] is 0.5 + 0.125 = 0.625. The
    // defined results miss the wanted 0.3 and are wrong: 0.625, a division of 1.0 by 0, and 1 <<
    // 31. The others rest on an unset variable, an index out of range, 0 / 0, a root of -1, pow(0,
    // 0), an integer division by 0, a shift by 32 or a float too large for an int.
    const std::pair<const char*, Outcome> cases[] = {
        {"open", Outcome::NotTranslated},
        {"open > 0.0 ? 0.1 : 0.2", Outcome::NotTranslated},
        {"list[which + 7]", Outcome::NotTranslated},
        {"list[which]", Outcome::Wrong},
        {"none / none", Outcome::NotTranslated},
        {"none / none > 0.5 ? 0.1 : 0.2", Outcome::NotTranslated},
        {"min(none / none, 0.2)", Outcome::NotTranslated},
        {"sqrt(none - 1.0)", Outcome::NotTranslated},
        {"pow(none, none)", Outcome::NotTranslated},
        {"1.0 / none", Outcome::Wrong},
        {"3 / which", Outcome::NotTranslated},
        {"1 << which + 32", Outcome::NotTranslated},
        {"1 << which + 31", Outcome::Wrong},
        {"int(none + 1e20)", Outcome::NotTranslated},
    };
    for (const auto& [red, outcome] : cases) {
        expectOnBothDoors(std::string(R"([fragment shader]
uniform int which;
uniform float none;
void main() {
    float open, list[3] = float[3](0.5, 0.625, 0.75);
    if (which > 0) open = list[which];
    list[which] += 0.125;
    gl_FragColor = vec4()") + red +
                              R"(, 1, 0, 1);
}
[test]
uniform int which 0
uniform float none 0
draw rect -1 -1 2 2
probe all rgba 0.3 1 0 1)",
                          outcome);
    }
}

TEST(Runner, RightColorsThatNoRuleDefinesAreLuck) {
    // Here the probe wants 0, which the first and the last expression may well give, but only by
    // chance, as they use an unset variable or 0 / 0. The second never takes the branch with open,
    // because none is 0, so its 0 is earned and passes.
    const std::pair<const char*, Outcome> cases[] = {
        {"open * 0.0", Outcome::NotTranslated},
        {"none == 0.0 ? 0.0 : open", Outcome::Passed},
        {"max(none / none, 0.0)", Outcome::NotTranslated},
    };
    for (const auto& [red, outcome] : cases) {
        expectOnBothDoors(std::string(R"([fragment shader]
uniform float none;
void main() {
    float open;
    if (none > 0.0) open = 1.0;
    gl_FragColor = vec4()") + red +
                              R"(, 1, 0, 1);
}
[test]
uniform float none 0
draw rect -1 -1 2 2
probe all rgba 0 1 0 1)",
                          outcome);
    }
}

TEST(Runner, TheOrderOfInvocationsIsNobodysFault) {
    // Four invocations run, and own goes from 0 to 3. When all store to pixel 0, the last one
    // decides. When each has its own pixel, pixel 0 surely gets 0. Reading the neighbour's sum, 1
    // for 0 and 0 for 1, depends on who is first, until barrier() makes sure that all have
    // written; pixel 0 then surely gets 1. No order gives the 0.3 of the probe.
    const std::pair<const char*, Outcome> cases[] = {
        {"imageStore(picture, ivec2(0), vec4(0.125 * own));", Outcome::NotTranslated},
        {"imageStore(picture, ivec2(own, 0), vec4(0.125 * own));", Outcome::Wrong},
        {"sums[own] = own; imageStore(picture, ivec2(own, 0), vec4(sums[own ^ 1]));",
         Outcome::NotTranslated},
        {"sums[own] = own; barrier(); imageStore(picture, ivec2(own, 0), vec4(sums[own ^ 1]));",
         Outcome::Wrong},
    };
    for (const auto& [code, outcome] : cases) {
        expectOnBothDoors(std::string(R"([compute shader]
layout(local_size_x = 4) in;
writeonly uniform image2D picture;
shared int sums[4];
void main() {
    int own = int(gl_LocalInvocationID.x);
    )") + code + R"(
}
[test]
uniform int picture 1
texture rgbw 1 (4, 1) GL_RGBA8
image texture 1 GL_RGBA8
fb tex 2d 1
compute 1 1 1
probe rgb 0 0 0.3 0.3 0.3)",
                          outcome);
    }
}

TEST(Runner, HalvesInPlaceOfFloatsMayBeAsExactAsTheyAre) {
    // With given at 0.875, the first comes to 0.21875 but for the rounding of its factors, which
    // the tolerance of 1e-7 alone would not allow. Halves from 4096 on are 4 apart, so the second
    // loses the 0.875 that floats would keep. The third is 0.4375, twice what is expected, and has
    // no excuse.
    const std::pair<const char*, Outcome> cases[] = {
        {"given * 0.33 - given * 0.08", Outcome::Passed},
        {"(given + 4096.0) - 4096.0", Outcome::TooFine},
        {"given * 0.5", Outcome::Wrong},
    };
    for (const auto& [expression, outcome] : cases) {
        // The expected number follows from the outcome: 0.875 for the expression that should
        // return its input, and 0.21875, a quarter of it, for the others.
        const Verdict verdict = runCase(std::string(R"([fragment shader]
uniform float given, expected, tolerance;
void main() {
    float off = distance()") + expression + R"(, expected);
    gl_FragColor = vec4(off <= tolerance);
}
[test]
uniform float given 0.875
uniform float expected )" + (outcome == Outcome::TooFine ? "0.875" : "0.21875") +
                                            R"(
uniform float tolerance 1e-7
draw rect -1 -1 2 2
probe all rgba 1 1 1 1)",
                                        {.hasHalves = true});
        EXPECT_EQ(verdict.outcome, outcome) << expression << verdict.reason << verdict.details;
    }
}

// Only the runner has whole quads.
TEST(Runner, NeighboursInAQuadSeeEachOther) {
    // The conditions are written for the probed pixel, 8 13. Its quad spans 8 to 9 and 12 to 13,
    // so its horizontal neighbour is at x + 1 and its vertical one at y - 1. Invocation 3 is pixel
    // 9 13, and invocation 0 shares the x of the probed pixel. Shifting 9 and 13 by 28 sets the
    // top bit, so the numbers have to cross as unsigned ones.
    const char* const text = R"([fragment shader]
#extension GL_KHR_shader_subgroup_quad : require
void main() {
    vec2 own = gl_FragCoord.xy * 1.1, across = subgroupQuadSwapHorizontal(own);
    bvec3 first = bvec3(
        across == vec2(gl_FragCoord.x + 1, gl_FragCoord.y) * 1.1,
        subgroupQuadSwapVertical(own).y == (gl_FragCoord.y - 1) * 1.1,
        subgroupQuadSwapDiagonal(int(own.x * 1e6)) == int((gl_FragCoord.x + 1) * 1.1 * 1e6));
    bvec3 second = bvec3(
        subgroupQuadBroadcast(uvec2(gl_FragCoord.xy) << 28, 3u) == uvec2(9, 13) << 28,
        subgroupQuadBroadcast(own.x, 0u) == own.x, subgroupQuadSwapHorizontal(across) == own);
    gl_FragColor = vec4(all(first) && all(second));
}
[test]
draw rect -1 -1 2 2
probe rgba 8 13 1 1 1 1)";
    for (const bool isLegacy : {false, true}) {
        const Verdict verdict = isLegacy ? runCase(text, {.door = linkAsOpenGl}) : runCase(text);
        EXPECT_EQ(verdict.outcome, Outcome::Passed) << verdict.reason << verdict.details;
    }
}

// All floats are 0.3, but for the last two numbers of `several`.
const char* const kTruths[] = {
    "a == 0.3 && b == c && distance(b, c) == 0.0 && copy == a",
    "a <= c.x && a >= c.z && !(copy < a) && !(copy > a) && step(b.x, c.y) == 1.0",
    "row[which] - row[2] == 0.0 && row[0] - row[2] == 0.0 && row[which - 1] - row[which] == 0.0",
    "copy - a == 0.0 && a - copy == 0.0 && chosen - a == 0.0 && chosen == row[which]",
    "a - 0.3 == 0.0 && 0.3 - row[which] == 0.0 && row[which] >= 0.3 && a <= 0.3",
    "several - numbers == vec3(0) && several == numbers && vec3(a, several.yz) == numbers",
    "vec3(row[which], several.yz) - numbers == vec3(0)",
    "large == 40000u && large + none == 40000u && uvec2(large, none) == uvec2(40000u, 0u)",
    "large != 40000u ? false : ~none == 0xffffffffu && none - 1u > 0xfffffff0u",
    "uvec2(~none, large) == uvec2(0xffffffffu, 40000u)",
};

// Whether the one is read from a constant register or not, and rounded on the way.
TEST(MediumPrecision, KeepsEqualNumbersEqual) {
    frontend::legacy::installCompilers();
    // As which is 1, copy takes c.x and chosen takes the constant 0.3, but the compiler cannot
    // know that. No half is exactly 0.3, so the truths hold only when both sides are rounded alike
    // or not at all. 40000 is too large for a signed number of sixteen bits, though not for an
    // unsigned one.
    const std::string head = R"([fragment shader]
uniform float a;
uniform vec3 b, c, several;
uniform float row[3];
uniform int which;
uniform uint large, none;
void main() {
    vec3 numbers = vec3(0.3, 0.1, 0.7);
    float copy = which == 0 ? b.y : c.x, chosen = which == 1 ? 0.3 : 0.7;
    gl_FragColor = vec4()";
    const std::string tail = R"();
}
[test]
uniform float a 0.3
uniform vec3 b 0.3 0.3 0.3
uniform vec3 c 0.3 0.3 0.3
uniform vec3 several 0.3 0.1 0.7
uniform float row[0] 0.3
uniform float row[1] 0.3
uniform float row[2] 0.3
uniform int which 1
uniform uint large 40000
uniform uint none 0
draw rect -1 -1 2 2
probe all rgba 1 1 1 1)";
    for (const char* truth : kTruths) {
        for (const char* chip : {"full", "full-22", "unified"}) {
            // Levels 0 to 2 go through the OpenGL door. 3 is no level but stands for the Vulkan
            // door, which is then given none.
            for (const uint32_t level : {0, 1, 2, 3}) {
                const conform::Setup setup = {
                    .door = level == 3 ? linkAsVulkan : linkAsOpenGl,
                    .chip = chip,
                    .level = level == 3 ? std::nullopt : std::optional(level),
                    .isMedium = true};
                const Verdict verdict = runCase(head + truth + tail, setup);
                EXPECT_EQ(verdict.outcome, Outcome::Passed)
                    << truth << " " << chip << " " << level << verdict.reason << verdict.details;
            }
        }
    }
}

// Desktop OpenGL lets the stages differ, and only an output can be invariant.
TEST(Runner, FragmentsSayHowTheyAreInterpolated) {
    // The first two give no level and no door, and the second has the stages apart. The number
    // printed on a failure is an index into this list.
    const conform::Setup ways[] = {{},
                                   {.isApart = true},
                                   {.door = linkAsOpenGl},
                                   {.door = linkAsOpenGl, .level = ztNURCG_NUR},
                                   {.door = linkAsOpenGl, .level = ztNURCG_LEGACY}};
    for (const conform::Setup& way : ways) {
        // The fragment shader's own words decide. The probe lies at three quarters of the height,
        // where y is 2 * 0.75 - 1 = 0.5. So between must be interpolated although the vertex
        // shader calls it flat, and last must be the 1 of a single vertex although only the
        // fragment shader calls it flat.
        const Verdict verdict = runCase(R"([vertex shader]
flat out float between;
out float last;
invariant out float same;
void main() {
    gl_Position = gl_Vertex;
    between = last = same = gl_Vertex.y;
}
[fragment shader]
in float between;
flat in float last;
in float same;
void main() { gl_FragColor = vec4(between, last, same, 1); }
[test]
draw rect -1 -1 2 2
relative probe rgba (0.5, 0.75) (0.5, 1, 0.5, 1))",
                                        way);
        EXPECT_EQ(verdict.outcome, Outcome::Passed) << &way - ways << verdict.reason;
    }
}

TEST(Runner, WhatItDoesNotKnowDoesNotPass) {
    const std::string shader = "[fragment shader]\nvoid main() { gl_FragColor = vec4(1); }\n";
    // Each text is a good shader with one thing added that the runner cannot take: a command, a
    // probe, a section, an initialiser with two numbers for a vec3, or a declaration that breaks
    // off.
    const std::pair<std::string, const char*> cases[] = {
        {shader + "[test]\nblend GL_ONE", "the command blend"},
        {shader + "[test]\nprobe depth 0 0 1", "this kind of probe"},
        {shader + "[vertex program]", "the section [vertex program]"},
        {shader + "uniform vec3 v = vec3(1.0, 2.0);", "this initialiser of a uniform"},
        {shader + "void", "text that glslang or clang does not take"},
    };
    for (const auto& [text, reason] : cases) {
        const Verdict verdict = runCase(text);
        EXPECT_EQ(verdict.outcome, Outcome::NotTranslated) << text;
        // The reason has to name the obstacle, so a text turned down for something else fails
        // here.
        EXPECT_EQ(verdict.reason, reason);
    }
}

TEST(Objects, DeclareWhatTheOtherDefines) {
    // The source has braces that are no function bodies: those of the struct and of the if inside
    // f. Neither may end or begin a body.
    const frontend::Source whole = {
        frontend::Stage::Fragment,
        "struct S { int a; };\nint f(S s) {\nif (true) { }\nreturn 1; }\n"
        "void main() { f(S(1)); }\nint b;"};
    const std::vector<frontend::Source> objects = asObjects({&whole, 1});
    ASSERT_EQ(objects.size(), 2);
    // The first object keeps main and only declares f. The two line breaks of the body that was
    // taken out stay, so that what follows keeps its line numbers.
    EXPECT_EQ(objects[0].text,
              "struct S { int a; };\nint f(S s) ;\n\n\nvoid main() { f(S(1)); }\nint b;");
    // The second keeps f. Its main is declared under another name, because an object that only
    // lends functions must not claim the entry point.
    EXPECT_EQ(
        objects[1].text,
        "struct S { int a; };\nint f(S s) {\nif (true) { }\nreturn 1; }\nvoid notMain() ;\nint b;");
}

TEST(VulkanDoor, TellsWhichPixelsOnlyHelp) {
    // The rectangle covers pixels 2 3, 2 4 and 2 5. In the quad of 2 3, the pixels to the right
    // and below only help, so both derivatives are 1. In the quad of 2 4, the one above, 2 5, is
    // drawn as well, so only the horizontal derivative is 1. Pixels that only help never reach the
    // target, hence the red of 0.
    const Verdict verdict = runCase(R"([fragment shader]
void main() {
    float helps = float(gl_HelperInvocation);
    gl_FragColor = vec4(helps, abs(dFdx(helps)), abs(dFdy(helps)), 1);
}
[test]
draw rect ortho 2 3 1 3
probe rgba 2 3 0 1 1 1
probe rgba 2 4 0 1 0 1)");
    EXPECT_EQ(verdict.outcome, Outcome::Passed) << verdict.reason << verdict.details;
}

TEST(VulkanDoor, LetsVariablesShareALocationWithoutNamingComponent0) {
    // Both arrays take locations 0 and 1, rgb with three components and alpha with the fourth. The
    // outputs share location 0 in the same manner, red first and rest from component 1. With index
    // 1 the second elements arrive, 0.25 0.5 0.75 and 1, while the first ones are all 0.
    const Verdict verdict = runCase(R"([vertex shader]
layout(location = 0) out vec3 rgb[2];
layout(location = 0, component = 3) out float alpha[2];
void main() {
    gl_Position = gl_Vertex;
    rgb = vec3[](vec3(0), vec3(0.25, 0.5, 0.75));
    alpha = float[](0, 1);
}
[fragment shader]
layout(location = 0) in vec3 rgb[2];
layout(location = 0, component = 3) in float alpha[2];
layout(location = 0) out float red;
layout(location = 0, component = 1) out vec3 rest;
uniform int index;
void main() {
    red = rgb[index].r;
    rest = vec3(rgb[index].gb, alpha[index]);
}
[test]
uniform int index 1
draw rect -1 -1 2 2
probe all rgba 0.25 0.5 0.75 1)");
    EXPECT_EQ(verdict.outcome, Outcome::Passed) << verdict.reason << verdict.details;
}

TEST(Runner, UniformsReachTheirBlocks) {
    // Location 4 is which[1], as the array starts at 3, so lights[1] is read. The script gives its
    // matrix by columns, and turns[1][0].y is the second number, the @. Ignoring row_major on the
    // way into the block would swap it with the 0. The 0.25 belongs to lights[0], which the index
    // of the block array keeps apart.
    expectThatItTellsASmallDifference(R"([fragment shader]
layout(row_major) uniform Light { float shade; mat2 turns[2]; } lights[2];
uniform Plain { vec2 pair; };
layout(location = 3) uniform int which[2];
void main() { gl_FragColor = vec4(lights[which[1]].turns[1][0].y, pair, lights[0].shade); }
[test]
uniform int 4 1
uniform vec2 pair 0.75 1
ubo array index 0
uniform float Light.shade 0.25
ubo array index 1
uniform mat2 Light.turns[1] 0.125 @ 0 1
draw rect -1 -1 2 2
probe all rgba 0.5 0.75 1 0.25)");
}

// Each fragment counts itself.
TEST(Runner, BuffersKeepWhatShadersStore) {
    // The 44 bytes hold scale and ten marks, one for each column. Each draw covers 5 columns by 10
    // rows, so two draws add 100 to the counter's 7. The counter comes second in its buffer, at
    // byte 4. A drawn column gets 2 * 10 * 3 = 60: byte 20 is marks[4], the last one drawn, and
    // byte 24 is marks[5], which stays 0.
    expectThatItTellsASmallDifference(R"([require]
SIZE 10 10
[fragment shader]
layout(binding = 2) buffer Sums { float scale; uint marks[]; } sums;
layout(binding = 1) uniform atomic_uint others, counter;
void main() {
    atomicCounterIncrement(counter);
    sums.marks[uint(gl_FragCoord.x)] += 3u;
    gl_FragColor = vec4(sums.scale);
}
[test]
ssbo 2 44
ssbo 2 subdata float 0 @
atomic counter buffer 1 2
atomic counter 1 1 7
draw rect -1 -1 1 2
draw rect -1 -1 1 2
probe rgba 3 3 0.5 0.5 0.5 0.5
probe atomic counter buffer 1 4 == 107
probe atomic counter buffer 1 0 != 1
probe ssbo uint 2 20 == 60
probe ssbo uint 2 24 == 0)");
}

TEST(Runner, TexturesHoldWhatTheyWereGiven) {
    // With which at 1 the sampler is that of unit 2, whose 8 texels of width give 8 / 32 = 0.25;
    // unit 1 would give 0.5. The level of 1.5 blends two levels of the miptree half and half, so
    // its green of 0.5 shows that the mipmap filter was set.
    expectThatItTellsASmallDifference(R"([fragment shader]
uniform sampler2D maps[2], small;
layout(binding = 3) uniform sampler2DShadow depths;
uniform int which;
void main() {
    gl_FragColor = vec4(texture(maps[which], vec2(0.75, 0.25)).r,
                        texture(depths, vec3(0.25, 0.5, 0.5)),
                        textureLod(small, vec2(0.5), 1.5).g, textureSize(maps[which], 0).x / 32.0);
}
[test]
uniform int maps[0] 1
uniform int maps[1] 2
uniform int which 1
uniform int small 4
texture rgbw 1 (16, 16)
texture checkerboard 2 0 (8, 4) (0, 0, 0, 0) (@, 0, 0, 0)
texture shadow2D 3 (9, 9)
texparameter 2D compare_func greater
texture miptree 4
texparameter 2D min nearest_mipmap_linear
draw rect -1 -1 2 2
probe all rgba 0.5 1 0.5 0.25)");
}

TEST(Runner, PixelsChooseTheLevelOfATexture) {
    // The first coordinate moves by a quarter of the texture from pixel to pixel, so its level
    // depends on the neighbours. The second is the same everywhere and reads layer 2, the last of
    // three.
    expectThatItTellsASmallDifference(R"([fragment shader]
uniform sampler2D tex;
uniform sampler2DArray layers;
uniform float shade;
void main() {
    gl_FragColor = vec4(texture(tex, gl_FragCoord.xy / 4.0).g,
                        texture(layers, vec3(0.5, 0.5, 2)).b, shade, 0);
}
[test]
uniform int layers 1
uniform float shade @
texture miptree 0
texture rgbw 2DArray 1 (4, 4, 3)
draw rect -1 -1 2 2
probe all rgba 1 1 0.5 0)");
}

TEST(Runner, FragmentsWriteImagesAndTextures) {
    // The target gets the colour as yzwx, which is 0.5 0 1 1, and the image gets it in order, so a
    // mix-up of the two shows. Textures 3 and 2 are then probed in turn. Texture 1 belongs to
    // pictures[0], which nothing writes, and must still be white in its corner.
    constexpr char kText[] = R"([fragment shader]
uniform vec4 color;
writeonly uniform image2D pictures[2];
void main() {
    imageStore(pictures[1], ivec2(gl_FragCoord.xy), color);
    gl_FragColor = color.yzwx;
}
[test]
uniform int pictures[0] 1
uniform int pictures[1] 2
texture rgbw 1 (8, 8)
texture rgbw 2 (8, 8)
texture rgbw 3 (8, 8)
uniform vec4 color 1 @ 0 1
fb tex 2d 3
draw rect -1 -1 2 2
probe all rgba 0.5 0 1 1
fb tex 2d 2
probe all rgba 1 0.5 0 1
fb tex 2d 1
probe rgba 7 7 1 1 1 1)";
    for (const Door door : {linkAsVulkan, linkAsOpenGl}) {
        const Verdict right = runWith({.door = door}, kText, "0.5");
        EXPECT_EQ(right.outcome, Outcome::Passed) << right.reason << right.details;
        EXPECT_EQ(runWith({.door = door}, kText, "0.52").reason, "another colour");
    }
}

TEST(OpenGlDoor, SetsTheNumbersOfAStructThatHasASampler) {
    // The sampler lies between the two numbers of the struct, and only the second element is set.
    // The green comes from texture 3 at the given place and the alpha from power, so each member
    // has to arrive in lights[1] on its own.
    const Verdict verdict = runCase(R"([fragment shader]
struct Light { float power; sampler2D map; vec2 at; };
uniform Light lights[2];
uniform int which;
void main() {
    vec4 color = texture(lights[which].map, lights[which].at);
    gl_FragColor = vec4(color.rgb, lights[which].power);
}
[test]
texture rgbw 3 (8, 8)
uniform int which 1
uniform int lights[1].map 3
uniform vec2 lights[1].at 0.75 0.25
uniform float lights[1].power 0.5
draw rect -1 -1 2 2
probe all rgba 0 1 0 0.5)",
                                    {.door = linkAsOpenGl});
    EXPECT_EQ(verdict.outcome, Outcome::Passed) << verdict.reason << verdict.details;
}

// Floats stand for them there, in what the front end writes and in what the driver sets.
TEST(OpenGlDoor, RunsIntegersOnChipsWithoutAny) {
    frontend::legacy::installCompilers();
    // The expression becomes the red of the colour and has to come to 1, or to true, which
    // converts to 1. The uniform no is not set by the script and keeps its initial value, false.
    const auto run = [](const std::string& expression, uint32_t level) {
        return runCase(R"([fragment shader]
uniform int seven, table[4];
uniform bool yes, no;
uniform uint one;
int sum(int last) {
    int total = 0;
    for (int i = 0; i <= last; i++) total += table[i];
    return total;
}
void main() { gl_FragColor = vec4()" +
                           expression +
                           R"(, 0, 0, 1); }
[test]
uniform int seven 7
uniform int table[0] 5
uniform int table[1] -9
uniform int table[2] 3
uniform int table[3] 40
uniform bool yes 1
uniform uint one 1
draw rect -1 -1 2 2
probe all rgba 1 0 0 1)",
                       {.door = linkAsOpenGl, .chip = "basic", .level = level});
    };
    // These show where floats must act as integers. 7 / 3 is 2, so the sum is 5 - 9 + 3 = -1.
    // int(2.9) picks table[2], the 3, where rounding would pick 40. -7 / 2 is -3, where a floor
    // would give -4, and int(-3.5) + 4 is 1. 40 / 5 must be 8 and 40 % 5 must be 0, with no error
    // left over from the division.
    const char* const held[] = {
        "sum(seven / 3) == -1",
        "table[int(2.9)] - 2",
        "-seven / 2 == -3 && seven / -7 == -1 && table[3] / 5 == 8",
        "table[3] % seven == 5 && table[3] % 5 == 0 && seven % 4 == 3",
        "(yes ^^ no) && (no || yes) && !no",
        "all(equal(ivec2(seven, -9), ivec2(7, table[1])))",
        "float(seven) / 7.0",
        "int(-float(seven) / 2.0) + 4",
        "max(seven, table[3]) - 39 * abs(-1)",
    };
    for (const char* expression : held)
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR}) {
            const Verdict verdict = run(expression, level);
            EXPECT_EQ(verdict.outcome, Outcome::Passed)
                << expression << " at level " << level << ": " << verdict.reason << verdict.details;
        }
    // Floats cannot stand in for these: they work on single bits, need unsigned wrapping, or use
    // 0x1000001, which is 2^24 + 1 and has no exact float. They must be turned down and not
    // guessed, even where the answer would be 1, as for seven & 1.
    for (const char* expression : {"seven & 1", "seven << 1", "seven + 0x1000001", "one - 1u",
                                   "floatBitsToInt(float(seven))", "findLSB(seven)"})
        EXPECT_EQ(run(expression, ztNURCG_LEGACY).outcome, Outcome::NotTranslated) << expression;
}

}  // namespace
