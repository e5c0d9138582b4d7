// The records of an analysis, and the one solver for both directions and both kinds of sets.
#include "analysis/data_flow.h"

#include <algorithm>

#include "analysis/call_graph.h"
#include "support/memory.h"
#include "support/try.h"

using namespace tzc;

// ---- what differs between bit vectors and state vectors

namespace {

// Does not clear the words: the sets of a long shader take megabytes, and the solver clears each
// one when it first comes to its block.
TZC_ERR initSet(const TZC_BV_DFA* dfa, TZC_BIT_VECTOR* set) {
    const uint32_t bitCount = std::max(dfa->dfa.flowSize, 1u);
    const uint32_t wordCount = (bitCount - 1) / 32 + 1;
    auto* words = static_cast<uint32_t*>(tzcMM_Alloc(dfa->dfa.setMM, wordCount * 4));
    if (!words) return TZC_ERR_OUT_OF_MEMORY;
    *set = {bitCount, static_cast<int32_t>(wordCount), words, dfa->dfa.setMM};
    return TZC_OK;
}
TZC_ERR initSet(const TZC_SV_DFA* dfa, TZC_STATE_VECTOR* set) {
    return tzcSV_Initialize(set, dfa->dfa.setMM, static_cast<int32_t>(dfa->dfa.flowSize),
                            dfa->stateCount);
}

void clearSet(TZC_BIT_VECTOR* set) {
    tzcBV_ClearAll(set);
}
void clearSet(TZC_STATE_VECTOR* set) {
    tzcSV_SetAllState(set, 0);
}

// Elements come a few at a time, and a pool does not take the old words back: each move to new
// words makes room for half as many again.
TZC_ERR resizeSet(TZC_BIT_VECTOR* set, uint32_t size) {
    if (size > static_cast<uint32_t>(set->wordCount) * 32) {
        const uint64_t room = std::min<uint64_t>(uint64_t{size} + size / 2, INT32_MAX);
        TZC_TRY(tzcBV_Resize(set, static_cast<int32_t>(room), /*keep=*/1));
    }
    return tzcBV_Resize(set, static_cast<int32_t>(size), /*keep=*/1);
}
TZC_ERR resizeSet(TZC_STATE_VECTOR* set, uint32_t size) {
    return tzcSV_Resize(set, static_cast<int32_t>(size), /*keep=*/1);
}

void finalizeSet(TZC_BIT_VECTOR* set) {
    tzcBV_Finalize(set);
}
void finalizeSet(TZC_STATE_VECTOR* set) {
    tzcSV_Finalize(set);
}

void copySet(TZC_BIT_VECTOR* to, const TZC_BIT_VECTOR* from) {
    tzcBV_Copy(to, from);
}
void copySet(TZC_STATE_VECTOR* to, const TZC_STATE_VECTOR* from) {
    tzcSV_Copy(to, from);
}

bool isSameSet(const TZC_BIT_VECTOR* a, const TZC_BIT_VECTOR* b) {
    return tzcBV_Equal(a, b);
}
bool isSameSet(const TZC_STATE_VECTOR* a, const TZC_STATE_VECTOR* b) {
    return tzcSV_Equal(a, b);
}

TZC_BB_FLOW*& currentFlow(const TZC_BV_DFA*, TZC_BASIC_BLOCK* block) {
    return block->flow;
}
TZC_BB_STATE_FLOW*& currentFlow(const TZC_SV_DFA*, TZC_BASIC_BLOCK* block) {
    return block->stateFlow;
}

// ---- records

template <class Record>
TZC_ERR initRecords(TZC_SIMPLE_RESIZABLE_ARRAY* records, TZC_MM* mm, uint32_t count) {
    TZC_TRY(tzcSRARR_Initialize(records, mm, std::max(count, 1u), sizeof(Record), nullptr));
    TZC_TRY(tzcSRARR_SetElementCount(records, count));
    std::fill_n(static_cast<Record*>(records->data), count, Record{});
    return TZC_OK;
}

// Calls visit(set) for each set of the analysis until one call fails.
template <class Dfa, class Visit>
TZC_ERR forEachSet(Dfa* dfa, Visit visit) {
    TZC_ERR err = TZC_OK;
    for (auto& function : arrayOf<typename FlowRecords<Dfa>::Function>(dfa->funcFlows)) {
        if (!function.node) continue;
        for (auto* set : {&function.in, &function.out}) {
            if (!err) err = visit(set);
        }
        for (auto& block : arrayOf<typename FlowRecords<Dfa>::Block>(function.blockFlows)) {
            if (!block.block) continue;
            for (auto* set : {&block.gen, &block.kill, &block.in, &block.out}) {
                if (!err) err = visit(set);
            }
        }
    }
    return err;
}

template <class Dfa>
TZC_ERR initFlows(Dfa* dfa) {
    using Function = typename FlowRecords<Dfa>::Function;
    using Block = typename FlowRecords<Dfa>::Block;
    TZC_MM* mm = dfa->dfa.setMM;
    const TZC_CALL_GRAPH* callGraph = dfa->dfa.callGraph;
    const uint32_t functionIds = tzcDG_GetNextNodeId(&callGraph->graph);
    TZC_TRY(initRecords<Function>(&dfa->funcFlows, mm, functionIds));
    for (TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) {
        Function& function = arrayOf<Function>(dfa->funcFlows)[node->node.id];
        const uint32_t blockIds = tzcDG_GetNextNodeId(&node->cfg.graph);
        TZC_TRY(initRecords<Block>(&function.blockFlows, mm, blockIds));
        function.node = node;
        for (TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) {
            Block& flow = arrayOf<Block>(function.blockFlows)[block->node.id];
            flow.block = block;
            currentFlow(dfa, block) = &flow;
        }
    }
    return forEachSet(dfa, [dfa](auto* set) { return initSet(dfa, set); });
}

template <class Dfa>
void finalizeFlows(Dfa* dfa) {
    for (TZC_CALL_GRAPH_NODE* node : callNodesOf(dfa->dfa.callGraph)) {
        for (TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) {
            auto*& current = currentFlow(dfa, block);
            if (current == flowOf(dfa, block)) current = nullptr;
        }
    }
    (void)forEachSet(dfa, [](auto* set) {
        finalizeSet(set);
        return TZC_OK;
    });
    for (auto& function : arrayOf<typename FlowRecords<Dfa>::Function>(dfa->funcFlows)) {
        if (function.node) tzcSRARR_Finalize(&function.blockFlows);
    }
    if (dfa->funcFlows.data) tzcSRARR_Finalize(&dfa->funcFlows);
    tzcDFA_ClearFlags(&dfa->dfa);
}

template <class Dfa>
TZC_ERR resizeFlows(Dfa* dfa, uint32_t flowSize) {
    const auto resize = [flowSize](auto* set) { return resizeSet(set, flowSize); };
    TZC_TRY(forEachSet(dfa, resize));
    tzcDFA_SetFlowSize(&dfa->dfa, flowSize);
    return TZC_OK;
}

// ---- the solver

// The names are those of the forward direction: what comes before a block are its predecessors, and
// a function begins at its entry block. Backward all of it is mirrored.
//
// Where main calls f, the block m1 ends in the CALL and m2 comes behind it; f has the blocks f1 to
// f2. Each set comes from those before it:
//
//     set           comes from                                    by the callback
//     in of f       what stands at all calls of f                 funcCombine
//     in of f1      in of f
//     out of f2     in of f2                                      transfer
//     out of f      out of f2
//     out of m1     in of m1, then out of f                       transfer, then callTransfer
//     in of m2      out of m1 and of all other blocks before m2   combine
//
// A block is pending when something that its `in` comes from may have changed. All is solved when
// nothing is pending.
template <class Dfa>
class Solver {
    using Function = typename FlowRecords<Dfa>::Function;
    using Block = typename FlowRecords<Dfa>::Block;

