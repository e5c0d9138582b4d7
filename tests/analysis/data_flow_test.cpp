/*
 * Runs the data flow solvers on a problem whose answer is already known: which blocks can run
 * before or after a block. Callbacks mark each block with its own number and spread the marks
 * along edges and calls, and the result is compared with the reach relation, which therefore has
 * to be built before solving. This is done with bit vectors from the back and with state vectors
 * in both directions. Two more tests cover the boundary of main and what happens to the sets when
 * they grow or the graph gains a block.
 */
#include "analysis/data_flow.h"

#include <gmock/gmock.h>

#include "analysis/random_flow.h"
#include "bed/seeds.h"

using namespace tzc;

namespace {

uint32_t doNothing(TZC_BV_DFA*, TZC_BB_FLOW*) {
    return 0;
}
// One bit per block, numbered across all functions, so that blocks of callees can be told apart
// from those of the caller.
uint32_t generateOwnId(TZC_BV_DFA*, TZC_BB_FLOW* flow) {
    tzcBV_SetBit(&flow->gen, flow->block->globalId);
    return 1;
}
// Entering the callee is part of running the call block, so what lies behind the callee's start
// joins the in set of the call.
uint32_t addWhatCalleeReaches(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return tzcBV_OrAssign(&flow->in, &flowOf(dfa, calleeNode(flow->block))->in);
}

// What can run after a block, found from the back. The forward solver has found the same before.
constexpr TZC_DFA_CALLBACKS kReachable = {generateOwnId,        doNothing,
                                          transferBackward,     combineBackward,
                                          addWhatCalleeReaches, combineCallersBackward};

TEST(DataFlow, BackwardAgreesWithForward) {
    for (uint32_t seed : seeds(300)) {
        const std::string text = randomShader(seed);
        FlowGraphs graphs(text);
        ASSERT_EQ(graphs.build(), TZC_OK);
        ASSERT_EQ(needReachRelation(&graphs.callGraph), TZC_OK);
        const uint32_t size = graphs.callGraph.nextBlockId;
        TZC_BV_DFA dfa{};
        ASSERT_EQ(tzcBVDFA_Initialize(&dfa, &graphs.callGraph, TZC_DFA_LIVENESS, size, graphs.mm(),
                                      &kReachable),
                  TZC_OK);
        ASSERT_EQ(tzcBVDFA_SolveBackward(&graphs.callGraph, &dfa, 1), TZC_OK);
        for (const auto* node : callNodesOf(&graphs.callGraph)) {
            for (const TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) {
                // Behind a call block's start lies what it calls, and the block itself.
                const TZC_BB_FLOW* flow = flowOf(&dfa, block);
                // What the callee runs is added to the in set of a call block, while its out set
                // has just what follows the call. The relation counts both as reachable, so in is
                // the one to compare.
                const bool isCall = calleeNode(block);
                for (uint32_t id = 0; id < size; ++id) {
                    // The in set also has the block's own bit from gen. The relation has it only
                    // if the block can run again, so this bit cannot be compared.
                    if (isCall && id == block->globalId) continue;
                    ASSERT_EQ(tzcBV_TestBit(isCall ? &flow->in : &flow->out, id),
                              tzcBV_TestBit(&block->globalReach.reachable, id))
                        << "seed " << seed << ", from " << block->globalId << " to " << id << "\n"
                        << text;
                }
            }
        }
        tzcBVDFA_Finalize(&dfa);
    }
}

// The same problem forward, with two states for each block.
TEST(DataFlow, StateVectorsAreSolvedAlike) {
    // Two states fit into one bit, so plane 0 is all there is to join.
    const auto orInto = [](TZC_STATE_VECTOR& to, const TZC_STATE_VECTOR& from) {
        return tzcBV_OrAssign(&to.planes[0], &from.planes[0]);
    };
    // Being static, it can be used by the lambdas below without a capture. With a capture they
    // could not turn into plain function pointers.
    static const auto add = orInto;
    const TZC_SV_DFA_CALLBACKS callbacks = {
        [](TZC_SV_DFA*, TZC_BB_STATE_FLOW* flow) -> uint32_t {
            tzcSV_SetState(&flow->gen, static_cast<int32_t>(flow->block->globalId), 1);
            return 1;
        },
        [](TZC_SV_DFA*, TZC_BB_STATE_FLOW*) -> uint32_t { return 0; },
        [](TZC_SV_DFA*, TZC_BB_STATE_FLOW* flow) -> uint32_t {
            // A single | is needed here: with || the second join would be skipped whenever the
            // first one changed something.
            return add(flow->out, flow->in) | add(flow->out, flow->gen);
        },
        [](TZC_SV_DFA* dfa, TZC_BB_STATE_FLOW* flow) {
            uint32_t changed = 0;
            for (const auto* before : predecessorsOf<TZC_BASIC_BLOCK>(flow->block)) {
                changed |= add(flow->in, flowOf(dfa, before)->out);
            }
            return changed;
        },
        [](TZC_SV_DFA* dfa, TZC_BB_STATE_FLOW* flow) -> uint32_t {
            return add(flow->out, flowOf(dfa, calleeNode(flow->block))->out);
        },
        [](TZC_SV_DFA* dfa, TZC_FUNC_STATE_FLOW* flow) {
            uint32_t changed = 0;
            forEachCallOf(flow->node, [&](const NUR_Inst* call) {
                // The callee starts after all that came before the call and after the call block
                // itself, hence in and gen. The out set would be wrong: it already contains the
                // callee's blocks, which would then seem to run before themselves.
                changed |= add(flow->in, flowOf(dfa, call->block)->in);
                changed |= add(flow->in, flowOf(dfa, call->block)->gen);
            });
            return changed;
        },
    };
    // And from the back: what can run after a block.
    const TZC_SV_DFA_CALLBACKS backward = {
        callbacks.genKill,
        callbacks.initBlock,
        [](TZC_SV_DFA*, TZC_BB_STATE_FLOW* flow) -> uint32_t {
            return add(flow->in, flow->out) | add(flow->in, flow->gen);
        },
        [](TZC_SV_DFA* dfa, TZC_BB_STATE_FLOW* flow) {
            uint32_t changed = 0;
            for (const auto* next : successorsOf<TZC_BASIC_BLOCK>(flow->block)) {
                changed |= add(flow->out, flowOf(dfa, next)->in);
            }
            return changed;
        },
        [](TZC_SV_DFA* dfa, TZC_BB_STATE_FLOW* flow) -> uint32_t {
            return add(flow->in, flowOf(dfa, calleeNode(flow->block))->in);
        },
        [](TZC_SV_DFA* dfa, TZC_FUNC_STATE_FLOW* flow) {
            uint32_t changed = 0;
            forEachCallOf(flow->node, [&](const NUR_Inst* call) {
                // What follows the call follows the end of the callee, so here the out set is
                // right.
                changed |= add(flow->out, flowOf(dfa, call->block)->out);
            });
            return changed;
        },
    };
    for (uint32_t seed : seeds(20)) {
        FlowGraphs graphs(randomShader(seed));
        ASSERT_EQ(graphs.build(), TZC_OK);
        ASSERT_EQ(needReachRelation(&graphs.callGraph), TZC_OK);
        TZC_SV_DFA dfa{};
        const uint32_t size = graphs.callGraph.nextBlockId;
        // Starts with room for one block and is enlarged before solving, so growing is tried along
        // the way. The forward run below gets its full size at once.
        ASSERT_EQ(tzcSVDFA_Initialize(&dfa, &graphs.callGraph, TZC_DFA_BLOCK_REACH, 1, 2,
                                      graphs.mm(), &backward),
                  TZC_OK);
        ASSERT_EQ(tzcSVDFA_UpdateFlowSize(&dfa, size), TZC_OK);
        ASSERT_EQ(tzcSVDFA_SolveBackward(&graphs.callGraph, &dfa, 1), TZC_OK);
        for (const auto* node : callNodesOf(&graphs.callGraph)) {
            for (const TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) {
                if (calleeNode(block)) continue;  // what it calls comes after it as well
                EXPECT_TRUE(tzcBV_Equal(&flowOf(&dfa, block)->out.planes[0],
                                        &block->globalReach.reachable));
            }
        }
        tzcSVDFA_Finalize(&dfa);
        // Cleared so that the second problem starts from an empty structure, as the first did.
        dfa = {};
        ASSERT_EQ(tzcSVDFA_Initialize(&dfa, &graphs.callGraph, TZC_DFA_BLOCK_REACH, size, 2,
                                      graphs.mm(), &callbacks),
                  TZC_OK);
        ASSERT_EQ(tzcSVDFA_SolveForward(&graphs.callGraph, &dfa, 1), TZC_OK);
        for (const auto* node : callNodesOf(&graphs.callGraph)) {
            for (const TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) {
                EXPECT_TRUE(
                    tzcBV_Equal(&flowOf(&dfa, block)->in.planes[0], &block->globalReach.reaching));
            }
        }
        tzcSVDFA_Finalize(&dfa);
    }
}

// What is there at the end of main stays, whoever calls main.
TEST(DataFlow, MainKeepsItsBoundary) {
    constexpr uint32_t kAtEnd = 0;
    constexpr uint32_t kBehindCall = 1;
    TZC_DFA_CALLBACKS callbacks = kReachable;
    callbacks.genKill = [](TZC_BV_DFA*, TZC_BB_FLOW* flow) -> uint32_t {
        // Blocks can be without instructions, so last may be null. The one NOP stands in @other,
        // behind its call of main.
        if (flow->block->last && flow->block->last->opcode == NUR_OP_NOP) {
            tzcBV_SetBit(&flow->gen, kBehindCall);
        }
        return 0;
    };
    callbacks.initBlock = [](TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) -> uint32_t {
        if (flow->block == exitBlock(&mainNode(dfa->dfa.callGraph)->cfg)) {
            tzcBV_SetBit(&flow->out, kAtEnd);
        }
        return 0;
    };
    FlowGraphs graphs(mainOf("RET") + "function @other(void)() {\n CALL @main\n NOP\n }\n");
    graphs.shader->flags |= NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS;
    ASSERT_EQ(graphs.build(), TZC_OK);
    ASSERT_EQ(needReachRelation(&graphs.callGraph), TZC_OK);
    for (const uint32_t isInterprocedural : {0, 1}) {
        TZC_BV_DFA dfa{};
        EXPECT_EQ(tzcBVDFA_Initialize(&dfa, &graphs.callGraph, TZC_DFA_LIVENESS, 2, graphs.mm(),
                                      &callbacks),
                  TZC_OK);
        ASSERT_EQ(tzcBVDFA_SolveBackward(&graphs.callGraph, &dfa, isInterprocedural), TZC_OK);
        const TZC_BB_FLOW* entry = flowOf(&dfa, entryBlock(graphs.cfg()));
        // The bit set at the end of main has to survive in both runs, so what callers bring is
        // joined to the boundary and does not replace it.
        EXPECT_TRUE(tzcBV_TestBit(&entry->in, kAtEnd));
        // The NOP's bit goes from its block to the out set of the call, from there to the end of
        // main and up to its entry. That path exists only if calls are followed.
        EXPECT_EQ(tzcBV_TestBit(&entry->in, kBehindCall), isInterprocedural);
        tzcBVDFA_Finalize(&dfa);
    }
}

TEST(DataFlow, SetsGrowAndNewBlocksHaveNone) {
    FlowGraphs graphs(mainOf("NOP\n RET"));
    ASSERT_EQ(graphs.build(), TZC_OK);
    ASSERT_EQ(needReachRelation(&graphs.callGraph), TZC_OK);
    TZC_BV_DFA dfa{};
    ASSERT_EQ(tzcBVDFA_Initialize(&dfa, &graphs.callGraph, TZC_DFA_REACHING_DEFS, 3, graphs.mm(),
                                  &kReachable),
              TZC_OK);
    ASSERT_EQ(tzcBVDFA_SolveBackward(&graphs.callGraph, &dfa, 1), TZC_OK);
    TZC_BASIC_BLOCK* entry = entryBlock(graphs.cfg());
    EXPECT_EQ(entry->flow, flowOf(&dfa, entry));

    TZC_BASIC_BLOCK* added;
    ASSERT_EQ(tzcCFG_InsertNewBBAfter(entry, NUR_OP_NOP, &added), TZC_OK);
    // Blocks added after the sets were made have none, so users of flowOf() must expect null.
    EXPECT_EQ(flowOf(&dfa, added), nullptr);
    for (const uint32_t size : {4, 40, 1000}) {
        ASSERT_EQ(tzcBVDFA_UpdateFlowSize(&dfa, size), TZC_OK);
        EXPECT_EQ(entry->flow->in.bitCount, size);
        // The entry reaches the end and the one block of code, and has its own bit from gen: 3.
        // Growing must keep these and add nothing but zeros.
        EXPECT_EQ(tzcBV_CountSetBits(&entry->flow->in), 3u);
    }
    // Solving again starts from nothing.
    tzcBV_SetBit(&entry->flow->in, 999);
    EXPECT_EQ(tzcBVDFA_SolveBackward(&graphs.callGraph, &dfa, 1), TZC_OK);
    EXPECT_EQ(tzcBV_CountSetBits(&entry->flow->in), 3u);
    // Set to valid first, so that the check below shows that finalizing takes it back.
    tzcDFA_SetValid(&dfa.dfa, 1);
    tzcBVDFA_Finalize(&dfa);
    EXPECT_FALSE(tzcDFA_IsValid(&dfa.dfa));
    EXPECT_EQ(entry->flow, nullptr);
}

}  // namespace
