// Profiles in files: what comes back, and what a damaged file or a lack of memory can do.
#include <gmock/gmock.h>

#include "bed/refusal.h"
#include "hep_test.h"
#include "profile/program_sample.h"
#include "profile/sep_sample.h"
#include "tzc/tzc.h"

using namespace tzc;
using testing::ElementsAre;

namespace {

// Gives the stored form of a filled stage, which other tests compare with, load or damage. The
// bytes are a copy of their own and outlive the records made here.
Bytes sampleBytes() {
    OwnedSep sep;
    SepSample sample;
    EXPECT_EQ(sample.generate(&sep), TZC_OK);
    return saveProfile(TZC_EP_SHADER, &sep);
}

// The view is given its length, so zero bytes do not end the search. The result is the offset of
// the first match, or npos if there is none.
size_t find(const Bytes& bytes, std::string_view tag) {
    return std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()).find(tag);
}

// These offsets pin the layout: a field added to one section moves each tag behind it. The last
// tag starts at 6300 and the file ends at 6308, so eight bytes belong to it.
TEST(ProfileBinary, AnEmptyStageHasItsTagsInPlace) {
    const OwnedSep sep;
    const Bytes bytes = saveProfile(TZC_EP_SHADER, &sep);
    std::vector<size_t> places;
    for (const char* tag :
         {"EPSS", "SEPS", "IOMS", "COMS", "SMMS", "REMS", "UAMS", "SPMS", "DPMS", "DUBS", "SEPE"}) {
        places.push_back(find(bytes, tag));
    }
    EXPECT_THAT(places, ElementsAre(0, 8, 112, 5888, 5932, 6000, 6204, 6248, 6264, 6280, 6300));
    EXPECT_EQ(bytes.size(), 6308u);
    // Without a buffer the call only counts. The difference is unsigned, so a count below the real
    // size wraps to a huge number and fails too; up to 16 bytes more are accepted.
    const uint32_t counted = tzcSaveEPToBinary(TZC_EP_SHADER, &sep, nullptr, 0);
    EXPECT_LE(counted - bytes.size(), 16u);
    EXPECT_EQ(tzcSaveEPToBinary(7, &sep, nullptr, 0), 0u);
    EXPECT_EQ(tzcSaveEPToBinary(TZC_EP_SHADER, nullptr, nullptr, 0), 0u);
}

TEST(Profiles, ThatAreNullGiveAStatus) {
    // The list is built before the loop runs, so every call is made, from left to right, before
    // the first status is compared.
    for (const ztSTATUS status :
         {tzcInitializeSEP(nullptr), tzcInitializePEP(nullptr),
          tzcCreatePrivateData(nullptr, nullptr), ztInitGLSLCaps(nullptr),
          tzcInitializeHwPipelineShadersStates(nullptr, nullptr),
          tzcProgramHwShaderStages(nullptr, nullptr, 0),
          ztLinkProgram(2, nullptr, 0, nullptr, nullptr),
          ztLoadGraphicsProgram(nullptr, 8, nullptr, nullptr),
          tzcPrintSEP(nullptr, nullptr, nullptr), tzcPrintShader(nullptr, nullptr, "", 0),
          tzcQueryShaderBinarySize(nullptr, nullptr),
          tzcSaveShaderToBinary(nullptr, nullptr, nullptr)})
        EXPECT_EQ(status, ztSTATUS_INVALID_ARGUMENT);
    // Ending a record that is null is a success, unlike the calls above, so cleanup code need not
    // test its pointers first.
    for (const ztSTATUS status :
         {tzcFinalizeSEP(nullptr), tzcFinalizePEP(nullptr), tzcFinalizeKEP(nullptr),
          tzcFinalizeHwPipelineShadersStates(nullptr, nullptr), ztFreeProgramState(nullptr)})
        EXPECT_EQ(status, ztSTATUS_OK);
    EXPECT_EQ(tzcIsValidSEP(nullptr) + tzcGetShaderKindFromShaderHandle(nullptr), 0u);
}

