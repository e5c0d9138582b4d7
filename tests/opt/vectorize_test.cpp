/*
 * Checks the pass that joins instructions doing the same operation on single channels into one
 * that does several at once. Results and operands may first have to move into one register, so
 * many rows expect other registers, or a new one named r0, and readers that follow them there. A
 * row stays unchanged where joining would move an instruction past one that depends on it, or
 * where operation, type or modifiers differ. Each row is a program, the expected code and further
 * declarations; some tests only compare the code, and random shaders close the set.
 */
#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_VEC);

// Four variables of one channel each, so that a join has to bring their results into one register
// first.
constexpr char kScalars[] = "float global x;\nfloat global y;\nfloat global z;\nfloat global w;";

// The joined instruction may stand where the second one stood. In the fourth row MOV p, o.y only
// reads the channel that the first ADD leaves alone, so that ADD can sink below it. In the fifth,
// MOV p, o also reads o.x, which holds the first ADD in place, and o.y, which keeps the second
// from rising. Constants that differ become a vector, such as (1.0 2.0 2.0).
TEST(Vectorize, InOneRegister) {
    // Operands in different registers are brought together if their writers allow it: the loaded
    // t.x moves to s.y, and ADD can then read s.xy. RCP itself is not joined, but its results can
    // go to s.x and s.y so that the two MOV after it become one.
    expectRewrites({kPass},
                   {
                       {"ADD o.x, a.x, b.x; ADD o.y, a.y, b.y", "ADD o.xy, a.xy, b.xy"},
                       {"ADD o.x, a.x, 1.0; ADD o.y, a.y, 2.0; ADD o.z, a.z, 2.0",
                        "ADD o.xyz, a.xyz, (1.0 2.0 2.0)"},
                       {"MUL o.x, a.x, 3.0; MUL o.w, a.y, 3.0", "MUL o.xw, a.xy, 3.0"},
                       {"MOV o, b; ADD o.x, a.x, b.x; MOV p, o.y; ADD o.y, a.y, b.y",
                        "MOV o, b; MOV p, o.y; ADD o.xy, a.xy, b.xy"},
                       {"MOV o, b; ADD o.x, a.x, b.x; MOV p, o; ADD o.y, a.y, b.y"},
                       {"MOV o, b; ADD o.x, o.w, b.x; ADD o.y, o.x, b.y"},
                       {"ADD o.x, a.x, b.x; ADD o.y, a.neg.y, b.y"},
                       {"ADD o.x, a.rtz.x, b.x; ADD o.y, a.y, b.y"},
                       {"ADD on.x, n.ls2.x, n.z; ADD on.y, n.y, n.w"},
                       {"ADD o.x, a.x, b.x; ADD int o.y, int a.y, int b.y"},
                       {"RCP o.x, a.x; RCP o.y, a.y"},
                       {"MUL s.x, a.x, b.x; LOAD t.x, $, 0; ADD o.x, s.x, a.x; ADD o.y, t.x, a.y",
                        "MUL s.x, a.x, b.x; LOAD s.y, $, 0; ADD o.xy, s.xy, a.xy"},
                       {"RCP s.x, a.x; RCP t.x, b.x; MOV o.x, s.x; MOV o.y, t.x",
                        "RCP s.x, a.x; RCP s.y, b.x; MOV o.xy, s.xy"},
                       {"CSELECT.nz o.x, i.x, a.x, b.x; CSELECT.lz o.y, i.y, a.y, b.y"},
                       {"ADD o.x, a.x, b.x; ADD p.y, a.y, b.y"},
                       {"MOV o.x, a.x; EMIT0; MOV o.y, a.y; EMIT0", Rewrite::kUnchanged, kGeometry},
                   });
    // The first row above joins this same code, so it is the option that keeps the pass away.
    expectRewrites({{kPass}, "-VEC:on:bs:1"}, {{"ADD o.x, a.x, b.x; ADD o.y, a.y, b.y"}});
}

