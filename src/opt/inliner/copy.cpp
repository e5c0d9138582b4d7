// Puts a copy of a function's code in the place of a call:
//
//     MOV   p, a          MOV   p1, a         f: MUL  r, p, 2
//     CALL  f             MUL   r1, p1, 2        RET
//     MOV   b, r       return:
//                         MOV   b, r1
//
// Each copy has labels and local variables of its own, here called the *twins* of the callee's. So
// have most parameters, and the moves around the call are redirected to these twins. But a copy
// works on the parameter itself where all copies have to share it (parameters.cpp) or a debugger
// looks for it, and on the argument where that is as good (arguments.cpp).
#include "nur/code/labels.h"
#include "nur/emitter.h"
#include "nur/shader/debugged.h"
#include "nur/symbol/names.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/code.h"
#include "opt/common/variables.h"
#include "opt/inliner/site.h"
#include "tzc/nur/create.h"
#include "tzc/nur/query.h"

namespace tzc {
namespace {

// ---- variables

TZC_ERR addTwin(Site& site, const NUR_Symbol* variable, bool isLocal, NUR_Symbol** outTwin) {
    NUR_Shader* shader = site.shader;
    uint32_t nameId, id;
    TZC_TRY(addFormattedString(shader, &nameId, "%u-%u-%s-%u-%u", site.caller->symbolId,
                               site.callee->symbolId, textAt(shader, variable->nameId),
                               site.runNumber, site.index));
    TZC_TRY(isLocal
                ? NUR_Function_AddLocalVariable(site.caller, textAt(shader, nameId),
                                                variable->typeId, &id)
                : NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, nameId,
                                       typeAt(shader, variable->typeId), NUR_STORAGE_NONE, &id));
    NUR_Symbol* twin = *outTwin = NUR_Function_GetSymFromId(site.caller, id);
    twin->precision = variable->precision;
    twin->flags |= variable->flags & ~NUR_SYMFLAG_LOCAL;
    return site.twins().set(variable, twin);
}

TZC_ERR TZC_IL_MapVariable(Site& site, const NUR_Symbol* variable, bool isParameter) {
    if (!variable || variable->kind != NUR_SYM_VARIABLE || !regCountOfVariable(variable))
        return TZC_OK;
    if (isParameter) variable = wholeOf(variable);
    if (isDebugged(site.shader, variable->firstVirReg)) return TZC_OK;
    bool isDone = site.twins().contains(variable) || site.shared.contains(variable);
    if (!isDone && isParameter) TZC_TRY(useArgument(site, variable, &isDone));
    if (isDone) return TZC_OK;

    // Local, so that it begins anew with each call of the caller; main runs once.
    const bool isLocal = !(site.caller->flags & NUR_FUNCFLAG_MAIN);
    NUR_Symbol* twin;
    TZC_TRY(addTwin(site, variable, isLocal, &twin));
    const uint32_t count = regCountOfVariable(variable);
    allocateRegs(twin, count);
    for (uint32_t i = 0; i < count; ++i) {
        const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(site.shader, variable->firstVirReg + i);
        if (!reg || site.twins().contains(reg)) continue;
        NUR_Symbol* regTwin;
        TZC_TRY(addRegSymbol(twin, i, reg->typeId, &regTwin));
        regTwin->precision = reg->precision;
        TZC_TRY(site.twins().set(reg, regTwin));
    }
    return TZC_OK;
}

TZC_ERR TZC_IL_MapParamsAndLocals(Site& site) {
    for (const uint32_t id : idsOf(site.callee->parameters)) {
        TZC_TRY(TZC_IL_MapVariable(site, NUR_Function_GetSymFromId(site.callee, id),
                                   /*isParameter=*/true));
    }
    for (const uint32_t id : idsOf(site.callee->localVariables)) {
        TZC_TRY(TZC_IL_MapVariable(site, NUR_Function_GetSymFromId(site.callee, id),
                                   /*isParameter=*/false));
    }
    return TZC_OK;
}

// One half of a sampled image: a symbol's id, and its function's when it is a local one.
void remapHalf(Site& site, const NUR_Symbol* half, uint32_t& id, uint32_t& functionId) {
    const NUR_Symbol* twin = half ? site.twins().get(half) : nullptr;
    if (!twin) return;
    id = twin->id;
    functionId = twin->flags & NUR_SYMFLAG_LOCAL ? twin->ownerFunction->symbolId : NUR_NONE;
}

// A sampled image is a variable without registers that pairs an image and a sampler. One whose
// halves are parameters pairs other ones in each copy.
TZC_ERR mapSampledImage(Site& site, const NUR_Symbol* pair) {
    if (pair->kind != NUR_SYM_VARIABLE || !(pair->flags & NUR_SYMFLAG_NO_VIRREG) ||
        site.twins().contains(pair))
        return TZC_OK;
    const NUR_Symbol* sampler = NUR_Symbol_GetSeparateSampler(site.shader, pair);
    const NUR_Symbol* image = NUR_Symbol_GetSeparateImage(site.shader, pair);
    if (!(pair->flags & NUR_SYMFLAG_LOCAL) && !site.twins().contains(sampler) &&
        !site.twins().contains(image))
        return TZC_OK;
    NUR_Symbol* twin;
    TZC_TRY(addTwin(site, pair, /*isLocal=*/false, &twin));
    twin->samplerId = pair->samplerId;
    twin->samplerFunctionId = pair->samplerFunctionId;
    twin->imageId = pair->imageId;
    twin->functionId = pair->functionId;
    twin->samplerIndex = pair->samplerIndex;
    twin->imageIndex = pair->imageIndex;
    remapHalf(site, sampler, twin->samplerId, twin->samplerFunctionId);
    remapHalf(site, image, twin->imageId, twin->functionId);
    return TZC_OK;
}

TZC_ERR mapOwnReg(Site& site, const NUR_Symbol* reg) {
    if (!site.ownRegs.has(site.callee, reg) || site.twins().contains(reg)) return TZC_OK;
    NUR_Symbol* twin;
    TZC_TRY(addRegister(site.shader, reg->typeId, reg->precision, &twin));
    TZC_TRY(site.ownRegs.add(site.caller, twin));
    return site.twins().set(reg, twin);
}

TZC_ERR TZC_IL_RemapOperand(Site& site, NUR_Operand* operand) {
    if (!operand) return TZC_OK;
    if (operand->kind == NUR_OPND_TEXLD) {
        for (NUR_Operand* slot : operand->texld) TZC_TRY(TZC_IL_RemapOperand(site, slot));
    } else if (operand->kind == NUR_OPND_PARAMETERS) {
        for (NUR_Operand* arg : argsOf(operand->parameters))
            TZC_TRY(TZC_IL_RemapOperand(site, arg));
    } else if (namesSymbol(operand->kind)) {
        TZC_TRY(mapSampledImage(site, operand->symbol));
        TZC_TRY(mapOwnReg(site, operand->symbol));
        if (NUR_Symbol* twin = site.twins().get(operand->symbol)) {
            operand->symbol = twin;
            if (hasUniform(twin)) operand->kind = NUR_OPND_SYMBOL;  // no register any more
        }
        const NUR_Symbol* index =
            isIndexedByRegister(operand)
                ? site.twins().get(symbolAt(site.shader, indexSymbolId(operand)))
                : nullptr;
        if (index) NUR_Operand_SetRelIndexing(operand, index->id);
    }
    return TZC_OK;
}

// ---- code

TZC_ERR mapLabel(Site& site, const NUR_Label* label, NUR_Label** outTwin) {
    if ((*outTwin = site.labels.get(label->id))) return TZC_OK;
    uint32_t nameId;
    TZC_TRY(addFormattedString(site.shader, &nameId, "%s_%u_%u_%u", nameOfFunction(site.callee),
                               site.runNumber, site.index, label->id));
    TZC_TRY(addLabel(site.caller, textAt(site.shader, nameId), outTwin));
    return site.labels.set(label->id, *outTwin);
}

// Also gives the site an index that no earlier copy has had, for the callee may have come into the
// caller before, inside another function. addLabel() alone would take over the label of that copy.
TZC_ERR addReturnLabel(Site& site, NUR_Label** outLabel) {
    for (;; ++site.index) {
        uint32_t nameId, id;
        TZC_TRY(addFormattedString(site.shader, &nameId, "%s_%s_%u_%u", nameOfFunction(site.caller),
                                   nameOfFunction(site.callee), site.runNumber, site.index));
        const TZC_ERR err =
            NUR_Function_AddSymbol(site.caller, NUR_SYM_LABEL, nameId,
                                   typeAt(site.shader, NUR_TYPE_UNKNOWN), NUR_STORAGE_NONE, &id);
        if (err != TZC_ERR_ALREADY_PRESENT)
            return err ? err : addLabel(site.caller, textAt(site.shader, nameId), outLabel);
    }
}

// Library code has no lines; a debugger stays at the call.
void setLocation(const Site& site, const NUR_Inst* inst, NUR_Inst* copy) {
    copy->sourceLocation = (inst->sourceLine ? inst : site.call)->sourceLocation;
}

TZC_ERR TZC_IL_CopyInstruction(Site& site, const NUR_Inst* inst, NUR_Label* returnLabel) {
    if (inst->opcode == NUR_OP_RET || inst->opcode == NUR_OP_LABEL) {
        Emitter code = Emitter::before(site.call);
        NUR_Label* label = nullptr;
        if (inst->opcode == NUR_OP_RET) {
            code.jump(returnLabel);
        } else if (code.check(mapLabel(site, inst->dest->label, &label))) {
            code.place(label);
        }
        if (code.last()) setLocation(site, inst, code.last());
        return code.finish();
    }
    NUR_Inst* copy;
    TZC_TRY(NUR_Function_AddCopiedInstructionBefore(site.caller, inst, site.call, 1, &copy));
    setLocation(site, inst, copy);
    if (site.call->resOpType != NUR_RESOP_UNKNOWN && nurOpcodeIsTextureSample(copy->opcode))
        copy->resOpType = site.call->resOpType;
    TZC_TRY(TZC_IL_RemapOperand(site, copy->dest));
    for (NUR_Operand* source : sourcesOf(copy)) TZC_TRY(TZC_IL_RemapOperand(site, source));
    if (const NUR_Label* target = jumpTarget(inst)) {
        NUR_Label* label;
        TZC_TRY(mapLabel(site, target, &label));
        return linkJump(site.caller, copy, label);
    }
    return copy->opcode == NUR_OP_CALL ? addCallSite(copy) : TZC_OK;
}

// Who reads a result of the call reads the copy's. All of them stand in the straight code behind
// it, or the parameter would be shared and have no twin. NUR_Function_MapCallSiteParameters, which
// redirects the arguments, would look for them up to the next call of the function.
void redirectResults(Site& site) {
    for (const uint32_t id : idsOf(site.callee->parameters)) {
        const NUR_Symbol* parameter = NUR_Function_GetSymFromId(site.callee, id);
        if (!parameter || parameter->kind != NUR_SYM_VARIABLE ||
            (parameter->storageClass != NUR_STORAGE_OUTPARM &&
             parameter->storageClass != NUR_STORAGE_IOPARM))
            continue;
        for (uint32_t i = 0; i < regCountOfVariable(parameter); ++i) {
            const NUR_Symbol* reg =
                NUR_Shader_FindVirRegSymbol(site.shader, firstRegOf(parameter) + i);
            const NUR_Symbol* twin = reg ? site.twins().get(reg) : nullptr;
            if (!twin) continue;
            for (NUR_Inst* inst = site.call->next; inst; inst = inst->next) {
                forEachSource(inst, [&](NUR_Operand* source) {
                    if (namesSymbol(source->kind) && source->symbol == reg)
                        NUR_Operand_SetSymbolWithType(source, site.caller, twin->id,
                                                      source->typeId);
                });
                if (isCall(inst) || inst->opcode == NUR_OP_LABEL || jumpTarget(inst)) break;
            }
        }
    }
}

// The call becomes the label behind the copy.
TZC_ERR inlineCall(Site& site) {
    NUR_Inst* call = site.call;
    const NUR_Inst* previous = call->prev;
    site.labels.clear();
    tzcHTBL_Clear(&site.symbolTable);
    NUR_Label* returnLabel;
    TZC_TRY(addReturnLabel(site, &returnLabel));
    TZC_TRY(TZC_IL_MapParamsAndLocals(site));
    call->opcode = NUR_OP_LABEL;
    NUR_Operand_SetLabel(call->dest, returnLabel);
    returnLabel->definition = call;
    for (const NUR_Inst* inst : instsOf(site.callee)) {
        // The last RET needs no jump: the label comes right behind it.
        if (inst->opcode != NUR_OP_RET || inst->next)
            TZC_TRY(TZC_IL_CopyInstruction(site, inst, returnLabel));
    }
    call->resOpType = NUR_RESOP_UNKNOWN;
    redirectResults(site);
    // The moves in front of the copy pass the arguments. They are to write its own parameters.
    return NUR_Function_MapCallSiteParameters(
        site.shader, /*calledFunction=*/site.callee, /*paramFunction=*/site.callee, site.caller,
        /*beforeCall=*/previous ? previous->next : nullptr, /*afterCall=*/nullptr, /*useMap=*/1,
        &site.symbolTable);
}

}  // namespace