  public:
    Solver(Dfa* dfa, bool isForward, bool isInterprocedural)
        : dfa_(dfa),
          graph_(&dfa->dfa.callGraph->graph),
          isForward_(isForward),
          isInterprocedural_(isInterprocedural) {}

    TZC_ERR solve() {
        TZC_MM* mm = dfa_->dfa.scratchMM;
        const uint32_t functionCount = tzcDG_GetNodeCount(graph_);
        const uint32_t blockIds = std::max(dfa_->dfa.callGraph->nextBlockId, 1u);
        if (!functionCount) return TZC_OK;
        auto* functions = allocArray<TZC_DG_NODE*>(mm, functionCount);
        order_ = allocArray<TZC_DG_NODE*>(mm, blockIds);
        positions_ = allocArray<uint32_t>(mm, blockIds);
        TZC_ERR err = tzcBV_Initialize(&pending_, mm, static_cast<int32_t>(blockIds));
        if (!functions || !order_ || !positions_) err = TZC_ERR_OUT_OF_MEMORY;
        if (!err) {
            orderNodes(graph_, functions);
            for (uint32_t i = 0; i < functionCount; ++i) beginFunction(functions[i]);
            while (sweep()) {
            }
        }
        for (void* array : {static_cast<void*>(functions), static_cast<void*>(order_),
                            static_cast<void*>(positions_)}) {
            if (array) tzcMM_Free(mm, array);
        }
        tzcBV_Finalize(&pending_);
        return err;
    }

