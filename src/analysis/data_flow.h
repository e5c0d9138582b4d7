// Iterative data-flow problems over all functions of a shader at once: a set for each end of each
// block, and six callbacks that say what one problem computes.
//
// Sets are bit vectors (TZC_BV_DFA) or state vectors (TZC_SV_DFA). In both directions `in` is the
// set at a block's or function's start and `out` the one at its end, in program order.
//
// An analysis is initialised, solved, marked valid by its owner, perhaps resized as elements come
// along, and finalised. Blocks that join a control-flow graph later have no record in it.
#pragma once

#include "nur/flow.h"
#include "support/bit_vector.h"
#include "support/state_vector.h"

struct TZC_BV_DFA;
struct TZC_SV_DFA;

enum TZC_DFA_KIND : uint32_t {
    TZC_DFA_REACHING_DEFS = 0,
    TZC_DFA_LIVENESS = 1,
    TZC_DFA_BLOCK_REACH = 2,
};

enum TZC_DFA_FLAG : uint32_t {
    TZC_DFAFLAG_VALID = 0x1,
    TZC_DFAFLAG_STALE = 0x2,  // the sets may no longer match the code
};

// The head of every analysis record.
struct TZC_DFA {
    uint32_t flowKind;  // TZC_DFA_KIND
    uint32_t flowSize;  // elements of every set
    uint32_t flags;     // TZC_DFA_FLAG
    TZC_CALL_GRAPH* callGraph;
    TZC_MM* setMM;
    TZC_MM* scratchMM;
};

struct TZC_BB_FLOW {
    TZC_BASIC_BLOCK* block;  // null where the array has no record
    uint32_t isBegun;        // for the solver: the sets are cleared, gen and kill filled
    uint32_t isTransferred;  // for the solver: the set behind follows from the one before
    TZC_BIT_VECTOR gen;
    TZC_BIT_VECTOR kill;
    TZC_BIT_VECTOR in;
    TZC_BIT_VECTOR out;
};

struct TZC_FUNC_FLOW {
    TZC_CALL_GRAPH_NODE* node;  // null where the array has no record
    TZC_BIT_VECTOR in;
    TZC_BIT_VECTOR out;
    TZC_SIMPLE_RESIZABLE_ARRAY blockFlows;  // of TZC_BB_FLOW, by node id
};

