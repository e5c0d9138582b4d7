// Whole arrays and structs, which only a MOV makes at once. It takes as many registers from its
// source as the result has.
#include <algorithm>

#include "lower/high/misfits.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

uint32_t registersOf(const NUR_Shader* shader, uint32_t typeId) {
    return NUR_Type_GetRegCountByClass(shader, typeAt(shader, typeId), false, false, false, false);
}

}  // namespace

bool misfits::haveSameRegisters(const NUR_Shader* shader, uint32_t idA, uint32_t idB) {
    if (idA == idB) return true;
    const NUR_Type *a = typeAt(shader, idA), *b = typeAt(shader, idB);
    if (isBuiltinType(idA) && isBuiltinType(idB)) {
        const NUR_BuiltinTypeInfo &infoA = builtinType(idA), &infoB = builtinType(idB);
        return areAlike(infoA, infoB) && infoA.componentCount == infoB.componentCount &&
               infoA.regCount == infoB.regCount;
    }
    if (!a || !b) return false;
    if (a->kind != b->kind)  // such as a matrix and an array
        return NUR_Type_GetDataRegCount(shader, a, false) ==
               NUR_Type_GetDataRegCount(shader, b, false);
    if (a->kind == NUR_TYPEKIND_ARRAY)
        return arrayLengthOf(a) == arrayLengthOf(b) &&
               haveSameRegisters(shader, a->baseTypeId, b->baseTypeId);
    return a->kind != NUR_TYPEKIND_STRUCT ||
           std::ranges::equal(fieldsOf(a), fieldsOf(b), [shader](uint32_t x, uint32_t y) {
               return haveSameRegisters(shader, symbolAt(shader, x)->typeId,
                                        symbolAt(shader, y)->typeId);
           });
}

TZC_ERR misfits::checkFillsResult(const NUR_Inst* inst, const NUR_Operand* source) {
    const NUR_Symbol* symbol = symbolOfKinds(source, NUR_SYM_VARIABLE, NUR_SYM_UNIFORM);
    // Arrays of vertices may be declared without their length.
    if (!symbol || symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX) return TZC_OK;
    const NUR_Shader* shader = functionOf(inst)->shader;
    const uint32_t count = registersOf(shader, symbol->typeId);  // 0 for types that do not tell
    if (!count || count >= registersOf(shader, inst->dest->typeId)) return TZC_OK;
    return refuseSymbol(inst, "fills an array or another whole value with more than there is in",
                        symbol);
}

TZC_ERR misfits::checkAggregate(const NUR_Inst* inst) {
    const NUR_Operand* result = inst->dest;
    if (isBuiltinType(result->typeId)) return TZC_OK;  // no value at all, such as a texture
    if (inst->opcode != NUR_OP_MOV) {
        if (result->kind != NUR_OPND_SYMBOL) return TZC_OK;
        return refuseSymbol(inst, "makes one value, where MOV copies all of", result->symbol);
    }
    const NUR_Symbol* source = symbolOfKinds(inst->src[0], NUR_SYM_VARIABLE, NUR_SYM_UNIFORM);
    const bool isNumber =
        inst->src[0]->kind == NUR_OPND_IMMEDIATE || inst->src[0]->kind == NUR_OPND_CONST;
    if (isNumber && isBuiltinType(inst->src[0]->typeId))
        return refuseSymbol(inst, "has one value for all of", result->symbol);
    if (!source || source->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX) return TZC_OK;
    if (source->typeId == result->typeId) return TZC_OK;
    TZC_TRY(checkFillsResult(inst, inst->src[0]));
    const NUR_Shader* shader = functionOf(inst)->shader;
    if (haveSameRegisters(shader, inst->src[0]->typeId, result->typeId)) return TZC_OK;
    // The bits of each register are another number in another type.
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage copies the bits of '%s' to an array or a struct of "
             "another type or length",
             nameOf(inst), stageName(shader), nameOf(source));
    return TZC_OK;
}
