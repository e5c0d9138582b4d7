// a[i + k] becomes (a + k)[i], where a + k is the register that lies k behind a:
//
//     ADD   t, i, 2          ADD   t, i, 0
//     MOVA  u, t             MOVA  u, t
//     LDARR x, a, u          LDARR x, a+2, u
#include "hwpass/low/steps.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/symbol/reg_symbol.h"
#include "support/vector.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// How many sources read each register.
TZC_ERR countReads(const NUR_Shader* shader, Vector<uint32_t>* counts) {
    TZC_TRY(counts->resize(shader->nextVirReg));
    const auto note = [counts](const NUR_Symbol* symbol) {
        if (symbol && firstRegOf(symbol) < counts->size()) ++(*counts)[firstRegOf(symbol)];
    };
    const auto noteIndex = [&](const NUR_Operand* operand) {
        if (symbolIn(operand) && isIndexedByRegister(operand)) {
            note(symbolAt(shader, indexSymbolId(operand)));
        }
    };
    for (NUR_Inst* inst : AllInsts(shader)) {
        noteIndex(inst->dest);
        for (const NUR_Operand* source : AllSources(inst)) {
            note(symbolIn(source));
            noteIndex(source);
        }
    }
    return TZC_OK;
}

// Whether `writer` makes all that the source reads, in a register that is no more than a temporary.
bool feeds(const NUR_Inst* writer, uint32_t opcode, const NUR_Operand* source) {
    if (!writer || writer->opcode != opcode || writer->condition) return false;
    const NUR_Operand* dest = writer->dest;
    const NUR_Symbol* variable = variableIn(dest);
    return symbolIn(dest) && dest->symbol->kind == NUR_SYM_VIRREG &&
           symbolIn(source) == dest->symbol && !isIndexed(dest) && !isIndexed(source) &&
           !dest->modifier && !source->modifier &&
           nurEnableHas(dest->swizzle, nurSwizzleChannel(source->swizzle, NUR_CHANNEL_X)) &&
           (!variable || (!isInputOrOutput(variable) && !NUR_Symbol_SpansMultipleRegs(variable)));
}

// The register `offset` further on in the same array; null when there is none.
NUR_Symbol* elementBehind(NUR_Shader* shader, const NUR_Operand* array, int32_t offset) {
    const NUR_Symbol* variable = variableIn(array);
    if (!variable || variable->kind != NUR_SYM_VARIABLE || array->symbol->kind != NUR_SYM_VIRREG) {
        return nullptr;
    }
    const uint32_t first = variable->firstVirReg;
    const uint32_t count = NUR_Symbol_GetVirRegCount(shader, variable);
    // A member of a flattened array of structs reaches beyond its own registers.
    if (variable->endVirReg && variable->endVirReg != first + count) return nullptr;
    const uint32_t element = array->symbol->regNumber + static_cast<uint32_t>(offset);
    return element - first < count ? NUR_Shader_FindVirRegSymbol(shader, element) : nullptr;
}

}  // namespace

TZC_ERR mergeConstantOffsets(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    Vector<uint32_t> reads(worker->mm);
    for (NUR_Inst* inst : AllInsts(shader)) {
        const bool isLoad = inst->opcode == NUR_OP_LDARR;
        if (!isLoad && inst->opcode != NUR_OP_STARR) continue;
        NUR_Inst* mova = inst->prev;
        if (!feeds(mova, NUR_OP_MOVA, inst->src[isLoad ? 1 : 0]) ||
            !feeds(mova->prev, NUR_OP_ADD, mova->src[0])) {
            continue;
        }
        NUR_Inst* add = mova->prev;
        NUR_Operand* offset = add->src[1];
        if (offset->kind != NUR_OPND_IMMEDIATE || offset->modifier ||
            (typeInfo(add->dest).componentTypeId != NUR_TYPE_INT &&
             typeInfo(add->dest).componentTypeId != NUR_TYPE_UINT)) {
            continue;
        }
        NUR_Operand* array = isLoad ? inst->src[0] : inst->dest;
        NUR_Symbol* element = elementBehind(shader, array, static_cast<int32_t>(offset->immediate));
        if (!element) continue;
        if (reads.empty()) TZC_TRY(countReads(shader, &reads));
        if (reads[add->dest->symbol->regNumber] != 1 || reads[mova->dest->symbol->regNumber] != 1) {
            continue;
        }
        array->symbol = element;
        offset->immediate = 0;
        report(worker, TZC_PASS_SPOILS_DEF_USE);
    }
    return TZC_OK;
}

}  // namespace tzc
