// The two clean-ups, and the small passes around them.
#include <cstdlib>

#include "bed/nur/random/shader.h"
#include "bed/option_word.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "hwpass/fixture.h"
#include "nur/emitter.h"
#include "tzc/nur/api.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// Declarations that the cases below are put behind. The array a is bound to registers 20 and 21,
// so vec4 temp(20) and a[0] mean the same storage, and a case can write it under one name and read
// it under the other. As k is given the value 2, a case can also use an index that is known
// beforehand.
const std::string kArrays = R"(ES30:vertex
    level 7
    vec4 in v;
    int in n;
    vec4 out r;
    vec4[4] uniform u;
    int uniform k = int(2);
    int global i;
    vec4 global t;
    vec4[2] global a ==> temp(20);)";
// Keeps the index in range: i is n & 1, so 0 or 1 for any n, and even u[2] with i on top ends at
// element 3 of 4. The two elements of a hold v in opposite orders, so that they can be told apart.
const std::string kFill = "AND_BITWISE i, n, 1\nMOV vec4 temp(20), v\nMOV vec4 temp(21), v.wzyx\n";

// An array load is folded into its reader if that still finds the same index and element, as in
// the first case, where just the ADD is left. If the index or the array is written in between, as
// by the XOR_BITWISE or the STARR, a MOV takes the value out beforehand. Reading u[1] with k needs
// no arithmetic, since 1 + 2 is known to be element 3.
TEST(FinalCleanup, ArraysWithoutRegisterAllocation) {
    const struct {
        const char* code;
        const char* opcodes;
    } cases[] = {
        {"LDARR t, vec4 temp(20).yzwx, i\nADD r, t.neg.zyxx, v", "ADD"},
        {"LDARR t, vec4 temp(20), i\nXOR_BITWISE i, i, 1\nADD r, t, v", "MOV XOR_BITWISE ADD"},
        {"LDARR t, vec4 temp(20), i\nSTARR vec4 temp(20), i, 5.0\nADD r, t, v", "MOV MOV ADD"},
        {"LDARR r, u, i", "MOV"},
        {"LDARR t, u[2], i\nADD r, t, v", "ADD MOV ADD"},
        {"LDARR t, u[1], k\nADD r, t, v", "ADD"},
        {"I2F f, i\nLDARR t, u[2], f\nSTARR vec4 temp(20), i, t\nADD r, t, v",
         "I2F ADD MOV MOV ADD"},
        {"LDARR t, u, i\nADD r, t, u[3]", "MOV ADD"},
        {"LDARR t, u, i\nTEXLD r, tex, t.xy", "TEXLD"},
        {"LDARR t.sat, u, i\nADD r, t, v", "MOV ADD"},
        {"LDARR t, u.neg, i\nADD r, t, v", "MOV ADD"},
        {"LDARR t, u.abs, i\nADD r, t, v", "MOV ADD"},
        {"MOV int temp(30), 1\nMOV int temp(31), -2\nLDARR s, steps.neg, i\nADD r, v, v",
         "MOV MOV MOV ADD"},
        {"MOV int temp(30), 1\nMOV int temp(31), -2\nLDARR s, steps.abs, i\nADD r, v, v",
         "MOV MOV ABS MOV ADD"},
        {"LDARR vec4 a, u, i\nMOV r, a[i.x]", "MOV MOV"},
        {"LDARR r, u, i.abs", "ABS MOV MOV"},
        {"STARR vec4 temp(20), i.abs, v\nMOV r, vec4 temp(21)", "ABS MOV MOV MOV"},
        // an index that comes from an array itself, and goes into others
        {"MOV int temp(30), 1\nMOV int temp(31), 0\nLDARR i, steps, i\nLDARR r, u, i\nADD s, i, 1",
         "MOV MOV MOV MOV ADD"},
        {"MOV int temp(30), 1\nMOV int temp(31), 0\nLDARR i, steps, i\nMOV r, u[i.x]",
         "MOV MOV MOV MOV"},
        {"LDARR t, u, i\nSTARR vec4 temp(20), i, t\nMOV r, vec4 temp(21)", "MOV MOV MOV"},
        {"MOV t, v\nJMPC.gt next, v.x, 0.0\nLDARR t, u, i\nLABEL next:\nADD r, t, v",
         "MOV JMPC MOV LABEL ADD"},
    };
    // The pass gets the address of this word. With zero in it no array load may be left over,
    // while the later tests that don't pass it expect their LDARR to stay.
    uint32_t allocatesRegisters = 0;
    for (const auto& [code, opcodes] : cases) {
        Subject subject(withMain(kArrays + "int[2] global steps ==> temp(30);\nint out s;\nfloat "
                                           "global f;\nsampler2D uniform tex;",
                                 kFill + code));
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_FCP), &allocatesRegisters), "") << code;
        // The first three opcodes come from kFill, and the table lists just what follows them.
        EXPECT_EQ(subject.opcodes(), "AND_BITWISE MOV MOV " + std::string(opcodes)) << code;
    }
    // Random shaders have no list of opcodes to compare with, so they are held to the rule itself:
    // no LDARR is left. The first seed that gives another result ends the test and is named in the
    // message.
    for (uint32_t seed : seeds(25)) {
        Subject subject(randomShaderText(seed, {.level = 5}));
        ASSERT_EQ(subject.runAndCompare(TZC_PASS(TZC_FCP), &allocatesRegisters), "") << seed;
        EXPECT_THAT(subject.insts(NUR_OP_LDARR), testing::IsEmpty());
    }
}

