// Keeping the information up to date while passes change code.
#include <algorithm>

#include "analysis/cfg.h"
#include "analysis/def_use_internal.h"

using namespace tzc;

// ---- the reaching sets

namespace tzc {

TZC_ERR growReachingSets(TZC_DU_INFO* du) {
    const uint32_t count = defCount(du);
    if (count <= du->reachingDefs.dfa.flowSize) return TZC_OK;
    // Definitions come one by one and the shader has many sets.
    return tzcBVDFA_UpdateFlowSize(&du->reachingDefs, count + count / 4 + 64);
}

}  // namespace tzc

uint32_t _tzcDU_UpdateReachingDefs(TZC_DU_INFO* du, TZC_BASIC_BLOCK* block,
                                   const TZC_SIMPLE_RESIZABLE_ARRAY* indexes, uint32_t add) {
    TZC_BV_DFA* dfa = &du->reachingDefs;
    if (!block || !flowOf(dfa, block) || growReachingSets(du)) return 0;
    const auto patch = [&](TZC_BIT_VECTOR* set) {
        for (const uint32_t index : arrayOf<uint32_t>(*indexes)) {
            add ? tzcBV_SetBit(set, index) : tzcBV_ClearBit(set, index);
        }
    };
    // What reaches a function's end leaves the blocks that call it.
    const auto patchOut = [&](const TZC_BASIC_BLOCK* changed) {
        patch(&flowOf(dfa, changed)->out);
        if (changed->flowKind != TZC_FLOW_EXIT) return;
        patch(&flowOf(dfa, changed->cfg->owner)->out);
        forEachCallOf(changed->cfg->owner, [&](const NUR_Inst* call) {
            if (call->inBlock && flowOf(dfa, call->block)) patch(&flowOf(dfa, call->block)->out);
        });
    };
    patchOut(block);
    const HashTableView<uint32_t, TZC_BASIC_BLOCK*> blocks(&dfa->dfa.callGraph->blockTable);
    if (!block->globalReach.reachable.words) return 0;
    for (const int32_t id : SetBits(block->globalReach.reachable)) {
        const TZC_BASIC_BLOCK* reached = blocks.get(static_cast<uint32_t>(id));
        if (!reached || !flowOf(dfa, reached)) continue;
        patch(&flowOf(dfa, reached)->in);
        if (reached->flowKind == TZC_FLOW_ENTRY) patch(&flowOf(dfa, reached->cfg->owner)->in);
        if (reached != block) patchOut(reached);
    }
    return 1;
}

namespace {

// Where the patch for a definition starts; null when the instruction is in no block.
TZC_BASIC_BLOCK* blockOfDef(const TZC_DU_INFO* du, const NUR_Inst* inst) {
    if (isPseudoInst(inst)) return entryBlock(&mainNode(du->reachingDefs.dfa.callGraph)->cfg);
    return inst->inBlock ? inst->block : nullptr;
}

// A definition that is alone in its register channel reaches all that lies behind it, and nothing
// else changes.
void updateReachingDefs(TZC_DU_INFO* du, const NUR_Inst* inst, bool isAlone,
                        const TZC_SIMPLE_RESIZABLE_ARRAY* indexes, bool add) {
    if (!tzcSRARR_GetElementCount(indexes) || isDuStale(du)) return;
    TZC_BASIC_BLOCK* block = blockOfDef(du, inst);
    if (!isAlone || !_tzcDU_UpdateReachingDefs(du, block, indexes, add)) return markStale(du);
    if (!isPseudoInst(inst)) return;
    // It is there before the first block begins.
    for (const uint32_t index : arrayOf<uint32_t>(*indexes)) {
        for (TZC_BIT_VECTOR* in : {&flowOf(&du->reachingDefs, block)->in,
                                   &flowOf(&du->reachingDefs, block->cfg->owner)->in}) {
            add ? tzcBV_SetBit(in, index) : tzcBV_ClearBit(in, index);
        }
    }
}

TZC_ERR initIndexes(TZC_SIMPLE_RESIZABLE_ARRAY* indexes, const TZC_DU_INFO* du) {
    return tzcSRARR_Initialize(indexes, du->reachingDefs.dfa.scratchMM, 4, sizeof(uint32_t),
                               nullptr);
}

// What could not be added is missing from then on.
TZC_ERR staleAfter(TZC_ERR err, TZC_DU_INFO* du) {
    if (err) markStale(du);
    return err;
}

void clearIndexes(uint32_t* outIndexes, uint32_t count) {
    if (outIndexes) std::fill_n(outIndexes, size_t{count} * NUR_CHANNEL_COUNT, NUR_NONE);
}

}  // namespace

