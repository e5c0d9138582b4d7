// Ties each descriptor binding and push-constant range of a Vulkan program to the registers, slots
// and private entries that it has in every stage. A private entry is what the compiler has added
// and the driver must supply, such as the size of a texture.
#include "profile/program/descriptors.h"

#include "hwpass/walks.h"
#include "nur/res_alloc.h"
#include "nur/type/table.h"
#include "profile/sep/generate.h"
#include "tzc/nur/query.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

using Binding = TZC_PROG_VK_BINDING;
using Placement = TZC_RES_BINDING_ALLOC;

// The symbol that a private entry still points at.
template <class Entry>
const NUR_Symbol* lenderOf(const Entry& entry) {
    return entry.dataIsBorrowed ? static_cast<const NUR_Symbol*>(entry.data) : nullptr;
}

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

// A layout may name a binding twice.
TZC_ERR keep(const TZC_CONST_HW_LOCATION& location, TZC_CONST_HW_LOCATION** copy) {
    if (!*copy && !(*copy = hepAllocate<TZC_CONST_HW_LOCATION>())) return TZC_ERR_OUT_OF_MEMORY;
    **copy = location;
    return TZC_OK;
}

TZC_ERR setMemoryBehind(const TZC_CONST_HW_LOCATION& address, TZC_CONST_HW_LOCATION* location) {
    location->hwAccessMode = TZC_CONST_ACCESS_MEMORY;
    location->memKind = TZC_CONST_MEM_LOCATION;
    location->validChannelMask = NUR_ENABLE_XYZW;
    return keep(address, &location->memBase.location);
}

// An image that is read as a texture has a sampler slot in place of registers.
TZC_ERR setAddress(const Placement& place, bool isInSlot, TZC_UAV_MAPPING* uav) {
    TZC_CONST_HW_LOCATION location = registersOf(place);
    uav->addrSourceKind = isInSlot ? TZC_UAV_ADDR_SLOT : TZC_UAV_ADDR_LOCATION;
    if (isInSlot) uav->hwSlot = std::exchange(location.hwRegNo, kUnassigned);
    return keep(location, &uav->addr.location);
}

