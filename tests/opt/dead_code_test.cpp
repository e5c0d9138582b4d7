/*
 * Checks that instructions and channels whose results nobody reads are removed, and that
 * everything with an effect outside the code stays. Channels come first: a write shrinks to the
 * channels still read, and its sources shrink with it. Jumps and loops follow, where the control
 * flow pass clears away the empty branches that dead code removal leaves, and random shaders close
 * the file. As in the other tables, a single text or kUnchanged means that the code must stay as
 * it is.
 */
#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_DCE);

TEST(DeadCode, Channels) {
    // How far a source shrinks depends on the instruction, not just on its result. DP3 into t.y
    // still needs s.xyz, and NORM_DP3 keeps both result channels though only s.x is read. ATOMADD
    // stays without a reader because it changes memory, and the MOV before CMOV stays because CMOV
    // may leave t as it was. Of the two stores to arr, just the one to element 2 is read.
    expectRewrites(
        {kPass}, {
                     {"NOP; MUL s, a, a; ADD t, a, b; MOV o, t.x", "ADD t.x, a.x, b.x; MOV o, t.x"},
                     {"MOV s, a; DP3 t.xy, s, b; MOV o, t.y",
                      "MOV s.xyz, a.xyz; DP3 t.y, s.xyz, b.xyz; MOV o, t.y"},
                     {"MOV t, a; NORM_DP3 s.xy, t; MOV o, s.x",
                      "MOV t.xyz, a.xyz; NORM_DP3 s.xy, t.xyz; MOV o, s.x"},
                     {"MOV t, a; NORM_DP2 s.xy, t; MOV o, s.x",
                      "MOV t.xy, a.xy; NORM_DP2 s.xy, t.xy; MOV o, s.x"},
                     {"MOV t, a; NORM_DP4 s.xy, t; MOV o, s.y"},
                     {"MOV o, a; MOV o.xy, b", "MOV o.zw, a.zw; MOV o.xy, b.xy"},
                     {"LOAD m, $, 0u; MOV on, m.y"},
                     {"MOV t, a; CMOV.lt t, a, b, b; MOV o, t"},
                     {"ADD m, n, 1u; STORE q, $, 0u, m; ATOMADD q.x, $, 16u, n.x"},
                     {"STARR arr, 1, a; STARR arr, 2, b; LDARR o, arr, 2",
                      "STARR arr, 2, b; LDARR o, arr, 2"},
                     {"MOV o, a; MOV p, a; EMIT0; MOV t, b; MOV o, t; EMIT0", Rewrite::kUnchanged,
                      kGeometry},
                     {"AND_BITWISE k.x, i.x, 1; STARR outs, k.x, a; MOV outs[0], b",
                      Rewrite::kUnchanged, "vec4[2] out layout(location=5) outs;"},
                     {"AND_BITWISE k.x, i.x, 1; MOV o, table[k.x]"},
                 });
    // An output normally counts as read at the end, so the flag on p is what makes its write dead.
    expectRewrites(
        {.passes = {kPass},
         .isRun = false,
         .prepare =
             [](NUR_Shader* shader) { findSymbol(shader, "p")->flags |= NUR_SYMFLAG_UNUSED; }},
        {{"MOV o, a; MOV p, b", "MOV o, a"}});
    // A vision instruction may need the whole vector for one channel.
    expectRewrites({.passes = {kPass},
                    .isRun = false,
                    .prepare =
                        [](NUR_Shader* shader) {
                            // Marks k, the third source of VX_CLAMP, as read in full. The result
                            // then shrinks to oi.x and i to i.x, but k and the move that fills it
                            // keep all four channels.
                            tzc::lastInst(shader->mainFunction)->prev->src[2]->flags |=
                                NUR_OPNDFLAG_FULL_READ;
                        }},
                   {{"MOV k, i; VX_CLAMP oi.x, i, i, k", "MOV k, i; VX_CLAMP oi.x, i.x, i.x, k"}});
    // Channels that nobody reads keep no equal instructions apart.
    expectRewrites({kPass, TZC_PASS(TZC_LCSE)},
                   {{"MUL s, a, b; MUL t, a.x, b.x; ADD o, s.x, t.x",
                     "MUL s.x, a.x, b.x; MOV t.x, s.x; ADD o, s.x, s.x"}});
    // The library is linked later.
    expectRewrites({.passes = {kPass}, .isRun = false},
                   {{"VX_ABSDIFF k, i, i; MOV oi, 1"},
                    {"ADD.pack m.xy, n, n; MOV on, m.x"},
                    {"INTRINSIC t, image_store, [image, ivec2(1, 2), a]; MOV o, b",
                     Rewrite::kUnchanged, "image_2d uniform layout(set=0 binding=7) image;"}});
}

