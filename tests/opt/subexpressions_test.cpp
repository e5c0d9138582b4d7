/*
 * Checks the pass that finds a value computed or loaded before and copies it instead of making it
 * again. In the expected code the second instruction becomes a MOV from the first result, and
 * later readers go to that result directly. Rows that stay as they are show what ends this
 * knowledge: a changed operand, a path that skips the first computation, a store that may reach
 * the loaded bytes, or a barrier. Where isRun is false, the code is compared but not executed.
 * Random shaders at the end look for mistakes that no row foresees.
 */
#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_LCSE);

// Redirected readers can reveal further matches. In the third row t becomes a copy of s, so MAD v,
// t, a, s reads s, a, s; the next MAD reads a, s, s, which is the same product and sum, and
// becomes MOV o, v. Operands may change places in ADD and MUL but not in SUB. Channels count as
// they are read: without a swizzle, s.x takes a.x while t.y takes a.y, so these two sums differ.
TEST(Subexpressions, Arithmetic) {
    // If the first register is overwritten while its value is still wanted, the result gets a new
    // register, shown as r0. After a label a value stays known only if each way there has computed
    // it and no way has changed its operands since. A CMOV is never matched here because it may
    // keep the old content of its target, which differs between s and t. The row with SUB k.x, 1,
    // k.x turns the index from 1 to 0 or back, so the same text reads another element.
    expectRewrites(
        {kPass},
        {
            {"ADD s, a, b; ADD t, b, a; MUL o, t, s", "ADD s, a, b; MOV t, s; MUL o, s, s"},
            {"ADD s, a, b; ADD t, b, u; ADD v, b, a; MUL o, s, t; MOV p, v",
             "ADD s, a, b; ADD t, b, u; MOV v, s; MUL o, s, t; MOV p, s"},
            {"MUL s, a, b; MUL t, b, a; MAD v, t, a, s; MAD o, a, s, s",
             "MUL s, a, b; MOV t, s; MAD v, s, a, s; MOV o, v"},
            {"ADD s.yz, a, b; ADD t.yz, a, b; MOV o, t.yz",
             "ADD s.yz, a.yz, b.yz; MOV t.yz, s.yz; MOV o, s.yz"},
            {"ADD s, a, b; ADD t, a, b; MOV s, a; MUL o, t, s",
             "ADD r0, a, b; MOV t, r0; MOV s, a; MUL o, r0, s"},
            // What has read the renamed result stays known when the old register is overwritten.
            {"ADD s, a, b; MUL v, s, a; ADD t, a, b; MUL p, v, t; MOV s, b; MUL o, t, a",
             "ADD r0, a, b; MUL v, r0, a; MOV t, r0; MUL p, v, r0; MOV s, b; MOV o, v"},
            {"ADD s.sat, a, b; ADD t.sat, a, b; MUL o, t, s",
             "ADD s.sat, a, b; MOV t, s; MUL o, s, s"},
            {"ADD s, a, b; ADD t, a, b; MUL o, t.neg, s", "ADD s, a, b; MOV t, s; MUL o, t.neg, s"},
            {"SUB s, a, b; SUB t, b, a; MUL o, t, s"},
            {"ADD s.x, a, b; ADD t.y, a, b; MUL o, s.x, t.y"},
            {"ADD s.x, a.z, b.w; ADD t.y, b.w, a.z; MUL o, s.x, t.y",
             "ADD s.x, a.z, b.w; MOV t.y, s.x; MUL o, s.x, s.x"},
            {"ADD s, a, b; CALL @f; ADD t, a, b; MUL o, t, s", Rewrite::kUnchanged, kChangesS},
            {"ADD s, a, b; ADD k, ivec4 a, ivec4 b; MOV o, s; MOV oi, k"},
            {"MOV s, a; ADD s, s, b; ADD t, s, b; MUL o, t, s"},
            {"ADD s, a, b; JMPC.lt x, i.x, 0; ADD o, a, b; LABEL x:",
             "ADD s, a, b; JMPC.lt x, i.x, 0; MOV o, s; LABEL x:"},
            // Copies of a function write the same registers.
            {"ADD s, a, b; MUL t, s, s; MOV o, t; MUL s, a, b; MOV p, s; ADD s, a, b; MUL t, s, s; "
             "ADD o, o, t",
             "ADD r0, a, b; MUL t, r0, r0; MOV o, t; MUL s, a, b; MOV p, s; MOV s, r0; ADD o, o, "
             "t"},
            {"ADD s.x, a, b; MOV s.y, a; MOV o, s; MUL s, a, b; ADD s.x, a, b; ADD o, o, s"},
            {"ADD s, a, b; JMPC.lt x, i.x, 0; MOV s, a; LABEL x:; ADD o, a, b"},
            {"ADD s, a, b; JMPC.lt x, i.x, 0; MOV p, a; LABEL x:; ADD o, a, b",
             "ADD s, a, b; JMPC.lt x, i.x, 0; MOV p, a; LABEL x:; MOV o, s"},
            {"JMPC.lt x, i.x, 0; ADD s, a, b; LABEL x:; ADD o, a, b"},
            {"JMPC.lt x, i.x, 0; ADD s, a, b; MOV p, s; JMP y; LABEL x:; ADD o, a, b; LABEL y:"},
            // A loop may change what it reads at its top
            {"MOV k.x, 0; MOV t, a; ADD s, t, b; LABEL x:; ADD o, t, b; ADD k.x, k.x, 1; JMPC.lt "
             "x, k.x, 3; MOV p, s",
             "MOV k.x, 0; MOV t, a; ADD s, t, b; LABEL x:; MOV o, s; ADD k.x, k.x, 1; JMPC.lt x, "
             "k.x, 3; MOV p, s"},
            {"MOV k.x, 0; MOV t, a; ADD s, t, b; LABEL x:; ADD o, t, b; MOV t, u; ADD k.x, k.x, 1; "
             "JMPC.lt x, k.x, 3; MOV p, s"},
            // also by code that it only leads to
            {"MOV k.x, 0; MOV t, a; ADD s, t, b; LABEL x:; ADD o, t, b; ADD k.x, k.x, 1; LABEL y:; "
             "JMPC.gt z, k.x, 2; JMPC.eq x, k.x, 4; LABEL w:; MOV t, u; ADD k.x, k.x, 1; JMPC.lt "
             "y, k.x, 8; LABEL z:; MOV p, s"},
            {"ADD t, a, b; ADD temp(15), a, b; STARR arr, 1, b; AND_BITWISE k.x, i.x, 1; LDARR o, "
             "arr, k.x",
             "ADD t, a, b; MOV arr, t; STARR arr, 1, b; AND_BITWISE k.x, i.x, 1; LDARR o, arr, "
             "k.x"},
            {"ADD t, a, b; ADD temp(19), a, b; AND_BITWISE k.x, i.x, 0; LDARR o, one, k.x",
             "ADD t, a, b; MOV one, t; AND_BITWISE k.x, i.x, 0; LDARR o, one, k.x",
             "vec4[1] global one;"},
            {"AND_BITWISE k.x, i.x, 3; ADD temp(16), a, b; MOV arr[k.x], u; ADD o, a, b"},
            {"ADD o, a, b; EMIT0; ADD o, a, b; EMIT0", Rewrite::kUnchanged, kGeometry},
            {"AND_BITWISE k.x, i.x, 1; ADD s, table[k.x], a; SUB k.x, 1, k.x; ADD t, table[k.x], "
             "a; "
             "MUL o, s, t"},
            {"MOV s, a; MOV t, b; CMOV.lt s, a, b, u; CMOV.lt t, a, b, u; ADD o, s, t"},
            {"AND_BITWISE k.x, i.x, 1; MOVA l.x, k.x; LDARR o, table, l.x; MOVA int m.x, k.x; "
             "LDARR p, table, int m.x",
             "AND_BITWISE k.x, i.x, 1; MOVA l.x, k.x; LDARR o, table, l.x; LDARR p, table, l.x"},
            {"AND_BITWISE k.x, i.x, 1; MOVA l.x, k.x; LDARR o, table, l.x; MOVA l.x, k.x; LDARR p, "
             "table, l.x"},
            // An output keeps its register, so a later reader cannot have the sum from there.
            {"ADD p, a, b; ADD s, a, b; MOV p, a; ADD o, s, b",
             "ADD p, a, b; MOV s, p; MOV p, a; ADD o, s, b"},
        });
    // The same two sums do change under the plain options of the pipeline test, so it is opts:1
    // that holds the pass back.
    expectRewrites({{kPass}, "-LCSE:opts:1"}, {{"ADD o, a, b; ADD p, a, b"}});
}

