// Merged shaders do what the same program does when it is written as one.
#include "tzc/legacy/merge.h"

#include <gmock/gmock.h>

#include <regex>
#include <set>

#include "bed/chip.h"
#include "bed/legacy/checker.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/kernel.h"
#include "bed/legacy/program.h"
#include "bed/legacy/random.h"
#include "bed/results.h"
#include "bed/seeds.h"
#include "builtins/link/function.h"
#include "hep_test.h"
#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/samples.h"
#include "legacy/shader/views.h"
#include "tzc/legacy/patch.h"
#include "tzc/nur/setters.h"

using namespace testing;
using namespace tzc;

namespace {

// Runs one merge and keeps what the tests look at afterwards: inputs, result, status and console
// text. A merged kernel program gets an owner of its own in `program`. The result of
// ztSHADER_MergeShader gets none, so it must not be used after this object and its `inputs` are
// gone.
struct Merge {
    std::vector<LegacyShaderPtr> inputs;
    LegacyShaderPtr program;  // of kernels
    // Starts as null, so a kernel merge that fails without setting it leaves `program` empty.
    ztSHADER* result = nullptr;
    ztSTATUS status;
    std::string messages;

    // `adjust` changes the last input between parsing and merging. Tests use it for states that
    // they set in the records themselves, such as several outputs naming one temp or a function
    // with a narrower range of temps.
    Merge(std::initializer_list<std::string> texts, void (*adjust)(ztSHADER&) = nullptr) {
        useChip();
        std::vector<ztSHADER*> all;
        // The plain pointers in `all` stay valid while `inputs` grows, since the vector moves the
        // owning pointers and not the shaders behind them.
        for (const std::string& text : texts)
            all.push_back(inputs.emplace_back(parseLegacy(text)).get());
        if (adjust) adjust(*all.back());
        // The first input alone chooses between the two merges. Inputs of mixed types therefore
        // reach the library unfiltered, which the test of its error messages relies on.
        const bool isKernels = !all.empty() && all[0]->type == ztSHADER_TYPE_CL;
        // Capturing begins behind the parsing, so `messages` holds what the merge itself printed.
        hepTestCaptureConsole();
        status = (isKernels ? ztSHADER_MergeKernel : ztSHADER_MergeShader)(all.size(), all.data(),
                                                                           &result);
        messages = hepTestTakeConsole();
        if (status == ztSTATUS_OK) noteResult(result);
        if (isKernels) program.reset(result);
    }
};

// The calls cross the inputs in both directions: main calls `outer` in the second, which calls
// `twice` back in main, which calls `far` in the third. `outer` also calls `helper` in its own
// object.
TEST(MergeShader, FollowsChainedAndMutualCalls) {
    const std::string head = R"(fragment flags(0x800000)
        attribute float4 color
        uniform int pick
        output float4 result = t1
    )";
    // `twice` doubles its input and `far` multiplies by k, so color comes back times (2, 4, 6, 8).
    // With an odd `pick`, i14.x is 2 and "s[0].b"[2] is s[1].b, because one element of `s` takes
    // two registers. `t31[2]` is likewise t33, the end of `pairs[0]`. `helper` returns -color.y,
    // so the jump to `end` is taken for a positive color.y.
    const Merge merge = {head + R"(
        function outer(in t2, inout t3, out t4.x)
        function twice(in t5, out t6) {
            ADD t7, t5, t5
            MOV t8, t7
            CALL far
            MOV t6, t9
            RET
        }
        function far(in t8, out t9)
        MOV t2, color
        MOV t3, 1.0
        CALL outer
        MOV t1, t3
        JMP.L end, t4.x, 0.0
        MOV t1.x, 7.0
      end:
        NOP)",
                         R"(fragment unpacked
        attribute float4 normal
        attribute float4 color
        uniform struct s[2] { float4 a  float4 b }
        uniform int pick
        variable float4 array[2] = t20
        variable struct pairs[2] { float4 p[2]  matrix2x2 q } = t30
        function twice(in t1, out t2)
        function helper(in t3.x, out t4.x) {
            NEG t4.x, t3.x
            RET
        }
        function outer(in t10, inout t11, out t12.x) {
            AND_BITWISE i13.x, pick.x, 1
            MUL i14.x, i13.x, 2
            MOV t1, t10
            CALL twice
            MOV t31, t2
            ADD t33, color, "s[0].b"[i14.x]
            MOV t20, t31
            MOV t20[1], t31[i14.x]
            JMP.NZ known, i14.x
            MOV t20[1], t33
          known:
            JMP.G skip, normal.x, 0.0
            MOV t11, array[i13.x]
          skip:
            MOV t3.x, t10.y
            CALL helper
            MOV t12.x, t4.x
            RET
        })",
                         R"(fragment
        uniform float4 k = (1.0, 2.0, 3.0, 4.0)
        function far(in t1, out t2) {
            MUL t2, t1, k
            RET
        })"};
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    // The same arithmetic without calls: t1 is 1.0 for a positive normal.x, color times (2, 4, 6,
    // 8) for an even `pick`, and color plus s[1].b for an odd one. The constant k already contains
    // the doubling.
    const LegacyShaderPtr whole = parseLegacy(head + R"(
        attribute float4 normal
        uniform struct s[2] { float4 a  float4 b }
        uniform float4 k = (2.0, 4.0, 6.0, 8.0)
        MOV t1, 1.0
        JMP.G test, normal.x, 0.0
        MUL t1, color, k
        AND_BITWISE i2.x, pick.x, 1
        JMP.Z test, i2.x
        ADD t1, color, "s[1].b"
      test:
        JMP.G end, color.y, 0.0
        MOV t1.x, 7.0
      end:)");
    EXPECT_EQ(difference(behaviourOf(whole.get(), 24), merge.result), "");
    // The four are `outer`, `twice`, `far` and `helper`. A declaration and the body found
    // elsewhere must end up as one function, not as two.
    EXPECT_EQ(merge.result->functionCount, 4);
    EXPECT_FALSE(merge.result->flags & ztSHADER_FLAG_EXTERN_FUNCTIONS);
}

// Each case gives main, a second object and a hand-written shader that does the work of both.
// Names that both inputs declare must end up as one record, though the inputs may place them in
// different temps or give them different lengths.
TEST(MergeShader, OneNameIsOneThingInAllObjects) {
    const std::string head = R"(fragment flags(0x800000)
        attribute float4 color
        output float4 result = t1
        variable float4 g = t2
    )";
    const std::string lights =
        "uniformblock Lights size(32) { float4 a offset(0)  float4 b offset(16) }\n";
    // Two cases in numbers. `own` starts at 5.0, the jump passes over the 6.0, and `set` adds 7.0,
    // so `get` returns 12.0. With the arrays, `a` and `b` both need three elements: f returns
    // color * 5 + 4, then main adds color and the 3.0 from b[2], which gives color * 6 + 7.
    const struct {
        std::string main, other, whole;
    } cases[] = {
        {"function f(out t3)\nMOV t2, color\nCALL f\nMOV t1, t3",
         "variable float4 g = t0\nfunction f(out t1) {\nMUL t1, t0, 2.0\nMOV t0, t1\nRET\n}\n"
         "function h() {\nMOV t0, 1.0\nRET\n}",
         "MUL t1, color, 2.0"},
        // What only the other has must not lie on the temps of main, and starts as it says.
        {"function set(in t3)\nfunction get(out t4)\nMOV t2, color\nMOV t3, 7.0\nCALL set\nCALL get"
         "\nADD t1, t4, t2",
         "variable float4 own = t2\nMOV t2, 5.0\nJMP.NZ done, t2.x\nMOV t2, 6.0\ndone:\nfunction "
         "set(in t1) {\nADD t2, t2, t1\nRET\n}\n"
         "function get(out t3) {\nMOV t3, t2\nRET\n}",
         "ADD t1, color, 12.0"},
        {lights + "function f(out t3)\nCALL f\nADD t1, t3, a",
         lights + "function f(out t1) {\nMUL t1, b, 2.0\nRET\n}",
         lights + "MUL t2, b, 2.0\nADD t1, t2, a"},
        {"function f(out t3)\nCALL f\nADD t1, t3, color",
         lights + "function f(out t1) {\nMUL t1, b, 2.0\nRET\n}",
         lights + "MUL t2, b, 2.0\nADD t1, t2, color"},
        {"uniform float4 a[2]\nfunction f(out t3)\nCALL f\nADD t1, t3, a[1]",
         "uniform float4 a[4]\nfunction f(out t1) {\nMOV t1, a[3]\nRET\n}",
         "uniform float4 a[4]\nADD t1, a[3], a[1]"},
        {"variable float4 a[1] = t3\nvariable float4 b[3] = t5\nfunction f(out t4)\n"
         "MOV t3, color\nMOV t7, 3.0\nCALL f\nADD t1, t4, t3\nADD t1, t1, t7",
         "variable float4 a[3] = t0\nvariable float4 b[2] = t3\nfunction f(out t5) {\n"
         "MOV t2, 5.0\nMOV t4, 4.0\nMUL t5, t0, t2\nADD t5, t5, t4\nRET\n}\n"
         "function h() {\nADD t0, t2, t4\nRET\n}",
         "MUL t1, color, 6.0\nADD t1, t1, 7.0"},
        // The temp of the result has another use behind the jump.
        {"function f(in t3, out t4)\nMOV t3, color\nCALL f\nMOV t5, t4\nJMP.L on, t5.x, 0.0\non:\n"
         "MUL t4, color, 3.0\nADD t1, t5, t4",
         "function f(in t1, out t2) {\nADD t2, t1, t1\nRET\n}", "MUL t1, color, 5.0"},
        // The longer array needs a new place among the samplers.
        {"uniform sampler2D s[2]\nuniform sampler2D z\nfunction f(out t3)\nCALL f\nTEXLD t4, z, "
         "color\nADD t1, t3, t4",
         "uniform sampler2D s[4]\nfunction f(out t1) {\nMOV t2, 0.25\nTEXLD t1, s[3], t2\nRET\n}",
         "uniform sampler2D s[4]\nuniform sampler2D z\nMOV t2, 0.25\nTEXLD t3, s[3], t2\n"
         "TEXLD t4, z, color\nADD t1, t3, t4"},
        {"function f()\nMOV t1, color\nCALL f",
         "output float4 gl_FragDepth = t1\nfunction f() {\nMOV t1, 0.5\nRET\n}",
         "output float4 gl_FragDepth = t3\nMOV t1, color\nMOV t3, 0.5"},
    };
    for (const auto& [main, other, whole] : cases) {
        const Merge merge = {head + main, "fragment unpacked\n" + other};
        ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
        const LegacyShaderPtr expected = parseLegacy(head + whole);
        EXPECT_THAT(checkShader(merge.result), IsEmpty());
        EXPECT_EQ(difference(behaviourOf(expected.get(), 4), merge.result), "");
        // Equal behaviour alone would not show a declaration that was copied twice, so the numbers
        // of records are compared with those of the single shader as well.
        EXPECT_EQ(merge.result->uniformBlockCount, expected->uniformBlockCount);
        EXPECT_EQ(merge.result->uniformCount, expected->uniformCount);
        EXPECT_EQ(merge.result->outputCount, expected->outputCount);
        EXPECT_EQ(merge.result->outputLocationCount, expected->outputLocationCount);
        // Collects the sampler register of each array element. `insert` reports false for a
        // register that is already there, as would happen if `s` grew from two to four elements in
        // place and ran over `z`.
        std::set<int32_t> samplers;
        for (const ztUNIFORM* uniform : uniformsOf(merge.result))
            for (int32_t i = 0; sl::isSampler(uniform) && i < uniform->arrayLength; ++i)
                EXPECT_TRUE(samplers.insert(uniform->physical + i).second) << uniform->name;
    }
}

