// Fills the Vulkan tables of a program's profile, by which a driver finds out where to put what an
// application binds. There is an entry for each descriptor of the resource layout, with its place
// in every stage. Say the vertex stage samples `height`, a texture with its sampler, and the
// fragment stage samples `detail` with `linear`, which are bound apart:
//
//     entry                  in the vertex stage    in the fragment stage
//     combined, `height`     slot 0                 c0, kept free
//     texture, `detail`      c0, kept free          c1, which gets its description
//     sampler, `linear`      c1, kept free          slot 0, which is that of the pair
//     pair 0                                        slot 0: `detail` with `linear`
//
// A constant register is kept free for what the stage does not name. The entry then has the stage
// in its stageMask alone. Only those in its activeStageMask need the descriptor.
//
// mapDescriptors() takes three steps, each for all stages before the next:
//
//     addBindings()       the entries, with pointers to the stage's private entries
//     addPairs()          pairs, which point at entries, so none may be added any more
//     giveOrdinals()      the private entries learn to which entry they belong; until now they had
//                         a symbol there, by which the other steps find them
#include "profile/program/descriptors.h"

#include "hwpass/walks.h"
#include "nur/res_alloc.h"
#include "nur/type/table.h"
#include "profile/program/private_entries.h"
#include "profile/sep/generate.h"
#include "tzc/nur/query.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

using Binding = TZC_PROG_VK_BINDING;
using DescriptorSet = TZC_PROG_VK_DESCRIPTOR_SET;
// Where the allocation of uniforms has put a binding in one stage: see codegen/uniforms/layout.cpp.
// `hwReg` is a sampler slot or a constant register, by the type of the binding and the flags. Where
// the stage does not use the binding, it is the constant register that is kept free, whatever the
// type; what the entry then says of a place, such as hwSamplerSlot, means nothing.
using Placement = TZC_RES_BINDING_ALLOC;

template <class Entry>
std::span<Entry> tableOf(Entry* entries, uint32_t count) {
    return {entries, count};
}

// ---- locations

TZC_CONST_HW_LOCATION registersAt(uint32_t reg, uint32_t count, uint32_t swizzle) {
    TZC_CONST_HW_LOCATION location;
    tzcSEP_InitializeConstHwLocation(&location);
    location.hwRegNo = reg;
    location.hwRegRange = count;
    setChannelsOf(&location, swizzle);
    return location;
}
TZC_CONST_HW_LOCATION registersOf(const Placement& place) {
    return registersAt(place.hwReg, place.hwRegCount, place.swizzle);
}

// There is a copy already when the layout names the binding twice.
TZC_ERR keep(const TZC_CONST_HW_LOCATION& location, TZC_CONST_HW_LOCATION** copy) {
    if (!*copy && !(*copy = hepAllocate<TZC_CONST_HW_LOCATION>())) return TZC_ERR_OUT_OF_MEMORY;
    **copy = location;
    return TZC_OK;
}

// The location is the memory whose address the driver writes to these registers.
TZC_ERR setMemoryBehind(const TZC_CONST_HW_LOCATION& address, TZC_CONST_HW_LOCATION* location) {
    location->hwAccessMode = TZC_CONST_ACCESS_MEMORY;
    location->memKind = TZC_CONST_MEM_LOCATION;
    location->validChannelMask = NUR_ENABLE_XYZW;
    return keep(address, &location->memBase.location);
}

TZC_ERR bindToRegisters(const Placement& place, TZC_UAV_MAPPING* uav) {
    uav->addrSourceKind = TZC_UAV_ADDR_LOCATION;
    return keep(registersOf(place), &uav->addr.location);
}

// Its location has no register then, but the count and the channels all the same.
TZC_ERR bindToSlot(const Placement& place, TZC_UAV_MAPPING* uav) {
    uav->addrSourceKind = TZC_UAV_ADDR_SLOT;
    uav->hwSlot = place.hwReg;
    return keep(registersAt(kUnassigned, place.hwRegCount, place.swizzle), &uav->addr.location);
}

// ---- entries

// Null without memory.
template <class Entry>
Entry* entryFor(const Binding& binding, Entry*& table, uint32_t& count) {
    for (Entry& entry : tableOf(table, count)) {
        if (std::memcmp(&entry.entry.binding, &binding, sizeof binding) == 0) return &entry;
    }
    Entry* entry = appendOwned(table, count);
    if (!entry) return nullptr;
    entry->entry = {binding, count - 1};
    if constexpr (std::is_same_v<Entry, TZC_PROG_VK_COMBINED_ENTRY>) {
        std::ranges::fill(entry->sampledTextures, kUnassigned);
    }
    return entry;
}

