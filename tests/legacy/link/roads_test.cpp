// One program gives the same results down every road of a link: what the ztSL evaluator gives for
// the stages as they were written. It runs from its state alone.
#include <gtest/gtest.h>

#include <optional>
#include <random>

#include "bed/listed_app.h"
#include "bed/option_word.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/link/random_programs.h"

namespace {

using Texts = std::vector<std::string>;

// The seed chooses the road, the flags that are left out, and the way to the state.
void expectRight(uint32_t count, bool computes,
                 const std::function<Texts(uint32_t seed, const Road&)>& make) {
    // Refusals are counted, not just let pass, so that the bound at the end can tell a few
    // programs that are too large from a linker that takes hardly any.
    uint32_t tried = 0, refused = 0;
    for (uint32_t seed : seeds(count)) {
        std::mt19937 random(seed);
        // A computation needs a chip with kernels, so the road is drawn again from the table until
        // it has them. A chip of chance stays if it happens to have the features.
        Road road = roadFor(seed);
        while (computes && !road.hasKernels()) road = kRoads[random() % kRoads.size()];
        // All choices from here on come from one generator in a fixed order. One more draw in
        // between would change the setup that a known seed stands for.
        LegacySetup setup = {.chip = road.chip, .level = road.level};
        for (const uint32_t flag :
             {ztLINK_DEAD_CODE, ztLINK_LIVE_RANGES, uint32_t{ztLINK_OPTIMIZE}})
            if (random() % 8 == 0) setup.withoutFlags |= flag;
        // Only vertex and fragment stages make a pipeline. For computations the condition stops
        // before the draw, so they use up one number less.
        setup.isPipeline = !computes && random() % 4 == 0;
        setup.isReloaded = random() % 4 == 0;
        if (random() % 4 == 0) setup.withFlags = ztLINK_ROBUST_ACCESS;
        // Up to here robust access is the only flag that can be set, so this test asks for just
        // that. It must stay before the loop below, which may add others.
        if (setup.withFlags && random() % 2) setup.chip += kChecksBounds;
        // One flag in eight is touched, and then forced on or left out with even chances. The rest
        // keep what the level gives them.
        for (const uint32_t flag :
             {uint32_t{ztLINK_VALIDATED}, ztLINK_TEXTURE_REGISTERS, ztLINK_NO_UNIFORM_BLOCKS,
              ztLINK_FRONT_FACING_PROLOGUE, ztLINK_NO_UNIFIED_UNIFORMS, ztLINK_NO_DUAL16,
              ztLINK_CUT_UNIFORM_ARRAYS})
            if (random() % 8 == 0) (random() % 2 ? setup.withFlags : setup.withoutFlags) |= flag;
        // Stages can only be stored and loaded one by one where they are linked one by one, so
        // this needs a pipeline.
        setup.areStagesReloaded = setup.isPipeline && random() % 2;
        const std::string verdict = linksRight(make(seed, road), setup);

        // Code may be too long for a chip, and the older generator spills no register.
        // States that cannot be made for a kernel are a plain failure.
        const bool isKernel = verdict.find("[CL:SHADER") != std::string::npos;
        // The blank or line break behind the number belongs to the match: without it a longer
        // status that begins with the same digits would pass too.
        const bool lacksStates = road.isSmall() && road.level == 2 &&
                                 verdict.starts_with(isKernel ? "status -1 \n" : "status -16 \n");
        const bool isTooLong = verdict.starts_with("status -1016 ") || lacksStates;
        // Only levels 0 and 1 are excused. At level 2 the same status counts as a failure, unless
        // the chip is small.
        const bool lacksRegisters = verdict.starts_with("status -16 ") && road.level < 2;
        ++tried;
        refused += isTooLong || lacksRegisters;
        EXPECT_TRUE(verdict.empty() || isTooLong || lacksRegisters)
            << "seed " << seed << ", " << setup.chip << " at level " << road.level << std::hex
            << " with flags " << setup.withFlags << " without " << setup.withoutFlags
            << (setup.isPipeline ? ", pipeline" : "")
            << (setup.areStagesReloaded ? " of reloaded stages" : "")
            << (setup.isReloaded ? ", reloaded" : "") << ": " << verdict;
    }
    // With 39 programs tried, 3 + 39 / 3 = 16 may be refused. The constant leaves room for short
    // runs, where a third would be next to nothing.
    EXPECT_LE(refused, 3 + tried / 3);
    // Every program of the loop is gone by now, so a node that is left was leaked by a link, a
    // reload or a free.
    EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0);
}

// The count is three times the thirteen roads of the table. The small chips get shorter programs,
// as their room for code would refuse many of the longer ones, and the seed also picks one to four
// copies of the varyings.
TEST(Roads, RandomPairs) {
    expectRight(39, false, [](uint32_t seed, const Road& road) {
        return randomPair(seed, road, road.isSmall() ? 16 : 30, 1 + seed % 4);
    });
}

// Two rounds of the table: with thirteen roads, seeds 0 to 12 give compute shaders and 13 to 25
// kernels, and so on in turn.
TEST(Roads, RandomComputeShadersAndKernels) {
    expectRight(26, true, [](uint32_t seed, const Road& road) {
        const uint32_t type = seed / kRoads.size() % 2 ? ztSHADER_TYPE_CL : ztSHADER_TYPE_COMPUTE;
        return Texts{randomComputation(seed, road, type, road.isSmall() ? 20 : 60, 1 + seed % 4)};
    });
}

// An application may link its shaders again, and the driver has no others.
TEST(Roads, ASecondLinkOfTheSameShadersGivesTheSameProgram) {
    // The first link has already changed the shaders when the second one reads them, so whatever
    // it leaves behind in them must not alter the result.
    for (uint32_t seed : seeds(39)) {
        const Road road = roadFor(seed);
        // Odd seeds compute where the chip can. Of these 1, 5, 9 give kernels and 3, 7, 11 compute
        // shaders; where a pair is made, the type is not used.
        const bool computes = seed % 2 && road.hasKernels();
        const uint32_t type = seed % 4 == 1 ? ztSHADER_TYPE_CL : ztSHADER_TYPE_COMPUTE;
        const Texts texts =
            computes ? Texts{randomComputation(seed, road, type, 20)} : randomPair(seed, road, 12);
        const std::string verdict =
            linksRight(texts, {.chip = road.chip, .level = road.level, .isLinkedTwice = true});
        // Code that is too long is the only excuse here. The programs have at most 20 instructions
        // asked for, so a lack of registers is not expected.
        EXPECT_TRUE(verdict.empty() || verdict.starts_with("status -1016 "))
            << "seed " << seed << ", " << road.name() << ": " << verdict;
    }
}

