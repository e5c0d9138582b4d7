// The passes that open a level: first of all, low, and machine.
#include "bed/nur/random/shader.h"
#include "bed/program/stage.h"
#include "bed/refusal.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "hwpass/fixture.h"

using namespace tzc;

namespace {

TEST(MoveChains, FoldOnlyWhatNobodyElseNeedsAndNopsGo) {
    const std::string head = R"(CL:compute
        level 2
        ivec4 uniform a;
        ivec4 global r ==> temp(1);
        ivec4 local v ==> temp(2);
        ivec4 local w ==> temp(3);)";
    // The first row shows a whole chain folding: r goes to temp(9) and on to v, and one VX_IADD
    // that writes v remains. Each later VX_IADD row has one thing that forbids the fold: a second
    // reader of r, a partial write, a swizzle, a negation, or a label at which a jump could arrive
    // without the VX_IADD having run. The ADD rows keep their MOV in any case.
    const struct {
        const char* code;
        const char* opcodes;
    } cases[] = {
        {"VX_IADD r, a, a, a\nMOV ivec4 temp(9), r\nMOV v, ivec4 temp(9)", "VX_IADD"},
        {"ADD r, a, a\nMOV v, r", "ADD MOV"},
        {"VX_IADD r, a, a, a\nMOV v, r\nMOV w, r", "VX_IADD MOV MOV"},
        {"NOP\nADD r, a, a\nNOP\nMOV v, r", "ADD MOV"},
        {"VX_IADD r, a, a, a\nMOV v.xy, r", "VX_IADD MOV"},
        {"VX_IADD r, a, a, a\nMOV v, r.yxzw", "VX_IADD MOV"},
        {"VX_IADD r, a, a, a\nMOV v, r.neg", "VX_IADD MOV"},
        {"VX_IADD r, a, a, a\nLABEL between:\nMOV v, r", "VX_IADD LABEL MOV"},
    };
    for (const auto& [code, opcodes] : cases) {
        Subject subject(withMain(head, code));
        ASSERT_EQ(subject.run(TZC_PASS(TZC_MOVFOLD)), "");
        // The NOPs go in a pass of their own, run after the fold, so the opcode list below shows
        // the result of both.
        ASSERT_EQ(subject.run(TZC_PASS(TZC_REMOVENOP)), "");
        EXPECT_EQ(subject.opcodes(), opcodes) << code;
        if (subject.insts().size() == 1) {
            // Register 2 is that of v, the end of the chain. A fold that kept the destination of
            // the VX_IADD would leave 1 here and v without a value.
            EXPECT_EQ(subject.insts()[0]->dest->symbol->regNumber, 2u);
        }
    }
}

TEST(InstUsage, SaysWhatTheLevelHolds) {
    Subject subject(withMain(R"(ES30:fragment
        level 5
        sampler2D uniform tex;
        uint uniform address;
        vec4 out color;)",
                             "TEXLD color, tex, 0.5\nSTORE color, address, 0u, color\nKILL"));
    ASSERT_EQ(subject.run(TZC_PASS(TZC_INSTUSAGE)), "");
    const auto& words = subject.shader->instUsage;
    // The shader stands at level 5, and the entries with 5 as their second index are filled. The
    // entry with 8 stays 0, so nothing is recorded for a level at which the pass did not run.
    EXPECT_THAT((std::vector{words[0][5], words[1][5], words[2][5], words[1][8]}),
                testing::ElementsAre(0x2, 0x4, 1, 0));
}

TEST(MustInline, TextureUsersAndTheirCallers) {
    // @samples and @between call each other, so the mark has to travel from the texture read to
    // its caller through a cycle, and the search must still end. The main function calls @between
    // as well but stays unmarked.
    Subject subject(R"(ES30:fragment
        level 4
        sampler2D uniform tex;
        vec4 out color;
        function @samples(void)() {
            TEXLD color, tex, 0.5
            CALL @between
        }
        function @between(void)() { CALL @samples
        }
        function @plain(void)() { RET
        }
        function @main(void)() {
            CALL @between
            CALL @plain
        })");
    ASSERT_EQ(subject.run(TZC_PASS(TZC_MARKTEXFUNC)), "");
    for (const auto& [name, isMarked] : {std::pair{"samples", true}, std::pair{"between", true},
                                         std::pair{"plain", false}, std::pair{"main", false}}) {
        EXPECT_EQ(bool(findFunction(subject.shader.get(), name)->flags & NUR_FUNCFLAG_INLINE),
                  isMarked)
            << name;
    }
}

// ---- the low level

TEST(LowPreprocess, KeepsWhatRandomShadersDoAndLeavesOneExit) {
    for (uint32_t seed : seeds(25)) {
        Subject subject(randomShaderText(seed, {.level = 5}));
        ASSERT_EQ(subject.runAndCompare(TZC_PASS(TZC_LLPREPROC)), "") << seed;
        // A RET may remain only as the last instruction of a function other than main. Inside main
        // none may remain, because its single exit is the end of the code.
        for (const NUR_Inst* ret : subject.insts(NUR_OP_RET)) {
            EXPECT_TRUE(!ret->next && functionOf(ret) != subject.shader->mainFunction) << seed;
        }
    }
}