  private:
    auto& before(auto* flow) const { return isForward_ ? flow->in : flow->out; }
    auto& after(auto* flow) const { return isForward_ ? flow->out : flow->in; }

    auto neighboursBefore(const TZC_BASIC_BLOCK* block) const {
        return EdgeRange<TZC_BASIC_BLOCK, true>(isForward_ ? block->node.predecessors
                                                           : block->node.successors);
    }
    auto neighboursAfter(const TZC_BASIC_BLOCK* block) const {
        return EdgeRange<TZC_BASIC_BLOCK, true>(isForward_ ? block->node.successors
                                                           : block->node.predecessors);
    }

    bool isFirst(const TZC_BASIC_BLOCK* block) const {
        return block->flowKind == (isForward_ ? TZC_FLOW_ENTRY : TZC_FLOW_EXIT);
    }
    bool isLast(const TZC_BASIC_BLOCK* block) const {
        return block->flowKind == (isForward_ ? TZC_FLOW_EXIT : TZC_FLOW_ENTRY);
    }

    TZC_BASIC_BLOCK* blockAt(uint32_t position) const {
        return reinterpret_cast<TZC_BASIC_BLOCK*>(order_[position]);
    }

    // Callers before callees and a block before those behind it, as far as cycles allow. What the
    // walk does not reach, such as an endless loop on the way back, comes last.
    uint32_t orderNodes(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE** out) const {
        uint32_t count = tzcDG_PostOrderTraversal(
            graph, TZC_DG_DEPTH_FIRST, isForward_ ? TZC_DG_FROM_ROOTS : TZC_DG_FROM_TAILS,
            TZC_DG_REVERSED, out);
        for (TZC_DG_NODE* node : nodesOf(*graph)) {
            if (!node->visitMark) out[count++] = node;
        }
        return count;
    }

    void beginFunction(TZC_DG_NODE* functionNode) {
        auto* node = reinterpret_cast<TZC_CALL_GRAPH_NODE*>(functionNode);
        Function* function = flowOf(dfa_, node);
        if (!function) return;
        for (auto* set : {&function->in, &function->out}) clearSet(set);
        const bool isMain = node == mainNode(dfa_->dfa.callGraph);
        uint32_t position = blockCount_;
        blockCount_ += orderNodes(&node->cfg.graph, order_ + position);
        for (; position < blockCount_; ++position) {
            TZC_BASIC_BLOCK* block = blockAt(position);
            positions_[block->globalId] = position;
            Block* flow = flowOf(dfa_, block);
            if (!flow) continue;
            flow->isBegun = flow->isTransferred = 0;
            if (isInterprocedural_ && isMain && isFirst(block)) {
                // Has its set from the start: only a call of the main function can make it pending.
                beginBlock(flow);
                copySet(&before(function), &before(flow));
            } else {
                push(block);
            }
        }
    }

    // Whoever reads a block's sets calls this first. Done for all blocks at once, it would leave
    // none of the sets in the cache.
    void beginBlock(Block* flow) {
        if (flow->isBegun) return;
        flow->isBegun = 1;
        for (auto* set : {&flow->gen, &flow->kill, &flow->in, &flow->out}) clearSet(set);
        dfa_->callbacks.genKill(dfa_, flow);
        dfa_->callbacks.initBlock(dfa_, flow);
    }

