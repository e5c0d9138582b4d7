// What the chip and its driver are told of a pipeline, beyond what running it shows. The profiles
// are made by hand.
#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <sstream>

#include "bed/refusal.h"
#include "link/pipeline.h"
#include "link/states/addresses.h"

using namespace tzc;
using testing::ElementsAre;

namespace {

// 600 instructions of four words are 2400 words, more than one command can carry. They go out as
// 1024, 1024 and 352, each with a header and a word of filling that makes the length even: 1026,
// 1026 and 354 words.
TEST(States, LongCodeIsCutIntoCommands) {
    Pipeline pipeline("reference");
    pipeline.add(TZC_SEP_STAGE_GPS, 0, 0, 600);
    TZC_HW_PIPELINE_SHADERS_STATES states;
    ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
    // The size counts bytes, the buffer holds words. The view is good only until the states are
    // finalized at the end.
    const std::span words(states.stateBuffer, states.stateBufferSize / 4);
    // A short command for comparison: the header names one state, 0x202, and its value follows.
    // Two words are even, so no filling is needed.
    EXPECT_THAT(words.first(2), ElementsAre(0x08010202, 0x101));
    const auto code = words.last(2 * 1026 + 354);
    // The headers hold the count from bit 16 on and the first state below it. A count of 1024
    // shows as 0, the last one as 0x160, which is 352, and the states go up by 0x400 from one
    // command to the next.
    EXPECT_THAT((std::vector{code[0], code[1025], code[1026], code[2052], code.back()}),
                ElementsAre(0x08008000, 0xDEADBEEF, 0x08008400, 0x09608800, 0xDEADBEEF));
    // A record of the delta list is the first state, the number of values, the values and an end
    // mark. toldOf() and valuesAt() rely on this form when they step through the list.
    EXPECT_THAT(std::span(states.stateDelta, 4), ElementsAre(0x202, 1, 0x101, 0xFEEFFEEF));
    EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
}

// The vertex stage has 10 constant registers and 4 samplers, the fragment stage 20 and 2.
TEST(States, TheDriverIsToldWhatTheStagesUseOfWhatTheyShare) {
    // What a hint holds when the mode of allocation has no use for it.
    constexpr uint32_t kNone = UINT32_MAX;
    // The expected values stand in the order in which the check below lists the hints. Fixed modes
    // add the stages up, 10 + 20 registers and 4 + 2 samplers, while stages that grow from
    // opposite ends are told by the larger, 20 and 4. In the packed row the fragment constants
    // begin at 512 - 20, the vertex samplers at 32 - 4, and 1 is the last sampler slot of the
    // fragment stage.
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
        // Set by hand, as the expected 32 and 32 - 4 are reckoned from it.
        pipeline.chip.caps.samplerCount = 32;
        for (const auto& [stage, registers, slots] :
             {std::tuple{TZC_SEP_STAGE_VS, 10, 4}, {TZC_SEP_STAGE_PS, 20, 2}}) {
            Sep& sep = pipeline.add(stage, 1, 1);
            // Count and highest index are separate fields of a profile. They have to fit together,
            // because some modes tell the one and some the other.
            sep.constMapping.hwConstRegCount = registers;
            sep.constMapping.maxHwConstRegIndex = registers - 1;
            sep.samplerMapping.samplerCount = slots;
            sep.samplerMapping.maxHwSamplerSlot = slots - 1;
            // Both stages carry the same modes, as they share one set of registers and samplers.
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

// What is told of a pipeline, but for the addresses of video memory.
struct Told {
    // By the number of the state; where the list sets one twice, the later value stays.
    std::map<uint32_t, uint32_t> states;
    // A copy that outlives the states it was taken from, so the memory that its pointers name must
    // not be touched.
    ztHINTS hints;
};

// Programs the pipeline, gathers what came out and releases the states again, so it can be called
// before and after a change to the same pipeline and the results compared.
Told toldOf(Pipeline& pipeline) {
    TZC_HW_PIPELINE_SHADERS_STATES states;
    // An EXPECT, since an ASSERT cannot leave a function that returns a value.
    EXPECT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
    // The words that hold addresses differ from one allocation to the next and are cleared before
    // the list is read. An offset of 0 means that there is nothing to patch.
    for (const uint32_t offset : states.patchOffsets.stateDeltaOffsets)
        if (offset) states.stateDelta[offset] = 0;
    Told told = {{}, states.hints};
    // A record with n values is n + 3 words long, with the state, the count and the end mark
    // around them; one value makes it 4 words.
    for (const uint32_t* record = states.stateDelta;
         record < states.stateDelta + states.stateDeltaSize / 4; record += record[1] + 3) {
        for (uint32_t i = 0; i < record[1]; ++i) told.states[record[0] + i] = record[2 + i];
    }
    EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    return told;
}

// All five graphics stages, or one for compute, of four instructions and three registers each, with
// patches and primitives of three vertices, of which a geometry stage makes three at most, three
// times.
void addStages(Pipeline& pipeline, bool isCompute) {
    // Compute stands last, so that the first five are the graphics stages.
    constexpr TZC_SEP_STAGE kStages[] = {TZC_SEP_STAGE_VS, TZC_SEP_STAGE_HS, TZC_SEP_STAGE_DS,
                                         TZC_SEP_STAGE_GS, TZC_SEP_STAGE_PS, TZC_SEP_STAGE_GPS};
    for (const TZC_SEP_STAGE stage :
         isCompute ? std::span(kStages).last(1) : std::span(kStages).first(5)) {
        Sep& sep = pipeline.add(stage, 1, 1, 4);
        sep.tempRegCount = 3;
        if (stage == TZC_SEP_STAGE_HS || stage == TZC_SEP_STAGE_GS) {
            // Control and geometry stages get the same three hints. Rows that change one of them
            // later reckon from this 3.
            for (const TZC_HINT hint : {TZC_HINT_inputCtrlPointCount, TZC_HINT_outputCtrlPointCount,
                                        TZC_HINT_inputVtxCountPerPrim})
                tzcSetHint(&sep.exeHints, hint, 3);
        }
    }
}

// One row of the table below: a change to one stage of the profile, and what must differ
// afterwards in the states and in the hints.
struct Change {
    TZC_SEP_STAGE stage;
    void (*change)(Sep& sep);
    // Masks that are combined with the old values by exclusive or, mostly written as old ^ new: 3
    // ^ 9 turns a 3 into a 9. States that are not listed must keep their values.
    std::map<uint32_t, uint32_t> bits;  // that are others in the states
    // Makes the same change to the expected hints; the default leaves them as they were.
    void (*tell)(ztHINTS& hints) = [](ztHINTS&) {};
};

// What is told of the changed stage, besides what the row says.
std::string strayOf(const Change& row) {
    const bool isCompute = row.stage == TZC_SEP_STAGE_GPS;
    Pipeline pipeline("full+48+88+90+129+138");
    addStages(pipeline, isCompute);
    // Taken before the change, from the same pipeline, so that nothing but the change can make a
    // difference.
    Told expected = toldOf(pipeline);
    for (const auto& [state, bits] : row.bits) expected.states[state] ^= bits;
    row.tell(expected.hints);
    // Leads from the value of the stage to its place among the profiles: the vertex stage at 0,
    // the control stage at 1, the evaluation stage at 2, geometry at 3 and fragment at 4. A
    // compute stage is alone, at 0.
    constexpr uint32_t kSlots[] = {0, 0, 4, 3, 1, 2, 0};
    row.change(pipeline.seps[kSlots[row.stage]]);
    const Told told = toldOf(pipeline);

    std::ostringstream text;
    // A state that was not told before counts as 0, because the map adds it on first use.
    for (const auto& [state, value] : told.states) {
        if (value != expected.states[state])
            text << std::hex << " state " << state << " is " << value << ", not "
                 << expected.states[state];
    }
    const auto* is = reinterpret_cast<const uint8_t*>(&told.hints);
    const auto* should = reinterpret_cast<const uint8_t*>(&expected.hints);
    // Byte by byte, so that a hint which no row mentions is noticed too. The comparison ends at
    // ztHINTS_SAVED_SIZE, and the plus prints a byte as a number instead of a character.
    for (uint32_t i = 0; i < ztHINTS_SAVED_SIZE; ++i) {
        if (is[i] != should[i])
            text << std::dec << " byte " << i << " of the hints is " << +is[i] << ", not "
                 << +should[i];
    }
    return text.str();
}

// Hints and their values; a single one is 1.
template <TZC_HINT hint, uint32_t value = 1, auto... more>
void give(Sep& sep) {
    // Sets the first pair and calls itself with the rest. When several hints are given, each but
    // the last must have its value written out, or the next hint would be taken for it.
    tzcSetHint(&sep.exeHints, hint, value);
    if constexpr (sizeof...(more)) give<more...>(sep);
}
// A plain field of the profile, named by a pointer to member, so that a row needs no lambda of its
// own.
template <auto field, uint32_t value>
void set(Sep& sep) {
    sep.*field = value;
}
// Bit 0 of the mask says that slot 0 has this usage. `side` chooses the inputs or the outputs,
// `table` what belongs to a vertex or to a primitive.
template <auto side, auto table, TZC_IO_USAGE usage>
void use(Sep& sep) {
    (sep.*side.*table).usageMappings[usage].ioIndexMask = 1;
}

TEST(States, AProfileIsToldInFull) {
    using Io = TZC_IO_MAPPING;
    constexpr TZC_SEP_STAGE kVs = TZC_SEP_STAGE_VS, kHs = TZC_SEP_STAGE_HS, kDs = TZC_SEP_STAGE_DS,
                            kGs = TZC_SEP_STAGE_GS, kPs = TZC_SEP_STAGE_PS,
                            kGps = TZC_SEP_STAGE_GPS;
    constexpr TZC_HINT kBySample = TZC_HINT_executeOnSampleFreq;
    // The starting values come from addStages(): 4 instructions and 3 registers. The states hold
    // the number of instructions less one, so 3 instead of 4 reads 3 ^ 2, but the end as the place
    // behind the last instruction, so endPC 1 reads 4 ^ 2. Shifts put a value where its field lies
    // in the state. A row with an empty map expects a change in the hints alone.
    const Change rows[] = {
        // registers, instructions, and where the code ends
        {kVs, set<&Sep::tempRegCount, 9>, {{0x203, 3 ^ 9}}, [](auto& h) { h.vsTempCount = 9; }},
        {kVs, set<&Sep::instCount, 3>, {{0x5581, 3 ^ 2}}, [](auto& h) { h.vsInstCount = 3; }},
        {kVs, set<&Sep::endPC, 1>, {{0x22F, 4 ^ 2}}},
        {kHs, set<&Sep::tempRegCount, 9>, {{0x5285, (3 ^ 9) << 12}}},
        {kHs, set<&Sep::instCount, 3>, {{0x5284, 3 ^ 2}}},
        {kHs, set<&Sep::endPC, 1>, {{0x5281, 4 ^ 2}}},
        {kDs, set<&Sep::tempRegCount, 9>, {{0x52C6, (3 ^ 9) << 12}}},
        {kDs, set<&Sep::instCount, 3>, {{0x52C5, 3 ^ 2}}},
        {kDs, set<&Sep::endPC, 1>, {{0x52C2, 4 ^ 2}}},
        {kGs, set<&Sep::tempRegCount, 9>, {{0x440, (3 ^ 9) << 12}}},
        {kGs, set<&Sep::instCount, 3>, {{0x447, 3 ^ 2}}},
        {kGs, set<&Sep::endPC, 1>, {{0x444, 4 ^ 2}}},
        {kPs, set<&Sep::tempRegCount, 9>, {}, [](auto& h) { h.psTempCount = 9; }},
        {kPs, set<&Sep::instCount, 3>, {{0x425, 3 ^ 2}}, [](auto& h) { h.psInstCount = 3; }},
        {kPs, set<&Sep::endPC, 1>, {{0x424, 4 ^ 2}}},
        {kGps, set<&Sep::tempRegCount, 9>, {}, [](auto& h) { h.psTempCount = 9; }},
        {kGps, set<&Sep::instCount, 3>, {{0x425, 3 ^ 2}}, [](auto& h) { h.psInstCount = 3; }},
        {kGps, set<&Sep::endPC, 1>, {{0x424, 4 ^ 2}}},

        // atomics
        {kVs,
         give<TZC_HINT_machineMemoryUse, 16>,
         {},
         [](auto& h) { h.machineMemoryUse[0] = 16, h.shaderControl |= 1u << 31; }},
        {kPs,
         give<TZC_HINT_machineMemoryUse, 16>,
         {{0x5580, 1u << 31}},
         [](auto& h) { h.machineMemoryUse[4] = 16, h.shaderControl |= 1u << 31; }},

        {kVs, give<TZC_HINT_vsClipDistances>, {}, [](auto& h) { h.vsClipDistances = 1; }},
        {kDs, give<TZC_HINT_tessDomainType, TZC_TESS_DOMAIN_TRIANGLE>, {{0x52C0, 2 ^ 0}}},
        {kDs, give<TZC_HINT_tessDomainType, TZC_TESS_DOMAIN_QUAD>, {{0x52C0, 2 ^ 1}}},
        {kDs, give<TZC_HINT_tessPartitionType, 3>, {{0x52C0, 3 << 4}}},
        {kDs, give<TZC_HINT_maxTessFactor, 64>, {{0x52C0, 64 << 12}}},

        {kGs, give<TZC_HINT_instanceCount, 5>, {{0x442, 3 ^ 5}}},
        {kGs, give<TZC_HINT_outputPrim, TZC_GS_OUTPUT_LINE_STRIP>, {{0x441, 1 ^ 3}}},
        {kGs, give<TZC_HINT_outputPrim, TZC_GS_OUTPUT_TRIANGLE_STRIP>, {{0x441, 1 ^ 5}}},
        {kGs, use<&Sep::inputMapping, &Io::perPrim, TZC_IO_USAGE_PRIMITIVEID>, {{0x440, 1 << 26}}},
        {kGs, use<&Sep::inputMapping, &Io::perPrim, TZC_IO_USAGE_INSTANCINGID>, {{0x440, 1 << 27}}},
        {kGs,
         use<&Sep::outputMapping, &Io::perVertex, TZC_IO_USAGE_PRIMITIVEID>,
         {},
         [](auto& h) { h.primIdOut = 1; }},
        // What lies in memory needs no slots.
        {kGs, [](Sep& sep) { sep.outputMapping.perVertex.ioMemAccessed = 1; }, {{0x440, 2 << 4}}},
        // the map of its vertices in r0.z, r1.x and r1.z
        {kGs, give<TZC_HINT_stageInfoChannel, 2>, {{0x440, (3 ^ 0) << 20}}},
        {kGs, give<TZC_HINT_stageInfoRegNo, 1>, {{0x440, (3 ^ 1) << 20}}},
        {kGs,
         give<TZC_HINT_stageInfoRegNo, 1, TZC_HINT_stageInfoChannel, 2>,
         {{0x440, (3 ^ 2) << 20}}},

        {kPs,
         give<TZC_HINT_executeOnDual16>,
         {{0x5580, 4}},
         [](auto& h) { h.dual16Hint = 1, h.shaderControl |= 4; }},
        {kPs,
         give<TZC_HINT_readsLastFragData>,
         {{0x5580, 1 << 10}},
         [](auto& h) { h.shaderControl |= 1 << 10; }},
        {kPs, give<TZC_HINT_hasKill>, {}, [](auto& h) { h.psKill = h.psKill2 = 1; }},
        {kPs, give<TZC_HINT_usesDsx>, {}, [](auto& h) { h.psDsx = 1; }},
        {kPs, give<TZC_HINT_usesDsy>, {}, [](auto& h) { h.psDsy = 1; }},
        {kPs, give<TZC_HINT_takesDsy>, {}, [](auto& h) { h.psFacingOrPos = 1; }},
        {kPs, give<TZC_HINT_earlyPixelTestInRa>, {}, [](auto& h) { h.psEarlyTest = 1; }},
        {kPs, give<TZC_HINT_fragOutUsage, 2>, {}, [](auto& h) { h.psFragOutUsage = 2; }},
        {kPs, give<TZC_HINT_positionMask, 1>, {}, [](auto& h) { h.psInputMaskBytes[0] = 1; }},
        {kPs,
         give<TZC_HINT_positionMask, 2>,
         {},
         [](auto& h) { h.psInputMaskBytes[1] = h.psFacingOrPos = 1; }},
        {kPs, give<TZC_HINT_pointCoordMask, 1>, {}, [](auto& h) { h.psInputMaskBytes[4] = 1; }},
        {kPs,
         give<TZC_HINT_pointCoordMask, 2>,
         {},
         [](auto& h) { h.psInputMaskBytes[5] = h.psFacingOrPos = 1; }},
        {kPs,
         [](Sep& sep) {
             // One channel of one input is enough to set the hint for the whole stage.
             sep.inputMapping.perVertex.ioRegMappings[0].ioChannelMapping[0].flags |=
                 TZC_IO_CHANNEL_HAS_HIGH_HALF;
         },
         {},
         [](auto& h) { h.psHighHalfInputs = 1; }},
        // where each sample runs, and in which of the three places, if any, it is named
        {kPs, give<kBySample>, {{0xE30, 0x8888}}, [](auto& h) { h.psSampleFreq = 1; }},
        {kPs,
         give<kBySample, 1, TZC_HINT_psSpecialInputRegNo, 1>,
         {{0xE30, 0x8888}},
         [](auto& h) { h.psSampleFreq = 1; }},
        {kPs,
         give<kBySample, 1, TZC_HINT_psSpecialInputRegNo, 2>,
         {{0xE30, 0x8888}},
         [](auto& h) { h.psSampleFreq = 1, h.psSpecialInputCode = 0; }},
        {kPs,
         give<kBySample, 1, TZC_HINT_psSpecialInputChannel, 2>,
         {{0xE30, 0x8888}},
         [](auto& h) { h.psSampleFreq = h.psSpecialInputCode = 1; }},
        {kPs,
         give<kBySample, 1, TZC_HINT_psSpecialInputChannel, 3>,
         {{0xE30, 0x8888}},
         [](auto& h) { h.psSampleFreq = 1, h.psSpecialInputCode = 2; }},

        {kGps,
         give<TZC_HINT_executeOnDual16>,
         {{0x5580, 4}},
         [](auto& h) { h.dual16Hint = 1, h.shaderControl |= 4; }},
        {kGps, give<TZC_HINT_useBarrier>, {}, [](auto& h) { h.computeBarrier = 1; }},
        {kGps, give<TZC_HINT_workGroupSizeX, 5>, {}, [](auto& h) { h.workGroupSizeX = 5; }},
        {kGps, give<TZC_HINT_workGroupSizeY, 5>, {}, [](auto& h) { h.workGroupSizeY = 5; }},
        {kGps, give<TZC_HINT_workGroupSizeZ, 5>, {}, [](auto& h) { h.workGroupSizeZ = 5; }},
        {kGps, give<TZC_HINT_cutFactorX, 5>, {}, [](auto& h) { h.computeHalfA = 5; }},
        {kGps, give<TZC_HINT_cutFactorY, 5>, {}, [](auto& h) { h.computeHalfB = 5; }},
        {kGps, give<TZC_HINT_cutFactorZ, 5>, {}, [](auto& h) { h.computeHalfC = 5; }},
        {kGps, give<TZC_HINT_concurrentItems, 5>, {}, [](auto& h) { h.concurrentItemCount = 5; }},
        {kGps, give<TZC_HINT_concurrentGroups, 5>, {}, [](auto& h) { h.concurrentGroupCount = 5; }},
        {kGps, give<TZC_HINT_groupsPerCores, 5>, {{0x427, 5 << 8}}},
        {kGps,
         give<TZC_HINT_chipSharedMemory, 1, TZC_HINT_localMemorySize, 64>,
         {},
         [](auto& h) { h.sharedMemorySize = 64; }},
    };
    // Taken by reference, as the number of the row is its distance from the start of the array.
    for (const Change& row : rows) EXPECT_EQ(strayOf(row), "") << "row " << &row - rows;
}

// Inputs of a first stage: the usage of each, and its register.
using Inputs = std::vector<std::pair<TZC_IO_USAGE, uint32_t>>;

// Makes a stage whose input i has the usage and the register of entry i, with the given channels
// valid. The stage is returned, so that a caller can go on changing it.
Sep& addFirst(Pipeline& pipeline, TZC_SEP_STAGE stage, const Inputs& inputs,
              uint32_t channels = NUR_ENABLE_XYZW) {
    Sep& sep = pipeline.add(stage, inputs.size());
    TZC_IO_MAPPING_TABLE& table = sep.inputMapping.perVertex;
    for (uint32_t i = 0; i < inputs.size(); ++i) {
        // Added to the mask, since several inputs may share one usage. The 1 has 64 bits, as the
        // mask does.
        table.usageMappings[inputs[i].first].ioIndexMask |= uint64_t{1} << i;
        table.ioRegMappings[i].validChannelMask = channels;
        // The four channels of an input all get its usage and register, also those that are not
        // valid.
        for (auto& channel : table.ioRegMappings[i].ioChannelMapping)
            std::tie(channel.ioUsage, channel.hwRegNo) = inputs[i];
    }
    return sep;
}

TEST(States, EachChipIsToldOfTheInputsInItsOwnWay) {
    constexpr TZC_SEP_STAGE kVs = TZC_SEP_STAGE_VS, kPs = TZC_SEP_STAGE_PS,
                            kGps = TZC_SEP_STAGE_GPS;
    constexpr TZC_IO_USAGE kPlain = TZC_IO_USAGE_GENERIC, kId = TZC_IO_USAGE_VERTEXID,
                           kFace = TZC_IO_USAGE_ISFRONTFACE, kPoint = TZC_IO_USAGE_POINTCOORD,
                           kTexture = TZC_IO_USAGE_TEXCOORD;
    const Inputs ids = {{TZC_IO_USAGE_THREADID, 0},
                        {TZC_IO_USAGE_THREADGROUPID, 1},
                        {TZC_IO_USAGE_THREADIDINGROUP, 2}};
    // Only the states that a row lists are checked. Take 0x80000102: the low byte counts 2
    // registers, the next says one step, and the top bit that ids are among them. An id in
    // register 16 makes the count 17, or 0x11, and the steps 5, four registers to a step.
    const struct {
        const char* chip;
        TZC_SEP_STAGE stage;
        Inputs inputs;
        std::map<uint32_t, uint32_t> states;
        uint32_t channels = NUR_ENABLE_XYZW;
    } rows[] = {
        // How many, in how many steps, and whether ids are among them: some chips keep a register
        // for an attribute that is not there.
        {"full", kVs, {}, {{0x202, 0x101}}},
        {"full+135", kVs, {}, {{0x202, 0x80000101}}},
        {"full", kVs, {{kPlain, 0}, {kId, 1}}, {{0x202, 0x80000102}}},
        {"full", kVs, {{kId, 1}}, {{0x202, 0x80000102}}},
        {"full+135", kVs, {{kId, 1}}, {{0x202, 0x80000101}}},
        {"full", kVs, {{kId, 16}}, {{0x202, 0x80100511}}},

        {"full+137", kPs, {{kPlain, 1}, {kTexture, 2}}, {{0x290, 0x200}, {0x291, 0x2F1}}},
        {"reference", kPs, {{kPoint, 1}, {kPlain, 2}}, {{0xE08, 0x22}, {0xE0A, 2 | 3 << 2}}, 3},
        {"full", kPs, {{kPlain, 1}}, {{0x380, 1}}},
        {"full", kPs, {{kFace, 1}}, {{0x380, 1}}},
        {"full", kPs, {{kFace, 1}}, {{0x380, 3}}, NUR_ENABLE_X},

        {"reference+130", kGps, ids, {{0xE08, 0x22}, {0xE0D, 0}}},
        {"full", kGps, ids, {{0x2A4, 0x22}, {0x420, 0x22}}},
    };
    for (const auto& [chip, stage, inputs, expected, channels] : rows) {
        Pipeline pipeline(chip);
        // The first stage alone is enough here, as its inputs come from no other stage.
        addFirst(pipeline, stage, inputs, channels);
        const std::map<uint32_t, uint32_t> states = toldOf(pipeline).states;
        for (const auto& [state, value] : expected) {
            // An ASSERT, because at() would throw for a state that was not told.
            ASSERT_TRUE(states.contains(state)) << chip << " " << state;
            EXPECT_EQ(states.at(state), value) << std::hex << state << " for " << chip;
        }
    }
}

TEST(States, AComputeStageMakesAPipelineOfItsOwn) {
    // Place 0 is left to the vertex stage, and the compute stage is tried in each of the others.
    for (uint32_t place = 1; place < TZC_HW_STAGE_COUNT; ++place) {
        // The compute profile belongs to `other`, and the first pipeline merely points to it, so
        // both have to live until the end of the round.
        Pipeline pipeline("full"), other("full");
        pipeline.add(TZC_SEP_STAGE_VS);
        pipeline.request.stages[place] = &other.add(TZC_SEP_STAGE_GPS);
        TZC_HW_PIPELINE_SHADERS_STATES states = {};
        hepTestCaptureConsole();
        EXPECT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_FAILED);
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("a pipeline of its own")) << place;
        // The states can be finalized after a refusal just as after a success.
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

// Whatever the chip's description says. The first is the position.
TEST(States, OlderStatesNameNineteenOutputs) {
    // With the position, 18 outputs make 19, which just fit, and 19 make 20, which are refused.
    for (const uint32_t count : {18, 19}) {
        Pipeline pipeline("reference");
        // Far above 19, so that the refusal can only come from the fixed limit and not from the
        // description.
        pipeline.chip.caps.maxVaryingSlot = 32;
        pipeline.add(TZC_SEP_STAGE_VS, 1, count);
        pipeline.add(TZC_SEP_STAGE_PS, count, 1);
        TZC_HW_PIPELINE_SHADERS_STATES states;
        hepTestCaptureConsole();
        const ztSTATUS status = tzcProgramHwShaderStages(&pipeline.request, &states, 0);
        EXPECT_EQ(status, count == 18 ? ztSTATUS_OK : ztSTATUS_VERTEX_BUFFER_FULL);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "20 varyings .* at most 19"), "");
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

TEST(States, NoStageHasMoreThanTheChip) {
    // The limits that the rows touch and then pass by one.
    constexpr uint32_t kMost = 16, kMostColours = 8;
    // The same excess of inputs is refused with a status that depends on the stage: a vertex stage
    // takes them from attributes, the others from varyings. Too many colours have a status of
    // their own.
    const struct {
        TZC_SEP_STAGE stage;
        uint32_t inputs, colours;
        ztSTATUS status;
    } rows[] = {
        {TZC_SEP_STAGE_VS, kMost, 0, ztSTATUS_OK},
        {TZC_SEP_STAGE_VS, kMost + 1, 0, ztSTATUS_TOO_MANY_INPUTS},
        {TZC_SEP_STAGE_PS, kMost, kMostColours, ztSTATUS_OK},
        {TZC_SEP_STAGE_PS, kMost + 1, kMostColours, ztSTATUS_VERTEX_BUFFER_FULL},
        {TZC_SEP_STAGE_PS, kMost, kMostColours + 1, ztSTATUS_INVALID_DATA},
        {TZC_SEP_STAGE_GPS, kMost, 0, ztSTATUS_OK},
        {TZC_SEP_STAGE_GPS, kMost + 1, 0, ztSTATUS_VERTEX_BUFFER_FULL},
    };
    for (const auto& [stage, inputs, colours, status] : rows) {
        Pipeline pipeline("full");
        // Marks the lowest `colours` outputs as colours: 8 give 0xFF, 9 give 0x1FF, and 0 leaves
        // the mask empty.
        pipeline.add(stage, inputs, colours)
            .outputMapping.perVertex.usageMappings[TZC_IO_USAGE_COLOR]
            .ioIndexMask = (1u << colours) - 1;
        TZC_HW_PIPELINE_SHADERS_STATES states;
        EXPECT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), status)
            << stage << " " << inputs << " " << colours;
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

TEST(States, OnlyAChipOfManyTargetsIsToldOfThoseBehindTheFourth) {
    // Just four must not bring the states for targets 4 to 7, so the limit itself is tried along
    // with a larger count.
    for (const uint32_t count : {4, 8}) {
        Pipeline pipeline("full");
        pipeline.chip.caps.renderTargetCount = count;
        pipeline.add(TZC_SEP_STAGE_PS, 1, 1);
        const std::map<uint32_t, uint32_t> states = toldOf(pipeline).states;
        // Looks for the state being there at all, not for its value: a chip with four targets must
        // not be sent it even as 0.
        for (const uint32_t state : {STATE_PS_TARGETS_4_TO_7, STATE_PS_HIGH_TARGETS_4_TO_7})
            EXPECT_EQ(states.contains(state), count > 4) << state;
    }
}

TEST(States, ADescriptionThatLeavesOutWhatAProgramNeedsIsNoticed) {
    // Each row spoils one thing in the description, or nothing, and names the one warning that
    // must follow. A null pointer means that the console has to stay empty.
    const struct {
        void (*forget)(ztHW_CAPS& caps);
        const char* warning;
        // What the first entry of psRtOutputs must be; UINT32_MAX says that no target takes the
        // output.
        uint32_t firstTarget;
        bool hasVertices = true;
    } rows[] = {
        {[](ztHW_CAPS&) {}, nullptr, 0},
        {[](ztHW_CAPS&) {}, "a fragment stage, and no other before it", 0, false},
        {[](ztHW_CAPS& caps) { caps.renderTargetCount = 0; }, "renderTargetCount of 0", UINT32_MAX},
        {[](ztHW_CAPS& caps) { caps.vtxBufferSizeKb *= 1024; }, "vtxBufferSizeKb does not count",
         0},
        {[](ztHW_CAPS& caps) { caps.stageConstStateBase[TZC_PEP_STAGE_FRAGMENT] = 0; },
         "no stageConstStateBase[4]", 0},
        {[](ztHW_CAPS& caps) { caps.stageConstStateBase[TZC_PEP_STAGE_FRAGMENT] = UINT32_MAX; },
         "stageConstStateBase for stage 4 that is behind the last state", 0},
        {[](ztHW_CAPS& caps) {
             // Both stages begin at the same state, so their constants would overwrite each other.
             caps.stageConstStateBase[TZC_PEP_STAGE_FRAGMENT] =
                 caps.stageConstStateBase[TZC_PEP_STAGE_VERTEX];
         },
         "one stageConstStateBase for the vertex stage and for stage 4", 0},
        {[](ztHW_CAPS& caps) {
             // Four states are one register, but the vertex stage below has two, so its second
             // would lie on the first of the fragment stage.
             caps.stageConstStateBase[TZC_PEP_STAGE_FRAGMENT] =
                 caps.stageConstStateBase[TZC_PEP_STAGE_VERTEX] + 4;
         },
         "stageConstStateBase[0] and [4] so close together", 0},
        {[](ztHW_CAPS& caps) {
             // Eight states are just the two registers of the vertex stage. The ranges touch
             // without overlapping, and no warning is due.
             caps.stageConstStateBase[TZC_PEP_STAGE_FRAGMENT] =
                 caps.stageConstStateBase[TZC_PEP_STAGE_VERTEX] + 8;
         },
         nullptr, 0},
        {[](ztHW_CAPS& caps) {
             // With 64 registers for each stage, the four in front of stage 4 take 0 to 255. Its
             // own would begin at 256, which is already behind the last.
             ztHW_SetFeature(&caps, TZC_HW_UNIFIED_CONST_REGS, 1);
             std::ranges::fill(caps.stageConstRegCount, 64);
             caps.constRegCount = caps.unifiedConstCount = 256;
         },
         "constants of stage 4 begin at register 256", 0},
    };
    for (const auto& [forget, warning, firstTarget, hasVertices] : rows) {
        Pipeline pipeline("full");
        forget(pipeline.chip.caps);
        // The two registers here decide which distance between the bases is too small in the rows
        // above.
        if (hasVertices) pipeline.add(TZC_SEP_STAGE_VS, 1, 1).constMapping.hwConstRegCount = 2;
        Sep& sep = pipeline.add(TZC_SEP_STAGE_PS, 1, 1);
        // Output 0 becomes a colour, which the check of psRtOutputs below depends on.
        sep.outputMapping.perVertex.usageMappings[TZC_IO_USAGE_COLOR].ioIndexMask = 1;
        sep.constMapping.hwConstRegCount = 1;
        TZC_HW_PIPELINE_SHADERS_STATES states;
        hepTestCaptureConsole();
        // A flawed description is warned of and does not make the call fail.
        EXPECT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        // The lines are counted, so that a second warning besides the expected one is noticed as
        // well.
        EXPECT_EQ(std::ranges::count(console, '\n'), warning ? 1 : 0) << console;
        // An empty string is found in any text, so this holds by itself for rows without a
        // warning.
        EXPECT_NE(console.find(warning ? warning : ""), console.npos) << console;
        EXPECT_EQ(states.hints.psRtOutputs[0], firstTarget);
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

TEST(States, ProfilesOfAnotherChipAreNoticed) {
    // Model and revision are changed one at a time, so that a difference in either is shown to be
    // enough.
    for (uint32_t ztHW_CAPS::*changed : {&ztHW_CAPS::chipModel, &ztHW_CAPS::chipRevision}) {
        Pipeline pipeline("full");
        pipeline.add(TZC_SEP_STAGE_VS, 1, 1);
        pipeline.add(TZC_SEP_STAGE_PS, 1, 1);
        // Changed after the stages were added, whose profiles still name the chip as it was
        // before.
        pipeline.chip.caps.*changed += 1;
        TZC_HW_PIPELINE_SHADERS_STATES states;
        hepTestCaptureConsole();
        EXPECT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        EXPECT_THAT(console, testing::HasSubstr("the vertex stage was compiled for revision"));
        // Both stages come from the other chip, yet a single line is expected, for the first of
        // them.
        EXPECT_EQ(std::ranges::count(console, '\n'), 1) << console;
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

// Some chips count what leaves the vertex stage in components.
TEST(States, TheDriverBalancesTheVertexStageByItsOutputs) {
    // Six outputs and the position are 7. The size reckoned with is that for the one chip and 8
    // for the other.
    for (const auto& [chip, size] : {std::pair{"full", 8}, {"full+136", 7}}) {
        Pipeline pipeline(chip);
        // Set by hand, so that the expected rate depends on the number of outputs alone.
        pipeline.chip.caps.vsRateWordA = 1000;
        pipeline.chip.caps.vsRateWordB = 10;
        pipeline.add(TZC_SEP_STAGE_VS, 1, 6);
        pipeline.add(TZC_SEP_STAGE_PS, 6, 1);
        // Links before the states are made, and the batch below is reckoned with the vertexThreads
        // of the record.
        ASSERT_EQ(pipeline.link(), ztSTATUS_OK);
        const ztHINTS hints = toldOf(pipeline).hints;
        // Whole numbers throughout, and the + 9 rounds the last division up: for a size of 8,
        // 20480 / 920 is 22, and 31 / 10 is 3. A size of 7 divides by 930 and arrives at the same.
        EXPECT_EQ(hints.vsOutputRate, (20480 / (1000 - 10 * size) + 9) / 10) << chip;
        EXPECT_EQ(hints.vsOutputBatch, 2048 / (pipeline.records[0].vertexThreads * size)) << chip;
    }
}

// A command for each channel, unless it has all four.
TEST(States, LiteralsAreLoadedForEachStage) {
    // Leads from the stage to its entry in hasConstValues, where compute comes second, right
    // behind the vertex stage.
    constexpr uint32_t kMemorySlots[] = {0, 2, 3, 4, 5, 1};
    for (uint32_t stage = 0; stage < std::size(kMemorySlots); ++stage) {
        const bool isCompute = stage == ztHINTS_STAGE_COMPUTE;
        Pipeline pipeline("full");
        addStages(pipeline, isCompute);
        // Told without literals; the loop below adds what the two literals must bring.
        Told expected = toldOf(pipeline);
        Sep& sep = pipeline.seps[isCompute ? 0 : stage];
        TZC_CONST_VAL_MAPPING* literals = tzcSEP_AddConstValMappings(&sep.constMapping, 2);
        // Where the constants of each stage begin. The last two are the same, since a compute
        // stage uses the registers of the fragment stage.
        const uint32_t* addresses[] = {
            &expected.hints.vsConstAddress, &expected.hints.hsConstAddress,
            &expected.hints.dsConstAddress, &expected.hints.gsConstAddress,
            expected.hints.psConstAddress,  expected.hints.psConstAddress};
        // The hint is an address in bytes, and a state has four of them.
        const uint32_t first = *addresses[stage] / 4;
        for (const uint32_t i : {0, 1}) {
            tzcSEP_InitializeConstValMapping(&literals[i]);
            literals[i].hwConstLoc.hwAccessMode = TZC_CONST_ACCESS_REGISTER;
            literals[i].hwConstLoc.hwRegNo = 3 + i;
            // The first literal has all four channels, the second only x and z, since 5 has the
            // bits 0 and 2.
            literals[i].hwConstLoc.validChannelMask = i ? 5 : 15;
            for (uint32_t c = 0; c < 4; ++c) {
                literals[i].constValue[c] = 10 * i + c;
                // Four states make a register. Literal 1 lies in register 4, so its z is expected
                // at first + 18 with the value 12, while y and w must not show up although
                // constValue holds them.
                if (!i || c % 2 == 0) expected.states[first + 4 * (3 + i) + c] = 10 * i + c;
            }
        }
        expected.hints.hasConstValues[kMemorySlots[stage]] = 1;
        const Told told = toldOf(pipeline);
        // Compares the whole map, so a state too many fails as surely as one that is absent.
        EXPECT_EQ(told.states, expected.states) << stage;
        EXPECT_EQ(std::memcmp(&told.hints, &expected.hints, ztHINTS_SAVED_SIZE), 0) << stage;
    }
}

// In some of them a kernel counts as a compute stage.
TEST(States, TheDriverGetsTheHintsOfEachStage) {
    // Pairs each hint of a profile with the array in which the driver finds it, one entry for each
    // stage.
    constexpr std::pair<TZC_HINT, uint32_t(ztHINTS::*)[ztHINTS_STAGE_SLOT_COUNT]> kTold[] = {
        {TZC_HINT_middleMemoryUse, &ztHINTS::middleMemoryUse},
        {TZC_HINT_middleControlUse, &ztHINTS::middleControlUse},
        {TZC_HINT_middleTextureUse, &ztHINTS::middleTextureUse},
        {TZC_HINT_machineMemoryUse, &ztHINTS::machineMemoryUse},
        {TZC_HINT_machineControlUse, &ztHINTS::machineControlUse},
        {TZC_HINT_machineTextureUse, &ztHINTS::machineTextureUse},
        {TZC_HINT_gprSpilled, &ztHINTS::gprSpilledStages}};
    // The compute stage stands here twice: as itself in slot 5, and in slot 6 as a kernel, which
    // differs by its client alone.
    constexpr TZC_SEP_STAGE kStages[] = {TZC_SEP_STAGE_VS, TZC_SEP_STAGE_HS, TZC_SEP_STAGE_DS,
                                         TZC_SEP_STAGE_GS, TZC_SEP_STAGE_PS, TZC_SEP_STAGE_GPS,
                                         TZC_SEP_STAGE_GPS};
    for (uint32_t slot = 0; slot < std::size(kStages); ++slot) {
        for (const auto& [hint, field] : kTold) {
            Pipeline pipeline("full");
            const bool isCompute = slot >= ztHINTS_STAGE_COMPUTE;
            addStages(pipeline, isCompute);
            Sep& sep = pipeline.seps[isCompute ? 0 : slot];
            // The client lies in the top byte of the version, the stage in the byte below.
            if (slot == ztHINTS_STAGE_CL)
                sep.shVersion = TZC_SEP_CLIENT_CL << 24 | TZC_SEP_STAGE_GPS << 16;
            // Reckoned before the hint is set, but after the version has changed, so that the hint
            // is the only difference between the two.
            ztHINTS expected = toldOf(pipeline).hints;
            // Two uses of memory and the spilled registers have a slot of their own for kernels.
            // The others fold slot 6 into 5 by the minimum.
            const bool isOfCores = hint != TZC_HINT_middleMemoryUse &&
                                   hint != TZC_HINT_machineMemoryUse && hint != TZC_HINT_gprSpilled;
            (expected.*field)[isOfCores ? std::min<uint32_t>(slot, ztHINTS_STAGE_COMPUTE) : slot] =
                1;
            tzcSetHint(&sep.exeHints, hint, 1);
            const ztHINTS hints = toldOf(pipeline).hints;
            // The whole saved part is compared, so a hint that also lands in the slot of another
            // stage is caught.
            EXPECT_EQ(std::memcmp(&hints, &expected, ztHINTS_SAVED_SIZE), 0)
                << hint << " of stage " << slot;
        }
    }
}

// The values that the delta list gives the states from `first` on.
std::vector<uint32_t> valuesAt(const TZC_HW_PIPELINE_SHADERS_STATES& states, uint32_t first,
                               uint32_t count) {
    // States that the list does not mention stay 0, and cannot be told from those that are set to
    // 0.
    std::vector<uint32_t> values(count);
    for (const uint32_t* record = states.stateDelta;
         record < states.stateDelta + states.stateDeltaSize / 4; record += record[1] + 3) {
        for (uint32_t i = 0; i < record[1]; ++i) {
            // One comparison covers both ends: a state below `first` wraps round to a huge number
            // and fails it as well.
            if (record[0] + i - first < count) values[record[0] + i - first] = record[2 + i];
        }
    }
    return values;
}

// Only triangles have a way round, which Vulkan sees from the other side.
TEST(States, TheTessellatorIsToldWhatToMake) {
    // The second value is what the stage makes, the third what the state must say. For Vulkan 2
    // and 3 change places, for OpenGL they stay, and 0 and 1 have no way round to swap.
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
        // The client is put into the evaluation stage, which also carries the kind of output, as
        // the two together decide the result.
        evaluation.shVersion = client << 24 | TZC_SEP_STAGE_DS << 16;
        tzcSetHint(&evaluation.exeHints, TZC_HINT_tessOutputPrim, made);
        pipeline.add(TZC_SEP_STAGE_PS, 1, 1);
        TZC_HW_PIPELINE_SHADERS_STATES states;
        ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
        // The shift binds tighter than the mask, so this takes bits 8 and 9.
        EXPECT_EQ(valuesAt(states, STATE_TESSELLATOR, 1)[0] >> 8 & 3, told)
            << client << " " << made;
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

// Whoever spreads the groups over several chips also provides that of spilled registers.
TEST(States, SomeDriversProvideTheMemoryOfTheGroupsThemselves) {
    // Vulkan and OpenCL get the memory of the groups through a constant, unless the groups are
    // spread over several chips; OpenGL does not.
    for (const auto& [client, spansChips, isOurs] : {std::tuple{TZC_SEP_CLIENT_VK, 0u, 1u},
                                                     {TZC_SEP_CLIENT_CL, 0u, 1u},
                                                     {TZC_SEP_CLIENT_CL, 1u, 0u},
                                                     {TZC_SEP_CLIENT_GL, 0u, 0u}}) {
        Pipeline pipeline("full");
        Sep& sep = pipeline.add(TZC_SEP_STAGE_GPS);
        sep.shVersion = client << 24 | TZC_SEP_STAGE_GPS << 16;
        tzcSetHint(&sep.exeHints, TZC_HINT_localMemorySize, 64);
        tzcSetHint(&sep.exeHints, TZC_HINT_concurrentGroups, 4);
        // This hint stands for the spreading; a 1 must also keep memory for spilled registers from
        // being provided.
        tzcSetHint(&sep.exeHints, TZC_HINT_groupIdOffset, spansChips);
        tzcSetHint(&sep.exeHints, TZC_HINT_gprSpilled, 1);
        // Both memories point to this one location, and the profile to both, so these locals must
        // live until the states are finalized.
        TZC_CONST_HW_LOCATION location = {.validChannelMask = NUR_ENABLE_X};
        TZC_UAV_MAPPING memory = {.addrSourceKind = TZC_UAV_ADDR_LOCATION, .uavSize = 64};
        memory.addr.location = &location;
        auto& table = sep.staticPrivMapping;
        // The count is set within the argument, so that it and the length of the array cannot
        // part.
        table.privMemMappings =
            allocateOwned<TZC_PRIV_MEM_MAPPING>(table.countOfPrivMemMapping = 2);
        // One entry for the memory that the groups share and one for spilled registers, as the two
        // expectations below look at one each.
        table.privMemMappings[0].privMemKind = TZC_PRIV_MEM_ADDRESS_IN_UNIFORM;
        table.privMemMappings[1].privMemKind = TZC_PRIV_MEM_TEMP_REG_SPILL;
        table.privMemMappings[0].uav = table.privMemMappings[1].uav = &memory;
        TZC_HW_PIPELINE_SHADERS_STATES states;
        ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 0), ztSTATUS_OK);
        EXPECT_EQ(states.hints.sharedMemInConst, isOurs) << client;
        // The memory of a compute stage is found under the fragment entry. It is null just in the
        // row that spreads its groups.
        EXPECT_EQ(states.hints.tempSpillNode[ztHINTS_MEMORY_FRAGMENT] == nullptr, spansChips);
        EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    }
}

// Follows one spilling fragment stage through what the driver gets: the address of the memory, the
// block of immediate values, the patch of the code's end, and at last the release of it all.
TEST(States, SpilledValuesGetMemoryAndTheDriverItsPatches) {
    SepSample sample;
    sample.shader->flags |= NUR_SHADERFLAG_POST_PASS;
    sample.shader->flags2 |= NUR_SHADERFLAG2_ROBUST_ADDRESSES;
    // The address goes into register 11, beginning at y by the swizzle below, so x of that
    // register is expected to stay 0.
    sample.symbol("spillAddress")->uniform->hwReg = 11;
    sample.symbol("spillAddress")->uniform->swizzle = NUR_SWIZZLE(1, 2, 3, 3);
    Pipeline pipeline("reference");
    pipeline.add(TZC_SEP_STAGE_VS);
    // The fragment profile is generated from the sample into place 4, and the request is pointed
    // to it in the same step, as add() is not used for it.
    ASSERT_EQ(sample.generate(pipeline.request.stages[4] = &pipeline.seps[4]), TZC_OK);
    TZC_HW_PIPELINE_SHADERS_STATES states;
    ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 1), ztSTATUS_OK);

    // The patches for spilled registers have one entry for each kind of memory. The plus turns the
    // second enumerator into a number, since it comes from another enumeration than the first.
    const uint32_t patch = TZC_HW_PATCH_TEMP_SPILL + +ztHINTS_MEMORY_FRAGMENT;
    // The offsets count words and lead to the place in the command buffer where the address
    // stands.
    const uint32_t address = states.stateBuffer[states.patchOffsets.stateBufferOffsets[patch]];
    // The same address stands in the delta list, with an offset of its own, so that a driver which
    // moves the memory can mend both.
    EXPECT_EQ(states.stateDelta[states.patchOffsets.stateDeltaOffsets[patch]], address);
    // After the address itself come the two ends of the range that robust access is held to: the
    // first byte and the last, 4095 further on for a block of 4096.
    EXPECT_THAT(valuesAt(states, states.hints.psConstAddress[0] / 4 + 4 * 11, 4),
                ElementsAre(0, address, address, address + 4095));

    void* const block = states.hints.immSpillNode[ztHINTS_MEMORY_FRAGMENT];
    // Register 9, component y, holds the address of the block with the immediate values.
    EXPECT_EQ(valuesAt(states, states.hints.psConstAddress[0] / 4 + 4 * 9 + 1, 1)[0],
              static_cast<HepVideoMemory*>(block)->gpuAddress);
    void* memory;
    ASSERT_EQ(ztoSURF_LockNode(block, 0, &memory), ztSTATUS_OK);
    // The contents of that block as the chip would read them, the ten values in their order and
    // without gaps.
    EXPECT_THAT(std::span(static_cast<const float*>(memory), 10),
                ElementsAre(0, 0, 0, 0, 0, 1, 2, 10, 11, 12));

    // Eight instructions at the top of 2048, of which the main function has two.
    EXPECT_THAT(states.hints.psEndPatch,
                ElementsAre(0x407, 2040 | 2042 << 16, 2040 | 2043 << 16, 0xA000 + 4 * 2042));
    // The main function has instructions 0 and 1, which lie at 2040 and 2041. These are the two
    // behind it, at 2042 and 2043, whose words the driver gets so that it can put them back or
    // move them.
    const TZC_MC_INST* added = &pipeline.seps[4].machineCode[2];
    EXPECT_TRUE(std::ranges::equal(states.hints.psExtraInst1, std::span(added[0].word, 3)));
    EXPECT_TRUE(std::ranges::equal(states.hints.psExtraInst2, std::span(added[1].word, 3)));
    // Released before the same variable is filled a second time below.
    EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);

    // A block that holds uniforms as well is the driver's to fill.
    uint32_t& uniformCount = privMemoriesOf(pipeline.seps[4])[1].countOfSubArrayPointers;
    // The count alone changes, in the profile itself, and is enough to keep the block from being
    // allocated and filled.
    uniformCount = 1;
    ASSERT_EQ(tzcProgramHwShaderStages(&pipeline.request, &states, 1), ztSTATUS_OK);
    EXPECT_FALSE(states.hints.immSpillNode[ztHINTS_MEMORY_FRAGMENT]);
    EXPECT_EQ(tzcFinalizeHwPipelineShadersStates(&pipeline.context, &states), ztSTATUS_OK);
    // No pointers were ever stored for the count, so it returns to 0 before the profile is torn
    // down.
    uniformCount = 0;
    // Both rounds have given back their video memory by now, although the pipeline is still alive,
    // so it is finalizing the states that frees it.
    EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0);
}

}  // namespace
