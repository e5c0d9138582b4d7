// Textures and samplers that are bound apart and read together. A slot of the chip holds a texture
// with a sampler, so every pair of them that the code reads has its own, however often it names
// either half. It shares the slots of a pair or descriptor that has the same ones.
#pragma once

#include <array>
#include <optional>

#include "nur/views.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/symbol.h"

namespace tzc {

inline bool isTexturePair(const NUR_Symbol* symbol) {
    return symbol->storageClass == NUR_UNIFORM_SAMPLED_IMAGE;
}

class TexturePair {
  public:
    // `position` is that of the variable that stands for both in the shader's list of uniforms.
    TexturePair(const NUR_Symbol* both, uint32_t position)
        : image_{NUR_Symbol_GetSeparateImage(shaderOf(both), both), both->imageIndex},
          sampler_{NUR_Symbol_GetSeparateSampler(shaderOf(both), both), both->samplerIndex},
          order_{!sampler_.symbol, !image_.isAny(), !sampler_.isAny(), position} {}

    bool hasSampler() const { return sampler_.symbol; }
    // Those whose slots others may share come first: pairs with a sampler, and of these where
    // registers choose the texture, or then the sampler.
    bool operator<(const TexturePair& other) const { return order_ < other.order_; }

    // The first of its slots among those of the other, if that has them. Where registers choose
    // both halves, there is a slot for each texture with each sampler:
    //
    //     t[0] s[0]    t[1] s[0]    t[2] s[0]
    //     t[0] s[1]    t[1] s[1]    t[2] s[1]
    //
    // So any texture with s[1] lies there in one piece, but t[1] with any sampler does not. A
    // texture that needs no sampler is found with the first.
    std::optional<uint32_t> placeIn(const TexturePair& other) const {
        const std::optional<uint32_t> column = other.image_.find(image_);
        const std::optional<uint32_t> row = hasSampler() ? other.sampler_.find(sampler_) : 0;
        const bool isInOnePiece = !sampler_.isAny() || image_.count() == other.image_.count();
        if (!column || !row || !isInOnePiece) return std::nullopt;
        return *row * other.image_.count() + *column;
    }
    // The same for a descriptor that has both halves, and that the code also names as a whole. Its
    // elements are t[0] s[0], t[1] s[1] and so on, which is too little where registers choose. One
    // that has the texture will do for a texture that needs no sampler.
    std::optional<uint32_t> placeIn(const NUR_Symbol* descriptor) const {
        const bool isOfOne =
            image_.isBoundWith(sampler_) && !image_.isAny() && image_.element == sampler_.element;
        if (hasSampler() && !isOfOne) return std::nullopt;
        return Half{descriptor, NUR_ELEMENT_BY_REGISTER}.find(image_);
    }

    // Whether it has slots of the other sampler, which stands at that position.
    bool sharesSlotsOf(const NUR_Symbol* other, uint32_t otherPosition) const {
        if (!isTexturePair(other)) return placeIn(other).has_value();
        const TexturePair pair(other, otherPosition);
        return pair < *this && placeIn(pair);
    }

  private:
    // An element of a binding, or any of its elements.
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

    Half image_, sampler_;
    std::array<uint32_t, 4> order_;
};

}  // namespace tzc
