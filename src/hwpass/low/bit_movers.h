// For the pass in precision.cpp: the instructions that only move or test bits. These are bit
// operations, selections, and reads of textures and images, which hand on what lies there.
//
// A bit mover must work with 32 bits if its value has so many. The pass does not follow the values
// to find that out: the first bit mover in a function that needs 32 bits makes all the others need
// them from there on. These begin it:
//
//     a bit operation    on a value of 32 bits, or on a number in the code that 16 do not hold
//     a texture or       read with high precision; on older chips also any texture of integers
//         image
//     a texture          read by a gather, or through a sampler out of an array
//     a selection        that would cut or widen a value wrongly: see noteSelection()
#pragma once

#include "hwpass/walks.h"
#include "pass/pass.h"

namespace tzc {

// A gather works with 32 bits throughout, whatever its sampler.
inline bool isGather(uint32_t opcode) {
    return opcode == NUR_OP_TEXLD_GATHER || opcode == NUR_OP_TEXLD_GATHER_PCF;
}

class BitMovers {
  public:
    explicit BitMovers(TZC_PASS_WORKER* worker) : worker_(worker) {}

    // Goes on to the next instruction of the function, which the questions below are about.
    TZC_ERR note(NUR_Inst* inst);
    // Whether it is a bit mover that needs 32 bits in this source, or in its result.
    bool sourceNeeds32(const NUR_Inst* inst, uint32_t index) const;
    bool resultNeeds32(const NUR_Inst* inst) const;
    // Older chips give the integers of a texture with 32 bits, whatever its precision.
    bool givesWideIntegers(const NUR_Inst* inst) const;

  private:
    TZC_ERR noteSelection(NUR_Inst* inst);
    TZC_ERR noteSampler(const NUR_Inst* inst);

    TZC_PASS_WORKER* worker_;
    bool need32_ = false;           // from here to the end of the function
    bool isSamplerChosen_ = false;  // out of an array, by the texture read that was noted last
};

// The pass builds the def-use chains when it first needs them: most shaders need none. Raising a
// precision changes no instruction, so they stay good.
inline TZC_ERR needDefUse(TZC_PASS_WORKER* worker) {
    return worker->duInfo ? TZC_OK : require(worker, TZC_PASS_NEEDS_DU_CHAINS);
}

}  // namespace tzc
