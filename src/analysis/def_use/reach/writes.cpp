/*
 * Lists the writes in the order of the code and links each to the one before it of its register
 * channel, so that searches can go from the last write backwards. find() enters the values from
 * outside first, all at kStart, then goes through the stretches by rising number. pass() later
 * replays this list with a cursor, so a walk has to pass the instructions in the same order.
 */
#include "analysis/def_use/reach/writes.h"

#include "analysis/def_use/internal.h"

namespace tzc {

TZC_ERR Writes::find(const ShaderFlow& flow) {
    TZC_TRY(ends_.resize(uint64_t{regsOf(du_).size()} * NUR_CHANNEL_COUNT));
    TZC_TRY(writes_.reserve(defCount(du_)));
    stretch_ = ShaderFlow::kStart;
    TZC_TRY(addValuesFromOutside());
    // pass() moves on only when the entry at the cursor belongs to its instruction. The cursor
    // therefore starts behind the values from outside, or it would stay at them.
    nextWrite_ = writes_.size();
    for (; stretch_ < flow.size(); ++stretch_) {
        uint32_t nextDef = code_.starts[stretch_].def;
        for (NUR_Inst* inst : flow.code(stretch_)) TZC_TRY(addThoseOf(inst, nextDef));
    }
    return TZC_OK;
}

TZC_ERR Writes::add(const NUR_Inst* inst, uint32_t regChannel, uint32_t def, bool kills) {
    // The new write's index is the size before the push: with 7 writes listed and 3 the channel's
    // last, `last` becomes 7 and `previous` 3.
    const uint32_t previous = std::exchange(ends_[regChannel].last, writes_.size());
    return writes_.push({inst, def, regChannel, stretch_, kills, previous});
}

TZC_ERR Writes::addValuesFromOutside() {
    for (uint32_t index = 0, count = defCount(du_); index < count; ++index) {
        const TZC_DU_DEF* def = defAt(du_, index);
        if (isPseudoInst(def->inst) && nurEnableHas(code_.searchedIn(def->reg), def->channel))
            TZC_TRY(add(def->inst, regChannelAt(def->reg, def->channel), index, /*kills=*/false));
    }
    return TZC_OK;
}

TZC_ERR Writes::addThoseOf(NUR_Inst* inst, uint32_t& nextDef) {
    // An EMIT takes the outputs with it: what they held before it goes nowhere else.
    if (code_.hasEmit && isEmit(inst)) {
        // These come before the instruction's own definitions, so a search going backwards meets
        // those first.
        for (const uint32_t output : arrayOf<uint32_t>(du_->outputRegs)) {
            for (const uint32_t channel : Channels(code_.searchedIn(output)))
                TZC_TRY(add(inst, regChannelAt(output, channel), kNone, /*kills=*/true));
        }
    }
    for (; nextDef < code_.defs.size(); ++nextDef) {
        const FoundDef& def = code_.defs[nextDef];
        if (isPseudoInst(def.inst)) continue;  // addValuesFromOutside() has listed it
        if (def.inst != inst) break;
        const DefRange range = {.first = def.first,
                                .count = def.count,
                                .channelMask = def.channelMask,
                                .halfMask = kBothHalves,
                                .isRange = def.isRange != 0};
        const bool kills = overwrites(du_, inst, range);
        // Holds one entry per register and channel of the mask, register by register: with three
        // channels, the second register starts at entry 3. So the pointer advances even for
        // entries that are skipped.
        const uint32_t* index = &code_.defIndexes[def.firstIndex];
        for (uint32_t reg = def.first; reg != def.first + def.count; ++reg) {
            const uint32_t searched = code_.searchedIn(reg);
            for (const uint32_t channel : Channels(def.channelMask)) {
                const uint32_t written = *index++;
                // Chains that are built alone follow the definitions as they stand, and so pass
                // over a write that is in the code and not among these.
                if (written == NUR_NONE || !nurEnableHas(searched, channel)) continue;
                TZC_TRY(add(inst, regChannelAt(reg, channel), written, kills));
            }
        }
    }
    return TZC_OK;
}

void Writes::pass(const NUR_Inst* inst) {
    for (; nextWrite_ < writes_.size() && writes_[nextWrite_].inst == inst; ++nextWrite_)
        ends_[writes_[nextWrite_].regChannel].lastPassed = nextWrite_;
}

}  // namespace tzc
