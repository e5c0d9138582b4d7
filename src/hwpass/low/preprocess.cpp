// The first pass to change the shader at the low level. It settles what the optimisations rely on:
// each function has one exit and main no RET, precisions are decided, and scalar constants are
// immediates.
#include "analysis/call_stack.h"
#include "hwpass/edit.h"
#include "hwpass/immediates.h"
#include "hwpass/low/steps.h"
#include "hwpass/middle/sampler_source.h"
#include "hwpass/must_inline.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// ---- gl_PatchVerticesIn. Also on chips that could give it the size is known, and costs nothing.

TZC_ERR replacePatchVertices(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const bool isControl = shader->kind == NUR_SHADER_TC;
    if (!isControl && shader->kind != NUR_SHADER_TE) return TZC_OK;
    const NUR_Symbol* input =
        NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, NUR_NAME_GL_PATCH_VERTICES_IN);
    if (!input) return TZC_OK;

    NUR_Const count = {};
    count.value.u32[0] = shader->layout.tess.inputVertexCount;
    uint32_t constId, id;
    TZC_TRY(NUR_Shader_AddConstant(shader, NUR_TYPE_INT, &count.value, &constId));
    TZC_TRY(NUR_Shader_AddSymbolWithName(shader, NUR_SYM_UNIFORM,
                                         isControl ? "#TcsPatchVerticesIn" : "#TesPatchVerticesIn",
                                         typeAt(shader, NUR_TYPE_INT), NUR_UNIFORM_PLAIN, &id));
    NUR_Symbol* uniform = symbolAt(shader, id);
    uniform->addressSpace = NUR_ADDRSPACE_CONSTANT;
    uniform->precision = NUR_PRECISION_HIGH;
    uniform->flags |= NUR_SYMFLAG_ENABLED | NUR_UNIFLAG_INITIALIZED;
    uniform->uniform->constId = constId;
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (NUR_Operand* source : AllSources(inst)) {
            if (variableIn(source) == input) readFrom(source, uniform);
        }
    }
    report(worker, TZC_PASS_SPOILS_DEF_USE);
    return TZC_OK;
}

// ---- one exit, which other functions keep as their RET; main just ends

TZC_ERR giveSingleExit(TZC_PASS_WORKER* worker, NUR_Function* function) {
    NUR_Inst* exit = lastInst(function);
    if (!exit || exit->opcode != NUR_OP_RET) {
        TZC_TRY(NUR_Function_AddInstruction(function, NUR_OP_RET, NUR_TYPE_UNKNOWN, &exit));
        report(worker, TZC_PASS_SPOILS_CFG);
    }
    NUR_Label* end = nullptr;
    for (NUR_Inst* inst : instsOf(function)) {
        if (inst->opcode != NUR_OP_RET || inst == exit) continue;
        if (!end) {
            Emitter code = Emitter::before(exit);
            code.place(end = code.newLabel("#sh_FuncEnd"));
            TZC_TRY(code.finish());
            report(worker, TZC_PASS_SPOILS_CFG);
        }
        Emitter code = Emitter::before(inst);
        code.jump(end);
        TZC_TRY(code.finish());
        TZC_TRY(NUR_Function_DeleteInstruction(function, inst));
    }
    if (!(function->flags & NUR_FUNCFLAG_MAIN)) return TZC_OK;
    report(worker, TZC_PASS_SPOILS_CFG);
    return NUR_Function_DeleteInstruction(function, exit);
}

// ---- functions that cannot stay calls

// Whether the instruction must name a texture or image itself, and may get it from a register. Some
// chips take an image from anywhere.
bool namesResourceIndirectly(const TZC_PASS_WORKER* worker, NUR_Inst* inst) {
    // TZC_VINSTCONV replaces these once it sees which sampler the argument was.
    if (queriesSampler(inst->opcode)) return true;
    // An element that the function itself chooses from an array is no argument, and legacy
    // functions get the numbers of samplers.
    if (nurOpcodeIsTextureSample(inst->opcode)) {
        return shaderOf(worker)->baseSamplerId == NUR_NONE &&
               !uniformIn(_tzcIMG_TraceSamplerSource(inst, inst->src[0]).operand);
    }
    if (!takesImage(inst->opcode) ||
        tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_IMAGE_ANY_SOURCE)) {
        return false;
    }
    const NUR_Symbol* image = symbolIn(sourceAt(inst, 0));
    return image && image->kind != NUR_SYM_IMAGE && image->kind != NUR_SYM_IMAGE_T &&
           image->kind != NUR_SYM_UNIFORM;
}

