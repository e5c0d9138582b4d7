// Random GLSL with much control flow. The evaluator of the NUR that the front end builds says what
// it computes; the machine code of both doors and of each road must give the same. All numbers are
// whole, and the floats small, so that no rounding comes in.
#include "bed/option_word.h"
#include "bed/seeds.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"
#include "frontend/random_glsl.h"
#include "frontend/random_structures.h"

namespace {

constexpr uint32_t kWords = 16;
// Another chip would have the library compiled again.
constexpr ChipAndLevel kRoadsOfOneChip[] = {
    {"full", ztNURCG_FULL_LINKER}, {"full", ztNURCG_NUR}, {"full", ztNURCG_LEGACY}};

TEST(RandomGlsl, ComputesTheSameThroughBothDoorsAndDownEachRoadAlsoInSeveralObjects) {
    for (const uint32_t seed : seeds(6)) {
        const std::vector<std::string> pieces = GlslWriter(seed).pieces();
        std::string text;
        for (const std::string& piece : pieces) text += piece;
        SCOPED_TRACE(testing::Message() << "seed " << seed << text);
        std::mt19937 random(seed);
        std::vector<uint32_t> words(kWords);
        for (uint32_t& word : words) word = random() % 23 - 7;
        const EvalInput input = {.memory = {{"Data", words}}};

        useChip("full");
        const EvalResult ran =
            runBothWays(translated(frontend::Stage::Compute, text), input, "full");
        ASSERT_FALSE(HasFailure());
        std::vector<int32_t> expected;
        for (const EvalWord& word : ran.memory.at("Data")) expected.push_back(word.asInt());
        computeOnEachRoad(
            text, input, [&](const EvalValues& memory) { expectInts(memory.at("Data"), expected); },
            kRoadsOfOneChip, true);
        ASSERT_FALSE(HasFailure());

        constexpr uint32_t kChangedFlags[] = {0, ztLINK_NO_INLINE, ztLINK_OPTIMIZE,
                                              ztLINK_NO_INLINE | ztLINK_REDUCED_OPTIMIZE};
        const OptionWord packing(ztOPTION_PACK_REGISTERS, random() % 2);
        std::vector<std::string> objects(2 + seed % 2, pieces[0]);
        for (size_t i = 1; i < pieces.size(); ++i)
            objects[i == 1 ? 0 : random() % objects.size()] += pieces[i];
        computeOnEachRoad(
            objects, input,
            [&](const EvalValues& memory) { expectInts(memory.at("Data"), expected); },
            kRoadsOfOneChip, true, kChangedFlags[random() % std::size(kChangedFlags)]);
        ASSERT_FALSE(HasFailure()) << testing::PrintToString(objects);
    }
}

// Also while their functions are inlined. With the extra seed, the vectorizer once took a channel
// that an index may read.
TEST(RandomGlsl, CopiesStructuresRight) {
    std::vector<uint32_t> all = seeds(6);
    if (areSeedsUsual()) all.push_back(314);
    for (const uint32_t seed : all)
        for (const bool isFragment : {false, true}) {
            const std::string text = StructureWriter(seed, isFragment).text();
            const frontend::Shader shader =
                translated(isFragment ? frontend::Stage::Fragment : frontend::Stage::Compute, text);
            for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}})
                EXPECT_EQ(compilesRight(
                              shader.nur.get(),
                              {.chip = useChip("full"),
                               .input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}, .seed = seed},
                               .driverOptions = driverOptions}),
                          "")
                    << "seed " << seed << text;
        }
}

}  // namespace
