// Decides the precisions that a shader has left open. An operand finds its precision in one of two
// places:
//
//     symbol->precision      what the shader has declared. It counts unless it is NUR_PRECISION_ANY
//     operand->precision     counts for such an open symbol. This is decided here
//
// A result gets the precision that follows from the sources. The operands further down that read it
// get the same: until then it is noted in symbol->declaredPrecision, which nothing else reads. So
// that is always the one of the value that was written last. A loop is walked only once: what its
// top reads of the round before has the precision of what was written above the loop.
#include <cstring>

#include "hwpass/low/steps.h"
#include "hwpass/walks.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// The base sampler stands for all samplers of the shader, as an array that a number indexes.
bool isBaseSampler(const NUR_Shader* shader, const NUR_Operand* operand) {
    return namesSymbol(operand->kind) && operand->symbol->kind == NUR_SYM_SAMPLER &&
           !std::strcmp(textAt(shader, operand->symbol->nameId), "#BaseSamplerSym");
}

void _tzcHWP_FillAnyPrecision(const NUR_Shader* shader, NUR_Operand* operand) {
    if (!operand) return;
    if (operand->kind == NUR_OPND_PARAMETERS) {
        for (NUR_Operand* arg : argsOf(operand->parameters)) _tzcHWP_FillAnyPrecision(shader, arg);
    } else if (operand->kind == NUR_OPND_TEXLD) {
        for (NUR_Operand* modifier : operand->texld) _tzcHWP_FillAnyPrecision(shader, modifier);
    } else if (namesSymbol(operand->kind) && !isBaseSampler(shader, operand) &&
               NUR_Operand_GetPrecision(operand) == NUR_PRECISION_ANY) {
        operand->precision = operand->symbol->declaredPrecision;
    }
}

void declareLocalsHigh(NUR_Shader* shader, NUR_Function* function) {
    for (NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(&function->localSymbolTable)) {
        if (symbol.precision != NUR_PRECISION_ANY) continue;
        symbol.declaredPrecision = NUR_PRECISION_HIGH;
        NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, firstRegOf(&symbol));
        if (reg) reg->declaredPrecision = NUR_PRECISION_HIGH;
    }
}

}  // namespace

void decidePrecisions(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) declareLocalsHigh(shader, function);
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (NUR_Operand* source : sourcesOf(inst)) _tzcHWP_FillAnyPrecision(shader, source);
        // Class 0: the operation gives no precision to its result.
        if (!nurOpcodePrecisionClass(&opcodeInfo(inst->opcode)) || !symbolIn(inst->dest) ||
            NUR_Operand_GetPrecision(inst->dest) != NUR_PRECISION_ANY) {
            continue;
        }
        // The base sampler itself has no precision that could count, but the index has.
        const bool picksSampler =
            inst->opcode == NUR_OP_LDARR && isBaseSampler(shader, inst->src[0]);
        inst->dest->precision = picksSampler ? NUR_Operand_GetPrecision(inst->src[1])
                                             : NUR_Inst_ComputeResultPrecision(inst);
        inst->dest->symbol->declaredPrecision = inst->dest->precision;
    }
}

}  // namespace tzc