// Marks the functions that must be inlined, and all that lead to one by calls. None may stay in a
// shader whose work group may have to be cut when registers run short, since that needs a shader
// without calls.
TZC_ERR markFunctionsToInline(TZC_PASS_WORKER* worker, bool* outMarkedAll) {
    NUR_Shader* shader = shaderOf(worker);
    *outMarkedAll = tzcBILST_GetNodeCount(&shader->functions) > 1 &&
                    NUR_Shader_CheckEvenWorkGroupSize(shader, hwConfigOf(worker));
    if (!*outMarkedAll) return markForInlining(worker, namesResourceIndirectly);
    return markForInlining(worker, [](const TZC_PASS_WORKER*, NUR_Inst*) { return true; });
}

// Whether functions must be inlined even if the driver has not asked for the inliner: those of a
// library that ask for it, and those that have a texture or image in a register.
bool needsInliner(const TZC_PASS_WORKER* worker) {
    for (NUR_Function* function : functionsOf(shaderOf(worker))) {
        if (!(function->flags & NUR_FUNCFLAG_INLINE)) continue;
        if (function->flags & NUR_FUNCFLAG_LINKED) return true;
        for (NUR_Inst* inst : instsOf(function))
            if (namesResourceIndirectly(worker, inst) && !uniformIn(inst->src[0])) return true;
    }
    return false;
}

// Refuses functions that call themselves: a function has one set of registers, whoever calls it.
TZC_ERR refuseRecursion(TZC_CALL_GRAPH* callGraph) {
    if (tzcDG_GetNodeCount(&callGraph->graph) == 0) return TZC_OK;
    const NUR_Function* function = findRecursion(callGraph);
    if (!function) return TZC_OK;
    const NUR_Shader* shader = callGraph->shader;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "'%s' of the %s stage calls itself, or leads there",
                      nameOf(symbolAt(shader, function->symbolId)), stageName(shader));
}

// ---- scalar constants

void makeImmediates(const NUR_Shader* shader, NUR_Inst* inst) {
    NUR_Inst_ConvertImmediateSources(inst);  // those of packed operations get the packed type
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (!isOfKind(source, NUR_OPND_CONST) || isArrayOfLoad(inst, source) ||
            typeInfo(source).kind != NUR_TYPEKIND_SCALAR) {
            continue;
        }
        const auto word =
            knownWord(shader, source, nurSwizzleChannel(source->swizzle, NUR_CHANNEL_X));
        if (word) makeImmediate(source, *word);
    }
}

}  // namespace

void TZC_LLPREPROC_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags |= TZC_PASS_NEEDS_CALL_GRAPH;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_LOW;
}

uint32_t TZC_LLPREPROC_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_LLPREPROC_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    TZC_TRY(refuseRecursion(worker->callGraph));
    if (!tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_TORVE0)) {  // the oldest chips
        report(worker, TZC_PASS_SPOILS_DEF_USE);
        TZC_TRY(convertIntegersToFloats(shader, hwConfigOf(worker), worker->mm));
        dumpIfAsked(shader, "After Converting Integer to Float.");
    }
    TZC_TRY(replacePatchVertices(worker));
    if (hasPrecisions(shader)) {
        decidePrecisions(shader);
        dumpIfAsked(shader, "After Precision Update.");
    }
    for (NUR_Function* function : functionsOf(shader)) TZC_TRY(giveSingleExit(worker, function));
    // The conversion of legacy shaders has named a + k already.
    if (shader->clientKind == NUR_CLIENT_VK) {
        TZC_TRY(mergeConstantOffsets(worker));
        dumpIfAsked(shader, "After Merging constant offset");
    }
    bool isAllMarked;
    TZC_TRY(markFunctionsToInline(worker, &isAllMarked));
    for (NUR_Inst* inst : AllInsts(shader)) makeImmediates(shader, inst);
    dumpIfAsked(shader, "After preprocess LL");
    // Tells the pipeline whether the inliner must run.
    if (worker->passData)
        *static_cast<uint32_t*>(worker->passData) =
            isAllMarked || needsInliner(worker) || outgrowsCallStack(worker->callGraph);
    return TZC_OK;
}
