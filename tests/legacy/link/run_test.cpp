// Legacy programs from their shaders to the chip: linked, run from the program state as a driver
// would, saved, loaded and run again.
#include <gtest/gtest.h>

#include "bed/chip.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/random.h"
#include "bed/nur/passes.h"
#include "bed/program/hardware.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/link/programs.h"
#include "legacy/shader/views.h"

namespace {

using namespace tzc;

// The tests add ztLINK_SEPARATE_STAGES to these where a stage is linked without its partner.
constexpr uint32_t kFlags = ztLINK_DEAD_CODE | ztLINK_OPTIMIZE | ztLINK_NO_DUAL16;

// Makes a pair whose results can be worked out by hand. The unread attribute comes first, so `a`
// is attribute 1, and both stages declare scale, so each needs its own constants filled. The
// swizzle wzyx on the way to `v` makes exchanged channels visible.
void makePair(LegacyProgram& program) {
    program.shaders[0] = parseLegacy(R"(vertex
        attribute float4 unused
        attribute float4 a
        uniform float4 scale
        output float4 gl_Position = t1
        output float4 v flat = t2
        MOV t3.xy, 1.0
        MOV t3.zw, 2.0
        MUL t1, a, scale
        ADD t4, a, t3
        MOV t2, t4.wzyx)");
    program.shaders[ztHINTS_STAGE_FRAGMENT] = parseLegacy(R"(fragment
        attribute float4 v flat
        uniform float4 scale
        output float4 color location(0) = t1
        MOV t1, v
        SUB t1, t1, scale)");
}

// Hands over all the graphics stages, with null for those that have no shader. It returns the
// status instead of checking it, because one test wants links that fail.
ztSTATUS linkPair(LegacyProgram& program, uint32_t flags = kFlags) {
    return ztLinkProgram(ztGRAPHICS_STAGE_COUNT, program.pointers().data(), flags, nullptr,
                         &program.state);
}

// Plays the driver for the pair of makePair: loads the state, fills the constants and the inputs,
// draws and compares. It relies on the order of the declarations there, with scale as uniform 0
// and `a` as attribute 1.
void expectPairRuns(const LegacyProgram& program) {
    const ztPROGRAM_STATE& state = program.state;
    // The sizes in the program state are in bytes and the hardware takes words, hence the
    // divisions by 4.
    Hardware hardware(*ztGetHWCaps(), {state.stateBuffer, state.stateBufferSize / 4},
                      {state.stateDelta, state.stateDeltaSize / 4}, *state.hints);
    // The link may place scale differently in the two stages, so the register comes from each
    // shader's own uniform.
    for (const auto stage : {Hardware::kVertex, Hardware::kFragment})
        for (uint32_t channel = 0; channel < 4; ++channel)
            hardware.states[hardware.constantState(
                stage, program.shaders[stage]->uniforms[0]->physical, channel)] =
                mcFloats(2, 3, 4, 5)[channel];
    const ztSHADER* vertex = program.shaders[0].get();
    EXPECT_FALSE(vertex->attributes[0]->flags & ztATTRIBUTE_FLAG_ENABLED);
    Draw draw;
    draw.vertices.resize(2);
    for (auto& attributes : draw.vertices)
        attributes[vertex->attributes[1]->inputIndex] = mcFloats(10, 20, 30, 40);
    const Drawn drawn = hardware.draw(draw);
    // This is a * scale: 10 * 2, 20 * 3, 30 * 4 and 40 * 5.
    EXPECT_EQ(drawn.vertices.at(0).at(0), mcFloats(20, 60, 120, 200));
    // t4 is a + (1, 1, 2, 2) = (11, 21, 32, 42), which reaches the fragment reversed as (42, 32,
    // 21, 11). Taking away scale, (2, 3, 4, 5), leaves these four.
    EXPECT_EQ(drawn.fragments.at(0).colors.at(0), mcFloats(40, 29, 17, 6));
}

TEST(LegacyProgram, APairDrawsAlsoAfterSavingAndLoading) {
    for (const char* chip : {"small", "unified", "full"}) {
        SCOPED_TRACE(chip);
        useChip(chip);
        LegacyProgram linked, loaded;
        makePair(linked);
        ASSERT_EQ(linkPair(linked), ztSTATUS_OK);
        expectPairRuns(linked);
        // The image asked for by the vertex type brings the fragment shader too, whose uniforms
        // expectPairRuns reads from the loaded program.
        ASSERT_EQ(loaded.load(ztSHADER_TYPE_VERTEX, linked.binary(ztSHADER_TYPE_VERTEX)), 0);
        // The image of a shader does not hold the registers of its attributes.
        loaded.shaders[0]->attributes[1]->inputIndex = linked.shaders[0]->attributes[1]->inputIndex;
        expectPairRuns(loaded);
    }
    // The programs went out of scope with each round, so their video memory must be back by now.
    EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0);
}

