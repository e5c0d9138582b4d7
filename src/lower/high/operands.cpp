// Points every operand at what holds its value once the symbols are expanded: a register, a leaf of
// a flattened symbol, or the address of a block. Inputs keep their names, by which later passes
// know them. Of the type `struct { vec4 a; vec4 list[2]; }`, flatten.cpp has made leaves:
//
//     i, an input       i.a  r1      i.list  r2 r3      its redirectId leads to i.a
//     v, a variable     v.a  r4      v.list  r5 r6      its redirectId leads to v.a
//
// Offsets count registers. An operand may have one of its own, an index register x, and in an
// ATTR_LD or ATTR_ST a further offset, which is `added` and stands in another operand:
//
//     before            after
//     v + 2             r6
//     v + 1 + x         r5 + x
//     i + 2             i.list + 1
//     i, added 2        i.list, added 1
#include "lower/high/expand.h"
#include "lower/high/uniform_leaves.h"
#include "nur/refusal.h"
#include "nur/symbol/names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// Beside an index register, an operand has room for an offset of up to three registers.
TZC_ERR setFixedOffset(NUR_Operand* operand, uint32_t offset) {
    if (operand->indexMode && !operand->isImmediateIndex) {
        operand->subIndex = offset;
        return operand->subIndex == offset ? TZC_OK : TZC_ERR_INVALID_INDEX;
    }
    operand->indexWord = 0;
    if (offset) NUR_Operand_SetRelIndexingImmed(operand, static_cast<int32_t>(offset));
    return TZC_OK;
}

TZC_ERR findReg(NUR_Shader* shader, uint32_t number, NUR_Symbol** outReg) {
    uint32_t id;
    TZC_TRY(findRegSymbol(shader, number, &id));
    *outReg = symbolAt(shader, id);
    return TZC_OK;
}

// ---- variables

// An index register may lead from one leaf to any later one. So each leaf counts as reaching to the
// end of the whole variable, and all have one precision.
TZC_ERR joinLeaves(NUR_Shader* shader, const NUR_Symbol* whole, const NUR_Symbol* firstLeaf) {
    if (firstLeaf->endVirReg == whole->endVirReg) return TZC_OK;
    for (uint32_t number = firstLeaf->firstVirReg; number < whole->endVirReg; ++number) {
        NUR_Symbol* reg;
        TZC_TRY(findReg(shader, number, &reg));
        for (NUR_Symbol* part : {reg, variableOf(reg)}) {
            part->endVirReg = whole->endVirReg;
            part->precision = NUR_PRECISION_HIGH;
        }
    }
    return TZC_OK;
}

TZC_ERR refuseWithoutRegister(const NUR_Symbol* variable) {
    const char* reason = "it lacks NUR_SYMFLAG_NEEDS_EXPANSION, or an index leads out of it";
    const NUR_Type* type = typeInsideArrays(shaderOf(variable), variable->typeId);
    if (variable->kind == NUR_SYM_VARIABLE && variable->flags & NUR_SYMFLAG_NEEDS_EXPANSION &&
        firstRegOf(variable) == NUR_NONE) {
        reason = variable->storageClass == NUR_STORAGE_SHARED
                     ? "what a work group shares is a NUR_SYM_BUFFER with nurSymbolSetSharedMemory"
                     : "its storage class is not that of a variable, such as NUR_STORAGE_GLOBAL";
    } else if (variable->kind == NUR_SYM_VARIABLE && isOpenClKernel(shaderOf(variable)) &&
               !(variable->flags & NUR_SYMFLAG_NEEDS_EXPANSION)) {
        reason = "it lacks NUR_SYMFLAG_NEEDS_EXPANSION, or is an argument, a NUR_SYM_UNIFORM";
    } else if (variable->kind == NUR_SYM_FIELD) {
        reason = "it is a member of a struct, to which the id of another shader's symbol may lead";
    } else if (type->kind == NUR_TYPEKIND_SAMPLER) {
        reason = "it is a texture, which nurSymbolSetSampledImage gives to a variable";
    }
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "'%s' of the %s stage has no register: %s",
                      nameOf(variable), stageName(shaderOf(variable)), reason);
}