// What one stage adds to the tables.
class StageMapper {
  public:
    StageMapper(const NUR_Shader* shader, uint32_t stage, const TZC_HW_CONFIG* hw, Pep* pep)
        : shader_(shader),
          stage_(stage),
          hw_(hw),
          sep_(pep->stages[stage]),
          vk_(pep->vk),
          privates_(shader, stage, sep_) {}

    TZC_ERR addBindings() {
        if (!shader_->resAlloc) return TZC_OK;
        const TZC_SHADER_RES_ALLOC& placed = *shader_->resAlloc;
        for (const Placement& place : tableOf(placed.bindings, placed.bindingCount))
            TZC_TRY(addBinding(place));
        for (const auto& range : tableOf(placed.pushConsts, placed.pushConstCount))
            TZC_TRY(addPushConstants(range));
        return TZC_OK;
    }

    TZC_ERR addPairs() {
        for (uint32_t id : idsOf(shader_->uniforms)) {
            const NUR_Symbol* symbol = symbolAt(shader_, id);
            if (symbol->kind == NUR_SYM_SAMPLER && symbol->flags & NUR_SYMFLAG_COMPILER_GEN &&
                symbol->storageClass == NUR_UNIFORM_SAMPLED_IMAGE) {
                TZC_TRY(addPair(symbol));
            }
        }
        return TZC_OK;
    }

    TZC_ERR giveOrdinals() {
        for (const DescriptorSet& set : tableOf(vk_.descriptorSets, vk_.countOfDescriptorSets))
            TZC_TRY(privates_.giveOrdinals(set));
        return TZC_OK;
    }

  private:
    // ---- bindings, each in the table for its type

    TZC_ERR addBinding(const Placement& place) {
        const uint32_t number = place.binding.set;
        if (number == kUnassigned) return TZC_ERR_INVALID_ARGUMENT;
        if (number >= vk_.countOfDescriptorSets &&
            !appendOwned(vk_.descriptorSets, vk_.countOfDescriptorSets,
                         number + 1 - vk_.countOfDescriptorSets)) {
            return TZC_ERR_OUT_OF_MEMORY;
        }
        DescriptorSet& set = vk_.descriptorSets[number];
        switch (place.binding.type) {
            case TZC_DESCRIPTOR_SAMPLER:
                return addTo(set.samplers, set.countOfSamplers, place);
            case TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER:
                return addTo(set.combined, set.countOfCombined, place);
            case TZC_DESCRIPTOR_SAMPLED_IMAGE:
                return addTo(set.sampledTextures, set.countOfSampledTextures, place);
            case TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER:
                return addTo(set.texelBuffers, set.countOfTexelBuffers, place);
            case TZC_DESCRIPTOR_INPUT_ATTACHMENT:
                return addTo(set.inputAttachments, set.countOfInputAttachments, place);
            case TZC_DESCRIPTOR_STORAGE_IMAGE:
            case TZC_DESCRIPTOR_STORAGE_TEXEL_BUFFER:
            case TZC_DESCRIPTOR_STORAGE_BUFFER:
            case TZC_DESCRIPTOR_STORAGE_BUFFER_DYNAMIC:
                return addTo(set.storages, set.countOfStorages, place);
            case TZC_DESCRIPTOR_UNIFORM_BUFFER:
            case TZC_DESCRIPTOR_UNIFORM_BUFFER_DYNAMIC:
                return addTo(set.uniformBuffers, set.countOfUniformBuffers, place);
            default:
                return TZC_OK;
        }
    }

    template <class Entry>
    TZC_ERR addTo(Entry*& table, uint32_t& count, const Placement& place) {
        Entry* entry = entryFor(place.binding, table, count);
        return entry ? fill(*entry, place) : TZC_ERR_OUT_OF_MEMORY;
    }

    template <class Entry>
    void markStage(Entry& entry, bool isActive) const {
        entry.stageMask |= 1u << stage_;
        entry.activeStageMask |= uint32_t{isActive} << stage_;
    }

    // The same for what has its place in a sampler slot: drivers expect no mark where it has none.
    // So it is when the stage samples with it only in pairs, which have slots of their own. Then
    // addPair() marks the stage in the entries of both sides.
    template <class Entry>
    void markStageIfPlaced(Entry& entry, const Placement& place) const {
        if (place.hwReg != kUnassigned) markStage(entry, place.isUsed);
    }