// A store ends what is known of a load only if their bytes may overlap. The load at 4u reads bytes
// 4 to 7. Storing the four words of n at 32u writes bytes 32 to 47 and leaves it known; storing
// them at 0u writes bytes 0 to 15 and does not. An address computed into l.x, an atomic operation
// or a barrier ends it too.
TEST(Subexpressions, Loads) {
    // The three rows with a STORE to other_BaseAddr in an ordinary shader differ in set and
    // binding alone. At set 0 and binding 0 the store counts as one into the buffer of $; a
    // different set or a different binding is enough to keep the two apart. Addresses are compared
    // by value: m.y and m.z are both n.x & 3u, so the loads at m.y.ls2 and m.z.ls2 are one. Loads
    // through a volatile address are not joined.
    expectRewrites(
        {kPass},
        {
            {"LOAD m.y, $, 4u; LOAD on.x, $, 4u", "LOAD m.y, $, 4u; MOV on.x, m.y"},
            {"LOAD m.x, $, 4u; STORE q, $, 32u, n; LOAD on.x, $, 4u",
             "LOAD m.x, $, 4u; STORE q, $, 32u, n; MOV on.x, m.x"},
            {"LOAD m.x, $, 4u; STORE q, $, 0u, n; LOAD on.x, $, 4u"},
            {"LOAD m.x, $, 4u; ATOMADD q.x, $, 4u, 1u; LOAD on.x, $, 4u"},
            {"LOAD m.x, $, 4u; BARRIER; LOAD on.x, $, 4u"},
            {"LOAD m.x, $, 4u; ADD l.x, int $, 4; STORE q.x, uint l.x, 0u, n.x; LOAD on.x, $, 4u"},
            {"LOAD m.x, $, 4u; STORE q.x, other_BaseAddr, 4u, n.x; LOAD on.x, $, 4u",
             Rewrite::kUnchanged,
             "struct Words buffer layout(std430 set=0 binding=0) other;\n"
             "uint storage block_addr other_BaseAddr;\n"},
            {"LOAD m.x, $, 4u; STORE q.x, other_BaseAddr, 4u, n.x; LOAD on.x, $, 4u",
             "LOAD m.x, $, 4u; STORE q.x, other_BaseAddr.x, 4u, n.x; MOV on.x, m.x",
             "struct Words buffer layout(std430 set=1 binding=0) other;\n"
             "uint storage block_addr other_BaseAddr;\n"},
            {"LOAD m.x, $, 4u; STORE q.x, other_BaseAddr, 4u, n.x; LOAD on.x, $, 4u",
             "LOAD m.x, $, 4u; STORE q.x, other_BaseAddr.x, 4u, n.x; MOV on.x, m.x",
             "struct Words buffer layout(std430 set=0 binding=1) other;\n"
             "uint storage block_addr other_BaseAddr;\n"},
            // What is read at a distance from the start lies in the same buffer.
            {"ADD m.y, $, 4u; LOAD m.x, m.y, 0u; STORE q.x, other_BaseAddr, 4u, n.x; LOAD on.x, "
             "m.y, 0u",
             "ADD m.y, $, 4u; LOAD m.x, m.y, 0u; STORE q.x, other_BaseAddr.x, 4u, n.x; MOV on.x, "
             "m.x",
             "struct Words buffer layout(std430 set=0 binding=1) other;\n"
             "uint storage block_addr other_BaseAddr;\n"},
            {"ADD m.y, $, 4u; LOAD m.x, m.y, 0u; STORE q.x, $, 4u, n.x; LOAD on.x, m.y, 0u"},
            {"AND_BITWISE m.y, n.x, 3u; LOAD m.x, $, m.y.ls2; AND_BITWISE m.z, n.x, 3u; LOAD on.x, "
             "$, m.z.ls2",
             "AND_BITWISE m.y, n.x, 3u; LOAD m.x, $, m.ls2.y; MOV m.z, m.y; MOV on.x, m.x"},
            {"LOAD m.x, alive_BaseAddr, 4u; LOAD on.x, alive_BaseAddr, 4u", Rewrite::kUnchanged,
             "struct Words buffer layout(std430 set=0 binding=1) alive;\n"
             "uint storage block_addr volatile alive_BaseAddr;\n"},
            // A kernel's pointers may lead into one buffer.
            {"LOAD m.x, $, 4u; STORE q.x, other_BaseAddr, 4u, n.x; LOAD on.x, $, 4u",
             Rewrite::kUnchanged,
             "CL:compute\n"
             "struct Words buffer layout(std430 set=0 binding=1) other;\n"
             "uint storage block_addr other_BaseAddr;\n"},
        });
}

