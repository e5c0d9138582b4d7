// The bed of legacy shaders: results worked out by hand, what the evaluator and the checker refuse,
// and that random shaders are sound.
#include "bed/legacy/eval.h"

#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/legacy/checker.h"
#include "bed/legacy/random.h"
#include "bed/seeds.h"
#include "tzc/legacy/merge.h"

using namespace testing;

namespace {

// The outputs lie in t1 and i2, so a case shows its result by writing those two registers. The
// array takes t20 to t22, which is why a case can write array[2] and read t22.
constexpr char kHead[] = R"(fragment
    attribute float4 a
    attribute int4 n
    uniform matrix2x2 m
    uniform struct s[2] { float4 p  float q[2] }
    storageblock data size(16)
    variable float4 array[3] = t20
    output float4 f = t1
    output int4 i = i2
)";

EvalResult run(const std::string& code) {
    useChip();
    EvalInput input;
    // A uniform's register takes four words, so m[1] begins at the fifth word of m and s[1].q[1]
    // at the fifth of s[1].q. Counted from s[0].q, s[1].q[1] is four registers on: q[0], q[1],
    // s[1].p, s[1].q[0], then the 6 that the index i3.y+1 with i3.y = 3 has to find.
    input.values = {{"a", evalFloats({1.5, -2, 0, 4})},
                    {"n", {7, uint32_t(-8), 0, 1}},
                    {"m", evalFloats({1, 2, 0, 0, 3, 4, 0, 0})},
                    {"s[1].q", evalFloats({5, 0, 0, 0, 6})}};
    // The third word has the bytes 0xff and 0x80 lowest, which a load of chars gives as -1 and
    // -128.
    input.memory["data"] = {10, 20, 0x80ff, 40};
    return evaluate(parseLegacy(kHead + code).get(), input);
}

// The components of both outputs that were written.
std::vector<double> written(const EvalResult& result) {
    // Components without a value are left out, so an expectation may be shorter than the outputs:
    // ADD t1.yw gives two numbers, and DIV by n gives three because n.z is 0.
    std::vector<double> values;
    for (const auto& [name, words] : result.outputs)
        for (const EvalWord& word : words)
            if (word.isDefined)
                values.push_back(word.isFloat ? word.asFloat() : double(word.asInt()));
    return values;
}

