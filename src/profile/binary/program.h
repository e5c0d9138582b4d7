// The stored form of a program's profile. Each describe() names the fields of a record in their
// order in the stream, and both writes and reads them: `io` is a ProfileWriter or a ProfileReader,
// and io.h explains its words. So a field that is added, or moved, makes all files that exist
// unreadable.
//
// The stream has copies of what pointers to other entries lead to. After it is read,
// restoreReferences() leads these pointers back to the entries themselves.
#pragma once

#include "profile/binary/references.h"
#include "profile/binary/stage.h"
#include "profile/program/record.h"

namespace tzc {

// ---- attributes and fragment outputs

template <class Io, class Entry>
void describeVariable(Io& io, Entry& entry, uint32_t& wordBehindName) {
    io.words(entry.type, entry.componentFlags);
    io.name(entry.name, entry.nameLength);
    // The caller picks this field: arrayLength for an attribute, reserved for a fragment output.
    // Both have the same place in the stream.
    io.words(wordBehindName, entry.ordinal);
    // On reading this is a copy. restoreReferences() swaps it for the entry at its ioIndex in the
    // stage's perVertex table, and fails unless the bytes agree and countOfLocations entries begin
    // there.
    io.optional(entry.mapping, kByType);
    io.wordTable(entry.locations, entry.countOfLocations);
    io.words(entry.countOfValidLocations, entry.validLocationMask);
    // check() does nothing in the writer, so the bound is tested on reading alone: with 3
    // locations, a stored count of 4 fails the read.
    io.check(entry.countOfValidLocations <= entry.countOfLocations);
}

template <class Io>
void describe(Io& io, TZC_PROG_ATTRIBUTE_ENTRY& entry) {
    describeVariable(io, entry, entry.arrayLength);
}

template <class Io>
void describe(Io& io, TZC_PROG_FRAGOUT_ENTRY& entry) {
    describeVariable(io, entry, entry.reserved);
}

// ---- OpenGL. No compile makes these tables: they are only read, and saved again. Nobody knows
// what is called `word` or `words`.

template <class Io>
void describe(Io& io, TZC_PROG_GL_ITEM& item) {
    io.block(item.words);
    // The kind has to come before what it selects. The reader branches on the value it has just
    // read and the writer on the one in the record, so both take the same path.
    io.words(item.kind);
    if (item.kind == TZC_PROG_GL_ITEM_CONSTANTS) io.optional(item.constants, kByType);
    if (item.kind == TZC_PROG_GL_ITEM_SAMPLER) io.optional(item.sampler, kByType);
}

// The part that a uniform shares with a block member. A member's uniform ends here, without the
// lastWords that describe() adds for a uniform of its own.
template <class Io>
void describeUniform(Io& io, TZC_PROG_GL_UNIFORM& uniform) {
    io.words(uniform.word);
    io.name(uniform.name, uniform.nameLength);
    io.block(uniform.words);
    for (auto& stage : uniform.stages) io.table(stage.items, stage.countOfItems, kByType);
}

template <class Io>
void describe(Io& io, TZC_PROG_GL_UNIFORM& uniform) {
    describeUniform(io, uniform);
    io.block(uniform.lastWords);
}

// The stream has the last word twice.
template <class Io>
void describe(Io& io, TZC_PROG_GL_BLOCK_MEMBER& member) {
    describeUniform(io, member.uniform);
    io.block(member.words);
    // On reading, this fills words[2] again, so the second copy is the one that stays.
    io.words(member.words[2]);
}

template <class Io>
void describe(Io& io, TZC_PROG_GL_BLOCK& block) {
    io.table(block.members, block.countOfMembers, kByType);
    // There is no flag: a null value is written as one zero word, and the reader makes a record
    // for it, so null comes back as a pointer to 0.
    io.records(block.value, 1, [](Io& io, uint32_t& value) { io.words(value); });
    io.block(block.words);
    io.block(block.lastWords);
}

template <class Io>
void describe(Io& io, TZC_PROG_GL_INTERFACE& entry) {
    io.words(entry.word);
    io.name(entry.name, entry.nameLength);
    io.block(entry.words);
    io.words(entry.kind);
    // An entry of any other kind ends after its kind, and lastWords are stored for the first kind
    // only.
    if (entry.kind == TZC_PROG_GL_INTERFACE_IO) {
        io.optional(entry.io, kByType);
        io.block(entry.lastWords);
    } else if (entry.kind == TZC_PROG_GL_INTERFACE_UAV) {
        io.optional(entry.uav, kByType);
    }
}

template <class Io>
void describe(Io& io, TZC_PROG_GL_MAPPING& gl) {
    // The reader compares the four letters of a tag and fails if they differ, so a read that has
    // slipped out of step is noticed here or at the closing tag.
    io.tag("GLMS");
    io.table(gl.uniforms, gl.countOfUniforms, kByType);
    io.block(gl.uniformWords);
    io.table(gl.blocks, gl.countOfBlocks, kByType);
    io.words(gl.blockWord);
    io.table(gl.interfaces, gl.countOfInterfaces, kByType);
    io.block(gl.interfaceWords);
    io.tag("GLME");
}

// ---- Vulkan: the parts of entries

// A pointer that the stream has no flag for: a record of kind 0 stands for null.
template <class Io, class Record>
void describeReference(Io& io, Record*& record, uint32_t Record::*kind) {
    // For null the writer describes a zeroed record. The reader always makes a record, as it
    // learns only from the kind inside whether there was one.
    io.records(record, 1, kByType);
    if constexpr (Io::kReads) {
        // Only the pointer is dropped; the block stays on the chain of loaded blocks. The test for
        // null is needed because a failed read may have made no record.
        if (record && record->*kind == 0) record = nullptr;
    }
}

template <class Io>
void describeSamplers(Io& io, TZC_PRIV_SAMPLER_MAPPING**& samplers, uint64_t count) {
    // A null list and a count of 0 are both stored as a flag of 0, with nothing behind it.
    uint32_t areThere = samplers && count;
    io.words(areThere);
    if (!areThere) return;
    // The count is not stored here. Both ends take it from array sizes that come earlier in the
    // record, so these must be read before this call.
    io.records(samplers, count, [](Io& io, TZC_PRIV_SAMPLER_MAPPING*& sampler) {
        describeReference(io, sampler, &TZC_PRIV_SAMPLER_MAPPING::privKind);
    });
}

template <class Io, class Entry>
void describeMasks(Io& io, Entry& entry) {
    // The array size serves as the count. Null masks are written as zeros: an array of 3 without
    // masks stores three zero words and comes back with three masks of 0.
    io.records(entry.resOpMasks, entry.entry.binding.arraySize,
               [](Io& io, uint32_t& mask) { io.words(mask); });
    // The array size is their count, which must not outlast a failure to read them.
    if (Io::kReads && !entry.resOpMasks) entry.entry.binding.arraySize = 0;
}

template <class Io>
void describeValues(Io& io, TZC_PRIV_CONST_MAPPING* (&values)[TZC_PEP_STAGE_COUNT][2]) {
    // The rows are taken as one flat list, so values[stage][column] has bit 2 * stage + column of
    // the mask: values[1][0] has bit 2. All bits must fit the one 32-bit mask.
    io.masked(
        std::span(reinterpret_cast<TZC_PRIV_CONST_MAPPING**>(values), 2 * TZC_PEP_STAGE_COUNT),
        kByType);
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_TEXTURE_CONSTS& consts) {
    describeValues(io, consts.levelBaseSize);
    describeValues(io, consts.lodMinMax);
    describeValues(io, consts.levelsSamples);
}

template <class Io, class Entry>
void describeImageValues(Io& io, Entry& entry) {
    // Here the mask has one bit for each stage.
    io.masked(std::span<TZC_PRIV_CONST_MAPPING*>(entry.imageSize), kByType);
    io.masked(std::span<TZC_PRIV_MEM_MAPPING*>(entry.extraLayer), kByType);
}

// ---- Vulkan: entries

template <class Io>
void describe(Io& io, TZC_PROG_VK_COMBINED_ENTRY& entry) {
    // This comes first because the array size in its binding tells describeMasks() and
    // describeSamplers() how many records to expect.
    io.block(entry.entry);
    describe(io, entry.consts);
    describeMasks(io, entry);
    for (auto& stage : entry.stages) {
        describe(io, stage.sampler);
        describeSamplers(io, stage.privSamplers, entry.entry.binding.arraySize);
        describe(io, stage.resource);
        for (auto& list : stage.reservedLists) io.wordTable(list.ordinals, list.count);
    }
    // For each stage an index into the set's sampledTextures. That table comes later in the
    // stream, so ordinalsHold() tests the indices once the whole mapping is read.
    io.block(entry.sampledTextures);
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_SAMPLER_ENTRY& entry) {
    io.block(entry.entry);
    describeMasks(io, entry);
    io.words(entry.isPaired);
    // The ordinals lead into the table of pairs. A stage's hwSamplerSlot is not stored:
    // restoreDescriptors() sets it to kUnassigned, and restorePair() may then take it from a pair.
    for (auto& stage : entry.stages) io.wordTable(stage.pairs.ordinals, stage.pairs.count);
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_SAMPLED_TEXTURE_ENTRY& entry) {
    io.block(entry.entry);
    describeMasks(io, entry);
    io.words(entry.isPaired);
    for (auto& stage : entry.stages) {
        // The two types keep their kind in fields of different names, so each call says which one
        // marks null.
        describeReference(io, stage.imageSize, &TZC_PRIV_CONST_MAPPING::privConstKind);
        describeReference(io, stage.extraLayer, &TZC_PRIV_MEM_MAPPING::privMemKind);
        describe(io, stage.uav);
        io.wordTable(stage.pairs.ordinals, stage.pairs.count);
    }
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_TEXEL_BUFFER_ENTRY& entry) {
    io.block(entry.entry);
    describeValues(io, entry.levelBaseSize);
    io.words(entry.texelFormat);
    describeMasks(io, entry);
    for (auto& stage : entry.stages) {
        io.words(stage.kind);
        if (stage.kind == TZC_TEXEL_BUFFER_RESOURCE) describe(io, stage.resource);
        // Only a texture has a mode, a place and private samplers. A stage of any other kind ends
        // here.
        if (stage.kind != TZC_TEXEL_BUFFER_TEXTURE) continue;
        io.words(stage.texture.mode);
        if (stage.texture.mode == TZC_TEXEL_BUFFER_IN_SAMPLER) {
            describe(io, stage.texture.sampler);
        } else {
            // A null location is written as a zeroed record, without a flag, and so comes back as
            // a record.
            io.records(stage.texture.location, 1, kByType);
        }
        describeSamplers(io, stage.privSamplers, entry.entry.binding.arraySize);
    }
}

// Of all that has a TZC_UAV_MAPPING, only input attachments may lie in sampler slots. A file does
// not say in how many.
inline void describeSlots(ProfileWriter&, TZC_UAV_MAPPING&, uint32_t) {}
inline void describeSlots(ProfileReader& io, TZC_UAV_MAPPING& uav, uint32_t arraySize) {
    // describe() stores nothing behind this kind of address, so the reader makes the location
    // itself. After an earlier failure allocate() returns false, and the location is not touched.
    if (uav.addrSourceKind != TZC_UAV_ADDR_SLOT || !io.allocate(uav.addr.location, 1)) return;
    tzcSEP_InitializeConstHwLocation(uav.addr.location);
    // The range covers the whole array: an array of 4 gets a range of 4.
    uav.addr.location->hwRegRange = arraySize;
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_INPUT_ATTACHMENT_ENTRY& entry) {
    io.block(entry.entry);
    describeImageValues(io, entry);
    describe(io, entry.consts);
    // The flag lets an entry without masks keep its array size. describeMasks() would set that to
    // 0 on reading if it got no masks, and here it is then not called.
    uint32_t hasMasks = entry.resOpMasks && entry.entry.binding.arraySize;
    io.words(hasMasks);
    if (hasMasks) describeMasks(io, entry);
    for (auto& stage : entry.stages) {
        describe(io, stage.uav);
        // This must follow describe(), which reads the addrSourceKind that it tests.
        describeSlots(io, stage.uav, entry.entry.binding.arraySize);
        describeSamplers(io, stage.privSamplers, entry.entry.binding.arraySize);
    }
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_STORAGE_ENTRY& entry) {
    io.block(entry.entry);
    describeImageValues(io, entry);
    for (TZC_UAV_MAPPING& uav : entry.uavs) describe(io, uav);
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_UNIFORM_BUFFER_ENTRY& entry) {
    io.block(entry.entry);
    for (TZC_CONST_HW_LOCATION& location : entry.locations) describe(io, location);
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_DESCRIPTOR_SET& set) {
    io.table(set.combined, set.countOfCombined, kByType);
    io.table(set.samplers, set.countOfSamplers, kByType);
    io.table(set.sampledTextures, set.countOfSampledTextures, kByType);
    io.table(set.texelBuffers, set.countOfTexelBuffers, kByType);
    io.table(set.inputAttachments, set.countOfInputAttachments, kByType);
    io.table(set.storages, set.countOfStorages, kByType);
    io.table(set.uniformBuffers, set.countOfUniformBuffers, kByType);
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_PUSH_CONSTANT_ENTRY& entry) {
    io.words(entry.offset, entry.size, entry.stageMask, entry.activeStageMask);
    for (TZC_CONST_HW_LOCATION& location : entry.locations) describe(io, location);
}

// Of the entry only the binding is kept, by which it is found again.
template <class Io, class Side>
void describeSide(Io& io, Side& side) {
    TZC_PROG_VK_BINDING binding = side.entry ? side.entry->entry.binding : TZC_PROG_VK_BINDING{};
    uint32_t isThere = side.entry != nullptr;
    io.words(isThere);
    if (isThere) io.block(binding);
    if constexpr (Io::kReads) {
        // The stub is zeroed except for the binding. restoreSide() compares that with the entries
        // of the set it names, and then leads the pointer to the real entry.
        if (isThere && io.allocate(side.entry, 1)) side.entry->entry.binding = binding;
    }
    io.words(side.arrayIndex, side.arraySize);
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_SAMPLER_TEXTURE_PAIR& pair) {
    io.words(pair.ordinal, pair.isUsed);
    describeSide(io, pair.texture);
    describeSide(io, pair.sampler);
    io.optional(pair.mapping, kByType);
    // The product is taken in 64 bits: 65536 samplers by 65536 textures would be 0 in 32 bits, and
    // the reader would then expect no samplers at all.
    describeSamplers(io, pair.privSamplers,
                     uint64_t{pair.sampler.arraySize} * pair.texture.arraySize);
}

// Whether the ordinals that lead from one table to another name entries.
inline bool ordinalsHold(const TZC_PROG_VK_MAPPING& vk) {
    const auto namesPairs = [&](const auto& entry) {
        return std::ranges::all_of(entry.stages, [&](const auto& stage) {
            // An empty list passes. With 5 pairs, ordinals 0 to 4 pass and 5 fails.
            return std::ranges::all_of(std::span(stage.pairs.ordinals, stage.pairs.count),
                                       [&](uint32_t ordinal) { return ordinal < vk.countOfPairs; });
        });
    };
    for (const auto& set : std::span(vk.descriptorSets, vk.countOfDescriptorSets)) {
        if (!std::ranges::all_of(std::span(set.samplers, set.countOfSamplers), namesPairs) ||
            !std::ranges::all_of(std::span(set.sampledTextures, set.countOfSampledTextures),
                                 namesPairs)) {
            return false;
        }
        for (const auto& entry : std::span(set.combined, set.countOfCombined)) {
            for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage) {
                const uint32_t texture = entry.sampledTextures[stage];
                // Only stages in the entry's mask are tested, and kUnassigned stands for no
                // texture.
                if (entry.entry.stageMask >> stage & 1 && texture != kUnassigned &&
                    texture >= set.countOfSampledTextures) {
                    return false;
                }
            }
        }
    }
    return true;
}

