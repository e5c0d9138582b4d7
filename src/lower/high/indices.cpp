// What indices lead to: a constant one must stay in its array, behind which other variables,
// textures or blocks lie. keepInside() sees to that. An instruction can have an index in three
// places:
//
//     within an operand         a[2], a[i]                   checkIndex(), checkIndexRegister()
//     as a source               of LDARR and STARR           checkSourceIndex()
//     as the source `element`   of ATTR_LD and ATTR_ST       checkElement()
#include <algorithm>

#include "lower/high/misfits.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"
#include "tzc/nur/setters.h"

using namespace tzc;

namespace {

bool isBlock(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_UBO || symbol->kind == NUR_SYM_BUFFER;
}

bool isAggregate(uint32_t typeId) {
    return !isBuiltinType(typeId) || builtinType(typeId).kind == NUR_TYPEKIND_MATRIX;
}

// Whether an index may choose a part of the symbol. It does so of a matrix too.
bool isArray(const NUR_Symbol* symbol) {
    return isAggregate(symbol->typeId);
}

// An index counts the blocks of an array, and else textures, images or registers. So many of them
// are in the symbol, and in one element.
struct Extent {
    uint32_t whole;
    uint32_t element;
};

Extent extentOf(const NUR_Symbol* symbol, uint32_t elementTypeId) {
    if (isBlock(symbol)) return {elementCountOf(symbol), 1};
    const NUR_Shader* shader = shaderOf(symbol);
    const NUR_Type* leaf = typeInsideArrays(shader, elementTypeId);
    const NUR_BuiltinTypeInfo& info = typeInfo(leaf ? leaf->typeId : NUR_NONE);
    const bool isTexture = info.kind == NUR_TYPEKIND_SAMPLER;
    const bool isImage = info.flags & NUR_BUILTIN_ANY_IMAGE;
    const auto countIn = [=](uint32_t typeId) {
        return NUR_Type_GetRegCountByClass(shader, typeAt(shader, typeId), isTexture, isImage,
                                           /*atomics=*/false,
                                           /*countElements=*/isTexture || isImage);
    };
    return {countIn(symbol->typeId), std::max(1u, countIn(elementTypeId))};
}

// The index leads into the midst of a matrix: somebody may have counted the matrices.
void warnOfPlaceInMatrix(const NUR_Inst* inst, const NUR_Symbol* symbol, uint32_t elementTypeId,
                         uint32_t index) {
    const NUR_BuiltinTypeInfo& type = typeInfo(elementTypeId);
    if (type.kind != NUR_TYPEKIND_MATRIX ||
        typeInsideArrays(shaderOf(symbol), symbol->typeId)->typeId != elementTypeId)
        return;
    TZC_WARN(TZC_ERR_INVALID_INDEX,
             "%s in the %s stage has the index %u for '%s', which counts registers, "
             "and a %s has %u",
             nameOf(inst), stageName(shaderOf(symbol)), index, nameOf(symbol), type.name,
             type.regCount);
}

void warnOfIndexBehind(const NUR_Inst* inst, const NUR_Symbol* symbol, int32_t index,
                       int32_t last) {
    if (misfits::mayBeSkipped(inst)) return;
    TZC_WARN(TZC_ERR_INVALID_INDEX,
             "%s in the %s stage has the index %d for '%s', and gets the last, which "
             "is %d",
             nameOf(inst), stageName(shaderOf(symbol)), index, nameOf(symbol), last);
}

// From a register, in a shader that comes expanded, the index leads to others of its variable.
void keepInVariable(const NUR_Inst* inst, const NUR_Symbol* reg, int32_t* index) {
    const NUR_Symbol* variable = variableOf(reg);
    if (!variable || variable->endVirReg <= reg->regNumber) return;  // 0 is an unknown end
    const int32_t first = static_cast<int32_t>(variable->firstVirReg - reg->regNumber),
                  last = static_cast<int32_t>(variable->endVirReg - reg->regNumber) - 1;
    if (*index >= first && *index <= last) return;
    warnOfIndexBehind(inst, reg, *index, last);
    *index = last;
}

TZC_ERR refuseIndex(const NUR_Inst* inst, const NUR_Symbol* symbol, const char* fault) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage has an index of '%s'%s",
                      nameOf(inst), stageName(shaderOf(symbol)), nameOf(symbol), fault);
}