// Of all sizes, some of them arrays, matrices, flat, unread or written in part; each counts towards
// the colour.
Texts randomVaryings(uint32_t seed, const Road& road) {
    // Writes both stages side by side. The loop adds an output to the vertex text and, for most
    // varyings, an input and a sum to the fragment, so the two always agree on name, type and
    // shape.
    std::mt19937 random(seed);
    // Chips without integers have to take the old version, and the others take it half of the
    // time. Both stages must get the same head, so it is chosen once.
    const std::string head =
        !road.has(TZC_HW_INTEGER) || random() % 2 ? " client(3) version(1, 1)\n" : "\n";
    // The first attribute is declared but never read, so that the one which is used does not come
    // first.
    std::string vertex = "vertex" + head + "attribute float4 unread\nattribute float4 a\n" +
                         "output float4 gl_Position = t1\nMOV t1, a\n";
    if (random() % 3 == 0) vertex += "output float gl_PointSize = t2\nMOV t2.x, a.y\n";
    std::vector<std::string> inputs;
    std::string code = "MOV t1, 0.0\n";
    // The vertex temps start at 11, clear of t1 and t2, which hold the position and the point
    // size. In the fragment t1 holds the sum so far, which starts at zero.
    uint32_t temp = 11, sum = 1;
    for (uint32_t count = 1 + random() % 7; count; --count) {
        // Shape 0 is a matrix and shape 1 an array. Both have two rows and so take two temps and
        // two locations; all other shapes have one.
        const uint32_t size = 1 + random() % 4, shape = random() % 8, rows = shape < 2 ? 2 : 1;
        const std::string name = "v" + std::to_string(count);
        const std::string declared = (shape == 0 ? "matrix2x2" : "float" + std::to_string(size)) +
                                     " " + name + (shape == 1 ? "[2]" : "") +
                                     (random() % 4 ? "" : " flat");
        const uint32_t width = shape ? size : 2;
        // Two times in three all components are written, otherwise only the first few. The same
        // mask is used for reading, so that nothing undefined gets into the colour.
        const std::string components =
            std::string("xyzw").substr(0, random() % 3 ? width : 1 + random() % width);
        // The location follows from the temp: t11 lies at 2, t12 at 3. A varying with two rows
        // moves temp on by two, so the next one begins behind both. The name float1 does not exist
        // in the language and is shortened to float.
        vertex += "output " + replaced(declared, "float1", "float") + " location(" +
                  std::to_string(temp - 9) + ") = t" + std::to_string(temp) + "\n";
        // With 0 the fragment does not declare the varying, with 1 it declares but never reads it,
        // and with 2 to 5 it reads it.
        const uint32_t use = random() % 6;
        if (use) inputs.push_back("attribute " + replaced(declared, "float1", "float") + "\n");
        // Each row is scaled by the number of its own temp, so t12 holds twelve times the
        // attribute. If two registers were exchanged, the colour would show it.
        for (uint32_t row = 0; row < rows; ++row, ++temp) {
            vertex += "MUL t" + std::to_string(temp) + "." + components + ", a.wzyx, " +
                      std::to_string(temp) + ".0\n";
            // Leaves out the read alone. The temp still moves on in the head of the loop, as the
            // vertex stage has written this row.
            if (use < 2) continue;
            // Each sum goes into a new temp and turns the one before by a channel, so t2 is
            // t1.yzwx plus the first row that is read. Thus narrow varyings do not all end up in
            // x.
            const std::string next = "t" + std::to_string(++sum);
            code += "ADD " + next + ", t" + std::to_string(sum - 1) + ".yzwx, " + name +
                    (rows > 1 ? "[" + std::to_string(row) + "]." : ".") + components + "\n";
        }
    }
    // The inputs must be found by name or location, not by the order in which the vertex stage
    // declares its outputs.
    std::ranges::shuffle(inputs, random);
    std::string fragment = "fragment" + head;
    for (const std::string& input : inputs) fragment += input;
    // The head is longer than its line break only with the old version, where the colour has a
    // built-in name instead of a location.
    fragment += head.size() > 1 ? "output float4 gl_Color" : "output float4 color location(0)";
    // The declaration of the output comes before the code but names its last temp, which is known
    // only after the loop. If no varying is read, that is t1 with its zeros.
    return {vertex, fragment + " = t" + std::to_string(sum) + "\n" + code};
}

// The maker ignores the small size of some chips, since seven varyings at most give short code
// anyway.
TEST(Roads, EveryVaryingArrives) {
    expectRight(39, false, randomVaryings);
}

// There the inputs and the outputs of a stage may have the same names.
TEST(Roads, VaryingsOfDirect3DArrive) {
    // Both stages use this head, and COLOR0 is an input as well as an output in each of them. A
    // lookup by name alone could take the one for the other.
    const std::string head = " client(1) language(DX) version(4, 0)\n";
    // The vertex stage halves its colour on the way, so handing on the input COLOR0 in place of
    // the output would change the result.
    const Texts texts = {"vertex" + head + R"(
        attribute float4 POSITION
        attribute float4 COLOR0
        output float4 gl_Position = t1
        MOV t1, POSITION
        output float4 COLOR0 = t2
        MUL t2, COLOR0, 0.5
        output float2 TEXCOORD0 flat = t3
        ADD t3.xy, POSITION.zw, 1.0
        )",
                         "fragment" + head + R"(
        attribute float2 TEXCOORD0 flat
        attribute float4 COLOR0
        output float4 COLOR0 location(0) = t1
        ADD t1, COLOR0, TEXCOORD0.xyxy
        )"};
    for (const Road& road : kRoads) {
        if (road.chip == "basic") continue;
        // The names must also be kept apart in a binary that was saved and loaded again, where
        // only the stored tables are left.
        for (const bool isReloaded : {false, true}) {
            const LegacySetup setup = {
                .chip = road.chip, .level = road.level, .isReloaded = isReloaded};
            EXPECT_EQ(linksRight(texts, setup), "") << road.name() << " " << isReloaded;
        }
    }
}

// They do not say whether they hold floats.
TEST(Roads, RegistersOfDirect3DTakeIntegers) {
    // The number is moved as t2 and then added to as i2. These are one register under two types,
    // and the language of this head does not fix which type it has.
    const std::string head = " client(1) language(DX) version(4, 0)\n";
    useChip("full");
    LegacyProgram program({"vertex" + head +
                               "attribute float4 POSITION\n output float4 gl_Position = t1\n"
                               "MOV t1, POSITION",
                           "fragment" + head +
                               "output float4 COLOR0 location(0) = t1\n"
                               "MOV t2, 1\n ADD i2, i2, 2\n I2F t1, i2"});
    // The capture has to begin before the link, or a message that the link prints would be missed
    // by the check below. The status alone would not show it.
    hepTestCaptureConsole();
    EXPECT_EQ(program.link(useLevel(2)), ztSTATUS_OK);
    EXPECT_EQ(hepTestTakeConsole(), "");
}

// What is done for some applications alone changes no result, unless it gives up precision.
TEST(Roads, ListedApplicationsGetTheSameResults) {
    // Holds something for each of the lists to act on: a small function with a minimum and a
    // maximum that is called twice, sine, cosine and tangent, a uniform that nothing reads, and an
    // array of which one element far behind the first is used.
    const std::string use = R"(
        uniform float4 table[100]
        uniform float4 unread
        function compare_sizes(in t20, in t21, out t22) {
            MIN t23, t20, t21
            MAX t24, t20, t21
            MUL t23, t23, 0.25
            ADD t22, t23, t24
            RET
        }
        FRAC t20, a
        SIN t21, a
        CALL compare_sizes
        MOV t30, t22
        TAN t20, t20
        COS t21, a
        CALL compare_sizes
        ADD t30, t30, t22
        ADD t31, t30, table[60]
        )";
    // The vertex stage also has an attribute that is never read, and it declares another output
    // before the position. The fragment runs the same code on the varying v and adds what the
    // vertex stage has got, so both results reach the colour.
    const Texts texts = {"vertex\nattribute float4 a\nattribute float4 other" + use +
                             "output float4 w = t31\noutput float4 gl_Position = t1\n"
                             "MOV t1, a\noutput float4 v = t2\nMOV t2, a",
                         "fragment\nattribute float4 v\nattribute float4 w" +
                             replaced(use, "\\ba\\b", "v") +
                             "ADD t1, t31, w\noutput float4 color location(0) = t1"};
    for (tzc::PatchIds* list :
         {&tzc::kPreciseTrigApps, &tzc::kCompareFunctionApps, &tzc::kKeepUnusedUniformApps,
          &tzc::kLegacyTanApps, &tzc::kKeepVertexAttributeApps, &tzc::kPositionAttributeApps}) {
        // Lives for one round of the outer loop, so each list is tried by itself and on every road
        // but those of basic.
        const ListedApp app(*list);
        for (const Road& road : kRoads) {
            if (road.chip == "basic") continue;
            EXPECT_EQ(linksRight(texts, {.chip = road.chip, .level = road.level}), "")
                << road.name();
        }
    }
}