TEST(ProfileBinary, MistakesAreNamed) {
    const OwnedPep unlinked;
    hepTestCaptureConsole();
    const Bytes bytes = saveProfile(TZC_EP_PROGRAM, &unlinked);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("a profile is saved that has no code"));
    // The record is a mere four bytes. An unknown kind must be turned down before anything is
    // written through the pointer, and the unchanged 0xcc shows that it was.
    uint32_t record = 0xcc;
    hepTestCaptureConsole();
    EXPECT_EQ(tzcLoadEPFromBinary(9, bytes.data(), bytes.size(), &record), 0u);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("9 is no TZC_EP_KIND"));
    EXPECT_EQ(record, 0xccu);
    OwnedPep loaded;
    hepTestCaptureConsole();
    // The length is that of real bytes, so it is the null pointer that has to be noticed.
    EXPECT_EQ(tzcLoadEPFromBinary(TZC_EP_PROGRAM, nullptr, bytes.size(), &loaded), 0u);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("there are no bytes"));
}

TEST(ProfileBinary, ARecordOfAnotherKindIsRefused) {
    OwnedPep empty, linked;
    ASSERT_EQ(linkDescriptorSample(&linked), ztSTATUS_OK);
    // A refused save gives no bytes at all and reports both the status and the reason.
    // faultOfReport answers with an empty string when the report is as expected.
    const auto expectRefusal = [](TZC_EP_KIND kind, const void* profile, const char* reason) {
        hepTestCaptureConsole();
        EXPECT_EQ(saveProfile(kind, profile), Bytes());
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT, reason), "");
    };
    const Bytes program = saveProfile(TZC_EP_PROGRAM, &linked);
    for (const TZC_EP_KIND kind : {TZC_EP_SHADER, TZC_EP_KERNEL}) {
        // Each round ends by loading the program into the record, so empty is empty in the shader
        // round alone. In the kernel round both records hold a loaded program.
        for (OwnedPep* pep : {&empty, &linked}) {
            expectRefusal(kind, pep, "is a program's");
            // The driver ends the record as what it is.
            EXPECT_EQ(tzcFinalizePEP(pep), ztSTATUS_OK);
            hepTestCaptureConsole();
            // The record passed in is a program's, whatever kind claims. The load has to stop
            // within the first 16 bytes, before it fills the record as something else.
            EXPECT_LT(tzcLoadEPFromBinary(kind, program.data(), program.size(), pep), 16u);
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA, "kind"), "");
            EXPECT_EQ(tzcFinalizePEP(pep), ztSTATUS_OK);
            // After the refused load and a second finalize nothing may be left over, and the next
            // line shows that the same record can still take a proper load.
            EXPECT_EQ(pep->countOfAttributes + pep->vk.countOfDescriptorSets, 0u);
            EXPECT_TRUE(loadsWhole(TZC_EP_PROGRAM, program, pep));
        }
    }
    // The refusal does not depend on content: the stage is turned down while empty and again once
    // it is filled.
    OwnedSep stage;
    expectRefusal(TZC_EP_PROGRAM, &stage, "is no program's");
    SepSample sample;
    ASSERT_EQ(sample.generate(&stage), TZC_OK);
    expectRefusal(TZC_EP_PROGRAM, &stage, "is no program's");
}

