// What an instruction writes, who writes a register, and the build of all that def_use.h has.
#include "analysis/def_use/def_use.h"

#include <algorithm>

#include "analysis/def_use/found_code.h"
#include "analysis/def_use/internal.h"
#include "analysis/def_use/joints.h"
#include "nur/code/opcode_table.h"
#include "nur/code/vision.h"
#include "nur/views.h"
#include "support/memory.h"
#include "support/try.h"

using namespace tzc;

// ---- what an instruction writes

static bool canWriteSeveral(const NUR_Inst* inst) {
    // The register of the destination operand does not tell all that these two may write: a COPY
    // can fill several registers, and a STARR writes an array element that its index picks.
    return inst->opcode == NUR_OP_STARR || inst->opcode == NUR_OP_COPY;
}

namespace tzc {

// A null instruction, or one without a destination, gives an empty range. A plain register is
// answered from the operand alone; the rest needs the full operand info.
DefRange defRangeOf(NUR_Inst* inst) {
    if (!inst || !inst->dest) return {};
    // NUR_NONE sends STARR and COPY past the short way, which could only give a count of 1 or 0.
    const uint32_t plain = canWriteSeveral(inst) ? uint32_t{NUR_NONE} : plainRegOf(inst->dest);
    if (plain != NUR_NONE) {
        const bool definesValue = opcodeInfo(inst->opcode).definesValue;
        return {.writesRegister = true,
                .first = definesValue ? plain : 0,
                .count = definesValue,
                .channelMask = inst->dest->swizzle,
                .halfMask = kBothHalves};
    }
    NUR_OperandInfo dest;
    NUR_Operand_GetOperandInfo(inst, inst->dest, &dest);
    if (!hasRegister(dest)) return {};

    DefRange range = {
        .writesRegister = true, .channelMask = inst->dest->swizzle, .halfMask = dest.halfChannel};
    // Only this longer way sets flags: a range from the short way has defFlags 0.
    if (dest.flags & NUR_OPNDINFO_OUTPUT) range.defFlags |= TZC_DEF_OUTPUT;
    if (dest.flags & NUR_OPNDINFO_ARRAYED_PER_VERTEX) range.defFlags |= TZC_DEF_PER_VERTEX;
    if (dest.flags & NUR_OPNDINFO_PER_PATCH) range.defFlags |= TZC_DEF_PER_PATCH;
    if (dest.flags & NUR_OPNDINFO_SAMPLE_MASK) range.defFlags |= TZC_DEF_SAMPLE_MASK;

    if (inst->opcode == NUR_OP_STARR) {
        NUR_OperandInfo index;
        NUR_Operand_GetOperandInfo(inst, inst->src[0], &index);
        const RegRange elements = accessedElements(dest, index);
        range.first = elements.first;
        range.count = elements.count;
        // Not a range only where the index is an immediate and leaves one element. An index in a
        // register makes it a range even if the array has a single element.
        range.isRange = !(index.flags & NUR_OPNDINFO_IMMEDIATE) || elements.count != 1;
    } else if (opcodeInfo(inst->opcode).definesValue) {
        range.first = dest.symbolReg;
        range.count = inst->opcode == NUR_OP_COPY ? dest.count : 1;
    }
    return range;
}

}  // namespace tzc

// The result is 1 also where the count is 0, so a caller that wants definitions must look at the
// count too. With a result of 0 nothing is stored through the pointers.
uint32_t tzcDU_GetInstDefRegRange(const NUR_Shader*, NUR_Inst* inst, uint32_t* channelMask,
                                  uint32_t* halfMask, uint32_t* first, uint32_t* count,
                                  uint32_t* defFlags, uint32_t* isRange) {
    const DefRange range = defRangeOf(inst);
    if (!range.writesRegister) return 0;
    const auto give = [](uint32_t* out, uint32_t value) {
        if (out) *out = value;
    };
    give(channelMask, range.channelMask);
    give(halfMask, range.halfMask);
    give(first, range.first);
    give(count, range.count);
    give(defFlags, range.defFlags);
    give(isRange, range.isRange);
    return 1;
}

