// The first pass over a shader that a front end has built from SPIR-V. It leaves no struct, no
// argument list of a call and no instruction on more than one register, and every variable is named
// by its registers.
#include "lower/high/expand.h"

#include "lower/high/distances.h"
#include "lower/high/misfits.h"
#include "lower/operands.h"
#include "lower/passes.h"
#include "nur/code/named_symbols.h"
#include "nur/emitter.h"
#include "nur/generate/unwritten_inputs.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

bool alwaysLeaves(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_RET || inst->opcode == NUR_OP_JMP;
}

// Nothing leads to what stands right behind a RET or a JMP and is no LABEL. Another RET or JMP does
// no harm: a front end may end each block with one, also where a `return` has ended it. Nor does an
// UNREACHABLE, which says so itself, or a LABEL to which nothing jumps: the block behind an endless
// loop has one, whatever it holds.
bool isLost(const NUR_Inst* inst) {
    return inst->prev && alwaysLeaves(inst->prev) && !alwaysLeaves(inst) &&
           inst->opcode != NUR_OP_LABEL && inst->opcode != NUR_OP_UNREACHABLE;
}

void warnOfLost(const NUR_Inst* inst) {
    const NUR_Function* function = functionOf(inst);
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in '%s' of the %s stage never runs, nor what follows: it stands behind "
             "a %s",
             nameOf(inst), nameOfFunction(function), stageName(function->shader),
             NUR_OpcodeNames[inst->prev->opcode]);
}

// A parameter that only takes a value keeps its own. Where nobody reads what the function has
// written there, it may be meant for a result.
bool losesResult(const NUR_Inst* inst) {
    const NUR_Operand* dest = inst->dest;
    if (!dest || dest->kind != NUR_OPND_SYMBOL ||
        dest->symbol->storageClass != NUR_STORAGE_INPARM || dest->symbol->kind != NUR_SYM_VARIABLE)
        return false;
    const auto reads = [dest](const NUR_Operand* source) {
        return source->kind == NUR_OPND_SYMBOL && source->symbol == dest->symbol;
    };
    for (NUR_Inst* reader : instsOf(functionOf(inst)))
        for (const NUR_Operand* source : AllSources(reader))
            if (reader != inst && reads(source)) return false;
    return true;
}

void warnOfLostResult(const NUR_Inst* inst) {
    const NUR_Function* function = functionOf(inst);
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in '%s' of the %s stage writes to '%s', which is no NUR_STORAGE_OUTPARM "
             "and gives nothing back",
             nameOf(inst), nameOfFunction(function), stageName(function->shader),
             nameOf(inst->dest->symbol));
}

// Whether the source names y, z or w alone, and not because that is where the result goes.
bool namesLaterComponent(const NUR_Inst* inst, const NUR_Operand* source) {
    const uint32_t enable = inst->dest ? inst->dest->swizzle : 0;
    return source->swizzle && misfits::readsOneChannel(source) &&
           (!enable || enable & NUR_ENABLE_X);
}

void warnOfLostComponent(const NUR_Inst* inst, const NUR_Operand* source) {
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage reads the %c of '%s', which has the type %s, and gets its x",
             nameOf(inst), stageName(functionOf(inst)->shader),
             "xyzw"[nurSwizzleChannel(source->swizzle, 0)], nameOf(source->symbol),
             typeInfo(source->symbol->typeId).name);
}

// A front end may have one swizzle for all, such as xyzw. Of a scalar only x is there, but for ids
// that are declared shorter than they are.
void readScalarsAlone(NUR_Inst* inst) {
    const auto isScalar = [](uint32_t typeId) {
        return isBuiltinType(typeId) && builtinType(typeId).kind == NUR_TYPEKIND_SCALAR;
    };
    for (NUR_Operand* source : AllSources(inst)) {
        if (source->kind != NUR_OPND_SYMBOL || !isScalar(source->typeId)) continue;
        const bool isVariable =
                       source->symbol->kind == NUR_SYM_VARIABLE && isScalar(source->symbol->typeId),
                   isAlone = misfits::isOneNumber(source);
        if (!isVariable && !isAlone) continue;
        if (namesLaterComponent(inst, source)) {
            if (!isVariable || !isAlone) continue;
            warnOfLostComponent(inst, source);
        }
        source->swizzle = NUR_SWIZZLE_XXXX;
    }
}

