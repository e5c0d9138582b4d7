// The definitions themselves: finding them in the code, numbering them, looking them up.
#include "analysis/def_use/def_use.h"

#include <algorithm>

#include "analysis/def_use/found_code.h"
#include "analysis/def_use/internal.h"
#include "analysis/def_use/joints.h"
#include "nur/code/opcode_table.h"
#include "nur/code/vision.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/views.h"
#include "support/memory.h"
#include "support/try.h"

using namespace tzc;

// ---- what an instruction writes

// The register that an operand names, unless it is that of an input or an output. Most are of
// neither, and need not go through NUR_Operand_GetOperandInfo().
static uint32_t plainRegOf(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || operand->symbol->kind != NUR_SYM_VIRREG)
        return NUR_NONE;
    const NUR_Symbol* owner = variableOf(operand->symbol);
    const bool isPlain = !owner || ((owner->storageClass == NUR_STORAGE_NONE ||
                                     owner->storageClass == NUR_STORAGE_LOCAL ||
                                     owner->storageClass == NUR_STORAGE_GLOBAL) &&
                                    !(owner->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX) &&
                                    owner->nameId != NUR_NAME_GL_SAMPLE_MASK);
    return isPlain ? operand->symbol->regNumber : NUR_NONE;
}

static bool canWriteSeveral(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_STARR || inst->opcode == NUR_OP_COPY;
}

namespace tzc {

DefRange defRangeOf(NUR_Inst* inst) {
    if (!inst || !inst->dest) return {};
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
        range.isRange = !(index.flags & NUR_OPNDINFO_IMMEDIATE) || elements.count != 1;
    } else if (opcodeInfo(inst->opcode).definesValue) {
        range.first = dest.symbolReg;
        range.count = inst->opcode == NUR_OP_COPY ? dest.count : 1;
    }
    return range;
}

}  // namespace tzc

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
uint32_t _tzcDU_DefHash(const TZC_DU_DEF* def) {
    return hashWords(reinterpret_cast<uintptr_t>(def->inst), def->reg) * NUR_CHANNEL_COUNT +
           def->channel;
}

uint32_t _tzcDU_DefKeyMatch(const TZC_DU_DEF* a, const TZC_DU_DEF* b) {
    return a->inst == b->inst && a->reg == b->reg && a->channel == b->channel;
}

uint32_t tzcDU_GetRegFirstDefIdx(const TZC_DU_INFO* du, uint32_t reg) {
    return reg < regsOf(du).size() ? regsOf(du)[reg].newestDef : NUR_NONE;
}

uint32_t tzcDU_GetRegChannelFirstDefIdx(const TZC_DU_INFO* du, uint32_t reg, uint32_t channel) {
    return findDef(du, ANY_DEF_INST, reg, channel);
}

// Most registers are written once. Such a definition is found without the index and is not in it.
static uint32_t onlyBuiltDef(const TZC_DU_INFO* du, uint32_t reg, uint32_t channel) {
    const uint32_t* starts = &regsOf(du)[reg].builtDefs[channel];
    return starts[0] + 1 == starts[1] ? starts[0] : NUR_NONE;
}

