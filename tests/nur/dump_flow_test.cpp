/*
 * Builds the flow graph of a four-instruction function with one conditional jump and compares the
 * text of its blocks with fixed listings: the whole graph, a range of blocks and the function's
 * own listing. The graph has to be built before it is read, and the dumper needs its shader before
 * it prints. Only what reached the console is compared.
 */
#include "nur/dump/flow.h"

#include <gmock/gmock.h>

#include "analysis/flow_graphs.h"
#include "hep_test.h"
#include "tzc/nur/dump.h"

namespace {

template <class Print>
std::string printed(Print print) {
    char buffer[4096];
    TZC_DUMPER dumper;
    tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
    dumper.verbose = 1;
    hepTestCaptureConsole();
    print(&dumper);
    return hepTestTakeConsole();
}

TEST(FlowDump, PrintsBlocksWithTheirNeighbours) {
    FlowGraphs graphs(mainOf("JMPC.gt A, i, 0\n NOP\n LABEL A:\n RET"));
    ASSERT_EQ(graphs.build(), TZC_OK);
    TZC_CFG* cfg = graphs.cfg();
    const auto dump = [&](auto print) {
        return printed([&](TZC_DUMPER* dumper) {
            dumper->shader = graphs.shader.get();
            EXPECT_EQ(print(dumper), TZC_OK);
        });
    };

    const std::string entry =
        "/* BasicBlock: 0 (Entry) Pred: (NULL) Succ: 2(always),  Length: 0 */\n    NULL\n";
    // The NOP is alone in block 3, which is entered when the jump in block 2 is not taken.
    const std::string nop =
        "/* BasicBlock: 3 Pred: 2(false),  Succ: 4(always),  Length: 1 */\n"
        "    001: NOP            \n";
    const std::string last =
        "/* BasicBlock: 4 Pred: 2(true), 3(always),  Succ: 1 (Exit)(always),  Length: 2 */\n"
        "    002: LABEL          A:\n"
        "    003: RET            \n";
    const std::string exit =
        "/* BasicBlock: 1 (Exit) Pred: 4(always),  Succ: (NULL) Length: 0 */\n    NULL\n";
    const std::string all = dump([&](auto* dumper) { return tzcCFG_Dump(dumper, cfg, 1); });
    EXPECT_THAT(all, testing::StartsWith("/* Function instruction count [4] */\n\n" + entry));
    EXPECT_THAT(all, testing::HasSubstr(nop));

    // The instruction before label A is the NOP, so this is block 3. The range follows the order
    // of the list, not the numbers: 3, 4, then 1.
    const TZC_BASIC_BLOCK* fallThrough = graphs.block("A")->first->prev->block;
    TZC_BASIC_BLOCK* exitBlock = nullptr;
    for (TZC_BASIC_BLOCK* block : tzc::blocksOf(cfg)) {
        if (block->flowKind == TZC_FLOW_EXIT) exitBlock = block;
    }
    EXPECT_EQ(
        dump([&](auto* dumper) { return tzcCFG_DumpBBRange(dumper, fallThrough, exitBlock, 1); }),
        nop + last + exit);

    // A function's listing shows where blocks begin.
    EXPECT_THAT(
        dump([&](auto* dumper) { return NUR_Function_Dump(dumper, graphs.function("main")); }),
        testing::HasSubstr("Length: 1 */\n001: NOP"));
}

}  // namespace
