// Finds the definitions that reach each read without a set for each block, so that the cost grows
// with the answers and not with the square of the shader.
//
// It goes by the rule for static single assignment form. The value of a register channel changes
// where it is written, and in the iterated dominance frontier of the writes, where a phi function
// would stand. Everywhere else it is that of the nearest such place up the dominator tree:
//
//     A:  MOV  r, 1               the value of r changes here,
//         JMPC C, p
//     B:  MOV  r, 2               here,
//     C:  ADD  x, r, 1            and here, where two values meet: C is in the frontier of B
//         JMPC E, q
//     D:  ADD  y, r, 2            not here
//     E:  MUL  z, r, r            nor here
//
// So the read in E looks up the tree to C, and from there to the ends of A and B: 1 and 2 reach it.
// C keeps this answer, for the reads in C and D are answered by it too.
//
// The parts stand in reach/: the writes, the dominator tree, the places where a value changes, and
// the search that goes back from them.
#pragma once

#include "analysis/def_use/reach/search.h"

namespace tzc {

class ReachFinder {
  public:
    ReachFinder(const TZC_DU_INFO* du, const FoundCode& code, const ShaderFlow& flow, TZC_MM* mm);
    TZC_ERR build();

    // The finder moves through all stretches of straight code in the order of their numbers, and
    // there past each instruction.
    void enter(uint32_t stretch) { stretch_ = stretch; }
    void pass(const NUR_Inst* inst) { writes_.pass(inst); }
    // Appends the definitions that reach this place, channel by channel, of each the highest index
    // first.
    TZC_ERR find(uint32_t reg, uint32_t channels, Vector<uint32_t>& defs) {
        return findEach(reg, channels, defs, [&](uint32_t regChannel) {
            return findOne(regChannel, writes_.lastPassedOf(regChannel), stretch_, defs);
        });
    }
    // The same for the end of a stretch, once all are passed.
    TZC_ERR findBehind(uint32_t stretch, uint32_t reg, uint32_t channels, Vector<uint32_t>& defs) {
        return findEach(reg, channels, defs, [&](uint32_t regChannel) {
            return findOne(regChannel, writes_.lastUpTo(regChannel, stretch), stretch, defs);
        });
    }

  private:
    // find(regChannel) appends the definitions of one channel.
    template <class Find>
    TZC_ERR findEach(uint32_t reg, uint32_t channels, Vector<uint32_t>& defs, Find find);
    TZC_ERR findOne(uint32_t regChannel, uint32_t write, uint32_t stretch, Vector<uint32_t>& defs);

    const TZC_DU_INFO* du_;
    const FoundCode& code_;
    const ShaderFlow& flow_;
    Writes writes_;
    DominatorTree tree_;
    ReachSearch search_;
    DefSet found_;  // for the read at hand
    uint32_t stretch_ = 0;
};

// Where channels are alike (FoundCode::alikeIn), the same instructions write them all. So only one
// is searched. When its definitions have the indexes 10 to 12, and those of the next channel 20 to
// 22, then where 11 is found, 21 reaches the place as well.
template <class Find>
TZC_ERR ReachFinder::findEach(uint32_t reg, uint32_t channels, Vector<uint32_t>& defs, Find find) {
    const uint32_t alike = code_.alikeIn(reg);
    if (!alike) {
        for (const uint32_t channel : Channels(channels)) TZC_TRY(find(regChannelAt(reg, channel)));
        return TZC_OK;
    }
    channels &= alike;
    if (!channels) return TZC_OK;
    const uint32_t searched = *Channels(code_.searchedIn(reg));
    const uint32_t start = defs.size();
    TZC_TRY(find(regChannelAt(reg, searched)));
    const uint32_t end = defs.size();
    if (start == end || channels == 1u << searched) return TZC_OK;

    // What has been found becomes that of the first channel, and then serves for the others.
    const uint32_t* builtDefs = arrayOf<TZC_DU_REG>(du_->regs)[reg].builtDefs;
    const uint32_t first = *Channels(channels);
    for (uint32_t i = start; i < end; ++i) defs[i] += builtDefs[first] - builtDefs[searched];
    TZC_TRY(defs.reserve(start + uint64_t{end - start} * std::popcount(channels)));
    for (const uint32_t channel : Channels(channels ^ 1u << first)) {
        for (uint32_t i = start; i < end; ++i)
            defs.pushReserved(defs[i] + builtDefs[channel] - builtDefs[first]);
    }
    return TZC_OK;
}

}  // namespace tzc
