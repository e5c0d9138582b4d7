// Building control-flow graphs, and the parts that everything else here is made of.
#include "analysis/cfg.h"

#include "analysis/call_graph.h"
#include "analysis/reachability.h"
#include "nur/refusal.h"
#include "nur/views.h"
#include "support/bit_vector.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/function.h"

using namespace tzc;

namespace {

// Reads that can have a long latency: textures, memory, images and attributes.
bool isLoad(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_LOAD:
        case NUR_OP_LOAD_S:
        case NUR_OP_LOAD_L:
        case NUR_OP_IMG_READ:
        case NUR_OP_IMG_READ_3D:
        case NUR_OP_IMG_LOAD:
        case NUR_OP_IMG_LOAD_3D:
        case NUR_OP_VX_IMG_READ:
        case NUR_OP_VX_IMG_READ_3D:
        case NUR_OP_VX_IMG_LOAD:
        case NUR_OP_VX_IMG_LOAD_3D:
        case NUR_OP_LOAD_ATTR:
        case NUR_OP_LOAD_ATTR_O:
        case NUR_OP_ATTR_LD:
            return true;
        default:
            return nurOpcodeIsTextureSample(opcode);
    }
}

bool hasOwnBlock(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_CALL || inst->opcode == NUR_OP_ICALL;
}

// Looks at the instruction in front, so it must not be asked of a function's first one;
// addCodeBlocks() asks only of those that follow another. hasOwnBlock() is tested on both, which
// leaves a call alone in its block.
bool startsBlock(const NUR_Inst* inst) {
    return hasOwnBlock(inst) || inst->opcode == NUR_OP_LABEL || hasOwnBlock(inst->prev) ||
           isJump(inst->prev) || inst->prev->opcode == NUR_OP_RET;
}

TZC_ERR addOuterBlock(TZC_CFG* cfg, uint32_t flowKind) {
    return tzcCFG_AddBasicBlock(cfg, /*first=*/nullptr, /*last=*/nullptr, flowKind)
               ? TZC_OK
               : TZC_ERR_OUT_OF_MEMORY;
}

TZC_ERR addCodeBlocks(TZC_CFG* cfg, const NUR_Function* function) {
    NUR_Inst* last;
    // A move, a CALL, a move, a LABEL and a RET make four blocks, the last of them from the LABEL
    // to the RET. The third ends only because a LABEL follows, so flowKindOf() finds an ordinary
    // instruction at its end.
    for (NUR_Inst* first = firstInst(function); first; first = last->next) {
        last = first;
        while (last->next && !startsBlock(last->next)) last = last->next;
        if (!tzcCFG_AddBasicBlock(cfg, first, last, flowKindOf(last))) return TZC_ERR_OUT_OF_MEMORY;
    }
    return TZC_OK;
}

// A jump without a target gets no edge. A conditional jump to the next block has one edge for both
// ways, marked as that of the jump.
TZC_ERR addEdgesFrom(TZC_CFG* cfg, TZC_BASIC_BLOCK* block, TZC_BASIC_BLOCK* next) {
    if (block->flowKind == TZC_FLOW_RETURN) next = exitBlock(cfg);
    const bool isConditional = block->flowKind == TZC_FLOW_CONDITIONAL;
    if (block->flowKind != TZC_FLOW_JUMP) {
        const uint32_t kind = isConditional ? TZC_EDGE_FALSE : TZC_EDGE_ALWAYS;
        TZC_TRY(tzcCFG_AddEdge(cfg, block, next, kind));
    }
    TZC_BASIC_BLOCK* target = tzcCFG_GetJmpTargetBB(block);
    if (!target) return TZC_OK;
    // Comes after the edge to the next block. If the target is that block, tzcCFG_AddEdge() meets
    // the edge that exists and writes TZC_EDGE_TRUE over TZC_EDGE_FALSE.
    return tzcCFG_AddEdge(cfg, block, target, isConditional ? TZC_EDGE_TRUE : TZC_EDGE_ALWAYS);
}