    TZC_ERR fill(TZC_PROG_VK_SAMPLER_ENTRY& entry, const Placement& place) {
        markStageIfPlaced(entry.entry, place);
        entry.stages[stage_].hwSamplerSlot = place.hwReg;
        return addResOpMasks(place.binding, &entry.resOpMasks);
    }

    TZC_ERR fill(TZC_PROG_VK_COMBINED_ENTRY& entry, const Placement& place) {
        auto& stage = entry.stages[stage_];
        markStageIfPlaced(entry.entry, place);
        stage.sampler.hwSamplerSlot = place.hwReg;
        stage.sampler.slotCount = place.hwRegCount;
        if (place.hwReg != kUnassigned)
            TZC_TRY(privates_.findLayerSamplers(place.binding, &stage.privSamplers));
        privates_.findTextureValues(place.binding, &entry.consts);
        TZC_TRY(addHalves(entry, place));
        return addResOpMasks(place.binding, &entry.resOpMasks);
    }

    // The code may also name the texture or the sampler of a combined descriptor by itself, to pair
    // it with that of another binding. As for any other pair, both sides then need an entry.
    TZC_ERR addHalves(TZC_PROG_VK_COMBINED_ENTRY& entry, const Placement& place) {
        DescriptorSet& set = vk_.descriptorSets[place.binding.set];
        if (place.sampler) TZC_TRY(addTo(set.samplers, set.countOfSamplers, *place.sampler));
        if (!place.image) return TZC_OK;
        auto* texture =
            entryFor(place.image->binding, set.sampledTextures, set.countOfSampledTextures);
        if (!texture) return TZC_ERR_OUT_OF_MEMORY;
        entry.sampledTextures[stage_] = texture->entry.ordinal;
        return fill(*texture, *place.image);
    }

    TZC_ERR fill(TZC_PROG_VK_SAMPLED_TEXTURE_ENTRY& entry, const Placement& place) {
        auto& stage = entry.stages[stage_];
        if (tzcHW_HasFeature(hw_, TZC_HW_TEXTURES_AS_SAMPLERS)) {
            markStageIfPlaced(entry.entry, place);
            stage.uav.uavIndex = place.hwReg;  // where drivers for such chips look for it
        } else {
            markStage(entry.entry, place.isUsed);
            TZC_TRY(bindToRegisters(place, &stage.uav));
        }
        privates_.findSizeAndLayer(place.binding, &stage.imageSize, &stage.extraLayer);
        return addResOpMasks(place.binding, &entry.resOpMasks);
    }

    TZC_ERR fill(TZC_PROG_VK_TEXEL_BUFFER_ENTRY& entry, const Placement& place) {
        auto& stage = entry.stages[stage_];
        markStage(entry.entry, place.isUsed);
        stage.kind = TZC_TEXEL_BUFFER_TEXTURE;
        if (place.flags & (TZC_RESBIND_BUFFER_IN_REGS | TZC_RESBIND_TEXEL_BUFFER_IN_REGS)) {
            stage.texture.mode = TZC_TEXEL_BUFFER_IN_CONSTANTS;
            TZC_TRY(keep(registersOf(place), &stage.texture.location));
            entry.texelFormat = texelFormatOf(place.binding);
        } else {
            stage.texture.mode = TZC_TEXEL_BUFFER_IN_SAMPLER;
            stage.texture.sampler.hwSamplerSlot = place.hwReg;
            stage.texture.sampler.slotCount = place.hwRegCount;
        }
        // Drivers know only the first size of a buffer, though there is room for two.
        privates_.findValues(place.binding, TZC_PRIV_CONST_SAMPLER_LEVEL_BASE_SIZE,
                             {entry.levelBaseSize[stage_], 1});
        return addResOpMasks(place.binding, &entry.resOpMasks);
    }

    TZC_ERR fill(TZC_PROG_VK_INPUT_ATTACHMENT_ENTRY& entry, const Placement& place) {
        const Binding& binding = place.binding;
        auto& stage = entry.stages[stage_];
        markStage(entry.entry, place.isUsed);
        const bool isReadAsTexture = place.flags & TZC_RESBIND_SAMPLER_SLOTS;
        if (!isReadAsTexture) {
            privates_.findSizeAndLayer(binding, &entry.imageSize[stage_],
                                       &entry.extraLayer[stage_]);
            return bindToRegisters(place, &stage.uav);
        }
        TZC_TRY(bindToSlot(place, &stage.uav));
        privates_.findTextureValues(binding, &entry.consts);
        TZC_TRY(privates_.findLayerSamplers(binding, &stage.privSamplers));
        return addResOpMasks(binding, &entry.resOpMasks);
    }

