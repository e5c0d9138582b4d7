#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_CFO);

TEST(ControlFlow, Patterns) {
    expectRewrites(
        {kPass},
        {
            {"NOP; LABEL x:; MOV o, a; JMP y; LABEL y:; JMPC.lt z, i.x, 0; LABEL z:", "MOV o, a"},
            {"MOV o, a; JMPC.lt x, i.x, 0; JMPC.lt y, i.y, 0; JMPC.lt z, i.z, 0; MOV o, b; LABEL "
             "x:; LABEL y:; LABEL z:",
             "MOV o, a; JMPC.lt x, i.x, 0; JMPC.lt x, i.y, 0; JMPC.lt x, i.z, 0; MOV o, b; LABEL "
             "x:"},
            {"MOV o, a; JMPC.lt x, i.x, 0; JMPC.lt y, i.y, 0; LABEL y:; LABEL x:", "MOV o, a"},
            {"MOV o, a; JMPC.lt x, i.x, i.y; JMP y; LABEL x:; MOV o, b; LABEL y:",
             "MOV o, a; JMPC.ge y, i.x, i.y; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.nz x, i.x; JMP y; LABEL x:; MOV o, b; LABEL y:",
             "MOV o, a; JMPC.not y, i.x; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.lt x, a.x, 0.5; JMP y; LABEL x:; MOV o, b; LABEL y:",
             "MOV o, a; JMPC.ge y, a.x, 0.5; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.lt x, i, i.yzwx; JMP y; LABEL x:; MOV o, b; LABEL y:",
             "MOV o, a; JMP_ANY.ge y, i, i.yzwx; MOV o, b; LABEL y:"},
            {"MOV k, i; MOV k.y, 1; MOV o, a; JMPC.ne x, i, k; JMP y; LABEL x:; MOV o, b; LABEL y:",
             "MOV k, i; MOV k.y, 1; MOV o, a; JMPC.eq y, i, k; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.and x, n.x, n.y; JMP y; LABEL x:; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.lt x, a, b; JMP y; LABEL x:; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.lt x, a.x, b; JMP y; LABEL x:; MOV o, b; LABEL y:"},
        });
}

TEST(ControlFlow, TakesKnownJumps) {
    const std::string choice = "MOV o, a; JMP y; LABEL x:; MOV o, b; MOV p, a; LABEL y:";
    expectRewrites({kPass}, {
                                {"JMPC.ne x, 0, 0; " + choice, "MOV o, a"},
                                {"JMPC.eq x, 0, 0; " + choice, "MOV o, b; MOV p, a"},
                                {"SET.eq k.x, 0, 0; JMPC.eq x, k.x, 0; " + choice,
                                 "SET.eq k.x, 0, 0; MOV o, a"},
                                {"SET.eq k.x, 0, 0; JMPC.ne x, k.x, 0; " + choice,
                                 "SET.eq k.x, 0, 0; MOV o, b; MOV p, a"},
                                {"SET.eq k.x, i.x, 0; JMPC.eq x, k.x, 0; MOV o, a; LABEL x:"},
                            });
    // What the lost code has written is no longer among the definitions.
    expectRewrites({TZC_PASS(TZC_LCSE), kPass},
                   {{"ADD k, i, 1; ADD l, i, 1; JMPC.eq x, 0, 0; MOV k, i; LABEL x:; MOV oi, k",
                     "ADD k, i, 1; MOV l, k; MOV oi, k"}});
}

// A front end may give a comparison with 0 its one source alone.
TEST(ControlFlow, ReversesJumpsWithOneSource) {
    const auto dropSecondSource = [](NUR_Shader* shader) {
        for (NUR_Inst* inst : tzc::AllInsts(shader)) {
            if (inst->opcode == NUR_OP_JMPC) NUR_Inst_SetSrcNum(inst, 1);
        }
    };
    expectRewrites({.passes = {kPass}, .prepare = dropSecondSource},
                   {{"MOV o, a; JMPC.nz x, i.x; JMP y; LABEL x:; MOV o, b; LABEL y:",
                     "MOV o, a; JMPC.not y, i.x; MOV o, b; LABEL y:"}});
}

TEST(ControlFlow, KeepsTheChains) {
    expectRewrites({TZC_PASS(TZC_LCSE), kPass},
                   {{"ADD k, i, 1; ADD l, i, 2; JMPC.lt x, k.x, l.x; LABEL x:; MOV oi, k",
                     "ADD k, i, 1; ADD l, i, 2; MOV oi, k"}});
}

TEST(ControlFlow, ReversesOnlyWhatChipAndLanguageAllow) {
    expectRewrites({{kPass}, "", {TZC_HW_EXTENDED_INSTS}},
                   {{"MOV o, a; JMPC.lt x, i, i.yzwx; JMP y; LABEL x:; MOV o, b; LABEL y:"},
                    {"MOV o, a; JMPC.lt x, i, i.y; JMP y; LABEL x:; MOV o, b; LABEL y:"},
                    {"MOV o, a; JMPC.lt x, i.xx, i.yz; JMP y; LABEL x:; MOV o, b; LABEL y:"}});
    const Rewrite floats = {"MOV o, a; JMPC.lt x, a.x, 0.5; JMP y; LABEL x:; MOV o, b; LABEL y:"};
    expectRewrites({{kPass}, "", {TZC_HW_KEEP_JMP_OVER_JMP}}, {floats});
    expectRewrites(
        {.passes = {kPass}, .prepare = [](NUR_Shader* shader) { shader->clientApi = NUR_API_CL; }},
        {floats});
    expectRewrites({{kPass}, "-CFO:opts:2"}, {floats});
}

TEST(ControlFlow, RandomShaders) {
    expectOnRandomShaders({kPass, TZC_PASS(TZC_DCE), kPass}, 20);
}

}  // namespace
