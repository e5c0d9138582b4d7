// Which definitions of a register reach which reads of it.
//
// A definition is one channel of one register written by one instruction. With the chains built,
// each read by an operand is a usage, linked both ways with the definitions that may have made the
// value read. With the webs built, definitions and usages that must share a hardware register are
// grouped.
//
// Values from outside count as definitions by pseudo instructions (nur/code/pseudo_inst.h): inputs
// by INPUT_DEF_INST, gl_SampleMask by HW_SPECIAL_DEF_INST. What leaves the shader is read by the
// EMIT, or at the end by OUTPUT_USAGE_INST.
//
// A pass that changes code keeps all this up to date with upkeep.h, which speaks of instructions
// and operands. The functions below, of which it is made, speak of registers and channels. Two of
// their parameters are the same in every call: `halfMask` is kBothHalves, and `isIndex` is 0.
#pragma once

#include "analysis/data_flow.h"
#include "analysis/def_use/def_list.h"
#include "analysis/def_use/entry_index.h"
#include "analysis/def_use/usage_list.h"
#include "nur/code/pseudo_inst.h"
#include "support/block_table.h"

inline constexpr uint32_t kAnyChannel = 255;
inline constexpr uint32_t kBothHalves = 3;  // of the 32 bits of a channel; no operand has one alone

// What a definition writes.
enum TZC_DU_DEF_FLAG : uint32_t {
    TZC_DEF_INPUT = 0x1,
    TZC_DEF_OUTPUT = 0x2,
    TZC_DEF_PER_VERTEX = 0x4,
    TZC_DEF_PER_PATCH = 0x8,
    TZC_DEF_SAMPLE_MASK = 0x10,

    // what the information keeps for itself
    TZC_DEF_ONE_OF_SEVERAL = 0x20,  // its instruction writes other registers as well
    TZC_DEF_TIED = 0x40,  // its instruction has a tie (NUR_Inst::tie), or is a joint (joints.h)
};

// How a definition's value is used, as its usages say. The first holds until one of them says
// otherwise. The second also holds of a definition that itself writes through an index.
enum TZC_DU_USE_PROPERTY : uint32_t {
    TZC_DEF_USED_IN_FUNCTION = 0x1,  // and in no other one
    TZC_DEF_INDEXED_ARRAY = 0x2,     // in an array that is accessed through a register
    TZC_DEF_USED_AS_INDEX = 0x4,     // by a usage with isIndex
    TZC_DEF_USED_BY_VISION = 0x8,    // as source 0; by a SWIZZLE as well
    TZC_DEF_STORED = 0x10,
};

struct TZC_DU_DEF {
    // the key
    NUR_Inst* inst;  // null once deleted
    uint32_t reg;
    uint32_t channel;

    uint8_t flags;          // TZC_DU_DEF_FLAG
    uint8_t useProperties;  // TZC_DU_USE_PROPERTY
    uint8_t channelMask;    // all channels of the register that the instruction writes
    uint8_t halfMask;
    uint32_t nextOfReg;  // the next older definition of the register, any channel
    uint32_t previousOfReg;
    uint32_t web;
    uint32_t nextInWeb;
    TZC_DU_USAGE_LIST usages;
};

struct TZC_DU_USAGE {
    // the key
    NUR_Inst* inst;  // null once deleted
    union {
        NUR_Operand* operand;
        uintptr_t outputReg;  // of a usage by an EMIT or OUTPUT_USAGE_INST
    };
    uint32_t isIndex;  // for whoever records an index apart from its operand; no pass does

    uint8_t channelMask;
    uint8_t halfMask;
    uint32_t web;
    uint32_t nextInWeb;
    TZC_DU_DEF_LIST defs;
};

struct TZC_DU_WEB {
    uint32_t channelMask : 8;
    uint32_t defCount : 24;
    uint32_t firstDef;
    uint32_t firstUsage;
};

// The definitions of one register. Those that the build finds are numbered by register and channel:
// a channel's lie side by side in every set.
struct TZC_DU_REG {
    uint32_t newestDef;
    uint32_t builtDefs[NUR_CHANNEL_COUNT + 1];  // where each channel's begin, and the last ones end
};