// As ztSHADER_AddOutput leaves them: all elements name the temp of the first.
TEST(MergeShader, AnOutputArrayKeepsAllElements) {
    // One output record stands for each element of `o`. The code of f writes t6 and t7, the second
    // and third element counted from t5. These must become t2 and t3 of main, so t2 is doubled and
    // t3 is set to 2.0.
    const std::string head = "attribute float4 color\noutput float4 o[3] = t1\n";
    const Merge merge({"fragment flags(0x800000)\n" + head +
                           "function f()\nMOV t1, color\nMOV t2, color\nMOV t3, color\nCALL f",
                       "fragment\noutput float4 o[3] = t5\nfunction f() {\nADD t6, t6, t6\n"
                       "MOV t7, 2.0\nRET\n}"},
                      [](ztSHADER& last) {
                          for (ztOUTPUT* output : outputsOf(&last)) output->tempIndex = 5;
                      });
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    const LegacyShaderPtr whole =
        parseLegacy("fragment\n" + head + "MOV t1, color\nADD t2, color, color\nMOV t3, 2.0");
    EXPECT_EQ(difference(behaviourOf(whole.get(), 4), merge.result), "");
}

// Front ends may add an output when the code of a function first names it.
TEST(MergeShader, AnOutputMayLieAmongTheTempsOfAFunction) {
    // The range 5 to 6 makes t6 look like a temp of the function's own. It must still be treated
    // as the output, or the 0.5 from 0.25 + 0.25 would never reach gl_FragDepth.
    const std::string head =
        "fragment flags(0x800000)\nattribute float4 color\n"
        "output float4 o = t1\n";
    const Merge merge({head + "function f()\nMOV t1, color\nCALL f",
                       "fragment\noutput float4 gl_FragDepth = t6\n"
                       "function f() {\nMOV t5, 0.25\nADD t6, t5, t5\nRET\n}"},
                      [](ztSHADER& last) {
                          last.functions[0]->firstTemp = 5;
                          last.functions[0]->lastTemp = 6;
                          last.functions[0]->tempCount = 2;
                      });
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    const LegacyShaderPtr whole =
        parseLegacy(head + "output float4 gl_FragDepth = t3\nMOV t1, color\nMOV t3, 0.5");
    EXPECT_EQ(difference(behaviourOf(whole.get(), 4), merge.result), "");
}

// Without a size each object has the one that it needs.
TEST(MergeShader, AnInputHasTheLengthThatAnyObjectNeeds) {
    // Main declares two elements and the second object reads v[3], so the merged input needs four.
    // The expected shader declares four from the start and adds the same two elements.
    const Merge merge = {
        "vertex flags(0x800000)\nattribute float4 v[2]\noutput float4 o = t2\n"
        "function f(out t3)\nCALL f\nADD t2, v[1], t3",
        "vertex\nattribute float4 v[4]\nfunction f(out t6) {\nMOV t6, v[3]\nRET\n}"};
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    const LegacyShaderPtr whole =
        parseLegacy("vertex\nattribute float4 v[4]\noutput float4 o = t1\nADD t1, v[1], v[3]");
    EXPECT_EQ(difference(behaviourOf(whole.get(), 4), merge.result), "");
}

// Also where all elements name the temp of the first.
TEST(MergeShader, AnOutputHasTheLengthThatAnyObjectNeeds) {
    for (const bool haveOwnTemps : {false, true}) {
        // In main `o` takes t2 and t3, and `p` lies right behind it in t4. Growing `o` to four
        // elements in place would run over `p`. The object writes o[2] and o[3], so the next stage
        // should see v.x * v.y + v.z * v.w + v.w.
        const auto build = [&](LegacyProgram& program) {
            LegacyShaderPtr main = parseLegacy(
                "vertex flags(0x800000)\nattribute float4 v\noutput float4 gl_Position = t1\n"
                "output float4 o[2] = t2\noutput float4 p = t4\nfunction f()\nMOV t1, v\n"
                "MOV t2, v.x\nMOV t3, v.y\nMOV t4, v.w\nCALL f");
            const LegacyShaderPtr object = parseLegacy(
                "vertex\nattribute float4 v\noutput float4 o[4] = t1\nfunction f() {\n"
                "MOV t3, v.z\nMOV t4, v.w\nRET\n}");
            // outputs[0] is gl_Position and outputs[1] is o[0], so outputs[2] is o[1]. Giving it
            // temp 2 lets both elements name the first temp, and the loop does the same for the
            // four elements of the object.
            if (!haveOwnTemps) {
                main->outputs[2]->tempIndex = 2;
                for (ztOUTPUT* output : outputsOf(object.get())) output->tempIndex = 1;
            }
            ztSHADER *all[] = {main.get(), object.get()}, *merged;
            require(ztSHADER_MergeShader(2, all, &merged));
            EXPECT_THAT(checkShader(merged), IsEmpty());
            // Main is handed over as the merged stage after ztSHADER_MergeShader has worked on it.
            // The check of `merged` has to come before the move.
            program.add(std::move(main));
            program.add(parseLegacy(
                "fragment\nattribute float4 o[4]\nattribute float4 p\noutput float4 c = t1\n"
                "MUL t2, o[0], o[1]\nMUL t3, o[2], o[3]\nADD t1, t2, t3\nADD t1, t1, p"));
        };
        for (const uint32_t level : {0, 1, 2}) {
            EXPECT_EQ(legacyLinksRight(build, {.level = level}), "") << level;
        }
    }
}

// For older chips an output has the number of its record for a location, and so has `a` that of
// `c`.
TEST(MergeShader, OutputsOfSeveralObjectsReachTheNextStage) {
    // The next stage computes a * b + c[0] * c[1], which should be v.w * v.y + v.z * v.x. If an
    // output of one pair arrived in place of one of the other pair, the sum would change.
    const auto build = [](LegacyProgram& program) {
        LegacyShaderPtr main = parseLegacy(
            "vertex flags(0x800000)\nattribute float4 v\noutput float4 gl_Position = t1\n"
            "output float4 a = t2\nfunction f()\nMOV t1, v\nMOV t2, v.w\nCALL f");
        const LegacyShaderPtr object = parseLegacy(
            "vertex\nattribute float4 v\noutput float4 b = t1\noutput float4 c[2] = t2\n"
            "function f() {\nMOV t1, v.y\nMOV t2, v.z\nMOV t3, v.x\nRET\n}");
        ztSHADER *all[] = {main.get(), object.get()}, *merged;
        require(ztSHADER_MergeShader(2, all, &merged));
        program.add(std::move(main));
        program.add(
            parseLegacy("fragment\nattribute float4 a\nattribute float4 b\nattribute float4 c[2]\n"
                        "output float4 o = t1\nMUL t2, a, b\nMUL t3, c[0], c[1]\nADD t1, t2, t3"));
    };
    for (const uint32_t level : {0, 1, 2}) {
        EXPECT_EQ(legacyLinksRight(build, {.level = level}), "") << level;
    }
}

// The temps of an argument hold other values too.
TEST(MergeShader, CallsAndInitializersMayBeWrittenInOtherWays) {
    // The factor is what the whole program multiplies color by. In the first case main scales by 2
    // and then by 5 in the argument temp itself, and f doubles that, so it is 20. In the second f
    // doubles first and main multiplies the result temp by 5, so it is 10.
    const std::string head =
        "flags(0x800000)\nattribute float4 color\noutput float4 result = t1\n"
        "function f(in t3, out t4)\n";
    const std::string twice = "function f(in t1, out t2) {\nADD t2, t1, t1\nRET\n}";
    const struct {
        std::string main, other, factor;
    } cases[] = {
        {"MUL t3, color, 2.0\nMUL t3, t3, 5.0\nCALL f\nMOV t1, t4", twice, "20.0"},
        {"MOV t3, color\nCALL f\nMUL t4, t4, 5.0\nMOV t1, t4", twice, "10.0"},
        {"MOV t3, color\nCALL f\nMOV t1, t4", "variable float4 v = t9\nMOV t9, 5.0\nRET\n" + twice,
         "2.0"},
        // Both define `g`, and all go on with that of main.
        {"function g(in t5, out t6) {\nMUL t6, t5, 3.0\nRET\n}\nMOV t3, color\nCALL f\n"
         "MOV t1, t4",
         "function g(in t1, out t2) {\nMUL t2, t1, 100.0\nRET\n}\n"
         "function f(in t3, out t4) {\nMOV t1, t3\nCALL g\nMOV t4, t2\nRET\n}",
         "3.0"},
    };
    for (const auto& [main, other, factor] : cases) {
        // Main is merged both as it is parsed by default and as an unpacked shader, and must do
        // the same in both states.
        for (const std::string state : {"", "unpacked "}) {
            const Merge merge = {"fragment " + state + head + main, "fragment\n" + other};
            ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
            const LegacyShaderPtr whole =
                parseLegacy("fragment " + head + "MUL t1, color, " + factor);
            EXPECT_EQ(difference(behaviourOf(whole.get(), 4), merge.result), "") << state;
        }
    }
}

// Calls and jumps may lie between a CALL and the code that writes its arguments or reads its
// results.
TEST(MergeShader, ArgumentsAndResultsMayBeFarFromTheirCall) {
    // f halves its first argument and adds the second, g triples its argument, and h adds one to a
    // value in place. Each piece of main code is merged with the bodies in two other objects and
    // compared with one text that holds everything.
    const std::string head =
        "fragment flags(0x800000)\nattribute float4 color\noutput float4 result = t1\n";
    const std::string f = "function f(in t3, in t4, out t5)", g = "function g(in t6, out t7)",
                      h = "function h(inout t8)";
    // g overwrites its input after reading it. If a merge let that input share a temp with a value
    // that is still needed, the 9.0 would show up in the result.
    const std::string bodyOfF = " {\nMUL t5, t3, 0.5\nADD t5, t5, t4\nRET\n}\n",
                      bodyOfG = " {\nMUL t7, t6, 3.0\nMOV t6, 9.0\nRET\n}\n",
                      bodyOfH = " {\nADD t8, t8, 1.0\nRET\n}\n";
    // Worked out with c for color: the first gives 2.5 + 3.5 * c, the second 3.5 * c + 2. The
    // fourth calls h twice around g(2) and gives c + 8. The last goes round three times, its
    // second argument growing from c over 1.5 * c and 2 * c to a result of 2.5 * c.
    for (const std::string code : {
             // f(1, 2) + f(color, g(color))
             "MOV t3, 1.0\nMOV t4, 2.0\nCALL f\nMOV t9, t5\nMOV t3, color\nMOV t6, color\n"
             "CALL g\nMOV t4, t7\nCALL f\nADD t1, t9, t5",
             // f(color, 2) + g(color)
             "MOV t3, color\nMOV t4, 2.0\nCALL f\nMOV t6, color\nCALL g\nADD t1, t5, t7",
             // f(color, color.x < 0.5 ? 2 : 3), and the result in one of two arms
             "MOV t3, color\nJMP.L less, color.x, 0.5\nMOV t4, 3.0\nJMP on\nless:\nMOV t4, 2.0\n"
             "on:\nCALL f\nMOV t1, color\nJMP.L end, color.y, 0.5\nMUL t1, t5, t5\nend:\nNOP",
             "MOV t8, color\nCALL h\nMOV t6, 2.0\nCALL g\nCALL h\nJMP on\non:\nADD t1, t8, t7",
             // A loop hands the result on, and the argument was given in front of it.
             "MOV t3, color\nMOV t4, color\nMOV t9.x, 0.0\nagain:\nCALL f\nMOV t4, t5\n"
             "ADD t9.x, t9.x, 1.0\nJMP.L again, t9.x, 3.0\nMOV t1, t5",
         }) {
        const LegacyShaderPtr whole =
            parseLegacy(head + f + bodyOfF + g + bodyOfG + h + bodyOfH + code);
        // The third input has h before g while main declares g before h, so functions have to be
        // matched by name and not by position.
        const Merge merge = {head + f + "\n" + g + "\n" + h + "\n" + code,
                             "fragment\n" + f + bodyOfF, "fragment\n" + h + bodyOfH + g + bodyOfG};
        ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
        EXPECT_THAT(checkShader(merge.result), IsEmpty());
        EXPECT_EQ(difference(behaviourOf(whole.get(), 8), merge.result), "") << code;
    }
}

