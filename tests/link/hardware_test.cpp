// What running a program cannot judge: the shares that the stages get of the chip, and what
// does not fit together. The profiles are made by hand.
#include <gmock/gmock.h>

#include <random>

#include "bed/option_word.h"
#include "bed/refusal.h"
#include "bed/seeds.h"
#include "link/pipeline.h"

using namespace tzc;
using testing::ElementsAre;

namespace {

// Two stages share the instruction area, the constant registers and the samplers. The test links
// the same pair again and again, each time with other caps or hints, and reads the shares from the
// records, where 0 is the vertex stage and 4 the fragment stage.
TEST(HardwareLink, PlacesCodeConstantsAndSamplers) {
    Pipeline pipeline("unified");
    pipeline.chip.caps.instStateAreaSize = 512;
    pipeline.chip.caps.constRegCount = 256;
    pipeline.chip.caps.samplerCount = 32;
    // The vertex stage gets four samplers below, so a fifth is already refused where this limit
    // decides.
    pipeline.chip.caps.maxStageSamplers = 4;  // just enough
    setChipFeature(pipeline.chip, TZC_HW_SAMPLER_BASE_STATES, true);
    // Later lines change the stages through these references and link again, so add must leave the
    // earlier ones where they are. The code sizes are 400 and 100, which together stay under the
    // 512 of the area.
    Sep& vertex = pipeline.add(TZC_SEP_STAGE_VS, 1, 1, 400);
    Sep& fragment = pipeline.add(TZC_SEP_STAGE_PS, 1, 1, 100);
    vertex.constMapping.hwConstRegCount = 10;
    fragment.constMapping.hwConstRegCount = 20;
    vertex.samplerMapping.samplerCount = 4;
    // The numbers follow from 10 and 20 constants, of 256, and from 4 and 0 samplers, of 32.
    // Packed from below, the fragment constants start at 10, right after those of the vertex
    // stage. Placed at the top they start at 256 - 20 = 236, which is also the most that the
    // vertex stage can then have. Samplers of the vertex stage at the top start at 32 - 4 = 28.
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
    // Tries a limit from both sides: exactly most has to link, and one more has to be refused with
    // a report that names the count. The count is a reference into a stage of this pipeline, so
    // link sees the change, and it is put back at the end for the next check.
    const auto expectMost = [&](uint32_t& count, uint32_t most) {
        const uint32_t usual = std::exchange(count, most);
        EXPECT_EQ(pipeline.link(), ztSTATUS_OK) << most;
        ++count;
        hepTestCaptureConsole();
        EXPECT_EQ(pipeline.link(), ztSTATUS_NOT_FOUND) << most;
        // Which of the three wordings appears depends on the limit that is hit: that of the one
        // stage, the sum of the stages, or the place where the fragment stage would begin. Each
        // has to state the limit as well.
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_NOT_FOUND,
                                "(vertex stage has " + std::to_string(most + 1) +
                                    "|stages have [0-9]+|fragment stage begin at " +
                                    std::to_string(most + 1) + ") .*, of at most [0-9]+"),
                  "");
        count = usual;
    };
    for (const auto& row : rows) {
        // Only the hints of the vertex stage change, yet the place of the fragment stage moves
        // with them, so this one hint decides for both.
        tzcSetHint(&vertex.exeHints, TZC_HINT_allocCrByUnifiedMode, row.constants);
        tzcSetHint(&vertex.exeHints, TZC_HINT_allocSrByUnifiedMode, row.samplers);
        ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
        EXPECT_EQ(pipeline.records[4].constRegBase, row.fragmentConstants);
        EXPECT_EQ(pipeline.records[0].samplerBase, row.vertexSamplers);
        EXPECT_EQ(pipeline.records[4].samplerBase, row.fragmentSamplers);
        if (row.mostConstants) expectMost(vertex.constMapping.hwConstRegCount, row.mostConstants);
        expectMost(vertex.samplerMapping.samplerCount, row.mostSamplers);
    }
    // The states have nine bits for the first register of a stage, and seven for its first sampler.
    const ztHW_CAPS usual = pipeline.chip.caps;
    // The chip now has more registers and samplers than the fields for a start can name, so that
    // the width of the field is the limit: 511 + 20 is still below 600, and 127 + 1 below 200.
    pipeline.chip.caps.constRegCount = 600;
    pipeline.chip.caps.samplerCount = pipeline.chip.caps.maxStageSamplers = 200;
    // In the fixed mode the fragment stage starts where the vertex stage ends, so the count of the
    // vertex stage is the start that has to fit into the field.
    for (const TZC_HINT hint : {TZC_HINT_allocCrByUnifiedMode, TZC_HINT_allocSrByUnifiedMode})
        tzcSetHint(&vertex.exeHints, hint, TZC_ALLOC_FIXED);
    // With one sampler of its own the fragment stage has a first sampler whose number must fit.
    fragment.samplerMapping.samplerCount = 1;
    expectMost(vertex.constMapping.hwConstRegCount, 511);
    expectMost(vertex.samplerMapping.samplerCount, 127);
    fragment.samplerMapping.samplerCount = 0;
    pipeline.chip.caps = usual;
    // In the unified mode a stage starts behind the shares of the stages before it. Four shares of
    // 256 put the fragment stage at 1024, far over the 511 that nine bits can hold, though the
    // stages need only 30 registers.
    std::ranges::fill(pipeline.chip.caps.stageConstRegCount, 256);
    tzcSetHint(&vertex.exeHints, TZC_HINT_allocCrByUnifiedMode, TZC_ALLOC_UNIFIED);
    hepTestCaptureConsole();
    EXPECT_EQ(pipeline.link(), ztSTATUS_NOT_FOUND);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_NOT_FOUND,
                            "registers of the fragment stage begin at 1024 by the chip's"),
              "");
    pipeline.chip.caps = usual;
    ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
    EXPECT_EQ(pipeline.records[4].placementMode, TZC_HW_PLACEMENT_MEDIUM_AREA);
    // The fragment code lies at the end of the area: 512 - 100 = 412.
    EXPECT_EQ(pipeline.records[4].instStart, 412u);

    // One less than the 400 + 100 that both codes need, so the code is left in video memory.
    pipeline.chip.caps.instStateAreaSize = 499;
    ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
    EXPECT_EQ(pipeline.records[0].placementMode, TZC_HW_PLACEMENT_VIDEO_MEMORY);
    // Without this feature the code that does not fit has nowhere to go, and link refuses. The
    // record of the vertex stage is then empty, not left over from the link before.
    setChipFeature(pipeline.chip, TZC_HW_SEPARATE_START_END_STATES, false);
    EXPECT_EQ(pipeline.link(), ztSTATUS_NOT_FOUND);
    EXPECT_EQ(pipeline.records[0].sep, nullptr);
}