// The driver goes on with the uniforms and samplers where each stage alone had them.
TEST(Roads, APipelineMovesNothing) {
    // The text breaks off behind the type of its output, and each stage adds the name and the
    // register. The comparison gives 0 or 1, so the index stays within the first two of four
    // elements.
    const std::string use = R"(
        attribute float4 a
        uniform float4 table[4]
        uniform sampler2D map
        SET.G t2.x, a.x, 0.0
        TEXLOD map, 0.0
        TEXLD t3, map, a.xy
        ADD t1, t3, table[t2.x]
        output float4 )";
    // Both stages declare the same array and the same sampler, which a common link could place
    // together. In the fragment the attribute is renamed to b, the varying that the vertex stage
    // hands on.
    const Texts texts = {"vertex" + use + "gl_Position = t1\noutput float4 b = t4\nMOV t4, a",
                         "fragment" + replaced(use, "\\ba\\b", "b") + "color location(0) = t1"};
    // Chosen by hand so that each level occurs, with some features switched on by their numbers
    // behind the names of the chips.
    for (const auto& [chip, level] : std::vector<std::pair<std::string, uint32_t>>{
             {"unified+80", 0}, {"full+80", 1}, {"full+42", 2}, {"unified+1+42", 2}, {"small", 2}})
        EXPECT_EQ(linksRight(texts, {.chip = chip, .level = level, .isPipeline = true}), "")
            << chip;
}

// Nor does what no later stage needs any more, of which the code may lose a part only then.
TEST(Roads, APipelineMovesNothingThatItNeedsNoMore) {
    // The fragment never reads b, so t4 and what leads to it may go, and with it the only use of
    // the array. The uniform scale is still needed for the position through t5. The loop only
    // counts, and nothing uses its result.
    const Texts texts = {R"(vertex
        attribute float4 first
        attribute float4 second
        uniform float4 table[8]
        uniform float4 shift
        uniform float4 scale
        MOV i2.x, 0
        JMP.L out, first.x, 1.0
        again:
        ADD i2.x, i2.x, 1
        JMP.L again, i2.x, 4
        out:
        ADD t3, second, table[1]
        ADD t6, scale, 2.0
        ADD t4, t3, t6
        MUL t5, shift, scale
        ADD t1, second, t5
        output float4 gl_Position = t1
        output float4 b = t4)",
                         "fragment\nuniform float4 tint\nMOV t1, tint\n"
                         "output float4 color location(0) = t1"};
    // A reloaded program is tried as well, since its uniforms must be found at the same places
    // from the stored tables.
    for (const auto& [chip, level] :
         std::vector<std::pair<std::string, uint32_t>>{{"unified", 0}, {"full", 1}, {"full", 2}})
        for (const bool isReloaded : {false, true})
            EXPECT_EQ(
                linksRight(
                    texts,
                    {.chip = chip, .level = level, .isPipeline = true, .isReloaded = isReloaded}),
                "")
                << chip << isReloaded;
}

// A driver may keep the binary of each stage that was linked alone.
TEST(Roads, APipelineTakesStagesThatWereStored) {
    // Uniforms of one, two and three components, which may share a register. Both stages declare
    // all of them, and each swizzle picks other channels, so a wrong packing after the reload
    // shows up in the results.
    const std::string uniforms = "uniform float one\nuniform float2 two\nuniform float3 three\n";
    // The varying c is flat and b is not, so the stored stages must also keep how each input is
    // interpolated.
    const Texts texts = {"vertex\nattribute float4 a\n" + uniforms + R"(
        output float4 gl_Position = t1
        output float4 b = t2
        output float4 c flat = t3
        MUL t1, a, two.yxxy
        ADD t2, a, three.zxyz
        MUL t3, a, one.x)",
                         "fragment\nattribute float4 b\nattribute float4 c flat\n" + uniforms + R"(
        output float4 color location(0) = t1
        MUL t2, b, three.yzxy
        ADD t3, t2, c
        MUL t4, t3, one.x
        ADD t1, t4, two.yyxx)"};
    for (const Road& road : kRoads) {
        if (road.chip == "basic") continue;
        // Every stage is linked alone, stored and loaded, and only then joined, so the last link
        // has nothing but what the binaries hold.
        EXPECT_EQ(linksRight(texts, {.chip = road.chip,
                                     .level = road.level,
                                     .isPipeline = true,
                                     .areStagesReloaded = true}),
                  "")
            << road.name();
    }
}

TEST(Roads, ReloadedStagesKeepTheirTables) {
    // The index always lies within the six elements: the fraction is below 1, so 5.9 times it
    // truncates to 0 to 5. An input of -1.5 gives 0.5, then 2.95, then index 2, and so the value
    // 3.0 of t12.
    const std::string table =
        "attribute float4 a location(0)\nvariable float4 table[6] = t10\n"
        "MOV t10, 0.5\nMOV t11, 0.25\nMOV t12, 3.0\nMOV t13, 4.0\nMOV t14, 5.0\nMOV t15, 7.0\n"
        "ABS t2.x, a.x\nFRAC t2.x, t2.x\nMUL t2.x, t2.x, 5.9\nF2I i3.x, t2.x\n"
        "MOV t1, t10[i3.x]\n";
    // The output a2 meets the attribute a of the fragment by its location, not its name. This lets
    // both stages use the same text for the table.
    const Texts texts = {
        "vertex\noutput float4 gl_Position = t1\noutput float4 a2 location(0) = t4\n" + table +
            "MOV t4, a",
        "fragment\noutput float4 color location(0) = t1\n" + table};
    for (const Road& road : kRoads) {
        // The index is made by a conversion to an integer, which chips without integers could only
        // imitate.
        if (!road.has(TZC_HW_INTEGER)) continue;
        EXPECT_EQ(linksRight(texts, {.chip = road.chip,
                                     .level = road.level,
                                     .isPipeline = true,
                                     .areStagesReloaded = true}),
                  "")
            << road.name();
    }
}

// Whatever was linked since.
TEST(Roads, APipelineGoesTheWayOfItsStages) {
    // The fragment uses its uniform and its varying more than once, so that there is some code to
    // generate on either way.
    const Texts texts = {
        "vertex\nattribute float4 a\noutput float4 gl_Position = t1\n"
        "output float4 v location(0) = t2\nMOV t1, a\nMUL t2, a, 3.0",
        "fragment\nattribute float4 v location(0)\nuniform float4 tint\n"
        "output float4 color location(0) = t3\nADD t1, tint, v\n"
        "MUL t2, t1, tint.wzyx\nMUL t2, t2, v\nADD t3, t2, t1"};
    useChip("full");
    // All four pairs of levels are tried, also the equal ones, where the link in between should
    // make no difference at all.
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER}) {
        for (const uint32_t later : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER}) {
            // Stays unlinked, as the measure for the results. The linked program cannot serve for
            // that, since linking changes its shaders.
            const LegacyProgram sources(texts);
            LegacyProgram program(texts), other(texts);
            const uint32_t flags = useLevel(level);
            ASSERT_EQ(program.linkAsPipeline(flags), ztSTATUS_OK);
            // This link of another program comes between the stages and their pipeline. If the
            // last link chose the generator, the pipeline below would take the wrong one whenever
            // the levels differ.
            ASSERT_EQ(other.link(useLevel(later)), ztSTATUS_OK);
            // The first state has to be freed before it is overwritten, or its buffers would be
            // lost. It is then cleared, so that the second pipeline link starts with an empty one.
            ASSERT_EQ(ztFreeProgramState(&program.state), ztSTATUS_OK);
            program.state = {};
            // Uses the stages as they were linked above, without another call that sets the level.
            // The way must therefore be known from the shaders themselves.
            ASSERT_EQ(ztLinkProgramPipeline(ztGRAPHICS_STAGE_COUNT, program.pointers().data(),
                                            &program.state),
                      ztSTATUS_OK);
            useLevel(level);  // for whoever reads the states
            EXPECT_EQ(difference(sources, program), "") << level << later;
        }
    }
}

// Such a binary may be damaged.
TEST(Roads, APipelineRefusesAUniformBehindTheLastRegister) {
    // The program is linked properly first, so that the changed uniform is the only thing wrong
    // with it.
    useChip("full");
    LegacyProgram linked({"vertex\nattribute float4 a\noutput float4 gl_Position = t1\nMOV t1, a",
                          "fragment\nuniform float4 table[100]\n"
                          "output float4 color location(0) = t1\nMOV t1, table[3]"});
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    ASSERT_EQ(linked.linkAsPipeline(flags), ztSTATUS_OK);
    // The array is the only uniform of the fragment text, so it is the first in the list. With 100
    // elements from register 511 on, it would reach register 610.
    ztUNIFORM* table = linked.shaders[ztHINTS_STAGE_FRAGMENT]->uniforms[0];
    table->physical = 511;
    // The code reads only element 3, so the link may have noted a smaller size. This one makes the
    // array long again.
    table->usedArraySize = 100;
    // Takes the state of the second link, so that the one which belongs to the linked program is
    // not overwritten.
    LegacyProgram again;
    EXPECT_EQ(ztLinkProgramPipeline(ztGRAPHICS_STAGE_COUNT, linked.pointers().data(), &again.state),
              ztSTATUS_NOT_FOUND);
}

