// The control-flow graphs of a whole shader, and which block can run after which, calls included.
//
// Returns are not paired with their calls: a callee's exit leads to the blocks behind all its
// calls. The relation costs the square of the number of blocks, so it is built when it is first
// needed; blocks added since have empty sets.
#pragma once

#include "analysis/data_flow.h"

extern "C" {

// Every function's graph. Needs the call graph.
TZC_ERR tzcNUR_BuildCFG(TZC_MM* analysisMM, NUR_Shader* shader);
TZC_ERR tzcNUR_DestroyCFG(NUR_Shader* shader);
TZC_ERR tzcNUR_BuildBBReachRelation(NUR_Shader* shader);
TZC_ERR _tzcNUR_FinalizeBBReachRelation(NUR_Shader* shader);
TZC_ERR tzcNUR_ResetBBDfsOrders(NUR_Shader* shader);

TZC_ERR _tzcBB_InitializeReachSets(TZC_BB_REACH_SETS* sets, TZC_MM* mm, uint32_t bits);
void _tzcBB_FinalizeReachSets(TZC_BB_REACH_SETS* sets);

// The relation as a forward problem whose elements are the shader's blocks.
uint32_t _tzcBBREACH_GenKill(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcBBREACH_InitBlock(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcBBREACH_Transfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcBBREACH_Combine(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcBBREACH_CallTransfer(TZC_BV_DFA* dfa, TZC_BB_FLOW* flow);
uint32_t _tzcBBREACH_FuncCombine(TZC_BV_DFA* dfa, TZC_FUNC_FLOW* flow);

}  // extern "C"

namespace tzc {

// Whoever reads the sets of a block calls this first.
TZC_ERR needReachRelation(TZC_CALL_GRAPH* callGraph);

}  // namespace tzc
