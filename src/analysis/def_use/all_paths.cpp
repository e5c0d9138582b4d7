#include "analysis/def_use/internal.h"

using namespace tzc;

// Whether every way from the start comes to the target, without passing any block twice before.
//
// The first walk collects the blocks on these ways, up to the target. No way may end in one of
// them, and none may lie in a loop. The second walk finds the loops: it takes the blocks away
// again, each when no way into it is left. Those in a loop always have one, so they remain.
extern "C" uint32_t _tzcCFG_AllPathsReach(TZC_MM* mm, TZC_BASIC_BLOCK* start,
                                          TZC_BASIC_BLOCK* target) {
    if (start == target) return 1;
    const uint32_t blockIds = tzcDG_GetNextNodeId(&start->cfg->graph);
    Vector<uint32_t> waysIn(mm);  // by block id
    Vector<TZC_BASIC_BLOCK*> blocks(mm);
    if (waysIn.resize(blockIds) || blocks.reserve(blockIds)) return 0;  // then nobody knows

    blocks.pushReserved(start);
    for (uint32_t i = 0; i < blocks.size(); ++i) {
        if (tzcUNILST_IsEmpty(&blocks[i]->node.successors)) return 0;
        for (auto* next : successorsOf<TZC_BASIC_BLOCK>(blocks[i])) {
            if (next == start) return 0;
            if (next != target && !waysIn[next->node.id]++) blocks.pushReserved(next);
        }
    }

    const uint32_t count = blocks.size();
    blocks.clear();
    blocks.pushReserved(start);
    for (uint32_t i = 0; i < blocks.size(); ++i) {
        for (auto* next : successorsOf<TZC_BASIC_BLOCK>(blocks[i])) {
            if (next != target && !--waysIn[next->node.id]) blocks.pushReserved(next);
        }
    }
    return blocks.size() == count;
}

uint32_t tzcDU_AllPathsReach(TZC_DU_INFO* du, NUR_Inst* target, NUR_Inst* start) {
    return target->inBlock && start->inBlock && target->block->cfg == start->block->cfg &&
           _tzcCFG_AllPathsReach(du->reachingDefs.dfa.scratchMM, start->block, target->block);
}