TEST(LegacyEval, ComputesWhatTheLanguageSays) {
    // Some results hang on a rule. MOD follows the divisor's sign for floats, so -2 by 1.5 is 1,
    // but the dividend's for integers, so -8 by 3 is -2. A shift by 33 counts as one by 1. SET.Z
    // alone gives 1 or 0, but followed by SET.NZ on the same target it selects between the two
    // values. JMP.NE jumps when one component differs, while JMP.GE needs every component to
    // comply, and a.y is -2. ATOMADD has no address of its own: it changes the word that u3.x was
    // loaded from.
    const std::pair<const char*, std::vector<double>> cases[] = {
        {"ADD t1.yw, a.wzyx, -|a|", {-2, -2.5}},
        {"MUL.SAT t1, a, 0.5", {0.75, 0, 0, 1}},
        {"DP3 t1.xz, a, a.w", {-2, -2}},
        {"CROSS t1.xyz, a, a.wzx", {-3, -2.25, 8}},
        {"MOD t1.x, a.y, 1.5\n MOD i2.x, n.y, 3", {1, -2}},
        {"DIV i2, n.x, n", {1, 0, 7}},
        {"RSHIFT i2.x, n.y, 33\n RSHIFT u2.y, n.uint.y, 28", {-4, 15}},
        {"ADD t3.char.x, 100, 100\n MOV i2.x, t3.char.x", {-56}},
        {"SET.L t1.xy, a, 0.0\n CMP.L i2.xy, n, 0", {0, 1, 0, -1}},
        {"CMP.L i2.x, n.uint.y, 5u", {0}},
        {"SET.Z t1, a, 9.0\n SET.NZ t1, a, a", {1.5, -2, 9, 4}},
        {"SET.Z t1, a, 9.0", {0, 0, 1, 0}},
        {"CMP.ANYMSB i2.xy, n, 1\n CMP.ANYMSB i2.xy, n, 2", {1, 1}},
        {"F2I i2.xy, a\n CONV.RTP i2.z, a.x, float\n CONV.SAT t2.uchar.w, n.y, int", {1, -2, 2, 0}},
        {"BITRANGE i2.x, 1, 2\n BITEXTRACT i2.x, n.x\n BITRANGE1 i2.y, 0x204\n BITINSERT i2.y, 1, "
         "7",
         {-1, 0x31}},
        {"MUL t3.long.x, long(0x100000000), long(-3)\n LONGHI i2.x, t3.long.x", {-3}},
        {"MOV t1.xy, m[1]", {3, 4}},
        {"MOV i3.y, 3\n MOV t1.x, \"s[0].q\"[i3.y+1].x", {6}},
        {"MOV t3.x, 1.5\n MOV array[t3.x+1], a\n MOV t1.x, t22.w", {4}},
        {"LOAD i2.yw, data.x, 4", {20, 40}},
        {"LOAD t3.char.xy, data.x, 8\n MOV i2.xy, t3.char", {-1, -128}},
        {"MOV i3, n\n STORE i3.y, data.x, 4\n STORE1 i0.x, data.x, n.w\n LOAD i2.xy, data.x, 0",
         {1, -8}},
        {"LOAD u3.x, data.x, 4\n ATOMADD i2.x, u3.x, 5\n LOAD i2.y, data.x, 4", {20, 25}},
        {"MOV i2.x, 1\n JMP.NE end, a, 0.0\n MOV i2.x, 2\n end:", {1}},
        {"MOV i2.x, 1\n JMP.GE end, a, 0.0\n MOV i2.x, 2\n end:", {2}},
        {"MOV t3.x, 2.0\n function f(in t3.x, out t4.x) {\n ADD t4.x, t3.x, 1.0\n RET\n }\n"
         "CALL f\n MOV t1.x, t4.x\n RET\n MOV t1.x, 0.0",
         {3}},
    };
    for (const auto& [code, expected] : cases) {
        const EvalResult result = run(code);
        EXPECT_EQ(result.error, "") << code;
        EXPECT_EQ(written(result), expected) << code;
    }
}

TEST(LegacyEval, RefusesWhatHasNoMeaning) {
    // The indices lie just past the end: array has the elements 0 to 2, m the rows 0 and 1, and
    // four words from byte 4 reach past a block of 16 bytes. The endless jump shows that the
    // evaluator gives up by itself.
    const std::pair<const char*, const char*> cases[] = {
        {"MOV t1, array[i3.x]", "an index that nobody wrote"},
        {"MOV i3.x, 3\n MOV t1, array[i3.x]", "outside the variable"},
        {"MOV i3.x, 0\n MOV t1, t9[i3.x]", "into no variable"},
        {"MOV t1, m[2]", "outside the uniform"},
        {"LOAD i2, data.x, 4", "no word of memory"},
        {"JMP.L 0, t9.x, 0.0", "nobody wrote"},
        {"top: JMP top", "does not end"},
        {"BITSEL t1, a, a", "not known"},
        {"function f() {\n CALL f\n RET\n }\n CALL f", "recursion"},
    };
    for (const auto& [code, error] : cases) EXPECT_THAT(run(code).error, HasSubstr(error)) << code;
}

TEST(LegacyEval, ReadsTheTextureThatItsOperandsName) {
    const auto texel = [](const std::string& code) {
        const EvalResult result = run("uniform sampler2D tex[2]\n" + code);
        EXPECT_EQ(result.error, "");
        return written(result);
    };
    const auto second = texel("TEXLD t1, tex[1], a.xy");
    EXPECT_EQ(texel("GET_SAMPLER_IDX i3.x, tex[1]\n TEXLD t1, sampler(0+i3.x), a.xy"), second);
    // The projection undoes the factor: a.xy times 4 is (6, -8), and divided by the last
    // component, 4, it is (1.5, -2) again.
    EXPECT_EQ(texel("MUL t3, a, 4.0\n MOV t3.w, 4.0\n TEXLDP t1, tex[1], t3.xyw"), second);
    // Without an index the operand means tex[0]. The two inequalities show that the equal results
    // above don't come from a texture that is the same everywhere.
    EXPECT_NE(texel("TEXLD t1, tex, a.xy"), second);
    EXPECT_NE(texel("TEXBIAS tex[1], 1.0\n TEXLD t1, tex[1], a.xy"), second);
}

