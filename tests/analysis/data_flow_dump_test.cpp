/*
 * Dumps the data flow sets of a small shader to a captured console and compares the text: how
 * registers are listed, how a deleted definition shows, and what is printed for a block without
 * sets.
 */
#include "analysis/data_flow_dump.h"

#include <gmock/gmock.h>

#include "analysis/def_use/graphs.h"
#include "hep_test.h"
#include "support/dumper.h"

namespace {

TEST(DataFlowDump, ShowsTheRegistersOfEachSet) {
    // The globals become t0 to t3. Their 4 + 4 + 4 + 1 = 13 written components fill one line of
    // twelve and start a second. The register d is written by MOV and by ADD, so t3.x appears
    // twice among the killed definitions.
    DefUseGraphs graphs(
        "vec4 global a;\nvec4 global b;\nvec4 global c;\nfloat global d;\n"
        "function @main(void)() {\n MOV a, 1.0\n MOV b, 1.0\n MOV c, 1.0\n MOV d, 1.0\n"
        "LABEL next:\n ADD d, a.x, b.y\n }\n");
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    const auto dump = [&](TZC_BV_DFA& dfa) {
        char buffer[1024];
        TZC_DUMPER dumper;
        tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
        dumper.shader = graphs.shader.get();
        hepTestCaptureConsole();
        EXPECT_EQ(tzcDFA_DumpCFGFlow(&dumper, &graphs.du, &dfa, graphs.cfg()), TZC_OK);
        return hepTestTakeConsole();
    };
    // Twelve to a line.
    EXPECT_THAT(dump(graphs.du.reachingDefs),
                testing::HasSubstr("hp  temp(1).hp.y\n"
                                   "inFlow:[ t0.x, t0.y, t0.z, t0.w, t1.x, t1.y, t1.z, t1.w, "
                                   "t2.x, t2.y, t2.z, t2.w, \nt3.x, ]\n"
                                   "genFlow:[ t3.x, ]\n"
                                   "killFlow:[ t3.x, t3.x, ]\n"));

    // Liveness is as it was at its build.
    tzcDU_DeleteDef(&graphs.du, graphs.inst(NUR_OP_MOV), 0, 1, 1, kBothHalves, nullptr);
    // The block reads a.x and b.y. The definition of a.x is gone, but its bit is still set, so
    // "deleted" stands in its place.
    EXPECT_THAT(dump(graphs.lv.flow), testing::HasSubstr("inFlow:[ deleted\nt1.y, ]\n"));

    // A block that came later has its code alone.
    const auto countOf = [](const std::string& text, const std::string& part) {
        size_t count = 0;
        for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++count;
        return count;
    };
    const size_t before = countOf(dump(graphs.lv.flow), "inFlow:");
    TZC_BASIC_BLOCK* added;
    ASSERT_EQ(tzcCFG_InsertNewBBAfter(graphs.block("next"), NUR_OP_BARRIER, &added), TZC_OK);
    const std::string text = dump(graphs.lv.flow);
    // The new block has no sets, so the count stays while its BARRIER is printed.
    EXPECT_EQ(countOf(text, "inFlow:"), before);
    EXPECT_THAT(text, testing::HasSubstr("BARRIER"));
}

}  // namespace
