/*
 * Checks the def-use analysis and the liveness sets against a naive solver on 300 random shaders,
 * one per seed. The two sides share no numbering, so definitions are first turned into triples of
 * instruction, register and channel. The sets at the borders of each block are compared before the
 * links of the usages, so a wrong set shows up with its block.
 */
#include "analysis/def_use.h"

#include <gmock/gmock.h>

#include "analysis/naive_def_use.h"

using namespace tzc;
using Defs = NaiveDefUse::Defs;

namespace {

Defs toDefs(const TZC_DU_INFO& du, const TZC_BIT_VECTOR& set) {
    Defs defs;
    for (const int32_t index : SetBits(set)) {
        const TZC_DU_DEF* def = defAt(&du, static_cast<uint32_t>(index));
        defs.insert({def->inst, def->reg, def->channel});
    }
    return defs;
}

// The set drops equal triples, so it is smaller than the list of links when one definition is
// linked twice.
Defs toDefs(const TZC_DU_INFO& du, const TZC_DU_USAGE* usage) {
    Defs defs;
    for (const uint32_t index : defIndexesOf(usage)) {
        const TZC_DU_DEF* def = defAt(&du, index);
        defs.insert({def->inst, def->reg, def->channel});
    }
    EXPECT_EQ(defs.size(), defIndexesOf(usage).size()) << "linked twice";
    return defs;
}

TEST(DefUse, AgreesWithNaiveSolver) {
    for (uint32_t seed = 0; seed < 300; ++seed) {
        const std::string text = randomDefUseShader(seed);
        SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + text);
        DefUseGraphs graphs(text);
        ASSERT_EQ(graphs.buildAll(), TZC_OK);
        const NaiveDefUse naive(graphs);
        const TZC_DU_INFO& du = graphs.du;
        for (const auto* node : callNodesOf(&graphs.callGraph)) {
            for (const TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) {
                SCOPED_TRACE("block " + std::to_string(block->globalId));
                const TZC_BB_FLOW* reach = flowOf(&du.reachingDefs, block);
                // Liveness also holds definitions, not registers, so its bits go through the same
                // table as those of the reaching sets.
                const TZC_BB_FLOW* live = flowOf(&graphs.lv.flow, block);
                ASSERT_EQ(toDefs(du, reach->in), naive.reachIn.at(block));
                ASSERT_EQ(toDefs(du, reach->out), naive.reachOut.at(block));
                ASSERT_EQ(toDefs(du, live->out), naive.liveOut.at(block));
                ASSERT_EQ(toDefs(du, live->in), naive.liveIn.at(block));
            }
        }
        Defs outputs;
        for (uint32_t index = 0; index < usageCount(&du); ++index) {
            const TZC_DU_USAGE* usage = usageAt(&du, index);
            const Defs defs = toDefs(du, usage);
            // These usages have no instruction to ask the naive solver about, so their definitions
            // are pooled and compared once per shader.
            if (usage->inst == OUTPUT_USAGE_INST) {
                outputs.insert(defs.begin(), defs.end());
            } else {
                ASSERT_EQ(defs, naive.readBy(usage->inst, usage->operand));
            }
        }
        ASSERT_EQ(outputs, naive.outputsAtEnd());
    }
}

}  // namespace
