// What running a program cannot judge: the shares that the stages get of the chip, and the form of
// the state buffer. The profiles are made by hand.
#include <gmock/gmock.h>

#include <random>

#include "bed/chip.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "link/hw/link.h"
#include "link/states/addresses.h"
#include "link/states/context.h"
#include "profile/sep_sample.h"

using namespace tzc;
using testing::ElementsAre;

namespace {

struct Pipeline {
    explicit Pipeline(const char* chipName) : chip(useChip(chipName)) {}

    // With so many vec4 values in and out.
    Sep& add(TZC_SEP_STAGE stage, uint32_t inputs = 0, uint32_t outputs = 0, uint32_t length = 1) {
        constexpr uint32_t kSlots[] = {0, 0, 4, 3, 1, 2, 0};
        Sep& sep = *(request.stages[kSlots[stage]] = &seps[kSlots[stage]]);
        sep.shVersion = TZC_SEP_CLIENT_VK << 24 | stage << 16;
        sep.machineCode = allocateOwned<TZC_MC_INST>(sep.instCount = length);
        sep.endPC = length - 1;
        fill(sep.inputMapping.perVertex, inputs);
        fill(sep.outputMapping.perVertex, outputs);
        return sep;
    }
    ztSTATUS link() { return tzcLinkHwShaders(&request, records, 0); }

    static void fill(TZC_IO_MAPPING_TABLE& table, uint32_t count) {
        table.ioRegMappings = allocateOwned<TZC_IO_REG_MAPPING>(table.countOfIoRegMapping = count);
        table.ioIndexMask = (uint64_t{1} << count) - 1;
        for (uint32_t i = 0; i < count; ++i) {
            table.ioRegMappings[i].validChannelMask = NUR_ENABLE_XYZW;
            for (auto& channel : table.ioRegMappings[i].ioChannelMapping) {
                channel = {TZC_IO_CHANNEL_USED, TZC_IO_USAGE_GENERIC, 0, i};
            }
        }
    }

