// The life of a program's and of a kernel's profile, and the bits of their `resOpMasks`.
#include "profile/program/record.h"

#include "support/refuse.h"
#include "support/try.h"

using namespace tzc;

namespace {

// A table whose entries own memory.
template <class Entry, class ReleaseEntry>
void releaseTable(Entry*& table, uint32_t& count, ReleaseEntry releaseEntry) {
    // Entries go first, since their pointers are lost once the table is released.
    for (Entry& entry : std::span(table, count)) releaseEntry(entry);
    releaseOwned(table, count);
}

// Only this combination of access and kind owns its base. A base of another kind can be a pointer
// to a UAV entry in the stage's own table, which must not be released here.
void releaseBase(TZC_CONST_HW_LOCATION& location) {
    if (location.hwAccessMode == TZC_CONST_ACCESS_MEMORY &&
        location.memKind == TZC_CONST_MEM_LOCATION) {
        releaseOwned(location.memBase.location);
    }
}

// With TZC_UAV_ADDR_VALUE the address is a plain value and not a pointer to release.
void releaseAddress(TZC_UAV_MAPPING& uav) {
    if (uav.addrSourceKind != TZC_UAV_ADDR_VALUE) releaseOwned(uav.addr.location);
}

// Releases what the entries of each table own, then the table. The lists in `privSamplers` are
// owned, but the samplers they point to belong to the stage's profile, so only the list itself
// goes.
void releaseSet(TZC_PROG_VK_DESCRIPTOR_SET& set) {
    releaseTable(set.combined, set.countOfCombined, [](auto& entry) {
        releaseOwned(entry.resOpMasks);
        for (auto& stage : entry.stages) {
            releaseOwned(stage.privSamplers);
            for (TZC_PROG_VK_ORDINALS& list : stage.reservedLists) releaseOwned(list.ordinals);
        }
    });
    releaseTable(set.samplers, set.countOfSamplers, [](auto& entry) {
        releaseOwned(entry.resOpMasks);
        for (auto& stage : entry.stages) releaseOwned(stage.pairs.ordinals);
    });
    releaseTable(set.sampledTextures, set.countOfSampledTextures, [](auto& entry) {
        releaseOwned(entry.resOpMasks);
        for (auto& stage : entry.stages) {
            releaseAddress(stage.uav);
            releaseOwned(stage.pairs.ordinals);
        }
    });
    releaseTable(set.texelBuffers, set.countOfTexelBuffers, [](auto& entry) {
        releaseOwned(entry.resOpMasks);
        for (auto& stage : entry.stages) {
            // `texture` has meaning only for this kind, and its location is owned only if the
            // buffer is not in a sampler.
            if (stage.kind == TZC_TEXEL_BUFFER_TEXTURE &&
                stage.texture.mode != TZC_TEXEL_BUFFER_IN_SAMPLER) {
                releaseOwned(stage.texture.location);
            }
            releaseOwned(stage.privSamplers);
        }
    });
    releaseTable(set.inputAttachments, set.countOfInputAttachments, [](auto& entry) {
        releaseOwned(entry.resOpMasks);
        for (auto& stage : entry.stages) {
            releaseAddress(stage.uav);
            releaseOwned(stage.privSamplers);
        }
    });
    releaseTable(set.storages, set.countOfStorages,
                 [](auto& entry) { std::ranges::for_each(entry.uavs, releaseAddress); });
    releaseTable(set.uniformBuffers, set.countOfUniformBuffers,
                 [](auto& entry) { std::ranges::for_each(entry.locations, releaseBase); });
}

void releaseTables(Pep* pep) {
    const auto releaseVariable = [](auto& entry) {
        releaseOwned(entry.name);
        releaseOwned(entry.locations);
    };
    releaseTable(pep->attributes, pep->countOfAttributes, releaseVariable);
    releaseTable(pep->fragOutputs, pep->countOfFragOutputs, releaseVariable);
    // The names and locations above exist for every client, but `vk` may be read only when the
    // profile is for Vulkan.
    if (pep->clientKind != TZC_PEP_CLIENT_VK) return;

    TZC_PROG_VK_MAPPING& vk = pep->vk;
    releaseTable(vk.descriptorSets, vk.countOfDescriptorSets, releaseSet);
    releaseTable(vk.pushConstants, vk.countOfPushConstants,
                 [](auto& entry) { std::ranges::for_each(entry.locations, releaseBase); });
    releaseTable(vk.pairs, vk.countOfPairs, [](auto& pair) { releaseOwned(pair.privSamplers); });
}

}  // namespace

