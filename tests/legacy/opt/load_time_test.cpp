// Load-time constants: what becomes a uniform, and that a driver then computes the same.
#include "bed/legacy/program.h"
#include "hep_test.h"
#include "legacy/opt/optimize.h"
#include "legacy/shader/dump/dump.h"

using namespace tzc;
using testing::HasSubstr;

namespace {

using LoadTimeConstants = LegacyOptimizerTest;

// Puts a fixed fragment head before the snippet, so that the cases can name the attribute a, the
// uniforms u, v and n and the block B without declaring them. The output is t1, so a case has to
// write t1 in the end, or nothing that it computes is read. A case that needs another stage or
// client calls parseLegacy itself.
LegacyShaderPtr parse(const std::string& code) {
    return parseLegacy(
        "fragment\nattribute float4 a\nuniform float4 u\nuniform float4 v\nuniform int n\n"
        "uniformblock B size(32) { float4 m[2] offset(0) }\noutput float4 o = t1\n" +
        code);
}

// Has the signature of a LegacyPass, so collect() can take it in place of the plain pass. The flag
// goes into the optimizer that runLegacyPass constructs for this one run, so nothing has to be put
// back afterwards.
ztSTATUS collectWithWorkaround(ztOPTIMIZER* optimizer) {
    optimizer->compareFunctionWorkaround = true;
    return ztOpt_CollectLoadTimeConstants(optimizer);
}

// The opcodes of the expressions, with a star for each that has a uniform.
std::string collect(ztSHADER* shader, LegacyPass pass = ztOpt_CollectLoadTimeConstants) {
    // The pass runs inside keepsBehaviour, which gives an empty text when the shader computes the
    // same before and after. So each list of opcodes that a test compares also stands for a shader
    // that still works. The arrays read below are filled by this run.
    EXPECT_EQ(keepsBehaviour(
                  shader, [&] { runLegacyPass(shader, pass); }, 12),
              "");
    std::string found;
    // Builds the text that the tables compare with. For "MUL SIN*" the MUL is expression 0 and has
    // the uniform index -1, which means that another expression needs it but the shader does not.
    // The SIN is expression 1 and has a uniform. With no expressions the text stays empty.
    for (uint32_t i = 0; i < shader->ltcInstructionCount; ++i)
        found += std::string(i ? " " : "") + sl::opcodeInfo(shader->ltcExpressions[i].opcode).name +
                 (ztSHADER_GetLtcCodeUniformIndex(shader, i) == -1 ? "" : "*");
    return found;
}

// In the first case the ADD reads the attribute a, so it has to stay in the shader. It reads t3,
// which makes the SIN the last value that can be computed before the draw, hence its star. The MUL
// is read by the SIN alone, so it is collected as a step on the way, without a uniform.
TEST_F(LoadTimeConstants, WhatTheRestReadsBecomesAUniform) {
    // An empty second text means that the pass must collect nothing. That covers values which
    // nobody reads, as in the third case, where t1 is just a copy of a. The names are those of the
    // collected expressions and can differ from the shader text: a NEG is listed as MUL.
    const std::pair<const char*, const char*> cases[] = {
        {"MUL t2.yw, u, v\nSIN t3.xz, t2.wwyy\nADD t1, t3.xzxz, a", "MUL SIN*"},
        {"MOV t2, u\nADD t1, t2, a", ""},
        {"MUL t2, u, v\nSIN t3, t2\nMOV t1, a", ""},
        {"SET.Z t2, n.x, u\nSET.NZ t2, n.x, v\nADD t1, t2, a", "SET SET*"},
        {"NEG t2, u\nSIN t3, t2\nADD t1, t3, a", "MUL SIN*"},
        {"MUL t2, -u, v\nADD t1, t2, a", ""},
        // The slot of t2 holds the second product by the time of the last sum.
        {"MUL t2, u, 2.0\nJMP.L else, a.x, a.y\nMUL t2, v, 2.0\nADD t1, t2, 1.0\nJMP end\nelse:\n"
         "ADD t1, t2, 1.0\nend:",
         "MUL* MUL ADD*"},
        {"LOAD t2, B, 16\nSIN t1, t2", ""},
        {"I2F t2.x, n\nADD t1, t2.x, a", "I2F*"},
        {"F2I i2.x, u.x\nI2F t3.x, i2.x\nADD t1, t3.x, a", "F2I I2F*"},
        {"AND_BITWISE i2.x, n, 3\nI2F t3.x, i2.x\nADD t1, t3.x, a", "AND_BITWISE I2F*"},
        // The evaluator takes the sign of the target for that of the source.
        {"ABS i2.x, n\nI2F t3.x, i2.x\nADD t1, t3.x, a", "ABS I2F*"},
        {"ABS u2.x, n\nI2F t3.x, u2.x\nADD t1, t3.x, a", ""},
        {"uniform uint m\nSIGN i2.x, m\nI2F t3.x, i2.x\nADD t1, t3.x, a", ""},
        // The evaluator takes the length of the first components.
        {"NORM t2.yz, u\nADD t1, t2.y, a", ""},
        // The driver does not know what an earlier link has made.
        {"uniform float4 c = (1.0, 2.0, 3.0, 4.0)\nMUL t2, u, c.wzyx\nSIN t3, t2\n"
         "ADD t1, t3, a",
         "MUL SIN*"},
        {"uniformblock C size(16) { float4 c flags(0x20) offset(0) }\nSIN t2, c\nADD t1, t2, a",
         ""},
        {"uniformblock C size(16) { float4 c offset(0) }\nSIN t2, c\nADD t1, t2, a", ""},
        // The chip takes the root of a negative number too.
        {"SQRT t2, u\nSIN t3, v\nMUL t4, t2, t3\nADD t1, t4, a", "SIN*"},
        // Marked as unknown until the draw.
        {"uniform float4 c flags(0x20000000)\nSIN t2, c\nCOS t3, u\nADD t1, t2, t3", "COS*"},
        {"MUL t2, u, v\nMOV t3, t2.yxzw\nSIN t4, t3\nADD t1, t4, a", "MUL MOV SIN*"},
        {"FRAC t2, u\nTAN t3.x, t2\nASIN t3.y, t2\nACOS t3.z, t2\nATAN t3.w, t2\nADD t1, t3, a",
         "FRAC TAN* ASIN* ACOS* ATAN*"},
        // Other types, roundings and modifiers than the evaluator computes with.
        {"MUL.RTZ t2, u, v\nADD t1, t2, a", ""},
        {"MUL.SAT t2, u, v\nADD t1, t2, a", ""},
        {"MUL t2, u, |v|\nADD t1, t2, a", ""},
        {"F2I t2.short.x, u.x\nI2F t3.x, t2.short.x\nADD t1, t3.x, a", ""},
        {"SET.L t2, u, v\nADD t1, t2, a", ""},
        {"SET.Z t2, n.x, u\nSET.NZ t2, n.x, a\nADD t1, t2, a", ""},
        {"uniform bool f\nNOT_BITWISE b2.x, f\nSET.NZ t3.x, b2.x, 1.0\nADD t1, t3.x, a", ""},
        {"uniform float4 w[4]\nAND_BITWISE i2.x, n, 3\nSIN t3, w[i2.x]\nADD t1, t3, a",
         "AND_BITWISE SIN*"},
        {"uniform float4 w[4]\nFRAC t2.x, u.x\nMUL t3.x, t2.x, 3.5\nFLOOR t4.x, t3.x\n"
         "SIN t5, w[t4.x]\nADD t1, t5, a",
         "FRAC MUL FLOOR SIN*"},
        // The register of the index holds a float at another place.
        {"uniform float4 w[4]\nAND_BITWISE i2.x, n, 3\nSIN t3, w[i2.x]\nMOV t2.x, a\n"
         "ADD t1, t3, t2.x",
         ""},
    };
    // Each case gets a shader of its own, because the pass rewrites the code that it is given. The
    // shader text is printed on failure, for the line number of this loop says nothing about the
    // case.
    for (const auto& [code, wanted] : cases) EXPECT_EQ(collect(parse(code).get()), wanted) << code;
}

// A uniform takes a register, and an instruction may read only one.
TEST_F(LoadTimeConstants, WhatCostsNoMoreInTheShaderStaysThere) {
    // These are pairs of near neighbours. "ADD t1, u, 1.0" is the last step itself, and a uniform
    // in its place would still need one instruction to copy it, so nothing is collected. Once a
    // MUL with a reads the sum, the uniform can be an operand of that MUL and the ADD goes away,
    // so the result is "ADD*".
    const std::pair<const char*, const char*> cases[] = {
        {"ABS t2, u\nADD t1, t2, a", ""},
        {"ADD t1, u, 1.0", ""},
        {"ADD t2, u, 1.0\nMUL t1, t2, a", "ADD*"},
        {"ADD t2, u, 1.0\nMUL t3, t2, v\nMUL t1, t3, a", "ADD MUL*"},
        // Copies and modifiers are free, unless nobody reads what they are made from.
        {"SIN t2, u\nNEG t3, t2\nMUL t1, t3, a", "SIN MUL*"},
        {"SIN t2, u\nMOV t3, t2.yxzw\nNEG t4, t3\nMUL t5, t4, a\nMUL t1, t5, t3", "SIN*"},
        {"SIN t2, u\nABS t4.x, t2.y\nMOV t4.yzw, a\nMUL t5, t4, a\nMUL t1, t5, t2", "SIN*"},
        {"SIN t2.xy, u\nCOS t2.zw, u\nMOV t3, t2.wzyx\nMUL t1, t3, a", "SIN COS MOV*"},
        // A copy of the uniform would come in its place,
        {"ADD t2, u, 1.0\nSET.L t3, t2, v\nMUL t1, t3, a", ""},
        // or it is half of a multiplication with an addition.
        {"MUL t2, u, u\nADD t1, a, t2", ""},
        {"MUL t2, u, u\nADD t3, a, t2\nMUL t1, t3, t2", "MUL*"},
        {"MUL t2, u, v\nADD t1, a, t2", "MUL*"},
        {"uniform sampler2D s\nADD t2, u, 1.0\nTEXLD t1, s, t2", ""},
        {"uniform sampler2D s\nADD t2, u, 1.0\nMUL t3, t2, u\nTEXLD t1, s, t3", "ADD MUL*"},
        {"JMP.L other, a.x, 0.5\nADD t2, u, 1.0\nJMP end\nother:\nADD t2, v, 1.0\nend:\n"
         "MUL t1, t2, a",
         ""},
    };
    for (const auto& [code, wanted] : cases) EXPECT_EQ(collect(parse(code).get()), wanted) << code;
}

// Compares what two expressions compute and not how they are written. The fourth case reaches the
// same sine through t4 and t5 and needs one uniform, while the fifth reuses t4 for another
// product, so that two equal lines "SIN t2, t4" and "SIN t3, t4" need two.
TEST_F(LoadTimeConstants, EqualExpressionsShareAUniform) {
    // Each snippet leaves its two results in t2 and t3. The order of the operands counts, so u / v
    // and v / u are two uniforms. In the case whose second select takes the attribute a, the count
    // of 1 is that of the first select alone, since the other cannot be computed before the draw.
    const std::pair<const char*, uint32_t> cases[] = {
        {"SIN t2, u\nSIN t3, u", 1},
        {"SIN t2, u\nSIN t3, v", 2},
        {"SIN t2, u\nSIN t3, u.yxzw", 2},
        {"MUL t4, u, v\nSIN t2, t4\nMUL t5, u, v\nSIN t3, t5", 1},
        {"MUL t4, u, v\nSIN t2, t4\nMUL t4, v, v\nSIN t3, t4", 2},
        {"DIV t2, u, v\nDIV t3, u, v", 1},
        {"DIV t2, u, v\nDIV t3, v, u", 2},
        {"SIN t4.xy, u\nSIN t4.zw, v\nMUL t2, t4, u\nSIN t5.xy, u\nSIN t5.zw, v\nMUL t3, t5, u", 1},
        {"SIN t4.xy, u\nSIN t4.zw, v\nMUL t2, t4, u\nSIN t5.xy, v\nSIN t5.zw, v\nMUL t3, t5, u", 2},
        {"SET.Z t2, n.x, u\nSET.NZ t2, n.x, v\nSET.Z t3, n.x, u\nSET.NZ t3, n.x, v", 1},
        {"SET.Z t2, n.x, u\nSET.NZ t2, n.x, v\nSET.Z t3, n.x, a\nSET.NZ t3, n.x, v", 1},
        {"SET.Z t2, n.x, u\nSET.NZ t2, n.x, v\nSET.Z t3, n.x, v\nSET.NZ t3, n.x, v", 2},
        {"uniform float4 w[4]\nAND_BITWISE i4.x, n, 3\nSIN t2, w[i4.x]\nAND_BITWISE i5.x, n, 3\n"
         "SIN t3, w[i5.x]",
         1},
    };
    for (const auto& [code, count] : cases) {
        // The common end reads t2 and t3 in different instructions that both depend on the
        // attribute. Without such readers nothing would be collected, and the count would be 0
        // whatever the two expressions look like.
        const LegacyShaderPtr shader =
            parse(code + std::string("\nMUL t6, a, t2\nDSX t7, a\nMUL t8, t7, t3\nADD t1, t6, t8"));
        // The list of opcodes is of no interest here, but the call also checks that the shader
        // still computes the same. That would fail if two different expressions were given one
        // uniform.
        collect(shader.get());
        EXPECT_EQ(shader->ltcUniformCount, count) << code;
    }
}

// Elsewhere it is a copy.
TEST_F(LoadTimeConstants, OnlyAnEs2ShaderTruncatesAFloatToAFloat) {
    // The two shaders differ in the client number alone, so nothing else can account for the
    // different results. The head is written out because parse() has no place for a client or a
    // version.
    for (const auto& [client, wanted] : {std::pair{"client(3)", "CONV*"}, {"client(4)", ""}})
        EXPECT_EQ(collect(parseLegacy(std::string("fragment ") + client +
                                      " version(1, 1)\nattribute float4 a\nuniform float4 u\n"
                                      "output float4 o = t1\nCONV.RTZ t2, u, float\n"
                                      "ADD t1, t2, a")
                              .get()),
                  wanted);
}

// With the workaround a branch can be computed ahead of the draw as a whole, and then its jumps
// stand among the expressions. "JMP SIN JMP COS MUL*" means that both arms were taken over and
// that the product behind the join is the one value the shader still reads.
TEST_F(LoadTimeConstants, TheWorkaroundTakesLoadsAndBranchesWithLikeArms) {
    // The common part of most cases: t2 is a sine on one arm and a cosine on the other, and the
    // MUL behind the join reads whichever was computed. The label "else" is for the jump that a
    // case puts in front.
    const std::string arms = "SIN t2, u\nJMP join\nelse:\nCOS t2, v\njoin:\nMUL t3, t2, u\n";
    // Where the result is "SIN* COS*" the branch was refused: the jump stays in the shader, each
    // arm gets a uniform of its own, and the MUL stays too. Reasons are a test of the attribute, a
    // negated source, a whole vector as condition, a float compared with an integer, or a second
    // jump that leads into an arm.
    const std::pair<std::string, const char*> cases[] = {
        {"LOAD t2.yz, B, 16\nSIN t3, t2.yzzy\n", "LOAD SIN*"},
        {"JMP.L else, u.x, v.y\n" + arms, "JMP SIN JMP COS MUL*"},
        {"ADD i4.x, n.x, 1\nJMP.EQ then, i4.x, 2\nJMP else\nthen:\n" + arms,
         "ADD JMP JMP SIN JMP COS MUL*"},
        {"JMP.L else, a.x, v.y\n" + arms, "SIN* COS*"},
        {"JMP.NE else, u, v\n" + arms, "SIN* COS*"},
        {"JMP.L else, -u.x, v.y\n" + arms, "SIN* COS*"},
        {"JMP.L else, u.x, n.x\n" + arms, "SIN* COS*"},
        {"JMP.L else, u.x, v.y\nJMP.L else, a.x, v.y\n" + arms, "SIN* COS*"},
        {"JMP.L in, a.x, 0.0\nJMP.L else, u.x, v.y\nin:\n" + arms, "SIN* COS*"},
        {"JMP.L in, a.x, 0.0\nin:\nJMP.L else, u.x, v.y\n" + arms, "SIN* COS*"},
        {"MOV t4, a\nJMP.L else, u.x, v.y\nSIN t2, u\nMUL t4, a, u\nJMP join\nelse:\nCOS t2, v\n"
         "join:\nMUL t3, t2, t4\n",
         "SIN* COS*"},
        {"JMP.AND else, n.x, 1\n" + arms, "SIN* COS*"},
        {"ADD i4.x, n.x, 1\nJMP.EQ then, i4.x, 2\nJMP else\nSIN t7, v\nthen:\n" + arms,
         "ADD* SIN* COS*"},
        // An arm that is entered in its middle.
        {"MOV t2, a\nJMP.G in, a.x, 0.0\nJMP.L else, u.x, v.y\nSIN t2, u\nin:\nSIN t5, u\nJMP "
         "join\n"
         "else:\nCOS t2, v\nCOS t5, v\njoin:\nMUL t3, t2, t5\n",
         "SIN* SIN* COS* COS*"},
        {"JMP.L else, u.x, v.y\nSIN t3, u\nJMP join\nelse:\nCOS t3, v\njoin:\n",
         "JMP SIN* JMP COS*"},
        // A constant gets no uniform, so the driver stops in front of it.
        {"JMP.L else, u.x, v.y\nSIN t3, u\nJMP join\nelse:\nMOV t3, 1.0\njoin:\n", "JMP SIN*"},
        {"JMP.L else, u.x, v.y\nMUL t2, u, v\nSIN t3, u\nJMP join\nelse:\nMOV t2, 3.0\nMOV t3, "
         "1.0\n"
         "join:\nMUL t4, t3, a\nADD t3, t4, t2\n",
         "JMP MUL* SIN*"},
        {"MOV t2, a\nJMP.L else, u.x, v.y\nSIN t2.x, u\nJMP join\nelse:\nCOS t2.y, v\njoin:\n"
         "MUL t3, t2, u\n",
         "SIN* COS*"},
    };
    // The added line makes the shader read t3 together with the attribute. Every case therefore
    // has to leave its result in t3.
    for (const auto& [code, wanted] : cases)
        EXPECT_EQ(collect(parse(code + "ADD t1, t3, a").get(), collectWithWorkaround), wanted)
            << code;
}

TEST_F(LoadTimeConstants, TheLimitOfUniformsEndsThem) {
    // The caps are changed in place, and the entry for the fragment stage is 4. The shader offers
    // two values, the SIN and the COS. With this limit the first one gets a uniform, and the COS
    // stays in the code as it was.
    ztGetHWCaps()->stageConstRegCount[4] = 4;
    const LegacyShaderPtr shader = parse("SIN t2, u\nCOS t3, v\nMUL t4, t2, a\nADD t1, t4, t3");
    EXPECT_EQ(collect(shader.get()), "SIN*");
    // That of the vertex stage is another.
    ztGetHWCaps()->stageConstRegCount[0] = 3;
    // The fragment limit is raised far out of the way here. If the pass looked at the wrong entry,
    // the vertex shader would have room for both values and the result would be "SIN* COS*". The
    // limit of 3 stands against two declared uniforms and lets in one more.
    ztGetHWCaps()->stageConstRegCount[4] = 256;
    const LegacyShaderPtr vertex = parseLegacy(
        "vertex\nattribute float4 a\nuniform float4 u\nuniform float4 v\noutput float4 o = t1\n"
        "SIN t2, u\nCOS t3, v\nMUL t4, t2, a\nADD t1, t4, t3");
    EXPECT_EQ(collect(vertex.get()), "SIN*");
}

// Which arm runs is for the driver to say.
TEST_F(LoadTimeConstants, WhatAnArmComputesDecidesNoJump) {
    // One arm gives t3.x = 3 and the other t3.x = 1, so t4.x is 6 or 2, and the last jump, which
    // asks for more than 4, is taken after the first arm but not after the second. All of this is
    // made from constants, which could tempt a pass to settle the jump with the value of one arm.
    const LegacyShaderPtr shader = parse(
        "JMP.L else, u.x, v.y\nSQRT t3.x, 9.0\nJMP join\nelse:\nSQRT t3.x, 1.0\njoin:\nMUL t4.x, "
        "t3.x, 2.0\nMOV t1, a\n"
        "JMP.G end, t4.x, 4.0\nMUL t1, a, 0.5\nend:");
    EXPECT_EQ(collect(shader.get(), collectWithWorkaround), "JMP SQRT JMP SQRT MUL*");
    // The second pass runs on the same shader and so finds the expressions that the first has
    // collected. The order matters: before the collection there would be no such values to be
    // misled by.
    const auto decide = [&] { runLegacyPass(shader.get(), ztOpt_RemoveRedundantChecks); };
    EXPECT_EQ(keepsBehaviour(shader.get(), decide, 12), "");
}

TEST_F(LoadTimeConstants, ADriverLearnsWhichElementIsRead) {
    // The expressions are numbered in the order of the code: 0 is the index, 1 the sine with the
    // moving element w[2+i2.x] and 2 the cosine with the fixed element w[5]. The loop below uses
    // these numbers, so the assertion on the whole list comes first.
    const LegacyShaderPtr shader = parse(
        "uniform float4 w[6]\nAND_BITWISE i2.x, n, 3\nSIN t3, w[2+i2.x]\nCOS t4, w[5]\nADD t5, t3, "
        "a\nADD t1, t4, t5");
    ASSERT_EQ(collect(shader.get()), "AND_BITWISE SIN* COS*");
    // The table has one record for each expression. Record 0 is filled by hand as if the driver
    // had already computed the index and found 3; the other two stay empty, for no source that is
    // asked about reads them.
    ztOPT_LTC_VALUE table[3] = {}, value;
    table[0].format = ztSL_INT;
    table[0].value[0].bits = 3;
    // The columns are the expression, the element, its constant part and its index part. For the
    // sine that is 5 = 2 + 3, with the 3 taken from record 0 of the table. The cosine reads the
    // same element by a constant alone, so there it is 5 = 5 + 0.
    for (const auto& [expression, element, constant, index] :
         {std::tuple{1, 5, 2, 3}, {2, 5, 5, 0}}) {
        ztUNIFORM* uniform = nullptr;
        int32_t elementOffset, constantOffset, indexValue;
        ASSERT_EQ(ztOPT_GetUniformSrcLTC(shader.get(), expression, 0, table, &uniform,
                                         &elementOffset, &constantOffset, &indexValue, &value),
                  ztSTATUS_OK);
        EXPECT_STREQ(uniform->name, "w");
        EXPECT_EQ(std::tuple(elementOffset, constantOffset, indexValue),
                  std::tuple(element, constant, index));
    }
}

// Each call needs what the earlier ones and the driver have to give.
TEST_F(LoadTimeConstants, AnExpressionIsNotComputedOfNothing) {
    const LegacyShaderPtr shader = parse("SIN t2, u\nCOS t3, t2\nMUL t1, t3, a");
    ASSERT_EQ(collect(shader.get()), "SIN COS*");
    ztOPT_LTC_VALUE table[2] = {}, value = {}, result;
    // All calls share one table, so a call that succeeds leaves its result for the later ones. The
    // console is taken each time, so that a refusal can be matched with its reason and a success
    // can be shown to print nothing.
    const auto compute = [&](uint32_t expression, const ztOPT_LTC_VALUE* source, bool isSelect) {
        hepTestCaptureConsole();
        const ztSTATUS status = ztOPT_DoConstantFoldingLTC(
            shader.get(), expression, source, nullptr, nullptr, isSelect, &result, table);
        return std::pair(status, hepTestTakeConsole());
    };
    const auto isRefused = [](const char* reason) {
        return testing::Pair(ztSTATUS_INVALID_DATA, testing::HasSubstr(reason));
    };
    // The order of these calls is part of the test. Number 1 is refused as long as number 0 has no
    // result; the call for number 0 with a source record then succeeds, and the same request for
    // number 1, repeated without any change, succeeds as well.
    EXPECT_THAT(compute(2, nullptr, false), isRefused("none has number 2"));
    EXPECT_THAT(compute(1, nullptr, false), isRefused("the result of number 0"));
    EXPECT_THAT(compute(0, nullptr, false), isRefused("source 0 has no record"));
    EXPECT_THAT(compute(0, &value, true), isRefused("is no SET"));
    EXPECT_THAT(compute(0, &value, false), testing::Pair(ztSTATUS_OK, ""));
    EXPECT_THAT(compute(1, nullptr, false), testing::Pair(ztSTATUS_OK, ""));
    EXPECT_EQ(ztOPT_GetUniformSrcLTC(shader.get(), 0, 0, table, nullptr, nullptr, nullptr, nullptr,
                                     nullptr),
              ztSTATUS_INVALID_ARGUMENT);
    ztUNIFORM* uniform;
    int32_t offsets[3];
    // The SIN has one source. Source 0 can be asked for, while source 2 must be refused as a bad
    // argument instead of being read from an unused operand.
    for (const uint32_t source : {0, 2})
        EXPECT_EQ(ztOPT_GetUniformSrcLTC(shader.get(), 0, source, table, &uniform, &offsets[0],
                                         &offsets[1], &offsets[2], &value),
                  source ? ztSTATUS_INVALID_ARGUMENT : ztSTATUS_OK);
}

TEST_F(LoadTimeConstants, ThoseWithoutUniformsDecideJumps) {
    useLevel(ztNURCG_LEGACY);
    // Three ways to a value above 2: the root of 9 is 3; a select on that 3 takes its NZ half and
    // gives 5; a select on the root of 0 takes its Z half and gives 5 as well. The jump is
    // therefore always taken, and no jump may be left after the optimiser.
    for (const std::string known :
         {"SQRT t3.x, 9.0", "SQRT t2.w, 9.0\nSET.Z t3.x, t2.w, 1.0\nSET.NZ t3.x, t2.w, 5.0",
          "SQRT t2.w, 0.0\nSET.Z t3.x, t2.w, 5.0\nSET.NZ t3.x, t2.w, 1.0"}) {
        const LegacyShaderPtr shader =
            parse(known + "\nMOV t1, a\nJMP.G end, t3.x, 2.0\nSIN t1, a\nend:");
        shader->optimizationOption = ztOPTIMIZE_DEFAULT;
        const auto optimize = [&] { ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), 0); };
        EXPECT_EQ(keepsBehaviour(shader.get(), optimize), "") << known;
        EXPECT_EQ(std::ranges::count_if(codeOf(shader.get()), sl::isJump), 0) << known;
    }
}