    // Visits what is pending, one function after the other. False when there was nothing.
    //
    // Of a function the first pending block in the order is always next. So a loop comes to rest
    // before the blocks behind it are visited, and while its sets are in the cache.
    bool sweep() {
        bool hasWorked = false;
        for (uint32_t start = 0, count; start < blockCount_; start += count) {
            count = tzcDG_GetNodeCount(&blockAt(start)->cfg->graph);
            int32_t next;
            while ((next = tzcBV_FindSetBitInRange(&pending_, static_cast<int32_t>(start),
                                                   static_cast<int32_t>(count))) >= 0) {
                tzcBV_ClearBit(&pending_, static_cast<uint32_t>(next));
                visit(blockAt(static_cast<uint32_t>(next)));
                hasWorked = true;
            }
        }
        return hasWorked;
    }

    void visit(TZC_BASIC_BLOCK* block) {
        Block* flow = flowOf(dfa_, block);
        Function* function = flowOf(dfa_, block->cfg->owner);
        beginBlock(flow);
        const bool isChanged = isInterprocedural_ && isFirst(block)
                                   ? gatherFromCalls(function, flow)
                                   : gatherFromBlocks(block, flow);
        if (isChanged) {
            flow->isTransferred = 0;
            for (TZC_BASIC_BLOCK* neighbour : neighboursAfter(block)) push(neighbour);
            if (const TZC_CALL_GRAPH_NODE* callee = calleeOf(block)) {
                push(isForward_ ? entryBlock(&callee->cfg) : exitBlock(&callee->cfg));
            }
        }
        if (isLast(block)) finishFunction(function, block, flow);
    }

    bool gatherFromBlocks(TZC_BASIC_BLOCK* block, Block* flow) {
        for (TZC_BASIC_BLOCK* neighbour : neighboursBefore(block)) transfer(neighbour);
        return dfa_->callbacks.combine(dfa_, flow);
    }

    // For a function's first block, which no block comes before.
    bool gatherFromCalls(Function* function, Block* first) {
        forEachCallOf(function->node, [this](const NUR_Inst* call) {
            Block* caller = call->inBlock ? flowOf(dfa_, call->block) : nullptr;
            if (caller) beginBlock(caller);
        });
        const bool isChanged = dfa_->callbacks.funcCombine(dfa_, function);
        copySet(&before(first), &before(function));
        // A callTransfer may read the function's `in` as well as its `out`.
        if (isChanged) pushBehindCalls(function->node);
        return isChanged;
    }

    void finishFunction(Function* function, TZC_BASIC_BLOCK* last, Block* flow) {
        transfer(last);
        if (isSameSet(&after(function), &after(flow))) return;
        copySet(&after(function), &after(flow));
        if (isInterprocedural_) pushBehindCalls(function->node);
    }

    // A block's set behind it is computed when a neighbour asks for it. That of a call block
    // depends on the callee as well, every other one only on the set before it.
    void transfer(TZC_BASIC_BLOCK* block) {
        Block* flow = flowOf(dfa_, block);
        const bool isCall = calleeOf(block);
        if (!flow || (flow->isTransferred && !isCall)) return;
        flow->isTransferred = 1;
        beginBlock(flow);
        dfa_->callbacks.transfer(dfa_, flow);
        if (isCall) dfa_->callbacks.callTransfer(dfa_, flow);
    }

    const TZC_CALL_GRAPH_NODE* calleeOf(const TZC_BASIC_BLOCK* block) const {
        return isInterprocedural_ ? calleeNode(block) : nullptr;
    }

    // The blocks whose sets depend on the function's.
    void pushBehindCalls(const TZC_CALL_GRAPH_NODE* callee) {
        forEachCallOf(callee, [this](const NUR_Inst* call) {
            if (!call->inBlock) return;
            for (TZC_BASIC_BLOCK* next : neighboursAfter(call->block)) push(next);
        });
    }

    void push(TZC_BASIC_BLOCK* block) {
        if (block && flowOf(dfa_, block)) tzcBV_SetBit(&pending_, positions_[block->globalId]);
    }