// Clears the record in two pieces around the stages, which have their own initializer. The second
// piece runs from `attributes` to the end: at offset 1000 of a 1200-byte record, it would be 200
// bytes. So `attributes` must stay behind `stages` in the record, and a field placed between the
// two would be left unset.
ztSTATUS tzcInitializePEP(Pep* pep) {
    if (!pep) return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no profile to initialize");
    std::memset(pep, 0, offsetof(Pep, stages));  // with what lies between, which is compared
    for (Sep& sep : pep->stages) TZC_TRY(tzcInitializeSEP(&sep));
    std::memset(&pep->attributes, 0, sizeof *pep - offsetof(Pep, attributes));
    return ztSTATUS_OK;
}

// The stages are finalized first, and an error there returns with the program's tables still held.
// A null profile counts as done.
ztSTATUS tzcFinalizePEP(Pep* pep) {
    if (!pep) return ztSTATUS_OK;
    for (Sep& sep : pep->stages) TZC_TRY(tzcFinalizeSEP(&sep));
    // Tables of a loaded profile are not released one by one, as its blocks go together.
    // Initializing afterwards clears the pointers to them, and must come second because it also
    // clears `loadedBlocks`.
    if (pep->loadedBlocks) {
        releaseLoadedBlocks(pep->loadedBlocks);
        return tzcInitializePEP(pep);
    }
    releaseTables(pep);
    return ztSTATUS_OK;
}

ztSTATUS tzcInitializeKEP(Kep* kep) {
    // Clearing comes first, or it would wipe the values that the stage's initializer sets. `kep`
    // must not be null.
    std::memset(kep, 0, sizeof *kep);
    return tzcInitializeSEP(&kep->sep);
}

ztSTATUS tzcFinalizeKEP(Kep* kep) {
    if (!kep) return ztSTATUS_OK;
    TZC_TRY(tzcFinalizeSEP(&kep->sep));
    // Arguments are the only entries here with memory of their own, two strings each; the tables
    // below are released whole.
    releaseTable(kep->arguments, kep->countOfArguments, [](TZC_KEP_ARGUMENT& argument) {
        releaseOwned(argument.name);
        releaseOwned(argument.typeName);
    });
    releaseOwned(kep->reservedTable0, kep->countOfReserved0);
    releaseOwned(kep->images, kep->countOfImages);
    releaseOwned(kep->constants, kep->countOfConstants);
    releaseOwned(kep->reservedTable1, kep->countOfReserved1);
    releaseOwned(kep->constantMemory, kep->constantMemorySize);
    return ztSTATUS_OK;
}

uint32_t tzcPEP_GetResOpBit(uint32_t resOpType) {
    constexpr uint32_t kLastType = 19;  // has a bit, but no name in NUR_ResOpType
    // Type 1 has bit 0 and type 19 has bit 18. Other numbers give an empty mask, which also keeps
    // the shift below in range.
    if (resOpType == NUR_RESOP_UNKNOWN || resOpType > kLastType) return 0;
    const uint32_t bit = 1u << (resOpType - 1);
    // A read that compares counts as a plain one too, with the same kind of level.
    const bool compares =
        resOpType >= NUR_RESOP_SAMPLE_PCF && resOpType <= NUR_RESOP_SAMPLE_PCF_LOD;
    // The distance from NUR_RESOP_SAMPLE_PCF is the bit of the plain read: that type itself adds
    // bit 0, the next one bit 1.
    return compares ? bit | 1u << (resOpType - NUR_RESOP_SAMPLE_PCF) : bit;
}