TEST_F(LoadTimeConstants, SplitMatricesFollowTheirFirstColumn) {
    const LegacyShaderPtr shader =
        parse("SIN t2, u\nCOS t3, u\nSIN t7, a\nSIN t6, v\nADD t4, t2, t7\nADD t1, t4, t6");
    ztINDEX_LIST** list = &shader->codeIndexLists[ztLIST_SPLIT_MATRICES];
    // The list gets the entries 2, 6, 7 and 100. The code computes t2 and t3 from uniforms. Beside
    // t6, which also comes from a uniform, lies t7, which comes from the attribute, and nothing
    // writes t100. One entry may be left, that of t2, and it must lead to the first of the new
    // uniforms.
    for (const uint32_t temp : {2, 6, 7, 100})
        ASSERT_EQ(ztSHADER_InsertList(shader.get(), list, temp, temp, 0), ztSTATUS_OK);
    collect(shader.get());
    ASSERT_TRUE(*list && !(*list)->next);
    EXPECT_EQ(std::pair((*list)->data[0], (*list)->index), std::pair(2u, shader->ltcUniformBegin));
}

TEST_F(LoadTimeConstants, TheUniformOfASplitMatrixIsNotTakenForATemp) {
    // The new uniform has the number of the temp that the last MOV does away with.
    const LegacyShaderPtr shader = parse("SIN t20, u\nADD t5, t20, a\nMOV t1, t5");
    ztINDEX_LIST** list = &shader->codeIndexLists[ztLIST_SPLIT_MATRICES];
    ASSERT_EQ(ztSHADER_InsertList(shader.get(), list, 20, 0, 1), ztSTATUS_OK);
    collect(shader.get());
    // This is a condition of the test and not its result: the new uniform has to get the number 5,
    // which is also the number of the temp t5. If other declarations in parse() shift the numbers,
    // the temps in the snippet must be chosen anew.
    ASSERT_EQ((*list)->index, 5u);
    // The pass lets the ADD write t1 directly, so t5 is renamed to t1. The entry with the number 5
    // now means a uniform and must not be renamed along with it.
    runLegacyPass(shader.get(), ztOpt_OptimizeMOVInstructions);
    EXPECT_EQ((*list)->index, 5u);
}

