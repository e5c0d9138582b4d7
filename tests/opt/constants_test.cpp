/*
 * Checks the pass that computes known values, carries them to their readers, decides jumps whose
 * comparison is known and turns known array indices into names of elements. A row gives code and
 * the code expected from it; with one text alone, or with kUnchanged, nothing may change, and a
 * third text adds declarations or functions. The pass leaves behind writes that have lost their
 * readers, so many tests sweep afterwards, and where they don't, those writes are still in the
 * expected text. Settings with isRun = false compare the text only.
 */
#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_CPF);
const tzc::Pass kSweep = TZC_PASS(TZC_DCE);

// Results must be those of the type that is written or read. In a char, 100 + 100 is 200 and wraps
// to -56. As an unsigned number -7 is 4294967289, and half of that is 2147483644. Shifts of 32
// bits use the low five bits of the count, so 5 shifted left by 33 is 5 shifted by 1, which is 10.
// Read as an integer, 1.0 is its bits, 1065353216.
TEST(Constants, Folding) {
    // Channels are followed one by one: in the first row t is (2 3 2 2), so its product with its
    // own negative is (-4 -9 -4 -4). MOD of floats takes the sign of the divisor, so -7 and 2 give
    // 1, while REM gives -1. MOD by zero gives the dividend, but DIV by zero stays. BITFIND_MSB
    // gives -1 for 0, and for -3 the highest bit that is clear, which is bit 1.
    expectRewrites(
        {kPass, kSweep},
        {
            {"MOV t, 2.0; ADD t.y, t, 1.0; MUL o, t.neg, t", "MOV o, (-4.0 -9.0 -4.0 -4.0)"},
            {"MUL o, a, 0.0; MULHI oi, 0, i", "MOV o, 0.0; MOV oi, 0"},
            {"MOV k, 1; CSELECT.nz o, k, 2.0, b; CSELECT.lz p, -5, 1.0, 2.0",
             "MOV o, 2.0; MOV p, 1.0"},
            {"MOD o.x, -7.0, 2.0; REM o.y, -7.0, 2.0; MOD oi.x, -7, 4; RSHIFT oi.y, -8, 1",
             "MOV o.x, 1.0; MOV o.y, -1.0; MOV oi.x, -3; MOV oi.y, -4"},
            {"MOV t.x, 1.0; MOV t.y, 2.0; MAX o.xy, u, t", "MAX o.xy, u.xy, (1.0 2.0)"},
            {"COMPARE.lt o, 1, 2; COMPARE.lt on, 1, 2", "MOV o, 1.0; MOV on, 4294967295u"},
            {"SET.lt o, 1, 2; SET.ge on, 2, 1; CMP.ne oi, 1, 2, 7",
             "MOV o, 1.0; MOV on, 1u; MOV oi, 7"},
            {"CMP.nz oi, 1, i, 7", "MOV oi, 7"},
            {"MOV k, 1; CSELECT.nz o, k, a, b; SELECT.gt oi, k, 5, i", "MOV o, a; MOV oi, i"},
            {"MOV k.x, 1; MOV k.y, 0; CSELECT.nz o.xy, k, a, b; CSELECT.nz p, 1, a.neg, b",
             "CSELECT.nz o.xy, (1 0), a.xy, b.xy; CSELECT.nz p, 1, a.neg, b"},
            {"MOV k.x, 0; MOV k.z, 1; CSELECT.nz k.xy, k.zx, 3, i; MOV oi.xy, k"},
            {"CONVERT on, 3000000000.0; CONVERT o, 2.5; CONVERT oi, -2.7",
             "MOV on, 3000000000u; MOV o, 2.5; MOV oi, -2"},
            {"CONVERT o, -3; CONVERT p, 3000000000u", "MOV o, -3.0; MOV p, 3e+09"},
            {"MOV t, a; MOV t.x, 0.0; MUL o, t, b", "MOV t.yzw, a.yzw; MOV t.x, 0.0; MUL o, t, b"},
            {"ADD char k.x, char 100, char 100; MOV oi.x, k.x", "MOV oi.x, -56"},
            {"MOV t, 1.0; MAX oi, ivec4 t.x, i", "MAX oi, 1065353216, i"},
            {"CONVERT k.rte, 2.7; ADD t.sat, 1.0, 1.0; MOV oi, k; MOV o, t"},
            {"DIV oi, 7, 0; MOD on, 7u, 0u", "DIV oi, 7, 0; MOV on, 7u"},
            {"MOV k.x, -7; DIV oi.x, k.x, 2; DIV on.x, -7u, 2u",
             "MOV oi.x, -3; MOV on.x, 2147483644u"},
            {"MOV k, 3; MOV o, a; CMOV.gt o, k, 5, b; CMOV.lt p, k, 5, 1.0",
             "MOV o, a; MOV p, 1.0"},
            {"MOV m, 2u; LOAD on, $, m.x.ls3", "LOAD on, $, 16u"},
            {"CONVERT c, 5; CONVERT oi, c", Rewrite::kUnchanged, "bvec4 global c;"},
            {"MOV half t, half 1.0; AND_BITWISE oi, half t, 65535", "AND_BITWISE oi, 1.0, 65535"},
            {"CSELECT.anymsb o, uvec4(0x80000000, 0, 0, 0), 1.0, 2.0"},
            {"CSELECT.selmsb o, uchar 200, 1.0, 2.0"},
            {"MOV t, a; MOV t.x, 0.0; SET.lt o, t, b",
             "MOV t.yzw, a.yzw; MOV t.x, 0.0; SET.lt o, t, b"},
            {"LSHIFT oi, 5, 33; RSHIFT on, 240u, 36u", "MOV oi, 10; MOV on, 15u"},
            {"BITFIND_MSB oi.xy, uvec4(0, 40, 0, 0); BITFIND_MSB oi.z, -3; BITFIND_LSB oi.w, 40",
             "MOV oi.xy, (-1 5); MOV oi.z, 1; MOV oi.w, 3"},
            {"RSHIFT char k.x, char 100, char 9; MOV oi.x, k.x"},
            {"RSHIFT on, -8, 1", "MOV on, 2147483644u"},
            {"ABS on, -5; ABS oi, 3000000000u", "MOV on, 5u; MOV oi, -1294967296"},
            {"ABS on, 3000000000u; CMP.ne oi, 1, 2, i", "MOV on, 3000000000u; CMP.ne oi, 1, 2, i"},
            {"CONVERT on, true; CONVERT char k.x, 300.0; MOV oi.x, k.x"},
            {"ADD o, 1.0, 2; NEG p, 5"},
            {"MOV o, 2.0.neg.abs"},
            {"MOV t, a; CMOV.lt t.sat, 3, 5, 2.0; MOV o, t"},
            {"MOV t.x, 2.0; CMUL o.xy, b, t.neg.x"},
        });
}