// Main knows nothing of g, whose temps 2 and 3 are the ones main keeps its values in. If they
// stayed, the call would replace the 5.0 in t3 with color + 1. The right result is (2 * color + 1)
// * 5.
TEST(MergeShader, ACalleeThatMainDoesNotDeclareLeavesItsTempsAlone) {
    const std::string head =
        "fragment flags(0x800000)\nattribute float4 color\noutput float4 result = t1\n";
    const Merge merge = {head +
                             "function f(in t5, out t6)\nMOV t2, color\nMOV t3, 5.0\n"
                             "MOV t5, color\nCALL f\nADD t1, t6, t2\nMUL t1, t1, t3",
                         "fragment\nfunction g(in t2, out t3) {\nADD t3, t2, 1.0\nRET\n}\n"
                         "function f(in t7, out t8) {\nMOV t2, t7\nCALL g\nMOV t8, t3\nRET\n}"};
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    const LegacyShaderPtr whole =
        parseLegacy(head + "ADD t2, color, color\nADD t2, t2, 1.0\nMUL t1, t2, 5.0");
    EXPECT_EQ(difference(behaviourOf(whole.get(), 4), merge.result), "");
}

// Then only the code around a call tells whose argument is meant.
TEST(MergeShader, FunctionsMayBeDeclaredWithTheSameTemps) {
    // f doubles and g returns 2 * x * x, itself calling f. Main puts 2 * color into t5 and passes
    // it to g, so the sum is 2 * color + 8 * color * color. Here t3 is the input and the output of
    // f as well as the input of g.
    const std::string head =
        "fragment flags(0x800000)\nattribute float4 color\noutput float4 result = t1\n";
    const Merge merge = {
        head +
            "function f(in t3, out t3)\nfunction g(in t3, out t4)\nMOV t3, color\nCALL f\n"
            "MOV t5, t3\nMOV t3, t5\nCALL g\nADD t1, t5, t4",
        "fragment\nfunction f(in t1, out t2) {\nMUL t2, t1, 2.0\nRET\n}\n"
        "function g(in t3, out t4) {\nMOV t1, t3\nCALL f\nMUL t4, t2, t3\nRET\n}"};
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    const LegacyShaderPtr whole =
        parseLegacy(head + "ADD t2, color, color\nMUL t3, t2, t2\nADD t3, t3, t3\nADD t1, t2, t3");
    EXPECT_EQ(difference(behaviourOf(whole.get(), 4), merge.result), "");
}

// Collects the numbers of the temps that a text names, whichever of the letters t, i or u stands
// in front. "MOV t3, array[i12.x]" gives 3 and 12, while the 3 in "uint3" is skipped because no
// word starts at its t. The set is ordered, so its first element is the lowest number.
std::set<int> tempsIn(const std::string& text) {
    std::set<int> temps;
    const std::regex temp("\\b[tiu](\\d+)\\b");
    for (std::sregex_iterator at(text.begin(), text.end(), temp), end; at != end; ++at)
        temps.insert(std::stoi((*at)[1]));
    return temps;
}

// The functions of a random shader in two other objects, in turn.
std::vector<std::string> inPieces(const std::string& text) {
    std::vector<std::string> functions;  // each with its body
    std::string main = text, head, code, line;
    // Cuts each function out of `main` and starts the search again from the front, as the erasure
    // has moved the rest. A body is taken to end at the first line that holds nothing but a
    // closing brace, so the text must have no such line inside a function.
    for (size_t at; (at = main.find("function ")) != main.npos;) {
        const size_t end = main.find("\n}\n", at) + 3;
        functions.push_back(main.substr(at, end - at));
        main.erase(at, end - at);
    }
    // Without a function there is nothing to spread over several objects. The callers skip the
    // seed when they get an empty list.
    if (functions.empty()) return {};
    std::istringstream lines(main);
    // Lines go to `head` until the first one that is indented or opens a kernel, and from there on
    // to `code`, even if a later line would look like a declaration. The blank in "kernel " keeps
    // the opening "kernels" line in the head.
    while (std::getline(lines, line))
        (code.empty() && !line.starts_with(' ') && !line.starts_with("kernel ") ? head : code) +=
            line + "\n";

    // What lies before the first argument is no function's own, so all objects need a name for it.
    // It has two users everywhere, or it would be taken for one's own.
    const int firstArgument = *tempsIn(functions[0].substr(0, functions[0].find('\n'))).begin();
    std::set<int> declared = tempsIn(head);
    // The text searched for is 12 characters long, so the number read is the one behind the t. The
    // declaration names just the first temp of `array`, which is why the loop below adds its four
    // elements to `declared` one by one.
    const int array = std::stoi(head.substr(head.find("array[4] = t") + 12));
    std::string names, users;
    for (int element = 0; element < 4; ++element) {
        declared.insert(array + element);
        users += "MOV t5000, array[" + std::to_string(element) + "]\n";
    }
    // Each temp below the first argument that the head does not declare gets a name. Temp 3, for
    // example, yields "variable float4 g3 = t3" in `names` and "MOV t5000, t3" in `users`.
    for (int temp = 0; temp < firstArgument; ++temp) {
        if (declared.contains(temp)) continue;
        const std::string number = std::to_string(temp);
        names += "variable float4 g" + number + " = t" + number + "\n";
        users += "MOV t5000, t" + number + "\n";
    }
    std::vector<std::string> objects;
    // Object 0 gets the main code and the other two the functions. All three begin with the same
    // head and the same names, so the merge has to join those declarations again.
    for (size_t object = 0; object < 3; ++object) {
        std::string& one = objects.emplace_back(head + names);
        const bool isKernels = text.starts_with("kernels");
        // The flag goes to the end of the first line, and just for shaders: a program of kernels
        // is merged without a main input.
        if (!object && !isKernels) one.insert(one.find('\n'), " flags(0x800000)");
        // A program of kernels defines each variable once.
        if (object && isKernels)
            one = std::regex_replace(one, std::regex("(variable [^=]*) ="), "$1 flags(0x80) =");
        // The bodies alternate: functions 0 and 2 go to object 1, function 1 to object 2. The
        // other objects get the declaration alone, cut off before the opening brace.
        for (size_t i = 0; i < functions.size(); ++i)
            one += object == 1 + i % 2 ? functions[i]
                                       : functions[i].substr(0, functions[i].find(" {\n")) + "\n";
        if (!object) one += code + "NOP\n";
        // The number of the object is part of the name, giving `one1`, `other1`, `one2` and
        // `other2`, since a second body under the same name would be refused as a redefinition.
        for (const char* user : {"one", "other"})
            if (object)
                one +=
                    "function " + (user + std::to_string(object)) + "() {\n" + users + "RET\n}\n";
    }
    return objects;
}

TEST(MergeShader, ARandomShaderDoesTheSameInPieces) {
    uint32_t tried = 0;
    for (const uint32_t seed : seeds(40)) {
        // The seed chooses the type and the number of copies independently: seed 5 gives type 3
        // and 2 copies. The shader is left unpacked.
        const RandomLegacyOptions options = {
            .type = 1 + seed % 3, .isPacked = false, .copies = 1 + seed / 3 % 3};
        const std::string text = randomLegacyText(seed, options);
        const std::vector<std::string> pieces = inPieces(text);
        if (pieces.empty()) continue;
        ++tried;
        const Merge merge = {pieces[0], pieces[1], pieces[2]};
        ASSERT_EQ(merge.status, ztSTATUS_OK) << seed << merge.messages;
        EXPECT_THAT(checkShader(merge.result), IsEmpty()) << seed;
        // The uncut text is the measure for the merged shader and for what comes back after saving
        // and loading it.
        const Behaviour wanted = behaviourOf(parseLegacy(text).get(), 2);
        ASSERT_EQ(difference(wanted, merge.result), "") << seed;
        const LegacyShaderPtr loaded = loadLegacy(saveLegacy(merge.result));
        ASSERT_TRUE(loaded) << seed;
        ASSERT_EQ(difference(wanted, loaded.get()), "") << seed;
    }
    // Guards against a run in which nearly all seeds were skipped for having no functions. Other
    // seeds than the usual ones may be few, so the bound is not applied to them.
    if (areSeedsUsual()) {
        EXPECT_GT(tried, 5);
    }
}

// `fragment` has one already, so all positions move.
TEST(MergeShader, ElementsOfAnArrayOfBlocksStillFollowEachOther) {
    useChip();
    const LegacyShaderPtr main = parseLegacy(
        "fragment flags(0x800000)\nattribute float4 own\noutput float4 o = t1\n"
        "variable float4 v = t9\nfunction f(out t2)\nCALL f\nADD t1, t2, own");
    const LegacyShaderPtr other = parseLegacy(
        "fragment\nattribute float4 a\nattribute float4 b\noutput float4 second = t1\n"
        "function f(out t2) {\nADD t2, a, b\nRET\n}\nMOV t1, b");
    // Adds a block with one member and links the two in both directions: the block names its first
    // member, and the member names its block. `previous` is the position of the preceding array
    // element in the same shader, or -1 for none. The type of `member` tells inputs from outputs.
    const auto addBlock = [](ztSHADER* shader, const char* name, int16_t previous, auto* member) {
        ztDESCRIPTION description{};
        description.prevBlock = previous;
        description.isOutput = std::is_same_v<decltype(member), ztOUTPUT*>;
        ztIO_BLOCK* block;
        require(ztSHADER_AddIoBlock(shader, name, "", &description, 0, &block));
        block->description.firstMember = member->index;
        member->ioBlockIndex = block->index;
    };
    addBlock(main.get(), "Own", -1, main->attributes[0]);
    addBlock(other.get(), "Block[0]", -1, other->attributes[0]);
    // The 0 refers to Block[0] within `other`. In the merged shader `Own` takes position 0, so
    // this link has to become 1.
    addBlock(other.get(), "Block[1]", 0, other->attributes[1]);
    addBlock(other.get(), "Colour", -1, other->outputs[0]);
    ztSHADER *all[] = {main.get(), other.get()}, *merged;
    ASSERT_EQ(ztSHADER_MergeShader(2, all, &merged), ztSTATUS_OK);
    EXPECT_THAT(checkShader(merged), IsEmpty());
    ASSERT_EQ(merged->ioBlockCount, 4);
    const auto at = [&](uint32_t block) { return merged->ioBlocks[block]->description; };
    // `Own` is block 0, so Block[0], Block[1] and Colour land at 1, 2 and 3. The -1 of Colour
    // means no neighbour and must not be moved along with the real positions.
    EXPECT_EQ(at(1).nextBlock, 2);
    EXPECT_EQ(at(2).prevBlock, 1);
    EXPECT_EQ(at(3).prevBlock, -1);
    // The first members are positions in the lists of inputs and outputs, which have moved by
    // another amount than the blocks. Looking up the names shows whether each still finds its own.
    EXPECT_STREQ(merged->attributes[at(2).firstMember]->name, "b");
    EXPECT_STREQ(merged->outputs[at(3).firstMember]->name, "second");
    EXPECT_TRUE(loadLegacy(saveLegacy(merged)));
}

// The change of one letter turns the member of `t` into a second "s.a", though its parent is still
// `t`. The merge must not join the two by name alone: both structures and both members remain,
// which makes four uniforms.
TEST(MergeShader, AMemberIsOneOnlyInOneStructure) {
    const Merge merge(
        {"vertex flags(0x800000)\nuniform struct s { float4 a }\nfunction f()\nCALL f",
         "vertex\nuniform struct t { float4 a }\nfunction f() {\nRET\n}"},
        [](ztSHADER& last) { last.uniforms[1]->name[0] = 's'; });
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    EXPECT_EQ(merge.result->uniformCount, 4);
}

// Built-in ids, library functions, centroids and memory of the group
TEST(MergeShader, TakesAlongWhatAnObjectNeeds) {
    // Main has none of these flags, so each must come from the object that is merged into it, even
    // though the function there does nothing.
    for (const uint32_t flag :
         {ztSHADER_FLAG_VERTEX_ID, ztSHADER_FLAG_INSTANCE_ID, ztSHADER_FLAG_NEEDS_BUILTINS,
          ztSHADER_FLAG_NEEDS_CENTROID, ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY}) {
        const Merge merge = {"vertex flags(0x800000)\nfunction f()\nCALL f",
                             "vertex flags(" + std::to_string(flag) + ")\nfunction f() {\nRET\n}"};
        ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
        EXPECT_TRUE(merge.result->flags & flag) << flag;
    }
}