TEST(LowPreprocess, EarlyReturnsJumpToOneLabel) {
    Subject subject(withMain("VK:fragment\nlevel 5\nvec4 in a;\nvec4 out r;", R"(
        MOV r, a
        JMPC.lt second, a.x, 0.0
        RET
        LABEL second:
        MOV r, 2.0
        JMPC.lt third, a.y, 0.0
        RET
        LABEL third:
        MOV r, vec2(3.0, 4.0).yyyy
        RET)"));
    ASSERT_EQ(subject.runAndCompare(TZC_PASS(TZC_LLPREPROC)), "");
    // Each of the two early RETs becomes a JMP, and the one LABEL added at the end is their
    // target. The last RET leaves nothing behind, since the code before it runs into that label
    // anyway.
    EXPECT_EQ(subject.opcodes(), "MOV JMPC JMP LABEL MOV JMPC JMP LABEL MOV LABEL");
}

TEST(LowPreprocess, MovesAConstantOffsetIntoTheArrayWhenNobodyElseSeesIt) {
    // The mask keeps i at 0 or 1, so i + 3 picks element 3 or 4 and stays inside the six elements.
    std::string fill = "AND_BITWISE i, n, 1\n";
    for (int k = 0; k < 6; ++k) {
        const std::string element = "int temp(" + std::to_string(10 + k) + ")";
        // The elements hold n, n + 1, n + 4, n + 9, n + 16 and n + 25. All of them differ, so a
        // read of the wrong element changes the output and runAndCompare notices it.
        fill += "ADD " + element + ", n, " + std::to_string(k * k) + "\n";
    }
    const std::string read =
        "MOVA int temp(21), int temp(20)\nLDARR r, int temp(10), int temp(21)\n";
    // In the first row the 3 moves from the index to the array: the base goes from register 10 to
    // 13 and the index becomes plain i. The other rows must keep base 10, because the sum has
    // another reader, the offset is negative or no constant, the index is negated, or the sum is
    // an output. In the last row the sum lies in temp(30), which the array b also covers, and the
    // load from temp(31) with index -1 reads it there.
    const struct {
        std::string code;
        uint32_t base;
    } cases[] = {
        {"ADD int temp(20), i, 3\n" + read, 13},
        {"ADD int temp(20), i, 3\n" + read + "ADD r, r, int temp(20)", 10},
        {"ADD int temp(20), i, 3\n" + read + "LDARR r, int temp(10), int temp(21)", 10},
        {"ADD i, i, 1\nADD int temp(20), i, -1\n" + read, 10},
        {"ADD i, i, 4\nADD int temp(20), i, 3.neg\n" + read, 10},
        {"ADD int temp(20), i, i\n" + read, 10},
        {"ADD int temp(20), i, 3\n" + read + "ADD r, r, a[temp(20).x]", 10},
        {"ADD i, i, -4\nADD int temp(20), i, 3\nMOVA int temp(21), int temp(20).neg\n"
         "LDARR r, int temp(10), int temp(21)",
         10},
        {"ADD s, i, 3\nMOVA int temp(21), s\nLDARR r, int temp(10), int temp(21)", 10},
        {"ADD int temp(30), i, 3\nMOVA int temp(21), int temp(30)\n"
         "LDARR r, int temp(10), int temp(21)\nLDARR s, int temp(31), -1",
         10},
    };
    for (const auto& [code, base] : cases) {
        Subject subject(withMain(R"(VK:fragment
            level 5
            int in n;
            int out r;
            int out s;
            int global i;
            int[6] global a ==> temp(10);
            int[2] global b ==> temp(30);)",
                                 fill + code));
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_LLPREPROC)), "");
        // The first LDARR is the one under test in each row, also where the code holds a second
        // one. The register of its array operand tells whether the offset was moved.
        EXPECT_EQ(subject.insts(NUR_OP_LDARR)[0]->src[0]->symbol->regNumber, base) << code;
    }
}

TEST(LowPreprocess, OnlyWhoGetsAnImageInARegisterIsInlined) {
    // @named reads a declared uniform and is left alone on both chips. @given takes the image from
    // an integer input, which a chip without TZC_HW_IMAGE_ANY_SOURCE handles only when the
    // function is inlined.
    for (const bool takesAny : {false, true}) {
        Subject subject(R"(VK:fragment
            level 5
            image_2d uniform picture;
            ivec2 in n;
            uint in address;
            vec4 out r;
            function @named(void)() { IMG_LOAD r, picture, n
            }
            function @given(void)() { IMG_LOAD r, address, n
            }
            function @main(void)() {
                CALL @named
                CALL @given
            })",
                        chipWith({{TZC_HW_IMAGE_ANY_SOURCE, takesAny}}));
        ASSERT_EQ(subject.run(TZC_PASS(TZC_LLPREPROC)), "");
        const auto isInlined = [&](const char* name) {
            return bool(findFunction(subject.shader.get(), name)->flags & NUR_FUNCFLAG_INLINE);
        };
        EXPECT_FALSE(isInlined("named"));
        EXPECT_EQ(isInlined("given"), !takesAny);
    }
}