// For the oldest chips. The code finds floats in t2, and leaves its result in t1.
Texts textsWith(const std::string& code) {
    // The code is put at the end of the vertex stage, whose position is t1, so its result is
    // compared as the position. The fragment only writes a constant.
    const std::string head = " client(3) version(1, 1)\n";
    return {"vertex" + head +
                "attribute float4 a\noutput float4 gl_Position = t1\nMUL t2, a, 3.0\n" + code,
            "fragment" + head + "output float4 gl_Color = t1\nMOV t1, 1.0"};
}

// Here two different texts are compared. The reference spells out the truncation with floats, and
// the program under test has just the conversion.
TEST(Roads, AChipWithoutIntegersTruncatesToWholeFloats) {
    for (const char* chip : {"basic", "basic+9"}) {
        useChip(chip);
        const uint32_t flags = useLevel(ztNURCG_LEGACY);
        // The floor is taken of the absolute value and the sign put back after it: -2.7 gives 2
        // and then -2, where a floor alone would give -3.
        const LegacyProgram sources(
            textsWith("SIGN t3, t2\nABS t4, t2\nFLOOR t5, t4\nMUL t1, t3, t5"));
        LegacyProgram linked(textsWith("F2I t1, t2"));
        ASSERT_EQ(linked.link(flags), ztSTATUS_OK) << chip;
        EXPECT_EQ(difference(sources, linked, {.runs = 8}), "") << chip;
    }
}

// The integers are made from floats and turned back into them at the end, so each code runs on a
// chip that has to do all of it with floats.
TEST(Roads, AChipWithoutIntegersConvertsAndDividesThemAsOthersDo) {
    for (const char* chip : {"basic", "basic+9"}) {
        // Negative divisors and operands of both signs are included, as rounding differs there
        // first. The last code divides by a number that is at least 1: from -4 it makes 5, and 60
        // / 5 is 12.
        for (const char* code : {"MOV i3, i2", "DIV i3, i2, -3", "MOD i3, i2, 3",
                                 "ABS i4, i2\nADD i4, i4, 1\nDIV i3, 60, i4"}) {
            EXPECT_EQ(linksRight(textsWith(std::string("F2I i2, t2\n") + code + "\nI2F t1, i3"),
                                 {.chip = chip, .level = ztNURCG_NUR, .runs = 8}),
                      "")
                << chip << ": " << code;
        }
    }
}

// Some follow the sign of what they read, and others that of their target.
TEST(Roads, IntegersKeepTheirTypeAndSign) {
    // Sources and targets differ in their sign on purpose, with registers, attributes and
    // constants. Here i2 and u2 are the same register, so either kind of target ends up in the
    // output.
    const char* codes[] = {
        "CLAMP0MAX i2, n, 9",  "CLAMP0MAX u2, u3, 9u",
        "CLAMP0MAX i2, n, u",  "MAX u2, n, -1",
        "MAX i2, u3, 0u",      "MIN u2, n, i",
        "MIN i2, u, u.yzwx",   "MIN u2, -|n|, i",
        "FINDMSB i2, n",       "FINDMSB u2, n",
        "FINDMSB i2, u3",      "FINDMSB u2, u3",
        "FINDLSB u2, n",       "ABS u2, n",
        "ABS i2, u3",          "SIGN i2, n",
        "SIGN u2, u3",         "RSHIFT u2, n, 3",
        "RSHIFT i2, u3, 3u",   "DIV i2, u, 7u",
        "MOD u2, n, 7",        "POPCOUNT i2, u",
        "LEADZERO u2, n",      "MULHI i2, n, i.yzwx",
        "MULLO i2, n, i.yzwx", "MULLO u2, u, u.yzwx",
        "ABS u2, int(-7)",     "ABS i2, 4000000000u",
        "SIGN u2, int(-7)",    "SIGN i2, 4000000000u",
        "FINDMSB u2, int(-7)", "RSHIFT u2, int(-7), 3",
        "MIN i2, n.float, i",  "MAX u2, u, i.float",
    };
    // The numbers behind a minus take features away, so that the same codes also run where an
    // instruction must be replaced by others.
    for (const std::string chip : {"full", "full-4", "full-4-2", "es3", "unified"}) {
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
            const Road road = {chip, level};
            // The table of roads has only sensible pairs, but this loop makes all of them and must
            // leave out level 2 on chips without the full linker.
            if (level == ztNURCG_FULL_LINKER && !road.has(TZC_HW_FULL_LINKER)) continue;
            // The older generator needs the extended instructions to find bits. The other two
            // levels do so on all of these chips.
            const bool finds = level != ztNURCG_LEGACY || road.has(TZC_HW_EXTENDED_INSTS);
            for (const std::string code : codes) {
                if (code.starts_with("FIND") && !finds) continue;
                // The inverted u3 gives large unsigned numbers: from 5 comes 4294967290, which is
                // -6 if read with a sign. The results pass through the fragment as flat integers,
                // so no conversion to floats can hide a wrong bit.
                const Texts texts = {
                    "vertex\nattribute int4 n\nattribute int4 i\n"
                    "attribute uint4 u\noutput float4 gl_Position = t1\n"
                    "output int4 result flat = i2\nMOV t1, 0.5\nNOT_BITWISE u3, u\n" +
                        code,
                    "fragment\nattribute int4 result flat\n"
                    "output int4 color location(0) = i1\nMOV i1, result"};
                EXPECT_EQ(linksRight(texts, {.chip = chip, .level = level, .runs = 8}), "")
                    << road.name() << ": " << code;
            }
        }
    }
}

// As where a builder function takes none.
TEST(Roads, AnIndexIsComputedWithIntegersWhateverTheFormatOfItsSources) {
    // The source n is marked as a float, yet the sum is an index. With the value 4 that is given
    // below, it must be 4 + 3 = 7, which lies within the nine elements.
    const Texts texts = {
        "vertex\nattribute float4 a\nuniform int n\nuniform float4 all[9]\n"
        "output float4 gl_Position = t1\nADD i2.x, n.x.float, 3\nADD t1, a, all[i2.x]"};
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER})
        EXPECT_EQ(linksRight(texts, {.level = level, .input = {.values = {{"n", {4}}}}}), "")
            << level;
}

// Where the legacy optimiser is off, the sum with 0 writes `b` once more. One of the two goes, and
// the other one must still begin in x, where the next stage looks for it.
TEST(Roads, AnOutputThatIsWrittenTwiceAlikeIsFound) {
    // The value of b is doubled first and then has 0.0 added in the same component, so both
    // instructions write t4.x with the same value.
    const Texts texts = {R"(vertex
        attribute float4 v
        attribute float4 w
        output float4 gl_Position = t1
        output int which flat = i2
        output float4 a = t3
        output float b = t4
        MOV i2.x, 1
        MOV t3, v
        MUL t4.x, v.x, 2.0
        ADD t4.x, t4.x, 0.0
        MOV t1, w)",
                         R"(fragment
        attribute int which flat
        attribute float4 a
        attribute float b
        output float4 color location(0) = t1
        MOV t1, b.x)"};
    // All bits are left out, so no optimiser flag of the level remains and the sum with 0 gets as
    // far as the generator.
    EXPECT_EQ(linksRight(texts, {.withoutFlags = ~0u}), "");
}

