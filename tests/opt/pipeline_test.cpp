// The passes together, inside whole compiles.
#include <random>

#include "bed/program/stage.h"
#include "hep_test.h"
#include "opt/judge.h"

namespace {

// A pass, and the field that chooses among its steps with the number of its values.
struct PassOption {
    const char* pass;
    const char* field = nullptr;
    // Zero only where the field is null, since the drawn number is a remainder by it.
    uint32_t values = 0;
};

// A row added or moved changes what the later rows draw, and so what a given seed compiles.
constexpr PassOption kOptions[] = {
    {"IL", "level", 5},
    {"SIMP"},
    {"SCPP"},
    {"LOOP", "opts", 8},
    {"CFO0"},
    {"CFO1"},
    {"CPF"},
    {"CPP0", "opts", 0x100},
    {"CPP1", "opts", 0x100},
    {"PAOPT", "threshold", 4},
    {"SCL"},
    {"PH", "opts", 0x800},
    {"LCSE", "opts", 8},
    {"DCE0", "opts", 2},
    {"DCE1", "opts", 2},
    {"VEC"},
};

// Appends one option for each row in table order, such as " -LOOP:on:opts:5 -CFO0:off". The
// generator alone decides, so the same state of it gives the same text.
std::string optionsOfChance(std::mt19937& random) {
    std::string text;
    for (const PassOption& option : kOptions) {
        text += std::string(" -") + option.pass + (random() % 4 ? ":on" : ":off");
        // A row without a field stops before the second random() and takes one number; the others
        // take two, or three when they add a value.
        if (option.field && random() % 2)
            text +=
                std::string(":") + option.field + ":" + std::to_string(random() % option.values);
    }
    return text;
}

TEST(OptimiserPipeline, WithOptionsOfChance) {
    constexpr uint32_t kStages[] = {NUR_SHADER_FRAGMENT, NUR_SHADER_VERTEX, NUR_SHADER_COMPUTE};
    const std::vector<std::string> chips = chipNames();
    for (const uint32_t seed : seeds(20)) {
        std::mt19937 random(seed);
        const std::string chip = chips[random() % chips.size()];
        const uint32_t stage = kStages[seed % 3];
        // The remainder binds tighter than the shift, which gives 5, 10 or 20. Stage and phis come
        // from the seed itself, so six seeds in a row meet each pairing of the two.
        const ShaderPtr shader = makeRandomShader(
            seed, {.instsPerBranch = 5u << random() % 3, .phis = seed % 2 == 0, .stage = stage});
        shader->id = 1;  // some passes leave out shader 0
        const CompileSetup setup = {
            .chip = useChip(chip), .options = optionsOfChance(random), .runs = 2};
        EXPECT_EQ(compilesRight(shader.get(), setup), "")
            << "seed " << seed << " on " << chip << setup.options;
    }
}

// Each pass runs alone on each row. The rows hold what it could otherwise use: a copy or a
// constant to carry past whole into the sum, a sum to write to whole directly, one sum on both
// sides of a barrier, and two channels to join across one.
TEST(OptimiserPipeline, NoPassTakesAwayWhatOtherInvocationsOfAPatchSee) {
    constexpr tzc::Pass kPasses[] = {TZC_PASS(TZC_SCPP), TZC_PASS(TZC_CPP),  TZC_PASS(TZC_TEMPFOLD),
                                     TZC_PASS(TZC_CPF),  TZC_PASS(TZC_LCSE), TZC_PASS(TZC_DCE),
                                     TZC_PASS(TZC_VEC),  TZC_PASS(TZC_PH)};
    for (const tzc::Pass& pass : kPasses) {
        expectRewrites({pass}, {{"MOV whole, a; ADD o, whole, b", Rewrite::kUnchanged, kPatch},
                                {"MOV whole, 1.0; ADD o, whole, a", Rewrite::kUnchanged, kPatch},
                                {"ADD t, a, b; MOV whole, t", Rewrite::kUnchanged, kPatch},
                                {"ADD s, whole, a; BARRIER; ADD t, whole, a; MUL o, s, t",
                                 Rewrite::kUnchanged, kPatch},
                                {"ADD whole.x, a.x, b.x; BARRIER; ADD whole.y, a.y, b.y",
                                 Rewrite::kUnchanged, kPatch}});
    }
}

// To find the pass, and with it the shader, that a wrong result comes from.
TEST(OptimiserPipeline, PassesLeaveOutWhatOptionsTellThemTo) {
    const struct {
        const char* name;
        tzc::Pass pass;
        const char* code;
        const char* noShader = ":bs:1";
        const char* noFunction = nullptr;
    } rows[] = {
        {"SIMP", TZC_PASS(TZC_SIMP), "ADD oi, i, 0", ":before_shader:1", ":before_func:0"},
        {"SCPP", TZC_PASS(TZC_SCPP), "MOV t, a; ADD o, t, b"},
        {"CFO", TZC_PASS(TZC_CFO), "MOV o, a; LABEL end:"},
        {"CPF", TZC_PASS(TZC_CPF), "ADD o, 1.0, 2.0"},
        {"PH", TZC_PASS(TZC_PH), "MUL t, a, b; ADD o, t, u", ":bs:1", ":bf:0"},
        {"LCSE", TZC_PASS(TZC_LCSE), "ADD o, a, b; ADD p, a, b", ":bs:1", ":bf:0"},
        {"LOOP", TZC_PASS(TZC_LOOP),
         "MOV k.x, 0; MOV s, a; LABEL x:; MUL t, a, b; ADD s, s, t; ADD k.x, k.x, 1; JMPC.lt x, "
         "k.x, 4; MOV o, s"},
    };
    for (const auto& [name, pass, code, noShader, noFunction] : rows) {
        // Runs the pass over a fresh shader with the window added to its options and tells whether
        // the code changed. Two signs have to agree: "skip" in the trace, which trace:1 asks for,
        // and code that equals the earlier text.
        const auto changes = [&](const char* window) {
            const ShaderPtr shader = smallShader(code);
            const std::string before = codeOf(shader.get());
            // The capture has to be open before the pass runs and be taken before the next call,
            // as GoogleTest allows one of stdout at a time.
            testing::internal::CaptureStdout();
            EXPECT_EQ(
                judge(shader.get(), {{pass}, std::string("-") + name + ":on:trace:1" + window}),
                "");
            const bool isLeftOut =
                testing::internal::GetCapturedStdout().find(" skip") != std::string::npos;
            EXPECT_EQ(codeOf(shader.get()) == before, isLeftOut) << name << window;
            return !isLeftOut;
        };
        // Without this, the checks below would also hold for code in which the pass finds nothing
        // to do.
        EXPECT_TRUE(changes("")) << name;
        EXPECT_FALSE(changes(noShader)) << name;
        // A null pointer cannot be added to a string.
        if (noFunction) {
            EXPECT_FALSE(changes(noFunction)) << name;
        }
    }
}

// One shader has to hold work for all rows, such as a call, a label that nothing jumps to, an
// addition of 0 and an array read at a computed index. Taking an instruction out may silence a
// row.
TEST(OptimiserPipeline, EveryPassTellsWhatItDoes) {
    const ShaderPtr shader = smallShader(
        "MOV temp(40), a; CALL @f; MOV t, s; MUL v, t, b; ADD o, v, u; ADD oi, i, 0;"
        "STARR arr, 0, b; STARR arr, 1, a; AND_BITWISE l.x, i.x, 1; LDARR p, vec4 arr, l.x;"
        "LABEL end:; ADD m, n, n; JMPC.lt late, i.x, 0; STORE q, $, 0u, n; LABEL late:",
        "function @f(void)(vec4 inparm x ==> temp(40)) {\nADD s, x, 1.0\nRET\n}", NUR_LEVEL_MIDDLE);
    shader->id = 1;
    // The loop adds ":on:trace:0xfffff" to the end of the text, so the trace goes to the pass
    // named last: "-SCPP:off -CPP0" becomes "-SCPP:off -CPP0:on:trace:0xfffff".
    constexpr std::pair<const char*, const char*> kRows[] = {
        {"-IL", "Select Inline Candidate for Function:"},
        {"-SIMP", "before SIMP:"},
        {"-SCPP", "transform instruction:"},
        {"-CFO0", "remove unused label instruction:"},
        {"-CPF", "IN FLOW"},
        {"-SCPP:off -CPP0", "[FW] ==> change to:"},
        {"-IL:off -PAOPT:threshold:1", "[PAOPT]Added one STORE_S inst:"},
        {"-SCL", "dynamic indexing: true"},
        {"-PH", "merges with instruction:"},
        {"-LCSE", "Generated new expression:"},
        {"-DCE0", "Deleting:"},
    };
    for (const auto& [pass, phrase] : kRows) {
        hepTestCaptureConsole();
        const std::string complaint = compilesRight(
            shader.get(), {.options = std::string(pass) + ":on:trace:0xfffff", .runs = 1});
        EXPECT_NE(hepTestTakeConsole().find(phrase), std::string::npos) << pass;
        EXPECT_EQ(complaint, "") << pass;
    }
}

}  // namespace