// The driver has not asked for the inliner.
TEST(LowPreprocess, AFunctionReadsWhateverItIsGiven) {
    // The argument is in turn an element chosen at run time, an element with a fixed number, a
    // plain sampler, an image and a whole array. @readTwice hands its own parameter on to @read,
    // which main also calls with another sampler, so one body has to serve several. In the second
    // call of @readAny, t is both input and output, and the body reads at again after it has
    // written sum, so the two must not share storage.
    for (const std::string calls : {
             "PARM @readTwice, [textures[i.x], a, t]\nCALL @readTwice",
             "PARM @readTwice, [textures[1], a, t]\nCALL @readTwice",
             "PARM @readTwice, [other, a, t]\nCALL @readTwice",
             "PARM @load, [pictures[i.x], t]\nCALL @load",
             "PARM @readAny, [textures, a, t]\nCALL @readAny\nPARM @readAny, [more, t, t]\nCALL "
             "@readAny",
             "PARM @loadAny, [pictures, t]\nCALL @loadAny",
         }) {
        // Both settings matter because the image rows take different ways through the compiler,
        // while the outputs have to be the same.
        for (const bool takesAny : {false, true}) {
            const std::string text = R"(VK:fragment
            sampler2D[2] uniform layout(set=0 binding=0) textures;
            sampler2D uniform layout(set=0 binding=1) other;
            image_2d[2] uniform layout(set=0 binding=2) pictures;
            sampler2D[2] uniform layout(set=0 binding=3) more;
            vec4 in layout(location=0) a;
            uint in flat layout(location=1) n;
            vec4 out layout(location=0) r;
            uint global i;
            vec4 global t;
            function @read(void)(sampler2D inparm s, vec4 inparm at, vec4 outparm texel) {
                TEXLD   texel, s, at.xy
                RET
            }
            function @readTwice(void)(sampler2D inparm s, vec4 inparm at, vec4 outparm sum) {
                vec4 local first;
                PARM    @read, [s, at, first]
                CALL    @read
                PARM    @read, [s, first, sum]
                CALL    @read
                ADD     sum, sum, first
                RET
            }
            function @readAny(void)(sampler2D[2] inparm all, vec4 inparm at, vec4 outparm sum) {
                vec4 local second;
                TEXLD   sum, all[i.x], at.xy
                TEXLD   second, all[1], at.xy
                ADD     sum, sum, second
                RET
            }
            function @loadAny(void)(image_2d[2] inparm all, vec4 outparm texel) {
                IMG_LOAD texel, all[i.x], ivec2(1, 0)
                RET
            }
            function @load(void)(image_2d inparm picture, vec4 outparm texel) {
                IMG_LOAD texel, picture, ivec2(1, 0)
                RET
            }
            function @main(void)() {
                AND_BITWISE i, n, 1u
                )" + calls + R"(
                PARM    @read, [other, a, r]
                CALL    @read
                ADD     r, r, t
                RET
            })";
            EXPECT_EQ(
                compilesRight(text, {.chip = chipWith({{TZC_HW_IMAGE_ANY_SOURCE, takesAny}})}), "")
                << calls;
        }
    }
}

TEST(LowPreprocess, IntegersBecomeFloatsOnAChipWithoutThem) {
    // Turning a float into a whole number must round toward zero. The first chip does it with F2I
    // and I2F; the second list has to build it from SIGN, ABS, FLOOR and MUL. For -2.5 these give
    // -1, 2.5, 2 and -2, where a FLOOR alone would give -3. The integer ADD is then a float one,
    // and the last CONVERT is a mere MOV.
    const struct {
        TZC_HW_CONFIG chip;
        const char* opcodes;
    } cases[] = {
        {chipWith({TZC_HW_INTEGER, {TZC_HW_TORVE0, false}}), "F2I I2F ADD MOV"},
        {chipWith({{TZC_HW_TORVE0, false}}), "SIGN ABS FLOOR MUL ADD MOV"},
    };
    for (const auto& [chip, opcodes] : cases) {
        Subject subject(withMain(R"(ES20:vertex
            level 5
            vec2 in a;
            vec2 out r;
            ivec2 global i;
            ivec2 uniform k = ivec2(3, -4);)",
                                 "CONVERT i, a\nADD i, i, k\nCONVERT r, i"),
                        chip);
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_LLPREPROC)), "");
        EXPECT_EQ(subject.opcodes(), opcodes);
        // The uniform changes its type along with the code. If only the instructions changed, the
        // bits of the integers 3 and -4 would be read as floats.
        EXPECT_EQ(subject.symbol("k")->typeId, NUR_TYPE_FLOAT_X2);
    }
}

TEST(LowPreprocess, ConstantsBecomeFloatsWithTheIntegersThatTheyAre) {
    // Constants stand here as operands, as elements of an array and as the start value of a
    // uniform, and each kind has to be converted by value. The expected results are r.x = 2 * i.x
    // - 7 and r.y = -3 * i.y - 7, with s.x = 5 and s.y = 3 * 2 = 6.
    Subject subject(withMain(R"(ES20:vertex
        level 5
        vec2 in a;
        vec2 out r;
        vec2 out s;
        ivec2 global i;
        int global j;
        uint global n;
        int[3] uniform steps = {int(2), int(5), int(-7)};
        uint uniform weight = uint(3u);)",
                             "CONVERT i, a\nMUL i, i, ivec2(2, -3)\nADD i, i, steps[2].xx\nCONVERT "
                             "r, i\nMOV j, steps[1]\nMUL n, weight, 2u\nCONVERT s.x, j\nCONVERT "
                             "s.y, n"),
                    chipWith({TZC_HW_INTEGER, {TZC_HW_TORVE0, false}}));
    EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_LLPREPROC)), "");
    // The type of steps is an array, so the element type inside it is what has to be float.
    EXPECT_EQ(innermostType(subject.shader.get(), subject.symbol("steps")->typeId).typeId,
              NUR_TYPE_FLOAT);
    EXPECT_EQ(subject.symbol("weight")->typeId, NUR_TYPE_FLOAT);
}

