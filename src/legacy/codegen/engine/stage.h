// The instructions that a stage gets before and behind its own code, by the flags of the link.
#pragma once

#include "legacy/codegen/codegen.h"

namespace tzc::cg {

ztSTATUS emitPrologues(ztCODEGEN* codegen);
// Sets mainEnd and endPC.
ztSTATUS emitEpilogues(ztCODEGEN* codegen);

}  // namespace tzc::cg
