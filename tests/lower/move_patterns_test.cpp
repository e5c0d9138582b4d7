// Moves, comparisons and branches, judged by meaning.
#include "lower/examples.h"
#include "lower/lowering.h"

using namespace tzc;

namespace {

TEST(Patterns, Moves) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    // In the first example j and n are copies of the same i, so the two conditional moves test one
    // value: l is taken where i is 0 and m elsewhere. In the shifts that write to i itself, the
    // sum must use the value shifted once: for an i of 1 that is 4 + l, while shifting the new i
    // again would add 16.
    EXPECT_RIGHT(judge, {
                            {"MOV j, i; COMPARE.not k, j, l; MOV n, i; COMPARE.nz k, n, m", "",
                             Values::Any, "MOV j, i; MOV n, i; CSELECT.nz k, i, m, l"},
                            {"LSHIFT j.xy, i.xy, 3; ADD k.xy, j.xy, l.xy"},
                            {"LSHIFT j.x, i.z, 31; ADD k.yz, l.xyz, j.x"},
                            {"LSHIFT j.x, i.z, 4; ADD k, l, j"},
                            {"LSHIFT i, i, 2; ADD k, i, l"},
                            {"LSHIFT i, i, 2; ADD k, l, i"},
                            {"UCARRY w, u, v"},
                            {"BITINSERT w, u, v, 4, 8"},
                            {"BITINSERT w, u, v, n.z, m.y"},
                            {"BITCAST i, a"},
                        });
    EXPECT_RIGHT(judge, each("p.x p.xy p.xyz p", {"ANY q.y, $; ALL q.z, $"}));
    // Random values seldom have all or none of their bits set, so t is forced to both. A part of
    // 0x5A becomes 0xA5 by the NOT and 0xFF by the OR, for which ALL must hold; the second NOT
    // makes it 0, for which ANY must not.
    EXPECT_RIGHT(judge,
                 inKernel(each("int ivec3 ivec8 ivec16 char_P2 uchar_P2 char_P3 uchar_P3 char_P4 "
                               "char_P16 short_P3 ushort_P3 short_P8 short_P16 cvec2 ucvec3",
                               {"ANY j.y, s; ALL j.z, s; NOT_BITWISE t, s; OR_BITWISE t, t, s;"
                                "ALL j.x, t; NOT_BITWISE t, t; ANY j.w, t",
                                "$ s; $ t"})));
    // The same bools are made once by SET and once by COMPARE. The four answers go to four
    // components of q, so that the second pair does not hide the first.
    EXPECT_RIGHT(
        judge, inKernel(each("p.x p.xy p.xyz p", {"SET.gt p, i, 0; ANY q.y, $; ALL q.z, $;"
                                                  "COMPARE.gt p, i, 0; ANY q.x, $; ALL q.w, $"})));
    // A target of 8 parts has its selectors in one word and a target of 16 in a uvec2. One example
    // writes to its own source, where a part must be read before it is replaced. The AND leaves
    // each hexadecimal digit of u at 7 or less, within the 8 parts of s, for selectors that are
    // known only at run time.
    EXPECT_RIGHT(
        judge,
        inKernel({
            {"MOV t, s", "lvec4 s; lvec4 t"},
            {"SWIZZLE t, s, 0x1f80, 0xf3", "short_P16 s; short_P8 t"},
            {"SWIZZLE t, s, 0x3210, 0x0f", "char_P8 s; char_P8 t"},
            {"SWIZZLE t, s, uvec2(0x76012345, 0x33445566), 0xff0c3fff", "short_P8 s; short_P16 t"},
            {"SWIZZLE t, s, uvec2(0x0f1e2d3c, 0x89ab4567), 0xfff0ffcf", "short_P16 s; short_P16 t"},
            {"SWIZZLE s, s, uvec2(0x89abcdef, 0x01234567), 0xffffffff", "short_P16 s"},
            {"AND_BITWISE u, u, 0x77777777; SWIZZLE t, s, u.xy, 0xff0c3fff",
             "short_P8 s; short_P16 t"},
            {"SWIZZLE t, s, uvec2(0x0f1e2d3c, 0x89ab4567), 0xffff", "char_P16 s; char_P16 t"},
        }));
    for (const auto& family : {movePatterns, swizzlePatterns, anyAllPatterns})
        EXPECT_EQ(judge.patternsNeverMatched(family), "");
}