// The chip does them by channel.
TEST(Vectorize, WholeNumbersForTheSakeOfOthers) {
    // The products in the first row lead only to addresses of loads, and joining them would gain
    // nothing. In the second they feed I2F and then ADD, which do join, so the products follow.
    expectRewrites(
        {kPass},
        {
            {"AND_BITWISE m, n, 7u; MUL q.x, m.x, 4u; MUL q.y, m.y, 4u; LOAD on.x, $, q.x; "
             "LOAD on.y, $, q.y"},
            {"MUL k.x, i.x, 3; MUL k.y, i.y, 3; I2F s.x, k.x; I2F s.y, k.y; ADD o.x, s.x, a.x; "
             "ADD o.y, s.y, a.y",
             "MUL k.xy, i.xy, 3; I2F s.xy, k.xy; ADD o.xy, s.xy, a.xy"},
        });
}

TEST(Vectorize, Arrays) {
    // Writes both elements before the read, so that k.x, which is 0 or 1, finds a value in either
    // case.
    const std::string head =
        "STARR arr, 0, a; STARR arr, 1, a; AND_BITWISE k.x, i.x, 1; LDARR o.x, float arr.x, k.x; ";
    // Two reads join if they take the same element, by the same register or the same constant, and
    // no store to the array lies between them. The index k.x may well be 1 at run time, but the
    // pass cannot tell that it equals the constant 1.
    expectRewrites(
        {kPass},
        {
            {head + "LDARR o.y, float arr.y, k.x",
             "STARR arr, 0, a; STARR arr, 1, a; AND_BITWISE k.x, i.x, 1; LDARR o.xy, arr.xy, k.x"},
            {head + "STARR arr, 1, b; LDARR o.y, float arr.y, k.x"},
            {head + "LDARR o.y, float arr.y, 1"},
            {"STARR arr, 0, a; STARR arr, 1, b; LDARR o.x, float arr.x, 1; LDARR o.y, float "
             "arr.y, 1",
             "STARR arr, 0, a; STARR arr, 1, b; LDARR o.xy, arr.xy, 1"},
            {"STARR arr, 0, a; STARR arr, 1, b; LDARR o.x, float arr.x, 1; LDARR o.y, float "
             "arr.y, 0"},
        });
}

// In dual-16 mode, which shaders with precisions may run in, each of their channels is there twice.
TEST(Vectorize, IndexesShareWhatAddressRegistersThereAre) {
    // Three indexes in use at the same time, the smallest number that tells the two modes apart.
    const std::string three =
        "AND_BITWISE k, i, 3; MOVA l.x, k.x; MOVA l.y, k.y; MOVA l.z, k.z; LDARR o, table, l.x; "
        "LDARR p, table, l.y; LDARR s, table, l.z; ADD p, p, s";
    // Here l.x is already in use when the other two are made, so the room has to be counted over
    // instructions that are not neighbours.
    const std::string later =
        "AND_BITWISE k, i, 3; MOVA l.x, k.x; LDARR o, table, l.x; XOR_BITWISE k.yz, k.xyz, 1; "
        "MOVA l.y, k.y; MOVA l.z, k.z; LDARR p, table, l.y; LDARR s, table, l.z; ADD p, p, s";
    // A register has four channels. Three indexes fit when each takes one, but with kPrecisions
    // each takes two: a pair fills the register and a third would need six. So the first row
    // expects l.xyz, the second l.xy with l.z apart, and the last l.yz with l.x apart.
    expectRewrites({kPass},
                   {{three,
                     "AND_BITWISE k, i, 3; MOVA l.xyz, k.xyz; LDARR o, table, l.x; LDARR p, table, "
                     "l.y; LDARR s, table, l.z; ADD p, p, s"},
                    {three,
                     "AND_BITWISE k, i, 3; MOVA l.xy, k.xy; MOVA l.z, k.z; LDARR o, table, l.x; "
                     "LDARR p, table, l.y; LDARR s, table, l.z; ADD p, p, s",
                     kPrecisions},
                    // Two that have met leave no room for a third.
                    {later,
                     "AND_BITWISE k, i, 3; MOVA l.x, k.x; LDARR o, table, l.x; XOR_BITWISE k.yz, "
                     "k.yz, 1; MOVA l.yz, k.yz; LDARR p, table, l.y; LDARR s, table, l.z; ADD p, "
                     "p, s",
                     kPrecisions}});
    // Some chips have another register for indexes into uniforms.
    const std::string head = "STARR arr, 0, a; STARR arr, 1, b; AND_BITWISE k, i, 1; ";
    // Both reads go to arr, so their indexes can share a register. The second row below sends one
    // of them to the uniform table instead, and its two MOVA stay apart.
    const std::string loads = "LDARR o, arr, l.x; LDARR p, arr, l.y";
    expectRewrites(
        {{kPass}, "", {TZC_HW_B0_REGISTER}},
        {{head + "MOVA l.x, k.x; MOVA l.y, k.y; " + loads, head + "MOVA l.xy, k.xy; " + loads},
         {head + "MOVA l.x, k.x; MOVA l.y, k.y; LDARR o, arr, l.x; LDARR p, table, "
                 "l.y"}});
}