struct TZC_DU_INFO {
    TZC_BV_DFA reachingDefs;     // valid and stale flags; sets after _tzcDU_BuildReachingDefs
    TZC_BLOCK_TABLE defTable;    // of TZC_DU_DEF; deleted entries stay
    TZC_BLOCK_TABLE usageTable;  // of TZC_DU_USAGE
    TZC_ENTRY_INDEX defIndex;    // by key
    TZC_ENTRY_INDEX usageIndex;
    TZC_BLOCK_TABLE webTable;               // of TZC_DU_WEB
    TZC_SIMPLE_RESIZABLE_ARRAY regs;        // of TZC_DU_REG, by register number
    TZC_SIMPLE_RESIZABLE_ARRAY outputRegs;  // uint32_t: the registers that hold outputs
    uint32_t builtDefCount;                 // definitions from here on came after the build
    uint32_t builtUsageCount;
    uint32_t isUsagesBuilt;
    uint32_t hasArrayLoads;
    uint32_t isWebsBuilt;
    uint32_t seesAllRegs;  // HiddenRegs::findAndNote(), in the optimiser, has found none
    TZC_PMP pool;
};

// ---- iterators and cursor; their fields are private

struct TZC_DU_USAGE_ITERATOR {
    TZC_DU_INFO* du;
    uint32_t sameBlock;
    const TZC_DU_USAGE_LIST* usages;  // null when there is nothing to iterate
    uint32_t place;
    NUR_Inst* defInst;
};

struct TZC_DU_DEF_ITERATOR {
    TZC_DU_INFO* du;
    uint32_t sameBlock;
    const TZC_DU_USAGE* usage;  // null when there is nothing to iterate
    uint32_t position;
};

struct TZC_DU_DEF_CURSOR {
    TZC_DU_INFO* du;
    uint32_t sameBlock;
    uint32_t toOlder;
    NUR_Inst* inst;
    uint32_t reg;
    uint32_t channel;
};

