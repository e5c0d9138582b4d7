// Every machine instruction goes through here, and comes out as one or more that the chip can run.
// Scratch registers that this takes stay taken until the caller releases them.
#pragma once

#include "legacy/codegen/machine/registers.h"
#include "legacy/codegen/machine/words.h"

// Splits and emulates integer operations, then appends.
ztSTATUS _ztCG_EmitInstruction(ztCODEGEN* codegen, TZC_MC_INST inst);
// For what needs no such splitting. A branch or call goes to codegen->branchTarget.
ztSTATUS _ztCG_AppendInstruction(ztCODEGEN* codegen, TZC_MC_INST inst);

// Lets the slot read a copy of its register, with the same swizzle and modifiers.
ztSTATUS _ztCG_CopySourceToScratch(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot);

inline uint32_t _ztCG_GetCurrentPc(const ztCODEGEN* codegen) {
    return codegen->currentFunction->code.insts.size();
}
// Null when the next instruction can be reached without it.
inline TZC_MC_INST* _ztCG_GetLastEmitted(const ztCODEGEN* codegen) {
    return codegen->lastRunsOn ? codegen->currentFunction->code.insts.end() - 1 : nullptr;
}

namespace tzc::cg {

// An instruction reads at most one constant register: the others are copied.
ztSTATUS readOneConstantRegister(ztCODEGEN* codegen, TZC_MC_INST& inst);
// Before an instruction is split by channels: copies the sources of which one part would overwrite
// what another reads.
ztSTATUS separateSources(ztCODEGEN* codegen, TZC_MC_INST& inst);

}  // namespace tzc::cg