// Without this feature the chip gives the number through a source of its own, whose number is also
// that of an attribute's register.
TEST(Roads, TheNumberOfAVertexLeavesTheAttributesAlone) {
    // A feature number with a minus behind the name of the chip switches that feature off.
    const std::string without = "-" + std::to_string(TZC_HW_VERTEX_ID_INPUTS);
    // All sixteen attributes are added to the number of the vertex. If its source took the place
    // of any one register, the sum would be wrong, whichever attribute was hit.
    std::string text = "vertex\nattribute int gl_VertexID\nI2F t1, gl_VertexID.x\n";
    for (uint32_t i = 0; i < 16; ++i) {
        const std::string name = "a" + std::to_string(i);
        text += "attribute float4 " + name + "\nADD t1, t1, " + name + "\n";
    }
    text += "output float4 gl_Position = t1";
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER})
        EXPECT_EQ(linksRight({text, "fragment\noutput float4 o location(0) = t1\nMOV t1, 1.0"},
                             {.chip = "full" + without, .level = level, .runs = 4}),
                  "")
            << level;
}

// With this option the code comes back from NUR with registers for temps.
TEST(Roads, TheOlderGeneratorTakesAllocatedRegisters) {
    // Environment variables belong to the whole process, so this is taken back at the end of the
    // test. Otherwise the tests that follow would run with allocated registers as well.
    setenv("TZC_OPTION", "-RA:on", true);
    for (uint32_t seed : seeds(10)) {
        // The seed chooses one of five chips, while the level is fixed to the one where code comes
        // back from NUR.
        const Road road = {std::array{"basic", "es3", "small", "unified", "full"}[seed % 5],
                           ztNURCG_NUR};
        // Seeds 0 to 4 give random pairs and 5 to 9 random varyings, so ten seeds in a row try
        // each chip with both.
        const Texts texts = seed / 5 % 2 ? randomVaryings(seed, road) : randomPair(seed, road, 12);
        const std::string verdict = linksRight(texts, {.chip = road.chip, .level = road.level});
        EXPECT_TRUE(verdict.empty() || verdict.starts_with("status -1016 "))
            << "seed " << seed << ", " << road.name() << ": " << verdict;
    }
    // Only the index leads to the last element.
    const Texts indexed = {R"(vertex
        attribute float4 a
        uniform int4 n
        variable float4 array[4] = t2
        output float4 gl_Position = t1
        AND_BITWISE i6.x, n.x, 3
        MOV t2, a
        MOV t3, a.y
        MOV array[i6.x], a.wzyx
        ADD t1, t2, t3)",
                           "fragment\noutput float4 color location(0) = t1\nMOV t1, 1.0"};
    // The index is n.x & 3. With 0 or 1 the write replaces t2 or t3, which are summed; with 2 or 3
    // it goes to t4 or t5, which no instruction names. All four must count as one array, or a
    // register given to something else would be overwritten.
    EXPECT_EQ(linksRight(indexed, {.chip = "full", .level = ztNURCG_NUR, .runs = 8}), "");
    // The next link would take the registers for temps.
    EXPECT_TRUE(linksRight(indexed, {.level = ztNURCG_NUR, .isLinkedTwice = true})
                    .starts_with("status -17 "));
    // Must come after the last link above, which depends on the option too.
    unsetenv("TZC_OPTION");
}

// A shader that has only floats of medium precision can run two threads at a time on every road.
TEST(Roads, RandomPairsOfAllPrecisions) {
    // Values for the mode of dual-16: the older levels use it where the code allows, while level 2
    // is told to always use it.
    constexpr uint32_t kWhereItFits = 2, kAlways = 3;
    uint32_t counts[3] = {};
    for (const uint32_t seed : seeds(30)) {
        // The level changes with each seed, the chip after three and the kind of precision after
        // six, so twelve seeds in a row make every combination once.
        const Road road = {seed / 3 % 2 ? "full" : "unified", seed % 3};
        RandomLegacyOptions options = optionsFor(road, ztSHADER_TYPE_VERTEX, 30);
        options.precisions = RandomLegacyOptions::kMixedPrecisions;
        if (seed / 6 % 2) {
            // Everything that would need full precision is left out here, so that the older levels
            // have shaders which can run two threads at a time. The shorter code also spares
            // registers.
            options.precisions = RandomLegacyOptions::kMediumPrecision;
            options.integers = options.memory = options.bitFields = options.calls = false;
            options.textures = false;  // whose coordinates the passes of NUR raise
            options.instCount = 10;
        }
        const Texts texts = randomPair(seed, options);
        TZC_HW_CONFIG chip = useChip(road.chip);
        // The named chips are changed after they are chosen, as choosing one again sets it up
        // anew. The feature therefore has to be set in each round.
        setChipFeature(chip, TZC_HW_DUAL16, true);
        // Both words hold until the end of this round and must be in place before the link.
        const OptionWord given(ztOPTION_DUAL16_GIVEN, 1),
            mode(ztOPTION_DUAL16_MODE, road.level == 2 ? kAlways : kWhereItFits);
        const uint32_t flags = useLevel(road.level) & ~ztLINK_POSITION_PROLOGUE;
        // The texts are parsed twice, since linking changes its program and the results are
        // measured against the unchanged one.
        const LegacyProgram sources(texts);
        LegacyProgram linked(texts);
        const ztSTATUS status = linked.link(flags);
        if (road.level < 2 && status == ztSTATUS_NOT_FOUND) continue;  // short of registers
        ASSERT_EQ(status, ztSTATUS_OK) << "seed " << seed;
        // The hint counts as 0 or 1, so each level gets the number of its programs that ran as
        // dual-16.
        counts[road.level] += linked.state.hints->dual16Hint;
        // Half precision rounds coarsely and errors add up over 30 random instructions, so the
        // tolerance is much wider than in the tests with fixed code.
        EXPECT_EQ(difference(sources, linked, {.tolerance = {0.3f, 0.05f}}), "")
            << "seed " << seed << ", " << road.name() << ", dual-16 "
            << linked.state.hints->dual16Hint << "\n"
            << texts[1];
    }
    // The comparison alone would also pass if no program ran two threads at a time. So every level
    // must have had at least one that did.
    for (const uint32_t level : {0, 1, 2}) EXPECT_GT(counts[level], 0u) << "level " << level;
}

// The depth lies in the registers of the two positions, and has all its bits.
TEST(Roads, TwoFragmentsWriteTheirDepths) {
    // One varying feeds both the depth and the colour. The names that begin with # stand for the
    // built-in outputs here and in the fragments below.
    const std::string vertex = R"(vertex
        attribute float4 a
        attribute float4 b
        output float4 #Position = t1
        output float4 v = t2
        MOV t1, a
        MOV t2, b)";
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), always(ztOPTION_DUAL16_MODE, 3);
    // Each code leaves its depth in t3.x through another kind of instruction, some by way of a
    // condition, a jump or a second temp. Every one of these has to cope with the wider register.
    for (const std::string code :
         {"ADD t3.mp.x, v.y, 0.25",
          "MUL t3.mp.x, v.y, u.x",
          "FRAC t3.mp.x, v.w",
          "RCP t3.mp.x, u.x",
          "RSQ t3.mp.x, u.x",
          "SQRT t3.mp.x, u.y",
          "SIN t3.mp.x, v.x",
          "COS t3.mp.x, v.y",
          "DP2 t3.mp.x, v, u",
          "DP3 t3.mp.x, v, u",
          "DP4 t3.mp.x, v, u",
          "MIN t3.mp.x, v.x, v.y",
          "MAX t3.mp.x, v.z, u.x",
          "DIV t3.mp.x, v.x, 4.0",
          "POW t3.mp.x, u.x, 0.5",
          "EXP t3.mp.x, -u.x",
          "LOG t3.mp.x, u.z",
          "STEP t3.mp.x, v.x, v.y",
          "MOD t3.mp.x, v.x, 0.75",
          "ABS t3.mp.x, v.z",
          "ATAN t3.mp.x, v.z",
          "SET.L t3.mp.x, v.x, v.y",
          "CMP.L t3.mp.x, v.x, v.y",
          "SET.Z t3.mp.x, v.x, v.y \n SET.NZ t3.mp.x, v.x, v.z",
          "MUL t4.mp.x, v.x, u.x \n ADD t3.mp.x, t4.mp.x, v.z",
          "MOV t3.mp.x, 0.5 \n JMP.L on, v.x, v.y \n MOV t3.mp.x, v.w \n on:"}) {
        TZC_HW_CONFIG chip = useChip("unified");
        setChipFeature(chip, TZC_HW_DUAL16, true);
        const uint32_t flags = useLevel(ztNURCG_LEGACY) & ~ztLINK_POSITION_PROLOGUE;
        // The depth is read for the colour first and only then saturated, in place. So it is used
        // as a source, as a target, and as both at once.
        const std::vector<std::string> texts = {vertex, R"(fragment
            attribute mediump float4 v
            uniform mediump float4 u
            output mediump float4 color location(0) = t1
            output mediump float #Depth = t3
            )" + code + R"(
            MUL t5.mp.x, t3.mp.x, 0.5
            ADD t1.mp, v, t5.mp.x
            SAT t3.mp.x, t3.mp.x)"};
        const LegacyProgram sources(texts);
        LegacyProgram linked(texts);
        ASSERT_EQ(linked.link(flags), ztSTATUS_OK) << code;
        // Without this a link that fell back to one thread would give the right results too, and
        // the test would say nothing about pairs.
        EXPECT_TRUE(linked.state.hints->dual16Hint) << code;
        EXPECT_EQ(difference(sources, linked, {.runs = 4, .tolerance = {0.05f, 0.02f}}), "")
            << code;
    }
}

