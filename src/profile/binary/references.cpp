// What the reader has left in place of an entry, and how the entry is found:
//
//     of a table of I/O or samplers       a copy with its index in the table: all bytes must agree
//     private (TZC_PRIV_*)                a copy, with pointers to other copies: by keyOf()
//     the texture or sampler of a pair    a stub that has only the binding: by that
#include "profile/binary/references.h"

#include <tuple>

namespace tzc {
namespace {

// The entry at `index`, if `copy` is its copy and `count` entries begin there. Both records were
// zeroed before they were read.
template <class Entry>
bool restore(Entry*& copy, Entry* entries, uint32_t size, uint32_t index, uint64_t count) {
    if (index >= size || count > size - index ||
        std::memcmp(copy, &entries[index], sizeof(Entry)) != 0)
        return false;
    copy = &entries[index];
    return true;
}

template <class Variable>
bool restoreVariables(std::span<Variable> variables, const TZC_IO_MAPPING_TABLE& table) {
    return std::ranges::all_of(variables, [&table](Variable& variable) {
        return !variable.mapping ||
               restore(variable.mapping, table.ioRegMappings, table.countOfIoRegMapping,
                       variable.mapping->ioIndex, variable.countOfLocations);
    });
}

// ---- private entries, each of which has a place of its own

auto keyOf(const TZC_PRIV_CONST_MAPPING& value) {
    const bool isInRegisters =
        value.locationKind == TZC_PRIV_LOCATION_SUB_ARRAY && value.location.subArray;
    return std::tuple(value.privConstKind, value.privConstIndex,
                      isInRegisters ? value.location.subArray->startIdx : kUnassigned);
}
auto keyOf(const TZC_PRIV_MEM_MAPPING& memory) {
    return std::tuple(memory.privMemKind, memory.privMemIndex,
                      memory.uav ? memory.uav->uavIndex : kUnassigned);
}
auto keyOf(const TZC_PRIV_SAMPLER_MAPPING& sampler) {
    return std::tuple(sampler.privKind, sampler.privIndex,
                      sampler.target ? sampler.target->samplerIndex : kUnassigned);
}

template <class Private>
void restorePrivate(Private*& copy, std::span<Private> entries) {
    if (!copy) return;
    const auto found = std::ranges::find_if(
        entries, [&](const Private& entry) { return keyOf(entry) == keyOf(*copy); });
    if (found != entries.end()) copy = &*found;
}

void restoreSamplers(TZC_PRIV_SAMPLER_MAPPING** samplers, uint64_t count, const Sep& sep) {
    for (uint64_t i = 0; samplers && i < count; ++i)
        restorePrivate(samplers[i], privSamplersOf(sep));
}

void restoreValues(TZC_PROG_VK_TEXTURE_CONSTS& consts, uint32_t stage, const Sep& sep) {
    for (auto* values :
         {consts.levelBaseSize[stage], consts.lodMinMax[stage], consts.levelsSamples[stage]}) {
        restorePrivate(values[0], privConstsOf(sep));
        restorePrivate(values[1], privConstsOf(sep));
    }
}

void restorePrivates(TZC_PROG_VK_DESCRIPTOR_SET& set, uint32_t stage, const Sep& sep) {
    for (auto& entry : std::span(set.combined, set.countOfCombined)) {
        restoreValues(entry.consts, stage, sep);
        restoreSamplers(entry.stages[stage].privSamplers, entry.entry.binding.arraySize, sep);
    }
    for (auto& entry : std::span(set.sampledTextures, set.countOfSampledTextures)) {
        restorePrivate(entry.stages[stage].imageSize, privConstsOf(sep));
        restorePrivate(entry.stages[stage].extraLayer, privMemoriesOf(sep));
    }
    // Texel buffers have no extra layer, which private samplers are for.
    for (auto& entry : std::span(set.texelBuffers, set.countOfTexelBuffers)) {
        restorePrivate(entry.levelBaseSize[stage][0], privConstsOf(sep));
        restorePrivate(entry.levelBaseSize[stage][1], privConstsOf(sep));
    }
    for (auto& entry : std::span(set.inputAttachments, set.countOfInputAttachments)) {
        restoreValues(entry.consts, stage, sep);
        restoreSamplers(entry.stages[stage].privSamplers, entry.entry.binding.arraySize, sep);
        restorePrivate(entry.imageSize[stage], privConstsOf(sep));
        restorePrivate(entry.extraLayer[stage], privMemoriesOf(sep));
    }
    for (auto& entry : std::span(set.storages, set.countOfStorages)) {
        restorePrivate(entry.imageSize[stage], privConstsOf(sep));
        restorePrivate(entry.extraLayer[stage], privMemoriesOf(sep));
    }
}

// ---- pairs of a texture and a sampler

template <class Entry>
bool restoreSide(Entry*& stub, const TZC_PROG_VK_MAPPING& vk,
                 Entry* TZC_PROG_VK_DESCRIPTOR_SET::*table,
                 uint32_t TZC_PROG_VK_DESCRIPTOR_SET::*count) {
    const TZC_PROG_VK_BINDING& binding = stub->entry.binding;
    if (binding.set >= vk.countOfDescriptorSets) return false;
    const TZC_PROG_VK_DESCRIPTOR_SET& set = vk.descriptorSets[binding.set];
    for (Entry& entry : std::span(set.*table, set.*count)) {
        if (std::memcmp(&entry.entry.binding, &binding, sizeof binding) != 0) continue;
        stub = &entry;
        return true;
    }
    return false;
}

// Each pair belongs to the stage in whose list its texture has it.
uint32_t stageOf(const TZC_PROG_VK_SAMPLER_TEXTURE_PAIR& pair) {
    const auto& stages = pair.texture.entry->stages;
    return std::ranges::find_if(stages,
                                [&pair](const auto& stage) {
                                    const std::span all(stage.pairs.ordinals, stage.pairs.count);
                                    return std::ranges::count(all, pair.ordinal) != 0;
                                }) -
           std::begin(stages);
}

bool restorePair(TZC_PROG_VK_SAMPLER_TEXTURE_PAIR& pair, Pep& pep) {
    using Set = TZC_PROG_VK_DESCRIPTOR_SET;
    if (!pair.mapping || !pair.texture.entry ||
        !restoreSide(pair.texture.entry, pep.vk, &Set::sampledTextures,
                     &Set::countOfSampledTextures) ||
        (pair.sampler.entry &&
         !restoreSide(pair.sampler.entry, pep.vk, &Set::samplers, &Set::countOfSamplers))) {
        return false;
    }
    const uint32_t stage = stageOf(pair);
    if (stage == TZC_PEP_STAGE_COUNT) return false;
    const Sep& sep = pep.stages[stage];
    const uint64_t count =
        uint64_t{pair.sampler.entry ? pair.sampler.arraySize : 1} * pair.texture.arraySize;
    if (!restore(pair.mapping, sep.samplerMapping.samplerMappings,
                 sep.samplerMapping.countOfSamplerMapping, pair.mapping->samplerIndex, count)) {
        return false;
    }
    if (!pair.sampler.entry) return true;
    restoreSamplers(pair.privSamplers, count, sep);
    // A sampler has the slot of its first pair, and an array of them none.
    uint32_t& firstSlot = pair.sampler.entry->stages[stage].hwSamplerSlot;
    if (firstSlot == kUnassigned && pair.sampler.entry->entry.binding.arraySize == 1)
        firstSlot = pair.mapping->hwSamplerSlot;
    return true;
}

bool restoreDescriptors(Pep& pep) {
    for (auto& set : std::span(pep.vk.descriptorSets, pep.vk.countOfDescriptorSets)) {
        for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage)
            restorePrivates(set, stage, pep.stages[stage]);
        // The stored form leaves these slots out, and restorePair() finds them again.
        for (auto& sampler : std::span(set.samplers, set.countOfSamplers))
            for (auto& stage : sampler.stages) stage.hwSamplerSlot = kUnassigned;
    }
    return std::ranges::all_of(std::span(pep.vk.pairs, pep.vk.countOfPairs),
                               [&pep](auto& pair) { return restorePair(pair, pep); });
}

}  // namespace

bool restoreReferences(Pep& pep) {
    return restoreVariables(std::span(pep.attributes, pep.countOfAttributes),
                            pep.stages[TZC_PEP_STAGE_VERTEX].inputMapping.perVertex) &&
           restoreVariables(std::span(pep.fragOutputs, pep.countOfFragOutputs),
                            pep.stages[TZC_PEP_STAGE_FRAGMENT].outputMapping.perVertex) &&
           (pep.clientKind != TZC_PEP_CLIENT_VK || restoreDescriptors(pep));
}

}  // namespace tzc
