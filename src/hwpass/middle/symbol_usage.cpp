// Marks the inputs and outputs that no instruction names, so that they get no register and no place
// between the stages. Which lists are looked at, the pipeline says in `passData`. All in these are
// marked unused first, and then those that an instruction names are in use again.
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "lower/high/distances.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// Changes flags of all variables in the list. Arrays with an element for each vertex keep theirs,
// unless `force` is set.
void _tzcHWP_SetSymbolListFlags(const NUR_Shader* shader, const NUR_IdList& list, uint32_t mask,
                                bool set, bool force = false) {
    for (uint32_t id : idsOf(list)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        if (!symbol || (symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX && !force)) continue;
        symbol->flags = set ? symbol->flags | mask : symbol->flags & ~mask;
    }
}

void markUsed(const TZC_SYMUSAGE_PASS_DATA& wanted, NUR_Symbol* variable) {
    if (!variable || variable->kind != NUR_SYM_VARIABLE) return;
    const bool wantsInputs = wanted.inputs || wanted.perPatchInputs;
    const bool wantsOutputs = wanted.outputs || wanted.perPatchOutputs;
    bool isUsed = false;
    switch (variable->storageClass) {
        case NUR_STORAGE_IN:
        case NUR_STORAGE_PATCH_IN:
            // Those that the shader computes itself are no inputs any more.
            isUsed = wantsInputs && !NUR_Symbol_IsVirRegBacked(variable);
            break;
        case NUR_STORAGE_OUT:
        case NUR_STORAGE_PATCH_OUT:
            isUsed = wantsOutputs;
            break;
        case NUR_STORAGE_INOUT:
            isUsed = wantsInputs || wantsOutputs;
            break;
    }
    if (isUsed) variable->flags &= ~NUR_SYMFLAG_UNUSED;
}

// Whether the operand stands for any register from its own to the end of its variable.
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

void _tzcHWP_MarkOperandSymbolUsed(NUR_Shader* shader, const NUR_Inst* inst,
                                   const TZC_SYMUSAGE_PASS_DATA& wanted,
                                   const NUR_Operand* operand) {
    if (!symbolIn(operand)) return;
    if (isIndexedByRegister(operand)) {
        NUR_Symbol* index = symbolAt(shader, indexSymbolId(operand));
        markUsed(wanted, NUR_Symbol_GetVirRegOwnerInfo(shader, index).variable);
    }
    NUR_Symbol* variable = underlyingSymbol(operand);
    if (!variable || variable->kind != NUR_SYM_VARIABLE ||
        variable->storageClass > NUR_STORAGE_INOUT)
        return;
    markUsed(wanted, variable);
    if (!reachesFurther(inst, operand)) return;
    // The operand also reaches the later members of a flattened struct, which have symbols of their
    // own.
    for (uint32_t number = variable->firstVirReg; number < variable->endVirReg; ++number) {
        NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, number);
        if (reg) markUsed(wanted, NUR_Symbol_GetVirRegOwnerInfo(shader, reg).variable);
    }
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
    const auto& wanted = *static_cast<const TZC_SYMUSAGE_PASS_DATA*>(worker->passData);
    const auto markUnused = [&](const NUR_IdList& list, bool force = false) {
        _tzcHWP_SetSymbolListFlags(shader, list, NUR_SYMFLAG_UNUSED, /*set=*/true, force);
    };
    // The inputs of these two stages are all such arrays.
    if (wanted.inputs)
        markUnused(shader->attributes,
                   shader->kind == NUR_SHADER_TC || shader->kind == NUR_SHADER_GEOMETRY);
    if (wanted.outputs) markUnused(shader->outputs);
    if (wanted.perPatchInputs) markUnused(shader->perPatchInputs);
    if (wanted.perPatchOutputs) markUnused(shader->perPatchOutputs);
    if (wanted.uniforms) {
        _tzcHWP_SetSymbolListFlags(shader, shader->uniforms,
                                   NUR_UNIFLAG_USED | NUR_UNIFLAG_USED_IN_LTC, /*set=*/false);
    }
    for (NUR_Inst* inst : AllInsts(shader)) {
        _tzcHWP_MarkOperandSymbolUsed(shader, inst, wanted, inst->dest);
        for (const NUR_Operand* source : AllSources(inst))
            _tzcHWP_MarkOperandSymbolUsed(shader, inst, wanted, source);
    }
    if (wanted.outputs) keepDeclaredOutputs(shader);
    // Only what is in use counts as coming from, or going to, the outside.
    report(worker, TZC_PASS_SPOILS_DEF_USE);
    return TZC_OK;
}