extern "C" {

// ---- building. Needs the control-flow graphs.

TZC_ERR tzcNUR_BuildDefUsage(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du, uint32_t buildChains,
                             uint32_t buildWebs);
TZC_ERR tzcNUR_DestroyDefUsage(TZC_DU_INFO* du);
// The chains follow the reaching definitions as they stand: stale ones must be built anew first.
TZC_ERR tzcNUR_BuildDefUsageChains(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du, uint32_t rebuild);
// Marks the information stale: nobody keeps definitions up to date once the chains are spoiled.
TZC_ERR tzcNUR_DestroyDefUsageChains(TZC_DU_INFO* du);
// The sets of each block, by definition index, as a dump shows them. Costs the square of the
// shader's length, and nothing else needs them.
TZC_ERR _tzcDU_BuildReachingDefs(TZC_DU_INFO* du);
// To come before the blocks go, which point to them.
void tzcDU_DropReachingSets(TZC_DU_INFO* du);
// Needs the chains.
TZC_ERR tzcNUR_BuildWebs(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du, uint32_t rebuild);
TZC_ERR tzcNUR_DestroyWebs(TZC_DU_INFO* du);

// ---- definitions

// What the instruction writes: `count` registers from `first`, the same channels and halves of
// each. With isRange it writes one of them, known only when the shader runs. 0 when it writes none.
// Every result may be null.
uint32_t tzcDU_GetInstDefRegRange(const NUR_Shader* shader, NUR_Inst* inst, uint32_t* channelMask,
                                  uint32_t* halfMask, uint32_t* first, uint32_t* count,
                                  uint32_t* defFlags, uint32_t* isRange);
// Indexes, NUR_NONE when there is none. The register's other definitions follow by nextOfReg.
uint32_t tzcDU_GetRegFirstDefIdx(const TZC_DU_INFO* du, uint32_t reg);
uint32_t tzcDU_GetRegChannelFirstDefIdx(const TZC_DU_INFO* du, uint32_t reg, uint32_t channel);
// Whether the write ends what the register had in these channels. A partial one does not. With
// `asksOthers` it does if nothing else writes the register; and a vision instruction, partial or
// not, does only then, or where all that write the register write the same components.
uint32_t tzcDU_IsKillingDef(const TZC_DU_INFO* du, const NUR_Inst* inst, uint32_t reg,
                            uint32_t asksOthers);

// ---- upkeep. `first` and `count` name registers. After a failure to add, the information is
// stale.

// defFlags (TZC_DU_DEF_FLAG) may be null. outIndexes may be null; else it has a place for each
// channel of each register, NUR_NONE where nothing was done.
TZC_ERR tzcDU_AddNewDef(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t first, uint32_t count,
                        uint32_t channelMask, uint32_t halfMask, const uint32_t* defFlags,
                        uint32_t* outIndexes);
// The definition's usages stay, without their link to it.
void tzcDU_DeleteDef(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t first, uint32_t count,
                     uint32_t channelMask, uint32_t halfMask, uint32_t* outIndexes);
// Links the usage with the definitions by defInst, or with all of the registers' for ANY_DEF_INST.
// The operand of an output usage is the register's number. outIndex may be null.
TZC_ERR tzcDU_AddNewUsage(TZC_DU_INFO* du, NUR_Inst* defInst, NUR_Inst* useInst,
                          NUR_Operand* operand, uint32_t isIndex, uint32_t first, uint32_t count,
                          uint32_t channelMask, uint32_t halfMask, uint32_t* outIndex);
// Removes the links that tzcDU_AddNewUsage() makes, and a usage that has none left.
void tzcDU_DeleteUsage(TZC_DU_INFO* du, NUR_Inst* defInst, NUR_Inst* useInst, NUR_Operand* operand,
                       uint32_t isIndex, uint32_t first, uint32_t count, uint32_t channelMask,
                       uint32_t halfMask, uint32_t* outIndex);
// The second web becomes a part of the first one. Nothing happens without webs.
void tzcDU_MergeWebs(TZC_DU_INFO* du, uint32_t keptWeb, uint32_t absorbedWeb);

// ---- walks. With sameBlock only what lies in the block of the definition or usage given; a pseudo
// instruction lies in none.

void tzcDUUsageIterator_Init(TZC_DU_USAGE_ITERATOR* it, TZC_DU_INFO* du, NUR_Inst* defInst,
                             uint32_t reg, uint32_t channel, uint32_t sameBlock);
TZC_DU_USAGE* tzcDUUsageIterator_First(TZC_DU_USAGE_ITERATOR* it);
TZC_DU_USAGE* tzcDUUsageIterator_Next(TZC_DU_USAGE_ITERATOR* it);

void tzcDUDefIterator_Init(TZC_DU_DEF_ITERATOR* it, TZC_DU_INFO* du, NUR_Inst* useInst,
                           NUR_Operand* operand, uint32_t isIndex, uint32_t sameBlock);
TZC_DU_DEF* tzcDUDefIterator_First(TZC_DU_DEF_ITERATOR* it);
TZC_DU_DEF* tzcDUDefIterator_Next(TZC_DU_DEF_ITERATOR* it);

// From one definition of a register channel to the next newer or older one.
void tzcDUDefCursor_Init(TZC_DU_DEF_CURSOR* cursor, TZC_DU_INFO* du, NUR_Inst* inst, uint32_t reg,
                         uint32_t channel, uint32_t sameBlock, uint32_t toOlder);
// 0 when there is none; the cursor then stays where it is.
uint32_t tzcDUDefCursor_Next(TZC_DU_DEF_CURSOR* cursor);

// ---- questions. Results through pointers may be null.

// Entries by their key, null when there is none; *outWeb is null without webs.
TZC_DU_DEF* tzcDU_GetDef(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t reg, uint32_t channel,
                         TZC_DU_WEB** outWeb);
TZC_DU_USAGE* tzcDU_GetUsage(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand,
                             uint32_t isIndex, TZC_DU_WEB** outWeb);

// Who reads what an instruction writes, and who writes what an operand reads:
//
//     IsUniqueUsageOfDef          Is useInst the only reader of defInst?
//     GetUniqueUsageOfDef         Has defInst one reader, and which?
//     IsUniqueDefOfUsage          Is defInst the only writer of the operand?
//     GetUniqueDefOfUsage         Has the operand one writer, a real instruction, and which?
//     IsDefUniqueForAllUsages     Is defInst the only writer for all of its readers, outputs aside?
//     AreAllReachingDefsUnique    Is useInst the only reader for all writers of the operand? There
//                                 must be a real instruction among these
//
// Where the answer is no, the results name the first that it fails for.

// A null operand stands for any of useInst.
uint32_t tzcDU_IsUniqueUsageOfDef(TZC_DU_INFO* du, NUR_Inst* defInst, NUR_Inst* useInst,
                                  NUR_Operand* operand, uint32_t isIndex, NUR_Inst** outInst,
                                  NUR_Operand** outOperand, uint32_t* outIsIndex);
// With checkOperand it must be one operand. The end of the shader is never the one reader, but an
// EMIT may be, and gives an outputOperand().
uint32_t tzcDU_GetUniqueUsageOfDef(TZC_DU_INFO* du, NUR_Inst* defInst, uint32_t checkOperand,
                                   NUR_Inst** outInst, NUR_Operand** outOperand,
                                   uint32_t* outIsIndex);
uint32_t tzcDU_IsUniqueDefOfUsage(TZC_DU_INFO* du, NUR_Inst* useInst, NUR_Operand* operand,
                                  uint32_t isIndex, NUR_Inst* defInst, NUR_Inst** outOtherInst);
uint32_t tzcDU_GetUniqueDefOfUsage(TZC_DU_INFO* du, NUR_Inst* useInst, NUR_Operand* operand,
                                   uint32_t isIndex, NUR_Inst** outDefInst);
uint32_t tzcDU_IsDefUniqueForAllUsages(TZC_DU_INFO* du, NUR_Inst* defInst,
                                       NUR_Inst** outOtherDefInst, NUR_Inst** outUseInst);
uint32_t tzcDU_AreAllReachingDefsUnique(TZC_DU_INFO* du, NUR_Inst* useInst, NUR_Operand* operand,
                                        uint32_t isIndex, NUR_Inst** outDefInst,
                                        NUR_Inst** outOtherUseInst);
// Whether anything that the operand of `from` reads may be written by `from`, on a way from there
// to `to`, or by `to` itself, unless that is the next instruction. *outInst is a writer. `to` reads
// before it writes, so that its own write counts is mere caution.
uint32_t tzcDU_IsRedefinedBetweenInsts(TZC_MM* mm, TZC_DU_INFO* du, NUR_Inst* from, NUR_Inst* to,
                                       NUR_Operand* operand, NUR_Inst** outInst);
// Whether every path from the start's block comes to the target's, and to no block twice before.
uint32_t tzcDU_AllPathsReach(TZC_DU_INFO* du, NUR_Inst* target, NUR_Inst* start);

}  // extern "C"