TEST(Patterns, WideVectorsAreDoneInHalves) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    // The MUL reads the r that the ADD has just made and also replaces its own source s, so both
    // halves of the first result must be in place before the second instruction uses them.
    EXPECT_RIGHT(judge, inKernel(each("ivec8 ivec16 vec16 short_P16 uchar_P32",
                                      {"ADD r, s, t; MUL s, s, r", "$ r; $ s; $ t"})));
    // These are the sources that do not simply split in two: a constant, a single component that
    // both halves need, a vector of different constants, and parts of the same r that are read at
    // one place and written at another, in both directions.
    EXPECT_RIGHT(judge, inKernel({
                            {"SUB r, 5, s; MUL s, s, int s.y", "ivec8 r; ivec8 s"},
                            {"ADD r, s, ivec8(1, 2, 3, 4, 5, 6, 7, 8)", "ivec8 r; ivec8 s"},
                            {"MAD s, r, r, float s.y", "vec8 r; vec8 s"},
                            {"XOR_BITWISE r, r, s", "lvec8 r; lvec8 s"},
                            {"ADD ivec8 r[1], ivec8 r, s", "ivec16 r; ivec8 s"},
                            {"ADD ivec8 r, ivec8 r[1], s", "ivec16 r; ivec8 s"},
                        }));
    // Only a source that the first half would overwrite is saved.
    for (const auto& [code, opcodes] :
         {std::pair("MUL s, s, r", "MUL MUL"), {"MUL s, s, int s.y", "MOV MUL MUL"}}) {
        // Counting opcodes shows what meaning cannot, namely a needless copy. In MUL s, s, r each
        // half reads only its own part of s. In MUL s, s, int s.y the first half replaces s.y:
        // with a 3 there it becomes 9, and the second half would multiply by 9 if the MOV had not
        // kept the 3.
        const ShaderPtr shader = shaderWith("ivec8 global r; ivec8 global s;", code, "CL:compute");
        EXPECT_EQ(Compiler(shader.get(), useChip("opencl")).run(TZC_PASS(TZC_LOWERM2L)), "");
        EXPECT_EQ(opcodesOf(shader.get()), opcodes);
    }
}

// Puts the label into the jump and lays out both arms, the one for a failed condition first.
// "JMPC.lt a.x, b.y" becomes "JMPC.lt yes, a.x, b.y; MOV no; JMP end; LABEL yes:; MOV yes; LABEL
// end:", with the two texts filled in. The jump must contain a space, since insert() throws when
// find() has found none.
std::string ifElse(std::string jump, const std::string& yes, const std::string& no) {
    jump.insert(jump.find(' '), " yes,");
    return jump + "; MOV " + no + "; JMP end; LABEL yes:; MOV " + yes + "; LABEL end:";
}

