// The writes of all registers, in the order of the code. Each knows the one before it of the same
// register channel, so that one follows these from the last one back. An EMIT counts as a write of
// all outputs, since it takes their values with it. A stretch is a block, or the part of one up to
// a CALL or behind it.
//
// A register channel has the number 4 * register + channel. Of channels that are alike only one has
// its writes here: see FoundCode::searchedIn().
#pragma once

#include "analysis/def_use/def_set.h"
#include "analysis/def_use/found_code.h"

namespace tzc {

inline uint32_t regChannelAt(uint32_t reg, uint32_t channel) {
    return reg * NUR_CHANNEL_COUNT + channel;
}

class Writes {
  public:
    static constexpr uint32_t kNone = NUR_NONE;

    struct Write {
        const NUR_Inst* inst;
        uint32_t def;  // kNone: an EMIT has taken the value
        uint32_t regChannel;
        uint32_t stretch : 31;
        uint32_t kills : 1;  // nothing is left of the earlier value
        uint32_t previous;   // of the register channel
    };

    Writes(const TZC_DU_INFO* du, const FoundCode& code, TZC_MM* mm)
        : du_(du), code_(code), writes_(mm), ends_(mm) {}
    TZC_ERR find(const ShaderFlow& flow);

    const Write& operator[](uint32_t write) const { return writes_[write]; }
    uint32_t lastOf(uint32_t regChannel) const { return ends_[regChannel].last; }
    uint32_t lastUpTo(uint32_t regChannel, uint32_t stretch) const {
        uint32_t write = lastOf(regChannel);
        while (write != kNone && writes_[write].stretch > stretch) write = writes_[write].previous;
        return write;
    }

    // For a walk through the code, past one instruction after the other: the last write that it has
    // passed.
    void pass(const NUR_Inst* inst);
    uint32_t lastPassedOf(uint32_t regChannel) const { return ends_[regChannel].lastPassed; }

    // Adds the definitions by this write and by those before it in the stretch, back to one that
    // kills the earlier value. False when there is none, so that a value from before is left.
    bool collect(uint32_t write, uint32_t stretch, DefSet& defs) const {
        for (; write != kNone && writes_[write].stretch == stretch;
             write = writes_[write].previous) {
            if (writes_[write].def != kNone) defs.add(writes_[write].def);
            if (writes_[write].kills) return true;
        }
        return false;
    }

  private:
    struct Ends {
        uint32_t last = kNone;
        uint32_t lastPassed = kNone;
    };

    TZC_ERR add(const NUR_Inst* inst, uint32_t regChannel, uint32_t def, bool kills);
    TZC_ERR addValuesFromOutside();
    TZC_ERR addThoseOf(NUR_Inst* inst, uint32_t& nextDef);

    const TZC_DU_INFO* du_;
    const FoundCode& code_;
    Vector<Write> writes_;
    Vector<Ends> ends_;       // by register channel
    uint32_t stretch_ = 0;    // whose writes are being listed
    uint32_t nextWrite_ = 0;  // that the walk has not passed yet
};

}  // namespace tzc