// Offsets count from the start of `first`: the symbol that the operand names, or its first leaf.
TZC_ERR pointAtRegister(NUR_Shader* shader, NUR_Operand* operand, const NUR_Symbol* first,
                        NUR_Operand* added = nullptr) {
    const uint32_t number =
        firstRegOf(first) + constantOffsetOf(operand) + (added ? added->immediate : 0);
    if (first->kind == NUR_SYM_VIRREG && number == first->regNumber) return TZC_OK;
    NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, number);
    if (!reg) return refuseWithoutRegister(first);
    // An input is named by the leaf that holds the register, and the rest of the offset leads
    // there.
    NUR_Symbol* target = NUR_Symbol_IsVirRegBacked(first) ? reg : variableOf(reg);
    if (!target) return TZC_ERR_INVALID_INDEX;
    if (target == operand->symbol) return TZC_OK;  // an input that was not flattened

    operand->kind = NUR_OPND_SYMBOL;
    operand->symbol = target;
    const uint32_t rest = number - firstRegOf(target);
    if (added) added->immediate = rest;
    return setFixedOffset(operand, added ? 0 : rest);
}

TZC_ERR pointIntoFlattened(NUR_Shader* shader, const NUR_Inst* inst, NUR_Operand* operand) {
    const NUR_Symbol* whole = operand->symbol;
    const NUR_Symbol* firstLeaf =
        whole->flags & NUR_SYMFLAG_LOCAL
            ? NUR_Function_GetSymFromId(whole->ownerFunction, whole->redirectId)
            : symbolAt(shader, whole->redirectId);
    if (!firstLeaf) return TZC_ERR_SYMBOL_NOT_FOUND;
    NUR_Operand* added = attributeOffsetOf(inst, operand);
    const bool isAddedAtRunTime = added && namesSymbol(added->kind);
    if (isIndexedByRegister(operand) || isAddedAtRunTime)
        TZC_TRY(joinLeaves(shader, whole, firstLeaf));
    const bool isAddedNumber = added && added->kind == NUR_OPND_IMMEDIATE;
    return pointAtRegister(shader, operand, firstLeaf, isAddedNumber ? added : nullptr);
}

// ---- uniforms

// Leaves get their constant registers one by one, where no index register could go from one to the
// next. Such an operand reads a copy that the shader makes at its start.
TZC_ERR pointAtCopy(NUR_Shader* shader, NUR_Operand* operand) {
    const NUR_Symbol* uniform = operand->symbol;
    const NUR_Type* type = typeAt(shader, uniform->typeId);
    uint32_t nameId, id;
    TZC_TRY(addFormattedString(shader, &nameId, "#%s_indexed", textAt(shader, uniform->nameId)));
    const TZC_ERR err =
        NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, nameId, type, NUR_STORAGE_GLOBAL, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    operand->symbol = symbolAt(shader, id);
    if (err) return TZC_OK;

    NUR_Function* main = shader->mainFunction;
    if (!main) return TZC_ERR_INVALID_DATA;
    TZC_TRY(_tzcHLEXPAND_FlattenVariable(shader, operand->symbol));
    TZC_TRY(NUR_Shader_GenSymbolMove(shader, main, firstInst(main), type, id, uniform->id, 0));
    // The move reads the uniform without an index, and so does not come here again.
    return _tzcHLEXPAND_RewriteInstOperands(firstInst(main));
}

TZC_ERR pointAtUniformLeaf(NUR_Shader* shader, NUR_Operand* operand) {
    // An aggregate may cover several leaves; its parts come here again.
    if (isArrayOrStruct(typeAt(shader, operand->typeId))) return TZC_OK;
    uint32_t reg = constantOffsetOf(operand);
    const uint32_t leaf =
        UniformLeaves(shader, operand->typeId).find(operand->symbol->typeId, &reg);
    if (leaf == NUR_NONE) return TZC_ERR_INVALID_INDEX;
    const uint32_t first = symbolAt(shader, operand->symbol->redirectId)->uniform->index;
    operand->symbol = symbolAt(shader, shader->uniforms.ids[first + leaf]);
    return setFixedOffset(operand, reg);
}

// ---- blocks

TZC_ERR pointAtAddress(const NUR_Shader* shader, const NUR_Inst* inst, NUR_Operand* operand,
                       uint32_t uniformId) {
    NUR_Symbol* address = symbolAt(shader, uniformId);
    if (!address) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage has no address: it lacks "
                          "NUR_SYMFLAG_NEEDS_EXPANSION",
                          nameOf(operand->symbol), stageName(shader));
    }
    // A struct's matrices lie by rows or columns as the block says, unless a member says it. Those
    // of an array lie as this operand says, but the block knows how far its elements are apart.
    const uint32_t layoutFlags = operand->symbol->layoutFlags;
    if (inst->dest && holdsStructs(shader, inst->dest->typeId)) {
        nurOperandSetMatrixLayout(operand, /*stride=*/0, layoutFlags);
    } else if (inst->dest && !isBuiltinType(inst->dest->typeId)) {
        constexpr uint32_t kOrder = NUR_LAYOUT_ROW_MAJOR | NUR_LAYOUT_COLUMN_MAJOR;
        operand->matrixLayout |= layoutFlags & ~kOrder;
    }
    const NUR_Type* type = typeAt(shader, address->typeId);
    operand->symbol = address;
    operand->typeId = type->kind == NUR_TYPEKIND_ARRAY ? type->baseTypeId : type->typeId;
    operand->precision = address->precision;
    return TZC_OK;
}

