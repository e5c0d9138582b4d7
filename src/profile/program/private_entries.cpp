/*
 * Fills pointers from a Vulkan resource to the private constants, layer memories and layer
 * samplers of one stage, and later writes the resource's ordinal back into those entries. The find
 * methods scan the stage's tables and match entries by the symbol they hold, so they must run
 * before giveOrdinals(), after which there is no symbol left to match. The pointers they hand out
 * lead into the tables of `sep_`, which must stay in place as long as the pointers are used.
 * Errors come only from allocating a sampler list and from giving an ordinal.
 */
#include "profile/program/private_entries.h"

#include "nur/res_alloc.h"
#include "nur/views.h"
#include "support/try.h"

using namespace tzc;

namespace {

// Null for an entry without a symbol, and for one that has its ordinal.
template <class Private>
const NUR_Symbol* symbolIn(const Private& entry) {
    // The flag is tested before the cast, because `data` points to a symbol only while it is
    // borrowed.
    return entry.dataIsBorrowed ? static_cast<const NUR_Symbol*>(entry.data) : nullptr;
}

bool isLayerOf(const TZC_PRIV_MEM_MAPPING& memory, const TZC_PROG_VK_BINDING& image) {
    return memory.privMemKind == TZC_PRIV_MEM_EXTRA_LAYER && isBoundAt(symbolIn(memory), image);
}

template <class Private>
TZC_ERR giveOrdinal(const TZC_PROG_VK_ENTRY& resource, std::span<Private* const> entries) {
    // A list may have null places, such as an array element whose layer has no sampler, or the
    // second value where only one was found.
    for (Private* entry : entries) {
        if (entry) TZC_TRY(giveData(*entry, resource.ordinal));
    }
    return TZC_OK;
}

}  // namespace

// ---- from a resource to its private entries

void PrivateEntries::findValues(const TZC_PROG_VK_BINDING& binding, TZC_PRIV_CONST_KIND kind,
                                std::span<TZC_PRIV_CONST_MAPPING*> found) const {
    // The first match goes to the front and each later one overwrites the back. Matches A, B, C
    // leave {A, C} with room for two, and {A} with room for one. Without a match nothing is
    // written, so the caller sets the pointers to null beforehand. `found` must not be empty.
    bool hasFirst = false;
    for (TZC_PRIV_CONST_MAPPING& value : privConstsOf(sep_)) {
        if (value.privConstKind != kind || !isBoundAt(symbolIn(value), binding)) continue;
        if (!std::exchange(hasFirst, true)) {
            found.front() = &value;
        } else if (found.size() > 1) {
            found.back() = &value;
        }
    }
}

void PrivateEntries::findTextureValues(const TZC_PROG_VK_BINDING& binding,
                                       TZC_PROG_VK_TEXTURE_CONSTS* found) const {
    findValues(binding, TZC_PRIV_CONST_SAMPLER_LEVEL_BASE_SIZE, found->levelBaseSize[stage_]);
    findValues(binding, TZC_PRIV_CONST_LOD_MIN_MAX, found->lodMinMax[stage_]);
    findValues(binding, TZC_PRIV_CONST_LEVELS_SAMPLES, found->levelsSamples[stage_]);
}

void PrivateEntries::findSizeAndLayer(const TZC_PROG_VK_BINDING& binding,
                                      TZC_PRIV_CONST_MAPPING** size,
                                      TZC_PRIV_MEM_MAPPING** firstLayer) const {
    findValues(binding, TZC_PRIV_CONST_IMAGE_LEVEL_BASE_SIZE, {size, 1});
    for (TZC_PRIV_MEM_MAPPING& memory : privMemoriesOf(sep_)) {
        // Keeps the earliest layer in table order, which requires that the caller passes in a null
        // pointer.
        if (!*firstLayer && isLayerOf(memory, binding)) *firstLayer = &memory;
    }
}

// A layer's sampler holds the symbol of the layer, and this leads to the texture that it serves.
template <class IsServed>
TZC_ERR PrivateEntries::listLayerSamplers(uint32_t slotCount, IsServed isServed,
                                          TZC_PRIV_SAMPLER_MAPPING*** found) const {
    // An existing list is kept and added to, so several calls may fill one list if they agree on
    // `slotCount`.
    if (!*found && !(*found = allocateOwned<TZC_PRIV_SAMPLER_MAPPING*>(slotCount))) {
        return TZC_ERR_OUT_OF_MEMORY;
    }
    for (TZC_PRIV_SAMPLER_MAPPING& sampler : privSamplersOf(sep_)) {
        const NUR_Symbol* layer = symbolIn(sampler);
        if (!layer || !isServed(symbolAt(shader_, layer->uniform->linkedSymbol))) continue;
        // The layer's slots start at its register, so slot 7 with register 5 is element 2. A slot
        // below the register wraps around to a huge unsigned number, which the next test drops
        // along with places past the end.
        const uint32_t place = sampler.target->hwSamplerSlot - layer->uniform->hwReg;
        if (place < slotCount) (*found)[place] = &sampler;
    }
    return TZC_OK;
}