// Nor do the channels behind a shorter vector count where the result does not tell which ones do,
// as in a JMPC or for the place in a texture. A NORM that writes yz reads yz. An element that a
// variable chooses is read by an instruction of its own, which needs to be told in any case.
void readVectorsAlone(NUR_Inst* inst) {
    const NUR_OpcodeInfo& info = opcodeInfo(inst->opcode);
    const bool isOneTruth = inst->opcode == NUR_OP_ANY || inst->opcode == NUR_OP_ALL,
               isAccess = info.flags & (NUR_OPF_READS_MEMORY | NUR_OPF_WRITES_MEMORY);
    const uint32_t written =
        info.definesValue && !isOneTruth && !isAccess ? inst->dest->swizzle : 0;
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        NUR_Operand* source = inst->src[i];
        const NUR_BuiltinTypeInfo* type = misfits::valueTypeOf(source);
        const bool followsDest =
            inst->dest && (isComponentwise(inst) || nurOpcodeSourceFollowsDest(&info, i));
        if (!type || type->kind != NUR_TYPEKIND_VECTOR ||
            type->componentCount >= NUR_CHANNEL_COUNT ||
            (followsDest && !isIndexedByRegister(source)))
            continue;
        source->swizzle = NUR_Swizzle_FillDisabledFromPrevious(
            followsDest ? inst->dest->swizzle : leadingChannels(type->componentCount) | written,
            source->swizzle);
    }
}

TZC_ERR checkCodeAndExpandCalls(NUR_Function* function, const TZC_SHADER_RESOURCE_LAYOUT* layout) {
    const NUR_Inst* prepared = nullptr;
    for (NUR_Inst* inst : instsOf(function)) {
        if (isLost(inst)) warnOfLost(inst);
        TZC_TRY(checkOperands(inst));  // that none is missing
        readScalarsAlone(inst);
        TZC_TRY(checkIndices(inst));
        TZC_TRY(checkTypes(inst, layout));  // that they go together
        readVectorsAlone(inst);
        TZC_TRY(moveWholeElement(inst));  // of an LDARR or STARR
        if (losesResult(inst)) warnOfLostResult(inst);
        if (layout && isImageAccess(inst->opcode)) TZC_TRY(checkImageBinding(inst, *layout));
        // All of a work group must then run at a time, and each invocation has fewer registers.
        if (inst->opcode == NUR_OP_BARRIER)
            function->shader->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP;
        if (inst->opcode == NUR_OP_CALL) TZC_TRY(checkCall(inst, inst == prepared));
        if (inst->opcode != NUR_OP_PARM) continue;
        prepared = inst->next;
        TZC_TRY(expandArguments(inst));
    }
    const NUR_Inst* last = lastInst(function);
    Emitter code = Emitter::atEnd(function);
    if (!last || last->opcode != NUR_OP_RET) code.effect(NUR_OP_RET);
    return code.finish();
}

// The code of a function may have been forgotten.
void warnIfCalled(const NUR_Function* empty) {
    const NUR_Shader* shader = empty->shader;
    const bool isCalled = anyInst(shader, [empty](const NUR_Inst* inst) {
        return inst->opcode == NUR_OP_CALL && inst->dest && inst->dest->kind == NUR_OPND_FUNCTION &&
               inst->dest->function == empty;
    });
    if (!isCalled) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "the %s stage calls '%s', which has no code", stageName(shader),
             nameOfFunction(empty));
}

bool returnsAtOnce(const NUR_Function* function) {
    const NUR_Inst* inst = firstInst(function);
    while (inst && inst->opcode == NUR_OP_LABEL) inst = inst->next;
    return !inst || inst->opcode == NUR_OP_RET;
}

