// Lists all writes of each register channel, in the order of the code.
#include "analysis/def_use/reach/writes.h"

#include "analysis/def_use/internal.h"

namespace tzc {

TZC_ERR Writes::find(const ShaderFlow& flow) {
    TZC_TRY(channels_.resize(uint64_t{regsOf(du_).size()} * NUR_CHANNEL_COUNT));
    TZC_TRY(writes_.reserve(defCount(du_)));
    stretch_ = ShaderFlow::kStart;
    TZC_TRY(addValuesFromOutside());
    nextWrite_ = writes_.size();
    for (; stretch_ < flow.size(); ++stretch_) {
        uint32_t nextDef = code_.starts[stretch_].def;
        for (NUR_Inst* inst : flow.code(stretch_)) TZC_TRY(addThoseOf(inst, nextDef));
    }
    return TZC_OK;
}

TZC_ERR Writes::add(const NUR_Inst* inst, uint32_t reg, uint32_t channel, uint32_t def,
                    bool kills) {
    const uint32_t key = reg * NUR_CHANNEL_COUNT + channel;
    const uint32_t previous = std::exchange(channels_[key].last, writes_.size());
    return writes_.push({inst, def, key, stretch_, kills, previous});
}

TZC_ERR Writes::addValuesFromOutside() {
    for (uint32_t index = 0, count = defCount(du_); index < count; ++index) {
        const TZC_DU_DEF* def = defAt(du_, index);
        const uint32_t alike = code_.alikeIn(def->reg);
        const bool isListed = !alike || FoundCode::firstOf(alike) == def->channel;
        if (isPseudoInst(def->inst) && isListed)
            TZC_TRY(add(def->inst, def->reg, def->channel, index, false));
    }
    return TZC_OK;
}

TZC_ERR Writes::addThoseOf(NUR_Inst* inst, uint32_t& nextDef) {
    // An EMIT takes the outputs with it: what they held before it goes nowhere else.
    if (code_.hasEmit && isEmit(inst)) {
        for (const uint32_t output : arrayOf<uint32_t>(du_->outputRegs)) {
            const uint32_t alike = code_.alikeIn(output);
            uint32_t channels = NUR_ENABLE_XYZW;
            if (alike) channels = 1u << FoundCode::firstOf(alike);
            for (const uint32_t channel : Channels(channels))
                TZC_TRY(add(inst, output, channel, kNone, true));
        }
    }
    for (; nextDef < code_.defs.size(); ++nextDef) {
        const FoundDef& def = code_.defs[nextDef];
        if (isPseudoInst(def.inst)) continue;  // addValuesFromOutside() has listed it
        if (def.inst != inst) break;
        const DefRange range = {.first = def.first,
                                .count = def.count,
                                .channelMask = def.channelMask,
                                .halfMask = def.halfMask,
                                .isRange = def.isRange != 0};
        const bool kills = overwrites(du_, inst, range);
        // code_.indexes has the numbers of its definitions, by register and then by channel.
        uint32_t index = def.firstIndex;
        for (uint32_t reg = def.first; reg != def.first + def.count; ++reg) {
            // The first of the channels that are alike stands for all. They are known only when all
            // definitions have just been numbered, so each has a number.
            if (const uint32_t alike = code_.alikeIn(reg)) {
                TZC_TRY(add(inst, reg, FoundCode::firstOf(alike), code_.indexes[index], kills));
                index += std::popcount(def.channelMask);
                continue;
            }
            for (const uint32_t channel : Channels(def.channelMask)) {
                // Chains that are built alone follow the definitions as they stand, and so pass
                // over a write that is in the code and not among these.
                const uint32_t number = code_.indexes[index++];
                if (number != NUR_NONE) TZC_TRY(add(inst, reg, channel, number, kills));
            }
        }
    }
    return TZC_OK;
}

void Writes::pass(const NUR_Inst* inst) {
    for (; nextWrite_ < writes_.size() && writes_[nextWrite_].inst == inst; ++nextWrite_)
        channels_[writes_[nextWrite_].channel].lastPassed = nextWrite_;
}

}  // namespace tzc
