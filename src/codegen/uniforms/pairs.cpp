// The slots of textures and samplers that are bound apart: one for each pair that the code reads,
// as the chip finds both in one slot. nur/symbol/texture_pairs.h says which pairs can share.
#include "nur/symbol/texture_pairs.h"

#include <algorithm>

#include "codegen/uniforms/allocator.h"
#include "hwpass/walks.h"

using namespace tzc;

namespace {

struct Pair : TexturePair {
    Pair(NUR_Symbol* both, uint32_t position) : TexturePair(both, position), symbol(both) {}
    NUR_Symbol* symbol;
};

// The first slot of the descriptor's that the pair shares, if there is one.
std::optional<int32_t> slotOfDescriptor(const NUR_Shader* shader, const Pair& pair) {
    for (const uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* other = symbolAt(shader, id);
        if (other->kind != NUR_SYM_SAMPLER || isTexturePair(other) || !isPlaced(other->uniform))
            continue;
        if (const auto place = pair.placeIn(other)) return other->uniform->hwReg + *place;
    }
    return std::nullopt;
}

}  // namespace

TZC_ERR tzc::placePairs(UniformAllocation* run, NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                        TZC_MM* mm) {
    Vector<Pair> pairs(mm);
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader, position);
        if (!symbol || !isTexturePair(symbol)) continue;
        symbol->uniform->usedCount = static_cast<int32_t>(outerLengthOf(symbol));
        if (needsRegisters(symbol)) TZC_TRY(pairs.push(Pair(symbol, position)));
    }
    std::sort(pairs.begin(), pairs.end());  // whole arrays first: others find their slots there
    for (Pair& pair : pairs) {
        pair.symbol->flags &= ~NUR_SYMFLAG_INACTIVE;
        // Without a fetch of whole texels, the chip samples a texture that has no sampler. It gets
        // a slot of its own while there are any, since another pair's sampler might filter it.
        if (!pair.hasSampler() && !tzcHW_HasFeature(hw, TZC_HW_TEXLD_U) &&
            _tzcUA_PlaceSampler(run, shader, pair.symbol) == TZC_OK)
            continue;
        // That of a descriptor or an earlier pair with the same texture and sampler.
        std::optional<int32_t> slot = slotOfDescriptor(shader, pair);
        for (const Pair* other = pairs.begin(); !slot && other != &pair; ++other)
            if (const auto place = pair.placeIn(*other))
                slot = other->symbol->uniform->hwReg + *place;
        if (slot) {
            pair.symbol->uniform->hwReg = *slot;
        } else {
            // Where registers choose, the variable's type is an array of all that they can choose.
            TZC_TRY(_tzcUA_PlaceSampler(run, shader, pair.symbol));
        }
    }
    return TZC_OK;
}
