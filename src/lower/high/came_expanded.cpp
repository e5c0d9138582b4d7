// What a shader that comes expanded has to say itself, since only those of Vulkan are expanded
// here: which registers its variables have, and the addresses of its blocks. See "A shader that
// comes expanded" in docs/representation.md.
#include "lower/high/expand.h"
#include "lower/high/misfits.h"
#include "nur/binary/check.h"
#include "nur/code/opcode_classes.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "support/block_table.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

bool wasGivenRegisters(const NUR_Symbol* variable) {
    const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shaderOf(variable), variable->firstVirReg);
    return reg && (variable->endVirReg || variableOf(reg) == variable);
}

bool hasRegisters(const NUR_Symbol* variable) {
    if (variable->kind != NUR_SYM_VARIABLE || !NUR_Symbol_IsVirRegBacked(variable)) return true;
    return !(variable->flags & NUR_SYMFLAG_NEEDS_EXPANSION) && wasGivenRegisters(variable);
}

// The code names an input itself, and so it may still get the registers that it lacks.
TZC_ERR completeInput(NUR_Symbol* io) {
    const bool isInput =
        io->storageClass == NUR_STORAGE_IN || io->storageClass == NUR_STORAGE_PATCH_IN;
    return isInput && !wasGivenRegisters(io) ? addRegistersOf(shaderOf(io), io) : TZC_OK;
}

// Whether it is a number, a vector, a matrix or an array of these.
bool holdsNumbers(const NUR_Symbol* uniform) {
    const uint32_t typeId = typeInsideArrays(shaderOf(uniform), uniform->typeId)->typeId;
    return isBuiltinType(typeId) && builtinType(typeId).flags & NUR_BUILTIN_HAS_DATA;
}

TZC_ERR checkRegisters(const NUR_Operand* operand) {
    if (!operand || operand->kind != NUR_OPND_SYMBOL) return TZC_OK;
    const NUR_Symbol* variable = underlyingSymbol(operand);
    if (variable && variable->kind == NUR_SYM_VARIABLE &&
        variable->storageClass == NUR_STORAGE_SHARED)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage has NUR_STORAGE_SHARED, and what a work group "
                          "shares is a storage block in an expanded shader",
                          nameOf(variable), stageName(shaderOf(variable)));
    const bool isOutput = variable && variable->storageClass == NUR_STORAGE_OUT;
    if (isOutput && !NUR_Shader_FindVirRegSymbol(shaderOf(variable), variable->firstVirReg))
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the output '%s' of the %s stage has the firstVirReg %u, and no register "
                          "has that number",
                          nameOf(variable), stageName(shaderOf(variable)), variable->firstVirReg);
    if (operand->symbol->kind == NUR_SYM_UNIFORM && !holdsNumbers(operand->symbol))
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage has no type of numbers: of a struct, each member "
                          "is a uniform in an expanded shader",
                          nameOf(operand->symbol), stageName(shaderOf(operand->symbol)));
    if (hasRegisters(operand->symbol)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "'%s' of the %s stage has no registers, which only shaders of NUR_CLIENT_VK "
                      "are given",
                      nameOf(operand->symbol), stageName(shaderOf(operand->symbol)));
}

// The inputs that the chip does not deliver: expand.cpp computes them for shaders of Vulkan alone.
bool isComputedInput(uint32_t nameId) {
    switch (nameId) {
        case NUR_NAME_GL_VERTEX_INDEX:
        case NUR_NAME_GL_INSTANCE_INDEX:
        case NUR_NAME_GL_VIEW_INDEX:
        case NUR_NAME_GL_DEVICE_INDEX:
        case NUR_NAME_GL_LAST_FRAG_DATA:
        case NUR_NAME_GL_NUM_WORK_GROUPS:
        case NUR_NAME_GL_WORK_GROUP_SIZE:
        case NUR_NAME_GL_WORK_GROUP_INDEX:
        case NUR_NAME_GL_LOCAL_INVOCATION_INDEX:
        case NUR_NAME_GL_NUM_SUBGROUPS:
        case NUR_NAME_GL_SUBGROUP_ID:
        case NUR_NAME_GL_SUBGROUP_SIZE:
        case NUR_NAME_GL_SUBGROUP_INVOCATION_ID:
            return true;
        default:
            return false;
    }
}

