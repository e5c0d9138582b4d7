// One program gives the same results down every road of a link: what the ztSL evaluator gives for
// the stages as they were written. It runs from its state alone.
#include <gtest/gtest.h>

#include <random>

#include "bed/option_word.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/link/random_programs.h"

namespace {

using Texts = std::vector<std::string>;

// The seed chooses the road, the flags that are left out, and the way to the state.
void expectRight(uint32_t count, bool computes,
                 const std::function<Texts(uint32_t seed, const Road&)>& make) {
    uint32_t tried = 0, refused = 0;
    for (uint32_t seed : seeds(count)) {
        std::mt19937 random(seed);
        Road road = kRoads[seed % kRoads.size()];
        while (computes && !road.hasKernels()) road = kRoads[random() % kRoads.size()];
        LegacySetup setup = {.chip = road.chip, .level = road.level};
        for (const uint32_t flag :
             {ztLINK_DEAD_CODE, ztLINK_LIVE_RANGES, uint32_t{ztLINK_OPTIMIZE}})
            if (random() % 8 == 0) setup.withoutFlags |= flag;
        // The new linker has no place for a fragment stage alone in small instruction states.
        setup.isPipeline =
            !computes && random() % 4 == 0 && !(road.chip == "small" && road.level == 2);
        setup.isReloaded = !setup.isPipeline && random() % 4 == 0;
        if (random() % 4 == 0) setup.withFlags = ztLINK_ROBUST_ACCESS;
        const std::string verdict = linksRight(make(seed, road), setup);

        // Code may be too long for a chip, and the older generator spills no register.
        // States that cannot be made for a kernel are a plain failure.
        const bool isKernel = verdict.find("[CL:SHADER") != std::string::npos;
        const bool lacksStates = road.chip == "small" && road.level == 2 &&
                                 verdict.starts_with(isKernel ? "status -1 \n" : "status -16 \n");
        const bool isTooLong = verdict.starts_with("status -1016 ") || lacksStates;
        const bool lacksRegisters = verdict.starts_with("status -16 ") && road.level < 2;
        ++tried;
        refused += isTooLong || lacksRegisters;
        EXPECT_TRUE(verdict.empty() || isTooLong || lacksRegisters)
            << "seed " << seed << ", " << road.name() << " without flags " << setup.withoutFlags
            << (setup.withFlags ? ", robust" : "") << (setup.isPipeline ? ", pipeline" : "")
            << (setup.isReloaded ? ", reloaded" : "") << ": " << verdict;
    }
    EXPECT_LE(refused, 3 + tried / 3);
    EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0);
}

TEST(Roads, RandomPairs) {
    expectRight(39, false, [](uint32_t seed, const Road& road) {
        return randomPair(seed, road, road.chip == "full" ? 50 : 16);
    });
}

TEST(Roads, RandomComputeShadersAndKernels) {
    expectRight(26, true, [](uint32_t seed, const Road& road) {
        const uint32_t type = seed / kRoads.size() % 2 ? ztSHADER_TYPE_CL : ztSHADER_TYPE_COMPUTE;
        return Texts{randomComputation(seed, road, type, road.chip == "small" ? 20 : 60)};
    });
}

