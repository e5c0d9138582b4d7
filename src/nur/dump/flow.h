// The control-flow graph as text. With `indent` a block's instructions start at a tab stop.
#pragma once

#include "nur/flow.h"
#include "tzc/dumper.h"

extern "C" {

// A line with the block's number, its neighbours and its length.
TZC_ERR tzcCFG_DumpBBHeader(TZC_DUMPER* dumper, const TZC_BASIC_BLOCK* block);
TZC_ERR tzcCFG_DumpBB(TZC_DUMPER* dumper, const TZC_BASIC_BLOCK* block, uint32_t indent);
// Both blocks and those between them, as their instructions lie in the function.
TZC_ERR tzcCFG_DumpBBRange(TZC_DUMPER* dumper, const TZC_BASIC_BLOCK* first,
                           const TZC_BASIC_BLOCK* last, uint32_t indent);
TZC_ERR tzcCFG_Dump(TZC_DUMPER* dumper, const TZC_CFG* cfg, uint32_t indent);

}  // extern "C"
