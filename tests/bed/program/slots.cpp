/*
 * Finds out which texture and sampler each slot of one stage holds, going by the program's
 * profile, and checks on the way that the profile agrees with itself. bindTextures makes a Slots
 * for one call; its bind first enters the descriptors that fill slots by themselves and then the
 * sampler and texture pairs, all through write, which refuses a second name for a slot. The checks
 * of constants come after the pairs because they need the served_ set that bindPair fills. Last,
 * the textures that the code reads get their names from slots_. What does not fit is thrown as an
 * McError.
 */
#include "bed/program/slots.h"

#include <algorithm>
#include <set>
#include <span>

#include "bed/machine/machine.h"
#include "bed/nur/eval/state.h"
#include "bed/program/places.h"

namespace {

using Pep = TZC_PROGRAM_EXECUTABLE_PROFILE;

// A driver knows bindings and no variables.
class Slots {
  public:
    Slots(const Pep& pep, uint32_t stage, const NUR_Shader* source)
        : pep_(pep), stage_(stage), source_(source) {}

    void bind(std::map<uint32_t, Texture>& read) {
        for (const auto& set : std::span(pep_.vk.descriptorSets, pep_.vk.countOfDescriptorSets))
            bindWholes(set);
        for (const auto& pair : std::span(pep_.vk.pairs, pep_.vk.countOfPairs)) bindPair(pair);
        requireConstants();
        requireOrdinals();
        // Only slots that the code reads must be known. A slot that the profile fills and nobody
        // reads is passed over.
        for (auto& [slot, texture] : read) {
            if (!slots_.contains(slot))
                throw McError{"nobody says what slot " + std::to_string(slot) + " holds"};
            const auto& [name, sampler] = slots_.at(slot);
            // Texture "t" with sampler "s" becomes "t+s". A descriptor that is both was entered
            // twice under one name and keeps just that name, as does a texture without a sampler.
            texture.name = sampler.empty() || sampler == name ? name : name + "+" + sampler;
        }
    }

  private:
    std::string nameOf(const TZC_PROG_VK_BINDING& binding, uint32_t element) const {
        return evalDescriptorName(source_, static_cast<int32_t>(binding.set),
                                  static_cast<int32_t>(binding.binding), element);
    }

    // A texture that needs no sampler may lie where it has one.
    void write(uint32_t slot, const std::string& texture, const std::string& sampler) {
        // This makes the entry even if both names are empty, so the slot counts as known from here
        // on.
        Held& held = slots_[slot];
        const auto put = [slot](std::string& place, const std::string& name) {
            // Saying the same again is fine, and an empty name neither clashes nor erases. A slot
            // may thus get "t" alone first, and "t" with "s" later.
            if (!place.empty() && !name.empty() && place != name)
                throw McError{"slot " + std::to_string(slot) + " gets " + place + " and " + name};
            if (!name.empty()) place = name;
        };
        put(held.texture, texture);
        put(held.sampler, sampler);
    }

    void bindWholes(const TZC_PROG_VK_DESCRIPTOR_SET& set) {
        const auto isUsed = [&](const TZC_PROG_VK_ENTRY& entry) {
            // Bit n stands for stage n: a mask of 0b10 means that stage 1 uses the entry and stage
            // 0 does not.
            return (entry.activeStageMask >> stage_ & 1) != 0;
        };
        // Slot i of the run gets element i of the binding, as texture and as sampler alike.
        const auto writeAll = [&](const TZC_PROG_VK_ENTRY& entry, uint32_t slot, uint32_t count) {
            for (uint32_t i = 0; i < count; ++i)
                write(slot + i, nameOf(entry.binding, i), nameOf(entry.binding, i));
        };
        for (const auto& entry : std::span(set.combined, set.countOfCombined)) {
            if (isUsed(entry.entry))
                writeAll(entry.entry, entry.stages[stage_].sampler.hwSamplerSlot,
                         entry.stages[stage_].sampler.slotCount);
        }
        for (const auto& entry : std::span(set.inputAttachments, set.countOfInputAttachments)) {
            const TZC_UAV_MAPPING& uav = entry.stages[stage_].uav;
            // An input attachment takes slots only if it is addressed by slot, and only then is
            // its location looked at, whose register range is the number of slots.
            if (isUsed(entry.entry) && uav.addrSourceKind == TZC_UAV_ADDR_SLOT)
                writeAll(entry.entry, uav.hwSlot, uav.addr.location->hwRegRange);
        }
        for (const auto& entry : std::span(set.texelBuffers, set.countOfTexelBuffers)) {
            const auto& texture = entry.stages[stage_].texture;
            // In other modes a texel buffer takes no sampler slot, so there is nothing to enter.
            if (isUsed(entry.entry) && texture.mode == TZC_TEXEL_BUFFER_IN_SAMPLER)
                writeAll(entry.entry, texture.sampler.hwSamplerSlot, texture.sampler.slotCount);
        }
    }

