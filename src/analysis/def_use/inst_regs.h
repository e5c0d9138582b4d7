// Which registers the operands of an instruction name. A register's number, a count of registers in
// a row and a mask of channels say what is read; what is written is a DefRange (def_use.h).
#pragma once

#include "nur/code/questions.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/operand.h"

namespace tzc {

// visit(reg, channel)
template <class Visit>
void forEachRegChannel(uint32_t first, uint32_t count, uint32_t channelMask, Visit visit) {
    for (uint32_t reg = first; reg != first + count; ++reg) {
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            if (nurEnableHas(channelMask, channel)) visit(reg, channel);
        }
    }
}

// The register that an operand names, unless it is that of an input or an output. Most are of
// neither, and need not go through NUR_Operand_GetOperandInfo().
inline uint32_t plainRegOf(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || operand->symbol->kind != NUR_SYM_VIRREG)
        return NUR_NONE;
    const NUR_Symbol* owner = variableOf(operand->symbol);
    const bool isPlain = !owner || ((owner->storageClass == NUR_STORAGE_NONE ||
                                     owner->storageClass == NUR_STORAGE_LOCAL ||
                                     owner->storageClass == NUR_STORAGE_GLOBAL) &&
                                    !(owner->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX) &&
                                    owner->nameId != NUR_NAME_GL_SAMPLE_MASK);
    return isPlain ? operand->symbol->regNumber : NUR_NONE;
}

inline bool hasRegister(const NUR_OperandInfo& info) {
    return info.flags & NUR_OPNDINFO_VIRREG && info.symbolReg != NUR_NONE;
}

struct RegRange {
    uint32_t first;
    uint32_t count;
};

// The element of an array that a constant index names; all of the array for any other index, and
// for one that lies outside.
inline RegRange accessedElements(const NUR_OperandInfo& array, const NUR_OperandInfo& index) {
    if (index.flags & NUR_OPNDINFO_IMMEDIATE) {
        const uint32_t reg = array.symbolReg + index.first;
        if (reg - array.first < array.count) return {reg, 1};
    }
    return {array.first, array.count};
}

// visit(operand, its information, the registers read) if the operand reads any. A COPY reads the
// whole variable that it names, and any other instruction one register.
template <class Visit>
void visitRead(NUR_Inst* inst, NUR_Operand* operand, Visit& visit) {
    NUR_OperandInfo info;
    NUR_Operand_GetOperandInfo(inst, operand, &info);
    if (!hasRegister(info)) return;
    const bool isCopied = inst->opcode == NUR_OP_COPY;
    visit(operand, info, isCopied ? RegRange{info.first, info.count} : RegRange{info.symbolReg, 1});
}

// The same for all that an instruction reads.
template <class Visit>
void forEachRead(NUR_Inst* inst, Visit visit) {
    NUR_OperandInfo info;
    if (inst->opcode == NUR_OP_LDARR) {
        NUR_OperandInfo index;
        NUR_Operand_GetOperandInfo(inst, inst->src[1], &index);
        if (hasRegister(index)) visit(inst->src[1], index, RegRange{index.symbolReg, 1});
        NUR_Operand_GetOperandInfo(inst, inst->src[0], &info);
        if (hasRegister(info)) visit(inst->src[0], info, accessedElements(info, index));
        return;
    }
    for (NUR_Operand* operand : AllSources(inst)) {
        if (operand->kind != NUR_OPND_IMMEDIATE) visitRead(inst, operand, visit);
    }
}

}  // namespace tzc