TEST(HardwareLink, RefusesWhatDoesNotFitTogether) {
    Pipeline pipeline("full");
    // A pipeline without any stage is refused.
    EXPECT_EQ(pipeline.link(), ztSTATUS_FAILED);
    Sep& vertex = pipeline.add(TZC_SEP_STAGE_VS, 1, 2);
    Sep& fragment = pipeline.add(TZC_SEP_STAGE_PS, 2, 1);
    // The vertex stage writes all four channels of value 1 and the fragment stage now reads three.
    // That is allowed, and noted on the console only when the verbose option is set.
    fragment.inputMapping.perVertex.ioRegMappings[1].ioChannelMapping[3].flags = 0;
    for (const uint32_t isTraced : {0, 1}) {
        const OptionWord trace(ztOPTION_DUMP_CODEGEN_VERBOSE, isTraced);
        hepTestCaptureConsole();
        EXPECT_EQ(pipeline.link(), ztSTATUS_OK);
        EXPECT_EQ(hepTestTakeConsole(),
                  isTraced ? "!!!Shader has redundant components, can be optimized!!!\n" : "");
    }

    // The reverse case: the fragment stage reads channel 2 of value 0, which is no longer written.
    // A value read without a writer is an error, while one written without a reader is not.
    vertex.outputMapping.perVertex.ioRegMappings[0].ioChannelMapping[2].flags = 0;
    hepTestCaptureConsole();
    EXPECT_EQ(pipeline.link(), ztSTATUS_FAILED);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_FAILED,
                            "at location 0 that the vertex stage .* not write"),
              "");
    // The stage stands from bit 16 of the version word on, so what sits in the place of the vertex
    // stage now claims to be another one.
    vertex.shVersion = TZC_SEP_STAGE_GPS << 16;
    EXPECT_EQ(tzcLNK_CheckHwLinkRequest(&pipeline.request), TZC_ERR_FAILURE);

    // Code that runs two fragments at a time leaves no room for the layer that it does not read.
    Pipeline layered("full");
    TZC_IO_USAGE_MAPPING& layer =
        layered.add(TZC_SEP_STAGE_VS, 1, 2)
            .outputMapping.perVertex.usageMappings[TZC_IO_USAGE_RENDERTARGETARRAYINDEX];
    // The mask and the main index must name the same value: bit 1 is 2, the second of the two
    // outputs.
    layer.ioIndexMask = 2;
    layer.mainIoIndex = 1;
    Sep& narrow = layered.add(TZC_SEP_STAGE_PS, 1, 1);
    for (const uint32_t isDual16 : {0, 1}) {
        tzcSetHint(&narrow.exeHints, TZC_HINT_executeOnDual16, isDual16);
        // Each round fits a fresh copy, so that nothing from one round can reach the next.
        TZC_HW_LINK_REQUEST request = layered.request;
        EXPECT_EQ(FittedFragment().fit(&request), isDual16 ? TZC_ERR_INTERFACE_MISMATCH : TZC_OK);
    }
    // The hint for two fragments at a time is still set from the last round. Without a vertex
    // stage there is no layer to make room for, so the same code fits.
    layered.request.stages[TZC_PEP_STAGE_VERTEX] = nullptr;
    EXPECT_EQ(FittedFragment().fit(&layered.request), TZC_OK);

    Pipeline unwritten("full");
    unwritten.add(TZC_SEP_STAGE_VS, 1, 2);
    // Three values are read and two written, so the third has no writer.
    unwritten.add(TZC_SEP_STAGE_PS, 3, 1);
    EXPECT_EQ(unwritten.link(), ztSTATUS_FAILED);
}