// Code that never runs may reach behind an array, so the last element stands for what is not there.
TZC_ERR keepInside(const NUR_Inst* inst, const NUR_Symbol* symbol, uint32_t elementTypeId,
                   int32_t* index) {
    if (symbol->kind == NUR_SYM_VIRREG) {
        keepInVariable(inst, symbol, index);
        return TZC_OK;
    }
    if (!isArray(symbol)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "%s in the %s stage has the index %d for '%s', which is %s", nameOf(inst),
                          stageName(shaderOf(symbol)), *index, nameOf(symbol),
                          symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX
                              ? "one for each vertex: ATTR_LD and ATTR_ST name that"
                              : "no array");
    }
    const auto [whole, size] = extentOf(symbol, elementTypeId);
    if (*index && elementTypeId == symbol->typeId && !isBlock(symbol))
        return refuseIndex(inst, symbol, ", and the type of all of it, not of an element");
    const uint32_t last = whole - std::min(whole, size);
    if (const auto place = static_cast<uint32_t>(*index); *index >= 0 && place <= last) {
        if (size > 1 && place % size) warnOfPlaceInMatrix(inst, symbol, elementTypeId, place);
        return TZC_OK;
    }
    warnOfIndexBehind(inst, symbol, *index, static_cast<int32_t>(last));
    *index = static_cast<int32_t>(last);
    return TZC_OK;
}

// The number that one of the instructions just before has put into the variable for an index, or
// null.
const NUR_Operand* numberIn(const NUR_Inst* inst, const NUR_Symbol* index, uint32_t channel) {
    const NUR_Inst* writer = misfits::writerOf(inst, index, channel);
    const bool isNumber = writer && writer->opcode == NUR_OP_MOV &&
                          writer->src[0]->kind == NUR_OPND_IMMEDIATE && !isFloat(writer->src[0]);
    return isNumber ? writer->src[0] : nullptr;
}

// From a register that belongs to no variable, an index leads to no other one.
TZC_ERR checkHasVariable(const NUR_Inst* inst, const NUR_Symbol* symbol) {
    if (symbol->kind != NUR_SYM_VIRREG || variableOf(symbol)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage has an index of register %u, whose variableId names no "
                      "variable",
                      nameOf(inst), stageName(shaderOf(symbol)), symbol->regNumber);
}

// A register that chooses the element, by the channel that the operand's index mode names.
TZC_ERR checkIndexRegister(const NUR_Inst* inst, const NUR_Operand* operand) {
    const NUR_Symbol *symbol = operand->symbol,
                     *index = symbolAt(shaderOf(symbol), indexSymbolId(operand));
    if (!index) return refuseIndex(inst, symbol, " that names no symbol of the shader");
    if (index->kind != NUR_SYM_VARIABLE && index->kind != NUR_SYM_VIRREG &&
        index->kind != NUR_SYM_UNIFORM)
        return refuseIndex(inst, symbol, " that is no variable");
    // Of an array, its first element is the index.
    const NUR_Type* type =
        index->kind == NUR_SYM_VIRREG ? nullptr : typeInsideArrays(shaderOf(symbol), index->typeId);
    if (type && typeInfo(type->typeId).flags & NUR_BUILTIN_FLOAT)
        return refuseIndex(inst, symbol, " that is no integer");
    const NUR_Symbol* owner = index->kind == NUR_SYM_VIRREG ? variableOf(index) : nullptr;
    if (owner && typeFlagsOf(index->typeId) & NUR_BUILTIN_FLOAT &&
        typeFlagsOf(typeInsideArrays(shaderOf(symbol), owner->typeId)->typeId) &
            NUR_BUILTIN_INTEGER_OR_BOOL)
        return refuseIndex(inst, symbol,
                           " whose register has a type of floats, unlike its variable");
    if (operand->indexMode > std::max(1u, typeInfo(type ? type->typeId : index->typeId).channels))
        return refuseIndex(inst, symbol, " in a channel that the variable for it does not have");
    // A vector of 8 components has two registers, which an index counts like those of a matrix. Of
    // a block that is no array it would choose the address.
    const bool hasSeveral =
        isBlock(symbol) ? typeAt(shaderOf(symbol), symbol->typeId)->kind == NUR_TYPEKIND_ARRAY
                        : isArray(symbol) || builtinType(symbol->typeId).regCount > 1;
    if (hasSeveral || symbol->kind == NUR_SYM_VIRREG) return checkHasVariable(inst, symbol);
    return refuseIndex(inst, symbol, ", which is no array");
}

// Whether the variable stands for one texture, as nurSymbolSetSampledImage has been told. Its slot
// is the only one, whatever array the variable may be.
bool isOneTexture(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_VARIABLE && symbol->flags & NUR_SYMFLAG_NO_VIRREG &&
           symbol->imageId != NUR_NONE && symbol->imageIndex != NUR_ELEMENT_BY_REGISTER &&
           (symbol->samplerId == NUR_NONE || symbol->samplerIndex != NUR_ELEMENT_BY_REGISTER);
}

