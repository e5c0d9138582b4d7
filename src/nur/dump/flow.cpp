/*
 * Prints a control-flow graph, a run of its blocks or a single block into a dumper. For each block
 * tzcCFG_DumpBB writes a header with the ids at both ends of its edges, then its instructions
 * through NUR_Inst_Dump. The range and whole-graph dumps only choose the blocks and hand each one
 * to it. The first instruction that fails ends the dump with its error, and text written up to
 * then stays.
 */
#include "nur/dump/flow.h"

#include "nur/dump/text.h"
#include "support/try.h"
#include "tzc/nur/dump.h"

using namespace tzc;

namespace {

void dumpBlockId(TZC_DUMPER* dumper, const TZC_BASIC_BLOCK* block) {
    tzcDumper_PrintStrSafe(dumper, "%d", block->node.id);
    if (block->flowKind == TZC_FLOW_ENTRY) printText(dumper, " (Entry)");
    if (block->flowKind == TZC_FLOW_EXIT) printText(dumper, " (Exit)");
}

template <class Edges>
void dumpEdges(TZC_DUMPER* dumper, Edges edges) {
    if (edges.begin() == edges.end()) printText(dumper, "(NULL)");
    for (const TZC_CFG_EDGE* edge : edges) {
        constexpr const char* kKinds[] = {"(always)", "(false)", "(true)"};
        // The cast holds only while neighbour points at the start of a whole TZC_BASIC_BLOCK.
        dumpBlockId(dumper, reinterpret_cast<const TZC_BASIC_BLOCK*>(edge->edge.neighbour));
        // A kind above TZC_EDGE_TRUE gets no word, but the comma still follows, also behind the
        // last edge.
        tzcDumper_PrintStrSafe(dumper, "%s, ",
                               edge->kind <= TZC_EDGE_TRUE ? kKinds[edge->kind] : "");
    }
}

}  // namespace

TZC_ERR tzcCFG_DumpBBHeader(TZC_DUMPER* dumper, const TZC_BASIC_BLOCK* block) {
    printText(dumper, "/* BasicBlock: ");
    dumpBlockId(dumper, block);
    printText(dumper, " Pred: ");
    dumpEdges(dumper, predecessorEdgesOf<TZC_CFG_EDGE>(block));
    printText(dumper, " Succ: ");
    dumpEdges(dumper, successorEdgesOf<TZC_CFG_EDGE>(block));
    tzcDumper_PrintStrSafe(dumper, " Length: %d */\n", block->instCount);
    tzcDumper_DumpBuffer(dumper);
    return TZC_OK;
}

TZC_ERR tzcCFG_DumpBB(TZC_DUMPER* dumper, const TZC_BASIC_BLOCK* block, uint32_t indent) {
    (void)tzcCFG_DumpBBHeader(dumper, block);
    if (!block->instCount) {
        // Any indent but 0 has the same effect; it is a switch and no width.
        if (indent) padToNextTab(dumper);
        printText(dumper, "NULL\n");
    }
    for (const NUR_Inst* inst : instsOf(block)) {
        if (indent) padToNextTab(dumper);
        TZC_TRY(NUR_Inst_Dump(dumper, inst));
    }
    tzcDumper_DumpBuffer(dumper);
    return TZC_OK;
}

TZC_ERR tzcCFG_DumpBBRange(TZC_DUMPER* dumper, const TZC_BASIC_BLOCK* first,
                           const TZC_BASIC_BLOCK* last, uint32_t indent) {
    // A last that does not lie behind first is never met, so the walk then runs to the end of the
    // block order. A null first prints nothing.
    for (const TZC_BASIC_BLOCK* block = first; block; block = nextInOrder(block)) {
        TZC_TRY(tzcCFG_DumpBB(dumper, block, indent));
        if (block == last) break;
    }
    return TZC_OK;
}

TZC_ERR tzcCFG_Dump(TZC_DUMPER* dumper, const TZC_CFG* cfg, uint32_t indent) {
    tzcDumper_PrintStrSafe(dumper, "/* Function instruction count [%d] */\n\n",
                           tzcBILST_GetNodeCount(&cfg->owner->function->insts));
    for (const auto* block : nodesOf<TZC_BASIC_BLOCK>(cfg->graph)) {
        TZC_TRY(tzcCFG_DumpBB(dumper, block, indent));
        tzcDumper_DumpBuffer(dumper);
    }
    return TZC_OK;
}
