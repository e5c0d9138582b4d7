// Robust access through the legacy links: the driver puts bounds behind each block's address, and
// the code skips what lies outside them.
#include <gtest/gtest.h>

#include "bed/refusal.h"
#include "hep_test.h"
#include "legacy/link/random_programs.h"
#include "legacy/shader/views.h"

namespace {

// Each access at `at` leaves its trace in a block. `near` lies where a packed uniform would.
const std::string kAccesses = R"(
    uniform uint at
    uniform uint near
    uniformblock table size(16) { uint4 entries offset(0) }
    storageblock data size(16)
    storageblock counts size(16)
    storageblock seen size(20)
    LOAD u2.x, data.x, at.x
    STORE1 u9.x, seen.x, u2.x
    ADD u3.x, table.x, at.x
    LOAD u4.x, u3.x, 0u
    ADD u5.x, seen.x, 4u
    STORE1 u9.x, u5.x, u4.x
    ADD u6.x, data.x, at.x
    STORE1 u9.x, u6.x, near.x
    ADD u7.x, counts.x, at.x
    ATOMADD u8.x, u7.x, 5u
    ADD u10.x, seen.x, 8u
    STORE1 u9.x, u10.x, u8.x
    ADD u11.x, seen.x, 12u
    STORE1 u9.x, u11.x, data.y
    )";

using Memory = std::map<std::string, std::vector<uint32_t>>;

// The words differ from block to block, so a load from the wrong one shows. The nines in seen tell
// a word that was never written from one that got a zero; no access stores to its fifth word,
// which has to stay 9.
const Memory kBefore = {{"table", {1, 2, 3, 4}},
                        {"data", {11, 12, 13, 14}},
                        {"counts", {21, 22, 23, 24}},
                        {"seen", {9, 9, 9, 9, 9}}};

// Works out by hand what kAccesses leaves behind. `at` is a byte offset into table, data and
// counts alike, each 16 bytes long. For 12 the word is 3: seen becomes 14, 4, 24, 16, 9, data[3]
// becomes 77 and counts[3] goes from 24 to 29.
Memory expectedAt(uint32_t at) {
    Memory memory = kBefore;
    // Outside the blocks the loads and the atomic give zero and the writes are dropped. The 16 is
    // data.y, the size of the block, which does not depend on `at`.
    memory["seen"] = {0, 0, 0, 16, 9};
    if (at >= 16) return memory;
    const uint32_t word = at / 4;
    memory["seen"] = {11 + word, 1 + word, 21 + word, 16, 9};
    memory["data"][word] = 77;
    memory["counts"][word] += 5;
    return memory;
}

void expectChecked(const LegacyProgram& program) {
    // The first and the last word of a block, the first byte past it, a place far behind it, and
    // -4u, which wraps the sum to the word just before the block and so tries the lower bound.
    for (const uint32_t at : {0u, 12u, 16u, 4096u, -4u}) {
        EvalInput input = {.values = {{"at", {at}}, {"near", {77}}}};
        input.memory.insert(kBefore.begin(), kBefore.end());
        // A new driver for every offset, because the accesses change data and counts and
        // expectedAt starts from kBefore.
        LegacyDriver driver(program, input);
        try {
            // One group of one invocation, or one vertex, so that the atomic adds its 5 just once.
            // Of a graphics program only the vertex stage runs, as the accesses are there.
            if (program.computes())
                driver.hardware.runGroup({0, 0, 0});
            else
                driver.hardware.runVertices({.vertices = {{}}});
        } catch (const McError& error) {
            FAIL() << "at " << at << ": " << error.what << "\n" << program.listing();
        }
        Memory found;
        for (const auto& [name, words] : driver.memory())
            for (const EvalWord& word : words) found[name].push_back(word.bits);
        // The maps are compared whole, so a block too many or of another length fails as well.
        ASSERT_EQ(found, expectedAt(at)) << "at " << at << "\n" << program.listing();
    }
}

