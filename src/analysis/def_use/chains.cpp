// The usages, and their links with the definitions that reach them.
#include <algorithm>

#include "analysis/def_use/found_code.h"
#include "analysis/def_use/internal.h"
#include "analysis/def_use/reach_finder.h"
#include "nur/code/opcode_table.h"
#include "support/memory.h"

using namespace tzc;

// ---- keys

// Usages are looked up in about the order of their operands in memory. With the operand's address
// as hash, neighbours share a cache line. An output's register, unlike an operand, is used by
// several instructions.
uint32_t _tzcDU_UsageHash(const TZC_DU_USAGE* usage) {
    const uint64_t operand = usage->outputReg;  // or the operand, which shares its place
    if (operand > UINT32_MAX) [[likely]]
        return static_cast<uint32_t>(operand / alignof(NUR_Operand));
    return hashWords(reinterpret_cast<uintptr_t>(usage->inst), operand);
}

namespace tzc {

uint32_t findUsage(const TZC_DU_INFO* du, const NUR_Inst* inst, const NUR_Operand* operand,
                   uint32_t isIndex) {
    TZC_DU_USAGE key;
    key.inst = const_cast<NUR_Inst*>(inst);
    key.operand = const_cast<NUR_Operand*>(operand);
    const uint32_t index = findInIndex(du->usageIndex, _tzcDU_UsageHash(&key), [&](uint32_t entry) {
        const TZC_DU_USAGE* usage = usageAt(du, entry);
        return usage->operand == operand && usage->inst == inst && usage->isIndex == isIndex;
    });
    return index == kEmptySlot ? NUR_NONE : index;
}

}  // namespace tzc

// ---- one usage

namespace {

// What a usage tells of the definitions that it reads.
uint32_t propertiesOf(const TZC_DU_USAGE* usage) {
    uint32_t properties = usage->isIndex ? uint32_t{TZC_DEF_USED_AS_INDEX} : 0;
    const NUR_Inst* inst = usage->inst;
    if (isPseudoInst(inst) || isEmit(inst)) return properties;
    if (inst->opcode == NUR_OP_SWIZZLE || (isVision(inst) && usage->operand == inst->src[0])) {
        properties |= TZC_DEF_USED_BY_VISION;
    }
    if (usage->operand == storedDataOf(inst)) properties |= TZC_DEF_STORED;
    if (inst->opcode == NUR_OP_LDARR && usage->operand == inst->src[0] &&
        inst->src[1]->kind != NUR_OPND_IMMEDIATE) {
        properties |= TZC_DEF_INDEXED_ARRAY;
    }
    return properties;
}

bool hasOneFunction(const TZC_DU_INFO* du) {
    return tzcDG_GetNodeCount(&du->reachingDefs.dfa.callGraph->graph) == 1;
}

TZC_ERR makeUsage(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand, uint32_t isIndex,
                  uint32_t channelMask, uint32_t halfMask, uint32_t* outIndex) {
    if (isRealInst(inst) && inst->opcode == NUR_OP_LDARR) du->hasArrayLoads = 1;
    *outIndex = usageCount(du);
    auto* usage = static_cast<TZC_DU_USAGE*>(tzcBT_AllocEntry(&du->usageTable));
    if (!usage) return TZC_ERR_OUT_OF_MEMORY;
    usage->inst = inst;
    usage->operand = operand;
    usage->isIndex = isIndex;
    usage->channelMask = static_cast<uint8_t>(channelMask);
    usage->halfMask = static_cast<uint8_t>(halfMask);
    usage->web = usage->nextInWeb = NUR_NONE;
    return addToIndex(&du->usageIndex, *outIndex,
                      [du](uint32_t entry) { return _tzcDU_UsageHash(usageAt(du, entry)); });
}

// Half of a link: the usage knows its definitions.
TZC_ERR linkToDefs(TZC_DU_INFO* du, uint32_t usageIndex, std::span<const uint32_t> defs) {
    TZC_DU_USAGE* usage = usageAt(du, usageIndex);
    TZC_TRY(usage->defs.append(&du->pool.mm, defs));
    if (const uint32_t properties = propertiesOf(usage)) {
        for (const uint32_t def : defs) defAt(du, def)->useProperties |= properties;
    }
    return TZC_OK;
}

// The other half: the definitions know the usage. While all chains are built, linkAllBack() does
// this for all of them at once.
TZC_ERR linkBack(TZC_DU_INFO* du, uint32_t usageIndex, std::span<const uint32_t> defs) {
    const NUR_Inst* inst = usageAt(du, usageIndex)->inst;
    const NUR_Function* function =
        hasOneFunction(du) || !isRealInst(inst) ? nullptr : functionOf(inst);
    for (const uint32_t index : defs) {
        TZC_DU_DEF* def = defAt(du, index);
        TZC_TRY(def->usages.append(&du->pool.mm, usageIndex));
        if (function && isRealInst(def->inst) && function != functionOf(def->inst))
            def->useProperties &= ~TZC_DEF_USED_IN_FUNCTION;
    }
    return TZC_OK;
}

TZC_ERR link(TZC_DU_INFO* du, uint32_t usageIndex, std::span<const uint32_t> defs) {
    if (defs.empty()) return TZC_OK;
    TZC_TRY(linkToDefs(du, usageIndex, defs));
    return du->isUsagesBuilt ? linkBack(du, usageIndex, defs) : TZC_OK;
}

// Takes those out of `defs` that are linked already.
TZC_ERR eraseLinked(const TZC_DU_INFO* du, Vector<uint32_t>& defs,
                    std::span<const uint32_t> linked) {
    constexpr uint32_t kFew = 16;
    if (defs.size() <= kFew) {
        defs.eraseIf([&](uint32_t def) { return std::ranges::find(linked, def) != linked.end(); });
        return TZC_OK;
    }
    Vector<uint32_t> sorted(du->reachingDefs.dfa.scratchMM);
    for (const uint32_t def : linked) TZC_TRY(sorted.push(def));
    std::ranges::sort(sorted);
    defs.eraseIf([&](uint32_t def) { return std::ranges::binary_search(sorted, def); });
    return TZC_OK;
}

}  // namespace

