// Texture loads, and the instructions before them that modify them. These name the sampler too:
//
//     TEXLOD  s, 2.0          modifies the next load
//     TEXLD   t1, s, t2.xy
//
// An index into an array of samplers may be chosen before:
//
//     GET_SAMPLER_IDX t3.x, maps, i
//     TEXLD   t1, sampler(t3.x), t2.xy
#pragma once

#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

// The positions of a coordinate's swizzle that the load reads. For a flat texture these are x and
// y, and w if it compares that with its depths.
uint32_t positionsTaken(const ztSHADER* shader, const Inst& load);

// For a load whose sampler a temp names, which has got the number from the maker.
void warnOfSamplerNumber(HandedOver& handed, const Inst& load, const Inst& maker);

// Follows the walk through the code. How much of a coordinate in a temp is written is known only at
// the end, so such loads are kept until then.
class Textures {
  public:
    explicit Textures(HandedOver& handed) : handed_(handed), shader_(handed.shader) {}

    // For an instruction of either kind, with the sampler that it names.
    ztSTATUS check(const Inst& inst, const ztUNIFORM* sampler);
    // For a GET_SAMPLER_IDX: its target is an index for the source of a load.
    void choose(const Inst& inst, const ztUNIFORM* sampler);
    // The sampler, or the array of them, that the last choice leads to; null for any other source.
    const ztUNIFORM* chosenFor(const Source& source) const {
        return source.isIndexed() && source.indexReg == chosenBy_ ? chosen_ : nullptr;
    }
    // For each instruction, behind its checks: it may modify the next one.
    ztSTATUS leave(const Inst& inst) {
        if (unreadChoice_) followChoice(inst);
        givesNumbers_ |= inst.opcode == ztSL_GET_SAMPLER_IDX || inst.opcode == ztSL_SAMPLER_ASSIGN;
        const Inst* before =
            std::exchange(modifier_, sl::hasFlag(inst, sl::kTextureModifier) ? &inst : nullptr);
        if (!modifier_) modifiersSampler_ = nullptr;
        return before && modifier_ ? refuseSecond(*before, inst) : ztSTATUS_OK;
    }
    // At the end, when it is known how much of each temp is written.
    void warnOfShortCoordinate(std::span<const TempNotes> temps) const;
    void warnOfNoNumber(std::span<const TempNotes> temps) const;

  private:
    struct Coordinate {
        const Inst* inst;
        const ztUNIFORM* sampler;
        uint32_t needed;  // components
    };
    ztSTATUS refuseSecond(const Inst& modifier, const Inst& second) const;
    void warnOfCoordinate(const Coordinate& coordinate, uint32_t given) const;
    void warnOfDeclared(const Coordinate& coordinate, uint32_t declared) const;
    ztSTATUS checkKind(const Inst& load, const ztUNIFORM* sampler) const;
    ztSTATUS checkGather(const ztUNIFORM* sampler) const;
    void warnOfOtherElement(const Inst& load, const ztUNIFORM* sampler) const;
    void followChoice(const Inst& inst);
    void warnOfChoiceByJump(const Inst& inst, const ztUNIFORM* sampler) const;
    void warnOfNoShadow(const Inst& load, const ztUNIFORM* sampler) const;

    HandedOver& handed_;
    const ztSHADER* shader_;
    sl::Scratch<Coordinate> inTemps_;
    const Inst* modifier_ = nullptr;  // the last instruction, if it modifies the next one
    const ztUNIFORM* modifiersSampler_ = nullptr;
    const ztUNIFORM* chosen_ = nullptr;
    uint32_t chosenBy_ = 0;               // a temp
    const Inst* unreadChoice_ = nullptr;  // the last one, until something may read it
    bool hasJumped_ = false;              // since then
    bool givesNumbers_ = false;           // some instruction gives that of a sampler
};

}  // namespace tzc::tree