// Its first test may have found that another thread has not written yet.
TEST(Subexpressions, ALoopThatMayBeWaitingLoadsAnew) {
    // Loads the word once before the loop, so that each row has an earlier value which the load
    // inside could take.
    const std::string start = "LOAD m.x, $, 4u; LABEL x:; ";
    // In the first four rows nothing but the loaded word decides whether the loop ends. With m.x
    // in its place, a first value of 0 would make JMPC.eq x, q.x, 0u jump back for good. The last
    // loop also counts n.x up and so ends by itself, which allows the copy. Nothing in these
    // programs writes the word, so a run might not end either.
    expectRewrites(
        {.passes = {kPass}, .isRun = false},
        {{start + "LOAD q.x, $, 4u; JMPC.eq x, q.x, 0u; MOV on.x, m.x"},
         {start + "LOAD q.x, $, 4u; JMPC.eq x, q.x, n.x; MOV on.x, m.x"},
         {start + "LOAD q.x, $, 4u; AND_BITWISE n.x, q.x, 1u; JMPC.eq x, n.x, 0u; MOV on.x, m.x"},
         {start + "LOAD q.x, $, 4u; JMPC.ne y, q.x, 0u; JMP x; LABEL y:; MOV on.x, m.x"},
         {start + "ADD n.x, n.x, 1u; LOAD q.x, $, 4u; JMPC.lt x, n.x, q.x; MOV on.x, m.x",
          start + "ADD n.x, n.x, 1u; MOV q.x, m.x; JMPC.lt x, n.x, m.x; MOV on.x, m.x"}});
}