// The blocks of the code stand behind the entry and the exit, which build() adds first.
TZC_ERR addEdges(TZC_CFG* cfg) {
    TZC_BASIC_BLOCK* exit = exitBlock(cfg);
    TZC_BASIC_BLOCK* block = entryBlock(cfg);
    // With the blocks entry, exit, A and B in this order, plain code gets the edges entry to A, A
    // to B, and B to the exit, which stands in for the block that B lacks. Without code the entry
    // leads straight to the exit.
    auto* next = reinterpret_cast<TZC_BASIC_BLOCK*>(exit->node.link.next);
    const ManyEdges edges(&cfg->graph);  // lists the graph's roots and tails when it goes
    while (block) {
        TZC_TRY(addEdgesFrom(cfg, block, next ? next : exit));
        block = next;
        if (next) next = reinterpret_cast<TZC_BASIC_BLOCK*>(next->node.link.next);
    }
    return TZC_OK;
}

// Fails when code that can be reached jumps to a label that is nowhere. A function that never
// returns loses its exit block too.
TZC_ERR pruneUnreachable(TZC_CFG* cfg) {
    // Code that nothing leads to is a root of the graph as well. Without the filter the walk would
    // start there too, and mark it as reached.
    traverseDepthFirst(&cfg->graph, TZC_DG_FROM_ROOTS, {.rootFilter = _tzcCFG_SkipNonEntryRoot},
                       nullptr);
    // This check has a loop of its own, ahead of the deletions, so that a refusal leaves all
    // instructions in the function. A jump without a target in unreached code is no error, since
    // it is deleted below.
    for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        const bool isReached = block->node.visitMark;
        if (isReached && block->last && isJump(block->last) && !tzcCFG_GetJmpTargetBB(block)) {
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "%s in the %s stage goes to a LABEL that was removed, as it did not "
                              "know the jump: see NUR_Function_BuildLabelReferrers",
                              nameOf(block->last), stageName(functionOf(block)->shader));
        }
    }
    for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
        if (!block->node.visitMark)
            _tzcCFG_DoRemoveBasicBlock(cfg, block, /*deleteInstructions=*/1);
    }
    return TZC_OK;
}

// Cuts the links between a block and records outside of its graph.
void releaseBlock(TZC_CFG* cfg, TZC_BASIC_BLOCK* block, bool deletesInstructions) {
    NUR_Function* function = functionOf(block);
    for (TZC_BIT_VECTOR* set : {&block->dominators, &block->postDominators, &block->domFrontier,
                                &block->postDomFrontier}) {
        tzcBV_Finalize(set);
    }
    _tzcBB_FinalizeReachSets(&block->localReach);
    _tzcBB_FinalizeReachSets(&block->globalReach);
    HashTableView<uint32_t, TZC_BASIC_BLOCK*>(&cfg->owner->callGraph->blockTable)
        .remove(block->globalId);
    block->globalId = kNoGlobalBlock;

    for (NUR_Inst* inst : instsOf(block)) {
        if (deletesInstructions) {
            // Before the deletion, as removeCallSite() reads the opcode, the destination and the
            // function of the CALL. An indirect call is in no list.
            if (inst->opcode == NUR_OP_CALL) removeCallSite(inst);
            (void)NUR_Function_DeleteInstruction(function, inst);
        } else {
            // The instruction outlives its block and has to name its function itself again. With
            // inBlock at 0, tzcCFG_GetJmpTargetBB() does not follow it to a block that is gone.
            inst->function = function;
            inst->inBlock = 0;
        }
    }
}