TZC_ERR TZC_IL_InlineCallee(TZC_IL_CONTEXT& context, NUR_Function* caller, NUR_Function* callee) {
    constexpr int32_t kBuckets = 128;
    TZC_DIRECTED_GRAPH* graph = &context.callGraph->graph;
    TZC_DG_NODE* from = &caller->callNode->node;
    TZC_DG_NODE* to = &callee->callNode->node;
    Site site = {context.ownRegs,
                 context.shader,
                 caller,
                 callee,
                 context.data.runNumber,
                 Set<const NUR_Symbol*>(context.mm),
                 Map<uint32_t, NUR_Label*>(context.mm)};
    TZC_TRY(findSharedParameters(context, caller, callee, site.shared));
    // The table goes with the pass's pool.
    TZC_TRY(
        tzcHTBL_Initialize(&site.symbolTable, context.mm, tzcHTBL_HashPointer, nullptr, kBuckets));
    context.isChanged = true;
    const auto* edge = reinterpret_cast<const TZC_CALL_EDGE*>(tzcDG_GetEdge(graph, from, to));
    for (NUR_Inst* call : arrayOf<NUR_Inst*>(edge->callSites)) {
        if (calleeNode(call) != callee->callNode) continue;  // still listed, but replaced since
        site.call = call;
        TZC_TRY(inlineCall(site));
        ++site.index;
    }
    caller->flags |= callee->flags & NUR_FUNCFLAG_HAS_BARRIER;
    tzcDG_RemoveEdge(graph, from, to);
    if (context.trace.has(kTraceInliner)) {
        context.trace.print(kTraceInliner, "Caller [%s] after inlining callee [%s]\n\n",
                            nameOfFunction(caller), nameOfFunction(callee));
        context.trace.show(kTraceInliner, caller);
    }
    return TZC_OK;
}

}  // namespace tzc
