// Moves results into free channels of another register, or has their readers take them from there.
// One rule makes that safe: whoever reads a moved channel must get it from the movers alone, and
// nothing else may ever write its new place. Then it does not matter where in the shader the
// readers stand, and an instruction that could move in its block still can.
//
// There are three ways, which are tried in this order:
//
// foldAlignedChannels(): what both compute alike is *aligned*. Who reads nothing else reads A's:
//
//     A:  MUL t.x,  a.x,  b.x          MUL t.x,  a.x,  b.x
//     B:  MUL u.xy, a.xy, b.xy         MUL u.y,  a.y,  b.y
//         ADD v.x,  u.x,  c.x          ADD v.x,  t.x,  c.x
//         ADD w.x,  u.y,  c.x          ADD w.x,  u.y,  c.x
//
// TZC_VEC_RelocateDest(): B's result goes beside A's, but for what is aligned, which is there:
//
//     A:  MUL t.x,  a.x,  b.x          MUL t.x,  a.x,  b.x
//     B:  MUL u.xy, a.xy, b.xy         MUL t.y,  a.y,  b.y
//         ADD v.xy, u.xy, c.xy         ADD v.xy, t.xy, c.xy
//
// joinRegisters(): where readers get a vector from several writers, all of its register goes:
//
//     A:  MUL t.x,  a.x,  b.x          MUL t.x,  a.x,  b.x
//     B:  MUL u.x,  a.y,  b.y          MUL t.y,  a.y,  b.y
//         MOV u.y,  c.x                MOV t.z,  c.x
//         ADD v.xy, u.xy, d.xy         ADD v.xy, t.yz, d.xy
//
// Sets of channels are masks here: `old` those that B had, `moved` those of them that move. A
// ChannelMap, `places`, says where each goes.
#include "opt/vectorize/vectorize.h"

#include "config/chip.h"
#include "tzc/nur/symbol.h"

