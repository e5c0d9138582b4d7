// Where readers get a vector from several writers, all of its register goes into free channels of
// another one:
//
//     A:  MUL t.x,  a.x,  b.x          MUL t.x,  a.x,  b.x
//     B:  MUL u.x,  a.y,  b.y          MUL t.y,  a.y,  b.y
//         MOV u.y,  c.x                MOV t.z,  c.x
//         ADD v.xy, u.xy, d.xy         ADD v.xy, t.yz, d.xy
#include "config/chip.h"
#include "opt/vectorize/moving.h"

namespace tzc {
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
    places.leadToFirst(written, free);
    bool canAllMove;
    TZC_TRY(collectLinks(vec, old, places, &canAllMove));
    if (!canAllMove) return TZC_OK;

    // First the readers leave the old register, then the writers. Then all are linked again.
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
        TZC_TRY(addRead(du, def, use.inst, use.operand, reg, 1u << places.placeOf(channel)));
    }
    widenRegister(vec, place.symbol, reg, channelsOf(vec, reg));
    vec.noteChange();
    return TZC_OK;
}

}  // namespace tzc