TEST(ProfileBinary, AStageComesBack) {
    const Bytes bytes = sampleBytes();
    OwnedSep sep;
    ASSERT_TRUE(loadsWhole(TZC_EP_SHADER, bytes, &sep));
    // Saving again and comparing bytes covers whatever the stored form holds. The check after it
    // follows a chain of pointers, which the load has to rebuild.
    EXPECT_EQ(saveProfile(TZC_EP_SHADER, &sep), bytes);
    EXPECT_EQ(
        privMemoriesOf(sep)[1].constValPointers[1]->hwConstLoc.memBase.uav->addr.location->hwRegNo,
        9u);

    // The kernel borrows the tables of sep through a plain copy, so it is not finalized itself;
    // sep releases them. The loaded kernel has tables of its own and no owner, hence the explicit
    // finalize below.
    Kep kep = {.sep = sep, .usesPrintf = 1}, loaded;
    ASSERT_TRUE(loadsWhole(TZC_EP_KERNEL, saveProfile(TZC_EP_KERNEL, &kep), &loaded));
    EXPECT_EQ(saveProfile(TZC_EP_SHADER, &loaded.sep), bytes);
    EXPECT_EQ(tzcFinalizeKEP(&loaded), ztSTATUS_OK);
    // A stage's bytes are no kernel, and the load stops at byte 8, where the tag SEPS stands in a
    // stored stage.
    EXPECT_EQ(tzcLoadEPFromBinary(TZC_EP_KERNEL, bytes.data(), bytes.size(), &loaded), 8u);
}

TEST(ProfileBinary, ACallersBufferIsUsedOrReplaced) {
    const OwnedSep sep;
    const Bytes bytes = saveProfile(TZC_EP_SHADER, &sep);
    // An empty stage takes 6308 bytes, so 100 is too small and 10000 is enough.
    for (const uint32_t size : {100u, 10000u}) {
        // The buffer comes from the library's allocator and is passed by address, because the save
        // may put another in its place. The release at the end takes whichever one the pointer
        // holds by then.
        uint8_t* buffer = hepAllocate<uint8_t>(size);
        std::memset(buffer, 0xab, size);
        const uint32_t capacity = tzcSaveEPToBinary(TZC_EP_SHADER, &sep, &buffer, size);
        EXPECT_EQ(Bytes(buffer, buffer + bytes.size()), bytes);
        // The result is the capacity of the buffer now in use. If the caller's was kept, that is
        // 10000 and its last byte is still the 0xab from the fill; a replacement ends in 0.
        EXPECT_EQ(buffer[capacity - 1], size == capacity ? 0xab : 0);
        releaseOwned(buffer);
    }
}

// Of these places the library reads and writes more kinds than it makes.
TEST(ProfileBinary, EveryKindOfPlaceComesBack) {
    OwnedSep sep;
    // These tables lie on the stack and sep merely points to them. They need to stay in place
    // until the save is done.
    TZC_RESOURCE_MAPPING resources[] = {{0, 0, 11, 12, 13}, {1, 1, 0, 0, 14}, {2, 2, 15, 0, 16}};
    sep.resourceMapping.resourceMappings = resources;
    sep.resourceMapping.countOfResourceMapping = 3;
    TZC_CONST_VAL_MAPPING literals[3] = {};
    for (TZC_CONST_VAL_MAPPING& literal : literals) {
        literal.hwConstLoc.hwAccessMode = TZC_CONST_ACCESS_MEMORY;
        // The distance from the start of the array is the index, so the offsets are 0, 4 and 8,
        // which the loop after the load expects as 4 * i.
        literal.hwConstLoc.memOffset = 4 * (&literal - literals);
    }
    literals[0].hwConstLoc.memKind = TZC_CONST_MEM_VALUE;
    literals[0].hwConstLoc.memBase.value = 0x1234;
    literals[1].hwConstLoc.memKind = TZC_CONST_MEM_RESOURCE;
    // A pointer into another table of the same stage. The stored form cannot keep an address, so
    // the load has to find the entry again; slot 16 below belongs to the third resource.
    literals[1].hwConstLoc.memBase.resource = &resources[2];
    literals[2].hwConstLoc.memKind = TZC_CONST_MEM_NO_BASE;
    sep.constMapping.constValMappings = literals;
    sep.constMapping.countOfConstValMapping = 3;
    TZC_PRIV_CONST_MAPPING value = {.privConstKind = 1, .locationKind = TZC_PRIV_LOCATION_REGISTER};
    value.location.reg = {7, 2};
    sep.staticPrivMapping.privConstantMappings = &value;
    sep.staticPrivMapping.countOfPrivConstantMapping = 1;
    const Bytes bytes = saveProfile(TZC_EP_SHADER, &sep);
    // The record lets go of the stack tables before its owner cleans up, which would otherwise try
    // to release memory that was not allocated.
    sep.resourceMapping = {};
    sep.constMapping = {};
    sep.staticPrivMapping = {};

    OwnedSep loaded;
    ASSERT_TRUE(loadsWhole(TZC_EP_SHADER, bytes, &loaded));
    EXPECT_EQ(saveProfile(TZC_EP_SHADER, &loaded), bytes);
    for (uint32_t i = 0; i < 3; ++i) {
        EXPECT_EQ(std::memcmp(&loaded.resourceMapping.resourceMappings[i], &resources[i],
                              sizeof resources[i]),
                  0);
        EXPECT_EQ(literalsOf(loaded)[i].hwConstLoc.memOffset, 4 * i);
    }
    EXPECT_EQ(literalsOf(loaded)[0].hwConstLoc.memBase.value, 0x1234u);
    EXPECT_EQ(literalsOf(loaded)[1].hwConstLoc.memBase.resource->hwResourceSlot, 16u);
    EXPECT_EQ(privConstsOf(loaded)[0].location.reg.hwRegNo, 7u);
    EXPECT_EQ(privConstsOf(loaded)[0].location.reg.hwChannel, 2u);
}

