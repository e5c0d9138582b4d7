// How constant propagation goes past an instruction (evaluate.cpp): what is known of its operands,
// and what the last walk makes of it.
#pragma once

#include "opt/constants/state.h"

namespace tzc {

// By channel of the destination.
using Lanes = std::array<MaybeConstant, NUR_CHANNEL_COUNT>;

// ---- reading

// The register of an operand that is followed, else NUR_NONE.
uint32_t tzcCPF_GetTempIndex(const TZC_CPF& cpf, const NUR_Operand* operand);
// What a lane of the source reads, `element` registers further on, as the type that it is read as.
MaybeConstant tzcCPF_GetSrcChannelConst(const TZC_CPF& cpf, const NUR_Operand* source,
                                        uint32_t lane, uint32_t element = 0);

// ---- writing

void tzcCPF_SetDestChannelNonConst(TZC_CPF& cpf, NUR_Inst* inst, uint32_t channels);
// Of the enabled channels; the others keep what they had.
TZC_ERR tzcCPF_SetDestChannelConst(TZC_CPF& cpf, const NUR_Inst* inst, const Lanes& results,
                                   uint32_t element = 0);
// The value that the destination of a move gets from a constant; none when the move changes its
// bits.
MaybeConstant moved(const NUR_Inst* inst, MaybeConstant value);

// ---- rewriting: rewrite.cpp

void traceRewritten(TZC_CPF& cpf, const NUR_Inst* inst);
// Whether one channel of the result holds several values, so that the enabled ones do not tell what
// is read.
bool writesPacked(const NUR_Inst* inst);
bool areAllKnown(const NUR_Inst* inst, const Lanes& results);
// Makes the instruction a move of its result, which is all known.
TZC_ERR tzcCPF_FoldInst(TZC_CPF& cpf, NUR_Inst* inst, const Lanes& results);
// Puts what is constant into the sources.
TZC_ERR propagateIntoSources(TZC_CPF& cpf, NUR_Inst* inst);

// ---- LDARR and STARR: arrays.cpp

TZC_ERR evaluateArrayLoad(TZC_CPF& cpf, NUR_Inst* inst, CpfMode mode);
TZC_ERR evaluateArrayStore(TZC_CPF& cpf, NUR_Inst* inst, CpfMode mode);

}  // namespace tzc