// The bits of 4.0 and 3.0 have one in common. What is left of such code has no machine form.
TEST(LowPreprocess, ConstantsKeepTheirBitsOnAChipWithoutIntegers) {
    for (const char* operation :
         {"AND_BITWISE i, i, 3", "OR_BITWISE i, i, 3", "XOR_BITWISE i, i, 6", "NOT_BITWISE i, i",
          "LSHIFT i, i, 2", "RSHIFT i, i, 1"}) {
        // The value before the operation is 3 + 1 = 4, known while compiling, so the operation can
        // be worked out on integers. For the AND this gives 4 & 3 = 0, whereas the same AND on the
        // bits of 4.0 and 3.0 would leave 2.0. The shift left gives 16, the shift right 2, and the
        // NOT -5.
        const std::string text =
            withMain("ES20:fragment\nlevel 5\nfloat out r;\nint global i;",
                     std::string("MOV i, 3\nADD i, i, 1\n") + operation + "\nCONVERT r, i");
        EXPECT_EQ(compilesRight(text, {.chip = chipWith({{TZC_HW_TORVE0, false}})}), "")
            << operation;
    }
}

TEST(LowPreprocess, ChoicesByWholeNumbersAreThoseOfTheirFloats) {
    for (const char* choice : {"CMOV.eq j, i, 3, 5", "CSELECT.eq j, i, 5, 7",
                               "CSELECT.nz j, i, 5, 7", "CMOV.ge j, i, 3, 5"}) {
        // The 1 moved into j is what remains when the condition of a CMOV fails. For CMOV.eq, an i
        // of 3 gives 5 and another i gives 1. A CSELECT has a value for both outcomes and needs no
        // such start.
        Subject subject(
            withMain("ES20:vertex\nlevel 5\nfloat in a;\nfloat out r;\n"
                     "int global i;\nint global j;",
                     std::string("CONVERT i, a\nMOV j, 1\n") + choice + "\nCONVERT r, j"),
            chipWith({TZC_HW_INTEGER, {TZC_HW_TORVE0, false}}));
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_LLPREPROC)), "") << choice;
    }
}

// The optimiser has made shifts and masks of some divisions before.
TEST(LowPreprocess, WholeNumbersAreDividedOnAChipWithoutIntegers) {
    // Shifts and masks stand beside divisions because they differ for negative numbers. -5 shifted
    // right by 2 is -2, but -5 divided by 4 is -1; -5 & 7 is 3, but the remainder of -5 by 8 is
    // -5. Code that treats one as the other is right only for numbers from zero up.
    for (const char* code :
         {"DIV i, i, 2", "DIV i, i, 3", "DIV i, i, i.yx", "MOD i, i, 5", "MOD i, i, ivec2(3, 4)",
          "DIV n, n, 3u", "DIV n, n, 4u", "MOD n, n, 8u", "MOD n, n, 7u", "LSHIFT i, i, 3",
          "RSHIFT i, i, 2", "RSHIFT i, i, ivec2(1, 1)", "AND_BITWISE i, i, 7",
          "AND_BITWISE i, 7, i"}) {
        // The sum a * 90 + 7.5 spreads the input over many whole numbers. ABS comes before the
        // conversion to n, since a negative float has no unsigned value. Signed results leave in
        // r.xy and unsigned ones in r.zw, where .xxxy puts t.x in z and t.y in w.
        const std::string text = withMain(
            "VK:fragment\nvec2 in layout(location=0) a; vec4 out layout(location=0) r;"
            "ivec2 global i; uvec2 global n; vec2 global t;",
            std::string("MAD t, a, 90.0, 7.5\nCONVERT i, t\nABS t, t\nCONVERT n, t\n") + code +
                "\nCONVERT r.xy, i\nCONVERT t, n\nMOV r.zw, t.xxxy");
        // Each operation is compiled for two chips without TZC_HW_TORVE0, one with
        // TZC_HW_DIV_TRIG_PI and one with TZC_HW_INTEGER, so both ways of dividing have to agree
        // with the evaluated source.
        for (const uint32_t feature : {TZC_HW_DIV_TRIG_PI, TZC_HW_INTEGER}) {
            const CompileSetup setup = {.chip = chipWith({feature, {TZC_HW_TORVE0, false}}),
                                        .runs = 8};
            EXPECT_EQ(compilesRight(text, setup), "") << code;
        }
    }
}

TEST(LowPreprocess, WhatTakesIntegersIsRefusedOnAChipWithoutThem) {
    const FeatureSettings chips[] = {{{TZC_HW_TORVE0, false}},
                                     {{TZC_HW_TORVE0, false}, TZC_HW_B0_REGISTER},
                                     {{TZC_HW_TORVE0, false}, {TZC_HW_EXTENDED_INSTS, false}}};
    // The third string is a pattern for the expected report, and an empty one means that the
    // shader must compile. The same LDARR appears twice: it is refused with TZC_HW_B0_REGISTER and
    // accepted without it. On the chip that also lacks TZC_HW_EXTENDED_INSTS, the report names
    // both the shift and the BITEXTRACT it came from.
    for (const auto& [code, chip, reason] :
         {std::tuple{"LSHIFT i.x, i, i.yyyy\nCONVERT r, i.x", chips[0],
                     "for LSHIFT .* lacks TZC_HW_TORVE0"},
          {"BITEXTRACT i.x, i, i.yyyy, 3\nCONVERT r, i.x", chips[2],
           "for .SHIFT .* such as BITEXTRACT: .* lacks TZC_HW_TORVE0"},
          {"LDARR r, table, i.x", chips[1], "a float for the index: .* lacks TZC_HW_TORVE0"},
          {"LDARR r, table, i.x", chips[0], ""}}) {
        const ShaderPtr shader = readShader(withMain(
            "ES32:fragment\nlevel 2\nvec2 in layout(location=0) a; float out layout(location=0) r;"
            "float[3] uniform table; ivec2 global i;",
            "CONVERT i, a\n" + std::string(code)));
        // The capture has to start before the compilation, since the report is printed during it,
        // and has to be taken before the checks, which may print themselves.
        hepTestCaptureConsole();
        const ztSTATUS status = CompiledStage(shader.get(), {.chip = chipWith(chip)}).status;
        const std::string said = hepTestTakeConsole();
        EXPECT_EQ(status, *reason ? ztSTATUS_INVALID_DATA : ztSTATUS_OK) << code;
        // Where no refusal is expected, the console must have stayed empty as well, so a warning
        // beside a good status also fails the test.
        EXPECT_EQ(*reason ? faultOfReport(said, status, reason) : said, "") << code;
    }
}