// Makes the value at index carry the usage, in both places where a table says so: the entry of the
// usage and the usage of every channel. An index beyond the registers of the table changes the
// entry alone, which gives a usage that points at a value that is not there.
void carry(TZC_IO_MAPPING_TABLE& table, TZC_IO_USAGE usage, uint32_t index) {
    table.usageMappings[usage].ioIndexMask = uint64_t{1} << index;
    table.usageMappings[usage].mainIoIndex = index;
    if (index >= table.countOfIoRegMapping) return;
    for (auto& channel : table.ioRegMappings[index].ioChannelMapping) channel.ioUsage = usage;
}

// The client is the top byte of the version word. The low 24 bits, with the stage in them, stay as
// they were.
void setClient(Sep& sep, uint32_t client) {
    sep.shVersion = client << 24 | (sep.shVersion & 0xffffff);
}

// Of the last indices, Vulkan keeps 30 and 31 for distances, and OpenGL all from 16 on.
TEST(HardwareLink, NobodyNeedWriteDistances) {
    const struct {
        uint32_t client, index;
        ztSTATUS status;
    } rows[] = {{TZC_SEP_CLIENT_VK, 2, ztSTATUS_FAILED},  {TZC_SEP_CLIENT_VK, 16, ztSTATUS_FAILED},
                {TZC_SEP_CLIENT_VK, 29, ztSTATUS_FAILED}, {TZC_SEP_CLIENT_VK, 30, ztSTATUS_OK},
                {TZC_SEP_CLIENT_GL, 15, ztSTATUS_FAILED}, {TZC_SEP_CLIENT_GL, 16, ztSTATUS_OK}};
    for (const auto& [client, index, status] : rows) {
        Pipeline pair("full");
        setClient(pair.add(TZC_SEP_STAGE_VS, 1, 2), client);
        // The fragment stage needs index + 1 values for the last one to exist. The mask then
        // leaves only that one in use, so the result depends on this index alone. The vertex stage
        // writes just 0 and 1, so no index in the table has a writer.
        Sep& fragment = pair.add(TZC_SEP_STAGE_PS, index + 1, 1);
        fragment.inputMapping.perVertex.ioIndexMask = uint64_t{1} << index;
        EXPECT_EQ(pair.link(), status) << client << " " << index;
    }
}

// The position takes no slot of the varyings.
TEST(HardwareLink, CountsTheVaryingsThatAreTooMany) {
    Pipeline pipeline("full");
    pipeline.chip.caps.maxVaryingSlot = 1;
    // Of the three inputs the first becomes the position, so two are left to count against a limit
    // of one.
    carry(pipeline.add(TZC_SEP_STAGE_PS, 3, 1).inputMapping.perVertex, TZC_IO_USAGE_POSITION, 0);
    TZC_HW_PIPELINE_SHADERS_STATES states;
    hepTestCaptureConsole();
    const ztSTATUS status = tzcProgramHwShaderStages(&pipeline.request, &states, 0);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "2 varyings .* at most 1"), "");
    // The states can be finalized after programming them has failed, too.
    EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
}