// A value that is read in another form than it was written has other bits.
TEST(Constants, HalvesAndNarrowIntegers) {
    // A constant goes on only if the reader sees the very bits that were written, so a half read
    // as a float, or an int read as a char, stays in its register. The comparison 3 < 5 is known
    // in the last two rows, yet the CMOV stays because it writes a char or a half.
    expectRewrites({kPass, kSweep},
                   {
                       {"MOV half t.x, half 1.0; ADD o.x, a.x, t.x"},
                       {"MOV half t.x, 1.0; ADD half o.x, half t.x, half 1.0"},
                       {"MOV half t.x, half 1.0; JMPC.lt x, i.x, 0; MOV t.x, 1.0; LABEL x:; "
                        "ADD half o.x, half t.x, half 1.0"},
                       {"AND_BITWISE half o.x, 1, 3; MOV half t.x, half 1.0; AND_BITWISE oi.x, "
                        "65535, half t.x",
                        "AND_BITWISE o.x, 1, 3; AND_BITWISE oi.x, 65535, 1.0"},
                       {"MOV k.x, 300; ADD oi.x, i.x, char k.x"},
                       {"MOV char k.x, 300; ADD oi.x, i.x, char k.x"},
                       {"MOV char k.x, char -128; MOV oi.x, char k.neg.x"},
                       {"MOV k, i; CMOV.lt char k.x, 3, 5, 300; MOV oi, k"},
                       {"MOV t, a; CMOV.lt half t.x, 3, 5, 1.0; MOV o, t"},
                   });
    // The text adds up k = (2 3) and then l = (3 4) in the narrow type, which MAX reads as whole
    // ints. All of it folds away but the MAX.
    for (const std::string type : {"char", "uchar", "short", "ushort"}) {
        const std::string add = "ADD " + type + " ", one = ", " + type + " 1";
        const ShaderPtr shader =
            smallShader(add + "k.x" + one + one + "; " + add + "k.y" + one + ", " + type + " 2; " +
                        add + "l.xy, k" + one + "; MAX oi.xy, i, l");
        EXPECT_EQ(judge(shader.get(), {kPass, kSweep}), "");
        EXPECT_EQ(codeOf(shader.get()), "MAX oi.xy, i.xy, (3 4)");
        // The constant table has whole words.
        const uint32_t typeId = tzc::firstInst(shader->mainFunction)->src[1]->typeId;
        EXPECT_EQ(tzc::builtinType(tzc::scalarTypeOf(typeId)).byteSize, 4u);
    }
}

