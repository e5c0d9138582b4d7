// The life of a stage's profile, and the first values of its entries.
#include "profile/sep/record.h"

#include "support/refuse.h"

using namespace tzc;

void tzcSEP_InitializeIoRegMapping(TZC_IO_REG_MAPPING* mapping) {
    *mapping = {};
    // Zero is a valid register number, so channels without a register need kUnassigned.
    for (TZC_IO_CHANNEL_MAPPING& channel : mapping->ioChannelMapping) {
        channel.ioUsage = TZC_IO_USAGE_GENERIC;
        channel.hwRegNo = channel.hwRegNoHigh = kUnassigned;
    }
    mapping->ioIndex = mapping->firstValidIoChannel = kUnassigned;
}

// By memset: {} clears the first member of a union alone, and here others are longer.
void tzcSEP_InitializeConstHwLocation(TZC_CONST_HW_LOCATION* location) {
    std::memset(location, 0, sizeof *location);
    // firstValidChannel must start high for the minimum in tzcSEP_SetChannelBit() to take the
    // first channel it is given.
    location->hwRegNo = location->firstValidChannel = kUnassigned;
}

void tzcSEP_InitializeConstValMapping(TZC_CONST_VAL_MAPPING* mapping) {
    *mapping = {};
    // The location is set again on its own, for the reason given above its initializer.
    tzcSEP_InitializeConstHwLocation(&mapping->hwConstLoc);
}

void tzcSEP_InitializeConstArrayMapping(TZC_CONST_ARRAY_MAPPING* mapping) {
    *mapping = {.arrayIndex = kUnassigned};
}

void tzcSEP_InitializeConstSubArrayMapping(TZC_CONST_SUB_ARRAY_MAPPING* mapping) {
    *mapping = {.reservedIdx = kUnassigned};
    tzcSEP_InitializeConstHwLocation(&mapping->hwFirstConstLoc);
}

void tzcSEP_InitializeSamplerMapping(TZC_SAMPLER_MAPPING* mapping) {
    *mapping = {.samplerIndex = kUnassigned, .hwSamplerSlot = kUnassigned};
}

void tzcSEP_InitializeUavMapping(TZC_UAV_MAPPING* mapping) {
    std::memset(mapping, 0, sizeof *mapping);
    mapping->uavIndex = mapping->addr.value = kUnassigned;
}

// Needs an initialized location. Channels 2 and then 1 give the mask 6 and the first channel 1, so
// the order of calls does not matter.
void tzcSEP_SetChannelBit(TZC_CONST_HW_LOCATION* location, uint32_t channel) {
    location->validChannelMask |= 1u << channel;
    location->firstValidChannel = std::min(location->firstValidChannel, channel);
}

TZC_CONST_VAL_MAPPING* tzcSEP_AddConstValMappings(TZC_CONST_MAPPING_TABLE* table, uint32_t count,
                                                  uint32_t* outIndex) {
    // The count before the append is the index of the first of the `count` new entries. It is
    // written even if the append then fails.
    if (outIndex) *outIndex = table->countOfConstValMapping;
    return appendOwned(table->constValMappings, table->countOfConstValMapping, count);
}

TZC_UAV_MAPPING* tzcSEP_AddUavMapping(TZC_UAV_MAPPING_TABLE* table, uint32_t* outIndex) {
    *outIndex = table->countOfUavMapping;
    return appendOwned(table->uavMappings, table->countOfUavMapping);
}

// Builds the profile in which nothing is mapped: indices are unassigned where zero would name a
// real one.
static constexpr Sep makeEmpty() {
    Sep sep = {};
    for (TZC_IO_MAPPING* mapping : {&sep.inputMapping, &sep.outputMapping}) {
        for (TZC_IO_MAPPING_TABLE* table : {&mapping->perVertex, &mapping->perPrim}) {
            for (TZC_IO_USAGE_MAPPING& usage : table->usageMappings) {
                usage.mainIoIndex = usage.mainFirstChannel = kUnassigned;
            }
        }
        mapping->perPrim.isPerPrim = 1;
    }
    std::ranges::fill(sep.constMapping.reservedWords, kUnassigned);
    // With -1 for none, a maximum taken later is right even for register or slot 0.
    sep.constMapping.maxHwConstRegIndex = -1;
    sep.samplerMapping.maxHwSamplerSlot = -1;
    sep.defaultUboMapping.dubAddressEntryIndex = kUnassigned;
    return sep;
}

// A link needs several, and to copy one takes a fraction of the time that it takes to fill it in.
ztSTATUS tzcInitializeSEP(Sep* sep) {
    static constexpr Sep kEmpty = makeEmpty();
    if (!sep) return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no profile to initialize");
    // Overwrites every pointer without freeing anything, so the profile must be new or already
    // released.
    std::memcpy(sep, &kEmpty, sizeof *sep);
    return ztSTATUS_OK;
}

// Frees what entries own before the tables that hold them, as the entries could not be reached
// afterwards. Pointers such as `uav` and `target` lead into other tables and are not freed by
// themselves.
static void releaseTables(Sep* sep) {
    releaseOwned(sep->machineCode);
    for (TZC_IO_MAPPING* mapping : {&sep->inputMapping, &sep->outputMapping}) {
        releaseOwned(mapping->perVertex.ioRegMappings);
        releaseOwned(mapping->perPrim.ioRegMappings);
    }
    TZC_CONST_MAPPING_TABLE& constants = sep->constMapping;
    for (uint32_t i = 0; i < constants.countOfConstArrayMapping; ++i) {
        releaseOwned(constants.constArrayMappings[i].subArrayMappings);
    }
    releaseOwned(constants.constArrayMappings);
    releaseOwned(constants.constValMappings);
    releaseOwned(sep->samplerMapping.samplerMappings);
    releaseOwned(sep->resourceMapping.resourceMappings);
    releaseOwned(sep->uavMapping.uavMappings);

    // Borrowed data is only forgotten here, as it belongs to the shader.
    for (TZC_PRIV_CONST_MAPPING& entry : privConstsOf(*sep)) dropData(entry);
    for (TZC_PRIV_MEM_MAPPING& entry : privMemoriesOf(*sep)) {
        dropData(entry);
        releaseOwned(entry.subArrayPointers);
        releaseOwned(entry.constValPointers);
    }
    for (TZC_PRIV_SAMPLER_MAPPING& entry : privSamplersOf(*sep)) dropData(entry);
    for (TZC_PRIV_OUTPUT_MAPPING& entry : privOutputsOf(*sep)) dropData(entry);
    releaseOwned(sep->staticPrivMapping.privConstantMappings);
    releaseOwned(sep->staticPrivMapping.privMemMappings);
    releaseOwned(sep->dynamicPrivMapping.privSamplerMappings);
    releaseOwned(sep->dynamicPrivMapping.privOutputMappings);
    releaseOwned(sep->defaultUboMapping.dubMembers);
}

ztSTATUS tzcFinalizeSEP(Sep* sep) {
    if (!sep) return ztSTATUS_OK;
    // A profile with loaded blocks gives its memory back through them, so its tables must not also
    // be released one by one.
    if (sep->loadedBlocks) {
        releaseLoadedBlocks(sep->loadedBlocks);
    } else {
        releaseTables(sep);
    }
    // Clearing the pointers lets the profile be filled again, and a second call finds nothing to
    // free.
    return tzcInitializeSEP(sep);
}

// Machine code is all that is asked for; the tables are not examined.
uint32_t tzcIsValidSEP(const Sep* sep) {
    return sep && sep->machineCode;
}