// Each row changes a pair that fits: two values, of which the first may be the position.
TEST(HardwareLink, TakesOnlyStagesThatAgree) {
    // The change gets the first stage and both sides of the interface. It is a plain function
    // pointer, so the lambdas in the rows cannot capture anything.
    struct Row {
        const char* what;
        TZC_SEP_STAGE next;
        void (*change)(Sep& first, TZC_IO_MAPPING_TABLE& outputs, TZC_IO_MAPPING_TABLE& inputs);
        ztSTATUS status;
    };
    constexpr TZC_SEP_STAGE kFragment = TZC_SEP_STAGE_PS, kGeometry = TZC_SEP_STAGE_GS;
    const Row rows[] = {
        {"nothing", kFragment, [](Sep&, auto&, auto&) {}, ztSTATUS_OK},
        {"no client", kFragment, [](Sep& first, auto&, auto&) { setClient(first, 0); },
         ztSTATUS_OK},
        {"GL", kFragment, [](Sep& first, auto&, auto&) { setClient(first, TZC_SEP_CLIENT_GL); },
         ztSTATUS_OK},
        {"GLES", kFragment, [](Sep& first, auto&, auto&) { setClient(first, TZC_SEP_CLIENT_GLES); },
         ztSTATUS_OK},
        {"DX", kFragment, [](Sep& first, auto&, auto&) { setClient(first, TZC_SEP_CLIENT_DX); },
         ztSTATUS_OK},
        {"a position alone", kFragment,
         [](Sep&, auto& outputs, auto& inputs) {
             carry(outputs, TZC_IO_USAGE_POSITION, 0);
             carry(inputs, TZC_IO_USAGE_POSITION, 0);
         },
         ztSTATUS_OK},
        {"a position beside something else", kFragment,
         [](Sep&, auto& outputs, auto&) {
             carry(outputs, TZC_IO_USAGE_POSITION, 0);
             // A register that holds the position must hold it in every channel. One channel of
             // fog is enough for a refusal.
             outputs.ioRegMappings[0].ioChannelMapping[3].ioUsage = TZC_IO_USAGE_FOG;
         },
         ztSTATUS_FAILED},
        {"two positions", kFragment,
         [](Sep&, auto& outputs, auto&) {
             carry(outputs, TZC_IO_USAGE_POSITION, 0);
             // The usage stays the position, but its index differs in one channel, which counts as
             // a second position.
             outputs.ioRegMappings[0].ioChannelMapping[3].usageIndex = 1;
         },
         ztSTATUS_FAILED},
        {"a point size that is not there", kFragment,
         [](Sep&, auto& outputs, auto&) { carry(outputs, TZC_IO_USAGE_PSIZE, 7); }, ztSTATUS_OK},
        {"a facing beside something else", kFragment,
         [](Sep&, auto&, auto& inputs) {
             carry(inputs, TZC_IO_USAGE_ISFRONTFACE, 0);
             inputs.ioRegMappings[0].ioChannelMapping[3].ioUsage = TZC_IO_USAGE_FOG;
         },
         ztSTATUS_FAILED},
        {"a layer that nobody hands on", kFragment,
         [](Sep&, auto& outputs, auto&) { carry(outputs, TZC_IO_USAGE_RENDERTARGETARRAYINDEX, 1); },
         ztSTATUS_INTERFACE_MISMATCH},
        {"a vertex without a point size", kGeometry,
         [](Sep&, auto& outputs, auto& inputs) {
             carry(inputs, TZC_IO_USAGE_PSIZE, 1);
             // Only output 0 remains, while the geometry stage still reads value 1 as the point
             // size. For this usage a missing writer is accepted.
             outputs.ioIndexMask = 1;
         },
         ztSTATUS_OK},
        {"values in one place of memory", kGeometry,
         [](Sep&, auto& outputs, auto& inputs) {
             // Both sides name the same register number, which for a value in memory is its place
             // there.
             outputs.ioRegMappings[1].inMemory = inputs.ioRegMappings[1].inMemory = 1;
         },
         ztSTATUS_OK},
        {"values in two places of memory", kGeometry,
         [](Sep&, auto& outputs, auto& inputs) {
             outputs.ioRegMappings[1].inMemory = inputs.ioRegMappings[1].inMemory = 1;
             // The reader looks for the value four components further on than the writer stores
             // it.
             inputs.ioRegMappings[1].ioChannelMapping[0].hwRegNo = 4;
         },
         ztSTATUS_INTERFACE_MISMATCH},
        {"more values than links", kFragment,
         [](Sep& first, auto&, auto&) {
             // Only the count grows, past the number of links that there is room for, so link has
             // to refuse it by the count before it walks the mappings.
             first.inputMapping.perPrim.countOfIoRegMapping = kMaxIoIndices + 1;
         },
         ztSTATUS_FAILED},
    };
    for (const Row& row : rows) {
        Pipeline pipeline("full");
        Sep& first = pipeline.add(TZC_SEP_STAGE_VS, 1, 2);
        // Two outputs meet two inputs, so the pair fits until the row changes it.
        Sep& next = pipeline.add(row.next, 2, 1);
        tzcSetHint(&next.exeHints, TZC_HINT_inputVtxCountPerPrim, 3);
        row.change(first, first.outputMapping.perVertex, next.inputMapping.perVertex);
        EXPECT_EQ(pipeline.link(), row.status) << row.what;
        // The last row leaves a count with no mappings behind it. It goes back to zero while the
        // pipeline still exists.
        first.inputMapping.perPrim.countOfIoRegMapping = 0;
    }
}