TZC_ERR addOrdinal(TZC_PROG_VK_ORDINALS& list, uint32_t ordinal) {
    uint32_t* place = appendOwned(list.ordinals, list.count);
    if (!place) return TZC_ERR_OUT_OF_MEMORY;
    *place = ordinal;
    return TZC_OK;
}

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
        : shader_(shader), stage_(stage), hw_(hw), sep_(pep->stages[stage]), vk_(pep->vk) {}

    TZC_ERR addBindings() {
        for (const Placement& place : tableOf(placements().bindings, placements().bindingCount)) {
            TZC_TRY(addBinding(place));
        }
        for (const auto& range : tableOf(placements().pushConsts, placements().pushConstCount)) {
            TZC_TRY(addPushConstants(range));
        }
        return TZC_OK;
    }

    // Pairs point at entries, which must therefore all be there.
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

    TZC_ERR claimPrivateEntries() {
        for (auto& set : tableOf(vk_.descriptorSets, vk_.countOfDescriptorSets))
            TZC_TRY(claim(set));
        return TZC_OK;
    }

  private:
    const TZC_SHADER_RES_ALLOC& placements() const {
        static constexpr TZC_SHADER_RES_ALLOC kNone = {};
        return shader_->resAlloc ? *shader_->resAlloc : kNone;
    }

    // Every stage whose layout has the entry is marked. But drivers expect that a sampler, alone or
    // combined, and a texture with TZC_HW_TEXTURES_AS_SAMPLERS mark it only if there is an hwReg:
    //
    //     the stage                 hwReg
    //     reads it as a whole       its slot, or a constant register if the texels are in a buffer
    //     reads it only in pairs    none; addPair() marks the stage
    //     does not name it          while there is room, a constant register that is kept free: the
    //                               stage is not active, so the driver does not take it for a slot
    template <class Entry>
    void markStage(Entry& entry, bool isUsed) const {
        entry.stageMask |= 1u << stage_;
        entry.activeStageMask |= uint32_t{isUsed} << stage_;
    }

    // ---- the stage's private entries for a binding

    // Each variable that reads the binding may have a value of its own, and a profile has room for
    // one, or for two: drivers know them as the first and the last.
    void findValues(const Binding& binding, TZC_PRIV_CONST_KIND kind,
                    std::span<TZC_PRIV_CONST_MAPPING*> found) const {
        bool hasFirst = false;
        for (TZC_PRIV_CONST_MAPPING& value : privConstsOf(sep_)) {
            if (value.privConstKind != kind || !isBoundAt(lenderOf(value), binding)) continue;
            if (!std::exchange(hasFirst, true)) {
                found.front() = &value;
            } else if (found.size() > 1) {
                found.back() = &value;
            }
        }
    }

    void findTextureValues(const Binding& binding, TZC_PROG_VK_TEXTURE_CONSTS& consts) const {
        findValues(binding, TZC_PRIV_CONST_SAMPLER_LEVEL_BASE_SIZE, consts.levelBaseSize[stage_]);
        findValues(binding, TZC_PRIV_CONST_LOD_MIN_MAX, consts.lodMinMax[stage_]);
        findValues(binding, TZC_PRIV_CONST_LEVELS_SAMPLES, consts.levelsSamples[stage_]);
    }

    static bool isLayerOf(const TZC_PRIV_MEM_MAPPING& memory, const Binding& binding) {
        return memory.privMemKind == TZC_PRIV_MEM_EXTRA_LAYER &&
               isBoundAt(lenderOf(memory), binding);
    }

    void findImageValues(const Binding& binding, TZC_PRIV_CONST_MAPPING** size,
                         TZC_PRIV_MEM_MAPPING** extraLayer) const {
        findValues(binding, TZC_PRIV_CONST_IMAGE_LEVEL_BASE_SIZE, {size, 1});
        for (TZC_PRIV_MEM_MAPPING& memory : privMemoriesOf(sep_)) {
            if (!*extraLayer && isLayerOf(memory, binding)) *extraLayer = &memory;
        }
    }

    // The samplers of the extra layers of a texture for which `isOwner` holds, one for each
    // element.
    template <class IsOwner>
    TZC_ERR findLayers(TZC_PRIV_SAMPLER_MAPPING*** found, uint32_t count, IsOwner isOwner) const {
        if (!*found && !(*found = allocateOwned<TZC_PRIV_SAMPLER_MAPPING*>(count))) {
            return TZC_ERR_OUT_OF_MEMORY;
        }
        for (TZC_PRIV_SAMPLER_MAPPING& sampler : privSamplersOf(sep_)) {
            const NUR_Symbol* layer = lenderOf(sampler);
            if (!layer || !isOwner(symbolAt(shader_, layer->uniform->linkedSymbol))) continue;
            const uint32_t element = sampler.target->hwSamplerSlot - layer->uniform->hwReg;
            if (element < count) (*found)[element] = &sampler;
        }
        return TZC_OK;
    }

    TZC_ERR findLayers(const Binding& binding, TZC_PRIV_SAMPLER_MAPPING*** found) const {
        return findLayers(found, binding.arraySize, [&binding](const NUR_Symbol* texture) {
            return isBoundAt(texture, binding);
        });
    }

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

    // ---- entries, by descriptor type

    TZC_ERR fill(TZC_PROG_VK_SAMPLER_ENTRY& entry, const Placement& place) {
        if (place.hwReg != kUnassigned) markStage(entry.entry, place.isUsed);
        entry.stages[stage_].hwSamplerSlot = place.hwReg;
        return addResOpMasks(place.binding, &entry.resOpMasks);
    }

    TZC_ERR fill(TZC_PROG_VK_COMBINED_ENTRY& entry, const Placement& place) {
        const Binding& binding = place.binding;
        entry.stages[stage_].sampler.hwSamplerSlot = place.hwReg;
        entry.stages[stage_].sampler.slotCount = place.hwRegCount;
        if (place.hwReg != kUnassigned) {
            markStage(entry.entry, place.isUsed);
            TZC_TRY(findLayers(binding, &entry.stages[stage_].privSamplers));
        }
        findTextureValues(binding, entry.consts);
        // Halves that the code names by themselves may be paired with those of other bindings.
        TZC_PROG_VK_DESCRIPTOR_SET& set = vk_.descriptorSets[binding.set];
        if (place.sampler) TZC_TRY(addTo(set.samplers, set.countOfSamplers, *place.sampler));
        if (place.image) {
            auto* image =
                entryFor(place.image->binding, set.sampledTextures, set.countOfSampledTextures);
            if (!image) return TZC_ERR_OUT_OF_MEMORY;
            entry.sampledTextures[stage_] = image->entry.ordinal;
            TZC_TRY(fill(*image, *place.image));
        }
        return addResOpMasks(binding, &entry.resOpMasks);
    }

    TZC_ERR fill(TZC_PROG_VK_SAMPLED_TEXTURE_ENTRY& entry, const Placement& place) {
        auto& stage = entry.stages[stage_];
        if (tzcHW_HasFeature(hw_, TZC_HW_TEXTURES_AS_SAMPLERS)) {
            if (place.hwReg != kUnassigned) markStage(entry.entry, place.isUsed);
            stage.uav.uavIndex = place.hwReg;  // never a slot: only its pairs have them
        } else {
            markStage(entry.entry, place.isUsed);
            TZC_TRY(setAddress(place, place.flags & TZC_RESBIND_SAMPLER_SLOTS, &stage.uav));
        }
        findImageValues(place.binding, &stage.imageSize, &stage.extraLayer);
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
        // Drivers know only the first of a buffer, though there is room for two.
        findValues(place.binding, TZC_PRIV_CONST_SAMPLER_LEVEL_BASE_SIZE,
                   {entry.levelBaseSize[stage_], 1});
        return addResOpMasks(place.binding, &entry.resOpMasks);
    }

    TZC_ERR fill(TZC_PROG_VK_INPUT_ATTACHMENT_ENTRY& entry, const Placement& place) {
        const Binding& binding = place.binding;
        const bool isTexture = place.flags & TZC_RESBIND_SAMPLER_SLOTS;
        markStage(entry.entry, place.isUsed);
        TZC_TRY(setAddress(place, isTexture, &entry.stages[stage_].uav));
        if (!isTexture) {
            findImageValues(binding, &entry.imageSize[stage_], &entry.extraLayer[stage_]);
            return TZC_OK;
        }
        findTextureValues(binding, entry.consts);
        TZC_TRY(findLayers(binding, &entry.stages[stage_].privSamplers));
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
        findImageValues(place.binding, &entry.imageSize[stage_], &entry.extraLayer[stage_]);
        return setAddress(place, false, &uav);
    }

    TZC_ERR fill(TZC_PROG_VK_UNIFORM_BUFFER_ENTRY& entry, const Placement& place) {
        markStage(entry.entry, place.isUsed);
        return setMemoryBehind(registersOf(place), &entry.locations[stage_]);
    }

    template <class Entry>
    TZC_ERR addTo(Entry*& table, uint32_t& count, const Placement& place) {
        Entry* entry = entryFor(place.binding, table, count);
        return entry ? fill(*entry, place) : TZC_ERR_OUT_OF_MEMORY;
    }

    TZC_ERR addBinding(const Placement& place) {
        const uint32_t number = place.binding.set;
        if (number == kUnassigned) return TZC_ERR_INVALID_ARGUMENT;
        if (number >= vk_.countOfDescriptorSets &&
            !appendOwned(vk_.descriptorSets, vk_.countOfDescriptorSets,
                         number + 1 - vk_.countOfDescriptorSets)) {
            return TZC_ERR_OUT_OF_MEMORY;
        }
        TZC_PROG_VK_DESCRIPTOR_SET& set = vk_.descriptorSets[number];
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

    // ---- a texture and a sampler that are bound apart

    template <class Entry>
    Entry* findEntry(const NUR_Symbol* symbol, Entry* TZC_PROG_VK_DESCRIPTOR_SET::*table,
                     uint32_t TZC_PROG_VK_DESCRIPTOR_SET::*count) const {
        if (static_cast<uint32_t>(symbol->descriptorSet) >= vk_.countOfDescriptorSets)
            return nullptr;
        const TZC_PROG_VK_DESCRIPTOR_SET& set = vk_.descriptorSets[symbol->descriptorSet];
        for (Entry& entry : tableOf(set.*table, set.*count)) {
            if (isBoundAt(symbol, entry.entry.binding)) return &entry;
        }
        return nullptr;
    }

    // An index of all ones is computed by the code: every element may be meant.
    template <class Side, class Entry>
    TZC_ERR joinPair(Side& side, Entry* entry, const NUR_Symbol* half, uint16_t index,
                     uint32_t ordinal) {
        const bool isComputed = index == UINT16_MAX;
        side = {entry, isComputed ? 0u : index, isComputed ? elementCountOf(half) : 1};
        entry->isPaired = 1;
        markStage(entry->entry, true);
        return addOrdinal(entry->stages[stage_].pairs, ordinal);
    }

    // A texture that is read without a sampler is a pair with no sampler entry.
    TZC_ERR addPair(const NUR_Symbol* both) {
        using Set = TZC_PROG_VK_DESCRIPTOR_SET;
        const uint32_t firstEntry = both->uniform->sampler.firstEntry;
        const NUR_Symbol* image = NUR_Symbol_GetSeparateImage(shader_, both);
        const NUR_Symbol* sampler = NUR_Symbol_GetSeparateSampler(shader_, both);
        if (!image || firstEntry == kUnassigned) return TZC_OK;
        auto* textureEntry = findEntry(image, &Set::sampledTextures, &Set::countOfSampledTextures);
        if (!textureEntry) return TZC_OK;

        TZC_PROG_VK_SAMPLER_TEXTURE_PAIR* pair = appendOwned(vk_.pairs, vk_.countOfPairs);
        if (!pair) return TZC_ERR_OUT_OF_MEMORY;
        pair->ordinal = vk_.countOfPairs - 1;
        pair->isUsed = 1;
        pair->mapping = &sep_.samplerMapping.samplerMappings[firstEntry];
        TZC_TRY(joinPair(pair->texture, textureEntry, image, both->imageIndex, pair->ordinal));

        if (!sampler) return TZC_OK;
        auto* samplerEntry = findEntry(sampler, &Set::samplers, &Set::countOfSamplers);
        if (!samplerEntry) return TZC_OK;
        // A sampler has the slot of its first pair, and an array of them none.
        uint32_t& firstSlot = samplerEntry->stages[stage_].hwSamplerSlot;
        if (firstSlot == kUnassigned && samplerEntry->entry.binding.arraySize == 1)
            firstSlot = pair->mapping->hwSamplerSlot;
        TZC_TRY(joinPair(pair->sampler, samplerEntry, sampler, both->samplerIndex, pair->ordinal));
        // The slots of a pair of arrays are in this order too.
        return findLayers(&pair->privSamplers, pair->sampler.arraySize * pair->texture.arraySize,
                          [both](const NUR_Symbol* texture) { return texture == both; });
    }

    // ---- from the private entries back to their descriptors

    template <class Private>
    static TZC_ERR claim(std::span<Private*> entries, const TZC_PROG_VK_ENTRY& owner) {
        for (Private* entry : entries) {
            if (entry) TZC_TRY(giveData(*entry, owner.ordinal));
        }
        return TZC_OK;
    }

    template <class Entry>
    TZC_ERR claimTexture(Entry& entry) const {
        auto** samplers = entry.stages[stage_].privSamplers;
        TZC_TRY(
            claim(tableOf(samplers, samplers ? entry.entry.binding.arraySize : 0), entry.entry));
        TZC_PROG_VK_TEXTURE_CONSTS& consts = entry.consts;
        for (auto* values : {consts.levelBaseSize[stage_], consts.lodMinMax[stage_],
                             consts.levelsSamples[stage_]}) {
            TZC_TRY(claim(tableOf(values, 2), entry.entry));
        }
        return TZC_OK;
    }

    // The owner names only the first of its extra layers, and all of them are claimed. Without one
    // those at its binding are another owner's, since the stages may differ in what they have
    // there.
    TZC_ERR claimImage(TZC_PRIV_CONST_MAPPING* size, const TZC_PRIV_MEM_MAPPING* firstLayer,
                       const TZC_PROG_VK_ENTRY& owner) const {
        for (TZC_PRIV_MEM_MAPPING& memory : privMemoriesOf(sep_)) {
            if (firstLayer && isLayerOf(memory, owner.binding))
                TZC_TRY(giveData(memory, owner.ordinal));
        }
        return claim(tableOf(&size, 1), owner);
    }

    TZC_ERR claim(TZC_PROG_VK_DESCRIPTOR_SET& set) const {
        for (auto& entry : tableOf(set.combined, set.countOfCombined)) TZC_TRY(claimTexture(entry));
        for (auto& entry : tableOf(set.sampledTextures, set.countOfSampledTextures)) {
            const auto& stage = entry.stages[stage_];
            TZC_TRY(claimImage(stage.imageSize, stage.extraLayer, entry.entry));
        }
        for (auto& entry : tableOf(set.texelBuffers, set.countOfTexelBuffers)) {
            TZC_TRY(claim(tableOf(entry.levelBaseSize[stage_], 1), entry.entry));
        }
        for (auto& entry : tableOf(set.storages, set.countOfStorages)) {
            TZC_TRY(claimImage(entry.imageSize[stage_], entry.extraLayer[stage_], entry.entry));
        }
        for (auto& entry : tableOf(set.inputAttachments, set.countOfInputAttachments)) {
            TZC_TRY(claimTexture(entry));
            TZC_TRY(claimImage(entry.imageSize[stage_], entry.extraLayer[stage_], entry.entry));
        }
        return TZC_OK;
    }

    const NUR_Shader* shader_;
    uint32_t stage_;
    const TZC_HW_CONFIG* hw_;
    Sep& sep_;
    TZC_PROG_VK_MAPPING& vk_;
};

}  // namespace

// All stages take one step before any takes the next. The claims come last, because the other steps
// know a private entry by the symbol that it has borrowed, and a claim puts a number in its place.
TZC_ERR tzc::mapDescriptors(NUR_Shader* const* shaders, const TZC_HW_CONFIG* hw, Pep* pep) {
    for (const auto step :
         {&StageMapper::addBindings, &StageMapper::addPairs, &StageMapper::claimPrivateEntries}) {
        for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage) {
            if (shaders[stage]) TZC_TRY((StageMapper(shaders[stage], stage, hw, pep).*step)());
        }
    }
    return TZC_OK;
}
