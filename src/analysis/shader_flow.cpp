// Cuts a shader into stretches of straight code, which a CALL ends too, and links them.
#include "analysis/shader_flow.h"

#include "analysis/call_graph.h"

namespace tzc {

TZC_ERR ShaderFlow::Neighbours::build(uint32_t nodeCount, std::span<const Edge> edges) {
    starts_.clear();
    TZC_TRY(starts_.resize(uint64_t{nodeCount} + 2));
    TZC_TRY(all_.resize(edges.size()));
    // While the lists are filled, each one's start stands a place further on and runs through it.
    for (const Edge& edge : edges) ++starts_[edge.from + 2];
    for (uint32_t node = 2; node < starts_.size(); ++node) starts_[node] += starts_[node - 1];
    for (const Edge& edge : edges) all_[starts_[edge.from + 1]++] = edge.to;
    return TZC_OK;
}

uint32_t ShaderFlow::backOf(const TZC_BASIC_BLOCK* block) const {
    return frontOf(block) + (callOf(block) != nullptr);
}

TZC_ERR ShaderFlow::addStretches(const TZC_BASIC_BLOCK* block) {
    fronts_[block->globalId] = size();
    NUR_Inst* call = callOf(block);
    const TZC_CALL_GRAPH_NODE* function = block->cfg->owner;
    if (!call) return stretches_.push({instsOf(block), function});
    TZC_TRY(stretches_.push({{block->first, call}, function}));
    return stretches_.push(
        {{call == block->last ? nullptr : call->next, block->last}, function, calleeNode(call)});
}

TZC_ERR ShaderFlow::addEdges(const TZC_BASIC_BLOCK* block, Calls calls, Vector<Edge>& edges) const {
    const uint32_t back = backOf(block);
    if (const TZC_CALL_GRAPH_NODE* callee = calleeNode(block)) {
        const bool isThrough = calls == Calls::Through;
        if (isThrough) TZC_TRY(edges.push({frontOf(block), frontOf(entryBlock(&callee->cfg))}));
        // A callee that never returns has no exit, and control never comes behind its CALL.
        if (const TZC_BASIC_BLOCK* exit = exitBlock(&callee->cfg))
            TZC_TRY(edges.push({isThrough ? backOf(exit) : frontOf(block), back}));
    }
    for (const auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) {
        TZC_TRY(edges.push({back, frontOf(next)}));
    }
    return TZC_OK;
}

// Walks depth first, and notes each stretch when all that it leads to is done. Read backwards, that
// is the order. A walk begins at each stretch that those before have not reached: the root leads
// there.
TZC_ERR ShaderFlow::findOrder(Vector<Edge>& edges) {
    Vector<uint8_t> isReached(mm_);
    Vector<uint32_t> nextSuccessor(mm_);  // by stretch: how many of them the walk has taken
    Vector<uint32_t> path(mm_);
    TZC_TRY(isReached.resize(size()));
    TZC_TRY(nextSuccessor.resize(size()));
    TZC_TRY(path.reserve(size()));
    TZC_TRY(order_.reserve(size()));
    const auto enter = [&](uint32_t stretch) {
        if (!std::exchange(isReached[stretch], 1)) path.pushReserved(stretch);
    };
    for (uint32_t start = kStart; start < size(); ++start) {
        if (isReached[start]) continue;
        TZC_TRY(edges.push({kRoot, start}));
        enter(start);
        while (!path.empty()) {
            const uint32_t stretch = path.back();
            const auto next = successors(stretch);
            if (nextSuccessor[stretch] < next.size()) {
                enter(next[nextSuccessor[stretch]++]);
            } else {
                order_.pushReserved(path.pop());
            }
        }
    }
    order_.pushReserved(kRoot);
    std::ranges::reverse(order_);
    return TZC_OK;
}

TZC_ERR ShaderFlow::build(const TZC_CALL_GRAPH* callGraph, Calls calls) {
    TZC_TRY(fronts_.resize(callGraph->nextBlockId));
    TZC_TRY(stretches_.resize(kStart + 1, {{nullptr, nullptr}}));
    for (const TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) {
        for (const TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) TZC_TRY(addStretches(block));
    }
    Vector<Edge> edges(mm_);
    if (const TZC_CALL_GRAPH_NODE* main = mainNode(callGraph)) {
        stretches_[kStart].function = main;
        TZC_TRY(edges.push({kStart, frontOf(entryBlock(&main->cfg))}));
        if (const TZC_BASIC_BLOCK* exit = exitBlock(&main->cfg)) end_ = backOf(exit);
    }
    for (const TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) {
        for (const TZC_BASIC_BLOCK* block : blocksOf(&node->cfg))
            TZC_TRY(addEdges(block, calls, edges));
    }
    TZC_TRY(successors_.build(size(), edges));
    TZC_TRY(findOrder(edges));
    for (Edge& edge : edges) std::swap(edge.from, edge.to);
    return predecessors_.build(size(), edges);
}

}  // namespace tzc