// A negated constant can be worked out beforehand: -2.0.abs.neg is -2, and 2.0.neg.abs is 2. For
// v.neg.abs the negation has no effect under the abs, so it can be dropped. The integer cases
// convert their sum into r, as otherwise no output would depend on it.
TEST(FinalCleanup, LeavesNoModifierThatTheChipLacks) {
    for (const char* code : {"ADD r, v, 2.0.neg", "ADD r, v, -2.0.abs.neg", "ADD r, v, 2.0.neg.abs",
                             "ADD r, v, v.neg.abs", "ADD i, n, 7.neg\nCONVERT r, i",
                             "ADD uint i, uint n, 5u.neg\nCONVERT r, i"}) {
        for (const bool isEncodedHere : {false, true}) {
            Subject subject(withMain(kArrays, code),
                            chipWith({{TZC_HW_FULL_LINKER, isEncodedHere}}));
            EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_FCP)), "") << code;
            // The code is used without kFill here, so the first instruction is the ADD itself. A
            // pass that put a MOV in front of it to carry the sign would be noticed, too.
            const NUR_Operand* source = subject.insts()[0]->src[1];
            EXPECT_EQ(source->modifierOrder, NUR_MODORDER_NONE);
            EXPECT_FALSE(source->modifier & NUR_SRCMOD_NEG) << code;
        }
    }
}

// An instruction that compares integers would saturate its floats as integers.
TEST(FinalCleanup, WhatIntegersChooseIsSaturatedApart) {
    const struct {
        const char* code;
        const char* opcodes;
    } cases[] = {
        {"SELECT.nz r.sat, n, v, 0.5", "SELECT MOV"},
        {"MOV r, v\nCMOV.gt r.sat.xz, n, 0, v.wzyx", "MOV MOV CMOV"},
        {"MOV r, v\nCMOV.gt r.sat.xz, v.x, 0.0, v.wzyx", "MOV CMOV"},
        {"SELECT.nz a[1].sat, n, v, 0.5\nMOV r, a[1]", "SELECT MOV MOV"},
        {"I2F r.sat, n", "I2F MOV"},
        {"I2F r, n.neg", "I2F"},
        {"F2I i, v.neg\nI2F r, i", "MOV F2I I2F"},
    };
    // SELECT writes its result in any case, so a MOV behind it can saturate. CMOV may leave r
    // alone, and a MOV behind it would then clamp the old value of r as well; so its source is
    // saturated in front, which gives MOV MOV CMOV. With a float comparison the modifier stays
    // where it is. F2I gets its negated float from a MOV in the same way.
    for (const auto& [code, opcodes] : cases) {
        Subject subject(withMain(kArrays, code));
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_FCP)), "") << code;
        EXPECT_EQ(subject.opcodes(), opcodes) << code;
    }
}

// On such a chip the value comes from the channels that the result goes to.
TEST(FinalCleanup, AtomicsHaveTheirValueInEachChannel) {
    // An addition takes one number, repeated as xxxx. A compare and exchange takes two, in x and
    // y, and has them repeated as xyxy, so that each half of the register holds the whole pair.
    for (const auto& [code, channels] :
         {std::pair("ATOMADD i, base, 0u, n", "xxxx"), {"ATOMCMPXCHG i, base, 0u, n", "xyxy"}}) {
        Subject subject(
            withMain("CL:compute\nlevel 7\nuint uniform base;\nivec4 in n;\nint global i;", code),
            chipWith({TZC_HW_MEMORY_DEST}));
        ASSERT_EQ(subject.run(TZC_PASS(TZC_FCP)), "");
        const NUR_Operand* value = subject.insts()[0]->src[2];
        EXPECT_EQ(value->swizzle, Value(subject.symbol("n")).swizzled(channels).operand().swizzle);
    }
}

// The load has to stay, as at(0) throws if there is none, but without modifiers on its source.
// They must take effect on the loaded element instead, and not be lost, which the comparison of
// the results looks after. In the second case the element is 1 or 2, as i is 0 or 1.
TEST(FinalCleanup, TheModifiersOfAnArrayGoToItsElement) {
    for (const char* code : {"LDARR s, ints.abs, i", "LDARR s.yw, ivec4 ints[1].wzyx.abs.neg, i"}) {
        Subject subject(withMain(kArrays + "ivec4[4] uniform ints;\nivec4 out s;", kFill + code));
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_FCP)), "") << code;
        EXPECT_EQ(subject.insts(NUR_OP_LDARR).at(0)->src[0]->modifier, 0) << code;
    }
}

// Also where the bits of a float are wanted as an integer, or the other way round.
TEST(FinalCleanup, TheModifiersOfAnArrayGoByItsType) {
    // The type of the array decides what abs means, not that of the result. The bits 0xBF800000
    // are -1.0, and abs as a float makes them 0x3F800000, or 1.0. As an integer it would negate
    // them to 0x40800000, which is 4.0.
    for (const char* code :
         {"LDARR r, u.abs, i", "LDARR s, vec4 u.abs, i", "LDARR r, ivec4 ints.abs, i"}) {
        Subject subject(withMain(kArrays + "ivec4[4] uniform ints;\nivec4 out s;", kFill + code));
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_FCP)), "") << code;
    }
}