TEST(MergeShader, OneDeclarationMaySayWhereSomethingIsBound) {
    const std::string declared =
        "uniform sampler2D s\nuniform float4 u\nuniformblock B size(16) { float4 b offset(0) }\n"
        "storageblock D size(16)\n";
    // Main leaves the places open and the second object sets them, so the records that are joined
    // must take them over. Four different numbers show whether one has landed in the wrong record.
    const Merge merge({"fragment flags(0x800000)\n" + declared + "function f()\nCALL f",
                       "fragment\n" + declared + "function f() {\nRET\n}"},
                      [](ztSHADER& last) {
                          last.uniforms[0]->bindingPoint = 3;
                          last.uniforms[1]->location = 5;
                          last.uniformBlocks[0]->bindingPoint = 7;
                          last.storageBlocks[0]->bindingPoint = 9;
                      });
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    EXPECT_EQ(merge.result->uniforms[0]->bindingPoint, 3);
    EXPECT_EQ(merge.result->uniforms[1]->location, 5);
    EXPECT_EQ(merge.result->uniformBlocks[0]->bindingPoint, 7u);
    EXPECT_EQ(merge.result->storageBlocks[0]->bindingPoint, 9u);
}

TEST(MergeShader, TwoBindingsOfOneThingAreTold) {
    const std::string declared =
        "uniform sampler2D s\nuniformblock B size(16) { float4 b offset(0) }\n"
        "storageblock D size(16)\n";
    // Each case pairs the name expected in the message with a function that binds that thing. None
    // of the functions captures anything, which lets them convert to plain function pointers.
    const std::pair<const char*, void (*)(ztSHADER*, uint32_t)> cases[] = {
        {"uniform 's'", [](auto* shader, auto to) { shader->uniforms[0]->bindingPoint = to; }},
        {"block 'B'", [](auto* shader, auto to) { shader->uniformBlocks[0]->bindingPoint = to; }},
        {"block 'D'", [](auto* shader, auto to) { shader->storageBlocks[0]->bindingPoint = to; }},
    };
    for (const auto& [name, bind] : cases) {
        const LegacyShaderPtr main = parseLegacy("fragment flags(0x800000)\n" + declared),
                              other = parseLegacy("fragment\n" + declared);
        ztSHADER *all[] = {main.get(), other.get()}, *merged;
        // Main says 3 and the other object 4 for the same name. The merge still returns OK and
        // reports the conflict on the console instead.
        bind(all[0], 3);
        bind(all[1], 4);
        hepTestCaptureConsole();
        EXPECT_EQ(ztSHADER_MergeShader(2, all, &merged), ztSTATUS_OK);
        EXPECT_THAT(hepTestTakeConsole(), HasSubstr(name + std::string(" another binding")));
    }
}

// A counter names its buffer by position, and main brings one uniform of its own, so both move up
// by one. With the counter first, it goes to 1 and must name 2. With the buffer first, the counter
// goes to 2 and must name 1. The first order makes the reference point ahead of its own record.
TEST(MergeShader, ACounterKeepsItsBufferOnEitherSideOfIt) {
    for (const bool isFirst : {false, true}) {
        const std::string counter = "uniform atomic_uint hits\n", buffer = "uniform uint buffer\n";
        LegacyShaderPtr inputs[] = {
            parseLegacy("fragment flags(0x800000)\nuniform float4 k\nfunction f()\nCALL f"),
            parseLegacy("fragment\n" + (isFirst ? counter + buffer : buffer + counter) +
                        "function f() {\nRET\n}")};
        inputs[1]->uniforms[!isFirst]->counterBuffer = isFirst;
        ztSHADER *all[] = {inputs[0].get(), inputs[1].get()}, *merged;
        ASSERT_EQ(ztSHADER_MergeShader(2, all, &merged), ztSTATUS_OK);
        EXPECT_EQ(merged->uniforms[1 + !isFirst]->counterBuffer, 1 + isFirst);
    }
}

// The same object is merged into two mains of different shape. The second main has a further
// uniform and an array on other temps, so places remembered from the first merge would be wrong.
// That is why `libLinkMaps` has to be null again after each round.
TEST(MergeShader, AnObjectServesSeveralPrograms) {
    useChip();
    const LegacyShaderPtr object = parseLegacy(
        "fragment\nuniform float4 k\nvariable float4 g = t3\n"
        "function f(in t1, out t2) {\nADD t3, t1, k\nMUL t2, t3, k\nRET\n}");
    const std::string head = "fragment flags(0x800000)\nattribute float4 a\n";
    for (const std::string declared : {"output float4 o = t1\n",
                                       "uniform float4 other\nvariable float4 x[4] = t9\n"
                                       "output float4 o = t1\nMOV t10, other\n"}) {
        const LegacyShaderPtr main = parseLegacy(
            head + declared + "function f(in t5, out t6)\nMOV t5, a\nCALL f\nMOV t1, t6");
        ztSHADER *all[] = {main.get(), object.get()}, *merged;
        ASSERT_EQ(ztSHADER_MergeShader(2, all, &merged), ztSTATUS_OK);
        EXPECT_THAT(checkShader(merged), IsEmpty());
        // f adds k to its input and multiplies by k, so the result is (a + k) * k in both
        // programs, wherever `g` has been placed.
        const LegacyShaderPtr whole = parseLegacy(
            "fragment\nattribute float4 a\nuniform float4 k\noutput float4 o = t1\n"
            "ADD t3, a, k\nMUL t1, t3, k");
        EXPECT_EQ(difference(behaviourOf(whole.get(), 4), merged), "");
        EXPECT_EQ(object->libLinkMaps, nullptr);
    }
}

// A debugger knows the source of main alone.
TEST(MergeShader, ALineOfAnotherObjectIsNoneOfMain) {
    const Merge merge({"fragment flags(0x800000)\nattribute float4 a\noutput float4 o = t1\n"
                       "function f(in t5, out t6)\nMOV t5, a\nCALL f\nMOV t1, t6",
                       "fragment\nfunction f(in t1, out t2) {\nMUL t2, t1, t1\nRET\n}"},
                      [](ztSHADER& object) {
                          // Marks each instruction of the library object. Main has no locations of
                          // its own here, so after the merge one that is not zero can have come
                          // from the object alone.
                          for (ztSL_INSTRUCTION& inst : codeOf(&object)) inst.srcLoc = 7 << 16;
                      });
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    for (const ztSL_INSTRUCTION& inst : codeOf(merge.result)) EXPECT_EQ(inst.srcLoc, 0u);
}

// Each begins where a vector may.
TEST(MergeShader, SharedVariablesOfObjectsLieBehindEachOther) {
    const Merge merge(
        {"compute flags(0x800000)\nstorageblock S size(20) shared { int4 a offset(0)  int b "
         "offset(16) }\nfunction f()\nCALL f",
         "compute\nstorageblock S size(24) shared { int2 c offset(0)  int4 d offset(8) }\n"
         "function f() {\nRET\n}"});
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    // `a` and `b` keep 0 and 16. The memory of main ends at 20, and the next multiple of 16 is 32,
    // where `c` goes. It ends at 40, so `d` goes to 48 and not to 8 behind `c` as in its own
    // object. With its 16 bytes the block becomes 64 long.
    std::vector<int32_t> places;
    for (const ztVARIABLE* variable : variablesOf(merge.result))
        places.push_back(variable->memoryOffset);
    EXPECT_THAT(places, ElementsAre(0, 16, 32, 48));
    EXPECT_EQ(merge.result->storageBlocks[0]->byteSize, 64u);
}

TEST(MergeShader, ABlockListsTheSharedVariablesOfAllObjects) {
    // Main has `a` and `b`, and the second object adds `c`, alone or with one it shares with main,
    // in front of or behind it.
    for (const char* members : {"{ int4 a offset(0)  int4 c offset(16) }", "{ int4 c offset(0) }",
                                "{ int4 c offset(0)  int4 b offset(16) }"}) {
        const Merge merge = {
            "compute flags(0x800000)\nstorageblock S size(32) shared { int4 a offset(0)  int4 b "
            "offset(16) }\nfunction f()\nCALL f",
            std::string("compute\nstorageblock S size(32) shared ") + members +
                "\nfunction f() {\nRET\n}"};
        ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
        const int16_t first = merge.result->storageBlocks[0]->description.firstMember;
        std::string names;
        // Follows the chain from the first member. A chain that was cut would lose a letter, and
        // one that took over the other object's links would repeat or reorder them.
        for (const ztVARIABLE* member : Siblings(variablesOf(merge.result), first))
            names += member->name;
        EXPECT_EQ(names, "abc") << members;
    }
}

// In the second shader `b` lies at 16, and its second word is wanted.
TEST(MergeShader, AnOffsetIntoASharedVariableFollowsIt) {
    const Merge merge(
        {"compute flags(0x800000)\nstorageblock S size(16) shared { int4 b offset(0) }\n"
         "function f()\nMOV i2.x, S.x\nADD i3.x, i2.x, 0\nCALL f",
         "compute\nstorageblock S size(32) shared { int4 a offset(0)  int4 b offset(16) }\n"
         "MOV i2.x, S.x\nADD i3.x, i2.x, 20\nfunction f() {\nSTORE i4.x, i3.x, 0\nRET\n}"});
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    std::vector<uint32_t> offsets;
    // The second operand of an ADD is the offset here. That of main stays 0. The 20 meant b at 16
    // plus 4 bytes, and with `b` at 0 in the merged block it has to become 4.
    for (const ztSL_INSTRUCTION& inst : codeOf(merge.result))
        if (inst.opcode == ztSL_ADD) offsets.push_back(sl::sourceOf(inst, 1).bits());
    EXPECT_THAT(offsets, testing::UnorderedElementsAre(0, 4));
}

// The offsets in the code are those of who added them first.
TEST(MergeShader, AnObjectThatOnlyDeclaresSharedVariablesMovesNoOffset) {
    const std::string declares =
        "compute\nstorageblock S size(32) shared { int4 a offset(0)  int4 b offset(16) }\n";
    // Main keeps `b` at 0 and `c` at 16, and `a` is added behind them at 32. The third input
    // counted `a` from 0, so its offset 4 becomes 36. The 0 and 24 of main must stay, although
    // `declares` places `b` at 16. The 36 comes first because that object's initialising code is
    // put in front.
    const Merge merge(
        {"compute flags(0x800000)\nstorageblock S size(32) shared { int4 b offset(0)  int4 c "
         "offset(16) }\nfunction f()\nfunction g()\nMOV i2.x, S.x\nADD i3.x, i2.x, 0\n"
         "ADD i4.x, i2.x, 24\nCALL f\nCALL g",
         declares + "function f() {\nRET\n}",
         "compute\nstorageblock S size(16) shared { int4 a offset(0) }\nMOV i5.x, S.x\n"
         "ADD i6.x, i5.x, 4\nfunction g() {\nSTORE i7.x, i6.x, 0\nRET\n}",
         declares});
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    std::vector<uint32_t> offsets;
    for (const ztSL_INSTRUCTION& inst : codeOf(merge.result))
        if (inst.opcode == ztSL_ADD) offsets.push_back(sl::sourceOf(inst, 1).bits());
    EXPECT_THAT(offsets, ElementsAre(36, 0, 24));
}