// Varyings, temps and colours are halves; only the position and the depth have all their bits.
TEST(Roads, FragmentsRunTwoAtATime) {
    // The varyings at and other have two components and v has four, so that registers filled in
    // part are interpolated as well.
    const std::string vertex = R"(vertex
        attribute float4 a
        attribute float4 b
        output float4 #Position = t1
        output float4 v = t2
        output float2 at = t3
        output float2 other = t4
        MOV t1, a
        MOV t2, b
        MOV t3.xy, a.yx
        MOV t4.xy, b.zw)";
    const std::string head = R"(fragment
        attribute mediump float4 v
        attribute mediump float2 at
        attribute mediump float2 other
        uniform mediump float4 u[2]
        output mediump float4 color location(0) = t1
    )";
    // Each body tries something that is hard to do for two pixels at once: positions and depths in
    // full precision, jumps that only one pixel may take, discarding one of them, and loops. The
    // loop over u counts 0, 1 and leaves at 2, so its index stays within the two elements.
    const char* bodies[] = {
        "MUL t2.mp, v, u[1] \n ADD t1.mp, t2.mp, at.xyxy \n SUB t1.mp.y, other.x, u[0].z",
        "attribute float4 #Position \n ADD t2.mp, v, #Position.yxzz \n MAX t1.mp, t2.mp, at.y",
        "output mediump float #Depth = t3 \n MOV t1.mp, v \n SAT t3.mp.x, other.y",
        "attribute float4 #Position \n output mediump float #Depth = t3 \n SAT t3.mp.x, other.y \n"
        "ADD t1.mp, v, #Position.z",
        "attribute bool #FrontFacing \n MOV t1.mp, v \n JMP.NZ end, #FrontFacing.mp.x \n"
        "MOV t1.mp.x, at.x \n end:",
        "JMP.L keep, v.x, 0.0 \n KILL \n keep: \n FRAC t2.mp, u[0] \n SUB t1.mp, t2.mp, v",
        "MOV t1.mp, v \n MOV t2.mp.x, 0.0 \n again: \n ADD t3.mp, t1.mp, u[t2.x] \n"
        "MOV t1.mp, t3.mp.yzwx \n ADD t4.mp.x, t2.mp.x, 1.0 \n MOV t2.mp.x, t4.mp.x \n"
        "JMP.L again, t2.mp.x, 2.0",
        "DP3 t2.mp.x, v, v \n SQRT t1.mp.x, t2.mp.x \n MOV t1.mp.yzw, other.xxy",
        // A comparison gives a bool, a number, or one of two constants.
        "SET.G b2.mp.x, v.x, v.y \n MOV t1.mp, v \n JMP.EQ end, b2.mp.x, false \n"
        "MOV t1.mp, 0.5 \n end:",
        "SET.G b2.mp, v, v.y \n CMP.Z t1.mp, b2.mp, -1.5 \n CMP.NZ t1.mp, b2.mp, 4.0",
        "SET.G t2.mp, v, u[0] \n CMP.Z t1.mp, t2.mp, u[1] \n CMP.NZ t1.mp, t2.mp, 1.0",
        "attribute float4 #Position \n SET.G b2.mp, v, v.y \n CMP.Z t1.mp, b2.mp, v \n"
        "CMP.NZ t1.mp, b2.mp, #Position",
        "output mediump float #Depth = t3 \n MOV t1.mp, v \n SET.L b2.mp.x, v.x, at.y \n"
        "CMP.Z t3.mp.x, b2.mp.x, 0.25 \n CMP.NZ t3.mp.x, b2.mp.x, 0.75",
        "attribute float4 #Position \n MOV t1.mp, v \n MOV t2.mp.x, 0.0 \n again: \n"
        "ADD t1.mp, t1.mp, #Position \n ADD t2.mp.x, t2.mp.x, 1.0 \n JMP.L again, t2.mp.x, 3.0",
    };
    constexpr uint32_t kAlways = 3;
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    // With allocation only level 1 is of interest, where code returns from NUR to the older
    // generator. The other levels are skipped in that round.
    for (const bool allocates : {false, true}) {
        if (allocates) setenv("TZC_OPTION", "-RA:on", true);
        for (const Road& road : kRoads) {
            if (!road.hasKernels() || (allocates && road.level != 1)) continue;
            for (const char* body : bodies) {
                // The chip is set up again for each body, so that nothing carries over from the
                // link before.
                TZC_HW_CONFIG chip = useChip(road.chip);
                setChipFeature(chip, TZC_HW_DUAL16, true);
                const uint32_t flags = useLevel(road.level) & ~ztLINK_POSITION_PROLOGUE;
                const LegacyProgram sources({vertex, head + body});
                LegacyProgram linked({vertex, head + body});
                ASSERT_EQ(linked.link(flags), ztSTATUS_OK) << body;
                // Code that comes back with registers already allocated must run one pixel at a
                // time, so the hint is expected to be off in that round and on in the other.
                EXPECT_EQ(linked.state.hints->dual16Hint, !allocates)
                    << road.name() << ": " << body;
                // The results must agree in both rounds, whether or not two pixels share a thread.
                EXPECT_EQ(difference(sources, linked, {.runs = 4, .tolerance = {0.02f, 0.01f}}), "")
                    << road.name() << ": " << body;
            }
        }
    }
    // The second round has set the option and it would last beyond this test.
    unsetenv("TZC_OPTION");
}

// One element may need 32 bits, or have them by the shader's own word, while an index may choose
// any.
TEST(Roads, TwoFragmentsIndexArraysWhoseElementsDifferInPrecision) {
    // The integers are cut to 0 to 63, which 16 bits hold without loss, so differences can only
    // come from the instructions under test.
    const std::string vertex = R"(vertex
        attribute float4 a
        attribute int4 n
        output float4 #Position = t1
        output float4 v = t2
        output int4 i flat = i3
        MOV t1, a
        MOV t2, a
        AND_BITWISE i3, n, 63)";
    // The index is 0 or 1, so it can choose the element that a body writes or one with its first
    // value. The three integers differ, which makes a wrong element visible.
    const std::string head = R"(fragment
        attribute mediump float4 v
        attribute mediump int4 i flat
        variable mediump int ints[3] = t10
        variable mediump float4 floats[3] = t20
        output mediump float4 color location(0) = t1
        AND_BITWISE i2.mp.x, i.mp.y, 1
        MOV ints[0].mp.x, 5
        MOV ints[1].mp.x, 6
        MOV ints[2].mp.x, 7
        MOV floats[0].mp, 0.5
        MOV floats[1].mp, v
        MOV floats[2].mp, v.wzyx
    )";
    const std::string readInt = "\nMOV i3.mp.x, ints[i2.x].mp.x \n I2F t1.mp, i3.mp.x",
                      readFloat = "\nMOV t1.mp, floats[i2.x].mp";
    // A division or a high product may need 32 bits, and so may a target marked hp; the other
    // elements would do with 16. In the product 63 * 1000000000 has 14 above its low 32 bits,
    // which no 16-bit computation would find. The temp t21 is floats[1] under another name.
    const std::string bodies[] = {
        "DIV ints[1].mp.x, i.mp.x, 3" + readInt,
        "MOD ints[1].mp.x, i.mp.x, 5" + readInt,
        "DIV ints[i2.x].mp.x, i.mp.x, 3" + readInt,
        "DIV ints[i2.x].mp.x, i.mp.x, 3 \n I2F t1.mp, ints[1].mp.x",
        "MULHI ints[1].mp.x, i.mp.x, 1000000000" + readInt,
        "ADD t21.hp, v, 1.0" + readFloat,
        "ADD floats[i2.x].hp, v.hp, 1.0 \n ADD t1.mp, floats[0].mp, floats[1].mp",
    };
    constexpr uint32_t kAlways = 3;
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    for (const std::string& body : bodies) {
        TZC_HW_CONFIG chip = useChip("full");
        setChipFeature(chip, TZC_HW_DUAL16, true);
        const uint32_t flags = useLevel(ztNURCG_FULL_LINKER) & ~ztLINK_POSITION_PROLOGUE;
        const LegacyProgram sources({vertex, head + body});
        LegacyProgram linked({vertex, head + body});
        ASSERT_EQ(linked.link(flags), ztSTATUS_OK) << body;
        // The link must not solve the conflict by giving up on two threads; the whole array has to
        // take one width instead.
        EXPECT_TRUE(linked.state.hints->dual16Hint) << body;
        EXPECT_EQ(difference(sources, linked, {.runs = 8, .tolerance = {0.02f, 0.01f}}), "")
            << body;
    }
}

