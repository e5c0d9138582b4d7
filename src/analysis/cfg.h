// Control-flow graphs and their basic blocks.
//
// While a function has its graph, every instruction belongs to one block, the blocks' bounds and
// counts agree with the function's list, and the edges agree with the jumps. The editing functions
// keep this as far as each says; the rest is the caller's. A block may lose all its instructions
// and then has neither a first nor a last one.
#pragma once

#include "nur/flow.h"
#include "nur/views.h"

extern "C" {

// ---- one function's graph

// Replaces a graph that is there. Code that cannot be reached is deleted.
// TZC_ERR_NO_CALL_GRAPH_NODE without a call-graph node.
TZC_ERR tzcCFG_Build(TZC_MM* analysisMM, NUR_Function* function);
// The instructions go back to the function.
TZC_ERR tzcCFG_Destroy(NUR_Function* function);
// The shader's graphs count as built when the main function's is, or in a library the first root's.
uint32_t tzcNUR_IsCFGBuilt(const NUR_Shader* shader);

// ---- blocks. What returns a block returns null when memory is out.

TZC_BASIC_BLOCK* tzcCFG_NewBasicBlock(TZC_CFG* cfg);
// Takes the instructions from first to last; without a first one the block is empty.
TZC_BASIC_BLOCK* tzcCFG_AddBasicBlock(TZC_CFG* cfg, NUR_Inst* first, NUR_Inst* last,
                                      uint32_t flowKind);
TZC_ERR tzcCFG_RemoveBasicBlock(TZC_CFG* cfg, TZC_BASIC_BLOCK* block, uint32_t deleteInstructions);
// The same without a status, for what cannot fail.
void _tzcCFG_DoRemoveBasicBlock(TZC_CFG* cfg, TZC_BASIC_BLOCK* block, uint32_t deleteInstructions);
// Counts the instruction in; the block's bounds are the caller's.
void _tzcBB_AttachInst(TZC_BASIC_BLOCK* block, NUR_Inst* inst);
// Root filter of the walk that finds the code that can be reached.
uint32_t _tzcCFG_SkipNonEntryRoot(TZC_DIRECTED_GRAPH* graph, TZC_DG_NODE* node, void* userData);

// ---- edges

// `kind` (TZC_CFG_EDGE_KIND) also overwrites that of an edge that exists.
TZC_ERR tzcCFG_AddEdge(TZC_CFG* cfg, TZC_BASIC_BLOCK* from, TZC_BASIC_BLOCK* to, uint32_t kind);
TZC_ERR tzcCFG_RemoveEdge(TZC_CFG* cfg, TZC_BASIC_BLOCK* from, TZC_BASIC_BLOCK* to);
TZC_CFG_EDGE* tzcCFG_GetEdge(TZC_CFG* cfg, TZC_BASIC_BLOCK* from, TZC_BASIC_BLOCK* to);

// ---- neighbours; null when there is none

TZC_BASIC_BLOCK* tzcCFG_GetFirstSuccBB(const TZC_BASIC_BLOCK* block);
// Only of a block with exactly two successors.
TZC_BASIC_BLOCK* tzcCFG_GetSecondSuccBB(const TZC_BASIC_BLOCK* block);
// In the order of the code, the entry block before and the exit block after it. An empty block has
// no place there; a function that never returns has no exit block.
TZC_BASIC_BLOCK* tzcCFG_GetNextBBByInstOrder(const TZC_BASIC_BLOCK* block);
TZC_BASIC_BLOCK* tzcCFG_GetPrevBBByInstOrder(const TZC_BASIC_BLOCK* block);
TZC_BASIC_BLOCK* tzcCFG_GetJmpTargetBB(const TZC_BASIC_BLOCK* block);

// ---- changing where a block goes

// Null leaves that successor as it is. A block without a conditional jump has only one, which is
// given as either of the two.
TZC_ERR tzcCFG_ChangeBBSuccessors(TZC_BASIC_BLOCK* block, TZC_BASIC_BLOCK* newTarget,
                                  TZC_BASIC_BLOCK* newFallThrough);
// The block then runs into the next one. It keeps its flow kind.
TZC_ERR tzcCFG_RemoveBBEndJmp(TZC_BASIC_BLOCK* block, uint32_t toNop);

// ---- new code. None of these adds or removes edges; outNewBlock may be null.

TZC_ERR tzcCFG_CopyBBAfter(TZC_BASIC_BLOCK* source, TZC_BASIC_BLOCK* position,
                           TZC_BASIC_BLOCK** outNewBlock);
TZC_ERR tzcCFG_CopyBBBefore(TZC_BASIC_BLOCK* source, TZC_BASIC_BLOCK* position,
                            TZC_BASIC_BLOCK** outNewBlock);
// Copies all but the leading labels to the destination's end, or before the jump at its end;
// stopAtJump leaves out the source's jump and what follows.
TZC_ERR tzcCFG_CopyBBInstsToEnd(TZC_BASIC_BLOCK* destination, TZC_BASIC_BLOCK* source,
                                uint32_t beforeEndJump, uint32_t stopAtJump);
// A block of one instruction without operands, except that a LABEL gets a new label.
TZC_ERR tzcCFG_InsertNewBBBefore(TZC_BASIC_BLOCK* block, uint32_t opcode,
                                 TZC_BASIC_BLOCK** outNewBlock);
TZC_ERR tzcCFG_InsertNewBBAfter(TZC_BASIC_BLOCK* block, uint32_t opcode,
                                TZC_BASIC_BLOCK** outNewBlock);

// ---- work lists. A block is on one list at a time; the caller supplies its list node.

void tzcBB_PushWorkList(TZC_UNI_LIST* list, TZC_UNI_LIST_DATA_NODE* listNode,
                        TZC_BASIC_BLOCK* block);
TZC_BASIC_BLOCK* tzcBB_PopWorkList(TZC_UNI_LIST* list);

// ---- depth-first numbers

TZC_ERR tzcCFG_ResetBBDfsOrders(NUR_Function* function);

}  // extern "C"

namespace tzc {

inline constexpr uint32_t kNoDfsNumber = 0xffffffff;    // until a walk gives one
inline constexpr uint32_t kNoGlobalBlock = 0xffffffff;  // of a block that was removed

// The flow kind of a block of code that ends in the instruction.
uint32_t flowKindOf(const NUR_Inst* last);

}  // namespace tzc