// The code takes the address of the memory wherever it needs it.
TEST(MergeShader, SharedVariablesOfOneObjectLeaveThoseOfOthersAlone) {
    // Main stores 7 in its shared variable, calls f and reads the variable back. f stores 5 in a
    // variable of its own and returns what it reads there. The first half of `out` must still show
    // 7 and the second half 5.
    const std::string head = "compute flags(0x800000)\nstorageblock out size(32)\n";
    const std::string main =
        "STORE i1, S.x, 0\nCALL f\nLOAD i2, S.x, 0\nSTORE i2, out.x, 0\n"
        "STORE i3, out.x, 16";
    // `offset` is where `b` lies in the second object. In the first case it is 0, the place of `a`
    // in main, so leaving it there would let the 5 replace the 7.
    const struct {
        const char *main, *other, *offset;
    } cases[] = {
        {"{ int4 a offset(0) }", "size(16) shared { int4 b offset(0) }", "0"},
        {"{ int4 a offset(0) }", "size(32) shared { int4 a offset(0)  int4 b offset(16) }", "16"},
        {"{ int4 a offset(0) }", "size(64) shared { int4 b offset(48) }", "48"},
    };
    for (const auto& [own, other, offset] : cases) {
        // The address is used in two ways, once directly in the STORE and once through an ADD into
        // i5.x. Both have to lead to the same place after the merge.
        const std::string function = std::string("function f(out i3) {\nMOV i4, 5\n") +
                                     "STORE i4, S.x, " + offset + "\nADD i5.x, S.x, " + offset +
                                     "\nLOAD i3, i5.x, 0\nRET\n}";
        const Merge merge = {head + "storageblock S size(16) shared " + own +
                                 "\nfunction f(out i3)\nMOV i1, 7\n" + main,
                             std::string("compute\nstorageblock S ") + other + "\n" + function};
        ASSERT_EQ(merge.status, ztSTATUS_OK) << other << merge.messages;
        EXPECT_THAT(checkShader(merge.result), IsEmpty());
        const LegacyShaderPtr whole =
            parseLegacy(head + "MOV i2, 7\nSTORE i2, out.x, 0\nMOV i3, 5\nSTORE i3, out.x, 16");
        const EvalResult wanted = evaluate(whole.get(), {}), result = evaluate(merge.result, {});
        EXPECT_EQ(result.error, "");
        // The eight words of `out` are two vectors. Words 0 and 3 are the ends of the first, 4 and
        // 7 those of the second.
        for (const uint32_t word : {0, 3, 4, 7})
            EXPECT_EQ(result.memory.at("out")[word].bits, wanted.memory.at("out")[word].bits)
                << other << word;
    }
}

TEST(MergeShader, SharedVariablesNeedNoRecordsIfOneObjectUsesThem) {
    // `used` declares the block without saying what is in it, which leaves the merge nothing to
    // place. That is accepted here because just one input touches the memory: f in the first two
    // merges, main in the third. If both do, the merge is refused for want of members.
    const std::string used = "storageblock S size(16) shared", body = "\nSTORE i4, S.x, 0\n",
                      main = "compute flags(0x800000)\n" + used + "\nfunction f()\n";
    for (const Merge& merge :
         {Merge{main + "CALL f",
                "compute\n" + used + " { int4 b offset(0) }\nfunction f() {" + body + "RET\n}"},
          Merge{main + "CALL f", "compute\n" + used + "\nfunction f() {" + body + "RET\n}"},
          Merge{main + "CALL f" + body, "compute\n" + used + "\nfunction f() {\nRET\n}"}}) {
        EXPECT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
        EXPECT_THAT(checkShader(merge.result), IsEmpty());
    }
}

TEST(MergeShader, TakesArgumentsAlongThatLieOutsideTheTempsOfTheirFunction) {
    const std::string head =
        "fragment flags(0x800000)\nattribute float4 color\n"
        "output float4 result = t1\n";
    // The function's own range is set to temp 5 alone, while its arguments are t1 and t9. Those
    // must be given new places too, or they would meet the temps of main: t1 is the output there.
    // f returns 2 * color * color.
    const Merge merge({head + "function f(in t2, out t3)\nMOV t2, color\nCALL f\nMOV t1, t3",
                       "fragment\nfunction f(in t1, out t9) {\nADD t5, t1, t1\nMUL t9, t5, t1\n"
                       "RET\n}"},
                      [](ztSHADER& library) {
                          library.functions[0]->firstTemp = library.functions[0]->lastTemp = 5;
                          library.functions[0]->tempCount = 1;
                      });
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    const LegacyShaderPtr whole = parseLegacy(head + "ADD t2, color, color\nMUL t1, t2, color");
    EXPECT_EQ(difference(behaviourOf(whole.get()), merge.result), "");
}

// `builtin` is declared with a kind and has no body in either input. Unlike an ordinary function
// without code it does not make the merge fail. It stays a declaration, and the flag records that
// the library is still needed.
TEST(MergeShader, LeavesBuiltinsToTheLibrary) {
    const Merge merge = {"vertex flags(0x800000)\nfunction f(out t1)\nCALL f\nNOP", R"(vertex
        function builtin(in t1, out t2) kind(70)
        function f(out t3) {
            MOV t1, 1.0
            CALL builtin
            MOV t3, t2
            RET
        })"};
    ASSERT_EQ(merge.status, ztSTATUS_OK);
    EXPECT_THAT(checkShader(merge.result), IsEmpty());
    EXPECT_TRUE(merge.result->flags & ztSHADER_FLAG_NEEDS_BUILTINS);
    const ztFUNCTION* builtin = sl::functionByName(merge.result, "builtin");
    const std::span code = codeOf(merge.result, sl::functionByName(merge.result, "f"));
    // The three instructions of f are the MOV of the argument, the CALL and the MOV of the result.
    // They must agree with the record of `builtin` after temps and labels have been renumbered.
    EXPECT_EQ(code[0].target.index, builtin->arguments[0].temp);
    EXPECT_EQ(code[1].target.index, builtin->label);
    EXPECT_EQ(code[2].source[0].index, builtin->arguments[1].temp);
    EXPECT_EQ(builtin->kind, 70);
}

TEST(MergeShader, TheLayoutAndSharedVariablesMayStandInAnyObject) {
    // The fourth number tells whether the size was declared. Main has 0 there, so its 1, 1, 1 is
    // no demand and the 4, 2, 3 of the other object wins. In the block, `b` keeps offset 0 and `a`
    // is added behind it, which again makes 32 bytes.
    const Merge merge = {
        "compute flags(0x800000) layout(1, 1, 1, 0)\n"
        "storageblock S size(16) shared { int4 b offset(0) }\nfunction f()\nCALL f",
        "compute layout(4, 2, 3, 1)\n"
        "storageblock S size(32) shared { int4 a offset(0)  int4 b offset(16) }\n"
        "function f() {\nRET\n}"};
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    EXPECT_THAT(merge.result->layout.compute.localSize, ElementsAre(4, 2, 3));
    EXPECT_TRUE(merge.result->layout.compute.isSizeDeclared);
    EXPECT_EQ(merge.result->storageBlocks[0]->byteSize, 32);

    // The same with the roles exchanged: an undeclared size in the second object must not replace
    // the declared one of main.
    const Merge inMain = {"compute flags(0x800000) layout(8, 4, 2, 1)\nfunction f()\nCALL f",
                          "compute layout(1, 1, 1, 0)\nfunction f() {\nRET\n}"};
    EXPECT_THAT(inMain.result->layout.compute.localSize, ElementsAre(8, 4, 2));
    // These fields are set in the second object alone, so finding them in the result shows that
    // they are taken over and not just kept from main.
    const Merge fragments(
        {"fragment flags(0x800000)\nfunction f()\nCALL f", "fragment\nfunction f() {\nRET\n}"},
        [](ztSHADER& last) {
            last.earlyFragTest = last.usesLastFragData = last.disableEZ = 1;
            last.blendModeQualifier = 6;
        });
    EXPECT_TRUE(fragments.result->earlyFragTest);
    EXPECT_TRUE(fragments.result->usesLastFragData);
    EXPECT_TRUE(fragments.result->disableEZ);
    EXPECT_EQ(fragments.result->blendModeQualifier, 6u);
}

TEST(MergeShader, AnotherObjectMaySayHowOftenAStageRuns) {
    const std::string body = "\nfunction f() {\nRET\n}";
    // The four numbers are invocations, vertices, input and output, and -1 leaves one open. Main
    // leaves the invocations open, so the 5 of the other object counts, while its own open fields
    // must not erase those of main.
    const Merge geometry = {"geometry flags(0x800000) layout(-1, 4, 0, 1)\nfunction f()\nCALL f",
                            "geometry layout(5, -1, -1, -1)" + body};
    ASSERT_EQ(geometry.status, ztSTATUS_OK) << geometry.messages;
    EXPECT_EQ(geometry.result->layout.geometry.invocations, 5u);
    const std::string unset = "geometry flags(0x800000)", set = " layout(2, 4, 3, 6)";
    // A complete layout must survive whether it stands in the other object or in main.
    for (const Merge& merge : {Merge{unset + "\nfunction f()\nCALL f", "geometry" + set + body},
                               Merge{unset + set + "\nfunction f()\nCALL f", "geometry" + body}}) {
        ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
        const auto& [invocations, maxVertices, input, output] = merge.result->layout.geometry;
        EXPECT_THAT((std::array{invocations, maxVertices, input, output}), ElementsAre(2, 4, 3, 6));
    }
    const Merge control({"tcs flags(0x800000)\nfunction f()\nCALL f", "tcs" + body},
                        [](ztSHADER& last) { last.layout.tcs.outputVertices = 3; });
    ASSERT_EQ(control.status, ztSTATUS_OK) << control.messages;
    EXPECT_EQ(control.result->layout.tcs.outputVertices, 3u);
}

// Each of them in an object of its own, as the language allows.
TEST(MergeShader, OtherObjectsMaySayHowPatchesAreDivided) {
    const std::string text = "\nfunction f() {\nRET\n}";
    // The four numbers are mode, spacing, ordering and point mode, with 0 for one that is not
    // given. Each of the three objects fills a gap that the rest leave, so a merge that copied a
    // layout as a whole would lose the earlier ones.
    const Merge merge = {"tes flags(0x800000)\nfunction f()\nCALL f",
                         "tes layout(1, 0, 0, 0)" + text, "tes layout(0, 2, 0, 0)",
                         "tes layout(0, 0, 1, 1)"};
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    const auto& [mode, spacing, ordering, pointMode] = merge.result->layout.tes;
    EXPECT_THAT((std::array{mode, spacing, ordering, pointMode}),
                ElementsAre(NUR_TESS_QUADS, NUR_TESS_FRACTIONAL_ODD, NUR_TESS_CLOCKWISE, 1));
}

TEST(Merge, ShowsItsStepsWhenAsked) {
    useChip();
    ztGetOptimizerOption()[ztOPTION_DUMP_CODEGEN_VERBOSE] = 1;
    const LegacyShaderPtr main = parseLegacy(
                              "geometry flags(0x800000) layout(1, 4, 0, 1)\n"
                              "function f()\nCALL f"),
                          other =
                              parseLegacy("geometry layout(1, -1, -1, -1)\nfunction f() {\nRET\n}"),
                          program = parseLegacy("kernels\nkernel k() {\nRET\n}");
    ztSHADER *all[] = {main.get(), other.get()}, *merged;
    hepTestCaptureConsole();
    const ztSTATUS status = ztSHADER_MergeShader(2, all, &merged);
    const ztSTATUS loadStatus = ztSHADER_LoadKernel(program.get(), "k");
    const std::string text = hepTestTakeConsole();
    // The option belongs to the whole process, so it is reset before the statuses are checked. If
    // `require` threw first, later tests would go on printing.
    ztGetOptimizerOption()[ztOPTION_DUMP_CODEGEN_VERBOSE] = 0;
    require(status);
    require(loadStatus);
    size_t at = 0;
    // Each search begins where the last title was found, so the order is tested and not just the
    // presence. It begins at the match and not behind it, so a title that directly followed itself
    // in this list would be found twice in one place.
    for (const char* title : {"Incoming GEO Shader", "CALL", "Incoming GEO Shader", "f() :=",
                              "Shader after merging", "CALL", "Shader after LoadKernel(k)", "RET"})
        ASSERT_NE(at = text.find(title, at), text.npos) << title << " in\n" << text;
}