// ---- definitions

static TZC_ERR listOutputReg(TZC_DU_INFO* du, uint32_t reg) {
    const auto regs = arrayOf<uint32_t>(du->outputRegs);
    const bool isListed = std::ranges::find(regs, reg) != regs.end();
    return isListed ? TZC_ERR{TZC_OK} : append(du->outputRegs, reg);
}

// What the adder of a definition says of it; the rest follows from the instruction.
static constexpr uint32_t kGivenFlags =
    TZC_DEF_INPUT | TZC_DEF_OUTPUT | TZC_DEF_PER_VERTEX | TZC_DEF_PER_PATCH | TZC_DEF_SAMPLE_MASK;

// Adds one definition as the newest of its register.
static TZC_ERR addDef(TZC_DU_INFO* du, TZC_DU_DEF def, uint32_t* outIndex) {
    if (isRealInst(def.inst)) {
        def.flags |= instFlags(def.inst);
        if (defRangeOf(def.inst).isRange) def.useProperties |= TZC_DEF_INDEXED_ARRAY;
    }
    TZC_DU_REG& reg = regsOf(du)[def.reg];
    def.nextOfReg = reg.newestDef;
    def.web = def.nextInWeb = NUR_NONE;
    const uint32_t index = tzcBT_AddEntry(&du->defTable, &def);
    if (index == kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
    if (TZC_ERR err = indexDef(du, index)) {
        defAt(du, index)->inst = nullptr;
        return err;
    }
    reg.newestDef = *outIndex = index;
    return def.flags & TZC_DEF_OUTPUT ? listOutputReg(du, def.reg) : TZC_ERR{TZC_OK};
}

TZC_ERR _tzcDU_AddDefs(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t first, uint32_t count,
                       uint32_t channelMask, uint32_t halfMask, uint32_t defFlags,
                       uint32_t* outIndexes, TZC_SIMPLE_RESIZABLE_ARRAY* newIndexes,
                       uint32_t* outHasOther) {
    if (uint64_t{first} + count > NUR_NONE) return TZC_ERR_INVALID_ARGUMENT;
    if (TZC_ERR err = makeRegs(du, first + count)) return err;
    for (uint32_t reg = first; reg != first + count; ++reg) {
        uint32_t indexes[NUR_CHANNEL_COUNT];
        uint32_t allChannels = channelMask;
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            uint32_t& index = indexes[channel] = findDef(du, inst, reg, channel);
            if (index != NUR_NONE) {
                allChannels |= defAt(du, index)->channelMask;
            } else if (nurEnableHas(channelMask, channel)) {
                const TZC_DU_DEF def = {.inst = inst,
                                        .reg = reg,
                                        .channel = channel,
                                        .flags = static_cast<uint8_t>(defFlags & kGivenFlags),
                                        .useProperties = TZC_DEF_USED_IN_FUNCTION,
                                        .halfMask = static_cast<uint8_t>(halfMask)};
                *outHasOther |= _tzcDU_HasOtherDef(du, inst, reg, channel, 0);
                TZC_ERR err = addDef(du, def, &index);
                if (!err) err = append(*newIndexes, index);
                if (err) return err;
            }
        }
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            const uint32_t index = indexes[channel];
            if (index == NUR_NONE) continue;
            defAt(du, index)->channelMask = static_cast<uint8_t>(allChannels);
            if (outIndexes && nurEnableHas(channelMask, channel)) {
                outIndexes[(reg - first) * NUR_CHANNEL_COUNT + channel] = index;
            }
        }
    }
    return TZC_OK;
}