bool writesOutput(const NUR_Inst* inst) {
    const NUR_Symbol* written = inst->dest ? underlyingSymbol(inst->dest) : nullptr;
    return written && written->kind == NUR_SYM_VARIABLE &&
           (written->storageClass == NUR_STORAGE_OUT ||
            written->storageClass == NUR_STORAGE_PATCH_OUT);
}

// The code of a stage may stand in a function of its own, and main lack the call. The function that
// gives variables their first values is called later, by callInitializer().
void warnIfNotCalled(const NUR_Shader* shader) {
    if (!shader->mainFunction || !returnsAtOnce(shader->mainFunction)) return;
    for (const NUR_Function* function : functionsOf(shader)) {
        if (function == shader->mainFunction || function->flags & NUR_FUNCFLAG_ENTRY) continue;
        for (const NUR_Inst* inst : instsOf(function)) {
            if (!writesOutput(inst) && !(opcodeInfo(inst->opcode).flags & NUR_OPF_WRITES_MEMORY))
                continue;
            return TZC_WARN(TZC_ERR_INVALID_DATA,
                            "'%s' of the %s stage only returns, and does not call '%s', which has "
                            "the code",
                            nameOfFunction(shader->mainFunction), stageName(shader),
                            nameOfFunction(function));
        }
    }
}

// A result has no caller to go to, as where the translation of another language has left it.
void warnOfResultsOfMain(const NUR_Shader* shader) {
    const NUR_Function* main = shader->mainFunction;
    if (!main) return;
    for (const uint32_t id : idsOf(main->parameters)) {
        const NUR_Symbol* parameter = NUR_Function_GetSymFromId(main, id);
        if (parameter->storageClass != NUR_STORAGE_OUTPARM &&
            parameter->storageClass != NUR_STORAGE_IOPARM)
            continue;
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "'%s' is a parameter of '%s' in the %s stage, which nobody calls: an output has "
                 "the storage class NUR_STORAGE_OUT",
                 nameOf(parameter), nameOfFunction(main), stageName(shader));
    }
}

// Puts the number in place of a built-in input, which the checks of inputs do not see then.
TZC_ERR readIntegerAs(NUR_Shader* shader, uint32_t nameId, uint32_t number) {
    const NUR_Symbol* input = NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, nameId);
    if (input) TZC_TRY(checkBuiltinType(input));
    readAsNumber(shader, nameId, number);
    return TZC_OK;
}

// Whether code reads a number of the stage's layout, which the compile will put into it. A front
// end may declare the input for nothing.
bool readsSize(const NUR_Shader* shader) {
    const auto isSize = [](const NUR_Operand* source) {
        const NUR_Symbol* input = symbolIn(source);
        return input && (isNamed(input, NUR_NAME_GL_WORK_GROUP_SIZE) ||
                         isNamed(input, NUR_NAME_GL_LOCAL_INVOCATION_INDEX) ||
                         isNamed(input, NUR_NAME_GL_PATCH_VERTICES_IN));
    };
    return anyInst(shader, [isSize](NUR_Inst* inst) {
        for (const NUR_Operand* source : AllSources(inst))
            if (isSize(source)) return true;
        return false;
    });
}

// Marks the addresses of the blocks for which the layout has a binding. That is what FUNC_STATIC
// means of a uniform: see kIsInLayout in codegen/uniforms/layout.h.
void markBlocksOfLayout(NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    for (const TZC_PROG_VK_BINDING& binding : std::span(layout.bindings, layout.bindingCount)) {
        const uint32_t kind = NUR_ResType_GetBlockAddrUniformKind(binding.type);
        NUR_Uniform* found[2];  // the search wants room for two
        // Ends when all have the mark: NUR_RESBINDING_UNNAMED finds only uniforms without it.
        while (const uint32_t count = NUR_Shader_FindUniformByResBinding(
                   shader, kind, &binding, NUR_RESBINDING_UNNAMED, found)) {
            for (const NUR_Uniform* uniform : std::span(found, count)) {
                symbolAt(shader, uniform->symbolId)->flags2 |= NUR_SYMFLAG2_FUNC_STATIC;
            }
        }
    }
}

}  // namespace