TZC_ERR checkIndex(const NUR_Inst* inst, NUR_Operand* operand) {
    const NUR_Symbol* symbol = operand->symbol;
    if ((operand->indexMode || constantOffsetOf(operand)) && isOneTexture(symbol))
        return refuseIndex(inst, symbol,
                           ", which stands for one texture: nurSymbolSetSampledImage takes "
                           "NUR_ELEMENT_BY_REGISTER for several");
    if (operand->isImmediateIndex) {
        operand->indexMode = NUR_INDEX_NONE;  // of a register that was to be the index before
        // Arrays of vertices may be declared without their length.
        if (symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX && isArray(symbol)) return TZC_OK;
        int32_t index = constantOffsetOf(operand);
        // A front end may count the registers of every variable, also where there is only one.
        if (!index && symbol->kind != NUR_SYM_VIRREG && !isArray(symbol)) {
            operand->indexWord = 0;
            return TZC_OK;
        }
        TZC_TRY(keepInside(inst, symbol, operand->typeId, &index));
        if (index != constantOffsetOf(operand)) NUR_Operand_SetRelIndexingImmed(operand, index);
        return TZC_OK;
    }
    if (operand->indexMode) {
        TZC_TRY(checkIndexRegister(inst, operand));
        const NUR_Operand* number =
            numberIn(inst, symbolAt(shaderOf(symbol), indexSymbolId(operand)),
                     operand->indexMode - NUR_INDEX_X);
        if (!number || constantOffsetOf(operand)) return TZC_OK;
        operand->indexWord = 0;
        NUR_Operand_SetRelIndexingImmed(operand, static_cast<int32_t>(number->immediate));
        return checkIndex(inst, operand);
    }
    if (!operand->index) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage has a register for an index of '%s', but no channel of "
                      "it, which nurOperandSetIndexMode names",
                      nameOf(inst), stageName(shaderOf(symbol)), nameOf(symbol));
}

// What each vertex has is no value before it is said whose.
TZC_ERR checkVertex(const NUR_Inst* inst, const NUR_Operand* operand) {
    // The code of an expanded shader names a register of an output. That of a geometry stage may be
    // marked too.
    const NUR_Symbol* symbol = shaderOf(operand->symbol)->kind == NUR_SHADER_TC
                                   ? underlyingSymbol(operand)
                                   : operand->symbol;
    if (!symbol || !(symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX) ||
        symbol->kind != NUR_SYM_VARIABLE || inst->opcode == NUR_OP_ATTR_LD ||
        inst->opcode == NUR_OP_ATTR_ST)
        return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage names no vertex of '%s', which ATTR_LD and ATTR_ST do",
                      nameOf(inst), stageName(shaderOf(symbol)), nameOf(symbol));
}

// An index that is a source of its own.
TZC_ERR checkSourceIndex(const NUR_Inst* inst, const NUR_Operand* array, NUR_Operand* index,
                         const NUR_Operand* value) {
    if (array->kind != NUR_OPND_SYMBOL) return TZC_OK;
    if (index->kind != NUR_OPND_IMMEDIATE) return checkHasVariable(inst, array->symbol);
    if (isFloat(index)) return TZC_OK;
    int32_t number = static_cast<int32_t>(index->immediate);
    TZC_TRY(keepInside(inst, array->symbol, value->typeId, &number));
    index->immediate = static_cast<uint32_t>(number);
    return TZC_OK;
}

// Of a vertex's value in one register there is only the first element.
TZC_ERR checkElement(const NUR_Inst* access, const NUR_Operand* variable, NUR_Operand* element,
                     const NUR_Operand* value) {
    if (variable->kind != NUR_OPND_SYMBOL || element->kind != NUR_OPND_IMMEDIATE ||
        !element->immediate)
        return TZC_OK;
    if (isArray(variable->symbol) || variable->symbol->kind == NUR_SYM_VIRREG)
        return checkSourceIndex(access, variable, element, value);
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage names the element %u of '%s', which is no array",
                      nameOf(access), stageName(shaderOf(variable->symbol)), element->immediate,
                      nameOf(variable->symbol));
}