// What a driver makes of `a < 0.5 ? 1.0 : 2.0`, with each kind of mask.
TEST(LowPreprocess, TheMaskOfAComparisonIsSeenOnAChipWithoutIntegers) {
    // Masks come from COMPARE and SET, are kept in a bool, an int or a float register, and are
    // combined with AND, OR and NOT before they are used. In the AND row only an input between
    // 0.25 and 0.5 gives 1.0: 0.4 sets both masks, 0.1 only the first. One row has no comparison
    // at all and chooses by the sign of a converted number.
    for (const char* code : {
             "COMPARE.lt b, a, 0.5\nCSELECT.selmsb b, b, true, false\nCSELECT.nz r, b, 1.0, 2.0",
             "COMPARE.lt b, a, 0.5\nMOV r, a\nCSELECT.selmsb r, b, 1.0, 2.0",
             "COMPARE.lt i, a, 0.5\nCSELECT.selmsb r, i, 1.0, 2.0",
             "COMPARE.lt i, a, 0.5\nCONVERT r, i",
             "COMPARE.lt i, a, 0.5\nCOMPARE.selmsb b, i\nCSELECT.selmsb r, b, 1.0, 2.0",
             "CONVERT i, a\nCSELECT.selmsb r, i, 1.0, 2.0",
             "COMPARE.lt i, a, 0.5\nCOMPARE.gt j, a, 0.25\nAND_BITWISE i, i, j\n"
             "CSELECT.selmsb r, i, 1.0, 2.0",
             "COMPARE.lt i, a, 0.5\nNOT_BITWISE j, i\nMOV i, j\nCSELECT.selmsb r, i, 1.0, 2.0",
             "SET.lt i, a, 0.5\nSET.gt j, a, 0.75\nOR_BITWISE i, i, j\nCSELECT.nz r, i, 1.0, 2.0",
         }) {
        const std::string text = withMain(
            "ES20:vertex\nlevel 5\nfloat in a;\nfloat out r;\nint global i;\nint global j;\nbool "
            "global b;",
            code);
        Subject subject(text, chipWith({TZC_HW_INTEGER, {TZC_HW_TORVE0, false}}));
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_LLPREPROC)), "") << code;
    }
}

TEST(LowPreprocess, TheOppositeOfABoolIsANumberOnAChipWithoutIntegers) {
    for (const char* code :
         {"LOGICAL_NOT b, b", "ANY b.x, b\nLOGICAL_NOT b, b.xx", "ALL b.x, b\nLOGICAL_NOT b, b.xx",
          "LOGICAL_NOT b, false", "LOGICAL_NOT b, b\nLOGICAL_NOT b.x, b"}) {
        // The result is used twice, as a number in r and as the condition of a jump, so both uses
        // must agree on what true is. With a = (0.7, 0.2), b is (1, 0) and its opposite (0, 1);
        // the jump is taken and r stays (0, 1). With ANY in front, b.x is true, both opposites are
        // 0, the jump is not taken and r becomes (2, 0).
        const std::string text = withMain(
            "VK:fragment\nvec2 in layout(location=0) a; vec2 out layout(location=0) r;"
            "bvec2 global b;",
            std::string("SET.gt b, a, 0.5\n") + code +
                "\nCONVERT r, b\nJMPC.nz end, b.y\nADD r.x, r.x, 2.0\nLABEL end");
        EXPECT_EQ(compilesRight(text, {.chip = chipWith({{TZC_HW_TORVE0, false}}), .runs = 8}), "")
            << code;
    }
}

TEST(LowPreprocess, AResultOfAnyPrecisionTakesThatOfItsSources) {
    Subject subject(
        withMain("ES30:fragment\nlevel 5\nvec4 in hp a;\nvec4 in mp b;\nvec4 out r;",
                 "ADD vec4 temp(9), b, b\nMUL vec4 temp(9), vec4 temp(9), a\nMOV r, vec4 temp(9)"));
    const auto insts = subject.insts();
    // The precision is erased from the symbol and from all its uses, so the pass can find one only
    // by looking at the sources of the instruction that writes the register.
    insts[0]->dest->symbol->precision = NUR_PRECISION_ANY;
    for (NUR_Operand* use : {insts[0]->dest, insts[1]->dest, insts[1]->src[0], insts[2]->src[0]}) {
        use->precision = NUR_PRECISION_ANY;
    }
    ASSERT_EQ(subject.run(TZC_PASS(TZC_LLPREPROC)), "");
    // One register has two precisions in turn. The ADD reads only mp values, so the MUL sees a
    // medium temp(9). The MUL also reads the hp input a, so what it writes back to temp(9) is
    // high. A single precision for the whole register would fail one of these two checks.
    EXPECT_EQ(insts[1]->src[0]->precision, NUR_PRECISION_MEDIUM);
    EXPECT_EQ(insts[2]->src[0]->precision, NUR_PRECISION_HIGH);
}