namespace tzc {

inline bool isRealInst(const NUR_Inst* inst) {
    return inst && !isPseudoInst(inst);
}
// They read all outputs written before.
inline bool isEmit(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_EMIT0 || inst->opcode == NUR_OP_EMIT;
}

// What stands in the place of the operand in the key of a usage by an EMIT or OUTPUT_USAGE_INST.
inline NUR_Operand* outputOperand(uint32_t reg) {
    return reinterpret_cast<NUR_Operand*>(uintptr_t{reg});
}
// Whether the usage takes an output out of the shader.
inline bool isOutputUsage(const TZC_DU_USAGE* usage) {
    return usage->inst == OUTPUT_USAGE_INST || isEmit(usage->inst);
}

inline bool isInSameBlock(const NUR_Inst* a, const NUR_Inst* b) {
    const auto blockOf = [](const NUR_Inst* inst) { return inst->inBlock ? inst->block : nullptr; };
    return isRealInst(a) && isRealInst(b) && blockOf(a) == blockOf(b);
}

inline bool isDuValid(const TZC_DU_INFO* du) {
    return tzcDFA_IsValid(&du->reachingDefs.dfa);
}
// Whether the reaching sets may no longer match the code. The chains are kept up all the same.
inline bool isDuStale(const TZC_DU_INFO* du) {
    return du->reachingDefs.dfa.flags & TZC_DFAFLAG_STALE;
}

// ---- entries by index. Deleted ones included, indexes run to the counts.

// The tables' blocks have one size, and their usual entries that of a cache line, so that no
// division stands before each access.
inline constexpr uint32_t kDuBlockSize = 1 << 13;
static_assert(sizeof(TZC_DU_DEF) == 64 && sizeof(TZC_DU_USAGE) == 64);
template <class Entry>
inline constexpr uint32_t kDuPerBlock = kDuBlockSize / sizeof(Entry);
template <class Entry>
Entry* duEntry(const TZC_BLOCK_TABLE& table, uint32_t index) {
    constexpr uint32_t kPerBlock = kDuPerBlock<Entry>;
    return reinterpret_cast<Entry*>(table.blocks[index / kPerBlock]) + index % kPerBlock;
}
template <class Entry>
uint32_t duEntryCount(const TZC_BLOCK_TABLE& table) {
    return table.currentBlock * kDuPerBlock<Entry> +
           table.usedBytes / static_cast<uint32_t>(sizeof(Entry));
}
inline uint32_t defCount(const TZC_DU_INFO* du) {
    return duEntryCount<TZC_DU_DEF>(du->defTable);
}
inline uint32_t usageCount(const TZC_DU_INFO* du) {
    return duEntryCount<TZC_DU_USAGE>(du->usageTable);
}
inline uint32_t webCount(const TZC_DU_INFO* du) {
    return duEntryCount<TZC_DU_WEB>(du->webTable);
}
inline TZC_DU_DEF* defAt(const TZC_DU_INFO* du, uint32_t index) {
    return duEntry<TZC_DU_DEF>(du->defTable, index);
}
inline TZC_DU_USAGE* usageAt(const TZC_DU_INFO* du, uint32_t index) {
    return duEntry<TZC_DU_USAGE>(du->usageTable, index);
}
inline TZC_DU_WEB* webAt(const TZC_DU_INFO* du, uint32_t index) {
    return duEntry<TZC_DU_WEB>(du->webTable, index);
}

// By key, NUR_NONE when there is none. The instruction can be ANY_DEF_INST, the channel
// kAnyChannel.
uint32_t findDef(const TZC_DU_INFO* du, const NUR_Inst* inst, uint32_t reg, uint32_t channel);
uint32_t findUsage(const TZC_DU_INFO* du, const NUR_Inst* inst, const NUR_Operand* operand,
                   uint32_t isIndex);

// ---- ranges of entries

// A chain of entries, each of which holds the index of the next one. The loop may delete the entry
// that it stands on.
template <class Entry, uint32_t Entry::*kNext>
class DuChain {
  public:
    class Iterator {
      public:
        Iterator(const TZC_BLOCK_TABLE* table, uint32_t index) : table_(table), index_(index) {
            if (index != NUR_NONE) next_ = (**this)->*kNext;
        }
        Entry* operator*() const { return duEntry<Entry>(*table_, index_); }
        Iterator& operator++() { return *this = Iterator(table_, next_); }
        bool operator!=(const Iterator& other) const { return index_ != other.index_; }
        uint32_t index() const { return index_; }

