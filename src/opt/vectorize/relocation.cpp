// Moves a result into other channels, of another register, and lets its readers follow:
//
//     MUL  t.x, a.x, b.x                MUL  t.x, a.x, b.x
//     MUL  u.x, a.y, b.y                MUL  t.y, a.y, b.y
//     ADD  v.x, t.x, u.x                ADD  v.x, t.x, t.y
//
// That is safe when the result is all that its readers get, and nothing else ever writes the new
// channels: then it does not matter where in the shader the readers stand. Where readers get a
// vector from several writers, all of its register moves.
//
// A channel that both instructions compute alike is *aligned*. It stays with the first of them, and
// only the others move. Here x is aligned, and y goes to t.y:
//
//     MUL  t.x,  a.x,  b.x              MUL  t.x,  a.x,  b.x
//     MUL  u.xy, a.xy, b.xy             MUL  t.y,  a.y,  b.y
//     ADD  v.xy, u.xy, c.xy             ADD  v.xy, t.xy, c.xy
//
// All functions here tell of a move by a map, `places`: in the place of each old channel stands the
// new one.
#include "opt/vectorize/vectorize.h"

#include "config/chip.h"
#include "tzc/nur/symbol.h"

namespace tzc {
namespace {

// Who writes the channels of a register, seen from one of its writers.
struct Writers {
    uint32_t anybody = 0;
    uint32_t others = 0;
};

// A register that many instructions write seldom has free channels, and takes long to examine.
constexpr uint32_t kMostDefs = 64;

Writers writersOf(const TZC_VEC& vec, const NUR_Inst* inst) {
    Writers writers;
    uint32_t count = 0;
    for (const TZC_DU_DEF* def : defsOfReg(vec.chains.du, regOf(inst->dest))) {
        if (++count > kMostDefs) return {NUR_ENABLE_XYZW, NUR_ENABLE_XYZW};
        writers.anybody |= 1u << def->channel;
        if (def->inst != inst) writers.others |= 1u << def->channel;
    }
    return writers;
}

// Whether A alone writes the channels of its register that B's readers would read. Then these find
// A's result there, wherever in the shader they stand.
bool isOnlyWriterOfAligned(const Writers& writers, const Alignment& alignment) {
    return !(NUR_Swizzle_GetUsedChannels(alignment.channels, alignment.toA) & writers.others);
}

bool canReadElsewhere(Use use) {
    return !use.isOutput() && use.operand->kind == NUR_OPND_SYMBOL && hasPlainType(use.operand) &&
           !isVision(use.inst) && !use.inst->isPacked && use.inst->opcode != NUR_OP_SWIZZLE;
}

bool canReadersFollow(const TZC_VEC& vec, NUR_Inst* inst) {
    return vec.chains.allUses(inst, [&](Use use) {
        return canReadElsewhere(use) && vec.chains.onlyDefOf(use.inst, use.operand) == inst;
    });
}

// The readers in vec.uses, which read the channels `old`, read `places` of A's register. B writes
// those that its destination enables by now, A the others.
TZC_ERR redirectReaders(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, uint32_t old, uint32_t places) {
    TZC_DU_INFO* du = vec.chains.du;
    const uint32_t ofB = regOf(b->dest) == regOf(a->dest) ? b->dest->swizzle : 0;
    places = NUR_Swizzle_FillDisabledFromPrevious(old, places);
    for (const auto [inst, source] : vec.uses) {
        forgetUsage(du, inst, source);
        nameSamePlace(source, a->dest);
        source->swizzle = NUR_Swizzle_Merge(source->swizzle, places);
        for (const uint32_t channel : Channels(channelsRead(inst, source))) {
            TZC_TRY(tzcDU_AddNewUsage(du, nurEnableHas(ofB, channel) ? b : a, inst, source, 0,
                                      regOf(source), 1, 1u << channel, kBothHalves, nullptr));
        }
    }
    vec.noteChange();
    return TZC_OK;
}

bool isSourceByChannel(const NUR_Inst* inst, uint32_t index) {
    return worksByChannel(inst) || nurOpcodeSourceFollowsDest(&opcodeInfo(inst->opcode), index) ||
           (inst->opcode == NUR_OP_LDARR && index == 0);
}

// Whether the instruction can compute its channels `moved` in the channels `places`.
bool canWriteElsewhere(const NUR_Inst* inst, uint32_t moved, uint32_t places) {
    const uint32_t opcode = inst->opcode;
    if (!hasPlainType(inst->dest) || inst->isPacked || inst->isKept ||
        NUR_Inst_IsPartialDestWrite(inst))
        return false;
    if (!isPlainLoad(opcode)) {
        return isDotProduct(opcode) ||
               (isSourceByChannel(inst, 0) && !readsMemory(opcode) && !writesMemory(opcode));
    }
    // A load fills its channels from the first one on, gaps included.
    const uint32_t target = NUR_Swizzle_GetUsedChannels(moved, places);
    return moved >> firstChannel(moved) == target >> firstChannel(target);
}

// Widens the register's type, and that of the operands of component-wise instructions. All others
// take their width from the operand's type, which therefore stays.
void widenRegister(const TZC_VEC& vec, NUR_Symbol* symbol, uint32_t reg, uint32_t channels) {
    const TZC_DU_INFO* du = vec.chains.du;
    TZC_VEC_WidenSymbolType(symbol, channels);
    for (const TZC_DU_DEF* def : defsOfReg(du, reg)) {
        if (isRealInst(def->inst) && worksByChannel(def->inst))
            widenOperandType(def->inst->dest, channels);
        for (const TZC_DU_USAGE* usage : usagesOf(du, def)) {
            if (!isOutputUsage(usage) && worksByChannel(usage->inst))
                widenOperandType(usage->operand, channels);
        }
    }
}

// Whether the instruction changes a value in place, such as the counter of a loop. That value lives
// as long as the loop runs, and a register that others share with it is taken for so long.
bool isUpdate(NUR_Inst* inst) {
    return std::ranges::any_of(sourcesOf(inst), [&](NUR_Operand* source) {
        return regsRead(inst, source).overlaps(regsWritten(inst));
    });
}

// Lists the register's readers, when these and its writers can all do with another register.
TZC_ERR collectLinks(TZC_VEC& vec, uint32_t reg, uint32_t places, bool* outAreFree) {
    *outAreFree = false;
    vec.links.clear();
    for (const TZC_DU_DEF* def : defsOfReg(vec.chains.du, reg)) {
        if (!canWriteElsewhere(def->inst, def->inst->dest->swizzle, places)) return TZC_OK;
        // A load can keep the whole register busy: see mayWritersMeet().
        if (isPlainLoad(def->inst->opcode) && !tzcHW_HasFeature(vec.hw, TZC_HW_WIDE_LOAD))
            return TZC_OK;
        for (const TZC_DU_USAGE* usage : usagesOf(vec.chains.du, def)) {
            const Use use = {usage->inst, usage->operand};
            if (!canReadElsewhere(use)) return TZC_OK;
            // An access to an array may read it whole: it would lose its links to the other
            // registers.
            if (mayTouchArray(use.inst)) return TZC_OK;
            TZC_TRY(vec.links.push({use, def->inst, def->channel}));
        }
    }
    *outAreFree = true;
    return TZC_OK;
}

// The sources follow the result from the lanes `moved` to `places`.
void moveSources(const TZC_VEC& vec, NUR_Inst* inst, uint32_t moved, uint32_t places) {
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        NUR_Operand* source = inst->src[i];
        if (source->kind == NUR_OPND_IMMEDIATE || source->kind == NUR_OPND_UNDEF ||
            !isSourceByChannel(inst, i))
            continue;
        TZC_VEC_RemapSwizzle(source, moved, places);
        vec.chains.dropUnreadChannels(inst, source);
    }
}

}  // namespace