// The constants of a kernel program lie in its memory, and those of a library behind them.
TEST(CopyFunction, TheConstantsOfALibraryGetAPlaceBehindTheKernels) {
    useChip();
    // The three words of the program take 12 bytes. The library's memory goes behind them, so `a`
    // moves from 0 to 12 and `b` from 8 to 20. `unread` is not used by f and gets no uniform.
    const LegacyShaderPtr program = parseLegacy(
        "kernels constants(1, 2, 3)\nuniform int own flags(0x20) offset(4)\nfunction f(out i1.x) "
        "kind(69)\nkernel k() {\nCALL f\nRET\n}");
    const LegacyShaderPtr library = parseLegacy(
        "kernels constants(40, 50, 60)\nuniform int a flags(0x20) offset(0)\n"
        "uniform int b flags(0x20) offset(8)\nuniform int unread flags(0x20) offset(4)\n"
        "function f(out i1.x) {\nADD i1.x, a, b\nRET\n}");
    require(ztSHADER_LinkLibFunction(program.get(), library.get(), "f", nullptr));
    // The second call must find the memory already added. Otherwise the 40, 50, 60 would appear
    // twice in the list below.
    for (int twice = 0; twice < 2; ++twice)
        require(_ztSHADER_AddLibraryConstantMemory(program.get(), library.get()));
    ztSHADER_FreeLibLinkMaps(program.get());
    EXPECT_THAT(
        std::span(static_cast<uint32_t*>(program->constantMemory), program->constantMemorySize / 4),
        ElementsAre(1, 2, 3, 40, 50, 60));
    std::string places;
    for (const ztUNIFORM* uniform : uniformsOf(program.get()))
        places += uniform->name + (" " + std::to_string(uniform->offset)) + " ";
    EXPECT_EQ(places, "own 4 a 12 b 20 ");
}

// From a library, whose interface is not joined with that of the shader.
TEST(CopyFunction, BringsTheUniformsAndInputsThatItReads) {
    useChip();
    const std::string head =
        "fragment\nattribute float4 color\nuniform int i\noutput float4 o = t1\n";
    // From q[0].c to q[1].c it is three registers, one for `b` and two for `c`. The library code
    // therefore multiplies the odd or even bit of `i` by 3 to choose the element, which works only
    // if the whole structure is copied with its members in order.
    const std::string structure =
        "uniform struct s { float4 a  struct q[2] { float4 b  float4 c[2] } }\n";
    const LegacyShaderPtr shader =
        parseLegacy(head + "function f(in t2, out t3)\nMOV t2, color\nCALL f\nMOV t1, t3");
    const LegacyShaderPtr library =
        parseLegacy("fragment unpacked\nattribute float4 normal\nattribute float4 color\n" +
                    structure + "uniform int i\nuniform float4 k = (1.0, 2.0, 3.0, 4.0)\n" + R"(
        function g(in t3, out t4) {
            AND_BITWISE i5.x, i.x, 1
            MUL i6.x, i5.x, 3
            ADD t4, t3, "s.q[0].c"[i6.x]
            RET
        }
        function f(in t1, out t2) {
            MUL t3, t1, k
            CALL g
            ADD t2, t4, normal
            RET
        })");
    const ztDESCRIPTION description{.prevBlock = -1};
    ztIO_BLOCK* block;
    require(ztSHADER_AddIoBlock(library.get(), "B", "", &description, 0, &block));
    // Puts `normal` into a block that the shader does not have, so the copied input refers to a
    // record outside itself.
    library->attributes[0]->ioBlockIndex = block->index;
    // The second copy must return the function that the first one filled in. It is functions[0],
    // the declaration that the shader had from the beginning.
    for (int twice = 0; twice < 2; ++twice) {
        ztFUNCTION* copy;
        require(_ztSHADER_CopyFunction(shader.get(), library.get(), "f", &copy));
        EXPECT_EQ(copy, shader->functions[0]);
    }
    ztSHADER_FreeLibLinkMaps(shader.get());
    EXPECT_THAT(checkShader(shader.get()), IsEmpty());
    // f multiplies color by k, passes it through g, which adds the chosen element, and then adds
    // `normal`. The expected shader writes the four factors of k out as constants.
    const LegacyShaderPtr whole =
        parseLegacy(head + "attribute float4 normal\n" + structure +
                    "MUL t2.x, color.x, 1.0\nMUL t2.y, color.y, 2.0\nMUL t2.z, color.z, 3.0\n"
                    "MUL t2.w, color.w, 4.0\nAND_BITWISE i5.x, i.x, 1\nMUL i6.x, i5.x, 3\n"
                    "ADD t3, t2, \"s.q[0].c\"[i6.x]\nADD t1, t3, normal");
    EXPECT_EQ(difference(behaviourOf(whole.get()), shader.get()), "");
    EXPECT_EQ(_ztSHADER_CopyFunction(shader.get(), library.get(), "none", nullptr),
              ztSTATUS_LIBRARY_FUNCTION_MISSING);
}

TEST(Merge, RefusesFunctionsThatCallEachOtherFromAfar) {
    // Each text by itself is harmless, as it calls a function that it merely declares. The circle
    // from f to g and back closes when the bodies are joined, so the merge has to look for it, for
    // shaders and for kernels.
    const std::string f = "function g()\nfunction f() {\nCALL g\nRET\n}\n";
    const std::string g = "function f()\nfunction g() {\nCALL f\nRET\n}\n";
    const std::string kernel = "kernel k() {\nCALL f\nRET\n}\n";
    EXPECT_EQ((Merge{"vertex flags(0x800000)\nCALL f\n" + f, "vertex\n" + g}).status,
              ztSTATUS_RECURSION);
    EXPECT_EQ((Merge{"kernels\n" + f + kernel, "kernels\n" + g}).status, ztSTATUS_RECURSION);
}

TEST(Merge, RefusesAFunctionThatHasOtherArguments) {
    // The names agree and the numbers of arguments do not. The call has been written for the
    // declaration, so the body cannot be put in its place.
    const Merge merge{"vertex flags(0x800000)\nfunction f()\nCALL f",
                      "vertex\nfunction f(in t1) {\nRET\n}"};
    EXPECT_EQ(merge.status, ztSTATUS_LIBRARY_FUNCTION_MISSING);
    EXPECT_THAT(merge.messages, testing::HasSubstr("'f' has 0 arguments where it is declared"));
}

// An application may have declared another function than it has written.
TEST(Merge, WarnsOfArgumentsWithOtherComponents) {
    const std::string main = "vertex flags(0x800000)\n";
    // The difference lies between main and an object, within the functions of two objects that
    // call each other, and between two programs of kernels. In the last two the call appears
    // twice.
    for (const Merge& merge :
         {Merge{main + "function f(in t1)\nCALL f", "vertex\nfunction f(in t1.xyz) {\nRET\n}"},
          Merge{main + "function g()\nCALL g\nfunction f(in t1.xyz) {\nRET\n}",
                "vertex\nfunction f(in t1)\nfunction g() {\nCALL f\nCALL f\nRET\n}"},
          Merge{"kernels\nfunction f(in t1)\nkernel k() {\nCALL f\nCALL f\nRET\n}",
                "kernels\nfunction f(in t1.xyz) {\nRET\n}"}}) {
        EXPECT_EQ(merge.status, ztSTATUS_OK);
        const size_t first = merge.messages.find("argument 0 of 'f' has ");
        EXPECT_NE(first, std::string::npos);
        // The first and the last mention are the same place, so the warning is given once however
        // many calls there are.
        EXPECT_EQ(first, merge.messages.rfind("argument "));
    }
}

TEST(Merge, SaysWhatIsWrong) {
    const std::string main = "vertex flags(0x800000)\nfunction f()\n";
    const std::string body = "\nfunction f() {\nRET\n}\n";
    const std::string g = "\nfunction g() {\nRET\n}\n";
    // The text stops in the middle of a layout, and each case completes it with the input and
    // output layout it needs.
    const std::string geometry = "geometry flags(0x800000) layout(1, -1, ";
    // Each merge runs while this array is being built, and keeps its status and messages. The loop
    // at the end just compares them.
    const struct {
        Merge merge;
        const char* message;
    } cases[] = {
        {{"vertex"}, "no main shader is defined"},
        {{main, "fragment"}, "cannot merge shaders of different types"},
        {{main, main}, "more than one main functions are defined."},
        {{main}, "ERROR: undefined function f"},
        {{main, "vertex\nfunction f()"}, "f is undefined"},
        {{main, "vertex" + body, "vertex" + body}, "f is redefined"},
        {{main, "vertex" + body + body}, "an object has 2 functions 'f'"},
        {{main, "vertex" + g + g + "function f() {\nCALL g\nRET\n}"}, "2 functions 'g'"},
        {{main + g + g, "vertex\nfunction g()\nfunction f() {\nCALL g\nRET\n}"}, "2 functions 'g'"},
        {{"compute flags(0x800000) layout(8, 1, 1, 1)", "compute layout(4, 2, 1, 1)"},
         "work groups of different sizes"},
        {{"compute flags(0x800000)\nstorageblock S size(16) shared\nfunction f()\n"
          "STORE i1, S.x, 0\nCALL f",
          "compute\nstorageblock S size(16) shared { int4 b offset(0) }\n"
          "function f() {\nSTORE i2, S.x, 0\nRET\n}"},
         "several objects use shared variables, so the block needs members"},
        {{geometry + "-1, 1)", "geometry layout(1, 4, -1, 1)"}, "no input layout"},
        {{geometry + "-1, 1)", "geometry layout(1, 4, 0, 2)"}, "mismatched output layout"},
        {{geometry + "0, 1)", "geometry layout(1, 4, 1, 1)"}, "mismatched input layout"},
        {{geometry + "0, -1)"}, "no output layout"},
        {{main + "uniform int u\nCALL f", "vertex\nuniform float u" + body},
         "uniform u is declared in two ways"},
        {{main + "uniform float u\nCALL f", "vertex\nuniform float u[3]" + body},
         "uniform u is declared in two ways"},
        {{main + "uniformblock B size(32) { float4 a offset(0)  float4 b offset(16) }\nCALL f",
          "vertex\nuniformblock B size(32) { float4 b offset(0)  float4 a offset(16) }" + body},
         "uniform b is declared in two ways"},
        {{main + "storageblock B size(32) { float4 a offset(0)  float4 b offset(16) }\nCALL f",
          "vertex\nstorageblock B size(32) { float4 b offset(0)  float4 a offset(16) }" + body},
         "variable b is declared in two ways"},
        {{main + "attribute float2 a\nCALL f", "vertex\nattribute float4 a" + body},
         "input a is declared in two ways"},
        {{main + "output float4 o = t1\nCALL f", "vertex\noutput float2 o = t1" + body},
         "output o is declared in two ways"},
        {{main + "variable int v = i1\nCALL f", "vertex\nvariable int2 v = i1" + body},
         "variable v is declared in two ways"},
        // Only an array that main has too can grow.
        {{main + "CALL f", "vertex\noutput float4 o[2] = t1" + body,
          "vertex\noutput float4 o[4] = t1"},
         "output o is declared in two ways"},
        // Only an offset that is added to the address can follow its variable.
        {{"compute flags(0x800000)\nstorageblock S size(16) shared { int4 b offset(0) }\n"
          "function f()\nCALL f",
          "compute\nstorageblock S size(32) shared { int4 a offset(0)  int4 b offset(16) }\n"
          "MOV i2.x, S.x\nSTORE i3.x, i2.x, 16" +
              body},
         "shared variable b is declared in two ways"},
        {{"kernels\nfunction f(in t1)\nkernel k() {\nCALL f\nRET\n}",
          "kernels\nfunction f(in t1, out t2) {\nMOV t2, t1\nRET\n}"},
         "'f' has 1 arguments where it is declared, and 2 with its code"},
        {{"kernels\nfunction f()"}, "program has unresolved extern symbols"},
        {{"kernels\nkernel k() {\nCALL 9\nRET\n}", "kernels"}, ""},
        {{"kernels" + body, "kernels" + body}, "ERROR: function \"f\" multiply defined"},
        {{"kernels" + body, "kernels\nkernel k()"},
         "ERROR: extern kernel function \"k\" undefined"},
        {{"kernels\nvariable int v flags(0x80) = i1", "kernels"},
         "extern variable \"v\" undefined"},
    };
    for (const auto& [merge, message] : cases) {
        EXPECT_EQ(merge.status, ztSTATUS_INVALID_DATA) << message;
        EXPECT_THAT(merge.messages, HasSubstr(message));
    }
}