    TZC_ERR fill(TZC_PROG_VK_STORAGE_ENTRY& entry, const Placement& place) {
        TZC_UAV_MAPPING& uav = entry.uavs[stage_];
        markStage(entry.entry, place.isUsed);
        if (place.lastMemberStride) {
            uav.uavKind = TZC_UAV_SIZED_STORAGE_BUFFER;
            uav.uavSize = place.lastMemberOffset;
            uav.uavKindWord = place.lastMemberStride;
        } else if (NUR_ResType_GetBlockAddrUniformKind(place.binding.type)) {
            uav.uavKind = TZC_UAV_STORAGE_BUFFER;
        }
        privates_.findSizeAndLayer(place.binding, &entry.imageSize[stage_],
                                   &entry.extraLayer[stage_]);
        return bindToRegisters(place, &uav);
    }

    TZC_ERR fill(TZC_PROG_VK_UNIFORM_BUFFER_ENTRY& entry, const Placement& place) {
        markStage(entry.entry, place.isUsed);
        return setMemoryBehind(registersOf(place), &entry.locations[stage_]);
    }

    // ---- what the stage's uniforms say of a binding

    TZC_ERR addResOpMasks(const Binding& binding, uint32_t** masks) const {
        if (!*masks && !(*masks = allocateOwned<uint32_t>(binding.arraySize))) {
            return TZC_ERR_OUT_OF_MEMORY;
        }
        for (uint32_t id : idsOf(shader_->uniforms)) {
            const NUR_Symbol* symbol = symbolAt(shader_, id);
            const NUR_Uniform* uniform = uniformOf(symbol);
            if (!uniform || !isBoundAt(symbol, binding)) continue;
            for (uint32_t i = 0; i < std::min(binding.arraySize, uniform->resOpMaskCount); ++i) {
                for (uint32_t types = uniform->resOpMasks[i]; types; types &= types - 1) {
                    (*masks)[i] |= tzcPEP_GetResOpBit(std::countr_zero(types));
                }
            }
        }
        return TZC_OK;
    }

    uint32_t texelFormatOf(const Binding& binding) const {
        for (uint32_t id : idsOf(shader_->uniforms)) {
            const NUR_Symbol* symbol = symbolAt(shader_, id);
            if (!uniformOf(symbol) || !isBoundAt(symbol, binding)) continue;
            if (symbol->imageFormat) return symbol->imageFormat;
            // One that names none is taken for one of halves.
            uint32_t typeId = typeInsideArrays(shader_, symbol->typeId)->typeId;
            // Only the types of images say what a read gives.
            if (symbol->kind == NUR_SYM_SAMPLER)
                typeId = NUR_TypeId_ConvertSamplerTypeToImageType(shaderOf(symbol), typeId);
            const uint32_t flags = isBuiltinType(typeId) ? builtinType(typeId).flags : 0;
            if (flags & NUR_BUILTIN_IMAGE_UNSIGNED) return NUR_IMAGE_RGBA16UI;
            return flags & NUR_BUILTIN_IMAGE_SIGNED ? NUR_IMAGE_RGBA16I : NUR_IMAGE_RGBA16F;
        }
        return 0;
    }

    // ---- push constants

    TZC_ERR addPushConstants(const TZC_PUSH_CONST_ALLOC& range) {
        TZC_PROG_VK_PUSH_CONSTANT_ENTRY* entry = nullptr;
        for (auto& other : tableOf(vk_.pushConstants, vk_.countOfPushConstants)) {
            if (other.offset == range.offset && other.size == range.size) entry = &other;
        }
        if (!entry && !(entry = appendOwned(vk_.pushConstants, vk_.countOfPushConstants))) {
            return TZC_ERR_OUT_OF_MEMORY;
        }
        entry->offset = range.offset;
        entry->size = range.size;
        markStage(*entry, range.isUsed);
        const TZC_CONST_HW_LOCATION registers = registersAt(range.hwReg, 1, range.swizzle);
        if (range.isWholeBlock) return setMemoryBehind(registers, &entry->locations[stage_]);
        entry->locations[stage_] = registers;
        return TZC_OK;
    }