// A byte and packed ones all go to one channel.
TEST(Subexpressions, LoadsOfPackedVectors) {
    const std::string declared =
        "CL:compute\nuchar global byte;\nuchar_P2 global two;\nuchar_P4 global four;";
    // Both loads start at byte 4 and write a single channel, yet they take different numbers of
    // bytes. The stored word has four unlike bytes, so a copy of byte or two in place of four
    // would lose some of them and show in the word stored at 32u.
    expectRewrites({kPass}, {
                                {"STORE q.x, $, 4u, 0x01020384; LOAD byte, $, 4u; LOAD four, $, "
                                 "4u; STORE q.x, $, 32u, uint four.x",
                                 Rewrite::kUnchanged, declared},
                                {"STORE q.x, $, 4u, 0x01020384; LOAD two, $, 4u; LOAD four, $, 4u; "
                                 "STORE q.x, $, 32u, uint four.x",
                                 Rewrite::kUnchanged, declared},
                            });
}

TEST(Subexpressions, FunctionsAndTextures) {
    // Two samplers that differ in their binding alone, for a row in which the coordinates are
    // equal but the texture is not.
    const std::string declared =
        "sampler2D uniform layout(set=0 binding=1) tex;\n"
        "sampler2D uniform layout(set=0 binding=2) other;";
    // The operation is part of the match: LOG2, SINPI and COSPI all read a.x, and each repeats
    // only its own kind. Two TEXLD are one if sampler, coordinates and further operands agree;
    // a.yx for a.xy, or a bias on one of them, keeps them apart.
    expectRewrites(
        {kPass},
        {
            {"LOG2 s.x, a.x; SINPI s.y, a.x; COSPI s.z, a.x; LOG2 t.x, a.x; SINPI t.y, a.x; COSPI "
             "t.z, a.x; MUL o.xyz, s.xyz, t.xyz",
             "LOG2 s.x, a.x; SINPI s.y, a.x; COSPI s.z, a.x; MOV t.x, s.x; MOV t.y, s.y; MOV t.z, "
             "s.z; MUL o.xyz, s.xyz, t.xyz"},
            {"TEXLD s, tex, a.xy; TEXLD t, tex, a.xy; ADD o, s, t",
             "TEXLD s, tex, a.xy; MOV t, s; ADD o, s, s", declared},
            {"TEXLD s, tex, a.xy; TEXLD t, other, a.xy; TEXLD u, tex, a.yx; ADD o, s, t; ADD p, o, "
             "u",
             Rewrite::kUnchanged, declared},
            {"TEXLD s, tex, a.xy; TEXLD t, tex, a.xy, [bias, b.x]; ADD o, s, t",
             Rewrite::kUnchanged, declared},
            // A texture may lie where an image or a buffer is written.
            {"TEXLD s, tex, a.xy; STORE q, $, 32u, n; TEXLD t, tex, a.xy; ADD o, s, t",
             Rewrite::kUnchanged, declared},
        });
}

