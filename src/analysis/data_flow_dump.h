// What an analysis over the definitions of a shader found, as text.
#pragma once

#include "analysis/def_use/def_use.h"
#include "tzc/dumper.h"

extern "C" {

// The block's code, then its sets as the registers that the definitions in them write. `function`
// is from the analysis that the sets belong to: reaching definitions or liveness.
TZC_ERR tzcDFA_DumpBBFlow(TZC_DUMPER* dumper, const TZC_DU_INFO* du, const TZC_FUNC_FLOW* function,
                          const TZC_BASIC_BLOCK* block);
// Every block of the graph.
TZC_ERR tzcDFA_DumpCFGFlow(TZC_DUMPER* dumper, const TZC_DU_INFO* du, TZC_BV_DFA* dfa,
                           const TZC_CFG* cfg);

}  // extern "C"