// Turns the links into pairs that a matcher can compare in order and print. The count must not
// exceed the length of the array behind links.
std::vector<std::pair<uint32_t, uint32_t>> slotsAndFlags(const TZC_HW_IO_LINK* links,
                                                         uint32_t count) {
    std::vector<std::pair<uint32_t, uint32_t>> all;
    for (const TZC_HW_IO_LINK& link : std::span(links, count))
        all.push_back({link.slot, link.flags});
    return all;
}

// The position comes first. The point size follows the varyings, or stands behind what is only
// captured where the chip has no room for more.
TEST(HardwareLink, TellsWhichChannelsMeetInWhichSlot) {
    // The four outputs are the position, a varying, the point size and a value that is only
    // captured. With room for 3 the point size gets slot 2 and the captured value slot 3; with
    // room for 2 they change places. Either way four slots are used.
    for (const uint32_t room : {3, 2}) {
        Pipeline pipeline("full");
        pipeline.chip.caps.maxVaryingSlot = room;
        TZC_IO_MAPPING_TABLE& outputs =
            pipeline.add(TZC_SEP_STAGE_VS, 1, 4).outputMapping.perVertex;
        carry(outputs, TZC_IO_USAGE_POSITION, 0);
        carry(outputs, TZC_IO_USAGE_PSIZE, 2);
        outputs.soIoIndexMask = 1 << 3;
        TZC_IO_MAPPING_TABLE& inputs = pipeline.add(TZC_SEP_STAGE_PS, 2).inputMapping.perVertex;
        // The mask 2 leaves only value 1 in use, and its last two channels are switched off below,
        // so the fragment stage reads just the first two channels of one varying.
        inputs.ioIndexMask = 2;
        for (const uint32_t c : {2, 3}) inputs.ioRegMappings[1].ioChannelMapping[c].flags = 0;
        hepTestCaptureConsole();
        ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
        hepTestTakeConsole();
        // The flags have two bits for each channel, of which the low one is set where the channel
        // meets a reader or is needed otherwise: 0x55 stands for all four channels, 0x5 for the
        // first two.
        constexpr uint32_t kAll = 0x55, kXy = 0x5, kCaptured = TZC_HW_IO_LINK_STREAM_OUT_ONLY;
        const uint32_t pointSize = room == 3 ? 2 : 3;
        EXPECT_THAT(slotsAndFlags(pipeline.records[0].outputLinks, 4),
                    ElementsAre(std::pair(0, kAll), std::pair(1, kXy), std::pair(pointSize, kAll),
                                std::pair(5 - pointSize, kAll | kCaptured)));
        EXPECT_EQ(pipeline.records[4].inputLinks[1].flags, kXy);
        EXPECT_EQ(pipeline.records[0].outputSlotCount, 4u);
    }
}

// Nobody reads them, but the code stores them.
TEST(HardwareLink, TheLastVerticesInMemoryHaveRoomForAllTheirValues) {
    Pipeline pipeline("full");
    TZC_IO_MAPPING_TABLE& outputs = pipeline.add(TZC_SEP_STAGE_VS, 1, 2).outputMapping.perVertex;
    outputs.ioMemAccessed = 1;
    for (const uint32_t i : {0, 1}) {
        outputs.ioRegMappings[i].inMemory = 1;
        // Places in memory count components, four to a slot. Value 1 lies at 8, which is slot 2,
        // so slots 0 to 2 are needed though there are only two values.
        outputs.ioRegMappings[i].ioChannelMapping[0].hwRegNo = 8 * i;
    }
    ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
    EXPECT_EQ(pipeline.records[0].outputSlotCount, 3u);
}