TEST(LegacyEval, RunsAWorkGroupFromBarrierToBarrier) {
    // Each item stores its id in its own shared word, at byte 0 or 4, and after the barrier reads
    // the other's, since XOR with 4 swaps these offsets. Without the barrier the first item would
    // read a word that nobody has written yet.
    const LegacyShaderPtr shader = parseLegacy(R"(kernels
        attribute uint3 #local_id
        kernel swap(global out = u1.x) size(2, 1, 1) shared(8) {
            MUL u2.x, #local_id.x, 4
            STORE_L u0.x, u2.x, #local_id.x
            BARRIER
            XOR_BITWISE u3.x, u2.x, 4
            LOAD_L u4.x, u3.x, 0
            STORE u4.x, u1.x, u2.x
            RET
        })");
    ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "swap"), ztSTATUS_OK);
    const auto results = evaluateGroup(shader.get(), groupInputs(shader.get()));
    ASSERT_EQ(results[0].error, "");
    // Item 0 has read the id of item 1 and the other way round, and both words are in the memory
    // of the first result.
    EXPECT_EQ(results[0].memory.at("out")[0].bits, 1u);
    EXPECT_EQ(results[0].memory.at("out")[1].bits, 0u);
}

TEST(LegacyChecker, FindsWhatIsWrong) {
    const std::pair<const char*, const char*> cases[] = {
        {"JMP 9", "jumps out"},
        {"function f() {\n JMP 3\n RET\n }\n NOP\n NOP", "jumps out"},
        {"CALL 0", "calls no function"},
        {"MOV t1, uniform(40)", "no such uniform"},
        {"MOV t1, t9[i3.x]", "into no variable"},
        {"TEXBIAS a, a", "partner is missing"},
        {"JMP in\n SET.Z t1, a, a\n in: SET.NZ t1, a, a", "entered in the middle"},
    };
    // ElementsAre with one matcher also demands that there is no second complaint, so a case must
    // have a single mistake.
    for (const auto& [code, complaint] : cases)
        EXPECT_THAT(checkShader(parseLegacy(kHead + std::string(code)).get()),
                    ElementsAre(HasSubstr(complaint)));
}

TEST(RandomLegacy, IsValidRunsAndReadsBackFromItsDump) {
    useChip();
    for (const uint32_t seed : seeds(100)) {
        // The remainders by 4, 5 and 3 vary independently and repeat after 60 seeds. Seed 15 gives
        // type 4, without integers and with kills.
        const RandomLegacyOptions options = {
            .type = 1 + seed % 4, .integers = seed % 5 != 0, .kills = seed % 3 == 0};
        const std::string text = randomLegacyText(seed, options);
        SCOPED_TRACE(text);
        const LegacyShaderPtr shader = makeRandomLegacy(seed, options);
        ASSERT_THAT(checkShader(shader.get()), IsEmpty());
        ASSERT_EQ(ztSHADER_CheckValidity(shader.get()), ztSTATUS_OK);
        const EvalResult result = evaluate(shader.get(), {.seed = seed});
        ASSERT_EQ(result.error, "");
        // A killed run may leave outputs unwritten, so it is exempt. The bound also catches NaN,
        // for which the comparison is false, and infinity.
        for (const EvalValues& values : {result.outputs, result.memory})
            for (const auto& [name, words] : values)
                for (const EvalWord& word : words)
                    ASSERT_TRUE(
                        result.isKilled ||
                        (word.isDefined && (!word.isFloat || std::fabs(word.asFloat()) < 200)));
        // The dump is code without a head, so it needs a first line that names a kind of shader
        // before it can be parsed.
        const std::string code = dumpCode(shader.get());
        ASSERT_EQ(dumpCode(parseLegacy("library\n" + code).get()), code);
    }
}

}  // namespace