// Each case ends by writing r, the one output; s, t and w are for values on the way, which the
// pass may get rid of. The order in which s and t are declared counts: VX_DP4X4_B takes s, t as
// they are, but needs two copies for t, s. Two uniforms, u and wide, are there for an instruction
// that reads both at once.
const std::string kVision = R"(CL:compute
    level 7
    uvec4 in gl_LocalInvocationID;
    ivec4 in a;
    ivec4 out r;
    ivec4 uniform u;
    ivec4 uniform wide;
    ivec4 global s;
    ivec4 global t;
    ivec4 global w;)";

// A vision instruction can take over VX_ICASTP in front of a source and VX_ICASTD behind its
// result, so the first case shrinks from three instructions to one. Elsewhere the cast becomes a
// MOV: if it has a modifier or a swizzle, if its register has a second reader, if a label lies in
// between, or if the register that would be used instead is written or read on the way.
TEST(FinalCleanup, VisionInstructionsTakeTheirCastsAndWholeRegisters) {
    const struct {
        const char* code;
        const char* opcodes;
    } cases[] = {
        {"VX_ICASTP s, a\nVX_ABSDIFF t, s, a\nVX_ICASTD r, t", "VX_ABSDIFF"},
        {"VX_ABSDIFF t, a, a\nVX_ICASTD w, t\nVX_ICASTP s, w\nVX_ABSDIFF r, s, a",
         "VX_ABSDIFF VX_ABSDIFF"},
        {"ADD t, a, a\nVX_ICASTD r, t", "ADD MOV"},
        {"VX_ABSDIFF t, a, a\nVX_ICASTD r, t.neg", "VX_ABSDIFF MOV"},
        {"VX_ABSDIFF t, a, a\nVX_ICASTD r, t.wzyx", "VX_ABSDIFF MOV"},
        {"VX_ABSDIFF t, a, a\nVX_ICASTD r.sat, t", "VX_ABSDIFF MOV"},
        {"VX_ABSDIFF t, a, a\nMOV w, t\nVX_ICASTD r, t", "VX_ABSDIFF MOV MOV"},
        {"MOV t, a\nJMPC.gt next, a.x, 0\nVX_ABSDIFF t, a, a\nLABEL next:\nVX_ICASTD r, t",
         "MOV JMPC VX_ABSDIFF LABEL MOV"},
        {"VX_ICASTP s, a\nLABEL next:\nVX_ABSDIFF r, s, a", "MOV LABEL VX_ABSDIFF"},
        {"VX_ICASTP s, a\nVX_ABSDIFF r, s.neg, a", "MOV VX_ABSDIFF"},
        {"VX_ICASTP s, a.neg\nVX_ABSDIFF r, s, a", "MOV VX_ABSDIFF"},
        {"VX_ICASTP s, a.wzyx\nVX_ABSDIFF r, s, a", "MOV VX_ABSDIFF"},
        {"VX_ICASTP s, a\nVX_ABSDIFF t, s, a\nVX_ABSDIFF r, s, t", "MOV VX_ABSDIFF VX_ABSDIFF"},
        {"MOV r, a\nVX_ABSDIFF t, a, a\nMOV w, r\nVX_ICASTD r, t", "MOV VX_ABSDIFF MOV MOV"},
        {"VX_ABSDIFF t, a, a\nMOV w, r.xxxx\nVX_ICASTD r, t", "VX_ABSDIFF MOV MOV"},
        {"VX_ABSDIFF t, a, a\nMOV r.y, a\nVX_ICASTD r, t", "VX_ABSDIFF MOV MOV"},
        {"MOV w, a\nVX_ICASTP s, w\nMOV w.x, 0\nVX_ABSDIFF r, s, w", "MOV MOV MOV VX_ABSDIFF"},
        {"MOV w, a\nVX_ICASTP s, w\nMOV t, w.xxxx\nVX_ABSDIFF r, s, t", "MOV MOV VX_ABSDIFF"},
        {"MOV w, a\nVX_ICASTP s, w\nMOV w, 0\nVX_ABSDIFF r, s, w", "MOV MOV MOV VX_ABSDIFF"},
        // An index may be another one by then.
        {"VX_ICASTP s, pair[i.x]\nMOV i, 1\nVX_ABSDIFF r, s, a", "MOV MOV VX_ABSDIFF"},
        {"VX_ABSDIFF t, a, a\nMOV i, 1\nVX_ICASTD pair[i.x], t\nMOV r, pair[1]",
         "VX_ABSDIFF MOV MOV MOV"},
        {"VX_DP4X4_B r, u, a, a, __undef, wide", "MOV VX_DP4X4_B"},
        {"VX_DP4X4_B r, s, t, a, __undef, wide\nVX_DP4X4_B r, t, s, a, __undef, wide",
         "VX_DP4X4_B MOV MOV VX_DP4X4_B"},
        {"VX_DP4X4_B r, u.wzyx, a, a, __undef, wide", "MOV VX_DP4X4_B"},
        {"VX_IADD r, a, a, a.yyyy", "MOV VX_IADD"},
        {"VX_LERP r, a, a, a.yyyy", "VX_LERP"},
        {"VX_IADD r, a, a, ivec4(1, 2, 3, 4).yyyy", "MOV VX_IADD"},
    };
    for (const auto& [code, opcodes] : cases) {
        Subject subject(withMain(kVision + "int global i;\nivec4[2] global pair;", code));
        ASSERT_EQ(subject.run(TZC_PASS(TZC_FCP)), "") << code;
        EXPECT_EQ(subject.opcodes(), opcodes) << code;
        // When a VX_ICASTD goes, the instruction before it must write the cast's target. In the
        // first case VX_ABSDIFF wrote t, and has to write r now. The variable's id is compared,
        // not the symbol itself.
        const NUR_Inst* last = subject.insts().back();
        EXPECT_EQ(last->dest->symbol->variableId, subject.symbol("r")->id) << code;
        // A copy has its channels in their places.
        for (const NUR_Operand* source : sourcesOf(last)) {
            // There is no instruction before the last one where all casts have merged into it. For
            // a.yyyy the MOV has already spread y over its channels, so its reader must take them
            // as xyzw; a swizzle left on the reader would be applied a second time.
            const NUR_Inst* copy = last->prev;
            if (copy && copy->opcode == NUR_OP_MOV && symbolIn(source) == copy->dest->symbol) {
                EXPECT_EQ(source->swizzle, NUR_SWIZZLE_XYZW) << code;
            }
        }
    }
}

