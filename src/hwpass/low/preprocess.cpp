// The first pass to change the shader at the low level. It settles what the optimisations rely on:
// each function has one exit and main no RET, precisions are decided, and scalar constants are
// immediates.
#include <cstring>

#include "analysis/call_stack.h"
#include "hwpass/edit.h"
#include "hwpass/immediates.h"
#include "hwpass/low/integers_as_floats.h"
#include "hwpass/middle/samplers.h"
#include "hwpass/must_inline.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "support/vector.h"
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

// ---- precisions that were left open
//
// An instruction's result gets the one that follows from its sources. declaredPrecision notes it in
// the symbol, for the operands further down that read it: so that is always the precision of the
// value that was written last.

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

void decidePrecisions(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) declareLocalsHigh(shader, function);
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (NUR_Operand* source : sourcesOf(inst)) _tzcHWP_FillAnyPrecision(shader, source);
        // Class 0: the operation gives no precision to its result.
        if (!nurOpcodePrecisionClass(&opcodeInfo(inst->opcode)) || !symbolIn(inst->dest) ||
            NUR_Operand_GetPrecision(inst->dest) != NUR_PRECISION_ANY) {
            continue;
        }
        const bool picksSampler =
            inst->opcode == NUR_OP_LDARR && isBaseSampler(shader, inst->src[0]);
        inst->dest->precision = picksSampler ? NUR_Operand_GetPrecision(inst->src[1])
                                             : NUR_Inst_ComputeResultPrecision(inst);
        inst->dest->symbol->declaredPrecision = inst->dest->precision;
    }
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

// ---- a[i + k] becomes (a + k)[i], where a + k is the register that lies k behind a:
//
//     ADD   t, i, 2          ADD   t, i, 0
//     MOVA  u, t             MOVA  u, t
//     LDARR x, a, u          LDARR x, a+2, u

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
        TZC_TRY(convertIntegersToFloats(shader, hwConfigOf(worker)));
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