namespace tzc {
namespace {

// ---- what can move

// A register that many instructions write seldom has free channels, and takes long to examine.
constexpr uint32_t kMostDefs = 64;

bool canReadElsewhere(Use use) {
    return !use.isOutput() && use.operand->kind == NUR_OPND_SYMBOL && hasPlainType(use.operand) &&
           !isVision(use.inst) && !use.inst->isPacked && use.inst->opcode != NUR_OP_SWIZZLE;
}

bool canReadersFollow(const TZC_VEC& vec, NUR_Inst* inst) {
    return vec.chains.allUses(inst, [&](Use use) {
        return canReadElsewhere(use) && vec.chains.onlyDefOf(use.inst, use.operand) == inst;
    });
}

bool isSourceByChannel(const NUR_Inst* inst, uint32_t index) {
    return worksByChannel(inst) || nurOpcodeSourceFollowsDest(&opcodeInfo(inst->opcode), index) ||
           (inst->opcode == NUR_OP_LDARR && index == 0);
}

// Whether the instruction can compute its channels `moved` in their places.
bool canWriteElsewhere(const NUR_Inst* inst, uint32_t moved, const ChannelMap& places) {
    const uint32_t opcode = inst->opcode;
    if (!hasPlainType(inst->dest) || inst->isPacked || inst->isKept ||
        NUR_Inst_IsPartialDestWrite(inst))
        return false;
    if (!isPlainLoad(opcode)) {
        return isDotProduct(opcode) ||
               (isSourceByChannel(inst, 0) && !readsMemory(opcode) && !writesMemory(opcode));
    }
    // A load fills its channels from the first one on, gaps included.
    const uint32_t target = places.placesOf(moved);
    return moved >> firstChannel(moved) == target >> firstChannel(target);
}

// The channels of a register that are free for others, when those in `written` are not.
uint32_t freeChannels(const TZC_VEC& vec, uint32_t reg, uint32_t written) {
    const uint32_t readByIndex = reg < vec.readByIndex.size() ? vec.readByIndex[reg] : 0;
    return NUR_ENABLE_XYZW & ~written & ~readByIndex;
}

// Leads the channels `moved` to the first of the free ones, of which there are enough.
void leadToFree(ChannelMap& places, uint32_t moved, uint32_t free) {
    for (const uint32_t channel : Channels(moved)) {
        places.lead(channel, firstChannel(free));
        free &= free - 1;
    }
}

// ---- what a move changes

// The sources follow the result, whose lanes `moved` go to their places.
void moveSources(const TZC_VEC& vec, NUR_Inst* inst, uint32_t moved, const ChannelMap& places) {
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        NUR_Operand* source = inst->src[i];
        if (source->kind == NUR_OPND_IMMEDIATE || source->kind == NUR_OPND_UNDEF ||
            !isSourceByChannel(inst, i))
            continue;
        places.moveLanes(source, moved);
        vec.chains.dropUnreadChannels(inst, source);
    }
}

// The instruction writes to the places of its channels `moved`, in the register that `place` names.
// It has no definitions at the time.
TZC_ERR moveResult(TZC_VEC& vec, NUR_Inst* inst, const NUR_Operand* place, uint32_t moved,
                   const ChannelMap& places) {
    nameSamePlace(inst->dest, place);
    inst->dest->swizzle = places.placesOf(moved);
    widenOperandType(inst->dest, inst->dest->swizzle);
    inst->typeId = inst->dest->typeId;
    moveSources(vec, inst, moved, places);
    return recordDefs(vec.chains.du, inst);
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

// ---- one result

// The channels of a register that somebody writes, seen from one of its writers.
struct Written {
    uint32_t byAnybody = 0;
    uint32_t byOthers = 0;
};

Written writtenBeside(const TZC_VEC& vec, const NUR_Inst* inst) {
    Written written;
    uint32_t count = 0;
    for (const TZC_DU_DEF* def : defsOfReg(vec.chains.du, regOf(inst->dest))) {
        if (++count > kMostDefs) return {NUR_ENABLE_XYZW, NUR_ENABLE_XYZW};
        written.byAnybody |= 1u << def->channel;
        if (def->inst != inst) written.byOthers |= 1u << def->channel;
    }
    return written;
}

// Whether A alone writes the channels of its register that B's readers would read. Then these find
// A's result there, wherever in the shader they stand.
bool isOnlyWriterOfAligned(const Written& written, const Alignment& alignment) {
    return !(alignment.toA.placesOf(alignment.channels) & written.byOthers);
}

// The readers in vec.uses, which read some of the channels `old`, find these in their places in A's
// register. B writes those that its destination enables by now, A the others.
TZC_ERR redirectReaders(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, uint32_t old,
                        const ChannelMap& places) {
    TZC_DU_INFO* du = vec.chains.du;
    const uint32_t ofB = regOf(b->dest) == regOf(a->dest) ? b->dest->swizzle : 0;
    for (const auto [inst, source] : vec.uses) {
        forgetUsage(du, inst, source);
        nameSamePlace(source, a->dest);
        source->swizzle = places.follow(source->swizzle, old);
        for (const uint32_t channel : Channels(channelsRead(inst, source))) {
            TZC_TRY(tzcDU_AddNewUsage(du, nurEnableHas(ofB, channel) ? b : a, inst, source, 0,
                                      regOf(source), 1, 1u << channel, kBothHalves, nullptr));
        }
    }
    vec.noteChange();
    return TZC_OK;
}

}  // namespace

TZC_ERR foldAlignedChannels(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, Alignment& alignment) {
    const uint32_t old = b->dest->swizzle;
    const uint32_t rest = old & ~alignment.channels;
    if (NUR_Symbol_SpansMultipleRegs(b->dest->symbol) ||
        !isOnlyWriterOfAligned(writtenBeside(vec, a), alignment) || !canReadersFollow(vec, b)) {
        return TZC_OK;
    }
    // A reader names one register, so it cannot get some channels from A's and the rest from B's.
    const bool isOneRegister = regOf(a->dest) == regOf(b->dest);
    TZC_TRY(vec.chains.collectUses(b, vec.uses));
    const auto readsRest = [rest](Use use) { return channelsRead(use.inst, use.operand) & rest; };
    if (!isOneRegister && std::ranges::any_of(vec.uses, readsRest)) return TZC_OK;

    tzcDU_DeleteDef(vec.chains.du, b, regOf(b->dest), 1, alignment.channels, kBothHalves, nullptr);
    b->dest->swizzle = rest;
    // In one register a reader may read some of the rest too, which toA leads to itself.
    const uint32_t read = isOneRegister ? old : alignment.channels;
    TZC_TRY(redirectReaders(vec, a, b, read, alignment.toA));
    alignment = {};
    if (!rest) return TZC_OK;  // B goes, with all that it reads
    for (NUR_Operand* source : sourcesOf(b)) vec.chains.dropUnreadChannels(b, source);
    return TZC_OK;
}

TZC_ERR TZC_VEC_RelocateDest(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, const Alignment& alignment) {
    const uint32_t old = b->dest->swizzle;
    const uint32_t moved = old & ~alignment.channels;
    if (!moved || channelCount(moved) + channelCount(a->dest->swizzle) > NUR_CHANNEL_COUNT ||
        !hasPlainType(a->dest))
        return TZC_OK;
    const Written written = writtenBeside(vec, a);
    const uint32_t free = freeChannels(vec, regOf(a->dest), written.byAnybody);
    if (channelCount(free) < channelCount(moved) || !isOnlyWriterOfAligned(written, alignment))
        return TZC_OK;
    ChannelMap places = alignment.toA;
    leadToFree(places, moved, free);
    if (!canWriteElsewhere(b, moved, places) || !canReadersFollow(vec, b)) return TZC_OK;

    TZC_TRY(vec.chains.collectUses(b, vec.uses));
    forgetDefs(vec.chains.du, b);
    TZC_TRY(moveResult(vec, b, a->dest, moved, places));
    TZC_TRY(redirectReaders(vec, a, b, old, places));
    widenRegister(vec, a->dest->symbol, regOf(a->dest), written.byAnybody | b->dest->swizzle);
    return TZC_OK;
}

// ---- a whole register

namespace {

// Whether the instruction changes a value in place, such as the counter of a loop. That value lives
// as long as the loop runs, and a register that others share with it is taken for so long.
bool isUpdate(NUR_Inst* inst) {
    return std::ranges::any_of(sourcesOf(inst), [&](NUR_Operand* source) {
        return regsRead(inst, source).overlaps(regsWritten(inst));
    });
}

// Lists the register's readers, when these and its writers can all do with another register.
TZC_ERR collectLinks(TZC_VEC& vec, uint32_t reg, const ChannelMap& places, bool* outCanAllMove) {
    *outCanAllMove = false;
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
    *outCanAllMove = true;
    return TZC_OK;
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
    const uint32_t free = freeChannels(vec, reg, channelsOf(vec, reg));
    if (!written || channelCount(free) < channelCount(written)) return TZC_OK;
    ChannelMap places;
    leadToFree(places, written, free);
    bool canAllMove;
    TZC_TRY(collectLinks(vec, old, places, &canAllMove));
    if (!canAllMove) return TZC_OK;

    TZC_DU_INFO* du = vec.chains.du;
    const NUR_Operand place = *a;  // may be one of those that change
    for (const auto& [use, def, channel] : vec.links) {
        forgetUsage(du, use.inst, use.operand);
        if (regOf(use.operand) != old) continue;  // moved by the link of another of its channels
        nameSamePlace(use.operand, &place);
        use.operand->swizzle = places.follow(use.operand->swizzle, written);
    }
    for (uint32_t def; (def = tzcDU_GetRegFirstDefIdx(du, old)) != NUR_NONE;) {
        NUR_Inst* inst = defAt(du, def)->inst;
        const uint32_t moved = inst->dest->swizzle;
        forgetDefs(du, inst);
        TZC_TRY(moveResult(vec, inst, &place, moved, places));
    }
    for (const auto& [use, def, channel] : vec.links) {
        TZC_TRY(tzcDU_AddNewUsage(du, def, use.inst, use.operand, 0, reg, 1,
                                  1u << places.placeOf(channel), kBothHalves, nullptr));
    }
    widenRegister(vec, place.symbol, reg, channelsOf(vec, reg));
    vec.noteChange();
    return TZC_OK;
}

}  // namespace tzc
