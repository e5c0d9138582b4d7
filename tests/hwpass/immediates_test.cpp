/*
 * Checks where constants and uniforms end up so that an instruction can read them. The Immediates
 * tests run the passes that turn constants into immediates or uniforms and look at the kind of
 * operand that results. The ReadPort tests look at lists of opcodes instead, where a MOV that the
 * source does not have is a copy of a constant register. Complaints come back as strings, and an
 * empty one means success.
 */
#include "bed/program/stage.h"
#include "codegen/passes.h"
#include "hwpass/fixture.h"

using namespace tzc;

namespace {

// `fixed` has initial values and `plain` has none, so the cases can tell a uniform of known value
// from an unknown one.
const std::string kHead = R"(ES30:fragment
level 7
vec4 in hp layout(location=0) f;
ivec4 in hp layout(location=1) i;
uvec4 in hp layout(location=2) u;
vec4 out hp layout(location=0) rf;
ivec4 out hp layout(location=1) ri;
uvec4 out hp layout(location=2) ru;
vec4 uniform plain;
vec4 uniform fixed = vec4(2.0, 2.0, 0.1, -3.5);
)";

// I for an immediate, U for a uniform, C for a constant, R for a register.
std::string placesOf(const NUR_Inst* inst) {
    // One letter for each source, in operand order. What is neither immediate, constant nor
    // uniform counts as R, such as the input f.
    std::string places;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        places += source->kind == NUR_OPND_IMMEDIATE ? 'I'
                  : source->kind == NUR_OPND_CONST   ? 'C'
                  : uniformIn(source)                ? 'U'
                                                     : 'R';
    }
    return places;
}

// Neighbouring cases mark the limits. In full precision an int stays from -524287 to 524287, and
// an ADD takes 0xfffff but not 0x100000. SUB takes 524288u as its first source but not as its
// second. In dual-16 mode 32767 stays and 32768 goes to a uniform, as does even 1.0.
TEST(Immediates, EveryValueEndsWhereTheChipCanReadIt) {
    // A vector can be an immediate if the components that its swizzle reads are equal: vec4(2.0,
    // 2.0, 2.0, 5.0).xyzz reads 2.0 four times, but without the swizzle 5.0 is read too. Modifiers
    // are folded into the number, so fixed.abs.wwww gives 3.5.
    const struct {
        const char* code;
        const char* places;
        const char* inDual16;
    } cases[] = {
        {"ADD rf, f, 1.0", "RI", "RU"},
        {"ADD rf, f, 1.0[3f800001]", "RU", "RU"},
        {"ADD ri, i, 32767", "RI", "RI"},
        {"ADD ri, i, 32768", "RI", "RU"},
        {"ADD ri, i, -524287", "RI", "RU"},
        {"ADD ri, i, -524288", "RU", "RU"},
        {"ADD ri, i, 524288", "RU", "RU"},
        {"ADD ru, u, 0xfffff", "RI", "RU"},
        {"ADD ru, u, 0x100000", "RU", "RU"},
        {"SUB ru, u, 524287u", "RI", "RU"},
        {"SUB ru, u, 524288u", "RU", "RU"},
        {"SUB ru, 524288u, u", "IR", "UR"},
        {"ADD ru, u, 5u.neg", "RU", "RU"},
        {"ADD rf, f, vec4(2.0, 2.0, 2.0, 5.0).xyzz", "RI", "RU"},
        {"ADD rf, f, vec4(2.0, 2.0, 2.0, 5.0)", "RU", "RU"},
        {"ADD rf.xy, f, vec2(3.0, 4.0).yx", "RU", "RU"},
        {"ADD rf.xy, f, vec2(-3.5, 0.1).yx", "RU", "RU"},  // lies in `fixed`
        {"ADD ri, i, ivec2(5, 6).neg.xxxx", "RI", "RI"},
        {"ADD rf, f, fixed.abs.wwww", "RI", "RU"},
        {"ADD rf, f, fixed.abs.neg.wwww", "RI", "RU"},
        {"ADD rf, f, fixed.zzzz", "RU", "RU"},
        {"ADD rf, f, plain.xxxx", "RU", "RU"},
        {"SUBSAT ri, i, ivec2(5, 5).xyxy", "RU", "RU"},
        {"SUBSAT ri, ivec2(5, 5).xyxy, i", "IR", "IR"},
        {"MAD rf, f, 0.1, 0.7", "RUU", "RUU"},
    };
    for (const auto& [code, places, inDual16] : cases) {
        for (const bool isDual16 : {false, true}) {
            Subject subject(withMain(kHead, code));
            subject.shader->dual16Mode = isDual16;
            // TZC_CONST2IMM has to go first, as TZC_IMM2UNIFORM works on the immediates it leaves
            // and moves out those that do not fit.
            EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_CONST2IMM)), "") << code;
            EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_IMM2UNIFORM)), "") << code;
            EXPECT_EQ(placesOf(subject.insts()[0]), isDual16 ? inDual16 : places) << code;
        }
    }
}