    TZC_HW_CONFIG chip;
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    OwnedSep seps[TZC_HW_STAGE_COUNT];
    TZC_HW_LINK_REQUEST request = {&context, {}};
    TZC_HW_STAGE_RECORD records[TZC_HW_STAGE_COUNT];
};

TEST(HardwareLink, PlacesCodeConstantsAndSamplers) {
    Pipeline pipeline("unified");
    pipeline.chip.caps.instStateAreaSize = 512;
    pipeline.chip.caps.constRegCount = 256;
    pipeline.chip.caps.samplerCount = 32;
    pipeline.chip.caps.maxStageSamplers = 4;  // just enough
    setChipFeature(pipeline.chip, TZC_HW_SAMPLER_BASE_STATES, true);
    Sep& vertex = pipeline.add(TZC_SEP_STAGE_VS, 1, 1, 400);
    Sep& fragment = pipeline.add(TZC_SEP_STAGE_PS, 1, 1, 100);
    vertex.constMapping.hwConstRegCount = 10;
    fragment.constMapping.hwConstRegCount = 20;
    vertex.samplerMapping.samplerCount = 4;
    const struct {
        TZC_ALLOC_MODE constants, samplers;
        uint32_t fragmentConstants, vertexSamplers, fragmentSamplers;
        uint32_t mostConstants, mostSamplers;  // that the vertex stage may have, 0 for any number
    } rows[] = {
        {TZC_ALLOC_UNIFIED, TZC_ALLOC_UNIFIED, 288, 16, 0, pipeline.chip.caps.stageConstRegCount[0],
         16},
        {TZC_ALLOC_FIXED, TZC_ALLOC_FIXED, 10, 0, 4, 236, 4},
        {TZC_ALLOC_PACK_FLOAT, TZC_ALLOC_GPIPE_TOP_PS_BOTTOM, 236, 28, 0, 236, 4},
        {TZC_ALLOC_GPIPE_BOTTOM_PS_TOP, TZC_ALLOC_GPIPE_BOTTOM_PS_TOP, 0, 0, 0, 0, 32},
    };
    const auto expectMost = [&](uint32_t& count, uint32_t most) {
        const uint32_t usual = std::exchange(count, most);
        EXPECT_EQ(pipeline.link(), ztSTATUS_OK) << most;
        ++count;
        EXPECT_EQ(pipeline.link(), ztSTATUS_NOT_FOUND) << most;
        count = usual;
    };
    for (const auto& row : rows) {
        tzcSetHint(&vertex.exeHints, TZC_HINT_allocCrByUnifiedMode, row.constants);
        tzcSetHint(&vertex.exeHints, TZC_HINT_allocSrByUnifiedMode, row.samplers);
        ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
        EXPECT_EQ(pipeline.records[4].constRegBase, row.fragmentConstants);
        EXPECT_EQ(pipeline.records[0].samplerBase, row.vertexSamplers);
        EXPECT_EQ(pipeline.records[4].samplerBase, row.fragmentSamplers);
        if (row.mostConstants) expectMost(vertex.constMapping.hwConstRegCount, row.mostConstants);
        expectMost(vertex.samplerMapping.samplerCount, row.mostSamplers);
    }
    ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
    EXPECT_EQ(pipeline.records[4].placementMode, TZC_HW_PLACEMENT_MEDIUM_AREA);
    EXPECT_EQ(pipeline.records[4].instStart, 412u);

    pipeline.chip.caps.instStateAreaSize = 499;
    ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
    EXPECT_EQ(pipeline.records[0].placementMode, TZC_HW_PLACEMENT_VIDEO_MEMORY);
    setChipFeature(pipeline.chip, TZC_HW_SEPARATE_START_END_STATES, false);
    EXPECT_EQ(pipeline.link(), ztSTATUS_NOT_FOUND);
    EXPECT_EQ(pipeline.records[0].sep, nullptr);
}

TEST(HardwareLink, RefusesWhatDoesNotFitTogether) {
    Pipeline pipeline("full");
    EXPECT_EQ(pipeline.link(), ztSTATUS_FAILED);
    Sep& vertex = pipeline.add(TZC_SEP_STAGE_VS, 1, 2);
    Sep& fragment = pipeline.add(TZC_SEP_STAGE_PS, 2, 1);
    fragment.inputMapping.perVertex.ioRegMappings[1].ioChannelMapping[3].flags = 0;
    hepTestCaptureConsole();
    EXPECT_EQ(pipeline.link(), ztSTATUS_OK);
    EXPECT_EQ(hepTestTakeConsole(), "!!!Shader has redundant components, can be optimized!!!\n");

    vertex.outputMapping.perVertex.ioRegMappings[0].ioChannelMapping[2].flags = 0;
    EXPECT_EQ(pipeline.link(), ztSTATUS_FAILED);
    vertex.shVersion = TZC_SEP_STAGE_GPS << 16;
    EXPECT_EQ(tzcLNK_CheckHwLinkRequest(&pipeline.request), TZC_ERR_FAILURE);

    // Code that runs two fragments at a time leaves no room for the layer that it does not read.
    Pipeline layered("full");
    TZC_IO_USAGE_MAPPING& layer =
        layered.add(TZC_SEP_STAGE_VS, 1, 2)
            .outputMapping.perVertex.usageMappings[TZC_IO_USAGE_RENDERTARGETARRAYINDEX];
    layer.ioIndexMask = 2;
    layer.mainIoIndex = 1;
    Sep& narrow = layered.add(TZC_SEP_STAGE_PS, 1, 1);
    for (const uint32_t isDual16 : {0, 1}) {
        tzcSetHint(&narrow.exeHints, TZC_HINT_executeOnDual16, isDual16);
        TZC_HW_LINK_REQUEST request = layered.request;
        EXPECT_EQ(FittedFragment().fit(&request), isDual16 ? TZC_ERR_INTERFACE_MISMATCH : TZC_OK);
    }
    layered.request.stages[TZC_PEP_STAGE_VERTEX] = nullptr;
    EXPECT_EQ(FittedFragment().fit(&layered.request), TZC_OK);

    Pipeline unwritten("full");
    unwritten.add(TZC_SEP_STAGE_VS, 1, 2);
    unwritten.add(TZC_SEP_STAGE_PS, 3, 1);
    EXPECT_EQ(unwritten.link(), ztSTATUS_FAILED);
}

TEST(HardwareLink, NoStageTakesMoreInputsThanTheChipHas) {
    constexpr TZC_SEP_STAGE kStages[] = {TZC_SEP_STAGE_VS, TZC_SEP_STAGE_HS, TZC_SEP_STAGE_DS,
                                         TZC_SEP_STAGE_GS, TZC_SEP_STAGE_PS};
    for (const uint32_t crowded : {1, 2, 3}) {
        for (const uint32_t most : {5, 6}) {
            Pipeline pipeline("full");
            pipeline.chip.caps.maxInputs = most;
            for (uint32_t i = 0; i < std::size(kStages); ++i) {
                TZC_EXE_HINTS* hints =
                    &pipeline.add(kStages[i], i == crowded ? 6 : 1, i + 1 == crowded ? 6 : 1)
                         .exeHints;
                for (const TZC_HINT hint :
                     {TZC_HINT_inputCtrlPointCount, TZC_HINT_outputCtrlPointCount,
                      TZC_HINT_inputVtxCountPerPrim, TZC_HINT_maxOutputVtxCount})
                    tzcSetHint(hints, hint, 3);
            }
            TZC_HW_PIPELINE_SHADERS_STATES states;
            EXPECT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0),
                      most < 6 ? ztSTATUS_TOO_MANY_INPUTS : ztSTATUS_OK)
                << crowded;
            EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
        }
    }
}