// The start of the array has to come out the same whether the block's flag or its member type
// shows the missing length, and whichever member is declared first.
TEST(Profiles, SayWhereAnArrayWithoutALengthBegins) {
    const char* inOrder = "uint count; vec4[] entries;";
    const char* turned = "vec4[] layout(offset=16) entries; uint layout(offset=0) count;";
    for (const auto& [blockFlags, members] : {std::pair{uint32_t{NUR_BLOCK_UNSIZED}, inOrder},
                                              {0u, inOrder},  // its type says it too
                                              {0u, turned}}) {
        OwnedPep pep;
        ASSERT_EQ(linkDescriptorSample(&pep, blockFlags, members), ztSTATUS_OK);
        const TZC_UAV_MAPPING& log = pep.vk.descriptorSets[2].storages[0].uavs[4];
        EXPECT_EQ(log.uavKind, TZC_UAV_SIZED_STORAGE_BUFFER);
        // Both values are 16 for different reasons. The count fills bytes 0 to 3 and a vec4 is
        // aligned to 16, so the array begins at 16; the other is the stride, four floats of four
        // bytes.
        EXPECT_EQ(log.uavSize, 16u);
        EXPECT_EQ(log.uavKindWord, 16u);
    }
}

TEST(ProfileBinary, AVulkanProgramComesBackWithoutItsShaders) {
    OwnedPep pep, loaded;
    ASSERT_EQ(linkDescriptorSample(&pep), ztSTATUS_OK);
    const Bytes bytes = saveProfile(TZC_EP_PROGRAM, &pep);
    ASSERT_TRUE(loadsWhole(TZC_EP_PROGRAM, bytes, &loaded));
    EXPECT_EQ(saveProfile(TZC_EP_PROGRAM, &loaded), bytes);

    TZC_HW_CONFIG chip = useChip("small");
    TZC_SYSTEM_CONTEXT context = {&chip};
    // Index 0 takes the commands of the linked program and index 1 those of the loaded one, chosen
    // below by comparing the pointer.
    std::vector<uint32_t> commands[2];
    for (Pep* profile : {&pep, &loaded}) {
        ASSERT_EQ(profile->countOfAttributes, 2u);
        const TZC_PROG_ATTRIBUTE_ENTRY& corners = profile->attributes[0];
        EXPECT_STREQ(corners.name, "corners");
        EXPECT_EQ(corners.componentFlags, TZC_COMPONENT_SIGNED);
        EXPECT_EQ(corners.type, NUR_TYPE_INT_X2);
        EXPECT_EQ(corners.arrayLength, 2u);
        // One bit for each element of the array: two elements give 0x3, and they stand at
        // locations 3 and 4.
        EXPECT_EQ(corners.validLocationMask, 0x3u);
        EXPECT_EQ(profile->attributes[1].ordinal, 1u);
        EXPECT_THAT(std::span(corners.locations, corners.countOfLocations), ElementsAre(3, 4));

        ASSERT_EQ(profile->vk.countOfDescriptorSets, 3u);
        const TZC_PROG_VK_DESCRIPTOR_SET& set = profile->vk.descriptorSets[2];
        // Bit n stands for stage n, so 0x11 is stages 0 and 4. The active mask is narrower, with
        // stage 0 alone.
        EXPECT_EQ(set.uniformBuffers[0].entry.stageMask, 0x11u);
        EXPECT_EQ(set.uniformBuffers[0].entry.activeStageMask, 0x1u);
        EXPECT_EQ(set.storages[0].uavs[4].uavKind, TZC_UAV_SIZED_STORAGE_BUFFER);
        EXPECT_EQ(set.storages[0].uavs[4].uavSize, 16u);
        // The stored form has no stride.
        EXPECT_EQ(set.storages[0].uavs[4].uavKindWord, profile == &pep ? 16u : 0u);
        EXPECT_EQ(set.combined[0].sampledTextures[4], UINT32_MAX);
        EXPECT_EQ(set.combined[0].resOpMasks[0], 0u);
        EXPECT_EQ(set.combined[0].resOpMasks[1] & 0x2, 0x2u);
        // Each texture's second layer has a slot of its own.
        const std::span<const TZC_PRIV_SAMPLER_MAPPING> layers = privSamplersOf(profile->stages[4]);
        ASSERT_EQ(layers.size(), 4u);
        // The first two pointers come from the combined entry and the other two from the pair.
        // Together they have to match the four layers of stage 4 in this order, compared by
        // content.
        TZC_PRIV_SAMPLER_MAPPING* const* found[] = {
            &set.combined[0].stages[4].privSamplers[0], &set.combined[0].stages[4].privSamplers[1],
            &profile->vk.pairs[0].privSamplers[0], &profile->vk.pairs[0].privSamplers[1]};
        for (uint32_t i = 0; i < 4; ++i) {
            // An assertion, since the lines after it go through the pointer.
            ASSERT_TRUE(*found[i]) << i;
            EXPECT_EQ((*found[i])->target->hwSamplerSlot, layers[i].target->hwSamplerSlot);
            EXPECT_EQ((*found[i])->privIndex, layers[i].privIndex);
        }
        EXPECT_EQ(set.texelBuffers[0].stages[4].texture.mode, TZC_TEXEL_BUFFER_IN_SAMPLER);
        EXPECT_EQ(set.texelBuffers[1].stages[4].texture.mode, TZC_TEXEL_BUFFER_IN_CONSTANTS);
        EXPECT_EQ(set.texelBuffers[1].stages[4].texture.location->hwRegRange, 1u);
        EXPECT_EQ(set.texelBuffers[1].texelFormat, uint32_t{NUR_IMAGE_RGBA16UI});
        EXPECT_EQ(set.texelBuffers[2].texelFormat, uint32_t{NUR_IMAGE_RGBA16I});
        EXPECT_EQ(set.inputAttachments[0].stages[4].uav.addr.location->hwRegRange, 1u);
        EXPECT_EQ(profile->vk.pushConstants[0].activeStageMask, 0x1u);
        EXPECT_EQ(profile->vk.pushConstants[0].size, 16u);

        ASSERT_EQ(profile->vk.countOfPairs, 1u);
        const TZC_PROG_VK_SAMPLER_TEXTURE_PAIR& pair = profile->vk.pairs[0];
        EXPECT_EQ(pair.texture.entry->entry.binding.binding, 3u);
        EXPECT_EQ(pair.sampler.entry->entry.binding.binding, 4u);
        // Compared with the linked program in both rounds, so the loaded one is measured against
        // the original and not against itself.
        EXPECT_EQ(pair.mapping->hwSamplerSlot,
                  pep.vk.descriptorSets[2].samplers[0].stages[4].hwSamplerSlot);
        EXPECT_EQ(set.sampledTextures[0].stages[4].pairs.count, 1u);

        // A stage's place in this list is its index in the program: 0 and 4 are filled, and the
        // three between are null.
        const TZC_HW_LINK_REQUEST request = {
            &context, {&profile->stages[0], {}, {}, {}, &profile->stages[4]}};
        TZC_HW_PIPELINE_SHADERS_STATES states;
        ASSERT_EQ(tzcProgramHwShaderStages(&request, &states, 0), ztSTATUS_OK);
        // The size is in bytes and the buffer in words of four. The words are copied because the
        // finalize below ends the states that hold them.
        commands[profile == &loaded].assign(states.stateBuffer,
                                            states.stateBuffer + states.stateBufferSize / 4);
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&context, &states), ztSTATUS_OK);

        // The same two stages in each other's places. The call has to look at the kind of each
        // stage, and the message names both the wrong place and the right one.
        const TZC_HW_LINK_REQUEST swapped = {
            &context, {&profile->stages[4], {}, {}, {}, &profile->stages[0]}};
        hepTestCaptureConsole();
        EXPECT_EQ(tzcProgramHwShaderStages(&swapped, &states, 0), ztSTATUS_INVALID_ARGUMENT);
        EXPECT_THAT(hepTestTakeConsole(),
                    testing::HasSubstr("fragment stage in place 0, and its place is 4"));
    }
    // Equal commands show that the loaded program drives the hardware like the linked one, which
    // equal bytes alone do not prove.
    EXPECT_EQ(commands[0], commands[1]);
}