    Dfa* dfa_;
    TZC_DIRECTED_GRAPH* graph_;
    bool isForward_;
    bool isInterprocedural_;
    TZC_DG_NODE** order_ = nullptr;  // the blocks of one function after the other
    uint32_t blockCount_ = 0;
    uint32_t* positions_ = nullptr;  // in the order, by global block id
    TZC_BIT_VECTOR pending_{};       // by position
};

}  // namespace

void tzcDFA_Initialize(TZC_DFA* dfa, TZC_CALL_GRAPH* callGraph, uint32_t flowKind,
                       uint32_t flowSize, TZC_MM* setMM, TZC_MM* scratchMM) {
    tzcDFA_ClearFlags(dfa);
    dfa->flowKind = flowKind;
    dfa->flowSize = flowSize;
    dfa->callGraph = callGraph;
    dfa->setMM = setMM;
    dfa->scratchMM = scratchMM;
}

// ---- bit vectors

TZC_ERR tzcBVDFA_Initialize(TZC_BV_DFA* dfa, TZC_CALL_GRAPH* callGraph, uint32_t flowKind,
                            uint32_t flowSize, TZC_MM* setMM, const TZC_DFA_CALLBACKS* callbacks) {
    tzcDFA_Initialize(&dfa->dfa, callGraph, flowKind, flowSize, setMM, callGraph->analysisMM);
    dfa->callbacks = *callbacks;
    dfa->funcFlows = {};
    TZC_ERR err = tzcBV_Initialize(&dfa->scratchSet, setMM, static_cast<int32_t>(flowSize));
    if (!err) err = initFlows(dfa);
    if (err) tzcBVDFA_Finalize(dfa);
    return err;
}

TZC_ERR tzcBVDFA_UpdateFlowSize(TZC_BV_DFA* dfa, uint32_t flowSize) {
    TZC_TRY(resizeSet(&dfa->scratchSet, flowSize));
    return resizeFlows(dfa, flowSize);
}

void tzcBVDFA_Finalize(TZC_BV_DFA* dfa) {
    finalizeFlows(dfa);
    finalizeSet(&dfa->scratchSet);
}

TZC_ERR tzcBVDFA_SolveForward(TZC_CALL_GRAPH*, TZC_BV_DFA* dfa, uint32_t interprocedural) {
    return Solver(dfa, /*isForward=*/true, interprocedural).solve();
}

TZC_ERR tzcBVDFA_SolveBackward(TZC_CALL_GRAPH*, TZC_BV_DFA* dfa, uint32_t interprocedural) {
    return Solver(dfa, /*isForward=*/false, interprocedural).solve();
}

// ---- state vectors

TZC_ERR tzcSVDFA_Initialize(TZC_SV_DFA* dfa, TZC_CALL_GRAPH* callGraph, uint32_t flowKind,
                            uint32_t flowSize, uint32_t stateCount, TZC_MM* setMM,
                            const TZC_SV_DFA_CALLBACKS* callbacks) {
    tzcDFA_Initialize(&dfa->dfa, callGraph, flowKind, flowSize, setMM, callGraph->analysisMM);
    dfa->stateCount = stateCount;
    dfa->callbacks = *callbacks;
    dfa->funcFlows = {};
    const TZC_ERR err = initFlows(dfa);
    if (err) tzcSVDFA_Finalize(dfa);
    return err;
}

TZC_ERR tzcSVDFA_UpdateFlowSize(TZC_SV_DFA* dfa, uint32_t flowSize) {
    return resizeFlows(dfa, flowSize);
}

void tzcSVDFA_Finalize(TZC_SV_DFA* dfa) {
    finalizeFlows(dfa);
}

TZC_ERR tzcSVDFA_SolveForward(TZC_CALL_GRAPH*, TZC_SV_DFA* dfa, uint32_t interprocedural) {
    return Solver(dfa, /*isForward=*/true, interprocedural).solve();
}

TZC_ERR tzcSVDFA_SolveBackward(TZC_CALL_GRAPH*, TZC_SV_DFA* dfa, uint32_t interprocedural) {
    return Solver(dfa, /*isForward=*/false, interprocedural).solve();
}

// ---- shared steps

