/*
 * Feeds short shader texts to the passes that remove copies and compares the code they leave with
 * an expected text. An entry of expectRewrites holds the code before, the code after and, where
 * needed, extra declarations; an entry with a single text or kUnchanged holds a copy that has to
 * stay. Those entries mark the limits of the passes: a source that changes too early, a type that
 * differs, a second reader. Where a table does not fit, a test builds its own shader, runs judge
 * on it and then looks at the function text or the number of functions.
 */
#include "opt/judge.h"

namespace {

// Works between jumps: a copy that is read after a JMPC stays as it is here, while kPass carries
// it across.
const tzc::Pass kInBlocks = TZC_PASS(TZC_SCPP);
const tzc::Pass kPass = TZC_PASS(TZC_CPP);

// A reader takes the source of the move, with both channel orders combined: t.xy holds a.xy, so
// t.yx becomes a.yx. When t.x comes from a.x and t.y from b.x, a reader of both channels keeps t,
// because one operand can name only one source.
TEST(BlockCopies, Rewrites) {
    // A move of a computed scalar can turn into a second computation, as ADD s.x, a.x, b.x is
    // repeated for t.x. This needs sources that still hold their old values. ADD s.x, s.x, a.x has
    // overwritten its own source and a repeat would add a.x twice, so there just the reader
    // changes from t.x to s.x.
    expectRewrites(
        {kInBlocks},
        {
            {"MOV t.xy, a; ADD o.xy, t.yx, b", "MOV t.xy, a.xy; ADD o.xy, a.yx, b.xy"},
            {"MUL s, a, a; MOV t.x, s.x; ADD s.x, s.x, b.x; ADD o, t.x, s"},
            {"MOV t.x, a.x; MOV t.y, b.x; MOV o.xy, t"},
            {"MOV t.x, a.x; MOV t.y, b.x; MOV p, t.x", "MOV t.x, a.x; MOV t.y, b.x; MOV p, a.x"},
            {"MOV t, a; JMPC.lt x, i.x, 0; MOV o, t; LABEL x:"},
            {"MOV t, a.neg; ADD o, t, b"},
            {"MOV t, a; MUL p, t, t; JMPC.lt x, i.x, 0; MOV t, b; LABEL x:; MOV o, t"},
            {"ADD s.x, a.x, b.x; MOV t.x, s.x; MUL o, s.x, t.x",
             "ADD s.x, a.x, b.x; ADD t.x, a.x, b.x; MUL o, t.x, t.x"},
            {"ADD s.x, s.x, a.x; MOV t.x, s.x; MUL o, s.x, t.x",
             "ADD s.x, s.x, a.x; MOV t.x, s.x; MUL o, s.x, s.x"},
            {"RSHIFT k.x, i.x, 2; MOV l.x, k.x; ADD oi.x, l.x, i.x",
             "RSHIFT k.x, i.x, 2; RSHIFT l.x, i.x, 2; ADD oi.x, l.x, i.x"},
            {"MUL k.x, i.x, i.y; MOV l.x, k.x; SUB m.x, n.x, n.y; MOV q.x, m.x; ADD oi.x, l.x, "
             "i.x; "
             "ADD on.x, q.x, n.x",
             "MUL k.x, i.x, i.y; MUL l.x, i.x, i.y; SUB m.x, n.x, n.y; SUB q.x, n.x, n.y; ADD "
             "oi.x, "
             "l.x, i.x; ADD on.x, q.x, n.x"},
            {"ADD s.sat.x, a.x, b.x; MOV t.x, s.x; MUL o, s.x, t.x",
             "ADD s.sat.x, a.x, b.x; MOV t.x, s.x; MUL o, s.x, s.x"},
            {"MOV o, a; MOV t, o; EMIT0; MOV o, t; EMIT0", Rewrite::kUnchanged, kGeometry},
            {"MOV half t.x, a.x; ADD o.x, t.x, b.x"},
            {"MUL c, a, b; MOV t, c; ADD o, t, a", "MUL c, a, b; MOV t, c; ADD o, c, a",
             "vec4 mp global c;"},
            {"MUL c, a, b; MOV t, c; ADD oi, ivec4 t, i", Rewrite::kUnchanged, "vec4 mp global c;"},
            {"ADD s.x, corners[1].x, b.x; MOV t.x, s.x; MUL o, s.x, t.x",
             "ADD s.x, corners[1].x, b.x; MOV t.x, s.x; MUL o, s.x, s.x",
             std::string(kGeometry) + "\nvec4[3] in per_vertex layout(location=9) corners;"},
        });
}

// The move disappears once its readers take the source, even past a jump, if the source has the
// same value on every path to them. With MOV s, b behind a JMPC, s may have changed when ADD reads
// t, so t has to stay.
TEST(Copies, Forward) {
    // Constants are picked by the channel that is written. For p.yz, t.wwxx reads w in y and x in
    // z, which gives (4.0 1.0). A read in another type keeps the bits, so 1.0 read as ivec4
    // becomes 1065353216, or 0x3F800000. The array arr starts at temp(15), so a move into that
    // register writes arr[0] and must survive while LDARR reads the array.
    expectRewrites(
        {{kPass}, "-CPP:opts:1"},
        {
            {"MOV t.xy, a.yx; DP2 o.x, t.xy, b.xy", "DP2 o.x, a.yx, b.xy"},
            {"MOV t, 2.0; JMPC.lt x, i.x, 0; MUL o, t, a; LABEL x:",
             "JMPC.lt x, i.x, 0; MUL o, 2.0, a; LABEL x:"},
            {"MOV t, vec4(1.0, 2.0, 3.0, 4.0); MUL o, t.z, a; ADD p.yz, t.wwxx, a",
             "MUL o, 3.0, a; ADD p.yz, (4.0 1.0), a.yz"},
            {"MOV t, 1.0; MOV oi, ivec4 t", "MOV oi, 1065353216"},
            {"MOV k, i; ADD o, vec4 k, b"},
            {"MUL s, a, a; MOV t, s; JMPC.lt x, i.x, 0; MOV p, b; LABEL x:; ADD o, t, s",
             "MUL s, a, a; JMPC.lt x, i.x, 0; MOV p, b; LABEL x:; ADD o, s, s"},
            {"MUL s, a, a; MOV t, s; JMPC.lt x, i.x, 0; MOV s, b; LABEL x:; ADD o, t, s"},
            {"MUL s, a, a; MOV t, s; MOV k.x, 0; LABEL x:; ADD o, t, b; CALL @f; ADD k.x, k.x, 1; "
             "JMPC.lt x, k.x, 3",
             Rewrite::kUnchanged, kChangesS},
            {"MUL v, a, a; MOV v.xy, v.yx; ADD o.xy, v.neg, b; ADD p.xy, v, b"},
            {"MOV t.sat, 2.0; ADD o, t, a"},
            {"MOV copy, tex; TEXLD o, copy, a.xy", "TEXLD o, tex, a.xy",
             "sampler2D uniform tex;\nsampler2D global copy;"},
            {"MOV t, a; ADD o, t.neg, b"},
            {"MOV half t, half 1.0; ADD o, a, t.x"},
            {"MOV temp(15), a; MOV temp(16), b; AND_BITWISE k.x, i.x, 1; MOV t, arr[k.x]; MOV "
             "temp(15), u; ADD o, t, b"},
            {"MUL s, a, a; MOV k.x, 0; LABEL x:; MOV t, s; JMPC.lt y, i.x, 0; MOV p, b; LABEL y:; "
             "ADD s, s, b; ADD o, t, s; ADD k.x, k.x, 1; JMPC.lt x, k.x, 3"},
            {"MOV o, a; MOV t, o; EMIT0; MOV o, t; EMIT0", Rewrite::kUnchanged, kGeometry},
            {"MUL s, a, a; MOV temp(15), s; LDARR o, arr, 0"},
            {"MOV temp(15), 2.0; LDARR o, arr, 0"},
            {"MOV temp(15), a; MOV k, 0; LDARR o, arr, ivec4 k", "MOV arr, a; LDARR o, arr, 0"},
            // a copy from an earlier call of the same function
            {"MOV s, a; MOV k.x, 1; CALL @f; MOV s, b; MOV k.x, 0; CALL @f", Rewrite::kUnchanged,
             "function @f(void)() {\nJMPC.eq x, k.x, 0\nMOV t, s\nLABEL x:\nADD o, t, 1.0\nRET\n}"},
            {"MUL s, a, a; MOV k.x, 0; LABEL x:; ADD o, t, b; MOV t, s; ADD s, s, a; ADD k.x, k.x, "
             "1; JMPC.lt x, k.x, 3"},
            {"MOV half t.x, a.x; ADD o.x, t.x, b.x"},
            {"MOV h, a; ADD oi, h, i", Rewrite::kUnchanged, "ivec4 mp global h;"},
            {"MOV k, given; SUBSAT oi, i, k", Rewrite::kUnchanged, "ivec4 uniform given;"},
            {"MUL s, a, a; MOV t, s; ADD s, s, b; JMPC.lt x, i.x, 0; ADD o, t, s; LABEL x:"},
            {"MOV k, a; ADD oi, k, i", "ADD oi, a, i"},
            {"MOV o, a; MOV t, o; EMIT0; JMPC.lt x, i.x, 0; MOV o, t; LABEL x:; EMIT0",
             Rewrite::kUnchanged, kGeometry},
        });
}

// Between the move and its reader the index may change, and the element with it.
TEST(Copies, ElementOfAnIndexIsReadOnceAndNearby) {
    // The first entry has one reader in the same block and no write to k.x before it, so the
    // reader may take the element. The others each break one condition: k.x is set to 0 in
    // between, a jump lies in between, or two instructions read t and the indexed read would be
    // done twice.
    expectRewrites({{kPass}, "-CPP:opts:1"},
                   {
                       {"AND_BITWISE k.x, i.x, 3; MOV t, table[k.x]; ADD o, t, b",
                        "AND_BITWISE k.x, i.x, 3; ADD o, table, b"},
                       {"AND_BITWISE k.x, i.x, 3; MOV t, table[k.x]; MOV k.x, 0; ADD o, t, b"},
                       {"AND_BITWISE k.x, i.x, 3; MOV t, table[k.x]; JMPC.lt x, i.x, 0; MOV k.x, "
                        "0; ADD o, t, b; LABEL x:"},
                       {"AND_BITWISE k.x, i.x, 3; MOV t, table[k.x]; ADD o, t, b; ADD p, t, a"},
                   });
}

// An instruction of the chip has little room for a number, and takes it in one type.
TEST(Copies, NumbersMustFitTheChipsInstructions) {
    // The limit for an unsigned number lies between 500000u, which goes into the ADD, and 600000u,
    // which keeps its move. Four different numbers in one vector stay in a register too, and so
    // does a number read in another type, such as 1.5 read as ivec4.
    expectRewrites({{kPass}, "-CPP:opts:1"},
                   {
                       {"MOV k, -5; ADD oi, i, k", "ADD oi, i, -5"},
                       {"MOV m, 500000u; ADD on, n, m", "ADD on, n, 500000u"},
                       {"MOV m, 600000u; ADD on, n, m"},
                       {"MOV k, 5; SUBSAT oi, i, k"},
                       {"MOV t, 1.5; ADD oi, i, ivec4 t"},
                       {"MOV k, 1; ADD o, a, vec4 k"},
                       {"MOV t, vec4(1.0, 2.0, 3.0, 4.0); ADD o, t, a"},
                   },
                   NUR_LEVEL_LOW_LOWERED);
}

TEST(Copies, StoresTakeConstantsAsNumbers) {
    // The value to be stored becomes the number 5u itself, and the move that held it goes away.
    expectRewrites({{kPass}}, {{"MOV m, 5u; STORE q, $, 16u, m", "STORE q, $, 16u, 5u"}}, 4);
}

TEST(Copies, CopyOfUniformsIsReadInPlace) {
    // The copy of 64u bytes covers four vectors of 16 bytes. As arr starts at temp(15), temp(17)
    // is its element 2 and is read from table[2] instead. A copy of the global brr stays, for it
    // is not a uniform. In the last entry the reader goes through two copies back to table, and
    // both copies disappear.
    expectRewrites(
        {.passes = {kPass}, .isRun = false},
        {{"COPY arr, table, 64u; AND_BITWISE k.x, i.x, 3; LDARR o, arr, k.x; ADD p, temp(17), a",
          "AND_BITWISE k.x, i.x, 3; LDARR o, table, k.x; ADD p, table[2], a"},
         {"COPY arr, brr, 64u; LDARR o, arr, i.x", Rewrite::kUnchanged, "vec4[4] global brr;"},
         {"COPY arr, table, 64u; COPY brr, arr, 64u; LDARR o, brr, i.x", "LDARR o, table, i.x",
          "vec4[4] global brr;"}});
    // COPY reads arr as a whole, so the move into temp(15), its first element, has to stay for it,
    // even if the value is a plain number. The remaining entries keep an index in its register,
    // whether it is undefined, comes from a uniform or comes from an array element.
    for (const tzc::Pass& pass : {kInBlocks, kPass})
        expectRewrites({.passes = {pass}, .isRun = false},
                       {{"MOV temp(15), a; COPY brr, arr, 64u; LDARR o, brr, i.x",
                         Rewrite::kUnchanged, "vec4[4] global brr;"},
                        {"MOV temp(15), 2.0; COPY brr, arr, 64u; LDARR o, brr, i.x",
                         Rewrite::kUnchanged, "vec4[4] global brr;"},
                        {"MOV k, __undef; LDARR o, arr, k.x"},
                        {"MOV k.x, given.x; STARR arr, k.x, a; LDARR o, arr, k.x",
                         Rewrite::kUnchanged, "ivec4 uniform given;"},
                        {"MOV l.x, numbers[k.x].x; LDARR o, arr, l.x", Rewrite::kUnchanged,
                         "ivec4[4] global numbers;"},
                        {"COPY arr, table[k.x], 64u; LDARR o, arr, i.x"}});
    // The matrix m4 starts at temp(60), so temp(61) is a part of what COPY writes. The read of
    // that part keeps the copy alive.
    expectRewrites({{kPass}, "-CPP:opts:2", {}, nullptr, false},
                   {{"COPY m4, given, 64u; MOV o, temp(61)", Rewrite::kUnchanged,
                     "mat4 global m4 ==> temp(60);\nmat4 uniform given;"}});
    // The read of first[0] goes to table, yet the COPY stays, unlike in the first table above
    // where it vanishes. The write to last[1] has to survive as well.
    expectRewrites({.passes = {kPass}, .isRun = false, .prepare = joinMembers},
                   {{"COPY first, table, 64u; MOV p, first[0]; MOV last[1]{r3.<0}, a",
                     "COPY first, table, 64u; MOV p, table; MOV last[1], a", kMembers}});
}

TEST(Copies, VisionInstructionsTakeWhatTheyCanRead) {
    // The order yxzw cannot be read by the vision instruction directly, so no pass may put i.yxzw
    // in place of k.
    for (const tzc::Pass& pass : {kInBlocks, kPass, TZC_PASS(TZC_TEMPFOLD)})
        expectRewrites({.passes = {pass}, .isRun = false},
                       {{"MOV k, i.yxzw; VX_ABSDIFF oi, k, i"}});
    // A repeated last channel is allowed: i.xxxx is taken as i.x and i.xyzz as i.xyz. A number may
    // replace the last operand but not the first one, and a result of a vision instruction still
    // reaches the output oi through its move.
    expectRewrites({.passes = {kPass}, .isRun = false},
                   {
                       {"MOV k, i.xxxx; VX_ABSDIFF oi, k, i", "VX_ABSDIFF oi, i.x, i"},
                       {"MOV k, i.xyzz; VX_ABSDIFF oi, k, i", "VX_ABSDIFF oi, i.xyz, i"},
                       {"MOV k, i; VX_ABSDIFF oi, k<T256Hi>, i<T256Lo>"},
                       {"MOV k, 3; VX_ABSDIFF oi, k, i"},
                       {"MOV k.x, 3; VX_ABSDIFF oi, i, i, k.x", "VX_ABSDIFF oi, i, i, ?"},
                       {"MOV k, 3; VX_MULSHIFT oi, i, i, i, k", "VX_MULSHIFT oi, i, i, i, ?"},
                       {"VX_ABSDIFF k, i, i; MOV oi, k"},
                   });
}

// Their operands lie side by side in a channel, and their numbers too.
TEST(Copies, PackedOperationsKeepTheirForm) {
    const char* bytes = "uchar_P4 global c;\nuchar_P4 global d;\nuchar_P4 global e;";
    // For a plain ADD the pass within blocks may repeat the computation in place of the move. A
    // packed one must not be repeated that way, so MOV e, d stays.
    expectRewrites(
        {.passes = {kInBlocks}, .isRun = false},
        {{"ADD.pack d, c, c; MOV e, d; LABEL x:; CONVERT on, e", Rewrite::kUnchanged, bytes}});
    // A plain 3u is one number for the whole channel, while the packed ADD reads several values
    // from it, so m.x stays.
    expectRewrites(
        {.passes = {kPass}, .isRun = false},
        {{"MOV m.x, 3u; ADD.pack d, c, m.x; CONVERT on, d", Rewrite::kUnchanged, bytes}});
}

TEST(Copies, Backward) {
    // Between the computation and the move nobody may need the old value of the target. In the
    // entry with MUL p, s, s, writing s early would change p, and with EMIT0 in between, the first
    // vertex would get the wrong o. CMOV leaves channels alone where its condition fails, so
    // writing to o directly would keep a there and not the old t.
    expectRewrites(
        {{kPass}, "-CPP:opts:2"},
        {
            {"ADD t.xy, a, b; MOV o.xy, t", "ADD o.xy, a.xy, b.xy"},
            {"ADD t.x, a, b; MUL t.y, a, b; MOV o.xy, t", "ADD o.x, a.x, b.x; MUL o.y, a.y, b.y"},
            {"ADD t.xy, a, b; MOV o.x, t"},
            {"ADD t.x, a, b; MOV o.xy, t"},
            // One number may go to any channel, and who else reads it follows it into a vector.
            {"ADD t.x, a.x, b.x; MOV o.y, t.x", "ADD o.y, a.x, b.x"},
            {"LOAD m.x, $, 0u; RSHIFT q.y, m.x, 16u; MOV q.x, m.x; MOV on.x, m.x; ADD on.yz, "
             "q.xxyy, n",
             "LOAD q.x, $, 0u; RSHIFT q.y, q.x, 16u; MOV on.x, q.x; ADD on.yz, q.xy, n.yz"},
            {"LOAD m.x, $, 0u; MOV q.x, m.x; ADD q.x, q.x, 1u; ADD on.x, q.x, m.x"},
            {"MOV o, a; CMOV.lt t, a, b, b; MOV o, t"},
            {"ATOMADD m.x, $, 0u, 1u; MOV on.x, m.x", "ATOMADD on.x, $, 0u, 1u"},
            {"ADD t, a, b; MOV p, t.neg; MOV o, t"},
            {"ADD t.sat, a, b; MOV o, t"},
            {"MOV s, a.neg; ADD t, a, b; MUL p, s, s; MOV s, t; MUL o, s, s"},
            {"MOV t, a.neg; CMOV.lt t, a, b, b; MOV o, t"},
            {"MOV o, a; ADD t, a, b; EMIT0; MOV o, t; EMIT0", Rewrite::kUnchanged, kGeometry},
            {"ADD t.x, a, b; MOV s.xy, u; MOV s.x, t.x; MOV o.xy, s"},
            {"MOV h, a; MOV oi, h", Rewrite::kUnchanged, "ivec4 mp global h;"},
        });
}

// The vectorizer looks for results that come from the same lanes.
TEST(Copies, VectorsAreComputedInOtherChannelsOnceTheVectorizerHasRun) {
    // The sources turn along with the result. In the first entry o.x comes from t.y, so the ADD
    // into o.x must read a.y and b.y. In the second, lanes z and w of t.yyxy read x and y, so a.xy
    // and (1.0 2.0) keep their order. DP2 always reads two channels, whichever one it writes, so
    // its sources stay a.xy and b.xy.
    const std::vector<Rewrite> rewrites = {
        {"ADD t.xy, a, b; MOV o.xy, t.yx", "ADD o.xy, a.yx, b.yx"},
        {"ADD t.xy, a, vec2(1.0, 2.0); MOV o.zw, t.yyxy", "ADD o.zw, a.xy, (1.0 2.0)"},
        {"ADD t.x, a.y, b.z; MUL t.y, a, b; MOV o.yz, t.yyxx",
         "ADD o.z, a.y, b.z; MUL o.y, a.y, b.y"},
        {"DP2 t.x, a, b; MOV o.y, t.x", "DP2 o.y, a.xy, b.xy"},
    };
    expectRewrites({{kPass}, "-CPP:opts:2"}, rewrites);
    // The loop takes a copy of each entry, since it overwrites the expected text and the table is
    // const. At the middle level the same code must come out untouched.
    for (Rewrite rewrite : rewrites) {
        rewrite.after = Rewrite::kUnchanged;
        expectRewrites({{kPass}, "-CPP:opts:2"}, {rewrite}, NUR_LEVEL_MIDDLE);
    }
    // These stay at any level: t.xx needs one result twice, t.xyz has a channel that the move
    // drops, and in the last entry ADD p still reads t in its old order.
    expectRewrites({{kPass}, "-CPP:opts:2"}, {{"ADD t.xy, a, b; MOV o.xy, t.xx"},
                                              {"ADD t.xyz, a, b; MOV o.xy, t.yx"},
                                              {"ADD t.xy, a, b; MOV o.xy, t.yx; ADD p, t, t"}});
}

TEST(Temporaries, Rewrites) {
    // In the first entry t.y is a.z and t.x is a.y, so t.yx becomes a.zy, and the ADD then writes
    // o directly. A source that is itself computed, like s, is followed just up to the jump: MUL o
    // reads s, but ADD p behind the JMPC keeps t. A swizzled, saturated or still needed result
    // keeps its move too.
    expectRewrites(
        {{TZC_PASS(TZC_TEMPFOLD)}},
        {
            {"MOV t, a.yzwx; MOV s, u; ADD v, t.yx, s; MOV o, v", "ADD o, a.zy, u"},
            {"MOV t, a; MUL o, t, t; DP2 p.x, t, b", "MUL o, a, a; DP2 p.x, a.xy, b.xy"},
            {"MOV t, a; MUL o, t, b; JMPC.lt x, i.x, 0; ADD p, t, b; LABEL x:",
             "MUL o, a, b; JMPC.lt x, i.x, 0; ADD p, a, b; LABEL x:"},
            {"MUL s, a, a; MOV t, s; MUL o, t, s; JMPC.lt x, i.x, 0; ADD p, t, b; LABEL x:",
             "MUL s, a, a; MOV t, s; MUL o, s, s; JMPC.lt x, i.x, 0; ADD p, t, b; LABEL x:"},
            {"LOAD q, $, 16u; MOV m, q; ADD on, m, m", "LOAD m, $, 16u; ADD on, m, m"},
            {"MUL s, a, a; MOV t, s; ADD s, s, b; ADD o, t, s"},
            {"MUL s, a, a; MOV t, s; CALL @f; ADD o, t, s", Rewrite::kUnchanged, kChangesS},
            {"MOV t.x, a; MOV t.y, b; ADD o.xy, t, t"},
            {"ADD t, a, b; MOV o, t; MUL p, t, t"},
            {"ADD t, a, b; MOV o, t.yxzw"},
            {"LOAD q, $, 16u; MOV on, q"},
            {"ADD t, a, b; MOV o.sat, t"},
            {"ADD t.sat, a, b; MOV o, t"},
            {"MOV half t.x, a.x; ADD o.x, t.x, b.x"},
            {"AND_BITWISE k.x, i.x, 3; MOV t, table[k.x]; MOV k.x, 0; ADD o, t, b"},
            {"MOV h, a; MOV oi, h", Rewrite::kUnchanged, "ivec4 mp global h;"},
            {"LOAD h, $, 16u; MOV m, h; ADD on, m, m", "LOAD h, $, 16u; ADD on, h, h",
             "uvec4 mp global h;"},
        },
        4);
}

TEST(Temporaries, RandomShaders) {
    expectOnRandomShaders({{TZC_PASS(TZC_TEMPFOLD)}}, 20, 4);
}

TEST(Copies, LibraryKeepsItsResults) {
    // No instruction reads r after the move to g, but r is an output parameter and belongs to the
    // caller. If the ADD wrote to g instead, the MUL would then destroy the sum and r would never
    // be set.
    const ShaderPtr shader = readShader(R"(
        VK:fragment
        level 4
        vec4 global g;
        function @f(void)(vec4 inparm a, vec4 outparm r) {
            ADD r, a, a
            MOV g, r
            MUL g, g, g
            RET
        })");
    // Taken before judge, because the passes change the shader in place.
    const std::string before = codeOf(shader.get(), "f");
    EXPECT_EQ(judge(shader.get(), {.passes = {kPass, TZC_PASS(TZC_DCE)}, .isRun = false}), "");
    EXPECT_EQ(codeOf(shader.get(), "f"), before);
}

// Nothing defines what it reads, so the chains would not show who reads it.
TEST(Copies, FunctionGoesWithItsLastCall) {
    // JMP x skips the only call, so @f is unreachable. In its body, MUL v reads s between the ADD
    // and MOV s, t, so computing the sum directly in s would be wrong.
    const ShaderPtr shader = smallShader("MOV o, a; JMP x; CALL @f; LABEL x:", R"(
        function @f(void)() {
            ADD t, a, b
            MUL v, s, s
            MOV s, t
            MUL p, s, v
            RET
        })");
    EXPECT_EQ(judge(shader.get(), {kPass}), "");
    // Only the main function is left.
    EXPECT_EQ(tzcBILST_GetNodeCount(&shader->functions), 1u);
}

TEST(Copies, RandomShaders) {
    TZC_CPP_PASS_DATA late = {TZC_CPP_FROM_OUTPUT_PARAMETERS, 1};
    // The pass runs again after dead code is removed, when fewer readers hold a copy back. The
    // settings are passed by address, so late has to live until the call returns.
    expectOnRandomShaders(
        {.passes = {kInBlocks, kPass, TZC_PASS(TZC_DCE), kPass}, .passData = &late}, 25);
    expectOnRandomShaders({{kPass}}, 15, 4);
}

}  // namespace
