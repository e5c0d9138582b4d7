// What the files of the def-use information share.
#pragma once

#include <algorithm>

#include "analysis/call_graph.h"
#include "analysis/def_use/def_use.h"
#include "nur/code/questions.h"
#include "support/vector.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"

extern "C" {

// Of the key of an entry.
uint32_t _tzcDU_DefHash(const TZC_DU_DEF* def);
uint32_t _tzcDU_DefKeyMatch(const TZC_DU_DEF* a, const TZC_DU_DEF* b);
uint32_t _tzcDU_UsageHash(const TZC_DU_USAGE* usage);

// ---- definitions

// Adds the definitions that are missing. *outHasOther becomes 1 when one of them is not the only
// definition of its register channel.
TZC_ERR _tzcDU_AddDefs(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t first, uint32_t count,
                       uint32_t channelMask, uint32_t halfMask, uint32_t defFlags,
                       uint32_t* outIndexes, uint32_t* outHasOther);
// Whether another instruction defines the register channel; with sameBlock, one of the same block.
uint32_t _tzcDU_HasOtherDef(const TZC_DU_INFO* du, const NUR_Inst* inst, uint32_t reg,
                            uint32_t channel, uint32_t sameBlock);
// Null unless all of the register's definitions are by one instruction.
NUR_Inst* _tzcDU_GetRegUniqueDefInst(const TZC_DU_INFO* du, uint32_t reg);
// Whether a vision instruction that writes the register replaces all that it held: all its
// definitions are by such instructions, and write the same range of packed components.
uint32_t _tzcDU_IsVXKillingDef(const TZC_DU_INFO* du, uint32_t reg);

// ---- reaching definitions

uint32_t _tzcRD_GenKill(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcRD_InitBlock(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcRD_Transfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcRD_Combine(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcRD_CallTransfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcRD_FuncCombine(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow);

// Puts the instruction's definitions into the set. With `kill` all others of the register channels
// leave it.
void _tzcDU_TransferInstDefs(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed,
                             const NUR_Inst* inst, const tzc::DefRange& range, uint32_t kill);
void _tzcDU_KillOutputDefs(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed);
// A definition came or went: the sets go, to be solved again when they are asked for. Unless it is
// alone in its register channel, the information is stale.
void _tzcDU_UpdateReachingDefs(TZC_DU_INFO* du, uint32_t isAlone);

// ---- usages. The first two are bare steps: the build, which has no webs yet, takes them. Whoever
// changes code calls linkUsage() and linkWithDef() below, which do the same and keep the webs up.

// Links a usage with those of the definitions that write its halves. One that exists is found only
// with `mayExist`; the definitions that it already has then leave the list.
TZC_ERR _tzcDU_AddUsage(TZC_DU_INFO* du, tzc::Vector<uint32_t>& defs, NUR_Inst* inst,
                        NUR_Operand* operand, uint32_t isIndex, uint32_t channelMask,
                        uint32_t halfMask, uint32_t mayExist, uint32_t* outIndex);
// One more definition for a usage, unless it has it.
TZC_ERR _tzcDU_LinkUsage(TZC_DU_INFO* du, uint32_t usageIndex, uint32_t defIndex);
// The usage of one register by an EMIT or OUTPUT_USAGE_INST, if outputs are among what reaches it.
// `reaching` is sorted.
TZC_ERR _tzcDU_AddOutputUsages(TZC_DU_INFO* du, std::span<const uint32_t> reaching, uint32_t reg,
                               NUR_Inst* inst);
uint32_t _tzcDU_IsOutputDefUsed(const TZC_DU_INFO* du, std::span<const uint32_t> reaching,
                                uint32_t index, const NUR_Inst* inst);
// `whole`: the definitions go as well, so that nobody need unlink them.
void _tzcDU_DestroyUsages(TZC_DU_INFO* du, uint32_t whole);

// ---- webs

TZC_ERR _tzcDU_BuildAllWebs(TZC_MM* mm, TZC_DU_INFO* du);
// Puts the seeds and their usages into one web, with all that belongs together with them
// (webs.cpp).
TZC_ERR _tzcDU_BuildWeb(TZC_DU_INFO* du, tzc::Vector<uint32_t>& seeds);
void _tzcDU_MergeWebs(TZC_DU_INFO* du, uint32_t keptWeb, uint32_t absorbedWeb);
void _tzcDU_DestroyWebs(TZC_DU_INFO* du, uint32_t whole);

// ---- ways between instructions

// Whether the channels of the registers may be written on a way between the two instructions, which
// are in one function; then *outInst is a writer.
uint32_t _tzcDU_PathHasRedef(TZC_MM* mm, const TZC_DU_INFO* du, NUR_Inst* from, NUR_Inst* to,
                             uint32_t first, uint32_t count, uint32_t channelMask,
                             NUR_Inst** outInst);
// Whether `inst` may run after `from` and before `to`, wherever the three are.
uint32_t _tzcDU_IsReachableBackward(const NUR_Inst* from, const NUR_Inst* to, const NUR_Inst* inst);
// Whether every way from the start comes to the target, and to no block twice before.
uint32_t _tzcCFG_AllPathsReach(TZC_MM* mm, TZC_BASIC_BLOCK* start, TZC_BASIC_BLOCK* target);

}  // extern "C"

namespace tzc {

inline uint32_t hashWords(uint64_t a, uint64_t b) {
    return static_cast<uint32_t>((a * 0x9e3779b97f4a7c15 + b) * 0x9e3779b97f4a7c15 >> 32);
}

// visit(reg, channel)
template <class Visit>
void forEachRegChannel(uint32_t first, uint32_t count, uint32_t channelMask, Visit visit) {
    for (uint32_t reg = first; reg != first + count; ++reg) {
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            if (nurEnableHas(channelMask, channel)) visit(reg, channel);
        }
    }
}

inline bool hasRegister(const NUR_OperandInfo& info) {
    return info.flags & NUR_OPNDINFO_VIRREG && info.symbolReg != NUR_NONE;
}

struct RegRange {
    uint32_t first;
    uint32_t count;
};

// The element of an array that a constant index names; all of the array for any other index, and
// for one that lies outside.
inline RegRange accessedElements(const NUR_OperandInfo& array, const NUR_OperandInfo& index) {
    if (index.flags & NUR_OPNDINFO_IMMEDIATE) {
        const uint32_t reg = array.symbolReg + index.first;
        if (reg - array.first < array.count) return {reg, 1};
    }
    return {array.first, array.count};
}

template <class Visit>
void visitRead(NUR_Inst* inst, NUR_Operand* operand, Visit& visit) {
    NUR_OperandInfo info;
    NUR_Operand_GetOperandInfo(inst, operand, &info);
    if (!hasRegister(info)) return;
    const bool isCopied = inst->opcode == NUR_OP_COPY;
    visit(operand, info, isCopied ? RegRange{info.first, info.count} : RegRange{info.symbolReg, 1});
}

// What an instruction reads from registers: visit(operand, its information, the registers read).
template <class Visit>
void forEachRead(NUR_Inst* inst, Visit visit) {
    NUR_OperandInfo info;
    if (inst->opcode == NUR_OP_LDARR) {
        NUR_OperandInfo index;
        NUR_Operand_GetOperandInfo(inst, inst->src[1], &index);
        if (hasRegister(index)) visit(inst->src[1], index, RegRange{index.symbolReg, 1});
        NUR_Operand_GetOperandInfo(inst, inst->src[0], &info);
        if (hasRegister(info)) visit(inst->src[0], info, accessedElements(info, index));
        return;
    }
    for (NUR_Operand* operand : AllSources(inst)) {
        if (operand->kind != NUR_OPND_IMMEDIATE) visitRead(inst, operand, visit);
    }
}

inline std::span<TZC_DU_REG> regsOf(const TZC_DU_INFO* du) {
    return arrayOf<TZC_DU_REG>(du->regs);
}
inline void makeNewest(TZC_DU_INFO* du, uint32_t index) {
    TZC_DU_DEF* def = defAt(du, index);
    def->previousOfReg = NUR_NONE;
    def->nextOfReg = std::exchange(regsOf(du)[def->reg].newestDef, index);
    if (def->nextOfReg != NUR_NONE) defAt(du, def->nextOfReg)->previousOfReg = index;
}
// How many registers of the range can have definitions: all that come first.
inline uint32_t knownRegs(const TZC_DU_INFO* du, uint32_t first, uint32_t count) {
    const uint32_t known = tzcSRARR_GetElementCount(&du->regs);
    return first < known ? std::min(count, known - first) : 0;
}

// Whether nothing is left of the earlier value in the channels that the instruction writes.
inline bool overwrites(const TZC_DU_INFO* du, const NUR_Inst* inst, const DefRange& range) {
    return !range.isRange && range.halfMask == kBothHalves &&
           tzcDU_IsKillingDef(du, inst, range.first, 1);
}

// Moves a set past an instruction; `killed`, which may be null, collects what that overwrites.
void transferInst(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed,
                  NUR_Inst* inst);
// Takes all definitions of a register channel out of the set.
void killRegChannel(const TZC_DU_INFO* du, TZC_BIT_VECTOR* set, TZC_BIT_VECTOR* killed,
                    uint32_t reg, uint32_t channel);

inline void markStale(TZC_DU_INFO* du) {
    du->reachingDefs.dfa.flags |= TZC_DFAFLAG_STALE;
}

TZC_ERR initDuTable(TZC_BLOCK_TABLE* table, TZC_MM* mm, uint32_t entrySize);
// The flags of a definition that concern its instruction as a whole.
uint32_t instFlags(NUR_Inst* inst);
// So that findDef() finds the definition, or finds it no more.
TZC_ERR indexDef(TZC_DU_INFO* du, uint32_t index);
void unindexDef(TZC_DU_INFO* du, uint32_t index);
// _tzcDU_AddUsage() for code that changes: makes the usage unless it exists, links it with the
// definitions, and keeps the webs up.
TZC_ERR linkUsage(TZC_DU_INFO* du, Vector<uint32_t>& defs, NUR_Inst* inst, NUR_Operand* operand,
                  uint32_t isIndex, uint32_t channelMask, uint32_t halfMask, uint32_t* outIndex);
// The same for a usage that is there, and one more definition of a channel that it reads.
TZC_ERR linkWithDef(TZC_DU_INFO* du, uint32_t usageIndex, uint32_t defIndex);
// With all its links.
void deleteUsage(TZC_DU_INFO* du, uint32_t index);
// So that registers below `count` have their record.
TZC_ERR makeRegs(TZC_DU_INFO* du, uint32_t count);

}  // namespace tzc