namespace tzc {

uint32_t findDef(const TZC_DU_INFO* du, const NUR_Inst* inst, uint32_t reg, uint32_t channel) {
    if (inst != ANY_DEF_INST && channel < NUR_CHANNEL_COUNT) {
        if (reg >= regsOf(du).size()) return NUR_NONE;
        const uint32_t only = onlyBuiltDef(du, reg, channel);
        if (only != NUR_NONE && defAt(du, only)->inst == inst) return only;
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

uint32_t _tzcDU_HasOtherDef(const TZC_DU_INFO* du, const NUR_Inst* inst, uint32_t reg,
                            uint32_t channel, uint32_t sameBlock) {
    for (const TZC_DU_DEF* def : defsOfReg(du, reg)) {
        if (def->channel != channel || def->inst == inst) continue;
        if (!sameBlock || isInSameBlock(def->inst, inst)) return 1;
    }
    return 0;
}

NUR_Inst* _tzcDU_GetRegUniqueDefInst(const TZC_DU_INFO* du, uint32_t reg) {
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
uint32_t _tzcDU_IsVXKillingDef(const TZC_DU_INFO* du, uint32_t reg) {
    const NUR_Operand* firstModifier = nullptr;
    const NUR_Operand* firstResult = nullptr;
    for (const TZC_DU_DEF* def : defsOfReg(du, reg)) {
        const NUR_Inst* inst = def->inst;
        if (!isRealInst(inst) || !isVision(inst) || keepsPartOfBins(inst->opcode)) return 0;
        const NUR_Operand* modifier = NUR_Inst_GetZemiModifierOperand(inst);
        const NUR_Operand* stored = storedDataOf(inst);
        const NUR_Operand* result = stored ? stored : inst->dest;
        if (!modifier || !result) return 0;
        if (!firstModifier) {
            firstModifier = modifier;
            firstResult = result;
        }
        const VxModifier a = vxModifier(*firstModifier);
        const VxModifier b = vxModifier(*modifier);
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
    if (!asksOthers || (isWhole && !isVision(inst))) return isWhole;
    if (_tzcDU_GetRegUniqueDefInst(du, reg) == inst) return 1;
    return isVision(inst) && _tzcDU_IsVXKillingDef(du, reg);
}

// ---- building

namespace tzc {

uint32_t instFlags(NUR_Inst* inst) {
    // A joint gets the flag as well, since the webs look for joints among what is tied.
    uint32_t flags = inst->tie == UINT32_MAX && !isJoint(inst) ? 0 : uint32_t{TZC_DEF_TIED};
    if (canWriteSeveral(inst) && defRangeOf(inst).count > 1) flags |= TZC_DEF_ONE_OF_SEVERAL;
    return flags;
}

TZC_ERR initDuTable(TZC_BLOCK_TABLE* table, TZC_MM* mm, uint32_t entrySize) {
    return tzcBT_Initialize(table, mm, 0, entrySize, kDuBlockSize, 16, nullptr, nullptr, nullptr,
                            0);
}

TZC_ERR indexDef(TZC_DU_INFO* du, uint32_t index) {
    return addToIndex(&du->defIndex, index,
                      [du](uint32_t entry) { return _tzcDU_DefHash(defAt(du, entry)); });
}

void unindexDef(TZC_DU_INFO* du, uint32_t index) {
    const TZC_DU_DEF* def = defAt(du, index);
    if (onlyBuiltDef(du, def->reg, def->channel) == index) return;
    removeFromIndex(&du->defIndex, _tzcDU_DefHash(def), index);
}

TZC_ERR makeRegs(TZC_DU_INFO* du, uint32_t count) {
    const uint32_t old = tzcSRARR_GetElementCount(&du->regs);
    if (count <= old) return TZC_OK;
    TZC_TRY(reserve(du->regs, count));
    TZC_TRY(tzcSRARR_SetElementCount(&du->regs, count));
    std::ranges::fill(regsOf(du).subspan(old), TZC_DU_REG{.newestDef = NUR_NONE});
    return TZC_OK;
}

}  // namespace tzc

// ---- reading the code

TZC_ERR FoundCode::addDef(const FoundDef& def) {
    const uint64_t end = uint64_t{def.first} + def.count;
    if (end > NUR_NONE) return TZC_ERR_INVALID_DATA;
    regCount = std::max(regCount, static_cast<uint32_t>(end));
    firstReg = std::min(firstReg, def.first);
    return defs.push(def);
}

TZC_ERR FoundCode::readInst(NUR_Inst* inst) {
    if (const DefRange range = defRangeOf(inst)) {
        TZC_TRY(addDef({.inst = inst,
                        .first = range.first,
                        .count = range.count,
                        .channelMask = static_cast<uint8_t>(range.channelMask),
                        .halfMask = static_cast<uint8_t>(range.halfMask),
                        .defFlags = static_cast<uint8_t>(range.defFlags | instFlags(inst)),
                        .isRange = range.isRange}));
    }
    hasEmit |= isEmit(inst);
    TZC_ERR err = TZC_OK;
    // A value that is there when the shader starts, in the channels that the operand names.
    const auto addOutside = [&](NUR_Inst* pseudoInst, const RegRange& regs,
                                const NUR_Operand* operand, const NUR_OperandInfo& info,
                                uint32_t flags) {
        const uint32_t channels = NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, operand->swizzle);
        err = addDef({.inst = pseudoInst,
                      .first = regs.first,
                      .count = regs.count,
                      .channelMask = static_cast<uint8_t>(channels),
                      .halfMask = static_cast<uint8_t>(info.halfChannel),
                      .defFlags = static_cast<uint8_t>(flags)});
    };
    auto addRead = [&](NUR_Operand* operand, const NUR_OperandInfo& info, RegRange regs) {
        const uint32_t channels = channelsRead(inst, operand);
        if (!err) {
            err = reads.push({inst, operand, regs.first, regs.count, static_cast<uint8_t>(channels),
                              static_cast<uint8_t>(info.halfChannel)});
        }
        if (!err && info.flags & NUR_OPNDINFO_INPUT) {
            uint32_t flags = TZC_DEF_INPUT;
            if (info.flags & NUR_OPNDINFO_ARRAYED_PER_VERTEX) flags |= TZC_DEF_PER_VERTEX;
            if (info.flags & NUR_OPNDINFO_PER_PATCH) flags |= TZC_DEF_PER_PATCH;
            addOutside(INPUT_DEF_INST, regs, operand, info, flags);
        }
        if (!err && info.flags & NUR_OPNDINFO_SAMPLE_MASK)
            addOutside(HW_SPECIAL_DEF_INST, regs, operand, info, TZC_DEF_SAMPLE_MASK);
    };
    if (inst->opcode == NUR_OP_LDARR) {  // its index says which elements it reads
        forEachRead(inst, addRead);
        return err;
    }
    const bool isCopy = inst->opcode == NUR_OP_COPY;
    for (NUR_Operand* operand : AllSources(inst)) {
        if (err || operand->kind == NUR_OPND_IMMEDIATE) continue;
        const uint32_t plain = isCopy ? uint32_t{NUR_NONE} : plainRegOf(operand);
        if (plain != NUR_NONE) {
            const uint32_t channels = channelsRead(inst, operand);
            err =
                reads.push({inst, operand, plain, 1, static_cast<uint8_t>(channels), kBothHalves});
        } else {
            visitRead(inst, operand, addRead);
        }
    }
    return err;
}

TZC_ERR FoundCode::read(const TZC_CALL_GRAPH* callGraph) {
    for (const TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) {
        const uint32_t instCount = tzcBILST_GetNodeCount(&node->function->insts);
        TZC_TRY(defs.reserve(uint64_t{defs.size()} + instCount));
        TZC_TRY(reads.reserve(uint64_t{reads.size()} + 2 * instCount));
        const TZC_BASIC_BLOCK* block = nullptr;
        const NUR_Inst* call = nullptr;
        for (NUR_Inst* inst : instsOf(node->function)) {
            if (inst->inBlock && inst->block != block) {
                block = inst->block;
                call = callOf(block);
                TZC_TRY(blocks.push({block, false, {defs.size(), reads.size()}}));
            }
            TZC_TRY(readInst(inst));
            if (inst == call) TZC_TRY(blocks.push({block, true, {defs.size(), reads.size()}}));
        }
    }
    return TZC_OK;
}

TZC_ERR FoundCode::findDefNumbers(const TZC_DU_INFO* du) {
    for (FoundDef& def : defs) {
        def.firstIndex = indexes.size();
        TZC_ERR err = TZC_OK;
        // Nobody looks here for those of values from outside.
        forEachRegChannel(def.first, def.count, isPseudoInst(def.inst) ? 0u : def.channelMask,
                          [&](uint32_t reg, uint32_t channel) {
                              if (!err) err = indexes.push(findDef(du, def.inst, reg, channel));
                          });
        TZC_TRY(err);
    }
    return TZC_OK;
}

TZC_ERR FoundCode::placeIn(const ShaderFlow& flow) {
    TZC_TRY(starts.resize(flow.size(), {defs.size(), reads.size()}));
    for (const Block& block : blocks)
        starts[flow.frontOf(block.block) + block.isBehindCall] = block.start;
    return TZC_OK;
}

namespace {

// Numbers the definitions by register and channel, so that a set operation on a channel's
// definitions touches a few words however many there are. The register's builtDefs says where those
// of each channel begin, which is where those of the channel before end. With two writes of r0.x
// and one of r0.y it is {0, 2, 3, 3, 3}, and definition 2 is that of r0.y.
//
// On the way there it serves as in any counting sort:
//
//     number()   counts the definitions            2 1 0 0 0
//                says where they begin             0 2 3 3 3
//     record()   says which index comes next       2 3 3 3 3   in the end
//                says again where they begin       0 2 3 3 3
class DefNumberer {
  public:
    DefNumberer(TZC_DU_INFO* du, FoundCode& code, TZC_MM* mm)
        : du_(du), code_(code), pseudoChannels_(mm) {}

    TZC_ERR run() {
        TZC_TRY(number());
        return record();
    }

  private:
    // Calls visit(found, reg, channel) for each definition, once for a value from outside however
    // often it is read.
    template <class Visit>
    void forEachDef(Visit visit) {
        std::ranges::fill(pseudoChannels_, 0);
        for (FoundDef& found : code_.defs) {
            for (uint32_t reg = found.first; reg != found.first + found.count; ++reg) {
                uint32_t channels = found.channelMask;
                if (isPseudoInst(found.inst)) {
                    channels &= ~uint32_t{pseudoChannels_[reg]};
                    pseudoChannels_[reg] |= channels;
                }
                for (const uint32_t channel : Channels(channels)) visit(found, reg, channel);
            }
        }
    }

    // For FoundCode::alikeIn(): whether all writes of a register write the same channels. All
    // values from outside are there at the start, so their channels count as written together.
    void noteAlike(const FoundDef& found, uint32_t reg, uint8_t& seen) {
        constexpr uint8_t kInside = 0x40, kOutside = 0x80;
        const uint8_t kind = isPseudoInst(found.inst) ? kOutside : kInside;
        uint8_t& alike = code_.alike[reg];
        if (!seen) {
            alike = found.channelMask;
        } else if (seen == kOutside && kind == kOutside) {
            alike |= found.channelMask;
        } else if (seen != kind || alike != found.channelMask) {
            alike = 0;
        }
        seen |= kind;
    }

    TZC_ERR number() {
        const uint32_t regCount = code_.regCount;
        TZC_TRY(pseudoChannels_.resize(regCount));
        TZC_TRY(code_.alike.resize(regCount));
        TZC_TRY(makeRegs(du_, regCount));
        // The bytes of pseudoChannels_ serve as marks here: each forEachDef() clears them first.
        for (const FoundDef& found : code_.defs) {
            for (uint32_t reg = found.first; reg != found.first + found.count; ++reg)
                noteAlike(found, reg, pseudoChannels_[reg]);
        }
        const auto regs = regsOf(du_);
        uint64_t count = 0;
        forEachDef([&](const FoundDef&, uint32_t reg, uint32_t channel) {
            ++regs[reg].builtDefs[channel];
            ++count;
        });
        if (count >= kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
        TZC_TRY(code_.indexes.reserve(count));
        uint32_t next = 0;
        for (TZC_DU_REG& reg : regs.subspan(std::min(code_.firstReg, regCount))) {
            // After the first passes most registers are out of use.
            if (!(reg.builtDefs[0] | reg.builtDefs[1] | reg.builtDefs[2] | reg.builtDefs[3])) {
                reg = {NUR_NONE, {next, next, next, next, next}};
                continue;
            }
            for (uint32_t& start : reg.builtDefs) {
                const uint32_t length = start;
                start = next;
                next += length;
                if (length > 1) indexedCount_ += length;
            }
        }
        du_->builtDefCount = next;
        return TZC_OK;
    }

    TZC_ERR record() {
        const uint32_t count = du_->builtDefCount;
        TZC_TRY(initDuTable(&du_->defTable, &du_->pool.mm, sizeof(TZC_DU_DEF)));
        TZC_TRY(initIndex(&du_->defIndex, &du_->pool.mm, indexedCount_));
        TZC_TRY(makeRoomForDefs(count));
        // Until the end of this loop, a channel's start is the index that its next definition gets.
        const auto regs = regsOf(du_);
        const FoundDef* last = nullptr;
        forEachDef([&](FoundDef& found, uint32_t reg, uint32_t channel) {
            const uint32_t index = regs[reg].builtDefs[channel]++;
            if (std::exchange(last, &found) != &found) found.firstIndex = code_.indexes.size();
            code_.indexes.pushReserved(index);
            TZC_DU_DEF* def = defAt(du_, index);
            *def = {.inst = found.inst,
                    .reg = reg,
                    .channel = channel,
                    .flags = found.defFlags,
                    .useProperties = TZC_DEF_USED_IN_FUNCTION,
                    .channelMask = found.channelMask,
                    .halfMask = found.halfMask,
                    .web = NUR_NONE,
                    .nextInWeb = NUR_NONE};
            if (found.isRange) def->useProperties |= TZC_DEF_INDEXED_ARRAY;
            makeNewest(du_, index);
        });
        // By now that is where the channel ends, and so where the next one begins: all move on. And
        // pseudoChannels_ is complete, which finishReg() needs.
        uint32_t start = 0;
        for (uint32_t reg = code_.firstReg; reg < regs.size(); ++reg) {
            if (regs[reg].newestDef == NUR_NONE) continue;
            for (uint32_t& channelStart : regs[reg].builtDefs) std::swap(channelStart, start);
            TZC_TRY(finishReg(reg));
        }
        return TZC_OK;
    }

    // Not cleared, since all of them are filled at once.
    TZC_ERR makeRoomForDefs(uint32_t count) {
        if (!count) return TZC_OK;
        TZC_BLOCK_TABLE& table = du_->defTable;
        const uint32_t lastBlock = (count - 1) / table.entriesPerBlock;
        TZC_TRY(tzcBT_ReserveBlocks(&table, lastBlock + 1, true));
        table.currentBlock = lastBlock;
        table.usedBytes = (count - lastBlock * table.entriesPerBlock) * table.entrySize;
        return TZC_OK;
    }

    // Every definition from outside learns which other channels come from outside. Registers with
    // outputs are listed. Definitions that share their register channel with others go into the
    // index.
    TZC_ERR finishReg(uint32_t reg) {
        bool hasOutput = false;
        const auto defs = defsOfReg(du_, reg);
        for (auto it = defs.begin(); it != defs.end(); ++it) {
            TZC_DU_DEF* def = *it;
            if (isPseudoInst(def->inst)) def->channelMask = pseudoChannels_[reg];
            hasOutput |= (def->flags & TZC_DEF_OUTPUT) != 0;
            if (onlyBuiltDef(du_, reg, def->channel) == it.index()) continue;
            TZC_TRY(indexDef(du_, it.index()));
        }
        return hasOutput ? append(du_->outputRegs, reg) : TZC_OK;
    }

    TZC_DU_INFO* du_;
    FoundCode& code_;
    uint32_t indexedCount_ = 0;       // definitions that share their register channel with others
    Vector<uint8_t> pseudoChannels_;  // by register: those whose value comes from outside
};

// All of it lies in the pool, but for the blocks' pointers to their sets.
void destroy(TZC_DU_INFO* du) {
    if (hasSets(&du->reachingDefs)) tzcBVDFA_Finalize(&du->reachingDefs);
    (void)tzcPMP_Finalize(&du->pool);
    *du = {};
}

}  // namespace

TZC_ERR tzcNUR_BuildDefUsage(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du, uint32_t buildChains,
                             uint32_t buildWebs) {
    (void)tzcNUR_DestroyDefUsage(du);
    *du = {};
    constexpr uint32_t kPoolChunkSize = 47600, kScratchChunkSize = 1 << 13;
    TZC_TRY(tzcPMP_Intialize(&du->pool, nullptr, kPoolChunkSize, 8, TZC_PMP_POOLED));
    TZC_MM* mm = &du->pool.mm;
    TZC_ERR err = tzcSRARR_Initialize(&du->regs, mm, 16, sizeof(TZC_DU_REG), nullptr);
    if (!err) err = tzcSRARR_Initialize(&du->outputRegs, mm, 4, sizeof(uint32_t), nullptr);
    // The search takes more memory than its result, and gives it back.
    TZC_PMP scratch{};
    if (!err) err = tzcPMP_Intialize(&scratch, nullptr, kScratchChunkSize, 8, TZC_PMP_POOLED);
    if (!err) {
        FoundCode code(&scratch.mm);
        err = code.read(callGraph);
        if (!err) err = DefNumberer(du, code, &scratch.mm).run();
        tzcDFA_Initialize(&du->reachingDefs.dfa, callGraph, TZC_DFA_REACHING_DEFS, 0, mm,
                          callGraph->analysisMM);
        if (!err) tzcDFA_SetValid(&du->reachingDefs.dfa, 1);
        if (!err && buildChains) err = _tzcDU_BuildUsages(callGraph, du, code, &scratch.mm);
    }
    (void)tzcPMP_Finalize(&scratch);
    if (!err && buildWebs) err = _tzcDU_BuildAllWebs(callGraph->analysisMM, du);
    if (err) destroy(du);
    return err;
}

TZC_ERR tzcNUR_DestroyDefUsage(TZC_DU_INFO* du) {
    if (isDuValid(du)) destroy(du);
    return TZC_OK;
}