// Uniform blocks agree in all but their precisions, other uniforms also in these, and varyings in
// neither.
TEST(Roads, TheStagesAgreeOnTheirInterface) {
    // Completes both texts and returns the status alone. The register of v is put right behind the
    // given vertex text, so that text must end with the declaration of the output.
    const auto link = [](uint32_t level, const std::string& vertex, const std::string& fragment) {
        useChip("full");
        const uint32_t flags = useLevel(level);
        LegacyProgram program(
            {"vertex\n" + vertex +
                 " = t2\nattribute float4 a\noutput float4 #Position = t1\n"
                 "MOV t1, a\nMOV t2, a",
             "fragment\n" + fragment + "\noutput float4 color location(0) = t1\nMOV t1, v"});
        return program.link(flags);
    };
    // The size stays at 64 whatever the members are, so that cases differ in their members and not
    // in the size of the block.
    const auto block = [](const std::string& members) {
        return "uniformblock Block size(64) { " + members + " }\n";
    };
    const std::string x = "float4 x offset(0)", y = " float4 y offset(16)", out = "output float4 v",
                      in = "attribute float4 v";
    // The first two cases change the precision of a varying, without and with a location, and the
    // third that of a plain uniform. The others change a block: its precision, the number of its
    // members, their order, a name and a type. Only the precision may differ there.
    const struct {
        std::string vertex, fragment;
        bool isLegal;
    } cases[] = {
        {out, "attribute mediump float4 v", true},
        {out + " location(3)", "attribute mediump float4 v location(3)", true},
        {"uniform float4 x\n" + out, "uniform mediump float4 x\n" + in, false},
        {block(x + y) + out, block("mediump " + x + y) + in, true},
        {block(x) + out, block(x + y) + in, false},
        {block(x + y) + out, block("float4 y offset(0) float4 x offset(16)") + in, false},
        {block(x + y) + out, block(x + " float4 z offset(16)") + in, false},
        {block(x + y) + out, block(x + " float3 y offset(16)") + in, false},
    };
    for (const uint32_t level : {0, 1, 2})
        for (const auto& [vertex, fragment, isLegal] : cases)
            EXPECT_EQ(link(level, vertex, fragment) == ztSTATUS_OK, isLegal)
                << "level " << level << ": " << vertex << " | " << fragment;
}

// The depth is computed from the position and then used for the colour too. So the position must
// stay readable after a register was taken for the depth, here without the prologue that some
// links add for it.
TEST(Roads, AFragmentKnowsItsPlaceWhileItWritesItsDepth) {
    const Texts texts = {R"(vertex
        attribute float4 a
        output float4 #Position = t1
        output float4 v = t2
        output float4 w = t3
        MOV t1, a
        MOV t2, a.wzyx
        MUL t3, a, a)",
                         R"(fragment
        attribute float4 #Position
        attribute float4 v
        attribute float4 w
        output float4 color location(0) = t1
        output float #Depth = t2
        MUL t2.x, #Position.x, 0.125
        ADD t3, #Position.zyxz, t2.x
        ADD t4, t3, v
        SUB t1, t4, w)"};
    // The inputs v and w are used with different signs, so a position that took the place of one
    // of them would change the colour.
    for (const Road& road : kRoads) {
        if (road.chip == "basic") continue;
        EXPECT_EQ(linksRight(texts, {.chip = road.chip,
                                     .level = road.level,
                                     .withoutFlags = ztLINK_POSITION_PROLOGUE}),
                  "")
            << "case " << road.name();
    }
}

// What a driver asks of the passes behind a link, for one link or for an application
TEST(Roads, TheFullLinkerDoesWhatItsDriverAsks) {
    // Has something for each of the flags below to change: a function that is called twice and may
    // be inlined, medium precision throughout, and products and fractions whose code depends on
    // how numbers are treated.
    const Texts texts = {R"(vertex
        attribute float4 a
        output float4 #Position = t1
        output float4 v = t2
        MOV t1, a
        MUL t2, a, a)",
                         R"(fragment
        attribute mediump float4 v
        uniform mediump float4 u
        output mediump float4 color location(0) = t1
        function twice(in t5, out t6) {
            MUL t7.mp, t5.mp, u
            FRAC t8.mp, t7.mp
            ADD t6.mp, t7.mp, t8.mp
            RET
        }
        MOV t5.mp, v
        CALL twice
        MOV t9.mp, t6.mp
        MOV t5.mp, u
        CALL twice
        SUB t10.mp, t6.mp, t9.mp
        SET.G b11.mp, t10.mp, u.x
        CMP.Z t1.mp, b11.mp, t10.mp
        CMP.NZ t1.mp, b11.mp, v)"};
    constexpr uint32_t kAlways = 3;
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    // Links the same texts with some flags turned round and returns the machine code of the
    // fragment. Each variant must still compute the right results, so a flag may change the code
    // but not what it does.
    const auto codeWith = [&](uint32_t changedFlags) {
        TZC_HW_CONFIG chip = useChip("full");
        setChipFeature(chip, TZC_HW_DUAL16, true);
        const uint32_t flags = useLevel(ztNURCG_FULL_LINKER) & ~ztLINK_POSITION_PROLOGUE;
        const LegacyProgram sources(texts);
        LegacyProgram linked(texts);
        // The exclusive or sets a flag that the level leaves out and clears one that it has, so
        // callers need not know which it is.
        EXPECT_EQ(linked.link(flags ^ changedFlags), ztSTATUS_OK);
        EXPECT_EQ(difference(sources, linked, {.runs = 2, .tolerance = {0.02f, 0.01f}}), "");
        // Only the usual link must run as dual-16; with a changed flag it is left open, as one of
        // them forbids it.
        EXPECT_TRUE(changedFlags || linked.state.hints->dual16Hint);
        // The bytes are copied into a string, as the linked program ends with this call while the
        // code is compared later.
        const auto code = LegacyDriver(linked, {}).hardware.codeOf(Hardware::kFragment).insts;
        return std::string(reinterpret_cast<const char*>(code.data()),
                           code.size() * sizeof code[0]);
    };
    const std::string usual = codeWith(0);
    // If the code stayed the same, the linker would have ignored the request. Results cannot show
    // that, since they are equal by design.
    for (const uint32_t flag : {ztLINK_NO_DUAL16, ztLINK_NO_INLINE, ztLINK_NO_DENORM_FLAG,
                                uint32_t{ztLINK_REDUCED_OPTIMIZE}})
        EXPECT_TRUE(codeWith(flag) != usual) << std::hex << flag;
    // Comes after the usual code was made, and the flags stay as they were. A difference can thus
    // only come from the entry in the list.
    const ListedApp app(tzc::kNoDual16RoundingApps);
    EXPECT_TRUE(codeWith(0) != usual);
}

