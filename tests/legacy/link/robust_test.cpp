// Robust access through the legacy links: the driver puts bounds behind each block's address, and
// the code skips what lies outside them.
#include <gtest/gtest.h>

#include "legacy/link/random_programs.h"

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

const Memory kBefore = {{"table", {1, 2, 3, 4}},
                        {"data", {11, 12, 13, 14}},
                        {"counts", {21, 22, 23, 24}},
                        {"seen", {9, 9, 9, 9, 9}}};

Memory expectedAt(uint32_t at) {
    Memory memory = kBefore;
    memory["seen"] = {0, 0, 0, 16, 9};
    if (at >= 16) return memory;
    const uint32_t word = at / 4;
    memory["seen"] = {11 + word, 1 + word, 21 + word, 16, 9};
    memory["data"][word] = 77;
    memory["counts"][word] += 5;
    return memory;
}

void expectChecked(const LegacyProgram& program) {
    for (const uint32_t at : {0u, 12u, 16u, 4096u, -4u}) {
        EvalInput input = {.values = {{"at", {at}}, {"near", {77}}}};
        input.memory.insert(kBefore.begin(), kBefore.end());
        LegacyDriver driver(program, input);
        try {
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
        ASSERT_EQ(found, expectedAt(at)) << "at " << at << "\n" << program.listing();
    }
}

TEST(LegacyRobustAccess, SkipsWhatLiesOutsideABlock) {
    const std::string compute = "compute layout(1, 1, 1, 1)" + kAccesses;
    const std::string vertex =
        "vertex\n output float4 gl_Position = t1" + kAccesses + "MOV t1, 1.0";
    const std::string fragment = "fragment\n output float4 color = t1 location(0)\n MOV t1, 1.0";
    std::vector<Road> roads = kRoads;
    for (const Road& road : kRoads) roads.push_back({road.chip + kChecksBounds, road.level});
    for (const Road& road : roads) {
        if (!road.hasKernels() || road.level == ztNURCG_LEGACY) continue;
        SCOPED_TRACE(road.name());
        useChip(road.chip);
        const uint32_t flags = useLevel(road.level) | ztLINK_ROBUST_ACCESS;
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

}  // namespace