// Of all sizes, some of them arrays, matrices, flat or unread; each counts towards the colour.
Texts randomVaryings(uint32_t seed, const Road& road) {
    std::mt19937 random(seed);
    const std::string head =
        road.chip == "basic" || random() % 2 ? " client(3) version(1, 1)\n" : "\n";
    std::string vertex = "vertex" + head + "attribute float4 unread\nattribute float4 a\n" +
                         "output float4 gl_Position = t1\nMOV t1, a\n";
    if (random() % 3 == 0) vertex += "output float gl_PointSize = t2\nMOV t2.x, a.y\n";
    std::vector<std::string> inputs;
    std::string code = "MOV t1, 0.0\n";
    uint32_t temp = 11, sum = 1;
    for (uint32_t count = 1 + random() % 7; count; --count) {
        const uint32_t size = 1 + random() % 4, shape = random() % 8, rows = shape < 2 ? 2 : 1;
        const std::string name = "v" + std::to_string(count);
        const std::string declared = (shape == 0 ? "matrix2x2" : "float" + std::to_string(size)) +
                                     " " + name + (shape == 1 ? "[2]" : "") +
                                     (random() % 4 ? "" : " flat");
        const std::string components = std::string("xyzw").substr(0, shape ? size : 2);
        vertex += "output " + replaced(declared, "float1", "float") + " location(" +
                  std::to_string(temp - 9) + ") = t" + std::to_string(temp) + "\n";
        const uint32_t use = random() % 6;
        if (use) inputs.push_back("attribute " + replaced(declared, "float1", "float") + "\n");
        for (uint32_t row = 0; row < rows; ++row, ++temp) {
            vertex += "MUL t" + std::to_string(temp) + "." + components + ", a.wzyx, " +
                      std::to_string(temp) + ".0\n";
            if (use < 2) continue;
            const std::string next = "t" + std::to_string(++sum);
            code += "ADD " + next + ", t" + std::to_string(sum - 1) + ".yzwx, " + name +
                    (rows > 1 ? "[" + std::to_string(row) + "]." : ".") + components + "\n";
        }
    }
    std::ranges::shuffle(inputs, random);
    std::string fragment = "fragment" + head;
    for (const std::string& input : inputs) fragment += input;
    fragment += head.size() > 1 ? "output float4 gl_Color" : "output float4 color location(0)";
    return {vertex, fragment + " = t" + std::to_string(sum) + "\n" + code};
}

TEST(Roads, EveryVaryingArrives) {
    expectRight(39, false, randomVaryings);
}

// With this option the code comes back from NUR with registers for temps.
TEST(Roads, TheOlderGeneratorTakesAllocatedRegisters) {
    setenv("TZC_OPTION", "-RA:on", true);
    for (uint32_t seed : seeds(10)) {
        const Road road = {std::array{"basic", "es3", "small", "unified", "full"}[seed % 5],
                           ztNURCG_NUR};
        const Texts texts = seed / 5 % 2 ? randomVaryings(seed, road) : randomPair(seed, road, 12);
        const std::string verdict = linksRight(texts, {.chip = road.chip, .level = road.level});
        EXPECT_TRUE(verdict.empty() || verdict.starts_with("status -1016 "))
            << "seed " << seed << ", " << road.name() << ": " << verdict;
    }
    unsetenv("TZC_OPTION");
}

// Varyings, temps and colours are halves; only the position and the depth have all their bits.
TEST(Roads, TheOlderGeneratorMakesDual16Code) {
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
    };
    constexpr uint32_t kAlways = 3;
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    for (const bool allocates : {false, true}) {
        if (allocates) setenv("TZC_OPTION", "-RA:on", true);
        for (const Road& road : kRoads) {
            if (road.level < allocates || road.level > 1 || !road.hasKernels()) continue;
            for (const char* body : bodies) {
                TZC_HW_CONFIG chip = useChip(road.chip);
                setChipFeature(chip, TZC_HW_DUAL16, true);
                const uint32_t flags = useLevel(road.level) & ~ztLINK_POSITION_PROLOGUE;
                const LegacyProgram sources({vertex, head + body});
                LegacyProgram linked({vertex, head + body});
                ASSERT_EQ(linked.link(flags), ztSTATUS_OK) << body;
                EXPECT_EQ(linked.state.hints->dual16Hint, !allocates);
                EXPECT_EQ(difference(sources, linked, {.runs = 4, .tolerance = {0.02f, 0.01f}}), "")
                    << road.name() << ": " << body;
            }
        }
    }
    unsetenv("TZC_OPTION");
}

TEST(Roads, AFragmentKnowsItsPlaceWhileItWritesItsDepth) {
    const Texts texts = {"vertex\n attribute float4 a\n output float4 #Position = t1\n MOV t1, a",
                         R"(fragment
        attribute float4 #Position
        output float4 color location(0) = t1
        output float #Depth = t2
        MUL t2.x, #Position.x, 0.125
        ADD t1, #Position.zyxz, t2.x)"};
    for (const Road& road : kRoads) {
        if (road.chip == "basic") continue;
        EXPECT_EQ(linksRight(texts, {.chip = road.chip,
                                     .level = road.level,
                                     .withoutFlags = ztLINK_POSITION_PROLOGUE}),
                  "")
            << "case " << road.name();
    }
}

}  // namespace