// The order counts. addEdges() expects the entry and the exit in front; jumps find their targets
// only when all blocks have their instructions; and the walk of pruneUnreachable() needs the roots
// that are listed as addEdges() returns.
TZC_ERR build(TZC_CFG* cfg, const NUR_Function* function) {
    constexpr uint32_t kRoots = 10, kTails = 10;  // there is room for so many at first
    TZC_TRY(tzcDG_Initialize(&cfg->graph, &cfg->pool.mm, kRoots, kTails, sizeof(TZC_CFG_EDGE)));
    TZC_TRY(addOuterBlock(cfg, TZC_FLOW_ENTRY));
    TZC_TRY(addOuterBlock(cfg, TZC_FLOW_EXIT));
    TZC_TRY(addCodeBlocks(cfg, function));
    TZC_TRY(addEdges(cfg));
    return pruneUnreachable(cfg);
}

}  // namespace

// ---- one function's graph

TZC_ERR tzcCFG_Build(TZC_MM* analysisMM, NUR_Function* function) {
    // The graph lies within the function's node, so the call graph must be built first. Building
    // changes the function: instructions that cannot be reached from its start are deleted, such
    // as those between a RET and the next LABEL.
    TZC_CALL_GRAPH_NODE* owner = function->callNode;
    if (!owner) return TZC_ERR_NO_CALL_GRAPH_NODE;
    (void)tzcCFG_Destroy(function);
    TZC_CFG* cfg = &owner->cfg;
    *cfg = {.owner = owner, .analysisMM = analysisMM};
    cfg->domTree.cfg = cfg->postDomTree.cfg = cfg;
    constexpr uint32_t kChunkSize = 16000, kAlignment = 8;
    TZC_ERR err = tzcPMP_Intialize(&cfg->pool, nullptr, kChunkSize, kAlignment, TZC_PMP_POOLED);
    if (!err) err = build(cfg, function);
    // The deletions come last in build(), and nothing fails after them. So after an error the
    // function still has all its instructions, and they are out of the blocks again.
    if (err) (void)tzcCFG_Destroy(function);
    return err;
}

TZC_ERR tzcCFG_Destroy(NUR_Function* function) {
    // The graph must stay whole until all blocks are released, for releaseBlock() finds the block
    // table through its owner. A function without a graph is no error.
    TZC_CFG* cfg = cfgOf(function);
    if (!cfg) return TZC_OK;
    // The edges end with the pool: taking the graph apart would cost the square of its size.
    for (TZC_BASIC_BLOCK* block : blocksOf(cfg))
        releaseBlock(cfg, block, /*deletesInstructions=*/false);
    (void)tzcPMP_Finalize(&cfg->pool);
    *cfg = {};
    return TZC_OK;
}

uint32_t tzcNUR_IsCFGBuilt(const NUR_Shader* shader) {
    const TZC_CALL_GRAPH* callGraph = callGraphOf(shader);
    return callGraph && mainNode(callGraph)->cfg.owner;
}

uint32_t _tzcCFG_SkipNonEntryRoot(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void*) {
    return reinterpret_cast<TZC_BASIC_BLOCK*>(node)->flowKind != TZC_FLOW_ENTRY;
}

TZC_ERR tzcCFG_ResetBBDfsOrders(NUR_Function* function) {
    if (const TZC_CFG* cfg = cfgOf(function)) {
        for (TZC_BASIC_BLOCK* block : blocksOf(cfg)) {
            block->preOrder = block->postOrder = kNoDfsNumber;
        }
    }
    return TZC_OK;
}

// ---- blocks

TZC_BASIC_BLOCK* tzcCFG_NewBasicBlock(TZC_CFG* cfg) {
    TZC_CALL_GRAPH* callGraph = cfg->owner->callGraph;
    auto* block = alloc<TZC_BASIC_BLOCK>(&cfg->pool.mm);
    if (!block) return nullptr;
    tzcDG_InitializeNode(&block->node);
    block->cfg = cfg;
    block->preOrder = block->postOrder = kNoDfsNumber;
    // The count is the call graph's, so that a number stands for one block in the whole shader. It
    // goes up only when the block is in both the table and the graph; a failed attempt leaves the
    // number for the next.
    block->globalId = callGraph->nextBlockId;
    HashTableView<uint32_t, TZC_BASIC_BLOCK*> blocks(&callGraph->blockTable);
    if (blocks.set(block->globalId, block)) return nullptr;
    if (tzcDG_AddNode(&cfg->graph, &block->node)) {
        blocks.remove(block->globalId);
        return nullptr;
    }
    ++callGraph->nextBlockId;
    return block;
}