TEST_F(LoadTimeConstants, TheTraceShowsWhichComponentsAreKnown) {
    sl::dumpOptionWord = 8;
    // The numbers in the trace hold the components in the upper half and the temp in the lower.
    // Writing t2.xy gives 0x30002, z adds 0x40000 to make 0x70002, and the write of x from the
    // attribute takes that component away again, which leaves 0x60002. runLegacyPass has already
    // begun to capture the console.
    runLegacyPass(parse("SIN t2.xy, u\nSIN t2.z, v\nSIN t2.x, a\nMOV t1, t2.xyz").get(),
                  ztOpt_CollectLoadTimeConstants);
    sl::dumpOptionWord = 0;
    const std::string text = hepTestTakeConsole();
    for (const char* line :
         {"_AddToTempRegList(Index=0x30002  [2.0x3]): added new index",
          "_AddToTempRegList(Index=0x40002 [2.0x4]): update 0x30002 to 0x70002",
          "_RemoveTempComponentsFromLTCTempRegList(TempIndex=2): update 0x70002 to 0x60002",
          "N Def: 2", "Collected LTC expressions, count=2"})
        EXPECT_THAT(text, HasSubstr(line));
}

TEST_F(LoadTimeConstants, TheEvaluatorTracesItsOperands) {
    useLevel(ztNURCG_LEGACY);
    const LegacyShaderPtr shader = parse("SQRT t2.x, 9.0\nADD t1, t2.x, a");
    runLegacyPass(shader.get(), ztOpt_CollectLoadTimeConstants);
    // The word is set after the collection, so the trace is that of the evaluator. It must show
    // each value both as a number and as its bits: 9.0 is 0x41100000, and the root 3.0 is
    // 0x40400000.
    sl::dumpOptionWord = 2;
    hepTestCaptureConsole();
    EXPECT_EQ(ztSHADER_EvaluateLTCValueWithinLinkTime(shader.get()), ztSTATUS_OK);
    sl::dumpOptionWord = 0;
    const std::string text = hepTestTakeConsole();
    EXPECT_THAT(text, HasSubstr("    source0 = [   9.000000 (0x41100000),   9.000000"));
    EXPECT_THAT(text, HasSubstr("    result  = [   3.000000 (0x40400000), "));
}