// `b` would move, and this code would go on to its old place.
TEST(Merge, RefusesToMoveASharedVariableThatCodeFindsByItself) {
    // Main has `b` at 0, so the 16 in the object would have to change. It stands in the STORE
    // itself, once with the block's address and once with a copy of it. Only an offset in an ADD
    // to the address can be rewritten, so both forms are refused.
    for (const char* code : {"STORE i3.x, S.x, 16", "MOV i2.x, S.x\nSTORE i3.x, i2.x, 16"}) {
        const Merge merge = {
            "compute flags(0x800000)\nstorageblock S size(16) shared { int4 b offset(0) }\n"
            "function f()\nCALL f",
            "compute\nstorageblock S size(32) shared { int4 a offset(0)  int4 b offset(16) }\n"
            "MOV i4.x, S.x\nfunction f() {\n" +
                std::string(code) + "\nRET\n}"};
        EXPECT_EQ(merge.status, ztSTATUS_INVALID_DATA) << code;
        EXPECT_THAT(merge.messages, HasSubstr("shared variable b is declared in two ways"));
    }
}

// Selects a kernel, runs it in the evaluator and returns the first words of `out`. Selecting
// changes `program`, so a caller that wants a second kernel should pass a copy. After an error the
// list is empty and the comparison of the caller fails.
std::vector<uint32_t> stored(ztSHADER* program, const char* kernel, size_t count) {
    require(ztSHADER_LoadKernel(program, kernel));
    EXPECT_THAT(checkShader(program), IsEmpty());
    EvalInput input;
    // The work item is number 1. The elements of `table` lie four words apart, so table[1] is the
    // 20 in the fifth place.
    input.values = {{"gl_GlobalInvocationID", {1, 0, 0}},
                    {"table", {10, 0, 0, 0, 20}},
                    {"bias", {100}},
                    {"gl_WorkGroupID", {0, 0, 0}},
                    {"gl_LocalInvocationID", {0, 0, 0}},
                    {"#num_groups", {1, 1, 1}},
                    {"#local_size", {1, 1, 1}}};
    const EvalResult result = evaluate(program, input);
    EXPECT_EQ(result.error, "");
    std::vector<uint32_t> words;
    for (size_t i = 0; result.error.empty() && i < count; ++i)
        words.push_back(result.memory.at("out")[i].bits);
    return words;
}

TEST(MergeKernel, GivesEachInputItsOwnTempsUniformsAndMemories) {
    const std::string entry =
        " entry {\n MOV u1.x, #private_address.x\n MOV u4.x, #constant_address.x\n }\n";
    const std::string addresses = R"(
        attribute uint3 #global_id
        uniform uint #private_address flags(8)
        uniform uint #constant_address flags(9)
    )";
    // Both programs use u1 and u4 for their memory addresses and have variables of the same names
    // on different temps. `counter` is defined in the first and extern in the second, and `limit`
    // the other way round, at offset 8 in one and 16 in the other.
    const Merge merge = {
        "kernels flags(0x400) shared(8) args(1) constants(1, 2, 3) private(4) unpacked" +
            addresses + R"(
        variable int counter = i8
        variable int limit flags(0x80) offset(8) = i14
        function fetch(in u9.x, out i10.x)
        kernel main(global out = u11.x) {
            MOV i8.x, 5
            LOAD i12.x, u4.x, 4
            STORE i12.x, u1.x, 0
            MOV u9.x, u11.x
            CALL fetch
            STORE i10.x, u11.x, 0
            LOAD i13.x, u1.x, 0
            STORE i13.x, u11.x, 4
            STORE i8.x, u11.x, 8
            LOAD i13.x, u4.x, 8
            STORE i13.x, u11.x, 16
            RET
        })" +
            entry,
        "kernels flags(0x400) shared(8) args(3) constants(40, 50, 60, 70, 80) "
        "private(4)\nattribute uint3 #local_id" +
            addresses + R"(
        uniform int table[2]
        variable int counter flags(0x80) = i20
        variable int limit offset(16) = i21
        function fetch(in u8.x, out i9.x) {
            LOAD i10.x, u4.x, 4
            STORE i10.x, u1.x, 0
            MOV u11.x, #global_id.x
            JMP.Z none, u11.x
            ADD i9.x, i10.x, table[u11.x].x
            MOV i20.x, 6
          none:
            STORE1 i0.x, u8.x, 0
            STORE i10.x, u8.x, 12
            RET
        }
        kernel other(int bias = i12.x, global out = u13.x) {
            LOAD i14.x, u4.x, 0
            ADD i15.x, i14.x, i12.x
            STORE i15.x, u13.x, 0
            RET
        })" +
            entry};
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    ztSHADER* program = merge.result;
    // The first program has 12 bytes of constants. Those of the second begin at 16 and take 20,
    // which makes 36.
    EXPECT_EQ(program->constantMemorySize, 36);
    EXPECT_EQ(program->privateMemorySize, 16);
    EXPECT_EQ(program->uniformCount, 5);
    EXPECT_EQ(program->attributeCount, 3);
    // This kernel runs on a copy, so that loading it does not alter `program` before `main` is
    // tried. It adds its constant 40 to the bias of 100.
    EXPECT_THAT(stored(loadLegacy(saveLegacy(program)).get(), "other", 1), ElementsAre(140));
    // fetch returns its constant 50 plus table[1], so 70. The 2 is the private value that fetch
    // must not overwrite, and the 6 is `counter` as fetch has set it. The 50 is what fetch wrote
    // at byte 12. The load at 8 names `limit`, which the second program defines at its own offset
    // 16, where the 80 lies.
    EXPECT_THAT(stored(program, "main", 5), ElementsAre(70, 2, 6, 50, 80));
    EXPECT_TRUE(loadLegacy(saveLegacy(program)));
}

TEST(MergeKernel, AFunctionFindsItsMemoriesThoughItsCallerHasNone) {
    // The first program has neither constants nor private memory, so its kernel prepares no
    // addresses. fetch still reads through u4 and u1. With argument 1 it loads from byte 4, stores
    // the 50 in private memory and reads it back.
    const Merge merge = {R"(kernels flags(0x400) shared(8) args(1) unpacked
        function fetch(in u9.x, out i10.x)
        kernel main(global out = u11.x) {
            MOV u9.x, 1
            CALL fetch
            STORE i10.x, u11.x, 0
            RET
        })",
                         R"(kernels flags(0x400) shared(8) constants(40, 50, 60) private(8)
        function fetch(in u8.x, out i9.x) {
            MUL u10.x, u8.x, 4
            LOAD i9.x, u4.x, u10.x
            STORE i9.x, u1.x, 4
            LOAD i9.x, u1.x, 4
            RET
        })"};
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    EXPECT_THAT(stored(merge.result, "main", 1), ElementsAre(50));
}

// Its arguments and values may lie anywhere, also in temps that other front ends share between
// kernels. The function takes the addresses by itself.
TEST(MergeKernel, MemoriesAreFoundWhereverAFrontEndKeepsTheirAddresses) {
    const std::string memories =
        "attribute uint3 #global_id\nuniform uint #private flags(8)\n"
        "uniform uint #constant_address flags(9)\n";
    // Three ways to compute the same address: the item's number times 8, the size of its private
    // memory, plus the base. They differ in the order of operands, in the temps they use and in a
    // shift by 3 instead of the product.
    for (const std::string place : {"MUL u11.x, #global_id.x, 8u\nADD u5.x, u11.x, #private\n",
                                    "MUL u5.x, 8u, #global_id.x\nADD u5.x, #private, u5.x\n",
                                    "LSHIFT u5.x, #global_id.x, 3u\nADD u5.x, u5.x, #private\n"}) {
        const std::string first = "kernels args(2) private(8) constants(1, 2, 3)\n" + memories + R"(
            function f(in u12.x, out u13.x)
            kernel k(global in = u1.x, global out = u4.x) {
                MUL u7.x, #global_id.x, 4u
                LOAD u8.x, u1.x, u7.x
                STORE u8.x, u5.x, 4u
                MOV u12.x, u8.x
                CALL f
                LOAD u9.x, u5.x, 4u
                LOAD u10.x, u6.x, 8u
                ADD u9.x, u9.x, u10.x
                ADD u9.x, u9.x, u13.x
                STORE u9.x, u4.x, u7.x
                RET
            } entry {
            )" + place + "MOV u6.x, #constant_address\n}";
        // This function computes its addresses in its own body, with 16 bytes for each item, while
        // the kernel that calls it counts with 8. After the merge both must find places that do
        // not overlap, neither with each other nor with another item.
        const std::string second =
            "kernels args(1) private(16) constants(10, 20, 30)\n" + memories + R"(
            function f(in u1.x, out u2.x) {
                MUL u3.x, #global_id.x, 16u
                ADD u3.x, u3.x, #private
                ADD u4.x, u1.x, 100u
                STORE u4.x, u3.x, 4u
                LOAD u5.x, #constant_address, 4u
                LOAD u4.x, u3.x, 4u
                ADD u2.x, u4.x, u5.x
                RET
            })";
        // Both orders are tried, so each program is once the one whose memories begin at 0 and
        // once the one that is moved.
        for (const bool isBehind : {false, true}) {
            const Merge merge = isBehind ? Merge{second, first} : Merge{first, second};
            ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
            // A merged program may be merged again.
            const LegacyShaderPtr third =
                parseLegacy("kernels private(32) constants(7)\nkernel l() {\nRET\n}");
            // The third program stands in front with memories of its own, so the places found by
            // the first merge have to move again.
            ztSHADER *both[] = {third.get(), merge.result}, *all;
            require(ztSHADER_MergeKernel(2, both, &all));
            const LegacyShaderPtr owner(all);
            for (const uint32_t level : {0, 1, 2})
                for (const ztSHADER* program : {merge.result, all}) {
                    useChip("full");
                    const uint32_t flags = useKernelLevel(level);
                    Kernel kernel(program, "k");
                    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
                    std::vector<KernelArgument> arguments = {std::vector{1u, 2u, 3u, 4u},
                                                             std::vector<uint32_t>(4)};
                    kernel.run(arguments, {.global = {4, 1, 1}});
                    // For an input x the kernel adds x from its private memory, its constant 3 and
                    // the result of f, which is x + 100 + 20. That is 2 * x + 123, so 1 to 4 give
                    // 125, 127, 129 and 131.
                    EXPECT_THAT(arguments[1].as<uint32_t>(), ElementsAre(125, 127, 129, 131))
                        << level << place << kernel.listing();
                }
        }
    }
}

TEST(MergeKernel, KeepsWhatARandomKernelDoes) {
    for (const uint32_t seed : seeds(20)) {
        const RandomLegacyOptions options = {.type = ztSHADER_TYPE_CL, .isPacked = seed % 2 == 0};
        const std::string text = randomLegacyText(seed, options);
        // Each fourth seed is merged alone. The others come behind a program that has an input, a
        // structure, an array of temps and a function, so their places have to move.
        const Merge merge = seed % 4 == 3 ? Merge{text}
                                          : Merge{R"(kernels args(6)
            attribute uint3 #group_id
            uniform struct t { int a }
            variable float4 other[3] = t1
            function f0() flags(0x400) {
                RET
            }
            kernel unused() {
                CALL f0
                RET
            })",
                                                  text};
        ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
        // A kernel must be chosen before the program can be run, and the choice also has to
        // separate it from `unused` in the first input.
        require(ztSHADER_LoadKernel(merge.result, "compute"));
        ASSERT_EQ(difference(behaviourOf(makeRandomLegacy(seed, options).get(), 2), merge.result),
                  "")
            << seed;
    }
}

