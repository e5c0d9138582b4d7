// Walks along the chains and the questions that passes ask before they change code.
#include "analysis/def_use/internal.h"

using namespace tzc;

// ---- iterators

void tzcDUUsageIterator_Init(TZC_DU_USAGE_ITERATOR* it, TZC_DU_INFO* du, NUR_Inst* defInst,
                             uint32_t reg, uint32_t channel, uint32_t sameBlock) {
    // The result is NUR_NONE when the instruction does not define this channel. Then `usages`
    // stays null, and both First and Next return null.
    const uint32_t index = findDef(du, defInst, reg, channel);
    *it = {.du = du, .sameBlock = sameBlock, .defInst = defInst};
    if (index != NUR_NONE) it->usages = &defAt(du, index)->usages;
}

// Returns the first usage at or behind `place` that passes the block filter. `it->place` stays on
// the usage it returns, so Next can step on from there.
static TZC_DU_USAGE* usageFrom(TZC_DU_USAGE_ITERATOR* it, uint32_t place) {
    const TZC_DU_USAGE_LIST& usages = *it->usages;
    for (it->place = place; !usages.isPastEnd(it->place);
         it->place = usages.placeAfter(it->place)) {
        TZC_DU_USAGE* usage = usageAt(it->du, usages[it->place]);
        if (!it->sameBlock || isInSameBlock(usage->inst, it->defInst)) return usage;
    }
    return nullptr;
}

TZC_DU_USAGE* tzcDUUsageIterator_First(TZC_DU_USAGE_ITERATOR* it) {
    return it->usages ? usageFrom(it, it->usages->firstPlace()) : nullptr;
}

// First has to be called before this, as it puts `place` on the first usage. Next steps off the
// current place before it looks.
TZC_DU_USAGE* tzcDUUsageIterator_Next(TZC_DU_USAGE_ITERATOR* it) {
    return it->usages ? usageFrom(it, it->usages->placeAfter(it->place)) : nullptr;
}

void tzcDUDefIterator_Init(TZC_DU_DEF_ITERATOR* it, TZC_DU_INFO* du, NUR_Inst* useInst,
                           NUR_Operand* operand, uint32_t isIndex, uint32_t sameBlock) {
    const uint32_t index = findUsage(du, useInst, operand, isIndex);
    *it = {.du = du, .sameBlock = sameBlock};
    if (index != NUR_NONE) it->usage = usageAt(du, index);
}

TZC_DU_DEF* tzcDUDefIterator_First(TZC_DU_DEF_ITERATOR* it) {
    // Going back to 0 lets the same iterator be walked again.
    it->position = 0;
    return tzcDUDefIterator_Next(it);
}

// Init leaves the position at 0, so a loop may also begin with Next and leave out First, as
// tzcDU_AreAllReachingDefsUnique does.
TZC_DU_DEF* tzcDUDefIterator_Next(TZC_DU_DEF_ITERATOR* it) {
    if (!it->usage) return nullptr;
    const auto defs = defIndexesOf(it->usage);
    while (it->position < defs.size()) {
        // The position moves on before the block filter is asked, so a definition that is skipped
        // does not come up again.
        TZC_DU_DEF* def = defAt(it->du, defs[it->position++]);
        if (!it->sameBlock || isInSameBlock(def->inst, it->usage->inst)) return def;
    }
    return nullptr;
}

void tzcDUDefCursor_Init(TZC_DU_DEF_CURSOR* cursor, TZC_DU_INFO* du, NUR_Inst* inst, uint32_t reg,
                         uint32_t channel, uint32_t sameBlock, uint32_t toOlder) {
    *cursor = {du, sameBlock, toOlder, inst, reg, channel};
}

// The newest definition comes first. So the next newer one is the last that comes before the
// cursor's, and the next older one the first behind it.
uint32_t tzcDUDefCursor_Next(TZC_DU_DEF_CURSOR* cursor) {
    // With the instructions 4, 3, 2, 1 in the list and the cursor at 2, `newer` becomes 4 and then
    // 3, and `older` becomes 1. Each newer one overwrites the last, so the nearest remains.
    NUR_Inst *newer = nullptr, *older = nullptr;
    bool isPassed = false;
    for (const TZC_DU_DEF* def : defsOfReg(cursor->du, cursor->reg)) {
        if (def->channel != cursor->channel) continue;
        if (def->inst == cursor->inst) {
            isPassed = true;
        } else if (!cursor->sameBlock || isInSameBlock(def->inst, cursor->inst)) {
            (isPassed ? older : newer) = def->inst;
        }
        // On the way to newer ones the search can end at the cursor's own entry. On the way to
        // older ones it must go on behind it until one passes the filters.
        if (cursor->toOlder ? older != nullptr : isPassed) break;
    }
    NUR_Inst* const next = cursor->toOlder ? older : newer;
    // The cursor stays where it is when there is no further definition, so its instruction remains
    // valid for the caller.
    if (!next) return 0;
    cursor->inst = next;
    return 1;
}