TZC_BASIC_BLOCK* tzcCFG_AddBasicBlock(TZC_CFG* cfg, NUR_Inst* first, NUR_Inst* last,
                                      uint32_t flowKind) {
    TZC_BASIC_BLOCK* block = tzcCFG_NewBasicBlock(cfg);
    if (!block) return nullptr;
    block->flowKind = flowKind;
    if (!first) return block;
    block->first = first;
    block->last = last;
    for (NUR_Inst* inst : instsOf(block)) _tzcBB_AttachInst(block, inst);
    return block;
}

// Only marks and counts: linking the instruction into the list, and moving the block's first or
// last, is left to the caller. A second call for the same instruction would count it twice.
// Nothing here takes a flag back.
void _tzcBB_AttachInst(TZC_BASIC_BLOCK* block, NUR_Inst* inst) {
    if (isLoad(inst->opcode)) block->flags |= TZC_BBFLAG_READS_MEMORY;
    if (NUR_Inst_IsBarrier(inst)) {
        block->flags |= TZC_BBFLAG_HAS_BARRIER;
        functionOf(inst)->flags |= NUR_FUNCFLAG_HAS_BARRIER;
    }
    inst->block = block;
    inst->inBlock = 1;
    ++block->instCount;
}

TZC_ERR tzcCFG_RemoveBasicBlock(TZC_CFG* cfg, TZC_BASIC_BLOCK* block, uint32_t deleteInstructions) {
    _tzcCFG_DoRemoveBasicBlock(cfg, block, deleteInstructions);
    return TZC_OK;
}

// The block stays in the graph's pool, so a walk may remove the one that it stands on.
void _tzcCFG_DoRemoveBasicBlock(TZC_CFG* cfg, TZC_BASIC_BLOCK* block, uint32_t deleteInstructions) {
    tzcDG_RemoveNode(&cfg->graph, &block->node);
    releaseBlock(cfg, block, deleteInstructions);
    tzcDG_FinalizeNode(&block->node);
}

// ---- edges

TZC_ERR tzcCFG_AddEdge(TZC_CFG* cfg, TZC_BASIC_BLOCK* from, TZC_BASIC_BLOCK* to, uint32_t kind) {
    auto* edge = reinterpret_cast<TZC_CFG_EDGE*>(
        tzcDG_AddEdge(&cfg->graph, &from->node, &to->node, nullptr));
    if (!edge) return TZC_ERR_OUT_OF_MEMORY;
    // An edge has a half for each of its two blocks, and the kind must be the same in both,
    // whichever side a walk comes from.
    edge->kind = predecessorHalf(cfg->graph, edge)->kind = kind;
    return TZC_OK;
}

TZC_ERR tzcCFG_RemoveEdge(TZC_CFG* cfg, TZC_BASIC_BLOCK* from, TZC_BASIC_BLOCK* to) {
    tzcDG_RemoveEdge(&cfg->graph, &from->node, &to->node);
    return TZC_OK;
}

TZC_CFG_EDGE* tzcCFG_GetEdge(TZC_CFG* cfg, TZC_BASIC_BLOCK* from, TZC_BASIC_BLOCK* to) {
    return reinterpret_cast<TZC_CFG_EDGE*>(tzcDG_GetEdge(&cfg->graph, &from->node, &to->node));
}

// ---- neighbours