// In these rows the place of the store is wider or less certain than a constant offset suggests,
// so the load is made again.
TEST(Subexpressions, LoadsBesideStoresThatMayReachThem) {
    // The stored uvec8 takes 32 bytes from 16u, bytes 16 to 47, and so covers the load at 32u
    // although it starts below it. The offset 32u.neg is not the 32 that its digits show. The
    // element others[k.x] may be any block, the one that $ leads to included.
    expectRewrites(
        {.passes = {kPass}, .isRun = false},
        {
            {"LOAD m.x, $, 32u; STORE uvec8 temp(300), $, 16u, uvec8 temp(310); LOAD on.x, $, 32u"},
            {"LOAD m.x, $, 4u; STORE q, $, 32u.neg, n; LOAD on.x, $, 4u"},
            {"LOAD m.x, $, 4u; STORE q.x, others[k.x], 4u, n.x; LOAD on.x, $, 4u",
             Rewrite::kUnchanged, "uint[2] storage block_addr others;"},
            {"ADD m.y, others[k.x], 4u; LOAD m.x, m.y, 0u; STORE q.x, others, 4u, n.x; LOAD on.x, "
             "m.y, 0u",
             Rewrite::kUnchanged, "uint[2] storage block_addr others;"},
        });
}

// A store reaches no input.
TEST(Subexpressions, LoadsOfAttributes) {
    // The value 7 is the highest that the pipeline test draws for this field. The store at 0u
    // would end what is known of a buffer load at the same place, but not of an attribute.
    expectRewrites(
        {.passes = {kPass}, .options = "-LCSE:opts:7", .isRun = false},
        {{"ATTR_LD s, corner, 1, 0; STORE q, $, 0u, n; ATTR_LD t, corner, 1, 0; ADD o, s, t",
          "ATTR_LD s, corner, 1, 0; STORE q, $, 0u, n; MOV t, s; ADD o, s, s",
          kGeometry + std::string("\nvec4[3] in layout(location=8) corner;")}});
}

TEST(Subexpressions, RandomShaders) {
    // CPP runs first and replaces copied operands, so that sums which differ only in the names of
    // copies can match.
    expectOnRandomShaders({TZC_PASS(TZC_CPP), kPass}, 30);
}

}  // namespace