// ---- lookups

// The channels of a register lie side by side.
extern "C" uint32_t _tzcDU_DefHash(const TZC_DU_DEF* def) {
    // Made of the same three fields that _tzcDU_DefKeyMatch() compares, so that equal keys have
    // equal hashes. A change to one side needs the same change to the other.
    return hashWords(reinterpret_cast<uintptr_t>(def->inst), def->reg) * NUR_CHANNEL_COUNT +
           def->channel;
}

// Flags, masks and links are no part of the key and may change while the definition is indexed.
// The instruction, register and channel may not.
extern "C" uint32_t _tzcDU_DefKeyMatch(const TZC_DU_DEF* a, const TZC_DU_DEF* b) {
    return a->inst == b->inst && a->reg == b->reg && a->channel == b->channel;
}

// A register beyond the table has no definitions, so that defsOfReg() gives an empty chain for it.
uint32_t tzcDU_GetRegFirstDefIdx(const TZC_DU_INFO* du, uint32_t reg) {
    return reg < regsOf(du).size() ? regsOf(du)[reg].newestDef : NUR_NONE;
}

// ANY_DEF_INST makes findDef() walk the chain from its newest end, so this is the newest
// definition of the channel.
uint32_t tzcDU_GetRegChannelFirstDefIdx(const TZC_DU_INFO* du, uint32_t reg, uint32_t channel) {
    return findDef(du, ANY_DEF_INST, reg, channel);
}

namespace tzc {

// With a given instruction and channel the lookup goes by key. With ANY_DEF_INST or kAnyChannel it
// walks the register's chain, and the newest match wins.
uint32_t findDef(const TZC_DU_INFO* du, const NUR_Inst* inst, uint32_t reg, uint32_t channel) {
    if (inst != ANY_DEF_INST && channel < NUR_CHANNEL_COUNT) {
        if (reg >= regsOf(du).size()) return NUR_NONE;
        const uint32_t only = onlyBuiltDef(du, reg, channel);
        // The one built definition of a channel is not in defIndex and must be tried here. If it
        // is by another instruction, the index may still have a later one.
        if (only != NUR_NONE && defAt(du, only)->inst == inst) return only;
        // The other fields stay zero, as neither the hash nor the match reads them.
        const TZC_DU_DEF key = {
            .inst = const_cast<NUR_Inst*>(inst), .reg = reg, .channel = channel};
        const uint32_t index = findInIndex(du->defIndex, _tzcDU_DefHash(&key), [&](uint32_t entry) {
            return _tzcDU_DefKeyMatch(defAt(du, entry), &key);
        });
        return index == kEmptySlot ? NUR_NONE : index;
    }
    const auto defs = defsOfReg(du, reg);
    for (auto it = defs.begin(); it != defs.end(); ++it) {
        const bool isInst = inst == ANY_DEF_INST || inst == (*it)->inst;
        if (isInst && (channel >= NUR_CHANNEL_COUNT || channel == (*it)->channel)) {
            return it.index();
        }
    }
    return NUR_NONE;
}

}  // namespace tzc

// Null unless all of the register's definitions are by one instruction.
extern "C" NUR_Inst* _tzcDU_GetRegUniqueDefInst(const TZC_DU_INFO* du, uint32_t reg) {
    // Null also when the register has no definitions, so the result does not tell none from
    // several.
    NUR_Inst* unique = nullptr;
    for (const TZC_DU_DEF* def : defsOfReg(du, reg)) {
        if (unique && def->inst != unique) return nullptr;
        unique = def->inst;
    }
    return unique;
}

// ---- killing