    // ---- pairs of a texture and a sampler that are bound apart

    // `both` is the uniform that stands for the two, and has the slot. A texture that is read
    // without a sampler is a pair with no sampler entry.
    TZC_ERR addPair(const NUR_Symbol* both) {
        const NUR_Symbol* texture = NUR_Symbol_GetSeparateImage(shader_, both);
        const NUR_Symbol* sampler = NUR_Symbol_GetSeparateSampler(shader_, both);
        const uint32_t slotEntry = both->uniform->sampler.firstEntry;
        if (!texture || slotEntry == kUnassigned) return TZC_OK;
        const DescriptorSet textureSet = setOf(texture);
        auto* textureEntry = findEntry(
            tableOf(textureSet.sampledTextures, textureSet.countOfSampledTextures), texture);
        if (!textureEntry) return TZC_OK;

        TZC_PROG_VK_SAMPLER_TEXTURE_PAIR* pair = appendOwned(vk_.pairs, vk_.countOfPairs);
        if (!pair) return TZC_ERR_OUT_OF_MEMORY;
        pair->ordinal = vk_.countOfPairs - 1;
        pair->isUsed = 1;
        pair->mapping = &sep_.samplerMapping.samplerMappings[slotEntry];
        TZC_TRY(setSide(pair->texture, textureEntry, texture, both->imageIndex, pair->ordinal));

        if (!sampler) return TZC_OK;
        const DescriptorSet samplerSet = setOf(sampler);
        auto* samplerEntry =
            findEntry(tableOf(samplerSet.samplers, samplerSet.countOfSamplers), sampler);
        if (!samplerEntry) return TZC_OK;
        TZC_TRY(setSide(pair->sampler, samplerEntry, sampler, both->samplerIndex, pair->ordinal));
        // A sampler has the slot of its first pair, and an array of them none.
        uint32_t& firstSlot = samplerEntry->stages[stage_].hwSamplerSlot;
        if (firstSlot == kUnassigned && samplerEntry->entry.binding.arraySize == 1)
            firstSlot = pair->mapping->hwSamplerSlot;
        // Of two arrays, the slots begin with those of the first sampler with each texture.
        return privates_.findLayerSamplersOfPair(
            both, pair->sampler.arraySize * pair->texture.arraySize, &pair->privSamplers);
    }

    // Without any tables when no stage has the set.
    DescriptorSet setOf(const NUR_Symbol* resource) const {
        const auto number = static_cast<uint32_t>(resource->descriptorSet);
        return number < vk_.countOfDescriptorSets ? vk_.descriptorSets[number] : DescriptorSet{};
    }

    template <class Entry>
    static Entry* findEntry(std::span<Entry> table, const NUR_Symbol* resource) {
        for (Entry& entry : table) {
            if (isBoundAt(resource, entry.entry.binding)) return &entry;
        }
        return nullptr;
    }

    // One side of a pair is an element of the resource, or any of them, if the code computes which.
    template <class Side, class Entry>
    TZC_ERR setSide(Side& side, Entry* entry, const NUR_Symbol* resource, uint32_t element,
                    uint32_t pairOrdinal) {
        const bool isComputed = element == NUR_ELEMENT_BY_REGISTER;
        side = {entry, isComputed ? 0 : element, isComputed ? elementCountOf(resource) : 1};
        entry->isPaired = 1;
        markStage(entry->entry, /*isActive=*/true);
        TZC_PROG_VK_ORDINALS& pairs = entry->stages[stage_].pairs;
        uint32_t* ordinal = appendOwned(pairs.ordinals, pairs.count);
        if (!ordinal) return TZC_ERR_OUT_OF_MEMORY;
        *ordinal = pairOrdinal;
        return TZC_OK;
    }

    const NUR_Shader* shader_;
    uint32_t stage_;
    const TZC_HW_CONFIG* hw_;
    Sep& sep_;
    TZC_PROG_VK_MAPPING& vk_;
    PrivateEntries privates_;
};

}  // namespace

TZC_ERR tzc::mapDescriptors(NUR_Shader* const* shaders, const TZC_HW_CONFIG* hw, Pep* pep) {
    for (const auto step :
         {&StageMapper::addBindings, &StageMapper::addPairs, &StageMapper::giveOrdinals}) {
        for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage) {
            if (shaders[stage]) TZC_TRY((StageMapper(shaders[stage], stage, hw, pep).*step)());
        }
    }
    return TZC_OK;
}
