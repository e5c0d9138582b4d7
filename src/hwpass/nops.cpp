// Two of the first passes of a compile. One is for vision instructions: front ends copy the result
// to its variable by a chain of moves, and the pass lets the instruction write the variable, and
// leaves NOPs in place of the moves. The other deletes all NOPs.
#include <utility>

#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/nur/operand.h"

using namespace tzc;

namespace {

// How often the code names each variable, or register of no variable.
class Mentions {
  public:
    explicit Mentions(TZC_MM* mm) : counts_(mm) {}

    TZC_ERR count(const NUR_Shader* shader) {
        for (NUR_Inst* inst : AllInsts(shader)) {
            TZC_TRY(note(shader, inst->dest));
            for (const NUR_Operand* source : AllSources(inst)) TZC_TRY(note(shader, source));
        }
        return TZC_OK;
    }
    // One mention is that by the destination itself, the other a source.
    bool isWrittenAndReadOnce(const NUR_Operand* dest) const {
        return counts_.get(ownerOf(dest->symbol)) == 2;
    }

  private:
    static const NUR_Symbol* ownerOf(const NUR_Symbol* symbol) {
        const NUR_Symbol* variable = symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : nullptr;
        return variable ? variable : symbol;
    }
    TZC_ERR note(const NUR_Symbol* symbol) {
        return symbol ? counts_.set(ownerOf(symbol), counts_.get(ownerOf(symbol)) + 1) : TZC_OK;
    }
    TZC_ERR note(const NUR_Shader* shader, const NUR_Operand* operand) {
        if (!symbolIn(operand)) return TZC_OK;
        if (isIndexedByRegister(operand)) TZC_TRY(note(symbolAt(shader, indexSymbolId(operand))));
        return note(operand->symbol);
    }

    Map<const NUR_Symbol*, uint32_t> counts_;
};

bool isPlain(const NUR_Operand* operand) {
    return symbolIn(operand) && !isIndexed(operand) && !operand->modifier && !operand->rounding;
}

// Whether `move` copies just what `writer` has written, each channel to the same one.
bool passesOn(const NUR_Inst* move, const NUR_Inst* writer) {
    if (!move || move->opcode != NUR_OP_MOV || !isPlain(writer->dest) || !isPlain(move->dest)) {
        return false;
    }
    const NUR_Operand* source = move->src[0];
    const uint32_t enable = writer->dest->swizzle;
    const bool keepsPlaces =
        NUR_Swizzle_KeepEnabledChannels(enable, source->swizzle) == NUR_SWIZZLE_XYZW;
    return isPlain(source) && source->symbol == writer->dest->symbol &&
           move->dest->swizzle == enable && keepsPlaces;
}

// Front ends let a vision instruction write a register of a global variable first. Inputs, outputs
// and parameters are none, since somebody may read them unseen.
bool startsChain(const NUR_Inst* inst) {
    if (!isVision(inst->opcode) || !passesOn(inst->next, inst)) return false;
    const NUR_Symbol* variable = variableIn(inst->dest);
    return inst->dest->symbol->kind == NUR_SYM_VIRREG && variable &&
           variable->storageClass == NUR_STORAGE_GLOBAL;
}

// The move that writes a variable; null when there is none, or a value on the way is needed.
NUR_Inst* endOfChain(NUR_Inst* writer, const Mentions& mentions) {
    while (passesOn(writer->next, writer) && mentions.isWrittenAndReadOnce(writer->dest)) {
        writer = writer->next;
        if (NUR_Operand_GetUnderlyingSymbol(writer->dest)) return writer;  // no mere register
    }
    return nullptr;
}

}  // namespace

void TZC_MOVFOLD_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_FIRST;
}

uint32_t TZC_MOVFOLD_NeedRun(TZC_PASS_WORKER* worker) {
    return anyInst(shaderOf(worker), startsChain);
}

TZC_ERR TZC_MOVFOLD_Perform(TZC_PASS_WORKER* worker) {
    Mentions mentions(worker->mm);
    TZC_TRY(mentions.count(shaderOf(worker)));
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        NUR_Inst* last = startsChain(inst) ? endOfChain(inst, mentions) : nullptr;
        if (!last) continue;
        std::swap(inst->dest, last->dest);
        for (NUR_Inst* move : InstRange(inst->next, last)) {
            TZC_TRY(NUR_Function_ChangeInstToNop(functionOf(move), move));
        }
        report(worker, TZC_PASS_SPOILS_DEF_USE);
    }
    return TZC_OK;
}

void TZC_REMOVENOP_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_FIRST;
}

uint32_t TZC_REMOVENOP_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_REMOVENOP_Perform(TZC_PASS_WORKER* worker) {
    uint32_t isBlockEmptied = 0;
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        if (inst->opcode != NUR_OP_NOP) continue;
        TZC_TRY(NUR_Function_DeleteInstructionCheckBB(functionOf(inst), inst, &isBlockEmptied));
    }
    if (isBlockEmptied) report(worker, TZC_PASS_SPOILS_CFG);
    return TZC_OK;
}