TEST(Constants, VisionInstructionsTakeOnlyModifiersAsNumbers) {
    // The same k.x is read twice: as the first source it stays a register, and only the last one
    // becomes a number, which the listing shows as a question mark.
    expectRewrites({.passes = {kPass}, .isRun = false}, {{"MOV k.x, 5; VX_ABSDIFF oi, k.x, i, k.x",
                                                          "MOV k.x, 5; VX_ABSDIFF oi, k.x, i, ?"}});
}

TEST(Constants, WhatTheChipComputesInAnotherWayStays) {
    // No row has a second text, so here known operands must not be computed or replaced: integers
    // for FLOOR, floats for MULHI, a source with the modifier x3 and an instruction that packs.
    expectRewrites({.passes = {kPass}, .isRun = false}, {{"FLOOR oi, 5; MULHI on, 1.0, 2.0"},
                                                         {"MOV t, 2.0; ADD o, t.x3.x, a"},
                                                         {"MOV m.x, 3u; ADD.pack on, n, m.x"}});
}

TEST(Constants, KeepsTheChains) {
    // As 3 > 5 is false, the CMOV never writes and becomes a NOP. The definition of o that it made
    // must go from the chains too.
    expectRewrites({TZC_PASS(TZC_LCSE), kPass}, {{"ADD o, a, b; ADD p, a, u; CMOV.gt o, 3, 5, b",
                                                  "ADD o, a, b; ADD p, a, u; NOP"}});
}

TEST(Constants, Flow) {
    // Thousands of instructions between a jump and its label, none of which writes t, must not
    // keep the value of t from getting there.
    std::string longCode;
    for (int i = 0; i < 4000; ++i) longCode += "ADD p, p, a; ";
    // Behind a label a value is known only if all the ways that lead there agree: 1.0 on both is
    // carried on, 1.0 and 2.0 are not. A jump that is decided removes a way, so what it skips no
    // longer counts. In a loop t stays known because nothing writes it there, while the counter k
    // does not. A call may change a global, so s is read anew after it.
    expectRewrites(
        {kPass},
        {
            {"MOV t, 1.0; JMPC.lt x, i.x, 0; MOV t, 1.0; LABEL x:; MOV o, t",
             "MOV t, 1.0; JMPC.lt x, i.x, 0; MOV t, 1.0; LABEL x:; MOV o, 1.0"},
            {"MOV t, 1.0; JMPC.lt x, i.x, 0; MOV t, 2.0; LABEL x:; MOV o, t"},
            {"MOV t, 1.0; CMOV.anymsb t, uvec4(0x80000000, 0, 0, 0), 1.0, 2.0; MAX o, t.y, a"},
            {"MOV t, 1.0; JMPC.lt x, 0, 1; MOV t, 2.0; LABEL x:; MOV o, t",
             "MOV t, 1.0; JMP x; MOV t, 2.0; LABEL x:; MOV o, 1.0"},
            {"MOV t, 1.0; JMPC.lt x, 1, 0; LABEL x:; MOV o, t",
             "MOV t, 1.0; NOP; LABEL x:; MOV o, 1.0"},
            {"MOV t, 2.0; MOV k, 0; LABEL x:; MOV o, t; ADD k, k, 1; JMPC.lt x, k.x, 3",
             "MOV t, 2.0; MOV k, 0; LABEL x:; MOV o, 2.0; ADD k, k, 1; JMPC.lt x, k.x, 3"},
            {"MOV t, 2.0; MOV k, 0; JMPC.lt y, i.x, 0; LABEL x:; MOV t, u; ADD k, k, 1; JMPC.lt x, "
             "k.x, 3; LABEL y:; MOV o, t"},
            {"MOV t, 2.0; MOV k, 0; LABEL x:; MOV o, t; JMPC.lt y, i.x, 0; MOV p, a; LABEL y:; "
             "ADD k, k, 1; JMPC.lt x, k.x, 3",
             "MOV t, 2.0; MOV k, 0; LABEL x:; MOV o, 2.0; JMPC.lt y, i.x, 0; MOV p, a; LABEL y:; "
             "ADD k, k, 1; JMPC.lt x, k.x, 3"},
            {"MOV t, 2.0; JMPC.lt x, i.x, 0; " + longCode + "LABEL x:; MOV o, t",
             "MOV t, 2.0; JMPC.lt x, i.x, 0; " + longCode + "LABEL x:; MOV o, 2.0"},
            {"MOV s, 1.0; CALL @f; MOV o, s", Rewrite::kUnchanged, kChangesS},
            {"MOV s, a; CALL @f", Rewrite::kUnchanged,
             "function @f(void)() {\nJMPC.gt x, s.x, 0.0\nMOV s, 0.0\nLABEL x:\nMOV o, s\nRET\n}"},
        });
}

