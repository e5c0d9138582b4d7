#include "analysis/liveness/steps.h"

#include "analysis/liveness/reads.h"

namespace tzc {
namespace {

class StepFinder {
  public:
    StepFinder(LiveSteps& steps, const TZC_DU_INFO* du, TZC_MM* scratch)
        : steps_(steps), du_(du), killedIn_(scratch) {}

    TZC_ERR run(const ShaderFlow& flow) {
        TZC_TRY(killedIn_.resize(uint64_t{regsOf(du_).size()} * NUR_CHANNEL_COUNT));
        TZC_TRY(steps_.starts.reserve(flow.size() + 1));
        // Reserved at once: a vector that grows in a pool leaves its old memory behind.
        TZC_TRY(steps_.reads.reserve(2 * usageCount(du_)));
        TZC_TRY(steps_.kills.reserve(defCount(du_)));
        for (stretch_ = 0; stretch_ < flow.size(); ++stretch_) {
            steps_.starts.pushReserved({steps_.reads.size(), steps_.kills.size()});
            for (NUR_Inst* inst : flow.code(stretch_)) {
                TZC_TRY(listReads(inst));
                TZC_TRY(listKills(inst));
            }
        }
        steps_.starts.pushReserved({steps_.reads.size(), steps_.kills.size()});
        return TZC_OK;
    }

  private:
    uint32_t& killedIn(uint32_t reg, uint32_t channel) {
        return killedIn_[reg * NUR_CHANNEL_COUNT + channel];
    }

    // What the stretch has overwritten before is left out.
    TZC_ERR listReads(NUR_Inst* inst) {
        TZC_ERR err = TZC_OK;
        NumberRange channel = {};  // definitions known to be of the last one's register channel
        bool isKilled = false;
        NumberGroup group = {};
        const auto flush = [&] {
            if (!err && group.mask) err = steps_.reads.push(group);
        };
        forEachDefKeptAlive(du_, inst, [&](uint32_t index) {
            if (index < channel.first || index >= channel.end) {
                const TZC_DU_DEF* def = defAt(du_, index);
                const uint32_t* built = regsOf(du_)[def->reg].builtDefs + def->channel;
                channel =
                    index < du_->builtDefCount ? NumberRange{built[0], built[1]} : NumberRange{};
                isKilled = killedIn(def->reg, def->channel) == stretch_;
            }
            if (isKilled) return;
            if (index - group.first >= 32) {
                flush();
                group = {index / 32 * 32, 0};
            }
            group.mask |= 1u << index % 32;
        });
        flush();
        return err;
    }

    TZC_ERR listKills(NUR_Inst* inst) {
        const DefRange range = defRangeOf(inst);
        if (!range || !overwrites(du_, inst, range)) return TZC_OK;
        TZC_ERR err = TZC_OK;
        forEachRegChannel(range.first, knownRegs(du_, range.first, range.count), range.channelMask,
                          [&](uint32_t reg, uint32_t channel) {
                              const uint32_t last = std::exchange(killedIn(reg, channel), stretch_);
                              if (!err && last != stretch_) err = listDefsOf(reg, channel);
                          });
        return err;
    }

    // Those that the build found lie side by side.
    TZC_ERR listDefsOf(uint32_t reg, uint32_t channel) {
        const TZC_DU_REG& defs = regsOf(du_)[reg];
        for (uint32_t index = defs.newestDef; index != NUR_NONE && index >= du_->builtDefCount;
             index = defAt(du_, index)->nextOfReg) {
            if (defAt(du_, index)->channel == channel)
                TZC_TRY(steps_.kills.push({index, index + 1}));
        }
        return steps_.kills.push({defs.builtDefs[channel], defs.builtDefs[channel + 1]});
    }

    LiveSteps& steps_;
    const TZC_DU_INFO* du_;
    uint32_t stretch_ = 0;  // whose lists are being made
    // By register channel, the last stretch to overwrite it. 0 stands for none: that is the root,
    // which has no code.
    Vector<uint32_t> killedIn_;
};

}  // namespace

TZC_ERR LiveSteps::find(const TZC_DU_INFO* du, const ShaderFlow& flow, TZC_MM* scratch) {
    return StepFinder(*this, du, scratch).run(flow);
}

}  // namespace tzc
