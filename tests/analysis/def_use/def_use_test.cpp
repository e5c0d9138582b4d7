/*
 * Checks the def-use analysis and the liveness built on it, first against a naive solver on random
 * shaders and then on short hand-written ones whose expected links are spelled out. The helpers at
 * the top turn definition indexes into sets of instruction, register and channel, so that results
 * compare without regard to numbering, and they check links and webs for consistency from the
 * finished tables. A test makes its graphs from shader text, sets ties or chip features if it
 * needs them, calls buildAll() and then looks up definitions and usages by instruction. Ties that
 * are set after a build count from the next build on.
 */
#include "analysis/def_use/def_use.h"

#include <gmock/gmock.h>

#include "analysis/def_use/naive.h"
#include "bed/chip.h"
#include "bed/seeds.h"
#include "nur/code/vision.h"

using namespace tzc;
using Defs = NaiveDefUse::Defs;

namespace {

// The naive solver has no index numbers, so an entry is named by its instruction, register and
// channel.
Defs toDefs(const TZC_DU_INFO& du, const TZC_BIT_VECTOR& set) {
    Defs defs;
    for (const int32_t index : SetBits(set)) {
        const TZC_DU_DEF* def = defAt(&du, static_cast<uint32_t>(index));
        defs.insert({def->inst, def->reg, def->channel});
    }
    return defs;
}

Defs toDefs(const TZC_DU_INFO& du, const TZC_DU_USAGE* usage) {
    Defs defs;
    for (const uint32_t index : defIndexesOf(usage)) {
        const TZC_DU_DEF* def = defAt(&du, index);
        defs.insert({def->inst, def->reg, def->channel});
    }
    // The set drops duplicates. Fewer entries than in the list mean that one definition is linked
    // more than once, or that two table entries describe the same write.
    EXPECT_EQ(defs.size(), defIndexesOf(usage).size()) << "linked twice";
    return defs;
}

// Every link is there from both ends.
void expectSymmetricLinks(const TZC_DU_INFO& du) {
    // The first loop proves that the links of the definitions are known to the usages, and equal
    // totals then rule out a gap the other way. If a usage names two definitions and just one of
    // them names the usage, the counts are 1 and 2.
    size_t fromDefs = 0;
    for (uint32_t index = 0; index < defCount(&du); ++index) {
        for (const TZC_DU_USAGE* usage : usagesOf(&du, defAt(&du, index))) {
            EXPECT_THAT(defIndexesOf(usage), testing::Contains(index));
            ++fromDefs;
        }
    }
    size_t fromUsages = 0;
    for (uint32_t index = 0; index < usageCount(&du); ++index) {
        fromUsages += defIndexesOf(usageAt(&du, index)).size();
    }
    EXPECT_EQ(fromDefs, fromUsages);
}

// Two definitions share a web when a way of links and instructions leads from one to the other, and
// only then.
void expectClosedWebs(const TZC_DU_INFO& du) {
    // The graph is made anew from instructions and links, apart from the web fields that it is to
    // check. Edges go both ways, so a search from any member finds the whole group.
    std::vector<std::vector<uint32_t>> neighbours(defCount(&du));
    const auto connect = [&](uint32_t a, uint32_t b) {
        neighbours[a].push_back(b);
        neighbours[b].push_back(a);
    };
    // For an input the register number is cast to a pointer to serve as the key. It is compared,
    // not dereferenced.
    std::map<const NUR_Inst*, uint32_t> firstOfInst;
    for (uint32_t index = 0; index < defCount(&du); ++index) {
        const TZC_DU_DEF* def = defAt(&du, index);
        // An input is no instruction: only the channels of one register belong together.
        const auto* key = def->inst == INPUT_DEF_INST
                              ? reinterpret_cast<const NUR_Inst*>(uintptr_t{def->reg})
                              : def->inst;
        // try_emplace() keeps the index stored first for a key, so later definitions of an
        // instruction are joined to its first one. The first is joined to itself, which the search
        // below skips as seen.
        connect(index, firstOfInst.try_emplace(key, index).first->second);
    }
    for (uint32_t index = 0; index < usageCount(&du); ++index) {
        const TZC_DU_USAGE* usage = usageAt(&du, index);
        const auto defs = defIndexesOf(usage);
        for (const uint32_t def : defs) {
            // A star around the first definition is enough to connect them: 4, 7 and 9 give the
            // edges 4-4, 7-4 and 9-4. An empty list does not enter the loop, so defs[0] exists
            // here.
            connect(def, defs[0]);
            EXPECT_EQ(usage->web, defAt(&du, def)->web);
        }
        EXPECT_EQ(usage->web == NUR_NONE, defs.empty());
    }

    std::set<uint32_t> webs;
    std::vector<bool> isSeen(defCount(&du));
    for (uint32_t start = 0; start < defCount(&du); ++start) {
        if (isSeen[start]) continue;
        const uint32_t webIndex = defAt(&du, start)->web;
        // An unseen definition starts a group that no earlier group is connected to, so its web
        // index has to be new.
        EXPECT_TRUE(webs.insert(webIndex).second) << "two groups share web " << webIndex;
        std::vector<uint32_t> group = {start};
        isSeen[start] = true;
        uint32_t channels = 0;
        // The group grows while it is walked. The loop goes by index because push_back() may move
        // the elements and invalidate iterators.
        for (size_t i = 0; i < group.size(); ++i) {
            channels |= 1 << defAt(&du, group[i])->channel;
            for (const uint32_t next : neighbours[group[i]]) {
                if (isSeen[next]) continue;
                isSeen[next] = true;
                group.push_back(next);
            }
        }
        // The web's own chain, count and channel mask have to agree with the group that the search
        // found.
        const TZC_DU_WEB* web = webAt(&du, webIndex);
        std::vector<uint32_t> chain;
        const auto defs = defsOf(&du, web);
        for (auto def = defs.begin(); def != defs.end(); ++def) chain.push_back(def.index());
        EXPECT_THAT(chain, testing::UnorderedElementsAreArray(group));
        EXPECT_EQ(web->defCount, group.size());
        EXPECT_EQ(web->channelMask, channels);
    }
}

// Nothing comes behind the call of a function that cannot return, which the naive solver ignores.
bool canAllReturn(const TZC_CALL_GRAPH* callGraph) {
    // Holds the blocks that control can get to from the entry of their function. A function
    // returns once its exit block is in here, and a block with a call passes control on just when
    // the callee returns. A function that calls itself on every path therefore stays without an
    // exit.
    std::set<const TZC_BASIC_BLOCK*> reached;
    const auto returns = [&](const TZC_CALL_GRAPH_NODE* node) {
        return reached.contains(exitBlock(&node->cfg));
    };
    for (const auto* node : callNodesOf(callGraph)) reached.insert(entryBlock(&node->cfg));
    // std::exchange() stores the new size and yields the old one, so the rounds go on until one of
    // them adds nothing.
    for (size_t before = 0; std::exchange(before, reached.size()) != reached.size();) {
        // A copy is walked because the body inserts into the set.
        for (const TZC_BASIC_BLOCK* block : std::set(reached)) {
            const bool isCall = block->first && block->first->opcode == NUR_OP_CALL;
            if (isCall && !returns(calleeNode(block->first))) continue;
            for (const auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) reached.insert(next);
        }
    }
    return std::ranges::all_of(callNodesOf(callGraph), returns);
}

TEST(DefUse, AgreesWithNaiveSolver) {
    for (uint32_t seed : seeds(300)) {
        const std::string text = randomDefUseShader(seed);
        SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + text);
        DefUseGraphs graphs(text);
        ASSERT_EQ(graphs.buildAll(), TZC_OK);
        const NaiveDefUse naive(graphs);
        const TZC_DU_INFO& du = graphs.du;
        const bool hasCalls = tzcDG_GetNodeCount(&graphs.callGraph.graph) > 1;
        // Where this is false, the full reaching sets are not compared, but the links of the
        // single usages still are.
        const bool returns = !hasCalls || canAllReturn(&graphs.callGraph);
        for (const auto* node : callNodesOf(&graphs.callGraph)) {
            for (const TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) {
                SCOPED_TRACE("block " + std::to_string(block->globalId));
                const TZC_BB_FLOW* reach = flowOf(&du.reachingDefs, block);
                const TZC_BB_FLOW* live = flowOf(&graphs.lv.flow, block);
                // The full sets do not pair returns with calls.
                const auto holds = [&](const TZC_BIT_VECTOR& set, const Defs& defs) {
                    // Both sides are ordered, as std::ranges::includes() requires. With calls the
                    // full sets may hold more, such as a definition that enters a callee at one
                    // call and leaves it at the return to another, so it is enough that they
                    // contain the naive ones.
                    return hasCalls ? std::ranges::includes(toDefs(du, set), defs)
                                    : toDefs(du, set) == defs;
                };
                ASSERT_TRUE(!returns || holds(reach->in, naive.reachIn.at(block)));
                ASSERT_TRUE(!returns || holds(reach->out, naive.reachOut.at(block)));
                // The full live sets are compared just for shaders without calls, where holds()
                // asks for equality.
                ASSERT_TRUE(hasCalls || holds(live->in, naive.liveIn.at(block)));
                ASSERT_TRUE(hasCalls || holds(live->out, naive.liveOut.at(block)));
                const auto listed = [&](const LiveDefs& set) {
                    Defs defs;
                    for (const uint32_t index : set)
                        defs.insert({defAt(&du, index)->inst, defAt(&du, index)->reg,
                                     defAt(&du, index)->channel});
                    return defs;
                };
                // Unlike the full sets, these lists have to match exactly with calls as well.
                ASSERT_EQ(listed(liveOut(&graphs.lv, block)), naive.liveOut.at(block));
                ASSERT_EQ(listed(liveIn(&graphs.lv, block)), naive.liveIn.at(block));
                for (uint32_t index = 0; index < defCount(&du); ++index) {
                    const TZC_DU_DEF* def = defAt(&du, index);
                    ASSERT_EQ(
                        isLiveOut(&graphs.lv, block, index),
                        naive.liveOut.at(block).contains({def->inst, def->reg, def->channel}));
                }
            }
        }
        Defs outputs;
        for (uint32_t index = 0; index < usageCount(&du); ++index) {
            const TZC_DU_USAGE* usage = usageAt(&du, index);
            const Defs defs = toDefs(du, usage);
            if (usage->inst == OUTPUT_USAGE_INST) {
                // The naive solver gives the outputs at the end as one set, so the usages that
                // take them are gathered here and compared after the loop.
                outputs.insert(defs.begin(), defs.end());
            } else {
                ASSERT_EQ(defs, naive.readBy(usage->inst, usage->operand));
            }
        }
        ASSERT_EQ(outputs, naive.outputsAtEnd());
        expectSymmetricLinks(du);
        expectClosedWebs(du);
        // The EXPECT checks in the helpers do not leave the test, so this stops it at the first
        // seed that fails.
        ASSERT_FALSE(HasFailure());
    }
}