// One that has been computed is marked as unused: it is no input any more.
TZC_ERR checkIsDelivered(const NUR_Inst* inst, const NUR_Operand* source) {
    const NUR_Symbol* input = underlyingSymbol(source);
    const bool isInput = input && (input->storageClass == NUR_STORAGE_IN ||
                                   input->storageClass == NUR_STORAGE_PATCH_IN);
    if (!isInput || input->flags & NUR_SYMFLAG_UNUSED) return TZC_OK;
    if (!isComputedInput(input->nameId)) return checkExpandedIo(input, 0);
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage reads '%s', which expanded shaders do not have",
                      nameOf(inst), stageName(functionOf(inst)->shader), nameOf(input));
}

// An index leads through the registers of its variable, and what is written to an output is found
// by the variable of the register.
void warnOfRegisters(const NUR_Symbol* variable) {
    if (variable->kind != NUR_SYM_VARIABLE || !NUR_Symbol_IsVirRegBacked(variable)) return;
    NUR_Shader* shader = shaderOf(variable);
    const auto given = static_cast<int32_t>(variable->endVirReg - variable->firstVirReg),
               needed = static_cast<int32_t>(NUR_Symbol_GetVirRegCount(shader, variable));
    const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, variable->firstVirReg);
    if (!reg) return;  // checkRegisters() refuses it where code names it
    const bool isTooShort = given < needed || variable->endVirReg == NUR_NONE;
    if (needed > 1 && variable->endVirReg && isTooShort &&
        !(variable->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX))
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "'%s' of the %s stage has %d registers by its endVirReg, and its type takes %d",
                 nameOf(variable), stageName(shader), given, needed);
    if (variable->storageClass == NUR_STORAGE_OUT && variableOf(reg) != variable)
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the output '%s' of the %s stage has a register whose variableId is not that of "
                 "the output",
                 nameOf(variable), stageName(shader));
}

// An index begins at the variable's own firstVirReg, whatever register the operand names.
void warnOfLostArray(const NUR_Inst* inst, const NUR_Operand* operand) {
    const NUR_Symbol* variable = operand ? underlyingSymbol(operand) : nullptr;
    const bool isIndexed =
        inst->opcode == NUR_OP_LDARR || inst->opcode == NUR_OP_STARR ||
        (operand && operand->kind == NUR_OPND_SYMBOL && isIndexedByRegister(operand));
    if (!isIndexed || !variable || variable == operand->symbol || variable->endVirReg ||
        variable->kind != NUR_SYM_VARIABLE)
        return;
    NUR_Shader* shader = shaderOf(variable);
    const NUR_Symbol* first = NUR_Shader_FindVirRegSymbol(shader, variable->firstVirReg);
    if (first && variableOf(first) == variable) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage has an index into '%s', whose firstVirReg is the register of "
             "another variable",
             nameOf(inst), stageName(shader), nameOf(variable));
}

// Where one colour says its target, the others must: they would get any that is free. Desktop
// OpenGL leaves that to the linker.
void warnOfColors(const NUR_Shader* shader) {
    if (shader->kind != NUR_SHADER_FRAGMENT || shader->clientKind == NUR_CLIENT_GL) return;
    const NUR_Symbol *located = nullptr, *other = nullptr;
    for (const uint32_t id : idsOf(shader->outputs)) {
        const NUR_Symbol* output = symbolAt(shader, id);
        if (output->nameId >= NUR_NAME_UPPER_BOUND)
            (output->location == -1 ? other : located) = output;
    }
    if (!located || !other) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "'%s' of the fragment stage has no location, which nurSymbolSetLocation gives it, and "
             "'%s' has one",
             nameOf(other), nameOf(located));
}

// Direct3D has no precisions, so nobody may have given a symbol one.
void givePrecisions(TZC_BLOCK_TABLE& symbols) {
    for (NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(&symbols))
        if (symbol.precision == NUR_PRECISION_DEFAULT) symbol.precision = NUR_PRECISION_HIGH;
}

