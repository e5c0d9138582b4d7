// What invocations tell each other: each is a subgroup of its own.
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"

using frontend::Stage;

namespace {

// Puts four expressions at a time into one ivec4 and compares it with what a subgroup of one gives
// for x = 5. Reductions return x itself, so subgroupAdd is 5 even though the workgroup has two
// invocations. Exclusive scans have nothing before them and return the neutral value: 0 for a sum,
// 1 for a product, INT32_MAX for a minimum. Only bit 0 of a ballot counts, so uvec4(3) has one bit
// and uvec4(2) answers 0.
TEST(Subgroups, HaveOneInvocationEach) {
    const std::pair<const char*, std::vector<int32_t>> cases[] = {
        {"int(subgroupElect()), int(subgroupAll(x > 6)), int(subgroupAny(x > 4)), "
         "int(subgroupAllEqual(x))",
         {1, 0, 1, 1}},
        {"subgroupAdd(x), subgroupInclusiveMul(x), subgroupExclusiveAdd(x), subgroupMin(x)",
         {5, 5, 0, 5}},
        {"subgroupExclusiveMul(x), subgroupExclusiveMin(x), subgroupExclusiveMax(x), "
         "subgroupExclusiveAnd(x)",
         {1, INT32_MAX, INT32_MIN, -1}},
        {"subgroupBroadcast(x, 0u), subgroupShuffle(x, 0u), subgroupShuffleUp(x, 0u), "
         "subgroupBroadcastFirst(x)",
         {5, 5, 5, 5}},
        {"int(subgroupBallot(x > 4).x), int(subgroupBallot(x > 6).x), "
         "int(subgroupBallotBitCount(uvec4(3))), int(subgroupInverseBallot(uvec4(2)))",
         {1, 0, 1, 0}},
        {"int(gl_SubgroupEqMask.x), int(gl_SubgroupGtMask.x), int(gl_SubgroupSize), "
         "int(gl_SubgroupInvocationID)",
         {1, 0, 1, 0}},
    };
    for (const auto& [code, expected] : cases) {
        SCOPED_TRACE(code);
        const std::string text = std::string(R"(
            #extension GL_KHR_shader_subgroup_vote : require
            #extension GL_KHR_shader_subgroup_arithmetic : require
            #extension GL_KHR_shader_subgroup_ballot : require
            #extension GL_KHR_shader_subgroup_shuffle : require
            #extension GL_KHR_shader_subgroup_shuffle_relative : require
            layout(local_size_x = 2) in;
            buffer Data { int x; ivec4 r; };
            void main() { subgroupBarrier(); r = ivec4()") +
                                 code + "); }";
        // x is word 0. An ivec4 is aligned to four words, so r begins at word 4 and the words
        // between are padding.
        const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}},
                                 .memory = {{"Data", {5, 0, 0, 0, 0, 0, 0, 0}}}};
        const EvalResult ran = runBothWays(translated(Stage::Compute, text), input);
        expectOnEachRoad(text, input, ran);
        // The error has been reported already, and there is no result to compare.
        if (!ran.error.empty()) continue;
        const std::vector<EvalWord>& words = ran.memory.at("Data");
        expectInts({words.begin() + 4, words.end()}, expected);
    }
}

}  // namespace