// What one problem computes. The results say whether the set changed, 1, or not, 0; the solver
// looks at those of `combine` and `funcCombine` alone.
//
// The solver calls the first two, with empty sets, when it comes to a block for the first time.
//
// The solver ends at the smallest solution when larger sets coming in never make a smaller set go
// out. A call block's transfer reads its own sets and those of the callee's function record.
struct TZC_DFA_CALLBACKS {
    uint32_t (*genKill)(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
    // Called for every block, but only the main function's first one (backward: its last one) has
    // something to begin with: what comes from outside the shader, or leaves it.
    uint32_t (*initBlock)(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
    // Forward: out from in. Backward: in from out.
    uint32_t (*transfer)(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
    // Forward: in from the predecessors. Backward: out from the successors.
    uint32_t (*combine)(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
    // After `transfer`, for a block that calls a function of the shader.
    uint32_t (*callTransfer)(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
    // The function's in (forward) or out (backward) from the blocks that call it. The main function
    // keeps what initBlock gave it besides.
    uint32_t (*funcCombine)(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow);
};

struct TZC_BV_DFA {
    TZC_DFA dfa;
    TZC_DFA_CALLBACKS callbacks;
    TZC_SIMPLE_RESIZABLE_ARRAY funcFlows;  // of TZC_FUNC_FLOW, by the call graph's node ids
    TZC_BIT_VECTOR scratchSet;             // for a callback to compute in
};

// ---- the same with several states for each element

struct TZC_BB_STATE_FLOW {
    TZC_BASIC_BLOCK* block;
    uint32_t isBegun;
    uint32_t isTransferred;
    TZC_STATE_VECTOR gen;
    TZC_STATE_VECTOR kill;
    TZC_STATE_VECTOR in;
    TZC_STATE_VECTOR out;
};

struct TZC_FUNC_STATE_FLOW {
    TZC_CALL_GRAPH_NODE* node;
    TZC_STATE_VECTOR in;
    TZC_STATE_VECTOR out;
    TZC_SIMPLE_RESIZABLE_ARRAY blockFlows;  // of TZC_BB_STATE_FLOW
};

struct TZC_SV_DFA_CALLBACKS {
    uint32_t (*genKill)(TZC_SV_DFA* dfa, TZC_BB_STATE_FLOW* flow);
    uint32_t (*initBlock)(TZC_SV_DFA* dfa, TZC_BB_STATE_FLOW* flow);
    uint32_t (*transfer)(TZC_SV_DFA* dfa, TZC_BB_STATE_FLOW* flow);
    uint32_t (*combine)(TZC_SV_DFA* dfa, TZC_BB_STATE_FLOW* flow);
    uint32_t (*callTransfer)(TZC_SV_DFA* dfa, TZC_BB_STATE_FLOW* flow);
    uint32_t (*funcCombine)(TZC_SV_DFA* dfa, TZC_FUNC_STATE_FLOW* flow);
};

struct TZC_SV_DFA {
    TZC_DFA dfa;
    uint32_t stateCount;
    TZC_SV_DFA_CALLBACKS callbacks;
    TZC_SIMPLE_RESIZABLE_ARRAY funcFlows;  // of TZC_FUNC_STATE_FLOW
};

extern "C" {

// Clears the valid and the stale flag; the record's other flags stay.
void tzcDFA_Initialize(TZC_DFA* dfa, TZC_CALL_GRAPH* callGraph, uint32_t flowKind,
                       uint32_t flowSize, TZC_MM* setMM, TZC_MM* scratchMM);
inline uint32_t tzcDFA_IsValid(const TZC_DFA* dfa) {
    return dfa->flags & TZC_DFAFLAG_VALID;
}
inline void tzcDFA_SetValid(TZC_DFA* dfa, uint32_t valid) {
    dfa->flags = (dfa->flags & ~TZC_DFAFLAG_VALID) | (valid & TZC_DFAFLAG_VALID);
}
inline void tzcDFA_ClearFlags(TZC_DFA* dfa) {
    dfa->flags &= ~(TZC_DFAFLAG_VALID | TZC_DFAFLAG_STALE);
}
inline void tzcDFA_SetFlowSize(TZC_DFA* dfa, uint32_t flowSize) {
    dfa->flowSize = flowSize;
}

// The sets hold nothing sensible before the solver has run. After a failure there are none.
TZC_ERR tzcBVDFA_Initialize(TZC_BV_DFA* dfa, TZC_CALL_GRAPH* callGraph, uint32_t flowKind,
                            uint32_t flowSize, TZC_MM* setMM, const TZC_DFA_CALLBACKS* callbacks);
// The sets keep their elements. After a failure some have the new size, none less than the old one,
// and the analysis still has the old one.
TZC_ERR tzcBVDFA_UpdateFlowSize(TZC_BV_DFA* dfa, uint32_t flowSize);
void tzcBVDFA_Finalize(TZC_BV_DFA* dfa);
// Between functions only when interprocedural; otherwise a call block is like any other.
TZC_ERR tzcBVDFA_SolveForward(TZC_CALL_GRAPH* callGraph, TZC_BV_DFA* dfa, uint32_t interprocedural);
TZC_ERR tzcBVDFA_SolveBackward(TZC_CALL_GRAPH* callGraph, TZC_BV_DFA* dfa,
                               uint32_t interprocedural);

TZC_ERR tzcSVDFA_Initialize(TZC_SV_DFA* dfa, TZC_CALL_GRAPH* callGraph, uint32_t flowKind,
                            uint32_t flowSize, uint32_t stateCount, TZC_MM* setMM,
                            const TZC_SV_DFA_CALLBACKS* callbacks);
TZC_ERR tzcSVDFA_UpdateFlowSize(TZC_SV_DFA* dfa, uint32_t flowSize);
void tzcSVDFA_Finalize(TZC_SV_DFA* dfa);
TZC_ERR tzcSVDFA_SolveForward(TZC_CALL_GRAPH* callGraph, TZC_SV_DFA* dfa, uint32_t interprocedural);
TZC_ERR tzcSVDFA_SolveBackward(TZC_CALL_GRAPH* callGraph, TZC_SV_DFA* dfa,
                               uint32_t interprocedural);

}  // extern "C"

namespace tzc {

// The records by the kind of analysis, for code that serves both kinds.
template <class Dfa>
struct FlowRecords;
template <>
struct FlowRecords<TZC_BV_DFA> {
    using Function = TZC_FUNC_FLOW;
    using Block = TZC_BB_FLOW;
};
template <>
struct FlowRecords<TZC_SV_DFA> {
    using Function = TZC_FUNC_STATE_FLOW;
    using Block = TZC_BB_STATE_FLOW;
};

// The analysis' record of a function or a block; null for what came after the analysis.
template <class Dfa>
typename FlowRecords<Dfa>::Function* flowOf(const Dfa* dfa, const TZC_CALL_GRAPH_NODE* node) {
    const auto records = arrayOf<typename FlowRecords<Dfa>::Function>(dfa->funcFlows);
    const uint32_t id = node->node.id;
    return id < records.size() && records[id].node ? &records[id] : nullptr;
}
template <class Dfa>
typename FlowRecords<Dfa>::Block* flowOf(const Dfa* dfa, const TZC_BASIC_BLOCK* block) {
    const auto* function = flowOf(dfa, block->cfg->owner);
    if (!function) return nullptr;
    const auto records = arrayOf<typename FlowRecords<Dfa>::Block>(function->blockFlows);
    const uint32_t id = block->node.id;
    return id < records.size() && records[id].block ? &records[id] : nullptr;
}

// Some analyses find their answers without sets. Their record has only its head until somebody
// wants to see the sets, which are then solved once, through calls; the flags stay.
inline bool hasSets(const TZC_BV_DFA* dfa) {
    return dfa->scratchSet.words;
}
TZC_ERR addSets(TZC_BV_DFA* dfa, uint32_t flowSize, const TZC_DFA_CALLBACKS* callbacks,
                decltype(tzcBVDFA_SolveForward) solve);

// ---- the steps that most problems share, as callbacks or to be called by them

// 1 when the set changed.
inline uint32_t replaceSet(TZC_BIT_VECTOR* set, const TZC_BIT_VECTOR* by) {
    if (tzcBV_Equal(set, by)) return 0;
    tzcBV_Copy(set, by);
    return 1;
}

// out := (in - kill) + gen, and in := (out - kill) + gen.
uint32_t transferForward(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t transferBackward(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
// The union of the neighbours' sets; a block without neighbours keeps its own.
uint32_t combineForward(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t combineBackward(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
// The union of out over the blocks that call the function. The main function keeps what its
// boundary began with besides.
uint32_t combineCallersBackward(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow);

}  // namespace tzc
