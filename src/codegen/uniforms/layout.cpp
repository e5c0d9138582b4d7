// Allocation by the program's resource layout. The driver writes whole bindings and whole ranges of
// push constants, so each has its full place in every stage, and the shader keeps a record of them:
//
//     the bindings of the layout               placeBinding() in bindings.cpp
//     its ranges of push constants             placePushConstants() in push_constants.cpp
//     textures and samplers that are bound     placePairs() in pairs.cpp
//     apart and read together
//     all else that the shader has             placeUnbound()
//
// in this order: a pair takes the slot of its descriptor, if that has one, and placeUnbound()
// leaves out what has been placed.
#include "codegen/uniforms/layout.h"

#include <algorithm>

#include "hwpass/walks.h"
#include "tzc/nur/setters.h"

using namespace tzc;

namespace {

class LayoutAllocator {
  public:
    LayoutAllocator(NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                    const TZC_SHADER_RESOURCE_LAYOUT* layout,
                    Vector<NUR_Symbol*>* unplacedAddresses, TZC_MM* mm)
        : shader_(shader),
          hw_(hw),
          layout_(layout),
          unplacedAddresses_(unplacedAddresses),
          run_(mm) {}

    // A layout may serve many programs, and have more in it than one stage has registers. Then a
    // second run keeps no room for what this stage does not read.
    TZC_ERR allocate() {
        forgetOldLayout();
        const TZC_ERR err = allocateAll(/*keepsUnread=*/true);
        const bool isTooMuch =
            err == kNoConstantSpace || err == kNoSamplerSlot || (err == TZC_OK && exceedsShare());
        if (!isTooMuch) return err;
        forgetDeclaredUse();
        unplacedAddresses_->clear();
        return allocateAll(/*keepsUnread=*/false);
    }

  private:
    // Two marks of a uniform ask for a place: kIsInLayout, and USED, which is NUR_UNIFLAG_USED.
    // They change in this order:
    //
    //     the front end           sets USED, perhaps for all that it declares
    //     TZC_HLEXPAND            sets kIsInLayout, for the addresses of blocks
    //     forgetOldLayout()       clears kIsInLayout
    //     startAllocation()       sets USED, for what the code reads
    //     placeBinding()          sets kIsInLayout
    //
    //     forgetDeclaredUse()     clears both for samplers, and USED for the addresses of blocks,
    //                             before the last two come a second time

    // The shader may have been compiled to a lower level before, and with another layout.
    void forgetOldLayout() {
        for (const uint32_t id : idsOf(shader_->uniforms))
            symbolAt(shader_, id)->flags2 &= ~kIsInLayout;
    }

    // Afterwards only what the code reads will be marked as used. That matters for samplers and the
    // addresses of blocks alone: placeBinding() gives all else its place, read or not.
    void forgetDeclaredUse() {
        forgetUsedSamplers(shader_);
        for (const uint32_t id : idsOf(shader_->uniforms)) {
            NUR_Symbol* symbol = symbolAt(shader_, id);
            if (isBlockAddress(symbol)) symbol->flags &= ~NUR_UNIFLAG_USED;
        }
    }

    TZC_ERR allocateAll(bool keepsUnread) {
        TZC_TRY(startAllocation(&run_, shader_, hw_));
        // A layout's blocks are in memory on every chip.
        if (run_.blocks == BlockPlace::kRegisters) run_.blocks = BlockPlace::kMemory;
        const int64_t firstSlot = run_.samplers.next;
        TZC_MM* pool = &shader_->pool.mm;
        auto* record = alloc<TZC_SHADER_RES_ALLOC>(pool);
        auto* bindings =
            allocArray<TZC_RES_BINDING_ALLOC>(pool, uint64_t{layout_->bindingCount} + 1);
        auto* ranges =
            allocArray<TZC_PUSH_CONST_ALLOC>(pool, uint64_t{layout_->pushConstCount} + 1);
        if (!record || !bindings || !ranges) return TZC_ERR_OUT_OF_MEMORY;
        *record = {layout_->bindingCount, bindings, layout_->pushConstCount, ranges};
        shader_->resAlloc = record;

        for (uint32_t i = 0; i < layout_->bindingCount; ++i) {
            bindings[i] = {.binding = layout_->bindings[i], .hwReg = kNoReg};
            TZC_TRY(placeBinding(&run_, shader_, hw_, keepsUnread, &bindings[i]));
        }
        for (uint32_t i = 0; i < layout_->pushConstCount; ++i) {
            const TZC_PUSH_CONST_RANGE& range = layout_->pushConsts[i];
            ranges[i] = {.offset = range.offset, .size = range.size, .hwReg = kNoReg};
            TZC_TRY(placePushConstants(&run_, shader_, &ranges[i]));
        }
        TZC_TRY(placePairs(&run_, shader_, hw_, pool));
        for (uint32_t position = 0; position < shader_->uniforms.count; ++position) {
            NUR_Symbol* symbol = uniformAt(shader_, position);
            if (_tzcUA_GetAllocatableUniform(symbol, run_.blocks)) TZC_TRY(placeUnbound(symbol));
        }
        // Some stages take their slots downward, from the first one that was free.
        const int64_t past = run_.samplers.next;
        record->samplerSlotCount = static_cast<uint32_t>(std::abs(past - firstSlot));
        record->lastSamplerSlot = static_cast<int32_t>(std::max(past - 1, firstSlot));
        return keepRoomForLateNumbers(run_.map, shader_, hw_);
    }