// The levels have the first two slots of a patch to themselves. A value that the code stores keeps
// its own, though nobody reads it.
TEST(HardwareLink, LevelsComeFirstInAPatch) {
    for (const bool isShared : {false, true}) {
        for (const bool isRead : {false, true}) {
            Pipeline pipeline("full");
            pipeline.add(TZC_SEP_STAGE_VS, 1, 1);
            Sep& control = pipeline.add(TZC_SEP_STAGE_HS, 1, 1);
            Sep& evaluation = pipeline.add(TZC_SEP_STAGE_DS, 1, 1);
            for (const TZC_HINT hint :
                 {TZC_HINT_inputCtrlPointCount, TZC_HINT_outputCtrlPointCount})
                tzcSetHint(&control.exeHints, hint, 3);
            TZC_IO_MAPPING_TABLE &outputs = control.outputMapping.perPrim,
                                 &inputs = evaluation.inputMapping.perPrim;
            Pipeline::fill(outputs, 4);
            Pipeline::fill(inputs, 3);
            // Value 3 is written to memory at component 20, which is slot 5, and the evaluation
            // stage has only three inputs, so nobody reads it.
            outputs.ioRegMappings[3].inMemory = 1;
            outputs.ioRegMappings[3].ioChannelMapping[0].hwRegNo = 4 * 5;
            for (TZC_IO_MAPPING_TABLE* table : {&outputs, &inputs}) {
                // The levels sit at indices 2 and 0, out of order and with another value between
                // them, so that their slots cannot come from the indices by chance.
                carry(*table, TZC_IO_USAGE_TESSFACTOR, 2);
                carry(*table, TZC_IO_USAGE_INSIDETESSFACTOR, 0);
            }
            // One channel of fog in the register of a level breaks the rule that levels share with
            // nothing. It is tried on the writing and on the reading side, and both must be
            // refused.
            if (isShared)
                (isRead ? inputs : outputs).ioRegMappings[2].ioChannelMapping[3].ioUsage =
                    TZC_IO_USAGE_FOG;
            ASSERT_EQ(pipeline.link(), isShared ? ztSTATUS_FAILED : ztSTATUS_OK) << isRead;
            if (isShared) continue;
            const auto& [first, second, third, geometry, fragment] = pipeline.records;
            // In the order of the indices: the inner levels get slot 1, the plain value the first
            // free slot, 2, and the outer levels slot 0. The stored value keeps slot 5 and has
            // only the memory flag, since no channel of it meets a reader.
            EXPECT_THAT(slotsAndFlags(second.perPrimOutputLinks, 4),
                        ElementsAre(std::pair(1, 0x55), std::pair(2, 0x55), std::pair(0, 0x55),
                                    std::pair(5, TZC_HW_IO_LINK_IN_MEMORY)));
            // The count reaches to the highest slot in use, 5, so it is 6 although slots 3 and 4
            // stay empty.
            EXPECT_EQ(second.perPrimOutputSlotCount, 6u);
            EXPECT_EQ(first.perPrimOutputSlotCount, 0u);
            EXPECT_EQ(second.inputStage, TZC_SEP_STAGE_VS);
            EXPECT_EQ(third.inputStage, TZC_SEP_STAGE_HS);
        }
    }
}

// What the chip supplies has no slot, or that of its register.
TEST(HardwareLink, AFirstStageCountsOnlyItsOwnInputs) {
    Pipeline pipeline("full");
    TZC_IO_MAPPING_TABLE& inputs = pipeline.add(TZC_SEP_STAGE_PS, 6).inputMapping.perVertex;
    // Each pair is a usage and a register number. The registers 0, 2 and 4 of the stage's own
    // inputs differ from the slots expected for them, which are counted up.
    const std::pair<TZC_IO_USAGE, uint32_t> given[] = {
        {TZC_IO_USAGE_GENERIC, 0},      {TZC_IO_USAGE_VERTEXID, 9},
        {TZC_IO_USAGE_CLIPDISTANCE, 2}, {TZC_IO_USAGE_INSTANCINGID, 7},
        {TZC_IO_USAGE_GENERIC, 4},      {TZC_IO_USAGE_SAMPLEMASK, TZC_HW_REG_SPECIAL}};
    for (uint32_t i = 0; i < std::size(given); ++i) {
        for (auto& channel : inputs.ioRegMappings[i].ioChannelMapping)
            std::tie(channel.ioUsage, channel.hwRegNo) = given[i];
    }
    ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
    const TZC_HW_STAGE_RECORD& record = pipeline.records[TZC_PEP_STAGE_FRAGMENT];
    std::vector<uint32_t> slots;
    for (uint32_t i = 0; i < std::size(given); ++i) slots.push_back(record.inputLinks[i].slot);
    // The own inputs get 0, 1 and 2 in turn. The vertex and instance numbers keep their registers
    // 9 and 7, and the sample mask, in a special register, has no slot at all.
    EXPECT_THAT(slots, ElementsAre(0, 9, 1, 7, 2, UINT32_MAX));
    // One more than the highest slot, which is the 9 of the vertex number.
    EXPECT_EQ(record.vsAttributeCount, 10u);
}

