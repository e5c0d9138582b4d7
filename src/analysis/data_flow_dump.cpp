// Prints the sets of definitions with which an analysis goes from block to block.
#include "analysis/data_flow_dump.h"

#include "analysis/liveness.h"
#include "nur/dump/flow.h"
#include "nur/dump/text.h"
#include "support/try.h"

using namespace tzc;

namespace {

// Attributes of vertices and patches are left out: they lie in memory, so that no t register holds
// them.
void dumpDef(TZC_DUMPER* dumper, const TZC_DU_DEF* def) {
    if (!def->inst || def->reg == NUR_NONE || def->channel >= kAnyChannel) {
        printText(dumper, "deleted\n");
    } else if (!(def->flags & (TZC_DEF_PER_VERTEX | TZC_DEF_PER_PATCH))) {
        tzcDumper_PrintStrSafe(dumper, "t%d.%c, ", def->reg, "xyzw"[def->channel]);
    }
}

void dumpSet(TZC_DUMPER* dumper, const TZC_DU_INFO* du, const char* name, const TZC_BIT_VECTOR& set,
             const char* end) {
    constexpr uint32_t kDefsPerLine = 12;
    tzcDumper_PrintStrSafe(dumper, "%s:[ ", name);
    uint32_t count = 0;
    for (const int32_t index : SetBits(set)) {
        dumpDef(dumper, defAt(du, static_cast<uint32_t>(index)));
        if (++count % kDefsPerLine == 0) tzcDumper_DumpBuffer(dumper);
    }
    printText(dumper, end);
    tzcDumper_DumpBuffer(dumper);
}

}  // namespace

TZC_ERR tzcDFA_DumpBBFlow(TZC_DUMPER* dumper, const TZC_DU_INFO* du, const TZC_FUNC_FLOW* function,
                          const TZC_BASIC_BLOCK* block) {
    TZC_TRY(tzcCFG_DumpBB(dumper, block, 1));
    const auto flows = arrayOf<TZC_BB_FLOW>(function->blockFlows);
    const uint32_t id = block->node.id;
    if (id >= flows.size() || !flows[id].block) return TZC_OK;  // came after the analysis
    dumpSet(dumper, du, "inFlow", flows[id].in, "]\n");
    dumpSet(dumper, du, "genFlow", flows[id].gen, "]\n");
    dumpSet(dumper, du, "killFlow", flows[id].kill, "]\n");
    dumpSet(dumper, du, "outFlow", flows[id].out, "]\n\n");
    return TZC_OK;
}

TZC_ERR tzcDFA_DumpCFGFlow(TZC_DUMPER* dumper, const TZC_DU_INFO* du, TZC_BV_DFA* dfa,
                           const TZC_CFG* cfg) {
    // Neither analysis has its sets before somebody asks. Both records begin with their TZC_BV_DFA.
    TZC_TRY(dfa->dfa.flowKind == TZC_DFA_LIVENESS
                ? solveLivenessSets(reinterpret_cast<TZC_LV_INFO*>(dfa))
                : _tzcDU_BuildReachingDefs(reinterpret_cast<TZC_DU_INFO*>(dfa)));
    const TZC_FUNC_FLOW* function = flowOf(dfa, cfg->owner);
    if (!function) return TZC_ERR_FAILURE;
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        TZC_TRY(tzcDFA_DumpBBFlow(dumper, du, function, block));
    }
    return TZC_OK;
}
