// The stored form of a stage's profile, and of the records that a program's profile points at.
#pragma once

#include "profile/binary/io.h"
#include "profile/sep/record.h"

namespace tzc {

// Stands for the overload of describe() that fits the record.
struct ByType {
    template <class Io, class Record>
    void operator()(Io& io, Record& record) const {
        // The overload is looked up when the template is instantiated. Since Io lies in tzc,
        // argument-dependent lookup also finds those declared further down and in program.h.
        describe(io, record);
    }
    // A table of pointers holds copies of what they point at.
    template <class Io, class Record>
    void operator()(Io& io, Record*& record) const {
        // There is no flag, so each pointer gets a record of its own: null comes back as a zeroed
        // record, and two pointers to one entry come back as two copies.
        io.records(record, 1, *this);
    }
};
inline constexpr ByType kByType;

template <class Io>
void describe(Io& io, TZC_MC_INST& inst) {
    io.block(inst);
}

// ---- inputs and outputs

template <class Io>
void describe(Io& io, TZC_IO_REG_MAPPING& slot) {
    io.block(slot.ioChannelMapping);
    io.words(slot.ioIndex, slot.validChannelMask, slot.firstValidIoChannel, slot.reserved64,
             slot.soStreamBufferSlot, slot.soSeqInStreamBuffer, slot.inMemory);
    // A slot without valid channels may hold any first channel. Otherwise it must be an index into
    // ioChannelMapping.
    io.check(!slot.validChannelMask || slot.firstValidIoChannel < std::size(slot.ioChannelMapping));
}

template <class Io>
void describe(Io& io, TZC_IO_MAPPING_TABLE& table) {
    io.table(table.ioRegMappings, table.countOfIoRegMapping, kByType);
    io.words(table.ioIndexMask);
    io.block(table.usageMappings);
    io.words(table.soIoIndexMask, table.ioMemAccessed, table.reserved, table.isPerPrim);

    const uint32_t count = table.countOfIoRegMapping;
    // Collects each index that a mask of this table names, so that one test below covers them all.
    uint64_t named = table.ioIndexMask | table.soIoIndexMask;
    for (const TZC_IO_USAGE_MAPPING& usage : table.usageMappings) {
        named |= usage.ioIndexMask;
        io.check(usage.mainIoIndex == kUnassigned || usage.mainIoIndex < count);
    }
    // bit_width() gives the highest named index plus one. If named is binary 10100, the highest
    // index is 4, and the table needs at least 5 entries.
    io.check(count <= TZC_IO_INDEX_COUNT && static_cast<uint32_t>(std::bit_width(named)) <= count);
}

template <class Io>
void describe(Io& io, TZC_IO_MAPPING& mapping) {
    io.tag("IOMS");
    describe(io, mapping.perVertex);
    describe(io, mapping.perPrim);
    io.tag("IOME");
}

// ---- constants, samplers, resources, memory

template <class Io>
void describe(Io& io, TZC_SAMPLER_MAPPING& sampler) {
    io.block(sampler);
}

template <class Io>
void describe(Io& io, TZC_RESOURCE_MAPPING& resource) {
    // The compiler makes no resources, but a saved profile may have some. All that is known of a
    // kind is which words follow.
    constexpr uint32_t kWithBothWords = 0, kWithWordA = 2;
    io.words(resource.resourceIndex, resource.resourceKind);
    const uint32_t kind = resource.resourceKind;
    // Kind 0 stores five words in all, kind 2 four, and any other kind three: index, kind and
    // slot.
    if (kind == kWithBothWords || kind == kWithWordA) io.words(resource.kindWordA);
    if (kind == kWithBothWords) io.words(resource.kindWordB);
    io.words(resource.hwResourceSlot);
}

template <class Io>
void describe(Io& io, TZC_UAV_MAPPING& uav) {
    io.words(uav.uavIndex, uav.uavKind, uav.addrSourceKind, uav.uavSize);
    // A kind above TZC_UAV_SIZED_STORAGE_BUFFER has no flag in the stream, and its uavFlag is left
    // as it was.
    if (uav.uavKind <= TZC_UAV_SIZED_STORAGE_BUFFER && uav.uavKind != TZC_UAV_BLOCK) {
        io.words(uav.uavFlag);
    }
    // Files leave out the flag of a block. In a stage's profile each block is the code's own.
    if (Io::kReads && uav.uavKind == TZC_UAV_BLOCK) uav.uavFlag = 1;
    if (uav.uavKind == TZC_UAV_IMAGE) io.words(uav.uavKindWord);
    if (uav.addrSourceKind == TZC_UAV_ADDR_VALUE) io.words(uav.addr.value);
    // Any other source of the address stores nothing here. For TZC_UAV_ADDR_SLOT, describeSlots()
    // makes the location of an input attachment afterwards.
    if (uav.addrSourceKind == TZC_UAV_ADDR_LOCATION) io.optional(uav.addr.location, kByType);
}

template <class Io>
void describeBase(Io& io, TZC_CONST_HW_LOCATION& location) {
    io.words(location.memKind);
    // The kind says which pointer or value of memBase follows; a kind not named here stores
    // nothing. A location may lead to another one, directly or through a UAV, which is why
    // describe() wraps this in nested().
    switch (location.memKind) {
        case TZC_CONST_MEM_VALUE:
            return io.words(location.memBase.value);
        case TZC_CONST_MEM_LOCATION:
            return io.optional(location.memBase.location, kByType);
        case TZC_CONST_MEM_RESOURCE:
            return io.optional(location.memBase.resource, kByType);
        case TZC_CONST_MEM_UAV:
            return io.optional(location.memBase.uav, kByType);
    }
}

template <class Io>
void describe(Io& io, TZC_CONST_HW_LOCATION& location) {
    // Four locations may lie one within the other; the fifth fails. This holds for both ends, so a
    // chain that leads back to itself ends in a failure instead of endless recursion.
    io.nested([&] {
        io.words(location.hwAccessMode);
        // A location with neither access mode stores no register and no base. The five words after
        // the branches are stored in each case.
        if (location.hwAccessMode == TZC_CONST_ACCESS_REGISTER) {
            io.words(location.hwRegNo, location.hwRegRange);
        } else if (location.hwAccessMode == TZC_CONST_ACCESS_MEMORY) {
            describeBase(io, location);
        }
        io.words(location.memReserved, location.memOffset, location.memComponentSize,
                 location.validChannelMask, location.firstValidChannel);
    });
}

template <class Io>
void describe(Io& io, TZC_CONST_SUB_ARRAY_MAPPING& entry) {
    io.words(entry.startIdx, entry.subArraySize, entry.reservedIdx, entry.validChannelMask);
    describe(io, entry.hwFirstConstLoc);
}

template <class Io>
void describe(Io& io, TZC_CONST_VAL_MAPPING& literal) {
    io.block(literal.constValue);
    describe(io, literal.hwConstLoc);
}

template <class Io>
void describe(Io& io, TZC_CONST_ARRAY_MAPPING& array) {
    io.words(array.arrayIndex, array.constKind, array.totalRegCount);
    io.table(array.subArrayMappings, array.countOfSubArrayMapping, kByType);
}

// ---- private entries

// Of `data` only the first word is kept.
template <class Io>
void describeHead(Io& io, uint32_t& kind, uint32_t& index, void*& data) {
    io.words(kind, index);
    // optional() needs a typed pointer, so it works on this local one. On reading it starts as
    // null, and stays so if the flag is 0.
    uint32_t* word = static_cast<uint32_t*>(data);
    io.optional(word, [](Io& io, uint32_t& value) { io.words(value); });
    // optional() has changed only the local pointer, so the word it made must be handed back to
    // the record.
    if constexpr (Io::kReads) data = word;
}

template <class Io>
void describe(Io& io, TZC_PRIV_CONST_MAPPING& entry) {
    describeHead(io, entry.privConstKind, entry.privConstIndex, entry.data);
    io.words(entry.locationKind);
    // The kind tells which member of `location` is in use, so it must be read first. A kind not
    // named here stores no location.
    switch (entry.locationKind) {
        case TZC_PRIV_LOCATION_CONST_VAL:
            io.records(entry.location.constVal, 1, kByType);  // has no flag in the stream
            return io.words(entry.locationWord);
        case TZC_PRIV_LOCATION_REGISTER:
            return io.words(entry.location.reg.hwRegNo, entry.location.reg.hwChannel);
        // On reading this is a copy. restorePrivate() uses its startIdx to tell apart values that
        // agree in kind and index.
        case TZC_PRIV_LOCATION_SUB_ARRAY:
            return io.optional(entry.location.subArray, kByType);
        case TZC_PRIV_LOCATION_DEFAULT_UBO:
            // Only the number of the member is stored. The members come later, so
            // describePrivateEntries() tests it at its end.
            return io.words(entry.location.dubMember);
    }
}

template <class Io>
void describe(Io& io, TZC_PRIV_MEM_MAPPING& entry) {
    describeHead(io, entry.privMemKind, entry.privMemIndex, entry.data);
    // Both tables hold pointers, so kByType stores a full copy of each entry. restoreReferences()
    // leaves these copies in place.
    io.table(entry.constValPointers, entry.countOfConstValPointers, kByType);
    io.table(entry.subArrayPointers, entry.countOfSubArrayPointers, kByType);
    io.optional(entry.uav, kByType);
}

template <class Io>
void describe(Io& io, TZC_PRIV_SAMPLER_MAPPING& entry) {
    describeHead(io, entry.privKind, entry.privIndex, entry.data);
    // The samplerIndex of this copy is part of the key by which restorePrivate() finds the entry.
    io.optional(entry.target, kByType);
}

template <class Io>
void describe(Io& io, TZC_PRIV_OUTPUT_MAPPING& entry) {
    describeHead(io, entry.privKind, entry.privIndex, entry.data);
    io.optional(entry.target, kByType);
}

// ---- the profile

template <class Io>
void describeResources(Io& io, Sep& sep) {
    TZC_CONST_MAPPING_TABLE& constants = sep.constMapping;
    io.tag("COMS");
    io.table(constants.constArrayMappings, constants.countOfConstArrayMapping, kByType);
    io.words(constants.constUsageFlags);
    io.block(constants.reservedWords);
    io.table(constants.constValMappings, constants.countOfConstValMapping, kByType);
    io.words(constants.hwConstRegCount, constants.maxHwConstRegIndex);
    io.tag("COME");

    TZC_SAMPLER_MAPPING_TABLE& samplers = sep.samplerMapping;
    io.tag("SMMS");
    // The pairs of a program are matched with these entries byte for byte, by samplerIndex, when
    // references are restored.
    io.table(samplers.samplerMappings, samplers.countOfSamplerMapping, kByType);
    io.words(samplers.samplerMask);
    io.block(samplers.reservedBlock);
    io.words(samplers.samplerCount, samplers.maxHwSamplerSlot);
    io.tag("SMME");

    TZC_RESOURCE_MAPPING_TABLE& resources = sep.resourceMapping;
    io.tag("REMS");
    io.table(resources.resourceMappings, resources.countOfResourceMapping, kByType);
    io.block(resources.reservedBlockA);
    io.block(resources.reservedBlockB);
    io.tag("REME");

    io.tag("UAMS");
    io.table(sep.uavMapping.uavMappings, sep.uavMapping.countOfUavMapping, kByType);
    io.words(sep.uavMapping.uavMask);
    io.block(sep.uavMapping.reservedBlock);
    io.tag("UAME");
}

template <class Io>
void describePrivateEntries(Io& io, Sep& sep) {
    TZC_STATIC_PRIV_MAPPING_TABLE& supplied = sep.staticPrivMapping;
    io.tag("SPMS");
    // These values must come before the default block, whose checks below need their count.
    io.table(supplied.privConstantMappings, supplied.countOfPrivConstantMapping, kByType);
    io.table(supplied.privMemMappings, supplied.countOfPrivMemMapping, kByType);
    io.tag("SPME");

    TZC_DYNAMIC_PRIV_MAPPING_TABLE& patched = sep.dynamicPrivMapping;
    io.tag("DPMS");
    io.table(patched.privSamplerMappings, patched.countOfPrivSamplerMapping, kByType);
    io.table(patched.privOutputMappings, patched.countOfPrivOutputMapping, kByType);
    io.tag("DPME");

    TZC_DEFAULT_UBO_MAPPING_TABLE& block = sep.defaultUboMapping;
    const uint32_t valueCount = supplied.countOfPrivConstantMapping;
    // The stored count is kept apart from countOfDubMembers, which entries() sets only once the
    // members have memory.
    uint32_t memberCount = block.countOfDubMembers;
    io.tag("DUBS");
    // The size lies between the count and the members, so table(), which puts the two side by
    // side, does not fit. The count is stored here and entries() is called by itself.
    io.words(block.dubAddressEntryIndex, memberCount, block.dubSize);
    io.check(block.dubAddressEntryIndex == kUnassigned || block.dubAddressEntryIndex < valueCount);
    io.entries(block.dubMembers, block.countOfDubMembers, memberCount, [&](Io& io, auto& member) {
        io.words(member.privConstIndex, member.reserved, member.memberOffset);
        // With 3 values, a member may name value 0, 1 or 2.
        io.check(member.privConstIndex < valueCount);
    });
    // The other direction: a value that lies in the default block must name a member that exists.
    // This has to wait until the member count is read.
    for (const TZC_PRIV_CONST_MAPPING& value : privConstsOf(sep)) {
        io.check(value.locationKind != TZC_PRIV_LOCATION_DEFAULT_UBO ||
                 value.location.dubMember < memberCount);
    }
    io.tag("DUBE");
}

template <class Io>
void describe(Io& io, Sep& sep) {
    // Blocks read for the stage go on its own chain. The chain that was set before, such as the
    // program's, is kept to be put back at the end; in the writer both calls do nothing.
    void** const outer = io.ownBlocksFrom(&sep.loadedBlocks);
    io.tag("SEPS");
    io.words(sep.version, sep.chip, sep.chipRevision, sep.productID, sep.customerID, sep.shVersion);
    io.table(sep.machineCode, sep.instCount, kByType);
    io.words(sep.endPC, sep.tempRegCount);
    // The end must be an instruction of the code: with 10 instructions endPC is at most 9. A stage
    // without code passes with any endPC.
    io.check(sep.endPC < sep.instCount || !sep.instCount);
    io.block(sep.exeHints);
    describe(io, sep.inputMapping);
    describe(io, sep.outputMapping);
    describeResources(io, sep);
    describePrivateEntries(io, sep);
    io.tag("SEPE");
    // This is reached after a failure too, as failures only clear a flag, so the caller's chain is
    // in place again in either case.
    io.ownBlocksFrom(outer);
}

}  // namespace tzc
