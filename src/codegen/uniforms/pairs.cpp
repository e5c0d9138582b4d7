// The slots of textures and samplers that are bound apart. A slot holds a texture with a sampler,
// so every pair of them that the code reads has its own, however often it names either half.
#include <algorithm>
#include <array>
#include <optional>

#include "codegen/uniforms/allocator.h"
#include "hwpass/walks.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

// One half of a pair: an element of a binding, or any of its elements.
struct Half {
    const NUR_Symbol* symbol;  // null for a texture that needs no sampler
    uint32_t element;

    bool isAny() const { return element == NUR_ELEMENT_BY_REGISTER; }
    uint32_t count() const { return symbol && isAny() ? elementCountOf(symbol) : 1; }
    bool isBoundWith(const Half& other) const {
        return symbol && other.symbol && symbol->descriptorSet == other.symbol->descriptorSet &&
               symbol->binding == other.symbol->binding;
    }
    // The place of `part` among the elements, if it is there.
    std::optional<uint32_t> find(const Half& part) const {
        if (!isBoundWith(part)) return std::nullopt;
        if (!isAny()) return element == part.element ? std::optional(0u) : std::nullopt;
        const uint32_t first = part.isAny() ? 0 : part.element;
        return first + part.count() <= count() ? std::optional(first) : std::nullopt;
    }
};

struct Pair {
    Pair(NUR_Symbol* both, uint32_t position)
        : symbol(both),
          image{NUR_Symbol_GetSeparateImage(shaderOf(both), both), both->imageIndex},
          sampler{NUR_Symbol_GetSeparateSampler(shaderOf(both), both), both->samplerIndex},
          order{!sampler.symbol, !image.isAny(), !sampler.isAny(), position} {}

    // The slot in which `other` has it already. A pair of arrays has a slot for each texture with
    // each sampler: first all textures with the first one, where one that needs none is found too.
    std::optional<int32_t> slotIn(const Pair& other) const {
        const std::optional<uint32_t> column = other.image.find(image);
        const std::optional<uint32_t> row = sampler.symbol ? other.sampler.find(sampler) : 0;
        // Several samplers, each with a part of the textures, would have gaps between their slots.
        const bool isInOnePiece = !sampler.isAny() || image.count() == other.image.count();
        if (!column || !row || !isInOnePiece) return std::nullopt;
        return other.symbol->uniform->hwReg + *row * other.image.count() + *column;
    }

    NUR_Symbol* symbol;
    Half image, sampler;
    std::array<uint32_t, 4> order;  // what may hold others comes before them
};

// The slot of the descriptor that holds both halves. For a texture without a sampler it is that of
// the descriptor that holds the texture.
std::optional<int32_t> slotOfDescriptor(const NUR_Shader* shader, const Pair& pair) {
    const bool isDescriptor = pair.image.isBoundWith(pair.sampler) && !pair.image.isAny() &&
                              pair.image.element == pair.sampler.element;
    if (pair.sampler.symbol && !isDescriptor) return std::nullopt;
    for (const uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* other = symbolAt(shader, id);
        if (other->kind != NUR_SYM_SAMPLER || other->storageClass == NUR_UNIFORM_SAMPLED_IMAGE ||
            !isPlaced(other->uniform))
            continue;
        const Half whole = {other, NUR_ELEMENT_BY_REGISTER};
        if (const auto element = whole.find(pair.image)) return other->uniform->hwReg + *element;
    }
    return std::nullopt;
}

}  // namespace

TZC_ERR tzc::placePairs(UniformAllocation* run, NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                        TZC_MM* mm) {
    Vector<Pair> pairs(mm);
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader, position);
        if (!symbol || symbol->storageClass != NUR_UNIFORM_SAMPLED_IMAGE) continue;
        symbol->uniform->usedCount = static_cast<int32_t>(outerLengthOf(symbol));
        if (needsRegisters(symbol)) TZC_TRY(pairs.push(Pair(symbol, position)));
    }
    std::ranges::sort(pairs, {}, &Pair::order);
    for (Pair& pair : pairs) {
        pair.symbol->flags &= ~NUR_SYMFLAG_INACTIVE;
        // Without a fetch of whole texels, the chip samples a texture that has no sampler. It gets
        // a slot of its own while there are any, since another pair's sampler might filter it.
        if (!pair.sampler.symbol && !tzcHW_HasFeature(hw, TZC_HW_TEXLD_U) &&
            _tzcUA_PlaceSampler(run, shader, pair.symbol) == TZC_OK)
            continue;
        std::optional<int32_t> slot = slotOfDescriptor(shader, pair);
        for (const Pair* other = pairs.begin(); !slot && other != &pair; ++other)
            slot = pair.slotIn(*other);
        if (slot) {
            pair.symbol->uniform->hwReg = *slot;
        } else {
            TZC_TRY(_tzcUA_PlaceSampler(run, shader, pair.symbol));
        }
    }
    return TZC_OK;
}
