// The profile of one stage: what generation writes, what the last pass adds, and how it prints.
#include <gmock/gmock.h>

#include "bed/chip_with.h"
#include "bed/machine/machine.h"
#include "bed/option_word.h"
#include "bed/program/stage.h"
#include "hep_test.h"
#include "profile/io_layout.h"
#include "profile/program/record.h"
#include "profile/program_sample.h"
#include "profile/sep/generate.h"
#include "profile/sep_sample.h"

using namespace tzc;
using testing::HasSubstr;

namespace {

// Returns what the printer writes to the console. Runs of line breaks are folded into one, so the
// expected texts need not follow its blank lines. The chip is taken by value because the context
// wants a pointer to one that is not const.
std::string printed(TZC_HW_CONFIG chip, const Sep& sep, const NUR_Shader* shader = nullptr) {
    const TZC_SYSTEM_CONTEXT context = {&chip};
    hepTestCaptureConsole();
    EXPECT_EQ(tzcPrintSEP(&context, &sep, shader), ztSTATUS_OK);
    return std::regex_replace(hepTestTakeConsole(), std::regex("\n+"), "\n");
}

TEST(Sep, PrintsWhereEverythingLies) {
    SepSample sample;
    OwnedSep sep;
    ASSERT_EQ(sample.generate(&sep), TZC_OK);
    const std::string text = printed(sample.chip, sep);
    EXPECT_THAT(
        text,
        HasSubstr("[ Generated Shader Executable Profile <PS>] ************\nSEP_1_0\nvk_ps_"));
    // The numbers go back to SepSample: three registers, both kinds of spilling, and c8 shared by
    // two vec2. The lines with m@ are the spilled table at bytes 16 and 28, whose fourth component
    // has no value of its own and prints as user-defined. The front face prints as vface although
    // the shader text puts it into a register.
    EXPECT_THAT(text, HasSubstr(R"(instCount = 6
endPC = 1
tempRegCount = 3
[exe-hints]
executeOnDual16: off
allocCrByUnifiedMode: unified
allocSrByUnifiedMode: unified
gprSpilled: yes
crSpilled: yes
executeOnSampleFreq: off
earlyPixelTestInRa: no
[mapping tables]
i0.x       ------>    vface
i3.xy      ------>    r1.xy
o0.xyzw    ------>    r2.xyzw (color)
o1.z       ------>    r0.z (depth)
c8 = {1.000000(0x3f800000),2.000000(0x40000000),3.000000(0x40400000),4.000000(0x40800000)}
m@16 = {0.000000(0x00000000),1.000000(0x3f800000),2.000000(0x40000000),user-defined}
m@28 = {10.000000(0x41200000),11.000000(0x41300000),12.000000(0x41400000),user-defined}
[code]
0000: mov)"));
}

// The rows give client, stage, the hint words from index 1 on, and the lines to be printed. The
// same word can mean different things: for Vulkan the third word 2 is a triangle, for DirectX 7 is
// a patch of three. The tessellation state is printed for the hull stage with DirectX but for the
// domain stage with Vulkan, and the other stage prints only its control point counts.
TEST(Sep, PrintsWhatEachStageIsTold) {
    const std::tuple<uint32_t, uint32_t, std::vector<uint32_t>, const char*> cases[] = {
        {TZC_SEP_CLIENT_VK,
         TZC_SEP_STAGE_GS,
         {6, 3, 2, 1},
         "inputPrim: triangle\noutputPrim: linestrip\nmaxOutputVtxCount: 6\ninstanceCount: 3\n"},
        {TZC_SEP_CLIENT_DX,
         TZC_SEP_STAGE_GS,
         {6, 3, 7, 2},
         "inputPrim: patch_3\noutputPrim: triaglestrip\nmaxOutputVtxCount: 6\ninstanceCount: 3\n"},
        {TZC_SEP_CLIENT_DX,
         TZC_SEP_STAGE_HS,
         {4, 5, 2, 1, 3, 64},
         "inputCtrlPointCount: 4\noutputCtrlPointCount: 5\ntessDomainType: quad\n"
         "tessPartitionType: pow2\ntessOutputPrim: triangle_ccw\nmaxTessFactor: 64\n"},
        {TZC_SEP_CLIENT_DX, TZC_SEP_STAGE_DS, {4}, "inputCtrlPointCount: 4\n"},
        {TZC_SEP_CLIENT_VK,
         TZC_SEP_STAGE_HS,
         {4, 5},
         "inputCtrlPointCount: 4\noutputCtrlPointCount: 5\n"},
        {TZC_SEP_CLIENT_VK,
         TZC_SEP_STAGE_DS,
         {4, 0, 0, 3, 1, 8},
         "inputCtrlPointCount: 4\ntessDomainType: isoline\ntessPartitionType: fractional_even\n"
         "tessOutputPrim: line\nmaxTessFactor: 8\n"},
    };
    for (const auto& [client, stage, hints, expected] : cases) {
        OwnedSep sep;
        sep.shVersion = client << 24 | stage << 16;
        // The words that a row does not list stay as initialization left them. In the first row 6
        // is the vertex limit, 3 the instance count, 2 the input and 1 the output primitive.
        std::ranges::copy(hints, &sep.exeHints.words[1]);
        // The lines are framed by the one before and the one after them, so a hint printed too
        // many fails the test just like a missing one.
        EXPECT_THAT(printed(useChip(), sep),
                    HasSubstr("crSpilled: no\n" + std::string(expected) + "[mapping tables]\n"));
    }
}

// Takes a generated profile and changes its mapping entries by hand, which reaches printed forms
// that the sample itself does not produce.
TEST(Sep, PrintsHalvesMemoryAndWhatIsCaptured) {
    SepSample sample;
    OwnedSep sep;
    ASSERT_EQ(sample.generate(&sep), TZC_OK);
    TZC_IO_MAPPING_TABLE &inputs = sep.inputMapping.perVertex,
                         &outputs = sep.outputMapping.perVertex;
    // Gives x and y of input 3 a second half in r1, channels 2 and 3, so the printer has to add
    // r1.zw behind the slash.
    for (uint32_t c = 0; c < 2; ++c) {
        TZC_IO_CHANNEL_MAPPING& channel = inputs.ioRegMappings[3].ioChannelMapping[c];
        channel.flags |= TZC_IO_CHANNEL_HAS_HIGH_HALF;
        channel.hwRegNoHigh = 1;
        channel.hwChannelHigh = 2 + c;
    }
    // Bit n of the mask stands for output n, so 1 marks o0 alone as captured. Output 1 is moved to
    // memory and loses its register name for vci0.
    outputs.soIoIndexMask = 1;
    outputs.ioRegMappings[1].inMemory = 1;
    EXPECT_THAT(printed(sample.chip, sep), HasSubstr(R"(
i3.xy      ------>    r1.xy/r1.zw
o0.xyzw    ------>    r2.xyzw (color, streamout)
o1.z       ------>    vci0 (depth)
)"));

    // Two that are numbered can share an index.
    for (const uint32_t c : {1, 3}) outputs.ioRegMappings[0].ioChannelMapping[c].usageIndex = 2;
    // Channels y and w now carry usage index 2 while x and z keep 0. The printer has to group by
    // that index, so o0 falls apart into two lines with interleaved channels.
    EXPECT_THAT(printed(sample.chip, sep), HasSubstr(R"(
o0.xz      ------>    r2.xz (color, streamout)
o0.yw      ------>    r2.yw (color2, streamout)
)"));
}

// Checks the entries of the tables and the references between them, which the printed text shows
// only in part.
TEST(Sep, LinksItsEntries) {
    SepSample sample;
    // Set before generation to two different values, so a profile that leaves these ids out or
    // swaps them is noticed.
    sample.chip.caps.productId = 7;
    sample.chip.caps.customerId = 8;
    OwnedSep sep;
    ASSERT_EQ(sample.generate(&sep), TZC_OK);
    // The highest constant register in use is 10, that of size, and registers count from 0, so
    // there are 11.
    EXPECT_EQ(sep.constMapping.hwConstRegCount, 11u);
    EXPECT_EQ(sep.samplerMapping.samplerCount, 3u);
    EXPECT_FALSE(sep.outputMapping.perVertex.isPerPrim);
    EXPECT_TRUE(sep.outputMapping.perPrim.isPerPrim);
    // Three textures from slot 5 on end at slot 7.
    EXPECT_EQ(sep.samplerMapping.maxHwSamplerSlot, 7);
    // The flat qualifier of uv at location 3 must arrive at each channel that is used; channel 1
    // stands for them here.
    EXPECT_EQ(sep.inputMapping.perVertex.ioRegMappings[3].ioChannelMapping[1].flags,
              TZC_IO_CHANNEL_USED | TZC_IO_CHANNEL_FLAT);

    EXPECT_EQ(sep.chip, sample.chip.caps.chipModel);
    EXPECT_EQ(sep.chipRevision, sample.chip.caps.chipRevision);
    EXPECT_EQ(sep.productID, sample.chip.caps.productId);
    EXPECT_EQ(sep.customerID, sample.chip.caps.customerId);
    EXPECT_EQ(sep.constMapping.maxHwConstRegIndex, 10);
    EXPECT_EQ(sep.constMapping.constUsageFlags, TZC_CONST_ARRAY_EXISTS);
    // A literal in a constant register, such as c8, spans one register. Those with another access
    // mode lie in memory and span none.
    for (const TZC_CONST_VAL_MAPPING& literal : literalsOf(sep)) {
        EXPECT_EQ(literal.hwConstLoc.firstValidChannel, 0u);
        EXPECT_EQ(literal.hwConstLoc.hwRegRange, literal.hwConstLoc.hwAccessMode ? 0u : 1u);
    }
    // Each uniform follows the one before.
    const TZC_CONST_ARRAY_MAPPING& uniforms = *sep.constMapping.constArrayMappings;
    EXPECT_EQ(uniforms.constKind, 3u);
    // next is the sum of the sizes so far. exchange hands out the old sum as the expected start
    // and stores the new one, so gaps and overlaps both fail, and what is left at the end has to
    // be the total.
    uint32_t next = 0;
    for (const TZC_CONST_SUB_ARRAY_MAPPING& uniform :
         std::span(uniforms.subArrayMappings, uniforms.countOfSubArrayMapping)) {
        EXPECT_EQ(uniform.startIdx, std::exchange(next, next + uniform.subArraySize));
        EXPECT_EQ(uniform.subArraySize, 1u);
    }
    EXPECT_EQ(uniforms.totalRegCount, next);
    // The spill address is placed with the swizzle xxxx, so only bit 0 of the channel mask may be
    // set.
    EXPECT_EQ(subArrayOf(sep, sample.symbol("spillAddress"), 0)->validChannelMask, 0x1u);
    for (uint32_t i = 0; i < sep.samplerMapping.countOfSamplerMapping; ++i) {
        EXPECT_EQ(sep.samplerMapping.samplerMappings[i].samplerIndex, i);
        // Entry i is sampler i and takes slot 5 + i, so the array is listed in order and without
        // gaps.
        EXPECT_EQ(sep.samplerMapping.samplerMappings[i].hwSamplerSlot, 5 + i);
    }

    // A uniform without a register keeps its entry, and the -1 given by SepSample appears as
    // UINT32_MAX.
    const TZC_CONST_SUB_ARRAY_MAPPING* homeless = subArrayOf(sep, sample.symbol("homeless"), 0);
    ASSERT_TRUE(homeless);
    EXPECT_EQ(homeless->hwFirstConstLoc.hwRegNo, UINT32_MAX);

    // Two images, the spilled registers, the spilled constants.
    ASSERT_EQ(sep.uavMapping.countOfUavMapping, 4u);
    // Register and channel mask of each address: the images fill registers 5 and 6 with all four
    // channels, while the two memory blocks share register 9 and use only x and only y.
    const uint32_t addresses[4][2] = {{5, 0xf}, {6, 0xf}, {9, 0x1}, {9, 0x2}};
    for (uint32_t i = 0; i < 4; ++i) {
        const TZC_UAV_MAPPING& uav = sep.uavMapping.uavMappings[i];
        EXPECT_EQ(uav.uavIndex, i);
        EXPECT_EQ(uav.uavKind, i < 2 ? TZC_UAV_IMAGE : TZC_UAV_BLOCK);
        EXPECT_EQ(uav.uavFlag, i < 2 ? 0u : 1u);
        // addr is read as a location only after the kind has confirmed that it is one, hence the
        // ASSERT in place of an EXPECT.
        ASSERT_EQ(uav.addrSourceKind, TZC_UAV_ADDR_LOCATION);
        EXPECT_EQ(uav.addr.location->hwRegNo, addresses[i][0]);
        EXPECT_EQ(uav.addr.location->validChannelMask, addresses[i][1]);
    }
    // The first private memory holds the spilled registers and has the shader's spillSize of 4096.
    // The second holds the spilled constants and points at one literal for each of the two
    // elements of table.
    ASSERT_EQ(privMemoriesOf(sep).size(), 2u);
    EXPECT_EQ(privMemoriesOf(sep)[0].uav->uavSize, 4096u);
    ASSERT_EQ(privMemoriesOf(sep)[1].countOfConstValPointers, 2u);
    // Follows the chain from a literal back to the memory it lies in: the block must have the 40
    // bytes that SepSample gave it.
    EXPECT_EQ(privMemoriesOf(sep)[1].constValPointers[1]->hwConstLoc.memBase.uav->uavSize, 40u);

    ASSERT_EQ(privConstsOf(sep).size(), 1u);
    const TZC_PRIV_CONST_MAPPING& size = privConstsOf(sep)[0];
    EXPECT_EQ(size.privConstKind, TZC_PRIV_CONST_SAMPLER_LEVEL_BASE_SIZE);
    EXPECT_EQ(size.location.subArray->hwFirstConstLoc.hwRegNo, 10u);
    // size was linked to textures by symbol id; the profile has to have resolved this to the
    // symbol itself.
    EXPECT_EQ(size.data, sample.symbol("textures"));
}

// Turns the textures and the pictures into extra layers of two new uniforms that no instruction
// reads. Such an owner has no entry to refer to, so the layers must report UINT32_MAX and not some
// index that happens to be valid.
TEST(Sep, NamesNoOwnerOfALayerWhoseImageIsNotRead) {
    SepSample sample;
    for (const char* name : {"textures", "pictures"}) {
        NUR_Symbol* layer = sample.symbol(name);
        uint32_t ownerId;
        // The owner gets the kind and the type of its layer but no flag that marks it as used, and
        // no register.
        ASSERT_EQ(NUR_Shader_AddSymbolWithName(
                      sample.shader.get(), layer->kind, (std::string("unread ") + name).c_str(),
                      typeAt(sample.shader.get(), layer->typeId), NUR_UNIFORM_PLAIN, &ownerId),
                  TZC_OK);
        layer->storageClass = NUR_UNIFORM_EXTRA_LAYER;
        layer->flags |= NUR_SYMFLAG_COMPILER_GEN;
        layer->uniform->linkedSymbol = ownerId;
    }
    OwnedSep sep;
    ASSERT_EQ(sample.generate(&sep), TZC_OK);
    ASSERT_EQ(privSamplersOf(sep).size(), 3u);
    for (const auto& entry : privSamplersOf(sep)) EXPECT_EQ(entry.privIndex, UINT32_MAX);
    // The two memories for spilling come first, as in the plain sample. The two pictures follow
    // them, which is why only the last two entries are looked at.
    ASSERT_EQ(privMemoriesOf(sep).size(), 4u);
    for (const auto& entry : privMemoriesOf(sep).last(2)) EXPECT_EQ(entry.privMemIndex, UINT32_MAX);
}

// Two arrays of three textures make six entries. They begin at slot 5, so the highest slot is 5 +
// 6 - 1 = 10.
TEST(Sep, AnArrayOfArraysHasAnEntryForEachTexture) {
    SepSample sample;
    NUR_Symbol* textures = sample.symbol("textures");  // three of them
    // The old type id goes in as the element type, and the id of the new array type is written
    // back into the same field of the symbol.
    ASSERT_EQ(
        NUR_Shader_AddArrayType(sample.shader.get(), textures->typeId, 2, 0, &textures->typeId),
        TZC_OK);
    OwnedSep sep;
    ASSERT_EQ(sample.generate(&sep), TZC_OK);
    EXPECT_EQ(sep.samplerMapping.samplerCount, 6u);
    EXPECT_EQ(sep.samplerMapping.maxHwSamplerSlot, 10);
    ASSERT_EQ(sep.samplerMapping.countOfSamplerMapping, 6u);
    EXPECT_EQ(sep.samplerMapping.samplerMappings[5].hwSamplerSlot, 10u);
}

// Follows the links between the default block, its members and the private constants, first in a
// generated profile and then in one that was saved and loaded again.
TEST(Sep, ListsTheValuesThatTheDriverPutsIntoTheDefaultBlock) {
    SepSample sample;
    NUR_Symbol *block, *address, *size = sample.symbol("size");
    // The block and the uniform with its address are made here by hand. The address is marked as
    // used and placed in register 7, so that it gets an entry of its own.
    ASSERT_EQ(NUR_Shader_GetDefaultUBO(sample.shader.get(), 1, &block, &address), TZC_OK);
    block->uniformBlock->dataSize = 64;
    address->flags |= NUR_UNIFLAG_USED;
    address->uniform->hwReg = 7;
    // size gives up its register and lies at byte 32 of the block instead, so its entry must name
    // a member of the block and no longer a register.
    size->flags |= NUR_UNIFLAG_MOVED_TO_DUBO;
    size->uniform->hwReg = -1;
    size->uniform->offset = 32;
    OwnedSep sep;
    ASSERT_EQ(sample.generate(&sep), TZC_OK);
    const TZC_DEFAULT_UBO_MAPPING_TABLE& table = sep.defaultUboMapping;
    EXPECT_EQ(table.dubSize, 64u);
    // One entry is the address of the block, the other is size. Their order is not assumed: the
    // table's own index leads to the address.
    ASSERT_EQ(privConstsOf(sep).size(), 2u);
    const TZC_PRIV_CONST_MAPPING& place = privConstsOf(sep)[table.dubAddressEntryIndex];
    EXPECT_EQ(place.privConstKind, TZC_PRIV_CONST_DEFAULT_UBO_ADDRESS);
    EXPECT_EQ(place.location.subArray->hwFirstConstLoc.hwRegNo, 7u);
    ASSERT_EQ(table.countOfDubMembers, 1u);
    EXPECT_EQ(table.dubMembers[0].memberOffset, 32u);
    EXPECT_EQ(privConstsOf(sep)[table.dubMembers[0].privConstIndex].privConstKind,
              TZC_PRIV_CONST_SAMPLER_LEVEL_BASE_SIZE);

    const Bytes bytes = saveProfile(TZC_EP_SHADER, &sep);
    OwnedSep loaded;
    // Saving the loaded profile must give the same bytes again, which compares everything that is
    // stored although the pointers of the two profiles differ.
    ASSERT_TRUE(loadsWhole(TZC_EP_SHADER, bytes, &loaded));
    EXPECT_EQ(saveProfile(TZC_EP_SHADER, &loaded), bytes);
    ASSERT_EQ(loaded.defaultUboMapping.countOfDubMembers, 1u);
    const auto& member = loaded.defaultUboMapping.dubMembers[0];
    EXPECT_EQ(member.memberOffset, 32u);
    // The link has to hold both ways after loading: the member names the private constant, and the
    // constant names member 0 of the block.
    const TZC_PRIV_CONST_MAPPING& value = privConstsOf(loaded)[member.privConstIndex];
    EXPECT_EQ(value.locationKind, TZC_PRIV_LOCATION_DEFAULT_UBO);
    EXPECT_EQ(value.location.dubMember, 0u);
}

// Sets one usage mark at a time and expects exactly one of the six hints, so a mark that leaks
// into a neighbouring hint is caught as well.
TEST(Sep, SaysWhatKindsOfInstructionsTheShaderHas) {
    constexpr TZC_HINT kHints[] = {TZC_HINT_middleMemoryUse,   TZC_HINT_middleControlUse,
                                   TZC_HINT_middleTextureUse,  TZC_HINT_machineMemoryUse,
                                   TZC_HINT_machineControlUse, TZC_HINT_machineTextureUse};
    for (uint32_t used = 0; used < std::size(kHints); ++used) {
        SepSample sample;
        // The first three hints belong to the lowered middle level, the last three to the machine
        // level. For used = 4 that gives the machine level and row 4 % 3 = 1, control.
        const uint32_t level = used < 3 ? NUR_LEVEL_MIDDLE_LOWERED : NUR_LEVEL_MACHINE;
        sample.shader->instUsage[used % 3][level] = 1;
        OwnedSep sep;
        ASSERT_EQ(sample.generate(&sep), TZC_OK);
        for (uint32_t i = 0; i < std::size(kHints); ++i)
            EXPECT_EQ(hintOf(sep, kHints[i]), i == used) << i;
    }
}

// What the hints say of a shader after a change, and did not say before it.
struct HintRow {
    // The change is a plain function pointer, so the lambdas in the table cannot capture anything.
    const char* head;
    void (*change)(NUR_Shader& shader);
    std::vector<std::pair<TZC_HINT, uint32_t>> said;
};

TEST(Sep, SaysInItsHintsWhatThePassesFoundOut) {
    constexpr const char *kTc = "VK:TC", *kTe = "VK:TE", *kGs = "VK:geometry", *kPs = "VK:fragment",
                         *kGps = "VK:compute\ngroup_size 1 1 1",
                         *kCl = "CL:compute\ngroup_size 1 1 1";
    // Each row names only the hints that its change may alter. Some are derived: marking
    // positionUsage[2] gives mask 4, which is bit 2, and pointCoordUsage[1] gives mask 2. In the
    // row for the tessellation code the low seven bits are cleared first and then set to 0x11, and
    // four hints follow from that one word.
    const HintRow rows[] = {
        {kPs,
         [](auto& s) { s.flags |= NUR_SHADERFLAG_SEPARATE_PROGRAM; },
         {{TZC_HINT_isSeparateProgram, 1}}},
        {kPs, [](auto& s) { s.dual16Mode = 1; }, {{TZC_HINT_executeOnDual16, 1}}},
        {kPs,
         [](auto& s) { s.isUnifiedUniforms = 1; },
         {{TZC_HINT_allocCrByUnifiedMode, TZC_ALLOC_GPIPE_BOTTOM_PS_TOP},
          {TZC_HINT_allocSrByUnifiedMode, TZC_ALLOC_GPIPE_BOTTOM_PS_TOP}}},
        {kPs, [](auto& s) { s.isRegSpilled = 1; }, {{TZC_HINT_gprSpilled, 1}}},
        {kPs, [](auto& s) { s.spillSize = 64; }, {{TZC_HINT_gprSpillSize, 64}}},
        {kPs, [](auto& s) { s.isConstSpilled = 1; }, {{TZC_HINT_crSpilled, 1}}},
        {kGs, [](auto& s) { s.stageInfoReg = 2; }, {{TZC_HINT_stageInfoRegNo, 2}}},
        {kGs, [](auto& s) { s.stageInfoChannel = 2; }, {{TZC_HINT_stageInfoChannel, 2}}},
        {kGps,
         [](auto& s) { s.flags2 |= NUR_SHADERFLAG2_GROUP_ID_OFFSET; },
         {{TZC_HINT_groupIdOffset, 1}}},
        {kGps,
         [](auto& s) { s.flags2 |= NUR_SHADERFLAG2_ROBUST_ADDRESSES; },
         {{TZC_HINT_robustAddresses, 1}}},

        {kTc,
         [](auto& s) { s.layout.tess.inputVertexCount = 5; },
         {{TZC_HINT_inputCtrlPointCount, 5}}},
        {kTc,
         [](auto& s) { s.layout.tess.outputVertexCount = 5; },
         {{TZC_HINT_outputCtrlPointCount, 5}}},
        {kTc,
         [](auto& s) { s.layout.tess.isOutputVerticesRead = 1; },
         {{TZC_HINT_readsOutputVertices, 1}}},
        {kTc,
         [](auto& s) { s.flags |= NUR_SHADERFLAG_COMPACT_PATCH_IO; },
         {{TZC_HINT_hsCompactPatchIo, 1}}},
        {kTe,
         [](auto& s) { s.layout.tess.inputVertexCount = 5; },
         {{TZC_HINT_inputCtrlPointCount, 5}}},
        {kTe,
         [](auto& s) { s.layout.tess.code = (s.layout.tess.code & ~0x7f) | 1 | 1 << 4; },
         {{TZC_HINT_tessDomainType, TZC_TESS_DOMAIN_QUAD},
          {TZC_HINT_tessPartitionType, TZC_TESS_PARTITION_FRACTIONAL_EVEN},
          {TZC_HINT_tessOutputPrim, TZC_TESS_OUTPUT_TRIANGLE_CCW},
          {TZC_HINT_maxTessFactor, 64}}},

        {kGs, [](auto& s) { s.layout.geometry.invocations = 5; }, {{TZC_HINT_instanceCount, 5}}},
        {kGs,
         [](auto& s) { s.layout.geometry.maxVertices = 5; },
         {{TZC_HINT_maxOutputVtxCount, 5}}},
        {kGs,
         [](auto& s) { s.layout.geometry.inputPrimitive = 3; },
         {{TZC_HINT_inputPrim, TZC_GS_INPUT_TRIANGLE}, {TZC_HINT_inputVtxCountPerPrim, 3}}},
        {kGs,
         [](auto& s) { s.layout.geometry.outputPrimitive = NUR_GEOMETRY_LINE_STRIP; },
         {{TZC_HINT_outputPrim, TZC_GS_OUTPUT_LINE_STRIP}}},
        {kGs,
         [](auto& s) { s.flags |= NUR_SHADERFLAG_RESTARTS_STRIPS; },
         {{TZC_HINT_restartsStrips, 1}}},

        {kPs, [](auto& s) { s.isEarlyFragTest = 1; }, {{TZC_HINT_earlyPixelTestInRa, 1}}},
        {kPs, [](auto& s) { s.hasKill = 1; }, {{TZC_HINT_hasKill, 1}}},
        {kPs, [](auto& s) { s.usesDsx = 1; }, {{TZC_HINT_usesDsx, 1}}},
        {kPs, [](auto& s) { s.usesDsy = 1; }, {{TZC_HINT_usesDsy, 1}}},
        {kPs, [](auto& s) { s.flags2 |= NUR_SHADERFLAG2_USES_DSY; }, {{TZC_HINT_takesDsy, 1}}},
        {kPs, [](auto& s) { s.specialInputReg = 5; }, {{TZC_HINT_psSpecialInputRegNo, 5}}},
        {kPs, [](auto& s) { s.specialInputChannel = 3; }, {{TZC_HINT_psSpecialInputChannel, 3}}},
        {kPs,
         [](auto& s) { s.flags |= NUR_SHADERFLAG_SAMPLE_RATE; },
         {{TZC_HINT_executeOnSampleFreq, 1}}},
        {kPs, [](auto& s) { s.lastFragData = 1; }, {{TZC_HINT_readsLastFragData, 1}}},
        {kPs, [](auto& s) { s.positionUsage[2] = 7; }, {{TZC_HINT_positionMask, 4}}},
        {kPs, [](auto& s) { s.pointCoordUsage[1] = 7; }, {{TZC_HINT_pointCoordMask, 2}}},
        {kPs, [](auto& s) { s.fragOutUsage = 2; }, {{TZC_HINT_fragOutUsage, 2}}},

        {kGps, [](auto& s) { s.concurrentGroups = 5; }, {{TZC_HINT_concurrentGroups, 5}}},
        {kGps, [](auto& s) { s.groupsPerCore = 5; }, {{TZC_HINT_groupsPerCores, 5}}},
        {kGps, [](auto& s) { s.hasBarrier = 1; }, {{TZC_HINT_useBarrier, 1}}},
        {kGps,
         [](auto& s) { s.flags |= NUR_SHADERFLAG_LOCAL_MEMORY; },
         {{TZC_HINT_chipSharedMemory, 1}}},
        {kGps,
         [](auto& s) {
             // The three sizes are told one by one and also as their product, 2 * 3 * 4 = 24.
             std::ranges::copy(std::array{2, 3, 4}, s.layout.compute.groupSize);
         },
         {{TZC_HINT_workGroupSizeX, 2},
          {TZC_HINT_workGroupSizeY, 3},
          {TZC_HINT_workGroupSizeZ, 4},
          {TZC_HINT_workGroupSize, 24}}},
        {kGps,
         [](auto& s) {
             // Three different values, so that a swap of the axes would show.
             std::ranges::copy(std::array{5, 6, 7}, s.layout.compute.cutFactors);
         },
         {{TZC_HINT_cutFactorX, 5}, {TZC_HINT_cutFactorY, 6}, {TZC_HINT_cutFactorZ, 7}}},
        {kCl, [](auto& s) { s.privateMemorySize = 64; }, {{TZC_HINT_privateMemorySize, 64}}},
        {kCl, [](auto& s) { s.state->concurrentItems = 5; }, {{TZC_HINT_concurrentItems, 5}}},
    };
    const TZC_HW_CONFIG chip = useChip();
    // The expected words are the hints of the unchanged shader with the listed ones written over
    // them. All words are compared, so a change that touches a hint not named in its row fails
    // too. The shader is read anew for each row, and no change carries over into the next.
    for (const HintRow& row : rows) {
        const ShaderPtr shader =
            readShader(std::string(row.head) + "\nfunction @main(void)() {\nRET\n}\n");
        TZC_EXE_HINTS expected = {}, hints = {};
        fillHints(shader.get(), &chip, &expected);
        for (const auto& [hint, value] : row.said) tzcSetHint(&expected, hint, value);
        row.change(*shader);
        fillHints(shader.get(), &chip, &hints);
        EXPECT_TRUE(std::ranges::equal(hints.words, expected.words)) << "row " << &row - rows;
    }
}

// Each round lets one more allocation succeed before the next fails, and the loop ends with the
// first round in which generation gets through. In this way a failure is tried at each point where
// the pass allocates.
TEST(Sep, IsEmptyAfterAFailedAllocation) {
    for (uint64_t successes = 0;; ++successes) {
        hepTestFailAllocationsAfter(kHepNeverFail / 2);  // not noted: builds differ in the rounds
        SepSample sample;
        Compiler compiler(sample.shader.get(), sample.chip);
        // Code generation belongs to the preparation and must succeed, because only the
        // allocations of the profile pass are to be counted.
        ASSERT_EQ(compiler.run(TZC_PASS(TZC_GEN)), "");
        OwnedSep sep;
        TZC_SEPGEN_PASS_DATA data = {&sep, 0};
        // The limit is set right before the pass, after everything else that could use up
        // allocations.
        hepTestFailAllocationsAfter(successes);
        const TZC_ERR err = runPass(&compiler.pm, TZC_PASS(TZC_SEPGEN), 0, &data);
        // Failures are switched off before anything is checked, since the checks, their messages
        // and the destructors may need memory as well.
        hepTestFailAllocationsAfter(kHepNeverFail);
        // A profile may count as valid only if the pass succeeded; after a failure it must not
        // pass for a finished one with some tables missing.
        EXPECT_EQ(tzcIsValidSEP(&sep), err == TZC_OK);
        if (!err) break;
        EXPECT_EQ(err, TZC_ERR_OUT_OF_MEMORY);
    }
}

// The last pass appends code behind the end of the shader without moving endPC. The test runs the
// same machine code with both ends, to show that the addition does nothing until the end is moved.
// The second chip makes the code do without immediates.
TEST(Sep, ZeroKillRunsOnlyWhenTheEndIsMoved) {
    for (const char* chip : {"reference", "no-immediates"}) {
        SepSample sample;
        sample.shader->flags |= NUR_SHADERFLAG_POST_PASS;
        sample.chip = useChip(chip);
        OwnedSep sep;
        // The sample's own immediate needs the feature.
        NUR_Operand* zero = firstInst(findFunction(sample.shader.get(), "twice"))->src[1];
        // The jump now compares r2.x with itself, which is never less, so @twice doubles the
        // colour in every run.
        NUR_Operand_Copy(zero, firstInst(findFunction(sample.shader.get(), "twice"))->src[0]);
        ASSERT_EQ(sample.generate(&sep), TZC_OK);
        ASSERT_TRUE(hintOf(sep, TZC_HINT_psZeroKillAppended));
        // Two instructions more than the six of the plain sample. They are the 2 that is added to
        // endPC further down.
        EXPECT_EQ(sep.instCount, 8u);
        // Literal 0 is c8, and the two elements of table follow, so the second of them is literal
        // 2. The pointer must lead into the array as it is after the last pass.
        EXPECT_EQ(privMemoriesOf(sep)[1].constValPointers[1], &literalsOf(sep)[2]);

        // Only green is lit: no channel alone tells whether the colour is all but zero.
        const auto run = [&](float y, uint32_t endPc, float* green) {
            // main copies r1.xyxy into r2, so y arrives in green and in alpha while red and blue
            // stay 0.
            McMachine machine(sample.chip.caps);
            machine.temps[1] = mcFloats(0, y);
            // Loads the constants as the profile describes them. Literals in memory are skipped,
            // because this run does not read them.
            for (const TZC_CONST_VAL_MAPPING& literal : literalsOf(sep)) {
                if (literal.hwConstLoc.hwAccessMode != TZC_CONST_ACCESS_REGISTER) continue;
                std::ranges::copy(literal.constValue,
                                  machine.uniforms[literal.hwConstLoc.hwRegNo].begin());
            }
            const McRunResult result = mcRun(machine, {sep.machineCode, sep.instCount}, endPc);
            EXPECT_EQ(result.error, "");
            *green = machine.temp(2, 1);
            return result.killed;
        };
        float green;
        // Doubled, 0.0001 is still nearly zero: the pixel survives with the old end and is killed
        // with the new one. 0.25 becomes 0.5, survives even with the new end and keeps its value.
        EXPECT_FALSE(run(0.0001f, sep.endPC, &green));
        EXPECT_TRUE(run(0.0001f, sep.endPC + 2, &green));
        EXPECT_FALSE(run(0.25f, sep.endPC + 2, &green));
        EXPECT_EQ(green, 0.5f);
    }
}

// One colour in one register is judged, also by both threads of a dual-16 shader.
TEST(Sep, ZeroKillJudgesTheOnlyColour) {
    // Dual-16 is requested for the whole test, so whether a shader really runs that way depends
    // only on the chip's feature bit set below.
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, /*always*/ 3);
    for (const bool isDual16 : {false, true}) {
        // The second declaration is either empty or adds another colour. With two colours no kill
        // code may be appended, because one of them alone does not decide whether the pixel has an
        // effect.
        for (const std::string second : {"", "vec4 mp out layout(location=1) other;"}) {
            const ShaderPtr shader = readShader(
                "ES30:fragment\nlevel 4\nvec4 mp in layout(location=0) v;\n"
                "vec4 mp out layout(location=0) color;\n" +
                second + "\nfunction @main(void)() {\nMUL color, v, 0.5\n" +
                (second.empty() ? "" : "MOV other, v\n") + "RET\n}");
            // Without this flag the test would not ask for the additional code at all; SepSample's
            // shader gets the same one in the test above.
            shader->flags |= NUR_SHADERFLAG_POST_PASS;
            CompiledStage compiled(shader.get(),
                                   {.chip = chipWith({{TZC_HW_DUAL16, isDual16}}, "full")});
            ASSERT_EQ(compiled.complaint, "");
            EXPECT_EQ(hintOf(compiled.sep, TZC_HINT_executeOnDual16), isDual16);
            EXPECT_EQ(hintOf(compiled.sep, TZC_HINT_psZeroKillAppended), second.empty());
            // This comparison has to come before endPC is moved, while the shader still behaves as
            // its source says.
            EXPECT_EQ(compiled.difference(shader.get()), "");
            if (!second.empty()) continue;
            // Takes in the two appended instructions, as in the test before.
            compiled.sep.endPC += 2;
            // The shader halves its input, so the colours are 0.0005 and 0.25. The 0.1 in the
            // check only tells the two inputs apart and is not the limit that the shader applies.
            for (const float green : {0.001f, 0.5f}) {
                for (const uint32_t seed : {1, 2}) {  // of which each is another thread
                    const EvalResult result = compiled.run(
                        {.values = {{"v", evalFloats({0, green, 0, 0})}}, .seed = seed});
                    EXPECT_EQ(result.isKilled, green < 0.1f) << isDual16 << seed;
                }
            }
        }
    }
}

// "name index@offset" of every input, then of every output.
std::string layoutOf(const std::string& declarations, TZC_ERR expected = TZC_OK) {
    // The shader has an empty body, so the layout depends on the declarations alone. The pass
    // writes indices and offsets into the symbols, which are collected again afterwards and
    // printed.
    const ShaderPtr shader = readShader(declarations + "\nfunction @main(void)() {\n}\n");
    Compiler compiler(shader.get(), useChip("full"));
    EXPECT_EQ(runPass(&compiler.pm, TZC_PASS(TZC_IOLAYOUT)), expected) << declarations;
    std::string text;
    for (const IoSide side : {IoSide::kInputs, IoSide::kOutputs}) {
        IoLists lists(&shader->pool.mm);
        EXPECT_EQ(tzcLNK_CollectIoLists(shader.get(), side, &lists), TZC_OK);
        // Entries per vertex come before those per patch on either side, whatever the order of
        // declaration was.
        for (const IoList* list : {&lists.perVertex, &lists.perPatch}) {
            for (const NUR_Symbol* io : *list) {
                text += textAt(shader.get(), io->nameId) + (" " + std::to_string(io->ioIndex));
                // Only what lies in memory has an offset; for everything else the "@" is left out.
                if (io->ioMemOffset != kNoOffset) text += "@" + std::to_string(io->ioMemOffset);
                text += ", ";
            }
        }
    }
    return text;
}

TEST(IoLayout, PlacesAStageWithoutNeighbours) {
    // Vertex inputs are packed in the order of declaration, not of location: the mat2 takes
    // indices 0 and 1, so v gets 2. The generic output keeps its location 0.
    EXPECT_EQ(layoutOf("VK:vertex\nlevel 2\nmat2 in layout(location=5) m;"
                       "vec4 in layout(location=2) v; vec4 out gl_Position;"
                       "vec2 out layout(location=0) uv;"),
              "m 0, v 2, gl_Position 35, uv 0, ");
    // Here the indices of the generic variables are their locations, and offsets are added.
    // Outputs per vertex and per patch are counted apart: b and gl_Position lie at 0 and 4, the
    // patch values at 4 and 8. In both groups the order of offsets differs from that of
    // declaration.
    EXPECT_EQ(layoutOf("VK:TC\nlevel 2\noutput_vertices 3\n"
                       "vec4 in per_vertex layout(location=1) a; int in gl_InvocationID;"
                       "vec4 out per_vertex gl_Position; vec4 out per_vertex layout(location=0) b;"
                       "float[2] out gl_TessLevelInner; vec4 out layout(location=1) p;"),
              "a 1@0, gl_InvocationID 0, gl_Position 35@4, b 0@0, gl_TessLevelInner 2@4, p 1@8, ");
    // Stages that are linked apart know the built-ins by the last indices.
    EXPECT_EQ(layoutOf("VK:vertex\nlevel 2\nvec4 out gl_Position; float out gl_PointSize;"
                       "float[2] out gl_ClipDistance; float[3] out gl_CullDistance;"
                       "vec4 out layout(location=0) v;"),
              "gl_Position 35, gl_PointSize 34, gl_ClipDistance 24, gl_CullDistance 16, v 0, ");
    // Only the error matters in these four calls, and the returned text is dropped. A matrix takes
    // a location for each column, so the mat4 at 13 reaches up to 16 and the one at 33 up to 36.
    // The last case fails through the length of its array, without any location.
    layoutOf("VK:vertex\nlevel 2\nmat4 in layout(location=13) m;", TZC_ERR_TOO_MANY_INPUTS);
    layoutOf("VK:fragment\nlevel 2\nvec4 out layout(location=8) c;", TZC_ERR_TOO_MANY_OUTPUTS);
    layoutOf("VK:fragment\nlevel 2\nmat4 in layout(location=33) m;", TZC_ERR_VERTEX_BUFFER_FULL);
    layoutOf("VK:fragment\nlevel 2\nvec4[37] in m;", TZC_ERR_INVALID_DATA);
}

TEST(Pep, NamesTheUsesOfAResource) {
    // Use n sets bit n - 1, so 19 gives 0x40000. Two of the rows carry another bit besides: 14
    // adds 0x1 to 0x2000, and 16 adds 0x4 to 0x8000. The values 0 and 20 lie just outside the
    // range and give no bit.
    const uint32_t rows[][2] = {{0, 0},       {1, 0x1},      {14, 0x2001},
                                {16, 0x8004}, {19, 0x40000}, {20, 0}};
    for (const auto& [type, bit] : rows) EXPECT_EQ(tzcPEP_GetResOpBit(type), bit) << type;
}

}  // namespace
