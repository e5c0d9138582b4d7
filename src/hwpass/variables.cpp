#include "hwpass/variables.h"

#include <algorithm>
#include <bitset>

#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/hw_states.h"
#include "tzc/nur/api.h"

namespace tzc {

NUR_Symbol* findLive(const NUR_Shader* shader, const NUR_IdList& variables, uint32_t nameId) {
    for (uint32_t id : idsOf(variables)) {
        NUR_Symbol* variable = symbolAt(shader, id);
        if (isLive(variable) && variable->nameId == nameId) return variable;
    }
    return nullptr;
}

// Behind the others. Where stages are linked apart the position has the last index, so nothing fits
// behind it, and what comes late takes the first that is free.
int32_t nextIoIndex(const NUR_Shader* shader, const NUR_IdList& variables) {
    std::bitset<TZC_HW_IO_LINK_COUNT> taken;
    int32_t next = -1;
    for (uint32_t id : idsOf(variables)) {
        const NUR_Symbol* variable = symbolAt(shader, id);
        if (!isLive(variable) || variable->ioIndex < 0) continue;
        const auto count = static_cast<int32_t>(NUR_Symbol_GetVirRegCount(shader, variable));
        const int32_t end = variable->ioIndex + count;
        next = std::max(next, end);
        for (int32_t i = variable->ioIndex; i < std::min(end, TZC_HW_IO_LINK_COUNT); ++i)
            taken[i] = true;
    }
    if (next < TZC_HW_IO_LINK_COUNT || taken.all()) return next;
    for (next = 0; taken[next];) ++next;
    return next;
}

TZC_ERR useBuiltinInput(NUR_Shader* shader, uint32_t nameId, uint32_t typeId,
                        NUR_Symbol** outInput) {
    NUR_Symbol* input = NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, nameId);
    if (!isLive(input)) {
        const int32_t ioIndex = nextIoIndex(shader, shader->attributes);
        if (!input) input = NUR_Shader_AddInput(shader, typeId, /*perPatch=*/false, nameId);
        if (!input) return TZC_ERR_OUT_OF_MEMORY;
        input->flags &= ~NUR_SYMFLAG_UNUSED;
        input->flags |= NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_STATICALLY_USED;
        input->ioIndex = ioIndex;
    }
    *outInput = input;
    NUR_Symbol* reg;
    return registerOfVariable(shader, input, &reg);
}

TZC_ERR registerOfVariable(NUR_Shader* shader, NUR_Symbol* variable, NUR_Symbol** outReg) {
    const uint32_t number = firstRegOf(variable);
    *outReg = number == NUR_NONE ? nullptr : NUR_Shader_FindVirRegSymbol(shader, number);
    if (*outReg && variableOf(*outReg) == variable) return TZC_OK;
    TZC_TRY(addRegister(shader, innermostType(shader, variable->typeId).typeId, variable->precision,
                        outReg));
    NUR_Symbol* reg = *outReg;
    reg->variableId = variable->id;
    variable->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
    variable->firstVirReg = reg->regNumber;
    variable->endVirReg = reg->endVirReg = reg->regNumber + 1;
    return TZC_OK;
}

void raiseVariable(NUR_Shader* shader, NUR_Symbol* variable) {
    variable->precision = NUR_PRECISION_HIGH;
    const uint32_t first = firstRegOf(variable);
    if (first == NUR_NONE) return;
    const uint32_t end =
        std::max(first + NUR_Symbol_GetVirRegCount(shader, variable), variable->endVirReg);
    for (uint32_t number = first; number < end; ++number) {
        NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, number);
        if (reg) reg->precision = NUR_PRECISION_HIGH;
    }
}

NUR_Symbol* variableIn(const NUR_Operand* operand) {
    NUR_Symbol* symbol = symbolIn(operand);
    if (symbol && symbol->kind == NUR_SYM_VIRREG) symbol = variableOf(symbol);
    const bool isVariable =
        symbol && (symbol->kind == NUR_SYM_VARIABLE || symbol->kind == NUR_SYM_FIELD);
    return isVariable ? symbol : nullptr;
}

bool reachesFurther(const NUR_Inst* inst, const NUR_Operand* operand) {
    const auto isRunTime = [](const NUR_Operand* index) {
        return index->kind != NUR_OPND_IMMEDIATE;
    };
    switch (inst->opcode) {
        case NUR_OP_LDARR:
            return operand == inst->src[0];
        case NUR_OP_STARR:
            return operand == inst->dest;
        case NUR_OP_ATTR_LD:
            return operand == inst->src[0] && isRunTime(inst->src[2]);
        case NUR_OP_ATTR_ST:
            return operand == inst->dest && isRunTime(inst->src[1]);
        default:
            return hasRunTimeIndex(operand);
    }
}

bool isInputOrOutput(const NUR_Symbol* symbol) {
    return symbol && symbol->storageClass >= NUR_STORAGE_IN &&
           symbol->storageClass <= NUR_STORAGE_INOUT;
}

uint32_t channelsReadAnywhere(const NUR_Shader* shader, const NUR_Symbol* variable) {
    uint32_t channels = 0;
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (const NUR_Operand* source : AllSources(inst)) {
            if (variableIn(source) != variable) continue;
            channels |= channelsRead(inst, source);
        }
    }
    return channels;
}

uint32_t channelsWrittenAnywhere(const NUR_Shader* shader, const NUR_Symbol* variable) {
    uint32_t channels = 0;
    for (const NUR_Inst* inst : AllInsts(shader))
        if (variableIn(inst->dest) == variable && !isPlainStore(inst->opcode))
            channels |= inst->dest->swizzle;
    return channels;
}

bool isWritten(const NUR_Shader* shader, const NUR_Symbol* variable) {
    return anyInst(shader, [variable](const NUR_Inst* inst) {
        // The destination of a store only says the type.
        return variableIn(inst->dest) == variable && !isPlainStore(inst->opcode);
    });
}

TZC_ERR getDriverUniform(NUR_Shader* shader, const DriverUniform& wanted, NUR_Symbol** outSymbol) {
    const TZC_ERR err = NUR_Shader_AddCompilerUniform(shader, wanted.name,
                                                      typeAt(shader, wanted.typeId), outSymbol);
    if (err) return err == TZC_ERR_ALREADY_PRESENT ? TZC_OK : err;
    (*outSymbol)->storageClass = wanted.kind;
    (*outSymbol)->addressSpace = NUR_ADDRSPACE_CONSTANT;
    (*outSymbol)->precision = wanted.precision;
    return TZC_OK;
}

}  // namespace tzc