// The floats 1.5 and 2.5 must share a uniform, so that MAD needs a single constant register for
// both. The 7 is an integer and gets a symbol apart from that of 0.25.
TEST(Immediates, ThoseOfOneTypeShareARegister) {
    Subject subject(withMain(kHead, "MAD rf, f, 1.5, 2.5\nSELECT.nz rf.x, 7, 0.25, 0.75"),
                    useChip("no-immediates"));
    ASSERT_EQ(subject.runAndCompare(TZC_PASS(TZC_IMM2UNIFORM)), "");
    const NUR_Inst* mad = subject.insts()[0];
    EXPECT_EQ(mad->src[1]->symbol, mad->src[2]->symbol);
    const NUR_Inst* select = subject.insts()[1];
    EXPECT_EQ(placesOf(select), "UUU");
    EXPECT_NE(select->src[0]->symbol, select->src[1]->symbol);
}

// c and p are read back as int, so the outputs depend on how the narrow components are packed.
// Both chips must take the packed 18 from a uniform, not just the one without immediates.
TEST(Immediates, NarrowValuesKeepTheirMeaningInARegister) {
    const std::string head = kHead + "char_P4 global c;\nhalf_P2 global p;\nhvec2 global h;\n";
    for (const char* chip : {"reference", "no-immediates"}) {
        Subject subject(withMain(head, R"(
            MOV c, char_P4 18
            MOV ri.x, int c.x
            MOV p, half_P2 1.5
            MOV ri.y, int p.x
            MOV h, hvec2(0.5, 3.0)
            CONVERT rf.xy, h)"),
                        useChip(chip));
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_IMM2UNIFORM)), "") << chip;
        EXPECT_EQ(placesOf(subject.insts()[0]), "U");
    }
}

// ---- the one read of a constant register

const std::string kUniforms =
    kHead + "vec4[4] uniform a;\nfloat uniform s;\nfloat uniform t;\nivec4 global mp mask;\n";

// A copy serves the instructions after it until a label, where a jump may arrive without having
// passed the MOV, so it is made anew there. s and t need none, as TZC_UA puts the two floats into
// one register, while a[0] and a[1] are two registers of one symbol and collide.
TEST(ReadPort, CopiesAllButOneRegister) {
    const struct {
        const char* code;
        const char* opcodes;
    } cases[] = {
        {"ADD rf, plain, fixed", "MOV ADD"},
        {"ADD rf.x, s, t", "ADD"},
        {"MAD rf, plain.x, plain.y, plain", "MAD"},
        {"MAD rf, plain, fixed.neg, a[1].wzyx", "MOV MOV MAD"},
        {"ADD rf, plain, fixed\nADD rf, rf, plain\nMAD rf, plain, fixed.x, rf", "MOV ADD ADD MAD"},
        {"ADD rf, plain, fixed\nLABEL next:\nMAD rf, plain, fixed, rf", "MOV ADD LABEL MOV MAD"},
        {"ADD rf, plain, a[0]\nMAD rf, plain, a[1], rf", "MOV ADD MOV MAD"},
        {"ADD rf, a[0], a[1]", "MOV ADD"},
        // That of which one copy serves both
        {"MAD rf, fixed, plain, f\nMAD rf, fixed, a[1], f", "MOV MAD MAD"},
        {"CMP.ge mask, a[0], a[1], i\nMOV ri, mask", "MOV CMP MOV"},
        {"AND_BITWISE int temp(50).x, i.x, 3\nADD rf, a[0], a[temp(50).x]", "AND_BITWISE MOV ADD"},
        {"AND_BITWISE int temp(50).x, i.x, 3\nADD rf, a[temp(50).x], a[0]", "AND_BITWISE MOV ADD"},
    };
    for (const auto& [code, opcodes] : cases) {
        Subject subject(withMain(kUniforms, code));
        ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)), "");
        EXPECT_EQ(subject.runAndCompare(TZC_PASS(TZC_READPORTFIX)), "") << code;
        EXPECT_EQ(subject.opcodes(), opcodes) << code;
    }
    Subject subject(withMain(kUniforms, cases[0].code), useChip("many-constant-reads"));
    ASSERT_EQ(subject.run(TZC_PASS(TZC_UA)) + subject.run(TZC_PASS(TZC_READPORTFIX)), "");
    EXPECT_EQ(subject.opcodes(), "ADD");
}