TEST(ProfileBinary, TheTablesOfOpenGlComeBack) {
    const Bytes bytes = openGlSample();
    OwnedPep pep;
    ASSERT_TRUE(loadsWhole(TZC_EP_PROGRAM, bytes, &pep));
    EXPECT_EQ(saveProfile(TZC_EP_PROGRAM, &pep), bytes);
    // These checks reach through nested tables to a sampler, a block's value and a name, all held
    // by pointer, so each has to be rebuilt by the load.
    EXPECT_EQ(pep.gl.blocks[0].members[0].uniform.stages[1].items[1].sampler->hwSamplerSlot, 9u);
    EXPECT_EQ(*pep.gl.blocks[0].value, 77u);
    EXPECT_STREQ(pep.gl.interfaces[1].name, "tint");
}

TEST(ProfileBinary, DamageStopsTheLoadWhereItIs) {
    const Bytes good = sampleBytes();
    const size_t endPc = 40 + 16 * 6;
    // One word is written at offset at, and the load has to return stopsAt, the place where it
    // noticed. A wrong tag shows after its four bytes. A count of 0x10000000 is refused as soon as
    // it is read, at tag + 8, before entries are looked for.
    const struct {
        const char* what;
        size_t at, stopsAt;
        uint32_t word;
    } rows[] = {
        {"tag", find(good, "COMS"), find(good, "COMS") + 4, 0},
        {"count", find(good, "SMMS") + 4, find(good, "SMMS") + 8, 0x10000000},
        {"end of the code", endPc, endPc + 8, 6},
        {"entry of the default block", find(good, "DUBS") + 4, find(good, "DUBS") + 16, 1},
    };
    for (const auto& [what, at, stopsAt, word] : rows) {
        // Each row starts from an undamaged copy, so one wrong word is the sole cause of the stop.
        Bytes bytes = good;
        std::memcpy(&bytes[at], &word, sizeof word);
        OwnedSep sep;
        EXPECT_EQ(tzcLoadEPFromBinary(TZC_EP_SHADER, bytes.data(), bytes.size(), &sep), stopsAt)
            << what;
    }
}