static TZC_BASIC_BLOCK* successorAt(const TZC_UNI_LIST_NODE* edge) {
    return edge ? reinterpret_cast<TZC_BASIC_BLOCK*>(
                      reinterpret_cast<const TZC_DG_EDGE*>(edge)->neighbour)
                : nullptr;
}

TZC_BASIC_BLOCK* tzcCFG_GetFirstSuccBB(const TZC_BASIC_BLOCK* block) {
    return successorAt(block->node.successors.head);
}

TZC_BASIC_BLOCK* tzcCFG_GetSecondSuccBB(const TZC_BASIC_BLOCK* block) {
    const TZC_UNI_LIST& successors = block->node.successors;
    // Null for a single edge too, as after a conditional jump to the next block, so null does not
    // mean that the block ends without a condition.
    return tzcUNILST_GetNodeCount(&successors) == 2 ? successorAt(successors.tail) : nullptr;
}

TZC_BASIC_BLOCK* tzcCFG_GetNextBBByInstOrder(const TZC_BASIC_BLOCK* block) {
    return nextInOrder(block);
}

TZC_BASIC_BLOCK* tzcCFG_GetPrevBBByInstOrder(const TZC_BASIC_BLOCK* block) {
    if (!block->first && block->flowKind != TZC_FLOW_EXIT) return nullptr;
    const NUR_Inst* previous = block->first ? block->first->prev : lastInst(functionOf(block));
    if (previous) return previous->inBlock ? previous->block : nullptr;
    // Nothing stands in front of the function's first instruction, or the function is empty. So
    // the entry comes before the first block of the code and, in an empty function, before the
    // exit.
    TZC_BASIC_BLOCK* entry = entryBlock(block->cfg);
    return entry != block ? entry : nullptr;
}

TZC_BASIC_BLOCK* tzcCFG_GetJmpTargetBB(const TZC_BASIC_BLOCK* block) {
    const NUR_Label* label = block->last ? jumpTarget(block->last) : nullptr;
    const NUR_Inst* target = label ? label->definition : nullptr;
    return target && target->inBlock ? target->block : nullptr;
}

// ---- work lists

void tzcBB_PushWorkList(TZC_UNI_LIST* list, TZC_UNI_LIST_DATA_NODE* listNode,
                        TZC_BASIC_BLOCK* block) {
    // The caller provides the list node, which must last until it is popped. Nothing here tests
    // isInWorkList, so a caller that wants a block in the list only once has to ask before
    // pushing. Popping clears it, and the block may be pushed again while it is worked on.
    tzcULDNODE_Initialize(listNode, block);
    tzcUNILST_Append(list, &listNode->links);
    block->isInWorkList = 1;
}

TZC_BASIC_BLOCK* tzcBB_PopWorkList(TZC_UNI_LIST* list) {
    auto* head = reinterpret_cast<TZC_UNI_LIST_DATA_NODE*>(tzcUNILST_RemoveHead(list));
    auto* block = static_cast<TZC_BASIC_BLOCK*>(tzcULDNODE_GetUserData(head));
    if (block) block->isInWorkList = 0;
    return block;
}

namespace tzc {

uint32_t flowKindOf(const NUR_Inst* last) {
    // addEdgesFrom() chooses the edges by this result. TZC_FLOW_ORDINARY is for a block that
    // merely stops in front of a LABEL or a call, or at the end of the code, and runs on into what
    // follows.
    switch (last->opcode) {
        case NUR_OP_JMP:
            return TZC_FLOW_JUMP;
        case NUR_OP_JMPC:
        case NUR_OP_JMP_ANY:
            return TZC_FLOW_CONDITIONAL;
        case NUR_OP_CALL:
        case NUR_OP_ICALL:
            return TZC_FLOW_CALL;
        case NUR_OP_RET:
            return TZC_FLOW_RETURN;
        default:
            return TZC_FLOW_ORDINARY;
    }
}

}  // namespace tzc