// The CMOV compares floats to move an integer. If a.x is not greater than b.x, i.x keeps the 7 it
// had, so the old value must survive whatever copies are made for the three uniforms.
TEST(ReadPort, LeavesComparisonsWholeAndWithoutImmediates) {
    const ShaderPtr shader = readShader(R"(VK:fragment
        level 4
        vec4 uniform a;
        vec4 uniform b;
        ivec4 uniform c;
        ivec4 global i;
        ivec4 out layout(location=0) r;
        function @main(void)() {
            MOV i, 7
            CMOV.gt int i.x, float a.x, float b.x, int c.abs.y
            MOV r, i
        })");
    EXPECT_EQ(compilesRight(shader.get(), {.chip = useChip("no-immediates")}), "");
}

// 100000 needs 17 bits, so a copy of 16 bits would change it. TZC_IMM2UNIFORM makes it a second
// uniform beside n, and then one of the two must be copied. The test leaves open which.
TEST(ReadPort, AnIntegerConstantKeepsItsBitsInDual16) {
    Subject subject(withMain(kHead + "ivec4 uniform n;", "ADD ri, n, 100000"), useChip("dual16"));
    subject.shader->dual16Mode = 1;
    for (const Pass& pass : {TZC_PASS(TZC_IMM2UNIFORM), TZC_PASS(TZC_CGPREPROC), TZC_PASS(TZC_UA),
                             TZC_PASS(TZC_READPORTFIX)}) {
        ASSERT_EQ(subject.run(pass), "");
    }
    const NUR_Inst* copy = subject.insts(NUR_OP_MOV).at(0);
    EXPECT_EQ(copy->dest->symbol->precision, NUR_PRECISION_HIGH);
    EXPECT_EQ(copy->threadMode, NUR_THREAD_T0T1);
}