// Of one of Vulkan the resource layout tells that it has no value.
void warnOfUnmarkedValue(const NUR_Symbol* uniform) {
    if (uniform->kind != NUR_SYM_UNIFORM || uniform->flags & NUR_UNIFLAG_INITIALIZED ||
        !isBuiltinType(uniform->typeId) || uniform->uniform->constId == NUR_NONE)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "'%s' of the %s stage has a constId, which counts only with NUR_UNIFLAG_INITIALIZED",
             nameOf(uniform), stageName(shaderOf(uniform)));
}

// The code of an expanded shader reads blocks by a uniform with their address.
TZC_ERR checkAddress(const NUR_Inst* inst) {
    const NUR_Symbol* block = takesAddress(inst->opcode) ? misfits::blockIn(inst->src[0]) : nullptr;
    if (!block) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage names the block '%s' itself, and the code of an expanded "
                      "shader the uniform with its address",
                      nameOf(inst), stageName(shaderOf(block)), nameOf(block));
}

// What a storage block says of its memory holds for the address by which code reads that.
void prepareAddressOf(const NUR_Symbol* block) {
    const NUR_Shader* shader = shaderOf(block);
    NUR_Symbol* address = symbolAt(shader, block->storageBlock->uniformId);
    if (block->storageBlock->flags & NUR_BLOCK_SHARED)
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "'%s' of the %s stage is marked as shared memory, of which only a shader of "
                 "NUR_CLIENT_VK gets a part for each work group",
                 nameOf(block), stageName(shader));
    if (!address) return;
    address->qualifier |= block->qualifier & NUR_QUALIFIER_VOLATILE;
    if (address->kind != NUR_SYM_UNIFORM) return;
    if (address->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR)
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the storage block '%s' of the %s stage has an address with the class "
                 "NUR_UNIFORM_UNIFORM_BLOCK_ADDR, of memory that nothing changes",
                 nameOf(block), stageName(shader));
    else if (typeInfo(typeInsideArrays(shader, address->typeId)->typeId).componentCount == 1)
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the storage block '%s' of the %s stage has an address of one number, and the "
                 "driver writes its size behind it: it must be a uvec2",
                 nameOf(block), stageName(shader));
}

// Code behind a CALL reads the result from the registers of the function's parameter. Warns if
// nobody has written that: neither a call, which mostly stands close before, nor the code itself,
// as where its front end has put the function's code in place of the call.
void warnOfLackingCall(const NUR_Inst* reader, const NUR_Operand* source) {
    const NUR_Symbol* result = underlyingSymbol(source);
    if (!result || !(result->flags & NUR_SYMFLAG_LOCAL) ||
        result->storageClass != NUR_STORAGE_OUTPARM || result->ownerFunction == functionOf(reader))
        return;
    const auto gives = [result](const NUR_Inst* inst) {
        const NUR_Operand* dest = functionOf(inst) == result->ownerFunction ? nullptr : inst->dest;
        return dest && (dest->kind == NUR_OPND_FUNCTION ? dest->function == result->ownerFunction
                                                        : underlyingSymbol(dest) == result);
    };
    for (const NUR_Inst* inst = reader->prev; inst; inst = inst->prev)
        if (gives(inst)) return;
    if (anyInst(shaderOf(result), gives)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage reads '%s', which '%s' gives, and nobody calls that",
             nameOf(reader), stageName(shaderOf(result)), nameOf(result),
             nameOfFunction(result->ownerFunction));
}

// In code that nobody takes apart any more, it would only be the first column. The functions of the
// library take whole ones, and an LDARR or STARR chooses a column.
TZC_ERR checkIsNoMatrix(const NUR_Inst* inst, const NUR_Operand* operand) {
    const bool isValue =
        operand && (operand->kind == NUR_OPND_SYMBOL || operand->kind == NUR_OPND_CONST);
    if (!isValue || typeInfo(operand).kind != NUR_TYPEKIND_MATRIX ||
        inst->opcode == NUR_OP_INTRINSIC ||
        (inst->opcode == NUR_OP_LDARR && operand == inst->src[0]) ||
        (inst->opcode == NUR_OP_STARR && operand == inst->dest))
        return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage names a whole matrix, and the code of an expanded shader "
                      "one column at a time, by its type and its register",
                      nameOf(inst), stageName(functionOf(inst)->shader));
}

}  // namespace