TEST(Constants, Arrays) {
    // The known index is added to the element named: 2 after table[1] is table[3]. A store with an
    // unknown index may hit any element, so the later load of arr[1] is not 1.0, and the store to
    // arr[1] has to stay, while the one to arr[0], which is not read, can go.
    expectRewrites(
        {kPass, kSweep},
        {
            {"MOV k.x, 2; MOVA l.x, k.x; LDARR o, table, l.x; LDARR p, table[1], l.x",
             "MOV o, table[2]; MOV p, table[3]"},
            {"MOV k.x, 1; STARR arr, k.x, a; STARR vec4 temp(16), k.x, 2.0; LDARR o, arr, k.x; "
             "LDARR p, vec4 arr, 2",
             "MOV arr[1], a; MOV o, arr[1]; MOV p, 2.0"},
            {"STARR arr, 0, 1.0; STARR arr, 1, 1.0; AND_BITWISE k.x, i.x, 1; STARR arr, k.x, a; "
             "LDARR o, arr, 1",
             "MOV arr[1], 1.0; AND_BITWISE k.x, i.x, 1; STARR arr, k.x, a; MOV o, arr[1]"},
            {"LDARR o, columns, 5", "MOV o, columns[5]", "mat4[2] uniform columns;"},
        });
    // An index of 4 leads back to the first element, for loads and stores alike, while a negative
    // one is left to run. The store past arr does not disturb what is known of the variable after.
    // In the fourth row temp(60) shares its place with before, so the write is not dropped in
    // front of the COPY.
    expectRewrites({.passes = {kPass}, .isRun = false},
                   {
                       {"LDARR o, table, 4", "MOV o, table"},
                       {"LDARR o, table, -1"},
                       {"LDARR o, table[2], -1.0"},  // the element before the one named
                       {"MOV int temp(60).x, 1; COPY after, before, 16u", Rewrite::kUnchanged,
                        "int[4] global before ==> temp(60);\nint[4] global after;"},
                       {"MOV o, known[k.x]", Rewrite::kUnchanged,
                        "vec4 uniform known = vec4(1.0, 1.0, 1.0, 1.0);"},
                       {"MOV after, 1.0; STARR arr, 4, 2.0; MOV o, after",
                        "MOV after, 1.0; MOV arr, 2.0; MOV o, 1.0", "vec4 global after;"},
                   });
}

TEST(Constants, RandomShaders) {
    // The pass runs again on what the pass between has left, since copies taken away can bring
    // constants to new readers.
    expectOnRandomShaders({kPass, TZC_PASS(TZC_CPP), kPass}, 40);
}

}  // namespace