// The subIndex leads to a further register of one vector or matrix.
TZC_ERR checkSubIndex(const NUR_Inst* inst, const NUR_Operand* operand) {
    const NUR_Symbol* symbol = operand->symbol;
    if (!operand->subIndex || isArray(symbol) || symbol->kind == NUR_SYM_VIRREG ||
        operand->subIndex < builtinType(symbol->typeId).regCount)
        return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage has the subIndex %u for '%s', which has %u registers",
                      nameOf(inst), stageName(shaderOf(symbol)), uint32_t{operand->subIndex},
                      nameOf(symbol), uint32_t{builtinType(symbol->typeId).regCount});
}

}  // namespace

TZC_ERR tzc::checkIndices(NUR_Inst* inst) {
    NUR_Operand *dest = inst->dest, **src = inst->src;
    if (inst->opcode == NUR_OP_LDARR) TZC_TRY(checkSourceIndex(inst, src[0], src[1], dest));
    if (inst->opcode == NUR_OP_STARR) TZC_TRY(checkSourceIndex(inst, dest, src[0], src[1]));
    const bool asksTexture =
        inst->opcode >= NUR_OP_GET_SAMPLER_IDX && inst->opcode <= NUR_OP_GET_SAMPLER_LS;
    if (asksTexture && src[1]->kind == NUR_OPND_IMMEDIATE && src[1]->immediate)
        TZC_TRY(checkSourceIndex(inst, src[0], src[1], src[0]));
    if (inst->opcode == NUR_OP_ATTR_LD) TZC_TRY(checkElement(inst, src[0], src[2], dest));
    if (inst->opcode == NUR_OP_ATTR_ST) TZC_TRY(checkElement(inst, dest, src[1], src[2]));
    const auto check = [inst](NUR_Operand* operand) {
        if (!operand || operand->kind != NUR_OPND_SYMBOL) return TZC_OK;
        TZC_TRY(checkSubIndex(inst, operand));
        if (operand->indexWord) TZC_TRY(checkIndex(inst, operand));
        return checkVertex(inst, operand);
    };
    for (NUR_Operand* source : AllSources(inst)) TZC_TRY(check(source));
    return check(inst->dest);
}

// Whether the array that the operand names lies in registers that it shares with nothing. What a
// patch has once lies in memory, and members of structures lie among others.
static bool hasOwnRegisters(const NUR_Operand* array) {
    if (array->kind != NUR_OPND_SYMBOL) return true;
    const NUR_Symbol* symbol = array->symbol;
    return symbol->storageClass != NUR_STORAGE_PATCH_IN &&
           symbol->storageClass != NUR_STORAGE_PATCH_OUT &&
           !holdsStructs(shaderOf(symbol), symbol->typeId);
}

TZC_ERR tzc::moveWholeElement(NUR_Inst* inst) {
    const bool isRead = inst->opcode == NUR_OP_LDARR;
    if (!isRead && inst->opcode != NUR_OP_STARR) return TZC_OK;
    NUR_Operand *element = isRead ? inst->src[0] : inst->dest, *index = inst->src[isRead ? 1 : 0];
    const uint32_t typeId = isRead ? inst->dest->typeId : inst->src[1]->typeId;
    // The two registers of an int64 stay together.
    const bool isWide = typeInfo(typeId).regCount > 1 && !hasLongComponents(typeInfo(typeId));
    if (!isAggregate(typeId) && !isWide && hasOwnRegisters(element) &&
        !isIndexedByRegister(element))
        return TZC_OK;

    // It becomes a MOV, which is taken apart later.
    Emitter code = Emitter::before(inst);
    Value place = code.op(isFloat(index) ? NUR_OP_F2I : NUR_OP_MOV, NUR_TYPE_INT, {index});
    if (const int32_t offset = constantOffsetOf(element))
        place = code.add(NUR_TYPE_INT, place, offset);
    if (isIndexedByRegister(element)) {
        const Value reg(symbolAt(functionOf(inst)->shader, indexSymbolId(element)), NUR_TYPE_INT);
        const uint32_t channel = element->indexMode - NUR_INDEX_X;
        const uint32_t thatChannelAlone = channel * NUR_SWIZZLE_YYYY;
        place = code.add(NUR_TYPE_INT, place, reg.withSwizzle(thatChannelAlone));
    }
    TZC_TRY(code.finish());
    element->typeId = typeId;
    element->indexWord = 0;
    NUR_Operand_SetRelIndexing(element, place.symbol()->id);
    nurOperandSetIndexMode(element, NUR_INDEX_X);
    if (!isRead) std::swap(inst->src[0], inst->src[1]);
    NUR_Inst_SetSrcNum(inst, 1);
    inst->opcode = NUR_OP_MOV;
    return TZC_OK;
}