// ---- entries

template <class Entry>
static Entry* giveWeb(const TZC_DU_INFO* du, Entry* entry, TZC_DU_WEB** outWeb) {
    // An entry may exist without a web. Both that and a missing entry set *outWeb to null, so the
    // caller does not keep an old value.
    const bool hasWeb = entry && entry->web != NUR_NONE;
    if (outWeb) *outWeb = hasWeb ? webAt(du, entry->web) : nullptr;
    return entry;
}

TZC_DU_DEF* tzcDU_GetDef(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t reg, uint32_t channel,
                         TZC_DU_WEB** outWeb) {
    const uint32_t index = findDef(du, inst, reg, channel);
    return giveWeb(du, index == NUR_NONE ? nullptr : defAt(du, index), outWeb);
}

TZC_DU_USAGE* tzcDU_GetUsage(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand,
                             uint32_t isIndex, TZC_DU_WEB** outWeb) {
    const uint32_t index = findUsage(du, inst, operand, isIndex);
    return giveWeb(du, index == NUR_NONE ? nullptr : usageAt(du, index), outWeb);
}

// ---- who uses what an instruction defines

namespace {

template <class Value>
void give(Value* out, Value value) {
    if (out) *out = value;
}

// Calls visit(usage) for each usage of each definition until one call returns false.
template <class Visit>
bool allUsagesOf(const TZC_DU_INFO* du, const NUR_Inst* defInst, const DefRange& range,
                 Visit visit) {
    // Once a visit has said no, this flag makes the callback return at once for the remaining
    // channels. With no usages at all the answer is true, and callers that need at least one must
    // check for it.
    bool all = true;
    forEachRegChannel(range.first, knownRegs(du, range.first, range.count), range.channelMask,
                      [&](uint32_t reg, uint32_t channel) {
                          if (!all) return;
                          const uint32_t index = findDef(du, defInst, reg, channel);
                          if (index == NUR_NONE) return;
                          // Chains are kept by channel, so an operand that reads r.xy can come up
                          // twice when one instruction writes both. A visitor must accept such
                          // repeats.
                          for (const TZC_DU_USAGE* usage : usagesOf(du, defAt(du, index))) {
                              all = visit(usage);
                              if (!all) return;
                          }
                      });
    return all;
}

void giveUsage(const TZC_DU_USAGE* usage, NUR_Inst** outInst, NUR_Operand** outOperand,
               uint32_t* outIsIndex) {
    give(outInst, usage->inst);
    give(outOperand, usage->operand);
    give(outIsIndex, usage->isIndex);
}

bool isSameOperand(const TZC_DU_USAGE* usage, const NUR_Operand* operand, uint32_t isIndex) {
    return usage->operand == operand && usage->isIndex == isIndex;
}

}  // namespace

// A null `operand` accepts every operand of `useInst`, and `isIndex` is then ignored. A register
// write without usages also gives 1, so this does not prove that `useInst` reads the value.
uint32_t tzcDU_IsUniqueUsageOfDef(TZC_DU_INFO* du, NUR_Inst* defInst, NUR_Inst* useInst,
                                  NUR_Operand* operand, uint32_t isIndex, NUR_Inst** outInst,
                                  NUR_Operand** outOperand, uint32_t* outIsIndex) {
    const DefRange range = defRangeOf(defInst);
    return range.writesRegister && allUsagesOf(du, defInst, range, [&](const TZC_DU_USAGE* usage) {
               if (usage->inst == useInst && (!operand || isSameOperand(usage, operand, isIndex))) {
                   return true;
               }
               // This may be an output usage, so *outInst can be OUTPUT_USAGE_INST and not an
               // instruction of the code.
               giveUsage(usage, outInst, outOperand, outIsIndex);
               return false;
           });
}