// The decision is made when the fragment is linked alone. The pipeline must take it over, also
// from a stored stage, because its state has to fit code that already exists.
TEST(Roads, APipelineRunsAsManyPixelsToAThreadAsItsStageDidAlone) {
    const Texts texts = {
        "vertex\nattribute float4 a\noutput float4 gl_Position = t1\n"
        "output mediump float4 v = t2\nMOV t1, a\nMOV t2, a",
        "fragment\nattribute mediump float4 v\n"
        "output mediump float4 color location(0) = t1\nMUL t1.mp, v, v"};
    constexpr uint32_t kAlways = 3;
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    for (const uint32_t flag : {0u, ztLINK_NO_DUAL16}) {
        for (const bool reloadsStages : {false, true}) {
            TZC_HW_CONFIG chip = useChip("full");
            setChipFeature(chip, TZC_HW_DUAL16, true);
            const uint32_t flags = useLevel(ztNURCG_FULL_LINKER) & ~ztLINK_POSITION_PROLOGUE;
            LegacyProgram linked(texts);
            ASSERT_EQ(linked.linkAsPipeline(flags | flag, reloadsStages), ztSTATUS_OK);
            // The flag is either 0 or the one that forbids dual-16, so its negation is just the
            // hint that is expected.
            EXPECT_EQ(linked.state.hints->dual16Hint, !flag) << reloadsStages;
        }
    }
}

// The vertex number goes into x and z of the position and the instance number into y and w. A
// missing one, or an exchange of the two, would move the vertices.
TEST(Roads, TheFullLinkerHasTheChipFillTheIdsOfValidatedCodeToo) {
    const Texts texts = {R"(vertex
        attribute float4 a
        attribute int gl_VertexID
        attribute int gl_InstanceID
        output float4 gl_Position = t1
        I2F t2.x, gl_VertexID.x
        I2F t2.y, gl_InstanceID.x
        ADD t1, a, t2.xyxy)",
                         "fragment\n output float4 color location(0) = t1\n MOV t1, 1.0"};
    for (const char* chip : {"full", "small", "unified"})
        for (const bool isPipeline : {false, true})
            EXPECT_EQ(
                linksRight(texts,
                           {.chip = chip, .withFlags = ztLINK_VALIDATED, .isPipeline = isPipeline}),
                "")
                << chip << isPipeline;
}

// The array has 30 elements but a stage gets only 24 constant registers, so it must move to
// memory. The index is at most 15, so all its reads are in range.
TEST(Roads, WhatMovesToMemoryNeedsNoRegisterInAValidatedProgramEither) {
    const std::string vertex = R"(vertex
        attribute float4 a
        uniform int k
        uniform float4 table[30]
        output float4 gl_Position = t1
        AND_BITWISE i2.x, k, 15
        ADD t1, a, table[i2.x])";
    for (const char* chip : {"full", "unified"}) {
        ztHW_CAPS caps = useChip(chip).caps;
        std::ranges::fill(caps.stageConstRegCount, 24);
        // The changed capabilities take the place of those that the named chip has just set, so
        // the order of these calls matters.
        useCaps(caps);
        for (const uint32_t level : {ztNURCG_NUR, ztNURCG_FULL_LINKER})
            for (const uint32_t flags : {0u, uint32_t{ztLINK_VALIDATED}})
                EXPECT_EQ(linksRight({vertex, "fragment\n output float4 color = t1\n MOV t1, 1.0"},
                                     {.chip = "", .level = level, .withFlags = flags}),
                          "")
                    << chip << level << flags;
    }
}

// The driver computes the differences, each of which takes a register that the table may need.
TEST(Roads, WhatTheDriverComputesFromMovesToMemoryToo) {
    // Again 24 registers, but now arrays of lengths around that limit. Those of 20 to 24 elements
    // would fit alone, and 25 would not.
    ztHW_CAPS caps = useChip("full").caps;
    std::ranges::fill(caps.stageConstRegCount, 24);
    useCaps(caps);
    for (uint32_t length = 20; length <= 25; ++length) {
        // Both differences use nothing but the array, so they can be computed before the shader
        // runs. With 22 elements and two results all 24 registers are taken, and with 23 there is
        // one too many, even if nothing else needs any.
        const std::string vertex = "vertex\n uniform float4 table[" + std::to_string(length) + R"(]
            attribute float4 a
            attribute int k
            output float4 gl_Position = t1
            SUB t3, table[0], table[2]
            SUB t4, table[3], table[1]
            MUL t3, t3, a
            MUL t4, t4, a
            ADD t3, t3, t4
            AND_BITWISE i2.x, k, 15
            ADD t1, t3, table[i2.x])";
        for (const uint32_t level : {ztNURCG_NUR, ztNURCG_FULL_LINKER})
            EXPECT_EQ(linksRight({vertex, "fragment\n output float4 color = t1\n MOV t1, 1.0"},
                                 {.chip = "", .level = level}),
                      "")
                << level << ' ' << length;
    }
}

// Bit by bit they are denormal numbers, which no load of floats keeps here.
TEST(Roads, SmallIntegersLieBesideFloatsInABlock) {
    // The same attribute serves as position and as varying, so the fragment has some floats to
    // multiply with the power.
    const std::string vertex =
        "vertex\n attribute float4 a\n output float4 #Position = t1\n"
        "output float4 v location(0) = t2\n MOV t1, a\n MOV t2, a";
    // The two loads are neighbours, at bytes 0 and 4, and could be joined into one. A count such
    // as 3 must still arrive with its exact bits, though its neighbour is a float.
    const std::string fragment =
        "fragment\n attribute float4 v location(0)\n output float4 color location(0) = t1\n"
        "uniformblock Light size(16) { float power offset(0)  int count offset(4) }\n"
        "LOAD t2.x, Light.x, 0u\n LOAD i3.x, Light.x, 4u\n I2F t4.x, i3.x\n"
        "MUL t1, v, t2.x\n ADD t1, t1, t4.x";
    for (const uint32_t level : {0, 1, 2})
        for (const bool isPipeline : {false, true})
            EXPECT_EQ(
                legacyLinksRight({vertex, fragment}, {.level = level, .isPipeline = isPipeline}),
                "")
                << level << isPipeline;
}

// The uniform has full precision in the vertex stage and medium precision in the fragment.
// Otherwise such a program does not link, as the test of the interface shows, so the list must
// make an exception.
TEST(Roads, AListedApplicationGivesAUniformTwoPrecisions) {
    for (const bool isListed : {false, true}) {
        // Lets the entry exist only in the second round, and for as long as the link of that round
        // runs.
        std::optional<ListedApp> app;
        if (isListed) app.emplace(tzc::kAnyUniformPrecisionApps);
        const std::string verdict = linksRight(
            {"vertex\nattribute float4 a\nuniform float4 x\noutput float4 #Position = t1\n"
             "MUL t1, a, x",
             "fragment\nuniform mediump float4 x\noutput float4 color location(0) = t1\n"
             "MOV t1, x"},
            {.chip = "full", .level = ztNURCG_FULL_LINKER});
        // Holds in both directions: the program must fail without the entry and give the right
        // results with it.
        EXPECT_EQ(verdict.empty(), isListed) << verdict;
    }
}

// The driver knows the uniforms with the answers by their records alone.
TEST(Roads, ATextureTellsItsSizeAndItsLevels) {
    // Elements 2 and 1 of the array are asked about, not the first, so their answers must be found
    // at an offset. The second sampler declared also keeps a single record from serving every
    // query.
    for (const char* query : {"GET_SAMPLER_LBS i2, map", "GET_SAMPLER_LBS i2, maps[2]",
                              "GET_SAMPLER_LMM i2, map", "GET_SAMPLER_LMM i2, maps[1]"})
        EXPECT_EQ(legacyLinksRight({"vertex\n attribute float4 a\n"
                                    "output float4 gl_Position = t1\n MOV t1, a",
                                    std::string("fragment\n uniform sampler2D map\n"
                                                "uniform sampler2D maps[3]\n"
                                                "output float4 color location(0) = t1\n ") +
                                        query + "\n I2F t1, i2.xyyy"}),
                  "")
            << query;
}

}  // namespace