TEST(VertexBuffer, SizesGroups) {
    const VertexBufferNeed need = tzcLNK_SizeVtxBuffer(1, 31, 64, 16, 1, true, 32, 3);
    EXPECT_THAT((std::vector{need.bytes, need.threads, need.window}), ElementsAre(1024, 4, 3));
    EXPECT_TRUE(tzcLNK_SizeVtxBuffer(3, 1, 64, 16, 1, false, 32, 3).isCapped);

    Pipeline pipeline("full");
    pipeline.chip.caps.vtxBufferSizeKb = 40;
    pipeline.chip.caps.vtxBufferBaseLimit = 511;
    pipeline.add(TZC_SEP_STAGE_VS, 1, 15);
    pipeline.add(TZC_SEP_STAGE_PS, 15, 1);
    ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
    // 124 vertices of 256 bytes fit: 95 of a group, a window of 23, and 8 more.
    EXPECT_EQ(pipeline.records[0].vtxBufferCount, 31);
    EXPECT_EQ(pipeline.records[0].vtxBufferBase, 23u);
    pipeline.chip.caps.vtxBufferSizeKb = 3;
    EXPECT_EQ(pipeline.link(), ztSTATUS_VERTEX_BUFFER_FULL);

    Sep& control = pipeline.add(TZC_SEP_STAGE_HS);
    tzcSetHint(&control.exeHints, TZC_HINT_inputCtrlPointCount, 3);
    tzcSetHint(&control.exeHints, TZC_HINT_outputCtrlPointCount, 4);
    EXPECT_EQ(tzcHSP_GetHsPatchesPerGroup(control, 64, true, 10), 10u);
    EXPECT_EQ(tzcHSP_GetHsPatchesPerGroup(control, 64, true, 20), 16u);
    tzcSetHint(&control.exeHints, TZC_HINT_hsCompactPatchIo, 1);
    EXPECT_EQ(tzcHSP_GetHsOutputMode(control, 0, 1), 2u);
    EXPECT_EQ(tzcHSP_GetHsOutputMode(control, 0, 0), 0u);
}