TEST(FinalCleanup, TellsWhereCastsHaveGone) {
    Subject subject(withMain(kVision, "VX_ICASTP s, a\nVX_ABSDIFF t, s, a\nVX_ICASTD r, t"),
                    useChip(), 0, "-FCP:trace:0xffff");
    testing::internal::CaptureStdout();
    // The result is kept and looked at only after the capture has ended. A failure reported before
    // that would land in the captured text and not on the console.
    const std::string complaint = subject.run(TZC_PASS(TZC_FCP));
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::AllOf(testing::HasSubstr("icast instruction:"),
                               testing::HasSubstr("merges with instruction:")));
    EXPECT_EQ(complaint, "");
}

// All clamps of a function read one copy, which is made where each of them finds it.
TEST(VisionKernels, EachFunctionCopiesTheBorderValueOnce) {
    // The second clamp can be reached by the jump, without passing the first one. A copy made at
    // the first clamp would be missing there, so the MOV has to come before the JMPC.
    const std::string code = R"(
        JMPC.gt end, a.x, 0
        VX_CLAMP r, a, a, border.yyyy, 0
        LABEL end:
        VX_CLAMP r, r, a, border.yyyy, 0)";
    Subject subject(
        withMain(kVision + "ivec4 uniform border;\nfunction @f(void)() {" + code + "\nRET\n}",
                 "CALL @f" + code + "\nVX_CLAMP r, r, a, u.yyyy, 0"));
    // Only this uniform counts as the border value. The last clamp of main reads u.yyyy in the
    // same way, but gets a MOV of its own right in front of it.
    subject.symbol("border")->storageClass = NUR_UNIFORM_CONST_BORDER_VALUE;
    ASSERT_EQ(subject.run(TZC_PASS(TZC_FCP)), "");
    EXPECT_EQ(subject.opcodes(),
              "MOV JMPC VX_CLAMP LABEL VX_CLAMP RET "
              "MOV CALL JMPC VX_CLAMP LABEL VX_CLAMP MOV VX_CLAMP");
    const NUR_Symbol* copy = nullptr;
    // Goes through both functions in order and remembers the target of the latest MOV, which each
    // clamp up to the next MOV must read. The MOV at the start of main replaces that of @f, so a
    // clamp in main that read the other function's copy would fail.
    for (const NUR_Inst* inst : subject.insts()) {
        if (inst->opcode == NUR_OP_MOV) copy = inst->dest->symbol;
        if (inst->opcode != NUR_OP_VX_CLAMP) continue;
        EXPECT_EQ(inst->src[2]->symbol, copy);
    }
}

// The id read as wwww is copied by a MOV first, while the one read as xxxx starts at x already and
// is left alone. The last MOV is the test's own.
TEST(VisionKernels, SourcesStartAtX) {
    Subject subject(withMain(kVision,
                             "VX_ABSDIFF r, gl_LocalInvocationID.wwww, u\n"
                             "VX_ABSDIFF r, gl_LocalInvocationID.xxxx, a\nMOV r, wide"),
                    chipWith({TZC_HW_VISION_SOURCE0_LIMIT}));
    ASSERT_EQ(subject.run(TZC_PASS(TZC_CLLOCALIDFIX)), "");
    EXPECT_EQ(subject.opcodes(), "MOV VX_ABSDIFF VX_ABSDIFF MOV");
    // A uniform gets a flag in place of a copy. It is set for u, which a vision instruction reads,
    // and not for wide, which goes only to a MOV.
    EXPECT_TRUE(subject.symbol("u")->flags2 & NUR_SYMFLAG2_START_AT_X);
    EXPECT_FALSE(subject.symbol("wide")->flags2 & NUR_SYMFLAG2_START_AT_X);
}

// TEXLD writes register 21, which the indexed loads may read. A MOV in front of the first load
// serves the second one in the same block too, but the label starts a new block, which needs its
// own. So two MOVs come on top of those of kFill.
TEST(IndexingHazard, OneWaitForEachBlock) {
    const std::string text = withMain(kArrays + "sampler2D uniform tex;", kFill + R"(
        TEXLD vec4 temp(21), tex, v.xy
        LDARR t, vec4 temp(20), i
        LDARR r, vec4 temp(20), i
        LABEL next:
        LDARR t, vec4 temp(20), i
        ADD r, r, t)");
    Subject subject(text);
    EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_DYNIDXFIX)), "");
    EXPECT_EQ(subject.opcodes(), "AND_BITWISE MOV MOV TEXLD MOV LDARR LDARR LABEL MOV LDARR ADD");
    // The MOV is there for its timing and not for its value, so it has to be marked as kept.
    EXPECT_TRUE(subject.insts(NUR_OP_MOV).back()->isKept);
}

