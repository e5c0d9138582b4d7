// Whether a value may change on the way from one instruction to another.
#include "analysis/cfg.h"
#include "analysis/def_use/internal.h"
#include "analysis/reachability.h"
#include "support/map.h"

using namespace tzc;

namespace {

// What an operand reads, as the registers and channels that a write could touch.
struct RegChannels {
    RegRange regs;
    uint32_t mask;

    bool areWrittenBy(NUR_Inst* inst) const {
        const DefRange range = defRangeOf(inst);
        return range && range.channelMask & mask && range.first < regs.first + regs.count &&
               regs.first < range.first + range.count;
    }
    // The first real definition whose instruction is accepted, or null.
    template <class Accept>
    NUR_Inst* findWriter(const TZC_DU_INFO* du, Accept accepts) const {
        for (uint32_t i = 0; i < knownRegs(du, regs.first, regs.count); ++i) {
            for (const TZC_DU_DEF* def : defsOfReg(du, regs.first + i)) {
                if (nurEnableHas(mask, def->channel) && isRealInst(def->inst) && accepts(def->inst))
                    return def->inst;
            }
        }
        return nullptr;
    }
};

// Looks for a way through one function on which the channels are written. A way ends where it comes
// to its start again: from there on the value is a new one.
//
// The search goes backwards, and so stays between the two instructions when all ways to the second
// lead through the first. It visits a block twice, once without and once with a write behind it:
//
//     A:  from
//     B:  JMPC D      The way A B C B D has a write. Back from D, the search comes to B without one
//     C:  MOV  r, 1   and goes on to A, in vain, and to C. Only when it comes to B again, now with
//         JMP  B      the write in C behind it, does it lead to A with a write.
//     D:  to
class RedefinitionSearch {
  public:
    RedefinitionSearch(TZC_MM* mm, const TZC_DU_INFO* du, NUR_Inst* from, NUR_Inst* to,
                       const RegChannels& channels)
        : du_(du),
          from_(from),
          to_(to),
          channels_(channels),
          visited_(mm),
          writingFunctions_(mm),
          pending_(mm) {}

    // The writer, or the start itself when memory is out; null when the channels stay as they are.
    NUR_Inst* run() {
        if (!channels_.findWriter(du_, [](NUR_Inst*) { return true; })) return nullptr;
        NUR_Inst* before = to_ == to_->block->first ? nullptr : to_->prev;
        TZC_ERR err = follow(before, to_->block, /*writer=*/nullptr);
        while (!err && !found_ && !pending_.empty()) {
            const Place place = pending_.pop();
            err = follow(place.block->last, place.block, place.writer);
        }
        return err ? from_ : found_;
    }

  private:
    struct Place {
        TZC_BASIC_BLOCK* block;
        NUR_Inst* writer;  // the write behind this place; null when there is none
    };

    // Those with a writer, and their callers.
    TZC_ERR findWritingFunctions() {
        TZC_ERR err = TZC_OK;
        channels_.findWriter(du_, [&](const NUR_Inst* inst) {
            err = writingFunctions_.set(functionOf(inst)->callNode);
            return err != TZC_OK;  // else on to the next writer
        });
        // The loop also comes to the callers that it adds itself.
        for (uint32_t i = 0; !err && i < writingFunctions_.size(); ++i) {
            const TZC_CALL_GRAPH_NODE* callee = writingFunctions_.begin()[i].key;
            for (auto* caller : predecessorsOf<TZC_CALL_GRAPH_NODE>(callee))
                TZC_TRY(writingFunctions_.set(caller));
        }
        return err;
    }

    // Goes back from an instruction of the block, or from its start, to the blocks before.
    TZC_ERR follow(NUR_Inst* inst, TZC_BASIC_BLOCK* block, NUR_Inst* writer) {
        for (; inst; inst = inst == block->first ? nullptr : inst->prev) {
            if (inst == from_) {
                found_ = writer;
                return TZC_OK;
            }
            if (writer) continue;
            const TZC_CALL_GRAPH_NODE* callee = calleeNode(inst);
            if (callee && writingFunctions_.empty()) TZC_TRY(findWritingFunctions());
            if (callee ? writingFunctions_.contains(callee) : channels_.areWrittenBy(inst))
                writer = inst;
        }
        for (auto* before : predecessorsOf<TZC_BASIC_BLOCK>(block)) {
            const uint32_t state = 2 * before->node.id + (writer != nullptr);
            if (visited_.contains(state)) continue;
            TZC_TRY(visited_.set(state));
            TZC_TRY(pending_.push({before, writer}));
        }
        return TZC_OK;
    }

    const TZC_DU_INFO* du_;
    NUR_Inst* from_;
    NUR_Inst* to_;
    RegChannels channels_;
    NUR_Inst* found_ = nullptr;
    Set<uint32_t> visited_;
    Set<const TZC_CALL_GRAPH_NODE*> writingFunctions_;
    Vector<Place> pending_;
};

// Whether b may run after a. Returns are not paired with their calls here.
bool canFollow(const NUR_Inst* a, const NUR_Inst* b) {
    if (!a->inBlock || !b->inBlock) return true;
    if (a->block == b->block) {
        for (const NUR_Inst* inst = a; inst != a->block->last; inst = inst->next) {
            if (inst->next == b) return true;
        }
    }
    const TZC_ERR err = needReachRelation(a->block->cfg->owner->callGraph);
    if (err) return true;  // memory is out, and nobody knows
    // Blocks that came after the relation was built are not in it.
    const TZC_BIT_VECTOR& reachable = a->block->globalReach.reachable;
    const uint32_t id = b->block->globalId;
    const bool isKnown = reachable.words && b->block->globalReach.reachable.words;
    return !isKnown || id >= reachable.bitCount || tzcBV_TestBit(&reachable, id);
}

}  // namespace

// Whether the channels of the registers may be written on a way between the two instructions, which
// are in one function; then *outInst is a writer.
extern "C" uint32_t _tzcDU_PathHasRedef(TZC_MM* mm, const TZC_DU_INFO* du, NUR_Inst* from,
                                        NUR_Inst* to, uint32_t first, uint32_t count,
                                        uint32_t channelMask, NUR_Inst** outInst) {
    RedefinitionSearch search(mm, du, from, to, {{first, count}, channelMask});
    NUR_Inst* writer = search.run();
    if (writer) *outInst = writer;
    return writer != nullptr;
}

// Whether `inst` may run after `from` and before `to`, wherever the three are.
extern "C" uint32_t _tzcDU_IsReachableBackward(const NUR_Inst* from, const NUR_Inst* to,
                                               const NUR_Inst* inst) {
    return canFollow(from, inst) && canFollow(inst, to);
}

// The writes of `from` and `to` themselves count too: def_use.h says when.
uint32_t tzcDU_IsRedefinedBetweenInsts(TZC_MM* mm, TZC_DU_INFO* du, NUR_Inst* from, NUR_Inst* to,
                                       NUR_Operand* operand, NUR_Inst** outInst) {
    NUR_OperandInfo info;
    NUR_Operand_GetOperandInfo(from, operand, &info);
    if (!hasRegister(info)) return 0;
    const RegChannels channels = {{info.first, info.count},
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
        writer = channels.findWriter(du, [&](const NUR_Inst* inst) {
            return _tzcDU_IsReachableBackward(from, to, inst) != 0;
        });
    }
    if (writer && outInst) *outInst = writer;
    return writer != nullptr;
}
