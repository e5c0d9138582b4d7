// Moves a result into other channels, of another register, and lets its readers follow.
//
// That is safe when the result is all that its readers get, and nothing else ever writes the new
// channels: then it does not matter where in the shader the readers stand.
#include "opt/vectorize/vectorize.h"

#include "tzc/nur/symbol.h"

namespace tzc {
namespace {

// Who writes the channels of a register, seen from one of its writers.
struct Writers {
    uint32_t anybody = 0;
    uint32_t others = 0;
};

Writers writersOf(const TZC_VEC& vec, const NUR_Inst* inst) {
    // A register that many instructions write seldom has free channels, and takes long to examine.
    constexpr uint32_t kMostDefs = 64;
    Writers writers;
    uint32_t count = 0;
    for (const TZC_DU_DEF* def : defsOfReg(vec.chains.du, regOf(inst->dest))) {
        if (++count > kMostDefs) return {NUR_ENABLE_XYZW, NUR_ENABLE_XYZW};
        writers.anybody |= 1u << def->channel;
        if (def->inst != inst) writers.others |= 1u << def->channel;
    }
    return writers;
}

bool holdsAlignedForGood(const Writers& writers, const Alignment& alignment) {
    return !(NUR_Swizzle_GetUsedChannels(alignment.channels, alignment.toA) & writers.others);
}

bool canReadersFollow(const TZC_VEC& vec, NUR_Inst* inst) {
    return vec.chains.allUses(inst, [&](Use use) {
        return !use.isOutput() && use.operand->kind == NUR_OPND_SYMBOL &&
               hasPlainType(use.operand) && !isVision(use.inst) && !use.inst->isPacked &&
               use.inst->opcode != NUR_OP_SWIZZLE &&
               vec.chains.onlyDefOf(use.inst, use.operand) == inst;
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

}  // namespace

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
    if (channelCount(free) < channelCount(moved) || !holdsAlignedForGood(writers, alignment))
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
    for (uint32_t i = 0; i < b->srcCount; ++i) {
        NUR_Operand* source = b->src[i];
        if (source->kind == NUR_OPND_IMMEDIATE || source->kind == NUR_OPND_UNDEF ||
            !isSourceByChannel(b, i))
            continue;
        TZC_VEC_RemapSwizzle(source, moved, places);
        vec.chains.dropUnreadChannels(b, source);
    }
    TZC_TRY(redirectReaders(vec, a, b, old, places));
    widenRegister(vec, a->dest->symbol, regOf(a->dest), writers.anybody | b->dest->swizzle);
    return TZC_OK;
}

TZC_ERR foldAlignedChannels(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, const Alignment& alignment) {
    const uint32_t old = b->dest->swizzle;
    const uint32_t rest = old & ~alignment.channels;
    if (NUR_Symbol_SpansMultipleRegs(b->dest->symbol) ||
        !holdsAlignedForGood(writersOf(vec, a), alignment) || !canReadersFollow(vec, b)) {
        return TZC_OK;
    }
    // A reader names one register, so it cannot get some channels from A's and the rest from B's.
    TZC_TRY(vec.chains.collectUses(b, vec.uses));
    const auto readsRest = [rest](Use use) { return channelsRead(use.inst, use.operand) & rest; };
    if (regOf(a->dest) != regOf(b->dest) && std::ranges::any_of(vec.uses, readsRest)) return TZC_OK;

    tzcDU_DeleteDef(vec.chains.du, b, regOf(b->dest), 1, alignment.channels, kBothHalves, nullptr);
    b->dest->swizzle = rest;
    TZC_TRY(redirectReaders(vec, a, b, regOf(a->dest) == regOf(b->dest) ? old : alignment.channels,
                            alignment.toA));
    for (NUR_Operand* source : sourcesOf(b)) {
        if (rest) vec.chains.dropUnreadChannels(b, source);
    }
    return TZC_OK;
}

}  // namespace tzc