TEST(VertexBuffer, GivesEveryStageAThreadAndNoMoreThanThereIs) {
    uint32_t linked = 0;
    for (uint32_t seed : seeds(400)) {
        std::mt19937 random(seed);
        const auto upTo = [&](uint32_t most) { return 1 + random() % most; };
        Pipeline pipeline("full");
        pipeline.chip.caps.vtxBufferSizeKb = upTo(200);
        pipeline.chip.caps.threadBudget = upTo(16);
        uint32_t values = upTo(32);
        pipeline.add(TZC_SEP_STAGE_VS, 1, values);
        const auto addNext = [&](TZC_SEP_STAGE stage) {
            const uint32_t inputs = std::exchange(values, upTo(32));
            return &pipeline.add(stage, inputs, values).exeHints;
        };
        if (seed % 3 != 0) {
            TZC_EXE_HINTS* hints = addNext(TZC_SEP_STAGE_HS);
            tzcSetHint(hints, TZC_HINT_inputCtrlPointCount, upTo(32));
            tzcSetHint(hints, TZC_HINT_outputCtrlPointCount, upTo(32));
            addNext(TZC_SEP_STAGE_DS);
        }
        uint32_t primitiveVertices = 0;
        if (seed % 3 != 1) {
            TZC_EXE_HINTS* hints = addNext(TZC_SEP_STAGE_GS);
            tzcSetHint(hints, TZC_HINT_inputVtxCountPerPrim, primitiveVertices = upTo(6));
            tzcSetHint(hints, TZC_HINT_maxOutputVtxCount, upTo(100));
            tzcSetHint(hints, TZC_HINT_gsFlag14, upTo(2));
        }
        addNext(TZC_SEP_STAGE_PS);
        const ztSTATUS status = pipeline.link();
        if (status == ztSTATUS_NOT_FOUND) continue;
        ASSERT_EQ(status, ztSTATUS_OK) << seed;
        ++linked;
        uint32_t units = 0;
        for (const TZC_HW_STAGE_RECORD& record : std::span(pipeline.records, 4)) {
            if (!record.sep) continue;
            units += record.vtxBufferCount + 1;
            EXPECT_GT(record.vtxBufferUnits, 0u) << seed;
            EXPECT_GE(record.vtxBufferCount, std::max<int>(record.minVtxBufferCount, 1)) << seed;
        }
        EXPECT_LE(units, pipeline.chip.caps.vtxBufferSizeKb) << seed;
        // A geometry stage marks its strips there, too.
        if (primitiveVertices) {
            EXPECT_GE(pipeline.records[3].vtxBufferOffset, 8 * pipeline.chip.caps.threadBudget);
        }
        // The primitives that a geometry stage gets at a time lie there whole.
        const TZC_HW_STAGE_RECORD& last = pipeline.records[seed % 3 != 0 ? 2 : 0];
        EXPECT_GE(last.vtxBufferCount * 1024u,
                  last.patchLimit * primitiveVertices * last.outputSlotCount * 16)
            << seed;
    }
    EXPECT_GE(linked, seeds(400).size() / 3);
}

TEST(States, LongCodeIsCutIntoCommands) {
    Pipeline pipeline("reference");
    pipeline.add(TZC_SEP_STAGE_GPS, 0, 0, 600);
    TZC_HW_PIPELINE_SHADERS_STATES states;
    ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
    const std::span words(states.stateBuffer, states.stateBufferSize / 4);
    EXPECT_THAT(words.first(2), ElementsAre(0x08010202, 0x101));
    const auto code = words.last(2 * 1026 + 354);
    EXPECT_THAT((std::vector{code[0], code[1025], code[1026], code[2052], code.back()}),
                ElementsAre(0x08008000, 0xDEADBEEF, 0x08008400, 0x09608800, 0xDEADBEEF));
    EXPECT_THAT(std::span(states.stateDelta, 4), ElementsAre(0x202, 1, 0x101, 0xFEEFFEEF));
    EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
}