// A vision instruction writes a range of packed components (bins), which its modifier names. Where
// all that write the register write the same range, each replaces what the one before has left.
extern "C" uint32_t _tzcDU_IsVXKillingDef(const TZC_DU_INFO* du, uint32_t reg) {
    // Each definition is compared with the first one met. Two writers of bins 0 to 7 with the same
    // result type give 1; bins 0 to 7 and 8 to 15 give 0. One pseudo instruction among them, such
    // as that of an input, gives 0 as well.
    const NUR_Operand* firstModifier = nullptr;
    const NUR_Operand* firstResult = nullptr;
    for (const TZC_DU_DEF* def : defsOfReg(du, reg)) {
        const NUR_Inst* inst = def->inst;
        if (!isRealInst(inst) || !isVision(inst) || keepsPartOfBins(inst->opcode)) return 0;
        const NUR_Operand* modifier = NUR_Inst_GetZemiModifierOperand(inst);
        const NUR_Operand* stored = storedDataOf(inst);
        // A store is judged by the type of the data it stores, any other instruction by its
        // destination.
        const NUR_Operand* result = stored ? stored : inst->dest;
        if (!modifier || !result) return 0;
        if (!firstModifier) {
            firstModifier = modifier;
            firstResult = result;
        }
        const VxModifier a = vxModifier(*firstModifier);
        const VxModifier b = vxModifier(*modifier);
        // The type counts too, since the same bins of another type need not cover the same bits.
        if (a.startBin != b.startBin || a.endBin != b.endBin ||
            firstResult->typeId != result->typeId) {
            return 0;
        }
    }
    return 1;
}

uint32_t tzcDU_IsKillingDef(const TZC_DU_INFO* du, const NUR_Inst* inst, uint32_t reg,
                            uint32_t asksOthers) {
    // STORE_ATTR, which writes no register, though it names one.
    if (opcodeInfo(inst->opcode).flags & NUR_OPF_PARTIAL_WRITE) return 0;
    const uint32_t isWhole = !NUR_Inst_IsPartialDestWrite(inst);
    // Settles the cheap cases before any chain is walked. What goes on is a partial write or a
    // vision instruction: it kills as the sole writer, and a vision instruction also where the
    // bins agree.
    if (!asksOthers || (isWhole && !isVision(inst))) return isWhole;
    if (_tzcDU_GetRegUniqueDefInst(du, reg) == inst) return 1;
    return isVision(inst) && _tzcDU_IsVXKillingDef(du, reg);
}

// ---- building

namespace tzc {

uint32_t instFlags(NUR_Inst* inst) {
    // A joint gets the flag as well, since the webs look for joints among what is tied.
    uint32_t flags = inst->tie == UINT32_MAX && !isJoint(inst) ? 0 : uint32_t{TZC_DEF_TIED};
    // The range is worked out only for the two opcodes that can have more than one register. A
    // COPY of three registers gets the flag, a COPY of one does not.
    if (canWriteSeveral(inst) && defRangeOf(inst).count > 1) flags |= TZC_DEF_ONE_OF_SEVERAL;
    return flags;
}

// The block size must be kDuBlockSize, because duEntry() finds entries by it and never asks the
// table. With 64 bytes an entry, a block has 128, so index 300 is entry 44 of block 2.
TZC_ERR initDuTable(TZC_BLOCK_TABLE* table, TZC_MM* mm, uint32_t entrySize) {
    return initBlockTable(table, mm,
                          {.entrySize = entrySize, .blockSize = kDuBlockSize, .blockCapacity = 16});
}

// The index holds numbers and gets hashes through the lambda, so the definition must have its key
// in defTable before this call.
TZC_ERR indexDef(TZC_DU_INFO* du, uint32_t index) {
    return addToIndex(&du->defIndex, index,
                      [du](uint32_t entry) { return _tzcDU_DefHash(defAt(du, entry)); });
}

// To be called while the key is whole: once the instruction is null, the hash leads elsewhere. The
// only built definition of a channel was never indexed, and findDef() finds it without.
void unindexDef(TZC_DU_INFO* du, uint32_t index) {
    const TZC_DU_DEF* def = defAt(du, index);
    if (onlyBuiltDef(du, def->reg, def->channel) == index) return;
    removeFromIndex(&du->defIndex, _tzcDU_DefHash(def), index);
}

// Only ever grows the table. A smaller or equal count changes nothing, so callers need not compare
// first.
TZC_ERR makeRegs(TZC_DU_INFO* du, uint32_t count) {
    const uint32_t old = tzcSRARR_GetElementCount(&du->regs);
    if (count <= old) return TZC_OK;
    TZC_TRY(reserve(du->regs, count));
    TZC_TRY(tzcSRARR_SetElementCount(&du->regs, count));
    // Only the new registers are filled. Their builtDefs are all 0, which makes the built range of
    // each channel empty.
    std::ranges::fill(regsOf(du).subspan(old), TZC_DU_REG{.newestDef = NUR_NONE});
    return TZC_OK;
}

}  // namespace tzc