TZC_ERR PrivateEntries::findLayerSamplers(const TZC_PROG_VK_BINDING& binding,
                                          TZC_PRIV_SAMPLER_MAPPING*** found) const {
    // Compares bindings and not symbols, so that different variables at one binding share its
    // list.
    const auto isBoundThere = [&](const NUR_Symbol* texture) {
        return isBoundAt(texture, binding);
    };
    return listLayerSamplers(binding.arraySize, isBoundThere, found);
}

TZC_ERR PrivateEntries::findLayerSamplersOfPair(const NUR_Symbol* pair, uint32_t slotCount,
                                                TZC_PRIV_SAMPLER_MAPPING*** found) const {
    const auto isPair = [pair](const NUR_Symbol* texture) { return texture == pair; };
    return listLayerSamplers(slotCount, isPair, found);
}

// ---- and back

template <class Entry>
TZC_ERR PrivateEntries::giveToTextureEntries(const Entry& texture) const {
    if (auto* const* samplers = texture.stages[stage_].privSamplers) {
        // The list has no length of its own: this must be the same count that findLayerSamplers()
        // allocated it with.
        const std::span layers(samplers, texture.entry.binding.arraySize);
        TZC_TRY(giveOrdinal<TZC_PRIV_SAMPLER_MAPPING>(texture.entry, layers));
    }
    const TZC_PROG_VK_TEXTURE_CONSTS& values = texture.consts;
    // Takes addresses to avoid copying the arrays; the row of this stage is what
    // findTextureValues() filled.
    for (const auto* ofOneKind : {&values.levelBaseSize, &values.lodMinMax, &values.levelsSamples})
        TZC_TRY(giveOrdinal<TZC_PRIV_CONST_MAPPING>(texture.entry, (*ofOneKind)[stage_]));
    return TZC_OK;
}

// The image names the first of its layers, and all of them get its ordinal.
TZC_ERR PrivateEntries::giveToImageEntries(const TZC_PROG_VK_ENTRY& image,
                                           TZC_PRIV_CONST_MAPPING* size,
                                           const TZC_PRIV_MEM_MAPPING* firstLayer) const {
    // Without a first one, any layers at this binding serve another resource: the layout may have a
    // texture there for the vertex stage, and a storage image for this one.
    if (firstLayer) {
        // Searches the table again instead of stepping on from the first layer, so the layers need
        // not be neighbours. Those that already have an ordinal no longer match.
        for (TZC_PRIV_MEM_MAPPING& memory : privMemoriesOf(sep_))
            if (isLayerOf(memory, image.binding)) TZC_TRY(giveData(memory, image.ordinal));
    }
    return size ? giveData(*size, image.ordinal) : TZC_OK;
}

// Stops at the first error, which leaves the remaining entries with their symbols.
TZC_ERR PrivateEntries::giveOrdinals(const TZC_PROG_VK_DESCRIPTOR_SET& set) const {
    for (const auto& texture : std::span(set.combined, set.countOfCombined))
        TZC_TRY(giveToTextureEntries(texture));
    for (const auto& texture : std::span(set.sampledTextures, set.countOfSampledTextures)) {
        const auto& stage = texture.stages[stage_];
        TZC_TRY(giveToImageEntries(texture.entry, stage.imageSize, stage.extraLayer));
    }
    for (const auto& buffer : std::span(set.texelBuffers, set.countOfTexelBuffers)) {
        // A texel buffer gets only the size of its first level, and the pointer is null where the
        // stage has no such value.
        if (auto* size = buffer.levelBaseSize[stage_][0])
            TZC_TRY(giveData(*size, buffer.entry.ordinal));
    }
    for (const auto& storage : std::span(set.storages, set.countOfStorages)) {
        TZC_TRY(giveToImageEntries(storage.entry, storage.imageSize[stage_],
                                   storage.extraLayer[stage_]));
    }
    for (const auto& input : std::span(set.inputAttachments, set.countOfInputAttachments)) {
        TZC_TRY(giveToTextureEntries(input));
        TZC_TRY(giveToImageEntries(input.entry, input.imageSize[stage_], input.extraLayer[stage_]));
    }
    return TZC_OK;
}