      private:
        const TZC_BLOCK_TABLE* table_;
        uint32_t index_;
        uint32_t next_ = NUR_NONE;
    };

    DuChain(const TZC_BLOCK_TABLE* table, uint32_t first) : table_(table), first_(first) {}
    Iterator begin() const { return Iterator(table_, first_); }
    Iterator end() const { return Iterator(table_, NUR_NONE); }

  private:
    const TZC_BLOCK_TABLE* table_;
    uint32_t first_;
};

// All definitions of a register, the newest first: for (TZC_DU_DEF* def : defsOfReg(du, reg)) ...
inline auto defsOfReg(const TZC_DU_INFO* du, uint32_t reg) {
    return DuChain<TZC_DU_DEF, &TZC_DU_DEF::nextOfReg>(&du->defTable,
                                                       tzcDU_GetRegFirstDefIdx(du, reg));
}
inline auto defsOf(const TZC_DU_INFO* du, const TZC_DU_WEB* web) {
    return DuChain<TZC_DU_DEF, &TZC_DU_DEF::nextInWeb>(&du->defTable, web->firstDef);
}
inline auto usagesOf(const TZC_DU_INFO* du, const TZC_DU_WEB* web) {
    return DuChain<TZC_DU_USAGE, &TZC_DU_USAGE::nextInWeb>(&du->usageTable, web->firstUsage);
}

// Indexes of linked entries, in the order of linking. The loop must not change the links.
inline std::span<const uint32_t> defIndexesOf(const TZC_DU_USAGE* usage) {
    return usage->defs.indexes();
}

class UsagesOfDef {
  public:
    UsagesOfDef(const TZC_DU_INFO* du, const TZC_DU_DEF* def)
        : du_(du), list_(&def->usages), place_(list_->firstPlace()) {}
    UsagesOfDef begin() const { return *this; }
    std::nullptr_t end() const { return nullptr; }
    bool operator==(std::nullptr_t) const { return list_->isPastEnd(place_); }
    uint32_t index() const { return (*list_)[place_]; }
    TZC_DU_USAGE* operator*() const { return usageAt(du_, index()); }
    void operator++() { place_ = list_->placeAfter(place_); }