TEST(LowPreprocess, EveryModifierOfATextureReadGetsAPrecision) {
    Subject subject(
        withMain("ES30:fragment\nlevel 5\nsampler2D uniform tex;\nvec2 in hp a;\n"
                 "vec2 in hp b;\nvec4 out r;",
                 "TEXLD r, tex, a, [dpdx, a] [dpdy, b]"));
    NUR_Operand* const* modifiers = subject.insts()[0]->src[2]->texld;
    for (const uint32_t slot : {NUR_TEXLD_DX, NUR_TEXLD_DY}) {
        // Only the declared precision survives here, so it is the source from which the pass must
        // fill in the rest. Both slots are emptied, so a pass that handles just the first modifier
        // is caught by the second.
        modifiers[slot]->precision = modifiers[slot]->symbol->precision = NUR_PRECISION_ANY;
        modifiers[slot]->symbol->declaredPrecision = NUR_PRECISION_HIGH;
    }
    ASSERT_EQ(subject.run(TZC_PASS(TZC_LLPREPROC)), "");
    EXPECT_EQ(modifiers[NUR_TEXLD_DX]->precision, NUR_PRECISION_HIGH);
    EXPECT_EQ(modifiers[NUR_TEXLD_DY]->precision, NUR_PRECISION_HIGH);
}

// The number of a sampler has its own precision, and one of an array that of the array.
TEST(LowPreprocess, AChosenSamplerHasThePrecisionOfItsArray) {
    // Both arrays are declared lp, yet the one named "#BaseSamplerSym" has to give high precision,
    // so the name decides before the declaration does. The index n is hp and the result r is mp,
    // and neither may influence the sampler.
    for (const auto& [name, precision] :
         {std::pair("textures", NUR_PRECISION_LOW), {"#BaseSamplerSym", NUR_PRECISION_HIGH}}) {
        const std::string quoted = '"' + std::string(name) + '"';
        Subject subject(
            withMain("ES30:fragment\nlevel 5\nint in flat hp n;\nvec4 out mp r;\n"
                     "sampler2D[4] uniform lp " +
                         quoted + ";\nsampler2D global chosen;",
                     "LDARR chosen, " + quoted + ", n\nTEXLD r, chosen, 0.5"));
        const auto insts = subject.insts();
        for (NUR_Operand* use : {insts[0]->dest, insts[1]->src[0]}) {
            use->precision = use->symbol->precision = NUR_PRECISION_ANY;
        }
        ASSERT_EQ(subject.run(TZC_PASS(TZC_LLPREPROC)), "");
        EXPECT_EQ(insts[0]->dest->precision, precision) << name;
        EXPECT_EQ(insts[1]->src[0]->precision, precision) << name;
    }
}

TEST(LowPreprocess, ThePatchSizeIsAConstant) {
    Subject subject(withMain("ES32:TE\nlevel 5\nint in gl_PatchVerticesIn;\nint out r;",
                             "MOV r, gl_PatchVerticesIn"));
    // The count is set on the shader before the pass runs, because the pass turns it into the
    // value of the constant. The evaluation below gets no inputs, so the 7 can come from nowhere
    // else.
    subject.shader->layout.tess.inputVertexCount = 7;
    ASSERT_EQ(subject.run(TZC_PASS(TZC_LLPREPROC)), "");
    EXPECT_EQ(subject.insts()[0]->src[0]->symbol, subject.symbol("#TesPatchVerticesIn"));
    EXPECT_EQ(evaluate(subject.shader.get()).outputs.at("r")[0].bits, 7u);
}

// ---- the machine level

const std::string kKernel = R"(CL:compute
    level 7
    uvec3 in gl_WorkGroupID ==> temp(0);
    uint in index ==> temp(1);
    uint global "#sh_localMemoryAddress" ==> temp(2);
    uint out r;
    uint uniform "#private_address";
    uint uniform "#sh_local_address";)";

void giveLocalMemory(NUR_Shader* shader) {
    // The shader keeps a pointer to this record, so it has to outlive the call, hence static.
    // Every shader given local memory here shares it. The 64 bytes match the factor 64 by which
    // the tests multiply a group number.
    static NUR_KernelInfo info = {.localMemorySize = 64};
    shader->kernelFunction = shader->mainFunction;
    shader->kernelFunction->kernelInfo = &info;
}

