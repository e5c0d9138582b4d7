// Whether a value may change on the way from one instruction to another.
#include "analysis/cfg.h"
#include "analysis/def_use_internal.h"
#include "support/memory.h"

using namespace tzc;

namespace {

// What an operand reads, as the registers and channels that a write could touch.
struct Channels {
    RegRange regs;
    uint32_t mask;

    bool areWrittenBy(NUR_Inst* inst) const {
        const DefRange range = defRangeOf(inst);
        return range && range.channelMask & mask && range.first < regs.first + regs.count &&
               regs.first < range.first + range.count;
    }
    // visit(inst) for each real definition.
    template <class Visit>
    void forEachWriter(const TZC_DU_INFO* du, Visit visit) const {
        for (uint32_t i = 0; i < knownRegs(du, regs.first, regs.count); ++i) {
            for (const TZC_DU_DEF* def : defsOfReg(du, regs.first + i)) {
                if (nurEnableHas(mask, def->channel) && isRealInst(def->inst)) visit(def->inst);
            }
        }
    }
};

// Looks for a way through one function on which the channels are written. A way ends where it comes
// to its start again: from there on the value is a new one.
//
// Behind a write the way may lead through blocks that it has come through before, so a block is
// visited twice, once without and once with a write behind it.
class RedefinitionSearch {
  public:
    RedefinitionSearch(TZC_MM* mm, const TZC_DU_INFO* du, NUR_Inst* from, const NUR_Inst* to,
                       const Channels& channels)
        : du_(du), from_(from), to_(to), channels_(channels) {
        const uint32_t blockIds = tzcDG_GetNextNodeId(&from->block->cfg->graph);
        const uint32_t functionIds = tzcDG_GetNextNodeId(&callGraph()->graph);
        hasMemory_ = !tzcBV_Initialize(&visited_, mm, static_cast<int32_t>(2 * blockIds)) &&
                     !tzcBV_Initialize(&marked_, mm, static_cast<int32_t>(blockIds)) &&
                     !tzcBV_Initialize(&writers_, mm, static_cast<int32_t>(functionIds)) &&
                     !tzcSRARR_Initialize(&pending_, mm, 32, sizeof(Place), nullptr);
    }
    ~RedefinitionSearch() {
        for (TZC_BIT_VECTOR* set : {&visited_, &marked_, &writers_}) tzcBV_Finalize(set);
        if (pending_.data) tzcSRARR_Finalize(&pending_);
    }

    // The writer, or the start itself when memory is out; null when the channels stay as they are.
    NUR_Inst* run() {
        if (!hasMemory_) return from_;
        markWriters();
        if (follow(from_->next, from_->block, nullptr)) return found_;
        while (const uint32_t count = tzcSRARR_GetElementCount(&pending_)) {
            const Place place = arrayOf<Place>(pending_)[count - 1];
            tzcSRARR_RemoveElementAt(&pending_, count - 1);
            if (follow(place.block->first, place.block, place.writer)) return found_;
        }
        return nullptr;
    }

  private:
    struct Place {
        TZC_BASIC_BLOCK* block;
        NUR_Inst* writer;  // null before the first write
    };

    TZC_CALL_GRAPH* callGraph() const { return from_->block->cfg->owner->callGraph; }

    // The blocks to look into, and the functions that may write: those with a writer, and their
    // callers.
    void markWriters() {
        tzcBV_SetBit(&marked_, from_->block->node.id);
        tzcBV_SetBit(&marked_, to_->block->node.id);
        channels_.forEachWriter(du_, [this](const NUR_Inst* inst) {
            tzcBV_SetBit(&writers_, functionOf(inst)->callNode->node.id);
            if (inst->inBlock && inst->block->cfg == from_->block->cfg) {
                tzcBV_SetBit(&marked_, inst->block->node.id);
            }
        });
        for (bool isChanged = true; isChanged;) {
            isChanged = false;
            for (const TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph())) {
                if (!tzcBV_TestBit(&writers_, node->node.id)) continue;
                for (const TZC_DG_NODE* caller : predecessorsOf(node)) {
                    isChanged |= !tzcBV_TestAndSetBit(&writers_, static_cast<int32_t>(caller->id));
                }
            }
        }
    }

    bool mayWrite(NUR_Inst* inst) const {
        const TZC_CALL_GRAPH_NODE* callee = calleeNode(inst);
        return callee ? tzcBV_TestBit(&writers_, callee->node.id) : channels_.areWrittenBy(inst);
    }

    // Goes on from an instruction of the block to what follows the block.
    bool follow(NUR_Inst* inst, TZC_BASIC_BLOCK* block, NUR_Inst* writer) {
        const bool isMarked =
            tzcBV_TestBit(&marked_, block->node.id) || block->flowKind == TZC_FLOW_CALL;
        if (isMarked && block->last) {
            for (; inst && inst != block->last->next; inst = inst->next) {
                if (inst == from_) return false;
                if (inst == to_ && writer) {
                    found_ = writer;
                    return true;
                }
                if (!writer && mayWrite(inst)) writer = inst;
            }
        }
        for (auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) {
            const auto state = static_cast<int32_t>(2 * next->node.id + (writer != nullptr));
            if (tzcBV_TestAndSetBit(&visited_, state)) continue;
            if (append(pending_, Place{next, writer})) {
                found_ = from_;
                return true;
            }
        }
        return false;
    }