void tzc::warnOfCalls(const NUR_Shader* shader) {
    for (const NUR_Function* function : functionsOf(shader))
        if (!firstInst(function)) warnIfCalled(function);
    warnIfNotCalled(shader);
    warnOfResultsOfMain(shader);
}

void TZC_HLEXPAND_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_HIGH;
}

uint32_t TZC_HLEXPAND_NeedRun(TZC_PASS_WORKER* worker) {
    const NUR_Shader* shader = shaderOf(worker);
    return shader->clientKind == NUR_CLIENT_VK && shader->level == NUR_LEVEL_HIGH;
}

TZC_ERR TZC_HLEXPAND_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    dumpIfAsked(shader, "Before HighLevel to HighLevel Expand.");
    report(worker, TZC_PASS_SPOILS_ALL);

    for (const uint32_t id : idsOf(shader->uniforms))
        TZC_TRY(checkHasItsBlock(symbolAt(shader, id)));
    for (NUR_Function* function : functionsOf(shader)) TZC_TRY(checkPlaces(function, worker->mm));
    // Each invocation is a subgroup.
    TZC_TRY(readIntegerAs(shader, NUR_NAME_GL_SUBGROUP_SIZE, 1));
    TZC_TRY(readIntegerAs(shader, NUR_NAME_GL_SUBGROUP_INVOCATION_ID, 0));
    warnOfCalls(shader);  // now, since checkCodeAndExpandCalls() gives an empty function its RET
    const TZC_SHADER_RESOURCE_LAYOUT* layout = worker->compileParam->resourceLayout;
    {
        const OneWarningOfEachKind warnings;
        for (NUR_Function* function : functionsOf(shader))
            TZC_TRY(checkCodeAndExpandCalls(function, layout));
        TZC_TRY(warnOfFirstVectors(shader, worker->mm));
        TZC_TRY(warnOfArraysAtAddresses(shader, worker->mm));
    }
    compiledFor(shader).leavesSizeUnread = !readsSize(shader);
    // The checks there go by the offsets that the front end has counted from its blocks.
    if (layout) TZC_TRY(countFromRanges(shader, *layout));
    TZC_TRY(NUR_Shader_LowerDeviceAndViewIndex(shader));  // the first to 0, the other to a uniform
    if (shader->kind == NUR_SHADER_COMPUTE)
        TZC_TRY(readFromDriver(shader, NUR_NAME_GL_NUM_WORK_GROUPS, NUR_UNIFORM_NUM_GROUPS));
    // The call comes first, so that the code for computed inputs will stand in front of it.
    TZC_TRY(callInitializer(shader));
    // Finds room for what a work group shares.
    TZC_TRY(shareMemory(shader, hwConfigOf(worker), worker->mm));
    TZC_TRY(locateDistances(shader));  // clip and cull distances, in a stage compiled apart
    // Structs become their members, the leaves, and every variable gets registers. Then the
    // operands name these.
    TZC_TRY(_tzcHLEXPAND_ExpandShaderSymbols(shader, hwConfigOf(worker)));
    TZC_TRY(_tzcHLEXPAND_RewriteAllOperands(shader));
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) TZC_TRY(splitByRegisters(inst));
    }
    TZC_TRY(captureLeaves(shader));  // by transform feedback, in place of their structs
    TZC_TRY(dropFlattenedSymbols(shader));
    TZC_TRY(confineInterfaceIndices(shader));  // no index leads from one input or output to another
    if (layout) {
        placeInRanges(shader, *layout);
        markBlocksOfLayout(shader, *layout);
    }

    NUR_Shader_RenumberInstIds(shader);
    dumpIfAsked(shader, "After HighLevel to HighLevel Expand.");
    return TZC_OK;
}