TEST(MergeKernel, ARandomKernelDoesTheSameInPieces) {
    for (const uint32_t seed : seeds(40)) {
        const RandomLegacyOptions options = {.type = ztSHADER_TYPE_CL, .isPacked = false};
        const std::vector<std::string> pieces = inPieces(randomLegacyText(seed, options));
        if (pieces.empty()) continue;
        const Merge merge = {pieces[0], pieces[1], pieces[2]};
        ASSERT_EQ(merge.status, ztSTATUS_OK) << seed << merge.messages;
        EXPECT_THAT(checkShader(merge.result), IsEmpty()) << seed;
        // Saved before any kernel is loaded, as loading changes the program. Both the merged
        // program and its copy are then tried.
        const LegacyShaderPtr loaded = loadLegacy(saveLegacy(merge.result));
        ASSERT_TRUE(loaded) << seed;
        const Behaviour wanted = behaviourOf(makeRandomLegacy(seed, options).get(), 2);
        for (ztSHADER* program : {merge.result, loaded.get()}) {
            require(ztSHADER_LoadKernel(program, "compute"));
            ASSERT_EQ(difference(wanted, program), "") << seed;
        }
    }
}

TEST(MergeKernel, PairsOfImagesAndSamplersFollowTheirUniforms) {
    const Merge merge({"kernels\nuniform int first\nkernel k() {\nRET\n}",
                       "kernels\nuniform int image\nuniform int sampler\nkernel l() {\nRET\n}"},
                      [](ztSHADER& last) {
                          // Within its own input the image is uniform 0 and the sampler uniform 1.
                          // Behind `first` both numbers go up by one, and the pair of the kernel
                          // must follow. The second pair carries a sampler value directly, which
                          // has to stay as it is.
                          ztKERNEL_FUNCTION* kernel = last.kernelFunctions[0];
                          const uint8_t image = last.uniforms[0]->index;
                          require(ztKERNEL_FUNCTION_AddImageSampler(kernel, image, false,
                                                                    last.uniforms[1]->index));
                          require(ztKERNEL_FUNCTION_AddImageSampler(kernel, image, true, 0x12));
                      });
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    const ztKERNEL_FUNCTION* kernel = merge.result->kernelFunctions[1];
    ASSERT_EQ(kernel->imageSamplerCount, 2);
    const ztIMAGE_SAMPLER* pairs = kernel->imageSamplers;
    EXPECT_STREQ(sl::uniformByNumber(merge.result, pairs[0].image)->name, "image");
    EXPECT_STREQ(sl::uniformByNumber(merge.result, pairs[0].sampler)->name, "sampler");
    EXPECT_EQ(pairs[1].sampler, 0x12);  // no uniform, but the sampler itself
}

// The third input has a little of everything, and the positions of all of it move.
TEST(MergeKernel, WhatNamesEachOtherStillDoesBehindOtherInputs) {
    const std::string small =
        "kernels args(1) constants(1)\nattribute uint3 #cluster_id\n"
        "uniform sampler2D one\nuniformblock Other { int4 o }\n";
    const std::string third = R"(kernels args(2) constants(7, 8, 9)
        attribute uint3 #global_id
        attribute uint3 #cluster_id
        uniform int gone
        uniform int stored flags(0x20) offset(4)
        uniform sampler2D two[2]
        uniform sampler2D three
        uniformblock Lights { int4 sun  struct s { int a  int b } }
        uniformblock #ConstantUBO { int4 c }
        variable int dropped = i1
        variable struct v { int4 p  struct w { int q  int4 r } } = i2
        variable int own = i20
        function f(in i15.x, out i16.x) {
            ADD i16.x, i15.x, #cluster_id.y
            RET
        }
        kernel other(global out = u10.x, int bias = i11.x) {
            MOV "v.w.r", sun
            MOV i15.x, "s.b".x
            CALL f
            ADD i12.x, "v.w.r".z, i16.x
            STORE i12.x, u10.x, 0
            RET
        })";
    const Merge merge({small + "variable int4 a = i1\nkernel k() {\nRET\n}",
                       small + "variable int4 b = i1\nkernel l() {\nRET\n}", third},
                      [](ztSHADER& last) {
                          // Clears the forward links and then ties the two blocks together, 0 to 1
                          // and back. Two blocks of the other inputs come in front, so the result
                          // must show 2 and 3.
                          for (const int16_t link : {0, 1})
                              last.uniformBlocks[link]->description.nextBlock = -1;
                          last.uniformBlocks[0]->description.nextBlock = 1;
                          last.uniformBlocks[1]->description.prevBlock = 0;
                          (void)ztoOS_Free(nullptr, std::exchange(last.uniforms[0], nullptr));
                          (void)ztoOS_Free(nullptr, std::exchange(last.variables[0], nullptr));
                          // What the function alone knows is no variable of the shader.
                          ztFUNCTION* f = last.functions[0];
                          // Room for one entry is enough, as the function has no local variables
                          // yet. The last variable, `own`, changes hands: lowering the count takes
                          // it from the shader, so it has just one owner when the input is freed.
                          require(ztoOS_Allocate(nullptr, sizeof(void*),
                                                 reinterpret_cast<void**>(&f->localVariables)));
                          f->localVariables[f->localVariableCount++] =
                              last.variables[--last.variableCount];
                      });
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    ztSHADER* all = merge.result;
    EXPECT_THAT(checkShader(all), IsEmpty());
    // #cluster_id occurs in all three inputs and becomes one record, and #global_id is the other.
    EXPECT_EQ(all->attributeCount, 2);
    const auto uniform = [&](const char* name) {
        return uniformsOf(all).find([&](auto* one) { return sl::nameOf(one) == name; });
    };
    EXPECT_EQ(uniform("stored")->offset, 16 + 4);  // behind the constants of the others
    EXPECT_EQ(uniform("one")->offset, -1);
    // Each of the small programs keeps a sampler `one` of its own, taking two registers. `two`
    // follows with two elements at first + 2, then `three` at first + 4, and first + 5 is the next
    // free one.
    const int32_t first = uniform("one")->physical;
    EXPECT_EQ(uniform("two")->physical, first + 2);
    EXPECT_EQ(uniform("three")->physical, first + 4);
    EXPECT_EQ(all->samplerIndex, first + 5u);
    EXPECT_EQ(all->constantUboIndex, 3);
    EXPECT_EQ(all->uniformBlocks[2]->description.nextBlock, 3);
    EXPECT_EQ(all->uniformBlocks[3]->description.prevBlock, 2);
    EXPECT_EQ(uniform("sun")->blockIndex, 2);
    EXPECT_STREQ(all->uniforms[all->uniformBlocks[2]->description.firstMember]->name, "sun");
    // A parent is stored as a position without the places reserved for kernel arguments, while
    // `index` includes them. They have to be subtracted before the two can be compared.
    EXPECT_EQ(uniform("s.b")->parent, uniform("s")->index - all->maxKernelFunctionArgs);
    const ztFUNCTION* f = sl::functionByName(all, "f");
    // `own` was i20 and the argument i15. Their temps may move, but the distance of 5 must stay,
    // which shows that the local variable moved together with the temps of its function.
    EXPECT_EQ(f->localVariables[0]->tempIndex - f->arguments[0].temp, 5u);
    EXPECT_TRUE(loadLegacy(saveLegacy(all)));

    // The comparison uses the text as it was parsed, without the changes made above. The removed
    // records and the moved variable play no part in what `other` computes.
    const LegacyShaderPtr alone = parseLegacy(third);
    for (ztSHADER* shader : {alone.get(), all}) require(ztSHADER_LoadKernel(shader, "other"));
    EXPECT_EQ(difference(behaviourOf(alone.get(), 2), all), "");
}

TEST(MergeKernel, ArgumentsKeepTheNamesOfTheirTypes) {
    useChip();
    LegacyShaderPtr inputs[2];
    ztSHADER* all[2];
    for (const int i : {0, 1}) {
        all[i] = (inputs[i] = parseLegacy("kernels args(1)\nkernel k" + std::to_string(i) +
                                          "(int a = i9.x) {\nRET\n}"))
                     .get();
        // Six bytes hold the five letters and the closing zero. Both programs have their name at
        // place 0 of their own buffer, so in the joined buffer one place has to move, or both
        // arguments would read the same name.
        require(ztSHADER_AddTypeNameBuffer(all[i], 6, i ? "int_b" : "int_a"));
        all[i]->kernelFunctions[0]->uniformArguments[0]->typeNamePlace = 0;
    }
    ztSHADER* merged;
    require(ztSHADER_MergeKernel(2, all, &merged));
    const LegacyShaderPtr program(merged);
    for (const int i : {0, 1})
        EXPECT_STREQ(
            merged->typeNameBuffer + merged->kernelFunctions[i]->uniformArguments[0]->typeNamePlace,
            i ? "int_b" : "int_a");
}

TEST(MergeKernel, EachSizeStaysThatOfItsGroup) {
    // The kernel `l` has a hint of 64, 1, 1 and also gets a required size. When it is loaded, the
    // required one must win, so the kinds of the two properties must not be confused while they
    // are copied.
    const Merge merge(
        {"kernels\nkernel k() {\nRET\n}", "kernels\nkernel l() hint(64, 1, 1) {\nRET\n}"},
        [](ztSHADER& last) {
            const uint32_t size[] = {8, 4, 2};
            require(ztKERNEL_FUNCTION_AddKernelFunctionProperties(
                last.kernelFunctions[0], ztKERNEL_REQUIRED_GROUP_SIZE, 3, size));
        });
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    require(ztSHADER_LoadKernel(merge.result, "l"));
    EXPECT_THAT(merge.result->layout.compute.localSize, ElementsAre(8, 4, 2));
}

TEST(MergeKernel, TheResultPointsIntoNoInput) {
    const Merge merge(
        {"kernels\nkernel k() {\nRET\n}", "kernels\nuniform int u"},
        [](ztSHADER& last) { last.uniforms[0]->addressChainNext = last.uniforms[0]; });
    ASSERT_EQ(merge.status, ztSTATUS_OK) << merge.messages;
    EXPECT_EQ(merge.result->uniforms[0]->addressChainNext, nullptr);
    ztSHADER* none;
    // Without any input there is no program to make, and the call must refuse before it reads the
    // list, which is null here.
    EXPECT_EQ(ztSHADER_MergeKernel(0, nullptr, &none), ztSTATUS_INVALID_DATA);
}

TEST(LoadKernel, TakesAHintWhereNoSizeIsRequired) {
    // The hint becomes the group size, but `isSizeDeclared` stays false, so later code can still
    // tell a suggestion from a demand.
    const LegacyShaderPtr program = parseLegacy("kernels\nkernel k() hint(4, 2, 1) {\nRET\n}");
    require(ztSHADER_LoadKernel(program.get(), "k"));
    EXPECT_THAT(program->layout.compute.localSize, ElementsAre(4, 2, 1));
    EXPECT_FALSE(program->layout.compute.isSizeDeclared);
}

TEST(LoadKernel, KeepsTheKernelsThatItReaches) {
    useChip();
    const LegacyShaderPtr program = richKernelProgram();
    // A name that no kernel has is refused. It comes first, so the loads that follow also show
    // that the failed one has left the program usable.
    EXPECT_EQ(ztSHADER_LoadKernel(program.get(), "none"), ztSTATUS_INVALID_DATA);
    // Loading the same kernel again must change nothing: the second run has to give the same word
    // as the first.
    for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(stored(program.get(), "first", 2).at(1), 5);
    EXPECT_THAT(program->layout.compute.localSize, ElementsAre(8, 8, 1));
    EXPECT_EQ(program->localMemorySize, 32);
    EXPECT_STREQ(program->uniforms[program->uniforms[5]->firstChild]->name, "s.a");
    // The third kernel is not reached from `first`. Its instructions are overwritten with NOP
    // instead of being removed, so its range of code can still be looked up.
    EXPECT_THAT(codeOf(program.get(), &program->kernelFunctions[2]->function),
                Each(Field(&ztSL_INSTRUCTION::opcode, ztSL_NOP)));
}

}  // namespace