TZC_ERR rewriteIndex(NUR_Shader* shader, NUR_Operand* operand) {
    const NUR_Symbol* index = symbolAt(shader, indexSymbolId(operand));
    if (!index) return TZC_ERR_SYMBOL_NOT_FOUND;
    if (index->kind == NUR_SYM_VIRREG || !NUR_Symbol_IsVirRegBacked(index)) return TZC_OK;
    uint32_t id;
    TZC_TRY(findRegSymbol(shader, firstRegOf(index), &id));
    NUR_Operand_SetRelIndexing(operand, id);  // which has 20 bits for it
    return indexSymbolId(operand) == id ? TZC_OK : TZC_ERR_OUT_OF_RESOURCES;
}

TZC_ERR rewriteSymbol(NUR_Shader* shader, NUR_Inst* inst, NUR_Operand* operand) {
    const bool isIndexed = isIndexedByRegister(operand);
    if (isIndexed) TZC_TRY(rewriteIndex(shader, operand));
    const NUR_Symbol* symbol = operand->symbol;
    const bool isDone = symbol->kind == NUR_SYM_VIRREG && !operand->indexWord;
    if (isDone || symbol->flags & NUR_SYMFLAG_NO_VIRREG) return TZC_OK;

    const bool isFlattened = symbol->redirectId != NUR_NONE;
    if (isFlattened && symbol->kind == NUR_SYM_UNIFORM) {
        if (!isIndexed || !UniformLeaves(shader, operand->typeId).countsValues())
            return pointAtUniformLeaf(shader, operand);
        TZC_TRY(pointAtCopy(shader, operand));  // a variable, and flattened like the uniform
    }
    if (isFlattened) return pointIntoFlattened(shader, inst, operand);
    switch (symbol->kind) {
        case NUR_SYM_UBO:
            return pointAtAddress(shader, inst, operand, symbol->uniformBlock->uniformId);
        case NUR_SYM_BUFFER:
            return pointAtAddress(shader, inst, operand, symbol->storageBlock->uniformId);
        case NUR_SYM_VARIABLE:
        case NUR_SYM_FIELD:
        case NUR_SYM_VIRREG:
            // A struct without fields has no register, and no instruction will be left of it.
            if (holdsStructs(shader, symbol->typeId) && symbol->kind == NUR_SYM_VARIABLE) break;
            return pointAtRegister(shader, operand, symbol);
        default:
            break;
    }
    return TZC_OK;
}

TZC_ERR _tzcHLEXPAND_RewriteOperand(NUR_Shader* shader, NUR_Inst* inst, NUR_Operand* operand) {
    if (!operand) return TZC_OK;
    switch (operand->kind) {
        case NUR_OPND_SYMBOL:
        case NUR_OPND_VIRREG:
            return rewriteSymbol(shader, inst, operand);
        case NUR_OPND_PARAMETERS:
            for (NUR_Operand* arg : argsOf(operand->parameters)) {
                TZC_TRY(_tzcHLEXPAND_RewriteOperand(shader, inst, arg));
            }
            return TZC_OK;
        case NUR_OPND_TEXLD:
            for (NUR_Operand* modifier : operand->texld) {
                TZC_TRY(_tzcHLEXPAND_RewriteOperand(shader, inst, modifier));
            }
            return TZC_OK;
        default:
            return TZC_OK;
    }
}

}  // namespace

TZC_ERR _tzcHLEXPAND_RewriteInstOperands(NUR_Inst* inst) {
    NUR_Shader* shader = functionOf(inst)->shader;
    TZC_TRY(_tzcHLEXPAND_RewriteOperand(shader, inst, inst->dest));
    for (NUR_Operand* source : sourcesOf(inst)) {
        TZC_TRY(_tzcHLEXPAND_RewriteOperand(shader, inst, source));
    }
    return TZC_OK;
}

TZC_ERR _tzcHLEXPAND_RewriteAllOperands(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) TZC_TRY(_tzcHLEXPAND_RewriteInstOperands(inst));
    }
    return TZC_OK;
}

}  // namespace tzc