// Each write by a TEXLD that an indexed load may read needs its own MOV. One wait must not be
// taken for another because the register is the same, because each write fills only some channels,
// or because a[0] and a[1] share the symbol a.
TEST(IndexingHazard, NoWriteIsLeftOut) {
    const struct {
        const char* code;
        const char* opcodes;
    } cases[] = {
        // the register is written again
        {"TEXLD vec4 temp(21), tex, v.xy\nLDARR t, vec4 temp(20), i\n"
         "TEXLD vec4 temp(21), tex, t.xy",
         "TEXLD MOV LDARR TEXLD MOV"},
        // in two parts
        {"TEXLD vec4 temp(21).xy, tex, v.xy\nTEXLD vec4 temp(21).zw, tex, v.zw",
         "TEXLD TEXLD MOV MOV"},
        // two registers go by the name of their array
        {"TEXLD vec4 a[0], tex, v.xy\nTEXLD vec4 a[1], tex, v.zw", "TEXLD TEXLD MOV MOV"},
    };
    // The load added at the end is the reader that the last writes of each case need, and accounts
    // for the LDARR at the end of the expected opcodes.
    for (const auto& [code, opcodes] : cases) {
        Subject subject(withMain(kArrays + "sampler2D uniform tex;",
                                 kFill + code + "\nLDARR r, vec4 temp(20), i"));
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_DYNIDXFIX)), "");
        EXPECT_EQ(subject.opcodes(), std::string("AND_BITWISE MOV MOV ") + opcodes + " LDARR");
    }
}

// With limits of 2 and 64, a written size of 100 becomes 64 and 0.5 becomes 2, also if the next
// stage is unknown. A shader that writes no size gets 1, which is not raised to the minimum. In
// front of a geometry shader the size stays at 100, as it does for a maximum of 0 or one below the
// minimum.
TEST(PointSize, IsGivenOrClampedForTheRasterizerAlone) {
    const struct {
        const char* code;
        uint32_t nextKind;
        float max;
        float size;
    } cases[] = {
        {"", NUR_SHADER_FRAGMENT, 64, 1},
        {"MOV gl_PointSize, 100.0", NUR_SHADER_FRAGMENT, 64, 64},
        {"MOV gl_PointSize, 0.5", NUR_SHADER_UNKNOWN, 64, 2},
        {"MOV gl_PointSize, 100.0", NUR_SHADER_GEOMETRY, 64, 100},
        {"MOV gl_PointSize, 100.0", NUR_SHADER_FRAGMENT, 0, 100},
        {"MOV gl_PointSize, 100.0", NUR_SHADER_FRAGMENT, 1, 100},  // less than the least
    };
    for (const auto& [code, nextKind, max, size] : cases) {
        Subject subject(withMain("ES30:vertex\nlevel 5\nfloat out gl_PointSize;", code));
        subject.compiler.chip.caps.minPointSize = 2;
        subject.compiler.chip.caps.maxPointSize = max;
        subject.shader->state->nextKind = nextKind;
        hepTestCaptureConsole();
        ASSERT_EQ(subject.run(TZC_PASS(TZC_POINTSIZE)), "");
        // The complaint is expected for a maximum of 1, which is below the minimum of 2, and for
        // none of the other cases, not even a maximum of 0.
        EXPECT_EQ(hepTestTakeConsole().find("more than its maxPointSize") != std::string::npos,
                  max == 1);
        EXPECT_EQ(evaluate(subject.shader.get()).outputs.at("gl_PointSize")[0].asFloat(), size)
            << code;
    }
}