uint32_t channelsOf(const TZC_VEC& vec, uint32_t reg) {
    uint32_t channels = 0, count = 0;
    for (const TZC_DU_DEF* def : defsOfReg(vec.chains.du, reg)) {
        if (++count > kMostDefs || !isRealInst(def->inst) || isUpdate(def->inst))
            return NUR_ENABLE_XYZW;
        channels |= 1u << def->channel;
    }
    return channels;
}

TZC_ERR joinRegisters(TZC_VEC& vec, const NUR_Operand* a, const NUR_Operand* b) {
    if (!isPrivate(a) || !isPrivate(b)) return TZC_OK;
    const uint32_t reg = regOf(a), old = regOf(b);
    const uint32_t written = channelsOf(vec, old);
    uint32_t free = NUR_ENABLE_XYZW & ~channelsOf(vec, reg);
    if (reg < vec.readByIndex.size()) free &= ~vec.readByIndex[reg];
    if (!written || channelCount(free) < channelCount(written)) return TZC_OK;
    uint32_t places = NUR_SWIZZLE_XYZW;
    for (const uint32_t channel : Channels(written)) {
        places = nurSwizzleSetChannel(places, channel, firstChannel(free));
        free &= free - 1;
    }
    places = NUR_Swizzle_FillDisabledFromPrevious(written, places);
    bool areFree;
    TZC_TRY(collectLinks(vec, old, places, &areFree));
    if (!areFree) return TZC_OK;

    TZC_DU_INFO* du = vec.chains.du;
    const NUR_Operand place = *a;  // may be one of those that change
    for (const auto& [use, def, channel] : vec.links) {
        forgetUsage(du, use.inst, use.operand);
        if (regOf(use.operand) != old) continue;  // moved by the link of another of its channels
        nameSamePlace(use.operand, &place);
        use.operand->swizzle = NUR_Swizzle_Merge(use.operand->swizzle, places);
    }
    for (uint32_t def; (def = tzcDU_GetRegFirstDefIdx(du, old)) != NUR_NONE;) {
        NUR_Inst* inst = defAt(du, def)->inst;
        const uint32_t moved = inst->dest->swizzle;
        forgetDefs(du, inst);
        nameSamePlace(inst->dest, &place);
        inst->dest->swizzle = NUR_Swizzle_GetUsedChannels(moved, places);
        widenOperandType(inst->dest, inst->dest->swizzle);
        inst->typeId = inst->dest->typeId;
        moveSources(vec, inst, moved, places);
        TZC_TRY(recordDefs(du, inst));
    }
    for (const auto& [use, def, channel] : vec.links) {
        TZC_TRY(tzcDU_AddNewUsage(du, def, use.inst, use.operand, 0, reg, 1,
                                  1u << nurSwizzleChannel(places, channel), kBothHalves, nullptr));
    }
    widenRegister(vec, place.symbol, reg, channelsOf(vec, reg));
    vec.noteChange();
    return TZC_OK;
}