    void bindPair(const TZC_PROG_VK_SAMPLER_TEXTURE_PAIR& pair) {
        const TZC_SAMPLER_MAPPING_TABLE& table = pep_.stages[stage_].samplerMapping;
        const auto mappings = std::span(table.samplerMappings, table.countOfSamplerMapping);
        // The pair does not say which stage it is for. It is this one's if its mapping points into
        // this stage's own table of samplers.
        if (!pair.mapping || pair.mapping < mappings.data() ||
            pair.mapping >= mappings.data() + mappings.size())
            return;  // another stage's
        // A sampler that is no array also records a slot itself, which must be that of the first
        // pair met in this stage. Later pairs of the same sampler may lie elsewhere, so insert
        // lets just the first one be compared.
        if (pair.sampler.entry && pair.sampler.entry->entry.binding.arraySize == 1 &&
            paired_.insert(pair.sampler.entry).second &&
            pair.sampler.entry->stages[stage_].hwSamplerSlot != pair.mapping->hwSamplerSlot)
            throw McError{"a sampler that does not know its first slot"};
        // A texture without a sampler still needs one round of the loop to be entered.
        const uint32_t samplerCount = pair.sampler.entry ? pair.sampler.arraySize : 1;
        for (uint32_t j = 0; j < samplerCount; ++j) {
            for (uint32_t i = 0; i < pair.texture.arraySize; ++i) {
                // Mappings run through all textures for one sampler before the next sampler
                // begins. With 2 samplers and 3 textures, sampler 1 with texture 2 is at 1 * 3 + 2
                // = 5.
                const TZC_SAMPLER_MAPPING& mapping = pair.mapping[j * pair.texture.arraySize + i];
                // Noted before the test for a slot, since constants can belong to a sampler that
                // got none.
                served_.insert(mapping.samplerIndex);
                if (mapping.hwSamplerSlot == UINT32_MAX) continue;
                // A pair may begin in the midst of an array: with arrayIndex 2, step 1 is element
                // 3 of the binding.
                write(mapping.hwSamplerSlot,
                      nameOf(pair.texture.entry->entry.binding, pair.texture.arrayIndex + i),
                      pair.sampler.entry
                          ? nameOf(pair.sampler.entry->entry.binding, pair.sampler.arrayIndex + j)
                          : "");
            }
        }
    }

    // Each belongs to a texture that the tables name.
    void requireConstants() const {
        const TZC_STATIC_PRIV_MAPPING_TABLE& table = pep_.stages[stage_].staticPrivMapping;
        // Must be taken by reference, because isNamed compares the address of the entry with the
        // pointers in the tables.
        for (const auto& entry :
             std::span(table.privConstantMappings, table.countOfPrivConstantMapping)) {
            const bool isOfTexture =
                entry.privConstKind == TZC_PRIV_CONST_SAMPLER_LEVEL_BASE_SIZE ||
                entry.privConstKind == TZC_PRIV_CONST_LOD_MIN_MAX ||
                entry.privConstKind == TZC_PRIV_CONST_LEVELS_SAMPLES;
            // There are two ways to be named: by the index of a sampler that some pair serves, or
            // by a pointer in the entry of a descriptor.
            if (isOfTexture && !served_.contains(entry.privConstIndex) && !isNamed(&entry))
                throw McError{"a constant of a texture that nobody names"};
        }
    }