TZC_ERR tzc::checkHasItsBlock(const NUR_Symbol* uniform) {
    if (!hasLostItsBlock(uniform)) return TZC_OK;
    return TZC_REFUSE(
        TZC_ERR_INVALID_DATA,
        "'%s' of the %s stage has the flag of a uniform that the library has moved to a block",
        nameOf(uniform), stageName(shaderOf(uniform)));
}

TZC_ERR tzc::checkExpandedSymbols(NUR_Shader* shader) {
    for (const NUR_IdList* list :
         {&shader->attributes, &shader->outputs, &shader->uniforms, &shader->globals}) {
        for (const uint32_t id : idsOf(*list)) {
            warnOfRegisters(symbolAt(shader, id));
            warnOfDouble(symbolAt(shader, id));
        }
    }
    for (const NUR_IdList* list : {&shader->attributes, &shader->outputs, &shader->perPatchInputs,
                                   &shader->perPatchOutputs}) {
        for (const uint32_t id : idsOf(*list)) {
            NUR_Symbol* io = symbolAt(shader, id);
            io->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
            TZC_TRY(completeInput(io));
            warnOfName(io);
            warnOfTruthColor(io);
            if (io->storageClass == NUR_STORAGE_GLOBAL) warnOfLocation(io);
            TZC_TRY(checkVertexOrPatch(io));
        }
    }
    warnOfColors(shader);
    if (shader->clientKind == NUR_CLIENT_D3D) {
        givePrecisions(shader->symbalTable);
        for (NUR_Function* function : functionsOf(shader))
            givePrecisions(function->localSymbolTable);
    }
    for (const uint32_t id : idsOf(shader->uniforms)) {
        TZC_TRY(checkHasItsBlock(symbolAt(shader, id)));
        TZC_TRY(checkValueOf(symbolAt(shader, id)));
        warnOfUnmarkedValue(symbolAt(shader, id));
    }
    for (const uint32_t id : idsOf(shader->storageBlocks)) prepareAddressOf(symbolAt(shader, id));
    return TZC_OK;
}

TZC_ERR tzc::checkExpanded(NUR_Shader* shader, TZC_MM* mm) {
    warnOfCalls(shader);
    for (NUR_Function* function : functionsOf(shader)) TZC_TRY(checkPlaces(function, mm));
    const OneWarningOfEachKind warnings;
    for (NUR_Inst* inst : AllInsts(shader)) {
        TZC_TRY(checkOperands(inst));
        if (isAtomic(inst->opcode) && inst->dest->kind <= NUR_OPND_UNDEF)
            TZC_TRY(giveAtomicDestination(shader, inst));
        if (inst->opcode == NUR_OP_PARM)
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "PARM in the %s stage is not for expanded shaders, which have a MOV "
                              "to or from the registers of each parameter",
                              stageName(shader));
        TZC_TRY(checkAddress(inst));
        TZC_TRY(checkRegisters(inst->dest));
        TZC_TRY(checkIsNoMatrix(inst, inst->dest));
        warnOfLostArray(inst, inst->dest);
        const NUR_Symbol* written = inst->dest ? underlyingSymbol(inst->dest) : nullptr;
        if (written && (written->storageClass == NUR_STORAGE_OUT ||
                        written->storageClass == NUR_STORAGE_PATCH_OUT))
            TZC_TRY(checkExpandedIo(written, inst->dest->swizzle));
        for (const NUR_Operand* source : AllSources(inst)) {
            TZC_TRY(checkRegisters(source));
            TZC_TRY(checkIsDelivered(inst, source));
            warnOfLackingCall(inst, source);
            warnOfLostArray(inst, source);
            TZC_TRY(checkIsNoMatrix(inst, source));
        }
        TZC_TRY(checkIndices(inst));
        TZC_TRY(checkTypes(inst, nullptr));
    }
    return warnOfArraysAtAddresses(shader, mm);
}