TEST(DeadCode, Jumps) {
    // Both arms set only t, which nobody reads, so first the moves die and then the jumps around
    // them have nothing left to skip.
    const char* branch =
        "JMPC.lt x, i.x, 0; MOV t, a; JMP y; LABEL x:; MOV t, b; LABEL y:; MOV o, a";
    // A counter that feeds only itself and its own loop test is dead along with the loop. Once oi
    // reads k.x after the loop, the same loop has to stay.
    expectRewrites(
        {kPass, TZC_PASS(TZC_DCE), TZC_PASS(TZC_CFO)},
        {
            {branch, "MOV o, a"},
            {"MOV k.x, 0; LABEL x:; ADD k.x, k.x, 1; JMPC.lt x, k.x, 9; MOV o, a", "MOV o, a"},
            {"MOV k.x, 0; LABEL x:; ADD k.x, k.x, 1; JMPC.lt x, k.x, 9; MOV oi, k.x"},
            {"MOV s, a; CALL @f; MOV o, s", Rewrite::kUnchanged,
             "function @f(void)() {\nJMP z\nLABEL x:\nADD s, s, 1.0\nRET\nLABEL y:\nADD t, t, "
             "t\nJMP x\nLABEL z:\nADD s, s, 2.0\nJMP y\n}"},
        });
    // A loop without effect is all that the function ends with.
    const ShaderPtr shader = smallShader("MOV s, a; CALL @f; MOV o, s",
                                         "function @f(void)() {\nADD s, s, 1.0\nMOV k.x, 0\nLABEL "
                                         "x:\nADD k.x, k.x, 1\nJMPC.lt x, k.x, 9\n}");
    EXPECT_EQ(judge(shader.get(), {kPass}), "");
    // The label survives because only kPass has run, without the control flow pass that the table
    // above adds.
    EXPECT_EQ(codeOf(shader.get(), "f"), "ADD s, s, 1.0; LABEL x:");
    // With opts:0 the dead moves still go, but the jumps and labels of the empty branch stay.
    expectRewrites({{kPass}, "-DCE:opts:0"},
                   {{branch, "JMPC.lt x, i.x, 0; JMP y; LABEL x:; LABEL y:; MOV o, a"}});
    // A loop may wait for another thread to change the memory. One that reads it before does not.
    expectRewrites(
        {.passes = {kPass, TZC_PASS(TZC_CFO)}, .isRun = false},
        {
            {"LABEL x:; LOAD m.x, $, 16u; JMPC.eq x, m.x, 0u; MOV o, a"},
            {"LABEL x:; LOAD m.x, $, 16u; AND_BITWISE m.y, m.x, 1u; JMPC.eq x, m.y, 0u; MOV o, a"},
            {"MOV m.x, 0u; LABEL x:; LOAD m.y, $, 16u; JMPC.eq y, m.y, 0u; MOV m.x, 1u; LABEL y:; "
             "JMPC.eq x, m.x, 0u; MOV o, a",
             "MOV m.x, 0u; LABEL x:; LOAD m.y, $, 16u; JMPC.eq y, m.y, 0u; MOV m.x, 1u; JMP "
             "#main_label_0; LABEL y:; JMPC.eq x, m.x, 0u; LABEL #main_label_0:; MOV o, a"},
            {"LOAD m.x, $, 16u; LABEL x:; JMPC.ne y, m.x, 0u; LOAD m.x, $, 16u; JMP x; LABEL y:; "
             "MOV o, a"},
            {"LOAD m.x, $, 16u; MOV m.y, 0u; LABEL x:; ADD m.y, m.y, 1u; JMPC.lt x, m.y, m.x; MOV "
             "o, a",
             "MOV o, a"},
        });
    // It waits for 9 rounds at most.
    const std::string wait =
        "MOV k.x, 0; LABEL x:; LOAD m.x, other_BaseAddr, 4u; JMPC.ne y, m.x, 0u; ADD k.x, k.x, 1; "
        "JMPC.lt x, k.x, 9; LABEL y:; MOV o, a";
    // The declaration is put together from pieces so that volatile can be inserted right after
    // uint.
    const std::string other = " buffer layout(std430 set=0 binding=1) other;\nuint ",
                      address = " storage block_addr other_BaseAddr;";
    // The loop ends after 9 rounds whatever it loads, so without volatile it can go. With volatile
    // the loads themselves must happen, and the whole loop stays.
    expectRewrites({.passes = {kPass, TZC_PASS(TZC_CFO)}, .isRun = false},
                   {{wait, "MOV o, a", "struct Words" + other + address},
                    {wait, Rewrite::kUnchanged, "struct Words" + other + "volatile" + address}});
    // nothing reaches the end
    expectRewrites({kPass},
                   {{"MOV k.x, 0; LABEL x:; ADD k.x, k.x, 1; JMPC.lt x, k.x, 3; KILL; JMP x",
                     "MOV k.x, 0; LABEL x:; ADD k.x, k.x, 1; JMPC.lt x, k.x, 3; KILL; JMP x"}});
}

TEST(DeadCode, RandomShaders) {
    expectOnRandomShaders({kPass}, 20);
    // Runs the setting that keeps jumps on random code as well.
    expectOnRandomShaders({{kPass}, "-DCE:opts:0"}, 10);
}

}  // namespace