TZC_ERR TZC_VEC_RelocateDest(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, const Alignment& alignment) {
    const uint32_t old = b->dest->swizzle;
    const uint32_t moved = old & ~alignment.channels;
    if (!moved || channelCount(moved) + channelCount(a->dest->swizzle) > NUR_CHANNEL_COUNT ||
        !hasPlainType(a->dest))
        return TZC_OK;
    const Writers writers = writersOf(vec, a);
    const uint32_t reg = regOf(a->dest);
    uint32_t free = NUR_ENABLE_XYZW & ~writers.anybody;
    if (reg < vec.readByIndex.size()) free &= ~vec.readByIndex[reg];
    if (channelCount(free) < channelCount(moved) || !isOnlyWriterOfAligned(writers, alignment))
        return TZC_OK;
    uint32_t places = alignment.toA;
    for (const uint32_t channel : Channels(moved)) {
        places = nurSwizzleSetChannel(places, channel, firstChannel(free));
        free &= free - 1;
    }
    if (!canWriteElsewhere(b, moved, places) || !canReadersFollow(vec, b)) return TZC_OK;

    TZC_TRY(vec.chains.collectUses(b, vec.uses));
    forgetDefs(vec.chains.du, b);
    nameSamePlace(b->dest, a->dest);
    b->dest->swizzle = NUR_Swizzle_GetUsedChannels(moved, places);
    widenOperandType(b->dest, b->dest->swizzle);
    b->typeId = b->dest->typeId;
    TZC_TRY(recordDefs(vec.chains.du, b));
    moveSources(vec, b, moved, places);
    TZC_TRY(redirectReaders(vec, a, b, old, places));
    widenRegister(vec, a->dest->symbol, regOf(a->dest), writers.anybody | b->dest->swizzle);
    return TZC_OK;
}

TZC_ERR foldAlignedChannels(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, const Alignment& alignment) {
    const uint32_t old = b->dest->swizzle;
    const uint32_t rest = old & ~alignment.channels;
    if (NUR_Symbol_SpansMultipleRegs(b->dest->symbol) ||
        !isOnlyWriterOfAligned(writersOf(vec, a), alignment) || !canReadersFollow(vec, b)) {
        return TZC_OK;
    }
    // A reader names one register, so it cannot get some channels from A's and the rest from B's.
    TZC_TRY(vec.chains.collectUses(b, vec.uses));
    const auto readsRest = [rest](Use use) { return channelsRead(use.inst, use.operand) & rest; };
    if (regOf(a->dest) != regOf(b->dest) && std::ranges::any_of(vec.uses, readsRest)) return TZC_OK;

    tzcDU_DeleteDef(vec.chains.du, b, regOf(b->dest), 1, alignment.channels, kBothHalves, nullptr);
    b->dest->swizzle = rest;
    // In one register a reader may read some of the rest too, which toA leads to itself.
    TZC_TRY(redirectReaders(vec, a, b, regOf(a->dest) == regOf(b->dest) ? old : alignment.channels,
                            alignment.toA));
    if (!rest) return TZC_OK;  // B goes, with all that it reads
    for (NUR_Operand* source : sourcesOf(b)) vec.chains.dropUnreadChannels(b, source);
    return TZC_OK;
}

}  // namespace tzc