TEST(Vectorize, ResultsMoveIntoOneRegister) {
    // Once y has moved to x.y, all its readers and its other writers have to follow, as MOV y, 1.0
    // does behind the jump. Two equal sums need no second channel: both readers take x.x. A
    // variable that is written twice for separate uses, like x in the fifth row, gets one channel
    // of r0 for each use. In the last row the additions of 1.0 and 2.0 become one with the
    // constant (1.0 1.0 2.0 2.0).
    expectRewrites({kPass},
                   {
                       {"ADD x, a.x, b.x; ADD y, a.y, b.y; MUL o, x, y",
                        "ADD x.xy, a.xy, b.xy; MUL o, x.x, x.y", kScalars},
                       {"DP3 x, a, b; DP2 y, a, b; FLOOR o.x, x; FLOOR o.y, y",
                        "DP3 x.x, a.xyz, b.xyz; DP2 x.y, a.xy, b.xy; FLOOR o.xy, x.xy", kScalars},
                       {"ADD x, a.x, b.x; ADD y, a.x, b.x; MUL o, x, y",
                        "ADD x.x, a.x, b.x; MUL o, x.x, x.x", kScalars},
                       {"ADD t.x, a.x, b.x; ADD t.y, a.x, b.x; MUL o, t.x, t.y",
                        "ADD t.x, a.x, b.x; MUL o, t.x, t.x"},
                       {"ADD x, a.x, b.x; MUL o, x, a; ADD x, a.y, b.y; MUL p, x, a",
                        "ADD r0.xy, a.xy, b.xy; MUL o, r0.x, a; MUL p, r0.y, a", kScalars},
                       {"ADD x, a.x, b.x; ADD y, a.y, b.y; JMPC.lt l1, i.x, 0; MOV y, 1.0; LABEL "
                        "l1:; MUL o, x, y",
                        "ADD x.xy, a.xy, b.xy; JMPC.lt l1, i.x, 0; MOV x.y, 1.0; LABEL l1:; MUL o, "
                        "x.x, x.y",
                        kScalars},
                       // What a loop changes lives long.
                       {"ADD x, a.x, b.x; ADD y, a.y, b.y; LABEL l1:; ADD y, y, 4.0; JMPC.lt l1, "
                        "y, 9.0; MUL o, x, y",
                        Rewrite::kUnchanged, kScalars},
                       {"MOV t, a; ADD t.x, a.x, b.x; ADD y, a.y, b.y; MUL o, t, y",
                        Rewrite::kUnchanged, kScalars},
                       // Others fill the first one's register.
                       {"MOV t, a; MUL o, t, b; ADD t.xy, a, 1.0; MUL o.xy, o, t; ADD s.xy, a, "
                        "2.0; MUL o.zw, o, s.xyxy",
                        "MOV t, a; MUL o, t, b; ADD r0, a.xyxy, (1.0 1.0 2.0 2.0); MUL o, o, r0"},
                   });
    // VX_ABSDIFF keeps its operands where they are, and instructions with .pack are not joined
    // even within one register.
    expectRewrites({.passes = {kPass}, .isRun = false},
                   {{"ADD x, i.x, 1; ADD y, i.y, 1; VX_ABSDIFF oi, x, y", Rewrite::kUnchanged,
                     "int global x; int global y;"},
                    {"ADD.pack m.x, n.x, 1u; ADD.pack m.y, n.y, 1u; MOV on, m"}});
}