TEST(AtomicsPatch, CallsTheLibraryForAddressesThatDiffer) {
    // The two functions split the problem over a call: @count leaves p with a value that depends
    // on how many rounds an invocation made, and @use has an atomic on whatever p its caller left.
    const std::string head = R"(CL:compute
        level 3
        uvec3 in gl_WorkGroupID;
        uvec3 in gl_LocalInvocationID;
        uint uniform base;
        uint global p;
        int global r;
        uint global u;
        float global f;
        function @count(void)() {
            LABEL round:
            ADD p, p, base
            JMPC.lt round, p, gl_LocalInvocationID.x
            RET
        }
        function @use(void)() {
            ATOMADD r, p, 1
            RET
        })";
    // The name of the library function is made of the types of result, address and value, and the
    // number of cores: a uint result, address and value on 8 cores give
    // _atomadd_uint_uint_uint_core8. An empty name means that the atomic stays, as it does for 3
    // or 16 cores, for floats and for ATOMMIN.
    const struct {
        const char* code;
        uint32_t cores;
        const char* call;
        FeatureSetting feature = TZC_HW_MEMORY_DEST;
        const char* isWanted = "1";
    } cases[] = {
        {"ADD p, base, gl_LocalInvocationID.x\nATOMADD r, p, 1", 4, "_atomadd_int_uint_int_core4"},
        {"ATOMADD u, base, gl_LocalInvocationID.x, 1u", 8, "_atomadd_uint_uint_uint_core8"},
        {"LOAD p, base, gl_LocalInvocationID.x\nATOMADD r, p, 1", 2, "_atomadd_int_uint_int_core2"},
        {"LOAD p, base, 0u\nATOMADD r, p, 1", 4, ""},
        {"LOAD p, base, 0u\nMOV p, p\nATOMCMPXCHG r, p, ivec2(1, 2)", 1,
         "_atomcmpxchg_int_uint_int2_core1"},
        {"MOV p, gl_WorkGroupID.x\nLABEL again:\nADD p, p, base\nATOMADD r, p, 1\nJMPC.lt again, "
         "r, 9",
         4, ""},
        {"MOV p, gl_WorkGroupID.x\nLABEL again:\nADD p, p, base\nJMPC.lt again, p, "
         "gl_LocalInvocationID.x\nATOMADD r, p, 1",
         4, "_atomadd_int_uint_int_core4"},
        {"MOV p, gl_WorkGroupID.x\nLABEL again:\nJMPC.gt end, r, 9\nADD p, p, base\n"
         "ATOMADD r, p, 1\nJMP again\nLABEL end:\nNOP",
         4, ""},
        // not all invocations have counted each round, or the same number of them
        {"MOV p, gl_WorkGroupID.x\nLABEL again:\nJMPC.eq past, r, gl_LocalInvocationID.x\n"
         "ADD p, p, base\nATOMADD r, p, 1\nLABEL past:\nJMPC.lt again, r, 9",
         4, "_atomadd_int_uint_int_core4"},
        {"MOV p, gl_WorkGroupID.x\nLABEL outer:\nNOP\nLABEL inner:\nADD p, p, base\n"
         "ATOMADD r, p, 1\nJMPC.lt inner, r, 9\nJMPC.lt outer, r, 99",
         4, "_atomadd_int_uint_int_core4"},
        {"MOV p, 0u\nJMPC.eq on, gl_LocalInvocationID.x, 0u\nMOV p, 64u\nLABEL on:\n"
         "ATOMADD r, p, 1",
         4, "_atomadd_int_uint_int_core4"},
        // what a loop counts in one function, and the atomic reads in another one
        {"CALL @count\nATOMADD r, p, 1", 4, "_atomadd_int_uint_int_core4"},
        {"LABEL again:\nADD p, p, base\nJMPC.lt again, p, gl_LocalInvocationID.x\nCALL @use", 4,
         "_atomadd_int_uint_int_core4"},
        {"MOV p, base\nCALL @use", 4, ""},
        {"ATOMMIN r, gl_LocalInvocationID.x, 1", 4, ""},
        {"ATOMADD r, gl_LocalInvocationID.x, 1", 3, ""},
        {"ATOMADD r, gl_LocalInvocationID.x, 1", 16, ""},
        {"ATOMADD f, gl_LocalInvocationID.x, 1.0", 4, ""},
        {"ATOMADD r, gl_LocalInvocationID.x, 1", 4, "", {TZC_HW_MEMORY_DEST, false}},
        {"ATOMADD r, gl_LocalInvocationID.x, 1", 4, "", TZC_HW_NO_ATOMICS_PATCH},
        {"ATOMADD r, gl_LocalInvocationID.x, 1", 4, "", TZC_HW_MEMORY_DEST, "0"},
    };
    // In a loop, the invocations still running have made the same number of rounds, so p is equal
    // among them. Behind it p may differ: if p starts at 0 and base is 4, the invocation with x =
    // 3 leaves with 4, and the one with x = 9 with 12. That is why the same atomic needs the call
    // after the loop, but not always within it.
    for (const auto& [code, cores, call, feature, isWanted] : cases) {
        setenv("KEX_ENABLE_OPENCV_WORKGROUPSIZE", isWanted, 1);
        // The setting of the case comes second, so that {TZC_HW_MEMORY_DEST, false} can take back
        // the first. Cases that name no feature just repeat it.
        Subject subject(withMain(head, code), chipWith({TZC_HW_MEMORY_DEST, feature}));
        subject.compiler.chip.caps.threadBudget = cores;
        subject.compiler.request.clientApi = NUR_CLIENT_CL;
        ASSERT_EQ(subject.run(TZC_PASS(TZC_ATOMPATCH)), "") << code;
        const auto calls = subject.insts(NUR_OP_EXTCALL);
        EXPECT_STREQ(calls.empty() ? "" : textAt(subject.shader.get(), calls[0]->src[0]->nameId),
                     call);
        if (calls.empty()) continue;
        // The call has two arguments, so where an atomic had a base and an offset, as in the
        // second case, they must have been added up before. The address is therefore in a symbol
        // that is no uniform.
        const auto args = argsOf(calls[0]->src[1]->parameters);
        EXPECT_TRUE(args.size() == 2 && symbolIn(args[0]) && !uniformIn(args[0]) &&
                    args[1]->kind != NUR_OPND_UNDEF);
    }
    // The environment belongs to the whole process, and later tests must not find the setting.
    unsetenv("KEX_ENABLE_OPENCV_WORKGROUPSIZE");
}

// ---- behind register allocation