// The vertex stage has 10 constant registers and 4 samplers, the fragment stage 20 and 2.
TEST(States, TheDriverIsToldWhatTheStagesUseOfWhatTheyShare) {
    constexpr uint32_t kNone = UINT32_MAX;
    const struct {
        TZC_ALLOC_MODE constants, samplers;
        std::vector<uint32_t> expected;
    } rows[] = {
        {TZC_ALLOC_UNIFIED, TZC_ALLOC_UNIFIED, {kNone, kNone, kNone, kNone, 32, 0}},
        {TZC_ALLOC_FIXED, TZC_ALLOC_FIXED, {30, 6, kNone, kNone, 32, 0}},
        // Of the vertex stage the highest register is told, and both lie at the end.
        {TZC_ALLOC_PACK_FLOAT,
         TZC_ALLOC_GPIPE_TOP_PS_BOTTOM,
         {kNone, kNone, 9, 512 - 20, 32 - 4, 1}},
        {TZC_ALLOC_GPIPE_BOTTOM_PS_TOP,
         TZC_ALLOC_GPIPE_BOTTOM_PS_TOP,
         {20, 4, kNone, kNone, 32, 0}},
    };
    for (const auto& [constants, samplers, expected] : rows) {
        Pipeline pipeline("unified");
        pipeline.chip.caps.samplerCount = 32;
        for (const auto& [stage, registers, slots] :
             {std::tuple{TZC_SEP_STAGE_VS, 10, 4}, {TZC_SEP_STAGE_PS, 20, 2}}) {
            Sep& sep = pipeline.add(stage, 1, 1);
            sep.constMapping.hwConstRegCount = registers;
            sep.constMapping.maxHwConstRegIndex = registers - 1;
            sep.samplerMapping.samplerCount = slots;
            sep.samplerMapping.maxHwSamplerSlot = slots - 1;
            tzcSetHint(&sep.exeHints, TZC_HINT_allocCrByUnifiedMode, constants);
            tzcSetHint(&sep.exeHints, TZC_HINT_allocSrByUnifiedMode, samplers);
        }
        TZC_HW_PIPELINE_SHADERS_STATES states;
        ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
        const ztHINTS& hints = states.hints;
        EXPECT_EQ(
            (std::vector{hints.constRegUsage, hints.samplerUsage, hints.packedConstRegCount,
                         hints.packedPsConstBase, hints.gpipeSamplerBase, hints.psSamplerEnd}),
            expected)
            << constants;
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

TEST(States, TheDriverGetsTheHintsOfEachStage) {
    constexpr TZC_HINT kHints[] = {TZC_HINT_shaderHintA, TZC_HINT_shaderHintB,
                                   TZC_HINT_shaderHintC, TZC_HINT_shaderHintD,
                                   TZC_HINT_shaderHintE, TZC_HINT_shaderHintF};
    for (uint32_t given = 0; given < std::size(kHints); ++given) {
        Pipeline pipeline("full");
        pipeline.add(TZC_SEP_STAGE_VS, 1, 1);
        tzcSetHint(&pipeline.add(TZC_SEP_STAGE_PS, 1, 1).exeHints, kHints[given], 1);
        TZC_HW_PIPELINE_SHADERS_STATES states;
        ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
        const ztHINTS& hints = states.hints;
        const uint32_t* const told[] = {hints.stageHintA, hints.stageHintB, hints.stageHintC,
                                        hints.stageHintD, hints.stageHintE, hints.stageHintF};
        for (uint32_t i = 0; i < std::size(kHints); ++i) {
            EXPECT_EQ(told[i][ztHINTS_STAGE_FRAGMENT], i == given) << i;
            EXPECT_EQ(told[i][ztHINTS_STAGE_VERTEX], 0u) << i;
        }
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

// The values that the delta list gives the states from `first` on.
std::vector<uint32_t> valuesAt(const TZC_HW_PIPELINE_SHADERS_STATES& states, uint32_t first,
                               uint32_t count) {
    std::vector<uint32_t> values(count);
    for (const uint32_t* record = states.stateDelta;
         record < states.stateDelta + states.stateDeltaSize / 4; record += record[1] + 3) {
        for (uint32_t i = 0; i < record[1]; ++i) {
            if (record[0] + i - first < count) values[record[0] + i - first] = record[2 + i];
        }
    }
    return values;
}

// Only triangles have a way round, which Vulkan sees from the other side.
TEST(States, TheTessellatorIsToldWhatToMake) {
    for (const auto& [client, made, told] : {std::tuple{TZC_SEP_CLIENT_VK, 0u, 0u},
                                             {TZC_SEP_CLIENT_VK, 1u, 1u},
                                             {TZC_SEP_CLIENT_VK, 2u, 3u},
                                             {TZC_SEP_CLIENT_VK, 3u, 2u},
                                             {TZC_SEP_CLIENT_GL, 2u, 2u},
                                             {TZC_SEP_CLIENT_GL, 3u, 3u}}) {
        Pipeline pipeline("full");
        pipeline.add(TZC_SEP_STAGE_VS, 1, 1);
        Sep& control = pipeline.add(TZC_SEP_STAGE_HS, 1, 1);
        tzcSetHint(&control.exeHints, TZC_HINT_inputCtrlPointCount, 3);
        tzcSetHint(&control.exeHints, TZC_HINT_outputCtrlPointCount, 3);
        Sep& evaluation = pipeline.add(TZC_SEP_STAGE_DS, 1, 1);
        evaluation.shVersion = client << 24 | TZC_SEP_STAGE_DS << 16;
        tzcSetHint(&evaluation.exeHints, TZC_HINT_tessOutputPrim, made);
        pipeline.add(TZC_SEP_STAGE_PS, 1, 1);
        TZC_HW_PIPELINE_SHADERS_STATES states;
        ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
        EXPECT_EQ(valuesAt(states, STATE_TESSELLATOR, 1)[0] >> 8 & 3, told)
            << client << " " << made;
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

// Whoever spreads the groups over several chips also provides that of spilled registers.
TEST(States, SomeDriversProvideTheMemoryOfTheGroupsThemselves) {
    for (const auto& [client, spansChips, isOurs] : {std::tuple{TZC_SEP_CLIENT_VK, 0u, 1u},
                                                     {TZC_SEP_CLIENT_CL, 0u, 1u},
                                                     {TZC_SEP_CLIENT_CL, 1u, 0u},
                                                     {TZC_SEP_CLIENT_GL, 0u, 0u}}) {
        Pipeline pipeline("full");
        Sep& sep = pipeline.add(TZC_SEP_STAGE_GPS);
        sep.shVersion = client << 24 | TZC_SEP_STAGE_GPS << 16;
        tzcSetHint(&sep.exeHints, TZC_HINT_localMemorySize, 64);
        tzcSetHint(&sep.exeHints, TZC_HINT_computeHintA, 4);
        tzcSetHint(&sep.exeHints, TZC_HINT_shaderFlags2Bit2, spansChips);
        tzcSetHint(&sep.exeHints, TZC_HINT_gprSpilled, 1);
        TZC_CONST_HW_LOCATION location = {.validChannelMask = NUR_ENABLE_X};
        TZC_UAV_MAPPING memory = {.addrSourceKind = TZC_UAV_ADDR_LOCATION, .uavSize = 64};
        memory.addr.location = &location;
        auto& table = sep.staticPrivMapping;
        table.privMemMappings =
            allocateOwned<TZC_PRIV_MEM_MAPPING>(table.countOfPrivMemMapping = 2);
        table.privMemMappings[0].privMemKind = TZC_PRIV_MEM_ADDRESS_IN_UNIFORM;
        table.privMemMappings[1].privMemKind = TZC_PRIV_MEM_TEMP_REG_SPILL;
        table.privMemMappings[0].uav = table.privMemMappings[1].uav = &memory;
        TZC_HW_PIPELINE_SHADERS_STATES states;
        ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
        EXPECT_EQ(states.hints.sharedMemInConst, isOurs) << client;
        EXPECT_EQ(states.hints.tempSpillNode[ztHINTS_MEMORY_FRAGMENT] == nullptr, spansChips);
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

TEST(States, SpilledValuesGetMemoryAndTheDriverItsPatches) {
    SepSample sample;
    sample.shader->flags |= NUR_SHADERFLAG_POST_PASS;
    sample.shader->flags2 |= NUR_SHADERFLAG2_ROBUST_ADDRESSES;
    sample.symbol("spillAddress")->uniform->hwReg = 11;
    sample.symbol("spillAddress")->uniform->swizzle = NUR_SWIZZLE(1, 2, 3, 3);
    Pipeline pipeline("reference");
    pipeline.add(TZC_SEP_STAGE_VS);
    ASSERT_EQ(sample.generate(pipeline.request.stages[4] = &pipeline.seps[4]), TZC_OK);
    TZC_HW_PIPELINE_SHADERS_STATES states;
    ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 1), ztSTATUS_OK);

    const uint32_t patch = TZC_HW_PATCH_TEMP_SPILL + +ztHINTS_MEMORY_FRAGMENT;
    const uint32_t address = states.stateBuffer[states.patchOffsets.stateBufferOffsets[patch]];
    EXPECT_EQ(states.stateDelta[states.patchOffsets.stateDeltaOffsets[patch]], address);
    EXPECT_THAT(valuesAt(states, states.hints.psConstAddress[0] / 4 + 4 * 11, 4),
                ElementsAre(0, address, address, address + 4095));

    void* memory;
    ASSERT_EQ(ztoSURF_LockNode(states.hints.immSpillNode[ztHINTS_MEMORY_FRAGMENT], 0, &memory),
              ztSTATUS_OK);
    EXPECT_THAT(std::span(static_cast<const float*>(memory), 10),
                ElementsAre(0, 0, 0, 0, 0, 1, 2, 10, 11, 12));

    // Eight instructions at the top of 2048, of which the main function has two.
    EXPECT_THAT(states.hints.psEndPatch,
                ElementsAre(0x407, 2040 | 2042 << 16, 2040 | 2043 << 16, 0xA000 + 4 * 2042));
    EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);

    // A block that holds uniforms as well is the driver's to fill.
    uint32_t& uniformCount = privMemoriesOf(pipeline.seps[4])[1].countOfSubArrayPointers;
    uniformCount = 1;
    ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 1), ztSTATUS_OK);
    EXPECT_FALSE(states.hints.immSpillNode[ztHINTS_MEMORY_FRAGMENT]);
    EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    uniformCount = 0;
    EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0);
}

}  // namespace