TZC_ERR tzcDU_AddNewDef(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t first, uint32_t count,
                        uint32_t channelMask, uint32_t halfMask, const uint32_t* defFlags,
                        uint32_t* outIndexes) {
    clearIndexes(outIndexes, count);
    if (!channelMask || !halfMask) return TZC_OK;
    TZC_SIMPLE_RESIZABLE_ARRAY newIndexes;
    TZC_ERR err = staleAfter(initIndexes(&newIndexes, du), du);
    if (err) return err;
    const uint32_t flags = defFlags ? *defFlags : 0;
    uint32_t hasOther = 0;
    err = _tzcDU_AddDefs(du, inst, first, count, channelMask, halfMask, flags, outIndexes,
                         &newIndexes, &hasOther);
    // An EMIT ends what an output holds.
    const bool isEmitted = flags & TZC_DEF_OUTPUT &&
                           du->reachingDefs.dfa.callGraph->shader->kind == NUR_SHADER_GEOMETRY;
    updateReachingDefs(du, inst, !err && !hasOther && !isEmitted, &newIndexes, true);
    tzcSRARR_Finalize(&newIndexes);
    return staleAfter(err, du);
}

namespace {

// Takes an entry out of the chain that begins at `first`.
template <class Entry, uint32_t Entry::*kNext>
void unchain(const TZC_BLOCK_TABLE& table, uint32_t* first, uint32_t index) {
    uint32_t* place = first;
    while (*place != index) {
        if (*place == NUR_NONE) return;
        place = &(duEntry<Entry>(table, *place)->*kNext);
    }
    *place = duEntry<Entry>(table, index)->*kNext;
}

void removeWebIfEmpty(TZC_DU_INFO* du, uint32_t webIndex) {
    const TZC_DU_WEB* web = webAt(du, webIndex);
    if (web->firstDef != NUR_NONE || web->firstUsage != NUR_NONE || web->channelMask) return;
    tzcBT_RemoveEntry(&du->webTable, webIndex);
}

void leaveWeb(TZC_DU_INFO* du, TZC_DU_DEF* def, uint32_t index) {
    if (def->web == NUR_NONE) return;
    TZC_DU_WEB* web = webAt(du, def->web);
    unchain<TZC_DU_DEF, &TZC_DU_DEF::nextInWeb>(du->defTable, &web->firstDef, index);
    --web->defCount;
    web->channelMask = 0;
    for (const TZC_DU_DEF* other : defsOf(du, web)) web->channelMask |= 1 << other->channel;
    removeWebIfEmpty(du, def->web);
}

void leaveWeb(TZC_DU_INFO* du, TZC_DU_USAGE* usage, uint32_t index) {
    if (usage->web == NUR_NONE) return;
    TZC_DU_WEB* web = webAt(du, usage->web);
    unchain<TZC_DU_USAGE, &TZC_DU_USAGE::nextInWeb>(du->usageTable, &web->firstUsage, index);
    removeWebIfEmpty(du, usage->web);
}

void deleteDef(TZC_DU_INFO* du, uint32_t index) {
    TZC_DU_DEF* def = defAt(du, index);
    while (TZC_UNI_LIST_NODE* node = tzcUNILST_RemoveHead(&def->usages)) {
        tzcSRARR_RemoveElementByKey(&usageAt(du, usageIndex(node))->defs, &index);
        tzcMM_Free(&du->pool.mm, node);
    }
    leaveWeb(du, def, index);
    unchain<TZC_DU_DEF, &TZC_DU_DEF::nextOfReg>(du->defTable, &regsOf(du)[def->reg].newestDef,
                                                index);
    unindexDef(du, index);
    *def = {.reg = NUR_NONE,
            .channel = kAnyChannel,
            .useProperties = TZC_DEF_USED_IN_FUNCTION,
            .nextOfReg = NUR_NONE,
            .web = NUR_NONE,
            .nextInWeb = NUR_NONE};
}

}  // namespace

void tzcDU_DeleteDef(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t first, uint32_t count,
                     uint32_t channelMask, uint32_t halfMask, uint32_t* outIndexes) {
    clearIndexes(outIndexes, count);
    if (!channelMask || !halfMask) return;
    TZC_SIMPLE_RESIZABLE_ARRAY deleted;
    bool isAlone = initIndexes(&deleted, du) == TZC_OK;
    count = knownRegs(du, first, count);
    forEachRegChannel(first, count, channelMask, [&](uint32_t reg, uint32_t channel) {
        const uint32_t index = findDef(du, inst, reg, channel);
        if (index == NUR_NONE) return;
        if (outIndexes) outIndexes[(reg - first) * NUR_CHANNEL_COUNT + channel] = index;
        isAlone = isAlone && !_tzcDU_HasOtherDef(du, inst, reg, channel, 0) &&
                  append(deleted, index) == TZC_OK;
        deleteDef(du, index);
        if (!isAlone) markStale(du);
    });
    updateReachingDefs(du, inst, isAlone, &deleted, false);
    tzcSRARR_Finalize(&deleted);
}