// Two instructions that compute some channels alike, and one that has others of its register
TEST(Vectorize, ResultsThatOverlapMeet) {
    // In the first row s.x and t.x are the same sum, so s.xy holds all results and t is read from
    // there. In the third, t.x is a different sum and goes to s.y; its neighbour t.y, written by a
    // MOV, has to move along to s.z, so that FLOOR can read s.yz.
    expectRewrites({kPass},
                   {
                       {"ADD s.x, a.x, b.x; ADD t.xy, a, b; MUL o.x, s, b; FLOOR p.xy, t",
                        "ADD s.xy, a.xy, b.xy; MUL o.x, s.x, b.x; FLOOR p.xy, s.xy"},
                       {"ADD s.x, a.x, b.x; ADD t.xy, a, b; MUL o.x, s.x, t.x; FLOOR p.x, t.y",
                        "ADD s.xy, a.xy, b.xy; MUL o.x, s.x, s.x; FLOOR p.x, s.y"},
                       {"ADD s.x, a.x, b.x; ADD t.x, a.y, b.y; MOV t.y, b.z; MUL o.x, s, b; FLOOR "
                        "p.xy, t",
                        "ADD s.xy, a.xy, b.xy; MOV s.z, b.z; MUL o.x, s.x, b.x; FLOOR p.xy, s.yz"},
                   });
}

// Many candidates in front of two do not keep these apart.
TEST(Vectorize, LongBlocks) {
    std::string head, shown;
    // The two instructions of each round write the same channel and differ in type, so none of the
    // 200 can join. They only stand between the start of the block and the pair that should.
    for (int i = 0; i < 100; ++i) {
        head += "ADD o.x, a.x, b.x; ADD int o.x, int a.y, int b.y; ";
        shown += "ADD o.x, a.x, b.x; ADD o.x, a.y, b.y; ";
    }
    expectRewrites(
        {kPass}, {{head + "ADD p.x, a.x, b.x; ADD p.y, a.y, b.y", shown + "ADD p.xy, a.xy, b.xy"}});
}

// As calls of a function leave them that were inlined
TEST(Vectorize, StepsThatFollowEachOtherMeet) {
    // The second chain moves up step by step: its DP3 joins the first DP3, then FLOOR joins FLOOR
    // in r0.xy, and both products read from there. This needs a second chain that is independent
    // of the first. In the second row DP3 y, o, a reads o, the end of the first chain, and so
    // cannot rise above it.
    expectRewrites(
        {kPass}, {
                     {"DP3 x, a, b; FLOOR x, x; MUL o, x, a; DP3 y, a, a; FLOOR y, y; MUL p, y, a",
                      "DP3 x.x, a.xyz, b.xyz; DP3 x.y, a.xyz, a.xyz; FLOOR r0.xy, x.xy; MUL o, "
                      "r0.x, a; MUL p, r0.y, a",
                      kScalars},
                     // The second result rests on the first, or would come to wait for a load.
                     {"DP3 x, a, b; FLOOR z, x; MUL o, z, a; DP3 y, o, a; FLOOR w, y; MUL p, w, a",
                      Rewrite::kUnchanged, kScalars},
                     {"LOAD t, $, 0; DP3 x, a, b; FLOOR z, x; MUL o, z, a; DP3 y, t, a; FLOOR w, "
                      "y; MUL p, w, a",
                      Rewrite::kUnchanged, kScalars},
                     // What a writer would overwrite is still wanted.
                     {"MOV y, a.x; DP3 x, a, b; FLOOR z, x; MUL o, z, y; DP3 y, a, a; FLOOR w, y; "
                      "MUL p, w, a",
                      Rewrite::kUnchanged, kScalars},
                 });
}

// Such as the places on both sides of another
TEST(Vectorize, SumsMeetDifferences) {
    // Both forms are a product plus a: a + b is b * 1.0 + a, and a - b is b * -1.0 + a. One MAD
    // with (1.0 1.0 -1.0 -1.0) therefore gives the sums in s.xy and the differences in s.zw, and
    // the reader's t.yxyx becomes s.wzwz. In the third row b + a has its operands the other way
    // round and stays an ADD.
    expectRewrites(
        {kPass},
        {
            {"ADD s.xy, a, b; SUB t.xy, a, b; MUL o, s.xyxy, t.yxyx",
             "MAD s, b.xyxy, (1.0 1.0 -1.0 -1.0), a.xyxy; MUL o, s.xyxy, s.wzwz"},
            {"SUB o.y, a.x, b.y; ADD o.x, a.y, b.z", "MAD o.xy, b.zy, (1.0 -1.0), a.yx"},
            {"SUB o.x, a, b; ADD o.y, a, b; ADD o.z, b, a; SUB o.w, a, b",
             "MAD o.xyw, b.xyw, (-1.0 1.0 -1.0), a.xyw; ADD o.z, b.z, a.z"},
            // An instruction reads one constant register, and integers have no such product.
            {"ADD o.xy, a, u; SUB o.zw, a, u"},
            {"ADD oi.xy, i, i; SUB oi.zw, i, i"},
        });
}

