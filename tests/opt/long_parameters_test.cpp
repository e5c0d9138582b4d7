/*
 * Tests the pass that hands long array parameters over in memory instead of registers. callee()
 * and call() generate a function with an array parameter and the code that fills its registers and
 * calls it; both name the same fixed temporaries and have to agree. The tests then look for stores
 * in main and loads in f, or for unchanged code where the pass must hold back, and compare
 * behaviour where the code can be run.
 */
#include "bed/program/stage.h"
#include "opt/judge.h"

namespace {

using testing::HasSubstr;
using testing::Not;

const tzc::Pass kPass = TZC_PASS(TZC_PAOPT);
// The first register of the array. The generated function and several tests spell out temp(100)
// and its neighbours, so this cannot change alone.
constexpr uint32_t kFirstReg = 100;

// Reads an element that it knows, and one that it is told.
std::string callee(uint32_t length, const std::string& more = "") {
    return "function @f(void)(vec4[" + std::to_string(length) +
           "] inparm x ==> temp(100), int inparm at ==> temp(50), vec4 outparm r ==> temp(51)) "
           "{\n" +
           more +
           "LDARR r, vec4 x, at\nADD r, r.wzyx, temp(102)\nLDARR v, x, 4\nADD r, r, v\nRET\n}";
}

// With elements that are computed, copied, and written in parts.
std::string call(uint32_t length, const std::string& from, const std::string& to) {
    std::string code;
    for (uint32_t i = 0; i < length; ++i) {
        const std::string element = "temp(" + std::to_string(kFirstReg + i) + ")";
        code += i % 3 == 0   ? "ADD " + element + ", " + from + ", " + std::to_string(i) + ".0;"
                : i % 3 == 1 ? "MOV " + element + (i == 4 ? ".sat, " : ", ") + from + ".yzwx;"
                             : "MOV " + element + ".xzw, " + from + "; MUL " + element + ".y, " +
                                   from + ".w, 2.0;";
    }
    return code + "AND_BITWISE temp(50).x, i.x, 31; CALL @f; MOV " + to + ", temp(51);";
}

std::vector<std::string> callers(uint32_t length) {
    // One call, three in a row, and one in each of two branches. f overwrites v, so the result
    // kept in v has to come from the last call.
    return {
        call(length, "a", "o"),
        call(length, "a", "s") + call(length, "b", "t") + call(length, "a", "v") + "MAD o, s, t, v",
        "JMPC.lt other, a.x, b.x;" + call(length, "a", "o") + "JMP end; LABEL other:;" +
            call(length, "b", "o") + "LABEL end:",
    };
}

TEST(LongParameters, GoThroughMemory) {
    for (const std::string& code : callers(70)) {
        const ShaderPtr shader = smallShader(code, callee(70));
        EXPECT_EQ(judge(shader.get(), {kPass}), "");
        // 70 elements of 16 bytes make 1120, for three calls as for one: the calls share the
        // memory.
        EXPECT_EQ(shader->spillSize, 70u * 16);
        EXPECT_THAT(codeOf(shader.get()), HasSubstr("STORE_S"));
        EXPECT_THAT(codeOf(shader.get(), "f"), AllOf(HasSubstr("LOAD_S"), Not(HasSubstr("LDARR"))));
    }
}

TEST(LongParameters, AFloatMayBeTheIndex) {
    std::string function = callee(70), code = call(70, "a", "o");
    const std::string whole = "int inparm at", read = "AND_BITWISE temp(50).x, i.x, 31";
    // If either text is no longer found, replace() throws, so a change to callee() or call()
    // cannot silently turn this into the plain test.
    function.replace(function.find(whole), whole.size(), "float inparm at");
    code.replace(code.find(read), read.size(),
                 "AND_BITWISE k.x, i.x, 31; I2F float temp(50).x, k.x");
    const ShaderPtr shader = smallShader(code, function);
    EXPECT_EQ(judge(shader.get(), {kPass}), "");
    EXPECT_THAT(codeOf(shader.get(), "f"), AllOf(HasSubstr("LOAD_S"), Not(HasSubstr("LDARR"))));
}

TEST(LongParameters, ShortOrWrittenOnesStay) {
    // The reasons in turn: the array is short, f writes an element, main reads one after the call,
    // main writes through an index, and main writes one conditionally.
    expectRewrites(
        {kPass},
        {
            {call(32, "a", "o"), Rewrite::kUnchanged, callee(32)},
            {call(70, "a", "o"), Rewrite::kUnchanged, callee(70, "MOV temp(101), a\n")},
            {call(70, "a", "o") + "MOV p, temp(105)", Rewrite::kUnchanged, callee(70)},
            {"AND_BITWISE k.x, i.x, 31; STARR vec4 temp(100), k.x, a;" + call(70, "a", "o"),
             Rewrite::kUnchanged, callee(70)},
            {"MOV temp(103), a; CMOV.lt temp(103), a, b, b;" + call(70, "a", "o"),
             Rewrite::kUnchanged, callee(70)},
        });
    expectRewrites({{kPass}, "-PAOPT:on:bs:1"},
                   {{call(70, "a", "o"), Rewrite::kUnchanged, callee(70)}});
}

TEST(LongParameters, CopiedOnesStay) {
    // Each COPY moves 16 bytes, one whole element: first into x[3] in main, then out of x[3] in f.
    expectRewrites(
        {.passes = {kPass}, .isRun = false},
        {{"COPY vec4 temp(103), u, 16u;" + call(70, "a", "o"), Rewrite::kUnchanged, callee(70)},
         {call(70, "a", "o"), Rewrite::kUnchanged, callee(70, "COPY t, vec4 temp(103), 16u\n")}});
}

// Only the register allocator gives each thread memory of its own, and a library has none yet.
TEST(LongParameters, StayWhereThereIsNoMemory) {
    // judge() sets isNewRegAlloc before it calls prepare, so the 0 given here holds. The plus
    // signs turn both lambdas into function pointers of one type, which the list needs.
    for (const auto prepare : {+[](NUR_Shader* shader) { shader->state->isNewRegAlloc = 0; },
                               +[](NUR_Shader* shader) { shader->mainFunction = nullptr; }}) {
        expectRewrites({.passes = {kPass}, .isRun = false, .prepare = prepare},
                       {{call(70, "a", "o"), Rewrite::kUnchanged, callee(70)}});
    }
}

TEST(LongParameters, AnElementMayBeAnIndex) {
    // x[1] is 2 and serves as the index, so f returns x[2], which is 7. The index therefore has to
    // be loaded before the element can be. With threshold 1, three elements are enough for the
    // pass to act.
    const ShaderPtr shader = smallShader(
        "MOV ivec4 temp(100), i; MOV ivec4 temp(101), 2; MOV ivec4 temp(102), 7; CALL @f; "
        "MOV oi, ivec4 temp(51)",
        "function @f(void)(ivec4[3] inparm x ==> temp(100), ivec4 outparm r ==> temp(51)) {\n"
        "LDARR r, ivec4 x, int temp(101)\nRET\n}");
    EXPECT_EQ(judge(shader.get(), {{kPass}, "-PAOPT:on:threshold:1"}), "");
    EXPECT_THAT(codeOf(shader.get(), "f"), Not(HasSubstr("LDARR")));
}

TEST(LongParameters, RunOnTheChip) {
    for (const std::string& code : callers(70)) {
        const ShaderPtr shader = smallShader(code, callee(70), NUR_LEVEL_MIDDLE);
        // judge() is not used here, so the id that it would give is set by hand.
        shader->id = 1;
        for (const uint32_t flags : {0u, uint32_t{TZC_COMPILE_ROBUST_ACCESS}}) {
            const CompiledStage compiled(shader.get(), {.flags = flags, .options = "-IL:off"});
            ASSERT_EQ(compiled.complaint, "");
            // Only a lower bound, since the rest of the compile may need memory too.
            EXPECT_GE(compiled.shader->spillSize, 70u * 16);
            EXPECT_EQ(compiled.difference(shader.get()), "") << flags;
        }
    }
}

TEST(LongParameters, RandomShaders) {
    // The low threshold lets short arrays take part as well.
    expectOnRandomShaders({{kPass}, "-PAOPT:on:threshold:1"}, 30);
}

}  // namespace
