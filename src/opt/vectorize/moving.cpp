#include "opt/vectorize/moving.h"

namespace tzc {
namespace {

bool isSourceByChannel(const NUR_Inst* inst, uint32_t index) {
    return worksByChannel(inst) || nurOpcodeSourceFollowsDest(&opcodeInfo(inst->opcode), index) ||
           (inst->opcode == NUR_OP_LDARR && index == 0);
}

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

}  // namespace

bool canReadElsewhere(Use use) {
    return !use.isOutput() && use.operand->kind == NUR_OPND_SYMBOL && hasPlainType(use.operand) &&
           !isVision(use.inst) && !use.inst->isPacked && use.inst->opcode != NUR_OP_SWIZZLE;
}

bool canWriteElsewhere(const NUR_Inst* inst, uint32_t moved, const ChannelMap& places) {
    const uint32_t opcode = inst->opcode;
    if (!hasPlainType(inst->dest) || inst->isPacked || inst->isKept ||
        NUR_Inst_IsPartialDestWrite(inst))
        return false;
    // A dot product gives the same sum to whatever channels it writes.
    if (isDotProduct(opcode)) return true;
    // All that computes its result channel by channel takes its source 0 so.
    if (!isPlainLoad(opcode))
        return isSourceByChannel(inst, 0) && !readsMemory(opcode) && !writesMemory(opcode);
    // A load puts neighbours in memory into neighbouring channels. So what it loads to xy may go to
    // yz, but not to xz, where z would get the third word in place of the second. The places have
    // the same order as the channels: only the gaps between them can differ.
    const uint32_t target = places.placesOf(moved);
    return moved >> firstChannel(moved) == target >> firstChannel(target);
}

uint32_t freeChannels(const TZC_VEC& vec, uint32_t reg, uint32_t written) {
    const uint32_t readByIndex = reg < vec.readByIndex.size() ? vec.readByIndex[reg] : 0;
    return NUR_ENABLE_XYZW & ~written & ~readByIndex;
}

TZC_ERR moveResult(TZC_VEC& vec, NUR_Inst* inst, const NUR_Operand* place, uint32_t moved,
                   const ChannelMap& places) {
    nameSamePlace(inst->dest, place);
    inst->dest->swizzle = places.placesOf(moved);
    widenOperandType(inst->dest, inst->dest->swizzle);
    inst->typeId = inst->dest->typeId;
    moveSources(vec, inst, moved, places);
    return recordDefs(vec.chains.du, inst);
}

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

}  // namespace tzc