namespace {

// result := (from - kill) + gen
uint32_t transferSet(const TZC_BB_FLOW* flow, const TZC_BIT_VECTOR& from, TZC_BIT_VECTOR* result) {
    // In locals: a word that is written might be one of the records' pointers, for all that the
    // compiler knows, and it would read them again each time.
    const uint32_t* before = from.words;
    const uint32_t* kill = flow->kill.words;
    const uint32_t* gen = flow->gen.words;
    uint32_t* after = result->words;
    const uint32_t wordCount = (result->bitCount + 31) / 32;
    uint32_t changed = 0;
    for (uint32_t i = 0; i < wordCount; ++i) {
        const uint32_t word = (before[i] & ~kill[i]) | gen[i];
        changed |= word ^ after[i];
        after[i] = word;
    }
    return changed != 0;
}

// flow->*to := the union of from over the neighbours. Sets are as long as the shader and there are
// many of them, so each is read once: the last two go into the result together, and the scratch set
// gathers any before them.
uint32_t combineSets(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow, const TZC_UNI_LIST& edges,
                     TZC_BIT_VECTOR TZC_BB_FLOW::*from, TZC_BIT_VECTOR TZC_BB_FLOW::*to) {
    uint32_t* words = (flow->*to).words;
    uint32_t* scratch = dfa->scratchSet.words;
    const uint32_t wordCount = ((flow->*to).bitCount + 31) / 32;
    const uint32_t* a = nullptr;
    const uint32_t* b = nullptr;
    for (const TZC_BASIC_BLOCK* neighbour : EdgeRange<TZC_BASIC_BLOCK, true>(edges)) {
        const TZC_BB_FLOW* other = flowOf(dfa, neighbour);
        if (!other) continue;
        if (b) {
            for (uint32_t i = 0; i < wordCount; ++i) scratch[i] = a[i] | b[i];
            a = scratch;
        }
        (a ? b : a) = (other->*from).words;
    }
    if (!a) return 0;
    if (!b) b = a;
    uint32_t changed = 0;
    for (uint32_t i = 0; i < wordCount; ++i) {
        const uint32_t word = a[i] | b[i];
        changed |= word ^ words[i];
        words[i] = word;
    }
    return changed != 0;
}

}  // namespace

namespace tzc {

TZC_ERR addSets(TZC_BV_DFA* dfa, uint32_t flowSize, const TZC_DFA_CALLBACKS* callbacks,
                decltype(tzcBVDFA_SolveForward) solve) {
    if (hasSets(dfa)) return TZC_OK;
    const TZC_DFA head = dfa->dfa;
    TZC_ERR err = tzcBVDFA_Initialize(dfa, head.callGraph, head.flowKind, std::max(flowSize, 1u),
                                      head.setMM, callbacks);
    if (!err && (err = solve(head.callGraph, dfa, 1))) tzcBVDFA_Finalize(dfa);
    if (err) *dfa = {head};
    dfa->dfa.flags = head.flags;
    return err;
}

uint32_t transferForward(TZC_BV_DFA*, TZC_BB_FLOW* flow) {
    return transferSet(flow, flow->in, &flow->out);
}
uint32_t transferBackward(TZC_BV_DFA*, TZC_BB_FLOW* flow) {
    return transferSet(flow, flow->out, &flow->in);
}

uint32_t combineForward(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return combineSets(dfa, flow, flow->block->node.predecessors, &TZC_BB_FLOW::out,
                       &TZC_BB_FLOW::in);
}
uint32_t combineBackward(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow) {
    return combineSets(dfa, flow, flow->block->node.successors, &TZC_BB_FLOW::in,
                       &TZC_BB_FLOW::out);
}

uint32_t combineCallersBackward(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow) {
    tzcBV_ClearAll(&dfa->scratchSet);
    if (flow->node == mainNode(dfa->dfa.callGraph)) tzcBV_Copy(&dfa->scratchSet, &flow->out);
    forEachCallOf(flow->node, [&](const NUR_Inst* call) {
        const TZC_BB_FLOW* caller = call->inBlock ? flowOf(dfa, call->block) : nullptr;
        if (caller) tzcBV_OrAssign(&dfa->scratchSet, &caller->out);
    });
    return replaceSet(&flow->out, &dfa->scratchSet);
}

}  // namespace tzc