// The second call finds what the first one left: both definitions reach the sum in the callee.
TEST(DefUse, CalleeKeepsValueBetweenCalls) {
    DefUseGraphs graphs(
        "float global s;\nint global n;\nfloat out layout(location=0) o;\n" +
        mainOf("MOV n, 0\nCALL @acc\nMOV n, 1\nCALL @acc\nMOV o, s\nRET") +
        "function @acc(void)() {\nJMPC.ne more, n, 0\nMOV s, 1.0\nRET\nLABEL more:\n"
        "ADD s, s, 2.0\nRET\n}\n");
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    // At run time the first call stores 1.0 and the second adds 2.0 to it. The analysis does not
    // evaluate n, so a way that adds in both calls counts too, and the sum's own definition
    // reaches its operand.
    NUR_Inst* sum = graphs.inst(NUR_OP_ADD, 0, "acc");
    const uint32_t usage = findUsage(&graphs.du, sum, sum->src[0], 0);
    ASSERT_NE(usage, NUR_NONE);
    const uint32_t s = graphs.reg("s");
    EXPECT_EQ(toDefs(graphs.du, usageAt(&graphs.du, usage)),
              (Defs{{graphs.inst(NUR_OP_MOV, 0, "acc"), s, 0}, {sum, s, 0}}));
}