template <class Io>
void describe(Io& io, TZC_PROG_VK_MAPPING& vk) {
    io.tag("VKMS");
    io.table(vk.descriptorSets, vk.countOfDescriptorSets, kByType);
    io.table(vk.pushConstants, vk.countOfPushConstants, kByType);
    io.table(vk.pairs, vk.countOfPairs, kByType);
    // The ordinals lead from the sets to the pairs, so this waits for both tables. After a failed
    // read it still runs, over tables whose count is 0 if they got no memory.
    if constexpr (Io::kReads) io.check(ordinalsHold(vk));
    io.tag("VKME");
}

// ---- the profiles

template <class Io>
void describe(Io& io, Pep& pep) {
    // What is read for the program itself goes on its own chain. Each stage switches to a chain of
    // its own and then puts this one back, so the tables behind the stages belong to the program
    // again.
    io.ownBlocksFrom(&pep.loadedBlocks);
    io.tag("PEPS");
    io.words(pep.clientKind);
    for (Sep& sep : pep.stages) describe(io, sep);

    io.tag("PATS");
    io.table(pep.attributes, pep.countOfAttributes, kByType);
    io.words(pep.longestAttributeName);
    for (const auto& attribute : std::span(pep.attributes, pep.countOfAttributes)) {
        // Lengths leave out the closing zero: if the longest is 8, a name of 9 letters fails.
        io.check(attribute.nameLength <= pep.longestAttributeName);
    }
    io.tag("PATE");
    io.tag("PFOS");
    io.table(pep.fragOutputs, pep.countOfFragOutputs, kByType);
    io.tag("PFOE");

    // For any other client kind no mapping is stored, and PEPE follows at once.
    if (pep.clientKind == TZC_PEP_CLIENT_GL) describe(io, pep.gl);
    if (pep.clientKind == TZC_PEP_CLIENT_VK) describe(io, pep.vk);
    io.tag("PEPE");
    // References are restored only after a complete read, since this compares copies with the
    // stages' tables. After a failure the check is passed over, and the failure stays.
    if constexpr (Io::kReads) io.check(!io.isGood() || restoreReferences(pep));
}

template <class Io>
void describe(Io& io, Kep& kep) {
    io.tag("KEPS");
    // All that is stored here lies in the stage, which sets the chain for its own blocks, so none
    // is set at this level.
    describe(io, kep.sep);
    io.tag("KEPE");
}

}  // namespace tzc