TEST(Patterns, ComparisonsAndBranches) {
    PatternJudge judge(_tzcLOWER_GetM2LPatternsA);
    const std::string conditions = "lt ge eq ne";
    // The unordered conditions can differ from the plain ones only where an operand is a NaN, so
    // ordinary values would not tell them apart.
    EXPECT_RIGHT(judge, each("eq_uq ne_uq lt_uq gt_uq le_uq ge_uq",
                             {"COMPARE.$ p, a, b; COMPARE.$ d, a, b", "", Values::Extreme}));
    // The first pair of conditional moves covers zero and nonzero, so each component is written by
    // exactly one of them and a single selection can replace both. Further down a comparison is
    // made into 1 or 0 and then read. Where int p.y is itself one of the chosen values, that
    // number must still exist. Where ALL reads the whole of p, the components z and w do not come
    // from the comparison and still count.
    EXPECT_RIGHT(
        judge,
        {
            {"COMPARE.not d, i, a; COMPARE.nz d, i, b", "", Values::Any, "CSELECT.nz d, i, b, a"},
            {"COMPARE.selmsb d, i, a; COMPARE.selmsb d, i, b", "", Values::Any,
             "CSELECT.selmsb d, i, a, b"},
            {"COMPARE.not p, i; COMPARE.nz p, i"},
            {"COMPARE.lt p.xy, a.xy, b.xy; CSELECT.selmsb p.xy, p.xy, 1, 0;"
             "CSELECT.nz k.x, p.x, j.y, int p.y"},
            {"COMPARE.lt p.xy, a.xy, b.xy; CSELECT.selmsb p.xy, p.xy, 1, 0;"
             "CSELECT.nz k.x, p.x, int p.y, j.y"},
            {"COMPARE.lt p.x, a.y, b.z; CSELECT.selmsb p.x, p.x, 1, 0; JMPC.ne end, p.x, 0;"
             "ADD d, d, d; LABEL end:"},
            {"COMPARE.ne p.x, p.y, 0; CSELECT.selmsb p.x, p.x, 1, 0; JMPC.ne end, p.x, 0;"
             "ADD d, d, d; LABEL end:"},
            {"COMPARE.le p.xy, a.xy, b.xy; CSELECT.selmsb p.xy, p.xy, 1, 0; ALL q.z, p.xy"},
            {"COMPARE.le p.xy, a.xy, b.xy; CSELECT.selmsb p.xy, p.xy, 1, 0; ALL q.z, p"},
            {"COMPARE.gt p.xy, a.xy, b.xy; CSELECT.selmsb p.xy, p.xy, 1, 0;"
             "CSELECT.nz d.xy, p.xy, 1.0, 0.0"},
        });

    EXPECT_RIGHT(judge, each(conditions, {"JMPC.$ end, a.x, b.y; MOV d, c; LABEL end:"}));
    EXPECT_RIGHT(judge, each("lt xor", {"JMPC.$ end, i.x, j.y; MOV d, c; LABEL end:"}));
    // With lt, an a.x of 1 and a b.y of 2 jump to the first value, 0.0; equal operands fall
    // through to the 1.0.
    EXPECT_RIGHT(judge, each(conditions, {ifElse("JMPC.$ a.x, b.y", "d.xy, 0.0", "d.xy, 1.0")}));
    EXPECT_RIGHT(judge, each("lt", {ifElse("JMPC.$ a.x, b.y", "d.z, 1.0", "d.z, 0.0")}));
    EXPECT_RIGHT(judge, inKernel(each("lt and", {ifElse("JMPC.$ i.x, j.y", "k.x, 0", "k.x, 1")})));
    EXPECT_RIGHT(judge, inKernel(each("lt", {ifElse("JMPC.$ i.x, j.y", "k.x, 1", "k.x, 0")})));
    // A constant on the left tests the order of the operands. Exchanging them must mirror the
    // condition, not negate it: 0.0 < a.x is a.x > 0.0, and not a.x >= 0.0.
    EXPECT_RIGHT(judge, each(conditions, {ifElse("JMPC.$ 0.0, a.x", "d, b", "d, c")}));
    EXPECT_RIGHT(judge, each("gt or", {ifElse("JMPC.$ i.x, 0", "d, b", "d, c")}));
    EXPECT_RIGHT(judge, each("gt", {ifElse("JMPC.$ u.x, 0", "d, b", "d, c")}));
    EXPECT_RIGHT(judge, each("le", {ifElse("JMPC.$ a.x, a.y", "d.yz, b", "d.yz, c")}));
    for (const char* test : {"a.x, b.y", "a.z, 0.0", "i.x, j.y", "j.w, 0", "u.y, 0u"}) {
        // The $ stays in the text, to be filled in by each() below. The CSELECT turns the outcome
        // of the comparison into the 1 or 0 that the readers test.
        const std::string compare =
            std::string("COMPARE.$ p.x, ") + test + "; CSELECT.selmsb p.x, p.x, 1, 0;";
        EXPECT_RIGHT(
            judge, each("lt ne", {compare + "CSELECT.nz d.y, p.x, a.z, c.x", "", Values::Extreme}));
        EXPECT_RIGHT(judge, each("ge eq", {compare + "CSELECT.nz k.x, p.x, k.y, l.x"}));
    }
    for (const char* arms : {"d.xy, b; d.xy, c", "k, i; k, l"}) {
        // Splits the pair at the semicolon and skips the space after it: "d.xy, b; d.xy, c" gives
        // "d.xy, b" and "d.xy, c".
        const std::string text = arms, first = text.substr(0, text.find(';')),
                          second = text.substr(text.find(';') + 2);
        for (const char* test : {"a.x, b.y", "a.z, 0.0", "i.x, j.y", "j.w, 0"}) {
            // Unlike in ifElse(), the conditional jump is followed at once by a plain one, so both
            // arms lie behind labels. The second expectation has no other arm, and there the
            // destination must keep its old value when the condition fails.
            const std::string jump = std::string("JMPC.$ yes, ") + test + "; JMP ";
            EXPECT_RIGHT(judge,
                         each("lt ne", {jump + "no; LABEL yes:; MOV " + first +
                                            "; JMP end; LABEL no:; MOV " + second + "; LABEL end:",
                                        "", Values::Extreme}));
            EXPECT_RIGHT(judge,
                         each("ge eq", {jump + "end; LABEL yes:; MOV " + first + "; LABEL end:", "",
                                        Values::Extreme}));
        }
    }
    // In a kernel a NaN takes the same arm as before, so an order of floats is never reversed.
    for (const std::string& code : {std::string("JMPC.$ end, a.x, b.y; MOV d, c; LABEL end:"),
                                    ifElse("JMPC.$ a.x, b.y", "d.xy, 0.0", "d.xy, 1.0")}) {
        // If a.x is a NaN, both a.x < b.y and a.x >= b.y are false. The code after a JMPC.lt then
        // runs, but a move under the reversed condition ge would not.
        EXPECT_RIGHT(judge, inKernel(each(conditions, {code, "", Values::Extreme})));
    }
    // What is compared says how much a selection moves, and a selection does not saturate.
    EXPECT_RIGHT(judge, inKernel({{ifElse("JMPC.lt h.x, 0.5", "d, b", "d, c"), "hvec4 h"},
                                  {ifElse("JMPC.lt s.x, s.y", "k, i", "k, l"), "svec4 s"}}));
    EXPECT_RIGHT(judge, each("lt", {"JMPC.$ end, a.x, b.y; MOV d.sat, c; LABEL end:"}));
    // An integer keeps the bits of the 1.0 that it gets.
    EXPECT_RIGHT(judge, {{ifElse("JMPC.lt a.x, b.y", "k.x, 1.0", "k.x, 0")},
                         {ifElse("JMPC.lt a.x, b.y", "k.x, 0", "k.x, 1.0")}});
    // One instruction would move the low words alone.
    EXPECT_RIGHT(
        judge, inKernel({{ifElse("JMPC.lt i.x, 0", "r, s", "r, t"), "int64 r; int64 s; int64 t"}}));
    // KILL is reached by falling through in the first three examples and by a jump in the next
    // four. A RET or a jump may follow it, and the JMP out also passes over the ADD, so what runs
    // after the branch must stay the same. The later examples have arms that move constants or do
    // arithmetic.
    EXPECT_RIGHT(judge,
                 {
                     {"JMPC.lt end, a.x, b.y; KILL; LABEL end:"},
                     {"JMPC.lt end, a.xy, b.xy; KILL; LABEL end:"},
                     {"JMPC.ne end, a.xx, a.xy; KILL; LABEL end:"},
                     {"JMPC.lt yes, a.x, b.y; JMP end; LABEL yes:; KILL; LABEL end:"},
                     {"JMPC.lt yes, a.x, b.y; JMP end; LABEL yes:; KILL; RET; LABEL end:"},
                     {"JMPC.lt yes, a.x, 0.5; JMP end; LABEL yes:; KILL; JMP out; LABEL end:;"
                      "ADD d, d, d; LABEL out:"},
                     {"JMPC.lt yes, a.xy, b.xy; JMP end; LABEL yes:; KILL; RET; LABEL end:"},
                     {"JMPC.lt yes, a.x, b.y; JMP no; LABEL yes:; MOV d.x, 1.0; JMP end; LABEL no:;"
                      "MOV d.x, 0.0; LABEL end:"},
                     {"JMPC.lt yes, i.x, j.y; JMP no; LABEL yes:; MOV k.x, 1; JMP end; LABEL no:;"
                      "MOV k.x, 0; LABEL end:"},
                     {"JMPC.lt yes, i.x, j.y; JMP end; LABEL yes:; ADD d, d, d; LABEL end:"},
                     // A second jump needs the label.
                     {"JMPC.lt end, a.z, 0.0; JMPC.lt end, a.x, b.y; MOV d, c; LABEL end:"},
                 });
    // All that looks like a bool of a comparison, and like its reader.
    for (const std::string test : {"lt p.x, a.x, b.x", "lt k.x, a.x, b.x", "ge_uq p.x, a.x, 0.0",
                                   "and p.x, i.x, 0", "lt p.x, i.x, 0u", "lt p.xy, a.xy, b.xy"}) {
        // Takes the three characters after the condition, "p.x" or "k.x". For the test that writes
        // p.xy this is p.x alone, so p.y is left as the comparison made it.
        const std::string place = test.substr(test.find(' ') + 1, 3);
        // With 2 the true value is nonzero but not 1, which matters to a reader that compares with
        // 1: JMPC.ne end, p.x, 1 jumps for both 2 and 0, while with 1 and 0 it jumps only when the
        // comparison was false.
        for (const std::string numbers : {"1, 0", "2, 0"}) {
            const std::string start = "COMPARE." + test + "; CSELECT.selmsb " + place + ", " +
                                      place + ", " + numbers + ";";
            for (const std::string reader :
                 {"JMPC.ne end, $, 0; ADD d, d, d; LABEL end:",
                  "JMPC.ne end, $, 1; ADD d, d, d; LABEL end:", "CSELECT.nz d.x, $, a.z, c.x",
                  "CSELECT.nz d.x, $, 1.0, 0.0", "CSELECT.nz l.x, $, 1.0, 0.0",
                  "CSELECT.nz d.x, $, 0.0, 1.0", "ALL q.z, $"})
                EXPECT_RIGHT(judge, {{start + replaced(reader, "$", place)}});
        }
    }
    // All that looks like a choice between two values, under each shape of a branch.
    const std::string values[][2] = {{"d.x, 0.0", "d.x, 1.0"},
                                     {"d.x, 1.0", "d.x, 0.5"},
                                     {"k.x, 0", "k.x, 1"},
                                     {"k, i", "k, l"},
                                     {"d.x, a.x", "e.x, b.x"}};
    // Going round the conditions instead of trying each one everywhere keeps this at 6 * 5 * 4 =
    // 120 examples, not 360. As 4 shapes and 3 conditions share no factor, each shape still meets
    // all three.
    uint32_t count = 0;
    for (const std::string test :
         {"a.x, b.y", "a.x, 0.0", "0.0, a.y", "i.x, j.y", "i.x, 0", "0u, i.x"})
        for (const auto& [yes, no] : values)
            for (const std::string shape :
                 {"JMPC.$, TEST; MOV NO; JMP end; LABEL yes:; MOV YES; LABEL end:",
                  "JMPC.$, TEST; JMP no; LABEL yes:; MOV YES; JMP end; LABEL no:; MOV NO;"
                  "LABEL end:",
                  "JMPC.$, TEST; MOV NO; LABEL yes:",
                  "JMPC.$, TEST; JMP end; LABEL yes:; MOV YES; LABEL end:"}) {
                // The label comes along with the condition, so "JMPC.$, TEST" turns into "JMPC.lt
                // yes, a.x, b.y".
                const char* condition = std::array{"lt yes", "ne yes", "ge yes"}[count++ % 3];
                std::string code = replaced(replaced(shape, "TEST", test), "$", condition);
                // The capitals keep these placeholders apart from the labels yes and no, which
                // must stay as they are.
                code = replaced(replaced(code, "YES", yes), "NO", no);
                EXPECT_RIGHT(judge, {{code, "", Values::Any, "", count % 2 == 0}});
            }
    for (const auto& family : {comparisonPatterns, branchPatterns})
        EXPECT_EQ(judge.patternsNeverMatched(family), "");
}

}  // namespace