TZC_ERR _tzcDU_AddUsage(TZC_DU_INFO* du, Vector<uint32_t>& defs, NUR_Inst* inst,
                        NUR_Operand* operand, uint32_t isIndex, uint32_t channelMask,
                        uint32_t halfMask, uint32_t* outIndex) {
    if (!channelMask || !halfMask) return TZC_OK;
    uint32_t index = findUsage(du, inst, operand, isIndex);
    if (index == NUR_NONE) {
        TZC_TRY(makeUsage(du, inst, operand, isIndex, channelMask, halfMask, &index));
    } else {
        TZC_TRY(eraseLinked(du, defs, defIndexesOf(usageAt(du, index))));
    }
    if (outIndex) *outIndex = index;
    TZC_DU_USAGE* usage = usageAt(du, index);
    usage->channelMask |= channelMask;
    if (halfMask != kBothHalves)
        defs.eraseIf([&](uint32_t def) { return !(defAt(du, def)->halfMask & halfMask); });
    return link(du, index, defs);
}

TZC_ERR _tzcDU_LinkUsage(TZC_DU_INFO* du, uint32_t usageIndex, uint32_t defIndex) {
    const TZC_DU_USAGE* usage = usageAt(du, usageIndex);
    const auto linked = defIndexesOf(usage);
    if (!(defAt(du, defIndex)->halfMask & usage->halfMask) ||
        std::ranges::find(linked, defIndex) != linked.end())
        return TZC_OK;
    return link(du, usageIndex, {&defIndex, 1});
}

// ---- what leaves the shader

// Whether `inst` takes the output that the definition writes. Asked about the end of the shader, it
// also clears the output flag of a definition that reaches neither that nor an EMIT: the register
// allocator may then treat it as any other value.
extern "C" uint32_t _tzcDU_IsOutputDefUsed(const TZC_DU_INFO* du,
                                           std::span<const uint32_t> reaching, uint32_t index,
                                           const NUR_Inst* inst) {
    TZC_DU_DEF* def = defAt(du, index);
    if (std::ranges::binary_search(reaching, index)) return (def->flags & TZC_DEF_OUTPUT) != 0;
    if (inst != OUTPUT_USAGE_INST) return 0;
    for (const TZC_DU_USAGE* usage : usagesOf(du, def)) {
        if (isOutputUsage(usage)) return 0;
    }
    def->flags &= ~TZC_DEF_OUTPUT;
    return 0;
}

