// Random programs, run from their states, against the evaluator on their unlinked stages.
#include <gtest/gtest.h>

#include "bed/option_word.h"
#include "bed/program/linked.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "link/random_program.h"
#include "link/random_resources.h"
#include "tzc/nur/api.h"

namespace {

// UseAllThatThereIs picks from these with a remainder by 4, which has to follow the length of the
// list.
constexpr const char* kChips[] = {"full", "unified", "small", "reference"};

// Keeps the parsed shaders alive for as long as the bare pointers in `all` are in use. The joined
// source serves the messages of failures, and shows by its start which client the program is for.
struct Shaders {
    explicit Shaders(const std::vector<std::string>& texts) {
        for (const std::string& text : texts) {
            // The pointer stays good when `owned` grows, since that moves the owners and not the
            // shaders.
            all.push_back(owned.emplace_back(readShader(text)).get());
            source += text;
        }
    }
    std::vector<ShaderPtr> owned;
    std::vector<NUR_Shader*> all;
    std::string source;
};

// Some of the outputs in any order, into one buffer, into several, or each into its own.
void captureSome(NUR_Shader* shader, std::vector<std::string> outputs, uint32_t seed) {
    std::mt19937 random(seed);
    // With the position among them there is at least one output, even if the list came in empty.
    outputs.push_back("gl_Position");
    std::shuffle(outputs.begin(), outputs.end(), random);
    NUR_TransformFeedbackInfo& feedback = shader->transformFeedback;
    // One time in four this is 1, each output into its own buffer, which cuts the list to four at
    // most. Otherwise one to nine are kept, as far as there are that many.
    feedback.bufferMode = random() % 4 == 0;
    constexpr size_t kBufferCount = 4;
    outputs.resize(
        std::min(outputs.size(), 1 + random() % (feedback.bufferMode ? kBufferCount : 9)));
    size_t endCount = 0;
    // The list comes from the pool of the shader itself. A failed ASSERT leaves only this
    // function, and the caller goes on to link.
    ASSERT_EQ(NUR_IdList_Init(&shader->pool.mm, 4, &feedback.varyings), TZC_OK);
    for (const std::string& name : outputs) {
        NUR_Symbol* output = findSymbol(shader, name.c_str());
        // The count rises only when the draw hits, and the fourth hit is no longer marked. Three
        // ends at most make four buffers at most.
        if (random() % 4 == 0 && ++endCount < kBufferCount)
            output->flags2 |= NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
        ASSERT_EQ(NUR_IdList_Add(feedback.varyings, output->id), TZC_OK);
    }
}

// How a stage gets at the vertices of its patch or primitive.
void chooseVertexFeatures(uint32_t seed, TZC_HW_CONFIG& chip) {
    // One draw for each feature in the order of the list, so a new feature belongs at its end if
    // the seeds are to keep their meaning for the others.
    std::mt19937 random(seed);
    for (const uint32_t feature :
         {TZC_HW_PATCH_VERTICES_INPUT, TZC_HW_ATTR_INDEX_IN_GROUP, TZC_HW_VTX_BUFFER_COUNT_STATE,
          TZC_HW_SELECT_MAP_ANY_CHANNEL, TZC_HW_SPECIAL_REG_SWIZZLE, TZC_HW_B0_REGISTER,
          TZC_HW_NO_GS_OUTPUT_MEM_OFFSETS})
        setChipFeature(chip, feature, random() % 2);
}

// Links one random program twice, at first without flags and then, where the client allows it,
// with the stages compiled apart. Each round starts from a fresh chip and captures the console for
// itself.
void expectInterfacesWork(uint32_t seed, const std::string& chip, bool hasTessellation,
                          bool hasGeometry) {
    // The highest varying slot of the chip goes to the generator, so that the interfaces are made
    // for what this chip can pass on.
    const RandomInterfaces program(seed, hasTessellation, hasGeometry,
                                   useChip(chip).caps.maxVaryingSlot);
    const Shaders shaders(program.texts);
    // The last but one shader is the one in front of the fragment stage, to which lastOutputs
    // belongs.
    if (chip == "full" && seed % 3 == 0)
        captureSome(shaders.all.end()[-2], program.lastOutputs, seed);
    // Only by their locations can stages that are compiled apart find each other.
    const bool mayBeApart = shaders.source.starts_with("VK:");
    for (const uint32_t flags : {0u, mayBeApart ? +TZC_COMPILE_SEPARATE_STAGES : 0u}) {
        // Narrower inputs are warned of.
        hepTestCaptureConsole();
        CompileSetup setup = {.chip = useChip(chip), .flags = flags, .runs = 1};
        // Drawn from the seed alone, so both rounds see the same features.
        if (hasTessellation || hasGeometry) chooseVertexFeatures(seed, setup.chip);
        const std::string verdict = linksRight(shaders.all, setup);
        hepTestTakeConsole();
        EXPECT_EQ(verdict, "") << "seed " << seed << " on " << chip << " with " << flags << "\n"
                               << shaders.source;
    }
}

// Now and then accesses may leave their buffers.
void chooseRobustness(uint32_t seed, CompileSetup& setup, RandomShaderOptions& options) {
    // Seeds with a remainder of 0 or 1 by 5 go on, which is two of five.
    if (seed % 5 > 1) return;
    setup.flags |= TZC_COMPILE_ROBUST_ACCESS;
    // The flag for the compiler, the input of the run and the generator have to agree. As `strays`
    // shapes the program, this function must be called before the text is made.
    setup.input.isRobust = options.strays = true;
}

TEST(RandomPrograms, VertexAndFragmentInterfaces) {
    for (uint32_t seed : seeds(16)) expectInterfacesWork(seed, anyChip(seed), false, false);
}

TEST(RandomPrograms, TessellationAndGeometryInterfaces) {
    // The remainder by 4 chooses the stages: 0 has tessellation alone, 1 has both, 2 and 3 have
    // geometry alone. None goes without either.
    for (uint32_t seed : seeds(8)) expectInterfacesWork(seed, "full", seed % 4 < 2, seed % 4 > 0);
}

// The stages share their uniforms in each of the ways in which a chip can hold them.
TEST(RandomPrograms, PairsWithRandomCode) {
    for (uint32_t seed : seeds(12)) {
        RandomShaderOptions options = {.instCount = 40, .kills = true, .copies = 1 + seed % 3};
        CompileSetup setup = {.chip = useChip(anyChip(seed)), .runs = 1};
        chooseRobustness(seed, setup, options);
        const Shaders shaders(randomPairText(seed, options));
        // This and the next choice hang on different bits of the seed: 0 and 1 get neither, 2 and
        // 3 the fixed allocation, 4 and 5 these flags, 6 and 7 both.
        if (seed / 4 % 2)
            setup.flags |= TZC_COMPILE_SAMPLER_BUDGET | TZC_COMPILE_NO_UNIFIED_UNIFORMS;
        if (seed / 2 % 2) {
            setChipFeature(setup.chip, TZC_HW_FIXED_CONST_ALLOC, true);
            setChipFeature(setup.chip, TZC_HW_SAMPLERS_FROM_BOTTOM, true);
        }
        // Longer code runs from video memory.
        setChipFeature(setup.chip, TZC_HW_SEPARATE_START_END_STATES, true);
        EXPECT_EQ(linksRight(shaders.all, setup), "") << "seed " << seed;
    }
}

// Fragment stages that run two threads at a time, with floats of any precision on both sides.
TEST(RandomPrograms, PairsOfMixedPrecision) {
    constexpr uint32_t kAlways = 3;
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    // Adds up the hint over the seeds. Without the check at the end the test would also pass if no
    // program ever ran two threads at a time.
    uint32_t dualCount = 0;
    for (uint32_t seed : seeds(12)) {
        // Also decides the tolerance below, so the loops and what they may add to the error stay
        // in step.
        const bool hasLoops = seed % 2;
        std::vector<std::string> texts = randomPairText(seed, {.instCount = 40,
                                                               .level = 4,
                                                               .loops = hasLoops,
                                                               .calls = false,
                                                               .kills = true,
                                                               .precisions = true});
        // Replaces the client, which is what stands before the first colon, and leaves the stage:
        // VK:vertex would become ES32:vertex.
        for (std::string& text : texts) text.replace(0, text.find(':'), "ES32");
        const Shaders shaders(texts);
        CompileSetup setup = {
            .chip = useChip(anyChip(seed)), .runs = 2, .tolerance = mixedTolerance(hasLoops)};
        setChipFeature(setup.chip, TZC_HW_DUAL16, true);
        setChipFeature(setup.chip, TZC_HW_DUAL16_NARROW_IO, seed / 4 % 2);
        setChipFeature(setup.chip, TZC_HW_SEPARATE_START_END_STATES, true);
        // Linked here and not through linksRight(), because the hints and the listing are needed
        // afterwards.
        const LinkedProgram program(shaders.all, setup);
        EXPECT_EQ(program.complaint + program.difference(), "")
            << "seed " << seed << "\n"
            << shaders.source << program.listing();
        dualCount += program.states.hints.dual16Hint;
    }
    EXPECT_GT(dualCount, 0u);
}

// Each stage reads the last element of its array, heights[1] and maps[2], so a base that is off by
// one or shared by both stages would fetch from another map.
TEST(RandomPrograms, StagesShareOutTheSamplersOfEveryChip) {
    const Shaders shaders({R"(VK:vertex
        vec4 in layout(location=0) place;
        vec4 out gl_Position;
        sampler2D[2] uniform layout(set=0 binding=0) heights;
        function @main(void)() {
            TEXLD gl_Position, heights[1], place.xy, [lod, 0.0]
        })",
                           R"(VK:fragment
        vec4 out layout(location=0) color;
        sampler2D[3] uniform layout(set=0 binding=1) maps;
        function @main(void)() {
            TEXLD color, maps[2], vec2(0.5, 0.5)
        })"});
    for (const char* chip : kChips) {
        for (const bool isFromBottom : {false, true}) {
            CompileSetup setup = {.chip = useChip(chip), .flags = TZC_COMPILE_SAMPLER_BUDGET};
            setChipFeature(setup.chip, TZC_HW_SAMPLERS_FROM_BOTTOM, isFromBottom);
            EXPECT_EQ(linksRight(shaders.all, setup), "") << chip << isFromBottom;
        }
    }
}

TEST(RandomPrograms, UseAllThatThereIs) {
    for (uint32_t seed : seeds(16)) {
        // Halved first, as the lowest bit already chooses between a pair and a compute stage.
        // Eight seeds in a row thus bring both kinds to each of the four chips.
        const char* name = kChips[seed / 2 % 4];
        const TZC_HW_CONFIG chip = useChip(name);
        RandomResources program(seed);
        // Only one of the two is called for a seed, so either starts with the generator untouched.
        const Shaders shaders(seed % 2 ? program.pair() : std::vector{program.compute()});
        // The checks would not fit into the smallest chip.
        const bool isRobust = seed % 5 < 2 && name != std::string_view("small");
        const uint32_t flags = isRobust ? TZC_COMPILE_ROBUST_ACCESS : 0;
        EXPECT_EQ(linksRight(shaders.all, {.chip = chip, .flags = flags, .runs = 1}), "")
            << "seed " << seed << " on " << name << "\n"
            << shaders.source;
    }
}

TEST(RandomPrograms, Compute) {
    for (uint32_t seed : seeds(8)) {
        RandomShaderOptions options = {
            .instCount = 50, .stage = NUR_SHADER_COMPUTE, .copies = 1 + seed % 3};
        CompileSetup setup = {.chip = useChip(anyChip(seed)), .runs = 1};
        chooseRobustness(seed, setup, options);
        // Comes after chooseRobustness(), which may still have changed the options.
        const ShaderPtr shader = makeRandomShader(seed, options);
        // Four seeds in every eight have to make do with eight registers.
        if (seed / 4 % 2) setup.options = "-RA:regs:8";
        setChipFeature(setup.chip, TZC_HW_SEPARATE_START_END_STATES, true);
        EXPECT_EQ(linksRight(std::vector{shader.get()}, setup), "") << "seed " << seed;
    }
}

}  // namespace
