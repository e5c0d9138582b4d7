// Liveness where it differs from the plain problem; def_use_test.cpp compares it as a whole.
#include "analysis/liveness.h"

#include <gmock/gmock.h>

#include "analysis/def_use/graphs.h"
#include "tzc/nur/operand.h"

using namespace tzc;

namespace {

// Goes in front of the code of main. STARR and LDARR need a and b to be arrays, and k serves as
// their index and as the value that jumps test.
constexpr char kVariables[] =
    "vec4 in layout(location=0) u;\nvec4 out layout(location=0) o;\nvec4[2] global a;\n"
    "vec4[2] global b;\nvec4 global x;\nint global k;\n";

// Looks at channel 0 alone, which stands for the whole register where the instruction writes all
// of it. The instruction must define that register: the index found goes into the bit test
// unchecked.
bool isLive(const DefUseGraphs& graphs, const TZC_BIT_VECTOR& set, const NUR_Inst* inst,
            uint32_t reg) {
    return tzcBV_TestBit(&set, findDef(&graphs.du, inst, reg, 0));
}

// The array stays for as long as the element that was read from it, even when arrays are read from
// each other around a loop.
TEST(Liveness, ArrayLivesAsLongAsItsElement) {
    // The block "end" reads x and no array. Still b has to be live there, as x was loaded from it.
    // In the loop b is loaded from a and a from b, so the dependence between the arrays is a cycle
    // that the solver has to get through. The jump over the NOP makes "end" a block of its own.
    DefUseGraphs graphs(kVariables + mainOf("STARR a, k, u\nLABEL loop:\nLDARR b, a, k\n"
                                            "LDARR a, b, k\nJMPC.gt loop, k, 0\nLDARR x, b, 0\n"
                                            "JMPC.gt end, k, 1\nNOP\nLABEL end:\nMOV o, x\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    const TZC_BB_FLOW* end = flowOf(&graphs.lv.flow, graphs.block("end"));
    // The index counts from zero: 2 is the load of x behind the loop, 0 the load of b at its head.
    EXPECT_TRUE(isLive(graphs, end->in, graphs.inst(NUR_OP_LDARR, 2), graphs.reg("x")));
    EXPECT_TRUE(isLive(graphs, end->in, graphs.inst(NUR_OP_LDARR, 0), graphs.reg("b")));
}

// They have more bits than two words of a set. What is live beside them stays so.
TEST(Liveness, AWriteReplacesManyDefinitions) {
    constexpr size_t kCount = 150;
    std::string code = "MOV before.x, u\nMOV behind.x, u\n";
    // Each write can be jumped over, so it does not replace the earlier ones for good, and all 150
    // can reach the end.
    for (size_t i = 0; i < kCount; ++i) {
        const std::string label = "L" + std::to_string(i);
        code += "JMPC.gt " + label + ", k, 0\nMOV many.x, u\nLABEL " + label + ":\n";
    }
    DefUseGraphs graphs(
        "vec4 in layout(location=0) u;\nvec4 out layout(location=0) o;\n"
        "int global k;\nvec4 global before;\nvec4 global many;\n"
        "vec4 global behind;\n" +
        mainOf(code + "JMPC.gt end, k, 0\nLABEL last:\nMOV many.x, u.yyyy\n"
                      "LABEL end:\nMAD o.x, before, many, behind\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    const auto countOf = [&](const LiveDefs& set, const char* name) {
        size_t count = 0;
        // The comparison adds 0 or 1. A definition covers one channel and the code writes x alone,
        // so each write counts once.
        for (const uint32_t def : set) count += defAt(&graphs.du, def)->reg == graphs.reg(name);
        return count;
    };
    const TZC_BASIC_BLOCK *last = graphs.block("last"), *end = graphs.block("end");
    const struct {
        const char* name;
        // The read in "end" wants the 150 writes and the one in "last", 151 in all. In front of
        // "last" none of them is live, as its write replaces them on the way back from the read.
        // Its out set still holds all 151: liveness is not narrowed to what can reach that place.
        // The other two variables keep their single definition throughout.
        size_t atEnd, beforeLast;
    } rows[] = {{"before", 1, 1}, {"many", kCount + 1, 0}, {"behind", 1, 1}};
    for (const auto& [name, atEnd, beforeLast] : rows) {
        EXPECT_EQ(countOf(liveIn(&graphs.lv, end), name), atEnd) << name;
        EXPECT_EQ(countOf(liveOut(&graphs.lv, last), name), atEnd) << name;
        EXPECT_EQ(countOf(liveIn(&graphs.lv, last), name), beforeLast) << name;
    }
}

TEST(Liveness, OutputLivesUntilItIsEmitted) {
    DefUseGraphs graphs(kVariables +
                        mainOf("MOV o, u\nJMPC.gt emit, k, 0\nNOP\nLABEL emit:\nEMIT0\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    const TZC_BB_FLOW* emit = flowOf(&graphs.lv.flow, graphs.block("emit"));
    EXPECT_TRUE(isLive(graphs, emit->in, graphs.inst(NUR_OP_MOV), graphs.reg("o")));
    // EMIT0 is the last reader of the output; the RET behind it does not count as another one.
    EXPECT_FALSE(isLive(graphs, emit->out, graphs.inst(NUR_OP_MOV), graphs.reg("o")));
}

// Passes put instructions next to a CALL without making the control-flow graph anew.
TEST(Liveness, InstructionsBesideCall) {
    DefUseGraphs graphs(kVariables + mainOf("CALL @f\nMOV o, x\nRET") +
                        "function @f(void)() {\nMOV b, x\nRET\n}\n");
    // Only the graphs are built here. The def-use chains and the liveness have to wait until the
    // two instructions are in.
    ASSERT_EQ(graphs.build(), TZC_OK);
    NUR_Function* main = graphs.function("main");
    NUR_Inst* call = graphs.inst(NUR_OP_CALL);
    NUR_Inst* before;
    NUR_Inst* after;
    EXPECT_EQ(
        NUR_Function_AddInstructionBefore(main, NUR_OP_MOV, NUR_TYPE_FLOAT_X4, call, 1, &before),
        TZC_OK);
    EXPECT_EQ(
        NUR_Function_AddInstructionAfter(main, NUR_OP_MOV, NUR_TYPE_FLOAT_X4, call, 1, &after),
        TZC_OK);
    // The new moves stand around the CALL and so in front of this one, which makes it the third
    // MOV of main.
    NUR_Inst* move = graphs.inst(NUR_OP_MOV, 2);  // MOV o, x
    for (NUR_Inst* inst : {before, after}) {
        // Both become a move of x to itself, so each reads the value in front of it and replaces
        // it. The copy is a source at first and has to be turned into a destination.
        NUR_Operand_Copy(inst->dest, move->src[0]);
        NUR_Operand_Change2Dest(inst->dest);
        NUR_Operand_Copy(inst->src[0], move->src[0]);
    }
    ASSERT_EQ(tzcNUR_BuildDefUsage(&graphs.callGraph, &graphs.du, 1, 0), TZC_OK);
    ASSERT_EQ(tzcNUR_BuildLiveness(&graphs.callGraph, &graphs.lv, &graphs.du), TZC_OK);
    ASSERT_EQ(solveLivenessSets(&graphs.lv), TZC_OK);

    const auto defsOfRead = [&](const NUR_Inst* inst) {
        std::vector<const NUR_Inst*> writers;
        const uint32_t usage = findUsage(&graphs.du, inst, inst->src[0], 0);
        for (const uint32_t def : defIndexesOf(usageAt(&graphs.du, usage))) {
            // A move of a vec4 has a definition per channel. Keeping channel 0 lists each writer
            // once, which the exact comparisons below rely on.
            if (defAt(&graphs.du, def)->channel == 0)
                writers.push_back(defAt(&graphs.du, def)->inst);
        }
        return writers;
    };
    EXPECT_THAT(defsOfRead(graphs.inst(NUR_OP_MOV, 0, "f")), testing::Contains(before));
    EXPECT_THAT(defsOfRead(after), testing::ElementsAre(before));
    EXPECT_THAT(defsOfRead(move), testing::ElementsAre(after));
    const TZC_FUNC_FLOW* callee = flowOf(&graphs.lv.flow, graphs.function("f")->callNode);
    EXPECT_TRUE(isLive(graphs, callee->in, before, graphs.reg("x")));
    // The callee does not write x, so the value from "before" passes through it to the read in
    // "after".
    EXPECT_TRUE(isLive(graphs, callee->out, before, graphs.reg("x"))) << "read behind the call";

    // The same for what reaches the callee, and what leaves the block.
    ASSERT_EQ(_tzcDU_BuildReachingDefs(&graphs.du), TZC_OK);
    const auto reaches = [&](const NUR_Inst* inst, const TZC_BIT_VECTOR& set) {
        return isLive(graphs, set, inst, graphs.reg("x"));
    };
    const TZC_BV_DFA* reaching = &graphs.du.reachingDefs;
    const TZC_FUNC_FLOW* called = flowOf(reaching, graphs.function("f")->callNode);
    EXPECT_TRUE(reaches(before, called->in));
    EXPECT_FALSE(reaches(after, called->in));
    // The move behind the CALL counts as part of its block: at the end its x has replaced the one
    // from "before".
    EXPECT_FALSE(reaches(before, flowOf(reaching, call->block)->out));
    EXPECT_TRUE(reaches(after, flowOf(reaching, call->block)->out));
}

}  // namespace