TEST(LastCleanup, SixteenBitValuesGetTheirTypes) {
    // Under dual16, mp values have 16 bits and hp values 32. The types and the numbers in the
    // conversions have to follow: a 2 becomes 3 where the source is the mp int i, and 6 where it
    // is the mp uint u, but stays for the uniform k.
    Subject subject(withMain(R"(ES30:fragment
        level 8
        half global hp h;
        float global hp f;
        ushort global hp small;
        int global mp i;
        int global mp j;
        int uniform mp k;
        uint global mp u;
        short global mp s;)",
                             R"(
        MOV h, h
        MOV f, h
        STORE_ATTR small, i, 0, small
        CONV j, i, 2
        CONV j, k, 2
        CONV f, u, 2
        I2I i, u, 0
        I2I i, s, 0)"));
    subject.shader->dual16Mode = 1;
    // These are the first three instructions, which run for both threads at once and are to be
    // split into one for each.
    for (NUR_Inst* inst : subject.insts()) {
        if (inst->id < 3) inst->threadMode = NUR_THREAD_T0T1;
    }
    ASSERT_EQ(subject.run(TZC_PASS(TZC_CGCLEANUP)), "");
    ASSERT_EQ(subject.opcodes(), "CONV CONV MOV MOV STORE_ATTR STORE_ATTR CONV CONV CONV I2I MOV");
    // The three split instructions take up places 0 to 5, two each, with the one for the second
    // thread at the odd place. The other five follow at 6 to 10, which makes eleven in all.
    const auto insts = subject.insts();
    EXPECT_EQ(insts[1]->threadMode, NUR_THREAD_T1);
    EXPECT_EQ(insts[1]->src[1]->immediate, 1u);
    EXPECT_EQ(insts[3]->src[0]->typeId, NUR_TYPE_USHORT);
    EXPECT_EQ(insts[5]->src[2]->typeId, NUR_TYPE_UINT);
    EXPECT_EQ(insts[6]->src[1]->immediate, 3u);
    EXPECT_EQ(insts[6]->dest->typeId, NUR_TYPE_SHORT);
    EXPECT_EQ(insts[7]->src[1]->immediate, 2u);  // a constant register has all 32 bits
    EXPECT_EQ(insts[8]->src[1]->immediate, 6u);
    EXPECT_EQ(insts[8]->dest->typeId, NUR_TYPE_FLOAT);
    EXPECT_EQ(insts[9]->src[1]->immediate, 3u << 4);
}

// Each case differs from a neighbour in one respect, to show what the change depends on. MOV h, h
// stays under dual16 but becomes a CONV without it, and CONV with a 2 keeps it for a short source,
// but not for a mp int. The 14336 is 0x3800, the bits of 0.5 as a half float, which an int
// register must get unchanged.
TEST(LastCleanup, ChangesOnlyWhatTheChipTakesOtherwise) {
    const struct {
        const char* code;
        const char* after;
        uint32_t threadMode = NUR_THREAD_BOTH_DEFAULT;
        uint32_t dual16Mode = 1;
    } cases[] = {
        {"MOV h, h", "MOV half half"},
        {"MOV h, h", "CONV half half 1", NUR_THREAD_BOTH_DEFAULT, 0},
        {"ADD h, h, h", "ADD half half half", NUR_THREAD_T0},
        {"MOV i, half 0.5", "MOV int 14336", NUR_THREAD_T0},
        {"CONV j, s, 2", "CONV int short 2"},
        {"CONV s, i, 2", "CONV short int 3"},
        {"CONV f, u, 2", "CONV float uint 2", NUR_THREAD_BOTH_DEFAULT, 0},
        {"STORE_ATTR f, i, 0, f", "STORE_ATTR float int 0 float"},
        {"STORE_ATTR s, i, 0, s", "STORE_ATTR uint int 0 uint"},
        {"STORE_ATTR c, i, 0, uchar c", "STORE_ATTR uint int 0 uint"},
        {"ATTR_ST c, i, 0, c", "ATTR_ST uint int 0 uint"},
        {"ATTR_LD h, i, 0, 0", "ATTR_LD float int 0 0", NUR_THREAD_T0},
    };
    for (const auto& [code, after, threadMode, dual16Mode] : cases) {
        Subject subject(withMain(R"(ES30:fragment
            level 8
            half global hp h;
            float global hp f;
            int global mp i;
            int global mp j;
            uint global mp u;
            short global mp s;
            char global mp c;)",
                                 code));
        subject.shader->dual16Mode = dual16Mode;
        subject.insts()[0]->threadMode = threadMode;
        ASSERT_EQ(subject.run(TZC_PASS(TZC_CGCLEANUP)), "");
        const NUR_Inst* inst = subject.insts()[0];
        // Writes the instruction as its opcode, the type of its result and then its sources, each
        // a type name or, for an immediate, its bits as a number. So one comparison covers all
        // that the pass may change.
        std::string text = NUR_OpcodeNames[inst->opcode];
        text += std::string(" ") + typeInfo(inst->dest).name;
        for (const NUR_Operand* source : sourcesOf(inst)) {
            const bool isNumber = source->kind == NUR_OPND_IMMEDIATE;
            text += " " + (isNumber ? std::to_string(source->immediate) : typeInfo(source).name);
        }
        EXPECT_EQ(text, after) << code;
    }
}