TEST(Vectorize, GatheredVectorsAreShared) {
    // Leaves s.xy as (0.0, a.x), the vector that the rows then gather again in another order or
    // with another sign.
    const std::string head = "MOV s.x, 0.0; MOV s.y, a.x; ";
    // In the first row t.xy is (a.x, 0.0), which is s.yx, so both moves into t can go. In the
    // second it is s with the sign turned, which ADD reads as s.neg. MUL does not take it that
    // way, so in the third row the values get channels of their own, s.zw.
    expectRewrites(
        {kPass},
        {
            {head + "MOV t.y, 0.0; MOV t.x, a.x; ADD o.xy, s, b; MUL p.xy, t, b",
             head + "ADD o.xy, s.xy, b.xy; MUL p.xy, s.yx, b.xy"},
            // A sum can take the opposite.
            {head + "MOV t.x, 0.0; MOV t.y, a.neg.x; ADD o.xy, s, b; ADD p.xy, t, b",
             head + "ADD o.xy, s.xy, b.xy; ADD p.xy, s.neg.xy, b.xy"},
            {head + "MOV t.x, 0.0; MOV t.y, a.neg.x; ADD o.xy, s, b; MUL p.xy, t, b",
             "MOV s.xz, 0.0; MOV s.y, a.x; MOV s.w, a.neg.x; ADD o.xy, s.xy, b.xy; MUL p.xy, s.zw, "
             "b.xy"},
            // The first one has changed by then.
            {"MOV s.x, a.x; MOV s.y, b.x; ADD o.xy, s, b; MOV s.x, a.y; MOV t.x, a.x; MOV t.y, "
             "b.x; ADD p.xy, t, s",
             "MOV s.xz, a.x; MOV s.yw, b.x; ADD o.xy, s.xy, b.xy; MOV s.x, a.y; ADD p.xy, s.zw, "
             "s.xy"},
            // An element of an array stays one.
            {"MOV temp(16).x, a.x; MOV temp(16).y, b.x; ADD o.xy, temp(16), b; MOV t.x, a.x; MOV "
             "t.y, b.x; ADD p.xy, t, b; LDARR v, arr, 1; MUL o.zw, v.xyxy, v.xyxy"},
        });
}

TEST(Vectorize, GatheredVectorsMoveIntoOneRegister) {
    // In the first row s ends as (u.x, b.x, b.y, u.y). The order lets one MOV read u.xy and
    // another b.xy, and the two ADD become one over s and b.xyyz. In the second row both vectors
    // start out equal, but t.y may become 1.0 behind the jump, so t keeps its own channels s.zw
    // instead of sharing s.xy.
    expectRewrites({kPass},
                   {
                       {"MOV s.x, u.x; MOV s.y, b.x; MOV t.x, b.y; MOV t.y, u.y; ADD o.xy, s, b; "
                        "ADD o.zw, t.xxxy, b.xxyz",
                        "MOV s.xw, u.xy; MOV s.yz, b.xy; ADD o, s, b.xyyz"},
                       {"MOV s.x, a.x; MOV s.y, b.x; MOV t.x, a.x; MOV t.y, b.x; JMPC.lt x, i.x, "
                        "0; MOV t.y, 1.0; LABEL x:; ADD o.xy, s, b; MUL p.xy, t, b",
                        "MOV s.xz, a.x; MOV s.yw, b.x; JMPC.lt x, i.x, 0; MOV s.w, 1.0; LABEL x:; "
                        "ADD o.xy, s.xy, b.xy; MUL p.xy, s.zw, b.xy"},
                   });
}

TEST(Vectorize, RandomShaders) {
    expectOnRandomShaders({kPass}, 20);
    // The pass comes twice, so its second run works on the joined code that the first one leaves.
    expectOnRandomShaders({TZC_PASS(TZC_CPP), TZC_PASS(TZC_DCE), kPass, kPass}, 20);
}

}  // namespace