TEST(HardwareLink, NoStageTakesMoreInputsThanTheChipHas) {
    constexpr TZC_SEP_STAGE kStages[] = {TZC_SEP_STAGE_VS, TZC_SEP_STAGE_HS, TZC_SEP_STAGE_DS,
                                         TZC_SEP_STAGE_GS, TZC_SEP_STAGE_PS};
    // The index of the stage in kStages that gets six inputs. The stage before it gets six
    // outputs, so that the pair still agrees and only the limit of the chip can refuse it.
    for (const uint32_t crowded : {1, 2, 3}) {
        for (const uint32_t most : {5, 6}) {
            Pipeline pipeline("full");
            pipeline.chip.caps.maxInputs = most;
            for (uint32_t i = 0; i < std::size(kStages); ++i) {
                TZC_EXE_HINTS* hints =
                    &pipeline.add(kStages[i], i == crowded ? 6 : 1, i + 1 == crowded ? 6 : 1)
                         .exeHints;
                // All stages get all four hints, whichever of them they use, which spares a case
                // for each stage.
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
    VertexDemand demand = {.vertices = 1,
                           .bytesPerVertex = 32,
                           .held = 3,
                           .maxWindow = 16,
                           .budget = 64,
                           .allowsSmallGroups = true,
                           .capUnits = 31};
    // The result is 1024 bytes, room for 32 vertices of 32 bytes, and the window is no larger than
    // the 3 vertices that are held.
    const VertexBufferNeed need = tzcLNK_SizeVtxBuffer(demand);
    EXPECT_THAT((std::vector{need.bytes, need.threads, need.window}), ElementsAre(1024, 4, 3));
    demand.vertices = 3;
    demand.allowsSmallGroups = false;
    // A single unit is too little once small groups are not allowed, and the result has to say
    // that it was cut.
    demand.capUnits = 1;
    EXPECT_TRUE(tzcLNK_SizeVtxBuffer(demand).isCapped);

    Pipeline pipeline("full");
    pipeline.chip.caps.vtxBufferSizeKb = 40;
    pipeline.chip.caps.vertexReuseLimit = 511;
    // Fifteen values and the position make 16 slots of 16 bytes, so a vertex takes 256 bytes.
    pipeline.add(TZC_SEP_STAGE_VS, 1, 15);
    pipeline.add(TZC_SEP_STAGE_PS, 15, 1);
    ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
    // 124 vertices of 256 bytes fit: 95 of a group, a window of 23, and 8 more.
    EXPECT_EQ(pipeline.records[0].vertexBufferKb, 31);
    EXPECT_EQ(pipeline.records[0].vertexReuseWindow, 23u);
    // Three KB would hold just 12 such vertices.
    pipeline.chip.caps.vtxBufferSizeKb = 3;
    EXPECT_EQ(pipeline.link(), ztSTATUS_VERTEX_BUFFER_FULL);
    pipeline.chip.caps.vtxBufferSizeKb = 0;  // none to share out
    EXPECT_EQ(pipeline.link(), ztSTATUS_OK);
    EXPECT_EQ(pipeline.records[0].vertexBufferKb, 0u);

    Sep& control = pipeline.add(TZC_SEP_STAGE_HS);
    tzcSetHint(&control.exeHints, TZC_HINT_inputCtrlPointCount, 3);
    tzcSetHint(&control.exeHints, TZC_HINT_outputCtrlPointCount, 4);
    // With 4 output control points, 64 threads have room for 16 patches. The last argument is a
    // further limit: 10 is below that and decides, 20 is not.
    EXPECT_EQ(tzcHSP_GetHsPatchesPerGroup(control, 64, true, 10), 10u);
    EXPECT_EQ(tzcHSP_GetHsPatchesPerGroup(control, 64, true, 20), 16u);
    tzcSetHint(&control.exeHints, TZC_HINT_hsCompactPatchIo, 1);
    // With the compact hint set, the last argument alone makes the difference between mode 2 and
    // mode 0.
    EXPECT_EQ(tzcHSP_GetHsOutputMode(control, 0, 1), 2u);
    EXPECT_EQ(tzcHSP_GetHsOutputMode(control, 0, 0), 0u);
}

// Links random pipelines and checks what must hold for any of them, not exact numbers. The kind of
// pipeline follows from the seed: by its remainder of 3 it has a geometry stage (0), tessellation
// (1) or both (2).
TEST(VertexBuffer, GivesEveryStageAThreadAndNoMoreThanThereIs) {
    uint32_t linked = 0;
    for (uint32_t seed : seeds(400)) {
        std::mt19937 random(seed);
        // A number from 1 to most, never 0. The draws come from one generator, so adding or moving
        // one changes every later value of the same seed.
        const auto upTo = [&](uint32_t most) { return 1 + random() % most; };
        Pipeline pipeline("full");
        pipeline.chip.caps.vtxBufferSizeKb = upTo(200);
        pipeline.chip.caps.threadBudget = upTo(16);
        uint32_t values = upTo(32);
        pipeline.add(TZC_SEP_STAGE_VS, 1, values);
        const auto addNext = [&](TZC_SEP_STAGE stage) {
            // The inputs of a stage are the outputs of the one before, so that no pipeline is
            // refused because its stages disagree.
            const uint32_t inputs = std::exchange(values, upTo(32));
            return &pipeline.add(stage, inputs, values).exeHints;
        };
        if (seed % 3 != 0) {
            TZC_EXE_HINTS* hints = addNext(TZC_SEP_STAGE_HS);
            tzcSetHint(hints, TZC_HINT_inputCtrlPointCount, upTo(32));
            tzcSetHint(hints, TZC_HINT_outputCtrlPointCount, upTo(32));
            addNext(TZC_SEP_STAGE_DS);
        }
        // Stays 0 without a geometry stage, which switches off the checks on it below.
        uint32_t primitiveVertices = 0;
        if (seed % 3 != 1) {
            TZC_EXE_HINTS* hints = addNext(TZC_SEP_STAGE_GS);
            tzcSetHint(hints, TZC_HINT_inputVtxCountPerPrim, primitiveVertices = upTo(6));
            tzcSetHint(hints, TZC_HINT_maxOutputVtxCount, upTo(100));
            tzcSetHint(hints, TZC_HINT_restartsStrips, upTo(2));
        }
        addNext(TZC_SEP_STAGE_PS);
        hepTestCaptureConsole();
        const ztSTATUS status = pipeline.link();
        // A random pipeline may ask for more than the buffer has. That is the only fault that is
        // accepted here.
        ASSERT_EQ(faultOfReport(hepTestTakeConsole(), status, "vertex buffer .* stage takes most"),
                  "");
        if (status == ztSTATUS_NOT_FOUND) continue;
        ASSERT_EQ(status, ztSTATUS_OK) << seed;
        ++linked;
        uint32_t units = 0;
        // The fragment stage, in the fifth record, takes no part in the vertex buffer.
        for (const TZC_HW_STAGE_RECORD& record : std::span(pipeline.records, 4)) {
            if (!record.sep) continue;
            // Each stage counts with one KB more than its record says, and even with that the sum
            // must stay within the buffer.
            units += record.vertexBufferKb + 1;
            EXPECT_GT(record.vertexThreads, 0u) << seed;
            EXPECT_GE(record.vertexBufferKb, std::max<int>(record.minVertexBufferKb, 1)) << seed;
        }
        EXPECT_LE(units, pipeline.chip.caps.vtxBufferSizeKb) << seed;
        // A geometry stage marks its strips there, too.
        if (primitiveVertices) {
            EXPECT_GE(pipeline.records[3].geometryMarkBytes, 8 * pipeline.chip.caps.threadBudget);
        }
        // The primitives that a geometry stage gets at a time lie there whole.
        const TZC_HW_STAGE_RECORD& last = pipeline.records[seed % 3 != 0 ? 2 : 0];
        // For example, 10 primitives of 3 vertices with 4 slots need 10 * 3 * 4 * 16 = 1920 bytes,
        // so 2 KB are enough and 1 KB is not. Without a geometry stage the right side is 0.
        EXPECT_GE(last.vertexBufferKb * 1024u,
                  last.patchLimit * primitiveVertices * last.outputSlotCount * 16)
            << seed;
    }
    // If nearly all pipelines were refused, the checks in the loop would hardly run and the test
    // would pass without showing anything. At least a third has to link.
    EXPECT_GE(linked, seeds(400).size() / 3);
}

}  // namespace