// The kinds of access must be traced back from each read to its resource: directly, through an
// index in a register, through memory, or through an address that goes round a loop.
TEST(LastCleanup, ResourcesLearnWhatIsDoneWithThem) {
    Subject subject(withMain(R"(VK:fragment
        level 8
        sampler2D[2] uniform direct;
        sampler2D[2] uniform first;
        sampler2D[2] uniform second;
        sampler2D[2] uniform third;
        image_2d uniform picture;
        image_3d uniform written;
        uint uniform memory;
        int in n;
        uint global p;
        uint global q;
        vec4 out r;)",
                             R"(
        LABEL top:
        LABEL second:
        TEXLD r, direct[1], 0.5
        GET_SAMPLER_IDX int temp(20), first, n
        GET_SAMPLER_IDX int temp(21), second, 0
        TEXLD r, int temp(20), 0.5
        TEXLD r, int temp(21), 0.5
        STORE_S int temp(23), memory, 0u, int temp(20)
        LOAD_S int temp(24), memory, 0u
        TEXLD r, int temp(24), 0.5
        LDARR int temp(25), third, n
        TEXLD r, int temp(25), 0.5
        IMG_ADDR_3D q, written, n
        STORE r, q, 0u, r
        IMG_ADDR p, picture, n
        NOP
        LABEL unused:
        LABEL again:
        ADD uint temp(22), p, 4u
        MOV p, uint temp(22)
        LOAD r, p, 0u
        JMPC.lt again, r.x, 0.0
        JMPC.lt top, r.x, 0.5
        JMPC.lt second, r.x, 0.7
        JMPC.gt over, r.x, 1.0
        KILL
        LABEL over:
        JMPC.lt last, r.x, 0.2
        LABEL last:)"),
                    chipWith({TZC_HW_END_OF_BLOCK_BIT, {TZC_HW_IMAGE_INSTS, false}}));
    uint32_t type = 0;
    // Numbers the reads from 1 to 5 in the order of the code, so that each has its own bit, and a
    // mask tells which reads were traced to an element.
    for (NUR_Inst* read : subject.insts(NUR_OP_TEXLD)) read->resOpType = ++type;
    ASSERT_EQ(subject.run(TZC_PASS(TZC_CGCLEANUP)), "");
    const auto masksOf = [&](const char* name) {
        const NUR_Uniform* uniform = subject.symbol(name)->uniform;
        return std::vector(uniform->resOpMasks, uniform->resOpMasks + uniform->resOpMaskCount);
    };
    EXPECT_THAT(masksOf("direct"), testing::ElementsAre(0, 1 << 1));
    // The index n is unknown, so both elements count. Bit 2 is the read through temp(20), and bit
    // 4 the one through temp(24), which was loaded from the memory that temp(20) went to.
    EXPECT_THAT(masksOf("first"), testing::ElementsAre(1 << 2 | 1 << 4, 1 << 2 | 1 << 4));
    // What comes from memory may be either.
    EXPECT_THAT(masksOf("second"), testing::ElementsAre(1 << 3 | 1 << 4, 0));
    EXPECT_THAT(masksOf("third"), testing::ElementsAre(1 << 5, 1 << 5));
    for (const char* image : {"picture", "written"})
        EXPECT_THAT(masksOf(image), testing::ElementsAre(1 << NUR_RESOP_LOAD_STORE));
    // Works both ways: an IMG_ADDR must have the mark, and no other instruction may, not even a
    // jump.
    for (const NUR_Inst* inst : subject.insts()) {
        EXPECT_EQ(inst->isEndOfBlock, inst->opcode == NUR_OP_IMG_ADDR);
    }
}

// The TEXLD is there once, but each call can say what kind of read it stands for. The mask must
// therefore join the kinds of the calls; the third call is given none and must add nothing.
TEST(LastCleanup, AFunctionReadsATextureInTheWaysOfAllItsCalls) {
    Subject subject(withMain(R"(VK:fragment
        level 8
        sampler2D uniform tex;
        vec4 out r;
        function @read(void)() {
            TEXLD r, tex, 0.5
            RET
        })",
                             "CALL @read\nCALL @read\nCALL @read"));
    const std::vector<NUR_Inst*> calls = subject.insts(NUR_OP_CALL);
    calls[0]->resOpType = NUR_RESOP_SAMPLE_LOD;
    calls[1]->resOpType = NUR_RESOP_FETCH;
    ASSERT_EQ(subject.run(TZC_PASS(TZC_CGCLEANUP)), "");
    const NUR_Uniform* tex = subject.symbol("tex")->uniform;
    ASSERT_TRUE(tex->resOpMasks);
    EXPECT_EQ(tex->resOpMasks[0], 1u << NUR_RESOP_SAMPLE_LOD | 1u << NUR_RESOP_FETCH);
}

TEST(LastCleanup, AccessesAreMarkedAsUnalignedOnRequest) {
    for (const uint32_t features : {0u, uint32_t{ztFEATURE_MEMORY_IMAGE_PASS}}) {
        // The option is set anew for each round and has to be there while the pass runs. The chip
        // has the feature both times, so the request alone makes the difference.
        const OptionWord option(ztOPTION_FEATURES, features);
        Subject subject(
            withMain(R"(VK:fragment
            level 8
            image_2d uniform picture;
            ivec2 in n;
            uint global p;
            vec4 out r;)",
                     "LOAD r, p, 0u\nSTORE r, p, 4u, r\nIMG_LOAD r, picture, n\nMOV p, 0u"),
            chipWith({TZC_HW_UNALIGNED_FLAG}));
        ASSERT_EQ(subject.run(TZC_PASS(TZC_CGCLEANUP)), "");
        // Without the request nothing is marked. With it, LOAD, STORE and IMG_LOAD are, but not
        // the MOV, which accesses no memory.
        for (const NUR_Inst* inst : subject.insts())
            EXPECT_EQ(inst->isUnaligned, features && inst->opcode != NUR_OP_MOV);
    }
}

}  // namespace