// ---- usages

namespace {

// visit(index) for each definition of the register channels by the instruction, or by any one.
template <class Visit>
void forEachDefBy(const TZC_DU_INFO* du, const NUR_Inst* defInst, uint32_t first, uint32_t count,
                  uint32_t channelMask, Visit visit) {
    forEachRegChannel(first, knownRegs(du, first, count), channelMask,
                      [&](uint32_t reg, uint32_t channel) {
                          if (defInst != ANY_DEF_INST) {
                              const uint32_t index = findDef(du, defInst, reg, channel);
                              if (index != NUR_NONE) visit(index);
                              return;
                          }
                          const auto defs = defsOfReg(du, reg);
                          for (auto def = defs.begin(); def != defs.end(); ++def) {
                              if ((*def)->channel == channel) visit(def.index());
                          }
                      });
}

}  // namespace

TZC_ERR tzcDU_AddNewUsage(TZC_DU_INFO* du, NUR_Inst* defInst, NUR_Inst* useInst,
                          NUR_Operand* operand, uint32_t isIndex, uint32_t first, uint32_t count,
                          uint32_t channelMask, uint32_t halfMask, uint32_t* outIndex) {
    if (outIndex) *outIndex = NUR_NONE;
    if (!du->isUsagesBuilt || !channelMask || !halfMask) return TZC_OK;
    if (isPseudoInst(useInst) || isEmit(useInst)) {
        for (uint32_t i = 0; i < count; ++i) {
            if (TZC_ERR err = listOutputReg(du, first + i)) return staleAfter(err, du);
        }
    } else {
        NUR_OperandInfo info;
        NUR_Operand_GetOperandInfo(useInst, operand, &info);
        if (!hasRegister(info)) return TZC_OK;
    }
    TZC_BIT_VECTOR defs;
    TZC_ERR err = tzcBV_Initialize(&defs, du->reachingDefs.dfa.scratchMM,
                                   static_cast<int32_t>(std::max(defCount(du), 1u)));
    if (err) return staleAfter(err, du);
    forEachDefBy(du, defInst, first, count, channelMask,
                 [&](uint32_t index) { tzcBV_SetBit(&defs, index); });
    err = _tzcDU_AddUsage(du, &defs, useInst, operand, isIndex, first, count, channelMask, halfMask,
                          1, outIndex);
    if (!err && du->isWebsBuilt) err = _tzcDU_BuildWeb(du, &defs);
    tzcBV_Finalize(&defs);
    return staleAfter(err, du);
}

void tzcDU_DeleteUsage(TZC_DU_INFO* du, NUR_Inst* defInst, NUR_Inst* useInst, NUR_Operand* operand,
                       uint32_t isIndex, uint32_t first, uint32_t count, uint32_t channelMask,
                       uint32_t halfMask, uint32_t* outIndex) {
    if (outIndex) *outIndex = NUR_NONE;
    if (!channelMask || !halfMask) return;
    const uint32_t index = findUsage(du, useInst, operand, isIndex);
    if (index == NUR_NONE) return;
    if (outIndex) *outIndex = index;
    TZC_DU_USAGE* usage = usageAt(du, index);
    forEachDefBy(du, defInst, first, count, channelMask, [&](uint32_t defIndex) {
        if (!tzcSRARR_RemoveElementByKey(&usage->defs, &defIndex)) return;
        TZC_UNI_LIST* usages = &defAt(du, defIndex)->usages;
        for (TZC_UNI_LIST_NODE* node = usages->head; node; node = node->next) {
            if (usageIndex(node) != index) continue;
            tzcUNILST_Remove(usages, node);
            tzcMM_Free(&du->pool.mm, node);
            break;
        }
    });
    if (tzcSRARR_GetElementCount(&usage->defs)) return;
    leaveWeb(du, usage, index);
    removeFromIndex(&du->usageIndex, _tzcDU_UsageHash(usage), index);
    tzcSRARR_Finalize(&usage->defs);
    *usage = {};
    usage->operand = reinterpret_cast<NUR_Operand*>(UNDEF_INST);
    usage->web = usage->nextInWeb = NUR_NONE;
}
