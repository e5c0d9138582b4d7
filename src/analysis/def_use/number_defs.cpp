// Makes the definitions that the code has.
//
// They are numbered by register, then by channel, then in the order of the code, so that a set
// operation on a channel's definitions touches a few words however many there are. The register's
// builtDefs says where those of each channel begin, and behind the last where they end. With two
// writes of r0.x and one of r0.y it is {0, 2, 3, 3, 3}, and definition 2 is that of r0.y.
#include "analysis/def_use/found_code.h"

namespace tzc {
namespace {

class DefNumberer {
  public:
    DefNumberer(TZC_DU_INFO* du, FoundCode& code, TZC_MM* mm)
        : du_(du), code_(code), fromOutside_(mm), left_(mm) {}

    TZC_ERR run() {
        TZC_TRY(makeRegs(du_, code_.regCount));
        TZC_TRY(fromOutside_.resize(code_.regCount));
        TZC_TRY(countDefs());
        divideNumbers();
        TZC_TRY(makeDefs());
        return finishRegs();
    }

  private:
    // visit(reg, channel) for each definition by the instruction. A value from outside has one,
    // however often it is read.
    template <class Visit>
    void forEachDef(const FoundDef& found, Visit visit) {
        for (uint32_t reg = found.first; reg != found.first + found.count; ++reg) {
            uint32_t channels = found.channelMask;
            if (isPseudoInst(found.inst)) {
                channels &= ~uint32_t{fromOutside_[reg]};
                fromOutside_[reg] |= channels;
            }
            for (const uint32_t channel : Channels(channels)) visit(reg, channel);
        }
    }

    TZC_ERR countDefs() {
        TZC_TRY(left_.resize(uint64_t{code_.regCount} * NUR_CHANNEL_COUNT));
        uint64_t count = 0;
        for (const FoundDef& found : code_.defs) {
            forEachDef(found, [&](uint32_t reg, uint32_t channel) {
                ++leftOf(reg, channel);
                ++count;
            });
        }
        if (count >= kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
        du_->builtDefCount = static_cast<uint32_t>(count);
        return TZC_OK;
    }

    // Gives each register channel as many numbers in a row as it has definitions.
    void divideNumbers() {
        uint32_t next = 0;
        for (uint32_t reg = code_.firstReg; reg < code_.regCount; ++reg) {
            uint32_t* starts = regsOf(du_)[reg].builtDefs;
            for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
                const uint32_t count = leftOf(reg, channel);
                starts[channel] = next;
                next += count;
                if (count > 1) indexedCount_ += count;
            }
            starts[NUR_CHANNEL_COUNT] = next;
        }
    }

    TZC_ERR makeDefs() {
        TZC_TRY(initDuTable(&du_->defTable, &du_->pool.mm, sizeof(TZC_DU_DEF)));
        TZC_TRY(makeRoomForDefs(du_->builtDefCount));
        TZC_TRY(code_.defIndexes.reserve(du_->builtDefCount));
        std::ranges::fill(fromOutside_, 0);
        for (FoundDef& found : code_.defs) {
            found.firstIndex = code_.defIndexes.size();
            forEachDef(found, [&](uint32_t reg, uint32_t channel) {
                const uint32_t end = regsOf(du_)[reg].builtDefs[channel + 1];
                const uint32_t index = end - leftOf(reg, channel)--;
                code_.defIndexes.pushReserved(index);
                TZC_DU_DEF* def = defAt(du_, index);
                *def = {.inst = found.inst,
                        .reg = reg,
                        .channel = channel,
                        .flags = found.defFlags,
                        .useProperties = TZC_DEF_USED_IN_FUNCTION,
                        .channelMask = found.channelMask,
                        .halfMask = kBothHalves,
                        .web = NUR_NONE,
                        .nextInWeb = NUR_NONE};
                if (found.isRange) def->useProperties |= TZC_DEF_INDEXED_ARRAY;
                makeNewest(du_, index);
            });
        }
        return TZC_OK;
    }

    // Not cleared, since all of them are filled at once.
    TZC_ERR makeRoomForDefs(uint32_t count) {
        if (!count) return TZC_OK;
        TZC_BLOCK_TABLE& table = du_->defTable;
        const uint32_t lastBlock = (count - 1) / table.entriesPerBlock;
        TZC_TRY(tzcBT_ReserveBlocks(&table, lastBlock + 1, /*allocate=*/true));
        table.currentBlock = lastBlock;
        table.usedBytes = (count - lastBlock * table.entriesPerBlock) * table.entrySize;
        return TZC_OK;
    }

    // Every definition from outside learns which other channels come from outside. Registers with
    // outputs are listed. Definitions that share their register channel with others go into the
    // index.
    TZC_ERR finishRegs() {
        TZC_TRY(initIndex(&du_->defIndex, &du_->pool.mm, indexedCount_));
        for (uint32_t reg = code_.firstReg; reg < code_.regCount; ++reg) {
            bool hasOutput = false;
            const auto defs = defsOfReg(du_, reg);
            for (auto it = defs.begin(); it != defs.end(); ++it) {
                TZC_DU_DEF* def = *it;
                if (isPseudoInst(def->inst)) def->channelMask = fromOutside_[reg];
                hasOutput |= (def->flags & TZC_DEF_OUTPUT) != 0;
                if (onlyBuiltDef(du_, reg, def->channel) == it.index()) continue;
                TZC_TRY(indexDef(du_, it.index()));
            }
            if (hasOutput) TZC_TRY(append(du_->outputRegs, reg));
        }
        return TZC_OK;
    }

    uint32_t& leftOf(uint32_t reg, uint32_t channel) {
        return left_[uint64_t{reg} * NUR_CHANNEL_COUNT + channel];
    }

    TZC_DU_INFO* du_;
    FoundCode& code_;
    Vector<uint8_t> fromOutside_;  // by register: the channels met so far that come from outside
    Vector<uint32_t> left_;        // by register channel: the definitions that are yet to be made
    uint32_t indexedCount_ = 0;    // definitions that share their register channel with others
};

}  // namespace

TZC_ERR numberDefs(TZC_DU_INFO* du, FoundCode& code, TZC_MM* scratch) {
    return DefNumberer(du, code, scratch).run();
}

}  // namespace tzc
