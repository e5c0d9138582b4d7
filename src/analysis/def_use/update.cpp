// Keeping the information up to date while passes change code. The links between definitions and
// usages change at once. The sets of reaching definitions are dropped, to be solved again when
// somebody asks. A definition that comes or goes where its register channel has others may change
// what reaches far-off code, which is not followed here: the information is marked as stale. The
// pass manager then builds it anew for the next pass, unless usages have been built, whose links
// the passes keep up to date.
#include <algorithm>

#include "analysis/cfg.h"
#include "analysis/def_use/internal.h"
#include "support/try.h"

using namespace tzc;

// ---- the reaching sets

void tzcDU_DropReachingSets(TZC_DU_INFO* du) {
    TZC_BV_DFA* dfa = &du->reachingDefs;
    if (!hasSets(dfa)) return;
    const TZC_DFA head = dfa->dfa;
    tzcBVDFA_Finalize(dfa);
    *dfa = {head};
}

// A definition came or went: the sets go, to be solved again when they are asked for. Unless it is
// alone in its register channel, the information is stale.
extern "C" void _tzcDU_UpdateReachingDefs(TZC_DU_INFO* du, uint32_t isAlone) {
    tzcDU_DropReachingSets(du);
    if (!isAlone) markStale(du);
}

namespace {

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

// Whether another instruction defines the register channel; with sameBlock, one of the same block.
extern "C" uint32_t _tzcDU_HasOtherDef(const TZC_DU_INFO* du, const NUR_Inst* inst, uint32_t reg,
                                       uint32_t channel, uint32_t sameBlock) {
    for (const TZC_DU_DEF* def : defsOfReg(du, reg)) {
        if (def->channel != channel || def->inst == inst) continue;
        if (!sameBlock || isInSameBlock(def->inst, inst)) return 1;
    }
    return 0;
}

static TZC_ERR listOutputReg(TZC_DU_INFO* du, uint32_t reg) {
    const auto regs = arrayOf<uint32_t>(du->outputRegs);
    const bool isListed = std::ranges::find(regs, reg) != regs.end();
    return isListed ? TZC_OK : append(du->outputRegs, reg);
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
    def.web = def.nextInWeb = NUR_NONE;
    const uint32_t index = tzcBT_AddEntry(&du->defTable, &def);
    if (index == kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
    if (TZC_ERR err = indexDef(du, index)) {
        defAt(du, index)->inst = nullptr;  // as of a deleted one
        return err;
    }
    makeNewest(du, index);
    *outIndex = index;
    return def.flags & TZC_DEF_OUTPUT ? listOutputReg(du, def.reg) : TZC_OK;
}

// Adds the definitions that are missing. *outHasOther becomes 1 when one of them is not the only
// definition of its register channel.
extern "C" TZC_ERR _tzcDU_AddDefs(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t first, uint32_t count,
                                  uint32_t channelMask, uint32_t halfMask, uint32_t defFlags,
                                  uint32_t* outIndexes, uint32_t* outHasOther) {
    if (uint64_t{first} + count > NUR_NONE) return TZC_ERR_INVALID_ARGUMENT;
    TZC_TRY(makeRegs(du, first + count));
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
                *outHasOther |= _tzcDU_HasOtherDef(du, inst, reg, channel, /*sameBlock=*/0);
                TZC_TRY(addDef(du, def, &index));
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
    const uint32_t flags = defFlags ? *defFlags : 0;
    uint32_t hasOther = 0;
    const TZC_ERR err =
        _tzcDU_AddDefs(du, inst, first, count, channelMask, halfMask, flags, outIndexes, &hasOther);
    // What an output holds ends at an EMIT: even its only definition does not reach all code.
    const bool isEmitted = flags & TZC_DEF_OUTPUT &&
                           du->reachingDefs.dfa.callGraph->shader->kind == NUR_SHADER_GEOMETRY;
    _tzcDU_UpdateReachingDefs(du, !hasOther && !isEmitted);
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

void leaveWeb(TZC_DU_INFO* du, TZC_DU_DEF* def, uint32_t index) {
    if (def->web == NUR_NONE) return;
    TZC_DU_WEB* web = webAt(du, def->web);
    unchain<TZC_DU_DEF, &TZC_DU_DEF::nextInWeb>(du->defTable, &web->firstDef, index);
    --web->defCount;
    web->channelMask = 0;
    for (const TZC_DU_DEF* other : defsOf(du, web)) web->channelMask |= 1 << other->channel;
}

void leaveWeb(TZC_DU_INFO* du, TZC_DU_USAGE* usage, uint32_t index) {
    if (usage->web == NUR_NONE) return;
    TZC_DU_WEB* web = webAt(du, usage->web);
    unchain<TZC_DU_USAGE, &TZC_DU_USAGE::nextInWeb>(du->usageTable, &web->firstUsage, index);
}

void deleteDef(TZC_DU_INFO* du, uint32_t index) {
    TZC_DU_DEF* def = defAt(du, index);
    for (TZC_DU_USAGE* usage : usagesOf(du, def))
        usage->defs.eraseIf([index](uint32_t other) { return other == index; });
    leaveWeb(du, def, index);
    const bool isNewest = def->previousOfReg == NUR_NONE;
    (isNewest ? regsOf(du)[def->reg].newestDef : defAt(du, def->previousOfReg)->nextOfReg) =
        def->nextOfReg;
    if (def->nextOfReg != NUR_NONE) defAt(du, def->nextOfReg)->previousOfReg = def->previousOfReg;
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
    count = knownRegs(du, first, count);
    forEachRegChannel(first, count, channelMask, [&](uint32_t reg, uint32_t channel) {
        const uint32_t index = findDef(du, inst, reg, channel);
        if (index == NUR_NONE) return;
        if (outIndexes) outIndexes[(reg - first) * NUR_CHANNEL_COUNT + channel] = index;
        // What is stale already stays so, which spares the search.
        _tzcDU_UpdateReachingDefs(
            du, !isDuStale(du) && !_tzcDU_HasOtherDef(du, inst, reg, channel, /*sameBlock=*/0));
        deleteDef(du, index);
    });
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
    Vector<uint32_t> defs(du->reachingDefs.dfa.scratchMM);
    TZC_ERR err = TZC_OK;
    forEachDefBy(du, defInst, first, count, channelMask, [&](uint32_t index) {
        if (!err) err = defs.push(index);
    });
    if (err) return staleAfter(err, du);
    return linkUsage(du, defs, useInst, operand, isIndex, channelMask, halfMask, outIndex);
}

TZC_ERR tzc::linkUsage(TZC_DU_INFO* du, Vector<uint32_t>& defs, NUR_Inst* inst,
                       NUR_Operand* operand, uint32_t isIndex, uint32_t channelMask,
                       uint32_t halfMask, uint32_t* outIndex) {
    TZC_ERR err =
        _tzcDU_AddUsage(du, defs, inst, operand, isIndex, channelMask, halfMask, outIndex);
    if (!err && du->isWebsBuilt) err = _tzcDU_BuildWeb(du, defs);
    return staleAfter(err, du);
}

TZC_ERR tzc::linkWithDef(TZC_DU_INFO* du, uint32_t usageIndex, uint32_t defIndex) {
    TZC_ERR err = _tzcDU_LinkUsage(du, usageIndex, defIndex);
    if (!err && du->isWebsBuilt) {
        Vector<uint32_t> seeds(du->reachingDefs.dfa.scratchMM);
        err = seeds.push(defIndex);
        if (!err) err = _tzcDU_BuildWeb(du, seeds);
    }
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
    usage->defs.eraseIf([&](uint32_t defIndex) {
        const TZC_DU_DEF* def = defAt(du, defIndex);
        const bool isNamed = (defInst == ANY_DEF_INST || def->inst == defInst) &&
                             def->reg - first < count && nurEnableHas(channelMask, def->channel);
        if (isNamed) defAt(du, defIndex)->usages.remove(index);
        return isNamed;
    });
    if (!usage->defs.size()) deleteUsage(du, index);
}

void tzc::deleteUsage(TZC_DU_INFO* du, uint32_t index) {
    TZC_DU_USAGE* usage = usageAt(du, index);
    for (const uint32_t defIndex : defIndexesOf(usage)) defAt(du, defIndex)->usages.remove(index);
    leaveWeb(du, usage, index);
    removeFromIndex(&du->usageIndex, _tzcDU_UsageHash(usage), index);
    // A deleted entry stays in the table, and is known by these values.
    *usage = {};
    usage->operand = reinterpret_cast<NUR_Operand*>(UNDEF_INST);
    usage->web = usage->nextInWeb = NUR_NONE;
}