TEST(ProfileBinary, APointerToAnEntryThatIsNotThereIsRefused) {
    for (const uint32_t locations : {0, 1}) {
        TZC_IO_REG_MAPPING slot = {};
        // The mapping should lead to an entry of one of the program's stages, but slot is a local
        // and all the stages are empty. The saved reference has no target, with or without a
        // location beside it.
        TZC_PROG_ATTRIBUTE_ENTRY attribute = {};
        uint32_t location = 0;
        attribute.mapping = &slot;  // of a stage that has none
        attribute.locations = &location;
        attribute.countOfLocations = locations;
        OwnedPep pep, loaded;
        pep.attributes = &attribute;
        pep.countOfAttributes = 1;
        const Bytes bytes = saveProfile(TZC_EP_PROGRAM, &pep);
        // The attribute is a local as well, so the record drops it before its owner cleans up.
        pep.attributes = nullptr;
        pep.countOfAttributes = 0;
        EXPECT_FALSE(loadsWhole(TZC_EP_PROGRAM, bytes, &loaded)) << locations;
    }
}

TEST(ProfileBinary, OfACutFileNothingIsLeft) {
    OwnedPep whole;
    ASSERT_EQ(linkDescriptorSample(&whole), ztSTATUS_OK);
    const Bytes good = saveProfile(TZC_EP_PROGRAM, &whole);
    // Begins one byte short of the whole and goes down in steps of 997. The last step is cut to
    // what is left, so the unsigned size ends at 0 and does not wrap: 2500, 1503, 506, then the
    // end.
    for (size_t size = good.size() - 1; size > 0; size -= std::min<size_t>(size, 997)) {
        OwnedPep pep;
        hepTestCaptureConsole();
        // The place where the load stopped cannot lie behind the cut.
        EXPECT_LE(tzcLoadEPFromBinary(TZC_EP_PROGRAM, good.data(), size, &pep), size);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA, "cut off"), "");
        // Stages read in full before the cut have to be gone as well, so a caller is not left with
        // half a program.
        EXPECT_FALSE(std::ranges::any_of(pep.stages, [](const Sep& stage) {
            return tzcIsValidSEP(&stage) != 0;
        })) << size;
        EXPECT_EQ(pep.countOfAttributes + pep.vk.countOfDescriptorSets, 0u) << size;
    }
}

