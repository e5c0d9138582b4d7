// Keeping the def-use information up, by whole instructions and operands. A null `du` keeps
// nothing.
//
//     Emitter code = Emitter::before(inst, upkeep(du));   // finish() records what is written
//
//     forgetUsage(du, inst, source);
//     ... change the source ...
//     TZC_TRY(recordUsage(du, inst, source));
#pragma once

#include "analysis/def_use/def_use.h"
#include "nur/emitter.h"

namespace tzc {

// Instructions that were there before do not learn by this that they now read a new definition:
// record their usages anew, or let the definition take them over.
Upkeep upkeep(TZC_DU_INFO* du);

TZC_ERR recordDefs(TZC_DU_INFO* du, NUR_Inst* inst);
void forgetDefs(TZC_DU_INFO* du, NUR_Inst* inst);

// Links the operand with the definitions that reach it. That is exact when a register has one
// definition or the last one lies close by; else it is linked with all that the register has.
TZC_ERR recordUsage(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand);
void forgetUsage(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand);
// Exact, for an operand that reads the same values as another one, or some of its channels.
TZC_ERR copyUsage(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand, const NUR_Inst* fromInst,
                  const NUR_Operand* from);
// Adds to the operand's usage, if it has one, those of the definitions that are of this channel.
TZC_ERR copyChannelLinks(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand, uint32_t reg,
                         uint32_t channel, std::span<const uint32_t> from);
TZC_ERR recordUsages(TZC_DU_INFO* du, NUR_Inst* inst);
// An EMIT also loses the outputs that it reads, which recordUsages() does not bring back: only one
// that goes may forget them.
void forgetUsages(TZC_DU_INFO* du, NUR_Inst* inst);

// Whoever reads a register channel from `from` reads it from `to` as well, where both define it.
TZC_ERR takeOverUsages(TZC_DU_INFO* du, NUR_Inst* to, NUR_Inst* from);

// With its usages and definitions. *outEmptied, if given, becomes 1 when that empties a block.
TZC_ERR deleteInst(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t* outEmptied = nullptr);

}  // namespace tzc
