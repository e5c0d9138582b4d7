// The profile of a stage as the library sees it: the first values of its records, and views.
#pragma once

#include "profile/owned.h"
#include "tzc/profile.h"

void tzcSEP_InitializeIoRegMapping(TZC_IO_REG_MAPPING* mapping);
void tzcSEP_InitializeConstHwLocation(TZC_CONST_HW_LOCATION* location);
void tzcSEP_InitializeConstValMapping(TZC_CONST_VAL_MAPPING* mapping);
void tzcSEP_InitializeConstArrayMapping(TZC_CONST_ARRAY_MAPPING* mapping);
void tzcSEP_InitializeConstSubArrayMapping(TZC_CONST_SUB_ARRAY_MAPPING* mapping);
void tzcSEP_InitializeSamplerMapping(TZC_SAMPLER_MAPPING* mapping);
void tzcSEP_InitializeUavMapping(TZC_UAV_MAPPING* mapping);

// Memory belongs to the profile as a whole: to finalise an entry is to initialise it again.
inline constexpr auto tzcSEP_FinalizeIoRegMapping = tzcSEP_InitializeIoRegMapping;
inline constexpr auto tzcSEP_FinalizeConstHwLocation = tzcSEP_InitializeConstHwLocation;
inline constexpr auto tzcSEP_FinalizeConstValMapping = tzcSEP_InitializeConstValMapping;
inline constexpr auto tzcSEP_FinalizeConstArrayMapping = tzcSEP_InitializeConstArrayMapping;
inline constexpr auto tzcSEP_FinalizeConstSubArrayMapping = tzcSEP_InitializeConstSubArrayMapping;
inline constexpr auto tzcSEP_FinalizeSamplerMapping = tzcSEP_InitializeSamplerMapping;
inline constexpr auto tzcSEP_FinalizeUavMapping = tzcSEP_InitializeUavMapping;

void tzcSEP_SetChannelBit(TZC_CONST_HW_LOCATION* location, uint32_t channel);

// These return the first new entry, for the caller to initialise, and its index; null, and no
// change, without memory. The other entries may move.
TZC_CONST_VAL_MAPPING* tzcSEP_AddConstValMappings(TZC_CONST_MAPPING_TABLE* table, uint32_t count,
                                                  uint32_t* outIndex = nullptr);
TZC_UAV_MAPPING* tzcSEP_AddUavMapping(TZC_UAV_MAPPING_TABLE* table, uint32_t* outIndex);

namespace tzc {

using Sep = TZC_SHADER_EXECUTABLE_PROFILE;

inline uint32_t clientOf(const Sep& sep) {
    return sep.shVersion >> 24;
}
inline uint32_t stageOf(const Sep& sep) {
    return sep.shVersion >> 16 & 0xff;
}
inline uint32_t hintOf(const Sep& sep, TZC_HINT hint) {
    return tzcGetHint(&sep.exeHints, hint);
}

// The stage that says how patches are cut up: which of the two depends on the client.
inline bool steersTessellator(const Sep& sep) {
    return stageOf(sep) ==
           (clientOf(sep) == TZC_SEP_CLIENT_DX ? TZC_SEP_STAGE_HS : TZC_SEP_STAGE_DS);
}

// Gives the location the channels that a swizzle reads.
inline void setChannelsOf(TZC_CONST_HW_LOCATION* location, uint32_t swizzle) {
    for (uint32_t shift = 0; shift < 8; shift += 2) {
        tzcSEP_SetChannelBit(location, swizzle >> shift & 3);
    }
}

inline std::span<TZC_CONST_VAL_MAPPING> literalsOf(const Sep& sep) {
    return {sep.constMapping.constValMappings, sep.constMapping.countOfConstValMapping};
}
inline std::span<TZC_PRIV_CONST_MAPPING> privConstsOf(const Sep& sep) {
    const TZC_STATIC_PRIV_MAPPING_TABLE& table = sep.staticPrivMapping;
    return {table.privConstantMappings, table.countOfPrivConstantMapping};
}
inline std::span<TZC_PRIV_MEM_MAPPING> privMemoriesOf(const Sep& sep) {
    return {sep.staticPrivMapping.privMemMappings, sep.staticPrivMapping.countOfPrivMemMapping};
}
inline std::span<TZC_PRIV_SAMPLER_MAPPING> privSamplersOf(const Sep& sep) {
    const TZC_DYNAMIC_PRIV_MAPPING_TABLE& table = sep.dynamicPrivMapping;
    return {table.privSamplerMappings, table.countOfPrivSamplerMapping};
}
inline std::span<TZC_PRIV_OUTPUT_MAPPING> privOutputsOf(const Sep& sep) {
    const TZC_DYNAMIC_PRIV_MAPPING_TABLE& table = sep.dynamicPrivMapping;
    return {table.privOutputMappings, table.countOfPrivOutputMapping};
}

// Of a private entry of any kind.
template <class Entry>
void dropData(Entry& entry) {
    if (!entry.dataIsBorrowed) releaseOwned(entry.data);
    entry.data = nullptr;
    entry.dataIsBorrowed = 0;
}
template <class Entry>
TZC_ERR giveData(Entry& entry, uint32_t word) {
    dropData(entry);
    uint32_t* data = hepAllocate<uint32_t>();
    if (!data) return TZC_ERR_OUT_OF_MEMORY;
    *data = word;
    entry.data = data;
    return TZC_OK;
}

// Puts instructions before the one at `pc`. Jumps to `firstMoved` and further go with their
// targets, also those of the new instructions.
TZC_ERR insertCode(const ztHW_CAPS& caps, std::span<const TZC_MC_INST> added, uint32_t pc,
                   uint32_t firstMoved, Sep* sep);

// ---- inputs and outputs

// The indices of one table that the hardware can link.
inline constexpr uint32_t kMaxIoIndices = 36;
// Between stages that are compiled apart, built-ins have the last indices (knownIndexOf() in
// profile/io_layout.cpp): eight for cull distances, eight for clip distances, and four for others.
// In Vulkan four distances are packed into one index, and only the last two of the 16 are used.
inline constexpr uint32_t kDistanceIndexCount = 16;
inline constexpr uint32_t kFirstDistanceIndex = kMaxIoIndices - 4 - kDistanceIndexCount;

inline bool isUsed(const TZC_IO_MAPPING_TABLE& table, uint32_t index) {
    return index < std::min<uint32_t>(table.countOfIoRegMapping, TZC_IO_INDEX_COUNT) &&
           table.ioIndexMask >> index & 1;
}
inline bool hasUsage(const TZC_IO_MAPPING_TABLE& table, TZC_IO_USAGE usage) {
    return table.usageMappings[usage].ioIndexMask != 0;
}
inline bool carries(const TZC_IO_MAPPING_TABLE& table, uint32_t index, TZC_IO_USAGE usage) {
    return table.usageMappings[usage].ioIndexMask >> index & 1;
}
inline const TZC_IO_CHANNEL_MAPPING& firstChannelOf(const TZC_IO_REG_MAPPING& slot) {
    return slot.ioChannelMapping[slot.firstValidIoChannel & 3];
}

}  // namespace tzc