// An EMIT takes the outputs written before it, and the end of the shader what is left.
TEST(DefUse, EmitTakesOutputs) {
    DefUseGraphs graphs("vec4 out layout(location=0) o;\nvec4 global a;\n" +
                        mainOf("MOV o, a\nEMIT0\nMOV o.x, a\nEMIT0\nMOV o.yz, a\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    const uint32_t o = graphs.reg("o");
    const auto outputsOf = [&](NUR_Inst* inst) {
        // An instruction without such a usage takes no outputs, which compares as an empty set.
        const uint32_t usage = findUsage(&graphs.du, inst, outputOperand(o), 0);
        return usage == NUR_NONE ? Defs{} : toDefs(graphs.du, usageAt(&graphs.du, usage));
    };
    const NUR_Inst* moves[] = {graphs.inst(NUR_OP_MOV, 0), graphs.inst(NUR_OP_MOV, 1),
                               graphs.inst(NUR_OP_MOV, 2)};
    EXPECT_EQ(outputsOf(graphs.inst(NUR_OP_EMIT0, 0)),
              (Defs{{moves[0], o, 0}, {moves[0], o, 1}, {moves[0], o, 2}, {moves[0], o, 3}}));
    // The first EMIT0 has used up all four channels, so y, z and w of the first MOV do not come
    // again.
    EXPECT_EQ(outputsOf(graphs.inst(NUR_OP_EMIT0, 1)), (Defs{{moves[1], o, 0}}));
    EXPECT_EQ(outputsOf(OUTPUT_USAGE_INST), (Defs{{moves[2], o, 1}, {moves[2], o, 2}}));
}

// An output that nothing takes is none.
TEST(DefUse, OverwrittenOutputIsNone) {
    DefUseGraphs graphs("vec4 out layout(location=0) o;\nvec4 global a;\n" +
                        mainOf("MOV o, a\nMOV o, a.yyyy\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    // The z of the first MOV is overwritten before anything takes it, so its flags stay 0. The
    // second one's z lasts until the end.
    for (int i = 0; i < 2; ++i) {
        const uint32_t def = findDef(&graphs.du, graphs.inst(NUR_OP_MOV, i), graphs.reg("o"), 2);
        EXPECT_EQ(defAt(&graphs.du, def)->flags, i ? uint32_t{TZC_DEF_OUTPUT} : 0);
    }
}

// A vision instruction writes the bins that its modifier names, and only an equal one all of them.
TEST(DefUse, VisionWritesOverwriteTheirOwnBins) {
    const auto write = [](uint32_t startBin, uint32_t endBin) {
        // The modifier goes into the text as the number that its bits form, so VxModifier has to
        // be 32 bits wide for the cast to compile.
        const VxModifier modifier = {.endBin = endBin, .startBin = startBin};
        return "VX_ABSDIFF x, y, y, <ZemiModifier>" +
               std::to_string(std::bit_cast<uint32_t>(modifier)) + "\n";
    };
    // The first write covers bins 0 to 15. A second one of 0 to 15 replaces it and reaches the
    // read alone. With 1 to 15, bin 0 is left from the first, so both definitions reach the read,
    // and 0 to 7 leaves the upper bins in the same way.
    for (const auto& [startBin, endBin, isWhole] :
         {std::tuple{0, 15, true}, {0, 7, false}, {1, 15, false}}) {
        DefUseGraphs graphs("ivec4 out layout(location=0) o;\nivec4 global x;\nivec4 global y;\n" +
                            mainOf(write(0, 15) + write(startBin, endBin) + "MOV o.x, x\nRET"));
        ASSERT_EQ(graphs.buildAll(), TZC_OK);
        NUR_Inst* read = graphs.inst(NUR_OP_MOV);
        const uint32_t usage = findUsage(&graphs.du, read, read->src[0], 0);
        const uint32_t x = graphs.reg("x");
        Defs expected = {{graphs.inst(NUR_OP_VX_ABSDIFF, 1), x, 0}};
        if (!isWhole) expected.insert({graphs.inst(NUR_OP_VX_ABSDIFF, 0), x, 0});
        EXPECT_EQ(toDefs(graphs.du, usageAt(&graphs.du, usage)), expected);
    }
}

// Some leave a part of their own bins as it was, whichever they write.
TEST(DefUse, VisionSumsKeepWhatTheyAddTo) {
    for (const std::string sum : {"VX_SELECTADD", "VX_INDEXADD"}) {
        DefUseGraphs graphs("ivec4 out layout(location=0) o;\nivec4 global x;\nivec4 global y;\n" +
                            mainOf("VX_IADD x, y, y, y, <ZemiModifier>0xf00\n" + sum +
                                   " x, y, y, y, <ZemiModifier>0xf00\nMOV o.x, x\nRET"));
        ASSERT_EQ(graphs.buildAll(), TZC_OK);
        NUR_Inst* read = graphs.inst(NUR_OP_MOV);
        const uint32_t usage = findUsage(&graphs.du, read, read->src[0], 0);
        // The two instructions have equal modifiers, so by bins alone the second would replace the
        // first. Two definitions show that the first one lives on.
        EXPECT_EQ(toDefs(graphs.du, usageAt(&graphs.du, usage)).size(), 2) << sum;
    }
}

// A driver ties instructions whose results must come to one register.
TEST(DefUse, TiedInstructionsShareAWeb) {
    DefUseGraphs graphs("vec4 out layout(location=0) o;\nvec4 global x;\nvec4 global y;\n" +
                        mainOf("MOV x, y\nADD o, x, y\nMUL x, y, y\nSUB o, x, o\n"
                               "MAD x, y, y, y\nADD o, x, o\nRET"));
    // Looks into du at the time of the call, so it gives the webs of the latest build.
    const auto webOf = [&](uint32_t opcode) {
        return defAt(&graphs.du, findDef(&graphs.du, graphs.inst(opcode), graphs.reg("x"), 0))->web;
    };
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    // Each value of x is read before the next one is written, so without ties nothing links the
    // three definitions.
    EXPECT_NE(webOf(NUR_OP_MOV), webOf(NUR_OP_MAD));
    graphs.inst(NUR_OP_MOV)->tie = graphs.inst(NUR_OP_MAD)->tie = 3;
    graphs.inst(NUR_OP_MUL)->tie = 4;
    // Building again into the same du takes up the ties: the two with 3 are joined, and the one
    // with 4 stays apart.
    ASSERT_EQ(tzcNUR_BuildDefUsage(&graphs.callGraph, &graphs.du, 1, 1), TZC_OK);
    EXPECT_EQ(webOf(NUR_OP_MOV), webOf(NUR_OP_MAD));
    EXPECT_NE(webOf(NUR_OP_MUL), webOf(NUR_OP_MAD));
}

// On a chip that wants the two outputs that are emitted, by MOV and SUB, in one register. The
// driver ties the two between, which nobody reads.
struct TiedOutputs : DefUseGraphs {
    TiedOutputs()
        : DefUseGraphs("vec4 out layout(location=0) o;\nvec4 global x;\nvec4 global y;\n" +
                       mainOf("MOV o, x\nEMIT0\nADD o, x, x\nMUL o, x, x\nSUB o, x, x\nEMIT0\n"
                              "NOP\nABS y, x\nRET")) {
        // The base has parsed the shader and the members below are initialised when this body
        // runs. The shader keeps the address of request, which leads through system to chip, so
        // the object has to stay where it was made.
        setChipFeature(chip, TZC_HW_NO_GS_OUTPUT_MEM_OFFSETS, true);
        shader->compileParam = &request;
        shader->kind = NUR_SHADER_GEOMETRY;
        // This makes two webs to start from: MOV with SUB because of the chip, and ADD with MUL
        // because of the tie.
        inst(NUR_OP_ADD)->tie = inst(NUR_OP_MUL)->tie = 3;
    }
    // Counts the different webs among the four definitions of o.x. It needs a finished build.
    size_t webCount() const {
        std::set<uint32_t> webs;
        for (const uint32_t opcode : {NUR_OP_MOV, NUR_OP_ADD, NUR_OP_MUL, NUR_OP_SUB})
            webs.insert(defAt(&du, findDef(&du, inst(opcode), reg("o"), 0))->web);
        return webs.size();
    }

    TZC_HW_CONFIG chip = useChip();
    TZC_SYSTEM_CONTEXT system = {.hwConfig = &chip};
    TZC_COMPILE_PARAM request = {.systemContext = &system};
};

TEST(DefUse, WhatIsTiedInTwoWaysJoinsBothWebs) {
    TiedOutputs graphs;
    // MOV now belongs to SUB through the chip and to ADD and MUL through the tie, so one web is
    // left.
    graphs.inst(NUR_OP_MOV)->tie = 3;
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    EXPECT_EQ(graphs.webCount(), 1u);
}

TEST(DefUse, ANewDefinitionThatIsTiedInTwoWaysJoinsBothWebs) {
    TiedOutputs graphs;
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    // Starting from two webs shows that the join comes from the calls below.
    ASSERT_EQ(graphs.webCount(), 2u);
    // Both stand behind the last EMIT0, so they give a place for a definition and a reader without
    // coming between the four writes.
    NUR_Inst *added = graphs.inst(NUR_OP_NOP), *reader = graphs.inst(NUR_OP_ABS);
    // The tie is set before the definition is added, so that adding it can take the tie into
    // account.
    added->tie = 3;
    const uint32_t o = graphs.reg("o"), flags = TZC_DEF_OUTPUT;
    ASSERT_EQ(tzcDU_AddNewDef(&graphs.du, added, o, 1, NUR_ENABLE_X, kBothHalves, &flags, nullptr),
              TZC_OK);
    ASSERT_EQ(tzcDU_AddNewUsage(&graphs.du, added, reader, reader->src[0], 0, o, 1, NUR_ENABLE_X,
                                kBothHalves, nullptr),
              TZC_OK);
    EXPECT_EQ(graphs.webCount(), 1u);
}

// Its register comes with bits of the chip, which what the shader writes must not leave behind.
TEST(DefUse, TheSampleMaskStaysInOneWeb) {
    DefUseGraphs graphs("int out gl_SampleMask;\n" +
                        mainOf("OR_BITWISE gl_SampleMask, gl_SampleMask, 1\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    const uint32_t mask = graphs.reg("gl_SampleMask");
    const auto webOf = [&](const NUR_Inst* inst) {
        return defAt(&graphs.du, findDef(&graphs.du, inst, mask, 0))->web;
    };
    // The instruction reads one definition of the mask and writes another. By the links alone, as
    // expectClosedWebs() follows them, these would be two webs.
    EXPECT_EQ(webOf(HW_SPECIAL_DEF_INST), webOf(graphs.inst(NUR_OP_OR_BITWISE)));
}

TEST(DefUse, ShaderWithoutFunctions) {
    DefUseGraphs graphs("vec4 global v;");
    // Without functions there are no instructions to define anything, and the build still has to
    // succeed.
    EXPECT_EQ(graphs.buildAll(), 0u);
    EXPECT_EQ(defCount(&graphs.du), 0u);
}

}  // namespace