TEST(MachinePreprocess, MemoryOfAKernelIsAddressedByWhatRunsAtATime) {
    Subject subject(withMain(kKernel, R"(
        IMADLO0 r, index, 16u, "#private_address"
        MUL uint temp(9), index, 64u
        MOV uint temp(10), 5u
        ADD "#sh_localMemoryAddress", uint temp(9), "#sh_local_address"
        ADD r, r, "#sh_localMemoryAddress")"));
    subject.shader->privateMemorySize = 64;  // of all kernels of the program: this one needs 16
    giveLocalMemory(subject.shader.get());
    ASSERT_EQ(subject.run(TZC_PASS(TZC_MCPREPROC)), "");
    // There are fewer parts of memory than invocations, so a number has to wrap around. Private
    // memory has 10 parts: 23 % 10 = 3, times 16 bytes is 48. Local memory has 7: 23 % 7 = 2,
    // times 64 is 128. The sum is 1000 + 48 + 50000 + 128 = 51176.
    EvalInput input;
    input.values = {{"index", {23}},
                    {"#private_address", {1000}},
                    {"#WorkThreadCount", {10}},
                    {"#sh_local_address", {50000}},
                    {"#workGroupCount", {7}}};
    const EvalResult result = evaluate(subject.shader.get(), input);
    ASSERT_EQ(result.error, "");
    EXPECT_EQ(result.outputs.at("r")[0].bits, 1000 + 3 * 16 + 50000 + 2 * 64u);

    // Here index is added without a factor, so there is no part number to wrap. The pass still
    // succeeds, but it says so on the console and leaves the ADD as it was.
    Subject lost(withMain(kKernel, R"(ADD r, index, "#private_address")"));
    lost.shader->privateMemorySize = 16;
    hepTestCaptureConsole();
    EXPECT_EQ(lost.run(TZC_PASS(TZC_MCPREPROC)), "");
    EXPECT_THAT(hepTestTakeConsole(),
                testing::HasSubstr("adds to the address of its private memory no number"));
    EXPECT_EQ(lost.opcodes(), "ADD");
}

// A front end may write the factors in any order, and add an offset inside of the part.
TEST(MachinePreprocess, TheNumberOfAPartIsFoundInASum) {
    // Whatever the form, 23 has to become 23 % 7 = 2 before it is multiplied by 64; unwrapped, the
    // product would be 1472. Offsets of 8 or place are taken off again at the end and
    // gl_WorkGroupID is zero, so all rows share the result 50000 + 128.
    for (const char* code : {
             R"(MUL uint temp(9), 64u, index
                ADD r, uint temp(9), "#sh_local_address")",
             R"(LSHIFT uint temp(9), index, 6u
                ADD r, uint temp(9), "#sh_local_address")",
             R"(MUL uint temp(8), uint gl_WorkGroupID.x, 4u
                IMADLO0 uint temp(9), index, 64u, uint temp(8)
                ADD r, uint temp(9), "#sh_local_address")",
             R"(MUL uint temp(8), index, 64u
                IMADLO0 uint temp(9), uint gl_WorkGroupID.x, 4u, uint temp(8)
                ADD r, uint temp(9), "#sh_local_address")",
             R"(ADD uint temp(8), "#sh_local_address", 8u
                MUL uint temp(9), index, 64u
                ADD uint temp(9), uint temp(9), uint temp(8)
                SUB r, uint temp(9), 8u)",
             R"(ADD uint temp(8), "#sh_local_address", 8u
                IMADLO0 uint temp(9), index, 64u, uint temp(8)
                SUB r, uint temp(9), 8u)",
             R"(MUL uint temp(9), index, 64u
                ADD r, "#sh_local_address", uint temp(9))",
             R"(ADD uint temp(8), "#sh_local_address", place
                IMADLO0 uint temp(9), index, 64u, uint temp(8)
                SUB r, uint temp(9), place)",
             R"(ADD uint temp(8), place, "#sh_local_address"
                IMADLO0 uint temp(9), index, 64u, uint temp(8)
                SUB r, uint temp(9), place)",
         }) {
        Subject subject(withMain(kKernel + "uint uniform place;", code));
        giveLocalMemory(subject.shader.get());
        ASSERT_EQ(subject.run(TZC_PASS(TZC_MCPREPROC)), "") << code;
        const EvalResult result =
            evaluate(subject.shader.get(), {.values = {{"index", {23}},
                                                       {"place", {12}},
                                                       {"gl_WorkGroupID", {0, 0, 0}},
                                                       {"#sh_local_address", {50000}},
                                                       {"#workGroupCount", {7}}}});
        ASSERT_EQ(result.error, "") << code;
        EXPECT_EQ(result.outputs.at("r")[0].bits, 50000 + 2 * 64u) << code;
    }
}

// Each product may be larger than all parts together, and others may need it as it is.
TEST(MachinePreprocess, APartMayBeASumOfProducts) {
    const std::string x = "uint gl_WorkGroupID.x", y = "uint gl_WorkGroupID.y";
    const std::string base = R"("#private_address")";
    constexpr uint32_t kX = 3, kY = 5, kWidth = 23, kCount = 16, kOffset = 20;
    // Two of the sizes, 48 and 400, are no powers of two, so masking off low bits of the address
    // cannot replace a true remainder.
    for (const uint32_t size : {64u, 48u, 400u}) {
        const std::string bytes = std::to_string(size) + "u";
        // The part number is 5 * 23 + 3 = 118, and 118 % 16 = 6, so with a size of 64 the address
        // is 384 bytes above the base. The input index serves as the width of a row here.
        const uint32_t part = (kY * kWidth + kX) % kCount * size;
        // The first three rows compute the same sum with the size multiplied in at different
        // places. The fourth adds 20 bytes inside the part: 23 % 16 = 7, so 7 * 64 + 20 = 468. The
        // last subtracts the product again and needs it unwrapped: 448 - 1472 wraps as unsigned,
        // but adding 70000 brings it back to 68976.
        const std::tuple<std::string, uint32_t> rows[] = {
            {"MUL uint temp(8), " + y + ", index\n MUL uint temp(8), uint temp(8), " + bytes +
                 "\n IMADLO0 uint temp(8), " + x + ", " + bytes +
                 ", uint temp(8)\n ADD r, uint temp(8), " + base,
             part},
            {"MUL uint temp(7), index, " + bytes + "\n MUL uint temp(8), " + y +
                 ", uint temp(7)\n IMADLO0 uint temp(8), " + x + ", " + bytes +
                 ", uint temp(8)\n ADD r, uint temp(8), " + base,
             part},
            {"IMADLO0 uint temp(7), " + x + ", " + bytes + ", " + base + "\n MUL uint temp(8), " +
                 y + ", index\n IMADLO0 r, uint temp(8), " + bytes + ", uint temp(7)",
             part},
            {"MUL uint temp(8), index, " + bytes + "\n ADD uint temp(8), uint temp(8), 20u\n" +
                 "ADD r, uint temp(8), " + base,
             kWidth % kCount * size + kOffset},
            {"MUL uint temp(9), index, " + bytes + "\n ADD r, uint temp(9), " + base +
                 "\n SUB r, r, uint temp(9)",
             kWidth % kCount * size - kWidth * size},
        };
        for (const auto& [code, expected] : rows) {
            Subject subject(withMain(kKernel, code));
            subject.shader->privateMemorySize = size;
            ASSERT_EQ(subject.run(TZC_PASS(TZC_MCPREPROC)), "") << code;
            const EvalResult outcome =
                evaluate(subject.shader.get(), {.values = {{"index", {kWidth}},
                                                           {"gl_WorkGroupID", {kX, kY, 0}},
                                                           {"#private_address", {70000}},
                                                           {"#WorkThreadCount", {kCount}}}});
            ASSERT_EQ(outcome.error, "") << code;
            EXPECT_EQ(outcome.outputs.at("r")[0].bits, 70000 + expected) << code;
        }
    }
}