    const TZC_DU_INFO* du_;
    NUR_Inst* from_;
    const NUR_Inst* to_;
    Channels channels_;
    NUR_Inst* found_ = nullptr;
    TZC_BIT_VECTOR visited_{};
    TZC_BIT_VECTOR marked_{};
    TZC_BIT_VECTOR writers_{};
    TZC_SIMPLE_RESIZABLE_ARRAY pending_{};
    bool hasMemory_;
};

// Whether b may run after a. Returns are not paired with their calls here.
bool canFollow(const NUR_Inst* a, const NUR_Inst* b) {
    if (!a->inBlock || !b->inBlock) return true;
    if (a->block == b->block) {
        for (const NUR_Inst* inst = a; inst != a->block->last; inst = inst->next) {
            if (inst->next == b) return true;
        }
    }
    // Blocks that came after the relation was built are not in it.
    const TZC_BIT_VECTOR& reachable = a->block->globalReach.reachable;
    const uint32_t id = b->block->globalId;
    const bool isKnown = reachable.words && b->block->globalReach.reachable.words;
    return !isKnown || id >= reachable.bitCount || tzcBV_TestBit(&reachable, id);
}

}  // namespace

uint32_t _tzcDU_PathHasRedef(TZC_MM* mm, const TZC_DU_INFO* du, NUR_Inst* from, NUR_Inst* to,
                             uint32_t first, uint32_t count, uint32_t channelMask,
                             NUR_Inst** outInst) {
    RedefinitionSearch search(mm, du, from, to, {{first, count}, channelMask});
    NUR_Inst* writer = search.run();
    if (writer) *outInst = writer;
    return writer != nullptr;
}

uint32_t _tzcDU_IsReachableBackward(const NUR_Inst* from, const NUR_Inst* to,
                                    const NUR_Inst* inst) {
    return canFollow(from, inst) && canFollow(inst, to);
}

uint32_t tzcDU_IsRedefinedBetweenInsts(TZC_MM* mm, TZC_DU_INFO* du, NUR_Inst* from, NUR_Inst* to,
                                       NUR_Operand* operand, NUR_Inst** outInst) {
    NUR_OperandInfo info;
    NUR_Operand_GetOperandInfo(from, operand, &info);
    if (!hasRegister(info)) return 0;
    const Channels channels = {{info.first, info.count},
                               NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, operand->swizzle)};
    NUR_Inst* writer = nullptr;
    if (channels.areWrittenBy(from)) {
        writer = from;
    } else if (isInSameBlock(from, to) && from->next == to) {
        return 0;
    } else if (channels.areWrittenBy(to)) {
        writer = to;
    } else if (from->inBlock && to->inBlock && from->block->cfg == to->block->cfg) {
        _tzcDU_PathHasRedef(mm, du, from, to, info.first, info.count, channels.mask, &writer);
    } else {
        channels.forEachWriter(du, [&](NUR_Inst* inst) {
            if (!writer && _tzcDU_IsReachableBackward(from, to, inst)) writer = inst;
        });
    }
    if (writer && outInst) *outInst = writer;
    return writer != nullptr;
}

// The blocks that the start leads to before the target: none of them may be an end, and none may
// come before itself. So they must all fall to a count of the ways into each.
uint32_t _tzcCFG_AllPathsReach(TZC_MM* mm, TZC_BASIC_BLOCK* start, TZC_BASIC_BLOCK* target) {
    if (start == target) return 1;
    const uint32_t blockIds = tzcDG_GetNextNodeId(&start->cfg->graph);
    auto* waysIn = allocArray<uint32_t>(mm, blockIds);
    auto* blocks = allocArray<TZC_BASIC_BLOCK*>(mm, blockIds);
    uint32_t count = 0;
    uint32_t fallen = 0;
    bool hasEnd = !waysIn || !blocks;
    if (!hasEnd) blocks[count++] = start;
    for (uint32_t i = 0; i < count && !hasEnd; ++i) {
        hasEnd = tzcUNILST_IsEmpty(&blocks[i]->node.successors);
        for (auto* next : successorsOf<TZC_BASIC_BLOCK>(blocks[i])) {
            if (next != target && !waysIn[next->node.id]++ && next != start) blocks[count++] = next;
        }
    }
    const uint32_t total = count;
    if (!hasEnd && !waysIn[start->node.id]) {
        count = 0;
        blocks[count++] = start;
        for (; fallen < count; ++fallen) {
            for (auto* next : successorsOf<TZC_BASIC_BLOCK>(blocks[fallen])) {
                if (next != target && !--waysIn[next->node.id]) blocks[count++] = next;
            }
        }
    }
    if (waysIn) tzcMM_Free(mm, waysIn);
    if (blocks) tzcMM_Free(mm, blocks);
    return fallen && fallen == total;
}

uint32_t tzcDU_AllPathsReach(TZC_DU_INFO* du, NUR_Inst* target, NUR_Inst* start) {
    return target->inBlock && start->inBlock && target->block->cfg == start->block->cfg &&
           _tzcCFG_AllPathsReach(du->reachingDefs.dfa.scratchMM, start->block, target->block);
}