TEST(LegacyRobustAccess, SkipsWhatLiesOutsideABlock) {
    const std::string compute = "compute layout(1, 1, 1, 1)" + kAccesses;
    const std::string vertex =
        "vertex\n output float4 gl_Position = t1" + kAccesses + "MOV t1, 1.0";
    const std::string fragment = "fragment\n output float4 color = t1 location(0)\n MOV t1, 1.0";
    std::vector<Road> roads = kRoads;
    // Every road comes a second time with kChecksBounds added to its chip. The loop reads kRoads
    // and not the growing vector, since push_back may move the elements it walks over.
    for (const Road& road : kRoads) roads.push_back({road.chip + kChecksBounds, road.level});
    for (const Road& road : roads) {
        if (!road.hasKernels() || road.level == ztNURCG_LEGACY) continue;
        SCOPED_TRACE(road.name());
        useChip(road.chip);
        const uint32_t flags = useLevel(road.level) | ztLINK_ROBUST_ACCESS;
        // The pair and the pipeline have the same text but shaders of their own, so that neither
        // link starts from what the other one left.
        LegacyProgram group({compute}), pair({vertex, fragment}), pipeline({vertex, fragment});
        ASSERT_EQ(group.link(flags), ztSTATUS_OK);
        expectChecked(group);
        ASSERT_EQ(pair.link(flags), ztSTATUS_OK);
        expectChecked(pair);
        if (road.chip.starts_with("small")) continue;  // it has no place for a fragment stage alone
        SCOPED_TRACE("as a pipeline");
        ASSERT_EQ(pipeline.linkAsPipeline(flags), ztSTATUS_OK);
        expectChecked(pipeline);
    }
}

// It fills one all the same, where an index may run from a wider uniform into its block.
TEST(LegacyRobustAccess, AnAddressHasBoundsOnlyWhereTheyAreAskedFor) {
    useChip("full");
    LegacyProgram program(
        {"vertex\n uniform float4 first\n uniformblock b size(16) { float4 a }\n"
         "output float4 gl_Position = t1\n LOAD t1, b.x, 0u\n ADD t1, t1, first"});
    ztSHADER* vertex = program.pointers()[0];
    const auto uniforms = tzc::uniformsOf(vertex);
    ztUNIFORM* address = uniforms.at(1);
    ASSERT_EQ(address->category, ztUNIFORM_BLOCK_ADDRESS);
    // Ties the third uniform to `first` by hand, from both sides, so that the parent's child lies
    // beyond the block's address at number 1. The link below does not ask for robust access, so
    // the address must keep its whole swizzle and get no flag.
    uniforms.at(0)->firstChild = 2;
    uniforms.at(2)->parent = 0;
    ASSERT_EQ(program.link(useLevel(ztNURCG_FULL_LINKER) | ztLINK_SEPARATE_STAGES), ztSTATUS_OK);
    EXPECT_EQ(address->swizzle, ztSL_SWIZZLE_XYZW);
    EXPECT_FALSE(address->flags & ztUNIFORM_FLAG_HAS_BOUNDS);
}

TEST(LegacyRobustAccess, ALaterLinkDecidesAnew) {
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program(
        {"vertex\n uniformblock b size(16) { float4 a offset(0) }\n"
         "output float4 gl_Position = t1\n LOAD t1, b.x, 0u"});
    const ztUNIFORM* address = tzc::uniformsOf(program.pointers()[0]).at(0);
    ASSERT_EQ(address->category, ztUNIFORM_BLOCK_ADDRESS);
    // On, off and on again with the same shader: a flag that stayed from the first round would
    // fail the second.
    for (const uint32_t robust : {ztLINK_ROBUST_ACCESS, 0u, ztLINK_ROBUST_ACCESS}) {
        ASSERT_EQ(program.linkAgain(flags | robust), ztSTATUS_OK);
        EXPECT_EQ(!!(address->flags & ztUNIFORM_FLAG_HAS_BOUNDS), !!robust);
    }
}

// The driver writes bounds for the one stage, and none for the other.
TEST(LegacyRobustAccess, IsForAllStagesOfAPipelineOrNone) {
    useChip("full");
    const std::string load = "\nuniformblock b size(16) { float4 a offset(0) }\nLOAD t1, b.x, 0u";
    LegacyProgram program({"vertex\n output float4 gl_Position = t1" + load,
                           "fragment\n output float4 color = t1 location(0)" + load});
    uint32_t flags = useLevel(ztNURCG_FULL_LINKER) | ztLINK_SEPARATE_STAGES;
    // The flags change between the rounds: the vertex stage is linked without robust access, the
    // fragment stage with it.
    for (ztSHADER* stage :
         {program.pointers()[ztHINTS_STAGE_VERTEX], program.pointers()[ztHINTS_STAGE_FRAGMENT]}) {
        LegacyProgram alone;
        ASSERT_EQ(ztLinkProgram(1, &stage, flags, nullptr, &alone.state), ztSTATUS_OK);
        flags |= ztLINK_ROBUST_ACCESS;
    }
    // Capturing has to begin before the call, which prints its report while it runs.
    hepTestCaptureConsole();
    EXPECT_EQ(ztLinkProgramPipeline(ztGRAPHICS_STAGE_COUNT, program.pointers().data(), nullptr),
              ztSTATUS_STAGES_NOT_LINKABLE);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_STAGES_NOT_LINKABLE,
                            "the fragment stage was linked with ztLINK_ROBUST_ACCESS"),
              "");
}

}  // namespace