    // Whether the stage has taken more than its share of the constant registers. The stages may
    // have these in common, and the allocation alone does not see that.
    bool exceedsShare() const {
        const uint32_t stage = constantStageOf(shader_, hw_);
        if (stage >= kUniformStageCount) return false;
        const uint8_t* end = std::end(run_.map.taken);
        const uint8_t* share = run_.map.taken + hw_->caps.stageConstRegCount[stage];
        return share < end && std::any_of(share, end, [](uint8_t taken) { return taken != 0; });
    }

    // ---- what the layout does not name

    // For each uniform, when all that the layout names has its place:
    //
    //     a binding of the layout              has it
    //     what nobody reads                    is inactive
    //     the image of a texel buffer          gets the place of its sampler
    //     a texture and a sampler, as a pair   has the slot that placePairs() gave it
    //     a constant, or the compiler's own    gets registers or slots, as without a layout
    //     push constants of a range            have them
    //     what is only marked as read          is inactive too
    //     a block that was given no binding    gets none: the caller drops the accesses to it
    //     all else                             is refused
    TZC_ERR placeUnbound(NUR_Symbol* symbol) {
        if (symbol->flags2 & kIsInLayout) return TZC_OK;
        if (!needsRegisters(symbol) && !(symbol->flags & NUR_UNIFLAG_USED_IN_LTC)) {
            symbol->uniform->hwReg = -1;
            symbol->flags |= NUR_SYMFLAG_INACTIVE;
            return TZC_OK;
        }
        const uint32_t kind = symbol->storageClass;
        if (kind == NUR_UNIFORM_TEXEL_BUFFER_TO_IMAGE) return followSampler(symbol);
        if (kind == NUR_UNIFORM_SAMPLED_IMAGE) return checkPair(symbol);
        if (symbol->id == shader_->baseSamplerId ||
            symbol->flags & (NUR_SYMFLAG_COMPILER_GEN | NUR_UNIFLAG_INITIALIZED)) {
            return placeIfNeeded(&run_, shader_, symbol);
        }
        if (isPlaced(symbol->uniform)) return TZC_OK;
        const bool isWanted = isReallyRead(symbol);
        const bool isUnbound = isBlockAddress(symbol) && !isPushedBlock(symbol) &&
                               symbol->descriptorSet == -1 && symbol->binding == -1;
        if (isWanted && !isUnbound) return refuseUnbound(symbol, *layout_);
        symbol->flags = (symbol->flags & ~NUR_UNIFLAG_USED) | NUR_SYMFLAG_INACTIVE;
        return isWanted ? unplacedAddresses_->push(symbol) : TZC_OK;
    }

    // A front end may have marked all that it declares. Beside the code, the driver may read it, or
    // fill another uniform by it, such as the size of a texture.
    bool isReallyRead(const NUR_Symbol* symbol) const {
        const auto isFilledByIt = [&](uint32_t id) {
            const NUR_Symbol* other = symbolAt(shader_, id);
            return hasUniform(other) && other->uniform->linkedSymbol == symbol->id &&
                   needsRegisters(other);
        };
        return symbol->flags & NUR_UNIFLAG_USED_IN_LTC || isReadByCode(symbol) ||
               std::ranges::any_of(idsOf(shader_->uniforms), isFilledByIt);
    }

    TZC_ERR followSampler(NUR_Symbol* image) const {
        const NUR_Symbol* sampler = symbolAt(shader_, image->uniform->linkedSymbol);
        if (!sampler || (sampler->kind != NUR_SYM_SAMPLER && sampler->kind != NUR_SYM_SAMPLER_T))
            return TZC_ERR_INVALID_DATA;
        copyPlace(image->uniform, sampler->uniform);
        return TZC_OK;
    }

    // The driver finds a pair's slot by the bindings of both halves, so the layout must have them.
    TZC_ERR checkPair(const NUR_Symbol* pair) const {
        const NUR_Symbol* image = NUR_Symbol_GetSeparateImage(shader_, pair);
        const NUR_Symbol* sampler = NUR_Symbol_GetSeparateSampler(shader_, pair);
        for (const NUR_Symbol* half : {image, sampler}) {
            const auto isThere = [&](const TZC_PROG_VK_BINDING& binding) {
                return isBoundAt(half, binding) &&
                       holdsHalf(binding.type, half == sampler, sampler);
            };
            if (half &&
                std::ranges::none_of(std::span(layout_->bindings, layout_->bindingCount), isThere))
                return refuseUnbound(half, *layout_);
        }
        return TZC_OK;
    }

    // Whether a descriptor of this type has the half of a pair in it. Only what is sampled must be
    // a sampled image.
    static bool holdsHalf(uint32_t descriptor, bool isSampler, bool isSampled) {
        if (descriptor == TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER) return true;
        if (isSampler) return descriptor == TZC_DESCRIPTOR_SAMPLER;
        return isSampled ? descriptor == TZC_DESCRIPTOR_SAMPLED_IMAGE
                         : descriptor != TZC_DESCRIPTOR_SAMPLER;
    }

    NUR_Shader* shader_;
    const TZC_HW_CONFIG* hw_;
    const TZC_SHADER_RESOURCE_LAYOUT* layout_;
    Vector<NUR_Symbol*>* unplacedAddresses_;
    UniformAllocation run_;
};

}  // namespace

TZC_ERR _tzcUA_AllocLayoutUniforms(NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                                   const TZC_SHADER_RESOURCE_LAYOUT* layout,
                                   Vector<NUR_Symbol*>* unplacedAddresses, TZC_MM* mm) {
    TZC_TRY(LayoutAllocator(shader, hw, layout, unplacedAddresses, mm).allocate());
    warnOfLostBlocks(*unplacedAddresses);
    return TZC_OK;
}
