// The call graph: one node for each function of a shader, one edge from a caller to a callee with
// the CALL instructions that make it. Every other analysis hangs on it.
#pragma once

#include "nur/flow.h"
#include "nur/views.h"
#include "support/poison.h"

extern "C" {

// Functions that the main function never reaches by calls leave the shader, unless it is a library
// or has no main function. `analysisMM` serves the analyses that are built on the graph.
TZC_ERR tzcNUR_BuildCallGraph(TZC_MM* analysisMM, NUR_Shader* shader, TZC_CALL_GRAPH* callGraph);
inline uint32_t tzcCG_IsBuilt(const TZC_CALL_GRAPH* callGraph) {
    return callGraph->shader != nullptr;
}
// The functions stay, their control-flow graphs do not.
TZC_ERR tzcNUR_DestroyCallGraph(TZC_CALL_GRAPH* callGraph);

// Null when memory is out.
TZC_CALL_GRAPH_NODE* tzcCG_NewFuncNode(TZC_CALL_GRAPH* callGraph, NUR_Function* function);
// With removeFunction the function leaves the shader as well. The two do the same.
TZC_ERR tzcCG_RemoveFuncNode(TZC_CALL_GRAPH* callGraph, TZC_CALL_GRAPH_NODE* node,
                             uint32_t removeFunction);
void _tzcCG_DoRemoveFuncNode(TZC_CALL_GRAPH* callGraph, TZC_CALL_GRAPH_NODE* node,
                             uint32_t removeFunction);

// For arrays of instruction pointers; the key is the address of an instruction pointer.
uint32_t tzcCG_CompareCallSite(const void* key, const void* element);

}  // extern "C"

namespace tzc {

// Null while the shader has none.
inline TZC_CALL_GRAPH* callGraphOf(const NUR_Shader* shader) {
    for (const NUR_Function* function : functionsOf(shader)) {
        if (function->callNode) return function->callNode->callGraph;
    }
    return nullptr;
}

// Where the shader starts: its main function's node; in a library the first root.
TZC_CALL_GRAPH_NODE* mainNode(const TZC_CALL_GRAPH* callGraph);

// The node of the function that a CALL names; null for every other instruction.
inline TZC_CALL_GRAPH_NODE* calleeNode(const NUR_Inst* inst) {
    const bool isCall = inst->opcode == NUR_OP_CALL && inst->dest &&
                        inst->dest->kind == NUR_OPND_FUNCTION && inst->dest->function;
    return isCall ? inst->dest->function->callNode : nullptr;
}
// The CALL that enters the function of a call block, null in other blocks.
inline NUR_Inst* callOf(const TZC_BASIC_BLOCK* block) {
    if (block->flowKind != TZC_FLOW_CALL) return nullptr;
    for (NUR_Inst* inst : instsOf(block)) {
        if (calleeNode(inst)) return inst;
    }
    return nullptr;
}
// Null for a block that calls no function of the shader: an indirect call, or one replaced since.
// Editing may have put a label or a move in front of the CALL.
inline TZC_CALL_GRAPH_NODE* calleeNode(const TZC_BASIC_BLOCK* block) {
    const NUR_Inst* call = callOf(block);
    return call ? calleeNode(call) : nullptr;
}

inline constexpr uint32_t kNeverReached = 0xffffffff;  // as the smallest call depth
// Fills in how many calls lead to each function, at least and at most: from the main function, or
// from all that nobody calls.
void findCallDepths(TZC_CALL_GRAPH* callGraph, bool fromAllRoots);
// A function that calls itself, also through others, when the main function leads to it; else null.
const NUR_Function* findRecursion(TZC_CALL_GRAPH* callGraph);

// Enters a CALL in the lists of its edge and of its function, or takes it out of them.
TZC_ERR addCallSite(NUR_Inst* call);
void removeCallSite(NUR_Inst* call);

TZC_READS_POISON inline bool isCallStill(const NUR_Inst* callSite) {
    return callSite->opcode == NUR_OP_CALL;
}

// Every CALL of the node's function: visit(NUR_Inst*). The record of one that was deleted without
// leaving the lists is passed over: it holds no such CALL any more.
template <class Visit>
void forEachCallOf(const TZC_CALL_GRAPH_NODE* callee, Visit visit) {
    for (auto* half : predecessorEdgesOf<TZC_CALL_EDGE>(callee)) {
        const auto* edge = successorHalf(callee->callGraph->graph, half);
        for (NUR_Inst* call : arrayOf<NUR_Inst*>(edge->callSites)) {
            if (isCallStill(call) && calleeNode(call) == callee) visit(call);
        }
    }
}

}  // namespace tzc
