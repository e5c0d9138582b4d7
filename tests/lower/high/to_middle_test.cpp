/*
 * Puts small shaders through the pass TZC_HL2ML and checks that they still compute the same. A
 * shader is a few lines of code set into a fixed fragment shader, or comes from a random
 * generator; it is brought to level 2 and then lowered in place. The result is judged by comparing
 * it with its own behaviour before the pass, with a second shader written by hand in the lowered
 * form, or with known numbers. Complaints travel as strings throughout, and an empty one means
 * success. Where the dumped text is examined too, it shows that the instructions the pass replaces
 * are gone, which equal behaviour alone would not prove.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "bed/nur/behaviour.h"
#include "bed/nur/passes.h"
#include "bed/nur/random/shader.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "lower/lowering.h"
#include "nur/views.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// A failed ASSERT leaves only this function, not the test that called it, so a caller goes on with
// a shader that may be half lowered and can report further failures after the first.
void lower(NUR_Shader* shader) {
    Compiler compiler(shader);
    ASSERT_EQ(compiler.compileTo(2), "");
    ASSERT_EQ(compiler.run(TZC_PASS(TZC_HL2ML)), "");
}

// The code afterwards.
std::string expectSameWhenLowered(NUR_Shader* shader) {
    // EXPECT rather than ASSERT, because this function returns a string and ASSERT compiles only
    // in functions that return void. The text is therefore returned, and checked by the caller,
    // even when the behaviour differed.
    EXPECT_EQ(keepsBehaviour(shader, [&] { lower(shader); }), "");
    return dumpShader(shader);
}

// Locations 0 to 2 of the inputs and location 0 of the outputs are taken, so an output among the
// extra declarations needs another location. The extra declarations are global, and the code
// becomes the whole body of main.
ShaderPtr withCode(const std::string& code, const std::string& declarations = "") {
    return readShader(R"(VK:fragment
        vec4 in layout(location=0) a;
        vec4 in layout(location=1) b;
        vec4 in layout(location=2) c;
        vec4 out layout(location=0) result;)" +
                      declarations + "\nfunction @main(void)() {\n" + code + "\n}");
}

TEST(ToMiddle, KeepsWhatRandomShadersDo) {
    for (uint32_t seed : seeds(60)) {
        SCOPED_TRACE(seed);
        // The random shader is a temporary that lives until the end of this statement, long enough
        // for the lowering; only the text outlasts it. Even seeds ask for phis and odd ones do
        // not, so both kinds are covered.
        const std::string code =
            expectSameWhenLowered(makeRandomShader(seed, {.phis = seed % 2 == 0}).get());
        EXPECT_THAT(code, Not(HasSubstr("INTRINSIC")));
    }
}

TEST(ToMiddle, FunctionsOfOneNumberAgreeWithTheMathLibrary) {
    // The ends catch formulas that hold only near zero. In floats, 5000 * 5000 + 1 rounds to
    // 25000000, so log(x + sqrt(x * x + 1)) at -5000 would take the log of 0, where asinh is about
    // -9.21. For round, -2.5 must give -3, since std::round takes halves away from zero.
    const std::vector<float> wide = {-5000, -100, -2.5f, -0.3f, 0, 0.6f, 1.5f, 100, 5000};
    // These functions grow too fast for the wide points: exp(100) is about 2.7e43, beyond the
    // largest float of about 3.4e38.
    const std::vector<float> narrow = {-3, -0.7f, 0, 0.2f, 4};
    const struct {
        const char* name;
        // The exact type picks the double overload of functions such as std::round, and a lambda
        // without captures converts to it.
        double (*function)(double);
        std::vector<float> points;
    } cases[] = {
        {"round", std::round, wide},
        {"trunc", std::trunc, wide},
        {"tanh", std::tanh, wide},
        {"asinh", std::asinh, wide},
        {"sinh", std::sinh, narrow},
        {"cosh", std::cosh, narrow},
        {"exp", std::exp, narrow},
        {"log", std::log, {0.1f, 1, 100}},
        {"acosh", std::acosh, {1, 2, 5000}},
        {"atanh", std::atanh, {-0.9f, 0, 0.5f}},
        {"radians", [](double x) { return x * M_PI / 180; }, wide},
        {"degrees", [](double x) { return x * 180 / M_PI; }, wide},
    };
    for (const auto& [name, function, points] : cases) {
        // Reads x but writes y, so a result left in the channel of its source is noticed.
        const ShaderPtr shader = withCode(std::string("INTRINSIC result.y, ") + name + ", [a.x]");
        lower(shader.get());
        EXPECT_THAT(dumpShader(shader.get()), Not(HasSubstr("INTRINSIC")));
        for (const float x : points) {
            const EvalResult ran = evaluate(shader.get(), {.values = {{"a", evalFloats({x})}}});
            ASSERT_EQ(ran.error, "");
            const double expected = function(x);
            // The tolerance is absolute near zero and relative for large results: 2e-5 where tanh
            // gives 1, but about 2.9 for 5000 radians, which are about 286479 degrees.
            EXPECT_NEAR(ran.outputs.at("result")[1].asFloat(), expected,
                        1e-5 * (1 + std::abs(expected)))
                << name << " " << x;
        }
    }
}

TEST(ToMiddle, FunctionsOfVectorsKeepTheirMeaning) {
    // The swizzles and partial destinations catch a lowering that mixes up channels. In the last
    // example result is destination and source at once, so a lowering in several steps must not
    // overwrite a channel that a later step still reads.
    for (const char* code :
         {"INTRINSIC result, clamp, [a, -1.0, 2.0]", "INTRINSIC result.zw, mix, [a, b, c]",
          "INTRINSIC result, smoothstep, [-6.0, 6.5, c]",
          "INTRINSIC result.y, length, [vec3 a.wzy]", "INTRINSIC result.x, length, [a.z]",
          "INTRINSIC result.w, distance, [vec2 a.zw, vec2 b.xy]",
          "INTRINSIC result.xyz, faceforward, [a.xyz, b.xyz, c.xyz]",
          "INTRINSIC result.xyz, refract, [a.xyz, b.xyz, c.x]",
          "INTRINSIC result.xyz, cross, [a.xyz, b.xyz]",
          "INTRINSIC result.sat, bitselect, [a, b, c]",
          "MOV result, a\n INTRINSIC result, mix, [result, result.yxwz, result.w]"}) {
        SCOPED_TRACE(code);
        // The last part of the expression refuses saturation on a bitwise instruction, which the
        // bitselect into result.sat could leave behind. Excluding the newline keeps the match
        // within a single instruction.
        EXPECT_THAT(expectSameWhenLowered(withCode(code).get()),
                    Not(testing::ContainsRegex("INTRINSIC|LENGTH|BITWISE[^\n]*sat")));
    }
}

TEST(ToMiddle, RefusesACallWithoutItsArguments) {
    // The first call gives its argument without the brackets of a list, the second gives one
    // argument where pow takes two.
    for (const char* code : {"INTRINSIC result, sin, a", "INTRINSIC result, pow, [a]"}) {
        const ShaderPtr shader = withCode(code);
        Compiler compiler(shader.get());
        ASSERT_EQ(compiler.compileTo(2), "");
        // The capture has to begin before the pass runs, as the message goes to the console while
        // the returned complaint is only checked for not being empty. Reaching level 2 first
        // without complaint shows that this pass is the one that refuses.
        hepTestCaptureConsole();
        EXPECT_NE(compiler.run(TZC_PASS(TZC_HL2ML)), "") << code;
        EXPECT_NE(hepTestTakeConsole().find("has no argument"), std::string::npos) << code;
    }
}

// Front ends may write these either way.
TEST(ToMiddle, FunctionsThatHaveAnInstructionBecomeIt) {
    std::vector<std::string> calls = {"min, [a, b.x]", "max, [a, b]", "step, [a.y, b]",
                                      "pow, [a.abs, b]", "select, [ivec4 a, b, c]"};
    for (const char* name : {"abs", "sign", "floor", "ceil", "fract", "exp2", "log2", "sqrt",
                             "inversesqrt", "sin", "cos", "tan", "atan", "normalize"})
        calls.push_back(name + std::string(", [t]"));
    // Each call so far is only a name and its arguments, and gets its beginning here; the calls
    // added below are whole code and must come after this loop. As t is a square plus 0.25, it is
    // at least 0.25, which keeps log2, sqrt and inversesqrt within their domains.
    for (std::string& call : calls) call.insert(0, "MAD t, a, a, 0.25\n INTRINSIC result, ");
    // A boolean chooses, so infinity stays where it is.
    calls.push_back(
        "DIV t, a, 0.0\n INTRINSIC result, mix, [t, b, bvec4(false, true, true, false)]");
    // The shift must fill with zeros although its type is signed: -8 shifted by 3 gives
    // 0x1FFFFFFF, where an arithmetic shift would give -1.
    for (const char* code : {"INTRINSIC ivec4 result, findlsb, [ivec4 a]",
                             "INTRINSIC ivec4 result, findmsb, [ivec4 a]",
                             "INTRINSIC ivec4 result, bitselect, [ivec4 a, ivec4 b, ivec4 c]",
                             "LOGICAL_RSHIFT ivec4 result, ivec4 a, 3"})
        calls.push_back(code);
    for (const std::string& code : calls) {
        SCOPED_TRACE(code);
        EXPECT_THAT(expectSameWhenLowered(withCode(code, "vec4 global t;").get()),
                    Not(testing::ContainsRegex("INTRINSIC|LOGICAL_RSHIFT")));
    }
}

TEST(ToMiddle, ReadsLinesAsPlanes) {
    const std::string samplers = R"(
        sampler1D uniform layout(set=0 binding=0) line;
        sampler_1d_shadow uniform layout(set=0 binding=1) shadow;)";
    // The second of each pair is what the first must mean: the coordinate gains a y of 0, and so
    // do gradients, but not a lod. Projection divides by the last component, so (1, 2) and (1, 7,
    // 8, 2) both give 1 / 2 = 0.5. The 7 in the comparison is an unused component that must become
    // 0, while the reference 0.9 stays in z.
    const std::pair<const char*, const char*> cases[] = {
        {"TEXLD result, line, 0.25", "TEXLD result, line, vec2(0.25, 0.0)"},
        {"TEXLD result, line, 0.25, [dpdx, 0.5] [dpdy, 0.125]",
         "TEXLD result, line, vec2(0.25, 0.0), [dpdx, vec2(0.5, 0.0)] [dpdy, vec2(0.125, 0.0)]"},
        {"TEXLD result, line, 0.25, [lod, 1.0]", "TEXLD result, line, vec2(0.25, 0.0), [lod, 1.0]"},
        {"TEXLDPROJ result, line, vec2(2.0, 1.0).yx", "TEXLD result, line, vec2(0.5, 0.0)"},
        {"TEXLDPROJ result, line, vec4(1.0, 7.0, 8.0, 2.0)", "TEXLD result, line, vec2(0.5, 0.0)"},
        {"TEXLDPCF result, shadow, vec3(0.25, 7.0, 0.9)",
         "TEXLDPCF result, shadow, vec3(0.25, 0.0, 0.9)"},
    };
    for (const auto& [line, plane] : cases) {
        const ShaderPtr shader = withCode(line, samplers);
        lower(shader.get());
        // Only the shader with the line is lowered; the other already has the form that is
        // expected.
        EXPECT_EQ(sameBehaviour(withCode(plane, samplers).get(), shader.get()), "");
    }
}

// The bed's lines do not feel a gradient in y, so the same code reads an array of planes.
TEST(ToMiddle, GivesTheGradientsOfAnArrayOfLinesNoY) {
    const std::string lines = "sampler_1d_array uniform layout(set=0 binding=0) tex;";
    const ShaderPtr expected = withCode(
        "TEXLD result, tex, vec3(0.25, 0.0, 2.0), [dpdx, vec2(0.5, 0.0)] [dpdy, vec2(0.125, 0.0)]",
        "sampler_2d_array uniform layout(set=0 binding=0) tex;");
    // The first form already has its layer in z, while the second still needs 1.6 rounded to 2 and
    // moved there from y.
    for (const char* code :
         {"TEXLD result, tex, vec3(0.25, 0.0, 2.0), [dpdx, 0.5] [dpdy, 0.125]",
          "INTRINSIC result, texld, [tex, vec2(0.25, 1.6), [dpdx, 0.5] [dpdy, 0.125]]"}) {
        const ShaderPtr shader = withCode(code, lines);
        lower(shader.get());
        // The type changes only after the lowering, which must still see an array of lines. The
        // operands of the instructions carry a type of their own, so changing the symbol alone
        // would not be enough.
        findSymbol(shader.get(), "tex")->typeId = NUR_TYPE_SAMPLER_2D_ARRAY;
        for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) {
            if (inst->opcode == NUR_OP_TEXLD) inst->src[0]->typeId = NUR_TYPE_SAMPLER_2D_ARRAY;
        }
        EXPECT_EQ(sameBehaviour(expected.get(), shader.get()), "") << code;
    }
}

TEST(ToMiddle, RoundsTheLayerOfAnArray) {
    const struct {
        const char* sampler;
        const char* given;
        const char* sampled;
    } cases[] = {
        {"sampler_1d_array", "vec2(0.25, 1.6)", "vec3(0.25, 0.0, 2.0)"},
        {"sampler_2d_array", "vec3(0.25, 0.75, -3.0)", "vec3(0.25, 0.75, 0.0)"},
        {"samplerCubeArray", "vec4(0.25, 0.75, 0.3, 0.7)", "vec4(0.25, 0.75, 0.3, 1.0)"},
    };
    for (const auto& [sampler, given, sampled] : cases) {
        const std::string declaration =
            std::string(sampler) + " uniform layout(set=0 binding=0) tex;";
        const ShaderPtr shader =
            withCode(std::string("INTRINSIC result, texld, [tex, ") + given + "]", declaration);
        lower(shader.get());
        EXPECT_EQ(
            sameBehaviour(withCode(std::string("TEXLD result, tex, ") + sampled, declaration).get(),
                          shader.get()),
            "");
    }
}

// Its type looks like that of an array, but the last coordinate is the reference.
TEST(ToMiddle, ComparesTheTexelsOfARectangle) {
    const std::string declaration = "sampler_2d_rect_shadow uniform layout(set=0 binding=0) tex;";
    // If the reference were rounded like a layer, the first three would become 0 and the others 1,
    // and the comparisons would no longer tell them apart.
    for (const char* reference : {"0.1", "0.3", "0.45", "0.55", "0.7", "0.9"}) {
        const std::string coordinate = std::string("tex, vec3(0.25, 0.75, ") + reference + ")";
        const ShaderPtr shader =
            withCode("INTRINSIC result, texldpcf, [" + coordinate + "]", declaration);
        lower(shader.get());
        EXPECT_EQ(sameBehaviour(withCode("TEXLDPCF result, " + coordinate, declaration).get(),
                                shader.get()),
                  "");
    }
}

// Blocks that are empty, fall through, or jump forward; each leaves its mark in the result.
TEST(ToMiddle, TidiesJumpsWithoutChangingThePath) {
    for (uint32_t seed : seeds(150)) {
        std::mt19937 random(seed);
        constexpr uint32_t kBlocks = 8;
        std::string code = "MOV result, 0.0\n";
        for (uint32_t block = 0; block < kBlocks; ++block) {
            const auto later = [&] {
                // The target is always a later label, so that each shader ends: from block 5 the
                // range is l6 to l8, from block 7 only l8.
                return "l" + std::to_string(block + 1 + random() % (kBlocks - block));
            };
            code += "LABEL l" + std::to_string(block) + ":\n";
            // Each block adds its own power of two, so the sum names the path: blocks 0, 2 and 5
            // leave 1 + 4 + 32 = 37. The largest sum, 255, is exact in a float.
            if (random() % 2)
                code += "ADD result.x, result.x, " + std::to_string(1 << block) + ".0\n";
            if (random() % 3 == 0)
                code += "JMPC.gt " + later() + ", a." + "xyzw"[random() % 4] + ", 0.0\n";
            // Without this jump the block falls through to the next label. With it, a NOP that
            // follows cannot be reached.
            if (random() % 3) code += "JMP " + later() + "\n";
            if (random() % 4 == 0) code += "NOP\n";
        }
        SCOPED_TRACE(code);
        expectSameWhenLowered(withCode(code + "LABEL l8:\nRET").get());
    }
}

// A shader that comes from a file may end with a label, and begin with what is unreachable.
TEST(ToMiddle, TakesCodeWithoutAnEnd) {
    for (const char* code : {"MOV result, a\n JMP end\n LABEL end:",
                             "JMP end\n NOP\n LABEL end:\n NOP", "UNREACHABLE\n MOV result, a"}) {
        const ShaderPtr shader = shaderWith("vec4 in a; vec4 out result;", code);
        // The text is read with the level of shaderWith, so the level is set by hand to let the
        // pass run directly, without compileTo. Only the absence of a complaint is checked.
        shader->level = NUR_LEVEL_HIGH_EXPANDED;
        EXPECT_EQ(Compiler(shader.get()).run(TZC_PASS(TZC_HL2ML)), "") << code;
    }
}

TEST(ToMiddle, AnEndedFragmentReachesNothingBehind) {
    // KILL ends the fragment before UNREACHABLE, so the jump to it can really be taken. Dropping
    // the block as unreachable would let fragments with a.x above 0 through.
    const std::string code = expectSameWhenLowered(withCode(R"(
        MOV result, a
        JMPC.gt gone, a.x, 0.0
        RET
        LABEL gone:
        KILL
        UNREACHABLE)")
                                                       .get());
    EXPECT_THAT(code, HasSubstr("KILL"));
}

TEST(ToMiddle, DropsUnreachableBlocksAndKeepsEndlessLoops) {
    // The result is defined only where a.x and a.y are not above 100 and a.z is below it; it is
    // then a. A block that runs into UNREACHABLE can go together with the jump to it, but an
    // endless loop is a path that a shader may take, so its label has to stay.
    const std::string code = expectSameWhenLowered(withCode(R"(
        JMPC.gt never, a.x, 100.0
        JMPC.gt forever, a.y, 100.0
        JMP maybe
        LABEL never:
        MOV result, b
        UNREACHABLE
        LABEL forever:
        JMP forever
        LABEL maybe:
        MOV result, a
        JMPC.lt end, a.z, 100.0
        UNREACHABLE
        LABEL end:
        RET)")
                                                       .get());
    EXPECT_THAT(code, Not(testing::ContainsRegex("never|UNREACHABLE")));
    EXPECT_THAT(code, HasSubstr("forever"));
}

TEST(ToMiddle, LoadsAnyWordButZeroAsTrue) {
    const ShaderPtr shader = withCode("LOAD flags, block, 0u\n MOV loaded, flags", R"(
        struct Block { bvec2 flags; }
        struct Block uniform layout(std140 set=0 binding=0) block;
        bvec2 global flags;
        uvec2 out layout(location=1) loaded;)");
    lower(shader.get());
    const EvalResult ran = evaluate(shader.get(), {.memory = {{"block", {8, 0}}}});
    ASSERT_EQ(ran.error, "");
    // The word 8 must arrive as exactly 1; a load that merely copied it would leave 8 here.
    EXPECT_EQ(ran.outputs.at("loaded")[0].bits, 1u);
    EXPECT_EQ(ran.outputs.at("loaded")[1].bits, 0u);
}

}  // namespace
