// The instructions that only move or test bits: bit operations, selections, and reads of textures
// and images, which hand on what lies there.
#pragma once

#include "hwpass/walks.h"
#include "pass/pass.h"

namespace tzc {

inline bool isBitwise(const NUR_Inst* inst) {
    return inst->opcode >= NUR_OP_AND_BITWISE && inst->opcode <= NUR_OP_NOT_BITWISE;
}
inline bool testsTopBit(const NUR_Inst* inst) {
    return inst->condition >= NUR_COND_ANYMSB && inst->condition <= NUR_COND_SELMSB;
}
inline bool isGather(uint32_t opcode) {
    return opcode == NUR_OP_TEXLD_GATHER || opcode == NUR_OP_TEXLD_GATHER_PCF;
}

// Builds the chains when they are first needed: most shaders need none. Raising a precision changes
// no instruction, so they stay good.
inline TZC_ERR needDefUse(TZC_PASS_WORKER* worker) {
    return worker->duInfo ? TZC_OK : require(worker, TZC_PASS_NEEDS_DU_CHAINS);
}

// Such instructions must work with as many bits as whatever gave them the value. Nobody follows the
// values for that: the first one in a function that needs 32 bits makes all others need them from
// there on. These do:
//
//     a bit operation on a value of 32 bits; also on any number that has not been given fewer
//     a read of a texture or image of high precision; on older chips of any that gives integers
//     a gather, and a texture read through a sampler out of an array
//     a selection, as noteSelection() tells
class BitMovers {
  public:
    explicit BitMovers(TZC_PASS_WORKER* worker) : worker_(worker) {}

    // Looks at one more instruction of the function.
    TZC_ERR note(NUR_Inst* inst);
    bool need32() const { return need32_; }
    // Whether the sampler of a texture read, which was noted last, comes out of an array.
    bool isSamplerChosen() const { return isSamplerChosen_; }
    // Older chips give integers of a texture with 32 bits, whatever its precision.
    bool givesWideIntegers(const NUR_Inst* inst) const;

  private:
    TZC_ERR noteSelection(NUR_Inst* inst);
    TZC_ERR noteSampler(const NUR_Inst* inst);

    TZC_PASS_WORKER* worker_;
    bool need32_ = false;
    bool isSamplerChosen_ = false;
};

}  // namespace tzc