// Drivers call the evaluator with expressions that the optimiser would not have collected.
TEST_F(LoadTimeConstants, TheEvaluatorKnowsTheEdges) {
    const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
    // The second column holds the bits of the result, or nullopt where the evaluator has to
    // refuse. FRAC of -1.25 is 0.75, counted up from -2. A shift by 33 counts as one by 1, so -8
    // becomes -4. The JMP.L with 1u and 4294967295u gives 1 only if the numbers are compared as
    // unsigned.
    const std::pair<const char*, std::optional<uint32_t>> cases[] = {
        {"CEIL t2.x, 1.25", bits(2)},
        {"FRAC t2.x, -1.25", bits(0.75)},
        {"NEG t2.x, 0.0", 0},
        {"STEP t2.x, 2.0, 2.0", bits(1)},
        {"RCP i2.x, 0", 0x7fffffff},
        {"RCP u2.x, 0u", 0x7fffffff},
        {"F2I i2.x, 30000000000.0", 0x7fffffff},
        {"F2I u2.x, -3.0", 0},
        {"LOG i2.x, 6", 3},
        {"RSQ u2.x, 4u", 1},
        {"SAT i2.x, -5", 0},
        {"SIGN i2.x, -5", -1},
        {"NORM i2.xy, -3", 0},
        {"NORM t2.x, 0.0", 0},
        {"MOD i2.x, 7, 0", 7},
        {"RSHIFT i2.x, -8, 33", -4},
        {"RSHIFT u2.x, 4294967295u, 31u", 1},
        {"on:\nJMP on", 1},
        {"on:\nJMP.L on, 1u, 4294967295u", 1},
        {"on:\nJMP.AND on, 1, 1", std::nullopt},
        {"on:\nJMP.EQ on, true, true", 1},
        {"on:\nJMP.L on, half(1.0), half(2.0)", std::nullopt},
        {"MOV t2.double.x, double(1.5)", std::nullopt},
        {"RCP t2.double.x, float(4.0)", bits(0.25)},
        {"ADD t2.long.x, 1, 1", std::nullopt},
        {"MOV t2.short.x, short(3)", std::nullopt},
        {"I2F t2.x, 4294967295u", bits(0x1p32f)},
        {"CONV t2.x, -1.75, float", bits(-1)},
        {"DIV t2.x, 6.0, 2.0", bits(6)},
        {"DIV i2.x, 6, 2", 6},
        {"FRAC i2.x, 6", 0},
        {"MUL t2.x, 1e-30, -1e-10", bits(-0.0f)},
        {"RCP t2.x, 0.0", bits(std::numeric_limits<float>::infinity())},
        {"LSHIFT t2.x, 6.0, 1.0", bits(6)},
        {"DP3 u2.x, 1u, 1u", std::nullopt},
        {"ADD b2.x, true, true", std::nullopt},
    };
    for (const auto& [code, wanted] : cases) {
        const LegacyShaderPtr shader = parse(code);
        // The instruction is copied into the list of expressions by hand, because for many of
        // these cases the optimiser would collect nothing. The target index becomes 0 so that the
        // result goes into the single record of the table.
        ASSERT_EQ(sl::duplicate(shader->code, 1, &shader->ltcExpressions), ztSTATUS_OK);
        shader->ltcInstructionCount = 1;
        shader->ltcExpressions->target.index = 0;
        ztOPT_LTC_VALUE result, table{};
        const ztSTATUS status = ztOPT_DoConstantFoldingLTC(shader.get(), 0, nullptr, nullptr,
                                                           nullptr, false, &result, &table);
        EXPECT_EQ(failed(status) ? std::nullopt : std::optional(table.value[0].bits), wanted)
            << code;
        const ztSL_INSTRUCTION& inst = shader->code[0];
        // A jump has no target register whose format could be used, so its result must be marked
        // as a bool. All others take the format of their target. The check is skipped where the
        // evaluator has refused, since result is not filled then.
        EXPECT_TRUE(failed(status) ||
                    result.format == (sl::isJump(inst) ? uint32_t{ztSL_BOOL} : inst.target.format))
            << code;
    }
}

