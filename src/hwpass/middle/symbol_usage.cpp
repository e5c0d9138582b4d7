// Marks the inputs and outputs that no instruction names, so that they get no register and no place
// between the stages. All are marked unused first, and then those that an instruction names are in
// use again. Those of a whole patch are never marked here. A MOV of a variable to itself does not
// count: it goes soon, and the link is to know that it has written nothing.
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "lower/high/distances.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// Sets flags of all variables in the list. Arrays with an element for each vertex keep theirs,
// unless `force` is set.
void _tzcHWP_SetSymbolListFlags(const NUR_Shader* shader, const NUR_IdList& list, uint32_t flags,
                                bool force) {
    for (uint32_t id : idsOf(list)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        if (!symbol || (symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX && !force)) continue;
        symbol->flags |= flags;
    }
}

// Of a uniform the storage class says something else.
bool isVarying(const NUR_Symbol* symbol) {
    return isInputOrOutput(symbol) && symbol->kind == NUR_SYM_VARIABLE;
}

void markUsed(NUR_Symbol* variable) {
    if (!isVarying(variable)) return;
    // Inputs that the shader computes itself are none any more.
    const bool isInput =
        variable->storageClass == NUR_STORAGE_IN || variable->storageClass == NUR_STORAGE_PATCH_IN;
    if (!isInput || !NUR_Symbol_IsVirRegBacked(variable)) variable->flags &= ~NUR_SYMFLAG_UNUSED;
}

void _tzcHWP_MarkOperandSymbolUsed(NUR_Shader* shader, const NUR_Inst* inst,
                                   const NUR_Operand* operand) {
    if (!symbolIn(operand)) return;
    if (isIndexedByRegister(operand)) {
        NUR_Symbol* index = symbolAt(shader, indexSymbolId(operand));
        markUsed(NUR_Symbol_GetVirRegOwnerInfo(shader, index).variable);
    }
    NUR_Symbol* variable = underlyingSymbol(operand);
    if (!isVarying(variable)) return;
    markUsed(variable);
    if (!reachesFurther(inst, operand)) return;
    // TZC_HLEXPAND lets no index lead from one variable to the next. A shader that comes with its
    // structs flattened already may have one that reaches the later members.
    for (uint32_t number = variable->firstVirReg; number < variable->endVirReg; ++number) {
        NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, number);
        if (reg) markUsed(NUR_Symbol_GetVirRegOwnerInfo(shader, reg).variable);
    }
}

// With an index on either side, it may be another element.
bool movesToItself(const NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_MOV) return false;
    const NUR_Operand *dest = inst->dest, *source = inst->src[0];
    return symbolIn(dest) && symbolIn(dest) == symbolIn(source) && !isIndexed(dest) &&
           !isIndexed(source) && !source->modifier;
}

// The next stage may read what a stage declares and leaves undefined, and one that is compiled
// apart cannot know.
void keepDeclaredOutputs(const NUR_Shader* shader) {
    if (!(shader->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM) || shader->kind == NUR_SHADER_FRAGMENT)
        return;
    for (const uint32_t id : idsOf(shader->outputs)) {
        NUR_Symbol* output = symbolAt(shader, id);
        // The last locations are those of clip and cull distances.
        if (output && output->layoutFlags & NUR_LAYOUT_HAS_LOCATION &&
            output->location < kFirstDistanceLocation)
            output->flags &= ~NUR_SYMFLAG_UNUSED;
    }
}

}  // namespace

void TZC_SYMUSAGE_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_MIDDLE;
}

uint32_t TZC_SYMUSAGE_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_SYMUSAGE_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    // Most inputs of these two stages are arrays with an element for each vertex. What the control
    // stage hands to the evaluation stage stays in use on both sides.
    const bool marksArrays = shader->kind == NUR_SHADER_TC || shader->kind == NUR_SHADER_GEOMETRY;
    _tzcHWP_SetSymbolListFlags(shader, shader->attributes, NUR_SYMFLAG_UNUSED, marksArrays);
    _tzcHWP_SetSymbolListFlags(shader, shader->outputs, NUR_SYMFLAG_UNUSED, /*force=*/false);
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (movesToItself(inst)) continue;
        _tzcHWP_MarkOperandSymbolUsed(shader, inst, inst->dest);
        for (const NUR_Operand* source : AllSources(inst))
            _tzcHWP_MarkOperandSymbolUsed(shader, inst, source);
    }
    keepDeclaredOutputs(shader);
    // Only what is in use counts as coming from, or going to, the outside.
    report(worker, TZC_PASS_SPOILS_DEF_USE);
    return TZC_OK;
}