TEST(LegacyProgram, StagesThatWereLinkedAloneDrawAsAPipeline) {
    useChip("full");
    LegacyProgram program;
    makePair(program);
    for (ztSHADER* stage : program.pointers()) {
        if (!stage) continue;
        // Takes the state of the single link and drops it at the end of the round. The pipeline
        // link below has to manage with what these links left in the shaders.
        LegacyProgram alone;
        ASSERT_EQ(ztLinkProgram(1, &stage, kFlags | ztLINK_SEPARATE_STAGES, nullptr, &alone.state),
                  0);
    }
    ASSERT_EQ(
        ztLinkProgramPipeline(ztGRAPHICS_STAGE_COUNT, program.pointers().data(), &program.state),
        ztSTATUS_OK);
    expectPairRuns(program);
}

TEST(LegacyProgram, RandomStagesAndKernelsLink) {
    useChip("full");
    for (uint32_t seed : seeds(24)) {
        const uint32_t type = 1 + seed % 4;
        const bool isKernel = type == ztSHADER_TYPE_CL;
        // A fragment shader has no vertex stage before it here, so it can only be linked as a
        // separate stage.
        const uint32_t alone = type == ztSHADER_TYPE_FRAGMENT ? ztLINK_SEPARATE_STAGES : 0;
        LegacyProgram program;
        program.shaders[0] = makeRandomLegacy(seed, {.instCount = 30, .type = type});
        // Has to exist before the link, since it watches the passes while they run; the message
        // names the one that failed.
        const PassChecker checker;
        EXPECT_EQ(isKernel ? ztLinkKernel(program.shaders[0].get(), kFlags, &program.state)
                           : linkPair(program, kFlags | alone),
                  ztSTATUS_OK)
            << seed << " " << checker.failedPass << "\n"
            << dumpShader(program.shaders[0].get());
        EXPECT_EQ(checker.complaint, "");
        EXPECT_NE(program.state.stateBufferSize, 0u);
    }
}

// Small values, four words to a register.
template <class Record>
void giveValues(EvalInput& input, tzc::Members<Record> records) {
    for (const Record* record : records) {
        const bool isFloat = sl::typeInfoOf(record).category == ztCATEGORY_FLOAT;
        // Fills four words for every register even where the type is narrower. positionOf counts
        // on that when it takes word / 4 as the register and word % 4 as the component.
        for (uint32_t word = 0; word < 4 * sl::registerCountOf(record); ++word) {
            // Gives 0 to 6, or -0.5 to 1.0 for floats. With seed 2, index 1 and word 3 the sum is
            // 16, the number 2 and the float 0.0.
            const uint32_t number = (input.seed + 3 * word + 5 * record->index) % 7;
            input.values[record->name].push_back(isFloat ? mcFloats(number / 4.0f - 0.5f)[0]
                                                         : number);
        }
    }
}