TEST(MachinePreprocess, TheChipMayGiveTheLocalAddressAndNeedAnOffset) {
    Subject subject(withMain(kKernel, R"(
        IMADLO0 "#sh_localMemoryAddress", gl_WorkGroupID.x, 64u, "#sh_local_address"
        MOV r, gl_WorkGroupID.y)"),
                    chipWith({TZC_HW_COMPUTE_GROUP_HINT, TZC_HW_COMPUTE_GROUP_STATE,
                              TZC_HW_COMPUTE_ON_FRAGMENT_PIPE, TZC_HW_MULTI_GPU}),
                    TZC_COMPILE_MULTI_GPU);
    giveLocalMemory(subject.shader.get());
    subject.shader->flags |= NUR_SHADERFLAG_LOCAL_MEMORY;
    // The pass runs twice and must change nothing the second time; otherwise the offset would be
    // added to the group number again and a second ADD would appear.
    for (int run = 0; run < 2; ++run) ASSERT_EQ(subject.run(TZC_PASS(TZC_MCPREPROC)), "");
    EXPECT_EQ(subject.opcodes(), "MOV ADD MOV");
    const NUR_Operand* address = subject.insts()[0]->src[0];
    // The variable is compared and not the symbol, since the operand may use a symbol of its own
    // for the same variable. The address arrives in the w component, beside the three numbers of
    // the invocation.
    EXPECT_EQ(address->symbol->variableId, subject.symbol("gl_LocalInvocationID")->id);
    EXPECT_EQ(address->swizzle, NUR_SWIZZLE_WWWW);
    EXPECT_EQ(subject.insts()[1]->src[1]->symbol, subject.symbol("#workGroupIdOffset"));

    // Without such memory the register is anybody's.
    Subject plain(withMain(kKernel, "MOV r, gl_WorkGroupID.y\nMUL uint temp(2), r, r"),
                  chipWith({TZC_HW_COMPUTE_GROUP_HINT, TZC_HW_COMPUTE_GROUP_STATE,
                            TZC_HW_COMPUTE_ON_FRAGMENT_PIPE, TZC_HW_MULTI_GPU}),
                  TZC_COMPILE_MULTI_GPU);
    // The flag is set here too, but no kernel record is given. The MUL into temp(2), the register
    // named for the local address in kKernel, therefore has to survive as it is.
    plain.shader->flags |= NUR_SHADERFLAG_LOCAL_MEMORY;
    ASSERT_EQ(plain.run(TZC_PASS(TZC_MCPREPROC)), "");
    EXPECT_EQ(plain.opcodes(), "ADD MOV MUL");
}

TEST(MachinePreprocess, EachInvocationIsASubgroup) {
    Subject subject(withMain(R"(VK:compute
        level 7
        group_size 4 3 2
        uint in gl_SubgroupSize;
        uint in gl_NumSubgroups;
        uint in gl_SubgroupID;
        uint in gl_SubgroupInvocationID;
        uvec4 out r;
        bool out elected;)",
                             R"(
        MOV r.x, gl_SubgroupSize
        MOV r.y, gl_NumSubgroups.x
        MOV r.z, gl_SubgroupID.x
        MOV r.w, gl_SubgroupInvocationID.x
        NONUNIFORM_ELECT elected)"));
    // With one invocation per subgroup the size is 1 and the number inside it 0. There are as many
    // subgroups as invocations, 4 * 3 * 2 = 24, and the ID is the flat index of (3, 1, 1): 3 + 1 *
    // 4 + 1 * 4 * 3 = 19. The only member is always the elected one.
    ASSERT_EQ(subject.run(TZC_PASS(TZC_MCPREPROC)), "");
    ASSERT_EQ(subject.run(TZC_PASS(TZC_FCP)), "");
    // The chip gives no such input.
    EXPECT_TRUE(subject.symbol("gl_LocalInvocationIndex")->flags & NUR_SYMFLAG_UNUSED);
    EvalInput input;
    input.values["gl_LocalInvocationID"] = {3, 1, 1, 0};
    const EvalResult result = evaluate(subject.shader.get(), input);
    ASSERT_EQ(result.error, "");
    const auto& r = result.outputs.at("r");
    EXPECT_THAT((std::vector{r[0].bits, r[1].bits, r[2].bits, r[3].bits}),
                testing::ElementsAre(1, 24, 3 + 4 + 12, 0));
    EXPECT_EQ(result.outputs.at("elected")[0].bits, 1u);

    // The election is also resolved outside of compute, for both kinds of client, where there is
    // no group size to work from.
    for (const std::string client : {"VK", "GL"}) {
        Subject other(
            withMain(client + ":fragment\nlevel 7\nbool out elected;", "NONUNIFORM_ELECT elected"));
        ASSERT_EQ(other.run(TZC_PASS(TZC_MCPREPROC)), "");
        EXPECT_EQ(other.opcodes(), "MOV");
    }
}

}  // namespace