TEST(ProfileBinary, ALackOfMemoryIsReported) {
    const Bytes bytes = sampleBytes();
    OwnedSep whole;
    ASSERT_TRUE(loadsWhole(TZC_EP_SHADER, bytes, &whole));
    // Each round moves the failing allocation one further along. Once the load needs no more than
    // successes allocations, none of them fails, it comes through, and the loop ends.
    for (uint64_t successes = 0;; ++successes) {
        OwnedSep sep;
        hepTestFailOneAllocationAfter(successes);
        const bool isLoaded = loadsWhole(TZC_EP_SHADER, bytes, &sep);
        // Set again for the save, so that its count starts anew whether or not the load reached
        // its failing allocation.
        hepTestFailOneAllocationAfter(successes);
        const Bytes saved = saveProfile(TZC_EP_SHADER, &whole);
        // Failures are switched off before the results are checked and before the next round, as
        // the setting outlasts the calls.
        hepTestFailAllocationsAfter(kHepNeverFail);
        // A save that runs out of memory gives nothing at all; a part of the profile would be an
        // error.
        EXPECT_TRUE(saved.empty() || saved == bytes);
        if (!isLoaded) continue;
        EXPECT_EQ(saveProfile(TZC_EP_SHADER, &sep), bytes);
        break;
    }
}

}  // namespace