    bool isNamed(const TZC_PRIV_CONST_MAPPING* constant) const {
        const auto names = [&](const auto& both, const TZC_PROG_VK_ENTRY& owner) {
            // The pointer alone is not enough, the constant must also belong to the owner's
            // ordinal.
            return (both[0] == constant || both[1] == constant) &&
                   belongsTo(*constant, owner.ordinal);
        };
        const auto hasIt = [&](const auto& entry) {
            const TZC_PROG_VK_TEXTURE_CONSTS& all = entry.consts;
            return names(all.levelBaseSize[stage_], entry.entry) ||
                   names(all.lodMinMax[stage_], entry.entry) ||
                   names(all.levelsSamples[stage_], entry.entry);
        };
        for (const auto& set : std::span(pep_.vk.descriptorSets, pep_.vk.countOfDescriptorSets)) {
            for (const auto& entry : std::span(set.combined, set.countOfCombined))
                if (hasIt(entry)) return true;
            for (const auto& entry : std::span(set.inputAttachments, set.countOfInputAttachments))
                if (hasIt(entry)) return true;
            // Of the three kinds, a texel buffer's entry is asked only for the base size.
            for (const auto& entry : std::span(set.texelBuffers, set.countOfTexelBuffers))
                if (names(entry.levelBaseSize[stage_], entry.entry)) return true;
        }
        return false;
    }

    // By which tables and private entries name each other.
    void requireOrdinals() const {
        const auto require = [](bool isRight) {
            if (!isRight) throw McError{"an entry that has another's number"};
        };
        const auto count = [&](const auto* entries, uint32_t size) {
            for (uint32_t i = 0; i < size; ++i) {
                // Ordinals count from 0 anew in each list of each set.
                require(entries[i].entry.ordinal == i);
                // A stage may be active only where the binding is declared for it: active 0b11
                // with declared 0b01 leaves 0b10 and throws.
                require(!(entries[i].entry.activeStageMask & ~entries[i].entry.stageMask));
            }
        };
        for (const auto& set : std::span(pep_.vk.descriptorSets, pep_.vk.countOfDescriptorSets)) {
            count(set.combined, set.countOfCombined);
            count(set.samplers, set.countOfSamplers);
            count(set.sampledTextures, set.countOfSampledTextures);
            count(set.texelBuffers, set.countOfTexelBuffers);
            count(set.inputAttachments, set.countOfInputAttachments);
            count(set.storages, set.countOfStorages);
            count(set.uniformBuffers, set.countOfUniformBuffers);
        }
        // The way back: an entry that a pair points to must list that pair in at least one stage.
        // A missing entry has nothing to list and passes.
        const auto lists = [](const auto* entry, uint32_t ordinal) {
            return !entry ||
                   (entry->isPaired && std::ranges::any_of(entry->stages, [&](const auto& stage) {
                        const std::span all(stage.pairs.ordinals, stage.pairs.count);
                        return std::ranges::count(all, ordinal) != 0;
                    }));
        };
        for (uint32_t i = 0; i < pep_.vk.countOfPairs; ++i) {
            const TZC_PROG_VK_SAMPLER_TEXTURE_PAIR& pair = pep_.vk.pairs[i];
            // Pairs are numbered through the whole profile and not by set, and these checks look
            // at all stages, not just at stage_.
            require(pair.ordinal == i && pair.isUsed);
            require(lists(pair.texture.entry, i) && lists(pair.sampler.entry, i));
        }
    }

    // Held by reference, so the profile has to outlive this object, which bindTextures keeps for
    // one call only.
    const Pep& pep_;
    uint32_t stage_;
    const NUR_Shader* source_;
    struct Held {
        std::string texture, sampler;
    };
    std::map<uint32_t, Held> slots_;
    // Samplers whose first pair in this stage has been compared with the slot they record.
    std::set<const TZC_PROG_VK_SAMPLER_ENTRY*> paired_;
    std::set<uint32_t> served_;  // entries of the stage's samplers that have a pair
};

}  // namespace

void bindTextures(const Pep& pep, uint32_t stage, const NUR_Shader* source,
                  std::map<uint32_t, Texture>& read) {
    Slots(pep, stage, source).bind(read);
}
