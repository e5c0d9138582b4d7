// What the files of the def-use information share. `index` is the number of a definition or usage,
// as defAt() and usageAt() take it; `first` and `count` name registers in a row.
#pragma once

#include <algorithm>

#include "analysis/call_graph.h"
#include "analysis/def_use/def_use.h"
#include "analysis/def_use/inst_regs.h"
#include "support/vector.h"
#include "tzc/nur/function.h"

extern "C" {

// ---- usages (chains.cpp). These are bare steps, which leave the webs alone. Whoever changes code
// calls linkUsage() and linkWithDef() below, which do the same and keep the webs up.

uint32_t _tzcDU_UsageHash(const TZC_DU_USAGE* usage);
// Links a usage, which is made unless it exists, with those of the definitions that write its
// halves. The definitions that it already has leave the list.
TZC_ERR _tzcDU_AddUsage(TZC_DU_INFO* du, tzc::Vector<uint32_t>& defs, NUR_Inst* inst,
                        NUR_Operand* operand, uint32_t isIndex, uint32_t channelMask,
                        uint32_t halfMask, uint32_t* outIndex);
// One more definition for a usage, unless it has it.
TZC_ERR _tzcDU_LinkUsage(TZC_DU_INFO* du, uint32_t usageIndex, uint32_t defIndex);

// ---- webs (webs.cpp)

TZC_ERR _tzcDU_BuildAllWebs(TZC_MM* mm, TZC_DU_INFO* du);
// Puts definitions, the seeds, and their usages into one web, with all that belongs together with
// them.
TZC_ERR _tzcDU_BuildWeb(TZC_DU_INFO* du, tzc::Vector<uint32_t>& seeds);
// `whole`: the definitions and usages go as well, so that nobody need take them out of their webs.
void _tzcDU_DestroyWebs(TZC_DU_INFO* du, uint32_t whole);

}  // extern "C"

namespace tzc {

// ---- changes (update.cpp). What fails leaves the information stale.

// Links a usage with the definitions, and puts all of them into one web.
TZC_ERR linkUsage(TZC_DU_INFO* du, Vector<uint32_t>& defs, NUR_Inst* inst, NUR_Operand* operand,
                  uint32_t isIndex, uint32_t channelMask, uint32_t halfMask, uint32_t* outIndex);
// The same for a usage that is there, and one more definition of a channel that it reads.
TZC_ERR linkWithDef(TZC_DU_INFO* du, uint32_t usageIndex, uint32_t defIndex);
// With all its links.
void deleteUsage(TZC_DU_INFO* du, uint32_t index);

inline void markStale(TZC_DU_INFO* du) {
    du->reachingDefs.dfa.flags |= TZC_DFAFLAG_STALE;
}

// ---- the tables (def_use.cpp)

TZC_ERR initDuTable(TZC_BLOCK_TABLE* table, TZC_MM* mm, uint32_t entrySize);
inline uint32_t hashWords(uint64_t a, uint64_t b) {
    return static_cast<uint32_t>((a * 0x9e3779b97f4a7c15 + b) * 0x9e3779b97f4a7c15 >> 32);
}
// The flags of a definition that concern its instruction as a whole.
uint32_t instFlags(NUR_Inst* inst);
// So that findDef() finds the definition, or finds it no more.
TZC_ERR indexDef(TZC_DU_INFO* du, uint32_t index);
void unindexDef(TZC_DU_INFO* du, uint32_t index);

// So that registers below `count` have their record.
TZC_ERR makeRegs(TZC_DU_INFO* du, uint32_t count);
inline std::span<TZC_DU_REG> regsOf(const TZC_DU_INFO* du) {
    return arrayOf<TZC_DU_REG>(du->regs);
}
// How many registers of the range can have definitions: all that come first.
inline uint32_t knownRegs(const TZC_DU_INFO* du, uint32_t first, uint32_t count) {
    const uint32_t known = tzcSRARR_GetElementCount(&du->regs);
    return first < known ? std::min(count, known - first) : 0;
}
// Most registers are written once. Such a definition is found without the index and is not in it.
inline uint32_t onlyBuiltDef(const TZC_DU_INFO* du, uint32_t reg, uint32_t channel) {
    const uint32_t* starts = &regsOf(du)[reg].builtDefs[channel];
    return starts[0] + 1 == starts[1] ? starts[0] : NUR_NONE;
}
inline void makeNewest(TZC_DU_INFO* du, uint32_t index) {
    TZC_DU_DEF* def = defAt(du, index);
    def->previousOfReg = NUR_NONE;
    def->nextOfReg = std::exchange(regsOf(du)[def->reg].newestDef, index);
    if (def->nextOfReg != NUR_NONE) defAt(du, def->nextOfReg)->previousOfReg = index;
}

// ---- what a write takes away

// Whether nothing is left of the earlier value in the channels that the instruction writes.
inline bool overwrites(const TZC_DU_INFO* du, const NUR_Inst* inst, const DefRange& range) {
    return !range.isRange && range.halfMask == kBothHalves &&
           tzcDU_IsKillingDef(du, inst, range.first, /*asksOthers=*/1);
}
// Takes all definitions of a register channel out of a set, and puts them into `killed`, which may
// be null (reaching_defs.cpp).
void killRegChannel(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed,
                    uint32_t reg, uint32_t channel);

}  // namespace tzc
