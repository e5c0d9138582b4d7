/*
 * Checks the pass that replaces one instruction by a simpler one, or by NOP, when its operands
 * allow it. Each row holds a program and the code expected after the pass; a row with one program
 * expects no change. Many of these stand beside a similar row that does change, and so mark where
 * a rule ends. Random shaders follow for what the rows do not name.
 */
#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_SIMP);

// Whole numbers divide toward zero, so -7 / 2 folds to -3 and not to -4.
TEST(Simplify, Folding) {
    expectRewrites({kPass},
                   {
                       {"ADD o.xy, 1.0, 2.0", "MOV o.xy, 3.0"},
                       {"MUL o, vec4(1.0, 1.5, 1.0, 1.5), 2.0", "MOV o, (2.0 3.0 2.0 3.0)"},
                       {"DIV oi, -7, 2", "MOV oi, -3"},
                   });
    // The product that folds above stays with isNewRegAlloc at 0, where its result would need a
    // vector constant.
    expectRewrites({.passes = {kPass},
                    .prepare = [](NUR_Shader* shader) { shader->state->isNewRegAlloc = 0; }},
                   {{"MUL o, vec4(1.0, 1.5, 1.0, 1.5), 2.0"}});
}

// Division by a power of two becomes a shift only for unsigned numbers: 8u gives a shift by 3 and
// 16u a mask of 15, but 12u has no such form. For a signed -7, a division by 8 gives 0 where a
// shift gives -1. A CMOV whose test is constant becomes NOP or MOV: 2 < 1 fails, 1 < 2 holds.
// Constants with a modifier, such as 1.0.neg, are not matched.
TEST(Simplify, Identities) {
    expectRewrites(
        {kPass},
        {
            {"DIV on, n, 8u; MOD m, n, 16u; MOD q, n, 12u",
             "RSHIFT on, n, 3; AND_BITWISE m, n, 15; MOD q, n, 12u"},
            {"DIV oi, i, 8; MOD k, i, 16"},
            {"DIV on, n, 1u; DIV oi, i, 1; DIV o, a, 1.0; DIV p, a, -1.0",
             "MOV on, n; MOV oi, i; MOV o, a; MOV p, a.neg"},
            {"DIV oi, i, -1", "NEG oi, i"},
            {"ADD oi, i.neg, 0", "NEG oi, i"},
            {"SUB o, a, 0.0; SUB oi, 0, i", "MOV o, a; SUB oi, 0, i"},
            {"MUL o, a, 0.0; MUL p, 1.0, a; MAD oi, 0, i, i.y",
             "MOV o, 0.0; MOV p, a; MOV oi, i.y"},
            {"MAD o, a, 1.0, 0.0; MAD oi, 1, i, 0; MAD p, a, 1.0, b",
             "MOV o, a; MOV oi, i; MAD p, a, 1.0, b"},
            {"MOV o, a; CMOV.lt o, 2, 1, b; CMOV.lt p, 1, 2, b", "MOV o, a; NOP; MOV p, b"},
            {"MOV o, a; CMOV.lt o.xy, ivec2(0, 3), 1, b"},
            {"CSELECT.nz o, 1, a, b; CSELECT.lz p, 5, a, b", "MOV o, a; MOV p, b"},
            {"MOV o, a; MOV o.xy, o; MOV o.xy, o.yx; MOV o.x, o.neg; MOV o.sat, o",
             "MOV o, a; NOP; MOV o.xy, o.yx; MOV o.x, o.neg.x; MOV o.sat, o"},
            {"CONVERT o.sat, a; LSHIFT oi, i, 0; AND_BITWISE on, 0xffffffff, n",
             "MOV o.sat, a; MOV oi, i; MOV on, n"},
            {"AND_BITWISE oi, i, 255"},
            {"ADD oi.isat, i, 0"},
            {"CONVERT oi.isat, i", "MOV oi, i"},
            {"ADD oi.isat, 1, 2"},
            {"ADD oi, i.abs, 0"},
            {"ADD on, n.ls2, 0u"},
            {"DIV o, a, 1.0.neg"},
            {"DIV on, n, 8u.neg"},
            {"MUL o, a, 1.0.neg"},
            {"MOV o, a; CMOV.nz o, 1, __undef, b", "MOV o, a; MOV o, b"},
            {"ADD ucvec4 k, i, 0; MOV oi, k"},  // the chip's move cuts nothing off
        });
    // The product is replaced only if it multiplies both results of one PRE_DIV, unmodified.
    // Dividing a.z by -1.0 then leaves a.neg.z.
    expectRewrites({{kPass}, "", {TZC_HW_DIV_TRIG_PI}},
                   {{"PRE_DIV t.xy, a.z, -1.0; MUL o.x, t.y, t.x", "NOP; MOV o.x, a.neg.z"},
                    {"PRE_DIV t.xy, a.z, -1.0; MUL o.x, b.y, t.x"},
                    {"PRE_DIV t.xy, a.z, 1.0; MUL o.x, t.y, b.x"},
                    {"PRE_DIV t.xy, a.z, 1.0; MUL o.x, t.y, t.neg.x"},
                    {"PRE_DIV t.xy, a.z, 1.0; MUL o.x, t.y, t.y"},
                    {"PRE_DIV t.xy, a.z, 1.0; ADD o.x, t.y, t.x"}});
    // A mask of 0xff keeps all bits of a uchar and can go, but not where the result is a uint.
    expectRewrites({.passes = {kPass}, .isRun = false},
                   {
                       {"MUL o.sat1, a, 1.0", "MOV o.sat, a"},
                       {"AND_BITWISE uchar m.x, uchar n.x, 0xff", "MOV m.x, n.x"},
                       {"AND_BITWISE uint m.x, uchar n.x, 0xff"},
                       {"AND_BITWISE ushort m.x, ushort n.x, 0xffff", "MOV m.x, n.x"},
                       {"AND_BITWISE uint m.x, ushort n.x, 0xffff"},
                       {"SWIZZLE uchar_P4 m.x, uchar_P4 n.x, 0x3210, 0", "NOP"},
                       {"SWIZZLE uchar_P4 m.x, uchar_P4 n.x, 0x3210, 3"},
                       {"SWIZZLE uchar_P4 m.x, uchar_P4 n.x, 0x3210, i.x"},
                       {"AND_BITWISE uchar_P4 m.x, uchar_P4 n.x, 0xff"},
                   });
}

TEST(Simplify, RandomShaders) {
    // CPP stands before the pass in both lists, so the pass works on the code that CPP leaves.
    expectOnRandomShaders({TZC_PASS(TZC_CPP), kPass}, 20);
    expectOnRandomShaders({{TZC_PASS(TZC_CPP), kPass}}, 10, 4);
}

}  // namespace