// What the chip saturates is a number, and a saturation is a MAX with 0 before a MIN with 1.
TEST_F(LoadTimeConstants, TheGreaterOfZeroAndNoNumberIsZero) {
    constexpr float kNoNumber = std::numeric_limits<float>::quiet_NaN();
    // With a bound of 0 the MAX must give 0, which is what makes a saturation of no number come
    // out as 0. With a bound of -1 the missing number is kept, so the rule is about zero and not
    // about every bound.
    for (const auto& [bound, wanted] : {std::pair(0.0f, 0.0f), {-1.0f, kNoNumber}}) {
        const LegacyShaderPtr shader = parse("MAX t2.x, 1.0, 1.0");
        ASSERT_EQ(sl::duplicate(shader->code, 1, &shader->ltcExpressions), ztSTATUS_OK);
        shader->ltcInstructionCount = 1;
        ztSL_INSTRUCTION& inst = *shader->ltcExpressions;
        inst.target.index = 0;
        // The two constants 1.0 of the text merely hold the places of the sources. The real
        // operands are set here, the missing number first and the bound second.
        sl::setSource(inst, 0, sl::constant(kNoNumber));
        sl::setSource(inst, 1, sl::constant(bound));
        ztOPT_LTC_VALUE result, table{};
        ASSERT_EQ(ztOPT_DoConstantFoldingLTC(shader.get(), 0, nullptr, nullptr, nullptr, false,
                                             &result, &table),
                  ztSTATUS_OK);
        // The bits are compared because a NaN is not equal to itself as a float. This also asks
        // that the very same NaN comes back.
        EXPECT_EQ(result.value[0].bits, std::bit_cast<uint32_t>(wanted)) << bound;
    }
}

}  // namespace
