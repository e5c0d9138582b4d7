/*
 * Runs two passes on small shaders written as text: TZC_SYMUSAGE, which marks symbols that no
 * instruction needs, and TZC_VARINIT, which gives a start value to what is read before it is
 * written. Text goes through readShader, a Compiler then runs the pass, and an empty string from
 * it means success. Results are judged by symbol flags, by the dumped text, or by evaluating the
 * shader and comparing its outputs.
 */
#include <gmock/gmock.h>

#include "bed/nur/behaviour.h"
#include "bed/nur/passes.h"
#include "bed/nur/random/shader.h"
#include "bed/seeds.h"
#include "hwpass/passes.h"

namespace {

ShaderPtr initialized(const std::string& text) {
    ShaderPtr shader = readShader(text);
    // A failure is recorded without leaving the function: the ASSERT macros return without a
    // value, so they cannot stand in a function that has to return a shader.
    EXPECT_EQ(Compiler(shader.get()).run(TZC_PASS(TZC_VARINIT)), "");
    return shader;
}

TEST(SymbolUsage, OnlyWhatInstructionsNameIsInUse) {
    const ShaderPtr shader = readShader(R"(VK:vertex
        struct Pair { vec4 a; vec4 b; }
        vec4 in layout(location=0) idle;
        float in layout(location=1) level;
        uint in layout(location=2) which;
        struct Pair in layout(location=3) pair;
        int in gl_VertexIndex;
        sampler2D uniform layout(set=0 binding=0) tex;
        vec4 out layout(location=0) written;
        int out layout(location=1) number;
        vec4 out layout(location=2) forgotten;
        function @main(void)() {
            TEXLD written, tex, vec2 pair[which.x].xy, [lod, level]
            MOV number, gl_VertexIndex
        })");
    Compiler compiler(shader.get());
    ASSERT_EQ(compiler.compileTo(2), "");
    ASSERT_EQ(compiler.run(TZC_PASS(TZC_SYMUSAGE)), "");
    // The index which.x is known only at run time, so a read of pair through it puts both pair.a
    // and pair.b in use. The text reads gl_VertexIndex, but after compileTo(2) it is gl_VertexID
    // that counts as read.
    for (const char* name :
         {"level", "which", "pair.a", "pair.b", "gl_VertexID", "written", "number"}) {
        EXPECT_FALSE(findSymbol(shader.get(), name)->flags & NUR_SYMFLAG_UNUSED) << name;
    }
    for (const char* name : {"idle", "gl_VertexIndex", "forgotten"}) {
        EXPECT_TRUE(findSymbol(shader.get(), name)->flags & NUR_SYMFLAG_UNUSED) << name;
    }
}

TEST(VariableInit, ChangesNothingThatWasWritten) {
    for (uint32_t seed : seeds(30)) {
        const ShaderPtr shader = makeRandomShader(seed, {.level = 4});
        EXPECT_EQ(keepsBehaviour(
                      shader.get(),
                      [&] { EXPECT_EQ(Compiler(shader.get()).run(TZC_PASS(TZC_VARINIT)), ""); }),
                  "")
            << seed;
    }
}

TEST(VariableInit, WhatIsReadFirstStartsAtZeroOnce) {
    const ShaderPtr shader = initialized(R"(VK:fragment
        level 4
        ivec4 out layout(location=0) result;
        int out layout(location=1) anew;
        int global total;
        int global turns;
        ivec2 global half_written;
        function @count(void)() {
            ADD total, total, 5
            MOV result.x, total
            RET
        }
        function @add(void)() {
            int local own;
            ADD own, own, 5
            ADD anew, anew, own
            RET
        }
        function @main(void)() {
            LABEL again:
            ADD turns, turns, 1
            JMPC.lt again, turns, 3
            CALL @count
            CALL @count
            CALL @add
            CALL @add
            MOV result.y, turns
            MOV half_written.x, 7
            MOV result.zw, half_written.xxxy
            RET
        })");
    const EvalResult ran = evaluate(shader.get());
    ASSERT_EQ(ran.error, "");
    // Both calls of @count add 5 to the same total, so x is 10; a zero set inside @count would
    // leave 5. The loop ends when turns reaches 3; a zero set after the label would keep it from
    // ending. z and w read half_written.x and .y: the written 7 and the 0 from the pass.
    const int32_t expected[] = {10, 3, 7, 0};
    for (uint32_t i = 0; i < 4; ++i) {
        EXPECT_TRUE(ran.outputs.at("result")[i].isDefined) << i;
        EXPECT_EQ(ran.outputs.at("result")[i].asInt(), expected[i]);
    }
    // The variable of a function begins anew with each call.
    EXPECT_EQ(ran.outputs.at("anew")[0].asInt(), 10);
}

TEST(VariableInit, AnElementWithAKnownNumberStartsAtZeroToo) {
    const ShaderPtr shader = initialized(R"(VK:geometry
        level 4
        vec4 out layout(location=0) result;
        vec4[3] global list;
        function @main(void)() {
            LDARR result, list, 2
            EMIT0
            MOV list[1], 5.0
            ADD result, list[1], list[0]
            EMIT0
            RET
        })");
    // The first vertex loads list[2], which nothing writes, and gets 0. The second adds the 5 in
    // list[1] to the untouched list[0], so 5 + 0.
    const EvalResult ran = evaluate(shader.get());
    ASSERT_EQ(ran.error, "") << dumpShader(shader.get());
    ASSERT_EQ(ran.vertices.size(), 2u);
    EXPECT_EQ(ran.vertices[0].at("result")[3].asFloat(), 0);
    EXPECT_EQ(ran.vertices[1].at("result")[3].asFloat(), 5) << dumpShader(shader.get());
}

TEST(VariableInit, WhatOtherInvocationsWriteStays) {
    const ShaderPtr shader = initialized(R"(VK:TC
        input_vertices 3
        output_vertices 3
        level 4
        vec4 in per_vertex layout(location=0) given;
        vec4 out per_vertex layout(location=0) passed;
        vec4 patch out layout(location=1) sum;
        function @main(void)() {
            ATTR_LD sum, passed, 1, 0
            ATTR_LD sum, given, 1, 0
            ADD sum, sum, 1.0
            RET
        })");
    // The shader text has no MOV, so one in the dump would be a start value from the pass. This
    // code reads passed without writing it, and a zero there would overwrite what another
    // invocation stored.
    EXPECT_THAT(dumpShader(shader.get()), testing::Not(testing::HasSubstr("MOV")));
}

TEST(VariableInit, APointSizeThatNobodyWrites) {
    const std::string rest = "\nlevel 4\nfloat out gl_PointSize;\nfunction @main(void)() {\n";
    // The temporary shader lives until the end of the full expression, so its symbol can still be
    // read here.
    EXPECT_TRUE(
        findSymbol(initialized("VK:vertex" + rest + "RET\n}").get(), "gl_PointSize")->flags &
        NUR_SYMFLAG_UNDEFINED);

    const EvalResult ran =
        evaluate(initialized("VK:geometry" + rest + "EMIT0\nEMIT0\nRET\n}").get());
    ASSERT_EQ(ran.vertices.size(), 2u);
    for (const EvalValues& vertex : ran.vertices)
        EXPECT_EQ(vertex.at("gl_PointSize")[0].asFloat(), 1.0f);
}

}  // namespace