// In dual-16 mode a copy of a uniform has lost bits that a sum with another one would see. So has
// all that a uniform is compared with.
TEST(ReadPort, WhatMeetsAUniformHasLostTheSameBits) {
    // The ADD needs a copy if `chosen` may hold `tint` itself. After a SELECT of color or tint it
    // may; after one of color or 0.5 it cannot, and the MOV in that list is the one from `mode`.
    // In the loop tint arrives over the jump back, although its MOV stands below the ADD.
    const struct {
        const char* code;
        const char* opcodes;
    } cases[] = {
        {"MOV choice, mode\nSELECT.nz chosen, choice, color, 0.5\nADD r, chosen, tint",
         "MOV SELECT ADD"},
        {"SELECT.nz chosen, choice, color, tint\nADD r, chosen, tint", "MOV SELECT MOV ADD"},
        {"MOV chosen, tint\nADD r, chosen, tint", "MOV MOV ADD"},
        {"LDARR chosen, palette, choice\nADD r, chosen, tint", "LDARR MOV ADD"},
        {"LABEL again:\nADD r, chosen, tint\nMOV chosen, tint\nJMPC.nz again, choice",
         "LABEL MOV ADD MOV JMPC"},
        {"MUL chosen, color, tint\nADD r, chosen, tint", "MUL ADD"},
        {"MOV chosen, tint\nMUL r, chosen, tint", "MOV MUL"},
        {"STEP r, color, tint", "MOV STEP"},
        {"STEP r, color, fine", "STEP"},
        {"STEP r, wide, tint", "STEP"},
        {"STEP r, color, color", "STEP"},
        {"CMP.eq r, color, known.x, 1.0", "CMP"},
        {"CMP.eq r, color, known.y, 1.0", "MOV CMP"},
        {"CMP.lt r, color, known.y, 1.0", "CMP"},
        {"CMP.lt r, color, known.z, 1.0", "MOV CMP"},
        // -1u has become 0xffff in a temporary. But what is picked keeps all its bits.
        {"CMP.eq choice, uint choice, minus, -1", "MOV CMP"},
        {"SELECT.ne exact, minus, uint choice, 7u", "MOV SELECT"},
        {"SELECT.ne exact, uint choice, minus, 7u", "MOV CMP SELECT"},
        // An integer that floats of 32 bits choose is picked by a mask.
        {"CMP.lt choice, wide, 0.5, 7", "CMP SELECT"},
        {"CMP.lt choice, wide, 0.5, -1", "CMP"},
        {"CMP.lt choice, color, 0.5, 7", "CMP"},
        {"CMP.lt exact, wide, 0.5, 7", "CMP"},
        // So is a float that integers choose. A selection reads copies instead, if it must.
        {"CMP.lt r, choice, 3, known.x", "CMP SELECT"},
        {"SELECT.gz choice, color, mode, 5", "MOV SELECT"},
        {"SELECT.gz choice, color, 5, mode", "MOV SELECT"},
        {"SELECT.gz choice, color, 7, 5", "SELECT"},
        {"SELECT.gz choice, wide, 7, 5", "MOV MOV SELECT"},
        {"SELECT.gz exact, wide, 7, 5", "SELECT"},
    };
    for (const auto& [code, opcodes] : cases) {
        // color and tint are mp, wide and fine are hp: STEP needs a copy for color against tint,
        // but not for color against fine or wide against tint.
        Subject subject(withMain(R"(ES30:fragment
            level 7
            vec4 in mp color;
            vec4 in hp wide;
            vec4 uniform mp tint;
            vec4 uniform hp fine;
            vec3 uniform mp known = vec3(0.5, 0.00001, 0.1);
            uint uniform mp minus = uint(4294967295u);
            vec4[3] uniform mp palette;
            int uniform mp mode;
            int global mp choice;
            int global hp exact;
            vec4 global mp chosen;
            vec4 out mp r;)",
                                 code),
                        useChip("dual16"));
        subject.shader->dual16Mode = 1;
        // No other pass runs, so a MOV in the list comes from the source or from this pass, not
        // from TZC_READPORTFIX.
        ASSERT_EQ(subject.run(TZC_PASS(TZC_CGPREPROC)), "");
        EXPECT_EQ(subject.opcodes(), opcodes) << code;
    }
}

// Of two constant registers that are compared, one with a number that 16 bits hold can stay.
TEST(ReadPort, ANumberThatIsAHalfNeedsNoCopy) {
    // One MOV means that `tint` was copied and the other uniform stayed. known.x is 0.5, which 16
    // bits hold exactly; known.xyxy also reads 0.1, which they do not, and `other` has no known
    // value.
    const std::pair<const char*, const char*> cases[] = {
        {"STEP r, tint, known.x", "MOV STEP"},     {"STEP r, known.x, tint", "MOV STEP"},
        {"STEP r, tint, known.y", "MOV MOV STEP"}, {"STEP r, tint, known.xyxy", "MOV MOV STEP"},
        {"STEP r, tint, other", "MOV MOV STEP"},
    };
    for (const auto& [code, opcodes] : cases) {
        Subject subject(withMain(R"(ES30:fragment
            level 7
            vec4 uniform mp tint;
            vec4 uniform mp other;
            vec2 uniform mp known = vec2(0.5, 0.1);
            vec4 out mp r;)",
                                 code),
                        useChip("dual16"));
        subject.shader->dual16Mode = 1;
        for (const Pass& pass :
             {TZC_PASS(TZC_CGPREPROC), TZC_PASS(TZC_UA), TZC_PASS(TZC_READPORTFIX)})
            ASSERT_EQ(subject.run(pass), "");
        EXPECT_EQ(subject.opcodes(), opcodes) << code;
    }
}

}  // namespace