  private:
    const TZC_DU_INFO* du_;
    const TZC_DU_USAGE_LIST* list_;
    uint32_t place_;
};
// for (TZC_DU_USAGE* usage : usagesOf(du, def)) ...
inline UsagesOfDef usagesOf(const TZC_DU_INFO* du, const TZC_DU_DEF* def) {
    return {du, def};
}

// What an instruction writes, in one piece.
struct DefRange {
    bool writesRegister = false;  // or, with a count of 0, only names one, as STORE_ATTR does
    uint32_t first = 0;
    uint32_t count = 0;
    uint32_t channelMask = 0;
    uint32_t halfMask = 0;
    uint32_t defFlags = 0;  // TZC_DU_DEF_FLAG
    bool isRange = false;   // writes one of the registers, whichever an index says

    explicit operator bool() const { return count && channelMask && halfMask; }
};
DefRange defRangeOf(NUR_Inst* inst);

// The usual case of tzcDU_AddNewUsage() and tzcDU_DeleteUsage(): a source reads these channels of
// one register.
inline TZC_ERR addRead(TZC_DU_INFO* du, NUR_Inst* def, NUR_Inst* inst, NUR_Operand* source,
                       uint32_t reg, uint32_t channels) {
    return tzcDU_AddNewUsage(du, def, inst, source, /*isIndex=*/0, reg, /*count=*/1, channels,
                             kBothHalves, /*outIndex=*/nullptr);
}
inline void deleteRead(TZC_DU_INFO* du, NUR_Inst* def, NUR_Inst* inst, NUR_Operand* source,
                       uint32_t reg, uint32_t channels) {
    tzcDU_DeleteUsage(du, def, inst, source, /*isIndex=*/0, reg, /*count=*/1, channels, kBothHalves,
                      /*outIndex=*/nullptr);
}

// The indexes of the definitions that reach a source.
inline std::span<const uint32_t> defsReaching(const TZC_DU_INFO* du, const NUR_Inst* inst,
                                              const NUR_Operand* source) {
    const uint32_t usage = findUsage(du, inst, source, /*isIndex=*/0);
    return usage == NUR_NONE ? std::span<const uint32_t>() : defIndexesOf(usageAt(du, usage));
}

}  // namespace tzc