// Runs the linked vertex stage once with the values the evaluator had, and returns the first
// output of the vertex. Values are found by the names of uniforms and attributes.
McChannels positionOf(const LegacyProgram& program, const EvalInput& input) {
    const ztPROGRAM_STATE& state = program.state;
    Hardware hardware(*ztGetHWCaps(), {state.stateBuffer, state.stateBufferSize / 4},
                      {state.stateDelta, state.stateDeltaSize / 4}, *state.hints);
    for (const ztUNIFORM* uniform : uniformsOf(program.shaders[0].get())) {
        const auto given = input.values.find(uniform->name);
        // A uniform may have no value, no constant register, or be inactive after the link; there
        // is nowhere to write such a one.
        if (given == input.values.end() || uniform->physical < 0 ||
            (uniform->flags & ztUNIFORM_FLAG_INACTIVE))
            continue;
        // An array counts with the elements in use, and anything else, where that size is 0, as
        // one. The minimum below keeps the loop within the given words.
        const uint32_t rows = sl::typeInfoOf(uniform).rows * std::max(uniform->usedArraySize, 1u);
        // Components the type does not have are passed over, because another uniform may be packed
        // into those channels. A float2 that begins in channel 2 gets words 0 and 1 in channels 2
        // and 3, and words 4 and 5 in the same channels of the next register. try_emplace leaves a
        // constant alone that the program state has already set.
        for (uint32_t word = 0; word < std::min<size_t>(4 * rows, given->second.size()); ++word)
            if (word % 4 < sl::typeInfoOf(uniform).components)
                hardware.states.try_emplace(
                    hardware.constantState(Hardware::kVertex, uniform->physical + word / 4,
                                           (uniform->swizzle & 3) + word % 4),
                    given->second[word]);
    }
    Draw draw;
    draw.vertices.resize(1);
    for (const ztATTRIBUTE* attribute : attributesOf(program.shaders[0].get()))
        if ((attribute->flags & ztATTRIBUTE_FLAG_ENABLED) && attribute->inputIndex >= 0)
            std::ranges::copy(input.values.at(attribute->name),
                              draw.vertices[0][attribute->inputIndex].begin());
    return hardware.runVertices(draw).vertices.at(0).at(0);
}

TEST(LegacyProgram, RandomVertexShadersGiveTheEvaluatorsPosition) {
    useChip("full");
    for (uint32_t seed : seeds(40)) {
        LegacyProgram program;
        // Memory, atomics and textures are off because positionOf supplies nothing but uniforms
        // and attributes.
        program.shaders[0] = makeRandomLegacy(seed, {.instCount = 50,
                                                     .type = ztSHADER_TYPE_VERTEX,
                                                     .memory = false,
                                                     .atomics = false,
                                                     .textures = false});
        program.shaders[ztHINTS_STAGE_FRAGMENT] = parseLegacy("fragment");
        const ztSHADER* shader = program.shaders[0].get();
        EvalInput input = {.seed = seed};
        giveValues(input, uniformsOf(shader));
        giveValues(input, attributesOf(shader));
        // The evaluator goes first, as the link rewrites the shader it reads.
        const auto wanted = evaluate(shader, input).outputs.at("gl_Position");
        ASSERT_EQ(linkPair(program), ztSTATUS_OK) << seed;
        const McChannels position = positionOf(program, input);
        for (uint32_t channel = 0; channel < 4; ++channel) {
            const float value = std::bit_cast<float>(wanted[channel].bits);
            EXPECT_NEAR(std::bit_cast<float>(position[channel]), value,
                        kChipTolerance.absolute + kChipTolerance.relative * std::abs(value))
                << seed;
        }
    }
}

TEST(LegacyProgram, ALinkWithoutMemoryLeavesNothing) {
    useChip("full");
    ztSTATUS status = ztSTATUS_FAILED;
    // Lets one more allocation succeed in each round until the link gets through, so every
    // allocation on its way fails once. The limit ends the loop if that never happens, and the
    // check after it then fails.
    for (uint64_t successes = 0; status != ztSTATUS_OK && successes < 2000; ++successes) {
        LegacyProgram program;
        makePair(program);
        // Set only after the shaders are made and lifted right after the link, so that nothing but
        // the link runs out of memory.
        hepTestFailAllocationsAfter(successes);
        status = linkPair(program);
        hepTestFailAllocationsAfter(kHepNeverFail);
        // A failed link must leave no hints in the state, and a successful one must leave some.
        EXPECT_EQ(!program.state.hints, status != ztSTATUS_OK);
    }
    EXPECT_EQ(status, ztSTATUS_OK);
    EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0);
}

}  // namespace