// The first usage found sets the pattern that the others must match. For MUL r1, r0, r0 the two
// reads of r0 count as one usage without `checkOperand`, and as two different ones with it.
uint32_t tzcDU_GetUniqueUsageOfDef(TZC_DU_INFO* du, NUR_Inst* defInst, uint32_t checkOperand,
                                   NUR_Inst** outInst, NUR_Operand** outOperand,
                                   uint32_t* outIsIndex) {
    const TZC_DU_USAGE* unique = nullptr;
    const bool isUnique =
        allUsagesOf(du, defInst, defRangeOf(defInst), [&](const TZC_DU_USAGE* usage) {
            // An output usage has no reading instruction to hand back, so it rules out a unique
            // one.
            if (usage->inst == OUTPUT_USAGE_INST) return false;
            if (!unique) unique = usage;
            return usage->inst == unique->inst &&
                   (!checkOperand || isSameOperand(usage, unique->operand, unique->isIndex));
        });
    // Without usages `isUnique` is true but `unique` is still null.
    if (!isUnique || !unique) return 0;
    giveUsage(unique, outInst, outOperand, outIsIndex);
    return 1;
}

// ---- what reaches a usage

uint32_t tzcDU_IsUniqueDefOfUsage(TZC_DU_INFO* du, NUR_Inst* useInst, NUR_Operand* operand,
                                  uint32_t isIndex, NUR_Inst* defInst, NUR_Inst** outOtherInst) {
    const uint32_t index = findUsage(du, useInst, operand, isIndex);
    if (index == NUR_NONE) return 0;
    const auto defs = defIndexesOf(usageAt(du, index));
    // Definitions are compared by instruction, so several channels written by `defInst` count as
    // one. Any other entry ends the search, even one that is not a real instruction.
    for (const uint32_t def : defs) {
        if (defAt(du, def)->inst == defInst) continue;
        give(outOtherInst, defAt(du, def)->inst);
        return 0;
    }
    // A usage that nothing reaches has no unique definition, though the loop found no other one.
    return !defs.empty();
}

uint32_t tzcDU_GetUniqueDefOfUsage(TZC_DU_INFO* du, NUR_Inst* useInst, NUR_Operand* operand,
                                   uint32_t isIndex, NUR_Inst** outDefInst) {
    const uint32_t index = findUsage(du, useInst, operand, isIndex);
    if (index == NUR_NONE) return 0;
    const auto defs = defIndexesOf(usageAt(du, index));
    NUR_Inst* unique = defs.empty() ? nullptr : defAt(du, defs[0])->inst;
    // Checking the first is enough, since the loop below demands that all others have the same
    // instruction.
    if (!isRealInst(unique)) return 0;
    for (const uint32_t def : defs.subspan(1)) {
        if (defAt(du, def)->inst != unique) return 0;
    }
    give(outDefInst, unique);
    return 1;
}

// Asks back from each usage. With if (c) r = 1; else r = 2; and a later read of r, the answer for
// the first write is 0: *outOtherDefInst is the second write and *outUseInst the read.
uint32_t tzcDU_IsDefUniqueForAllUsages(TZC_DU_INFO* du, NUR_Inst* defInst,
                                       NUR_Inst** outOtherDefInst, NUR_Inst** outUseInst) {
    const DefRange range = defRangeOf(defInst);
    return range.writesRegister && allUsagesOf(du, defInst, range, [&](const TZC_DU_USAGE* usage) {
               // Output usages are accepted without asking what else reaches them.
               if (isOutputUsage(usage) ||
                   tzcDU_IsUniqueDefOfUsage(du, usage->inst, usage->operand, usage->isIndex,
                                            defInst, outOtherDefInst)) {
                   return true;
               }
               give(outUseInst, usage->inst);
               return false;
           });
}

uint32_t tzcDU_AreAllReachingDefsUnique(TZC_DU_INFO* du, NUR_Inst* useInst, NUR_Operand* operand,
                                        uint32_t isIndex, NUR_Inst** outDefInst,
                                        NUR_Inst** outOtherUseInst) {
    TZC_DU_DEF_ITERATOR it;
    tzcDUDefIterator_Init(&it, du, useInst, operand, isIndex, /*sameBlock=*/0);
    uint32_t isAnyReal = 0;
    while (const TZC_DU_DEF* def = tzcDUDefIterator_Next(&it)) {
        // Definitions that are no real instructions are passed over and do not make the answer 0.
        // If there are no others, `isAnyReal` stays 0 and so does the result.
        if (!isRealInst(def->inst)) continue;
        // The null operand lets `useInst` read the value in several operands. On failure this call
        // has already filled *outOtherUseInst, and *outDefInst names the definition it belongs to.
        if (!tzcDU_IsUniqueUsageOfDef(du, def->inst, useInst, /*operand=*/nullptr, /*isIndex=*/0,
                                      outOtherUseInst, nullptr, nullptr)) {
            give(outDefInst, def->inst);
            return 0;
        }
        isAnyReal = 1;
    }
    return isAnyReal;
}