// The usage of one register by an EMIT or OUTPUT_USAGE_INST, if outputs are among what reaches it.
// `reaching` is sorted.
extern "C" TZC_ERR _tzcDU_AddOutputUsages(TZC_DU_INFO* du, std::span<const uint32_t> reaching,
                                          uint32_t reg, NUR_Inst* inst) {
    uint32_t usage = NUR_NONE;
    const auto defs = defsOfReg(du, reg);
    for (auto it = defs.begin(); it != defs.end(); ++it) {
        TZC_DU_DEF* def = *it;
        if (!(def->flags & TZC_DEF_OUTPUT) ||
            !_tzcDU_IsOutputDefUsed(du, reaching, it.index(), inst))
            continue;
        if (usage == NUR_NONE) {
            TZC_TRY(
                makeUsage(du, inst, outputOperand(reg), /*isIndex=*/0, 0, def->halfMask, &usage));
        }
        usageAt(du, usage)->channelMask |= 1 << def->channel;
        const uint32_t index = it.index();
        TZC_TRY(link(du, usage, {&index, 1}));
    }
    return TZC_OK;
}

// ---- all of them

namespace {

// Gives each definition the list of its usages, at once and so in the size that it needs.
TZC_ERR linkAllBack(TZC_DU_INFO* du, TZC_MM* mm) {
    Vector<uint32_t> counts(mm);
    Vector<uint32_t*> ends(mm);
    TZC_TRY(counts.resize(defCount(du)));
    TZC_TRY(ends.reserve(defCount(du)));
    for (uint32_t index = 0; index < usageCount(du); ++index) {
        for (const uint32_t def : defIndexesOf(usageAt(du, index))) ++counts[def];
    }
    for (uint32_t def = 0; def < counts.size(); ++def) {
        ends.pushReserved(defAt(du, def)->usages.makeRoom(&du->pool.mm, counts[def]));
        if (!ends.back()) return TZC_ERR_OUT_OF_MEMORY;
    }
    for (uint32_t index = 0; index < usageCount(du); ++index) {
        for (const uint32_t def : defIndexesOf(usageAt(du, index))) *ends[def]++ = index;
    }
    if (hasOneFunction(du)) return TZC_OK;
    // Usages come function by function. So if any of a definition's is in another function, its
    // first or its last one is.
    for (uint32_t index = 0; index < counts.size(); ++index) {
        TZC_DU_DEF* def = defAt(du, index);
        if (!counts[index] || !isRealInst(def->inst)) continue;
        for (const uint32_t usage : {def->usages[0], ends[index][-1]}) {
            if (functionOf(usageAt(du, usage)->inst) != functionOf(def->inst))
                def->useProperties &= ~TZC_DEF_USED_IN_FUNCTION;
        }
    }
    return TZC_OK;
}

class UsageFinder {
  public:
    UsageFinder(TZC_DU_INFO* du, FoundCode& code, TZC_MM* mm)
        : du_(du), code_(code), mm_(mm), flow_(mm), reach_(du, code, flow_, mm), defs_(mm) {}

    TZC_ERR run(const TZC_CALL_GRAPH* callGraph) {
        TZC_TRY(flow_.build(callGraph, ShaderFlow::Calls::Over));
        TZC_TRY(code_.placeIn(flow_));
        TZC_TRY(reach_.build());
        for (uint32_t stretch = 0; stretch < flow_.size(); ++stretch) {
            reach_.enter(stretch);
            uint32_t next = code_.starts[stretch].read;
            for (NUR_Inst* inst : flow_.code(stretch)) {
                for (; next < code_.reads.size() && code_.reads[next].inst == inst; ++next)
                    TZC_TRY(addRead(code_.reads[next]));
                if (code_.hasEmit && isEmit(inst)) TZC_TRY(addOutputs(inst));
                reach_.pass(inst);
            }
        }
        // The end of the shader comes last: it asks the links back which outputs an EMIT has taken.
        // Its own are added to them one by one, which link() does once the usages count as built.
        TZC_TRY(linkAllBack(du_, mm_));
        du_->isUsagesBuilt = 1;
        return addOutputs(OUTPUT_USAGE_INST);
    }