namespace {

// All of it lies in the pool, but for the blocks' pointers to their sets.
void destroy(TZC_DU_INFO* du) {
    // Must come before the pool is finalized, while the sets that the blocks point to still exist.
    if (hasSets(&du->reachingDefs)) tzcBVDFA_Finalize(&du->reachingDefs);
    (void)tzcPMP_Finalize(&du->pool);
    *du = {};
}

}  // namespace

// Reads the code, numbers the definitions, then links usages and groups webs as asked. The old
// content of `du` is destroyed first, so it must be zeroed or come from an earlier build, not be
// raw memory.
TZC_ERR tzcNUR_BuildDefUsage(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du, uint32_t buildChains,
                             uint32_t buildWebs) {
    (void)tzcNUR_DestroyDefUsage(du);
    *du = {};
    constexpr uint32_t kPoolChunkSize = 47600, kScratchChunkSize = 1 << 13;
    TZC_TRY(tzcPMP_Intialize(&du->pool, nullptr, kPoolChunkSize, 8, TZC_PMP_POOLED));
    TZC_MM* mm = &du->pool.mm;
    // From here on errors are carried along in `err` instead of returned, so that both pools are
    // released at the end.
    TZC_ERR err = tzcSRARR_Initialize(&du->regs, mm, 16, sizeof(TZC_DU_REG), nullptr);
    if (!err) err = tzcSRARR_Initialize(&du->outputRegs, mm, 4, sizeof(uint32_t), nullptr);
    // The search takes more memory than its result, and gives it back.
    TZC_PMP scratch{};
    if (!err) err = tzcPMP_Intialize(&scratch, nullptr, kScratchChunkSize, 8, TZC_PMP_POOLED);
    if (!err) {
        // The inner scope ends its life before the scratch pool that it allocates from.
        FoundCode code(&scratch.mm);
        err = code.read(callGraph);
        if (!err) err = numberDefs(du, code, &scratch.mm);
        tzcDFA_Initialize(&du->reachingDefs.dfa, callGraph, TZC_DFA_REACHING_DEFS, 0, mm,
                          callGraph->analysisMM);
        if (!err) tzcDFA_SetValid(&du->reachingDefs.dfa, 1);
        if (!err && buildChains) err = code.findAlike(&scratch.mm);
        if (!err && buildChains) err = _tzcDU_BuildUsages(callGraph, du, code, &scratch.mm);
    }
    (void)tzcPMP_Finalize(&scratch);
    // Works from `du` alone, so the scratch memory is already gone by now.
    if (!err && buildWebs) err = _tzcDU_BuildAllWebs(callGraph->analysisMM, du);
    // Not tzcNUR_DestroyDefUsage(), which does nothing until the information is marked valid and
    // would leave the pool behind after an early failure.
    if (err) destroy(du);
    return err;
}

// Information that is not valid is left alone, and the result is TZC_OK either way.
TZC_ERR tzcNUR_DestroyDefUsage(TZC_DU_INFO* du) {
    if (isDuValid(du)) destroy(du);
    return TZC_OK;
}