  private:
    TZC_ERR addRead(const FoundRead& read) {
        if (!read.channelMask) return TZC_OK;
        defs_.clear();
        const uint32_t end = read.first + knownRegs(du_, read.first, read.count);
        for (uint32_t reg = read.first; reg < end; ++reg)
            TZC_TRY(reach_.find(reg, read.channelMask, defs_));
        uint32_t usage;
        TZC_TRY(makeUsage(du_, read.inst, read.operand, /*isIndex=*/0, read.channelMask,
                          kBothHalves, &usage));
        return linkToDefs(du_, usage, defs_);
    }

    TZC_ERR addOutputs(NUR_Inst* inst) {
        for (const uint32_t reg : arrayOf<uint32_t>(du_->outputRegs)) {
            defs_.clear();
            if (inst != OUTPUT_USAGE_INST) {
                TZC_TRY(reach_.find(reg, NUR_ENABLE_XYZW, defs_));
            } else if (flow_.end() != NUR_NONE) {
                TZC_TRY(reach_.findBehind(flow_.end(), reg, NUR_ENABLE_XYZW, defs_));
            }
            std::ranges::sort(defs_);
            TZC_TRY(_tzcDU_AddOutputUsages(du_, defs_, reg, inst));
        }
        return TZC_OK;
    }

    TZC_DU_INFO* du_;
    FoundCode& code_;
    TZC_MM* mm_;
    ShaderFlow flow_;
    ReachFinder reach_;
    Vector<uint32_t> defs_;
};

}  // namespace

TZC_ERR tzc::_tzcDU_BuildUsages(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du, FoundCode& code,
                                TZC_MM* scratch) {
    const uint32_t estimate = code.reads.size() + tzcSRARR_GetElementCount(&du->outputRegs);
    TZC_TRY(initDuTable(&du->usageTable, &du->pool.mm, sizeof(TZC_DU_USAGE)));
    TZC_TRY(initIndex(&du->usageIndex, &du->pool.mm, estimate));
    const TZC_ERR err = UsageFinder(du, code, scratch).run(callGraph);
    du->isUsagesBuilt = 1;  // also in part, to be destroyed
    return err;
}

// `whole`: the definitions go as well, so that nobody need unlink them.
extern "C" void _tzcDU_DestroyUsages(TZC_DU_INFO* du, uint32_t whole) {
    if (!du->isUsagesBuilt) return;
    _tzcDU_DestroyWebs(du, whole);
    for (uint32_t index = 0; !whole && index < defCount(du); ++index) {
        TZC_DU_DEF* def = defAt(du, index);
        def->useProperties &= TZC_DEF_INDEXED_ARRAY;  // which the definition may have by itself
        def->useProperties |= TZC_DEF_USED_IN_FUNCTION;
        def->usages = {};
    }
    tzcBT_Finalize(&du->usageTable);
    finalizeIndex(&du->usageIndex);
    du->isUsagesBuilt = 0;
}

TZC_ERR tzcNUR_BuildDefUsageChains(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du, uint32_t rebuild) {
    if (du->isUsagesBuilt) {
        if (!rebuild) return TZC_OK;
        _tzcDU_DestroyUsages(du, /*whole=*/0);
    }
    TZC_PMP scratch{};
    TZC_ERR err = tzcPMP_Intialize(&scratch, nullptr, 1 << 13, 8, TZC_PMP_POOLED);
    if (!err) {
        FoundCode code(&scratch.mm);
        err = code.read(callGraph);
        if (!err) err = code.findDefIndexes(du);
        if (!err) err = _tzcDU_BuildUsages(callGraph, du, code, &scratch.mm);
    }
    if (err) _tzcDU_DestroyUsages(du, /*whole=*/0);
    (void)tzcPMP_Finalize(&scratch);
    return err;
}

TZC_ERR tzcNUR_DestroyDefUsageChains(TZC_DU_INFO* du) {
    _tzcDU_DestroyUsages(du, /*whole=*/0);
    if (isDuValid(du)) markStale(du);
    return TZC_OK;
}
